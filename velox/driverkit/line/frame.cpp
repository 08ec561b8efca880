/*
 * Closes and checks frames with the CRC of Modbus, and queues them behind their tag.
 */
#include "driverkit/line/frame.h"

#include <algorithm>
#include <vector>

#include "driverkit/line/checksum.h"
#include "port/portqueue.h"

namespace kit {

Frame& Frame::seal(ByteOrder order) {
  PutNumber(*this, ModbusCRC(all()), 2, order);
  return *this;
}

bool IsSealed(Bytes frame, ByteOrder order) {
  return frame.size() > 2 &&
         ModbusCRC(frame.first(frame.size() - 2)) == Unsigned(frame.last(2), order);
}

bool Queue(int commid, Buffer buffer, std::initializer_list<int> tag, Bytes frame, WORD pause) {
  std::vector<BYTE> entry(tag.size() + frame.size());
  // The frame goes where the tag ended. Each int of the tag fills one byte: one int and a frame of
  // 8 bytes make an entry of 9.
  std::ranges::copy(frame, std::ranges::copy(tag, entry.begin()).out);
  return PutPollCmdToBuf(commid, buffer, pause, entry.data(), static_cast<int>(entry.size()),
                         commid) != 0;
}

}  // namespace kit
