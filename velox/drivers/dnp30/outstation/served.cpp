#include "drivers/dnp30/outstation/served.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <set>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/source.h"
#include "drivers/dnp30/clock.h"
#include "point/eventqueue.h"
#include "point/known.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

using dnp3::Object;
using dnp3::ObjectType;

constexpr int kIndexBytes = 2;
constexpr int kCountHeader = 5;
constexpr int kRangeHeader = 7;
constexpr unsigned kNoSuchPoint = 0x30008;

WORD Word(int number) { return static_cast<WORD>(number); }

// Rounded to a whole number, and marked when 16 bits don't hold it. Version 2 knows no -32768.
void SetAnalog(Object& object, float value, int version) {
  const int whole = SaturatedTo<std::int32_t>(std::round(value));
  const int served = std::clamp(whole, version == 2 ? -32767 : -32768, 32767);
  if (served != whole) object.flags |= dnp3::FLAG_OVER_RANGE;
  object.value = static_cast<DWORD>(served);
}

// The event as an object; false, after a console line, for one that can't be told.
bool ToObject(int commid, int eightHours, const SOE_DEF& event, Object& object) {
  const int points = ServedTables(commid).DiNum;
  if (event.iPntNo < 0 || event.iPntNo >= points) {
    ConsolePrint("WARN(%04d): commid_%02d soepnt=%d dinum=%d, errno=0x%08x\n", ProcessId(), commid,
                 +event.iPntNo, points, kNoSuchPoint);
    return false;
  }
  // A board without a lasting clock begins in 1970, and a trip that a relay has kept may be dated
  // the day before.
  DAY_TIME local = event.SoeTime;
  const std::int64_t time = std::max<std::int64_t>(SystemTimeToMillseconds(&local, eightHours), 1);
  object = {.index = static_cast<std::uint32_t>(event.iPntNo),
            .time = static_cast<std::uint64_t>(time)};
  if ((event.bStatus & 1) != 0) object.flags |= dnp3::FLAG_STATE;
  return true;
}

}  // namespace

int ServedPort(int commid) {
  const int master = SioParam[commid].MasterPort;
  return IsForwardingPort(master) ? master : commid;
}

int ServedAnswer::fits(const ObjectType& type, int header, int index) {
  const std::size_t used = kSpare + static_cast<std::size_t>(header);
  const std::size_t room = part().out.room();
  if (room <= used) return 0;
  const std::size_t left = room - used;
  return static_cast<int>(type.packed() ? left * 8 : (left - 1) / (type.size() + index) + 1);
}

int ServedAnswer::takes(const ObjectType& type) {
  return confirmed_ ? std::numeric_limits<int>::max() : fits(type, kCountHeader, kIndexBytes);
}

template <class Put>
void ServedAnswer::putIndexed(const ObjectType& type, int count, Put&& put) {
  for (int done = 0; done < count;) {
    const int end = std::min(count, done + fits(type, kCountHeader, kIndexBytes));
    if (end == done) {
      next();
      continue;
    }
    dnp3::PutHeader(part().out, type, dnp3::INDEXED_16);
    part().out.u16le(Word(end - done));
    for (; done < end; ++done) put(part(), done);
  }
}

ServedPoints::ServedPoints(int commid, PNT_KIND kind, DNP30DEVPARAM& station)
    : commid_(commid), velox_(ServedTables(commid)), kind_(kind), station_(station) {
  const auto size = [](const void* table, int count) { return table != nullptr ? count : 0; };
  count_ = kind == PNT_AI   ? size(velox_.AiPtr, velox_.AiNum)
           : kind == PNT_DI ? size(velox_.DiPtr, velox_.DiNum)
                            : size(velox_.PiPtr, velox_.PiNum);
}

template <class Visit>
void ServedPoints::visit(int point, Visit&& visit) const {
  if (kind_ == PNT_AI)
    visit(ProvAiTable(velox_)[point]);
  else if (kind_ == PNT_DI)
    visit(ProvDiTable(velox_)[point]);
  else
    visit(ProvPiTable(velox_)[point]);
}

ServedPoints::~ServedPoints() {
  if (!walked_ || kind_ == PNT_PI) return;
  BYTE& port = kind_ == PNT_AI ? velox_.AiChange : velox_.DiChange;
  bool left = false;
  for (int point = 0; point < count_ && port != 0 && !left; ++point)
    visit(point, [&](const auto& record) { left = record.ChangeFlag != 0; });
  if (!left) port = 0;
}

