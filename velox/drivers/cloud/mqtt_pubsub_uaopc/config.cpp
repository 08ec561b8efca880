// A port's protocol text: 31 items, then nine for each device. Once all ports are read, the
// devices get their points and their workers.
#include <algorithm>

#include "base/log.h"
#include "base/paths.h"
#include "base/text/charset.h"
#include "device/paramstore.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/cloud/brokeritems.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/mqtt_pubsub_uaopc.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/netfile.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/worker.h"

const char* const gpStrMQTT_PUBSUB_UAOPCConfigInfo[] = {
    "*******MQTT_PUBSUB_UAOPC规约开始*******", " 装置状态输入厂站端口号 = 0",
    "*******MQTT_PUBSUBUAOPC规约结束*******", ""};

namespace uapubsub {
namespace {

// A type's place in this list is the index that goes into m_iTypeIdx, so the order counts. Entries
// must be in lower case, as the search lowers the name it is given before it compares.
constexpr std::string_view gMqttDevType[] = {"iec61850", "modbus", "sip4net103", "varnel",
                                             "buban103"};
constexpr std::size_t kName = 64, kPrefix = 17;  // characters that are kept
constexpr int kMostDevices = 999;                // their folders have three digits

std::string OptFolder() { return std::string(paths::kOptFolder) + "/"; }

// Family, model, name and serial number.
void ReadTopic(kit::Items& items, Device& device) {
  // The parts are cut to 18, 16 and 36 characters, and each gets a "_" behind it: "fam", "m1",
  // "gate" and the serial number "12-34" make "fam_m1_gate_1234". When the serial number's item is
  // missing, the topic stays as it was.
  std::string topic;
  for (const std::size_t most : {18, 16, 36}) topic.append(items.next().cut(most)).append("_");
  const kit::Item last = items.next();
  if (!last) return;
  std::string serial(last.text);
  // Hyphens go before the cut to 32. A UUID has 36 characters with four hyphens, so it fits
  // exactly; cut first, it would lose its end.
  std::erase(serial, '-');
  device.opts.topic = topic + serial.substr(0, 32);
  VLOG("topic:%s\n", ToUtf8(device.opts.topic).c_str());
}

// One item for the type, one for the role, four for the topic, one for the QoS and two for the
// cycles are the nine of a device. They are known by position alone, so each must be taken even if
// its value isn't used, or the next device starts in the wrong place. A missing type, role or
// cycle leaves the field's default.
void MQTT_PUBSUBUAOPCLISHERParseDevParam(kit::Items& items, Device& device) {
  if (const kit::Item type = items.next())
    device.m_szDeviceType = type.empty() ? "rvlp" : type.cut(kName);
  if (const kit::Item item = items.next()) {
    const int role = device.opts.publisher = item.number();
    VLOG("%s\n", role == 1 ? "发布" : role == 2 ? "发布和订阅" : "订阅");
  }
  ReadTopic(items, device);
  device.opts.qos = items.next().number();
  if (const kit::Item item = items.next()) device.publish_key_cycle = item.decimal(30);
  // Kept sixty times larger than it is written: an item of 2 becomes 120.
  if (const kit::Item item = items.next()) device.publish_meta_cycle = item.decimal(15) * 60;
}

// The other MQTT driver's items, with three differences: no SM4, the private key of RSA is the
// second one in both directions, and the public key of SM2 lies in /opt.
void ReadCipher(kit::Items& items, cloud::PayloadCipher& cipher) {
  const int type = items.next().number();
  cipher.aes_type = type == cloud::kSm4 ? 0 : type;
  cipher.readKey(items.next());
  cipher.readVector(items.next());
  // Copied once both items have been read, so that the two directions share the key as it was
  // configured.
  if (type == cloud::kRsaPrivate) cipher.rsa_publicKey = cipher.rsa_privateKey;
  // The folder is put in front just where the text doesn't contain it, so a full path isn't given
  // a second one.
  if (type == cloud::kSm2 && cipher.rsa_publicKey.find(OptFolder()) == std::string::npos)
    cipher.rsa_publicKey.insert(0, OptFolder());
}

// The order of these reads is the format of the text. An item read twice or left out would shift
// the meaning of all that follow, the devices' items included.
void ReadItems(kit::Items& items, Port& port) {
  port.status = kit::StatusPoints::Read(items);
  items.skip(1);  // a serial number: that of the parameter store counts
  const cloud::NextItem next = cloud::ItemsInTurn(items);
  cloud::ReadSessionItems(next, port.opts);
  if (const kit::Item item = items.next()) port.opts.clientid = ToUtf8(item.text);
  cloud::ReadBrokerItems(next, {.fileFolder = OptFolder()}, port.opts, port.enableServerCertAuth);
  port.opts.ciphers.erase(0, OptFolder().size());  // a list, and no file
  ReadCipher(items, port.cipher);
  port.topicnameprefix = cloud::Kept(items.next(), kPrefix);

  // A count of zero or less makes no devices, and one above 999 is cut to that.
  const int count = std::min(items.next().number(), kMostDevices);
  items.freeText();
  for (int i = 0; i < count; ++i) {
    Device& device = port.m_psDevices.emplace_back();
    device.index = i;
    MQTT_PUBSUBUAOPCLISHERParseDevParam(items, device);
  }
}

// An unknown type ends the whole pass: that device and the ones after it keep their default
// ranges, even if the later types are known.
void GiveRanges(Port& port) {
  for (Device& device : port.m_psDevices) {
    const int type = MqttUaopcFindDevTypeIdx(device.m_szDeviceType);
    if (type < 0)
      return VLOG("commid = %d: unknown device type \"%s\", no points from device %d on\n",
                  port.commid + 1, device.m_szDeviceType.c_str(), device.index + 1);
    device.m_iTypeIdx = type;
    for (const PNT_KIND kind : kKinds)
      device.points[kind] = UnitRange(*port.m_psVelox, kind, device.index);
  }
}

}  // namespace

// Lowers A to Z by hand, so the result doesn't depend on the locale and other bytes stay as they
// are. "Modbus" gives 1, and a name that isn't listed -1.
int MqttUaopcFindDevTypeIdx(std::string_view type) {
  std::string lower(type);
  for (char& c : lower) c = c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
  const auto* found = std::ranges::find(gMqttDevType, lower);
  return found != std::end(gMqttDevType) ? static_cast<int>(found - gMqttDevType) : -1;
}

}  // namespace uapubsub

