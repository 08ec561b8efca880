// The gateway and its gates at the dov platform.
#include <gmock/gmock.h>
#include <regex.h>

#include <fstream>
#include <set>

#include "base/paths.h"
#include "cloudbench.h"

// Plays the dov platform against a bench: it delivers registration replies, requests, gate lists
// and passage files, and compares what the gateway sends back. The gateway has to be registered
// first, as its product and device ids form the topics of everything after; then the gates
// register one by one, and only a registered gate can pass on its passages. The Dov fixture holds
// the bench and masks the ids and times in its output, and DovGate adds the gate list and the
// steps that lead to serving gates. The counter here belongs to the replaced fsync and is shared
// by the whole program, so a test resets it before use.
static int syncs;
// C linkage gives it the very name that the drivers call. It reports success without syncing
// anything, so a test can count the calls.
extern "C" int fsync(int) {  // in place of the C library's
  ++syncs;
  return 0;
}

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The fields of a line are the gate's number, port, type, channel, direction, region and type of
// region. IN1 and OUT2 differ in their direction, 1 and 2.
constexpr char kGates[] = "IN1,80,1,2,1,R7,3\nOUT2,81,2,1,2,R7,3\n";

// The bench is built by Start and not by the fixture, because the device list and the files have
// to be there when it is constructed.
class Dov : public testing::Test {
 protected:
  void Start(std::vector<std::string> devices, PortBench::Files disk = {}) {
    // These two files are the same for every test: 2000 kB less 500 kB free make the usedMemory of
    // 1500 in the report.
    disk["/proc/meminfo"] = "MemTotal: 2000 kB\nMemFree: 500 kB\n";
    disk["/sys/class/thermal/thermal_zone0/temp"] = "41500\n";
    bench.emplace(CloudSite{.devices = std::move(devices), .disk = std::move(disk)});
  }
  // From this reply on, the gateway's topics begin with /P/D.
  void Register() {
    bench->deliver("/GW-01/register/reply",
                   R"({"deviceSn":"GW-01","productId":"P","deviceId":"D"})");
  }
  // What has left, without what differs from run to run.
  std::string Sent() {
    std::string text = bench->published();
    // The time pattern covers 13-digit milliseconds beginning with 17092800, which is the first
    // 100 s of the bench's clock. A test that runs longer would see bare times in its texts.
    for (const auto& [varying, fixed] : {std::pair{R"("[A-Z0-9]{19}")", "ID"},
                                         {"17092800[0-9]{5}", "T"},
                                         {"([0-9a-f]{2}-){5}[0-9a-f]{2}", "MAC"},
                                         {"Disk\":\t[0-9.]+", "Disk\":\tN"}}) {
      regex_t pattern;
      regcomp(&pattern, varying, REG_EXTENDED);
      // The search starts from the beginning after each replacement, so a replacement must never
      // match its own pattern, or the loop would not end.
      for (regmatch_t at; regexec(&pattern, text.c_str(), 1, &at, 0) == 0;)
        text.replace(at.rm_so, at.rm_eo - at.rm_so, fixed);
      regfree(&pattern);
    }
    return text;
  }
  std::string After(std::chrono::milliseconds time) {
    bench->run(time);
    return Sent();
  }
  // No time passes between the request and the look at the output, so an answer has to leave at
  // once.
  std::string Ask(const std::string& topic, const std::string& request, bool retained = false) {
    bench->deliver(topic, request, retained);
    return Sent();
  }
  // This is the indented form of what the gateway sends by itself; answers to requests are compact
  // and are written out in the tests.
  static std::string Formatted(const std::string& topic, const std::string& sender,
                               const std::string& more = "") {
    return topic + " {\n\t" + sender + ",\n\t\"timestamp\":\tT,\n\t\"messageId\":\tID" + more +
           "\n}";
  }
  static void Put(const std::string& path, const std::string& text) {
    fs::create_directories(fs::path(FilePath(path)).parent_path());
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // the bench runs on.
    std::ofstream(FilePath(path)) << text;
  }
  static bool Has(const std::string& path) { return fs::exists(FilePath(path)); }

  std::optional<CloudBench> bench;
};

