// JINGSHI: a control sends one frame that names its point, whichever way it switches. Nothing is
// asked and nothing is heard; the port needs neither devices nor templates.
#include "base/debugtext.h"
#include "base/text/text.h"
#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

void MakeJINGSHIYkYtCommand(const Order& order, ByteWriter& frame) {
  const auto point = static_cast<BYTE>(order.control.point);
  const BYTE bytes[] = {0x5A, 0xAA, 4, 0, 0, point, 0, static_cast<BYTE>(0xFD - point)};
  frame.bytes(bytes);
}

// Only for the tool: the frame's last byte is another one.
void JINGSHISUM(int, const Order& order) {
  BYTE frame[8];
  ByteWriter writer(frame, sizeof frame);
  MakeJINGSHIYkYtCommand(order, writer);
  const int byte = CalcAllDataLpc(frame, sizeof frame - 1);
  const int sum = byte < 0x80 ? byte : byte - 0x100;
  UdpSendDebugF(kDebugProtocol, "JINGSHISUM retval %02x ret %02x  !\n", sum, -sum);
}

constexpr ControlKind kControls{.frame = MakeJINGSHIYkYtCommand,
                                .frames = ControlKind::kByNumber,
                                .most = 255,
                                .texts = {.prefix = "JINGSHI--commid {port} ",
                                          .builder = "MakeJINGSHIYkYkcommand",
                                          .to = kProtocol,
                                          .successTo = kConsole | kProtocol,
                                          .beyond = "JINGSHI--commid {port} ykpoint={point} \n",
                                          .before = JINGSHISUM}};
constexpr Model gDevType[] = {{"standard", 0, &kControls}};
constexpr Member kMember{.name = "JINGSHI", .models = gDevType};

}  // namespace
}  // namespace building

void JINGSHIReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL JINGSHIDriver =
    building::DriverOfMember("jingshi Protocol", gpStrJINGSHIConfigInfo, JINGSHIReadProtocolConfig);
