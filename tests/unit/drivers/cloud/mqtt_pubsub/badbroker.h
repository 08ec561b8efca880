// A port with documents that exist only once, and a broker that has a bad day: hours of it in a
// moment. The broker and the client are played, by dice that always fall alike. Four topics with
// four devices each share the port, and its ring of packets.
//
//     const Figures figures = Line(kDays[3], 1).play();
#pragma once

#include <array>
#include <cmath>
#include <cstdio>
#include <deque>
#include <random>
#include <vector>

#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/port.h"
#include "mqtt/pool.h"

namespace badbroker {

// One script for a Line: which trouble, whose documents it hits and for how long. A duration is
// drawn between shortest and longest in tenths of a second.
struct Day {
  const char* name;
  enum Trouble {
    kNone,
    kEnds,     // the connection, for a document
    kIgnores,  // never confirms it
    kRefuses,  // with a reason
    kAccuses,  // and ends the connection a second later
    kBlocks,   // reads nothing
    kIsAway,
    kRestarts,
  } trouble = kNone;
  // make() uses these values as indexes into its isMeant table, so both must keep the same order.
  enum Whom { kAll, kTopic, kTwoTopics, kDevice, kAllButOne, kTwentieth, kFew, kOnce } whom = kAll;
  double shortest = 0, longest = 0;  // 0: it never ends
  // Used in two ways: with kNone it delays the confirmation, with kEnds the hang-up after the
  // document was read.
  double late = 0;  // the platform behind the broker confirms, or the broker ends the connection
  int mostASecond = 0;  // documents that the broker takes; 0: as many as come
  bool tells = false;   // it refuses the others, else it throws them away without a word
};
inline constexpr double kNight = 9 * 3600;
// A row's position seeds its dice, 1000 * index + number, so kDays[3] with number 1 starts from
// 3001. A row put in the middle changes the course of those behind it; one added at the end
// doesn't.
inline constexpr Day kDays[] = {
    {"all is well"},
    {"the broker restarts", Day::kRestarts, Day::kAll, 1, 60},
    {"the network is away, 10 minutes", Day::kIsAway, Day::kAll, 600, 600},
    {"the network is away, a night", Day::kIsAway, Day::kAll, kNight, kNight},
    {"a topic ends the connection", Day::kEnds, Day::kTopic},
    {"a topic is never confirmed", Day::kIgnores, Day::kTopic},
    {"a topic is refused", Day::kRefuses, Day::kTopic},
    {"two topics end the connection", Day::kEnds, Day::kTwoTopics},
    {"two topics are never confirmed", Day::kIgnores, Day::kTwoTopics},
    {"two topics are refused", Day::kRefuses, Day::kTwoTopics},
    {"moment: it hangs up", Day::kEnds, Day::kAll, 10, 300},
    {"moment: it refuses all", Day::kRefuses, Day::kAll, 10, 300},
    {"moment: it confirms nothing", Day::kIgnores, Day::kAll, 10, 300},
    {"moment: it reads nothing", Day::kBlocks, Day::kAll, 10, 300},
    {"night: it hangs up", Day::kEnds, Day::kAll, kNight, kNight},
    {"night: it refuses all", Day::kRefuses, Day::kAll, kNight, kNight},
    {"night: it confirms nothing", Day::kIgnores, Day::kAll, kNight, kNight},
    {"night: it reads nothing", Day::kBlocks, Day::kAll, kNight, kNight},
    {"a device of a topic is refused", Day::kRefuses, Day::kDevice},
    {"all but one of a topic are", Day::kRefuses, Day::kAllButOne},
    {"one of twenty is too large", Day::kEnds, Day::kTwentieth},
    {"one of twenty is refused", Day::kRefuses, Day::kTwentieth},
    {"platform 10 s late", Day::kNone, Day::kAll, 0, 0, 10},
    {"platform 25 s late", Day::kNone, Day::kAll, 0, 0, 25},
    {"platform 35 s late", Day::kNone, Day::kAll, 0, 0, 35},
    {"moment: a topic is refused", Day::kRefuses, Day::kTopic, 10, 300},
    {"night: a topic is refused", Day::kRefuses, Day::kTopic, kNight, kNight},
    {"night: a topic ends the connection", Day::kEnds, Day::kTopic, kNight, kNight},
    {"night: a topic isn't confirmed", Day::kIgnores, Day::kTopic, kNight, kNight},
    {"a device is never confirmed", Day::kIgnores, Day::kDevice},
    {"one of twenty is never confirmed", Day::kIgnores, Day::kTwentieth},
    {"the network is away for a moment", Day::kIsAway, Day::kAll, 15, 180},
    {"a topic is refused, then it ends", Day::kAccuses, Day::kTopic},
    {"a device is refused, then it ends", Day::kAccuses, Day::kDevice},
    {"one in 20 is refused, then it ends", Day::kAccuses, Day::kTwentieth},
    {"a few end it 8 s later", Day::kEnds, Day::kFew, 0, 0, 8},
    {"one is too large, then silence", Day::kEnds, Day::kOnce},
    {"one is refused, then silence", Day::kRefuses, Day::kOnce},
    {"the line drops a few times", Day::kEnds, Day::kAll, 1, 10},
    {"1 minute away, then 5 a second", Day::kIsAway, Day::kAll, 60, 60, 0, 5},
    {"1 minute away, then 10 a second", Day::kIsAway, Day::kAll, 60, 60, 0, 10},
    {"1 minute away, then 20 a second", Day::kIsAway, Day::kAll, 60, 60, 0, 20},
    {"10 minutes away, then 5 a second", Day::kIsAway, Day::kAll, 600, 600, 0, 5},
    {"10 minutes away, then 10 a second", Day::kIsAway, Day::kAll, 600, 600, 0, 10},
    {"10 minutes away, then 20 a second", Day::kIsAway, Day::kAll, 600, 600, 0, 20},
    {"1 minute, 5 a second, refuses", Day::kIsAway, Day::kAll, 60, 60, 0, 5, true},
    {"1 minute, 10 a second, refuses", Day::kIsAway, Day::kAll, 60, 60, 0, 10, true},
    {"1 minute, 20 a second, refuses", Day::kIsAway, Day::kAll, 60, 60, 0, 20, true},
    {"10 minutes, 5 a second, refuses", Day::kIsAway, Day::kAll, 600, 600, 0, 5, true},
    {"10 minutes, 10 a second, refuses", Day::kIsAway, Day::kAll, 600, 600, 0, 10, true},
    {"10 minutes, 20 a second, refuses", Day::kIsAway, Day::kAll, 600, 600, 0, 20, true},
};
constexpr int kTopics = 4, kDevices = 4;

struct Figures {
  long documents = 0, lost = 0, twice = 0;  // of what the broker allows
  double latest = 0;
  // Somebody who keeps a device's last word has an older one than he has heard: how often, for how
  // long at most.
  long stale = 0;
  double stalest = 0;
  // others counts documents when they are made, inVain copies when they are read. A document that
  // is barred for good and offered five times adds one to the first and five to the second.
  long others = 0, inVain = 0;  // copies that the broker doesn't take
  long ends = 0;                // connections

