// What the laws are played on: a row's driver, and its devices as they are on a bad day.
#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "laws.h"
#include "point/tables.h"
#include "records/state.h"
#include "support/waitingport.h"

// What the port shows when all is well. Of digitals a device shows the two bits of its number.
inline std::string Usual(const LawRow& row) {
  std::string shows = row.shows;
  std::map<char, int> place;
  if (row.digitals)
    for (char& point : shows)
      if (point != '.') {
        const int device = point - '0';
        point = static_cast<char>('0' + (device >> (place[point]++ % 2) & 1));
      }
  return shows;
}

// A port with its devices, and the other line of a pair. The last port waits for the controls.
class Plant {
 public:
  // The other port is the second line of a pair, or a second channel, in use besides the first.
  enum Other { kWaits, kPair, kChannel };

  explicit Plant(const LawRow& row, Other other = kWaits, int retry = 0, double retryTime = 0.5)
      : row_(row),
        bench_(ports(row, other, retry, retryTime), row.files),
        lines_(other == kWaits ? 1 : 2) {
    for (int line = 0; line < 2 && other == kChannel; ++line) {
      SIO_PARAM_DEF& port = SioParam[line];
      port.DoubleChannelFlag = port.YkDoubleChannelFlag = 1;
      port.InterChannel = static_cast<BYTE>(1 - line);
      port.CurrentChannel = 0;
      port.SendHostPort = SioParam[0].SendHostPort;
    }
  }

  void run(double seconds) {
    for (const double end = time_ + seconds; time_ < end; time_ += 0.01) {
      bench_.run(10ms);
      if (holds) continue;
      for (int line = 0; line < 2; ++line) hear(line);
      if (SioParam[0].OpenFlag != kPortOpen) waiting_.clear();  // its caller has gone
      while (!waiting_.empty() && time_ >= ready_) pass();
      longestPause = std::max(longestPause, time_ - lastTurn_);
      report();
      for (std::size_t i = 0; i < replies_.size();) {
        if (replies_[i].due > time_) {
          ++i;
          continue;
        }
        const Reply reply = replies_[i];
        replies_.erase(replies_.begin() + static_cast<std::ptrdiff_t>(i));
        if (said) said('<', reply.frame);
        if (SioParam[reply.line].OpenFlag == kPortOpen) bench_.receive(reply.frame, reply.line);
      }
    }
  }

  // A caller begins anew: what was on its way to him is lost.
  void connect() {
    replies_.clear();
    bench_.open();
  }

  std::string shows() const {
    std::string picture;
    for (std::size_t i = 0; i < row_.shows.size(); ++i) {
      const int point = static_cast<int>(i);
      const bool valid = row_.digitals   ? bench_.di(point).DiState
                         : row_.counters ? bench_.pi(point).PiState
                                         : bench_.ai(point).AiState;
      const int value = row_.digitals   ? bench_.digital(point)
                        : row_.counters ? static_cast<int>(bench_.counter(point))
                                        : static_cast<int>(bench_.analog(point));
      picture += !valid                                ? '.'
                 : value >= 0 && value <= kMostDevices ? static_cast<char>('0' + value)
                                                       : '!';
    }
    return picture;
  }

  void timeTurns() {
    lastTurn_ = time_;
    longestPause = 0;
  }

  std::set<int> dead;
  int mute = -1;                     // this line takes what is sent, and brings nothing
  int slow = -1;                     // this line's answers take 0.4 s longer
  bool holds = false;                // the line keeps for later what either end sends
  double latency = 0.02;             // of all answers
  double pace = 0;                   // seconds between two answers
  double operating = 0;              // seconds that an execution takes before its answer
  int turns[kMostDevices + 1] = {};  // that each device has had
  double longestPause = 0;           // between two turns of device 3
  std::string operated;              // the device of each execution that has left
  std::set<Frame> asked;             // for what, so far
  Frame unanswered;                  // one of these
  Frame refused;                     // one of these, however much of it is asked for
  bool loses = false;                // that device's next answer to another one
  bool firstIsError = false;         // each device's first answer
  int untold = -1;                   // a kind of the reports
  bool tellsRequests = false;        // devices say which of their requests they answer
  bool givesBack = false;            // the line, each frame that is sent over it
  double deaf = 0;                   // seconds that a device hears nothing behind its answer
  bool deafToAll = false;            // and behind the others' answers
  int deafOne = 0;                   // the device that is so; 0: each
  double patience = 0;  // of a gateway, which takes one request after the other; 0: none
  // Seconds by which this answer comes later; below 0, and it is lost.
  std::function<double(int device)> delays;
  std::function<void(char direction, const Frame&)> said;
  PortBench& bench() { return bench_; }

 private:
  struct Reply {
    double due;
    int line;
    Frame frame;
  };

