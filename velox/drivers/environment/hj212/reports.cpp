// The reporting station: the port's analogs under the codes of its first device, every cycle and
// at the top of every hour. Nothing waits for the platform's answer. An hour that ends while the
// platform is away is told when it is back.
#include <chrono>
#include <cmath>
#include <deque>

#include "base/debugtext.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/environment/hj212/port.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace hj212 {
namespace {

using Groups = std::vector<std::string>;  // of a data area, where semicolons part them

constexpr WORD kPause = 1000;
constexpr int kLatestSecond = 55;  // of the minute in which the hour is reported
// The bits of Flag.
constexpr int kAsksAnswer = 1, kInPackets = 2, kEdition2017 = 4;
// The standard allows a packet 1024 bytes, of which the fields before the data take up to 130.
constexpr std::size_t kPacketData = 890;
constexpr std::size_t kMostHours = 7 * 24;
// Seconds. A connection that ends at once, as that of a proxy whose platform is off, would take
// kept hours along.
constexpr double kHolds = 5;

struct Factor {
  std::string code;
  std::string value;
  const char* flag;  // N normal, B the instrument can't be reached
};

struct Message {
  std::string fields;  // all before Flag
  int flag = kEdition2017;
  std::string time;  // DataTime, which opens the data of every packet; or nothing
  Groups groups;

  std::string segment(const std::string& packet, const std::string& data) const {
    return fields + Format("Flag=%d;", flag | (packet.empty() ? 0 : kInPackets)) + packet +
           "CP=&&" + time + (time.empty() || data.empty() ? "" : ";") + data + "&&";
  }
};

std::vector<Factor> FactorsOf(int commid, const HJ212DEVDEF& device) {
  std::vector<Factor> factors(std::min<std::size_t>(kit::ServedCount(commid, PNT_AI), kMostCodes));
  for (std::size_t i = 0; i < factors.size(); ++i) {
    const kit::Source source = kit::SourceOf(commid, PNT_AI, static_cast<int>(i));
    const bool number = std::isfinite(source.value);
    factors[i] = {i < device.m_sCommandConfig.size() ? device.m_sCommandConfig[i] : "",
                  Format("%f", number ? static_cast<double>(source.value) : 0),
                  source.valid && number ? "N" : "B"};
  }
  return factors;
}

std::string SecondOf(const DAY_TIME& t) {
  return Format("%04d%02d%02d%02d%02d%02d", t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec);
}

std::string HourBefore(const DAY_TIME& t) {
  using namespace std::chrono;
  const sys_days today = year(t.Year) / t.Month / t.Day;
  const year_month_day date = today - days(t.Hour == 0 ? 1 : 0);
  return Format("%04d%02u%02u%02d0000", int{date.year()}, unsigned{date.month()},
                unsigned{date.day()}, (t.Hour + 23) % 24);
}

std::string FieldsOf(const HJ212DEVDEF& device, const DAY_TIME& now, const std::string& command) {
  return "QN=" + SecondOf(now) + Format("%03d", now.mSec) + ";ST=" + device.m_u8ST +
         ";CN=" + command + ";PW=" + device.m_u8PW + ";MN=" + device.m_u8DevAddr + ";";
}

// The groups in as few data areas of that size as will hold them; at least one.
Groups Joined(const Groups& groups, std::size_t most) {
  Groups areas(1);
  for (const std::string& group : groups) {
    if (areas.back().size() + 1 + group.size() > most) areas.emplace_back();
    areas.back() += (areas.back().empty() ? "" : ";") + group;
  }
  return areas;
}

// One frame if it fits; else numbered packets, all of them or none.
void Queue(int commid, const Message& message) {
  const auto queue = [commid](const std::string& segment) {
    return environment::QueueReport(commid, kit::BytesOf(FrameOf(segment)), kPause);
  };
  const std::string whole = message.segment("", Joined(message.groups, std::string::npos)[0]);
  if (whole.size() <= kLongestSegment) {
    queue(whole);
    return;
  }
  const Groups areas = Joined(message.groups, kPacketData - message.time.size());
  PutTogether(commid, kit::kAtOnce, [&] {
    for (std::size_t i = 0; i < areas.size(); ++i)
      if (!queue(message.segment(Format("PNUM=%zu;PNO=%zu;", areas.size(), i + 1), areas[i])))
        return false;
    return true;
  });
}

void MakeProvHJ212Command(int commid, const HJ212DEVDEF& device, const DAY_TIME& now) {
  Message message;
  message.fields = FieldsOf(device, now, device.m_u8CN);
  for (const Factor& f : FactorsOf(commid, device))
    message.groups.push_back(f.code + "-Rtd=" + f.value + "," + f.code + "-Flag=" + f.flag + "," +
                             f.code + "-SampleTime=" + SecondOf(now));
  Queue(commid, message);
}

// The hour's "average" is the value at its end.
Message HourOf(int commid, const HJ212DEVDEF& device, const std::string& hour) {
  Message message;
  message.flag |= kAsksAnswer;
  message.time = "DataTime=" + hour;
  for (const Factor& f : FactorsOf(commid, device))
    message.groups.push_back(f.code + "-Avg=" + f.value + "," + f.code + "-Flag=" + f.flag);
  return message;
}

void MakeProvHJ212HourCommand(int commid, const HJ212DEVDEF& device, const DAY_TIME& now,
                              Message hour) {
  UdpSendDebug("MakeProvHJ212HourCommand Start ...", kDebugProtocol);
  hour.fields = FieldsOf(device, now, "2061");
  Queue(commid, hour);
}

// Of a pair either line may tell them, and the one in use keeps them.
struct Hours {
  std::deque<Message> kept;
  std::string last;  // the last one that was kept
};

// A board without a battery begins in 1970.
bool MayKeep(int commid, const DAY_TIME& now) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  return port.OpenFlag != kPortOpen && port.CurrentPort == commid && GetFendTxdFlag() > 0 &&
         now.Year > 1970;
}

