// zvq: a monitor document each cycle, the gateway's state every quarter of an hour, and commands
// that are named by a word in their topic.
#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "base/bytes.h"
#include "base/paths.h"
#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "device/netcard.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/rows.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "link/management/documents.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_names.h"
#include "point/pointimage_writes.h"
#include "point/settings/settingsfiles.h"
#include "point/tables.h"
#include "records/eventlog.h"
#include "records/state.h"
#include "records/unitname.h"

namespace pubsub {
namespace {

constexpr double kStatusSeconds = 900;
constexpr int kDefaultCycle = 10;

// The gateway's run information, with the addresses that are configured.
Json RunInformation(const Port& port) {
  Json information = build_device_runinfo();
  information.set(information, "guid", port.m_szWgSn);
  for (int i = 0; i < 2; ++i)
    information.set(information["ipaddr"].at(i), Printed("IPAddr%d", i + 1),
                    TextOf(DsDedurizuvu.FendMsg.SetTcpIpAddr[i]));
  return information;
}

std::string build_zvq_GetStatus(const Port& port) {
  const std::pair<const char*, std::string> links[] = {
      {"eth0", NetCardName(0)}, {"eth1", NetCardName(1)}, {"eth2", NetCardName(2)},
      {"eth3", NetCardName(3)}, {"4G/5G", "usb0"},        {"wifi", "wlan0"}};
  Json status = RunInformation(port);
  status.add("nb_connect", std::to_string(get_nb_port_status()));
  for (const auto& [key, interface] : links) {
    int carrier = 0;
    read_net_carrier_status(interface.c_str(), &carrier);
    status.add(key, std::to_string(carrier));
  }
  return status.compact();
}

// A point is called as commands call it: its source's remote unit, "_", its name.
std::string build_zvq_MonitorData(const Port& port, const Device& device) {
  if (device.ai_num + device.di_num + device.pi_num == 0) return {};
  Rows data;
  data.push({{"name", "mqtt_connect"}, {"value", port.connected ? "1" : "0"}});
  const char* unit = nullptr;
  std::string prefix = "_";
  for (const Point& point : PointsOf(port, device)) {
    const char* own = get_provport_devicename(point.port, point.point, point.kind);
    if (own != std::exchange(unit, own)) prefix = (own != nullptr ? ToUtf8(own) : "") + "_";
    const double value = IsSourceUp(point) && point.valid ? point.number() : 0;
    data.push({{"name", prefix + std::string(point.name)},
               {"value", Printed("%.*f", point.digital() ? 0 : 6, value)}});
  }
  return Json::Object().add("time", MillisText()).add("Data", data.json()).compact();
}

std::string StatusTopic(const Device& device) { return device.opts.topic + "/Status"; }

bool Asks(JsonView payload, std::string_view name) {
  return payload.exact("name").text() == name && payload.exact("value").text() == "True";
}

void Reboot(Port& port, Device&, const Inbound& message) {
  zvq_log(port.commid, 0, "SERVER", "Reboot from Server.");
  if (message.json.text() == "True") RebootFlag = 1;
  ConsolePrint("Reboot... RebootFlag set to %d\n", RebootFlag);
}

// It is the publishing that is disabled.
void Pause(Port&, Device& device, const Inbound& message) {
  if (message.json.text() == "Disable") device.zvq_pub_Pause = true;
  if (message.json.text() == "Enable") device.zvq_pub_Pause = false;
}

void SetCycle(Port&, Device& device, const Inbound& message) {
  const int cycle = WholeOf(message.json).value_or(0);
  device.publish_cycle = cycle > 0 ? cycle : kDefaultCycle;
}

void PublishNow(Port&, Device& device, const Inbound&) { device.zvq_pub_now = true; }

void GetInfo(Port& port, Device& device, const Inbound& message) {
  const std::string_view asked = message.json.text().value_or("");
  Json reply;
  if (Contains(asked, "Pause"))
    reply = Json::Object().add("Pause", device.zvq_pub_Pause ? "Disable" : "Enable");
  else if (Contains(asked, "MDataPubCycle"))
    reply = Json::Object().add("MDataPubCycle", SaturatedTo<int>(device.publish_cycle));
  mypublish(port, StatusTopic(device), reply.compact());
}

bool IsBelow(const Device& device, std::string_view topic) {
  return Is(device, kZvq) && topic.starts_with(device.opts.topic + "/");
}

// Points by the names of commands. A name that several points have moves none of them.
class Names {
 public:
  void add(const std::string& name, const NamedPoint& point) {
    const auto [known, fresh] = points_.try_emplace(name, point);
    if (fresh || !known->second || known->second->isSame(point)) return;
    // A device may show a current and a state under one name: the analog one is meant.
    const NamedPoint& other = *known->second;
    if (other.port != point.port || other.kind != PNT_AI || point.kind != PNT_DI)
      known->second.reset();
  }
  bool has(std::string_view name) const { return points_.contains(name); }
  std::optional<NamedPoint> find(std::string_view name) const {
    const auto found = points_.find(name);
    return found != points_.end() ? found->second : std::nullopt;
  }
  void merge(Names& others) { points_.merge(others.points_); }

