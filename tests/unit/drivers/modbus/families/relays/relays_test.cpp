// Clocks, values and events of protection relays.
#include <ctime>
#include <random>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/modbus.h"
#include "point/known.h"
#include "point/tables.h"
#include "route/commands.h"
#include "unit/drivers/modbus/families/relays/relaybench.h"

namespace {

// The moment that kTime spells in hexadecimal: 0x1F49 is 8009 ms, or 8.009 s. The tests send the
// one and expect the other.
const std::string kWhen = " 2024-03-05 06:07:08.009";
const std::string kTime = "18 03 05 06 07 1F 49 ";

// Puts the test clock just before kWhen, marks the relays as answering except the one at address
// silent, and then has the time sent on port 0.
void SetClocks(int silent = 0) {
  std::tm tuesday{
      .tm_sec = 8, .tm_min = 7, .tm_hour = 6, .tm_mday = 5, .tm_mon = 2, .tm_year = 124};
  constexpr double kTick = 0.03;  // in which the frame leaves
  // The step is a difference from the present test time. It aims at 8.0095 s when the frame
  // leaves; the extra half millisecond keeps rounding errors from turning 009 into 008.
  StepTestClock(static_cast<double>(std::mktime(&tuesday)) + 0.0095 - kTick - TimeOfDay());
  // Without a recent answer a relay counts as silent, and setting its clock is skipped.
  for (auto& relay : static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo)->devices)
    if (relay.m_u8DevAddr != silent) relay.watch.answered(TimeEx2());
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
  // With no polling sequence, whatever leaves belongs to the clock, so the empty request at the
  // end shows that nothing was sent beyond the listed frames. The frames stay unanswered. For the
  // P143 this makes the time leave about a second after the enabling write: 0x2345 is 9029 ms
  // instead of 8009, so the time is taken as the frame goes out.
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Relays line(test.model, std::string("1,CHKTIMECMD,") + test.registers);
    // Mode 1 turns the bytes around. The P24x also puts the weekday above the day: 0x45 is 2 << 5
    // | 5, Tuesday the 5th.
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
  // Only the first word of the password is sent, filled with blanks to eight characters.
  const std::string code = "01 10 4E 1F 00 04 08 41 42 43 44 20 20 20 20";
  SetClocks();
  // The reply names register 4E20 instead of 4E1F, so the code doesn't count as accepted and no
  // time follows.
  line.exchange(code, "01 10 4E 20 00 04");
  EXPECT_EQ(line.request(), "");
  SetClocks();
  line.echo(code);
  // The low byte of the milliseconds is left open, as the exchange of the code takes some time.
  EXPECT_THAT(line.request(),
              testing::MatchesRegex("01 10 08 00 00 04 08 .. 1F 07 06 05 03 18 00"));
}

TEST(RelayClocks, ABroadcastEnablesOnlyP14xThatHaveNotAgreedYet) {
  Relays line("1,CHKTIMECMD,16,2048,4", {{.model = "alstomp143"}, {.address = 2, .model = "gel90"}},
              {.sequence = "", .broadcast = true});
  // In the first round the P143 is told to take the time before the broadcast goes to address 0.
  // It has agreed by the second round, and the GE relay is never asked to.
  for (const bool first : {true, false}) {
    SetClocks();
    if (first) line.echo("01 06 01 31 00 01");
    EXPECT_THAT(line.request(),
                testing::MatchesRegex("00 10 08 00 00 04 08 00 18 03 05 06 07 1F .."));
    EXPECT_EQ(line.request(), "");
  }
}

TEST(RelayClocks, ASilentRelayIsNotToldToTakeTheTime) {
  const struct {
    const char* model;
    bool broadcast;
    const char* first;
    const char* second;
  } cases[] = {{"alstomp143", false, "02 06 01 31 00 01", "02 10 08 00"},
               {"alstomp143", true, "02 06 01 31 00 01", "00 10 08 00"},
               {"alstomp14x-46u", false, "02 10 4E 1F 00 04", "02 10 08 00"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model + std::string(test.broadcast ? ", all at once" : ""));
    Relays line("1,CHKTIMECMD,16,2048,4",
                {{.model = test.model, .password = "ABCD EFGH"},
                 {.address = 2, .model = test.model, .password = "ABCD EFGH"}},
                {.sequence = "", .broadcast = test.broadcast});
    // Relay 1 is the silent one, so the first frame already goes to relay 2.
    SetClocks(1);
    const std::string first = line.request();
    EXPECT_THAT(first, testing::StartsWith(test.first));
    // The first six bytes are the confirmation, for function 6 as well as for function 16.
    line.receive(Rtu(first.substr(0, 17)));
    EXPECT_THAT(line.request(), testing::StartsWith(test.second));
  }
}

