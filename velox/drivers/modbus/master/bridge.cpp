#include "drivers/modbus/master/bridge.h"

#include <cstdio>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/modbus.h"
#include "records/state.h"
#include "route/askers.h"

namespace {

constexpr double kSilence = 15;  // seconds; the link waits no longer either
constexpr double kBusyRest = 1;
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
using WRITTEN = MODBUSPORTPARAM::PROTECTORDER::WRITTEN;
enum OUTCOME { REFUSED, TAKEN, OVER };

OUTCOME Taken(bool taken) { return taken ? TAKEN : REFUSED; }

// The settings of the CPU that the host named.
bool AskSettings(int commid, MODBUSPORTPARAM& port) {
  MODBUSPORTPARAM::PROTECTORDER& order = port.protect;
  order.group = GROUP_PF;
  order.index = static_cast<BYTE>(port.devices[order.device].named.cpu - 1);
  return AskModbus(commid, port, order.device, GROUP_PF, kit::kCommand, order.index);
}

// A frame that writes a setting for the host, up to its address.
class SettingEntry : public ModbusEntry {
 public:
  SettingEntry(MODBUSPORTPARAM& port, MODBUSDEVDEF& relay)
      : ModbusEntry(GROUP_SETTINGS, ++relay.settingsMark, relay.m_u8DevAddr) {
    port.protect.group = GROUP_SETTINGS;
    port.protect.index = relay.settingsMark;
  }
};

bool ReadSettings(int commid, MODBUSPORTPARAM& port, int i, const kit::ProtectCommand& command) {
  const ModbusFamily& family = *port.devices[i].family;
  if (!HasCpu(commid, port.devices[i])) return false;
  if (family.showSettings == nullptr) return false;
  if (family.readSettings != nullptr) return family.readSettings(commid, port, i, command);
  return AskSettings(commid, port);
}

// The relay's first control is its reset.
bool Reset(int commid, const MODBUSPORTPARAM& port, int device) {
  for (int number = 1; number <= port.controls.size(); ++number) {
    const kit::ControlUnit* unit = port.controls.at(number);
    if (unit == nullptr || unit->device != device) continue;
    Asks(commid, commid,  // and nobody waits for its answer
         {.m_iProvPntIdx = -1,
          .m_iYkYtPointIdx = number,
          .m_iYkYtStep = kit::Control::kExecute,
          .m_iYkYtOperate = 1,
          .m_iCmdFrom = CMD_FROM_PROV_PORT});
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
  const auto give = [&](ModbusOrder* order) {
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

bool IsPending(const MODBUSPORTPARAM& port, int device) {
  return port.protect.link >= 0 && port.protect.device == device;
}

// What the pending command still has to write isn't written any more. Its host hears so, unless
// it gives the next one itself.
void GiveUpOrder(int commid, MODBUSPORTPARAM& port, int nextLink = -1) {
  const MODBUSPORTPARAM::PROTECTORDER& order = port.protect;
  if (order.link < 0) return;
  ++port.devices[order.device].settingsMark;
  if (order.link != nextLink) EndProtectOrder(commid, port, order.device);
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
  if (command.head.uFuncCode == kGiveUpCommand) {
    if (port->protect.link != command.link) return;
    GiveUpOrder(commid, *port, command.link);
    return SettleProtectOrder(commid, *port);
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
  const BYTE cpu = command.head.cCPUNo;
  relay.named.cpu = cpu != 0 && cpu != kNotGiven ? cpu : 1;
  // Another host may have looked at another group since.
  BYTE& group = relay.named.groups[command.link];
  if (command.head.cFixNo != 0 && command.head.cFixNo != kNotGiven) group = command.head.cFixNo;
  relay.named.group = group;
  GiveUpOrder(commid, *port, command.link);
  port->protect = {
      .link = command.link, .device = device, .head = command.head, .heard = TimeEx2()};

  HoldProtectPort(commid, command.link);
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

// Each register a number.
void ShowRegisters(int commid, const MODBUSPORTPARAM& port, kit::Bytes data, kit::ByteOrder order) {
  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  DWORD number = 1;
  for (; data.size() >= 2; data = data.subspan(2))
    answer.number(number++, static_cast<float>(kit::Unsigned(data.first(2), order)));
  answer.send();
}

// --- skk --------------------------------------------------------------------------------

constexpr WORD kSwitches = 1;  // the format of registers that hold switches
constexpr int kSwitchesOfRegister = 16;

const SETTINGFORMAT* FormatOf(const MODBUSDEVDEF& relay) {
  const std::size_t cpu = relay.named.cpu - 1U;
  const auto& formats = relay.map->settingFormats;
  return cpu < formats.size() ? &formats[cpu] : nullptr;
}

// The CPU's registers in the reply: its request may begin before them.
kit::Bytes SettingsOf(const MODBUSPORTPARAM& port, const MODBUSDEVDEF& relay) {
  const kit::Bytes data = ReplyData(port);
  const SETTINGFORMAT* format = FormatOf(relay);
  const kit::Request* request = relay.map->groups[GROUP_PF].at(port.pending.index);
  if (format == nullptr || request == nullptr || format->address < request->address) return data;
  const std::size_t before = 2U * (format->address - request->address);
  return before < data.size() ? data.subspan(before) : data;
}

bool WriteRegister(int commid, MODBUSPORTPARAM& port, int device, DWORD at, WORD word) {
  const SETTINGFORMAT* format = FormatOf(port.devices[device]);
  SettingEntry entry(port, port.devices[device]);
  entry.u8(6).u16be(static_cast<WORD>(format->address + at)).u16be(word);
  return entry.queue(commid, kit::kCommand);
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

bool HasCpu(int commid, MODBUSDEVDEF& relay) {
  const int cpus = relay.map->cpus;
  if (cpus < 2) relay.named.cpu = 1;
  if (relay.named.cpu <= cpus) return true;
  ConsolePrint("端口%d devaddr=%d不存在(CPU=%d)保护定值!!!\n", commid + 1, relay.m_u8DevAddr,
               relay.named.cpu);
  return false;
}

bool IsExpected(const MODBUSPORTPARAM& port, int device) {
  return IsPending(port, device) && port.pending.group == port.protect.group &&
         port.pending.index == port.protect.index;
}

bool IsReadBack(const MODBUSPORTPARAM& port, int device) {
  const DWORD function = port.protect.head.uFuncCode;
  return port.pending.group == GROUP_PF && IsExpected(port, device) &&
         (function == WRITE_SETTINGS || function == WRITE_SETTING);
}

void ModbusSettingsReply(int commid, MODBUSPORTPARAM& port, int device) {
  const ModbusFamily& family = *port.devices[device].family;
  if (!IsExpected(port, device) || family.showSettings == nullptr) return;
  family.showSettings(commid, port, device);
  EndProtectOrder(commid, port, device, true);
}

void ModbusSettingWritten(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsExpected(port, device)) return;
  port.protect.heard = TimeEx2();
  port.protect.written.state = WRITTEN::TAKEN;
  // What the host sees after a write is what the relay has now.
  if (port.devices[device].family->showSettings == nullptr || !AskSettings(commid, port))
    EndProtectOrder(commid, port, device);
}

// The settings in front of the one that it refuses are in force. So the host hears of the failure,
// and then what the relay has now: the read for that is on its way.
void ModbusSettingsRefused(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsExpected(port, device)) return;
  MODBUSPORTPARAM::PROTECTORDER& order = port.protect;
  // It stores what it was told, and shows it when it has.
  if (IsReadBack(port, device) && !IsModbusWrite(port.pending.function) &&
      kit::IsBusy(port.reply)) {
    order.busy = TimeEx2();
    return;
  }
  if (order.readBack < 0 || order.group == GROUP_PF) return GiveUpOrder(commid, port);
  ++port.devices[device].settingsMark;
  MakeInteractionCmd(order.link, commid, PROTECT_DONE, &order.head, FALSE);
  order.failed = true;
  order.group = GROUP_PF;
  order.index = static_cast<BYTE>(order.readBack);
}

void EndProtectOrder(int commid, MODBUSPORTPARAM& port, int device, bool answered) {
  if (!IsPending(port, device)) return;
  MODBUSPORTPARAM::PROTECTORDER& order = port.protect;
  if (!answered && order.written.state == WRITTEN::TAKEN) {
    // It can't be read back, so it is shown as it was given.
    SettingsMessage answer(commid, port);
    answer.values(1, order.written.number);
    answer.number(order.written.number, order.written.value);
    answer.send();
    answered = true;
  }
  if (answered)
    TellDoneBehindData(commid, port);
  else if (!order.failed)
    MakeInteractionCmd(order.link, commid, PROTECT_DONE, &order.head, FALSE);
  SettleProtectOrder(commid, port);
}

void TellDoneBehindData(int commid, const MODBUSPORTPARAM& port) {
  kit::ProtectMessage done(commid, port.protect.link, 0, PROTECT_DONE);
  done.head = port.protect.head;
  done.head.ummid = kNoProtectCommand;
  done.head.uFuncCode = PROTECT_DONE;
  done.head.uReserved = 0;
  done.send();
}

void SettleProtectOrder(int commid, MODBUSPORTPARAM& port) {
  const PORTSTATUS idle;
  SetProtectPortIdleEx(commid, port.protect.link, &idle);
  port.protect.link = -1;
}

void AgeProtectOrder(int commid, MODBUSPORTPARAM& port, double now) {
  MODBUSPORTPARAM::PROTECTORDER& order = port.protect;
  if (kit::Passed(now, order.heard, kSilence)) return GiveUpOrder(commid, port);
  if (order.link < 0 || order.busy == 0 || !kit::Passed(now, order.busy, kBusyRest)) return;
  order.busy = 0;
  AskModbus(commid, port, order.device, GROUP_PF, kit::kPoll, order.index);
}

void ModbusTop9xxx_hprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  ShowRegisters(commid, port, ReplyData(port), port.devices[device].m_iHILOProcess);
}

void ModbusSKKprocessWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  const MODBUSDEVDEF& relay = port.devices[device];
  const SETTINGFORMAT* format = FormatOf(relay);
  const kit::Bytes registers = SettingsOf(port, relay);
  if (format == nullptr || format->format != kSwitches)
    return ShowRegisters(commid, port, registers, kit::ByteOrder::kHighFirst);

  SettingsMessage answer(commid, port);
  answer.values(1, 1);
  DWORD number = 1;
  ByteReader data(registers);
  for (int left = format->registers; left > 0 && data.left() >= 2; --left) {
    const WORD word = data.u16be();
    for (int bit = 0; bit < kSwitchesOfRegister; ++bit)
      answer.state(number++, (word >> bit & 1) != 0);
  }
  answer.send();
}

bool ModbusSKKWriteOneFixValue(int commid, MODBUSPORTPARAM& port, int device,
                               const kit::ProtectCommand& command) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (!HasCpu(commid, relay)) return false;
  const SETTINGFORMAT* format = FormatOf(relay);
  ByteReader data(command.data);
  const DWORD number = data.u32le();
  kit::ProtectValue value;
  if (!kit::ReadValue(data, value) || value.type > 1 || format == nullptr || number == 0)
    return false;
  const bool isSwitch = format->format == kSwitches;
  const DWORD at = (number - 1) / (isSwitch ? kSwitchesOfRegister : 1);
  if (at >= format->registers) return false;
  port.protect.written = {number, value.value, isSwitch ? WRITTEN::WAITS : WRITTEN::ORDERED};
  if (isSwitch) return AskSettings(commid, port);
  const WORD word = kit::RawOf<WORD>(value.value, 1.0f);
  return static_cast<float>(word) == value.value && WriteRegister(commid, port, device, at, word);
}

// The switches of a register are written together, so the others are read right before.
void ModbusSKKSettingsReply(int commid, MODBUSPORTPARAM& port, int device) {
  auto& [number, value, state] = port.protect.written;
  const bool doubted = state == WRITTEN::DOUBTED;
  if (!IsExpected(port, device) || (!doubted && state != WRITTEN::WAITS))
    return ModbusSettingsReply(commid, port, device);
  state = WRITTEN::ORDERED;
  const SETTINGFORMAT* format = FormatOf(port.devices[device]);
  const bool isSwitch = format != nullptr && format->format == kSwitches;
  const DWORD at = (number - 1) / (isSwitch ? kSwitchesOfRegister : 1);
  const auto bit = static_cast<WORD>(1U << (number - 1) % kSwitchesOfRegister);
  ByteReader data(SettingsOf(port, port.devices[device]));
  data.skip(std::size_t{2} * at);
  const WORD word = data.u16be();
  const auto next = !isSwitch ? kit::RawOf<WORD>(value, 1.0f)
                              : static_cast<WORD>(value != 0 ? word | bit : word & ~bit);
  if (doubted) {
    port.protect.failed = !data.ok() || word != next;
    if (port.protect.failed)
      MakeInteractionCmd(port.protect.link, commid, PROTECT_DONE, &port.protect.head, FALSE);
    ModbusSettingsReply(commid, port, device);
  } else if (!data.ok() || !WriteRegister(commid, port, device, at, next)) {
    EndProtectOrder(commid, port, device);
  }
}

void ModbusSKKSettingUnanswered(int commid, MODBUSPORTPARAM& port, int device) {
  if (!IsExpected(port, device) || port.protect.group != GROUP_SETTINGS) return;
  port.protect.written.state = WRITTEN::DOUBTED;
  if (!AskSettings(commid, port)) EndProtectOrder(commid, port, device);
}

bool ModbusPBMGMBSWriteOneFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                   const kit::ProtectCommand& command) {
  MODBUSDEVDEF& target = port.devices[device];
  const auto& settings = target.map->settings;
  ByteReader data(command.data);
  const DWORD number = data.u32le();
  kit::ProtectValue value;
  if (!kit::ReadValue(data, value) || value.type > 1 || number == 0 || number > settings.size())
    return false;
  const SETTINGREGISTER& setting = settings[number - 1];
  if (setting.function == 0 && setting.address == 0) return false;  // a blank line
  port.protect.written = {number, value.value};
  ConsolePrint("Write(addr=%d) u8CurAddrIdx=%d", target.m_u8DevAddr, static_cast<int>(number - 1));
  SettingEntry entry(port, target);
  entry.u8(16).u16be(setting.address).u16be(2).u8(4).f32be(value.value);
  return entry.queue(commid, kit::kCommand, setting.pause);
}
