// config.ini becomes port records, point tables and driver settings. It is read once, on
// the main thread, before any port is opened and any worker thread runs.
//
// Each line of config.ini is one section: a marker word, then items between commas, then
// the item "end". The section readers below cut the text they are given, continue at item
// *infcnt, and set *infcnt and *fieldflag to 0 when they meet "end".
#pragma once

#include "base/types.h"
#include "records/ports.h"

// The *fieldflag of a section reader.
enum CONFIG_SECTION {
  SECTION_NONE = 0,
  SECTION_FRONT_END = 1,
  SECTION_SERIAL_PORT = 2,
  SECTION_NETWORK_PORT = 3,
  SECTION_POINTS = 4,
  SECTION_PROTOCOL = 5,
  SECTION_POINT_NAMES = 7,
  SECTION_DEVICES = 8,
};

inline constexpr int kPointKinds = 15;  // of a port's point-table line
inline constexpr int kMostNetPorts = 128;

// The whole configuration phase; at most `netport` network ports.
void ReadPortConfigInfoInVelox(int netport);
// config.ini alone. A configuration of another version ends the process with code 1.
void ReadCommonConfigInfo();

// A file without a front-end line is of an older version, whose lines have fewer items.
bool IsOlderLayout();

// The front end's defaults, and an empty list of valid ports.
void FendHostConfigInit();
void ReadFendHostConfigFile(char* ptrSour, int* infcnt, int* fieldflag);

// A port's defaults. A port that an earlier line has set up is taken down first.
BOOL PortCommonConfigInit(int commid, int fieldflag);
void ReadPortParamConfig(char* ptrSour, int commid, int* infcnt, int* fieldflag);
void ReadRtuConfig(int commid, char* ptrSour, int* infcnt, int* fieldflag);
// After the file, when the number of ports stands: a port whose partner lies outside the
// ports works alone.
void SeparateLostPartners();
void GetCommMode(char* str, SIO_PARAM_SERIAL_DEF* pCommParam);

// Allocates the point tables that the port's counts ask for, as a collecting (0) or a
// forwarding port (1), and marks their kinds in pntflag. The first kind marked, or -1.
int PortMemoryMalloc(int commid, int type, int* pntflag);
// Frees what PortMemoryMalloc and ReadRtuConfig allocated: point tables with their event
// rings, event queues, expressions, devices. The port's protocol and serial blocks stay;
// they come from calloc, so their owner ends them with free.
void FreePortTables(int commid);

void ReadPortMeasureConfig(char* ptrSour, int commid, int* infcnt, int* fieldflag, int* pntno,
                           int* typeflag, int* node, int* expno);
void ReadPortMeasureName(char* ptrSour, int commid, int* infcnt, int* fieldflag, int* pntno,
                         int* typeflag, int* node, int* expno);
