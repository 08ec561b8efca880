// A meter's answer becomes points: its values, that it is online, and alarm codes for the values.
#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/meters/dlt645/port.h"
#include "point/pointimage.h"

namespace dlt645 {
namespace {

constexpr BYTE kFrozen = 0x96, kFreezeRefused = 0xD6;
constexpr std::size_t kEnergyBytes = 4;

std::int32_t Digits(kit::Bytes bytes) {
  return static_cast<std::int32_t>(kit::FromBcd(bytes, false));
}

bool IsDemand(DWORD identifier, bool is2007) {
  return is2007 ? identifier >> 24 == 1 : identifier >> 12 == 0xA;
}

// The number of bytes tells the format. In the new edition the highest bit is the sign.
std::int32_t AnalogValue(kit::Bytes bytes, DWORD identifier, bool is2007) {
  const std::size_t size = bytes.size();
  if (size > 4)  // a demand, with its time or others behind it
    return Digits(bytes.first((is2007 && size == 8) || IsDemand(identifier, is2007) ? 3 : 2));
  if (!is2007 || size == 1) return Digits(bytes);
  BYTE plain[4] = {};
  std::ranges::copy(bytes, plain);
  plain[size - 1] &= 0x7F;
  return bytes.back() & 0x80 ? -Digits(plain) : Digits(plain);
}

// A value within its limits has the code of a low one.
template <class Point>
DWORD AlarmCode(const Point& point) {
  if (point.EuValue > point.fHigh_High_Alarm_Limit) return 5;
  if (point.EuValue > point.fHigh_Alarm_Limit) return 1;
  return point.EuValue < point.fLow_Low_Alarm_Limit ? 6 : 2;
}

// For the meter's value number `index`, which lies in `values`.
template <class Point>
void Dlt645AlaramDataProcess(int commid, PNT_KIND kind, const PointBlock& values,
                             const PointBlock& alarms, int index) {
  if (GetTolvyConfiguredPortNo() < 0 || index >= alarms.count) return;
  Point point{};
  if (GetPntMsg(commid, values.first + index, &point, kind, PNT_ALL))
    kit::WriteRaw(commid, PNT_AI, alarms.first + index, AlarmCode(point));
}

void StoreAnalog(int commid, const DLT645PORTDEF& port, const DLT645DEVDEF& meter,
                 const meters::ValueList::Entry& entry, kit::Bytes bytes) {
  if (bytes.empty()) return;
  const int point = meter.analogs.first + entry.index;
  const std::int32_t value = AnalogValue(bytes, entry.identifier, meter.is2007());
  kit::WriteRaw(commid, PNT_AI, point, static_cast<DWORD>(value));
  if (!meter.is2007())
    return Dlt645AlaramDataProcess<AI_DEF>(commid, PNT_AI, meter.analogs, meter.analogAlarms,
                                           entry.index);
  UdpSendDebugF(kDebugProtocol,
                "%sProcessData  Ai Start ...%sCmd_AI_tab_2007[%d]=%ld, "
                "point=%d,len=%d,aipntmsg.RawValue=%d",
                port.variant->name, port.variant->name, entry.index, long{entry.identifier}, point,
                static_cast<int>(bytes.size()), value);
}

void StoreCounters(int commid, const DLT645PORTDEF& port, DLT645DEVDEF& meter,
                   const meters::ValueList::Entry& entry, kit::Bytes bytes) {
  // A frozen record counts as one point but brings its tariffs. They are kept where no other
  // value has its place: behind the port's last.
  const PointBlock& last = port.psDevices.back().counters;
  const bool atEnd =
      &meter.counters == &last && entry.first + entry.points == meter.counterList.points();
  const int count = std::min({atEnd ? meters::kMostValues : entry.points, meter.iAvailPiNum,
                              static_cast<int>(bytes.size() / kEnergyBytes)});
  meter.counters.count = std::max(meter.counters.count, entry.first + count);
  for (int k = 0; k < count; ++k) {
    const int point = meter.counters.first + entry.first + k;
    const std::int32_t value = Digits(bytes.subspan(k * kEnergyBytes, kEnergyBytes));
    kit::WriteRaw(commid, PNT_PI, point, value);
    Dlt645AlaramDataProcess<PI_DEF>(commid, PNT_PI, meter.counters, meter.counterAlarms,
                                    entry.first + k);
    if (port.variant->commonList)
      UdpSendDebugF(kDebugProtocol, "QZ645ProcessData  commid=%d,point=%d,pipntmsg.RawValue=%d",
                    commid, point, value);
  }
}

}  // namespace

void DLT645ProcessData(int commid, DLT645PORTDEF& port, const Frame& answer) {
  const int m = port.find(answer.address);
  if (answer.data().size() == 1) {
    if (m >= 0) {
      DLT645DEVDEF& meter = port.psDevices[m];
      port.roll.refused(TimeEx2(), m, meter.watch);
      if (answer.control == kFreezeRefused) meter.FrozenCmdFlag = true;
    }
    return ConsolePrint("%sProcessData:　Error Packet, error type = 0x%02x\n", port.variant->name,
                        static_cast<BYTE>(answer.data()[0] + kDataOffset));
  }
  if (m < 0) return;
  DLT645DEVDEF& meter = port.psDevices[m];
  if (answer.control == kFrozen) {
    meter.FrozenCmdFlag = true;
    return;
  }
  if (port.variant->commonList)
    UdpSendDebugF(kDebugProtocol, "QZ645ProcessData  DLT_type=%d.", meter.DLT_type);
  port.roll.answered(TimeEx2(), m, meter.watch);

  ByteReader data(answer.data());
  const auto identifier = static_cast<DWORD>(data.number(meter.identifierBytes(), false));
  const kit::Bytes values = data.bytes(data.left());
  if (!data.ok()) return;
  const auto storing = kit::BroughtBy(commid, m).by(static_cast<int>(identifier));
  if (const auto* analog = meter.analogList.find(identifier))
    StoreAnalog(commid, port, meter, *analog, values);
  else if (const auto* counter = meter.counterList.find(identifier))
    StoreCounters(commid, port, meter, *counter, values);
}

}  // namespace dlt645
