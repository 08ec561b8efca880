// The port's line, and the templates that say which node a control or a set point is.
//
// A template's line is: count, section, namespace, kind of identifier, identifier, number. The
// count is taken where the second item names a section. In "YK" and "YS" the number is the
// control's or the set point's; elsewhere it says how many nodes in a row the line stands for.
#include "drivers/bridges/config.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>

#include "base/log.h"
#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "device/archive.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/items.h"
#include "drivers/bridges/numbered.h"
#include "drivers/bridges/uaopcclient/port.h"
#include "drivers/bridges/uaopcclient/uaopcclient.h"
#include "records/state.h"

// Turns the port's setup text and the template files into the records that the rest of the driver
// searches. UAOpcClientReadProtocolConfig makes the port's block and a device for each one the
// head announces; UAOpcClientGetDevParamFromTemplateFile later fills that device's tables. Each
// template line goes through ReadEntry, which may spread it over a row of entries. The two lookup
// functions share Find, which turns a control or set point number into a device index and a node.
// Nothing here takes the lock.
const char* const gpStrUAOpcClientConfigInfo[] = {
    "*******UAOPCCLIENT规约开始*******",
    " 装置数量 = 1",
    " 装置地址 = 1",
    " 装置型号 = QM7310C",
    " # 注意：该字符串长度不能大于32字节",
    " ",
    "*******UAOPCCLIENT规约结束*******",
    "",
};

