// A DL/T 719 port and its meters, and what the driver's files call of each other.
//
// One meter is served at a time. Its link is reset once; then it gets the next command that falls
// due, and is asked for class 1 data until it says that it has no more. The end of its totals
// passes the turn on, and so does its silence.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "base/time/daytime.h"
#include "driverkit/devices/rounds.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/ft12.h"
#include "driverkit/points/share.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/meters/meterport.h"

namespace dlt719 {

enum Type : BYTE {
  kEvents = 1,
  kTotals = 2,
  kClock = 72,
  kAskEvents = 102,
  kAskClock = 103,
  kAskTotals = 120,
  kAskIncrements = 121,
  kTariffs = 160,
  kAnalogs = 162,
  kDemands = 163,
  kAskTariffs = 170,
  kAskAnalogs = 172,
  kAskDemands = 174,
};
enum Cause : BYTE { kRequested = 5, kActivate = 6, kConfirmed = 7, kDeactivate = 8 };
inline constexpr int kTariffsEach = 4;
enum Scheduled { kTotalsDue = 0, kClockDue = 1, kTariffsDue = 2 };

inline constexpr int kAddressBytes = 2;
using LinkCommand = kit::ft12::Request;
using enum kit::ft12::Request;

struct DLT719_DEV_DEF {
  int pipntstart = 0;  // its first counter, from 0; that of its address 1
  BYTE InfBeginAddr = 0;
  BYTE InfEndAddr = 0;
  int dataTime = 0;     // minutes that a request reaches back
  kit::Share counters;  // from that of its first address to the next device's

  bool RstLinkOkFlag = false;
  BYTE CtlByte = 0;        // bit 5: the frame-count bit of its last frame
  int tries = 0;           // of that frame
  bool asksAgain = false;  // the next one is a copy of it

  bool isReadingFlag = false;
  bool readingTotals = false;  // and not its clock
  double readingSince = 0;     // or since it last had something to say

  std::array<std::uint64_t, 3> had{};  // the port's `turns` when it last had each command

  kit::DeviceWatch watch;
  kit::MissedRounds missed{1};  // link resets

  // A first counter of 0 means none, unless its first address is that of the port's first counter.
  bool hasCounters() const { return pipntstart >= 0 || InfBeginAddr > 1; }
  // The first of the address's tariffs. They lie behind all totals, five points for each.
  int tariffsOf(int address) const {
    return pipntstart + InfEndAddr - InfBeginAddr + 1 + 5 * (address - 1);
  }
};

struct DLT719_SOE_DEF {
  std::string name;
  BYTE bSpa = 0, bSpq = 0, bSpi = 0;
};

struct DLT719PORTDEF {
  WORD StartAddr = 1;     // device i has this link address plus i
  bool cmd_flag = false;  // increments in place of totals
  std::vector<DLT719_DEV_DEF> dev;
  std::array<double, 3> iCmdTimeConst{};  // seconds between those of each Scheduled
  std::vector<DLT719_SOE_DEF> soeBuf;     // entry i names the event of digital point i

  int dev_idx = 0;                        // being served
  int waits = -1;                         // whose try had to wait first: it comes next
  std::array<double, 3> iCmdTimeCount{};  // when each command fell due last
  std::array<int, 3> atOnce{};            // devices that get each without waiting for it
  std::uint64_t turns = 0;                // that devices have had
  int asked = -1;                         // the device whose answer is awaited
  bool askedToReset = false, askedToSetClock = false;
  std::vector<BYTE> sent;  // the last frame
  kit::RollCall roll;

  kit::ft12::Receiver receiver{kAddressBytes};

  int count() const { return static_cast<int>(dev.size()); }
  WORD addressOf(int device) const { return static_cast<WORD>(StartAddr + device); }
  int deviceAt(WORD address) const {
    const WORD device = static_cast<WORD>(address - StartAddr);
    return device < count() ? device : -1;
  }
};

inline DLT719PORTDEF* PortOf(int commid) { return meters::BlockOf<DLT719PORTDEF>(commid); }

// link.cpp
void MakeDlt719LinkCommand(int commid, WORD addr, LinkCommand command, kit::Bytes asdu = {});
void AskForMore(int commid, const DLT719PORTDEF& port, int device);  // while it is being read

// requests.cpp
void FindNextDlt719Command(int commid, DLT719PORTDEF& port, double now);
void PassTurn(DLT719PORTDEF& port, int device);  // when it has the turn
void PassOver(DLT719PORTDEF& port, int device);  // the same, and no command waits for it
// Any of the requests for a span of time. That for events names no objects.
void MakeSelTime_SelAddr_CAsdu(int commid, const DLT719PORTDEF& port, int device, Type type,
                               bool activate, const DAY_TIME& from, const DAY_TIME& to);
DAY_TIME GetSystemTimeFromDecMin(DAY_TIME stime, int min);
void StampClock(std::span<BYTE> asdu);  // a clock setting, with the time at which it leaves

// answers.cpp
void Dlt719LongFrameDataProcess(int commid, DLT719PORTDEF& port, int device, kit::Bytes asdu);

}  // namespace dlt719
