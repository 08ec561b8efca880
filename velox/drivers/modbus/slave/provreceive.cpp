#include <algorithm>

#include "base/xtime.h"
#include "driverkit/checksum.h"
#include "driverkit/collector.h"
#include "driverkit/sender.h"
#include "driverkit/watch.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/slave/prov.h"
#include "records/state.h"

namespace {

using kit::Bytes;
using kit::Collector;

constexpr std::size_t kTcpHead = 6;
constexpr std::size_t kCheck = 2;
constexpr int kBroadcast = 0;
constexpr int kFourRegisters = 8;  // bytes
// Seconds that a request may take. Then it was cut, or noise that looked like one, and what comes
// next starts a new one: a control must not wait there until it is found at last.
constexpr double kLongestRequest = 1;
constexpr int kLongestAnswer = 300;  // in the poll buffer

// With a check sum of two bytes, from the address on.
int ProvModbusCalcRecvLength(Bytes frame) {
  if (frame.size() < 2) return Collector::kMore;
  switch (frame[1]) {
    case 1:
    case 2:
    case 3:
    case 4:
    case 5:
    case 6:
      return 8;
    case 7:
      return 4;
    case 16:
      // In a long one, registers and bytes tell the same, or it is noise that would swallow the
      // next requests. Masters that always write four registers may still count one.
      if (frame.size() < 7) return Collector::kMore;
      return frame[6] <= kFourRegisters || frame[6] == 2 * (frame[4] << 8 | frame[5])
                 ? frame[6] + 9
                 : Collector::kNoStart;
    case 20:
      return frame.size() < 3 ? Collector::kMore : frame[2] + 5;
    default:
      return Collector::kNoStart;
  }
}

// The device that is addressed, or -1. All of them are meant by 0, and the first one acts.
int DeviceOf(const MODBUSPORTPARAM& port, BYTE address) {
  return address == kBroadcast ? 0 : FindModbusDevFromProvAddr(port, address);
}

int RtuLength(const MODBUSPORTPARAM& port, Bytes held) {
  if (DeviceOf(port, held[0]) < 0) return Collector::kNoStart;
  if (held.size() < 2) return Collector::kMore;
  if (held[0] == kBroadcast && held[1] != 16) return Collector::kNoStart;
  return ProvModbusCalcRecvLength(held);
}

// Transaction (2), protocol 0 (2), length (2), then the frame without a check sum. A length
// that its function code can't have, or another protocol, leaves nothing to go by: the master
// starts again with its next piece.
int TcpLength(Bytes held) {
  for (std::size_t i = 2; i < std::min<std::size_t>(held.size(), 5); ++i)
    if (held[i] != 0) return Collector::kDropAll;
  if (held.size() < kTcpHead) return Collector::kMore;
  const int framed = held[5];
  if (framed < 3) return Collector::kDropAll;
  const Bytes frame = held.subspan(kTcpHead);
  const int length = ProvModbusCalcRecvLength(frame);
  if (length == Collector::kMore)
    return static_cast<int>(frame.size()) < framed ? Collector::kMore : Collector::kDropAll;
  if (length > 0 && length != framed + static_cast<int>(kCheck)) return Collector::kDropAll;
  return static_cast<int>(kTcpHead) + framed;
}

void ProvModbusProcessData(const PROVREQUEST& request) {
  // A master that doesn't wait for its answers isn't heard while too many of them wait.
  if (SioParam[request.commid].m_psVelox->PollCmd[kit::kAtOnce].MsgCnt >
      kRingBytes - kLongestAnswer)
    return;
  switch (request.function()) {
    case 1:
    case 2:
    case 3:
    case 4:
      return ProvModbusRead(request);
    case 5:
    case 6:
    case 16:
      return ProvModbusWrite(request);
    case 7:
      return ProvModbusDevStatus(request);
    default:
      return ProvModbusMakeErrorResponse(request, PROV_NO_FUNCTION);
  }
}

Collector::Verdict UseTcp(int commid, MODBUSPORTPARAM& port, Bytes whole) {
  const Bytes frame = whole.subspan(kTcpHead);
  const int device = DeviceOf(port, frame[0]);
  // Another unit's request, or one that nobody answers.
  if (device < 0 || ProvModbusCalcRecvLength(frame) < 0) return Collector::kGood;
  const PROVREQUEST request{commid, port, device, frame, ByteReader(whole).u16be()};
  if (request.function() <= 4 && request.count() == 0) return Collector::kGood;
  kit::CountGoodFrame(commid, whole);
  ProvModbusProcessData(request);
  return Collector::kGood;
}

Collector::Verdict UseRtu(int commid, MODBUSPORTPARAM& port, Bytes whole) {
  const Bytes frame = whole.first(whole.size() - kCheck);
  const Bytes check = whole.last(kCheck);
  if (kit::ModbusCRC(frame) != (check[1] << 8 | check[0])) return Collector::kBad;
  kit::CountGoodFrame(commid, whole);
  ProvModbusProcessData({commid, port, DeviceOf(port, frame[0]), frame, 0});
  return Collector::kGood;
}

}  // namespace

void ProvModbusRecvDataToBuf(int commid, MODBUSPORTPARAM& port, const BYTE* buf, int len) {
  if (port.devices.empty()) return;
  port.master.connection.forgetEnded(commid, port.collector);
  const double now = TimeEx2();
  if (kit::Passed(now, port.master.began, kLongestRequest)) port.collector.reset();
  if (port.collector.size() == 0) port.master.began = now;
  const auto use = [&](Bytes frame) {
    port.master.began = now;  // the next one
    return port.bTcpHead ? UseTcp(commid, port, frame) : UseRtu(commid, port, frame);
  };
  if (port.bTcpHead)
    port.collector.feed(buf, len, TcpLength, use);
  else
    port.collector.feed(
        buf, len, [&](Bytes held) { return RtuLength(port, held); }, use);
}

void ProvModbusTimer(int commid, MODBUSPORTPARAM& port, double now) {
  // Masters on a socket may ask several things at once.
  constexpr kit::SenderRules kRules{.tag = 2, .shortest = 4, .urgentTogether = true};
  port.master.connection.forgetEnded(commid, port.collector);
  ProvEndPulses(port, now);
  ProvFindNextModbusCommand(commid, port);
  kit::SendNext(commid, now, kRules, [&](kit::Command& command, ByteWriter& line) {
    command.awaitsAnswer = false;
    PutOnLine(line, port, command.frame, ByteReader(command.tag).u16be());
  });
}

void ProvModbusMakeErrorResponse(const PROVREQUEST& request, PROVERROR code) {
  ProvAnswer answer(request);
  answer.u8(request.function() | 0x80).u8(code);
  answer.send();
}