TEST_F(Dov, RegistersThenReportsWhatChanged) {
  Start({"dov_auth,2"}, {{"/opt/dov_engid", "E9"}, {"/opt/dov_projectid", ""}});
  EXPECT_THAT(bench->client->subTopic, ElementsAre("/GW-01/register/reply"));
  const std::string registration = Formatted("/GW-01/register", "\"deviceSn\":\t\"GW-01\"");
  EXPECT_EQ(After(1020ms), registration);
  // None of these replies registers the gateway: one is for another serial number, one lacks the
  // deviceId, and one has a wildcard for it, which would open the subscriptions to other devices.
  // After each the gateway asks again.
  for (const char* reply : {R"({"deviceSn":"other","productId":"P","deviceId":"D"})",
                            R"({"productId":"P"})", R"({"productId":"P","deviceId":"#"})"}) {
    bench->deliver("/GW-01/register/reply", reply);
    EXPECT_EQ(After(1020ms), registration) << reply;
  }

  // The ids in the reply make up the three topics that are subscribed now.
  Register();
  EXPECT_THAT(bench->subscriptions,
              ElementsAre("/P/D/properties/read", "/P/D/properties/write", "/P/D/function/invoke"));
  bench->online = false;  // the report that is lost costs no property
  bench->run(1020ms);
  bench->online = true;
  EXPECT_EQ(After(1020ms),
            Formatted("/P/D/properties/report", "\"deviceId\":\t\"D\"",
                      ",\n\t\"properties\":\t{\n\t\t\"cpu\":\t0,\n\t\t\"totalMemory\":\t2000,\n"
                      "\t\t\"usedMemory\":\t1500,\n\t\t\"totalDisk\":\tN,\n\t\t\"usedDisk\":\tN,\n"
                      "\t\t\"hardwareVersion\":\t\"SV1.0\",\n\t\t\"softwareVersion\":\t\"SV1.0\",\n"
                      "\t\t\"mac\":\t\"MAC\",\n\t\t\"ipaddr\":\t\"\",\n"
                      "\t\t\"projectId\":\t\"projectId\",\n\t\t\"engId\":\t\"E9\",\n"
                      "\t\t\"bandwidth\":\t100,\n\t\t\"temp\":\t41500\n\t}"));
  // Just the free memory changes, so the next report carries usedMemory, 2000 less 400, and leaves
  // out the unchanged temperature.
  Put("/proc/meminfo", "MemTotal: 2000 kB\nMemFree: 400 kB\n");
  const std::string later = After(5000ms);
  EXPECT_THAT(later, HasSubstr("\"usedMemory\":\t1600"));
  EXPECT_THAT(later, Not(HasSubstr("temp")));
  EXPECT_THAT(later, HasSubstr(R"(/P/D/heartbeat {"deviceId":"D","timestamp":T,"messageId":ID})"));
}

TEST_F(Dov, AnswersRequests) {
  // With 0 the gateway reports nothing by itself, so the output consists of answers alone.
  Start({"dov_auth,0"});
  Register();
  // The cases build on each other: the read near the end returns what the writes before it have
  // left. Names that are unknown or no strings are passed over, and a messageId that is a number
  // is not echoed. A bandwidth of 50.7 is kept as 50. The eleven characters of projectId take 33
  // bytes in UTF-8; the read returns ten whole characters, 30 bytes.
  const struct {
    std::string topic, request, reply;
  } cases[] = {
      {"properties/read", R"({"deviceId":"D","messageId":"m","properties":["engId","x",5,"cpu"]})",
       R"({"deviceId":"D","messageId":"m","timestamp":T,"properties":{"engId":"engId","cpu":0},)"
       R"("success":true})"},
      {"properties/read", R"({"messageId":7})",
       R"({"timestamp":T,"properties":{},"success":true})"},
      {"properties/write", R"({"deviceId":"E","properties":{"temp":1}})",
       R"({"deviceId":"E","timestamp":T,"code":1,"success":false,"message":"not expected deviceId"})"},
      {"properties/write",
       R"({"properties":[{"projectId":"一二三四五六七八九十百"},{"bandwidth":50.7,"x":1}]})",
       R"({"timestamp":T,"success":true})"},
      {"properties/write", R"({"properties":{"engId":5}})",
       R"({"timestamp":T,"code":1,"success":false,"message":"property not stored"})"},
      {"properties/read", R"({"properties":["projectId","bandwidth","temp"]})",
       R"({"timestamp":T,"properties":{"projectId":"一二三四五六七八九十","bandwidth":50,"temp":0},)"
       R"("success":true})"},
      {"function/invoke", R"({"function":"play","inputs":[{"name":"a"},3]})",
       R"({"timestamp":T,"code":1,"success":false,"message":"function not supported"})"},
  };
  for (const auto& [topic, request, reply] : cases)
    EXPECT_EQ(Ask("/P/D/" + topic, request), "/P/D/" + topic + "/reply " + reply) << request;

  // There is no gate device on this port, so a request to a child gets no answer.
  EXPECT_EQ(Ask("/P/D/child/C/properties/read", "{}"), "");
  // A broker repeats a retained message at each new subscription, so an old write would come back
  // again and again. It is neither answered nor carried out.
  EXPECT_EQ(Ask("/P/D/properties/write", R"({"properties":{"projectId":"old"}})", true), "");
  std::string stored;
  std::ifstream(FilePath("/opt/dov_projectid")) >> stored;
  // The file has all eleven characters, unlike the answer to the read, and not the "old" of the
  // retained request.
  EXPECT_EQ(stored, "一二三四五六七八九十百");
}

// Each sync holds the main loop up for as long as the flash takes.
TEST_F(Dov, AMessageWritesAPropertyOnceToFlash) {
  Start({"dov_auth,0"});
  Register();
  std::string groups;
  // With these, engId occurs 501 times in a single message, and the last one counts.
  for (int i = 0; i < 500; ++i) groups += R"({"engId":"E)" + std::to_string(i) + "\"},";
  const std::string request = R"({"properties":[)" + groups + R"({"engId":"last"}]})";
  for (int repeat = 0; repeat < 2; ++repeat) {
    syncs = 0;
    EXPECT_THAT(Ask("/P/D/properties/write", request), HasSubstr("\"success\":true"));
    // The second round brings the value that is already stored, so there is nothing to write.
    EXPECT_EQ(syncs, repeat == 0 ? 1 : 0);
  }
  std::string stored;
  std::ifstream(FilePath("/opt/dov_engid")) >> stored;
  EXPECT_EQ(stored, "last");
}

