// A forwarding port with a peer only counts the heartbeats in which the terminals said nothing.
// One without a peer plays its gates: registrations, keys, then status, records and pictures.
#include "drivers/gates/schedule.h"

#include <algorithm>

#include "base/log.h"
#include "drivers/gates/line.h"
#include "drivers/gates/platform/downlink.h"
#include "drivers/gates/platform/offline.h"
#include "drivers/gates/platform/records.h"
#include "drivers/gates/platform/requests.h"
#include "drivers/gates/texts.h"
#include "records/state.h"

namespace gates {
namespace {

constexpr double kShortestPeriod = 0.1;  // seconds; a shorter one means never

// One gate's turn. What follows it says whether the next gate gets one in the same tick.
struct Visit {
  Port& port;
  int index;
  double now;
  Gate& gate() const { return port.gates[index]; }
};
enum class Then { kEnd, kNext };

enum class Clock { kWaiting, kRestarted, kDue };

// A period that has run twice begins anew. So does one that is due.
Clock Test(double now, double& stamp, double period, double shortest = kShortestPeriod) {
  const double elapsed = now - stamp;
  if (!(period > shortest && elapsed > period)) return Clock::kWaiting;
  stamp = now;
  return elapsed > 2 * period ? Clock::kRestarted : Clock::kDue;
}

// However late it is.
bool TakeDue(double now, double& stamp, double period) {
  if (!(period >= kShortestPeriod) || now - stamp <= period) return false;
  stamp = now;
  return true;
}

void CountSilentPeriod(Port& port) {
  const int count = ++port.m_iIOTGateStatus;
  if (count != 3 && count != 30 && count != 60) return;
  port.m_iIOTGateStatusChangeFlag = true;
  port.m_szIOTGateUpdateTime = LocalSeconds();
}

// A record each period, and its picture once the record was taken.
bool RecordOrImage(const Visit& v, Topic record, Topic image, double period) {
  PlatformCall &ofRecord = v.gate().sent[record], &ofImage = v.gate().sent[image];
  const Clock clock = Test(v.now, ofRecord.time, period);
  if (clock == Clock::kRestarted) ofImage.time = v.now;
  const bool due = clock == Clock::kDue;
  if (!due && !(ofRecord.received && TakeDue(v.now, ofImage.time, period))) return false;
  (due ? ofRecord : ofImage).received = false;
  SendPassage(v.port, v.index, due ? record : image);
  return true;
}

Then FindNextProvCPSBCommand(const Visit& v) {
  Port& port = v.port;
  if (port.m_iPeerPortNo >= 0) {
    if (Test(v.now, port.m_dHeartTime, port.m_dHeartDuration) == Clock::kDue)
      CountSilentPeriod(port);
    if (const auto packet = DelGetOfflineCpsbPacketData(port.m_iPeerPortNo))
      MakeCPSBOfflineDataPacket(port, *packet);
    return Then::kEnd;
  }
  for (const Lane lane : {kEntry, kExit}) {
    if (v.gate().hasKey[lane]) continue;
    if (Test(v.now, port.secret[lane].time, port.m_dGetSecretKeyTimeDurration, 0) == Clock::kDue)
      AskForKey(port, v.index, lane);
    return Then::kEnd;
  }
  if (Test(v.now, port.m_dHeartTime, port.m_dHeartDuration) == Clock::kDue)
    PostGateStatus(port, v.index, kEntry);
  const bool sent = RecordOrImage(v, kIncome, kIncomeImage, port.m_dIncomeDataTimeDurration) ||
                    RecordOrImage(v, kOutcome, kOutcomeImage, port.m_dOutcomeDataTimeDurration) ||
                    RecordOrImage(v, kSuppledData, kSuppledImage, port.m_dOutcomeDataTimeDurration);
  return sent ? Then::kNext : Then::kEnd;
}

// The gates whose records have a period take turns in the heartbeat.
std::optional<Lane> NextInRotation(Port& port) {
  const double periods[] = {port.m_dIncomeDataTimeDurration, port.m_dOutcomeDataTimeDurration,
                            port.m_dInAndOutPersonTimeDurration,
                            port.m_dInAndOutPersonTimeDurration};
  std::optional<Lane> next;
  unsigned all = 0;
  for (const Lane lane : {kEntry, kExit, kPersonEntry, kPersonExit}) {
    if (!(periods[lane] >= kShortestPeriod)) continue;
    all |= 1U << lane;
    if (!next && (port.HeartFlag & 1U << lane) == 0) next = lane;
  }
  if (next) port.HeartFlag |= 1U << *next;
  if (port.HeartFlag == all) port.HeartFlag = 0;
  return next;
}

// True while a registration or a key is missing. Only version 1 asks for those of turnstiles.
bool Introduce(const Visit& v) {
  Port& port = v.port;
  const double period = port.m_dGetSecretKeyTimeDurration;
  if (!(period >= kShortestPeriod)) return false;
  const auto missing = [&](PlatformCall& call, bool asks, auto ask, Lane lane) {
    if (call.received) return false;
    if (!TakeDue(v.now, call.time, period)) return true;
    call.received = !asks;
    if (asks) ask(port, v.index, lane);
    return true;
  };
  const bool first = port.m_iVersion == 1;
  const bool plates = port.m_dOutcomeDataTimeDurration >= kShortestPeriod;
  return missing(port.registration[kEntry], first, RegisterGate, kPersonEntry) ||
         missing(port.registration[kExit], first, RegisterGate, kPersonExit) ||
         (plates && missing(port.secret[kEntry], true, AskForKey, kEntry)) ||
         (plates && missing(port.secret[kExit], true, AskForKey, kExit)) ||
         missing(port.secret[kPersonEntry], first, AskForKey, kPersonEntry) ||
         missing(port.secret[kPersonExit], first, AskForKey, kPersonExit);
}

// Here a picture is sent once for each answered record. An entry record also waits for that.
bool RecordThenImage(const Visit& v, Topic record, Topic image, double period) {
  PlatformCall &ofRecord = v.gate().sent[record], &ofImage = v.gate().sent[image];
  const bool waits = record == kIncome && ofRecord.received;
  const bool hasImage = record < kInPerson || v.port.m_iVersion == 0;
  const bool due = !waits && TakeDue(v.now, ofRecord.time, period);
  if (!due && !(hasImage && ofRecord.received && TakeDue(v.now, ofImage.time, period)))
    return false;
  ofRecord.received = false;
  if (!due) ofImage.received = false;
  SendPassage(v.port, v.index, due ? record : image);
  return true;
}

Then FindNextProvCPSBSMZZJCommand(const Visit& v) {
  Port& port = v.port;
  const bool relays = port.m_iPeerPortNo >= 0;
  if (!relays && Introduce(v)) return Then::kEnd;
  const bool heartbeat = TakeDue(v.now, port.m_dHeartTime, port.m_dHeartDuration);
  if (heartbeat && relays) CountSilentPeriod(port);
  if (const auto lane = heartbeat ? NextInRotation(port) : std::nullopt)
    (relays ? ReportGatewayStatus : PostGateStatus)(port, v.index, *lane);
  if (relays) return Then::kEnd;
  const double exits = port.m_dOutcomeDataTimeDurration;
  const double persons = port.m_dInAndOutPersonTimeDurration;
  const bool sent = heartbeat ||
                    RecordThenImage(v, kIncome, kIncomeImage, port.m_dIncomeDataTimeDurration) ||
                    RecordOrImage(v, kSuppledData, kSuppledImage, exits) ||
                    RecordThenImage(v, kOutcome, kOutcomeImage, exits) ||
                    RecordThenImage(v, kInPerson, kInPersonImage, persons) ||
                    RecordThenImage(v, kOutPerson, kOutPersonImage, persons);
  return sent ? Then::kNext : Then::kEnd;
}

bool HasSendRight(Port& port) {
  if (GetFendTxdFlag() > 0) return true;
  port.m_u8Online = Online::kOff;
  port.m_iRetryTimeCntOffline = 0;
  return false;
}

// False when it has closed the connection.
bool Supervise(Port& port, double now, bool closes) {
  const double silence = now - port.dLastOnlineTime;
  if (silence > 2 * port.dofflinetime && port.m_iRetryTimeOffline > 0) {
    port.dLastOnlineTime = now;
  } else if (silence > port.dofflinetime && closes) {
    CloseLine(port);
    return false;
  }
  return true;
}

void Probe(Port& port, double now) {
  if (port.m_u8Online != Online::kOff) return;
  port.m_u8Online = Online::kProbing;
  port.dLastOnlineTime = now;
}

void PrintPeer(Port& port) {
  if (std::exchange(port.peerPrinted, true)) return;
  if (IsPort(port.m_iPeerPortNo))
    ConsolePrint("FindNextCPSBCommand: peercommid = %d, pPeerPortParam is NULL\n",
                 port.m_iPeerPortNo + 1);
  else
    ConsolePrint("FindNextCPSBCommand: commid = %d, peercommid = %d\n", port.commid + 1,
                 port.m_iPeerPortNo + 1);
}

// Whether the platform still owes the terminal of this port an answer.
bool IsAwaited(const Port& port) {
  Port* peer = ForwarderOf(port);
  return peer != nullptr && std::ranges::any_of(LinesOf(*peer), [&port](const Port* carrying) {
           const Line& line = carrying->line;
           return line.inFlight && line.waiting.front().from == port.commid &&
                  line.waiting.front().connection == port.line.connection;
         });
}

void Collect(Port& port, double now) {
  const bool named = IsPort(port.m_iPeerPortNo);
  if (!named || SioParam[port.m_iPeerPortNo].ExtInfo == nullptr) {
    if (!port.smzzj) return PrintPeer(port);
    if (!named) Supervise(port, now, true);
  } else if (HasSendRight(port) && Supervise(port, now, !IsAwaited(port))) {
    if (!port.smzzj && port.line.waiting.empty()) Probe(port, now);
  }
}

void Forward(Port& port, double now) {
  const Line& line = port.line;
  const bool closes = !line.inFlight && (port.m_iPeerPortNo >= 0 || !line.waiting.empty());
  if (SioParam[port.commid].OpenFlag != kPortOpen || !HasSendRight(port) ||
      !Supervise(port, now, closes))
    return;
  if (!line.waiting.empty()) {
    if (port.smzzj || port.m_u8Online != Online::kProbing) return;
    if (++port.m_iRetryTimeCntOffline < port.m_iRetryTimeOffline) return;
    port.m_iRetryTimeCntOffline = 0;
    port.m_u8Online = Online::kOff;
    return;
  }
  const int count = static_cast<int>(port.gates.size());
  const auto serve = port.smzzj ? FindNextProvCPSBSMZZJCommand : FindNextProvCPSBCommand;
  for (int i = 0; i < count; ++i) {
    const int index = (port.m_iSendDevIdx + i) % count;
    port.m_iSendDevIdx = (index + 1) % count;
    if (serve({port, index, now}) == Then::kEnd) break;
  }
  if (port.downlink.command && !Rests(port, now)) MakeCPSBSMZZJMQTTOfflineDataPacket(port);
  Probe(port, now);
}

}  // namespace

void FindNextCommand(Port& port, double now) {
  if (port.smzzj && port.forwarding) TakeCommand(port, now);
  if (!port.gates.empty()) (port.forwarding ? Forward : Collect)(port, now);
}

}  // namespace gates
