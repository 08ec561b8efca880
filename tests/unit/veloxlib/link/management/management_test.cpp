// The management link on the bench: port 1 collects, port 2 forwards its points on the network.
#include <gmock/gmock.h>

#include <deque>
#include <sstream>

#include "base/bytes.h"
#include "base/debugtext.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "device/netcard.h"
#include "link/management/managementlink.h"
#include "mqtt/pool.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/commands.h"
#include "support/portbench.h"

namespace {

std::string reached;  // the device's driver

void Note(int, BYTE* buf, int len) { reached += ToHex(buf, static_cast<std::size_t>(len)); }

class Management : public testing::Test, protected MqttStandIn {
 protected:
  void Start(BYTE controlBase = 1) {
    setenv("TZ", "UTC", 1);
    tzset();
    SetMqttStandIn(this);
    const FUNCTION_CALL driver{
        .YkYtProcess = Note, .AoCtrlProcess = Note, .ControlBase = controlBase};
    BenchPort field{.protocol = "MODBUS",
                    .analogs = 2,
                    .digitals = 2,
                    .counters = 1,
                    .controls = 2,
                    .setpoints = 2,
                    .driver = &driver};
    BenchPort served = field;
    field.names = "电压,,,,";
    served.forwarding = true;
    served.link = "502,127.0.0.1,2,0,0.0.0.0,0";
    gateway.emplace(std::vector{field, served});
    int item = 0, section = SECTION_DEVICES;
    std::string units = "1,2,2,1,0,0,0,\xCB\xAE\xB1\xC3,,,,end";  // 水泵
    ReadRtuConfig(0, units.data(), &item, &section);
    gateway->setAnalog(0, 230.5F);
    gateway->setDigital(1, 1);
    gateway->setCounter(0, 7);
    DsDedurizuvu.mqtt_local_enabled = 1;
    mqtt_local_init_connect();
    SetText(DsDedurizuvu.m_szWgSn, "SN");  // for the documents; the topics have none
    reached.clear();
  }
  void TearDown() override {
    SetMqttStandIn(nullptr);
    Upward = {};
  }

  // A line for each message, its topic without the base.
  std::string Published() { return std::exchange(published_, {}); }
  std::string Ask(const std::string& request, const std::string& word = "ask",
                  bool retained = false) {
    mqtt_local_process_message({kManagementLink, "/sys//down/" + word, request, retained});
    return Published();
  }

  std::optional<PortBench> gateway;
  std::deque<MqttMessage> arrived;  // for the timer

 private:
  void created(int, const mqt_opts& opts) override { base_ = opts.topic; }
  bool connected(int) override { return true; }
  int publish(int, const std::string& topic, std::string_view payload) override {
    published_ +=
        (published_.empty() ? "" : "\n") + topic.substr(base_.size()) + std::string(payload);
    return 0;
  }
  void subscribe(int, const std::string&) override {}
  std::optional<MqttMessage> take(int) override {
    if (arrived.empty()) return std::nullopt;
    MqttMessage message = std::move(arrived.front());
    arrived.pop_front();
    return message;
  }

