/*
 * Builds the frames that set device clocks and keeps the time in them fresh until they leave.
 * ModbusSendSystemTime picks who is set, and SendModbusClock encodes the local time by a layout
 * and queues the frame. TimeFollows notes in the port where the time begins and puts the number of
 * that note into the entry, so that WithTimeOfNow can later write a new time and check sum over
 * the old ones. Layouts that tell no seconds take another path: MissesItsSecond marks a device
 * whose frame is too late, and SetMissedClocks makes the frame again at second 0.
 */
#include "drivers/modbus/master/clock.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/modbus/families/clocks.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "records/state.h"

namespace {

constexpr int kEveryDevice = -1;
constexpr BYTE kWriteRegisters = 16;
constexpr std::size_t kLongestTime = 64;  // bytes

// Of a device whose clock is set.
struct ClockTurn {
  // Set only for a frame to one device; a frame for all leaves it as it was.
  double made = 0;      // the time of day that its last frame tells
  bool missed = false;  // that couldn't leave in its second
};

// Compares whole seconds, not a distance: 12.1 and 12.9 are the same second, 12.9 and 13.0 are
// not.
bool IsOfThisSecond(const ClockTurn& turn) {
  return std::floor(TimeOfDay()) == std::floor(turn.made);
}

bool TellsMinutesOnly(const MODBUSCLOCK& clock) {
  const auto has = [&](CLOCKVALUE value) {
    return std::ranges::find(clock.fields, value, &CLOCKFIELD::value) != clock.fields.end();
  };
  return has(MINUTE) && !has(SECOND) && !has(MILLISECOND_OF_MINUTE);
}

// Counts the fields as they stand, with no time zone applied: 2 January 2000, 00:00:01.005 gives
// 86401005.
std::uint64_t MillisecondsOf2000(const DAY_TIME& time) {
  using namespace std::chrono;
  const auto day = sys_days{year{time.Year} / month{time.Month} / std::chrono::day{time.Day}} -
                   sys_days{2000y / 1 / 1};
  const auto since = day + hours{time.Hour} + minutes{time.Min} + seconds{time.Sec};
  return static_cast<std::uint64_t>(milliseconds{since}.count() + time.mSec);
}

std::uint64_t ValueOf(const DAY_TIME& time, const CLOCKFIELD& field) {
  switch (field.value) {
    case YEAR:
      return time.Year;
    case YEAR_OF_CENTURY:
      return time.Year % 100U;
    case YEAR_OF_2000:
      return time.Year - 2000U;
    case YEAR_OF_1900:
      return time.Year - 1900U;
    case MONTH:
      return time.Month;
    case DAY:
      return time.Day;
    case DAY_AND_WEEKDAY:
      // The shift binds before the "or": day 17 on a Wednesday, 3, gives 17 + 96 = 113.
      return time.Day | time.WeekDay << 5U;
    case HOUR:
      return time.Hour;
    case MINUTE:
      return time.Min;
    case SECOND:
      return time.Sec;
    case MILLISECOND:
      return time.mSec;
    case MILLISECOND_OF_MINUTE:
      return time.Sec * 1000U + time.mSec;
    case MILLISECOND_OF_2000:
      return MillisecondsOf2000(time);
    case SECOND_OF_1970: {
      // The clock may have gone on since `time` was taken.
      const auto seconds = SaturatedTo<DWORD>(TimeOfDay());
      // Goes back to the latest second that ends like `time`. With time.Sec 59 and a clock already
      // at second 0, (0 + 60 - 59) % 60 = 1 is taken off. The added 60 keeps the unsigned
      // difference from wrapping.
      return seconds - (seconds % 60 + 60 - time.Sec) % 60;
    }
    case NUMBER:
      return field.number;
    case CLOCK_END:
      break;
  }
  return 0;
}

void PutClock(ByteWriter& to, const MODBUSCLOCK& clock, const DAY_TIME& now) {
  for (const CLOCKFIELD& field : clock.fields) {
    // Fields that a layout leaves out are CLOCK_END by default, so the first of them ends the
    // time.
    if (field.value == CLOCK_END) break;
    // lowFirst counts for binary numbers only; with bcd it isn't looked at.
    if (clock.bcd)
      kit::PutBcd(to, ValueOf(now, field), field.width);
    else
      to.number(ValueOf(now, field), field.width, !clock.lowFirst);
  }
}

}  // namespace

