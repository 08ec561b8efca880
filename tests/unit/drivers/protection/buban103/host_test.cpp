/*
 * Plays a host that reads, writes and executes a protection relay's settings through the BUBAN103
 * driver, with a scripted relay on one side and a master station on the other. Most cases first
 * feed the driver a reading through say, since it refuses to write settings whose values it
 * doesn't know. Then request gives the frames that leave for the relay, say gives the relay's
 * answer, and told gives what the host has heard; asked and told hand out what has gathered since
 * they were last called. The master comes in through send, ask and poll, breaker orders through
 * control. Host, master and breaker share one relay, whose execution order names nothing, so many
 * cases check who may prepare, execute or forget what.
 */
#include <fstream>
#include <sstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "driverkit/disturbances/comtrade.h"
#include "line.h"
#include "point/pointimage.h"

namespace {

// The number in front counts the lines of a section. Each line begins with group, entry, data
// type, size and count, as a data set in the relay's frames does: 2,1,7,4,1 matches 02 01 .. 07 04
// 01 in kValues, a float of four bytes, and 2,2,4,2,1 an integer of two.
const std::string kSettings =
    "3,FIX,2,1,7,4,1,I,A,0.01,1,2,0.5\n,,2,2,4,2,1,T,,0.5\n,,2,3,9,1,2,S\n";
// It ends with a newline, so that cases can append sections of their own, such as YK for a breaker
// or a second GROUP.
const std::string kModel = "1,GROUP,2,130\n" + kSettings;
// 1.5, 20 and off.
const std::string kValues =
    "0A 81 2A 01 FE F1 FF 03 02 01 01 07 04 01 00 00 C0 3F 02 02 01 04 02 01 14 00 "
    "02 03 01 09 01 01 01";
// FA executes, F9 prepares a write and FB forgets it. The last byte counts the data sets and is 0
// here: the relay carries out whatever it holds prepared, no matter who prepared it. This is why
// the driver has to keep the writes of hosts, masters and breakers apart.
const std::string kExecute = "0A 81 28 01 FE FA FF 00";

// One value of a host's write: its format, a zero and the bits of a float. Format 1 gives the
// index of a choice, which travels as a float too: Item(1, 1) is the second choice of a switch.
std::string Item(float value, int format = 0) {
  return Format("%02X 00 ", format) + Dword(std::bit_cast<unsigned>(value));
}

// Starts from zeros, so a point that gives nothing reads as 0. The callers' unary plus hands the
// comparison a copy of the float, since gtest would otherwise bind a reference to the member.
FIX_DEF Setting(int point) {
  FIX_DEF fix{};
  GetPntMsg(0, point, &fix, PNT_FIX, PNT_SECOND_VALUE);
  return fix;
}

TEST(Buban103Host, OneSettingIsDescribedAndReadUnderItsOwnNumber) {
  StartedLine line{{kModel}};
  line.say(kValues);
  EXPECT_EQ(+Setting(0).fixdatavalue.fValue, 1.5F);
  EXPECT_EQ(Setting(2).fixdatavalue.bStatus, 0);
  EXPECT_THAT(line.told(), IsEmpty());
  // The number stands behind one zero byte, in four bytes. F4 reads a single entry, where F1 reads
  // the whole group.
  EXPECT_THAT(line.request(32, "00 00 00 00 02"), ElementsAre("15 81 2A 01 FE F4 FF 01 02 02 01"));
  // FB FF is -5, low byte first. The host gets it as the float C0 A0 00 00, behind messages that
  // describe the setting.
  line.say("0A 81 2A 01 FE F4 FF 01 02 02 01 04 02 01 FB FF");
  EXPECT_THAT(
      line.told(),
      ElementsAre("f3:0A 00 00 00 02 03 01 54", "f3:05 00 00 00 02 00 40 00 00 00 00 3F 80 00 00",
                  "f3:09 00 00 00 02 03 00",
                  "f3:03 00 00 00 02 00 00 00 00 00 00 42 C8 00 00 00 3F 80 00 00",
                  "f3:01 00 00 00 02 00 C0 A0 00 00"));
}

// Numbers count as the entries do, from 1 for the first; a 7SJ686 has entry 0 first.
TEST(Buban103Host, OneSettingIsReadByItsNumberWhereverItsEntryIs) {
  const struct {
    const char* type;
    const char* entries;
    const char* number;
    // The entry is the first one plus the number minus 1. With entries 3, 4 and 6, number 2 is
    // entry 4, while number 3 would be entry 5, which isn't there: null, so nothing leaves and the
    // host hears f4. For a 7SJ686, a model that begins at entry 1 is moved down by one, so number
    // 2 asks for entry 01 and still bears the name B; one that begins at entry 0 is taken as it
    // stands.
    const char* asked;
    const char* name;
  } cases[] = {
      {"relay", "3,FIX,2,3,7,4,1,A\n,,2,4,7,4,1,B\n,,2,6,7,4,1,C\n", "02", "04", "42"},
      {"7SJ58", "3,FIX,2,0,7,4,1,A\n,,2,1,7,4,1,B\n,,2,3,7,4,1,C\n", "04", "03", "43"},
      {"relay", "3,FIX,2,3,7,4,1,A\n,,2,4,7,4,1,B\n,,2,6,7,4,1,C\n", "03", nullptr, nullptr},
      {"7SJ686", "2,FIX,2,1,7,4,1,A\n,,2,2,7,4,1,B\n", "02", "01", "42"},
      {"7SJ686", "2,FIX,2,0,7,4,1,A\n,,2,1,7,4,1,B\n", "01", "00", "41"},
      {"7SJ686", "2,FIX,2,1,7,4,1,A\n,,2,2,7,4,1,B\n", "03", nullptr, nullptr},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.type + std::string(" ") + test.number);
    StartedLine line{{std::string("1,GROUP,2,130\n") + test.entries, test.type}};
    const Frames asked = line.request(32, std::string("00 00 00 00 ") + test.number);
    const Frames told = line.told();
    if (test.asked == nullptr) {
      EXPECT_THAT(asked, IsEmpty());
      EXPECT_THAT(told, ElementsAre("f4:"));
      continue;
    }
    EXPECT_THAT(asked, ElementsAre(Format("15 81 2A 01 FE F4 FF 01 02 %s 01", test.asked)));
    // The lines below index the first message, so an empty list has to stop the case here.
    ASSERT_FALSE(told.empty());
    EXPECT_THAT(told[0], StartsWith(Format("f3:0A 00 00 00 %s 03", test.number)));
    EXPECT_THAT(told[0], testing::EndsWith(Format("03 01 %s", test.name)));
  }
}

TEST(Buban103Host, LongGroupsAreDescribedInSeveralMessages) {
  StartedLine line{
      {"1,GROUP,2,130\n" + Section("FIX", 70, "2,#,7,4,1," + std::string(50, 'n') + "#")}};
  // Seventy names of more than 50 letters make over 3500 bytes, which one message of 2048 can't
  // hold.
  line.request(1);
  int next = 1, messages = 0;
  for (const std::string& message : line.told()) {
    const std::vector<BYTE> data = FromHex(message.substr(3));
    ByteReader in{data};
    // Type 10 describes; the messages with ranges and values are passed over.
    if (in.u8() != 10) continue;
    EXPECT_LE(data.size() + 18, 2048U);
    EXPECT_EQ(in.u32be(), next);
    // Each field is a 3, its length and its text. The title has no number of its own, so the first
    // message starts one lower: next goes from 1 to 0, and the title brings it back to 1. From
    // then on it counts settings, and the second message must name the one at which the first
    // stopped. After 70 settings it is 71.
    for (next -= ++messages == 1; in.u8() == 3; ++next) in.skip(in.u8());  // the title comes first
  }
  EXPECT_EQ(next, 71);
  EXPECT_EQ(messages, 2);
}