TEST(RelayClocks, OfSilentRelaysHoldNoControlUp) {
  std::vector<MeterLine> relays;
  for (int i = 1; i <= 7; ++i) relays.push_back({.address = i, .model = "alstomp143"});
  Relays line("1,CHKTIMECMD,16,2048,4\n1,YKCMD,5,1,0,16,0,0,1,16,65280,0", relays,
              {.sequence = ""});
  // With three retries, asking the six silent relays first would keep the control waiting through
  // many timeouts.
  SioParam[0].m_psVelox->Retry = 3;
  line.port().devices[0].watch.answered(TimeEx2());
  ModbusSendSystemTime(0);
  YKYT_PARAM close{2, 1, 1, kTowardsDevice};
  SendYkYtCommand2(0, &close);
  Texts asked;
  // The control must be among the first three requests. The reply is built from the first four
  // bytes and the value 00 01, which confirms the enabling write.
  for (int i = 0; i < 3; ++i) {
    asked.push_back(line.request().substr(0, 11));
    if (asked.back().starts_with("01")) line.receive(Rtu(asked.back() + " 00 01"));
  }
  EXPECT_THAT(asked, testing::Contains("01 05 00 10"));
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
      {{.model = "gel90"}, "3,0,2\n1,AIREG,f2,1", "4C BE BC 20", {1e10}},  // 100 MW
      {{.model = "gel90"}, "3,0,2\n1,AIREG,f2,1", "3F 07 AE 14", {53}},    // 0.53
      {{.model = "gel90", .file = "g60"}, "3,0,2\n1,AIREG,f2,1", "41 28 00 00", {10.5}},
      {{.model = "alstomp127"}, "3,0,4\n2,AIREG,2,2", "00 07 00 00 00 09", {7, 0}},  // cut short
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.relay.model + " " + test.meter);
    Relays line(std::string("1,YCCMD,") + test.meter, {test.relay}, {.sequence = "a"});
    // The second point is signed, so FF FE is -2 there. The first one stays unsigned: 88 B8 is
    // 35000.
    static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[1].Polar = 1;
    line.request();
    // The word order depends on the maker. "00 00 41 20" is 10 on the P127 and "41 20 00 00" is 10
    // on the P143. There, three registers are a signed number and its factor: FF FE with 00 00 00
    // 10 is -2 * 16 = -32. The GE values are multiplied by 100, so 10.5 becomes 1050, except with
    // the g60 file.
    line.receive(Rtu(Registers(test.data)));
    for (int i = 0; i < std::ssize(test.values); ++i)
      EXPECT_FLOAT_EQ(line.analog(i), test.values[i]) << i;
  }
}

// Its data is as long as a length of one byte can't tell.
TEST(RelayValues, AP14xSendsLongRepliesOnTcp) {
  for (const char* model : {"alstomp143", "alstomp24x", "alstomp14x-46u", "alstomp44x-70j"}) {
    SCOPED_TRACE(model);
    Master line("1,YCCMD,3,0,127", {{.model = model}}, {.sequence = "a", .tcp = true});
    std::string asked = line.request();
    // Some models want the access code before they are read. Its confirmation repeats the
    // transaction number and the six bytes behind the TCP header.
    if (!asked.ends_with("01 03 00 00 00 7F")) {  // the access code
      line.receive(asked.substr(0, 5) + " 00 00 00 06 " + asked.substr(18, 17));
      asked = line.request();
    }
    // The length 01 01 is 257: address, function, byte count and 254 bytes of data. The 127
    // registers are two more than the standard allows.
    line.receive(asked.substr(0, 5) + " 00 00 01 01 01 03 FE 00 07 " + Zeroes(252));
    EXPECT_EQ(line.analog(0), 7);
  }
}

TEST(RelayEvents, ReachTheirPointsWithTheRelaysTime) {
  // The upper bits of these bytes are flags and must be masked: E5 is day 5, E6 hour 6, C7 minute
  // 7 and F3 month 3. The year of a P14x follows separately, where 63 is 99 and means 1999, and 18
  // means 2024.
  const std::string p14x = "49 1F C7 E6 E5 03 ", micom = "00 18 F3 E5 E6 C7 1F 49 ";
  // An event takes eight registers, so the 25 that are read are a head and three events. The head
  // holds the number of the exchange and the count of waiting events.
  const auto sepam = [](const char* bit, const char* direction) {
    return std::string("08 00 ") + bit + " 00 00 00 " + direction + " 00 " + kTime;
  };
  // The words are the event's code and two states. The last word tells whether the relay has had
  // its acknowledgement already; with 00 01 no other is sent.
  const auto p12x = [&](const char* codeAndWords, const char* acknowledged = "00 00") {
    return Registers(codeAndWords + std::string(" 00 00 ") + micom + acknowledged);
  };
  // The points are found by code: 0x34 is 52 and belongs to point 0, 0x5B is 91 and belongs to
  // point 1, and code 7 of the fault record belongs to point 2.
  const std::string p12xMap =
      "1,SOECMD,7,0,0\n1,PECMD,3,16,9,3,32,24\n1,PECLSCMD,5,1,2,5,3,4\n"
      "4,YX,1,13824,52,0,0,1\n,,1,13824,91,0,0,1\n,,1,15872,7,0,0,1\n,,1,13824,56,0,0,38,1";
  const std::string p14xMap =
      "1,SOECMD,4,0,1\n1,PECMD,3,399,1,4,102,10\n1,PECLSCMD,6,399,2\n2,YX,1,30725,1,,,1\n,,1,513,"
      "300,,,1";
  // The head of a fault record is 18 bytes long. With 30 more it fills the 24 registers that are
  // asked for. With 12 more it is too short for a P127, though the same length is enough for a
  // P92x.
  const std::string fault = "00 01 " + micom + Zeroes(6) + "00 07 ";
  using Step = std::pair<std::string, std::string>;
  // Bit 04 of the status announces an event and bit 20 a fault record. When both are set, as in
  // 24, the event is read first.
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
      // Nobody has said that an event waits: one may come after this reply.
      {"alstomp12x",
       "1,SOECMD,3,16,9\n1,PECLSCMD,5,1,2",
       {{"01 03 00 10 00 09", p12x("00 00 00 00 00 00")}},
       {},
       "01 03 00 10 00 09"},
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
    // Events are fetched after every step, so the list shows them in the order in which the
    // replies brought them.
    for (const auto& [request, reply] : test.steps) {
      line.exchange(request, reply);
      std::ranges::copy(line.events(), std::back_inserter(events));
    }
    EXPECT_EQ(events, test.events);
    // This tells an event that is acknowledged from one that isn't: the next request is either the
    // acknowledgement or the status again.
    EXPECT_EQ(line.request(), test.next);
  }
}

