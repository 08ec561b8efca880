#include "drivers/protection/record103.h"

#include <cmath>

#include "base/text/format.h"

namespace protection {
namespace {

constexpr const char* kChannelNames[] = {"Ia", "Ib", "Ic", "3I0", "Ua", "Ub", "Uc", "3U0"};
constexpr int kFirstVoltage = 5;

AICHANNElDISTURBANCE Description(const iec103::Disturbance::Channel& channel, int slot,
                                 bool binary) {
  const bool named = channel.acc >= 1 && channel.acc <= std::size(kChannelNames);
  const float factor = channel.rfa != 0 ? 1 / channel.rfa : 1;
  return {.ChannelId = named ? kChannelNames[channel.acc - 1]
                             : Format("Acc%d", channel.announced ? channel.acc : slot + 1),
          .unit = named && channel.acc >= kFirstVoltage ? "V" : "A",
          .fAFactor = std::isfinite(factor) ? factor : 1,
          .MinValue = binary ? -32768 : -99999,
          .MaxValue = binary ? 32767 : 99998,
          .Primary = SaturatedTo<int>(channel.rpv),
          .secondary = SaturatedTo<int>(channel.rsv),
          .fPrimary = channel.rpv,
          .fsecondary = channel.rsv};
}

}  // namespace

kit::comtrade::Record RecordOf(const iec103::Disturbance& disturbance, bool binary) {
  kit::comtrade::Record record{.rate = disturbance.interval != 0 ? 1e6 / disturbance.interval : 0,
                               .interval = static_cast<double>(disturbance.interval),
                               .samples = disturbance.noe,
                               .first = disturbance.first,
                               .trigger = disturbance.trigger,
                               .binary = binary};
  for (int slot = 0; const auto& channel : disturbance.channels)
    record.analogs.push_back({Description(channel, slot++, binary), channel.samples});
  for (const auto& tag : disturbance.tags)
    record.digitals.push_back(
        {{.ChannelId = Format("(Fun=%03d;Inf=%03d)", tag.fun, tag.inf), .ChannelState = 1},
         tag.states});
  return record;
}

}  // namespace protection