Object ServedPoints::take(int point, TOLD& told) {
  Object object{.index = static_cast<std::uint32_t>(point), .flags = 0};
  walked_ = true;
  if (point >= count_) return object;
  const Object* const event = eventAhead(point);
  visit(point, [&](auto& record) {
    const BYTE change = std::exchange(record.ChangeFlag, BYTE{0});
    if (change == 0 || kind_ == PNT_PI || !station_.answers.tellsAgain(change == kToldBefore))
      return;
    (kind_ == PNT_AI ? told.analogs : told.digitals).push_back(Word(point));
    if (kind_ == PNT_DI && event == nullptr) HeldBy(commid_).last.erase(point);
  });
  const kit::Source source = kit::SourceOf(velox_, kind_, point);
  // Offline alone isn't enough: some outstations set no flags at all, and mean valid points.
  object.flags = source.valid ? dnp3::FLAG_ONLINE : dnp3::FLAG_COMM_LOST;
  if (kind_ == PNT_AI) {
    SetAnalog(object, source.scaled(), station_.m_iFactoryAndVersion);
  } else if (kind_ == PNT_DI) {
    if (event != nullptr ? event->state() != 0 : source.on()) object.flags |= dnp3::FLAG_STATE;
  } else {
    object.value = source.raw;
    object.time = static_cast<std::uint64_t>(Dnp30SystemTimeConversion(station_.m_iOffset8Hour));
  }
  return object;
}

void ServedPoints::putObjects(ServedAnswer::Part& part, const ObjectType& type, int first, int last,
                              bool indexed) {
  BYTE states = 0;
  for (int point = first; point <= last; ++point) {
    const Object object = take(point, part.told);
    if (indexed) part.out.u16le(Word(point));
    if (!type.packed()) {
      dnp3::PutObject(part.out, type, object);
      continue;
    }
    const int bit = (point - first) % 8;
    states = static_cast<BYTE>(states | object.state() << bit);
    if (bit < 7 && point < last) continue;
    part.out.u8(states);
    states = 0;
  }
}

void ServedPoints::put(ServedAnswer& answer, const ObjectType& type, int first, int last) {
  while (first <= last) {
    const int fits = answer.fits(type, kRangeHeader, 0);
    if (fits == 0) {
      answer.next();
      continue;
    }
    const int end = std::min(last, first + fits - 1);
    ByteWriter& out = answer.part().out;
    dnp3::PutHeader(out, type, dnp3::RANGE_16);
    out.u16le(Word(first)).u16le(Word(end));
    putObjects(answer.part(), type, first, end, false);
    first = end + 1;
  }
}

bool ServedPoints::putChanges(ServedAnswer& answer, const ObjectType& type) {
  const int most = answer.takes(type);
  int& next = kind_ == PNT_AI ? station_.answers.nextAnalog : station_.answers.nextDigital;
  std::vector<int> changed;
  walked_ = true;
  for (int i = 0; i < count_ && std::ssize(changed) < most; ++i) {
    const int point = (next + i) % count_;
    visit(point, [&](auto& record) {
      if (record.ChangeFlag != 0 && eventAhead(point) != nullptr) record.ChangeFlag = 0;
      if (record.ChangeFlag != 0) changed.push_back(point);
    });
  }
  if (!changed.empty()) next = std::ssize(changed) < most ? 0 : changed.back() + 1;
  answer.putIndexed(type, static_cast<int>(changed.size()), [&](ServedAnswer::Part& part, int i) {
    putObjects(part, type, changed[i], changed[i], true);
  });
  return !changed.empty();
}

std::vector<WORD> ServedPoints::invalid() const {
  std::vector<WORD> points;
  for (int point = 0; point < count_; ++point)
    if (!kit::SourceOf(velox_, kind_, point).valid) points.push_back(Word(point));
  return points;
}

bool ServedPoints::show(const Object& event) const {
  const kit::Source source = kit::SourceOf(velox_, kind_, static_cast<int>(event.index));
  return source.valid && source.on() == event.state();
}

bool ServedPoints::await(const Object& event) const {
  const kit::Source source = kit::SourceOf(velox_, kind_, static_cast<int>(event.index));
  return IsEventAhead(source.port, source.point);
}

// What the master has heard last, while the point's own state is still to follow. One that doesn't
// follow is told again.
const Object* ServedPoints::eventAhead(int point) const {
  if (kind_ != PNT_DI) return nullptr;
  const auto& last = HeldBy(commid_).last;
  const auto event = last.find(point);
  return event != last.end() && await(event->second) ? &event->second : nullptr;
}

