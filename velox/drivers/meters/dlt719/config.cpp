// The port's line of the configuration, its help, and the table that gives events their points.
#include <algorithm>

#include "base/log.h"
#include "base/time/xtime.h"
#include "device/archive.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/meters/dlt719/dlt719.h"
#include "drivers/meters/dlt719/port.h"

using namespace dlt719;

namespace {

// Turns a port's configuration text into its block: the link address, the devices and the periods
// of the scheduled commands, then works out which counters belong to each device. Items are taken
// strictly in turn, so each read has to keep its place in the sequence. The event table comes in a
// second step, which does nothing without the block and devices of the first.
constexpr int kMostDevices = 35;
constexpr int kMostEvents = 100;
constexpr char kEventTable[] = "inf/dlt719.inf";

DLT719_DEV_DEF ReadDevice(meters::Settings& items) {
  DLT719_DEV_DEF device;
  // The text counts points from 1 and the block from 0: 1 becomes 0, and 0 becomes -1, which
  // hasCounters() takes for none when the first address is 1.
  device.pipntstart = std::clamp(items.number().number(), 0, 0x10000) - 1;
  device.InfBeginAddr = static_cast<BYTE>(std::clamp(items.number().number(), 1, 255));
  // The number is cut to a byte before it is compared, so 300 counts as 44. An end below the
  // beginning is raised to it.
  device.InfEndAddr = std::max(static_cast<BYTE>(items.number().number()), device.InfBeginAddr);
  device.dataTime = std::clamp(items.number().number(), 0, 0xFFFF);
  return device;
}

// Where a device has no room for its tariffs, they would be read as the next one's totals.
void ShareCounters(int commid, DLT719PORTDEF& port) {
  const auto all = [](const DLT719_DEV_DEF& device) {
    return device.hasCounters() ? kit::Share::From(device.pipntstart + device.InfBeginAddr)
                                : kit::Share{};
  };
  for (DLT719_DEV_DEF& device : port.dev) {
    device.counters = all(device);
    for (const DLT719_DEV_DEF& other : port.dev) device.counters.endBefore(all(other));
    // The last tariff point of the last address. With pipntstart 0 and addresses 1 to 10,
    // tariffsOf(10) is 10 + 45 = 55, so last is 58.
    const int last = device.tariffsOf(device.InfEndAddr) + kTariffsEach - 1;
    if (port.iCmdTimeConst[kTariffsDue] > 0 && device.hasCounters() && !device.counters.has(last))
      VLOG(
          "port %d: meter %d's tariffs have no room before the next meter's counters: begin these "
          "further behind, or give the true last address\n",
          commid + 1, static_cast<int>(&device - port.dev.data()) + 1);
  }
}

void ParseDlt719SoeInfo(kit::Items items, DLT719_SOE_DEF& event) {
  if (const kit::Item name = items.next(); name.text.size() > 1) event.name = name.cut(128);
  event.bSpa = static_cast<BYTE>(items.next().number(event.bSpa));
  event.bSpq = static_cast<BYTE>(items.next().number(event.bSpq));
  event.bSpi = static_cast<BYTE>(items.next().number());
}

// Lines begin with their running number, and the last one's is the size of the table:
//
//     1,SOEDI,power off,3,0,1
//     2,,power on,3,0,0
void Dlt719ReadConfigFromTempletefile(int commid, DLT719PORTDEF& port, const char* name) {
  const double start = TimeEx2();
  const DSFILE_PTR file{DSOpenFile(name)};
  if (!file) return ConsolePrint("port%d(RelaySel) open<%s> is failed.\n", commid + 1, name);
  ConsolePrint("port%d(Dlt719) open<%s> is succeed.\n", commid + 1, name);
  port.soeBuf.assign(kMostEvents, {});
  int iSoeNum = 0;
  int next = -1;  // until the section opens
  char text[513];
  while (DSfgets(text, sizeof text, file.get()) != nullptr) {
    kit::Items items(text);
    const kit::Item number = items.next();
    if (number.empty()) continue;
    iSoeNum = std::clamp(number.number(), 0, kMostEvents);
    if (items.next().is("SOEDI") && iSoeNum > 0) next = 0;
    if (next >= 0 && next < iSoeNum) ParseDlt719SoeInfo(items, port.soeBuf[next++]);
  }
  // The size is known only now. Lines numbered 1 and 3 alone would leave entry 2 with its
  // defaults.
  port.soeBuf.resize(iSoeNum);
  ConsolePrint("port%d(Dlt719) read <%s> time %lf(s).\n", commid + 1, name, TimeEx2() - start);
}

}  // namespace

const char* const gpStrDlt719ConfigInfo[19] = {
    "***** 电能累计量传输规约BUBAN102_DL/T719参数定义 *****",
    "设备起始地址 = 1",
    "设备数量 = 1",
    "请求增量电度量 = 0",
    "设备1电度数据存放起始点号 = 1",
    "设备1电能累计量起始地址=1",
    "设备1电能累计量结束地址=255",
    "设备1请求数据的时间周期=15",
    "... ...",
    "设备n电度数据存放起始点号 = 1",
    "设备n电能累计量起始地址=1",
    "设备n电能累计量结束地址=255",
    "设备n请求数据的时间周期=15",
    "指令间隔时间 = 300",
    "召唤电度量 = 300",
    "召唤终端时间 = 300",
    "召唤分时电度量 = 300",
    "*******电能累计量传输规约BUBAN102_DL/T719参数定义结束*******",
    ""};

void DLT719ReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = meters::NewBlock<DLT719PORTDEF>(commid);
  if (port == nullptr) return;
  meters::Settings items(commid, configbuf, len);
  items.statusPoints();  // they have their place in the line, but show nothing
  port->roll.rest = 0;   // a silent device's turn comes with the others'
  port->StartAddr = static_cast<WORD>(std::max(items.number().number(), 1));
  port->cmd_flag = items.number().number() != 0;
  const int count = items.number().number();
  // Leaves dev empty and the periods at 0, so the port asks for nothing.
  if (count < 1 || !meters::IsWithin(commid, "number of devices", count, kMostDevices)) return;
  for (int i = 0; i < count; ++i) port->dev.push_back(ReadDevice(items));
  // In the order of Scheduled: totals, clock, tariffs. A period of 0 keeps its command from
  // falling due.
  for (double& period : port->iCmdTimeConst) period = items.number().decimal();
  // Has to follow the periods, since it looks at the one for tariffs.
  ShareCounters(commid, *port);
}

void Dlt719ReadConfig(int commid) {
  DLT719PORTDEF* port = PortOf(commid);
  if (port == nullptr || port->dev.empty() || meters::Forwards(commid)) return;
  Dlt719ReadConfigFromTempletefile(commid, *port, kEventTable);
}

void Dlt719Exit(int commid) { meters::DeleteBlock<DLT719PORTDEF>(commid); }
