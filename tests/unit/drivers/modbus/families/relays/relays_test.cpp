// Clocks, values and events of protection relays.
#include <ctime>
#include <random>

#include "base/xtime.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/modbus.h"
#include "point/tables.h"
#include "unit/drivers/modbus/families/relays/relaybench.h"

namespace {

const std::string kWhen = " 2024-03-05 06:07:08.009";
const std::string kTime = "18 03 05 06 07 1F 49 ";

void SetClocks() {
  std::tm tuesday{
      .tm_sec = 8, .tm_min = 7, .tm_hour = 6, .tm_mday = 5, .tm_mon = 2, .tm_year = 124};
  constexpr double kTick = 0.03;  // in which the frame leaves
  SetTestClock(static_cast<double>(std::mktime(&tuesday)) + 0.0095 - kTick);
  for (auto& relay : static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo)->devices)
    relay.watch.answered(TimeEx2());
  ModbusSendSystemTime(0);
}

TEST(RelayClocks, EachMakerHasItsOwn) {
  const std::string write = "01 10 08 00 00 04 08 ";
  const struct {
    const char* model;
    const char* registers;
    Texts frames;
    BYTE mode = 0;
  } cases[] = {
      {"sepam40", "16,2048,4", {write + "00 " + kTime}},
      {"sepam40", "6,2048,4", {"01 06 08 00 00 04 00 " + kTime}},
      {"gel90", "16,2048,4", {write + "03 05 07 E8 06 07 1F 49"}},
      {"hlt_fm100_2", "16,2048,6", {"01 10 08 00 00 06 0C 00 18 00 03 00 05 00 06 00 07 00 08"}},
      {"sel551", "16,2048,6", {"01 10 08 00 00 06 0C 00 08 00 07 00 06 00 05 00 03 07 E8"}},
      {"abb", "21,3,4", {"01 15 0F 06 00 07 00 03 00 04 " + kTime + "00"}},
      {"abbref615",
       "16,2048,9",
       {"01 10 08 00 00 09 10 00 01 07 E8 00 03 00 05 00 06 00 07 00 08 1F 49"}},
      {"alstomp63x", "6,2048,4", {"01 06 08 00 00 04 08 00 " + kTime}},
      {"alstomp92x", "16,2048,4", {write + "00 " + kTime}},
      {"alstomp143", "16,2048,4", {"01 06 01 31 00 01", write + "00 18 03 05 06 07 23 45"}},
      {"alstomp24x", "16,2048,4", {write + "49 1F 07 06 45 03 18 00"}, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Relays line(test.model, std::string("1,CHKTIMECMD,") + test.registers);
    line.port().devices[0].u8CheckTimeMode = test.mode;
    SetClocks();
    for (const std::string& frame : test.frames) line.exchange(frame, "");
    EXPECT_EQ(line.request(), "");
  }
}

TEST(RelayClocks, The46uIsSetOnceItHasTakenItsAccessCode) {
  Relays line("1,CHKTIMECMD,16,2048,4", {{.model = "alstomp14x-46u", .password = "ABCD EFGH"}},
              {.sequence = ""});
  line.port().devices[0].u8CheckTimeMode = 1;
  const std::string code = "01 10 4E 1F 00 04 08 41 42 43 44 20 20 20 20";
  SetClocks();
  line.exchange(code, "01 10 4E 20 00 04");
  EXPECT_EQ(line.request(), "");
  SetClocks();
  line.echo(code);
  EXPECT_THAT(line.request(),
              testing::MatchesRegex("01 10 08 00 00 04 08 .. 1F 07 06 05 03 18 00"));
}

TEST(RelayClocks, ABroadcastEnablesOnlyP14xThatHaveNotAgreedYet) {
  Relays line("1,CHKTIMECMD,16,2048,4", {{.model = "alstomp143"}, {.address = 2, .model = "gel90"}},
              {.sequence = "", .broadcast = true});
  for (const bool first : {true, false}) {
    SetClocks();
    EXPECT_THAT(line.request(),
                testing::MatchesRegex("00 10 08 00 00 04 08 00 18 03 05 06 07 1F .."));
    if (first) line.echo("01 06 01 31 00 01");
    EXPECT_EQ(line.request(), "");
  }
}

TEST(RelayValues, AnalogsComeInEachMakersFormats) {
  const struct {
    MeterLine relay;
    const char* meter;
    const char* data;
    std::vector<float> values;  // the second point has a sign
  } cases[] = {
      {{.model = "alstomp127"},
       "3,0,5\n3,AIREG,2,1,1,1,f2,1",
       "88 B8 00 00 FF FE 00 00 41 20",
       {35000, -2, 10}},
      {{.model = "alstomp12x", .order = 3}, "3,0,2", "01 02 FE FF", {513, -2}},
      {{.model = "alstomp143"},
       "3,0,11\n4,AIREG,2,1,3,1,f2,1,4,1",
       "00 01 00 02 FF FE 00 00 00 10 41 20 00 00 01 01 01 01 01 01 01 01",
       {65538, -32, 10, 0}},
      {{.model = "gel90", .order = 0}, "3,0,2", "01 02 FF FE", {258, -2}},
      {{.model = "gel90"}, "3,0,3\n2,AIREG,f2,1,1,1", "41 28 00 00 FF FE", {1050, -2}},
      {{.model = "gel90", .file = "g60"}, "3,0,2\n1,AIREG,f2,1", "41 28 00 00", {10.5}},
      {{.model = "alstomp127"}, "3,0,4\n2,AIREG,2,2", "00 07 00 00 00 09", {7, 0}},  // cut short
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.relay.model + " " + test.meter);
    Relays line(std::string("1,YCCMD,") + test.meter, {test.relay}, {.sequence = "a"});
    static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[1].Polar = 1;
    line.request();
    line.receive(Rtu(Registers(test.data)));
    for (int i = 0; i < std::ssize(test.values); ++i)
      EXPECT_FLOAT_EQ(line.analog(i), test.values[i]) << i;
  }
}