void TimeFollows(MODBUSPORTPARAM& port, ModbusEntry& entry, const MODBUSCLOCK& clock,
                 WORD (*check)(kit::Bytes frame)) {
  // The length so far is the place where the time will begin. So this is called after everything
  // before the time is written, and before the time itself.
  const MODBUSPORTPARAM::CLOCKFRAME frame{&clock, entry.frame().size(), check};
  auto& known = port.clockFrames;
  // Equal frames share one note, so the list grows with the kinds of frames and not with each
  // sending.
  auto at = std::ranges::find(known, frame);
  if (at == known.end()) at = known.insert(known.end(), frame);
  // Numbers start at 1, because 0 means a frame without a time. The third note is stored as
  // GROUP_CLOCK in the high byte and 3 in the low one.
  entry.patch16be(0, static_cast<WORD>(GROUP_CLOCK << 8 | (at - known.begin() + 1)));
}

void PutClock(ByteWriter& to, const MODBUSCLOCK& clock) {
  const DAY_TIME now = LocalNow();
  PutClock(to, clock, now);
}

// The result may lie in `room`, which must then live as long as the frame is used.
kit::Bytes WithTimeOfNow(const MODBUSPORTPARAM& port, BYTE index, kit::Bytes frame,
                         std::span<BYTE> room) {
  if (index == 0 || index > port.clockFrames.size() || frame.size() > room.size()) return frame;
  const auto& [clock, at, check] = port.clockFrames[index - 1U];
  if (frame.size() < at + kit::kModbusCheck) return frame;
  std::ranges::copy(frame, room.begin());
  BYTE time[kLongestTime] = {};
  ByteWriter now(time, sizeof time);
  PutClock(now, *clock);
  // The length comes from the frame, as the template may have cut or filled up the time. A frame
  // of 17 bytes whose time starts at 7 has 17 - 7 - 2 = 8 of them; what the layout doesn't fill
  // stays zero.
  const std::size_t bytes = std::min(frame.size() - at - kit::kModbusCheck, sizeof time);
  std::copy_n(time, bytes, room.begin() + static_cast<std::ptrdiff_t>(at));
  const std::size_t end = frame.size() - kit::kModbusCheck;
  // The sum covers the new time, so it can only be made after the copy.
  ByteWriter(room.subspan(end)).u16le(check(room.first(end)));
  return room.first(frame.size());
}

const MODBUSDEVDEF* ClockTarget(const MODBUSPORTPARAM& port, int device, ModbusHandler setter) {
  if (device >= 0) {
    const MODBUSDEVDEF& one = port.devices[static_cast<std::size_t>(device)];
    return one.watch.online() ? &one : nullptr;  // a silent device waits until it answers again
  }
  // For all devices there is no single template, so the first device with this setter lends its
  // own, whether it is online or not.
  const auto first = std::ranges::find_if(
      port.devices, [&](const MODBUSDEVDEF& each) { return each.family->clock == setter; });
  return first != port.devices.end() ? &*first : nullptr;
}

