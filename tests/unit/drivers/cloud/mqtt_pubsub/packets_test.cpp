// The packets of gates, hoists and scanners on their way through a port's ring.
#include "drivers/cloud/mqtt_pubsub/packets.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <set>
#include <sstream>

#include "base/file.h"
#include "base/paths.h"
#include "cloudbench.h"
#include "support/runninglog.h"

namespace {

struct Site : CloudBench {
  explicit Site(const std::string& gateRole = "1")
      : CloudBench(
            {.devices = {"smzzj," + gateRole + ",gate,,,999", "shengjiangjiandtaji,0,hoist,,501,,1",
                         "shengjiangjiandtaji,1,crane,,502,,2", "erweima_shaoma,0,scan,,0x10"},
             .field = "CPSBANDSMZZJ"}) {}

  static void put(int kind, const std::string& text, const char* id = "", bool last = true) {
    SetOfflineCpsbSmzzjMqttPacketData(kField, kCloud, last, kind, 12, 3, id, text.data(),
                                      static_cast<int>(text.size()));
  }
  static int held() { return ProvHaveOfflineCpsbSmzzjMqttPacketData(kCloud); }
};

std::string Record(const std::string& base) {
  return R"({"Md5Info":"x","BaseInfo":{"GateNo":"G",)" + base + "}}";
}
const std::string kPass = R"("RecordId":1,"userId":"u","time":"t",)";
const std::string kGate = R"(gate/GW-01 [{"sensor_device_id":12,"port_id":3,)";
const std::string kNewId = R"("messageId":"20240301080000030001200030001",)";
const std::string kScan = R"([{"sensor_device_id":9}])";
const std::string kScanned = R"(scan/GW-01 [{"sensor_device_id":16}])";

TEST(Packets, BecomeTheirPlatformsDocuments) {
  const struct {
    int kind;
    std::string text, published;
    const char* id = "";
  } cases[] = {
      {1, Record(kPass + R"("status":"1","contrastData":"98","pictureData":"jpg")"),
       kGate + kNewId + R"("messageType":"R003","pdata":[{"userId":"u","time":"t","status":"1",)" +
           R"("contrastValue":"98","picture":"jpg"}]}])"},
      {1, Record(kPass + R"("status":1)"),
       kGate + kNewId + R"("messageType":"R003","pdata":[{"userId":"u","time":"t",)" +
           R"("contrastValue":"123","picture":""}]}])"},
      {1, Record(R"("RecordId":1,"userId":"","time":"t","status":1)"), ""},
      {2, Record(R"("Status":1,"UpdateTime":null)"),
       kGate + kNewId + R"("messageType":"R002","pdata":[{"status":"heart-Ok"}]}])"},
      {2, Record(R"("Status":1)"), ""},
      {3, R"([{"Code":"00000","userId":"u"},{"Code":"1"},{"Code":"","userId":5}])",
       kGate + R"("messageId":"m","messageType":"R008","pdata":[{"userId":"u","status":"0"},)" +
           R"({"userId":"","status":"1"},{"status":"1"}]}])",
       "m"},
      {4, "[]", kGate + R"("messageType":"R009"}])"},
      {4, R"({"Code":0})", ""},
      {5, R"({"Code":"00000","userId":"u"})",
       kGate + R"("messageType":"R010","pdata":[{"status":"0"}]}])"},
      {6, R"([{"sensor_device_id":2,"v":1},{"w":2}])",
       R"(crane/GW-01 [{"sensor_device_id":502,"v":1},{"w":2}])"},
      {7, R"({"a":{"sensor_device_id":1}})", R"(hoist/GW-01 [{"a":{"sensor_device_id":501}}])"},
      {7, R"([{"sensor_device_id":1},{"sensor_device_id":2}])", ""},
      {8, kScan, kScanned},
      {8, "no JSON", ""},
      {9, kScan, ""},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.text);
    Site site;
    site.put(one.kind, one.text, one.id);
    site.tick();
    EXPECT_EQ(site.published(), one.published);
    EXPECT_EQ(site.held(), 0);
  }
}

