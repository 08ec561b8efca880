// The block of a TN103 port, and what the driver's files ask of each other.
//
//   config    the port's line and the point maps       model     device templates
//   receive   frames, and which ASDU goes where        polling   what is sent next
//   data      generic data into points                 events    protection data for the host
//   controls  remote controls and their log            requests  the host's commands
//   settings  reading and writing them                 records   disturbance records
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/dailyfiles.h"
#include "base/paths.h"
#include "driverkit/controls/underway.h"
#include "driverkit/devices/rollcall.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/jobs/worker.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/sender.h"
#include "driverkit/messages/protectmsg.h"
#include "driverkit/points/share.h"
#include "drivers/protection/controlorders.h"
#include "drivers/protection/hostqueue.h"
#include "drivers/protection/outage.h"
#include "drivers/protection/refused.h"
#include "drivers/protection/settingswrite.h"
#include "drivers/protection/tn103/model.h"
#include "records/points.h"
#include "stacks/iec103/disturbance.h"
#include "stacks/iec103/generic.h"

namespace tn103 {

using iec103::Asdu;
using iec103::DataSet;
using iec103::Octets;
using iec103::Value;

inline constexpr std::size_t kFrameHead = 8;
inline constexpr BYTE kSettingGroupEntry = 2;  // of the system group
inline constexpr BYTE kResetEntry = 6;

inline constexpr iec103::Dialect kDialect{.setsMask = 0xFF,
                                          .numberMask = 0xFF,
                                          .noneIsOne = true,
                                          .shortGroup34 = true,
                                          .everyWidthSigned = false,
                                          .measurand = iec103::Measurand::kSignMagnitude,
                                          .ownType = iec103::kStructure};

// The periodic commands, in the order of the port's line. The first seven read these groups.
inline constexpr BYTE kPolledGroups[] = {
    kProtectionAnalogs, kMeasurands, kStates, kStates2, kSystem, kSystem, kCounters};
inline constexpr int kPolls = std::size(kPolledGroups);
inline constexpr int kInterrogation = 7;
inline constexpr int kLinkTest = 8;

struct TN103CMDDEF {
  long CmdTimerCnt = 0;    // ticks since it was last due
  long CmdTimerConst = 0;  // its period; below 1: never
  bool due() const { return CmdTimerConst > 0 && CmdTimerCnt >= CmdTimerConst; }
};

// A setting, as the relay has described it when its value was read.
struct TN103FIXCONFIG {
  BYTE bGroup = 0;
  BYTE bItem = 0;  // 0: not yet
  BYTE bDataType = 0;
  BYTE bDataLen = 0;
};

struct BoardState {
  std::vector<TN103FIXCONFIG> pFixConfig;
  bool bFixInit = false;  // it has been read to the end, and nothing is under way
  bool reading = false;
  int iCurFixPntNo = 1;  // the setting that the reading's next element is
  int reads = 0;         // that followed its first one
  BYTE kod = 0;          // what the relay is asked for
};

// What waits for the relay to switch its setting group.
struct SettingOrder {
  BYTE settingGroup = 0;
  BYTE mark = 0;               // of the switch
  std::vector<Octets> writes;  // none: a reading
  double since = 0;
};

// The host's command about settings that is under way.
struct HostCommand {
  int link = -1;  // its port; -1: nobody waits
  PROTECTCONTENTHEAD head{};
  bool waits = true;  // false: it has given the command up
};

struct TN103DISTURBANCEDEF {
  bool chosen = false;  // by the host, and not yet read to its end
  BYTE bRes1 = 0;       // analog channels
  BYTE bRes2 = 0;       // digital channels
  BYTE bTOV = 0;
  WORD wFAN = 0;
  WORD wNOE = 0;
  WORD wINT = 0;
  DAY_TIME time{};   // of the fault
  DAY_TIME first{};  // of the first sample
  DWORD rows = 0;    // written so far
  BYTE frames = 0;
};

struct TN103DEVICEDEF {
  int index = 0;
  BYTE address = 0;
  std::string szTemplateName;
  std::shared_ptr<const Model> model;
  // By group. Those that no template maps end where another relay's begin.
  std::array<kit::Share, kGroups> points;
  bool tellsBeyond = false;  // it has more, and the log says so

