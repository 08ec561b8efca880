// When the flavours publish, and the documents that need more than the bench's points.
#include <gmock/gmock.h>

#include <functional>
#include <map>
#include <sstream>

#include "base/bytes.h"
#include "base/time/xtime.h"
#include "cloudbench.h"
#include "device/netcard.h"
#include "driverkit/points/addresses.h"
#include "driverkit/points/image.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "point/eventqueue.h"
#include "process/drivercalls.h"
#include "records/state.h"

namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Both devices have to show the connection, also the one whose flavour is unknown: digitals 1 and
// 2 follow it, while digital 0 beside them keeps its 1.
TEST(CloudPort, EveryDeviceShowsTheConnection) {
  CloudBench bench{{.devices = {"mora,0", "unknown"}, .items = {{1, "1"}, {2, "2"}}}};
  for (const bool online : {true, false}) {
    bench.online = online;
    bench.tick();
    EXPECT_EQ(SioParam[1].Status, online);
    for (const int device : {0, 1}) {
      EXPECT_EQ(bench.gateway->digital(1 + device), online);
      EXPECT_EQ(SioParam[1].m_psVelox->rtumeasurePtr[device].rtu_status, online);
    }
    EXPECT_EQ(bench.gateway->digital(0), 1);
  }
}

TEST(CloudPort, ALongTopicIsWhole) {
  const std::string topic(200, 't');
  CloudBench bench{{.devices = {"mora,1," + topic}}};
  bench.run(1020ms);
  EXPECT_THAT(bench.published(), StartsWith(topic + " {"));
}

TEST(CloudPort, AnEncipheredDocumentDoesntFillTheConsole) {
  testing::internal::CaptureStdout();
  {
    CloudBench bench{{.devices = {"mora,1,plant"}, .items = {{29, "1"}, {30, "0123456789abcdef"}}}};
    bench.run(1020ms);
    EXPECT_GT(bench.published().size(), 200U);
  }
  const std::string console = testing::internal::GetCapturedStdout();
  const std::size_t at = console.find("the result:");
  ASSERT_NE(at, console.npos);
  // Measures from the label to the next carriage return. Without one, find gives npos and the
  // difference is huge, so a missing line end fails, too.
  EXPECT_LT(console.find('\r', at) - at, 80U);
}

// The clock goes back an hour, and the 600 s cycle still ends between 590 s and 601 s. A cycle
// that followed the clock would be 3600 s late.
TEST(CloudPort, AClockThatIsSetChangesNoCycle) {
  CloudBench bench{{.devices = {"mora,1,plant,,,600"}}};
  StepTestClock(-3600);
  bench.run(590s);
  EXPECT_EQ(bench.published(), "");
  bench.run(11s);
  EXPECT_THAT(bench.published(), StartsWith("plant {"));
}

// The first unit takes analogs 0 to 2, so the second begins at 3 and claims 2147483647, of which
// only Flow is there. 3 + 2147483647 doesn't fit a 32-bit int, so a plain sum would overflow
// before it could be limited.
TEST(CloudPort, UnitsThatClaimMorePointsThanThePortHasGetThoseThereAre) {
  CloudBench bench{{.devices = {"qrlm_v2,0", "qrlm_v2,1,factory/warning"},
                    .units = "2,3,-5,99999999,0,0,0,2147483647,0,1,0,0,0,1,,,,2,,,"}};
  bench.gateway->setAnalog(3, 1);
  bench.tick();
  EXPECT_EQ(bench.published(),
            R"(factory/warning {"fId":2,"time":1709280000,"items":[{"n":"Flow","v":1}]})");
}

// Two devices share one heartbeat, as the whole output is compared. A tick is 30 ms: 1980 ms are
// 66 ticks, and only the 67th, 2010 ms behind the first beat, passes 2 s.
TEST(Rvlp, OneHeartbeatAPortAndNoDataWhileTheFirstSourceIsDown) {
  CloudBench bench{{.devices = {"rvlp,1", "rvlp,1"}, .items = {{27, "2"}}}};
  SioParam[0].Status = 0;
  const std::string beat = R"(/sys/GW01/up {"cmdId":3,"gwSn":"GW01","csq":"0"})";
  bench.tick();
  EXPECT_EQ(bench.published(), beat);
  bench.run(1980ms);
  EXPECT_EQ(bench.published(), "");
  bench.tick();
  EXPECT_EQ(bench.published(), beat);
  bench.online = false;
  // A beat that falls due in these 3 s leaves once on the first tick behind the outage; beats
  // don't pile up.
  bench.run(3s);
  bench.online = true;
  bench.tick();
  EXPECT_EQ(bench.published(), beat);
}

// 3000000001 is above 2147483647, the most a signed 32-bit int holds, so it can't pass through one
// unchanged.
TEST(Rvlp, LongNumbersStayWhatTheyAre) {
  CloudBench bench{{.devices = {"rvlp,1,,,3000000001"}}};
  bench.run(1020ms);
  EXPECT_THAT(bench.published(), HasSubstr(R"("devId":3000000001)"));
}

