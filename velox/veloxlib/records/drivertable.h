// How the framework reaches a protocol driver: one row of a constant table.
#pragma once

#include "base/types.h"
#include "records/commands.h"

// Who connects a port. For a driver that keeps its own connections the framework opens nothing.
enum PORT_CONNECTIONS : BYTE {
  CONNECTIONS_FRAMEWORK,
  CONNECTIONS_OWN,              // open when the driver says so, by SetPortOpen
  CONNECTIONS_OWN_ALWAYS_OPEN,  // open from the start
};

struct FUNCTION_CALL {
  const char* ProtocolName;
  const char* Account;
  const char* CfgVersion;
  const char* const* ProtocolInfo;  // help lines, ended by an empty text; null when none
  void (*ReadProtocolConfig)(int commid, char* configbuf, int len);
  void (*ReadConfig)(int commid);
  void (*RecvData)(int commid, unsigned char* buf, int len);
  void (*Timer)(int commid);
  void (*YkYtProcess)(int commid, unsigned char* buf, int len);
  void (*SendSystemTime)(int commid);
  void (*ProtocolExit)(int commid);
  void (*VeloxCmdProcess)(int commid, RTUMSG* rtumsg, BOOL bUpData);
  void (*MakeWuFangCommand)(int commid, unsigned char* buf, int len);
  void (*AoCtrlProcess)(int commid, unsigned char* buf, int len);
  void (*DoCtrlProcess)(int commid, unsigned char* buf, int len);
  void (*WriteOperationProcess)(int commid, int writeoperation, int datavalue, int operationresult);
  void (*ReadGlobalConfig)();
  void (*ProcessGlobalConfig)();
  void (*ReleaseGlobalConfig)();
  void (*SendReportControlBlock)(int commid);

  BYTE ControlBase = 1;  // the number by which the driver counts its first control
  PORT_CONNECTIONS Connections = CONNECTIONS_FRAMEWORK;
};

inline constexpr int kDriverRows = 62;  // the last one is empty and ends the table