namespace uaopcclient {
namespace {

using Table = std::vector<UAOPCCLIENTNODEID>;

// A pointer to a member picks the table, so one reader serves all six sections. `commands` marks
// the two whose last item is a point number and not a row length.
constexpr struct Section {
  std::string_view name;
  Table UAOPCCLIENTDEVDEF::*table;
  bool commands = false;
} kSections[] = {
    {"YC", &UAOPCCLIENTDEVDEF::m_pAiNodeId},       {"YX", &UAOPCCLIENTDEVDEF::m_pDiNodeId},
    {"YM", &UAOPCCLIENTDEVDEF::m_pPiNodeId},       {"EVENT", &UAOPCCLIENTDEVDEF::m_pEventNodeId},
    {"YK", &UAOPCCLIENTDEVDEF::m_pYkNodeId, true}, {"YS", &UAOPCCLIENTDEVDEF::m_pYsNodeId, true},
};

// Nothing behind the last comma is no item.
kit::Item Next(kit::Items& items) {
  const kit::Item item = items.next();
  return item.last && item.empty() ? kit::Item{} : item;
}

// The items have no names, only an order, and each next() uses one up. A new field has to be read
// at the place where the text holds it, or everything behind it shifts.
void ReadDevice(kit::Items& items, UAOPCCLIENTDEVDEF& device) {
  device.devicemodel = items.next().cut(31);
  device.uaopcclient_remoteaddress = items.next().cut(32);
  device.uaopcclient_remoteport = items.next().number();
  device.securityMode = items.next().number();
  device.securityPolicyUriMode = items.next().number();
  // OPC UA strings are UTF-8, so the texts that go to the server are converted; file names are
  // kept as they were read.
  device.uriconfig = ToUtf8(items.next().cut(126));
  device.client_cert = items.next().cut(64);
  device.client_private_key = items.next().cut(64);
  for (std::string& name : device.trust_server_cert) name = items.next().cut(64);
  device.username = ToUtf8(items.next().cut(30));
  device.password = ToUtf8(items.next().cut(30));
  device.isautogetsoeflag = items.next().number();
  device.alldatatimedurration = items.next().decimal();
  // An empty item takes the model's name only if another item follows it. Behind the last comma it
  // counts as missing, and the name stays empty.
  if (const kit::Item name = Next(items))
    device.m_szTemplateName = name.empty() ? device.devicemodel : name.cut(30);
}

// Fills the entries behind `first` from its node. `model` refers into the same table, so k starts
// at 1 and the table must not grow here. With first = 4, count = 3 and six entries, only entry 5
// is written.
void Continue(Table& table, std::size_t first, std::size_t count) {
  const UAOPCCLIENTNODEID& model = table[first];
  for (std::size_t k = 1; k < count && first + k < table.size(); ++k)
    table[first + k] = {model.m_iNameSpaceIdx, model.m_szIdentifierType,
                        bridges::NumberedName(model.m_szIdentifier, k)};
}

// By how many entries the line moves on.
std::size_t ReadEntry(kit::Items& items, const Section& section, Table& table, std::size_t index) {
  const bool commands = section.commands;
  UAOPCCLIENTNODEID& entry = table[index];
  if (const kit::Item space = Next(items)) entry.m_iNameSpaceIdx = space.number();
  // An empty text leaves what the entry already holds.
  for (std::string* text : {&entry.m_szIdentifierType, &entry.m_szIdentifier})
    if (const kit::Item item = Next(items); !item.empty()) *text = item.text;
  const kit::Item last = Next(items);
  if (!last) return 0;
  if (commands) entry.m_iPointNo = last.number();
  // A last item of 3 in "YC" fills this entry and the two behind it and returns 3; in "YK" it
  // makes this entry control 3 and returns 1.
  if (commands || last.number() < 2 || entry.m_szIdentifier.empty()) return 1;
  Continue(table, index, last.number());
  return last.number();
}

// Nothing for an entry that names no node, or whose numbers would wrap around to another one.
std::optional<ua::NodeId> NodeOf(const UAOPCCLIENTNODEID& entry) {
  // The cast keeps 16 bits: 65537 becomes 1 and -1 becomes 65535. Neither equals the number it
  // came from, so both are refused below.
  const auto space = static_cast<std::uint16_t>(entry.m_iNameSpaceIdx);
  if (entry.m_szIdentifierType.empty() || entry.m_szIdentifier.empty() ||
      space != entry.m_iNameSpaceIdx)
    return std::nullopt;
  if (entry.m_szIdentifierType == "String")
    return UA_NODEID_STRING(space, ToUtf8(entry.m_szIdentifier));
  // Every type but "String" is taken as numeric. A long long holds more than 32 bits, so
  // 4294967296 is seen as too large and doesn't become node 0.
  const long long number = std::strtoll(entry.m_szIdentifier.c_str(), nullptr, 10);
  if (number < 0 || number > UINT32_MAX) return std::nullopt;
  return UA_NODEID_NUMERIC(space, static_cast<std::uint32_t>(number));
}

int Find(const UAOPCCLIENTPORTDEF& port, Table UAOPCCLIENTDEVDEF::*which, int number,
         ua::NodeId& node) {
  // Runs from the last device down, so a later device wins over an earlier one. Within one table
  // the first entry with the number counts.
  for (int device = static_cast<int>(port.m_psDevices.size()) - 1; device >= 0; --device) {
    const Table& table = port.m_psDevices[device].*which;
    const auto entry = std::ranges::find(table, number, &UAOPCCLIENTNODEID::m_iPointNo);
    if (entry == table.end()) continue;
    const std::optional<ua::NodeId> found = NodeOf(*entry);
    // The search ends here even if an earlier device lists the number too; `node` is then left
    // untouched.
    if (!found || bridges::SharesTemplate(port.m_psDevices, port.m_psDevices[device])) return -1;
    node = *found;
    return device;
  }
  return -1;
}

}  // namespace

void UAOpcClientGetDevParamFromTemplateFile(int commid, int iDevIdx,
                                            const std::string& ptrTemplate) {
  const DSFILE_PTR file{DSOpenFile(ptrTemplate.c_str())};
  ConsolePrint("port%d(UAOPCCLIENT) open<%s> is %s.\n", commid + 1, ptrTemplate.c_str(),
               file ? "succeed" : "failed");
  if (!file) VLOG("commid=%d, %s: this template can't be read\n", commid + 1, ptrTemplate.c_str());
  if (!file) return;
  const double start = TimeEx2();
  // The block and the device must exist already: neither the port nor the index is checked.
  UAOPCCLIENTDEVDEF& device = PortOf(commid)->m_psDevices[iDevIdx];
  bridges::ReadSections(file.get(), kSections, device, ReadEntry);
  ConsolePrint("port%d(A101) read <%s> time %lf(s).\n", commid + 1, ptrTemplate.c_str(),
               TimeEx2() - start);
}

int FindUAOpcClientDevFromYkYtPnt(const UAOPCCLIENTPORTDEF& port, int iYkYtPnt,
                                  ua::NodeId& bNodeId) {
  return Find(port, &UAOPCCLIENTDEVDEF::m_pYkNodeId, iYkYtPnt, bNodeId);
}

int FindUAOpcClientDevFromYsPnt(const UAOPCCLIENTPORTDEF& port, int iYsPnt, ua::NodeId& bNodeId) {
  return Find(port, &UAOPCCLIENTDEVDEF::m_pYsNodeId, iYsPnt, bNodeId);
}

}  // namespace uaopcclient

void UAOpcClientReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = kit::NewBlock<UAOPCCLIENTPORTDEF>(commid, UAOpcClientExit);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  // The block is a deque, so devices made earlier keep their addresses while more are added.
  for (int left = bridges::ReadPortHead(items, *port); left > 0; --left)
    uaopcclient::ReadDevice(items, port->m_psDevices.emplace_back());
}
