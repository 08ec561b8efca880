// The protection host's commands. Each is checked whole, and answered at once: "taken" when
// something is on its way to the relay. One that is refused changes nothing.
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/protection/tn103/tn103.h"
#include "drivers/protection/tn103/tn103port.h"
#include "port/portqueue.h"

namespace tn103 {
namespace {

enum Function : DWORD {
  kReadSettings = 1,
  kReadAnalogs = 9,
  kReadBinaries = 11,
  kReadRecord = 13,
  kListRecords = 17,
  kWriteSettings = 21,
  kWriteSetting = 22,
  kConfirmWrite = 23,  // these two need nothing of a relay
  kCancelWrite = 24,
  kSwitchGroup = 25,
  kResetSignals = 28,
  kSetClock = 29,
  kSetAllClocks = 30,
};

constexpr BYTE kNoSettingGroup = 0xFF;  // without one nothing is switched
constexpr int kServedBoards = 2;        // their settings are groups 2 and 3

struct Request {
  Port& port;
  Device& device;
  PROTECTCONTENTHEAD head;
  ByteReader data;
  int link;
};

Octets SystemWrite(const Device& device, BYTE entry, BYTE value) {
  return iec103::WriteByte(device.address, iec103::kWriteExecute, 1, kSystem, entry,
                           iec103::kUnsignedInteger, value);
}

// Gives what may wait for the switch; whatever waited for an earlier one is over.
std::optional<SettingOrder> Switch(const Request& request) {
  const double now = TimeEx2();
  const SettingOrder order{.settingGroup = request.head.cFixNo,
                           .mark = request.port.underWay.take(request.port.commid, {}, now),
                           .since = now};
  // The relay would execute the last write with the switch, also one that its host doesn't await
  // any more.
  const bool forgets = request.device.write.isHeld();
  const kit::Buffer buffer = request.device.write.bufferOfSwitch(request.device.missed != 0);
  const auto put = [&] {
    return (!forgets || ForgetWrite(request.port, request.device, buffer)) &&
           Queue(request.port, buffer,
                 SystemWrite(request.device, kSettingGroupEntry, order.settingGroup),
                 {Tag::kOrder, order.mark});
  };
  if (!PutTogether(request.port.commid, buffer, put)) return std::nullopt;
  request.device.order.reset();
  if (forgets) request.device.write.forgets();
  request.device.write.breakOff();  // its execution would land in the new group
  return order;
}

// Where the relays are the host's CPUs, each has one board.
bool HasBoard(const Request& request, int board) {
  const auto& boards = request.device.boards;
  if (board >= 0 && board < std::ssize(boards) && !boards[board].pFixConfig.empty() &&
      (board == 0 || request.port.CpuSingleDisp))
    return true;
  ConsolePrint("端口%d 间隔装置%d--CPU%d不存在保护定值!!!\n", request.port.commid + 1,
               request.device.index, request.head.cCPUNo);
  return false;
}

std::vector<Octets> WritesOf(Request& request, int board) {
  const BoardState& state = request.device.boards[board];
  if (!state.bFixInit) {
    ConsolePrint("端口%d 装置%d，CPU%d 未先读取定值!!!\n", request.port.commid + 1,
                 request.device.index + 1, request.head.cCPUNo);
    return {};
  }
  const DWORD first = request.data.u32le();
  const std::size_t most = request.head.uFuncCode == kWriteSetting ? 1 : state.pFixConfig.size();
  std::vector<kit::ProtectValue> values;
  while (request.data.ok() && request.data.left() != 0 && values.size() < most)
    if (!kit::ReadValue(request.data, values.emplace_back())) return {};
  return SettingWrites(request.device, board, first, values,
                       request.port.framed() ? kFrameHead : 0);
}

bool Settings(Request& request) {
  const int board = request.head.cCPUNo - 1;
  if (!HasBoard(request, board) || board >= kServedBoards) return false;
  const bool switches = request.head.cFixNo != kNoSettingGroup;
  std::vector<Octets> writes;
  if (request.head.uFuncCode == kReadSettings) {
    // Ahead of the switch the relay would forget what somebody is about to execute.
    if (switches && request.device.write.isSelected()) return false;
  } else {
    // The relay would execute what it has taken of an earlier one, too.
    if (!request.device.write.mayBegin()) return false;
    writes = WritesOf(request, board);
    if (writes.empty()) return false;
  }
  std::optional<SettingOrder> order = switches ? Switch(request) : SettingOrder{};
  if (!order) return false;
  order->writes = std::move(writes);
  request.device.iCurFixCpuNo = board;
  request.device.boards[board].bFixInit = false;
  request.device.asker = {request.link, request.head};
  HoldProtectPort(request.port.commid, request.link);
  if (switches)
    request.device.order = std::move(order);
  else
    CarryOut(request.port, request.device, *order);
  return true;
}

bool ReadGroup(const Request& request, BYTE group) {
  Port& port = request.port;
  const auto read = [&](const Device& device) {
    return Queue(port, kit::kPoll,
                 iec103::GenericRead(device.address, iec103::kReadGroup, 1, group));
  };
  if (port.CpuSingleDisp) return read(request.device);
  return PutTogether(port.commid, kit::kPoll,
                     [&] { return std::ranges::all_of(port.sDeviceCfg, read); });
}

constexpr BYTE kOneRecord = 1;

bool Record(Request& request) {
  if (request.data.u8() != kOneRecord) return RequestRecordList(request.port, request.device);
  const kit::Bytes name = request.data.bytes(request.data.u8());
  return SelectRecord(request.port, request.device, std::string(name.begin(), name.end()));
}

bool Serve(Request& request) {
  Port& port = request.port;
  switch (request.head.uFuncCode) {
    case kReadSettings:
    case kWriteSettings:
    case kWriteSetting:
      return Settings(request);
    case kReadAnalogs:
      return ReadGroup(request, kProtectionAnalogs);
    case kReadBinaries:
      return ReadGroup(request, kStates);
    case kReadRecord:
    case kListRecords:
      return Record(request);
    case kConfirmWrite:
    case kCancelWrite:
      return true;
    case kSwitchGroup:
      return request.head.cFixNo != kNoSettingGroup && Switch(request).has_value();
    case kResetSignals:
      return QueueOrder(port, kit::kPoll, SystemWrite(request.device, kResetEntry, 1));
    case kSetClock:
      return QueueClock(port, request.device.address);
    case kSetAllClocks:
      return QueueClock(port, iec103::kEveryRelay);
    default:
      return false;
  }
}

// The data of these go to every host and tell the link nothing.
bool TakesLong(const kit::ProtectCommand& command) {
  constexpr DWORD kOfSettings[] = {kReadSettings, kWriteSettings, kWriteSetting};
  const DWORD function = command.head.uFuncCode;
  const bool record = function == kReadRecord || function == kListRecords;
  return std::ranges::count(kOfSettings, function) != 0 ||
         (record && Asdu{command.data}[0] == kOneRecord);
}

}  // namespace
}  // namespace tn103

