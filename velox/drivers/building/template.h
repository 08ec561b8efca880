// A device model as its template describes it (inf/<template>.inf). It never changes after it was
// read; what a device has for itself, its first points and its cursors, is in Device.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "driverkit/controls/controls.h"
#include "driverkit/setup/template.h"

namespace building {

inline constexpr int kMostPoints = 0x10000;

// A queued frame begins with its group and its index in it; neither leaves.
enum Group : BYTE {
  kAnalogs = 0,
  kStates = 1,
  kCounters = 2,
  kEvents = 3,
  kWaves = 4,
  kClock = 8,
  kGroups = 10,
  kControl = 11,
};

struct Template {
  int bitsPerRegister = 16;      // the device line's
  std::string_view types = "f";  // the letters that AIREG and PIREG know

  bool missing = false;   // no such template, or one that can't be read
  bool doubtful = false;  // a section that nobody knows may have told of more

  std::array<kit::RequestList, kGroups> groups;
  std::vector<kit::ValueFormat> analogs, counters;
  int namedStates = 0;  // YX: the device's digital points, whatever its requests bring
  std::vector<kit::ControlUnit> controls;
  std::size_t firstOfSection = 0;  // of the controls
};

using Section = kit::Section<Template>;

template <int group>
constexpr Section Requests(std::string_view name) {
  return {name, kit::Lines::kOne, [](Template& t, kit::Block&, kit::Items line) {
            t.groups[group] = kit::ReadRequests(line);
          }};
}
void ReadStateRequests(Template& t, kit::Block&, kit::Items line);

// `own` are the driver's lists of requests; layouts, controls and YX are the same for all. Never
// null: without a readable template a device asks nothing.
std::shared_ptr<const Template> GetDevParamFromTemplateFile(int commid, const std::string& name,
                                                            std::span<const Section> own,
                                                            Template start);

}  // namespace building
