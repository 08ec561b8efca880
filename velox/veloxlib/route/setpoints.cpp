// Set points go down only; the drivers answer them by their own means.
#include "base/bytes.h"
#include "records/state.h"
#include "route/commands.h"
#include "route/executing.h"

namespace {
constexpr int kMessageBytes = 13;
constexpr int kShortMessageBytes = 10;
constexpr BYTE kShortMessageEnd = 109;

void CallDriver(int port, const BYTE* message, int len) {
  // Each driver gets its own copy: it may change what it is given.
  BYTE copy[kMessageBytes];
  if (port < 0 || !DriverOf(port).AoCtrlProcess) return;
  ByteWriter(copy, sizeof copy).bytes(message, len);
  DriverOf(port).AoCtrlProcess(port, copy, len);
}
}  // namespace

BOOL SendAoCtrlCommand2(int commid, AO_PARAM* pParam) {
  if (!IsPort(commid) || pParam == nullptr) return FALSE;
  if (pParam->m_iAoUpDown != kTowardsDevice) return TRUE;
  BYTE message[kMessageBytes];
  ByteWriter(message, sizeof message)
      .u32le(static_cast<DWORD>(pParam->m_iAoPnt) + 1)
      .bytes(pParam->MsgData, sizeof pParam->MsgData)
      .u8(pParam->AoType);
  CallDriver(ExecutingPort(commid), message, sizeof message);
  CallDriver(SecondPort(commid), message, sizeof message);
  return TRUE;
}

BOOL SendAoCtrlCommand4(int commid, AO_PARAM* pAoParam) {
  if (!IsPort(commid) || pAoParam == nullptr) return FALSE;
  if (pAoParam->m_iAoUpDown != kTowardsDevice) return TRUE;
  BYTE message[kShortMessageBytes];
  ByteWriter(message, sizeof message)
      .u32le(static_cast<DWORD>(pAoParam->m_iAoPnt) + 1)
      .bytes(pAoParam->MsgData, 5)
      .u8(kShortMessageEnd);
  CallDriver(ExecutingPort(commid), message, sizeof message);
  return TRUE;
}
