/*
 * Keeps events in rings of fixed size, one kind for single points and one for each forwarding
 * port, where the newest event pushes out the oldest when there is no room. EventRing serves them
 * all; it works on a copy of the ring's three numbers and writes them back after each change, so
 * every call builds a fresh one. Events for a port that may not tell its master yet wait in an
 * Untold list. Each access to a port's queue, even a mere count, first moves over what may leave
 * that list, which keeps the events in order.
 */
#include "point/eventqueue.h"

#include <array>
#include <cstring>
#include <map>
#include <utility>

#include "base/log.h"
#include "point/pointimage_kinds.h"
#include "point/pointimage_writes.h"
#include "point/untold.h"
#include "records/state.h"

namespace {

// One ring over any of the four records that hold events. They all start with the same
// three numbers: events held, oldest, next free.
template <class EVENT>
class EventRing {
 public:
  // Without a record or slots the numbers stay 0, so held() is 0 and the slots must not be
  // touched.
  EventRing(void* record, EVENT* slots, int room) : record_(record), slots_(slots), room_(room) {
    if (usable()) std::memcpy(&head_, record, sizeof head_);
  }

  bool usable() const { return record_ && slots_; }
  int held() const { return head_.held; }
  bool full() const { return head_.held >= room_; }
  // Doesn't look whether there is one: in an empty ring this is a place with old content.
  EVENT& oldest() { return slots_[head_.front]; }

  // False when the oldest event had to give way. An empty ring begins at its first place again:
  // memory that no burst has needed stays untouched.
  bool put(const EVENT& event) {
    if (head_.held == 0) head_.front = head_.rear = 0;
    slots_[head_.rear] = event;
    head_.rear = (head_.rear + 1) % room_;
    // Asked before the count changes, so it means that there was no room. With room 4, held 4 and
    // front and rear both 1, the new event overwrites place 1, both move to 2 and held stays 4.
    const bool lost = full();
    if (lost)
      head_.front = (head_.front + 1) % room_;
    else
      ++head_.held;
    keep();
    return !lost;
  }

  // Only for a ring that holds something, or the count would become negative.
  void drop() {
    head_.front = (head_.front + 1) % room_;
    --head_.held;
    keep();
  }

 private:
  // Must match the start of all four records: three 32-bit numbers in this order.
  struct HEAD {
    std::int32_t held = 0;
    std::int32_t front = 0;
    std::int32_t rear = 0;
  };
  // Writes these numbers alone; the rest of the record, such as its pointer to the slots, stays as
  // it is.
  void keep() { std::memcpy(record_, &head_, sizeof head_); }

