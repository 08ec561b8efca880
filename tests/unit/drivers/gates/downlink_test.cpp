// A turnstile at port 0, its cloud at port 1, and port 2 to post the cloud's commands to it.
#include <arpa/inet.h>

#include "driverkit/packets.h"
#include "drivers/gates/gates.h"
#include "gatebench.h"
#include "records/offlinedata.h"

namespace {

using testing::HasSubstr;

class Downlink : public testing::Test {
 protected:
  Downlink() { initCpsbSmzzjMqttPacketDataInfo(1); }

  static void order(int type, const std::string& entry, bool last = true, int from = 1) {
    const std::string text = R"({"sensor_device_id":1,"port_id":2,"messageType":)" +
                             std::to_string(type) + R"(,"pdata":[)" + entry + "]}";
    SetOfflineCpsbSmzzjMqttPacketData(from, 2, last, 0, 1, 2, "m", text.data(), text.size());
  }
  // "<kind><. when it ends its message> <text>" of each packet for the cloud.
  static Texts uploaded() {
    Texts all;
    for (CPSBSMZZJ_MQTT_PACKET_DEF p{}; DelGetOfflineCpsbSmzzjMqttPacketData(1, &p) > 0;) {
      all.push_back(std::to_string(p.iDataType) + (p.bLastFlag ? ". " : " ") +
                    p.ptrCpsbSmzzjMqttPacketData);
      std::free(p.ptrCpsbSmzzjMqttPacketData);
    }
    return all;
  }

  const FUNCTION_CALL idle{.Timer = [](int) {}};
  GateBench bench{{GateLine{2, false, 1},
                   BenchPort{.protocol = "MQTTPUBSUB",
                             .forwarding = true,
                             .link = "1883,10.0.0.8,3,0,0.0.0.0,0",
                             .driver = &idle},
                   GateLine{2, true, 1}}};
  const std::string open = R"({"type":"1"})", refused = R"(5. [{"Code":"00001"}])";
};

TEST_F(Downlink, AControlThatHasWaitedIsRefusedAndFaceDataStays) {
  bench.close(2);
  order(401, open);
  order(101, R"({"userId":"u"})");
  bench.run(31s);
  bench.open(2);
  EXPECT_EQ(uploaded(), Texts{refused});
  EXPECT_EQ(Target(bench.next(2)), "/pic");
  bench.reply(R"([{"Code":"00000"}])", 2);
  EXPECT_EQ(uploaded(), Texts{R"(3. [{"Code":"00000"}])"});
  EXPECT_EQ(bench.next(2), "");
}

TEST_F(Downlink, AnUnansweredControlIsNotMadeAnew) {
  order(401, open);
  for (int sends = 0; sends < 3; ++sends) {
    EXPECT_EQ(Target(bench.next(2)), "/dctl");
    bench.run(2s);
    bench.open(2);
  }
  EXPECT_EQ(bench.next(2), "");
  EXPECT_EQ(uploaded(), Texts{refused});
}

TEST_F(Downlink, WhatCannotBeSentBlocksNothing) {
  order(401, open, true, 0);
  order(101, R"({"picture":")" + std::string(17000, 'A') + "\"}");
  order(401, R"({"type":1})");
  order(301, R"({"userId":"u","type":"1"})", false);
  order(999, open);
  EXPECT_EQ(Target(bench.next(2, 300ms)), "/uctl");
  bench.reply(R"({"Code":"00000"})", 2);
  EXPECT_EQ(bench.next(2), "");
  EXPECT_EQ(uploaded(), (Texts{R"(3. [{"Code":"00001"}])", refused,
                               R"(4 [{"Code":"00000","userId":"u"}])", "0. []"}));
}

TEST_F(Downlink, OnlyARegisteredGateDrawsItToItself) {
  const std::string record = R"({"BaseInfo":{"GateNo":"T","status":0}})";
  order(401, open);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.9:80\r\n"));
  bench.post("/endx", record);
  bench.post("/msgsts", "{}");
  EXPECT_EQ(SioParam[2].OpenFlag, kPortOpen);
  EXPECT_EQ(uploaded(), Texts{});

  bench.get("/reg?RegionNo=R&RegionType=1&GateNo=T&GateType=3&GateDirection=0");
  EXPECT_NE(SioParam[2].OpenFlag, kPortOpen);
  EXPECT_EQ(uploaded(), Texts{refused});  // the one before may have carried it out
  CPSBSMZZJReadGlobalConfig();            // as after a restart
  SioParam[0].NetCommIpAddr = inet_addr("10.0.0.2");
  bench.post("/endx", record);
  EXPECT_EQ(uploaded(), Texts{"1. " + record});
  bench.open(2);
  order(401, open);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.2:80\r\n"));
}

}  // namespace
