#include "config/pointline.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <utility>

#include "base/bytes.h"
#include "base/log.h"
#include "config/config.h"
#include "config/items.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

constexpr std::size_t kUnitText = 8;
constexpr int kUnitField = 10;

enum RULE : BYTE {
  RULE_TEXT,
  RULE_REAL,
  RULE_POLARITY,
  RULE_DATA_TYPE,
  RULE_SETTING_GROUP,
};

// One item of a group: where it goes in the point's record.
struct GROUP_ITEM {
  MEMBER member;
  RULE rule;
  double whenEmpty;
  bool older;  // the layout without a front-end line has it too
};

constexpr GROUP_ITEM kAnalog[] = {
    {MEMBER_OF(AI_DEF, Polar), RULE_POLARITY, 1, true},
    {MEMBER_OF(AI_DEF, CdcType), RULE_TEXT, 0, false},
    {MEMBER_OF(AI_DEF, Multiplier), RULE_TEXT, 0, false},
    {MEMBER_OF(AI_DEF, Unit), RULE_TEXT, 0, false},
    {MEMBER_OF(AI_DEF, fFactor), RULE_REAL, 1, true},
    {MEMBER_OF(AI_DEF, EuValueDelta), RULE_REAL, 0, true},
    {MEMBER_OF(AI_DEF, fSecondFac), RULE_REAL, 1, true},
    {MEMBER_OF(AI_DEF, fAiDead), RULE_REAL, 0.01, true},
    {MEMBER_OF(AI_DEF, fHigh_Alarm_Limit), RULE_REAL, 100000, false},
    {MEMBER_OF(AI_DEF, fHigh_High_Alarm_Limit), RULE_REAL, 1000000, false},
    {MEMBER_OF(AI_DEF, fLow_Alarm_Limit), RULE_REAL, -100000, false},
    {MEMBER_OF(AI_DEF, fLow_Low_Alarm_Limit), RULE_REAL, -1000000, false},
};
constexpr GROUP_ITEM kCounter[] = {
    {MEMBER_OF(PI_DEF, CdcType), RULE_TEXT, 0, false},
    {MEMBER_OF(PI_DEF, Multiplier), RULE_TEXT, 0, false},
    {MEMBER_OF(PI_DEF, Unit), RULE_TEXT, 0, false},
    {MEMBER_OF(PI_DEF, fFactor), RULE_REAL, 1, true},
    {MEMBER_OF(PI_DEF, fSecondFac), RULE_REAL, 1, true},
    {MEMBER_OF(PI_DEF, fHigh_Alarm_Limit), RULE_REAL, 100000, false},
    {MEMBER_OF(PI_DEF, fHigh_High_Alarm_Limit), RULE_REAL, 1000000, false},
    {MEMBER_OF(PI_DEF, fLow_Alarm_Limit), RULE_REAL, -100000, false},
    {MEMBER_OF(PI_DEF, fLow_Low_Alarm_Limit), RULE_REAL, -1000000, false},
};
constexpr GROUP_ITEM kSecondAnalog[] = {
    {MEMBER_OF(SAM_DEF, CdcType), RULE_TEXT, 0, false},
    {MEMBER_OF(SAM_DEF, Multiplier), RULE_TEXT, 0, false},
    {MEMBER_OF(SAM_DEF, Unit), RULE_TEXT, 0, false},
    {MEMBER_OF(SAM_DEF, fFactor), RULE_REAL, 1, true},
    {MEMBER_OF(SAM_DEF, fSecondFac), RULE_REAL, 1, true},
    {MEMBER_OF(SAM_DEF, fHigh_Alarm_Limit), RULE_REAL, 100000, true},
    {MEMBER_OF(SAM_DEF, fHigh_High_Alarm_Limit), RULE_REAL, 1000000, true},
    {MEMBER_OF(SAM_DEF, fLow_Alarm_Limit), RULE_REAL, -100000, true},
    {MEMBER_OF(SAM_DEF, fLow_Low_Alarm_Limit), RULE_REAL, -1000000, true},
};
constexpr GROUP_ITEM kSetting[] = {
    {MEMBER_OF(FIX_DEF, fixboardname), RULE_TEXT, 0, false},
    {MEMBER_OF(FIX_DEF, fixdatatype), RULE_DATA_TYPE, 0, false},
    {MEMBER_OF(FIX_DEF, fixgroupno), RULE_SETTING_GROUP, 0, false},
    {MEMBER_OF(FIX_DEF, CdcType), RULE_TEXT, 0, false},
    {MEMBER_OF(FIX_DEF, Multiplier), RULE_TEXT, 0, false},
    {MEMBER_OF(FIX_DEF, Unit), RULE_TEXT, 0, false},
    {MEMBER_OF(FIX_DEF, fFactor), RULE_REAL, 1, true},
    {MEMBER_OF(FIX_DEF, fSecondFac), RULE_REAL, 1, false},
};