TEST_F(Dov, ATooLargeRequestIsRefusedWhole) {
  Start({"dov_auth,0", "dov_sub_cpsb,0"});
  Register();
  // Valid JSON followed by a mebibyte of blanks: the size alone is the reason to refuse it. The
  // answer still carries the request's deviceId and messageId.
  const std::string request =
      R"({"deviceId":"D","messageId":"m","properties":{"engId":"x"}})" + std::string(1 << 20, ' ');
  for (const std::string topic : {"/P/D/properties/write", "/P/D/child/C/properties/write"})
    EXPECT_EQ(Ask(topic, request),
              topic + R"(/reply {"deviceId":"D","messageId":"m","timestamp":T,"code":)" +
                  (topic.find("child") == topic.npos ? "1" : "0") +
                  R"(,"success":false,"message":"message too large"})");
  // The write inside the request must not have been carried out before the refusal.
  EXPECT_FALSE(Has("/opt/dov_engid"));
}

// Adds gates behind the gateway. Their registration goes through the gateway's own topics, under
// the gate's serial number, and all later traffic under the deviceId that the platform gives them.
class DovGate : public Dov {
 protected:
  // The gateway only listens, so all that leaves is the gates'.
  void StartGates(const std::string& kind = "cpsb", const char* list = kGates) {
    // The kind names both the flavour and the list file: cpsb reads /opt/reg_cpsb_data, smzzj its
    // own.
    Start({"dov_auth,0", "dov_sub_" + kind + ",2"}, {{"/opt/reg_" + kind + "_data", list}});
  }
  void RegisterGate(const std::string& serial, const std::string& id) {
    bench->deliver("/P/D/child/" + serial + "/register/reply",
                   R"({"deviceSn":")" + serial + R"(","productId":"G","deviceId":")" + id + "\"}");
  }
  // Leaves both gates registered as C1 and C2. The last two seconds let their property reports go
  // out and drop them, so that a test sees nothing but what it causes itself.
  void StartServing() {
    StartGates();
    Register();
    bench->run(1020ms);
    RegisterGate("IN1", "C1");
    RegisterGate("OUT2", "C2");
    After(2040ms);
  }
  static std::string Registration(const std::string& serial) {
    return Formatted("/P/D/child/" + serial + "/register", "\"deviceSn\":\t\"" + serial + "\"");
  }
};

