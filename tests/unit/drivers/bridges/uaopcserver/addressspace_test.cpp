// The address space and its handlers, on a server that is never started.
#include <gtest/gtest.h>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/bridges/uaopcserver/port.h"
#include "point/tables.h"
#include "port/silence.h"
#include "records/state.h"
#include "support/portbench.h"

using namespace uaopcserver;
using ua::Variant;

namespace {

// Port 1 has the points, and a driver block because it is an idle port of this driver.
struct UaOpcServer : testing::Test {
  static BenchPort Port(bool forwarding) {
    return {.protocol = "UAOPCSERVER",
            .settings = "0,0,256,end",
            .forwarding = forwarding,
            .fixes = 2,
            .sams = 1};
  }
  void build() {
    UAOPCSERVERDEVDEF& device = PortOf(1)->m_psDevices.emplace_back();
    device.allowaiwriteflag = device.allowdiwriteflag = device.allowfixwriteflag = 1;
    device.allowsamwriteflag = 1;
    BuildAddressSpace(1, 0, *server);
  }
  Variant read(const char* id) {
    Variant value;
    UA_Server_readValue(*server, {1, id}, value);
    return value;
  }
  ua::Status write(const char* id, const Variant& value) {
    return UA_Server_writeValue(*server, {1, id}, value);
  }

  PortBench bench{{Port(false), Port(true)}};
  SIO_PARAM_VELOX_DEF &collected = *SioParam[0].m_psVelox, &served = *SioParam[1].m_psVelox;
  ua::ServerPtr server{UA_Server_new()};
};

}  // namespace

TEST_F(UaOpcServer, WritesTakeTheWayOfCollectedValues) {
  AiTable(collected)[0].fSecondFac = 2;
  DiTable(collected)[0].bInvertFlag = 1;
  FixTable(collected)[1].fixdatatype = 2;
  build();
  const struct {
    const char* id;
    Variant written;
    ua::Status status;
    Variant read;
  } rows[] = {
      {"002_001a0001", Variant::Float(12.5), ua::kGood, Variant::Float(25)},
      {"002_001a0001", Variant::Double(1e300), ua::kBadOutOfRange, Variant::Float(25)},
      {"002_001a0001", {}, ua::kBadTypeMismatch, Variant::Float(25)},
      {"002_001d0001", Variant::Boolean(false), ua::kGood, Variant::Boolean(true)},
      {"002_001p0001", Variant::Float(1), ua::kBadWriteNotSupported, Variant::Float(0)},
      {"002_001s0001", Variant::Double(4), ua::kGood, Variant::Float(4)},
      {"002_001f0001", Variant::Float(1.5), ua::kGood, Variant::Float(1.5)},
      {"002_001f0001", Variant::Boolean(true), ua::kBadTypeMismatch, Variant::Float(1.5)},
      {"002_001f0002", Variant::Boolean(true), ua::kGood, Variant::Boolean(true)},
      {"002_001f0002", Variant::Float(0), ua::kBadTypeMismatch, Variant::Boolean(true)},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(write(row.id, row.written), row.status) << row.id;
    EXPECT_EQ(read(row.id), row.read) << row.id;
  }
  EXPECT_EQ(+FixTable(collected)[1].fixdatatype, 2);
  EXPECT_EQ(+SioParam[1].Status, 1);
  bench.setDigital(1, 2);  // a double point that is off
  EXPECT_EQ(read("002_001d0002"), Variant::Boolean(false));
}

TEST_F(UaOpcServer, ASilentDevicesValueIsTheLastUsableOne) {
  build();
  Variant value;
  bench.setAnalog(0, 5);
  EXPECT_EQ(UA_Server_readValue(*server, {1, "002_001a0001"}, value), ua::kGood);
  kit::MarkInvalid(0, PNT_AI, 0, 1);
  EXPECT_EQ(UA_Server_readValue(*server, {1, "002_001a0001"}, value),
            ua::kUncertainLastUsableValue);
  EXPECT_EQ(value, Variant::Float(5));
  EXPECT_EQ(UA_Server_readValue(*server, {1, "002_001f0001"}, value), ua::kGood);
}

TEST_F(UaOpcServer, ItsPortIsSilentWhenNobodyReads) {
  build();
  for (int minute = 0; minute < 15; ++minute) {
    if (minute < 10) read("002_001a0001");
    EXPECT_EQ(FallsSilent(1, TimeEx2()), minute == 11) << minute;
    AdvanceTestClock(60);
  }
}

TEST_F(UaOpcServer, EntriesWithoutAPointOfTheirOwnGetNoVariable) {
  ProvAiTable(served)[1].PntNo = 0;
  ProvAiTable(served)[2].PntNo = 32;
  ProvAiTable(served)[3].PortNo = 999;
  build();
  for (const char* id : {"002_001a0002", "002_001a0033", "002_1000a0004"})
    EXPECT_EQ(read(id), Variant{}) << id;
  for (const char* id : {"002_001a0001", "002_001a0005"})
    EXPECT_EQ(read(id), Variant::Float(0)) << id;
}

TEST_F(UaOpcServer, AGatewayObjectOfTheTypeStartsWithItsStatusOn) {
  build();
  ua::NodeId made;
  ASSERT_EQ(
      UA_Server_addObjectNode(*server, {{}, 85, 35, {1, "Another"}, zovivarTypeId}, {}, &made),
      ua::kGood);
  std::vector<ua::NodeId> found;
  for (const char* name : {"Status", "ManufacturerName", "ModelName"})
    UA_Server_translateBrowsePathToNodeIds(*server, made, {{.name = {1, name}}}, found);
  ASSERT_EQ(found.size(), 2U);  // the mandatory ones
  Variant status;
  UA_Server_readValue(*server, found[0], status);
  EXPECT_EQ(status, Variant::Boolean(true));
}

TEST(UaOpcServerPorts, OnlyTheFirstServerTakesTheStandardPort) {
  const BenchPort idle{.protocol = "UAOPCSERVER", .settings = "0,0,0,end"};
  PortBench bench{{idle, idle, idle}};
  for (const int commid : {1, 1, 2})
    PortOf(commid)->m_psDevices.emplace_back().uaopcserver_listenport = 5000 + commid;
  EXPECT_EQ(ListenPortOf(1, 0), 4840);
  EXPECT_EQ(ListenPortOf(1, 1), 5001);
  EXPECT_EQ(ListenPortOf(2, 0), 5002);
}