  kit::DeviceWatch watch;
  int missed = 0;  // exchanges in a row
  bool answers() const { return missed < 2; }
  protection::Outage outage;
  bool bResetOk = false;  // it has named itself
  bool resetTried = false;
  int described = 0;  // groups whose descriptions were asked for
  TN103CMDDEF interrogation;
  bool Initdata = true;  // no interrogation is under way
  double broughtAt = 0;  // when that began, or has brought something
  bool brought = true;   // it has told a state since then
  protection::NoStates states;
  bool again = false;  // it is merely interrogated once more, and does all else meanwhile
  bool isInterrogated() const { return !Initdata && !again; }
  BYTE bSCN = 0;

  std::vector<BoardState> boards;
  int iCurFixCpuNo = 0;
  std::optional<SettingOrder> order;
  protection::SettingsWrite write;
  HostCommand asker;

  TN103DISTURBANCEDEF sDisturbanceParam;
};
using Device = TN103DEVICEDEF;

// In front of each queued ASDU.
struct Tag {
  enum Kind : BYTE {
    kPlain,
    kUnframed,
    kOrder,  // of the host: it changes something in the relay
    kControl,
    kSettings,  // are read
  };
  Kind kind = kPlain;
  BYTE mark = 0;  // of an order or control, in Port::underWay
};

struct TN103PORTDEF {
  int commid = 0;
  kit::StatusPoints status;
  BYTE bStartProtectAddr = 0;
  int iProAddrOffset = 0;
  int SoeFaultflag = 0;  // group 24 gives 1 events of points, 2 texts for the host, 3 both
  int ProtocolVersion = 0;
  int iYkYtPointType = 0;  // 0: a control has one entry to close and one to open
  bool bDirectControlAsSelectAndExecProcess = false;
  bool iMaskNoMatchString = false;
  bool CpuSingleDisp = false;  // false: the host sees one device, whose CPUs are the relays
  bool bSoeStatusEqualChangeDi = false;
  bool bFaultStatusEqualChangeDi = false;
  bool bAlarmStatusEqualChangeDi = false;
  bool bGetOnceDescribeInfoWenStart = false;
  std::array<TN103CMDDEF, 9> CmdTime;
  std::vector<Device> sDeviceCfg;

  kit::Collector collector{kFrameHead + kRingBytes};
  double frameSince = 0;
  kit::Connection connection;
  double StartTime = 0;  // the time of day, which masters are told
  double started = 0;
  bool initokflag = false;       // this outage has been dealt with
  bool DeviceStartFlag = false;  // bursts of start messages: the peer has begun, or we have
  bool ClientStartFlag = false;
  int UdpStatusCnt = 0;

  kit::RollCall roll;
  int CurCmdIdx = 0;
  int CurDeviceIdx = 0;
  bool roundAgain = false;  // a relay has begun anew behind its turn
  int lastReset = -1;       // the device that was called last
  Tag asked;                // the command that left last
  Octets askedAsdu;         // it
  BYTE askedAddress = 0;
  kit::ControlsUnderWay underWay{Tag::kControl};
  kit::CommandsFirst commands;
  protection::ControlOrders orders;

  DWORD iPAiPntNo = 1;  // running numbers of an interrogation's protection data
  DWORD iPDiPntNo = 1;
  protection::HostQueue toHost;
  kit::Worker pruning;  // the folder of records
  DailyFiles controlLogs{std::filesystem::path(paths::kControlLog).parent_path(),
                         {"provykyt????????.dat"}};

