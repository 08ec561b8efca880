/*
 * Holds the process-wide records and flags and gives drivers and loaded libraries access to them.
 * A port number indexes SioParam, whose ProtocolIdx picks a row of the driver table, so a port's
 * handlers are reached through both. The send right comes from the front end's record, and a port
 * may override it. Nothing here locks; callers see to that.
 */
#include "records/state.h"

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "base/log.h"
#include "base/text/text.h"
#include "records/driverrows.h"
#include "records/upward.h"

SIO_PARAM_DEF SioParam[kMaxPorts];
WORD MaxSerialPortNum;
WORD MaxNetPortNum;
WORD MaxPortNum;
int iGet_com_port;
int ValidPort[kMaxPorts];
int iValidPortNum;
int max_protocol_num;
const FUNCTION_CALL* FunCallPtr;
DEDURIZUVU_DEF DsDedurizuvu;
DAY_TIME DayTime;
OWED_WORD OwedWord[kMaxPorts];
std::uint64_t BadAnswers[kMaxPorts];

char DeviceName[256];
char Version[256];
char VersionDate[256];
char Manufacturer[256];

BYTE RestartFlag;
BYTE RebootFlag;
WORD StopSend;
BOOL WriteOperationFlag;

int iec61850servercommid = -1;
int tolvyconfigured = -1;
int modbus_apq9100commid[kMaxPorts];
int a101_apq9100commid[kMaxPorts];

UPWARD_CALLS Upward;

namespace {
constexpr int kLogicalDeviceBytes = 5440;
// One row more than there are ports: the accessors accept kMaxPorts itself as an index, hence
// their test with > and not >=.
char iec61850LDeviceName[kMaxPorts + 1][kLogicalDeviceBytes];
char IniFilePath[256];
int RealDataDispFlag;
int CurPort;
}  // namespace

int GetMaxPort() { return MaxPortNum; }
int GetValidPort(int i) { return i >= 0 && i < iValidPortNum ? ValidPort[i] : -1; }
int GetValidPortNum() { return iValidPortNum; }

SIO_PARAM_DEF* GetSioParamPtr(SIO_PARAM_DEF** p) {
  if (p) *p = SioParam;
  return SioParam;
}

DEDURIZUVU_DEF* GetDsDedurizuvu(DEDURIZUVU_DEF** p) {
  if (p) *p = &DsDedurizuvu;
  return &DsDedurizuvu;
}

BOOL IsVeloxPtr(int commid) { return IsPort(commid) && SioParam[commid].m_psVelox != nullptr; }

// The hint is printed once per process, for whichever port first lacks the block. A number that is
// no port gives FALSE without it.
BOOL IsExtInfoPtr(int commid) {
  if (!IsPort(commid)) return FALSE;
  if (SioParam[commid].ExtInfo != nullptr) return TRUE;
  static bool told = false;
  if (!told) {
    told = true;
    ConsolePrint("TIP_:pid=%04d: commid_%02d ExtInfo is NULL.\n", ProcessId(), commid + 1);
  }
  return FALSE;
}

BOOL IsSerialPtr(int commid) {
  if (!IsPort(commid)) return FALSE;
  if (SioParam[commid].m_psSerial != nullptr) return TRUE;
  ConsolePrint("TIP_:pid=%04d: commid_%02d psSerial is NULL.\n", ProcessId(), commid + 1);
  return FALSE;
}

// Row 0 is the answer for a missing table, a null name and an unknown name alike. The scan has no
// count to stop it, so the table has to end with a null or empty name.
int GetPortProtocolIdx(const char* name) {
  if (FunCallPtr == nullptr) {
    ConsolePrint("FunCallPtr = 0x%x\n", 0U);
    return 0;
  }
  if (name == nullptr) return 0;
  for (int i = 0; FunCallPtr[i].ProtocolName && *FunCallPtr[i].ProtocolName; ++i)
    if (CmpString(FunCallPtr[i].ProtocolName, name)) return i;
  return 0;
}

const char* GetPortProtocolName(int Idx) {
  if (Idx < 0 || Idx >= kDriverRows) Idx = 0;
  return FunCallPtr[Idx].ProtocolName;
}

int GetTolvyConfiguredPortNo() { return tolvyconfigured; }
int GetIec61850servercommid() { return iec61850servercommid; }
void SetIec61850servercommid(int commid) { iec61850servercommid = commid; }

char* GetIec61850LDeviceName(int commid) {
  static char none[1];
  if (commid < 0 || commid > kMaxPorts) return none;
  return iec61850LDeviceName[commid];
}

