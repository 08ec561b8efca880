// Who of a port's devices answers, and whom it may ask now. Nearly every master calls the roll (see
// watch.h), whatever the order of its requests:
//
//     struct Meters {                              // as in schedule.h
//       int devices();
//       kit::DeviceWatch& watch(int i);
//       void silent(int i);                        // optional: it has just gone offline
//       double offline(int i);                     // only where each has a time of its own
//     };
//     if (!port.roll.call(commid, now, meters)) return;          // on every tick
//     if (port.roll.mayAsk(now, i, watch)) {                      // while no answer is awaited,
//       Queue(...);
//       port.roll.asked(now, i, watch, request);                  // and behind the request
//     }
//     port.roll.answered(now, i, watch);                          // a good reply of device i
//     port.roll.refused(now, i, watch);                           // it lives, but brings nothing
//     port.roll.missed(i);                                        // none came, repeats included
//
// A device is silent when it has owed an answer for its time, or when its line has been closed for
// as long. One that waits for its turn isn't. When a silent one is tried again, tries.h says.
//
// A request is named when it brings the same points each time, so that these turn invalid when it
// brings them no more; its answer is stored under the same number (see points/brought.h). What
// leaves through an exchange is named there.
#pragma once

#include <memory>
#include <vector>

#include "driverkit/devices/tries.h"
#include "driverkit/devices/watch.h"
#include "driverkit/points/brought.h"

namespace kit {

class RollCall {
 public:
  StatusPoints status;
  double offline = 30;   // seconds of silence that take a device offline
  double rest = 180;     // seconds before an offline device is tried again
  bool listens = false;  // the devices report by themselves, so their silence always counts

  // False when nobody may be asked: the line is closed or in reserve, or the twin collects.
  template <class Devices>
  bool call(int commid, double now, Devices&& devices) {
    begin(commid, now, devices.devices());
    const double unseen = untilLook();
    for (int i = 0; i < devices.devices(); ++i) {
      DeviceWatch& watch = devices.watch(i);
      double limit = offline;
      if constexpr (requires { devices.offline(i); }) limit = devices.offline(i);
      if (unseen > 0) BroughtBy(commid, i).look(commid, unseen, limit);
      if (!judge(i, now, watch, limit)) continue;
      status.show(i, false);
      BroughtBy(commid, i).lose(commid);
      if constexpr (requires { devices.silent(i); }) devices.silent(i);
    }
    return line_ == Line::kOpen;
  }
  bool standsBy() const { return line_ == Line::kStandby; }

  bool mayAsk(double now, int i, DeviceWatch& watch);
  static constexpr int kUnnamed = -1;
  void asked(double now, int i, DeviceWatch& watch, int request = kUnnamed);
  void answered(double now, int i, DeviceWatch& watch);
  void refused(double now, int i, DeviceWatch& watch);  // its status point stays as it is
  // It is busy, or a gateway whose queue is full: that is no sign of life of one that `owes` other
  // answers, and hasn't tried one that doesn't answer. Who is alone on the port says so himself,
  // unless he has missed an answer.
  void busy(double now, int i, DeviceWatch& watch, bool owes);
  void missed(int i);
  // Nobody who answers has anything to be asked: the others needn't wait for them.
  void nobodyWaits();

  // Commands leave before all requests. So a device that doesn't answer gets one, and the next
  // when the others have had their turns behind it. False: refuse it.
  bool takesCommand(int i, const DeviceWatch& watch);
  // It doesn't answer, and others do: they shouldn't wait for it longer than they must.
  bool seemsDead(int i, const DeviceWatch& watch) const;

 private:
  enum class Line : BYTE { kReserve, kClosed, kStandby, kOpen };
  // Of a device, on this line.
  struct Book {
    int missed = 0;            // exchanges in a row
    unsigned nextCommand = 0;  // the turn from which on it may get another one
  };
  struct Known;

  void tell(int i, const DeviceWatch& watch);  // the other line
  static Line LineOf(int commid);
  void begin(int commid, double now, int devices);
  void watchRequests(const SIO_PARAM_VELOX_DEF& line);
  bool judge(int i, double now, DeviceWatch& watch, double limit);
  bool isExpected(const DeviceWatch& watch) const;
  bool hasMissed(int i, const DeviceWatch& watch) const;
  double untilLook();  // at the points that come unasked: the seconds since the last one, or 0

  int commid_ = -1;
  Line line_ = Line::kClosed;
  double last_ = 0, step_ = 0;  // the last call, and the seconds since the one before
  double unseen_ = 0;           // on the open line since the last look
  std::shared_ptr<std::vector<Known>> pair_;
  bool reads_ = true;  // the other line knows better than this one
  std::vector<Book> books_;
  int live_ = 0, counted_ = 0;  // devices online, and those counted so far in this call
  int owing_ = 0;               // of these, that owe an answer
  bool busy_ = false;           // a request or a command is under way
  int asked_ = -1;              // the last one
  bool held_ = false;           // its request waits behind commands
  Tries tries_;                 // of devices that aren't online
  bool allAnswered_ = false;    // the others, when the last one began
  bool hungUp_ = false;         // the line has just closed on a request for a silent device
  double closed_ = 0;           // when it did
  unsigned turns_ = 0;          // that those online have had
  double idle_ = 0;             // seconds without a request
};

}  // namespace kit
