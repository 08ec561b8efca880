// What is known of each device's answers, the digital points that show it, and the report to the
// configuration tool:
//
//     report.tick(commid, now, port.devices);
//
// The roll call (rollcall.h) judges the watches. Two masters call expired() in its place: serial
// 103, where several devices share a link, and S7, whose device has threads of its own.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "base/time/xtime.h"
#include "base/types.h"
#include "driverkit/line/passed.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/items.h"

namespace kit {

// One device, as the line shows it.
struct DeviceWatch {
  enum State : BYTE { kUntried = 0, kOnline = 1, kSilent = 2 };

  State state = kUntried;
  double heard = 0;        // the last good reply
  double silentSince = 0;  // when it went silent or was tried last
  bool believed = false;   // its points hold what it said last
  bool gone = false;       // didn't answer, and is tried again from time to time
  // As the roll call counts it: whether an answer is due, and for how many seconds it has been,
  // or the line was closed.
  bool owes = false;
  double silence = 0;
  double longSilence = TimeEx2(), longSilenceEnded = 0;  // see lastSilence()

  bool online() const { return state == kOnline; }

  void answered(double now) {
    state = kOnline;
    hear(now);
    believed = true;
    gone = false;
    owes = false;
    silence = 0;
  }
  // A request left for a device that hasn't answered yet: it counts as silent until it does.
  void tried(double now) {
    state = kSilent;
    silentSince = now;
  }
  // Forgets whether it answers: the port closed, or the other front end took over. What it
  // said is believed until the silence has lasted too long.
  void forget(double now) {
    if (state != kUntried) silentSince = now;
    state = kUntried;
  }
  // Another line to the device was heard at that time.
  void hears(double time) {
    hear(time);
    believed = true;
    owes = false;
    silence = 0;
  }
  // In place of a roll call. True once, when a device that was heard has been silent for longer
  // than `limit`. A silence of more than twice the limit is a pause of the process: the watch
  // restarts.
  bool expired(double now, double limit);
  // A silent device whose rest is over is due for another try: true, and untried again.
  bool retry(double now, double rest);
  // When its last silence of a minute or more began and ended, in seconds before now. What it has
  // kept meanwhile has the times of then. A short return is no end: the line flaps.
  std::pair<double, double> lastSilence(double now) const;

 private:
  void hear(double now);
};

// The digital points that show which devices answer: device i has point first + i.
struct StatusPoints {
  int port = -1;  // from 0; below 0: none
  int first = -1;

  StatusPoints() : StatusPoints(-1, -1) {}
  StatusPoints(int port, int first);
  StatusPoints(const StatusPoints& other) : StatusPoints(other.port, other.first) {}
  StatusPoints& operator=(const StatusPoints&) = default;
  ~StatusPoints();

  // The two configuration items, which count from 1.
  static StatusPoints Read(Items& items);
  // Where those of any port begin among the points of this one, or of its pair, from `from` on;
  // INT_MAX: nowhere.
  static int NextOn(int port, int from);
  bool used() const { return port >= 0 && first >= 0; }
  bool isKnown(int device) const;  // its point is valid, or there is none
  // Written only when the point shows something else, and never as traffic of its port: a
  // dead line would look alive.
  void show(int device, bool online) const;
};

// The states of a port's devices for the configuration tool, every three seconds.
class StateReport {
 public:
  static constexpr int kMostDevices = 100;

  // True when a report was due, so that the driver can judge its line at the same pace.
  template <class Online>
  bool tick(int commid, double now, int devices, Online&& online) {
    if (!Passed(now, last_, 3.0)) return false;
    last_ = now;
    BYTE states[kMostDevices];
    const int count = std::clamp(devices, 0, kMostDevices);
    for (int i = 0; i < count; ++i) states[i] = online(i) ? 1 : 0;
    Send(commid, states, count);
    return true;
  }
  // Of devices that have a `watch`. A line whose devices have all gone silent is silent itself; on
  // a forwarding port every device has the port's state.
  template <class Device>
  void tick(int commid, double now, const std::vector<Device>& devices) {
    const bool forwards = Forwards(commid);
    const auto online = [&](int i) {
      return forwards ? SioParam[commid].Status != 0 : devices[i].watch.online();
    };
    const auto silent = [](const Device& d) { return d.watch.state == DeviceWatch::kSilent; };
    if (tick(commid, now, static_cast<int>(devices.size()), online) && !forwards &&
        std::ranges::all_of(devices, silent))
      SioParam[commid].Status = 0;
  }

 private:
  static void Send(int commid, const BYTE* states, int count);
  double last_ = 0;
};

}  // namespace kit
