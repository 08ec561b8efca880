#include "drivers/building/orvelcontrols.h"

#include "base/text/format.h"
#include "base/text/text.h"
#include "drivers/building/port.h"

namespace building {
namespace {

BYTE Low(int number) { return static_cast<BYTE>(number); }
BYTE Digit(int number) { return Low('0' + number); }

// A text in which each ? is the next of `bytes`.
void PutText(ByteWriter& frame, std::string_view text, std::initializer_list<BYTE> bytes = {}) {
  const BYTE* next = bytes.begin();
  for (const char c : text) frame.u8(c == '?' && next != bytes.end() ? *next++ : Low(c));
}

void Put(ByteWriter& frame, std::initializer_list<BYTE> bytes) {
  frame.bytes(bytes.begin(), bytes.size());
}

// Cameras, splicers and radios have no pause: its item chooses the form of the frame.
WORD FormOf(const Order& order) { return order.step().pause; }

void MakeORVELPlcYkYtCommand(const Order& order, ByteWriter& frame) {
  PutText(frame, ":001000B?0001000?3?\r\n",
          {Digit(order.control.point - 1), Digit(order.reg()), order.code()});
}

void MakeORVELSequencerYkYtCommand(const Order& order, ByteWriter& frame) {
  Put(frame, {0x5A, 0xA5, order.device.address(), order.function, 0, 0});
  frame.u16be(order.step().address).u8(order.code()).u8(0xAA);
}

void MakeORVELHostYkYtCommand(const Order& order, ByteWriter& frame) {
  Put(frame, {0xA4, 0xF5, 0x30, Low(order.control.point >> 8), Low(order.control.point)});
  frame.u8(CalcAllDataLpc(frame.data(), static_cast<int>(frame.size())));
}

void MakeORVELManagerYkYtCommand(const Order& order, ByteWriter& frame) {
  constexpr int kAllChannels = 9;
  const bool close = order.control.close();
  const BYTE address = order.device.address();
  if (order.control.point == kAllChannels)
    Put(frame, {'L', 0x1C, 7, 2, address, Low(close ? 0 : 0xFF), '#'});
  else
    Put(frame,
        {'L', 0x1C, 7, 1, address, Low((order.control.point - 1) | (close ? 0x80 : 0)), '#'});
}

// Each frame repeats the steps before its own, as the video matrix's do.
void MakeORVELRecordYkYtCommand(const Order& order, ByteWriter& frame) {
  static constexpr BYTE kEnds[] = {0xE8, 0xE9, 0xEE};  // of points 1 to 3
  Put(frame, {0xAA, 0, 9, 0x57, 0});
  for (const kit::ControlStep& step : order.steps) {
    Put(frame, {Low(step.address), Low(step.code)});
    if (order.control.point <= std::ssize(kEnds)) frame.u8(kEnds[order.control.point - 1]);
  }
}

void MakeORVELVideoMatrixYkYtCommand(const Order& order, ByteWriter& frame) {
  Put(frame, {'{', '{', 1, 2});
  for (const kit::ControlStep& step : order.steps)
    Put(frame, {Low(order.control.close() ? 8 : 6), Low(step.address), Low(step.code), '}', '}'});
}

void MakeORVELCameraHangerYkYtCommand(const Order& order, ByteWriter& frame) {
  Put(frame, {0x86, 0x76, 0x68, order.reg(), order.code(), 0x66});
}

void MakeORVELCameraControlYkYtCommand(const Order& order, ByteWriter& frame) {
  const BYTE function = order.function;
  if (FormOf(order) > 2) return;
  if (FormOf(order) == 0) Put(frame, {0x81, 1, function, 0x3F});
  if (FormOf(order) == 1) Put(frame, {0x81, 1, function});
  if (FormOf(order) == 2) Put(frame, {0x81, 1, 6, 1, function, function});
  Put(frame, {order.reg(), order.code(), 0xFF});
}

// A channel with 2 stays as it is. Point 3 has the fourth pair of them, not the third.
void MakeORVELRelayControlYkYtCommand(const Order& order, ByteWriter& frame) {
  Put(frame, {'L', 0x1C, 0x14, 7, 1});
  for (const int point : {1, 2, 0, 3}) {
    const bool own = point == order.control.point;
    Put(frame, {own ? order.reg() : Low(2), own ? order.code() : Low(2)});
  }
  frame.u8('#');
}

void MakeORVELSpliceYkYtCommand(const Order& order, ByteWriter& frame) {
  const BYTE screen = Digit(order.reg());
  if (FormOf(order) == 0) PutText(frame, "<DYCJ,?,?>", {screen, Digit(order.code())});
  if (FormOf(order) == 1) PutText(frame, "<SBMS,?,1,1,?,1,2,?,0,3>", {screen, screen, screen});
  if (FormOf(order) == 2) PutText(frame, "<SBMS,0,0,1,0,0,2,0,0,3>");
}

void MakeORVELRadioYkYtCommand(const Order& order, ByteWriter& frame) {
  const kit::ControlStep& step = order.step();
  if (FormOf(order) == 0) PutText(frame, Format("CC %d %d 780\n", step.address, step.code));
  if (FormOf(order) == 1) PutText(frame, Format("CS %d %d \n", step.address, step.code));
}

constexpr BYTE kBoth = kConsole | kTool;

}  // namespace

constexpr ControlKind kPlcControls{.frame = MakeORVELPlcYkYtCommand,
                                   .most = 256,
                                   .readsBack = true,
                                   .texts = {"ORVEL PLC--", "MakeORVELPlcYkYtCommand"}};
constexpr ControlKind kSequencerControls{
    .frame = MakeORVELSequencerYkYtCommand,
    .readsBack = true,
    .texts = {"ORVEL SEQUENCER--", "MakeORVELSequencerYkYtCommand"}};
constexpr ControlKind kHostControls{
    .frame = MakeORVELHostYkYtCommand,
    .frames = ControlKind::kByNumber,
    .most = 0xFFFF,
    .readsBack = true,
    .texts = {"ORVEL Host--", "MakeORVELHostYkYtCommand", kBoth, kTool}};
constexpr ControlKind kManagerControls{
    .frame = MakeORVELManagerYkYtCommand,
    .frames = ControlKind::kByNumber,
    .most = 128,
    .answered = true,
    .texts = {"ORVEL Manager--", "MakeORVELManagerYkYtCommand", kBoth, kTool}};
constexpr ControlKind kRecordControls{
    .frame = MakeORVELRecordYkYtCommand,
    .texts = {
        .prefix = "ORVEL Record--",
        .builder = "MakeORVELRecordYkYtCommand",
        .to = kBoth,
        .beyond = "ORVEL Record---ykpoint={point}, pPortParam->m_sYkConfig.m_iYkNum={units}\n",
        .noDevice = "",
        .entryAgain = true}};
constexpr ControlKind kCameraHangerControls{.frame = MakeORVELCameraHangerYkYtCommand,
                                            .texts = {.prefix = "ORVEL CameraHanger--",
                                                      .builder = "MakeORVELCameraHangerYkYtCommand",
                                                      .entryAgain = true}};
constexpr ControlKind kCameraControls{
    .frame = MakeORVELCameraControlYkYtCommand,
    .frames = ControlKind::kFirstStep,
    .texts = {"ORVEL CameraControl--", "MakeORVELCameraControlYkYtCommand"}};
constexpr ControlKind kRelayControls{
    .frame = MakeORVELRelayControlYkYtCommand,
    .frames = ControlKind::kFirstStep,
    .texts = {"ORVEL RelayControl--", "MakeORVELRelayControlYkYtCommand", kBoth, kTool}};
constexpr ControlKind kSpliceControls{.frame = MakeORVELSpliceYkYtCommand,
                                      .frames = ControlKind::kFirstStep,
                                      .texts = {"ORVEL Splice--", "MakeORVELSpliceYkYtCommand"}};
constexpr ControlKind kVideoMatrixControls{
    .frame = MakeORVELVideoMatrixYkYtCommand,
    .texts = {"ORVEL VideoMatrix--", "MakeORVELVideoMatrixYkYtCommand"}};
constexpr ControlKind kRadioControls{.frame = MakeORVELRadioYkYtCommand,
                                     .frames = ControlKind::kFirstStep,
                                     .texts = {"ORVEL Radio--", "MakeORVELRadioYkYtCommand"}};

}  // namespace building
