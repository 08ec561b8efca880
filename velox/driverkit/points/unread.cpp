#include "driverkit/points/unread.h"

#include "base/time/xtime.h"
#include "point/known.h"

namespace kit {
namespace {

constexpr double kLongest = 60;  // seconds
// Behind the first word of the point's line. A dead device doesn't hide living ones for longer, nor
// does a point that has no value before its first event.
constexpr double kBesideOthers = 20;

bool IsAwaited(int port) {
  const double now = TimeEx2();
  const HEARING hearing = HearingOf(port);
  return now - hearing.since < kLongest &&
         (hearing.firstWord == 0 || now - hearing.firstWord < kBesideOthers);
}

}  // namespace

Source Unread::look(const Source& source) {
  found_ = found_ || (source.exists && !source.valid && IsAwaited(source.port));
  return source;
}

}  // namespace kit
