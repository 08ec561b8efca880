// Two lines to the same devices: only the current port of a pair is polled, and the pair
// changes over when that one owes a word too long, garbles too much or is closed. Two pairs may
// in turn be two channels to one station; then the channel whose data count moves as well.
#include "port/switchover.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "base/log.h"
#include "base/time/xtime.h"
#include "port/silence.h"
#include "records/state.h"

int (*CountSetPoints)(int port, const int* points, int count) = nullptr;
bool (*AwaitsControl)(int port) = nullptr;

namespace {

constexpr double kSilentSeconds = 31;
constexpr int kTickMilliseconds = 30;
constexpr int kMostGarbled = 2;  // of 50 answers
constexpr double kKnownSeconds = 3600;

double leftAt[kMaxPorts];

bool IsSilent(int commid, double now) {
  return now - SioParam[commid].PortRecvDataTime >= kSilentSeconds;
}

bool IsOpen(int commid) { return SioParam[commid].OpenFlag == kPortOpen; }

void SetChannel(std::initializer_list<int> ports, BYTE channel) {
  for (const int commid : ports) SioParam[commid].CurrentChannel = channel;
}

// A port, its pair, and the pair that is the other channel.
struct CHANNELS {
  int port, master, slave;
  BYTE other;
  int other_master, other_slave;
};

void WatchChannels(const CHANNELS& c, double now) {
  SIO_PARAM_DEF& port = SioParam[c.port];
  const bool master_silent = IsSilent(c.master, now);
  if (port.CurrentChannel == c.other && IsSilent(c.other_master, now) &&
      IsSilent(c.other_slave, now)) {
    if (port.Status != 0 || SioParam[c.slave].Status != 0)
      SetChannel({c.other_master, c.other_slave, c.port, c.slave}, SioParam[c.other].InterChannel);
    else if (!master_silent)
      return;
  }
  if (master_silent && IsSilent(c.slave, now) &&
      (SioParam[c.other].Status != 0 || SioParam[c.other_slave].Status != 0))
    SetChannel({c.master, c.slave, c.other, c.other_slave}, c.other);

  const int shown = port.SendHostPort - DsDedurizuvu.FendMsg.iPortOffset;
  if (port.Status != 0 && IsPort(shown)) SioParam[shown].Status = 1;
}

// A master station may rest for as long as it likes, so it leaves a line by coming over the other
// one.
bool HasFallenSilent(const SIO_PARAM_DEF& port, const SIO_PARAM_DEF& other) {
  const bool serves = port.m_psVelox != nullptr && port.m_psVelox->PortType == PORT_FORWARDING;
  return port.PortNoDataCnt * kTickMilliseconds > kPairSilentMilliseconds &&
         (!serves || other.PortRecvDataTime > port.PortRecvDataTime);
}

// Changing over would lose it, or its answer, which some relays give at a later poll.
bool HasCommand(int commid) {
  const SIO_PARAM_VELOX_DEF* velox = SioParam[commid].m_psVelox;
  return (velox != nullptr && (velox->PollCmd[1].MsgCnt > 0 || velox->PollCmd[2].MsgCnt > 0)) ||
         (AwaitsControl != nullptr && AwaitsControl(commid));
}

// A bad line is better than one that was worse when it was left, unless that was long ago: it may
// have been mended.
bool GarblesMore(int commid, int other) {
  const bool isKnown = TimeEx2() - leftAt[other] < kKnownSeconds;
  const int least = std::max(kMostGarbled, isKnown ? GarbledAnswers(other) : 0);
  return GarbledAnswers(commid) > least && !HasCommand(commid);
}

// False when the pair is done for this pass.
bool WatchPair(const CHANNELS& c) {
  SIO_PARAM_DEF& port = SioParam[c.port];
  if (port.CurrentPort != c.port || c.master == c.slave || (!IsOpen(c.master) && !IsOpen(c.slave)))
    return false;
  if (OwesWord(c.port)) port.PortNoDataCnt += 1;
  const int next = c.port == c.master ? c.slave : c.master;
  const bool silent = HasFallenSilent(port, SioParam[next]);
  if (!silent && IsOpen(c.port) && !GarblesMore(c.port, next)) return true;

  if (!IsOpen(next)) return false;
  port.CurrentPort = SioParam[next].CurrentPort = static_cast<BYTE>(next);
  port.MsgNum = port.LostSyncCnt = port.ErrMsgNum = 0;
  // Before the first word the devices may still be starting, and who is silent on both lines in
  // turn is away. Neither says anything of the line.
  const bool heard = port.PortRecvDataTime > 0 || SioParam[next].PortRecvDataTime > 0;
  const bool away = HasFallenSilent(SioParam[next], port);
  SioParam[next].PortNoDataCnt = 0;  // it gets its full time to speak
  BadAnswers[next] = 0;
  leftAt[c.port] = TimeEx2();
  if (silent && heard && !away) BadAnswers[c.port] = ~std::uint64_t{0};
  VLOG("端口 %d 与端口 %d进行主备端口切换，当前通讯端口为：端口 %d !!!\n", c.port + 1, next + 1,
       next + 1);
  return true;
}

int Votes(int voter, int points_of) {
  const SIO_PARAM_DEF& port = SioParam[points_of];
  int points[10];
  static_assert(sizeof points == sizeof port.iSelectChannelYxPointNo);
  std::memcpy(points, port.iSelectChannelYxPointNo, sizeof points);
  const int count = std::min<int>(SioParam[voter].SelectChannelYxNum, std::size(points));
  return CountSetPoints != nullptr && count > 0 ? CountSetPoints(points_of, points, count) : 0;
}

void VoteForChannel(const CHANNELS& c) {
  const SIO_PARAM_DEF& port = SioParam[c.port];
  if (port.CurrentChannel == c.other || SioParam[c.other].Status == 0 ||
      SioParam[c.other].SelectChannelYxNum == 0)
    return;
  if (Votes(c.other, c.other) > Votes(c.port, c.master))
    SetChannel({c.master, c.slave, c.other, c.other_slave}, c.other);
}

}  // namespace

void AlterPortSel() {
  if (GetFendTxdFlag() == 0) return;
  const double now = TimeEx2();
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    const SIO_PARAM_DEF& port = SioParam[commid];
    const bool channels = port.DoubleChannelFlag != 0 && port.InterChannel < MaxPortNum;
    const BYTE other = channels ? port.InterChannel : static_cast<BYTE>(commid);
    const CHANNELS c{commid,
                     port.MasterPort,
                     port.SlavePort,
                     other,
                     SioParam[other].MasterPort,
                     SioParam[other].SlavePort};
    // A number beyond the ports belongs to no pair.
    if (std::max({c.master, c.slave, c.other_master, c.other_slave}) >= kMaxPorts) continue;
    if (channels) WatchChannels(c, now);
    if (WatchPair(c) && channels) VoteForChannel(c);
  }
}
