// Forwarding points: what a master station is served. A point mirrors a source, is
// computed by an expression, or is set directly.
#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "point/eventqueue.h"
#include "point/links.h"
#include "point/pointimage.h"
#include "point/pointimage_writes.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

// A forwarding point that is being written.
struct PROV_WRITE {
  const POINT_KIND& kind;
  int port;
  int point;
  BYTE* stored;
};

void SetUp(const PROV_WRITE& write, WORD sourcePort, WORD sourcePoint) {
  SetSource(write.kind, write.port, write.point, write.stored, sourcePort, sourcePoint);
  write.stored[kProvEnableAt] = 1;
  write.stored[write.kind.provChangeAt] = 0;
}

int LinkToSource(const PROV_WRITE& write, const void* record, int group) {
  WriteFields(write.kind.provFields, PNT_PROV_LINK, record, write.stored);
  const WORD port = LoadAt<WORD>(record, kSourcePortAt);
  const WORD point = LoadAt<WORD>(record, kSourcePointAt);
  SetUp(write, port, point);
  const int master = IsCollecting(port) ? MasterOf(port) : -1;
  BYTE* source = master < 0 ? nullptr : StoredPoint(write.kind, master, point, group);
  if (source)
    RegisterLink(write.kind, source, static_cast<WORD>(write.port), static_cast<WORD>(write.point));
  return 1;
}

static_assert(offsetof(PROV_AI_PNT, AiState) == offsetof(PROV_DI_PNT, DiState));
void MarkChanged(const PROV_WRITE& write) {
  write.stored[write.kind.provChangeAt] = 1;
  write.stored[offsetof(PROV_AI_PNT, AiState)] = 1;  // DiState lies there too
  RaiseChange(write.kind, write.port);
}

// Moved by more than 0.01 %. An infinite value would hide every later one behind that
// measure, and a NaN would count as moved for ever.
bool HasMoved(float before, float value) {
  if (before == value || (std::isnan(before) && std::isnan(value))) return false;
  if (!std::isfinite(before)) return true;
  return !(std::fabs(double{before} - value) <= std::fabs(before * 0.01 / 100));
}

void QueueOwnEvent(const PROV_WRITE& write, BYTE status, const DAY_TIME& now) {
  SOE_DEF event{};
  event.iPntNo = write.point;
  event.bStatus = status;
  event.bState = 1;
  event.SoeTime = now;
  ProvWriteSoeData(write.port, &event);
}

// An expression that asks for it in pass after pass means a state, which is told once.
void HoldStatus(const PROV_WRITE& write, const PROV_DI_PNT& record) {
  auto& point = *reinterpret_cast<PROV_DI_PNT*>(write.stored);
  const bool isNew = point.Status != record.Status || point.exp_timestart == kEnds;
  point.Status = record.Status;
  point.exp_timeconst = record.exp_timeconst;
  point.exp_timecnt = TimeEx2();
  point.exp_timestart = kStands;
  if (!isNew) return;
  const DAY_TIME now = LocalNow();
  MarkChanged(write);
  ConsolePrint("set %dd%d exp_timeconst: %f (%d:%d:%d)\n", write.port + 1, write.point + 1,
               record.exp_timeconst, now.Hour, now.Min, now.Sec);
  QueueOwnEvent(write, record.Status, now);
}

void EndHeldStatus(const PROV_WRITE& write) {
  auto& point = *reinterpret_cast<PROV_DI_PNT*>(write.stored);
  if (point.exp_timestart == kNotHeld) return;
  point.exp_timestart = kEnds;
  if (TimeEx2() - point.exp_timecnt < point.exp_timeconst) return;
  const DAY_TIME now = LocalNow();
  point.exp_timestart = kNotHeld;
  point.Status = 0;
  MarkChanged(write);
  ConsolePrint("cnt_102:%dd%d after %f seconds clear status  (%d:%d:%d)\n", write.port + 1,
               write.point + 1, double{point.exp_timeconst}, now.Hour, now.Min, now.Sec);
  QueueOwnEvent(write, 0, now);
}