TEST(RelayEvents, ReachTheirPointsWithTheRelaysTime) {
  const std::string p14x = "49 1F C7 E6 E5 03 ", micom = "00 18 F3 E5 E6 C7 1F 49 ";
  const auto sepam = [](const char* bit, const char* direction) {
    return std::string("08 00 ") + bit + " 00 00 00 " + direction + " 00 " + kTime;
  };
  const auto p12x = [&](const char* codeAndWords, const char* acknowledged = "00 00") {
    return Registers(codeAndWords + std::string(" 00 00 ") + micom + acknowledged);
  };
  const std::string p12xMap =
      "1,SOECMD,7,0,0\n1,PECMD,3,16,9,3,32,24\n1,PECLSCMD,5,1,2,5,3,4\n"
      "4,YX,1,13824,52,0,0,1\n,,1,13824,91,0,0,1\n,,1,15872,7,0,0,1\n,,1,13824,56,0,0,38,1";
  const std::string p14xMap =
      "1,SOECMD,4,0,1\n1,PECMD,3,399,1,4,102,10\n1,PECLSCMD,6,399,2\n2,YX,1,30725,1,,,1\n,,1,513,"
      "300,,,1";
  const std::string fault = "00 01 " + micom + Zeroes(6) + "00 07 ";
  using Step = std::pair<std::string, std::string>;
  const Step p12xEvent{"01 07", "01 07 24"}, p12xFault{"01 07", "01 07 20"};
  const Step p14xStatus{"01 04 00 00 00 01", "01 04 02 00 04"},
      p14xSelect{"01 06 01 8F 00 01", "01 06 01 8F 00 01"};
  const struct {
    const char* model;
    std::string meter;
    std::vector<Step> steps;
    Texts events;
    std::string next;  // the acknowledgement, or the status again
  } cases[] = {
      {"sepam40",
       "1,SOECMD,3,64,1\n1,PECMD,3,64,25\n1,PECLSCMD,6,0,1\n16,YX,1,257,1,,,16",
       {{"01 03 00 40 00 01", Registers("09 00")},
        {"01 03 00 40 00 01", Registers("09 04")},
        {"01 03 00 40 00 19",
         Registers("09 04 " + sepam("10 12", "01") + sepam("10 22", "01") + sepam("10 1F", "00"))}},
       {"2=1" + kWhen, "15=0" + kWhen},
       "01 06 00 40 09 00"},
      {"abb",
       "1,SOECMD,20,0,1\n1,PECMD,20,0,1\n4,YX,1,9,5,,,4",
       {{"01 14 07 06 00 02 00 00 00 01", "01 14 04 03 06 00 01"},
        {"01 14 07 06 00 0C 00 03 00 0B",
         "01 14 18 17 06 00 09 00 00 00 07 " + Zeroes(8) + "98 F3 E5 E6 C7 1F 49 00"}},
       {"2=1" + kWhen},
       "01 14 07 06 00 02 00 00 00 01"},
      {"alstomp63x",
       "1,SOECMD,7,0,0\n1,PECMD,3,16,9\n1,PECLSCMD,6,1024,1\n4,YX,1,9,5,,,4",
       {{"01 03 04 00 00 01", Registers("00 00")},
        {"01 07", "01 07 04"},
        {"01 03 00 10 00 09", Registers("00 00 00 01 09 06 00 00 " + micom + "00 00")}},
       {"1=1" + kWhen},
       "01 06 04 00 00 01"},
      {"alstomp63x",
       "1,SOECMD,7,0,0\n1,PECMD,3,16,9\n1,PECLSCMD,6,1024,1\n4,YX,1,9,5,,,4",
       {{"01 03 04 00 00 01", Registers("10 00")},
        {"01 07", "01 07 04"},
        {"01 03 00 10 00 09", Registers("00 00 00 00 09 06 00 00 " + micom + "00 00")}},
       {"1=0" + kWhen},
       "01 07"},
      {"alstomp143",
       p14xMap,
       {p14xStatus,
        p14xSelect,
        {"01 04 00 66 00 0A", "01 04 14 " + p14x + "63 00 " + Zeroes(6) + "02 01 81 2C 00 00"}},
       {"1=1 1999-03-05 06:07:08.009"},
       "01 06 01 8F 00 02"},
      // The first state of a status word is no event.
      {"alstomp143",
       p14xMap,
       {p14xStatus,
        p14xSelect,
        {"01 04 00 66 00 0A", "01 04 14 " + p14x + "17 00 00 00 00 00 00 01 78 05 " + Zeroes(4)},
        {"01 06 01 8F 00 02", "01 06 01 8F 00 02"},
        p14xStatus,
        p14xSelect,
        {"01 04 00 66 00 0A", "01 04 14 " + p14x + "18 00 00 00 00 00 00 02 78 05 " + Zeroes(4)}},
       {"0=0" + kWhen},
       "01 06 01 8F 00 02"},
      {"alstomp127",
       p12xMap,
       {p12xEvent, {"01 03 00 10 00 09", p12x("00 34 00 08 00 04")}},
       {"0=1" + kWhen},
       "01 05 00 01 00 02"},
      {"AlstomP127CN",
       p12xMap,
       {p12xEvent, {"01 03 00 10 00 09", p12x("00 34 00 08 00 04", "00 01")}},
       {"0=0" + kWhen},
       "01 07"},
      {"alstomp127",
       p12xMap,
       {p12xEvent, {"01 03 00 10 00 09", p12x("00 00 00 00 00 00")}},
       {},
       "01 07"},
      {"alstomp12x",
       p12xMap,
       {p12xEvent, {"01 03 00 10 00 09", p12x("00 00 00 00 00 00")}},
       {},
       "01 05 00 01 00 02"},
      {"alstomp52x",
       p12xMap,
       {p12xEvent, {"01 03 00 10 00 09", p12x("00 5B 20 00 10 00")}},
       {"1=0" + kWhen},
       "01 05 00 01 00 02"},
      {"p127v15",
       p12xMap,
       {p12xEvent, {"01 03 00 10 00 09", p12x("00 38 00 40 00 00")}},
       {"3=1" + kWhen},
       "01 05 00 01 00 02"},
      {"alstomp127",
       p12xMap,
       {p12xFault, {"01 03 00 20 00 18", Registers(fault + Zeroes(30))}},
       {"2=1" + kWhen},
       "01 05 00 03 00 04"},
      {"alstomp127",
       p12xMap,
       {p12xFault, {"01 03 00 20 00 18", Registers(fault + Zeroes(12))}},
       {},
       "01 07"},
      {"alstomp92x",
       p12xMap,
       {p12xFault,
        {"01 03 00 20 00 18", Registers("00 01 " + micom + Zeroes(6) + "00 5B " + Zeroes(12))}},
       {"1=1" + kWhen},
       "01 05 00 03 00 04"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model + (": " + test.steps.back().second));
    Relays line(test.model, test.meter, "e");
    Texts events;
    for (const auto& [request, reply] : test.steps) {
      line.exchange(request, reply);
      std::ranges::copy(line.events(), std::back_inserter(events));
    }
    EXPECT_EQ(events, test.events);
    EXPECT_EQ(line.request(), test.next);
  }
}

