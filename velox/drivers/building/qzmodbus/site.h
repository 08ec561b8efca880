// A Modbus master whose devices are all alike: one template and one byte order for the port, and
// of each device only its address. It runs on the poll master of the building drivers.
#pragma once

#include "driverkit/line/modbusline.h"
#include "drivers/building/port.h"

namespace qzmodbus {

using building::Bytes;
using building::Collector;
using building::Device;

struct QZMODBUSPORTPARAM : building::Port {
  using Port::Port;

  bool m_iRecvSendData = false;  // the line returns every frame that is sent; no item says so yet
  bool leaves = false;           // a request, in this tick
  kit::LineEcho lineEcho;
  kit::SetPointUnits setPoints;
  kit::StateReport report;
};

inline QZMODBUSPORTPARAM* PortOf(int commid) {
  return static_cast<QZMODBUSPORTPARAM*>(building::PortOf(commid));
}

extern const building::Member kMember;
extern const building::ControlKind kControls;

void StampClock(std::span<BYTE> frame);  // with the time at which it leaves

int FindQzModbusDevIdx(const building::Port& port, BYTE address);  // the first, or -1

// `reply` is from its address on, without header and check sum.
void QzModbusStandardDataProcess(int commid, QZMODBUSPORTPARAM& port, Bytes reply);

// --- for what no configuration asks yet -------------------------------------------------

int FindQzModbusDevFromProvAddr(const building::Port& port, int address);

// A group's first request, and the caller's own bytes from the function code on.
void MakeQzModbusCommand4(int commid, BYTE group, BYTE address, int buffer);
void MakeQzModbusCommand7(int commid, BYTE group, BYTE address, int buffer, BYTE index, Bytes data);

// Function code, register, pause, YES for a fixed value, and that value.
bool QzModbusParseYsParam(kit::Items line, kit::SetPointUnit& unit);

// A whole device line of 19 items.
struct QZMODBUSDEVDEF : Device {
  bool m_bSoeEqualChangeDi = false;
  bool m_bDiSoeSet = false;
  BYTE u8CheckTimeMode = 0;
  BYTE bProvAiByteCount = 0;
  BYTE bProvPiByteCount = 0;
  std::int16_t sPassWord = 0;
  BYTE bComNo = 0;
  WORD PFstart = 0;
  WORD wInputEventCode = 0;
  WORD wOutputEventCode = 0;
  double dStatisticsDurrationTime = 0;  // seconds
  int m_iHeartCommandDurationTime = 0;
};
bool QzModbusParseDevParam(kit::Items& items, QZMODBUSDEVDEF& device);

}  // namespace qzmodbus
