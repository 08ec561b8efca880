// The point-table line of a forwarding port says where each point takes its value: runs of
// points mirror runs of another port's points, or an expression computes them.
#include <algorithm>
#include <iterator>
#include <utility>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "config/config.h"
#include "config/items.h"
#include "config/pointline.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

// The limit handed to SetText for an expression, both analog and digital.
constexpr std::size_t kExpressionText = 255;

using Apply = void (*)(POINT_LINE& line, const char* item);

// Beyond what a record can name there is no port and no point; the point image refuses it.
WORD Number16(std::int64_t index) {
  // 65535 stands for out of reach: 70000 is cut down to it, and an index of -1 becomes it through
  // the cast.
  return static_cast<WORD>(std::min<std::int64_t>(index, 65535));
}

// An empty item doesn't count as a written 0.
bool IsZero(const char* item) { return *item != 0 && ATOI(item) == 0; }

// Whoever writes 0 for a spare point shows, and switches, the first one. Where several points of a
// port begin with 0, or the only one is 0, the first is meant.
void LogZero(POINT_LINE& line, bool begins, int count, int total) {
  // Silent when the 0 can well mean the first point: the group begins a port's points and covers
  // more than one, or the table has a single point.
  if (!line.fromZero || (begins && (count > 1 || total == 1))) return;
  // Keeping the kind in `unnamed` silences further zeros of the same kind, so a long line doesn't
  // repeat the message.
  if (std::exchange(line.unnamed, line.kind) != line.kind)
    VLOG("ReadPortMeasureConfig: commid=%d, %s %d: 0 means the first point, not none\n",
         line.commid + 1, kLineKindNames[line.kind], line.point + 1);
}

void SourcePort(POINT_LINE& line, const char* item) {
  const int port = IndexFrom(item);
  // Has to be worked out while sourcePort still holds its old value. True for the first group of a
  // table, and when the port changes to one that isn't written as 0: past the first point, 3 after
  // 3 gives false and 5 after 3 gives true. LogZero gets it as `begins`.
  line.otherPort = line.point == 0 || (port != line.sourcePort && !IsZero(item));
  line.sourcePort = port;
}
void SourcePoint(POINT_LINE& line, const char* item) {
  // Needs the port of the same group, which is why SourcePort stands ahead of SourcePoint in the
  // lists below. A 0 under the line's own port isn't marked, so LogZero stays silent about it.
  line.fromZero = line.sourcePort != line.commid && IsZero(item);
  line.sourcePoint = IndexFrom(item);
}
void Factor(POINT_LINE& line, const char* item) { line.factor = RealOr(item, 1); }
void DoublePoint(POINT_LINE& line, const char* item) { line.doublePoint = ATOI(item) == 1; }
void BoardName(POINT_LINE& line, const char* item) { SetText(line.boardName, item); }
void DataType(POINT_LINE& line, const char* item) {
  const int type = ATOI(item);
  // A type that IsStatusSetting doesn't accept is stored as 0.
  line.dataType = IsStatusSetting(type) ? static_cast<BYTE>(type) : BYTE{0};
}
// Written from 1 and stored from 0: 2 becomes 1, and whatever else is written becomes 0.
void SettingGroup(POINT_LINE& line, const char* item) { line.group = ATOI(item) == 2 ? 1 : 0; }

// The items of a group before its repeat count.
constexpr Apply kLink[] = {SourcePort, SourcePoint, Factor};
constexpr Apply kDigitalLink[] = {SourcePort, SourcePoint, DoublePoint};
// With the repeat count a group of settings has seven items. In the older layout it has four, as
// kLink is used in place of this list.
constexpr Apply kSettingLink[] = {SourcePort, SourcePoint,  BoardName,
                                  DataType,   SettingGroup, Factor};

// How the groups of one kind are read: the handlers stand in the order of the items on the line,
// and POINT_LINE's `node` is the index into them.
struct PROV_LAYOUT {
  PNT_KIND kind;
  std::span<const Apply> items;
  std::span<const Apply> older;  // without a front-end line
};
// Indexed by the line's kind less LINE_PROV_AI, so the order of the rows matters. The empty third
// row only holds its place, and LinkForwardingPoints passes over it.
constexpr PROV_LAYOUT kLayouts[] = {
    {PNT_AI, kLink, kLink},  {PNT_DI, kDigitalLink, kDigitalLink}, {}, {PNT_PI, kLink, kLink},
    {PNT_SAM, kLink, kLink}, {PNT_FIX, kSettingLink, kLink},
};

