#include "drivers/modbus/master/values.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/controls.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/families/families.h"
#include "process/drivercalls.h"
#include "records/state.h"

namespace {

constexpr std::size_t kRegister = 2;

// Where the template describes the registers, the most negative value means that there is none.
bool IsMissing(int commid, int point, kit::Bytes bytes, kit::ByteOrder order, char type) {
  const std::size_t width = std::min<std::size_t>(bytes.size(), 8);
  const std::int64_t lowest = std::numeric_limits<std::int64_t>::min() >> (64 - 8 * width);
  return type != 'f' && kit::Signed(bytes, order) == lowest && kit::IsSigned(commid, point);
}

void WriteCount(int commid, int point, std::uint64_t value) {
  kit::WriteNumber(commid, PNT_PI, point, value);
  kit::WriteCounter(commid, point, static_cast<std::int64_t>(value));
}

// A digital output is switched by writing its register back with one bit changed.
void NoteOutput(MODBUSPORTPARAM& port, int device, int address, WORD word) {
  const auto unit = std::ranges::find_if(port.outputs, [&](const OUTPUTUNIT& output) {
    return output.device == device && output.address == address;
  });
  if (unit == port.outputs.end()) return;
  unit->word = word;
  unit->known = true;
}

void WriteStateOf(int commid, const kit::Share& share, int place, bool state) {
  if (const int point = share.at(place); point >= 0) kit::WriteState(commid, point, state ? 1 : 0);
}

// A request's bit map names its points by their number in the port, or in the device when
// that can't be meant. Of several devices with the template, the first one's are named. `first` is
// the place of the first one in the device.
const POINTMAP* BitMapOf(const MODBUSPORTPARAM& port, int device, int index, int& first) {
  const auto& map = port.devices[device].map;
  if (index >= static_cast<int>(map->bitMaps.size()) || map->bitMaps[index].count == 0)
    return nullptr;
  const kit::Share& named = std::ranges::find(port.devices, map, &MODBUSDEVDEF::map)->di;
  const int place = named.placeOf(map->bitMaps[index].first);
  first = place >= 0 ? place : +map->bitMaps[index].first;
  return &map->bitMaps[index];
}

// Some models' bits (functions 1 and 2) are read as if two bytes of them were a register, so the
// byte order says which eight come first. A bit that this would put behind its request's points
// stays where it is.
void WriteBitsOfRegisters(int commid, const MODBUSPORTPARAM& port, int i,
                          const kit::Request& request, kit::ByteOrder order) {
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Bytes data = ReplyData(port);
  // The last request may have more points than it asks for.
  const bool last = device.map->groups[GROUP_DI].at(port.pending.index + 1) == nullptr;
  const int room = std::max<int>(request.count, last ? device.di.count() - request.firstPoint : 0);
  int mapped = 0;
  const POINTMAP* const map = BitMapOf(port, i, port.pending.index, mapped);
  const int held = 8 * static_cast<int>(data.size());
  for (int bit = 0; bit < (map != nullptr ? held : std::min<int>(request.count, held)); ++bit) {
    const bool state = (data[bit / 8] >> bit % 8 & 1) != 0;
    const int other = bit ^ 8;
    const bool swapped = order == kit::ByteOrder::kHighFirst && other < held;
    const int place = swapped && (map != nullptr || other < room) ? other : bit;
    if (map == nullptr)
      WriteStateOf(commid, device.di, request.firstPoint + place, state);
    else if (place % 16 < map->count)  // the same points for every register
      WriteStateOf(commid, device.di, mapped + place % 16, state);
  }
}

void ReportToStations(int commid) {
  if (SioParam[commid].m_psVelox->DiChange != 0 && GetIec61850servercommid() >= 0)
    sendreport_now(commid);
}

using ReadCounter = std::uint32_t (*)(kit::Bytes bytes, kit::ByteOrder order);

// Counters without formats are two registers each.
void ReadPlainCounters(int commid, const MODBUSDEVDEF& device, const kit::Request& request,
                       kit::Bytes data, ReadCounter read) {
  constexpr std::size_t kCounter = 2 * kRegister;
  int point = device.pi.at(request.firstPoint / 2);
  for (; data.size() >= kCounter && device.pi.has(point); data = data.subspan(kCounter), ++point)
    WriteCount(commid, point, read(data.first(kCounter), device.m_iHILOProcess));
}

void ReadCounters(int commid, MODBUSPORTPARAM& port, int i, ReadCounter read) {
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_PI);
  kit::Bytes data = ReplyData(port);
  if (request == nullptr || data.size() != kRegister * request->count) return;
  const auto& formats = device.map->counters;
  if (formats.empty()) {
    ReadPlainCounters(commid, device, *request, data, read);
    return;
  }
  for (std::size_t value = request->firstPoint; value < formats.size(); ++value) {
    const std::size_t size = kRegister * formats[value].registers;
    const int point = device.pi.at(static_cast<int>(value));
    if (size == 0 || size > data.size() || !device.pi.has(point)) return;
    const kit::Bytes bytes = data.first(size);
    if (formats[value].type == 'f')
      WriteCounterValue(commid, point, static_cast<float>(kit::Real(bytes, device.m_iHILOProcess)));
    else
      WriteCount(commid, point, kit::Unsigned(bytes, device.m_iHILOProcess));
    data = data.subspan(size);
  }
}

}  // namespace

