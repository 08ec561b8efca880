// The port's line of config.ini.
#include <algorithm>

#include "drivers/protection/a101/a101.h"
#include "drivers/protection/a101/port.h"

const char* const gpStrA101ConfigInfo[44] = {
    "*******A101规约开始*******",
    "装置数量=1",
    " # 以下各项每台装置一组",
    "装置地址=1",
    " # 范围：1-64",
    "装置型号=",
    " # 不超过32字节",
    "设备的协议版本=1",
    " # 0：1.01，1：1.03",
    "设备D版版本=01.00",
    " # 整数部分是版本点的个数",
    "设备保护版本=04.18",
    " # 不超过32字节",
    "测量单元地址1=1",
    " # 0：不使用",
    "测量单元地址2=2",
    " # 0：不使用",
    "测量单元地址3=0",
    " # 0：不使用",
    "测量单元地址4=0",
    " # 0：不使用",
    "遥测点名称=",
    " # 不再使用",
    "遥测点单位=",
    " # 不再使用",
    "巡检命令时间间隔(秒)=10",
    " # 0：不发送",
    "读故障录播时间间隔(分)=40",
    " # 0：不发送",
    "读接地信息时间间隔(分)=0",
    " # 0：不发送",
    "读接地故障统计次数时间间隔(分)=0",
    " # 0：不发送",
    "读操作记录时间间隔(分)=20",
    " # 0：不发送",
    "读异常记录时间间隔(分)=20",
    " # 0：不发送",
    "SOE状态即遥信状态=1",
    " # 1：是，0：否",
    "装置模板文件名称=",
    " # 为空时同装置型号",
    " ",
    "*******A101规约结束*******",
    "",
};

namespace a101 {
namespace {

constexpr std::string_view kAnalogNames =
    "Iap!Ibp!Icp!3I0!3U0!f!Ua!Ub!Uc!Uab!Ubc!Uca!Ia!Ux!Ic!P!Q!cos!Ibc";
constexpr std::string_view kAnalogUnits = "A!A!A!A!V!HZ!V!V!V!V!V!V!A!V!A!W!Var!!A!";
// Ticks after the start at which each periodic command is due first.
constexpr DWORD kFirstDue[] = {0, 333, 666, 666, 1000, 1333, 1333};

std::vector<std::string> Names(const kit::Item& item, std::string_view whenEmpty) {
  std::string_view rest = item.empty() ? whenEmpty : item.text;
  std::vector<std::string> names(kNamedAnalogs);
  for (std::string& name : names) {
    const std::size_t length = std::min(rest.find('!'), rest.size());
    name = rest.substr(0, std::min<std::size_t>(length, 15));
    rest.remove_prefix(std::min(length + 1, rest.size()));
  }
  return names;
}

void ReadDevice(kit::Items& items, Device& device) {
  device.bDevAddr = static_cast<BYTE>(items.next().number());
  device.m_szDeviceType = items.next().cut(31);
  device.newGeneration = items.next().number() != 0;
  device.m_iDeviceVersionNum = std::clamp(items.next().number(), 0, 0xFFFF);
  device.m_szDeviceProtectVersion = items.next().cut(31);
  for (int slot = 0; slot < 4; ++slot)
    if (const auto address = static_cast<BYTE>(items.next().number()))
      device.units.push_back({address});
  if (device.units.empty()) device.units.push_back({1});
  device.strAiName = Names(items.next(), kAnalogNames);
  device.strAiUnit = Names(items.next(), kAnalogUnits);
  for (std::size_t i = 0; i < device.CmdTime.size(); ++i) {
    const double seconds = items.next().decimal() * (i == 0 ? 1 : 60);
    const auto period = SaturatedTo<DWORD>(seconds * 1000 / 30);
    device.CmdTime[i] = {period >= kFirstDue[i] ? period - kFirstDue[i] : period, period};
  }
  device.m_bSoeEqualChangeDi = items.next().number() != 0;
  const kit::Item name = items.next();
  device.m_szTemplateName = name.empty() ? device.m_szDeviceType : name.cut(30);
}

}  // namespace
}  // namespace a101

void A101ReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = protection::NewBlock<a101::Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->cycle.roll.status = kit::StatusPoints::Read(items);
  port->cycle.roll.rest = items.next().decimal(30);
  port->cycle.roll.offline = items.next().decimal(180);
  port->m_psDevice.resize(static_cast<BYTE>(items.next().number()));
  for (int index = 0; a101::Device & device : port->m_psDevice) {
    device.index = index++;
    a101::ReadDevice(items, device);
  }
}

void A101ReadConfig(int commid) {
  auto* port = protection::BlockOf<a101::Port>(commid);
  if (port == nullptr) return;
  a101::ReadTemplates(*port);
  std::vector<kit::StateShare> shares;
  for (const a101::Device& device : port->m_psDevice)
    shares.push_back({device.bDevAddr, device.sDiDBOrientation.m_iStartPntNo,
                      device.sDiDBOrientation.m_iPntNum});
  kit::SetStateShares(commid, std::move(shares));
  kit::LogStrayControls(commid, kit::StateSharesOf(commid), [port](int control) {
    const a101::Device* device = a101::FindA101DevFromYkYtPnt(*port, control + 1);
    return device != nullptr ? device->index : -1;
  });
  a101::InitA101CommandBuffer(*port);
}

void A101Exit(int commid) { protection::DeleteBlock<a101::Port>(commid); }