// What the expressions write. The caller is told 0 in every case.
void WriteComputedAnalog(const PROV_WRITE& write, const PROV_AI_PNT& record) {
  auto& point = *reinterpret_cast<PROV_AI_PNT*>(write.stored);
  if (!HasMoved(point.EuValue, record.EuValue)) return;
  point.EuValue = record.EuValue;
  point.RawValue = RawFromValue(record.EuValue * point.fFactor, 0, 1);  // some masters count
  MarkChanged(write);
}

void WriteComputedDigital(const PROV_WRITE& write, const PROV_DI_PNT& record, BYTE attr) {
  auto& point = *reinterpret_cast<PROV_DI_PNT*>(write.stored);
  if (attr == PNT_PROV_HOLD) {
    HoldStatus(write, record);
  } else if (attr == PNT_PROV_HOLD_CHECK) {
    EndHeldStatus(write);
  } else {
    point.exp_timestart = kNotHeld;
    if (point.Status == record.Status) return;
    point.Status = record.Status;
    MarkChanged(write);
  }
}

// The expression is compiled when it is first evaluated.
void StoreExpression(SIO_PARAM_VELOX_DEF& velox, int point, const void* record, BYTE type) {
  const int count = type == PNT_AI_EXP ? velox.AiExpNum : velox.DiExpNum;
  PROV_AI_EXP* table = type == PNT_AI_EXP ? AiExpTable(velox) : DiExpTable(velox);
  if (!table || point < 0 || point >= count) return;
  const auto& from = *static_cast<const PROV_AI_EXP*>(record);
  PROV_AI_EXP& to = table[point];
  to.PortNo = from.PortNo;
  to.PntNo = from.PntNo;
  SetText(to.ProvAi_Original_Exp, TextOf(from.ProvAi_Original_Exp));
  to.ProvAi_Orig_Exp_Length =
      std::min<WORD>(+from.ProvAi_Orig_Exp_Length, sizeof to.ProvAi_Original_Exp - 1);
  to.ProvAi_Compiled_Exp_Length = 0;
  ++ImageChanges;  // the next pass looks at it
}

}  // namespace

int SetPorvPntMsg(int port, int point, void* pntmsg, BYTE type, BYTE attr) {
  if (!pntmsg || !IsForwarding(port)) return 0;
  if (type == PNT_AI_EXP || type == PNT_DI_EXP) {
    StoreExpression(*SioParam[port].m_psVelox, point, pntmsg, type);
    return 0;
  }
  const POINT_KIND* kind = KindOf(type);
  if (!kind) return 0;
  const int group = type == PNT_FIX ? static_cast<PROV_FIX_PNT*>(pntmsg)->FixGroupNo : 0;
  BYTE* stored = StoredPoint(*kind, port, point, group);
  if (!stored) return 0;
  const PROV_WRITE write{*kind, port, point, stored};

  if (type == PNT_FIX || attr == PNT_PROV_LINK) return LinkToSource(write, pntmsg, group);
  if (attr >= PNT_PROV_VALUE) {
    if (type == PNT_AI && attr == PNT_PROV_VALUE)
      WriteComputedAnalog(write, *static_cast<PROV_AI_PNT*>(pntmsg));
    if (type == PNT_DI && attr <= PNT_PROV_HOLD_CHECK)
      WriteComputedDigital(write, *static_cast<PROV_DI_PNT*>(pntmsg), attr);
    return 0;
  }
  const int result = WriteFields(kind->provFields, attr, pntmsg, stored);
  // A point without a source is its own.
  if (result && attr == PNT_NAME) SetUp(write, static_cast<WORD>(port), static_cast<WORD>(point));
  return result;
}

int GetPorvPntMsg(int port, int point, void* pntmsg, BYTE type) {
  const POINT_KIND* kind = KindOf(type);
  if (!kind || !pntmsg || !IsForwarding(port)) return 0;
  const int master = SioParam[port].MasterPort;
  const int group = type == PNT_FIX ? static_cast<PROV_FIX_PNT*>(pntmsg)->FixGroupNo : 0;
  const BYTE* stored = IsForwarding(master) ? StoredPoint(*kind, master, point, group) : nullptr;
  if (!stored) return 0;
  std::memcpy(pntmsg, stored, kind->provSize);
  return 1;
}
