// Reads the list of boards, and lays them out over the port's points one behind the other.
#include <optional>

#include "driverkit/setup/devicecount.h"
#include "drivers/site/varnel/port.h"
#include "drivers/site/varnel/varnel.h"
#include "point/pointimage.h"

const char* const gpStrVarnelConfigInfo[12] =
    SITE_DEVICE_HELP("*******Varnel规约开始*******", "*******Varnel规约结束*******");

namespace varnel {
namespace {

// Units at consecutive addresses.
struct Run {
  WORD first = 0;
  // The default of 0 lets a kind without such units pass through Add without a special case.
  int count = 0;
};

// kMaps is indexed by Kind, so its rows must stand in the order of the enum. The two counts are
// also the step to the next board's first point: an AI-AO board takes 8 analogs, 4 for its outputs
// and 4 for its inputs.
struct Map {
  int analogs, digitals;
  const char* name;  // in the complaint about a missing point table
  bool needsInitialising;
  Run coils, outputs, calibration;
};

// clang-format off
constexpr Map kMaps[] = {
    /* kNoBoard    */ {},
    /* kAi         */ {8, 0, "遥测板", true, {}, {}, {0x4B, 2}},
    /* kDi         */ {0, 8, "遥信板", true},
    /* kRelay      */ {0, 8, "遥信板", true, {1, 8}},
    /* kAiAo       */ {8, 0, "AI-AO板", true, {}, {0x7D, 4}, {0x7B, 2}},
    /* kAo         */ {8, 0, "AO板", false, {}, {0x7D, 8}},
    /* kModuleDiDo */ {0, 6, "遥测板", false, {0x0A00, 2}},
    /* kModuleAi   */ {6, 0, "遥测板", false},
    /* kMixed      */ {0, 8, "遥信板", false},
};
// clang-format on

int Add(kit::UnitTable<Unit>& units, int board, Run run, bool calibrates = false) {
  // Returns how many the table took, which may be fewer than the run holds. A unit's place in the
  // table becomes its number, so the order of the calls to Add fixes the numbering.
  int added = 0;
  for (int i = 0; i < run.count; ++i) {
    const Unit unit{board, static_cast<WORD>(run.first + i), calibrates};
    added += units.add(board, {&unit, 1});
  }
  return added;
}

// An empty result means that the port has no such point. Most callers then go on with a default,
// but a mixed board can't.
std::optional<DI_DEF> Digital(int commid, int point) {
  DI_DEF di{};
  if (GetPntMsg(commid, point, &di, PNT_DI, PNT_ALL) != 0) return di;
  ConsolePrint("commid %d 遥信数量配置不够，每个遥信板8个通道,遥信板工作可能异常\n", commid + 1);
  return std::nullopt;
}

// An analog's sign says that its channel measures a current.
void ReadInputModes(int commid, Board& board) {
  for (int j = 0; j < 8; ++j) {
    AI_DEF ai{};
    if (GetPntMsg(commid, board.aiStart + j, &ai, PNT_AI, PNT_POLAR) == 0) {
      ConsolePrint("commid %d 遥测数量配置不够，每个遥测板8个遥测通道,遥测板工作可能异常\n",
                   commid + 1);
      // A channel without a point is told to measure a current, and StoreInputs scales a 1 to
      // match.
      board.mode[j] = 1;
      continue;
    }
    board.mode[j] = ai.Polar;
    ConsolePrint("%s遥测通道 %d set to %d(:%s)\n", board.m_iVersion == kAiAo ? "AIAO板" : "", j + 1,
                 ai.Polar, ai.Polar != 0 ? "4-20ma" : "0-5v");
  }
}

void LayOutInputs(int commid, Port& port, int index) {
  Board& board = port.boards[index];
  for (int j = 0; j < 8; ++j) {
    const int point = board.diStart + j;
    const auto di = Digital(commid, point);
    // This is the polarity bit that Initialise sends: 1 for a plain or missing point, 0 for one
    // that the image inverts. The reply is turned back by the same value, so both places must read
    // it alike.
    board.mode[j] = !di || di->bInvertFlag == 0;
    if (!di) continue;
    ConsolePrint("遥xin通道 %d set to %d\n", j + 1, board.mode[j]);
    if (di->CtrlEnable == 0) continue;
    ConsolePrint("遥信板 DI点%d (%dd%d)设置遥控标志\n", j, commid + 1, point + 1);
    // The register field holds the point here, not a coil. UnitOf never sends it but looks for the
    // relay with the control's number. A channel drives a relay only if the table has taken its
    // control.
    board.drives[j] = Add(port.controls, index, {static_cast<WORD>(point), 1}) > 0;
  }
}

// A relay whose point is a double one releases by itself.
void ReadRelayModes(int commid, Board& board) {
  for (int j = 0; j < 8; ++j) {
    const auto di = Digital(commid, board.diStart + j);
    // 1 makes the relay hold, which is also what a missing point gets.
    board.mode[j] = !di || di->IsDpiDi == 0;
    if (di) ConsolePrint("do继电器 %d set to %s\n", j + 1, board.mode[j] != 0 ? "保持" : "断开");
  }
}

bool LayOutMixed(int commid, Port& port, int index) {
  Board& board = port.boards[index];
  for (int j = 0; j < 8; ++j) {
    const auto di = Digital(commid, board.diStart + j);
    if (!di) return false;
    // A channel that can't be controlled counts as an input, wherever it stands. The count is then
    // used as if the inputs came first, so the points should be configured in that order.
    if (di->CtrlEnable == 0) ++board.iDevMixedDiNum;
  }
  // With 3 inputs the coils start at 4 and there are 5 of them. With 8 inputs the run is empty.
  const Run coils{static_cast<WORD>(board.iDevMixedDiNum + 1), 8 - board.iDevMixedDiNum};
  const int added = Add(port.controls, index, coils);
  for (int j = 0; j < added; ++j) ConsolePrint("dido_mixed do%d addr=%d\n", j, coils.first + j);
  ConsolePrint("dido_mixed_board %dDO %dDI\n", coils.count, board.iDevMixedDiNum);
  return true;
}

// A board without its points is left out. False when nobody knows how many controls it would have,
// and so the numbers of those behind it.
bool LayOut(int commid, Port& port, int index) {
  // The kind's own pass comes first, for it fills the modes and may add controls. Then the fixed
  // runs are added, and last come the counts that move the boards behind.
  Board& board = port.boards[index];
  const Kind kind = board.m_iVersion;
  const Map& map = kMaps[kind];
  // One module switches the whole port to the header, even if its own points turn out to be
  // missing below.
  if (kind == kModuleDiDo || kind == kModuleAi) port.bTcpHead = true;
  const SIO_PARAM_VELOX_DEF& tables = site::TablesOf(commid);
  if ((map.analogs > 0 ? tables.AiPtr : tables.DiPtr) == nullptr) {
    ConsolePrint("commid %d %sptr is Null.%s工作可能异常\n", commid + 1,
                 map.analogs > 0 ? "ai" : "di", map.name);
    // The board's counts are still 0, so the next one starts at the same points, and no control or
    // set point number is used up.
    return true;
  }
  if (kind == kAi || kind == kAiAo) ReadInputModes(commid, board);
  if (kind == kDi) LayOutInputs(commid, port, index);
  if (kind == kRelay) ReadRelayModes(commid, board);
  if (kind == kMixed && !LayOutMixed(commid, port, index)) return false;
  // Empty for DI and mixed boards, which have added their controls above.
  Add(port.controls, index, map.coils);
  Add(port.setPoints, index, map.outputs);
  // Calibration comes behind the outputs: on an AI-AO board that stands first, set points 1 to 4
  // are outputs, 5 the low end and 6 the high end.
  Add(port.setPoints, index, map.calibration, true);
  board.iDevAiNum = map.analogs;
  board.iDevDiNum = map.digitals;
  board.needsInitialising = map.needsInitialising;
  // Every board would obey the broadcast address. It keeps its numbers, so that no others move.
  board.laidOut = board.m_u8DevAddr != 0 || kind == kModuleDiDo || kind == kModuleAi;
  if (!board.laidOut)
    VLOG("port %d: board %d has no address and is left out\n", commid + 1, index + 1);
  return true;
}

}  // namespace
}  // namespace varnel

