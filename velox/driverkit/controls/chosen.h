// What a device has just taken as its choice. Some are told in two messages what to move: the
// choice, and "carry out", which names no breaker. They keep the choice, whoever made it, so
// "carry out" leaves alone only behind its own choice; any other execution begins with one.
//
//     device.chosen.taken(order, now);                  // the device has confirmed all its frames
//     device.chosen.forget();                           // something else leaves for the device
//     const auto chosen = device.chosen.at(commid, order.point, now);
//     const bool chooses = !chosen || chosen->operation != order.operation;
#pragma once

#include <optional>

#include "driverkit/controls/underway.h"
#include "driverkit/line/passed.h"

namespace kit {

class Chosen {
 public:
  void taken(const Control& order, double now) {
    order_ = order;
    since_ = now;
  }
  void forget() { order_.reset(); }
  // The choice of this breaker, for as long as whoever made it may still have it carried out: the
  // device forgets it one day, too.
  std::optional<Control> at(int commid, int point, double now) const {
    if (!order_ || order_->point != point || Passed(now, since_, ControlLife(commid)))
      return std::nullopt;
    return order_;
  }

 private:
  std::optional<Control> order_;
  double since_ = 0;
};

}  // namespace kit
