// The port's line of the configuration, its help, and the life of the driver's block.
#include "base/log.h"
#include "base/text/format.h"
#include "base/text/text.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/protection/buban103/buban103.h"
#include "drivers/protection/buban103/port.h"
#include "records/state.h"

// The parameters stand in the order in which Buban103ReadProtocolConfig, ReadLinks and ReadDevice
// take the items. Items go by place and not by name, so a parameter added to one side but not to
// the other shifts the meaning of all that follow.
const char* const gpStrBuban103ConfigInfo[] = {
    "******************** BUBAN103 参数定义 ********************",
    "转发变化遥信(0否 1是) = 0",
    "离线重试时间/转发写定值超时(秒) = 30",
    "通讯状态端口号(0无) = 0",
    "通讯状态起始遥信点号 = 0",
    "总召唤周期(秒 0仅启动时) = 900",
    "带时标报文抄送端口号(0无) = 0",
    "通用分类遥测遥信电度组周期(秒) = 10",
    "定值组周期(秒) = 600",
    "链路数量 = 1",
    "链路1地址(255各装置用自己的地址) = 255",
    "链路1超时(秒 装置离线及首次总召唤) = 30",
    "链路1装置数量 = 1",
    "装置1公共地址 = 1",
    "装置1对保护主站地址(空同公共地址) = 1",
    "装置1类型(模板 inf/类型.inf) = relay",
    "装置1起始遥测点号 = 1",
    "装置1起始遥信点号 = 1",
    "装置1起始电度点号 = 1",
    "装置1起始遥控号 = 1",
    "装置1起始定值点号 = 1",
    "... ... 其余装置 其余链路",
    "***** 模板: 首行为 行数,段名,内容 后续行为 ,,内容 每行一点 *****",
    "* YX 遥信 YM 电度: ASDU,FUN,INF,组号,条目号,数据类型,数据宽度,参加总召唤",
    "* YC 遥测: ASDU,FUN,INF,报文中序号(从1起),组号,条目号,数据类型,数据宽度,参加总召唤",
    "* YK 遥控: ASDU(20 64 65 10),FUN,INF,先选择(0否 1是),组号,条目号,数据类型,数据宽度",
    "* GROUP 组: 组号,类型(126遥控 127电度 128遥测 129遥信 130定值),逐个写定值,标题",
    "* FIX 定值: 组号,条目号,数据类型,数据宽度,类别(0随点 1数值 2开关),",
    "*   名称,单位,精度,下限,上限,步长",
    "* FIXASDU 定值方式: ASDU(10 21 61),CPU数量",
    "* CLOCK 对时: FUN,INF",
    "* RECORD 录波: FUN,厂站名",
    "***********************************************************",
    ""};

