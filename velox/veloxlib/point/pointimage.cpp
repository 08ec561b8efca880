// The live image of the field devices. A driver writes one attribute of one point; what
// changed goes on from here to the forwarding points it feeds and to the host link.
#include "point/pointimage.h"

#include <cmath>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "point/arrival.h"
#include "point/known.h"
#include "point/links.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_writes.h"
#include "records/state.h"
#include "records/upward.h"

std::atomic<unsigned> ImageChanges;

namespace {

constexpr float kValueStep = 0.001f;  // counters and SAM values move by more than this

// Raw values are signed or unsigned by the point, so both ranges fit.
DWORD RawCount(double counts) {
  // Minus 5 becomes 4294967291, the same 32 bits that ValueOfRaw can read as minus 5 again;
  // 4000000000 stays as it is.
  return counts < 0 ? static_cast<DWORD>(SaturatedTo<std::int32_t>(counts))
                    : SaturatedTo<DWORD>(counts);
}

// The step is taken from the last value that was stored, not the last one written, so a slow drift
// adds up. With a dead band of 0.5 and 10 stored, 10.4 is dropped and 10.5 is taken. A dead band
// of 0 takes even an equal value. Kinds without the member have deadAt 0 and use kValueStep.
bool HasMoved(const POINT_KIND& kind, const BYTE* stored, float value) {
  const float before = LoadAt<float>(stored, kind.valueAt);
  // A comparison with NaN is false, so without this line a stored NaN could not be replaced.
  if (std::isnan(before)) return true;
  const float step = std::fabs(before - value);
  return kind.deadAt ? step >= std::fabs(LoadAt<float>(stored, kind.deadAt)) : step > kValueStep;
}

// A counter keeps its count, since a float loses the last digits of a large one. True when that
// has moved the value, though the float may not show it.
bool TakeCount(const POINT_WRITE& write, DWORD count) {
  // The new count is stored even when nothing is told. With factor 0.0004 and 0.004 told at 10
  // counts, 11 and 12 stay quiet, and 13, at 0.0052, is told. With factor 1, going from 16777216
  // to 16777217 is told too, though both give the same float.
  const POINT_KIND& kind = write.kind;
  const DWORD before = LoadAt<DWORD>(write.stored, kind.rawAt);
  StoreAt(write.stored, kind.rawAt, count);
  const double factor = LoadAt<float>(write.stored, kind.factorAt);
  const auto isBeyond = [&](double value) {
    return std::fabs(count * factor - value) > kValueStep;
  };
  // Small steps add up to one that is told.
  return count != before &&
         (isBeyond(before * factor) || isBeyond(LoadAt<float>(write.stored, kind.valueAt)));
}

constexpr unsigned kRaisePort = 1;        // the forwarding port's change flag too
constexpr unsigned kWithinTableOnly = 2;  // a link beyond the table marks nothing at all

void MarkForwardingPoints(const POINT_WRITE& write, unsigned rule) {
  const POINT_KIND& kind = write.kind;
  ForEachLink(kind, write.stored, [&](const PROV_PNT& link) {
    const int port = link.PortNo;
    const int last = link.PntNo;
    if (!IsForwarding(port)) return;
    SIO_PARAM_VELOX_DEF* velox = SioParam[port].m_psVelox;
    if (!LoadAt<void*>(velox, kind.tableAt)) return;
    // Without the rule, such a link still reaches MarkFedPoints and can still raise the port's
    // flag.
    if ((rule & kWithinTableOnly) && last >= LoadAt<WORD>(velox, kind.countAt)) return;
    MarkFedPoints(kind, port, write.port, write.point, last);
    if (rule & kRaisePort) RaiseChange(kind, port);
  });
}

void ReportToHosts(const POINT_WRITE& write) {
  if (Upward.WriteChangeData)
    Upward.WriteChangeData(write.port, write.point, write.stored, write.kind.kind);
}

float ValueOfRaw(const POINT_WRITE& write, DWORD raw) {
  const POINT_KIND& kind = write.kind;
  const bool negative = static_cast<std::int32_t>(raw) < 0 && kind.polarAt &&
                        write.stored[kind.polarAt] && !DriverOf(write.port).UnsignedRaw;
  const double counted = negative ? static_cast<std::int32_t>(raw) : static_cast<double>(raw);
  const double delta = kind.deltaAt ? LoadAt<float>(write.stored, kind.deltaAt) : 0.0f;
  return static_cast<float>(counted * LoadAt<float>(write.stored, kind.factorAt) + delta);
}

// Analog values, counters and SAM values.
int WriteValue(const POINT_WRITE& write, void* record, BYTE attr) {
  // Brings the three ways of writing to one engineering value, then stores value and raw together.
  // The caller's record is changed as well: it gets the converted value and, when the point has
  // moved, the raw one.
  const POINT_KIND& kind = write.kind;
  BYTE* stored = write.stored;
  const float factor = LoadAt<float>(stored, kind.factorAt);
  float value = LoadAt<float>(record, kind.valueAt);
  if (attr == PNT_RAW_VALUE) {
    value = ValueOfRaw(write, LoadAt<DWORD>(record, kind.rawAt));
    StoreAt(record, kind.valueAt, value);
  } else if (attr == PNT_SECOND_VALUE) {
    const float second = LoadAt<float>(stored, kind.secondAt);
    if (kind.secondText)
      UdpSendDebugF(kDebugSystem, kind.secondText, write.port + 1, write.point + 1, value, second,
                    factor);
    value *= second;
    StoreAt(record, kind.valueAt, value);
  }

  // What a device calls no number is no value: the point keeps the last one, which isn't valid.
  const bool valid = !std::isnan(value);
  // Set even when the value hasn't moved, so the same value revives a lost point. WritePoint
  // compares this byte before and after the write and has the forwarding points told.
  stored[kind.stateAt] = valid;
  // Has to run before the stores below, since TakeCount compares with the stored count and value.
  const bool counted = attr == PNT_RAW_VALUE && kind.kind == PNT_PI &&
                       TakeCount(write, LoadAt<DWORD>(record, kind.rawAt));
  if (valid && (counted || HasMoved(kind, stored, value))) {
    const float delta = kind.deltaAt ? LoadAt<float>(stored, kind.deltaAt) : 0.0f;
    const DWORD raw = attr == PNT_RAW_VALUE ? LoadAt<DWORD>(record, kind.rawAt)
                                            : RawFromValue(value, delta, factor);
    StoreAt(stored, kind.valueAt, value);
    StoreAt(stored, kind.rawAt, raw);
    StoreAt(record, kind.rawAt, raw);
    // Value and raw are in place by now, as the host link is handed the stored record.
    MarkForwardingPoints(write, kRaisePort);
    RaiseChange(kind, write.port);
    ReportToHosts(write);
  }
  CountAsTraffic(write);
  return 1;
}

// The questions about the old state come before StoreStatus; TellStatus comes after it, because it
// hands the stored record on.
int WriteStatus(const POINT_WRITE& write, DI_DEF& record) {
  auto& stored = *reinterpret_cast<DI_DEF*>(write.stored);
  record.Status = NormalisedStatus(write, record.Status);
  const bool wasValid = ReplacesKnownState(stored, record.Status);
  const bool known = NoteStateKnown(write.port, write.point);
  // The caller's DiState counts as well: to leave the point quiet, a repeated status has to come
  // with the stored DiState.
  const bool changed = record.Status != stored.Status || record.DiState != stored.DiState;
  NoteStateRead(write.port, write.point, record.Status != stored.Status);
  stored.DataValueTime = record.DataValueTime;
  // StoreStatus needs the old status and Alter. When a valid point goes from 0 to 1 and back with
  // nobody resetting Alter, it turns from kUnchanged to kChanged and then to kWasOn.
  StoreStatus(stored, record.Status);
  stored.DiState = 1;
  if (changed) TellStatus(write, wasValid, known);
  CountAsTraffic(write);
  return 1;
}

// A setting that its line doesn't describe has none.
double FactorOf(const FIX_DEF& setting) { return setting.fFactor == 0 ? 1 : +setting.fFactor; }

// Marks the setting in each forwarding port linked to it, in the group just written. While the
// source port's FixState is set, the change isn't announced: ProvChangeFlag is cleared and no
// forwarding port's flag goes up.
void MarkForwardingSettings(const POINT_WRITE& write, int group) {
  const bool hold = SioParam[write.port].m_psVelox->FixState != 0;
  ForEachLink(write.kind, write.stored, [&](const PROV_PNT& link) {
    if (!IsForwarding(link.PortNo)) return;
    BYTE* stored = StoredPoint(write.kind, link.PortNo, link.PntNo, group);
    if (!stored) return;
    auto& setting = *reinterpret_cast<PROV_FIX_PNT*>(stored);
    if (hold) {
      setting.ProvChangeFlag = 0;
    } else {
      setting.ChangeFlag = 1;
      RaiseChange(write.kind, link.PortNo);
    }
  });
}

// Descriptive attributes go by the field table. A value is stored in both forms, using the factor
// of the stored setting and not the caller's.
int WriteSetting(const POINT_WRITE& write, FIX_DEF& record, BYTE attr) {
  if (attr != PNT_RAW_VALUE && attr != PNT_SECOND_VALUE)
    return WriteFields(write.kind.fields, attr, &record, write.stored);
  auto& stored = *reinterpret_cast<FIX_DEF*>(write.stored);
  const bool status = IsStatusSetting(record.fixdatatype);
  const double factor = FactorOf(stored);
  if (attr == PNT_RAW_VALUE && !status)
    record.fixdatavalue.fValue = static_cast<float>(static_cast<double>(record.RawValue) * factor);
  const float value = record.fixdatavalue.fValue;
  // Refused before the first store, so the setting stays as it was.
  if (!status && std::isnan(value)) return 0;

  stored.fixdatatype = record.fixdatatype;
  stored.fixgroupno = record.fixgroupno;
  stored.ChangeFlag = 1;  // from now on somebody knows it
  if (status) {
    stored.fixdatavalue.bStatus = record.fixdatavalue.bStatus;
  } else {
    // To the last digit: the device may get it back.
    stored.fixdatavalue.fValue = value;
    stored.RawValue = RawCount(value / factor);
  }
  MarkForwardingSettings(write, record.fixgroupno);
  RaiseChange(write.kind, write.port);
  return 1;
}

int WriteValidity(const POINT_WRITE& write, const void* record) {
  const BYTE state = LoadAt<BYTE>(record, write.kind.stateAt);
  write.stored[write.kind.stateAt] = state;
  // What its last event has told is lost, too.
  if (write.kind.kind == PNT_DI && state == 0) ForgetEventsAhead(write.port, write.point);
  return 1;
}

// Masters that read everything once and then changes hear so that a point is lost, and that it is
// back, whatever has said it. PNT_STATE says it to nobody, and a status does so itself.
void TellValidity(const POINT_WRITE& write, BYTE attr) {
  // For counters and SAM values, PNT_STATE_NOTIFY marks the forwarding points without raising the
  // port's flag; the value attributes raise it, too.
  const PNT_KIND kind = write.kind.kind;
  if (attr == PNT_STATE || attr == PNT_STATUS) return;
  const bool raises = kind == PNT_AI || kind == PNT_DI || attr != PNT_STATE_NOTIFY;
  MarkForwardingPoints(write, (raises ? kRaisePort : 0) | (kind == PNT_DI ? kWithinTableOnly : 0));
}

// AI, PI and SAM; only analog points have events.
int WriteMeasured(const POINT_WRITE& write, void* record, BYTE attr) {
  switch (attr) {
    case PNT_RAW_VALUE:
    case PNT_EU_VALUE:
    case PNT_SECOND_VALUE:
      return WriteValue(write, record, attr);
    case PNT_STATE_NOTIFY:
      return WriteValidity(write, record);
  }
  if (write.kind.kind == PNT_AI) {
    if (attr == PNT_SOA_VALUE) return StoreAnalogEvent(write, *static_cast<SOA_DEF*>(record));
    if (attr == PNT_SOA_TIME) return WriteAnalogEvent(write, *static_cast<SOA_DEF*>(record));
  }
  return WriteFields(write.kind.fields, attr, record, write.stored);
}

int WriteDigital(const POINT_WRITE& write, void* record, BYTE attr) {
  switch (attr) {
    case PNT_STATUS:
      return WriteStatus(write, *static_cast<DI_DEF*>(record));
    case PNT_STATE_NOTIFY:
      return WriteValidity(write, record);
    case PNT_SOE_TIME:
      return WriteDigitalEvent(write, *static_cast<DI_DEF*>(record));
    case PNT_SOE_TIME_EX:
      return WriteDigitalEvent(write, *static_cast<SOE_DEF*>(record));
    case PNT_SOE_RING:
      return WriteToSoeRing(write, *static_cast<SOE_DEF*>(record));
  }
  return WriteFields(write.kind.fields, attr, record, write.stored);
}

// What the expressions read of a point.
struct SHOWN {
  // The float's bits, so a NaN that stays put compares equal to itself.
  DWORD value;
  BYTE state;
  std::int32_t altered;
  bool operator==(const SHOWN&) const = default;
};
SHOWN ShownBy(const POINT_KIND& kind, const BYTE* stored) {
  if (kind.kind != PNT_DI) return {LoadAt<DWORD>(stored, kind.valueAt), stored[kind.stateAt], 0};
  const auto& digital = *reinterpret_cast<const DI_DEF*>(stored);
  return {digital.Status, digital.DiState, digital.Alter};
}

// PNT_STATUS is left out: WriteStatus makes the point valid, so no missing value can follow it.
bool TellsValue(BYTE attr) {
  return attr == PNT_STATE || attr == PNT_STATE_NOTIFY || attr == PNT_RAW_VALUE ||
         attr == PNT_EU_VALUE || attr == PNT_SECOND_VALUE || attr == PNT_ACT_VALUE;
}

// An unknown type, a null record, a port that isn't collecting and a point beyond the table are
// refused with 0 before anything is touched. The state before and after the write then decides
// what else is told.
int WritePoint(int commid, int point, void* record, BYTE type, BYTE attr, bool traffic) {
  const POINT_KIND* kind = KindOf(type);
  if (!kind || !record || !IsCollecting(commid)) return 0;
  const int master = MasterOf(commid);
  if (master < 0) return 0;
  const int group = type == PNT_FIX ? static_cast<FIX_DEF*>(record)->fixgroupno : 0;
  BYTE* stored = StoredPoint(*kind, master, point, group);
  if (!stored) return 0;
  const POINT_WRITE write{*kind, master, point, stored, traffic};

  if (attr == PNT_PROV_LINK) {
    const auto link = LoadAt<PROV_PNT>(record, kind->linksAt);
    return RegisterLink(*kind, stored, link.PortNo, link.PntNo);
  }
  // A setting has no state member; its stateAt is 0, so the code below would read whatever stands
  // first in the record.
  if (type == PNT_FIX) return WriteSetting(write, *static_cast<FIX_DEF*>(record), attr);
  const SHOWN before = ShownBy(*kind, stored);
  // An event doesn't tell the state of a digital point that has never had one.
  const bool known = type != PNT_DI || before.state != 0 || IsStateKnown(master, point);
  const int done =
      type == PNT_DI ? WriteDigital(write, record, attr) : WriteMeasured(write, record, attr);
  const SHOWN after = ShownBy(*kind, stored);
  if (after != before) ++ImageChanges;
  if (after.state != before.state) {
    if (known) TellValidity(write, attr);
    if (traffic && before.state == 0) NoteFirstValue(kind->kind, master, point);
  }
  if (stored[kind->stateAt] == 0 && TellsValue(attr)) NoteNoValue(kind->kind, master, point);
  return done;
}

// PNT_RAW_VALUE returns the raw number and the value worked out from it; PNT_SECOND_VALUE returns
// the value as it was written. The type is filled in with each successful read, so the caller
// knows which value member to use.
int ReadSetting(const FIX_DEF& stored, FIX_DEF& record, BYTE attr) {
  if (attr != PNT_RAW_VALUE && attr != PNT_SECOND_VALUE) {
    if (!ReadFields(KindOf(PNT_FIX)->fields, attr, &stored, &record)) return 0;
  } else if (IsStatusSetting(stored.fixdatatype)) {
    record.fixdatavalue.bStatus = stored.fixdatavalue.bStatus;
  } else if (attr == PNT_SECOND_VALUE) {
    record.fixdatavalue.fValue = stored.fixdatavalue.fValue;
  } else {
    record.RawValue = stored.RawValue;
    record.fixdatavalue.fValue =
        static_cast<float>(static_cast<double>(stored.RawValue) * FactorOf(stored));
  }
  record.fixdatatype = stored.fixdatatype;
  return 1;
}

int ReadForwardingSetting(const PROV_FIX_PNT& stored, FIX_DEF& record, BYTE attr) {
  const bool carriesValue = attr == PNT_RAW_VALUE || attr == PNT_SECOND_VALUE || attr == PNT_ALL;
  // The table has no rows for the value, so attributes that carry one go on although it serves
  // nothing.
  if (!ReadProvFields(KindOf(PNT_FIX)->provReads, attr, &stored, &record) && !carriesValue)
    return 0;
  record.fixdatatype = stored.FixDataType;
  if (attr == PNT_ALL) record.fSecondFac = 1.0f;
  if (!carriesValue) return 1;
  if (IsStatusSetting(stored.FixDataType)) {
    record.fixdatavalue.bStatus = stored.provfixdatavalue.bStatus;
    return 1;
  }
  const float value = stored.provfixdatavalue.fValue;
  const double factor = stored.fFactor;
  record.fixdatavalue.fValue = value;
  if (attr != PNT_SECOND_VALUE) record.RawValue = factor == 0 ? 0 : RawCount(value / factor);
  return 1;
}

}  // namespace

