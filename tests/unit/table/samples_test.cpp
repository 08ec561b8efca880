// The sample sites are sound, so nothing may be said against them at the start.
#include <gmock/gmock.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "base/paths.h"
#include "support/portbench.h"

namespace {

namespace fs = std::filesystem;

// As tools/installsite.py packs it.
PortBench::Files Members(const fs::path& site) {
  PortBench::Files files;
  for (const auto& entry : fs::recursive_directory_iterator(site)) {
    const std::string name = entry.path().lexically_relative(site).generic_string();
    if (!entry.is_regular_file() || name.starts_with("sites/")) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    std::string& text = files[name];
    for (std::string line; std::getline(file, line);)
      if (!name.ends_with(".inf") || !line.starts_with('#')) text += line + '\n';
    if (text.empty()) text = "\n";
  }
  return files;
}

// What the log says of slips.
constexpr char kSlip[] =
    "is described|more than|doesn't exist|stands where|whose source|is no |not read|no section|"
    "no driver|no template|left out|its line|both have|can't be read|writes, so|in UTF-16|"
    "unknown model|too long|devices .* share|has an expression|are no pair|is a float|two numbers|"
    "are asked for|no room|its detectors|its own among|an input there";

TEST(Samples, AreReadWithoutAWord) {
  const fs::path example = fs::path(HOSTILE_FOLDER) / "../../example";
  std::vector<fs::path> sites = {example};
  for (const auto& entry : fs::directory_iterator(example / "sites")) sites.push_back(entry.path());
  ASSERT_GT(sites.size(), 40u);
  for (const fs::path& site : sites) {
    const PortBench bench(std::vector<BenchPort>{}, Members(site));
    std::ifstream log(FilePath(paths::kRunningLog));
    ASSERT_TRUE(log.is_open());
    std::string line;
    while (std::getline(log, line))
      EXPECT_THAT(line, testing::Not(testing::ContainsRegex(kSlip))) << site.filename();
  }
}

}  // namespace
