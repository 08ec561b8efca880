// The gateway as the owner of a point-access service at TCP 4000, which it polls on its main
// thread: in the timer of the port whose protocol is DEMO1.

#include "link/pointaccess/proc_scadadata.h"
#include "ownrows.h"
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
  RunGateway({{.ProtocolName = "DEMO1", .Timer = Poll, .ProtocolExit = [](int) {
                 destroyScadataHander(service);
               }}});
}
