// What a port's devices have by their templates, held against what the port's line says. Where the
// points and controls of devices follow one another, one that is missing moves all behind it: a
// master would switch the next feeder's breaker.
//
//     const std::vector<kit::Inventory> devices = ...;  // in the port's order
//     const std::size_t sure = kit::SureControls(commid, devices);
//     port.devices.resize(kit::KnownPlaces(commid, devices));
//     ...                                               // the controls of the rest
//     port.controls.close(sure);
#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <string>
#include <vector>

namespace kit {

struct Inventory {
  std::string file;       // its template
  bool missing = false;   // which can't be read
  bool doubtful = false;  // or has a section that nobody knows
  bool placed = false;    // it says itself where its points are, so that nothing moves them
  int analogs = 0;
  int digitals = 0;
  int counters = 0;
  int controls = 0;
  int setPoints = 0;
};

// How many devices there are before the first one whose template is missing and moves others. All,
// when the port's line has as many of what would move as the other templates: it was made so.
std::size_t KnownPlaces(int commid, std::span<const Inventory> devices);

// Logs where the line has more or fewer than the templates. In how many devices, from the first on,
// it is sure which control is whose: with other controls in the line, those before the first
// doubtful template. Some drivers have kinds of points that no template describes: those aren't
// told.
enum class Templates { kDescribeAll, kDescribeSome };
std::size_t SureControls(int commid, std::span<const Inventory> devices,
                         Templates what = Templates::kDescribeAll);
// The same of set points, without a word: some models have others than their templates list.
std::size_t SureSetPoints(int commid, std::span<const Inventory> devices);

// Stations know controls and set points by their numbers on the port. Lines that nobody can use
// leave gaps in a device's numbers. They come last only in later devices with the template of the
// port's first one of their model.
void LogOtherNumbers(int commid, int device, const char* what);
template <class Unit>
void PutSpareLast(int commid, int device, const char* what, std::vector<Unit>& units) {
  const auto usable = [](const Unit& unit) { return unit.device >= 0; };
  if (!std::ranges::is_partitioned(units, usable)) LogOtherNumbers(commid, device, what);
  std::stable_partition(units.begin(), units.end(), usable);
}

}  // namespace kit
