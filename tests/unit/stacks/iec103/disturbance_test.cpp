/*
 * Plays a relay that hands over a disturbance record by IEC 60870-5-103 and checks the orders that
 * Transfer answers with. The order of calls is fixed: the record is selected and announced, then
 * come its tags, its channels with their samples, and the end of the record. Conversation does the
 * first part in its constructor, so each test starts where the tags or channels are due. A record
 * can be released when the step tells that it is complete.
 */
#include "stacks/iec103/disturbance.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "octets.h"
#include "stacks/iec103/times.h"

using namespace iec103;
using testing::ElementsAre;

namespace {

// Record 300 of relay 5: two channels of four samples.
struct Conversation {
  explicit Conversation(TransferRules rules = {}) : transfer(rules) {
    // Numbers have their low byte first: 2C 01 is 300.
    const Octets list = Hex("17 01 1F 05 B2 00 2C 01 01 4B 08 0F 0A 05 03 18 FF");
    EXPECT_EQ(transfer.select({5, 0xB2, 0}, RecordList(Asdu{list}).at(0), 0),
              Hex("18 81 1F 05 B2 00 01 01 2C 01 00"));
    // 02 announces two channels and 04 00 four samples for each. Later blocks are held against
    // these limits.
    EXPECT_EQ(ready("02 04 00"), kRequestRecord);
  }
  // The type of order that answers, or 0.
  int say(const std::string& type, const std::string& fields, const char* address = "05") {
    const Octets asdu = Hex(type + " 81 1F " + address + " B2 00 " + fields);
    // Selection was at time 0, and all that is said comes at time 1. The step is kept so that a
    // test can also see the whole answer and how the transfer ended.
    step = transfer.take(Asdu{asdu}, 1);
    return Asdu{step.answer}[6];
  }
  int ready(const std::string& size) {
    return say("1A", "00 01 2C 01 01 00 " + size + " E8 03 D0 07 0F 0A");
  }
  int channel(const std::string& acc) {
    // Three floats, 600, 5 and 100, of which the last is the rfa.
    return say("1B", "00 01 2C 01 " + acc + " 00 00 16 44 00 00 A0 40 00 00 C8 42");
  }
  int end(const std::string& too) { return say("1F", too + " 01 2C 01 00"); }

  Transfer transfer;
  Transfer::Step step;
};

}  // namespace

TEST(Iec103Transfer, ARecordIsCollected) {
  Conversation relay;
  EXPECT_EQ(relay.say("1C", "00 00 2C 01"), kRequestTags);
  // Two tags at sample 0, where 01 is off and 02 is on. A state holds until the next change: tag
  // 44 comes on at sample 1 and goes off at 3, so it reads off, on, on, off.
  relay.say("1D", "2C 01 02 00 00 B2 44 01 B2 54 02");
  relay.say("1D", "2C 01 01 01 00 B2 44 02");
  relay.say("1D", "2C 01 02 03 00 B2 44 01 B2 54 01");
  EXPECT_EQ(relay.end("26"), kTagsGood);
  EXPECT_EQ(relay.channel("05"), kRequestChannel);
  // Two samples from position 2, sent before those from position 0. They are placed by position
  // and not by arrival.
  relay.say("1E", "00 01 2C 01 05 02 02 00 03 00 FC FF");
  relay.say("1E", "00 01 2C 01 05 02 00 00 01 00 02 00");
  // A block from relay 6 and one of record 301 must not overwrite the first sample with 9.
  relay.say("1E", "00 01 2C 01 05 01 00 00 09 00", "06");
  relay.say("1E", "00 01 2D 01 05 01 00 00 09 00");
  EXPECT_EQ(relay.end("23"), kChannelGood);
  relay.end("20");
  EXPECT_EQ(relay.step.answer, Hex("19 81 1F 05 B2 00 40 01 2C 01 00"));
  ASSERT_EQ(relay.step.end, Transfer::kComplete);

  const Disturbance record = relay.transfer.release();
  EXPECT_EQ(SecondsOf(record.first), 1709633702);  // 2024-03-05 10:15:02
  EXPECT_EQ(record.channels.at(0).rfa, 100);
  EXPECT_THAT(record.channels.at(0).samples, ElementsAre(1, 2, 3, -4));
  EXPECT_THAT(record.tags.at(0).states, ElementsAre(false, true, true, false));
  EXPECT_THAT(record.tags.at(1).states, ElementsAre(true, true, true, false));
}

TEST(Iec103Transfer, TagsWithOwnPositionsAndWideCounts) {
  Conversation relay{{.wideCount = true, .tagPositions = true}};
  relay.say("1C", "00 00 2C 01");
  // Each entry has its own position here: tag 44 is off at sample 0 and on from sample 2.
  EXPECT_EQ(relay.say("1D", "2C 01 02 00 00 B2 44 01 02 00 B2 44 02"), kRequestTags);
  relay.channel("01");
  // The count takes two bytes here, so this is one sample, 7, at position 3. Those that never came
  // stay 0.
  relay.say("1E", "00 01 2C 01 01 01 00 03 00 07 00");
  EXPECT_EQ(relay.end("20"), kRecordGood);
  const Disturbance record = relay.transfer.release();
  EXPECT_THAT(record.tags.at(0).states, ElementsAre(false, false, true, true));
  EXPECT_THAT(record.channels.at(0).samples, ElementsAre(0, 0, 0, 7));
}

TEST(Iec103Transfer, LossesAndAbortsAreNoSuccess) {
  Conversation relay;
  relay.say("1C", "00 00 2C 01");
  EXPECT_EQ(relay.end("28"), kTagsBad);
  relay.say("1D", "2C 01 01 01 00 B2 44 02");  // a tag that never had a first state
  EXPECT_EQ(relay.end("26"), kTagsBad);
  relay.channel("01");
  // Two samples from position 3 would need a fifth, and there are only four.
  relay.say("1E", "00 01 2C 01 01 02 03 00 01 00 02 00");
  EXPECT_EQ(relay.end("23"), kChannelBad);
  EXPECT_EQ(relay.end("22"), kRecordBad);
  EXPECT_EQ(relay.step.end, Transfer::kFailed);
  // The failure lasts: even a good end from the relay doesn't turn it into a success.
  EXPECT_EQ(relay.end("20"), kRecordBad);
}

TEST(Iec103Transfer, NeedsNoTagsButHasLimits) {
  Conversation bare;
  bare.channel("01");
  EXPECT_EQ(bare.end("20"), kRecordGood);

  Conversation crowded;
  crowded.channel("01");
  crowded.channel("02");
  EXPECT_EQ(crowded.channel("03"), kAbortChannel);

  // 255 channels of 65535 samples are refused before any of them is sent.
  EXPECT_EQ(Conversation{}.ready("FF FF FF"), kAbortRecord);

  Conversation silent;
  // The relay last spoke at time 1, so 60 is 59 s later and 61 is the full minute.
  EXPECT_FALSE(silent.transfer.expired(60));
  EXPECT_TRUE(silent.transfer.expired(61));
  EXPECT_FALSE(silent.transfer.selected());
}
