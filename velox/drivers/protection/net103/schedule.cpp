// A port's tick: which relays are online, which command is next, and its way onto the line. Poll
// commands are planned when nothing waits, so every service goes before them. Only commands without
// an end leave them every other turn.
#include <cmath>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/brought103.h"
#include "drivers/protection/net103/net103.h"
#include "drivers/protection/net103/port.h"
#include "drivers/protection/net103/settings.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "port/secondsocket.h"
#include "records/drivertable.h"
#include "records/state.h"

namespace net103 {
namespace {

constexpr kit::SenderRules kRules{.tag = 2, .shortest = 3, .countTimeouts = true};
constexpr double kSettingsSilence = 10;  // seconds: a reading of settings has lost its reply
constexpr std::size_t kClockTimeAt = 6;
constexpr int kMissed = 2;  // exchanges, and a relay only has the tries that the others leave it

// --- commands

bool QueueLinkTest(NET103PORTPARAM& port, WORD address) {
  Octets asdu;
  if (!port.headed()) {
    const DAY_TIME now = LocalNow();
    asdu.resize(41);
    ByteWriter out(asdu);
    out.u8(0xFF).u8(0).u16le(static_cast<WORD>(now.Sec * 1000 + now.mSec));
    out.u8(now.Min).u8(now.Hour).u8(now.Day).u8(now.Month).u8(static_cast<BYTE>(now.Year));
  }
  return Queue(port, kit::kAtOnce, PacketHead(port, address), asdu);
}

Octets Interrogation(const NET103PORTPARAM& port, DEVICEDEF& device) {
  const BYTE scan = device.bSCN++;
  if (port.ProtocolVersion == 2) return iec103::Interrogation(device.address(), scan);
  const BYTE type = port.headed() ? iec103::kGenericCommand : iec103::kInterrogation;
  return {type, 0x81, iec103::kInterrogated, device.address(), 0xFE, iec103::kReadAllGroups,
          0,    scan};
}

bool MakeNet103Command(NET103PORTPARAM& port, int poll, DEVICEDEF& device) {
  if (poll == POLL_LINK) return QueueLinkTest(port, device.bStartProtectAddr);
  if (poll == POLL_ALL) return QueueFor(port, kit::kPoll, device, Interrogation(port, device));
  const int group = port.CmdTime[poll].iGroupNo[device.index];
  if (poll == POLL_PI) device.iNextCounter = 0;
  return group >= 0 && QueueFor(port, kit::kPoll, device,
                                iec103::GenericRead(device.address(), iec103::kReadGroup, 0,
                                                    static_cast<BYTE>(group)));
}

void MakeNSC831UDPCommand(NET103PORTPARAM& port, double now) {
  constexpr std::string_view kStart = "AAAAAAAAAAA";
  const double since = now - port.fSendTime;
  const bool restart = since > 2 * port.fSendUDPInitTime;
  if (!restart && since <= port.fSendUDPInitTime) return;
  port.fSendTime = now;
  if (restart) return;
  SendOnSecondSocket(port.commid, kStart.data(), kStart.size());
  WatchDataPutDispBuf(port.commid, kWatchSent, kStart.data(), kStart.size());
}

// --- whose turn it is

// A first relay at address 0 only holds its place.
bool IsPolled(const NET103PORTPARAM& port, const DEVICEDEF& device) {
  return device.index != 0 || device.bStartProtectAddr != 0 || port.bDeviceNum() == 1;
}

DEVICEDEF& TakeTurn(NET103PORTPARAM& port, int& cursor) {
  DEVICEDEF& device = port.sDeviceCfg[cursor];
  cursor = (cursor + 1) % port.bDeviceNum();
  return IsPolled(port, device) ? device : TakeTurn(port, cursor);
}

// True when the relay whose turn it is has yet to say who it is, and is asked for that.
bool ResetFirst(NET103PORTPARAM& port, double now) {
  int next = port.CurDeviceIdx;
  DEVICEDEF& device = TakeTurn(port, next);
  // One that has to wait keeps its turn, or some would never be called.
  if (!device.bResetOk && !port.roll.mayAsk(now, device.index, device.watch)) return false;
  port.CurDeviceIdx = next;
  if (device.bResetOk ||
      !QueueFor(port, kit::kPoll, device,
                {iec103::kGeneralCommand, 0x81, 5, device.address(), 0xFE, 4, 1, 0}))
    return false;
  port.roll.asked(now, device.index, device.watch);
  return true;
}

// Nobody answers a link test, so it costs the others nothing.
bool Ask(NET103PORTPARAM& port, int poll, DEVICEDEF& device, double now, bool again = false) {
  if (port.resetsFirst() && !device.bResetOk) return false;
  if (poll == POLL_LINK) return MakeNet103Command(port, poll, device);
  if (!port.roll.mayAsk(now, device.index, device.watch)) return false;
  device.extraPolls &= ~(1U << poll);
  if (!MakeNet103Command(port, poll, device)) return false;
  port.roll.asked(now, device.index, device.watch,
                  again              ? kit::RollCall::kUnnamed
                  : poll == POLL_ALL ? protection::kAllGroups
                                     : port.CmdTime[poll].iGroupNo[device.index]);
  return true;
}

// A due command goes to one relay, and a period later to the next one.
bool AskNext(NET103PORTPARAM& port, int poll, double now) {
  NET103CMDDEF& command = port.CmdTime[poll];
  if (!command.due(now)) return false;
  command.CmdTimerCnt = now;
  for (int tried = 0; tried < port.bDeviceNum(); ++tried)
    if (Ask(port, poll, TakeTurn(port, command.iDeviceIdx), now)) return true;
  return false;
}

// Beside its turn, and only while it answers: first those that have missed nothing.
bool AskExtra(NET103PORTPARAM& port, int poll, double now) {
  if (!port.CmdTime[poll].on()) return false;
  for (int missed = 0; missed < kMissed; ++missed)
    for (DEVICEDEF& device : port.sDeviceCfg) {
      const bool extra = (device.extraPolls & 1U << poll) != 0 && device.missed == missed;
      // What it leaves out goes by the usual interrogations.
      const bool again = poll == POLL_ALL && device.states.inVain();
      if (extra && IsPolled(port, device) && Ask(port, poll, device, now, again)) return true;
    }
  return false;
}

void Rotate(NET103PORTPARAM& port, double now) {
  // Those that don't answer have few tries, and some answer all but interrogations.
  for (DEVICEDEF& device : port.sDeviceCfg)
    if (device.watch.online() && device.states.leavesAgain(now))
      device.extraPolls |= 1U << POLL_ALL;
  const int polls = (port.si ? POLL_FAULTS : POLL_LINK) + 1;
  for (int i = 0; i < polls; ++i) {
    const int poll = (port.CurCmdIdx + i) % polls;
    if (!AskNext(port, poll, now) && !AskExtra(port, poll, now)) continue;
    port.CurCmdIdx = (poll + 1) % polls;
    port.bInterrogating = poll == POLL_ALL;
    return;
  }
}

// As the roll call wants them.
struct Relays {
  NET103PORTPARAM& port;