const kit::Request* AnsweredRequest(const MODBUSPORTPARAM& port, int device, MODBUSGROUP group) {
  if (IsModbusWrite(port.reply[1]) || port.pending.group != group) return nullptr;
  const kit::Request* request = port.devices[device].map->groups[group].at(port.pending.index);
  if (request == nullptr) return nullptr;
  // rs301 is asked for its states with a code of its own, whatever its template says.
  const BYTE function = port.reply[1];
  const bool own = (function & 0x80) != 0 && function == port.pending.function;
  return own || function == request->function ? request : nullptr;
}

bool IsInput(const MODBUSPORTPARAM& port, int i, int point) {
  const ModbusReplies& readers = *port.devices[i].family->reply;
  int place = 0;
  return !readers.whole.read && readers.states.read == ModbusDiDataStandardProcess &&
         RequestOf(port, i, point, place) != nullptr;
}

const kit::Request* RequestOf(const MODBUSPORTPARAM& port, int i, int point, int& at) {
  const MODBUSDEVDEF& device = port.devices[i];
  const ModbusReplies& readers = *device.family->reply;
  const int place = device.di.placeOf(point);
  if (place < 0) return nullptr;
  const kit::RequestList& list = device.map->groups[GROUP_DI];
  for (int index = 0; const kit::Request* request = list.at(index); ++index) {
    if (request->function > 4) continue;  // writes what a board shows
    int first = request->firstPoint;
    const POINTMAP* const map = BitMapOf(port, i, index, first);
    // A map is for each byte or each register.
    const int most = request->function <= 2 && readers.bits.read != nullptr ? 8 : 16;
    const int count = map != nullptr ? std::min(map->count, most) : list.pointsOf(index);
    at = place - first;
    if (at >= 0 && at < count) return request;
  }
  return nullptr;
}

kit::Bytes ReplyData(const MODBUSPORTPARAM& port) {
  const kit::Bytes reply = port.reply;
  if (reply.size() < 2 || IsModbusWrite(reply[1])) return {};
  if (!port.devices.empty() && port.devices[port.pending.device].family->countless)
    return reply.subspan(2);
  if (reply.size() < 3 || reply.size() < std::size_t{3} + reply[2]) return {};
  return reply.subspan(3, reply[2]);
}

// The count has the transformers' ratio, too.
void WriteCounterValue(int commid, int point, float value) {
  kit::WriteValue(commid, PNT_PI, point, value);
  const float primary = kit::ValueOf(commid, PNT_PI, point);
  const float factor = kit::FactorOf(commid, PNT_PI, point);
  kit::WriteCounter(commid, point,
                    kit::WholeOf<std::int64_t>(factor == 0 ? primary : primary / factor));
}

void ModbusAiDataStandardProcess(int commid, MODBUSPORTPARAM& port, int i) {
  const MODBUSDEVDEF& device = port.devices[i];
  const MODBUSTEMPLATE& map = *device.map;
  const kit::Request* request = AnsweredRequest(port, i, GROUP_AI);
  kit::Bytes data = ReplyData(port);
  if (request == nullptr || data.size() != kRegister * request->count) return;
  const bool described = !map.analogs.empty();
  const kit::ValueFormat plain{.registers = 1};
  for (int value = request->firstPoint; !data.empty(); ++value) {
    if (described && value >= static_cast<int>(map.analogs.size())) return;
    const kit::ValueFormat& format = described ? map.analogs[value] : plain;
    const std::size_t size = kRegister * format.registers;
    if (size == 0 || size > data.size()) return;
    const auto [place, split] = map.place(value);
    int point = device.ai.at(place);
    kit::Bytes bytes = data.first(size);
    data = data.subspan(size);
    if (split) {
      // Each byte is a point of its own.
      for (const BYTE& byte : bytes) {
        if (!device.ai.has(point)) return;
        if (described && &byte != &bytes.back())
          kit::WriteValue(commid, PNT_AI, point++, byte);
        else
          kit::WriteRaw(commid, PNT_AI, point++, byte);
      }
      continue;
    }
    if (!device.ai.has(point)) return;
    if (described && IsMissing(commid, point, bytes, device.m_iHILOProcess, format.type))
      kit::WriteRaw(commid, PNT_AI, point, 0);
    else
      kit::WriteAnalog(commid, point, bytes, device.m_iHILOProcess, format.type);
  }
}

