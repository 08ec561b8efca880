// The line to the panel: its frames, and the feed that keeps its registers filled.
#include "drivers/rail/z4000e/z4000e.h"

#include "base/debugtext.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/block.h"
#include "drivers/rail/z4000e/port.h"
#include "port/portqueue.h"
#include "records/drivertable.h"

namespace z4000e {
namespace {

using kit::Bytes;

// Feeds the panel's registers and takes its keys. On each tick Z4000ETimer lets
// FindNextZ4000ECommand fill the poll buffer, if it is empty, with warnings, digitals and analogs
// in that order, and then sends what is queued. Z4000ERecvData goes the other way: the finder cuts
// the bytes into frames, and a sealed control frame is passed on to be executed. Both work on the
// Port, which holds the timers, the place in an unfinished burst and the bytes of an unfinished
// frame.
constexpr BYTE kStart = 0x1B;
constexpr WORD kPause = 100;         // ms behind every frame
// Two bytes each, and three for command and register: 126 * 2 + 3 = 255.
constexpr int kMostAnalogs = 126;    // what the length byte can count
constexpr int kDigitalsAtOnce = 10;  // they take a second, and the analogs wait behind them
// Seconds. Half a control mustn't be completed by the bytes of a later frame.
constexpr double kLongestGap = 1;
constexpr kit::SenderRules kRules;

bool QueueAnalogs(int commid, const Port& port) {
  kit::Frame values;
  // All values go in one frame, for registers in a row from ycStartAddr. Each is cut to its low 16
  // bits, so -5 goes out as 0xFFFB.
  for (int i = 0; i < std::min(kit::ServedCount(commid, PNT_AI), kMostAnalogs); ++i)
    values.u16le(
        static_cast<WORD>(kit::WholeOf<std::int64_t>(kit::SourceOf(commid, PNT_AI, i).scaled())));
  return QueueFrame(commid, port, kWrite, port.ycStartAddr, values.all());
}

// False while some are left for the next time that the buffer is empty.
bool QueueDigitals(int commid, Port& port) {
  // A reference, so that the place outlasts the call. When the buffer is full, it stays on the
  // point that found no room.
  int& i = port.nextDigital;
  const int count = kit::ServedCount(commid, PNT_DI);
  for (const int end = std::min(i + kDigitalsAtOnce, count); i < end; ++i) {
    const bool on = kit::SourceOf(commid, PNT_DI, i).status != 0;
    if (!QueueByte(commid, port, kWrite, port.yxStartAddr + i, on)) return false;
  }
  // With 25 digitals, the calls queue 10, 10 and 5, and only the third returns true.
  if (i < count) return false;
  i = 0;
  return true;
}

void FindNextZ4000ECommand(int commid, Port& port, double now) {
  // Stands before the return below, because the marks must be followed even while nothing can be
  // sent.
  FollowStates(commid);
  if (!kit::IsOpen(commid) || GetFendTxdFlag() <= 0 || !CheckPollCmdBufEmpty(commid)) return;
  // True only on the first pass, as exchange sets the flag and hands back the old one. That pass
  // fills the analogs and starts both timers.
  if (!std::exchange(port.bInitFlag, true)) {
    if (const int count = kit::ServedCount(commid, PNT_AI); count > kMostAnalogs)
      VLOG("port %d: shows the first %d of %d analogs\n", commid + 1, kMostAnalogs, count);
    QueueAnalogs(commid, port);
    port.yxTimerCnt = port.ycTimerCnt = now;
    return;
  }
  // Warnings come first and so get the room in the buffer before the cyclic values.
  Z4000EProvWarnDataProcess(commid, port);
  // The timer restarts only when the whole burst is queued. Until then its time stays passed, and
  // the burst goes on at the next empty buffer.
  if (kit::Passed(now, port.yxTimerCnt, port.yxTimer) && QueueDigitals(commid, port))
    port.yxTimerCnt = now;
  if (kit::Passed(now, port.ycTimerCnt, port.ycTimer) && QueueAnalogs(commid, port))
    port.ycTimerCnt = now;
}

int LengthOf(Bytes held) {
  if (held[0] != kStart) return kit::kNoStart;
  // Start, address, length and the two bytes of CRC aren't counted by the length: 6 makes a frame
  // of 11, and 255 the longest, 260.
  return held.size() < 3 ? kit::kMore : held[2] + 5;
}

// Sending doesn't disturb it: the panel speaks when it likes, and never repeats itself.
void ProvZ4000ERecvData(int commid, Port& port, const BYTE* buf, int len) {
  const double now = TimeEx2();
  port.finder.forgetEnded(commid);
  // exchange stores this time and gives the one before. The reset must precede the feed, or old
  // bytes would be joined to the new ones.
  if (kit::Passed(now, std::exchange(port.heard, now), kLongestGap)) port.finder.reset();
  port.finder.feed(
      buf, len, LengthOf, [](Bytes frame) { return kit::Judged(kit::IsSealed(frame)); },
      [&](Bytes frame) {
        kit::CountGoodFrame(commid, frame);
        // With length 0 there is no command, and the byte at 3 already belongs to the CRC.
        if (frame[2] > 0 && frame[3] == kControl) ProvZ4000EYkYtProcess(commid, port, frame);
        kit::Answered(commid);
      },
      [&](Bytes bad) {
        WatchDataPutDispBuf(commid, kWatchReceived, bad.data(), static_cast<int>(bad.size()));
        kit::CountBadFrame(commid, static_cast<int>(bad.size()));
      });
}

}  // namespace

bool QueueFrame(int commid, const Port& port, Command command, int address, Bytes data) {
  kit::Frame frame;
  // The 3 are the command and the register's two bytes. Data may have at most 252 bytes, or the
  // length no longer fits its byte.
  frame.u8(kStart).u8(port.m_u8DisAddr).u8(static_cast<BYTE>(data.size() + 3)).u8(command);
  frame.u16le(static_cast<WORD>(address)).bytes(data);
  return kit::Queue(commid, kit::kAtOnce, {}, frame.seal().all(), kPause);
}

bool QueueByte(int commid, const Port& port, Command command, int address, BYTE value) {
  return QueueFrame(commid, port, command, address, {&value, 1});
}

}  // namespace z4000e

