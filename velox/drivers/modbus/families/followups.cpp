/*
 * Does the work that a device's replies left behind, one piece a call. Reply handlers set flags
 * and counters in FOLLOWUPS; AskFollowUp takes the first flag that is set, in the order of kWork,
 * clears it and calls its function. That function asks for a group of registers or writes a
 * selector, so that the relay shows the next event. Reading a log of many events is thus a chain
 * over several turns, which ends when no flag is set again.
 */
#include "drivers/modbus/families/followups.h"

#include "base/log.h"
#include "drivers/modbus/device.h"
#include "drivers/modbus/master/requests.h"

namespace {

constexpr int kEpmEventRegisters = 11;
// Must stay a multiple of kEpmEventRegisters, 11 times 11, so that no block cuts an event in two.
constexpr int kEpmBlock = 121;  // registers of eleven events
// The end is exclusive: 2200 registers hold 200 events, which is 18 whole blocks and two events
// more.
constexpr int kEpmFirst = 4096, kEpmEnd = 6296;

// Request `index` of a group, before the regular ones.
template <MODBUSGROUP group, BYTE index = 0>
void Ask(int commid, MODBUSPORTPARAM& port, int i) {
  AskModbus(commid, port, i, group, kit::kCommand, index);
}

// Names the device by its address on the line, where Ask names it by its index.
template <MODBUSGROUP group>
void AskFirst(int commid, MODBUSPORTPARAM& port, int i) {
  MakeModbusCommand4(commid, group, static_cast<BYTE>(port.devices[i].m_u8DevAddr), kit::kCommand);
}

// Counts up from 1: with three events and none read, successive calls select 1, 2 and 3. The
// fourth sends nothing, and the chain ends.
void SelectGE345(int commid, MODBUSPORTPARAM& port, int i) {
  FOLLOWUPS& f = port.devices[i].followUps;
  const int read = f.m_iGE345ReadEvent++;
  if (f.m_iGE345EventNum - read <= 0) return;
  ConsolePrint("addr:%d,GE345设置事件号：%04X\n", port.devices[i].m_u8DevAddr,
               static_cast<unsigned>(f.m_iGE345ReadEvent));
  ModbusGESR345SetSelector(commid, f.m_iGE345ReadEvent, port, i);
}

// Counts down instead: with three events it selects 3, 2 and 1, and then sends nothing.
void SelectGE469(int commid, MODBUSPORTPARAM& port, int i) {
  FOLLOWUPS& f = port.devices[i].followUps;
  if (f.m_iGE469EventNum > 0) ModbusGE469SetSelector(commid, f.m_iGE469EventNum, port, i);
  --f.m_iGE469EventNum;
  ++f.m_iGE469ReadEvent;
}

// Counts up like SelectGE345, but writes the selector register of the GE469.
void SelectGE369(int commid, MODBUSPORTPARAM& port, int i) {
  FOLLOWUPS& f = port.devices[i].followUps;
  const int read = f.m_iGE369ReadEvent++;
  if (f.m_iGE369EventNum - read > 0) ModbusGE469SetSelector(commid, f.m_iGE369ReadEvent, port, i);
}

// Counts down to the event read before: with m_iGE750EventNum 5 and m_iGEReadEvent 3 it selects 5
// and 4.
void SelectGE750(int commid, MODBUSPORTPARAM& port, int i) {
  FOLLOWUPS& f = port.devices[i].followUps;
  if (f.m_iGE750EventNum - f.m_iGEReadEvent > 0)
    ModbusGE750SetSelector(commid, f.m_iGE750EventNum, port, i);
  --f.m_iGE750EventNum;
}

// The log is a ring of registers that is read in blocks, the last one shorter.
void ReadEPM5800M(int commid, MODBUSPORTPARAM& port, int i) {
  FOLLOWUPS& f = port.devices[i].followUps;
  // Asked for before the address and the size move on to the next block.
  Ask<GROUP_PE>(commid, port, i);
  f.m_iEPM5800MReadSoeAddr += kEpmBlock;
  // The overshoot carries on from the start of the ring: 6274 + 121 is 6395, which becomes 99 +
  // 4096 = 4195.
  if (f.m_iEPM5800MReadSoeAddr >= kEpmEnd)
    f.m_iEPM5800MReadSoeAddr = f.m_iEPM5800MReadSoeAddr % kEpmEnd + kEpmFirst;
  --f.m_iEPM5800MTotalNum;
  if (f.m_iEPM5800MTotalNum < 0) return;
  // When the count reaches 0, only the short block is left: four events are 44 registers.
  f.m_iEPM5800MReadSoeNum =
      f.m_iEPM5800MTotalNum > 0 ? kEpmBlock : kEpmEventRegisters * f.m_iEPM5800MSubNum;
  // Survives because AskFollowUp cleared the flag before this call. Without it the chain ends, as
  // it does once the count is negative.
  f.m_iEPM5800MSetSelectorFlag = 1;
}

void ReadSkk(int commid, MODBUSPORTPARAM& port, int i) {
  const FOLLOWUPS& f = port.devices[i].followUps;
  if (f.m_iSkkReadEvent < f.m_iSkkEventNum)
    makeModbusSKKFaultRecord(commid, f.m_iSkkReadEvent, port, i);
}

// A flag is cleared before its work is done; the work sets it again when more is to come.
constexpr struct {
  // The order of the rows is the priority: a later flag waits while an earlier one is set.
  BYTE FOLLOWUPS::*flag;
  void (*serve)(int commid, MODBUSPORTPARAM& port, int device);
} kWork[] = {
    {&FOLLOWUPS::m_iReadF650EventFlag, Ask<GROUP_PE>},
    {&FOLLOWUPS::m_ige345SetSelectorFlag, SelectGE345},
    {&FOLLOWUPS::m_iReadGE345EventFlag, Ask<GROUP_GEEVENT>},
    {&FOLLOWUPS::m_ige469SetSelectorFlag, SelectGE469},
    {&FOLLOWUPS::m_iReadGE469EventFlag, Ask<GROUP_GEEVENT>},
    {&FOLLOWUPS::m_ige369SetSelectorFlag, SelectGE369},
    {&FOLLOWUPS::m_iReadGE369EventFlag, Ask<GROUP_GEEVENT>},
    {&FOLLOWUPS::m_iReadGE750EventFlag, Ask<GROUP_GEEVENT>},
    {&FOLLOWUPS::m_iSetSelectorFlag, SelectGE750},
    {&FOLLOWUPS::m_iGE_PR500USetSelectorFlag, Ask<GROUP_PE>},
    {&FOLLOWUPS::m_iGE_PR500UEventFlag, AskFirst<GROUP_PECLS>},
    {&FOLLOWUPS::m_iEPM5800MSetSelectorFlag, ReadEPM5800M},
    {&FOLLOWUPS::m_iReadL90EventFlag, AskFirst<GROUP_GEEVENT>},
    {&FOLLOWUPS::m_iReadL90EventRangeFlag, AskFirst<GROUP_PE>},
    {&FOLLOWUPS::m_iReadSkkEventFlag, ReadSkk},
    {&FOLLOWUPS::m_iDvp364SoeFlag, Ask<GROUP_PE>},
    {&FOLLOWUPS::m_iDvp364FaultFlag, Ask<GROUP_PE, 1>},
    {&FOLLOWUPS::m_iASR240SetSelectorFlag, Ask<GROUP_PE>},
};

// Function 6 writes one register: selector 5 at 0x3003 gives 06 30 03 00 05 in hex behind the
// device address.
void WriteSelector(int commid, const MODBUSPORTPARAM& port, int device, WORD address,
                   int selector) {
  ModbusEntry entry(GROUP_SELECTOR, 0, port.devices[device].m_u8DevAddr);
  entry.u8(6).u16be(address).u16be(static_cast<WORD>(selector));
  entry.queue(commid, kit::kCommand);
}

}  // namespace

