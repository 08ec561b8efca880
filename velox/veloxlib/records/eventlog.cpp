#include "records/eventlog.h"

#include <cstdio>
#include <string>

#include "base/bytes.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "records/state.h"

void zvq_log(int commid, int devidx, const char* code, const char* content) {
  if (!IsVeloxPtr(commid)) return;
  const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  DAY_TIME t{};
  if (port.rtumeasurePtr == nullptr || devidx < 0 || devidx >= port.rtu_num || !GetLocalTimeEx(&t))
    return;
  const std::string unit(TextOf(port.rtumeasurePtr[devidx].rtu_name));
  char name[32];
  std::snprintf(name, sizeof name, "/%d-%02d-%02d.log", t.Year, t.Month, t.Day);
  FILE* file = std::fopen((FilePath(paths::kOptFolder) + name).c_str(), "ae");
  if (file == nullptr) return;
  std::fprintf(file, "%d-%02d-%02d %02d:%02d:%02d.%03d {\"name\":\"%s_%s\",\"value\":\"%s\"}\n",
               t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec, unit.c_str(), code, content);
  std::fclose(file);
}
