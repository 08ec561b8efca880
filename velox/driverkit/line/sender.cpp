#include "driverkit/line/sender.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/line/passed.h"
#include "driverkit/line/silences.h"
#include "driverkit/setup/pairmemory.h"
#include "port/portqueue.h"
#include "port/unheard.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr double kNoGap = 0.001;  // seconds; a gap up to this one is none
// The shortest gap of a port is one tick, and ticks come a little early or late. Without this
// room every early one would cost the port a whole tick.
constexpr double kTickJitter = 0.005;

SIO_PARAM_VELOX_DEF& LineOf(int commid) { return *SioParam[commid].m_psVelox; }

// Of the commands that wait. Many a master writes more than a line takes that rests before each.
constexpr std::size_t kMostThatRest = 15;

std::size_t WhatAsks(Bytes request) {
  constexpr std::size_t kTold = 10;  // bytes, and behind them some have a number
  return std::hash<std::string_view>()(
      {reinterpret_cast<const char*>(request.data()), std::min(request.size(), kTold)});
}

Silences& SilencesOf(int commid) { return OfPair<Silences>(commid, commid); }

// Of the frame on the line, what the port's record has no field for.
struct {
  bool once = false;
  int waits = 0;  // answer times that are left after the running one
  double yieldsAfter = 0;
  bool requestNext = false;          // before the commands that wait
  bool operates = false;             // the device, so it mustn't arrive late
  std::uint64_t repeats = 0;         // at least
  bool rests = false;                // the line behind a command, for a time of its own
  bool probes = false;               // in place of a request, which is next
  std::optional<double> quiet = {};  // seconds until it leaves again, whatever has come
} onLine[kMaxPorts];

// The steps of a tick, in their order.
class SendTurn {
 public:
  static constexpr std::size_t kRoom = kRingBytes + 64;

  SendTurn(int commid, double now, const SenderRules& rules)
      : commid_(commid), now_(now), rules_(rules) {}

  bool open();                                 // the port is open and no pause runs
  bool waiting();                              // for an answer that may still come
  bool timedOut() const { return timedOut_; }  // in this tick
  bool givenUp() const { return givenUp_; }
  bool lost(Command& command);  // the command given up, read once more for its driver
  void settle();                // removes what was answered or given up
  bool dropped();               // an execution was given up and must not arrive any more
  bool take(Command& command);  // the gap has passed and there is something to send
  void wrapped(const Command& command, bool whole);  // its frame is ready; no frame drops it
  bool goesOn(const Command& last);                  // the next one leaves together with it
  void send(const ByteWriter& line);

 private:
  bool read(Command& command, bool again);
  bool isTooSoon(const Command& command) const;  // right behind an answer

  const int commid_;
  const double now_;
  const SenderRules& rules_;
  bool timedOut_ = false;
  bool givenUp_ = false;
  bool goesOn_ = false;
  BYTE entry_[kRoom];
  std::size_t request_ = 0;
};

bool SendTurn::open() {
  if (!IsVeloxPtr(commid_) || SioParam[commid_].OpenFlag != kPortOpen) return false;
  SIO_PARAM_VELOX_DEF& line = LineOf(commid_);
  if (line.ForceWaitFlag == 1 && !Passed(now_, line.ForceWaitCnt, line.ForceWaittime)) return false;
  line.ForceWaitFlag = 0;
  return true;
}

bool SendTurn::waiting() {
  SIO_PARAM_VELOX_DEF& line = LineOf(commid_);
  if (line.SendCmdFlag == 0 || line.RevCmdFlag != 0) return false;
  if (std::optional<double>& quiet = onLine[commid_].quiet) {
    const auto waits = [&line](int buffer) {
      return buffer > line.LastGetCmdBuf && line.PollCmd[buffer].MsgCnt > 0;
    };
    const bool commands = waits(kCommand) || waits(kAtOnce);
    // One that rests among the commands holds none of them up.
    const bool holds = line.LastGetCmdBuf == kCommand && HasSeveralCmds(commid_, kCommand);
    if (!commands && !holds && !Passed(now_, line.RetryTimeCnt, *quiet)) return true;
    quiet.reset();
    line.SendCmdFlag = 0;
    line.ReSendCmdFlag = commands ? 0 : 1;
    return false;
  }
  if (!Passed(now_, line.RetryTimeCnt, line.RetryTime)) return true;
  line.RetryTimeCnt = now_;
  if (onLine[commid_].waits > 0) {
    --onLine[commid_].waits;
    return true;
  }
  timedOut_ = true;
  SilencesOf(commid_).ends(false, now_);
  line.RetryCnt = line.RetryCnt + 1;
  if (rules_.countTimeouts) SioParam[commid_].LostSyncCnt = SioParam[commid_].LostSyncCnt + 1;
  if (line.RetryCnt > std::max(+line.Retry, onLine[commid_].repeats) || onLine[commid_].once) {
    givenUp_ = true;
  } else {
    line.SendCmdFlag = 0;
    line.ReSendCmdFlag = 1;
  }
  return false;
}

