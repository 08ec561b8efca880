// The orvel platform: its documents, and what its commands do.
#include <gmock/gmock.h>

#include "base/bytes.h"
#include "cloudbench.h"
#include "records/state.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

CloudSite Site(std::vector<std::string> devices) {
  return {.devices = std::move(devices),
          .items = {{6, "No7"}},
          .files = {{"inf/orvel.inf", "1,ORVEL,M1,5\r\n"},
                    {"inf/orvel_compatible.inf", "1,ORVEL,M2,6\r\n"}}};
}

std::string Command(const std::string& code, const std::string& arguments = "{}") {
  return R"({"adsid":"GW-01","version":"2.1","cmdsn":"20240301080000)" + code +
         R"(","command_uid":"u","message":)" + arguments + "}";
}

TEST(Orvel, Documents) {
  const struct {
    std::vector<std::string> devices;
    std::string published;
  } cases[] = {
      {{"orvel,1,ads,,7"},
       R"(ads/configreport/7 {"version":2.1,"adstype":"Energy","adsid":"GW-01","ssl":0,)"
       R"("productid":"GW-01","device":{"meterid":"M1","addr":"5","parser":"MODBUS",)"
       R"("protocol":"MODBUS","com":"com1","tagnames":[{"Ua":"1001"},{"0002号遥测点":"1002"},)"
       R"({"Breaker":"2001"},{"0002号遥信点":"2002"},{"Energy":"3001"}]}})"
       "\n"
       R"(ads/heartbeat/7 {"version":2,"message":{"productid":"GW-01","adsid":"GW-01","ssl":"0",)"
       R"("ads_ip":"10.0.0.1","date_send":"2024-03-01 08:00:00"}})"
       "\n"
       R"(ads/meter/7 {"version":2.1,"message":{"data":[)"
       R"({"tagname":"Ua","quality":0,"value":230.5,"time":"2024-03-01 08:00:01"},)"
       R"({"tagname":"0002号遥测点","quality":0,"value":10,"time":"2024-03-01 08:00:01"},)"
       R"({"tagname":"Breaker","quality":0,"value":1,"time":"2024-03-01 08:00:01"},)"
       R"({"tagname":"0002号遥信点","quality":0,"value":0,"time":"2024-03-01 08:00:01"},)"
       R"({"tagname":"Energy","quality":0,"value":1500,"time":"2024-03-01 08:00:01"}]}})"},
      {{"orvel,0", "orvel_compatible,1,ads,,8"},
       R"(ads/meter/8 {"version":1,"message":{"ads_id":"No7","meter_id":"M2","meter_address":"6",)"
       R"("date_send":"2024-03-01 08:00:01","date_collection":"2024-03-01 08:00:01",)"
       R"("data":[{"key":"水位","value":12.345678329467773}]}})"},
  };
  for (const auto& [devices, published] : cases) {
    CloudBench bench{Site(devices)};
    SetText(DsDedurizuvu.FendMsg.SetTcpIpAddr[0], "10.0.0.1");
    bench.run(1020ms);
    EXPECT_EQ(bench.published(), published);
  }
}

TEST(Orvel, TheTagsAreListedBeforeAnyValue) {
  CloudBench bench{Site({"orvel,0,ads,,7", "orvel,1,ads,,8"})};
  bench.refusing = true;
  bench.run(2s);
  bench.refusing = false;
  bench.tick();
  const std::string report = bench.published();
  EXPECT_THAT(report, StartsWith("ads/configreport/8 "));
  EXPECT_THAT(report, HasSubstr(R"([{"水位":"1003"},{"Flow":"1004"},{"Running":"2003"},)"
                                R"({"0001号电度点":"3002"}])"));
  bench.deliver("ads/command/query/7", Command("10005"));
  EXPECT_THAT(bench.published(), HasSubstr(report));
}

