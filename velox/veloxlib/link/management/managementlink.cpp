#include "link/management/managementlink.h"

#include <cstdio>
#include <deque>

#include "base/bytes.h"
#include "base/log.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "device/paramstore.h"
#include "link/management/documents.h"
#include "link/management/requests.h"
#include "mqtt/console.h"
#include "mqtt/pool.h"
#include "records/state.h"
#include "records/upward.h"

namespace {
constexpr double kCycleSeconds = 5;
// The ports' documents of a large site take several steps, so that none holds the main loop up.
constexpr int kPointsInAStep = 500, kPointsForAPort = 20;
// Requests are served one a step. Nobody expects a command any more that has waited this long.
constexpr std::chrono::seconds kLongestWait{30};
constexpr std::size_t kMostWaiting = 1 << 20;  // bytes of questions behind a long list
constexpr std::size_t kMostMessage = 1 << 20;  // bytes; reading a longer one stops the main loop
enum MODE { MODE_LOCAL = 1, MODE_CLOUD = 2 };

mqt_opts local_opts;
double dhbtime;
bool inCycle;
int nextPort;  // of the valid ones
PortData portData;
std::optional<PointList> pointList;  // a request whose answer is being written

// The questions behind it. Commands don't wait for them.
struct Question {
  int code;
  Json request;
  std::size_t bytes;
};
std::deque<Question> questions;
std::size_t waitingBytes;

void PublishText(std::string_view below, std::string_view text) {
  mqtt_local_mypublish((local_opts.topic + std::string(below)).substr(0, mqt_opts::kMaxTopicLength),
                       text);
}

void Publish(std::string_view below, const Json& document) {
  if (!document) return;
  const std::string text = document.compact();
  if (text.empty()) DebugPrint("Failed to print monitor.");
  PublishText(below, text);
}

void AnswerPointList() {
  int room = kPointsInAStep;
  const auto answer = process_port_custom_data(*pointList, room);
  if (!answer) return;
  pointList.reset();
  PublishText("", *answer);
}

std::string OfPort(const char* word, int commid) {
  char below[32];
  std::snprintf(below, sizeof below, "/%s/%02d", word, commid + 1);
  return below;
}

// A command word in the topic goes before whatever the document says.
std::optional<int> CodeInTopic(std::string_view topic) {
  constexpr std::pair<std::string_view, int> kWords[] = {
      {"ManualSet", ASK_MANUAL_SET}, {"AoSet", ASK_SET_POINT}, {"YkytSet", ASK_CONTROL}};
  for (const auto& [word, code] : kWords)
    if (topic.find(word) != topic.npos) return code;
  return std::nullopt;
}

std::optional<int> CodeInDocument(JsonView request) {
  const auto text = request["msgType"].text();
  if (!text) return request["msgType"].integer();
  MQTT_INFO("Checking monitor \"%s\"\n", text->data());
  return ATOI(text->data());
}

bool Acts(int code) {
  return code == ASK_MANUAL_SET || code == ASK_SET_POINT || code == ASK_CONTROL ||
         code == ASK_RESTART;
}

void Serve(int code, Json request) {
  switch (code) {
    case ASK_WATCH:
      return process_watchport(request);
    case ASK_RANGE:
      return Publish("", process_port_data(request));
    case ASK_LIST:
      pointList.emplace(std::move(request));
      return AnswerPointList();
    case ASK_STATUS:
      mqtt_local_core_publish(MSG_STATUS);
      return;
    case ASK_MANUAL_SET:
      return process_manualset(request);
    case ASK_SET_POINT:
    case ASK_CONTROL:
      return process_all_write_set(request, code);
    case ASK_CONFIGURATION:
      mqtt_local_core_publish(MSG_CONFIGURATION);
      return;
    case ASK_RESTART:
      MQTT_INFO("mqtt_amber said restart ...\n");
      return setRestartFlag();
    default:
      return;
  }
}

bool Answers() { return pointList || !questions.empty(); }

void Postpone(Question question) {
  waitingBytes += question.bytes;
  questions.push_back(std::move(question));
}

void GoOnAnswering() {
  if (pointList) return AnswerPointList();
  Question next = std::move(questions.front());
  questions.pop_front();
  waitingBytes -= next.bytes;
  Serve(next.code, std::move(next.request));
}
}  // namespace

int getopts_local(mqt_opts* opts) {
  const std::string serial(TextOf(DsDedurizuvu.m_szWgSn));
  MQTT_INFO("DsDedurizuvu.m_szWgSn=%s\n", serial.c_str());
  *opts = {{.quiet = 1,
            .verbose = 1,
            .delimiter = "\n",
            .maxdatalen = 100,
            .message = "May the force with you",
            .MQTTVersion = 4,
            .clientid = serial + "-local",
            .port = "1883",
            .keepalive = 20,
            .will_retain = 1,
            .insecure = 1}};
  if (DsDedurizuvu.mqtt_local_enabled == MODE_LOCAL) {
    opts->host = "localhost";
    opts->topic = "/sys/" + serial + "/up";
    opts->subTopic = {"/sys/" + serial + "/down/#"};
  } else if (DsDedurizuvu.mqtt_local_enabled == MODE_CLOUD) {
    opts->host = DefaultBrokerHost();
    opts->topic = "/amber/mqtt/gateway/" + serial;
    opts->subTopic = {"/amber/mqtt/web/state", "restart/" + serial, "/amber/mqtt/web/" + serial};
    opts->username = "scada";
    opts->password = DefaultBrokerPassword();
  }
  return opts->topic.empty() ? 1 : 0;
}

