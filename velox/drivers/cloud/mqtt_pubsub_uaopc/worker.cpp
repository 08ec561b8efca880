#include "drivers/cloud/mqtt_pubsub_uaopc/worker.h"

#include <algorithm>
#include <array>

#include "base/bytes.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/firstvalues.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/identity.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/transport.h"
#include "point/known.h"

namespace uapubsub {
namespace {

using namespace std::chrono_literals;
using ua::pubsub::Content;

constexpr auto kStartSpacing = 100ms, kWaitTurn = 200ms;
constexpr int kTurnsToALine = 200;

// Of a writer group and its writer, and the longest time between two of its runs.
struct Group {
  std::uint16_t id;
  int longest;
};
constexpr Group kTimeSeries{1000, 15000}, kEvents{1001, 1000}, kFiles{2000, 10000};

// Under the lock: how many devices of the process are being built, and how many ever were.
int mqttpubsubuaopc_cnt = 0;
int devicenum = 0;

// The right to build, which one device has at a time.
struct Building {
  Building() { count(1); }
  ~Building() { count(-1); }
  Building(const Building&) = delete;
  Building& operator=(const Building&) = delete;
  static void count(int step) {
    const VeloxLock lock;
    mqttpubsubuaopc_cnt += step;
  }
};

std::string Numbers(const Port& port, const Device& device) {
  return Format("commid = %d, idevidx = %d", port.commid + 1, device.index + 1);
}

// Settings don't show whether they have been read: a device that has nothing else waits for all of
// its source port.
bool AreOwnPointsThere(const Port& port, const Device& device, int provport,
                       kit::FirstValues& firstValues) {
  const auto run = [&device](PNT_KIND kind) {
    return kit::PointRun{kind, device.points[kind].start, device.points[kind].count};
  };
  const std::array runs{run(PNT_AI), run(PNT_DI), run(PNT_PI)};
  return std::ranges::any_of(runs, &kit::PointRun::count)
             ? firstValues.there(port.commid, TimeEx2(), runs)
             : firstValues.there(provport, TimeEx2());
}

// The source port, once the device has been heard or that port has been read for the first time,
// and nobody else builds; -1: the worker ends.
int AwaitTurn(Port& port, Device& device, kit::Stop& stop, std::optional<Building>& building) {
  const std::string numbers = Numbers(port, device);
  kit::FirstValues firstValues;
  for (int turn = 1;; ++turn) {
    {
      const VeloxLock lock;
      const int provport = findProvPortNo(port, device.index);
      SIO_PARAM_VELOX_DEF* source = provport >= 0 ? SioParam[provport].m_psVelox : nullptr;
      if (source == nullptr || stop.requested()) {
        VLOG(
            "mqttpubsubuaopc_thread_code: %s, provport = %d, pSioParam[%d].m_psVelox = %p, "
            "pPortParam->m_psDevices[%d].mqttpubsubuaopcrunning = %d\n",
            numbers.c_str(), provport + 1, provport, static_cast<const void*>(source), device.index,
            !stop.requested());
        return -1;
      }
      source->m_pGetDataFinishedFlag = !IsInFirstRound(provport);
      if (mqttpubsubuaopc_cnt == 0 && (source->m_pGetDataFinishedFlag ||
                                       AreOwnPointsThere(port, device, provport, firstValues))) {
        ++devicenum;
        building.emplace();
        return provport;
      }
      if (turn % kTurnsToALine == 0) {
        turn = 0;
        VLOG(
            "mqttpubsubuaopc_thread_code: %s, provport = %d, devicenum = %d, mqttpubsubuaopc_cnt = "
            "%d, pSioParam[%d].m_psVelox->m_pGetDataFinishedFlag = %d\n",
            numbers.c_str(), provport + 1, devicenum, mqttpubsubuaopc_cnt, provport,
            source->m_pGetDataFinishedFlag);
      }
    }
    stop.sleep(kWaitTurn);
  }
}

// False when the source port has no remote unit for the device.
bool Introduce(Port& port, Device& device, int provport, const auto& elapsed) {
  int provdevidx = 0;
  {
    const VeloxLock lock;
    provdevidx = findProvDeviceNo(port, device.index, provport);
    if (provdevidx < 0) {
      VLOG("mqttpubsubuaopc_main: %s, provport = %d, provdevidx = %d\n",
           Numbers(port, device).c_str(), provport + 1, provdevidx);
      return false;
    }
    SettleIdentity(port, device, provport, provdevidx);
  }
  elapsed("ReCreateAssetInfoFile befor");
  ReCreateAssetInfoFile(port.commid, device.index, provport, provdevidx);
  elapsed("ReCreateAssetInfoFile after");
  return true;
}

void Run(DeviceServer& server, MqttChannel& channel, kit::Stop& stop) {
  const auto settleFile = [&] {
    const MqttDelivery delivery = channel.takeFileDelivery();
    if (delivery == MqttDelivery::kDelivered) server.file.sent();
    if (delivery != MqttDelivery::kFailed) return;
    server.file.failed(channel.fileSession());
    ua::pubsub::Publisher::RefreshParam(*server.fileWriter);
  };
  double wait = 0;
  do {
    settleFile();
    wait = server.publisher.turn(ua::Milliseconds());
  } while (stop.sleep(std::chrono::milliseconds(SaturatedTo<int>(wait) + 1)));
  channel.close();
  settleFile();  // one that left with the goodbye isn't sent again after the next start
  server.points.remove();
}

void mqttpubsubuaopc_main(Port& port, Device& device, int provport, kit::Stop& stop,
                          std::optional<Building>& building) {
  const std::string numbers = Numbers(port, device);
  VLOG("mqttpubsubuaopc_main: %s, begin\n", numbers.c_str());
  const auto elapsed = [&, start = ua::Milliseconds()](const char* step) {
    VLOG("mqttpubsubuaopc_main[%s]: %s, elapsed time = %9.3f\n", step, numbers.c_str(),
         (ua::Milliseconds() - start) / 1000);
  };
  if (!Introduce(port, device, provport, elapsed)) return;
  const std::string &host = port.opts.host, &number = port.opts.port;
  const char* noHost = number.empty() ? "loacalhost" : "localhost";  // only ever logged
  VLOG("mqttpubsubuaopc_main: opc.mqtt://%s:%s, commid = %d\n",
       host.empty() ? noHost : host.c_str(), number.empty() ? "1883" : number.c_str(),
       port.commid + 1);
  MqttChannel channel(port, device);
  DeviceServer server(port, device, channel);
  elapsed("UA_Server_new after");
  elapsed("UA_Server_getConfig after");
  building.reset();
  Run(server, channel, stop);
}

}  // namespace

DeviceServer::DeviceServer(Port& port, Device& device, ua::pubsub::Channel& channel)
    : topic(ToUtf8(device.opts.topic)),
      publisher({topic}, channel),
      timeSeries(publisher.addDataSet("timeSeriesDataset", Content::kTimeSeries)),
      events(publisher.addDataSet("eventDataset", Content::kEvents)),
      files(publisher.addDataSet("FileDataset", Content::kFiles)),
      points(port, device, publisher, timeSeries, events),
      file(port, device, topic, publisher, files) {
  addAllCustomedDataType(publisher);
  points.add();
  file.addDataSetFileField();

  const int third = SaturatedTo<int>(device.publish_key_cycle * 1000) / 3;
  const auto addWriter = [&](Group group, const ua::pubsub::DataSet& set) {
    const double interval = std::min(third, group.longest);
    return &publisher.addWriter(
        publisher.addWriterGroup({group.id, interval, {topic}}), set,
        {.id = group.id,
         .keyCycle = 1000.0 * SaturatedTo<int>(device.publish_key_cycle),
         .metaCycle = 1000.0 * SaturatedTo<int>(device.publish_meta_cycle)});
  };
  publisher.addRepeatedCallback([this] { points.valueUpdateCallbackForTimeSeries(); },
                                addWriter(kTimeSeries, timeSeries)->group->interval);
  publisher.addValueUpdateCallbackForEvent(
      [this](std::uint16_t count) { points.valueUpdateCallbackForEvent(count); },
      *addWriter(kEvents, events),
      std::min<double>(kEvents.longest, device.publish_key_cycle * 1000 / 3));
  fileWriter = addWriter(kFiles, files);
  publisher.addRepeatedCallback([this] { file.valueUpdateCallbackForFile(); },
                                fileWriter->group->interval);
}

void mqttpubsubuaopc_thread_code(Port& port, Device& device, kit::Stop& stop) {
  stop.sleep(device.index * kStartSpacing);
  if (port.m_psVelox->PortType == PORT_COLLECTING)
    return VLOG("mqttpubsubuaopc_main: %s config to PROTOCOL_MASTER is uncorrect!\n",
                Numbers(port, device).c_str());
  std::optional<Building> building;
  const int provport = AwaitTurn(port, device, stop, building);
  if (provport >= 0) mqttpubsubuaopc_main(port, device, provport, stop, building);
}

}  // namespace uapubsub
