// The one walk over a device's points: analogs, then digitals, then counters, each with its
// name, state, value and time.
//
//     for (const Point& point : PointsOf(port, device))
//       if (point.valid) list.push(Json::Object().add(point.name, point.number()));
//
// Names are UTF-8. A point whose source doesn't exist is invalid and reads 0.
#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "driverkit/points/source.h"
#include "drivers/cloud/mqtt_pubsub/orders.h"
#include "drivers/cloud/mqtt_pubsub/port.h"

namespace pubsub {

struct Point : kit::Source {
  PNT_KIND kind = PNT_AI;
  int place = 0;   // in the device's run of its kind, from 0
  int served = 0;  // in the port's table

  bool digital() const { return kind == PNT_DI; }
  // As documents show it: a digital point's status, another one's value.
  double number() const { return byKind<double>(value, status, reading()); }
  double scaledNumber() const { return byKind<double>(scaled(), status, scaledReading()); }
  double state() const { return valid ? 1 : 0; }
  // The one of three that belongs to its kind.
  template <class T>
  T byKind(T analog, T digital, T counter) const {
    return kind == PNT_AI ? analog : kind == PNT_DI ? digital : counter;
  }
  // Its name, or for want of one "0001号遥测点", "0001号遥信点" or "0001号电度点".
  std::string nameOrNumbered() const;
  // Its name, or "ai_3a1", "di_3d1" or "pi_3p1" for the first of its kind on port 3.
  std::string nameOrLabel(const Port& port) const;
};

using Kinds = std::initializer_list<PNT_KIND>;
std::vector<Point> PointsOf(const Port& port, const Device& device,
                            Kinds kinds = {PNT_AI, PNT_DI, PNT_PI});

// The tables that the port serves, with their change flags: of a pair, its master's.
SIO_PARAM_VELOX_DEF& ServedTables(const Port& port);
// Whether the point has changed since its change was told to be done with. Documents have no sign
// for one that has turned invalid, so its change waits until it is valid again, unless an old value
// has arrived behind a newer one.
bool HasChanged(const Port& port, const Point& point);
void ForgetChange(Port& port, const Point& point);

// What a document says of points. Should it arrive late, those that show something else by then
// count as changed again, and what they show now follows it.
class Said {
 public:
  explicit Said(const std::vector<Point>& points);
  bool changeAgain(const Port& port) const;  // true when there are any

 private:
  struct Number {
    PNT_KIND kind;
    int served;
    double number;
  };
  std::vector<Number> numbers_;
};

// The number of the set point behind an analog point, from 0, for the log.
int SetPointNumberOf(const kit::Source& source);
// Whether the point has a control or a set point.
bool TakesCommands(const Point& point);

// The port that the point comes from communicates.
bool IsSourceUp(const kit::Source& source);
// The device isn't heard: its first point, analogs before digitals before counters, comes from a
// port that doesn't communicate, or none of its points is valid. Some flavours then publish nothing
// of it. Points without a source and those that an expression computes are passed over, unless it
// has no others.
bool IsSilent(const Port& port, const Device& device);

// A message may name a thousand points. While one of these lives, a port's points are sorted by
// name behind the first few searches, in place of looking through all of them each time.
struct NamesAtHand {
  NamesAtHand();
  ~NamesAtHand();
  NamesAtHand(const NamesAtHand&) = delete;
  NamesAtHand& operator=(const NamesAtHand&) = delete;
};

// The first forwarding point of the port that has this name, for a command; the console shows
// the search. `kind` is PNT_AI or PNT_DI.
std::optional<kit::Source> get_according_point_by_name(const Port& port, std::string_view name,
                                                       PNT_KIND kind);
// The same among the points of one device.
std::optional<kit::Source> get_according_point_by_name(const Port& port, const Device& device,
                                                       std::string_view name, PNT_KIND kind);
// The same for a command that should reach one of several devices, which have the same names when
// they are of one model. `addressed` says how surely a device is meant; 0: nothing speaks for it.
// A name that no addressed device has must be one device's alone: the log tells when it moves that
// one in place of a device that has points of its own.
std::optional<kit::Source> PointMeant(const Port& port, std::string_view name, PNT_KIND kind,
                                      const std::function<int(const Device&)>& addressed,
                                      Orders& orders);
// The commands by name that move something when they come on the device's topic, for the column
// `obeyed`. A device without points obeys for its port.
std::vector<std::string> CommandsByName(const Port& port, const Device& device, Kinds kinds,
                                        const std::string& topic);

}  // namespace pubsub
