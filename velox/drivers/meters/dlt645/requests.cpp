// What the master asks of which meter, and when; and who has been silent for too long.
#include <optional>

#include "base/time/xtime.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/image.h"
#include "drivers/meters/dlt645/dlt645.h"
#include "drivers/meters/dlt645/port.h"
#include "port/portqueue.h"

namespace dlt645 {
namespace {

enum Control : BYTE {
  kRead = 0x01,
  kTime = 0x08,
  kWriteAddress = 0x0A,
  kRead2007 = 0x11,
  kFreeze = 0x16,
};

constexpr Address kEveryMeter{0x99, 0x99, 0x99, 0x99, 0x99, 0x99};
constexpr WORD kBroadcastPause = 200;  // ms

void Broadcast(int commid, BYTE control, kit::Bytes data) {
  QueueFrame(commid, kit::kAtOnce, kBroadcastPause, kEveryMeter, control, data);
}

void MakeDLT645Command(int commid, const DLT645DEVDEF& meter, DWORD identifier) {
  BYTE data[2];
  ByteWriter(data).u16le(static_cast<WORD>(identifier));
  QueueFrame(commid, kit::kPoll, 0, meter.bcd_addr, kRead, data);
}

// False for what isn't read.
bool MakeDLT645_2007Command(int commid, const DLT645PORTDEF& port, DWORD identifier, int pmiidx) {
  const DLT645DEVDEF& meter = port.psDevices[pmiidx];
  static constexpr BYTE kFreezeTime[] = {0x00, 0x99, 0x99, 0x99};  // every hour, on the hour
  if (!meter.FrozenCmdFlag) BuildDlt645_2007Cmd(commid, kFreeze, kFreezeTime, kAddressed, pmiidx);
  UdpSendDebugF(kDebugProtocol, "Make%s_2007Command ...commid=%d,cmdidx=%ld,iMakePmiIdx=%d",
                port.variant->name, commid, long{identifier}, pmiidx);
  if (!meter.analogList.find(identifier) && !meter.counterList.find(identifier)) return false;
  BYTE data[4];
  ByteWriter(data).u32le(identifier);
  BuildDlt645_2007Cmd(commid, kRead2007, data, kAddressed, pmiidx);
  return true;
}

void Ask(int commid, DLT645PORTDEF& port, int m, const meters::Command& command, double now) {
  DLT645DEVDEF& meter = port.psDevices[m];
  if (!meter.is2007())
    MakeDLT645Command(commid, meter, command.identifier);
  else if (!MakeDLT645_2007Command(commid, port, command.identifier, m))
    return;
  command.asks(commid, m, now);
  port.roll.asked(now, m, meter.watch);
}

void MakeDue(const DLT645PORTDEF& port, int m) {
  for (meters::Command& command : *port.psDevices[m].commands)
    command.fallDue(port.variant->commonList ? port.count() : 1);
}

// The meters as the roll call wants them.
struct Meters {
  int commid;
  DLT645PORTDEF& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int m) const { return port.psDevices[m].watch; }
  // While the line is closed, a meter that is read once an hour would look alive for hours.
  double offline(int m) const {
    return kit::IsOpen(commid) ? port.psDevices[m].patience : port.roll.offline;
  }
  void silent(int m) const {
    if (!kit::IsOpen(commid)) MakeDue(port, m);
  }
};

// A read of the old edition goes to every meter of that edition, in one round. So the command
// begins anew in all their lists.
void StartRound(DLT645PORTDEF& port, const meters::Command& command) {
  port.oldRead = command;
  std::vector<int> old;
  for (int m = 0; m < port.count(); ++m) {
    if (port.psDevices[m].is2007()) continue;
    old.push_back(m);
    for (meters::Command& same : *port.psDevices[m].commands)
      if (same.identifier == command.identifier) same.leaves();
  }
  port.bus.round.start(std::move(old));
}

// Where meters share their commands, each gets them in turn. A shared count may run out at the same
// meter every time, so the command keeps its own turn.
int NextInTurn(DLT645PORTDEF& port, meters::Command& command, double now) {
  const auto moves = [&](int& cursor) {
    cursor = (cursor + 1) % port.count();
    DLT645DEVDEF& meter = port.psDevices[cursor];
    return !meter.is2007() || port.roll.mayAsk(now, cursor, meter.watch);
  };
  const int before = command.lastMeter;
  if (moves(command.lastMeter)) return command.lastMeter;
  // It comes next. Until it may be asked, one that answers stands in.
  for (int i = 0; i < port.count(); ++i)
    if (moves(command.standIn)) {
      command.lastMeter = before;
      return command.standIn;
    }
  return command.lastMeter;
}

struct Due {
  int meter;
  int command;
};

// Counts a tick for every command. Of a list that the meters share, those behind the first one that
// is due lose the tick, unless it is a silent meter that keeps the line busy: that may be nearly
// all the time. What only a silent meter is to be asked stays due until it may be.
template <class MayAsk>
std::optional<Due> CountPeriods(DLT645PORTDEF& port, bool heldUp, MayAsk&& mayAsk) {
  const bool countsAll = heldUp || !port.variant->commonList;
  std::optional<Due> due;
  for (int i = 1; i <= port.count(); ++i) {
    const int m = (port.CurPmiIdx + i) % port.count();
    meters::Commands& commands = *port.psDevices[m].commands;
    const int count = static_cast<int>(commands.size());
    for (int j = 1; j <= count; ++j) {
      const int k = (port.psDevices[m].CurCmdIdx + j) % count;
      commands[k].period.count();
      if (!due && commands[k].period.due() && mayAsk(m)) due = Due{m, k};
      if (due && !countsAll) return due;
    }
  }
  return due;
}

}  // namespace