TEST(RelayEvents, AnInputThatAPollSawChangeFirstStillHasItsEvent) {
  Relays line("alstomp127", "1,YAOXINCMD,3,16,1\n1,SOECMD,3,100,9\n2,YX,1,16,80,1,0,2", "de");
  line.port().devices[0].wInputEventCode = 80;
  const std::string event = Registers("00 50 00 00 00 02 00 00 00 " + kTime + "00 01");
  line.exchange("01 03 00 10 00 01", Registers("00 00"));
  line.exchange("01 03 00 64 00 09", Registers(Zeroes(18)));
  line.exchange("01 03 00 10 00 01", Registers("00 02"));
  EXPECT_EQ(line.digital(1), 1);
  line.heard();
  line.exchange("01 03 00 64 00 09", event);
  EXPECT_EQ(line.events(), Texts{"1=1" + kWhen});
  // The host gets the reply itself too, behind its length and its flag.
  EXPECT_EQ(line.heardSoon(), Texts{"37: 18 00 00 00 00 " + Rtu(event)});
}

TEST(RelayEvents, AnHltsPointsStandBehindThoseOfItsNeighbour) {
  Relays line(
      "1,YAOXINCMD,2,0,8\n1,SOECMD,3,100,10",
      {{.address = 2, .model = "hlt_fm100_2"}, {.model = "hlt_fm100_2", .eventsAreStates = true}},
      {.sequence = "e"});
  line.port().devices[1].di = kit::Share::Of(5, 8);  // as behind a smaller device
  line.exchange("02 03 00 64 00 0A", "02 03 00");
  const std::string time = " 01 18 03 05 06 07 08 00 09 ";
  line.exchange("01 03 00 64 00 0A", Registers("08" + time + "03" + time));
  EXPECT_EQ(line.events(), Texts{"8=1" + kWhen});
  EXPECT_EQ(line.digital(8), 1);
}

