#include "drivers/modbus/master/busy.h"

#include <algorithm>
#include <utility>

#include "driverkit/line/passed.h"
#include "port/netport.h"
#include "port/portqueue.h"

namespace {

constexpr std::size_t kTag = 2, kShortest = 4;
constexpr double kRest = 0.5;  // seconds
constexpr int kRepeats = 10;

// Whose register the frame writes; -1: it writes none. A coil isn't written again: it may close a
// breaker that another one has opened meanwhile.
int RegisterOf(kit::Bytes frame) {
  if (frame.size() < kShortest || (frame[1] != 6 && frame[1] != 16)) return -1;
  return frame[0] << 16 | frame[2] << 8 | frame[3];
}

int DeviceOf(int written) { return written >> 16; }

}  // namespace

void BusyDevices::leaves(const kit::Command& command, bool setPoint) {
  if (command.repeat) return;
  onLine_ = {};
  const int written = RegisterOf(command.frame);
  if (written < 0) return;
  std::vector<BYTE> entry(command.tag.begin(), command.tag.end());
  entry.insert(entry.end(), command.frame.begin(), command.frame.end());
  const auto again = std::ranges::find(refused_, entry, &Write::entry);
  const int repeats = again != refused_.end() ? again->repeats + 1 : 0;
  // What was to be written there before is out of date.
  std::erase_if(refused_, [&](const Write& one) { return one.written == written; });
  if (setPoint) onLine_ = {.entry = std::move(entry), .written = written, .repeats = repeats};
}

void BusyDevices::answered(int commid, double now, bool busy) {
  if (onLine_.entry.empty()) return;
  Write write = std::exchange(onLine_, {});
  const bool again = write.entry == again_;
  if (again) again_.clear();
  if (!busy) {
    registers_.erase(write.written);
    return;
  }
  // It would refuse the others, too, until their repeats are used up.
  if (again)
    for (Write& one : refused_)
      if (DeviceOf(one.written) == DeviceOf(write.written)) one.since = now;
  // Masters repeat their set points, and one that is busy for good would get many more of them.
  Busy& written = registers_[write.written];
  // A repeat is no younger for having waited long for its turn, and makes no newer one older.
  if (!again) {
    if (kit::Passed(now, written.last, kit::kLongestWait)) written.since = now;
    written.last = now;
  }
  if (write.repeats >= kRepeats || kit::Passed(now, written.since, kit::kLongestWait)) return;
  write.since = now;
  write.connection = EndedConnections(commid);
  refused_.push_back(std::move(write));
}

void BusyDevices::repeat(int commid, double now) {
  std::erase_if(refused_, [&](const Write& write) {
    return !kit::IsInCharge(commid) || write.connection != EndedConnections(commid);
  });
  if (refused_.empty() && again_.empty()) return;
  const auto holds = [&](const std::function<bool(kit::Bytes waiting)>& isSuch) {
    return HoldsCmd(commid, kit::kCommand, isSuch);
  };
  // One at a time: whatever is ordered meanwhile would wait behind all of them.
  if (holds([&](kit::Bytes waiting) { return std::ranges::equal(waiting, again_); })) return;
  again_.clear();  // nobody has answered it
  const auto next = std::ranges::find_if(refused_, [&](const Write& write) {
    // It may wait there already, or a newer one.
    return kit::Passed(now, write.since, kRest) && !holds([&](kit::Bytes waiting) {
             return waiting.size() > kTag && RegisterOf(waiting.subspan(kTag)) == write.written;
           });
  });
  if (next == refused_.end()) return;
  next->since = now;
  again_ = next->entry;
  PutPollCmdToBuf(commid, kit::kCommand, 0, again_.data(), static_cast<int>(again_.size()), commid);
}
