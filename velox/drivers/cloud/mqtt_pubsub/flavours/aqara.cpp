// aqara: the port's remote units are the platform's devices. One report carries the points of all,
// by name. A message of the same layout sets points, and goes back as a report of what was passed
// on: the platform has no other answer.
#include <algorithm>
#include <cmath>
#include <utility>

#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "drivers/cloud/outline.h"
#include "point/pointimage.h"
#include "records/unitname.h"
#include "route/bysource.h"

namespace pubsub {
namespace {

// What a name in a command turns out to be, as the log shows it.
enum Target { kNothing = -1, kSetPoint = 1, kControl = 2, kOutput = 3 };

// Each remote unit as a device with its points. One configured device serves them all, so the
// port's own may lack these.
std::vector<Device> UnitsOf(const Port& port) {
  const auto bounded = [](int count) { return std::clamp(count, 0, 65535); };
  std::vector<Device> units;
  for (Device next; const RTUMEASUREDEF* unit = UnitOf(port, next); ++next.index) {
    next.aipntstart =
        bounded(next.aipntstart + std::exchange(next.ai_num, bounded(unit->rtu_ainum)));
    next.dipntstart =
        bounded(next.dipntstart + std::exchange(next.di_num, bounded(unit->rtu_dinum)));
    next.pipntstart =
        bounded(next.pipntstart + std::exchange(next.pi_num, bounded(unit->rtu_pinum)));
    units.push_back(next);
  }
  return units;
}

std::string build_aqara_json_data(const Port& port) {
  const std::int64_t now = TimeMillisconds();
  const std::vector<Device> units = UnitsOf(port);
  Json payload = Json::Array();
  for (const Device& device : units.empty() ? port.m_psDevices : units) {
    if (IsSilent(port, device)) continue;
    const RTUMEASUREDEF* unit = UnitOf(port, device);
    Json data = Json::Object();
    for (const Point& point : PointsOf(port, device))
      data.add(point.name, Printed(point.digital() ? "%.0f" : "%.1f", point.number()));
    payload.push(Json::Object()
                     .add("gatewayId", port.m_szWgSn)
                     .add("time", now)
                     .add("did", unit != nullptr ? UnitName(*unit) : port.m_szWgSn)
                     .add("source", "10,," + std::to_string(now) + ",,,")
                     .add("data", std::move(data)));
  }
  if (!payload.at(0)) return {};
  return Json::Object()
      .add("gatewayId", port.m_szWgSn)
      .add("msgType", "report")
      .add("namespace", port.m_psDevices.front().m_szDeviceTag)
      .add("payload", std::move(payload))
      .formatted();
}

const Device* UnitNamed(const Port& port, const std::vector<Device>& units, std::string_view did) {
  for (const Device& device : units) {
    const RTUMEASUREDEF& unit = *UnitOf(port, device);
    if (did == TextOf(unit.rtu_name) || did == UnitName(unit)) return &device;
  }
  return nullptr;
}

struct Found {
  Target kind = kNothing;
  kit::Source source;
  int number = -1;
};

Found AnalogNamed(const Port& port, const Device& unit, std::string_view name) {
  const auto analog = get_according_point_by_name(port, unit, name, PNT_AI);
  AI_DEF record{};
  if (analog) GetPntMsg(analog->port, analog->point, &record, PNT_AI, PNT_ALL);
  return analog && record.AoCtrlEnable ? Found{kSetPoint, *analog, record.AoCtrlNo} : Found{};
}

Found DigitalNamed(const Port& port, const Device& unit, std::string_view name) {
  const auto digital = get_according_point_by_name(port, unit, name, PNT_DI);
  if (!digital) return {};
  if (const auto number = SourceControlNo(digital->port, digital->point))
    return {kControl, *digital, *number};
  return {kOutput, *digital, digital->point};
}

Found get_according_point_by_name_rtu(const Port& port, const Device& unit, std::string_view name) {
  const Found analog = AnalogNamed(port, unit, name);
  return analog.kind != kNothing ? analog : DigitalNamed(port, unit, name);
}

// True when the point's driver has the command.
bool Set(Port& port, const Device& unit, JsonView member, Orders& orders) {
  ConsolePrint("got attr: %s\n", std::string(member.key()).c_str());
  const auto [kind, source, number] = get_according_point_by_name_rtu(port, unit, member.key());
  LogSeldom(port.pointsNamed,
            Printed("ysport=%d yspnt=%d pnt_type=%d", source.port, number, int{kind}));
  const auto value = DecimalOf(member);
  if (!value || kind == kNothing) {
    orders.refuse(member.key(),
                  value ? "no point that can be set has that name" : "its value is no number");
    return false;
  }
  if (kind == kSetPoint) {
    ConsolePrint("aqara mqtt ys set:ao set %ds%d value=%f\n", source.port + 1, number + 1, *value);
    return orders.setPoint(source, *value);
  }
  if (kind == kControl) {
    const float whole = std::trunc(*value);
    ConsolePrint("aqara mqtt yk set %dk%d value:%.0f\n", source.port, number, whole);
    return orders.control(source, whole == 1);
  }
  return orders.output(source.port, source.point, *value != 0);
}

std::size_t AttributesIn(JsonView payload) {
  std::size_t count = 0;
  for (const JsonView element : payload.items()) count += element["data"].members().size();
  return count;
}

}  // namespace

int get_according_point_by_name_rtu_v1(const Port& port, std::string_view name, int* master_port,
                                       int pnt_type, int idx) {
  const std::vector<Device> units = UnitsOf(port);
  if (idx < 0 || idx >= std::ssize(units) || (pnt_type != PNT_AI && pnt_type != PNT_DI)) return -1;
  const Found found = (pnt_type == PNT_AI ? AnalogNamed : DigitalNamed)(port, units[idx], name);
  if (found.kind != kSetPoint && found.kind != kControl) return -1;
  *master_port = found.source.port;
  return found.number;
}

void AqaraTopics(Port& port, const Device& device) {
  if (device.index == 0 || !Is(port.m_psDevices.front(), kAqara)) AddTopic(port, device.devId);
}

std::vector<std::string> AqaraObeyed(const Port& port, const Device& device) {
  std::vector<std::string> commands;
  for (const Device& unit : UnitsOf(port))
    for (const Point& point : PointsOf(port, unit))
      if (!point.name.empty() && TakesCommands(point))
        commands.push_back(Printed("%s of %s, %s, on %s", std::string(point.name).c_str(),
                                   UnitName(*UnitOf(port, unit)).c_str(), port.m_szWgSn.c_str(),
                                   device.devId.c_str()));
  return commands;
}

void AqaraTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now)) Publish(port, device.opts.topic, build_aqara_json_data(port));
}

