// What an HJ212 port knows, on either side.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "driverkit/devices/rollcall.h"
#include "driverkit/points/firstvalues.h"
#include "driverkit/points/share.h"
#include "drivers/environment/hj212/frame.h"

namespace hj212 {

inline constexpr std::size_t kMostCodes = 128;
inline constexpr std::size_t kLongestPassword = 8;
inline constexpr int kCollectedFactors = 9;

struct HJ212DEVDEF {
  std::string m_u8DevAddr;  // MN
  std::string m_u8ST;       // the kind of system: 32 is waste water
  std::string m_u8CN;       // the command code of its real-time message
  std::string m_u8PW;
  std::string DevType;                        // its template
  std::vector<std::string> m_sCommandConfig;  // the factor code of each forwarding point
  kit::Share points;                          // of the collected factors, as many as it is given
  kit::DeviceWatch watch;
};

struct HJ212PORTDEF {
  kit::RollCall roll;
  double m_dRetryConstTimeOffline = 0;  // seconds for which a message keeps port and device online
  bool m_bRecvFlag = false;
  double m_dRecvTime = 0;
  environment::ReportCycle realTime;
  std::string hourTold;  // the last one: the clock may be set back over the full hour
  double away = 0;       // when the platform was away last
  kit::FirstValues firstValues;
  std::vector<HJ212DEVDEF> devices;
  environment::ReportLine line{kFraming};
};

void FindNextProvHJ212Command(int commid, HJ212PORTDEF& port, double now);
void HJ212PortDataProcess(int commid, HJ212PORTDEF& port, std::string_view segment);

}  // namespace hj212