  // Counts add up, but the two times keep the worst: 5 s and 9 s make 9 s.
  void add(const Figures& other) {
    documents += other.documents, lost += other.lost, twice += other.twice;
    latest = std::max(latest, other.latest), stalest = std::max(stalest, other.stalest);
    stale += other.stale;
    others += other.others, inVain += other.inVain, ends += other.ends;
  }
};

class Line : MqttStandIn {
 public:
  // For as long as that, and as long before and behind a trouble that ends; in seconds.
  Line(const Day& day, int number, double lasts = 2 * 3600, double pause = 600, bool talks = false)
      : day_(day),
        lasts_(lasts),
        pauses_(pause),
        talks_(talks),
        dice_(static_cast<unsigned>(1000 * (&day - kDays) + number)) {
    SetTestClock(1e6);  // so that it goes the same way alone
    SetMqttStandIn(this);
    mqt_opts opts;
    mqtt_create_client(0, &opts);
    const int scale = day.longest > 3600 ? 240 : 1;  // at night one a minute, together
    // The order of the throws is part of the result: an additional one here shifts those that
    // follow, in make() too.
    for (double& every : every_) every = scale * std::array{1, 2, 4, 10, 30, 60}[dice(6)];
    // Topic 0 then makes documents at 0, 3000 and 6000 s, of which just the one at 3000 s falls
    // into the span that make() tests for kOnce.
    if (day.whom == Day::kOnce) every_[0] = 3000;
    keepAlive_ = std::array{10, 30, 60}[dice(3)];
    latency_ = std::array{0.1, 0.2, 0.5}[dice(3)];
    // For 1 to 60 s this throws a die with 591 sides, 0 to 590, which gives 1.0 to 60.0 s. With
    // equal limits the die has one side and adds nothing.
    const double trouble =
        day.shortest + dice(1 + static_cast<int>(10 * (day.longest - day.shortest))) / 10.0;
    begins_ = day.longest > 0 ? pause + dice(600) / 10.0 : 0;
    ends_ = day.longest > 0 ? begins_ + trouble : 1e9;
  }
  ~Line() override { SetMqttStandIn(nullptr); }

