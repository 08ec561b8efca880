// Remote controls (YK/YT). A command goes down to the driver of the executing port; askers.h has
// who waits for its answer.
#include <array>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/askers.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "route/executing.h"

namespace {
constexpr int kMessageBytes = 10;
constexpr int kOperateAt = 9;
constexpr BYTE kSelectAnswer = 0x80;  // in the operation: the answer to a selection
constexpr int kCancel = 3;

BYTE ControlBase(int port) { return DriverOf(port).ControlBase; }

// A missing channel (-1) must fail at IsVeloxPtr, before its driver is looked up.
bool Executes(int port) { return IsVeloxPtr(port) && DriverOf(port).YkYtProcess != nullptr; }

// The port's record is about its last command.
void Remember(int port, const PROV_YKYT_DEF& command) {
  // The time-out belongs to the port, not to the command; copying the whole record would replace
  // it with whatever the command carries.
  PROV_YKYT_DEF& record = SioParam[port].m_psVelox->ProvYkYtMsg;
  const int timeOut = record.m_iTimeOut;
  record = command;
  record.m_iTimeOut = timeOut;
}

// The control comes separately, since the command may still hold the number of the other channel.
// Port 2, control 300, step 1, operation 1 becomes 02 00 00 00 2C 01 00 00 01 01.
void CallDriver(int port, int control, const PROV_YKYT_DEF& command) {
  BYTE message[kMessageBytes];
  ByteWriter(message, sizeof message)
      .u32le(static_cast<DWORD>(port))
      .u32le(static_cast<DWORD>(control))
      .u8(static_cast<BYTE>(command.m_iYkYtStep))
      .u8(static_cast<BYTE>(command.m_iYkYtOperate));
  DriverOf(port).YkYtProcess(port, message, sizeof message);
}

// The command counts its control as the driver of `named` does. All is noted before a driver hears
// of it: one that answers at once may cause the next command. False when it is refused at once.
bool Give(std::array<int, 2> ports, int named, int owner, PROV_YKYT_DEF command) {
  if (!Executes(ports[0]) && !Executes(ports[1])) {
    RefuseOrder(owner, command);
    return false;
  }
  // Kept aside because the loop below overwrites the command's number with that of each channel.
  const int control = command.m_iYkYtPointIdx;
  GetLocalTimeEx(&command.m_sDayTime);
  Remember(owner, command);
  unsigned order = 0;
  std::array<unsigned, 2> given{};
  for (std::size_t i = 0; i < ports.size(); ++i) {
    const int port = ports[i];
    if (!Executes(port)) continue;
    command.m_iYkYtPointIdx = SameControlNo(named, control, port);
    Remember(port, command);
    // The first channel passes 0 and gets a number of its own; the second passes that number and
    // shares it, so that the asker gets one answer for both.
    order = Asks(port, owner, command, order);
    // No driver has been called yet at this point.
    if (order == 0) return false;
    given[i] = LastAsked();
  }
  // A second loop, so that both channels are noted before the first driver can answer. 0 marks a
  // channel that doesn't execute.
  for (std::size_t i = 0; i < ports.size(); ++i) {
    if (given[i] == 0) continue;
    // For the length of the call OrderInHand::Now() names this channel's own order, not the number
    // that the two share.
    const OrderInHand inHand(given[i]);
    CallDriver(ports[i], SameControlNo(named, control, ports[i]), command);
  }
  // A driver may have refused while it was being called. A refusal that comes later reaches the
  // asker through Ended only.
  return !IsRefused(order);
}

// There is no forwarding point to answer to, hence -1. The origin tells that m_iProvPortIdx holds
// a session and not a port.
PROV_YKYT_DEF FromAbove(const ControlOrder& order, COMMAND_ORIGIN origin, int session = 0) {
  return {.m_iProvPortIdx = session,
          .m_iProvPntIdx = -1,
          .m_iYkYtPointIdx = order.control,
          .m_iYkYtStep = order.step,
          .m_iYkYtOperate = order.operation,
          .m_iCmdFrom = origin};
}

// Reads what CallDriver writes, but skips the port in the first four bytes: the caller's commid
// decides. The length must have been checked before, as both callers do.
ControlOrder OrderIn(const unsigned char* message) {
  ByteReader in(message, kMessageBytes);
  in.skip(4);
  const auto control = static_cast<int>(in.u32le());
  const int step = in.u8();
  return {control, step, in.u8()};
}
}  // namespace

// With a ControlBase of 1, a ControlNo of 4 becomes 5.
int DriverControlNo(int commid, int ControlNo) {
  return ControlNo + ControlBase(ExecutingPort(commid));
}

// Goes back to the count from 0 and up again: control 5 at base 1 is 4 at base 0.
int SameControlNo(int port, int control, int other) {
  return control - ControlBase(port) + ControlBase(other);
}

