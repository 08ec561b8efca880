#include "drivers/modbus/families/meters/metervalues.h"

#include <algorithm>

#include "base/log.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/families/meters/meterrequests.h"
#include "drivers/modbus/master/eventrecords.h"
#include "records/state.h"

namespace {

constexpr int kStates = 8;  // of a byte
constexpr std::size_t kRegister = 2;

// The template numbers the device's lines from 1 where others have information numbers.
void WriteLines(int commid, const MODBUSDEVDEF& device, BYTE states) {
  const auto& points = device.map->points;
  for (std::size_t i = 0; i < points.size(); ++i) {
    const int line = points[i].m_u8Inf;
    const int point = device.di.at(static_cast<int>(i));
    if (line >= 1 && line <= kStates && device.di.has(point))
      kit::WriteState(commid, point, states >> (line - 1) & 1);
  }
}

// Registers as analog values, from `point` on.
void WriteRegisters(int commid, const MODBUSDEVDEF& device, int point, kit::Bytes data) {
  for (; data.size() >= kRegister && device.ai.has(point); data = data.subspan(kRegister)) {
    const auto raw = static_cast<WORD>(kit::Unsigned(data.first(kRegister), device.m_iHILOProcess));
    const bool isSigned = kit::IsSigned(commid, point);
    kit::WriteRaw(commid, PNT_AI, point++,
                  isSigned ? static_cast<DWORD>(static_cast<std::int16_t>(raw)) : DWORD{raw});
  }
}

// Each register an analog value that `read` makes of its two bytes.
void ReadEach(int commid, const MODBUSPORTPARAM& port, int i, float (*read)(BYTE high, BYTE low)) {
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_AI);
  if (request == nullptr) return;
  int point = device.ai.at(request->firstPoint);
  for (kit::Bytes data = ReplyData(port); data.size() >= kRegister && device.ai.has(point);
       data = data.subspan(kRegister))
    kit::WriteValue(commid, PNT_AI, point++, read(data[0], data[1]));
}

// Year from 2000, month, day, hour, minute, second. Zeroes are no time.
DAY_TIME ReadTime(ByteReader& record) {
  DAY_TIME time{};
  time.Year = static_cast<WORD>(2000 + record.u8());
  time.Month = record.u8();
  time.Day = time.MonthDay = record.u8();
  time.Hour = record.u8();
  time.Min = record.u8();
  time.Sec = record.u8();
  return time;
}

// The start of an event comes again with its end.
void ReportOnce(int commid, const MODBUSDEVDEF& device, EVENTRECORDS& records, int point,
                bool state, const DAY_TIME& time) {
  const bool isTime = time.Month >= 1 && time.Month <= 12 && time.Day >= 1 && time.Day <= 31 &&
                      time.Hour < 24 && time.Min < 60 && time.Sec < 60;
  if (isTime && device.di.has(point) && !records.told(point, state) &&
      kit::WriteEvent(commid, point, state ? 1 : 0, time, kit::kWhenAsked))
    KeepEvent(commid, device, point, state, time);
}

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
  WriteRegisters(commid, device, device.ai.at(request->firstPoint), data.bytes(2 * kValues));
  const WORD lines = data.u16be();
  WriteLines(commid, device, static_cast<BYTE>(lines >> 8));
  // All at rest: lines that the template doesn't number are, too.
  for (int point = 0; lines == 0 && point < device.di.count(); ++point)
    kit::WriteState(commid, device.di.at(point), 0);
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
    kit::WriteState(commid, device.di.at(kStates - 1 - bit), (data[0] >> bit & 1) == 0);
  kit::WriteRaw(commid, PNT_AI, device.ai.at(0), data[1]);
  kit::WriteRaw(commid, PNT_AI, device.ai.at(1), data[2]);
}

// The marks stand in the second half of the port's analog points, but for those that fall on a
// device's values.
void PreparePtms_01(int commid, MODBUSPORTPARAM& port, int i) {
  const int master = SioParam[commid].MasterPort;
  const int half = SioParam[IsVeloxPtr(master) ? master : commid].m_psVelox->AiNum / 2;
  MODBUSDEVDEF& device = port.devices[i];
  if (device.ai.empty() || device.map->analogs.empty()) return;
  int values = 0;  // of all devices, which follow one another
  for (const MODBUSDEVDEF& each : port.devices)
    values = std::max(values, each.ai.at(each.ai.count() - 1) + 1);
  const int first = std::max(device.ai.at(0) + half, values);
  device.marks = kit::Share::Of(first, device.ai.at(0) + half + device.ai.count() - first);
  if (device.marks.count() < device.ai.count())
    VLOG("port %d: device %d has marks that no analog point of their own is left for\n", commid + 1,
         i + 1);
}

void ReadPtms_01(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr BYTE kMark = 1 << 5;
  const MODBUSDEVDEF& device = port.devices[i];
  if (device.map->analogs.empty()) return ModbusAiDataStandardProcess(commid, port, i);
  const kit::Request* request = AnsweredRequest(port, i, GROUP_AI);
  if (request == nullptr) return;
  // The last of its values has the last mark.
  const int behind = device.ai.count() - device.marks.count();
  int value = request->firstPoint;
  for (kit::Bytes data = ReplyData(port); data.size() >= 2 && device.ai.at(value) >= 0;
       data = data.subspan(2), ++value) {
    kit::WriteRaw(commid, PNT_AI, device.ai.at(value), data[0]);
    if (const int mark = device.marks.at(value - behind); mark >= 0)
      kit::WriteRaw(commid, PNT_AI, mark, (data[1] & kMark) != 0 ? 1 : 0);
  }
}

