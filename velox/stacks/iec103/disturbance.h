// The master's side of the transfer of disturbance data (ASDUs 23 to 31). The relay leads; the
// machine answers it and collects one record at a time.
//
//     iec103::Transfer transfer{rules};
//     queue(transfer.select({address, list.fun(), list.inf()}, iec103::RecordList(list)[0], now));
//
//     const iec103::Transfer::Step step = transfer.take(asdu, now);   // ASDUs 26 to 31
//     if (!step.answer.empty()) queue(step.answer);
//     if (step.end == iec103::Transfer::kComplete) save(transfer.release());
//
//     if (transfer.expired(now)) ...                                  // on every tick
#pragma once

#include <cstdint>

#include "stacks/iec103/asdu.h"

namespace iec103 {

// Types of order (TOO).
enum Order : BYTE {
  kSelectFault = 1,
  kRequestRecord = 2,
  kAbortRecord = 3,
  kRequestChannel = 8,
  kAbortChannel = 9,
  kRequestTags = 16,
  kAbortTags = 17,
  kRequestList = 24,
  // Each of these three ends is followed by: aborted by the master, aborted by the relay.
  kRecordEnd = 32,
  kChannelEnd = 35,
  kTagsEnd = 38,
  kRecordGood = 64,
  kRecordBad = 65,
  kChannelGood = 66,
  kChannelBad = 67,
  kTagsGood = 68,
  kTagsBad = 69,
};

// Whom orders go to.
struct Recorder {
  BYTE address = 0;
  BYTE fun = 0;
  BYTE inf = 0;
};
// ASDU 24, or 25 for the orders that acknowledge.
Octets RecordOrder(const Recorder& to, BYTE too, BYTE tov, WORD fan, BYTE acc = 0);

struct ListedRecord {
  WORD fan = 0;
  BYTE sof = 0;
  DAY_TIME time{};
};
// The first `most` entries of an ASDU 23 that are all there; the caller reads the VSQ its way.
std::vector<ListedRecord> RecordList(const Asdu& list, std::size_t most = 255);

struct Disturbance {
  struct Channel {
    bool announced = false;  // a relay may send fewer channels than it has counted
    BYTE acc = 0;
    float rpv = 0;  // rated primary and secondary value
    float rsv = 0;
    float rfa = 1;                      // a sample divided by this is the secondary value; may be 0
    std::vector<std::int16_t> samples;  // always `noe`
  };
  struct Tag {
    BYTE fun = 0;
    BYTE inf = 0;
    std::vector<bool> states;  // always `noe`
  };

  BYTE address = 0;
  WORD fan = 0;
  WORD noe = 0;       // samples of each channel
  WORD interval = 0;  // microseconds; may be 0
  DAY_TIME first{};   // of the first sample
  DAY_TIME trigger{};
  std::vector<Channel> channels;
  std::vector<Tag> tags;
};

struct TransferRules {
  bool wideCount = false;      // the number of samples in an ASDU 30 takes two octets
  bool tagPositions = false;   // each tag may bring its own position, and is then asked for anew
  bool abortsOthers = false;   // another record than the selected one is aborted, not ignored
  bool repeatsReplace = true;  // a tag or channel that comes again takes no new place
  bool talks = false;          // tells the console about tags and losses
  double silence = 60;         // seconds after which a transfer is given up
};

class Transfer {
 public:
  // A record beyond these is aborted, or loses the tags that don't fit.
  static constexpr std::size_t kMostSamples = 1 << 21;  // of all channels
  static constexpr std::size_t kMostStates = 1 << 23;   // of all tags
  static constexpr std::size_t kMostTags = 1999;
  static constexpr std::size_t kMostChanges = 1 << 18;

  enum End { kNotYet, kComplete, kAbortedByMaster, kFailed };
  struct Step {
    Octets answer;
    End end = kNotYet;
  };

  explicit Transfer(const TransferRules& rules = {}) : rules_(rules) {}

  // The order that selects a record; what was under way is forgotten. Of the entry's time the
  // date matters. Times are seconds on any one clock.
  Octets select(const Recorder& recorder, const ListedRecord& entry, double now);
  // ASDUs of other relays and of other records do nothing to the selected one.
  Step take(const Asdu& asdu, double now);
  // True once when the relay has fallen silent in a transfer, which is then given up.
  bool expired(double now);
  void reset();

  bool selected() const { return phase_ != kIdle; }
  bool running() const { return phase_ == kRunning; }  // the relay has accepted the selection
  WORD fan() const { return entry_.fan; }
  const Recorder& recorder() const { return recorder_; }
  Disturbance release() { return std::move(record_); }  // after kComplete

 private:
  enum Phase { kIdle, kSelected, kRunning };
  struct TagState {
    BYTE fun;
    BYTE inf;
    bool first;
    bool now;
  };
  struct Change {
    WORD row;
    WORD tag;
    bool on;
  };

  Step recordReady(const Asdu& asdu);
  Step tagsReady(const Asdu& asdu);
  Step tags(const Asdu& asdu);
  Step channelReady(const Asdu& asdu);
  Step samples(const Asdu& asdu);
  Step ended(const Asdu& asdu);
  bool addTag(BYTE fun, BYTE inf, bool on);
  void changeTag(WORD row, BYTE fun, BYTE inf, bool on);
  void showTags() const;
  void spreadTags();
  Disturbance::Channel* channel(BYTE acc);
  Octets reply(const Asdu& asdu, BYTE too, BYTE tov, BYTE acc = 0) const;
  Octets refusal(const Asdu& asdu, bool ours) const;
  Step giveUp(Octets answer, End end = kFailed);
  void say(const char* text) const;

  TransferRules rules_;
  Phase phase_ = kIdle;
  Recorder recorder_;
  ListedRecord entry_;
  double heard_ = 0;
  Disturbance record_;
  std::vector<TagState> tags_;
  std::vector<Change> changes_;  // by row
  bool tagsAsked_ = false;
  bool ownPositions_ = false;
  bool hasRows_ = false;  // a channel or a change has come
  bool whole_ = false;    // nothing is lost of the tags or of the channel being read
};

}  // namespace iec103
