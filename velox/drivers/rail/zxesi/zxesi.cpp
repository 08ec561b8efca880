// ZXESI: the client of a station's HTTP service, which tells its devices' states and its alarms in
// JSON.
//
// Two requests, each at its own period: for the states, and for the alarms of a window of time.
// They are HTTP/1.0, so a service may close the connection behind every answer. Each is therefore
// made only when its turn has come and the one before was answered, and the window moves on only
// when its alarms have arrived. The service dates them by its own clock, so windows overlap.
#include <cmath>
#include <cstdio>
#include <ctime>
#include <map>
#include <optional>
#include <vector>

#include "base/text/format.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/devices/rollcall.h"
#include "driverkit/devices/schedule.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/httpline.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/rail/railport.h"
#include "drivers/rail/zxesi/texts.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

const char* const gpStrZXESIConfigInfo[17] = {"*******ZXESI规约开始*******",
                                              "装置状态输入厂站端口号=0",
                                              "装置状态输入厂站起始点号=0",
                                              "离线重试时间=180",
                                              "判断装置离线时间=30",
                                              "初始化参数周期=300",
                                              "数据上送周期=300",
                                              "报警上送周期=60",
                                              "主机域名=station.example.com",
                                              "线路数量=1",
                                              "第1台装置id=1",
                                              "第1台装置name=",
                                              "......",
                                              "第n台装置线路号=n",
                                              "第n台装置电压过高阀值=236",
                                              "*******ZXESI规约结束*******",
                                              ""};

namespace {

using namespace zxesi;

enum Request : BYTE { kDeviceState = 1, kAlarmQuery = 2 };

constexpr WORD kPause = 100;          // ms
constexpr double kLongestWait = 30;   // seconds, for an answer
constexpr double kOverlap = 600;      // seconds; the service's clock may be that far behind
constexpr double kShortOverlap = 60;  // where older alarms mustn't come again
constexpr double kMemory = 1200;  // seconds, for alarms: a clock that is set brings old ones again
constexpr double kClosing = 0.5;  // seconds in which a service closes behind its answer
// After a long outage one answer holds all its alarms.
constexpr std::size_t kLongestAnswer = std::size_t{4} << 20;
constexpr kit::SenderRules kRules{.tag = 1, .shortest = 3, .countTimeouts = true};

struct ZXESIALARM {
  int deviceid = 0;
  int alarmcode = 0;
  bool operator==(const ZXESIALARM&) const = default;
};

// As the service tells it.
struct ToldAlarm {
  int device = 0, code = 0;
  std::string created;  // or nothing
  auto operator<=>(const ToldAlarm&) const = default;
};

// What has been told, over either line of a pair.
struct Told {
  double until = 0;                    // the next window starts there
  double earliest = 0;                 // no window starts before that
  std::map<ToldAlarm, double> alarms;  // when an answer has brought them last
};
Told& ToldOn(int commid) { return kit::OfPair<Told>(commid, 0); }

struct Period {
  double seconds = 0;
  double last = 0;
  bool due = false;

  void check(double now) {
    due = kit::Passed(now, last, seconds);
    if (due) last = now;
  }
};

struct ZXESIPORTDEF {
  int stationid = 0;
  std::string method, urlpath, alarmurlpath, m_szTemplateName;
  int center_state_pos = 0;  // the first device's point
  int center_state_point = 0;

  bool hasTemplate = false;
  kit::Table<ZXESIDEVDEF> devices;
  kit::Table<ZXESIALARM> alarms;
  int m_iStartPntNo = 0;  // of the alarms
  int points = 0;         // of the sections read so far

