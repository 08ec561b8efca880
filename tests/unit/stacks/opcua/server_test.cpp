// What a well-behaved client never shows: faults, limits, and the timers of subscriptions.
#include <gtest/gtest.h>

#include "scripted.h"

using namespace ua;

namespace {

// Asks for attribute 13, the value, as many times as wanted; 0 makes an empty list. The 3 asks for
// no time stamps, so the bytes of an answer can be foretold.
Encoder Reading(const NodeId& node, std::size_t times = 1) {
  Encoder out;
  for (out.f64(0).u32(3).count(times); times > 0; --times)
    out.nodeId(node).u32(13).string("").name({});
  return out;
}

ExtensionObject User(const char* name, const char* password) {
  return {324, Encoder().string("username").string(name).string(password).string("").take()};
}

// One message of a subscription. Without values it is a keep-alive.
struct Published {
  std::uint32_t sequence;
  std::vector<std::pair<double, Status>> values;
  bool operator==(const Published&) const = default;
};

// Every 100 ms, a keep-alive after 3 intervals, a lifetime of 20; its items are sampled at 50 ms.
struct Subscriber : Scripted {
  explicit Subscriber(Plant& plant, std::uint32_t queue = 10, bool discardOldest = true,
                      const ExtensionObject& filter = {}, std::size_t items = 1)
      : Scripted(plant) {
    login();
    // In order: interval, lifetime, keep-alive, no limit on notifications, publishing on,
    // priority. The answer begins with the subscription's id.
    id = Decoder(ask(787, Encoder().f64(100).u32(20).u32(3).u32(0).u8(1).u8(0)).body).u32();
    Encoder out;
    for (out.u32(id).u32(3).count(items); items > 0; --items) {
      // The 2 sets the item to reporting. Every item has the client handle 9, which Message()
      // expects back.
      out.nodeId(plant.kFlow).u32(13).string("").name({}).u32(2);
      out.u32(9).f64(50).object(filter).u32(queue).u8(discardOldest);
    }
    EXPECT_EQ(ask(751, out).result, kGood);
  }
  // Leaves a request with the server and doesn't wait, so several can be in hand before there is
  // anything to report.
  void publish() { post(826, Encoder().count(0)); }
  static Published Message(Decoder& in) {
    Published message{in.u32()};
    in.time();
    if (in.count() == 0) return message;
    const std::string body = in.object().body;
    Decoder changes(body);
    for (std::size_t n = changes.count(); n > 0; --n) {
      EXPECT_EQ(changes.u32(), 9U);
      const DataValue value = changes.dataValue();
      message.values.emplace_back(value.value.number().value_or(-1), value.status);
    }
    return message;
  }
  // Empty when no answer has come, and also when it was an error. Otherwise the list of numbers
  // still held and the flag for more are skipped.
  std::optional<Published> published() {
    const Answer answer = next();
    if (answer.result != kGood) return std::nullopt;
    Decoder in(answer.body);
    EXPECT_EQ(in.u32(), id);
    in.numbers();
    in.u8();
    return Message(in);
  }
  // Each value stands for one tick of 50 ms and so for one sample; two of them fill a publishing
  // interval.
  void flows(std::initializer_list<float> values) {
    for (const float value : values) {
      plant.flow = value;
      plant.run(50);
    }
  }
  std::uint32_t id;
};

}  // namespace

TEST(OpcUaServer, ABrokenConversationIsToldWhyItEnds) {
  using Script = std::string (*)(Scripted&);
  // The bytes are made by functions because they depend on the client's counters. Raising sequence
  // before chunk(), which raises it again, leaves out one number: 3 follows 1.
  const struct {
    bool opened;
    Script bytes;
    Status why;
  } rows[] = {
      {false, [](Scripted& c) { return c.opening(); }, kBadTcpMessageTypeInvalid},
      {false, [](Scripted&) { return Scripted::Hello(64); }, kBadTcpNotEnoughResources},
      {false, [](Scripted&) { return std::string("HELF\0\0\1\0", 8); }, kBadTcpMessageTooLarge},
      {false, [](Scripted& c) { return c.Hello() + c.chunk("MSGF", "x"); },
       kBadTcpSecureChannelUnknown},
      {false, [](Scripted& c) { return c.Hello() + c.opening("Basic256Sha256", 3); },
       kBadSecurityPolicyRejected},
      {false, [](Scripted& c) { return c.Hello() + c.opening("None", 3); },
       kBadSecurityModeRejected},
      {true, [](Scripted& c) { return ++c.sequence, c.chunk("MSGF", "x"); },
       kBadSequenceNumberInvalid},
      {true, [](Scripted& c) { return ++c.tokenId, c.chunk("MSGF", "x"); },
       kBadSecureChannelTokenUnknown},
      {true,
       [](Scripted& c) {
         // Thirteen chunks of 8024 bytes, none of them final: the server has to give up before the
         // message ends.
         std::string endless;
         while (endless.size() < 100000) endless += c.chunk("MSGC", std::string(8000, 0));
         return endless;
       },
       kBadTcpMessageTooLarge},
  };
  for (const auto& row : rows) {
    Plant plant;
    Scripted client(plant);
    if (row.opened) client.open();
    client.send(row.bytes(client));
    // The error is read before the clock moves, as the tick below removes the connection and
    // leaves client without one.
    EXPECT_STREQ(UA_StatusCode_name(client.next().result), UA_StatusCode_name(row.why));
    plant.run(50);
    EXPECT_TRUE(plant.server.connections.empty());
  }
}

