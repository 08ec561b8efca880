#include "driverkit/points/shares.h"

#include <utility>

#include "records/ports.h"

namespace kit {
namespace {

std::vector<StateShare> shares[kMaxPorts];

bool HasShares(int commid) { return commid >= 0 && commid < kMaxPorts; }

}  // namespace

void TellStateShares(int commid, std::vector<StateShare> devices) {
  if (HasShares(commid)) shares[commid] = std::move(devices);
}

std::span<const StateShare> StateSharesOf(int commid) {
  return HasShares(commid) ? shares[commid] : std::span<const StateShare>{};
}

}  // namespace kit