// Callers check commid first, as it is used as an index unchecked. A port of a double channel
// finds its master by host port: with SendHostPort 12 and iPortOffset 10 that is port 2. A result
// that isn't a collecting port becomes -1.
int MasterOf(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const int master = port.DoubleChannelFlag ? port.SendHostPort - DsDedurizuvu.FendMsg.iPortOffset
                                            : port.MasterPort;
  return IsCollecting(master) ? master : -1;
}

// The first state that a point ever gets is no change; one that its device has after it was gone
// is.
void TellStatus(const POINT_WRITE& write, bool wasValid, bool known) {
  // Callers take wasValid and known before they store the new status. A first state marks the fed
  // points but leaves the forwarding ports' flags down.
  MarkForwardingPoints(write, kWithinTableOnly | (wasValid || known ? kRaisePort : 0));
  RaiseChange(write.kind, write.port);
  auto& point = *reinterpret_cast<DI_DEF*>(write.stored);
  if (wasValid && point.Alter == kUnchanged) point.Alter = kChanged;
  ReportToHosts(write);
}

void RaiseChange(const POINT_KIND& kind, int port) {
  StoreAt(SioParam[port].m_psVelox, kind.changeAt, BYTE{1});
}

// The time goes to the master and to the port in CurrentPort, and SlavePort is marked alive, too;
// an index of kMaxPorts or more is skipped.
void CountAsTraffic(const POINT_WRITE& write) {
  if (!write.traffic) return;
  NoteWord(write.port);
  SIO_PARAM_DEF& master = SioParam[write.port];
  const double now = Arrival::Time();
  if (master.CurrentPort < kMaxPorts) SioParam[master.CurrentPort].dLineCommTime = now;
  master.dLineCommTime = now;
  master.Status = 1;
  if (master.SlavePort < kMaxPorts) SioParam[master.SlavePort].Status = 1;
}

