#include "drivers/protection/lrworksprotect/recordskept.h"

#include <gtest/gtest.h>

#include <cstring>

#include "base/bytes.h"
#include "driverkit/messages/protectmsg.h"
#include "link.h"
#include "port/unheard.h"
#include "support/deafpeer.h"

namespace {

using Place = kit::ProtectMessage::Place;

// A relay sends "a.cfg", "a.dat"; F first, M in the middle, L last, O the only frame.
RTUMSG Frame(const std::string& frame, std::size_t rows = 0) {
  RTUMSG message{.MsgType = kProtectToHost};
  const std::string name = frame.substr(0, frame.find(' '));
  constexpr std::pair<char, BYTE> kPlaces[] = {
      {'F', Place::kFirst}, {'M', Place::kMiddle}, {'L', Place::kLast}, {'O', Place::kOnly}};
  const auto* place = std::ranges::find(kPlaces, frame.back(), &std::pair<char, BYTE>::first);
  const PROTECTCONTENTHEAD head{kNoProtectCommand, 17, 0xFF, 0xFF, PROTECT_RECORD, 0};
  ByteWriter out(message.MsgData, sizeof message.MsgData);
  out.u32le(PROTECT_DATA).u32le(0).u32le(0).bytes(&head, sizeof head);
  out.u8(1).u8(place->second).u8(0).u8(static_cast<BYTE>(name.size() + 1));
  out.bytes(name.data(), name.size()).u8(0);
  message.MsgLen = static_cast<DWORD>(out.size() + rows);
  return message;
}

// What leaves again, without what each file's name has in common.
std::string Again(RecordsKept& records) {
  std::string text;
  while (const std::vector<BYTE>* frame = records.next()) {
    const BYTE* body = frame->data() + offsetof(RTUMSG, MsgData) + 12 + sizeof(PROTECTCONTENTHEAD);
    text += std::string(reinterpret_cast<const char*>(body + 4), body[3] - 1U) + ' ';
  }
  return text;
}

// "|" ends the connection, and "-" gives the host the time to get all that has left.
TEST(RecordsKept, BeginAnewUntilTheHostHasThem) {
  const struct {
    std::vector<std::string> frames;
    const char* again;
  } cases[] = {
      {{"a.cfg L", "a.dat F", "|", "a.dat L"}, "a.cfg a.dat a.dat "},
      {{"a.cfg F", "-", "a.cfg L", "a.dat F", "-", "|"}, "a.cfg a.cfg a.dat "},
      {{"a.cfg L", "a.dat F", "a.dat L", "|"}, "a.cfg a.dat a.dat "},
      {{"a.cfg L", "a.dat F", "a.dat L", "-", "|"}, ""},
      {{"a.cfg L", "a.dat O", "-", "|"}, ""},
      {{"a F", "a L", "-", "|"}, ""},  // some relays have one file
      // The relay reads it out once more, or the next one.
      {{"a.cfg F", "a.cfg F", "a.cfg L", "|"}, "a.cfg a.cfg "},
      {{"a.cfg L", "a.dat F", "a.cfg L", "a.dat F", "|"}, "a.cfg a.dat "},
      {{"a.cfg L", "a.dat F", "|", "b.cfg L", "b.dat F"}, "b.cfg b.dat "},
      // Some relays' configuration comes before the last row.
      {{"a.dat F", "a.dat M", "a.cfg F", "a.cfg L", "a.dat L", "|"},
       "a.dat a.dat a.cfg a.cfg a.dat "},
      {{"a.dat F", "a.cfg L", "a.dat F", "a.cfg L", "a.dat L", "|"}, "a.dat a.cfg a.dat "},
      {{"a.cfg L", "a.dat O", "|", "b.cfg L", "b.dat F"}, "a.cfg a.dat b.cfg b.dat "},
  };
  for (const auto& one : cases) {
    RecordsKept records;
    bool there = true;
    for (const std::string& frame : one.frames) {
      if (frame == "|") {
        records.beginAnew();
        there = false;
      } else if (frame == "-") {
        records.haveLeft(1);
        records.forget(1);
      } else {
        EXPECT_EQ(records.take(Frame(frame), there), !there) << frame;
      }
    }
    EXPECT_EQ(Again(records), one.again) << testing::PrintToString(one.frames);
    EXPECT_FALSE(records.take(Frame("c.cfg L"), true));
  }
}

// It leaves all the same, but nobody gets its end without its beginning.
TEST(RecordsKept, OneThatIsTooLongIsToldOnOneConnectionOnly) {
  RecordsKept records;
  records.take(Frame("a.cfg L"), true);
  for (int i = 0; i < 2000; ++i) ASSERT_FALSE(records.take(Frame("a.dat M", 16000), true));
  records.beginAnew();
  EXPECT_TRUE(records.take(Frame("a.dat L"), true));
  EXPECT_EQ(Again(records), "");
  EXPECT_FALSE(records.take(Frame("b.cfg L"), true));
}

// Frames carry no place in their file: two of one name must not mix on a slow link.
TEST(RecordsKept, WhatARelayReadsOutNextFollowsTheOneThatBeginsAnew) {
  RecordsKept records;
  for (const char* frame : {"a.cfg L", "a.dat F", "a.dat L"}) records.take(Frame(frame), true);
  records.beginAnew();
  ASSERT_NE(records.next(), nullptr);
  EXPECT_TRUE(records.take(Frame("a.cfg L"), true));
  EXPECT_EQ(Again(records), "a.dat a.dat a.cfg ");
  EXPECT_FALSE(records.take(Frame("a.dat F"), true));
}

class Records : public ProtectLink {
 protected:
  static void tell(Place place) {
    kit::ProtectMessage message(kRelays, kit::ProtectMessage::kEveryLink, 17, PROTECT_RECORD);
    message.recordFrame(place, 0, "a.dat", {});
  }
  // How many of its frames the host hears on the next connection.
  std::ptrdiff_t callsAgain() {
    bench.close(kHost);
    bench.run(1s);
    bench.sent(kHost);
    bench.open(kHost);
    bench.run(1s);
    const std::string heard = toHost();
    return heard.empty() ? 0 : std::ranges::count(heard, '|') + 1;
  }
};

// To a host that is far away something is always on its way.
TEST_F(Records, AreToldOnceAlsoWhereTheLineNeverRests) {
  const DeafPeer host;
  SioParam[kHost].NetType = NET_TCP_SERVER;
  SioParam[kHost].CommSock = host.deadLine();
  const int onItsWay = UnheardBytes(SioParam[kHost].CommSock);
  ASSERT_GT(onItsWay, 0);
  NoteGiven(kHost, onItsWay);
  tell(Place::kFirst);
  tell(Place::kLast);
  bench.run(1s);
  EXPECT_EQ(callsAgain(), 2);
  NoteGiven(kHost, onItsWay);  // behind them, so they have arrived
  bench.run(1s);
  EXPECT_EQ(callsAgain(), 0);
}

TEST_F(Records, OneWhoseRelayHasDiedIsNotToldForEver) {
  tell(Place::kFirst);
  std::ptrdiff_t told = 0;
  for (int i = 0; i < 12; ++i) {
    bench.run(10min);
    told += callsAgain();
  }
  EXPECT_EQ(told, 1);
}

}  // namespace
