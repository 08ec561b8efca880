// What the hosts are told again and again: every valid point, which ports answer, the time,
// and who speaks.
#include <algorithm>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "link/host/hostdata.h"
#include "link/host/tcphost.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"
#include "port/silence.h"
#include "records/state.h"

namespace {

// A message that holds this many data bytes is sent; one more value always fits.
constexpr std::size_t kFullMessage = 16384;
constexpr int kMostRuns = 100;  // of a step of the transfer

struct IMAGE_KIND {
  BYTE kind;
  WORD (*type)(const FEND_DEF& fend);
  // Adds the point's value; false for an invalid point.
  bool (*add)(int port, int point, WORD type, ByteWriter& out);
};

// The record is only filled as far as it is read: a whole one is a kilobyte.
bool AddAi(int port, int point, WORD type, ByteWriter& out) {
  static AI_DEF ai;
  if (!GetPntMsg(port, point, &ai, PNT_AI, PNT_STATE) || ai.AiState == 0) return false;
  if (!GetPntMsg(port, point, &ai, PNT_AI, type == MSG_AI_VALUE ? PNT_EU_VALUE : PNT_RAW_VALUE))
    return false;
  if (type == MSG_AI_VALUE)
    out.f32le(ai.EuValue);
  else if (type == MSG_ALL_AI)
    out.u32le(ai.RawValue);
  else
    out.u16le(static_cast<WORD>(ai.RawValue));
  return true;
}

bool AddDi(int port, int point, WORD, ByteWriter& out) {
  static DI_DEF di;
  if (!GetPntMsg(port, point, &di, PNT_DI, PNT_STATE) || di.DiState == 0) return false;
  if (!GetPntMsg(port, point, &di, PNT_DI, PNT_STATUS)) return false;
  out.u8(di.Status & 3);
  return true;
}

bool AddPi(int port, int point, WORD type, ByteWriter& out) {
  static PI_DEF pi;
  if (!GetPntMsg(port, point, &pi, PNT_PI, PNT_STATE) || pi.PiState == 0) return false;
  if (!GetPntMsg(port, point, &pi, PNT_PI, type == MSG_PI_VALUE ? PNT_SECOND_VALUE : PNT_RAW_VALUE))
    return false;
  if (type == MSG_PI_VALUE)
    out.f32le(pi.EuValue);
  else
    out.u32le(pi.RawValue);
  return true;
}

constexpr IMAGE_KIND kKinds[] = {
    {PNT_AI,
     [](const FEND_DEF& f) -> WORD {
       return f.iSendAiMode == 1 ? MSG_ALL_AI_WORD : f.iSendAiMode == 2 ? MSG_ALL_AI : MSG_AI_VALUE;
     },
     AddAi},
    {PNT_DI, [](const FEND_DEF&) -> WORD { return MSG_ALL_DI; }, AddDi},
    {PNT_PI,
     [](const FEND_DEF& f) -> WORD { return f.iSendPiMode == 2 ? MSG_PI_VALUE : MSG_ALL_PI; },
     AddPi},
};
constexpr int kKindCount = sizeof kKinds / sizeof *kKinds;

// Where the transfer of all points stands.
struct {
  int port = 0;
  int kind = 0;
  int point = 0;
} next;

// The port that the transfer goes on with, or none.
bool FindPort() {
  for (int port = next.port; port < MaxPortNum; ++port) {
    const SIO_PARAM_DEF& p = SioParam[port];
    if (p.Status == 0 || !IsVeloxPtr(port) || p.CurrentPort != port ||
        p.m_psVelox->PortType == PORT_FORWARDING || !IsVeloxPtr(p.MasterPort))
      continue;
    // One that fell silent half way leaves nothing to its successor.
    if (port != next.port) next = {port, 0, 0};
    return true;
  }
  return false;
}

BYTE StatusOf(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const int shown = port.DoubleChannelFlag ? port.SendHostPort - DsDedurizuvu.FendMsg.iPortOffset
                                           : port.CurrentPort;
  return IsPort(shown) ? SioParam[shown].Status & 1 : 0;
}

// One run of valid points, which makes a message. Returns its size.
std::size_t SendRun(BYTE* state) {
  if (!FindPort()) {
    next = {};
    *state = 0;
    return 0;
  }
  const SIO_PARAM_DEF& port = SioParam[next.port];
  const IMAGE_KIND& kind = kKinds[next.kind];
  const int count = LoadAt<WORD>(SioParam[port.MasterPort].m_psVelox, KindOf(kind.kind)->countAt);
  const WORD type = kind.type(DsDedurizuvu.FendMsg);
  BYTE bytes[sizeof HOSTMSG::MsgData];
  ByteWriter data(bytes, sizeof bytes);

  int point = next.point;
  for (; point < count && data.size() <= kFullMessage; ++point) {
    ByteWriter start = data;
    if (data.size() == 0) data.u16le(static_cast<WORD>(point));
    if (kind.add(port.MasterPort, point, type, data)) continue;
    data = start;
    if (data.size() != 0) break;
  }
  if (data.size() != 0) SendToHosts(type, HostNumberOf(next.port), data);

  next.point = point;
  if (point < count) return data.size();
  next.point = 0;
  if (++next.kind < kKindCount) return data.size();
  next.kind = 0;
  if (++next.port < kMaxPorts) return data.size();
  next.port = 0;
  *state = 0;
  return data.size();
}

void SendLinkMessage(WORD type, int insertflag) {
  HOSTMSG msg;
  msg.MsgType = type;
  msg.PortNumber = msg.MsgLen = msg.EMsgLen = 0;
  if (type == MSG_NAMEPLATE) MakeNetNameplateMsgToHost(&msg);
  for (int host = 0; host < kHosts; ++host)
    SendDataToHostSendBuf(host, &msg, msg.MsgLen, insertflag);
}

}  // namespace

