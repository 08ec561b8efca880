/*
 * Measures received frames, takes them apart, and packs new ones for the poll buffers. WholeFrame
 * finds where a frame ends; Frame relies on that layout and reads without checking it again.
 * QueueFrame goes the other way and adds the offset that Frame takes off.
 */
#include "drivers/meters/dlt645/frame.h"

#include <algorithm>

#include "port/portqueue.h"

namespace dlt645 {
namespace {

constexpr std::size_t kSecondStartAt = 7;
constexpr std::size_t kLengthAt = 9;
constexpr std::size_t kAround = 12;  // the bytes of a frame that aren't data

}  // namespace

int WholeFrame(kit::Bytes held) {
  if (held[0] != meters::kStart) return kit::Collector::kNoStart;
  if (held.size() <= kLengthAt) return kit::Collector::kMore;
  // Four data bytes make 4 + 12 = 16. More than 186 would exceed kLongestFrame, so such a start is
  // rejected.
  const std::size_t length = held[kLengthAt] + kAround;
  if (held[kSecondStartAt] != meters::kStart || length > kLongestFrame)
    return kit::Collector::kNoStart;
  return held.size() < length ? kit::Collector::kMore : static_cast<int>(length);
}

Frame::Frame(kit::Bytes whole) {
  ByteReader in(whole);
  in.skip(1);
  for (BYTE& byte : address) byte = in.u8();
  in.skip(1);
  control = in.u8();
  // The cast wraps modulo 256: a received 12h becomes DFh.
  for (const BYTE byte : in.bytes(in.u8())) data_[size_++] = static_cast<BYTE>(byte - kDataOffset);
}

void QueueFrame(int commid, kit::Buffer buffer, WORD wait, const Address& address, BYTE control,
                kit::Bytes data) {
  if (data.size() > kMostDataSent) return;
  BYTE room[kMostDataSent + kAround];
  ByteWriter frame(room);
  frame.u8(meters::kStart).bytes(address).u8(meters::kStart).u8(control);
  frame.u8(static_cast<BYTE>(data.size()));
  for (const BYTE byte : data) frame.u8(static_cast<BYTE>(byte + kDataOffset));
  meters::CloseFrame(frame);
  PutPollCmdToBuf(commid, buffer, wait, room, static_cast<int>(frame.size()), commid);
}

}  // namespace dlt645
