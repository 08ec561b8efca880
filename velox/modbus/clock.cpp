#include "modbus/clock.h"

#include "base/log.h"
#include "base/xtime.h"
#include "modbus/families.h"
#include "modbus/modbus.h"
#include "records/state.h"

namespace {

constexpr int kEveryDevice = -1;
constexpr WORD kBroadcastPause = 100;  // ms

unsigned ValueOf(const DAY_TIME& time, CLOCKVALUE value) {
  switch (value) {
    case YEAR:
      return time.Year;
    case YEAR_OF_2000:
      return time.Year - 2000U;
    case MONTH:
      return time.Month;
    case DAY:
      return time.Day;
    case HOUR:
      return time.Hour;
    case MINUTE:
      return time.Min;
    case SECOND:
      return time.Sec;
    case MILLISECOND:
      return time.mSec;
    case ZERO:
      break;
  }
  return 0;
}

// Whose template says how, or null when there is nobody to set: a silent device waits until
// it answers again.
const MODBUSDEVDEF* TargetOf(const MODBUSPORTPARAM& port, int device) {
  if (port.devices.empty()) return nullptr;
  if (device < 0) return &port.devices.front();
  return port.devices[device].watch.online() ? &port.devices[device] : nullptr;
}

void Queue(int commid, int device, ModbusEntry& entry) {
  if (device < 0)
    entry.queue(commid, 2, kBroadcastPause);
  else
    entry.queue(commid, 1);
}

}  // namespace

void PutClock(ByteWriter& to, const DAY_TIME& time, std::span<const CLOCKFIELD> fields) {
  for (const CLOCKFIELD& field : fields) to.number(ValueOf(time, field.value), field.width, true);
}

void SendModbusClock(int commid, MODBUSPORTPARAM& port, int device,
                     std::span<const CLOCKFIELD> fields, const char* model) {
  const MODBUSDEVDEF* target = TargetOf(port, device);
  if (target == nullptr) return;
  const kit::Request* registers = target->map->groups[GROUP_CLOCK].at(0);
  if (registers == nullptr || registers->function != 16) {
    ConsolePrint("端口%d, %s不支持非16功能号的命令，配置错误！\n", commid + 1, model);
    return;
  }
  std::size_t bytes = 0;
  for (const CLOCKFIELD& field : fields) bytes += field.width;
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  ModbusEntry entry(GROUP_CLOCK, 0, device < 0 ? WORD{0} : target->m_u8DevAddr);
  entry.u8(registers->function)
      .u16be(registers->address)
      .u16be(static_cast<WORD>(bytes / 2))
      .u8(static_cast<BYTE>(bytes));
  PutClock(entry, now, fields);
  Queue(commid, device, entry);
}

void ModbusStandardSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device) {
  // The seconds aren't sent: clocks are set at second 0.
  static constexpr CLOCKFIELD kFields[] = {{YEAR, 2}, {MONTH},  {DAY},
                                           {HOUR},    {MINUTE}, {MILLISECOND, 2}};
  SendModbusClock(commid, port, device, kFields, "Standard型号");
}

void ModbusSiFangKelNorSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device) {
  static constexpr CLOCKFIELD kFields[] = {{ZERO, 4}, {SECOND}, {MINUTE},      {HOUR},
                                           {DAY},     {MONTH},  {YEAR_OF_2000}};
  const MODBUSDEVDEF* target = TargetOf(port, device);
  if (target == nullptr) return;
  const kit::Request* registers = target->map->groups[GROUP_CLOCK].at(0);
  DAY_TIME now{};
  GetLocalTimeEx(&now);
  ModbusEntry entry(GROUP_CLOCK, 0, device < 0 ? WORD{0} : target->m_u8DevAddr);
  entry.u8(registers != nullptr ? registers->function : BYTE{0});
  PutClock(entry, now, kFields);
  Queue(commid, device, entry);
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
  const ModbusFamily* once = nullptr;
  for (std::size_t i = 0; i < port->devices.size(); ++i) {
    const ModbusFamily& family = *port->devices[i].family;
    if (family.clock == nullptr) continue;
    if (family.clockFrames == ModbusFamily::ONCE) {
      if (once == &family) continue;
      once = &family;
    }
    family.clock(commid, *port,
                 family.clockFrames == ModbusFamily::TO_ALL ? kEveryDevice : static_cast<int>(i));
  }
}
