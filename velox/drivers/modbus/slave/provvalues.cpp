// Points as masters read them. A register or a coil always shows the same point, whatever
// request it is read with: requests are counted from the template's own, not from their start.
#include <algorithm>

#include "driverkit/points/source.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/slave/prov.h"
#include "point/eventqueue.h"
#include "point/tables.h"
#include "records/state.h"

namespace {

constexpr int kMostRegisters = 120;
constexpr int kMostCoils = 4000;
constexpr int kMostCoilBytes = 250;  // further ones are cut off
constexpr int kPointsPerRegister = 16;

bool AsksForCoils(const PROVREQUEST& request) { return request.function() <= 2; }

// --- formats ----------------------------------------------------------------------------

// How a value lies in its registers.
struct SERVEDFORMAT {
  enum FORM : BYTE { UNSIGNED, REAL, DOUBLE, LONG } form;
  int registers;
  kit::ByteOrder order;
};

kit::ValueFormat Described(const std::vector<kit::ValueFormat>& formats, int value) {
  return value < static_cast<int>(formats.size()) ? formats[value] : kit::ValueFormat{};
}

SERVEDFORMAT AnalogFormat(const MODBUSDEVDEF& device, int value) {
  using enum kit::ByteOrder;
  const auto [registers, type] = Described(device.map->analogs, value);
  const bool inTwo = device.bProvAiByteCount == 1;
  if (type == 'f' && registers == 4) return {SERVEDFORMAT::DOUBLE, 4, kHighFirst};
  if (type == 'f') return {SERVEDFORMAT::REAL, 2, inTwo ? device.m_iHILOProcess : kLowFirst};
  if (registers == 2)
    return {SERVEDFORMAT::UNSIGNED, 2, inTwo ? device.m_iHILOProcess : kHighFirst};
  // The low 16 bits come first, so one register is enough for most.
  return {SERVEDFORMAT::UNSIGNED, inTwo ? 2 : std::max<int>(registers, 1), kLowWordFirst};
}

SERVEDFORMAT CounterFormat(const MODBUSDEVDEF& device, int value) {
  using enum kit::ByteOrder;
  const auto [registers, type] = Described(device.map->counters, value);
  if (type == 'f' && registers == 4) return {SERVEDFORMAT::DOUBLE, 4, kHighFirst};
  if (type == 'f') return {SERVEDFORMAT::REAL, 2, device.m_iHILOProcess};
  if (type == 'l' && (registers == 4 || device.bProvPiByteCount == 2))
    return {SERVEDFORMAT::LONG, 4, kHighFirst};
  const kit::ByteOrder order = device.m_iHILOProcess;
  return {SERVEDFORMAT::UNSIGNED, 2, order == kSwappedBytes ? kHighFirst : order};
}

void PutValue(ByteWriter& to, const SERVEDFORMAT& format, double value) {
  switch (format.form) {
    case SERVEDFORMAT::REAL:
      kit::PutReal(to, static_cast<float>(value), format.order);
      break;
    case SERVEDFORMAT::DOUBLE:
      to.f64be(value);
      break;
    case SERVEDFORMAT::LONG:
      to.u64be(static_cast<std::uint64_t>(kit::WholeOf<std::int64_t>(value)));
      break;
    case SERVEDFORMAT::UNSIGNED:  // masters know no sign: below 0 is 0
      kit::PutNumber(to, kit::WholeOf<std::uint32_t>(value), 4, format.order);
      break;
  }
}

// --- what the port serves ---------------------------------------------------------------

// Analog values, digital states or counters of a device.
struct SERVED {
  const MODBUSDEVDEF& device;
  const SIO_PARAM_VELOX_DEF& port;
  MODBUSGROUP group;
  int first;         // its first point in the port's table
  int points;        // all of the port
  PROVERROR tooFew;  // what a master hears that wants more of them
  kit::Unread& unread;

  const kit::RequestList& list() const { return device.map->groups[group]; }
  SERVEDFORMAT format(int value) const {
    return group == GROUP_AI ? AnalogFormat(device, value) : CounterFormat(device, value);
  }
  double value(int point) const {
    if (group == GROUP_AI) return look(PNT_AI, point).scaled();
    return look(PNT_PI, point).scaledReading();
  }
  bool state(int point) const { return look(PNT_DI, point).on(); }

