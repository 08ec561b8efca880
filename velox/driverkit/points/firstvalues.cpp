#include "driverkit/points/firstvalues.h"

#include <array>

#include "driverkit/points/source.h"
#include "driverkit/setup/block.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "records/state.h"

namespace kit {
namespace {

constexpr double kLongest = 60;  // seconds

bool IsThere(int commid, PNT_KIND kind, int point, bool late) {
  if (!Forwards(commid))
    return IsPntHeard(commid, point, kind) || (late && !IsInFirstRound(commid));
  const Source source = SourceOf(commid, kind, point);
  const bool spare = source.exists && Forwards(source.port) && !source.computed;
  return source.valid || !source.exists || spare || IsPntHeard(source.port, source.point, kind) ||
         (late && !IsInFirstRound(source.port));
}

}  // namespace

bool FirstValues::there(int commid, double now, std::span<const PointRun> points) {
  const bool collects = GetFendTxdFlag() > 0;
  const double takenOver = TakenOverAt(commid);
  if ((collects && !collects_) || takenOver != takenOver_ || since_ == 0) {
    over_ = false;
    since_ = now;
    known_ = 0;
  }
  collects_ = collects;
  takenOver_ = takenOver;
  if (over_) return true;
  const bool late = now - since_ >= kLongest;
  std::size_t at = 0;
  for (const PointRun& run : points)
    for (int i = 0; i < run.count; ++i, ++at) {
      if (at < known_) continue;
      if (!IsThere(commid, run.kind, run.first + i, late)) return false;
      known_ = at + 1;
    }
  return over_ = true;
}

bool FirstValues::there(int commid, double now, std::initializer_list<PNT_KIND> kinds) {
  const auto count = [&](PNT_KIND kind) {
    if (Forwards(commid)) return ServedCount(commid, kind);
    const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
    return int{kind == PNT_AI ? tables.AiNum : kind == PNT_DI ? tables.DiNum : tables.PiNum};
  };
  std::array<PointRun, 3> runs{};
  std::size_t used = 0;
  for (const PNT_KIND kind : kinds) runs[used++] = {kind, 0, count(kind)};
  return there(commid, now, std::span(runs).first(used));
}

}  // namespace kit
