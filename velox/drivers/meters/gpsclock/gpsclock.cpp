// A clock's port: its items, what it does with a message, and when it sends one.
#include "drivers/meters/gpsclock/gpsclock.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <optional>
#include <utility>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/line/collector.h"
#include "drivers/meters/gpsclock/layouts.h"
#include "drivers/meters/meterport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

int gCheckTimeOk = 0;

using namespace gpsclock;

namespace {

constexpr double kHoldOff = 60;
constexpr WORD kQueuedWait = 200;  // ms; it is the port's gap alone that paces the messages
constexpr BYTE kTimeKind = 0x11, kDateKind = 0x16;  // of the binary messages of type 9
constexpr char kUnsupported[] = "系统不支持配置文件中定义的GPS时钟类型!";
constexpr char kInHeadParser[] = "CGpsClock::NanJingYinAuClockDataProcessing函数中，";

struct GPSCLOCKPORTPARAM {
  BYTE GpsClock = 0;        // the type
  int iLen = 0;             // these two choose among the messages of a type
  BYTE CurControlChar = 0;  // the head character
  bool iIsPrintTestInf = false;
  double dTimeInterval = 0;  // seconds; a time that is so far off is refused. 0: none is
  double dCheckTime = 0;     // seconds from dLastTime in which no time is taken
  double dLastTime = 0;

  std::optional<DAY_TIME> date;  // that came without a time
  double dateHeard = 0;

  BYTE SpaceByte = kTimeKind;  // counts from one kind to the other
  kit::Collector collector{kLongestFrame};
  kit::Connection connection;
};

GPSCLOCKPORTPARAM* PortOf(int commid) { return meters::BlockOf<GPSCLOCKPORTPARAM>(commid); }

BYTE StringToBYTE(const kit::Item& item) {
  if (item.empty()) return 0;
  return std::isdigit(item.text[0]) ? static_cast<BYTE>(item.number()) : item.text[0];
}

// --- hearing a clock ---

void PrintTime(const char* what, const DAY_TIME& time) {
  ConsolePrint("%s:%04d年%02d月%02d日%02d时%02d分%02d秒%03d毫秒\n", what, time.Year, time.Month,
               time.Day, time.Hour, time.Min, time.Sec, time.mSec);
}

void ClockProcessData(const GPSCLOCKPORTPARAM& port, DAY_TIME time, const DAY_TIME& local) {
  if (TimeEx2() - port.dLastTime <= port.dCheckTime) return;
  const double now = TimeOfDay();
  const double gps = static_cast<double>(SystemTimeToMillseconds(&time, 0)) / 1000;
  if (port.dTimeInterval > 0 && gCheckTimeOk == 1 && std::fabs(gps - now) >= port.dTimeInterval) {
    PrintTime("本机时间", local);
    PrintTime("gps时间", time);
    ConsolePrint("时间差(毫秒)(本机时间(%0.0lf)－GPS时间(%0.0lf)): %0.0lf\n", now * 1000,
                 gps * 1000, (now - gps) * 1000);
    return;
  }
  DAY_TIME second = time;
  second.mSec = 0;  // most clocks tell none
  SetLocalTimeEx(&second);
  // Only the clock itself tells whether the system let it be set.
  if (std::fabs(TimeOfDay() - (gps - time.mSec / 1000.0)) > 2) return;
  gCheckTimeOk = 1;
  if (port.iIsPrintTestInf) PrintTime("本机已被设置的gps时间", time);
}

// A clock that tells the date and the time in turn: the time that comes next is of that date. The
// time may be of the day behind it, when midnight has passed between the two.
DAY_TIME OfDateHeard(GPSCLOCKPORTPARAM& port, DAY_TIME time) {
  constexpr double kLongest = 3600;
  const std::optional<DAY_TIME> date = std::exchange(port.date, std::nullopt);
  const double since = TimeEx2() - port.dateHeard;
  if (!date || since > kLongest) return time;
  const auto on = [&](const DAY_TIME& day) {
    DAY_TIME moment = time;
    moment.Year = day.Year, moment.Month = day.Month, moment.Day = moment.MonthDay = day.Day;
    return moment;
  };
  const DAY_TIME next = on(meters::Shifted(*date, std::chrono::hours{24}));
  // Within the second of midnight only the gateway's clock can tell.
  const int second = SecondOfDay(time);
  const bool isNext = meters::DateOf(time) == meters::DateOf(next);
  return second < since - 1 || (second < since && isNext) ? next : on(*date);
}

void Show(int commid, const Layout& layout, kit::Bytes body) {
  BYTE room[kLongestFrame];
  ByteWriter shown(room);
  if (!layout.is(kHeadNotShown)) shown.bytes(layout.head.data(), layout.head.size());
  shown.bytes(body);
  WatchDataPutDispBuf(commid, kWatchReceived, room, static_cast<int>(shown.size()));
}

void Queue(int commid, const void* bytes, int len) {
  PutPollCmdToBuf(commid, kit::kAtOnce, kQueuedWait, bytes, len, commid);
}

// False for what is no message after all: a real one may begin inside it.
bool Hear(int commid, GPSCLOCKPORTPARAM& port, const Found& found, kit::Bytes message) {
  const Layout& layout = *found.layout;
  if (layout.is(kWrongHead)) {
    ConsolePrint("%s接收到的卫星钟格式错误\n", kInHeadParser);
    return false;
  }
  if (layout.is(kEndsCrLf) && ByteReader(message.last(2)).u16be() != 0x0D0A) return false;
  const DAY_TIME local = LocalNow();
  const kit::Bytes body = message.subspan(found.bodyAt);
  const auto [time, possible, synchronised] = Read(layout, body, local);

  // On a line that echoes, each answer looks like one more bad message. They mustn't multiply.
  if (layout.is(kAnswered) && (possible || CheckPollCmdBufEmpty(commid)))
    Queue(commid, kAnswer.head.data(), 2);
  if (layout.is(kSignalLost))
    ConsolePrint(
        "%s出现信号丢失或接收的卫星少于３颗的情况，时间为%04d年%02d月%02d日%02d时%02d分%02d秒\n",
        kInHeadParser, time.Year, time.Month, time.Day, time.Hour, time.Min, time.Sec);
  if (layout.is(kDropped)) return false;
  if (layout.is(kOnTheMinute) && time.Sec != 0) return possible;
  Show(commid, layout, body);
  if (layout.is(kOnlyShown) || !HasGoodCheck(layout, message)) return false;
  if (!synchronised)
    ConsolePrint("commid=%d,卫星钟类型B1100,时钟同步异常\n", commid + 1);
  else if (possible && !layout.says('h'))
    port.date = time, port.dateHeard = TimeEx2();
  else if (possible && meters::TakesTime(commid))
    ClockProcessData(port, layout.says('D') ? time : OfDateHeard(port, time), local);
  return possible;
}

// --- playing one ---

// What is queued is only which of the type's layouts is due. The time is read when it leaves.
void FindNextProvShanghaiRidaCommand(int commid, GPSCLOCKPORTPARAM& port) {
  if (!CheckPollCmdBufEmpty(commid)) return;
  const auto layouts = LayoutsOf(port.GpsClock);
  if (std::ranges::count(layouts, kNever, &Layout::written) == std::ssize(layouts))
    return DebugPrint(kUnsupported);
  const auto chosen = std::ranges::find_if(layouts, [&](const Layout& layout) {
    return layout.written == kAlways || layout.written == port.CurControlChar ||
           (layout.written == kByLength && static_cast<int>(layout.length) == port.iLen);
  });
  if (chosen == layouts.end()) return;
  auto row = static_cast<BYTE>(chosen - layouts.begin());
  if (chosen->head.ends_with(kTimeKind)) {
    const BYTE kind = port.SpaceByte;
    port.SpaceByte = kind == kDateKind ? kTimeKind : kind + 1;
    if (kind != kTimeKind && kind != kDateKind) return;
    if (kind == kDateKind) ++row;
  }
  Queue(commid, &row, 1);
}

// Nobody's answer is awaited, but what has left stays in its buffer until the next tick.
void SendCmdFromPollCmdBuf(int commid, const GPSCLOCKPORTPARAM& port) {
  static constexpr kit::SenderRules kRules{.urgentAwaitsAnswer = true};
  kit::Answered(commid);
  kit::SendNext(commid, TimeEx2(), kRules, [&](kit::Command& command, ByteWriter& line) {
    command.pause = 0;
    const auto layouts = LayoutsOf(port.GpsClock);
    DAY_TIME now{};
    if (!meters::Forwards(commid))
      line.bytes(command.frame);
    else if (command.frame[0] < layouts.size() && GetLocalTimeEx(&now))
      Write(line, layouts[command.frame[0]], now, port.CurControlChar, port.iLen);
  });
}

}  // namespace

void ClockReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = meters::NewBlock<GPSCLOCKPORTPARAM>(commid);
  if (port == nullptr || configbuf == nullptr || len <= 0) return;
  if (std::count(configbuf, configbuf + len, ',') == 0) return;
  meters::Settings items(commid, configbuf, len);
  port->dLastTime = TimeEx2();
  port->GpsClock = static_cast<BYTE>(items.number().number());
  port->iLen = items.number().number();
  port->iIsPrintTestInf = items.number().number() == 1;
  port->dTimeInterval = items.number().decimal();
  port->CurControlChar = StringToBYTE(items.text());
  const kit::Item holdOff = items.number();
  port->dCheckTime = holdOff ? holdOff.decimal() : kHoldOff;
}

void ClockReadConfig(int commid) { ClearAllCmdFromPollCmdBuf(commid); }

void ClockRecvData(int commid, unsigned char* buf, int len) {
  GPSCLOCKPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  auto layouts = LayoutsOf(port->GpsClock);
  if (layouts.empty()) return DebugPrint(kUnsupported);
  if (meters::Forwards(commid) && layouts[0].is(kAnswered)) layouts = {&kAnswer, 1};
  port->connection.forgetEnded(commid, port->collector);
  Found found;  // its length is told only when all of it is there
  port->collector.feed(
      buf, len, [&](kit::Bytes held) { return (found = Find(layouts, held)).length; },
      [&](kit::Bytes message) {
        return Hear(commid, *port, found, message) ? kit::Collector::kGood : kit::Collector::kBad;
      });
}

void ClockTimer(int commid) {
  GPSCLOCKPORTPARAM* port = PortOf(commid);
  if (port == nullptr) return;
  if (port->connection.forgetEnded(commid, port->collector)) return;
  if (meters::Forwards(commid)) FindNextProvShanghaiRidaCommand(commid, *port);
  SendCmdFromPollCmdBuf(commid, *port);
}

void ClockExit(int commid) { meters::DeleteBlock<GPSCLOCKPORTPARAM>(commid); }

extern constinit const FUNCTION_CALL ClockDriver = {
    .Account = "GPSCLOCK Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrClockProtocolInfo,
    .ReadProtocolConfig = ClockReadProtocolConfig,
    .ReadConfig = ClockReadConfig,
    .RecvData = ClockRecvData,
    .Timer = ClockTimer,
    .ProtocolExit = ClockExit,
    .Listens = true,
};
