// The protection host's commands, and settings in both directions.
#include <cstring>
#include <fstream>
#include <sstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "relays.h"

namespace {

using ::testing::StartsWith;

const std::string kOneAndAHalf = "00 00 3F C0 00 00 ", kOn = "01 00 3F 80 00 00 ";

// The first board has been read, so it may be written.
void ReadBoard(Relays& port, int relay) {
  port.say(Format("0A 81 2A %02X FE F1 00 01 02 01 01 03 01 01 05", relay));
  port.asked();
  port.told();
}

TEST(Net103Requests, AreQueuedWholeOrRefused) {
  const std::string first = "00 00 00 01 ";
  const struct {
    BenchPort port;
    unsigned function;
    std::string data;
    int reply;
    Frames sent;
    std::string groupAndCpu = "03 01";
  } cases[] = {
      {Net103(3), 1, "", 2, {"15 81 2A 02 FE F1 01 01 02 00 0A"}},
      {Net103(1),
       1,
       "",
       2,
       {"0A 81 28 02 FE FA 01 01 00 02 01 03 01 01 03", "15 81 2A 02 FE F1 01 01 02 00 01"}},
      {Net103(3), 1, "", 4, {}, "03 09"},
      {Si(), 1, "", 4, {}, "03 04"},
      {Net103(2),
       9,
       "",
       2,
       {"15 81 2A 01 FE F1 01 01 00 00 01", "15 81 2A 02 FE F1 01 01 00 00 01"}},
      {Net103(3), 25, "", 2, {"0A 81 28 02 FE FA 01 01 00 02 01 03 01 01 03"}},
      {Net103(3), 28, "", 4, {"14 81 14 FF FF 13 02 1E"}},
      {Net103(3), 24, "", 4, {}},
      {Net103(3), 33, "00 00 00 00 02", 4, {}},
      {Si(), 33, "00 00 00 00 02", 2, {"15 81 2A 05 FE F4 01 01 02 02 0A"}},
      // "W0105_12345_20240305_101502"
      {Si(),
       13,
       "01 1C 57 30 31 30 35 5F 31 32 33 34 35 5F 32 30 32 34 30 33 30 35 5F 31 30 31 35 30 32 00",
       4,
       {"18 81 1F 05 00 00 01 01 39 30 00"}},
      {Si(), 13, "01 1C 57 30 31 30 35 5F 31 32 33 34 35", 4, {}},

      {Net103(3),
       21,
       first + kOneAndAHalf + kOn + "03 02 41 42",
       2,
       {"0A 81 28 02 FE F9 00 03 02 01 01 07 04 01 00 00 C0 3F 02 02 01 03 01 01 01 02 03 01 01 02 "
        "01 41 42"}},
      {Net103(2),
       21,
       first + "00 00 C3 96 00 00 " + kOn + kOneAndAHalf,
       2,
       {"0A 81 28 02 FE FA 00 01 00 02 01 03 01 01 03",
        "0A 81 28 02 FE F9 00 03 02 01 01 03 02 01 2C 01 02 02 01 03 02 01 01 00 02 03 01 06 04 01 "
        "00 00 C0 3F"}},
      // 24 is a choice, 24.75 a number, and "YES" is 25.
      {Si(),
       21,
       first + "00 00 41 C0 00 00  00 00 41 C6 00 00  03 03 59 45 53",
       2,
       {"0A 81 28 05 FE F9 01 03 02 01 01 04 04 01 18 00 00 00 02 02 01 07 04 01 00 00 C6 41 02 03 "
        "01 04 04 01 19 00 00 00"}},
      {Si(),
       22,
       "00 00 00 03 " + kOn,
       2,
       {"0A 81 28 05 FE F9 01 01 02 03 01 04 04 01 16 00 00 00"}},
      {Net103(3),
       22,
       "00 00 00 07 00 00 40 A0 00 00",
       2,
       {"0A 81 28 02 FE F9 01 01 02 07 01 04 04 01 05 00 00 00"}},
      {Net103(3),
       22,
       "00 00 00 07 " + kOneAndAHalf,
       2,
       {"0A 81 28 02 FE F9 01 01 02 07 01 07 04 01 00 00 C0 3F"}},
      {Net103(2), 22, first + kOn, 4, {}},
      {Net103(3), 22, "00 00 01 01 " + kOn, 4, {}},
      {Si(), 21, first, 4, {}},
      {Net103(2), 21, first + kOn + "00 00 3F", 4, {}},
      {Net103(3), 21, first + kOn + "00 00 7F C0 00 00", 4, {}},
      {Net103(3), 21, first + kOn + "03 FF " + Times(255, "41 "), 4, {}},
      {Net103(3), 21, first + kOn, 4, {}, "03 02"},  // never read
      {Net103(3), 21, first + kOn, 4, {}, "03 00"},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    Relays port(one.port);
    const int relay = one.port.protocol == "NET103" ? 2 : 5;
    ReadBoard(port, relay);
    EXPECT_EQ(port.request(relay, one.function, one.data, one.groupAndCpu), one.reply);
    EXPECT_EQ(port.asked(), one.sent);
    // Nobody's; busy while the write before is aborted.
    EXPECT_THAT(port.request(17, one.function, one.data), testing::AnyOf(-1, 6));
  }
}

TEST(Net103Requests, ALongWriteIsSplitBeforeItsFrameIsFull) {
  Relays port(Net103(3));
  ReadBoard(port, 1);
  EXPECT_EQ(port.request(1, 21, "00 00 00 01 " + Times(30, kOneAndAHalf)), 2);
  EXPECT_THAT(port.asked(), ElementsAre(StartsWith("0A 81 28 01 FE F9 00 16 02 01"),
                                        StartsWith("0A 81 28 01 FE F9 00 08 02 17")));
}

TEST(Net103Settings, PassesFollowEachOtherAndFillTheirGaps) {
  Relays port(Net103(3));
  port.request(2, 1);
  port.asked();
  port.say("0A 81 2A 02 FE F1 01 81  02 02 0A 01 01 01 49");
  EXPECT_THAT(port.asked(), IsEmpty());
  port.say("0A 81 2A 02 FE F1 01 01  02 03 0A 01 01 01 55");
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 02 FE F1 02 01 02 00 05"));
  port.say("0A 81 2A 02 FE F1 02 02  02 01 05 03 01 02 01 01  02 03 05 03 01 02 01 01");
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 02 FE F1 04 01 02 00 09"));
  const std::string ones = Times(2, " 00 3F 80 00 00");
  EXPECT_THAT(
      port.told(),
      ElementsAre("2 FF 01 f3: 0A 00 00 00 01 03 09 B1 A3 C1 F4 B6 A8 D6 B5 31 03 01 49",
                  "2 FF 01 f3: 0A 00 00 00 03 03 01 55",
                  "2 FF 01 f3: 05 00 00 00 01" + ones + " 00 40 00 00 00 00 40 40 00 00" + ones));
}

TEST(Net103Settings, AWideGapIsToldInMessagesThatTheHostCanTake) {
  Relays port(Net103(3));
  port.request(2, 1);
  port.say("0A 81 2A 02 FE F1 01 01  02 FA 03 03 01 03 01 02 03");
  port.asked();
  std::size_t next = 1;
  for (const std::string& message : port.told()) {
    const std::vector<BYTE> data = FromHex(message.substr(message.find(':')));
    EXPECT_LE(18 + data.size(), 2048U);
    EXPECT_EQ(data[4], next);
    next += (data.size() - 5) / 15;
  }
  EXPECT_EQ(next, 251U);
}

TEST(Net103Settings, AReadingLongerThanTheLinksListArrivesWholeAndInOrder) {
  Relays port(Net103(3));
  port.request(2, 1);
  Frames expected;
  for (const char* kod : {"0A", "09"}) {
    for (int setting = 1; setting <= 200; ++setting) {
      port.say(Format("0A 81 2A 02 FE F1 01 %s 02 %02X %s 01 01 01 41", setting < 200 ? "81" : "01",
                      setting, kod));
      expected.push_back(Format("2 FF 01 f3: %s 00 00 00 %02X 03 01 41", kod, setting));
    }
  }
  port.asked(15s);
  EXPECT_EQ(port.told(), expected);
}

TEST(Net103Settings, TheRestOfAReadingThatWasGivenUpIsNotTheNextOnesAnswer) {
  constexpr int kTaken = 2, kBusy = 6;
  Relays port(Net103(2));
  port.request(2, 1);
  port.asked();
  port.say("0A 81 2A 02 FE F1 01 81  02 01 01 03 01 01 11");
  port.asked();
  EXPECT_EQ(port.request(2, 1), kBusy);
  port.say("0A 81 2A 02 FE F1 01 01  02 02 01 03 01 01 12");
  port.asked();
  EXPECT_THAT(port.told(), IsEmpty());
  EXPECT_EQ(port.request(2, 1), kTaken);
}

TEST(Net103Settings, AConfirmedWriteIsExecutedOnce) {
  const std::string set = " 01 02 03 01 03 01 01 05";
  const std::tuple<BenchPort, std::string, Frames, Frames> cases[] = {
      {Net103(3),
       "2C 02 FE F9 81" + set,
       {"0A 81 28 02 FE FA 02 40"},
       {"2 FF 01 f3: 01 00 00 00 03 00 40 A0 00 00"}},
      {Net103(2),
       "2C 02 FE F9 81" + set,
       {"0A 81 28 02 FE FA 00" + set},
       {"2 FF 01 f3: 01 00 00 00 03 00 40 A0 00 00"}},
      {Si(), "2C 05 FE F9 81" + set, {"0A 81 28 05 FE FA 05 40"}, {"0 00 00 f4:"}},
      {Net103(3), "29 02 FE F9 81" + set, {}, {}},
      {Net103(3), "2C 02 FE F9 81 01 02 03 01 03 04 01 05", {}, {}},
      {Net103(3),
       "2C 02 FE F9 00 01 00 02 01 03 01 01 03",
       {"0A 81 28 02 FE FA 00 01 00 02 01 03 01 01 03"},
       {"102 03 01 f8:", "102 03 01 f4:"}},
      {Net103(3), "29 02 FE F9 00 01 00 02 01 03 01 01 03", {}, {}},
  };
  for (const auto& [config, confirmation, sent, told] : cases) {
    Relays port(config);
    port.request(config.protocol == "NET103" ? 2 : 5, 23);
    port.say("0A 81 " + confirmation);
    EXPECT_EQ(port.asked(), sent) << confirmation;
    EXPECT_EQ(port.told(), told) << confirmation;
  }
}

TEST(SiSettings, OneSettingIsReadThroughAllPasses) {
  Relays port(Si());
  port.request(5, 33, "00 00 00 00 02");
  port.asked();
  port.say("0A 81 2A 05 FE F4 01 01  02 02 03 03 01 03 01 01 01");
  EXPECT_THAT(port.asked(), ElementsAre("15 81 2A 05 FE F4 02 01 02 02 01"));
  port.told();
  port.say("0A 81 2A 05 FE F4 02 01  02 02 01 04 02 01 56 32");
  port.asked();
  EXPECT_THAT(port.told(),
              ElementsAre("5 FF 01 f33: 01 00 00 00 02 03 06 CE DE D3 B0 CF EC", "0 00 00 f4:"));
}

TEST(SiSettings, ReadingsGoOnPastLostRepliesAndBoardsWithoutAGroup) {
  Relays port(Si("0,0,0,0,0,0,0,0", 30));
  const std::string first = "15 81 2A 05 FE F1 01 01 02 00 0A",
                    third = "15 81 2A 05 FE F1 01 01 03 00 0A";
  EXPECT_THAT(port.asked(35s), ElementsAre(first));
  EXPECT_THAT(port.asked(30s), ElementsAre(third));
  EXPECT_THAT(port.asked(6s), ElementsAre(first));
  port.say("0A 81 2A 05 FE F1 00 01 02 01 01 03 01 01 05");
  EXPECT_THAT(port.asked(), ElementsAre(third));
}

TEST(SiSettings, AWriteKeepsTheRelayWhenTheGatewaysOwnReadingEnds) {
  constexpr int kTaken = 2, kBusy = 6;
  Relays port(Si("0,0,0,0,0,0,0,0", 30));
  const auto write = [&port] {
    port.told();
    port.bench.receive(Message(1, 0, Head(5, 5, "03 01", 22) + "00 00 00 03 " + kOneAndAHalf),
                       kHost);
    return FromHex(port.bench.sent(kHost)).at(31);
  };
  EXPECT_THAT(port.asked(35s), ElementsAre("15 81 2A 05 FE F1 01 01 02 00 0A"));
  port.say("0A 81 2A 05 FE F1 01 01  02 03 0A 01 01 01 55");
  EXPECT_EQ(write(), kTaken);
  port.asked(1s);
  port.say("0A 81 2A 05 FE F1 01 01  02 03 01 07 04 01 00 00 00 00");  // its last pass
  EXPECT_EQ(write(), kBusy);
  port.say("0A 81 2C 05 FE F9 01 01  02 03 01 07 04 01 00 00 C0 3F");
  EXPECT_THAT(port.asked(1s), testing::Contains("0A 81 28 05 FE FA 05 40"));
  EXPECT_EQ(write(), kTaken);
}

std::string Table(const char* kind) {
  std::ostringstream text;
  text << std::ifstream(FilePath("/opt/port001_a_b_fixgroup1_Settings") + kind + ".csv").rdbuf();
  return text.str();
}

TEST(SiSettings, TablesHoldValuesAndChanges) {
  Relays port(Si());
  SIO_PARAM_VELOX_DEF& tables = *SioParam[0].m_psVelox;
  tables.m_pStrDeviceName[0] = strdup("a/b");
  for (int i = 0; i < 3; ++i)
    SetText(static_cast<FIX_DEF*>(tables.FixPtr)[i].name, Format("s%d", i + 1));
  // Tables count as stale unless they are younger than the configuration.
  std::filesystem::remove(FilePath(paths::kArchive));
  std::filesystem::create_symlink("/bin/sh", FilePath(paths::kArchive));

  port.say("0A 81 2A 05 FE F1 00 01  02 01 09 01 02 01 6B 41");
  port.say(
      "0A 81 2A 05 FE F1 00 03  02 01 01 07 04 01 00 00 C0 3F  02 02 01 04 01 01 16  02 03 01 04 "
      "02 01 E4 30");
  EXPECT_EQ(Table("Value"), "Setting name,value\r\ns1,1.5kA\r\ns2,close\r\ns3,Non-Directional\r\n");
  port.say("0A 81 2C 05 FE F9 00 01  02 03 01 01 04 01 61 2C 0A 62");
  EXPECT_EQ(Table("Change"), "Setting name,Old value,New value\r\ns3,Non-Directional,ab\r\n");
}

}  // namespace
