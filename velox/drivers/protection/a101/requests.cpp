// The master's frames.
#include <algorithm>
#include <chrono>

#include "base/text/text.h"
#include "base/time/xtime.h"
#include "drivers/protection/a101/port.h"
#include "point/pointimage.h"

namespace a101 {
namespace {

constexpr std::size_t kMostWrittenCoefficients = 121;
constexpr WORD kClockPause = 100;

constexpr auto BchTab = [] {
  std::array<BYTE, 256> table{};
  for (unsigned i = 0; i < table.size(); ++i) {
    unsigned crc = i;
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ ((crc & 0x80) != 0 ? 0x07 : 0);
    table[i] = static_cast<BYTE>(crc);
  }
  return table;
}();

DWORD DAYTIME_2_Second(const DAY_TIME& time) {
  using namespace std::chrono;
  const year thisYear{time.Year};
  const auto days = sys_days{thisYear / time.Month / time.Day} - sys_days{thisYear / 1 / 1};
  return static_cast<DWORD>(((days.count() * 24 + time.Hour) * 60 + time.Min) * 60 + time.Sec);
}

void PutChecked(ByteWriter& data, std::span<const WORD> words) {
  data.u8(0);
  for (const WORD word : words) data.u16be(word);
  data.u8(0);
  data.u8(A101CalBch({data.data() + 1, data.size() - 1}));
}

// The first words come from their points, but for those that a write operation has given.
void RefreshConfig(int commid, int firstPoint, Unit& unit) {
  static thread_local AI_DEF point;
  for (int k = 0; k < kConfigPoints; ++k)
    if ((unit.storedWords >> k & 1) == 0 &&
        GetPntMsg(commid, firstPoint + k, &point, PNT_AI, PNT_RAW_VALUE) != 0)
      unit.szDeviceConfigValue[k] = static_cast<WORD>(point.RawValue);
  unit.storedWords = 0;
}

// Only what a unit has told is written back to it: anything else would be zeros.
bool PutParameters(const Port& port, Device& device, BYTE address, Request code, ByteWriter& data) {
  const auto unit = std::ranges::find(device.units, address, &Unit::address);
  if (unit == device.units.end()) return false;
  if (code == kWriteCoefficients) {
    const Words& words = unit->pDeviceCoefficientValue;
    PutChecked(data, words);
    return !words.empty() && words.size() <= kMostWrittenCoefficients;
  }
  RefreshConfig(port.commid, device.configPoint(unit - device.units.begin()), *unit);
  PutChecked(data, unit->szDeviceConfigValue);
  return unit->configKnown;
}

void PutNow(ByteWriter& data) {
  const DAY_TIME now = LocalNow();
  data.u16be(now.Year).u32be(DAYTIME_2_Second(now)).u16be(now.mSec);
}

bool PutItem(Walk& walk, ByteWriter& data) {
  if (walk.asked) return false;
  data.u8(walk.next);
  walk.next = static_cast<BYTE>((walk.next + 1) % walk.items);
  return true;
}

bool PutData(const Port& port, Device& device, BYTE unit, Request code, ByteWriter& data) {
  switch (code) {
    case kInspect:
    case kReadClock:
    case kReadGroundCounts:
      return true;
    case kReadMemory:
    case kReadCoefficients:
    case kReadConfig:
      return data.u8(0).ok();
    case kReadVersion:
      return data.u8(device.newGeneration ? static_cast<BYTE>(device.m_iDeviceVersionNum) : 0).ok();
    case kReadGroundInfo:
      return data.u16be(device.wGroundInfoReqGroupIndex).ok();
    case kWriteCoefficients:
    case kWriteConfig:
      return PutParameters(port, device, unit, code, data);
    case kReadWave:
      return PutItem(device.waveGroups, data);
    case kReadOperations:
      return PutItem(device.operationLog, data);
    case kReadAbnormals:
      return PutItem(device.abnormalLog, data);
    case kSetClock:
      PutNow(data);
      ConsolePrint("Send System Time Packet: commid = %d, iPos = %d\n", port.commid + 1,
                   static_cast<int>(data.size()) + 11);
      return true;
    default:
      return false;
  }
}

bool GoesFromUnitToUnit(Request code) {
  return code == kReadCoefficients || code == kWriteCoefficients || code == kReadConfig ||
         code == kWriteConfig || code == kReadGroundCounts;
}

// The one request with a length of two bytes, and a sum for its check.
bool AskWaveFrame(const Port& port, const Device& device, BYTE unit, kit::Buffer buffer) {
  BYTE frame[10];
  ByteWriter out(frame, sizeof frame);
  out.u8(device.bDevAddr).u8(kMaster).u8(kReadWave).fill(0, 3).u8(unit).u16be(device.wFaultFrameNo);
  out.u8(CalcAllDataLpc(frame, sizeof frame - 1));
  return protection::Queue(port.commid, buffer, {device.index, kReadWave}, frame);
}

}  // namespace

BYTE A101CalBch(Bytes bytes) {
  BYTE remainder = 0;
  for (const BYTE byte : bytes) remainder = BchTab[remainder ^ byte];
  return remainder ^ 0xFF;
}

BYTE CheckOfWords(std::span<const WORD> words) {
  std::vector<BYTE> bytes(2 * words.size());
  ByteWriter out(bytes);
  for (const WORD word : words) out.u16be(word);
  return A101CalBch(bytes);
}

std::vector<BYTE> WithTimeOfNow(Bytes frame) {
  constexpr std::size_t kTimeAt = 8;
  std::vector<BYTE> stamped(frame.begin(), frame.end());
  ByteWriter time{std::span<BYTE>(stamped).subspan(kTimeAt)};
  PutNow(time);
  stamped.back() = A101CalBch(Bytes(stamped).first(stamped.size() - 1));
  return stamped;
}

bool QueueFrame(Port& port, const Device& device, Request code, Header header, Bytes data,
                kit::Buffer buffer, protection::Errand errand) {
  BYTE frame[9 + 255];
  ByteWriter out(frame, sizeof frame);
  out.u8(device.bDevAddr).u8(kMaster).u8(code).u8(static_cast<BYTE>(data.size()));
  out.bytes(header).bytes(data);
  out.u8(A101CalBch({frame, out.size()}));
  errand.device = device.index;
  errand.kind = code;
  errand.item = data.empty() ? 0 : data[0];
  return out.ok() && protection::Queue(port.commid, buffer, errand, {frame, out.size()},
                                       buffer == kit::kAtOnce ? kClockPause : 0);
}

bool MakeA101GeneralCommand(Port& port, Device& device, BYTE unit, Request code,
                            kit::Buffer buffer) {
  if (code == kReadWave && device.newGeneration) return AskWaveFrame(port, device, unit, buffer);
  BYTE room[255];
  ByteWriter data(room, sizeof room);
  if (!PutData(port, device, unit, code, data)) return false;
  if (!GoesFromUnitToUnit(code)) unit = 0;
  const bool named = device.newGeneration || code == kReadGroundCounts;
  return QueueFrame(port, device, code, {0, named ? unit : BYTE{0}}, {room, data.size()}, buffer,
                    {.unit = unit});
}

bool MakeA101FixOperationCommand(Port& port, Device& device, BYTE unit, Request code,
                                 BYTE section) {
  ConsolePrint("commid = %d, iCurDevIdx = %d, cmdidx = %d, cmdType = %d\n", port.commid + 1,
               device.index + 1, code, kit::kCommand);
  Header header{0, unit};
  BYTE room[255];
  ByteWriter data(room, sizeof room);
  if (code == kSendSettings) {
    constexpr std::size_t kFullFrame = 240;  // bytes of data
    Transfer& transfer = *device.transfer;
    const Words& words = transfer.words[transfer.unit];
    transfer.from = transfer.to;
    if (transfer.from == 0) data.u16be(device.bDevAddr).u16be(section);
    while (transfer.to < words.size() && data.size() < kFullFrame) data.u16be(words[transfer.to++]);
    const bool more = transfer.to < words.size();
    if (!more) data.u8(CheckOfWords(words)).u8(0);
    if (more && !device.newGeneration) return false;  // its frames can't say so
    header = {0, unit, more, static_cast<BYTE>(transfer.wFixFrameNo)};
  } else if (code == kSwitchSection) {
    data.u16be(section);
  } else if (code != kReadSection) {
    data.u8(section);
  }
  return QueueFrame(port, device, code, device.newGeneration ? header : Header{},
                    {room, data.size()}, kit::kCommand, {.unit = unit});
}

}  // namespace a101
