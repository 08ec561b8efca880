#include "driverkit/line/modbusline.h"

#include <algorithm>

#include "base/time/xtime.h"
#include "driverkit/line/checksum.h"
#include "driverkit/line/passed.h"
#include "driverkit/line/sender.h"
#include "driverkit/line/shown.h"
#include "port/netport.h"
#include "port/portqueue.h"

namespace kit {
namespace {

constexpr BYTE kBroadcast = 0;
constexpr BYTE kLastReading = 4;   // of the function codes
constexpr int kFourRegisters = 8;  // bytes
// Seconds that a request may take. Then it was cut, or noise that looked like one, and what comes
// next starts a new one: a control must not wait there until it is found at last.
constexpr double kLongestRequest = 1;

// With a check sum of two bytes, from the address on.
int RequestLength(Bytes frame) {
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

// Whether no master says the same as this answer to a reading.
bool IsNoRequest(Bytes answer) {
  return (answer[1] & 0x7F) <= kLastReading &&
         RequestLength(answer) != static_cast<int>(answer.size());
}

// Transaction (2), protocol 0 (2), length (2), then the frame without a check sum. A length
// that its function code can't have, or another protocol, leaves nothing to go by: the master
// starts again with its next piece.
int TcpLength(Bytes held) {
  for (std::size_t i = 2; i < std::min<std::size_t>(held.size(), 5); ++i)
    if (held[i] != 0) return Collector::kDropAll;
  if (held.size() < kModbusTcpHead) return Collector::kMore;
  const int framed = held[5];
  if (framed < 3) return Collector::kDropAll;
  const Bytes frame = held.subspan(kModbusTcpHead);
  const int length = RequestLength(frame);
  if (length == Collector::kMore)
    return static_cast<int>(frame.size()) < framed ? Collector::kMore : Collector::kDropAll;
  if (length > 0 && length != framed + static_cast<int>(kModbusCheck)) return Collector::kDropAll;
  return static_cast<int>(kModbusTcpHead) + framed;
}

int RtuLength(Bytes held, const ModbusSlaveLine::Serves& serves) {
  if (held[0] != kBroadcast && !serves(held[0])) return Collector::kNoStart;
  if (held.size() < 2) return Collector::kMore;
  if (held[0] == kBroadcast && held[1] != 16) return Collector::kNoStart;
  return RequestLength(held);
}

}  // namespace

// The low byte of an address above 255 is another device's. It finds no room, so nothing is queued.
ModbusEntry::ModbusEntry(BYTE group, BYTE index, WORD address, std::size_t room)
    : ByteWriter(room_, address <= 0xFF ? std::min(room, kLongest) : kTag) {
  u8(group).u8(index).u8(static_cast<BYTE>(address));
}

bool ModbusEntry::queue(int commid, int buffer, WORD pause) {
  return queueWith(ModbusCRC(frame()), commid, buffer, pause);
}

bool ModbusEntry::queueNewest(int commid, int buffer, WORD pause) {
  constexpr int kRegister = kTag + 4;  // where the tag, the address, the function and it end
  u16le(ModbusCRC(frame()));
  const int length = static_cast<int>(size());
  return ok() && (ReplaceWaitingCmd(commid, buffer, data(), length, kRegister) ||
                  PutPollCmdToBuf(commid, buffer, pause, data(), length, commid));
}

bool ModbusEntry::queueWith(WORD check, int commid, int buffer, WORD pause) {
  u16le(check);
  return ok() && PutPollCmdToBuf(commid, buffer, pause, data(), static_cast<int>(size()), commid);
}

void PutModbusOnLine(ByteWriter& line, bool tcp, Bytes frame, WORD transaction) {
  if (!tcp) {
    line.bytes(frame);
  } else if (frame.size() > kModbusCheck) {
    const Bytes body = frame.first(frame.size() - kModbusCheck);
    line.u16be(transaction).u16be(0).u16be(static_cast<WORD>(body.size())).bytes(body);
  }
}

bool IsNoAnswer(Bytes request) {
  const std::int64_t bytes = ModbusShownTo(request).detail;
  const bool mayRepeat = bytes == request[2] && (bytes == 3 || bytes == 4);
  return request[1] <= kLastReading && bytes > 0 && !mayRepeat;
}

bool IsFromGateway(Bytes reply) {
  return reply.size() >= 3 && (reply[1] & 0x80) != 0 && (reply[2] == 0x0A || reply[2] == 0x0B);
}

bool IsBusy(Bytes reply) { return reply.size() >= 3 && (reply[1] & 0x80) != 0 && reply[2] == 6; }

int ModbusReplyLength(Bytes frame) {
  constexpr int kAround = 5;  // address, function code, one byte and the check sum
  constexpr int kEcho = 8;    // a write, repeated
  static constexpr BYTE kCounted[] = {1, 2, 3, 4, 12, 17, 20, 21};
  if (frame.size() < 2) return Collector::kMore;
  if ((frame[1] & 0x80) != 0 || frame[1] == 7) return kAround;
  if (std::ranges::find(kCounted, frame[1]) == std::end(kCounted)) return kEcho;
  return frame.size() < 3 ? Collector::kMore : frame[2] + kAround;
}

int ModbusReplyFinder::onSerial(Bytes held) const {
  if (held[0] != address) return Collector::kNoStart;
  if (held.size() < 2) return Collector::kMore;
  return answers(held[1]) ? length(held) : Collector::kNoStart;
}

// Transaction (2), protocol 0 (2), length (2), then the frame without a check sum.
int ModbusReplyFinder::onTcp(Bytes held) const {
  const std::size_t zeroes = headerCounts ? 4 : 5;
  for (std::size_t i = 2; i < std::min(held.size(), zeroes); ++i)
    if (held[i] != 0) return Collector::kDropAll;
  if (held.size() < kModbusTcpHead) return Collector::kMore;
  const int told = held[4] << 8 | held[5];
  if (told < 3) return Collector::kDropAll;
  const Bytes frame = held.subspan(kModbusTcpHead);
  if (frame.size() < 2) return Collector::kMore;
  if (headerCounts || !isOurs(frame)) return static_cast<int>(kModbusTcpHead) + told;
  const int measured = length(frame);
  return measured <= 0 ? measured : static_cast<int>(kModbusTcpHead - kModbusCheck) + measured;
}

int ModbusReplyFinder::behind(Bytes request, Bytes held) const {
  const std::size_t part = std::min(held.size(), request.size());
  if (!std::ranges::equal(held.first(part), request.first(part))) return Collector::kNoStart;
  if (held.size() <= request.size()) return Collector::kMore;
  const int measured = onSerial(held.subspan(part));
  return measured <= 0 ? measured : static_cast<int>(part) + measured;
}

void ModbusSlaveLine::tend(int commid, Collector& bytes) {
  if (connection_.forgetEnded(commid, bytes)) echo_.forget();
}

void ModbusSlaveLine::receive(int commid, bool tcp, Collector& bytes, Bytes piece,
                              const Serves& serves, const Answer& answer) {
  tend(commid, bytes);
  const double now = TimeEx2();
  if (Passed(now, began_, kLongestRequest)) bytes.reset();
  if (bytes.size() == 0) began_ = now;
  const auto use = [&](Bytes whole) {
    began_ = now;  // the next one
    const Bytes frame =
        tcp ? whole.subspan(kModbusTcpHead) : whole.first(whole.size() - kModbusCheck);
    if (tcp) {
      // Another unit's request, or one that nobody answers.
      if ((frame[0] != kBroadcast && !serves(frame[0])) || RequestLength(frame) < 0 ||
          (frame[1] <= 4 && ByteReader(frame.last(2)).u16be() == 0))
        return Collector::kGood;
    } else if (ModbusCRC(frame) != ByteReader(whole.last(kModbusCheck)).u16le()) {
      return Collector::kBad;
    } else if (echo_.isOwn(whole)) {
      return Collector::kGood;
    }
    CountGoodFrame(commid, whole);
    NoteGoodFrame(commid);
    answer(frame, tcp ? ByteReader(whole).u16be() : WORD{0});
    return Collector::kGood;
  };
  bytes.feed(
      piece.data(), static_cast<int>(piece.size()),
      [&](Bytes held) {
        return tcp ? TcpLength(held) : echo_.length(held, RtuLength(held, serves));
      },
      use);
}

void ModbusSlaveLine::send(int commid, bool tcp, double now) {
  // Masters on a socket may ask several things at once.
  constexpr SenderRules kRules{.tag = 2, .shortest = 4, .urgentTogether = true};
  SendNext(commid, now, kRules, [&](Command& command, ByteWriter& line) {
    command.awaitsAnswer = false;
    if (!tcp) echo_.left(command.frame, IsNoRequest(command.frame));
    PutModbusOnLine(line, tcp, command.frame, ByteReader(command.tag).u16be());
  });
}

}  // namespace kit
