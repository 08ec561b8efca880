// Remote controls and set points on their way to a device: the framework's messages, the
// units that say how a device carries them out, and the answers that go back up.
//
//     void YkYtProcess(int commid, unsigned char* buf, int len) {
//       const auto message = kit::Control::Read(buf, len);
//       if (!message || message->confirmation) return;
//       const kit::ControlUnit* unit = kit::FindControl(commid, *message, port.controls);
//       if (unit == nullptr) return;                                     // refused
//       switch (message->phase()) {
//         case kit::Control::kSelect:  kit::ConfirmSelect(commid, *message); break;
//         case kit::Control::kExecute:
//           for (const kit::ControlStep& step : unit->steps(message->close()))
//             queueWrite(unit->device, unit->function, step.address, step.code, step.pause);
//           break;
//         ...
//
// Control numbers count from 1 here, as most drivers do.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "base/types.h"
#include "driverkit/setup/items.h"

namespace kit {

// The 10 bytes that the framework hands to a driver for a control.
struct Control {
  enum Phase { kNone, kSelect = 1, kExecute = 2, kCancel = 3 };  // also the usual steps

  int port = 0;
  int point = 0;  // from 1
  BYTE step = 0;
  BYTE operation = 0;         // without bit 7
  bool confirmation = false;  // bit 7: a selection's answer on its way to a forwarding port
  unsigned given = 0;         // which of several alike it is, for the word on it

  static std::optional<Control> Read(const BYTE* message, int len);
  Phase phase() const;
  bool close() const { return operation == 1; }  // anything else opens
  bool readsBack() const { return step != 8; }   // the controlled state is to be read again
};

// A set point: 13 bytes from a forwarding port or a cloud, 8 from the configuration tool. Hosts
// send several of 8 bytes in a row: a driver reads them one after the other.
struct SetPoint {
  int number = 0;  // from 1
  BYTE type = 1;   // of the value's bytes: 0 signed 32-bit, 2 unsigned 16-bit, others float
  double value = 0;

  static std::optional<SetPoint> Read(const BYTE* message, int len);
};

struct ControlStep {
  WORD address = 0;
  WORD code = 0;
  WORD pause = 0;  // ms before the next step
  WORD code2 = 0;  // few devices have one
};

// How a device carries out a control: up to six writes in either direction.
struct ControlUnit {
  static constexpr int kMostSteps = 6;

  int device = -1;  // from 0; -1: nobody may use it; in a template any other number will do
  BYTE function = 0;
  BYTE stepNum = 0;
  std::array<ControlStep, kMostSteps> closing{};
  std::array<ControlStep, kMostSteps> opening{};
  bool cantClose = false;  // the template tells one direction only
  bool cantOpen = false;

  // Empty when the device can't be switched that way.
  std::span<const ControlStep> steps(bool close) const {
    if (close ? cantClose : cantOpen) return {};
    return {close ? closing.data() : opening.data(), stepNum};
  }
};

// A device's register or bit that a set point is written to.
struct SetPointUnit {
  int device = -1;
  BYTE function = 0;
  WORD address = 0;
  int pause = 0;       // ms
  BYTE registers = 0;  // 0: as the analog point says
  char type = 'i';     // 'f' float, 'l' long, 'i' integer
  bool fixed = false;  // writes `value`, whatever is asked for
  double value = 0;
};

// Template lines into units. False leaves a unit that nobody may use.
// Function code, steps, then one or two directions: 0 open or 1 close, and address, code and
// pause of each step. With secondCode, steps have a fourth item and both directions are needed.
bool ReadControl(Items line, ControlUnit& unit, bool secondCode = false);
// Function code, address, pause, and whether a fixed value is written instead, and which.
bool ReadSetPoint(Items line, SetPointUnit& unit);
// Function code, address from 1, type and registers ("f2"), pause, units in a row. How many of
// `units` were filled; -1 for a line that says nothing usable.
int ReadSetPointRun(Items line, std::span<SetPointUnit> units);

// The units of a whole port. Devices take theirs one after the other, so a command's number
// leads straight to its unit.
template <class Unit>
class UnitTable {
 public:
  // As many as the port has commands; units beyond it find no room.
  void reserve(int most) {
    units_.clear();
    units_.reserve(most > 0 ? most : 0);
    most_ = most > 0 ? most : 0;
  }
  // The device's units, copied from its template; unusable ones keep their place. How many
  // found room.
  int add(int device, std::span<const Unit> units) {
    int added = 0;
    for (const Unit& unit : units) {
      if (static_cast<int>(units_.size()) >= most_) break;
      units_.push_back(unit);
      if (unit.device >= 0) units_.back().device = device;
      ++added;
    }
    return added;
  }
  // Nobody may use those of this device and the ones behind it.
  void close(std::size_t device) {
    for (Unit& unit : units_)
      if (unit.device >= 0 && static_cast<std::size_t>(unit.device) >= device) unit.device = -1;
  }
  // Unit of a number from 1; null when there is none or no device carries it out.
  const Unit* at(int number) const {
    if (number < 1 || number > size() || units_[number - 1].device < 0) return nullptr;
    return &units_[number - 1];
  }
  int size() const { return static_cast<int>(units_.size()); }
  int most() const { return most_; }
  auto begin() const { return units_.begin(); }
  auto end() const { return units_.end(); }

 private:
  std::vector<Unit> units_;
  int most_ = 0;
};

using ControlUnits = UnitTable<ControlUnit>;
using SetPointUnits = UnitTable<SetPointUnit>;

// The unit that carries out a control. Null after the refusal went back to whoever asked.
const ControlUnit* FindControl(int commid, const Control& control, const ControlUnits& units);

// The word on a control, for whoever gave it: carried out, or not. It needs the control as it was
// given, since another one for the same breaker may be under way. Only the first word counts, and
// without any the router tells "failed" when the control's time is over (route/askers.h). False
// when nobody waits for it.
bool Ended(int commid, const Control& control, bool done);

void ConfirmSelect(int commid, const Control& control);
void RefuseControl(int commid, const Control& control);

}  // namespace kit
