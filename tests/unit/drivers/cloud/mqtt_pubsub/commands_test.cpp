// What the clouds' messages do in the field, and what they are told.
#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <random>

#include "base/bytes.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "cloudbench.h"
#include "driverkit/points/addresses.h"
#include "drivers/cloud/mqtt_pubsub/inbound.h"
#include "records/state.h"
#include "support/runninglog.h"

namespace {

using testing::HasSubstr;

const std::string kZvq = "Topic/w/m/1/system/";
const std::string kWritten = R"(/sys/GW01/up {"cmdId":88,"gwSn":"GW01","flag":1,"msg":"success"})";
const std::string kNotWritten =
    R"(/sys/GW01/up {"cmdId":88,"gwSn":"GW01","flag":0,"msg":"failed"})";
const std::string kDone = R"(plc/ret {"dev":"GW-01","flag":1,"msg":"success"})";
const std::string kFailed = R"(plc/ret {"dev":"GW-01","flag":0,"msg":"failed"})";

// Devices whose cycles are far away. The field port is their peer, and its two set points lie at
// 100 and 102 of Modbus device 5 or of data block 10.
struct Cloud : CloudBench {
  explicit Cloud(const std::string& flavour, int devices = 1, BYTE controlBase = 1)
      : CloudBench({.devices = std::vector(devices, flavour + ",2,plc,,7,999,,w,m,1"),
                    .controlBase = controlBase}) {
    port().m_iPeerPortNo = kField;
    const auto system = flavour == "vandor" ? kit::AddressSystem::kModbus : kit::AddressSystem::kS7;
    kit::OfferAddresses(kField,
                        {.system = system, .setPoints = {{0, 5, 10, 100}, {0, 5, 10, 102}}});
    tick();
    published();
  }
  ~Cloud() override { kit::WithdrawAddresses(kField); }
};

std::string Write(const std::string& members) {
  return R"({"cmdId":87,"devId":7,)" + members + "}";
}
std::string Data(const std::string& entries) { return R"({"Data":[)" + entries + "]}"; }

struct Case {
  const char* flavour;
  std::string topic, payload;
  std::string commands, reply;
};

const Case kOrders[] = {
    {"rvlp", "down", Write(R"("varId":"Ua","writeValue":"1.5")"), "set 1 = 1.5", kWritten},
    {"rvlp", "down", Write(R"("varId":"Breaker","writeValue":7)"), "close 1", kWritten},
    {"rvlp", "down", Write(R"("varId":"Breaker","writeValue":0)"), "open 1", kWritten},
    {"zvq", kZvq + "WriteData",
     Data(R"({"name":"Feeder_12","value":"12.5"},{"name":"Feeder_22","value":1},)"
          R"({"name":"Feeder_22","value":2},{"name":"Feeder_22","value":1})"),
     "set 2 = 12.5 | close 2 | open 2 | close 2", ""},
    {"vandor", "plc", R"({"device_id":"5","addr":102,"value":12.7})", "set 2 = 12", kDone},
    {"vandor", "plc", R"([{"device_id":5,"addr":"0x64","value":"0x10"}])", "set 1 = 16", kDone},
    {"snap7_birchby", "plc", R"([{"block":10,"addr":102,"value":"1.5"}])", "set 2 = 1.5", kDone},
    {"snap7_birchby", "plc", R"({"block":10,"addr":102,"value":"1.5"})", "set 2 = 1", kDone},
    {"snap7_jvd", "7", R"([{"name":"Ua","value":1.5}])", "set 1 = 1.5",
     R"(7/ret [{"dev":"GW-01","name":"Ua","flag":1}])"},
    {"snap7_jvd", "7", R"({"name":"Ua","value":1.5})", "set 1 = 1", "7/ret []"},
};

const Case kOthers[] = {
    {"rvlp", "down", Write(R"("varId":"Breaker")"), "", kNotWritten},
    {"rvlp", "down", Write(R"("varId":"Breaker","writeValue":"on")"), "", kNotWritten},
    {"rvlp", "down", Write(R"("varId":"Ua","writeValue":1e99)"), "", kNotWritten},
    {"rvlp", "down", Write(R"("writeValue":1)"), "",
     kNotWritten},  // isn't the point without a name
    {"rvlp", "down", Write(R"("varId":11,"writeValue":1)"), "", kNotWritten},
    {"rvlp", "down", Write(R"("varId":"Energy","writeValue":1)"), "", kNotWritten},
    {"rvlp", "down", R"({"cmdId":87,"devId":8,"varId":"Ua","writeValue":1})", "", ""},
    {"rvlp", "down", R"({"devId":"7"})", "", R"(/sys/GW01/up {"cmdId":-1,"gwSn":"GW01","flag":0})"},
    {"rvlp", "down", R"({"cmdId":87,)", "", ""},
    {"rvlp", "down", R"({"cmdId":"85","devId":"7","varId":31})", "",
     R"(/sys/GW01/up {"cmdId":86,"gwSn":"GW01","devId":"7","varList":[{"varName":"Energy",)"
     R"("varValue":3000,"readTime":"2024-03-01 08:00:00.060","varId":31,"isWarn":0}],)"
     R"("flag":1,"msg":"success"})"},
    {"zvq", kZvq + "WriteData",
     Data(
         R"({"name":"Feeder_21"},{"name":"Feeder_21","value":"off"},{"value":1},)"
         R"({"name":"Pump_Running","value":1},{"name":"Pump_Level","value":1},{"name":"x","value":1})"),
     "", ""},
    {"zvq", kZvq + "WriteData/MonitorData", Data(R"({"name":"Feeder_21","value":1})"), "", ""},
    {"zvq", kZvq + "GetInfo", R"("Pause?")", "", kZvq + R"(Status {"Pause":"Enable"})"},
    {"zvq", kZvq + "GetInfo", R"("MDataPubCycle")", "", kZvq + R"(Status {"MDataPubCycle":999})"},
    {"zvq", kZvq + "GetInfo", "1", "", ""},
    {"zvq", kZvq + "GetStatus", R"({"Name":"getStatus","value":"True"})", "", ""},
    {"vandor", "plc", R"({"device_id":6,"addr":100,"value":1})", "", kFailed},
    {"vandor", "plc", R"({"device_id":5,"addr":100,"value":"high"})", "", kFailed},
    {"vandor", "plc", R"({"device_id":5,"addr":100,"value":1e12})", "", kFailed},
    {"vandor", "plc",
     R"([{"device_id":5,"addr":1,"value":1},{"device_id":5,"addr":100,"value":2}])", "set 1 = 2",
     kFailed},
    {"vandor", "plc", "[]", "", kDone},
    {"snap7_birchby", "plc", R"([{"block":5,"addr":100,"value":1}])", "", kFailed},
    {"snap7_jvd", "plc", R"([{"name":"Ua","value":1}])", "", ""},  // no topic of its own
    {"snap7_jvd", "7", R"([{"name":"水位","value":1},{"value":1},{"name":"Ua"}])", "",
     R"(7/ret [{"dev":"GW-01","name":"水位","flag":0},{"dev":"GW-01","flag":0},)"
     R"({"dev":"GW-01","name":"Ua","flag":0}])"},
    {"mora", "plc", R"({"name":"Ua","value":1})", "", ""},
};

TEST(CloudCommands, ReachTheirDeviceAndAreAnswered) {
  for (const auto cases : {std::span<const Case>(kOrders), std::span<const Case>(kOthers)}) {
    for (const Case& one : cases) {
      SCOPED_TRACE(one.payload);
      Cloud cloud(one.flavour);
      cloud.deliver(one.topic, one.payload);
      EXPECT_EQ(cloud.commands(), one.commands);
      EXPECT_EQ(cloud.published(), one.reply);
    }
  }
}

TEST(CloudCommands, HappenOnceHoweverManyDevicesHearThem) {
  for (const Case& one : kOrders) {
    Cloud cloud(one.flavour, 3);
    cloud.deliver(one.topic, one.payload);
    EXPECT_EQ(cloud.commands(), one.commands) << one.payload;
  }
}

// Two devices of one model: the first has set point 1 and control 1, the second has the others.
TEST(CloudCommands, ReachTheDeviceThatIsMeantAmongTwoOfOneModel) {
  const std::vector<std::string> jvd{"snap7_jvd,2,a,,plc1/set,999", "snap7_jvd,2,b,,plc2/set,999"},
      orvel{"orvel,0,ads,,7,999,,,,,,,,m1", "orvel,0,ads,,8,999,,,,,,,,m2"},
      zvq{"zvq,2,,,,999,,w,m,1", "zvq,2,,,,999,,w,m,2"};
  const auto write = [](const std::string& meter) {
    return R"({"adsid":"GW-01","cmdsn":"2024030108000020004","message":{"valuetype":"bool",)" +
           meter + R"("tagname":"Breaker","value":1}})";
  };
  const struct {
    const std::vector<std::string>& devices;
    std::string topic, payload, reached;
  } cases[] = {
      {jvd, "plc1/set", R"({"name":"Ua","value":5})", "set 1 = 5"},
      {jvd, "plc2/set", R"({"name":"Ua","value":5})", "set 2 = 5"},
      {orvel, "ads/command/control/7", write(""), "close 1"},
      {orvel, "ads/command/control/8", write(""), "close 2"},
      {orvel, "ads/command/control/7", write(R"("meterid":"M2",)"), "close 2"},
      {orvel, "elsewhere", write(""), ""},
      {zvq, "Topic/w/m/1/system/WriteData", Data(R"({"name":"Feeder_Breaker","value":1})"),
       "close 1"},
      {zvq, "Topic/w/m/2/system/WriteData", Data(R"({"name":"Feeder_Breaker","value":1})"),
       "close 2"},
  };
  for (const auto& [devices, topic, payload, reached] : cases) {
    CloudBench bench{
        {.devices = devices,
         .files = {{"inf/m1.inf", "1,ORVEL,M1,5\r\n"}, {"inf/m2.inf", "1,ORVEL,M2,5\r\n"}},
         .units = "2,1,1,1,0,0,0,1,1,1,0,0,0,101,,,,102,,,",
         .names = "Ua,Ua,,,Breaker,Breaker,,,"}};
    bench.deliver(topic, payload);
    EXPECT_EQ(bench.commands(), reached) << topic << " " << payload;
  }
}

// The first device has lost the point, or never had it. The second one has set point 2 and control
// 2, and is meant when nothing else speaks for the first one.
TEST(CloudCommands, TheLogTellsWhichMoveAnotherDevicesPoint) {
  const std::vector<std::string> jvd{"snap7_jvd,2,a,,plc1/set,999", "snap7_jvd,2,b,,plc2/set,999"},
      orvel{"orvel,0,ads,,7,999,,,,,,,,m1", "orvel,0,ads,,8,999,,,,,,,,m2"},
      zvq{"zvq,2,,,,999,,w,m,1", "zvq,2,,,,999,,w,m,2"};
  const auto close = [](const std::string& meter) {
    return R"({"adsid":"GW-01","cmdsn":"2024030108000020004","message":{"valuetype":"bool",)" +
           meter + R"("tagname":"Pump","value":1}})";
  };
  const std::string speed = R"({"name":"Speed","value":5})", both = "2,1,1,0,0,0,0,1,1,0,0,0,0,",
                    second = "2,0,0,0,0,0,0,2,2,0,0,0,0,", own = "2,2,2,1,0,0,0,2,1,1,0,0,0,",
                    pump = "command for \"Pump\" goes to digital 2";
  const struct {
    const std::vector<std::string>& devices;
    std::string units, topic, payload, reached, told;
    std::string secondUnit = "Feeder";  // as the first one
  } cases[] = {
      {jvd, both, "plc1/set", speed, "set 2 = 5", "command for \"Speed\" goes to analog 2"},
      {jvd, both, "plc2/set", speed, "set 2 = 5", ""},
      {jvd, second, "plc1/set", speed, "set 2 = 5", ""},  // it never had any
      {orvel, both, "ads/command/control/7", close(""), "close 2", pump},
      {orvel, both, "ads/command/control/8", close(R"("meterid":"M1",)"), "close 2", pump},
      {orvel, both, "ads/command/control/7", close(R"("meterid":"M2",)"), "close 2", ""},
      {zvq, own, "Topic/w/m/2/system/WriteData", Data(R"({"name":"Feeder_22","value":1})"),
       "close 2", "command for \"Feeder_22\" goes to digital 2"},
      // Of a unit that it shows, and of any when it shows none.
      {zvq, both, "Topic/w/m/1/system/WriteData", Data(R"({"name":"Feeder_22","value":1})"),
       "close 2", ""},
      {zvq, second, "Topic/w/m/1/system/WriteData", Data(R"({"name":"Feeder_22","value":1})"),
       "close 2", ""},
      // A unit that has another name is the one that the cloud means, shown or not.
      {zvq, own, "Topic/w/m/2/system/WriteData", Data(R"({"name":"Feeder_22","value":1})"),
       "close 2", "", "Pump"},
  };
  for (const auto& [devices, units, topic, payload, reached, told, secondUnit] : cases) {
    SCOPED_TRACE(topic + " " + payload);
    CloudBench bench{
        {.devices = devices,
         .files = {{"inf/m1.inf", "1,ORVEL,M1,5\r\n"}, {"inf/m2.inf", "1,ORVEL,M2,5\r\n"}},
         .units = units + "101,,,,102,,,",
         .names = "Ua,Speed,,,Breaker,Pump,,,"}};
    secondUnit.copy(SioParam[CloudBench::kField].m_psVelox->rtumeasurePtr[1].rtu_name, 7);
    for (int i = 0; i < 2; ++i) {
      bench.deliver(topic, payload);
      EXPECT_EQ(bench.commands(), reached);
      AdvanceTestClock(100);
    }
    EXPECT_EQ(Logged("goes to"), told.empty() ? ""
                                              : "port 2: the cloud's " + told +
                                                    " of port 1, which isn't its device's\n");
  }
}

// Whether the device shows them or not, and however many names the message has.
TEST(Zvq, ANameThatTwoPointsHaveMovesNothing) {
  std::string many;
  for (int i = 0; i < 12; ++i)
    many += R"({"name":"Feeder_N)" + std::to_string(i) + R"(","value":1},)";
  for (const char* units : {"2,2,2,1,0,0,0,2,1,1,0,0,0,101,,,,102,,,", "1,0,0,0,0,0,0,101,,,"}) {
    for (const std::string& before : {std::string(), many}) {
      CloudBench bench{{.devices = {"zvq,2,,,,999,,w,m,1"}, .units = units, .names = ",,,,,,,,"}};
      auto* digitals = static_cast<DI_DEF*>(SioParam[0].m_psVelox->DiPtr);
      bench.deliver(kZvq + "WriteData", Data(before + R"({"name":"Feeder_22","value":1})"));
      EXPECT_EQ(bench.commands(), "close 2");
      SetText(digitals[0].name, "22");
      bench.deliver(kZvq + "WriteData", Data(before + R"({"name":"Feeder_22","value":1})"));
      EXPECT_EQ(bench.commands(), "");
    }
  }
}

TEST(Zvq, ACommandForOneDeviceIsNoOthers) {
  CloudBench bench{{.devices = {"zvq,2,,,,60,,w,m,1", "zvq,2,,,,60,,w,m,2"}}};
  bench.deliver("Topic/w/m/2/system/MDataPubCycle", "30");
  EXPECT_EQ(bench.port().m_psDevices[0].publish_cycle, 60);
  EXPECT_EQ(bench.port().m_psDevices[1].publish_cycle, 30);
}

TEST(CloudCommands, ThatGoNowhereAreNeverCalledDone) {
  using Hindrance = void (*)(Cloud&, MqttMessage&);
  const Hindrance hindrances[] = {
      [](Cloud& cloud, MqttMessage&) { cloud.gateway->close(0); },
      [](Cloud&, MqttMessage&) {
        DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = 0;
      },
      [](Cloud&, MqttMessage& message) { message.arrived -= 31s; },
      [](Cloud&, MqttMessage& message) { message.retained = true; },
  };
  for (const Hindrance& hinder : hindrances) {
    for (const Case& one : kOrders) {
      SCOPED_TRACE(one.payload + " with hindrance " + std::to_string(&hinder - hindrances));
      Cloud cloud(one.flavour);
      MqttMessage message{.topic = one.topic, .payload = one.payload};
      hinder(cloud, message);
      pubsub::process_message(cloud.port(), message);
      EXPECT_EQ(cloud.commands(), "");
      const std::string reply = cloud.published();
      const auto says = [](const std::string& text, const char* flag) {
        return text.find(R"("flag":)" + std::string(flag)) != text.npos;
      };
      EXPECT_FALSE(says(reply, "1")) << reply;
      const bool silent = message.retained || GetFendTxdFlag() == 0;
      EXPECT_EQ(says(reply, "0"), says(one.reply, "1") && !silent) << reply;
    }
  }
}

// The message with one more list of so many entries in it.
std::string WithEntries(std::string payload, int count) {
  std::string list = payload.back() == '}' ? ",\"more\":[0" : ",[0";
  while (--count > 0) list += ",0";
  return payload.insert(payload.size() - 1, list + "]");
}

TEST(CloudCommands, OfATooLargeMessageNothingIsDoneAndItsSenderIsTold) {
  for (const Case& one : kOrders) {
    SCOPED_TRACE(one.payload);
    const std::string refusal = one.flavour == std::string("rvlp") ? kNotWritten
                                : one.flavour == std::string("snap7_jvd")
                                    ? R"(7/ret [{"dev":"GW-01","flag":0}])"
                                : one.reply.empty() ? ""
                                                    : kFailed;
    Cloud cloud(one.flavour);
    for (const std::string& payload :
         {one.payload + std::string(1 << 20, ' '), WithEntries(one.payload, 1001)}) {
      cloud.deliver(one.topic, payload);
      EXPECT_EQ(cloud.commands(), "");
      EXPECT_EQ(cloud.published(), refusal);
    }
    cloud.deliver(one.topic, WithEntries(one.payload, 1000));
    EXPECT_EQ(cloud.commands(), one.commands);
  }
}

// The field's, which no document shows.
TEST(CloudCommands, AmongManyNamesEachPointIsFound) {
  std::string entries;
  for (int i = 0; i < 20; ++i)
    entries += R"({"name":"Feeder_N)" + std::to_string(i) + R"(","value":1},)";
  for (const bool pair : {false, true}) {
    CloudBench bench{{.devices = {"zvq,2,plc,,7,999,,w,m,1"}, .units = "", .pair = pair}};
    bench.deliver(kZvq + "WriteData",
                  Data(entries + R"({"name":"Feeder_12","value":3},{"name":"Feeder_22","value":1},)"
                                 R"({"name":"Pump_22","value":1})"));
    EXPECT_EQ(bench.commands(), "set 2 = 3 | close 2");
  }
}

// The device listens to all below its topic, and a large one's documents have more entries.
TEST(CloudCommands, ItsOwnDocumentsDontFillTheLog) {
  Cloud cloud("zvq");
  const auto lines = [] {
    std::ifstream log(FilePath(paths::kRunningLog));
    int count = 0;
    for (std::string line; std::getline(log, line);) count += line.find("is refused") != line.npos;
    return count;
  };
  for (int i = 0; i < 5; ++i) cloud.deliver(kZvq + "MonitorData", WithEntries(Data(""), 1001));
  EXPECT_EQ(lines(), 1);
  cloud.deliver(kZvq + "WriteData", WithEntries(Data(""), 1001));
  EXPECT_EQ(lines(), 2);
}

TEST(CloudCommands, TheLogSaysWhyOneWasRefused) {
  const struct {
    const char* flavour;
    std::string topic, payload, why;
  } cases[] = {
      {"rvlp", "down", Write(R"("varId":"Ub","writeValue":1)"),
       R"(command for "Ub" is refused: no analog or digital of its device has that name)"},
      {"rvlp", "down", Write(R"("varId":"Ua","writeValue":"on")"),
       R"(command for "Ua" is refused: its value is no number)"},
      {"rvlp", "down", R"({"cmdId":87,"devId":8,"varId":"Ua","writeValue":1})",
       R"(command for "Ua" is refused: no device has the id "8")"},
      {"rvlp", "down", Write(R"("varId":"Running","writeValue":1)"),
       "control of digital 3 on port 1 is refused: the point can't be controlled"},
      {"rvlp", "down", "{'cmdId':87}", R"(command for "down" is refused: it is no JSON)"},
      {"zvq", kZvq + "WriteData", Data(R"({"name":"Feeder_2\n","value":1})"),
       R"(command for "Feeder_2\n" is refused: not one point has that name)"},
      {"snap7_jvd", "7", R"({"name":"Ub","value":1})",
       R"(command for "Ub" is refused: no analog has that name)"},
      {"snap7_jvd", "7", R"({"name":"Ua"})",
       R"(command for "7" is refused: it lacks a member, or a number for its value)"},
      {"orvel", "plc/command/control/7",
       R"({"adsid":"GW-01","cmdsn":"2024030108000020004","message":)"
       R"({"valuetype":"bool","tagname":"Ua","value":1}})",
       R"(command for "Ua" is refused: no digital has that name)"},
      {"aqara", "7", R"({"gatewayId":"","payload":[{"did":"101","data":{"Energy":"1"}}]})",
       R"(command for "Energy" is refused: no point that can be set has that name)"},
      {"aqara", "7", R"({"gatewayId":"","payload":[{"did":"Pump","data":{"Ua":"1"}}]})",
       R"(command for "Pump" is refused: no remote unit has that name)"},
  };
  for (const auto& [flavour, topic, payload, why] : cases) {
    Cloud cloud(flavour, 2);
    cloud.deliver(topic, payload);
    EXPECT_EQ(Logged("refused"), "port 2: the cloud's " + why + "\n") << payload;
  }
}

TEST(CloudCommands, ASenderDoesNotFillTheLog) {
  Cloud cloud("zvq");
  const auto lines = [] { return std::ranges::count(Logged("refused"), '\n'); };
  const auto send = [&cloud](int names) {
    std::string entries;
    for (int i = 0; i < names; ++i)
      entries += R"({"name":"N)" + std::to_string(i) + R"(","value":1},)";
    cloud.deliver(kZvq + "WriteData", Data(entries + R"({"name":"N0","value":1})"));
  };
  for (int i = 0; i < 5; ++i) send(1);
  EXPECT_EQ(lines(), 1);
  send(300);
  EXPECT_EQ(lines(), 10);
  AdvanceTestClock(60);
  send(1);
  EXPECT_EQ(lines(), 11);
}

TEST(CloudCommands, AMessageIsShownOnceHoweverManyEntriesAreWrong) {
  std::string entries = R"([{"device_id":5})";
  for (int i = 1; i < 1000; ++i) entries += R"(,{"device_id":5})";
  Cloud cloud("vandor");
  testing::internal::CaptureStdout();
  cloud.deliver("plc", entries + "]");
  EXPECT_LT(testing::internal::GetCapturedStdout().size(), 2000U);
  EXPECT_EQ(cloud.published(), kFailed);
}

// A line for each set point that an entry is compared with would make 29 MB of this message.
TEST(CloudCommands, TheConsoleShowsWhatIsLookedForOnly) {
  std::string entries = R"([{"device_id":5,"addr":1,"value":1})";
  for (int i = 1; i < 1000; ++i) entries += R"(,{"device_id":5,"addr":1,"value":1})";
  Cloud cloud("vandor");
  kit::OfferAddresses(CloudBench::kField,
                      {.system = kit::AddressSystem::kModbus,
                       .setPoints = std::vector<kit::FieldAddress>(1000, {0, 5, 10, 100})});
  testing::internal::CaptureStdout();
  cloud.deliver("plc", entries + "]");
  EXPECT_LT(testing::internal::GetCapturedStdout().size(), 50'000U);
  EXPECT_EQ(cloud.published(), kFailed);
}

TEST(CloudCommands, ControlsCountAsTheExecutingDriverDoes) {
  Cloud rvlp("rvlp", 1, 0);
  rvlp.deliver("down", Write(R"("varId":"Breaker","writeValue":1)"));
  EXPECT_EQ(rvlp.commands(), "close 0");
}

TEST(CloudCommands, WithoutAPeerPortAddressesMeanNothing) {
  Cloud cloud("vandor");
  cloud.port().m_iPeerPortNo = -1;
  cloud.deliver("plc", R"({"device_id":5,"addr":100,"value":1})");
  EXPECT_EQ(cloud.commands() + cloud.published(), "");
}

TEST(Rvlp, ASubscriberAnswersForThePublisherOfItsId) {
  CloudBench bench{{.devices = {"rvlp,0,,,7", "rvlp,1,,,7,999", "rvlp,0,,,9"}}};
  const auto ask = [&](const std::string& request) {
    bench.deliver("down", request, true);  // a question may be a retained one
    const std::string reply = bench.published();
    return Json::Parse(reply.substr(reply.find(' ')));
  };
  const auto names = [&](const std::string& more) {
    const Json reply = ask(R"({"cmdId":85,"devId":7)" + more + "}");
    std::string all;
    for (JsonView variable : reply["varList"].items())
      all += std::string(*variable["varName"].text()) + "=" + variable["varId"].compact() + " ";
    return all;
  };
  EXPECT_EQ(names(""), "水位=0 Flow=0 Running=0 =32 ");
  EXPECT_EQ(names(R"(,"varId":"Running")"), "Running=0 ");
  EXPECT_EQ(names(R"(,"varId":"0x20")"), "=32 ");
  std::strcpy(static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[2].name, "3000000001");
  EXPECT_EQ(names(R"(,"varId":3000000001)"), "水位=3000000001 ");
  for (const char* other : {R"("Level")", R"("32nd")", "0"})
    EXPECT_EQ(names(R"(,"varId":)" + std::string(other)), "") << other;
  EXPECT_EQ(ask(R"({"cmdId":85,"devId":9})").compact(),
            R"({"cmdId":86,"gwSn":"GW01","devId":9,"flag":0,"msg":"failed"})");

  // Its points have neither a set point nor a control.
  for (const std::string point : {"水位", "Running"}) {
    bench.deliver("down", Write(R"("writeValue":1,"varId":")" + point + "\""));
    EXPECT_EQ(bench.commands() + bench.published(), kNotWritten);
  }
}

TEST(Rvlp, ADeviceThatOnlySubscribesRefusesAndTheLogSaysSo) {
  CloudBench bench{{.devices = {"rvlp,0,,,7", "rvlp,1,,,8"}}};
  bench.deliver("down", Write(R"("varId":"Ua","writeValue":1)"));
  EXPECT_EQ(bench.commands() + bench.published(), kNotWritten);
  EXPECT_EQ(Logged("refused"),
            "port 2: the cloud's command for \"Ua\" is refused: no device of its id has role 1 or "
            "2\n");
}

TEST(Rvlp, SetsTheClockWithoutVouchingForIt) {
  Cloud cloud("rvlp");
  const auto clockAfter = [&](const std::string& execmd, bool retained = false) {
    cloud.deliver("down", R"({"cmdId":91,"devId":7,"execmd":")" + execmd + "\"}", retained);
    return static_cast<long>(TimeOfDay());
  };
  for (const char* wrong :
       {"", "date -s", "date -s ", "rm -s '2023-01-02 03:04:05'", "date -s 'soon'",
        "date -s '2023-02-30 03:04:05'", "date -s '1969-01-02 03:04:05'"})
    EXPECT_EQ(clockAfter(wrong), 1709280000) << wrong;
  EXPECT_EQ(clockAfter("date -s '2023-01-02 03:04:05'", true), 1709280000);
  EXPECT_EQ(cloud.published(), "");
  const int trusted = GetGiCheckTimeOk();
  EXPECT_EQ(clockAfter("/bin/date -s '2023-01-02 03:04:05'"), 1672628645);
  EXPECT_EQ(GetGiCheckTimeOk(), trusted);
}