  Device* device(DWORD address);
  bool framed() const { return ProtocolVersion == 0 || ProtocolVersion == 2; }
  bool tcp() const;
  bool udp() const;
};
using Port = TN103PORTDEF;

// config.cpp
Port* BlockOf(int commid);
struct MappedPoint {
  int offset = -1;  // in the relay's share of the group; -1: it has none
  std::string_view name;
};
MappedPoint GetPointFromMap(const Port& port, const Device& device, int group, int mappoint);
int MapSize(const Port& port, const Device& device, int group);

// polling.cpp
Port* PortOf(int commid);  // without what belonged to a connection that has ended
void InitTn103CommandBuffer(Port& port);
// False, and nothing queued, unless the port is a TCP port with room.
bool Queue(Port& port, kit::Buffer buffer, const Octets& asdu, Tag tag = {});
bool QueueOrder(Port& port, kit::Buffer buffer, const Octets& asdu);
bool QueueClock(Port& port, BYTE address);
void EndInterrogation(Device& device);
void BeginAnew(Port& port, Device& device);  // it has named itself

// One data set of a relay's generic data.
struct Item {
  Port& port;
  Device& device;
  const Asdu& asdu;
  const DataSet& set;
  std::vector<Value> values;

  bool last() const { return iec103::SetWalk::kFirstSet + set.offset + set.length >= asdu.size(); }
  bool read() const { return asdu.inf() == iec103::kReadGroup || asdu.inf() == iec103::kReadEntry; }
  MappedPoint point(const Value& value) const {
    return GetPointFromMap(port, device, set.group, set.entry + value.index - 1);
  }
  // The port's point, or -1.
  int pointOf(const Value& value) const { return placed(point(value).offset); }
  int placed(int offset) const;
  bool spontaneous() const { return asdu.cot() == iec103::kSpontaneous; }
};

// data.cpp
void Tn103ProcessAllItemFormOneByOne(Port& port, Device& device, const Asdu& asdu);
void WriteState(const Item& item, int point, const Value& value);
void WriteSoe(const Item& item, int point, const Value& event);
void ReportChanges(const Port& port);  // to the clients of an IEC 61850 server

// events.cpp
PROTECTCONTENTHEAD HeadFor(const Item& item, DWORD function, int cpu);
void Tn103PAiDataProcess(const Item& item);
void Tn103PDiDataProcess(const Item& item);
void Tn103PEventDataProcessSingle(const Item& item);

// controls.cpp
void Tn103YkYtAck(const Item& item);
// Whether the control on the line has been answered, by this ASDU at the latest. Its data sets of
// group 11 have been used.
bool ControlAnswered(Port& port, const Asdu& answer);
void FailControl(Port& port, BYTE mark);
void FailControls(Port& port);

// settings.cpp
void Tn103SystemDataProcess(const Item& item);
void Tn103FixDataProcess(const Item& item);
void BeginReading(BoardState& board);
void CarryOut(Port& port, Device& device, const SettingOrder& order);
// What the relay has taken; false: no room.
bool ForgetWrite(Port& port, const Device& device, kit::Buffer buffer = kit::kPoll);
// The relay's word on a write of settings, or on a switch to their group, and its refusal to read
// them. False while the command on the line still waits for its own answer.
bool SettingsAnswered(Port& port, Device& device, const Asdu& asdu);
void SettingsLost(Port& port, Device& device, const Tag& tag, const Asdu& asdu);
void CutSettings(Port& port, Device& device);    // the connection has ended
void GiveUpCommand(Port& port, Device& device);  // its host has left, or doesn't wait any more
void EndExchange(Port& port, Device& device);    // the port is free for the next command
// The frames that write `values` from the board's entry `first` on; none when one of them cannot be
// written. `head` is what a frame has before its ASDU.
std::vector<Octets> SettingWrites(const Device& device, int board, DWORD first,
                                  std::span<const kit::ProtectValue> values, std::size_t head);

// records.cpp. The handlers give the bytes that they used: 0 not understood, -1 too short.
bool RequestRecordList(Port& port, const Device& device);
bool SelectRecord(Port& port, Device& device, std::string_view name);
int Tn103LRDprocess(Port& port, const Asdu& asdu);
int Tn103RTDprocess(Port& port, const Asdu& asdu);
int Tn103TOVprocess(Port& port, const Asdu& asdu);
int Tn103EOTprocess(Port& port, const Asdu& asdu);

}  // namespace tn103