void ServedPoints::mark(const std::vector<WORD>& points, Change change) {
  for (const int point : points) {
    if (point >= count_) continue;
    visit(point, [=](auto& record) {
      if (record.ChangeFlag != kChanged) record.ChangeFlag = change;
    });
    (kind_ == PNT_AI ? velox_.AiChange : velox_.DiChange) = 1;
  }
}

void TellInvalidPoints(int commid, DNP30PORTPARAM& port) {
  const bool there = port.m_sFirstValues.there(commid, TimeEx2(), {PNT_AI, PNT_DI});
  const bool told = std::exchange(port.m_bAllThere, there);
  if (told || !there || port.m_pDevParam.empty()) return;
  for (const PNT_KIND kind : {PNT_AI, PNT_DI}) {
    ServedPoints points(commid, kind, port.m_pDevParam.front());
    points.tellAgain(points.invalid());
  }
}

bool HaveEvents(int commid) {
  return ProvHaveSoeData(ServedPort(commid)) > 0 || !HeldBy(commid).events.empty();
}

void TellAgainBehindEvents(int commid, DNP30PORTPARAM& port) {
  auto& last = HeldBy(commid).last;
  if (last.empty() || port.m_pDevParam.empty() || HaveEvents(commid)) return;
  ServedPoints digitals(commid, PNT_DI, port.m_pDevParam.front());
  std::vector<WORD> again;
  std::erase_if(last, [&](const auto& told) {
    const auto& [point, event] = told;
    if (digitals.await(event)) return false;
    if (!digitals.show(event)) again.push_back(Word(point));
    return true;
  });
  digitals.tellAgain(again);
}

namespace {

void TellAgainBehind(const std::vector<Object>& events, int commid, DNP30DEVPARAM& station,
                     ServedAnswer& answer) {
  ServedPoints digitals(commid, PNT_DI, station);
  std::set<int>& ahead = HeldBy(commid).ahead;
  for (const ServedAnswer::Part& part : answer.parts())
    ahead.insert(part.told.digitals.begin(), part.told.digitals.end());
  std::set<int> left = ahead;  // only a point's last event counts
  std::vector<WORD> again;
  for (auto event = events.rbegin(); event != events.rend(); ++event)
    if (left.erase(static_cast<int>(event->index)) != 0 && !digitals.show(*event) &&
        !digitals.await(*event))
      again.push_back(Word(static_cast<int>(event->index)));
  digitals.tellAgain(again);
  if (!HaveEvents(commid)) ahead.clear();
  auto& last = HeldBy(commid).last;
  for (const Object& event : events) last[static_cast<int>(event.index)] = event;
  std::erase_if(last, [&](const auto& event) {
    return digitals.show(event.second) && !digitals.await(event.second);
  });
  for (const int point : again) last.erase(point);
}

}  // namespace

void PutEvents(int commid, int index, ServedAnswer& answer) {
  DNP30DEVPARAM& station = Dnp30Port(commid)->m_pDevParam[index];
  std::deque<SOE_DEF>& again = HeldBy(commid).events;
  const ObjectType& type = *dnp3::TypeOf(2, 2);
  // What isn't confirmed is kept, and the queue keeps the rest.
  const int most = std::min(answer.takes(type), kProvQueueSoes);
  std::vector<Object> objects;
  std::vector<std::optional<SOE_DEF>> told;  // those that are told again
  while (static_cast<int>(objects.size()) < most) {
    SOE_DEF event;
    const bool toldBefore = !again.empty();
    if (toldBefore) {
      event = again.front();
      again.pop_front();
    } else if (ProvAndDelGetSoeData(ServedPort(commid), &event) == 0) {
      break;
    }
    Object object;
    if (!ToObject(commid, station.m_iOffset8Hour, event, object)) continue;
    objects.push_back(object);
    told.push_back(station.answers.tellsAgain(toldBefore) ? std::optional(event) : std::nullopt);
  }
  answer.putIndexed(type, static_cast<int>(objects.size()), [&](ServedAnswer::Part& part, int i) {
    if (told[i]) part.told.events.push_back(*told[i]);
    part.out.u16le(Word(static_cast<int>(objects[i].index)));
    dnp3::PutObject(part.out, type, objects[i]);
  });
  TellAgainBehind(objects, commid, station, answer);
}
