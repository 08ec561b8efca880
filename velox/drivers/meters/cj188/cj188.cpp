// CJ/T 188: a master that reads water meters, and others of their kind, on a serial bus.
//
// Each command that falls due goes to every meter of the port. Values become analogs, meter by
// meter in the order of the commands, and a meter's status word 16 digitals.
//
//     FE FE FE  68  type  A0 ... A6  control  L  DI0 DI1  SER  data  sum  16
#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/image.h"
#include "drivers/meters/meterbus.h"
#include "drivers/meters/meterhelp.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

namespace {

constexpr DWORD kMeteringData = 0x901F;
// A command's code is its row, from 1: the present readings, then those of 1 to 12 months ago.
constexpr DWORD CJ188Cmd_tab[] = {kMeteringData, 0xD120, 0xD121, 0xD122, 0xD123, 0xD124, 0xD125,
                                  0xD126,        0xD127, 0xD128, 0xD129, 0xD12A, 0xD12B};
constexpr int kMostCommands = 16;
constexpr double kSeconds = 1000;  // milliseconds: the unit of periods

constexpr BYTE kWakeUp = 0xFE;
constexpr std::size_t kWakeUps = 3;
constexpr BYTE kRead = 0x01;
constexpr BYTE kFailed = 0x40;  // in an answer's control code
constexpr std::size_t kTypeAt = 1, kAddressAt = 2, kControlAt = 9, kLengthAt = 10;
constexpr std::size_t kAround = 13;  // the bytes of a frame that L doesn't count
constexpr std::size_t kLongestFrame = 1022;
constexpr std::size_t kValueBytes = 4, kFieldBytes = 5;  // the fifth is the unit
constexpr int kStatusBits = 16;

struct CJ188_PMI_ADDR {
  std::array<BYTE, 7> bcd_addr{};
  int DLT_type = 0;
  kit::DeviceWatch watch;
  kit::MissedRounds missed;
};

struct CJ188PORTDEF {
  kit::RollCall roll;
  int iAvailPiNum = 0;  // values of one answer
  std::vector<CJ188_PMI_ADDR> id;
  meters::Commands commands;
  meters::ValueList values;

  meters::Bus bus{kLongestFrame};
  int CurCmdIdx = 0;  // the command of the present round
  int asked = -1;     // the meter that the last request went to

  // The first meter with the address of this frame, or -1.
  int find(kit::Bytes frame) const {
    const auto found = std::ranges::find_if(id, [&](const CJ188_PMI_ADDR& meter) {
      return std::ranges::equal(meter.bcd_addr, frame.subspan(kAddressAt, meter.bcd_addr.size()));
    });
    return found == id.end() ? -1 : static_cast<int>(found - id.begin());
  }
};

CJ188PORTDEF* PortOf(int commid) { return meters::BlockOf<CJ188PORTDEF>(commid); }

// A frame ends with the first 16h from where L puts it: it may have more bytes than it says.
int WholeFrame(kit::Bytes held) {
  if (held[0] != meters::kStart) return kit::Collector::kNoStart;
  if (held.size() <= kLengthAt || held.size() < held[kLengthAt] + kAround)
    return kit::Collector::kMore;
  held = held.first(std::min(held.size(), kLongestFrame));
  const auto end =
      std::find(held.begin() + held[kLengthAt] + kAround - 1, held.end(), meters::kEnd);
  if (end != held.end()) return static_cast<int>(end - held.begin()) + 1;
  return held.size() < kLongestFrame ? kit::Collector::kMore : kit::Collector::kNoStart;
}

void BuildCJ188Cmd(int commid, const CJ188_PMI_ADDR& meter, DWORD identifier) {
  BYTE room[19];
  ByteWriter frame(room);
  frame.fill(kWakeUp, kWakeUps).u8(meters::kStart).u8(static_cast<BYTE>(meter.DLT_type));
  frame.bytes(meter.bcd_addr).u8(kRead).u8(3).u16le(static_cast<WORD>(identifier)).u8(0);
  meters::CloseFrame(frame, kWakeUps);
  PutPollCmdToBuf(commid, kit::kPoll, 0, room, sizeof room, commid);
}

void MakeDue(CJ188PORTDEF& port) {
  for (meters::Command& command : port.commands) command.fallDue();
}

// The meters as the roll call wants them.
struct Meters {
  int commid;
  CJ188PORTDEF& port;