 private:
  std::map<std::string, std::optional<NamedPoint>, std::less<>> points_;
};

// The unit of a collecting port's point, or null.
const char* UnitAt(int port, int point, PNT_KIND kind) {
  return get_provport_devicename(MasterOf(port), point, kind);
}

struct Documents {
  Names points;
  std::set<const char*> units;  // that have points there

  // Whether the point's unit isn't among them, but has the name of one. A unit with a name of its
  // own is the one that the cloud means.
  bool showNamesakeOf(const NamedPoint& point) const {
    const char* unit = UnitAt(point.port, point.point, point.kind);
    return unit != nullptr && !units.contains(unit) &&
           std::ranges::any_of(units, [unit](const char* shown) {
             return shown != nullptr && std::string_view(shown) == unit;
           });
  }
};

// The points that can be written of the documents that belong to the message's topic, by the names
// that they have there, and by those of their sources.
Documents Documented(const Port& port, const Inbound& message) {
  const auto own = [&message](const Device& device) { return IsBelow(device, message.topic); };
  const bool any = std::ranges::any_of(port.m_psDevices, own);
  Documents documents;
  Names bySource;
  for (const Device& device : port.m_psDevices) {
    if (any ? !own(device) : !Is(device, kZvq)) continue;
    for (const Point& point : PointsOf(port, device, {PNT_AI, PNT_DI})) {
      if (!IsCollecting(point.port)) continue;  // an expression computes it
      const char* unit = UnitAt(point.port, point.point, point.kind);
      documents.units.insert(unit);
      const std::string prefix = (unit != nullptr ? ToUtf8(unit) : "") + "_";
      const NamedPoint source{point.port, point.kind, point.point};
      if (!point.name.empty()) documents.points.add(prefix + std::string(point.name), source);
      if (!point.sourceName.empty()) bySource.add(prefix + std::string(point.sourceName), source);
    }
  }
  documents.points.merge(bySource);
  return documents;
}

// All collecting points, for the names of one message. Behind the first few, a table spares it from
// looking through them each time.
class AnyPoint {
 public:
  std::optional<NamedPoint> find(std::string_view name) {
    constexpr int kFewSearches = 10;
    if (++searches_ <= kFewSearches) {
      const std::vector<NamedPoint> found = FindNamedPoints(name);
      return found.size() == 1 ? std::optional(found.front()) : std::nullopt;
    }
    if (searches_ == kFewSearches + 1) readAll();
    return points_.find(name);
  }

 private:
  void readAll() {
    for (int n = 0; n < iValidPortNum; ++n) {
      const SIO_PARAM_DEF& port = SioParam[ValidPort[n]];
      // The second line of a pair counts the first one's points, and has no tables.
      if (!IsCollecting(ValidPort[n]) || port.MasterPort != ValidPort[n]) continue;
      const SIO_PARAM_VELOX_DEF* tables = port.m_psVelox;
      if (tables->rtumeasurePtr == nullptr) continue;
      int analog = 0, digital = 0;
      for (const RTUMEASUREDEF& unit : std::span(tables->rtumeasurePtr, tables->rtu_num)) {
        for (int i = 0; i < unit.rtu_ainum && analog < tables->AiNum; ++i, ++analog)
          add(unit, AiTable(*tables)[analog].name, {ValidPort[n], PNT_AI, analog});
        for (int i = 0; i < unit.rtu_dinum && digital < tables->DiNum; ++i, ++digital)
          add(unit, DiTable(*tables)[digital].name, {ValidPort[n], PNT_DI, digital});
      }
    }
  }
  void add(const RTUMEASUREDEF& unit, const auto& name, const NamedPoint& point) {
    const std::string rest = "_" + std::string(TextOf(name));
    points_.add(UnitName(unit) + rest, point);
    points_.add(std::string(TextOf(unit.rtu_name)) + rest, point);  // as the tool writes it
  }

