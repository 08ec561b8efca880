// Modbus frames on a line, for every driver that speaks it or a dialect of it. A frame is queued
// as a serial line carries it; on TCP it gets its header when it leaves.
//
//     kit::ModbusEntry entry(group, index, address);
//     entry.u8(5).u16be(coil).u16be(0xFF00);
//     entry.queue(commid, kit::kCommand);
//     ...
//     kit::PutModbusOnLine(line, tcp, command.frame, port.exchange.number());   // in SendNext
#pragma once

#include <functional>

#include "base/bytes.h"
#include "driverkit/line/collector.h"
#include "driverkit/line/lineecho.h"

namespace kit {

inline constexpr std::size_t kModbusTcpHead = 6;  // transaction, protocol 0, length: a word each
inline constexpr std::size_t kModbusCheck = 2;

// Two bytes that say what its reply will answer, the address, what the caller writes, and the
// check sum. An answer to a master has the request's transaction in the first two.
class ModbusEntry : public ByteWriter {
 public:
  static constexpr std::size_t kTag = 2;
  static constexpr std::size_t kLongest = 1024;

  ModbusEntry(BYTE group, BYTE index, WORD address, std::size_t room = 300);
  ModbusEntry(const ModbusEntry&) = delete;
  ModbusEntry& operator=(const ModbusEntry&) = delete;

  // `buffer` is one of kit::Buffer. The line rests for `pause` ms after the frame.
  bool queue(int commid, int buffer, WORD pause = 0);
  // The same for a set point. One for the same register that still waits gets the new value.
  bool queueNewest(int commid, int buffer, WORD pause = 0);
  // The same with a check of another kind.
  bool queueWith(WORD check, int commid, int buffer, WORD pause = 0);
  Bytes frame() const { return Bytes(data(), size()).subspan(kTag); }

 private:
  BYTE room_[kLongest];
};

// A queued frame as it leaves, without its tag: on TCP a header takes the place of the check sum.
void PutModbusOnLine(ByteWriter& line, bool tcp, Bytes frame, WORD transaction);

// Of a standard reply, from its address to its check sum; or Collector::kMore.
int ModbusReplyLength(Bytes frame);

// Finds the replies of one device in what a line brings. Each way measures the bytes that are held,
// as Collector::feed wants it.
struct ModbusReplyFinder {
  WORD address;
  bool (*answers)(BYTE function);                              // with this function code
  std::function<int(Bytes frame)> length = ModbusReplyLength;  // from its address to its check sum
  bool headerCounts = false;  // on TCP the header tells the length, which may pass 255 bytes

  bool isOurs(Bytes frame) const {
    return frame.size() >= 2 && frame[0] == address && answers(frame[1]);
  }
  int onSerial(Bytes held) const;
  int onTcp(Bytes held) const;  // frames of other units are skipped whole
  // On a line that returns what is sent, the reply stands behind the request.
  int behind(Bytes request, Bytes held) const;
};

// Whether no device says the same as this reading, which has its check sum. An answer has the count
// of its bytes where the reading has the high byte of its first address. Where they are equal, it
// may go on as the reading does: 17 to 24 inputs from 768 to 1023, and 25 to 32 inputs or two
// registers from 1024 to 1279. A shorter one ends before, and among the values of a longer one
// there would be the reading's check sum.
bool IsNoAnswer(Bytes request);

// An exception with which a gateway says that the device behind it doesn't answer.
bool IsFromGateway(Bytes reply);
// The device is busy, or the gateway before it, whose queue is full.
bool IsBusy(Bytes reply);

// A slave's end of the line to its master.
class ModbusSlaveLine {
 public:
  using Serves = std::function<bool(BYTE address)>;  // 0, which means all, isn't asked
  // A request from its address on, without header and check sum.
  using Answer = std::function<void(Bytes request, WORD transaction)>;

  void receive(int commid, bool tcp, Collector& bytes, Bytes piece, const Serves& serves,
               const Answer& answer);
  // On every tick: forgets what belongs to a connection that has ended.
  void tend(int commid, Collector& bytes);
  void send(int commid, bool tcp, double now);

 private:
  Connection connection_;
  LineEcho echo_;
  double began_ = 0;  // when the first byte of its request came
};

}  // namespace kit
