// What a slave sends unasked: boards on the wall show sums of points, and are told them again
// as soon as the last frame has left.
#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "driverkit/points/source.h"
#include "driverkit/points/unread.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/slave/prov.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

constexpr WORD kFirstRegister = 1;

float SumOf(const SIO_PARAM_VELOX_DEF& port, const POINTRANGE& range, kit::Unread& unread) {
  float sum = 0;
  const int end = std::min<int>(range.first + range.count, port.AiNum);
  for (int point = range.first; point < end; ++point)
    sum += static_cast<float>(unread.look(kit::SourceOf(port, PNT_AI, point)).scaled());
  return std::isnan(sum) ? 0 : sum;
}

// Up to four digits and where their decimal point stands: 12.345 is shown as 12.34.
void PutDisplay(ByteWriter& to, float value) {
  constexpr float kWhole = 0.0001F;
  const bool large = std::fabs(value) >= 1;
  const int most = large ? 999 : 99;
  const int least = large ? -99 : -9;
  float scaled = value;
  BYTE decimals = 0;
  int digits = kit::WholeOf<std::int32_t>(scaled);
  while (digits <= most && digits >= least &&
         std::fabs(scaled - static_cast<float>(digits)) > kWhole) {
    ++decimals;
    scaled *= 10;
    digits = kit::WholeOf<std::int32_t>(scaled);
  }
  to.u8(value < 0 ? decimals | 0x80 : decimals);
  to.u16be(static_cast<WORD>(SaturatedTo<std::int16_t>(static_cast<float>(digits))));
}

void ProvMakeModbusMapCommand(int commid, const MODBUSDEVDEF& board) {
  const MODBUSTEMPLATE& map = *board.map;
  const kit::RequestList& registers = map.groups[GROUP_AI];
  BYTE room[64];
  ByteWriter values(room, sizeof room);
  BYTE shown = 0;
  kit::Unread unread;
  for (const POINTRANGE& range : map.panels.board) {
    const kit::Request* request = registers.at(shown);
    if (request == nullptr || request->count == 0 || range.count == 0) break;
    values.u8(static_cast<BYTE>(request->address));
    PutDisplay(values, SumOf(*SioParam[ProvPointPort(commid)].m_psVelox, range, unread));
    ++shown;
  }
  if (shown == 0 || unread.found()) return;
  ModbusEntry entry(0, 0, board.m_u8DevAddr);
  entry.u8(registers.at(0)->function).u16be(kFirstRegister).u16be(2 * shown + 1);
  entry.u8(static_cast<BYTE>(4 * shown + 2)).u8(0).u8(board.bComNo);
  entry.bytes(values.data(), values.size());
  entry.queue(commid, kit::kAtOnce);
}

WORD RawOf(const SIO_PARAM_VELOX_DEF& port, int point) {
  return static_cast<WORD>(kit::SourceOf(port, PNT_AI, point).raw);
}

}  // namespace

void ProvFindNextModbusCommand(int commid, MODBUSPORTPARAM& port) {
  if (SioParam[commid].OpenFlag != kPortOpen || GetFendTxdFlag() < 1 || port.devices.empty() ||
      !CheckPollCmdBufEmpty(commid))
    return;
  const MODBUSDEVDEF& first = port.devices.front();
  if (first.family->code == kMimicBoard) ProvMakeModbusMapCommand(commid, first);
}

void ProvMakeModbusKDLIANCommand(int commid, MODBUSPORTPARAM& port, BYTE bAddr, BYTE bCurAddrIdx) {
  constexpr WORD kPause = 500;  // ms
  constexpr int kAnalogs = 120;
  constexpr int kStateBytes = 14;
  constexpr int kStates = 8 * kStateBytes;
  const SIO_PARAM_VELOX_DEF& points = *SioParam[ProvPointPort(commid)].m_psVelox;
  const int device = FindModbusDevIdx(port, bAddr);
  if (device < 0) return;
  const int analogFrames = points.AiPtr ? (points.AiNum + kAnalogs - 1) / kAnalogs : 0;
  const int stateFrames = points.DiPtr ? (points.DiNum + kStates - 1) / kStates : 0;
  ConsolePrint("iAiNum = %d\niDiNum = %d\nicmdnum = %d\nidicmdnum = %d\niCurCmdIdx = %d\n",
               points.AiNum, points.DiNum, analogFrames, stateFrames, bCurAddrIdx);

  const char letter =
      port.sequence.next(port.devices[device].letter, [](char c) { return c == 'a' || c == 'd'; });
  const bool analogs = letter == 'a';
  const int frames = letter == 0 ? 0 : analogs ? analogFrames : stateFrames;
  for (int frame = 0; frame < frames; ++frame) {
    // Frames are numbered where others have an address.
    ModbusEntry entry(analogs ? GROUP_AI : GROUP_DI, bCurAddrIdx, static_cast<WORD>(frame + 1));
    if (analogs) {
      entry.u8(3).u8(2 * kAnalogs);
      for (int i = 0; i < kAnalogs; ++i) entry.u16le(RawOf(points, kAnalogs * frame + i));
    } else {
      entry.u8(2).u8(kStateBytes);
      for (int byte = 0; byte < kStateBytes; ++byte) {
        BYTE states = 0;
        for (int bit = 0; bit < 8; ++bit)
          states = static_cast<BYTE>(states | ProvStateOf(points, kStates * frame + 8 * byte + bit)
                                                  << bit);
        entry.u8(states);
      }
    }
    entry.queue(commid, kit::kPoll, kPause);
  }
}