TEST(RelayEvents, AnF650IsReadSeventeenAtATimeAndAfterAClearing) {
  Relays line("gef650", "1,SOECMD,3,100,1", "e");
  const auto counts = [&](const char* count) {
    line.exchange("01 03 00 64 00 01", Registers(count));
  };
  counts("01 0C");
  counts("01 20");
  line.exchange("01 03 FE 0C 00 77", "01 03 00");
  counts("01 20");
  line.exchange("01 03 FE 1D 00 15", "01 03 00");
  counts("01 20");
  counts("00 00");
  counts("00 01");
  line.exchange("01 03 FD 00 00 07", "01 03 00");
}

struct L90Events : testing::Test {
  void counts(unsigned total, unsigned held) {
    line.exchange("01 03 30 00 00 06", Registers(Dword(total) + Dword(held) + Dword(0)));
  }
  void named(const std::string& name) {
    const std::string even = name + std::string(name.size() % 2, '\0');
    line.echo(kit::Format("01 10 31 00 00 %02zX %02zX ", even.size() / 2, even.size()) +
              HexOf(even));
  }
  void block(unsigned position, const std::string& text, bool last) {
    line.exchange(kBlock, Registers(Dword(position) + kit::Format("00 %02zX ", text.size()) +
                                    HexOf(text) + (last ? "00" : "")));
  }
  static std::string Event(const std::string& rest) {
    return "SHORT_EVENT,12,mar 05 2024 06:07:" + rest + "\r\n";
  }

  static constexpr char kBlock[] = "01 03 32 00 00 7D";
  Relays line{"gel90",
              "1,SOECMD,3,12288,6\n1,GEEVENT,16,12544,1\n1,PECMD,3,12800,125\n1,PECLSCMD,5,5,1\n1,"
              "GENUM,500,20\n4,YX,1,6698,1,,,4",
              "e"};
};

TEST_F(L90Events, AreReadFromAFileInWhichABadLineCostsOnlyItself) {
  counts(120, 100);
  counts(123, 100);
  named("EVT121.TXT");
  const std::string text = "FORMAT,SHORT_EVENT,Number,Time\r\n" + Event("07.000000,1A2A") +
                           Event("08.009999,1A2B,Trip") + Event("09.000000,1a2c,Close");
  block(0, text.substr(0, text.size() - 20), false);
  EXPECT_EQ(line.events(), Texts{"1=1" + kWhen});
  block(99, text.substr(text.size() - 20), true);
  EXPECT_EQ(line.events(), Texts{"2=1 2024-03-05 06:07:09.000"});
  counts(123, 100);
  counts(10, 10);  // it counts anew
  counts(300, 100);
  named("EVT201.TXT");
}