TEST(OpcUaServer, ABadRequestCostsItselfOnly) {
  Plant plant;
  Scripted client(plant);
  // The client takes no answer over 20000 bytes. That is what the thousand reads of an array below
  // run into.
  client.open(20000);
  client.create();
  client.activate();
  Encoder cut;  // the second of two writes is missing
  cut.count(2).nodeId(plant.kFlow).u32(13).string("").dataValue({Variant::Float(5)});
  EXPECT_EQ(client.ask(673, cut).result, kBadDecodingError);
  // The first write was complete, yet nothing is carried out unless the whole request can be
  // decoded.
  EXPECT_EQ(plant.flow, 1);
  EXPECT_EQ(client.ask(664, {}).result, kBadServiceUnsupported);
  EXPECT_EQ(client.ask(631, Reading(plant.kFlow, 0)).result, kBadNothingToDo);
  EXPECT_EQ(client.ask(631, Reading(2259, 20001)).result, kBadTooManyOperations);
  EXPECT_EQ(client.ask(631, Reading(2255, 1000)).result, kBadResponseTooLarge);
  // The next chunk, marked A, gives this message up. Its part must not be joined to the request
  // that follows.
  client.send(client.chunk("MSGC", "given up"));
  client.send(client.chunk("MSGA", Encoder().u32(kBadTimeout).string("").bytes()));
  // Arrives byte by byte, so the server has to wait for the rest each time without a fault.
  for (const char byte :
       client.chunk("MSGF", client.request(631).raw(Reading(plant.kFlow).bytes()).bytes()))
    client.send({&byte, 1});
  // One result, with a value only: type 0x0A, a float, and the bytes of 1.0. Then an empty list of
  // diagnostics.
  EXPECT_EQ(client.next().body, std::string("\1\0\0\0\1\x0A\0\0\x80\x3F\0\0\0\0", 14));
}

TEST(OpcUaServer, OnlyALoginOpensASessionAndOnlyOnItsChannel) {
  Plant plant;
  // Nobody may come in without a name. The account with an empty name is in the list so that the
  // test can show it opens nothing.
  UA_AccessControl_default(plant.server.config, false, kPolicyNone.uri,
                           {{"ann", "a"}, {"", ""}, {"bob", "b"}});
  Scripted client(plant), other(plant);
  client.open();
  other.open();
  EXPECT_EQ(client.ask(631, Reading(2259)).result, kBadSessionIdInvalid);
  client.create();
  // The other client knows the session's token from here on, so what stops it is its channel or
  // its user.
  other.token = client.token;
  EXPECT_EQ(client.activate(), kBadIdentityTokenRejected);
  EXPECT_EQ(client.activate(User("", "")), kBadIdentityTokenInvalid);
  EXPECT_EQ(client.activate(User("ann", "b")), kBadUserAccessDenied);
  EXPECT_EQ(client.ask(631, Reading(2259)).result, kBadSessionNotActivated);
  // A session that was never activated can't move to another channel, not even with the right
  // password.
  EXPECT_EQ(other.activate(User("ann", "a")), kBadSecureChannelIdInvalid);
  EXPECT_EQ(client.activate(User("ann", "a")), kGood);
  EXPECT_EQ(other.ask(631, Reading(2259)).result, kBadSecureChannelIdInvalid);
  // Only the user who activated the session can take it along; afterwards the old channel has lost
  // it.
  EXPECT_EQ(other.activate(User("bob", "b")), kBadIdentityTokenRejected);
  EXPECT_EQ(other.activate(User("ann", "a")), kGood);  // its client is back on a new connection
  EXPECT_EQ(other.ask(631, Reading(2259)).result, kGood);
  EXPECT_EQ(client.ask(631, Reading(2259)).result, kBadSecureChannelIdInvalid);
  // Just over the 60000 ms that create() asked for as the session's timeout.
  plant.run(60100);
  EXPECT_EQ(other.ask(631, Reading(2259)).result, kBadSessionIdInvalid);
}

