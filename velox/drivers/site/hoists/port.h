// The monitors of a port. Unasked, each pushes frames that look like Modbus replies:
//
//     address, 03, count, section, version, 4 bytes, number (8), operator (8), values, CRC
#pragma once

#include <array>
#include <string>
#include <vector>

#include "driverkit/devices/schedule.h"
#include "driverkit/line/finder.h"
#include "drivers/site/siteport.h"

namespace hoists {

enum Section { PARAMCMD, REALDATACMD, OPCYCLCMD, ALARMCMD, STATUSCMD };  // the last has digitals
enum class Type { kHoist, kCrane, kOther };

struct Range {
  int first = 0;  // from 0
  int count = 0;
};

struct SHENGJIANGJIANDTAJIDEVDEF {
  BYTE bProvDevAddr = 0;
  Type type = Type::kOther;
  std::string m_szTemplateName;
  std::array<Range, 5> sections;
  kit::DeviceWatch watch;
  std::size_t m_iSendQuenceIdx = 0;
  double dProvDataTime = 0;
};
using Device = SHENGJIANGJIANDTAJIDEVDEF;

struct SHENGJIANGJIANDTAJIPORTDEF {
  kit::RollCall roll;
  std::string m_achSendQuence;
  int m_iMqttPeerPortNo = -1, m_iZlaqjgPeerPortNo = -1;
  std::vector<Device> devices;
  int curSendDevIdx = 0;
  kit::FrameFinder finder{260};
  kit::StateReport report;

  int count() const { return static_cast<int>(devices.size()); }
};
using Port = SHENGJIANGJIANDTAJIPORTDEF;

void ShengjiangjiAndTajiPortDataProcess(int commid, Port& port, kit::Bytes frame);
void FindNextProvShengjiangjiAndTajiCommand(int commid, Port& port, double now);

}  // namespace hoists
