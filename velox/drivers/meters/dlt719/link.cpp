// The link layer: FT1.2 with two address bytes, on both sides.
#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/meters/dlt719/dlt719.h"
#include "drivers/meters/dlt719/port.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

namespace dlt719 {
namespace {

using namespace kit::ft12;

// Queues link frames, sends them on the timer and sorts what comes back. On a master port, Wrap
// finishes a queued frame as it leaves and notes in port.asked whose answer is awaited;
// Dlt719ProcessData clears that when the answer comes, GiveUp when none does. An answer then
// confirms the link, leads to the next class 1 poll or goes to the long-frame code. A forwarding
// port takes another path, with fixed replies that leave the devices alone. Both entry points
// first drop what an ended connection left behind.
void Queue(int commid, kit::Buffer buffer, WORD wait, BYTE control, WORD address,
           kit::Bytes asdu = {}) {
  BYTE room[kLongestFrame];
  ByteWriter frame(room);
  if (PutFrame(frame, kAddressBytes, control, address, asdu))
    PutPollCmdToBuf(commid, buffer, wait, room, static_cast<int>(frame.size()), commid);
}

// --- what comes in ---

void ConfirmLink(DLT719_DEV_DEF& device) {
  // Until this is set, FindNextDlt719Command gives the device nothing but a reset.
  device.RstLinkOkFlag = true;
  device.isReadingFlag = false;
}

// The device begins again with a reset when its turn comes back. The others go on.
void SetAside(int commid, DLT719PORTDEF& port, int device) {
  DLT719_DEV_DEF& silent = port.dev[device];
  silent.RstLinkOkFlag = silent.isReadingFlag = false;
  // Silence on any other command costs just the turn. A failed reset counts as a missed round and
  // goes through PassOver, which marks the device as served, so that PassToLongestWaiting doesn't
  // come straight back to it.
  if (!port.askedToReset) return PassTurn(port, device);
  silent.missed.count(commid, port.roll, TimeEx2(), device, silent.watch);
  PassOver(port, device);
}

// E5h, or what a device says in its place.
void GoOn(int commid, DLT719PORTDEF& port, int device) {
  port.askedToReset ? ConfirmLink(port.dev[device]) : AskForMore(commid, port, device);
}

// A yes to a clock setting ends the reading that Dlt719SendSystemTime began, so no class 1 poll
// follows. A refusal or "no data" ends the reading too, but leaves the turn where it is.
void Dlt719ShortFrameDataProcess(int commid, DLT719PORTDEF& port, int device, int function,
                                 bool awaited) {
  if (function == kYes)
    awaited && !port.askedToSetClock ? GoOn(commid, port, device) : ConfirmLink(port.dev[device]);
  else if (function == kNo || function == kNoData)
    port.dev[device].isReadingFlag = false;
  else if (function != kStatus)
    ConsolePrint("端口%d 收到不认识的固定长度响应帧，需检查程序\n", commid + 1);
}

void Dlt719ProcessData(int commid, DLT719PORTDEF& port, const Frame& frame) {
  int device = port.asked;
  // A single character carries no address, so it counts as the answer of the device that was
  // asked. With nobody asked, device stays -1 and it is dropped.
  if (!frame.single) device = frame.addressed ? port.deviceAt(frame.address) : -1;
  if (device < 0) return;
  // Any answer means that the next frame is a new one, with its frame-count bit changed.
  port.dev[device].asksAgain = false;
  // Taken before asked is cleared below. A frame from another device doesn't end the wait.
  const bool awaited = device == port.asked;
  if (awaited) {
    kit::Answered(commid);
    port.asked = -1;
  }
  // One that refuses its reset is as good as silent.
  if (awaited && port.askedToReset && frame.fixed && frame.function() != kYes)
    return SetAside(commid, port, device);
  // Stands behind the check for a refused reset, which must count as a miss and not as an answer.
  port.dev[device].missed.answered(port.roll, TimeEx2(), device, port.dev[device].watch);
  if (frame.single) return GoOn(commid, port, device);
  if (frame.fixed)
    Dlt719ShortFrameDataProcess(commid, port, device, frame.function(), awaited);
  else
    Dlt719LongFrameDataProcess(commid, port, device, frame.asdu);
}

// Plays the meter with fixed replies. A function without a branch here gets none.
void ProvDlt719dataProcess(int commid, const Frame& frame) {
  // Totals 1 to 255 of record 12, from 04:40 to 04:45 on 30 March 2006: confirmed.
  static constexpr BYTE kClass1Data[] = {0x78, 0x01, 0x07, 0x01, 0x00, 0x0C, 0x01, 0xFF, 0x28,
                                         0x04, 0x9E, 0x03, 0x06, 0x2D, 0x04, 0x9E, 0x03, 0x06};
  kit::Answered(commid);
  if (frame.single) return;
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

// --- what goes out ---

// A repeated frame carries the frame-count bit that it had the first time.
void Wrap(DLT719PORTDEF& port, const kit::Command& command, ByteWriter& line) {
  const Frame frame(command.frame, kAddressBytes);
  port.asked = port.deviceAt(frame.address);
  // Nothing is written to the line for an address that no device has.
  if (port.asked < 0) return;
  port.askedToReset = frame.function() == kReset;
  port.askedToSetClock = !frame.asdu.empty() && frame.asdu[0] == kClock;
  port.receiver.reset();
  DLT719_DEV_DEF& device = port.dev[port.asked];
  if (port.askedToReset) device.CtlByte = 0;  // so the next frame has a 1
  // The exchange stands first so that the flag is used up even when command.repeat is set.
  const bool again = std::exchange(device.asksAgain, false) || command.repeat;
  device.tries = again ? device.tries + 1 : 1;
  // After a reset CtlByte is 0, so 0x53 leaves as 0x73 and a following 0x5A as 0x5A. A repeat of
  // that one skips the toggle and is 0x5A again. A reset has no kFcv and leaves CtlByte out.
  BYTE control = frame.control & ~kFcb;
  if (control & kFcv) {
    if (!again) device.CtlByte ^= kFcb;
    control |= device.CtlByte;
  }
  // A copy, because the clock is stamped into it at each sending: a repeated setting carries the
  // new time, not the one at which it was queued.
  std::vector<BYTE> asdu(frame.asdu.begin(), frame.asdu.end());
  if (port.askedToSetClock) StampClock(asdu);
  PutFrame(line, kAddressBytes, control, frame.address, asdu);
  port.sent.assign(line.data(), line.data() + line.size());
}

void GiveUp(int commid, DLT719PORTDEF& port, const kit::Command& command) {
  const Frame frame(command.frame, kAddressBytes);
  const int silent = port.deviceAt(frame.address);
  // A single character that comes late must not pass for an answer to this command.
  port.asked = -1;
  if (silent < 0) return;
  DLT719_DEV_DEF& device = port.dev[silent];
  // Wrap counts the tries. While they are below kLeastPolls, a lost class 1 poll is queued anew,
  // and this flag makes Wrap keep its frame-count bit, so the device can tell a repeat from a new
  // request.
  device.asksAgain =
      frame.function() == kClass1 && device.isReadingFlag && device.tries < kLeastPolls;
  device.asksAgain ? AskForMore(commid, port, silent) : SetAside(commid, port, silent);
}

void ForgetEnded(int commid, DLT719PORTDEF& port) {
  if (!port.receiver.forgetEnded(commid)) return;
  port.asked = -1;
  // The links stay marked as reset; only the readings are dropped.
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
  // Rows are found by the function code in the low bits: 0, 3, 9, 10 and 11. These differ, so one
  // row matches at most, and a command without a row queues nothing.
  for (const auto& row : kCommands)
    if ((row.control & kFunction) == command)
      Queue(commid, row.buffer, row.wait, row.control, addr, asdu);
}

void AskForMore(int commid, const DLT719PORTDEF& port, int device) {
  // Each answer may lead to one more poll; clearing this flag is what ends the chain.
  if (port.dev[device].isReadingFlag)
    MakeDlt719LinkCommand(commid, port.addressOf(device), kClass1);
}

}  // namespace dlt719

using namespace dlt719;

void Dlt719RecvData(int commid, unsigned char* buf, int len) {
  DLT719PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  ForgetEnded(commid, *port);
  port->receiver.feed(commid, buf, len, [&](const Frame& frame) {
    if (std::ranges::equal(frame.whole, port->sent)) return;  // the line gives back what is sent
    if (meters::Forwards(commid))
      ProvDlt719dataProcess(commid, frame);
    else
      Dlt719ProcessData(commid, *port, frame);
  });
}

void Dlt719Timer(int commid) {
  static constexpr kit::SenderRules kRules;
  DLT719PORTDEF* port = PortOf(commid);
  if (port == nullptr) return;
  ForgetEnded(commid, *port);
  const double now = TimeEx2();
  if (meters::Forwards(commid))
    return kit::SendNext(commid, now, kRules, [&](const kit::Command& answer, ByteWriter& line) {
      port->sent.assign(answer.frame.begin(), answer.frame.end());
      line.bytes(answer.frame);
    });
  // Runs before the sending, so that a command found now can leave in the same call.
  FindNextDlt719Command(commid, *port, now);
  kit::SendNext(commid, now, kRules,
                [&](const kit::Command& command, ByteWriter& line) { Wrap(*port, command, line); },
                {.lost = [&](const kit::Command& command) { GiveUp(commid, *port, command); }});
}

// A const object is local to its file unless declared extern. With constinit the table is filled
// before any code runs.
extern constinit const FUNCTION_CALL DLT719Driver = {
    .Account = "DLT719 Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrDlt719ConfigInfo,
    .ReadProtocolConfig = DLT719ReadProtocolConfig,
    .ReadConfig = Dlt719ReadConfig,
    .RecvData = Dlt719RecvData,
    .Timer = Dlt719Timer,
    .SendSystemTime = Dlt719SendSystemTime,
    .ProtocolExit = Dlt719Exit,
};
