// A collecting port asks all its stations for their present values whenever a command falls due,
// and keeps the first value of each answer. A forwarding port reports its analogs every ten seconds
// and answers nothing.
//
//     68  L  68  control  A1 ... A5  AFN  data  CRC  16
#include "drivers/environment/szy206.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/debugtext.h"
#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/rounds.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/finder.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/firstvalues.h"
#include "driverkit/points/image.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/environment/bcd.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

const char* const gpStrSZY206ConfigInfo[1] = {""};

namespace {

constexpr BYTE kStart = 0x68, kEnd = 0x16;
constexpr BYTE kAsks = 0x01, kAddresses = 0x0A, kReports = 0xB3;  // control bytes
constexpr BYTE kPresentValues = 0xB0, kSelfReport = 0xC0;         // function codes
constexpr std::size_t kControlAt = 3, kAddressAt = 4, kFunctionAt = 9, kDataAt = 10;
constexpr int kHead = 7;    // of L: control byte, address and function code
constexpr int kAround = 5;  // the bytes that L doesn't count
constexpr std::size_t kLongestFrame = 198;
constexpr int kValueBytes = 5;
constexpr BYTE kNoDigit = 0xAA;    // in all bytes of a value that nobody knows
constexpr int kMostReported = 47;  // more don't fit L
constexpr double dSenddatacycle = 10;
constexpr WORD kReportPause = 1000;

// A command's code is its number less one.
constexpr int kHighestCommand = 16;
constexpr int kMostCommands = 29;  // of a port
constexpr int kStoredCode = 3, kCountersCode = 15, kRefusedCode = -1;

constexpr std::array<std::string_view, 4> kBlockNames = {"YC", "YCALARM", "YXALARM", "YMALARM"};

struct PointBlock {
  int m_iStnNo = 0;
  std::int64_t m_iStartPntNo = 0;
  int m_iPntNum = 0;
};
using PointBlocks = std::array<PointBlock, kBlockNames.size()>;

struct Szy206CMDDEF {
  int code = 0;
  kit::Period period;
};

struct Szy206DEVDEF {
  std::array<BYTE, 5> bcd_addr{};
  std::string cDevType;
  int iAvailPiNum = 0;
  std::vector<Szy206CMDDEF> commands;
  int CurCmdIdx = 0;
  int AiCmdNum = 0;
  kit::DeviceWatch watch;
  kit::MissedRounds missed;
  PointBlocks blocks;  // what its template says; values are stored by its commands alone
};

struct Szy206PORTDEF {
  kit::RollCall roll;
  std::vector<Szy206DEVDEF> devices;
  int CurPmiIdx = 0;
  double dSendcycle = 0;
  kit::FirstValues firstValues;  // of a forwarding port
  kit::FrameFinder finder{kLongestFrame};
  int asked = -1;
  kit::Round round;