bool SendTurn::lost(Command& command) { return read(command, true); }

void SendTurn::settle() {
  SIO_PARAM_VELOX_DEF& line = LineOf(commid_);
  if (givenUp_ || (line.SendCmdFlag != 0 && line.RevCmdFlag != 0)) ClearCmdFormPollCmdBuf(commid_);
}

bool SendTurn::dropped() { return givenUp_ && onLine[commid_].operates && DropUnheard(commid_); }

bool SendTurn::take(Command& command) {
  SIO_PARAM_VELOX_DEF& line = LineOf(commid_);
  const bool hasGap = line.WaitTime > kNoGap && !goesOn_;
  if (hasGap && !Passed(now_, line.WaitTimeCnt, line.WaitTime - kTickJitter)) return false;
  const bool taken = read(command, line.ReSendCmdFlag != 0);
  if (taken && isTooSoon(command)) {
    // Behind commands without an end it would never come.
    onLine[commid_].requestNext |= command.buffer == kPoll;
    return false;
  }
  if (hasGap) line.WaitTimeCnt = now_;
  if (taken) return true;
  // A command too short to be one would hold up everything behind it.
  if (!CheckPollCmdBufEmpty(commid_)) ClearCmdFormPollCmdBuf(commid_);
  return false;
}

bool SendTurn::read(Command& command, bool again) {
  int peer = 0;
  const bool request = onLine[commid_].requestNext && LineOf(commid_).PollCmd[kPoll].MsgCnt > 0 &&
                       LineOf(commid_).PollCmd[kAtOnce].MsgCnt <= 0;
  const int size = again ? ReGetCmdFormPollCmdBuf(commid_, entry_, sizeof entry_, &peer)
                         : GetCmdFormPollCmdBuf(commid_, entry_, sizeof entry_, &peer,
                                                request ? kPoll : kAtOnce);
  if (size <= 0) return false;
  ByteReader entry(entry_, size);
  command = {};
  command.pause = entry.u16be();
  const bool whole = static_cast<int>(entry.left()) >= rules_.shortest;
  command.tag = entry.bytes(rules_.tag);
  command.frame = entry.bytes(entry.left());
  if (!whole || !entry.ok()) return false;
  command.buffer = LineOf(commid_).LastGetCmdBuf;
  request_ = LineOf(commid_).PortType != PORT_FORWARDING ? WhatAsks(command.frame) : 0;
  command.peer = peer;
  command.repeat = again;
  command.awaitsAnswer = command.buffer != kAtOnce || rules_.urgentAwaitsAnswer;
  return true;
}

// A step behind another one's own pause leaves when that ends.
bool SendTurn::isTooSoon(const Command& command) const {
  const Silences& silences = SilencesOf(commid_);
  const bool polls = command.buffer == kPoll;
  return !command.repeat && command.awaitsAnswer && !silences.isOne(now_) &&
         silences.help(request_, !polls, now_) &&
         (polls ||
          (!onLine[commid_].rests && TagsOfCmds(commid_, kCommand).size() <= kMostThatRest));
}

void SendTurn::wrapped(const Command& command, bool whole) {
  if (!whole) {
    ClearCmdFormPollCmdBuf(commid_);
    return;
  }
  SIO_PARAM_VELOX_DEF& line = LineOf(commid_);
  const int usual = command.once && !command.brief
                        ? static_cast<int>(std::min<std::uint64_t>(+line.Retry, 100))
                        : 0;
  // Behind a request it is the commands' turn again.
  const double yieldsAfter = command.buffer == kCommand ? command.yieldsAfter : 0;
  // The request that was let in behind it waits for the repeat, too.
  const bool requestNext = command.repeat && onLine[commid_].requestNext;
  const bool operates = command.once && !command.reads;
  const bool polls = command.buffer == kPoll;
  const bool teaches = !command.probes && (!command.repeat || onLine[commid_].probes);
  if (operates || onLine[commid_].operates) ResetWhenClosed(commid_, operates);
  onLine[commid_] = {command.once, std::max(command.waits - 1, usual), yieldsAfter, requestNext,
                     operates};
  onLine[commid_].repeats = command.repeats;
  onLine[commid_].rests = command.pause != 0 && !polls;
  onLine[commid_].probes = command.probes;
  if (command.quiet > 0) onLine[commid_].quiet = command.quiet;
  if (command.quiet == 0 && command.awaitsAnswer)
    SilencesOf(commid_).leaves(operates && !polls ? Silences::kOrder : request_, !polls, teaches,
                               now_);
  line.m_iRevStatus = 0;
  line.SendCmdFlag = 1;
  line.ReSendCmdFlag = 0;
  line.RevCmdFlag = command.awaitsAnswer ? 0 : 1;
  line.RetryTimeCnt = now_;
  line.ForceWaittime = command.pause / 1000.0;
  line.ForceWaitCnt = now_;
  if (command.buffer == kAtOnce && !command.awaitsAnswer) ClearCmdFormPollCmdBuf(commid_);
  line.ForceWaitFlag = command.pause != 0 ? 1 : 0;
}

