#include "modbus/bridge.h"

#include <cstdio>

#include "base/log.h"
#include "base/xtime.h"
#include "modbus/families.h"
#include "modbus/modbus.h"
#include "records/state.h"

namespace {

constexpr int kUrgent = 1;
constexpr double kSilence = 15;  // seconds; the link waits no longer either
constexpr BYTE kNotGiven = 255;

enum FUNCTION : DWORD {
  READ_SETTINGS = 1,
  READ_ANALOGS = 9,
  READ_DIGITALS = 11,
  READ_RECORD = 13,
  WRITE_SETTINGS = 21,
  WRITE_SETTING = 22,
  EXECUTE_WRITE = 23,
  ABORT_WRITE = 24,
  RESET = 28,
  SET_CLOCK = 29,
  SET_CLOCKS = 30,
};
enum OUTCOME { REFUSED, TAKEN, OVER };

OUTCOME Taken(bool taken) { return taken ? TAKEN : REFUSED; }

bool ReadSettings(int commid, MODBUSPORTPARAM& port, int i, const kit::ProtectCommand& command) {
  MODBUSDEVDEF& relay = port.devices[i];
  const ModbusFamily& family = *relay.family;
  const int cpus = relay.map->cpus;
  if (cpus < 2) relay.named.cpu = 1;
  if (relay.named.cpu > cpus) {
    ConsolePrint("端口%d devaddr=%d不存在(CPU=%d)保护定值!!!\n", commid + 1, relay.m_u8DevAddr,
                 relay.named.cpu);
    return false;
  }
  if (family.showSettings == nullptr) return false;
  if (family.readSettings != nullptr) return family.readSettings(commid, port, i, command);
  return AskModbus(commid, port, i, GROUP_PF, kUrgent, relay.named.cpu - 1);
}

// The relay's first control is its reset.
bool Reset(int commid, const MODBUSPORTPARAM& port, int device) {
  for (int number = 1; number <= port.controls.size(); ++number) {
    const kit::ControlUnit* unit = port.controls.at(number);
    if (unit == nullptr || unit->device != device) continue;
    SioParam[commid].m_psVelox->ProvYkYtMsg.m_iProvPntIdx = -1;  // nobody waits for its answer
    BYTE message[10];
    ByteWriter(message, sizeof message)
        .u32le(static_cast<DWORD>(commid))
        .u32le(static_cast<DWORD>(number))
        .u8(2)
        .u8(1);
    ModbusYkYtProcess(commid, message, sizeof message);
    return true;
  }
  return false;
}

OUTCOME CarryOut(int commid, MODBUSPORTPARAM& port, int device,
                 const kit::ProtectCommand& command) {
  const ModbusFamily& family = *port.devices[device].family;
  const auto give = [&](ModbusOrder order) {
    return Taken(order != nullptr && order(commid, port, device, command));
  };
  switch (command.head.uFuncCode) {
    case READ_SETTINGS:
      return give(ReadSettings);
    case READ_RECORD:
      return give(family.readRecord);
    case WRITE_SETTINGS:
      return give(family.writeSettings);
    case WRITE_SETTING:
      return give(family.writeSetting);
    case RESET:
      return Reset(commid, port, device) ? OVER : REFUSED;
    case READ_ANALOGS:
    case READ_DIGITALS:
    case EXECUTE_WRITE:
    case ABORT_WRITE:
    case SET_CLOCK:
    case SET_CLOCKS:
      return OVER;  // these relays need none of it
    default:
      return REFUSED;
  }
}

void ModbusScadaCmdchange(int commid, const kit::ProtectCommand& command) {
  char text[96];
  MODBUSPORTPARAM* port = nullptr;
  if (!GetModbusPortParamPtr(commid, &port)) {
    std::snprintf(text, sizeof text, "TIP_(%04d): commid_%02d GetPortParam error.\n", ProcessId(),
                  commid + 1);
    DebugPrint(text);
    return;
  }
  const int device = FindModbusDevFromProvAddr(*port, static_cast<int>(command.head.uAddr));
  if (device < 0) {
    std::snprintf(text, sizeof text, "TIP_(%04d): commid_%02d iProvAddr=%d error.\n", ProcessId(),
                  commid + 1, static_cast<int>(command.head.uAddr));
    DebugPrint(text);
    const PORTSTATUS idle;  // the port's relays can be asked at once
    SetProtectPortIdleEx(commid, command.link, &idle);
    return;
  }
  MODBUSDEVDEF& relay = port->devices[device];
  if (command.head.cCPUNo != 0 && command.head.cCPUNo != kNotGiven)
    relay.named.cpu = command.head.cCPUNo;
  if (command.head.cFixNo != 0 && command.head.cFixNo != kNotGiven)
    relay.named.group = command.head.cFixNo;
  port->protect = {command.link, device, command.head, TimeEx2(), {}};

  const OUTCOME outcome = CarryOut(commid, *port, device, command);
  if (outcome == TAKEN) {
    MakeInteractionCmd(command.link, commid, PROTECT_TAKEN, &command.head, FALSE);
    return;
  }
  if (outcome == REFUSED)
    ConsolePrint("端口%d devaddr=%d指令(%d)不可识别!!!\n", commid + 1, relay.m_u8DevAddr,
                 static_cast<int>(command.head.uFuncCode));
  EndProtectOrder(commid, *port, device);
}

bool IsPending(const MODBUSPORTPARAM& port, int device) {
  return port.protect.link >= 0 && port.protect.device == device;
}

// Each register a number.
void ShowRegisters(int commid, const MODBUSPORTPARAM& port, kit::Order order) {
  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  DWORD number = 1;
  for (kit::Bytes data = ReplyData(port); data.size() >= 2; data = data.subspan(2))
    answer.number(number++, static_cast<float>(kit::Unsigned(data.first(2), order)));
  answer.send();
}

// --- skk --------------------------------------------------------------------------------

constexpr int kSwitches = 16;  // of a register

// The switches of a register are written together, so it must have been read.
struct SKKREGISTERS {
  std::vector<WORD> ofCpu[2];
};

const SETTINGFORMAT* FormatOf(const MODBUSDEVDEF& relay, int cpu) {
  const auto& formats = relay.map->settingFormats;
  return cpu >= 0 && cpu < static_cast<int>(formats.size()) ? &formats[cpu] : nullptr;
}

}  // namespace

void ModbusVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  if (rtumsg == nullptr || !IsVeloxPtr(commid)) return;
  if (SioParam[commid].m_psVelox->PortType != PORT_COLLECTING) return;
  const kit::ProtectCommand command(*rtumsg);
  if (command) ModbusScadaCmdchange(commid, command);
}

SettingsMessage::SettingsMessage(int commid, const MODBUSPORTPARAM& port)
    : ProtectMessage(commid, port.protect.link,
                     static_cast<DWORD>(port.devices[port.protect.device].m_iProvAddr),
                     PROTECT_SETTINGS) {
  const MODBUSDEVDEF& relay = port.devices[port.protect.device];
  head.cFixNo = relay.named.group;
  head.cCPUNo = relay.named.cpu;
}

void ModbusSettingsReply(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsPending(port, device)) return;
  port.protect.heard = TimeEx2();
  const ModbusFamily& family = *port.devices[device].family;
  const bool written = port.reply[1] == 6 || port.reply[1] == 16;
  // What the host sees after a write is what the relay has now.
  if (written && family.showSettings != nullptr &&
      AskModbus(commid, port, device, GROUP_PF, kUrgent, port.pending.index))
    return;
  if (written) {
    SettingsMessage answer(commid, port);
    answer.values(1, port.protect.written.number);
    answer.number(port.protect.written.number, port.protect.written.value);
    answer.send();
  } else if (family.showSettings != nullptr) {
    family.showSettings(commid, port, device);
  }
  EndProtectOrder(commid, port, device, true);
}

