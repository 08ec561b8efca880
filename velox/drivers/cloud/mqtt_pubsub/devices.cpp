// A port's devices are set up once all ports have been read: each gets its flavour, its runs of
// points, its template and its topics. Then the port gets its client.
#include <algorithm>
#include <functional>
#include <iterator>
#include <set>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/setup/template.h"
#include "drivers/cloud/brokeritems.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/mqtt_pubsub.h"
#include "mqtt/pool.h"
#include "process/runstatistics.h"
#include "records/offlinedata.h"
#include "records/state.h"
#include "records/unitname.h"

namespace pubsub {
namespace {

constexpr int kMostPoints = 65535;  // of one kind on a port
constexpr int kMostZvqEntries = 1000;
constexpr std::string_view kProtocol = "MQTTPUBSUB";

void TakeEntry(const kit::Item& item, std::size_t least, std::size_t most, std::string& field,
               const char* name, bool secret = false) {
  if (item.text.size() < least) return;
  field = cloud::Kept(item, most);
  ConsolePrint("%s=%s\n", name, secret ? "***" : field.c_str());
}

// Each entry overwrites the one before.
void MQTT_SUBGetOrvelDeviceInfoData(Device& device, kit::Block&, kit::Items line) {
  TakeEntry(line.next(), 1, 30, device.orvel_properties.meterid, "meterid");
  TakeEntry(line.next(), 1, 30, device.orvel_properties.addr, "addr");
}

void MQTT_SUBGetZVQDeviceInfoData(Device& device, kit::Block& block, kit::Items line) {
  if (block.index >= std::ssize(device.zvq_properties)) return;
  ZVQ_PROPERTIES& entry = device.zvq_properties[block.index];
  TakeEntry(line.next(), 2, 6, entry.method, "method");
  const kit::Item url = line.next();
  TakeEntry(url, 2, 254, entry.url, "url", url.text.find('@') != std::string_view::npos);
  TakeEntry(line.next(), 2, 30, entry.username, "username");
  TakeEntry(line.next(), 2, 30, entry.passwd, "passwd", true);
  TakeEntry(line.next(), 2, 254, entry.rsa_path, "rsa_path");
}

const kit::Section<Device> kSections[] = {
    {"ORVEL", kit::Lines::kEach, MQTT_SUBGetOrvelDeviceInfoData},
    {"ZVQ", kit::Lines::kEach, MQTT_SUBGetZVQDeviceInfoData,
     [](Device& device, kit::Block& block) {
       device.zvq_properties.assign(std::min(block.count, kMostZvqEntries), {});
     }},
};

void MQTT_SUBGetDevParamFromTemplateFile(int commid, Device& device) {
  if (const auto lines = kit::TemplateLines(commid, "inf/" + device.m_szTemplateName + ".inf"))
    kit::ReadTemplate<Device>(*lines, kSections, device);
}

// Its points follow those of the device before it.
void SharePoints(const Port& port, Device& device) {
  const auto bounded = [](int count) { return std::clamp(count, 0, kMostPoints); };
  if (const RTUMEASUREDEF* unit = UnitOf(port, device)) {
    device.ai_num = bounded(unit->rtu_ainum);
    device.di_num = bounded(unit->rtu_dinum);
    device.pi_num = bounded(unit->rtu_pinum);
  }
  if (device.index == 0) return;
  const Device& before = port.m_psDevices[device.index - 1];
  device.aipntstart = bounded(before.aipntstart + before.ai_num);
  device.dipntstart = bounded(before.dipntstart + before.di_num);
  device.pipntstart = bounded(before.pipntstart + before.pi_num);
}

void SetUp(Port& port, Device& device) {
  const MQTTDEVTYPE& flavour = *device.flavour;
  if (flavour.setup) flavour.setup(port, device);
  port.lostAt = device.realdatapublishTime = device.alldatapublishTime = TimeEx2();
  SharePoints(port, device);
  MQTT_SUBGetDevParamFromTemplateFile(port.commid, device);
  if (!device.subscribes()) return;
  if (flavour.topics)
    flavour.topics(port, device);
  else if (!port.m_szWgSn.empty())
    AddTopic(port, device.opts.topic);
}

// The log says which devices publish nothing, since nothing else does. Those of the first one's
// flavour stand in its documents, but for tpwk.
void LogSilentOnes(const Port& port) {
  const auto& devices = port.m_psDevices;
  const auto isSilent = [&devices](const Device& behind) {
    return behind.flavour != devices.front().flavour || Is(behind, kTpwk);
  };
  for (const Device& device : devices) {
    if (device.flavour == nullptr) return;
    if (!device.flavour->wholePort) continue;
    if (device.index == 0 && std::any_of(devices.begin() + 1, devices.end(), isSilent))
      VLOG(
          "port %d: %s speaks for the whole port: the devices behind it publish nothing by "
          "themselves\n",
          port.commid + 1, device.flavour->m_pDevType);
    if (device.index > 0 && isSilent(device))
      VLOG("port %d: device %d publishes nothing: %s must be the first device\n", port.commid + 1,
           device.index + 1, device.flavour->m_pDevType);
  }
}

// The other ports at its broker, that of its pair among them: each has a client of its own.
std::vector<const Port*> OthersAtBroker(const Port& port) {
  std::vector<const Port*> others;
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    if (commid == port.commid || TextOf(SioParam[commid].ProtocolName) != kProtocol) continue;
    const Port* other = PortOf(commid);
    if (other != nullptr && MqttAddress(other->opts) == MqttAddress(port.opts))
      others.push_back(other);
  }
  return others;
}

// In order, as the flavours name them.
std::set<std::string> ObeyedBy(const Port& port) {
  std::set<std::string> all;
  for (const Device& device : port.m_psDevices) {
    if (device.flavour == nullptr) break;
    if (!device.subscribes() || device.flavour->obeyed == nullptr) continue;
    for (std::string& command : device.flavour->obeyed(port, device))
      all.insert(std::move(command));
    if (device.flavour->wholePort) break;
  }
  return all;
}

// The log names the ports that will obey one command together: it may move two devices.
void LogSharedCommands(Port& port) {
  port.obeyed.clear();
  const std::vector<const Port*> others = OthersAtBroker(port);
  if (others.empty()) return;
  const std::set<std::string> own = ObeyedBy(port);
  const std::hash<std::string> hash;
  for (const std::string& command : own) port.obeyed.push_back(hash(command));
  std::ranges::sort(port.obeyed);
  for (const Port* other : others) {
    std::vector<std::size_t> shared;
    std::ranges::set_intersection(other->obeyed, port.obeyed, std::back_inserter(shared));
    if (shared.empty()) continue;
    const auto first = std::ranges::find_if(own, [&](const std::string& command) {
      return std::ranges::binary_search(shared, hash(command));
    });
    VLOG("ports %d and %d both obey commands for %s (%zu such)\n", other->commid + 1,
         port.commid + 1, first->c_str(), shared.size());
  }
}

// Each line of a pair has a client of its own, at one broker or at two.
void LogPair(const Port& port) {
  const int master = SioParam[port.commid].MasterPort;
  if (master != port.commid && PortOf(master) != nullptr &&
      TextOf(SioParam[master].ProtocolName) == kProtocol)
    VLOG("ports %d and %d are a pair, but a cloud has one port: both publish and obey\n",
         master + 1, port.commid + 1);
}

void LogSharedIds(const Port& port) {
  for (const Device& device : port.m_psDevices) {
    if (!Is(device, kRvlp) || !device.publishes()) continue;
    const auto first = std::ranges::find_if(port.m_psDevices, [&](const Device& other) {
      return Is(other, kRvlp) && other.publishes() && other.devId == device.devId;
    });
    if (&*first != &device)
      VLOG("port %d: devices %d and %d both publish as rvlp device %s\n", port.commid + 1,
           first->index + 1, device.index + 1, device.devId.c_str());
  }
}

}  // namespace

