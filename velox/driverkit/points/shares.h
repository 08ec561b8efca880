// Which digital points of a collecting port are which device's. The protection link needs it to
// name the relay of an event where the site has no list of remote units. A driver of relays says:
//
//     kit::SetStateShares(commid, {{.address = 17, .first = 0, .count = 32}, ...});
//
// when it has read its configuration, and kit::SetStateShares(commid, {}) at its exit. A device
// whose points stand in several runs has an entry for each of them.
#pragma once

#include <functional>
#include <span>
#include <vector>

namespace kit {

struct StateShare {
  int address = 0;  // the device, as the protection host calls it
  int first = 0;
  int count = 0;
  bool more = false;  // another run of the device before it
};

void SetStateShares(int commid, std::vector<StateShare> devices);  // in the port's order
// Logs devices that write the same points, as when one's items are copied for the next: masters
// would see the one's breaker and switch the other's. SetStateShares does so itself.
void LogCommonStates(int commid, std::span<const StateShare> devices,
                     const char* kind = "digital");  // or runs of others
// Logs controls that stand at another device's digital, by which masters and clouds find them:
// "close feeder 1" would close feeder 2's breaker. `deviceOf` tells whose a control is, both from
// 0, the devices as they stand here; below 0: nobody's.
void LogStrayControls(int commid, std::span<const StateShare> devices,
                      const std::function<int(int control)>& deviceOf);
std::span<const StateShare> StateSharesOf(int commid);

}  // namespace kit