void Tn103VeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  using namespace tn103;
  Port* port = PortOf(commid);
  if (port == nullptr || rtumsg == nullptr) return;
  const kit::ProtectCommand command(*rtumsg);
  Device* device = command ? port->device(command.head.uAddr) : nullptr;
  if (device == nullptr) return;

  if (command.head.uFuncCode == kGiveUpCommand) {
    if (device->asker.link == command.link) GiveUpCommand(*port, *device);
    return;
  }
  Request request{*port, *device, command.head, ByteReader{command.data}, command.link};
  const DWORD function = command.head.uFuncCode;
  const bool served = kit::IsInCharge(commid) && Serve(request);
  const bool over =
      function == kConfirmWrite || function == kCancelWrite || function == kSetAllClocks;
  MakeInteractionCmd(command.link, commid, served && !over ? PROTECT_TAKEN : PROTECT_DONE,
                     &command.head, FALSE);
  if (!served || !TakesLong(command)) ReleaseProtectPort(commid, command.link);
  if (served)
    ConsolePrint(
        "行至1318,commid=%d,rtumsg->PortIdx=%d,ptrProHead->ummid=%d, "
        "pPortParam->m_iVeloxCommid=%d\n",
        commid, command.link, static_cast<int>(command.head.ummid), command.link);
  else
    ConsolePrint("端口%d 保护地址%d的指令%d不可识别!!!\n", commid + 1, device->address,
                 static_cast<int>(function));
}