// Adds to what the port has and replaces nothing: after LD1 and then LD2 the slot holds LD1#LD2.
void SetIec61850LDeviceName(int commid, const char* ldname) {
  if (commid < 0 || commid > kMaxPorts || ldname == nullptr) return;
  char* slot = iec61850LDeviceName[commid];
  const std::size_t have = std::strlen(slot);
  const std::size_t more = std::strlen(ldname);
  if (have == 0) {
    SetText(iec61850LDeviceName[commid], ldname);
  } else if (have + 1 + more < kLogicalDeviceBytes) {
    // A name that no longer fits beside the others is left out, never cut.
    slot[have] = '#';
    // The test above counts the separator and, being strict, leaves room for the closing zero:
    // beside 5436 bytes a name of 2 fits (5439 < 5440), one of 3 does not.
    std::memcpy(slot + have + 1, ldname, more + 1);
  }
}

BOOL GetWriteOperationFlag() { return WriteOperationFlag; }
void SetWriteOperationFlag(int flag) { WriteOperationFlag = flag; }
char* GetIniFilePath() { return IniFilePath; }
void SetIniFilePath(const char* path) { SetText(IniFilePath, path ? path : ""); }
void SetDispFlag(int flag) { RealDataDispFlag = flag; }

void SetCurPort(int port) {
  CurPort = port;
  RealDataDispFlag = port >= 0 ? 1 : 0;
}

int GetCurPortEx() { return CurPort; }

BYTE GetSerialIsMaskSpace(int commid) {
  return IsSerialPtr(commid) ? SioParam[commid].m_psSerial->IsMaskSpace : 0;
}

int GetFendTxdFlag() {
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  return fend.FendIdx == 0 || fend.FendIdx == 1 ? fend.SendTxdDataFlag[fend.FendIdx] : 0;
}

bool TwinSends() {
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  return fend.SendTxdDataFlag[fend.FendIdx == 0 ? 1 : 0] != 0;
}

// The port's own setting goes first: 1 and 2 decide whatever the unit's right is. A number outside
// the table, such as -1, asks for the unit alone.
BOOL IsSendDatatoPort(int commid) {
  if (commid >= 0 && commid < kMaxPorts) {
    if (SioParam[commid].iForceSendFlag == 1) return TRUE;
    if (SioParam[commid].iForceSendFlag == 2) return FALSE;
  }
  return GetFendTxdFlag() != 0;
}

bool IsPassiveUnit() { return DsDedurizuvu.FendMsg.iRunMode == 1 && GetFendTxdFlag() == 0; }

// With DoubleChannelFlag 0 and MasterPort 4, port 5 gets SioParam[4].SendHostPort. With the flag
// set it keeps its own number. commid has to be a valid index.
int HostNumberOf(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  const bool pair = port.DoubleChannelFlag == 0 && port.MasterPort < kMaxPorts;
  return pair ? SioParam[port.MasterPort].SendHostPort : port.SendHostPort;
}

// A bad number, or a table not yet set, gives an empty row whose handlers are null, so callers
// test the handler and not the row.
const FUNCTION_CALL& DriverOf(int commid) {
  static const FUNCTION_CALL none{};
  if (FunCallPtr == nullptr || commid < 0 || commid >= kMaxPorts) return none;
  return FunCallPtr[SioParam[commid].ProtocolIdx];
}

// Goes by rows and not by ports, so a driver with several ports is called once. max_protocol_num
// is taken as the last row, not as a count.
void ForEachDriverInUse(void (*FUNCTION_CALL::*handler)()) {
  for (int row = 0; row <= max_protocol_num && FunCallPtr != nullptr; ++row) {
    const auto call = FunCallPtr[row].*handler;
    const auto uses = [row](const SIO_PARAM_DEF& port) { return port.ProtocolIdx == row; };
    if (call != nullptr && std::any_of(SioParam, SioParam + MaxPortNum, uses)) call();
  }
}

// The blocks behind m_psSerial, m_psVelox and ExtInfo are not freed here, so their owners have to
// release them before the pointers are cleared.
void ResetSharedState() {
  std::memset(SioParam, 0, sizeof SioParam);
  std::memset(&DsDedurizuvu, 0, sizeof DsDedurizuvu);
  std::memset(&DayTime, 0, sizeof DayTime);
  std::memset(iec61850LDeviceName, 0, sizeof iec61850LDeviceName);
  std::memset(modbus_apq9100commid, 0, sizeof modbus_apq9100commid);
  std::memset(a101_apq9100commid, 0, sizeof a101_apq9100commid);
  std::ranges::fill(OwedWord, OWED_WORD{});
  std::ranges::fill(BadAnswers, 0);
  MaxSerialPortNum = MaxNetPortNum = MaxPortNum = 0;
  iGet_com_port = iValidPortNum = max_protocol_num = 0;
  RestartFlag = RebootFlag = 0;
  StopSend = 0;
  WriteOperationFlag = FALSE;
  iec61850servercommid = tolvyconfigured = -1;
  Upward = {};
}
