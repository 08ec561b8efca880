// A master and an outstation over radio, mobile or a serial server: frames take their time, and
// the link may be silent for a while. Then it delivers all of them, in order.
#include <deque>
#include <map>
#include <sstream>
#include <utility>

#include "base/time/xtime.h"
#include "line.h"
#include "point/eventqueue.h"
#include "support/waitingport.h"

namespace {

using Fragment = std::vector<BYTE>;

constexpr BYTE kConfirm = 0, kRead = 1;
constexpr BYTE kRequestNumber = 0xFF;

// The far end is an outstation as the standard has it. An event stays until its confirmation comes,
// and a request in between has it told anew.
struct SlowLink : PortBench {
  // `number`: the last one of its own that the outstation has given to a response.
  explicit SlowLink(double way, BYTE number = kRequestNumber)
      : PortBench({{.protocol = "DNP3.0",
                    .settings = Settings(1024, {Peer()}, "1,32", 2),
                    .retry = 1,
                    .retryTime = 0.5},
                   WaitingPort()}),
        way_(way),
        counts_(number != kRequestNumber),
        number_(number) {}
  static PeerItems Peer() {
    PeerItems peer;
    peer.control = "12,1,2,3,1,100,100,0";
    peer.polls = "2,60,2,1,60,1,1";
    return peer;
  }

  void live(double seconds) {
    for (const double end = now_ + seconds; now_ < end; now_ += 0.01) {
      run(10ms);
      std::istringstream left(sent());
      for (std::string frame; std::getline(left, frame, '|');) carry(toOutstation_, FromHex(frame));
      for (const Fragment& frame : arrived(toOutstation_))
        if (!deaf) hear(frame);
      for (const Fragment& frame : arrived(toMaster_))
        frame.empty() ? line_.link(0x00) : line_.say(frame);
    }
  }
  void silence(double seconds) { silentUntil_ = now_ + seconds; }

  std::deque<Fragment> events;  // objects, which it keeps until their confirmation
  bool deaf = false;
  int reads = 0;
  int moves = 0;

 private:
  using Way = std::deque<std::pair<double, Fragment>>;

  void carry(Way& way, Fragment frame) { way.emplace_back(now_ + way_, std::move(frame)); }
  std::vector<Fragment> arrived(Way& way) const {
    std::vector<Fragment> frames;
    for (; now_ >= silentUntil_ && !way.empty() && way.front().first <= now_; way.pop_front())
      frames.push_back(std::move(way.front().second));
    return frames;
  }

  void hear(const Fragment& frame) {
    Fragment request;  // in one frame, behind its transport byte
    for (std::size_t at = 10; at < frame.size(); at += 18)
      request.insert(request.end(), frame.begin() + at,
                     frame.begin() + std::min(at + 16, frame.size() - 2));
    if (request.empty()) return carry(toMaster_, {});
    request.erase(request.begin());
    if (request[1] == kConfirm) {
      if (awaited_ != (request[0] & 0x0F)) return;
      events.erase(events.begin(), events.begin() + told_);
      awaited_ = -1;
      return;
    }
    const bool reading = request[1] == kRead;
    const bool copy = std::exchange(last_, request) == request;
    if (copy && (awaited_ >= 0 || !reading)) return carry(toMaster_, response_);
    number_ = (counts_ ? number_ + 1 : request[0]) & 0x0F;
    response_ = {static_cast<BYTE>(0xC0 | number_), 0x81, 0, 0};
    awaited_ = -1;
    reading ? read(request[3]) : obey(request);
    carry(toMaster_, response_);
  }

  void obey(const Fragment& request) {
    ++moves;
    response_.insert(response_.end(), request.begin() + 2, request.end());
  }
  void read(BYTE variation) {
    constexpr BYTE kClass1 = 2, kIndicatesClass1 = 2, kAsksForConfirmation = 0x20;
    ++reads;
    if (events.empty()) return;
    if (variation != kClass1) return void(response_[2] = kIndicatesClass1);
    for (const Fragment& event : events)
      response_.insert(response_.end(), event.begin(), event.end());
    response_[0] |= kAsksForConfirmation;
    told_ = events.size();
    awaited_ = number_;
  }

  const double way_;  // seconds
  const bool counts_;
  BYTE number_;
  Dnp3Line line_{*this, 0, 1, 1024, 0x44};
  double now_ = 0, silentUntil_ = 0;
  Way toOutstation_, toMaster_;
  Fragment last_, response_;
  std::size_t told_ = 0;
  int awaited_ = -1;  // the confirmation
};

Fragment Event(bool on, std::int64_t time) {
  Fragment event = FromHex(on ? "02 02 17 01 00 81" : "02 02 17 01 00 01");
  for (int i = 0; i < 6; ++i) event.push_back(static_cast<BYTE>(time >> 8 * i));
  return event;
}

// A breaker trips, recloses and trips, and a counter makes a step. Then how often the master above
// was told of each move.
struct Trips {
  std::map<std::int64_t, int> told;
  int made = 0;

