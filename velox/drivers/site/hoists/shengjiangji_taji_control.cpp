// SHENGJIANGJIANDTAJI: hears the safety monitors of hoists and tower cranes, or plays them.
//
// The port's configuration and templates, its frames, and the watch over silent monitors.
#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "driverkit/points/shares.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/template.h"
#include "drivers/site/hoists/port.h"
#include "records/drivertable.h"
#include "records/offlinedata.h"

const char* const gpStrShengjiangjiAndTajiConfigInfo[6] = {
    "*******SHENGJIANGJIANDTAJI规约开始*******", " 装置型号 = ",
    " # 注意：该字符串长度不能大于30字节",       " ",
    "*******SHENGJIANGJIANDTAJI规约结束*******", ""};

using namespace hoists;

namespace {

constexpr kit::SenderRules kRules{.countTimeouts = true};

Device ShengjiangjiTajiParseDevParam(kit::Items& items) {
  Device device;
  const int address = items.next().number();
  device.bProvDevAddr = static_cast<BYTE>(items.next().number());
  if (device.bProvDevAddr == 0) device.bProvDevAddr = static_cast<BYTE>(address);
  std::string_view type = items.next().cut(64);
  if (type.empty()) type = "shengjiangji";
  if (type == "shengjiangji") device.type = Type::kHoist;
  if (type == "tarji") device.type = Type::kCrane;
  items.skip(4);  // byte order, name, bits of a register, events: none of them is used
  const kit::Item name = items.next();
  device.m_szTemplateName = name.empty() ? type : name.cut(64);
  return device;
}

template <Section section>
constexpr kit::Section<Device> Named(std::string_view name) {
  return {name, kit::Lines::kOne, [](Device& device, kit::Block&, kit::Items line) {
            const auto number = [&] { return std::clamp(line.next().number(), 1, 0xFFFF); };
            device.sections[section] = {number() - 1, number()};
          }};
}

constexpr kit::Section<Device> kSections[] = {
    Named<PARAMCMD>("PARAMCMD"), Named<REALDATACMD>("REALDATACMD"), Named<OPCYCLCMD>("OPCYCLCMD"),
    Named<ALARMCMD>("ALARMCMD"), Named<STATUSCMD>("STATUSCMD")};

void ShengjiangjiAndTajiGetDevParamFromTemplateFile(int commid, Device& device) {
  if (const auto lines =
          site::TemplateLines(commid, "inf/" + device.m_szTemplateName + ".inf", __func__))
    kit::ReadTemplate<Device>(*lines, kSections, device);
  else
    kit::LogMissingTemplate();
}

// With one template for two, each one's load is shown as the other's.
void LogCommonPoints(int commid, const Port& port) {
  std::vector<kit::StateShare> analogs, states;
  for (const Device& device : port.devices)
    for (const Range& section : device.sections) {
      const bool isStatus = &section == &device.sections[STATUSCMD];
      const bool more = !isStatus && &section != &device.sections.front();
      (isStatus ? states : analogs)
          .push_back({device.bProvDevAddr, section.first, section.count, more});
    }
  kit::LogCommonStates(commid, analogs, "analog");
  kit::LogCommonStates(commid, states);
}

// The monitors as the roll call wants them.
struct Monitors {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) { return port.devices[i].watch; }
};

int PushedLength(kit::Bytes held) {
  if ((held[0] != 1 && held[0] != 2) || (held.size() > 1 && held[1] != 3)) return kit::kNoStart;
  return held.size() < 3 ? kit::kMore : held[2] + 5;
}

}  // namespace

void ShengjiangjiAndTajiReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.listens = true;
  port->roll.status = kit::StatusPoints::Read(items);
  port->m_achSendQuence = items.next().cut(126);
  items.skip(1);  // the time between tries: nothing is asked
  port->roll.offline = kit::OfflineTime(items.next(), 30);
  port->m_iMqttPeerPortNo = std::max(items.next().number(), 0) - 1;
  port->m_iZlaqjgPeerPortNo = std::max(items.next().number(), 0) - 1;
  items.skip(1);  // the kind of stack: there is one
  for (int left = kit::DeviceCount(commid, items.next()); left > 0 && items.more(); --left)
    port->devices.push_back(ShengjiangjiTajiParseDevParam(items));
}

void ShengjiangjiAndTajiReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  initCpsbSmzzjMqttPacketDataInfo(commid);
  for (Device& device : port->devices)
    ShengjiangjiAndTajiGetDevParamFromTemplateFile(commid, device);
  LogCommonPoints(commid, *port);
}

// A forwarding port hears requests of eight bytes, and answers none.
void ShengjiangjiAndTajiRecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || !site::Listens(commid)) return;
  const bool forwards = kit::Forwards(commid);
  port->finder.forgetEnded(commid);
  port->finder.feed(
      buf, len, [&](kit::Bytes held) { return forwards ? 8 : PushedLength(held); },
      [](kit::Bytes frame) { return kit::Judged(kit::IsSealed(frame)); },
      [&](kit::Bytes frame) {
        if (!forwards) ShengjiangjiAndTajiPortDataProcess(commid, *port, frame);
        kit::CountGoodFrame(commid, frame);
      },
      [&](kit::Bytes frame) {
        ConsolePrint("%sShengjiangjiAndTajiRecvData: crc16 error\n", forwards ? "Prov" : "");
        if (forwards) kit::CountGoodFrame(commid, frame);
      });
  const kit::Bytes noise = port->finder.noise();
  if (noise.empty()) return;
  WatchDataPutDispBuf(commid, kWatchReceived, noise.data(), static_cast<int>(noise.size()));
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + noise.size();
}

void ShengjiangjiAndTajiTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  port->finder.forgetEnded(commid);
  if (kit::Forwards(commid))
    FindNextProvShengjiangjiAndTajiCommand(commid, *port, now);
  else
    port->roll.call(commid, now, Monitors{*port});
  kit::SendNext(commid, now, kRules, kit::AsQueued);
  port->report.tick(commid, now, port->devices);
}

void ShengjiangjiAndTajiExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL ShengjiangjiAndTajiDriver = {
    .Account = "BRESK_CONTROL Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrShengjiangjiAndTajiConfigInfo,
    .ReadProtocolConfig = ShengjiangjiAndTajiReadProtocolConfig,
    .ReadConfig = ShengjiangjiAndTajiReadConfig,
    .RecvData = ShengjiangjiAndTajiRecvData,
    .Timer = ShengjiangjiAndTajiTimer,
    .ProtocolExit = ShengjiangjiAndTajiExit,
    .Listens = true,
};