// Undoes ValueOfRaw: (25 - 5) / 0.1 gives 200. The float 0.1 is slightly too large, so the
// quotient falls just short of 200 and has to be rounded. A factor of 0 counts as 1.
DWORD RawFromValue(float value, float delta, float factor) {
  const double counts = (double{value} - delta) / (factor == 0 ? 1.0 : factor);
  return RawCount(std::round(counts));
}

// Two bits are kept, and inversion flips the lower one: 0 and 1 change places, and so do 2 and 3.
BYTE NormalisedStatus(const POINT_WRITE& write, BYTE status) {
  const auto& stored = *reinterpret_cast<const DI_DEF*>(write.stored);
  return (status & 3) ^ (stored.bInvertFlag ? 1 : 0);
}

int SetPntMsg(int commid, int point, void* pntmsg, BYTE type, BYTE attr) {
  return WritePoint(commid, point, pntmsg, type, attr, true);
}

int SetPntMsgSilent(int commid, int point, void* pntmsg, BYTE type, BYTE attr) {
  return WritePoint(commid, point, pntmsg, type, attr, false);
}

// A forwarding port holds its own points; a collecting port reads those of its MasterPort. For a
// setting the caller sets fixgroupno beforehand, because it chooses the group.
int GetPntMsg(int commid, int point, void* pntmsg, BYTE type, BYTE attr) {
  const POINT_KIND* kind = KindOf(type);
  if (!kind || !pntmsg || !IsVeloxPtr(commid)) return 0;
  const bool forwarding = IsForwarding(commid);
  const int owner = forwarding ? commid : SioParam[commid].MasterPort;
  if (!forwarding && !IsCollecting(owner)) return 0;
  const int group = type == PNT_FIX ? static_cast<FIX_DEF*>(pntmsg)->fixgroupno : 0;
  const BYTE* stored = StoredPoint(*kind, owner, point, group);
  if (!stored) return 0;

  if (type == PNT_FIX) {
    auto& record = *static_cast<FIX_DEF*>(pntmsg);
    return forwarding
               ? ReadForwardingSetting(*reinterpret_cast<const PROV_FIX_PNT*>(stored), record, attr)
               : ReadSetting(*reinterpret_cast<const FIX_DEF*>(stored), record, attr);
  }
  if (forwarding) return ReadProvFields(kind->provReads, attr, stored, pntmsg);
  // The record gets the present status and just the time belonging to it: SoeTime[0] for status 0,
  // SoeTime[1] for any other.
  if (type == PNT_DI && attr == PNT_SOE_TIME) {
    const auto& from = *reinterpret_cast<const DI_DEF*>(stored);
    auto& record = *static_cast<DI_DEF*>(pntmsg);
    record.Status = from.Status;
    record.SoeTime[from.Status != 0] = from.SoeTime[from.Status != 0];
    return 1;
  }
  return ReadFields(kind->fields, attr, stored, pntmsg);
}

