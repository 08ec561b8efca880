// The port's ticks, and the replies that are cut out of the line's bytes.
#include <algorithm>
#include <utility>

#include "base/text/format.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/frame.h"
#include "drivers/building/members.h"
#include "drivers/building/qzmodbus/qzmodbus.h"
#include "drivers/building/qzmodbus/site.h"
#include "drivers/building/receive.h"
#include "port/netport.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/commands.h"

namespace qzmodbus {
namespace {

constexpr int kTcpHead = kit::kModbusTcpHead;
constexpr int kCheck = kit::kModbusCheck;

// --- requests ---------------------------------------------------------------------------

void MakeQzModbusCommand5(const Device& device, const kit::Request& request, ByteWriter& frame) {
  if (!device.reachable()) return;
  frame.u8(device.address()).u8(request.function).u16be(request.address).u16be(request.count);
  building::PutCRC(frame);
}

// The link may be dead without either end knowing it.
void QzModbusCloseSocket(int commid, building::Port& port) {
  if (!port.bTcpHead || SioParam[commid].OpenFlag != kPortOpen) return;
  ConsolePrint("端口%d QzModbus关闭Tcp通讯\n", commid + 1);
  CloseNetPort(commid, 0, 0, 0, "qzmodbus", __LINE__);
}

void NoteRequest(building::Port& common) {
  auto& port = static_cast<QZMODBUSPORTPARAM&>(common);
  // Frames for the clock and set points tell their device by its address alone.
  const BYTE address = ByteReader(port.pending.frame).u8();
  if (!port.devices.empty() && port.asked().m_u8DevAddr != address)
    port.pending.device = std::max(FindQzModbusDevIdx(port, address), 0);
  if (port.pending.group == building::kClock) StampClock(port.pending.frame);
  port.pending.shows = kit::ModbusShownTo(port.pending.frame);
  port.leaves = true;
}

void TendClosedPort(int commid) {
  PROV_WRITEOPERATION_DEF& pending = SioParam[commid].m_psVelox->ProvWriteOperationMsg;
  if (pending.m_iWriteOperateCommand == 0 || !ProvPortWriteOperationIsTimeOut(commid, &pending))
    return;
  WRITEOPERATION_PARAM failed{pending.m_iWriteOperateCommand, 0, pending.OperationValue, 1};
  SendWriteOperationCommand(commid, &failed);
}

// --- replies ----------------------------------------------------------------------------

void UseAnswer(int commid, building::Port& common, Bytes reply) {
  auto& port = static_cast<QZMODBUSPORTPARAM&>(common);
  const int device = port.pending.device;
  if (kit::IsFromGateway(reply)) {
    building::Unheard(commid, port);
  } else if (port.bTcpHead && kit::IsBusy(reply)) {  // the device, or a gateway
    kit::DeviceWatch& watch = port.asked().watch;
    port.cycle.roll.busy(TimeEx2(), device, watch, port.exchange.owes(device, watch.heard));
    kit::Answered(commid);
  } else {
    building::Heard(commid, port, device);
  }
  QzModbusStandardDataProcess(commid, port, reply);
}

void HearAnswer(int commid, QZMODBUSPORTPARAM& port, Bytes reply) {
  if (!kit::IsFromGateway(reply))
    port.cycle.answered(TimeEx2(), port.pending.device, port.asked().watch);
  building::UseReply(commid, port, reply);
}

kit::ModbusReplyFinder FinderOf(const QZMODBUSPORTPARAM& port) {
  return {.address = port.asked().m_u8DevAddr, .answers = building::IsReplyFunction};
}

int RtuLength(const QZMODBUSPORTPARAM& port, Bytes held) {
  return port.lineEcho.length(held, FinderOf(port).onSerial(held));
}
int TcpLength(const QZMODBUSPORTPARAM& port, Bytes held) { return FinderOf(port).onTcp(held); }

Collector::Verdict UseTcp(int commid, QZMODBUSPORTPARAM& port, Bytes whole) {
  const Bytes reply = whole.subspan(kTcpHead);
  const WORD number = ByteReader(whole).u16be();
  if (!FinderOf(port).isOurs(reply)) {
    if (port.pending.group == building::kControl && port.exchange.awaits(number))
      port.underWay.waitAnew(port.pending.index, TimeEx2());
    return Collector::kGood;
  }
  if (reply.size() == 3 && reply[1] != 7 && (reply[1] & 0x80) == 0)
    return Collector::kGood;  // no data
  kit::CountGoodFrame(commid, whole);
  building::UseReply(commid, port, reply, number);
  return Collector::kGood;
}

// Some devices confirm a control with a check sum that is wrong. It has been carried out.
// What doesn't repeat the control is noise, and must neither end it nor pass for an exception.
bool Confirms(const QZMODBUSPORTPARAM& port, Bytes reply) {
  constexpr std::size_t kEcho = 6;
  return port.pending.group == building::kControl && !port.lineEcho.isDue() &&
         std::ranges::equal(reply, Bytes(port.pending.frame).first(kEcho));
}

Collector::Verdict UseRtu(int commid, QZMODBUSPORTPARAM& port, Bytes frame) {
  if (kit::IsSealed(frame) && port.lineEcho.isOwn(frame)) return Collector::kGood;
  kit::CountGoodFrame(commid, frame);
  const Bytes reply = frame.first(frame.size() - kCheck);
  const building::Check check = building::CheckReply(port.asked(), frame);
  if (check == building::Check::kDropped) return Collector::kBad;
  if (check == building::Check::kWrong && !Confirms(port, reply)) {
    building::CountBadCheck(commid, port, frame);
    return Collector::kBad;
  }
  HearAnswer(commid, port, reply);
  return Collector::kGood;
}

int EchoedLength(const QZMODBUSPORTPARAM& port, Bytes held) {
  kit::ModbusReplyFinder finder = FinderOf(port);
  finder.answers = [](BYTE function) {
    const int plain = function & 0x7F;
    return building::IsReplyFunction(function) && plain != 15 && plain != 113;
  };
  return finder.behind(port.pending.frame, held);
}

Collector::Verdict UseEchoed(int commid, QZMODBUSPORTPARAM& port, Bytes whole) {
  kit::CountGoodFrame(commid);
  const Bytes frame = whole.subspan(port.pending.frame.size());
  const Bytes reply = frame.first(frame.size() - kCheck);
  if (kit::ModbusCRC(reply) != ByteReader(frame.last(kCheck)).u16le() && !Confirms(port, reply)) {
    kit::CountBadFrame(commid, static_cast<int>(frame.size()));
    building::Say(building::kConsole | building::kTool,
                  Format("commid=%d QzModbus Check Error.line %d", commid + 1, __LINE__));
    return Collector::kBad;
  }
  HearAnswer(commid, port, reply);
  return Collector::kGood;
}

struct Framing {
  int (*length)(const QZMODBUSPORTPARAM&, Bytes held);
  Collector::Verdict (*use)(int commid, QZMODBUSPORTPARAM&, Bytes frame);
};

Framing FramingOf(const QZMODBUSPORTPARAM& port) {
  if (port.m_iRecvSendData) return {EchoedLength, UseEchoed};
  return port.bTcpHead ? Framing{TcpLength, UseTcp} : Framing{RtuLength, UseRtu};
}

constexpr building::Model gDevType[] = {{"standard", 0, &kControls}};

}  // namespace

constexpr building::Member kMember{.name = "QzModbus",
                                   .models = gDevType,
                                   .request = MakeQzModbusCommand5,
                                   .reply = UseAnswer,
                                   .silent = QzModbusCloseSocket};

void MakeQzModbusCommand4(int commid, BYTE group, BYTE address, int buffer) {
  const QZMODBUSPORTPARAM* port = PortOf(commid);
  const int device = port != nullptr ? FindQzModbusDevIdx(*port, address) : -1;
  if (device < 0 || group >= building::kGroups) return;
  const kit::Request* request = port->devices[device].map->groups[group].at(0);
  if (request == nullptr || request->count == 0) return;
  kit::ModbusEntry entry(group, 0, address);
  entry.u8(request->function).u16be(request->address).u16be(request->count);
  entry.queue(commid, buffer);
}

void MakeQzModbusCommand7(int commid, BYTE group, BYTE address, int buffer, BYTE index,
                          Bytes data) {
  const QZMODBUSPORTPARAM* port = PortOf(commid);
  if (port == nullptr || FindQzModbusDevIdx(*port, address) < 0) return;
  kit::ModbusEntry entry(group, index, address);
  entry.bytes(data);
  entry.queue(commid, buffer);
}

}  // namespace qzmodbus