  Period states, query;
  std::optional<double> askedUntil;  // the end of the window that waits for its answer
  int iSendCmdIdx = 0;               // the request that was sent last
  double sentAt = 0, answeredAt = 0;
  kit::RollCall roll;
  kit::DeviceWatch service;  // as it tells states; alarms stay until they are told again
  kit::HttpLine line;
};
using Port = ZXESIPORTDEF;

// The service as the roll call wants it.
struct Service {
  Port& port;
  int devices() const { return 1; }
  kit::DeviceWatch& watch(int) { return port.service; }
};

// Of a row that stands for `run` entries: fill(entry, how many came before it).
template <class Entry, class Fill>
void FillRun(kit::Table<Entry>& table, const kit::Block& block, int run, Fill&& fill) {
  if (table.filled >= block.count) return;
  for (unsigned i = 0; run > 0 && table.filled < table.count(); --run)
    fill(table.rows[table.filled++], i++);
}

void ZXESIGetDeviceInfoData(Port& port, kit::Block& block, kit::Items row) {
  const int first = row.next().digits();
  const kit::Item run = row.next();
  FillRun(port.devices, block, run.empty() ? 1 : run.digits(),
          [&](ZXESIDEVDEF& device, unsigned i) { device.deviceid = static_cast<int>(first + i); });
}

void ZXESIGetInfoData(Port& port, kit::Block& block, kit::Items row) {
  const int device = row.next().digits();
  const int first = row.next().digits();
  const kit::Item run = row.next();
  FillRun(port.alarms, block, run.empty() ? 1 : run.digits(), [&](ZXESIALARM& alarm, unsigned i) {
    alarm = {device, static_cast<int>(first + i)};
  });
}

const kit::Section<Port> kSections[] = {
    {"DEVICES", kit::Lines::kRuns, ZXESIGetDeviceInfoData,
     [](Port& port, kit::Block& block) {
       port.devices.open(block);
       port.points += port.devices.count();
     }},
    {"ALARM", kit::Lines::kRuns, ZXESIGetInfoData,
     [](Port& port, kit::Block& block) {
       port.alarms.open(block);
       port.m_iStartPntNo = port.points;
       port.points += port.alarms.count();
     }},
};

// The windows go on evenly when this unit's clock is set.
std::string LocalText(double moment) {
  DAY_TIME time{};
  LocalTimeOf(static_cast<std::time_t>(TimeOfDay() - (TimeEx2() - moment)), 0, &time);
  return TimeText(time);
}

void InitJSONCommandBuffer(int commid, Port& port) {
  Told& told = ToldOn(commid);
  told.until = TimeEx2();
  told.earliest = told.until - kShortOverlap;
  port.center_state_point =
      port.center_state_pos != 0 ? 0 : port.alarms.count() + port.devices.count() - 1;
  ConsolePrint("centre statue point is %d\n", port.center_state_point);
  ClearAllCmdFromPollCmdBuf(commid);
}

void QueueRequest(int commid, const Port& port, Request kind, const std::string& body) {
  const bool get = port.method == "GET";
  const std::string& path = kind == kDeviceState ? port.urlpath : port.alarmurlpath;
  std::string text = (port.method.empty() ? "POST" : port.method) + " ";
  for (const char c : (path.empty() ? "/" : path) + (get ? "?" + body : ""))
    text += c == ' ' ? std::string_view("%20") : std::string_view(&c, 1);
  text += " HTTP/1.0\r\nContent-Type: application/x-www-form-urlencoded\r\n";
  text += get ? "\r\n" : Format("Content-Length: %zu\r\n\r\n", body.size()) + body;
  kit::Queue(commid, kit::kPoll, {kind}, kit::BytesOf(text), kPause);
}

void MakeZXESIDataPacket(int commid, const Port& port) {
  QueueRequest(commid, port, kDeviceState, "seqNo=" + SequenceNumber(LocalNow()));
}

void MakeZXESIAlarmQueryDataPacket(int commid, Port& port) {
  const double now = TimeEx2();
  QueueRequest(commid, port, kAlarmQuery,
               Format("seqNo=%s&stationId=%d&devId=&startTime=%s&endTime=%s",
                      SequenceNumber(LocalNow()).c_str(), port.stationid,
                      LocalText(ToldOn(commid).until).c_str(), LocalText(now).c_str()));
  port.askedUntil = now;
}

void FindNextZXESICommand(int commid, Port& port, double now) {
  if (Told& told = ToldOn(commid); GetFendTxdFlag() <= 0)
    told.until = told.earliest = now - kShortOverlap;  // the twin tells the rest
  if (!kit::IsOpen(commid) || !port.hasTemplate || GetFendTxdFlag() <= 0) return;
  if (!CheckPollCmdBufEmpty(commid)) return;
  // A request right behind an answer would be lost with a connection that is about to close.
  const double answerTime = SioParam[commid].m_psVelox->RetryTime;
  if (!kit::Passed(now, port.sentAt, answerTime) ||
      !kit::Passed(now, port.answeredAt, std::min(answerTime, kClosing)))
    return;
  if (!port.query.due) {
    port.states.check(now);
    port.query.check(now);
  }
  if (std::exchange(port.states.due, false))
    MakeZXESIDataPacket(commid, port);
  else if (std::exchange(port.query.due, false))
    MakeZXESIAlarmQueryDataPacket(commid, port);
}

// Services send numbers as texts, too.
std::optional<int> NumberOf(JsonView object, std::string_view key) {
  const JsonView value = object.exact(key);
  if (const auto text = value.text()) return kit::Item{*text, true}.number();
  return value.integer();
}

int FindDeviceByid(int deviceId, const Port& port) {
  const auto& rows = port.devices.rows;
  const auto found = std::ranges::find(rows, deviceId, &ZXESIDEVDEF::deviceid);
  return found == rows.end() ? -1 : static_cast<int>(found - rows.begin());
}

void ZXESIPortDeviceDataProcess(int commid, Port& port, JsonView answer) {
  port.roll.answered(TimeEx2(), 0, port.service);
  const auto storing = kit::BroughtBy(commid, 0).by(kDeviceState);
  if (const int centre = NumberOf(answer, "center_state").value_or(-1); centre >= 0)
    kit::WriteState(commid, port.center_state_point, centre == 1);
  for (const JsonView element : answer.exact("device_state").items()) {
    const auto id = NumberOf(element, "deviceId");
    const auto state = NumberOf(element, "state");
    if (!id || !state) continue;
    if (const int index = FindDeviceByid(*id, port); index >= 0)
      kit::WriteState(commid, port.center_state_pos + index, *state == 1);
  }
}

// The next window follows that one's end, if the answer has a list of alarms.
void ZXESIPortAlarmDataProcess(int commid, const Port& port, JsonView answer,
                               std::optional<double> end) {
  if (!answer.exact("rows").isArray()) return;
  const auto& known = port.alarms.rows;
  Told& told = ToldOn(commid);
  const double now = TimeEx2();
  for (const JsonView row : answer.exact("rows").items()) {
    const auto station = NumberOf(row, "stationId");
    const auto device = NumberOf(row, "devId");
    const auto code = NumberOf(row, "alarmCode");
    if (!station || !device || !code) continue;
    const auto found = std::ranges::find(known, ZXESIALARM{*device, *code});
    if (*station != port.stationid || found == known.end()) {
      ConsolePrint("not according config(deviceid=%d alarmcode=%d)\n", *device, *code);
      continue;
    }
    const JsonView date = row.exact("lastCreateTime");
    const bool isDated = !date.text().value_or("").empty() || date.number().value_or(0) != 0;
    const ToldAlarm alarm{*device, *code, isDated ? date.compact() : ""};
    // Without a date only the window tells it from the next one of its kind.
    if (!isDated && end) told.earliest = *end - kShortOverlap;
    if (!told.alarms.insert_or_assign(alarm, now).second) continue;
    const int point =
        port.m_iStartPntNo + static_cast<int>(found - known.begin()) + port.center_state_pos;
    kit::WriteState(commid, point, 1);
    kit::WriteEvent(commid, point, 1, LocalNow(), kit::kWhenAsked, {.ends = false});
  }
  std::erase_if(told.alarms, [&](const auto& alarm) {
    return alarm.second < now &&
           (alarm.first.created.empty() || kit::Passed(now, alarm.second, kMemory));
  });
  if (end) told.until = std::max(*end - kOverlap, told.earliest);
}

void ZXESIPortDataProcess(int commid, Port& port, const http::Message& response) {
  const std::optional<double> end = std::exchange(port.askedUntil, std::nullopt);
  port.answeredAt = TimeEx2();
  if (port.iSendCmdIdx == 0) return;
  if (!response.succeeded())
    return ConsolePrint("WARN(%04d): commid_%02d the service answers with status %d.\n",
                        ProcessId(), commid + 1, response.status);
  const Json answer = Json::Parse(response.body);
  if (!answer)
    std::fprintf(stderr, "Error before: %.8192s\n", Json::Unreadable(response.body).c_str());
  else if (port.iSendCmdIdx == kDeviceState)
    ZXESIPortDeviceDataProcess(commid, port, answer);
  else
    ZXESIPortAlarmDataProcess(commid, port, answer, end);
}

}  // namespace

void ZXESIReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  const auto seconds = [&](double usual) {
    const kit::Item item = items.next();
    return item.empty() ? usual : item.decimal();
  };
  items.skip(3);  // status port and point, which nothing shows, and the time between tries
  // A service may take its time for an answer.
  port->roll.offline = std::max(seconds(kLongestWait), kLongestWait);
  items.skip(1);
  port->stationid = items.next().number();
  items.skip(1);  // the host's name, which no request carries
  port->method = items.next().cut(4);
  items.skip(2);  // nor a user's name and password
  port->states.seconds = seconds(10);
  port->urlpath = items.next().cut(253);
  port->center_state_pos = std::min(items.next().number(), 0xFFFF);
  port->query.seconds = seconds(20);
  port->alarmurlpath = items.next().cut(64);
  port->m_szTemplateName = items.next().cut(64);
  port->line = {
      commid,
      {.kind = http::Kind::kResponses, .most = kLongestAnswer},
      [=](const http::Message& response) { ZXESIPortDataProcess(commid, *port, response); }};
}

void ZXESIReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->points = 0;
  port->hasTemplate =
      rail::ReadPortTemplate(commid, "ZXESI", port->m_szTemplateName, kSections, *port);
  InitJSONCommandBuffer(commid, *port);
}

