// rvlp: one flat document for each device and cycle, a heartbeat, and numbered requests that read
// points, write one, or set the gateway's clock.
#include <algorithm>
#include <ctime>

#include "base/time/systemclock.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/rows.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "records/state.h"

namespace pubsub {
namespace {

enum COMMAND_ID {
  kHeartbeat = 3,
  kRead = 85,
  kReadReply = 86,
  kWrite = 87,
  kWriteReply = 88,
  kClock = 91,
  kData = 103,
};

std::string DownTopic(const Port& port) { return "/" + port.m_szWgSn + "/down"; }
std::string UpTopic(const Port& port) { return "/sys/" + port.m_szWgSn + "/up"; }

Json Head(const Port& port, int cmdId) {
  return Json::Object().add("cmdId", cmdId).add("gwSn", port.m_szWgSn);
}

std::string Closed(Json reply, bool done) {
  return reply.add("flag", done ? 1 : 0).add("msg", done ? "success" : "failed").compact();
}

int CommandOf(JsonView message) {
  const JsonView id = message["cmdId"];
  return WholeOf(id).value_or(id.text() ? 0 : -1);
}

std::string DeviceAsked(JsonView message) { return TextOrNumber(message["devId"]).value_or(""); }

std::string build_json_data_v1(const Port& port, const Device& device) {
  if (IsSilent(port, device)) return {};
  Json document = Json::Object()
                      .add("cmdId", +kData)
                      .add("gatewaySn", port.m_szWgSn)
                      .add("devId", IdNumber(device.devId))
                      .add("devNo", port.devNo)
                      .add("Time", SecondsText());
  for (const Point& point : PointsOf(port, device))
    document.add(point.nameOrLabel(port), Figure(point.number()));
  return document.compact();
}

// A counter shows its raw count here, and its value in the periodic document.
void PushVariable(Rows& list, const Point& point, const std::string& time, std::int64_t varId) {
  list.push({{"varName", point.name},
             {"varValue", point.kind == PNT_PI ? point.raw : point.number()},
             {"readTime", time},
             {"varId", static_cast<double>(varId)},
             {"isWarn", 0.0}});
}

Json build_single_device_data(const Port& port, const Device& device) {
  const std::string time = MillisText();
  Rows list;
  for (const Point& point : PointsOf(port, device))
    PushVariable(list, point, time, IdNumber(point.sourceName));
  return list.json();
}

// A point is asked for by its name, or by the number that its source's name begins with.
Json get_single_var_data(const Port& port, const Device& device, const std::string& varId) {
  const bool numeric = varId.starts_with("0x") || varId.starts_with("0X") ||
                       varId.find_first_not_of("0123456789+- ") == std::string::npos;
  const std::optional<std::int64_t> number = numeric ? LeadingNumber(varId) : std::nullopt;
  const std::string time = MillisText();
  Rows list;
  for (const Point& point : PointsOf(port, device)) {
    if (point.name != varId && !(number && LeadingNumber(point.sourceName) == number)) continue;
    PushVariable(list, point, time, IdNumber(varId));
    if (point.kind == PNT_AI) break;
  }
  return list.json();
}

Json ReadReply(const Port& port, JsonView message) {
  Json reply = Head(port, kReadReply);
  if (TextOrNumber(message["devId"])) reply.add("devId", Json::Copy(message["devId"]));
  return reply;
}

std::string resp_cmdid_85(const Port& port, JsonView message) {
  Json reply = ReadReply(port, message);
  const JsonView varId = message["varId"];
  bool found = false;
  for (const Device& device : port.m_psDevices) {
    if (!device.isListed() || device.devId != DeviceAsked(message)) continue;
    found = true;
    reply.add("varList", varId ? get_single_var_data(port, device, TextOrNumber(varId).value_or(""))
                               : build_single_device_data(port, device));
  }
  return Closed(std::move(reply), found);
}

// Whether the command left; nothing when the device has no such point.
std::optional<bool> write_single_var_data(const Port& port, const Device& device,
                                          const std::string& varId, float value, Orders& orders) {
  for (const Point& point : PointsOf(port, device, {PNT_AI, PNT_DI})) {
    if (point.name != varId) continue;
    const SIO_PARAM_VELOX_DEF* from =
        IsVeloxPtr(point.port) ? SioParam[point.port].m_psVelox : nullptr;
    if (from == nullptr || (point.digital() ? from->DiPtr : from->AiPtr) == nullptr) {
      ConsolePrint("commid%d %sptr is null\n", point.port + 1, point.digital() ? "di" : "ai");
      return false;
    }
    if (point.digital()) return orders.control(point, value != 0);
    if (!orders.setPoint(point, value)) return false;
    VLOG("rvlp mqtt ys set:ao ctrol aiptr[%d].AoCtrlNo= %d value=%f\n", point.point + 1,
         SetPointNumberOf(point), value);
    return true;
  }
  return std::nullopt;
}

std::string resp_cmdid_87(const Port& port, const Inbound& message) {
  const std::string varId = TextOrNumber(message.json["varId"]).value_or("");
  const std::optional<float> value = DecimalOf(message.json["writeValue"]);
  const auto takesIt = [asked = DeviceAsked(message.json)](const Device& device) {
    return device.isListed() && device.devId == asked;
  };
  std::optional<bool> last;
  bool known = false, refused = false;
  for (const Device& device : port.m_psDevices) {
    if (varId.empty() || !value) break;
    if (!takesIt(device)) continue;
    last = write_single_var_data(port, device, varId, *value, message.orders);
    known = known || last;
    refused = refused || last == false;
    message.orders.nextDevice();
  }
  if (!known)
    message.orders.refuse(varId, !value ? "its value is no number"
                                 : std::ranges::any_of(port.m_psDevices, takesIt)
                                     ? "no analog or digital of its device has that name"
                                     : "no device of its id has role 1 or 2");
  return Closed(Head(port, kWriteReply), last == true && !refused);
}

// date -s "2024-03-01 08:00:00". The text is only read, never run.
void SetClock(std::string_view execmd) {
  const std::size_t first = execmd.find(' ');
  const std::size_t second = first == execmd.npos ? first : execmd.find(' ', first + 1);
  if (second == execmd.npos || execmd.size() < second + 3) return;
  if (!Contains(execmd.substr(0, first), "date")) return;
  const std::string value(execmd.substr(second + 2, execmd.size() - second - 3));
  std::tm time{.tm_isdst = -1};
  if (::strptime(value.c_str(), "%Y-%m-%d %H:%M:%S", &time) == nullptr) return;
  const int month = time.tm_mon;
  const std::time_t seconds = std::mktime(&time);
  if (time.tm_mon == month && SetSystemClock(seconds))  // 30 February would be a day in March
    ConsolePrint("TIP_(%04d): set time is ok.\n", ProcessId());
}

}  // namespace

void RvlpTopics(Port& port, const Device& device) {
  const std::string topic = DownTopic(port);  // of all its devices
  if (device.opts.publisher != 2 || std::ranges::count(port.opts.subTopic, topic) == 0)
    AddTopic(port, topic);
}

void RvlpTick(Port& port, Device& device, double now) {
  if (port.connected && port.m_iWgPlus > 0 && now - port.dheartbeattime > port.m_iWgPlus) {
    port.dheartbeattime = now;
    mypublish(port, UpTopic(port), Head(port, kHeartbeat).add("csq", "0").compact());
  }
  if (device.takeCycle(now)) Publish(port, UpTopic(port), build_json_data_v1(port, device));
}

void rvlp_subscribe_process(Port& port, Device& device, const Inbound& message) {
  const std::string asked = DeviceAsked(message.json);
  const int command = CommandOf(message.json);
  if (command == kWrite && !HasRvlpDevice(port, asked))
    message.orders.refuse(TextOrNumber(message.json["varId"]).value_or(""),
                          "no device has the id " + Json(asked.substr(0, 255)).compact());
  if (asked != device.devId) return;
  if (command == kClock) return SetClock(message.json["execmd"].text().value_or(""));
  mypublish(port, UpTopic(port),
            command == kRead    ? resp_cmdid_85(port, message.json)
            : command == kWrite ? resp_cmdid_87(port, message)
                                : resp_not_found(port, command));
}

void RvlpRefusal(Port& port, Device& device, const Inbound& message) {
  if (DeviceAsked(message.json) != device.devId) return;
  const int command = CommandOf(message.json);
  if (command == kClock) return;  // nobody is told what becomes of it
  mypublish(port, UpTopic(port),
            command == kRead    ? Closed(ReadReply(port, message.json), false)
            : command == kWrite ? Closed(Head(port, kWriteReply), false)
                                : resp_not_found(port, command));
}

bool IsRvlpQuestion(const Inbound& message) {
  const int command = CommandOf(message.json);
  return command != kWrite && command != kClock;
}

std::vector<std::string> RvlpObeyed(const Port& port, const Device& device) {
  return {"device " + device.devId + " on " + DownTopic(port)};
}

std::string build_json_data(const Port& port) {
  Json devices = Json::Array();
  for (const Device& device : port.m_psDevices)
    if (device.isListed())
      devices.push(Json::Object()
                       .add("devId", IdNumber(UnitNameOrId(port, device)))
                       .add("varList", build_single_device_data(port, device)));
  return Head(port, kData).add("devList", std::move(devices)).compact();
}

}  // namespace pubsub
