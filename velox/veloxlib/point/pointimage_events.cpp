// Time-stamped events on their way into the image, the forwarding ports' queues and the
// host link.
#include <cmath>

#include "base/log.h"
#include "point/eventqueue.h"
#include "point/known.h"
#include "point/links.h"
#include "point/pointimage_writes.h"
#include "records/state.h"
#include "records/upward.h"

namespace {

// The day of the week is left out: not every device fills it.
bool IsSameMoment(const DAY_TIME& a, const DAY_TIME& b) {
  return a.Year == b.Year && a.Month == b.Month && a.Day == b.Day && a.Hour == b.Hour &&
         a.Min == b.Min && a.Sec == b.Sec && a.mSec == b.mSec;
}

// False, after a console line, when the event is one the point already had.
bool TakeEventTime(const POINT_WRITE& write, BYTE status, const DAY_TIME& time, const char* from) {
  auto& stored = *reinterpret_cast<DI_DEF*>(write.stored);
  const int which = status != 0;
  if (IsSameMoment(stored.SoeTime[which], time)) {
    ConsolePrint("%s[same soe]: point = %d, status = %d, time = %04d%02d%02d %02d%02d%02d.%03d\n",
                 from, write.point + 1, which, time.Year, time.Month, time.Day, time.Hour, time.Min,
                 time.Sec, time.mSec);
    return false;
  }
  stored.SoeTime[which] = time;
  return true;
}

// Calls `visit(port, point)` for each forwarding point that shows the written one. A port may do so
// at several places.
template <class Visit>
void ForEachPlace(const POINT_WRITE& write, Visit&& visit) {
  ForEachLink(write.kind, write.stored, [&](const PROV_PNT& link) {
    if (!IsForwarding(link.PortNo)) return;
    ForEachFedPoint(write.kind, link.PortNo, write.port, write.point, link.PntNo,
                    [&](int point) { visit(int{link.PortNo}, point); });
  });
}

void SpreadDigitalEvent(const POINT_WRITE& write, SOE_DEF event) {
  ForEachPlace(write, [&](int port, int point) {
    event.iPntNo = point;
    ProvWriteSoeData(port, &event);
  });
  event.iPntNo = write.point;
  const auto report = DriverOf(write.port).DatedEvents ? Upward.SetSoeData_EX : Upward.SetSoeData;
  if (report) report(write.port, &event);
  // Another state may stand there: the event's own comes behind it, or never.
  auto& stored = *reinterpret_cast<DI_DEF*>(write.stored);
  NoteEventAhead(write.port, write.point, stored.Status != event.bStatus);
  if (stored.Status == event.bStatus)
    stored.DiState = 1;
  else if (stored.DiState == 0)
    stored.Alter = kEventAhead;
}

}  // namespace

int WriteDigitalEvent(const POINT_WRITE& write, const DI_DEF& record) {
  SOE_DEF event{};
  event.bStatus = record.Status;
  event.bState = record.DiState;
  event.u8Type = 1;
  event.SoeTime = record.SoeTime[record.Status != 0];
  if (!TakeEventTime(write, event.bStatus, event.SoeTime, "SetPntMsg_PNT_SOE_TIME")) return 0;
  SpreadDigitalEvent(write, event);
  return 1;
}

int WriteDigitalEvent(const POINT_WRITE& write, const SOE_DEF& event) {
  if (!TakeEventTime(write, event.bStatus, event.SoeTime, "SetPntMsg_PNT_SOE_TIME_EX")) return 0;
  SpreadDigitalEvent(write, event);
  CountAsTraffic(write);
  return 1;
}

bool ReplacesKnownState(DI_DEF& point, BYTE status) {
  const bool told = point.Alter == kEventAhead && point.Status != status;
  if (point.Alter == kEventAhead) point.Alter = kUnchanged;
  return point.DiState != 0 || told;
}

void StoreStatus(DI_DEF& point, BYTE status) {
  if (point.Alter == kChanged && point.Status == 1 && status != 1) point.Alter = kWasOn;
  point.Status = status;
}

// Without an IEC 61850 server the forwarding points collect the events; the server reads
// them from the collecting point itself.
int WriteToSoeRing(const POINT_WRITE& write, SOE_DEF& event) {
  event.bStatus = NormalisedStatus(write, event.bStatus);
  if (iec61850servercommid < 0) {
    ForEachPlace(write, [&](int port, int point) {
      auto& fed = *reinterpret_cast<PROV_DI_PNT*>(StoredPoint(write.kind, port, point, 0));
      if (!fed.SoeDataBuff) fed.SoeDataBuff = NewSoeRing(port);
      if (fed.Status == event.bStatus && fed.DiState == event.bState) return;
      // In reserve it waits with those of the port's queue.
      if (IsSendDatatoPort(port)) WriteSoeDataToBuff(port, point, fed.SoeDataBuff, &event);
      fed.ChangeFlag = 1;
      fed.Status = event.bStatus;
      fed.DiState = event.bState;
    });
  } else {
    auto& stored = *reinterpret_cast<DI_DEF*>(write.stored);
    if (!stored.SoeDataBuff) stored.SoeDataBuff = NewSoeRing(write.port);
    stored.SoeTime[event.bStatus != 0] = event.SoeTime;
    if (stored.Status != event.bStatus || stored.DiState != event.bState) {
      WriteSoeDataToBuff(write.port, write.point, stored.SoeDataBuff, &event);
      const bool changed = stored.Status != event.bStatus;
      const bool wasValid = ReplacesKnownState(stored, event.bStatus);
      StoreStatus(stored, event.bStatus);
      stored.DiState = event.bState;
      // The driver writes the state behind its event, and finds it no change any more.
      if (changed) TellStatus(write, wasValid, NoteStateKnown(write.port, write.point));
    }
  }
  CountAsTraffic(write);
  return 1;
}

int StoreAnalogEvent(const POINT_WRITE& write, const SOA_DEF& event) {
  auto& stored = *reinterpret_cast<AI_DEF*>(write.stored);
  stored.AiState = !std::isnan(event.fValue);
  if (stored.AiState != 0) {
    stored.EuValue = event.fValue;
    stored.RawValue = RawFromValue(event.fValue, stored.EuValueDelta, stored.fFactor);
  }
  if (!stored.SoaDataBuff) stored.SoaDataBuff = NewSoaRing(write.port);
  stored.SoaTime = event.SoaTime;
  WriteSoaDataToBuff(stored.SoaDataBuff, &event);
  CountAsTraffic(write);
  return 0;
}

int WriteAnalogEvent(const POINT_WRITE& write, const SOA_DEF& event) {
  auto& stored = *reinterpret_cast<AI_DEF*>(write.stored);
  if (std::memcmp(&stored.SoaTime, &event.SoaTime, sizeof event.SoaTime) == 0) return 0;
  stored.SoaTime = event.SoaTime;
  SOA_DEF copy = event;
  ForEachPlace(write, [&](int port, int point) {
    copy.iPntNo = point;
    ProvWriteSoaData(port, &copy);
  });
  copy.iPntNo = write.point;
  if (Upward.SetSoaData_EX) Upward.SetSoaData_EX(write.port, &copy);
  if (stored.EuValue == event.fValue) stored.AiState = 1;
  CountAsTraffic(write);
  return 1;
}
