#include "port/silence.h"

#include <algorithm>
#include <array>
#include <bit>

#include "base/log.h"
#include "base/time/xtime.h"
#include "port/netport.h"
#include "port/unheard.h"
#include "records/state.h"

namespace {

constexpr double kPauseSeconds = 50;  // beyond the silence
constexpr double kPatience = 5;       // until a silent network may be lost
// A line's answers, a bit each, behind a leading one that stays in its place when there are 50. The
// newest, at the end, may be half read: it isn't judged before the next request leaves.
constexpr std::uint64_t kFull = std::uint64_t{1} << 51;

// The port itself, its master and its slave.
std::array<int, 3> PairOf(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const auto orItself = [commid](int number) { return number < MaxPortNum ? number : commid; };
  return {commid, orItself(port.MasterPort), orItself(port.SlavePort)};
}

double LastWord(const std::array<int, 3>& pair) {
  double last = 0;
  for (const int port : pair) last = std::max(last, +SioParam[port].dLineCommTime);
  return last;
}

// When something has come. A driver's word on its line may stand for minutes behind that.
double LastHeard(const std::array<int, 3>& pair) {
  double last = 0;
  for (const int port : pair)
    last = std::max(last, DriverOf(port).Connections == CONNECTIONS_FRAMEWORK
                              ? +SioParam[port].PortRecvDataTime
                              : +SioParam[port].dLineCommTime);
  return last;
}

bool SpeaksByItself(int commid) {
  const SIO_PARAM_VELOX_DEF* velox = SioParam[commid].m_psVelox;
  return DriverOf(commid).Listens || (velox != nullptr && velox->PortType == PORT_FORWARDING);
}

// Of two channels to one station only one asks, and the other may show the points.
bool IsAsked(int commid) {
  return !SpeaksByItself(commid) && SioParam[commid].DoubleChannelFlag == 0 &&
         DriverOf(commid).Connections != CONNECTIONS_OWN_ALWAYS_OPEN;
}

// What the pair owes, if it does: any word that came since settles it.
OWED_WORD& OwedBy(const std::array<int, 3>& pair) {
  OWED_WORD& owed = OwedWord[pair[1]];
  if (owed.lastWord != LastWord(pair)) owed = {};
  return owed;
}

// Since when the line is silent; now, when it isn't.
double SilentSince(int commid, const std::array<int, 3>& pair, double now) {
  if (!IsAsked(commid)) return SioParam[commid].dLineCommTime;
  OWED_WORD& owed = OwedBy(pair);
  const bool closed = SioParam[commid].OpenFlag != kPortOpen;
  if (owed.since == 0 && closed) owed = {now, LastWord(pair), true};
  if (owed.closed && !closed) owed = {};
  return owed.since == 0 ? now : owed.since;
}

// Over the line in use a word says that the device is there: the other one's silence was its own.
void Settle(int commid) {
  for (const int line : PairOf(commid))
    if (line == commid || SioParam[commid].CurrentPort == commid) SioParam[line].PortNoDataCnt = 0;
}

// The process has paused: the silence begins anew.
void BeginAnew(int commid, const std::array<int, 3>& pair, double now) {
  if (IsAsked(commid))
    OwedBy(pair).since = now;
  else
    SioParam[commid].dLineCommTime = now;
}

}  // namespace

void NoteMissingWord(int commid) {
  const auto pair = PairOf(commid);
  OWED_WORD& owed = OwedBy(pair);
  if (owed.since == 0 || owed.closed) owed = {TimeEx2(), LastWord(pair), false};
}

void NoteRequest(int commid) {
  if (!IsPort(commid) || DriverOf(commid).Connections != CONNECTIONS_FRAMEWORK) return;
  NoteMissingWord(commid);
  if (SioParam[commid].PortNoDataCnt == 0) SioParam[commid].PortNoDataCnt = 1;
  const std::uint64_t answers = std::max<std::uint64_t>(BadAnswers[commid], 1);
  BadAnswers[commid] = (answers << 1 & (2 * kFull - 1)) | (answers & kFull);
}

void NoteAnswer(int commid) {
  if (IsPort(commid) && !SpeaksByItself(commid)) Settle(commid);
}