 private:
  kit::Source look(PNT_KIND kind, int point) const {
    return unread.look(kit::SourceOf(port, kind, point));
  }
};

SERVED ServedOf(const PROVREQUEST& request, MODBUSGROUP group, kit::Unread& unread) {
  const MODBUSDEVDEF& device = request.target();
  const SIO_PARAM_VELOX_DEF& port = *SioParam[ProvPointPort(request.commid)].m_psVelox;
  const auto serve = [&](int first, const void* table, int points, PROVERROR tooFew) {
    return SERVED{device, port, group, first, table != nullptr ? points : 0, tooFew, unread};
  };
  switch (group) {
    case GROUP_AI:
      return serve(std::max(device.ai.at(0), 0), port.AiPtr, port.AiNum, PROV_FEW_ANALOGS);
    case GROUP_DI:
      return serve(std::max(device.di.at(0), 0), port.DiPtr, port.DiNum, PROV_FEW_DIGITALS);
    default:
      return serve(CountsRegisters(device) ? device.piRequests : std::max(device.pi.at(0), 0),
                   port.PiPtr, port.PiNum, PROV_FEW_COUNTERS);
  }
}

// A value, and the first of its registers that is meant.
struct PLACE {
  int value;
  int part;
};

PLACE PlaceOf(const SERVED& served, const kit::Request& request, WORD address) {
  PLACE place{request.firstPoint, address - request.address};
  // Without formats, a list counts its counters' registers.
  if (served.group == GROUP_PI && served.device.map->counters.empty() &&
      !CountsRegisters(served.device))
    place.value /= 2;
  for (int registers; place.part >= (registers = served.format(place.value).registers);
       ++place.value)
    place.part -= registers;
  return place;
}

int ValuesIn(const SERVED& served, PLACE place, int registers) {
  if (registers == 0) return 0;
  int values = 0;
  for (int left = registers + place.part; left > 0; ++values)
    left -= served.format(place.value + values).registers;
  return values;
}

// --- requests ---------------------------------------------------------------------------

int Holding(const kit::RequestList& list, WORD address) {
  for (int i = 0; const kit::Request* request = list.at(i); ++i)
    if (address >= request->address && address - request->address < request->count) return i;
  return -1;
}

bool IsCovered(const kit::RequestList& list, int index, int end) {
  const kit::Request* request = list.at(index);
  while (request != nullptr) {
    const int covered = request->address + request->count;
    if (end <= covered) return true;
    request = list.at(++index);
    if (request != nullptr && request->address != covered) return false;
  }
  return false;
}

void PutCoils(ByteWriter& data, const SERVED& served, int point, int coils) {
  const int bytes = std::min((coils + 7) / 8, kMostCoilBytes);
  for (int byte = 0; byte < bytes; ++byte) {
    BYTE bits = 0;
    for (int bit = 8 * byte; bit < std::min(coils, 8 * byte + 8); ++bit)
      bits = static_cast<BYTE>(bits | served.state(point + bit) << bit % 8);
    data.u8(bits);
  }
}

void PutStates(ByteWriter& data, const SERVED& served, int point, int registers) {
  for (; registers > 0; --registers, point += kPointsPerRegister) {
    WORD states = 0;
    for (int bit = 0; bit < kPointsPerRegister; ++bit)
      states = static_cast<WORD>(states | served.state(point + bit) << bit);
    data.u16be(states);
  }
}

// Ends early where the port's points end.
void PutValues(ByteWriter& data, const SERVED& served, PLACE place, int registers) {
  const int points = served.points - served.first;
  for (; registers > 0 && place.value < points; ++place.value, place.part = 0) {
    const SERVEDFORMAT format = served.format(place.value);
    BYTE bytes[8] = {};  // a format that is wider ends in zeroes
    ByteWriter value(bytes, sizeof bytes);
    PutValue(value, format, served.value(served.first + place.value));
    for (; place.part < format.registers && registers > 0; ++place.part, --registers) {
      const std::size_t at = 2 * static_cast<std::size_t>(place.part);
      data.u8(at < sizeof bytes ? bytes[at] : 0).u8(at < sizeof bytes ? bytes[at + 1] : 0);
    }
  }
}

// Writes what is asked for, or returns why not.
int ReadServed(const PROVREQUEST& request, const SERVED& served, int index, ByteWriter& data) {
  const BYTE function = request.function();
  const int count = request.count();
  const bool coils = AsksForCoils(request);
  if (function != served.list().at(0)->function || (coils && served.group != GROUP_DI))
    return PROV_NO_FUNCTION;
  if (count > (coils ? kMostCoils : kMostRegisters)) return PROV_TOO_MANY;

  const kit::Request& first = FirstInARow(served.list(), index);
  const bool covered = IsCovered(served.list(), index, request.address() + count);
  if (served.group == GROUP_DI) {
    if (count > served.points) return served.tooFew;
    if (!covered) return PROV_NO_ADDRESS;
    const int offset = request.address() - first.address;
    const int point = served.first + first.firstPoint;
    if (coils)
      PutCoils(data, served, point + offset, count);
    else
      PutStates(data, served, point + kPointsPerRegister * offset, count);
    return 0;
  }
  const PLACE place = PlaceOf(served, first, request.address());
  if (ValuesIn(served, place, count) > served.points) return served.tooFew;
  if (!covered) return PROV_NO_ADDRESS;
  if (served.group == GROUP_PI && count % 2 != 0) return PROV_REFUSED;
  PutValues(data, served, place, count);
  return data.size() == 0 && count != 0 ? served.tooFew : 0;
}

// The kind of points is told by the registers alone: analog values first, then states, then
// counters. Coils are states or nothing.
int FindAndRead(const PROVREQUEST& request, ByteWriter& data) {
  kit::Unread unread;
  for (const MODBUSGROUP group : {GROUP_AI, GROUP_DI, GROUP_PI}) {
    if (group == GROUP_AI && AsksForCoils(request)) continue;
    const SERVED served = ServedOf(request, group, unread);
    const int index = Holding(served.list(), request.address());
    if (index < 0) continue;
    const int error = ReadServed(request, served, index, data);
    return error == 0 && unread.found() ? PROV_NOT_YET : error;
  }
  return PROV_UNKNOWN_ADDRESS;
}

}  // namespace