TEST(OpcUaServer, StrangersGiveWayAndClientsDoNot) {
  Plant plant;
  Scripted first(plant);
  ASSERT_EQ(first.login(), kGood);
  // These create sessions but never log in. They may push each other out, but not the first
  // client, which is asked again at the end.
  for (int i = 0; i < 200; ++i) {
    Scripted stranger(plant);
    stranger.open();
    stranger.create();
  }
  EXPECT_EQ(plant.server.connections.size(), most::kConnections);
  // Starts at 1 because the first client already has a session. The clients made here are gone at
  // once, but their connections stay with the server.
  for (std::size_t i = 1; i < most::kSessions; ++i) ASSERT_EQ(Scripted(plant).login(), kGood);
  EXPECT_EQ(Scripted(plant).login(), kBadTooManySessions);
  EXPECT_EQ(first.ask(631, Reading(2259)).result, kGood);
}

TEST(OpcUaSubscription, ChangesKeepAlivesRepublishingAndItsEnd) {
  Plant plant;
  Subscriber client(plant);
  for (int i = 0; i < 3; ++i) client.publish();
  client.flows({1, 2});
  EXPECT_EQ(client.published(), (Published{1, {{1, kGood}, {2, kGood}}}));
  // The keep-alive is due 3 intervals after the last message, which is 300 ms: at 250 there is
  // nothing yet.
  plant.run(250);
  EXPECT_EQ(client.published(), std::nullopt);
  plant.run(50);
  // A keep-alive names the next number without using it up, so the message with the 3 below is
  // number 2 as well. The second 3 is no change and isn't reported.
  EXPECT_EQ(client.published(), (Published{2, {}}));
  client.flows({3, 3});
  EXPECT_EQ(client.published(), (Published{2, {{3, kGood}}}));

  // Acknowledges message 1, which the server then no longer keeps, while 2 can still be fetched
  // again. The request itself stays in hand for the keep-alive below.
  client.post(826, Encoder().count(1).u32(client.id).u32(1));
  EXPECT_EQ(client.ask(832, Encoder().u32(client.id).u32(1)).result, kBadMessageNotAvailable);
  const std::string again = client.ask(832, Encoder().u32(client.id).u32(2)).body;
  Decoder in(again);
  EXPECT_EQ(Subscriber::Message(in), (Published{2, {{3, kGood}}}));

  // The first 300 ms use up the last request. The 2000 after them are 20 intervals without one,
  // which ends the subscription.
  plant.run(300 + 2000);
  EXPECT_EQ(client.published(), (Published{3, {}}));
  // The next request is told of the end, with a timeout as its reason; the one after that finds no
  // subscription.
  const std::string end = client.ask(826, Encoder().count(0)).body;
  EXPECT_NE(end.find(Encoder().object({820, Encoder().u32(kBadTimeout).u8(0).take()}).bytes()),
            end.npos);
  EXPECT_EQ(client.ask(826, Encoder().count(0)).result, kBadNoSubscription);
}

// A client that has lost its line comes back with a new session, again and again.
TEST(OpcUaSubscription, ClientsThatHaveGoneGiveWay) {
  Plant plant;
  for (int i = 0; i < 6; ++i) {
    // Each client leaves 20000 items behind without closing its session. The sixth still has to
    // get all of its own, and a message then brings 5000 of the values.
    Subscriber client(plant, 1, true, {}, 20000);
    if (i == 5) {
      client.publish();
      plant.run(100);
      EXPECT_EQ(client.published()->values.size(), 5000U);
    }
    client.connection->closed = true;
    plant.run(50);
  }
  for (int i = 0; i < 20; ++i) {
    Scripted client(plant);
    client.login();
    for (int n = 0; n < 10; ++n) {
      // Ten for each of twenty clients; all are granted only if those of clients that have gone
      // make way.
      const Encoder subscription = Encoder().f64(100).u32(20).u32(3).u32(0).u8(1).u8(0);
      EXPECT_EQ(client.ask(787, subscription).result, kGood) << i;
    }
    client.connection->closed = true;
    plant.run(50);
  }
}