// While the answer is missing they may be noise, for an open line hums, or what is left of it. But
// an earlier request's answer, too.
void NoteBytes(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  const bool missing = !SpeaksByItself(commid) && port.PortNoDataCnt > 0 &&
                       port.m_psVelox->SendCmdFlag != 0 && port.m_psVelox->RevCmdFlag == 0;
  if (!missing) Settle(commid);
  BadAnswers[commid] = (BadAnswers[commid] & ~std::uint64_t{1}) | (missing ? 1 : 0);
}

int GarbledAnswers(int commid) {
  const std::uint64_t answers = BadAnswers[commid];
  return (answers & kFull) != 0 ? std::popcount(answers >> 1) - 1 : 0;
}

bool OwesWord(int commid) {
  return DriverOf(commid).Connections == CONNECTIONS_FRAMEWORK &&
         (SpeaksByItself(commid) || SioParam[commid].PortNoDataCnt > 0);
}

// The other line of a pair may be a serial one, and in use. A client with connections of its own
// needs no sockets in the port's line; but neither do clouds, which aren't devices.
bool IsDeviceOnNetwork(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const SIO_PARAM_VELOX_DEF* velox = port.m_psVelox;
  const int line = IsPort(port.CurrentPort) ? port.CurrentPort : commid;
  const FUNCTION_CALL& driver = DriverOf(commid);
  const bool isClient = driver.Connections == CONNECTIONS_OWN && driver.Role == ROLE_NONE;
  return port.ProtocolIdx > 1 && (port.NetType != NET_NONE || isClient) &&
         port.NetType != NET_SERIAL && SioParam[line].NetType != NET_SERIAL && velox != nullptr &&
         velox->PortType != PORT_FORWARDING && driver.Connections != CONNECTIONS_OWN_ALWAYS_OPEN;
}

bool MayBeCutOff() {
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  return fend.FendExistFlag[fend.FendIdx == 0 ? 1 : 0] != 0 &&
         TimeEx2() - fend.dRevFendPingTime >= kPatience;
}

// An open connection on which nobody owes anything tells nothing against the network. A driver's
// own tells nothing for it either while its peer is asked for a word: it may be away for long
// before the driver gives it up. Nor does a station that has told something and hung up.
bool IsCutOff(double twinHeard) {
  constexpr double kOff = 60;
  const double now = TimeEx2();
  bool lost = false;
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    if (!IsDeviceOnNetwork(commid)) continue;
    const auto pair = PairOf(commid);
    if (now - LastHeard(pair) < kPatience) return false;
    const double owedSince = OwedBy(pair).since;
    const int kind = SioParam[commid].NetType;
    const bool isOpen = SioParam[commid].OpenFlag == kPortOpen;
    const bool isAlwaysOpen = kind != NET_TCP_CLIENT && !IsServer(kind);
    const bool isOwn = DriverOf(commid).Connections == CONNECTIONS_OWN;
    if (owedSince == 0 && (isOwn ? isOpen && MayBeCutOff() : isAlwaysOpen)) continue;
    if (IsServer(kind) && HasPeerHungUp(commid)) continue;
    if (isOpen && !HasUnheard(commid) && (owedSince == 0 || now - owedSince < kPatience))
      return false;
    lost |= twinHeard - LastHeard(pair) < kOff;
  }
  return lost;
}

bool FallsSilent(int commid, double now) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const double patience = DriverOf(commid).SilentSeconds;
  if (patience == 0 || port.ProtocolIdx <= 1 || port.CurrentPort != commid || port.SendHostPort < 0)
    return false;
  const auto pair = PairOf(commid);
  if (std::ranges::none_of(pair, [](int p) { return SioParam[p].Status == 1; })) return false;

  const double silent = now - SilentSince(commid, pair, now);
  if (silent > patience + kPauseSeconds) {
    BeginAnew(commid, pair, now);
    return false;
  }
  if (silent < patience) return false;
  VLOG("port %d is silent for %.0f s\n", commid + 1, silent);
  // A pair is heard as one, and falls silent as one.
  for (const int p : pair) SioParam[p].Status = 0;
  return true;
}