TEST(Buban103Host, WhatCantBeDoneIsRefusedAndHoldsUpNobody) {
  StartedLine line{{kModel}};
  // Nothing may be written before the values are known, so the driver refuses and sends only
  // readings (15).
  EXPECT_THAT(line.request(21, Dword(1) + Item(1)), ElementsAre(StartsWith("15")));  // never read
  EXPECT_THAT(line.told(), ElementsAre("f4:"));
  line.say(kValues);
  // Functions 9 and 28 find nothing to act on in this model; with more sections they do leave, as
  // further below. Reading 32 lacks its number. Setting 0 doesn't exist in this relay, and two
  // values from setting 3 on run past the last one. 70000 doesn't fit into two bytes, NAN is no
  // value, and a text can't be written.
  const std::pair<unsigned, std::string> commands[] = {{7, ""},
                                                       {25, ""},
                                                       {28, ""},
                                                       {9, "01"},
                                                       {32, "00"},
                                                       {21, Dword(0) + Item(1)},
                                                       {21, Dword(3) + Item(1, 1) + Item(1)},
                                                       {22, Dword(2) + Item(70000)},
                                                       {22, Dword(1) + Item(NAN)},
                                                       {22, Dword(1) + "03 01 41"}};
  for (const auto& [function, data] : commands) {
    EXPECT_THAT(line.request(function, data), IsEmpty()) << function << " " << data;
    EXPECT_THAT(line.told(), ElementsAre("f4:")) << function << " " << data;
  }
  // A refused command must leave no claim on the relay, so the master's write passes at once.
  line.send("0A 81 28 05 FE F9 09 01 02 02 01 04 02 01 01 00");
  EXPECT_EQ(line.asked().size(), 1U);
}

TEST(Buban103Host, WritesAreExecutedOrAborted) {
  StartedLine line{{kModel}};
  line.say(kValues);
  // Two data sets: -5 as FB FF, and the second choice of the switch as 02, where kValues has 01
  // for off.
  const std::string sets = " 01 FE F9 FF 02 02 02 01 04 02 01 FB FF 02 03 01 09 01 01 02";
  const std::string abort = "0A 81 28 01 FE FB FF 00", refusal = "0A 81 29 01 FE FA FF 00";
  // Cause 2C confirms a write and 29 refuses it. A refused write has to be forgotten with FB, as
  // the relay might hold part of it; a confirmed one is executed, and only the answer to that
  // decides what the host is told.
  const struct {
    const char* cause;
    std::string follows, answer, told;
  } cases[] = {{"29", abort, abort, "f4:"},
               {"2C", kExecute, kExecute, "f3:01 00 00 00 01"},
               {"2C", kExecute, refusal, "f4:"}};
  for (const auto& [cause, follows, answer, told] : cases) {
    EXPECT_THAT(line.request(21, Dword(2) + Item(-5) + Item(1, 1)), ElementsAre("0A 81 28" + sets));
    // Same group and same FF as the write, but cause 2A: it must be taken neither for a
    // confirmation nor for a refusal.
    line.say(kValues);  // a read that was under way
    EXPECT_EQ(line.say(std::string("0A 81 ") + cause + sets).at(0), follows);
    line.say(answer);
    EXPECT_THAT(line.told(), ElementsAre(told));
  }
}

// The relay has executed it, and knows a copy by its count.
TEST(Buban103Host, AnExecutionLeavesThriceBeforeItIsToldAsFailed) {
  StartedLine line{{kModel}};
  line.say(kValues);
  line.request(21, Dword(2) + Item(-5));
  // Two copies go without an acknowledgement, so the third is the one that counts. Giving up
  // earlier would report a failure for settings that are in force.
  line.unheard = 2;
  EXPECT_THAT(line.say("0A 81 2C 01 FE F9 FF 01 02 02 01 04 02 01 FB FF"),
              ElementsAre(kExecute, kExecute, kExecute));
  line.say(kExecute);
  EXPECT_THAT(line.told(), ElementsAre(StartsWith("f3:01 00 00 00 01")));
}

// It is deaf while it stores them, for longer than a link lasts.
TEST(Buban103Host, SettingsThatAreInForceAreNotToldAsFailed) {
  for (const bool heard : {true, false}) {
    StartedLine line{{kModel}};
    line.say(kValues);
    line.request(22, Dword(2) + Item(-5));
    if (!heard) line.unheard = 20;
    // With heard false no copy is acknowledged, and their number doesn't matter. Each also accepts
    // an empty list, so this only says that nothing else leaves.
    EXPECT_THAT(line.say("0A 81 2C 01 FE F9 FF 01 02 02 01 04 02 01 FB FF"),
                testing::Each(kExecute));
    line.silent = 1;
    line.run(3s);
    line.silent = -1;
    line.unheard = 0;
    line.run(1s);
    // Neither success nor failure is known yet. Telling f4 here would be wrong as soon as the
    // relay, having stored its settings, confirms the execution below.
    EXPECT_THAT(line.told(), IsEmpty());
    line.say(kExecute);
    EXPECT_THAT(line.told(), ElementsAre(StartsWith("f33:01 00 00 00 02")));
  }
}

// It acknowledges the frames, and says nothing of them; or it is dead.
TEST(Buban103Host, ARelayThatDoesNotAnswerFailsAtOnceAndExecutesNothingLater) {
  for (const bool dead : {false, true}) {
    StartedLine line{{kModel}};
    line.say(kValues);
    const std::string set = " 01 FE F9 FF 01 02 02 01 04 02 01 FB FF";
    line.request(21, Dword(2) + Item(-5));
    if (dead) line.silent = 1;
    // A dead link shows within two seconds, while a relay that acknowledges and gives no answer is
    // found out only when the wait for the answer runs out.
    line.run(dead ? 2s : 11s);
    EXPECT_THAT(line.told(), ElementsAre("f4:"));
    EXPECT_TRUE(IsProtectPortIdle(kRelays, GetProtectLink(kHost)));
    line.silent = -1;
    line.asked();
    // The host has already heard f4, so a late confirmation must not lead to an execution. Only
    // readings (15) may leave.
    EXPECT_THAT(line.say("0A 81 2C" + set), testing::Each(StartsWith("15")));
    // Until the relay has confirmed FB it may still hold the value -5, and executing a new write
    // would bring that into force too. So the new one is refused, and accepted once the forgetting
    // is confirmed.
    EXPECT_THAT(line.request(21, Dword(2) + Item(7)), testing::Each(StartsWith("15")));
    EXPECT_THAT(line.told(), ElementsAre("f4:"));
    line.say("0A 81 28 01 FE FB FF 00");
    EXPECT_THAT(line.request(21, Dword(2) + Item(7)), testing::Contains(StartsWith("0A 81 28")));
  }
}

