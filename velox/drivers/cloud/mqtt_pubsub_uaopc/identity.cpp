/*
 * Settles who a device is and writes that into an asset document. SettleIdentity() works in one of
 * two directions: for an IEC 61850 source the unit's texts rebuild the topic, for others the topic
 * is split into texts. The first device settled also names the MQTT client of a port that has no
 * client id. ReCreateAssetInfoFile() fills a JSON template from the same texts, with parts of the
 * topic where a text is missing, and stores it under a time-stamped name.
 */
#include "drivers/cloud/mqtt_pubsub_uaopc/identity.h"

#include <array>
#include <cstdlib>
#include <cstring>

#include "base/bytes.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/setup/loadfile.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/netfile.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_writes.h"

namespace uapubsub {
namespace {

constexpr std::size_t kLongestTopic = 127;

// A table of texts in a port's protocol block, and how many characters a topic gives to it.
struct TextTable {
  // Offset of an array of char pointers, one for each remote unit.
  std::size_t at;
  // The tables that leave this at 0 are only read here.
  std::size_t most = 0;
};
constexpr TextTable kFamily{offsetof(SIO_PARAM_VELOX_DEF, m_pStrDeviceFamily), 18};
constexpr TextTable kModel{offsetof(SIO_PARAM_VELOX_DEF, m_pStrDeviceModel), 64};
constexpr TextTable kName{offsetof(SIO_PARAM_VELOX_DEF, m_pStrDeviceName), 36};
constexpr TextTable kSerial{offsetof(SIO_PARAM_VELOX_DEF, m_pStrDeviceSerNum), 32};
constexpr TextTable kVendor{offsetof(SIO_PARAM_VELOX_DEF, m_pStrDeviceVendor)};
constexpr TextTable kHardware{offsetof(SIO_PARAM_VELOX_DEF, m_pStrHardWareVersion)};
constexpr TextTable kSoftware{offsetof(SIO_PARAM_VELOX_DEF, m_pStrSoftWareVersion)};

// The texts of one remote unit. They belong to its port, which frees them.
struct UnitTexts {
  SIO_PARAM_VELOX_DEF* tables;
  int unit;

  char* get(TextTable table) const {
    return unit < kDeviceTexts ? LoadAt<char*>(tables, table.at + unit * sizeof(char*)) : nullptr;
  }
  void set(TextTable table, std::string_view text) const {
    if (unit >= kDeviceTexts) return;
    // The zeroed block is longer than the copied text can be, so the text stays terminated. The
    // old text is freed only after the copy, and a failed allocation leaves a null entry.
    char* copy = static_cast<char*>(std::calloc(1, table.most + 2));
    if (copy != nullptr) text.copy(copy, table.most);
    std::free(get(table));
    StoreAt(tables, table.at + unit * sizeof(char*), copy);
  }
};

void TopicFromTexts(std::string& topic, const UnitTexts& texts) {
  // Without all three texts and an underscore in the topic, the configured topic stays. From
  // "fam_x", model "7AB12345", name "Bay" and serial "S1" comes "fam_7AB123_Bay_S1", or
  // "fam_7AB123_BayC2_S1" if m_pSameDeviceIdx is 1.
  const char *model = texts.get(kModel), *name = texts.get(kName), *serial = texts.get(kSerial);
  const std::size_t end = topic.find('_');
  if (!model || !name || !serial || end == std::string::npos) return;
  topic.resize(end);
  // This frees only the old family text, so the pointers to model, name and serial stay valid for
  // the format below.
  texts.set(kFamily, topic);
  const int same = texts.tables->m_pSameDeviceIdx;
  topic += same == 0 ? Format("_%.6s_%s_%s", model, name, serial)
                     : Format("_%.6s_%sC%d_%s", model, name, same + 1, serial);
  topic = topic.substr(0, kLongestTopic);
}

void TextsFromTopic(std::string_view topic, const UnitTexts& texts) {
  // Only the first three underscores split: "fam_mod_name_s_1" gives the serial "s_1". A short
  // topic such as "fam_mod" sets family and model and leaves the other texts as they were; without
  // an underscore nothing changes.
  if (topic.find('_') == topic.npos) return;
  for (const TextTable table : {kFamily, kModel, kName}) {
    const std::size_t end = topic.find('_');
    texts.set(table, topic.substr(0, end));
    if (end == topic.npos) return;
    topic.remove_prefix(end + 1);
  }
  texts.set(kSerial, topic);
}

// A key that the template lacks isn't added.
void Replace(Json& document, JsonView object, const char* key, const char* text,
             const char* without = nullptr) {
  // With neither a text nor a substitute, the template's own value stays.
  if (text == nullptr) text = without;
  if (text != nullptr && object[key]) document.set(object, key, ToUtf8(text));
}

// The parts of a topic: family, model, name, and the rest as the serial number.
std::array<std::string, 4> PartsOf(std::string_view topic) {
  // Parts that the topic lacks stay empty, and FillIn() then takes its substitutes or keeps the
  // template's values.
  std::array<std::string, 4> parts;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const std::size_t end = i + 1 < parts.size() ? topic.find('_') : topic.npos;
    parts[i] = topic.substr(0, end);
    topic.remove_prefix(end == topic.npos ? topic.size() : end + 1);
  }
  return parts;
}

// An IEC 61850 device without texts of its own is what its topic says.
bool FillIn(Json& document, int provport, int provdevidx, std::string_view topic) {
  constexpr char kTable[] = "ProductComponentsTable";
  // The table is changed as a copy and put back at the end. It must have at least four entries,
  // since 0, 2 and 3 are filled in without a further test.
  Json table = Json::Copy(document[kTable]);
  if (!document["ProdIdentity"] || !table.at(3)) return false;
  // SettleIdentity() frees and replaces these texts under the same lock, so the pointers may be
  // used only while it is held.
  const VeloxLock lock;
  const UnitTexts texts{SioParam[provport].m_psVelox, provdevidx};
  Replace(document, document["ProdIdentity"], "VendorName", texts.get(kVendor), "SIEMENS");
  const auto& [family, model, name, serial] = PartsOf(topic);
  const auto text = [](const std::string& part, const char* without = nullptr) {
    return part.empty() ? without : part.c_str();
  };
  Replace(table, table.at(0), "ProductCompName", texts.get(kFamily), text(family, "siprotec"));
  Replace(table, table.at(0), "ProdCompOrderNumber", texts.get(kModel), text(model));
  Replace(table, table.at(0), "ProdCompSerialNumber", texts.get(kSerial), text(serial));
  Replace(table, table.at(0), "ProdCompVersion", texts.get(kHardware));
  for (const int item : {2, 3})
    Replace(table, table.at(item), "ProdCompVersion", texts.get(kSoftware));
  std::string protocol(TextOf(SioParam[provport].ProtocolName));
  if (protocol.empty()) protocol = "NONE";
  if (table.at(4))
    Replace(table, table.at(4), "Protocol", protocol.c_str());
  else
    table.push(Json::Object().add("protocol", protocol));
  return document.set(document, document[kTable].key(), std::move(table));
}

// A broker throws a client out when another one comes under its name. Of two ports with the same
// first device the first one keeps the name, though it may be the last to begin.
bool IsAnothers(const std::string& clientid, const Port& port, const std::string& configuredTopic) {
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int commid = GetValidPort(i);
    if (commid == port.commid || std::string_view(DriverOf(commid).ProtocolName) != kProtocol)
      continue;
    const Port* other = PortOf(commid);
    if (other == nullptr) continue;
    const std::string& name = other->opts.clientid;
    // Say ports 0 and 1 share the first topic "t", have no gateway number, and port 1 begins
    // first. Port 0 has no name yet but the lower number and the same configured topic, so port 1
    // becomes "t-com2", and port 0 later gets "t".
    const bool begins = name.empty() && commid < port.commid && !other->m_psDevices.empty();
    if (name == clientid || (begins && other->m_psDevices.front().opts.topic == configuredTopic))
      return true;
  }
  return false;
}

}  // namespace

