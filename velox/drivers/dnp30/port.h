// What a DNP3 port knows of its peers. On a collecting port each record is an outstation that
// is polled, on a forwarding port a master station that is answered.
#pragma once

#include <array>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "base/bytes.h"
#include "driverkit/controls/controls.h"
#include "driverkit/devices/rollcall.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/collector.h"
#include "driverkit/points/firstvalues.h"
#include "driverkit/points/share.h"
#include "drivers/dnp30/link/frame.h"
#include "drivers/dnp30/objects.h"
#include "records/events.h"

inline constexpr int MAX_DNP_DEVICE_NUM = 20;
inline constexpr int kMostPollCommands = 16;
inline constexpr std::size_t kMostFragment = 4096;  // that is received
inline constexpr std::size_t kMostResponse = 2048;  // that every master has room for

// Internal indications, the first byte in the low half.
enum IIN : WORD {
  IIN_CLASS1 = 0x0002,
  IIN_CLASS2 = 0x0004,
  IIN_CLASS3 = 0x0008,
  IIN_NEED_TIME = 0x0010,
  IIN_RESTART = 0x0080,
  IIN_NO_FUNCTION = 0x0100,
  IIN_NO_OBJECT = 0x0200,
  IIN_OUT_OF_RANGE = 0x0400,
  IIN_EVENTS_LOST = 0x0800,
  IIN_PERFORMING = 0x1000,
};

// A request that is sent again and again. A period of 0 asks at every opportunity.
struct CMDPOLLING {
  BYTE bGroup = 0;
  BYTE bVariation = 0;
  kit::Period period;
  DWORD rest = 0;      // ticks, doubled while it brings nothing
  bool again = false;  // it leaves once more behind these

  bool due() const { return period.passed >= (again ? rest : period.ticks); }
};

// The control relay output block.
struct YKCONBLOCK {
  BYTE Control = 0;  // bits 0-3 operation, 4 queue, 5 clear, 6-7 trip or close
  BYTE Count = 1;
  DWORD On_time = 0;  // ms
  DWORD Off_time = 0;
  BYTE Status = 0;  // bits 0-6

  enum CODE : BYTE { NONE, PULSE_ON, PULSE_OFF, LATCH_ON, LATCH_OFF };
  enum DIRECTION : BYTE { NO_DIRECTION, CLOSE, TRIP };

  int code() const { return Control & 0x0F; }
  int tripOrClose() const { return Control >> 6; }
  void setCode(BYTE code) { Control = static_cast<BYTE>((Control & 0xF0) | code); }
  void setTripOrClose(BYTE direction) {
    Control = static_cast<BYTE>((Control & 0x3F) | direction << 6);
  }
  // Which way a breaker moves. A pulse doesn't say it: the same pulse trips and closes. 0: nowhere.
  int direction() const;
  static YKCONBLOCK Read(kit::Bytes bytes);
  static void PrintCutShort();
  void put(ByteWriter& out) const;
};

enum YK_MODE : BYTE { YK_DOUBLE_POINT = 0, YK_SINGLE_POINT = 1, YK_DIRECT = 2 };

// How an outstation is controlled, and the control in progress.
struct YKMESSAGE {
  BYTE iYkMode = YK_DOUBLE_POINT;
  int iYkRelayMode = 0;
  int iYkFirstOpen = -1;  // from a double point's open object to its close object

  int iYkOperStep = 0;  // 0: none
  int iYkOperation = 0;
  int iYkPoint = 0;  // object at the outstation
  YKCONBLOCK sYKControl;
};

// What a response told the master station and what must be told again if it got lost.
struct TOLD {
  int line = 0;
  int station = 0;
  BYTE sequence = 0;
  std::vector<SOE_DEF> events;
  std::vector<WORD> digitals, analogs;  // forwarding points that had changed
};

// Both lines of a pair serve the same points, so what one has told in vain is told on the other.
struct HELD {
  std::vector<TOLD> unconfirmed;
  std::deque<SOE_DEF> events;        // told before, but never confirmed; older than the queue's
  std::set<int> ahead;               // digital points whose state was told while events waited
  std::map<int, dnp3::Object> last;  // events of another state than their points had then
};

// An outstation's side of the talk with one master station.
struct ANSWERS {
  bool confirms = false;  // this master has confirmed a response before

  // Whether what is told now is told again when this master doesn't confirm it. One that never
  // confirms hears everything twice, not for ever.
  bool tellsAgain(bool toldBefore) const { return confirms || !toldBefore; }

  // Reads in a row that were told changes and kept the events waiting; a confirmed one is two.
  int changesAlone = 0;

  // The points from which on changes are told that had no room in the last answer.
  int nextAnalog = 0, nextDigital = 0;

  // Fragments of a long answer leave one by one, each after the one before was confirmed.
  std::deque<std::vector<BYTE>> waiting;
  int awaited = -1;  // the sequence whose confirmation lets the next one go

  std::vector<BYTE> request;  // the last one, to know a repetition by
  double requested = 0;
  std::vector<BYTE> response;  // to that, when it was a control

  // The link begins anew: nothing that is said now belongs to what was said before.
  void forgetTalk() {
    waiting.clear();
    awaited = -1;
    request.clear();
  }
};

