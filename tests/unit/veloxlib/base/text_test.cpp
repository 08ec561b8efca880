/*
 * Checks the text helpers: reading numbers, cutting items and lines, judging addresses, converting
 * between GB and UTF-8, check sums and message ids. Most tests run a table of inputs against
 * expected results. Several helpers change the text where it stands, so those tests hand them
 * writable arrays or copies. The conversions write into a buffer of the caller's, and their tests
 * look at its edges.
 */
#include "base/text/text.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

using std::string;

TEST(Text, NumbersAreDecimalOrHexadecimal) {
  // A leading 0 doesn't mean octal, and 0xFFFFFFFF fills all 32 bits and so reads as -1. Decimal
  // reading stops at the first letter, but behind 0x the G counts as a digit of value 0: 1 * 16 +
  // 0 = 16.
  const std::pair<const char*, int> cases[] = {
      {"12abc", 12},      {"  -7", -7}, {"abc", 0},   {"0x1F", 31}, {"0XfF", 255},
      {"0xFFFFFFFF", -1}, {"0x", 0},    {nullptr, 0}, {"010", 10},  {"0x1G", 16},
  };
  for (const auto& [text, value] : cases) EXPECT_EQ(ATOI(text), value) << (text ? text : "null");
}

TEST(Text, ItemsEndAtTheirSeparator) {
  char text[] = "a,b||c";
  char* end = nullptr;
  EXPECT_TRUE(GetParamItem(text, &end));
  EXPECT_EQ(end, text + 1);
  EXPECT_TRUE(GetParamItemEx(text, &end, "||"));
  EXPECT_EQ(end, text + 3);
  // Without a text the end is left as it was. With a text that holds no separator, as "b||c"
  // below, it becomes null.
  EXPECT_FALSE(GetParamItem(nullptr, &end));
  EXPECT_EQ(end, text + 3);
  EXPECT_FALSE(GetParamItem(text + 2, &end));
  EXPECT_EQ(end, nullptr);
}

TEST(Text, ComparisonsIgnoreLetterCase) {
  EXPECT_TRUE(CmpString("ModBus", "MODBUS"));
  EXPECT_FALSE(CmpString("ModBus", "MODBUS2"));
  EXPECT_TRUE(CmpString3("ModBus1", "MODBUS2", 6));
  // A text shorter than the length asked for isn't equal, even if it matches as far as it goes.
  EXPECT_FALSE(CmpString3("Mod", "MODBUS", 6));
}

TEST(Text, LinesLoseBlanksAndComments) {
  // Blanks inside quotes stay and the quotes go. In GB text the bytes A3 BB begin a comment only
  // where a character starts: in B0 A3 BB B6 they belong to two different characters.
  const std::pair<string, string> cases[] = {
      {"key = 5 ; note", "key=5"},
      {"// nothing", ""},
      {"a \t b /* c", "ab"},
      {"\"Main  bus\" , 2\r\n", "Main  bus,2"},
      {"name # note", "name"},
      {"\xB0\xA1\xA3\xBB\xB0\xA1", "\xB0\xA1"},                  // full-width semicolon
      {"\xB0\xA1\xA3\xA3x", "\xB0\xA1"},                         // full-width number sign
      {"\xB0\xA3\xBB\xB6,1", "\xB0\xA3\xBB\xB6,1"},              // two characters that hold A3 BB
      {"\xE4\xB8\xAD\xE8\xA3\xBB", "\xE4\xB8\xAD\xE8\xA3\xBB"},  // the same in UTF-8
      {"\xA3", "\xA3"},
      {"\xB0\xA1\xB0\r\n", "\xB0\xA1\xB0"},  // a name cut in the middle of a character
  };
  for (const auto& [line, clean] : cases) {
    // The line is cleaned in place, so each case works on a copy. The result is the new length.
    string text = line;
    EXPECT_EQ(StringCutSpace(text.data()), static_cast<int>(clean.size())) << line;
    EXPECT_EQ(string(text.c_str()), clean);
  }
  EXPECT_EQ(StringCutSpace(nullptr), 0);
}

TEST(Text, TrimmingStopsAtTheTextsEnds) {
  char text[] = " \ta b\t ", blanks[] = "   ";
  StrTrimAll(text);
  StrTrimAll(blanks);
  EXPECT_STREQ(text, "a b");
  EXPECT_STREQ(blanks, "");
}

