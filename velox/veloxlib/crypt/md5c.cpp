#include "crypt/md5c.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>

namespace {

constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

const std::array<std::uint32_t, 64>& Sines() {
  static const auto table = [] {
    std::array<std::uint32_t, 64> t{};
    for (int i = 0; i < 64; ++i)
      t[static_cast<std::size_t>(i)] =
          static_cast<std::uint32_t>(std::floor(std::fabs(std::sin(i + 1.0)) * 4294967296.0));
    return t;
  }();
  return table;
}

std::uint32_t MD5Decode(const unsigned char* p) {
  return p[0] | std::uint32_t{p[1]} << 8 | std::uint32_t{p[2]} << 16 | std::uint32_t{p[3]} << 24;
}

void MD5Encode(unsigned char* out, const unsigned int* words, int count) {
  for (int i = 0; i < count * 4; ++i)
    out[i] = static_cast<unsigned char>(words[i / 4] >> (i % 4 * 8));
}

void MD5Transform(unsigned int state[4], const unsigned char block[64]) {
  std::uint32_t a = state[0], b = state[1], c = state[2], d = state[3];
  for (int i = 0; i < 64; ++i) {
    std::uint32_t f = 0;
    int word = 0;
    switch (i / 16) {
      case 0:
        f = (b & c) | (~b & d), word = i;
        break;
      case 1:
        f = (d & b) | (~d & c), word = (5 * i + 1) % 16;
        break;
      case 2:
        f = b ^ c ^ d, word = (3 * i + 5) % 16;
        break;
      default:
        f = c ^ (b | ~d), word = 7 * i % 16;
        break;
    }
    f += a + Sines()[static_cast<std::size_t>(i)] + MD5Decode(block + word * 4);
    a = d;
    d = c;
    c = b;
    b += std::rotl(f, kShifts[i / 16][i % 4]);
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

void MD5Init(MD5_CTX* context) {
  *context = {{0, 0}, {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, {}};
}

void MD5Update(MD5_CTX* context, const void* input, unsigned int inputlen) {
  auto* from = static_cast<const unsigned char*>(input);
  unsigned int held = context->count[0] / 8 % 64;
  const std::uint64_t bits =
      (std::uint64_t{context->count[1]} << 32 | context->count[0]) + std::uint64_t{inputlen} * 8;
  context->count[0] = static_cast<unsigned int>(bits);
  context->count[1] = static_cast<unsigned int>(bits >> 32);
  while (inputlen != 0) {
    const unsigned int n = std::min(inputlen, 64 - held);
    std::memcpy(context->buffer + held, from, n);
    held += n;
    from += n;
    inputlen -= n;
    if (held == 64) {
      MD5Transform(context->state, context->buffer);
      held = 0;
    }
  }
}

void MD5Final(MD5_CTX* context, unsigned char digest[16]) {
  static constexpr unsigned char PADDING[64] = {0x80};
  MD5_CTX last = *context;
  unsigned char length[8];
  MD5Encode(length, last.count, 2);
  const unsigned int held = last.count[0] / 8 % 64;
  MD5Update(&last, PADDING, held < 56 ? 56 - held : 120 - held);
  MD5Update(&last, length, sizeof length);
  MD5Encode(digest, last.state, 4);
}