  int devices() const { return port.bDeviceNum(); }
  kit::DeviceWatch& watch(int i) const { return port.sDeviceCfg[i].watch; }
  void silent(int i) const {
    port.sDeviceCfg[i].bResetOk = false;
    port.sDeviceCfg[i].extraPolls = kEveryPoll;
    port.sDeviceCfg[i].states = {};
  }
};

bool MayPlan(NET103PORTPARAM& port, double now) {
  if (port.sDeviceCfg.empty() || !port.commands.letRequestIn(port.commid, now)) return false;
  // No request of it waits: the rest of a reply doesn't come.
  if (kit::Passed(now, port.dFixStepTime, kSettingsSilence))
    LoseReading(port, port.hostReading.number);
  return true;
}

// --- NET103

// The other line of a pair, and the twin, show what they hear by themselves.
void ShowOnline(const NET103PORTPARAM& port) {
  if (port.roll.standsBy() || SioParam[port.commid].CurrentPort != port.commid) return;
  for (const DEVICEDEF& device : port.sDeviceCfg)
    port.status.show(device.index, device.bResetOk && device.watch.believed);
}

void FindNextNet103Command(NET103PORTPARAM& port, double now) {
  const bool asks = port.roll.call(port.commid, now, Relays{port});
  ShowOnline(port);
  if (!asks || !MayPlan(port, now) || SelectNextRecord(port, now)) return;
  if (SioParam[port.commid].NetType == NET_UDP && !port.headed()) {
    // Such a port only announces the master; the relays answer on other ports.
    NET103CMDDEF& test = port.CmdTime[POLL_LINK];
    if (test.due(now) && QueueLinkTest(port, 0)) test.CmdTimerCnt = now;
  } else if (!port.resetsFirst() || !ResetFirst(port, now)) {
    Rotate(port, now);
  }
}

// --- SIPROTECT4NET103

int get_lrworksprotect_port(int commid) {
  for (int port = 0; port < GetMaxPort(); ++port)
    if (const PROTECTLINK* link = GetProtectLink(port))
      for (const LRWORKSPROVDEVDEF& served : link->m_psProvDev)
        if (served.m_iRealCommid == SioParam[commid].MasterPort) return port;
  return kNoLink;
}

// Board after board, each when the one before has been read and is on its way to the host.
void ReadSettings(NET103PORTPARAM& port, double now) {
  DEVICEDEF& device = port.sDeviceCfg.front();
  if (kit::Passed(now, port.dFixStepTime, kSettingsSilence))
    port.readFixGroupStarting = device.readFixStep = false;
  if (std::fabs(now - port.FixReadTimerCnt) <= port.FixReadTimer) return;

  const auto& groups = device.sProtectGroup.iFixGroupNo;
  int& board = port.curFixGroupIdx;
  for (; board < kBoards && groups[board] <= 0; ++board)
    if (groups[board] < 0) ConsolePrint("定值组%d 未定义\n", board);
  if (board == kBoards) {
    port.FixReadTimerCnt = now;
    board = 0;
    return;
  }
  if (port.readFixGroupStarting || port.host.link != kNoLink || !port.toHost.empty()) return;
  QueueFor(port, kit::kPoll, device,
           iec103::GenericRead(device.address(), iec103::kReadGroup, 1,
                               static_cast<BYTE>(groups[board]), 0, iec103::kName));
  BeginFixRead(port, device, false);
  port.m_iVeloxCommid = get_lrworksprotect_port(port.commid);
  ConsolePrint("commid=%d 读取定值 iGroupNo=%d\n", port.commid + 1, groups[board]);
  port.readFixGroupStarting = true;
  board = (board + 1) % kBoards;
}

// True when the relay has let two link tests pass; the framework will call it again.
bool CloseSilentLink(NET103PORTPARAM& port, double now) {
  const NET103CMDDEF& test = port.CmdTime[POLL_LINK];
  port.donlinetime = std::min(port.donlinetime, now);
  if (!test.on() || port.donlinetime <= 0 || now - port.donlinetime <= 2 * test.CmdTimerConst)
    return false;
  CloseNetPort(port.commid, 0, 0, 0, "sinet103", __LINE__);
  InitNet103CommandBuffer(port);
  ClearAllCmdFromPollCmdBuf(port.commid);
  port.donlinetime = 0;
  port.sDeviceCfg.front().bResetOk = false;
  kit::BroughtBy(port.commid, 0).lose(port.commid);
  return true;
}

void FindNextSiNet103Command(NET103PORTPARAM& port, double now) {
  const SIO_PARAM_DEF& line = SioParam[port.commid];
  const bool asks = port.roll.call(port.commid, now, Relays{port});
  // Another one asks, so nothing is to be heard here.
  if (line.OpenFlag == kPortOpen && !asks) port.donlinetime = 0;
  if (CloseSilentLink(port, now) || !asks || !MayPlan(port, now) || SelectNextRecord(port, now))
    return;
  Rotate(port, now);
  if (CheckPollCmdBufEmpty(port.commid)) ReadSettings(port, now);
}

// --- the sender

void Wrap(NET103PORTPARAM& port, kit::Command& command, ByteWriter& line, double now) {
  port.asked = {static_cast<TAG::Purpose>(command.tag[0]), command.tag[1]};
  if (port.asked.purpose == TAG::kControl && !ControlMayLeave(port, command, now)) return;
  const std::size_t head = port.headed() ? kHeadBytes : 0;
  const Asdu frame{command.frame}, asdu{frame.from(head)};
  port.wAskedAddr = port.headed() ? frame.word(kDestinationAt) : WORD{asdu.address()};
  if (port.asked.purpose == TAG::kSettings) {
    port.askedAsdu.assign(asdu.bytes().begin(), asdu.bytes().end());
    // Behind a change-over it would come into force with what the other line has brought.
    if (DEVICEDEF* device = port.device(port.wAskedAddr);
        device != nullptr && !kit::IsInCharge(port.commid))
      return LoseWrite(port, *device);
    if (!command.repeat) command.waits = kit::kControlWaits;
    // A long one takes longer than the host's link would wait.
    HoldProtectPort(port.commid, port.host.link);
  }
  if (port.asked.purpose == TAG::kReading) ReadingLeaves(port, asdu, port.asked.mark);
  port.askedGroup = asdu.firstGroup();
  port.askedForAll = asdu.cot() == iec103::kInterrogated;
  if (DEVICEDEF* device = port.device(port.wAskedAddr); device != nullptr && port.askedForAll) {
    device->brought = false;
    if (device->states.inVain()) protection::AskOnce(command);
  }
  if (asdu.type() != iec103::kClock) {
    line.bytes(command.frame);
    return;
  }
  // The time of its leaving, however long it has waited.
  const DAY_TIME time = LocalNow();
  auto octets = iec103::SevenOctets(time);
  octets[4] |= static_cast<BYTE>(time.WeekDay << 5);
  line.bytes(command.frame.first(head + kClockTimeAt)).bytes(octets);
}

void Net103SendCmdFormPollCmdBuf(NET103PORTPARAM& port, double now) {
  kit::SendNext(port.commid, now, kRules,
                [&](kit::Command& command, ByteWriter& line) { Wrap(port, command, line, now); },
                {.timedOut = [&](bool last) {
                  if (!last) return;
                  InitNet103CommandBuffer(port);
                  if (DEVICEDEF* device = port.device(port.wAskedAddr)) {
                    EndInterrogation(port, *device);
                    port.roll.missed(device->index);
                    device->outage.misses(now, port.askedGroup);
                    if (++device->missed >= kMissed)
                      device->watch.tried(now);
                    else if (FindGroupType(*device, port.askedGroup) == GROUP_CHANNEL_NAMES)
                      port.records.readDisurbFlag = true;  // it answers, but not that
                    if (port.asked.purpose == TAG::kSettings) LoseWrite(port, *device);
                  }
                  if (port.asked.purpose == TAG::kControl) FailControl(port, port.asked.mark);
                  if (port.asked.purpose == TAG::kReading) LoseReading(port, port.asked.mark);
                }});
}

}  // namespace

void EndInterrogation(NET103PORTPARAM& port, DEVICEDEF& device) {
  if (std::exchange(port.askedForAll, false)) device.states.hears(device.brought, TimeEx2());
}

bool QueueClock(NET103PORTPARAM& port, WORD address) {
  const BYTE function = port.headed() ? iec103::kGlobalFunction : iec103::kGenericFunction;
  Octets asdu{iec103::kClock, 0x81, iec103::kTimeSync, iec103::kEveryRelay, function, 0};
  asdu.resize(kClockTimeAt + 7);
  return Queue(port, kit::kAtOnce, PacketHead(port, address), asdu);
}

}  // namespace net103

