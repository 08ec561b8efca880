// SHIMEILE: equipment that is only given controls, each in one frame from "#" to "!".
#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

void MakeSHIMEILEYkYtCommand(const Order& order, ByteWriter& frame) {
  const kit::ControlStep& step = order.step();
  frame.u8('#').u8(order.function).u16be(step.address).u8(order.device.address()).u8(',');
  frame.number(step.code, step.code > 0xFF ? 2 : 1, true).u8('!');
}

constexpr ControlKind kControls{.frame = MakeSHIMEILEYkYtCommand,
                                .frames = ControlKind::kFirstStep,
                                .buffer = kit::kAtOnce,
                                .texts = {.prefix = "SHIMEILE--commid={port},",
                                          .builder = "MakeSHIMEILEYkYkcommand",
                                          .to = kConsole | kProtocol,
                                          .successTo = kConsole | kProtocol}};
constexpr Model gDevType[] = {{"standard", 0, &kControls}};
constexpr Member kMember{.name = "SHIMEILE", .models = gDevType, .receive = ShowOnly};

}  // namespace
}  // namespace building

void SHIMEILEReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL SHIMEILEDriver = building::DriverOfMember(
    "Shimeile Protocol", gpStrSHIMEILEConfigInfo, SHIMEILEReadProtocolConfig);
