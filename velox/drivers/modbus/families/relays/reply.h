// What the relays' readers share: a reply by the places of its bytes, the way from an event to
// its point, and the walk over analog values.
//
//     const RelayReply reply(port);
//     const int point = FindPoint(relay, reply.byte(7), reply.byte(8));
//     if (point >= 0) ReportEvent(commid, relay, point, reply.byte(6), reply.time(12));
#pragma once

#include <algorithm>

#include "drivers/modbus/master/values.h"

// The makers' manuals count from the address on. What lies beyond the frame reads 0.
class RelayReply {
 public:
  explicit RelayReply(const MODBUSPORTPARAM& port) : frame_(port.reply) {}

  // As on a serial line, with its check sum.
  std::size_t length() const { return frame_.size() + 2; }
  bool holds(std::size_t at, std::size_t count) const { return at + count <= frame_.size(); }
  BYTE function() const { return byte(1); }
  bool isRead() const { return function() == 3 || function() == 4; }

  BYTE byte(std::size_t at) const { return holds(at, 1) ? frame_[at] : BYTE{0}; }
  WORD word(std::size_t at) const { return static_cast<WORD>(byte(at) << 8 | byte(at + 1)); }
  DWORD dword(std::size_t at) const { return DWORD{word(at)} << 16 | word(at + 2); }
  kit::Bytes bytes(std::size_t at, std::size_t count) const {
    return holds(at, count) ? frame_.subspan(at, count) : kit::Bytes{};
  }
  // Year of 2000, month, day, hour and minute between flags, then milliseconds of the minute.
  DAY_TIME time(std::size_t at) const;

 private:
  kit::Bytes frame_;
};

DAY_TIME RelayTime(int year, int month, int day, int hour, int minute, int millisecondsOfMinute);

// Digital points are counted within their relay. The first one that `is` accepts, or -1.
template <class Is>
int FindPoint(const MODBUSDEVDEF& relay, Is&& is) {
  const auto& points = relay.map->points;
  const auto found = std::ranges::find_if(points, is);
  return found != points.end() ? static_cast<int>(found - points.begin()) : -1;
}
int FindPoint(const MODBUSDEVDEF& relay, int fun, int inf);

// What masters know an event by.
struct EVENTNAME {
  BYTE type = 0;
  BYTE fun = 0;
  BYTE inf = 0;
  bool ends = true;  // false: the relay tells only that it has begun
};
EVENTNAME NameOf(const MODBUSDEVDEF& relay, int point);  // as the template has it

void ShowState(int commid, const MODBUSDEVDEF& relay, int point, bool state);
// The event alone, and with the state where the device line wants it.
void StampEvent(int commid, const MODBUSDEVDEF& relay, int point, BYTE status, const DAY_TIME& time,
                EVENTNAME name);
void ReportEvent(int commid, const MODBUSDEVDEF& relay, int point, BYTE status,
                 const DAY_TIME& time, EVENTNAME name);
inline void ReportEvent(int commid, const MODBUSDEVDEF& relay, int point, BYTE status,
                        const DAY_TIME& time) {
  ReportEvent(commid, relay, point, status, time, NameOf(relay, point));
}
void ReportBeginning(int commid, const MODBUSDEVDEF& relay, int point, const DAY_TIME& time,
                     EVENTNAME name);

// Stores the value at the start of `data` in a point of the port. Gives its bytes; 0: they aren't
// all there.
using AnalogReader = std::size_t(int commid, const MODBUSDEVDEF& relay, int point,
                                 const kit::ValueFormat& format, kit::Bytes data);
// Without formats in the template a register is a value, its bytes in the order `plain`.
void ReadAnalogs(int commid, const MODBUSPORTPARAM& port, int device, kit::ByteOrder plain,
                 AnalogReader* read);
// A raw value. That of a single register has a sign if its point has.
void StoreRaw(int commid, int point, DWORD raw, int registers);
