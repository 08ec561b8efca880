// The link's states and the choice of the next read. A tick takes what the reading thread has
// brought and gives it the next read; the thread touches no point.
//
// The port is open from a connect until the next one fails, or the PLC has been gone for the
// offline time. Between the two a command tries its own connection, unless the other line of a pair
// has the PLC.
#include "base/debugtext.h"
#include "base/lock.h"
#include "base/log.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/sender.h"
#include "drivers/bridges/otherline.h"
#include "drivers/bridges/snap7client/port.h"
#include "port/iopass.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace snap7client {
namespace {

using namespace std::chrono_literals;
using kit::DeviceWatch;

constexpr double kBetweenCalls = 2;           // seconds from a failed connect to the next
constexpr std::string_view kLetters = "adp";  // by Device::Kind

// The list that a letter of the sequence names; -1: none, or an empty one.
int KindOf(const Device& device, char letter) {
  const std::size_t kind = kLetters.find(letter);
  const bool used = kind < kLetters.size() && !device.m_sCommandConfig[kind].entries.empty();
  return used ? static_cast<int>(kind) : -1;
}

int FindDevSendQuence(Device& device, std::string_view sequence) {
  std::size_t& position = device.m_iSendQuenceIdx;
  for (std::size_t examined = 1; examined <= sequence.size(); ++examined) {
    const int kind = KindOf(device, sequence[position]);
    if (kind < 0 || examined < sequence.size()) position = (position + 1) % sequence.size();
    if (kind >= 0) return kind;
  }
  return -1;
}

// The PLC is there, but has no such block, or doesn't let it be read. The others go on.
void TakeRefusal(Port& port, const Read& read) {
  int& known = port.m_psDevices[0].m_sCommandConfig[read.kind].entries[read.index].refusal;
  if (std::exchange(known, read.result) != read.result)
    VLOG("commid = %d: %d bytes from %d of block %d can't be read: %s\n", port.commid + 1,
         read.entry.wDataNum, read.entry.wRegisterAddr, read.entry.wFuncCode,
         s7::Cli_ErrorText(read.result).c_str());
  MarkPointsInvalid(port, read);
}

void Snap7_ClientProcessData(Port& port, const Read& read, double now) {
  SIO_PARAM_DEF& line = SioParam[port.commid];
  port.status.show(0, true);
  port.m_psDevices[0].watch.answered(now);
  if (read.result == 0) {
    port.m_psDevices[0].m_sCommandConfig[read.kind].entries[read.index].refusal = 0;
    WatchDataPutDispBuf(port.commid, kWatchReceived, read.data.data(), std::ssize(read.data));
    ProcessValues(port, read);
  } else {
    TakeRefusal(port, read);
  }
  kit::Answered(port.commid);
  if (IsPort(line.CurrentPort)) SioParam[line.CurrentPort].dLineCommTime = now;
  line.Status = 1;
  SetPortOpen(port.commid, true);
}

bool IsReadOverOtherLine(const Port& port) {
  const Port* other = PortOf(bridges::OtherLineOf(port.commid));
  return other != nullptr && !other->m_psDevices.empty() && other->m_psDevices[0].watch.online();
}

void TakeRead(Port& port, const Read& read, double now) {
  DeviceWatch& watch = port.m_psDevices[0].watch;
  port.lost = read.lost;
  if (read.connect) {
    SetPortOpen(port.commid, read.connected);
    port.calledInVain = read.connected ? std::nullopt : std::optional(now);
    if (!read.connected) return;
    watch.tried(now);
  }
  if (!read.lost) return Snap7_ClientProcessData(port, read, now);
  watch.state = DeviceWatch::kSilent;  // its rest counts from the last connect
  if (IsReadOverOtherLine(port)) SetPortOpen(port.commid, false);  // commands leave there
}

void AskNext(Port& port, Device& device) {
  const int kind = FindDevSendQuence(device, port.m_achSendQuence);
  if (kind < 0) return;
  SNAP7_CLIENTCODE& list = device.m_sCommandConfig[kind];
  if (list.bCurAddrIdx >= list.entries.size()) list.bCurAddrIdx = 0;
  const int index = static_cast<int>(list.bCurAddrIdx++);
  if (list.entries[index].wDataNum == 0) return;
  port.read = Read{kind, index, list.entries[index], device.watch.state == DeviceWatch::kUntried};
  port.reader.nudge();
}

void ShowRequest(const Port& port, const Read& read) {
  const Device& device = port.m_psDevices[0];
  const SNAP7_CLIENTCODE::Entry& entry = read.entry;
  const VeloxLock lock;
  UdpSendDebugF(kDebugProtocol,
                "make command::cmdidx = %d bCurAddrIdx = %d DBNum = %d,StartAddr = %d, ByteNum = "
                "%d\n",
                read.kind, read.index, entry.wFuncCode, entry.wRegisterAddr, entry.wDataNum);
  BYTE copy[10];
  ByteWriter out(copy, sizeof copy);
  out.u8(device.m_iRack).u8(device.m_iSlot).u16be(entry.wFuncCode).u16be(entry.wRegisterAddr);
  out.u8(entry.wDataNum).u8(read.kind).u8(read.index).u8(entry.wDataType);
  WatchDataPutDispBuf(port.commid, kWatchSent, copy, sizeof copy);
}

// At once: the PLC may have one connection only, and the writer keep that from the reader.
void LoseWriter(Port& port) {
  const VeloxLock lock;
  port.writerStale = true;
  port.writer.nudge();
}

void MakeSnap7_ClientCommand(Port& port, Read& read) {
  s7::Client& client = *port.S7Client;
  if (read.connect) {
    read.connected = CliConnect(port);
  } else if (!Cli_GetConnected(client)) {
    LoseWriter(port);
    CliConnect(port);
  }
  if (read.connected || !read.connect) {
    const SNAP7_CLIENTCODE::Entry& entry = read.entry;
    ShowRequest(port, read);
    read.data.resize(entry.wDataNum);
    const int area = read.kind == Device::kCounter ? int{s7::S7AreaDB} : entry.wDataType;
    read.result = Cli_ReadArea(client, area, entry.wFuncCode, entry.wRegisterAddr, entry.wDataNum,
                               s7::S7WLByte, read.data.data());
  }
  read.lost = read.result != 0 && !Cli_GetConnected(client);
  if (read.lost) LoseWriter(port);
  read.finished = true;
}

}  // namespace

