// Reads: one response tells the objects of all headers of a request, in as many fragments as
// they need.
#include <algorithm>
#include <utility>

#include "base/log.h"
#include "drivers/dnp30/clock.h"
#include "drivers/dnp30/outstation/outstation.h"
#include "drivers/dnp30/outstation/served.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

using dnp3::ObjectHeader;
using dnp3::TypeOf;

// With so much waiting to be sent, nothing is added.
constexpr int kBusyBytes = 250;
constexpr int kLastIndex = 0xFFFF;
// Half a megabyte. A request can name the same points hundreds of times.
constexpr std::size_t kMostFragments = 256;
constexpr std::size_t kTimeBytes = 15;  // with their header

enum class Serve { kTable, kChanges, kEvents, kTime };

// What a read gets. Variation 0 leaves the choice to us.
struct SERVED {
  BYTE group;
  BYTE asked;
  BYTE answered;
  Serve how;
};
constexpr SERVED kServed[] = {
    {1, 0, 2, Serve::kTable},   {1, 1, 1, Serve::kTable},    {1, 2, 2, Serve::kTable},
    {2, 0, 1, Serve::kChanges}, {2, 1, 1, Serve::kChanges},  {2, 2, 2, Serve::kEvents},
    {20, 0, 1, Serve::kTable},  {20, 1, 1, Serve::kTable},   {20, 2, 2, Serve::kTable},
    {20, 5, 5, Serve::kTable},  {20, 6, 6, Serve::kTable},   {21, 0, 1, Serve::kTable},
    {21, 1, 1, Serve::kTable},  {21, 2, 2, Serve::kTable},   {21, 5, 5, Serve::kTable},
    {21, 6, 6, Serve::kTable},  {30, 0, 2, Serve::kTable},   {30, 2, 2, Serve::kTable},
    {30, 4, 4, Serve::kTable},  {32, 0, 2, Serve::kChanges}, {32, 2, 2, Serve::kChanges},
    {50, 1, 1, Serve::kTime},   {50, 2, 2, Serve::kTime},
};

PNT_KIND KindOfGroup(BYTE group) { return group < 20 ? PNT_DI : group < 30 ? PNT_PI : PNT_AI; }

// A header of a read request, with the points that it names.
struct RequestedObjects {
  ObjectHeader header;
  std::vector<std::pair<int, int>> ranges;
};

bool ReadRequested(ByteReader& in, RequestedObjects& asked) {
  const ObjectHeader& header = asked.header;
  if (!dnp3::ReadHeader(in, asked.header)) return false;
  if (header.prefix == 0) {
    if (!header.all && header.count != 0 && header.first <= kLastIndex)
      asked.ranges.emplace_back(
          header.first, std::min<std::uint64_t>(header.first + header.count - 1, kLastIndex));
    return true;
  }
  for (std::uint64_t i = 0; i < header.count; ++i) {
    const std::uint64_t index = in.number(header.prefix, false);
    if (!in.ok()) return false;
    if (index <= kLastIndex)
      asked.ranges.emplace_back(static_cast<int>(index), static_cast<int>(index));
  }
  return true;
}

class Reading {
 public:
  Reading(int commid, int index)
      : commid_(commid), index_(index), device_(Dnp30Port(commid)->m_pDevParam[index]) {
    takeBack();
  }

  // The objects of one header; the result holds the indications that concern them.
  WORD encode(const RequestedObjects& asked, ServedAnswer& answer) {
    const ObjectHeader& header = asked.header;
    if (GetPollCmdBufDataLen(commid_) >= kBusyBytes) {
      ConsolePrint("TIP_(%04d): commid=%d, send buf is not sent complete.\n", ProcessId(), commid_);
      return 0;
    }
    if (answer.parts().size() > kMostFragments) return IIN_OUT_OF_RANGE;
    if (header.group == 60) return encodeClass(header.variation, answer);
    if (header.group == 80) return IIN_PERFORMING;
    const auto* served = std::ranges::find_if(kServed, [&](const SERVED& row) {
      return row.group == header.group && row.asked == header.variation;
    });
    if (served == std::end(kServed)) return IIN_NO_OBJECT;
    const dnp3::ObjectType& type = *TypeOf(served->group, served->answered);
    switch (served->how) {
      case Serve::kTable: {
        ServedPoints points(commid_, KindOfGroup(header.group), device_);
        if (points.count() == 0) return IIN_NO_OBJECT;
        if (header.all) points.putAll(answer, type);
        for (const auto& [first, last] : asked.ranges) points.put(answer, type, first, last);
        break;
      }
      case Serve::kChanges:
        pointsOf(KindOfGroup(header.group)).putChanges(answer, type);
        break;
      case Serve::kEvents:
        PutEvents(commid_, index_, answer);
        break;
      case Serve::kTime: {
        if (!answer.holds(kTimeBytes)) answer.next();
        ByteWriter& out = answer.part().out;
        dnp3::PutHeader(out, type, dnp3::COUNT_16);
        const std::int64_t now = Dnp30SystemTimeConversion(device_.m_iOffset8Hour);
        out.u16le(1);
        dnp3::PutObject(out, type, {.time = static_cast<std::uint64_t>(now)});
        break;
      }
    }
    return 0;
  }

  WORD portIndications() const {
    WORD indications = 0;
    if (Dnp30ProvHaveClass1Data(commid_)) indications |= IIN_CLASS1;
    if (Dnp30ProvHaveClass2Data(commid_)) indications |= IIN_CLASS2;
    const kit::Period& clock = device_.sAskCheckTimeOfSlave;
    if (clock.ticks != 0 && clock.passed > clock.ticks) {
      ConsolePrint("TIP_(%04d): commid_%d dnp30 slave request check time.\n", ProcessId(), commid_);
      indications |= IIN_NEED_TIME;
    }
    return indications;
  }