  // In a tick the documents are made first, then the broker acts, then the outbox sees the new
  // receipts and connection, and last it is filled up. Documents stop at last; the run goes on for
  // the pause, and while some are missing for up to two hours after last.
  Figures play() {
    pubsub::Port port;
    const double last = day_.longest > 0 ? ends_ + pauses_ : lasts_;
    std::array<double, kTopics> next{};
    for (int tick = 0; now_ < last + pauses_ || (missing_ > 0 && now_ < last + kAfterwards);) {
      for (int topic = 0; topic < kTopics; ++topic)
        for (; next[topic] <= now_ && next[topic] < last; next[topic] += every_[topic]) make(topic);
      playBroker();
      port.connected = get_client_connect_status(0) == 1;
      port.outbox.tick(port, TimeEx2());
      // The payload is the document's index, which publish() reads back. When the outbox takes no
      // more, waiting_ stays, and the same document is tried in the next tick.
      while (waiting_ < documents_.size() && port.outbox.takes(port) &&
             port.outbox.send(port, std::to_string(documents_[waiting_].topic),
                              std::to_string(waiting_)))
        ++waiting_;
      // Multiplied instead of summed up, so that rounding errors of 0.1 don't pile up over hours.
      now_ = ++tick * kTick;
      AdvanceTestClock(kTick);
    }
    // A device that is still stale when the run ends counts with the time up to now.
    for (const Heard& device : heardOf_)
      if (device.isStale()) endStale(device);
    figures_.lost = missing_;
    return figures_;
  }

 private:
  static constexpr double kTick = 0.1, kAfterwards = 2 * 3600;
  // allowed is false for a document whose trouble never ends; it then counts among the others and
  // can't be lost.
  struct Document {
    int topic, device;
    bool hasTrouble;  // while the day has it
    bool allowed;     // then or later
    double made;
    bool there = false;
  };
  // One sending of a document, which may have several. confirmed means that the broker has taken
  // it; the receipt tells the sender so later, after the latency.
  struct Copy {
    std::size_t document;
    double left;
    std::shared_ptr<std::atomic<MqttDelivery>> receipt;
    bool read = false, confirmed = false;
  };

  // Of a device, by the platform.
  struct Heard {
    // Indexes into documents_, where a greater one was made later. Both start at 0, so a device
    // that hasn't been heard isn't stale.
    std::size_t newest = 0, last = 0;
    double staleSince = 0;

    bool isStale() const { return last < newest; }
  };

  // The standard fixes the sequence of mt19937 but not the results of its distributions, so the
  // remainder gives the same throws with any library.
  int dice(int sides) { return static_cast<int>(dice_() % static_cast<unsigned>(sides)); }
  bool hasTrouble(Day::Trouble trouble) const {
    return day_.trouble == trouble && now_ >= begins_ && now_ < ends_;
  }
  bool isSilent() const { return hasTrouble(Day::kBlocks) || hasTrouble(Day::kIsAway); }
  void say(const char* what, std::size_t document) const {
    if (talks_)
      std::printf("%8.1f  %s %zu on topic %d\n", now_, what, document, documents_[document].topic);
  }