TEST_F(DovGate, ChildrenAreIntroducedOneAfterTheOther) {
  StartGates("smzzj");
  // Gates wait for the gateway: without its ids there is no topic to register them under.
  EXPECT_EQ(After(1020ms), "");
  Register();
  bench->subscriptions.clear();
  EXPECT_EQ(Sent() + After(990ms), Registration("IN1"));
  // A reply without a deviceId does not count, and the same gate asks again before the next has
  // its turn.
  bench->deliver("/P/D/child/IN1/register/reply", R"({"deviceSn":"IN1","productId":"G"})");
  EXPECT_EQ(After(990ms), Registration("IN1"));
  EXPECT_THAT(bench->subscriptions, testing::Each("/P/D/child/IN1/register/reply"));

  bench->subscriptions.clear();
  // The client now takes nothing, so the report for C1 cannot leave. It has to be kept, and OUT2
  // must wait until it is out.
  bench->refusing = true;
  RegisterGate("IN1", "C1");
  EXPECT_THAT(bench->subscriptions,
              ElementsAre("/P/D/child/C1/properties/read", "/P/D/child/C1/properties/write",
                          "/P/D/child/C1/function/invoke"));
  bench->run(990ms);
  bench->refusing = false;
  // The last field of a line takes the line feed along, hence the \n in RegionType.
  EXPECT_EQ(
      After(1020ms),
      Formatted("/P/D/child/C1/properties/report", "\"deviceId\":\t\"C1\"",
                ",\n\t\"properties\":\t{\n\t\t\"GateNo\":\t\"IN1\",\n\t\t\"GatePort\":\t\"80\",\n"
                "\t\t\"GateType\":\t\"1\",\n\t\t\"GateChannel\":\t\"2\",\n"
                "\t\t\"GateDirection\":\t\"1\",\n\t\t\"RegionNo\":\t\"R7\",\n"
                "\t\t\"RegionType\":\t\"3\\n\"\n\t}"));
  EXPECT_EQ(After(1020ms), Registration("OUT2"));
}

TEST_F(DovGate, PropertiesThatTheLineHasTakenAlongAreReportedAgain) {
  StartGates();
  Register();
  bench->run(1020ms);
  // The broker no longer confirms: the report leaves, but nobody knows whether it has arrived.
  bench->confirming = false;
  RegisterGate("IN1", "C1");
  EXPECT_THAT(After(1020ms), HasSubstr("C1/properties/report"));
  bench->online = false;
  // The messages under way are lost with the connection, so the report has to go out a second
  // time, and after its confirmation not a third time.
  bench->loseUnconfirmed();
  bench->run(10s);
  bench->online = bench->confirming = true;
  EXPECT_THAT(After(1020ms), HasSubstr("C1/properties/report"));
  EXPECT_THAT(After(60s), Not(HasSubstr("C1/properties/report")));
}

TEST_F(DovGate, ALineThatStopsEarlyDoesNotCount) {
  // Neither of the first two lines has all seven fields. They must not take up one of the device's
  // places for gates either, or IN1 would not be the first to register.
  StartGates("cpsb", "no comma\nSHORT,1,2\nIN1,80,1,2,1,R7,3\n");
  Register();
  EXPECT_EQ(After(1020ms), Registration("IN1"));
  RegisterGate("IN1", "C1");
  EXPECT_THAT(After(1020ms), HasSubstr("C1/properties/report"));
  EXPECT_EQ(After(2040ms), "");
}

TEST_F(DovGate, AnotherGateInTheListRegistersAnew) {
  StartServing();
  // The list is read again while the program runs. IN1 is still in its place and stays registered;
  // OUT3 is new and has to ask.
  Put("/opt/reg_cpsb_data", "IN1,80,1,2,1,R7,3\nOUT3,81,2,1,2,R7,3\n");
  EXPECT_EQ(After(1020ms), Registration("OUT3"));
}

// Two gates change places, and one gets a new name with each reply of the platform.
TEST_F(DovGate, RequestsAreHeardUnderTheLastNamesOnly) {
  StartServing();
  Put("/opt/reg_cpsb_data", "OUT2,81,2,1,2,R7,3\nIN1,80,1,2,1,R7,3\n");
  After(1020ms);
  RegisterGate("OUT2", "C2");
  After(2040ms);
  // Each reply replaces the name before it, so the topics of C1, C3 and C4 have to be given up
  // again.
  for (const char* id : {"C3", "C4", "C5"}) RegisterGate("IN1", id);
  // As a set, since a topic may be subscribed more than once.
  std::set<std::string> heard(bench->subscriptions.begin(), bench->subscriptions.end());
  std::set<std::string> expected{"/P/D/child/IN1/register/reply", "/P/D/child/OUT2/register/reply"};
  for (const std::string name : {"/P/D", "/P/D/child/C2", "/P/D/child/C5"})
    for (const char* word : {"/properties/read", "/properties/write", "/function/invoke"})
      expected.insert(name + word);
  EXPECT_EQ(heard, expected);
}

