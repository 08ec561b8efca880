#include "drivers/modbus/master/schedule.h"

#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/meters/apq9100.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

// Letters of a send sequence.
int GroupOf(char letter, const ModbusFamily& family) {
  switch (letter) {
    case 'a':
      return GROUP_AI;
    case 'd':
      return GROUP_DI;
    case 'e':
      return family.eventGroup;
    case 'p':
      return GROUP_PI;
    case 'w':
      return GROUP_WAVE;
    default:
      return -1;
  }
}

// What a letter of the send sequence has to ask the device for; -1: nothing.
int GroupAsked(char letter, const MODBUSDEVDEF& device) {
  const int group = GroupOf(letter, *device.family);
  return group >= 0 && !device.map->groups[group].empty() ? group : -1;
}

void ModbusCloseSocket(int commid) {
  if (SioParam[commid].OpenFlag != kPortOpen) return;
  ConsolePrint("端口%d Modbus关闭Tcp通讯\n", commid + 1);
  CloseNetPort(commid, 0, 0, 0, "modbus", __LINE__);
}

void SetModbusOneDeviceAllDataInvalid(int commid, int index, const MODBUSDEVDEF& device) {
  kit::NotedPoints points;
  points.add(PNT_AI, device.ai);
  points.add(PNT_AI, device.marks);
  points.add(PNT_DI, device.di);
  points.add(PNT_PI, device.pi);
  kit::BroughtBy(commid, index).markInvalid(commid, points);
}

// What the kit's cycle asks of a port.
class Devices {
 public:
  Devices(int commid, MODBUSPORTPARAM& port) : commid_(commid), port_(port) {}

  int devices() const { return static_cast<int>(port_.devices.size()); }
  kit::DeviceWatch& watch(int i) { return port_.devices[i].watch; }

  void silent(int i) {
    MODBUSDEVDEF& device = port_.devices[i];
    SetModbusOneDeviceAllDataInvalid(commid_, i, device);
    device.followUps.Apq9100ReadDiWriteFixFlag = 0;
    // One that nobody asks needn't rest, and tells nothing about its line.
    if (!IsPolled(port_, device)) return device.watch.forget(TimeEx2());
    // The link may be dead without either end knowing it.
    if (port_.bTcpHead) ModbusCloseSocket(commid_);
  }

  bool poll(int i) {
    MODBUSDEVDEF& device = port_.devices[i];
    const ModbusFamily& family = *device.family;
    if (family.panel) {
      for (std::size_t n = 0; n < device.map->groups[GROUP_DI].requests.size(); ++n)
        family.poll(commid_, port_, i, GROUP_DI, static_cast<BYTE>(n), false);
      return true;
    }
    if (AskFollowUp(commid_, port_, i)) return true;

    const char letter =
        port_.sequence.next(device.letter, [&](char c) { return GroupAsked(c, device) >= 0; });
    if (letter == 0) {
      // Its next word, or it counts as online for ever. One that has said nothing owes nothing.
      device.watch.owes = device.watch.believed;
      return false;
    }
    const int group = GroupAsked(letter, device);
    // The later ones of this group belong to a record's transfer.
    if (group == GROUP_WAVE) device.cursor[group] = 0;
    const int index = kit::NextRequest(device.map->groups[group], device.cursor[group]);
    const bool contact = !device.watch.online();
    if (contact) device.followUps.Apq9100ReadDiWriteFixFlag = 0;
    family.poll(commid_, port_, i, static_cast<BYTE>(group), static_cast<BYTE>(index), contact);
    return true;
  }

