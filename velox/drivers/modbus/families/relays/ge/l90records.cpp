// The L90's oscillography, read when a host asks. The first request of WAVECMD is the status, the
// second names a file, the third reads its next block, which goes to the hosts as it is.
#include <charconv>

#include "base/time/xtime.h"
#include "driverkit/setup/pairmemory.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "records/state.h"

namespace {

constexpr BYTE kName = 1, kBlock = 2;  // requests of WAVECMD
constexpr std::string_view kMark = "#OSC";

// The relay tells no record's time, so all are named after its last clearing.
std::string NameOfRecord(int commid, int device, const GEWAVECFG& record, int number) {
  return RecordName(commid, device, RECORDTIME::Of(record.m_LastClsTime), 4) + std::string(kMark) +
         std::to_string(number);
}

bool NameFile(int commid, MODBUSPORTPARAM& port, int device, int number, const char* type,
              int buffer) {
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<GEWAVECFG>();
  auto& files = relay.own<DEVL90CFG>();
  record.m_iReadingRecNo = number;
  record.m_szFileType = type;
  record.m_uReadStepFlag = GEWAVECFG::kNaming;
  files.m_iL90FileTransferFlag = DEVL90CFG::kRecord;
  files.position = 0;
  files.moved = TimeEx2();
  const bool asked = AskModbus(commid, port, device, GROUP_WAVE, buffer, kName);
  if (!asked) EndL90Transfer(relay);
  return asked;
}

void SendList(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr int kMostNames = 255;
  const auto& record = port.devices[device].own<GEWAVECFG>();
  std::vector<std::string> names;
  for (int older = std::min(record.m_iOsciAvailableNum, kMostNames) - 1; older >= 0; --older)
    names.push_back(NameOfRecord(commid, device, record, record.m_iOsciNum - older));
  RecordMessage message(commid, port.devices[device]);
  message.recordNames(names);
  message.send();
  RecordOrderMet(commid, port, device);
}

void TakeBlock(int commid, MODBUSPORTPARAM& port, int device) {
  using enum kit::ProtectMessage::Place;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<GEWAVECFG>();
  if (!IsNextL90Block(relay, reply)) return EndL90Transfer(relay);
  const kit::Bytes block = reply.bytes(9, reply.word(7));
  const auto place = reply.dword(3) == 0 ? kFirst : block.empty() ? kLast : kMiddle;
  const int number = record.m_iReadingRecNo;
  RecordMessage(commid, relay)
      .recordFrame(place, ++record.m_iExchangeTimes,
                   NameOfRecord(commid, device, record, number) + "." + record.m_szFileType, block);
  if (place != kLast) return;
  if (record.m_szFileType != "DAT") {
    NameFile(commid, port, device, number, "DAT", kit::kCommand);
    return;
  }
  EndL90Transfer(relay);
  record.m_uReadStepFlag = GEWAVECFG::kIdle;
  if (record.m_iAlreadyRecNo == number - 1) record.m_iAlreadyRecNo = number;
}

}  // namespace

bool ModbusL90ReadPWaveValue(int commid, MODBUSPORTPARAM& port, int device,
                             const kit::ProtectCommand& command) {
  const RECORDORDER order(command);
  if (order.wants == RECORDORDER::kList) return AskRecordList(commid, port, device);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<GEWAVECFG>();
  const std::size_t mark = order.name.find(kMark);
  if (mark == std::string::npos) return false;
  int number = 0;
  const char* const text = order.name.data();
  const auto parsed = std::from_chars(text + mark + kMark.size(), text + order.name.size(), number);
  if (parsed.ec != std::errc() || !record.holds(number)) return false;
  port.protect.group = GROUP_WAVE;
  port.protect.index = kName;
  if (relay.own<DEVL90CFG>().m_iL90FileTransferFlag != DEVL90CFG::kEvents)
    return NameFile(commid, port, device, number, "CFG", kit::kPoll);
  record.m_iWaittingRecNo = number;
  SettleProtectOrder(commid, port);  // it may wait for longer than a command does
  return true;
}

