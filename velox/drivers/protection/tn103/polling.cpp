// What the port sends by itself, and how anything leaves it. A TCP port resets each relay until
// it names itself, and then polls it. A UDP port only announces this front end.
#include <arpa/inet.h>

#include <algorithm>
#include <utility>

#include "base/text/text.h"
#include "base/time/xtime.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/points/image.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/tn103/tn103.h"
#include "drivers/protection/tn103/tn103port.h"
#include "point/pointimage.h"
#include "port/portqueue.h"
#include "records/drivertable.h"
#include "records/state.h"

namespace tn103 {
namespace {

constexpr kit::SenderRules kRules{.tag = sizeof(Tag), .shortest = 8, .countTimeouts = true};
constexpr long kLongestInterrogation = 1000;  // ticks: 30 s
constexpr double kSaidAll = 5;  // seconds without a word: some relays never say the end
constexpr long kBurstTicks = 33;
constexpr int kOwnBurst = 30;  // start messages
constexpr int kAnsweringBurst = 5;

bool IsForwarding(const Port& port) {
  return SioParam[port.commid].m_psVelox->PortType != PORT_COLLECTING;
}

bool Put(const Port& port, kit::Buffer buffer, Octets bytes, Tag tag) {
  bytes.insert(bytes.begin(), {tag.kind, tag.mark});
  return PutPollCmdToBuf(port.commid, buffer, 0, bytes.data(), static_cast<int>(bytes.size()),
                         port.commid);
}

DWORD OwnAddress() {
  DEDURIZUVU_DEF* unit = nullptr;
  GetDsDedurizuvu(&unit);
  const std::string text{TextOf(unit->FendMsg.SetTcpIpAddr[unit->FendMsg.FendIdx == 1 ? 2 : 0])};
  return CheckTcpIpAddr(text.c_str()) ? ntohl(inet_addr(text.c_str())) : 0;
}

// Who we are, and since when.
Octets StartBlock(const Port& port) {
  constexpr WORD kSize = 48;
  Octets block(kSize);
  ByteWriter out{block};
  out.u8(0).u8(port.udp() && port.ProtocolVersion == 2 ? 0x86 : 0x80).u16le(kSize - 4).fill(0, 4);
  out.u32le(OwnAddress()).fill(0, 6).u16le(103);
  out.u32le(SaturatedTo<DWORD>(port.StartTime)).u32le(SaturatedTo<DWORD>(TimeEx2() - port.started));
  return block;
}

Octets StartMessage(const Port& port) {
  if (port.framed()) return StartBlock(port);
  Octets message(41);
  ByteWriter{message}.u8(0xFF).u8(1).bytes(iec103::SevenOctets(LocalNow()));
  return message;
}

void Announce(Port& port) {
  TN103CMDDEF& timer = port.CmdTime[kLinkTest];
  const bool burst = port.ClientStartFlag || port.DeviceStartFlag;
  if (burst ? timer.CmdTimerCnt < kBurstTicks : !timer.due()) return;
  timer.CmdTimerCnt = 0;
  Put(port, kit::kAtOnce, StartMessage(port), {Tag::kUnframed});
  if (!burst || ++port.UdpStatusCnt < (port.ClientStartFlag ? kOwnBurst : kAnsweringBurst)) return;
  (port.ClientStartFlag ? port.ClientStartFlag : port.DeviceStartFlag) = false;
  port.UdpStatusCnt = 0;
}

bool TestLink(Port& port) {
  if (!port.framed() || !port.CmdTime[kLinkTest].due()) return false;
  port.CmdTime[kLinkTest].CmdTimerCnt = 0;
  Octets asdu{iec103::kGenericData,
              0x81,
              iec103::kSpontaneous,
              port.bStartProtectAddr,
              iec103::kGenericFunction,
              iec103::kReadEntry,
              0xA9,
              0};
  iec103::AddSet(asdu, kSystem2, 1, iec103::kBitString, StartBlock(port));
  return Queue(port, kit::kAtOnce, asdu);
}

// The relays as the roll call wants them.
struct Relays {
  Port& port;

