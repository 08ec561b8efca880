// What a NET103 or SIPROTECT4NET103 port knows, and what its files ask of each other.
//
//     link.cpp      bytes to ASDUs, and the packet head      schedule.cpp  what is sent when
//     generic.cpp   where generic data go                    points.cpp    values and events
//     requests.cpp  the protection host's commands           writes.cpp    its settings, going down
//     settings.cpp  settings coming up                       controls.cpp  remote controls
//     records.h     disturbance records
//
// The version of a NET103 port says which relays it has:
//
//     0  bare ASDUs; a relay is polled once it has said who it is; measurands have no sign
//     1  as 0, with the standard's measurands
//     2  as 1, polled at once and interrogated with the global function type
//     3  a packet head before every ASDU; groups as configured; disturbance records
//     4  as 1, and a start frame over UDP calls the relays
//     5  as 1, with up to 255 data sets a reply and measurands of sign and magnitude
//
// SIPROTECT4NET103 is version 3 with one relay. It finds every point through a table of entries,
// closes a silent link, reads the settings by itself, and keeps records and settings as files.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "base/time/xtime.h"
#include "driverkit/controls/underway.h"
#include "driverkit/devices/rollcall.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/share.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/protection/controlorders.h"
#include "drivers/protection/hostqueue.h"
#include "drivers/protection/net103/records.h"
#include "drivers/protection/outage.h"
#include "drivers/protection/refused.h"
#include "drivers/protection/settingswrite.h"
#include "records/points.h"
#include "stacks/iec103/generic.h"

namespace net103 {

using iec103::Asdu;
using iec103::Octets;

inline constexpr int kMostDevices = 128;
inline constexpr int kBoards = 8;
inline constexpr std::size_t kHeadBytes = 28;  // of a packet head
inline constexpr std::size_t kLongestFrame = kHeadBytes + 6000;
inline constexpr std::size_t kDestinationAt = 14;
inline constexpr int kNoLink = -2;  // no protection host's port; -1 would be all of them

// What a group of generic data holds.
enum GROUP_TYPE : BYTE {
  GROUP_SYSTEM = 0,
  GROUP_SYSTEM_2 = 1,
  GROUP_SETTINGS = 2,
  GROUP_SETTINGS_2 = 3,
  GROUP_FAULTS = 4,
  GROUP_ALARMS = 5,
  GROUP_PROTECT_AI = 6,
  GROUP_AI = 7,
  GROUP_DI = 8,
  GROUP_PI = 10,
  GROUP_SWITCHES = 11,
  GROUP_TAPS = 12,
  GROUP_PROTECT_DI = 14,  // and the straps that controls switch
  GROUP_FOR_HOST = 17,
  GROUP_CHANNEL_NAMES = 25,
  GROUP_SOFT_STRAPS = 36,
  GROUP_WIRELESS = 38,
  GROUP_UNKNOWN = 255,
};

struct NET103GROUPDEF {
  BYTE bGroupNo = 0;
  BYTE bTypeGroup = GROUP_SYSTEM;
};

// The poll commands, by their place in CmdTime. NET103 has the first five.
enum POLL {
  POLL_AI,
  POLL_DI,
  POLL_PI,
  POLL_ALL,
  POLL_LINK,
  POLL_STRAPS,
  POLL_WIRELESS,
  POLL_FAULTS
};

struct NET103CMDDEF {
  double CmdTimerCnt = 0;    // when it ran last
  double CmdTimerConst = 0;  // seconds; below 1 it is off
  int iDeviceIdx = 0;        // whose turn it is
  std::array<int, kMostDevices> iGroupNo{};

  bool on() const { return CmdTimerConst >= 1; }
  bool due(double now) const { return on() && kit::Passed(now, CmdTimerCnt, CmdTimerConst); }
};

// A bit for each poll command that a relay gets out of its turn: behind an outage, what it told
// before may have changed unheard.
inline constexpr unsigned kEveryPoll = 0xFF & ~(1U << POLL_LINK);

// Points in a row, and the entry of its group that each of them shows.
struct ENTRYMAP {
  kit::Share points;
  std::vector<BYTE> entries;

  int pointOf(BYTE entry, int behind = 0) const;  // -1: none
};

// Controls in a row, which are the entries of their group from 1 on.
struct NET103YKDEF {
  kit::Share switches;
  kit::Share taps;
  kit::Share straps;
};

struct NET103PROTECTGROUPDEF {
  std::array<int, kBoards> iFixGroupNo{};  // below 0: no such board
  std::array<int, kBoards> iFixNum{};
  std::array<bool, kBoards> bFixInit{};  // it has been read, so it may be written
  // How the relay has told each setting's value, from setting 1 on.
  struct TYPE {
    BYTE type = iec103::kNoData;
    BYTE size = 0;
  };
  std::array<std::vector<TYPE>, kBoards> types;
  int iPAiGroupNo = 0;
  int iPDiGroupNo = 0;
  int iCurFixPntNo = 1;  // the next setting of the pass under way