  // After a control, the request that shows its effect.
  bool reread(kit::ReadBack& back) {
    if (back.device() >= devices()) return false;
    const MODBUSDEVDEF& device = port_.devices[back.device()];
    const auto& groups = device.map->groups;
    const int states = groups[GROUP_DI].holding(device.di.placeOf(back.point()));
    const auto what = back.next(commid_, TimeEx2(), !groups[GROUP_SOE].empty(), states >= 0);
    if (what == kit::ReadBack::kOver) return false;
    const bool events = what == kit::ReadBack::kEvents;
    AskModbus(commid_, port_, back.device(), events ? GROUP_SOE : GROUP_DI, kit::kPoll,
              events ? 0 : states);
    return true;
  }

 private:
  const int commid_;
  MODBUSPORTPARAM& port_;
};

}  // namespace

bool IsPolled(const MODBUSPORTPARAM& port, const MODBUSDEVDEF& device) {
  return std::ranges::any_of(port.sequence.letters(),
                             [&](char letter) { return GroupAsked(letter, device) >= 0; });
}

void FindNextModbusCommand(int commid, MODBUSPORTPARAM& port) {
  if (!IsVeloxPtr(commid)) return;
  const bool open = SioParam[commid].OpenFlag == kPortOpen;
  if (!kit::IsInCharge(commid)) {
    for (int mark = 1; mark <= kit::ControlsUnderWay::kLastMark; ++mark)
      EndControl(port, static_cast<BYTE>(mark));
    for (MODBUSDEVDEF& device : port.devices) device.chosen.forget();  // by the twin's command
    // A serial server keeps an answer for the next connection, and nothing in it tells so.
    if (!open && port.bTcpHead) port.exchange.drop();
  }
  EndLateWriteOperation(commid, port);
  const double now = TimeEx2();
  // A panel shows what it is told; whether it answers doesn't matter.
  for (MODBUSDEVDEF& device : port.devices)
    if (device.family->panel && !device.watch.online()) device.watch.forget(now);
  // A PLC that was away may have switched its outputs.
  for (OUTPUTUNIT& output : port.outputs)
    output.known &= output.device >= 0 && port.devices[output.device].watch.online();
  port.underWay.release(commid, now, [&](int device) {
    if (device >= std::ssize(port.devices)) return 0.0;  // the other line of the pair has more
    const MODBUSDEVDEF& relay = port.devices[device];
    return IsPolled(port, relay) ? relay.watch.heard : now;
  });
  port.busy.repeat(commid, now);
  port.cycle.tick(commid, now, Devices(commid, port));
}

void ModbusPoll(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index, bool) {
  AskModbus(commid, port, device, group, kit::kPoll, index);
}

constexpr double kAccessSeconds = 720, kAgainSeconds = 10, kDoubtSeconds = 60;

void NoteAccess(MODBUSPORTPARAM& port, int device, bool taken) {
  FOLLOWUPS& relay = port.devices[device].followUps;
  const double now = TimeEx2();
  double& again = relay.p44x_Again;
  if (kit::IsBusy(port.reply)) {  // that says nothing about the code
    if (port.pending.group == GROUP_ACCESS && again == 0) again = kAgainSeconds;
    return;
  }
  if (port.pending.group == GROUP_ACCESS) {
    // What it refuses for good no code helps.
    if (taken) again = again > 0 ? std::min(2 * again, kAccessSeconds) : kAgainSeconds;
    const bool wrong = !taken && !port.reply.empty() && !kit::IsFromGateway(port.reply);
    relay.p44x_Wrong = wrong ? relay.p44x_Wrong + 1 : 0;
  } else if (taken) {
    const bool byItself = relay.p44x_PasswdTimerCnt < relay.p44x_Served;  // no code was needed
    if (byItself) relay.p44x_Usual = std::max(relay.p44x_Usual, relay.p44x_InRow);
    relay.p44x_InRow = 0;
    relay.p44x_Served = now;
  } else {
    if (++relay.p44x_InRow > relay.p44x_Usual) again = std::min(again, kAgainSeconds);
    relay.p44x_Refused = now;
  }
}