TEST(Packets, ListsAreCutAndSequenceNumbersWrap) {
  Site site;
  Json list = Json::Array();
  for (int i = 0; i < 350; ++i) list.push(Json::Object().add("Code", "1"));
  site.put(5, list.compact());
  site.tick();
  EXPECT_EQ(Json::Parse(site.published().substr(11)).at(0)["pdata"].items().size(), 300U);

  site.port().m_iSubWgSequenceNo = 9999;
  for (int i = 0; i < 2; ++i) site.put(2, Record(R"("Status":1,"UpdateTime":1)"));
  site.tick();
  EXPECT_THAT(site.published(), testing::ContainsRegex("00039999\".*\n.*00030000\""));
}

TEST(Packets, OfOneMessageLeaveTogetherOnceItIsComplete) {
  Site site;
  site.put(5, R"({"Code":"00000"})", "a", false);
  site.put(5, R"({"Code":"00000"})", "older", false);
  site.tick();
  EXPECT_EQ(site.published(), "");
  site.put(5, "no document, and the last", "a");
  site.put(8, kScan);
  site.tick();
  EXPECT_EQ(site.published(),
            kGate + R"("messageId":"a","messageType":"R010","pdata":[{"status":"0"}]}])" + "\n" +
                kScanned);
}

TEST(Packets, StayUntilTheClientTakesThem) {
  Site site;
  site.put(8, kScan);
  site.online = false;
  site.tick();
  site.online = site.refusing = true;
  site.tick();
  site.refusing = false;
  site.port().cipher.aes_type = cloud::kRsaPublic;  // without a key
  site.tick();
  EXPECT_EQ(site.published(), "");
  site.port().cipher.aes_type = 0;
  site.run(90ms);
  EXPECT_EQ(site.published(), kScanned);
}

// A line may have been silent for long before anybody notices.
TEST(Packets, ThatALineLosesLeaveAgainInOrder) {
  for (const auto pause : {0s, 4s}) {
    SCOPED_TRACE(pause.count());
    Site site;
    site.confirming = false;
    for (const char* sensor : {"1", "2"}) {
      site.run(pause);
      site.put(8, R"([{"sensor_device_id":9,"n":)" + std::string(sensor) + "}]");
      site.tick();
    }
    const std::string both = site.published();
    EXPECT_THAT(both, testing::HasSubstr(R"("n":2)"));
    site.online = false;
    site.loseUnconfirmed();
    site.run(1s);
    site.online = site.confirming = true;
    site.run(90ms);
    EXPECT_EQ(site.published(), both);
    site.run(20s);
    EXPECT_EQ(site.published(), "");
  }
}

// A door opens, the line drops with that on its way, and drops again. Then the door closes.
TEST(Packets, OnALineThatDropsTwiceEndWithTheNewest) {
  const struct {
    int doors, drops;
    std::chrono::milliseconds away;
  } cases[] = {{1, 1, 1100ms}, {1, 2, 1100ms}, {1, 2, 10s}, {2, 2, 1100ms}};
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << one.doors << " doors, " << one.drops << " drops of "
                                    << one.away.count() << " ms");
    Site site;
    const auto move = [&](const char* state) {
      for (int door = 0; door < one.doors; ++door)
        site.put(8, "[{\"" + std::to_string(door) + "\":\"" + state + "\"}]");
    };
    site.confirming = false;
    move("open");
    for (int drop = 0; drop < one.drops; ++drop) {
      for (int tick = 0; tick < 1000 && site.published().empty(); ++tick) site.tick();
      site.online = false;
      site.loseUnconfirmed();
      site.run(one.away);
      site.online = true;
    }
    site.confirming = true;
    move("closed");
    site.run(60s);
    const std::string sent = site.published();
    ASSERT_THAT(sent, testing::HasSubstr("open"));
    ASSERT_THAT(sent, testing::HasSubstr("closed"));
    EXPECT_LT(sent.rfind("open"), sent.find("closed")) << sent;
  }
}

