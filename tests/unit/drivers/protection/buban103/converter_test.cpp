// Relays behind a converter, which answers for all of them under one link address.
#include <random>

#include "line.h"

namespace {

class Converter {
 public:
  struct Relay {
    bool dead = false;
    bool opened = false;  // so it has no current to tell
    int breaker = 2;      // closed
    int interrogations = 0;
  };

  explicit Converter(int count, int lines = 1)
      : relays(count),
        bench_(std::vector(lines, Port(count, lines)), {{"inf/relay.inf", kModel}}),
        lines_(lines) {}

  void run(double seconds) {
    for (const double end = now_ + seconds; now_ < end; now_ += 0.05) {
      bench_.run(50ms);
      for (int line = 0; line < lines_; ++line) {
        const std::vector<BYTE> frame = FromHex(bench_.sent(line));
        if (!frame.empty() && !isLost()) bench_.receive(answer(frame), line);
      }
    }
  }
  // What a master sees of the current and the breaker.
  std::string shows(int relay) const {
    const DI_DEF breaker = bench_.di(relay);
    const char* state = breaker.Status ? "closed" : "open";
    return std::string(bench_.ai(relay).AiState ? "current " : "- ") +
           (breaker.DiState ? state : "-");
  }
  void breakFirstLine() { bench_.close(0); }
  std::vector<Relay> relays;
  int loses = 0;         // of 1000 frames
  bool swallows = true;  // what is for a dead relay; else it leaves that unanswered
  int states = 1;        // that each relay tells when it is interrogated

 private:
  static constexpr char kModel[] = "1,YX,1,160,16\n1,YC,9,160,148,1\n";
  static constexpr int kLink = 9;

  static BenchPort Port(int count, int lines) {
    std::string settings = Format(",,,,,,,,1,%d,30,%d", kLink, count);
    for (int i = 1; i <= count; ++i) settings += Format(",%d,,relay,%d,%d,1,1,1", i, i, i);
    return {.protocol = "BUBAN103",
            .settings = settings + ",end",
            .pair = lines == 2 ? "1,2" : ",",
            .retry = 1,
            .retryTime = 0.5};
  }

  bool isLost() { return static_cast<int>(dice_() % 1000) < loses; }

  std::string answer(const std::vector<BYTE>& request) {
    const bool fixed = request[0] == 0x10;
    const int control = request[fixed ? 1 : 4], function = control & 15;
    if (!fixed && !swallows && relays.at(request[9] - 1).dead) return "";
    if ((control & 0x10) != 0 && (control & 0x20) == fcb_) return last_;
    fcb_ = (control & 0x10) != 0 ? control & 0x20 : 0;
    if (!fixed && request[6] == 7 && !isLost()) interrogate(request[9], request[12]);
    std::string asdu;
    if (function == 10 && !classOne_.empty()) {
      asdu = classOne_.front();
      classOne_.pop_front();
    }
    if (function == 11) asdu = nextCurrent();
    return last_ = Framed((classOne_.empty() ? 0 : 0x20) | (!asdu.empty()    ? 8
                                                            : function >= 10 ? 9
                                                                             : 0),
                          kLink, asdu);
  }
  void interrogate(int address, int scan) {
    Relay& relay = relays.at(address - 1);
    if (relay.dead) return;
    ++relay.interrogations;
    for (int i = 0; i < states; ++i)
      classOne_.push_back(Format("01 81 09 %02X A0 %02X %02X 00 00 00 08 %02X", address, 16 + i,
                                 i == 0 ? relay.breaker : 1, scan));
    classOne_.push_back(Format("08 81 0A %02X FF 00 %02X", address, scan));
  }
  // It moves all the time.
  std::string nextCurrent() {
    for (std::size_t i = 0; i < relays.size(); ++i) {
      turn_ = (turn_ + 1) % relays.size();
      if (relays[turn_].dead || relays[turn_].opened || isLost()) continue;
      const unsigned count = dice_() % 1000 << 3;
      return Format("09 01 02 %02zX A0 94 %02X %02X", turn_ + 1, count & 255, count >> 8);
    }
    return "";
  }

  PortBench bench_;
  int lines_;
  double now_ = 0;
  std::size_t turn_ = 0;
  int fcb_ = 0;
  std::string last_;
  std::deque<std::string> classOne_;
  std::mt19937 dice_;
};

// Its breaker opens while it has no power.
TEST(Buban103Converter, ADeadRelaysValuesAreLostAndAnOpenedFeedersStay) {
  Converter line(3);
  line.run(60);
  line.relays[1].opened = true;
  for (const int times : {1, 2}) {
    line.relays[0] = {.dead = true};
    line.run(170);
    EXPECT_EQ(line.shows(0), "current closed") << times;
    line.run(70);
    EXPECT_EQ(line.shows(0), "- -") << times;
    line.run(1800);
    line.relays[0] = {.breaker = 1};
    line.run(10);
    EXPECT_EQ(line.shows(0), "current open") << times;
    line.relays[0].breaker = 2;
    line.run(1000);
  }
  EXPECT_EQ(line.shows(1), "current closed");
  EXPECT_EQ(line.shows(2), "current closed");
  EXPECT_LE(line.relays[1].interrogations, 9);  // each quarter of an hour, and when it is opened
}

// The other line has never heard it.
TEST(Buban103Converter, ARelayThatDiesWithTheFirstLineOfAPairIsLostToo) {
  Converter line(3, 2);
  line.run(60);
  line.relays[0].dead = true;
  line.breakFirstLine();
  line.run(300);
  EXPECT_EQ(line.shows(0), "- -");
  EXPECT_EQ(line.shows(1), "current closed");
}

TEST(Buban103Converter, ARelayThatGetsItsPowerLaterTellsItsBreakerAtOnce) {
  for (const bool swallows : {true, false}) {
    Converter line(3);
    line.swallows = swallows;
    line.relays[0].dead = true;
    line.run(600);
    line.relays[0].dead = false;
    line.run(5);
    EXPECT_EQ(line.shows(0), "current closed") << swallows;
  }
}

// Behind the interrogations of each quarter of an hour a converter has states to tell for minutes.
TEST(Buban103Converter, WhoWaitsBehindTheOthersStatesIsNotDead) {
  Converter line(32);
  line.states = 60;
  line.run(1200);
  for (const Converter::Relay& relay : line.relays) EXPECT_EQ(relay.interrogations, 2);
  line.states = 200;
  line.relays[30].opened = line.relays[31].opened = true;
  line.run(1500);
  EXPECT_EQ(line.shows(30), "current closed");
  EXPECT_EQ(line.shows(31), "current closed");
}

// An interrogation may get lost on its way to a relay that has no current to tell.
TEST(Buban103Converter, LostFramesMakeNoLivingRelayDead) {
  Converter line(4);
  line.loses = 20;
  line.run(60);
  int lost = 0;
  for (int i = 0; i < 720 * 4; ++i) {
    if (i % 100 == 0) line.relays[i / 100 % 4].opened = !line.relays[i / 100 % 4].opened;
    line.run(5);
    for (int relay = 0; relay < 4; ++relay) lost += line.shows(relay) != "current closed";
  }
  EXPECT_EQ(lost, 0);
}

}  // namespace