void EndHour(int commid, HJ212PORTDEF& port, const DAY_TIME& now, bool tells) {
  auto& [kept, last] = kit::OfPair<Hours>(commid, 0);
  std::string hour = HourBefore(now);
  if (hour == port.hourTold || hour == last || !(tells || MayKeep(commid, now))) return;
  Message message = HourOf(commid, port.devices[0], hour);
  (tells ? port.hourTold : last) = std::move(hour);
  if (tells) return MakeProvHJ212HourCommand(commid, port.devices[0], now, std::move(message));
  kept.push_back(std::move(message));
  if (kept.size() > kMostHours) kept.pop_front();
}

// One at a time, when nothing else waits: two long ones have no room in the queue.
void TellKeptHour(int commid, HJ212PORTDEF& port, const DAY_TIME& local, double now) {
  auto& kept = kit::OfPair<Hours>(commid, 0).kept;
  if (SioParam[commid].OpenFlag != kPortOpen) port.away = now;
  if (kept.empty() || !kit::Passed(now, port.away, kHolds) || !environment::MayReport(commid))
    return;
  MakeProvHJ212HourCommand(commid, port.devices[0], local, std::move(kept.front()));
  kept.pop_front();
}

}  // namespace

void FindNextProvHJ212Command(int commid, HJ212PORTDEF& port, double now) {
  const DAY_TIME local = LocalNow();
  const bool heard = port.firstValues.there(commid, now, {PNT_AI});
  const bool tells = environment::MayReport(commid);
  if (tells && port.realTime.due(now)) MakeProvHJ212Command(commid, port.devices[0], local);
  if (local.Min == 0 && (heard || local.Sec >= kLatestSecond)) EndHour(commid, port, local, tells);
  TellKeptHour(commid, port, local, now);
}

}  // namespace hj212
