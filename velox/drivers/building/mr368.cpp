// MR368: eight inputs and some outputs. Frames go from AEh to ACh and have no check sum; one
// request asks for whatever a device has.
#include <algorithm>

#include "drivers/building/members.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

constexpr BYTE kStart = 0xAE, kEnd = 0xAC, kInputs = 0xBB;

void MakeMR368Command5(const Device& device, const kit::Request&, ByteWriter& frame) {
  if (device.reachable()) frame.u8(kStart).u8(0).u8(device.address()).u8(0x2B).u8(kEnd);
}

void MakeMR368YkYtCommand(const Order& order, ByteWriter& frame) {
  if (!order.device.reachable()) return;
  const BYTE width = order.function == 0x29 ? 2 : 1;  // of the code
  frame.u8(kStart).u8(0x20).u8(order.device.address()).u8(order.function);
  frame.u8(width + 1).u8(order.reg()).number(order.step().code, width, true).u8(kEnd);
}

void Process(int commid, Port& port, Bytes frame) {
  Heard(commid, port, port.pending.device);
  FrameAnswered(port);
  ReadInputFrame(commid, port, frame);
}

// A reply may name its module. Once two of them have, it is known that they do, and another's is
// the late reply to an earlier request.
bool IsAnothers(Port& port, Bytes frame) {
  if (frame[1] != kInputs) return false;
  const BYTE asked = port.asked().address();
  if (frame[2] == asked) port.named.insert(asked);
  return frame[2] != asked && port.named.size() > 1;
}

void MR368RecvData(int commid, Port& port, Bytes piece) {
  if (!HoldsSendRight(commid, port) || !HasAsked(commid, port)) return;
  Collect(
      commid, port, piece, "MR368 ReceData",
      [](Bytes held) {
        return held[0] == kStart ? LengthUpTo(held, kEnd, 4) : Collector::kNoStart;
      },
      [&](Bytes frame) {
        kit::CountGoodFrame(commid, frame);
        if (!IsAnothers(port, frame)) {
          HearReply(commid, port, frame);
        } else {
          const auto its = std::ranges::find(port.devices, frame[2], &Device::address);
          port.exchange.hearsLate(static_cast<int>(its - port.devices.begin()));
        }
        return Collector::kGood;
      });
}

constexpr ControlKind kControls{.frame = MakeMR368YkYtCommand,
                                .answered = true,
                                .writes = true,
                                .readsBack = true,
                                .texts = {"MR368--", "MakeMR368YkYkcommand"}};
constexpr Model gDevType[] = {{"standard", 0, &kControls}};
constexpr Member kMember{.name = "MR368",
                         .models = gDevType,
                         .request = MakeMR368Command5,
                         .receive = MR368RecvData,
                         .reply = Process,
                         .anonymous = true};

}  // namespace
}  // namespace building

void MR368ReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL MR368Driver =
    building::DriverOfMember("MR-368 Protocol", gpStrMR368ConfigInfo, MR368ReadProtocolConfig);
