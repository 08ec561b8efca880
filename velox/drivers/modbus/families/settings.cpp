#include "drivers/modbus/families/settings.h"

#include <algorithm>

namespace {

constexpr std::size_t kSkkCpus = 2;

// The names that GE gives the formats of its values, by their codes.
constexpr std::string_view szDataType_L90_ID[] = {
    "F001", "F002", "F003", "F004", "F005", "F006", "F011", "F012", "F013", "F040", "F050", "F051",
    "F052", "F060", "F070", "F071", "F072", "F073", "F074", "F100", "F101", "F102", "F103", "F104",
    "F105", "F106", "F108", "F109", "F110", "F111", "F112", "F113", "F114", "F115", "F117", "F118",
    "F119", "F122", "F123", "F124", "F125", "F126", "F127", "F128", "F129", "F130", "F131", "F133",
    "F134", "F135", "F136", "F138", "F140", "F141", "F142", "F143", "F144", "F145", "F146", "F147",
    "F148", "F152", "F154", "F155", "F156", "F157", "F158", "F159", "F166", "F167", "F168", "F169",
    "F170", "F171", "F172", "F173", "F174", "F175", "F176", "F177", "F178", "F180", "F181", "F183",
    "F185", "F186", "F190", "F200", "F201", "F202", "F203", "F204", "F205", "F206", "F207", "F208",
    "F222", "F230", "F300", "F400", "F500", "F501", "F502", "F504", "F505", "F506", "F507", "F509",
    "F510", "F511", "F512", "F600"};
static_assert(std::size(szDataType_L90_ID) == 112);
constexpr std::string_view szDataType_LPS_ID[] = {
    "F1",  "F2",  "F3",  "F4",   "F5",      "F6",     "F7",      "F8",   "F9",  "F10",
    "F11", "F12", "F13", "F14",  "F17",     "F18",    "F20",     "F22",  "F26", "F27",
    "F28", "F43", "F48", "F49",  "F52",     "F56",    "F57",     "F58",  "F59", "F60",
    "F61", "F69", "P10", "P100", "F_FLOAT", "F_WORD", "F_SHORT", "F_STR"};
static_assert(std::size(szDataType_LPS_ID) == 38);

// Formats that take more than one register.
constexpr struct {
  std::string_view name;
  WORD registers;
} kWideFormats[] = {
    {"F003", 2}, {"F004", 2},  {"F011", 120}, {"F040", 3},  {"F050", 2},  {"F051", 2}, {"F052", 2},
    {"F060", 2}, {"F071", 2},  {"F072", 3},   {"F073", 4},  {"F074", 10}, {"F143", 2}, {"F200", 20},
    {"F201", 4}, {"F202", 10}, {"F203", 8},   {"F204", 40}, {"F205", 6},  {"F206", 3}, {"F207", 2}};

bool SameName(std::string_view a, std::string_view b) {
  const auto upper = [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; };
  return std::ranges::equal(a, b, {}, upper, upper);
}

int FormatNamed(std::string_view name, std::span<const std::string_view> names, int otherwise) {
  const auto at = std::ranges::find_if(names, [&](auto known) { return SameName(known, name); });
  return at != names.end() ? static_cast<int>(at - names.begin()) : otherwise;
}

void End(kit::Block& block) { block.index = block.count; }

// An item that names no number leaves it to the request that reads the CPU's settings.
int CountOf(const MODBUSTEMPLATE& map, const kit::Item& item, int cpu) {
  if (!item) return 0;
  const kit::Request* request = map.groups[GROUP_PF].at(cpu);
  const int count = item.number() > 0 ? item.number() : request != nullptr ? request->count : 0;
  return std::clamp(count, 0, kMostTemplatePoints);
}

int ReadCounts(MODBUSTEMPLATE& map, kit::Items line) {
  int total = 0;
  map.settingBlocks.assign(static_cast<std::size_t>(map.cpus), {});
  for (int cpu = 0; cpu < map.cpus; ++cpu) {
    SETTINGBLOCK& block = map.settingBlocks[static_cast<std::size_t>(cpu)];
    block.count = std::min(CountOf(map, line.next(), cpu), kMostTemplatePoints - total);
    total += block.count;
  }
  return total;
}

// The block's first line says how many settings follow. True when this was it.
bool IsFirstLine(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  if (block.index != 0) return false;
  if (map.groups[GROUP_PF].empty()) {
    End(block);
    return true;
  }
  map.settingFormats.clear();
  block.count = ReadCounts(map, line) + 1;
  block.index = 1;
  return true;
}

void AddRun(MODBUSTEMPLATE& map, kit::Block& block, SETTINGFORMAT setting, int run,
            WORD registers) {
  for (int left = block.take(std::max(run, 1)); left > 0; --left) {
    map.settingFormats.push_back(setting);
    ++setting.address;
    setting.offset = static_cast<WORD>(setting.offset + registers);
  }
}

float Decimal(const kit::Item& item, float otherwise) {
  return item.empty() ? otherwise : static_cast<float>(item.decimal());
}

}  // namespace

void InitFixAlstomConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  if (IsFirstLine(map, block, line)) return;
  SETTINGFORMAT setting;
  setting.address = static_cast<WORD>(NumberOr(line.next(), 0));
  setting.format = static_cast<BYTE>(NumberOr(line.next(), 2));
  setting.registers = static_cast<BYTE>(NumberOr(line.next(), 1));
  setting.factor = Decimal(line.next(), 1);
  setting.delta = Decimal(line.next(), 0);
  AddRun(map, block, setting, line.next().number(), setting.registers);
}

std::string_view ModbusL90FormatName(int datatype) {
  const bool known = datatype >= 0 && datatype < static_cast<int>(std::size(szDataType_L90_ID));
  return known ? szDataType_L90_ID[datatype] : "END";
}

WORD ModbusL90RegNumFromDataType(int datatype) {
  const std::string_view name = ModbusL90FormatName(datatype);
  for (const auto& wide : kWideFormats)
    if (wide.name == name) return wide.registers;
  return 1;
}

void InitFixL90LPSConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  if (IsFirstLine(map, block, line)) return;
  constexpr int kGelps = 9;
  constexpr int kWord = 35;
  SETTINGFORMAT setting;
  setting.address = static_cast<WORD>(NumberOr(line.next(), 0));
  const std::string_view name = line.next().text;
  setting.format =
      static_cast<WORD>(map.family == kGelps ? FormatNamed(name, szDataType_LPS_ID, kWord)
                                             : FormatNamed(name, szDataType_L90_ID, 0));
  setting.factor = Decimal(line.next(), 1);
  const WORD registers = ModbusL90RegNumFromDataType(setting.format);
  setting.registers = static_cast<BYTE>(registers);
  if (!map.settingFormats.empty()) {
    const SETTINGFORMAT& last = map.settingFormats.back();
    setting.offset = static_cast<WORD>(last.offset + last.registers);
  }
  AddRun(map, block, setting, line.next().number(), registers);
}

void InitFixNumMerlinGerinConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  if (map.groups[GROUP_PF].empty()) return End(block);
  map.settingBlocks.resize(static_cast<std::size_t>(map.cpus));
  const int cpu = block.index;
  if (block.take(1) == 0 || cpu >= map.cpus) return;
  SETTINGBLOCK& settings = map.settingBlocks[static_cast<std::size_t>(cpu)];
  settings.count = CountOf(map, line.next(), cpu);
  settings.function = static_cast<BYTE>(line.next().number());
}

void InitFixNumTop9xxx_hConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  if (!map.groups[GROUP_PF].empty()) ReadCounts(map, line);
  End(block);
}

void InitFixSKKConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  if (map.groups[GROUP_PF].empty()) return End(block);
  const auto cpu = static_cast<std::size_t>(block.index);
  if (block.take(1) == 0 || cpu >= kSkkCpus) return;
  map.settingFormats.resize(cpu + 1);
  SETTINGFORMAT& settings = map.settingFormats[cpu];
  settings.address = static_cast<WORD>(line.next().number());
  settings.format = static_cast<WORD>(line.next().number());
  settings.registers = static_cast<BYTE>(line.next().number());
  // Without a register of their own, they begin where the CPU's settings are read.
  const kit::Request* request = map.groups[GROUP_PF].at(block.index - 1);
  if (settings.address == 0 && request != nullptr) settings.address = request->address;
}

void InitFixPBMGMBSConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  const int index = block.index;
  if (block.take(1) == 0 || index >= map.cpus) return;
  map.settings.resize(static_cast<std::size_t>(index) + 1);
  SETTINGREGISTER& setting = map.settings.back();
  setting.function = static_cast<BYTE>(line.next().number());
  setting.address = static_cast<WORD>(line.next().number());
  setting.pause = static_cast<WORD>(line.next().number());
  // Without a register of its own, the one that the settings request reads.
  const kit::Request* request = map.groups[GROUP_PF].at(index);
  if (setting.address == 0 && request != nullptr) setting.address = request->address;
}

void ParseModbusMapCmdCfg(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  constexpr std::size_t kMostValues = 8;
  int first = 0;
  map.panels.board.clear();
  while (line.more() && map.panels.board.size() < kMostValues) {
    const int points = std::clamp(line.next().digits(), 0, kMostTemplatePoints);
    map.panels.board.push_back({first, points});
    first += points;
  }
  block.take(block.count);
}
