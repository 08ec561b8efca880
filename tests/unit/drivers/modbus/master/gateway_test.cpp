// Relays behind a gateway from TCP to their serial line. It passes one request at a time, and one
// of them has died.
#include <deque>
#include <map>

#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

enum Then { kSaysSo, kSaysNothing, kHangsUp };

struct Case {
  const char* what;
  double patience;  // seconds, and the gateway gives the dead relay up
  Then then;
  double age = 0;  // of the others' values, at most
};

class Gateway : public Master {
 public:
  explicit Gateway(const Case& test, const std::string& rest = "3", double retryTime = 1)
      : Master("1,YCCMD,3,0,2,3,2,2\r\n1,YKCMD,6,2,1,10,1,500,10,0,0",
               {{.address = 1}, {.address = 2}, {.address = 3}},
               {.sequence = "a", .tcp = true, .rest = rest},
               {.link = "502,192.168.1.20,3,0,0.0.0.0,0", .retryTime = retryTime}),
        test_(test) {}

  // The greatest age of a living relay's value.
  double live(double seconds) {
    double oldest = 0;
    for (const double end = now_ + seconds; now_ < end; now_ += 0.01) {
      run(10ms);
      if (SioParam[0].OpenFlag != kPortOpen) connect();
      for (std::string frames = sent(); !frames.empty();) {
        const std::size_t next = std::min(frames.find(" | "), frames.size());
        waiting_.push_back(frames.substr(3 * kHead, next - 3 * kHead));
        frames.erase(0, next + 3);
      }
      if (now_ >= ready_) pass();
      for (int point = 1; point < 12; point += 2)
        if (point / 4 + 1 != dead) oldest = std::max(oldest, now_ - analog(point) / 10);
    }
    return oldest;
  }

  int dead = 0;
  int hangUps = 0;
  std::string moved;  // the relays whose breakers were closed

 private:
  static constexpr std::size_t kHead = 6;

  // Its answer has arrived, and the next request is passed on.
  void pass() {
    if (!answer_.empty()) receive(Tcp(std::exchange(answer_, {})));
    if (std::exchange(hangsUp_, false)) {
      ++hangUps;
      return close();
    }
    if (waiting_.empty()) return;
    const std::string request = waiting_.front();
    waiting_.pop_front();
    const std::vector<BYTE> frame = FromHex(request);
    const bool writes = frame[1] == 6;
    ready_ = now_ + (frame[0] == dead ? test_.patience : 0.05);
    if (frame[0] == dead) {
      hangsUp_ = test_.then == kHangsUp;
      if (test_.then == kSaysSo) answer_ = ToHex(frame.data(), 1) + (writes ? " 86 0B" : " 83 0B");
    } else if (writes) {
      answer_ = request;
      if (frame[5] != 0) moved += std::to_string(frame[0]);
    } else {
      const int time = static_cast<int>(now_ * 10);
      const BYTE values[] = {0, 0, static_cast<BYTE>(time >> 8), static_cast<BYTE>(time)};
      answer_ = Readout(request, ToHex(values, sizeof values));
    }
  }

  void connect() {
    waiting_.clear();
    answer_.clear();
    hangsUp_ = false;
    run(1s);
    now_ += 1;
    open();
  }

  const Case test_;
  double now_ = 0, ready_ = 0;
  std::deque<std::string> waiting_;
  std::string answer_;
  bool hangsUp_ = false;
};

TEST(ModbusGateway, ADeadRelayLeavesItsNeighboursTheirTurns) {
  static constexpr Case kCases[] = {
      {"reports it at once", 0.1, kSaysSo, 4},
      {"reports it later than the port waits", 2, kSaysSo, 10},
      {"hangs up at once", 0.1, kHangsUp, 6},
      {"hangs up later than the port waits", 2, kHangsUp, 20},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.what);
    Gateway line(test);
    line.live(5);
    line.dead = 2;
    EXPECT_LT(line.live(100), test.age);
  }
}

// Eight registers of a meter. Now and then one takes seconds to answer, and meanwhile the gateway's
// queue is full, or its other answers come first.
struct Busy : Master {
  static constexpr int kRegisters = 8;

  explicit Busy(int room)
      : Master("1,YCCMD,3,0,1,3,1,1,3,2,1,3,3,1,3,4,1,3,5,1,3,6,1,3,7,1", {{}},
               {.sequence = "a", .tcp = true}, {.retry = 3}),
        room_(room) {}

  // How often a point shows another one's value.
  int live(double seconds) {
    int wrong = 0;
    for (double now = 0, ready = 0; now < seconds; now += 0.01) {
      run(10ms);
      if (const std::string request = sent(); !request.empty()) {
        const std::string number = request.substr(0, 6), unit = "00 00 00 ";
        const std::vector<BYTE> frame = FromHex(request.substr(3 * 6));
        const double takes = ++heard_ % 500 == 0 ? 7 : 0.05;
        if (room_ > 0 && std::ssize(answers_) >= room_) {
          receive(number + unit + "03 01 83 06");
        } else {
          const BYTE size = static_cast<BYTE>(3 + 2 * frame[5]);
          const BYTE value[] = {0, static_cast<BYTE>(frame[3] + 1)};
          ready = room_ > 0 ? std::max(ready, now) + takes : now + takes;
          answers_.emplace(ready, number + unit + ToHex(&size, 1) + " " +
                                      Readout(ToHex(frame.data(), 6), ToHex(value, 2)));
        }
      }
      while (!answers_.empty() && answers_.begin()->first <= now)
        receive(answers_.extract(answers_.begin()).mapped());
      for (int i = 0; i < kRegisters; ++i)
        wrong += ai(i).AiState != 0 && analog(i) != static_cast<float>(i + 1);
    }
    return wrong;
  }

 private:
  const int room_;  // 0: it passes all on at once
  int heard_ = 0;
  std::multimap<double, std::string> answers_;
};

TEST(ModbusGateway, ABusyOneShowsEachValueInItsOwnPlace) {
  for (const int room : {3, 0}) EXPECT_EQ(Busy(room).live(200), 0) << room;
}

void Close(int control) {
  YKYT_PARAM order{2, control, 1, kTowardsDevice};
  SendYkYtCommand2(0, &order);
}

// A host opens a row of feeders, the dead one first.
TEST(ModbusGateway, AnOrderForADeadRelayDoesntStopItsNeighboursOrders) {
  for (const Then then : {kSaysSo, kSaysNothing}) {
    SCOPED_TRACE(then);
    Gateway line({"", 2.5, then}, "180", 3);
    line.live(5);
    line.dead = 2;
    line.live(60);
    for (const int relay : {2, 1, 3}) Close(relay);
    line.live(10);
    EXPECT_EQ(line.moved, "13");
  }
}

TEST(ModbusGateway, OneThatHangsUpOnADeadRelayKeepsItsLineForTheOthers) {
  Gateway line({"", 0.3, kHangsUp}, "180", 3);
  line.live(5);
  line.dead = 2;
  line.live(60);
  line.hangUps = 0;
  line.live(100);
  EXPECT_LE(line.hangUps, 5);
  line.hangUps = 0;
  Close(2);
  line.live(3);
  EXPECT_EQ(line.hangUps, 1);
  for (const int relay : {1, 3}) Close(relay);
  line.live(2);
  EXPECT_EQ(line.moved, "13");
}

}  // namespace
