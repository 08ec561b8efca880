// The port's configuration and templates, and the cycle that both sides share.
#include "drivers/site/bianpozhili/bianpozhili.h"

#include <climits>

#include "base/debugtext.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/inventory.h"
#include "drivers/site/bianpozhili/port.h"
#include "records/drivertable.h"

const char* const gpStrBianpoZhiliConfigInfo[6] = {
    "*******BIANPOZHILI规约开始*******",   " 装置型号 = ",
    " # 注意：该字符串长度不能大于30字节", " ",
    "*******BIANPOZHILI规约结束*******",   ""};

using namespace slope;

namespace {

constexpr WORD gDevType[] = {kChannels, 0x14, 0x15, 0x16, kShort, kModbus};
constexpr int kMostPoints = 0xFFFF;
constexpr kit::SenderRules kRules{.tag = 3, .shortest = 4, .countTimeouts = true};

BYTE ByteOf(kit::Items& items, int whenEmpty = 0) {
  return static_cast<BYTE>(items.next().number(whenEmpty));
}

void ReadDevice(kit::Items& items, Device& device) {
  device.bDevAddr = ByteOf(items);
  device.bProvDevAddr = ByteOf(items);
  items.skip(1);  // the master's address
  for (Device::Period& period : device.CmdTime)
    period.CmdTimerCnt = period.CmdTimerConst =
        SaturatedTo<int>(items.next().decimal() * 1000 / 30);
  const kit::Item kind = items.next();
  if (kind && static_cast<unsigned>(kind.number()) < std::size(gDevType))
    device.wDevType = gDevType[kind.number()];
  device.wModuleNo = static_cast<WORD>(items.next().number());
}

void ParseBianpoZhiliCmdInfo(Device& device, kit::Block& block, kit::Items line) {
  CAIJIDBINFO* entry = device.entries.next(block);
  if (entry == nullptr) return;
  block.take(1);  // the log tells of lines behind the last one
  entry->m_u8Fun = ByteOf(line, 1);
  entry->m_u8CjOpt = ByteOf(line, 127);
  entry->m_u8ChannelStartNo = static_cast<BYTE>(std::max(line.next().number(), 1) - 1);
  entry->m_u8ChannelNum = ByteOf(line, 1);
}

const kit::Section<Device> kSections[] = {
    {"CJCMD", kit::Lines::kRuns, ParseBianpoZhiliCmdInfo,
     [](Device& device, kit::Block& block) { device.entries.open(block); }},
    {"YCCMD", kit::Lines::kOne,
     [](Device& device, kit::Block& block, kit::Items line) {
       device.iDevAiNum = std::min(block.count, kMostPoints);
       device.groups = kit::ReadRequests(line);
       if (device.groups.requests.size() > kGroups) device.groups.requests.resize(kGroups);
     }},
    {"AIREG", kit::Lines::kOne,
     [](Device& device, kit::Block& block, kit::Items line) {
       device.iDevAiNum = std::min(block.count, kMostPoints);
       device.pAiRegCfg.assign(device.iDevAiNum, {});
       kit::ReadFormats(line, device.groups, device.pAiRegCfg);
     }},
};

std::string TemplateOf(const Device& device) { return Format("inf/%d.inf", device.wModuleNo); }

bool BianpoZhiliGetDevParamFromTemplateFile(int commid, Device& device) {
  const auto lines = site::TemplateLines(commid, TemplateOf(device), __func__);
  return lines && kit::ReadTemplate<Device>(*lines, kSections, device);
}

// Of sensors and rain gauges it is known without a template how many points they have.
std::size_t KnownPlaces(int commid, const Port& port) {
  std::vector<kit::Inventory> devices;
  for (const Device& device : port.devices)
    devices.push_back({.file = TemplateOf(device),
                       .missing = !device.described && device.share() == 0,
                       .analogs = device.share()});
  return kit::KnownPlaces(commid, devices);
}

}  // namespace

void BianpoZhiliReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  port->roll.rest = kNever;  // each device has a time of its own
  port->dRetryTimeOffline = items.next().number(30);
  items.skip(2);  // a second offline time, and whether there are broadcasts
  port->m_iProjectNo = ByteOf(items);
  port->m_iBroadCastNo = ByteOf(items);
  port->m_szMadeDateTime = items.next().cut(10);  // only the date is ever told
  port->m_szMadeDateTime.resize(10);
  port->m_iMasterVersion = ByteOf(items);
  port->m_iGujianVersion = ByteOf(items);
  items.skip(1);  // a peer port
  port->devices.resize(kit::DeviceCount(commid, items.next()));
  for (Device& device : port->devices) ReadDevice(items, device);
}

void BianpoZhiliReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  for (Device& device : port->devices)
    device.described =
        device.wDevType == kShort || BianpoZhiliGetDevParamFromTemplateFile(commid, device);
  port->devices.resize(KnownPlaces(commid, *port));
  int base = 0;
  for (Device& device : port->devices) {
    device.base = base;
    base += device.share();
  }
  int end = INT_MAX;
  for (auto next = port->devices.rbegin(); next != port->devices.rend(); ++next) {
    Device& device = *next;
    device.own = kit::Share::Of(device.base, end - device.base);
    if (device.share() > 0) end = device.base;
  }
}

void BianpoZhiliRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || !site::Listens(commid)) return;
  const bool forwards = kit::Forwards(commid);
  port->finder.forgetEnded(commid);
  port->finder.feed(
      buf, len,
      [&](kit::Bytes held) {
        return forwards ? RequestLength(*port, held) : ReplyLength(*port, held);
      },
      [&](kit::Bytes frame) {
        // Among other bytes it is no acknowledgement.
        if (frame.size() == 1 && port->finder.hunting()) return kit::Check::kBad;
        return Judge(frame, forwards ? kShortRequest : kShortReply);
      },
      [&](kit::Bytes frame) {
        kit::CountGoodFrame(commid, frame);
        if (forwards) return ProvBianpoZhiliPortDataProcess(commid, *port, frame);
        BianpoZhiliPortDataProcess(commid, *port, frame);
      },
      [&](kit::Bytes frame) {
        ConsolePrint("commid=%d BianpoZhili: check error\n", commid + 1);
        kit::CountGoodFrame(commid, frame);  // the line lives
      });
}

void BianpoZhiliTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  const bool collects = !kit::Forwards(commid);
  port->finder.forgetEnded(commid);
  if (collects) FindNextBianpoZhiliCommand(commid, *port, now);
  const auto wrap = [&](kit::Command& command, ByteWriter& line) {
    // A master's next request may have begun while its answer leaves.
    if (collects) port->finder.reset();
    port->m_iSendCmdIdx = command.tag[0];
    port->m_iSendDevIdx = command.tag[1];
    port->m_iSendAddrIdx = command.tag[2];
    if (collects) NoteRequest(commid, *port, command, now);
    line.bytes(command.frame);
  };
  const auto timedOut = [&](bool) {
    if (collects) port->devices[port->m_iSendDevIdx].answers = false;
  };
  kit::SendNext(commid, now, kRules, wrap, {.timedOut = timedOut});
  port->report.tick(commid, now, port->devices);
}

void BianpoZhiliYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}

void BianpoZhiliSendSystemTime(int commid) {
  const Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || kit::Forwards(commid)) return;
  const BYTE mode = SioParam[commid].m_psVelox->CheckTime;
  if (mode == 2 || mode == 3) SetClocks(commid, *port);
}

void BianpoZhiliExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL BianpoZhiliDriver = {
    .Account = "BianpoZhili Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrBianpoZhiliConfigInfo,
    .ReadProtocolConfig = BianpoZhiliReadProtocolConfig,
    .ReadConfig = BianpoZhiliReadConfig,
    .RecvData = BianpoZhiliRecvData,
    .Timer = BianpoZhiliTimer,
    .YkYtProcess = BianpoZhiliYkYtProcess,
    .SendSystemTime = BianpoZhiliSendSystemTime,
    .ProtocolExit = BianpoZhiliExit,
};