  void* record_;
  EVENT* slots_;
  int room_;
  HEAD head_;
};

EventRing<SOE_DEF> RingOf(SOE_DATA_BUFF_DEF* ring) {
  return {ring, ring ? ring->ptrSoeData : nullptr, kPointRingEvents};
}
EventRing<SOA_DEF> RingOf(SOA_DATA_BUFF_DEF* ring) {
  return {ring, ring ? ring->ptrSoaData : nullptr, kPointRingEvents};
}

// Of each port, behind its queue.
std::map<int, Untold<SOE_DEF>> UntoldSoes;
std::map<int, Untold<SOA_DEF>> UntoldSoas;

// The IEC 61850 server shows its clients' next reports in reserve, too, and forgets them there.
bool TellsMaster(int port) {
  return IsSendDatatoPort(port) || DriverOf(port).Role == ROLE_IEC61850_SERVER;
}

// Masters ask for their events. Clouds are told, one of a point in a second.
double SecondsToTell(int port) {
  return DriverOf(port).Connections == CONNECTIONS_FRAMEWORK ? 30 : 5;
}

// In reserve, and behind others that do.
template <class EVENT>
bool MustWait(int port, const EVENT& event, Untold<EVENT>& untold) {
  // An event goes straight to the queue only when nothing older waits; otherwise it would
  // overtake. If three waited and two found room, a new one lines up behind the third.
  if (TellsMaster(port) && untold.empty()) return false;
  untold.keep(event, SecondsToTell(port));
  return true;
}

// With those that have waited for this unit, as far as there is room.
template <class EVENT>
EventRing<EVENT> Filled(int port, EventRing<EVENT> queue, std::map<int, Untold<EVENT>>& waiting) {
  // Before the map is used, whose operator[] would create an entry for the port.
  if (!queue.usable()) return queue;
  Untold<EVENT>& untold = waiting[port];
  while (const EVENT* event = untold.next(TellsMaster(port))) {
    // A full queue keeps its events and the others go on waiting, unless they are overdue: then
    // each pushes out the oldest in the queue, without a warning.
    if (queue.full() && !untold.isOverdue()) break;
    // Copied before drop(), as the pointer belongs to the list.
    queue.put(*event);
    untold.drop();
  }
  return queue;
}

EventRing<SOE_DEF> SoeQueueOf(int port) {
  // A port without a record gets a ring that isn't usable, and the functions below then return 0.
  if (!IsVeloxPtr(port)) return {nullptr, nullptr, kProvQueueSoes};
  PROV_SOE_DEF& queue = SioParam[port].m_psVelox->ProvSoeBuf;
  return Filled(port, EventRing(&queue, queue.ptrProvSoe, kProvQueueSoes), UntoldSoes);
}
EventRing<SOA_DEF> SoaQueueOf(int port) {
  if (!IsVeloxPtr(port)) return {nullptr, nullptr, kProvQueueEvents};
  PROV_SOA_DEF& queue = SioParam[port].m_psVelox->ProvSoaBuf;
  return Filled(port, EventRing(&queue, queue.ptrProvSoa, kProvQueueEvents), UntoldSoas);
}

// The count includes the event that is copied. At 0, `out` is left as it was.
template <class EVENT>
int Peek(EventRing<EVENT> ring, EVENT* out) {
  if (!ring.usable() || !out || ring.held() == 0) return 0;
  *out = ring.oldest();
  return ring.held();
}

// Returns the count from before the removal: 3, 2, 1 and then 0 for three events, so a reader can
// loop until 0.
template <class EVENT>
int Take(EventRing<EVENT> ring, EVENT* out) {
  const int held = Peek(ring, out);
  if (held) ring.drop();
  return held;
}

// A reader marks the oldest event first and asks for marked events afterwards.
template <class EVENT>
int HaveMarked(BYTE firstflag, EventRing<EVENT> ring) {
  if (!ring.usable()) return 0;
  // The mark belongs to the event, not to the ring: once that one is taken, the next one's own
  // flag decides. In an empty ring the mark lands in a free place, which the next put overwrites,
  // and the answer is still 0.
  if (firstflag) ring.oldest().bHaveDataFlag = 1;
  return ring.oldest().bHaveDataFlag ? ring.held() : 0;
}

// The ring of a point in the port's own table; forwarding digital points have one too.
SOE_DATA_BUFF_DEF* SoeRingOf(int port, int point) {
  // A collecting port's points are looked up at its master.
  if (IsCollecting(port)) port = MasterOf(port);
  if (!IsVeloxPtr(port)) return nullptr;
  const BYTE* record = StoredPoint(*KindOf(PNT_DI), port, point, 0);
  if (!record) return nullptr;
  // The two kinds of port store different records, so the cast must follow the kind of the port
  // after the step to its master.
  return IsForwarding(port) ? reinterpret_cast<const PROV_DI_PNT*>(record)->SoeDataBuff
                            : reinterpret_cast<const DI_DEF*>(record)->SoeDataBuff;
}
SOA_DATA_BUFF_DEF* SoaRingOf(int port, int point) {
  if (IsCollecting(port)) port = MasterOf(port);
  // Unlike digital points, analog ones have a ring in collecting ports only.
  if (!IsCollecting(port)) return nullptr;
  const BYTE* record = StoredPoint(*KindOf(PNT_AI), port, point, 0);
  return record ? reinterpret_cast<const AI_DEF*>(record)->SoaDataBuff : nullptr;
}

}  // namespace

int WriteSoeDataToBuff(int commid, int pointno, SOE_DATA_BUFF_DEF* ring, const SOE_DEF* event) {
  if (!ring || !event) {
    VLOG("WriteSoeDataToBuff: commid = %d, point = %d failed\n", commid + 1, pointno + 1);
    return 0;
  }
  if (!RingOf(ring).put(*event))
    VLOG(
        "WARN(%04d): WriteSoeDataBuff is overflow(commid = %d, point = %d, ptrSoe->iPntNo = %d, "
        "max=%d).\n",
        ProcessId(), commid + 1, pointno + 1, event->iPntNo + 1, kPointRingEvents);
  // Read from the record, which put() has updated by now. It stays at kPointRingEvents once the
  // ring is full.
  return ring->iSoeNum;
}

int WriteSoaDataToBuff(SOA_DATA_BUFF_DEF* ring, const SOA_DEF* event) {
  if (!ring || !event) return 0;
  if (!RingOf(ring).put(*event))
    ConsolePrint("WARN(%04d): WriteSoaDataBuff is overflow(max=%d).\n", ProcessId(),
                 kPointRingEvents);
  return ring->iSoaNum;
}

int GetSoeDataFromBuff(SOE_DATA_BUFF_DEF* ring, SOE_DEF* out) { return Peek(RingOf(ring), out); }
int GetSoaDataFromBuff(SOA_DATA_BUFF_DEF* ring, SOA_DEF* out) { return Peek(RingOf(ring), out); }

int GetAndDelSoeDataFromBuff(SOE_DATA_BUFF_DEF* ring, SOE_DEF* out) {
  if (!ring || !out) {
    DebugPrint("GetAndDelSoeDataFromBuff failed");
    return 0;
  }
  // When nothing was held the caller's event is cleared, so that it can't take an earlier one for
  // new.
  const int held = Take(RingOf(ring), out);
  if (!held) {
    *out = {};
    ConsolePrint("GetAndDelSoeDataFromBuff SoeNum = %d\n", held);
  }
  return held;
}