void BuildDlt645_2007Cmd(int commid, BYTE cmd_code, kit::Bytes data, BYTE cmd_type, int pmiidx) {
  const DLT645PORTDEF* port = PortOf(commid);
  if (port == nullptr || pmiidx < 0 || pmiidx >= port->count()) return;
  const Variant& variant = *port->variant;
  UdpSendDebugF(
      kDebugProtocol, "Build%s_2007Cmd ...commid=%d,cmd_code=%d,cmd_len=%d,cmd_type=%d,pmiidx=%d",
      variant.mixedName, commid, cmd_code, static_cast<int>(data.size()), cmd_type, pmiidx);
  if (data.size() > kMostDataSent)
    return UdpSendDebugF(kDebugProtocol, "Build%s_2007Cmd ...buf overflow!!!", variant.mixedName);
  if (variant.commonList && cmd_type != kAddressed) return Broadcast(commid, cmd_code, data);
  QueueFrame(commid, kit::kPoll, 0, port->psDevices[pmiidx].bcd_addr, cmd_code, data);
}

void SetDlt645Addr(int commid, std::int64_t addr) {
  const DLT645PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  Address address{};
  meters::LongToBCDAddr(addr, address.data(), port->variant->addressBytes);
  Broadcast(commid, kWriteAddress, address);
}

void FindNextDLT645Command(int commid, DLT645PORTDEF& port, double now) {
  const bool asks = port.roll.call(commid, now, Meters{commid, port});
  for (int m = 0; port.roll.standsBy() && m < port.count(); ++m) MakeDue(port, m);
  if (!kit::IsOpen(commid)) return;
  if (!port.bus.round.over()) kit::Settle(commid, now);
  const bool free = asks && CheckPollCmdBufEmpty(commid);
  const int next = free ? port.bus.round.next(port.roll, now, Meters{commid, port}) : -1;
  const bool chooses = free && next < 0;
  const bool heldUp = !free && port.asked >= 0 && port.psDevices[port.asked].missed;
  const std::optional<Due> due = CountPeriods(port, heldUp, [&](int m) {
    DLT645DEVDEF& meter = port.psDevices[m];
    const bool alone = meter.is2007() && !port.variant->commonList;
    return !chooses || !alone || port.roll.mayAsk(now, m, meter.watch);
  });
  if (next >= 0) return Ask(commid, port, next, port.oldRead, now);
  if (!free) return;
  if (!due) return port.roll.nobodyWaits();
  port.CurPmiIdx = due->meter;
  port.psDevices[due->meter].CurCmdIdx = due->command;
  meters::Command& command = (*port.psDevices[due->meter].commands)[due->command];
  command.leaves();
  const int m = port.variant->commonList ? NextInTurn(port, command, now) : due->meter;
  if (port.psDevices[m].is2007()) return Ask(commid, port, m, command, now);
  StartRound(port, command);
  const int first = port.bus.round.next(port.roll, now, Meters{commid, port});
  if (first >= 0) Ask(commid, port, first, port.oldRead, now);
}

}  // namespace dlt645

void DLT645SendSystemTime(int commid) {
  const dlt645::DLT645PORTDEF* port = dlt645::PortOf(commid);
  DAY_TIME now{};
  if (port == nullptr || port->count() == 0 || !meters::GivesTime(commid) || !GetLocalTimeEx(&now))
    return;
  BYTE data[6];
  ByteWriter time(data);
  for (const int field : {+now.Sec, +now.Min, +now.Hour, +now.Day, +now.Month, +now.Year})
    kit::PutBcd(time, field, 1);
  dlt645::Broadcast(commid, dlt645::kTime, data);
}
