// Several entrances whose gates have the same numbers.
#include <arpa/inet.h>

#include "drivers/gates/gates.h"
#include "gatebench.h"
#include "records/offlinedata.h"

namespace {

using testing::HasSubstr;

std::string Posted(const std::string& target, const std::string& body) {
  return "POST " + kApi + target + " HTTP/1.1\r\nContent-Length: " + std::to_string(body.size()) +
         "\r\n\r\n" + body;
}

// --- what clouds command and hear ---

// Turnstiles at the ports 0 and 1 belong to the cloud at port 2, and port 3 takes its commands to
// them. The same with the ports 4 to 6, with one entrance. Port 7 passes all on to a platform.
class Entrances : public testing::Test {
 protected:
  Entrances() {
    for (const int cloud : {2, 5}) initCpsbSmzzjMqttPacketDataInfo(cloud);
    for (const int commid : {0, 1, 4, 7})
      SioParam[commid].NetCommIpAddr = inet_addr(("10.0.0." + std::to_string(commid)).c_str());
  }

  BenchPort cloud() const {
    return {.protocol = "MQTTPUBSUB",
            .forwarding = true,
            .link = "1883,10.0.0.8,3,0,0.0.0.0,0",
            .driver = &idle};
  }
  // With the number 0 it tells none.
  void registers(int commid, const std::string& gate, int number,
                 const std::string& kind = "GateType=3&GateDirection=0") {
    const std::string numbers =
        number == 0 ? "" : "&GatePort=" + std::to_string(number) + "&GateChannel=2";
    bench.say("GET " + kApi + "/reg?RegionNo=R&RegionType=1&" + kind + "&GateNo=" + gate + numbers +
                  "&HttpServerPort=900 HTTP/1.1\r\n\r\n",
              commid);
    EXPECT_THAT(bench.nextBody(commid), HasSubstr("注册成功"));
  }
  // None has spoken since, and the ports that take commands have their own addresses again.
  void restart() {
    CPSBSMZZJReadGlobalConfig();
    for (const int commid : {3, 6}) {
      bench.port(commid).downlink.lastHeard = {};
      SioParam[commid].NetCommIpAddr = inet_addr("10.0.0.9");
    }
  }
  // The device number with which a passage goes up; 0 for none.
  int passes(int commid, const std::string& gate) {
    bench.say(Posted("/endx", R"({"BaseInfo":{"GateNo":")" + gate + R"(","status":0}})"), commid);
    return heard(commid < 2 ? 2 : 5);
  }
  static int heard(int cloud) {
    CPSBSMZZJ_MQTT_PACKET_DEF packet{};
    if (DelGetOfflineCpsbSmzzjMqttPacketData(cloud, &packet) == 0) return 0;
    std::free(packet.ptrCpsbSmzzjMqttPacketData);
    return packet.iSensor_device_id;
  }
  // The turnstile that a cloud opens with that device number.
  std::string opens(int cloud, int number) {
    const std::string text = R"({"sensor_device_id":)" + std::to_string(number) +
                             R"(,"port_id":2,"messageType":401,"pdata":[{"type":"1"}]})";
    SetOfflineCpsbSmzzjMqttPacketData(cloud, cloud + 1, 1, 0, number, 2, "m", text.data(),
                                      text.size());
    bench.run(60ms);
    bench.open(cloud + 1);
    const std::string request = bench.next(cloud + 1);
    bench.reply(R"([{"Code":"00000"}])", cloud + 1);
    EXPECT_EQ(heard(cloud), number);
    const std::size_t host = request.find("Host:");
    return host == request.npos ? "nothing" : request.substr(host + 5, 8);
  }

