#include "cloudbench.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "base/paths.h"
#include "config/config.h"
#include "driverkit/controls/controls.h"
#include "driverkit/points/image.h"
#include "drivers/cloud/mqtt_pubsub/mqtt_pubsub.h"
#include "process/drivercalls.h"
#include "records/state.h"

namespace {

constexpr int kPortItems = 31, kDeviceItems = 14;

// Shared by the whole file because the field's functions are plain pointers that know no bench.
// The constructor clears it, so two benches at once would mix their commands.
std::string reached;

void Note(const std::string& command) { reached += (reached.empty() ? "" : " | ") + command; }

void TakeControl(int, BYTE* buf, int len) {
  const auto control = kit::Control::Read(buf, len);
  // Whatever doesn't read as expected is noted with its bytes, so that a failing comparison shows
  // them.
  const bool proper =
      control && control->step == 2 && (control->close() || control->operation == 2);
  Note(proper ? (control->close() ? "close " : "open ") + std::to_string(control->point)
              : "control " + ToHex(buf, len));
}

void TakeSetPoint(int, BYTE* buf, int len) {
  const auto order = kit::SetPoint::Read(buf, len);
  std::ostringstream text;
  if (order) text << "set " << order->number << " = " << order->value;
  Note(text.str());
}

// Reads bytes 0 and 4 without looking at the length, so the caller has to hand over at least five.
void TakeOutput(int, BYTE* buf, int) {
  Note("output " + std::to_string(buf[0]) + " = " + std::to_string(buf[4]));
}

void Write(const std::string& path, const std::string& content) {
  std::filesystem::create_directories(std::filesystem::path(FilePath(path)).parent_path());
  std::ofstream(FilePath(path), std::ios::binary) << content;
}

// Takes a copy, since the parser gets a writable buffer. Empty items leave the port's units as
// they are.
void ReadUnits(int commid, std::string items) {
  int item = 0, section = SECTION_DEVICES;
  if (!items.empty()) ReadRtuConfig(commid, (items += ",end").data(), &item, &section);
}

// Fills each device up to 14 commas: "aqara,2,up,,down,1,home" has 6 and gets 8 more. A device
// with more than 14 would make the length negative, and std::string would throw.
std::string ProtocolText(const CloudSite& site) {
  std::string text = "protocolbegin,";
  for (int i = 1; i <= kPortItems; ++i)
    text += (site.items.contains(i) ? site.items.at(i) : "") + ",";
  text += std::to_string(site.devices.size()) + ",";
  for (const std::string& device : site.devices)
    text += device + std::string(kDeviceItems - std::ranges::count(device, ','), ',');
  return text + "end";
}

}  // namespace