  void make(int topic) {
    const int device = dice(kDevices);
    // In the order of Day::Whom. The die for one in twenty is thrown for each document, whatever
    // the day, and kFew hits the documents 100, 300, 500 and so on.
    const bool isMeant[] = {true,
                            topic == 0,
                            topic < 2,
                            topic == 0 && device == 0,
                            topic == 0 && device != 0,
                            dice(20) == 0,
                            documents_.size() % 200 == 100,
                            topic == 0 && now_ > 2000 && now_ < 4000};
    const bool hasTrouble = isMeant[day_.whom] && day_.trouble != Day::kNone;
    // Whoever has a trouble that ends is allowed, since the broker will take the document
    // afterwards.
    documents_.push_back({topic, device, hasTrouble, !hasTrouble || day_.longest > 0, now_});
    (documents_.back().allowed ? figures_.documents : figures_.others) += 1;
    missing_ += documents_.back().allowed;
  }

  void playBroker() {
    if (!connected_) {
      if (now_ < callAt_) return;
      connected_ = !hasTrouble(Day::kIsAway) && !hasTrouble(Day::kRestarts);
      // Failed calls double the wait up to a minute: 1, 2, 4, 8, 16, 32, 60 s. A success sets it
      // back to 1.
      pause_ = connected_ ? 1 : std::min(2 * pause_, 60.0);
      callAt_ = now_ + pause_;
      heard_ = now_;
      // Questions belong to a connection; old times left here would let watch() give up copies too
      // early.
      asked_ = settled_ = 0;
      watchAt_ = now_ + keepAlive_ / 2;
      return;
    }
    if (hasTrouble(Day::kRestarts) || now_ >= hangUpAt_) return hangUp();
    // In silence nothing is read or confirmed, and the connection ends once more than two
    // keep-alive times have passed since the last sign.
    if (isSilent()) {
      if (now_ - heard_ > 2 * keepAlive_) hangUp();
      return;
    }
    heard_ = now_;
    for (std::size_t i = 0; i < underWay_.size(); ++i) {
      Copy& copy = underWay_[i];
      // A copy that left at 100.0 with a latency of 0.2 is read at 100.1 and confirmed at 100.2.
      // hangUp() empties underWay_, so copy is gone then and the loop must be left.
      if (!copy.read && now_ >= copy.left + latency_ / 2 && !reads(copy)) return hangUp();
      if (copy.confirmed &&
          now_ >= copy.left + latency_ + (day_.trouble == Day::kNone ? day_.late : 0))
        *copy.receipt = MqttDelivery::kDelivered;
    }
    // Before the clearing, so that copies given up here leave underWay_ in the same tick.
    if (now_ >= watchAt_) watch();
    std::erase_if(underWay_,
                  [](const Copy& copy) { return *copy.receipt != MqttDelivery::kPending; });
  }

  bool isTooFast() {
    // Counts anew in each whole second of now_. With 5 a second the sixth document within 12.0 to
    // 12.9 is too fast.
    if (std::exchange(second_, std::floor(now_)) != std::floor(now_)) taken_ = 0;
    return day_.mostASecond > 0 && ++taken_ > day_.mostASecond;
  }

  // False: the broker ends the connection for it.
  bool reads(Copy& copy) {
    Document& document = documents_[copy.document];
    copy.read = true;
    // The document remembers that it is meant, but the trouble counts only while it lasts, so a
    // copy sent after ends_ is taken.
    const bool takes =
        !document.hasTrouble || !(hasTrouble(Day::kEnds) || hasTrouble(Day::kIgnores) ||
                                  hasTrouble(Day::kRefuses) || hasTrouble(Day::kAccuses));
    if (takes && !isTooFast()) {
      say(document.there ? "takes again" : "takes", copy.document);
      figures_.twice += document.there && document.allowed;
      if (!document.there && document.allowed) {
        --missing_;
        // From the making to the first taking, the wait before the outbox included.
        figures_.latest = std::max(figures_.latest, now_ - document.made);
      }
      document.there = copy.confirmed = true;
      hear(copy.document);
      return true;
    }
    ++figures_.inVain;
    say("doesn't take", copy.document);
    // Without this word the receipt stays pending until watch() gives the copy up or the
    // connection ends.
    if (day_.trouble == Day::kRefuses || day_.trouble == Day::kAccuses || day_.tells)
      *copy.receipt = MqttDelivery::kFailed;
    // The earlier appointment holds: refusals at 50.0 and 50.4 end the connection at 51.0.
    if (day_.trouble == Day::kAccuses) hangUpAt_ = std::min(hangUpAt_, now_ + 1);
    if (day_.trouble == Day::kEnds) hangUpAt_ = std::min(hangUpAt_, now_ + day_.late);
    return day_.trouble != Day::kEnds || day_.late > 0;
  }

