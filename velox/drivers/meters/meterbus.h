// What DL/T 645 and CJ/T 188 share. Both are buses of meters with decimal addresses, whose frames
// begin with 68h and end with a sum and 16h, and both read by a list of numbered commands with
// their periods.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "base/debugtext.h"
#include "driverkit/devices/rounds.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/collector.h"
#include "driverkit/points/brought.h"
#include "drivers/meters/meterport.h"

namespace meters {

inline constexpr BYTE kStart = 0x68;
inline constexpr BYTE kEnd = 0x16;
inline constexpr int kMostMeters = 1024;
inline constexpr int kMostValues = 5;  // of one answer: a total and four tariffs

// Digits behind an optional sign, up to the first other character.
std::int64_t atoint64i(std::string_view text);
// Packed decimal, the lowest digits first. Those that don't fit are dropped.
void LongToBCDAddr(std::int64_t num, BYTE* bcd_save, int len);

// Closes a frame whose sum begins at `from`.
void CloseFrame(ByteWriter& frame, std::size_t from = 0);
bool HasGoodSum(kit::Bytes frame);

// The length of the frame that begins with these bytes once it is all there, or one of
// kit::Collector::Length.
using LengthRule = int (*)(kit::Bytes held);
// The same, but a frame that isn't whole yet is given up for a good one behind its start. It was
// cut, or its length is garbled, and would swallow those that follow.
int FrameLength(kit::Bytes held, LengthRule rule);

// A port's line to its meters, or to the master that reads them.
struct Bus {
  explicit Bus(std::size_t longestFrame) : collector(longestFrame) {}

  // Before anything else is done for the port. False while it is closed.
  bool open(int commid);
  void sends(kit::Bytes frame) { sent.assign(frame.begin(), frame.end()); }

  kit::Collector collector;
  kit::Connection connection;
  kit::Round round;        // of a read that goes to every meter
  std::vector<BYTE> sent;  // the last frame, without what wakes meters up
};

// Hands the good frames among these bytes to `use`, and keeps the port's books. Two-wire converters
// give back what is sent: that is neither an answer nor a request.
template <class Use>
void Receive(int commid, Bus& bus, const BYTE* buf, int len, LengthRule rule, Use&& use) {
  bus.collector.feed(
      buf, len, [rule](kit::Bytes held) { return FrameLength(held, rule); },
      [&](kit::Bytes frame) {
        const int size = static_cast<int>(frame.size());
        WatchDataPutDispBuf(commid, kWatchReceived, frame.data(), size);
        if (!HasGoodSum(frame)) {
          kit::CountBadFrame(commid, size);
          return kit::Collector::kBad;
        }
        if (std::ranges::equal(frame, bus.sent)) return kit::Collector::kGood;
        kit::CountGoodFrame(commid);
        use(frame);
        return kit::Collector::kGood;
      });
}

struct Command {
  DWORD identifier = 0;
  kit::Period period;
  // Where meters share their commands: whose turn it was last, who had another's, and how many more
  // it goes to at once.
  int lastMeter = 0, standIn = 0, atOnce = 0;

  bool due() const { return period.due(); }
  // Nothing is known any more: so many meters are asked at once, one after the other.
  void fallDue(int meters = 1) {
    period.passed = period.ticks;
    atOnce = meters - 1;
  }
  void leaves() {
    period.restart();
    if (atOnce > 0) fallDue(atOnce);
  }
  // Seconds for which a meter may refuse it before its values count as old: three reads.
  double patience() const { return std::max(30.0, 2.5 * kit::kTick * period.ticks); }
  void asks(int commid, int meter, double now) const {
    kit::BroughtBy(commid, meter).asked(commid, static_cast<int>(identifier), now, patience());
  }
};
using Commands = std::vector<Command>;

// Pairs of a code, which is a row of `table` from 1, and a period in units of so many
// milliseconds. The line has one pair even when there is no command.
void ReadCommands(int commid, Settings& items, std::span<const DWORD> table, double unit,
                  Commands& commands);

// The identifiers that bring one kind of points, and where those lie among a meter's.
class ValueList {
 public:
  struct Entry {
    DWORD identifier;
    int index;
    int first;  // the points of the entries before it
    int points;
  };

  void add(DWORD identifier, int points);
  const Entry* find(DWORD identifier) const;
  const Entry* last() const { return entries_.empty() ? nullptr : &entries_.back(); }
  int points() const { return points_; }

 private:
  std::vector<Entry> entries_;
  int points_ = 0;
};

}  // namespace meters
