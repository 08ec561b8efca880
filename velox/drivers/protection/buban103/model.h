// A device type, as its template inf/<type>.inf describes it. One template serves both sides: it
// says where a relay has its points, and where a master station finds those that are served.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "stacks/iec103/generic.h"

namespace buban103 {

using iec103::Asdu;
using iec103::Bytes;
using iec103::Octets;

// Beside those of iec103::Type.
enum MoreTypes : BYTE {
  kTimeTagged = 1,
  kRelativeTimeTagged = 2,
  kMeasurandsI = 3,
  kMeasurandsII = 9,
  kCounters = 36,
  kChangedState = 40,
  kStateEvent = 41,
  kAllStates = 44,
  kMeasurands = 50,
  kSettings = 61,
  kBreakerControl = 64,
  kTapControl = 65,
  kCounterInterrogation = 88,
};
enum MoreCauses : BYTE {
  kAfterFcbReset = 3,
  kAfterReset = 4,
  kRestart = 5,
  kPowerOn = 6,
  kLocalOperation = 11,
  kRemoteOperation = 12,
  kCommand = 20,  // from the relay: carried out
  kCommandRefused = 21,
};
inline constexpr BYTE kOneObject = 0x81;
// In the command byte of ASDUs 64 and 65, above 1 for off and 2 for on.
inline constexpr BYTE kSelectBit = 0x80, kCancelBit = 0x40;

enum GroupType : BYTE {
  GROUP_PLAIN_DI = 1,
  GROUP_PLAIN_SETTINGS = 5,
  GROUP_CONTROLS = 126,
  GROUP_COUNTERS = 127,
  GROUP_AI = 128,
  GROUP_DI = 129,
  GROUP_SETTINGS = 130,
};

// A point or a control on the line.
struct DBINFO {
  BYTE u8Asdu = 0;  // 0: a spare point
  BYTE u8Fun = 0;
  BYTE u8Inf = 0;
  BYTE position = 0;     // of a measurand in its ASDU, from 1
  bool selects = false;  // a control that the relay wants selected first
  BYTE u8Group = 0;
  BYTE u8ItemNo = 0;
  BYTE u8DataType = 0;
  BYTE u8DataLen = 0;
  bool u8LoopData = true;  // served in interrogations

  bool generic() const { return u8Asdu == iec103::kGenericData; }
  bool isEntry(int group, int entry) const {
    return generic() && u8Group == group && u8ItemNo == entry;
  }
};

struct GROUPDATADEF : DBINFO {
  enum Kind : BYTE { kAsItsPoint = 0, kSwitch = 2 };  // others are analog
  BYTE iFixDataType = kAsItsPoint;
  std::string m_szName;
  std::string m_szUnit;
  float m_fPrecision = 0;
  float m_fMinValue = 0;
  float m_fMaxValue = 0;
  float m_fStepValue = 0;
};

struct GROUPINFO {
  BYTE m_iGroupNo = 0;
  BYTE m_iDataType = 0;
  bool m_bSingleWriteFix = false;  // the relay takes one setting a write
  std::string cTitle;
  std::vector<int> settings;  // its entries, among the model's settings
  // What the host calls each of them: they count as the relay's entries do, from 1 for the first.
  std::vector<int> numbers;

  int positionOf(DWORD number) const;  // from 1; 0: none
};

struct Model {
  static constexpr std::size_t kMostGroups = 16;

  std::vector<DBINFO> digitals, analogs, counters, controls;
  std::vector<GROUPDATADEF> settings;
  std::vector<GROUPINFO> groups;
  BYTE uSettingAsdu = iec103::kGenericData;
  BYTE uCpuNum = 1;
  DBINFO m_sSyncTimeInfo{.u8Fun = iec103::kGlobalFunction};
  std::optional<BYTE> recorder;  // the function type of disturbance data, when they are read
  std::string station;

  bool genericSettings() const {
    return uSettingAsdu == iec103::kGenericData || uSettingAsdu == iec103::kGenericCommand;
  }
  const GROUPINFO* group(int number) const;
  int settingAt(int group, int entry) const;  // -1: none
};

std::shared_ptr<const Model> LoadModel(int commid, const std::string& name);  // null: unreadable

}  // namespace buban103