void ZXESIRecvData(int commid, unsigned char* buf, int len) {
  if (Port* port = kit::BlockOf<Port>(commid)) port->line.receive(buf, len);
}

void ZXESITimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  port->line.tick(now);
  if (port->line.takeEnded()) {
    port->askedUntil.reset();
    port->sentAt = port->answeredAt = 0;
  }
  if (!kit::Forwards(commid)) {
    port->roll.call(commid, now, Service{*port});
    FindNextZXESICommand(commid, *port, now);
  }
  const double answerTime = std::max(+SioParam[commid].m_psVelox->RetryTime, 0.1);
  kit::SendNext(commid, now, kRules,
                [&](kit::Command& command, ByteWriter& line) {
                  port->iSendCmdIdx = command.tag[0];
                  port->sentAt = now;
                  if (port->iSendCmdIdx == kDeviceState)
                    port->roll.asked(now, 0, port->service, kDeviceState);
                  command.once = true;
                  command.waits = static_cast<int>(std::ceil(kLongestWait / answerTime));
                  line.bytes(command.frame);
                },
                {.lost = [&](const kit::Command&) {
                  // An answer that still came would be read as that of the next request.
                  CloseNetPort(commid, 0, 0, 0, "ZXESI", __LINE__);
                }});
}

void ZXESIExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL ZXESIDriver = {
    .Account = "JSON Client Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrZXESIConfigInfo,
    .ReadProtocolConfig = ZXESIReadProtocolConfig,
    .ReadConfig = ZXESIReadConfig,
    .RecvData = ZXESIRecvData,
    .Timer = ZXESITimer,
    .ProtocolExit = ZXESIExit,
};