bool CountsRegisters(const MODBUSDEVDEF& device) {
  return device.map->counters.empty() && device.bProvPiByteCount != 1;
}

const kit::Request& FirstInARow(const kit::RequestList& list, int index) {
  const auto follows = [&](const kit::Request& last) {
    return last.address + last.count == list.at(index)->address;
  };
  while (index > 0 && follows(*list.at(index - 1))) --index;
  return *list.at(index);
}

int ProvPointPort(int commid) {
  const int master = SioParam[commid].MasterPort;
  return IsVeloxPtr(master) ? master : commid;
}

bool ProvStateOf(const SIO_PARAM_VELOX_DEF& port, int point) {
  return kit::SourceOf(port, PNT_DI, point).on();
}

void ProvModbusRead(const PROVREQUEST& request) {
  if (request.target().family->code == kLocalIo) {
    ProvModbusProcessDiData_qm7310clite(request);
    return;
  }
  BYTE room[256];
  ByteWriter data(room, sizeof room);
  if (const int error = FindAndRead(request, data)) {
    ProvModbusMakeErrorResponse(request, static_cast<PROVERROR>(error));
    return;
  }
  ProvAnswer answer(request);
  answer.u8(request.function()).u8(static_cast<BYTE>(data.size())).bytes(data.data(), data.size());
  answer.send();
}

void ProvModbusDevStatus(const PROVREQUEST& request) {
  ProvAnswer answer(request);
  answer.u8(request.function()).u8(ProvHaveSoeData(ProvPointPort(request.commid)) >= 1 ? 1 : 0);
  answer.send();
}

void ProvModbuSoeDataProcess(const PROVREQUEST& request) {
  SOE_DEF event{};
  if (ProvAndDelGetSoeData(ProvPointPort(request.commid), &event) == 0) return;
  const DAY_TIME& time = event.SoeTime;
  ProvAnswer answer(request);
  answer.u8(request.function()).u8(16).fill(0, 3).u8(event.bStatus);
  answer.u16be(static_cast<WORD>(event.iPntNo)).fill(0, 2);
  answer.u8(static_cast<BYTE>(time.Year / 100)).u8(time.Year % 100).u8(time.Month & 0x0F);
  answer.u8(static_cast<BYTE>(time.WeekDay * 32 + (time.Day & 0x1F)));
  answer.u8(time.Hour & 0x1F).u8(time.Min & 0x3F);
  answer.u16be(static_cast<WORD>(time.Sec * 1000 + time.mSec));
  answer.send();
}
