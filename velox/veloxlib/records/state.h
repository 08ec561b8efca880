// The state that the whole process shares: the port records, the driver table,
// the front end's record, and a few flags. Touched on the main thread or under
// velox_mutex.
#pragma once

#include <vector>

#include "base/types.h"
#include "records/drivertable.h"
#include "records/frontend.h"
#include "records/ports.h"

extern SIO_PARAM_DEF SioParam[kMaxPorts];  // serial ports first
extern WORD MaxSerialPortNum;
extern WORD MaxNetPortNum;
extern WORD MaxPortNum;
extern int iGet_com_port;
extern int ValidPort[kMaxPorts];  // the configured ports, in configuration order
extern int iValidPortNum;
extern int max_protocol_num;
extern const FUNCTION_CALL* FunCallPtr;
extern DEDURIZUVU_DEF DsDedurizuvu;
extern DAY_TIME DayTime;  // UTC, refreshed every 10 ms

extern char DeviceName[256];
extern char Version[256];
extern char VersionDate[256];
extern char Manufacturer[256];

extern BYTE RestartFlag;
extern BYTE RebootFlag;
extern WORD StopSend;            // while not 0, no frame is queued on any port
extern BOOL WriteOperationFlag;  // a write operation is in progress

extern int iec61850servercommid;
extern int tolvyconfigured;
extern int modbus_apq9100commid[kMaxPorts];
extern int a101_apq9100commid[kMaxPorts];

// Whether a number is a port's. Wide enough for what was worked out from a file's items.
inline bool IsPort(std::int64_t commid) { return commid >= 0 && commid < MaxPortNum; }

// Accessors for drivers and loaded libraries.
int GetMaxPort();
int GetValidPort(int i);
int GetValidPortNum();
SIO_PARAM_DEF* GetSioParamPtr(SIO_PARAM_DEF** p);
DEDURIZUVU_DEF* GetDsDedurizuvu(DEDURIZUVU_DEF** p);
BOOL IsVeloxPtr(int commid);    // the port exists and has its protocol block
BOOL IsExtInfoPtr(int commid);  // the port exists and has its driver block
BOOL IsSerialPtr(int commid);   // the port exists and has its serial block
int GetPortProtocolIdx(const char* name);
const char* GetPortProtocolName(int Idx);
int GetTolvyConfiguredPortNo();
int GetIec61850servercommid();
void SetIec61850servercommid(int commid);
char* GetIec61850LDeviceName(int commid);
void SetIec61850LDeviceName(int commid, const char* ldname);
BOOL GetWriteOperationFlag();
void SetWriteOperationFlag(int flag);
char* GetIniFilePath();
void SetIniFilePath(const char* path);
void SetDispFlag(int flag);
void SetCurPort(int port);
int GetCurPortEx();
BYTE GetSerialIsMaskSpace(int commid);

// Since when a line, or a pair by its master port, owes a word. Kept by port/silence.h.
struct OWED_WORD {
  double since = 0;     // 0: it owes none
  double lastWord = 0;  // the one before: another one settles it
  bool closed = false;  // nobody has asked, but nobody can
};
extern OWED_WORD OwedWord[kMaxPorts];

// The last requests over each line, a bit each, the newest lowest: set when a bad frame came for an
// answer. Kept by port/silence.h.
extern std::uint64_t BadAnswers[kMaxPorts];

// The send right of a redundant pair of front ends.
int GetFendTxdFlag();
bool TwinSends();                   // neither unit does at the start
BOOL IsSendDatatoPort(int commid);  // -1: this unit as a whole
bool IsPassiveUnit();               // a redundant pair, and the other unit holds the right

// The number by which the hosts know the port's points. They know a pair by its master port,
// whichever of its two lines is in use.
int HostNumberOf(int commid);

// The driver row of a port; row 0 ("none") for a port without one.
const FUNCTION_CALL& DriverOf(int commid);
// Calls a handler of the driver table once for each driver that some port uses.
void ForEachDriverInUse(void (*FUNCTION_CALL::*handler)());

// Puts every global of this header back to its start value; the bench uses it.
void ResetSharedState();
