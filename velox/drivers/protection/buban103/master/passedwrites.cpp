// A master station's write of settings, which a forwarding port has passed on: to the relay, and
// the relay's word back. These messages name the relay by one of its setting points.
#include "base/time/xtime.h"
#include "drivers/protection/buban103/master/master.h"

namespace buban103 {
namespace {

void Report(Port& port, VELOXPROVPARAM& slot, DWORD function, bool success) {
  const VELOXPROVPARAM asked = std::exchange(slot, {});
  AgeSlots(port, TimeEx2());
  PassMessage(port.commid, asked.m_iVeloxCommid,
              {kPassedResult, asked.iPntNo, 0xFF, success, function, asked.iProvPnt});
}

// None when a point is another device's, or can't hold its value.
std::vector<Octets> WritesOf(const DEVDEF& device, Bytes values) {
  std::vector<Octets> sets;
  for (ByteReader in{values}; in.left() >= 8;) {
    const auto point = static_cast<int>(in.u32be());
    if (!device.hasSetting(point)) return {};
    const DBINFO& entry = device.model->settings[point - device.firstFix];
    const auto set = PackOneValueIntoPackage(entry, {.type = 0, .value = in.f32le()});
    if (!set || !entry.generic()) return {};
    sets.push_back(*set);
  }
  return PackWrites(device, sets);
}

// Of a write that the relay has yet to confirm.
VELOXPROVPARAM* SlotOf(Port& port, const DEVDEF& device) {
  auto& slots = port.linkOf(device).m_sVeloxCmdParam;
  const auto slot = std::ranges::find_if(slots, [&](const VELOXPROVPARAM& one) {
    return one.device == &device && one.unconfirmed > 0;
  });
  return slot == slots.end() ? nullptr : &*slot;
}

// Behind a confirmed write somebody else may have written, or selected a breaker. Then its master
// hears that it has failed, and it never comes into force, nor does what he adds to it.
bool HoldsOnly(Held& held, int writer) {
  const bool own = held.write == writer;
  if (own && !held.controls.any()) return true;
  if (own || held.write == Held::kNothing) held.write = Held::kNobodys;
  return false;
}

}  // namespace

void Buban103MakeVeloxCmd(Port& port, const kit::ProtectCommand& command) {
  const PROTECTCONTENTHEAD head = command.head;
  DEVDEF* device = FindDevAddrFromFixPnt(port, static_cast<int>(head.uAddr));
  VELOXPROVPARAM* slot = device ? FreeSlot(port, *device, Port::kForwardingSide) : nullptr;
  if (slot == nullptr) return;
  *slot = {device, command.link, TimeEx2(), head.uReserved, head.uAddr};
  port.uVeloxCmdFlag = Port::kForwardingSide;
  bool queued = false;
  if (head.uFuncCode == kWriteSettings) {
    EndFirstInterrogation(port, *device);
    const bool goesOn = head.cCPUNo == 1;
    std::vector<Octets> asdus;
    if (goesOn ? HoldsOnly(HeldBy(port, *device), command.link) : ForgetOthersWrites(port, *device))
      asdus = WritesOf(*device, command.data);
    slot->unconfirmed = static_cast<int>(asdus.size());
    queued = QueueTogether(port, *device, asdus);
    if (queued) HeldBy(port, *device).write = command.link;
  } else if (head.uFuncCode == kAbortWrite) {
    queued = FinishWrite(port, *device, false);
  } else if (head.uFuncCode == kExecuteWrite) {
    queued = HoldsOnly(HeldBy(port, *device), command.link) && FinishWrite(port, *device, true);
  }
  if (!queued) Report(port, *slot, head.uFuncCode, false);
}

// A write of two frames has succeeded when the relay has confirmed both.
void Buban103WriteAckFIXGDprocess(Port& port, DEVDEF& device, const Asdu& asdu) {
  VELOXPROVPARAM* slot = SlotOf(port, device);
  if (slot == nullptr || asdu.size() < kShortestSettings) return;
  const bool success = asdu.cot() != iec103::kWriteRefused;
  if (!success) HeldBy(port, device).write = Held::kNobodys;  // the parts that it has taken
  if (!success || --slot->unconfirmed <= 0) Report(port, *slot, kWriteSettings, success);
}

void FailPassedWrites(Port& port, DEVDEF& device) {
  if (port.uVeloxCmdFlag != Port::kForwardingSide) return;
  for (VELOXPROVPARAM& slot : port.linkOf(device).m_sVeloxCmdParam)
    if (slot.device == &device && slot.unconfirmed > 0) {
      HeldBy(port, device).write = Held::kNobodys;
      Report(port, slot, kWriteSettings, false);
    }
}

void Buban103WriteFIXGDprocess(Port& port, const DEVDEF& device, const Asdu& asdu) {
  // Only about the last execution or abort, and not about what the master has written since.
  VELOXPROVPARAM asked;
  auto& slots = port.linkOf(device).m_sVeloxCmdParam;
  for (const VELOXPROVPARAM& slot : slots)
    if (slot.device == &device && slot.unconfirmed == 0 &&
        slot.m_sVeloxCmdStartTime > asked.m_sVeloxCmdStartTime)
      asked = slot;
  if (asked.device == nullptr) return;
  for (VELOXPROVPARAM& slot : slots)
    if (slot.device == &device && slot.m_sVeloxCmdStartTime <= asked.m_sVeloxCmdStartTime)
      slot = {};
  Report(port, asked, asdu.inf() == iec103::kWriteExecute ? kExecuteWrite : kAbortWrite,
         asdu.cot() != iec103::kWriteRefused);
}

}  // namespace buban103
