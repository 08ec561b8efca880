/*
 * Plays both neighbours of the driver: ask() gives the host's command, after() and say() the
 * relay's frames, and told() what reaches the host. Unless group FF is asked for, settings are
 * read or written only after the relay has accepted a switch to their group. A write then selects
 * its values with F9 and executes them with FA once they are confirmed; it needs an earlier
 * reading, so such tests begin with Read(). The record tests choose a fault record, feed its
 * samples and check the files that it leaves.
 */
#include <filesystem>
#include <fstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "relays.h"

using testing::HasSubstr;
using testing::StartsWith;

namespace {

namespace fs = std::filesystem;

// The same text is the switch that leaves and, said back, the relay's acceptance; cause 29 makes
// it a refusal. The group is the first parameter but the last byte.
std::string Switch(const char* group = "03", const char* cause = "28") {
  return Format("0A 81 %s 01 FE FA 01 01 00 02 01 03 01 01 %s", cause, group);
}

// The settings are the entries from 5 on, and hold one byte.
void Read(Relays& relays, int settings = 2) {
  // Two settings make 01 02 41 41: the size, the count and the values. Behind the switch come two
  // readings, 0A and then 01, and the second brings the values. A failed ASSERT leaves only this
  // function, so the calling test would go on.
  std::string bytes = Format("01 %02X", settings);
  for (int i = 0; i < settings; ++i) bytes += " 41";
  ASSERT_EQ(relays.ask(1), PROTECT_TAKEN);
  EXPECT_EQ(relays.heard(), Switch());
  EXPECT_EQ(relays.after(Switch()), "15 81 2A 01 FE F1 01 01 02 00 0A");
  EXPECT_EQ(relays.after("0A 81 2A 01 FE F1 01 01 02 05 0A 01 " + bytes),
            "15 81 2A 01 FE F1 01 01 02 00 01");
  EXPECT_EQ(relays.after("0A 81 01 01 FE F4 00 01 02 09 01 03 01 01 07 "  // no part of the reading
                         "0A 81 2A 01 FE F1 01 01 02 05 01 03 " +
                         bytes),
            "");
}

// Two bytes and the float 10, lowest byte first. The number ahead of them in kSecondIsTen is the
// entry: the settings begin at 5, so 6 is the second. In a frame this becomes 02 06 with the value
// 0A.
const std::string kTen = " 00 00 00 00 20 41";
const std::string kSecondIsTen = "06 00 00 00" + kTen;

}  // namespace

TEST(Tn103Host, CommandsBecomeFramesOrAreRefused) {
  // The answer 2 goes with a frame and 4 with none, except for 30, which sends its frame and still
  // answers 4. A record's name follows its length: 0A promises ten characters, and the second
  // request of 13 has nine and is refused.
  const struct {
    DWORD function;
    const char* data;
    int answer;
    const char* frame;
  } cases[] = {
      {9, "", 2, "15 81 2A 01 FE F1 01 01 06 00 01"},
      {11, "", 2, "15 81 2A 01 FE F1 01 01 08 00 01"},
      {17, "11", 2, "18 81 1F 01 FE 00 18 01 00 00 FF 00"},
      {13, "01 0A 57 30 31 30 31 24 30 33 30 30", 2, "18 81 1F 01 FE 00 01 01 2C 01 FF 00"},
      {13, "01 0A 57 30 31 30 31 24 30 33 30", 4, ""},
      {25, "", 2, "0A 81 28 01 FE FA 01 01 00 02 01 03 01 01 03"},
      {28, "", 2, "0A 81 28 01 FE FA 01 01 00 06 01 03 01 01 01"},
      {29, "", 2, "06 81 08 01 FF 00"},
      {30, "", 4, "06 81 08 FF FF 00"},
      {22, "01 00 00 00 00 00 00 00 20 41", 4, ""},  // never read
      {23, "", 4, ""},
      {7, "", 4, ""},
  };
  for (const auto& c : cases) {
    Relays relays;
    EXPECT_EQ(relays.ask(c.function, c.data), c.answer) << c.function;
    const std::string heard = relays.heard();
    EXPECT_EQ(c.function >= 29 ? heard.substr(0, 17) : heard, c.frame);
  }
  Relays relays;
  EXPECT_EQ(relays.ask(1, "", 3, 5), PROTECT_DONE);
  EXPECT_EQ(relays.ask(1, "", 3, 1, 3), 0);
}