namespace buban103 {
namespace {

// An index of 254 or more is refused, so a port holds the indexes 0 to 253, counted over all of
// its links.
constexpr int kMostDevices = 254;
constexpr double kUsualWait = 30;  // seconds
constexpr double kLongestWait = 86400;

// Zero and negative numbers fall back to 30 seconds, and a longer wait than a day is cut to one: 0
// gives 30, 45 stays 45, 100000 gives 86400. The result is thus above zero, which the callers rely
// on for timeouts.
double Wait(kit::Items& items) {
  const double seconds = items.next().decimal();
  return seconds > 0 ? std::min(seconds, kLongestWait) : kUsualWait;
}

// The name may stand anywhere in the type, so "station2_7sj686" counts as "7sj686". Just the two
// spellings given are looked for: a mixed one such as "Malata103" isn't found.
bool Names(const Device& device, std::string_view lower, std::string_view upper) {
  return device.m_szType.find(lower) != std::string::npos ||
         device.m_szType.find(upper) != std::string::npos;
}

// The first match wins, so a type that holds two of these names belongs to the family that is
// tested first.
Family FamilyOf(const Device& device) {
  if (Names(device, "malata103", "MALATA103")) return Family::kMalata;
  if (Names(device, "7sj686", "7SJ686")) return Family::k7SJ686;
  return Names(device, "7sj58", "7SJ58") ? Family::k7SJ58 : Family::kOther;
}

// A kind without a first point lies beyond every port's points, not on those of another device.
int FirstPoint(kit::Items& items) {
  constexpr int kNowhere = 0x10000;
  const int point = items.next().number();
  // The configuration counts points from 1 and the driver from 0: 1 becomes 0 and 65536 becomes
  // 65535, while 0, negative numbers and those above 65536 become kNowhere.
  return point >= 1 && point <= kNowhere ? point - 1 : kNowhere;
}

// Needs its link at the back of m_psLink already. When it returns false the device's remaining
// items haven't been taken, so the caller can't go on to the next device.
bool ReadDevice(Port& port, kit::Items& items) {
  // With no number here the address is -1, which the check below refuses. That also ends the
  // reading when the line promises more devices than it holds.
  const int address = items.next().number(-1);
  // Taken on a forwarding port too, though it isn't kept there: the type is the item after it.
  const int hostAddress = items.next().number(address);
  // The index runs on over all links and isn't reset for each. One of the two lists is empty on
  // any port, so their sum is the number of devices so far.
  Device device{.index = static_cast<int>(port.m_psDev.size() + port.m_psProvDev.size()),
                .m_iLinkIdx = static_cast<int>(port.m_psLink.size()) - 1,
                .m_u8DevAddr = static_cast<BYTE>(address),
                .m_szType = std::string(items.next().cut(63))};
  if (address < 0 || address >= kEveryone || device.m_szType.empty() ||
      device.index >= kMostDevices) {
    VLOG("port %d: device %d has no usable address or type\n", port.commid + 1, device.index + 1);
    return false;
  }
  // The order of these five is that of the items: analogs, states, counters, controls, settings.
  for (int* first :
       {&device.firstAi, &device.firstDi, &device.firstPi, &device.firstControl, &device.firstFix})
    *first = FirstPoint(items);
  const BYTE link = port.m_psLink.back().m_uchLinkAddr;
  // On a link with the address for everyone each device is reached at its own: device 7 gets link
  // address 7 there, but 3 on a link with address 3. Buban103ReadConfig gathers devices into
  // stations by this value.
  device.m_uchLinkAddr = link == kEveryone ? device.m_u8DevAddr : link;
  device.wideAddress = Names(device, "shanghaixuji103", "SHANGHAIXUJI103");
  if (port.forwarding)
    port.m_psProvDev.push_back({device});
  else
    port.m_psDev.push_back({device, static_cast<BYTE>(hostAddress), FamilyOf(device)});
  return true;
}

void ReadLinks(Port& port, kit::Items& items) {
  for (int links = items.next().number(); links > 0 && items.more(); --links) {
    // The link goes in before its devices, because ReadDevice takes the last link as theirs. The
    // timeout is counted in ticks: the cast cuts off a fraction, and the added tick keeps the wait
    // from being shorter than what was configured.
    port.m_psLink.push_back({.m_uchLinkAddr = static_cast<BYTE>(items.next().number(kEveryone)),
                             .m_u32TimeOutConst = static_cast<int>(Wait(items) / kTick) + 1});
    // A refused device ends the reading of all links, as the items after it are no longer at their
    // places. The devices read before it stay.
    for (int devices = items.next().number(); devices > 0; --devices)
      if (!ReadDevice(port, items)) return;
  }
}

}  // namespace

void Buban103DispConfig(const Port& port) {
  ConsolePrint(">>>Disp Commid_%02d Config(PortType=%d):\n", port.commid, port.forwarding);
  ConsolePrint(">>>LinkNum=%zu\n", port.m_psLink.size());
  const auto groups = [](const Device& device) {
    // Before Buban103ReadConfig, or when its template failed to load, a device has no model and
    // shows 0 groups.
    return device.model ? device.model->groups.size() : 0;
  };
  for (int link = 0; link < std::ssize(port.m_psLink); ++link) {
    ConsolePrint(">>>LinkIdx=%d DevNum=%td\n", link,
                 std::ranges::count(port.m_psDev, link, &Device::m_iLinkIdx) +
                     std::ranges::count(port.m_psProvDev, link, &Device::m_iLinkIdx));
    for (const PROVDEVDEF& device : port.m_psProvDev)
      if (device.m_iLinkIdx == link)
        ConsolePrint(">>>ProvAddr=%d Asdu10Num=%zu, RealCommid=%d\n\n", device.m_u8DevAddr,
                     groups(device), port.commid);
    // The number starts at 0 on each link and goes up just for devices that are printed, so it
    // isn't the device's index.
    for (int number = 0; const DEVDEF& device : port.m_psDev)
      if (device.m_iLinkIdx == link)
        ConsolePrint("###DevNo %d\n>>>ProvAddr=%d CfgGroupNum=%zu, DevAddr=%d\n\n", number++,
                     device.m_iProvAddr, groups(device), device.m_u8DevAddr);
  }
}

}  // namespace buban103

