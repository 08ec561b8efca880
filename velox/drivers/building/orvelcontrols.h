// The control frames of the kinds of equipment that ZARORED knows.
#pragma once

#include "drivers/building/controls.h"

namespace building {

extern const ControlKind kPlcControls, kSequencerControls, kHostControls, kManagerControls,
    kRecordControls, kCameraHangerControls, kCameraControls, kRelayControls, kSpliceControls,
    kVideoMatrixControls, kRadioControls;

}  // namespace building
