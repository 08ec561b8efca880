// Time-stamped events of digital points, on their way into the image: behind it hang the queues of
// all masters, the hosts and their logs.
//
//     kit::WriteEvent(commid, point, on, time, kit::kByItself);
//     kit::WriteEvent(commid, point, on, {time, dated}, kit::kWhenAsked);
//
// The second line is for devices that are asked, and whose times may have no date. They may tell an
// event again each time: what a read brings with the state and the time of day of the point's last
// event is that event, on the next day too.
//
// An event leaves its point's state alone, and makes it valid when it is the event's own:
// kit::WriteState behind it, where the device doesn't report that apart.
#pragma once

#include "base/time/daytime.h"
#include "base/types.h"

namespace kit {

enum Told : BYTE { kByItself, kWhenAsked };

struct EventTime {
  EventTime(const DAY_TIME& moment, bool hasDate = true) : time(moment), dated(hasDate) {}

  DAY_TIME time;
  bool dated;  // by the device itself
};

// What a device tells when asked, and without a date, others may have heard days ago: behind a
// start nobody knows its last event (`known`), nor what the twin has told until this unit took
// over. Only what is less than 10 minutes old is news then. WriteEvent asks for itself.
bool MayBeOld(int commid, const DAY_TIME& time, bool known);

// What some devices tell beside state and time.
struct EventDetails {
  BYTE type = 1;  // 2: with relative time and fault number
  BYTE fun = 0;   // what relays call it
  BYTE inf = 0;
  WORD relativeTime = 0;  // ms since the fault began
  WORD faultNo = 0;
  bool valid = true;
  bool ends = true;  // the device tells the end, too: point/known.h says what becomes of others
  // Also into the point's own ring, which the IEC 61850 server and some clouds read. There an event
  // counts only as a change of state.
  bool ring = false;
};

// `status` as the device tells it, 0 to 3. False when the point doesn't exist, or the event
// is no news.
bool WriteEvent(int commid, int point, BYTE status, const EventTime& time, Told told,
                const EventDetails& details = {});

}  // namespace kit
