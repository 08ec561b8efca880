// Remote controls (YK/YT). A command goes down to the driver of the executing port,
// whose record ProvYkYtMsg remembers who asked; the device's answer is routed by it.
#include <algorithm>
#include <initializer_list>
#include <vector>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "route/elapsed.h"
#include "route/executing.h"

namespace {
constexpr int kMessageBytes = 10;
constexpr int kControlAt = 4;
constexpr int kStepAt = 8;
constexpr int kOperateAt = 9;
constexpr BYTE kSelectAnswer = 0x80;  // in the operation: the answer to a selection

enum STEP { STEP_SELECT = 1, STEP_EXECUTE = 2, STEP_CANCEL = 3, STEP_SELECT_AND_EXECUTE = 7 };

unsigned refusedControls;

bool IsRefusal(int operate) { return operate == 3 || operate == 4; }

BYTE ControlBase(int port) { return DriverOf(port).ControlBase; }

void CallDriver(int port, int control, int step, int operate) {
  BYTE message[kMessageBytes];
  ByteWriter(message, sizeof message)
      .u32le(static_cast<DWORD>(port))
      .u32le(static_cast<DWORD>(control))
      .u8(static_cast<BYTE>(step))
      .u8(static_cast<BYTE>(operate));
  DriverOf(port).YkYtProcess(port, message, sizeof message);
}

bool Executes(int port) { return IsVeloxPtr(port) && DriverOf(port).YkYtProcess != nullptr; }

// What the port that executes must know to send its answer back.
void Remember(int port, const PROV_YKYT_DEF& command) {
  PROV_YKYT_DEF& pending = SioParam[port].m_psVelox->ProvYkYtMsg;
  const int timeOut = pending.m_iTimeOut;
  pending = command;
  pending.m_iTimeOut = timeOut;
}

constexpr std::size_t kMostGiven = 256;  // controls of a port that are remembered

void RememberFor(int port, int control) {
  std::vector<GIVEN_CONTROL>& given = GivenControls[port];
  std::erase_if(given, [=](const GIVEN_CONTROL& one) { return one.control == control; });
  if (given.size() >= kMostGiven) given.erase(given.begin());
  given.push_back({control, SioParam[port].m_psVelox->ProvYkYtMsg});
}

GIVEN_CONTROL* FindGiven(int port, int control) {
  const auto found = std::ranges::find(GivenControls[port], control, &GIVEN_CONTROL::control);
  return found == GivenControls[port].end() ? nullptr : &*found;
}

// Whoever waits for the answer wrote so into the record of the port that owns the points.
// Another port of its pair may execute, so the record goes along.
void PassDown(int commid, const YKYT_PARAM& param) {
  const int first = ExecutingPort(commid);
  const int second = SecondPort(commid);
  if (!IsVeloxPtr(commid) || (!Executes(first) && !Executes(second))) return;

  PROV_YKYT_DEF command = SioParam[commid].m_psVelox->ProvYkYtMsg;
  // The record is about another control: nobody waits for this one.
  if (command.m_iYkYtPointIdx != param.m_iYkYtPnt) command.m_iProvPntIdx = -1;
  GetLocalTimeEx(&command.m_sDayTime);
  command.m_iYkYtStep = param.m_iYkYtStep;
  command.m_iYkYtOperate = param.m_iYkYtOperate;
  command.m_iCmdFrom = CMD_FROM_PROV_PORT;
  // All is noted before a driver hears of it: one that answers at once may cause the next
  // command. Of two ports that execute, one answer goes back: the first one's, if it has its line.
  Remember(commid, command);
  for (const int port : {first, second}) {
    if (!Executes(port)) continue;
    command.m_iYkYtPointIdx = SameControlNo(first, param.m_iYkYtPnt, port);
    Remember(port, command);
    RememberFor(port, command.m_iYkYtPointIdx);
    if (SioParam[port].OpenFlag == kPortOpen) command.m_iProvPntIdx = -1;
  }
  for (const int port : {first, second})
    if (Executes(port))
      CallDriver(port, SameControlNo(first, param.m_iYkYtPnt, port), param.m_iYkYtStep,
                 param.m_iYkYtOperate);
}

int AnswerHostAndTool(int commid, int control, BYTE result) {
  BYTE ack[3];
  const int owner = ProvControlPort(commid);
  const int named = Executes(owner) ? SameControlNo(commid, control, owner) : control;
  ByteWriter(ack, sizeof ack).u16le(static_cast<WORD>(named)).u8(result);
  if (Upward.SetYkYtAckData) Upward.SetYkYtAckData(HostNumberOf(commid), ack);
  if (Upward.ToolControlResult) Upward.ToolControlResult(commid, control, result);
  return 1;
}

int AnswerManagementLink(int commid, int control, BYTE result) {
  char now[32];
  ConsolePrint("%s: mqtt_local_ykytack_publish\n", cur_tm_string(now));
  BYTE ack[4];
  ByteWriter(ack, sizeof ack)
      .u8(static_cast<BYTE>(commid))
      .u16le(static_cast<WORD>(control))
      .u8(result);
  if (Upward.mqtt_local_ykytack_publish) Upward.mqtt_local_ykytack_publish(ack);
  return 1;
}

int AnswerProvPort(int commid, PROV_YKYT_DEF pending, const YKYT_PARAM& answer) {
  int operate = answer.m_iYkYtOperate;
  if (answer.m_iYkYtPnt != pending.m_iYkYtPointIdx) return 0;
  if (IsProvYkYtAck(commid, &pending))
    operate |= kSelectAnswer;
  else if (!IsProvYkYtExec(commid, &pending) && !IsProvYkYtCancel(commid, &pending))
    return 0;
  const int provport = pending.m_iProvPortIdx;
  if (!IsPort(provport) || !DriverOf(provport).YkYtProcess) return 0;
  ConsolePrint(
      "SendYkYtCommand2: SioParam[%d].ProtocolIdx = %d, "
      "FunCallPtr[SioParam[iRealCommid].ProtocolIdx].YkYtProcess = 0x%x\n",
      provport, SioParam[provport].ProtocolIdx,
      static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(DriverOf(provport).YkYtProcess)));
  // Told once, also when another command has taken its place in the port's record.
  if (GIVEN_CONTROL* given = FindGiven(commid, answer.m_iYkYtPnt);
      given != nullptr && pending.m_iYkYtStep != STEP_SELECT_AND_EXECUTE)
    given->asker.m_iProvPntIdx = -1;
  CallDriver(provport, pending.m_iProvYkYtPointIdx, answer.m_iYkYtStep, operate);
  return 1;
}

