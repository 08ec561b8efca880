// Replies that bring versions, the time, measured values, states and events.
#include <strings.h>

#include <algorithm>
#include <chrono>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/protection/a101/port.h"
#include "point/pointimage.h"
#include "process/drivercalls.h"
#include "route/commands.h"

namespace a101 {
namespace {

// Old units send counts, and an analog's name says what they are worth.
constexpr double kFullScale = 2047;
constexpr double kAmperes = 1.2 * 5, kVolts = 1.2 * 100, kWatts = 1.2 * 100 * 5 * 1.7320508;
struct Scale {
  const char* name;
  double atFullScale;
  double offset = 0;
};
constexpr Scale kScales[] = {
    {"3I0", kAmperes}, {"IA", kAmperes}, {"IB", kAmperes}, {"IC", kAmperes}, {"IBC", kAmperes},
    {"IAP", 10},       {"IBP", 10},      {"ICP", 10},      {"UA", kVolts},   {"UB", kVolts},
    {"UC", kVolts},    {"UAB", kVolts},  {"UBC", kVolts},  {"UCA", kVolts},  {"UX", kVolts},
    {"3U0", kVolts},   {"P", kWatts},    {"Q", kWatts},    {"COS", 1},       {"F", 2, 50},
};

void WriteCounts(const Reply& reply, std::size_t index, int raw) {
  Device& device = reply.device;
  const int point = device.sAiDBOrientation.m_iStartPntNo + static_cast<int>(index);
  if (index >= kNamedAnalogs) {
    kit::WriteRaw(reply.port.commid, PNT_AI, point, static_cast<DWORD>(raw));
    return;
  }
  auto value = static_cast<float>(raw);
  for (const Scale& scale : kScales) {
    if (strcasecmp(scale.name, device.strAiName[index].c_str()) != 0) continue;
    value = static_cast<float>(static_cast<std::int16_t>(raw) * scale.atFullScale / kFullScale +
                               scale.offset);
    if (scale.offset != 0) device.frequency = value;
  }
  kit::WriteValue(reply.port.commid, PNT_AI, point, value);
}

void WriteReal(const Reply& reply, int index, Bytes four) {
  kit::WriteValue(reply.port.commid, PNT_AI, reply.device.sAiDBOrientation.m_iStartPntNo + index,
                  RealOf(four));
}

void ReportChanges(const Port& port) {
  if (port.m_psVelox->DiChange == 0 || GetIec61850servercommid() < 0) return;
  sendreport_now(port.commid);
  port.m_psVelox->DiChange = 0;
}

}  // namespace

// Devices count the seconds of their local time from 1 January. A count beyond any year's began
// in 1970; a year of 0 then leaves it its own.
DAY_TIME TimeOf(int year, DWORD seconds, int milliseconds) {
  namespace chrono = std::chrono;
  const bool inYear = seconds < 366 * 86400;
  const chrono::year start{inYear ? std::min(year, 9999) : 1970};
  const chrono::year_month_day date{chrono::sys_days{start / 1 / 1} +
                                    chrono::days{seconds / 86400}};
  const auto day = static_cast<BYTE>(unsigned{date.day()});
  return {.Year = static_cast<WORD>(inYear || year == 0 ? int{date.year()} : year),
          .Month = static_cast<BYTE>(unsigned{date.month()}),
          .Day = day,
          .MonthDay = day,
          .Hour = static_cast<BYTE>(seconds / 3600 % 24),
          .Min = static_cast<BYTE>(seconds / 60 % 60),
          .Sec = static_cast<BYTE>(seconds % 60),
          .mSec = static_cast<WORD>(milliseconds % 1000)};
}

float RealOf(Bytes four) {
  return static_cast<float>(kit::Real(four, kit::ByteOrder::kLowWordFirst));
}

void A101VersionResponseProcess(const Reply& reply) {
  Device& device = reply.device;
  device.newGeneration = true;  // whatever its line says
  ByteReader data(reply.data());
  for (int k = 0; k < device.m_iDeviceVersionNum && data.left() >= 2; ++k)
    kit::WriteRaw(reply.port.commid, PNT_AI, device.firstVersionPoint + k, data.u16le());
  MakeA101GeneralCommand(reply.port, device, device.units[0].address, kReadMemory);
}

void A101MemoryResponseProcess(const Reply& reply) {
  Device& device = reply.device;
  const int commid = reply.port.commid;
  const Bytes data = reply.data();
  kit::WriteRaw(commid, PNT_AI, device.memoryPoint(), ByteReader(data).u16le());
  AI_DEF version{};
  GetPntMsg(commid, device.firstVersionPoint, &version, PNT_AI, PNT_RAW_VALUE);
  std::string hardware =
      Format("%02u.%02u", (version.RawValue & 0xFF) % 100, (version.RawValue >> 8 & 0xFF) % 100);
  std::string software = Format("0%d.%02d", data[0] % 10, data[1] % 100);
  if (reply.devices() == 1)  // the server knows the port, and would show them for all
    SendBackVersionMessageToIec61850Server(commid, hardware.data(), software.data());
  device.watch.state = kit::DeviceWatch::kOnline;
  device.watch.gone = false;
  MakeA101GeneralCommand(reply.port, device, device.units[0].address, kReadCoefficients);
}

void A101TimeResponseProcess(const Reply& reply) {
  ByteReader data(reply.data());
  const WORD year = data.u16be();
  const DWORD seconds = data.u32be();
  DAY_TIME time = TimeOf(year, seconds, data.u16be());
  if (reply.port.m_psVelox->CheckTime != 1 || !data.ok()) return;
  ConsolePrint("A101TimeResponseProcess = %04d-%02d-%02d %02d:%02d:%02d.%03d\n", time.Year,
               time.Month, time.Day, time.Hour, time.Min, time.Sec, time.mSec);
  SetLocalTimeEx(&time);
}

void A101AiResponseProcess(const Reply& reply) {
  Device& device = reply.device;
  ByteReader data(reply.data());
  const int points = device.sAiDBOrientation.m_iPntNum;
  const int most = reply.port.m_psVelox->AiNum;
  if (!device.newGeneration) {
    for (int i = 0; i < std::min(points, most) && data.left() >= 2; ++i)
      WriteCounts(reply, i, static_cast<std::int16_t>(data.u16be()));
    return;
  }
  if (reply.number() != 0 && reply.number() != device.bAiFrameNo + 1)
    return ConsolePrint(
        "A101AiResponseProcess Failed: bFrame = %d, pPortParam->m_psDevice[%d].bAiFrameNo = %d\n",
        reply.number(), device.index, device.bAiFrameNo);
  if (reply.number() == 0) device.ReceivedAiNum = 0;
  device.bAiFrameNo = reply.number();
  for (int i = 0; i < most && data.left() >= 4; ++i, ++device.ReceivedAiNum) {
    const Bytes value = data.bytes(4);
    if (device.ReceivedAiNum < points) WriteReal(reply, device.ReceivedAiNum, value);
  }
}

void A101ChangeAiResponseProcess(const Reply& reply) {
  const bool reals = reply.device.newGeneration;
  for (ByteReader data(reply.data()); data.left() >= (reals ? 6U : 4U);) {
    const WORD index = data.u16be();
    if (index >= reply.device.sAiDBOrientation.m_iPntNum) return;
    reals ? WriteReal(reply, index, data.bytes(4)) : WriteCounts(reply, index, data.u16be());
  }
}

void A101DiResponseProcess(const Reply& reply) {
  const auto [first, points] = reply.device.sDiDBOrientation;
  const Bytes data = reply.data();
  for (int i = 0; i < std::min(points, static_cast<int>(8 * data.size())); ++i)
    kit::WriteState(reply.port.commid, first + i, data[i / 8] >> i % 8 & 1);
  ReportChanges(reply.port);
}

void A101SoeResponseProcess(const Reply& reply) {
  const auto [first, points] = reply.device.sDiDBOrientation;
  const bool setsState = reply.device.m_bSoeEqualChangeDi;
  ByteReader data(reply.data());
  while (data.left() >= 8) {
    const DWORD seconds = data.u32be();
    const WORD milliseconds = data.u16be();
    const BYTE stateAndYear = data.u8();
    const BYTE index = data.u8();
    if (index >= points) continue;
    const BYTE state = stateAndYear >> 7;
    const int year = seconds < 366 * 86400 ? 2000 + (stateAndYear & 0x7F) % 100 : 0;
    if (setsState) kit::WriteState(reply.port.commid, first + index, state);
    kit::WriteEvent(reply.port.commid, first + index, state, TimeOf(year, seconds, milliseconds),
                    kit::kWhenAsked);
  }
  if (setsState) ReportChanges(reply.port);
}

void A101PiResponseProcess(const Reply& reply) {
  const auto [first, points] = reply.device.sPiDBOrientation;
  ByteReader data(reply.data());
  for (int i = 0; i < points && data.left() >= 4; ++i)
    kit::WriteRaw(reply.port.commid, PNT_PI, first + i, data.u32be());
}

}  // namespace a101
