// The port's tick, its polls and remote controls. Each device has two controls: the odd number
// resets its signals, the even one switches its breaker.
#include "base/time/xtime.h"
#include "drivers/protection/dvpcan/dvpcan.h"
#include "drivers/protection/dvpcan/port.h"
#include "port/netport.h"
#include "port/portqueue.h"

namespace dvpcan {
namespace {

using kit::Control;

constexpr double kSilence = 30;  // seconds
constexpr BYTE kReset = 0x55;

BYTE PollAddress(const Device& device) { return static_cast<BYTE>(2U * device.iSNO + 129); }

void FindNextCAN20ACommand(Port& port, double now) {
  const int commid = port.commid;
  if (!kit::IsInCharge(commid)) return ClearAllCmdFromPollCmdBuf(commid);
  if (const double silence = now - port.RecvDataTime;
      silence > kSilence && silence < 2 * kSilence) {
    ConsolePrint("commid=%d,30秒没有接收到装置数据，关闭socket\n", commid + 1);
    return CloseNetPort(commid, 0, 0, 0, __FILE__, __LINE__);
  }
  if (!CheckPollCmdBufEmpty(commid)) return;
  const int devices = static_cast<int>(port.m_psDevice.size());
  port.turns.turn(devices, [&](int i) {
    Poll(port, port.m_psDevice[i], false);
    return true;
  });
}

// False when it is refused.
bool MakeCAN20AYkYtCommand(Port& port, const Control& control) {
  if (control.point < 1 || control.point > 2 * std::ssize(port.m_psDevice)) return false;
  const Device& device = port.m_psDevice[(control.point - 1) / 2];
  const bool reset = control.point % 2 == 1, trip = control.operation == 2;
  ConsolePrint("MakeCAN20AYkYtCommand:commid=%d,iDevNo=%d,ISNO=%d,NO=%d,ykytpnt=%d,%s %s\n",
               port.commid + 1, device.index + 1, device.iSNO, device.deviceNO, control.point,
               reset ? "复归" : "遥控", trip ? "分" : "合");
  if (control.phase() == Control::kCancel) {
    port.controls.cancel(control.point);
    kit::Ended(port.commid, control, true);
    return true;
  }
  if (control.phase() == Control::kNone || (!trip && !control.close()) ||
      !kit::IsInCharge(port.commid))
    return false;
  const bool select = control.phase() == Control::kSelect;
  if (reset && select) {  // its one frame would reset at once
    kit::ConfirmSelect(port.commid, control);
    return true;
  }
  const Code breaker = trip ? (select ? kSelectTrip : kTrip) : (select ? kSelectClose : kClose);
  const BYTE code = reset ? kReset : BYTE{breaker};
  ForgetEndedConnection(port);
  return protection::GiveControl(
      port.commid, port.controls, {device.index, 0, reset ? kResetTaken : breaker, control},
      [&](const protection::Errand& errand) {
        return Command(port, device, 0, code, 0xFF - code, kit::kCommand, kPause, errand);
      });
}

}  // namespace

void ForgetEndedConnection(Port& port) {
  const unsigned ended = EndedConnections(port.commid);
  if (std::exchange(port.endedConnections, ended) == ended) return;
  port.forgetMessage();
  ClearAllCmdFromPollCmdBuf(port.commid);
}

void Poll(const Port& port, Device& device, bool again) {
  device.askedAgain = again;
  const BYTE message[] = {1, 3, PollAddress(device), 0x01, again ? BYTE{0x40} : BYTE{0}};
  protection::Queue(port.commid, again ? kit::kAtOnce : kit::kPoll, {device.index}, message,
                    kPause);
}

bool AskReset(const Port& port, const Device& device) {
  const BYTE message[] = {1, 2, PollAddress(device), 0x21};
  return protection::Queue(port.commid, kit::kPoll, {device.index, kWrite}, message, kPause);
}

bool Command(const Port& port, const Device& device, WORD value, BYTE code, BYTE check,
             kit::Buffer buffer, WORD pause, const protection::Errand& errand) {
  BYTE message[12];
  ByteWriter out(message, sizeof message);
  out.u8(1).u8(10).u8(static_cast<BYTE>(2U * device.iSNO + 1)).u8(0x88);
  out.u16le(static_cast<WORD>(device.deviceNO)).u8(0x22).u8(0xDD).u16le(value).u8(code).u8(check);
  return protection::Queue(port.commid, buffer, errand, message, pause);
}

}  // namespace dvpcan

void CAN20ATimer(int commid) {
  auto* port = protection::BlockOf<dvpcan::Port>(commid);
  if (port == nullptr || port->m_psDevice.empty()) return;
  const double now = TimeEx2();
  dvpcan::ForgetEndedConnection(*port);
  if (port->m_psVelox->PortType != PORT_FORWARDING) dvpcan::FindNextCAN20ACommand(*port, now);
  const auto leaves = [&](const protection::Errand& errand, const kit::Command&) {
    if (errand.kind == dvpcan::kWrite && errand.stale(now)) return false;
    port->iSendDevIdx = errand.device;
    if (errand.mark != 0) {
      port->m_psDevice[errand.device].acknowledgement = errand.item;
      port->m_psDevice[errand.device].control = errand.mark;
    }
    return true;
  };
  // Messages have no mark at their start. Segments may still be coming when the next request
  // leaves, so only a missing answer says that the count was lost.
  protection::SendErrands(commid, now, port->controls, leaves,
                          [&](bool) { port->forgetMessage(); });
}

void CAN20AYkYtProcess(int commid, unsigned char* buf, int len) {
  auto* port = protection::BlockOf<dvpcan::Port>(commid);
  const auto control = kit::Control::Read(buf, len);
  if (port && control && !control->confirmation && !dvpcan::MakeCAN20AYkYtCommand(*port, *control))
    kit::RefuseControl(commid, *control);
}

void CAN20ASendSystemTime(int commid) {
  constexpr BYTE kClock[] = {1, 8};
  const auto* port = protection::BlockOf<dvpcan::Port>(commid);
  if (port != nullptr && !port->m_psDevice.empty() && protection::SetsClocks(commid) &&
      port->m_psVelox->PortType != PORT_FORWARDING)
    protection::Queue(commid, kit::kAtOnce, {}, kClock, dvpcan::kPause);
}