// Asks the builder directly, without a tick. The list has to begin with 102, the second device, so
// the first is left out.
TEST(Rvlp, TheWholePortInOneDocument) {
  CloudBench bench{{.devices = {"rvlp,0", "rvlp,2"}}};
  EXPECT_THAT(pubsub::build_json_data(bench.port()),
              StartsWith(R"({"cmdId":103,"gwSn":"GW01","devList":[{"devId":102,"varList":[{)"));
}

TEST(Rvlp, EachDeviceIsJudgedByItsOwnPoints) {
  CloudBench bench{{.devices = {"rvlp,1,,,7", "rvlp,1,,,8"}}};
  // The first device owns analogs 0 and 1, the second 2 and 3. With 2 disabled, 3 is the one
  // analog left to judge the second by.
  auto* analogs = static_cast<PROV_AI_PNT*>(SioParam[1].m_psVelox->AiPtr);
  analogs[0].PortNo = 5;  // its line is silent
  analogs[2].Enable = 0;  // a spare one says nothing about its device
  bench.gateway->setAnalog(3, 1);
  bench.run(1020ms);
  const std::string sent = bench.published();
  EXPECT_THAT(sent, HasSubstr(R"("devId":8)"));
  EXPECT_THAT(sent, Not(HasSubstr(R"("devId":7)")));
}

TEST(CloudPort, TheUnitInReserveIsSilentUnlessItIsForced) {
  CloudBench bench{{.devices = {"mora,1,a", "zvq,2,z", "qrlm_v2,1,factory/warning", "rvlp,2,,,7"},
                    .items = {{27, "1"}}}};
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = 0;
  bench.gateway->setAnalog(0, 1);
  bench.run(3s);
  bench.deliver("down", R"({"cmdId":85,"devId":7})");
  // Nothing has been read out before, so this covers the change, the cycles of 3 s and an answer
  // to the command at once.
  EXPECT_EQ(bench.published(), "");
  SioParam[1].iForceSendFlag = 1;
  bench.run(2s);
  EXPECT_THAT(bench.published(), HasSubstr("a {"));
  SioParam[1].iForceSendFlag = 0;
}

// What there is only once, with a broker that is away, and with a line that dies without a goodbye.
TEST(CloudPort, WhatExistsOnceWaitsForTheBrokersWord) {
  const auto event = [](CloudBench&) {
    // The sixth value is the hour, as the expected 07:00:00.000 shows.
    const SOA_DEF hour{.iPntNo = 0, .fValue = 7, .SoaTime = {2024, 2, 29, 0, 0, 7}};
    ProvWriteSoaData(1, &hour);
  };
  const auto change = [](CloudBench& bench) { bench.gateway->setAnalog(0, 7); };
  const struct {
    std::string device;
    std::function<void(CloudBench&)> happens;
    std::string told;
    std::string stores = "0";  // what is refused, in the offline folder
  } cases[] = {
      {"qrlm_v2,1,factory/warning", change, R"({"n":"Ua","v":7})"},
      {"bianpozhili,1,rain,,5", event, R"("time":"2024-02-29 07:00:00.000","sdata":7})"},
      {"dovcommon,1,dov,,5,600", change, R"("ainame":"Ua","sdata":7})"},
      {"bianpozhili,1,rain,,5,12", event, R"("sdata":7})", "1"},
  };
  for (const auto& [device, happens, told, stores] : cases) {
    SCOPED_TRACE(device);
    CloudBench bench{{.devices = {device}, .items = {{28, stores}}}};
    bench.run(5s);
    // Reading empties the output, so the checks below see only what leaves later.
    bench.published();
    // It happens while the broker is away. Back online, it leaves once and isn't repeated for 10
    // s, though no confirmation comes. When the connection dies with it unconfirmed, it leaves
    // again on the first tick, and once confirmed it stays away.
    bench.online = false;
    happens(bench);
    bench.run(10s);
    bench.online = true;
    bench.confirming = false;
    bench.run(3s);
    EXPECT_THAT(bench.published(), HasSubstr(told));
    bench.run(10s);
    EXPECT_THAT(bench.published(), Not(HasSubstr(told)));
    bench.online = false;
    bench.loseUnconfirmed();
    bench.run(1s);
    bench.online = bench.confirming = true;
    bench.tick();
    EXPECT_THAT(bench.published(), HasSubstr(told));
    bench.run(10s);
    EXPECT_THAT(bench.published(), Not(HasSubstr(told)));
  }
}

