#include "point/pointimage_names.h"

#include "base/bytes.h"
#include "point/pointimage.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"
#include "records/unitname.h"

namespace {

// The number of the first of `count` points from `first` on that bears the name, or -1.
int FindNamed(const POINT_KIND& kind, int port, int first, int count, std::string_view name) {
  for (int i = first; i < first + count; ++i) {
    const BYTE* record = StoredPoint(kind, port, i, 0);
    if (!record) return -1;
    const auto* text = reinterpret_cast<const char*>(record);  // every record starts with it
    if (std::string_view(text, strnlen(text, sizeof(AI_DEF::name))) == name) return i;
  }
  return -1;
}

}  // namespace

std::optional<NamedPoint> FindNamedPoint(std::string_view name) {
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
        if (const int i = FindNamed(*KindOf(PNT_AI), port, ai, device.rtu_ainum, rest); i >= 0)
          return NamedPoint{port, PNT_AI, i};
        if (const int i = FindNamed(*KindOf(PNT_DI), port, di, device.rtu_dinum, rest); i >= 0)
          return NamedPoint{port, PNT_DI, i};
      }
      ai += device.rtu_ainum;
      di += device.rtu_dinum;
    }
  }
  return std::nullopt;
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
