/*
 * Follows the entries of a forwarding port back to the collecting ports that feed them. LinkOf()
 * reads one entry and judges it; the searches for source ports and remote units walk a device's
 * ranges with it and take only usable links. Where a unit's points start isn't stored: UnitRange()
 * and UnitHolding() find it by adding up the counts of the units. The JSON builder walks the same
 * ranges but gets its values through kit::SourceOf().
 */
#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"

#include <algorithm>

#include "base/lock.h"
#include "base/text/format.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/points/source.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_writes.h"

namespace uapubsub {
namespace {

int CountOf(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind) {
  return LoadAt<WORD>(&tables, KindOf(kind)->countAt);
}

int CountOf(const RTUMEASUREDEF& unit, PNT_KIND kind) {
  return kind == PNT_AI    ? unit.rtu_ainum
         : kind == PNT_DI  ? unit.rtu_dinum
         : kind == PNT_PI  ? unit.rtu_pinum
         : kind == PNT_SAM ? unit.rtu_samnum
                           : unit.rtu_fixnum;
}

// Without the array of units the count is 0, so no loop over units touches a null pointer.
int UnitsOf(const SIO_PARAM_VELOX_DEF& tables) { return tables.rtumeasurePtr ? tables.rtu_num : 0; }

int UnitHolding(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind, int point) {
  // With units of 10 and 5 points, point 12 is in unit 1, as 15 is the first sum above it; point
  // 15 is in none.
  std::int64_t total = 0;
  for (int unit = 0; unit < UnitsOf(tables); ++unit)
    if ((total += CountOf(tables.rtumeasurePtr[unit], kind)) > point) return unit;
  return -1;
}

}  // namespace

Link LinkOf(const Port& port, PNT_KIND kind, int entry) {
  const BYTE* record =
      IsForwarding(port.commid) ? StoredPoint(*KindOf(kind), port.commid, entry, 0) : nullptr;
  // An entry that was never set up only looks fed by the first point of the first port.
  if (record == nullptr || record[kProvEnableAt] == 0) return {};
  Link link{Link::kNone, LoadAt<WORD>(record, kSourcePortAt), LoadAt<WORD>(record, kSourcePointAt)};
  // Tested before SioParam is indexed. Here, as with a point beyond the source's count, the state
  // stays kNone although port and point are filled in.
  if (link.port >= kMaxPorts) return link;
  const SIO_PARAM_DEF& source = SioParam[link.port];
  if (source.ExtInfo == nullptr || source.m_psVelox == nullptr)
    link.state = Link::kNoDriver;
  else if (link.point < CountOf(*source.m_psVelox, kind))
    link.state = Link::kUsable;
  return link;
}

Range UnitRange(const SIO_PARAM_VELOX_DEF& tables, PNT_KIND kind, int unit) {
  if (unit < 0 || unit >= UnitsOf(tables)) return {};
  Range range;
  for (int i = 0; i <= unit; ++i) {
    range.start += range.count;
    // A unit gets at most what the port has left. With 12 points in the port and units of 10 and
    // 5, unit 1 starts at 10 and has 2; a unit after it has none.
    range.count =
        std::clamp(CountOf(tables.rtumeasurePtr[i], kind), 0, CountOf(tables, kind) - range.start);
  }
  return range;
}

// What an expression computes has no source but the forwarding port itself, which is never polled.
int findProvPortNo(const Port& port, int idx) {
  for (const PNT_KIND kind : kKinds) {
    const Range range = port.m_psDevices[idx].points[kind];
    for (int entry = range.start; entry < range.start + range.count; ++entry) {
      const Link link = LinkOf(port, kind, entry);
      if (link.state == Link::kUsable && IsCollecting(link.port)) return link.port;
    }
  }
  return -1;
}

std::set<int> SourcePortsOf(const Port& port, const Device& device) {
  std::set<int> ports;
  for (const PNT_KIND kind : kKinds) {
    const Range range = device.points[kind];
    for (int entry = range.start; entry < range.start + range.count; ++entry) {
      const Link link = LinkOf(port, kind, entry);
      // Masters go into the set, so ports that share one count once. ReCreateAssetInfoFile() also
      // files its document under the master.
      if (link.state == Link::kUsable && IsCollecting(link.port)) ports.insert(MasterOf(link.port));
    }
  }
  return ports;
}

int findProvDeviceNo(const Port& port, int devidx, int provport) {
  const SIO_PARAM_VELOX_DEF& tables = *port.m_psVelox;
  for (const PNT_KIND kind : kKinds) {
    // A device index beyond the last unit uses the last one. Without units the index is -1 and the
    // range is empty.
    const Range range = UnitRange(tables, kind, std::min(devidx, UnitsOf(tables) - 1));
    for (int entry = range.start; entry < range.start + range.count; ++entry) {
      const Link link = LinkOf(port, kind, entry);
      if (link.state != Link::kUsable || link.port != provport) continue;
      const int unit = UnitHolding(*SioParam[provport].m_psVelox, kind, link.point);
      if (unit >= 0) return unit;
      // Only the first usable link of a kind to that port is asked; if no unit holds its point,
      // the next kind is tried.
      break;
    }
  }
  return -1;
}

bool IsIec61850Client(int commid) {
  return std::string_view(DriverOf(commid).ProtocolName) == "IEC61850CLIENT";
}

std::string build_pubsubuaopc_json_data(const Port& port, int deviceid) {
  if (deviceid < 0 || deviceid >= std::ssize(port.m_psDevices)) return {};
  const VeloxLock lock;
  const DAY_TIME now = LocalNow();
  Json document = Json::Object().add("cmdId", 103).add("gatewaySn", port.m_szWgSn);
  document.add("Time", Format("%d-%02d-%02d %02d:%02d:%02d.%03d", now.Year, now.Month, now.Day,
                              now.Hour, now.Min, now.Sec, now.mSec));
  for (const auto& [kind, letter] : {std::pair{PNT_AI, 'a'}, {PNT_DI, 'd'}, {PNT_PI, 'p'}}) {
    const Range range = port.m_psDevices[deviceid].points[kind];
    for (int entry = range.start; entry < range.start + range.count; ++entry) {
      const kit::Source source = kit::SourceOf(port.commid, kind, entry);
      // Numbers count from 1 here: the fifth analog point of the first port becomes "ai_1a5" if it
      // has no name.
      const std::string unnamed =
          Format("%ci_%d%c%d", letter, source.port + 1, letter, source.point + 1);
      const double value = kind == PNT_PI ? source.reading() : source.value;
      document.add(source.name.empty() ? unnamed : source.name,
                   kind == PNT_DI ? Json(source.status) : Json(value));
    }
  }
  return document.compact();
}

}  // namespace uapubsub
