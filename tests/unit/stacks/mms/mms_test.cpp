/*
 * Exercises the MMS stack from its octets up: BER, SCL files, then server, reports, controls and
 * client. Where both ends are needed a Bay joins them: requests go through its client, changes
 * through its server, and reports gather in unasked until a test takes them. Time is a plain
 * number that the tests move on, so buffer times, selections and timeouts pass without waiting.
 */
#include <gtest/gtest.h>

#include "bay.h"

namespace mms {
namespace {

// Spaces are passed over, and an odd number of digits gets a 0 in front.
Buffer Hex(std::string_view digits) { return Selector(digits); }

TEST(Ber, WhatIsWritten) {
  // 128 needs a leading 00, or its top bit would make it negative. The 13 quality bits leave 3 of
  // two octets unused. In the identifier 1.3 becomes 1*40+3, 2B, and 9999 is 78*128+15, so CE 0F.
  const std::pair<Buffer, const char*> cases[] = {
      {Number(0x02, 0), "02 01 00"},
      {Number(0x02, 128), "02 02 00 80"},
      {Number(0x85, -128), "85 01 80"},
      {Number(0x85, -129), "85 02 FF 7F"},
      {Number(kFileRead, 0xFFFFFFFF), "9F49 05 00 FF FF FF FF"},
      {Bits(kInvalid, kQualityBits), "84 03 03 40 00"},
      {Float(230), "87 05 08 43 66 00 00"},
      {UtcTime(1.5), "91 08 00000001 800000 0A"},
      {BinaryTime(441763200 + 86400 + 1), "8C 06 000003E8 0001"},  // a day and a second into 1984
      {ObjectIdentifier("1.3.9999.33"), "2B CE0F 21"},
      {ObjectIdentifier("1 0 9506 2 3"), "28 CA22 02 03"},
      {ObjectIdentifier("1.x"), ""},
  };
  for (const auto& [written, expected] : cases) EXPECT_EQ(written, Hex(expected)) << expected;
  EXPECT_EQ(Selector("0000001"), (Buffer{0, 0, 0, 1}));
  EXPECT_EQ(Copy(Bytes(Wrap(0x04, {Buffer(256)})).first(4)), Hex("04 82 01 00"));
}

TEST(Ber, OnlySoundElementsAreRead) {
  // Two nested indefinite lengths, each ended by 00 00, then an integer with a long-form length,
  // whose FF is -1.
  const Buffer indefinite = Hex("30 80 A0 80 02 01 07 00 00 02 81 01 FF 00 00");
  EXPECT_EQ(Parse(indefinite).at(0).at(0).integer(), 7);
  EXPECT_EQ(Parse(indefinite).at(1).integer(), -1);
  for (const char* bad :
       {"", "30", "30 03 02 01", "30 03 02 02 00", "02 01 00 00", "02 80 00 00", "30 80 02 01 00",
        "04 85 00 00 00 00 00", "04 84 FF FF FF FF", "9F FF FF FF 01 00"})
    EXPECT_FALSE(Parse(Hex(bad))) << bad;
  // Each level is sound, but refusing such depth keeps recursion over children from using up the
  // stack.
  Buffer deep;
  for (int i = 0; i < 2000; ++i) deep = Wrap(kSequence, {deep});
  EXPECT_FALSE(Parse(deep));
}

TEST(Scl, FlawsAreToldWithTheirLines) {
  // With FLOAT32 turned into a struct of type A, A contains itself, and expanding it would never
  // end.
  const struct {
    std::string_view from, to, error;
  } cases[] = {
      {"</LN0>", "</LN>", "line 9: Start-end tags mismatch"},
      {"bType=\"Dbpos\"", "bType=\"Nibble\"", "line 15: unknown basic type \"Nibble\""},
      {"bType=\"FLOAT32\"", "bType=\"Struct\" type=\"A\"", "line 21: types are nested without end"},
      {"name=\"Har\"", "name=\"Pos\"", "line 14: Pos is there twice"},
  };
  for (const auto& [from, to, expected] : cases) {
    std::string text(kBay), error;
    EXPECT_FALSE(ReadScl(text.replace(text.find(from), from.size(), to), {}, error));
    EXPECT_EQ(error, expected);
  }
}

// Each object of the node has one constraint, so it must be gone from under the other ones.
TEST(Scl, AmongManyObjectsEachIsFoundOnce) {
  std::string text(kBay), error, objects;
  for (int i = 0; i < 100; ++i)
    objects +=
        "<DO name=\"Ind" + std::to_string(i) + (i % 2 ? "\" type=\"HMV\"/>" : "\" type=\"SPS\"/>");
  text.insert(text.find("<DO name=\"Har\""), objects);
  text.insert(text.find("<DOType id=\"HMV\""),
              R"(<DOType id="SPS" cdc="SPS"><DA name="stVal" fc="ST" bType="BOOLEAN"/></DOType>)");
  const auto model = ReadScl(text, {}, error);
  ASSERT_TRUE(model) << error;
  for (int i = 0; i < 100; ++i) {
    const std::string name = "Ind" + std::to_string(i);
    const Node* state = model->find(InBay("CSWI4$ST$" + name));
    const Node* measured = model->find(InBay("CSWI4$MX$" + name));
    EXPECT_EQ(state != nullptr, i % 2 == 0) << name;
    EXPECT_EQ(measured != nullptr, i % 2 == 1) << name;
  }
  text.insert(text.find("<DO name=\"Har\""), "<DO name=\"Ind77\" type=\"HMV\"/>");
  EXPECT_FALSE(ReadScl(text, {}, error));
  EXPECT_EQ(error, "line 14: Ind77 is there twice");
}

TEST(Scl, AWrongDataSetIsLeftOutAlone) {
  // One bad member costs the whole set, and each block that names the set is told of as well. A
  // bad datSet costs only its own block the link. The model is still built, and brcbPos01 stays
  // with an empty DatSet.
  const struct {
    std::string_view from, to;
    std::vector<std::string> told;
    std::size_t sets;
  } cases[] = {
      {"doName=\"Pos\"",
       "doName=\"Loc\"",
       {"line 4: there is no /CSWI4$ST$Loc", "line 6: there is no data set Positions",
        "line 8: there is no data set Positions"},
       0},
      {"datSet=\"Positions\"", "datSet=\"Lost\"", {"line 6: there is no data set Lost"}, 1},
  };
  for (const auto& [from, to, told, sets] : cases) {
    std::string text(kBay), error;
    const auto model = ReadScl(text.replace(text.find(from), from.size(), to), {}, error);
    ASSERT_TRUE(model) << error;
    EXPECT_EQ(model->leftOut, told);
    EXPECT_EQ(model->dataSets.size(), sets);
    EXPECT_EQ(model->find(InBay("LLN0$BR$brcbPos01$DatSet"))->data().text(), "");
  }
}

TEST(MmsServer, NoMoreIsAgreedThanWasProposed) {
  Association caller(isotcp::Role::kCalling, {.outstanding = 3}), called(isotcp::Role::kCalled, {});
  Buffer last;
  // The three trips carry the connection request, its confirmation and the proposal. In the
  // proposal the second count is lowered from 3 to 1 on the way, so the answer left in the called
  // side's output must have 3 and 1.
  for (auto [from, to] : {std::pair(&caller, &called), {&called, &caller}, {&caller, &called}}) {
    last = Copy(from->transport().output());
    from->transport().taken(last.size());
    const Buffer counts = Hex("81 01 03 82 01 03");
    if (const auto at = std::ranges::search(last, counts)) at.back() = 1;
    to->transport().receive(last);
    to->next();
  }
  EXPECT_TRUE(std::ranges::search(called.transport().output(), Hex("81 01 03 82 01 01")));
}

TEST(MmsServer, AnArraysElementIsReachedByAlternateAccess) {
  Bay bay;
  bay.change("CSWI4$MX$Har$har$1$f", 230);
  // The access picks index 1 and then component 66, the letter f. The data set's member har(1).f
  // must encode to the same octets.
  Buffer variable = Wrap(kSequence, {Wrap(0xA0, {InBay("CSWI4$MX$Har$har").encoded()}),
                                     Hex("A5 0A A0 08 81 01 01 30 03 81 01 66")});
  EXPECT_EQ(bay.ask(ReadRequest(variable)).rest, Hex("A4 09 A1 07 87 05 08 43 66 00 00"));
  EXPECT_EQ(VariableOf(*bay.model->dataSets.begin()->second.members[1]), variable);
}

// One client fills its room with sets, and another one still has its own.
TEST(MmsServer, AClientsDataSetsHaveRoomTogether) {
  Bay bay;
  Buffer members;
  for (int i = 0; i < 1000; ++i) Append(members, InBay("CSWI4$ST$Pos$stVal").variable());
  // Each peer asks for 100 sets of the same 1000 names and must get 65. That the second peer gets
  // as many shows that the room is counted for each association.
  const auto room = [&members](Server& server, double now) {
    const auto peer = server.accept();
    Client client({}, 10, 0, now);
    int defined = 0;
    for (int i = 0; i < 100; ++i) {
      const Buffer set = Name{Name::kAssociation, "", "S" + std::to_string(i)}.encoded();
      client.ask(Wrap(kDefineList, {set, Wrap(0xA0, {members})}),
                 [&defined](const Reply& reply) { defined += reply.pdu == kResponse ? 1 : 0; });
      Talk(client, server, peer, now);
    }
    return defined;
  };
  EXPECT_EQ(room(bay.server, bay.now), 65);
  EXPECT_EQ(room(bay.server, bay.now), 65);
}

// One large node, named often enough, would keep the gateway busy for seconds.
TEST(MmsServer, ADataSetsValuesHaveAGreatestSize) {
  Bay bay;
  // With its BER head this text takes 1004 octets, so 1000 members come to 1,004,000, which is
  // accepted, and 1100 to 1,104,400, which is refused when the set is defined.
  bay.model->find(InBay("CSWI4$ST$Pos$stVal"))->value = Text(kVisible, std::string(1000, 'x'));
  for (const auto& [members, takes] : {std::pair(1000, true), {1100, false}}) {
    Buffer names;
    for (int i = 0; i < members; ++i) Append(names, InBay("CSWI4$ST$Pos$stVal").variable());
    const Buffer set = Name{Name::kAssociation, "", std::to_string(members)}.encoded();
    const Reply reply = bay.ask(Wrap(kDefineList, {set, Wrap(0xA0, {names})}));
    EXPECT_EQ(reply.pdu == kResponse, takes) << members;
  }
}

// Empties unasked, so each call shows only the reports since the last one. Place 0 is a structure
// whose first child is stVal, place 1 a bare number; what can't be read as a number shows as -1.
std::vector<std::vector<double>> Reported(Bay& bay) {
  std::vector<std::vector<double>> reports;
  for (const Buffer& pdu : std::exchange(bay.unasked, {})) {
    const Report report = Report::Read(Parse(pdu)).value_or(Report{});
    reports.emplace_back();
    for (const Report::Item& item : report.items)
      reports.back().push_back(
          NumberOf(item.place == 0 ? item.value.at(0) : item.value).value_or(-1));
  }
  return reports;
}

TEST(MmsReports, ChangesAreGatheredForTheBufferTimeAndNoneIsLost) {
  using Reports = std::vector<std::vector<double>>;
  Bay bay;
  ASSERT_TRUE(bay.set("LLN0$BR$brcbPos01$RptEna", Flag(kBoolean, true)));
  // The 100 ms run from this first change: after 90 ms nothing has left, after 110 ms both members
  // are in one report.
  bay.change("CSWI4$ST$Pos$stVal", 2);
  bay.run(0.06);
  bay.change("CSWI4$MX$Har$har$1$f", 7);
  bay.change("CSWI4$MX$Har$har$2$f", 8);  // not in the set
  bay.run(0.03);
  EXPECT_EQ(Reported(bay), Reports{});
  bay.run(0.02);
  EXPECT_EQ(Reported(bay), (Reports{{2, 7}}));

  // A report has one value for a member, so the second change sends the first one off in a report
  // of its own.
  bay.change("CSWI4$ST$Pos$stVal", 1);
  bay.change("CSWI4$ST$Pos$stVal", 2);
  bay.run(0.11);
  EXPECT_EQ(Reported(bay), (Reports{{1}, {2}}));
}

TEST(MmsReports, AFullBufferDropsItsOldestAndSaysSo) {
  Bay bay;
  // The block isn't enabled yet but buffers all the same.
  for (int i = 1; i <= 20000; ++i) bay.change("CSWI4$MX$Har$har$1$f", i);
  ASSERT_TRUE(bay.set("LLN0$BR$brcbPos01$RptEna", Flag(kBoolean, true)));
  bay.run(1);
  ASSERT_GT(bay.unasked.size(), 5000U);
  const auto overflow = [&](int i) {
    return Report::Read(Parse(bay.unasked[i])).value_or(Report{}).overflow;
  };
  EXPECT_TRUE(overflow(0));
  EXPECT_FALSE(overflow(1));
  const auto reports = Reported(bay);
  // What is left must be the newest values without a gap: with 6000 reports the first would hold
  // 14001.
  EXPECT_EQ(reports.front()[0], 20001 - std::ssize(reports));
  EXPECT_EQ(reports.back()[0], 20000);
}

// Of a pair of front ends each keeps reports, and one of them serves the clients. What they have
// missed while this one did stays.
TEST(MmsReports, WhatAnotherServerHasToldIsForgotten) {
  Bay bay;
  for (int i = 1; i <= 4; ++i) {
    bay.change("CSWI4$MX$Har$har$1$f", i);
    bay.run(1);
  }
  // The changes came at 0, 1, 2 and 3 seconds and it is now 4, so the span from 0.5 to 1.5 takes
  // out just the 2.
  bay.server.forgetReports(bay.now - 3.5, bay.now - 2.5);
  ASSERT_TRUE(bay.set("LLN0$BR$brcbPos01$RptEna", Flag(kBoolean, true)));
  bay.run(1);
  EXPECT_EQ(Reported(bay), (std::vector<std::vector<double>>{{1}, {3}, {4}}));
}

// Whoever hears of it later tells by the reason what has happened from what was only read.
TEST(MmsReports, AnEventIsToldAsAChangeThoughNothingWasKnownBefore) {
  Bay bay;
  ASSERT_TRUE(bay.set("LLN0$BR$brcbPos01$OptFlds", Bits(kReasons, kOptionBits)));
  ASSERT_TRUE(bay.set("LLN0$BR$brcbPos01$RptEna", Flag(kBoolean, true)));
  Node& position = *bay.model->find(InBay("CSWI4$ST$Pos"));
  std::vector<std::uint32_t> reasons;
  const auto become = [&](int state, std::uint32_t quality, bool event) {
    bay.server.update({{position.child("stVal"), position.child("stVal")->holding(state)},
                       {position.child("q"), Bits(quality, kQualityBits)}},
                      bay.now, event);
    bay.run(0.2);
    for (const Buffer& pdu : std::exchange(bay.unasked, {}))
      reasons.push_back(Report::Read(Parse(pdu)).value_or(Report{}).items.at(0).reasons);
  };
  become(0, kInvalid, false);
  become(1, 0, false);
  become(1, kInvalid, false);
  // The state stays 1 and only the quality clears. Without event that would be told as a quality
  // change.
  become(1, 0, true);
  EXPECT_EQ(reasons, (std::vector<std::uint32_t>{kQualityChange, kDataChange | kQualityChange,
                                                 kQualityChange, kDataChange}));
}

TEST(MmsReports, WhoGoesOnBehindAnEntryGetsNoOldInterrogation) {
  Bay bay;
  const std::string block = "LLN0$BR$brcbPos01$";
  const auto set = [&](const char* field, const Buffer& value) {
    return bay.set((block + field).c_str(), value);
  };
  ASSERT_TRUE(set("TrgOps", Bits(kDataChange | kInterrogation, kTriggerBits)));
  Buffer both = InBay(block + "RptEna").variable(), yes = Flag(kBoolean, true);
  Append(both, InBay(block + "GI").variable());
  // The copy is made first, since a buffer growing from its own octets could lose them while it
  // moves.
  Append(yes, Copy(yes));
  // Enabling and interrogating go in one request; written(1) is the result for GI, the second of
  // them.
  const auto begin = [&] { return bay.ask(WriteRequest(both, yes)).written(1); };
  bay.change("CSWI4$ST$Pos$stVal", 2);
  bay.run(0.2);
  ASSERT_TRUE(begin());
  ASSERT_EQ(bay.unasked.size(), 2U);
  // This is the entry of the buffered change; the interrogation's report came after it. Going on
  // behind it must bring the change to 1 and a new interrogation, but not the old one.
  const Buffer seen = Copy(Report::Read(Parse(bay.unasked[0])).value_or(Report{}).entryId);
  bay.change("CSWI4$ST$Pos$stVal", 1);
  bay.run(0.2);
  ASSERT_TRUE(set("RptEna", Flag(kBoolean, false)));
  bay.unasked.clear();
  ASSERT_TRUE(set("EntryID", Wrap(kOctets, {seen})));
  ASSERT_TRUE(begin());
  EXPECT_EQ(Reported(bay), (std::vector<std::vector<double>>{{1}, {1, 1.5}}));
}

TEST(MmsReports, HoweverOftenAllIsAskedForAtOnceItIsToldOnce) {
  Bay bay;
  const std::string block = "LLN0$RP$urcbMeas01$";
  ASSERT_TRUE(bay.set((block + "TrgOps").c_str(), Bits(kInterrogation, kTriggerBits)));
  ASSERT_TRUE(bay.set((block + "RptEna").c_str(), Flag(kBoolean, true)));
  Buffer names, values;
  // All thousand writes are granted, yet they make one report. A later write makes another, and
  // once the block is disabled GI is refused.
  for (int i = 0; i < 1000; ++i) {
    Append(names, InBay(block + "GI").variable());
    Append(values, Flag(kBoolean, true));
  }
  EXPECT_TRUE(bay.ask(WriteRequest(names, values)).written(999));
  EXPECT_EQ(Reported(bay).size(), 1U);
  EXPECT_TRUE(bay.set((block + "GI").c_str(), Flag(kBoolean, true)));
  EXPECT_EQ(Reported(bay).size(), 1U);
  EXPECT_TRUE(bay.set((block + "RptEna").c_str(), Flag(kBoolean, false)));
  EXPECT_FALSE(bay.set((block + "GI").c_str(), Flag(kBoolean, true)));
}

TEST(MmsControls, ASelectionRunsOut) {
  Bay bay;
  // The present value of Oper serves as the order for both steps. After 31 seconds the plant has
  // heard of the selection and its end, but of no operation.
  const Buffer order = bay.model->find(InBay("CSWI4$CO$Pos$Oper"))->encoded();
  ASSERT_TRUE(bay.set("CSWI4$CO$Pos$SBOw", order));
  bay.run(31);
  EXPECT_FALSE(bay.set("CSWI4$CO$Pos$Oper", order));
  EXPECT_EQ(bay.steps, (std::vector{Plant::Step::kSelect, Plant::Step::kGiveUp}));
}

TEST(MmsClient, ASilentDeviceLosesItsAssociationAndWhatWaitedDoesNotLeave) {
  Bay bay;
  bay.run();
  int lost = 0;
  const auto count = [&lost](const Reply& reply) { lost += reply.pdu == 0; };
  // From here only the client is served, so the server hears nothing. The request runs out after
  // its own 2 seconds, before it was sent, and the association stays open.
  bay.client.ask(Wrap(kIdentify), count, 2);
  bay.client.serve(bay.now + 3);
  EXPECT_EQ(lost, 1);
  EXPECT_TRUE(bay.client.association.transport().output().empty());
  // This one leaves at 3 seconds and has the 10 that Bay gave its client: at 12 it still waits, at
  // 13 it is lost along with the association.
  bay.client.ask(Wrap(kIdentify), count);
  bay.client.serve(bay.now + 3);
  bay.client.serve(bay.now + 12);
  EXPECT_TRUE(bay.client.association.open());
  bay.client.serve(bay.now + 13);
  EXPECT_EQ(lost, 2);
  EXPECT_TRUE(bay.client.association.closed());
}

}  // namespace
}  // namespace mms
