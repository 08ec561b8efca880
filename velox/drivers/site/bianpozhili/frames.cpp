// Where the frames of the line end, and whether they are good.
#include <algorithm>
#include <functional>

#include "driverkit/line/checksum.h"
#include "drivers/site/bianpozhili/port.h"

namespace slope {
namespace {

// Whether bytes 1 to 3, as far as they have come, may be of some sensor's type and module.
bool MayNameSensor(const Port& port, kit::Bytes held, bool orZero) {
  for (std::size_t at = 1; at < std::min<std::size_t>(held.size(), 4); ++at) {
    const auto fits = [&](const Device& device) {
      const int name[] = {0, device.wDevType, device.wModuleNo >> 8, device.wModuleNo & 0xFF};
      return device.isSensor() && held[at] == name[at];
    };
    if (!(orZero && held[at] == 0) && std::ranges::none_of(port.devices, fits)) return false;
  }
  return true;
}

}  // namespace

int ReplyLength(const Port& port, kit::Bytes held) {
  if (held[0] == kAcknowledgement) return 1;
  if (held.size() < 2) return kit::kMore;
  if (held[0] == kShortReply && held[1] > 2) return held[1];
  if (IsReading(held)) return held.size() < 3 ? kit::kMore : held[2] + 5;
  if (!MayNameSensor(port, held, false)) return kit::kNoStart;
  if (held.size() < 5) return kit::kMore;
  return held[4] == 0 ? 19 : ByteReader(held).u16be() == kChannels ? 26 : 23;
}

int RequestLength(const Port& port, kit::Bytes held) {
  if (held[0] != kShortRequest && held[0] > 31) return kit::kNoStart;
  if (held.size() < 2) return kit::kMore;
  if (held[0] == kShortRequest && held[1] > 2) return held[1];
  if (IsReading(held)) return 8;
  if (!MayNameSensor(port, held, true)) return kit::kNoStart;
  return ByteReader(held).u16be() == kChannels ? 9 : 8;
}

kit::Check Judge(kit::Bytes frame, BYTE shortStart) {
  if (frame.size() == 1) return kit::Check::kUnchecked;
  const std::size_t end = frame.size() - 2;
  if (frame[0] == shortStart)
    return kit::Judged(frame[end] == 0 && frame.back() == kit::Check_CalXor(frame.first(end)));
  return kit::Judged(kit::IsSealed(
      frame, IsModbus(frame) ? kit::ByteOrder::kLowFirst : kit::ByteOrder::kHighFirst));
}

void SealShort(kit::Frame& frame) {
  const BYTE sum = kit::Check_CalXor(frame.all());
  frame.u8(0).u8(sum);
}

}  // namespace slope