// To this host they are the processors of one, whose measurands are numbered through.
TEST(Tn103Host, RelaysAreReadTogetherWhereverTheirAddressesBegin) {
  for (const int first : {1, 33}) {
    Relays relays{{.options = "0,0,0,0,0,1,1,1,0", .address = first}};
    const auto read = [](int relay) { return Format("15 81 2A %02X FE F1 01 01 06 00 01", relay); };
    const auto tells = [&](int relay, const char* cause) {
      return relays.after(
          Format("0A 81 %s %02X FE F1 01 01 06 01 01 07 04 01 00 00 20 41", cause, relay));
    };
    EXPECT_EQ(relays.ask(9, "", 3, 1, first + 1), PROTECT_TAKEN);
    EXPECT_EQ(relays.heard(), read(first));
    EXPECT_EQ(tells(first, "2A"), read(first + 1));
    EXPECT_EQ(tells(first + 1, "2A"), "");
    EXPECT_EQ(relays.bench.analog(0) + relays.bench.analog(10), 20);
    for (int round = 0; round < 2; ++round)
      for (const int place : {0, 1}) {
        tells(first + place, "09");  // interrogated
        // The address in front is the relay's own, 33 or 34 in the second run, while the byte
        // behind 01 00 00 00 is its place, 01 or 02.
        EXPECT_THAT(relays.told(), StartsWith(Format("1/255/%d f10 01 00 00 00 %02X 00 41 20",
                                                     first + place, 1 + place)));
      }
    for (int i = 0; i < 2; ++i)
      relays.ask(9, "", 3, 1, first), relays.heard(60s);  // both are silent
    for (int round = 0; round < 2; ++round) {
      tells(first, "09");
      EXPECT_THAT(relays.told(), StartsWith(Format("1/255/%d f10 01 00 00 00 01", first)));
    }
  }
}

TEST(Tn103Host, AListOfRecordsFreesThePort) {
  const std::string one = "01 0A 57 30 31 30 31 24 30 33 30 30";
  for (const auto& [function, data, idle] :
       {std::tuple{17, std::string("11"), TRUE}, {13, "11", TRUE}, {13, one, FALSE}}) {
    Relays relays;
    // The port is held first, so that it is idle only if the driver lets it go. Function 13 does
    // so for 11 but keeps the port when a record is named.
    HoldProtectPort(0, 1);
    EXPECT_EQ(relays.ask(function, data), PROTECT_TAKEN);
    EXPECT_EQ(IsProtectPortIdle(0, GetProtectLink(1)), idle) << function << " " << data;
  }
}

TEST(Tn103Settings, AChangedOneIsToldBehindWhateverElseTheRelayTells) {
  Relays relays;
  const std::string trip = " 04 01 01 12 05 01 02 DC 05 02 03", setting = " 02 05 01 03 01 01 07";
  for (const std::string& sets : {trip + setting, setting + trip}) {
    relays.say("0A 81 01 01 FE F4 00 02" + sets);
    // Entry 05 with the value 07 reaches the host as setting 5 with the float 40 E0 00 00, which
    // is 7. The other set must not hide it, ahead of it or behind.
    EXPECT_THAT(relays.told(), HasSubstr("f3 01 00 00 00 05 00 40 E0 00 00")) << sets;
  }
}

TEST(Tn103Settings, AWriteFollowsItsOwnSwitchAndIsExecutedOnce) {
  Relays relays;
  Read(relays);
  EXPECT_THAT(relays.told(),
              HasSubstr("1/255/1 f3 01 00 00 00 05 00 42 82 00 00 00 42 82 00 00 | 1/255/1 f4"));
  EXPECT_EQ(relays.ask(22, kSecondIsTen), PROTECT_TAKEN);
  EXPECT_EQ(relays.heard(), Switch());
  EXPECT_EQ(relays.after(Switch("02")), "");
  const std::string set = " 81 01 02 06 01 03 01 01 0A ";
  EXPECT_EQ(relays.after(Switch()) + " ", "0A 81 28 01 FE F9" + set);
  EXPECT_EQ(relays.after("0A 81 2C 01 FE F9" + set) + " ", "0A 81 28 01 FE FA" + set);
  EXPECT_EQ(relays.heard(2s), "");  // as long as a control may take
  // The confirmation, the execution's answer and the acceptance all come once more, and none of
  // them may bring a second FA.
  EXPECT_EQ(relays.after("0A 81 2C 01 FE F9" + set + "0A 81 28 01 FE FA" + set + Switch()), "");
  EXPECT_EQ(relays.ask(22, kSecondIsTen), PROTECT_TAKEN);
  relays.heard();
  EXPECT_EQ(relays.after(Switch("03", "29") + " " + Switch()), "");
}

