// The one decoder of all maps.
#include "drivers/rail/trdp/signals.h"

#include "base/log.h"
#include "driverkit/points/image.h"

namespace trdp {
namespace {

// Turns a vehicle's data set into points by walking a map: a stretch repeats its runs, and a run
// repeats its signal. For each signal, LayoutOf gives the width and byte order, WalkRun reads the
// number, and Write converts it by its coding. All share one Points, whose counters move with each
// point written. So the order of the map is the numbering, and a run put in its middle shifts the
// points of its kind behind it.
struct Layout {
  std::size_t width;
  bool highFirst;
};

constexpr Layout LayoutOf(Coding coding) {
  switch (coding) {
    case BE16:
    case OFS:
      return {2, true};
    case LE16:
    case SLE16:
    case SM10:
    case SM12:
      return {2, false};
    case BE32:
    case POS1:
    case POS2:
      return {4, true};
    case LE32:
      return {4, false};
    // U8 and the digital codings take one byte. A new coding that is wider needs a case above, or
    // the signals behind it are read from the wrong places.
    default:
      return {1, false};
  }
}

// Divided by the highest power of ten below it, but for `kept`.
float Position(std::int32_t a, int kept) {
  for (int bound = 1000000000; bound > kept; bound /= 10) {
    const int divisor = bound / kept;
    // With `kept` 10, 116500000 is first above 100000000, so it is divided by 10000000 and gives
    // 11.65; with `kept` 100 it gives 116.5.
    if (a > bound) return static_cast<float>(a) / static_cast<float>(divisor);
  }
  return static_cast<float>(a);
}

float Tenths(DWORD word, DWORD signBit) {
  // Sign and magnitude, not two's complement: with sign bit 0x200, the word 0x20F has the size 15
  // and becomes -1.5. Bits above the sign are dropped.
  const auto size = static_cast<float>((word & (signBit - 1)) * 0.1);
  return (word & signBit) != 0 ? -size : size;
}

void WriteChoices(int commid, const Run& run, std::size_t at, int byte, Points& next) {
  for (const Field& field : run.fields) {
    for (int value = 0; value < field.values; ++value) {
      if (field.label != nullptr) ConsolePrint("%s %d \n", field.label, next.di);
      if (field.tellsByte) ConsolePrint("\n(%d:)di start %d \n ", static_cast<int>(at), next.di);
      // The shift comes before the mask. With shift 4, mask 3 and three values, byte 0x20 holds 2
      // and writes off, off, on.
      kit::WriteState(commid, next.di++, (byte >> field.shift & field.mask) == value);
    }
  }
}

void Write(int commid, const Run& run, std::size_t at, DWORD number, Points& next) {
  const auto raw = [&](DWORD value) { kit::WriteRaw(commid, PNT_AI, next.ai++, value); };
  const auto real = [&](float value) { kit::WriteValue(commid, PNT_AI, next.ai++, value); };
  const auto state = [&](bool on) { kit::WriteState(commid, next.di++, on); };
  const auto whole = static_cast<std::int32_t>(number);
  switch (run.coding) {
    case SLE16:
      // By way of 16 bits the sign spreads over the whole word: 0xFFFE becomes 0xFFFFFFFE, which
      // is -2.
      return raw(static_cast<DWORD>(static_cast<std::int16_t>(number)));
    case OFS:
      // 650 becomes 25.
      return raw(SaturatedTo<DWORD>((whole - 400) * 0.1));
    case SM10:
      return real(Tenths(number, 0x200));
    case SM12:
      return real(Tenths(number, 0x800));
    case POS1:
      return real(tolng(whole));
    case POS2:
      return real(tolat(whole));
    case BITS:
      for (int bit = 0; bit < 8; ++bit) state((number >> bit & 1) != 0);
      return;
    case CHOICES:
      return WriteChoices(commid, run, at, whole, next);
    case BRAKE:
      state(number == 1);
      return state(number != 1);
    default:
      return raw(number);
  }
}

bool WalkRun(int commid, const Run& run, std::size_t at, kit::Bytes data, Points& next) {
  const Layout layout = LayoutOf(run.coding);
  for (int i = 0; i < run.count; ++i, at += layout.width) {
    // A new reader for each signal, so that `at` always counts from the start of the data.
    ByteReader reader(data);
    reader.skip(at);
    const auto number = static_cast<DWORD>(reader.number(layout.width, layout.highFirst));
    if (!reader.ok()) {
      ConsolePrint("数据字节(%d)超过接收到的字节数(%d)\n", static_cast<int>(at),
                   static_cast<int>(data.size()));
      // `next` stays at the first point not written, and Walk gives up the rest of the map as
      // well.
      return false;
    }
    Write(commid, run, at, number, next);
  }
  return true;
}

}  // namespace

float tolng(std::int32_t a) { return Position(a, 10); }
float tolat(std::int32_t a) { return Position(a, 100); }

// With a stretch at 10, a stride of 8 and a run at 2, the second round reads from byte 20. One
// round writes all its runs before the next begins.
bool Walk(int commid, Map map, kit::Bytes data, Points& next) {
  for (const Stretch& stretch : map)
    for (int i = 0; i < stretch.times; ++i)
      for (const Run& run : stretch.runs)
        if (!WalkRun(commid, run, stretch.at + i * stretch.stride + run.at, data, next))
          return false;
  return true;
}

}  // namespace trdp
