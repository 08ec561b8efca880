// Events of GE relays. Both models count them, and the count tells which are new. Those that a
// relay held before the gateway started aren't read.
#include <strings.h>

#include <charconv>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "drivers/modbus/families/relays/reply.h"
#include "records/state.h"

namespace {

// Kept for each pair of port and device. The number of events read also decides which register is
// asked for next, so it may move only when events have been received or given up.
struct F650EVENTS {
  WORD m_iF650EventNum = 0;  // that have been read
  FirstCount first;

  WORD nextRegister() const {
    // As a WORD this is 0xFD00. Each event moves the address by one, although it is answered with
    // kEventRegisters registers: after 5 events the next address is 0xFD05.
    constexpr int kFirst = -768;
    return static_cast<WORD>(kFirst + m_iF650EventNum);
  }
};
constexpr int kEventRegisters = 7;

// A line of the event file, field by field.
class Fields {
 public:
  // Keeps only a view, so the line's text must outlive this object.
  explicit Fields(std::string_view line) : rest_(line) {}

  bool ok() const { return ok_; }  // every end was found
  std::string_view upTo(char end) {
    const std::size_t at = rest_.find(end);
    // Once an end is missing, ok_ stays false and all later fields are empty. A caller can
    // therefore read a whole line and check once.
    ok_ = ok_ && at != std::string_view::npos;
    if (!ok_) return {};
    const std::string_view field = rest_.substr(0, at);
    rest_.remove_prefix(at + 1);
    return field;
  }
  int number(char end, int base = 10) {
    const std::string_view field = upTo(end);
    // Text without leading digits leaves 0, and ok() doesn't tell, since it watches only the ends.
    int value = 0;
    std::from_chars(field.data(), field.data() + field.size(), value, base);
    return value;
  }

 private:
  std::string_view rest_;
  bool ok_ = true;
};

BYTE MonthNamed(std::string_view name) {
  static constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                            "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  const auto* const month = std::ranges::find_if(kMonths, [&](const char* known) {
    // The length is checked first because the comparison reads three characters from a view that
    // has no closing zero. An unknown name gives 13.
    return name.size() == 3 && ::strncasecmp(known, name.data(), 3) == 0;
  });
  return static_cast<BYTE>(month - kMonths + 1);
}

// SHORT_EVENT,12,Jan 05 2021 10:11:12.345678,1A2B,...
void ReadEventLine(int commid, const MODBUSDEVDEF& relay, L90COUNTS& log, std::string_view line) {
  // Headings and other lines aren't events and mustn't raise the count.
  if (line.find("FORMAT") != line.npos || line.find("SHORT_EVENT") == line.npos) return;
  Fields fields(line);
  fields.upTo(',');
  fields.upTo(',');
  if (!fields.ok()) return;
  // One that can't be read counts too, or it would be asked for again and again.
  ++log.m_iAlreadyReadEventNum;
  DAY_TIME time{};
  time.Month = MonthNamed(fields.upTo(' '));
  time.Day = static_cast<BYTE>(fields.number(' '));
  time.Year = static_cast<WORD>(fields.number(' '));
  time.Hour = static_cast<BYTE>(fields.number(':'));
  time.Min = static_cast<BYTE>(fields.number(':'));
  time.Sec = static_cast<BYTE>(fields.number('.'));
  // The fraction is in microseconds: 345678 becomes 345 milliseconds.
  time.mSec = static_cast<WORD>(fields.number(',') / 1000);
  // The cause is hexadecimal: 1A2B is 6699. FindPoint looks for it together with 1.
  const int cause = fields.number(',', 16);
  if (!fields.ok() || log.first.hasTwinTold(commid, log.m_iAlreadyReadEventNum, time)) return;
  if (const int point = FindPoint(relay, cause, 1); point >= 0)
    ReportBeginning(commid, relay, point, time, {});
  else
    ConsolePrint("event value %d(%04X) 没有对应的\n点\n", cause, static_cast<unsigned>(cause));
}

}  // namespace

// Clearing over_ makes the next count be handled as a first one again. Once TwinSends() has been
// true, looksBack_ stays set, so that count goes through the second half of take().
void FirstCount::lookForTwin() {
  if (GetFendTxdFlag() > 0) return;
  over_ = false;
  looksBack_ |= TwinSends();
}