TEST(Tn103Settings, AWholeNumberIsCut) {
  Relays relays;
  Read(relays);
  EXPECT_EQ(relays.ask(22, "06 00 00 00 00 00 33 33 C7 42"), PROTECT_TAKEN);  // 99.6
  relays.heard();
  // 63 is 99; rounding would give 100, which is 64.
  EXPECT_THAT(relays.after(Switch()), testing::EndsWith("03 01 01 63"));
}

TEST(Tn103Settings, AWriteIsNotExecutedBehindASwitchToAnotherGroup) {
  Relays relays;
  Read(relays);
  EXPECT_EQ(relays.ask(22, kSecondIsTen), PROTECT_TAKEN);
  relays.heard();
  EXPECT_THAT(relays.after(Switch()), StartsWith("0A 81 28 01 FE F9"));
  // This comes while the settings wait for their confirmation, which then brings FB in place of
  // FA. The switch follows when that is answered, and its acceptance doesn't bring the write back.
  EXPECT_EQ(relays.ask(25), PROTECT_TAKEN);
  // The relay would execute what it has confirmed with the switch.
  const std::string forget = "0A 81 28 01 FE FB 81 00";
  EXPECT_EQ(relays.after("0A 81 2C 01 FE F9 81 01 02 06 01 03 01 01 0A"), forget);
  EXPECT_EQ(relays.after(forget), Switch());
  EXPECT_EQ(relays.after(Switch()), "");
}

// The relay keeps what is selected with the settings that it has confirmed, and executes it all,
// whichever line of a pair that has come over.
TEST(Tn103Settings, AWriteCarriesOutNoControlThatIsOnlySelected) {
  constexpr BYTE kSelect = 1, kExecute = 2, kClose = 1;
  const std::string forget = "0A 81 28 01 FE FB 81 00", set = " 81 01 02 06 01 03 01 01 0A";
  for (const int line : {0, Relays::kSecondLine}) {
    SCOPED_TRACE(line);
    Relays relays{{.pair = true}};
    relays.changeTo(line);
    relays.say(Relays::Identity(1) + Relays::Identity(2));
    Read(relays);
    const auto orders = [&](BYTE step) {
      relays.changeTo(0);
      relays.control(1, step, kClose);
      const std::string asdu = relays.heard();
      relays.after(asdu.empty() ? "" : "0A 81 2C" + asdu.substr(8));
      relays.changeTo(line);
    };
    orders(kSelect);
    EXPECT_EQ(relays.ask(22, kSecondIsTen), PROTECT_TAKEN);
    EXPECT_EQ(relays.heard(), forget);
    EXPECT_EQ(relays.after(forget), Switch());
    EXPECT_EQ(relays.after(Switch()), "0A 81 28 01 FE F9" + set);
    relays.results.clear();
    // Between the F9 of the settings and their FA a selected breaker would be operated with them,
    // so the order is refused at once and the write goes on.
    orders(kSelect);
    EXPECT_EQ(relays.results, (Relays::Results{{1, false}}));
    EXPECT_EQ(relays.after("0A 81 2C 01 FE F9" + set), "0A 81 28 01 FE FA" + set);
    relays.after("0A 81 28 01 FE FA" + set);

    // Once executed, the breaker is no longer selected, and the switch needs no FB ahead of it.
    orders(kSelect);
    orders(kExecute);
    EXPECT_EQ(relays.ask(25), PROTECT_TAKEN);
    EXPECT_EQ(relays.heard(), Switch());
    relays.after(Switch());

    constexpr BYTE kAsItIs = 0xFF;  // the setting group
    // Group FF brings no switch, but the FA of the settings would still operate the breaker, so FB
    // has to come first all the same.
    orders(kSelect);
    EXPECT_EQ(relays.ask(22, kSecondIsTen, kAsItIs), PROTECT_TAKEN);
    EXPECT_EQ(relays.heard(), forget);
    EXPECT_EQ(relays.after(forget), "0A 81 28 01 FE F9" + set);
  }
}