void ModbusDiDataStandardProcess(int commid, MODBUSPORTPARAM& port, int i) {
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_DI);
  if (request == nullptr) return;
  kit::Bytes data = ReplyData(port);
  const auto order = device.m_iHILOProcess == kit::ByteOrder::kLowFirst
                         ? kit::ByteOrder::kLowFirst
                         : kit::ByteOrder::kHighFirst;
  int mapped = 0;
  const POINTMAP* const map = BitMapOf(port, i, port.pending.index, mapped);
  int place = request->firstPoint;
  for (int address = request->address; data.size() >= kRegister; ++address) {
    const WORD word = static_cast<WORD>(kit::Unsigned(data.first(kRegister), order));
    const WORD onLine = ByteReader(data).u16be();
    data = data.subspan(kRegister);
    if (port.reply[1] <= 2) continue;
    NoteOutput(port, i, address, onLine);
    const int bits = std::min(map != nullptr ? map->count : device.m_iRegBitNum, 16);
    const int first = map != nullptr ? mapped : place;
    for (int bit = 0; bit < bits; ++bit)
      WriteStateOf(commid, device.di, first + bit, (word >> bit & 1) != 0);
    place += device.m_iRegBitNum;
  }
  if (port.reply[1] <= 2) WriteBitsOfRegisters(commid, port, i, *request, order);
  ReportToStations(commid);
}

void ModbusStandardDiDataProcess(int commid, MODBUSPORTPARAM& port, int i) {
  const MODBUSDEVDEF& device = port.devices[i];
  const kit::Request* request = AnsweredRequest(port, i, GROUP_DI);
  if (request == nullptr) return;
  const kit::Bytes data = ReplyData(port);
  int mapped = 0;
  const POINTMAP* const map = BitMapOf(port, i, port.pending.index, mapped);
  const int count = std::min<int>(request->count, static_cast<int>(8 * data.size()));
  for (int bit = 0; bit < count; ++bit) {
    const bool state = (data[bit / 8] >> bit % 8 & 1) != 0;
    NoteOutput(port, i, request->address + bit, state);
    if (map == nullptr)
      WriteStateOf(commid, device.di, request->firstPoint + bit, state);
    else if (bit % 8 < map->count)  // the same points for every byte
      WriteStateOf(commid, device.di, mapped + bit % 8, state);
  }
}

void ModbusPiDataStandardProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ReadCounters(commid, port, device, [](kit::Bytes bytes, kit::ByteOrder order) {
    return static_cast<std::uint32_t>(kit::Unsigned(bytes, order));
  });
}

// The registers count to 32768 each.
void ModbusFm100PiDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ReadCounters(commid, port, device, [](kit::Bytes bytes, kit::ByteOrder order) {
    using enum kit::ByteOrder;
    const auto each = order == kHighFirst || order == kLowWordFirst ? kHighFirst : kLowFirst;
    auto high = static_cast<std::uint32_t>(kit::Unsigned(bytes.first(2), each));
    auto low = static_cast<std::uint32_t>(kit::Unsigned(bytes.last(2), each));
    if (order == kLowWordFirst || order == kLowFirst) std::swap(high, low);
    return high * 32768 + low;
  });
}

void ModbusMerlinGerinExceptionProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const DAY_TIME now = LocalNow();
  char text[128];
  std::snprintf(text, sizeof text, "TIP_(%04d): %02d:%02d:%02d commid = %d Modbus Error",
                ProcessId(), now.Hour, now.Min, now.Sec, commid + 1);
  DebugPrint(text);
  std::snprintf(text, sizeof text, "commid:%d devaddr=%d <func=%d> (code=%d)", commid + 1,
                port.devices[device].m_u8DevAddr, port.reply[1] & 0x7F,
                port.reply.size() > 2 ? port.reply[2] : 0);
  DebugPrint(text);
}
