// Time-stamped events of digital points, in the two layouts that most devices share.
#include "driverkit/points/events.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/modbus/master/eventrecords.h"
#include "drivers/modbus/master/values.h"
#include "point/pointimage.h"

namespace {

// One byte each for point and state, four for the seconds, two for the milliseconds.
constexpr std::size_t kSoeRecord = 8;
// Three words of two bytes, then eight bytes of milliseconds.
constexpr std::size_t kProtectionRecord = 14;
constexpr double kDaySeconds = 86400;

// Kept for each device by request, because replies to different requests hold different records
// and must not be compared.
struct LASTREPLIES {
  std::map<int, std::vector<BYTE>> of;  // each request
};

// 2000 is a leap year, 2100 is not.
bool IsLeap(int year) { return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0; }

}  // namespace

EVENTRECORDS::EVENTRECORDS(int commid, const MODBUSPORTPARAM& port, int device, std::size_t size)
    : commid_(commid), device_(port.devices[device]), size_(size), left_(ReplyData(port)) {
  auto& last = kit::OfPair<LASTREPLIES>(commid, device).of[port.pending.request()];
  // Takes the reply before this one and leaves the present one in its place. So make one object
  // for each reply: a second one would find all of its records known.
  known_ = std::exchange(last, {left_.begin(), left_.end()});
}

bool EVENTRECORDS::next(kit::Bytes& record) {
  // Bytes that don't fill a record are ignored. The states of lost points are written only here,
  // so the caller has to loop until this returns false.
  if (left_.size() < size_) {
    for (const auto& [point, state] : lost_) kit::WriteState(commid_, point, state ? 1 : 0);
    return false;
  }
  record = left_.first(size_);
  left_ = left_.subspan(size_);
  std::size_t at = 0;
  // Goes in steps of whole records, so a match can't begin in the middle of one.
  while (at + size_ <= known_.size() &&
         !std::ranges::equal(record, kit::Bytes(known_).subspan(at, size_)))
    at += size_;
  news_ = at + size_ > known_.size();
  // Without a clock the next one may look the same.
  if (!news_) known_.erase(known_.begin() + at, known_.begin() + at + size_);
  return true;
}

// Speaks of the record that `next` gave last, so it is asked before the next one is fetched.
bool EVENTRECORDS::told(int point, bool state) {
  // A new event tells the point's state itself; an older state written at the end would overwrite
  // it.
  if (news_)
    lost_.erase(point);
  else if (device_.m_bSoeEqualChangeDi && device_.di.has(point) &&
           !kit::IsValid(commid_, PNT_DI, point))
    lost_[point] = state;
  return !news_;
}

void KeepEvent(int commid, const MODBUSDEVDEF& device, int point, bool state,
               const DAY_TIME& time) {
  SOE_DEF event{
      .iPntNo = point, .bStatus = state ? BYTE{1} : BYTE{0}, .bState = 1, .SoeTime = time};
  // The event goes into the ring in any case; the point's state follows it only where the device
  // is set up so.
  SetPntMsg(commid, point, &event, PNT_DI, PNT_SOE_RING);
  if (device.m_bSoeEqualChangeDi) kit::WriteState(commid, point, state ? 1 : 0);
}

// Each record: the point's number in the device from 1, its state, seconds since 1970 and
// milliseconds.
void ModbussifangSOEDataProcess(int commid, MODBUSPORTPARAM& port, int i) {
  const MODBUSDEVDEF& device = port.devices[i];
  EVENTRECORDS records(commid, port, i, kSoeRecord);
  for (kit::Bytes bytes; records.next(bytes);) {
    ByteReader record(bytes);
    const int point = device.di.at(record.u8() - 1);
    const bool state = record.u8() != 0;
    const std::time_t seconds = record.u32be();
    DAY_TIME time{};
    // The remainder keeps the milliseconds below 1000, whatever the device sends.
    LocalTimeOf(seconds, record.u16be() % 1000, &time);
    if (!device.di.has(point) || records.told(point, state)) continue;
    kit::WriteEvent(commid, point, state ? 1 : 0, time, kit::kWhenAsked);
    KeepEvent(commid, device, point, state, time);
  }
}