// A broker may refuse a document for good, while it takes others on its topic.
TEST(Packets, ThatTheBrokerRefusesAreGivenUpInTheEnd) {
  std::filesystem::remove(FilePath(paths::kRunningLog));
  Site site;
  site.confirming = false;
  site.put(6, R"([{"sensor_device_id":2,"n":"bad"}])");
  int tries = 0;
  for (int second = 0; second < 600; ++second) {
    site.run(990ms);
    const bool isRefused = site.published().find("bad") != std::string::npos;
    tries += isRefused;
    isRefused ? site.loseUnconfirmed() : site.confirm();
    site.put(6, R"([{"sensor_device_id":2}])");
  }
  EXPECT_EQ(tries, 5);
  EXPECT_THAT(Logged("which is given up"), testing::HasSubstr("bytes on crane/"));
}

// It may refuse a whole topic, with a reason, until somebody allows it.
TEST(Packets, OnATopicThatIsAllowedInTheEndAllArrive) {
  Site site;
  site.ignored = "scan";
  int left = 0;
  for (int second = 0; second < 600; ++second) {
    site.put(8, R"([{"n":)" + std::to_string(second) + "}]");
    site.put(6, R"([{"sensor_device_id":2}])");
    site.run(990ms);
    const std::string sent = site.published();
    for (std::size_t at = 0; (at = sent.find("scan/", at)) != sent.npos; ++at) ++left;
    site.loseUnconfirmed();
  }
  EXPECT_LT(left, 700);
  site.ignored = "-";
  site.run(301s);
  const std::string sent = site.published();
  EXPECT_EQ(std::ranges::count(sent, '['), 600);
}

// Two doors have moved in vain, and do so once more when the topic is allowed. That leaves first.
TEST(Packets, OnATopicThatIsAllowedLaterEndWithTheNewest) {
  for (const int allowedAt : {100, 3601}) {
    SCOPED_TRACE(allowedAt);
    Site site;
    site.ignored = "scan";
    for (int second = 0; second <= allowedAt; ++second) {
      if (second == allowedAt) site.ignored = "-";
      if (second % 10 == 0 || second == allowedAt)
        for (const char* door : {"a", "b"})
          site.put(8, "[{\"" + std::string(door) + "\":" + std::to_string(second) + "}]");
      site.run(990ms);
      site.loseUnconfirmed();
    }
    site.run(301s);
    const std::string sent = site.published();
    for (const char* door : {"\"a\":", "\"b\":"})
      EXPECT_EQ(std::stoi(sent.substr(sent.rfind(door) + 4)), allowedAt);
  }
}

// Who waits for its fate has heard that it has arrived.
TEST(Packets, ThatHaveArrivedStaySoWhenTheirCopyIsRefused) {
  Site site;
  site.tick();
  site.published();
  site.confirming = false;
  const auto send = [&](const char* document, MqttReceipt* fate = nullptr) {
    return site.port().outbox.send(site.port(), "door", document, fate);
  };
  MqttReceipt older, newest;
  ASSERT_TRUE(send("older", &older));
  for (int second = 0; second < 40 || !site.published().empty(); ++second) {
    site.loseUnconfirmed();
    site.run(990ms);
  }
  ASSERT_TRUE(send("newest", &newest));
  site.confirm();
  for (int second = 0; second < 900; ++second) {
    site.run(990ms);
    const bool isCopy = site.published().find("est") != std::string::npos;
    isCopy ? site.loseUnconfirmed() : site.confirm();
    send("another");
  }
  EXPECT_EQ(*newest, MqttDelivery::kDelivered);
}

// When it refuses everything, it is the broker that is in trouble, and it may be so for long.
TEST(Packets, WaitForABrokerThatTakesNothing) {
  for (const bool ends : {false, true}) {
    SCOPED_TRACE(ends);
    Site site;
    site.confirming = false;
    for (int minute = 0; minute < 200; ++minute) {
      site.put(6, R"([{"sensor_device_id":2,"n":)" + std::to_string(minute) + "}]");
      for (int second = 0; second < 60; ++second) {
        site.run(960ms);
        site.online = !ends || site.published().empty();
        site.loseUnconfirmed();
        site.tick();
        site.online = true;
      }
    }
    site.confirming = true;
    site.published();
    site.run(301s);
    std::istringstream documents(site.published());
    std::set<std::string> arrived;
    for (std::string one; std::getline(documents, one);)
      if (one.starts_with("crane/")) arrived.insert(one);
    EXPECT_EQ(arrived.size(), 200U);
  }
}