using namespace buban103;

// Makes a new block from the line, without templates: Buban103ReadConfig loads those afterwards.
// The block reaches ExtInfo when it is complete.
void Buban103ReadProtocolConfig(int commid, char* configbuf, int len) {
  if (!IsVeloxPtr(commid)) return;
  // A port may be configured again, so its earlier block is deleted before ExtInfo gets another.
  Buban103Exit(commid);
  kit::ForgetPair(commid);
  auto port = std::make_unique<Port>();
  port->commid = commid;
  port->forwarding = SioParam[commid].m_psVelox->PortType == PORT_FORWARDING;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->m_bSendChangeDi = items.next().number() != 0;
  port->m_iRetryConstTimeOffline2 = Wait(items);
  port->status = kit::StatusPoints::Read(items);
  port->interrogationPeriod = items.next().decimal(900);
  // From 1 in the configuration to 0 in the driver: 5 becomes 4, and 0 becomes -1, which
  // CopyToProvPort takes as no port.
  port->provport = std::clamp(items.next().number(), 0, kMaxPorts) - 1;
  port->groupPeriod = items.next().decimal(10);
  port->settingsPeriod = items.next().decimal(600);
  ReadLinks(*port, items);
  // The text is what tells relays apart: address 7 on links 3 and 4 gives two different texts, so
  // they don't count as the same.
  kit::LogSameAddresses(commid, port->m_psDev, [](const Device& device) {
    const std::string address = std::to_string(device.m_u8DevAddr);
    return device.m_uchLinkAddr == device.m_u8DevAddr
               ? address
               : Format("%s on link %d", address.c_str(), device.m_uchLinkAddr);
  });
  // From here ExtInfo owns the block, and Buban103Exit deletes it.
  SioParam[commid].ExtInfo = port.release();
}

void Buban103ReadConfig(int commid) {
  Port* port = GetPortParamPtr(commid);
  // Once there are stations a second call does nothing, for it would enter each relay and its
  // groups twice.
  if (port == nullptr || !port->stations.empty()) return;
  kit::TemplateCache<Model> models;
  const auto load = [&](Device& device) {
    device.model = models.get("inf/" + device.m_szType + ".inf",
                              [&](const std::string& name) { return LoadModel(commid, name); });
    return device.model != nullptr;
  };
  // Stations keep pointers into the device lists, so neither list may grow or move from here on. A
  // device without a model joins no station.
  for (PROVDEVDEF& device : port->m_psProvDev)
    if (load(device)) port->stations[device.m_uchLinkAddr].served.push_back(&device);

  std::vector<kit::StateShare> shares;
  for (DEVDEF& device : port->m_psDev) {
    if (!load(device)) continue;
    port->stations[device.m_uchLinkAddr].relays.push_back(&device);
    // Each group gets one empty slot per setting of its template. It points into the model, which
    // must therefore live as long as the device.
    for (const GROUPINFO& group : device.model->groups)
      device.m_saGroupDef.push_back({&group, std::vector<DBINFO>(group.settings.size())});
    shares.push_back(
        {device.m_iProvAddr, device.firstDi, static_cast<int>(device.model->digitals.size())});
  }
  kit::SetStateShares(commid, std::move(shares));
  kit::LogStrayControls(commid, kit::StateSharesOf(commid), [port](int control) {
    // The shares leave out devices without a model, so a place is counted the same way: if the
    // first device has none, the second is at place 0.
    int place = -1;  // among those with a share
    for (const DEVDEF& device : port->m_psDev) {
      if (!device.model) continue;
      ++place;
      const int item = control - device.firstControl;
      if (item >= 0 && item < std::ssize(device.model->controls)) return place;
    }
    return -1;
  });
}

void Buban103Exit(int commid) {
  if (!IsPort(commid)) return;
  // The shares were built from this block's devices, so they go before it does.
  kit::SetStateShares(commid, {});
  delete static_cast<Port*>(SioParam[commid].ExtInfo);
  // Makes a second call harmless: deleting a null pointer does nothing.
  SioParam[commid].ExtInfo = nullptr;
}