// Masters show the event until the relay's state follows. That of a short pick-up is back by then.
TEST(RelayEvents, OfABeginningAloneStandUntilTheStateIsRead) {
  const struct {
    const char* model;
    const char* meter;
    std::vector<std::pair<std::string, std::string>> steps;
    bool tellsEnds = false;
  } cases[] = {
      {"abb",
       "1,SOECMD,20,0,1\n1,PECMD,20,0,1\n4,YX,1,9,5,,,4",
       {{"01 14 07 06 00 02 00 00 00 01", "01 14 04 03 06 00 01"},
        {"01 14 07 06 00 0C 00 03 00 0B",
         "01 14 18 17 06 00 09 00 00 00 05 " + Zeroes(8) + "98 F3 E5 E6 C7 1F 49 00"}}},
      {"gel90",
       "1,SOECMD,3,0,6\n1,GEEVENT,16,12544,1\n1,PECMD,3,50,125\n4,YX,1,6698,1,,,4",
       {{"01 03 00 00 00 06", Registers(Zeroes(12))},
        {"01 03 00 00 00 06", Registers(Dword(1) + Dword(1) + Zeroes(4))},
        {"01 10 31 00 00 04 08 " + HexOf("EVT1.TXT"), "01 10 31 00 00 04"},
        {"01 03 00 32 00 7D",
         Registers(Zeroes(4) + "00 31 " +
                   HexOf("SHORT_EVENT,1,Mar 05 2024 06:07:08.009000,1A2A,\r\n") + "00")}}},
      {"alstomp127",
       "1,SOECMD,7,0,0\n1,PECMD,3,16,9,3,32,24\n4,YX,1,15872,7,,,4",
       {{"01 07", "01 07 20"},
        {"01 03 00 20 00 18",
         Registers("00 01 00 18 F3 E5 E6 C7 1F 49 " + Zeroes(6) + "00 07 " + Zeroes(30))}}},
      {"alstomp63x",
       "1,SOECMD,7,0,0\n1,PECMD,3,16,9\n4,YX,1,9,5,,,4",
       {{"01 03 04 00 00 01", Registers("10 00")},
        {"01 07", "01 07 04"},
        {"01 03 00 10 00 09", Registers("00 00 00 01 09 05 00 00 00 18 F3 E5 E6 C7 1F 49 00 00")}},
       true},
  };
  for (const auto& test : cases)
    for (const bool lasts : {false, true}) {
      SCOPED_TRACE(test.model);
      Relays line(test.model, test.meter, "e");
      // The point starts at 0, so the event, which tells 1, differs from the last known state.
      line.setDigital(0, 0);
      for (const auto& [request, reply] : test.steps) line.exchange(request, reply);
      EXPECT_EQ(line.events(), Texts{"0=1" + kWhen});
      EXPECT_TRUE(IsEventAhead(0, 0));
      line.setDigital(0, lasts);
      // A state of 1 settles the event in any case. A state of 0 settles it too, unless the relay
      // also reports ends: then the end is still to come and the event stays ahead.
      EXPECT_EQ(IsEventAhead(0, 0), test.tellsEnds && !lasts);
    }
}

TEST(RelayEvents, AnInputThatAPollSawChangeFirstStillHasItsEvent) {
  Relays line("alstomp127", "1,YAOXINCMD,3,16,1\n1,SOECMD,3,100,9\n2,YX,1,16,80,1,0,2", "de");
  // Code 80, the 00 50 of the reply, marks an event of the inputs. Its state word has a bit for
  // each input, and 00 02 is the second.
  line.port().devices[0].wInputEventCode = 80;
  const std::string event = Registers("00 50 00 00 00 02 00 00 00 " + kTime + "00 01");
  line.exchange("01 03 00 10 00 01", Registers("00 00"));
  line.exchange("01 03 00 64 00 09", Registers(Zeroes(18)));
  // The poll is first to see the input closed. The point follows at once, but the event that comes
  // later must still be told with the relay's time.
  line.exchange("01 03 00 10 00 01", Registers("00 02"));
  EXPECT_EQ(line.digital(1), 1);
  // This drops what the host has heard so far, so that the forwarded reply stands alone below.
  line.heard();
  line.exchange("01 03 00 64 00 09", event);
  EXPECT_EQ(line.events(), Texts{"1=1" + kWhen});
  // The host gets the reply itself too, behind its length and its flag.
  EXPECT_EQ(line.heardSoon(), Texts{"37: 18 00 00 00 00 " + Rtu(event)});
}

