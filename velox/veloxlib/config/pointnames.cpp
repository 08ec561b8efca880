// The names of a port's points, one item each, kind after kind. They are kept in UTF-8.
#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "config/config.h"
#include "config/items.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"

namespace {

constexpr std::size_t kNameText = 253;
constexpr PNT_KIND kKinds[] = {PNT_AI, PNT_DI, PNT_PI, PNT_SAM, PNT_FIX};

// One program wrote a port's names, so they are judged together: a short one may pass for either.
bool AreGb2312(const std::vector<const char*>& names) {
  std::string all;
  for (const char* name : names) all.append(name).push_back(',');
  return IsGb2312(all);
}

bool IsOnlyGbCharacters(std::string_view name) {
  return std::ranges::all_of(name, [](BYTE c) { return c >= 0x80; }) && IsGb2312(name);
}

// Every point record begins with its name.
void SetName(BYTE* record, const char* item, bool gb2312) {
  char name[256] = {};
  if (!gb2312 && !IsOnlyGbCharacters(item)) {
    std::size_t length = std::min(std::strlen(item), kNameText);
    // A longer name ends before the character that doesn't fit.
    if (item[length] != 0)
      while (length > 0 && (item[length] & 0xC0) == 0x80) --length;
    std::memcpy(name, item, length);
  } else {
    GB2UTF_8(item, name, sizeof name - 1);
  }
  std::memcpy(record, name, sizeof name);
}

}  // namespace

void ReadPortMeasureName(char* ptrSour, int commid, int* infcnt, int* fieldflag, int* pntno,
                         int* /*typeflag*/, int* /*node*/, int* /*expno*/) {
  if (ptrSour == nullptr || !IsVeloxPtr(commid) || *infcnt < 0 || *pntno < 0) return;
  const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  ItemWalk items(ptrSour);
  std::vector<const char*> names;
  while (const char* item = items.Next()) {
    if (IsEnd(item)) {
      *fieldflag = SECTION_NONE;
      break;
    }
    names.push_back(item);
  }
  const bool gb2312 = AreGb2312(names);
  int surplus = 0;
  for (const char* item : names) {
    for (; *infcnt < static_cast<int>(std::size(kKinds)); ++*infcnt, *pntno = 0) {
      const POINT_KIND& kind = *KindOf(kKinds[*infcnt]);
      BYTE* table = LoadAt<BYTE*>(&port, kind.tableAt);
      if (table == nullptr || *pntno >= LoadAt<WORD>(&port, kind.countAt)) continue;
      const std::size_t size = IsForwarding(commid) ? kind.provSize : kind.recordSize;
      SetName(table + size * static_cast<std::size_t>((*pntno)++), item, gb2312);
      break;
    }
    if (*infcnt < static_cast<int>(std::size(kKinds))) continue;
    *fieldflag = SECTION_NONE;
    surplus += *item != 0;
  }
  // Behind a comma too many each point has the name of the one before it, and behind one too few
  // that of the next. Settings may go without. The second line of a pair has no points of its own.
  if (SioParam[commid].MasterPort != commid) return;
  if (surplus > 0)
    VLOG("ReadPortMeasureName: commid=%d, %d names more than the port has points\n", commid + 1,
         surplus);
  const int missing =
      port.AiNum + port.DiNum + port.PiNum + port.SamNum - static_cast<int>(names.size());
  if (missing > 0 && !names.empty())
    VLOG("ReadPortMeasureName: commid=%d, %d names fewer than the port has points\n", commid + 1,
         missing);
}
