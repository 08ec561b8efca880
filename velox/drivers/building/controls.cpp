#include "drivers/building/controls.h"

#include "base/debugtext.h"
#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "drivers/building/members.h"
#include "drivers/building/port.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/commands.h"

namespace building {
namespace {

constexpr char kEntry[] = "ykpoint={point}\n";
constexpr char kBeyond[] = "ykpoint={point}, pPortParam->m_sYkConfig.m_iYkNum={units}\n";
constexpr char kNoDevice[] = "ykpoint={point}, iDevNo=-1\n";

// One control on its way into the buffers.
class Builder {
 public:
  Builder(int commid, Port& port, const kit::Control& control, const ControlKind& kind)
      : commid_(commid),
        port_(port),
        control_(control),
        kind_(kind),
        unit_(port.controls.at(control.point)),
        device_(unit_ != nullptr ? unit_->device : 0) {}

  void run() {
    say(kind_.texts.to, kind_.texts.entry, kEntry);
    if (!findSteps()) return kit::RefuseControl(commid_, control_);
    const kit::Control::Phase phase = control_.phase();
    if (phase == kit::Control::kCancel) port_.underWay.cancel(control_.point);
    if (phase == kit::Control::kCancel && kind_.answersCancel) readBack();
    if (phase == kit::Control::kCancel) kit::Ended(commid_, control_, true);
    if (phase != kit::Control::kSelect && phase != kit::Control::kExecute) return;
    // It won't wait for the line, or for the right to send, to come back.
    if (!kit::IsInCharge(commid_)) return kit::RefuseControl(commid_, control_);
    if (phase == kit::Control::kSelect) return kit::ConfirmSelect(commid_, control_);
    if (!mayFollow() || !execute()) return kit::RefuseControl(commid_, control_);
    if (kind_.readsBack && control_.readsBack()) readBack();
  }

 private:
  static constexpr std::size_t kRoom = 64;

  void say(int to, const char* own, const char* usual) const {
    std::string text = own != nullptr ? own : kind_.texts.prefix + std::string(usual);
    for (const auto& [word, number] : {std::pair<std::string_view, int>{"{port}", commid_ + 1},
                                       {"{point}", control_.point},
                                       {"{units}", port_.controls.most()}})
      if (const std::size_t at = text.find(word); at != std::string::npos)
        text.replace(at, word.size(), std::to_string(number));
    if (!text.empty()) Say(to, text);
  }

  bool findSteps() {
    static constexpr kit::ControlStep kNoStep[1] = {};
    const bool byNumber = kind_.frames == ControlKind::kByNumber;
    const int most = byNumber ? kind_.most : std::min(kind_.most, port_.controls.most());
    if (control_.point < 1 || control_.point > most) {
      say(kind_.texts.to, kind_.texts.beyond, kBeyond);
      return false;
    }
    if (!byNumber && unit_ == nullptr) {
      say(kind_.texts.to, kind_.texts.noDevice, kNoDevice);
      return false;
    }
    steps_ = byNumber ? std::span<const kit::ControlStep>(kNoStep) : unit_->steps(control_.close());
    if (steps_.empty()) return false;
    if (kind_.frames != ControlKind::kEachStep) steps_ = steps_.first(1);
    BYTE room[kRoom];
    ByteWriter frame(room, sizeof room);
    kind_.frame(order(0), frame);
    return frame.size() != 0;
  }

  Order order(std::size_t step) const {
    static const Device nobody;
    return {control_, port_.devices.empty() ? nobody : port_.devices[device_],
            unit_ != nullptr ? unit_->function : BYTE{0}, steps_.first(step + 1)};
  }

  WORD pause(std::size_t step) const {
    return kind_.frames == ControlKind::kEachStep ? steps_[step].pause : WORD{0};
  }

