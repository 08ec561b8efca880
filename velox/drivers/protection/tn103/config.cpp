// The port's line of config.ini, and the way from a relay's entries to the port's points.
#include <algorithm>
#include <new>

#include "base/log.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/protection/tn103/tn103.h"
#include "drivers/protection/tn103/tn103port.h"
#include "records/state.h"

// The periods are given in seconds here, and ReadLine turns them into ticks.
const char* const gpStrTn103ConfigInfo[14] = {
    " ; ***** 钛能103规约参数定义 *****",
    " ",
    " ; 所有命令召唤周期均以秒为单位。",
    "召唤保护遥测数据",
    "召唤遥测数据",
    "召唤保护遥信组14数据",
    "召唤遥信组8数据",
    "召唤遥信组9数据",
    "召唤带时标遥信组24数据",
    "召唤电度数据",
    "总召唤数据",
    "链路测试",
    "*******钛能103规约结束*******",
    "",
};

namespace tn103 {
namespace {

constexpr int kMostDevices = 128;
constexpr long kTickMilliseconds = 30;

// The groups whose first points a device's first eleven items give; -1: the item isn't used.
constexpr int kItemGroups[] = {kProtectionAnalogs,
                               kMeasurands,
                               kProtectionBinaries,
                               kStates,
                               kFaults,
                               kAlarms,
                               kCounters,
                               -1,
                               -1,
                               kControls,
                               kTaps};

// Groups whose points are of one kind.
constexpr std::initializer_list<int> kDigitals = {
    kStates, kStates2, kFaults, kAlarms, kProtectionBinaries, kTimedStates};
// A group ends only where one of its own kind begins, because analogs, digitals, counters and
// controls are each numbered for themselves.
constexpr std::initializer_list<int> kKinds[] = {
    {kProtectionAnalogs, kMeasurands},
    kDigitals,
    {kCounters},
    {kControls},
};

// Takes thirteen items: eleven first points, one that is skipped, and the template's name. The
// next relay's items follow at once, so a change in this number shifts all the relays behind.
void TN103DEVICEDEFParseDevParam(kit::Items& items, std::string_view devicetype, Device& device) {
  for (const int group : kItemGroups) {
    // Taken even for an unused item, or those behind it would slip into the wrong groups.
    const kit::Item first = items.next();
    if (group >= 0) device.points[group] = kit::Share::From(first.number());
  }
  // These two have no items of their own, so they can be set only after the loop has filled the
  // groups they copy.
  device.points[kStates2] = device.points[kStates];  // their maps keep them apart
  device.points[kTimedStates] = device.points[kFaults];
  items.skip(1);
  const kit::Item name = items.next();
  // A relay that names no template gets the one of the port's line.
  device.szTemplateName = name.empty() ? devicetype : name.cut(254);
}

// A template's map says how many points there are. Without one, the next relay's points end them,
// or those that show who is online.
void EndShares(Port& port) {
  for (Device& device : port.sDeviceCfg) {
    // Needs the models from the templates, as the maps decide which groups are cut at all.
    for (const int group : kDigitals)
      if (kit::Share& run = device.points[group]; !device.model->m_bPointMap[group])
        run.endBefore(kit::Share::Of(kit::StatusPoints::NextOn(port.commid, run.at(0)), 1));
    // A relay's own groups don't cut each other here, which matters for those that start at the
    // same point. Controls are cut at the next relay's even where there is a map.
    for (const Device& other : port.sDeviceCfg)
      for (const auto& kind : kKinds)
        for (const int group : kind)
          for (const int next : kind)
            if (&other != &device && (group == kControls || !device.model->m_bPointMap[group]))
              device.points[group].endBefore(other.points[next]);
  }
}

// Digital points may stand relay by relay or kind by kind: each run reaches to the next one.
void SetShares(const Port& port) {
  constexpr int kRuns[] = {kProtectionBinaries, kStates, kFaults, kAlarms};
  std::vector<kit::StateShare> shares;
  for (const Device& device : port.sDeviceCfg)
    for (const int group : kRuns) {
      // A copy, because here the relay's own groups end a run too, and the device's shares must
      // not be cut like that. With states from 0, faults from 20 and the next relay's states from
      // 40, the states keep 0 to 19.
      kit::Share run = device.points[group];
      for (const Device& other : port.sDeviceCfg)
        for (const int next : kRuns) run.endBefore(other.points[next]);
      // The share is filed under the protection address, which is the relay's address plus the
      // port's offset. A first point below zero is raised to 0.
      shares.push_back({port.iProAddrOffset + device.address, std::max(run.at(0), 0), run.count(),
                        group != kRuns[0]});
    }
  kit::SetStateShares(port.commid, std::move(shares));
}

// The items have no names, so the order of the calls is the format of the line. A new item in
// between would move everything behind it.
void ReadLine(Port& port, kit::Items items) {
  port.status = kit::StatusPoints::Read(items);
  port.bStartProtectAddr = static_cast<BYTE>(items.next().number());
  port.iProAddrOffset = items.next().number() & 0xFF;
  port.SoeFaultflag = items.next().number();
  const std::string_view devicetype = items.next().cut(28);
  // A start address given here replaces the one read above; if it is left empty, the earlier one
  // holds.
  if (const kit::Item address = items.next(); !address.empty())
    port.bStartProtectAddr = static_cast<BYTE>(address.number());
  port.ProtocolVersion = items.next().number();
  port.iYkYtPointType = items.next().number();
  for (bool* flag :
       {&port.bDirectControlAsSelectAndExecProcess, &port.iMaskNoMatchString, &port.CpuSingleDisp,
        &port.bSoeStatusEqualChangeDi, &port.bFaultStatusEqualChangeDi,
        &port.bAlarmStatusEqualChangeDi, &port.bGetOnceDescribeInfoWenStart})
    *flag = items.next().number() != 0;
  // Whole ticks, rounded down: 10 seconds are 10000 / 30 = 333 ticks.
  for (TN103CMDDEF& command : port.CmdTime)
    command.CmdTimerConst = items.next().number() * 1000L / kTickMilliseconds;

  // Addresses have to fit into a byte. From 200 on there is room for 56 relays, from 10 on the
  // limit of 128 holds.
  const int room = std::min(kMostDevices, 256 - port.bStartProtectAddr);
  // A negative count gives no relays. The vector gets its full size before the indexes and
  // addresses are dealt out.
  port.sDeviceCfg.resize(std::clamp(items.next().number(), 0, room));
  for (int index = 0; Device & device : port.sDeviceCfg) {
    device.address = static_cast<BYTE>(port.bStartProtectAddr + index);
    device.index = index++;
    device.write = {port.commid, device.index};
    // An empty model stands in until the templates are read, so the pointer can be followed from
    // the start.
    device.model = std::make_shared<const Model>();
    TN103DEVICEDEFParseDevParam(items, devicetype, device);
  }
  // Works on first points alone, so it needs no template, but it must wait until all relays are
  // read.
  SetShares(port);
}

}  // namespace

// The subtraction is unsigned: with a start of 10, address 9 becomes a huge index and fails the
// same test as one past the end.
Device* Port::device(DWORD address) {
  const DWORD index = address - bStartProtectAddr;
  return index < sDeviceCfg.size() ? &sDeviceCfg[index] : nullptr;
}

bool Port::tcp() const {
  const BYTE type = SioParam[commid].NetType;
  return type == NET_TCP_SERVER || type == NET_TCP_CLIENT || type == NET_TCP_SERVER_SHARED;
}

bool Port::udp() const {
  return SioParam[commid].NetType == NET_UDP || SioParam[commid].NetType == NET_UDP_PEER_NEXT;
}

// Null if the port has no block, and callers have to test for that.
Port* BlockOf(int commid) {
  return IsExtInfoPtr(commid) ? static_cast<Port*>(SioParam[commid].ExtInfo) : nullptr;
}

// Without a map of the template, a group may have as many entries as the port has points.
int MapSize(const Port& port, const Device& device, int group) {
  // With a map its length counts. Without one, the two analog groups are bounded by the port's
  // analog points and all others, controls included, by its digital ones.
  if (const auto& map = device.model->m_bPointMap[group]) return static_cast<int>(map->size());
  const SIO_PARAM_VELOX_DEF& velox = *SioParam[port.commid].m_psVelox;
  return group == kProtectionAnalogs || group == kMeasurands ? +velox.AiNum : +velox.DiNum;
}

// Turns a number from the relay into an offset within the group's points. With a map that lists 5,
// 7 and 9, number 7 gives offset 1 and that entry's name.
MappedPoint GetPointFromMap(const Port& port, const Device& device, int group, int mappoint) {
  if (group < 0 || group >= kGroups || mappoint < 0) return {};
  // Counters go through unchanged, with no map and no upper limit.
  if (group == kCounters) return {mappoint};
  const bool within = mappoint < MapSize(port, device, group);
  const auto& map = device.model->m_bPointMap[group];
  if (!map) return {within ? mappoint : -1};
  // Looks first at the place with the same index, which saves the search where the map runs in
  // order. If a number is listed twice, that place wins; otherwise the first one does.
  const auto entry = within && (*map)[mappoint].PointMap == mappoint
                         ? map->begin() + mappoint
                         : std::ranges::find(*map, mappoint, &TN103POINTMAPDEF::PointMap);
  if (entry == map->end()) return {};
  return {static_cast<int>(entry - map->begin()), entry->pPointName};
}

}  // namespace tn103