  void send(ServedAnswer& answer, WORD indications) {
    auto& parts = answer.parts();
    BYTE sequence = device_.m_iALFrameNo;
    for (std::size_t i = 0; i < parts.size(); ++i) {
      ServedAnswer::Part& part = parts[i];
      BYTE control = CTRL_CONFIRM | sequence;
      if (i == 0) control |= CTRL_FIRST;
      if (i + 1 == parts.size()) control |= CTRL_LAST;
      BYTE room[kMostResponse];
      ByteWriter fragment(room, sizeof room);
      fragment.u8(control).u8(FUNC_RESPONSE).u16le(indications);
      fragment.bytes(part.out.data(), part.out.size());

      if (HaveEvents(commid_))
        HeldBy(commid_).ahead.insert(part.told.digitals.begin(), part.told.digitals.end());
      part.told.line = commid_;
      part.told.station = index_;
      part.told.sequence = sequence;
      HeldBy(commid_).unconfirmed.push_back(std::move(part.told));
      Dnp30SendResponse(commid_, index_, {fragment.data(), fragment.size()});
      sequence = (sequence + 1) & 0x0F;
    }
  }

 private:
  ServedPoints pointsOf(PNT_KIND kind) const { return {commid_, kind, device_}; }

  WORD encodeClass(BYTE variation, ServedAnswer& answer) {
    switch (variation) {
      case 1:  // class 0
        pointsOf(PNT_AI).putAll(answer, *TypeOf(30, 2));
        pointsOf(PNT_DI).putAll(answer, *TypeOf(1, 2));
        return 0;
      case 2:
        return encodeClass1(answer);
      case 3:
        pointsOf(PNT_AI).putChanges(answer, *TypeOf(32, 2));
        return 0;
      case 4:
        if (device_.m_iFactoryAndVersion == 2) PutEvents(commid_, index_, answer);
        return 0;
      default:
        return IIN_NO_OBJECT;
    }
  }

  // Changes are told alone, and the events with the next read, whatever has moved since: one
  // contact that never rests would hold them back for ever.
  WORD encodeClass1(ServedAnswer& answer) {
    int& alone = device_.answers.changesAlone;
    const bool eventsToo = alone > 1;
    if (eventsToo) PutEvents(commid_, index_, answer);
    const bool changes = pointsOf(PNT_DI).putChanges(answer, *TypeOf(2, 1));
    if (!eventsToo && !changes) PutEvents(commid_, index_, answer);
    alone = HaveEvents(commid_) && !eventsToo && changes ? alone + 1 : 0;
    return 0;
  }

  // Whatever a master was told and didn't confirm is told again.
  void takeBack() {
    HELD& held = HeldBy(commid_);
    std::vector<SOE_DEF> events;
    for (const TOLD& told : std::exchange(held.unconfirmed, {})) {
      pointsOf(PNT_AI).takeBack(told.analogs);
      pointsOf(PNT_DI).takeBack(told.digitals);
      events.insert(events.end(), told.events.begin(), told.events.end());
    }
    held.events.insert(held.events.begin(), events.begin(), events.end());
  }

  const int commid_;
  const int index_;
  DNP30DEVPARAM& device_;
};

}  // namespace

bool Dnp30Read(int commid, int index, kit::Bytes objects) {
  // All of it is understood before a change or an event is taken for it.
  std::vector<RequestedObjects> headers;
  for (ByteReader in(objects); in.left() > 0;)
    if (!ReadRequested(in, headers.emplace_back())) return false;

  Reading reading(commid, index);
  ServedAnswer answer(Dnp30Port(commid)->m_pDevParam[index].answers.confirms);
  WORD indications = 0;
  for (const RequestedObjects& asked : headers) indications |= reading.encode(asked, answer);
  indications |= reading.portIndications();
  if (answer.empty())
    Dnp30MakeResponseOnlyIIN(commid, index, indications);
  else
    reading.send(answer, indications);
  return true;
}

void Dnp30Confirm(int commid, int index, BYTE sequence) {
  ANSWERS& answers = Dnp30Port(commid)->m_pDevParam[index].answers;
  answers.confirms = true;
  if (answers.changesAlone > 0) answers.changesAlone = 2;
  auto& unconfirmed = HeldBy(commid).unconfirmed;
  const auto told = std::ranges::find_if(unconfirmed, [&](const TOLD& each) {
    return each.line == commid && each.station == index && each.sequence == sequence;
  });
  if (told != unconfirmed.end()) unconfirmed.erase(told);
  if (answers.awaited != sequence) return;
  answers.awaited = -1;
  while (!answers.waiting.empty() && answers.awaited < 0) {
    const std::vector<BYTE> next = std::move(answers.waiting.front());
    answers.waiting.pop_front();
    Dnp30SendResponse(commid, index, next);
  }
}

BOOL Dnp30ProvHaveClass1Data(int commid) {
  if (!IsForwardingPort(commid)) return FALSE;
  return ServedTables(commid).DiChange != 0 || HaveEvents(commid);
}

BOOL Dnp30ProvHaveClass2Data(int commid) {
  return IsForwardingPort(commid) && ServedTables(commid).AiChange != 0;
}

BOOL Dnp30ProvHaveClass3Data(int) { return FALSE; }
