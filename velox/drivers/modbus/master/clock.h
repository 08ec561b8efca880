// Setting the clocks of devices. Each family wants the time in an order of its own; a layout
// says which, and one encoder writes them all:
//
//     constexpr MODBUSCLOCK ModbusMeterSendTimeToRtu{
//         .fields = {{YEAR, 2}, {MONTH}, {DAY}, {HOUR}, {MINUTE}}};
//     {.code = 32, .clock = ModbusSetClock<ModbusMeterSendTimeToRtu>},   // the family's row
//
// The layouts stand in clocks.h.
#pragma once

#include <array>
#include <span>

#include "base/types.h"
#include "driverkit/line/checksum.h"
#include "drivers/modbus/master/requests.h"
#include "drivers/modbus/master/values.h"

enum CLOCKVALUE : BYTE {
  CLOCK_END,
  YEAR,
  YEAR_OF_CENTURY,
  YEAR_OF_2000,
  YEAR_OF_1900,
  MONTH,
  DAY,
  DAY_AND_WEEKDAY,  // the day of the week, Sunday 0, in its upper three bits
  HOUR,
  MINUTE,
  SECOND,
  MILLISECOND,            // of the second
  MILLISECOND_OF_MINUTE,  // the seconds are in it
  MILLISECOND_OF_2000,    // since the year 2000 began
  SECOND_OF_1970,         // of universal time
  NUMBER,                 // always the same
};

struct CLOCKFIELD {
  CLOCKVALUE value = CLOCK_END;
  BYTE width = 1;  // bytes, the high one first
  BYTE number = 0;
};

inline constexpr WORD kClockPause = 100;  // ms that the line rests after a frame for all

struct MODBUSCLOCK {
  std::array<CLOCKFIELD, 8> fields;
  bool bcd = false;  // two decimal digits a byte
  bool lowFirst = false;

  // The write: its function code, 0: as the template's CHKTIMECMD says, and its register.
  BYTE function = 0;
  static constexpr int kOfTemplate = -1, kNone = -2;  // kNone: the time follows the function code
  int address = kOfTemplate;
  BYTE request = 0;            // of CHKTIMECMD
  bool templateCount = false;  // as many registers as it says
  bool countsBytes = false;    // the count of registers is that of the bytes
  bool namesCount = false;     // it is the template's, however many follow
  bool byteCount = false;      // sent with every function code, not with 16 alone
  BYTE file = 0;               // the registers are a record of this file

  BYTE needs = 0;  // the only function code that the template may name
  const char* refusal = "端口%d, 不支持的对时功能号，配置错误！";  // said of another one
  void (*log)(int commid, int device, const DAY_TIME& time) = nullptr;
  BYTE everybody = 0;  // the address that means all
  WORD pause = kClockPause;
};

// Writes the local time to a device that answers, or with device -1 to all at once, as the
// template of the first device says whose family sets its clock with `setter`.
// A frame for all leaves at once, or from kCommand behind what it needs.
void SendModbusClock(int commid, MODBUSPORTPARAM& port, int device, const MODBUSCLOCK& clock,
                     ModbusHandler setter, int broadcastBuffer = kit::kAtOnce);

template <const MODBUSCLOCK& clock>
void ModbusSetClock(int commid, MODBUSPORTPARAM& port, int device) {
  SendModbusClock(commid, port, device, clock, ModbusSetClock<clock>);
}

// What is written to the entry next is the time, up to the check sum. A frame may wait for seconds,
// so it gets the time when it leaves.
void TimeFollows(MODBUSPORTPARAM& port, ModbusEntry& entry, const MODBUSCLOCK& clock,
                 WORD (*check)(kit::Bytes frame) = kit::ModbusCRC);
void PutClock(ByteWriter& to, const MODBUSCLOCK& clock);
// A frame as it leaves now; `index` is its entry's. Those without a time stay as they are.
kit::Bytes WithTimeOfNow(const MODBUSPORTPARAM& port, BYTE index, kit::Bytes frame,
                         std::span<BYTE> room);

// Some clocks take no seconds: they are set at second 0. True when the frame can't leave in the
// second for which it was made; then it is made again at the next minute, before the others.
bool MissesItsSecond(MODBUSPORTPARAM& port, int device, BYTE index);
void SetMissedClocks(int commid, MODBUSPORTPARAM& port);  // on every tick

// For frames that no layout describes: the device whose template counts, or null when there is
// nobody to set, and the way into the buffers. A frame for all is sent once, unanswered.
const MODBUSDEVDEF* ClockTarget(const MODBUSPORTPARAM& port, int device, ModbusHandler setter);