  int count() const { return static_cast<int>(devices.size()); }
  // The first station with the address of this frame, or -1.
  int find(kit::Bytes frame) const {
    const auto found = std::ranges::find_if(devices, [&](const Szy206DEVDEF& device) {
      return std::ranges::equal(device.bcd_addr, frame.subspan(kAddressAt, device.bcd_addr.size()));
    });
    return found == devices.end() ? -1 : static_cast<int>(found - devices.begin());
  }
};
using Port = Szy206PORTDEF;

// False when a number below 1 has ended the text. One pair stands there even for no commands.
bool ReadCommands(int commid, kit::Items& items, int& room, Szy206DEVDEF& device) {
  const int pairs = std::max(items.next().number(), 0);
  if (pairs > room) VLOG("port %d: serves its first %d commands\n", commid + 1, kMostCommands);
  const int kept = std::min(pairs, room);
  room -= kept;
  device.commands.resize(kept);
  for (int i = 0; i < std::max(pairs, 1); ++i) {
    const int number = items.next().number();
    if (number < 1) return false;
    const auto ticks =
        static_cast<DWORD>(std::max(SaturatedTo<int>(items.next().decimal() * 1000 / 30), 0));
    if (i >= kept) continue;
    if (number <= kHighestCommand) {
      device.commands[i] = {number - 1, {ticks}};
      continue;
    }
    device.commands[i].code = kRefusedCode;
    VLOG("port %d: command number %d is refused, the highest is %d\n", commid + 1, number,
         kHighestCommand);
  }
  return true;
}

PointBlocks ReadBlocks(int commid, const std::string& type) {
  PointBlocks blocks;
  const auto lines = kit::TemplateLines(commid, "inf/" + type + ".inf");
  if (!lines) return blocks;
  int count = 0;
  for (const std::string& line : *lines) {
    if (ToUtf8(line).find("设备描述") != line.npos) continue;
    kit::Items items(line);
    const kit::Item number = items.next(), name = items.next();
    if (!number.empty() && !number.last) count = number.digits();
    const auto* kind = std::ranges::find(kBlockNames, name.text);
    if (kind != kBlockNames.end() && !name.last)
      blocks[kind - kBlockNames.begin()] = {.m_iStnNo = commid + 1, .m_iPntNum = count};
  }
  return blocks;
}

void Szy206ReCalcDevDataPntStart(Port& port) {
  std::int64_t next = 0;
  for (Szy206DEVDEF& device : port.devices)
    for (PointBlock& block : device.blocks)
      if (block.m_iPntNum > 0) block.m_iStartPntNo = std::exchange(next, next + block.m_iPntNum);
}

int LengthOf(kit::Bytes held) {
  if (held[0] != kStart) return kit::kNoStart;
  if (held.size() < 3) return kit::kMore;
  return held[2] == kStart && held[1] >= kHead ? held[1] + kAround : kit::kNoStart;
}

kit::Check Judge(kit::Bytes frame) {
  return kit::Judged(kit::CalSzy206Lpc(frame.subspan(kControlAt, frame[1])) ==
                     frame[frame.size() - 2]);
}

// Our own request, on a line that gives back what is sent.
bool IsEcho(kit::Bytes frame) {
  return frame[1] == kHead && (frame[kControlAt] == kAsks || frame[kControlAt] == kAddresses) &&
         frame[kFunctionAt] == kPresentValues;
}

void Szy206ProcessData(int commid, Port& port, kit::Bytes frame) {
  const int k = port.find(frame);
  if (k < 0) return;
  if (k == port.asked) kit::Answered(commid);
  Szy206DEVDEF& device = port.devices[k];
  device.missed.answered(port.roll, TimeEx2(), k, device.watch);
  const BYTE function = frame[kFunctionAt];
  if (frame[1] < kHead + kValueBytes || (function != kPresentValues && function != kSelfReport))
    return;
  const auto command = std::ranges::find(device.commands, kStoredCode, &Szy206CMDDEF::code);
  if (command == device.commands.end()) return;
  BYTE digits[kValueBytes];
  std::copy_n(frame.begin() + kDataAt, kValueBytes, digits);
  const bool backwards = (digits[kValueBytes - 1] & 0x80) != 0;
  digits[kValueBytes - 1] &= 0x0F;
  // A sensor without a value sends AA AA AA AA AA.
  const bool known =
      std::ranges::all_of(digits, [](BYTE two) { return two >> 4 <= 9 && (two & 0x0F) <= 9; });
  const int point = k * device.AiCmdNum + static_cast<int>(command - device.commands.begin());
  kit::BroughtPoints& book = kit::BroughtBy(commid, k);
  const auto storing = function == kSelfReport ? book.told(function) : book.by(function);
  if (!known) return kit::MarkInvalid(commid, PNT_AI, point, 1);
  const double flow = static_cast<double>(kit::FromBcd(digits, false)) / 1000;
  kit::WriteValue(commid, PNT_AI, point, static_cast<float>(backwards ? -flow : flow));
}

void QueueFrame(int commid, kit::Buffer buffer, BYTE control, const Szy206DEVDEF& device,
                BYTE function, kit::Bytes data = {}, WORD pause = 0) {
  kit::Frame frame;
  frame.u8(kStart).u8(static_cast<BYTE>(kHead + data.size())).u8(kStart);
  frame.u8(control).bytes(device.bcd_addr).u8(function).bytes(data);
  frame.u8(kit::CalSzy206Lpc(frame.all().subspan(kControlAt))).u8(kEnd);
  kit::Queue(commid, buffer, {}, frame.all(), pause);
}

// Commands behind one that is due don't count this tick. True when one of them begins a round.
bool CountPeriods(Port& port, bool idle) {
  for (int i = 1; i <= port.count(); ++i) {
    const int k = (port.CurPmiIdx + i) % port.count();
    Szy206DEVDEF& device = port.devices[k];
    const int commands = static_cast<int>(device.commands.size());
    for (int j = 1; j <= commands; ++j) {
      const int c = (device.CurCmdIdx + j) % commands;
      kit::Period& period = device.commands[c].period;
      period.count();
      if (!period.due()) continue;
      if (!idle) return false;
      port.CurPmiIdx = k;
      device.CurCmdIdx = c;
      period.restart();
      return true;
    }
  }
  return false;
}

// Nothing is known any more. Any command asks all stations, so one is enough.
void MakeDue(Port& port) {
  for (Szy206DEVDEF& device : port.devices)
    for (Szy206CMDDEF& command : device.commands)
      if (command.period.ticks != 0) return void(command.period.passed = command.period.ticks);
}

// The stations as the roll call wants them.
struct Stations {
  int commid;
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int k) const { return port.devices[k].watch; }
  void silent(int) const {
    if (!kit::IsOpen(commid)) MakeDue(port);
  }
};