struct GROUP_LAYOUT {
  PNT_KIND kind;
  std::span<const GROUP_ITEM> items;
};
constexpr GROUP_LAYOUT kLayouts[] = {
    {PNT_AI, kAnalog}, {}, {PNT_PI, kCounter}, {PNT_SAM, kSecondAnalog}, {PNT_FIX, kSetting}};

void StoreItem(const POINT_LINE& line, BYTE* record, const GROUP_ITEM& to, const char* item) {
  BYTE* at = record + to.member.at;
  const int value = ATOI(item);
  switch (to.rule) {
    case RULE_TEXT: {
      // Units and their kin keep 8 characters, a board's name as many as fit.
      const std::size_t room = to.member.width == kUnitField ? kUnitText : to.member.width - 1U;
      std::memset(at, 0, to.member.width);
      std::memcpy(at, item, std::min(std::strlen(item), room));
      break;
    }
    case RULE_REAL: {
      const double real = RealOr(item, to.whenEmpty);
      const bool factor = to.whenEmpty == 1;  // one of 0 would hide every value
      StoreAt(at, 0, static_cast<float>(factor && real == 0 ? 1 : real));
      break;
    }
    case RULE_POLARITY:
      *at = *item == 0 || value != 0;
      break;
    case RULE_DATA_TYPE:
      *at = IsStatusSetting(value) ? static_cast<BYTE>(value) : BYTE{0};
      break;
    case RULE_SETTING_GROUP:
      *at = value >= 1 && value <= line.port().FixGroupNum ? static_cast<BYTE>(value - 1) : BYTE{0};
      break;
  }
}

// Units and their kin are no numbers: a comma is missing before one.
bool Belongs(const GROUP_ITEM& to, const char* item) {
  if (*item == 0) return true;
  char* rest;
  std::strtod(item, &rest);
  const bool number = rest != item && rest[std::strspn(rest, " ")] == 0;
  if (to.rule == RULE_REAL) return number;
  return to.rule != RULE_TEXT || to.member.width != kUnitField || !number;
}

// The item's place among those that the file's version has; null: the repeat count.
const GROUP_ITEM* GroupItem(std::span<const GROUP_ITEM> items, int node) {
  const bool older = IsOlderLayout();
  for (const GROUP_ITEM& item : items)
    if ((!older || item.older) && node-- == 0) return &item;
  return nullptr;
}

void ReadCollectingItem(POINT_LINE& line, const char* item) {
  const GROUP_LAYOUT& layout = kLayouts[line.kind];
  const POINT_KIND& kind = *KindOf(layout.kind);
  int total = LoadAt<WORD>(&line.port(), kind.countAt);
  if (layout.kind == PNT_FIX && !IsOlderLayout()) total *= line.port().FixGroupNum;
  BYTE* table = LoadAt<BYTE*>(&line.port(), kind.tableAt);
  if (table == nullptr || line.point >= total) return line.NextKind();

  BYTE* record = table + std::size_t{kind.recordSize} * line.point;
  if (const GROUP_ITEM* to = GroupItem(layout.items, line.node)) {
    if (!line.shifted && !Belongs(*to, item)) {
      line.shifted = true;  // and with it all that follows
      VLOG("ReadPortMeasureConfig: commid=%d, %s %d: \"%s\" stands where a %s belongs\n",
           line.commid + 1, kLineKindNames[line.kind], line.point + 1, item,
           to->rule == RULE_REAL ? "number" : "text");
    }
    StoreItem(line, record, *to, item);
    ++line.node;
    return;
  }
  const int count = std::min(CountFrom(item), total - line.point);
  for (int k = 1; k < count; ++k)
    for (const GROUP_ITEM& copied : layout.items)
      std::memcpy(record + std::size_t{kind.recordSize} * k + copied.member.at,
                  record + copied.member.at, copied.member.width);
  line.NextGroup(count, total);
}

// --- remote controls of digital points: digital point, double-point mark, repeat count