// A breaker goes on and off again, and the platform throws the first word away. It is told all the
// same, and isn't the last one, also when its device has died meanwhile.
TEST(CloudPort, AnOldStateIsFollowedByTheNewOne) {
  const char* cases[] = {"qrlm_v2,1,factory/onoff,,,600", "qrlm_v2,1,factory/warning",
                         "dovcommon,1,dov,,5,600"};
  // Each device runs twice: i / 2 picks it, and an odd i also kills its points before the repeat.
  // So i = 3 is the warning topic with dead points.
  for (int i = 0; i < 6; ++i) {
    const char* device = cases[i / 2];
    SCOPED_TRACE(device);
    CloudBench bench{{.devices = {device}}};
    bench.run(5s);
    const auto moves = [&bench](int to) {
      // Both points move, since the onoff topic tells changes of the digital and the warning topic
      // those of the analog.
      bench.gateway->setAnalog(0, static_cast<float>(to));
      bench.gateway->setDigital(0, to);
      bench.run(5s);
      return bench.published();
    };
    // The colon in front and the brace behind keep 3 and 2 from matching parts of longer numbers.
    // The points start at 230.5 and 1, so both moves are changes.
    const std::string on = R"(":3})", off = R"(":2})";
    // Only the 3 stays unconfirmed, so the loss below brings back the older state while the newer
    // one is already confirmed.
    bench.confirming = false;
    EXPECT_THAT(moves(3), HasSubstr(on));
    bench.confirming = true;
    EXPECT_THAT(moves(2), HasSubstr(off));
    if (i % 2 == 1)
      for (const PNT_KIND kind : {PNT_AI, PNT_DI}) kit::MarkInvalid(0, kind, 0, 1);
    bench.loseUnconfirmed();
    bench.run(5s);
    const std::string sent = bench.published();
    EXPECT_THAT(sent, HasSubstr(on));
    // Searches from the last 3 on, so a 2 ahead of it doesn't count: the platform has to end with
    // the present state.
    EXPECT_THAT(sent.substr(sent.rfind(on)), HasSubstr(off));
    bench.run(60s);
    EXPECT_EQ(bench.published(), "");
  }
}

// However slowly it confirms them.
TEST(CloudPort, ChangesThatAPlatformRefusesLeaveAgainFiveASecond) {
  constexpr int kFeeders = 20;
  std::vector<std::string> devices;
  // The units string is the number of units and then six numbers for each, the first of them its
  // analogs.
  std::string units = std::to_string(kFeeders);
  for (int i = 0; i < kFeeders; ++i) {
    devices.push_back("qrlm_v2,1,factory/warning" + std::to_string(i));
    units += ",1,0,0,0,0,0";
  }
  CloudBench bench{{.devices = devices, .units = units, .analogs = kFeeders}};
  bench.run(2s);
  bench.published();
  bench.confirming = false;
  for (int i = 0; i < kFeeders; ++i) bench.gateway->setAnalog(i, 5);
  bench.run(150ms);
  // A document here has two opening braces, its own and that of its one item, so 40 braces are 20
  // documents. The first telling isn't slowed: all leave within 150 ms.
  EXPECT_EQ(std::ranges::count(bench.published(), '{'), 2 * kFeeders);
  bench.loseUnconfirmed();
  // 36 rounds of 150 ms are 5.4 s, and 20 repeats at five a second need about 4 s. Answers come
  // only every fifth tick, and the pace mustn't sink with them.
  for (int answers = 0; answers < 36; ++answers) {
    bench.run(150ms);
    bench.confirm();
  }
  EXPECT_EQ(std::ranges::count(bench.published(), '{'), 2 * kFeeders);
}

TEST(DovAuth, AnOldPropertyIsFollowedByTheNewOne) {
  CloudBench bench{{.devices = {"dov_auth,2"}}};
  // The later topics are made of this P and D, so the reply has to come before the property is
  // written.
  bench.deliver("/GW-01/register/reply", R"({"productId":"P","deviceId":"D"})");
  bench.run(2s);
  const auto reported = [&bench](const std::string& project) {
    bench.deliver("/P/D/properties/write", R"({"properties":{"projectId":")" + project + "\"}}");
    bench.run(2s);
    return bench.published();
  };
  bench.confirming = false;
  EXPECT_THAT(reported("old"), HasSubstr("\t\"old\""));
  bench.confirming = true;
  EXPECT_THAT(reported("new"), HasSubstr("\t\"new\""));
  bench.loseUnconfirmed();
  bench.run(5s);
  const std::string sent = bench.published();
  // A missing old gives npos and fails here, so this proves the repeat as well as the order. A
  // missing new would pass, hence the next line.
  EXPECT_LT(sent.find("\t\"old\""), sent.find("\t\"new\""));
  EXPECT_THAT(sent, HasSubstr("\t\"new\""));
  bench.run(60s);
  EXPECT_THAT(bench.published(), Not(HasSubstr("projectId")));
}

TEST(CloudPort, WhatFallsDueWithoutABrokerLeavesWhenItIsBack) {
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"mora,1,plant,,,600", {"plant {"}},
      {"zvq,1,,,,600", {"/MonitorData", "/Status"}},
      {"rvlp,1,,,7,600", {R"("cmdId":103)"}},
      {"bianpozhili,1,rain,,5,600", {"rain/"}},
      {"orvel,1,ads,,7,600", {"ads/meter", "ads/heartbeat"}},
  };
  for (const auto& [device, documents] : cases) {
    SCOPED_TRACE(device);
    for (const char* stores : {"0", "1"}) {  // what is refused, in the offline folder
      CloudBench bench{{.devices = {device}, .items = {{28, stores}}}};
      const auto sentBehind = [&bench](std::chrono::seconds outage) {
        bench.online = false;
        bench.run(outage);
        bench.online = true;
        // Two ticks are all the time there is to send what fell due in the outage.
        bench.run(60ms);
        return bench.published();
      };
      // Each outage is longer than the 600 s cycle, so a report falls due with no broker to take
      // it. The 9 s afterwards are too short for another, so output there would be a leftover or a
      // repeat.
      for (const std::chrono::seconds outage : {901s, 902s}) {  // the first begins with the start
        const std::string sent = sentBehind(outage);
        for (const std::string& document : documents) EXPECT_THAT(sent, HasSubstr(document));
      }
      EXPECT_EQ(sentBehind(9s), "");
    }
  }
}

