/*
 * Feeds hand-built frames to a CHARGINGPILE port and compares the bytes it sends back, and checks
 * the DES routines on their own. A frame starts with its own length, so the tests can announce too
 * much or too little and see where the next request is picked up. Request builds the frames, and
 * PortBench carries them and moves the clock.
 */
#include <gtest/gtest.h>

#include "crypt/des.h"
#include "unit/drivers/site/line.h"

namespace {

// With the serial number as its only field.
std::string Request(const std::string& type, const std::string& serial) {
  using namespace std::string_literals;
  // 2 + 6 + 4 + 8 + 11 + 1 bytes make 32, the 0x20 in front. The length counts itself, and it is
  // right only for a type of four characters and a serial of one.
  return "\0\x20"s + "000000" + type + "\0\0\0\0\0\x80\0\0"s + std::string(11, '0') + serial;
}

TEST(Piles, ABadFrameCostsOnlyItself) {
  PortBench port{"CHARGINGPILE", "0,0,,,1,1,end"};
  const std::string stranger = Request("2020", "9");
  const std::string refusal = "00 16 00 00 00 00 00 00 32 30 32 31 00 00 00 00 02 00 00 00 30 31";
  std::string tooLong = Request("2020", "1") + std::string(536, ' ') + stranger;
  // 32 + 536 + 32 = 600 = 0x0258, so the second request lies within the announced length and gets
  // no answer of its own.
  tooLong.replace(0, 2, "\x02\x58");
  const std::pair<std::string, std::string> cases[] = {
      {"\xFF\xFF" + stranger, refusal},
      {tooLong, ""},
      {std::string("\0\x08", 2) + "000000" + stranger, refusal},
      {Request("7777", "9"), refusal},
      {Request("7777", "1") + Request("4040", "9"), ""},
      {"\x01\xF0" + stranger.substr(2) + stranger, refusal},
  };
  for (const auto& [bytes, reply] : cases) {
    port.receive(Ascii(bytes));
    port.run(1500ms);
    EXPECT_EQ(port.sent(), reply) << bytes.size();
  }

  // A request that has begun outlives the reply to the one before it.
  port.receive(Ascii(stranger + stranger.substr(0, 20)));
  EXPECT_EQ(Next(port), refusal);
  port.receive(Ascii(stranger.substr(20)));
  EXPECT_EQ(Next(port), refusal);
}

TEST(Piles, EachRequestIsAnsweredAtOnceAndOnce) {
  PortBench port{{BenchPort{.protocol = "CHARGINGPILE", .settings = "0,0,,,1,1,end", .retry = 2}}};
  for (int i = 0; i < 4; ++i) port.receive(Ascii(Request("2020", "9")));
  port.run(500ms);
  EXPECT_EQ(FromHex(port.sent()).size(), 4 * 22U);
  port.run(5s);
  EXPECT_EQ(port.sent(), "");
}

TEST(Des, BlocksAreFilledAndPaddingIsTakenOff) {
  const DES_KEY key{'p', 'i', 'l', 'e', '-', 'k', 'e', 'y'};
  // From the DES of tests/peers/pile.py.
  EXPECT_EQ(DES_Encrypt(Ascii("123456789"), key),
            FromHex("F3 C2 1E C9 07 F6 65 5C BB 85 0F 91 2D 0E CA 34"));
  const std::pair<const char*, std::size_t> endings[] = {
      {"41 41 41 41 41 00 00 03", 5}, {"41 41 41 41 41 41 41 01", 7},
      {"41 41 41 41 41 41 00 03", 8}, {"00 00 00 00 00 00 00 07", 1},
      {"08 08 08 08 08 08 08 08", 8}, {"", 0}};
  // A tail is padding only if its last byte counts itself and the zeros before it: 00 00 03 goes,
  // but 41 00 03 and a block of 08 stay. A full block is not followed by one of padding.
  for (const auto& [hex, left] : endings) {
    std::vector<BYTE> plain = FromHex(hex);
    const std::vector<BYTE> cipher = DES_Encrypt(plain, key);
    plain.resize(left);
    EXPECT_EQ(DES_Decrypt(cipher, key), plain) << hex;
  }
}

}  // namespace