TEST(Orvel, TheTagsAreListedAgainWhenTheLineHasTakenThemAlong) {
  CloudBench bench{Site({"orvel,1,ads,,7"})};
  bench.confirming = false;
  bench.run(3s);
  const std::string sent = bench.published(), list = sent.substr(0, sent.find('\n'));
  EXPECT_THAT(list, StartsWith("ads/configreport/7 "));
  bench.online = false;
  bench.loseUnconfirmed();
  bench.run(60s);
  bench.online = bench.confirming = true;
  bench.run(1s);
  EXPECT_THAT(bench.published(), HasSubstr(list));
  bench.online = false;
  bench.run(60s);
  bench.online = true;
  bench.run(60s);
  EXPECT_THAT(bench.published(), testing::Not(HasSubstr("configreport")));
}

TEST(Orvel, AListThatEndsTheConnectionIsGivenUpAndCostsTheOthersNothing) {
  CloudBench bench{Site({"orvel,1,ads,,7", "orvel,1,ads,,8", "orvel,1,ads,,9"})};
  bench.confirming = false;
  int ends = 0, readings = 0;
  std::string heard;
  for (int second = 0; second < 300; ++second) {
    bench.run(990ms);
    const std::string sent = bench.published();
    bench.online = sent.find("configreport/7") == sent.npos;
    ends += !bench.online;
    if (!bench.online) {
      bench.loseUnconfirmed();
      continue;
    }
    bench.confirm();
    readings += sent.find("ads/meter/7") != sent.npos;
    heard += sent;
  }
  EXPECT_EQ(ends, 5);
  EXPECT_GT(readings, 280);
  for (const char* list : {"configreport/8", "configreport/9"}) EXPECT_THAT(heard, HasSubstr(list));
}

// On the lists of the first meters, or on what leaves at QoS 1. What came before is heard.
TEST(Orvel, ABrokerThatHangsUpLosesNoMoreConnectionsForManyMeters) {
  constexpr int kMeters = 20;
  std::vector<std::string> devices, lists;
  for (int i = 0; i < kMeters; ++i) {
    devices.push_back("orvel,1,ads,," + std::to_string(i));
    lists.push_back("ads/configreport/" + std::to_string(i) + " ");
  }
  for (const auto& [refused, most] : {std::pair{0, 4}, {3, 5}, {kMeters, 5}}) {
    CloudBench bench{Site(devices)};
    bench.confirming = false;
    int ends = 0;
    std::string heard;
    for (int second = 0; second < 60; ++second) {
      bench.run(990ms);
      const std::string sent = bench.published();
      std::size_t end = refused == 0 && bench.isAsked() ? 0 : sent.npos;
      for (int i = 0; i < refused; ++i) end = std::min(end, sent.find(lists[i]));
      heard += sent.substr(0, end);
      bench.online = end == sent.npos;
      ends += !bench.online;
      bench.online ? bench.confirm() : bench.loseUnconfirmed();
    }
    EXPECT_LE(ends, most);
    for (int i = refused; i < kMeters; ++i) EXPECT_THAT(heard, HasSubstr(lists[i])) << refused;
  }
}

