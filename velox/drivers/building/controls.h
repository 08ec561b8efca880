// How a kind of equipment carries out remote controls. The way is the same for all: the point is
// checked, a selection confirmed at once, an execution queued whole or refused.
#pragma once

#include <climits>
#include <span>
#include <string>

#include "base/bytes.h"
#include "driverkit/controls/controls.h"
#include "driverkit/line/sender.h"

namespace building {

struct Device;
struct Port;

// Where a text goes.
enum Output : BYTE { kConsole = 1, kProtocol = 2, kSystem = 4, kTool = kProtocol | kSystem };
void Say(int to, const std::string& text);

// What one frame of a control is made of.
struct Order {
  const kit::Control& control;
  const Device& device;
  BYTE function;                            // of its unit; 0 for a kind that has none
  std::span<const kit::ControlStep> steps;  // up to this frame's own

  const kit::ControlStep& step() const { return steps.back(); }
  BYTE reg() const { return static_cast<BYTE>(step().address); }
  BYTE code() const { return static_cast<BYTE>(step().code); }
};

// In the texts, {port}, {point} and {units} stand for the port's number, the control's, and how
// many the port has. Those that are left out are the usual ones behind the prefix.
struct ControlTexts {
  const char* prefix;
  const char* builder;  // its name in the text of success
  BYTE to = kConsole;
  BYTE successTo = kConsole;
  const char* entry = nullptr;
  const char* beyond = nullptr;
  const char* noDevice = nullptr;
  bool quietWithPause = false;  // a step with a pause tells only the console
  bool entryAgain = false;      // for the tool, behind the last frame
  void (*before)(int commid, const Order&) = nullptr;
};

struct ControlKind {
  enum Frames : BYTE {
    kEachStep,   // of the unit, and the line rests for the step's pause
    kFirstStep,  // one frame, no pause
    kByNumber,   // one frame that names the point, which needs no unit
  };

  void (*frame)(const Order&, ByteWriter&);  // writing nothing refuses the control
  Frames frames = kEachStep;
  int most = INT_MAX;  // the highest number that its frames can tell from the others
  kit::Buffer buffer = kit::kCommand;
  bool answered = false;  // its device says whether it has taken a frame
  bool writes = false;    // each step writes its code to its address
  bool readsBack = false;
  bool answersCancel = false;
  ControlTexts texts;
};

void MakeYkYtCommand(int commid, Port& port, const kit::Control& control);
// The device has answered the frame on the line. A control is done when it has taken them all.
void FrameAnswered(Port& port, bool taken = true);
bool IsAnswered(const Port& port, BYTE mark);  // by its device

}  // namespace building