  int devices() const { return static_cast<int>(port.sDeviceCfg.size()); }
  kit::DeviceWatch& watch(int i) const { return port.sDeviceCfg[i].watch; }
  void silent(int i) const { port.sDeviceCfg[i].bResetOk = false; }
};

// Asks a relay, unless it doesn't answer and the others have yet to have their turns.
bool Ask(Port& port, Device& device, kit::Buffer buffer, const Octets& asdu,
         int request = kit::RollCall::kUnnamed) {
  const double now = TimeEx2();
  if (!port.roll.mayAsk(now, device.index, device.watch) || !Queue(port, buffer, asdu))
    return false;
  port.roll.asked(now, device.index, device.watch, request);
  return true;
}

// The next relay that hasn't named itself, or is silent. One at address 0 has to do that unasked.
bool Reset(Port& port, bool again) {
  const int count = static_cast<int>(port.sDeviceCfg.size());
  for (int step = 1; step <= count; ++step) {
    Device& device = port.sDeviceCfg[(port.lastReset + step) % count];
    if (device.bResetOk || device.address == 0 || (device.resetTried && !again)) continue;
    // One that has to wait keeps its turn, or some would never be called.
    if (!Ask(port, device, kit::kCommand,
             {iec103::kGeneralCommand, 0x81, 5, device.address, iec103::kGenericFunction, 4, 1, 0}))
      return false;
    device.resetTried = true;
    port.lastReset = device.index;
    return true;
  }
  return false;
}

// Once after the start: the names of all groups' entries. The answers of a group of settings
// lead on to their values.
bool InitDeviceDatacmd(Port& port) {
  if (!port.bGetOnceDescribeInfoWenStart) return false;
  for (Device& device : port.sDeviceCfg) {
    if (!device.bResetOk || device.described == kGroups) continue;
    const int index = device.described++;
    const BYTE group = index >= 18 && index <= 23 ? 0xFF : static_cast<BYTE>(index);
    for (std::size_t i = 0; i < device.boards.size(); ++i)
      if (device.model->boards[i].iGroupNo == group) BeginReading(device.boards[i]);
    return Queue(
        port, kit::kCommand,
        iec103::GenericRead(device.address, iec103::kReadGroup, 0, group, 0, iec103::kName));
  }
  return false;
}

bool Offer(Port& port, int command, Device& device) {
  if (!device.bResetOk || device.isInterrogated()) return false;
  if (command < kPolls)
    return Ask(port, device, kit::kPoll,
               iec103::GenericRead(device.address, iec103::kReadGroup, 0, kPolledGroups[command]),
               kPolledGroups[command]);
  const bool due = device.interrogation.due();
  if (!device.Initdata || (!due && !device.again) ||
      !Ask(port, device, kit::kCommand, iec103::Interrogation(device.address, device.bSCN++),
           due ? protection::kAllGroups : kit::RollCall::kUnnamed))
    return false;
  device.again = !due;
  device.Initdata = device.brought = false;
  device.broughtAt = TimeEx2();
  device.interrogation.CmdTimerCnt = 0;
  return true;
}

// Each command that is due goes to all relays in turn. Of those that are missing, one is called
// between two rounds: every call costs the others a time-out.
void Poll(Port& port) {
  const bool anybody = std::ranges::any_of(port.sDeviceCfg, &Device::bResetOk);
  for (int turn = 0; turn <= kLinkTest; ++turn) {
    const int command = port.CurCmdIdx;
    bool queued = false;
    if (command == kLinkTest) {
      queued = Reset(port, true);
    } else if (anybody && (command == kInterrogation || port.CmdTime[command].due())) {
      while (!queued && port.CurDeviceIdx < std::ssize(port.sDeviceCfg))
        queued = Offer(port, command, port.sDeviceCfg[port.CurDeviceIdx++]);
      if (port.CurDeviceIdx < std::ssize(port.sDeviceCfg)) return;
      TN103CMDDEF& timer = port.CmdTime[command];
      timer.CmdTimerCnt = std::exchange(port.roundAgain, false) ? timer.CmdTimerConst : 0;
    }
    port.CurDeviceIdx = 0;
    port.CurCmdIdx = (command + 1) % (kLinkTest + 1);
    if (queued) return;
  }
}

void FindNextTn103Command(Port& port) {
  for (TN103CMDDEF& command : port.CmdTime) ++command.CmdTimerCnt;
  for (Device& device : port.sDeviceCfg) {
    const bool tooLong = ++device.interrogation.CmdTimerCnt > kLongestInterrogation;
    if (!device.Initdata && (tooLong || kit::Passed(TimeEx2(), device.broughtAt, kSaidAll)))
      EndInterrogation(device);
    device.again |= device.Initdata && device.states.leavesAgain(TimeEx2());
  }
  if (!port.commands.letRequestIn(port.commid, TimeEx2()) || port.sDeviceCfg.empty()) return;
  if (port.udp()) return Announce(port);
  if (!TestLink(port) && !Reset(port, false) && !InitDeviceDatacmd(port)) Poll(port);
}

Tag TagOf(const kit::Command& command) {
  return {static_cast<Tag::Kind>(command.tag[0]), command.tag[1]};
}

// The relay never got the command, or never said so.
void Lost(Port& port, const kit::Command& command) {
  const Tag tag = TagOf(command);
  if (tag.kind == Tag::kControl) return FailControl(port, tag.mark);
  const Asdu asdu{command.frame};
  Device* device = port.device(asdu.address());
  if (device == nullptr) return;
  if (asdu.type() == iec103::kInterrogation) EndInterrogation(*device);
  if (tag.kind == Tag::kOrder) port.underWay.end(tag.mark);
  if (tag.kind == Tag::kOrder || tag.kind == Tag::kSettings) SettingsLost(port, *device, tag, asdu);
}

void Wrap(Port& port, double now, kit::Command& command, ByteWriter& line) {
  const Tag tag = TagOf(command);
  const bool operates = tag.kind == Tag::kOrder || tag.kind == Tag::kControl;
  if (operates && (!kit::IsInCharge(port.commid) || !port.underWay.leaves(command, tag.mark, now)))
    return Lost(port, command);
  if (tag.kind == Tag::kControl) {
    port.orders.leaves(tag.mark, now);
    // The selection of a direct control moves nothing, so it may be repeated.
    command.once &= Asdu{command.frame}.inf() == iec103::kWriteExecute;
  }
  if (operates && !command.repeat) command.waits = kit::kControlWaits;
  port.asked = tag;
  port.askedAsdu.assign(command.frame.begin(), command.frame.end());
  port.askedAddress = Asdu{command.frame}.address();
  if (const Device* device = port.device(port.askedAddress);
      Asdu{command.frame}.type() == iec103::kInterrogation && device && device->states.inVain())
    protection::AskOnce(command);
  if (tag.kind != Tag::kUnframed && Asdu{command.frame}.type() == iec103::kClock)
    port.askedAsdu = iec103::ClockSync(port.askedAddress, LocalNow());  // that of its leaving
  if (port.framed() && tag.kind != Tag::kUnframed)
    line.u8(0x68).u8(0x68).u16le(static_cast<WORD>(command.frame.size() + 4)).fill(0, 4);
  line.bytes(port.askedAsdu);
}

void Tn103SendCmdFormPollCmdBuf(Port& port, double now) {
  kit::SendNext(port.commid, now, kRules,
                [&](kit::Command& command, ByteWriter& line) { Wrap(port, now, command, line); },
                {.lost = [&](const kit::Command& command) {
                  if (Device* device = port.device(Asdu{command.frame}.address())) {
                    port.roll.missed(device->index);
                    device->outage.misses(now, Asdu{command.frame}.firstGroup());
                    ++device->missed;
                    // It only has the tries that the others leave it.
                    if (!device->answers()) device->watch.tried(now);
                  }
                  Lost(port, command);
                }});
}

// The port shows whether anybody is heard, unless the other line of its pair or the twin does.
void ShowOffline(const Port& port) {
  const SIO_PARAM_DEF& line = SioParam[port.commid];
  if (line.CurrentPort != port.commid || port.roll.standsBy()) return;
  if (line.OpenFlag == 0 || line.Status == 0) port.status.show(0, false);
}

void ReportAllStates(int commid) {
  const DAY_TIME now = LocalNow();
  for (int point = 0; point < SioParam[commid].m_psVelox->DiNum; ++point) {
    const int status = kit::StateOf(commid, point);
    if (status < 0) return;
    // The state stands there as it is shown, and is written as the relay tells it.
    SOE_DEF event{.iPntNo = point,
                  .bStatus = ShownStatus(commid, point, static_cast<BYTE>(status)),
                  .bState = kit::IsValid(commid, PNT_DI, point),
                  .SoeTime = now};
    SetPntMsgSilent(commid, point, &event, PNT_DI, PNT_SOE_RING);
  }
}

}  // namespace

Port* PortOf(int commid) {
  Port* port = BlockOf(commid);
  if (port == nullptr || !port->connection.forgetEnded(commid, port->collector)) return port;
  port->asked = {};
  for (Device& device : port->sDeviceCfg) {
    CutSettings(*port, device);
    kit::BroughtBy(commid, device.index).linkedAnew();
    // It is interrogated anew: what it had said so far isn't all.
    if (!device.Initdata) device.interrogation.CmdTimerCnt = device.interrogation.CmdTimerConst;
    device.Initdata = true;
  }
  FailControls(*port);
  return port;
}

void InitTn103CommandBuffer(Port& port) {
  if (port.StartTime == 0) {
    port.StartTime = TimeOfDay();
    port.started = TimeEx2();
  }
  port.DeviceStartFlag = IsForwarding(port);
  port.ClientStartFlag = true;
  port.UdpStatusCnt = port.CurCmdIdx = port.CurDeviceIdx = 0;
  port.lastReset = -1;
  for (TN103CMDDEF& command : port.CmdTime) command.CmdTimerCnt = command.CmdTimerConst;
  for (Device& device : port.sDeviceCfg) {
    device.interrogation = port.CmdTime[kInterrogation];
    device.Initdata = true;
    device.resetTried = device.again = false;
    device.states = {};
    device.sDisturbanceParam = {};
  }
  port.iPAiPntNo = port.iPDiPntNo = 1;
  ReportAllStates(port.commid);
}

bool Queue(Port& port, kit::Buffer buffer, const Octets& asdu, Tag tag) {
  return port.tcp() && Put(port, buffer, asdu, tag);
}

bool QueueOrder(Port& port, kit::Buffer buffer, const Octets& asdu) {
  return Queue(port, buffer, asdu, {Tag::kOrder, port.underWay.take(port.commid, {}, TimeEx2())});
}

bool QueueClock(Port& port, BYTE address) {
  return Queue(port, kit::kAtOnce, iec103::ClockSync(address, {}));
}

void EndInterrogation(Device& device) {
  device.Initdata = true;
  device.again = false;
  device.interrogation.CmdTimerCnt = 0;
  device.states.hears(device.brought, TimeEx2());
}

// It has started, or is back: what it told before may have changed unheard.
void BeginAnew(Port& port, Device& device) {
  device.bResetOk = device.Initdata = true;
  device.states = {};
  device.interrogation.CmdTimerCnt = device.interrogation.CmdTimerConst;
  for (int i = 0; i < kPolls; ++i) port.CmdTime[i].CmdTimerCnt = port.CmdTime[i].CmdTimerConst;
  port.roundAgain |= port.CurCmdIdx < kPolls && device.index < port.CurDeviceIdx;
}

}  // namespace tn103

