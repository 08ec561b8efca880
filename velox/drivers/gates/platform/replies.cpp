#include "drivers/gates/platform/replies.h"

#include "base/log.h"
#include "base/text/format.h"
#include "device/localio.h"
#include "drivers/gates/packettypes.h"
#include "drivers/gates/platform/downlink.h"
#include "drivers/gates/terminal/answers.h"
#include "drivers/gates/texts.h"

namespace gates {
namespace {

constexpr std::string_view kSuccess = "00000";
constexpr std::size_t kLongestKey = 64;

bool CallsForNewKeys(std::string_view code) {
  return code == "00002" || code == "00003" || code == "00004" || code == "00005";
}

std::string TextIn(JsonView member, std::size_t most = 255) {
  return std::string(member.text().value_or("").substr(0, most));
}

// The body without what stands around its JSON text.
std::string_view BodyOf(const http::Message& reply, bool mayBeArray) {
  std::string_view body = reply.body;
  std::size_t start = body.find('{');
  if (start == body.npos) return {};
  const std::size_t before = body.substr(0, start).find_last_not_of(" \t\r\n");
  if (mayBeArray && before != body.npos && body[before] == '[') start = before;
  body.remove_prefix(start);
  const std::size_t end = body.find_last_of("}]");
  return end == body.npos ? body : body.substr(0, end + 1);
}

Json Parsed(std::string_view body) {
  Json json = Json::Parse(body);
  if (!json) DebugPrint("Error before: Json error");
  return json;
}

void Store(PlatformCall& call, JsonView json, std::size_t longestCode) {
  call.code = TextIn(json["Code"], longestCode);
  call.message = TextIn(json["Message"]);
  call.content = TextIn(json["Content"]);
}

// The answer to a registration or a key request of the port's own. False when it is no JSON.
bool StoreOwn(PlatformCall& call, std::string_view body, bool secret, bool& brings) {
  const Json json = Json::Parse(body);
  if (!json) {
    ConsolePrint("Error before: [%s]\n", secret ? "..." : Json::Unreadable(body).c_str());
    return false;
  }
  Store(call, json, 32);
  brings = json["Content"] && call.code == kSuccess;
  return true;
}

// --- CPSB ---

void KeepCpsbKey(Port& port, Lane lane, const std::string& key) {
  port.key[lane] = key.substr(0, lane == kEntry ? kLongestKey - 1 : kLongestKey);
}

void ProvCpsb_cJson_to_struct(Gate& gate, int type, JsonView json) {
  struct Row {
    int type;
    Topic topic;
    bool takes00001;
  };
  constexpr Row kRows[] = {{cpsb::kEntryRecord, kIncome, true},
                           {cpsb::kExitRecord, kOutcome, true},
                           {cpsb::kImage, kIncomeImage, false},
                           {cpsb::kSuppledRecord, kSuppledData, true},
                           {cpsb::kSuppledPicture, kSuppledImage, false}};
  const std::string code = TextIn(json["Code"]);
  for (const Row& row : kRows) {
    if (row.type != type) continue;
    Store(gate.sent[row.topic], json, 31);
    if (code == kSuccess || (row.takes00001 && code == "00001"))
      gate.sent[row.topic].received = true;
    if (code == kSuccess) WriteCpsbCommDataToFile(FALSE, TRUE);
  }
  if (CallsForNewKeys(code)) gate.hasKey = {};
}

void ProvCpsbPeerDataProcess(Port& port, const Outgoing& request, int type,
                             const http::Message& reply) {
  const bool isKey = type == cpsb::kEntryKey || type == cpsb::kExitKey;
  PassReplyBack(port, request, reply, isKey);
  const Json json = Parsed(BodyOf(reply, false));
  ProvCpsb_cJson_to_struct(port.gates[request.gate], type, json);
  // The asking port checks the gate's status with it, and knows the gate by its own types.
  Port* asker = PortOf(request.from);
  if (!isKey || asker == nullptr || json["Code"].text() != kSuccess || !json["Content"].text())
    return;
  KeepCpsbKey(*asker, cpsb::KeyLane(asker->gates.front(), http::ReadHead(request.text)),
              TextIn(json["Content"]));
}

void ProvCPSBPortDataProcess(Port& port, const Outgoing& request, int type,
                             const http::Message& reply) {
  const std::string_view body = BodyOf(reply, false);
  if (body.empty()) return;
  Gate& gate = port.gates[request.gate];
  if (type == cpsb::kEntryKey || type == cpsb::kExitKey) {
    const Lane lane = type == cpsb::kEntryKey ? kEntry : kExit;
    bool brings = false;
    StoreOwn(port.secret[lane], body, true, brings);
    if (brings) KeepCpsbKey(port, lane, port.secret[lane].content);
    gate.hasKey[lane] = brings;
  } else if (type >= cpsb::kEntryRecord && type <= cpsb::kSuppledPicture) {
    if (type != cpsb::kPassRecord) ProvCpsb_cJson_to_struct(gate, type, Parsed(body));
  } else if (type > cpsb::kRelayed + cpsb::kRegistration && type < cpsb::kRelayedOther) {
    ProvCpsbPeerDataProcess(port, request, type - cpsb::kRelayed, reply);
  }
}

// --- CPSBANDSMZZJ ---

void ForgetKeysAndRegistrations(Port& port, Gate& gate) {
  for (const Lane lane : {kEntry, kExit, kPersonEntry, kPersonExit})
    port.secret[lane].received = false;
  port.registration[kEntry].received = port.registration[kExit].received = false;
  gate.sent[kSuppledData].received = false;
}

void ProvCpsbSmzzj_cJson_to_struct(Port& port, const Outgoing& request, int kind,
                                   std::string_view body) {
  Gate& gate = port.gates[request.gate];
  const Json json = Parsed(body);
  const std::string code = TextIn(json["Code"]);
  if (kind < smzzj::kKey) {
    Store(port.registration[kind - smzzj::kRegistration], json, 31);
  } else if (kind < smzzj::kEntryRecord) {
    const int lane = kind - smzzj::kKey;
    Store(port.secret[lane], json, 31);
    const bool brings = code == kSuccess && json["Content"].text();
    const std::string key = brings ? TextIn(json["Content"], kLongestKey) : "";
    for (Port* line : LinesOf(port)) line->key[lane] = key;
    Port* asker = PortOf(request.from);
    if (brings && asker != nullptr) asker->key[lane] = key;
  } else {
    PlatformCall& call = gate.sent[smzzj::TopicOf(kind)];
    Store(call, json, 31);
    if (json["Code"]) call.received = true;
    if (code == kSuccess) WriteCpsbCommDataToFile(FALSE, TRUE);
  }
  if (CallsForNewKeys(code)) ForgetKeysAndRegistrations(port, gate);
}

void TakeOwnKey(Port& port, Lane lane, std::string_view body) {
  bool brings = false;
  const bool read = StoreOwn(port.secret[lane], body, true, brings);
  if (brings) port.key[lane] = port.secret[lane].content.substr(0, kLongestKey);
  if (read && !brings && lane == kEntry) port.key[lane].clear();
  port.secret[lane].received = true;
}

// What a terminal is told when the platform's status isn't 200.
const char* RefusalOf(int kind) {
  if (kind < smzzj::kKey) return "其它接口错误";
  if (kind < smzzj::kEntryRecord) return "鉴权接口错误";
  const Topic topic = smzzj::TopicOf(kind);
  const bool image = topic == kIncomeImage || topic == kOutcomeImage || topic == kSuppledImage ||
                     topic >= kInPersonImage;
  return image ? "图片数据接口错误" : "数据接口错误";
}

void ProvCpsbSmzzjPeerDataProcess(Port& port, const Outgoing& request, int kind, int status,
                                  std::string_view body) {
  if (kind == smzzj::kKey + int{kPersonBoth}) --kind;  // kept as the person exit's key
  const bool isKey = kind >= smzzj::kKey && kind < smzzj::kEntryRecord;
  if (status == 200)
    PassBodyBack(port, request, body, isKey);
  else
    PassRefusalBack(port, request, RefusalOf(kind));
  ProvCpsbSmzzj_cJson_to_struct(port, request, kind, body);
}

void ProvCPSBSMZZJPortDataProcess(Port& port, const Outgoing& request, int type,
                                  const http::Message& reply) {
  using namespace smzzj;
  const std::string_view body = BodyOf(reply, true);
  if (body.empty())
    Note(port.commid, __func__,
         Format("端口%d[报文长度%zu]的Json格式不正确，找不到\"{\"符号", port.commid + 1,
                reply.raw.size()));
  else
    LogType(__func__, type);

  if (request.command) {
    const bool isBusy = reply.status >= 500;
    if (!isBusy || LeavesOnce(port, request)) port.downlink.inVain.erase(Called(port));
    if (reply.succeeded())
      ProvCpsbSmzzjDataProcess(port, body);
    else
      CommandFailed(port, Format("the turnstile answers with status %d", reply.status), isBusy);
  } else if (body.empty()) {
    return;
  } else if (type >= kRegistration + int{kPersonEntry} && type < kKey) {
    PlatformCall& call =
        port.registration[type == kRegistration + int{kPersonEntry} ? kEntry : kExit];
    bool brings = false;
    StoreOwn(call, body, false, brings);
    call.received = true;
  } else if (type >= kKey && type < kEntryRecord) {
    TakeOwnKey(port, std::min(static_cast<Lane>(type - kKey), kPersonExit), body);
  } else if (type >= kEntryRecord && type <= kExitPhoto) {
    ProvCpsbSmzzj_cJson_to_struct(port, request, type, body);
    if (type < kSuppledRecord || type > kSuppledPicture)
      port.gates[request.gate].sent[TopicOf(type)].received = true;
  } else if (type > kRelayed && type < kRelayedStatus) {
    ProvCpsbSmzzjPeerDataProcess(port, request, type - kRelayed, reply.status, body);
  }
}

}  // namespace

void RouteReply(Port& port, const Outgoing& request, int type, const http::Message& reply) {
  (port.smzzj ? ProvCPSBSMZZJPortDataProcess : ProvCPSBPortDataProcess)(port, request, type, reply);
}

}  // namespace gates
