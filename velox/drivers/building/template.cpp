#include "drivers/building/template.h"

namespace building {
namespace {

using kit::Block;
using kit::Items;
using kit::Lines;

int Announced(const Block& block) { return std::clamp(block.count, 0, kMostPoints); }

template <Group group, std::vector<kit::ValueFormat> Template::*table>
constexpr Section Layout(std::string_view name) {
  return {name, Lines::kOne,
          [](Template& t, Block&, Items line) {
            kit::ReadFormats(line, t.groups[group], t.*table, t.types);
          },
          [](Template& t, Block& block) { (t.*table).assign(Announced(block), {}); }};
}

void AnnounceControls(Template& t, Block& block) {
  t.firstOfSection = t.controls.size();
  t.controls.resize(std::min<std::size_t>(t.firstOfSection + Announced(block), kMostPoints));
}

void ParseYkParam(Template& t, Block& block, Items line) {
  const std::size_t at = t.firstOfSection + block.index;
  if (at < t.controls.size()) kit::ReadControl(line, t.controls[at]);
}

// Sections that nobody reads still end the one before them.
constexpr Section kCommon[] = {
    Requests<kAnalogs>("YCCMD"),
    {"YAOXINCMD", Lines::kOne, ReadStateRequests},
    Requests<kCounters>("YMCMD"),
    {"SOECMD"},
    {"WAVECMD"},
    {"PECMD"},
    {"PFCMD"},
    {"PECLSCMD"},
    Requests<kClock>("CHKTIMECMD"),
    {"GEEVENT"},
    {"GENUM"},
    Layout<kAnalogs, &Template::analogs>("AIREG"),
    Layout<kCounters, &Template::counters>("PIREG"),
    {"YKCMD", Lines::kEach, ParseYkParam, AnnounceControls},
    {.name = "SETTING", .part = true},
    {.name = "YX",
     .header = [](Template& t, Block& block) { t.namedStates = Announced(block); },
     .part = true},
};

}  // namespace

void ReadStateRequests(Template& t, Block&, Items line) {
  t.groups[kStates] = kit::ReadRequests(line, t.bitsPerRegister);
}

std::shared_ptr<const Template> GetDevParamFromTemplateFile(int commid, const std::string& name,
                                                            std::span<const Section> own,
                                                            Template start) {
  std::vector<Section> sections(own.begin(), own.end());
  sections.insert(sections.end(), std::begin(kCommon), std::end(kCommon));
  if (const auto lines = kit::TemplateLines(commid, "inf/" + name + ".inf"))
    kit::ReadTemplate<Template>(*lines, sections, start);
  else
    start.missing = true;
  // A layout that describes nothing is none.
  for (auto* formats : {&start.analogs, &start.counters})
    if (!formats->empty() && formats->front().registers == 0) formats->clear();
  return std::make_shared<const Template>(std::move(start));
}

}  // namespace building
