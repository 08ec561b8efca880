// Ports whose drivers note what the routing hands them.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "records/driverrows.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/askers.h"

// Fixture that points the global driver table and port parameters at its own rows and blocks, so
// that routing code runs without real drivers. Tests open ports with SetDriver and then compare
// `calls`, which keeps the order of the driver calls.
class Station : public ::testing::Test {
 protected:
  // Rows of the driver table.
  enum { kNone, kCountsFromOne, kCountsFromZero, kSlave, kNoSlots, kProtectionHost, kPassThrough };
  struct Call {
    std::string slot;
    int port;
    // Holds the raw message for controls, set points and interlocks, but picked values for the
    // others: command, value and result for "write", PortIdx and MsgType for "up" and "down".
    std::vector<int> bytes;
    bool operator==(const Call&) const = default;
  };
  static inline std::vector<Call> calls;
  // A driver may act at once on the control that it is given.
  static inline std::function<void(int port, int step, int operation)> onControl;

  static void Note(const char* slot, int port, const unsigned char* buf, int len) {
    calls.push_back({slot, port, {buf, buf + len}});
  }

  Station() {
    ResetSharedState();
    ForgetControls();
    SetPathRoot(::testing::TempDir());
    SetTestClock(1700000000);
    calls.clear();
    onControl = nullptr;
    for (int row : {kCountsFromOne, kCountsFromZero, kSlave}) {
      rows_[row].YkYtProcess = [](int port, unsigned char* buf, int len) {
        Note("control", port, buf, len);
        // Bytes 8 and 9 follow two 4-byte numbers, the port and the point, and carry step and
        // operation.
        if (onControl) onControl(port, buf[8], buf[9]);
      };
      rows_[row].AoCtrlProcess = [](int port, unsigned char* buf, int len) {
        Note("set point", port, buf, len);
      };
      rows_[row].MakeWuFangCommand = [](int port, unsigned char* buf, int len) {
        Note("interlock", port, buf, len);
      };
      rows_[row].WriteOperationProcess = [](int port, int command, int value, int result) {
        calls.push_back({"write", port, {command, value, result}});
      };
      rows_[row].VeloxCmdProcess = [](int port, RTUMSG* msg, BOOL up) {
        calls.push_back({up ? "up" : "down", port, {msg->PortIdx, msg->MsgType}});
      };
    }
    FunCallPtr = rows_.data();
    rows_[2].ControlBase = 0;
    // Copied only after the loop has filled the slots, so both special rows note their calls like
    // the rows they come from; the role is set on the copy alone.
    rows_[kProtectionHost] = rows_[kSlave];
    rows_[kProtectionHost].Role = ROLE_PROTECTION_HOST;
    rows_[kPassThrough] = rows_[kCountsFromOne];
    rows_[kPassThrough].Role = ROLE_IEC61850_PASS_THROUGH;
    MaxPortNum = kPorts;
    for (int port = 0; port < kPorts; ++port) {
      SioParam[port].MasterPort = SioParam[port].CurrentPort = static_cast<BYTE>(port);
      // The global table keeps plain pointers into blocks_, so the vector must not grow or shrink
      // during a test.
      SioParam[port].m_psVelox = &blocks_[port];
      blocks_[port].ProvYkYtMsg.m_iTimeOut = 10;
      blocks_[port].ProvWriteOperationMsg.m_iTimeOut = 10;
    }
  }
  ~Station() override {
    // Members are destroyed after this body, so the global pointer is cleared while rows_ still
    // exists.
    FunCallPtr = nullptr;
    ResetSharedState();
    SetTestClock(-1);
  }

  void SetDriver(int port, int row, PORT_TYPE type = PORT_COLLECTING) {
    // The row is an index into rows_, taken from the enum above.
    SioParam[port].ProtocolIdx = static_cast<BYTE>(row);
    SioParam[port].OpenFlag = kPortOpen;
    blocks_[port].PortType = type;
  }
  PROV_YKYT_DEF& Pending(int port) { return blocks_[port].ProvYkYtMsg; }
  PROV_WRITEOPERATION_DEF& PendingWrite(int port) { return blocks_[port].ProvWriteOperationMsg; }

  static constexpr int kPorts = 8;

 private:
  std::array<FUNCTION_CALL, kDriverRows> rows_{};
  std::vector<SIO_PARAM_VELOX_DEF> blocks_{kPorts};
};