// Behind a start the sources read 0, and these documents have no sign for that.
TEST(CloudPort, TheFirstReportWaitsForItsSourcesAMinuteAtMost) {
  const std::pair<const char*, const char*> cases[] = {
      {"zvq,1", "/MonitorData"}, {"mora,1,plant", "plant {"},      {"qrlm_v2,1,all", "all {"},
      {"tpwk,1", "dataUpload"},  {"snap7_birchby,1,plc", "plc {"}, {"rvlp,1", R"("cmdId":103)"},
      {"aqara,1,home", "home {"}};
  for (const auto& [device, document] : cases) {
    SCOPED_TRACE(device);
    for (const bool answers : {true, false}) {
      // The one unit has 4 analogs, 3 digitals and 2 counters, and the points set below are the
      // last of each kind: 3, 2 and 1.
      CloudBench bench{{.devices = {device}, .units = "1,4,3,2,0,0,0,all,,,", .read = false}};
      bench.run(30s);
      EXPECT_THAT(bench.published(), Not(HasSubstr(document)));
      if (answers) {
        bench.gateway->setAnalog(3, 7);
        bench.gateway->setDigital(2, 1);
        bench.gateway->setCounter(1, 5);
      }
      // With an answer one tick is enough. Without one, 30 s and 29 s make 59 s, still inside the
      // minute, and the 2 s below lead past it, where the document leaves all the same.
      bench.run(answers ? 30ms : 29s);
      EXPECT_EQ(bench.published().find(document) != std::string::npos, answers);
      bench.run(2s);
      EXPECT_THAT(bench.published(), HasSubstr(document));
    }
  }
}

// What this unit has read before is out of date by then.
TEST(CloudPort, TheFirstReportBehindTheTwinWaitsToo) {
  CloudBench bench{{.devices = {"zvq,1", "mora,1,plant"}}};
  bench.run(2s);
  // Proves that this unit was publishing what it had read; otherwise the silence below would mean
  // nothing.
  ASSERT_THAT(bench.published(), HasSubstr("230.5"));
  // The unit goes into reserve and then takes over again, and both runs are read together. The
  // devices' cycle is about a second, so without the wait the 5 s behind the takeover would hold
  // several reports.
  for (const bool sends : {false, true}) {
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = sends;
    TimerProc();
    bench.run(5s);
  }
  const std::string sent = bench.published();
  EXPECT_THAT(sent, Not(HasSubstr("/MonitorData")));
  EXPECT_THAT(sent, Not(HasSubstr("plant {")));
}

// The broker sees one name from both units of a pair.
TEST(CloudPort, TheUnitInReserveLeavesTheBrokerToItsTwin) {
  CloudBench bench{{.devices = {"mora,1,a"}}};
  // In both run modes the rest follows the send flag on the next tick.
  for (const int mode : {0, 1}) {
    DsDedurizuvu.FendMsg.iRunMode = mode;
    for (const bool sends : {false, true}) {
      DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = sends;
      bench.tick();
      EXPECT_EQ(bench.resting, !sends);
    }
  }
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  // Forced sending needs the broker as well, so this ends the rest although the send flag is 0.
  SioParam[1].iForceSendFlag = 1;
  bench.tick();
  EXPECT_FALSE(bench.resting);
}

// The client takes a hundred documents at a time, and the outbox no more than it can remember.
TEST(CloudPort, EveryUnitPublishesHoweverManyAreDueTogether) {
  for (const std::string flavour : {"mora", "dovcommon", "qrlm_v2"}) {
    std::vector<std::string> devices;
    for (int i = 0; i < 400; ++i) devices.push_back(flavour + ",1,t" + std::to_string(i) + ",,,5");
    std::string units = "400";
    // Only the last unit has points, 4 analogs, so a flavour that sends no empty list is heard
    // through t399 alone.
    for (int i = 0; i < 400; ++i) units += i == 399 ? ",4,0,0,0,0,0" : ",0,0,0,0,0,0";
    CloudBench bench{{.devices = devices, .units = units}};
    bench.run(8s);
    const std::string sent = bench.published();
    EXPECT_THAT(sent, HasSubstr("t399"));
    if (flavour == "dovcommon") continue;  // publishes no empty list
    // The blank and the brace keep t1 from being found in t10.
    for (int i = 0; i < 400; ++i) EXPECT_THAT(sent, HasSubstr("t" + std::to_string(i) + " {"));
  }
}

