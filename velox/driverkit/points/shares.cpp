#include "driverkit/points/shares.h"

#include <algorithm>
#include <utility>

#include "base/log.h"
#include "records/state.h"

namespace kit {
namespace {

std::vector<StateShare> shares[kMaxPorts];

bool Has(const StateShare& device, int point) {
  return point >= device.first && point - device.first < device.count;
}

bool HasShares(int commid) { return commid >= 0 && commid < kMaxPorts; }

}  // namespace

void SetStateShares(int commid, std::vector<StateShare> devices) {
  if (!HasShares(commid)) return;
  LogCommonStates(commid, devices);
  shares[commid] = std::move(devices);
}

void LogCommonStates(int commid, std::span<const StateShare> devices, const char* kind) {
  if (!IsVeloxPtr(commid) || SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  const auto number = [&](std::size_t run) {
    return static_cast<int>(std::ranges::count(devices.first(run + 1), false, &StateShare::more));
  };
  for (std::size_t second = 1; second < devices.size(); ++second)
    for (std::size_t first = 0; first < second; ++first) {
      const int point = std::max(devices[first].first, devices[second].first);
      if (!Has(devices[first], point) || !Has(devices[second], point)) continue;
      if (number(first) == number(second)) continue;
      VLOG("port %d: devices %d and %d share %s %d\n", commid + 1, number(first), number(second),
           kind, point + 1);
      break;
    }
}

std::span<const StateShare> StateSharesOf(int commid) {
  return HasShares(commid) ? shares[commid] : std::span<const StateShare>{};
}

}  // namespace kit