CloudBench::CloudBench(const CloudSite& site) {
  setenv("TZ", "UTC", 1);
  tzset();
  reached.clear();
  SetMqttStandIn(this);
  field_.Timer = [](int) {};
  field_.YkYtProcess = TakeControl;
  field_.AoCtrlProcess = TakeSetPoint;
  field_.DoCtrlProcess = TakeOutput;
  field_.ControlBase = site.controlBase;
  static const FUNCTION_CALL kDriver{.Timer = MQTT_SUBTimer, .ProtocolExit = MQTT_SUBExit};
  const BenchPort both{.analogs = 4, .digitals = 3, .counters = 2, .controls = 2, .setpoints = 2};
  BenchPort field = both, cloud = both;
  field.protocol = site.field;
  field.driver = &field_;
  field.points = "1,,,,,,,0,,,,,4,1,0,2,,,,0.5,,,,,,2,AOCTRL,2,1,0,2,0";
  field.names = "11 Ua,12,Level,Flow,21,22,Running,31,32";
  cloud.protocol = "MQTTPUBSUB";
  cloud.driver = &kDriver;
  cloud.forwarding = true;
  cloud.points = "1,1,,1,1,2,0.5,1,1,3,,2,1,1,0,3,1,2,1,1,,2";
  cloud.names = site.names;
  // A chosen number of analogs drops the lists of points and names on both ports, so site.names
  // has no effect then.
  if (site.analogs > 0)
    for (BenchPort* port : {&field, &cloud}) {
      port->analogs = site.analogs;
      port->points = port->names = "";
    }
  std::vector ports{field, cloud};
  if (site.pair) {
    ports[kField].pair = "1,3";
    // Copied after the pair is set, so that both field ports carry it.
    ports.push_back(ports[kField]);
  }
  gateway.emplace(ports, site.files);

  TimerProc();                      // the bench before this one may have ended in reserve
  SioParam[kField].ExtInfo = this;  // a port with a driver's block; nobody looks into it
  SioParam[kField].Status = 1;
  const char* const units = "2,2,2,1,0,0,0,2,1,1,0,0,0,Feeder,,,,Pump,,,";
  ReadUnits(kField, units);
  if (site.pair) ReadUnits(2, units);
  gateway->setAnalog(0, 230.5F);
  gateway->setAnalog(1, 10);
  gateway->setAnalog(2, 12.345678F);
  gateway->setDigital(0, 1);
  gateway->setDigital(1, 0);
  kit::WriteRaw(kField, PNT_PI, 0, 3000);
  // These are the points that got no value above: analog 3, digital 2 and counter 1.
  if (site.read) {
    kit::MarkInvalid(kField, PNT_AI, 3, 1);
    kit::MarkInvalid(kField, PNT_DI, 2, 1);
    kit::MarkInvalid(kField, PNT_PI, 1, 1);
  }

  // The port is read once its files are there.
  Write(paths::kParameterStore, site.serial + std::string(950 - site.serial.size(), '\0'));
  // Comes after the parameter store, so a site can replace that file as well.
  for (const auto& [path, content] : site.disk) Write(path, content);
  ReadUnits(kCloud, site.units);
  std::string text = ProtocolText(site);
  MQTT_SUBReadProtocolConfig(kCloud, text.data(), static_cast<int>(text.size()));
  MQTT_SUBReadConfig(kCloud);
}

CloudBench::~CloudBench() {
  SioParam[kField].ExtInfo = nullptr;
  gateway.reset();
  mqtt_destroy();
  SetMqttStandIn(nullptr);
}

void CloudBench::deliver(const std::string& topic, const std::string& payload, bool retained) {
  arrived_.push_back({.commid = kCloud, .topic = topic, .payload = payload, .retained = retained});
  tick();
}

std::string CloudBench::published() { return std::exchange(published_, {}); }
std::string CloudBench::commands() { return std::exchange(reached, {}); }

int CloudBench::publish(int, const std::string& topic, std::string_view payload) {
  // places limits what is accepted between two calls of take(), which sets taken_ back even if
  // nothing has arrived.
  if (!online || refusing || taken_ >= places) return MqttClient::kDisconnected;
  ++taken_;
  lastTopic_ = topic;
  published_ += (published_.empty() ? "" : "\n") + topic + " " + std::string(payload);
  return 0;
}

MqttReceipt CloudBench::receipt() {
  // Relies on publish() having just noted the topic. Receipts that aren't confirmed are kept until
  // confirm() or loseUnconfirmed() settles them.
  if (confirming && !lastTopic_.starts_with(ignored)) return MqttStandIn::receipt();
  return unconfirmed_.emplace_back(
      std::make_shared<std::atomic<MqttDelivery>>(MqttDelivery::kPending));
}

void CloudBench::loseUnconfirmed() {
  for (const auto& receipt : std::exchange(unconfirmed_, {})) *receipt = MqttDelivery::kFailed;
}

void CloudBench::confirm() {
  for (const auto& receipt : std::exchange(unconfirmed_, {})) *receipt = MqttDelivery::kDelivered;
}

std::optional<MqttMessage> CloudBench::take(int) {
  taken_ = 0;
  if (arrived_.empty()) return std::nullopt;
  MqttMessage message = std::move(arrived_.front());
  arrived_.pop_front();
  return message;
}
