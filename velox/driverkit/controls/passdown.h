// A master station's control on its way from a forwarding port to the port that carries it out.
//
//     const auto way = kit::FindWay(commid, number);  // as the master counts its controls
//     if (!way || (select && way->selecting())) return refuse(number);
//     const auto phase = select ? kit::Control::kSelect : kit::Control::kExecute;
//     if (!way->pass(commid, phase, close ? 1 : 2)) return refuse(number);
//
// The device's answer comes back to YkYtProcess of the forwarding port, for the same number, and
// may come before pass() returns: to a selection with bit 7 of the operation set, to an execution
// without it.
#pragma once

#include <optional>

#include "driverkit/controls/controls.h"
#include "records/commands.h"
#include "route/bysource.h"

namespace kit {

struct ControlWay {
  int number;     // as the master counts
  int provPoint;  // the forwarding digital point that carries the control
  int port;       // the collecting port behind it, and its digital point
  int point;
  int control;  // as that port's driver counts

  // The port has its line, or the other channel to its devices has. A command for a closed port
  // is lost.
  bool open() const;
  bool selecting() const;  // another selection on that port still waits for its execution
  // False when it is refused at once.
  bool pass(int commid, Control::Phase phase, int operation) const;
  // What that port has selected here, and won't execute.
  void giveUp(int commid) const;
};

// Empty when no forwarding point carries the number, or its source can't be controlled.
std::optional<ControlWay> FindWay(int commid, int number);

// For drivers that keep only what the word on it needs.
inline Control Execution(int point, bool close, unsigned given) {
  return {.point = point,
          .step = Control::kExecute,
          .operation = static_cast<BYTE>(close ? 1 : 2),
          .given = given};
}

using ::PassSetPoint;
using ::RefuseSetPoint;

}  // namespace kit