TEST(Zvq, RebootsOnlyForAFreshTrue) {
  Cloud cloud("zvq");
  cloud.deliver(kZvq + "Reboot", R"("False")");
  cloud.deliver(kZvq + "Reboot", R"("True")", true);
  EXPECT_EQ(RebootFlag, 0);
  cloud.deliver(kZvq + "Reboot", R"("True")");
  EXPECT_EQ(RebootFlag, 1);
}

TEST(Zvq, TheCloudSetsItsPace) {
  Cloud cloud("zvq");
  const std::pair<const char*, double> cycles[] = {
      {"30.9", 30}, {R"("0x14")", 20}, {R"("abc")", 10}, {"-5", 10}, {"[]", 10}, {R"("1")", 1}};
  for (const auto& [payload, cycle] : cycles) {
    cloud.deliver(kZvq + "MDataPubCycle", payload);
    EXPECT_EQ(cloud.port().m_psDevices[0].publish_cycle, cycle) << payload;
  }
  cloud.deliver(kZvq + "Pause", R"("Disable")");
  AdvanceTestClock(1000);
  cloud.deliver(kZvq + "GetInfo", R"("Pause")");
  EXPECT_EQ(cloud.published(), kZvq + R"(Status {"Pause":"Disable"})");
  cloud.deliver(kZvq + "MDataPubNow", "{}");
  EXPECT_THAT(cloud.published(), testing::StartsWith(kZvq + "MonitorData {"));
  cloud.deliver(kZvq + "Pause", R"("Enable")");
  EXPECT_THAT(cloud.published(), testing::StartsWith(kZvq + R"(Status {"guid")"));
  cloud.run(1020ms);
  EXPECT_THAT(cloud.published(), testing::StartsWith(kZvq + "MonitorData {"));
}

