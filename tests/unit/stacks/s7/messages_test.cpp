#include "stacks/s7/messages.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

namespace s7 {
namespace {

Buffer Hex(const std::string& text) {
  Buffer bytes;
  std::istringstream in(text);
  for (unsigned byte = 0; in >> std::hex >> byte;) bytes.push_back(byte);
  return bytes;
}

// Gives kBadAnswer for what is no answer at all, too.
int Take(const Buffer& message, std::span<TS7DataItem> items) {
  const auto answer = Answer::Read(message);
  return answer ? TakeRead(*answer, items) : kBadAnswer;
}

TEST(S7Messages, Requests) {
  std::uint8_t data[] = {1, 0x2C};
  const TS7DataItem items[] = {{S7AreaDB, S7WLBit, 0, 5, 83, 1, data},
                               {S7AreaMK, S7WLByte, 0, 9, 256, 2, data},
                               {S7AreaCT, S7WLByte, 0, 0, 3, 2, data}};
  const std::string addresses =
      " 03 12 0A 10 01 00 01 00 05 84 00 00 53 12 0A 10 02 00 02 00 00 83 00 08 00"
      " 12 0A 10 1C 00 01 00 00 1C 00 00 03";
  EXPECT_EQ(ReadRequest(7, items), Hex("32 01 00 00 00 07 00 26 00 00 04" + addresses));
  EXPECT_EQ(WriteRequest(7, items), Hex("32 01 00 00 00 07 00 26 00 12 05" + addresses +
                                        " 00 03 00 01 01 00 00 04 00 10 01 2C 00 09 00 02 01 2C"));
  const std::tm sunday{59, 30, 23, 31, 11, 123, 0};
  EXPECT_EQ(ClockRequest(1, sunday), Hex("32 07 00 00 00 01 00 08 00 0E 00 01 12 04 11 47 02 00"
                                         " FF 09 00 0A 00 19 23 12 31 23 30 59 00 01"));
}

TEST(S7Messages, NoLengthOfAnAnswerIsBelieved) {
  const struct {
    const char* behindReference;
    int result, itemResult;
  } cases[] = {
      {"00 02 00 06 00 00 04 01 FF 04 00 10 AB CD", kOk, kOk},
      {"00 02 00 06 00 00 04 01 FF 09 00 02 AB CD", kOk, kOk},
      {"00 02 00 04 00 00 04 01 05 00 00 04", kOk, kItemRefused + 5},
      {"00 02 00 05 00 00 04 01 FF 04 00 10 AB", kBadAnswer},        // less than it claims
      {"00 02 00 05 00 00 04 01 FF 04 00 08 AB", kBadAnswer},        // less than was asked for
      {"00 02 00 07 00 00 04 01 FF 04 00 18 AB CD EF", kBadAnswer},  // more
      {"00 02 FF FF 00 00 04 01 FF 04 00 10 AB CD", kBadAnswer},
      {"00 02 00 06 00 00 04 02 FF 04 00 10 AB CD", kBadAnswer},
      {"00 02 00 06 00 00 05 01 FF 04 00 10 AB CD", kBadAnswer},
      {"00 00 00 00 81 04", kRefused + 0x8104},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.behindReference);
    Buffer data(2);
    TS7DataItem item{.Amount = 2, .pdata = data.data()};
    EXPECT_EQ(Take(Hex(std::string("32 03 00 00 00 01 ") + one.behindReference), {&item, 1}),
              one.result);
    EXPECT_EQ(item.Result, one.result == kOk ? one.itemResult : kNotConnected);
    EXPECT_EQ(data, Hex(item.Result == kOk ? "AB CD" : "00 00"));
  }
}

TEST(S7Messages, SeveralVariablesAndTheirMutations) {
  const Buffer good =
      Hex("32 03 00 00 00 01 00 02 00 11 00 00 04 03 FF 03 00 01 01 00 0A 00 00 00 FF 04 00 18 "
          "07 08 09");
  Buffer bit(1), missing(2), three(3);
  TS7DataItem items[] = {{.WordLen = S7WLBit, .Amount = 1, .pdata = bit.data()},
                         {.Amount = 2, .pdata = missing.data()},
                         {.Amount = 3, .pdata = three.data()}};
  ASSERT_EQ(Take(good, items), kOk);
  EXPECT_EQ(bit, Hex("01"));
  EXPECT_EQ(items[1].Result, kItemRefused + 0x0A);
  EXPECT_EQ(three, Hex("07 08 09"));

  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    Buffer message(good.begin(), good.end() - random() % 3);
    for (int change = 0; change < 2; ++change) message[random() % message.size()] = random() % 32;
    const auto answer = Answer::Read(message);
    if (!answer) continue;
    int length = 480;
    TakeRead(*answer, items);
    TakeWrite(*answer, items);
    TakeService(*answer, ClearPasswordRequest(1));
    TakeSetup(*answer, length);
    ASSERT_LE(length, 480);
  }
}

}  // namespace
}  // namespace s7