void FindNextSzy206Command(int commid, Port& port, double now) {
  const Stations stations{commid, port};
  const bool asks = port.roll.call(commid, now, stations);
  if (port.roll.standsBy()) MakeDue(port);
  if (!kit::IsOpen(commid)) return;
  if (!port.round.over()) kit::Settle(commid, now);
  const bool idle = asks && CheckPollCmdBufEmpty(commid);
  int k = idle ? port.round.next(port.roll, now, stations) : -1;
  const bool over = idle && k < 0;
  if (CountPeriods(port, over)) {
    port.round.start(port.count());
    k = port.round.next(port.roll, now, stations);
  } else if (over) {
    port.roll.nobodyWaits();
  }
  if (k < 0) return;
  Szy206DEVDEF& station = port.devices[k];
  QueueFrame(commid, kit::kPoll, kAsks, station, kPresentValues);
  station.missed.asked(port.roll, now, k, station.watch, kPresentValues);
}

// Flows and totals take turns: three decimal places, then none.
void MakeProvSzy206Command(int commid, const Szy206DEVDEF& device) {
  kit::Frame data;
  for (int i = 0; i < std::min(kit::ServedCount(commid, PNT_AI), kMostReported); ++i) {
    const kit::Source source = kit::SourceOf(commid, PNT_AI, i);
    if (source.exists && !source.valid)
      data.fill(kNoDigit, kValueBytes);
    else
      kit::PutBcd(data, environment::DigitsOf(source.value, i % 2 == 0 ? 3 : 0, 2 * kValueBytes),
                  kValueBytes, false);
  }
  data.fill(0, 4);  // alarms and states
  const DAY_TIME time = LocalNow();
  for (const int part : {+time.Sec, +time.Min, +time.Hour, +time.Day, 0})
    kit::PutBcd(data, part, 1);
  QueueFrame(commid, kit::kAtOnce, kReports, device, kSelfReport, data.all(), kReportPause);
}

void FindNextProvSzy206Command(int commid, Port& port, double now) {
  if (!port.firstValues.there(commid, now, {PNT_AI})) return;
  if (port.devices.empty() || GetFendTxdFlag() <= 0 || !CheckPollCmdBufEmpty(commid) ||
      !kit::Passed(now, port.dSendcycle, dSenddatacycle))
    return;
  port.dSendcycle = now;
  MakeProvSzy206Command(commid, port.devices[0]);
}

}  // namespace

