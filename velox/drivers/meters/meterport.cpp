/*
 * Answers whether a port sets its devices' clocks, shifts calendar times by minutes, and walks a
 * port's configuration line. The walk's state is its position and `over_`: once a number comes up
 * empty, later reads through Settings give empty items. Callers must therefore read the fields in
 * the order of the line.
 */
#include "drivers/meters/meterport.h"

#include <algorithm>

#include "base/log.h"

namespace meters {

bool GivesTime(int commid) {
  const BYTE mode = SioParam[commid].m_psVelox->CheckTime;
  return !Forwards(commid) && (mode == 2 || mode == 3);
}

std::chrono::year_month_day DateOf(const DAY_TIME& time) {
  return std::chrono::year{time.Year} / time.Month / time.Day;
}

DAY_TIME Shifted(DAY_TIME time, std::chrono::minutes by) {
  using namespace std::chrono;
  const auto moment = sys_days{DateOf(time)} + hours{time.Hour} + minutes{time.Min} + by;
  // Rounds towards the past, so shifts back work too: 00:10 less 20 minutes becomes 23:50 of the
  // day before.
  const sys_days midnight = floor<days>(moment);
  const year_month_day date{midnight};
  time.Year = static_cast<WORD>(int{date.year()});
  time.Month = static_cast<BYTE>(unsigned{date.month()});
  time.Day = time.MonthDay = static_cast<BYTE>(unsigned{date.day()});
  time.Hour = static_cast<BYTE>((moment - midnight).count() / 60);
  time.Min = static_cast<BYTE>((moment - midnight).count() % 60);
  return time;
}

kit::Item Settings::number() {
  const kit::Item item = text();
  if (!item.empty()) return item;
  // Looks ahead in a copy, so the log message doesn't use up items.
  for (kit::Items behind = items_; !over_ && behind.more();)
    if (!behind.next().empty()) {
      VLOG("port %d: its line ends at an empty number, and more follows: write 0 there\n",
           commid_ + 1);
      break;
    }
  close();
  return {};
}

kit::StatusPoints Settings::statusPoints() {
  const auto fromOne = [this] { return std::clamp(number().number(), 0, 0x10000) - 1; };
  // Braces evaluate from left to right, which keeps the two numbers in the line's order; 1 becomes
  // 0, and 0 becomes -1.
  return {fromOne(), fromOne()};
}

bool IsWithin(int commid, const char* what, int number, int most) {
  if (number <= most) return true;
  VLOG("port %d: %s %d is refused, the highest is %d\n", commid + 1, what, number, most);
  return false;
}

}  // namespace meters
