// What is known about a port's devices, whichever of the two lines of a pair has heard it. A
// change-over forgets nothing of it and invents nothing:
//
//     struct Counters { WORD lastEvent = 0; };
//     kit::OfPair<Counters>(commid, device).lastEvent = 7;    // the other line reads 7
//
// It lasts until either line's block is made anew, since the devices may be others then.
#pragma once

#include <memory>
#include <typeindex>

namespace kit {

using PairEntry = std::shared_ptr<void>;
PairEntry& PairMemory(int commid, int device, std::type_index type);

template <class State>
std::shared_ptr<State> SharedByPair(int commid, int device) {
  PairEntry& entry = PairMemory(commid, device, typeid(State));
  if (!entry) entry = std::make_shared<State>();
  return std::static_pointer_cast<State>(entry);
}
template <class State>
State& OfPair(int commid, int device) {
  return *SharedByPair<State>(commid, device);
}

void ForgetPair(int commid);

}  // namespace kit
