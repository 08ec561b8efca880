// A response on its way into the point image.
#include <algorithm>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/dnp30/clock.h"
#include "drivers/dnp30/master/master.h"
#include "records/state.h"

namespace {

using dnp3::Kind;
using dnp3::Object;
using dnp3::ObjectType;

constexpr std::int64_t kMinute = 60000;
constexpr BYTE kRelative = 2;  // bytes of a relative time

struct PointWriter {
  int commid;
  int index;
  DNP30DEVPARAM& device;
  mutable int undated = 0;  // events so far that came without a time

  static int At(const kit::Share& points, const Object& object) {
    return points.at(static_cast<int>(object.index));
  }

  void state(const ObjectType& type, const Object& object) const {
    const int point = At(device.digitals, object);
    if (object.unknown()) kit::MarkInvalid(commid, PNT_DI, point, 1);
    if (!object.online()) return;
    if (type.time == 0) {
      kit::WriteState(commid, point, object.state());
      if (!dnp3::TellsChanges(type.group)) device.m_bStatesBehind = false;
      return;
    }
    DAY_TIME time{};
    if (!timeOf(type, object, time)) return;
    kit::WriteEvent(commid, point, object.state(), time, kit::kByItself);
    if (device.m_bSoeEqualChangeDi)
      kit::WriteState(commid, point, object.state());
    else
      device.m_bStatesBehind = true;
  }

  // A relative time counts from the common time of occurrence, or from this minute when the
  // outstation has sent none.
  bool timeOf(const ObjectType& type, const Object& object, DAY_TIME& time) const {
    const std::int64_t count = static_cast<std::int64_t>(object.time);
    const std::int64_t now = TimeMillisconds();
    if (type.time != kRelative)  // some have no clock, and two events of one moment count as one
      return count != 0 ? Dnp30TimeConversion(time, count, device.m_iOffset8Hour)
                        : Dnp30TimeConversion(time, now + undated++, 0);
    return Dnp30TimeConversion(time,
                               device.m_sAbsoluteSoeTime.value_or(now - now % kMinute) + count, 0);
  }

  void counter(const ObjectType& type, const Object& object) const {
    const int point = At(device.counters, object);
    // The frozen counter shares the running one's point, and outstations that freeze tell both.
    const bool frozen = type.group == 21 || type.group == 23;
    if (!frozen) device.m_running.insert(point);
    if (frozen && (object.unknown() || device.m_running.contains(point))) return;
    if (object.unknown()) return kit::MarkInvalid(commid, PNT_PI, point, 1);
    const DWORD before = type.kind == Kind::kCounterStep ? kit::CountOf(commid, point) : 0;
    kit::WriteRaw(commid, PNT_PI, point, before + object.value);
  }

  void analog(const Object& object) const {
    const int point = At(device.analogs, object);
    // One that doesn't fit comes as the greatest number that does.
    if (object.unknown() || (object.flags & dnp3::FLAG_OVER_RANGE) != 0)
      kit::MarkInvalid(commid, PNT_AI, point, 1);
    else
      kit::WriteRaw(commid, PNT_AI, point, object.value);
  }

  // False when an object is cut short.
  bool useAll(ByteReader& in, const dnp3::ObjectHeader& header, const ObjectType& type) const {
    const auto read = [&] {
      return dnp3::ReadObjects(in, header, type, [&](const Object& object) { use(type, object); });
    };
    if (!dnp3::TellsChanges(header.group)) return read();
    const auto storing = kit::BroughtBy(commid, index).changes();
    return read();
  }