TEST(Orvel, Commands) {
  const std::string failed = R"("1001","data":{})", plain = R"("","data":{})",
                    success = R"("success","data":{})";
  const auto digital = [](const std::string& tag, const std::string& value) {
    return R"({"valuetype":"bool","tagname":")" + tag + R"(","value":)" + value + "}";
  };
  const struct {
    std::string code, arguments, answer, reached;
  } cases[] = {
      {"10002", "{}", R"("","data":{"time":"2024-03-01 08:00:00.030"})"},
      {"10004", "{}", R"("","data":{"eth0":"","eth1":"10.0.1.1","ppp0":"127.0.0.1"})"},
      {"10001", "{}", failed},
      {"99999", "{}", plain},
      {"20001", "{}", failed},  // the bench has no such program
      {"20008", R"({"executecmd":"/bin/true; true"})", failed},
      {"20004", digital("Breaker", "1"), success, "close 1"},
      {"20004", digital("Breaker", "true"), success, "close 1"},
      {"20004", digital("Breaker", "\"1\""), success, "close 1"},
      {"20004", digital("Breaker", "5"), success, "open 1"},
      {"20004", digital("Breaker", "\"on\""), failed},
      {"20004", R"({"valuetype":"bool","tagname":"Breaker"})", failed},
      {"20004", digital("Running", "1"), failed},
      {"20004", digital("Ua", "1"), failed},
      {"20004", R"({"com":"com1234","tagname":"Ua","value":12.7})", plain, "set 1 = 12"},
      {"20004", R"({"tagname":"水位","value":1})", failed},
      {"20004", digital("Breaker", "1") + std::string(1 << 20, ' '), failed},  // too large
  };
  CloudBench bench{Site({"orvel,0,ads,,7"})};
  SetText(DsDedurizuvu.FendMsg.SetTcpIpAddr[1], "10.0.1.1");
  for (const auto& [code, arguments, answer, reached] : cases) {
    bench.deliver("any", Command(code, arguments));
    EXPECT_EQ(bench.published(), R"(ads/command/result/7 {"version":"2.1","code":)" +
                                     std::string(answer == failed ? "0" : "1") +
                                     R"(,"cmdsn":"20240301080000)" + code +
                                     R"(","command_uid":"u","message":)" + answer + "}");
    EXPECT_EQ(bench.commands(), reached) << arguments;
  }
  bench.deliver("any", R"({"adsid":"GW-01","cmdsn":"short"})");
  EXPECT_EQ(bench.published(),
            R"(ads/command/result/7 {"code":1,"cmdsn":"short","message":"","data":{}})");
  bench.deliver("any", R"({"adsid":"other","cmdsn":"2024030108000010002"})");
  EXPECT_EQ(bench.published(), "");
}

// Platforms write a meter's number with and without quotes, and a Chinese id in UTF-8.
TEST(Orvel, ACommandReachesTheMeterThatItNames) {
  const std::string sheet = "\xB1\xED";  // 表, as templates have it
  const std::pair<std::string, std::string> cases[] = {{sheet, "\"表2\""},
                                                       {"300000000", "3000000002"}};
  for (const auto& [stem, named] : cases) {
    CloudSite site = Site({"orvel,1,ads,,7,,,,,,,,,a", "orvel,2,ads,,8,,,,,,,,,b"});
    site.units = "2,2,1,1,0,0,0,2,2,1,0,0,0,101,,,,102,,,";
    site.names = "Ua,,水位,Flow,Breaker,Breaker,Running,Energy,";
    site.files = {{"inf/a.inf", "1,ORVEL," + stem + "1,5\r\n"},
                  {"inf/b.inf", "1,ORVEL," + stem + "2,6\r\n"}};
    CloudBench bench{site};
    bench.tick();
    const std::string id = stem == sheet ? R"("meterid":"表2")" : R"("meterid":"3000000002")";
    EXPECT_THAT(bench.published(), HasSubstr(id));
    bench.deliver("any", Command("20004", R"({"valuetype":"bool","tagname":"Breaker","value":1,)"
                                          R"("meterid":)" +
                                              named + "}"));
    EXPECT_EQ(bench.commands(), "close 2") << named;
  }
}

TEST(Orvel, AControlHappensOnceOrIsRefused) {
  CloudSite site = Site({"orvel,0,ads,,7", "orvel,0,ads,,8"});
  site.controlBase = 0;
  CloudBench bench{site};
  const std::string close =
      Command("20004", R"({"valuetype":"bool","tagname":"Breaker","value":1})");
  bench.deliver("any", close, true);
  EXPECT_EQ(bench.commands() + bench.published(), "");
  bench.deliver("any", close);
  EXPECT_EQ(bench.commands(), "close 0");
  EXPECT_THAT(bench.published(), HasSubstr(R"(result/8 {"version":"2.1","code":1)"));
  bench.gateway->close(CloudBench::kField);
  bench.deliver("any", close);
  EXPECT_EQ(bench.commands(), "");
  EXPECT_THAT(bench.published(), HasSubstr(R"(result/7 {"version":"2.1","code":0)"));
}

}  // namespace
