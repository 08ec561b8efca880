#include "drivers/protection/errand.h"

#include <cstring>
#include <vector>

#include "base/time/xtime.h"
#include "driverkit/devices/watch.h"
#include "port/portqueue.h"

namespace protection {
namespace {

constexpr kit::SenderRules kRules{
    .tag = sizeof(Errand), .shortest = sizeof(Errand) + 1, .countTimeouts = true};

Errand ErrandOf(const kit::Command& command) {
  Errand errand;
  std::memcpy(&errand, command.tag.data(), sizeof errand);
  return errand;
}

}  // namespace

bool Errand::stale(int commid, double now) const {
  return kit::Passed(now, queued,
                     control.point != 0 ? kit::ControlLife(commid) : kit::kLongestWait);
}

bool Queue(int commid, kit::Buffer buffer, Errand errand, kit::Bytes frame, WORD pause) {
  errand.queued = TimeEx2();
  std::vector<BYTE> entry(sizeof errand + frame.size());
  ByteWriter(entry).bytes(&errand, sizeof errand).bytes(frame);
  return PutPollCmdToBuf(commid, buffer, pause, entry.data(), static_cast<int>(entry.size()),
                         commid) != FALSE;
}

void SendErrands(int commid, double now, FunctionRef<bool(const Errand&, kit::Bytes frame)> leaves,
                 FunctionRef<void(bool last)> timedOut) {
  const auto wrap = [&](kit::Command& command, ByteWriter& line) {
    const Errand errand = ErrandOf(command);
    command.once = errand.control.point != 0 && errand.control.phase() == kit::Control::kExecute;
    if (errand.control.point != 0 && !command.repeat && errand.stale(commid, now))
      Refuse(commid, errand.control);
    else if (leaves(errand, command.frame))
      line.bytes(command.frame);
  };
  const auto lost = [&](const kit::Command& command) {
    if (const Errand errand = ErrandOf(command); errand.control.point != 0)
      Refuse(commid, errand.control);
  };
  kit::SendNext(commid, now, kRules, wrap, {.lost = lost, .timedOut = timedOut});
}

void Refuse(int commid, const kit::Control& control) {
  kit::AnswerControl(commid, control.step, control.point, control.close() ? 3 : 4);
}

}  // namespace protection
