/*
 * Turns control and set point messages into structs and template lines into units, and passes the
 * outcome of a control back to the router. The line readers take item after item, so their calls
 * must follow the order of the columns. For a control, Control::Read comes first; FindControl then
 * yields a unit that has steps for the wanted direction or sends the refusal itself. Both answers
 * go through Ended, which uses the number that Control::Read stored.
 */
#include "driverkit/controls/controls.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "base/bytes.h"
#include "driverkit/line/sender.h"
#include "driverkit/setup/template.h"
#include "route/commands.h"

namespace kit {
namespace {

// A number that must be followed by another item.
bool ReadInner(Items& line, int& value) {
  const Item item = line.next();
  // Stored even when the item ends the line and the result is false.
  value = item.digits();
  return item && !item.last;
}

// The steps of one direction. `ended` tells that the line stops behind them.
bool ReadDirection(Items& line, ControlUnit& unit, bool secondCode, bool mayEnd, bool& ended) {
  int direction = 0;
  if (!ReadInner(line, direction) || (direction != 0 && direction != 1)) return false;
  auto& steps = direction == 1 ? unit.closing : unit.opening;
  (direction == 1 ? unit.cantClose : unit.cantOpen) = false;
  for (int i = 0; i < unit.stepNum; ++i) {
    int address = 0, code = 0, pause = 0;
    if (!ReadInner(line, address) || !ReadInner(line, code)) return false;
    Item last = line.next();
    if (!last) return false;
    pause = last.digits();
    steps[i] = {.address = static_cast<WORD>(address),
                .code = static_cast<WORD>(code),
                .pause = static_cast<WORD>(pause)};
    if (secondCode) {
      if (last.last) return false;
      last = line.next();
      steps[i].code2 = static_cast<WORD>(last.digits());
    }
    ended = last.last;
    // The line may stop only behind the last step, and only if the caller allows it: with two
    // steps, an end behind the first one fails.
    if (ended && (i + 1 < unit.stepNum || !mayEnd)) return false;
  }
  return true;
}

bool ReadControlInto(Items& line, ControlUnit& unit, bool secondCode) {
  int function = 0, steps = 0;
  if (!ReadInner(line, function) || !ReadInner(line, steps)) return false;
  if (steps < 1 || steps > ControlUnit::kMostSteps) return false;
  unit.function = static_cast<BYTE>(function);
  unit.stepNum = static_cast<BYTE>(steps);
  // ReadDirection clears the flag of the direction it reads. The line "5,1,1,10,255,0" gives
  // function 5 and one closing step with address 10, code 255 and pause 0; it ends there, so
  // cantOpen stays true and steps(false) is empty.
  unit.cantClose = unit.cantOpen = true;  // until the line says how
  bool ended = false;
  if (!ReadDirection(line, unit, secondCode, !secondCode, ended)) return false;
  // Nothing but commas: they decide whether the line is usable as any items do, for stored sites
  // number their controls by that. But they name no register to write to.
  ControlUnit unused = unit;
  const bool blank = line.rest().find_first_not_of(", \t") == std::string_view::npos;
  return ended || ReadDirection(line, blank ? unused : unit, secondCode, true, ended);
}

}  // namespace

std::optional<Control> Control::Read(const BYTE* message, int len) {
  if (message == nullptr || len < 10) return std::nullopt;
  ByteReader in(message, len);
  Control control;
  control.port = static_cast<int>(in.u32le());
  control.point = static_cast<int>(in.u32le());
  control.step = in.u8();
  const BYTE operation = in.u8();
  // An operation byte of 0x81 becomes operation 1 with confirmation set.
  control.operation = operation & 0x7F;
  control.confirmation = (operation & 0x80) != 0;
  control.given = OrderInHand::Now();
  return control;
}

Control::Phase Control::phase() const {
  switch (step) {
    // Steps 4 to 8 fold onto the same three phases as 1 to 3; any other number gives kNone, which
    // is neither carried out nor cancelled.
    case 1:
    case 4:
      return kSelect;
    case 2:
    case 5:
    case 7:
    case 8:
      return kExecute;
    case 3:
    case 6:
      return kCancel;
    default:
      return kNone;
  }
}

std::optional<SetPoint> SetPoint::Read(const BYTE* message, int len) {
  if (message == nullptr || len < 8) return std::nullopt;
  // Bytes 05 00 00 00 give 5 at once. Bytes 00 00 00 05 give 0x05000000, whose low 16 bits are
  // zero, so they are read again the other way round and give 5 too.
  DWORD number = ByteReader(message, len).u32le();
  // Some senders write the number with its high byte first; no port has that many set points.
  if ((number & 0xFFFF) == 0) number = ByteReader(message, len).u32be();
  SetPoint point;
  point.number = static_cast<int>(number);
  // The short form has no type byte and keeps the default 1, which is read as a float.
  if (len >= 13) point.type = message[12];
  ByteReader value(message + 4, 4);
  switch (point.type) {
    case 0:
      point.value = static_cast<std::int32_t>(value.u32le());
      break;
    case 2:
      point.value = value.u16le();
      break;
    default:
      point.value = value.f32le();
      break;
  }
  return point;
}

bool ReadControl(Items line, ControlUnit& unit, bool secondCode) {
  unit = {};
  if (!ReadControlInto(line, unit, secondCode)) {
    // A failed read may have filled some steps already; the reset also brings device back to -1,
    // which bars the unit from use.
    unit = {};
    return false;
  }
  // Any number from 0 up marks the unit as usable; UnitTable::add puts the real device in its
  // place.
  unit.device = 0;
  return true;
}

bool ReadSetPoint(Items line, SetPointUnit& unit) {
  unit = {};
  int function = 0, address = 0;
  if (!ReadInner(line, function) || !ReadInner(line, address)) return false;
  unit.device = 0;
  unit.function = static_cast<BYTE>(function);
  unit.address = static_cast<WORD>(address);
  // An item that ends the line is not taken here.
  const Item pause = line.next();
  if (!pause || pause.last) return true;
  unit.pause = pause.digits();
  const Item fixed = line.next();
  if (!fixed || fixed.last) return true;
  unit.fixed = fixed.number() != 0;
  // Only eight characters count: 1234.56789 is read as 1234.567.
  unit.value = Item{Trimmed(line.rest()).substr(0, 8), true}.decimal();
  return true;
}

int ReadSetPointRun(Items line, std::span<SetPointUnit> units) {
  int function = 0, address = 0;
  if (!ReadInner(line, function) || !ReadInner(line, address)) return -1;
  const Item format = line.next();
  if (!format || format.last) return -1;
  const Item pause = line.next();
  // A line that ends with its pause is not an error, but it fills no units, hence 0 and not -1.
  if (pause.last) return 0;
  const ValueFormat value = ReadFormat(format.text, "fl");
  SetPointUnit unit;
  unit.device = 0;
  unit.function = static_cast<BYTE>(function);
  unit.pause = pause.digits();
  unit.type = value.type;
  unit.registers = value.registers;
  // A count below 1 is taken as 1, and the room in `units` is the upper limit.
  const int run = std::min<int>(std::max(line.next().number(), 1), static_cast<int>(units.size()));
  for (int i = 0; i < run; ++i) {
    // Template addresses count from 1, the stored ones from 0: address 101 with two registers per
    // unit gives 100, 102, 104.
    unit.address = static_cast<WORD>(static_cast<WORD>(address) - 1 + i * unit.registers);
    units[i] = unit;
  }
  return run;
}

bool Ended(int commid, const Control& control, bool done) {
  // The leading :: picks the router's function; without it the name would find this one in kit.
  return ::Ended(commid, {control.point, control.step, control.operation, control.given}, done);
}

void ConfirmSelect(int commid, const Control& control) { Ended(commid, control, true); }

void RefuseControl(int commid, const Control& control) { Ended(commid, control, false); }

const ControlUnit* FindControl(int commid, const Control& control, const ControlUnits& units) {
  const ControlUnit* unit = units.at(control.point);
  // A known number is not enough: a unit whose template tells only how to close has no steps for
  // opening, and that order is refused as well.
  if (unit != nullptr && !unit->steps(control.close()).empty()) return unit;
  RefuseControl(commid, control);
  return nullptr;
}

}  // namespace kit
