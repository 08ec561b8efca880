// The sample sites are sound, so nothing may be said against them at the start.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>

#include "base/paths.h"
#include "support/portbench.h"

namespace {

namespace fs = std::filesystem;

std::string Text(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator(file), {}};
}

// As tools/installsite.py packs it.
PortBench::Files Members(const fs::path& site) {
  PortBench::Files files;
  for (const auto& entry : fs::recursive_directory_iterator(site)) {
    const std::string name = entry.path().lexically_relative(site).generic_string();
    if (!entry.is_regular_file() || name.starts_with("sites/")) continue;
    std::string& text = files[name] = Text(entry.path());
    if (name.ends_with(".inf")) text = std::regex_replace("\n" + text, std::regex("\n#[^\n]*"), "");
  }
  return files;
}

// What the log says of slips.
const std::regex kSlip(
    "is described|more than|doesn't exist|stands where|whose source|is no |not read|no section|"
    "no driver|no template|left out|its line|both have|can't be read|writes, so|in UTF-16|"
    "unknown model");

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
      EXPECT_FALSE(std::regex_search(line, kSlip)) << site.filename() << ": " << line;
  }
}

}  // namespace
