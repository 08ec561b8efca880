// The port's line of the configuration, and the records that it fills.
#include <algorithm>

#include "base/log.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/items.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/dnp30/dnp30.h"
#include "drivers/dnp30/link/link.h"
#include "point/tables.h"
#include "port/netport.h"
#include "records/state.h"

namespace {

constexpr double kOfflineTime = 10;    // seconds
constexpr DWORD kFirstPollTicks = 10;  // after a link was reset

// In the order of their items.
constexpr kit::Share DNP30DEVPARAM::*kShares[] = {&DNP30DEVPARAM::analogs, &DNP30DEVPARAM::digitals,
                                                  &DNP30DEVPARAM::counters,
                                                  &DNP30DEVPARAM::controls};

// False when the line ends before.
bool ReadPolls(kit::Items& items, std::vector<CMDPOLLING>& polls) {
  const int count = std::clamp(items.next().number(), 0, kMostPollCommands);
  bool whole = true;
  // The line has room for one even when there is none.
  for (int i = 0; i < std::max(count, 1); ++i) {
    CMDPOLLING poll;
    poll.bGroup = static_cast<BYTE>(items.next().number());
    poll.bVariation = static_cast<BYTE>(items.next().number());
    const kit::Item period = items.next();
    poll.period.ticks = kit::Period::TicksOf(period.decimal());
    whole = period.present;
    if (i < count) polls.push_back(poll);
  }
  return whole;
}

bool ReadDevice(kit::Items& items, DNP30DEVPARAM& device) {
  YKMESSAGE& control = device.sYKMessage;
  device.wDestAddr = static_cast<WORD>(items.next().number());
  device.bPiFreezed = items.next().number() != 0;
  device.bAiFreezed = items.next().number() != 0;
  device.bYkGroup = static_cast<BYTE>(items.next().number());
  device.bYkVarication = static_cast<BYTE>(items.next().number());
  control.iYkMode = static_cast<BYTE>(items.next().number());
  device.iYkSelAndExecDelay = kit::Period::TicksOf(items.next().decimal());
  control.iYkRelayMode = items.next().number();
  const int on = items.next().number();
  const int off = items.next().number();
  if (control.iYkRelayMode == 1 || control.iYkRelayMode == 3) {  // pulses
    control.sYKControl.On_time = static_cast<DWORD>(on);
    control.sYKControl.Off_time = static_cast<DWORD>(off);
  }
  if (items.next().number() != 0) control.iYkFirstOpen = 1;
  device.m_bSoeEqualChangeDi = items.next().number() != 0;
  device.m_iOffset8Hour = items.next().number() % 2;
  device.sAskCheckTimeOfSlave.ticks = kit::Period::TicksOf(items.next().decimal());
  items.skip(1);  // whether to wait after an error: the receiver finds the next frame by itself
  device.m_iEnableAutoSendFlag = items.next().number() != 0;
  for (const auto kind : kShares) device.*kind = kit::Share::From(items.next().number());
  device.m_iFactoryAndVersion = items.next().digits();
  return ReadPolls(items, device.sCmdPolling);
}

// A peer's points end where another one's begin, or the digitals that show who is online. The
// port's first ones are its first peer's also where that one says 0, unless they are taken.
void ShareOut(int commid, std::vector<DNP30DEVPARAM>& peers) {
  const auto shownFrom = [commid](int digital) {
    return kit::Share::Of(kit::StatusPoints::NextOn(commid, digital), 1);
  };
  for (const auto kind : kShares) {
    bool taken = kind == &DNP30DEVPARAM::digitals && shownFrom(0).has(0);
    for (const DNP30DEVPARAM& peer : peers) taken |= (peer.*kind).has(0);
    if (!peers.empty() && (peers.front().*kind).empty() && !taken)
      peers.front().*kind = kit::Share::From(1);
    for (DNP30DEVPARAM& peer : peers)
      for (const DNP30DEVPARAM& other : peers) (peer.*kind).endBefore(other.*kind);
  }
  for (DNP30DEVPARAM& peer : peers) peer.digitals.endBefore(shownFrom(peer.digitals.at(0)));
}

// In control mode 0 a breaker has two numbers, and its digital the one that opens it. With both at
// digitals, as a group of several controls puts them, the one's "close" is the other's "open".
void LogSplitBreakers(int commid, const DNP30PORTPARAM& port) {
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  const auto digitalOf = [&](int control) {
    const std::span<const DI_DEF> points(DiTable(tables), tables.DiNum);
    const auto found = std::ranges::find_if(points, [=](const DI_DEF& point) {
      return point.CtrlEnable != 0 && point.ControlNo == control;
    });
    return found != points.end() ? static_cast<int>(found - points.begin()) : -1;
  };
  for (int control = 0; tables.DiPtr != nullptr && control < tables.YkYtNum; ++control) {
    const int index = Dnp30FindDevIdxFromControl(port, control);
    if (index < 0 || port.m_pDevParam[index].sYKMessage.iYkMode != YK_DOUBLE_POINT) continue;
    const int closes = control + port.m_pDevParam[index].sYKMessage.iYkFirstOpen;
    const int digital = digitalOf(control), other = digitalOf(closes);
    const int next = Dnp30FindDevIdxFromControl(port, closes);
    if (digital >= 0 && next > index) {
      VLOG(
          "port %d: in control mode 0, device %d's breaker at digital %d needs control %d, too, "
          "which is device %d's\n",
          commid + 1, index + 1, digital + 1, closes + 1, next + 1);
      return;
    }
    if (digital < 0 || other < 0) continue;
    VLOG("port %d: in control mode 0, digitals %d and %d have the two numbers of one breaker\n",
         commid + 1, std::min(digital, other) + 1, std::max(digital, other) + 1);
    return;
  }
}

// One whose items are copied with its first control gets the other one's orders. That of a peer
// without controls means nothing.
void LogCommonControls(int commid, const DNP30PORTPARAM& port) {
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  std::vector<kit::StateShare> shares;
  for (const DNP30DEVPARAM& device : port.m_pDevParam) {
    bool switches = false;
    for (int point = 0; tables.DiPtr != nullptr && point < tables.DiNum; ++point)
      switches |= device.digitals.has(point) && DiTable(tables)[point].CtrlEnable != 0;
    shares.push_back(
        {device.wDestAddr, device.controls.at(0), switches ? device.controls.count() : 0});
  }
  kit::LogCommonStates(commid, shares, "control");
}

}  // namespace