// Ahead of the switch to its group the relay would forget the breaker.
TEST(Tn103Settings, AReadingLeavesASelectedBreakerToItsExecution) {
  constexpr BYTE kSelect = 1, kExecute = 2, kDirect = 7, kAsItIs = 0xFF;
  const std::string set = " 01 FE F9 00 01 0B 01 01 09 01 01 02";
  for (const BYTE step : {kSelect, kDirect}) {  // which is a selection and an execution here
    SCOPED_TRACE(step);
    Relays relays{{.options = "0,1,1,0,1,1,1,1,0"}};
    const std::string execution = "0A 81 28 01 FE FA" + set.substr(9);
    relays.control(1, step, 1);
    EXPECT_EQ(relays.heard(), "0A 81 28" + set);
    // The reading is turned away and not kept for later: the confirmation brings the execution of
    // step 7, or nothing.
    EXPECT_EQ(relays.ask(1), PROTECT_DONE);
    const std::string next = relays.after("0A 81 2C" + set);
    EXPECT_EQ(next, step == kDirect ? execution : "");
    if (step == kSelect) {
      EXPECT_EQ(relays.ask(1), PROTECT_DONE);
      // Without a switch the reading doesn't disturb the selection, so it is taken, and the
      // execution still leaves behind it.
      EXPECT_EQ(relays.ask(1, "", kAsItIs), PROTECT_TAKEN);
      EXPECT_EQ(relays.heard(), "15 81 2A 01 FE F1 01 01 02 00 0A");
      relays.say("0A 81 2B 01 FE F1 01 00");  // it has none
      relays.control(1, kExecute, 1);
      EXPECT_EQ(relays.heard(), execution);
    }
    relays.after(execution);
    EXPECT_EQ(relays.ask(1), PROTECT_TAKEN);
    EXPECT_EQ(relays.heard(), Switch());
    EXPECT_EQ(Relays::results.back(), std::pair(1, true));
  }
  Relays relays;
  // A selection that is neither answered nor executed holds readings back for a time only, which
  // is over after 11 s.
  relays.control(1, kSelect, 1);
  relays.heard(11s);
  EXPECT_EQ(relays.ask(1), PROTECT_TAKEN);
}

// Ahead of the switch, the relay would operate the breaker with it, or forget it.
TEST(Tn103Settings, ABreakerIsSelectedBehindAGroupSwitchThatWaits) {
  constexpr BYTE kSelect = 1;
  const std::string forget = "0A 81 28 01 FE FB 81 00";
  const std::string set = " 01 FE F9 00 01 0B 01 01 09 01 01 02";
  for (const DWORD function : {1, 25})
    for (const bool held : {false, true}) {  // a selection that was left
      SCOPED_TRACE(Format("%u %d", function, held));
      Relays relays;
      // The selection has run out for the driver, but the relay may still hold it, so FB goes
      // ahead of the switch.
      if (held) {
        relays.control(1, kSelect, 1);
        EXPECT_EQ(relays.heard(), "0A 81 28" + set);
        relays.after("0A 81 2C" + set);
        relays.heard(11s);
      }
      // The reading of relay 2 keeps the line until its answer below, so the switch and the
      // selection both wait, and the frames show which goes first.
      relays.ask(9, "", 3, 1, 2);
      relays.heard();  // the line is busy
      EXPECT_EQ(relays.ask(function), PROTECT_TAKEN);
      relays.control(1, kSelect, 1);
      std::string next = relays.after("0A 81 2A 02 FE F1 01 00");
      if (held) {
        EXPECT_EQ(next, forget);
        next = relays.after(forget);
      }
      EXPECT_EQ(next, Switch());
      EXPECT_EQ(relays.after(Switch()), "0A 81 28" + set);
    }
}

