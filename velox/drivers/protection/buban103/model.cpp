/*
 * Turns the lines of a device template into a Model and answers lookups in it. LoadModel has each
 * section's lines read by its handler in kSections, which takes the items strictly from left to
 * right. Only when all sections are in does it link groups to settings and number them, so the
 * sections may come in any order. Groups refer to settings by index, and the settings' points
 * follow the same order, so the list must not be rearranged afterwards.
 */
#include "drivers/protection/buban103/model.h"

#include "driverkit/setup/template.h"
#include "drivers/protection/hosttext.h"

namespace buban103 {
namespace {

using kit::Block;
using kit::Items;
using kit::Lines;

constexpr int kLongestValue = 64;  // so that every data set fits a frame
constexpr std::size_t kLongestName = 65, kLongestUnit = 17;

// Takes one item from the line even if it isn't a usable number, so the columns after it stay in
// place. A missing item gives the default, and of a larger number only the low eight bits remain:
// 300 becomes 44.
BYTE Byte(Items& line, int otherwise = 0) {
  const kit::Item item = line.next();
  return static_cast<BYTE>(item ? item.number(otherwise) : otherwise);
}

float Real(Items& line) { return static_cast<float>(line.next().decimal()); }

// These four columns are common to points and settings. The size is held between 1 and 64.
void ReadEntry(Items& line, DBINFO& point, BYTE type, BYTE size) {
  point.u8Group = Byte(line);
  point.u8ItemNo = Byte(line);
  point.u8DataType = Byte(line, type);
  point.u8DataLen = std::clamp<BYTE>(Byte(line, size), 1, kLongestValue);
}

template <std::vector<DBINFO> Model::*kList, BYTE kType, BYTE kSize>
void ReadPoint(Model& model, Block&, Items line) {
  // The items of a braced list are evaluated in order, so the columns are read as written. Analogs
  // and controls have one more column each, which must be read before the entry.
  DBINFO point{.u8Asdu = Byte(line), .u8Fun = Byte(line), .u8Inf = Byte(line)};
  if constexpr (kList == &Model::analogs) point.position = Byte(line, 1);
  if constexpr (kList == &Model::controls) point.selects = Byte(line) != 0;
  ReadEntry(line, point, kType, kSize);
  // On unless the template says 0, but off in any case for a point without an ASDU.
  point.u8LoopData = Byte(line, 1) != 0 && point.u8Asdu != 0;
  (model.*kList).push_back(point);
}

void ReadSetting(Model& model, Block&, Items line) {
  GROUPDATADEF setting;
  // An empty line still takes a place in the list, with ASDU 0. Leaving it out would shift the
  // index, and with it the point, of each setting after it.
  setting.u8Asdu = line.more() ? iec103::kGenericData : 0;
  ReadEntry(line, setting, iec103::kShortReal, 4);
  setting.iFixDataType = Byte(line);
  setting.m_szName = protection::HostText(line.next().text, kLongestName);
  setting.m_szUnit = protection::HostText(line.next().text, kLongestUnit);
  for (float* number :
       {&setting.m_fPrecision, &setting.m_fMinValue, &setting.m_fMaxValue, &setting.m_fStepValue})
    *number = Real(line);
  model.settings.push_back(std::move(setting));
}

void ReadGroup(Model& model, Block&, Items line) {
  // Unlike an empty setting, an empty group takes no place. Groups beyond kMostGroups are dropped.
  if (!line.more() || model.groups.size() >= Model::kMostGroups) return;
  model.groups.push_back({.m_iGroupNo = Byte(line),
                          .m_iDataType = Byte(line),
                          .m_bSingleWriteFix = Byte(line) != 0,
                          .cTitle = protection::HostText(line.next().text, kLongestName)});
}

const kit::Section<Model> kSections[] = {
    {"YX", Lines::kEach, ReadPoint<&Model::digitals, iec103::kDoublePoint, 1>},
    {"YC", Lines::kEach, ReadPoint<&Model::analogs, iec103::kShortReal, 4>},
    {"YM", Lines::kEach, ReadPoint<&Model::counters, iec103::kUnsignedInteger, 4>},
    {"YK", Lines::kEach, ReadPoint<&Model::controls, iec103::kDoublePoint, 1>},
    {"GROUP", Lines::kEach, ReadGroup},
    {"FIX", Lines::kEach, ReadSetting},
    {"FIXASDU", Lines::kOne,
     [](Model& model, Block&, Items line) {
       model.uSettingAsdu = Byte(line, iec103::kGenericData);
       model.uCpuNum = Byte(line, 1);
     }},
    {"CLOCK", Lines::kOne,
     [](Model& model, Block&, Items line) {
       model.m_sSyncTimeInfo = {.u8Fun = Byte(line, iec103::kGlobalFunction), .u8Inf = Byte(line)};
     }},
    {"RECORD", Lines::kOne,
     [](Model& model, Block&, Items line) {
       model.recorder = Byte(line);
       model.station = protection::HostText(line.next().text, kLongestName);
     }},
};

}  // namespace

const GROUPINFO* Model::group(int number) const {
  const auto found = std::ranges::find(groups, number, &GROUPINFO::m_iGroupNo);
  return found == groups.end() ? nullptr : &*found;
}

// The index in the whole list, not in the group, or -1 if there is none. The first match counts.
int Model::settingAt(int group, int entry) const {
  const auto found = std::ranges::find_if(
      settings, [&](const GROUPDATADEF& setting) { return setting.isEntry(group, entry); });
  return found == settings.end() ? -1 : static_cast<int>(found - settings.begin());
}

// The way back from a number to a position, which counts from 1; 0 means not found. With the
// numbers 1, 2, 4, number 4 gives 3 and number 3 gives 0.
int GROUPINFO::positionOf(DWORD number) const {
  const auto found = std::ranges::find(numbers, number, [](int one) { return DWORD(one); });
  return found == numbers.end() ? 0 : static_cast<int>(found - numbers.begin()) + 1;
}

// Null if the template has no lines to read. The model is const once it is handed out, so its
// holders can share it.
std::shared_ptr<const Model> LoadModel(int commid, const std::string& name) {
  const auto lines = kit::TemplateLines(commid, name);
  if (!lines) kit::LogMissingTemplate();
  if (!lines) return nullptr;
  auto model = std::make_shared<Model>();
  kit::ReadTemplate<Model>(*lines, kSections, *model);
  for (GROUPINFO& group : model->groups)
    for (int i = 0; i < std::ssize(model->settings); ++i)
      if (model->settings[i].generic() && model->settings[i].u8Group == group.m_iGroupNo)
        group.settings.push_back(i);
  for (GROUPINFO& group : model->groups) {
    const auto entryOf = [&](int setting) { return +model->settings[setting].u8ItemNo; };
    // Entries that strictly rise keep their gaps in the numbers: 3, 4, 6 become 1, 2, 4. If an
    // entry repeats or falls, as in 3, 6, 4, the differences would clash or go backwards, so the
    // settings are simply counted 1, 2, 3.
    const bool rising = std::ranges::adjacent_find(group.settings, std::ranges::greater_equal{},
                                                   entryOf) == group.settings.end();
    for (int i = 0; i < std::ssize(group.settings); ++i)
      group.numbers.push_back(
          rising ? entryOf(group.settings[i]) - entryOf(group.settings.front()) + 1 : i + 1);
  }
  return model;
}

}  // namespace buban103
