#include "link/management/requests.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>

#include "base/bytes.h"
#include "base/log.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "link/management/documents.h"
#include "mqtt/console.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "route/bysource.h"
#include "route/commands.h"

namespace {
constexpr double kWatchSeconds = 10;
constexpr int kMaxPoint = 65535;  // tables count in 16 bits, and a larger number would wrap

bool WatchPort[kWatchPorts];
double watchtime[kWatchPorts];

std::optional<int> NumberOf(JsonView member) {
  const auto text = member.text();
  if (!text) return member.integer();
  // ATOI would make 0 of what is no number, and a small number of a huge one.
  char* end = nullptr;
  const double value = std::strtod(text->data(), &end);
  if (end == text->data() || !(std::fabs(value) <= std::numeric_limits<int>::max()))
    return std::nullopt;
  return ATOI(text->data());
}

// From 0, for a number from 1 to `most`.
std::optional<int> IndexOf(JsonView member, int most) {
  const auto number = NumberOf(member);
  if (!number || *number < 1 || *number > most) return std::nullopt;
  return *number - 1;
}

std::optional<float> ValueOf(JsonView member) {
  std::optional<double> value = member.number();
  if (const auto text = member.text()) {
    char* end = nullptr;
    const double read = std::strtod(text->data(), &end);
    if (end != text->data() && end[std::strspn(end, " \t\r\n")] == 0) value = read;
  }
  if (!value || !(std::fabs(*value) <= std::numeric_limits<float>::max())) return std::nullopt;
  return static_cast<float>(*value);
}

char KindOf(JsonView member) {
  const std::string_view text = member.text().value_or("");
  return text == "A" || text == "D" || text == "P" ? text[0] : '?';
}

void PrintMembers(JsonView message) {
  for (const JsonView member : message.members())
    ConsolePrint("%s:%s\n", std::string(member.key()).c_str(),
                 member.text().value_or("(null)").data());
}

void Refuse(int msgType, const char* why) {
  VLOG("management link: request %d is refused: %s\n", msgType, why);
}

// What every request that writes names.
struct Order {
  int port;
  int point;
  float value;
};

std::optional<Order> OrderOf(JsonView message, int msgType) {
  const auto port = IndexOf(message["port"], kMaxPorts);
  const auto point = IndexOf(message["point"], kMaxPoint);
  const auto value = ValueOf(message["value"]);
  if (!port || !IsVeloxPtr(*port) || SioParam[*port].m_psVelox->PortType != PORT_COLLECTING)
    Refuse(msgType, "it names no collecting port");
  else if (!point)
    Refuse(msgType, "it names no point");
  else if (!value)
    Refuse(msgType, "its value is no number");
  else
    return Order{*port, *point, *value};
  return std::nullopt;
}

SendResult SetPoint(const Order& order) {
  const auto bytes = std::bit_cast<std::array<BYTE, 4>>(order.value);
  MQTT_INFO("MQTT raw sequnce:%02x %02x %02x %02x\n", bytes[0], bytes[1], bytes[2], bytes[3]);
  MQTT_INFO(" mqtt ys set:ao ctrol yspnt= %d value=%f\n", order.point, order.value);
  return SetByNumber(order.port, order.point, order.value);
}

// The device's answer comes back through mqtt_local_ykytack_publish.
SendResult Control(const Order& order, std::optional<int> step) {
  if (!step) return SendResult::kBadCommand;
  BYTE command[10];
  // It is counted as the driver of this very port does, whichever of a pair is in use.
  ByteWriter(command, sizeof command)
      .u32le(static_cast<DWORD>(order.port))
      .u32le(static_cast<DWORD>(order.point + DriverOf(order.port).ControlBase))
      .u8(static_cast<BYTE>(*step))
      .u8(order.value != 0 ? 1 : 2);
  return SendYkYtCommand_web(order.port, command, sizeof command);
}
}  // namespace

void process_watchport(JsonView message) {
  const auto port = IndexOf(message["port"], kWatchPorts);
  if (!port) return Refuse(ASK_WATCH, "it names no port");
  MQTT_INFO("watch package port %d\n", *port + 1);
  WatchPort[*port] = true;
  watchtime[*port] = TimeEx2();
}

bool IsWatched(int port) {
  if (port < 0 || port >= kWatchPorts) return false;
  if (TimeEx2() - watchtime[port] >= kWatchSeconds) WatchPort[port] = false;
  return WatchPort[port];
}

Json process_port_data(JsonView message) {
  PrintMembers(message);
  const auto port = IndexOf(message["port"], kMaxPorts);
  const auto startPnt = NumberOf(message["startPnt"]), endPnt = NumberOf(message["endPnt"]);
  if (port && IsVeloxPtr(*port) && startPnt && endPnt)
    return build_port_custom_data(*port, KindOf(message["pntType"]), *startPnt, *endPnt);
  Refuse(ASK_RANGE, "it names no port or no range");
  return {};
}

std::optional<std::string> process_port_custom_data(PointList& list, int& room) {
  for (; list.next < list.asked.size(); ++list.next, --room) {
    if (room <= 0) return std::nullopt;
    const JsonView entry = list.asked[list.next];
    const auto port = NumberOf(entry["port"]), point = NumberOf(entry["pnt"]);
    if (!port || !point || *port < 0 || *point < 0) continue;
    const char kind = KindOf(entry["pntType"]);
    MQTT_INFO("got:%d%c%d\n", *port, kind, *point);
    if (!list.values.empty()) list.values += ',';
    list.values += build_listed_point(*port - 1, kind, *point - 1).compact();
  }
  std::string answer =
      "{\"msgType\":" + std::to_string(+MSG_LIST) + ",\"pntValues\":[" + list.values + "]}";
  MQTT_INFO("str:%s\n", answer.c_str());
  return answer;
}

void process_manualset(JsonView message) {
  const auto order = OrderOf(message, ASK_MANUAL_SET);
  if (!order) return;
  const char kind = KindOf(message["pntType"]);
  if (kind == 'A') {
    AI_DEF analog{.AiState = 1, .EuValue = order->value};
    SetPntMsg(order->port, order->point, &analog, PNT_AI, PNT_STATE);
    SetPntMsg(order->port, order->point, &analog, PNT_AI, PNT_EU_VALUE);
  } else if (kind == 'D') {
    DI_DEF digital{.DiState = 1,
                   .Status = ShownStatus(order->port, order->point, order->value != 0)};
    SetPntMsg(order->port, order->point, &digital, PNT_DI, PNT_STATE);
    SetPntMsg(order->port, order->point, &digital, PNT_DI, PNT_STATUS);
  }
}

void process_all_write_set(JsonView message, int msgType) {
  PrintMembers(message);
  if (msgType == ASK_MANUAL_SET) return process_manualset(message);
  if (msgType != ASK_SET_POINT && msgType != ASK_CONTROL) return;
  const auto order = OrderOf(message, msgType);
  if (!order) return;
  const SendResult result =
      msgType == ASK_SET_POINT ? SetPoint(*order) : Control(*order, NumberOf(message["ykstep"]));
  if (result != SendResult::kSent) Refuse(msgType, ReasonOf(result));
}

void setRestartFlag() { RestartFlag = 1; }
void setRebootFlag() { RebootFlag = 1; }
void scada_quit() {}
