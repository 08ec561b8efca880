// Relays behind a gateway from TCP to their serial line. It passes one request at a time, and one
// of them has died.
#include <deque>

#include "unit/drivers/modbus/line.h"

namespace {

struct Case {
  const char* what;
  double patience;  // seconds, and the gateway gives the dead relay up
  bool hangsUp;     // then; else it says so
  double age;       // of the others' values, at most
};

class Gateway : public Master {
 public:
  explicit Gateway(const Case& test)
      : Master("1,YCCMD,3,0,2,3,2,2", {{.address = 1}, {.address = 2}, {.address = 3}},
               {.sequence = "a", .tcp = true, .rest = "3"},
               {.link = "502,192.168.1.20,3,0,0.0.0.0,0"}),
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

 private:
  static constexpr std::size_t kHead = 6;

  // Its answer has arrived, and the next request is passed on.
  void pass() {
    if (!answer_.empty()) receive(Tcp(std::exchange(answer_, {})));
    if (std::exchange(hangsUp_, false)) return close();
    if (waiting_.empty()) return;
    const std::string request = waiting_.front();
    waiting_.pop_front();
    const std::vector<BYTE> frame = FromHex(request);
    const int time = static_cast<int>(now_ * 10);
    const BYTE values[] = {0, 0, static_cast<BYTE>(time >> 8), static_cast<BYTE>(time)};
    ready_ = now_ + (frame[0] == dead ? test_.patience : 0.05);
    if (frame[0] != dead)
      answer_ = Readout(request, ToHex(values, sizeof values));
    else if (test_.hangsUp)
      hangsUp_ = true;
    else
      answer_ = ToHex(frame.data(), 1) + " 83 0B";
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
      {"reports it at once", 0.1, false, 4},
      {"reports it later than the port waits", 2, false, 10},
      {"hangs up at once", 0.1, true, 6},
      {"hangs up later than the port waits", 2, true, 20},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.what);
    Gateway line(test);
    line.live(5);
    line.dead = 2;
    EXPECT_LT(line.live(100), test.age);
  }
}

}  // namespace