using namespace net103;

void Net103Timer(int commid) {
  NET103PORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  if (port->ProtocolVersion == 4) MakeNSC831UDPCommand(*port, now);
  if (MasterPortOf(commid) == nullptr) return;
  port->toHost.flush();
  Net103RecordTimer(*port, now);
  port->si ? FindNextSiNet103Command(*port, now) : FindNextNet103Command(*port, now);
  Net103SendCmdFormPollCmdBuf(*port, now);
}

void Net103SendSystemTime(int commid) {
  NET103PORTPARAM* port = MasterPortOf(commid);
  if (port == nullptr || !port->Initdata || port->sDeviceCfg.empty()) return;
  if (!port->headed()) {
    QueueClock(*port, iec103::kEveryRelay);
    return;
  }
  for (const DEVICEDEF& device : port->sDeviceCfg) QueueClock(*port, device.bStartProtectAddr);
}

extern constinit const FUNCTION_CALL Net103Driver = {
    .Account = "NET103 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrNet103ConfigInfo,
    .ReadProtocolConfig = Net103ReadProtocolConfig,
    .ReadConfig = Net103ReadConfig,
    .RecvData = Net103RecvData,
    .Timer = Net103Timer,
    .YkYtProcess = Net103YkYtProcess,
    .SendSystemTime = Net103SendSystemTime,
    .ProtocolExit = Net103Exit,
    .VeloxCmdProcess = Net103VeloxCmdProcess,
    .Listens = true,
    .DatedEvents = true,
};

extern constinit const FUNCTION_CALL SiNet103Driver = {
    .Account = "SIPROTECT4NET103 Protocol",
    .CfgVersion = "@1@2022-05-12",
    .ProtocolInfo = gpStrSiNet103ConfigInfo,
    .ReadProtocolConfig = SiNet103ReadProtocolConfig,
    .ReadConfig = SiNet103ReadConfig,
    .RecvData = Net103RecvData,
    .Timer = Net103Timer,
    .YkYtProcess = Net103YkYtProcess,
    .SendSystemTime = Net103SendSystemTime,
    .ProtocolExit = Net103Exit,
    .VeloxCmdProcess = Net103VeloxCmdProcess,
    .SilentSeconds = 30,
    .Listens = true,
    .DatedEvents = true,
};