  const FUNCTION_CALL idle{.Timer = [](int) {}};
  GateBench bench{{GateLine{3, false, 1}, GateLine{3, false, 1}, cloud(), GateLine{3, true, 1},
                   GateLine{6, false, 1}, cloud(), GateLine{6, true, 1}, GateLine{9, false, 0},
                   GateLine{8, true, 0}}};
};

TEST_F(Entrances, EachCloudOpensAndHearsItsOwnTurnstiles) {
  registers(0, "T1", 1);
  registers(1, "T2", 2);
  registers(4, "T1", 5);
  registers(7, "T1", 7);
  for (const bool restarted : {false, true}) {
    if (restarted) {
      EXPECT_EQ(bench.list("/opt/reg_cpsbsmzzj_data"),
                "1,T1,1,3,2,0,900,10.0.0.0\n2,T2,2,3,2,0,900,10.0.0.1\n"
                "5,T1,5,3,2,0,900,10.0.0.4\n8,T1,7,3,2,0,900\n");
      CPSBSMZZJReadGlobalConfig();
    }
    EXPECT_EQ(passes(0, "T1"), 1);
    EXPECT_EQ(passes(4, "T1"), 5);
    EXPECT_EQ(passes(4, "T2"), 0);
    EXPECT_EQ(passes(1, "T2"), 2);  // the last one to speak
    EXPECT_EQ(opens(2, 1), "10.0.0.0");
    EXPECT_EQ(opens(2, 2), "10.0.0.1");
    EXPECT_EQ(opens(5, 5), "10.0.0.4");
  }
}

// The list is an older version's, which kept one gate of each number.
TEST_F(Entrances, ATurnstileThatAnotherCloudsHasReplacedInTheListIsNoOther) {
  bench.write("/opt/reg_cpsbsmzzj_data", "5,T1,5,3,2,0,900,10.0.0.4\n2,T2,2,3,2,0,900,10.0.0.1\n");
  CPSBSMZZJReadGlobalConfig();
  EXPECT_EQ(passes(1, "T2"), 2);
  EXPECT_EQ(opens(2, 1), "nothing");
  registers(0, "T1", 1);
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
}

TEST_F(Entrances, ATurnstileThatHasToldNoNumbersMayHaveAnyOfItsClouds) {
  registers(4, "T1", 0);
  registers(0, "T1", 5);
  EXPECT_EQ(opens(5, 1), "10.0.0.4");
  EXPECT_EQ(opens(2, 1), "nothing");

  restart();
  EXPECT_EQ(opens(5, 1), "10.0.0.4");
}

// Port 1 is a spare one, or its turnstile has told nothing yet.
TEST_F(Entrances, TheOnlyTurnstileThatIsKnownNeedsNoNumbers) {
  registers(0, "T1", 0);
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
  restart();
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
}

TEST_F(Entrances, ATurnstileThatHasToldNoNumbersIsNoneThatHasNotRegisteredYet) {
  registers(0, "T1", 0);
  registers(4, "T1", 5);
  testing::internal::CaptureStdout();
  EXPECT_EQ(opens(2, 2), "nothing");
  EXPECT_THAT(
      testing::internal::GetCapturedStdout(),
      HasSubstr("port 4: a command has failed: no gate has registered with its numbers, and "
                "port 2 has heard none yet"));
  registers(1, "T2", 2);
  EXPECT_EQ(opens(2, 2), "10.0.0.1");
  EXPECT_EQ(opens(2, 1), "nothing");  // T1, or a third one
}

TEST_F(Entrances, OneServerForAllEntrancesNeedsNoNumbers) {
  SioParam[1].NetCommIpAddr = SioParam[0].NetCommIpAddr;
  registers(0, "T1", 0);
  registers(1, "T2", 0);
  registers(4, "T1", 5);
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
}

// Its numbers are known from an older version's list, which had no addresses. But nobody else may
// call at its port.
TEST_F(Entrances, ATurnstileThatHasNotSpokenYetIsNoOther) {
  bench.write("/opt/reg_cpsbsmzzj_data", "1,T1,1,3,2,0,900\n2,T2,0,3,0,0,900\n5,T1,5,3,2,0,900\n");
  restart();
  registers(1, "T2", 0);
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
  registers(4, "T1", 5);
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
}

TEST_F(Entrances, AGateIsTheSameAtEachPortOfItsCloud) {
  registers(0, "T1", 1);
  registers(1, "T1", 1);
  EXPECT_EQ(bench.list("/opt/reg_cpsbsmzzj_data"), "2,T1,1,3,2,0,900,10.0.0.1\n");
  EXPECT_EQ(passes(0, "T1"), 1);
  EXPECT_EQ(opens(2, 1), "10.0.0.0");
}

// The list keeps the old one, and its entrance lets in the new one's address. The old one may stand
// at another entrance now, under another number.
TEST_F(Entrances, AnExchangedTurnstileIsNotOpenedAtItsNewPlace) {
  const std::string old = "1,OLD,1,3,2,0,900,10.0.0.1\n", moved = "2,T2,2,3,2,0,900,10.0.0.1\n";
  for (const std::string& list : {old, old + moved, moved + old}) {
    SCOPED_TRACE(list);
    bench.write("/opt/reg_cpsbsmzzj_data", list);
    restart();
    if (list != old) {
      EXPECT_EQ(opens(2, 1), "nothing");
    }
    registers(0, "NEW", 1);
    if (list != old) passes(1, "T2");
    EXPECT_EQ(opens(2, 1), "10.0.0.0");
    restart();
    EXPECT_EQ(opens(2, 1), "10.0.0.0");
  }
}

// The gateway was restarted, and none has spoken yet.
TEST_F(Entrances, TurnstilesStayWhereTheyWereWhenTheirPortsChange) {
  const std::string second = "2,T2,2,3,2,0,900,10.0.0.1\n";
  const struct {
    const char* what;
    std::string list;
    Texts servers;
  } cases[] = {
      {"another port came in front", "1,T1,1,3,2,0,900,10.0.0.1\n", {"10.0.0.1"}},
      {"two lines changed places",
       "1,T1,1,3,2,0,900,10.0.0.1\n2,T2,2,3,2,0,900,10.0.0.0\n",
       {"10.0.0.1", "10.0.0.0"}},
      {"it has spoken at both entrances",
       "2,T1,1,3,2,0,900,10.0.0.0\n" + second,
       {"10.0.0.0", "10.0.0.1"}},
      {"its line has a new address",
       "1,T1,1,3,2,0,900,10.0.0.5\n" + second,
       {"10.0.0.5", "10.0.0.1"}},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.what);
    bench.write("/opt/reg_cpsbsmzzj_data", row.list);
    restart();
    int number = 0;
    for (const std::string& server : row.servers) EXPECT_EQ(opens(2, ++number), server);
  }
}