void MakeNetNameplateMsgToHost(HOSTMSG* msg) {
  ByteWriter data(msg->MsgData, sizeof msg->MsgData);
  data.u8(1).u16le(static_cast<WORD>(DsDedurizuvu.FendMsg.FendIdx));
  msg->MsgType = MSG_NAMEPLATE;
  msg->PortNumber = msg->EMsgLen = 0;
  msg->MsgLen = static_cast<WORD>(data.size());
}

void SendNetNameplateMsgToHost(int insertflag) { SendLinkMessage(MSG_NAMEPLATE, insertflag); }
void SendNetActiveMsgToHost() { SendLinkMessage(MSG_LINK_ACTIVE, 0); }

void SendSystemTimeToHost() {
  if (DsDedurizuvu.SystemTimeMode != 2) return;
  const DAY_TIME t = LocalNow();
  BYTE bytes[16];
  ByteWriter data(bytes, sizeof bytes);
  for (const WORD part : {t.Year, WORD{t.Month}, WORD{t.WeekDay}, WORD{t.Day}, WORD{t.Hour},
                          WORD{t.Min}, WORD{t.Sec}, t.mSec})
    data.u16le(part);
  SendToHosts(MSG_TIME, 0, data);
}

// A large site has hundreds of runs, and a host that comes back waits for the last of them.
void SendPortAllDataToHost(BYTE* state) {
  if (!IsSendDatatoPort(-1)) return;
  std::size_t sent = 0;
  for (int run = 0; run < kMostRuns && sent < kFullMessage && *state != 0; ++run)
    sent += SendRun(state);
}

void SendPortStatusToHost(int flag) {
  if (flag == 0) {
    const double now = TimeEx2();
    bool silent = false;
    for (int commid = 0; commid < MaxPortNum; ++commid) {
      if (!FallsSilent(commid, now)) continue;
      ClearPntValidFlag(SioParam[commid].MasterPort);
      silent = true;
    }
    if (!silent) return;
  }
  const bool sends = IsSendDatatoPort(-1);
  BYTE bytes[2 * kMaxPorts];
  ByteWriter data(bytes, sizeof bytes);
  for (int commid = 0; commid < MaxPortNum; ++commid) {
    const SIO_PARAM_DEF& port = SioParam[commid];
    const bool first =
        port.MasterPort == port.SlavePort || commid <= std::min(port.MasterPort, port.SlavePort);
    const int number = HostNumberOf(commid);
    if (port.ProtocolIdx <= 1 || number < 0 || !first) continue;
    data.u8(static_cast<BYTE>(number)).u8(sends ? StatusOf(commid) : 0);
  }
  SendToHosts(MSG_PORT_STATUS, 0, data);
}