using namespace z4000e;

void Z4000ERecvData(int commid, unsigned char* buf, int len) {
  WatchDataPutDispBuf(commid, kWatchReceived, buf, len);
  Port* port = kit::BlockOf<Port>(commid);
  if (port != nullptr && kit::Forwards(commid)) ProvZ4000ERecvData(commid, *port, buf, len);
}

void Z4000ETimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  const double now = TimeEx2();
  port->finder.forgetEnded(commid);
  // Only the feeding depends on this; commands already queued are sent either way.
  if (kit::Forwards(commid)) FindNextZ4000ECommand(commid, *port, now);
  kit::SendNext(commid, now, kRules, kit::AsQueued);
}

void Z4000ESendSystemTime(int commid) {
  if (kit::BlockOf<Port>(commid) == nullptr || SioParam[commid].m_psVelox->CheckTime != 2) return;
  const DAY_TIME now = LocalNow();
  // Two digits for each part, so the year 2031 is sent as 31. The text goes out bare, without
  // start byte, address or CRC.
  const std::string text = Format("[HD%02d%02d%02d%02d%02d%02d]", now.Year % 100, now.Month,
                                  now.Day, now.Hour, now.Min, now.Sec);
  kit::Queue(commid, kit::kAtOnce, {}, kit::BytesOf(text));
}

void Z4000EExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL Z4000EDriver = {
    .Account = "z4000e Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrZ4000EConfigInfo,
    .ReadProtocolConfig = Z4000EReadProtocolConfig,
    .ReadConfig = Z4000EReadConfig,
    .RecvData = Z4000ERecvData,
    .Timer = Z4000ETimer,
    .SendSystemTime = Z4000ESendSystemTime,
    .ProtocolExit = Z4000EExit,
};