TEST(OpcUaSubscription, QueuesAndFiltersChooseWhatIsReported) {
  // The mark on the value beside which others were dropped.
  constexpr Status kLost = 0x480;
  const struct {
    std::uint32_t queue;
    bool discardOldest;
    ExtensionObject filter;
    std::vector<std::pair<double, Status>> reported;
  } rows[] = {
      {1, true, {}, {{5, kGood}}},
      {3, true, {}, {{3, kLost}, {4, kGood}, {5, kGood}}},
      {3, false, {}, {{1, kGood}, {2, kGood}, {5, kLost}}},
      {9, true, {724, Encoder().u32(1).u32(1).f64(1).take()}, {{1, kGood}, {3, kGood}, {5, kGood}}},
      {9, true, {724, Encoder().u32(0).u32(0).f64(0).take()}, {{1, kGood}}},
  };
  for (const auto& row : rows) {
    Plant plant;
    Subscriber client(plant, row.queue, row.discardOldest, row.filter);
    client.flows({2, 3, 4, 5});
    // Asked for only now, so that all values had to go through the queue.
    client.publish();
    plant.run(50);
    EXPECT_EQ(client.published(), (Published{1, row.reported}));
  }
}

TEST(OpcUaSubscription, AllQueuesTogetherAreBounded) {
  Plant plant;
  // The first client asks for 1002 queues of 5000 values, 5010000 in all, and the second then
  // comes too late for more than the least.
  Subscriber greedy(plant, 5000, true, {}, 1002), late(plant);
  const auto granted = [&] {
    Encoder out;
    out.u32(late.id).u32(3).count(1).u32(1).u32(9).f64(50).object({}).u32(10).u8(1);
    // The granted queue size stands behind the count, the status and the sampling interval: 4 + 4
    // + 8 bytes.
    return Decoder(late.ask(763, out).body.substr(16)).u32();
  };
  EXPECT_EQ(granted(), 1U);
  // Deleting a single item gives back enough for the 10 that were asked for.
  greedy.ask(781, Encoder().u32(greedy.id).numbers({1}));
  EXPECT_EQ(granted(), 10U);
}

TEST(OpcUaSubscription, ADisabledItemIsSilentAndStartsAnew) {
  Plant plant;
  Subscriber client(plant);
  // Sets item 1 to disabled with 0 and to reporting with 2.
  const auto mode = [&](std::uint32_t to) {
    return client.ask(769, Encoder().u32(client.id).u32(to).numbers({1})).result;
  };
  EXPECT_EQ(mode(0), kGood);
  client.publish();
  client.flows({2, 3});
  EXPECT_EQ(client.published(), (Published{1, {}}));
  EXPECT_EQ(mode(2), kGood);
  client.publish();
  client.flows({3, 3, 4});
  // The 3 is what the item finds when it is switched on again; the 2 from its silence is lost. The
  // 4 is sampled after this message has left.
  EXPECT_EQ(client.published(), (Published{1, {{3, kGood}}}));
  // The same id twice in one request: the second finds it gone. The waiting 4 goes with the item,
  // as the keep-alive at the end shows.
  EXPECT_EQ(client.ask(781, Encoder().u32(client.id).numbers({1, 1})).body,
            Encoder().numbers({kGood, kBadMonitoredItemIdInvalid}).count(0).bytes());
  client.publish();
  plant.run(300);
  EXPECT_EQ(client.published(), (Published{2, {}}));
}

TEST(OpcUaSubscription, AClientThatDoesNotReadHoldsUpNobodyAndMissesOnlyWhatIsOld) {
  Plant plant;
  Subscriber slow(plant, 1, true, {}, 4000), quick(plant);
  // More requests than there are rounds below, so what holds the slow client's messages back is
  // its unread output.
  for (int i = 0; i < 30; ++i) slow.publish();
  for (int value = 1; value <= 25; ++value) {
    quick.publish();
    quick.flows({static_cast<float>(value), static_cast<float>(value)});
    EXPECT_EQ(quick.published(), (Published{static_cast<std::uint32_t>(value), {{value, kGood}}}));
  }
  // Its output must stop growing after a while, however many requests are in hand.
  EXPECT_LT(slow.connection->channel.output.size(), 2 * most::kWaitingOutput);
  // Reads all that was waiting. With the output empty, the next tick can send again.
  while (slow.published()) {
  }
  plant.run(50);
  // Every queue holds one value, so the older ones were replaced and each item reports the last,
  // 25.
  EXPECT_EQ(slow.published().value_or(Published{}).values,
            std::vector(4000, std::pair<double, Status>{25, kGood}));
}
