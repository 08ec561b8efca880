#include "drivers/gates/platform/downlink.h"

#include <algorithm>
#include <cstdlib>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/sender.h"
#include "driverkit/messages/packets.h"
#include "drivers/gates/line.h"
#include "drivers/gates/platform/records.h"
#include "drivers/gates/terminal/registry.h"
#include "drivers/gates/texts.h"
#include "port/netsocket.h"
#include "port/unheard.h"
#include "records/offlinedata.h"
#include "records/state.h"

namespace gates {
namespace {

constexpr char kMaker[] = "MakeCPSBSMZZJMQTTOfflineDataPacket";
constexpr std::size_t kMostEntries = 300, kLongestPiece = 254;
constexpr int kMostDroppedATick = 100;
constexpr int kMostTries = 3;  // of face data
// One that a busy turnstile refuses leaves each second, and so often.
constexpr double kRest = 1;
constexpr int kMostBusyTries = 10;
// Seconds that others wait for a turnstile; and when they have done so in vain within kMemory.
constexpr double kPatience = 10, kLittlePatience = 1, kMemory = 30;
// After so many of that, a face that was sent has the full time once more: one long answer is no
// habit.
constexpr double kHabit = 60;

struct Kind {
  const char* messageType;
  const char* suffix;
  bool user, picture;
};
// By kit::PACKET_KIND, from kAnswerTo101.
constexpr Kind kKinds[] = {
    {"101", "/pic", true, true}, {"301", "/uctl", true, false}, {"401", "/dctl", false, false}};

bool IsControl(const Command& command) { return command.kind != kit::kAnswerTo101; }

std::optional<std::string> AsText(JsonView member) {
  if (const auto number = member.integer64()) return std::to_string(*number);
  if (const auto text = member.text()) return std::string(*text);
  return std::nullopt;
}

std::vector<JsonView> EntriesOf(JsonView command) {
  std::vector<JsonView> entries = command["pdata"].items();
  entries.resize(std::min(entries.size(), kMostEntries));
  return entries;
}

// 0 for a command that can't be used.
int KindOf(JsonView command) {
  if (!AsText(command["sensor_device_id"]) || !AsText(command["port_id"]) ||
      !command["pdata"].isArray())
    return 0;
  for (int i = 0; i < std::ssize(kKinds); ++i)
    if (AsText(command["messageType"]) == kKinds[i].messageType) return kit::kAnswerTo101 + i;
  return 0;
}

// Ends the command.
void SendUp(Port& port, int kind, const std::string& text) {
  const auto command = std::exchange(port.downlink.command, std::nullopt);
  if (!command) return;
  SetOfflineCpsbSmzzjMqttPacketData(
      port.commid, port.m_iPeerPortNo, command->last, kind, command->sensorDeviceId,
      command->portId, command->messageId.c_str(), text.data(), static_cast<int>(text.size()));
  port.downlink.messageOpen = !command->last;
}

// The answers before it wait in the cloud port's ring for the end of their message.
void Drop(Port& port) {
  if (port.downlink.messageOpen) SendUp(port, kit::kPlateRecord, "[]");
  port.downlink.command.reset();
}

void Refuse(Port& port, const std::string& why) {
  NoteAndPrint(port.commid, kMaker,
               Format("port %d: a command has failed: %s", port.commid + 1, why.c_str()));
  // The twin that holds the send right answers for both.
  if (!IsSendDatatoPort(port.commid)) return Drop(port);
  ProvCpsbSmzzjDataProcess(port, R"({"Code":"00001"})");
}

std::pair<int, int> GateOf(const Command& command) {
  return {command.sensorDeviceId, command.portId};
}

// For another gate. Behind a command that has left only controls count: a turnstile may need long
// for a face.
bool OthersWait(const Port& port, bool hasLeft) {
  const auto isOthers = [=, gate = GateOf(*port.downlink.command)](const Arrival& arrival) {
    return arrival.gate && arrival.gate != gate && (arrival.isControl || !hasLeft);
  };
  return std::ranges::any_of(port.downlink.arrivals, isOthers) && CallsSeveral(&port);
}

bool ControlWaits(const Port& port) {
  return std::ranges::any_of(port.downlink.arrivals, &Arrival::isControl);
}

// The turnstile that is called has just refused a face so, and has taken none for a minute.
bool IsAlwaysBusy(Port& port, double now) {
  Vain& vain = port.downlink.inVain[Called(port)];
  if (vain.found != Found::kBusy || kit::Passed(now, vain.last, kMemory)) vain.since = now;
  vain = {vain.since, now, Found::kBusy};
  return kit::Passed(now, vain.since, kHabit);
}

// Others have waited long enough for the turnstile that is called.
bool IsGivenUp(Port& port, bool hasLeft, double now) {
  if (!OthersWait(port, hasLeft)) return false;
  const Command& command = *port.downlink.command;
  Vain& vain = port.downlink.inVain[Called(port)];
  // One that merely wasn't there has the full time for what it is sent: it is back.
  const bool isHabit = vain.found == Found::kSilent && !kit::Passed(now, vain.since, kHabit);
  const bool again =
      vain.found != Found::kBusy && !kit::Passed(now, vain.last, kMemory) && (!hasLeft || isHabit);
  // One that has heard the last command and kept silent would open later. For one that is away,
  // faces wait no longer than controls.
  if (again && !hasLeft &&
      (vain.found == Found::kSilent ? IsControl(command)
                                    : kit::Passed(now, command.arrived, kit::kLongestWait)))
    return true;
  const double patience = again && !(IsControl(command) && hasLeft) ? kLittlePatience : kPatience;
  if (!kit::Passed(now, hasLeft ? port.line.lastSend : command.taken, patience)) return false;
  vain = {again ? vain.since : now, now,
          hasLeft && !HasUnheard(port.commid) ? Found::kSilent : Found::kAway};
  return true;
}

// Why the present command fails; "" while it doesn't.
std::string WhyItFails(Port& port, bool hasLeft, double now) {
  const Command& command = *port.downlink.command;
  if (!hasLeft) {
    if (IsControl(command) && kit::Passed(now, command.arrived, kit::kLongestWait))
      return "it has waited too long";
    if (const std::string why = DialGate(port); !why.empty()) return why;
  }
  return IsGivenUp(port, hasLeft, now) ? "others wait, and its turnstile doesn't answer" : "";
}

Command CommandOf(const CPSBSMZZJ_MQTT_PACKET_DEF& packet) {
  return {.text = packet.ptrCpsbSmzzjMqttPacketData,
          .last = packet.bLastFlag != 0,
          .sensorDeviceId = packet.iSensor_device_id,
          .portId = packet.iPort_id,
          .messageId = std::string(TextOf(packet.szMessageId))};
}

// False when the ring is empty.
bool TakeFromRing(Port& port, double now) {
  CPSBSMZZJ_MQTT_PACKET_DEF packet{};
  if (DelGetOfflineCpsbSmzzjMqttPacketData(port.commid, &packet) == 0) return false;
  Downlink& downlink = port.downlink;
  Command command = CommandOf(packet);
  command.arrived = downlink.arrivals.front().time;
  command.taken = now;
  std::free(packet.ptrCpsbSmzzjMqttPacketData);
  downlink.arrivals.pop_front();
  if (packet.iPortNo != port.m_iPeerPortNo) {
    ConsolePrint(
        "MakeSMZZJMQTTOfflineDataPacket[peerport not configed], "
        "ptrOfflineCpsbSmzzjMqttPacketDef->iPortNo = %d, pPortParam->m_iPeerPortNo = %d\n",
        packet.iPortNo + 1, port.m_iPeerPortNo + 1);
    return true;
  }
  const Json json = Json::Parse(command.text);
  command.kind = KindOf(json);
  downlink.command = command;
  const auto hasType = [](JsonView entry) { return entry["type"].text().has_value(); };
  if (command.text.empty()) {
    Drop(port);  // it was refused when it came
  } else if (command.kind == 0) {
    NoteAndPrint(port.commid, kMaker,
                 Format("port %d: a command of no known form is dropped", port.commid + 1));
    Drop(port);
  } else if (IsControl(command) && !std::ranges::all_of(EntriesOf(json), hasType)) {
    Refuse(port, "an entry has no \"type\" text");
  }
  return true;
}

// The signature covers the id that was drawn last, which is that of the command before.
std::string SignedText(const Port& port, const Kind& kind, JsonView command) {
  const std::string& recordId = port.gates.front().person.recordId;
  const std::string gate = std::to_string(WholeNumber(command["sensor_device_id"]).value_or(0)) +
                           std::to_string(WholeNumber(command["port_id"]).value_or(0));
  std::string text;
  for (const JsonView entry : EntriesOf(command)) {
    const auto user = kind.user ? AsText(entry["userId"]) : "";
    const auto type = entry["type"].text();
    std::string piece = recordId;
    if (user && type) piece += gate + *user + std::string(*type);
    text += piece.substr(0, kLongestPiece);
  }
  return text + port.key[kPersonEntry];
}

Json BaseInfo(Port& port, const Kind& kind, JsonView command) {
  const auto member = [](const auto& text) { return text ? Json(*text) : Json(); };
  Json list = Json::Array();
  for (const JsonView entry : EntriesOf(command))
    list.push(Json::Object()
                  .add("RecordId", port.gates.front().person.recordId = NewRecordId())
                  .add("GatePort", member(AsText(command["sensor_device_id"])))
                  .add("GateChannel", member(AsText(command["port_id"])))
                  .add("MessageId", member(command["messageId"].text()))
                  .add("userId", kind.user ? member(AsText(entry["userId"])) : Json())
                  .add("picture", kind.picture ? member(entry["picture"].text()) : Json())
                  .add("type", member(entry["type"].text())));
  return list;
}

std::string RequestTo(const Port& port, const Kind& kind, const std::string& body) {
  const SIO_PARAM_DEF& link = SioParam[port.commid];
  return PostRequest(port.m_szInterfaceName + kind.suffix,
                     Dotted(link.NetCommIpAddr) + ":" + std::to_string(+link.NetPort),
                     Flavour::kPlate, body);
}

// Whatever the turnstile's address will be.
bool IsTooLong(Port& port, const Command& command) {
  constexpr char kShortestHost[] = "1.1.1.1:1";
  const Kind& kind = kKinds[command.kind - kit::kAnswerTo101];
  std::string& lastId = port.gates.front().person.recordId;
  const std::string kept = lastId;  // the next signature covers it
  const std::string body = SignedBody("", BaseInfo(port, kind, Json::Parse(command.text)));
  lastId = kept;
  return PostRequest(port.m_szInterfaceName + kind.suffix, kShortestHost, Flavour::kPlate, body)
             .size() > kLongestText;
}

// Before its turn, as a message of its own.
void RefuseAtOnce(Port& port, Command command) {
  Downlink& downlink = port.downlink;
  // The cloud port would take what has been answered of another message for a part of this one.
  if (std::exchange(downlink.messageOpen, false))
    SetOfflineCpsbSmzzjMqttPacketData(port.commid, port.m_iPeerPortNo, 1, kit::kPlateRecord, 0, 0,
                                      "", "[]", 2);
  command.last = true;
  auto present = std::exchange(downlink.command, std::move(command));
  Refuse(port, "it is too long");
  downlink.command = std::move(present);
}

// What no turnstile can be sent would fill the memory for as long as they are away.
void CheckArrivals(Port& port, double now) {
  Downlink& downlink = port.downlink;
  const CPSBSMZZJ_MQTT_PACKET_DBUF& ring = offlineCpsbSmzzjMqttPacketDataBuf[port.commid];
  const int held = ProvHaveOfflineCpsbSmzzjMqttPacketData(port.commid);
  const int rear = ring.iRear;
  const int came = (rear - std::exchange(downlink.rear, rear) + kOfflineEntries) % kOfflineEntries;
  const auto known = static_cast<std::size_t>(std::max(held - came, 0));
  // A full ring has lost its oldest ones.
  while (downlink.arrivals.size() > known) downlink.arrivals.pop_front();
  for (int place = static_cast<int>(downlink.arrivals.size()); place < held; ++place) {
    downlink.arrivals.push_back({.time = now});
    const CPSBSMZZJ_MQTT_PACKET_DEF& packet =
        ring.ptrCpsbSmzzjMqttData[(ring.iFront + place) % kOfflineEntries];
    if (packet.iPortNo != port.m_iPeerPortNo || port.gates.empty()) continue;
    Command command = CommandOf(packet);
    command.kind = KindOf(Json::Parse(command.text));
    if (command.kind == 0) continue;
    if (IsTooLong(port, command)) {
      EmptyOfflineCpsbSmzzjMqttPacket(port.commid, place);
      RefuseAtOnce(port, std::move(command));
    } else {
      downlink.arrivals.back() = {now, GateOf(command), IsControl(command)};
    }
  }
}

}  // namespace

Server Called(const Port& port) {
  const SIO_PARAM_DEF& link = SioParam[port.commid];
  return {link.NetCommIpAddr, static_cast<int>(link.NetPort)};
}

void TakeCommand(Port& port, double now) {
  Downlink& downlink = port.downlink;
  Line& line = port.line;
  CheckArrivals(port, now);
  for (int turn = 0; turn < kMostDroppedATick; ++turn) {
    if (!downlink.command && !TakeFromRing(port, now)) return;
    if (!downlink.command) continue;
    const bool hasLeft = line.inFlight && line.waiting.front().command;
    const std::string why = WhyItFails(port, hasLeft, now);
    if (why.empty()) return;
    if (hasLeft) CloseLine(port);  // to a late answer
    if (!downlink.command) continue;
    std::erase_if(line.waiting, [](const Outgoing& request) { return request.command; });
    Refuse(port, why);
  }
}

void MakeCPSBSMZZJMQTTOfflineDataPacket(Port& port) {
  if (!port.downlink.command) return;
  const Kind& kind = kKinds[port.downlink.command->kind - kit::kAnswerTo101];
  const Json command = Json::Parse(port.downlink.command->text);
  const std::string signedText = SignedText(port, kind, command);
  const std::string body = SignedBody(signedText, BaseInfo(port, kind, command));
  if (!Queue(port, {.text = RequestTo(port, kind, body), .from = port.commid, .command = true},
             kMaker))
    Refuse(port, "it is too long");
}

// A list of answers goes up as it is. One answer for all goes up once for each person.
void ProvCpsbSmzzjDataProcess(Port& port, std::string_view body) {
  if (!port.downlink.command) return;
  const Command& command = *port.downlink.command;
  if (body.starts_with('[')) return SendUp(port, command.kind, std::string(body));
  const Json asked = Json::Parse(command.text);
  Json answers = Json::Array();
  for (const JsonView entry : EntriesOf(asked)) {
    Json answer = Json::Parse(body);
    if (const auto user = entry["userId"].text(); user && answer) answer.add("userId", *user);
    answers.push(std::move(answer));
  }
  ConsolePrint(
      "ProvCpsbSmzzjDataProcess: offlineCpsbSmzzjMqttPacketDef.bLastFlag = %d, "
      "offlineCpsbSmzzjMqttPacketDef.iSensor_device_id = %d, "
      "offlineCpsbSmzzjMqttPacketDef.iPort_id = %d\n",
      command.last, command.sensorDeviceId, command.portId);
  SendUp(port, command.kind, answers.compact());
}

void CommandFailed(Port& port, const std::string& why, bool isBusy) {
  auto& command = port.downlink.command;
  if (!command) return;
  const double now = TimeEx2();
  // Many faces may stand before a control, and somebody at its gate.
  const bool ends =
      IsControl(*command) || (isBusy && (IsAlwaysBusy(port, now) || ControlWaits(port)));
  if (ends || ++command->tries >= (isBusy ? kMostBusyTries : kMostTries)) return Refuse(port, why);
  if (isBusy) command->taken = now + kRest;
}

bool Rests(const Port& port, double now) {
  return now < port.downlink.command->taken && !ControlWaits(port);
}

bool LeavesOnce(const Port& port, const Outgoing& request) {
  return request.command && port.downlink.command && IsControl(*port.downlink.command);
}

void MakeSMZZJControlDataPacket(Port& port, int index, int controltype, int operationtype) {
  const Kind& kind = kKinds[controltype == 0 || controltype == 1 ? controltype : 2];
  Gate& gate = port.gates[index];
  const DWORD address = SioParam[port.commid].NetCommIpAddr;
  ConsolePrint("%s:  pSioParam[%d].NetCommIpAddr = %d\n", __func__, port.commid,
               static_cast<int>(address));
  ConsolePrint("%s:  ipaddr = %s\n", __func__, Dotted(address).c_str());

  const std::string operation = std::to_string(operationtype);
  Json base = Json::Object().add("RecordId", gate.person.recordId = NewRecordId());
  if (kind.user) base.add("userId", gate.person.id);
  if (kind.picture) {
    const auto picture =
        ReadPicture(port, Format("%s%s", paths::kGatePictureFolder, paths::kPersonPhotograph));
    if (!picture) return;
    base.add("picture", *picture);
    if (gate.vehicle[kEntry].imageType == 0) gate.vehicle[kEntry].imageType = 1;
  }
  base.add("type", operation);
  const std::string signedText = gate.person.recordId + (kind.user ? ToUtf8(gate.person.id) : "") +
                                 operation + port.key[kPersonEntry];
  QueueOwn(port, RequestTo(port, kind, SignedBody(signedText, std::move(base))), __func__, index);
}

}  // namespace gates