  int devices() const { return static_cast<int>(port.id.size()); }
  kit::DeviceWatch& watch(int m) const { return port.id[m].watch; }
  void silent(int) const {
    if (!kit::IsOpen(commid)) MakeDue(port);
  }
};

void FindNextCJ188Command(int commid, CJ188PORTDEF& port, double now) {
  const Meters meters{commid, port};
  const bool asks = port.roll.call(commid, now, meters);
  if (port.roll.standsBy()) MakeDue(port);
  if (!kit::IsOpen(commid)) return;
  for (meters::Command& command : port.commands) command.period.count();
  if (!port.bus.round.over()) kit::Settle(commid, now);
  if (!asks || !CheckPollCmdBufEmpty(commid)) return;
  int m = port.bus.round.next(port.roll, now, meters);
  if (m < 0) {
    if (kit::NextDue(port.commands, port.CurCmdIdx) < 0) return port.roll.nobodyWaits();
    port.commands[port.CurCmdIdx].leaves();
    port.bus.round.start(meters.devices());
    m = port.bus.round.next(port.roll, now, meters);
  }
  if (m < 0) return;
  CJ188_PMI_ADDR& meter = port.id[m];
  const meters::Command& command = port.commands[port.CurCmdIdx];
  BuildCJ188Cmd(commid, meter, command.identifier);
  command.asks(commid, m, now);
  meter.missed.asked(port.roll, now, m, meter.watch);
}

void StoreValues(int commid, int first, int most, kit::Bytes data) {
  const int count = std::min(most, static_cast<int>(data.size() / kFieldBytes));
  for (int k = 0; k < count; ++k) {
    const auto value =
        static_cast<float>(kit::FromBcd(data.subspan(k * kFieldBytes, kValueBytes), false));
    kit::WriteValue(commid, PNT_AI, first + k, value);
    UdpSendDebugF(kDebugProtocol, "commid = %d,  point = %d , aipntmsg.EuValue = %.2f \n",
                  commid + 1, first + k + 1, value);
  }
}

void CJ188ProcessData(int commid, CJ188PORTDEF& port, int m, kit::Bytes frame) {
  if (m < 0) return UdpSendDebug("water address not found.", kDebugProtocol);
  CJ188_PMI_ADDR& meter = port.id[m];
  meter.missed.answered(port.roll, TimeEx2(), m, meter.watch);
  if (frame[kControlAt] & kFailed)
    return UdpSendDebug("read water meter data failed.", kDebugProtocol);
  if (frame[kTypeAt] >= 0x20 && frame[kTypeAt] <= 0x29)  // heat meters have other fields
    return UdpSendDebug("water meter type error.", kDebugProtocol);

  ByteReader in(frame.subspan(kLengthAt + 1, frame.size() - kAround));
  const auto* entry = port.values.find(in.u16le());
  in.skip(1);
  const kit::Bytes data = in.bytes(in.left());
  if (entry == nullptr || !in.ok()) return;
  const auto storing = kit::BroughtBy(commid, m).by(static_cast<int>(entry->identifier));
  StoreValues(commid, port.values.points() * m + entry->first,
              std::min(entry->points, port.iAvailPiNum), data);
  if (entry->identifier != kMeteringData || data.size() < 2) return;
  const WORD status = ByteReader(data.last(2)).u16le();
  for (int bit = 0; bit < kStatusBits; ++bit)
    kit::WriteState(commid, kStatusBits * m + bit, status >> bit & 1);
}

}  // namespace