void aqara_subscribe_process(Port& port, Device& device, const Inbound& message) {
  PUBSUB_INFO("aqara sub process");
  const auto gateway = message.json["gatewayId"].text();
  ConsolePrint("gatewayid:%s\n", gateway.value_or("").data());
  if (gateway != port.m_szWgSn || message.json["msgType"].text().value_or("receive") != "receive")
    return;
  Json reply = Json::Copy(message.json);
  if (AttributesIn(reply["payload"]) > cloud::kMostEntries) {
    LogRefusal(port, message.topic);
    reply.set(reply, "payload", Json::Array());
  }
  const std::vector<Device> units = UnitsOf(port);
  for (const JsonView element : reply["payload"].items()) {
    const auto did = element["did"].text();
    const Device* unit = did ? UnitNamed(port, units, *did) : nullptr;
    if (did && !unit) {
      message.orders.refuse(*did, "no remote unit has that name");
      return ConsolePrint("no matched device %s\n", did->data());
    }
    if (!element["data"].isObject()) continue;
    Json done = Json::Object();
    for (const JsonView member : element["data"].members())
      if (unit && Set(port, *unit, member, message.orders))
        done.add(member.key(), Json::Copy(member));
    reply.set(element, "data", std::move(done));
  }
  reply.set(reply, "msgType", "report");
  mypublish(port, device.opts.topic, reply.compact());
}

}  // namespace pubsub
