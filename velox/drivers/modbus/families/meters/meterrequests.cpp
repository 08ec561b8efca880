#include "drivers/modbus/families/meters/meterrequests.h"

#include <cmath>

#include "base/log.h"
#include "driverkit/points/image.h"

namespace {

constexpr int kLedsPerWord = 16;

bool IsLit(int commid, const LEDCFG& led) {
  return kit::StateOf(led.portNo == kOwnPort ? commid : led.portNo, led.pointNo) == 1;
}

}  // namespace

bool ModbusKZQ5000ARequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST&, ByteWriter& body) {
  body.u8(3);
  return true;
}

bool ModbusPc104gRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  return request.group == GROUP_AI && PutPlain(request, body);
}

WORD ModbusSimensLedStatus(int commid, const MODBUSDEVDEF& panel, int iregNum, int redflag) {
  unsigned word = 0;
  for (const LEDCFG& led : panel.map->panels.ledPanel)
    if (led.ledType == redflag && led.ledNo / kLedsPerWord == iregNum && IsLit(commid, led))
      word |= 1U << led.ledNo % kLedsPerWord;
  return static_cast<WORD>(word);
}

// Each request lights the LEDs of one colour.
bool ModbusSimensLedRequest(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                            ByteWriter& body) {
  PutPlain(request, body);
  body.u8(static_cast<BYTE>(2 * request.count));
  for (int i = 0; i < request.count && body.ok(); ++i)
    body.u16be(ModbusSimensLedStatus(commid, port.devices[device], i, request.index));
  return true;
}

WORD GetModbusMnPData(int commid, const MODBUSDEVDEF& panel, int pntStart, bool leds) {
  const MODBUSPANELS& shown = panel.map->panels;
  if (!leds) {
    if (pntStart >= static_cast<int>(shown.values.size())) return 0;
    const MPAICFG& value = shown.values[pntStart];
    const double scale = std::pow(10.0, value.deciNum > 2 ? 0 : value.deciNum);
    const double now = kit::ValueOf(value.portNo, PNT_AI, value.pointNo);
    return kit::RawOf<WORD>(now * static_cast<double>(value.fFactor) * scale, 1.0);
  }
  unsigned word = 0;
  for (int bit = 0; bit < kLedsPerWord; ++bit) {
    const auto led = static_cast<std::size_t>(pntStart * kLedsPerWord + bit);
    if (led < shown.leds.size() && IsLit(commid, shown.leds[led])) word |= 1U << bit;
  }
  return static_cast<WORD>(word);
}

bool ModbusSzlyMnpRequest(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                          ByteWriter& body) {
  if (request.group != GROUP_AI && request.group != GROUP_DI) return true;
  PutPlain(request, body);
  body.u8(static_cast<BYTE>(2 * request.count));
  for (int i = 0; i < request.count && body.ok(); ++i)
    body.u16be(GetModbusMnPData(commid, port.devices[device], i, request.group == GROUP_DI));
  return true;
}

bool ModbusDGT801Request(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  return request.function == 140 || PutPlain(request, body);
}

bool ModbusASR240Request(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  if (request.group != GROUP_SOE) return PutPlain(request, body);
  body.u16be(request.address);
  return true;
}

// Some of its registers are two words wide.
bool ModbusSM6000Request(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  const int page = request.address >> 8;
  if (request.group == GROUP_AI && (page == 0x60 || page == 0x90)) request.count /= 2;
  return PutPlain(request, body);
}

bool ModbusRS301Request(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  if (request.group != GROUP_DI) return true;
  request.function = 0xF1;
  return PutPlain(request, body);
}

bool ModbusWA37Request(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  body.u8(static_cast<BYTE>(request.address)).u8(static_cast<BYTE>(request.count));
  return true;
}

bool ModbusPMK510Request(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                         ByteWriter& body) {
  if (request.group == GROUP_PE) {
    const int at = port.devices[device].own<PMK510EVENTS>().m_iReadPMK510Soe_Ptr;
    if (at < 0) return false;
    request.address = static_cast<WORD>(0x0600 + 5 * at);
    request.count = 5;
  }
  return PutPlain(request, body);
}

bool ModbusSimensJufangRequest(int, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                               ByteWriter& body) {
  static constexpr WORD kParameters[JUFANGPARAM::kParameters] = {0x0007, 0x000C, 0x0029, 0x0006,
                                                                 0x000B, 0x0028, 0x0024, 0x0025,
                                                                 0x002E, 0x000A, 0x000F, 0x002C};
  const int step = port.devices[device].own<JUFANGPARAM>().m_iJufangParamStep;
  if (request.group != GROUP_WAVE && step < JUFANGPARAM::kParameters) {
    request.function = 3;
    request.address = kParameters[step];
    request.count = 1;
  }
  return PutPlain(request, body);
}

bool ModbusPmc518dFirstRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request,
                               ByteWriter& body) {
  body.u16le(request.address).u16le(request.count).u16be(1);
  return true;
}

bool ModbusHYBWD3KRequest(int, MODBUSPORTPARAM&, int, MODBUSREQUEST& request, ByteWriter& body) {
  body.u16be(request.address).u16be(request.group == GROUP_DI ? 4 : request.count);
  return true;
}

// Before its analog values are read, the inverter is told which ones: the template keeps
// that number where others keep how events are cleared.
bool ModbusGfInverterRequest(int commid, MODBUSPORTPARAM& port, int device, MODBUSREQUEST& request,
                             ByteWriter& body) {
  if (request.group == GROUP_AI) {
    const MODBUSDEVDEF& inverter = port.devices[device];
    const auto& choices = inverter.map->groups[GROUP_PECLS].requests;
    ModbusEntry entry(GROUP_AI, request.index, inverter.m_u8DevAddr);
    entry.u8(6).u16be(0x031F).u16be(request.index < choices.size() ? choices[request.index].count
                                                                   : WORD{0});
    entry.queue(commid, kit::kCommand);
    DebugPrint("VER_MODBUS_GFINVERTER-Add-Insert-CMD");
  }
  body.u16be(request.address).u16be(request.count);
  return true;
}
