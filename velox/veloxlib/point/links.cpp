#include "point/links.h"

#include <array>
#include <memory>
#include <new>
#include <unordered_map>
#include <vector>

#include "base/time/xtime.h"
#include "point/pointimage.h"
#include "point/pointimage_writes.h"
#include "records/state.h"

namespace {

// The points of a pair are its main port's, whichever line a forwarding point names.
DWORD SourceKey(WORD port, WORD point) {
  const int owner = IsCollecting(port) ? MasterOf(port) : -1;
  return (owner < 0 ? DWORD{port} : static_cast<DWORD>(owner)) << 16 | point;
}

// The forwarding points of one table, chained by their source.
class FeedIndex {
 public:
  // Learns the table when it isn't the one known.
  void Follow(const POINT_KIND& kind, const SIO_PARAM_VELOX_DEF& velox) {
    const auto* table = LoadAt<const BYTE*>(&velox, kind.tableAt);
    const int count = LoadAt<WORD>(&velox, kind.countAt);
    if (table == table_ && count == static_cast<int>(points_.size())) return;
    table_ = table;
    first_.clear();
    points_.assign(table ? count : 0, {});
    if (table == nullptr) return;
    for (int i = static_cast<int>(points_.size()) - 1; i >= 0; --i) {
      const BYTE* record = table + std::size_t{kind.provSize} * i;
      const WORD port = LoadAt<WORD>(record, kSourcePortAt);
      const WORD source = LoadAt<WORD>(record, kSourcePointAt);
      // A point that was never set up only looks fed by the first point of the first port.
      if (port != 0 || source != 0 || record[kProvEnableAt]) Enter(i, SourceKey(port, source));
    }
  }

  void Move(int point, DWORD source) {
    if (points_[point].chained) Leave(points_[point]);
    Enter(point, source);
  }

  template <class Visit>
  void ForEach(DWORD source, Visit&& visit) const {
    const auto found = first_.find(source);
    if (found == first_.end()) return;
    for (int i = found->second; i >= 0; i = points_[i].next) visit(i);
  }

 private:
  struct NODE {
    DWORD source = 0;
    int next = -1;
    int previous = -1;
    bool chained = false;
  };

  void Leave(const NODE& node) {
    if (node.next >= 0) points_[node.next].previous = node.previous;
    if (node.previous >= 0)
      points_[node.previous].next = node.next;
    else if (node.next >= 0)
      first_[node.source] = node.next;
    else
      first_.erase(node.source);
  }

  void Enter(int point, DWORD source) {
    const auto [first, fresh] = first_.try_emplace(source, point);
    points_[point] = {source, fresh ? -1 : first->second, -1, true};
    if (fresh) return;
    points_[first->second].previous = point;
    first->second = point;
  }

  const BYTE* table_ = nullptr;
  std::vector<NODE> points_;
  std::unordered_map<DWORD, int> first_;
};

struct EVENT_AHEAD {
  double since, read;  // when its point was read last
  int changes;         // that events have told, and the state is still to show
};

struct BESIDE_TABLES {
  std::array<FeedIndex, PNT_SAM + 1> feeds;  // by kind
  std::vector<bool> knownStates;
  std::unordered_map<int, EVENT_AHEAD> eventsAhead;         // by digital points
  std::array<std::vector<bool>, PNT_SAM + 1> withoutValue;  // by kind
  double takenOverAt = 0;
  HEARING hearing{};
  std::vector<std::unique_ptr<SOE_DATA_BUFF_DEF>> soeRings;
  std::vector<std::unique_ptr<SOA_DATA_BUFF_DEF>> soaRings;
};
std::array<BESIDE_TABLES, kMaxPorts> Beside;

template <class RING>
RING* NewRing(std::vector<std::unique_ptr<RING>>& rings) {
  std::unique_ptr<RING> ring(new (std::nothrow) RING());
  if (!ring) return nullptr;
  rings.push_back(std::move(ring));
  return rings.back().get();
}

}  // namespace

int RegisterLink(const POINT_KIND& kind, BYTE* source, WORD provport, WORD provpoint) {
  for (int i = 0; i < kProvLinks; ++i) {
    const std::size_t at = kind.linksAt + i * sizeof(PROV_PNT);
    const auto link = LoadAt<PROV_PNT>(source, at);
    if (link.Enable && link.PortNo != provport) continue;
    StoreAt(source, at, PROV_PNT{provport, provpoint, 1});
    return 1;
  }
  return 0;
}