// Fills in the source, which the records of all kinds have, and stores the record. Target and
// source move on together: with point 10, sourcePoint 4 and k 2, point 12 takes point 6.
template <class RECORD>
void Link(const POINT_LINE& line, PNT_KIND kind, int k, RECORD record) {
  record.PortNo = Number16(line.sourcePort);
  // Added in 64 bits, so that a very large index can't overflow before Number16 cuts it.
  record.PntNo = Number16(std::int64_t{line.sourcePoint} + k);
  SetPorvPntMsg(line.commid, line.point + k, &record, kind, PNT_PROV_LINK);
}

// Builds the record type that fits the kind and leaves the source to Link. PNT_AI and PNT_SAM
// share the analog record through the default case.
void LinkPoint(const POINT_LINE& line, PNT_KIND kind, int k) {
  const auto factor = static_cast<float>(line.factor);
  switch (kind) {
    case PNT_DI:
      return Link(line, kind, k, PROV_DI_PNT{.IsDpiDi = line.doublePoint});
    case PNT_PI:
      return Link(line, kind, k, PROV_PI_PNT{.fFactor = factor});
    case PNT_FIX: {
      PROV_FIX_PNT setting{
          .FixDataType = line.dataType, .FixGroupNo = line.group, .fFactor = factor};
      SetText(setting.FixBoardName, line.boardName);
      return Link(line, kind, k, setting);
    }
    default:
      return Link(line, kind, k, PROV_AI_PNT{.fFactor = factor});
  }
}

// --- expressions

void ComputeAnalog(POINT_LINE& line, int k) {
  const auto point = static_cast<WORD>(line.point + k);
  const auto port = static_cast<WORD>(line.commid);
  // The point names itself as its source, which makes LinkTable pass it over. ainflag is what
  // tells IsSpare that the point is computed and not a spare one.
  PROV_AI_PNT record{.PortNo = port,
                     .PntNo = point,
                     .Enable = 1,
                     .fFactor = static_cast<float>(line.factor),
                     .ainflag = 1};
  SetPorvPntMsg(line.commid, point, &record, PNT_AI, PNT_NAME);
  // Expressions have a table of their own, filled from line.expression on, so the record has to
  // carry the point that the result belongs to: expression 2 may well compute point 40.
  PROV_AI_EXP expression{.PortNo = port, .PntNo = point};
  SetText(expression.ProvAi_Original_Exp, line.text);
  expression.ProvAi_Orig_Exp_Length = static_cast<WORD>(std::strlen(line.text));
  SetPorvPntMsg(line.commid, line.expression + k, &expression, PNT_AI_EXP, PNT_NAME);
}

// Like ComputeAnalog, but without a factor. Each point of the group gets its own copy of the one
// text in `line`.
void ComputeDigital(POINT_LINE& line, int k) {
  const auto point = static_cast<WORD>(line.point + k);
  const auto port = static_cast<WORD>(line.commid);
  PROV_DI_PNT record{.PortNo = port, .PntNo = point, .Enable = 1, .dinflag = 1};
  SetPorvPntMsg(line.commid, point, &record, PNT_DI, PNT_NAME);
  PROV_DI_EXP expression{.PortNo = port, .PntNo = point};
  SetText(expression.ProvDi_Original_Exp, line.text);
  expression.ProvDi_Orig_Exp_Length = static_cast<WORD>(std::strlen(line.text));
  SetPorvPntMsg(line.commid, line.expression + k, &expression, PNT_DI_EXP, PNT_NAME);
}

// What isn't counted is never computed.
void LogUncounted(const POINT_LINE& line, int done) {
  const int counted = line.kind == LINE_PROV_AI ? line.port().AiExpNum : line.port().DiExpNum;
  if (line.expression + done <= counted) return;
  // Names the first point past the count. With 5 counted, 3 expressions before this group and 4 in
  // it, starting at index 10, that is 10 + 2 + 1 = 13.
  VLOG(
      "ReadPortMeasureConfig: commid=%d, %s %d has an expression, but the port's line counts %d "
      "such points\n",
      line.commid + 1, kLineKindNames[line.kind],
      line.point + std::max(counted - line.expression, 0) + 1, counted);
}

// "cn", the number of points, then a text and a factor for each analog point, or one text
// for all digital ones. A group longer than its table is read to its end all the same:
// what is left of it would otherwise be taken for the next kind's links.
void ReadExpressionItem(POINT_LINE& line, const char* item, int total) {
  // What the table still has room for. With 10 points in all and the line at index 8, a group of 4
  // has 2 points stored, though all its entries are read.
  const int room = total - line.point;
  // `node` says which item is due: 1 is the count, 2 a text, 3 a factor. An analog group goes back
  // and forth between 2 and 3 until `entries` reaches `points`.
  if (line.node == 1) {
    line.points = CountFrom(item);
    line.entries = 0;
    line.node = 2;
    return;
  }
  if (line.node == 2) {
    SetText(line.text, item, kExpressionText);
    line.node = 3;
    // An analog point waits for its factor, the next item. Digital points have none and are
    // computed at once.
    if (line.kind == LINE_PROV_AI) return;
    for (int k = 0; k < std::min(line.points, room); ++k) ComputeDigital(line, k);
  } else {
    line.factor = RealOr(item, 1);
    if (line.entries < room) ComputeAnalog(line, line.entries);
    line.node = 2;
    if (++line.entries < line.points) return;
  }
  // The group is over, so the next item may begin a link or another "cn".
  line.computed = false;
  const int done = std::min(line.points, room);
  // Needs `expression` and `point` as they were before this group, so it runs ahead of the two
  // lines that move them on.
  LogUncounted(line, done);
  line.expression += done;
  line.NextGroup(done, total);
}