// What is under way has its place when all of it has to wait.
TEST(Packets, ThatAreLargeOutlastTheLine) {
  Site site;
  site.tick();
  site.confirming = false;
  std::vector<MqttReceipt> fates(1);
  while (site.port().outbox.send(site.port(), "t", std::string(5 << 20, 'x'), &fates.back()))
    fates.emplace_back();
  fates.pop_back();
  EXPECT_GE(fates.size(), 2U);
  site.online = false;
  site.loseUnconfirmed();
  site.tick();
  for (const MqttReceipt& fate : fates) EXPECT_EQ(*fate, MqttDelivery::kPending);
}

// Some brokers throw away what comes too fast, without a word.
TEST(Packets, ThatTheBrokerNeverConfirmsHoldUpNoOthersForLong) {
  Site site;
  site.confirming = false;
  site.put(8, R"([{"sensor_device_id":9,"n":1}])");
  site.tick();
  site.online = false;
  site.loseUnconfirmed();
  site.run(1s);
  site.online = true;
  site.run(1s);  // it has left again
  site.confirming = true;
  site.published();
  site.put(8, R"([{"sensor_device_id":9,"n":2}])");
  site.run(61s);
  EXPECT_THAT(site.published(), testing::HasSubstr(R"("n":2)"));
}

// As it does with a photo beyond its packet limit. The others arrive.
TEST(Packets, ThatEndTheConnectionCostTheOthersNothing) {
  Site site;
  const auto put = [&site](int n) {
    site.put(8, R"([{"sensor_device_id":9,"n":)" + std::to_string(n) + "}]");
  };
  for (const int n : {1, 2, 3}) put(n);
  std::map<std::string, int> sent;
  int connections = 0;
  for (int second = 0; second < 200; ++second) {
    site.confirming = false;
    if (second % 10 == 9) put(4);
    site.tick();
    std::istringstream documents(site.published());
    bool ends = false;
    for (std::string one; std::getline(documents, one);) {
      ++sent[one.substr(one.find("\"n\":") + 4, 1)];
      ends = ends || one.find("\"n\":2") != one.npos;
    }
    site.online = !ends;
    connections += ends;
    ends ? site.loseUnconfirmed() : site.confirm();
    site.run(960ms);
    site.online = true;
  }
  EXPECT_EQ(connections, 6);
  EXPECT_EQ(sent["2"], 6);
  EXPECT_LE(sent["1"], 2);
  EXPECT_LE(sent["3"], 3);
  EXPECT_EQ(sent["4"], 20);
  EXPECT_EQ(site.held(), 0);
}

// Scans come on a topic that the broker doesn't allow. It ends the connection for each, or throws
// them away without a word. The crane's packets are to leave all the same, and the scans once they
// are allowed.
TEST(Packets, OnATopicThatIsNotAllowedSilenceNoOthers) {
  for (const bool ends : {true, false})
    for (const bool allowedBefore : {true, false}) {
      SCOPED_TRACE(std::to_string(ends) + std::to_string(allowedBefore));
      Site site;
      std::filesystem::remove(FilePath(paths::kRunningLog));
      if (allowedBefore) site.put(8, kScan);
      site.tick();
      site.published();
      int losses = 0, scans = 0, heard = 0, now = 0, left = 0;
      const auto run = [&](int seconds, bool allowed) {
        if (!allowed && !ends) site.ignored = "scan";
        for (int second = 0; second < seconds; ++second, ++now) {
          if (allowed || ends || second % 60 < 10) site.put(8, kScan);
          site.put(6, R"([{"sensor_device_id":2}])");
          site.confirming = allowed || !ends;
          site.tick();
          const std::string sent = site.published();
          const std::size_t scan = sent.find("scan/");
          scans += scan != sent.npos;
          if (scan != sent.npos) left = now;
          // What the client has waited for in vain, and what the end of the connection takes along.
          const bool lost = !allowed && (ends ? scan != sent.npos : now == left + 21);
          losses += lost && ends;
          heard += sent.substr(0, ends && lost ? scan : sent.npos).find("crane/") != sent.npos;
          site.online = !lost || !ends;
          lost ? site.loseUnconfirmed() : ends ? site.confirm() : void();
          site.run(960ms);
          site.online = true;
        }
      };
      run(600, false);
      EXPECT_LT(losses, 70);
      scans = heard = 0;
      run(600, false);
      EXPECT_LE(scans, 2);
      EXPECT_GT(heard, 590);
      EXPECT_THAT(ReadFile(FilePath(paths::kRunningLog)).value_or(""),
                  testing::HasSubstr("to allow scan/GW-01"));
      site.ignored = "-";
      site.confirming = true;
      run(300, true);
      scans = 0;
      run(60, true);
      EXPECT_EQ(scans, 60);
    }
}

