// Where Modbus devices differ: one row a family of models, and an empty cell means what most
// devices do.
//
//     {.code = 32, .clock = ModbusFmGr100SendTimeToRtu},                    // gr100
//     {.code = 87, .reply = &ModbusPac3100DataProcess},                     // pac3100
//
// How replies are read is a table too: the processor of each command group.
//
//     const ModbusReplies ModbusPac3100DataProcess{.counters = Pac3100Energy};
#pragma once

#include <span>
#include <string_view>

#include "driverkit/controls.h"
#include "modbus/device.h"
#include "modbus/lengths.h"
#include "modbus/requests.h"
#include "modbus/schedule.h"
#include "modbus/setpoints.h"
#include "modbus/values.h"

// Processors of a family's replies. Exceptions never reach them.
struct ModbusReplies {
  ModbusHandler bits = ModbusStandardDiDataProcess;      // function codes 1 and 2
  ModbusHandler analogs = ModbusAiDataStandardProcess;   // registers of GROUP_AI
  ModbusHandler states = ModbusDiDataStandardProcess;    // of GROUP_DI
  ModbusHandler counters = ModbusPiDataStandardProcess;  // of GROUP_PI
  ModbusHandler events = ModbussifangSOEDataProcess;     // of GROUP_SOE
  ModbusHandler protection = ModbusF650PEDataProcess;    // of GROUP_PE
  ModbusHandler others = nullptr;  // of any other group; port.pending.group says which
  ModbusHandler whole = nullptr;   // reads every reply itself, exceptions included
};

extern const ModbusReplies ModbusStandardDataProcess;

struct ModbusFamily {
  int code = 0;
  const ModbusReplies* reply = &ModbusStandardDataProcess;
  ModbusLengthRule length = ModbusStandardLength;
  bool headerLength = false;  // on TCP, a reply is as long as its header says, even above 255
  // Takes the port's bytes while such a device is asked: framings that aren't Modbus.
  void (*receive)(int commid, BYTE* buf, int len) = nullptr;

  ModbusRequestWriter request = ModbusPlainRequest;
  ModbusRequestWriter first = ModbusPlainRequest;  // of a group's first request, asked for alone
  ModbusBytesWriter bytes = ModbusAnyBytes;        // a frame whose bytes the caller brings
  // Queues the request that the device's turn has come to. `contact`: it hasn't answered yet.
  void (*poll)(int commid, MODBUSPORTPARAM& port, int device, BYTE group, BYTE index,
               bool contact) = ModbusPoll;
  BYTE eventGroup = GROUP_SOE;     // what the letter e of a send sequence reads
  bool panel = false;              // is written all its requests in every turn, answered or not
  ModbusHandler record = nullptr;  // moves the transfer of a disturbance record on by a step

  // Sets its clock; device -1: with one frame for all. Empty: it has none that can be set.
  ModbusHandler clock = nullptr;
  enum CLOCKFRAMES : BYTE { EACH, ONCE, TO_ALL } clockFrames = EACH;

  void (*control)(int commid, BYTE* buf, int len) = nullptr;  // by the family's own rules
  bool stepsInOneFrame = false;  // a control's steps are registers of one write
  bool shortCodes = false;       // a control's code is one byte
  void (*setPoint)(int commid, MODBUSPORTPARAM& port,
                   const kit::SetPoint& order) = MakeDefaultAoCtrlCommand;

  int bitsPerRegister = 0;  // whatever the device line says
  // Reads a line of the settings in its template.
  void (*settings)(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) = nullptr;
};

const ModbusFamily& FamilyOf(int code);

// The models that a device line may name.
struct DEVTYPE {
  std::string_view m_pDevType;
  int m_iVersion;  // the family's code
};
extern const std::span<const DEVTYPE> gDevType;

// The row of a model, whatever its letter case, or -1.
int ModbusFindDevTypeIdx(std::string_view model);
