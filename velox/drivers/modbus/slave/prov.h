// The driver's other side: on a forwarding port it is a slave. The device lines are the
// addresses that masters ask, and their templates say which of the port's forwarding points a
// register or a coil shows and what a write does. Answers wait in the port's most urgent poll
// buffer for the next tick.
//
//   provreceive.cpp   requests, cut out of the line's bytes and told apart
//   provvalues.cpp    points as registers and coils
//   provcontrols.cpp  controls, set points and the clock
//   provlocalio.cpp   a slave that shows the gateway's own inputs and outputs
//   provpush.cpp      boards that are written to unasked
#pragma once

#include "driverkit/points/unread.h"
#include "drivers/modbus/device.h"
#include "drivers/modbus/master/requests.h"
#include "records/ports.h"

// Families that a slave's device line may name for what they change.
inline constexpr int kMimicBoard = 23;  // moniping
inline constexpr int kLocalIo = 141;    // qm7310clite
inline constexpr int kZhongye = 147;

// Slots of a forwarding port.
void ProvModbusRecvDataToBuf(int commid, MODBUSPORTPARAM& port, const BYTE* buf, int len);
void ProvModbusTimer(int commid, MODBUSPORTPARAM& port, double now);
void ModbusProvMakeYkYtCommand(int commid, MODBUSPORTPARAM& port, const kit::Control& control);

// A master's request, from the address on, without TCP header and check sum.
struct PROVREQUEST {
  int commid;
  MODBUSPORTPARAM& port;
  int device;  // the one that it addresses
  kit::Bytes frame;
  WORD transaction;  // of its TCP header

  BYTE function() const { return frame[1]; }
  WORD address() const { return word(2); }
  WORD count() const { return word(4); }
  // The first register that is written.
  WORD value() const { return function() == 16 ? word(7) : word(4); }
  // What is written with function code 16, behind its byte count.
  kit::Bytes written() const { return frame.size() > 7 ? frame.subspan(7) : kit::Bytes{}; }

  MODBUSDEVDEF& target() const { return port.devices[device]; }
  // Nobody answers a broadcast. TCP has none: there, 0 means the only unit.
  bool isBroadcast() const { return frame[0] == 0 && !port.bTcpHead; }

 private:
  WORD word(std::size_t at) const {
    return at + 2 <= frame.size() ? static_cast<WORD>(frame[at] << 8 | frame[at + 1]) : WORD{0};
  }
};

// Begins with the request's address; the caller writes the rest, function code first.
class ProvAnswer : public ModbusEntry {
 public:
  explicit ProvAnswer(const PROVREQUEST& request)
      // In place of what a master's own request says about its reply, an answer carries the
      // transaction that it belongs to.
      : ModbusEntry(static_cast<BYTE>(request.transaction >> 8),
                    static_cast<BYTE>(request.transaction), request.frame[0]),
        request_(request) {}
  void send() {
    if (!request_.isBroadcast()) queue(request_.commid, kit::kAtOnce);
  }

 private:
  const PROVREQUEST& request_;
};

enum PROVERROR : BYTE {
  PROV_NO_FUNCTION = 1,  // or not for these registers
  PROV_NO_ADDRESS = 2,   // the registers end before the request does
  PROV_REFUSED = 3,      // a set point that nobody takes, half a counter
  PROV_NOT_YET = kit::Unread::kBusy,
  PROV_FEW_ANALOGS = 8,  // the port has fewer points than are asked for
  PROV_TOO_MANY = 9,     // more than one answer holds; no such local input or output
  PROV_FEW_DIGITALS = 10,
  PROV_FEW_COUNTERS = 11,
  PROV_UNKNOWN_ADDRESS = 12,
};
void ProvModbusMakeErrorResponse(const PROVREQUEST& request, PROVERROR code);

// The port whose forwarding points are served: the second line of a pair shows the first one's.
int ProvPointPort(int commid);
// What a forwarding point of that port shows now; off where it has none.
bool ProvStateOf(const SIO_PARAM_VELOX_DEF& port, int point);

// Whether the counters of a later block or device begin behind as many points as there are
// registers before them.
bool CountsRegisters(const MODBUSDEVDEF& device);
// A master may read on from one of the template's requests into the next when that follows without
// a gap. The points are those that it finds from the first one on, wherever it begins.
const kit::Request& FirstInARow(const kit::RequestList& list, int index);

// Function codes 1 to 4, and 7: whether events wait.
void ProvModbusRead(const PROVREQUEST& request);
void ProvModbusDevStatus(const PROVREQUEST& request);
// The oldest event as an answer. For masters that fetch events; none has been met yet.
void ProvModbuSoeDataProcess(const PROVREQUEST& request);

// Function codes 5, 6 and 16.
void ProvModbusWrite(const PROVREQUEST& request);

// What a write switches: the control's number from 0, and the step that the master named.
struct PROVCONTROL {
  int number = -1;
  bool close = false;
  const kit::ControlStep* step = nullptr;

  explicit operator bool() const { return number >= 0; }
  int operation() const { return close ? 1 : 2; }
};
PROVCONTROL FindProvModbusYkYtIdx(const PROVREQUEST& request, std::size_t step = 0);
// The answer to a control: the request again, or why it is refused.
void ProvModbusYkYtResponsion(const PROVREQUEST& request, int erridx);

void ProvModbusProcessDiData_qm7310clite(const PROVREQUEST& request);
void ProvModbusYkYtProcess_qm7310clite(const PROVREQUEST& request);
void ProvEndPulses(MODBUSPORTPARAM& port, double now);

// Queues what the port's board shows, when nothing else waits.
void ProvFindNextModbusCommand(int commid, MODBUSPORTPARAM& port);
// All analog and digital points, one frame at a time, as if they had been asked for. For
// devices of the kdlian kind; no port drives one yet.
void ProvMakeModbusKDLIANCommand(int commid, MODBUSPORTPARAM& port, BYTE bAddr, BYTE bCurAddrIdx);