bool IsPntHeard(int commid, int point, BYTE type) {
  const POINT_KIND* kind = KindOf(type);
  const int master = kind && IsCollecting(commid) ? MasterOf(commid) : -1;
  const BYTE* stored = master >= 0 ? StoredPoint(*kind, master, point, 0) : nullptr;
  return stored != nullptr &&
         (stored[kind->stateAt] != 0 || IsWithoutValue(kind->kind, master, point));
}

BYTE ShownStatus(int commid, int point, BYTE status) {
  // PNT_INVERT can't be read by itself, so the whole record is fetched; thread_local gives each
  // thread its own copy and keeps it off the stack.
  static thread_local DI_DEF stored;
  const bool inverted =
      GetPntMsg(commid, point, &stored, PNT_DI, PNT_ALL) != 0 && stored.bInvertFlag != 0;
  return inverted ? status ^ 1 : status;
}

// Writes state 0 to each point of the four kinds that have a state. PNT_STATE_NOTIFY lets the
// masters hear of the loss and isn't counted as traffic, so a dead line isn't stamped as alive.
void ClearPntValidFlag(int commid) {
  if (!IsVeloxPtr(commid)) return;
  for (const BYTE type : {PNT_AI, PNT_DI, PNT_PI, PNT_SAM}) {
    const POINT_KIND& kind = *KindOf(type);
    const int count = LoadAt<WORD>(SioParam[commid].m_psVelox, kind.countAt);
    BYTE record[sizeof(AI_DEF)] = {};
    static_assert(sizeof record >= sizeof(DI_DEF) && sizeof record >= sizeof(PI_DEF) &&
                  sizeof record >= sizeof(SAM_DEF));
    for (int i = 0; i < count; ++i) SetPntMsg(commid, i, record, type, PNT_STATE_NOTIFY);
  }
}
