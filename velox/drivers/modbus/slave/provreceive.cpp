#include "driverkit/line/sender.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/slave/prov.h"
#include "records/state.h"

namespace {

constexpr int kBroadcast = 0;
constexpr int kLongestAnswer = 300;  // in the poll buffer

// The device that is addressed, or -1. All of them are meant by 0, and the first one acts.
int DeviceOf(const MODBUSPORTPARAM& port, BYTE address) {
  return address == kBroadcast ? 0 : FindModbusDevFromProvAddr(port, address);
}

void ProvModbusProcessData(const PROVREQUEST& request) {
  // A master that doesn't wait for its answers isn't heard while too many of them wait.
  if (SioParam[request.commid].m_psVelox->PollCmd[kit::kAtOnce].MsgCnt >
      kRingBytes - kLongestAnswer)
    return;
  switch (request.function()) {
    case 1:
    case 2:
    case 3:
    case 4:
      return ProvModbusRead(request);
    case 5:
    case 6:
    case 16:
      return ProvModbusWrite(request);
    case 7:
      return ProvModbusDevStatus(request);
    default:
      return ProvModbusMakeErrorResponse(request, PROV_NO_FUNCTION);
  }
}

}  // namespace

void ProvModbusRecvDataToBuf(int commid, MODBUSPORTPARAM& port, const BYTE* buf, int len) {
  if (port.devices.empty() || len < 0) return;
  port.master.receive(
      commid, port.bTcpHead, port.collector, {buf, static_cast<std::size_t>(len)},
      [&](BYTE address) { return DeviceOf(port, address) >= 0; },
      [&](kit::Bytes frame, WORD transaction) {
        ProvModbusProcessData({commid, port, DeviceOf(port, frame[0]), frame, transaction});
      });
}

void ProvModbusTimer(int commid, MODBUSPORTPARAM& port, double now) {
  port.master.tend(commid, port.collector);
  ProvEndPulses(port, now);
  ProvFindNextModbusCommand(commid, port);
  port.master.send(commid, port.bTcpHead, now);
}

void ProvModbusMakeErrorResponse(const PROVREQUEST& request, PROVERROR code) {
  ProvAnswer answer(request);
  answer.u8(request.function() | 0x80).u8(code);
  answer.send();
}