DNP30PORTPARAM* Dnp30Port(int commid) {
  return IsExtInfoPtr(commid) ? static_cast<DNP30PORTPARAM*>(SioParam[commid].ExtInfo) : nullptr;
}

bool IsForwardingPort(int commid) {
  return IsVeloxPtr(commid) && SioParam[commid].m_psVelox->PortType == PORT_FORWARDING;
}

void Dnp30ReadProtocolConfig(int commid, char* configbuf, int len) {
  if (!IsVeloxPtr(commid)) return;
  Dnp30Exit(commid);
  auto* port = new DNP30PORTPARAM;
  SioParam[commid].ExtInfo = port;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.offline = kOfflineTime;
  port->m_sDevStatus = kit::StatusPoints::Read(items);
  port->wSourAddr = static_cast<WORD>(items.next().number());
  port->m_iRetryConstTimeOffline = kit::Period::TicksOf(items.next().decimal());
  port->m_pDevParam.resize(std::clamp(items.next().digits(), 0, MAX_DNP_DEVICE_NUM));
  bool whole = true;
  for (DNP30DEVPARAM& device : port->m_pDevParam) {
    device.m_iRetryTimeCntOffline = port->m_iRetryConstTimeOffline;  // the first try is at once
    whole = ReadDevice(items, device);
  }
  if (!whole) VLOG("port %d: its line ends before its last peer's polls do\n", commid + 1);
  kit::LogUncounted(commid, items, port->m_pDevParam.size());
}

void Dnp30ReadConfig(int commid) {
  DNP30PORTPARAM* port = Dnp30Port(commid);
  if (port == nullptr || !IsVeloxPtr(commid)) return;
  ShareOut(commid, port->m_pDevParam);
  std::vector<kit::StateShare> shares;
  for (DNP30DEVPARAM& device : port->m_pDevParam) {
    Dnp30InitParam(device);
    shares.push_back({device.wDestAddr, device.digitals.at(0), device.digitals.count()});
  }
  kit::LogCommonStates(commid, shares);
  kit::LogStrayControls(commid, shares,
                        [port](int control) { return Dnp30FindDevIdxFromControl(*port, control); });
  if (!IsForwardingPort(commid)) {
    LogCommonControls(commid, *port);
    LogSplitBreakers(commid, *port);
  }
  JudgeCallersByFrames(commid, IsForwardingPort(commid));

  // On a shared line an answer of the greatest length must have come in before a request is
  // repeated.
  SIO_PARAM_VELOX_DEF& line = *SioParam[commid].m_psVelox;
  const double longest = Dnp30TimeOnSharedLine(commid, dnp3::kLongestFrame);
  if (IsForwardingPort(commid) || line.RetryTime >= longest) return;
  line.RetryTime = line.RetryTime + 1.3 * longest;
  ConsolePrint("commid=%d RS485 mode recalc RetryTime is %f \n", commid + 1, +line.RetryTime);
}

void Dnp30Exit(int commid) {
  if (commid < 0 || commid >= MaxPortNum) return;
  kit::ForgetPair(commid);
  JudgeCallersByFrames(commid, false);
  delete static_cast<DNP30PORTPARAM*>(SioParam[commid].ExtInfo);
  SioParam[commid].ExtInfo = nullptr;
}

void Dnp30InitParam(DNP30DEVPARAM& device) {
  device.m_bDataLinkBusy = false;
  device.m_iTLFrameNo = device.m_iExpectTLFrameNo = 0;
  // Requests are numbered on: a late answer to one from before the reset would mean a new one.
  device.m_iExpectALFrameNo = 0;
  device.m_bAssembling = false;
  device.m_sFragment.clear();
  // All polls come due, and go on behind the last one: what it asks for may be what isn't answered.
  for (CMDPOLLING& poll : device.sCmdPolling) {
    poll.period.passed =
        poll.period.ticks > kFirstPollTicks ? poll.period.ticks - kFirstPollTicks : 0;
    poll.rest = 0;
    poll.again = false;
  }
  device.answers.forgetTalk();
}

void Dnp30MakePollsDue(DNP30DEVPARAM& device) {
  for (CMDPOLLING& poll : device.sCmdPolling) poll.period.passed = poll.period.ticks;
}

int Dnp30FindDevIdxFromAddr(const DNP30PORTPARAM& port, WORD address) {
  const auto& devices = port.m_pDevParam;
  const auto found = std::ranges::find(devices, address, &DNP30DEVPARAM::wDestAddr);
  return found == devices.end() ? -1 : static_cast<int>(found - devices.begin());
}

int Dnp30FindDevIdxFromControl(const DNP30PORTPARAM& port, int control) {
  int device = static_cast<int>(port.m_pDevParam.size()) - 1;
  while (device >= 0 && !port.m_pDevParam[device].controls.has(control)) --device;
  return device;
}
