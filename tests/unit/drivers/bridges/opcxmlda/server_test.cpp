/*
 * Hands requests straight to the XML-DA server's handlers and checks the answers, the points they
 * change and how long a subscription lives. Server sets up one port with the points and one that
 * serves them, builds each SOAP request from short arguments and reduces the response to a string
 * or a bool. The tests move the clock with AdvanceTestClock instead of sleeping, so limits of
 * seconds and of minutes can be tried from both sides.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "base/time/xtime.h"
#include "drivers/bridges/opcxmlda/server/port.h"
#include "point/pointimage.h"
#include "support/deafpeer.h"
#include "support/portbench.h"

namespace xmlda::server {
namespace {

constexpr char kUrl[] = "http://127.0.0.1/da";

// A port with two settings, and a client's requests as its server's thread gets them.
struct Server : PortBench {
  Server()
      : PortBench(std::vector<BenchPort>{
            {.protocol = "bypass", .fixes = 2},
            {.protocol = "OPCXMLDASERVER",
             .settings = std::string("0,0,1,gateway,") + kUrl + ",0,1,1,1,1,1,end",
             .forwarding = true,
             .fixes = 2}}) {
    std::strcpy(engine.context->endpoint, kUrl);
  }
  FIX_DEF setting(int point) {
    FIX_DEF record{};
    GetPntMsg(0, point, &record, PNT_FIX, PNT_ALL);
    return record;
  }
  // Writes one item and returns that item's error, since the call itself succeeds even when the
  // item is refused. An answer without items also gives "", so "" alone doesn't prove that the
  // point has changed.
  std::string write(const char* item, const char* type, const char* text) {
    ns1__WriteRequestItemList list;
    list.Items.emplace_back();
    list.Items[0].ItemName = engine.text(item);
    list.Items[0].Value = engine.value(text, type);
    _ns1__Write request;
    request.ItemList = &list;
    _ns1__WriteResponse response;
    EXPECT_EQ(Write(engine.context, request, response), SOAP_OK);
    const auto& answers = response.RItemList->Items;
    return answers.empty() ? "" : std::string(View(answers[0].ResultID));
  }
  // Returns an empty string when the server has no place left. The call's own result isn't
  // checked, because some tests want that refusal.
  std::string subscribe(int pingRate, const char* item = "") {
    ns1__SubscribeRequestItemList list;
    list.Items.resize(1);
    list.Items[0].ItemName = engine.text(item);
    _ns1__Subscribe request;
    request.ItemList = &list;
    request.SubscriptionPingRate = pingRate;
    _ns1__SubscribeResponse response;
    Subscribe(engine.context, request, response);
    return std::string(View(response.ServerSubHandle));
  }
  // The handle comes by value because the request points at its characters, which must live until
  // the call returns. An unknown handle doesn't fail the call but is listed as invalid.
  bool refresh(std::string handle) {
    _ns1__SubscriptionPolledRefresh request;
    request.ServerSubHandles.push_back(handle.data());
    _ns1__SubscriptionPolledRefreshResponse response;
    EXPECT_EQ(SubscriptionPolledRefresh(engine.context, request, response), SOAP_OK);
    return response.InvalidServerSubHandles.empty();
  }
  // What one request for the changes of all these is told, after so many seconds.
  std::string changes(double silence, std::vector<std::string> handles) {
    AdvanceTestClock(silence);
    _ns1__SubscriptionPolledRefresh request;
    for (std::string& handle : handles) request.ServerSubHandles.push_back(handle.data());
    _ns1__SubscriptionPolledRefreshResponse response;
    EXPECT_EQ(SubscriptionPolledRefresh(engine.context, request, response), SOAP_OK);
    std::string values;
    for (const auto& list : response.RItemList)
      for (const ns1__ItemValue& item : list.Items) values += std::string(item.Value->text) + " ";
    engine.clear();
    return values;
  }

  // Must stand before the engine, which is built from it: members are made in this order and
  // destroyed in reverse.
  kit::Stop stop;
  Engine engine{stop, SOAP_IO_DEFAULT, 1 << 20};
};

}  // namespace

// A relay's words are made by the types of its settings.
TEST(XmlDaServer, ASettingKeepsItsType) {
  Server server;
  FIX_DEF status{};
  status.fixdatatype = 2;
  // Setting 1 becomes a status, while setting 0 keeps type 0, a number. Item names count from one
  // and setting() from zero, so 001f0001 is setting(0).
  SetPntMsg(0, 1, &status, PNT_FIX, PNT_SECOND_VALUE);
  const char number[] = "FixData.prov0001_001f0001", state[] = "FixData.prov0002_001f0002";
  EXPECT_EQ(server.write(number, "xsd:double", "2.5"), "");
  EXPECT_EQ(server.write(number, "xsd:boolean", "1"), "ns1:E_BADTYPE");
  EXPECT_EQ(server.write(state, "xsd:boolean", "true"), "");
  EXPECT_EQ(server.write(state, "xsd:int", "0"), "ns1:E_BADTYPE");
  // Read after the refused writes, so these also show that a refusal leaves both type and value
  // alone.
  EXPECT_EQ(server.setting(0).fixdatatype, 0);
  EXPECT_EQ(server.setting(0).fixdatavalue.fValue, 2.5F);
  EXPECT_EQ(server.setting(1).fixdatatype, 2);
  EXPECT_EQ(server.setting(1).fixdatavalue.bStatus, 1);
}

TEST(XmlDaServer, AnInvertedContactShowsWhatWasWritten) {
  Server server;
  DI_DEF inverted{.bInvertFlag = 1};
  SetPntMsg(0, 0, &inverted, PNT_DI, PNT_INVERT);
  for (const int state : {1, 0}) {
    EXPECT_EQ(server.write("DiData.prov0001_001d0001", "xsd:boolean", state ? "true" : "false"),
              "");
    EXPECT_EQ(server.digital(0), state);
  }
}

// Servers and clients that know a digital as a number write it as one.
TEST(XmlDaText, AnyNumberButZeroIsOn) {
  for (const char* on : {"true", " TRUE\n", "1", "1.0", "    1.000", "-1", "2"})
    EXPECT_TRUE(IsTrue(on)) << on;
  // A number must fill the whole text, so "1 off" is off, and NaN is off although it differs from
  // zero.
  for (const char* off : {"false", "", " ", "0", "0.000", "-0.0", "0e5", "NaN", "1 off", "on"})
    EXPECT_FALSE(IsTrue(off)) << off;
}

// A client that polls at the rate that it has named is a little late each time.
TEST(XmlDaServer, TheEleventhSubscriptionGetsThePlaceOfWhoIsMostOverdue) {
  // Neither of these two polls again. After equal silence the one with the 5 s rate is further
  // past its time than the one with 60 s, so it must be the one to go.
  constexpr std::size_t kGone = 3, kGoneWithALongRate = 6;
  Server server;
  std::vector<std::string> handles;
  for (std::size_t i = 0; i < 10; ++i)
    handles.push_back(server.subscribe(i == kGoneWithALongRate ? 60'000 : 5000));
  EXPECT_EQ(std::ranges::count(handles, ""), 0);
  std::string eleventh;
  int turns = 0;
  for (; eleventh.empty() && turns < 100; ++turns) {
    AdvanceTestClock(5.2);
    // The newcomer asks before the others poll, when those are 0.2 s past their 5 s. That lateness
    // must cost nobody a place, so the first turn yields no handle.
    eleventh = server.subscribe(5000);
    for (std::size_t i = 0; i < handles.size(); ++i) {
      if (i == kGone || i == kGoneWithALongRate) continue;
      EXPECT_TRUE(server.refresh(handles[i])) << i << ", " << turns;
    }
  }
  EXPECT_GT(turns, 1);
  EXPECT_TRUE(server.refresh(eleventh));
  EXPECT_FALSE(server.refresh(handles[kGone]));
  EXPECT_TRUE(server.refresh(handles[kGoneWithALongRate]));
}

// Clients that have gone may have named a ping rate of days.
TEST(XmlDaServer, APlaceIsKeptForTenMinutesAtMost) {
  Server server;
  // 2,000,000,000 ms is about 23 days, yet a place comes free between 600 s and 621 s of silence.
  for (int i = 0; i < 10; ++i) EXPECT_NE(server.subscribe(2'000'000'000), "");
  AdvanceTestClock(600);
  EXPECT_EQ(server.subscribe(5000), "");
  AdvanceTestClock(21);
  EXPECT_NE(server.subscribe(5000), "");
}

// A proxy has taken the answer, and its client never got it.
TEST(XmlDaServer, WhoComesBackLateHearsAllItemsOnce) {
  // Each rate is tried on both sides of its limit: near 6 s for 5000 ms, between 1200 s and 3700 s
  // for an hour, and near 600 s when the rate is 0.
  constexpr struct {
    int pingRate;
    double silence;
    const char* told;
  } kCases[] = {
      {5000, 5.9, ""},  // its timer starts when it has our answer
      {5000, 6.1, "true true "},
      {3'600'000, 1200, ""},
      {3'600'000, 3700, "true true "},
      {0, 590, ""},
      {0, 610, "true true "},
  };
  for (const auto& [pingRate, silence, told] : kCases) {
    Server server;
    const char contact[] = "DiData.prov0001_001d0001";
    const std::vector both{server.subscribe(pingRate, contact),
                           server.subscribe(pingRate, contact)};
    server.setDigital(0, 0);
    EXPECT_EQ(server.changes(0, both), "false false ");
    server.setDigital(0, 1);
    EXPECT_EQ(server.changes(0, both), "true true ");
    EXPECT_EQ(server.changes(silence, both), told) << pingRate << ", " << silence;
    EXPECT_EQ(server.changes(0, both), "");
  }
}

TEST(XmlDaServer, WhoHasNotHeardAnAnswerHearsAllItemsOnce) {
  Server server;
  DeafPeer peer;
  const char contact[] = "DiData.prov0001_001d0001";
  const std::vector both{server.subscribe(9000, contact), server.subscribe(9000, contact)};
  server.setDigital(0, 0);
  EXPECT_EQ(server.changes(0, both), "false false ");
  EXPECT_EQ(server.changes(5, both), "") << "it has heard all";
  server.setDigital(0, 1);
  // From here the answers go out on the deaf peer's line. After 0.6 s the server still waits,
  // after 1.2 s it repeats the values, and it does so once.
  server.engine.context->socket = peer.deadLine();
  EXPECT_EQ(server.changes(5, both), "true true ");
  EXPECT_EQ(server.changes(0.6, both), "") << "the acknowledgement may be on its way";
  EXPECT_EQ(server.changes(0.6, both), "true true ");
  EXPECT_EQ(server.changes(5, both), "");
}

TEST(XmlDaServer, AnAnswerThatHasNotLeftWholeIsNotHeard) {
  Server server;
  int ends[2];
  ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
  ::close(ends[1]);
  // The other end is closed, so these four bytes cannot be delivered. The line was taken before
  // the send and must show the failure afterwards.
  server.engine.context->socket = ends[0];
  const auto line = server.engine.line();
  EXPECT_TRUE(line->isHeard());
  server.engine.context->fsend(server.engine.context, "some", 4);
  EXPECT_FALSE(line->isHeard());
}

TEST(XmlDaServer, AConnectionEndsThoughItIsKept) {
  Server server;
  DeafPeer peer;
  server.engine.context->socket = peer.deadLine();
  const auto line = server.engine.line();
  server.engine.hangUp();
  char none = 0;
  // Zero means the end of the stream; a line still open with nothing to read would give -1.
  EXPECT_EQ(::recv(line->socket, &none, 1, MSG_DONTWAIT), 0);
}

TEST(XmlDaServer, ASubscriptionHasAGreatestSize) {
  Server server;
  ns1__SubscribeRequestItemList list;
  list.Items.resize(10'000);
  _ns1__Subscribe request;
  request.ItemList = &list;
  _ns1__SubscribeResponse response;
  EXPECT_EQ(Subscribe(server.engine.context, request, response), SOAP_OK);
  list.Items.emplace_back();
  EXPECT_NE(Subscribe(server.engine.context, request, response), SOAP_OK);
}

}  // namespace xmlda::server
