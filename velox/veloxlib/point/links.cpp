#include "point/links.h"

#include <array>
#include <unordered_map>
#include <vector>

#include "point/eventqueue.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "point/pointimage_writes.h"
#include "records/state.h"

namespace {

DWORD KeyOf(int port, int point) { return static_cast<DWORD>(port) << 16 | point; }

// The points of a pair are its main port's, whichever line a forwarding point names.
DWORD SourceKey(WORD port, WORD point) {
  const int owner = IsCollecting(port) ? MasterOf(port) : -1;
  return KeyOf(owner < 0 ? port : owner, point);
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

std::array<std::array<FeedIndex, PNT_SAM + 1>, kMaxPorts> Feeds;  // by port and kind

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
    FeedIndex& feeds = Feeds[provport][kind.kind];
    feeds.Follow(kind, *SioParam[provport].m_psVelox);
    feeds.Move(point, SourceKey(sourcePort, sourcePoint));
  }
  StoreAt(record, kSourcePortAt, sourcePort);
  StoreAt(record, kSourcePointAt, sourcePoint);
}

void ForEachFedPoint(const POINT_KIND& kind, int provport, int port, int point, int last,
                     FunctionRef<void(int)> visit) {
  FeedIndex& feeds = Feeds[provport][kind.kind];
  feeds.Follow(kind, *SioParam[provport].m_psVelox);
  feeds.ForEach(KeyOf(port, point), [&](int i) {
    if (i <= last) visit(i);
  });
}

void MarkFedPoints(const POINT_KIND& kind, int provport, int port, int point, int last) {
  BYTE* table = LoadAt<BYTE*>(SioParam[provport].m_psVelox, kind.tableAt);
  ForEachFedPoint(kind, provport, port, point, last, [&kind, table](int i) {
    table[std::size_t{kind.provSize} * i + kind.provChangeAt] = 1;
  });
}

void ForgetPointLinks(int commid) {
  if (commid < 0 || commid >= kMaxPorts) return;
  Feeds[commid] = {};
  ForgetKnown(commid);
  ForgetUntold(commid);
}
