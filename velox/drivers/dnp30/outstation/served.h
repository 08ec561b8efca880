// The forwarding points that an outstation serves, and the objects that tell them. An answer
// grows by fragments: no object is cut in two.
#pragma once

#include <deque>
#include <vector>

#include "driverkit/setup/pairmemory.h"
#include "drivers/dnp30/objects.h"
#include "drivers/dnp30/port.h"
#include "records/points.h"
#include "records/ports.h"
#include "records/state.h"

// The tables that a port serves and the queue of its events: of a pair, those of its master port.
int ServedPort(int commid);
inline SIO_PARAM_VELOX_DEF& ServedTables(int commid) {
  return *SioParam[ServedPort(commid)].m_psVelox;
}

// What was told in vain on either line.
inline HELD& HeldBy(int commid) { return kit::OfPair<HELD>(commid, -1); }
bool HaveEvents(int commid);

inline constexpr std::size_t kAnswerRoom = kMostResponse - 4;  // behind control and indications

class ServedAnswer {
 public:
  struct Part {
    std::vector<BYTE> room = std::vector<BYTE>(kAnswerRoom);
    ByteWriter out{room.data(), room.size()};
    TOLD told;
  };

  // A master that never confirms gets no second fragment, so what changes has to fit into one.
  explicit ServedAnswer(bool confirmed) : confirmed_(confirmed) { next(); }
  Part& part() { return parts_.back(); }
  void next() {
    if (parts_.empty() || part().out.size() != 0) parts_.emplace_back();
  }
  bool empty() const { return parts_.front().out.size() == 0; }
  std::deque<Part>& parts() { return parts_; }

  // How many objects go into this fragment behind a header, each with so many bytes of index.
  int fits(const dnp3::ObjectType& type, int header, int index);
  // How many changes or events may be told at once, and telling them: put(part, number) writes one.
  int takes(const dnp3::ObjectType& type);
  template <class Put>
  void putIndexed(const dnp3::ObjectType& type, int count, Put&& put);
  bool holds(std::size_t bytes) { return bytes + kSpare < part().out.room(); }

 private:
  static constexpr std::size_t kSpare = 20;  // at a fragment's end, where no object begins

  const bool confirmed_;
  std::deque<Part> parts_;
};

// The port's analog points, digital points or counters.
class ServedPoints {
 public:
  ServedPoints(int commid, PNT_KIND kind, DNP30DEVPARAM& station);
  ~ServedPoints();  // the port's change flag goes when no point has one any more
  ServedPoints(const ServedPoints&) = delete;
  ServedPoints& operator=(const ServedPoints&) = delete;

  int count() const { return count_; }
  // In as many fragments as they need. Points beyond the table are offline.
  void put(ServedAnswer& answer, const dnp3::ObjectType& type, int first, int last);
  void putAll(ServedAnswer& answer, const dnp3::ObjectType& type) {
    put(answer, type, 0, count_ - 1);
  }
  // Those that changed, but for states that an event has overtaken. False: none.
  bool putChanges(ServedAnswer& answer, const dnp3::ObjectType& type);
  // What was told and never confirmed has changed again.
  void takeBack(const std::vector<WORD>& points) { mark(points, kToldBefore); }
  // These are told once more, whatever the master has heard of them.
  void tellAgain(const std::vector<WORD>& points) { mark(points, kChanged); }
  std::vector<WORD> invalid() const;
  bool show(const dnp3::Object& event) const;   // its state is still the digital point's
  bool await(const dnp3::Object& event) const;  // that hasn't been read since

 private:
  enum Change : BYTE { kChanged = 1, kToldBefore = 2 };  // a point's ChangeFlag

  template <class Visit>
  void visit(int point, Visit&& visit) const;
  void mark(const std::vector<WORD>& points, Change change);
  void putObjects(ServedAnswer::Part& part, const dnp3::ObjectType& type, int first, int last,
                  bool indexed);
  dnp3::Object take(int point, TOLD& told);         // its change is told with it
  const dnp3::Object* eventAhead(int point) const;  // null: none

  const int commid_;
  SIO_PARAM_VELOX_DEF& velox_;
  PNT_KIND kind_;
  DNP30DEVPARAM& station_;
  int count_;
  bool walked_ = false;
};

// Behind a start, a master that reads changes only still has the values of before. It hears which
// points are not valid any more, when those that are have been heard.
void TellInvalidPoints(int commid, DNP30PORTPARAM& port);

// A master believes the last thing that it hears. Where that was an event, and its point is read in
// another state, that is told again.
void TellAgainBehindEvents(int commid, DNP30PORTPARAM& port);

// Time-stamped events, the oldest first. A state that was told ahead of them is told again.
void PutEvents(int commid, int device, ServedAnswer& answer);