TEST(Tn103Settings, ARefusedWriteChangesNothing) {
  Relays relays;
  Read(relays);
  // With settings 5 and 6 known, these fail in turn for entry 0, a second value that would go to
  // entry 7, an entry far past the end, no value, an entry below 5, bytes left over, a value cut
  // short, minus one and a NaN.
  for (const std::string& data : std::vector<std::string>{
           "00 00 00 00" + kTen, "06 00 00 00" + kTen + kTen, "FF FF FF FF" + kTen, "05 00 00 00",
           "01 00 00 00" + kTen, "05 00 00 00" + kTen + " 00 00 00", "05 00 00 00 03 01 41",
           "05 00 00 00 00 00 00 00 80 BF", "05 00 00 00 00 00 00 00 C0 7F"}) {
    EXPECT_EQ(relays.ask(21, data), PROTECT_DONE) << data;
    EXPECT_EQ(relays.after(Switch()), "");
  }
  EXPECT_EQ(relays.ask(21, kSecondIsTen), PROTECT_TAKEN);
}

TEST(Tn103Settings, LongWritesAreSplitAndEndlessReadingsEnd) {
  Relays relays{{.model = "1,SETTING,s,2,64\n"}};
  Read(relays, 64);
  std::string data = "05 00 00 00";
  for (int i = 0; i < 64; ++i) data += kTen;
  EXPECT_EQ(relays.ask(21, data), PROTECT_TAKEN);
  relays.heard();
  // The 64 settings are the entries 5 to 68. BF ends in 3F, so 63 go in the first frame, and the
  // last, 68 or 44 in hex, goes alone in the second.
  EXPECT_THAT(relays.after(Switch()), StartsWith("0A 81 28 01 FE F9 81 BF 02 05 01 03 01 01 0A"));
  EXPECT_EQ(relays.after("0A 81 2C 01 FE F9 81 00"),
            "0A 81 28 01 FE F9 81 01 02 44 01 03 01 01 0A");

  relays.ask(1);
  relays.heard(2s);
  relays.after(Switch());
  int reads = 0;
  // The same answer comes each time and never completes the reading, so the driver itself has to
  // stop asking. The bound of 200 lets the test end even if it doesn't.
  while (reads < 200 && !relays.after("0A 81 2A 01 FE F1 01 01 02 01 0A 0B 01 01 00").empty())
    ++reads;
  EXPECT_LT(reads, 200);
}

// A relay that is slower than the answer time answers the first frame twice.
TEST(Tn103Settings, EachFrameOfAWriteIsConfirmedByItsOwnAnswer) {
  Relays relays{{.model = "1,SETTING,s,2,64\n"}};
  Read(relays, 64);
  std::string data = "05 00 00 00";
  for (int i = 0; i < 64; ++i) data += kTen;
  EXPECT_EQ(relays.ask(21, data), PROTECT_TAKEN);
  relays.heard();
  const std::string first = relays.after(Switch()).substr(18);
  const std::string confirmed = "0A 81 2C 01 FE F9 ";
  EXPECT_EQ(relays.after(confirmed + first), "0A 81 28 01 FE F9 81 01 02 44 01 03 01 01 0A");
  // The first frame's confirmation, said again, doesn't confirm the second; the one with 44 does.
  // Then both are executed in their order, the second when the first has been answered.
  EXPECT_EQ(relays.after(confirmed + first), "");
  relays.say(confirmed + "81 01 02 44 01 03 01 01 0A");
  const std::string execution = "0A 81 28 01 FE FA " + first;
  EXPECT_EQ(relays.heard(), execution);
  EXPECT_EQ(relays.after(execution), "0A 81 28 01 FE FA 81 01 02 44 01 03 01 01 0A");
}