bool FirstCount::isOver(std::int64_t total) {
  if (total < before_) before_ = 0;  // its log was cleared
  return over_;
}

// The very first count passes for read, which skips what the relay already held. Later calls go on
// from the number read, but at most kBehindTwin events back: with 500 counted and 480 read,
// reading starts at 480 or at 500 - kBehindTwin, whichever is greater. A number read above the
// total belongs to an earlier count and is taken as 0.
std::int64_t FirstCount::take(std::int64_t total, std::int64_t read) {
  over_ = true;
  before_ = total;
  if (!std::exchange(looksBack_, true)) return total;
  return std::max(total - kBehindTwin, read <= total ? read : 0);
}

bool FirstCount::hasTwinTold(int commid, std::int64_t number, const DAY_TIME& time) const {
  // Only events up to the total seen by take() can have been told by the twin; later ones are new
  // whatever their time.
  return number <= before_ && kit::MayBeOld(commid, time, true);
}

void ModbusF650SOEDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr int kMostEvents = 17;  // of one read
  const RelayReply reply(port);
  if (!reply.holds(3, 2)) return;
  auto& events = kit::OfPair<F650EVENTS>(commid, device);
  auto& [read, first] = events;
  const WORD count = reply.word(3);
  if (!first.isOver(count)) {
    ConsolePrint("1.启动后第一次读取事件数%d\n", count);
    read = static_cast<WORD>(first.take(count, read));
  }
  // A count that fell pulls the number read down with it. Had 50 been read and the relay now
  // counts 3, event 4 is still noticed.
  if (count <= read) {
    read = count;
    return;
  }
  ConsolePrint("2.有新的事件产生，事件数%d,读取事件\n", count - read);
  ModbusEntry entry(GROUP_PE, 0, port.devices[device].m_u8DevAddr);
  entry.u8(3).u16be(events.nextRegister());
  // 17 events make 119 registers, and 18 would pass the 125 that one Modbus read allows. Of 20 new
  // events 3 wait for the next count, as the number read grows only when the reply comes.
  entry.u16be(static_cast<WORD>(kEventRegisters * std::min(count - read, kMostEvents)));
  entry.queue(commid, kit::kPoll);
}

void F650Events(int commid, MODBUSPORTPARAM& port, int device) {
  auto& events = kit::OfPair<F650EVENTS>(commid, device);
  if (port.pending.address != events.nextRegister()) return;  // they were asked for twice
  TakeProtectionEvents(commid, port, device, [&](const DAY_TIME& time) {
    return events.first.hasTwinTold(commid, events.m_iF650EventNum + 1, time);
  });
  const std::size_t come = ReplyData(port).size() / (2 * kEventRegisters);
  // Raised only after the events were taken, because the check above works with the old number. A
  // reply of 42 bytes adds 3.
  events.m_iF650EventNum = static_cast<WORD>(events.m_iF650EventNum + come);
}

void F650Refused(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr BYTE kNoSuchRegisters = 2;
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  auto& events = kit::OfPair<F650EVENTS>(commid, device);
  // Registers that don't exist would be asked for again at every count, so their events are given
  // up: 35 registers skip 5 events. After another error the number stays, and they are asked for
  // again.
  if (port.pending.group == GROUP_PE && port.pending.address == events.nextRegister() &&
      RelayReply(port).byte(2) == kNoSuchRegisters)
    events.m_iF650EventNum =
        static_cast<WORD>(events.m_iF650EventNum + port.pending.count / kEventRegisters);
}

void TendF650(int commid, MODBUSPORTPARAM&, int device) {
  kit::OfPair<F650EVENTS>(commid, device).first.lookForTwin();
}

