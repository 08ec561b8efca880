#include "modbus/metervalues.h"

#include <algorithm>

#include "base/log.h"
#include "driverkit/image.h"
#include "modbus/meterrequests.h"
#include "records/state.h"

namespace {

constexpr int kStates = 8;  // of a byte

// The template numbers the device's lines from 1 where others have information numbers.
void WriteLines(int commid, const MODBUSDEVDEF& device, BYTE states) {
  const auto& points = device.map->points;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const int line = points[i].m_u8Inf;
    const int point = device.di.first + static_cast<int>(i);
    if (line >= 1 && line <= kStates && device.di.has(point))
      kit::WriteState(commid, point, states >> (line - 1) & 1);
  }
}

kit::Order OrderOf(const MODBUSDEVDEF& device) { return device.m_iHILOProcess; }

}  // namespace

void ReadKZQ5000A(int commid, MODBUSPORTPARAM& port, int i) {
  const kit::Bytes data = ReplyData(port);
  if (port.reply[1] == 1 && !data.empty()) WriteLines(commid, port.devices[i], data[0]);
}

void ReadPc104g(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr int kValues = 5;
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_AI);
  ByteReader data(ReplyData(port));
  if (request == nullptr || data.left() < 2 * kValues + 2) return;
  for (int value = 0; value < kValues; ++value) {
    const int point = device.ai.first + request->firstPoint + value;
    const auto raw = static_cast<WORD>(kit::Unsigned(data.bytes(2), OrderOf(device)));
    if (device.ai.has(point))
      kit::WriteRaw(commid, PNT_AI, point,
                    kit::IsSigned(commid, point)
                        ? static_cast<DWORD>(static_cast<std::int16_t>(raw))
                        : DWORD{raw});
  }
  const WORD lines = data.u16be();
  WriteLines(commid, device, static_cast<BYTE>(lines >> 8));
  // All at rest: lines that the template doesn't number are, too.
  for (int point = 0; lines == 0 && point < device.di.count; ++point)
    kit::WriteState(commid, device.di.first + point, 0);
}

void ReadNyd_ssd(int commid, MODBUSPORTPARAM& port, int i) {
  const MODBUSDEVDEF& device = port.devices[i];
  if (port.reply[1] == 2) {
    ConsolePrint("端口%d, %d号装置通讯出错！\n", commid + 1, device.m_u8DevAddr);
    return;
  }
  const kit::Bytes data = ReplyData(port);
  if (data.size() != 3) return;
  for (int bit = 0; bit < kStates; ++bit)
    kit::WriteState(commid, device.di.first + kStates - 1 - bit, (data[0] >> bit & 1) == 0);
  kit::WriteRaw(commid, PNT_AI, device.ai.first, data[1]);
  kit::WriteRaw(commid, PNT_AI, device.ai.first + 1, data[2]);
}

// The marks stand in the second half of the port's analog points.
void ReadPtms_01(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr BYTE kMark = 1 << 5;
  const MODBUSDEVDEF& device = port.devices[i];
  if (device.map->analogs.empty()) return ModbusAiDataStandardProcess(commid, port, i);
  const kit::Request* request = AnsweredRequest(port, i, GROUP_AI);
  if (request == nullptr) return;
  const int marks = SioParam[commid].m_psVelox->AiNum / 2;
  int point = device.ai.first + request->firstPoint;
  for (kit::Bytes data = ReplyData(port); data.size() >= 2 && device.ai.has(point);
       data = data.subspan(2), ++point) {
    kit::WriteRaw(commid, PNT_AI, point, data[0]);
    kit::WriteRaw(commid, PNT_AI, point + marks, (data[1] & kMark) != 0 ? 1 : 0);
  }
}

void ReadSimensJufang(int commid, MODBUSPORTPARAM& port, int i) {
  const BYTE function = port.reply[1];
  if ((function & 0x80) != 0) return ModbusMerlinGerinExceptionProcess(commid, port, i);
  if (function == 1 || function == 2) return ModbusStandardDiDataProcess(commid, port, i);
  auto& parameters = port.devices[i].own<JUFANGPARAM>();
  const kit::Bytes data = ReplyData(port);
  const int step = parameters.m_iJufangParamStep;
  if (step < static_cast<int>(std::size(parameters.values))) {
    if (data.size() != 2) return;
    parameters.values[step] = static_cast<WORD>(data[0] << 8 | data[1]);
    ++parameters.m_iJufangParamStep;
  } else if (port.pending.group == GROUP_AI) {
    ModbusAiDataStandardProcess(commid, port, i);
  } else if (port.pending.group == GROUP_DI) {
    ModbusDiDataStandardProcess(commid, port, i);
  }
}

void ModbusALSTOM24xPiDataProcess(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr std::size_t kFloat = 4;
  const MODBUSDEVDEF& relay = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_PI);
  if (request == nullptr) return;
  const int first = relay.map->counters.empty() ? request->firstPoint / 2 : request->firstPoint;
  int point = relay.pi.first + first;
  for (kit::Bytes data = ReplyData(port); data.size() >= kFloat && relay.pi.has(point);
       data = data.subspan(kFloat), ++point) {
    const auto value = static_cast<float>(kit::Real(data.first(kFloat), kit::Order::kHighFirst));
    kit::WriteValue(commid, PNT_PI, point, value);
    const float factor = kit::FactorOf(commid, PNT_PI, point);
    kit::WriteCounter(commid, point,
                      SaturatedTo<std::int64_t>(factor == 0 ? value : value / factor));
  }
}