void Tn103Timer(int commid) {
  using namespace tn103;
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  port->toHost.flush();
  const double now = TimeEx2();
  const bool asks = !IsForwarding(*port) && port->roll.call(commid, now, Relays{*port});
  ShowOffline(*port);
  const bool closed = SioParam[commid].OpenFlag == 0;
  if (closed && !port->initokflag) InitTn103CommandBuffer(*port);
  port->initokflag = closed;
  if (IsForwarding(*port) || SioParam[commid].OpenFlag != kPortOpen) return;
  kit::Settle(commid, now);
  if (asks) FindNextTn103Command(*port);
  Tn103SendCmdFormPollCmdBuf(*port, now);
}

void Tn103SendSystemTime(int commid) {
  tn103::Port* port = tn103::PortOf(commid);
  if (port == nullptr) return;
  for (const tn103::Device& device : port->sDeviceCfg)
    if (!device.isInterrogated()) tn103::QueueClock(*port, device.address);
}

extern constinit const FUNCTION_CALL Tn103Driver = {
    .Account = "TN103 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrTn103ConfigInfo,
    .ReadProtocolConfig = Tn103ReadProtocolConfig,
    .ReadConfig = Tn103ReadConfig,
    .RecvData = Tn103RecvData,
    .Timer = Tn103Timer,
    .YkYtProcess = Tn103YkYtProcess,
    .SendSystemTime = Tn103SendSystemTime,
    .ProtocolExit = Tn103Exit,
    .VeloxCmdProcess = Tn103VeloxCmdProcess,
    .Listens = true,
};
