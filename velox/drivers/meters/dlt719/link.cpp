// The link layer, FT1.2 with two address bytes:
//
//     10  control  A A  sum  16                  fixed
//     68 L L 68  control  A A  ASDU  sum  16     variable
//     E5                                         "yes", or "nothing yet"
#include <algorithm>

#include "base/log.h"
#include "base/xtime.h"
#include "driverkit/image.h"
#include "drivers/meters/dlt719/dlt719.h"
#include "drivers/meters/dlt719/port.h"
#include "drivers/meters/meterbus.h"
#include "port/portqueue.h"

namespace dlt719 {
namespace {

constexpr BYTE kFixed = 0x10, kVariable = 0x68, kSingle = 0xE5;
constexpr int kFixedLength = 6, kVariableHead = 4;
constexpr std::size_t kLongestFrame = 261;
constexpr BYTE kFcb = 0x20, kFcv = 0x10, kFunction = 0x0F;
constexpr int kMostResets = 3;  // unanswered, before a device is offline

// Function codes of a device's frames.
enum LinkAnswer : BYTE { kYes = 0, kNo = 1, kNoData = 9, kStatus = 11 };

struct Frame {
  explicit Frame(kit::Bytes whole) : fixed(whole[0] == kFixed) {
    const std::size_t head = fixed ? 1 : kVariableHead;
    summed = whole.subspan(head, whole.size() - head - 2);
    ByteReader in(summed);
    control = in.u8();
    address = in.u16le();
    asdu = in.bytes(in.left());
    addressed = in.ok();
  }
  int function() const { return control & kFunction; }

  bool fixed, addressed;
  BYTE control;
  WORD address;
  kit::Bytes summed, asdu;
};

// A frame without an ASDU is a fixed one.
void PutFrame(ByteWriter& out, BYTE control, WORD address, kit::Bytes asdu) {
  const auto length = static_cast<BYTE>(asdu.size() + 3);
  if (asdu.empty())
    out.u8(kFixed);
  else
    out.u8(kVariable).u8(length).u8(length).u8(kVariable);
  const std::size_t from = out.size();
  out.u8(control).u16le(address).bytes(asdu);
  meters::CloseFrame(out, from);
}

void Queue(int commid, kit::Buffer buffer, WORD wait, BYTE control, WORD address,
           kit::Bytes asdu = {}) {
  BYTE room[kLongestFrame];
  ByteWriter frame(room);
  PutFrame(frame, control, address, asdu);
  if (frame.ok())
    PutPollCmdToBuf(commid, buffer, wait, room, static_cast<int>(frame.size()), commid);
}

// --- what comes in ---

void ConfirmLink(DLT719_DEV_DEF& device) {
  device.RstLinkOkFlag = true;
  device.isReadingFlag = false;
  device.LinkCnt = 0;
}

void Dlt719ShortFrameDataProcess(int commid, DLT719_DEV_DEF& device, int function) {
  if (function == kYes)
    ConfirmLink(device);
  else if (function == kNo || function == kNoData)
    device.isReadingFlag = false;
  else if (function != kStatus)
    ConsolePrint("端口%d 收到不认识的固定长度响应帧，需检查程序\n", commid + 1);
}

void Dlt719ProcessData(int commid, DLT719PORTDEF& port, kit::Bytes bytes) {
  const bool single = bytes.size() == 1;
  int device = port.asked;
  if (!single) device = Frame(bytes).addressed ? port.deviceAt(Frame(bytes).address) : -1;
  if (device < 0) return;
  if (device == port.asked) {
    kit::Answered(commid);
    port.asked = -1;
  }
  if (single)
    return port.askedToReset ? ConfirmLink(port.dev[device]) : AskForMore(commid, port, device);
  const Frame frame(bytes);
  if (frame.fixed)
    Dlt719ShortFrameDataProcess(commid, port.dev[device], frame.function());
  else
    Dlt719LongFrameDataProcess(commid, port, device, frame.asdu);
}

void ProvDlt719dataProcess(int commid, kit::Bytes bytes) {
  // Totals 1 to 255 of record 12, from 04:40 to 04:45 on 30 March 2006: confirmed.
  static constexpr BYTE kClass1Data[] = {0x78, 0x01, 0x07, 0x01, 0x00, 0x0C, 0x01, 0xFF, 0x28,
                                         0x04, 0x9E, 0x03, 0x06, 0x2D, 0x04, 0x9E, 0x03, 0x06};
  kit::Answered(commid);
  if (bytes.size() == 1) return;
  const Frame frame(bytes);
  if (!frame.fixed) {
    if (frame.function() == kUserData) PutPollCmdToBuf(commid, kit::kPoll, 0, &kSingle, 1, commid);
  } else if (frame.function() == kReset) {
    Queue(commid, kit::kPoll, 0, 0x20, frame.address);
  } else if (frame.function() == kLinkStatus) {
    Queue(commid, kit::kPoll, 0, kStatus, frame.address);
  } else if (frame.function() == kClass1) {
    Queue(commid, kit::kPoll, 0, 0x53, 1, kClass1Data);
  }
}

void DropByte(int commid, DLT719PORTDEF& port, BYTE byte) {
  SioParam[commid].ErrMsgNum = SioParam[commid].ErrMsgNum + 1;
  port.badBytesLeft = std::max(port.badBytesLeft - 1, 0);
  port.inNoise = byte != meters::kEnd && byte != kSingle;
}

void TrustAgain(DLT719PORTDEF& port) {
  port.inNoise = false;
  port.badBytesLeft = 0;
}

int FrameLength(int commid, DLT719PORTDEF& port, kit::Bytes held) {
  if (held[0] == kFixed) return kFixedLength;
  if (held[0] == kSingle && !port.inNoise && port.badBytesLeft == 0) return 1;
  if (held[0] == kVariable) {
    if (held.size() < kVariableHead) return kit::Collector::kMore;
    if (held[1] == held[2] && held[3] == kVariable) return kVariableHead + held[1] + 2;
  }
  DropByte(commid, port, held[0]);
  return kit::Collector::kNoStart;
}

bool Dlt719LpcCheck(int commid, kit::Bytes frame) {
  if (frame.size() == 1) return true;
  if (frame.back() != meters::kEnd) return false;
  if (meters::HasGoodSum(frame.last(Frame(frame).summed.size() + 2))) return true;
  kit::CountBadFrame(commid, 0);  // its bytes are counted as they are dropped
  return false;
}

// --- what goes out ---

void CountReset(int commid, DLT719_DEV_DEF& device) {
  if (++device.LinkCnt <= kMostResets) return;
  device.LinkCnt = 0;
  // The points are also those of the pair's other line, and of the twin.
  if (!kit::IsInCharge(commid)) return;
  for (const auto& [kind, point] : device.points) kit::MarkInvalid(commid, kind, point, 1);
  device.points.clear();
}

// A repeated frame carries the frame-count bit that it had the first time.
void Wrap(int commid, DLT719PORTDEF& port, const kit::Command& command, ByteWriter& line) {
  const Frame frame(command.frame);
  port.asked = port.deviceAt(frame.address);
  if (port.asked < 0) return;
  port.askedToReset = frame.function() == kReset;
  port.collector.reset();
  TrustAgain(port);
  DLT719_DEV_DEF& device = port.dev[port.asked];
  if (port.askedToReset) CountReset(commid, device);
  BYTE control = frame.control & ~kFcb;
  if (control & kFcv) {
    if (!command.repeat) device.CtlByte ^= kFcb;
    control |= ~device.CtlByte & kFcb;
  }
  PutFrame(line, control, frame.address, frame.asdu);
}

// The device begins again with a reset when its turn comes back. The others go on.
void GiveUp(DLT719PORTDEF& port, const kit::Command& command) {
  const int silent = port.deviceAt(Frame(command.frame).address);
  port.asked = -1;
  if (silent < 0) return;
  DLT719_DEV_DEF& device = port.dev[silent];
  device.RstLinkOkFlag = device.isReadingFlag = false;
  device.CtlByte = 0;
  if (port.askedToReset) device.had.fill(++port.turns);  // no command waits for it
  PassTurn(port, silent);
}

void ForgetEnded(int commid, DLT719PORTDEF& port) {
  if (!port.connection.forgetEnded(commid, port.collector)) return;
  TrustAgain(port);
  port.asked = -1;
  for (DLT719_DEV_DEF& device : port.dev) device.isReadingFlag = false;
}

}  // namespace

void MakeDlt719LinkCommand(int commid, WORD addr, LinkCommand command, kit::Bytes asdu) {
  static constexpr struct {
    BYTE control;
    kit::Buffer buffer;
    WORD wait;
  } kCommands[] = {{0x40, kit::kCommand, 1000},
                   {0x53, kit::kCommand, 0},
                   {0x49, kit::kPoll, 1000},
                   {0x5A, kit::kPoll, 0},
                   {0x5B, kit::kPoll, 0}};
  for (const auto& row : kCommands)
    if ((row.control & kFunction) == command)
      Queue(commid, row.buffer, row.wait, row.control, addr, asdu);
}

void AskForMore(int commid, const DLT719PORTDEF& port, int device) {
  if (port.dev[device].isReadingFlag)
    MakeDlt719LinkCommand(commid, port.addressOf(device), kClass1);
}

}  // namespace dlt719

