// What a CAN port knows of its devices, and what the driver's files ask of each other.
//
// A message on the socket is a count of frames, and each frame behind its length: address byte,
// type, data. Values and settings come in nine segments of seven bytes.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "driverkit/devices/schedule.h"
#include "drivers/protection/errand.h"
#include "drivers/protection/relayport.h"

namespace dvpcan {

using kit::Bytes;

inline constexpr int kStatesOfDevice = 64;
inline constexpr BYTE kGood = 0x11;

// A device says in its acknowledgement which of these it has got.
enum Code : BYTE {
  kSelectTrip = 0xB6,
  kTrip = 0xB7,
  kSelectClose = 0xB8,
  kClose = 0xB9,
  kResetTaken = 0xC1,
};

// An entry of a template.
struct CAN20ADBINFO {
  BYTE m_u8Id = 0;  // the word's place, or the bit's number
  WORD m_u8FixType = 0;
  float m_u8FixCoff = 0;
};
using Table = std::vector<CAN20ADBINFO>;

struct Segments {
  std::array<BYTE, 64> bytes{};
  int next = 0;
};

struct CAN20ADEVDEF {
  int index = 0;
  int iSNO = 0;  // the station on the bus
  int deviceNO = 0;
  int m_iProvAddr = 0;
  std::string m_szDeviceTpye;
  int m_iAiBeginPntNo = 0;
  Table m_pAiDbInfo, m_pFixDbInfo, m_pCtrlDbInfo;

  Segments values, settings;
  bool askedAgain = false;  // since its last turn
  int acknowledgement = 0;  // the code of the one that a control waits for
  BYTE control = 0;         // its mark
};
using Device = CAN20ADEVDEF;

struct CAN20APORTDEF {
  int commid = 0;
  SIO_PARAM_VELOX_DEF* m_psVelox = nullptr;
  kit::StatusPoints status;
  bool echoMode = false;
  std::vector<Device> m_psDevice;
  kit::Rotation turns;
  kit::ControlsUnderWay controls{protection::kErrand};
  int iSendDevIdx = -1;
  double RecvDataTime = 0;
  int m_iVeloxCommid = -1;  // the link whose host has asked last

  unsigned endedConnections = 0;
  int framesLeft = 0;              // of the message
  std::vector<BYTE> m_au8RecvBuf;  // the frame that has begun, behind its length

  void forgetMessage() {
    framesLeft = 0;
    m_au8RecvBuf.clear();
  }
};
using Port = CAN20APORTDEF;

// requests.cpp
void Poll(const Port& port, Device& device, bool again);
void ForgetEndedConnection(Port& port);
// To the device by its number, in a frame of type 88h. False: there is no room.
bool Command(const Port& port, const Device& device, WORD value, BYTE code, BYTE check,
             kit::Buffer buffer, WORD pause, const protection::Errand& errand);
bool AskReset(const Port& port, const Device& device);
inline constexpr WORD kPause = 100;
inline constexpr int kWrite = 1;  // an errand's kind: it changes a setting

// settings.cpp
void CAN20AFixDataProcess(const Port& port, const Device& device, Bytes words);

}  // namespace dvpcan
