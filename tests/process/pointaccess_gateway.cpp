// The gateway as the owner of a point-access service at TCP 4000, which it polls on its main
// thread: in the timer of the port whose protocol is DEMO1.
#include <algorithm>
#include <cstdio>

#include "base/lock.h"
#include "functioncall.h"
#include "link/pointaccess/proc_scadadata.h"
#include "process/libmain.h"
#include "records/state.h"

namespace {

void* service;

void Poll(int) {
  if (service == nullptr) {
    service = getScadataHander();
    hander_set_port(service, 4000);
    hander_set_port(service, 4001);
  }
  hander_pollevent(service);
}

}  // namespace

int main() {
  std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);
  static FUNCTION_CALL table[kDriverRows];
  std::copy(FunctionCall, FunctionCall + kDriverRows, table);
  FunCallPtr = table;
  FUNCTION_CALL& row = table[GetPortProtocolIdx("DEMO1")];
  row = {.ProtocolName = row.ProtocolName, .Timer = Poll, .ProtocolExit = [](int) {
           destroyScadataHander(service);
         }};
  InitVeloxMutex();
  LibMain(128);
}
