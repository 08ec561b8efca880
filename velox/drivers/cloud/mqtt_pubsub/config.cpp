// A port's protocol text: 32 items, then 14 for each device. From them and from the gateway's
// serial number follows who the port is to its broker.
#include "drivers/cloud/mqtt_pubsub/config.h"

#include <algorithm>
#include <fstream>

#include "base/log.h"
#include "base/paths.h"
#include "base/text/charset.h"
#include "crypt/encrypt_common.h"
#include "device/paramstore.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/cloud/brokeritems.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/mqtt_pubsub.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "records/state.h"

const char* const gpStrMQTT_SUBConfigInfo[] = {"*******MQTT_SUB规约开始*******",
                                               " 装置状态输入厂站端口号 = 0",
                                               "*******MQTT_SUB规约结束*******", ""};

namespace pubsub {
namespace {

using cloud::Kept;
using cloud::NextItem;

constexpr std::size_t kName = 64, kDevNo = 29, kTag = 46, kCode = 18;  // characters that are kept
constexpr int kMostDevices = 65535;  // as many as a port has digital points to show them
constexpr char kDefaultMakerSn[] = "000000000000001";

void Take(const kit::Item& item, std::string& field, std::size_t most,
          std::string_view whenEmpty = {}) {
  if (item) field = item.empty() ? std::string(whenEmpty) : Kept(item, most);
}

void Take(const kit::Item& item, int& field) {
  if (item) field = item.number();
}

// The console shows how far the reading of a protocol text has come.
void Reached(const char* place) { ConsolePrint("MQTT_SUBReadProtocolConfig%s\n", place); }

Port& NewPort(int commid) {
  delete PortOf(commid);
  auto* port = new Port{.commid = commid, .m_psVelox = SioParam[commid].m_psVelox};
  SioParam[commid].ExtInfo = port;
  return *port;
}

void MakeDevices(Port& port, int count) {
  port.m_psDevices.resize(std::clamp(count, 0, kMostDevices));
  int index = 0;
  for (Device& device : port.m_psDevices) device.index = index++;
}

// Items 1 to 27.
void ReadConnection(const NextItem& next, Port& port, void (*reached)(const char*)) {
  if (const kit::Item item = next("m_iInputStationOfDevStatus")) {
    port.status.port = std::max(item.number(), 0) - 1;
    reached("1");
  }
  if (const kit::Item item = next("m_iInputStartPntOfDevStatus"))
    port.status.first = std::max(item.number(), 0) - 1;
  if (const kit::Item item = next("m_szWgSn")) {
    port.m_szWgSn = Kept(item, kName);
    reached("2");
  }
  cloud::ReadSessionItems(next, port.opts);
  reached("3");
  Take(next("clientid"), port.devNo, kDevNo);
  cloud::ReadBrokerItems(next, {.host = DefaultBrokerHost(), .port = "1883"}, port.opts,
                         port.enableServerCertAuth, [reached] { reached("17"); });
  Take(next("m_iWgPlus"), port.m_iWgPlus);
}

void ReadTopic(const kit::Item& item, Device& device) {
  if (!item) return;
  device.opts.topic = Kept(item);
  if (item.empty()) return;
  if (device.m_szDeviceType == "pelimar") {
    device.opts.topic.insert(0, "lrworks/");
    ConsolePrint("pelimar after add prefix Topic:%s\n", device.opts.topic.c_str());
  }
  ConsolePrint("topic:%s\n", device.opts.topic.c_str());
}

void ReadMaker(const NextItem& next, Device& device) {
  Take(next("watercom_code"), device.watercom_code, kCode, "dunmarsh");
  Take(next("manufactor_code"), device.manufactor_code, kCode, "zvq");
  const kit::Item serial = next("manufactor_sn");
  Take(serial, device.manufactor_sn, kCode, kDefaultMakerSn);
  if (!serial || device.m_szDeviceType != "zvq") return;
  device.opts.topic = "Topic/" + device.watercom_code + "/" + device.manufactor_code + "/" +
                      device.manufactor_sn + "/system";
  ConsolePrint("zvq default Topic:%s\n", device.opts.topic.c_str());
}

void MQTT_PUBLISHERParseDevParam(const NextItem& next, Device& device) {
  Take(next("m_szDeviceType"), device.m_szDeviceType, kName, "rvlp");
  if (const kit::Item item = next("publisher")) {
    const int role = device.opts.publisher = item.number();
    ConsolePrint("%s:\n", role == 1 ? "发布" : role == 2 ? "发布和订阅" : "订阅");
  }
  ReadTopic(next("topic"), device);
  Take(next("qos"), device.opts.qos);
  Take(next("devId"), device.devId, std::string::npos, "1000");
  if (const kit::Item item = next("publish_cycle")) device.publish_cycle = item.decimal(1);
  Take(next("m_szDeviceTag"), device.m_szDeviceTag, kTag, "mora");
  ReadMaker(next, device);
  Take(next("addrstart_ai"), device.addrstart_ai);
  Take(next("addrstart_di"), device.addrstart_di);
  Take(next("addrstart_pi"), device.addrstart_pi);
  if (const kit::Item item = next("m_szTemplateName")) {
    device.m_szTemplateName =
        item.empty() ? device.m_szDeviceType : item.cut(kName);  // as its file
    ConsolePrint("pDevParam->m_szTemplateName:%s\n", device.m_szTemplateName.c_str());
  }
}

void ReadDevices(kit::Items& items, Port& port) {
  const kit::Item count = items.next();
  if (!count) return;
  MakeDevices(port, std::max<int>(count.number(), port.m_psVelox->rtu_num));
  Reached("31");
  items.freeText();
  for (Device& device : port.m_psDevices) {
    if (!items.more()) return;
    Reached("32");
    MQTT_PUBLISHERParseDevParam(cloud::ItemsInTurn(items), device);
    Reached("33");
  }
}

// That of its first device, or -1.
int FlavourOf(const Port& port) {
  return port.m_psDevices.empty() ? -1 : MqttFindDevTypeIdx(port.m_psDevices[0].m_szDeviceType);
}

std::string EquipmentSerial() {
  char serial[kName + 1];
  read_equipment_sn(serial, sizeof serial);
  return ToUtf8(kit::Trimmed(serial));
}

// The pelimar platform takes a signature in place of a password. The setting names its broker,
// the access key's id and the broker's instance.
void SignForPelimar(mqt_opts& opts) {
  std::string line;
  std::getline(std::ifstream(FilePath(paths::kPelimarAccess)), line);
  kit::Items access(std::string_view(line).substr(0, line.find('\r')));
  if (!access.next().is(opts.host)) return;
  const std::string keyId(access.next().text);
  opts.username = "Signature|" + keyId + "|" + std::string(access.next().text);
  opts.password = hmac_sha1(opts.clientid).value_or("");
}

void SetIdentity(Port& port) {
  const bool pelimar = FlavourOf(port) == kPelimar;
  port.opts.clientid =
      Printed("%s%s-com%d", pelimar ? "GID_server@@@" : "", port.m_szWgSn.c_str(), port.commid + 1);
  if (pelimar) SignForPelimar(port.opts);
}

NextItem MembersOf(JsonView object) {
  return [object](const char* name) {
    const auto text = object[name].text();
    return text ? kit::Item{.text = *text, .present = true} : kit::Item{};
  };
}

}  // namespace
}  // namespace pubsub