  bool queue(BYTE mark, std::size_t step) const {
    BYTE room[2 + kRoom] = {kControl, mark};
    ByteWriter frame(room + 2, kRoom);
    kind_.frame(order(step), frame);
    const std::size_t size = 2 + frame.size();
    if (!frame.ok() ||
        !PutPollCmdToBuf(commid_, kind_.buffer, pause(step), room, static_cast<int>(size), commid_))
      return false;
    port_.underWay.queued(mark, {room, size});
    return true;
  }

  bool mayFollow() const {
    return !kind_.answered || port_.devices.empty() ||
           port_.cycle.roll.takesCommand(device_, port_.devices[device_].watch);
  }

  bool execute() {
    const ControlTexts& texts = kind_.texts;
    if (texts.before != nullptr) texts.before(commid_, order(0));
    const int frames = static_cast<int>(steps_.size());
    const BYTE mark = port_.underWay.take(commid_, control_, TimeEx2(), frames, device_);
    if (mark == 0) return false;
    if (kind_.writes) port_.underWay.expect(mark, steps_);
    const auto queueAll = [&] {
      for (std::size_t step = 0; step < steps_.size(); ++step)
        if (!queue(mark, step)) return false;
      return true;
    };
    if (!PutTogether(commid_, kind_.buffer, queueAll)) {
      port_.underWay.drop(mark);
      return false;
    }
    for (std::size_t step = 0; step < steps_.size(); ++step)
      Say(texts.quietWithPause && pause(step) != 0 ? BYTE{kConsole} : texts.successTo,
          Format("commid %d %s success!\n", commid_ + 1, texts.builder));
    if (texts.entryAgain) say(kTool, texts.entry, kEntry);
    return true;
  }

  void readBack() {
    port_.cycle.readBack.arm(TimeEx2(), device_, FindDiPntFromYkYtPnt(commid_, control_.point - 1),
                             control_.operation);
  }

  const int commid_;
  Port& port_;
  const kit::Control& control_;
  const ControlKind& kind_;
  const kit::ControlUnit* const unit_;
  const int device_;
  std::span<const kit::ControlStep> steps_;
};

}  // namespace

void Say(int to, const std::string& text) {
  if ((to & kConsole) != 0) DebugPrint(text.c_str());
  if ((to & kProtocol) != 0) UdpSendDebug(text.c_str(), kDebugProtocol);
  if ((to & kSystem) != 0) UdpSendDebug(text.c_str(), kDebugSystem);
}

void MakeYkYtCommand(int commid, Port& port, const kit::Control& control) {
  if (port.member.admits != nullptr && !port.member.admits(port, control))
    return kit::RefuseControl(commid, control);
  // A point that no unit gives to a device is the first one's.
  const kit::ControlUnit* unit = port.controls.at(control.point);
  const Model& model = port.devices.empty()
                           ? port.member.models.front()
                           : *port.devices[unit != nullptr ? unit->device : 0].model;
  if (model.controls == nullptr) return kit::RefuseControl(commid, control);
  Builder(commid, port, control, *model.controls).run();
}

void FrameAnswered(Port& port, bool taken) {
  if (port.pending.group != kControl || std::exchange(port.pending.counted, true)) return;
  const BYTE mark = port.pending.index;
  if (!IsAnswered(port, mark)) return;
  // Behind a refused step, too, a relay is released.
  if (taken || !port.underWay[mark].releasedBy.empty())
    port.underWay.frameOver(mark, taken);
  else
    port.underWay.end(mark);
}

bool IsAnswered(const Port& port, BYTE mark) {
  const Model& model = port.devices.empty() ? port.member.models.front()
                                            : *port.devices[port.underWay[mark].device].model;
  return model.controls != nullptr && model.controls->answered;
}

}  // namespace building

void BuildingYkYtProcess(int commid, BYTE* buf, int len) {
  building::Port* port = building::PortOf(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port != nullptr && control && !control->confirmation)
    building::MakeYkYtCommand(commid, *port, *control);
}

// This equipment has no set points.
void BuildingAoCtrlProcess(int, BYTE*, int) { kit::RefuseSetPoint(); }
