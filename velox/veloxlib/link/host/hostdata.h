// What the front end tells its hosts, and what it does when they ask for something.
//
// hostdata.cpp       changes and events, gathered into one message a port
// hostdataimage.cpp  what is repeated: all points, port status, time, nameplate
// hostdatacmd.cpp    controls, set points, digital outputs, interlock requests
//
// Points are numbered from 0 in the tables of the port's master port. Callers outside the
// main thread hold velox_mutex.
#pragma once

#include "link/host/tcphostmsg.h"
#include "records/events.h"

// What changes gathers here, for one port at a time, and leaves twice a second.
enum HOST_BATCH {
  BATCH_AI = 0,
  BATCH_DI = 1,
  BATCH_SOE = 2,
  BATCH_PI = 5,  // 3 and 4 stay empty
  BATCH_INTERLOCK = 6,
  BATCH_SOA = 7,
  BATCH_SOE_DATED = 8,
  BATCHES
};

// Changes and events of a collecting port. `record` is the point's own AI_DEF, DI_DEF or
// PI_DEF, by `kind`.
void WriteChangeData(int commid, int point, const void* record, BYTE kind);
void SetSoeData(int commid, const SOE_DEF* event);
void SetSoeData_EX(int commid, const SOE_DEF* event);  // with month and year
void SetSoaData_EX(int commid, const SOA_DEF* event);
void SetSoaData(int commid, const BYTE* entry16);
// How a control ended: number (2 bytes, little-endian), 1 done or 0 failed.
void SetYkYtAckData(int hostport, const BYTE* ack3);
void SendWuFangDataToHost(int hostport, const BYTE* data8);
// What has gathered. Without the right to send, values are dropped and events wait.
void SendRtuChangeDataToHost();
HOSTMSG* GetRtuChangeMsgPtr();  // the messages in which it gathers, by HOST_BATCH

void MakeNetNameplateMsgToHost(HOSTMSG* msg);
void SendNetNameplateMsgToHost(int insertflag);
void SendNetActiveMsgToHost();
void SendSystemTimeToHost();
// One step of the transfer of all points. *state becomes 0 at its end.
void SendPortAllDataToHost(BYTE* state);

// A message of a host.
void HostDataProce(const HOSTMSG& msg);
