// What small drivers have in common: frames as they are built and queued, and the few items and
// texts that several of them read and write.
//
//     kit::Frame frame;
//     frame.u8(address).u8(3).u16be(first).u16be(count);
//     kit::Queue(commid, kit::kPoll, {device}, frame.seal().all());
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "base/daytime.h"
#include "driverkit/items.h"
#include "driverkit/sender.h"
#include "driverkit/values.h"
#include "records/state.h"

namespace kit {

inline constexpr int kMostDevices = 256;  // a queued command names its device in one byte

// A frame being built.
class Frame : public ByteWriter {
 public:
  Frame() : ByteWriter(room_, sizeof room_) {}
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  Bytes all() const { return {data(), size()}; }
  // Closes it with the CRC of Modbus.
  Frame& seal(Order order = Order::kLowFirst);

 private:
  BYTE room_[272]{};
};

bool IsSealed(Bytes frame, Order order = Order::kLowFirst);
inline Bytes BytesOf(std::string_view text) {
  return {reinterpret_cast<const BYTE*>(text.data()), text.size()};
}

// Into a poll buffer of the port, behind a tag that never leaves.
bool Queue(int commid, Buffer buffer, std::initializer_list<int> tag, Bytes frame, WORD pause = 0);

inline void AsQueued(Command& command, ByteWriter& line) { line.bytes(command.frame); }

inline bool IsOpen(int commid) { return SioParam[commid].OpenFlag == kPortOpen; }

// The item that counts the port's devices; a warning tells when they are too many.
int DeviceCount(int commid, Item item);
// The item that says after how many seconds a device is offline.
double OfflineTime(Item item, double whenEmpty);

DAY_TIME LocalNow();
std::string TimeText(const DAY_TIME& time);  // 2020-05-14 11:55:12
unsigned Random(unsigned below);             // from the system's source: keys are made of it

}  // namespace kit
