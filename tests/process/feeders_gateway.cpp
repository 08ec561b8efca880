// The gateway with three rows of a test's own. DEMO1 is the CAN master. DEMO2 stands in the place
// of the IEC 61850 server: a line "command value point device" from its peer becomes a write
// operation for port 1, and its answer goes back as a line. GPSCLOCK is the bridge for bytes.
#include <sstream>

#include "base/bytes.h"
#include "base/text/format.h"
#include "drivers/protection/dvpcan/dvpcan.h"
#include "drivers/rail/tcptoserial.h"
#include "ownrows.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "route/commands.h"

// A program with some of the drivers only may lack these.
#pragma weak CAN20AReadProtocolConfig
#pragma weak CAN20AReadConfig
#pragma weak CAN20ARecvData
#pragma weak CAN20ATimer
#pragma weak CAN20AYkYtProcess
#pragma weak CAN20ASendSystemTime
#pragma weak CAN20AExit
#pragma weak CAN20AVeloxCmdProcess
#pragma weak tcptoserialReadProtocolConfig
#pragma weak tcptoserialReadConfig
#pragma weak tcptoserialRecvData
#pragma weak tcptoserialTimer
#pragma weak tcptoserialYkYtProcess
#pragma weak tcptoserialSendSystemTime
#pragma weak tcptoserialExit

namespace {

void Say(int commid, const std::string& line) {
  AddNode(commid, line.data(), static_cast<int>(line.size()));
}

void Ask(int commid, unsigned char* buf, int len) {
  std::istringstream lines(std::string(buf, buf + len));
  int command = 0, value = 0, point = 0;
  for (std::string device; lines >> command >> value >> point >> device;) {
    PROV_WRITEOPERATION_DEF& pending = SioParam[0].m_psVelox->ProvWriteOperationMsg;
    pending.m_iCmdFrom = CMD_FROM_PROV_PORT;
    pending.m_iProvPortIdx = commid;
    pending.m_iWriteOperateCommand = command;
    pending.OperationValue = value;
    SetText(pending.m_strLDevicename, device);
    WRITEOPERATION_PARAM operation{command, point, value, kTowardsDevice};
    SendWriteOperationCommand(0, &operation);
  }
}

void Answer(int commid, int command, int value, int result) {
  Say(commid, Format("%d %d %d\n", command, value, result));
}

}  // namespace

int main() {
  RunGateway({{.ProtocolName = "DEMO1",
               .ReadProtocolConfig = CAN20AReadProtocolConfig,
               .ReadConfig = CAN20AReadConfig,
               .RecvData = CAN20ARecvData,
               .Timer = CAN20ATimer,
               .YkYtProcess = CAN20AYkYtProcess,
               .SendSystemTime = CAN20ASendSystemTime,
               .ProtocolExit = CAN20AExit,
               .VeloxCmdProcess = CAN20AVeloxCmdProcess},
              {.ProtocolName = "DEMO2",
               .RecvData = Ask,
               .Timer = [](int) {},
               .WriteOperationProcess = Answer},
              {.ProtocolName = "GPSCLOCK",
               .ReadProtocolConfig = tcptoserialReadProtocolConfig,
               .ReadConfig = tcptoserialReadConfig,
               .RecvData = tcptoserialRecvData,
               .Timer = tcptoserialTimer,
               .YkYtProcess = tcptoserialYkYtProcess,
               .SendSystemTime = tcptoserialSendSystemTime,
               .ProtocolExit = tcptoserialExit}});
}
