// Which digital points of a collecting port are which device's. The protection link needs it to
// name the relay of an event where the site has no list of remote units. A driver of relays says:
//
//     kit::TellStateShares(commid, {{.address = 17, .first = 0, .count = 32}, ...});
//
// when it has read its configuration, and kit::TellStateShares(commid, {}) at its exit.
#pragma once

#include <span>
#include <vector>

namespace kit {

struct StateShare {
  int address = 0;  // the device, as hosts call it
  int first = 0;
  int count = 0;
};

void TellStateShares(int commid, std::vector<StateShare> devices);  // in the port's order
std::span<const StateShare> StateSharesOf(int commid);

}  // namespace kit
