#include "drivers/modbus/master/lengths.h"

#include <algorithm>

#include "base/bytes.h"
#include "drivers/modbus/device.h"

namespace {

constexpr int kMore = kit::Collector::kMore;
constexpr int kAround = 5;  // address, function code, byte count and check sum
constexpr int kTwoByteCount = 6;

// The frame's data are counted by byte `at`.
int Counted(kit::Bytes frame, std::size_t at, int around) {
  return frame.size() <= at ? kMore : frame[at] + around;
}

int Function(kit::Bytes frame) { return frame.size() < 2 ? -1 : frame[1]; }

// Whatever a model's readings look like, it refuses and repeats a write as all do.
bool IsReading(kit::Bytes frame) { return (frame[1] & 0x80) == 0 && !IsModbusWrite(frame[1]); }
int OfReading(kit::Bytes frame, int length) {
  return IsReading(frame) ? length : kit::ModbusReplyLength(frame);
}

// Registers or bits that the pending request asks for.
int AskedFor(const MODBUSPORTPARAM& port) {
  const MODBUSDEVDEF& device = port.devices[port.pending.device];
  if (port.pending.group >= kTemplateGroups) return 0;
  const kit::Request* request = device.map->groups[port.pending.group].at(port.pending.index);
  return request != nullptr ? request->count : 0;
}

}  // namespace

bool IsModbusFunction(BYTE function) {
  static constexpr BYTE kFunctions[] = {1,  2,  3,  4,  5,  6,  7,  8,  11, 12,
                                        15, 16, 17, 20, 21, 22, 28, 48, 85, 113};
  return std::ranges::find(kFunctions, function & 0x7F) != std::end(kFunctions);
}

bool IsModbusWrite(BYTE function) {
  return function == 5 || function == 6 || function == 15 || function == 16;
}

int ModbusStandardLength(kit::Bytes frame, const MODBUSPORTPARAM&) {
  if (Function(frame) == 8 || Function(frame) == 28) return Counted(frame, 2, kAround);
  return Function(frame) == 85 ? Counted(frame, 3, kTwoByteCount) : kit::ModbusReplyLength(frame);
}

// More than 125 registers come with a byte count of two bytes, the low one first.
int DigiproLength(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  if (!IsReading(frame) || AskedFor(port) <= 125) return ModbusStandardLength(frame, port);
  return frame.size() < 4 ? kMore : (frame[3] << 8 | frame[2]) + kTwoByteCount;
}

int Kzq5000aLength(kit::Bytes frame, const MODBUSPORTPARAM&) { return OfReading(frame, 6); }

int NydSsdLength(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  return Function(frame) == 2 ? 4 : ModbusStandardLength(frame, port);
}

int Nd8000Length(kit::Bytes frame, const MODBUSPORTPARAM&) {
  return OfReading(frame, Counted(frame, 2, kAround));
}

// Without a byte count: the data follow the function code.
int KbtPvxLength(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  return OfReading(frame, 2 * AskedFor(port) + 4);
}

int Asr240Length(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  return Function(frame) == 5 ? 6 : ModbusStandardLength(frame, port);
}

int Rs301Length(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  return Function(frame) == 0xF1 ? 9 : ModbusStandardLength(frame, port);
}

int Sf6Cg8000Length(kit::Bytes frame, const MODBUSPORTPARAM&) { return OfReading(frame, 45); }
int Kzx95iLength(kit::Bytes frame, const MODBUSPORTPARAM&) { return OfReading(frame, 21); }

// Recorded data: the count is two bytes further on.
int Dts9002Length(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  if (Function(frame) != 48) return ModbusStandardLength(frame, port);
  return frame.size() < 7 ? kMore : (frame[5] << 8 | frame[6]) + 9;
}

// Blocks of spectra say how long the whole frame is.
int SiemensJufangLength(kit::Bytes frame, const MODBUSPORTPARAM& port) {
  if (port.pending.group != GROUP_WAVE || Function(frame) != 5)
    return ModbusStandardLength(frame, port);
  return frame.size() < 7 ? kMore : std::max(frame[5] << 8 | frame[6], 7);
}