// The relay was silent when it was to be told so, and still holds the host's write.
TEST(Buban103Host, AMastersWriteDoesntExecuteTheHostsThatHasFailed) {
  StartedLine line{{kModel}};
  line.say(kValues);
  line.request(21, Dword(2) + Item(-5));
  EXPECT_THAT(line.say("0A 81 2C 01 FE F9 FF 01 02 02 01 04 02 01 FB FF"), ElementsAre(kExecute));
  line.silent = 1;
  line.run(12s);
  EXPECT_THAT(line.told(), ElementsAre("f4:"));
  line.silent = -1;
  line.run(20s);
  line.asked();
  const std::string set = " 01 02 02 01 04 02 01 01 00", forget = "0A 81 28 01 FE FB FF 00";
  line.send("0A 81 28 05 FE F9 09" + set);
  // The forgetting has to come first: the host's -5 may still be prepared, and the master's
  // execution would carry it out together with his own value.
  EXPECT_THAT(line.asked(), ElementsAre(forget, "0A 81 28 01 FE F9 FF" + set));
  line.say(forget);
  line.say("0A 81 2C 01 FE F9 FF" + set);
  EXPECT_EQ(line.poll(), "0A 81 2C 05 FE F9 09" + set);
}

// The relay has confirmed it, and it waits for its execution.
void WriteByMaster(Line& line, const std::string& set) {
  // The master knows the relay as 05 and marks his write with 09. The driver passes it on to 01
  // under its own FF, and puts 05 and 09 back into the answer, which poll fetches.
  line.say(kValues);
  line.send("0A 81 28 05 FE F9 09" + set);
  line.asked();
  line.say("0A 81 2C 01 FE F9 FF" + set);
  EXPECT_EQ(line.poll(), "0A 81 2C 05 FE F9 09" + set);
}

// The relay has taken the first part, and refuses the second one or falls silent.
TEST(Buban103Host, NorDoesTheNextWriteExecuteAMastersThatHasFailed) {
  const std::string forget = "0A 81 28 01 FE FB FF 00", head = "0A 81 28 05 FE F9 09";
  const std::string first = " 01 02 02 01 04 02 01 01 00", second = " 01 02 02 01 04 02 01 02 00";
  for (const bool refuses : {true, false}) {
    SCOPED_TRACE(refuses);
    StartedLine line{{kModel}};
    WriteByMaster(line, first);
    line.send(head + second);
    EXPECT_THAT(line.asked(), ElementsAre("0A 81 28 01 FE F9 FF" + second));
    if (refuses) line.say("0A 81 29 01 FE F9 FF" + second);
    if (!refuses) line.silent = 1;
    line.run(20s);
    // The master hears of the second part only, though the first is still prepared in the relay.
    EXPECT_EQ(line.poll(), "0A 81 29 05 FE F9 09" + second);
    line.silent = -1;
    line.run(20s);
    line.asked();
    line.send(head + first);
    // The first part was confirmed and never executed, so a new write alone would be executed on
    // top of it.
    EXPECT_THAT(line.asked(), ElementsAre(forget, "0A 81 28 01 FE F9 FF" + first));
  }
}

// He has heard that it failed. A write that he adds to an open one leaves that alone.
TEST(Buban103Host, NorDoesAMastersNextWriteExecuteTheOneThatHeCameTooLateFor) {
  const std::string forget = "0A 81 28 01 FE FB FF 00", head = "0A 81 28 05 FE F9 09";
  const std::string first = " 01 02 02 01 04 02 01 01 00",
                    second = " 01 02 01 01 07 04 01 00 00 C0 3F";
  for (const bool late : {true, false}) {
    StartedLine line{{kModel}};
    WriteByMaster(line, first);
    if (late) {
      // An open write waits less than six seconds for its execution; after that the order is
      // answered with cause 29.
      line.run(6s);
      EXPECT_EQ(line.ask("0A 81 28 05 FE FA 09 00"), "0A 81 29 05 FE FA 09 00");
    }
    line.send(head + second);
    const std::string write = "0A 81 28 01 FE F9 FF" + second;
    // In time, the second write adds to the first and both wait for one execution, so FB would
    // destroy what the master has built up. Too late, the first is void and has to go.
    EXPECT_EQ(line.asked(), late ? Frames({forget, write}) : Frames({write}));
  }
}

// A relay may keep a selected breaker beside its prepared settings, and the execution of these
// names nothing.
class Buban103Choice : public testing::Test {
 protected:
  // The YK line makes entry 1 of group 11 a breaker that is operated by generic writes, with the
  // same F9, FA and FB as settings. That is what lets the two get in each other's way.
  explicit Buban103Choice(const char* oneByOne = "")
      : line{{Format("1,GROUP,2,130%s\n", oneByOne) + kSettings + "1,YK,10,,,1,11,1\n"}} {
    line.say(kValues);
  }
  // Step 1 selects, 2 carries out and 3 cancels. The relay confirms by repeating the last frame;
  // an order to forget may have left before it. When the driver refuses the selection nothing
  // leaves, and there is nothing to confirm.
  void select(int operation) {
    line.control(1, 1, operation);
    const Frames asked = line.asked();
    if (!asked.empty()) line.say(asked.back());
  }

  StartedLine line;
  const std::string forget = "0A 81 28 01 FE FB FF 00", set = " 01 02 02 01 04 02 01 01 00";
  // The relay's side of both writes looks like this, as the driver replaces the master's 05 and
  // 09. The first eight characters are type, 81 and cause, so substr(8) behind another cause makes
  // the relay's answer. These strings are built from set, which has to be declared before them.
  const std::string hostSet = "0A 81 28 01 FE F9 FF" + set,
                    masterSet = "0A 81 28 05 FE F9 09" + set;
};

TEST_F(Buban103Choice, OfABreakerIsForgottenBeforeTheNextWrite) {
  select(1);
  // Executing the settings with the breaker still selected could operate it, so FB leaves before
  // the write.
  EXPECT_THAT(line.request(22, Dword(2) + Item(1)), ElementsAre(forget, hostSet));
  line.say(forget);
  EXPECT_THAT(line.say("0A 81 2C" + hostSet.substr(8)), ElementsAre(kExecute));
  line.say(kExecute);
  select(1);
  line.send(masterSet);
  EXPECT_THAT(line.asked(), ElementsAre(forget, hostSet));
  EXPECT_THAT(Line::results, ElementsAre("1 yes", "1 yes"));
  // So it has to be selected anew, and not before the master has heard of his write.
  line.control(1, 2, 1);
  line.say("0A 81 2C" + hostSet.substr(8));
  // The order before this one came while the master's write was unanswered, and is the single
  // "no". This one is accepted, but has to start with a selection (F9) as the earlier one was
  // forgotten; its result is still open.
  line.control(1, 2, 1);
  EXPECT_THAT(line.asked(), ElementsAre(StartsWith("0A 81 28 01 FE F9")));
  EXPECT_THAT(Line::results, ElementsAre("1 yes", "1 yes", "1 no"));
}

TEST_F(Buban103Choice, IsRefusedDuringAWrite) {
  line.request(22, Dword(2) + Item(1));
  select(1);
  // The confirmation doesn't end the write. Up to the answer to FA the relay is busy with it, so
  // the second selection is refused like the first.
  EXPECT_THAT(line.say("0A 81 2C" + hostSet.substr(8)), ElementsAre(kExecute));
  select(1);
  line.say(kExecute);
  select(1);
  EXPECT_THAT(Line::results, ElementsAre("1 no", "1 no", "1 yes"));
}

