// The names of a port's points, one item each, kind after kind. They are kept in UTF-8.
#include <iterator>

#include "base/bytes.h"
#include "config/config.h"
#include "config/items.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"

namespace {

constexpr std::size_t kNameText = 253;
constexpr PNT_KIND kKinds[] = {PNT_AI, PNT_DI, PNT_PI, PNT_SAM, PNT_FIX};

// Every point record begins with its name.
void SetName(BYTE* record, const char* item) {
  char name[256] = {};
  if (isStrUtf8(item)) {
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
  while (const char* item = items.Next()) {
    if (IsEnd(item)) {
      *fieldflag = SECTION_NONE;
      return;
    }
    for (; *infcnt < static_cast<int>(std::size(kKinds)); ++*infcnt, *pntno = 0) {
      const POINT_KIND& kind = *KindOf(kKinds[*infcnt]);
      BYTE* table = LoadAt<BYTE*>(&port, kind.tableAt);
      if (table == nullptr || *pntno >= LoadAt<WORD>(&port, kind.countAt)) continue;
      const std::size_t size = IsForwarding(commid) ? kind.provSize : kind.recordSize;
      SetName(table + size * static_cast<std::size_t>((*pntno)++), item);
      break;
    }
    if (*infcnt == static_cast<int>(std::size(kKinds))) *fieldflag = SECTION_NONE;
  }
}
