// The tables count bits as FIPS 46-3 does: from 1, at the most significant end.
#include "crypt/des.h"

#include <algorithm>
#include <cstdint>

namespace {

using Bits = std::uint64_t;
using SubKeys = std::array<Bits, 16>;

// clang-format off
constexpr BYTE IP_Table[64] = {
    58, 50, 42, 34, 26, 18, 10, 2, 60, 52, 44, 36, 28, 20, 12, 4,
    62, 54, 46, 38, 30, 22, 14, 6, 64, 56, 48, 40, 32, 24, 16, 8,
    57, 49, 41, 33, 25, 17,  9, 1, 59, 51, 43, 35, 27, 19, 11, 3,
    61, 53, 45, 37, 29, 21, 13, 5, 63, 55, 47, 39, 31, 23, 15, 7};
// Undoes IP_Table: that one brings bit 58 to place 1, and the 58th entry here takes it from place
// 1 back to 58.
constexpr BYTE IP_1_Table[64] = {
    40, 8, 48, 16, 56, 24, 64, 32, 39, 7, 47, 15, 55, 23, 63, 31,
    38, 6, 46, 14, 54, 22, 62, 30, 37, 5, 45, 13, 53, 21, 61, 29,
    36, 4, 44, 12, 52, 20, 60, 28, 35, 3, 43, 11, 51, 19, 59, 27,
    34, 2, 42, 10, 50, 18, 58, 26, 33, 1, 41,  9, 49, 17, 57, 25};
// Makes 48 bits of 32: each six are four bits with a neighbour on either side, and the ends wrap
// around.
constexpr BYTE E_Table[48] = {
    32,  1,  2,  3,  4,  5,  4,  5,  6,  7,  8,  9,  8,  9, 10, 11, 12, 13, 12, 13, 14, 15, 16, 17,
    16, 17, 18, 19, 20, 21, 20, 21, 22, 23, 24, 25, 24, 25, 26, 27, 28, 29, 28, 29, 30, 31, 32,  1};
constexpr BYTE P_Table[32] = {
    16, 7, 20, 21, 29, 12, 28, 17,  1, 15, 23, 26,  5, 18, 31, 10,
     2, 8, 24, 14, 32, 27,  3,  9, 19, 13, 30,  6, 22, 11,  4, 25};
// The multiples of 8 aren't here. As Char8ToBit64 takes the low bit first, they are the top bits
// of the key bytes, so keys that differ only there work alike.
constexpr BYTE PC_1[56] = {
    57, 49, 41, 33, 25, 17,  9,  1, 58, 50, 42, 34, 26, 18,
    10,  2, 59, 51, 43, 35, 27, 19, 11,  3, 60, 52, 44, 36,
    63, 55, 47, 39, 31, 23, 15,  7, 62, 54, 46, 38, 30, 22,
    14,  6, 61, 53, 45, 37, 29, 21, 13,  5, 28, 20, 12,  4};
// Position 47 stands at entries 29 and 36, so these two bits are equal in each sub-key, and
// position 48 isn't used.
constexpr BYTE PC_2[48] = {
    14, 17, 11, 24,  1,  5,  3, 28, 15,  6, 21, 10,
    23, 19, 12,  4, 26,  8, 16,  7, 27, 20, 13,  2,
    41, 52, 31, 37, 47, 55, 30, 40, 51, 45, 33, 47,  // the standard has 48
    44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
// The turns add up to 28, a full circle for each half.
constexpr BYTE MOVE_TIMES[16] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};
// A row is one number, a column one of its digits.
constexpr Bits S[8][4] = {
    {0xE4D12FB83A6C5907, 0x0F74E2D1A6CB9538, 0x41E8D62BFC973A50, 0xFC8249175B3EA06D},
    {0xF18E6B34972DC05A, 0x3D47F28EC01A69B5, 0x0E7BA4D158C6932F, 0xD8A13F42B67C05E9},
    {0xA09E63F51DC7B428, 0xD709346A285ECBF1, 0xD6498F30B12C5AE7, 0x1AD069874FE3B52C},
    {0x7DE3069A1285BC4F, 0xD8B56F03472C1AE9, 0xA690CB7DF13E5284, 0x3F06A1D8945BC72E},
    {0x2C417AB6853FD0E9, 0xEB2C47D150FA3986, 0x421BAD78F9C5630E, 0xB8C71E2D6F09A453},
    {0xC1AF92680D34E75B, 0xAF427C9561DE0B38, 0x9EF528C3704A1DB6, 0x432C95FABE17608D},
    {0x4B2EF08D3C975A61, 0xD0B7491AE35C2F86, 0x14BDC37EAF680592, 0x6BD814A7950FE23C},
    {0xD2846FB1A93E50C7, 0x1FD8A374C56B0E92, 0x7B419CE206ADF358, 0x21E74A8DFC90356B}};
// clang-format on

Bits Permuted(Bits from, int width, std::span<const BYTE> table) {
  // Entry n names the source of bit n, so the table's length is the width of the result. `width`
  // has to be that of `from`: with 32, position 1 is reached by shifting 31.
  Bits to = 0;
  for (const BYTE position : table) to = to << 1 | (from >> (width - position) & 1);
  return to;
}

// The low bit of the first byte ends up on top: 0x01 and seven zero bytes give 0x8000000000000000.
Bits Char8ToBit64(const BYTE* bytes) {
  Bits bits = 0;
  for (int i = 0; i < 64; ++i) bits = bits << 1 | (bytes[i / 8] >> (i % 8) & 1);
  return bits;
}

void Bit64ToChar8(Bits bits, BYTE* bytes) {
  // The loop only ors bits in, so what the bytes held before has to go first.
  std::fill_n(bytes, 8, 0);
  for (int i = 0; i < 64; ++i) bytes[i / 8] |= static_cast<BYTE>((bits >> (63 - i) & 1) << (i % 8));
}

SubKeys DES_MakeSubKeys(const DES_KEY& key) {
  constexpr Bits kHalf = 0xFFFFFFF;
  const Bits both = Permuted(Char8ToBit64(key.data()), 64, PC_1);
  Bits halves[] = {both >> 28, both & kHalf};
  SubKeys subKeys;
  for (std::size_t round = 0; round < subKeys.size(); ++round) {
    const int by = MOVE_TIMES[round];
    // A turn within 28 bits: what leaves at the top comes in at the bottom, and the mask drops the
    // surplus.
    for (Bits& half : halves) half = (half << by | half >> (28 - by)) & kHalf;
    subKeys[round] = Permuted(halves[0] << 28 | halves[1], 56, PC_2);
  }
  return subKeys;
}

Bits DES_SBOX(Bits in) {
  Bits out = 0;
  for (int box = 0; box < 8; ++box) {
    const Bits six = in >> (42 - 6 * box) & 63;
    // The outer two bits pick the row, the inner four the column: 27, or 011011, is row 1 and
    // column 13, and in the first box that digit is 5.
    const Bits row = (six >> 4 & 2) | (six & 1), column = six >> 1 & 15;
    out = out << 4 | (S[box][row] >> (60 - 4 * column) & 15);
  }
  return out;
}

// Works in place and on whole blocks. Another length would run past the end of the data, so both
// callers round it first.
void RunBlocks(std::vector<BYTE>& data, const SubKeys& subKeys) {
  for (std::size_t at = 0; at < data.size(); at += 8) {
    const Bits block = Permuted(Char8ToBit64(&data[at]), 64, IP_Table);
    Bits left = block >> 32, right = block & 0xFFFFFFFF;
    for (const Bits subKey : subKeys) {
      left ^= Permuted(DES_SBOX(Permuted(right, 32, E_Table) ^ subKey), 32, P_Table);
      std::swap(left, right);
    }
    // Putting `right` on top undoes the swap of the last round. That is what lets the same code
    // decrypt when the sub-keys come in reverse.
    Bit64ToChar8(Permuted(right << 32 | left, 64, IP_1_Table), &data[at]);
  }
}

}  // namespace

std::vector<BYTE> DES_Encrypt(std::span<const BYTE> source, const DES_KEY& key) {
  std::vector<BYTE> data(source.begin(), source.end());
  // 9 bytes become 16, while 8 stay 8 and none stay none.
  data.resize((data.size() + 7) / 8 * 8);
  RunBlocks(data, DES_MakeSubKeys(key));
  return data;
}

std::vector<BYTE> DES_Decrypt(std::span<const BYTE> source, const DES_KEY& key) {
  std::vector<BYTE> data(source.begin(), source.end());
  data.resize(data.size() / 8 * 8);
  // The look at the padding below needs at least one block.
  if (data.empty()) return data;
  SubKeys subKeys = DES_MakeSubKeys(key);
  std::ranges::reverse(subKeys);
  RunBlocks(data, subKeys);
  // Stops at 6 zeros, so the search stays within the last block. An ending of 00 00 03 after some
  // other byte counts 2 zeros and loses 3 bytes; where the last byte doesn't match the count,
  // nothing is cut.
  std::size_t zeros = 0;
  while (zeros < 6 && data[data.size() - 2 - zeros] == 0) ++zeros;
  if (data.back() == zeros + 1) data.resize(data.size() - zeros - 1);
  return data;
}