int RouteAnswer(int commid, const YKYT_PARAM& answer) {
  if (!IsVeloxPtr(commid)) {
    ConsolePrint("TIP_(%04d): SendYkYtCommand2: commid=%d psVelox is NULL.\n", ProcessId(),
                 commid + 1);
    return 0;
  }
  const PROV_YKYT_DEF& pending = AskerOf(commid, answer.m_iYkYtPnt);
  const int awaited = pending.m_iYkYtPointIdx;
  ConsolePrint("SioParam[%d].m_psVelox->ProvYkYtMsg.m_iYkYtPointIdx =%d\n", commid, awaited);
  UdpSendDebugF(kDebugSystem, "SioParam[%d].m_psVelox->ProvYkYtMsg.m_iYkYtPointIdx =%d\n", commid,
                awaited);
  UdpSendDebugF(kDebugSystem, "pParam->m_iYkYtPnt=%d\n", +answer.m_iYkYtPnt);
  UdpSendDebugF(kDebugSystem, "pParam->m_iYkYtOperate=%d\n", +answer.m_iYkYtOperate);

  const BYTE result = IsRefusal(answer.m_iYkYtOperate) ? 0 : 1;
  if (result == 0) ++refusedControls;
  switch (pending.m_iCmdFrom) {
    case CMD_FROM_HOST_OR_TOOL:
      return AnswerHostAndTool(commid, answer.m_iYkYtPnt, result);
    case CMD_FROM_MANAGEMENT_LINK:
      return AnswerManagementLink(commid, answer.m_iYkYtPnt, result);
    default:
      return AnswerProvPort(commid, pending, answer);
  }
}

// Hosts and the management link name the port themselves: no pair is looked at.
void CommandFromAbove(int commid, unsigned char* buf, int len, COMMAND_ORIGIN origin) {
  if (!IsVeloxPtr(commid) || !DriverOf(commid).YkYtProcess || !buf || len < kMessageBytes) return;
  if (!(buf[kOperateAt] & kSelectAnswer)) {
    PROV_YKYT_DEF& pending = SioParam[commid].m_psVelox->ProvYkYtMsg;
    GetLocalTimeEx(&pending.m_sDayTime);
    pending.m_iYkYtStep = buf[kStepAt];
    pending.m_iYkYtOperate = buf[kOperateAt];
    pending.m_iProvPntIdx = -1;
    pending.m_iCmdFrom = origin;
    RememberFor(commid, buf[kControlAt] | buf[kControlAt + 1] << 8);
  }
  DriverOf(commid).YkYtProcess(commid, buf, len);
}

bool IsWaiting(int commid, PROV_YKYT_DEF* pending, std::initializer_list<int> steps) {
  for (const int step : steps)
    if (pending->m_iYkYtStep == step)
      return pending->m_iProvPntIdx >= 0 && !ProvPortYkYtIsTimeOut(commid, pending);
  return false;
}
}  // namespace

int DriverControlNo(int commid, int ControlNo) {
  return ControlNo + ControlBase(ExecutingPort(commid));
}

int SameControlNo(int port, int control, int other) {
  return control - ControlBase(port) + ControlBase(other);
}

const PROV_YKYT_DEF& AskerOf(int commid, int control) {
  // Drivers write into the port's own record, so as long as it is about this control, it counts.
  const GIVEN_CONTROL* given = FindGiven(commid, control);
  const bool last = given == nullptr || given == &GivenControls[commid].back();
  return last ? SioParam[commid].m_psVelox->ProvYkYtMsg : given->asker;
}

