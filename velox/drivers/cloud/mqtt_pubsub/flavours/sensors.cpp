// bianpozhili (slope monitoring) and dovcommon: a device's points as a flat array of readings.
#include <algorithm>
#include <charconv>

#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "point/eventqueue.h"

namespace pubsub {
namespace {

constexpr double kChangeSeconds = 2;

double FourDecimals(double value) {
  char text[64];  // the largest float has 39 digits
  std::from_chars(text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, 4).ptr,
                  value);
  return value;
}

// All but the value. A point without a name is called by `number`; every kind has the "a".
Json Reading(const Port& port, int sensor, const Point& point, int number) {
  const char* kind = point.byKind("ai", "di", "pi");
  return Json::Object()
      .add("sensor_device_id", Figure(sensor))
      .add("port_id", Figure(point.place))
      .add(point.byKind("ainame", "diname", "piname"),
           point.name.empty() ? Printed("%s_%da%d", kind, port.commid + 1, number + 1)
                              : std::string(point.name));
}

// The whole set is the valid points; the changed ones are listed valid or not.
std::string Readings(const Port& port, const Device& device, Kinds kinds, bool wholeSet) {
  const int sensor = IdNumber(device.devId);
  Json list = Json::Array();
  for (const Point& point : PointsOf(port, device, kinds)) {
    if (wholeSet && !point.valid) continue;
    if (!TakeChange(port, point) && !wholeSet) continue;
    list.push(Reading(port, sensor, point, point.place)
                  .add("sdata", Figure(FourDecimals(point.number()))));
  }
  return list.at(0) ? list.compact() : "";
}

// The port has one queue of analog events. Each waits with the device whose point it is about;
// one that is no device's goes out with `asking`.
void DealOutEvents(Port& port, Device& asking) {
  SOA_DEF event{};
  while (ProvAndDelGetSoaData(port.commid, &event) > 0) {
    const auto owner = std::ranges::find_if(port.m_psDevices, [&event](const Device& device) {
      return event.iPntNo >= device.aipntstart && event.iPntNo < device.aipntstart + device.ai_num;
    });
    Device& device = owner != port.m_psDevices.end() ? *owner : asking;
    if (!Is(device, kBianpozhili) || !device.publishes()) continue;
    if (device.events.size() >= kProvQueueEvents) device.events.erase(device.events.begin());
    device.events.push_back(event);
  }
}

std::string Events(const Port& port, Device& device) {
  Json list = Json::Array();
  for (const SOA_DEF& event : std::exchange(device.events, {})) {
    const int served = event.iPntNo;
    const Point point{kit::SourceOf(port.commid, PNT_AI, served), PNT_AI,
                      served - device.aipntstart, served};
    const DAY_TIME t = event.SoaTime;
    list.push(Reading(port, IdNumber(device.devId), point, served)
                  .add("time", Printed("%04d-%02d-%02d %02d:%02d:%02d.%03d", t.Year, t.Month, t.Day,
                                       t.Hour, t.Min, t.Sec, t.mSec))
                  .add("sdata", Figure(FourDecimals(event.fValue))));
  }
  return list.compact();
}

}  // namespace

// Events take the place of the points.
std::string Make_BIANPOZHILI_JSonPacket(Port& port, Device& device, bool alldataflag) {
  DealOutEvents(port, device);
  return device.events.empty() ? Readings(port, device, {PNT_AI}, alldataflag)
                               : Events(port, device);
}

void BianpozhiliTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now))
    Publish(port, GatewayTopic(port, device), Make_BIANPOZHILI_JSonPacket(port, device, true));
}

void DovcommonTick(Port& port, Device& device, double now) {
  const bool wholeSet = device.takeCycle(now);
  if (wholeSet || TakePeriod(now, device.realdatapublishTime, kChangeSeconds))
    Publish(port, GatewayTopic(port, device),
            Readings(port, device, {PNT_AI, PNT_DI, PNT_PI}, wholeSet));
}

}  // namespace pubsub