TEST(Tn103Settings, AHostHearsOfWhatFailsAndThePortIsFree) {
  const std::string set = " 81 01 02 06 01 03 01 01 0A",
                    alarm = "0A 81 01 01 FE F4 00 01 05 03 01 09 01 01 02";
  const std::string readAgain = "15 81 2A 01 FE F1 01 01 02 00 01";
  const std::string forget = "0A 81 28 01 FE FB 81 00";
  // One answer is given for each frame heard, and an empty one is silence. next is how a following
  // frame begins: FB where values were selected but not executed, a new reading where the
  // execution has left and failed, since the relay's values are uncertain then.
  const struct {
    DWORD function;
    std::vector<std::string> answers;
    std::string next;
  } cases[] = {
      {22, {""}, ""},
      {22, {Switch("03", "29")}, ""},
      {22, {"0A 81 29 01 FE FA 01 00"}, ""},
      {22, {Switch(), "0A 81 29 01 FE F9 81 00"}, forget},
      {22, {Switch(), alarm}, forget},
      {22, {Switch(), "0A 81 2C 01 FE F9" + set, "0A 81 29 01 FE FA" + set}, readAgain},
      {22, {Switch(), "0A 81 2C 01 FE F9" + set, "0A 81 29 01 FE FA 81 00"}, readAgain},
      {22, {Switch(), "0A 81 2C 01 FE F9" + set, alarm}, readAgain},
      {1, {Switch(), ""}, ""},
      {1, {Switch(), alarm}, ""},
      {1, {Switch(), "0A 81 2B 01 FE F1 01 01 02 00 0A 00 00 00"}, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Relays relays;
    Read(relays);
    // Takes away what Read() has made the host hear, as the same text is looked for after the new
    // reading.
    relays.told();
    PORTSTATUS status;
    const auto busy = [&] {
      GetProtectPortIdle(0, GetProtectLink(1), &status);
      return !status.bPortIdle;
    };
    EXPECT_EQ(relays.ask(c.function, kSecondIsTen), PROTECT_TAKEN);
    for (const std::string& answer : c.answers) {
      relays.heard();
      EXPECT_TRUE(busy());
      if (!answer.empty()) relays.say(answer);
    }
    std::string heard;
    for (int i = 0; i < 36 && heard.empty(); ++i) heard = relays.heard();
    if (c.next == readAgain) {
      EXPECT_EQ(heard, forget);
      heard = relays.after(forget);
    }
    EXPECT_EQ(heard.substr(0, c.next.size()), c.next);
    // Command 5, relay 1, setting group 3, CPU 1: it is over.
    relays.bench.run(90ms);
    EXPECT_THAT(relays.bench.sent(1), HasSubstr("00 00 00 05 00 00 00 01 03 01 00 00 00 04"));
    if (c.next == readAgain) {
      relays.say("0A 81 2A 01 FE F1 01 01 02 05 01 03 01 02 41 41");
      EXPECT_THAT(relays.told(),
                  HasSubstr("1/255/1 f3 01 00 00 00 05 00 42 82 00 00 00 42 82 00 00"));
      EXPECT_EQ(relays.ask(22, kSecondIsTen), PROTECT_TAKEN);  // it has been read
    } else {
      EXPECT_FALSE(busy());
    }
  }
}

class Tn103Records : public testing::Test {
 protected:
  // Record 12 of relay 2.
  std::string choose() {
    // The name has 33 characters, so the data begins with 01 21. Its 0012 is the 0C of the frames.
    const std::string name = "W0102$0012$01$00000000_000000.000";
    std::string data = Format("01 %02zX", name.size());
    for (const char c : name) data += Format(" %02X", c);
    relays.ask(13, data, 3, 1, 2);
    return relays.heard();
  }
  static std::string ready(int record) {
    return Format("1A 81 1F 02 B2 01 02 01 %02X 00 01 00 03 03 00 00 00", record);
  }
  static fs::path folder() { return FilePath("/COMTRADE"); }
  static std::size_t files() {
    // With an error code, a folder that doesn't exist counts as empty; without one the iterator
    // would throw.
    std::error_code none;
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder(), none), {}));
  }

  // This is what the driver answers to an offer and to each part of a record. samples stops ahead
  // of the count, so that a test can add its own rows; sample adds one with the time 1000 and the
  // value 7.
  const std::string next = "18 81 1F 02 B2 00 02 01 0C 00 FF 00";
  const std::string samples = "1E 81 1F 02 B2 00 00 01 0C 00 FF ";
  const std::string sample = samples + "01 01 00 00 00 E8 03 00 00 07 00 01";
  const std::string end = "1F 81 1F 02 B2 00 20 01 0C 00 FF";
  Relays relays;
};

