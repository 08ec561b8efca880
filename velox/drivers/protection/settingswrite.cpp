/*
 * Carries a settings write of one or more frames from its first confirmation to its execution or
 * abort. prepare() stores the frames, answered() and lost() tick them off through pass(), and when
 * none is open pass() names the caller's next step. execute() then loads the second round into the
 * same list. What the relay may still hold lives in Held, which is looked up by line and device
 * and outlives the resets of this object.
 */
#include "drivers/protection/settingswrite.h"

#include <algorithm>
#include <utility>

#include "stacks/iec103/generic.h"

namespace protection {

using iec103::Asdu;
using iec103::Octets;

constexpr std::size_t kCause = 2, kIdentifier = 6;

double SettingFor(BYTE type, float value) {
  const bool real = type >= iec103::kUnsignedReal && type <= iec103::kLongReal;
  return real ? value : static_cast<double>(kit::WholeOf<std::int64_t>(value));
}

void SettingsWrite::prepare(std::vector<Octets> frames) {
  // Read before held() is overwritten below, or nothing would show that an abort has to go ahead
  // of this write.
  const bool forgets = isHeld();
  *this = {commid_, device_};
  held().settings = Held::kUnderWay;
  held().controls = {};
  // The abort's answer is awaited only if the relay answered the previous one; without such a debt
  // the note stays as it is.
  forgets_ = forgets && std::exchange(held().answersForget, false);
  if (!frames.empty()) group_ = Asdu{frames.front()}.firstGroup();
  for (Octets& frame : frames) frames_.push_back({std::move(frame)});
  confirmations_.resize(frames_.size());
}

void SettingsWrite::breakOff() {
  // underWay() looks at this object's own frames, so a write of the other line keeps its state.
  if (underWay()) held().settings = Held::kLeft;
  *this = {commid_, device_};
}

void SettingsWrite::forgets() {
  if (!mayBegin()) return;
  held().settings = Held::kLeft;
  held().controls = {};
}

void SettingsWrite::controlled(const ControlOrders::Answer& answer) {
  const int control = answer.order.control.point;
  const bool selection = Asdu{answer.order.asdu}.inf() == iec103::kWritePrepare;
  // A refused selection loses only its time: isSelected() passes over it, while isHeld() stays
  // true.
  if (selection && !answer.done) held().controls.refused(control, answer.mark);
  if (!selection && answer.done) held().controls.ended(control, answer.mark);
}

bool SettingsWrite::isSelected() const { return held().controls.awaits(kit::ControlLife(commid_)); }

SettingsWrite::Next SettingsWrite::execute(std::vector<Octets> frames) {
  executes_ = true;
  frames_.clear();
  for (Octets& frame : frames) frames_.push_back({std::move(frame)});
  if (underWay()) return kWait;
  held().settings = Held::kNone;
  return kDone;
}

SettingsWrite::Next SettingsWrite::answered(const Asdu& answer) {
  if (answer.inf() == iec103::kWriteAbort) {
    held().answersForget = true;
    forgets_ = false;
    // During a write the state stays kUnderWay, since the abort's answer says nothing about its
    // frames.
    if (mayBegin()) held().settings = Held::kNone;
  }
  if (answer.inf() != (executes_ ? iec103::kWriteExecute : iec103::kWritePrepare)) return kWait;
  auto frame = frames_.end();
  if (answer.size() > iec103::SetWalk::kFirstSet)
    frame = std::ranges::find_if(frames_, [&](const Frame& one) {
      const Asdu asked{one.asdu};
      return asked.size() > iec103::SetWalk::kFirstSet && asked.firstEntry() == answer.firstEntry();
    });
  // An answer that names no stored frame counts for the first open one. One that names an answered
  // frame is dropped below.
  if (frame == frames_.end()) frame = std::ranges::find(frames_, false, &Frame::answered);
  if (frame == frames_.end() || frame->answered) return kWait;
  // A bare confirmation is about what was written.
  if (!executes_) {
    Octets& confirmation = confirmations_[static_cast<std::size_t>(frame - frames_.begin())];
    confirmation.assign(answer.bytes().begin(), answer.bytes().end());
    const Asdu asked{frame->asdu};
    if (answer.size() <= iec103::SetWalk::kFirstSet && answer.cot() != iec103::kWriteRefused) {
      confirmation = frame->asdu;
      confirmation[kCause] = answer.cot();
      confirmation[kIdentifier] = answer.rii();
    }
  }
  return pass(*frame, answer.cot() == iec103::kWriteRefused);
}

std::vector<SettingsWrite::Frame>::const_iterator SettingsWrite::find(const Asdu& frame) const {
  return std::ranges::find_if(frames_, [&](const Frame& one) {
    return !one.answered && std::ranges::equal(one.asdu, frame.bytes());
  });
}

bool SettingsWrite::awaits(const Asdu& frame) const {
  return (forgets_ && frame.inf() == iec103::kWriteAbort) || find(frame) != frames_.end();
}

SettingsWrite::Next SettingsWrite::lost(const Asdu& frame) {
  const auto found = find(frame);
  return found == frames_.end() ? kWait : pass(frames_[found - frames_.begin()], true);
}

SettingsWrite::Next SettingsWrite::pass(Frame& frame, bool refused) {
  frame.answered = true;
  refused_ |= refused;
  if (std::ranges::count(frames_, false, &Frame::answered) != 0) return kWait;
  // `frame` refers into this list and must not be used from here on.
  frames_.clear();
  // An abort still unanswered by now makes the whole write a refused one.
  refused_ |= std::exchange(forgets_, false);
  // The state stays kUnderWay between the two rounds, so mayBegin() is false on either line.
  if (!refused_ && !executes_) return kExecute;
  held().settings = refused_ ? Held::kLeft : Held::kNone;
  if (executes_) return refused_ ? kFailed : kDone;
  return kAbort;
}

}  // namespace protection
