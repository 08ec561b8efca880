#include "driverkit/devices/rollcall.h"

#include <utility>

#include "driverkit/line/sender.h"
#include "driverkit/setup/pairmemory.h"
#include "port/portqueue.h"
#include "port/silence.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr double kIdleSeconds = 1, kLookSeconds = 1;
constexpr double kRestartSeconds = 5;  // of a gateway, at least

// A request is queued, but commands go on leaving before it.
bool WaitsForItsTurn(const SIO_PARAM_VELOX_DEF& line) {
  const bool leaves = line.SendCmdFlag != 0 || line.ReSendCmdFlag != 0;
  return line.PollCmd[kPoll].MsgCnt > 0 && !(leaves && line.LastGetCmdBuf == kPoll);
}

}  // namespace

RollCall::Line RollCall::LineOf(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  if (port.CurrentPort != commid) return Line::kReserve;
  if (GetFendTxdFlag() <= 0) return Line::kStandby;  // even when its own line is closed
  return port.OpenFlag == kPortOpen ? Line::kOpen : Line::kClosed;
}

// What both lines of a pair know of a device.
struct RollCall::Known {
  double heard = 0;
  double silence = 0;
  bool owes = false;
  bool believed = false;
  bool news = false;  // from the line in reserve
};

void RollCall::begin(int commid, double now, int devices) {
  // A longer silence than the one that is waited for is a pause of the process.
  step_ = now - last_;
  if (last_ == 0 || step_ > offline) step_ = 0;
  last_ = now;
  commid_ = commid;
  if (!IsVeloxPtr(commid)) return void(line_ = Line::kClosed);
  const SIO_PARAM_DEF& port = SioParam[commid];
  const Line before = std::exchange(line_, LineOf(commid));
  reads_ = line_ == Line::kReserve || before == Line::kReserve;
  pair_.reset();
  if (port.MasterPort != port.SlavePort) {
    pair_ = SharedByPair<std::vector<Known>>(commid, -1);
    if (std::ssize(*pair_) < devices) pair_->resize(devices);
  }
  books_.resize(devices);
  live_ = std::exchange(counted_, 0);
  const bool othersOwe = std::exchange(owing_, 0) > 0;
  if (line_ != Line::kOpen) {
    if (before == Line::kOpen) {
      const bool closed = port.OpenFlag != kPortOpen;
      hungUp_ = closed && (busy_ || tries_.underWay()) && live_ > 0 && !othersOwe;
      closed_ = now;
    }
    hungUp_ &= !Passed(now, closed_, kRestartSeconds);
    tries_.lineCloses();
  }
  // A device that is known to be gone doesn't speak against a line on which others answer.
  if (tries_.underWay() && live_ > 0 && allAnswered_) NoteAnswer(commid);
  watchRequests(*port.m_psVelox);
}

void RollCall::watchRequests(const SIO_PARAM_VELOX_DEF& line) {
  busy_ = !CheckPollCmdBufEmpty(commid_);
  held_ = WaitsForItsTurn(line);
  tries_.pass(step_, busy_, line.RetryTime);
  // Where requests have periods, a line may rest for minutes.
  idle_ = busy_ ? 0 : idle_ + step_;
  if (idle_ > kIdleSeconds) nobodyWaits();
}

double RollCall::untilLook() {
  if (line_ != Line::kOpen) return 0;
  unseen_ += step_;
  return unseen_ < kLookSeconds ? 0 : std::exchange(unseen_, 0);
}

