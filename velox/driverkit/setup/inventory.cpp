#include "driverkit/setup/inventory.h"

#include <algorithm>
#include <cstddef>

#include "base/log.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"

namespace kit {
namespace {

struct Kind {
  const char* name;
  int Inventory::*described;
  std::size_t announced;  // where the port has their number
  int more = 0;           // than that: of set points, the port keeps the last one's number from 0
};
constexpr Kind kControls = {"controls", &Inventory::controls,
                            offsetof(SIO_PARAM_VELOX_DEF, YkYtNum)};
constexpr Kind kSetPoints = {"set points", &Inventory::setPoints,
                             offsetof(SIO_PARAM_VELOX_DEF, AoCtrlNum), 1};
constexpr Kind kKinds[] = {
    {"analogs", &Inventory::analogs, offsetof(SIO_PARAM_VELOX_DEF, AiNum)},
    {"digitals", &Inventory::digitals, offsetof(SIO_PARAM_VELOX_DEF, DiNum)},
    {"counters", &Inventory::counters, offsetof(SIO_PARAM_VELOX_DEF, PiNum)},
    kControls,
};

int Described(std::span<const Inventory> devices, const Kind& kind) {
  int all = 0;
  for (const Inventory& device : devices) all += device.*kind.described;
  return all;
}

// Both lines of a pair work on the first one's points.
int Announced(int commid, const Kind& kind) {
  const int master = SioParam[commid].MasterPort;
  const int owner = IsVeloxPtr(master) ? master : commid;
  return LoadAt<WORD>(SioParam[owner].m_psVelox, kind.announced) + kind.more;
}

// Digitals come in whole registers, of which a line may use some, and one more for each device may
// show that it is online.
bool Fits(int commid, std::span<const Inventory> devices, const Kind& kind) {
  const int more = Announced(commid, kind) - Described(devices, kind);
  if (kind.described != &Inventory::digitals) return more == 0;
  return more <= 0 || more == std::ssize(devices);
}

// In how many devices it is sure which units of this kind are whose.
std::size_t Sure(int commid, std::span<const Inventory> devices, const Kind& kind) {
  if (Fits(commid, devices, kind)) return devices.size();
  const auto doubtful = std::ranges::find(devices, true, &Inventory::doubtful);
  return static_cast<std::size_t>(doubtful - devices.begin());
}

}  // namespace

std::size_t KnownPlaces(int commid, std::span<const Inventory> devices) {
  const auto missing = std::ranges::find(devices, true, &Inventory::missing);
  if (missing == devices.end()) return devices.size();
  const auto place = static_cast<std::size_t>(missing - devices.begin());
  const bool moves = std::ranges::any_of(kKinds, [&](const Kind& kind) {
    const auto follows = [&](const Inventory& device) {
      return !device.placed && device.*kind.described > 0;
    };
    return std::ranges::any_of(devices.subspan(place), follows) && !Fits(commid, devices, kind);
  });
  VLOG("port %d: device %zu has no template %s%s\n", commid + 1, place + 1, missing->file.c_str(),
       moves ? ", it and the devices behind it are left out" : "");
  return moves ? place : devices.size();
}

std::size_t SureControls(int commid, std::span<const Inventory> devices, Templates what) {
  for (const Kind& kind : kKinds) {
    // The digitals that a line has beyond these may show which devices of other ports answer.
    if (kind.described == &Inventory::digitals || Fits(commid, devices, kind)) continue;
    const int described = Described(devices, kind);
    if (described > 0 || what == Templates::kDescribeAll)
      VLOG("port %d: its line has %d %s, the templates of its devices %d\n", commid + 1,
           Announced(commid, kind), kind.name, described);
  }
  return Sure(commid, devices, kControls);
}

void LogOtherNumbers(int commid, int device, const char* what) {
  VLOG(
      "port %d: device %d has %s at other numbers than the first one with its template: there "
      "spare ones stand between them\n",
      commid + 1, device + 1, what);
}

std::size_t SureSetPoints(int commid, std::span<const Inventory> devices) {
  return Sure(commid, devices, kSetPoints);
}

}  // namespace kit