TEST_F(Tn103Records, ACutSampleIsNoRowAndAnAbortIsNoSuccess) {
  EXPECT_EQ(choose(), "18 81 1F 02 FE 00 01 01 0C 00 FF 00");
  EXPECT_EQ(relays.after(ready(12)), next);
  // A sample takes 11 bytes: four for its number, four for the time, two for the value and one for
  // the states. The second here has 10, so its 5 and 9 make no row; the same number comes whole in
  // sample.
  EXPECT_EQ(
      relays.after(samples + "02 00 00 00 00 00 00 00 00 FE FF 02 01 00 00 00 05 00 00 00 09 00"),
      next);
  EXPECT_EQ(relays.after(sample), next);
  EXPECT_EQ(relays.after("1F 81 1F 02 B2 00 22 01 0C 00 FF"),
            "19 81 1F 02 B2 00 41 01 0C 00 FF 00");
  const auto file = [](const char* suffix) {
    std::ifstream in(folder() / (std::string("W0102$12$00000000_000000.000") + suffix));
    return std::string(std::istreambuf_iterator<char>(in), {});
  };
  // FE FF is -2, and the states are written lowest bit first: 02 as 0,1 and 01 as 1,0.
  EXPECT_EQ(file(".dat"), "     1,          0,-2,0,1\n     2,       1000,7,1,0\n");
  EXPECT_THAT(file(".cfg"), HasSubstr("2,(000;000),,,0\r\n50\n1\n800,3\n"));
}

// Its list has the time of the fault, and the record that of its first sample.
TEST_F(Tn103Records, BeginBeforeTheirFault) {
  // F5 00 0F 0A is 245 ms, minute 15 and hour 10, a tenth of a second ahead of the fault, so the
  // record begins there. Hour 09 would put it an hour ahead and isn't used; then, as without a
  // tag, the time in the name serves for both.
  for (const auto& [tag, first] : {std::pair{"F5 00 0F 0A", "10:15:00.245"},
                                   {"F5 00 0F 09", "10:15:00.345"},
                                   {"", "10:15:00.345"}}) {
    const std::string name = "W0102$0012$01$20240305_101500.345";
    std::string data = Format("01 %02zX", name.size());
    for (const char c : name) data += Format(" %02X", c);
    relays.ask(13, data, 3, 1, 2);
    relays.heard();
    relays.after(ready(12) + " " + tag);
    std::ifstream in(folder() / "W0102$12$20240305_101500.345.cfg");
    EXPECT_THAT(std::string(std::istreambuf_iterator<char>(in), {}),
                HasSubstr(std::string(first) + "\n03/05/24,10:15:00.345\n"));
  }
}

// Or a host would read all of them once more.
TEST_F(Tn103Records, HaveTheSameNamesOverTheSecondLine) {
  // The names count ports from 1: port 0 gives the W01 of the other tests, and MasterPort 3 gives
  // W04.
  SioParam[0].MasterPort = 3;
  choose();
  relays.after(ready(12));
  EXPECT_TRUE(fs::exists(folder() / "W0402$12$00000000_000000.000.cfg"));
}

// A relay that offers each of its numbers would fill the disk.
TEST_F(Tn103Records, OnlyTheChosenOneIsRead) {
  // An offer is taken only after a choice and only for the chosen number. The end of the record
  // uses the choice up, so the same offer is ignored again behind it.
  EXPECT_EQ(relays.after(ready(12)), "");
  EXPECT_EQ(relays.after(sample), "");
  choose();
  EXPECT_EQ(relays.after(ready(13)), "");
  EXPECT_EQ(files(), 0u);
  EXPECT_EQ(relays.after(ready(12)), next);
  EXPECT_EQ(relays.after(sample), next);
  EXPECT_EQ(relays.after(end), "19 81 1F 02 B2 00 40 01 0C 00 FF 00");
  EXPECT_EQ(files(), 2u);
  EXPECT_EQ(relays.after(ready(12)), "");
  EXPECT_EQ(relays.after(sample), "");
}

TEST_F(Tn103Records, AFullFolderMakesRoom) {
  fs::create_directories(folder());
  for (int i = 0; i < 6000; ++i) std::ofstream(folder() / Format("%d.cfg", i));
  // The others have just been written, so this is the oldest and has to go, whatever its place
  // among the names.
  fs::last_write_time(folder() / "77.cfg", fs::file_time_type::clock::now() - 1h);
  choose();
  relays.after(ready(12));
  relays.bench.run(1s);
  Tn103Exit(0);  // waits for what runs beside the loop
  EXPECT_FALSE(fs::exists(folder() / "77.cfg"));
  EXPECT_TRUE(fs::exists(folder() / "W0102$12$00000000_000000.000.cfg"));
}
