// TDS100: ultrasonic flow meters on a bus, which answer a code with one value.
//
// Every code asked of every meter gives one analog. A reply names neither: it counts for the last
// request.
//
//     W1DQH     +1.234567E+01m3/h
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "base/debugtext.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/exchange.h"
#include "driverkit/devices/rounds.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/lineecho.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/environment/statushelp.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

// clang-format off
const char* const gpStrTDS100ConfigInfo[17] = {
  "*******TDS100规约开始*******",
  ENVIRONMENT_STATUS_HELP,
  " 离线重试时间=30.0", " 源地址=1",
  " 装置数量=n", " 装置1地址=1", " ... ...", " 装置n地址=1",
  " 命令数量=m", " 命令1=DQH", " ... ...", " 命令m=DI+",
  "*******TDS100规约结束*******",
  ""};
// clang-format on

namespace {

constexpr std::size_t kCodeBytes = 3, kRequestBytes = kCodeBytes + 4, kLongestLine = 300;
constexpr int kFewestLosses = 3;

struct TDS100DEVDEF {
  BYTE m_u8DevAddr = 0;
  int m_iSendCurAddrIdx = 0;  // the code to ask next
  kit::DeviceWatch watch;
  kit::MissedRounds missed;  // requests
};

struct TDS100PORTDEF {
  kit::RollCall roll;
  std::vector<TDS100DEVDEF> devices;
  std::vector<std::string> codes;

  kit::Rotation turns;
  int m_iSendingDevIdx = -1;  // of the last request
  int m_iSendCurAddrIdx = 0;
  kit::Exchange exchange{true};
  kit::LineEcho echo;
  std::string line;
  bool overlong = false;

  int count() const { return static_cast<int>(devices.size()); }
  int codeCount() const { return static_cast<int>(codes.size()); }
  std::string request(int meter, int code) const {
    return std::string{'W', static_cast<char>(devices[meter].m_u8DevAddr + '0')} + codes[code] +
           "\r\n";
  }
  void nextCode(TDS100DEVDEF& device) const {
    device.m_iSendCurAddrIdx = (device.m_iSendCurAddrIdx + 1) % codeCount();
  }
};
using Port = TDS100PORTDEF;

void Say(const std::string& text) {
  DebugPrint(text.c_str());
  UdpSendDebug(text.c_str(), kDebugProtocol);
}

// The first character is the sign's place, whatever stands in it.
std::optional<float> ValueOf(std::string_view line) {
  const auto isText = [](char c) { return c >= ' ' && c <= '~'; };
  while (line.size() > 1 && !isText(line[0]) && (!isText(line[1]) || line[1] == '-'))
    line.remove_prefix(1);
  const std::string text(line.substr(1, line.find_first_of("m\r", 1) - 1));
  char* end = nullptr;
  const auto value = static_cast<float>(std::strtod(text.c_str(), &end));
  if (end == text.c_str() || !std::isfinite(value)) return std::nullopt;
  return line[0] == '-' ? -value : value;
}

void TDS100AiDataProcess(int commid, const Port& port) {
  UdpSendDebug("TDS100AiDataProcess Start ......\n", kDebugProtocol);
  const std::optional<float> value = ValueOf(port.line);
  if (!value) return;
  const int point = port.codeCount() * port.m_iSendingDevIdx + port.m_iSendCurAddrIdx;
  kit::WriteValue(commid, PNT_AI, point, *value);
  Say(Format("commid = %d  pnt = %d value = %f   Line = %d ", commid + 1, point,
             static_cast<double>(*value), 466));
}

void TDS100PortDataProcess(int commid, Port& port) {
  const int asked = port.m_iSendingDevIdx;
  // Where the line gives back what is sent, the answer is still to come. Noise may stand before it.
  const kit::Bytes line = kit::BytesOf(port.line);
  if (port.echo.isOwn(line.last(std::min(line.size(), kRequestBytes))) || port.echo.isSpoilt())
    return;
  kit::CountGoodFrame(commid);
  UdpSendDebug("TDS100PortDataProcess Start ......\n", kDebugProtocol);
  if (asked < 0) return DebugPrint(Format("出现错误的特征码! %d行", 423).c_str());
  TDS100DEVDEF& device = port.devices[asked];
  device.missed.answered(port.roll, TimeEx2(), asked, device.watch);
  const auto use = [&] {
    const auto storing = kit::BroughtBy(commid, asked).by(port.m_iSendCurAddrIdx);
    TDS100AiDataProcess(commid, port);
    kit::Answered(commid);
  };
  if (!port.exchange.hears(commid, {}, TimeEx2(), use)) use();
}

void Take(int commid, Port& port, char c) {
  std::string& line = port.line;
  const bool ends = line.size() > 1 && line.back() == '\r';
  if (!ends && line.size() == kLongestLine - 1) {
    line.resize(1);
    port.overlong = true;
  }
  line += c;
  if (!ends) return;
  const int length = static_cast<int>(line.size());
  WatchDataPutDispBuf(commid, kWatchReceived, line.data(), length);
  if (std::exchange(port.overlong, false))
    kit::CountBadFrame(commid, kLongestLine);
  else if (c == '\n')
    TDS100PortDataProcess(commid, port);
  else
    kit::CountBadFrame(commid, length);
  // What stands in the place of the LF may be the sign of the next reply.
  line.assign(c == '\n' ? 0 : 1, c);
}

void MakeTDS100PollCommand(int commid, const Port& port, int meter, int code) {
  Say(Format(
      "commid = %d  MakeTDS100PollCommand Start... devidx=%d bCurAddrIdx=%d codenum=%d devnum=%d ",
      commid + 1, meter, code, port.codeCount(), port.count()));
  kit::Queue(commid, kit::kPoll, {meter, code}, kit::BytesOf(port.request(meter, code)));
}

// The meters as the roll call wants them.
struct Meters {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) const { return port.devices[i].watch; }
};