// The relay would forget the breaker between its selection and the execution.
TEST_F(Buban103Choice, OfAnOrderThatIsUnderWayIsntEndedByAWrite) {
  for (const bool host : {true, false}) {
    // Without a selection before it, the order makes its own: F9 first, and FA when the relay has
    // confirmed that. The writes below fall into the gap between the two.
    line.control(1, 2, 1);
    const Frames selected = line.asked();
    if (host) {
      EXPECT_THAT(line.request(22, Dword(2) + Item(1)), testing::Each(StartsWith("15")));
      EXPECT_THAT(line.told(), ElementsAre("f4:"));
    } else {
      line.send(masterSet);
      EXPECT_THAT(line.asked(), testing::Each(StartsWith("15")));
      EXPECT_EQ(line.poll(), "0A 81 29" + masterSet.substr(8));
    }
    // The refused write must have sent no FB, or this execution would find nothing selected.
    const Frames executed = line.say(selected.back());
    EXPECT_THAT(executed, ElementsAre(StartsWith("0A 81 28 01 FE FA")));
    line.say(executed.back());
  }
  EXPECT_THAT(Line::results, ElementsAre("1 yes", "1 yes"));
}

// A host may send one without a write of its own.
TEST_F(Buban103Choice, IsNotCarriedOutByAHostsExecutionNorIsAMastersWrite) {
  // Tries a host's execution of its own, function 23. If it leaves, the host gets no message, and
  // the relay's answer is given here so that the next attempt isn't held up; if it is refused, the
  // host hears f4 at once.
  const auto executes = [&] {
    const bool leaves = std::ranges::count(line.request(23), kExecute) != 0;
    EXPECT_EQ(line.told(), leaves ? Frames{} : Frames{"f4:"});
    if (leaves) line.say(kExecute);
    return leaves;
  };
  const std::string order = "0A 81 28 05 FE FA 09 00";
  EXPECT_TRUE(executes());
  for (const int step : {3, 2}) {  // it is cancelled or carried out
    select(1);
    // The order names nothing, so with a breaker selected it would operate that breaker.
    EXPECT_FALSE(executes());
    line.control(1, step, 1);
    const Frames last = line.asked();
    EXPECT_THAT(last,
                ElementsAre(StartsWith("0A 81 28 01 FE F" + std::string(step == 2 ? "A" : "B"))));
    line.say(last.back());
    EXPECT_TRUE(executes());
  }
  WriteByMaster(line, set);
  // The prepared write belongs to the master: the host's execution is refused, while the master's
  // own passes, and afterwards the host's is free again.
  EXPECT_FALSE(executes());
  line.send(order);
  EXPECT_THAT(line.asked(), ElementsAre(kExecute));
  line.say(kExecute);
  EXPECT_EQ(line.poll(), order);
  EXPECT_TRUE(executes());
}

// Its master takes his time, and has a host's write or a selected breaker in between.
TEST_F(Buban103Choice, BehindAMastersWriteKeepsThatFromItsExecution) {
  for (const bool host : {true, false}) {
    line.send(masterSet);
    line.asked();
    line.say("0A 81 2C" + hostSet.substr(8));
    EXPECT_EQ(line.poll(), "0A 81 2C" + masterSet.substr(8));
    if (host) {
      // The master's prepared values have to go first, or the host's execution would bring them
      // into force as well.
      EXPECT_THAT(line.request(22, Dword(2) + Item(2)),
                  ElementsAre(forget, StartsWith("0A 81 28")));
      line.say(forget);
      EXPECT_THAT(line.say("0A 81 2C" + hostSet.substr(8)), ElementsAre(kExecute));
      line.say(kExecute);
    } else {
      select(1);
    }
    line.send("0A 81 28 05 FE FA 09 00");
    // What the master had prepared is gone. His execution would carry out nothing, or the breaker
    // that is now selected, so he gets a refusal instead.
    EXPECT_THAT(line.asked(), testing::Not(testing::Contains(kExecute)));
    EXPECT_EQ(line.poll(), "0A 81 29 05 FE FA 09 00");
  }
}

// Its first part is no longer there, and the second one alone isn't what he has written.
TEST_F(Buban103Choice, BetweenTwoPartsOfAMastersWriteKeepsBothFromTheirExecution) {
  const std::string second = " 01 02 01 01 07 04 01 00 00 C0 3F";
  for (const bool host : {true, false}) {
    SCOPED_TRACE(host);
    line.send(masterSet);
    line.asked();
    line.say("0A 81 2C" + hostSet.substr(8));
    EXPECT_EQ(line.poll(), "0A 81 2C" + masterSet.substr(8));
    if (host) {
      line.request(22, Dword(2) + Item(2));
      line.say(forget);
      EXPECT_THAT(line.say("0A 81 2C" + hostSet.substr(8)), ElementsAre(kExecute));
      line.say(kExecute);
    } else {
      select(1);
    }
    line.send("0A 81 28 05 FE F9 09" + second);
    // Taken as a new write, the second part would be confirmed and executed, and the master would
    // believe that both were in force. It is refused, and so is the execution behind it, until he
    // starts again with the first part.
    EXPECT_THAT(line.asked(), testing::Each(StartsWith("15")));
    EXPECT_EQ(line.poll(), "0A 81 29 05 FE F9 09" + second);
    EXPECT_EQ(line.ask("0A 81 28 05 FE FA 09 00"), "0A 81 29 05 FE FA 09 00");
    line.asked();
    // He begins anew.
    line.send(masterSet);
    // After the refusals his write counts as a new one, and FB clears whatever the relay still
    // holds.
    EXPECT_THAT(line.asked(), ElementsAre(forget, hostSet));
    line.say(forget);
    line.say("0A 81 2C" + hostSet.substr(8));
    EXPECT_EQ(line.poll(), "0A 81 2C" + masterSet.substr(8));
    line.send("0A 81 28 05 FE FA 09 00");
    EXPECT_THAT(line.asked(), ElementsAre(kExecute));
    line.say(kExecute);
    EXPECT_EQ(line.poll(), "0A 81 28 05 FE FA 09 00");
  }
}

// Its host hears of the confirmation, and isn't there any more when the execution leaves.
class Buban103OneByOne : public Buban103Choice {
 protected:
  // The 1 behind the GROUP line has settings written one at a time, each with an execution of its
  // own, instead of one execution for the whole set.
  Buban103OneByOne() : Buban103Choice(",1") {}
};

TEST_F(Buban103OneByOne, AChoiceIsRefusedUntilTheSettingsAreExecuted) {
  line.request(22, Dword(2) + Item(1));
  EXPECT_THAT(line.say("0A 81 2C" + hostSet.substr(8)), testing::Contains(kExecute));
  select(1);
  line.say(kExecute);
  select(1);
  // A relay may never say so.
  line.request(22, Dword(2) + Item(1));
  line.say("0A 81 2C" + hostSet.substr(8));
  // No answer to the execution comes, and the selection is accepted after ten seconds all the
  // same. Without such a limit, a relay that keeps silent would lock its breaker for good.
  line.run(10s);
  select(1);
  EXPECT_THAT(Line::results, ElementsAre("1 no", "1 yes", "1 yes"));
}

