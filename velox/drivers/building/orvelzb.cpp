// ZARORED: the audio-visual equipment of one site. Most kinds are only given controls
// (orvelcontrols.cpp). A manager is asked for its eight channels and replies from "L" to "#"; a
// usr device sends its values unasked, as a text in brackets. Neither has a check sum.
#include <algorithm>

#include "base/text/format.h"
#include "driverkit/points/brought.h"
#include "driverkit/points/image.h"
#include "drivers/building/members.h"
#include "drivers/building/orvelcontrols.h"
#include "drivers/building/receive.h"
#include "records/drivertable.h"

namespace building {
namespace {

constexpr int kUsr = 4, kManager = 5;
constexpr int kChannels = 8;

constexpr Model gDevType[] = {
    {"standard", 0},
    {"plc", 1, &kPlcControls},
    {"sequencer", 2, &kSequencerControls},
    {"host", 3, &kHostControls},
    {"usr", kUsr},
    {"manager", kManager, &kManagerControls},
    {"record", 7, &kRecordControls},
    {"camerahanger", 8, &kCameraHangerControls},
    {"camera", 9, &kCameraControls},
    {"relay", 10, &kRelayControls},
    {"splice", 11, &kSpliceControls},
    {"video", 12, &kVideoMatrixControls},
    {"radio1", 13, &kRadioControls},
    {"radio2", 14},
};

int KindOf(const Device& device) { return device.model->m_iVersion; }

// Whatever the templates say, the usr device has the port's analogs from the first on, and the
// managers its digitals, eight each. Nobody else brings values.
void PlacePoints(Port& port) {
  int channels = 0;
  for (Device& device : port.devices) {
    device.ai = device.pi = {};
    device.di = {};
    if (KindOf(device) != kManager) continue;
    device.di = Share::Of(channels, kChannels);
    channels += kChannels;
  }
}

void MakeORVELCommand5(const Device& device, const kit::Request&, ByteWriter& frame) {
  if (device.m_u8DevAddr > 0xFF) return;
  Say(kTool, Format("MakeORVELCommand5 lsRtuVersion=%d\n", KindOf(device)));
  if (KindOf(device) == kManager) frame.u8('L').u8(0x1C).u8(6).u8(3).u8(device.address()).u8('#');
}

// "[a,b,c,d,100,-5,0x10]": the values begin with the fifth item. Empty ones don't count.
void ORVELUsrAiDataProcess(int commid, Bytes frame) {
  constexpr int kFirstValue = 4;
  // The items of an earlier text that has lost its end would shift these to other points.
  const auto start = std::find(frame.rbegin(), frame.rend(), '[').base();
  const std::string text(start, std::find(start, frame.end() - 1, 0));
  int count = 0;
  for (kit::Items items(text); const kit::Item item = items.next();) {
    if (item.empty() || ++count <= kFirstValue) continue;
    const int point = count - kFirstValue - 1;
    int value = item.number();
    if (kit::IsSigned(commid, point)) value = static_cast<std::int16_t>(value);
    kit::WriteRaw(commid, PNT_AI, point, static_cast<DWORD>(value));
  }
  ConsolePrint("ORVEL Usr AiData num:%d \n ", count);
}

// Bytes 5 to 12 are a channel each.
void ORVELManagerDiDataProcess(int commid, const Device& device, Bytes frame) {
  if (frame.size() < 14 || frame[1] != 0x1B) return;
  BYTE states = 0;
  for (int i = 0; i < kChannels; ++i) states |= (frame[5 + i] & 1) << i;
  WriteStates(commid, device.di, {&states, 1});
}

void Process(int commid, Port& port, Bytes frame) {
  Heard(commid, port, port.pending.device);
  FrameAnswered(port);
  ORVELManagerDiDataProcess(commid, port.asked(), frame);
  // Sites that begin with equipment of another kind have their inputs in one byte.
  const int first = KindOf(port.devices.front());
  if (first != kUsr && first != kManager) ReadInputFrame(commid, port, frame);
}

void ORVELRecvData(int commid, Port& port, Bytes piece) {
  if (!HoldsSendRight(commid, port) || !HasAsked(commid, port)) return;
  // A text names no device, and comes whoever was asked last.
  const auto usr = std::ranges::find(port.devices, kUsr, KindOf);
  const bool manager = KindOf(port.asked()) == kManager;
  const auto measure = [&](Bytes held) -> int {
    if (held[0] == '[' && usr != port.devices.end()) return LengthUpTo(held, ']', 1);
    return held[0] == 'L' && manager ? LengthUpTo(held, '#', 1) : Collector::kNoStart;
  };
  const auto use = [&](Bytes frame) {
    kit::CountGoodFrame(commid, frame);
    if (frame[0] == '[') {
      const int device = static_cast<int>(usr - port.devices.begin());
      Heard(commid, port, device);
      const auto storing = kit::BroughtBy(commid, device).told(0);
      ORVELUsrAiDataProcess(commid, frame);
      return Collector::kGood;
    }
    HearReply(commid, port, frame);
    return Collector::kGood;
  };
  Collect(commid, port, piece, manager ? "ORVEL RecvData" : "ORVEL ReceData", measure, use);
}

// The first device may take any number that has no unit, but for a later device's line that can't
// be used: that control was meant for other equipment.
bool Admits(const Port& port, const kit::Control& control) {
  Say(kConsole | kTool, Format("MakeORVELYkYtCommand--ykpoint=%d\n", control.point));
  if (control.point < 1 || control.point > port.controls.size()) return true;
  return port.controls.at(control.point) != nullptr ||
         control.point <= std::ssize(port.devices.front().map->controls);
}

constexpr Member kMember{.name = "ORVEL",
                         .models = gDevType,
                         .request = MakeORVELCommand5,
                         .receive = ORVELRecvData,
                         .reply = Process,
                         .anonymous = true,
                         .placePoints = PlacePoints,
                         .admits = Admits};

}  // namespace
}  // namespace building

void ORVELReadProtocolConfig(int commid, char* configbuf, int len) {
  building::ReadProtocolConfig(commid, configbuf, len, building::kMember);
}

extern constinit const FUNCTION_CALL ORVELDriver = building::DriverOfMember(
    "Orvel Voruza Zuza Protocol", gpStrORVELConfigInfo, ORVELReadProtocolConfig);
