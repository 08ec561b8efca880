// The points that each request of a device brings. One that is refused from now on, or isn't
// answered any more, loses them, though the device lives:
//
//     kit::BroughtBy(commid, device).asked(commid, request, now, offline);  // when it leaves
//     {
//       const auto storing = kit::BroughtBy(commid, device).by(request);    // while it is stored
//       kit::WriteRaw(commid, PNT_AI, ...);                     // and all other writes of image.h
//     }
//
// Any number will do for a request. Either line of a pair may bring them.
#pragma once

#include <array>
#include <map>
#include <utility>
#include <vector>

#include "driverkit/setup/pairmemory.h"
#include "records/points.h"

namespace kit {

// Runs of points, of each kind.
class NotedPoints {
 public:
  void add(PNT_KIND kind, int point) {
    if (point < 0 || (kind != PNT_AI && kind != PNT_DI && kind != PNT_PI)) return;
    auto& runs = runs_[Place(kind)];
    if (!runs.empty() && point >= runs.back().first && point <= runs.back().second) {
      if (point == runs.back().second) ++runs.back().second;
    } else {
      runs.emplace_back(point, point + 1);
    }
  }
  bool empty() const;
  void clear();
  void markInvalid(int commid) const;

 private:
  static std::size_t Place(PNT_KIND kind) { return kind == PNT_AI ? 0 : kind == PNT_DI ? 1 : 2; }

  std::array<std::vector<std::pair<int, int>>, 3> runs_;  // first, and one behind the last
};

class BroughtPoints {
  struct Request {
    NotedPoints points;
    int tries = 0;  // since it brought them last
    double since = 0;
    bool valid = false;
  };

 public:
  // Writes of this thread belong to the request until it goes.
  class Storing {
   public:
    explicit Storing(Request& request);
    ~Storing();
    Storing(const Storing&) = delete;
    Storing& operator=(const Storing&) = delete;

   private:
    Request& request_;
  };

  // Two tries that have brought nothing, and silence for that long, make them invalid.
  void asked(int commid, int request, double now, double silence);
  Storing by(int request) { return Storing(requests_[request]); }

 private:
  std::map<int, Request> requests_;
};

inline BroughtPoints& BroughtBy(int commid, int device) {
  return OfPair<BroughtPoints>(commid, device);
}

// The writer's side: what image.h writes is noted here.
extern thread_local NotedPoints* noted;
inline void Note(PNT_KIND kind, int point) {
  if (noted != nullptr) noted->add(kind, point);
}

}  // namespace kit
