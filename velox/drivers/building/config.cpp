// The port's protocol text, its device lines, and where the devices' points stand.
#include <algorithm>

#include "base/log.h"
#include "base/text/text.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/inventory.h"
#include "drivers/building/members.h"
#include "drivers/building/port.h"
#include "port/netport.h"
#include "records/state.h"

namespace building {
namespace {

// Builds a port from its protocol text and later gives its devices their templates and points.
// ReadProtocolConfig parses the port's items and the device lines and installs the result as the
// port's ExtInfo; BuildingReadConfig needs that block and returns without it. It then finds
// models, loads or shares templates, lays the devices' points out one behind another, drops
// devices that have no known place, and adds the controls. Each of these steps reads what the ones
// before it left in the devices, so their order matters.
constexpr std::size_t kName = 64;
constexpr std::size_t kLongestReply = 298;
constexpr int kUnusedDeviceItems = 9;
constexpr int kMostBits = 256;  // of a register

// The default is for an item that is there but empty, not for one that is missing.
std::string Text(const kit::Item& item, std::string_view whenEmpty) {
  return std::string(item && item.empty() ? whenEmpty : item.cut(kName));
}

// False ends the list.
bool ParseDevParam(kit::Items& items, Device& device) {
  device.m_u8DevAddr = static_cast<WORD>(items.next().number());
  if (device.m_u8DevAddr == 0) return false;
  device.m_iProvAddr = items.next().number();
  device.m_szDeviceType = Text(items.next(), "standard");
  device.m_iHILOProcess = OrderOf(items.next());
  device.m_szDeviceName = items.next().cut(kName);
  device.m_iRegBitNum = std::clamp(items.next().number(16), 0, kMostBits);
  items.skip(1);  // events as states: these devices have no events
  // Falls back on the device type, which must have been read by now.
  device.m_szTemplateName = Text(items.next(), device.m_szDeviceType);
  items.skip(kUnusedDeviceItems);
  return true;
}

// Hands out the next count points and moves total behind them. With 10 points left below
// kMostPoints, a wish for 25 gets 10 and the next device none; total thus never passes the limit,
// which clamp needs for its bounds to stay in order.
Share Next(int& total, int count) {
  const Share share = Share::Of(total, std::clamp(count, 0, kMostPoints - total));
  total += share.count();
  return share;
}

// A reply of the common frames brings a byte of states, however few were asked for.
int ReachOfBytes(const kit::RequestList& list) {
  // The last request decides: if its first point is 16, the states reach to 24. An empty list
  // still reaches 8.
  int reach = 8;
  for (int i = 0; const kit::Request* request = list.at(i); ++i) reach = request->firstPoint + 8;
  return reach;
}

}  // namespace

kit::ByteOrder OrderOf(const kit::Item& item) {
  const int order = item.number();
  return static_cast<kit::ByteOrder>(order >= 1 && order <= 3 ? order : 0);
}

void Install(int commid, std::unique_ptr<Port> port) {
  if (!IsVeloxPtr(commid)) return;
  // The old port must go before ExtInfo is overwritten, or nothing could free it any more. From
  // the release on, BuildingExit is what frees the new one.
  BuildingExit(commid);
  port->controls.reserve(SioParam[commid].m_psVelox->YkYtNum);
  SioParam[commid].ExtInfo = port.release();
}

void ReadPortItems(kit::Items& items, Port& port) {
  port.cycle.roll.status = kit::StatusPoints::Read(items);
  port.sequence.set(items.next().text);
  kit::RollCall& roll = port.cycle.roll;
  roll.rest = items.next().decimal(180);
  roll.offline = items.next().decimal(30);
  // Anything below 5 becomes 30, not 5.
  if (roll.offline < 5) roll.offline = 30;
  port.m_bSendBroadCast = items.next().number() > 0;
}

void ReadDeviceLines(kit::Items& items, Port& port) {
  items.freeText();
  for (int devices = items.next().number(); devices > 0; --devices) {
    Device device;
    if (!ParseDevParam(items, device)) return;
    port.devices.push_back(std::move(device));
  }
}

void ReadProtocolConfig(int commid, const char* text, int len, const Member& member) {
  auto port = NewPort<Port>(commid, member, kLongestReply);
  if (!port) return;
  kit::Items items = kit::Items::Protocol(text, len);
  ReadPortItems(items, *port);
  ReadDeviceLines(items, *port);
  kit::LogUncounted(commid, items, port->devices.size());
  for (Device& device : port->devices)
    if (device.m_iProvAddr <= 0) device.m_iProvAddr = device.m_u8DevAddr;
  Install(commid, std::move(port));
}

void FindModels(int commid, Port& port) {
  for (int i = 0; i < port.size(); ++i) {
    // The search is exact, so a lower-case copy is compared and the configured type keeps its
    // spelling.
    std::string name = port.devices[i].m_szDeviceType;
    StringToLower(name.data());
    const auto model = std::ranges::find(port.member.models, name, &Model::m_pDevType);
    if (model == port.member.models.end()) {
      VLOG(
          "port %d: device %d has the unknown model '%s', it and the devices behind it are left "
          "out\n",
          commid + 1, i + 1, name.c_str());
      port.devices.resize(i);
      return;
    }
    port.devices[i].model = &*model;
  }
}

// Gives an earlier device whose template can be shared, or -1. Only the first device of the same
// model is compared: with templates X, Y, Y the third device gets -1 and loads Y itself.
int SourceOfTemplate(const Port& port, int device) {
  const Device& own = port.devices[device];
  const auto first = std::ranges::find(port.devices, own.model, &Device::model);
  const bool same = &*first != &own && first->m_szTemplateName == own.m_szTemplateName;
  return same ? static_cast<int>(first - port.devices.begin()) : -1;
}

void AddControls(int commid, Port& port, int device, bool copied) {
  // A copy, because the map may be shared with other devices and PutSpareLast works on the list it
  // is given.
  std::vector<kit::ControlUnit> units = port.devices[device].map->controls;
  if (copied) kit::PutSpareLast(commid, device, "controls", units);
  port.controls.add(device, units);
}

void LogStrayControls(int commid, const Port& port) {
  std::vector<kit::StateShare> shares;
  for (const Device& device : port.devices)
    shares.push_back({device.m_iProvAddr, std::max(device.di.at(0), 0), device.di.count()});
  kit::LogStrayControls(commid, shares, [&](int control) {
    const kit::ControlUnit* unit = port.controls.at(control + 1);
    return unit != nullptr ? unit->device : -1;
  });
}

void CalcStartPnt(Port& port, int mostStates) {
  int analogs = 0, states = 0, counters = 0;
  for (Device& device : port.devices) {
    const Template& map = *device.map;
    device.ai = Next(analogs, map.groups[kAnalogs].points);
    const int asked = std::min(map.groups[kStates].points, mostStates);
    device.di = Next(states, map.namedStates > 0 ? map.namedStates : asked);
    // Without a layout the list counts registers, two for each counter.
    const int before = counters;
    device.pi = Next(counters, map.groups[kCounters].points);
    // The running total stays in registers while the share is in counters: 8 registers behind 10
    // others become 4 counters from counter 5 on.
    if (map.counters.empty()) device.pi = Share::Of(before / 2, device.pi.count() / 2);
  }
}

std::vector<kit::Inventory> InventoryOf(const Port& port) {
  std::vector<kit::Inventory> devices;
  for (const Device& device : port.devices)
    devices.push_back({.file = "inf/" + device.m_szTemplateName + ".inf",
                       .missing = device.map->missing,
                       .doubtful = device.map->doubtful,
                       .analogs = device.ai.count(),
                       .digitals = device.di.count(),
                       .counters = device.pi.count(),
                       .controls = static_cast<int>(device.map->controls.size())});
  return devices;
}

void ExtendLastStates(int commid, Port& port, int (*reach)(const kit::RequestList&)) {
  if (port.devices.empty()) return;
  Device* last = &port.devices.front();
  for (Device& device : port.devices)
    if (!device.di.empty()) last = &device;
  const int first = std::max(last->di.at(0), 0);
  // Stops before the next status point: from state 40 with a reach of 8 and a status point at 45,
  // five states fit. The share is never made smaller than it was.
  const int count = std::min({reach(last->map->groups[kStates]), kMostPoints,
                              kit::StatusPoints::NextOn(commid, first) - first});
  last->di = Share::Of(first, std::max(last->di.count(), count));
}

}  // namespace building