  void hear(std::size_t document) {
    Heard& device = heardOf_[documents_[document].topic * kDevices + documents_[document].device];
    // A stale spell counts once, from its first old document to one at least as new as the newest.
    // Hearing 4, 9, 6, 7, 9 makes one spell, from the 6 to the second 9.
    const bool wasStale = device.isStale();
    device.last = document;
    device.newest = std::max(device.newest, document);
    if (wasStale && !device.isStale()) endStale(device);
    if (wasStale || !device.isStale()) return;
    ++figures_.stale;
    device.staleSince = now_;
  }
  void endStale(const Heard& device) {
    figures_.stalest = std::max(figures_.stalest, now_ - device.staleSince);
  }

  // As the client does: what was with the broker before two questions that it has answered, and for
  // 20 s at least, has been thrown away.
  void watch() {
    watchAt_ = now_ + keepAlive_ / 2;
    if (underWay_.empty() && asked_ == 0) return;
    // With a keep-alive of 60 s a copy from 100 and questions at 110, 140 and 170 fails at 170.
    // With 10 s there are questions every 5 s, and the 20 s decide.
    const double before = std::min(std::exchange(settled_, asked_), now_ - 20);
    for (const Copy& copy : underWay_)
      if (copy.left < before) *copy.receipt = MqttDelivery::kFailed;
    asked_ = now_;
  }

  void hangUp() {
    if (talks_) std::printf("%8.1f  the connection ends\n", now_);
    for (const Copy& copy : std::exchange(underWay_, {}))
      if (*copy.receipt == MqttDelivery::kPending) *copy.receipt = MqttDelivery::kFailed;
    connected_ = false;
    hangUpAt_ = 1e9;
    callAt_ = now_ + pause_;
    ++figures_.ends;
  }

  void created(int, const mqt_opts&) override {}
  bool connected(int) override { return connected_; }
  int publish(int, const std::string&, std::string_view payload) override {
    if (!connected_) return MqttClient::kDisconnected;
    const std::size_t document = std::stoul(std::string(payload));
    underWay_.push_back(
        {document, now_, std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending)});
    say("               leaves:", document);
    return 0;
  }
  // Valid right after a successful publish(), whose copy is the last one.
  MqttReceipt receipt() override { return underWay_.back().receipt; }
  void subscribe(int, const std::string&) override {}
  std::optional<MqttMessage> take(int) override { return std::nullopt; }

  const Day& day_;
  const double lasts_, pauses_;
  const bool talks_;
  std::mt19937 dice_;
  std::array<double, kTopics> every_{};  // seconds between two documents
  double keepAlive_, latency_, begins_, ends_;
  // Stays whole during the run, since copies, payloads and devices name documents by index.
  std::vector<Document> documents_;
  std::size_t waiting_ = 0;  // the first in the ring
  std::deque<Copy> underWay_;
  bool connected_ = false;
  std::array<Heard, kTopics * kDevices> heardOf_;
  // 1e9 stands for no hang-up planned, and callAt_ at 0 lets the first tick connect.
  double now_ = 0, callAt_ = 0, pause_ = 1, heard_ = 0, hangUpAt_ = 1e9;
  double watchAt_ = 0, asked_ = 0, settled_ = 0;
  double second_ = 0;
  int taken_ = 0;  // in it
  // Allowed documents that the broker hasn't taken yet: make() adds, the first taking subtracts.
  long missing_ = 0;
  Figures figures_;
};

}  // namespace badbroker