// The relay forgets the access code after a while, and when its power fails for a moment. One that
// refuses it, or has never taken it, may want another one, and shut everybody out behind some
// tries. But one that has taken it may just not be ready yet: it is told once more a minute later.
void ModbusP44xPoll(int commid, MODBUSPORTPARAM& port, int i, BYTE group, BYTE index,
                    bool contact) {
  MODBUSDEVDEF& relay = port.devices[i];
  const double now = TimeEx2();
  double& since = relay.followUps.p44x_PasswdTimerCnt;
  const double again = relay.followUps.p44x_Again;
  const int wrong = relay.followUps.p44x_Wrong;
  const bool lost = wrong < 2 && again > 0 && relay.followUps.p44x_Refused > since;
  const double soon = wrong == 0 ? again : kDoubtSeconds;
  const bool first = contact && wrong == 0;
  if (first || kit::Passed(now, since, lost ? soon : kAccessSeconds)) {
    WriteAccessCode(commid, relay, GROUP_ACCESS, contact ? kit::kPoll : kit::kCommand);
    since = now;
    if (contact) return;
  }
  ModbusPoll(commid, port, i, group, index, contact);
}

// A data logger that comes back is asked first for what it recorded meanwhile.
void ModbusDts9002Poll(int commid, MODBUSPORTPARAM& port, int i, BYTE group, BYTE index,
                       bool contact) {
  MODBUSDEVDEF& logger = port.devices[i];
  if (contact) logger.packet = 0;
  if (logger.packet < static_cast<int>(logger.map->packets.size()) &&
      MakeModbusCommand6(commid, GROUP_PACKET, static_cast<BYTE>(logger.m_u8DevAddr), kit::kPoll,
                         static_cast<BYTE>(logger.packet++)))
    return;
  ModbusPoll(commid, port, i, group, index, contact);
}

// Back online, the meter gets its settings, then all its states are read, then the rest.
void ModbusApq9100Poll(int commid, MODBUSPORTPARAM& port, int i, BYTE group, BYTE index,
                       bool contact) {
  const MODBUSDEVDEF& meter = port.devices[i];
  BYTE& step = port.devices[i].followUps.Apq9100ReadDiWriteFixFlag;
  if (contact || step >= 2) {
    ModbusPoll(commid, port, i, group, index, contact);
  } else if (step == 0) {
    RestoreApq9100Settings(commid, port, i);
    step = 1;
  } else {
    AskModbus(commid, port, i, GROUP_DI, kit::kCommand, 0);
    if (group + 1 >= kTemplateGroups || meter.map->groups[group + 1].at(index) == nullptr) step = 2;
  }
}

// The inverter wants to hear of the station above it.
void ModbusZhongYePoll(int commid, MODBUSPORTPARAM& port, int i, BYTE group, BYTE index,
                       bool contact) {
  MODBUSDEVDEF& device = port.devices[i];
  const double now = TimeEx2();
  double& since = device.followUps.pZhongYe_PasswdTimerCnt;
  const int period = device.m_iHeartCommandDurationTime;
  if (!contact && period > 0 && kit::Passed(now, since, period)) {
    const int server = GetIec61850servercommid();
    if (server >= 0 && SioParam[server].Status != 0) {
      WORD& beat = device.followUps.heartbeat;
      ModbusEntry entry(GROUP_ACCESS, 0, device.m_u8DevAddr);
      entry.u8(16).u16be(1).u16be(1).u8(2).u16be(beat);
      entry.queue(commid, kit::kCommand);
      beat ^= 128;
    }
    since = now;
  }
  ModbusPoll(commid, port, i, group, index, contact);
}

// Nothing reads spectra.
void ModbusSiemensJufangPoll(int commid, MODBUSPORTPARAM& port, int i, BYTE group, BYTE index,
                             bool contact) {
  if (group != GROUP_WAVE) ModbusPoll(commid, port, i, group, index, contact);
  if (contact) port.devices[i].followUps.pSiemensJufang_TupuTimerCnt = TimeEx2();
}