void EndProtectOrder(int commid, MODBUSPORTPARAM& port, int device, bool answered) {
  if (!IsPending(port, device)) return;
  MODBUSPORTPARAM::PROTECTORDER& order = port.protect;
  if (answered) order.head.ummid = kNoProtectCommand;  // as in the data that belong to it
  MakeInteractionCmd(order.link, commid, PROTECT_DONE, &order.head, FALSE);
  const PORTSTATUS idle;
  SetProtectPortIdleEx(commid, order.link, &idle);
  order.link = -1;
}

void AgeProtectOrder(int commid, MODBUSPORTPARAM& port, double now) {
  if (port.protect.link >= 0 && kit::Passed(now, port.protect.heard, kSilence))
    EndProtectOrder(commid, port, port.protect.device);
}

void ModbusTop9xxx_hprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  ShowRegisters(commid, port, port.devices[device].m_iHILOProcess);
}

void ModbusSKKprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  const int cpu = port.pending.index;
  const SETTINGFORMAT* format = FormatOf(relay, cpu);
  if (format == nullptr || format->format != 1)
    return ShowRegisters(commid, port, kit::Order::kHighFirst);

  auto& registers = relay.own<SKKREGISTERS>().ofCpu[cpu];
  registers.clear();
  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  DWORD number = 1;
  ByteReader data(ReplyData(port));
  while (data.left() >= 2 && registers.size() < format->registers) {
    const WORD word = data.u16be();
    registers.push_back(word);
    for (int bit = 0; bit < kSwitches; ++bit) answer.state(number++, (word >> bit & 1) != 0);
  }
  answer.send();
}

bool ModbusSKKWriteOneFixValue(int commid, MODBUSPORTPARAM& port, int device,
                               const kit::ProtectCommand& command) {
  MODBUSDEVDEF& relay = port.devices[device];
  ByteReader data(command.data);
  const DWORD number = data.u32le();
  kit::ProtectValue value;
  const int cpu = relay.named.cpu - 1;
  const SETTINGFORMAT* format = FormatOf(relay, cpu);
  if (!kit::ReadValue(data, value) || value.type > 1 || format == nullptr || number == 0)
    return false;

  DWORD at = number - 1;
  WORD word = kit::RawOf<WORD>(value.value, 1.0f);
  if (format->format == 1) {
    auto& registers = relay.own<SKKREGISTERS>().ofCpu[cpu];
    const auto bit = static_cast<WORD>(1U << at % kSwitches);
    at /= kSwitches;
    if (at >= registers.size()) return false;
    word = static_cast<WORD>(value.value != 0 ? registers[at] | bit : registers[at] & ~bit);
  }
  if (at >= format->registers) return false;
  port.protect.written = {number, value.value};
  ModbusEntry entry(GROUP_PF, static_cast<BYTE>(cpu), relay.m_u8DevAddr);
  entry.u8(6).u16be(static_cast<WORD>(format->address + at)).u16be(word);
  return entry.queue(commid, kUrgent);
}

bool ModbusPBMGMBSWriteOneFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                   const kit::ProtectCommand& command) {
  const MODBUSDEVDEF& target = port.devices[device];
  const auto& settings = target.map->settings;
  ByteReader data(command.data);
  const DWORD number = data.u32le();
  kit::ProtectValue value;
  if (!kit::ReadValue(data, value) || value.type > 1 || number == 0 || number > settings.size())
    return false;
  const SETTINGREGISTER& setting = settings[number - 1];
  port.protect.written = {number, value.value};
  ConsolePrint("Write(addr=%d) u8CurAddrIdx=%d", target.m_u8DevAddr, static_cast<int>(number - 1));
  ModbusEntry entry(GROUP_PF, static_cast<BYTE>(number - 1), target.m_u8DevAddr);
  entry.u8(16).u16be(setting.address).u16be(2).u8(4).f32be(value.value);
  return entry.queue(commid, kUrgent, setting.pause);
}