  void use(const ObjectType& type, const Object& object) const {
    switch (type.kind) {
      case Kind::kState:
        return state(type, object);
      case Kind::kCounter:
      case Kind::kCounterStep:
        return counter(type, object);
      case Kind::kAnalog:
        return analog(object);
      case Kind::kControl:
        return Dnp30AnswerYkytAck(commid, index, object.index, YKCONBLOCK::Read(object.bytes));
      case Kind::kTime:
        return Dnp30Process_G50(commid, index, object);
      case Kind::kCommonTime:
        device.m_sAbsoluteSoeTime = object.time == 0 ? TimeMillisconds()
                                                     : static_cast<std::int64_t>(object.time) +
                                                           device.m_iOffset8Hour * kEightHours;
        return;
      case Kind::kDelay:
        Dnp30MakeWriteTime(commid, index, kit::kPoll, object.value * 1000);
        return;
      case Kind::kDelayMs:
        Dnp30MakeWriteTime(commid, index, kit::kPoll, object.value);
        return;
      case Kind::kOutput:
      case Kind::kIndications:
      case Kind::kOther:
      case Kind::kOtherPairs:
        return;
    }
  }
};

void UseObjects(ByteReader& in, const PointWriter& points) {
  dnp3::ObjectHeader header;
  while (in.left() > 0 && dnp3::ReadHeader(in, header) && !header.all) {
    points.device.m_bTold |= !dnp3::TellsChanges(header.group);
    const ObjectType* type = dnp3::TypeOf(header.group, header.variation);
    if (type == nullptr) return;
    if (points.useAll(in, header, *type)) continue;
    if (type->kind == Kind::kControl) YKCONBLOCK::PrintCutShort();
    return;
  }
}

// An outstation that doesn't know a control refuses it by its indications alone. And only a control
// block has a status of its own: other objects are refused so, or obeyed.
void AnswerWithoutBlock(int commid, DNP30DEVPARAM& device, kit::Bytes fragment, WORD indications) {
  constexpr BYTE kControlBlock = 12;
  DNP30DEVPARAM::REQUESTED& request = device.m_requested[fragment[0] & 0x0F];
  if (fragment[1] != FUNC_RESPONSE || request.state != DNP30DEVPARAM::REQUESTED::kHasLeft) return;
  const bool refused = (indications & (IIN_NO_FUNCTION | IIN_NO_OBJECT | IIN_OUT_OF_RANGE)) != 0;
  if (refused || device.bYkGroup != kControlBlock)
    Dnp30EndControl(commid, device, request, !refused);
}

// An outstation that has just started may have no values yet, and some never have any.
void AskAgain(DNP30DEVPARAM& device) {
  constexpr BYTE kClasses = 60, kClass0 = 1;
  constexpr double kFirstRest = 5;
  for (CMDPOLLING& poll : device.sCmdPolling) {
    const BYTE last =
        poll.bGroup == kClasses ? std::max(poll.bVariation, kClass0) : poll.bVariation;
    if ((poll.bGroup << 8 | last) != device.m_iRead) continue;
    const DWORD rest = std::max(2 * poll.rest, kit::Period::TicksOf(kFirstRest));
    poll.rest = device.m_bTold ? 0 : std::min(rest, poll.period.ticks);
    poll.again = !device.m_bTold;
  }
}

}  // namespace

void Dnp30Response(int commid, int index, kit::Bytes fragment) {
  DNP30DEVPARAM& device = Dnp30Port(commid)->m_pDevParam[index];
  ByteReader in(fragment);
  in.skip(2);
  const WORD indications = in.u16le();
  if (!in.ok()) return;
  device.m_sIIN = indications;
  // What it told before may have changed unheard. Some never clear these.
  const WORD lost = indications & (IIN_RESTART | IIN_EVENTS_LOST);
  if ((lost & ~std::exchange(device.m_sLost, lost)) != 0) Dnp30MakePollsDue(device);

  // The same response once more, though nothing was asked: its confirmation got lost. Or a copy of
  // the request was answered. Counters that come in steps must not move twice.
  const bool answers = fragment[1] == FUNC_RESPONSE && (fragment[0] & CTRL_FIRST) != 0;
  const bool late = answers && Dnp30IsLate(commid, device, fragment[0] & 0x0F);
  const bool repeated =
      (late || !device.m_bAsked) && std::ranges::equal(fragment, device.m_sLastResponse);
  device.m_bAsked = false;
  if (repeated) return;
  device.m_sLastResponse.assign(fragment.begin(), fragment.end());

  if ((fragment[0] & CTRL_FIRST) != 0) {
    device.m_running.clear();
    device.m_bTold = false;
  }
  {
    kit::BroughtPoints& book = kit::BroughtBy(commid, index);
    const bool again = fragment[1] == FUNC_RESPONSE && device.m_iRead >= 0;
    const auto storing = again ? book.by(device.m_iRead) : book.changes();
    UseObjects(in, {commid, index, device});
  }
  if (fragment[1] == FUNC_RESPONSE && (fragment[0] & CTRL_LAST) != 0 && !late &&
      std::exchange(device.m_bReadsValues, false))
    AskAgain(device);
  AnswerWithoutBlock(commid, device, fragment, indications);
}
