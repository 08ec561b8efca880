// What the master asks of which meter, and when; and who has been silent for too long.
#include <optional>

#include "base/xtime.h"
#include "driverkit/image.h"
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
constexpr double kOfflineTime = 30;

void Broadcast(int commid, BYTE control, kit::Bytes data) {
  QueueFrame(commid, kit::kAtOnce, kBroadcastPause, kEveryMeter, control, data);
}

// A read of the old edition goes to every meter of the port.
void MakeDLT645Command(int commid, DWORD identifier) {
  BYTE data[2];
  ByteWriter(data).u16le(static_cast<WORD>(identifier));
  BuildDlt645Cmd(commid, kRead, data, kAddressed);
}

void MakeDLT645_2007Command(int commid, const DLT645PORTDEF& port, DWORD identifier, int pmiidx) {
  const DLT645DEVDEF& meter = port.psDevices[pmiidx];
  static constexpr BYTE kFreezeTime[] = {0x00, 0x99, 0x99, 0x99};  // every hour, on the hour
  if (!meter.FrozenCmdFlag) BuildDlt645_2007Cmd(commid, kFreeze, kFreezeTime, kAddressed, pmiidx);
  UdpSendDebugF(kDebugProtocol, "Make%s_2007Command ...commid=%d,cmdidx=%ld,iMakePmiIdx=%d",
                port.variant->name, commid, long{identifier}, pmiidx);
  if (!meter.analogList.find(identifier) && !meter.counterList.find(identifier)) return;
  BYTE data[4];
  ByteWriter(data).u32le(identifier);
  BuildDlt645_2007Cmd(commid, kRead2007, data, kAddressed, pmiidx);
}

void CheckOffline(int commid, DLT645PORTDEF& port, double now) {
  // The points are also those of the pair's other line, and of the twin.
  const bool judges = kit::IsInCharge(commid);
  for (int m = 0; m < port.count(); ++m) {
    DLT645DEVDEF& meter = port.psDevices[m];
    if (!judges) meter.watch.heard = now;
    if (!meter.watch.expired(now, kOfflineTime)) continue;
    port.status.show(m, false);
    kit::MarkInvalid(commid, PNT_PI, meter.counters.first, meter.counters.count);
    for (const PointBlock& block : {meter.analogs, meter.analogAlarms, meter.counterAlarms})
      kit::MarkInvalid(commid, PNT_AI, block.first, block.count);
  }
}

struct Due {
  int meter;
  int command;
};

// Counts a tick for the commands up to the first one that is due. Those behind it lose the tick,
// unless it is a silent meter that keeps the line busy: that may be nearly all the time.
std::optional<Due> CountPeriods(DLT645PORTDEF& port, bool heldUp) {
  std::optional<Due> due;
  for (int i = 1; i <= port.count(); ++i) {
    const int m = (port.CurPmiIdx + i) % port.count();
    meters::Commands& commands = *port.psDevices[m].commands;
    const int count = static_cast<int>(commands.size());
    for (int j = 1; j <= count; ++j) {
      const int k = (port.psDevices[m].CurCmdIdx + j) % count;
      commands[k].period.count();
      if (!due && commands[k].period.due()) due = Due{m, k};
      if (due && !heldUp) return due;
    }
  }
  return due;
}

}  // namespace

void BuildDlt645Cmd(int commid, BYTE cmd_code, kit::Bytes data, BYTE cmd_type) {
  DLT645PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  if (cmd_type != kAddressed) return Broadcast(commid, cmd_code, data);
  port->bus.round.start(
      commid, port->count(), [=, kept = std::vector<BYTE>(data.begin(), data.end())](int m) {
        QueueFrame(commid, kit::kPoll, 0, port->psDevices[m].bcd_addr, cmd_code, kept);
      });
}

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
  BuildDlt645Cmd(commid, kWriteAddress, address, kToAll);
}

void FindNextDLT645Command(int commid, DLT645PORTDEF& port, double now) {
  if (!port.variant->commonList) CheckOffline(commid, port, now);
  const bool free = CheckPollCmdBufEmpty(commid);
  const bool heldUp = !free && port.asked >= 0 && port.psDevices[port.asked].missed;
  const std::optional<Due> due = CountPeriods(port, heldUp);
  if (!free) return;
  port.firstPass.check(commid, port.count(),
                       [&](int m) { return meters::AskedAll(*port.psDevices[m].commands); });
  if (!due) return;
  port.CurPmiIdx = due->meter;
  port.psDevices[due->meter].CurCmdIdx = due->command;
  meters::Command& command = (*port.psDevices[due->meter].commands)[due->command];
  command.period.restart();
  command.asked = true;
  // A shared count may run out at the same meter every time, so the command keeps its own turn.
  command.lastMeter =
      port.variant->commonList ? (command.lastMeter + 1) % port.count() : due->meter;
  if (port.psDevices[command.lastMeter].is2007())
    MakeDLT645_2007Command(commid, port, command.identifier, command.lastMeter);
  else
    MakeDLT645Command(commid, command.identifier);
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
  dlt645::BuildDlt645Cmd(commid, dlt645::kTime, data, dlt645::kToAll);
}
