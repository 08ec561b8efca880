// A publisher before a channel that keeps what it gets. Bytes are worked out from the standard.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/time/xtime.h"
#include "stacks/opcua/pubsub/publisher.h"

namespace ua::pubsub {
namespace {

using testing::ElementsAre;

// The bytes are taken as unsigned, since a negative char would give a negative index after the
// shift.
std::string Hex(std::string_view bytes) {
  std::string text;
  for (const unsigned char byte : bytes)
    text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
  return text;
}

std::string Packed(std::string text) {
  std::erase(text, ' ');
  return text;
}

const uadp::Structure kState{"S", {1, 43}, {1, 1}, {{"V", Type::kByte}}};
// Has the same single byte field as kState and differs in its ids, so a write of it can be refused
// for its type alone.
const uadp::Structure kOther{"O", {1, 53}, {1, 2}, {{"V", Type::kByte}}};

// The fixture is the publisher's channel itself: turn() calls back into session() and send(). The
// tests steer it through connection, room and refusal, and read what arrived from types, finished
// and messages.
class PubSub : public testing::Test, public Channel {
 protected:
  PubSub() {
    // The clock stays here while the tests move now, so every frame carries the same time stamp
    // and version 16, which shows as 10000000 in the bytes.
    SetTestClock(946684800 + 16);  // 16 s into 2000, which is the first version
    publisher.addDataType(kState);
  }
  ~PubSub() override { SetTestClock(-1); }

  // No value means that there is no connection. Another number means a new one, even without a gap
  // between them.
  std::optional<unsigned> session() override { return connection; }
  Status send(const Connection& told, const BrokerTransport&, std::string_view message) override {
    // room counts the messages still taken. A refused one leaves no trace here, so the publisher
    // has to keep it.
    if (room == 0) return refusal;
    --room;
    types.push_back(told.dataSetMessageType);
    finished.push_back(told.chunkFinishFlag);
    messages.emplace_back(message);
    return kGood;
  }

  // Makes one variable for each name, holding the byte 5, and one writer for them all. Group 1000
  // and writer 1001 are the E803 and E903 in the expected bytes. With turns 100 ms apart, a key
  // frame is due every 30 turns and a meta frame every 60.
  Writer& start(Content content, std::initializer_list<const char*> names,
                double metaCycle = 6000) {
    DataSet& set = publisher.addDataSet("D", content);
    for (const char* name : names) {
      publisher.nodes().add(
          NodeClass::kVariable,
          {{1, name}, id::kObjectsFolder, id::kOrganizes, {1, name}, id::kBaseDataVariableType},
          {.value = Variant::Of(ExtensionObject{kState.encoding, "\x05"}), .dataType = kState.id});
      publisher.addField(set, {1, name}, name, {{{1, "U"}, Variant::String("V")}});
    }
    return publisher.addWriter(publisher.addWriterGroup({1000, 100, {"q"}}), set,
                               {.id = 1001, .keyCycle = 3000, .metaCycle = metaCycle});
  }
  void write(const char* name, std::string body) {
    ASSERT_EQ(publisher.writeValue({1, name}, kState, std::move(body)), kGood);
  }
  // The types of the messages that so many cycles bring.
  std::vector<int> run(int cycles = 1) {
    // now goes on from one call to the next, so cycles add up over a test. The types are handed
    // over and emptied, but messages and finished keep growing.
    for (int i = 0; i < cycles; ++i, now += 100) publisher.turn(now);
    return std::exchange(types, {});
  }

