// The devices of a slope-monitoring line, and the frames that share it:
//
//     55 / AA, length, command, data, 00, XOR     rain gauges, from the master and to it
//     type, module, function, data, CRC           sensors; the CRC's high byte comes first
//     address, 03 or 04, ..., CRC                 Modbus, at addresses 1 to 31
//     FE                                          a device's acknowledgement
#pragma once

#include <array>
#include <string>
#include <vector>

#include "driverkit/devices/exchange.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/finder.h"
#include "driverkit/points/share.h"
#include "driverkit/setup/table.h"
#include "drivers/site/siteport.h"

namespace slope {

inline constexpr WORD kChannels = 0x000A;  // 32 channels of six values
inline constexpr WORD kShort = 0x0055;     // speaks the short frames
inline constexpr WORD kModbus = 0x0003;
inline bool HasThreeValues(WORD type) { return type >= 0x14 && type <= 0x16; }

inline constexpr BYTE kShortRequest = 0x55, kShortReply = 0xAA, kAcknowledgement = 0xFE;
enum ShortCommand : BYTE { kQuery = 0x00, kClockRead = 0x03, kClockSet = 0x10 };
enum CommandIndex { kData, kVersion, kReadClock, kSetClock };  // the first three have a period
inline constexpr int kGroups = 5;

// One line of a template's CJCMD section.
struct CAIJIDBINFO {
  BYTE m_u8Fun = 0, m_u8CjOpt = 0, m_u8ChannelStartNo = 0, m_u8ChannelNum = 0;
  int m_u8CurrentCjChannelNo = 0;
};

struct BIANPOZHILIDEVDEF {
  BYTE bDevAddr = 0, bProvDevAddr = 0;
  WORD wDevType = 0, wModuleNo = 0;
  int base = 0;    // its first analog
  kit::Share own;  // from there to the next device's

  bool described = false;  // its template was found, or it needs none
  kit::Table<CAIJIDBINFO> entries;
  kit::RequestList groups;
  std::vector<kit::ValueFormat> pAiRegCfg;
  int iDevAiNum = 0;

  struct Period {
    int CmdTimerConst = 0, CmdTimerCnt = 0;  // in ticks
  };
  std::array<Period, 3> CmdTime;
  int curCmdIdx = 0, m_iCurrentPntNo = 0, bCurAddrIdx = 0;  // whose turn it is
  kit::DeviceWatch watch;
  bool answers = false;  // it did to its last request

  bool isSensor() const { return wDevType != kShort && wDevType != kModbus; }
  bool isNamedIn(kit::Bytes frame) const {
    ByteReader in(frame);
    return isSensor() && in.u16be() == wDevType && in.u16be() == wModuleNo;
  }
  int share() const {
    if (wDevType == kChannels) return 192;
    return HasThreeValues(wDevType) ? 3 : wDevType == kShort ? 2 : iDevAiNum;
  }
  kit::ValueFormat format(std::size_t value) const {
    return value < pAiRegCfg.size() ? pAiRegCfg[value] : kit::ValueFormat{};
  }
};
using Device = BIANPOZHILIDEVDEF;

struct BIANPOZHILIPORTDEF {
  kit::RollCall roll;
  double dRetryTimeOffline = 0;
  BYTE m_iProjectNo = 0, m_iBroadCastNo = 0, m_iMasterVersion = 0, m_iGujianVersion = 0;
  std::string m_szMadeDateTime;
  std::vector<Device> devices;
  int curSendDevIdx = 0;
  int m_iSendCmdIdx = 0, m_iSendDevIdx = -1, m_iSendAddrIdx = 0;  // of the last request
  kit::Exchange exchange;
  kit::FrameFinder finder{260};
  kit::StateReport report;

  int count() const { return static_cast<int>(devices.size()); }
};
using Port = BIANPOZHILIPORTDEF;

// frames.cpp
int ReplyLength(const Port& port, kit::Bytes held);
int RequestLength(const Port& port, kit::Bytes held);
kit::Check Judge(kit::Bytes frame, BYTE shortStart);
inline bool IsReading(kit::Bytes frame) { return frame[1] == 3 || frame[1] == 4; }
inline bool IsModbus(kit::Bytes frame) {
  return frame[0] >= 1 && frame[0] <= 31 && IsReading(frame);
}
void SealShort(kit::Frame& frame);

// collecting.cpp
void FindNextBianpoZhiliCommand(int commid, Port& port, double now);
void SetClocks(int commid, const Port& port);
void BianpoZhiliPortDataProcess(int commid, Port& port, kit::Bytes reply);
// The request on the line leaves.
void NoteRequest(int commid, Port& port, kit::Command& command, double now);
inline constexpr double kNever = 1e9;  // seconds

// forwarding.cpp
void ProvBianpoZhiliPortDataProcess(int commid, const Port& port, kit::Bytes request);

}  // namespace slope
