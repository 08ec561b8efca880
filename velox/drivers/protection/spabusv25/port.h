// What a SPA-bus port knows of its relays, and what the driver's files ask of each other.
//
//     >5R1I10/12:CS cr             relay 5: read channel 1, kind I, numbers 10 to 12
//     lf <5D:1.5/2/3.25:CS cr lf   its data; A: is an acknowledgement, N:6: a refusal
//
// A reply doesn't say what it answers: the request on the line does.
#pragma once

#include <array>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "driverkit/controls/chosen.h"
#include "driverkit/devices/exchange.h"
#include "driverkit/devices/schedule.h"
#include "drivers/protection/errand.h"
#include "drivers/protection/relayport.h"

namespace spabus {

using protection::Errand;

inline constexpr int kEveryRelay = 900;

// An errand's kind. Its item is the address entry of a read, or the channel of settings.
enum Kind {
  kAnalogs = 0,
  kStates = 1,
  kCounters = 2,
  kTime = 3,
  kEvents = 4,
  kSettings = 5,
  kClear = 6,
  kControl = 7,
  kChange = 8,
};

// Numbers in a row of one kind and channel.
struct Range {
  char kind = 0;
  int channel = -1;  // -1: not in use
  int first = -1;
  int count = 0;
};

// An entry of the command list.
struct SPABUSV25CODE {
  Kind kind = kAnalogs;
  std::array<Range, 20> ranges;
  int bCurAddrIdx = 0;
};

// What a point is called in its relay. Events have the kind E.
struct DBINFO {
  char kind = 0;
  int channel = 0;
  int number = 0;
};
struct DBORIENTATION {
  int m_iStartPntNo = 0;
  std::vector<DBINFO> m_psDataInfo;

  int size() const { return static_cast<int>(m_psDataInfo.size()); }
};

struct SPAYKPARAM {
  enum { kSelectOpen, kSelectClose, kCancel, kOpen, kClose };
  char bDataType = 0;
  int bChannelNo = 0;
  std::array<int, 5> wDataNo{};
};

// A write that opens the settings for a change, or has them kept.
struct ChangeStep {
  Range where;
  char value = 0;
};

// What a template says.
struct Model {
  bool missing = false;  // its template can't be read
  DBORIENTATION sAiDBOrientation, sDiDBOrientation, sPiDBOrientation;
  int firstControl = 0;
  std::vector<SPAYKPARAM> controls;
  std::vector<SPABUSV25CODE> sCommandConfig;
  std::vector<Range> sFixDef;
  std::vector<ChangeStep> steps;  // the first comes before the values
};

struct SPABUSV25DEVDEF : Model {
  int index = 0;
  int iDevAddr = 0;
  int iProvAddr = 0;
  std::string cDevType;
  kit::DeviceWatch watch;
  int iSendQuenceIdx = 0;
  DWORD uFuncCode = 0;  // of the host's last request

  SPABUSV25CODE* command(Kind kind);  // the first of that kind
};
using Device = SPABUSV25DEVDEF;

// The protection host's request that waits for a relay.
struct VELOXPROVPARAM {
  int m_iVeloxCommid = -1;
  int m_iDevIdx = -1;
  double m_sVeloxCmdStartTime = 0;
};

struct SPABUSV25PORTDEF {
  int commid = 0;
  SIO_PARAM_VELOX_DEF* m_psVelox = nullptr;
  std::vector<Device> psDevices;
  kit::SendSequence achSendQuence;
  kit::PollCycle cycle;
  std::string held;  // the frame that has begun, or noise
  char before = 0;   // the last character, unless it ended a good frame
  Errand asked;
  std::string made;  // the last frame that was made as it left: a clock's, or a choice
  kit::ControlsUnderWay controls{protection::kErrand};
  std::map<int, kit::Chosen> chosen;  // by the relays' addresses
  std::map<int, double> missed;       // when a write was given up, which that one may still answer
  bool ahead = false;                 // what left last did so ahead of its control
  bool agrees = false;                // "A" has come since the last request left
  kit::Exchange exchange;
  VELOXPROVPARAM m_sVeloxCmdParam;
  int changes = 0;       // settings writes so far; each one's frames have its number as their item
  int changeBegun = -1;  // the last one that reached the line
  int changer = -1;      // the link whose host has given it, while its frames wait
};
using Port = SPABUSV25PORTDEF;

// frames.cpp
std::string SpaBusV25CheckSum(std::string_view text);
std::string Address(const Range& range);  // "1I10/12"
// `body` is what stands between the address and the last colon.
std::string Framed(int address, const std::string& body);
// False: nothing was queued.
bool Send(const Port& port, int address, const std::string& body, const Errand& errand,
          kit::Buffer buffer, WORD pause = 0);

// polling.cpp
bool MakeSpaBusV25Command(Port& port, const Device& device, Kind kind, int item,
                          kit::Buffer buffer);

// replies.cpp. What a reply shows of its request: its letter, and of data how many values there
// are. Events count as so many, which no reading asks for.
inline constexpr int kEventValues = 0;
inline kit::Shown Data(int values) { return {'D', values}; }
void SpaBusV25PortDataProcess(Port& port, std::string_view frame);
std::vector<std::string_view> Split(std::string_view values);

// commands.cpp
// The frame that has to leave ahead of a control, if any. Ahead of an execution it is its choice,
// unless the relay has just taken that, or needs none. But while an "A" to an earlier write may
// come, no "A" proves a choice. So first the relay is asked for its events, and `errand` becomes
// that: it answers in turn.
std::string FrameAhead(Port& port, Errand& errand, double now);
void SpaBusFixDataProcess(Port& port, Device& device, int channel, std::string_view values);
void SettingsUnread(Port& port);  // the host that waits for them hears that it is over

}  // namespace spabus
