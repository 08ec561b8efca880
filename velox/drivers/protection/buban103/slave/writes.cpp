// The master's generic writes, and of them those of settings. A write with confirmation goes to the
// relay's port and takes a write slot; the relay's word waits there for a class 1 poll, and the
// master's execution or abort takes the same way.
#include <cmath>

#include "base/log.h"
#include "base/text/format.h"
#include "drivers/protection/buban103/slave/slave.h"
#include "records/state.h"
#include "route/executing.h"

namespace buban103 {
namespace {

using Slot = PROV_FIXPARAM;

bool IsSettings(const GROUPINFO& group) {
  return group.m_iDataType == GROUP_SETTINGS || group.m_iDataType == GROUP_PLAIN_SETTINGS;
}

// A copy of the command as it is stored, so without the second byte of a wide address.
void ProvMakeASDU10YkYtResponsion(const Served& served, Octets asdu, bool good) {
  const bool prepared = Asdu{asdu}.inf() == iec103::kWritePrepare;
  asdu[2] = !good ? iec103::kWriteRefused : prepared ? iec103::kWriteConfirmed : iec103::kWrite;
  ProvMakeFrame(served.port, served.device.m_uchLinkAddr, ft12::kData, asdu);
}

// The relay that has a collecting port's setting point. Other drivers would misread the message.
const DEVDEF* RelayOf(int commid, int point) {
  Port* port = GetPortParamPtr(ExecutingPort(commid));
  return port != nullptr && kit::IsInCharge(port->commid) ? FindDevAddrFromFixPnt(*port, point)
                                                          : nullptr;
}

// The result may be in the slot before this returns. `goesOn`: with a write that is open.
void PassOn(const Served& served, const Slot& slot, DWORD function, Bytes values = {},
            bool goesOn = false) {
  PassMessage(served.port.commid, ExecutingPort(slot.uProvPort),
              {kPassedWrite, static_cast<DWORD>(slot.iProvPntNo), 0xFF, goesOn, function,
               static_cast<DWORD>(slot.iFixPntNo)},
              values);
}

// All its settings are one relay's.
bool Prepare(const Served& served, const Asdu& asdu, Slot& free) {
  Slot slot{.TransitorilyBuf = {asdu.bytes().begin(), asdu.bytes().end()},
            .bOpStep = Slot::kWriting};
  BYTE room[8 * iec103::kMostSets];
  ByteWriter values(room);
  const DEVDEF* relay = nullptr;
  iec103::SetWalk walk{asdu, kDialect};
  for (iec103::DataSet set; walk.next(set);) {
    const int setting = served.model().settingAt(asdu.firstGroup(), set.entry);
    const auto value = GetOneValueOfASDU10(set);
    const float number = value ? value->number().value_or(NAN) : NAN;
    if (set.number != 1 || set.kod != iec103::kActualValue || set.group != asdu.firstGroup() ||
        setting < 0 || !std::isfinite(number))
      return false;
    const kit::Source source = served.source(PNT_FIX, setting);
    const DEVDEF* owner = source.exists ? RelayOf(source.port, source.point) : nullptr;
    if (owner == nullptr || (relay != nullptr && owner != relay)) return false;
    if (relay == nullptr) slot.iFixPntNo = served.device.firstFix + setting;
    relay = owner;
    slot.uProvPort = source.port;
    slot.iProvPntNo = source.point;
    values.u32be(static_cast<DWORD>(source.point)).f32le(number);
  }
  if (relay == nullptr || walk.cut() != iec103::SetWalk::kWhole) return false;
  const bool goesOn = std::ranges::any_of(served.device.ProvFixParam, [&](const Slot& other) {
    return other.bOpStep == Slot::kWriting && other.uOpFlag != Slot::kBad &&
           other.uOpFlag != Slot::kBadTold && RelayOf(other.uProvPort, other.iProvPntNo) == relay;
  });
  free = std::move(slot);
  PassOn(served, free, kWriteSettings, {room, values.size()}, goesOn);
  return true;
}

// Every write that is open has been confirmed, and by the same relay.
bool Conclude(const Served& served, const Asdu& asdu) {
  auto& slots = served.device.ProvFixParam;
  const auto first = std::ranges::find(slots, Slot::kWriting, &Slot::bOpStep);
  const DEVDEF* relay =
      first != slots.end() ? RelayOf(first->uProvPort, first->iProvPntNo) : nullptr;
  const auto ready = [&](const Slot& slot) {
    return slot.bOpStep != Slot::kWriting ||
           (slot.uOpFlag == Slot::kGoodTold && RelayOf(slot.uProvPort, slot.iProvPntNo) == relay);
  };
  if (relay == nullptr || !std::ranges::all_of(slots, ready)) return false;
  const bool execute = asdu.inf() == iec103::kWriteExecute;
  first->bOpStep = execute ? Slot::kExecuting : Slot::kAborting;
  first->TransitorilyBuf.assign(asdu.bytes().begin(), asdu.bytes().end());
  first->uOpFlag = Slot::kWaiting;
  first->iOverTimeCnt = 0;
  for (Slot& slot : slots)
    if (slot.bOpStep == Slot::kWriting) slot = {};
  PassOn(served, *first, execute ? kExecuteWrite : kAbortWrite);
  return true;
}

bool Concludes(const Asdu& asdu) {
  return asdu.inf() == iec103::kWriteExecute || asdu.inf() == iec103::kWriteAbort;
}

// An execution or an abort without data sets names no group; it can only be about settings.
bool IsBare(const Asdu& asdu) {
  return Concludes(asdu) && asdu.size() == iec103::SetWalk::kFirstSet;
}

ft12::Answer ProvAsdu10JudgeWriteFix(const Served& served, const Asdu& asdu) {
  auto& slots = served.device.ProvFixParam;
  const auto free = std::ranges::find(slots, Slot::kFree, &Slot::bOpStep);
  if (free == slots.end()) return ft12::kNoData;
  const bool passed = Concludes(asdu)
                          ? Conclude(served, asdu)
                          : asdu.inf() == iec103::kWritePrepare && Prepare(served, asdu, *free);
  if (passed) return ft12::kYes;
  if (served.store(asdu.bytes(), 1) == nullptr) return ft12::kNo;
  // At once: a new write may come before this one is answered.
  if (Concludes(asdu)) slots = {};
  return ft12::kYes;
}

}  // namespace

ft12::Answer ProvJudgeGDprocess(const Served& served, const Asdu& asdu) {
  if (asdu.cot() != iec103::kWrite) return ft12::kNoData;
  if (IsBare(asdu)) return ProvAsdu10JudgeWriteFix(served, asdu);
  const GROUPINFO* group = served.model().group(asdu.firstGroup());
  if (group == nullptr) return ft12::kNoData;
  if (IsSettings(*group)) return ProvAsdu10JudgeWriteFix(served, asdu);
  if (!served.canStore()) return ft12::kNo;
  if (group->m_iDataType == GROUP_CONTROLS || group->m_iDataType == GROUP_DI)
    ProvJudgeAsdu10Ykyt(served, asdu);
  else
    served.store(asdu.bytes(), 1);
  return ft12::kYes;
}

// Of what is stored only a control can have gone well.
void ProvGDprocess(const Served& served, PROV_MASTERPARAM& request) {
  if (request.warning != nullptr)
    DebugPrint(Format("WARN(%04d): %s\n", ProcessId(), request.warning).c_str());
  ProvMakeASDU10YkYtResponsion(served, request.TransitorilyBuf, request.verdict == true);
  request = {};
}

Slot* WriteToReport(const Served& served) {
  for (Slot& slot : served.device.ProvFixParam)
    if (slot.uOpFlag == Slot::kGood || slot.uOpFlag == Slot::kBad) return &slot;
  return nullptr;
}

void ProvWriteFixPl1Data(const Served& served) {
  Slot& slot = *WriteToReport(served);
  const bool good = slot.uOpFlag == Slot::kGood;
  ProvMakeASDU10YkYtResponsion(served, slot.TransitorilyBuf, good);
  if (slot.bOpStep == Slot::kWriting)
    slot.uOpFlag = good ? Slot::kGoodTold : Slot::kBadTold;
  else
    slot = {};
}

void Buban103WriteFixIsOverTime(const Served& served) {
  const int limit = static_cast<int>(served.port.m_iRetryConstTimeOffline2 / kTick);
  for (Slot& slot : served.device.ProvFixParam) {
    if (slot.bOpStep == Slot::kFree || slot.iOverTimeCnt++ < limit) continue;
    slot.iOverTimeCnt = 0;
    if (slot.uOpFlag == Slot::kWaiting)
      slot.uOpFlag = Slot::kBad;
    else if (slot.uOpFlag >= Slot::kGoodTold)
      slot = {};
  }
}

// A result that comes after its time-out changes nothing: the master may have been told.
void Buban103ProvMakeVeloxCmd(Port& port, const PROTECTCONTENTHEAD& result) {
  const DWORD function = result.uFuncCode;
  const Slot::Step step = function == kWriteSettings  ? Slot::kWriting
                          : function == kExecuteWrite ? Slot::kExecuting
                                                      : Slot::kAborting;
  if (step == Slot::kAborting && function != kAbortWrite) return;
  for (PROVDEVDEF& device : port.m_psProvDev)
    for (Slot& slot : device.ProvFixParam)
      if (slot.bOpStep == step && slot.uOpFlag == Slot::kWaiting &&
          slot.iFixPntNo == static_cast<int>(result.uReserved)) {
        slot.uOpFlag = result.cCPUNo == 1 ? Slot::kGood : Slot::kBad;
        return;
      }
}

}  // namespace buban103