void ModbusL90PWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  const int step = port.devices[device].own<GEWAVECFG>().m_uReadStepFlag;
  const bool reading = step == GEWAVECFG::kNaming || step == GEWAVECFG::kBlocks;
  const kit::Request* status = port.devices[device].map->groups[GROUP_WAVE].at(0);
  if (reading && port.pending.group == GROUP_WAVE)
    ModbusL90PWaveProcessStep2(commid, port, device);
  else if (status != nullptr && port.pending.address == status->address)
    ModbusL90PWaveProcessStep1(commid, port, device);
}

void ModbusL90PWaveProcessStep1(int commid, MODBUSPORTPARAM& port, int device) {
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<GEWAVECFG>();
  if (!reply.holds(3, 8)) return;
  record.m_iOsciNum = reply.word(3);
  record.m_iOsciAvailableNum = reply.word(5);
  if (!L90Moment(reply.dword(7), record.m_LastClsTime)) return;
  if (port.pending.group == GROUP_RECORD) return SendList(commid, port, device);
  if (relay.own<DEVL90CFG>().m_iL90FileTransferFlag != DEVL90CFG::kNone) return;
  if (!record.holds(record.m_iAlreadyRecNo))
    record.m_iAlreadyRecNo = record.m_iOsciNum - record.m_iOsciAvailableNum;
  const int waiting = std::exchange(record.m_iWaittingRecNo, 0);
  if (waiting != 0 && record.holds(waiting))
    NameFile(commid, port, device, waiting, "CFG", kit::kCommand);
}

void ModbusL90PWaveProcessStep2(int commid, MODBUSPORTPARAM& port, int device) {
  auto& record = port.devices[device].own<GEWAVECFG>();
  if (RelayReply(port).function() == 16) {  // the name is taken
    RecordOrderMet(commid, port, device);
    record.m_iExchangeTimes = 0;
    record.m_uReadStepFlag = GEWAVECFG::kBlocks;
    AskModbus(commid, port, device, GROUP_WAVE, kit::kCommand, kBlock);
  } else if (record.m_uReadStepFlag == GEWAVECFG::kBlocks) {
    TakeBlock(commid, port, device);
  }
}

bool IsNextL90Block(MODBUSDEVDEF& relay, const RelayReply& reply) {
  auto& files = relay.own<DEVL90CFG>();
  const WORD length = reply.word(7);
  if (!reply.holds(9, length) || reply.dword(3) != files.position) return false;
  files.position += length;
  if (length != 0) files.moved = TimeEx2();
  return true;
}

void EndL90Transfer(MODBUSDEVDEF& relay) {
  auto& files = relay.own<DEVL90CFG>();
  if (files.m_iL90FileTransferFlag == DEVL90CFG::kRecord)
    relay.own<GEWAVECFG>().m_uReadStepFlag = GEWAVECFG::kBrokenOff;
  files.m_iL90FileTransferFlag = DEVL90CFG::kNone;
  files.m_szRemain.clear();
  relay.followUps.m_iReadL90EventFlag = relay.followUps.m_iReadL90EventRangeFlag = 0;
}

// While it is busy in the middle of a record, the next poll asks for the same again.
void L90Refused(int commid, MODBUSPORTPARAM& port, int device) {
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  const bool record = port.pending.group == GROUP_WAVE && !IsExpected(port, device);
  auto& files = port.devices[device].own<DEVL90CFG>();
  if (!record || !kit::IsBusy(port.reply) || IsBusyForLong(files.moved, files.busy))
    L90Unanswered(commid, port, device);
}

void L90Unanswered(int, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  const BYTE group = port.pending.group;
  const bool record = relay.own<DEVL90CFG>().m_iL90FileTransferFlag == DEVL90CFG::kRecord;
  if (record ? group == GROUP_WAVE : group == GROUP_GEEVENT || group == GROUP_PE)
    EndL90Transfer(relay);
}

void TendL90Transfer(int commid, MODBUSPORTPARAM& port, int device) {
  kit::OfPair<L90COUNTS>(commid, device).first.lookForTwin();
  MODBUSDEVDEF& relay = port.devices[device];
  const auto& files = relay.own<DEVL90CFG>();
  if (files.m_iL90FileTransferFlag == DEVL90CFG::kNone) return;
  if (!relay.watch.online() || kit::Passed(TimeEx2(), files.moved, kRecordPatience))
    EndL90Transfer(relay);
}
