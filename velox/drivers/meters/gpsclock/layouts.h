// A clock's message as a row of a table, which serves for reading and for writing it.
//
// A message is its head, its body, and zero bytes up to its length. Each character of the body
// stands for a byte, and a run of one letter for a field:
//
//     Y year   y year without century   M month   D day   h hour   m minute   s second
//     f milliseconds   c hundredths   n the upper half of the nanoseconds
//     X year, u milliseconds: written, but not read      q '0' while the clock is synchronised
//     _ zero   @ the port's head character   ! ~ checks that are written, but not read
//
// Any other character is written as it stands. Nothing but fields is read, and what a message
// doesn't say of date and time is taken from the gateway's clock. A time without a date is that of
// the nearest day.
#pragma once

#include <span>
#include <string_view>

#include "base/time/daytime.h"
#include "driverkit/line/values.h"

namespace gpsclock {

inline constexpr std::size_t kLongestFrame = 300;

enum class Coding : BYTE { kText, kBcd, kBinary };

enum Trait : unsigned {
  // How it is found.
  kNotHeard = 1 << 0,   // only written
  kLooseHead = 1 << 1,  // other bytes may stand between those of the head
  kSkipsLf = 1 << 2,    // line feeds may stand behind the head
  kSentence = 1 << 3,   // a line feed may end it early
  kEndsCrLf = 1 << 4,
  // What is done with it.
  kAnswered = 1 << 5,      // with "B\n"
  kHeadNotShown = 1 << 6,  // to whoever watches the port
  kOnTheMinute = 1 << 7,   // used only at second 0
  kWholeSecond = 1 << 8,   // its milliseconds are 0; those of others that name none are 500
  kUtc = 1 << 9,           // when it is read. It is written in local time like all others
  kSignalLost = 1 << 10,   // says so
  kOnlyShown = 1 << 11,    // sets no clock
  kDropped = 1 << 12,      // isn't even shown
  kWrongHead = 1 << 13,    // '?' is what any head of the type has at that place
};

// Which of a type's messages a forwarding port writes: the one of its head character, or these.
enum Choice : int { kNever = -1, kAlways = -2, kByLength = -3 };

struct Layout {
  int type;
  std::string_view head;
  std::string_view body;
  std::size_t length;  // with the head
  Coding coding;
  int written;  // a head character or a Choice
  unsigned traits = 0;
  struct {  // a byte behind the head that tells it from the next row
    BYTE at, mask, value;
  } mark{};
  struct {  // the XOR of the bytes from `from` on stands at `at`: in a text, as two hex digits
    BYTE from, at;
  } check{};

  bool is(unsigned trait) const { return (traits & trait) != 0; }
  bool says(char field) const { return body.find(field) != std::string_view::npos; }
};

// In the order in which they are tried. Empty for a type that doesn't exist.
std::span<const Layout> LayoutsOf(int type);
// What devices send back to the clocks that expect an answer.
extern const Layout kAnswer;

// messages.cpp

// A message at the start of the received bytes.
struct Found {
  const Layout* layout = nullptr;
  std::size_t bodyAt = 0;
  int length = 0;  // on the line, or one of kit::Collector::Length
};
Found Find(std::span<const Layout> layouts, kit::Bytes held);

inline int SecondOfDay(const DAY_TIME& time) { return (time.Hour * 60 + time.Min) * 60 + time.Sec; }

struct Reading {
  DAY_TIME time;
  bool possible = true;  // digits are digits, and the calendar has this time
  bool synchronised = true;
};
Reading Read(const Layout& layout, kit::Bytes body, const DAY_TIME& local);
bool HasGoodCheck(const Layout& layout, kit::Bytes message);

// `headCharacter` and `length` are the port's items.
void Write(ByteWriter& out, const Layout& layout, const DAY_TIME& time, BYTE headCharacter,
           int length);

}  // namespace gpsclock
