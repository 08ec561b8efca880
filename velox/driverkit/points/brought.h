// The book of a device's points: which request or report brought each of them last. What isn't told
// any more turns invalid, though the device lives; and when it is silent, all of its points do.
//
//     kit::BroughtBy(commid, device).asked(commid, request, now, offline);  // when it leaves
//     {
//       const auto storing = kit::BroughtBy(commid, device).by(request);    // while it is stored
//       kit::WriteRaw(commid, PNT_AI, ...);                     // and all other writes of image.h
//     }
//     const auto storing = kit::BroughtBy(commid, device).told(kind);       // a report, unasked
//     const auto storing = kit::BroughtBy(commid, device).told(kind, data); // or when it has moved
//     const auto storing = kit::BroughtBy(commid, device).changes();        // it tells these only
//
// Any number will do for a request that brings the same points each time, and for a kind of reports
// that come again and again. Points that only events bring never age. Either line of a pair may
// bring them all. Two channels have books of their own: what the other one still brings stays
// valid. The roll call looks at what comes unasked, and at silent devices.
#pragma once

#include <compare>
#include <map>
#include <span>
#include <vector>

#include "driverkit/points/share.h"
#include "driverkit/setup/pairmemory.h"
#include "records/points.h"

namespace kit {

// Runs of points, of each kind.
class NotedPoints {
 public:
  void add(PNT_KIND kind, int point);
  void add(PNT_KIND kind, const Share& points) {
    if (!points.empty()) runs_.push_back({kind, points.at(0), points.at(0) + points.count()});
  }
  void clear() { runs_.clear(); }
  bool empty() const { return runs_.empty(); }
  void markInvalid(int commid) const;

  // What was added in any order has an order from then on, which the others need.
  void sort();
  void join(const NotedPoints& others);
  bool meets(const NotedPoints& others) const;
  void remove(const NotedPoints& others);
  bool operator==(const NotedPoints&) const = default;

 private:
  struct Run {
    PNT_KIND kind;
    int first, end;  // and one behind the last
    auto operator<=>(const Run&) const = default;
  };
  std::vector<Run> runs_;
};

class BroughtPoints {
  enum Bringer : BYTE { kRequest, kReport, kChange };
  static constexpr double kTogether = 1;

  struct Report {
    double together = kTogether;
    std::size_t says = 0;  // a hash of it; 0: it goes by the clock, whatever it says
  };

 public:
  // While a Storing stands, what its thread writes belongs to the bringer.
  class Storing {
   public:
    Storing(BroughtPoints& book, Bringer bringer, int number, Report report);
    ~Storing();
    Storing(const Storing&) = delete;
    Storing& operator=(const Storing&) = delete;

   private:
    friend void Note(PNT_KIND kind, int point);
    friend void NoteEvent(int point);

    BroughtPoints& book_;
    const Bringer bringer_;
    const int number_;
    const Report report_;
    NotedPoints points_, changed_;
    Storing* const outer_;
  };

  // Two tries that have brought nothing, and silence for that long, make them invalid.
  void asked(int commid, int request, double now, double silence);
  Storing by(int request) { return {*this, kRequest, request, {}}; }
  // What comes within `together` seconds is one report, in parts or repeated.
  Storing told(int kind, double together = kTogether) { return {*this, kReport, kind, {together}}; }
  // Some devices tell this by the clock, and others only when it has moved. Who says the same again
  // and again goes by the clock; who doesn't may have nothing new, and is never late.
  Storing told(int kind, std::span<const BYTE> says);
  Storing changes() { return {*this, kChange, 0, {}}; }
  // Something that such a report says has moved, and was told alone. All else is as it was.
  void toldChanges(int kind);
  // What the device tells now it may have told before, and that is no habit.
  void linkedAnew();

  // `seconds` have passed since the last look, in which the device could be heard. A report is
  // late after three of its usual pauses, and never within the time that a device may be silent.
  void look(int commid, double seconds, double silence);
  // The device is silent.
  void lose(int commid);
  void markInvalid(int commid, NotedPoints points) const;

 private:
  // What came together.
  struct Batch {
    NotedPoints points;
    int tries = 0;  // of its request since then
    double since = 0;
    double age = 0, usual = 0;  // of a report, in seconds
    int pauses = 0;             // that the usual one was learnt from
    std::size_t says = 0;       // the last report
    bool valid = true;

    void heard(const Report& report);
  };

  void store(Bringer bringer, int number, NotedPoints& points, const Report& report);
  void expire(int commid, Batch& batch);

  friend BroughtPoints& BroughtBy(int commid, int device);

  std::map<std::pair<Bringer, int>, std::vector<Batch>> bringers_;
  NotedPoints changed_;
  int device_ = 0;
  double askedSince_ = -1;  // the change-over of front ends behind which it has been asked
};

inline BroughtPoints& BroughtBy(int commid, int device) {
  BroughtPoints& book = OfPair<BroughtPoints>(commid, device);
  book.device_ = device;
  return book;
}

// The writers' side: what image.h and events.h write is noted here.
void Note(PNT_KIND kind, int point);
void NoteEvent(int point);

}  // namespace kit