// The slip of a first day: the port's only topic isn't allowed.
TEST(Packets, OnTheOnlyTopicThatIsNotAllowedAreToldInTheLog) {
  enum Trouble { kRefuses, kIgnores, kEnds };
  for (const Trouble trouble : {kRefuses, kIgnores, kEnds}) {
    SCOPED_TRACE(trouble);
    std::filesystem::remove(FilePath(paths::kRunningLog));
    Site site;
    site.confirming = false;
    for (int second = 0; second < 300; ++second) {
      if (second % 60 == 0) site.put(8, kScan);
      site.run(960ms);
      if (trouble == kIgnores && second % 30 != 0) continue;
      site.online = trouble != kEnds || site.published().empty();
      site.loseUnconfirmed();
      site.tick();
      site.online = true;
    }
    EXPECT_THAT(Logged("to allow scan/GW-01"), testing::Not(""));
  }
}

// A broker refuses everything for a moment, or ends the connection at each document. Or it doesn't
// allow the scans, and each try on them takes along what a slow platform hasn't confirmed yet.
TEST(Packets, ThatABrokerInTroubleLosesArriveSoonAfterwards) {
  enum Trouble { kRefuses, kEnds, kForbidsScans };
  const struct {
    Trouble trouble;
    int begin, end, every, confirms, silence;  // seconds
  } cases[] = {{kRefuses, 60, 80, 4, 1, 45},
               {kEnds, 60, 210, 4, 1, 225},
               {kForbidsScans, 0, 600, 1, 12, 35}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.trouble);
    Site site;
    std::set<std::string> alarms;
    int put = 0, last = 0, silence = 0;
    for (int second = 0; second < 700; ++second) {
      if (second < 600 && second % one.every == 0) {
        site.put(6, R"([{"sensor_device_id":2,"n":)" + std::to_string(put++) + "}]");
        if (one.trouble == kForbidsScans) site.put(8, kScan);
      }
      site.confirming = false;
      site.tick();
      const std::string sent = site.published();
      std::size_t lost = sent.npos;
      if (!sent.empty() && second >= one.begin && second < one.end)
        lost = one.trouble == kForbidsScans ? sent.find("scan/") : 0;
      std::istringstream arrived(sent.substr(0, lost));
      for (std::string alarm; std::getline(arrived, alarm);) {
        if (!alarm.starts_with("crane/") || !alarms.insert(alarm).second) continue;
        silence = std::max(silence, second - last);
        last = second;
      }
      site.online = lost == sent.npos || one.trouble == kRefuses;
      if (lost != sent.npos)
        site.loseUnconfirmed();
      else if (second % one.confirms == 0)
        site.confirm();
      site.run(960ms);
      site.online = true;
    }
    EXPECT_EQ(std::ssize(alarms), put);
    EXPECT_LE(silence, one.silence);
  }
}

// The broker ends the connection for each scan, and then leaves one without an answer.
void ForbidScans(Site& site) {
  site.confirming = false;
  for (int second = 0; second < 30; ++second) {
    site.put(8, kScan);
    site.run(960ms);
    site.online = site.published().empty();
    site.loseUnconfirmed();
    site.tick();
    site.online = true;
  }
  for (int tick = 0; tick < 1000 && site.published() != kScanned; ++tick) site.tick();
}

