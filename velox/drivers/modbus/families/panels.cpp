/*
 * Turns the lines of a device template into entries of the tables in panels.h. The order of the
 * next() calls in a reader is the order of items on its line, so moving a call changes the format.
 * Some readers fill one entry that the caller hands over; others write through Run into a table
 * that must already have its size, starting at the block's index. Points are written from 1 and
 * stored from 0.
 */
#include "drivers/modbus/families/panels.h"

#include <algorithm>

#include "records/state.h"

namespace {

// Port numbers above any port mean the device's own.
constexpr int kFirstOwnPort = 162;

// Point 1 becomes 0; 0 and negative numbers become 0 as well, and 70000 becomes 65535.
int FromOne(int number) { return std::clamp(number, 1, kMostTemplatePoints + 1) - 1; }

// A range may be told in several lines.
int Longer(int count, int by) {
  // A count below 1 still adds one point, and the sum stops at the limit: 65000 and 1000 give
  // 65535.
  return std::min(count + std::clamp(by, 1, kMostTemplatePoints), kMostTemplatePoints);
}

std::string Text(const kit::Item& item, std::size_t most) { return std::string(item.cut(most)); }

// Entries of a run: as many as the table still holds.
template <class Entry>
std::span<Entry> Run(std::vector<Entry>& table, kit::Block& block, int run) {
  // An index behind the end gives an empty run, so nothing is written. In a table of 10, index 8
  // and a run of 5 reach entries 8 and 9 at most.
  const std::size_t at = std::min<std::size_t>(std::max(block.index, 0), table.size());
  const int room = static_cast<int>(table.size() - at);
  return std::span(table).subspan(at, std::min(block.take(std::max(run, 1)), room));
}

}  // namespace

int NumberOr(const kit::Item& item, int otherwise) {
  return item.empty() ? otherwise : item.digits();
}

void ReadRange(POINTRANGE& range, kit::Items line) {
  range.first = FromOne(line.next().number());
  range.count = Longer(range.count, line.next().number());
}

void ReadStatistics(STATISTICSRANGE& range, kit::Items line, bool withType) {
  if (withType) {
    static constexpr std::string_view kTypes[] = {"MAX", "AVERGE", "MIN", "CP95"};
    const kit::Item type = line.next();
    const auto* const known = std::ranges::find(kTypes, type.text);
    // The place in kTypes is the value of STATISTICSRANGE::TYPE, so both must keep one order.
    range.type = static_cast<int>(known - kTypes);
    // A type may also be a number from 1: 3 gives 2, which is MIN. Zero or less gives -1, which is
    // no type.
    if (known == std::end(kTypes)) range.type = std::max(type.number(), 0) - 1;
  }
  range.first = FromOne(line.next().number());
  range.count = Longer(range.count, line.next().number());
}

void ReadLed(LEDCFG& led, kit::Items line) {
  led.ledNo = static_cast<BYTE>(std::max(line.next().number(), 0));
  const int port = std::max(line.next().number(), 0);
  // Port 0 becomes -1, none; 1 to 161 become 0 to 160; from 162 on it is kOwnPort.
  led.portNo = port < kFirstOwnPort ? port - 1 : kOwnPort;
  led.pointNo = FromOne(line.next().number());
  led.ledType = std::max(line.next().number(), 0) - 1;
}

void InitMnpAiParam(std::vector<MPAICFG>& values, kit::Block& block, kit::Items line) {
  MPAICFG value;
  value.regNo = static_cast<BYTE>(NumberOr(line.next(), 2));
  value.deciNum = static_cast<BYTE>(NumberOr(line.next(), 0));
  const kit::Item factor = line.next();
  // An empty factor must mean 1, since 0 would wipe out the value.
  value.fFactor = factor.empty() ? 1.0f : static_cast<float>(factor.decimal());
  value.portNo = FromOne(NumberOr(line.next(), 1));
  value.pointNo = FromOne(NumberOr(line.next(), 1));
  for (MPAICFG& entry : Run(values, block, NumberOr(line.next(), 1))) {
    entry = value;
    // Entries of a run show consecutive points: point 5 and a run of 3 store 4, 5 and 6.
    ++value.pointNo;
  }
}

void InitMnpDiParam(std::vector<LEDCFG>& leds, kit::Block& block, kit::Items line) {
  LEDCFG led;
  led.portNo = FromOne(NumberOr(line.next(), 1));
  led.pointNo = FromOne(NumberOr(line.next(), 1));
  for (LEDCFG& entry : Run(leds, block, NumberOr(line.next(), 1))) {
    entry = led;
    ++led.pointNo;
  }
}

void GetModbusAiWaveInfoData(AICHANNEL& channel, kit::Items line) {
  channel.ChannelId = Text(line.next(), 64);
  channel.ChPh = Text(line.next(), 2);
  channel.ccbm = Text(line.next(), 64);
  channel.unit = Text(line.next(), 32);
  channel.fAFactor = static_cast<float>(line.next().decimal());
  channel.fBOffset = static_cast<float>(line.next().decimal());
  channel.iSkew = line.next().number();
  // Limits are cut to signed 16 bits, so 65535 is stored as -1.
  channel.MinValue = static_cast<std::int16_t>(line.next().number());
  channel.MaxValue = static_cast<std::int16_t>(line.next().number());
  channel.Primary = line.next().number();
  channel.secondary = line.next().number();
  // An empty item means 's', while one that tests false leaves Ps as it was. Of a longer text only
  // the first letter counts.
  if (const kit::Item side = line.next()) channel.Ps = side.empty() ? 's' : side.text.front();
}

void GetModbusDiWaveInfoData(DICHANNEL& channel, kit::Items line) {
  channel.ChannelId = Text(line.next(), 64);
  channel.ChPh = Text(line.next(), 2);
  channel.ccbm = Text(line.next(), 64);
  channel.ChannelState = line.next().number() != 0 ? 1 : 0;
}

void InitSoaParam(std::vector<SOACFG>& commands, kit::Block& block, kit::Items line) {
  // The items are taken inside the loop, so a full table leaves the line unread.
  for (SOACFG& command : Run(commands, block, 1)) {
    command.bFuncode = static_cast<BYTE>(line.next().number());
    command.regAddr = static_cast<WORD>(line.next().number());
    command.delaytime = line.next().number();
  }
}
