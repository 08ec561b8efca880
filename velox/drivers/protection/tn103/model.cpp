#include "drivers/protection/tn103/model.h"

#include <algorithm>

#include "base/text/format.h"
#include "driverkit/setup/template.h"
#include "drivers/protection/hosttext.h"

namespace tn103 {
namespace {

using kit::Block;
using kit::Item;
using kit::Items;
using kit::Lines;

constexpr int kMostEntries = 0xFFFF;  // of a map, and settings of a board
constexpr int kMostChannels = 255;    // of either kind that a relay can announce

// Spreadsheets fill short lines up with commas.
Items WithoutPadding(Items line) {
  const std::string_view text = line.rest();
  return Items(text.substr(0, text.find_last_not_of(',') + 1));
}

template <Group group>
void NewMap(Model& model, Block& block) {
  model.m_bPointMap[group].emplace(std::min(block.count, kMostEntries));
}

// Name, point and count. Each triple starts one entry behind the start of the one before, and
// each line at entry 0.
template <Group group>
void ParseTn103MapPointCmdCfg(Model& model, Block&, Items line) {
  std::vector<TN103POINTMAPDEF>& map = *model.m_bPointMap[group];
  line = WithoutPadding(line);
  for (int i = 0, size = static_cast<int>(map.size()); i < size && line.more(); ++i) {
    const std::string_view name = line.next().text;
    const Item point = line.next();
    const int run = std::clamp(line.next().digits(), 1, size - i);
    const int first = std::clamp(point.digits(), 1, kMostEntries) - 1;
    for (int k = 0; k < run; ++k) map[i + k] = {std::string(name), point ? first + k : -1};
  }
}

template <Group group>
constexpr kit::Section<Model> Map(std::string_view name) {
  return {name, Lines::kEvery, ParseTn103MapPointCmdCfg<group>, NewMap<group>};
}

// Name, group and number of settings; the last triple of the line holds.
void ParseTn103SettingCmdCfg(Model& model, Block& block, Items line) {
  if (block.index >= std::ssize(model.boards)) return;
  for (line = WithoutPadding(line); line.more();) {
    line.skip(1);
    model.boards[block.index] = {static_cast<BYTE>(line.next().digits()),
                                 std::clamp(line.next().digits(), 0, kMostEntries)};
  }
}

std::string Text(Items& line, std::size_t most) {
  return protection::HostText(line.next().text, most);
}

void GetTN103AiWaveInfoData(Model& model, Block& block, Items line) {
  if (block.index >= std::ssize(model.analogs)) return;
  AICHANNElDISTURBANCE& channel = model.analogs[block.index];
  channel = {.ChannelId = Text(line, 64),
             .ChPh = Text(line, 2),
             .ccbm = Text(line, 64),
             .unit = Text(line, 32),
             .fAFactor = static_cast<float>(line.next().decimal()),
             .fBOffset = static_cast<float>(line.next().decimal()),
             .iSkew = line.next().number(),
             .MinValue = static_cast<std::int16_t>(line.next().number()),
             .MaxValue = static_cast<std::int16_t>(line.next().number()),
             .Primary = line.next().number(),
             .secondary = line.next().number()};
  if (const Item side = line.next(); !side.empty()) channel.Ps = side.text[0];
}

void GetTN103DiWaveInfoData(Model& model, Block& block, Items line) {
  if (block.index >= std::ssize(model.digitals)) return;
  DICHANNElDISTURBANCE& channel = model.digitals[block.index];
  channel = {.ChannelId = Text(line, 64),
             .ChPh = Text(line, 2),
             .ccbm = Text(line, 64),
             .ChannelState = line.next().number() != 0};
  const int fun = line.next().number() & 0xFF;
  channel.ChannelId += Format("(%03d;%03d)", fun, line.next().number() & 0xFF);
}

const kit::Section<Model> kSections[] = {
    {"ZUHAO", Lines::kNone},
    {"SETTING", Lines::kEach, ParseTn103SettingCmdCfg,
     [](Model& model, Block& block) { model.boards.assign(std::min(block.count, kBoards), {}); }},
    Map<kFaults>("FAULTMAP"),
    Map<kAlarms>("ALARMMAP"),
    Map<kStates>("DI8MAP"),
    Map<kStates2>("DI9MAP"),
    Map<kProtectionBinaries>("DI14MAP"),
    Map<kTimedStates>("DI24MAP"),
    Map<kControls>("YK11MAP"),
    Map<kTaps>("YK12MAP"),
    Map<kStraps>("YK13MAP"),
    {"AIWAVE", Lines::kEach, GetTN103AiWaveInfoData,
     [](Model& model, Block& block) { model.analogs.assign(block.count & kMostChannels, {}); }},
    {"DIWAVE", Lines::kEach, GetTN103DiWaveInfoData,
     [](Model& model, Block& block) {
       model.digitals.assign(std::min(block.count, kMostChannels), {.ChannelId = kUnnamedState});
     }},
};

}  // namespace

std::shared_ptr<const Model> Tn103GetDevParamFromTemplateFile(int commid, const std::string& name) {
  auto model = kit::LoadTemplate<Model>(commid, "inf/" + name + ".inf", kSections);
  if (!model) kit::LogMissingTemplate();
  return model ? model : std::make_shared<const Model>();
}

}  // namespace tn103