using namespace dlt719;

void Dlt719RecvData(int commid, unsigned char* buf, int len) {
  DLT719PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  ForgetEnded(commid, *port);
  port->collector.feed(
      buf, len, [&](kit::Bytes held) { return FrameLength(commid, *port, held); },
      [&](kit::Bytes frame) {
        if (!Dlt719LpcCheck(commid, frame)) {
          port->badBytesLeft = std::max(port->badBytesLeft, static_cast<int>(frame.size()));
          DropByte(commid, *port, frame[0]);
          return kit::Collector::kBad;
        }
        TrustAgain(*port);
        if (meters::Forwards(commid))
          ProvDlt719dataProcess(commid, frame);
        else
          Dlt719ProcessData(commid, *port, frame);
        if (frame.size() > 1) kit::CountGoodFrame(commid, frame);
        return kit::Collector::kGood;
      });
}

void Dlt719Timer(int commid) {
  static constexpr kit::SenderRules kRules;
  DLT719PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  ForgetEnded(commid, *port);
  if (SioParam[commid].OpenFlag != kPortOpen) return;
  const double now = TimeEx2();
  if (meters::Forwards(commid))
    return kit::SendNext(commid, now, kRules, [](const kit::Command& answer, ByteWriter& line) {
      line.bytes(answer.frame);
    });
  FindNextDlt719Command(commid, *port, now);
  kit::SendNext(
      commid, now, kRules,
      [&](const kit::Command& command, ByteWriter& line) { Wrap(commid, *port, command, line); },
      [&](const kit::Command& command) { GiveUp(*port, command); });
}
