// A device's ASDUs become counters, analogs, events, or the gateway's time.
//
//     type  objects  cause  address (2)  record  objects ...
#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/meters/dlt719/port.h"
#include "point/known.h"
#include "point/pointimage.h"

namespace dlt719 {
namespace {

constexpr int kAnalogsEach = 19;  // values of an object
constexpr int kDemandsEach = 5;

// An answer, while its objects are read.
struct Answer {
  int commid;
  const DLT719PORTDEF& port;
  DLT719_DEV_DEF& device;
  int running = 0;  // analogs and demands: each object moves it on by its address
};

constexpr BYTE kInvalid = 0x80;  // in the byte of quality

bool HasCounter(const DLT719_DEV_DEF& device, int point) {
  const int address = point - device.pipntstart + 1;
  return device.hasCounters() && address >= device.InfBeginAddr && address <= device.InfEndAddr;
}

// A total that nobody asked for is kept too, but not in a neighbour's point. An invalid one leaves
// the point its value.
bool StoreTotal(const Answer& answer, int address, DWORD value, BYTE quality) {
  if (!answer.device.hasCounters()) return false;
  const int point = answer.device.pipntstart + address - 1;
  const auto has = [point](const DLT719_DEV_DEF& device) { return HasCounter(device, point); };
  if (address == 0 || (!has(answer.device) && std::ranges::any_of(answer.port.dev, has)))
    return false;
  if ((quality & kInvalid) != 0)
    kit::MarkInvalid(answer.commid, PNT_PI, point, 1);
  else
    kit::WriteRaw(answer.commid, PNT_PI, point, value);
  return true;
}

void Dlt719PiDataProcess_4Byte(Answer& answer, ByteReader object) {
  const int address = object.u8();
  const DWORD value = object.u32le();
  StoreTotal(answer, address, value, object.u8());
}

// The last of the object's five tariffs has no point.
void Dlt719PiMITTAB2_4Byte(Answer& answer, ByteReader object) {
  const DLT719_DEV_DEF& device = answer.device;
  const int address = object.u8();
  const DWORD total = object.u32le();
  const kit::Bytes tariffs = object.bytes(4 * kTariffsEach);
  object.skip(4);
  const BYTE quality = object.u8();
  if (!StoreTotal(answer, address, total, quality)) return;
  ByteReader values(tariffs);
  for (int k = 0; k < kTariffsEach; ++k) {
    const int point = device.tariffsOf(address) + k;
    const DWORD value = values.u32le();
    if (!device.counters.has(point)) return;  // another's
    if ((quality & kInvalid) != 0)
      kit::MarkInvalid(answer.commid, PNT_PI, point, 1);
    else
      kit::WriteRaw(answer.commid, PNT_PI, point, value);
  }
}

void BeginObject(Answer& answer, int address, int values) {
  ConsolePrint("infoAddr=%d\n", address);
  answer.running += (address + 1) * values;
}

void StoreAnalog(const Answer& answer, int number, DWORD value, bool invalid) {
  if (invalid) return ConsolePrint("commid=%d point=%d 遥测量 无效值\n", answer.commid + 1, number);
  kit::WriteRaw(answer.commid, PNT_AI, number - 1, value);
  ConsolePrint("commid=%d point=%d value=%d\n", answer.commid + 1, number, static_cast<int>(value));
}

void Dlt719AiDataProcess(Answer& answer, ByteReader object) {
  BeginObject(answer, object.u8(), kAnalogsEach);
  for (int k = 0; k < kAnalogsEach; ++k) {
    const DWORD value = object.u32le();
    StoreAnalog(answer, answer.running + k, value, (object.u8() & 0x80) != 0);
  }
}

void Dlt719XlDataProcess(Answer& answer, ByteReader object) {
  BeginObject(answer, object.u8(), kDemandsEach);
  for (int k = 0; k < kDemandsEach; ++k) {
    const DWORD value = object.u32le();
    object.skip(5);  // when it was reached
    StoreAnalog(answer, answer.device.pipntstart + answer.running + k, value, value >> 31 != 0);
  }
}

// Ten bits of milliseconds, six of seconds. Above the other fields stand flags and the weekday.
DAY_TIME ReadTime(ByteReader& in) {
  DAY_TIME time{};
  const WORD low = in.u16le();
  time.mSec = low & 0x3FF;
  time.Sec = static_cast<BYTE>(low >> 10);
  time.Min = in.u8() & 0x3F;
  time.Hour = in.u8() & 0x1F;
  time.Day = time.MonthDay = in.u8() & 0x1F;
  time.Month = in.u8() & 0x0F;
  time.Year = 2000 + (in.u8() & 0x7F);
  return time;
}

void Dlt719SoeDataProcess(Answer& answer, ByteReader object) {
  const BYTE spa = object.u8();
  const BYTE state = object.u8();
  const int spq = state >> 1, spi = state & 1;
  const auto& table = answer.port.soeBuf;
  const auto entry = std::ranges::find_if(table, [&](const DLT719_SOE_DEF& e) {
    return e.bSpa == spa && e.bSpq == spq && e.bSpi == spi;
  });
  if (entry == table.end())
    return ConsolePrint("commid=%d,bSpa=%d,bSpq=%d,bSpi=%d ,未配置相应的电表事件信息\n",
                        answer.commid + 1, spa, spq, spi);
  const DAY_TIME time = ReadTime(object);

  // Each state has a point of its own, so the event's status says nothing.
  const int point = static_cast<int>(entry - table.begin());
  SOE_DEF event{};
  event.iPntNo = point;
  event.SoeTime = time;
  SetPntMsg(answer.commid, point, &event, PNT_DI, PNT_SOE_TIME_EX);
  NoteWithoutEnd(answer.commid, point, true);
  ConsolePrint("port=%d,point=%d,SPA:%d,SPQ:%d,SPI:%d,soetime:%d-%d-%d %d:%d:%d.%d\n",
               answer.commid + 1, point + 1, spa, spq, spi, time.Year, time.Month, time.Day,
               time.Hour, time.Min, time.Sec, time.mSec);
}

constexpr struct {
  Type type;
  std::size_t objectBytes;
  void (*process)(Answer&, ByteReader);
} kData[] = {{kEvents, 9, Dlt719SoeDataProcess},
             {kTotals, 7, Dlt719PiDataProcess_4Byte},
             {kTariffs, 27, Dlt719PiMITTAB2_4Byte},
             {kAnalogs, 96, Dlt719AiDataProcess},
             {kDemands, 46, Dlt719XlDataProcess}};

// Requests, which come back when they are accepted and when they are done.
constexpr BYTE kMirrors[] = {kAskEvents,  kAskTotals,  kAskIncrements,
                             kAskTariffs, kAskAnalogs, kAskDemands};

void Dlt719SynTime(ByteReader in) {
  DAY_TIME time = ReadTime(in);
  if (in.ok()) SetLocalTimeEx(&time);
}

}  // namespace

void Dlt719LongFrameDataProcess(int commid, DLT719PORTDEF& port, int device, kit::Bytes asdu) {
  ByteReader in(asdu);
  const BYTE type = in.u8();
  const int objects = in.u8() & 0x7F;
  const BYTE cause = in.u8();
  in.skip(3);
  if (!in.ok()) return;
  Answer answer{.commid = commid, .port = port, .device = port.dev[device]};
  const auto goOn = [&] {
    answer.device.readingSince = TimeEx2();
    AskForMore(commid, port, device);
  };

  if (type == kClock) {
    answer.device.isReadingFlag = false;
    if (meters::TakesTime(commid) && cause == kRequested) Dlt719SynTime(in);
  } else if (std::ranges::count(kMirrors, type) != 0) {
    if ((cause & 0x3F) == kConfirmed) return goOn();
    answer.device.isReadingFlag = false;
    PassTurn(port, device);
  }
  for (const auto& data : kData) {
    if (data.type != type) continue;
    if (cause == kRequested) goOn();
    // Most requests may bring nothing new: there may be one total an hour. Others bring many, one
    // by one.
    const double period = type == kTotals    ? port.iCmdTimeConst[kTotalsDue]
                          : type == kTariffs ? port.iCmdTimeConst[kTariffsDue]
                                             : 0;
    const auto storing = kit::BroughtBy(commid, device).told(type, std::max(1.0, period / 2));
    for (int i = 0; i < objects && in.left() >= data.objectBytes; ++i)
      data.process(answer, ByteReader(in.bytes(data.objectBytes)));
  }
}

}  // namespace dlt719