// A step asks every meter that hasn't answered yet, up to the first one that has. Only that one
// goes on to its next code.
void FindNextTDS100Command(int commid, Port& port, double now) {
  const bool asks = port.roll.call(commid, now, Meters{port});
  if (!asks || port.codes.empty() || !CheckPollCmdBufEmpty(commid)) return;
  port.turns.turn(port.count(), [&](int i) {
    TDS100DEVDEF& device = port.devices[i];
    if (device.missed.silent() && !port.roll.mayAsk(now, i, device.watch)) return false;
    MakeTDS100PollCommand(commid, port, i, device.m_iSendCurAddrIdx);
    device.missed.asked(port.roll, now, i, device.watch);
    if (!device.watch.online()) return false;
    port.nextCode(device);
    return true;
  });
  if (CheckPollCmdBufEmpty(commid)) port.roll.nobodyWaits();
}

// A meter is offline when a whole round of its codes is lost: it may just not know one of them.
// For the same reason each try after a rest is for another code.
void CountLoss(int commid, Port& port, double now) {
  const int meter = port.m_iSendingDevIdx;
  if (meter < 0) return;
  TDS100DEVDEF& device = port.devices[meter];
  const bool online = device.watch.online();
  device.missed.count(commid, port.roll, now, meter, device.watch);
  if (device.missed.silent() && !online) port.nextCode(device);
}

}  // namespace

void TDS100ReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  const auto atLeastOne = [&] {
    return std::max<BYTE>(static_cast<BYTE>(items.next().number()), 1);
  };
  port->roll.status = kit::StatusPoints::Read(items);
  items.skip(1);  // our own address: no request has one
  port->roll.rest = items.next().decimal(30);
  const kit::Item meters = items.next();
  port->devices.resize(kit::DeviceCount(commid, meters));
  if (port->devices.empty()) return;
  for (TDS100DEVDEF& device : port->devices) device.m_u8DevAddr = atLeastOne();
  items.skip(meters.number() - port->count());
  if (items.more()) port->codes.resize(atLeastOne());
  for (std::string& code : port->codes) {
    code = items.next().text;
    code.resize(kCodeBytes);
  }
  for (TDS100DEVDEF& device : port->devices)
    device.missed.most = std::max(port->codeCount(), kFewestLosses);
}

void TDS100ReadConfig(int) {}  // a new block begins with its first meter and code

void TDS100RecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  for (int i = 0; i < len; ++i) Take(commid, *port, static_cast<char>(buf[i]));
}

void TDS100Timer(int commid) {
  static constexpr kit::SenderRules kRules{.tag = 2, .shortest = 3, .countTimeouts = true};
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  if (!kit::Forwards(commid)) FindNextTDS100Command(commid, *port, now);
  if (!kit::IsOpen(commid)) return port->exchange.drop();
  const auto wrap = [&](kit::Command& command, ByteWriter& line) {
    if (command.tag[0] >= port->count() || command.tag[1] >= port->codeCount()) return;
    port->m_iSendingDevIdx = command.tag[0];
    port->m_iSendCurAddrIdx = command.tag[1];
    port->exchange.leaves(commid, command,
                          {.device = command.tag[0], .request = command.tag[1], .reads = true}, now,
                          port->roll.offline);
    if (command.quiet == 0) port->echo.left(command.frame, true);
    port->line.clear();
    port->overlong = false;
    line.bytes(command.frame);
  };
  kit::SendNext(commid, now, kRules, wrap, {.lost = [&](const kit::Command&) {
                  if (GetFendTxdFlag() > 0) CountLoss(commid, *port, now);
                }});
  // What a standby hears on the bus are its twin's requests, and their replies.
  if (GetFendTxdFlag() <= 0) port->m_iSendingDevIdx = -1;
}

void TDS100YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void TDS100Exit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL TDS100Driver = {
    .Account = "TDS 100 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrTDS100ConfigInfo,
    .ReadProtocolConfig = TDS100ReadProtocolConfig,
    .ReadConfig = TDS100ReadConfig,
    .RecvData = TDS100RecvData,
    .Timer = TDS100Timer,
    .YkYtProcess = TDS100YkYtProcess,
    .ProtocolExit = TDS100Exit,
};