using namespace varnel;

void VarnelReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  ConsolePrint("pPortParam->m_psVelox->AoCtrlNum=%d\n", SioParam[commid].m_psVelox->AoCtrlNum);
  // The items are taken strictly in turn: the status points, the number of boards, then an address
  // and a kind for each board. A read left out or added would shift all that follow.
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->roll.status = kit::StatusPoints::Read(items);
  port->roll.offline = 60;
  port->roll.rest = 0;  // the dead ones are tried in turn
  port->boards.resize(kit::DeviceCount(commid, items.next()));
  for (int i = 0; i < port->count(); ++i) {
    Board& board = port->boards[i];
    board.m_u8DevAddr = static_cast<BYTE>(items.next().number());
    const kit::Item item = items.next();
    // A missing item becomes -1 and falls under the unknown kinds.
    const int kind = item ? item.number() : -1;
    if (kind < 0 || kind >= kMixed) {
      VLOG("port %d: board %d is of no known kind and is left out\n", commid + 1, i + 1);
      // The board keeps its place with kNoBoard, so the indexes of the others, by which their
      // status is shown, don't move.
      continue;
    }
    // 0 in the configuration is an AI board, 3 an AI-AO board and 7, the last one accepted, a
    // mixed board. The shift leaves 0 free for kNoBoard.
    board.m_iVersion = static_cast<Kind>(kind + 1);
    constexpr const char* kNames[] = {"遥测板", "遥信板", "遥控板", "AI-AO板"};
    ConsolePrint("装置%d %s 地址:%d\n", i + 1, kNames[std::min(kind, 3)], board.m_u8DevAddr);
  }
}

// Needs the block and the list of boards from VarnelReadProtocolConfig. On a port that forwards,
// no board is laid out.
void VarnelReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr || kit::Forwards(commid)) return;
  port->controls.reserve(site::TablesOf(commid).YkYtNum);
  port->setPoints.reserve(site::TablesOf(commid).AoCtrlNum + 1);
  // The two totals run separately: behind an AI board and a relay board the next one starts at
  // analog 8 and digital 8.
  int analogs = 0, digitals = 0;
  for (int i = 0; i < port->count(); ++i) {
    Board& board = port->boards[i];
    if (board.m_iVersion == kNoBoard) continue;
    board.aiStart = analogs;
    board.diStart = digitals;
    // The boards from here on stay without laidOut, so they are neither asked nor commanded.
    if (!LayOut(commid, *port, i)) return;
    analogs += board.iDevAiNum;
    digitals += board.iDevDiNum;
  }
}

void VarnelExit(int commid) { kit::DeleteBlock<Port>(commid); }
