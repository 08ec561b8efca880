// Relays that always have more to tell, or never answer one question, on a line of their own pace.
#include <random>

#include "line.h"

namespace {

constexpr int kCurrent = 148, kBreaker = 16, kLamp = 17;

// It acknowledges and answers as FT1.2 and the standard's application have it. Its current counts
// the seconds, from the tenth on: one that never says the same again may tell only what has moved.
struct Relay {
  bool chatters = false, flagStuck = false, tellsCurrent = true, off = false;
  bool slow = false;           // to tell how an order has ended
  int ignores = 0;             // this type of request
  bool busy = false;           // and refuses all but polls and resets
  double deaf = 0, hears = 0;  // seconds behind each of its answers; when it hears again
  // What it says to an interrogation until then; and seconds that it needs to begin.
  enum { kEnd, kNothing } says = kEnd;
  double hasStates = 0, begins = 0;
  int interrogations = 0;
  int orders = 0, resets = 0;
  std::pair<int, int> lastOrder;      // control and operation
  double ordered = 0;                 // when it came
  int clocks = 0, ignoredClocks = 0;  // frames that set it, and those that it doesn't hear

  std::string answer(const std::vector<BYTE>& request, double now) {
    const bool fixed = request[0] == 0x10;
    const int control = request[fixed ? 1 : 4], function = control & 15;
    address_ = request[fixed ? 2 : 5];
    if (off || now < hears || (!fixed && request[6] == 6 && ignoredClocks-- > 0)) return "";
    if (!fixed && request[6] == ignores) return "";
    if ((control & 0x10) != 0 && (control & 0x20) == fcb_) return last_;
    const bool reset = function == 0 || function == 7;
    fcb_ = reset ? 0 : control & 0x20;
    resets += reset;
    if (busy && !fixed) return last_ = Framed(1, address_);
    if (!fixed) take(request, now);
    if (begun_ != 0 && now >= begun_) tellStates();
    if (!fixed && request[6] == 20) ordered = now;
    std::string asdu;
    if (function == 10) {
      if (chatters && classOne.empty()) moves(kLamp);
      if (samples_ && classOne.empty()) record(0x1E, "00 01 01 00 01 01 00 00 05 00");
      if (!classOne.empty()) {
        asdu = classOne.front();
        classOne.pop_front();
      }
    } else if (function == 11 && tellsCurrent && !samples_) {
      const int count = now < 10 ? 0 : static_cast<int>(now) << 3;
      asdu = Format("09 01 02 %02X A0 %02X %02X %02X", address_, kCurrent, count & 255, count >> 8);
    }
    const int acd = flagStuck || chatters || samples_ || !classOne.empty() ? 0x20 : 0;
    last_ = Framed(acd | (!asdu.empty() ? 8 : function >= 10 ? 9 : 0), address_, asdu);
    return last_;
  }
  void hasRecord() { record(0x17, "01 00 00 00 00 0F 0A 05 03 18"); }
  void breaksOff() {
    samples_ = tellsCurrent = false;
    flagStuck = true;
  }
  void moves(int inf, int cause = 1, int rii = 0) {
    dpi_[inf] = 3 - std::max(dpi_[inf], 1);
    classOne.push_back(Format("01 81 %02X %02X A0 %02X %02X 00 00 00 08 %02X", cause, address_, inf,
                              dpi_[inf], rii));
  }
  std::deque<std::string> classOne;

 private:
  void take(const std::vector<BYTE>& request, double now) {
    constexpr int kRemoteOperation = 12, kCommand = 20;
    clocks += request[6] == 6;
    interrogations += request[6] == 7;
    if (request[6] == 7) {
      scan_ = request[12];
      if (now >= hasStates)
        begun_ = now + begins;
      else if (says == kEnd)
        end();
    }
    if (request[6] == 24) order(request[12]);
    if (request[6] == 21) tellEnergy(static_cast<int>(now));
    if (request[6] != 20) return;
    ++orders;
    lastOrder = {request[11] - kBreaker + 1, 3 - request[12]};
    if (slow) return;
    moves(request[11], kCommand, request[13]);
    moves(request[11], kRemoteOperation);
  }