TEST_F(L90Events, TheFirstOneAfterAClearingIsRead) {
  counts(499, 100);
  counts(500, 100);
  named("EVT500.TXT");
  block(0, Event("08.0,1A2B,"), true);
  line.exchange("01 05 00 05 FF 00", "01 85 04");  // not cleared, so nothing is read twice
  counts(501, 100);
  named("EVT501.TXT");
  block(0, Event("09.0,1A2B,"), true);
  line.echo("01 05 00 05 FF 00");
  counts(1, 1);
  named("EVT1.TXT");
}

TEST_F(L90Events, AFileThatFailsIsAskedForAgain) {
  counts(1, 1);
  for (const char* failure : {"01 83 02", "", "01 03 08 00 00 00 00 00 F4 41 42"}) {
    counts(2, 2);
    named("EVT2.TXT");
    line.exchange(kBlock, failure);
  }
  counts(2, 2);
}

TEST(RelayEvents, TodayAndYesterdayAreRecent) {
  const Relays firstOfMarch("gel90", "");
  const auto recent = [](int year, int month, int day) {
    const std::tm time{.tm_mday = day, .tm_mon = month - 1, .tm_year = year - 1900};
    return ModbusIsSoeTimeMoreOneDay(&time);
  };
  EXPECT_TRUE(recent(2024, 3, 1) && recent(2024, 2, 28));
  EXPECT_FALSE(recent(2024, 2, 27) || recent(2023, 3, 1) || recent(2024, 1, 31));
}

// Whatever is asked gets a reply of the right shape with anything in it.
TEST(Relays, SurviveAnyContent) {
  const std::string meter =
      "1,YCCMD,3,0,9\n4,AIREG,f2,1,3,1,1,1,3,1\n1,YAOXINCMD,3,0,2\n1,YMCMD,3,0,4\n1,PECMD,3,16,9,3,"
      "32,24\n"
      "1,PECLSCMD,6,1,1,6,2,2\n1,GEEVENT,16,12544,1\n1,PFCMD,3,100,9\n32,YX,1,1,1,1,1,32\n"
      "1,SETTING,4\n,,100,3,2\n,,102,10,4\n,,106,12,4\n,,110,2,1\n";
  std::mt19937 random(16);
  for (const std::string model :
       {"gef650", "gel90", "sepam20", "sepam83", "hlt_fm100_2", "sel551", "abb", "alstomp63x",
        "alstomp143", "alstomp24x", "alstomp127", "alstomp12x", "alstomp92x", "p127v15"}) {
    SCOPED_TRACE(model);
    const bool bare =
        model.find("p12") != model.npos || model == "alstomp63x" || model == "alstomp92x";
    const std::string status = bare ? "7,0,0" : "3,5,9";
    Relays line(meter + "1,SOECMD," + status + "\n1,WAVECMD," + status +
                    ",3,300,4,3,600,9,3,900,9,3,1200,9,6,1500,9",
                {{.model = model, .file = model == "alstomp24x" ? "packed" : "noncompress"}},
                {.sequence = "adpewwwww"});
    for (int turn = 0; turn < 600; ++turn) {
      if (turn % 40 == 39) line.ask(turn % 80 == 39 ? 1 : 13, "11");
      std::vector<BYTE> reply = FromHex(line.request());
      ASSERT_GE(reply.size(), 2U);
      const auto any = [&] {
        return static_cast<BYTE>(random() % 8 == 0 ? random() : random() % 5);
      };
      if (reply[1] == 3) {
        reply = {1, 3, static_cast<BYTE>(random() % 4 == 0 ? random() : 60)};
        std::generate_n(std::back_inserter(reply), +reply[2], any);
      } else {
        reply.resize(reply[1] == 7 ? 3 : 6, static_cast<BYTE>(random()));
      }
      line.receive(Rtu(ToHex(reply.data(), reply.size())));
    }
    EXPECT_TRUE(line.port().devices[0].watch.online());
  }
}

}  // namespace