void ModbusL90SOEDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  if (!reply.isRead() || !reply.holds(3, 4)) return;
  MODBUSDEVDEF& relay = port.devices[device];
  auto& files = relay.own<DEVL90CFG>();
  auto& log = kit::OfPair<L90COUNTS>(commid, device);
  const std::int64_t total = log.m_iTotalEventNum = reply.dword(3);
  log.m_iEventNum = reply.holds(7, 4) ? reply.dword(7) : total;
  // The relay may have started to count anew, or have lost events that weren't read.
  std::int64_t& read = log.m_iAlreadyReadEventNum;
  if (!log.first.isOver(total)) read = log.first.take(total, read);
  // Keeps the number read within what the relay still holds. With 1000 counted and 200 held, 700
  // becomes 800 and 1200 becomes 1000. The inner min keeps the lower bound from falling below
  // zero.
  read = std::clamp(read, total - std::min(log.m_iEventNum, total), total);
  // One file at a time: while another transfer runs only the counts are updated, and a later count
  // starts this one.
  if (files.m_iL90FileTransferFlag != DEVL90CFG::kNone) return;
  if (read == total) {
    // The log is cleared only when all of it has been read, and exchange sees to it that a full
    // log is answered with one request.
    if (std::exchange(log.full, false))
      MakeModbusCommand4(commid, GROUP_PECLS, static_cast<BYTE>(relay.m_u8DevAddr), kit::kCommand);
    return;
  }
  relay.followUps.m_iReadL90EventFlag = 1;
  files.m_iL90FileTransferFlag = DEVL90CFG::kEvents;
  files.position = 0;
  files.moved = TimeEx2();
}

void ModbusL90EventRangeDataProcess(int, MODBUSPORTPARAM& port, int device) {
  if (RelayReply(port).byte(2) >= 4) port.devices[device].followUps.m_iReadL90EventRangeFlag = 1;
}

void L90Acknowledged(int commid, MODBUSPORTPARAM& port, int device) {
  if (port.pending.group == GROUP_GEEVENT) ModbusL90EventRangeDataProcess(commid, port, device);
  if (port.pending.group != GROUP_PECLS) return;
  auto& log = kit::OfPair<L90COUNTS>(commid, device);
  // The relay's count starts anew after the clearing, so all three numbers go back together.
  log.m_iEventNum = log.m_iAlreadyReadEventNum = log.m_iTotalEventNum = 0;
}

// The block's place in the file, its length, and its text. Zeroes fill the last one.
void ModbusL90PeDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr std::size_t kLongestRest = 255;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& files = relay.own<DEVL90CFG>();
  auto& log = kit::OfPair<L90COUNTS>(commid, device);
  if (!reply.isRead() || files.m_iL90FileTransferFlag != DEVL90CFG::kEvents) return;
  // A gap would join halves of different lines, so the transfer ends. Lines read before it stay
  // counted.
  if (!IsNextL90Block(relay, reply)) return EndL90Transfer(relay);
  const kit::Bytes block = reply.bytes(9, reply.word(7));

  // A line may be split between blocks, so the rest of the last one goes in front. At the file's
  // start an old rest is dropped.
  std::string text = reply.dword(3) == 0 ? std::string() : files.m_szRemain;
  text.append(block.begin(), std::ranges::find(block, 0));
  std::string_view rest = text;
  // The character before each line feed is cut off with it, as lines end with CR and LF. What has
  // no line feed yet stays in rest.
  for (std::size_t end; (end = rest.find('\n')) != rest.npos; rest.remove_prefix(end + 1))
    if (end != 0) ReadEventLine(commid, relay, log, rest.substr(0, end - 1));
  files.m_szRemain = rest.substr(0, kLongestRest);

  // Zeroes fill only the last block, so a reply that ends with another byte means that more
  // follows.
  if (port.reply.back() != 0) return;
  // Only remembered here; ModbusL90SOEDataProcess asks for the clearing once every event has been
  // read.
  log.full = relay.map->clearEventsAt <= log.m_iTotalEventNum;
  EndL90Transfer(relay);
}

bool ModbusIsSoeTimeMoreOneDay(const std::tm* time) {
  if (time == nullptr) return false;
  // A tm counts years from 1900 and months from 0, and the time of day plays no part.
  const DAY_TIME day = RelayTime(time->tm_year + 1900, time->tm_mon + 1, time->tm_mday, 0, 0, 0);
  return ModbusIsSoeTimeMoreOneDay2(&day);
}

bool ModbusIsSoeTimeMoreOneDay2(const DAY_TIME* time) {
  static constexpr BYTE kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  // The month is an index into kDays below, so one like the 13 of MonthNamed must stop here.
  if (time == nullptr || time->Month < 1 || time->Month > 12) return false;
  const DAY_TIME now = LocalNow();
  if (time->Year != now.Year)
    return time->Month == 12 && time->Day == 31 && now.Month == 1 && now.Day == 1;
  if (time->Month != now.Month && time->Month + 1 != now.Month) return false;
  const int days = now.Day - time->Day;
  return days + (days < 0 ? kDays[time->Month - 1] : 0) <= 1;
}
