// The gateway with a row of a test's own: DEMO1 is the bridge for bytes.
#include <algorithm>
#include <cstdio>

#include "base/lock.h"
#include "drivers/rail/tcptoserial.h"
#include "functioncall.h"
#include "process/libmain.h"
#include "records/state.h"

// A program with some of the drivers only may lack this one.
#pragma weak tcptoserialReadProtocolConfig
#pragma weak tcptoserialReadConfig
#pragma weak tcptoserialRecvData
#pragma weak tcptoserialTimer
#pragma weak tcptoserialYkYtProcess
#pragma weak tcptoserialSendSystemTime
#pragma weak tcptoserialExit

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  static FUNCTION_CALL table[kDriverRows];
  std::copy(FunctionCall, FunctionCall + kDriverRows, table);
  FunCallPtr = table;
  table[GetPortProtocolIdx("DEMO1")] = {.ProtocolName = "DEMO1",
                                        .ReadProtocolConfig = tcptoserialReadProtocolConfig,
                                        .ReadConfig = tcptoserialReadConfig,
                                        .RecvData = tcptoserialRecvData,
                                        .Timer = tcptoserialTimer,
                                        .YkYtProcess = tcptoserialYkYtProcess,
                                        .SendSystemTime = tcptoserialSendSystemTime,
                                        .ProtocolExit = tcptoserialExit};
  InitVeloxMutex();
  LibMain(128);
}