  int boardOf(BYTE group) const;  // from 0; -1: none
};

struct DEVICEDEF;

// The protection host's command about settings. It keeps the relays' port busy until it is over.
struct HOSTCOMMAND {
  int link = kNoLink;   // its port
  int hears = kNoLink;  // as long as it wants to know
  bool waits = false;   // for the end
  PROTECTCONTENTHEAD head{};
};

// Its reading of a board, from the leaving of the first request. Until then what the relay says
// about settings is an answer to somebody else.
struct HOSTREADING {
  BYTE number = 0;  // requests of earlier readings may still be under way
  const DEVICEDEF* device = nullptr;
  BYTE group = 0;
  BYTE kod = 0;        // the pass that is awaited
  bool asked = false;  // and its request is on the line
};

struct DEVICEDEF {
  int index = 0;
  WORD bStartProtectAddr = 0;
  std::string szName;
  std::string m_szType;  // its model
  std::vector<NET103GROUPDEF> GroupDef;
  NET103PROTECTGROUPDEF sProtectGroup;
  NET103YKDEF sYkGroup;
  ENTRYMAP iFaultInf, iAlarmInf, iDiInf;
  ENTRYMAP iAiInf, iPdiInf, iPiInf, iYkInf, iWldiInf;  // SIPROTECT4NET103
  // NET103: points that are their groups' entries from 1 on, and its counters, which go by their
  // order. They end where another relay's begin.
  kit::Share measurands, protectionAnalogs, protectionBinaries, counters;
  std::vector<BYTE> counterEntries;  // of `counters`, one by one
  bool tellsBeyond = false;          // it has more, and the log says so
  // What the host's functions 9 and 11 read. No item sets them.
  BYTE PAigroupno = 0;
  BYTE PDigroupno = 0;
  RECORDERDEF recorder;

  bool bResetOk = false;  // online
  kit::DeviceWatch watch;
  int missed = 0;  // exchanges in a row
  protection::Outage outage;
  unsigned extraPolls = kEveryPoll;
  bool brought = false;  // its last interrogation has: some state
  protection::NoStates states;
  BYTE bSCN = 0;
  int iNextCounter = 0;      // where a reply goes on that the one before has announced
  bool readFixStep = false;  // a single setting is being read
  protection::SettingsWrite write;
  int fixwritedflag = 0;
  int fixchangewritedflag = 0;

  BYTE address() const { return static_cast<BYTE>(bStartProtectAddr); }  // as an ASDU has it
};

// What the sender must know of a command. Any word of the relay ends the wait for an answer to a
// plain one. The others want their own: somebody has to hear how they end.
struct TAG {
  enum Purpose : BYTE { kPlain, kControl, kSettings, kReading } purpose = kPlain;
  BYTE mark = 0;  // of the control, or the number of the host's reading
};

struct NET103PORTPARAM {
  NET103PORTPARAM(int port, bool oneRelay)
      : commid(port), si(oneRelay), m_au8RecvBuf(kLongestFrame) {
    records.transfer = NewTransfer(si);
  }

  const int commid;
  const bool si;  // SIPROTECT4NET103
  short ProtocolVersion = 0;
  WORD wSourceFactoryId = 0;
  WORD wDestinationFactoryId = 0;
  WORD wSourceAddr = 0;
  WORD wDeviceType = 0;
  WORD wFirstRouterAddr = 0;
  WORD wLastRouterAddr = 0;
  bool bSoeStatusEqualChangeDi = false;  // nothing depends on it
  bool CpuSingleDisp = false;            // no item sets it
  int iProAddrOffset = 0;
  kit::StatusPoints status;
  iec103::Dialect dialect;
  std::vector<DEVICEDEF> sDeviceCfg;

  kit::RollCall roll;
  kit::Collector m_au8RecvBuf;
  double frameSince = 0;
  kit::Connection connection;
  WORD wDataNo = 0;
  WORD wAskedAddr = 0;     // whom the command on the line is for
  double donlinetime = 0;  // the last frame; 0: none since the link was closed

  bool Initdata = false;
  std::array<NET103CMDDEF, 8> CmdTime;
  int CurCmdIdx = 0;
  int CurDeviceIdx = 0;         // the next to be reset, should it need that
  bool bInterrogating = false;  // the last poll command was the general interrogation
  double fSendUDPInitTime = 0;
  double fSendTime = 0;

