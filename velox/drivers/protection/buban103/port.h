// A BUBAN103 port. It has links, and each link has devices. What answers under one link address is
// a station: the whole link, or each device of a link whose address is 255.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <set>

#include "base/time/xtime.h"
#include "driverkit/controls/chosen.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/disturbances/comtrade.h"
#include "driverkit/jobs/worker.h"
#include "driverkit/line/ft12.h"
#include "drivers/protection/buban103/presence.h"
#include "drivers/protection/buban103/values.h"
#include "drivers/protection/refused.h"
#include "records/ports.h"
#include "stacks/iec103/disturbance.h"

namespace buban103 {

namespace ft12 = kit::ft12;

inline constexpr int kAddressBytes = 1;
inline constexpr BYTE kEveryone = 255;
inline constexpr double kTick = 0.03;  // seconds
inline constexpr int kSlots = 10;

// Function codes of the protection host; the last three pass between 103 ports, too.
enum HostFunction : DWORD {
  kReadSettings = 1,
  kReadAnalogs = 9,
  kReadDigitals = 11,
  kWriteOneSetting = 22,
  kSwitchGroup = 25,
  kOperate = 28,
  kSetClock = 29,
  kSetAllClocks = 30,
  kReadOneSetting = 32,
  kReadOneSettingToo = 33,
  kWriteSettings = 21,
  kExecuteWrite = 23,
  kAbortWrite = 24,
  kGivenUp = kGiveUpCommand,  // a write that the relay is told to forget
};
// The ummid of what passes between 103 ports.
inline constexpr DWORD kPassedWrite = 1, kPassedResult = 2;

// What the devices of both sides have.
struct Device {
  int index = 0;  // on its port
  int m_iLinkIdx = 0;
  BYTE m_uchLinkAddr = 0;  // of its station
  BYTE m_u8DevAddr = 0;    // the common address of its ASDUs
  std::string m_szType;
  bool wideAddress = false;  // a byte 0 follows the common address on the line
  std::shared_ptr<const Model> model;
  // Where its points begin among the port's, from 0.
  int firstAi = 0, firstDi = 0, firstPi = 0, firstControl = 0, firstFix = 0;

  bool hasSetting(int point) const {
    return point >= firstFix && point - firstFix < std::ssize(model->settings);
  }
  // The driver works with ASDUs as the standard has them.
  Octets toLine(Octets asdu) const;
  Octets fromLine(Bytes asdu) const;
};

// --- a relay of a collecting port ---

inline constexpr double kLongestRead = 5;  // seconds that a group's answer holds up the next read

struct GROUPDEF {
  const GROUPINFO* info = nullptr;
  std::vector<DBINFO> learnt;  // each setting as the relay has it; spare until that is known
  int m_u32CurPntNo = 1;       // the position that is expected next
  bool m_bInit = false;        // has been received whole
  bool due = false;
  double askedAt = 0;
  std::optional<double> ownSince;  // the driver itself reads it, and the last frame hasn't come

  BYTE number() const { return info->m_iGroupNo; }
  bool isRead(double now) const { return ownSince && !kit::Passed(now, *ownSince, kLongestRead); }
  int size() const { return static_cast<int>(learnt.size()); }
};

enum class Family { kOther, kMalata, k7SJ686, k7SJ58 };

struct DEVDEF : Device {
  BYTE m_iProvAddr = 0;  // as the protection host calls it
  Family ProtocolVersion = Family::kOther;
  std::vector<GROUPDEF> m_saGroupDef;

  int m_u32CallCnt = 0;  // ticks of its first interrogation, which ends at the link's time-out
  BYTE m_u8RII = 0;
  BYTE scan = 0;
  bool clockDue = false, interrogationDue = false, listDue = false;
  bool mayLackStates = false;  // an answer was lost, and perhaps what it told
  double lackedAt = -1e9;      // when it was interrogated for that
  protection::Refused clock, interrogation;
  protection::Refused reads;          // left unanswered, which holds up the line each time
  protection::NoStates states;        // it has taken its interrogation, and told none
  std::optional<double> statesSince;  // when it was asked for these, until it tells them or ends
  bool readsFirst = false;            // before it is asked for them again
  bool ignoresClock = false;  // so it gets it at the regular times only, and no more when linked
  Presence presence;          // while it shares its link
  bool pollOwed = false;      // a request went last, perhaps before a reset
  double interrogatedAt = 0;
  std::optional<double> readingSince;  // a group's last frame hasn't come
  struct Read {
    BYTE inf, entry;
  };
  std::optional<Read> hostRead;  // of settings, that waits for the end of the driver's own

