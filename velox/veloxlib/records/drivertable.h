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

// What else the framework uses a driver's ports for.
enum PORT_ROLE : BYTE {
  ROLE_NONE,
  ROLE_PROTECTION_HOST,  // gets every relay's messages
  ROLE_FILES_CLOUD,      // gets the relays' settings and records, as files
  ROLE_IEC61850_SERVER,  // answers its clients from its queue, which is kept while it is closed
  ROLE_IEC61850_PASS_THROUGH,  // the server asks whether one is connected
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
  PORT_ROLE Role = ROLE_NONE;

  // When a line is silent (port/silence.h).
  BYTE SilentSeconds = 120;  // 0: never
  bool Listens = false;      // its devices report by themselves, and needn't be asked

  bool UnsignedRaw = false;     // raw values have no sign, whatever their points say
  bool DatedEvents = false;     // the hosts get its events with month and year
  bool TakesAnySender = false;  // datagrams of strangers too
  bool OnBoardBus = false;      // its serial line is the bus of the gateway's own boards
  WORD CallsFrom = 0;           // its TCP clients' own port, when the peer accepts no other
  int* PortsByPlace = nullptr;  // kMaxPorts: its ports, at their places in ValidPort
};