// Many platforms take ten documents a second from one client, and throw away what is above that.
TEST(CloudPort, APlatformThatTakesTenASecondHearsEveryMeter) {
  for (const int period : {5, 60}) {
    SCOPED_TRACE(period);
    std::vector<std::string> devices{"mora,1,quick,,,1"};
    std::string units = "31,0,0,0,0,0,0";
    for (int i = 1; i <= 30; ++i) {
      devices.push_back("mora,1,t" + std::to_string(i) + ",,," + std::to_string(period));
      units += ",0,0,0,0,0,0";
    }
    CloudBench bench{{.devices = devices, .units = units}};
    std::map<std::string, int> heard;
    // What the platform still takes: at most ten documents, refilled by 0.3 a tick of 0.03 s, so
    // ten a second. Once it is below 1, the rest of that tick's documents are lost.
    double room = 10;
    const auto listen = [&](int periods) {
      heard.clear();
      for (double second = 0; second < periods * period; second += 0.03) {
        bench.tick();
        room = std::min(10.0, room + 0.3);
        std::istringstream documents(bench.published());
        for (std::string document; std::getline(documents, document) && room >= 1; --room)
          ++heard[document.substr(0, document.find(' '))];
      }
    };
    // Thirty meters every 5 s and the quick one make 7 documents a second, below the limit, so
    // what gets lost is what leaves in a bunch. The first three periods are cleared away; of the
    // next four, each meter may miss one.
    for (int outage = 0; outage < 3; ++outage) {
      listen(3);  // they come apart
      listen(4);
      EXPECT_EQ(heard.size(), devices.size());
      for (const auto& [topic, times] : heard)
        EXPECT_GE(times, topic == "quick" ? 3 * period : 3) << topic;
      bench.online = false;
      // Two and a half periods, in whole seconds 12 or 150, so every meter is overdue when the
      // broker is back.
      bench.run(std::chrono::seconds(period) * 5 / 2);
      bench.online = true;
    }
  }
}

// A broker answers what a unit may not publish by ending the connection, and what has left behind
// that is lost.
TEST(CloudPort, AUnitThatTheBrokerRefusesSilencesNoOthers) {
  // The third unit stands behind the refused one, so in a fixed order its documents would be cut
  // off whenever all are due together.
  CloudBench bench{{.devices = {"mora,1,a,,,5", "mora,1,refused,,,5", "mora,1,b,,,5"}}};
  std::string heard;
  for (int second = 0; second < 30; ++second) {
    bench.run(990ms);
    const std::string sent = bench.published();
    const std::size_t end = sent.find("refused {");
    heard += sent.substr(0, end);
    // A refusal keeps the connection down for the next round. Nothing leaves in that one, find
    // gives npos, and the broker is back.
    bench.online = end == sent.npos;
  }
  EXPECT_THAT(heard, HasSubstr("a {"));
  EXPECT_THAT(heard, HasSubstr("b {"));
}

TEST(Rvlp, ADeadDeviceAmongLiveOnesIsLeftOut) {
  CloudBench bench{{.devices = {"rvlp,1,,,7", "rvlp,1,,,8"}}};
  // Analog 2 belongs to device 8. It is enabled, so unlike a spare point it counts against its
  // device.
  kit::MarkInvalid(0, PNT_AI, 2, 1);
  bench.run(1020ms);
  const std::string sent = bench.published();
  EXPECT_THAT(sent, HasSubstr(R"("devId":7)"));
  EXPECT_THAT(sent, Not(HasSubstr(R"("devId":8)")));
}

TEST(CloudPort, ChangesAreToldOfValidPointsOnly) {
  for (const char* device : {"qrlm_v2,1,factory/warning", "dovcommon,1,dov,,5,600"}) {
    CloudBench bench{{.devices = {device}}};
    bench.run(5s);
    bench.confirming = false;
    bench.gateway->setAnalog(0, 5);
    bench.run(5s);
    bench.confirming = true;
    bench.published();
    bench.gateway->setAnalog(0, 7);
    kit::MarkInvalid(0, PNT_AI, 0, 1);
    bench.run(5s);
    EXPECT_EQ(bench.published(), "") << device;
    // What comes again is the 5 that was told before, not the 7 that stands in the dead point now.
    bench.loseUnconfirmed();
    bench.run(5s);
    const std::string again = bench.published();
    EXPECT_THAT(again, HasSubstr("\":5}"));
    EXPECT_THAT(again, Not(HasSubstr("\":7}")));
    // The same 7 written again has to count as a fresh reading, and as the platform was last told
    // 5, it is a change.
    bench.gateway->setAnalog(0, 7);
    bench.run(5s);
    EXPECT_THAT(bench.published(), HasSubstr(":7}")) << device;
  }
}

TEST(Qrlm, EachDeviceReportsItsChanges) {
  CloudBench bench{{.devices = {"qrlm_v2,1,factory/warning/a", "qrlm_v2,1,factory/warning/b"}}};
  bench.tick();
  bench.published();
  bench.gateway->setAnalog(0, 1);
  bench.gateway->setAnalog(2, 2);
  bench.run(3s);
  // Each change leaves in its own device's document. The time is still the bench's first second
  // although 3 s have passed, so changes don't wait for a cycle.
  EXPECT_EQ(bench.published(),
            R"(factory/warning/a {"fId":101,"time":1709280000,"items":[{"n":"Ua","v":1}]})"
            "\n"
            R"(factory/warning/b {"fId":102,"time":1709280000,"items":[{"n":"水位","v":2}]})");
}