void SettleIdentity(Port& port, Device& device, int provport, int provdevidx) {
  // Kept because the topic may change below, while a port that hasn't begun still shows its
  // configured one to IsAnothers().
  const std::string configured = device.opts.topic;
  const UnitTexts texts{SioParam[provport].m_psVelox, provdevidx};
  if (IsIec61850Client(provport))
    TopicFromTexts(device.opts.topic, texts);
  else
    TextsFromTopic(device.opts.topic, texts);
  if (!port.opts.clientid.empty()) return;
  std::string name = ToUtf8(device.opts.topic) + (port.m_szWgSn.empty() ? "" : "_") + port.m_szWgSn;
  if (IsAnothers(name, port, configured)) name += Format("-com%d", port.commid + 1);
  port.opts.clientid = name;
}

void ReCreateAssetInfoFile(int commid, int idevidx, int provport, int provdevidx) {
  const DAY_TIME now = LocalNow();
  // One reading of the clock serves both forms: 13-07-09-045 in the file name, 13:07:09.045 in the
  // document.
  const auto time = [&](char colon, char dot) {
    return Format("%04d-%02d-%02dT%02d%c%02d%c%02d%c%03d", now.Year, now.Month, now.Day, now.Hour,
                  colon, now.Min, colon, now.Sec, dot, now.mSec);
  };
  const std::string member = Format("%sAssetInfo.json", kMembers);
  const std::string path = NetfileFolder("ReCreateAssetInfoFile: mkdir, szDestFileName", commid,
                                         idevidx, MasterOf(provport)) +
                           "/AssetInfo@" + time('-', '-') + ".json";
  VLOG("ReCreateAssetInfoFile: szSrcFileName = %s, szDestFileName = %s\n", member.c_str(),
       path.c_str());
  Json document = Json::Parse(kit::loadFile(member));
  const std::string topic = PortOf(commid)->m_psDevices[idevidx].opts.topic;
  // A template without ProdIdentity or with too short a table yields no file at all.
  if (!FillIn(document, provport, provdevidx, topic)) return;
  Replace(document, document, "ProdCompTableLastChange", time(':', '.').c_str());
  ReplaceFile(__func__, path, document.formatted(), 0666);
}

}  // namespace uapubsub
