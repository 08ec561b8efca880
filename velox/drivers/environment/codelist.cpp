#include "drivers/environment/codelist.h"

#include <algorithm>
#include <cstdint>

#include "driverkit/setup/template.h"

namespace environment {
namespace {

constexpr int kLineSize = 512;
constexpr std::string_view kBlocks[] = {"YC", "YX", "YM", "YKCMD", "CMD", "SETTING"};

// Takes an item off the line's front. One that no comma follows is none, and stays.
kit::Item Leading(std::string_view& line) {
  kit::Items items(line);
  const kit::Item item = items.next();
  if (item.last) return {};
  line = items.rest();
  return item;
}

}  // namespace

int ReadCodeList(int commid, const std::string& name,
                 const std::function<int(std::string_view entry)>& take) {
  const auto lines = kit::TemplateLines(commid, "inf/" + name + ".inf", kLineSize);
  if (!lines) return 0;
  int size = 0, analogs = 0;
  std::int64_t values = 0;
  bool listing = false;
  for (std::string_view line : *lines) {
    if (const kit::Item count = Leading(line); !count.empty()) size = count.number();
    const std::string_view block = Leading(line).text;
    if (size > 0 && std::ranges::count(kBlocks, block) != 0) {
      values = 0;
      listing = block == "YC";
      if (listing) analogs = size;
    }
    if (listing && values < size) values += take(line);
  }
  return analogs;
}

}  // namespace environment
