// What a device template says about a kind of relay: which entries of its groups become which
// points, where its settings are, and what its disturbance channels are called.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "driverkit/disturbances/comtrade.h"

namespace tn103 {

// The groups of generic data.
enum Group : BYTE {
  kSystem = 0,
  kSystem2 = 1,
  kSettings = 2,
  kSettings2 = 3,
  kFaults = 4,
  kAlarms = 5,
  kProtectionAnalogs = 6,
  kMeasurands = 7,
  kStates = 8,
  kStates2 = 9,
  kCounters = 10,
  kControls = 11,
  kTaps = 12,
  kStraps = 13,
  kProtectionBinaries = 14,
  kTimedStates = 24,
};
inline constexpr int kGroups = 25;
inline constexpr int kBoards = 4;
inline constexpr char kUnnamedState[] = "(000;000)";

// Entry i of a map is the relay's i-th point of that group on the port.
struct TN103POINTMAPDEF {
  std::string pPointName;
  int PointMap = -1;  // the relay's entry, from 0; -1: none
};

struct Model {
  struct Board {
    BYTE iGroupNo = 0;
    int iFixNum = 0;
  };

  std::array<std::optional<std::vector<TN103POINTMAPDEF>>, kGroups> m_bPointMap;
  std::vector<Board> boards;
  std::vector<AICHANNElDISTURBANCE> analogs;
  std::vector<DICHANNElDISTURBANCE> digitals;  // their names end in "(FUN;INF)"
};

// A template that can't be opened says nothing.
std::shared_ptr<const Model> Tn103GetDevParamFromTemplateFile(int commid, const std::string& name);

}  // namespace tn103
