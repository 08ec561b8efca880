// A TRDP port serves one vehicle, whichever TRDP port its messages arrive at.
#pragma once

#include "driverkit/devices/rollcall.h"
#include "driverkit/line/collector.h"
#include "drivers/rail/trdp/signals.h"

namespace trdp {

inline constexpr int kHeader = 40;
inline constexpr int kLongestMessage = 8320;

struct TRDPPORTPARAM {
  kit::RollCall roll;
  kit::DeviceWatch vehicle;  // the line's time counts others too
  int comId = 0;
  int comId2 = 0;
  int vihicleId = 0;
  bool use_city = false;

  kit::Collector bytes{kLongestMessage};
  kit::Connection connection;

  bool tcsn1_judge_flag = false;  // first data sets are held back
  double tcsn1_recordtime = 0;
  Points comId1_end;  // where the second data set's points begin; 0 until a whole first one came
};
using Port = TRDPPORTPARAM;

Port* PortOf(int commid);                  // null for a port of another driver
int FindR512PortByVehicleId(int vehicle);  // the lowest; -1: none

// Whole messages, with header and padding. They stay in the buffer of the port that received them.
void TRDPPortDataProcess(kit::Bytes message);
void TRDPComId2DataProcess(kit::Bytes message, int comId2);

// Of bytes that begin with a message. 1: no whole header, 2: its check is wrong, 3: the comId isn't
// the port's, and what the port has collected is dropped. Else 0.
int checkIfWholePackage(int commid, const BYTE* buf, int len);

// A port has nothing to ask: the command is empty, and poll buffer `cmdType` refuses it.
void MakeTRDPPollCommand(int commid, int cmdidx, int cmdType);
// Despite its name, it gives analog 0 the raw value 0.
void TRDPDiDataProcess(int commid, Port& port, int iDevNo);

// There are no controls and no forwarding side: these do nothing.
void TRDPYkYtProcess(int commid, unsigned char* buf, int len);
void ProvTRDPRecvData(int commid, unsigned char* buf, int len);
void ProvTRDPYkYtProcess(int commid, Port& port);

}  // namespace trdp
