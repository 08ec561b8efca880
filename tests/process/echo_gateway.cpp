// The gateway with three more drivers: ports of the protocol DEMO1 send back what they get and
// write set points and digital outputs to their line as they came,
// DEMO2 is a relay (relay.h) and METER a meter (meter.h).
// What the framework promises to any driver can be tested with it from outside.
#include <string_view>

#include "meter.h"
#include "ownrows.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "relay.h"

namespace {

void Echo(int commid, unsigned char* buf, int len) {
  const std::string_view text(reinterpret_cast<const char*>(buf), static_cast<std::size_t>(len));
  if (text == "please restart") RestartFlag = 1;
  if (text == "please reboot") RebootFlag = 1;
  AddNode(commid, buf, len);  // whoever holds the send right
}

}  // namespace

int main() {
  RunGateway({{.ProtocolName = "DEMO1",
               .RecvData = Echo,
               .Timer = [](int) {},
               .AoCtrlProcess = Echo,
               .DoCtrlProcess = Echo},
              kRelay,
              kMeter});
}
