#include "driverkit/frame.h"

#include <algorithm>
#include <random>
#include <vector>

#include "base/log.h"
#include "base/xtime.h"
#include "driverkit/checksum.h"
#include "driverkit/format.h"
#include "port/portqueue.h"

namespace kit {

Frame& Frame::seal(Order order) {
  PutNumber(*this, ModbusCRC(all()), 2, order);
  return *this;
}

bool IsSealed(Bytes frame, Order order) {
  return frame.size() > 2 &&
         ModbusCRC(frame.first(frame.size() - 2)) == Unsigned(frame.last(2), order);
}

bool Queue(int commid, Buffer buffer, std::initializer_list<int> tag, Bytes frame, WORD pause) {
  std::vector<BYTE> entry(tag.size() + frame.size());
  std::ranges::copy(frame, std::ranges::copy(tag, entry.begin()).out);
  return PutPollCmdToBuf(commid, buffer, pause, entry.data(), static_cast<int>(entry.size()),
                         commid) != 0;
}

int DeviceCount(int commid, Item item) {
  if (item.number() > kMostDevices)
    ConsolePrint("WARN(%04d): commid_%02d serves the first %d of %d devices.\n", ProcessId(),
                 commid + 1, kMostDevices, item.number());
  return std::clamp(item.number(), 0, kMostDevices);
}

double OfflineTime(Item item, double whenEmpty) {
  const double seconds = item.decimal(whenEmpty);
  return seconds >= 5 ? seconds : 30;
}

DAY_TIME LocalNow() {
  DAY_TIME time{};
  GetLocalTimeEx(&time);
  return time;
}

std::string TimeText(const DAY_TIME& time) {
  return Format("%04d-%02d-%02d %02d:%02d:%02d", time.Year, time.Month, time.Day, time.Hour,
                time.Min, time.Sec);
}

unsigned Random(unsigned below) {
  static std::random_device source;
  return std::uniform_int_distribution<unsigned>(0, below - 1)(source);
}

}  // namespace kit
