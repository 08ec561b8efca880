// SL651: a hydrological telemetry station that reports to its centre, in the HEX/BCD encoding.
//
// A forwarding port is the station of its first device: it keeps the link alive and sends timed
// reports, and waits for no answer. What comes in, on either side, only shows that the line lives.
//
//     7E 7E  centre  station(5)  password(2)  function  length(2)  02  body  03  CRC(2)
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/line/checksum.h"
#include "driverkit/points/firstvalues.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/block.h"
#include "drivers/environment/bcd.h"
#include "drivers/environment/codelist.h"
#include "drivers/environment/reportline.h"
#include "drivers/environment/sl651/element.h"
#include "records/drivertable.h"

const char* const gpStrSL651ConfigInfo[1] = {""};

namespace {

using kit::Collector;

constexpr BYTE kStart = 0x7E, kText = 0x02, kTextInPackets = 0x16, kEnd = 0x03;
constexpr BYTE kLinkMaintenance = 0x2F, kTimedReport = 0x32;
constexpr WORD kStationFollows = 0xF1F1, kTimeFollows = 0xF0F0;
constexpr std::size_t kLengthAt = 11, kHead = 14, kTail = 3;
constexpr int kMostElements = 128;
constexpr std::size_t kRoom = 2048;  // holds that many of the longest format
constexpr WORD kPause = 50;
constexpr kit::SenderRules kRules{.shortest = 3};

int Measure(kit::Bytes held) {
  if (held.size() > 1 && held[1] != kStart) return Collector::kNoStart;
  if (held.size() < kHead) return Collector::kMore;
  if (held[kHead - 1] != kText && held[kHead - 1] != kTextInPackets) return Collector::kNoStart;
  const int body = ByteReader(held.subspan(kLengthAt)).u16be() & 0x0FFF;  // without the direction
  return static_cast<int>(kHead + kTail) + body;
}

bool IsSound(kit::Bytes frame) {
  return kit::ModbusCRC(frame.first(frame.size() - 2)) == ByteReader(frame.last(2)).u16be();
}

constexpr environment::Framing kFraming{kStart, 1024, 0, Measure, IsSound};

struct SL651DEVDEF {
  std::uint64_t address = 0;  // five bytes
  BYTE category = 0;          // a letter: H is a river station
  WORD m_iPassWord = 0;
  BYTE m_iPlatformAddr = 0;
  std::string m_szTemplateName;
  int points = 0;  // that its template announces
  std::vector<sl651::SL651CODENUM> m_sCommandConfig;
};

struct SL651PORTDEF {
  bool m_bInitFlag = false;
  WORD m_wSendSequence = 0;
  environment::ReportCycle reports, heartbeats;
  kit::FirstValues firstValues;
  std::vector<SL651DEVDEF> devices;
  environment::ReportLine line{kFraming};
};
using Port = SL651PORTDEF;

void PutMinute(ByteWriter& to, const DAY_TIME& t) {
  for (const int field : {t.Year % 100, +t.Month, +t.Day, +t.Hour, +t.Min})
    kit::PutBcd(to, field, 1);
}

void PutObservation(ByteWriter& body, int commid, const SL651DEVDEF& device, const DAY_TIME& now) {
  body.u16be(kStationFollows).number(device.address, 5, true);
  PutMinute(body.u8(device.category).u16be(kTimeFollows), now);
  const int listed = static_cast<int>(device.m_sCommandConfig.size());
  for (int i = 0; i < std::min({device.points, listed, kMostElements}); ++i)
    if (const kit::Source source = kit::SourceOf(commid, PNT_AI, i); source.valid)
      device.m_sCommandConfig[i].put(body, source.value);
}

void MakeProvSl651Command(int commid, const Port& port, BYTE function) {
  const SL651DEVDEF& device = port.devices[0];
  const DAY_TIME now = LocalNow();
  BYTE room[kRoom];
  ByteWriter frame(room, sizeof room);
  frame.u8(kStart).u8(kStart).u8(device.m_iPlatformAddr).number(device.address, 5, true);
  frame.u16be(device.m_iPassWord).u8(function).u16be(0).u8(kText);
  PutMinute(frame.u16be(port.m_wSendSequence), now);
  kit::PutBcd(frame, now.Sec, 1);
  if (function == kTimedReport) PutObservation(frame, commid, device, now);
  frame.patch16be(kLengthAt, static_cast<WORD>(frame.size() - kHead));
  frame.u8(kEnd);
  frame.u16be(kit::ModbusCRC({room, frame.size()}));
  environment::QueueReport(commid, {room, frame.size()}, kPause);
}

void FindNextProvSl651Command(int commid, Port& port, double now, bool heard) {
  if (!std::exchange(port.m_bInitFlag, true)) {
    MakeProvSl651Command(commid, port, kLinkMaintenance);
    port.heartbeats.last = now;
  }
  if (heard && port.reports.due(now)) {
    MakeProvSl651Command(commid, port, kTimedReport);
    ++port.m_wSendSequence;
  }
  if (port.heartbeats.due(now)) MakeProvSl651Command(commid, port, kLinkMaintenance);
}

}  // namespace

void Sl651ReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  items.skip(2);  // status points, which this driver doesn't write
  for (int left = environment::DevicesIn(items.next()); left > 0 && items.more(); --left) {
    SL651DEVDEF& device = port->devices.emplace_back();
    device.address = environment::StationCode(items.next().text);
    if (const kit::Item type = items.next(); !type.empty()) device.category = type.text[0];
    device.m_iPassWord = static_cast<WORD>(items.next().number());
    device.m_iPlatformAddr = static_cast<BYTE>(items.next().number());
    items.skip(1);  // the type of message
    // Every device has the two periods, and the last one's hold.
    if (const kit::Item period = items.next()) port->reports.seconds = period.number();
    if (const kit::Item period = items.next()) port->heartbeats.seconds = period.number();
    const kit::Item name = items.next();
    device.m_szTemplateName = name.is("") ? "sl651" : name.cut(30);
  }
}

void Sl651ReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  for (SL651DEVDEF& device : port->devices) {
    device.m_sCommandConfig.clear();
    device.points = environment::ReadCodeList(
        commid, device.m_szTemplateName,
        [&](std::string_view entry) { return device.m_sCommandConfig.emplace_back(entry).values; });
  }
}

void Sl651RecvData(int commid, unsigned char* buf, int len) {
  if (Port* port = kit::BlockOf<Port>(commid)) port->line.receive(commid, buf, len);
}

void Sl651Timer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->line.tick(commid);
  if (port->devices.empty()) return;
  const double now = TimeEx2();
  const bool heard = port->firstValues.there(commid, now, {PNT_AI});
  if (environment::MayReport(commid)) FindNextProvSl651Command(commid, *port, now, heard);
  port->line.send(commid, now, kRules);
}

void Sl651YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void Sl651Exit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL Sl651Driver = {
    .Account = "SL651 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrSL651ConfigInfo,
    .ReadProtocolConfig = Sl651ReadProtocolConfig,
    .ReadConfig = Sl651ReadConfig,
    .RecvData = Sl651RecvData,
    .Timer = Sl651Timer,
    .YkYtProcess = Sl651YkYtProcess,
    .ProtocolExit = Sl651Exit,
    .Listens = true,
};