int SendYkYtCommand2(int commid, YKYT_PARAM* pParam) {
  if (!IsPort(commid) || pParam == nullptr) return 0;
  const YKYT_PARAM param = *pParam;
  if (param.m_iYkYtUpDown != kTowardsDevice) return RouteAnswer(commid, param);

  PassDown(commid, param);
  return 1;
}

void SendYkYtCommand(int commid, unsigned char* buf, int len) {
  if (GetFendTxdFlag()) CommandFromAbove(commid, buf, len, CMD_FROM_HOST_OR_TOOL);
}

Passed SendYkYtCommand_web(int commid, unsigned char* buf, int len) {
  if (!IsVeloxPtr(commid)) return Passed::kNoSuchPoint;
  if (!buf || len < kMessageBytes) return Passed::kBadCommand;
  if (!GetFendTxdFlag() || !IsSendDatatoPort(commid)) return Passed::kNoSendRight;
  const auto refuse = [=](Passed why) {
    AnswerManagementLink(commid, buf[kControlAt] | buf[kControlAt + 1] << 8, 0);
    return why;
  };
  PROV_YKYT_DEF& pending = SioParam[commid].m_psVelox->ProvYkYtMsg;
  if (!Executes(commid)) return refuse(Passed::kNotControllable);
  if (SioParam[commid].OpenFlag != kPortOpen && buf[kStepAt] != STEP_CANCEL)
    return refuse(Passed::kLineClosed);
  if (pending.m_iCmdFrom != CMD_FROM_MANAGEMENT_LINK && IsSelecting(commid))
    return refuse(Passed::kSelectedByAnother);

  const unsigned before = refusedControls;
  CommandFromAbove(commid, buf, len, CMD_FROM_MANAGEMENT_LINK);
  if (refusedControls == before) return Passed::kSent;
  if (pending.m_iYkYtStep == STEP_SELECT) pending.m_iYkYtStep = 0;  // it stands in nobody's way
  return Passed::kRefusedByDriver;
}

unsigned RefusedControls() { return refusedControls; }

void SendYkYtProvResponse(int commid, int iykytstep, WORD wykytpoint, BYTE bykytstatus,
                          BYTE ackvalue) {
  if (!IsVeloxPtr(commid)) return;
  const PROV_YKYT_DEF pending = AskerOf(commid, wykytpoint);
  const bool isPending = pending.m_iYkYtStep != 0;
  const bool isSelection = iykytstep == 1 || iykytstep == 4;
  // Only a forwarding port notes which control it waits for.
  const bool isAwaited =
      pending.m_iCmdFrom != CMD_FROM_PROV_PORT || wykytpoint == pending.m_iYkYtPointIdx;
  const int refusal = (isPending ? +pending.m_iYkYtOperate : bykytstatus) == 1 ? 3 : 4;

  YKYT_PARAM answer{};
  answer.m_iYkYtStep = isPending ? +pending.m_iYkYtStep : iykytstep;
  answer.m_iYkYtPnt = wykytpoint;
  answer.m_iYkYtUpDown = 1;
  if (ackvalue != 1)
    answer.m_iYkYtOperate = refusal;
  else if (isSelection)
    answer.m_iYkYtOperate = pending.m_iYkYtOperate;
  else if (!isPending)
    answer.m_iYkYtOperate = iykytstep;
  else
    answer.m_iYkYtOperate = isAwaited ? +pending.m_iYkYtOperate : refusal;
  SendYkYtCommand2(commid, &answer);
}

BOOL ProvPortYkYtIsTimeOut(int, PROV_YKYT_DEF* pProvYkYt) {
  const std::int64_t elapsed = SecondsSince(pProvYkYt->m_sDayTime);
  ConsolePrint("WARN(%04d): 超时时间[%d]=%d .\n", ProcessId(), +pProvYkYt->m_iTimeOut,
               static_cast<int>(elapsed));
  return WaitedTooLong(elapsed, pProvYkYt->m_iTimeOut);
}

BOOL IsProvYkYtAck(int commid, PROV_YKYT_DEF* pProvYkYt) {
  const BOOL bReturn = IsWaiting(commid, pProvYkYt, {STEP_SELECT, STEP_SELECT_AND_EXECUTE});
  ConsolePrint("IsProvYkYtAck[%d]: bReturn = %d\n", commid + 1, bReturn);
  return bReturn;
}

BOOL IsProvYkYtExec(int commid, PROV_YKYT_DEF* pProvYkYt) {
  const BOOL bReturn = IsWaiting(commid, pProvYkYt, {STEP_EXECUTE, STEP_SELECT_AND_EXECUTE});
  ConsolePrint("IsProvYkYtExec[%d]: bReturn = %d\n", commid + 1, bReturn);
  return bReturn;
}

BOOL IsProvYkYtCancel(int commid, PROV_YKYT_DEF* pProvYkYt) {
  return IsWaiting(commid, pProvYkYt, {STEP_CANCEL});
}
