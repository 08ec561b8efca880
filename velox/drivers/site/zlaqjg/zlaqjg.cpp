// ZLAQJG: reports hoists, tower cranes, distribution boxes and environment monitors to the
// platform that supervises a construction site's safety.
//
// The port's configuration, and its exchange with the platform: the devices take turns, and one
// request is on its way at a time. A collecting port only shows the requests that it hears.
#include <array>
#include <cmath>

#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/site/zlaqjg/port.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"
#include "records/offlinedata.h"

const char* const gpStrZlaqjgConfigInfo[15] = {
    "*******Zlaqjg规约开始*******",
    "装置状态输入厂站端口号=0",
    "装置状态输入厂站起始点号=0",
    "离线重试时间=180",
    "判断装置离线时间=120",
    "透传对等端口=0通讯栈类型=1-HTTP+JSON, =2-TCP",
    "心跳周期=60",
    "区域编号=00000",
    "区域类型=1-工地，=2-受纳场",
    "综合网关编号=GW0001",
    "主机域名或IP地址=192.168.1.20",
    "装置数量=1",
    "闸机编号=GATE0001",
    "闸机类型=1-进场闸机，2-出厂闸机*******Zlaqjg规约结束*******",
    ""};

using namespace zlaqjg;

namespace {

// The tag is the device, and the place of the message among its type's.
constexpr kit::SenderRules kRules{.tag = 2, .shortest = 3, .countTimeouts = true};
constexpr double kRest = 30;  // seconds behind an introduction that was refused
constexpr double kPause = 1;  // behind a report above the platform's limit

void PrintTimed(const std::string& text) {
  ConsolePrint("%s %s\n", site::PreciseTimeText(LocalNow()).c_str(), text.c_str());
}

// A message's first line without the token.
void PrintFirstLine(int commid, const char* what, std::string_view message) {
  std::string line(message.substr(0, message.find_first_of("\r\n")));
  if (const std::size_t at = line.find("token="); at != line.npos) {
    const std::size_t version = line.rfind(" HTTP/");
    line.replace(at + 6, version > at ? version - at - 6 : line.npos, "***");
  }
  PrintTimed(Format("端口%d%s数据: %s", commid + 1, what, ToUtf8(line.substr(0, 511)).c_str()));
}

std::string Text(kit::Items& items, std::size_t most) {
  return std::string(kit::Trimmed(items.next().cut(most)));
}

Device ZLAQJGDevParam(int commid, kit::Items& items) {
  Device device;
  items.skip(2);  // status points
  device.iDataTransTime = items.next().decimal();
  for (std::string* text : {&device.m_szDeviceType, &device.m_szDeviceId, &device.m_szDeviceUserId,
                            &device.m_szDeviceName, &device.m_szDeviceModel})
    *text = ToUtf8(Text(items, 127));
  device.m_szTemplateName = Text(items, 65);
  device.type = ZlaqjgFindDevType(device.m_szDeviceType);
  if (device.type == nullptr)
    VLOG("port %d: a device of the type \"%s\" is left out\n", commid + 1,
         device.m_szDeviceType.c_str());
  return device;
}

// The devices have the port's remote units, one each.
void PlaceWindows(int commid, Port& port) {
  const SIO_PARAM_VELOX_DEF& tables = site::TablesOf(commid);
  if (tables.rtumeasurePtr == nullptr) return;
  const auto behind = [](Window before, int count) {
    return Window{before.first + before.count, std::clamp(count, 0, 0xFFFF)};
  };
  Window analogs, digitals;
  for (int i = 0; i < std::min(+tables.rtu_num, static_cast<int>(port.devices.size())); ++i) {
    port.devices[i].analogs = analogs = behind(analogs, tables.rtumeasurePtr[i].rtu_ainum);
    port.devices[i].digitals = digitals = behind(digitals, tables.rtumeasurePtr[i].rtu_dinum);
  }
}

// The device has the next turn, and tells it again. But only once: then it rests.
void Repeat(Port& port, int index, double restsUntil) {
  Device& device = port.devices[index];
  device.repeats = !device.repeats;
  if (device.repeats)
    port.m_iCurrDevIdx = index;
  else
    device.restsUntil = restsUntil;
}

// Turns and periods outlast a connection: a platform may hang up behind each answer, or when a
// line is idle. What was under way is told again, though it may have arrived.
void EndConnection(Port& port, double now) {
  port.m_iSendDevIdx = -1;
  const int index = std::exchange(port.posted, -1);
  if (index >= 0) Repeat(port, index, now + kRest);
}

void Post(int commid, Port& port, int index, std::size_t place) {
  Device& device = port.devices[index];
  const Message& message = device.type->messages[place];
  const auto body = BodyOf(commid, port, device, message);
  if (!body) return void(device.repeats = false);
  const std::string head = Format(
      "POST %s%s?token=%s HTTP/1.1\r\n"
      "Host: %s:%u\r\n"
      "Content-Type: application/json\r\n"
      "Accept: application/json, text/javascript, */*; q=0.01\r\n"
      "Accept-Encoding: identity\r\n"
      "Accept-Language: zh-CN\r\n"
      "Content-Length: %zu\r\n\r\n",
      port.m_szInterfaceName.c_str(), message.path, port.m_szTokenCode.c_str(),
      port.m_szHostAddress.c_str(), SioParam[commid].NetPort, body->size());
  if (kit::Queue(commid, kit::kPoll, {index, static_cast<int>(place)}, kit::BytesOf(head + *body)))
    port.posted = index;
  else
    PrintTimed(Format("端口%d的普通命令队列轮询缓冲区时溢出", commid + 1));
}

void FindNextProvZLAQJGCommand(int commid, Port& port, double now) {
  for (Device& device : port.devices)
    device.heard = device.firstValues.there(
        commid, now,
        std::array{kit::PointRun{PNT_AI, device.analogs.first, device.analogs.count},
                   kit::PointRun{PNT_DI, device.digitals.first, device.digitals.count}});
  if (!kit::IsOpen(commid) || port.devices.empty() || GetFendTxdFlag() <= 0) return;
  if (!CheckPollCmdBufEmpty(commid) || now < port.pausesUntil) return;
  const int index = port.m_iCurrDevIdx;
  port.m_iCurrDevIdx = (index + 1) % static_cast<int>(port.devices.size());
  Device& device = port.devices[index];
  if (device.type == nullptr || !device.heard || now < device.restsUntil) return;
  if (device.taken + 1 == device.type->messages.size()) {
    const bool due = kit::Passed(now, device.realdatapublishTime, device.iDataTransTime);
    if (!due && !device.repeats) return;
    if (due) device.realdatapublishTime = now;
  }
  Post(commid, port, index, device.taken);
}

// As many as make up the silence after which the connection is given up.
int AnswerTimes(int commid, const Port& port) {
  constexpr double kTick = 0.03;
  const double one = std::max(+SioParam[commid].m_psVelox->RetryTime, kTick);
  return SaturatedTo<int>(std::ceil(port.dofflinetime / one));
}

// So says the platform, or the proxy in front of it.
bool IsAboveLimit(const http::Message& reply) {
  return reply.status == 429 || (reply.status >= 502 && reply.status <= 504);
}

void ProvZLAQJGPortDataProcess(Port& port, const http::Message& reply) {
  if (port.m_iSendDevIdx < 0) return;
  port.posted = -1;
  const int index = std::exchange(port.m_iSendDevIdx, -1);
  Device& device = port.devices[index];
  const std::size_t last = device.type->messages.size() - 1;
  const double now = TimeEx2();
  // All report in a row, so the limit would hit the same ones in each period.
  if (port.m_iSendCmdIdx == last && IsAboveLimit(reply)) {
    port.pausesUntil = now + kPause;
    device.realdatapublishTime = 0;  // due again
    return Repeat(port, index, now + std::min(kRest, device.iDataTransTime));
  }
  device.repeats = false;
  if (reply.succeeded() && reply.body.find('{') != std::string::npos)
    device.taken = std::min(port.m_iSendCmdIdx + 1, last);
  else if (port.m_iSendCmdIdx < last)
    device.restsUntil = now + kRest;
}

}  // namespace

void ZLAQJGReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  if (items.rest().empty()) DebugPrint("leave ZLAQJGReadProtocolConfig2");
  items.skip(1);  // a time between tries
  port->dofflinetime = kit::OfflineTime(items.next(), 120);
  port->m_szHostAddress = items.next().cut(31);
  port->m_szInterfaceName = Text(items, 64);
  for (std::string* text : {&port->m_szProjectId, &port->m_szProjectJdbh, &port->m_szSubId})
    *text = ToUtf8(Text(items, 64));
  items.skip(1);  // the gateway's number, which no message carries
  port->m_szTokenCode = Text(items, 64);
  for (int left = kit::DeviceCount(commid, items.next()); left > 0 && items.more(); --left)
    port->devices.push_back(ZLAQJGDevParam(commid, items));
  port->line = {commid,
                {.kind = kit::Forwards(commid) ? http::Kind::kResponses : http::Kind::kRequests,
                 .path = port->m_szInterfaceName},
                [=](const http::Message& message) {
                  PrintFirstLine(commid, "接收", message.head);
                  ProvZLAQJGPortDataProcess(*port, message);
                }};
}

void ZLAQJGReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  DebugPrint("entry ZLAQJGReadConfig");
  initCpsbSmzzjMqttPacketDataInfo(commid);
  for (Device& device : port->devices) ZlaqjgGetDevParamFromTemplateFile(commid, device);
  PlaceWindows(commid, *port);
  for (Device& device : port->devices) device.realdatapublishTime = TimeEx2() - 30;
}

