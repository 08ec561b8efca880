// Minutes of lines on which answers get lost or take too long, as a master above sees them.
#include <algorithm>
#include <map>
#include <random>

#include "base/time/xtime.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

using Frame = std::vector<BYTE>;

struct Case {
  const char* what;
  int devices;
  double lost;              // share of the answers
  double fastest, slowest;  // seconds in which the first device answers
  bool keeps;               // what comes while it is busy; else that is dropped
  int retry;
  double age, stands, waits;  // at most; see Figures
  double once = 0;            // seconds that its twentieth answer takes
  int ignored = -1;           // a register that it never tells
  double clock = 0;           // seconds by which the clock is set forward after half a minute
};

struct Figures {
  int wrong = 0;      // looks at a wrong and valid value
  double age = 0;     // of the values, on average
  double stands = 0;  // the longest time in which nothing left
  double waits = 0;   // 99 of 100 controls had left by then
};

// Each device has two readings that are answered alike: of two registers each, the first with a
// number of its own and the second with the time. Every few seconds one gets a control.
class Line : public Master {
 public:
  explicit Line(const Case& test)
      : Master(
            "1,YCCMD,3,0,2,3,2,2\r\n2,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n,,5,1,0,17,0,0,1,17,65280,"
            "0\r\n",
            Meters(test.devices), {.sequence = "a"},
            {.analogs = 4 * test.devices,
             .digitals = 2 * test.devices + kStatusPoint,
             .controls = 2 * test.devices,
             .retry = test.retry}),
        test_(test),
        busyUntil_(test.devices + 1) {}

  Figures live(double seconds) {
    Figures figures;
    double sent = 0, next = 5, ages = 0;
    int valid = 0;
    for (int tick = 0; now_ < seconds; ++tick) {
      if (tick == 3000) StepTestClock(test_.clock);
      run(10ms);
      now_ += 0.01;
      if (const std::string frame = this->sent(); !frame.empty()) {
        figures.stands = std::max(figures.stands, now_ - std::exchange(sent, now_));
        hear(FromHex(frame));
      }
      while (!answers_.empty() && answers_.begin()->first <= now_)
        receive(answers_.extract(answers_.begin()).mapped());
      if (ordered_ < 0 && now_ >= next) {
        next = now_ + 3 + 4 * share();
        ordered_ = now_;
        YKYT_PARAM order{2, 2 * static_cast<int>(share() * test_.devices) + 1, 1, kTowardsDevice};
        SendYkYtCommand2(0, &order);
      }
      for (int point = 0; tick % 10 == 0 && point < 4 * test_.devices; point += 2) {
        if (ai(point).AiState == 0) continue;
        figures.wrong += analog(point) != static_cast<float>(kFirst + point);
        ages += now_ - static_cast<double>(analog(point + 1)) / 10;
        ++valid;
      }
    }
    figures.age = ages / valid;
    std::ranges::sort(waits_);
    figures.waits = waits_[waits_.size() * 99 / 100];
    return figures;
  }

 private:
  static constexpr int kFirst = 1000;

  static std::vector<MeterLine> Meters(int count) {
    std::vector<MeterLine> meters;
    for (int i = 1; i <= count; ++i) meters.push_back({.address = i});
    return meters;
  }
  double share() { return static_cast<double>(random_() % 1000000) / 1e6; }

  void hear(const Frame& request) {
    const int device = request[0], address = request[2] << 8 | request[3];
    const bool control = request[1] == 5;
    if (control) waits_.push_back(now_ - std::exchange(ordered_, -1));
    double& ready = busyUntil_[device];
    if (ready > now_ && !test_.keeps) return;
    const auto [fastest, slowest] =
        device == 1 ? std::pair(test_.fastest, test_.slowest) : std::pair(0.05, 0.1);
    const bool once = device == 1 && ++heard_ == 20 && test_.once > 0;
    ready = std::max(ready, now_) + (once ? test_.once : fastest + (slowest - fastest) * share());
    if (share() < test_.lost || (!control && device == 1 && address == test_.ignored)) return;
    const int number = kFirst + 4 * (device - 1) + address, time = static_cast<int>(now_ * 10);
    const BYTE values[] = {static_cast<BYTE>(number >> 8), static_cast<BYTE>(number),
                           static_cast<BYTE>(time >> 8), static_cast<BYTE>(time)};
    const std::string frame = ToHex(request.data(), 6);
    answers_.emplace(ready,
                     FromHex(Rtu(control ? frame : Readout(frame, ToHex(values, sizeof values)))));
  }

  const Case test_;
  std::mt19937 random_{1};
  double now_ = 0, ordered_ = -1;
  int heard_ = 0;  // requests, by the first device
  std::vector<double> busyUntil_, waits_;
  std::multimap<double, Frame> answers_;
};

TEST(ModbusLateness, ShowsNoWrongValueAndStopsNobodyElse) {
  static constexpr Case kCases[] = {
      {"one, and answers get lost", 1, 0.01, 0.05, 0.1, false, 0, 0.6, 3.1, 1.1},
      {"ten, and answers get lost", 10, 0.01, 0.05, 0.1, false, 0, 1.9, 3.1, 1},
      {"ten, answers get lost, requests are repeated", 10, 0.01, 0.05, 0.1, false, 3, 1.9, 4.2,
       1.1},
      {"one is late now and then", 1, 0, 0.3, 1.5, false, 0, 2.5, 3.5, 1.6},
      {"one is always late", 1, 0, 1, 2.9, false, 0, 7, 3.1, 3.1},
      {"one of ten answers each repeat", 10, 0, 1, 2.9, true, 3, 5, 4.2, 3.1},
      {"one answers each repeat, and some get lost", 1, 0.02, 2.7, 2.7, true, 1, 10, 5.5, 3.1},
      {"once an answer takes 5 s", 1, 0, 0.05, 0.1, true, 0, 0.6, 2.6, 1.1, 5},
      {"once, and requests are repeated", 1, 0, 0.05, 0.1, true, 3, 0.6, 2.1, 2.1, 5},
      {"once, one of three", 3, 0, 0.05, 0.1, true, 0, 0.9, 3.1, 1.1, 5},
      {"the clock is set", 1, 0, 0.3, 0.6, true, 0, 2, 2, 2, 0, -1, 3600},
      {"one ignores a reading", 1, 0, 0.05, 0.1, false, 0, 1.5, 3.2, 1.1, 0, 2},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.what);
    const Figures figures = Line(test).live(100);
    EXPECT_EQ(figures.wrong, 0);
    EXPECT_LT(figures.age, test.age);
    EXPECT_LT(figures.stands, test.stands);
    EXPECT_LT(figures.waits, test.waits);
  }
}

}  // namespace