  DWORD m_u32FuncCode = 0;
  BYTE m_u8CPUNo = 1;
  BYTE m_u8FixNo = 1;
  bool readFixStep = false;
  BYTE uNoSetting = 0;
  int unconfirmed = 0;              // frames of the host's write
  std::optional<double> hostWaits;  // since its command has left, or the relay has said a part
  std::optional<double> abortedAt;  // a write that it hasn't answered, nor the abort
  // The host's write is confirmed and being executed: what tells the host that it was.
  struct Written {
    BYTE kod;
    DWORD first;
  };
  std::optional<Written> executing;
  int fixwritedflag = 0, fixchangewritedflag = 0;
  std::optional<double> namelessSince;  // its settings came before a cloud had named it

  kit::Chosen chosen;

  iec103::Transfer transfer{iec103::TransferRules{}};
  iec103::ListedRecord record;  // in transfer
  std::deque<iec103::ListedRecord> listed;
  std::set<std::string> tried;  // records, since the last interrogation
};

// A command of the protection host, or a write of a forwarding port, that waits for the relay.
struct VELOXPROVPARAM {
  DEVDEF* device = nullptr;  // null: free
  int m_iVeloxCommid = 0;    // the port to answer
  double m_sVeloxCmdStartTime = 0;
  DWORD iProvPnt = 0, iPntNo = 0;  // the forwarding and the collecting setting point
  int unconfirmed = 0;             // frames of the write
};

struct PendingControl {
  DEVDEF* device;
  kit::Control order;
  kit::Control::Phase phase;  // that is on the line: an execution may need a selection first
  BYTE rii;
  double since;   // its order
  bool answered;  // somebody wants the result
  enum State : BYTE {
    kHeldBack,  // until its relay has told of those that it repeats, but not for long
    kQueued,
    kSent
  } state = kQueued;
  bool followed = false;  // by another one for its relay
  // For the line: to leave, and then until its relay has told all that it has. Another order for
  // its breaker ends that.
  bool waits = true;
};

struct ReadyRecord {
  int device;
  std::string name;
  kit::comtrade::Record record;
};

// --- a device that a forwarding port serves ---

// A request of the master that is answered at a poll.
struct PROV_MASTERPARAM {
  Octets TransitorilyBuf;  // its ASDU
  BYTE bNextNo = 0;        // the class of that poll; 0: free
  BYTE u8GroupIdx = 0;     // the step of an interrogation
  int u8ItemIdx = 0;       // where a long answer goes on
  double since = 0;
  std::optional<bool> verdict;    // of a control that has been dealt with
  const char* warning = nullptr;  // why it was refused
};

struct PROV_FIXPARAM {
  enum Step : BYTE { kFree, kWriting, kExecuting, kAborting };
  enum Result : BYTE { kWaiting, kGood, kBad, kGoodTold, kBadTold };

  Octets TransitorilyBuf;  // the master's last ASDU of this write
  int uProvPort = 0;       // the collecting port, and its setting point
  int iProvPntNo = 0;
  int iFixPntNo = 0;  // the forwarding setting point
  Result uOpFlag = kWaiting;
  int iOverTimeCnt = 0;
  Step bOpStep = kFree;
};

// A control that has been passed on and waits for its device's word.
struct PassedControl {
  Octets asdu;
  int number;
  kit::Control::Phase phase;
  double since;
};

// Where a device's changes are told from, so that those in front can't hold back the others.
struct PassOfChanges {
  int next = 0;
  unsigned ended = 0;  // the port's count when the last pass ended
};

struct PROVDEVDEF : Device {
  int m_iProvAsdu5Cause = 0;  // of the identification that is due
  std::array<PROV_MASTERPARAM, kSlots> HaveInHand;
  std::array<PROV_FIXPARAM, kSlots> ProvFixParam;
  std::vector<PassedControl> passed;
  PassOfChanges analogChanges, digitalChanges;
};

// --- the port ---

struct BUBAN103LINKDEF {
  BYTE m_uchLinkAddr = 0;
  int m_u32TimeOutConst = 0;  // ticks
  std::array<VELOXPROVPARAM, kSlots> m_sVeloxCmdParam;
};

struct Station {
  std::vector<DEVDEF*> relays;
  bool linked = false;    // has confirmed a reset
  bool fcb = false;       // of the last frame to it
  bool classOne = false;  // it has said ACD
  // The poll that was given up (ft12::kLeastPolls). It leaves again before anything else.
  std::optional<ft12::Request> openPoll;
  int tries = 0;                    // of the last frame
  int vainResets = 0;               // in a row, counted anew behind the tenth
  std::optional<double> busySince;  // it says no to its reset
  Octets told;                      // its last ASDU
  kit::DeviceWatch watch;
  double owesSince = 0;     // while the watch says that it owes an answer
  double lastExchange = 0;  // its end; 0: none since the line is ours

