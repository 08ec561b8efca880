// What a host asks for: controls, set points, digital outputs and interlock requests go to
// the driver of the port that it names, and only on the unit that has the right to send.
#include <array>
#include <vector>

#include "base/bytes.h"
#include "link/host/hostdata.h"
#include "records/state.h"
#include "route/commands.h"
#include "route/executing.h"

namespace {

constexpr std::size_t kInterlockBytes = 8;
constexpr int kMostAction = 5;

// The number by which hosts call a port that is given by its index.
int HostNumber(int commid) { return commid + DsDedurizuvu.FendMsg.iPortOffset; }

// Either channel of a double channel may be named: both lead to the same devices.
bool IsCalled(int commid, int number) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  if (port.ProtocolIdx <= 1) return false;
  if (port.SendHostPort == number) return true;
  return port.DoubleChannelFlag && port.InterChannel < MaxPortNum &&
         (number == HostNumber(port.InterChannel) ||
          number == HostNumber(SioParam[port.InterChannel].InterChannel));
}

bool IsCalledByItsOwn(int commid, int number) {
  return SioParam[commid].ProtocolIdx > 1 && SioParam[commid].SendHostPort == number;
}

int FindPort(int number, bool (*called)(int commid, int number)) {
  for (int commid = 0; commid < MaxPortNum; ++commid)
    if (called(commid, number)) return commid;
  DebugPrint("not valid port");
  return -1;
}

// The port that executes, and for doubled commands the other channel's.
std::array<int, 2> TargetsOf(int commid) {
  if (commid < 0) return {-1, -1};
  const int first = ExecutingPort(commid);
  if (!IsVeloxPtr(first)) {
    ConsolePrint("why run here?pSioParam[%d].CurrentPort=%d is null\n", commid, first);
    return {-1, -1};
  }
  return {first, SecondPort(commid)};
}

void HostDataProceWithSignalYkYt(const HOSTMSG& msg) {
  ByteReader in(msg.MsgData, msg.MsgLen);
  in.skip(1);
  const WORD control = in.u16le();
  const BYTE step = in.u8(), operation = in.u8();
  if (in.ok() && step >= 1 && step <= 10 && (operation == 1 || operation == 2)) {
    const int called = FindPort(msg.PortNumber, IsCalled);
    const std::array<int, 2> targets = TargetsOf(called);
    if (targets[0] >= 0) {
      // Hosts count the controls of the port that they name, whichever one executes now.
      int named = SioParam[called].DoubleChannelFlag
                      ? msg.PortNumber - DsDedurizuvu.FendMsg.iPortOffset
                      : SioParam[called].MasterPort;
      if (DriverOf(named).YkYtProcess == nullptr) named = targets[0];  // for both channels
      ControlFromHost(targets, named, {control, step, operation});
      return;
    }
  }
  BYTE refusal[3];
  ByteWriter(refusal, sizeof refusal).u16le(control).u8(0);
  SetYkYtAckData(msg.PortNumber, refusal);
}

// The drivers know what the data means. Each gets its own copy: it may change what it is given.
void PassOutputs(const HOSTMSG& msg,
                 void (*FUNCTION_CALL::*slot)(int commid, unsigned char* buf, int len)) {
  if (!GetFendTxdFlag() || msg.MsgLen == 0) return;
  for (const int target : TargetsOf(FindPort(msg.PortNumber, IsCalledByItsOwn))) {
    if (!IsVeloxPtr(target) || DriverOf(target).*slot == nullptr) continue;
    std::vector<BYTE> copy(msg.MsgData, msg.MsgData + msg.MsgLen);
    (DriverOf(target).*slot)(target, copy.data(), msg.MsgLen);
  }
}

void HostDataProceWithSignalWuFangReq(const HOSTMSG& msg) {
  const int device = DsDedurizuvu.FendMsg.iWuFangPort;
  if (device < 0) return;
  ByteReader in(msg.MsgData, msg.MsgLen);
  const WORD port = in.u16le(), point = in.u16le();
  const BYTE action = in.u8();
  ConsolePrint("收到五防请求命令：port%d point=%d, actionno=%d\n", port + 1, point + 1, action);

  BYTE data[kInterlockBytes];
  ByteWriter out(data, sizeof data);
  if (msg.MsgLen == kInterlockBytes && action <= kMostAction) {
    const int asked = FindPort(port, IsCalledByItsOwn);
    const int master = asked < 0 ? -1 : SioParam[asked].MasterPort;
    if (IsVeloxPtr(master) && IsVeloxPtr(device)) {
      ConsolePrint("下发五防命令到五防端口%d,转换到dedurizuvu端口%d\n", device + 1, master + 1);
      out.u16le(static_cast<WORD>(master)).bytes(msg.MsgData + 2, kInterlockBytes - 2);
      SendWuFangCommand(device, data, kInterlockBytes);
      return;
    }
  }
  ConsolePrint("五防请求失败！\n");
  out.u16le(port).u16le(point).u8(0xFF).fill(0, 3);
  SendWuFangDataToHost(msg.PortNumber, data);
}

void AnswerQuery() {
  BYTE none;
  SendToHosts(MSG_QUERY, 0, ByteWriter(&none, 1).u8(0));
}

}  // namespace

void HostDataProce(const HOSTMSG& msg) {
  const int length = msg.MsgLen;
  switch (msg.MsgType) {
    case MSG_CONTROL:
      if (length <= 9 && (length % 5 == 0 || length % 7 == 0)) HostDataProceWithSignalYkYt(msg);
      break;
    case MSG_INTERLOCK:
      if (length <= 9 && length % 8 == 0) HostDataProceWithSignalWuFangReq(msg);
      break;
    case MSG_SET_POINT:
      if (length % 8 == 0) PassOutputs(msg, &FUNCTION_CALL::AoCtrlProcess);
      break;
    case MSG_DIGITAL_OUTPUT:
      if (length % 5 == 0) PassOutputs(msg, &FUNCTION_CALL::DoCtrlProcess);
      break;
    case MSG_QUERY:
      AnswerQuery();
      break;
    default:
      break;
  }
}