// True means that a flag was served, even if its function found nothing to send.
bool AskFollowUp(int commid, MODBUSPORTPARAM& port, int device) {
  FOLLOWUPS& followUps = port.devices[device].followUps;
  for (const auto& work : kWork) {
    if (followUps.*work.flag == 0) continue;
    followUps.*work.flag = 0;
    work.serve(commid, port, device);
    return true;
  }
  return false;
}

void ModbusGE469SetSelector(int commid, int selector, const MODBUSPORTPARAM& port, int device) {
  WriteSelector(commid, port, device, 0x3003, selector);
}

void ModbusGE750SetSelector(int commid, int selector, const MODBUSPORTPARAM& port, int device) {
  WriteSelector(commid, port, device, 0x2000, selector);
}

// This relay takes its selector by function 16, so a register count of 1 and a byte count of 2
// precede the value.
void ModbusGESR345SetSelector(int commid, int selector, const MODBUSPORTPARAM& port, int device) {
  ModbusEntry entry(GROUP_SELECTOR, 0, port.devices[device].m_u8DevAddr);
  entry.u8(16).u16be(0x029A).u16be(1).u8(2).u16be(static_cast<WORD>(selector));
  entry.queue(commid, kit::kCommand);
}

void makeModbusSKKFaultRecord(int commid, int selector, const MODBUSPORTPARAM& port, int device) {
  const MODBUSDEVDEF& relay = port.devices[device];
  // Function and address come from the template's first GROUP_PE request; without one nothing is
  // sent.
  const kit::Request* request = relay.map->groups[GROUP_PE].at(0);
  if (request == nullptr) return;
  ModbusEntry entry(GROUP_PE, 0, relay.m_u8DevAddr);
  entry.u8(request->function).u16be(request->address);
  // Only function 16 has counts before the value. With others the selector directly follows the
  // address.
  if (request->function == 16) entry.u16be(1).u8(2);
  entry.u16be(static_cast<WORD>(selector));
  entry.queue(commid, kit::kCommand);
}