bool SendTurn::goesOn(const Command& last) {
  goesOn_ = rules_.urgentTogether && CarriesStream(commid_) && last.buffer == kAtOnce &&
            !last.awaitsAnswer && last.pause == 0 && LineOf(commid_).PollCmd[kAtOnce].MsgCnt > 0;
  return goesOn_;
}

void SendTurn::send(const ByteWriter& line) {
  if (!line.ok() || line.size() == 0) return;
  if (SendDataToPort(commid_, line.data(), static_cast<int>(line.size())) != 0) return;
  // It wasn't let out. Repeated, a control would leave when the right to send comes back, after
  // the twin has carried it out.
  SIO_PARAM_VELOX_DEF& port = LineOf(commid_);
  if (port.SendCmdFlag != 0) port.RetryCnt = +port.Retry;
  onLine[commid_].repeats = onLine[commid_].waits = 0;
}

}  // namespace

bool CarriesStream(int commid) {
  const BYTE type = SioParam[commid].NetType;
  return type == NET_TCP_SERVER || type == NET_TCP_CLIENT || type == NET_TCP_SERVER_SHARED;
}

bool IsInCharge(int commid) {
  return SioParam[commid].OpenFlag == kPortOpen && SioParam[commid].CurrentPort == commid &&
         IsSendDatatoPort(commid);
}

void Answered(int commid, bool byDevice) {
  if (!IsVeloxPtr(commid)) return;
  SIO_PARAM_VELOX_DEF& line = LineOf(commid);
  // What a device tells by itself begins no silence. Behind many reports there would be none.
  if (line.SendCmdFlag != 0 && line.RevCmdFlag == 0) SilencesOf(commid).ends(byDevice, TimeEx2());
  line.RevCmdFlag = 1;
}

void AskAgain(int commid, double now, double quiet) {
  if (LineOf(commid).SendCmdFlag == 0) return;
  LineOf(commid).RetryTimeCnt = now;
  onLine[commid].quiet = std::max(quiet, SilencesOf(commid).heard(now));
}

void WaitAnew(int commid, double now, int times) {
  if (LineOf(commid).SendCmdFlag == 0) return;
  LineOf(commid).RetryTimeCnt = now;
  onLine[commid].waits = std::max(onLine[commid].waits, times - 1);
}

bool LetsRequestIn(int commid, double now, double since) {
  const SIO_PARAM_VELOX_DEF& line = LineOf(commid);
  const double after = onLine[commid].yieldsAfter;
  const bool settled = line.SendCmdFlag == 0 && line.ReSendCmdFlag == 0;
  const bool waits = settled ? line.PollCmd[kCommand].MsgCnt > 0 : HasSeveralCmds(commid, kCommand);
  const bool lets = after > 0 && Passed(now, since, after) && waits;
  return lets && !std::exchange(onLine[commid].requestNext, true) &&
         line.PollCmd[kPoll].MsgCnt <= 0;
}

void Settle(int commid, double now) {
  const SenderRules rules;
  SendTurn turn(commid, now, rules);
  if (turn.open()) turn.settle();
}

void SendNext(int commid, double now, const SenderRules& rules,
              FunctionRef<void(Command&, ByteWriter&)> wrap, const SendHooks& hooks) {
  SendTurn turn(commid, now, rules);
  if (!turn.open() || turn.waiting()) return;
  if (turn.timedOut() && hooks.timedOut) hooks.timedOut(turn.givenUp());
  Command command;
  if (turn.givenUp() && hooks.lost && turn.lost(command)) hooks.lost(command);
  turn.settle();
  if (turn.dropped()) return;
  BYTE room[SendTurn::kRoom];
  ByteWriter line(room, sizeof room);
  while (turn.take(command)) {
    const std::size_t before = line.size();
    wrap(command, line);
    turn.wrapped(command, !command.dropped && line.ok() && line.size() > before);
    if (command.quiet > 0 || command.dropped) return;
    if (!turn.goesOn(command)) break;
  }
  turn.send(line);
}

}  // namespace kit
