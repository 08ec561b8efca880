// Reading and writing settings. Both begin with a switch of the relay's setting group:
//
//   read    switch → done → read names → … → read values → …   each answer goes to the host
//   write   switch → done → prepare → confirmed → execute → done
//
// The host hears of what has failed on the way, and what the relay has kept of a write is read
// again. The values that are read tell each setting's entry and type, which a write needs.
#include <algorithm>
#include <utility>

#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/protection/tn103/tn103port.h"
#include "port/portqueue.h"

namespace tn103 {
namespace {

constexpr DWORD kSettingGroupIs = 8;  // function code for the host
constexpr BYTE kNoSettingGroup = 0xFF;
constexpr BYTE kWriteRii = 0x81;
constexpr BYTE kTextValue = 3;
constexpr std::size_t kFullFrame = 2000;
constexpr std::size_t kMostWriteBytes = kRingBytes / 3;  // the executions need as much again

BYTE SettingGroupOf(const Value& value) {
  if (value.iDataType == Value::kSigned) return static_cast<BYTE>(value.iValue);
  if (value.iDataType == Value::kFloat) return static_cast<BYTE>(SaturatedTo<int>(value.fValue));
  return value.iDataType == Value::kUnsigned ? static_cast<BYTE>(value.uValue) : kNoSettingGroup;
}

// What has waited for this switch goes on, once. The answer to another switch isn't its cue: the
// settings would land in the wrong group.
void Continue(Port& port, Device& device, BYTE settingGroup) {
  if (!device.order) return;
  const BYTE wanted = device.order->settingGroup;
  if (wanted != settingGroup) return;
  const SettingOrder order = *std::exchange(device.order, std::nullopt);
  if (!kit::Passed(TimeEx2(), order.since, kit::kLongestWait)) CarryOut(port, device, order);
}

}  // namespace

namespace {

void Read(Port& port, Device& device, BYTE kod) {
  BoardState& board = device.boards[device.iCurFixCpuNo];
  BeginReading(board);
  board.kod = kod;
  Queue(port, kit::kPoll,
        iec103::GenericRead(device.address, iec103::kReadGroup, 1,
                            device.model->boards[device.iCurFixCpuNo].iGroupNo, 0, kod),
        {Tag::kSettings});
}

// The host hears the end of its command, and no settings.
void FailCommand(Port& port, Device& device) {
  HostCommand& asker = device.asker;
  if (asker.link >= 0 && std::exchange(asker.waits, false))
    MakeInteractionCmd(asker.link, port.commid, PROTECT_DONE, &asker.head, FALSE);
}

void EndInVain(Port& port, Device& device) {
  FailCommand(port, device);
  EndExchange(port, device);
}

}  // namespace

bool ForgetWrite(Port& port, const Device& device, kit::Buffer buffer) {
  return QueueOrder(port, buffer,
                    iec103::GenericWrite(device.address, iec103::kWriteAbort, kWriteRii));
}

void CarryOut(Port& port, Device& device, const SettingOrder& order) {
  if (order.writes.empty()) return Read(port, device, iec103::kName);
  const bool held = device.write.isHeld();
  const Tag tag{Tag::kOrder, port.underWay.take(port.commid, {}, TimeEx2())};
  const bool queued = PutTogether(port.commid, kit::kPoll, [&] {
    if (held && !ForgetWrite(port, device)) return false;
    return std::ranges::all_of(
        order.writes, [&](const Octets& write) { return Queue(port, kit::kPoll, write, tag); });
  });
  if (!queued) return EndInVain(port, device);
  device.write.prepare(order.writes);
}

namespace {

std::optional<Octets> Element(const TN103FIXCONFIG& setting, const kit::ProtectValue& value) {
  if (value.type != kTextValue)
    return iec103::Encode(setting.bDataType, setting.bDataLen,
                          protection::SettingFor(setting.bDataType, value.value),
                          kDialect.measurand);
  if (setting.bDataType != iec103::kAscii && setting.bDataType != iec103::kBitString)
    return std::nullopt;
  return Octets(value.text.begin(), value.text.end());
}

void Execute(Port& port, Device& device) {
  std::vector<Octets> executions;
  for (const Octets& confirmation : device.write.confirmations()) {
    const Asdu asdu{confirmation};
    const bool confirmed = asdu.cot() == iec103::kWrite || asdu.cot() == iec103::kWriteConfirmed;
    executions.push_back(iec103::Execution(asdu, confirmed ? kWriteRii : BYTE{0}));
  }
  device.write.execute(executions);
  const bool queued = PutTogether(port.commid, kit::kPoll, [&] {
    return std::ranges::all_of(executions, [&](const Octets& execution) {
      return QueueOrder(port, kit::kPoll, execution);
    });
  });
  if (queued) return;
  device.write.breakOff();
  EndInVain(port, device);
}

void ConcludeWrite(Port& port, Device& device, protection::SettingsWrite::Next next) {
  using protection::SettingsWrite;
  switch (next) {
    case SettingsWrite::kExecute:
      return Execute(port, device);
    case SettingsWrite::kAbort:
      ForgetWrite(port, device);
      return EndInVain(port, device);
    case SettingsWrite::kDone:
      ConsolePrint("FixResponse Completed, iFixBoardNum = %zu\n", device.boards.size());
      device.boards[device.iCurFixCpuNo].bFixInit = true;
      return EndExchange(port, device);
    case SettingsWrite::kFailed:
      ForgetWrite(port, device);
      FailCommand(port, device);
      return Read(port, device, iec103::kActualValue);
    default:
      return;
  }
}

bool IsSettingsGroup(BYTE group) { return group == kSettings || group == kSettings2; }

// A relay with fewer settings than its template says repeats them: they keep their first numbers.
void Learn(BoardState& board, const DataSet& set, const Value& value) {
  const int entry = set.entry + value.index;
  if (board.iCurFixPntNo > std::ssize(board.pFixConfig) || entry > 255) return;
  TN103FIXCONFIG& setting = board.pFixConfig[board.iCurFixPntNo - 1];
  const auto same = [&](const TN103FIXCONFIG& known) {
    return known.bGroup == set.group && known.bItem == entry;
  };
  if (setting.bItem == 0 && std::ranges::none_of(board.pFixConfig, same))
    setting = {set.group, static_cast<BYTE>(entry), set.type, set.size};
}

void Forward(const Item& item, int board) {
  protection::QueuedMessage list(item.port.toHost, item.port.commid,
                                 HeadFor(item, PROTECT_SETTINGS, board + 1));
  list.values(item.asdu.firstKod(), item.set.entry);
  for (const Value& value : item.values) {
    const DWORD setting = item.set.entry;
    if (const auto number = value.number()) list.number(setting, *number);
    if (value.iDataType == Value::kText) list.text(setting, value.szValue);
    if (value.iDataType == Value::kState) list.state(setting, value.on());
  }
  list.send();
  list.done();
}

// After an answer's last set: the reading is complete, or its next part is asked for.
void ReadOn(const Item& item, int index) {
  BoardState& board = item.device.boards[index];
  const Asdu& asdu = item.asdu;
  const int settings = static_cast<int>(board.pFixConfig.size());
  const bool values = asdu.firstKod() == iec103::kActualValue;
  const bool single = asdu.inf() == iec103::kReadEntry;
  const bool through = board.iCurFixPntNo > settings;
  if (values && (single || through)) {
    ConsolePrint("FixResponse Completed, iFixBoardNum = %zu, iFixPointNo = %d\n",
                 item.device.boards.size(), asdu.firstEntry());
    board.bFixInit = true;
    board.reading = false;
    return EndExchange(item.port, item.device);
  }
  // Every read brings a name or a value, or the relay would be asked for ever.
  if (++board.reads > 2 * settings) board.reading = false;
  if (!board.reading) return EndExchange(item.port, item.device);
  board.kod = values || single || through ? iec103::kActualValue : iec103::kName;
  Queue(
      item.port, kit::kPoll,
      iec103::GenericRead(asdu.address(), asdu.inf(), 1, item.device.model->boards[index].iGroupNo,
                          single ? asdu.firstEntry() : 0, board.kod),
      {Tag::kSettings});
  if (through) board.iCurFixPntNo = 1;
}

}  // namespace

void Tn103SystemDataProcess(const Item& item) {
  const Asdu& asdu = item.asdu;
  if (item.set.entry != kSettingGroupEntry || asdu.cot() == iec103::kSpontaneous) return;
  if (asdu.cot() == iec103::kWriteRefused) {
    if (std::exchange(item.device.order, std::nullopt)) EndInVain(item.port, item.device);
    return;
  }
  for (const Value& value : item.values) {
    const BYTE settingGroup = SettingGroupOf(value);
    protection::QueuedMessage report(item.port.toHost, item.port.commid,
                                     HeadFor(item, kSettingGroupIs, item.device.iCurFixCpuNo + 1));
    report.head.cFixNo = settingGroup;
    report.send();
    report.done();
    if (settingGroup == kNoSettingGroup) continue;
    if (asdu.inf() == iec103::kWritePrepare)
      QueueOrder(item.port, kit::kPoll,
                 iec103::WriteByte(asdu.address(), iec103::kWriteExecute, 0, kSystem,
                                   kSettingGroupEntry, iec103::kUnsignedInteger, settingGroup));
    if (asdu.inf() == iec103::kWriteExecute) Continue(item.port, item.device, settingGroup);
  }
}

void Tn103FixDataProcess(const Item& item) {
  const Asdu& asdu = item.asdu;
  const auto& boards = item.device.model->boards;
  int index = 0;
  if (item.port.CpuSingleDisp) {
    const auto found = std::ranges::find(boards, item.set.group, &Model::Board::iGroupNo);
    if (found == boards.end()) return;
    index = static_cast<int>(found - boards.begin());
  }
  BoardState none;
  BoardState& board = boards.empty() ? none : item.device.boards[index];
  const bool written = asdu.cot() == iec103::kWrite || asdu.cot() == iec103::kWriteRefused ||
                       asdu.cot() == iec103::kWriteConfirmed || asdu.inf() == iec103::kWritePrepare;
  if (written || (!item.read() && asdu.inf() != iec103::kWriteExecute)) return;

  Forward(item, index);
  // What the relay tells by itself, or once more, has no place in a reading's count.
  if (!board.reading || !item.read() || asdu.cot() == iec103::kSpontaneous ||
      asdu.firstKod() != board.kod)
    return;
  for (const Value& value : item.values) {
    if (asdu.firstKod() == iec103::kActualValue) Learn(board, item.set, value);
    ++board.iCurFixPntNo;
  }
  if (item.last()) ReadOn(item, index);
}

bool SettingsAnswered(Port& port, Device& device, const Asdu& asdu) {
  const bool bare = asdu.size() <= iec103::SetWalk::kFirstSet;
  const Asdu asked{port.askedAsdu};
  const bool own = asdu.address() == asked.address();
  if (own && port.asked.kind == Tag::kSettings) {
    const bool refused = asdu.cot() == iec103::kReadRefused;
    const bool answers = asdu.type() == iec103::kGenericData && asdu.inf() == asked.inf() &&
                         asdu.cot() != iec103::kSpontaneous && asdu.cot() != iec103::kCyclic &&
                         (bare || asdu.firstGroup() == asked.firstGroup()) &&
                         (refused || asdu.firstKod() == asked.firstKod());
    if (answers && refused) SettingsLost(port, device, port.asked, asked);
    return answers;
  }
  const bool ordered = own && port.asked.kind == Tag::kOrder;
  if (protection::AnswersWrite(asdu, asdu.inf()) &&
      (bare ? ordered : IsSettingsGroup(asdu.firstGroup())))
    ConcludeWrite(port, device, device.write.answered(asdu));
  if (!ordered) return true;
  if (!device.order || device.order->mark != port.asked.mark) return !device.write.awaits(asked);
  // The switch that a command waits for: its answer names the setting group.
  const bool refused = bare && asdu.inf() == asked.inf() && asdu.cot() == iec103::kWriteRefused;
  if (refused) SettingsLost(port, device, port.asked, asked);
  return refused;
}

void SettingsLost(Port& port, Device& device, const Tag& tag, const Asdu& asdu) {
  if (tag.kind == Tag::kSettings) {
    bool reading = false;
    for (BoardState& board : device.boards) reading |= std::exchange(board.reading, false);
    // It may have been the gateway's own, at the start.
    if (reading && !device.order && !device.write.underWay()) EndInVain(port, device);
  } else if (device.order && device.order->mark == tag.mark) {
    device.order.reset();
    EndInVain(port, device);
  } else {
    ConcludeWrite(port, device, device.write.lost(asdu));
  }
}

void CutSettings(Port& port, Device& device) {
  device.order.reset();
  device.write.breakOff();
  for (BoardState& board : device.boards) board.reading = false;
  EndInVain(port, device);
}

void GiveUpCommand(Port& port, Device& device) {
  device.order.reset();
  for (BoardState& board : device.boards) board.reading = false;
  device.asker.waits = false;
  if (!device.write.underWay()) return EndExchange(port, device);
  device.write.giveUp();
  HoldProtectPort(port.commid, device.asker.link);  // until the relay has answered all of it
}

void EndExchange(Port& port, Device& device) {
  if (device.asker.link >= 0) ReleaseProtectPort(port.commid, device.asker.link);
  device.asker.link = -1;
}

void BeginReading(BoardState& board) {
  board.reading = true;
  board.iCurFixPntNo = 1;
  board.reads = 0;
  board.kod = iec103::kName;
}

std::vector<Octets> SettingWrites(const Device& device, int board, DWORD first,
                                  std::span<const kit::ProtectValue> values, std::size_t head) {
  const std::vector<TN103FIXCONFIG>& settings = device.boards[board].pFixConfig;
  std::vector<Octets> writes;
  std::size_t bytes = 0;
  for (DWORD entry = first; const kit::ProtectValue& value : values) {
    const auto found = std::ranges::find(settings, entry++, &TN103FIXCONFIG::bItem);
    if (found == settings.end() || found->bItem == 0) return {};
    const TN103FIXCONFIG& setting = *found;
    const std::optional<Octets> element = Element(setting, value);
    if (!element) return {};
    bytes += iec103::SetWalk::kSetHead + element->size();
    if (writes.empty() || head + writes.back().size() >= kFullFrame ||
        Asdu{writes.back()}.ngd() == iec103::kMostSets) {
      if (!writes.empty()) writes.back()[7] |= 0x80;  // more follow
      writes.push_back(iec103::GenericWrite(device.address, iec103::kWritePrepare, kWriteRii));
    }
    iec103::AddSet(writes.back(), setting.bGroup, setting.bItem, setting.bDataType, *element);
  }
  return bytes <= kMostWriteBytes ? writes : std::vector<Octets>{};
}

}  // namespace tn103