// The order to forget it may never have reached the relay. One of the writes is refused at once.
TEST_F(Buban103OneByOne, AChoiceIsForgottenWhenTheWriteBeforeHasFailed) {
  // 70000 doesn't fit into two bytes, so no write follows; the breaker was selected before it all
  // the same, and has to be forgotten ahead of the next write.
  for (const float value : {1, 70000}) {
    select(1);
    line.silent = 1;
    line.request(22, Dword(2) + Item(value));
    line.run(2s);
    line.silent = -1;
    // Gives the link time to come up again; asked then throws away what left meanwhile.
    line.run(35s);
    line.asked();
    EXPECT_THAT(line.request(22, Dword(2) + Item(1)), ElementsAre(forget, hostSet)) << value;
    line.say(forget);
    line.say("0A 81 2C" + hostSet.substr(8));
    line.say(kExecute);
  }
}

// What the relay says late is about what it held before that write.
TEST_F(Buban103Choice, ThatIsForgottenLateLeavesAFailedWriteToBeForgotten) {
  for (const bool host : {true, false}) {
    select(1);
    // The same attempt by the host or by the master. Both give the frames that reach the relay,
    // which have to be equal.
    const auto write = [&] {
      if (host) return line.request(22, Dword(2) + Item(1));
      line.send(masterSet);
      return line.asked();
    };
    EXPECT_THAT(write(), ElementsAre(forget, hostSet));
    line.silent = 1;
    line.run(2s);
    line.silent = -1;
    line.run(35s);
    // This answers the first FB. The write behind that one may have reached the relay as well, so
    // the answer must not count for it, and the next write needs an FB of its own.
    line.say(forget);
    EXPECT_THAT(write(), ElementsAre(forget, hostSet));
    line.say(forget);
    line.say("0A 81 2C" + hostSet.substr(8));
    line.say(kExecute);
  }
}

// It was chosen over the other line of the pair.
TEST(Buban103Host, ABreakerThatTheOtherLineHasSelectedIsForgottenBeforeAWrite) {
  // Two ports with the same relay form the pair, and the third, with address 5, forwards to the
  // master.
  const auto port = [](int address, const char* pair) {
    return BenchPort{.protocol = "BUBAN103",
                     .settings = Format(",,,,,,,,1,255,,1,%d,,relay,1,1,1,1,1,end", address),
                     .pair = pair,
                     .forwarding = address == 5,
                     .fixes = 3};
  };
  PortBench bench{{port(1, "1,2"), port(1, "1,2"), port(5, ",")},
                  {{"inf/relay.inf", kModel + "1,YK,10,,,1,11,1\n"}}};
  // Runs six seconds, 200 steps of 30 ms, and acknowledges each frame with the single character
  // E5. Frames that start with 68 carry data and are collected, with a bar behind each; the short
  // ones are dropped.
  const auto run = [&](int line) {
    std::string sent;
    for (int tick = 0; tick < 200; ++tick) {
      bench.run(30ms);
      const std::string frame = bench.sent(line);
      if (!frame.empty()) bench.receive("E5", line);
      if (frame.starts_with("68")) sent += AsduOf(FromHex(frame)) + "|";
    }
    return sent;
  };
  run(0);
  BYTE select[10];
  ByteWriter(select, sizeof select).u32le(0).u32le(1).u8(1).u8(1);
  SendYkYtCommand(0, select, sizeof select);
  EXPECT_THAT(run(0), testing::HasSubstr("0A 81 28 01 FE F9 01 01 0B 01"));
  // The second line takes over. What is selected has to be remembered for the relay and not for
  // the line, or the write below would leave without its FB.
  bench.close(0);
  run(1);
  bench.receive(Framed(0x73, 5, "0A 81 28 05 FE F9 09 01 02 02 01 04 02 01 01 00"), 2);
  // The bar between the two shows that they leave in this order, with no other data between them.
  EXPECT_THAT(run(1), testing::HasSubstr("0A 81 28 01 FE FB FF 00|0A 81 28 01 FE F9 FF"));
}

// Unless it is chosen again before the relay has said so.
TEST_F(Buban103Choice, ThatIsCarriedOutIsNotForgotten) {
  for (const bool again : {false, true}) {
    select(1);
    line.control(1, 2, 1);
    const Frames executed = line.asked();
    EXPECT_THAT(executed, ElementsAre(StartsWith("0A 81 28 01 FE FA")));
    // The relay's answer to the execution ends the first choice only. It arrives after this second
    // one, which is still selected and has to be forgotten before the write.
    if (again) line.control(1, 1, 2);
    line.say(executed.back());
    const Frames asked = line.request(22, Dword(2) + Item(1));
    EXPECT_EQ(asked, again ? Frames({forget, hostSet}) : Frames({hostSet}));
    line.say("0A 81 2C" + hostSet.substr(8));
    line.say(kExecute);
  }
}

TEST(Buban103Host, ALostAnswerComesAgain) {
  StartedLine line{{kModel}};
  line.say(kValues);
  line.request(1);
  line.told();
  // The two lost answers have to be sent again within the second that follows, and each is told
  // once.
  line.lost = 2;
  line.say(kValues);
  line.run(1s);
  EXPECT_THAT(line.told(), ElementsAre(StartsWith("f3:01 00 00 00 01 00 3F C0 00 00"), "f4:"));
}

TEST(Buban103Host, AWriteOfTwoFramesNeedsBothConfirmed) {
  StartedLine line{{"1,GROUP,2,130\n" + Section("FIX", 21, "2,#")}};
  // A write starts with the number of its first setting, and the values follow without numbers of
  // their own: 1, then 21 values. The reading has 15, which is 21, as its count.
  std::string values = "0A 81 2A 01 FE F1 FF 15", items = Dword(1);
  for (int i = 1; i <= 21; ++i) {
    values += Format(" 02 %02X 01 07 04 01 00 00 00 00", i);
    items += Item(1);
  }
  line.say(values);
  const Frames writes = line.request(21, items);
  ASSERT_THAT(writes, ElementsAre(StartsWith("0A 81 28 01 FE F9 FF 14"),
                                  StartsWith("0A 81 28 01 FE F9 FF 01 02 15")));
  // One frame takes 20 settings (14) and the 21st goes in a second one. Executing after the first
  // confirmation would put 20 of 21 into force, so nothing leaves yet; the refusal of the second
  // then discards both.
  EXPECT_THAT(line.say("0A 81 2C" + writes[0].substr(8)), IsEmpty());
  EXPECT_EQ(line.say("0A 81 29" + writes[1].substr(8)).at(0), "0A 81 28 01 FE FB FF 00");
}

TEST(Buban103Host, AWholeNumberIsCutUnlessAFloatsLastDigitsAreMissing) {
  // 99.6 is cut to 99 (63). 99.99999 is what a host's arithmetic may make of 100, and cutting that
  // would write 99, so it becomes 100 (64).
  for (const auto& [value, written] : {std::pair{99.6F, "63"}, {99.99999F, "64"}}) {
    StartedLine line{{kModel}};
    line.say(kValues);
    EXPECT_THAT(
        line.request(21, Dword(2) + Item(value)),
        ElementsAre("0A 81 28 01 FE F9 FF 01 02 02 01 04 02 01 " + std::string(written) + " 00"));
  }
}