TEST_F(DovGate, PassagesGoOutUnderTheirGate) {
  StartServing();
  const auto event = [](const std::string& id, const std::string& member) {
    return Formatted("/P/D/child/" + id + "/event/realtimeData", "\"deviceId\":\t\"" + id + "\"",
                     ",\n\t\"data\":\t{\n\t\t" + member + "\n\t}");
  };
  // A record without a GateNo goes to the first gate. One whose GateNo is unknown or no string is
  // removed unsent, whereas a file that is no JSON is kept under a name with a leading dot, where
  // it is not picked up again.
  const struct {
    std::string record, published;
    bool setAside;
  } cases[] = {
      {R"({"GateNo":"OUT2"})", event("C2", "\"GateNo\":\t\"OUT2\""), false},
      {R"({"Plate":"京A1"})", event("C1", "\"Plate\":\t\"京A1\""), false},
      {R"({"GateNo":"stranger"})", "", false},
      {R"({"GateNo":7})", "", false},
      {"no JSON", "", true},
  };
  // A folder among the passages must not disturb the files beside it.
  Put("/opt/dov/cpsb/folder/file", "{}");
  for (const auto& [record, published, setAside] : cases) {
    Put("/opt/dov/cpsb/1", record);
    EXPECT_EQ(After(1020ms), published);
    EXPECT_FALSE(Has("/opt/dov/cpsb/1")) << record;
    EXPECT_EQ(Has("/opt/dov/cpsb/.1"), setAside) << record;
  }
}

// The one that it has replaced is still in the list, so it is the third, and nobody's.
TEST_F(DovGate, TheLogNamesAGateThatNoDeviceRegisters) {
  StartServing();
  Put("/opt/reg_cpsb_data", std::string(kGates) + "IN3,82,1,2,1,R7,3\n");
  // Two passages of the same gate, but one line in the log: a busy gate would otherwise fill it.
  for (int passages = 0; passages < 2; ++passages) {
    Put("/opt/dov/cpsb/1", R"({"GateNo":"IN3"})");
    After(1020ms);
    EXPECT_FALSE(Has("/opt/dov/cpsb/1"));
  }
  std::string log;
  // With a null character as its delimiter, getline reads the whole file.
  std::getline(std::ifstream(FilePath(paths::kRunningLog)), log, '\0');
  const std::size_t told = log.find("gate IN3");
  // If the gate is not in the log, find returns npos, and substr would throw; with the minimum the
  // check fails on an empty text instead.
  EXPECT_THAT(log.substr(std::min(told, log.size())), HasSubstr("/opt/reg_cpsb_data"));
  EXPECT_EQ(log.find("gate IN3", told + 1), log.npos);
}

TEST_F(DovGate, APassageStaysUntilItHasLeft) {
  StartServing();
  Put("/opt/dov/cpsb/1", R"({"GateNo":"IN1"})");
  // The client refuses the event, so the file is the only copy and has to stay.
  bench->refusing = true;
  bench->run(2040ms);
  EXPECT_TRUE(Has("/opt/dov/cpsb/1"));
  bench->refusing = false;
  EXPECT_THAT(After(1020ms), HasSubstr("C1/event/realtimeData"));
  // Once it has left, it must not be sent again.
  EXPECT_THAT(After(2040ms), IsEmpty());
}

TEST_F(DovGate, APassageStaysUntilTheBrokerHasIt) {
  StartServing();
  Put("/opt/dov/cpsb/1", R"({"GateNo":"IN1"})");
  bench->confirming = false;
  EXPECT_THAT(After(1020ms), HasSubstr("C1/event/realtimeData"));
  // While the confirmation is outstanding the event is not repeated, yet its file stays in case
  // the connection is lost.
  EXPECT_THAT(After(5s), IsEmpty());
  EXPECT_TRUE(Has("/opt/dov/cpsb/1"));
  bench->loseUnconfirmed();
  bench->confirming = true;
  EXPECT_THAT(After(2040ms), HasSubstr("C1/event/realtimeData"));
  // The second sending is confirmed, and only that removes the file.
  EXPECT_FALSE(Has("/opt/dov/cpsb/1"));
}