TEST(Text, AddressesHaveFourOctets) {
  for (const char* good : {"1.2.3.4", "192.168.1.255", "10.0.0.1:8080"})
    EXPECT_TRUE(CheckTcpIpAddr(good)) << good;
  // 4294967297 is 2^32 + 1, which would pass for 1 if it wrapped round in 32 bits.
  for (const char* bad : {"192.168.1.300", "1.2.3", "192.168.1", "256.1.1.1", "4294967297.1.1.1",
                          "111.111.111.111111111", ""})
    EXPECT_FALSE(CheckTcpIpAddr(bad)) << bad;
}

TEST(Text, Utf8IsRecognisedByItsForm) {
  EXPECT_TRUE(isStrUtf8("\xE4\xB8\xAD"));
  EXPECT_TRUE(isStrUtf8(""));
  EXPECT_FALSE(isStrUtf8("\xB6\xCB"));
  // A character that is cut off isn't accepted, and neither is the four-byte form in the next
  // line.
  EXPECT_FALSE(isStrUtf8("\xE4\xB8"));
  EXPECT_FALSE(isStrUtf8("\xF0\x9F\x98\x80"));
}

TEST(Text, GbBecomesUtf8) {
  // A lead byte without a fitting second one becomes the replacement character EF BF BD. An ASCII
  // letter behind it is kept, as in B0 41, while FF FF gives one replacement for both bytes.
  const std::pair<const char*, const char*> cases[] = {
      {"AB", "AB"},
      {"\xB0\xA1", "啊"},
      {"1\xBA\xC5\xD6\xF7\xB1\xE4\xA3\xA8\xB8\xDF\xD1\xB9\xA3\xA9", "1号主变（高压）"},
      {"\xF7\xFE", "齄"},
      {"\xD7\xFA", "\xEE\xA0\x90"},  // no character of the standard: U+E810
      {"\xA1\xC0\x43", "±C"},
      {"\xB0", "\xEF\xBF\xBD"},  // cut off
      {"\xB0\x41", "\xEF\xBF\xBD\x41"},
      {"\xFF\xFF", "\xEF\xBF\xBD"},
  };
  for (const auto& [gb, utf8] : cases) {
    char text[64];
    GB2UTF_8(gb, text, sizeof text);
    EXPECT_STREQ(text, utf8);
  }
}

TEST(Text, GbConversionStaysInItsRoom) {
  // Each of the two characters takes 3 bytes in UTF-8, and the closing zero takes one. A room of 4
  // or 5 therefore holds one character and a room of 3 none: characters are never split.
  for (const auto& [room, expected] : {std::pair{5, "啊"}, {4, "啊"}, {3, ""}, {1, ""}}) {
    string text(static_cast<std::size_t>(room), 'x');
    testing::internal::CaptureStdout();
    GB2UTF_8("\xB0\xA1\xB0\xA1", text.data(), room);
    EXPECT_STREQ(text.c_str(), expected) << room;
    EXPECT_NE(testing::internal::GetCapturedStdout().find("GB2UTF_8 end"), string::npos);
  }
}

TEST(Text, CharacterSetsConvertWithinTheirRoom) {
  // Two characters in GB take 4 bytes, and the closing zero fills the fifth.
  char text[5];
  EXPECT_EQ(u2g("啊啊", 6, text, sizeof text), 0);
  EXPECT_STREQ(text, "\xB0\xA1\xB0\xA1");
  EXPECT_EQ(u2g("啊啊a", 7, text, sizeof text), -1);
  // With the "a" there would be 6 bytes. The call fails, but the text still ends within its room.
  EXPECT_EQ(text[4], 0);
  EXPECT_EQ(u2g("\xFF\xFF", 2, text, sizeof text), -1);
  EXPECT_EQ(code_convert("no-such-set", "utf-8", "a", 1, text, sizeof text), -1);
}

TEST(Text, CheckSumsTakeBytesAsUnsigned) {
  // 0xFF + 0x02 is 0x0101, of which the one-byte sum keeps 0x01. Signed bytes would give -1 + 2 =
  // 1, so it is the two wider sums that show the difference.
  const BYTE bytes[] = {0xFF, 0x02};
  EXPECT_EQ(CalcAllDataLpc(bytes, 2), 0x01);
  EXPECT_EQ(CalcAllDataLpcW(bytes, 2), 0x0101);
  EXPECT_EQ(CalCheckout(bytes, 2), 0x0101);
  EXPECT_EQ(CalCheckout(bytes, 0), 0);
}

TEST(Text, MessageIdsDifferWithinASecond) {
  std::set<string> ids;
  for (int i = 0; i < 1000; ++i) ids.insert(Generate_messageid());
  // The set drops duplicates, so a repeated id would make it smaller than 1000.
  EXPECT_EQ(ids.size(), 1000u);
  EXPECT_EQ(ids.begin()->find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789"), string::npos);
  EXPECT_EQ(ids.begin()->size(), 19u);
}
