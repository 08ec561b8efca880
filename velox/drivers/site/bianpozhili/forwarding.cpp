// Answers a master as the configured devices would, from the port's forwarding analogs. A point
// that the port doesn't have is answered with a fixed reading, which masters at sites rely on.
#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "driverkit/points/source.h"
#include "drivers/site/bianpozhili/port.h"

namespace slope {
namespace {

constexpr int kMostHours = 61;  // whose length still fits its byte
constexpr std::size_t kMostData = 120;

// Reads the forwarding analogs from one point on.
class Readings {
 public:
  Readings(int commid, int first) : commid_(commid), next_(first) {}

  std::optional<kit::Source> source() {
    const int point = next_++;
    if (point < 0 || point >= kit::ServedCount(commid_, PNT_AI)) return std::nullopt;
    return kit::SourceOf(commid_, PNT_AI, point);
  }
  DWORD raw(DWORD missing) {
    const auto from = source();
    return from ? from->raw : missing;
  }
  float value(float missing) {
    const auto from = source();
    return from ? from->value : missing;
  }

 private:
  int commid_;
  int next_;
};

// Nothing that the tag says is asked for on this side.
void Answer(int commid, const kit::Frame& reply) {
  kit::Queue(commid, kit::kAtOnce, {0, 0, 0}, reply.all());
}

// With just the points that the devices have on a collecting port, their values are passed on as
// they were collected. Any other port has two counts in front of a sensor's three values, and four
// points in front of a rain gauge's.
bool PassesOn(int commid, const Port& port) {
  const Device& last = port.devices.back();
  return kit::ServedCount(commid, PNT_AI) == last.base + last.share();
}

void AnswerShort(int commid, const Port& port, kit::Bytes request) {
  const auto device = std::ranges::find(port.devices, kShort, &Device::wDevType);
  if (device == port.devices.end())
    return ConsolePrint(
        "ProvBianpoZhiliPortDataProcess: Unfind Matched Device, wDevType = 0x%02x\n", kShort);
  kit::Frame reply;
  reply.u8(kShortReply);
  if (request[2] == kClockSet) {
    reply.u8(5).u8(kClockSet);
  } else if (request[2] == kClockRead) {
    const DAY_TIME time = LocalNow();
    reply.u8(12).u8(kClockRead).u8(static_cast<BYTE>(time.Year % 2000)).u8(time.Month).u8(time.Day);
    reply.u8(time.Hour).u8(time.Min).u8(time.Sec).u8(time.WeekDay);
  } else if (request[2] == kQuery && request.size() >= 10 && request[7] <= kMostHours) {
    reply.u8(9 + 4 * request[7]).u8(kQuery).bytes(request.subspan(3, 4));
    const bool onlyThisHour = PassesOn(commid, port);
    Readings points(commid, device->base + (onlyThisHour ? 0 : 4));
    for (int hour = 0; hour < request[7]; ++hour)
      for (const DWORD missing : {42, 29})
        reply.number(hour > 0 && onlyThisHour ? missing : points.raw(missing), 2, false);
  } else {
    return;
  }
  SealShort(reply);
  Answer(commid, reply);
}

void AnswerVersions(int commid, const Port& port, kit::Bytes request) {
  const auto part = [&](int at, int size) {
    return kit::Item{std::string_view(port.m_szMadeDateTime).substr(at, size), true}.digits();
  };
  for (const Device& device : port.devices) {
    if (!device.isSensor()) continue;
    kit::Frame reply;
    reply.u16be(device.wDevType).u16be(device.wModuleNo).bytes(request.subspan(4, 2));
    reply.u8(port.m_iBroadCastNo).number(part(0, 4), 2, true);
    reply.number(part(5, 2), 1, true).number(part(8, 2), 1, true).fill(0, 4);
    reply.u8(port.m_iMasterVersion).u8(port.m_iGujianVersion);
    Answer(commid, reply.seal(kit::ByteOrder::kHighFirst));
  }
}

void PutChannel(kit::Frame& reply, Readings points) {
  const DWORD first = points.raw(0), second = points.raw(0);
  reply.u8(static_cast<BYTE>((first & 7) | (second & 15) << 4));
  for (const float missing : {1507.19f, 682.93f, 19.94f}) reply.f32be(points.value(missing));
  kit::PutBcd(reply, points.raw(8) % 100'000'000, 4);
}

void PutThreeValues(kit::Frame& reply, Readings points, bool counts) {
  for (int i = 0; i < 2; ++i) reply.number(counts ? points.raw(0) : 0, 3, false);
  reply.u16be(kit::WholeOf<std::int16_t>(100.0 * points.value(24.12f)));
  for (const float missing : {-0.284303f, 0.439523f})
    reply.u32be(kit::WholeOf<std::int32_t>(1e6 * points.value(missing)));
}

void AnswerSensor(int commid, const Port& port, kit::Bytes request) {
  ByteReader in(request);
  const WORD type = in.u16be(), module = in.u16be();
  if (type == 0 && module == 0) return AnswerVersions(commid, port, request);
  const auto device =
      std::ranges::find_if(port.devices, [&](const Device& d) { return d.isNamedIn(request); });
  if (device == port.devices.end())
    return ConsolePrint(
        "ProvBianpoZhiliPortDataProcess: Unfind Matched Device, wDevType = 0x%04x, wModuleNo = "
        "0x%04x\n",
        type, module);
  kit::Frame reply;
  reply.bytes(request.first(4)).u8(request[4] | 0x80);
  if (type == kChannels) {
    reply.bytes(request.subspan(5, 2));
    PutChannel(reply, {commid, device->base + 6 * std::max(request[5] - 1, 0)});
  } else if (HasThreeValues(type)) {
    PutThreeValues(reply, {commid, device->base}, !PassesOn(commid, port));
  } else {
    return;
  }
  Answer(commid, reply.seal(kit::ByteOrder::kHighFirst));
}

void PutRegisters(ByteWriter& data, kit::ValueFormat format,
                  const std::optional<kit::Source>& from) {
  if (format.type == 'f' && (format.registers == 2 || format.registers == 4)) {
    const float value = from ? from->value : 500;
    format.registers == 2 ? data.f32be(value) : data.f64be(value);
    return;
  }
  const int width = format.registers == 2 ? 4 : 2;
  const std::int64_t range = std::int64_t{1} << (8 * width);
  std::int64_t number = width == 4 ? 300 : 500;
  if (from && from->factor > 0) number = kit::RawOf<std::int64_t>(from->value, from->factor);
  data.number(std::clamp(number, -range / 2, range - 1), width, true);
}

// What a register holds: which of the device's values, and which part of it.
struct Place {
  int value = -1;  // from 0; -1: none
  kit::ValueFormat format;
  int part = 0;
};

// Registers that the template doesn't name look like the first one's neighbours.
Place PlaceOf(const Device& device, int reg, int sinceStart) {
  const auto widthOf = [](kit::ValueFormat format) {
    return format.registers == 2 || format.registers == 4 ? int{format.registers} : 1;
  };
  const kit::ValueFormat first = device.format(0);
  if (device.groups.at(0) == nullptr) return {reg, first, 0};
  for (int i = 0; const kit::Request* group = device.groups.at(i); ++i) {
    const int end = group->address + group->count;
    int at = group->address, value = group->firstPoint;
    if (reg < at || reg >= end) continue;
    for (; at + widthOf(device.format(value)) <= reg; ++value) at += widthOf(device.format(value));
    return {value, device.format(value), reg - at};
  }
  return {-1, first, sinceStart % widthOf(first)};
}

void AnswerModbus(int commid, const Port& port, kit::Bytes request) {
  const auto device = std::ranges::find(port.devices, request[0], &Device::bProvDevAddr);
  if (device == port.devices.end()) return;
  ByteReader in(request.subspan(2));
  const int start = in.u16be();
  const int count = std::min<int>(in.u16be(), kMostData / 2);
  kit::Frame reply;
  reply.bytes(request.first(2)).u8(static_cast<BYTE>(2 * count));
  for (int i = 0; i < count; ++i) {
    const Place place = PlaceOf(*device, start + i, i);
    BYTE room[8];
    ByteWriter value(room, sizeof room);
    Readings point(commid, device->own.at(place.value));
    PutRegisters(value, place.format, point.source());
    reply.bytes(room + 2 * place.part, 2);
  }
  Answer(commid, reply.seal());
}

}  // namespace

void ProvBianpoZhiliPortDataProcess(int commid, const Port& port, kit::Bytes request) {
  port.roll.status.show(0, true);
  if (request[0] == kShortRequest) return AnswerShort(commid, port, request);
  if (IsModbus(request)) return AnswerModbus(commid, port, request);
  AnswerSensor(commid, port, request);
}

}  // namespace slope
