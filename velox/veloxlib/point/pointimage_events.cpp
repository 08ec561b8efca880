// Time-stamped events on their way into the image, the forwarding ports' queues and the
// host link.
#include <cmath>

#include "base/log.h"
#include "point/eventqueue.h"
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

void SpreadDigitalEvent(const POINT_WRITE& write, SOE_DEF event) {
  ForEachLink(write.kind, write.stored, [&](const PROV_PNT& link) {
    event.iPntNo = link.PntNo;
    ProvWriteSoeData(link.PortNo, &event);
  });
  event.iPntNo = write.point;
  const auto report = DriverOf(write.port).DatedEvents ? Upward.SetSoeData_EX : Upward.SetSoeData;
  if (report) report(write.port, &event);
  reinterpret_cast<DI_DEF*>(write.stored)->DiState = 1;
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

// Without an IEC 61850 server the forwarding points collect the events; the server reads
// them from the collecting point itself.
int WriteToSoeRing(const POINT_WRITE& write, SOE_DEF& event) {
  event.bStatus = NormalisedStatus(write, event.bStatus);
  if (iec61850servercommid < 0) {
    ForEachLink(write.kind, write.stored, [&](const PROV_PNT& link) {
      if (!IsForwarding(link.PortNo)) return;
      BYTE* record = StoredPoint(write.kind, link.PortNo, link.PntNo, 0);
      if (!record) return;
      auto& fed = *reinterpret_cast<PROV_DI_PNT*>(record);
      if (!fed.SoeDataBuff) fed.SoeDataBuff = NewSoeRing(link.PortNo);
      if (fed.Status == event.bStatus && fed.DiState == event.bState) return;
      WriteSoeDataToBuff(link.PortNo, link.PntNo, fed.SoeDataBuff, &event);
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
      const bool changed = stored.Status != event.bStatus, wasValid = stored.DiState != 0;
      stored.Status = event.bStatus;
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
  ForEachLink(write.kind, write.stored, [&](const PROV_PNT& link) {
    copy.iPntNo = link.PntNo;
    ProvWriteSoaData(link.PortNo, &copy);
  });
  copy.iPntNo = write.point;
  if (Upward.SetSoaData_EX) Upward.SetSoaData_EX(write.port, &copy);
  stored.AiState = 1;
  CountAsTraffic(write);
  return 1;
}
