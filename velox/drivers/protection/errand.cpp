#include "drivers/protection/errand.h"

#include <cstring>
#include <vector>

#include "base/time/xtime.h"
#include "driverkit/devices/watch.h"
#include "port/portqueue.h"

namespace protection {
namespace {

constexpr int kMarked = 2;  // bytes in front of the errand, of which its control's mark is one
constexpr int kTag = kMarked + sizeof(Errand);
constexpr kit::SenderRules kRules{.tag = kTag, .shortest = kTag + 1, .countTimeouts = true};

Errand ErrandOf(const kit::Command& command) {
  Errand errand;
  std::memcpy(&errand, command.tag.data() + kMarked, sizeof errand);
  return errand;
}

}  // namespace

bool Errand::stale(double now) const { return kit::Passed(now, queued, kit::kLongestWait); }

bool Queue(int commid, kit::Buffer buffer, Errand errand, kit::Bytes frame, WORD pause) {
  errand.queued = TimeEx2();
  std::vector<BYTE> entry(kTag + frame.size());
  ByteWriter(entry).u8(kErrand).u8(errand.mark).bytes(&errand, sizeof errand).bytes(frame);
  return PutPollCmdToBuf(commid, buffer, pause, entry.data(), static_cast<int>(entry.size()),
                         commid) != FALSE;
}

bool GiveControl(int commid, kit::ControlsUnderWay& controls, Errand errand,
                 FunctionRef<bool(const Errand&)> queue) {
  errand.mark = controls.take(commid, errand.control, TimeEx2());
  if (errand.mark != 0 && queue(errand)) return true;
  controls.drop(errand.mark);
  return false;
}

void SendErrands(int commid, double now, kit::ControlsUnderWay& controls,
                 FunctionRef<bool(const Errand&, kit::Command&)> leaves,
                 FunctionRef<void(bool last)> timedOut) {
  if (!kit::IsInCharge(commid)) controls.endAll();
  const auto wrap = [&](kit::Command& command, ByteWriter& line) {
    const Errand errand = ErrandOf(command);
    if (errand.mark != 0) {
      if (!controls.leaves(command, errand.mark, now)) return void(controls.end(errand.mark));
      if (!command.repeat) command.waits = kit::kControlWaits;
    }
    if (leaves(errand, command)) line.bytes(command.frame);
  };
  const auto lost = [&](const kit::Command& command) { controls.end(ErrandOf(command).mark); };
  kit::SendNext(commid, now, kRules, wrap, {.lost = lost, .timedOut = timedOut});
}

}  // namespace protection
