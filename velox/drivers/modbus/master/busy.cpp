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

bool IsWrite(kit::Bytes frame) {
  return frame.size() >= kShortest && (frame[1] == 5 || frame[1] == 6 || frame[1] == 16);
}

// Coils have numbers of their own.
bool WriteTheSame(kit::Bytes a, kit::Bytes b) {
  return IsWrite(a) && IsWrite(b) && a[0] == b[0] && (a[1] == 5) == (b[1] == 5) && a[2] == b[2] &&
         a[3] == b[3];
}

}  // namespace

void BusyDevices::leaves(const kit::Command& command, bool setPoint) {
  if (command.repeat) return;
  onLine_ = {};
  if (!IsWrite(command.frame)) return;
  std::vector<BYTE> entry(command.tag.begin(), command.tag.end());
  entry.insert(entry.end(), command.frame.begin(), command.frame.end());
  const auto again = std::ranges::find(refused_, entry, &Write::entry);
  const int repeats = again != refused_.end() ? again->repeats + 1 : 0;
  // What was to be written there before is out of date.
  std::erase_if(refused_, [&](const Write& one) {
    return WriteTheSame(kit::Bytes(one.entry).subspan(kTag), command.frame);
  });
  if (setPoint) onLine_ = {.entry = std::move(entry), .repeats = repeats};
}

void BusyDevices::answered(int commid, double now, bool busy) {
  if (onLine_.entry.empty()) return;
  Write write = std::exchange(onLine_, {});
  const BYTE address = write.entry[kTag];
  if (!busy) {
    devices_.erase(address);
    return;
  }
  // Masters repeat their set points, and one that is busy for good would get many more of them.
  Busy& device = devices_[address];
  if (kit::Passed(now, device.last, kit::kLongestWait)) device.since = now;
  device.last = now;
  if (write.repeats >= kRepeats || kit::Passed(now, device.since, kit::kLongestWait)) return;
  write.since = now;
  write.connection = EndedConnections(commid);
  refused_.push_back(std::move(write));
}

void BusyDevices::repeat(int commid, double now) {
  std::erase_if(refused_, [&](const Write& write) {
    return !kit::IsInCharge(commid) || write.connection != EndedConnections(commid);
  });
  for (Write& write : refused_) {
    if (!kit::Passed(now, write.since, kRest)) continue;
    write.since = now;
    const kit::Bytes frame = kit::Bytes(write.entry).subspan(kTag);
    // It waits there already, or a newer one does.
    if (HoldsCmd(commid, kit::kCommand, [&](kit::Bytes waiting) {
          return waiting.size() > kTag && WriteTheSame(waiting.subspan(kTag), frame);
        }))
      continue;
    PutPollCmdToBuf(commid, kit::kCommand, 0, write.entry.data(),
                    static_cast<int>(write.entry.size()), commid);
  }
}