  void tellEnergy(int now) {
    classOne.push_back(Format("0A 81 2A %02X FE F1 00 01 07 01 01 03 02 01 %02X %02X", address_,
                              now & 255, now >> 8));
  }
  void end() { classOne.push_back(Format("08 81 0A %02X FF 00 %02X", address_, scan_)); }
  void tellStates() {
    begun_ = 0;
    for (const int inf : {kBreaker, kLamp})
      classOne.push_back(Format("01 81 09 %02X A0 %02X %02X 00 00 00 08 %02X", address_, inf,
                                std::max(dpi_[inf], 1), scan_));
    end();
  }

  // Its record has no end of its own.
  void order(int type) {
    if (type == 1) record(0x1A, "00 01 01 00 01 00 01 FF FF E8 03 00 00 0F 0A");
    if (type == 2) record(0x1B, "00 01 01 00 01 00 00 80 3F 00 00 80 3F 00 00 80 3F");
    samples_ |= type == 8;
  }
  void record(int type, const char* rest) {
    classOne.push_back(Format("%02X 81 1F %02X A0 00 %s", type, address_, rest));
  }

  bool samples_ = false;
  int address_ = 0, fcb_ = 0, scan_ = 0;
  double begun_ = 0;  // when it goes on with an interrogation
  std::map<int, int> dpi_;
  std::string last_;
};

// At 9600 baud. Each relay has one current, two states and two controls.
class Feeders {
 public:
  struct Site {
    int checkTime = 0;
    bool pair = false;  // its second line is broken
    int retry = 1;
    bool energy = false;  // each relay has a counter in a group, too
  };
  explicit Feeders(int count) : Feeders(count, Site()) {}
  Feeders(int count, const Site& site)
      : relays(count),
        bench_(std::vector(site.pair ? 2 : 1, Port(count, site)),
               {{"inf/relay.inf", std::string(kModel) + (site.energy ? kEnergy : "")}}) {
    if (site.pair) bench_.close(1);
    results.clear();
    Upward.ToolControlResult = [](int, auto control, auto result, int) {
      results.push_back(Format("%d %s", control, result ? "yes" : "no"));
    };
  }
  ~Feeders() { Upward = {}; }

  void run(double seconds) {
    for (const double end = now_ + seconds; now_ < end; now_ += 0.01) {
      bench_.run(10ms);
      if (const std::vector<BYTE> frame = FromHex(bench_.sent()); !frame.empty()) {
        const int address = frame[frame[0] == 0x10 ? 2 : 5];
        answer_ = relays.at(address - 1).answer(frame, now_);
        due_ =
            now_ + answerTime + static_cast<double>(frame.size() + answer_.size() / 3) * 11 / 9600;
        if (!answer_.empty()) relays[address - 1].hears = due_ + relays[address - 1].deaf;
      }
      if (answer_.empty() || now_ < due_) continue;
      bench_.receive(std::exchange(answer_, ""));
    }
  }
  // Of the current that a master sees; 9999: it isn't valid.
  double age(int relay) const {
    return bench_.ai(relay).AiState ? now_ - bench_.analog(relay) : 9999;
  }
  double ageOfEnergy(int relay) const {
    return bench_.pi(relay).PiState ? now_ - bench_.counter(relay) : 9999;
  }
  bool hasStates(int relay) const { return bench_.di(2 * relay).DiState != 0; }
  double now() const { return now_; }
  void order(int relay, int control, int operation) {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(2 * relay + control).u8(2).u8(operation);
    SendYkYtCommand(0, message, sizeof message);
  }

  static inline Frames results;
  std::vector<Relay> relays;
  double answerTime = 0.01;