void ZLAQJGRecvData(int commid, unsigned char* buf, int len) {
  if (Port* port = kit::BlockOf<Port>(commid)) port->line.receive(buf, len);
}

void ZLAQJGTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  port->line.tick(now);
  if (!kit::Forwards(commid)) return;
  if (port->line.takeEnded()) EndConnection(*port, now);
  FindNextProvZLAQJGCommand(commid, *port, now);
  kit::SendNext(commid, now, kRules,
                [&](kit::Command& command, ByteWriter& line) {
                  port->m_iSendDevIdx = command.tag[0];
                  port->m_iSendCmdIdx = command.tag[1];
                  // An answer names no request. So none may follow while it is due, and no copy.
                  command.once = true;
                  command.waits = AnswerTimes(commid, *port);
                  line.bytes(command.frame);
                  PrintFirstLine(
                      commid, "发送",
                      {reinterpret_cast<const char*>(command.frame.data()), command.frame.size()});
                },
                {.lost = [&](const kit::Command&) {
                  PrintTimed(Format("清空端口%d的轮训命令缓冲区", commid + 1));
                  if (!IsSerialPtr(commid)) CloseNetPort(commid, 0, 0, 0, "zlaqjg", __LINE__);
                }});
}

void ZLAQJGExit(int commid) {
  ConsolePrint("TIP_(%04d): commid_%02d ZLAQJGExit begin.\n", ProcessId(), commid + 1);
  kit::DeleteBlock<Port>(commid);
  ConsolePrint("TIP_(%04d): commid_%02d ZLAQJGExit end.\n", ProcessId(), commid + 1);
}

extern constinit const FUNCTION_CALL ZLAQJGDriver = {
    .Account = "ZLAQJG Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrZlaqjgConfigInfo,
    .ReadProtocolConfig = ZLAQJGReadProtocolConfig,
    .ReadConfig = ZLAQJGReadConfig,
    .RecvData = ZLAQJGRecvData,
    .Timer = ZLAQJGTimer,
    .ProtocolExit = ZLAQJGExit,
};
