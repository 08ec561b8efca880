#include "drivers/modbus/families/relays/reply.h"

#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"

DAY_TIME RelayTime(int year, int month, int day, int hour, int minute, int millisecondsOfMinute) {
  return {.Year = static_cast<WORD>(year),
          .Month = static_cast<BYTE>(month),
          .Day = static_cast<BYTE>(day),
          .Hour = static_cast<BYTE>(hour),
          .Min = static_cast<BYTE>(minute),
          .Sec = static_cast<BYTE>(millisecondsOfMinute / 1000),
          .mSec = static_cast<WORD>(millisecondsOfMinute % 1000)};
}

DAY_TIME RelayReply::time(std::size_t at) const {
  return RelayTime(2000 + byte(at), byte(at + 1) & 0x0F, byte(at + 2) & 0x1F, byte(at + 3) & 0x1F,
                   byte(at + 4) & 0x3F, word(at + 5));
}

int FindPoint(const MODBUSDEVDEF& relay, int fun, int inf) {
  return FindPoint(relay, [&](const DBINFO& p) { return p.m_u8Fun == fun && p.m_u8Inf == inf; });
}

EVENTNAME NameOf(const MODBUSDEVDEF& relay, int point) {
  const DBINFO& info = relay.map->points[point];
  return {1, info.m_u8ProvFun, info.m_u8ProvInf};
}

void ShowState(int commid, const MODBUSDEVDEF& relay, int point, bool state) {
  if (const int number = relay.di.at(point); number >= 0)
    kit::WriteState(commid, number, state ? 1 : 0);
}

// A relay that nobody has set tells zeros.
void StampEvent(int commid, const MODBUSDEVDEF& relay, int point, BYTE status, const DAY_TIME& time,
                EVENTNAME name) {
  kit::WriteEvent(
      commid, relay.di.at(point), status, time.Month != 0 ? time : LocalNow(), kit::kWhenAsked,
      {.type = name.type, .fun = name.fun, .inf = name.inf, .ends = name.ends, .ring = true});
}

void ReportEvent(int commid, const MODBUSDEVDEF& relay, int point, BYTE status,
                 const DAY_TIME& time, EVENTNAME name) {
  StampEvent(commid, relay, point, status, time, name);
  if (relay.m_bSoeEqualChangeDi) ShowState(commid, relay, point, status != 0);
}

void ReportBeginning(int commid, const MODBUSDEVDEF& relay, int point, const DAY_TIME& time,
                     EVENTNAME name) {
  name.ends = false;
  ReportEvent(commid, relay, point, 1, time, name);
}

void ReadAnalogs(int commid, const MODBUSPORTPARAM& port, int device, kit::ByteOrder plain,
                 AnalogReader* read) {
  const MODBUSDEVDEF& relay = port.devices[device];
  const kit::Request* request = AnsweredRequest(port, device, GROUP_AI);
  if (request == nullptr) return;
  const auto& formats = relay.map->analogs;
  kit::Bytes data = ReplyData(port);
  for (int value = request->firstPoint; value < relay.ai.count() && data.size() >= 2; ++value) {
    const int point = relay.ai.at(value);
    std::size_t size = 2;
    if (formats.empty())
      StoreRaw(commid, point, static_cast<DWORD>(kit::Unsigned(data.first(2), plain)), 1);
    else if (value < static_cast<int>(formats.size()) && formats[value].registers != 0)
      size = read(commid, relay, point, formats[value], data);
    else
      return;
    if (size == 0) return;
    data = data.subspan(size);
  }
}

void StoreRaw(int commid, int point, DWORD raw, int registers) {
  if (registers < 2 && kit::IsSigned(commid, point))
    raw = static_cast<DWORD>(static_cast<std::int16_t>(raw));
  kit::WriteRaw(commid, PNT_AI, point, raw);
}