// Each record: a number that isn't used, the event's code, its state in bit 0, and
// milliseconds since 2000. The template's points name the codes.
void ModbusF650PEDataProcess(int commid, MODBUSPORTPARAM& port, int i) {
  // Nothing is known by its time here; only the comparison with the last reply holds events back.
  TakeProtectionEvents(commid, port, i, [](const DAY_TIME&) { return false; });
}

void TakeProtectionEvents(int commid, MODBUSPORTPARAM& port, int i,
                          const std::function<bool(const DAY_TIME&)>& isKnown) {
  const MODBUSDEVDEF& device = port.devices[i];
  const auto& points = device.map->points;
  EVENTRECORDS records(commid, port, i, kProtectionRecord);
  for (kit::Bytes bytes; records.next(bytes);) {
    ByteReader record(bytes);
    record.skip(2);
    const WORD code = record.u16be();
    const bool state = (record.u16be() & 1) != 0;
    const std::uint64_t milliseconds = record.u64be();
    // A record without a time reports nothing.
    if (milliseconds == 0) continue;
    for (std::size_t entry = 0; entry < points.size(); ++entry) {
      // The first template point with this code and an m_u8Inf of 1 decides, and its place in the
      // list is the digital point's number from 0.
      if (points[entry].m_u8Fun != code || points[entry].m_u8Inf != 1) continue;
      const int point = device.di.at(static_cast<int>(entry));
      if (!device.di.has(point) || records.told(point, state)) break;
      DAY_TIME time{};
      // 86401005 milliseconds split into 86401 seconds and 5 milliseconds, which is 2 January
      // 2000, 00:00:01.005.
      const std::uint64_t seconds = milliseconds / 1000;
      Seconds2DateTime(static_cast<double>(seconds), &time);
      time.mSec = static_cast<WORD>(milliseconds % 1000);
      // The caller has this event already, so it isn't reported again, but its state may still be
      // taken over.
      if (isKnown(time)) {
        if (device.m_bSoeEqualChangeDi) kit::WriteState(commid, point, state ? 1 : 0);
        break;
      }
      kit::WriteEvent(commid, point, state ? 1 : 0, time, kit::kWhenAsked);
      KeepEvent(commid, device, point, state, time);
      break;
    }
  }
}

void Seconds2DateTime(double secs, DAY_TIME* strTime) {
  constexpr double kLastDay = 65535 * 366.0;  // the year has 16 bits
  int days = SaturatedTo<int>(std::fmin(std::floor(secs / kDaySeconds), kLastDay));
  const int rest = SaturatedTo<int>(secs - days * kDaySeconds);
  int year = 2000;
  // Takes off whole years until `days` is the day within the year, from 0. Day 366 is past the 366
  // days of 2000 and becomes day 0 of 2001.
  for (int length; days >= (length = IsLeap(year) ? 366 : 365); ++year) days -= length;
  int month = 1;
  for (;; ++month) {
    static constexpr BYTE kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    // Day 59 of 2000 leaves 28 after January; that is less than February's 29, so it is 29
    // February.
    const int length = kDays[month - 1] + (month == 2 && IsLeap(year) ? 1 : 0);
    if (days < length) break;
    days -= length;
  }
  // Weekday and milliseconds aren't written, so the caller clears or sets them.
  strTime->Year = static_cast<WORD>(year);
  strTime->Month = static_cast<BYTE>(month);
  strTime->Day = static_cast<BYTE>(days + 1);
  strTime->Hour = static_cast<BYTE>(rest / 3600);
  strTime->Min = static_cast<BYTE>(rest % 3600 / 60);
  strTime->Sec = static_cast<BYTE>(rest % 60);
}
