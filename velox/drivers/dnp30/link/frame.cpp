/*
 * Checks, takes apart and builds the frames of the link layer. What comes in must pass SoundFrame
 * before UnPacked sees it, since UnPacked looks at neither the sums nor the length byte. Packed
 * goes the other way. Both directions take their sums from CheckCRC16, so a change there alters
 * what is sent as well as what is accepted.
 */
#include "drivers/dnp30/link/frame.h"

#include <algorithm>

namespace dnp3 {
namespace {

constexpr int kBlock = 16;
constexpr int kShortest = 5;  // the length byte counts from the control byte on, without sums

constexpr std::array<WORD, 256> kCrcTable = [] {
  std::array<WORD, 256> table{};
  for (unsigned i = 0; i < table.size(); ++i) {
    unsigned crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ ((crc & 1) != 0 ? 0xA6BC : 0);
    table[i] = static_cast<WORD>(crc);
  }
  return table;
}();

// The bytes, followed by their check sum.
bool IsSound(kit::Bytes block) {
  // The block must hold at least the two bytes of its sum, low byte first, or this size wraps
  // around.
  const std::size_t size = block.size() - 2;
  return CheckCRC16(block.first(size)) == (block[size] | block[size + 1] << 8);
}

void PutBlock(ByteWriter& out, kit::Bytes block) { out.bytes(block).u16le(CheckCRC16(block)); }

}  // namespace

WORD CheckCRC16(kit::Bytes bytes) {
  WORD crc = 0;
  for (const BYTE byte : bytes) crc = static_cast<WORD>(crc >> 8 ^ kCrcTable[(crc ^ byte) & 0xFF]);
  return static_cast<WORD>(~crc);
}

int SoundFrame(kit::Bytes bytes) {
  const std::size_t size = bytes.size();
  if (size >= 1 && bytes[0] != kStart1) return -1;
  if (size >= 2 && bytes[1] != kStart2) return -1;
  if (size >= 3 && bytes[2] < kShortest) return -1;
  if (size < kHeaderBytes) return 0;
  if (!IsSound(bytes.first(kHeaderBytes))) return -1;
  std::size_t at = kHeaderBytes;
  // A length byte of 25 leaves 20 bytes of user data: blocks of 18 and 6 bytes with their sums, 34
  // bytes for the whole frame.
  for (int left = bytes[2] - kShortest; left > 0; left -= kBlock) {
    const std::size_t block = std::min(left, kBlock) + 2;
    if (size - at < block) return 0;
    if (!IsSound(bytes.subspan(at, block))) return -1;
    at += block;
  }
  return static_cast<int>(at);
}

Frame UnPacked(kit::Bytes frame, std::array<BYTE, kMostUserData>& room) {
  ByteReader in(frame);
  in.skip(3);
  Frame result{.control = in.u8(), .destination = in.u16le(), .source = in.u16le()};
  in.skip(2);
  ByteWriter data(room);
  // 24 bytes behind the header give 16 and then 4 of user data, and the sums are skipped. The
  // result points into room, which must outlive it.
  while (in.left() > 2) {
    data.bytes(in.bytes(std::min<std::size_t>(in.left() - 2, kBlock)));
    in.skip(2);
  }
  result.data = {data.data(), data.size()};
  return result;
}

void Packed(ByteWriter& out, const Frame& frame) {
  if (frame.data.size() > kMostUserData) return;
  BYTE header[kHeaderBytes - 2];
  ByteWriter(header, sizeof header)
      .u8(kStart1)
      .u8(kStart2)
      .u8(static_cast<BYTE>(kShortest + frame.data.size()))
      .u8(frame.control)
      .u16le(frame.destination)
      .u16le(frame.source);
  PutBlock(out, header);
  for (kit::Bytes left = frame.data; !left.empty();) {
    const kit::Bytes block = left.first(std::min<std::size_t>(left.size(), kBlock));
    PutBlock(out, block);
    left = left.subspan(block.size());
  }
}

}  // namespace dnp3
