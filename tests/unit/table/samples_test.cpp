// The sample sites are sound, so nothing may be said against them at the start.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "support/portbench.h"
#include "support/runninglog.h"

namespace {

namespace fs = std::filesystem;

// As tools/installsite.py packs it.
PortBench::Files Members(const fs::path& site) {
  // Keys are paths relative to the site, written with forward slashes on each platform, so the
  // prefix test and later lookups such as "config.ini" work alike everywhere.
  PortBench::Files files;
  for (const auto& entry : fs::recursive_directory_iterator(site)) {
    const std::string name = entry.path().lexically_relative(site).generic_string();
    // The example is itself a site and keeps further sites in its "sites" folder. Without this
    // prefix test their files would be packed as members of the outer site as well.
    if (!entry.is_regular_file() || name.starts_with("sites/")) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    // The subscript makes the entry at once, so a file with no lines is still a member.
    std::string& text = files[name];
    // getline drops the line end and the loop puts it back, so a last line without one gains it.
    // Lines that start with '#' are left out of .inf files alone.
    for (std::string line; std::getline(file, line);)
      if (!name.ends_with(".inf") || !line.starts_with('#')) text += line + '\n';
    // An empty file, or an .inf file of nothing but '#' lines, becomes a single line end, so no
    // member's text is empty.
    if (text.empty()) text = "\n";
  }
  return files;
}

// What the log says of slips.
constexpr char kSlip[] =
    "is described|more than|doesn't exist|stands where|whose source|is no |not read|no section|"
    "no driver|no template|left out|its line|both have|can't be read|writes, so|in UTF-16|"
    "unknown model|too long|devices .* share|has an expression|are no pair|is a float|two numbers|"
    "are asked for|no room|its detectors|its own among|an input there|before its devices|"
    "names fewer|second time|both publish|are both at|means the first|masters and clouds|"
    "changes another|of rtubegin|amid its|masters read|counters of device";

TEST(Samples, AreReadWithoutAWord) {
  const fs::path example = fs::path(HOSTILE_FOLDER) / "../../example";
  std::vector<fs::path> sites = {example};
  for (const auto& entry : fs::directory_iterator(example / "sites")) sites.push_back(entry.path());
  // With an empty or misplaced folder the loop would find little to check and the test would pass.
  // The count prevents that.
  ASSERT_GT(sites.size(), 40u);
  for (const fs::path& site : sites) {
    // The bench gets no ports of its own, just the site's files. It has to be built before the log
    // is opened, as its start is what is being judged.
    const PortBench bench(std::vector<BenchPort>{}, Members(site));
    std::ifstream log(FilePath(paths::kRunningLog));
    // A log that can't be opened would yield no lines, and so no failures.
    ASSERT_TRUE(log.is_open());
    std::string line;
    while (std::getline(log, line))
      EXPECT_THAT(line, testing::Not(testing::ContainsRegex(kSlip))) << site.filename();
  }
}

// With the first control's digital wrong, "close feeder 1" would close feeder 2's breaker.
TEST(Samples, AControlAtAnotherDevicesDigitalIsTold) {
  // Each case replaces a piece of a sample's configuration and names the numbers that the message
  // must then hold. For "modbus" it must read "port 1: control 4 is device 2's, but digital 1 ...
  // is device 1's (2 such)".
  const struct {
    const char *site, *right, *wrong;
    int port, control, digital, such;
  } cases[] = {
      {"modbus", ",8,1,0,4,", ",8,2,0,3,1,0,1,", 1, 4, 1, 2},
      {"qzmodbus", ",6,1,0,4,", ",6,2,0,3,1,0,1,", 1, 4, 1, 2},
      {"building", ",2,1,0,4,end", ",2,2,0,3,1,0,1,end", 1, 4, 1, 2},
      {"buban103", "1,0,2,4,0,2", "1,0,4", 1, 3, 3, 1},
      {"spabusv25", "1,0,1,4,0,1", "1,0,2", 1, 2, 2, 1},
      {"a101", "1,0,1,5,0,1", "1,0,2", 1, 2, 2, 1},
      {"tn103", "1,0,2,7,0,2", "1,0,4", 40, 3, 3, 2},
      {"net103", "4,0,2,12,0,2", "4,0,4", 40, 3, 6, 2},
  };
  for (const auto& c : cases) {
    // The files are read anew for each case, so no edit reaches the next one.
    PortBench::Files files = Members(fs::path(HOSTILE_FOLDER) / "../../example/sites" / c.site);
    std::string& config = files["config.ini"];
    // A sample that has changed must stop the test here: replace() throws when its position is
    // npos.
    ASSERT_NE(config.find(c.right), config.npos) << c.site;
    // The first occurrence alone is replaced, and the new text may be longer or shorter than the
    // old.
    config.replace(config.find(c.right), std::strlen(c.right), c.wrong);
    // The added port's measurebegin line begins with the number of the port under test, so this
    // has to follow the case's own port.
    config += Format(
        "\nportbegin,60,7001,127.0.0.1,2,0,0.0.0.0,0,LRWORKSPROTECT,,,,0,6,0,0,0,0,0,0,,,,1,end\n"
        "measurebegin,%d,1,0,6,end\nprotocolbegin,0,end\n",
        c.port);
    const PortBench bench(std::vector<BenchPort>{}, files);
    // Devices 2 and 1 are fixed in the expected text, so a new case must set a control of device 2
    // against a digital of device 1.
    EXPECT_EQ(
        Logged("masters and clouds"),
        Format("port %d: control %d is device 2's, but digital %d, by which masters and clouds "
               "find it, is device 1's (%d such): change it only together with the masters' "
               "lines\n",
               c.port, c.control, c.digital, c.such))
        << c.site;
  }
}

// "Close feeder 2" would close feeder 1's breaker.
TEST(Samples, TwoDevicesWithOneAddressAreTold) {
  // In the DLT645 case the equal addresses are those of devices 1 and 3, with another between
  // them, so comparing neighbours alone wouldn't do.
  const struct {
    const char *protocol, *settings, *told;
  } cases[] = {
      {"MODBUS", "0,0,a,1,0,3,30,0,0,2,7,,,1,a,,,,,,,,,,,,,,,,r,7,,,1,b,,,,,,,,,,,,,,,,r,end",
       "port 1: devices 1 and 2 both have address 7\n"},
      {"DLT645",
       "0,0,3,202403010001,m,1997,0,1,1,28,9,t,2,m,1997,0,1,1,28,9,t,"
       "202403010001,m,1997,0,1,1,28,9,t,end",
       "port 1: devices 1 and 3 both have address 202403010001\n"},
      {"BUBAN103", "0,30,0,0,9,0,1,6,1,255,30,2,17,,r,1,1,1,1,1,17,,r,4,4,2,3,4,end",
       "port 1: devices 1 and 2 both have address 17\n"},
      {"BUBAN103", "0,30,0,0,9,0,1,6,2,8,30,1,17,,r,1,1,1,1,1,9,30,1,17,,r,4,4,2,3,4,end", ""},
  };
  for (const auto& c : cases) {
    // The log of the case before is removed first, so that Logged finds only what this bench has
    // said.
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const PortBench bench{c.protocol, c.settings};
    EXPECT_EQ(Logged("both have"), c.told) << c.protocol;
  }
}

}  // namespace
