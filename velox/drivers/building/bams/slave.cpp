// The forwarding side: a master reads the port's forwarding analogs as a battery system's
// registers. Every cluster's address shows the same points; writes are ignored.
#include "driverkit/points/source.h"
#include "driverkit/points/unread.h"
#include "drivers/building/bams/battery.h"
#include "records/state.h"

namespace bams {
namespace {

enum Exception : BYTE {
  kNone = 0,
  kNoFunction = 1,
  kNotYet = kit::Unread::kBusy,
  kTooMany = 8,
  kNoRegister = 12
};

constexpr WORD kOffsets = 0x7FF;  // of a register: its place within its section
// The tag, the head and the check sum take their share of the longest entry.
constexpr int kMostBytes =
    kit::ModbusEntry::kLongest - kit::ModbusEntry::kTag - kReplyHead - kit::kModbusCheck;

int FindBamsDevFromProvAddr(const BAMSPORTPARAM& port, int address) {
  for (int i = 0; i < port.size(); ++i) {
    const int first = port.devices[i].m_u8DevAddr;
    if (address >= first && address < first + port.batteries[i].m_u8DevAddrNum) return i;
  }
  return -1;
}

int SectionOf(WORD address) {
  const int block = address >> 11;
  return block >= 1 && block < kSections ? block - 1 : kSections - 1;
}

// The request that covers the register, or -1.
int Holding(const kit::RequestList& list, int offset) {
  for (int i = 0; const kit::Request* request = list.at(i); ++i)
    if (offset >= request->address && offset < request->address + request->count) return i;
  return -1;
}

// The bytes in which a value is served: what the map doesn't describe otherwise takes a register.
int WidthOf(const BAMSCODE& code, std::size_t value) {
  if (value >= code.map.size()) return 2;
  const BYTE bytes = code.map[value].m_u8RegCfgArray;
  return bytes == 4 || (bytes == 8 && code.map[value].m_chRegCfgType == 'f') ? bytes : 2;
}

void PutValue(ByteWriter& to, const kit::Source& source, int width, bool real,
              kit::ByteOrder order) {
  if (width == 2) {
    to.u16be(static_cast<WORD>(source.raw));
  } else if (width == 8) {
    to.f64be(source.scaled());
  } else if (real) {
    kit::PutReal(to, source.scaled(), order);
  } else {
    const float count = source.factor == 0 ? source.value : source.value / source.factor;
    kit::PutNumber(to, kit::WholeOf<std::uint32_t>(count), 4, order);
  }
}

// Writes the values that are asked for, or says why not.
Exception ProvBamsProcessAiData(int commid, const BAMSPORTPARAM& port, int device, Bytes frame,
                                ByteWriter& data) {
  const BYTE function = frame[1];
  if (function == 1 || function == 2) return kNoRegister;
  if (function != 3 && function != 4) return kNoFunction;
  ByteReader words(frame.subspan(2));
  const WORD address = words.u16be();
  const int count = words.u16be();
  const int section = SectionOf(address);
  const BAMSCODE& code = port.batteries[device].map->sections[section];
  const int index = Holding(code.list, address & kOffsets);
  const kit::Request* request = code.list.at(index);
  if (request == nullptr) return kNoRegister;
  const int served = kit::ServedCount(commid, PNT_AI);
  if (section == kCellVoltages && function != code.list.at(0)->function) return kNoFunction;
  if ((section == kCellVoltages && count / 2 > served) || 2 * count > kMostBytes) return kTooMany;

  // A register shows the point that a read from the request's start has there.
  const int offset = (address & kOffsets) - request->address;
  int point = port.batteries[device].wStartNo[section] + request->firstPoint;
  std::size_t value = code.firstValue[index];
  kit::Unread unread;
  for (int before = 2 * offset; before >= WidthOf(code, value); ++point)
    before -= WidthOf(code, value++);
  for (int left = 2 * count; left >= WidthOf(code, value); left -= WidthOf(code, value++)) {
    if (point >= served) return kTooMany;
    const bool real = value < code.map.size() && code.map[value].m_chRegCfgType == 'f';
    PutValue(data, unread.look(kit::SourceOf(commid, PNT_AI, point++)), WidthOf(code, value), real,
             port.devices[device].m_iHILOProcess);
  }
  return unread.found() ? kNotYet : kNone;
}

void ProvBamsProcessData(int commid, const BAMSPORTPARAM& port, Bytes frame, WORD transaction) {
  const BYTE function = frame[1];
  if (function == 6 || function == 7 || function == 16) return;
  // A master that doesn't wait for its answers isn't heard while too many of them wait.
  if (SioParam[commid].m_psVelox->PollCmd[kit::kAtOnce].MsgCnt > kRingBytes - 2 * kMostBytes)
    return;
  const int device = frame[0] == 0 ? 0 : FindBamsDevFromProvAddr(port, frame[0]);
  BYTE room[kMostBytes];
  ByteWriter data(room, sizeof room);
  kit::ModbusEntry answer(static_cast<BYTE>(transaction >> 8), static_cast<BYTE>(transaction),
                          frame[0], kit::ModbusEntry::kLongest);
  if (const Exception code = ProvBamsProcessAiData(commid, port, device, frame, data))
    answer.u8(function | 0x80).u8(code);
  else
    answer.bytes(frame.subspan(1, 3))
        .u16be(static_cast<WORD>(data.size()))
        .bytes(room, data.size());
  answer.queue(commid, kit::kAtOnce);
}

}  // namespace

void ProvBamsRecvDataToBuf(int commid, BAMSPORTPARAM& port, Bytes piece) {
  if (port.devices.empty()) return;
  port.master.receive(
      commid, port.bTcpHead, port.collector, piece,
      [&](BYTE address) { return FindBamsDevFromProvAddr(port, address) >= 0; },
      [&](Bytes frame, WORD transaction) {
        ProvBamsProcessData(commid, port, frame, transaction);
      });
}

}  // namespace bams