// An IEC 61850 server reads the state that an event has brought.
TEST(RelayEvents, OfAnInvertedContactTellItsComplement) {
  // The relay sends the same bytes both times. With the flag set, the event and the point must
  // both show the complement, or a reader of the point would contradict the event.
  for (const bool inverted : {false, true}) {
    SCOPED_TRACE(inverted);
    Relays line("alstomp127", "1,YAOXINCMD,3,16,1\n1,SOECMD,3,100,9\n2,YX,1,16,1\n,,1,13824,80\n",
                "de");
    SetIec61850servercommid(1);
    static_cast<DI_DEF*>(SioParam[0].m_psVelox->DiPtr)[1].bInvertFlag = inverted;
    line.exchange("01 03 00 10 00 01", Registers("00 00"));
    line.exchange("01 03 00 64 00 09", Registers("00 50 00 00 00 02 00 00 00 " + kTime + "00 01"));
    EXPECT_EQ(line.events(), Texts{(inverted ? "1=0" : "1=1") + kWhen});
    EXPECT_EQ(line.digital(1), !inverted);
    // The setting isn't part of the bench, so it is put back for the tests that follow.
    SetIec61850servercommid(-1);
  }
}

// A relay that nobody has set tells zeros.
TEST(RelayEvents, WithoutATimeHaveHappenedNow) {
  Relays line("alstomp127", "1,YAOXINCMD,3,16,1\n1,SOECMD,3,100,9\n2,YX,1,16,80,1,0,2", "de");
  line.port().devices[0].wInputEventCode = 80;
  line.exchange("01 03 00 10 00 01", Registers("00 00"));
  for (const char* state : {"00 02", "00 00", "00 02"}) {
    // A minute passes before each event, so a time kept from the previous one would show.
    AdvanceTestClock(60);
    line.exchange("01 03 00 64 00 09", Registers(std::string("00 50 00 00 ") + state +
                                                 " 00 00 00 00 00 00 00 00 00 00 00 00 01"));
    const DAY_TIME now = LocalNow();
    EXPECT_THAT(line.events(), testing::ElementsAre(testing::StartsWith(
                                   Format("1=%d %d-%02d-%02d %02d:%02d", state[4] != '0', now.Year,
                                          now.Month, now.Day, now.Hour, now.Min))));
    // The poll brings the same state, so that the next event is a change again.
    line.exchange("01 03 00 10 00 01", Registers(state));
  }
}

// Nobody has set this relay, either. Its last event stays when it is acknowledged.
TEST(RelayEvents, WithoutATimeAreToldOnceForEachTrip) {
  Relays line("alstomp127", "1,SOECMD,3,100,9\n1,PECLSCMD,5,1,2\n1,YX,1,13824,52", "e");
  for (int trip = 0; trip < 2; ++trip)
    for (const char* acknowledged : {"00 00", "00 01", "00 01"}) {
      // The last word is the only difference between the replies. 00 00 stands for a trip that
      // hasn't been acknowledged and is told, even though its bytes equal those of the previous
      // trip. The repeated 00 01 is silent.
      const bool news = acknowledged[4] == '0';
      line.exchange("01 03 00 64 00 09",
                    Registers("00 34 00 00 00 04 " + Zeroes(10) + acknowledged));
      EXPECT_EQ(line.events().size(), news ? 1U : 0U);
      if (news) line.echo("01 05 00 01 00 02");
    }
}

// Relay 2 shows its old event again and again, and relay 1 has none.
TEST(RelayEvents, AreTheirOwnRelaysHoweverOften) {
  // With eventsAreStates the events also set the points, which is what could mix up the two relays
  // here.
  const MeterLine first{.model = "alstomp127", .eventsAreStates = true};
  MeterLine second = first;
  second.address = 2;
  Relays line("1,SOECMD,3,100,9\n1,PECLSCMD,5,1,2\n1,YX,1,13824,52", {first, second},
              {.sequence = "e", .rest = "5"});
  for (int i = 0; i < 6; ++i) {
    const bool trips = line.request().starts_with("02");
    // Relay 2 repeats its acknowledged trip, while relay 1 answers with zeros. After three rounds
    // the trip must show on the point of relay 2 alone.
    line.receive(Rtu(trips ? "02 03 12 00 34 00 00 00 04 " + Zeroes(10) + "00 01"
                           : "01 03 12 " + Zeroes(18)));
  }
  EXPECT_EQ(line.di(0).DiState, 0);
  EXPECT_EQ(line.di(1).DiState, 1);
}

TEST(RelayEvents, NoEventOpensNoInput) {
  // The input is mapped to code 0. A reply of zeros would fit it and open it if code 0 weren't
  // taken for no event.
  Relays line("alstomp12x", "1,YAOXINCMD,3,16,1\n1,SOECMD,3,100,9\n1,YX,1,16,0,1,0,1", "de");
  line.exchange("01 03 00 10 00 01", Registers("00 01"));
  line.exchange("01 03 00 64 00 09", Registers(Zeroes(18)));
  EXPECT_EQ(line.digital(0), 1);
  EXPECT_EQ(line.events(), Texts{});
}

TEST(RelayEvents, AnHltsPointsStandBehindThoseOfItsNeighbour) {
  Relays line(
      "1,YAOXINCMD,2,0,8\n1,SOECMD,3,100,15",
      {{.address = 2, .model = "hlt_fm100_2"}, {.model = "hlt_fm100_2", .eventsAreStates = true}},
      {.sequence = "e"});
  // The second relay has the points 5 to 12. Code 3 lands on point 5 + 3 = 8, while code 8 would
  // be 13, beyond its share, and yields nothing.
  line.port().devices[1].di = kit::Share::Of(5, 8);  // as behind a smaller device
  line.exchange("02 03 00 64 00 0F", "02 03 00");
  const std::string time = " 01 18 03 05 06 07 08 00 09 ";
  const std::string empty = Zeroes(10);
  // An entry is ten bytes long: code, state and eight bytes of time. Two of them and ten zeros
  // fill the 15 registers.
  line.exchange("01 03 00 64 00 0F", Registers("08" + time + "03" + time + empty));
  EXPECT_EQ(line.events(), Texts{"8=1" + kWhen});
  EXPECT_EQ(line.digital(8), 1);
}