void QzModbusTimer(int commid) {
  using namespace qzmodbus;
  QZMODBUSPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  if (!building::Forwards(commid)) {
    if (SioParam[commid].OpenFlag != kPortOpen) TendClosedPort(commid);
    building::FindNextCommand(commid, *port);
  }
  building::SendCmdFromPollCmdBuf(commid, *port, NoteRequest);
  // Only now is it known whether a probe has left in its place.
  if (std::exchange(port->leaves, false))
    port->lineEcho.left(port->pending.frame, kit::IsNoAnswer(port->pending.frame));
  port->report.tick(commid, TimeEx2(), port->devices);
}

void QzModbusRecvData(int commid, BYTE* buf, int len) {
  using namespace qzmodbus;
  QZMODBUSPORTPARAM* port = PortOf(commid);
  if (port == nullptr)
    return ConsolePrint("QzModbusRecvData: IsExtInfoPtr(%d) = %d\n", commid + 1, 0);
  if (len <= 0 || !building::HoldsSendRight(commid, *port)) return;
  if (building::Forwards(commid) || !building::HasAsked(commid, *port)) return;
  const Framing framing = FramingOf(*port);
  building::Collect(
      commid, *port, {buf, static_cast<std::size_t>(len)}, "QzModbus ReceData",
      [&](Bytes held) { return framing.length(*port, held); },
      [&](Bytes frame) { return framing.use(commid, *port, frame); });
}

extern constinit const FUNCTION_CALL QzModbusDriver = {
    .Account = "Orvel Modbus Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrQzModbusConfigInfo,
    .ReadProtocolConfig = QzModbusReadProtocolConfig,
    .ReadConfig = QzModbusReadConfig,
    .RecvData = QzModbusRecvData,
    .Timer = QzModbusTimer,
    .YkYtProcess = QzModbusYkYtProcess,
    .SendSystemTime = QzModbusSendSystemTime,
    .ProtocolExit = BuildingExit,
};
