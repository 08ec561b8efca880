// ZOZ305: instruments that answer a short request with one line of values.
//
// An instrument is asked with its address and "R0", and answers "5R0,T=21.5C,H=40.0%". The keys
// aren't looked at: an item's place says which of the instrument's 14 analogs it is.
#include <algorithm>
#include <vector>

#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/lineecho.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/site/siteport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

const char* const gpStrZOZ305ConfigInfo[12] =
    SITE_DEVICE_HELP("*******ZOZ305规约开始*******", "*******ZOZ305规约结束*******");

namespace {

constexpr int kPoints = 14;
constexpr std::size_t kLongestLine = 510, kRequest = 5;
constexpr kit::SenderRules kRules{.tag = 1, .shortest = 6};

struct ZOZ305DEVDEF {
  int devAddress = 0;
  kit::DeviceWatch watch;

  char mark() const { return static_cast<char>(devAddress + (devAddress > 9 ? 'A' - 10 : '0')); }
};

struct ZOZ305PORTPARAM {
  kit::RollCall roll;
  std::vector<ZOZ305DEVDEF> devices;
  kit::Rotation turns;
  int asked = -1;
  kit::LineEcho echo;
  std::string line;
  bool overlong = false;

  int count() const { return static_cast<int>(devices.size()); }
};
using Port = ZOZ305PORTPARAM;

kit::Share PointsOf(int instrument) { return kit::Share::Of(kPoints * instrument, kPoints); }

// The instruments as the roll call wants them.
struct Instruments {
  Port& port;

  int devices() const { return port.count(); }
  kit::DeviceWatch& watch(int i) { return port.devices[i].watch; }
};

// The address stands before the R, as it was asked or as a number, and may have noise before it.
bool IsFrom(std::string_view text, const ZOZ305DEVDEF& device) {
  if (device.mark() == 'R' && text.starts_with("RR")) return true;
  const std::string_view front = kit::Trimmed(text.substr(0, text.find('R')));
  const std::string_view digits = front.substr(front.find_last_not_of("0123456789") + 1);
  if (digits.empty() && !front.empty()) return front.back() == device.mark();
  return kit::Item{digits, true}.digits() == device.devAddress;
}

void StoreValues(int commid, const kit::Share& points, std::string_view text) {
  kit::Items items(text);
  items.next();
  for (int i = 0; i < kPoints; ++i) {
    const kit::Item item = items.next();
    if (item.empty() && item.last) return;
    const std::string_view pair = item.cut(item.text.size() - 1);  // without its unit's letter
    const std::size_t sign = pair.starts_with('#') ? pair.npos : pair.find('=');
    const kit::Item value{sign == pair.npos ? "" : pair.substr(sign + 1, 19), true};
    kit::WriteValue(commid, PNT_AI, points.at(i), static_cast<float>(value.decimal()));
  }
}

// False when it ends no wait: behind a neighbour's late answer, the one that was asked may still
// come.
bool ZOZ305PortDataProcess(int commid, Port& port, std::string_view text) {
  if (text.find('R') == text.npos) return true;
  const auto isFrom = [&](const ZOZ305DEVDEF& device) { return IsFrom(text, device); };
  int from = port.asked;
  if (from < 0 || !isFrom(port.devices[from]))
    from = static_cast<int>(std::ranges::find_if(port.devices, isFrom) - port.devices.begin());
  if (from == port.count()) {
    ConsolePrint("commid=%d (ZOZ305)Can't find acoording device addr.\n", commid + 1);
    return true;
  }
  kit::DeviceWatch& watch = port.devices[from].watch;
  if (from != port.asked && !watch.owes) return false;
  port.roll.answered(TimeEx2(), from, watch);
  const auto storing = kit::BroughtBy(commid, from).by(0);
  StoreValues(commid, PointsOf(from), text);
  return from == port.asked;
}

// What the line gives back of the request may have noise before it, too.
bool IsOwn(Port& port) {
  return port.echo.isOwn(kit::BytesOf(port.line).last(std::min(port.line.size(), kRequest)));
}

void FindNextZOZ305Command(int commid, Port& port, double now) {
  const bool asks = port.roll.call(commid, now, Instruments{port});
  if (!asks || !CheckPollCmdBufEmpty(commid)) return;
  port.turns.turn(port.count(), [&](int i) {
    ZOZ305DEVDEF& device = port.devices[i];
    if (!port.roll.mayAsk(now, i, device.watch)) return false;
    kit::Queue(commid, kit::kPoll, {i}, kit::BytesOf(device.mark() + std::string("R0\r\n")));
    port.roll.asked(now, i, device.watch, 0);
    return true;
  });
}

}  // namespace

void ZOZ305ReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  items.skip(1);  // the time between tries: every instrument has its turn anyway
  port->roll.rest = 0;
  port->roll.offline = kit::OfflineTime(items.next(), 30);
  for (int left = kit::DeviceCount(commid, items.next()); left > 0 && items.more(); --left)
    port->devices.push_back({.devAddress = items.next().number()});
}

void ZOZ305RecvData(int commid, unsigned char* buf, int len) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  std::string& line = port->line;
  for (const BYTE byte : kit::Bytes(buf, len)) {
    if (line.size() == kLongestLine) {
      line.erase(0, kLongestLine - 1);
      port->overlong = true;
    }
    line += static_cast<char>(byte);
    if (!line.ends_with("\r\n")) continue;
    if (std::exchange(port->overlong, false)) {
      kit::CountBadFrame(commid, kLongestLine);
    } else if (line.size() > 2 && !IsOwn(*port)) {
      kit::CountGoodFrame(commid, kit::BytesOf(line));
      if (ZOZ305PortDataProcess(commid, *port, {line.data(), line.size() - 2}))
        kit::Answered(commid);
    }
    line.clear();
  }
}

void ZOZ305Timer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  if (!kit::Forwards(commid)) FindNextZOZ305Command(commid, *port, now);
  kit::SendNext(commid, now, kRules, [&](kit::Command& command, ByteWriter& line) {
    if (command.tag[0] >= port->count()) return;
    port->asked = command.tag[0];
    port->line.clear();
    port->overlong = false;
    port->echo.left(command.frame, true);
    line.bytes(command.frame);
  });
}

void ZOZ305YkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void ZOZ305Exit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL ZOZ305Driver = {
    .Account = "ZOZ305 protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrZOZ305ConfigInfo,
    .ReadProtocolConfig = ZOZ305ReadProtocolConfig,
    .RecvData = ZOZ305RecvData,
    .Timer = ZOZ305Timer,
    .YkYtProcess = ZOZ305YkYtProcess,
    .ProtocolExit = ZOZ305Exit,
    .CallsFrom = 12306,
};
