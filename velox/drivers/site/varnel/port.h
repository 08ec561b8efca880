// The boards of a VARNEL port. Their order in the configuration gives each its points, controls
// and set points; their kind says which registers they have.
#pragma once

#include <array>
#include <vector>

#include "driverkit/controls/underway.h"
#include "driverkit/devices/exchange.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/finder.h"
#include "driverkit/line/lineecho.h"
#include "drivers/site/siteport.h"

namespace varnel {

// One more than the configuration says.
enum Kind { kNoBoard, kAi, kDi, kRelay, kAiAo, kAo, kModuleDiDo, kModuleAi, kMixed };

// What a queued request is, and so what its reply means.
enum Tag : BYTE {
  kMixedInputs = 0x01,
  kModuleInputs = 0x02,
  kRead = 0x03,
  kMixedCoils = 0x04,
  kCoilWrite = 0x05,
  kRegisterWrite = 0x10,
  kOutputs = 0xA4,
  kEvent = 0xA5,
};

// Behind its tag a control has its mark, an initialisation its own, and a set point an even one.
inline constexpr BYTE kNoMark = 0, kModes = 1;

enum RequestType { kInitialise, kPoll, kReadOutputs, kReadEvent, kReadCoils };

struct VarnelDEVDEF {
  BYTE m_u8DevAddr = 0;
  Kind m_iVersion = kNoBoard;
  bool laidOut = false;  // no other board is ever spoken to
  bool needsInitialising = false;
  int aiStart = 0, iDevAiNum = 0;
  int diStart = 0, iDevDiNum = 0;
  int iDevMixedDiNum = 0;  // inputs of a mixed board; the other channels are outputs
  // By channel, what the initialisation tells it: 4-20 mA, polarity, or that the relay holds.
  std::array<BYTE, 8> mode{};
  std::array<bool, 8> drives{};  // inputs of a DI board that switch a relay
  kit::DeviceWatch watch;
};

// What both lines of a pair know of a board.
struct Known {
  static constexpr int kAway = 2;  // one that is there may miss a frame on a noisy line

  bool initialised = false;
  int missed = 0;             // exchanges in a row
  std::array<int, 8> inputs;  // the last reading of those that switch a relay; -1: none yet

  Known() { inputs.fill(-1); }
};
inline Known& KnownOf(int commid, int board) { return kit::OfPair<Known>(commid, board); }

// A control's coil or a set point's register.
struct Unit {
  int device = -1;
  WORD m_wRegister = 0;
  bool calibrates = false;  // the value is a channel's number
};

struct VarnelPORTPARAM {
  kit::RollCall roll;
  std::vector<VarnelDEVDEF> boards;
  bool bTcpHead = false;
  kit::UnitTable<Unit> controls, setPoints;
  kit::ControlsUnderWay underWay{kCoilWrite};
  kit::CommandsFirst commands;
  BYTE setMark = kNoMark;  // changes with each calibration: that is for what was set before it
  kit::Rotation turns;

  // The request that awaits its reply.
  int m_iSendingDevIdx = -1;
  Tag m_iSendCmdIdx = kRead;
  BYTE mark = 0;
  BYTE function = 0;
  BYTE written = 0;  // the low byte of a register's new value
  kit::Exchange exchange;
  kit::LineEcho lineEcho;
  kit::FrameFinder finder{255};

  int count() const { return static_cast<int>(boards.size()); }
};
using Port = VarnelPORTPARAM;
using Board = VarnelDEVDEF;

void MakeVarnelPollCommand(int commid, const Port& port, int board, RequestType type);
// The reply to the request on the line, without header and check.
void VarnelPortDataProcess(int commid, Port& port, int board, kit::Bytes reply);

// For the workshop: a read of any registers, and the calibration of an AI-AO board at address 1
// whose outputs are wired to its inputs.
void make_test_cmd(int commid, BYTE addr, BYTE bFuncCode, WORD wRegNo, WORD regNum);
void simulator_jiaozhun(int commid);

// Seals the frame and queues it with what stands behind its tag.
bool QueueRequest(int commid, kit::Buffer buffer, Tag tag, kit::Frame& frame, BYTE mark = kNoMark);
void PrintEntry(Tag tag, kit::Bytes frame);

}  // namespace varnel