  std::string base_, published_;
};

TEST_F(Management, TheCycle) {
  Start();
  SetTestClock(1709280000);
  HostIpAddr = {{0xC0A8010A, 0x0A000002}};
  std::memcpy(NetCardMacCode, "\x02\xAB\0\0\0\x01\x02\xAB\0\0\0\xFE", 12);
  SioParam[0].Status = 1;
  SioParam[0].MsgNum = 0;
  SioParam[1].SendCharNum = 5'000'000'000;
  mqtt_localTimer();
  const std::string cycle = Published();
  EXPECT_THAT(cycle, testing::StartsWith(R"({"guid":"SN","msgType":1028,)"
                                         R"("time":"2024-03-01 08:00:00.000","Name":)"));
  EXPECT_EQ(
      cycle.substr(cycle.find(R"("KernelVersion")")),
      R"("KernelVersion":"V2.07","KernelDate":"2021-12-28 16:58:00","ComPortNum":1,"NetPortNum":128,)"
      R"("ipaddr":[{"IPAddr1":"192.168.1.10"},{"IPAddr2":"10.0.0.2"}],"macaddr":[)"
      R"({"MacAddr1":"02-ab-00-00-00-01"},{"MacAddr2":"02-ab-00-00-00-fe"}],"uptime":"","cpu":0,)"
      R"("memory":0,"mem_use_rate":0,"disk":0,"disk_use_rate":0,"route":""})"
      "\n"
      R"({"guid":"SN","msgType":2106,"portstatus":[{"commid":1,"status":1,"rtu_num":1,)"
      R"("rtus":[{"seqNo":1,"status":0}]},{"commid":2,"status":0}]})"
      "\n"
      R"(/alldata/01{"ai_list":[)"
      R"({"Name":"电压","Prov_Pnt":"1a1","CurStatus":1,"RawVal":231,"CurVal":230.5},)"
      R"({"Name":"1a2","Prov_Pnt":"1a2","CurStatus":0,"RawVal":0,"CurVal":0}],"di_list":[)"
      R"({"Name":"1d1","Prov_Pnt":"1d1","CurStatus":0,"CurVal":0},)"
      R"({"Name":"1d2","Prov_Pnt":"1d2","CurStatus":1,"CurVal":1}],"pi_list":[)"
      R"({"Name":"1p1","Prov_Pnt":"1p1","CurStatus":1,"RawVal":7,"CurVal":7}]})"
      "\n"
      R"(/PortStat{"portstat":[{"commid":1,"MsgNum":0,"LostSyncCnt":0,"ErrMsgNum":0,)"
      R"("RecvCharNum":0,"SendCharNum":0},{"commid":2,"MsgNum":0,"LostSyncCnt":0,"ErrMsgNum":0,)"
      R"("RecvCharNum":0,"SendCharNum":5000000000}]})");
  for (const auto& [step, due] : {std::pair{5.0, false}, {0.25, true}}) {
    AdvanceTestClock(step);
    mqtt_localTimer();
    EXPECT_EQ(!Published().empty(), due) << step;
  }
}

TEST_F(Management, TheCycleOfALargeSiteTakesSeveralSteps) {
  const FUNCTION_CALL driver{};
  // The first step ends with the analogs, the second amid the digitals.
  gateway.emplace(std::vector(
      2, BenchPort{.protocol = "MODBUS", .analogs = 500, .digitals = 600, .driver = &driver}));
  SetMqttStandIn(this);
  DsDedurizuvu.mqtt_local_enabled = 1;
  mqtt_local_init_connect();
  for (const char* wanted : {"", "", "/alldata/01", "", "/alldata/02/PortStat", ""}) {
    mqtt_localTimer();
    std::istringstream lines(Published());
    std::string topics;
    for (std::string line; std::getline(lines, line);) {
      topics += line.substr(0, line.find('{'));
      if (!line.starts_with("/alldata")) continue;
      const Json document = Json::Parse(line.substr(line.find('{')));
      EXPECT_EQ(document["ai_list"].items().size(), 500);
      EXPECT_EQ(document["di_list"].items().size(), 600);
    }
    EXPECT_EQ(topics, wanted);
  }
}

TEST_F(Management, Questions) {
  Start();
  MaxSerialPortNum = 9;  // a board has lines that no port uses
  const auto range = [](const std::string& port, const std::string& kind, int first, int last) {
    return R"({"msgType":2004,"port":)" + port + R"(,"pntType":")" + kind + R"(","startPnt":)" +
           std::to_string(first) + R"(,"endPnt":)" + std::to_string(last) + "}";
  };
  const auto served = [](int port, int first, const std::string& rest) {
    return R"({"guid":"SN","port":)" + std::to_string(port) + R"(,"msgType":2104,"startPnt":)" +
           std::to_string(first) + R"(,"pntValues":)" + rest + "}";
  };
  const std::pair<std::string, std::string> cases[] = {
      {R"({"msgType":3000})",
       R"({"guid":"SN","msgType":1029,"portConfig":[{"commid":1,"protocolName":"MODBUS","master":1,)"
       R"("portType":0,"link_param":"9600,8n1","aiNum":2,"diNum":2,"piNum":1,"rtu_num":1,)"
       R"("rtuinfo":[{"seqNo":1,"rtu_name":"水泵","ai_num":2,"di_num":2,"pi_num":1}]},)"
       R"({"commid":2,"protocolName":"MODBUS","master":0,"portType":1,"link_param":"tcp-s",)"
       R"("aiNum":2,"diNum":2,"piNum":1}]})"},
      {range("\"1\"", "A", 1, 1),
       served(1, 1, R"([{"AiState":1,"RawValue":231,"EuValue":230.5}],"pntType":"A","endPnt":1)")},
      {range("2", "D", 2, 2147483647),
       served(2, 2, R"([{"DiState":1,"Status":1}],"pntType":"D","endPnt":3)")},
      {range("1", "P", 5, 9), served(1, 5, R"([],"pntType":"P","endPnt":5)")},
      {range("1", "P", 0, 9), served(1, 0, R"([],"pntType":"P","endPnt":-1)")},
      {range("1", "AD", 1, 1), served(1, 1, "[]")},
      {range("0", "A", 1, 1), ""},
      {range("3", "A", 1, 1), ""},
      {range("162", "A", 1, 1), ""},
      {R"({"msgType":2005,"list":[{"port":1,"pntType":"P","pnt":"1"},{"port":1,"pnt":2},)"
       R"({"pntType":"A"},{"port":900,"pntType":"D","pnt":1}]})",
       R"({"msgType":2105,"pntValues":[{"port":1,"pnt":1,"pntType":"P","PiState":1,"RawValue":7,)"
       R"("EuValue":7},{"port":1,"pnt":2},{"port":900,"pnt":1,"pntType":"D","DiState":0,"Status":0}]})"},
      {R"({"msgType":2005})", R"({"msgType":2105,"pntValues":[]})"},
      {R"({"msgType":1})", ""},
      {"[1]", ""},
      {R"({"msgType":)", ""},
  };
  for (const auto& [request, answer] : cases) EXPECT_EQ(Ask(request), answer) << request;
}

TEST_F(Management, ALongListIsAnsweredInSteps) {
  Start();
  mqtt_localTimer();
  std::string list = R"({"port":1,"pntType":"A","pnt":1})";
  for (int i = 1; i < 1200; ++i) list += R"(,{"port":1,"pntType":"A","pnt":1})";
  EXPECT_EQ((Published(), Ask(R"({"msgType":2005,"list":[)" + list + "]}")), "");
  mqtt_localTimer();
  EXPECT_EQ(Published(), "");
  mqtt_localTimer();
  EXPECT_EQ(Json::Parse(Published())["pntValues"].items().size(), 1200U);
}

TEST_F(Management, AControlDoesNotWaitBehindLongLists) {
  Start();
  mqtt_localTimer();
  Published();
  const auto list = [](int count) {
    std::string points = R"({"port":1,"pntType":"A","pnt":1})";
    for (int i = 1; i < count; ++i) points += R"(,{"port":1,"pntType":"A","pnt":1})";
    return R"({"msgType":2005,"list":[)" + points + "]}";
  };
  for (const std::string& request :
       {list(3000), list(2),
        std::string(R"({"msgType":2004,"port":1,"pntType":"A","startPnt":1,"endPnt":1})"),
        list(600), std::string(R"({"msgType":2009,"port":1,"point":2,"value":1,"ykstep":2})"),
        list(1)})
    arrived.push_back({.topic = "ask", .payload = request});
  for (int step = 0; step < 5; ++step) mqtt_localTimer();
  EXPECT_EQ(reached, "00 00 00 00 02 00 00 00 02 01");
  EXPECT_EQ(Published(), "");
  // The questions keep their order.
  for (int step = 0; step < 10; ++step) mqtt_localTimer();
  std::istringstream answers(Published());
  std::vector<std::size_t> points;
  for (std::string line; std::getline(answers, line);)
    points.push_back(Json::Parse(line)["pntValues"].items().size());
  EXPECT_THAT(points, testing::ElementsAre(3000, 2, 1, 600, 1));
}

// Reading it, and showing it on the console, would stop the main loop for seconds.
TEST_F(Management, AHugeMessageIsRefused) {
  Start();
  const std::string control = R"({"msgType":2009,"port":1,"point":2,"value":1,"ykstep":2})";
  arrived.push_back({.topic = "ask", .payload = control + std::string(1 << 20, ' ')});
  mqtt_localTimer();
  EXPECT_EQ(reached, "");
  arrived.push_back({.topic = "ask", .payload = control});
  mqtt_localTimer();
  EXPECT_NE(reached, "");
}

TEST_F(Management, Commands) {
  Start();
  const struct {
    std::string word, request, message;
  } cases[] = {
      {"YkytSet", R"({"msgType":2004,"port":1,"point":300,"value":0,"ykstep":2})",
       "00 00 00 00 2C 01 00 00 02 02"},
      {"ask", R"({"msgType":2009,"port":"1","point":"0x2","value":"5","ykstep":"2"})",
       "00 00 00 00 02 00 00 00 02 01"},
      {"AoSet", R"({"port":1,"point":2,"value":1.5})", "02 00 00 00 00 00 C0 3F 00 00 00 00 01"},
      {"YkytSet", R"({"point":1,"value":1,"ykstep":2})"},
      {"YkytSet", R"({"port":1,"value":1,"ykstep":2})"},
      {"YkytSet", R"({"port":1,"point":1,"ykstep":2})"},
      {"YkytSet", R"({"port":1,"point":1,"value":1})"},
      {"YkytSet", R"({"port":1,"point":1,"value":"on","ykstep":2})"},
      {"YkytSet", R"({"port":1,"point":0,"value":1,"ykstep":2})"},
      {"YkytSet", R"({"port":1,"point":65537,"value":1,"ykstep":2})"},
      {"YkytSet", R"({"port":"4294967297","point":1,"value":1,"ykstep":2})"},
      {"YkytSet", R"({"port":2,"point":1,"value":1,"ykstep":2})"},
      {"AoSet", R"({"port":-1,"point":1,"value":1})"},
      {"AoSet", R"({"port":1,"point":1,"value":"nan"})"},
      {"AoSet", R"({"port":1,"point":1,"value":1e39})"},
  };
  for (const auto& [word, request, message] : cases) {
    Ask(request, word, true);
    mqtt_local_process_message(
        {.topic = word, .payload = request, .arrived = std::chrono::steady_clock::now() - 1h});
    EXPECT_EQ(reached, "") << "retained or late " << request;
    Ask(request, word);
    EXPECT_EQ(std::exchange(reached, {}), message) << request;
  }
}

TEST_F(Management, TheFirstControlIsNumberOneWhateverTheDriverCountsFrom) {
  Start(0);
  Ask(R"({"port":1,"point":1,"value":1,"ykstep":2})", "YkytSet");
  EXPECT_EQ(reached, "00 00 00 00 00 00 00 00 02 01");
  SendYkYtProvResponse(0, 2, 0, 1, 1);
  EXPECT_EQ(Published(), R"(/YkYtAck{"port":1,"point":1,"ack":1})");
  gateway->close(0);
  EXPECT_EQ(Ask(R"({"port":1,"point":2,"value":1,"ykstep":2})", "YkytSet"),
            R"(/YkYtAck{"port":1,"point":2,"ack":0})");
}

TEST_F(Management, ValuesByHand) {
  Start();
  AI_DEF scaled{.fSecondFac = 100};
  SetPntMsg(0, 1, &scaled, PNT_AI, PNT_SECOND_FACTOR);
  Ask(R"({"port":1,"point":2,"pntType":"A","value":"-2.5"})", "ManualSet");
  Ask(R"({"msgType":2007,"port":1,"point":1,"pntType":"D","value":5})");
  Ask(R"({"msgType":2007,"pntType":"A","value":1})");
  Ask(R"({"msgType":2007,"port":1,"point":2,"pntType":"D"})");
  EXPECT_EQ(gateway->analog(0), 230.5F);
  EXPECT_EQ(gateway->analog(1), -2.5F) << "as it was given, whatever the second factor";
  EXPECT_TRUE(gateway->ai(1).AiState && gateway->di(0).DiState);
  EXPECT_EQ(gateway->digital(0), 1);
  EXPECT_EQ(gateway->digital(1), 1);

  DI_DEF inverted{.bInvertFlag = 1};
  SetPntMsg(0, 0, &inverted, PNT_DI, PNT_INVERT);
  for (const int status : {0, 1}) {
    Ask(R"({"msgType":2007,"port":1,"point":1,"pntType":"D","value":)" + std::to_string(status) +
        "}");
    EXPECT_EQ(gateway->digital(0), status);
  }
}

TEST_F(Management, AWatchLastsTenSeconds) {
  Start();
  SetTestClock(1709280000);
  const BYTE frame[] = {0x01, 0xAB};
  EXPECT_EQ(Ask(R"({"msgType":2003,"port":5})") + Ask(R"({"msgType":2003,"port":172})"), "");
  AdvanceTestClock(9.5);
  for (const int port : {3, 4}) mqtt_local_watchdata_publish(port, kWatchSent, frame, 2);
  EXPECT_EQ(Published(), R"(/watchdata/05{"guid":"SN","port":5,"msgType":2103,"type":"S",)"
                         R"("content":"01 AB","len":2,"timestamp":"2024-03-01 08:00:09.500"})");
  AdvanceTestClock(0.5);
  mqtt_local_watchdata_publish(4, kWatchSent, frame, 2);
  EXPECT_EQ(Published(), "");
}

TEST_F(Management, ChangesAndEvents) {
  Start();
  const AI_DEF analog = gateway->ai(0);
  const DI_DEF digital = gateway->di(1);
  const DAY_TIME time{.Year = 2024, .Month = 3, .Day = 1, .Hour = 8, .Min = 5, .Sec = 9, .mSec = 7};
  const SOE_DEF soe{.iPntNo = 1, .bStatus = 1, .SoeTime = time};
  const SOA_DEF soa{.iPntNo = 2, .fValue = 0.5F, .SoaTime = time};
  mqtt_local_changedata_publish(0, 0, &analog, PNT_AI);
  mqtt_local_changedata_publish(0, 1, &digital, PNT_DI);
  mqtt_local_changedata_publish(0, 0, &analog, PNT_SAM);
  mqtt_local_soedata_publish(0, &soe);
  mqtt_local_soadata_publish(0, &soa);
  EXPECT_EQ(Published(),
            R"(/changedata{"guid":"SN","port":1,"point":1,"msgType":2109,"pnttype":"A","state":1,)"
            R"("RawValue":231,"EuValue":230.5})"
            "\n"
            R"(/changedata{"guid":"SN","port":1,"point":2,"msgType":2109,"pnttype":"D","Status":1,)"
            R"("state":1})"
            "\n"
            R"(/SoeData{"port":1,"point":2,"status":1,"soetime":"2024-3-1 8:5:9.7"})"
            "\n"
            R"(/SoaData{"port":1,"point":3,"value":0.5,"soatime":"2024-3-1 8:5:9.7"})");
}

}  // namespace
