// Many platforms take ten documents a second from one client, and throw the rest away without a
// word. Devices whose cycles begin together would be above that limit together, for good, and
// always the same ones would never be heard. So their cycles begin apart, and are over apart from
// then on:
//
//     cloud::Turns turns{.apart = 0.2, .atOnce = 3};                        // a member of the port
//     if (!turns.lets(now, waited, period)) return;
//     turns.begun(now, period / devices);
//
// Where the period is too short for that many devices, they are closer. None waits for more than
// half of its period.
#pragma once

#include <algorithm>

namespace cloud {

struct Turns {
  double apart;              // seconds
  int atOnce;                // so many begin together when nobody has done so lately
  double partOfShare = 0.8;  // the rest makes up for delays
  double next = 0;

  // `waited`: while it could have begun.
  bool lets(double now, double waited, double period) const {
    constexpr double kRounding = 0.001;
    return next <= now + kRounding || waited >= period / 2;
  }
  // `share`: of its period, for each of the port's devices.
  void begun(double now, double share) {
    constexpr double kLateTick = 0.1;  // whoever has missed his turn meanwhile still has it
    const double distance = std::min(apart, partOfShare * share);
    // With those that follow them within the second they are ten at most.
    const double together = std::min((atOnce - 1) * distance, 9 * distance - 1);
    next = std::max(next, now - std::max(together, kLateTick)) + distance;
  }
};

}  // namespace cloud