  static std::vector<BenchPort> ports(const LawRow& row, Other other, int retry, double retryTime) {
    const int points = std::max<int>(32, static_cast<int>(row.shows.size()));
    BenchPort port{.protocol = row.protocol, .settings = row.settings, .link = row.link};
    port.points = row.points;
    (row.digitals ? port.digitals : row.counters ? port.counters : port.analogs) = points;
    port.controls = std::max<int>(port.controls, static_cast<int>(row.controls.size()));
    port.digitals = std::max(port.digitals, port.controls);
    port.retry = retry;
    port.retryTime = retryTime;
    if (other == kWaits) return {port, WaitingPort()};
    if (other == kPair) port.pair = "1,2";
    return {port, port, WaitingPort()};
  }

  void hear(int line) {
    const std::string sent = bench_.sent(line);
    if (sent.empty() || row_.addressee == nullptr || line == mute) return;
    for (std::size_t at = 0; at <= sent.size();) {
      const std::size_t end = std::min(sent.find(" | ", at), sent.size());
      const Frame frame = FromHex(sent.substr(at, end - at));
      at = end + 3;
      if (said) said('>', frame);
      if (givesBack) replies_.push_back({time_, line, frame});
      patience > 0 ? waiting_.push_back(frame) : take(line, frame);
    }
  }

  // By a gateway, to the device.
  void pass() {
    const Frame frame = waiting_.front();
    waiting_.pop_front();
    const std::size_t before = replies_.size();
    take(0, frame);
    ready_ = time_ + patience;
    if (replies_.size() > before) {
      if (replies_.back().due <= ready_) return void(ready_ = replies_.back().due);
      replies_.pop_back();
    }
    if (row_.silence != nullptr) replies_.push_back({ready_, 0, row_.silence(frame)});
  }

  void take(int line, const Frame& frame) {
    const int device = row_.addressee(frame);
    const bool isDeaf = deafOne == 0 || deafOne == device;
    if (device == 0 || (isDeaf && time_ < hears_[deafToAll ? 0 : device])) return;
    ++turns[device];
    if (device == 3) lastTurn_ = time_;
    const bool operates = row_.operates != nullptr && row_.operates(frame);
    if (operates) operated += static_cast<char>('0' + device);
    if (dead.contains(device) || ignores(frame)) return;
    const double delay = delays ? delays(device) : 0;
    if (delay < 0) return;
    int says = device;
    if (tellsRequests) {
      const auto known = std::ranges::find(requests_, frame);
      says = 1 + static_cast<int>(known - requests_.begin());
      if (known == requests_.end()) requests_.push_back(frame);
    }
    const bool first = !operates && firstIsError && greeted_.insert(device).second;
    const bool refuses = first || asksForRefused(frame);
    if (!refuses && !refused.empty() && device == row_.addressee(refused) &&
        std::exchange(loses, false))
      return;
    const Frame reply = refuses ? row_.refusal(frame) : row_.answer(frame, says);
    if (reply.empty()) return;
    const double due =
        time_ + latency + delay + (operates ? operating : 0) + (line == slow ? 0.4 : 0);
    answered_ = pace > 0 ? std::max(due, answered_ + pace) : due;
    replies_.push_back({answered_, line, reply});
    if (deaf > 0) hears_[deafToAll ? 0 : device] = answered_ + deaf;
  }

  Frame asksFor(const Frame& request) const {
    return row_.asksFor != nullptr ? row_.asksFor(request) : request;
  }

  bool ignores(const Frame& request) {
    if (row_.operates != nullptr && row_.operates(request)) return false;
    const Frame what = asksFor(request);
    if (!what.empty()) asked.insert(what);
    return !what.empty() && what == unanswered;
  }

  // Modbus and SPA-bus say first what is read, and then how much.
  bool asksForRefused(const Frame& request) const {
    const auto what = static_cast<std::ptrdiff_t>(row_.what);
    const Frame asked = asksFor(request);
    return std::ssize(refused) > what && std::ssize(asked) > what &&
           std::equal(asked.begin(), asked.begin() + what, refused.begin());
  }

  // On whichever lines are open. The twin hears what a stand-by doesn't.
  void report() {
    if (time_ < nextReports_ || GetFendTxdFlag() <= 0) return;
    nextReports_ = time_ + 1;
    for (int kind = 0; kind < std::ssize(row_.reports); ++kind)
      for (int device = 1; device <= 3 && kind != untold; ++device)
        for (int line = 0; line < lines_ && !dead.contains(device); ++line)
          if (SioParam[line].OpenFlag == kPortOpen && line != mute)
            bench_.receive(row_.reports[kind](device), line);
  }

  const LawRow& row_;
  PortBench bench_;
  const int lines_;
  double time_ = 0, nextReports_ = 0, lastTurn_ = 0, answered_ = 0, ready_ = 0;
  double hears_[kMostDevices + 1] = {};  // again, from then on
  std::deque<Frame> waiting_;
  std::set<int> greeted_;
  std::vector<Reply> replies_;
  std::vector<Frame> requests_;
};
