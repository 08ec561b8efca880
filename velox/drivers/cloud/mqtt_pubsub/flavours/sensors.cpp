// bianpozhili (slope monitoring) and dovcommon: a device's points as a flat array of readings.
#include <algorithm>
#include <charconv>

#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/rows.h"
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

// A point without a name is called by `number`; every kind has the "a".
std::string NameOf(const Port& port, const Point& point, int number) {
  if (!point.name.empty()) return std::string(point.name);
  return Printed("%s_%da%d", point.byKind("ai", "di", "pi"), port.commid + 1, number + 1);
}

// Of the valid points, all or those that have changed.
std::vector<Point> Listed(const Port& port, const Device& device, Kinds kinds, bool wholeSet) {
  std::vector<Point> points = PointsOf(port, device, kinds);
  std::erase_if(points, [&](const Point& point) {
    return wholeSet ? !point.valid : !HasChanged(port, point);
  });
  return points;
}

// The device's changes are due. Those of many devices at once would be more than some platforms
// take in a second, so they leave apart.
bool TakeChanges(const Port& port, Device& device, double now) {
  double& last = device.realdatapublishTime;
  if (!port.outbox.takes(port)) {
    last = std::max(last, now - kChangeSeconds);  // it keeps its turn, and isn't late
    return false;
  }
  return port.changes.lets(now, now - last - kChangeSeconds, kChangeSeconds) &&
         TakePeriod(now, last, kChangeSeconds);
}

std::string Readings(const Port& port, const Device& device, const std::vector<Point>& points) {
  const auto sensor = static_cast<double>(IdNumber(device.devId));
  Rows list;
  for (const Point& point : points) {
    list.push({{"sensor_device_id", sensor},
               {"port_id", static_cast<double>(point.place)},
               {point.byKind("ainame", "diname", "piname"), NameOf(port, point, point.place)},
               {"sdata", FourDecimals(point.number())}});
  }
  return list.empty() ? "" : list.text();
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

std::string Events(const Port& port, const Device& device) {
  Rows list;
  for (const SOA_DEF& event : device.events) {
    const int served = event.iPntNo;
    const Point point{kit::SourceOf(port.commid, PNT_AI, served), PNT_AI,
                      served - device.aipntstart, served};
    const DAY_TIME t = event.SoaTime;
    list.push({{"sensor_device_id", static_cast<double>(IdNumber(device.devId))},
               {"port_id", static_cast<double>(point.place)},
               {"ainame", NameOf(port, point, served)},
               {"time", Printed("%04d-%02d-%02d %02d:%02d:%02d.%03d", t.Year, t.Month, t.Day,
                                t.Hour, t.Min, t.Sec, t.mSec)},
               {"sdata", FourDecimals(event.fValue)}});
  }
  return list.text();
}

}  // namespace

// Events take the place of the points, and wait for the broker.
void BianpozhiliTick(Port& port, Device& device, double now) {
  DealOutEvents(port, device);  // also without a broker: the port's queue is short
  if (!device.events.empty() && !port.outbox.takes(port)) return;  // they keep their turn
  if (!device.takeCycle(now)) return;
  const std::string topic = GatewayTopic(port, device);
  if (device.events.empty())
    Publish(port, topic, Readings(port, device, Listed(port, device, {PNT_AI}, true)));
  else if (port.outbox.send(port, topic, Events(port, device)))
    device.events.clear();
}

void DovcommonTick(Port& port, Device& device, double now) {
  const bool wholeSet = device.takeCycle(now);
  if (!wholeSet && !TakeChanges(port, device, now)) return;
  const std::vector<Point> points = Listed(port, device, {PNT_AI, PNT_DI, PNT_PI}, wholeSet);
  const std::string topic = GatewayTopic(port, device), text = Readings(port, device, points);
  // What changes while there is no broker waits; the whole set comes again.
  if (!port.outbox.takes(port)) return void(Publish(port, topic, text));
  if (!port.outbox.send(port, topic, text, nullptr,
                        [&port, said = Said(points)] { said.changeAgain(port); }))
    return;
  for (const Point& point : points) ForgetChange(port, point);
  if (!wholeSet)
    port.changes.begun(now, kChangeSeconds / static_cast<double>(port.m_psDevices.size()));
}

}  // namespace pubsub
