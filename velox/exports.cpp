// What the process offers by name to the libraries that it loads. They know nothing of our
// headers, so each function here has a plain C name and hands the call on. Nothing else
// leaves the process.
#include "base/byteorder.h"
#include "base/lock.h"
#include "base/text/text.h"
#include "base/text/textparse.h"
#include "base/time/xtime.h"
#include "device/archive.h"
#include "device/semaphores.h"
#include "device/shmmem.h"
#include "link/tool/transfer/upgrade.h"
#include "point/eventqueue.h"
#include "point/pointimage.h"
#include "point/settings/settingsfiles.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/commands.h"

#pragma GCC visibility push(default)

namespace exported {
extern "C" {

// Ports and process state.
int GetPortProtocolIdx(char* name) { return ::GetPortProtocolIdx(name); }
const char* GetPortProtocolName(int Idx) { return ::GetPortProtocolName(Idx); }
int GetMaxPort() { return ::GetMaxPort(); }
int GetValidPort(int i) { return ::GetValidPort(i); }
int GetValidPortNum() { return ::GetValidPortNum(); }
SIO_PARAM_DEF* GetSioParamPtr(SIO_PARAM_DEF** p) { return ::GetSioParamPtr(p); }
DEDURIZUVU_DEF* GetDsDedurizuvu(DEDURIZUVU_DEF** p) { return ::GetDsDedurizuvu(p); }
pthread_mutex_t* GetVeloxMutexPtr() { return ::GetVeloxMutexPtr(); }
char* GetIniFilePath() { return ::GetIniFilePath(); }
int GetIec61850servercommid() { return ::GetIec61850servercommid(); }
void SetIec61850servercommid(int commid) { ::SetIec61850servercommid(commid); }
char* GetIec61850LDeviceName(int commid) { return ::GetIec61850LDeviceName(commid); }
BOOL GetWriteOperationFlag() { return ::GetWriteOperationFlag(); }
void SetWriteOperationFlag(int flag) { ::SetWriteOperationFlag(flag); }

// Points and their events.
int GetPntMsg(int commid, int point, void* pntmsg, BYTE type, BYTE attr) {
  return ::GetPntMsg(commid, point, pntmsg, type, attr);
}
int SetPntMsg(int commid, int point, void* pntmsg, BYTE type, BYTE attr) {
  return ::SetPntMsg(commid, point, pntmsg, type, attr);
}
int GetSoeDataFromBuff1(int port, int point, SOE_DEF* out) {
  return ::GetSoeDataFromBuff1(port, point, out);
}
int GetAndDelSoeDataFromBuff1(int port, int point, SOE_DEF* out) {
  return ::GetAndDelSoeDataFromBuff1(port, point, out);
}
int UseSoeDataFromBuff1(int port, int point) { return ::UseSoeDataFromBuff1(port, point); }
int HaveSoeDataFromBuff1(BYTE firstflag, int port, int point) {
  return ::HaveSoeDataFromBuff1(firstflag, port, point);
}
int GetSoaDataFromBuff1(int port, int point, SOA_DEF* out) {
  return ::GetSoaDataFromBuff1(port, point, out);
}
int GetAndDelSoaDataFromBuff1(int port, int point, SOA_DEF* out) {
  return ::GetAndDelSoaDataFromBuff1(port, point, out);
}
int UseSoaDataFromBuff1(int port, int point) { return ::UseSoaDataFromBuff1(port, point); }
int HaveSoaDataFromBuff1(BYTE firstflag, int port, int point) {
  return ::HaveSoaDataFromBuff1(firstflag, port, point);
}

// Setting tables.
int findMqttPubSubUaOpcProvPortNo(int commid, int port, int destdevidx) {
  return ::findMqttPubSubUaOpcProvPortNo(commid, port, destdevidx);
}
void WriteFixDataToCsvFile(int commid, int devidx, char* devicename, int point, int fixnum,
                           int fixdatatype, char* fixdataname, BYTE bStatus, float fixdatavalue,
                           char* fixdataunit, int samedevidx, int* fixwritedflag,
                           int* fixchangewritedflag) {
  ::WriteFixDataToCsvFile(commid, devidx, devicename, point, fixnum, fixdatatype, fixdataname,
                          bStatus, fixdatavalue, fixdataunit, samedevidx, fixwritedflag,
                          fixchangewritedflag);
}
void SetSoeData_EX(int commid, const SOE_DEF* event) {
  if (Upward.SetSoeData_EX) Upward.SetSoeData_EX(commid, event);
}

// Commands.
int SendYkYtCommand2(int commid, YKYT_PARAM* pParam) { return ::SendYkYtCommand2(commid, pParam); }
BOOL SendAoCtrlCommand2(int commid, AO_PARAM* pParam) {
  return ::SendAoCtrlCommand2(commid, pParam);
}
BOOL SendWriteOperationCommand(int commid, WRITEOPERATION_PARAM* pParam) {
  return ::SendWriteOperationCommand(commid, pParam);
}
BOOL IsCommClientconnected() { return ::IsCommClientconnected(); }

// Texts, numbers and time.
int ATOI(const char* buf) { return ::ATOI(buf); }
int bstoi(const char* ps, int size) { return ::bstoi(ps, size); }
void StringToUpper(char* buf) { ::StringToUpper(buf); }
void StringToLower(char* buf) { ::StringToLower(buf); }
void SwapByteSequence(char* pData, int ilen) { ::SwapByteSequence(pData, ilen); }
float SequenceHostToRtufloat(float v) { return ::SequenceHostToRtufloat(v); }
BOOL TimeEx(double* ptrDateTime) { return ::TimeEx(ptrDateTime); }
BOOL GetLocalTimeEx(DAY_TIME* ptrDateTime) { return ::GetLocalTimeEx(ptrDateTime); }
char* cur_tm_string(char* tstr) { return ::cur_tm_string(tstr); }

// Shared memory, semaphores and the configuration archive.
void sem_install() { ::sem_install(); }
void init_sem_update() { ::init_sem_update(); }
SHARE_MEMINFO_DEF* get_share_meminfo_def_addr() { return ::get_share_meminfo_def_addr(); }
void shmInitEx(const char* szLockFile, char cSide, int iPortNum) {
  ::shmInitEx(szLockFile, cSide, iPortNum);
}
HDSFILE DSOpenFile(const char* szFileName) { return ::DSOpenFile(szFileName); }
char* DSfgets(char* szBuf, int iMaxSize, HDSFILE hFile) {
  return ::DSfgets(szBuf, iMaxSize, hFile);
}
int DSfread(void* pDest, int iSize, int iCount, HDSFILE hFile) {
  return ::DSfread(pDest, iSize, iCount, hFile);
}
BOOL DSCloseFile(HDSFILE hFile) { return ::DSCloseFile(hFile); }

}  // extern "C"
}  // namespace exported

#pragma GCC visibility pop