struct DNP30DEVPARAM {
  // The configuration.
  WORD wDestAddr = 0;
  bool m_bSoeEqualChangeDi = false;  // an event with time also sets the point's state
  int m_iOffset8Hour = 0;            // the peer's clock is off by so many times 8 hours
  int m_iFactoryAndVersion = 0;      // 1 and 2 are peers with habits of their own
  bool m_iEnableAutoSendFlag = false;
  kit::Share analogs, digitals, counters, controls;  // its own ones of the port's
  bool bPiFreezed = false;
  bool bAiFreezed = false;
  BYTE bYkGroup = 0;
  BYTE bYkVarication = 0;
  DWORD iYkSelAndExecDelay = 0;  // ticks
  std::vector<CMDPOLLING> sCmdPolling;
  kit::Period sAskCheckTimeOfSlave;  // how long an outstation goes without being told the time

  // Link layer.
  kit::DeviceWatch watch;
  bool m_bDataLinkOk = false;
  bool m_bDataLinkBusy = false;
  DWORD m_iRetryTimeCntOffline = 0;  // ticks since the link was last tried

  // Transport layer.
  BYTE m_iTLFrameNo = 0;
  BYTE m_iExpectTLFrameNo = 0;
  bool m_bAssembling = false;
  std::vector<BYTE> m_sFragment;

  // Application layer.
  BYTE m_iALFrameNo = 0;  // of a master's next request; of the one that an outstation answers
  BYTE m_iExpectALFrameNo = 0;

  // A master's side.
  struct REQUESTED {
    double time = 0;                    // 0: it isn't wanted any more
    kit::Control control{.point = -1};  // that it gives, by that object and block
    int object = -1;
    YKCONBLOCK block;
    bool selected = false;  // its outstation keeps a selection for it
    // Of the control. One that was dropped has been told, and its frame still waits.
    enum STATE : BYTE { kOver, kDropped, kWaits, kHasLeft } state = kOver;
  };
  std::array<REQUESTED, 16> m_requested;  // by the sequence of the request
  int m_iLastControl = 0;                 // the sequence of the one that has left last
  int m_iAwaited = -1;                    // the sequence of the last request, until it is answered
  struct OPEN {
    BYTE sequence;
    double left;
  };
  std::deque<OPEN> m_open;      // all that it may still answer, each copy, too; oldest first
  bool m_bOwnSequence = false;  // its responses have one of their own, not the request's
  double m_dTakes = 0;          // seconds from a request to its answer
  double m_dAnswered = 0;       // when it last did, or its link
  WORD m_sIIN = 0;
  WORD m_sLost = 0;                   // of the last response: it has restarted, or lost events
  bool m_bAsked = false;              // since the last response
  bool m_bStatesBehind = false;       // an event has told a state that hasn't been read yet
  int m_iRead = -1;                   // what the last request brings each time, -1: nothing
  bool m_bReadsValues = false;        // it does, and hasn't been answered yet
  bool m_bTold = false;               // the response has states or values, not only changes
  std::vector<BYTE> m_sLastResponse;  // to know a repetition by
  int iCurrentPollingCom = 0;
  int m_iLastReaction = -1;                        // to an indication
  bool m_iCheckTimeFlag = false;                   // the clock is to be set
  std::optional<std::int64_t> m_sAbsoluteSoeTime;  // ms; relative times count from it
  std::set<int> m_running;  // counters that the response has told, not only as frozen
  bool m_bYkSelectFlag = false;
  DWORD m_dYkSelectTimeOut = 0;  // ticks since the selection
  YKMESSAGE sYKMessage;

  ANSWERS answers;  // an outstation's side
};

// A master station's control on its way to the device that answers it.
struct ORDER {
  kit::Control::Phase phase = kit::Control::kNone;
  int station = 0;
  BYTE sequence = 0;  // of its request
  dnp3::ObjectHeader header;
  YKCONBLOCK block;
};

struct DNP30PORTPARAM {
  WORD wSourAddr = 0;
  DWORD m_iRetryConstTimeOffline = 0;  // ticks
  kit::StatusPoints m_sDevStatus;
  kit::RollCall roll;
  std::vector<DNP30DEVPARAM> m_pDevParam;

  kit::Collector m_sDataLinkDataBuf{dnp3::kLongestFrame};
  int m_iALWaiting = 0;  // ticks without new requests, for the rest of a fragment or a late answer
  kit::Connection m_sConnection;
  kit::Rotation tries, reactions, polls;  // of lost links; to what outstations indicate
  int m_iOwed = 0;                        // requests to those that answer, before the next try
  int m_iAsked = 0;                       // the outstation that has got the last request
  bool m_bReacted = false;                // the last request was called for by an outstation
  kit::CommandsFirst commands;
  double m_dLastOrder = 0;  // when it was given

  std::unordered_map<int, ORDER> m_orders;  // of an outstation, by the number of their control
  kit::FirstValues m_sFirstValues;          // of an outstation
  bool m_bAllThere = false;
};

// The port's block; null when it has none.
DNP30PORTPARAM* Dnp30Port(int commid);
bool IsForwardingPort(int commid);

// Back to the first frame of a link. What an outstation still has to tell stays.
void Dnp30InitParam(DNP30DEVPARAM& device);
// What the outstation has told may have changed since: all is asked for at once.
void Dnp30MakePollsDue(DNP30DEVPARAM& device);

int Dnp30FindDevIdxFromAddr(const DNP30PORTPARAM& port, WORD address);    // -1: none
int Dnp30FindDevIdxFromControl(const DNP30PORTPARAM& port, int control);  // -1: none has it