// Good messages with pieces cut out, doubled or replaced, for every flavour that listens.
TEST(CloudCommands, SurviveHostileMessages) {
  std::vector<std::pair<std::string, std::string>> seeds = {
      {"down", R"({"cmdId":91,"devId":7,"execmd":"date -s '2024-03-01 08:00:00'"})"},
      {"gate", R"([{"sensor_device_id":"1","port_id":2,"messageType":"101","messageId":"a"}])"},
      {kZvq + "GetLog",
       R"({"name":"getLog","value":"True","url":"x","username":"u","password":""})"},
      {kZvq + "GetStatus", R"({"name":"getStatus","value":"True"})"},
      {kZvq + "MDataPubCycle", R"("30")"}};
  for (const Case& one : kOrders) seeds.emplace_back(one.topic, one.payload);
  for (const Case& one : kOthers) seeds.emplace_back(one.topic, one.payload);
  const std::string pieces[] = {"null",
                                "[]",
                                "{}",
                                "-1e999",
                                "\"\"",
                                "\"%n%s\"",
                                "2147483648",
                                std::string(1, '\0'),
                                "\"\xff\xfe\"",
                                std::string(2000, '['),
                                "\"" + std::string(5000, '9') + "\""};
  CloudSite site{.field = "CPSBANDSMZZJ"};
  for (const std::string flavour : {"rvlp", "smzzj", "vandor", "snap7_birchby", "zvq", "snap7_jvd"})
    site.devices.push_back(flavour + (flavour == "rvlp" ? ",2,plc,,7,999" : ",2,plc,,8,999"));
  CloudBench bench{site};
  bench.port().m_iPeerPortNo = 0;
  std::mt19937 random(1);
  testing::internal::CaptureStdout();
  for (int i = 0; i < 4000; ++i) {
    auto [topic, payload] = seeds[random() % seeds.size()];
    const std::size_t from = payload.find(':', random() % payload.size()) + 1;
    const std::size_t to = std::min(payload.find_first_of(",}", from), payload.size());
    if (random() % 4 != 0)
      payload.replace(from, to - from, pieces[random() % std::size(pieces)]);
    else
      payload[random() % payload.size()] = static_cast<char>(random());
    bench.deliver(topic, payload);
    bench.published();
  }
  testing::internal::GetCapturedStdout();
  bench.commands();
  bench.deliver("down", Write(R"("varId":"Breaker","writeValue":1)"));
  EXPECT_EQ(bench.commands(), "close 1");
  EXPECT_THAT(bench.published(), HasSubstr(kWritten));
}

}  // namespace