// A forwarding port has points of its own, a standby port those of its master port.
bool HasPoint(const POINT_KIND& kind, int port, int point) {
  // Comes first because the next line uses the number as an index into SioParam.
  if (!IsVeloxPtr(port)) return false;
  const int owner = IsForwarding(port) ? port : SioParam[port].MasterPort;
  return IsVeloxPtr(owner) && StoredPoint(kind, owner, point, 0) != nullptr;
}

// Links one table's points, and tells of those whose source doesn't exist.
void LinkTable(int commid, const POINT_KIND& kind, const char* name) {
  const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
  // Table and count are found by their offsets in the port's parameters, so one function serves
  // the different kinds. Without a table the count is 0, and the loop, which divides by it,
  // doesn't run.
  const BYTE* table = LoadAt<const BYTE*>(&port, kind.tableAt);
  const int count = table != nullptr ? LoadAt<WORD>(&port, kind.countAt) : 0;
  // Settings have one run of `count` records for each group, one behind the other: with 20 points,
  // record 25 is index 5 of the second group.
  const int groups = kind.kind == PNT_FIX ? port.FixGroupNum + 1 : 1;
  std::vector<BYTE> record(kind.provSize);
  int lost = 0, first = 0, lostPort = 0, lostPoint = 0;
  for (int n = 0; n < count * groups; ++n) {
    std::memcpy(record.data(), table + std::size_t{kind.provSize} * n, record.size());
    const int source = LoadAt<WORD>(record.data(), kSourcePortAt);
    // A point that is off needs no link, and one whose source is this very port is spare or
    // computed.
    if (record[kProvEnableAt] == 0 || source == commid) continue;
    SetPorvPntMsg(commid, n % count, record.data(), kind.kind, PNT_PROV_LINK);
    const int point = LoadAt<WORD>(record.data(), kSourcePointAt);
    // `lost` goes up with each missing source, but only the first one gets past this line to be
    // named in the message.
    if (HasPoint(kind, source, point) || lost++ > 0) continue;
    first = n % count, lostPort = source, lostPoint = point;
  }
  if (lost > 0)
    VLOG(
        "ReadCommonConfigInfo: commid=%d, %s %d takes point %d of port %d, which doesn't exist "
        "(%d such)\n",
        commid + 1, name, first + 1, lostPoint + 1, lostPort + 1, lost);
}

// A master's order goes to the control, or the set point, of its point's source.
int OrderAt(const PROV_DI_PNT& served) { return served.CtrlEnable != 0 ? served.ControlNo : -1; }
// Both overloads answer -1 when no order is set up, and CheckOrders goes by the sign. Having two
// of them lets its template work on either table.
int OrderAt(const PROV_AI_PNT& served) { return served.AoCtrlEnable != 0 ? served.AoCtrlNo : -1; }
bool IsComputed(const PROV_DI_PNT& served) { return served.dinflag != 0; }
bool IsComputed(const PROV_AI_PNT& served) { return served.ainflag != 0; }
// A spare point has itself for its source, or its like on a port with the same line.
template <class Served>
bool IsSpare(int commid, int source, int point, PNT_KIND kind) {
  // The record below is used without a null check, so HasPoint has to have found the point before
  // this is called, as CheckOrders sees to.
  if (!IsForwarding(source)) return false;
  const BYTE* record = StoredPoint(*KindOf(kind), source, point, 0);
  const Served& served = *reinterpret_cast<const Served*>(record);
  return !IsComputed(served) && (source == commid || served.PortNo == source);
}
// Asks the stored point itself, a digital one for its control and an analog one for its set point.
// A point that can't be read counts as taking no orders.
bool TakesOrders(int port, int point, PNT_KIND kind) {
  DI_DEF digital{};
  AI_DEF analog{};
  return kind == PNT_DI
             ? GetPntMsg(port, point, &digital, kind, PNT_CTRL_NO) && digital.CtrlEnable != 0
             : GetPntMsg(port, point, &analog, kind, PNT_AO_ENABLE) && analog.AoCtrlEnable != 0;
}