TEST(Packets, LeaveWhenTheirTopicIsAllowedAgain) {
  Site site;
  ForbidScans(site);
  site.run(15s);  // that one is no suspect any more
  for (int n = 0; n < 11000; ++n) {
    site.put(8, R"([{"n":)" + std::to_string(n) + "}]");
    if (n % 100 == 99) site.tick();
  }
  site.confirm();
  site.confirming = true;
  site.run(5s);
  const std::string sent = site.published();
  EXPECT_EQ(std::ranges::count(sent, '['), 10000);  // the last ones
  EXPECT_THAT(sent, testing::EndsWith("10999}]"));
}

// A broker ends the connection for a packet until it is asked about the scans' topic, and leaves
// that without an answer. The packet, and those behind it, leave all the same.
TEST(Packets, ThatWereLostDoNotWaitForATopicThatRests) {
  Site site;
  ForbidScans(site);
  const std::string alarm = R"([{"sensor_device_id":2}])";
  site.put(6, alarm);
  std::string sent;
  for (int n = 0; n < 3000 && sent.find("scan/") == sent.npos; ++n) {
    site.tick();
    sent = site.published();
    site.online = sent.find("crane/") == sent.npos;
    if (!site.online) site.loseUnconfirmed();
  }
  ASSERT_THAT(sent, testing::HasSubstr(kScanned));
  site.ignored = "scan";
  site.confirming = true;
  site.put(6, alarm);
  site.run(30s);
  EXPECT_THAT(site.published(), testing::ContainsRegex("crane/.*crane/"));
}

// Behind a long outage the first ones may be lost alone several times in a row.
TEST(Packets, OnAWeakLineAllArrive) {
  Site site;
  for (int n = 0; n < 80; ++n) site.put(8, R"([{"n":)" + std::to_string(n) + "}]");
  std::set<std::string> arrived;
  int ends = 0;
  for (int second = 0; second < 200; ++second) {
    site.confirming = false;
    site.tick();
    const std::string sent = site.published();
    const bool ended = !sent.empty() && ends < 8;
    ends += ended;
    std::istringstream documents(ended ? "" : sent);
    for (std::string one; std::getline(documents, one);) arrived.insert(one);
    site.online = !ended;
    ended ? site.loseUnconfirmed() : site.confirm();
    site.run(960ms);
    site.online = true;
  }
  EXPECT_EQ(arrived.size(), 80U);
}

TEST(Packets, FromThePlatformGoToTheGates) {
  Site site("0");
  site.port().m_iPeerPortNo = 0;
  initCpsbSmzzjMqttPacketDataInfo(0);
  const auto queued = [] {
    std::string all;
    for (CPSBSMZZJ_MQTT_PACKET_DEF p{}; DelGetOfflineCpsbSmzzjMqttPacketData(0, &p) > 0;) {
      for (const int number :
           {int{p.bLastFlag}, p.iPortNo, p.iDataType, p.iSensor_device_id, p.iPort_id})
        all += std::to_string(number) + " ";
      all += std::string(p.szMessageId) + " " + p.ptrCpsbSmzzjMqttPacketData + "\n";
      std::free(p.ptrCpsbSmzzjMqttPacketData);
    }
    return all;
  };
  const std::string add =
      R"({"sensor_device_id":"12x","port_id":3.9,"messageType":"301","messageId":"m"})";
  const std::string other = R"({"sensor_device_id":1,"port_id":"2","messageType":302,"x":[]})";
  site.deliver("gate", "[" + add + ", " + other + R"(, {"port_id":1}])");
  EXPECT_EQ(queued(), "0 1 4 12 3 m " + add + "\n1 1 0 1 2  " + other + "\n");
  const std::string spaced = R"({ "sensor_device_id": 1, "port_id": 2, "messageType": 101 })";
  site.deliver("gate", spaced);
  EXPECT_EQ(queued(), "1 1 3 1 2  " + spaced + "\n");

  site.deliver("gate", spaced, true);
  site.port().m_iPeerPortNo = 1;  // not the gates' driver
  site.deliver("gate", spaced);
  EXPECT_EQ(queued(), "");
  EXPECT_EQ(site.held(), 0);
  EXPECT_EQ(site.published(), "");
}

}  // namespace
