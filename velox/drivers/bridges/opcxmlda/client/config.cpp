// The client's line, and the templates that say which item a point, a control or a set point is.
//
// A template's line is: count, section, two items that aren't used, the item's name, and then
//     YC, YM      sampling rate, dead band, how many items in a row the line stands for
//     YX, EVENT   sampling rate, how many
//     YK, YS      the number of the control or set point
#include "drivers/bridges/config.h"

#include "base/log.h"
#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "device/archive.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/items.h"
#include "drivers/bridges/numbered.h"
#include "drivers/bridges/opcxmlda/client/port.h"
#include "drivers/bridges/opcxmlda/opcxmlda.h"
#include "records/state.h"

const char* const gpStrOpcXmlDaClientConfigInfo[] = {
    "*******OPCXMLDACLIENT规约开始*******",
    " 装置数量 = 1",
    " 装置地址 = 1",
    " # 地址范围：1--64",
    " 装置型号 = QM7310C",
    " # 注意：该字符串长度不能大于32字节",
    " ",
    "*******OPCXMLDACLIENT规约结束*******",
    "",
};

namespace xmlda::client {
namespace {

constexpr struct Section {
  std::string_view name;
  Table Device::*table;
  enum { kMeasured, kStates, kCommands } columns;
} kSections[] = {
    {"YC", &Device::m_pAiNodeId, Section::kMeasured},
    {"YX", &Device::m_pDiNodeId, Section::kStates},
    {"YM", &Device::m_pPiNodeId, Section::kMeasured},
    {"EVENT", &Device::m_pEventNodeId, Section::kStates},
    {"YK", &Device::m_pYkNodeId, Section::kCommands},
    {"YS", &Device::m_pYsNodeId, Section::kCommands},
};

void ReadDevice(kit::Items& items, Device& device) {
  device.devicemodel = items.next().cut(31);
  device.opcxmldaclient_remoteaddress = items.next().cut(259);
  device.opcxmldaclient_remoteport = items.next().number();
  device.hold_time = items.next().number();
  device.wait_time = items.next().number();
  device.m_fDeadband = static_cast<float>(items.next().decimal());
  device.m_iSamplingRate = items.next().number();
  device.SubscriptionPingRate = items.next().number();
  device.SubscriptionPolledRefreshTime = items.next().number();
  device.TimeZone = items.next().number();
  if (const kit::Item name = items.next())
    device.m_szTemplateName = name.empty() ? device.devicemodel : name.cut(31);
}

// By how many entries the line moves on: none when its last item is missing.
std::size_t ReadEntry(kit::Items& items, const Section& section, Table& table, std::size_t index) {
  OPCXMLDACLIENTNODEID& entry = table[index];
  const auto number = [&items](int& field) {
    const kit::Item item = items.next();
    if (item) field = item.number();
    return item.present;
  };
  number(entry.m_iMaxAge);
  if (const kit::Item only = items.next()) {
    entry.m_szIsOnlyWriteDataValue = only.empty() ? "YES" : only.text;
    for (char& letter : entry.m_szIsOnlyWriteDataValue) letter = std::toupper(letter);
  }
  if (const kit::Item name = items.next(); !name.empty()) entry.m_szItemName = ToUtf8(name.text);
  if (section.columns == Section::kCommands) return number(entry.m_iPointNo) ? 1 : 0;
  number(entry.m_iSamplingRate);
  if (section.columns == Section::kMeasured) number(entry.m_fDeadband);
  int count = 0;
  if (!number(count)) return 0;
  if (count < 2 || entry.m_szItemName.empty()) return 1;
  for (std::size_t k = 1; k < static_cast<std::size_t>(count) && index + k < table.size(); ++k) {
    table[index + k] = entry;
    table[index + k].m_szItemName = bridges::NumberedName(entry.m_szItemName, k);
  }
  return count;
}

}  // namespace

void OpcXmlDaClientGetDevParamFromTemplateFile(int commid, Device& device,
                                               const std::string& ptrTemplate) {
  const DSFILE_PTR file{DSOpenFile(ptrTemplate.c_str())};
  ConsolePrint("port%d(OPCXMLDACLIENT) open<%s> is %s.\n", commid + 1, ptrTemplate.c_str(),
               file ? "succeed" : "failed");
  if (!file) VLOG("commid=%d, %s: this template can't be read\n", commid + 1, ptrTemplate.c_str());
  if (!file) return;
  const double start = TimeEx2();
  bridges::ReadSections(file.get(), kSections, device, ReadEntry);
  ConsolePrint("port%d(opcxmldaclient) read <%s> time %lf(s).\n", commid + 1, ptrTemplate.c_str(),
               TimeEx2() - start);
}

}  // namespace xmlda::client

void OpcXmlDaClientReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = kit::NewBlock<xmlda::client::OPCXMLDACLIENTPORTDEF>(commid, OpcXmlDaClientExit);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  for (int left = bridges::ReadPortHead(items, *port); left > 0; --left)
    xmlda::client::ReadDevice(items, port->m_psDevices.emplace_back());
}