TEST(Qrlm, StatesLeaveAtOnceAndEachCycle) {
  CloudBench bench{{.devices = {"qrlm_v2,1,factory/onoff"}}};
  bench.tick();
  bench.published();
  bench.gateway->setDigital(0, 0);
  // One tick carries the change alone. The 960 ms below make 1020 ms since the start, and with
  // that cycle all points leave.
  bench.tick();
  EXPECT_EQ(bench.published(),
            R"(factory/onoff {"fId":101,"time":1709280000,"items":[{"n":"Breaker","v":0}]})");
  bench.run(960ms);
  EXPECT_THAT(bench.published(), HasSubstr(R"([{"n":"Ua","v":230.5},)"));
}

TEST(Dovcommon, ChangesLeaveEveryTwoSeconds) {
  CloudBench bench{{.devices = {"dovcommon,1,dov,,5,60"}}};
  // Ends just behind a look for changes, so the next one is 2 s away and 1980 ms stay silent. The
  // 4 s then span more than one look, and the change still leaves only once.
  bench.run(2010ms);
  bench.published();
  bench.gateway->setDigital(1, 1);
  bench.run(1980ms);
  EXPECT_EQ(bench.published(), "");
  bench.run(4s);
  EXPECT_EQ(bench.published(),
            R"(dov/GW-01 [{"sensor_device_id":5,"port_id":1,"diname":"di_2a2","sdata":1}])");
}

TEST(Dovcommon, APlatformThatTakesTenASecondHearsTheChangesOfEveryMeter) {
  constexpr int kMeters = 16;
  std::vector<std::string> devices;
  std::string units = std::to_string(kMeters);
  for (int i = 0; i < kMeters; ++i) {
    devices.push_back("dovcommon,1,t" + std::to_string(i) + ",,5,600");
    units += ",1,0,0,0,0,0";
  }
  CloudBench bench{{.devices = devices, .units = units, .analogs = kMeters}};
  constexpr int kPlatforms = 20;  // their seconds begin apart
  struct {
    std::map<std::string, int> heard;
    int second = 0, taken = 0;
  } platforms[kPlatforms];
  for (int tick = 0; tick < 2000; ++tick) {
    // Every meter changes on every tick, so each look finds something. 16 documents in 2 s are 8 a
    // second, which fits only if they are spread and don't leave as one burst of 16.
    for (int i = 0; i < kMeters; ++i) bench.gateway->setAnalog(i, static_cast<float>(tick));
    bench.tick();
    std::istringstream documents(bench.published());
    for (std::string document; std::getline(documents, document);)
      for (int i = 0; i < kPlatforms; ++i) {
        auto& [heard, second, taken] = platforms[i];
        // Platform i is i / 20 s ahead. Its count starts again with each of its seconds, and the
        // eleventh document within one is dropped.
        const int now = static_cast<int>(tick * 0.03 + static_cast<double>(i) / kPlatforms);
        if (std::exchange(second, now) != now) taken = 0;
        if (++taken <= 10) ++heard[document.substr(0, document.find('/'))];
      }
  }
  for (const auto& [heard, second, taken] : platforms) {
    EXPECT_EQ(heard.size(), kMeters);
    // 2000 ticks of 0.03 s are 60 s, or 30 looks a meter, so about three may be missing.
    for (const auto& [topic, times] : heard) EXPECT_GE(times, 27) << topic;  // in 60 s
  }
}

TEST(Dovcommon, AllPointsLeaveBehindAnOutageThoughAChangeWasLost) {
  CloudBench bench{{.devices = {"dovcommon,1,dov,,5,600"}}};
  const auto failsFor10Minutes = [&bench] {
    bench.online = false;
    bench.loseUnconfirmed();
    bench.run(600s);
    bench.online = true;
    bench.published();
    bench.run(1s);
  };
  bench.run(3s);
  bench.confirming = false;
  bench.gateway->setDigital(1, 1);
  bench.run(3s);
  failsFor10Minutes();
  // The change was digital 1. 230.5 is analog 0, which hasn't moved, so it shows that all points
  // have left.
  EXPECT_THAT(bench.published(), HasSubstr("230.5"));

  // The next outage takes the same change along, so it is tried alone when all points are due.
  failsFor10Minutes();
  bench.confirming = true;
  bench.confirm();
  bench.run(5s);
  EXPECT_THAT(bench.published(), HasSubstr("230.5"));
}

// Every 2 s it looks for changes, and mostly there are none.
TEST(Dovcommon, WithoutChangesSilencesNobodyBehindARefusal) {
  CloudBench bench{{.devices = {"dovcommon,1,dov,,5,600", "qrlm_v2,1,factory/warning"}}};
  bench.ignored = "dov";
  for (int second = 0; second < 60; ++second) {
    // For 30 s there are changes to refuse; for the next 30 s the connection still fails each
    // round, but analog 0 stays at 29.
    if (second < 30) bench.gateway->setAnalog(0, static_cast<float>(second));
    bench.run(990ms);
    bench.loseUnconfirmed();
  }
  bench.ignored = "-";
  bench.run(300s);
  bench.published();
  bench.gateway->setAnalog(0, 8);
  bench.gateway->setAnalog(2, 7);
  bench.run(3s);
  const std::string sent = bench.published();
  EXPECT_THAT(sent, HasSubstr(R"("sdata":8)"));
  EXPECT_THAT(sent, HasSubstr(R"("v":7)"));
}