// True when the device has just gone offline.
bool RollCall::judge(int i, double now, DeviceWatch& watch, double limit) {
  // Either line may hear a device.
  if (const Known* known = pair_ ? &(*pair_)[i] : nullptr;
      known != nullptr && (reads_ || known->news)) {
    watch.heard = known->heard;
    watch.silence = known->silence;
    watch.owes = known->owes;
    watch.believed = known->believed;
  }
  // Some gateways hang up on whoever asks for a dead device. Asked anew each time that the line is
  // back, it would keep the others from it, and from both lines of a pair.
  const bool rests = hungUp_ && watch.state == DeviceWatch::kSilent;
  if (line_ != Line::kOpen && !rests) watch.forget(now);
  if (line_ == Line::kReserve) return false;
  const bool owes = watch.owes && !(held_ && i == asked_);
  if (line_ == Line::kStandby) {  // the twin hears it
    watch.heard = now;
    watch.silence = 0;
    watch.owes = false;
  } else if (line_ == Line::kClosed || listens || owes) {
    watch.silence += step_;
  }
  // Also one that has been dead since the start.
  if (watch.silence > limit && !status.isKnown(i)) status.show(i, false);
  const bool lost = watch.believed && watch.silence > limit;
  if (lost) {
    watch.believed = false;
    if (watch.state != DeviceWatch::kSilent && line_ == Line::kOpen) watch.tried(now);
  }
  counted_ += isExpected(watch);
  owing_ += lost || (isExpected(watch) && owes);
  tell(i, watch);
  return lost;
}

void RollCall::tell(int i, const DeviceWatch& watch) {
  if (pair_ && i < std::ssize(*pair_))
    (*pair_)[i] = {watch.heard, watch.silence, watch.owes, watch.believed, line_ == Line::kReserve};
}

// It answers, or did when its line closed a moment ago.
bool RollCall::isExpected(const DeviceWatch& watch) const {
  return watch.online() || (line_ == Line::kOpen && watch.state == DeviceWatch::kUntried &&
                            watch.believed && !watch.gone);
}

bool RollCall::mayAsk(double now, int i, DeviceWatch& watch) {
  if (isExpected(watch)) return true;
  if (watch.state == DeviceWatch::kSilent && !Passed(now, watch.silentSince, rest)) return false;
  if (!tries_.mayBegin(now, i, watch, live_)) return false;
  watch.retry(now, rest);
  return true;
}

void RollCall::asked(double now, int i, DeviceWatch& watch, int request) {
  BroughtBy(commid_, i).asked(commid_, request, now, offline);
  tries_.end(live_);
  asked_ = i;
  watch.owes = true;
  if (isExpected(watch)) {
    ++turns_;
    tries_.asked();
  } else {
    tries_.begin(i);
    watch.gone = true;  // until it answers
    allAnswered_ = SioParam[commid_].PortNoDataCnt == 0;
    watch.tried(now);
  }
}

void RollCall::answered(double now, int i, DeviceWatch& watch) {
  refused(now, i, watch);
  status.show(i, true);
}

void RollCall::refused(double now, int i, DeviceWatch& watch) {
  watch.answered(now);
  tries_.heard(i);
  NoteAnswer(commid_);
  tell(i, watch);
  if (i < std::ssize(books_)) books_[i] = {};
}

void RollCall::busy(double now, int i, DeviceWatch& watch, bool owes) {
  if (owes) return;  // its other requests may be what fills the queue
  const bool itself = books_.size() == 1 && !hasMissed(i, watch);
  watch.online() || itself ? answered(now, i, watch) : watch.forget(now);
}

void RollCall::missed(int i) {
  if (i >= 0 && i < std::ssize(books_)) ++books_[i].missed;
}

void RollCall::nobodyWaits() {
  tries_.nobodyWaits();
  idle_ = 0;
  turns_ += static_cast<unsigned>(live_);
}

// One that answers may miss a frame on a noisy line.
bool RollCall::hasMissed(int i, const DeviceWatch& watch) const {
  return i >= 0 && i < std::ssize(books_) && books_[i].missed >= (watch.online() ? 2 : 1);
}

// One that nobody asks is untried: nothing would tell that it is back.
bool RollCall::seemsDead(int i, const DeviceWatch& watch) const {
  const bool asked = watch.state != DeviceWatch::kUntried || watch.gone;
  return asked && hasMissed(i, watch) && live_ > (isExpected(watch) ? 1 : 0);
}

bool RollCall::takesCommand(int i, const DeviceWatch& watch) {
  if (live_ == 0 || !hasMissed(i, watch)) return true;
  Book& book = books_[i];
  // A turn that lies further ahead was long ago: the count has begun anew since.
  const unsigned ahead = book.nextCommand - turns_;
  if (ahead != 0 && ahead <= books_.size()) return false;
  book.nextCommand = turns_ + static_cast<unsigned>(live_);
  return true;
}

}  // namespace kit