void SetSource(const POINT_KIND& kind, int provport, int point, BYTE* record, WORD sourcePort,
               WORD sourcePoint) {
  if (kind.kind != PNT_FIX) {  // a setting's link names its forwarding setting itself
    FeedIndex& feeds = Beside[provport].feeds[kind.kind];
    feeds.Follow(kind, *SioParam[provport].m_psVelox);
    feeds.Move(point, SourceKey(sourcePort, sourcePoint));
  }
  StoreAt(record, kSourcePortAt, sourcePort);
  StoreAt(record, kSourcePointAt, sourcePoint);
}

void ForEachFedPoint(const POINT_KIND& kind, int provport, int port, int point, int last,
                     const std::function<void(int)>& visit) {
  FeedIndex& feeds = Beside[provport].feeds[kind.kind];
  feeds.Follow(kind, *SioParam[provport].m_psVelox);
  feeds.ForEach(SourceKey(static_cast<WORD>(port), static_cast<WORD>(point)), [&](int i) {
    if (i <= last) visit(i);
  });
}

void MarkFedPoints(const POINT_KIND& kind, int provport, int port, int point, int last) {
  BYTE* table = LoadAt<BYTE*>(SioParam[provport].m_psVelox, kind.tableAt);
  ForEachFedPoint(kind, provport, port, point, last, [&kind, table](int i) {
    table[std::size_t{kind.provSize} * i + kind.provChangeAt] = 1;
  });
}

bool IsStateKnown(int port, int point) {
  const std::vector<bool>& known = Beside[port].knownStates;
  return point < std::ssize(known) && known[point];
}

bool NoteStateKnown(int port, int point) {
  std::vector<bool>& known = Beside[port].knownStates;
  if (point >= static_cast<int>(known.size())) known.resize(SioParam[port].m_psVelox->DiNum);
  const bool before = known[point];
  known[point] = true;
  return before;
}

void NoteEventAhead(int port, int point, bool ahead) {
  auto& events = Beside[port].eventsAhead;
  int changes = IsEventAhead(port, point) ? events[point].changes : 0;
  changes += changes % 2 != ahead;
  if (changes != 0)
    events[point] = {TimeEx2(), TimeEx2(), changes};
  else
    events.erase(point);
}

void ForgetEventsAhead(int port, int point) { Beside[port].eventsAhead.erase(point); }

bool IsEventAhead(int port, int point) {
  constexpr double kStateFollows = 30;  // seconds
  const int owner = IsCollecting(port) ? MasterOf(port) : -1;
  if (owner < 0) return false;
  const auto event = Beside[owner].eventsAhead.find(point);
  return event != Beside[owner].eventsAhead.end() &&
         event->second.read - event->second.since < kStateFollows;
}

void NoteStateRead(int port, int point, bool changed) {
  auto& ahead = Beside[port].eventsAhead;
  const auto event = ahead.find(point);
  if (event == ahead.end()) return;
  event->second.read = TimeEx2();
  if (changed && --event->second.changes == 0) ahead.erase(event);
}

void NoteNoValue(PNT_KIND kind, int port, int point) {
  std::vector<bool>& points = Beside[port].withoutValue[kind];
  if (point >= std::ssize(points)) points.resize(point + 1);
  points[point] = true;
}

bool IsWithoutValue(PNT_KIND kind, int port, int point) {
  const std::vector<bool>& points = Beside[port].withoutValue[kind];
  return point < std::ssize(points) && points[point];
}

void ListenAnew() {
  for (BESIDE_TABLES& tables : Beside) {
    tables.withoutValue = {};
    tables.takenOverAt = TimeEx2();
    tables.hearing = {tables.takenOverAt, 0};
  }
}

double TakenOverAt(int port) { return Beside[port].takenOverAt; }

HEARING HearingOf(int port) {
  const int owner = IsCollecting(port) ? MasterOf(port) : -1;
  return Beside[owner < 0 ? port : owner].hearing;
}

void NoteWord(int port) {
  HEARING& hearing = Beside[port].hearing;
  if (hearing.firstWord == 0) hearing.firstWord = TimeEx2();
}

SOE_DATA_BUFF_DEF* NewSoeRing(int port) { return NewRing(Beside[port].soeRings); }
SOA_DATA_BUFF_DEF* NewSoaRing(int port) { return NewRing(Beside[port].soaRings); }

void ForgetPointLinks(int commid) {
  if (commid < 0 || commid >= kMaxPorts) return;
  Beside[commid] = {};
  Beside[commid].hearing.since = TimeEx2();
}