void BuildingReadConfig(int commid) {
  using namespace building;
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  FindModels(commid, *port);
  for (int i = 0; i < port->size(); ++i) {
    Device& device = port->devices[i];
    const int source = SourceOfTemplate(*port, i);
    // A source always stands before this device, so its map has already been set.
    device.map = source >= 0
                     ? port->devices[source].map
                     : GetDevParamFromTemplateFile(commid, device.m_szTemplateName, {},
                                                   {.bitsPerRegister = device.m_iRegBitNum});
  }
  CalcStartPnt(*port);
  const std::vector<kit::Inventory> inventory = InventoryOf(*port);
  const std::size_t sure = kit::SureControls(commid, inventory, kit::Templates::kDescribeSome);
  // Devices are cut off before controls are added and the last states extended; otherwise the last
  // device might be one that is about to go.
  port->devices.resize(kit::KnownPlaces(commid, inventory));
  for (int i = 0; i < port->size(); ++i)
    AddControls(commid, *port, i, SourceOfTemplate(*port, i) >= 0);
  port->controls.close(sure);
  ExtendLastStates(commid, *port, ReachOfBytes);
  if (port->member.placePoints != nullptr) port->member.placePoints(*port);
  LogStrayControls(commid, *port);
}

void BuildingExit(int commid) {
  JudgeCallersByFrames(commid, false);
  kit::DeleteBlock<building::Port>(commid);
}