// Readings end the connection, too, and would take along what leaves alone.
TEST(Readings, OnATopicThatIsNotAllowedSilenceNoOthers) {
  const struct {
    const char* device;
    int heard;  // in 600 s
  } cases[] = {
      {"dovcommon,1,bad,,5,1", 500}, {"mora,1,bad,,,1", 100}, {"bianpozhili,1,bad,,5,1", 500}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.device);
    CloudBench bench{{.devices = {one.device, "qrlm_v2,1,factory/warning"}}};
    int heard = 0;
    for (int second = 0; second < 600; ++second) {
      // Point 0 belongs to the refused unit, point 2 to the one on the factory topic, so both have
      // something to tell in each round.
      for (const int point : {0, 2}) bench.gateway->setAnalog(point, static_cast<float>(second));
      const SOA_DEF event{.iPntNo = 1};
      if (second % 10 == 0) ProvWriteSoaData(1, &event);
      // Answers wait until it is clear whether the refused topic was in this round. If so, all of
      // it is lost, and a factory document in it isn't counted even if it left first; otherwise
      // confirm() answers.
      bench.confirming = false;
      bench.run(990ms);
      const std::string sent = bench.published();
      const bool ended = sent.find("bad") != sent.npos;
      heard += !ended && sent.find("factory/") != sent.npos;
      bench.online = !ended;
      ended ? bench.loseUnconfirmed() : bench.confirm();
      bench.tick();
      bench.online = true;
    }
    EXPECT_GT(heard, one.heard);
  }
}

TEST(Bianpozhili, EventsGoOutUnderTheirOwnDevice) {
  CloudBench bench{{.devices = {"bianpozhili,1,a,,5", "bianpozhili,1,b,,6"}}};
  for (const int point : {3, 1}) {
    // The time ends in hour 7, minute 8, second 9 and, behind a 0, 10 ms, printed as .010. The
    // value is rounded to four decimals, 1.2346. Point 3 is written first, yet device a with point
    // 1 comes out first.
    const SOA_DEF event{
        .iPntNo = point, .fValue = 1.23456F, .SoaTime = {2024, 2, 29, 0, 0, 7, 8, 9, 0, 10}};
    ProvWriteSoaData(1, &event);
  }
  bench.run(1020ms);
  const std::string rest = R"(","time":"2024-02-29 07:08:09.010","sdata":1.2346}])";
  EXPECT_EQ(bench.published(),
            R"(a/GW-01 [{"sensor_device_id":5,"port_id":1,"ainame":"ai_2a2)" + rest + "\n" +
                R"(b/GW-01 [{"sensor_device_id":6,"port_id":1,"ainame":"Flow)" + rest);
  // The first second held events only, and the readings follow in the next.
  bench.run(1020ms);
  EXPECT_THAT(bench.published(), HasSubstr(R"("ainame":"Ua","sdata":230.5)"));
}

TEST(Tpwk, LongCyclesAreMinutes) {
  CloudBench bench{{.devices = {"tpwk,1,,,,90"}}};
  // Lets the 90 s cycle pass at once; 90 / 60 is the 1.5 in the document.
  AdvanceTestClock(90);
  bench.tick();
  EXPECT_THAT(bench.published(), HasSubstr(R"("gap":{"unit":0,"val":1.5})"));
}

TEST(Sorvan, AMissingSourceIsNotThePointBeforeIt) {
  CloudBench bench{{.devices = {"sorvan,1"}}};
  // The source has no analog 99, so key 1 has to be null. A value kept from key 0 would show 230.5
  // twice.
  static_cast<PROV_AI_PNT*>(SioParam[1].m_psVelox->AiPtr)[1].PntNo = 99;
  bench.run(1020ms);
  EXPECT_THAT(bench.published(), HasSubstr("\"0\":\t230.5,\n\t\t\"1\":\tnull,"));
}

