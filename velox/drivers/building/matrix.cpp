// MATRIX: matrix switches. They are asked and switched with short texts that name no device, and
// reply in the frames of curtain motors.
#include "base/text/format.h"
#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

BYTE Digit(int number) { return static_cast<BYTE>('0' + number); }

// The count is a byte, not a digit.
void MakeMATRIXCommand5(const Device& device, const kit::Request& request, ByteWriter& frame) {
  if (device.reachable())
    frame.u8(Digit(request.address)).u8(',').u8(static_cast<BYTE>(request.count));
}

// "3,Y" or "12,3,Y"
void MakeMATRIXYkYtCommand(const Order& order, ByteWriter& frame) {
  const WORD code = order.step().code;
  if (order.function != 1) frame.u8(Digit(code / 10)).u8(Digit(code % 10)).u8(',');
  frame.u8(Digit(order.reg())).u8(',').u8('Y');
}

void SaySwitching(int commid, const Order& order) {
  Say(kConsole | kProtocol,
      Format("MATRIX--commid=%d, bFunCode=%d,wAddr=%d,wStatus=%d \n", commid + 1, order.function,
             order.step().address, order.step().code));
}

constexpr ControlKind kControls{.frame = MakeMATRIXYkYtCommand,
                                .frames = ControlKind::kFirstStep,
                                .buffer = kit::kAtOnce,
                                .texts = {.prefix = "MATRIX--commid={port},",
                                          .builder = "MakeMATRIXYkYkcommand",
                                          .to = kConsole | kProtocol,
                                          .successTo = kConsole | kProtocol,
                                          .entry = "MATRIX--commid={port} ykpoint={point}\n",
                                          .noDevice = "MATRIX--ykpoint={point}, iDevNo=-1\n",
                                          .before = SaySwitching}};
constexpr Model gDevType[] = {{"standard", 0, &kControls}};
constexpr Member kMember{.name = "MATRIX",
                         .models = gDevType,
                         .request = MakeMATRIXCommand5,
                         .requestPause = 50,
                         .receive = DOOYA3RecvData,
                         .reply = DOOYA3Reply,
                         .shows = DOOYA3Shown,
                         .shownBy = DOOYA3ShownBy,
                         .repeatsControls = false};

}  // namespace
}  // namespace building

void MATRIXReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL MATRIXDriver = building::DriverOfMember(
    "Matrix Control Protocol", gpStrMATRIXConfigInfo, MATRIXReadProtocolConfig);