void Tn103ReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = kit::NewBlock<tn103::Port>(commid, Tn103Exit);
  if (port == nullptr) return;
  // Set before the line is read, because the devices and their shares are given this number.
  port->commid = commid;
  port->roll.offline = 120;
  port->roll.rest = 0;  // the dead ones are tried in turn
  tn103::ReadLine(*port, kit::Items::Protocol(configbuf, len));
}

void Tn103ReadConfig(int commid) {
  tn103::Port* port = tn103::BlockOf(commid);
  if (port == nullptr) return;
  for (tn103::Device& device : port->sDeviceCfg) {
    device.model = tn103::Tn103GetDevParamFromTemplateFile(commid, device.szTemplateName);
    // Emptied first, so that reading the configuration again doesn't append the boards a second
    // time.
    device.boards.clear();
    // Each board gets room for as many settings as its template counts.
    for (const tn103::Model::Board& board : device.model->boards)
      device.boards.push_back({std::vector<tn103::TN103FIXCONFIG>(board.iFixNum)});
  }
  // Comes after the last model is in place, and before the controls are checked, since that check
  // relies on shares that have their ends.
  tn103::EndShares(*port);
  // The function given here names the first relay whose controls include the point, or -1 if none
  // does.
  kit::LogStrayControls(commid, kit::StateSharesOf(commid), [port](int control) {
    for (const tn103::Device& device : port->sDeviceCfg)
      if (device.points[tn103::kControls].has(control)) return device.index;
    return -1;
  });
  tn103::InitTn103CommandBuffer(*port);
}

void Tn103Exit(int commid) {
  if (!IsVeloxPtr(commid)) return;
  kit::DeleteBlock<tn103::Port>(commid);
  // The shares are kept outside the block, so they have to be emptied separately.
  kit::SetStateShares(commid, {});
}
