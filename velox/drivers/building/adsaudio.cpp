// ADSAUDIO: audio equipment that is only given controls, in frames of 18 bytes without an address.
#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

BYTE ADSAudioXOR(Bytes bytes) {
  // Starting at 4 takes in the fixed head: its four 0x5A cancel each other and the 4 remains, so
  // the result is the XOR of the frame's first 16 bytes. Function 1, register 2 and code 3 give
  // 4^1^2^3^3 = 7.
  BYTE check = 4;
  for (const BYTE byte : bytes) check ^= byte;
  return check;
}

void MakeADSAudioYkYtCommand(const Order& order, ByteWriter& frame) {
  static constexpr BYTE kHead[] = {0x5A, 0x5A, 0x5A, 0, 0, 0x5A, 0, 0, 0, 0, 4, 0};
  const BYTE data[] = {order.function, order.reg(), order.code(), order.code()};
  // 12 bytes of head, 4 of data, the check and the closing 0xAA make the 18. The code stands twice
  // in the data and so cancels in the check.
  frame.bytes(kHead).bytes(data).u8(ADSAudioXOR(data)).u8(0xAA);
}

constexpr ControlKind kControls{.frame = MakeADSAudioYkYtCommand,
                                .readsBack = true,
                                .texts = {"ADSAudio--", "MakeADSAudioYkYkcommand"}};
constexpr Model gDevType[] = {{"standard", 0, &kControls}};
constexpr Member kMember{.name = "ADSAudio", .models = gDevType, .receive = ShowOnly};

}  // namespace
}  // namespace building

void ADSAudioReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL ADSAudioDriver = building::DriverOfMember(
    "ADS audio Protocol", gpStrADSAudioConfigInfo, ADSAudioReadProtocolConfig);
