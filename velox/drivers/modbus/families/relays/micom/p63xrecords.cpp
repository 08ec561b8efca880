// The last disturbance record of a P63x: a list header, for each channel a header and pages of
// samples, an index with the record's time, and a confirmation that the relay may forget it.
#include "base/log.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/micom/rebuilt.h"
#include "drivers/modbus/families/relays/recordrequests.h"

namespace {

using Steps = ALSTOMpx3xWAVECFG;

// Rows open with a line feed and analog values are parted by a bare comma; all else keeps the
// defaults, among them 16 states and 1250 microseconds from row to row.
constexpr RECORDLAYOUT kLayout{.analogs = kVoltageChannels, .rowStart = "\n", .separator = ","};

// Sets the reading back to kStatus. A finished record outlives this, because its own abandon()
// leaves it alone, so it can still be sent while the relay is polled again.
void Abandon(MODBUSDEVDEF& relay) {
  relay.own<Steps>() = {};
  relay.own<RebuiltRecord>().abandon();
}

void ModbusALSTOMWaveFilelist(const RelayReply& reply, MODBUSDEVDEF& relay) {
  auto& steps = relay.own<Steps>();
  steps = {.m_uChannel1RegAddr = reply.word(3),
           .m_uReadStepFlag = Steps::kHeader,
           .m_uChannelNum = std::min<WORD>(reply.word(7), RebuiltRecord::kMostChannels),
           .m_uDataNumOfBlock = reply.word(9)};
  // The index step passes the channel count less one, unsigned, so a count of 0 would wrap there;
  // it ends the reading here.
  if (steps.m_uChannelNum == 0) Abandon(relay);
}

void ModbusALSTOMWaveCfgDataFile(const RelayReply& reply, MODBUSDEVDEF& relay) {
  auto& steps = relay.own<Steps>();
  steps.m_uReadStepFlag = Steps::kPages;
  steps.m_uCurPageDataNum = std::min(reply.word(3), steps.m_uDataNumOfBlock);
  steps.m_uCurPageRegAddr = reply.word(21);
  steps.m_uLastSampleDataRegAddr = reply.word(23);
  steps.m_uLastSampleDataNum = reply.word(25);
  relay.own<RebuiltRecord>().beginChannel(steps.m_uChannelNo);
  // A page without samples or without a register cannot be asked for, so the reading ends instead
  // of waiting at kPages.
  if (steps.m_uCurPageDataNum == 0 || steps.m_uCurPageRegAddr == 0) Abandon(relay);
}

void ModbusALSTOMWaveDataFile(kit::Bytes page, MODBUSDEVDEF& relay) {
  constexpr int kPageRegisters = 256;
  auto& steps = relay.own<Steps>();
  relay.own<RebuiltRecord>().addSamples(kLayout, page, steps.m_uCurPageDataNum);
  // With 9 channels, the last page of channel 8 raises the number to 9, which is no longer below
  // the count, and the index follows instead of another header.
  if (steps.m_uCurPageRegAddr >= steps.m_uLastSampleDataRegAddr) {
    steps.m_uReadStepFlag =
        ++steps.m_uChannelNo < steps.m_uChannelNum ? Steps::kHeader : Steps::kIndex;
    return;
  }
  // Kept as an int so that a step past the register range shows: 0xFF00 + 256 is 0x10000, which
  // the cast turns into 0 and the check below catches.
  const int next = steps.m_uCurPageRegAddr + kPageRegisters;
  steps.m_uCurPageRegAddr = static_cast<WORD>(next);
  // Only the page that starts exactly at the last address takes the shorter count from the channel
  // header; those before it are full blocks.
  steps.m_uCurPageDataNum =
      next == steps.m_uLastSampleDataRegAddr ? steps.m_uLastSampleDataNum : steps.m_uDataNumOfBlock;
  if (next > 0xFFFF || steps.m_uCurPageDataNum == 0) Abandon(relay);
}

void ModbusALSTOMWaveIndexDataFile(int commid, MODBUSPORTPARAM& port, int device) {
  auto& steps = port.devices[device].own<Steps>();
  auto& record = port.devices[device].own<RebuiltRecord>();
  // The last channel holds the states, hence one analog channel less than were read.
  record.describe(commid, port, device, kLayout, RECORDTIME::At(RelayReply(port), 5),
                  steps.m_uChannelNum - 1U);
  record.finish();
  // finish() drops a record without rows; then nothing is confirmed to the relay and it is polled
  // for its status again.
  steps.m_uReadStepFlag = record.finished() ? Steps::kConfirm : Steps::kStatus;
}

}  // namespace

void ModbusALSTOMWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr BYTE kRecordWaits = 0x10;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  if (IsCompressed(relay)) return;  // nobody knows how those are read
  auto& record = relay.own<RebuiltRecord>();
  int& step = relay.own<Steps>().m_uReadStepFlag;
  if (step == Steps::kStatus) {
    if (IsRecordStatus(port, device) && (reply.byte(2) & kRecordWaits) != 0 && record.start())
      step = Steps::kList;
    return;
  }
  // The reply to the confirmation ends the reading normally. At the steps before it, a lease that
  // cannot be taken ends it early, and the samples read so far are dropped.
  if (step == Steps::kConfirm || !record.lease.take()) return Abandon(relay);
  if (step == Steps::kList)
    ModbusALSTOMWaveFilelist(reply, relay);
  else if (step == Steps::kHeader)
    ModbusALSTOMWaveCfgDataFile(reply, relay);
  else if (step == Steps::kPages)
    ModbusALSTOMWaveDataFile(ReplyData(port), relay);
  else
    ModbusALSTOMWaveIndexDataFile(commid, port, device);
}

void ModbusALSTOMWaveDataSendToProtect(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  if (relay.own<RebuiltRecord>().sendOn(commid, relay, kLayout))
    ConsolePrint("最后一帧,清除标志\n");
}

void P63xRefused(int commid, MODBUSPORTPARAM& port, int device) {
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  if (IsRecordRefused(port)) Abandon(port.devices[device]);
}

void TendP63xRecord(int, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  auto& record = relay.own<RebuiltRecord>();
  // Abandon drops a half-read record and resets the steps; interrupt() then also rewinds a
  // finished one, which Abandon leaves as it is.
  if (!record.lease.broken(relay, relay.own<Steps>().m_uReadStepFlag != Steps::kStatus)) return;
  Abandon(relay);
  record.interrupt();
}
