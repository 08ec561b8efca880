// Analog values and digital states of the P14x and P12x lines.
#include <bit>

#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/reply.h"
#include "records/state.h"

namespace {

// The state that a point had first, and then in each event. A template may preset it.
struct LASTSTATE {
  BYTE state;
  bool seen;
};
struct LASTSTATES {
  std::vector<LASTSTATE> points;
};

LASTSTATE& LastStateOf(int commid, const MODBUSDEVDEF& relay, int point) {
  auto& points = kit::OfPair<LASTSTATES>(commid, relay.m_u8DevAddr).points;
  if (points.size() != relay.map->points.size()) points.clear();
  if (points.empty())
    for (const DBINFO& info : relay.map->points)
      points.push_back({info.uReserve1, info.uReserve2 != 0});
  return points[point];
}

// A poll may see a change before its event is read, so only the first one is remembered.
void TakePolledBit(int commid, const MODBUSDEVDEF& relay, int point, bool bit) {
  if (point < 0) return;
  if (LASTSTATE& last = LastStateOf(commid, relay, point); !last.seen) last = {bit, true};
  ShowState(commid, relay, point, bit);
}

kit::ByteOrder PlainOrder(const MODBUSDEVDEF& relay) {
  using enum kit::ByteOrder;
  const kit::ByteOrder order = relay.m_iHILOProcess;
  return order == kHighFirst || order == kLowWordFirst ? kHighFirst : kLowFirst;
}

void Store(int commid, int point, const kit::ValueFormat& format, DWORD bits) {
  if (format.type == 'f')
    kit::WriteValue(commid, PNT_AI, point, std::bit_cast<float>(bits));
  else
    StoreRaw(commid, point, bits, format.registers);
}

// Three registers are a value and its multiplier.
std::size_t ReadP14x(int commid, const MODBUSDEVDEF&, int point, const kit::ValueFormat& format,
                     kit::Bytes data) {
  const std::size_t size = std::size_t{2} * format.registers;
  if (data.size() < size) return 0;
  ByteReader value(data);
  if (format.registers != 3) {
    Store(commid, point, format, size <= 4 ? static_cast<DWORD>(value.number(size, true)) : 0);
    return size;
  }
  std::int64_t product = static_cast<std::int16_t>(value.u16be());
  product *= value.u32be();
  if (format.type == 'f' || (product >= 0 && product <= 0xFFFFFFFF))
    Store(commid, point, format, static_cast<DWORD>(product));
  else
    kit::WriteNumber(commid, PNT_AI, point, product);
  return size;
}

// The low word comes first.
std::size_t ReadP12x(int commid, const MODBUSDEVDEF&, int point, const kit::ValueFormat& format,
                     kit::Bytes data) {
  ByteReader value(data);
  DWORD bits = 0;
  for (int i = 0; i < format.registers; ++i) bits += DWORD{value.u16be()} << i % 2 * 16;
  if (!value.ok()) return 0;
  Store(commid, point, format, bits);
  return value.pos();
}

}  // namespace

void ForgetStatesInReserve(int commid, const MODBUSDEVDEF& relay) {
  if (GetFendTxdFlag() > 0) return;
  for (LASTSTATE& last : kit::OfPair<LASTSTATES>(commid, relay.m_u8DevAddr).points)
    last.seen = false;
}

void TakeEventBit(int commid, const MODBUSDEVDEF& relay, int point, bool bit,
                  const DAY_TIME& time) {
  if (point < 0) return;
  const LASTSTATE last = std::exchange(LastStateOf(commid, relay, point), {bit, true});
  if (last.seen && last.state == BYTE{bit}) return;
  if (last.seen && !relay.m_bDiSoeSet)
    StampEvent(commid, relay, point, bit, time, NameOf(relay, point));
  ShowState(commid, relay, point, bit);
}

void ModbusALSTOM143AiDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ReadAnalogs(commid, port, device, PlainOrder(port.devices[device]), ReadP14x);
}

void ModbusALSTOM127AiDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ReadAnalogs(commid, port, device, PlainOrder(port.devices[device]), ReadP12x);
}

// Points are named by their request's register in the relay's numbering, and by their signal:
// the bits of all its words of 32, from 1.
void ModbusALSTOM143DiDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr int kInputRegisters = 30001;
  MODBUSDEVDEF& relay = port.devices[device];
  const kit::Request* request = AnsweredRequest(port, device, GROUP_DI);
  if (request == nullptr) return;
  int signal = 1;
  for (ByteReader data(ReplyData(port)); data.left() >= 4;) {
    const DWORD word = data.u32be();
    for (int bit = 0; bit < 32; ++bit)
      TakePolledBit(commid, relay, FindPoint(relay, kInputRegisters + request->address, signal++),
                    (word >> bit & 1) != 0);
  }
}

// Points are named by their register and by their bit, from 1.
void ModbusALSTOM127DiDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  const kit::Request* request = AnsweredRequest(port, device, GROUP_DI);
  if (request == nullptr) return;
  ByteReader data(ReplyData(port));
  for (int address = request->address; data.left() >= 2; ++address) {
    const auto word = data.number(2, relay.m_iHILOProcess != kit::ByteOrder::kLowFirst);
    for (int bit = 0; bit < 16; ++bit) {
      const auto is = [&](const DBINFO& p) {
        return p.m_u8Fun == address && p.m_u8ProvFun == bit + 1;
      };
      TakePolledBit(commid, relay, FindPoint(relay, is), (word >> bit & 1) != 0);
    }
  }
}