using namespace pubsub;

void MQTT_SUBReadProtocolConfig(int commid, char* configbuf, int len) {
  if (!IsVeloxPtr(commid)) return;
  Port& port = NewPort(commid);
  Reached(" begin");
  getopts_velox(&port.opts);
  kit::Items items = kit::Items::Protocol(configbuf, len);
  if (items.rest().empty()) return Reached("(getparamitem) end");

  ReadConnection(cloud::ItemsInTurn(items), port, Reached);
  port.opts.reback = items.next().number() > 0;
  if (const kit::Item type = items.next()) {
    port.cipher.aes_type = type.number();
    Reached("28");
  }
  port.cipher.readKey(items.next());
  port.cipher.readVector(items.next());
  ReadDevices(items, port);

  const int flavour = FlavourOf(port);
  if (flavour != kAqara) port.m_szWgSn = EquipmentSerial();
  if (flavour == kRvlp || flavour == kQrlmV2) std::erase(port.m_szWgSn, '-');
  ConsolePrint("MQTT_SUBReadProtocolConfig: commid = %d, pPortParam->m_szWgSn = %s\n", commid + 1,
               port.m_szWgSn.c_str());
  SetIdentity(port);
  Reached(" end");
}

void MQTT_SUBReadJsonConfig(int commid, JsonView message) {
  if (!IsVeloxPtr(commid)) return;
  Port& port = NewPort(commid);
  MakeDevices(port, port.m_psVelox->rtu_num);
  if (port.m_psDevices.empty()) return;
  getopts_velox(&port.opts);
  const NextItem next = MembersOf(message);
  ReadConnection(next, port, [](const char*) {});
  if (const kit::Item peer = next("m_iPeerPortNo"))
    port.m_iPeerPortNo = std::max(peer.number(), 0) - 1;
  // This form doesn't know the key items of SM2: it keeps them as those of a plain type.
  const int type = next("aes_type").number();
  port.cipher.aes_type = type == cloud::kSm2 ? 0 : type;
  port.cipher.readKey(next("aes_key"));
  port.cipher.readVector(next("aes_iv"));
  port.cipher.aes_type = type;
}

void MQTT_SUBReadRtuJson(int commid, int devidx, JsonView rtu_protocol_cfg, JsonView csvContent) {
  Port* port = PortOf(commid);
  if (port == nullptr || devidx < 0 || devidx >= std::ssize(port->m_psDevices)) return;
  MQTT_PUBLISHERParseDevParam(MembersOf(rtu_protocol_cfg), port->m_psDevices[devidx]);
  if (csvContent) DebugPrint("read mqtt csv");
  port->m_szWgSn = EquipmentSerial();
  SetIdentity(*port);
  MQTT_SUBReadConfig(commid);
}