// Behind each write the driver reads the group for itself.
TEST(Buban103Host, AReadingThatWasUnderWayIsNotTheHostsAnswer) {
  StartedLine line{{kModel}};
  line.say(kValues);
  line.request(22, Dword(2) + Item(-5));
  const std::string read = "15 81 2A 01 FE F1 FF 01 02 00 01";
  EXPECT_THAT(line.say("0A 81 2C 01 FE F9 FF 01 02 02 01 04 02 01 FB FF"), ElementsAre(kExecute));
  EXPECT_THAT(line.say(kExecute), ElementsAre(read));
  // The driver's own reading is still under way, so the host's has to wait and leaves only when
  // the answer to the first is in. That answer isn't given to the host, as it was asked for
  // earlier.
  EXPECT_THAT(line.request(1), IsEmpty());
  line.told();
  EXPECT_THAT(line.say(kValues), ElementsAre(read));
  EXPECT_THAT(line.told(), IsEmpty());
  // The 80 in the count 81 says that more follows, so this is one data set and not the last. It is
  // passed on at once, and the part with 02 ends the reading.
  line.say("0A 81 2A 01 FE F1 FF 81 02 01 01 07 04 01 00 00 C0 3F");
  EXPECT_THAT(line.told(), ElementsAre("f3:01 00 00 00 01 00 3F C0 00 00"));
  line.say("0A 81 2A 01 FE F1 FF 02 02 02 01 04 02 01 14 00 02 03 01 09 01 01 01");
  // 41 A0 00 00 is 20, and the switch follows with format 1 and index 0. The empty f4, elsewhere a
  // refusal, closes a complete reading here.
  EXPECT_THAT(line.told(), ElementsAre("f3:01 00 00 00 02 00 41 A0 00 00 01 00 00 00 00", "f4:"));
}

// A trip, a measurand of 230 and a changed setting, also in the answer to an interrogation.
TEST(Buban103Host, OfWhatARelayTellsByItselfEachSetGoesByItsOwnGroup) {
  const std::string trip = " 09 01 01 09 01 01 02", measurand = " 03 01 01 03 02 01 E6 00",
                    setting = " 02 02 01 04 02 01 15 00";
  // Each is paired with what the second setting has to be afterwards. The report brings 21 (15
  // 00); under F5 the setting keeps the 20 from kValues, while the trip and the measurand still
  // count.
  const std::pair<std::string, float> heads[] = {{"0A 81 01 01 FE F4 00 03", 21},
                                                 {"0A 81 01 01 FE F1 00 03", 21},
                                                 {"0A 81 02 01 FE F4 00 03", 21},
                                                 {"0A 81 09 01 FE F1 00 03", 21},
                                                 {"0A 81 09 01 FE F5 00 03", 20}};
  for (const auto& [head, value] : heads)
    for (const std::string& sets : {setting + trip + measurand, trip + measurand + setting}) {
      SCOPED_TRACE(head + sets);
      StartedLine line{{kModel + "1,YX,10,,,9,1\n1,YC,10,,,,3,1\n"}};
      line.say(kValues);
      line.say(head + sets);
      EXPECT_EQ(line.bench.digital(0), 1);
      EXPECT_EQ(line.bench.analog(0), 230);
      EXPECT_EQ(+Setting(0).fixdatavalue.fValue, 1.5F);
      EXPECT_EQ(+Setting(1).fixdatavalue.fValue, value);
    }
}

TEST(Buban103Host, AReportOfAChangedSettingIsNotTheHostsAnswer) {
  const std::pair<unsigned, std::string> readings[] = {
      {1, kValues}, {32, "0A 81 2A 01 FE F4 FF 01 02 02 01 04 02 01 14 00"}};
  for (const auto& [function, answer] : readings) {
    StartedLine line{{kModel}};
    line.say(kValues);
    line.request(function, "00 00 00 00 02");
    line.told();
    // Cause 01 marks a report that nobody asked for. It updates the switch in the point image, but
    // it has the same F4 that answers a single reading, so only the cause tells them apart.
    line.say("0A 81 01 01 FE F4 00 01 02 03 01 09 01 01 02");
    EXPECT_EQ(Setting(2).fixdatavalue.bStatus, 1);
    EXPECT_THAT(line.told(), IsEmpty());
    line.say(answer);
    EXPECT_THAT(line.told(), testing::Contains(testing::HasSubstr("00 41 A0 00 00")));
  }
}

TEST(Buban103Host, TheRestOfAReadingThatWasGivenUpIsNotTheNextOnesAnswer) {
  StartedLine line{{kModel}};
  line.say(kValues);
  const std::string read = "15 81 2A 01 FE F1 FF 01 02 00 01";
  EXPECT_THAT(line.request(1), ElementsAre(read));
  line.say("0A 81 2A 01 FE F1 FF 81 02 01 01 07 04 01 00 00 C0 3F");
  line.request(1);
  line.told();
  // These are the second and third setting of the first reading. They end it, and only then does
  // the new request leave; taken as its answer, they would give the host a list without the first
  // setting.
  EXPECT_THAT(line.say("0A 81 2A 01 FE F1 FF 02 02 02 01 04 02 01 14 00 02 03 01 09 01 01 01"),
              ElementsAre(read));
  EXPECT_THAT(line.told(), IsEmpty());
  line.say(kValues);
  EXPECT_THAT(line.told(), ElementsAre(StartsWith("f3:01 00 00 00 01 00 3F C0 00 00"), "f4:"));
}

TEST(Buban103Host, AWriteThatIsGivenUpIsAborted) {
  for (const unsigned function : {24, 255}) {
    StartedLine line{{kModel}};
    line.say(kValues);
    const std::string set = " 01 FE F9 FF 01 02 02 01 04 02 01 FB FF";
    EXPECT_THAT(line.request(21, Dword(2) + Item(-5)), ElementsAre("0A 81 28" + set));
    line.told();
    // Sends a function without the steps that request may add, and gives what leaves for the
    // relay.
    const auto ask = [&](unsigned what) {
      line.bench.receive(Message(1, 0, Head(5, 1, "FF 01", what)), kHost);
      return line.asked();
    };
    EXPECT_THAT(ask(function), ElementsAre("0A 81 28 01 FE FB FF 00"));
    EXPECT_THAT(line.told(), ElementsAre("f4:"));
    // The write has been withdrawn, so its confirmation must not trigger an execution.
    EXPECT_THAT(line.say("0A 81 2C" + set), IsEmpty());
    ask(1);
    // While the answer to FB is outstanding the host is told f6 and not f4: it can ask again, and
    // succeeds once the relay has confirmed.
    EXPECT_THAT(line.told(), ElementsAre("f6:"));
    line.say("0A 81 28 01 FE FB FF 00");
    ask(1);
    EXPECT_THAT(line.told(), testing::Contains(StartsWith("f3:0A")));
  }
}

TEST(Buban103Host, A7SJ686CountsFromZeroAndHasWordsForChoices) {
  StartedLine line{{"1,GROUP,2,130,1\n" + Section("FIX", 4, "2,#"), "7SJ686"}};
  // The relay's entries 00, 01 and 03 are the model's 1, 2 and 4. Entry 02 is left out of the
  // answer, and still has to keep its place in the list so that the numbers behind it stay right.
  const std::string values =
      "0A 81 2A 01 FE F1 FF 03 02 00 01 04 01 01 19 02 01 01 04 01 01 1A 02 03 01 04 01 01 18";
  line.say(values);
  line.request(1);
  line.told();
  line.say(values);
  // The values 19 and 18 go to the host as texts (format 03), 1A as the number 26 (41 D0 00 00).
  // The setting without a value is sent as a text, too.
  const std::string list =
      ":01 00 00 00 01 03 03 59 45 53 00 41 D0 00 00 03 07 52 45 53 45 52 56 45 03 02 4E 4F";
  EXPECT_THAT(line.told(), ElementsAre("f3" + list, StartsWith("f4:01")));
  // Number 3 is the relay's entry 02. -7.9 is cut towards zero to -7, and goes out in four bytes
  // though readings have one. The 1 in the GROUP line gives each setting an execution of its own.
  EXPECT_THAT(line.request(21, Dword(3) + Item(-7.9F) + Item(0, 1)),
              ElementsAre("0A 81 28 01 FE F9 FF 01 02 02 01 04 04 01 F9 FF FF FF", kExecute,
                          "0A 81 28 01 FE F9 FF 01 02 03 01 04 04 01 17 00 00 00", kExecute));
}