// Its numbers were the old one's, or others.
TEST_F(Entrances, AnExchangedTurnstileHasOnlyTheNumbersThatItTells) {
  for (const int number : {0, 5}) {
    SCOPED_TRACE(number);
    bench.write("/opt/reg_cpsbsmzzj_data",
                "1,OLD,1,3,2,0,900,10.0.0.7\n2,T2,2,3,2,0,900,10.0.0.1\n");
    restart();
    registers(0, "NEW", number);
    EXPECT_EQ(opens(2, 1), "nothing");
    EXPECT_EQ(opens(2, 2), "10.0.0.1");
  }
}

TEST_F(Entrances, EachHasItsFirstGateForTheEntry) {
  for (const int commid : {0, 4})
    for (const char* gate : {"A", "B"}) registers(commid, gate, 1, "GateType=1");
  EXPECT_EQ(bench.list("/opt/reg_cpsbsmzzj_data"),
            "1,A,1,1,2,0,900,10.0.0.0\n1,B,1,1,2,1,900,10.0.0.0\n"
            "5,A,1,1,2,0,900,10.0.0.4\n5,B,1,1,2,1,900,10.0.0.4\n");
}

// --- whose key a status is signed with ---

struct Sites {
  int version;  // -1: CPSB
  bool samePlatform;
};

class Status : public testing::TestWithParam<Sites> {
 protected:
  void fetchKey(int commid, const std::string& key) {
    const int platform = GetParam().samePlatform ? 1 : commid + 1;
    bench.say("GET " + kApi + "/gsk?RegionNo=R&GateNo=I1&GateType=1 HTTP/1.1\r\n\r\n", commid);
    EXPECT_THAT(bench.next(platform), HasSubstr("/gsk"));
    bench.reply(R"({"Code":"00000","Content":")" + key + "\"}", platform);
    EXPECT_THAT(bench.next(commid), HasSubstr(key));
  }
  bool believes(int commid, const std::string& key) {
    // Of "I1", "1", "t" and the key.
    const std::string signature =
        key == "K0" ? "15592f813c81eb12222a16d5cb2f6996" : "1a3f2caa3f73268ad2636275bdc61006";
    bench.say(Posted("/ugs", R"({"Md5Info":")" + signature +
                                 R"(","BaseInfo":{"GateNo":"I1","Status":1,"UpdateTime":"t"}})"),
              commid);
    return bench.nextBody(commid).find("设备状态接收成功") != std::string::npos;
  }

  GateBench bench{{GateLine{2, false, GetParam().version}, GateLine{1, true, GetParam().version},
                   GateLine{GetParam().samePlatform ? 2 : 4, false, GetParam().version},
                   GateLine{3, true, GetParam().version}}};
};

TEST_P(Status, IsBelievedWithTheKeyOfItsOwnEntrance) {
  const bool same = GetParam().samePlatform;
  fetchKey(0, "K0");
  EXPECT_TRUE(believes(0, "K0"));
  EXPECT_TRUE(believes(2, "K0"));  // no key has come through this port yet
  fetchKey(2, "K2");
  EXPECT_TRUE(believes(0, "K0"));
  EXPECT_TRUE(believes(2, "K2"));
  // Gates of one platform may use each other's ports.
  EXPECT_EQ(believes(0, "K2"), same);
  EXPECT_EQ(believes(2, "K0"), same);
}

INSTANTIATE_TEST_SUITE_P(Entrances, Status,
                         testing::Values(Sites{-1, false}, Sites{-1, true}, Sites{0, false},
                                         Sites{0, true}));

}  // namespace