void Szy206ReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  port->roll.rest = 0;  // a silent station has its turn in every round that leaves it one
  port->devices.resize(kit::DeviceCount(commid, items.next()));
  int room = kMostCommands;
  for (Szy206DEVDEF& device : port->devices) {
    ByteWriter(device.bcd_addr).number(environment::StationCode(items.next().text), 5, false);
    device.cDevType = items.next().cut(19);
    items.skip(2);  // a meter's type, and whether reports are acknowledged: not used
    device.iAvailPiNum = std::clamp(items.next().number(), 0, 5);
    if (!ReadCommands(commid, items, room, device)) return;
    items.skip(1);  // a template's name: the type names it
  }
}

void Szy206ReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || port->devices.empty()) return;
  const PointBlocks blocks = ReadBlocks(commid, port->devices[0].cDevType);
  for (Szy206DEVDEF& device : port->devices) {
    device.blocks = blocks;
    device.AiCmdNum = 0;
    for (const Szy206CMDDEF& command : device.commands)
      device.AiCmdNum += command.code == kCountersCode ? device.iAvailPiNum : 1;
  }
  Szy206ReCalcDevDataPntStart(*port);
  if (kit::ServedCount(commid, PNT_AI) > kMostReported)
    VLOG("port %d: reports its first %d analogs\n", commid + 1, kMostReported);
}

void Szy206RecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const auto show = [&](kit::Bytes frame) {
    WatchDataPutDispBuf(commid, kWatchReceived, frame.data(), static_cast<int>(frame.size()));
  };
  const auto use = [&](kit::Bytes frame) {
    if (kit::Forwards(commid)) return kit::CountGoodFrame(commid, frame);
    if (IsEcho(frame)) return show(frame);
    kit::CountGoodFrame(commid, frame);
    Szy206ProcessData(commid, *port, frame);
  };
  port->finder.forgetEnded(commid);
  port->finder.feed(buf, len, LengthOf, Judge, use, [&](kit::Bytes frame) {
    show(frame);
    kit::CountBadFrame(commid, static_cast<int>(frame.size()));
  });
  if (!port->finder.noise().empty()) show(port->finder.noise());
}

void Szy206Timer(int commid) {
  static constexpr kit::SenderRules kRules{.shortest = kHead + kAround};
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->finder.forgetEnded(commid);
  const double now = TimeEx2();
  if (!kit::Forwards(commid))
    FindNextSzy206Command(commid, *port, now);
  else if (kit::IsOpen(commid))
    FindNextProvSzy206Command(commid, *port, now);
  const auto wrap = [&](const kit::Command& command, ByteWriter& line) {
    port->finder.reset();
    port->asked = port->find(command.frame);
    line.bytes(command.frame);
  };
  kit::SendNext(commid, now, kRules, wrap, {.lost = [&](const kit::Command&) {
                  if (port->asked < 0) return;
                  Szy206DEVDEF& station = port->devices[port->asked];
                  station.missed.count(commid, port->roll, now, port->asked, station.watch);
                }});
}

void Szy206YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void Szy206Exit(int commid) { kit::DeleteBlock<Port>(commid); }

void SetSzy206Addr(int commid) {
  if (const Port* port = kit::BlockOf<Port>(commid))
    for (const Szy206DEVDEF& device : port->devices)
      QueueFrame(commid, kit::kPoll, kAddresses, device, kPresentValues);
}

extern constinit const FUNCTION_CALL Szy206Driver = {
    .Account = "SZY206 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrSZY206ConfigInfo,
    .ReadProtocolConfig = Szy206ReadProtocolConfig,
    .ReadConfig = Szy206ReadConfig,
    .RecvData = Szy206RecvData,
    .Timer = Szy206Timer,
    .YkYtProcess = Szy206YkYtProcess,
    .ProtocolExit = Szy206Exit,
};
