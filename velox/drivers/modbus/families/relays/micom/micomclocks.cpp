// Relays of the P14x line take the time only after another write: one that enables it, or their
// access code.
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/families/relays/relayclocks.h"

namespace {

void EnableTime(int commid, const MODBUSDEVDEF& relay) {
  if (!relay.watch.online()) return;
  ModbusEntry entry(GROUP_CLOCK, 0, relay.m_u8DevAddr);
  entry.u8(6).u16be(0x0131).u16be(1);
  entry.queue(commid, kit::kCommand);
}

bool HasOtherTime(const MODBUSPORTPARAM& port, int device) {
  return port.devices[std::max(device, 0)].u8CheckTimeMode == 1;
}

void Send46uTime(int commid, MODBUSPORTPARAM& port, int device) {
  SendModbusClock(
      commid, port, device,
      HasOtherTime(port, device) ? ModbusALSTOMSendTimeToRtuInverse : ModbusALSTOMSendTimeToRtu,
      ModbusALSTOM14x_46uSendTimeToRtu);
}

}  // namespace

void ModbusALSTOM143SendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr ModbusHandler kSetter = ModbusALSTOM143SendTimeToRtu;
  if (HasOtherTime(port, device))
    return SendModbusClock(commid, port, device, ModbusALSTOMSendIecTimeToRtu, kSetter);
  if (device >= 0) {
    EnableTime(commid, port.devices[device]);
  } else {
    // In a device of another kind the register means something else.
    for (MODBUSDEVDEF& each : port.devices)
      if (each.family->clock == kSetter && each.own<DEVALSTOMCFG>().m_iCheckTimeFlag == 0)
        EnableTime(commid, each);
  }
  // The time for all follows behind what enables it.
  SendModbusClock(commid, port, device, ModbusALSTOMSendTimeToRtu, kSetter, kit::kCommand);
}

void ModbusALSTOM14x_46uSendTimeToRtu(int commid, MODBUSPORTPARAM& port, int device) {
  if (device < 0) return Send46uTime(commid, port, device);
  if (port.devices[device].watch.online())
    WriteAccessCode(commid, port.devices[device], GROUP_CLOCK, kit::kCommand);
}

void ModbusALSTOM143CheckTimeProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  if (reply.length() < 8) return;
  relay.own<DEVALSTOMCFG>().m_iCheckTimeFlag = reply.word(4);
  const bool access =
      reply.function() == 16 && reply.word(2) == kAccessRegister && reply.word(4) == 4;
  if (access && relay.family->clock == ModbusALSTOM14x_46uSendTimeToRtu)
    Send46uTime(commid, port, device);
}
