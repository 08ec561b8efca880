// A data set on its way to the points of its vehicle's port.
#include "base/time/xtime.h"
#include "driverkit/setup/block.h"
#include "drivers/rail/trdp/port.h"
#include "records/drivertable.h"

namespace trdp {
namespace {

constexpr std::size_t kVehicleAt = 754;
constexpr double kHold = 10;  // seconds

// The port that serves the message's vehicle; -1: none, or too short to name one.
int Route(kit::Bytes message, const char* unknown) {
  ByteReader reader(message);
  reader.skip(kHeader + kVehicleAt);
  const int vehicle = reader.u16be();
  if (!reader.ok()) return -1;
  const int commid = FindR512PortByVehicleId(vehicle);
  if (commid < 0) ConsolePrint("%s %d\n", unknown, vehicle);
  return commid;
}

void Hear(int commid, Port& port, kit::Bytes message) {
  kit::CountGoodFrame(commid, message);
  port.roll.answered(TimeEx2(), 0, port.vehicle);
}

// While the digitals 225, 226, 329 and 330 are all off, one data set in ten seconds is taken.
bool IsHeldBack(Port& port, kit::Bytes data) {
  const double now = TimeEx2();
  if (!port.tcsn1_judge_flag) {
    if (((data[57] | data[78]) & 0b110) != 0) return false;
    DebugPrint("commid1 57 or 78 all 4 di status is 0");
    port.tcsn1_judge_flag = true;
    port.tcsn1_recordtime = now;
    return true;
  }
  const int word = ByteReader(data).u16be();
  ConsolePrint("wValue - pPortParam->tcsn1_value==>%d - %d = %d\n", word, 0, word);
  if (!kit::Passed(now, port.tcsn1_recordtime, kHold)) return true;
  DebugPrint("after 10 seconds...clear judge flag");
  port.tcsn1_judge_flag = false;
  return false;
}

bool Store(int commid, int comId, Map map, kit::Bytes message, Points& next) {
  const auto storing = kit::BroughtBy(commid, 0).told(comId);
  return Walk(commid, map, message.subspan(kHeader), next);
}

}  // namespace

Port* PortOf(int commid) {
  const bool ours = IsPort(commid) && SioParam[commid].ExtInfo != nullptr &&
                    SioParam[commid].ProtocolIdx == GetPortProtocolIdx("TRDP");
  return ours ? kit::BlockOf<Port>(commid) : nullptr;
}

int FindR512PortByVehicleId(int vehicle) {
  for (int commid = 0; commid < MaxPortNum; ++commid)
    if (const Port* port = PortOf(commid); port != nullptr && port->vihicleId == vehicle)
      return commid;
  return -1;
}

void TRDPPortDataProcess(kit::Bytes message) {
  const int commid = Route(message, "all port have no vehicle id set to");
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  Hear(commid, *port, message);
  if (IsHeldBack(*port, message.subspan(kHeader))) return;
  Points next;
  if (!Store(commid, port->comId, port->use_city ? kFirstSetWithCity : kFirstSet, message, next))
    return;
  port->comId1_end = next;
  ConsolePrint("commid = %d comId1_ai_end=%d comId1_di_end=%d\n", commid + 1, next.ai + 1,
               next.di + 1);
}

void TRDPComId2DataProcess(kit::Bytes message, int comId2) {
  const int commid = Route(message, "not find according viheicleId");
  Port* port = PortOf(commid);
  if (port == nullptr) return;
  if (port->comId2 != comId2) return DebugPrint("comId2 not equal");
  Hear(commid, *port, message);
  Points next = port->comId1_end;
  if (next.ai == 0) return DebugPrint("comId1 data hadn't process,must process in advance.");
  if (Store(commid, comId2, kSecondSet, message, next)) DebugPrint("end comid2");
}

}  // namespace trdp
