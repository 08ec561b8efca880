// What small drivers have in common: frames as they are built and queued, and the few items and
// texts that several of them read and write.
//
//     kit::Frame frame;
//     frame.u8(address).u8(3).u16be(first).u16be(count);
//     kit::Queue(commid, kit::kPoll, {device}, frame.seal().all());
#pragma once

#include <initializer_list>
#include <string_view>

#include "driverkit/line/sender.h"
#include "driverkit/line/values.h"
#include "records/state.h"

namespace kit {

// A frame being built.
class Frame : public ByteWriter {
 public:
  Frame() : ByteWriter(room_, sizeof room_) {}
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  Bytes all() const { return {data(), size()}; }
  // Closes it with the CRC of Modbus.
  Frame& seal(ByteOrder order = ByteOrder::kLowFirst);

 private:
  BYTE room_[272]{};
};

bool IsSealed(Bytes frame, ByteOrder order = ByteOrder::kLowFirst);
inline Bytes BytesOf(std::string_view text) {
  return {reinterpret_cast<const BYTE*>(text.data()), text.size()};
}

// Into a poll buffer of the port, behind a tag that never leaves.
bool Queue(int commid, Buffer buffer, std::initializer_list<int> tag, Bytes frame, WORD pause = 0);

inline constexpr auto AsQueued = [](Command& command, ByteWriter& line) {
  line.bytes(command.frame);
};

inline bool IsOpen(int commid) { return SioParam[commid].OpenFlag == kPortOpen; }

}  // namespace kit