// Then the port is open: only a command finds out whether the PLC is there.
bool OnlyWrites(const Port& port) {
  const Device& device = port.m_psDevices[0];
  return SioParam[port.commid].NetType != NET_SERIAL &&
         std::ranges::none_of(port.m_achSendQuence,
                              [&device](char letter) { return KindOf(device, letter) >= 0; });
}

void FindNextSnap7_ClientCommand(Port& port, double now) {
  if (!port.S7Client) return;
  Device& device = port.m_psDevices[0];
  // A command that found no PLC has closed it, and now the other line of the pair is in use.
  if (SioParam[port.commid].CurrentPort != port.commid && OnlyWrites(port))
    SetPortOpen(port.commid, true);
  std::optional<Read> read;
  if (port.read && port.read->finished) read.swap(port.read);
  if (GetFendTxdFlag() <= 0) {  // the twin hears it
    device.watch.heard = 0;
    return device.watch.forget(now);
  }
  if (read) TakeRead(port, *read, now);
  if (device.watch.heard == 0) device.watch.hears(now);  // a dead one is offline soon, too
  const bool lost = device.watch.expired(now, port.dofflinetime);
  if (lost && port.lost) SetPortOpen(port.commid, false);
  if (!IsReadOverOtherLine(port)) {
    if (lost) MarkPointsInvalid(port);
    if (lost || (!device.watch.believed && !port.status.isKnown(0))) port.status.show(0, false);
  }
  if (port.read) return;
  if (device.watch.retry(now, port.m_dRetryConstTimeOffline)) Snap7CloseConnect(port);
  if (device.watch.state == DeviceWatch::kSilent || !CheckPollCmdBufEmpty(port.commid)) return;
  if (!port.calledInVain || kit::Passed(now, *port.calledInVain, kBetweenCalls))
    AskNext(port, device);
}

void RunReader(Port& port, kit::Stop& stop) {
  while (stop.sleep(1h)) {
    bool close = false;
    std::optional<Read> read;
    {
      const VeloxLock lock;
      close = std::exchange(port.closeReader, false);
      if (port.read && !port.read->finished) read = port.read;
    }
    const std::lock_guard turn(port.reading);
    if (close) CliDisconnect(*port.S7Client);
    if (!read) continue;
    MakeSnap7_ClientCommand(port, *read);
    const VeloxLock lock;
    port.read = std::move(read);
  }
}

}  // namespace snap7client