TEST(Zvq, Documents) {
  // The two carrier files with a 1 belong to network card 1 and usb0, and they give the 1 of eth1
  // and of 4G/5G below.
  CloudBench bench{{.devices = {"ZVQ,1,z"},
                    .disk = {{"/sys/class/net/" + NetCardName(1) + "/carrier", "1\n"},
                             {"/sys/class/net/usb0/carrier", "1\n"}}}};
  // All of this has to stand before the first tick, which already sends the Status document.
  SetText(DsDedurizuvu.FendMsg.SetTcpIpAddr[0], "10.0.0.1");
  SetText(DsDedurizuvu.FendMsg.SetTcpIpAddr[1], "10.0.1.1");
  std::memset(NetCardMacCode, 0xA5, sizeof NetCardMacCode);
  SetText(DeviceName, "VT4100");
  SetText(DsDedurizuvu.uptimestr, "1 days,2:3");
  SetText(DsDedurizuvu.route, "eth0");
  DsDedurizuvu.cpu_use = 7;
  bench.tick();
  EXPECT_EQ(
      bench.published(),
      R"(z/Status {"guid":"GW-01","msgType":1028,"time":"2024-03-01 08:00:00.030",)"
      R"("Name":"VT4100","KernelVersion":"V2.07","KernelDate":"2021-12-28 16:58:00",)"
      R"("ComPortNum":2,"NetPortNum":128,)"
      R"("ipaddr":[{"IPAddr1":"10.0.0.1"},{"IPAddr2":"10.0.1.1"}],)"
      R"("macaddr":[{"MacAddr1":"a5-a5-a5-a5-a5-a5"},{"MacAddr2":"a5-a5-a5-a5-a5-a5"}],)"
      R"("uptime":"1 days,2:3","cpu":7,"memory":0,"mem_use_rate":0,"disk":0,"disk_use_rate":0,)"
      R"("route":"eth0","nb_connect":"0","eth0":"0","eth1":"1","eth2":"0","eth3":"0",)"
      R"("4G/5G":"1","wifi":"0"})");
  bench.run(990ms);
  EXPECT_EQ(bench.published(),
            R"(z/MonitorData {"time":"2024-03-01 08:00:01.020","Data":[)"
            R"({"name":"mqtt_connect","value":"1"},{"name":"Feeder_Ua","value":"230.500000"},)"
            R"({"name":"Feeder_","value":"10.000000"},{"name":"Feeder_Breaker","value":"1"},)"
            R"({"name":"Feeder_","value":"0"},{"name":"Feeder_Energy","value":"1500.000000"}]})");
  SioParam[0].Status = 0;
  bench.run(1020ms);
  // The text spans the second analog and the breaker behind it, so it shows both kinds: a line
  // that is down makes both 0, while dead analogs further below leave the breaker its 1.
  EXPECT_THAT(bench.published(), HasSubstr(R"("0.000000"},{"name":"Feeder_Breaker","value":"0"})"));
  SioParam[0].Status = 1;
  kit::MarkInvalid(0, PNT_AI, 0, 2);  // its device is dead, others on the line aren't
  bench.run(1020ms);
  EXPECT_THAT(bench.published(), HasSubstr(R"("0.000000"},{"name":"Feeder_Breaker","value":"1"})"));
}

TEST(Birchby, AnalogsCarryTheirPlaceInThePlc) {
  CloudBench bench{{.devices = {"snap7_birchby,0", "snap7_birchby,1,plc,,,,,,,,1,20,30"}}};
  // Only analog 2 gets a place, so Flow, analog 3, goes out with -1 for block and address. The
  // addresses aren't part of the bench, so the test withdraws them itself.
  kit::OfferAddresses(0, {.system = kit::AddressSystem::kS7, .analogs = {{2, {0, 0, 10, 12}}}});
  bench.run(1020ms);
  kit::WithdrawAddresses(0);
  const std::string time = R"("time":"2024-03-01 08:00:01.020")";
  // The count of 2 is that of the analogs, not of the four entries. 12.345678 is a float, and as a
  // double it prints as 12.345678329467773.
  EXPECT_EQ(
      bench.published(),
      "plc " + Json::Parse(R"({"dev":"GW-01","count":2,)" + time + R"(,"data":[)" +
                           R"({"block":10,"addr":12,)" + time +
                           R"(,"name":"水位","value":12.345678329467773},)" +
                           R"({"block":-1,"addr":-1,)" + time + R"(,"name":"Flow","value":0},)" +
                           R"({"addr":20,"value":0,"state":0},{"addr":30,"value":0,"state":0}]})")
                   .formatted());
}

TEST(Pelimar, RegistersAreGroupedByUnitAndFunction) {
  CloudBench bench{{.devices = {"pelimar,1"}, .units = "1,4,3,2,0,0,0,all,,,"}};
  // The last two numbers of an address are function and register: {0, 1, 3, 100} becomes code 100
  // under 03. Digital 0 at 101 joins that group, and analog 3, without an address, is left out.
  kit::OfferAddresses(0, {.analogs = {{0, {0, 1, 3, 100}}, {1, {0, 1, 4, 7}}, {2, {1, 2, 3, 0}}},
                          .digitals = {{0, {0, 1, 3, 101}}}});
  // 0x10005 is 65541, and only its low 16 bits are sent, which is 5.
  static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[0].RawValue = 0x10005;
  const auto data = [&](bool keyed) {
    return Json::Parse(pubsub::build_pelimar_json_data(bench.port(), bench.port().m_psDevices[0],
                                                       keyed))["data"]
        .compact();
  };
  const std::string feeder3 = R"([{"code":100,"data":5},{"code":101,"data":1}])";
  EXPECT_EQ(
      data(false),
      R"([{"devid":"Feeder","devdata":[{"function":"03","funcdata":)" + feeder3 +
          R"(},{"function":"04","funcdata":[{"code":7,"data":10}]}]},)"
          R"({"devid":"Pump","devdata":[{"function":"03","funcdata":[{"code":0,"data":12}]}]}])");
  // The keyed form holds the same groups, with device and function as keys instead of values.
  EXPECT_THAT(data(true), StartsWith(R"([{"Feeder":{"03":)" + feeder3 + R"(,"04":)"));
  kit::WithdrawAddresses(0);
}

}  // namespace
