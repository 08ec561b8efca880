// HJ212: reports to an environmental monitoring platform, and hears on-site data collectors, by
// HJ 212-2017.
//
// The port's life: its configuration, and who counts as online. reports.cpp writes to a platform,
// messages.cpp reads what comes in.
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/points/image.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/block.h"
#include "drivers/environment/codelist.h"
#include "drivers/environment/hj212/port.h"
#include "drivers/environment/statushelp.h"
#include "records/drivertable.h"

const char* const gpStrHJ212ConfigInfo[18] = {"*******HJ212规约开始*******",
                                              ENVIRONMENT_STATUS_HELP,
                                              " 离线重试时间=30.0",
                                              " 装置数量=n",
                                              " 装置1 MN=1",
                                              " 装置1 ST=1",
                                              " 装置1 CN=1",
                                              " 装置1 PW=1",
                                              " ... ...",
                                              " 装置n MN=1",
                                              " 装置n ST=1",
                                              " 装置n CN=1",
                                              " 装置n PW=1",
                                              "*******HJ212规约结束*******",
                                              ""};

namespace {

using hj212::HJ212DEVDEF;
using Port = hj212::HJ212PORTDEF;

constexpr kit::SenderRules kRules{.countTimeouts = true};

// The collectors as the roll call wants them.
struct Collectors {
  Port& port;

  int devices() const { return static_cast<int>(port.devices.size()); }
  kit::DeviceWatch& watch(int i) const { return port.devices[i].watch; }
};

void WatchLink(int commid, Port& port, double now) {
  const double limit = port.m_dRetryConstTimeOffline;
  if (port.m_bRecvFlag) {
    if (kit::Passed(now, port.m_dRecvTime, limit))
      SioParam[commid].Status = 0;
    else
      kit::CountGoodFrame(commid);
  }
  if (limit > 0) port.roll.call(commid, now, Collectors{port});
}

}  // namespace

void HJ212ReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  port->roll.listens = true;
  port->roll.offline = port->m_dRetryConstTimeOffline = items.next().decimal(180);
  port->realTime.seconds = items.next().decimal(60);
  int analogs = 0;
  for (int left = environment::DevicesIn(items.next()); left > 0 && items.more(); --left) {
    HJ212DEVDEF& device = port->devices.emplace_back();
    device.m_u8DevAddr = items.next().cut(26);
    device.m_u8ST = items.next().cut(4);
    device.m_u8CN = items.next().cut(6);
    device.m_u8PW = items.next().cut(hj212::kLongestPassword);
    const int own = std::clamp(items.next().number(), 0, 0xFFFF);
    device.points = kit::Share::Of(analogs, std::min(own, hj212::kCollectedFactors));
    analogs += own;
    items.skip(1);  // its digital points, which no message fills
    device.DevType = items.next().cut(255);
  }
}

void HJ212ReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  for (HJ212DEVDEF& device : port->devices) {
    device.m_sCommandConfig.clear();
    environment::ReadCodeList(commid, device.DevType, [&](std::string_view entry) {
      kit::Items items(entry);
      device.m_sCommandConfig.emplace_back(items.next().cut(31));
      return static_cast<BYTE>(items.next().number());
    });
  }
  if (const int points = kit::ServedCount(commid, PNT_AI); points > int{hj212::kMostCodes})
    VLOG("port %d: reports the first %zu of %d analogs\n", commid + 1, hj212::kMostCodes, points);
}

void HJ212RecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  kit::CountGoodFrame(commid);  // any byte shows that the line lives
  port->line.receive(commid, buf, len, [&](kit::Bytes frame) {
    HJ212PortDataProcess(commid, *port, hj212::SegmentOf(frame));
  });
}

void HJ212Timer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->line.tick(commid);
  if (port->devices.empty()) return;
  const double now = TimeEx2();
  WatchLink(commid, *port, now);
  if (kit::Forwards(commid)) FindNextProvHJ212Command(commid, *port, now);
  port->line.send(commid, now, kRules);
}

void HJ212YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void HJ212Exit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL HJ212Driver = {
    .Account = "HJ212-2017 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrHJ212ConfigInfo,
    .ReadProtocolConfig = HJ212ReadProtocolConfig,
    .ReadConfig = HJ212ReadConfig,
    .RecvData = HJ212RecvData,
    .Timer = HJ212Timer,
    .YkYtProcess = HJ212YkYtProcess,
    .ProtocolExit = HJ212Exit,
    .Listens = true,
};