int GetAndDelSoaDataFromBuff(SOA_DATA_BUFF_DEF* ring, SOA_DEF* out) {
  const int held = Take(RingOf(ring), out);
  // Clears like its SOE counterpart, but reports nothing.
  if (!held && ring && out) *out = {};
  return held;
}

int HaveSoeDataFromBuff(BYTE firstflag, SOE_DATA_BUFF_DEF* ring) {
  return HaveMarked(firstflag, RingOf(ring));
}
int HaveSoaDataFromBuff(BYTE firstflag, SOA_DATA_BUFF_DEF* ring) {
  return HaveMarked(firstflag, RingOf(ring));
}

int GetSoeDataFromBuff1(int port, int point, SOE_DEF* out) {
  return GetSoeDataFromBuff(SoeRingOf(port, point), out);
}
int GetAndDelSoeDataFromBuff1(int port, int point, SOE_DEF* out) {
  return GetAndDelSoeDataFromBuff(SoeRingOf(port, point), out);
}
int HaveSoeDataFromBuff1(BYTE firstflag, int port, int point) {
  SOE_DATA_BUFF_DEF* ring = SoeRingOf(port, point);
  // For the trace only; the answer comes from the call below, which also copes with a null ring.
  if (ring && !firstflag && !RingOf(ring).oldest().bHaveDataFlag)
    DebugPrint("HaveSoeDataFromBuff3");
  return HaveSoeDataFromBuff(firstflag, ring);
}
// Whether the point has a ring at all, not whether events are in it.
int UseSoeDataFromBuff1(int port, int point) { return SoeRingOf(port, point) != nullptr; }

int GetSoaDataFromBuff1(int port, int point, SOA_DEF* out) {
  return GetSoaDataFromBuff(SoaRingOf(port, point), out);
}
int GetAndDelSoaDataFromBuff1(int port, int point, SOA_DEF* out) {
  return GetAndDelSoaDataFromBuff(SoaRingOf(port, point), out);
}
int HaveSoaDataFromBuff1(BYTE firstflag, int port, int point) {
  return HaveSoaDataFromBuff(firstflag, SoaRingOf(port, point));
}
int UseSoaDataFromBuff1(int port, int point) { return SoaRingOf(port, point) != nullptr; }

int ProvWriteSoeData(int provport, const SOE_DEF* event) {
  // Fetching the queue moves the waiting events first, so MustWait sees only those that found no
  // room or may not go yet.
  auto queue = SoeQueueOf(provport);
  if (!queue.usable() || !event) return 0;
  // The count returned is that of the queue; the event that has just been put aside isn't in it.
  if (MustWait(provport, *event, UntoldSoes[provport])) return queue.held();
  static std::array<bool, kMaxPorts> overrun;  // told, until the queue has been empty again
  bool& told = overrun[provport];
  // A queue that overruns by five events loses five but logs one line. The next line can come only
  // after a write has found the queue empty.
  if (queue.held() == 0) told = false;
  if (!queue.put(*event) && !std::exchange(told, true))
    VLOG("WARN(%04d): port%02d: its master leaves more than %d events, the oldest are lost.\n",
         ProcessId(), provport + 1, kProvQueueSoes);
  return queue.held();
}

int ProvWriteSoaData(int provport, const SOA_DEF* event) {
  auto queue = SoaQueueOf(provport);
  if (!queue.usable() || !event) return 0;
  if (MustWait(provport, *event, UntoldSoas[provport])) return queue.held();
  // Here each lost event is reported, but on the console.
  if (!queue.put(*event))
    ConsolePrint("WARN(%04d): port%02d ProvSoa is overflow(max=%d).\n", ProcessId(), provport + 1,
                 kProvQueueEvents);
  return queue.held();
}

// A place that becomes free here is filled from the waiting events at the next access, not by this
// call.
int ProvAndDelGetSoeData(int provport, SOE_DEF* out) { return Take(SoeQueueOf(provport), out); }
int ProvAndDelGetSoaData(int provport, SOA_DEF* out) { return Take(SoaQueueOf(provport), out); }
int ProvGetSoeData(int provport, SOE_DEF* out) { return Peek(SoeQueueOf(provport), out); }
int ProvGetSoaData(int provport, SOA_DEF* out) { return Peek(SoaQueueOf(provport), out); }
// Without the events that still wait, so 0 doesn't mean that nothing is left to tell.
int ProvHaveSoeData(int provport) { return SoeQueueOf(provport).held(); }
int ProvHaveSoaData(int provport) { return SoaQueueOf(provport).held(); }

// Drops what waits for both kinds of event; what is already in the port's queues stays there.
void ForgetUntold(int port) {
  UntoldSoes.erase(port);
  UntoldSoas.erase(port);
}
