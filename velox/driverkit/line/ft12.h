// FT1.2, the link frames of IEC 60870-5 on serial lines. The address has one or two bytes.
//
//     10  control  address  sum  16                  fixed
//     68 L L 68  control  address  ASDU  sum  16     variable
//     E5                                             "yes", or "nothing yet"
//
//     ft12::Receiver receiver{1};
//     receiver.feed(commid, buf, len, [&](const ft12::Frame& frame) { ... });   // good ones only
//     ft12::PutFrame(line, 1, control, address, asdu);
#pragma once

#include "driverkit/line/collector.h"

namespace kit::ft12 {

inline constexpr BYTE kSingle = 0xE5;
inline constexpr std::size_t kLongestFrame = 261;

// The control field. A secondary station has ACD where the primary one has FCB.
inline constexpr BYTE kPrm = 0x40, kFcb = 0x20, kAcd = 0x20, kFcv = 0x10, kFunction = 0x0F;

enum Request : BYTE {
  kReset = 0,
  kUserData = 3,
  kUnconfirmed = 4,
  kResetFcb = 7,
  kLinkStatus = 9,
  kClass1 = 10,
  kClass2 = 11,
};
// How often a poll leaves at least, whatever the port's repeats, before the link is reset. The
// answer may tell a change, which the station drops when the count goes on or begins anew.
inline constexpr int kLeastPolls = 3;

enum Answer : BYTE { kYes = 0, kNo = 1, kData = 8, kNoData = 9, kStatus = 11, kNotBuilt = 15 };

// Looks at a whole frame.
struct Frame {
  Frame(Bytes bytes, int addressBytes);
  int function() const { return control & kFunction; }

  Bytes whole;
  bool single, fixed;
  bool addressed = false;  // long enough to have an address
  BYTE control = 0;
  WORD address = 0;
  Bytes asdu;
};

// A frame without an ASDU is a fixed one. False when it is too long for its length or for `out`.
bool PutFrame(ByteWriter& out, int addressBytes, BYTE control, WORD address, Bytes asdu = {});

// Finds the good frames among a line's bytes, and keeps the port's books.
class Receiver {
 public:
  explicit Receiver(int addressBytes) : addressBytes_(addressBytes) {}

  template <class Use>
  void feed(int commid, const BYTE* buf, int len, Use&& use) {
    collector_.feed(
        buf, len, [&](Bytes held) { return length(commid, held); },
        [&](Bytes frame) {
          if (!check(commid, frame)) return Collector::kBad;
          use(Frame(frame, addressBytes_));
          if (frame.size() > 1) CountGoodFrame(commid, frame);
          return Collector::kGood;
        });
  }
  void reset();                  // forgets a frame that has begun
  bool forgetEnded(int commid);  // see Connection

 private:
  int length(int commid, Bytes held);
  bool check(int commid, Bytes frame);
  void drop(int commid, BYTE byte);
  void trustAgain();

  int addressBytes_;
  Collector collector_{kLongestFrame};
  Connection connection_;
  // E5h has no check, so it doesn't count among noise or in what is left of a bad frame.
  bool inNoise_ = false;
  int badBytesLeft_ = 0;
};

}  // namespace kit::ft12