int mqtt_local_init_connect() {
  // A broker throws a client out when another one comes under its name.
  read_equipment_sn(DsDedurizuvu.m_szWgSn, sizeof DsDedurizuvu.m_szWgSn);
  StrTrimAll(DsDedurizuvu.m_szWgSn);
  dhbtime = 0;
  inCycle = false;
  nextPort = 0;
  portData = {};
  pointList.reset();
  questions.clear();
  waitingBytes = 0;
  Upward.mqtt_local_ykytack_publish = mqtt_local_ykytack_publish;
  getopts_local(&local_opts);
  return mqtt_create_client(kManagementLink, &local_opts);
}

void mqtt_localTimer() {
  const bool answers = Answers();
  if (waitingBytes < kMostWaiting) {
    const auto message = get_mqtt_message_recived(kManagementLink);
    if (message && message->payload.size() > kMostMessage) {
      VLOG("management link: a message of %zu bytes is refused\n", message->payload.size());
    } else if (message) {
      ConsolePrint("Got topic: %s message: %.1000s [%zu]\n", message->topic.c_str(),
                   message->payload.c_str(), message->payload.size());
      mqtt_local_process_message(*message);
    }
  }
  if (answers) GoOnAnswering();
  const double now = TimeEx2();
  if (!inCycle) {
    if (now - dhbtime <= kCycleSeconds) return;
    dhbtime = now;
    mqtt_local_core_publish(MSG_RUN_INFORMATION);
    mqtt_local_core_publish(MSG_STATUS);
  }
  inCycle = !mqtt_local_portalldata_publish();
  if (!inCycle) mqtt_local_portstate_publish();
}

void mqtt_local_destroy() {}  // the client ends with the pool

void mqtt_local_process_message(const MqttMessage& message) {
  Json request = Json::Parse(message.payload);
  if (!request) {
    MQTT_INFO("Error before: %s\n", Json::Unreadable(message.payload).c_str());
    return;
  }
  const std::optional<int> inTopic = CodeInTopic(message.topic);
  const std::optional<int> code = inTopic ? inTopic : CodeInDocument(request);
  if (!code)
    MQTT_INFO("what the fucking...\n");
  else if (message.retained && Acts(*code))
    VLOG("management link: the retained request %d on %s is ignored\n", *code,
         message.topic.c_str());
  else if ((*code == ASK_CONTROL || *code == ASK_SET_POINT) &&
           std::chrono::steady_clock::now() - message.arrived > kLongestWait)
    VLOG("management link: request %d is refused: it has waited too long\n", *code);
  else if (inTopic)
    process_all_write_set(request, *inTopic);
  else if (Answers() && !Acts(*code))
    Postpone({*code, std::move(request), message.payload.size()});
  else
    Serve(*code, std::move(request));
}

void mqtt_local_mypublish(const std::string& topic, std::string_view data) {
  put_msg_to_mqtt_publish(kManagementLink, topic, data);
}

int mqtt_local_core_publish(int msgType) {
  constexpr std::pair<int, Json (*)()> kDocuments[] = {
      {MSG_ONLINE, [] { return build_device_online(1); }},
      {MSG_OFFLINE, [] { return build_device_online(0); }},
      {MSG_HEARTBEAT, build_heartbeat_package},
      {MSG_RUN_INFORMATION, build_device_runinfo},
      {MSG_CONFIGURATION, build_allportconfigdata},
      {MSG_STATUS, build_port_and_rtu_status}};
  for (const auto& [code, build] : kDocuments) {
    if (code != msgType) continue;
    const Json document = build();
    Publish("", document);
    return document ? 0 : -1;
  }
  return -1;
}

bool mqtt_local_portalldata_publish() {
  for (int room = kPointsInAStep; nextPort < GetValidPortNum(); ++nextPort) {
    const int commid = GetValidPort(nextPort);
    if (!build_singleport_data(commid, portData, room)) return false;
    if (!portData.text.empty()) PublishText(OfPort("alldata", commid), portData.text);
    portData = {};
    room -= kPointsForAPort;
  }
  nextPort = 0;
  return true;
}

void mqtt_local_portstate_publish() { Publish("/PortStat", build_StatInfo()); }

void mqtt_local_ykytack_publish(const BYTE* ack4) {
  if (ack4 == nullptr) return;
  // The platform counts every port's controls from 1.
  const int control = (ack4[1] | ack4[2] << 8) - DriverOf(ack4[0]).ControlBase + 1;
  BYTE ack[4];
  ByteWriter(ack, sizeof ack).u8(ack4[0]).u16le(static_cast<WORD>(control)).u8(ack4[3]);
  Publish("/YkYtAck", build_ykytack_data(ack));
}

void mqtt_local_heartbeat_publish() { Publish("/heartbeat/", build_heartbeat_package()); }

void mqtt_local_watchdata_publish(int port, WORD type, const BYTE* buf, int len) {
  if (IsWatched(port))
    Publish(OfPort("watchdata", port), build_watchdata_package(port, type, buf, len));
}

void mqtt_local_changedata_publish(int port, int point, const void* pntmsg, int pnttype) {
  Publish("/changedata", build_changedata_package(port, point, pntmsg, pnttype));
}

void mqtt_local_soedata_publish(int port, const SOE_DEF* soeData) {
  Publish("/SoeData", build_soedata(port, soeData));
}

void mqtt_local_soadata_publish(int port, const SOA_DEF* soaData) {
  Publish("/SoaData", build_soadata(port, soaData));
}

void mqtt_local_resp_not_found(int cId) {
  Publish("", Json::Object()
                  .add("cmdId", cId)
                  .add("gatewaySn", TextOf(DsDedurizuvu.m_szWgSn))
                  .add("flag", 0));
}