TEST(Buban103Host, A7SJ686IsWrittenFromItsFirstSettingOnWhenNoneIsNamed) {
  StartedLine line{{"1,GROUP,2,130\n" + Section("FIX", 2, "2,#"), "7SJ686"}};
  line.say("0A 81 2A 01 FE F1 FF 02 02 00 01 04 01 01 19 02 01 01 04 01 01 1A");
  // Other relays refuse number 0; here it stands for the first setting, entry 00.
  EXPECT_THAT(line.request(21, Dword(0) + Item(8)),
              ElementsAre("0A 81 28 01 FE F9 FF 01 02 00 01 04 04 01 08 00 00 00"));
}

TEST(Buban103Host, Asdu61HasSignAndMagnitudeUpAndScaledIntegersDown) {
  StartedLine line{{"1,FIXASDU,61\n1,GROUP,2,130\n" + Section("FIX", 5, "2,#")}};
  EXPECT_THAT(line.request(1, "", "02 01"), ElementsAre("3D 81 14 01 FF 64 12 00"));
  // Three bytes for each setting: a number, low byte first, and a byte with the decimals. 39 30 is
  // 12345, and 92 has the sign in its top bit and 2 decimals, which gives -123.45. The last, 10 27
  // 00, is 10000.
  line.say("3D 05 14 01 FF 64 12 00 39 30 92 00 00 10 00 00 10 00 00 10 10 27 00");
  EXPECT_FLOAT_EQ(Setting(0).fixdatavalue.fValue, -123.45F);
  EXPECT_EQ(+Setting(4).fixdatavalue.fValue, 10000);
  EXPECT_THAT(line.told(), ElementsAre(StartsWith("f3:01 00 00 00 01 00 C2 F6 E6 66"), "f4:"));
  // Downwards a negative number is a two's complement: -0.25 is -25 (E7 FF) with 2 decimals. The
  // fifth setting keeps the 00 with which it was read and takes whole numbers, so 7.5 is cut to 7.
  EXPECT_THAT(
      line.request(21, Dword(1) + Item(1.3F) + Item(2) + Item(4000) + Item(-0.25F) + Item(7.5F),
                   "02 01"),
      ElementsAre("3D 81 14 01 FF 65 12 00 0D 00 11 02 00 10 A0 0F 10 E7 FF 12 07 00 00"));
  // 66 confirms the group's write 65, and 67 executes it. For a single setting these are 6B, 6C
  // and 6D, with its index counted from 0: setting 2 is 01.
  EXPECT_EQ(line.say("3D 01 14 01 FF 66 12 00 0D 00 11").at(0), "3D 81 14 01 FF 67 12 00");
  EXPECT_THAT(line.request(22, Dword(2) + Item(1.5F), "02 01"),
              ElementsAre("3D 02 14 01 FF 6B 12 01 0F 00 11"));
  EXPECT_EQ(line.say("3D 01 14 01 FF 6C 12 01 0F 00 11").at(0), "3D 81 14 01 FF 6D 12 01");
  EXPECT_THAT(line.request(22, Dword(5) + Item(9.999999F), "02 01"),  // a host's arithmetic
              ElementsAre("3D 02 14 01 FF 6B 12 04 0A 00 10"));
  line.say("3D 01 14 01 FF 6C 12 04 0A 00 10");
  // Three decimals at most: 1.2349 becomes 1234 (D2 04) with 3 of them, not 1235.
  EXPECT_THAT(line.request(22, Dword(2) + Item(1.2349F), "02 01"),  // cut
              ElementsAre("3D 02 14 01 FF 6B 12 01 D2 04 13"));
}

// The reading is one of generic data, which has types of its own.
TEST(Buban103Host, OneSettingThatWasReadIsWrittenByAsdu61AsBefore) {
  StartedLine line{{"1,FIXASDU,61\n1,GROUP,2,130\n" + Section("FIX", 2, "2,#")}};
  line.say("3D 02 14 01 FF 64 11 00 0F 00 11 02 00 00");
  EXPECT_THAT(line.request(32, "00 00 00 00 02"), ElementsAre("15 81 2A 01 FE F4 FF 01 02 02 01"));
  line.say("0A 81 2A 01 FE F4 FF 01 02 02 01 07 04 01 00 00 00 40");
  // The generic answer gave the second setting as a float, type 07. If that replaced the form in
  // which type 3D had given it, it would no longer leave as 02 00 00.
  EXPECT_THAT(line.request(21, Dword(1) + Item(1.5F) + Item(2), "01 01"),
              ElementsAre("3D 81 14 01 FF 65 11 00 0F 00 11 02 00 00"));
}

// It knows nothing of generic data, not even the order to forget a write.
TEST(Buban103Host, BehindAFailedWriteARelayWithAsdu61IsWritten) {
  StartedLine line{{"1,FIXASDU,61\n1,GROUP,2,130\n" + Section("FIX", 2, "2,#")}};
  // The relay ignores type 0A, so an FB would never be confirmed. Were it required as for generic
  // writes, the second and third rounds below would be refused for good.
  line.deafTo = 10;
  line.say("3D 02 14 01 FF 64 11 00 01 00 10 02 00 10");
  const std::string write = "3D 02 14 01 FF 6B 11 01 0F 00 11";
  for (int time = 0; time < 3; ++time) {
    EXPECT_THAT(line.request(22, Dword(2) + Item(1.5F), "01 01"), testing::Contains(write)) << time;
    line.run(11s);
    EXPECT_THAT(line.told(), ElementsAre("f4:")) << time;
    line.run(35s);
    line.asked();
  }
}

// The relay's answers to these aren't for the host.
TEST(Buban103Host, ACommandWithoutAnAnswerIsDoneWhenItHasLeft) {
  const KnownTime known;
  const std::string write = "0A 81 28 05 FE F9 09 01 02 02 01 04 02 01 01 00";
  for (const auto& [function, data] :
       {std::pair{9, "01"}, {11, "01"}, {23, ""}, {28, ""}, {29, ""}, {30, ""}}) {
    SCOPED_TRACE(function);
    StartedLine line{{kModel + "1,YK,20,160,16\n2,GROUP,7,128\n,,8,129\n"}};
    line.say(kValues);
    EXPECT_EQ(line.request(function, data).size(), 1U);
    // The link is free as soon as the frame has left. Waiting for an answer here would keep the
    // master's write below from the relay.
    EXPECT_TRUE(IsProtectPortIdle(0, GetProtectLink(kHost)));
    line.asked();
    line.send(write);
    EXPECT_THAT(line.asked(), testing::Contains(StartsWith("0A 81 28 01 FE F9 FF")));
  }
}

