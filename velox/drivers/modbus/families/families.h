// Where Modbus devices differ: one row a family of models, and an empty cell means what most
// devices do.
//
//     {.code = 32, .clock = ModbusSetClock<ModbusFmGr100SendTimeToRtu>},    // gr100
//     {.code = 87, .reply = &ModbusPac3100DataProcess},                     // pac3100
//
// How replies are read is a table too: what reads the replies of each command group.
//
//     const ModbusReplies ModbusPac3100DataProcess{.counters = OwnCounters};
//
// The rows stand in relays.cpp and meters.cpp.
#pragma once

#include <span>
#include <string_view>

#include "driverkit/controls/controls.h"
#include "drivers/modbus/device.h"
#include "drivers/modbus/master/bridge.h"
#include "drivers/modbus/master/controls.h"
#include "drivers/modbus/master/lengths.h"
#include "drivers/modbus/master/requests.h"
#include "drivers/modbus/master/schedule.h"
#include "drivers/modbus/master/setpoints.h"
#include "drivers/modbus/master/values.h"

struct ModbusReader {
  constexpr ModbusReader(ModbusHandler handler = nullptr, const char* what = nullptr)
      : read(handler), standsIn(what) {}

  ModbusHandler read;
  // What the family has in a layout of its own that isn't known: the standard one stands in.
  const char* standsIn;
};

inline constexpr ModbusReader OwnBits{ModbusStandardDiDataProcess, "digital states"};
inline constexpr ModbusReader OwnAnalogs{ModbusAiDataStandardProcess, "analog values"};
inline constexpr ModbusReader OwnStates{ModbusDiDataStandardProcess, "digital states"};
inline constexpr ModbusReader OwnCounters{ModbusPiDataStandardProcess, "counters"};
inline constexpr ModbusReader OwnEvents{ModbussifangSOEDataProcess, "events"};
inline constexpr ModbusReader OwnProtection{ModbusF650PEDataProcess, "protection events"};
inline constexpr ModbusReader NotRead{nullptr};

// What reads a family's replies.
struct ModbusReplies {
  ModbusReader exceptions = ModbusMerlinGerinExceptionProcess;
  // Function codes 1 and 2. Empty: as the other replies of their group.
  ModbusReader bits = ModbusStandardDiDataProcess;
  ModbusReader analogs = ModbusAiDataStandardProcess;   // registers of GROUP_AI
  ModbusReader states = ModbusDiDataStandardProcess;    // of GROUP_DI
  ModbusReader counters = ModbusPiDataStandardProcess;  // of GROUP_PI
  ModbusReader events;                                  // of GROUP_SOE
  ModbusReader protection;                              // of GROUP_PE
  ModbusReader settings = ModbusSettingsReply;          // of GROUP_PF
  ModbusReader records;  // of GROUP_WAVE, GROUP_RECORD and GROUP_RECORD_DATA
  ModbusReader clock;    // of GROUP_CLOCK
  ModbusReader written;  // of GROUP_SETTINGS
  ModbusReader others;   // of any other group; port.pending.group says which
  ModbusReader whole;    // reads every reply itself, exceptions included
  // The only function codes that are read, beside bits: Functions(3, 4). 0: any.
  DWORD functions = 0;
  bool timed = false;  // a reply that takes more than a second to read is named on the console
};

constexpr DWORD Functions(auto... codes) { return (... | (DWORD{1} << codes)); }

extern const ModbusReplies ModbusStandardDataProcess;

struct ModbusFamily {
  int code = 0;
  const ModbusReplies* reply = &ModbusStandardDataProcess;
  ModbusLengthRule length = ModbusStandardLength;
  bool headerLength = false;  // on TCP, a reply is as long as its header says, even above 255
  bool countless = false;     // replies have no byte count
  // Takes the port's bytes while such a device is asked: framings that aren't Modbus.
  void (*receive)(int commid, BYTE* buf, int len) = nullptr;

  ModbusRequest* request = ModbusPlainRequest;
  ModbusRequest* first = ModbusPlainRequest;  // of a group's first request, asked for alone
  ModbusBytesWriter bytes = ModbusAnyBytes;   // a frame whose bytes the caller brings
  ModbusFrame* frame = nullptr;               // the whole frame, where it isn't Modbus
  ModbusPoller* poll = ModbusPoll;
  BYTE eventGroup = GROUP_SOE;  // what the letter e of a send sequence reads
  bool panel = false;           // is written all its requests in every turn, answered or not
  // On every tick while the protection link has room: sends the next row of a disturbance record.
  ModbusHandler record = nullptr;
  // On every tick: ends a transfer whose device went offline, or that gets nowhere.
  ModbusHandler tend = nullptr;
  ModbusHandler unanswered = nullptr;  // port.pending was given up
  // Each PECLSCMD that reaches it takes events away, so none is repeated.
  bool clearsOnce = false;

  // Sets its clock; device -1: with one frame for all. Empty: it has none that can be set.
  ModbusHandler clock = nullptr;
  enum CLOCKFRAMES : BYTE { EACH, ONCE, TO_ALL } clockFrames = EACH;

  ModbusStepWriter* step = ModbusStep;  // a control's step behind the address
  bool stepsInOneFrame = false;         // a control's steps are registers of one write
  ModbusControl* control = nullptr;     // carries out a control in a way of its own
  bool accessCode = false;              // that control's steps follow the relay's access code
  bool (*setPoint)(int commid, MODBUSPORTPARAM& port,
                   const kit::SetPoint& order) = MakeDefaultAoCtrlCommand;

  int bitsPerRegister = 0;  // whatever the device line says
  // Points of every device, whatever its template asks for.
  int fixedAnalogs = 0;
  int fixedStates = 0;
  // Reads a line of the settings in its template.
  void (*settings)(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) = nullptr;
  ModbusHandler prepare = nullptr;  // once the port's configuration is read

  // What the protection host may ask of it. Settings are read with the CPU's request of PFCMD
  // unless readSettings has another way; showSettings hands the reply to the host.
  ModbusOrder* readSettings = nullptr;
  ModbusHandler showSettings = nullptr;
  ModbusOrder* writeSettings = nullptr;  // all that the command carries
  ModbusOrder* writeSetting = nullptr;   // one
  ModbusOrder* readRecord = nullptr;
};

extern const std::span<const ModbusFamily> ModbusRelays, ModbusMeters;

const ModbusFamily& FamilyOf(int code);
// Says in the log, once a family, what is read in a layout that stands in.
void ReportStandIns(const ModbusFamily& family, const char* model);

// The models that a device line may name.
struct DEVTYPE {
  std::string_view m_pDevType;
  int m_iVersion;  // the family's code
};
extern const std::span<const DEVTYPE> gDevType;

// The row of a model, whatever its letter case, or -1.
int ModbusFindDevTypeIdx(std::string_view model);
