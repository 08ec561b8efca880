// The YkYtProcess of a driver whose devices have nothing to switch: whoever asks is told so.
#pragma once

#include "driverkit/controls/controls.h"
#include "driverkit/setup/block.h"

namespace kit {

inline void RefuseAnyControl(int commid, const BYTE* message, int len) {
  const auto control = Control::Read(message, len);
  if (control && !control->confirmation && IsVeloxPtr(commid) && !Forwards(commid))
    RefuseControl(commid, *control);
}

}  // namespace kit