  int searches_ = 0;
  Names points_;
};

// Any collecting point of the gateway may be named, forwarded or not. Units of one model have the
// same names, so what the device itself shows comes first.
void WriteData(Port& port, Device&, const Inbound& message) {
  const Documents documents = Documented(port, message);
  AnyPoint others;
  const JsonView data = message.json.exact("Data");
  for (JsonView entry : data.isArray() ? data.items() : data.members()) {
    const auto name = entry.exact("name").text();
    const auto value = DecimalOf(entry.exact("value"));
    if (!name || !value) {
      message.showFormatError();
      continue;
    }
    ConsolePrint("got %s and value to set is %f\n", std::string(*name).c_str(), *value);
    const std::string shown = ToUtf8(*name);
    const bool known = documents.points.has(shown);
    const auto found = known ? documents.points.find(shown) : others.find(*name);
    if (!found) message.orders.refuse(shown, "not one point has that name");
    if (found && !known && documents.showNamesakeOf(*found))
      message.orders.logStray(shown, found->kind, found->port, found->point);
    if (found && found->kind == PNT_AI) message.orders.setPoint(found->port, found->point, *value);
    if (found && found->kind == PNT_DI)
      message.orders.control(found->port, found->point, *value == 1);
  }
}

void GetStatus(Port& port, Device& device, const Inbound& message) {
  if (Asks(message.json, "getStatus"))
    mypublish(port, StatusTopic(device), build_zvq_GetStatus(port));
}

// Today's day log goes into the folder that the command names.
void GetLog(Port& port, Device&, const Inbound& message) {
  if (!Asks(message.json, "getLog")) return;
  const std::string url(message.json.exact("url").text().value_or(""));
  if (url.empty())
    return zvq_log(port.commid, 0, "SERVER", "GetLog but ftp information wrong format");
  const DAY_TIME today = LocalNow();
  const std::string name = Printed("%d-%02d-%02d.log", today.Year, today.Month, today.Day);
  Uploads::Order order{.remote = url + (url.ends_with('/') ? "" : "/") + name,
                       .local = FilePath(paths::kOptFolder) + "/" + name};
  if (const auto user = message.json.exact("username").text(); user && !user->empty()) {
    const auto password = message.json.exact("password").text();
    if (!password) return;
    order.userpwd = std::string(*user) + ":" + std::string(*password);
  }
  if (!port.uploads.add(std::move(order)))
    zvq_log(port.commid, 0, "SERVER", "GetLog but too many uploads are waiting");
}

struct Command {
  std::string_view word;
  Handler* run;
  bool harmless;
};
// The first word that the topic holds decides.
constexpr Command kCommands[] = {
    {"Reboot", Reboot, false},
    {"Pause", Pause, true},
    {"MDataPubCycle", SetCycle, true},
    {"MDataPubNow", PublishNow, true},
    {"GetInfo", GetInfo, true},
    {"WriteData", WriteData, false},
    {"Set", nullptr, true},
    {"GetStatus", GetStatus, true},
    {"GetLog", GetLog, false},
};

const Command* CommandOf(const Inbound& message) {
  const auto* found = std::ranges::find_if(
      kCommands, [&](const Command& command) { return Contains(message.topic, command.word); });
  return found != std::end(kCommands) ? found : nullptr;
}

// The device subscribes to all below its topic, so its own documents come back.
bool IsOwnDocument(const Inbound& message) { return Contains(message.topic, "MonitorData"); }

}  // namespace

void ZvqTopics(Port& port, const Device& device) {
  if (!device.opts.topic.empty()) AddTopic(port, device.opts.topic + "/#");
}

// The names of all points of the gateway will do.
std::vector<std::string> ZvqObeyed(const Port& port, const Device& device) {
  if (std::ranges::none_of(PointsOf(port, device), TakesCommands)) return {};
  return {"any point on " + device.opts.topic + "/WriteData"};
}

void ZvqTick(Port& port, Device& device, double now) {
  const bool asked = device.ready && std::exchange(device.zvq_pub_now, false);
  if (asked || (device.takeCycle(now) && !device.zvq_pub_Pause))
    Publish(port, device.opts.topic + "/MonitorData", build_zvq_MonitorData(port, device));
  if (!asked && !device.zvq_pub_Pause && port.delivers() &&
      TakePeriod(now, device.zvq_getstatustime, kStatusSeconds))
    Publish(port, StatusTopic(device), build_zvq_GetStatus(port));
}

void zvq_subscribe_process(Port& port, Device& device, const Inbound& message) {
  if (IsOwnDocument(message)) return;
  const auto isMeant = [&message](const Device& one) {
    return one.subscribes() && IsBelow(one, message.topic);
  };
  if (!isMeant(device) && std::ranges::any_of(port.m_psDevices, isMeant)) return;
  ConsolePrint("got message from topic:%s  \n", message.topic.c_str());
  if (const auto text = message.json.text())
    ConsolePrint("content:%s\n", std::string(text->substr(0, 1000)).c_str());
  const Command* command = CommandOf(message);
  if (command != nullptr && command->run != nullptr) command->run(port, device, message);
}

bool IsZvqHarmless(const Inbound& message) {
  const Command* command = CommandOf(message);
  return IsOwnDocument(message) || command == nullptr || command->harmless;
}

}  // namespace pubsub