void ReadEps(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr int kEpsStates = 6;
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_AI);
  const kit::Bytes data = ReplyData(port);
  if (request == nullptr || data.size() < kRegister) return;
  const auto status = kit::Unsigned(data.first(kRegister), device.m_iHILOProcess);
  for (int bit = 0; bit < kEpsStates; ++bit)
    kit::WriteState(commid, device.di.at(bit), status >> bit & 1);
  WriteRegisters(commid, device, device.ai.at(request->firstPoint), data.subspan(kRegister));
}

// The template's digital points name the records; the analog points stand in the same order.
void ReadFMDX(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr std::size_t kRecord = 18;
  constexpr int kLastWithoutEnd = 4;
  const MODBUSDEVDEF& device = port.devices[i];
  const auto& points = device.map->points;
  // What no record names has stayed as it was.
  for (int point = 0; point < std::ssize(points); ++point) {
    kit::Note(PNT_AI, device.ai.at(point));
    kit::Note(PNT_DI, device.di.at(point));
  }
  EVENTRECORDS records(commid, port, i, kRecord);
  for (kit::Bytes bytes; records.next(bytes);) {
    ByteReader record(bytes);
    const WORD function = record.u16be();
    const WORD value = record.u16be();
    const BYTE info = record.u8();
    const BYTE type = record.u8();
    const auto named = std::ranges::find_if(points, [&](const DBINFO& point) {
      return point.m_u8Fun == function && point.m_u8Inf == info && point.m_u8Asdu == type;
    });
    if (named == points.end()) continue;
    const int at = static_cast<int>(named - points.begin());
    if (device.ai.at(at) >= 0) kit::WriteRaw(commid, PNT_AI, device.ai.at(at), value);
    const DAY_TIME start = ReadTime(record), end = ReadTime(record);
    const int point = device.di.at(at);
    ReportOnce(commid, device, records, point, true, start);
    if (info > kLastWithoutEnd) ReportOnce(commid, device, records, point, false, end);
  }
}

void ReadTemperatures(int commid, MODBUSPORTPARAM& port, int i) {
  ReadEach(commid, port, i, [](BYTE degrees, BYTE tenths) {
    return static_cast<float>(degrees - 40) + static_cast<float>(tenths) / 10;
  });
}

void ReadSF6_CG8000(int commid, MODBUSPORTPARAM& port, int i) {
  ReadEach(commid, port, i, [](BYTE high, BYTE low) {
    const float value = static_cast<float>((high & 0x7F) << 8 | low) / 100;
    return (high & 0x80) != 0 ? -value : value;
  });
}

void ReadSimensStates(int commid, MODBUSPORTPARAM& port, int i) {
  const MODBUSDEVDEF& device = port.devices[i];
  if (!device.map->statesAreRegisters) return ModbusDiDataStandardProcess(commid, port, i);
  const kit::Request* request = AnsweredRequest(port, i, GROUP_DI);
  if (request == nullptr) return;
  const std::size_t size = request->type == 1 ? 2 * kRegister : kRegister;
  int point = device.di.at(request->firstPoint);
  for (kit::Bytes data = ReplyData(port); data.size() >= size && device.di.has(point);
       data = data.subspan(size))
    kit::WriteState(commid, point++,
                    kit::Unsigned(data.first(size), kit::ByteOrder::kHighFirst) != 0);
}

void ReadSimensJufang(int commid, MODBUSPORTPARAM& port, int i) {
  const BYTE function = port.reply[1];
  if (function == 1 || function == 2) return ModbusStandardDiDataProcess(commid, port, i);
  if ((function & 0x80) != 0) ModbusMerlinGerinExceptionProcess(commid, port, i);
  int& step = port.devices[i].own<JUFANGPARAM>().m_iJufangParamStep;
  if (step < JUFANGPARAM::kParameters && port.pending.group <= GROUP_SOE)
    ++step;  // one that it refuses, too: its values would never be read
  else if (port.pending.group == GROUP_AI)
    ModbusAiDataStandardProcess(commid, port, i);
  else if (port.pending.group == GROUP_DI)
    ReadSimensStates(commid, port, i);
}

void ModbusALSTOM24xPiDataProcess(int commid, MODBUSPORTPARAM& port, int i) {
  constexpr std::size_t kFloat = 4;
  const MODBUSDEVDEF& relay = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_PI);
  if (request == nullptr) return;
  const int first = relay.map->counters.empty() ? request->firstPoint / 2 : request->firstPoint;
  int point = relay.pi.at(first);
  for (kit::Bytes data = ReplyData(port); data.size() >= kFloat && relay.pi.has(point);
       data = data.subspan(kFloat), ++point)
    WriteCounterValue(
        commid, point,
        static_cast<float>(kit::Real(data.first(kFloat), kit::ByteOrder::kHighFirst)));
}