TEST(Buban103Host, AMastersWriteWithoutAnAnswerLocksTheHostOutForFiveMinutes) {
  StartedLine line{{kModel}};
  line.say(kValues);
  line.send("0A 81 28 05 FE F9 09 01 02 02 01 04 02 01 01 00");
  EXPECT_THAT(line.asked(), ElementsAre("0A 81 28 01 FE F9 FF 01 02 02 01 04 02 01 01 00"));
  // The clock is set before the host tries, so the refusal can only come from the master's open
  // write. The same function passes after 300 seconds.
  const KnownTime known;
  EXPECT_THAT(line.request(30), IsEmpty());
  line.run(300s);
  line.asked();
  EXPECT_THAT(line.request(30), ElementsAre(StartsWith("06 81 08 FF FF 00")));
}

TEST(Buban103Host, AClockThatIsNotSetItselfSetsNone) {
  StartedLine line{{kModel}};
  // Without a KnownTime the station's own clock counts as not set, and passing it on would give
  // the relays a wrong time.
  for (const unsigned function : {29, 30}) {
    EXPECT_THAT(line.request(function), IsEmpty());
    EXPECT_THAT(line.told(), ElementsAre("f4:"));
  }
}

// The master station's port stands for one of a cloud, which names the relays when it begins.
class Buban103Tables : public testing::Test {
 protected:
  Buban103Tables() {
    for (int i = 0; i < 2; ++i) units_[i].rtu_ainum = 50;
    SioParam[0].m_psVelox->rtumeasurePtr = units_;
    SioParam[0].m_psVelox->rtu_num = 2;
    // Tables count as stale unless they are younger than the configuration.
    std::filesystem::remove(FilePath(paths::kArchive));
    // The link has the age of its target, which is older than the tables that a case writes. The
    // old file has to go first, as creating a link fails where one exists.
    std::filesystem::create_symlink("/bin/sh", FilePath(paths::kArchive));
  }
  // The port's data outlive the fixture, so its pointer to units_ has to be cleared before that
  // array is gone.
  ~Buban103Tables() override { SioParam[0].m_psVelox->rtumeasurePtr = nullptr; }

  static void ForwardToCloud() {
    const_cast<FUNCTION_CALL&>(DriverOf(kMaster)).Role = ROLE_FILES_CLOUD;
  }
  // Values of relay 1 or 2, the first of which is 1.5 or 2.
  void read(int relay) {
    // Character 10 is the second digit of the relay's address, 01. For relay 2 the float's upper
    // bytes C0 3F become 00 40, which makes 2 out of 1.5.
    std::string values = kValues;
    values.replace(10, 1, std::to_string(relay));
    if (relay == 2) values.replace(values.find("C0 3F"), 5, "00 40");
    line.say(values);
  }
  static std::string Table(const std::string& relay, const char* kind = "Value") {
    std::ostringstream text;
    // A file that isn't there gives an empty text as well, so "" stands for a table that hasn't
    // been written.
    text << std::ifstream(FilePath("/opt/port001_" + relay + "_Settings" + kind + ".csv")).rdbuf();
    return text.str();
  }
  static int Archives() {
    int count = 0;
    std::error_code none;
    const std::string folder = FilePath(paths::kNetFileFolder) + "/provport003_device001/port001";
    // With an error code the iterator doesn't throw when the folder isn't there; the loop is
    // skipped and the count is 0.
    for (const auto& file : std::filesystem::directory_iterator(folder, none))
      count += file.path().filename().string().starts_with("SettingsValue");
    return count;
  }

  StartedLine line{{kModel}};

 private:
  RTUMEASUREDEF units_[2]{};
};

TEST_F(Buban103Tables, WaitUntilTheCloudHasNamedTheirRelays) {
  ForwardToCloud();
  line.run(20s);  // they are read at the start only
  line.asked();
  read(1);
  read(2);
  EXPECT_EQ(Table("relay"), "");
  for (int i = 0; i < 2; ++i)
    SioParam[0].m_psVelox->m_pStrDeviceName[i] = strdup(i == 0 ? "first" : "second");
  // The readings from before the names went into no table, so both relays are asked again.
  EXPECT_THAT(line.asked(),
              ElementsAre("15 81 2A 02 FE F1 FF 01 02 00 01", "15 81 2A 01 FE F1 FF 01 02 00 01"));
  // Each relay is read twice with the same values. The second time must neither add to the
  // archive, which stays at one table for each relay, nor note a change.
  for (const int relay : {1, 2, 1, 2}) read(relay);
  EXPECT_EQ(Archives(), 2);
  EXPECT_EQ(Table("first"), "Setting name,value\r\nI,1.5\r\nT,20\r\nS,open\r\n");
  EXPECT_EQ(Table("second"), "Setting name,value\r\nI,2\r\nT,20\r\nS,open\r\n");
  EXPECT_EQ(Table("first", "Change") + Table("second", "Change"), "");
}

TEST_F(Buban103Tables, SettingsOfOneNameHaveLinesOfTheirOwn) {
  for (const int point : {0, 1})
    SetText(static_cast<FIX_DEF*>(SioParam[0].m_psVelox->FixPtr)[point].name, "delay");
  // The second reading is compared with the table of the first. If both settings shared the name
  // "delay", 1.5 would be held against 20 and noted as a change.
  for (int time = 0; time < 2; ++time) read(1);
  EXPECT_EQ(Table("relay"), "Setting name,value\r\ndelay,1.5\r\ndelay (2),20\r\nS,open\r\n");
  EXPECT_EQ(Table("relay", "Change"), "");
}

TEST_F(Buban103Tables, OverTheSecondLineOfAPairTheyLeaveAsOverTheFirst) {
  ForwardToCloud();
  const std::vector<std::string> folders = kit::comtrade::CloudFolders(0, 0);
  ASSERT_EQ(folders.size(), 1U);
  // Makes the host's port the second line of port 0. Its folders must then be those of the first,
  // and the entry is put back as SioParam is shared with other cases.
  SioParam[kHost].MasterPort = 0;
  EXPECT_EQ(kit::comtrade::CloudFolders(kHost, 0), folders);
  SioParam[kHost].MasterPort = kHost;
}

// A cloud names one relay for each of its devices, which may have points of several.
TEST_F(Buban103Tables, OfARelayThatTheCloudNeverNamesHaveItsTypesName) {
  ForwardToCloud();
  read(1);
  // The wait for a name ends within these five minutes. The reading before it has left no table,
  // and the next one is filed under the relay's type.
  line.run(300s);
  EXPECT_EQ(Table("relay"), "");
  read(1);
  EXPECT_EQ(Table("relay"), "Setting name,value\r\nI,1.5\r\nT,20\r\nS,open\r\n");
}

TEST_F(Buban103Tables, OfTwoRelaysWithoutNamesAreTwo) {
  // Both relays have the same type. If they shared one table, relay 2's value of 2 would replace
  // 1.5 and be noted as a change, and relay 1's second reading would be another.
  for (const int relay : {1, 2, 1}) read(relay);
  EXPECT_EQ(Table("relay"), "Setting name,value\r\nI,1.5\r\nT,20\r\nS,open\r\n");
  EXPECT_EQ(Table("relay", "Change"), "");
}

TEST(Buban103Records, AnOldestFileWithoutADotIsPrunedToo) {
  Line line{{kModel}};
  const std::string folder = kit::comtrade::RecordFolder();
  std::filesystem::create_directories(folder);
  std::ofstream(folder + "/core") << "x";
  // With a limit of 0 the only file has to go, and the count of removed files says so.
  EXPECT_EQ(kit::comtrade::Prune("test", folder, 0), 1);
  EXPECT_TRUE(std::filesystem::is_empty(folder));
}

}  // namespace
