/*
 * Fills a template from the lines of a SETTING block, either one register per line or a single
 * line of point counts that are laid end to end.
 */
#include "modbus/settings.h"

#include <algorithm>

void InitFixPBMGMBSConfig(MODBUSTEMPLATE& map, kit::Block& block, kit::Items line) {
  const int index = block.index;
  if (block.take(1) == 0 || index >= map.cpus) return;
  // Growing to index + 1 makes back() the entry of this very line.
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
    // Counts of 3 and 2 give {0, 3} and {3, 2}.
    const int points = std::clamp(line.next().digits(), 0, kMostTemplatePoints);
    map.panels.board.push_back({first, points});
    first += points;
  }
  block.take(block.count);
}
