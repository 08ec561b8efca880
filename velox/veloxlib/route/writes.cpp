// Write operations (setting groups and the like) between the IEC 61850 server or a
// forwarding port and the port that executes them.
#include <cstring>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "records/state.h"
#include "route/commands.h"
#include "route/executing.h"

namespace {
double passedDown[kMaxPorts];  // when each port was given its write

// Time, time-out and the drivers' own pointers stay.
void ClearPending(PROV_WRITEOPERATION_DEF& pending) {
  pending.m_iCmdFrom = 0;
  pending.m_iProvPortIdx = 0;
  pending.m_iWriteOperateCommand = 0;
  pending.OperationValue = 0;
  std::memset(pending.m_strLDevicename, 0, sizeof pending.m_strLDevicename - 1);
}

BOOL CallDriver(int port, const WRITEOPERATION_PARAM& param) {
  if (!IsPort(port) || !DriverOf(port).WriteOperationProcess) return FALSE;
  DriverOf(port).WriteOperationProcess(port, param.m_iWriteOperateCommand, param.OperationValue,
                                       param.m_iWriteOperateResult);
  return TRUE;
}

BOOL PassDown(int commid, const WRITEOPERATION_PARAM& param) {
  const int port = ExecutingPort(commid);
  if (port < 0 || !DriverOf(port).WriteOperationProcess) return FALSE;
  if (IsVeloxPtr(port)) {
    PROV_WRITEOPERATION_DEF& pending = SioParam[port].m_psVelox->ProvWriteOperationMsg;
    // Whoever asks fills the record of the port that owns the points. When another port
    // of its pair executes, the record moves there: only that port will clear it.
    PROV_WRITEOPERATION_DEF* asked = port != commid && IsVeloxPtr(commid)
                                         ? &SioParam[commid].m_psVelox->ProvWriteOperationMsg
                                         : nullptr;
    if (asked != nullptr && (asked->m_iCmdFrom != 0 || asked->m_iWriteOperateCommand != 0)) {
      const int timeOut = pending.m_iTimeOut;
      pending = *asked;
      pending.m_iTimeOut = timeOut;
      ClearPending(*asked);
    }
    GetLocalTimeEx(&pending.m_sDayTime);
    passedDown[port] = TimeEx2();
  }
  return CallDriver(port, param);
}

BOOL RouteAnswer(int commid, const WRITEOPERATION_PARAM& answer) {
  if (!IsVeloxPtr(commid)) return FALSE;
  PROV_WRITEOPERATION_DEF& pending = SioParam[commid].m_psVelox->ProvWriteOperationMsg;
  BOOL routed = TRUE;
  if (pending.m_iCmdFrom == CMD_FROM_HOST_OR_TOOL) {
    // Nobody waits for more than the end of it.
  } else if (pending.m_iCmdFrom == CMD_FROM_PROV_PORT &&
             IsProvWriteOperationResponse(commid, &pending)) {
    routed = CallDriver(pending.m_iProvPortIdx, answer);
  } else {
    routed = iec61850servercommid >= 0 && CallDriver(iec61850servercommid, answer);
  }
  ClearPending(pending);
  WriteOperationFlag = FALSE;
  return routed;
}
}  // namespace

BOOL SendWriteOperationCommand(int commid, WRITEOPERATION_PARAM* pWriteOperationParam) {
  if (!IsPort(commid) || pWriteOperationParam == nullptr) return FALSE;
  const WRITEOPERATION_PARAM param = *pWriteOperationParam;
  return param.m_iWriteOperationUpDown == kTowardsDevice ? PassDown(commid, param)
                                                         : RouteAnswer(commid, param);
}

BOOL ProvPortWriteOperationIsTimeOut(int commid, PROV_WRITEOPERATION_DEF* pProvWriteOperation) {
  const long long elapsed = SaturatedTo<int>(TimeEx2() - passedDown[commid]);
  const long long current = TimeMillisconds() / 1000, start = current - elapsed;
  const int timeOut = pProvWriteOperation->m_iTimeOut;
  ConsolePrint(
      "ProvPortWriteOperationIsTimeOut: timeduration = %d, start writeoperation time = %d, "
      "current writeoperation time = %d, timeout = %d\n",
      static_cast<int>(elapsed), static_cast<int>(start), static_cast<int>(current), timeOut);
  if (elapsed <= timeOut) return FALSE;
  ConsolePrint(
      "ProvPortWriteOperationIsTimeOut: timeduration = %lld, start writeoperation time = %lld, "
      "current writeoperation time = %lld, timeout = %d\n",
      elapsed, start, current, timeOut);
  return TRUE;
}

BOOL IsProvWriteOperationResponse(int commid, PROV_WRITEOPERATION_DEF* pProvWriteOperation) {
  if (!ProvPortWriteOperationIsTimeOut(commid, pProvWriteOperation)) return TRUE;
  ConsolePrint("TIP_(%04d): commid=%d fixoperation is judging timeout.\n", ProcessId(), commid + 1);
  return FALSE;
}