  // Built before the fields below it, so its constructor must not call the channel yet.
  Publisher publisher{{"P"}, *this};
  std::optional<unsigned> connection = 0;
  int room = 1000;
  Status refusal = kBadResourceUnavailable;
  double now = 0;
  std::vector<int> types;
  std::vector<bool> finished;
  std::vector<std::string> messages;
};

TEST_F(PubSub, AMetaFrameDescribesTheFieldsAndTheirStructures) {
  start(Content::kTimeSeries, {"a"});
  run();
  // 01012B00 is the id of kState: the four-byte form, namespace 1, and 43 as 2B00. The field
  // before it has type 0x16, an extension object.
  EXPECT_EQ(Hex(messages.at(0)),
            Packed("91 84 08 01000000 50  02 0000 E903  00000000"
                   " 01000000 01012B00 0100 01000000 53 01010100 0016 00000000"
                   "  01000000 01000000 56 00 0003 FFFFFFFF FFFFFFFF 00000000 00"
                   " 00000000 00000000 01000000 44 00"
                   " 01000000 01000000 61 00 0000 16 01012B00 FFFFFFFF FFFFFFFF 00000000"
                   "  01000000 E903 0000 0000000000000000 01000000 0100 01000000 55 0C 01000000 56"
                   " 00000000000000000000000000000000 10000000 10000000 00000000"));
}

TEST_F(PubSub, AKeyFrameHasEveryFieldAndADeltaFrameThoseThatChanged) {
  start(Content::kTimeSeries, {"a", "b"});
  EXPECT_THAT(run(), ElementsAre(8, 0));
  write("b", "\x07");
  // The refused write must not mark the field as changed: the delta frame below has b alone.
  EXPECT_EQ(publisher.writeValue({1, "a"}, kOther, "\x09"), kBadTypeMismatch);
  EXPECT_THAT(run(), ElementsAre(1));
  const std::string head = "F1 04 01000000 50 01 E803 01 E903";
  const std::string stamp = "00A8F62EEB53BF01 10000000 10000000";
  EXPECT_EQ(Hex(messages.at(1)), Packed(head + "EB 10 0000" + stamp + "05 05"));
  // One field follows, the one at index 1, with its new value 7. The key frame above has both
  // fields and no indices.
  EXPECT_EQ(Hex(messages.at(2)), Packed(head + "EB 11 0100" + stamp + "0100 0100 07"));
}

TEST_F(PubSub, KeyAndMetaFramesComeByTheirCyclesAndOnEveryConnection) {
  start(Content::kEvents, {"a"});
  // These turns run from 0 to 2900 ms, so only the first brings anything. The next 31 run from
  // 3000 to 6000 and bring a key frame at the start and both kinds at the end.
  EXPECT_THAT(run(30), ElementsAre(9, 4));
  EXPECT_THAT(run(31), ElementsAre(4, 9, 4));
  for (char value = 10; value < 20; ++value) {
    write("a", {value});
    // Nine changes leave as delta frames. The tenth, at 7000 ms, leaves as a key frame, although
    // by the cycle the next is due only at 9000.
    EXPECT_THAT(run(), ElementsAre(value < 19 ? 5 : 4));
  }
  connection.reset();
  EXPECT_THAT(run(100), ElementsAre());
  connection = 1;
  EXPECT_THAT(run(), ElementsAre(9, 4));
  connection = 2;
  EXPECT_THAT(run(), ElementsAre(9, 4));
}

// A cloud that starts behind its broker has missed the first one.
TEST_F(PubSub, BehindAConnectionMetaFramesComeSoonAndEverMoreSeldom) {
  start(Content::kTimeSeries, {"a"}, 900'000);
  // A key frame every 3 s makes more than 900 in the 2800 s of each connection, so the usual room
  // of 1000 would not last for both.
  room = 10'000;
  for (connection = 1; connection < 3; ++*connection) {
    std::vector<int> seconds;
    for (int i = 0; i < 28'000; ++i)
      if (std::ranges::count(run(), 8) > 0) seconds.push_back(i / 10);
    // The gaps double from 30 s to 480 s and then stay at the meta cycle of 900 s, as 960 would
    // exceed it. A new connection begins again at 30 s.
    EXPECT_THAT(seconds, ElementsAre(0, 30, 90, 210, 450, 930, 1830, 2730));
  }
}

TEST_F(PubSub, AFileLeavesOnceInChunksAsTheChannelHasRoom) {
  start(Content::kFiles, {"a"});
  // With the header this makes 65537 bytes, two more than the 65535 that the first chunk takes, so
  // the second has just "yz".
  write("a", std::string(65535 - 20, 'x') + "yz");  // behind a header of 20 bytes
  room = 2;
  // The meta frame and the first chunk use up the room. The second chunk waits, and later goes out
  // alone: the first isn't repeated, nor is the file when the key cycle has passed.
  EXPECT_THAT(run(5), ElementsAre(10, 6));
  room = 100;
  EXPECT_THAT(run(50), ElementsAre(6));
  EXPECT_THAT(finished, ElementsAre(true, false, true));
  const std::string head = "F1 84 01 01000000 50 01 E803 E903 0000";
  EXPECT_THAT(Hex(messages.at(1)),
              testing::StartsWith(Packed(head + "00000000 01000100 FFFF0000 EB 10")));
  // Offset 65535, total size 65537, length 2, and the two bytes.
  EXPECT_EQ(Hex(messages.at(2)), Packed(head + "FFFF0000 01000100 02000000 79 7A"));
}

TEST_F(PubSub, NoEventOverwritesOneThatHasNotLeft) {
  for (const Status status : {kBadResourceUnavailable, kBadConnectionRejected}) {
    const char* name = status == kBadConnectionRejected ? "a" : "b";
    // Shared because the callback stays with the publisher after this pass of the loop has ended.
    auto next = std::make_shared<char>('1');
    publisher.addValueUpdateCallbackForEvent(
        [=, this](std::uint16_t count) {
          EXPECT_GE(count, 2);
          if (*next <= '3') write(name, {(*next)++});
        },
        start(Content::kEvents, {name}), 100);
    messages.clear();
    refusal = status;
    // The room runs out while events are still being written, so some are refused and have to wait
    // for the later turns.
    room = 2;
    run(4);
    room = 100;
    run(4);
    std::string seen;
    // Data frames begin with F1 and meta frames with 91. The last byte of a data frame is the
    // event's value, so seen shows order, losses and repeats at once.
    for (const std::string& message : messages)
      if (message[0] == '\xF1') seen += message.back();
    EXPECT_EQ(seen, "123");
  }
}

}  // namespace
}  // namespace ua::pubsub