// Logs those that would be refused.
template <class Served>
void CheckOrders(int commid, const Served* table, int count, PNT_KIND kind, const char* text) {
  int lost = 0, first = 0;
  for (int n = 0; table != nullptr && n < count; ++n) {
    const int source = table[n].PortNo, point = table[n].PntNo;
    // Left out are points without an order and those whose source doesn't exist; missing sources
    // are LinkTable's to report.
    if (OrderAt(table[n]) < 0 || !HasPoint(*KindOf(kind), source, point)) continue;
    if (IsSpare<Served>(commid, source, point, kind)) continue;
    // The order has to end at the source port's master, which must be a collecting port whose
    // point at the same index takes orders.
    const int owner = SioParam[source].MasterPort;
    const bool collects =
        IsVeloxPtr(owner) && SioParam[owner].m_psVelox->PortType == PORT_COLLECTING;
    if (!(collects && TakesOrders(owner, point, kind)) && lost++ == 0) first = n;
  }
  if (lost > 0)
    VLOG("ReadCommonConfigInfo: commid=%d, %s %d is at %s %d, whose source has none (%d such)\n",
         commid + 1, text, OrderAt(table[first]) + 1, kind == PNT_DI ? "digital" : "analog",
         first + 1, lost);
}

}  // namespace

// Takes one item per call and keeps its place in `line`. At node 0 a group begins, and "cn" makes
// it one of expressions; otherwise the layout's items follow, and the repeat count closes the
// group and stores it.
void ReadProvItem(POINT_LINE& line, const char* item) {
  const PROV_LAYOUT& layout = kLayouts[line.kind - LINE_PROV_AI];
  const int total = LoadAt<WORD>(&line.port(), KindOf(layout.kind)->countAt);
  if (line.point >= total) return line.NextKind();
  // Looked for only where a group begins, and only for the two kinds that can be computed. It may
  // stand anywhere in the item.
  if (line.node == 0 && (line.kind == LINE_PROV_AI || line.kind == LINE_PROV_DI) &&
      std::strstr(item, "cn") != nullptr) {
    line.computed = true;
    line.node = 1;
    return;
  }
  if (line.computed) return ReadExpressionItem(line, item, total);

  const auto items = IsOlderLayout() ? layout.older : layout.items;
  if (line.node < static_cast<int>(items.size())) {
    // `node` moves on with each call, so once the list is used up the next item falls through to
    // the repeat count.
    items[static_cast<std::size_t>(line.node++)](line, item);
    return;
  }
  // A run ends with its table: with 20 points and the line at index 15, a count of 8 links 5.
  const int count = std::min(CountFrom(item), total - line.point);
  LogZero(line, line.otherPort, count, total);
  for (int k = 0; k < count; ++k) LinkPoint(line, layout.kind, k);
  line.NextGroup(count, total);
}

// Remote controls of forwarding points: the first digital point, repeat count.
void ReadProvControlItem(POINT_LINE& line, const char* item) {
  if (line.node == 0) {
    line.fromZero = IsZero(item);
    line.sourcePoint = IndexFrom(item);
    line.node = 1;
    return;
  }
  const int count = std::min<int>(CountFrom(item), line.port().YkYtNum - line.point);
  LogZero(line, line.point == 0, count, line.port().YkYtNum);
  // Written this way round, the comparison can't overflow on a huge source index. Digital points
  // past the end get no control, but the group still uses up its `count` controls.
  for (int k = 0; k < count && line.sourcePoint < line.port().DiNum - k; ++k) {
    const PROV_DI_PNT& digital = ProvDiTable(line.port())[line.sourcePoint + k];
    // Looked at before the new number is stored, while the digital point still shows the control
    // it had.
    if (digital.CtrlEnable != 0)
      LogSecond(line, "controls", digital.ControlNo, line.point + k, line.sourcePoint + k);
    PROV_DI_PNT point{.ControlNo = static_cast<std::int16_t>(line.point + k)};
    SetPorvPntMsg(line.commid, line.sourcePoint + k, &point, PNT_DI, PNT_CTRL_NO);
  }
  line.NextGroup(count, line.port().YkYtNum);
}

// Needs the tables of the ports to be filled. For each forwarding port the links of all kinds are
// stored and their sources looked up, then the orders of its digital and analog points are
// checked.
void LinkForwardingPoints() {
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    if (!IsForwarding(commid)) continue;
    for (std::size_t row = 0; row < std::size(kLayouts); ++row)
      if (!kLayouts[row].items.empty())
        LinkTable(commid, *KindOf(kLayouts[row].kind), kLineKindNames[LINE_PROV_AI + row]);
    const SIO_PARAM_VELOX_DEF& port = *SioParam[commid].m_psVelox;
    CheckOrders(commid, ProvDiTable(port), port.DiNum, PNT_DI, "control");
    CheckOrders(commid, ProvAiTable(port), port.AiNum, PNT_AI, "set point");
  }
}
