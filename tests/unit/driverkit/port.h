// One open port with points, whose frames can be read as hex and whose clock the test moves.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <initializer_list>
#include <string>
#include <vector>

#include "base/time/xtime.h"
#include "driverkit/line/values.h"
#include "driverkit/setup/pairmemory.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/askers.h"

inline std::string Hex(kit::Bytes bytes) {
  std::string text;
  for (BYTE byte : bytes) {
    // Room for a space, two digits and the terminating zero.
    char part[4];
    std::snprintf(part, sizeof part, text.empty() ? "%02X" : " %02X", byte);
    text += part;
  }
  return text;
}

// Reads two digits at every third position, so "01 0A" gives 1 and 10. Bytes must be one character
// apart, a lone last digit is dropped, and std::stoi throws where it finds no hex digit.
inline std::vector<BYTE> Unhex(const std::string& text) {
  std::vector<BYTE> bytes;
  for (std::size_t at = 0; at + 1 < text.size(); at += 3)
    bytes.push_back(static_cast<BYTE>(std::stoi(text.substr(at, 2), nullptr, 16)));
  return bytes;
}

// The port's state is global, so it is reset before and after each test. The port points into the
// vectors ai, di and pi: a test that resizes one of them leaves a dangling pointer.
class OnePort : public ::testing::Test {
 protected:
  static constexpr int kPort = 0;
  static constexpr double kStart = 1700000000;

  OnePort() {
    ResetSharedState();
    ForgetControls();
    kit::ForgetPair(kPort);
    SetTestClock(kStart);
    MaxPortNum = 1;
    // This unit is the one that sends; with 0 here the polling stops.
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    SioParam[kPort].OpenFlag = kPortOpen;
    SioParam[kPort].m_psVelox = &velox;
    velox.RetryTime = 1;
    velox.Retry = 1;
    velox.AiPtr = ai.data();
    velox.AiNum = static_cast<WORD>(ai.size());
    velox.DiPtr = di.data();
    velox.DiNum = static_cast<WORD>(di.size());
    velox.PiPtr = pi.data();
    velox.PiNum = static_cast<WORD>(pi.size());
    // With both factors at 1 a value written as 5 also reads as 5.
    for (AI_DEF& point : ai) point.fFactor = point.fSecondFac = 1;
    for (PI_DEF& point : pi) point.fFactor = point.fSecondFac = 1;
  }
  ~OnePort() override {
    PortWriteDataFree(kPort);
    ResetSharedState();
    SetTestClock(-1);
  }

  // A failed ASSERT_TRUE leaves only this function; the test itself runs on.
  void Queue(int buffer, std::initializer_list<BYTE> bytes, WORD pause = 0) {
    ASSERT_TRUE(PutPollCmdToBuf(kPort, buffer, pause, std::data(bytes),
                                static_cast<int>(bytes.size()), kPort));
  }
  // What left since the last call, frames separated by " | ".
  std::string Sent() {
    // The text is built before the frames are freed. As the call empties the list, a second one
    // returns "" until something new is sent.
    std::string text;
    for (const WR_DATA* frame = SioParam[kPort].WriteData; frame != nullptr; frame = frame->Next)
      text += (text.empty() ? "" : " | ") + Hex({frame->MsgData, frame->MsgLen});
    PortWriteDataFree(kPort);
    return text;
  }

  SIO_PARAM_VELOX_DEF velox{};
  std::vector<AI_DEF> ai = std::vector<AI_DEF>(8);
  std::vector<DI_DEF> di = std::vector<DI_DEF>(8);
  std::vector<PI_DEF> pi = std::vector<PI_DEF>(4);
};