void LinkControl(POINT_LINE& line, int k) {
  const int point = line.listed + k;
  if (line.listed < 0 || line.point + k >= line.port().YkYtNum) return;
  if (point >= line.port().DiNum || line.port().DiPtr == nullptr) {
    VLOG("ReadPortMeasureConfig: (dipntno = %d) > (SioParam[%d].m_psVelox->DiNum = %d)\n",
         point + 1, line.commid + 1, line.port().DiNum);
    return;
  }
  DI_DEF& di = DiTable(line.port())[point];
  // A breaker of DNP3, whose controls count from 0, may have one to open it and one to close it.
  const bool inPairs = DriverOf(line.commid).ControlBase == 0;
  if (di.CtrlEnable != 0 && !inPairs)
    LogSecond(line, "controls", di.ControlNo, line.point + k, point);
  di.ControlNo = static_cast<WORD>(line.point + k);
  di.CtrlEnable = 1;
  di.IsDpiDi = line.doublePoint;
}

void ReadControlItem(POINT_LINE& line, const char* item) {
  switch (line.node++) {
    case 0:
      line.listed = std::max(ATOI(item), 0) - 1;
      break;
    case 1:
      line.doublePoint = ATOI(item) == 1;
      LinkControl(line, 0);
      break;
    default: {
      const int count = std::min<int>(CountFrom(item), line.port().YkYtNum - line.point);
      const int linked = std::min<int>(count, line.port().DiNum - line.listed);
      for (int k = 1; k < linked; ++k) LinkControl(line, k);
      line.NextGroup(count, line.port().YkYtNum);
    }
  }
}

// --- lists

// A list opens with its number of entries; the port keeps the number of the last one.
WORD LastEntry(const char* item) { return static_cast<WORD>(std::clamp(ATOI(item), 1, 65536) - 1); }

// Points count from 1; an entry without a number means the point before it.
void NameListedPoint(POINT_LINE& line, const char* item) {
  if (const int number = ATOI(item); number > 0) line.listed = number - 1;
}

// Items behind a complete list open another one of its kind.
void StartList(POINT_LINE& line) {
  line.node = line.entries = line.point = 0;
  line.listed = -1;
}

void FinishEntry(POINT_LINE& line, int last) {
  line.node = 1;
  if (++line.entries > last) StartList(line);
}

// Whoever writes back what he has read sets something else.
void LogUnscaled(const POINT_LINE& line, AI_DEF& point) {
  constexpr BYTE kFloat = 1;
  if (point.AoType == kFloat && GetPntMsg(line.commid, line.listed, &point, PNT_AI, PNT_ALL) != 0 &&
      point.fSecondFac != 1)
    VLOG("ReadPortMeasureConfig: commid=%d, analog %d is written without its second factor %g\n",
         line.commid + 1, line.listed + 1, double{point.fSecondFac});
}

template <class Record>
void LogSecondSetPoint(POINT_LINE& line, const Record* analogs) {
  if (analogs == nullptr || line.listed < 0 || line.listed >= line.port().AiNum) return;
  const Record& analog = analogs[line.listed];
  if (analog.AoCtrlEnable != 0)
    LogSecond(line, "set points", analog.AoCtrlNo, line.entries, line.listed);
}

// Set points: the analog point that shows the value, and on a collecting port the type.
void ReadAoItem(POINT_LINE& line, const char* item) {
  if (line.node == 0) {
    line.port().AoCtrlNum = LastEntry(item);
    ++line.node;
    return;
  }
  if (line.node == 1) {
    NameListedPoint(line, item);
    if (line.forwarding()) {
      LogSecondSetPoint(line, ProvAiTable(line.port()));
      PROV_AI_PNT point{};
      point.AoCtrlNo = static_cast<std::int16_t>(line.entries);
      SetPorvPntMsg(line.commid, line.listed, &point, PNT_AI, PNT_AO_NO);
      return FinishEntry(line, line.port().AoCtrlNum);
    }
    LogSecondSetPoint(line, AiTable(line.port()));
    AI_DEF point{};
    point.AoCtrlNo = line.entries;
    SetPntMsg(line.commid, line.listed, &point, PNT_AI, PNT_AO_NO);
    ++line.node;
    return;
  }
  AI_DEF point{};
  point.AoType = static_cast<BYTE>(ATOI(item));
  SetPntMsg(line.commid, line.listed, &point, PNT_AI, PNT_AO_TYPE);
  LogUnscaled(line, point);
  FinishEntry(line, line.port().AoCtrlNum);
}

void ReadInvertItem(POINT_LINE& line, const char* item) {
  if (line.forwarding()) return;
  if (line.node == 0) {
    line.port().InvertNum = LastEntry(item);
    ++line.node;
    return;
  }
  NameListedPoint(line, item);
  DI_DEF point{};
  point.bInvertFlag = 1;
  SetPntMsg(line.commid, line.listed, &point, PNT_DI, PNT_INVERT);
  FinishEntry(line, line.port().InvertNum);
}