// The command's number must be the executing driver's, as DriverControlNo gives it; Give converts
// it for the second channel. Whatever origin the command carried is replaced.
bool GiveControl(int commid, PROV_YKYT_DEF command) {
  const int first = ExecutingPort(commid);
  const int second = SecondPort(commid);
  command.m_iCmdFrom = CMD_FROM_PROV_PORT;
  return IsVeloxPtr(commid) && Give({first, second}, first, commid, command);
}

int SendYkYtCommand2(int commid, YKYT_PARAM* pParam) {
  if (!IsPort(commid) || pParam == nullptr) return 0;
  const YKYT_PARAM param = *pParam;
  // On the way back, operations 3 and 4 mean refused and any other means done. They don't tell
  // closing from opening in a refusal, so Ended is asked for the best fit.
  if (param.m_iYkYtUpDown != kTowardsDevice) {
    const bool refused = param.m_iYkYtOperate == 3 || param.m_iYkYtOperate == 4;
    return Ended(commid, {param.m_iYkYtPnt, param.m_iYkYtStep, param.m_iYkYtOperate}, !refused,
                 false);
  }
  if (!IsVeloxPtr(commid)) return 1;
  // Whoever waits for the answer wrote so into the record of the port that owns the points.
  PROV_YKYT_DEF command = SioParam[commid].m_psVelox->ProvYkYtMsg;
  // The record may still be about an earlier command. If it names control 7 and this one is for 9,
  // its asker is taken off, or he would get the answer to something he didn't ask for.
  if (command.m_iYkYtPointIdx != param.m_iYkYtPnt) command.m_iProvPntIdx = -1;
  command.m_iYkYtPointIdx = param.m_iYkYtPnt;
  command.m_iYkYtStep = param.m_iYkYtStep;
  command.m_iYkYtOperate = param.m_iYkYtOperate;
  GiveControl(commid, command);
  // The libraries get 1 even when the control was refused.
  return 1;
}

void SendYkYtCommand(int commid, unsigned char* buf, int len, int session) {
  if (!Executes(commid) || !buf || len < kMessageBytes) return;
  const ControlOrder order = OrderIn(buf);
  if (!GetFendTxdFlag()) {
    // The hosts may hear of one that the other unit carries out.
    if (session != 0 && Upward.ToolControlResult)
      Upward.ToolControlResult(commid, order.control, 0, session);
  } else if (buf[kOperateAt] & kSelectAnswer) {
    // An answer to a selection is no new order: it goes to the driver as it came, and nobody is
    // noted as waiting.
    DriverOf(commid).YkYtProcess(commid, buf, len);
  } else {
    Give({commid, -1}, commid, commid, FromAbove(order, CMD_FROM_HOST_OR_TOOL, session));
  }
}

// Without the send right the command is dropped without an answer. The first port is the owner.
void ControlFromHost(std::array<int, 2> ports, int named, const ControlOrder& order) {
  if (GetFendTxdFlag()) Give(ports, named, ports[0], FromAbove(order, CMD_FROM_HOST_OR_TOOL));
}

SendResult SendYkYtCommand_web(int commid, unsigned char* buf, int len) {
  if (!IsVeloxPtr(commid)) return SendResult::kNoSuchPoint;
  if (!buf || len < kMessageBytes) return SendResult::kBadCommand;
  const int line = ExecutingPort(commid);
  if (!GetFendTxdFlag() || !IsSendDatatoPort(line)) return SendResult::kNoSendRight;
  const PROV_YKYT_DEF command = FromAbove(OrderIn(buf), CMD_FROM_MANAGEMENT_LINK);
  // From here on a refusal is also told to the asker. The checks above return without that.
  const auto refuse = [&](SendResult why) {
    RefuseOrder(commid, command);
    return why;
  };
  if (!Executes(line)) return refuse(SendResult::kNotControllable);
  if (SioParam[line].OpenFlag != kPortOpen && command.m_iYkYtStep != kCancel)
    return refuse(SendResult::kLineClosed);
  const PROV_YKYT_DEF* selection = SelectionOn(commid);
  // Selections from the management link aren't told apart by who made them, so any command from
  // there may follow one.
  if (selection != nullptr && selection->m_iCmdFrom != CMD_FROM_MANAGEMENT_LINK)
    return refuse(SendResult::kSelectedByAnother);
  // The control is counted as the driver of `commid` does, and Give converts it for `line`. The
  // second channel gets nothing.
  return Give({line, -1}, commid, commid, command) ? SendResult::kSent
                                                   : SendResult::kRefusedByDriver;
}

void SendYkYtProvResponse(int commid, int iykytstep, WORD wykytpoint, BYTE bykytstatus,
                          BYTE ackvalue) {
  // Only 1 means done; any other value is a failure. The driver's step and operation are taken as
  // exact here, unlike in SendYkYtCommand2.
  Ended(commid, {wykytpoint, iykytstep, bykytstatus}, ackvalue == 1);
}