// clang-format off
const char* const gpStrCJ188ConfigInfo[24] = {
  "*******CJ188规约开始*******",
  METER_HELP_BEFORE_CODES,
  " # 1=正向有功电能",
  " # 2=反向有功电能",
  " # 3=正向无功电能",
  " # 4=反向无功电能",
  METER_HELP_BEHIND_CODES,
  "*******CJ188规约结束*******",
  ""};
// clang-format on

void CJ188ReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = meters::NewBlock<CJ188PORTDEF>(commid);
  if (port == nullptr) return;
  meters::Settings items(commid, configbuf, len);
  port->roll.status = items.statusPoints();
  port->roll.rest = 0;  // a silent meter has its turn in every round that leaves it one
  items.number();       // whether a master acknowledges: there is no forwarding side
  port->iAvailPiNum = std::clamp(items.number().number(), 0, meters::kMostValues);
  const int commands = items.number().number();
  const int count = items.number().number();
  if (count < 1 || !meters::IsWithin(commid, "number of meters", count, meters::kMostMeters) ||
      !meters::IsWithin(commid, "number of commands", commands, kMostCommands))
    return;
  port->id.resize(count);
  for (CJ188_PMI_ADDR& meter : port->id) {
    meters::LongToBCDAddr(meters::atoint64i(items.number().text), meter.bcd_addr.data(),
                          static_cast<int>(meter.bcd_addr.size()));
    meter.DLT_type = items.number().number();
  }
  port->commands.resize(std::max(commands, 0));
  meters::ReadCommands(commid, items, CJ188Cmd_tab, kSeconds, port->commands);
}

void CJ188ReadConfig(int commid) {
  CJ188PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  port->values = {};
  for (const meters::Command& command : port->commands)
    port->values.add(command.identifier,
                     command.identifier == kMeteringData ? port->iAvailPiNum : 1);
}

void CJ188RecvData(int commid, unsigned char* buf, int len) {
  CJ188PORTDEF* port = PortOf(commid);
  if (port == nullptr || !port->bus.open(commid)) return;
  meters::Receive(commid, port->bus, buf, len, WholeFrame, [&](kit::Bytes frame) {
    const int m = port->find(frame);
    if (m >= 0 && m == port->asked) kit::Answered(commid);
    CJ188ProcessData(commid, *port, m, frame);
  });
}

void CJ188Timer(int commid) {
  static constexpr kit::SenderRules kRules{.shortest = kWakeUps + kAround, .countTimeouts = true};
  CJ188PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  const bool open = port->bus.open(commid);
  if (meters::Forwards(commid)) return;
  const double now = TimeEx2();
  FindNextCJ188Command(commid, *port, now);
  if (!open) return;
  const auto wrap = [&](const kit::Command& command, ByteWriter& line) {
    const kit::Bytes frame = command.frame.subspan(kWakeUps);
    port->bus.collector.reset();
    port->bus.sends(frame);
    port->asked = port->find(frame);
    line.bytes(command.frame);
  };
  kit::SendNext(commid, now, kRules, wrap, {.lost = [&](const kit::Command&) {
                  if (port->asked < 0) return;
                  CJ188_PMI_ADDR& meter = port->id[port->asked];
                  meter.missed.count(commid, port->roll, now, port->asked, meter.watch);
                }});
}

void CJ188YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}

void CJ188SendSystemTime(int) {}  // no meter's clock is set

void CJ188Exit(int commid) { meters::DeleteBlock<CJ188PORTDEF>(commid); }

extern constinit const FUNCTION_CALL CJ188Driver = {
    .Account = "CJ188 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrCJ188ConfigInfo,
    .ReadProtocolConfig = CJ188ReadProtocolConfig,
    .ReadConfig = CJ188ReadConfig,
    .RecvData = CJ188RecvData,
    .Timer = CJ188Timer,
    .YkYtProcess = CJ188YkYtProcess,
    .SendSystemTime = CJ188SendSystemTime,
    .ProtocolExit = CJ188Exit,
};