Port* PortOf(int commid) {
  return IsPort(commid) ? static_cast<Port*>(SioParam[commid].ExtInfo) : nullptr;
}

const RTUMEASUREDEF* UnitOf(const Port& port, const Device& device) {
  const SIO_PARAM_VELOX_DEF& line = *port.m_psVelox;
  const bool has = line.rtumeasurePtr != nullptr && device.index < line.rtu_num;
  return has ? &line.rtumeasurePtr[device.index] : nullptr;
}

std::string UnitNameOrId(const Port& port, const Device& device) {
  const RTUMEASUREDEF* unit = UnitOf(port, device);
  return unit != nullptr ? UnitName(*unit) : device.devId;
}

void AddTopic(Port& port, const std::string& topic) {
  if (topic.empty()) return;
  const std::string kept = topic.substr(0, mqt_opts::kMaxTopicLength);
  if (port.opts.subTopic.size() < mqt_opts::kMaxTopics)
    port.opts.subTopic.push_back(kept);
  else if (std::ranges::count(port.opts.subTopic, kept) == 0)  // again, it would lose its QoS
    port.moreTopics.push_back(kept);
}

bool HasRvlpDevice(const Port& port, std::string_view id) {
  const auto obeys = [id](const Device& device) {
    return Is(device, kRvlp) && device.subscribes() && device.devId == id;
  };
  return std::ranges::count(port.m_psDevices, id, &Device::devId) > 0 ||
         std::ranges::any_of(OthersAtBroker(port), [&obeys](const Port* other) {
           return std::ranges::any_of(other->m_psDevices, obeys);
         });
}

}  // namespace pubsub

void MQTT_SUBReadConfig(int commid) {
  using namespace pubsub;
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  get_cpuoccupy(&port->cpu_stat0);
  initCpsbSmzzjMqttPacketDataInfo(commid);
  port->m_iSubWgSequenceNo = 1;
  port->opts.subTopic.clear();
  port->moreTopics.clear();
  for (Device& device : port->m_psDevices) {
    const int row = MqttFindDevTypeIdx(device.m_szDeviceType);
    if (row < 0) {
      VLOG(
          "port %d: device %d has the unknown flavour '%s', it and the devices behind it are "
          "left out\n",
          commid + 1, device.index + 1, device.m_szDeviceType.c_str());
      break;
    }
    device.flavour = &gMqttDevType[row];
    SetUp(*port, device);
  }
  LogSilentOnes(*port);
  LogSharedIds(*port);
  LogSharedCommands(*port);
  // pelimar publishes nothing.
  const auto silent = [](const Device& device) { return Is(device, kPelimar); };
  if (!port->m_psDevices.empty() && std::ranges::all_of(port->m_psDevices, silent)) return;
  port->opts.rests = cloud::LeavesBroker(commid);
  if (get_client_index(commid) < 0) {
    LogPair(*port);
    mqtt_create_client(commid, &port->opts);
  } else {  // the JSON form comes here again with each device
    for (const std::string& topic : port->opts.subTopic) mqtt_mysubscribe(commid, topic);
  }
  for (const std::string& topic : port->moreTopics) mqtt_mysubscribe(commid, topic);
}
