#include "point/pointimage_names.h"

#include <algorithm>

#include "base/bytes.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_writes.h"
#include "records/state.h"
#include "records/unitname.h"

namespace {

// Adds those of `count` points from `first` on that bear the name. False when none does.
bool AddNamed(std::vector<NamedPoint>& found, PNT_KIND kind, int port, int first, int count,
              std::string_view name) {
  bool any = false;
  for (int i = first; i < first + count; ++i) {
    const BYTE* record = StoredPoint(*KindOf(kind), port, i, 0);
    if (!record) break;
    const auto* text = reinterpret_cast<const char*>(record);  // every record starts with it
    if (std::string_view(text, strnlen(text, sizeof(AI_DEF::name))) != name) continue;
    const NamedPoint point{port, kind, i};
    any = true;
    if (std::ranges::none_of(found, [&](const auto& other) { return other.isSame(point); }))
      found.push_back(point);
  }
  return any;
}

}  // namespace

bool NamedPoint::isSame(const NamedPoint& other) const {
  return kind == other.kind && point == other.point && MasterOf(port) == MasterOf(other.port);
}

std::vector<NamedPoint> FindNamedPoints(std::string_view name) {
  std::vector<NamedPoint> found;
  for (int n = 0; n < iValidPortNum; ++n) {
    const int port = ValidPort[n];
    if (!IsCollecting(port)) continue;
    const SIO_PARAM_VELOX_DEF& velox = *SioParam[port].m_psVelox;
    if (!velox.rtumeasurePtr) continue;
    int ai = 0;
    int di = 0;
    for (int d = 0; d < velox.rtu_num; ++d) {
      const RTUMEASUREDEF& device = velox.rtumeasurePtr[d];
      std::string_view rest = name;
      std::string owner = UnitName(device);
      if (!rest.starts_with(owner)) owner = TextOf(device.rtu_name);  // as the tool writes it
      if (rest.starts_with(owner) && rest.substr(owner.size()).starts_with('_')) {
        rest.remove_prefix(owner.size() + 1);
        if (!AddNamed(found, PNT_AI, port, ai, device.rtu_ainum, rest))
          AddNamed(found, PNT_DI, port, di, device.rtu_dinum, rest);
      }
      ai += device.rtu_ainum;
      di += device.rtu_dinum;
    }
  }
  return found;
}

std::optional<NamedPoint> FindNamedPoint(std::string_view name) {
  const std::vector<NamedPoint> found = FindNamedPoints(name);
  return found.empty() ? std::nullopt : std::optional(found.front());
}

int get_according_point_by_name_complex(int /*commid*/, const char* name, int* master_port,
                                        int* pnt_type) {
  const auto found = name && master_port && pnt_type ? FindNamedPoint(name) : std::nullopt;
  if (!found) return -1;
  *master_port = found->port;
  *pnt_type = found->kind;
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[found->port].m_psVelox;
  if (found->kind == PNT_AI) {
    const AI_DEF& point = static_cast<const AI_DEF*>(velox.AiPtr)[found->point];
    return point.AoCtrlEnable ? point.AoCtrlNo : -1;
  }
  const DI_DEF& point = static_cast<const DI_DEF*>(velox.DiPtr)[found->point];
  return point.CtrlEnable ? point.ControlNo : -1;
}
