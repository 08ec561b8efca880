// The boards of a VARNEL port. Their order in the configuration gives each its points, controls
// and set points; their kind says which registers they have.
#pragma once

#include <array>
#include <vector>

#include "driverkit/finder.h"
#include "driverkit/schedule.h"
#include "driverkit/underway.h"
#include "driverkit/watch.h"
#include "drivers/site/siteport.h"

namespace varnel {

using kit::Bytes;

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

enum RequestType { kInitialise, kPoll, kReadOutputs, kReadEvent, kReadCoils };

struct VarnelDEVDEF {
  BYTE m_u8DevAddr = 0;
  Kind m_iVersion = kNoBoard;
  bool laidOut = false;   // no other board is ever spoken to
  bool initFlag = false;  // it needs no initialisation any more
  int aiStart = 0, iDevAiNum = 0;
  int diStart = 0, iDevDiNum = 0;
  int iDevMixedDiNum = 0;  // inputs of a mixed board; the other channels are outputs
  // By channel, what the initialisation tells it: 4-20 mA, polarity, or that the relay holds.
  std::array<BYTE, 8> mode{};
  // Inputs of a DI board that switch a relay, and their last reading (-1: none yet).
  std::array<bool, 8> drives{};
  std::array<int, 8> lastState{-1, -1, -1, -1, -1, -1, -1, -1};
  kit::DeviceWatch watch;
};

// A control's coil or a set point's register.
struct Unit {
  int device = -1;
  WORD m_wRegister = 0;
  bool calibrates = false;  // the value is a channel's number
};

struct VarnelPORTPARAM {
  kit::StatusPoints status;
  std::vector<VarnelDEVDEF> boards;
  bool bTcpHead = false;
  kit::UnitTable<Unit> controls, setPoints;
  kit::ControlsUnderWay underWay;
  std::array<kit::Control, 256> given;  // by their marks
  int m_iSendDevIdx = 0;
  std::uint64_t rounds = 0;

  // The request that awaits its reply.
  int m_iSendingDevIdx = -1;
  Tag m_iSendCmdIdx = kRead;
  BYTE function = 0;
  BYTE mark = 0;
  DWORD coil = 0;    // its address and value, as an echo has them
  BYTE written = 0;  // the low byte of a register's new value
  kit::FrameFinder finder{255};

  int count() const { return static_cast<int>(boards.size()); }
};
using Port = VarnelPORTPARAM;
using Board = VarnelDEVDEF;

void MakeVarnelPollCommand(int commid, const Port& port, int board, RequestType type);
// A good reply of the board that was asked, without header and check.
void VarnelPortDataProcess(int commid, Port& port, int board, Bytes reply);

// For the workshop: a read of any registers, and the calibration of an AI-AO board at address 1
// whose outputs are wired to its inputs.
void make_test_cmd(int commid, BYTE addr, BYTE bFuncCode, WORD wRegNo, WORD regNum);
void simulator_jiaozhun(int commid);

// Seals the frame and queues it; a command brings its mark among the waiting ones.
bool QueueRequest(int commid, kit::Buffer buffer, Tag tag, site::Frame& frame, BYTE mark = 0,
                  WORD pause = 0);
void PrintEntry(Tag tag, const site::Frame& frame);

}  // namespace varnel