TEST_F(DovGate, OneGateForBothDirectionsIsOneChild) {
  // The list has the gate G twice, once for each direction. A single reply registers both, and its
  // passage goes out under C1.
  Start({"dov_auth,0", "dov_sub_cpsb,2"},
        {{"/opt/reg_cpsb_data", "G,80,1,2,1,R7,3\nG,80,2,2,2,R7,3\n"}});
  Register();
  bench->run(1020ms);
  RegisterGate("G", "C1");
  After(2040ms);
  Put("/opt/dov/cpsb/1", R"({"GateNo":"G"})");
  EXPECT_THAT(After(2040ms), HasSubstr("C1/event/realtimeData"));
}

TEST_F(DovGate, AGateWithoutAnAnswerHoldsUpNobodyAndKeepsItsPassages) {
  StartGates();
  Register();
  Put("/opt/dov/cpsb/1", R"({"GateNo":"IN1"})");
  Put("/opt/dov/cpsb/2", R"({"GateNo":"OUT2"})");
  // IN1 never answers, and for the first 5 s the turn stays with it. Within the next 3 s OUT2 gets
  // to ask.
  EXPECT_THAT(After(5s), Not(HasSubstr("OUT2")));
  EXPECT_THAT(After(3s), HasSubstr("/P/D/child/OUT2/register"));
  RegisterGate("OUT2", "C2");
  EXPECT_THAT(After(5s), HasSubstr("C2/event/realtimeData"));
  // The passage of OUT2 overtakes the older one of IN1, which waits for its own gate.
  EXPECT_FALSE(Has("/opt/dov/cpsb/2"));
  EXPECT_TRUE(Has("/opt/dov/cpsb/1"));
  RegisterGate("IN1", "C1");
  EXPECT_THAT(After(5s), HasSubstr("C1/event/realtimeData"));
}

TEST_F(DovGate, ASecondDeviceHasTheNextTwoGates) {
  // Each device takes two different gates in the order of the list. IN1 occurs again for the other
  // direction and is not counted twice, so the second device starts at IN3.
  Start({"dov_auth,0", "dov_sub_cpsb,2", "dov_sub_cpsb,2"},
        {{"/opt/reg_cpsb_data", std::string(kGates) + "IN1,80,2,2,2,R7,3\nIN3,82,1,2,1,R7,3\n"}});
  Register();
  // Two devices introduce their gates side by side; one after the other holds just within a
  // device.
  EXPECT_EQ(After(1020ms), Registration("IN1") + "\n" + Registration("IN3"));
  Put("/opt/dov/cpsb/1", R"({"GateNo":"IN3"})");
  RegisterGate("IN1", "C1");
  RegisterGate("OUT2", "C2");
  After(5s);
  // The other two gates are registered by now, but the passage belongs to IN3 and is not given to
  // either of them.
  EXPECT_TRUE(Has("/opt/dov/cpsb/1"));
  RegisterGate("IN3", "C3");
  EXPECT_THAT(After(5s), HasSubstr("C3/event/realtimeData"));
}

TEST_F(DovGate, AnswersRequests) {
  StartServing();
  // Without a deviceId the first gate answers, so GateNo reads IN1 even on the topic of C2.
  // Refusals for a gate have code 0, those of the gateway code 1.
  const struct {
    std::string topic, request, reply;
  } cases[] = {
      {"properties/read", R"({"deviceId":"C2","messageId":"m","properties":["GatePort","x"]})",
       R"({"deviceId":"C2","messageId":"m","timestamp":T,"properties":{"GatePort":"81"},)"
       R"("success":true})"},
      {"properties/read", R"({"properties":["GateNo"]})",
       R"({"timestamp":T,"properties":{"GateNo":"IN1"},"success":true})"},
      {"properties/read", R"({"deviceId":"C3"})",
       R"({"deviceId":"C3","timestamp":T,"code":0,"success":false,"message":"not expected deviceId"})"},
      {"properties/write", R"({"properties":{"GateNo":"x"}})",
       R"({"timestamp":T,"code":0,"success":false,"message":"no writable properties"})"},
  };
  for (const auto& [topic, request, reply] : cases)
    EXPECT_EQ(Ask("/P/D/child/C2/" + topic, request), "/P/D/child/C2/" + topic + "/reply " + reply);
  // A gate subscribes to function calls but leaves them unanswered, unlike the gateway, which
  // refuses them.
  EXPECT_EQ(Ask("/P/D/child/C2/function/invoke", "{}"), "");
}

}  // namespace
