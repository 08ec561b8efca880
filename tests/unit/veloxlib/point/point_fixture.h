// A front end of a few ports with point tables and a clock that stands still.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <vector>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "point/untold.h"
#include "records/driverrows.h"
#include "records/state.h"
#include "records/upward.h"

// Row counts for AddPort. The settings table gets groups + 1 sets of fix rows, so fix = 3 and
// groups = 2 make nine.
struct TABLES {
  int ai = 0, di = 0, pi = 0, sam = 0, fix = 0, groups = 1;
};

class PointFixture : public ::testing::Test {
 protected:
  static constexpr double kNow = 1'700'000'000;

  PointFixture() {
    ResetSharedState();
    SetTestClock(kNow);
    MaxPortNum = kMaxPorts;
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    TwinSentAt = 0;
  }
  ~PointFixture() override {
    // This body runs before the members are destroyed, so links and shared pointers go while
    // owned_ and drivers_ still exist.
    for (int port = 0; port < kMaxPorts; ++port) ForgetPointLinks(port);
    FunCallPtr = nullptr;
    ResetSharedState();
    SetTestClock(-1);
  }

  SIO_PARAM_VELOX_DEF& AddPort(int port, PORT_TYPE type, TABLES tables) {
    auto& velox = *Own<SIO_PARAM_VELOX_DEF>(1);
    // Only the row type differs between the two kinds of port; the reader has to pick the same one
    // by PortType.
    const bool serves = type == PORT_FORWARDING;
    velox.PortType = type;
    velox.AiNum = tables.ai;
    velox.DiNum = tables.di;
    velox.PiNum = tables.pi;
    velox.SamNum = tables.sam;
    velox.FixNum = tables.fix;
    velox.FixGroupNum = tables.groups;
    velox.AiPtr = serves ? Table<PROV_AI_PNT>(tables.ai) : Table<AI_DEF>(tables.ai);
    velox.DiPtr = serves ? Table<PROV_DI_PNT>(tables.di) : Table<DI_DEF>(tables.di);
    velox.PiPtr = serves ? Table<PROV_PI_PNT>(tables.pi) : Table<PI_DEF>(tables.pi);
    velox.SamPtr = serves ? Table<PROV_AI_PNT>(tables.sam) : Table<SAM_DEF>(tables.sam);
    const int settings = tables.fix * (tables.groups + 1);
    velox.FixPtr = serves ? Table<PROV_FIX_PNT>(settings) : Table<FIX_DEF>(settings);
    if (serves) {
      // Only forwarding ports get event queues here, so a test that reads events from a queue must
      // ask such a port.
      velox.ProvSoeBuf.ptrProvSoe = Own<SOE_DEF>(kProvQueueSoes);
      velox.ProvSoaBuf.ptrProvSoa = Own<SOA_DEF>(kProvQueueEvents);
    }
    SioParam[port].m_psVelox = &velox;
    // Each port starts as its own master without a partner. Tests of pairs overwrite these fields
    // afterwards.
    SioParam[port].MasterPort = SioParam[port].SlavePort = SioParam[port].CurrentPort = port;
    return velox;
  }

  // The row of the port's driver, to say there what is true of it.
  FUNCTION_CALL& DriverFor(int port) {
    // Until a test calls this, FunCallPtr isn't set by the fixture. A second call for the port
    // returns the same row with its earlier changes.
    FunCallPtr = drivers_.data();
    SioParam[port].ProtocolIdx = static_cast<BYTE>(port);
    return drivers_[port];
  }

  template <class RECORD>
  RECORD* Own(int count) {
    // make_unique zeroes the array. Growing owned_ moves only the pointers, so rows handed out
    // earlier stay where they are until the fixture ends.
    owned_.push_back(std::make_unique<BYTE[]>(sizeof(RECORD) * count));
    return reinterpret_cast<RECORD*>(owned_.back().get());
  }

  // Links a forwarding point of any kind to its source.
  template <class RECORD>
  static int Link(int port, int point, BYTE kind, int sourcePort, int sourcePoint) {
    // The first pair of numbers names the forwarding row, the second its source; the other fields
    // stay zero.
    RECORD record{};
    record.PortNo = sourcePort;
    record.PntNo = sourcePoint;
    return SetPorvPntMsg(port, point, &record, kind, PNT_PROV_LINK);
  }

 private:
  template <class RECORD>
  void* Table(int count) {
    return count ? Own<RECORD>(count) : nullptr;
  }
  std::vector<std::unique_ptr<BYTE[]>> owned_;
  std::array<FUNCTION_CALL, kDriverRows> drivers_{};
};