  void happen(SlowLink& link) {
    ++made;
    for (const bool on : {true, false, true}) {
      const std::int64_t time = TimeMillisconds() + static_cast<int>(told.size());
      told[time] = 0;
      link.events.push_back(Event(on, time));
    }
    link.events.push_back(FromHex("16 04 17 01 00 01 01 00"));
  }
  void expectOnce(SlowLink& link) {
    for (SOE_DEF event{}; ProvAndDelGetSoeData(1, &event) > 0;)
      ++told[SystemTimeToMillseconds(&event.SoeTime, 0)];
    for (const auto& [time, times] : told) EXPECT_EQ(times, 1) << time;
    EXPECT_EQ(link.counter(0), made);
  }
};

}  // namespace

TEST(Dnp3SlowLink, TripsOfASilentTimeAreToldOnce) {
  for (const double way : {0.03, 0.06, 0.12})
    for (const double silence : {0.55, 0.7, 0.9}) {
      SCOPED_TRACE(std::to_string(way) + " s, silent for " + std::to_string(silence));
      SlowLink link(way);
      Trips trips;
      link.live(5);
      for (int i = 0; i < 20; ++i) {
        link.live(2 + 0.05 * i);  // at any moment of a poll
        link.silence(silence);
        link.live(0.3);
        trips.happen(link);
      }
      link.live(5);
      trips.expectOnce(link);
    }
}

// An order still waits for its answer when the link comes back.
TEST(Dnp3SlowLink, TripsAreToldOnceBehindALongSilence) {
  SlowLink link(0.12);
  link.live(5);
  link.silence(10);
  link.live(9.5);
  Order(1, true);
  link.live(10);
  Trips trips;
  for (int i = 0; i < 20; ++i) {
    link.live(2 + 0.05 * i);
    link.silence(0.7);
    link.live(0.3);
    trips.happen(link);
  }
  link.live(5);
  trips.expectOnce(link);
}

// The port waits for 1 s, repeats included.
TEST(Dnp3SlowLink, AnOutstationThatIsSlowerThanThePortWaitsIsOnlineAndObeys) {
  for (const double way : {0.6, 0.75, 1.2}) {
    SCOPED_TRACE(way);
    SlowLink link(way);
    Trips trips;
    link.live(15);
    for (int i = 0; i < 10; ++i) {
      trips.happen(link);
      Order(1, i % 2 == 0);
      for (int step = 0; step < 100; ++step) {
        link.live(0.1);
        EXPECT_EQ(link.digital(31), 1);
      }
      EXPECT_EQ(Told(), "1+");
      EXPECT_EQ(link.moves, i + 1);
    }
    trips.expectOnce(link);
  }
}

// Some count their responses, from any number on. It may be the request's by chance.
TEST(Dnp3SlowLink, OutstationsWithNumbersOfTheirOwnAreAskedAsOften) {
  const auto reads = [](BYTE number) {
    SlowLink link(0.01, number);
    link.live(20);
    link.deaf = true;  // what it is asked now stays unanswered for ever
    link.live(1.5);
    link.deaf = false;
    link.live(60);
    return link.reads;
  };
  const int usual = reads(kRequestNumber);
  EXPECT_GT(usual, 150);
  for (BYTE number = 0; number < 16; ++number)
    EXPECT_GT(reads(number), usual * 0.85) << int{number};
}

// Two share a line, and the first one's answer comes late.
TEST(Dnp3SlowLink, ANeighboursAnswerIsNobodyElses) {
  std::vector<PeerItems> peers(2, SlowLink::Peer());
  peers[1].address = 2;
  peers[1].starts = "9,9,5,5";
  PortBench port({{.protocol = "DNP3.0", .settings = Settings(1024, peers), .retryTime = 0.5}});
  Dnp3Line first(port, 0, 1, 1024, 0x44), second(port, 0, 2, 1024, 0x44);
  port.run(600ms);
  second.link(0x00);
  port.run(400ms);
  port.sent();
  first.link(0x00);
  port.run(90ms);
  EXPECT_EQ(port.sent(), "");
  second.say("C0 81 00 00");
  port.run(90ms);
  EXPECT_NE(port.sent(), "");
}

// One request got lost, and the outstation never stops to report.
TEST(Dnp3SlowLink, ReportsDontHoldUpPolls) {
  PortBench port({{.protocol = "DNP3.0", .settings = Settings(1024, {SlowLink::Peer()})}});
  Dnp3Line line(port, 0, 1, 1024, 0x44);
  port.run(30ms);
  line.link(0x00);
  port.run(400ms);
  EXPECT_EQ(line.heard(), "link C0 | C0 01 3C 01 06");
  for (int i = 0; i < 5; ++i) {
    line.say("D0 82 00 00");
    port.run(300ms);
  }
  EXPECT_EQ(line.heard(), "C1 01 3C 02 06");
}
