// Four flavours that publish one document each cycle and take no commands: nq_halden, tpwk, mora
// and sorvan. The first two name a point as its source does, and scale it by its forwarding factor.
#include "base/bytes.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/points.h"
#include "drivers/cloud/mqtt_pubsub/publish.h"
#include "drivers/cloud/mqtt_pubsub/rows.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "link/tool/transfer/upgrade.h"
#include "process/runstatistics.h"

namespace pubsub {
namespace {

Json get_halden_single_dev_data(const Port& port, const Device& device) {
  Rows points;
  for (const Point& point : PointsOf(port, device))
    points.push({{"m", point.sourceName}, {"v", point.scaledNumber()}, {"dq", 1 - point.state()}});
  return points.json();
}

std::string build_halden_json_data(const Port& port, const Device& first) {
  Json devices = Json::Array();
  for (const Device& device : port.m_psDevices)
    if (device.isListed())
      devices.push(Json::Object()
                       .add("dev", UnitNameOrId(port, device))
                       .add("d", get_halden_single_dev_data(port, device)));
  return Json::Object()
      .add("ver", "v2.2.2")
      .add("pKey", first.watercom_code)
      .add("sn", first.manufactor_code)
      .add("ts", EpochSeconds())
      .add("devs", std::move(devices))
      .compact();
}

std::string TpwkClient(const Device& device) {
  return "MQ" + device.watercom_code + device.manufactor_code + device.manufactor_sn;
}

Json get_tpwk_single_dev_data(const Port& port, const Device& device) {
  DAY_TIME minute = LocalNow();
  minute.Sec = 0;
  const std::string time = SecondsText(minute);
  Rows points;
  for (const Point& point : PointsOf(port, device, {PNT_AI, PNT_DI}))
    points.push({{"DataTag", point.sourceName}, {"value", point.scaledNumber()}, {"time", time}});
  return points.json();
}

std::string build_tpwk_json_data(const Port& port, const Device& device) {
  Json document = Json::Object()
                      .add("ClientID", TpwkClient(device).substr(0, 18))
                      .add("pver", 1)
                      .add("type", "dataUpload")
                      .add("time", MillisText());
  if (!device.isListed()) return document.compact();
  const bool seconds = device.publish_cycle < 60;  // else minutes
  Json gap = Json::Object()
                 .add("unit", seconds ? 1 : 0)
                 .add("val", seconds ? device.publish_cycle : device.publish_cycle / 60);
  document.add("data", Json::Object()
                           .add("DeviceId", device.devId)
                           .add("dataNum", device.ai_num + device.di_num)
                           .add("gap", std::move(gap))
                           .add("gsscbzdata", get_tpwk_single_dev_data(port, device)));
  return document.compact();
}

std::string Uptime() {
  double seconds = 0;
  get_system_run_time(&seconds);
  const int minutes = SaturatedTo<int>(seconds / 60);
  return Printed("%d days,%d:%d", minutes / 1440, minutes / 60 % 24, minutes % 60);
}

// Its digital points say which PLCs can be reached. The load is the average since the start.
std::string build_mora_json_data(const Port& port, const Device& device) {
  Rows items, status;
  for (const Point& point : PointsOf(port, device, {PNT_AI}))
    items.push({{"id", point.nameOrNumbered()}, {"val", point.number()}});
  for (const Point& point : PointsOf(port, device, {PNT_DI}))
    status.push(
        {{"id", point.name.empty() ? Printed("%d号PLC", point.place + 1) : std::string(point.name)},
         {"val", point.status != 0 ? "通信正常" : "网络中断"}});
  CPU_OCCUPY sample = port.cpu_stat0;
  get_cpuoccupy(&sample);
  const MEM_PACK memory = get_memocupy();
  return Json::Object()
      .add("dev", port.m_szWgSn)
      .add("uptime", Uptime())
      .add("cpu", Printed("%d%%", cal_cpuoccupy(&port.cpu_stat0, &sample)))
      .add("memory", Printed("总:%.2fG ,使用:%.2f%%", memory.total, memory.used_rate))
      .add("tag", device.m_szDeviceTag)
      .add("count", device.ai_num)
      .add("time", MillisText())
      .add("items", items.json())
      .add("status", status.json())
      .compact();
}

// Analogs go by their number on the port, digitals count on from the device's number of analogs:
// behind the first device, keys may repeat.
std::string build_sorvan_json_data(const Port& port, const Device& device) {
  Json values = Json::Object();
  for (const Point& point : PointsOf(port, device, {PNT_AI, PNT_DI}))
    values.add(std::to_string(point.digital() ? device.ai_num + point.place : point.served),
               point.valid ? Figure(point.number()) : Json(nullptr));
  return Json::Object().add("time", TimeMillisconds()).add("value", std::move(values)).formatted();
}

}  // namespace

void HaldenTick(Port& port, Device& device, double now) {
  if (!device.takeCycle(now)) return;
  Publish(port, "/edge/" + device.watercom_code + "/" + device.manufactor_code + "/rtg",
          build_halden_json_data(port, device));
}

void TpwkTick(Port& port, Device& device, double now) {
  if (!device.takeCycle(now)) return;
  Publish(port, "data/up/" + device.manufactor_code + "/" + TpwkClient(device) + "/dataUpload",
          build_tpwk_json_data(port, device));
}

void MoraTick(Port& port, Device& device, double now) {
  if (device.takeCycle(now)) Publish(port, device.opts.topic, build_mora_json_data(port, device));
}

void SorvanTick(Port& port, Device& device, double now) {
  if (!device.takeCycle(now)) return;
  Publish(port, "/dtu/" + port.m_szWgSn + "/data", build_sorvan_json_data(port, device));
}

}  // namespace pubsub