using namespace uapubsub;

// The text may be read again for the same port: the former Port is deleted while ExtInfo still
// leads to it, and deleting null does nothing the first time. getopts_velox() has to run before
// ReadItems(), or it could overwrite what the text has set.
void MQTT_PUBSUBUAOPCReadProtocolConfig(int commid, char* configbuf, int len) {
  if (!IsVeloxPtr(commid)) return;
  delete PortOf(commid);
  auto* port = new Port{.commid = commid, .m_psVelox = SioParam[commid].m_psVelox};
  SioParam[commid].ExtInfo = port;
  getopts_velox(&port->opts);
  kit::Items items = kit::Items::Protocol(configbuf, len);
  ReadItems(items, *port);

  char serial[kName + 1];
  read_equipment_sn(serial, sizeof serial);
  port->m_szWgSn = kit::Trimmed(serial);
  VLOG("commid = %d, pPortParam->m_szWgSn = %s\n", commid + 1, port->m_szWgSn.c_str());
}

// Files and ranges come before the workers, since each thread may use them as soon as it runs.
void MQTT_PUBSUBUAOPCReadConfig(int commid) {
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  const mqt_opts& opts = port->opts;
  // The member's name is what follows the last slash: "/x/ca.pem" is fetched as "ca.pem" under
  // kMembers. Without a slash rfind() gives npos, which plus one is 0, so the whole name is taken.
  for (const std::string& file : {opts.cert, opts.cafile, opts.key, opts.keypass})
    GetMqttOpcPubSubFileFromDSFileSystem(kMembers + file.substr(file.rfind('/') + 1), file);
  GiveRanges(*port);
  for (Device& device : port->m_psDevices) {
    VLOG("mqttpubsubuaopc pthread_create: commid = %d, i = %d\n", commid + 1, device.index + 1);
    // The thread holds a pointer to the port and a reference to its device. Neither may be moved
    // or freed while it runs, so no device can be added after this.
    device.worker.start(
        [port, &device](kit::Stop& stop) { mqttpubsubuaopc_thread_code(*port, device, stop); });
  }
}
