/*
 * Feeds short literal texts to the parsers for point addresses, query strings, bit strings and
 * logical names, and compares what comes back. Where one call serves many inputs the cases stand
 * in a table, and the input is streamed into the failure message so the failing row can be found.
 * The tests share no state and may run in any order.
 */
#include "base/text/textparse.h"

#include <gtest/gtest.h>

#include <string>

using std::string;

TEST(TextParse, PointAddresses) {
  struct Case {
    const char* text;
    int port;
    char kind;
    int point;
    float factor;
  };
  for (const Case& c : {Case{"3A12,0.5", 3, 'A', 12, 0.5F},
                        {"3A12", 3, 'A', 12, 1},
                        {"3A12=0", 3, 'A', 12, 1},
                        {"12 d7<2>3", 12, 'd', 7, 2},
                        {"9", 9, 0, 0, 1},
                        {"", 0, 0, 0, 1}}) {
    // The outputs start at values that no row expects, so one the parser leaves unwritten fails
    // its comparison.
    char kind = 'x';
    int port = -1, point = -1;
    float factor = -1;
    GetPortPoint(c.text, 64, &kind, &port, &point, &factor);
    EXPECT_EQ(port, c.port) << c.text;
    EXPECT_EQ(kind, c.kind) << c.text;
    EXPECT_EQ(point, c.point) << c.text;
    EXPECT_EQ(factor, c.factor) << c.text;
  }
}

TEST(TextParse, ForwardingPointsStandBeforeTheirSource) {
  char kind = 0;
  int forwarded = 0, port = 0, point = 0;
  float factor = 0;
  EXPECT_EQ(GetProvPointAndPortPoint("bridge.prov7_3A12,2", 64, &forwarded, &kind, &port, &point,
                                     &factor),
            0);
  EXPECT_EQ(forwarded, 7);
  EXPECT_EQ(port, 3);
  EXPECT_EQ(point, 12);
  EXPECT_EQ(factor, 2);
  // These lack in turn the part before the dot, the word prov, and the address behind the
  // underscore.
  for (const char* bad : {"prov7_3A12", "bridge.7_3A12", "bridge.prov7"})
    EXPECT_EQ(GetProvPointAndPortPoint(bad, 64, &forwarded, &kind, &port, &point, &factor), 1);
}

TEST(TextParse, QueryValues) {
  // Three characters and the terminator fit, so ABCDE comes back as ABC and the call still returns
  // 0.
  char value[4];
  EXPECT_EQ(GetHttpGetRequestStringValue("GET /in?plate=ABCDE&x=1", "plate", value, 4), 0);
  EXPECT_STREQ(value, "ABC");
  EXPECT_EQ(GetHttpGetRequestStringValue("phone=1&no=2 HTTP/1.1", "no", value, 4), 0);
  EXPECT_STREQ(value, "2");
  // A text value needs something behind it, '&' or a space; the integer reader below takes n=15 at
  // the very end.
  EXPECT_EQ(GetHttpGetRequestStringValue("plate=ABC", "plate", value, 4), -1);
  EXPECT_EQ(GetHttpGetRequestStringValue("plate=ABC&", "gate", value, 4), -1);
  EXPECT_EQ(GetHttpGetRequestIntValue("n=15", "n"), 15);
  EXPECT_EQ(GetHttpGetRequestIntValue("n=x&m=3", "n"), 0);
  EXPECT_EQ(GetHttpGetRequestIntValue("n", "n"), -1);
  EXPECT_EQ(GetHttpGetRequestIntValue(nullptr, "n"), -1);
}

TEST(TextParse, BinaryDigitsStartWithTheLowest) {
  // Digit i weighs 2^i: 1 + 2 + 0 + 8 = 11.
  EXPECT_EQ(bstoi("1101", 4), 11);
  EXPECT_EQ(bstoi("1101", 0), 0);
  EXPECT_EQ(bstoi("000000000000000000000000000000001", 33), 1);
}

TEST(TextParse, LogicalNames) {
  struct Case {
    string from;
    int device;
    string to;
    int result;
  };
  // Device 1 inserts C2, device 0 inserts nothing. Without a second '$' the result is 1, yet a '$'
  // already found is still removed.
  for (const Case& c : {Case{"LD0$MMXU1$TotW", 1, "LD0C2MMXU1/TotW", 0},
                        {"LD0$MMXU1$TotW", 0, "LD0MMXU1/TotW", 0},
                        {"LD0.MMXU1$TotW", 0, "LD0MMXU1/TotW", 0},
                        {"LD0$MMXU1", 0, "LD0MMXU1", 1},
                        {"LD0.MMXU1", 0, "LD0.MMXU1", 1},
                        {"", 0, "", 1}}) {
    char name[64] = "";
    // copy() writes no terminator; the zeroed array supplies it.
    c.from.copy(name, sizeof name - 1);
    EXPECT_EQ(getnewlogicname(name, c.device), c.result) << c.from;
    EXPECT_EQ(name, c.to);
  }
  char settings[] = "IED1.LD0$LLN0$SG1";
  EXPECT_EQ(getnewfixlogicname(settings), 0);
  EXPECT_STREQ(settings, "LD0/LLN0");
}