  std::vector<PROVDEVDEF*> served;
  double polled = TimeEx2();       // last, by the master that it is served to
  Octets lastRequest, lastAnswer;  // whole frames, for a master that repeats itself
  bool toldOfOrder = false;        // by the last answer to a poll for class 1

  // Its silence begins here, or when its line closes.
  void asked(double now) {
    if (!std::exchange(watch.owes, true)) owesSince = now;
  }
  // It is linked, or only an answer may have been lost: controls wait until it has answered its
  // reset, or hasn't.
  bool takesControl() const { return linked || (watch.believed && !watch.gone && !busySince); }
  void unlink() {
    linked = classOne = false;
    openPoll.reset();
  }
};

// A late relay answers each copy of a frame that was repeated, and the next frame would pass for
// answered. So the line rests until all have come, or for as long as the first answer took.
struct Copies {
  int address = -1;
  int open = 0;  // that left before the last one
  double left = 0, answered = 0;

  void leaves(int to, bool again, double now) {
    const bool copy = again && to == address;
    address = to;
    open = copy ? open + 1 : 0;
    if (!copy) left = now;
  }
  bool awaited(double now) const {
    return open > 0 && !kit::Passed(now, answered, answered - left);
  }
};

struct BUBAN103PORTPARAM {
  enum Pending : BYTE { kNobody, kForwardingSide, kHost };

  int commid = 0;
  bool forwarding = false;
  bool m_bSendChangeDi = false;
  // Seconds that an offline relay rests; that a served write or control waits for its result.
  double m_iRetryConstTimeOffline2 = 0;
  kit::StatusPoints status;
  double interrogationPeriod = 0, groupPeriod = 0, settingsPeriod = 0;  // 0: at the start only
  int provport = -1;  // gets copies of the time-tagged messages

  std::vector<BUBAN103LINKDEF> m_psLink;
  std::deque<DEVDEF> m_psDev;
  std::deque<PROVDEVDEF> m_psProvDev;
  std::map<BYTE, Station> stations;  // of the devices that have a template
  ft12::Receiver receiver{kAddressBytes};
  int idleTicks = 0;
  double statesWatched = 0;  // when the served states were looked at last
  unsigned passes = 0;       // of served changes that have ended

  struct PendingRequest {
    BYTE address, function, control;         // the last: the RII of a control, or 0
    protection::Refused* refusal = nullptr;  // where its "no" is noted
  };
  std::optional<PendingRequest> asked;
  Copies copies;        // of the frame that left last
  int m_iDevIdx = 0;    // has the turn
  int burst = 0;        // class 1 polls that it has had in this turn
  int othersTurns = 0;  // before another offline station is tried
  kit::StateReport report;

  Pending uVeloxCmdFlag = kNobody;
  std::vector<PendingControl> controls;
  double lastOrder = 0;    // when it was given
  bool wordFirst = false;  // the last poll was for the word on an order
  kit::CommandsFirst commandsFirst;
  BYTE controlRii = 0;
  std::deque<ReadyRecord> records;
  kit::Job<bool> writing;

  BUBAN103LINKDEF& linkOf(const Device& device) { return m_psLink[device.m_iLinkIdx]; }
  Station* station(int address);
};
using Port = BUBAN103PORTPARAM;

Port* GetPortParamPtr(int commid);  // null for any other port
void Buban103DispConfig(const Port& port);
// The device of a port that has this setting point, or null.
DEVDEF* FindDevAddrFromFixPnt(Port& port, int point);

// A write, or its result, from one 103 port to another.
void PassMessage(int from, int to, const PROTECTCONTENTHEAD& head, Bytes values = {});

}  // namespace buban103