 private:
  static constexpr char kModel[] =
      "2,YX,1,160,16\n,,1,160,17\n1,YC,9,160,148,1\n2,YK,20,160,16\n,,20,160,17\n1,RECORD,160\n";
  static constexpr char kEnergy[] = "1,YM,10,,,7,1,3,2\n1,GROUP,7,127\n";

  static BenchPort Port(int count, const Site& site) {
    std::string settings = Format(",,,,,,,,1,255,30,%d", count);
    for (int i = 1; i <= count; ++i)
      settings += Format(",%d,,relay,%d,%d,%d,%d,1", i, i, 2 * i - 1, i, 2 * i - 1);
    return {.protocol = "BUBAN103",
            .settings = settings + ",end",
            .pair = site.pair ? "1,2" : ",",
            .checkTime = site.checkTime,
            .retry = site.retry,
            .retryTime = 0.5};
  }

  PortBench bench_;
  double now_ = 0, due_ = 0;
  std::string answer_;
};

constexpr double kInvalid = 9999;

double OldestCurrent(Feeders& line, double seconds) {
  double oldest = 0;
  for (double end = line.now() + seconds; line.now() < end; line.run(0.1))
    for (int relay = 0; relay < std::ssize(line.relays); ++relay)
      oldest = std::max(oldest, line.age(relay));
  return oldest;
}

TEST(Buban103Habits, CurrentsComeThoughARelayAlwaysHasMoreToTell) {
  const struct {
    int relays, chatter, stuck;
    double oldest;  // seconds, of which the current leaves out less than one
    double answerTime = 0.01;
  } lines[] = {{1, 1, 0, 4},  {4, 1, 0, 5},    {4, 0, 1, 5},
               {4, 4, 0, 10}, {16, 16, 0, 20}, {16, 16, 0, 30, 0.06}};
  for (const auto& [relays, chatter, stuck, oldest, answerTime] : lines) {
    Feeders line(relays);
    line.answerTime = answerTime;
    for (int i = 0; i < chatter; ++i) line.relays[i].chatters = true;
    for (int i = 0; i < stuck; ++i) line.relays[i].flagStuck = true;
    line.run(oldest * 4);
    EXPECT_LT(OldestCurrent(line, 60), oldest) << relays << " " << chatter << " " << stuck;
  }
}

TEST(Buban103Habits, AStuckFlagExcusesNoMissingCurrents) {
  for (const bool chatters : {false, true}) {
    Feeders line(2);
    line.relays[0].flagStuck = true;
    line.relays[0].chatters = chatters;
    line.run(20);
    line.relays[0].tellsCurrent = false;
    line.run(20);
    EXPECT_LT(line.age(0), 30);
    line.run(20);
    EXPECT_EQ(line.age(0), kInvalid);
    EXPECT_LT(line.age(1), 5);
  }
}

// It takes minutes, and the relay has nothing else to tell meanwhile.
TEST(Buban103Habits, CurrentsStayWhileARecordIsTold) {
  Feeders line(2);
  line.run(20);
  line.relays[0].hasRecord();
  line.run(180);
  EXPECT_THAT(line.age(0), testing::AllOf(testing::Gt(170), testing::Lt(190)));
  line.relays[0].breaksOff();
  line.run(120);
  EXPECT_EQ(line.age(0), kInvalid);
}

// Each order brings the relay's word on it and the new state.
TEST(Buban103Habits, AnotherMastersOrdersHoldUpNoBreakerAndNoTrip) {
  Feeders line(16);
  line.run(20);
  for (int i = 0; i < 240; ++i) {
    line.order(0, 2, 2);
    if (i % 40 == 39) line.order(0, 1, 1 + i / 40 % 2);
    line.run(0.5);
  }
  line.run(5);
  EXPECT_EQ(std::ranges::count(line.results, "1 yes"), 6);
  EXPECT_THAT(line.results, testing::Not(testing::Contains(testing::EndsWith("no"))));
  EXPECT_LT(line.relays[0].classOne.size(), 16);
}

// More than the line takes, to two of a relay's outputs. Somebody else opens another breaker.
TEST(Buban103Habits, APlcThatWritesInEachCycleHoldsUpNobody) {
  for (const double answerTime : {0.01, 0.3}) {
    Feeders line(4);
    line.answerTime = answerTime;
    line.run(40);
    double oldest = 0;
    int orders = 0;
    for (const double begin = line.now(); line.now() < begin + 120; line.run(0.05)) {
      line.order(0, 1, 1);
      line.order(0, 2, 1);
      if (line.now() - begin > 10 * orders) line.order(3, 1, 1 + ++orders % 2);
      for (int relay = 0; relay < 4; ++relay) oldest = std::max(oldest, line.age(relay));
      ASSERT_LT(line.relays[0].classOne.size(), 16);
    }
    line.run(10);
    EXPECT_LT(oldest, 30) << answerTime;
    EXPECT_EQ(std::ranges::count(line.results, "7 yes"), orders) << answerTime;
    EXPECT_THAT(line.results, testing::Not(testing::Contains(testing::EndsWith("no"))));
  }
}

// Three clicks at once, and three while the relay still moves.
TEST(Buban103Habits, WhoRepeatsAnOrderGetsTwoAtLeast) {
  for (const auto& [pause, steps] : {std::pair{0.0, 2}, {1.0, 3}}) {
    Feeders line(1);
    line.run(20);
    line.relays[0].slow = true;
    for (int click = 0; click < 3; ++click) {
      line.order(0, 1, 1);
      line.run(pause);
    }
    line.run(5);
    EXPECT_EQ(line.relays[0].orders, steps);
  }
}

// The relay closes without a word, and says so when it opens. It always has more to tell.
TEST(Buban103Habits, AnOrderBehindItsOppositeIsNoRepeat) {
  Feeders line(1);
  line.run(20);
  Relay& relay = line.relays[0];
  relay.chatters = true;
  for (const int operation : {1, 1, 2, 1}) {
    relay.slow = operation == 1;
    line.order(0, 1, operation);
    line.run(1);
  }
  EXPECT_EQ(relay.orders, 4);
}

// A PLC writes two outputs, and the relay never says how an order has ended.
TEST(Buban103Habits, RepeatsWaitForTheRelaysWordAndANewOrderDoesnt) {
  Feeders line(1);
  line.run(20);
  Relay& relay = line.relays[0];
  relay.slow = relay.chatters = true;
  for (const int control : {1, 1, 2, 1, 2}) {
    line.order(0, control, 1);
    line.run(0.2);
  }
  EXPECT_EQ(relay.orders, 3);
  line.order(0, 2, 2);
  line.run(0.5);
  EXPECT_EQ(relay.lastOrder, std::pair(2, 2));
}

// A breaker may have one control to close and another to open. Beside it a PLC writes. Some relays
// never say how an order has ended.
TEST(Buban103Habits, TheLastOrderIsInForce) {
  std::mt19937 dice;
  const auto any = [&](int sides) {
    return static_cast<int>(dice() % static_cast<unsigned>(sides));
  };
  for (int day = 0; day < 60; ++day) {
    Feeders line(3);
    Relay& relay = line.relays[0];
    line.answerTime = std::array{0.01, 0.1, 0.3}[any(3)];
    line.run(15);
    relay.slow = any(3) == 0;
    relay.chatters = any(3) == 0;
    const int written = any(3), directions = 1 + any(2);
    const double pause = std::array{0.0, 0.2, 0.5, 1.0, 2.0}[any(5)];
    const auto write = [&](double seconds) {
      for (const double end = line.now() + seconds; line.now() < end; line.run(0.25))
        for (int other = 1; other <= written; ++other) line.order(other, 1, 1);
    };
    write(10);
    double given = 0;
    std::vector<std::pair<int, int>> orders{{1, 1}, {1, 1}, {2, 1}, {1, 1}};
    if (day % 2 != 0) orders.resize(2 + any(12));
    for (auto& [control, operation] : orders) {
      if (day % 2 != 0) control = 1 + any(2), operation = 1 + any(directions);
      given = line.now();
      line.order(0, control, operation);
      write(pause);
    }
    write(15);
    EXPECT_EQ(relay.lastOrder, orders.back()) << day << ": " << line.answerTime << " " << relay.slow
                                              << relay.chatters << " " << pause << " " << written;
    EXPECT_LT(relay.ordered - given, 5) << day;
  }
}

// It writes the others' outputs, and each of its orders brings two words.
TEST(Buban103Habits, BesideAPlcTheWordOnAnOrderIsHeardInTime) {
  for (const double answerTime : {0.01, 0.1, 0.2, 0.35}) {
    Feeders line(4);
    line.answerTime = answerTime;
    line.run(30);
    for (int cycle = 0; cycle < 4 * 600; ++cycle) {
      line.order(cycle % 3, 1, 1);
      if (cycle % 40 == 39) line.order(3, 1, 1 + cycle / 40 % 2);
      line.run(0.25);
    }
    line.run(12);
    EXPECT_EQ(std::ranges::count(line.results, "7 yes"), 60) << answerTime;
    EXPECT_EQ(line.relays[3].orders, 60) << answerTime;
  }
}

// All but one never say how a PLC's orders have ended, and are asked for that again and again.
TEST(Buban103Habits, RelaysThatOweAWordHoldUpNoOthers) {
  Feeders line(8);
  line.answerTime = 0.3;
  line.run(60);
  for (int relay = 0; relay < 7; ++relay) line.relays[relay].slow = true;
  double oldest = 0;
  for (int cycle = 0; cycle < 4 * 120; ++cycle) {
    for (int relay = 0; relay < 7; ++relay) line.order(relay, 1, 1);
    line.run(0.25);
    oldest = std::max(oldest, line.age(7));
  }
  EXPECT_LT(oldest, 20);
}

TEST(Buban103Habits, OrdersThatWaitForTheirRelaysLinkNeedOneReset) {
  Feeders line(1);
  line.run(20);
  Relay& relay = line.relays[0];
  relay.off = true;
  line.order(0, 1, 1);
  line.run(0.2);
  relay.off = false;
  relay.resets = 0;
  line.order(0, 1, 2);
  line.order(0, 2, 2);
  line.run(5);
  EXPECT_EQ(relay.orders, 2);
  EXPECT_EQ(relay.resets, 1);
}

// The line waits for somebody else's answer.
TEST(Buban103Habits, ARelayThatIsNotAskedKeepsItsCurrentForAMinute) {
  for (const bool pair : {false, true}) {
    Feeders line(2, {.pair = pair});
    line.run(20);
    SioParam[0].m_psVelox->RetryTime = 100;
    line.relays[0].off = true;
    line.run(50);
    EXPECT_GT(line.age(1), 45);
    EXPECT_LT(line.age(1), 55);
    EXPECT_EQ(line.age(0), kInvalid);
    line.run(15);
    EXPECT_EQ(line.age(1), kInvalid);
    SioParam[0].m_psVelox->RetryTime = 0.5;
    line.run(5);
    EXPECT_LT(line.age(1), 5);
  }
}

TEST(Buban103Habits, ARelayThatIgnoresItsClockIsReadAndCommanded) {
  const KnownTime known;
  Feeders line(2, {.checkTime = 2});
  line.relays[0].ignoredClocks = 1000;
  line.relays[1].ignoredClocks = 2;  // which is a bad line
  line.run(15);
  EXPECT_EQ(line.relays[1].clocks, 1);
  DriverOf(0).SendSystemTime(0);  // in vain, as each time
  EXPECT_LT(OldestCurrent(line, 60), 5);
  line.order(0, 1, 1);
  line.run(5);
  EXPECT_THAT(line.results, ElementsAre("1 yes"));
}

// As on a line that loses so much that its link begins anew in each turn.
TEST(Buban103Habits, ARelayThatIgnoresInterrogationsTellsAllElse) {
  for (const int retry : {0, 1}) {
    Feeders line(2, {.retry = retry, .energy = true});
    line.relays[0].ignores = 7;
    line.run(20);
    EXPECT_LT(OldestCurrent(line, 60), 10) << retry;
    EXPECT_LT(line.ageOfEnergy(0), 10) << retry;
  }
}

// Each such read takes as long as three answers.
TEST(Buban103Habits, ARelayThatIgnoresReadsLeavesTheOthersTheirOrders) {
  Feeders line(2, {.retry = 0, .energy = true});
  SioParam[0].m_psVelox->RetryTime = 5;
  line.relays[0].ignores = 21;
  line.run(400);
  for (int i = 0; i < 20; ++i) {
    line.order(1, 1, 1 + i % 2);
    line.run(15);
  }
  EXPECT_GE(std::ranges::count(line.results, "3 yes"), 19);
}

// What leaves right behind one of them is lost each time, and the others are as they should be.
TEST(Buban103Habits, ARelayThatIsDeafBehindItsAnswersTellsItsEnergy) {
  for (const int retry : {0, 1})
    for (const double deaf : {0.05, 0.1, 0.25}) {
      Feeders line(3, {.retry = retry, .energy = true});
      line.relays[0].deaf = deaf;
      line.run(120);
      EXPECT_LT(line.ageOfEnergy(0), 20) << retry << " " << deaf;
      EXPECT_LT(line.ageOfEnergy(2), 20) << retry << " " << deaf;
      EXPECT_LT(OldestCurrent(line, 60), 10) << retry << " " << deaf;
    }
}

TEST(Buban103Habits, ARelayThatWasOffGetsItsClockWhenItIsBack) {
  const KnownTime known;
  Feeders line(2, {.checkTime = 2});
  line.run(15);
  line.relays[0].off = true;
  DriverOf(0).SendSystemTime(0);
  line.run(60);
  line.relays[0].off = false;
  line.run(40);  // and not yet at the next full minute
  EXPECT_EQ(line.relays[0].clocks, 2);
}

// Its breaker may have moved while it was off, and it has no event of that.
TEST(Buban103Habits, ARelayThatIsBusyBehindItsStartIsInterrogatedSoonAfter) {
  const KnownTime known;
  Feeders line(2, {.checkTime = 2});
  line.run(15);
  Relay& relay = line.relays[0];
  relay.off = true;
  line.run(60);
  relay = Relay{};
  relay.busy = true;
  while (relay.resets == 0 && line.now() < 200) line.run(0.1);
  line.run(3);
  relay.busy = false;
  line.run(6);
  EXPECT_EQ(relay.clocks, 1);
  EXPECT_EQ(relay.interrogations, 1);
}

// As one that has just got its power back.
TEST(Buban103Habits, ARelayThatHasNoStatesYetIsInterrogatedAgain) {
  const struct {
    const char* what;
    double hasStates, begins, within;
    int interrogations;
    bool ends = true;
  } cases[] = {
      {"it has them", 0, 0, 2, 1},
      {"is busy for 3 s", 3, 0, 8, 2},
      {"for 20 s", 20, 0, 36, 3},
      {"needs a minute to begin", 0, 60, 65, 1},
      {"takes its interrogation, and forgets it", 20, 0, 100, 2, false},
      {"never has any", 1e9, 0, 1e9, 8},
  };
  for (const auto& [what, hasStates, begins, within, interrogations, ends] : cases) {
    Feeders line(2);
    Relay& relay = line.relays[0];
    relay.hasStates = hasStates;
    relay.begins = begins;
    relay.says = ends ? Relay::kEnd : Relay::kNothing;
    while (!line.hasStates(0) && line.now() < 1800) line.run(0.5);
    EXPECT_LE(line.now(), within) << what;
    line.run(100);
    EXPECT_LE(relay.interrogations, interrogations) << what;
    EXPECT_LT(line.age(1), 5);
  }
}

}  // namespace