// Runs of digital points of one common data class.
void ReadCdcItem(POINT_LINE& line, const char* item) {
  if (line.forwarding()) return;
  if (line.node == 0) {
    line.points = std::min<int>(ATOI(item), line.port().DiNum);
    line.point = 0;
    line.node = 1;
  } else if (line.node == 1) {
    SetText(line.text, *item != 0 ? item : "SPS");
    line.node = 2;
  } else {
    DI_DEF point{};
    SetText(point.CdcType, line.text);
    const int end = line.point + std::min(CountFrom(item), line.points - line.point);
    for (; line.point < end; ++line.point)
      SetPntMsg(line.commid, line.point, &point, PNT_DI, PNT_CDC_TYPE);
    line.node = 1;
  }
  if (line.point >= line.points) StartList(line);
}

void PassOver(POINT_LINE&, const char*) {}

using ReadItem = void (*)(POINT_LINE& line, const char* item);
constexpr ReadItem kReaders[kPointKinds] = {
    ReadCollectingItem, ReadControlItem, ReadCollectingItem, ReadCollectingItem,
    ReadCollectingItem, ReadProvItem,    ReadProvItem,       ReadProvControlItem,
    ReadProvItem,       ReadProvItem,    ReadProvItem,       PassOver,
    ReadAoItem,         ReadInvertItem,  ReadCdcItem,
};

// A comma too many or too few shifts all that follows it: the values are wrong, and the line
// ends before its last point.
void LogUndescribed(const POINT_LINE& line) {
  if (line.kind < LINE_SURPLUS)
    VLOG("ReadPortMeasureConfig: commid=%d, the line ends before %s %d is described\n",
         line.commid + 1, kLineKindNames[line.kind], line.point + 1);
}

int ListOf(std::string_view item) {
  if (item == "AOCTRL") return LINE_AO_LIST;
  if (item == "STATE_INVERT") return LINE_INVERT_LIST;
  if (item == "CDCTYPE") return LINE_CDC_LIST;
  return -1;
}

}  // namespace

SIO_PARAM_VELOX_DEF& POINT_LINE::port() const { return *SioParam[commid].m_psVelox; }

void POINT_LINE::NextGroup(int count, int total) {
  node = 0;
  point += count;
  if (point >= total) NextKind();
}

void POINT_LINE::NextKind() {
  const int last = kind < LINE_PROV_AI ? LINE_FIX : LINE_PROV_FIX;
  do ++kind;
  while (kind <= last && (!marked[kind] || (kind == LINE_CONTROLS && port().YkYtNum == 0)));
  if (kind > last) kind = LINE_SURPLUS;
  point = node = expression = 0;
  listed = -1;
}

void LogSecond(POINT_LINE& line, const char* what, int first, int second, int point) {
  if (std::exchange(line.crowded, line.kind) == line.kind) return;
  VLOG(
      "ReadPortMeasureConfig: commid=%d, %s %d and %d are both at %s %d: masters and clouds reach "
      "only the second\n",
      line.commid + 1, what, first + 1, second + 1,
      line.kind == LINE_AO_LIST ? "analog" : "digital", point + 1);
}

void ReadPortMeasureConfig(char* ptrSour, int commid, int* infcnt, int* fieldflag, int* pntno,
                           int* typeflag, int* node, int* expno) {
  if (ptrSour == nullptr || !IsVeloxPtr(commid) || *infcnt < 0 || *infcnt >= kPointKinds) return;
  POINT_LINE line{.commid = commid,
                  .marked = typeflag,
                  .kind = *infcnt,
                  .point = std::max(*pntno, 0),
                  .node = *node,
                  .expression = *expno};
  if (line.kind == LINE_CONTROLS && line.port().YkYtNum == 0) line.NextKind();
  int surplus = 0;
  ItemWalk items(ptrSour);
  while (const char* item = items.Next()) {
    item += std::strspn(item, " ");
    if (IsEnd(item)) {
      *fieldflag = SECTION_NONE;
      break;
    }
    if (const int list = ListOf(item); list >= 0) {
      LogUndescribed(line);
      line.kind = list;
      StartList(line);
      continue;
    }
    if (line.kind == LINE_SURPLUS) ++surplus;
    kReaders[line.kind](line, item);
  }
  LogUndescribed(line);
  if (surplus > 0)
    VLOG("ReadPortMeasureConfig: commid=%d, %d items more than the port has points for\n",
         commid + 1, surplus);
  if (line.kind == LINE_SURPLUS) *fieldflag = SECTION_NONE;
  *infcnt = line.kind;
  *pntno = line.point;
  *node = line.node;
  *expno = line.expression;
}