  kit::ControlsUnderWay underWay{TAG::kControl};
  kit::CommandsFirst commands;
  protection::ControlOrders orders;
  TAG asked;                 // the command that left last
  Octets askedAsdu;          // it, when it writes settings
  BYTE askedGroup = 0;       // its group, when it reads one
  bool askedForAll = false;  // it is an interrogation, and under way

  protection::HostQueue toHost;
  int m_iVeloxCommid = 0;  // the protection host's port that gets the settings
  HOSTCOMMAND host;
  HOSTREADING hostReading;
  void nextReading() { hostReading = {.number = static_cast<BYTE>(hostReading.number + 1)}; }
  float FixReadTimer = 0;
  double FixReadTimerCnt = 0;
  int curFixGroupIdx = 0;
  bool readFixGroupStarting = false;
  double dFixStepTime = 0;  // when a reading of settings last moved on

  RECORDSDEF records;

  bool headed() const { return ProtocolVersion == 3; }
  bool resetsFirst() const { return ProtocolVersion != 2 && ProtocolVersion != 3; }
  int bDeviceNum() const { return static_cast<int>(sDeviceCfg.size()); }
  DEVICEDEF* device(DWORD address);
};

// Null for a port without a block. The second also for one that forwards, and it forgets what
// was meant for a connection that has ended.
NET103PORTPARAM* PortOf(int commid);
NET103PORTPARAM* MasterPortOf(int commid);
void InitNet103CommandBuffer(NET103PORTPARAM& port);

// --- link.cpp

// The packet head of the next command, which takes a data number. Empty without heads.
Octets PacketHead(NET103PORTPARAM& port, WORD destination);
bool Queue(NET103PORTPARAM& port, kit::Buffer buffer, const Octets& head, const Octets& asdu,
           TAG tag = {});
inline bool QueueFor(NET103PORTPARAM& port, kit::Buffer buffer, const DEVICEDEF& device,
                     const Octets& asdu, TAG tag = {}) {
  return Queue(port, buffer, PacketHead(port, device.bStartProtectAddr), asdu, tag);
}
// A read that follows from a reply: of a whole group, or of one entry.
void QueueNextRead(NET103PORTPARAM& port, const DEVICEDEF& device, BYTE address, BYTE group,
                   BYTE entry, BYTE kod, TAG tag = {});
void PrintStranger(const NET103PORTPARAM& port, BYTE address);

// --- schedule.cpp

bool QueueClock(NET103PORTPARAM& port, WORD address);
// The command on the line is over. An interrogation that has brought nothing leaves again.
void EndInterrogation(NET103PORTPARAM& port, DEVICEDEF& device);

// --- generic.cpp

// A reply with generic data, and who has sent it.
struct Reply {
  NET103PORTPARAM& port;
  DEVICEDEF& device;
  Asdu asdu;
  DAY_TIME now;

  iec103::SetWalk walk() const { return {asdu, port.dialect}; }
  bool continues() const { return (asdu.ngd() & ~port.dialect.setsMask & 0x80) != 0; }
  bool spontaneous() const { return asdu.cot() == iec103::kSpontaneous; }
  std::vector<iec103::Value> values(const iec103::DataSet& set) const {
    return iec103::Values(
        set, port.dialect, now,
        spontaneous() ? std::optional(device.watch.lastSilence(TimeEx2())) : std::nullopt);
  }
  // Prints, in the name of `who`, when the walk has ended at a set that is cut.
  bool cut(const char* who, const iec103::SetWalk& walk, const iec103::DataSet& last) const;
};

void ProcessGeneralData(NET103PORTPARAM& port, DEVICEDEF& device, const Asdu& asdu);
void ProcessItem(const Reply& reply, const iec103::DataSet& set);  // by its own group
BYTE FindGroupType(const DEVICEDEF& device, BYTE bGroup);
BYTE FindGroupNo(const DEVICEDEF& device, BYTE bGroupType);  // 255: none
Octets GroupSwitch(BYTE address, BYTE rii, BYTE settingGroup);

// --- points.cpp

void WriteItem(const Reply& reply, const iec103::DataSet& set, BYTE type);
// Replies whose first set decides for all of them.
void Net103PiDataProcess(const Reply& reply);
void SiNet103PiDataProcess(const Reply& reply);
void SiNet103AiDataProcess(const Reply& reply);
void SiNet103MappedDiProcess(const Reply& reply, const ENTRYMAP& map);
void Net103PDiDataProcess(const Reply& reply);

// --- controls.cpp

// A relay's answer to a write. False when it may be about something else than a control.
bool Net103YkYtAck(const Reply& reply);
// False, after its failure was reported, for a control that is not to leave (again).
bool ControlMayLeave(NET103PORTPARAM& port, kit::Command& command, double now);
void FailControl(NET103PORTPARAM& port, BYTE mark);
void FailControls(NET103PORTPARAM& port);

}  // namespace net103
