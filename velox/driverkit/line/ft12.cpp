/*
 * Builds FT1.2 frames and picks the good ones out of a line's bytes. The collector asks length()
 * how long a frame would be, then check() looks at its end byte and sum. Both hand a refused byte
 * to drop(), which counts it and notes whether an E5h behind it can be believed. A good frame ends
 * that doubt.
 */
#include "driverkit/line/ft12.h"

#include "base/text/text.h"
#include "records/state.h"

namespace kit::ft12 {
namespace {

constexpr BYTE kFixed = 0x10, kVariable = 0x68, kEnd = 0x16;
constexpr int kVariableHead = 4, kTail = 2;

// From the control byte up to the sum. Not for a single E5h, whose size less head and tail would
// wrap below zero.
Bytes Summed(Bytes frame) {
  const std::size_t head = frame[0] == kFixed ? 1 : kVariableHead;
  return frame.subspan(head, frame.size() - head - kTail);
}

BYTE Sum(Bytes bytes) { return CalcAllDataLpc(bytes.data(), static_cast<int>(bytes.size())); }

}  // namespace

Frame::Frame(Bytes bytes, int addressBytes)
    : whole(bytes), single(bytes.size() == 1), fixed(bytes[0] == kFixed) {
  if (single) return;
  ByteReader in(Summed(bytes));
  control = in.u8();
  address = static_cast<WORD>(in.number(addressBytes, false));
  asdu = in.bytes(in.left());
  addressed = in.ok();
}

bool PutFrame(ByteWriter& out, int addressBytes, BYTE control, WORD address, Bytes asdu) {
  // One byte has to hold this: with an address of one byte, the ASDU has at most 253.
  const std::size_t length = 1 + addressBytes + asdu.size();
  if (length > 255) return false;
  if (asdu.empty())
    out.u8(kFixed);
  else
    out.u8(kVariable).u8(static_cast<BYTE>(length)).u8(static_cast<BYTE>(length)).u8(kVariable);
  const std::size_t from = out.size();
  out.u8(control).number(address, addressBytes, false).bytes(asdu);
  return out.u8(Sum({out.data() + from, out.size() - from})).u8(kEnd).ok();
}

void Receiver::reset() {
  collector_.reset();
  trustAgain();
}

bool Receiver::forgetEnded(int commid) {
  if (!connection_.forgetEnded(commid, collector_)) return false;
  trustAgain();
  return true;
}

int Receiver::length(int commid, Bytes held) {
  if (held[0] == kFixed) return 2 + addressBytes_ + kTail;
  if (held[0] == kSingle && !inNoise_ && badBytesLeft_ == 0) return 1;
  if (held[0] == kVariable) {
    if (held.size() < kVariableHead) return Collector::kMore;
    // At most 4 + 255 + 2 = 261 bytes, which is kLongestFrame.
    if (held[1] == held[2] && held[3] == kVariable) return kVariableHead + held[1] + kTail;
  }
  drop(commid, held[0]);
  return Collector::kNoStart;
}

bool Receiver::check(int commid, Bytes frame) {
  const bool ended = frame.back() == kEnd;
  if (frame.size() == 1 || (ended && Sum(Summed(frame)) == frame[frame.size() - kTail])) {
    trustAgain();
    return true;
  }
  if (ended) CountBadFrame(commid, 0);  // its bytes are counted as they are dropped
  // Of a bad frame of 20 bytes, 19 are left after the drop. A shorter bad one found among them
  // must not lower the count.
  badBytesLeft_ = std::max(badBytesLeft_, static_cast<int>(frame.size()));
  drop(commid, frame[0]);
  return false;
}

void Receiver::drop(int commid, BYTE byte) {
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + 1;
  badBytesLeft_ = std::max(badBytesLeft_ - 1, 0);
  // A new frame may start behind 16h or E5h. So in noise a first E5h is dropped, and a second one
  // right behind it is taken.
  inNoise_ = byte != kEnd && byte != kSingle;
}

void Receiver::trustAgain() {
  inNoise_ = false;
  badBytesLeft_ = 0;
}

}  // namespace kit::ft12