void SendModbusClock(int commid, MODBUSPORTPARAM& port, int device, const MODBUSCLOCK& clock,
                     ModbusHandler setter, int broadcastBuffer) {
  const MODBUSDEVDEF* target = ClockTarget(port, device, setter);
  if (target == nullptr) return;
  const kit::Request* registers = target->map->groups[GROUP_CLOCK].at(clock.request);
  // The template must name exactly this function code; a missing request is refused in the same
  // way.
  if (clock.needs != 0 && (registers == nullptr || registers->function != clock.needs)) {
    ConsolePrint(clock.refusal, commid + 1);
    ConsolePrint("\n");
    return;
  }
  // Without the template's request there would be no function code, register or count to send.
  const bool asksTemplate =
      clock.function == 0 || clock.address == MODBUSCLOCK::kOfTemplate || clock.templateCount;
  if (asksTemplate && registers == nullptr) return;

  const DAY_TIME now = LocalNow();
  if (device >= 0)
    port.devices[static_cast<std::size_t>(device)].own<ClockTurn>().made = TimeOfDay();
  if (clock.log != nullptr) clock.log(commid, device, now);
  BYTE room[kLongestTime] = {};
  ByteWriter time(room, sizeof room);
  PutClock(time, clock, now);
  std::size_t bytes = time.size();
  // The template's count decides the length: with 4 registers a time of 6 bytes gets two zero
  // bytes behind it, and one of 10 bytes is cut to 8.
  if (clock.templateCount) bytes = std::min<std::size_t>(2 * registers->count, sizeof room);

  const BYTE function = clock.function != 0 ? clock.function : registers->function;
  ModbusEntry entry(GROUP_CLOCK, 0, device < 0 ? WORD{clock.everybody} : target->m_u8DevAddr);
  entry.u8(function);
  if (clock.address != MODBUSCLOCK::kNone) {
    const bool given = clock.address == MODBUSCLOCK::kOfTemplate;
    std::size_t count = clock.countsBytes ? bytes : bytes / 2;
    if (clock.namesCount && registers != nullptr) count = registers->count & 0xFFU;
    // A file record has a length byte first, covering 7 bytes of reference and the time: the type
    // 6, then file, record number and count, two bytes each. That is why no further byte count
    // follows below.
    if (clock.file != 0) entry.u8(static_cast<BYTE>(7 + bytes)).u8(6).u16be(clock.file);
    entry.u16be(given ? registers->address : static_cast<WORD>(clock.address))
        .u16be(static_cast<WORD>(count));
    if (clock.file == 0 && (function == kWriteRegisters || clock.byteCount))
      entry.u8(static_cast<BYTE>(bytes));
  }
  // Has to stand right before the time is added, since it takes the entry's present length as the
  // time's place.
  TimeFollows(port, entry, clock);
  entry.bytes(room, bytes);
  if (device < 0)
    entry.queue(commid, broadcastBuffer, clock.pause);
  else
    entry.queue(commid, kit::kCommand);
}

bool MissesItsSecond(MODBUSPORTPARAM& port, int device, BYTE index) {
  if (device < 0 || index == 0 || index > port.clockFrames.size() ||
      !TellsMinutesOnly(*port.clockFrames[index - 1U].clock))
    return false;
  ClockTurn& turn = port.devices[static_cast<std::size_t>(device)].own<ClockTurn>();
  // Written anew at each check, so a frame that is in time also clears an older miss.
  turn.missed = !IsOfThisSecond(turn);
  return turn.missed;
}

void SetMissedClocks(int commid, MODBUSPORTPARAM& port) {
  if (LocalNow().Sec != 0) return;
  for (std::size_t i = 0; i < port.devices.size(); ++i)
    if (std::exchange(port.devices[i].own<ClockTurn>().missed, false))
      port.devices[i].family->clock(commid, port, static_cast<int>(i));
}

// Date and time are separate frames. Both name this function as setter, because ClockTarget looks
// for the family by it.
void ModbusGE469SendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device) {
  SendModbusClock(commid, port, device, ModbusGE469Date, ModbusGE469SendTimeToRtu);
  SendModbusClock(commid, port, device, ModbusGE469Time, ModbusGE469SendTimeToRtu);
}

void ModbusSendSystemTime(int commid) {
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port) || !IsVeloxPtr(commid)) return;
  const BYTE mode = SioParam[commid].m_psVelox->CheckTime;
  if ((mode != 2 && mode != 3) || port->devices.empty()) return;
  if (port->m_bSendBroadCast) {
    if (const auto set = port->devices.front().family->clock) set(commid, *port, kEveryDevice);
    return;
  }
  // Comes before the loop: the frames made here carry this second, and by that the loop passes
  // their devices over.
  SetMissedClocks(commid, *port);
  const ModbusFamily* once = nullptr;
  for (std::size_t i = 0; i < port->devices.size(); ++i) {
    const ModbusFamily& family = *port->devices[i].family;
    if (family.clock == nullptr) continue;
    // Those that had to wait have just got theirs.
    if (IsOfThisSecond(port->devices[i].own<ClockTurn>())) continue;
    // One call serves the whole family, so the devices that follow with the same family are
    // skipped.
    if (family.clockFrames == ModbusFamily::ONCE) {
      if (once == &family) continue;
      once = &family;
    }
    family.clock(commid, *port,
                 family.clockFrames == ModbusFamily::TO_ALL ? kEveryDevice : static_cast<int>(i));
  }
}