// The relay removes its oldest event with every acknowledgement that reaches it.
TEST(RelayEvents, OfAMicomAreReadAndAcknowledgedOnceWhenRepliesAreLate) {
  const std::string micom = "00 18 F3 E5 E6 C7 1F 49 ";
  const struct {
    const char* model;
    const char* clearing;
    std::vector<std::pair<std::string, std::string>> steps;
    const char* acknowledgement;
  } cases[] = {
      {"alstomp127",
       "5,1,2",
       {{"01 07", "01 07 04"},
        {"01 03 00 10 00 09", Registers("00 34 00 08 00 04 00 00 " + micom + "00 00")}},
       "01 05 00 01 00 02"},
      {"alstomp63x",
       "6,1024,1",
       {{"01 03 04 00 00 01", Registers("00 00")},
        {"01 07", "01 07 04"},
        {"01 03 00 10 00 09", Registers("00 00 00 01 34 01 00 00 " + micom + "00 00")}},
       "01 06 04 00 00 01"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Relays line(test.model,
                std::string("1,SOECMD,7,0,0\n1,PECMD,3,16,9\n1,PECLSCMD,") + test.clearing +
                    "\n1,YX,1,13824,52,,,1\n,,1,52,1,,,1",
                "e");
    SioParam[0].m_psVelox->Retry = 3;
    const auto& [event, reply] = test.steps.back();
    for (const auto& [asked, answer] : test.steps)
      line.exchange(asked, asked == event ? "" : answer);
    line.exchange(event, reply);
    // This is the late answer to the first request. It must not be handled as a second event.
    line.receive(Rtu(reply));
    line.exchange(test.acknowledgement, "");
    line.run(10s);
    // The acknowledgement got no reply, but sending it again might remove an event that nobody has
    // read yet. Here the three retries must not apply.
    EXPECT_THAT(line.sent(), Not(testing::HasSubstr(test.acknowledgement)));
  }
}

TEST(RelayEvents, ASepamTellsLostOnesAgainUnderTheSameNumber) {
  Relays line("sepam40", "1,SOECMD,3,64,1\n1,PECMD,3,64,25\n1,PECLSCMD,6,0,1\n16,YX,1,257,1,,,16",
              "e");
  // The milliseconds are split into two bytes, so second 1 is 1000, or 03 E8.
  const auto event = [](int second, bool on) {
    return Format("08 00 10 12 00 00 00 %02d 00 18 03 05 06 07 %02X %02X ", on ? 1 : 0,
                  second * 1000 >> 8, second * 1000 & 255);
  };
  // The first five characters are the head, which the relay sends alone at first and then again in
  // front of its table.
  const auto table = [&](const std::string& data) {
    line.exchange("01 03 00 40 00 01", Registers(data.substr(0, 5)));
    line.exchange("01 03 00 40 00 19", Registers(data));
    return line.events();
  };
  const std::string day = " 2024-03-05 06:07:0", two = event(1, true) + event(2, false);
  EXPECT_EQ(table("09 02 " + two), (Texts{"2=1" + day + "1.000", "2=0" + day + "2.000"}));
  // The relay doesn't get the acknowledgement and so keeps its number 09.
  line.exchange("01 06 00 40 09 00", "");
  // The same number returns with the two old events and a new one. Only the third may be told.
  EXPECT_EQ(table("09 03 " + two + event(3, true)), Texts{"2=1" + day + "3.000"});
  line.echo("01 06 00 40 09 00");
  // Number 0A follows the acknowledged 09, so its table counts from the beginning.
  EXPECT_EQ(table("0A 01 " + event(4, false)), Texts{"2=0" + day + "4.000"});
}

// Two lines to one relay, and a host that hears its events.
struct RelayPair : PortBench {
  // Both lines have the same settings and name each other as a pair. The host is on port 2.
  static BenchPort Line(const std::string& model, const std::string& sequence) {
    return {.protocol = "MODBUS",
            .settings = MasterLine{.sequence = sequence}.with({{.model = model}}),
            .pair = "1,2"};
  }
  RelayPair(const std::string& model, const std::string& meter, const std::string& sequence)
      : PortBench({Line(model, sequence),
                   Line(model, sequence),
                   {.protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true}},
                  {{"inf/meter.inf", meter}}) {}

  void exchange(const std::string& asked, const std::string& reply) {
    // The request is expected on the line in charge, so a test reads the same before and after a
    // change.
    const int line = SioParam[0].CurrentPort;
    std::string request;
    for (int i = 0; i < 200 && request.empty(); ++i) {
      run(10ms);
      request = sent(line);
    }
    EXPECT_EQ(request, Rtu(asked));
    if (!reply.empty()) receive(Rtu(reply), line);
  }
  // A change of line within this unit: both ports must agree on which one is current.
  void changeOver() { SioParam[0].CurrentPort = SioParam[1].CurrentPort = 1; }
  // Here another unit takes over for half a second and gives the right back. With twinSends false
  // nobody has the right in between, as when this unit hangs.
  void changeTwins(bool twinSends = true) {
    for (const bool ours : {false, true}) {
      DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = ours;
      DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = !ours && twinSends;
      run(500ms);
    }
  }
};

// The other line's poll sees the change first, but its event is still to come. What the twin's
// poll saw, the twin has told.
TEST(RelayEvents, OfInputsOutliveAChangeOver) {
  for (const bool twin : {false, true}) {
    SCOPED_TRACE(twin ? "twin" : "pair");
    RelayPair pair("alstomp127", "1,YAOXINCMD,3,16,1\n1,SOECMD,3,100,9\n2,YX,1,16,80,1,0,2", "de");
    for (const int line : {0, 1})
      static_cast<MODBUSPORTPARAM*>(SioParam[line].ExtInfo)->devices[0].wInputEventCode = 80;
    const std::string event = Registers("00 50 00 00 00 02 00 00 00 " + kTime + "00 01");
    pair.exchange("01 03 00 10 00 01", Registers("00 00"));
    pair.exchange("01 03 00 64 00 09", Registers(Zeroes(18)));
    // The event is still unread at this point, and the poll on the next line already shows the new
    // state.
    twin ? pair.changeTwins() : pair.changeOver();
    pair.exchange("01 03 00 10 00 01", Registers("00 02"));
    pair.exchange("01 03 00 64 00 09", event);
    SOE_DEF told{};
    // A change of line must not lose the event, as nobody else has told it. After the twin's time
    // it must stay untold, and told keeps its zeros.
    EXPECT_EQ(ProvAndDelGetSoeData(2, &told) != 0, !twin);
    EXPECT_EQ(told.bStatus, twin ? 0 : 1);
  }
}

TEST(RelayEvents, OfAnL90AreReadOnByTheOtherLine) {
  RelayPair pair("gel90", "1,SOECMD,3,12288,6\n1,GEEVENT,16,12544,1\n1,PECMD,3,12800,125", "e");
  const auto counts = [&](unsigned total) {
    pair.exchange("01 03 30 00 00 06", Registers(Dword(total) + Dword(total) + Dword(0)));
  };
  // The first count is only a starting point, from which the second line has to know that event 8
  // is new.
  counts(7);
  pair.changeOver();
  counts(8);
  pair.exchange("01 10 31 00 00 04 08 " + Tidy(HexOf("EVT8.TXT")), "01 10 31 00 00 04");
}

struct F650Events : testing::Test {
  void counts(const char* count) { pair.exchange("01 03 00 64 00 01", Registers(count)); }
  void records(const char* asked, int count) {
    // An entry takes 14 bytes, or seven registers.
    pair.exchange(asked, Registers(Zeroes(14 * static_cast<std::size_t>(count))));
  }
  RelayPair pair{"gef650", "1,SOECMD,3,100,1\n1,YX,1,160,1", "e"};
};

TEST_F(F650Events, AreReadSeventeenAtATimeAndAfterAClearing) {
  // The first count of 0x10C is the starting point. Of the 20 entries up to 0x120, 17 are read at
  // once: 17 * 7 = 119 registers, while 18 would need 126. The address moves by one for an entry:
  // FD00 + 10C is FE0C, and 17 entries later FE1D.
  counts("01 0C");
  counts("01 20");
  records("01 03 FE 0C 00 77", 17);
  counts("01 20");
  records("01 03 FE 1D 00 15", 3);
  counts("01 20");
  // A count of zero means a cleared log, so the next entry is read at FD00.
  counts("00 00");
  counts("00 01");
  records("01 03 FD 00 00 07", 1);
}

TEST_F(F650Events, CountAsReadWhenTheyHaveCome) {
  counts("00 0C");
  counts("00 0E");
  // Without a reply the position stays, and the same two entries are asked for after the next
  // count.
  pair.exchange("01 03 FD 0C 00 0E", "");
  counts("00 0E");
  records("01 03 FD 0C 00 0E", 2);
  counts("00 0F");
  // A refusal moves the position on. Otherwise the missing entry would be asked for without end
  // and hold up the later ones.
  pair.exchange("01 03 FD 0E 00 07", "01 83 02");  // the relay no longer has it
  counts("00 10");
  records("01 03 FD 0F 00 07", 1);
}

TEST_F(F650Events, AreReadOnAfterAChangeOver) {
  counts("00 0C");
  counts("00 0D");
  records("01 03 FD 0C 00 07", 1);
  pair.changeOver();
  // The position is shared by both lines, so 0D is next and 0C isn't read twice.
  counts("00 0E");
  records("01 03 FD 0D 00 07", 1);
}

// A unit that has hung leaves its right for a moment, and finds that nobody has taken it.
TEST_F(F650Events, ThatThisUnitHasReadAreNotToldAgain) {
  counts("00 0C");
  // With nobody in charge, entry 0C was told by no one and is read now. In the second round
  // reading goes on at 0D.
  for (const bool twinSends : {false, true}) {
    SCOPED_TRACE(twinSends);
    pair.changeTwins(twinSends);
    counts(twinSends ? "00 0E" : "00 0D");
    records(twinSends ? "01 03 FD 0D 00 07" : "01 03 FD 0C 00 07", 1);
  }
}

// The twin has told what came while it was in charge, but not what has stopped it.
TEST_F(F650Events, OfTheTwinsTimeAreToldWhenTheyAreNew) {
  const auto record = [](std::uint64_t second) {
    // The time is a 64-bit count of milliseconds, eight bytes behind the state and code.
    return Format("00 01 00 A0 00 01 %016llX ", 1000ULL * second);
  };
  // This is 8826 days and 28800 seconds, which makes 2024-03-01 08:00:00.
  constexpr std::uint64_t kStart = 762595200;  // of the bench, since 2000
  counts("00 0C");
  pair.changeTwins();
  // Twenty entries have come, from 0C to 1F, but only the last 17 are looked at: 0x20 - 17 is
  // 0x0F.
  counts("00 20");
  pair.exchange("01 03 FD 0F 00 77",
                Registers(record(kStart - 3600) + record(kStart + 1) + Zeroes(14 * 15)));
  SOE_DEF told{};
  EXPECT_NE(ProvAndDelGetSoeData(2, &told), 0);
  EXPECT_EQ(told.SoeTime.Hour, 8);
  EXPECT_EQ(ProvAndDelGetSoeData(2, &told), 0);
  counts("00 21");
  records("01 03 FD 20 00 07", 1);

  // Its log is cleared, and its clock is behind.
  counts("00 00");
  counts("00 01");
  // The old time alone no longer keeps an event back, as the comparison with the twin's time
  // doesn't apply to a cleared log.
  pair.exchange("01 03 FD 00 00 07", Registers(record(kStart - 3600)));
  EXPECT_NE(ProvAndDelGetSoeData(2, &told), 0);
}

// It is no news, but nothing else tells the state.
TEST(RelayEvents, OnesThatTheTwinHasToldStillSayHowThePointIs) {
  Relays line("1,SOECMD,3,100,1\n1,YX,1,160,1",
              std::vector<MeterLine>{{.model = "gef650", .eventsAreStates = true}},
              MasterLine{.sequence = "e"});
  const auto happens = [&](const char* count, const char* request, int on, std::uint64_t second) {
    line.exchange("01 03 00 64 00 01", Registers(count));
    line.exchange(request, Registers(Format("00 01 00 A0 00 %02X %016llX", on, 1000ULL * second)));
  };
  constexpr std::uint64_t kStart = 762595200;  // of the bench, since 2000
  line.exchange("01 03 00 64 00 01", Registers("00 10"));
  happens("00 11", "01 03 FD 10 00 07", 1, kStart);
  EXPECT_EQ(line.digital(0), 1);
  // The other unit is in charge for an hour, then this one again. The next event lies ten minutes
  // into that hour.
  for (const int sender : {1, 0}) {
    for (const int unit : {0, 1}) DsDedurizuvu.FendMsg.SendTxdDataFlag[unit] = unit == sender;
    line.run(sender == 1 ? 1h : 1s);
  }
  happens("00 12", "01 03 FD 11 00 07", 0, kStart + 600);
  // The value follows the event to 0, while DiState keeps the 1 of the event that was told here.
  EXPECT_EQ(line.digital(0), 0);
  EXPECT_EQ(line.di(0).DiState, 1);
}

struct L90Events : testing::Test {
  void counts(unsigned total, unsigned held) {
    line.exchange("01 03 30 00 00 06", Registers(Dword(total) + Dword(held) + Dword(0)));
  }
  void named(const std::string& name) {
    // An odd name is filled with a zero, because registers are written in pairs of bytes.
    const std::string even = name + std::string(name.size() % 2, '\0');
    line.echo(Format("01 10 31 00 00 %02zX %02zX ", even.size() / 2, even.size()) + HexOf(even));
  }
  void block(unsigned position, const std::string& text, bool last) {
    // The size doesn't count the closing zero of the last block. It is written with two digits, so
    // a text must stay below 256 characters.
    line.exchange(kBlock, Registers(Dword(position) + Format("00 %02zX ", text.size()) +
                                    HexOf(text) + (last ? "00" : "")));
  }
  static std::string Event(const std::string& rest) {
    return "SHORT_EVENT,12,mar 05 2024 06:07:" + rest + "\r\n";
  }

  static constexpr char kBlock[] = "01 03 32 00 00 7D";
  // The map begins at 6698, or 1A2A, so the codes 1A2A to 1A2D are the points 0 to 3.
  Relays line{"gel90",
              "1,SOECMD,3,12288,6\n1,GEEVENT,16,12544,1\n1,PECMD,3,12800,125\n1,PECLSCMD,5,5,1\n1,"
              "GENUM,500,20\n4,YX,1,6698,1,,,4",
              "e"};
};

TEST_F(L90Events, AreReadFromAFileInWhichABadLineCostsOnlyItself) {
  counts(120, 100);
  counts(123, 100);
  named("EVT121.TXT");
  // The line with 1A2A has no comma behind its code and is the bad one. Milliseconds are cut and
  // not rounded, so 08.009999 becomes 08.009. The code may be in small letters.
  const std::string text = "FORMAT,SHORT_EVENT,Number,Time\r\n" + Event("07.000000,1A2A") +
                           Event("08.009999,1A2B,Trip") + Event("09.000000,1a2c,Close");
  // The cut falls inside the last line, between the seconds and their fraction. That line can only
  // be told once the second block has completed it.
  block(0, text.substr(0, text.size() - 20), false);
  EXPECT_EQ(line.events(), Texts{"1=1" + kWhen});
  block(static_cast<unsigned>(text.size()) - 20, text.substr(text.size() - 20), true);
  EXPECT_EQ(line.events(), Texts{"2=1 2024-03-05 06:07:09.000"});
  counts(123, 100);
  // A smaller total is a new starting point and nothing is read for it.
  counts(10, 10);  // it counts anew
  // Of the 290 new events the relay still holds 100, so the oldest is 300 - 100 + 1 = 201.
  counts(300, 100);
  named("EVT201.TXT");
}

TEST_F(L90Events, OfTheTwinsTimeAreToldWhenTheyAreNew) {
  counts(120, 100);
  for (const int sender : {1, 0}) {
    for (const int unit : {0, 1}) DsDedurizuvu.FendMsg.SendTxdDataFlag[unit] = unit == sender;
    line.run(1s);
  }
  counts(200, 100);
  // After the twin's time the last 17 events are read: 200 - 17 + 1 = 184.
  named("EVT184.TXT");
  block(0,
        "SHORT_EVENT,12,mar 01 2024 07:00:00.0,1A2A,\r\n"
        "SHORT_EVENT,12,mar 01 2024 08:00:01.0,1A2B,\r\n",
        true);
  // Seven o'clock is before the bench's start at eight and isn't told. One second past eight is.
  EXPECT_EQ(line.events(), Texts{"1=1 2024-03-01 08:00:01.000"});
}

// A block that is asked for again is the next one.
TEST_F(L90Events, ALostBlockIsReadAgain) {
  counts(120, 100);
  counts(123, 100);
  named("EVT121.TXT");
  const std::string first = Event("07.0,1A2B,"), second = Event("08.0,1A2B,"),
                    third = Event("09.0,1A2B,");
  block(0, first, false);
  EXPECT_EQ(line.events().size(), 1U);
  // The position skips the second event. The third is thrown away with it, since telling it now
  // would lose the one in between.
  block(static_cast<unsigned>(first.size() + second.size()), third, true);
  EXPECT_EQ(line.events(), Texts{});
  counts(123, 100);
  // Event 121 has been told, so the file is asked for from 122 on and both remaining events come.
  named("EVT122.TXT");
  block(0, second + third, true);
  EXPECT_EQ(line.events().size(), 2U);
}

TEST_F(L90Events, AreClearedWhenNoneIsUnread) {
  counts(499, 100);
  counts(500, 100);
  named("EVT500.TXT");
  block(0, Event("08.0,1A2B,"), true);
  // The total has passed what was read. Clearing now would destroy event 501 unread.
  counts(501, 100);  // one came while the file was read
  named("EVT501.TXT");
  block(0, Event("09.0,1A2B,"), true);
  // The total hasn't moved since the file was read, so clearing is asked for.
  counts(501, 100);
  line.exchange("01 05 00 05 FF 00", "01 85 04");  // not cleared, so nothing is read twice
  counts(502, 100);
  named("EVT502.TXT");
  block(0, Event("09.0,1A2B,"), true);
  counts(502, 100);
  line.echo("01 05 00 05 FF 00");
  // After a clearing of its own the master knows that the count starts from zero, and event 1 is
  // read at once.
  counts(1, 1);
  named("EVT1.TXT");
}

TEST_F(L90Events, AFileThatFailsIsAskedForAgain) {
  counts(1, 1);
  // An exception, no reply at all, and a block that promises 244 bytes but brings two. After each
  // the file is asked for by name again.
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
    // The bench stands on 2024-03-01, and a tm counts months from 0 and years from 1900.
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
  // The fixed seed makes a failure come back with the same content on the next run.
  std::mt19937 random(16);
  for (const std::string model :
       {"gef650", "gel90", "sepam20", "sepam83", "hlt_fm100_2", "sel551", "abb", "alstomp63x",
        "alstomp143", "alstomp24x", "alstomp127", "alstomp12x", "alstomp92x", "p127v15"}) {
    SCOPED_TRACE(model);
    // These models tell their status by function 7, the others by a read of nine registers.
    const bool bare =
        model.find("p12") != model.npos || model == "alstomp63x" || model == "alstomp92x";
    const std::string status = bare ? "7,0,0" : "3,5,9";
    Relays line(meter + "1,SOECMD," + status + "\n1,WAVECMD," + status +
                    ",3,300,4,3,600,9,3,900,9,3,1200,9,6,1500,9",
                {{.model = model, .file = model == "alstomp24x" ? "packed" : "noncompress"}},
                {.sequence = "adpewwwww"});
    for (int turn = 0; turn < 600; ++turn) {
      // Every 40 turns the host sends a command as well, by turns function 1 and function 13, so
      // that records are also asked for in the middle of things.
      if (turn % 40 == 39) line.ask(turn % 80 == 39 ? 1 : 13, "11");
      std::vector<BYTE> reply = FromHex(line.request());
      ASSERT_GE(reply.size(), 2U);
      const auto any = [&] {
        // Seven in eight bytes are 0 to 4. Such small values pass for counts and codes and lead
        // deeper into the parsers than plain noise would.
        return static_cast<BYTE>(random() % 8 == 0 ? random() : random() % 5);
      };
      if (reply[1] == 3) {
        // Three replies in four have 60 bytes, the rest a random number of them. The count is
        // always true to the data, so the frame itself is valid.
        reply = {1, 3, static_cast<BYTE>(random() % 4 == 0 ? random() : 60)};
        std::generate_n(std::back_inserter(reply), +reply[2], any);
      } else {
        // The request is cut to the six bytes of a confirmation. For function 7 its two bytes get
        // a random status behind them.
        reply.resize(reply[1] == 7 ? 3 : 6, static_cast<BYTE>(random()));
      }
      line.receive(Rtu(ToHex(reply.data(), reply.size())));
    }
    // Odd content isn't silence: the relay has answered throughout and must still count as online.
    EXPECT_TRUE(line.port().devices[0].watch.online());
  }
}

}  // namespace
