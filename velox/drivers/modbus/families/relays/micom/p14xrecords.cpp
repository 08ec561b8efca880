// Disturbance records of the P14x line: a write selects the record, then its pages are read and
// acknowledged, and each goes to the hosts at once. A relay hands out either one compressed file,
// or a COMTRADE configuration and then its data.
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/modbus/families/relays/micom/lease.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/recordrequests.h"

namespace {

using Steps = ALSTOMpx4xWAVECFG;

// In bytes, that is 127 registers. A shorter page is the last of its file.
constexpr std::size_t kFullPage = 254;
// Steps 3 and 4 differ between the two kinds and are named in their functions. The numbers also
// pick the request in GROUP_WAVE, so they can't be changed without the map. Two files go through
// 2, 3, 4, 5 and back to 2; one file goes through 2, 3, 5 and back to 2.
constexpr int kStatus = 0, kSelection = 1, kNext = 2, kAcknowledge = 5;  // steps of both kinds

// Resetting the steps also clears the message number and the mark of the data file, so the next
// record starts with its first file. The lease goes with them, or the relay would keep its turn.
void End(MODBUSDEVDEF& relay) {
  relay.own<Steps>() = {};
  relay.own<RecordLease>().release();
}

void Start(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr BYTE kRecordWaits = 0x10;
  MODBUSDEVDEF& relay = port.devices[device];
  End(relay);
  const bool waits = IsRecordStatus(port, device) && (RelayReply(port).byte(4) & kRecordWaits) != 0;
  // The lease is asked for last, so a relay without a waiting record doesn't take a turn.
  if (!waits || !relay.own<RecordLease>().take()) return;
  relay.own<Steps>().m_uReadStepFlag = kSelection;
  ConsolePrint("端口%d %s装置(addr=%d) 有故障录波传上来！\n", commid + 1,
               IsCompressed(relay) ? "P143" : "P14x", relay.m_u8DevAddr);
}

void Selected(int commid, const RelayReply& reply, MODBUSDEVDEF& relay) {
  constexpr BYTE kSelected = 4;
  if (reply.byte(5) != kSelected) return End(relay);
  auto& steps = relay.own<Steps>();
  // The time is taken once, at the selection, and names each page. Taken anew for a page, it would
  // split the record over several names, and the configuration and its data would no longer match.
  GetLocalTimeEx(&steps.m_uReadDateTime);
  steps.m_uReadStepFlag = kNext;
  const kit::Request* next = relay.map->groups[GROUP_WAVE].at(kNext);
  ConsolePrint("端口%d, P14x addr=%d,已经选中录波数据! 下一步的寄存器数量%d\n", commid + 1,
               relay.m_u8DevAddr, next != nullptr ? next->count : 0);
}

// Hosts want binary data with the low byte of each register first.
void ForwardPage(int commid, MODBUSPORTPARAM& port, int device, const char* type, bool binary) {
  using enum kit::ProtectMessage::Place;
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  const kit::Bytes data = ReplyData(port);
  std::vector<BYTE> page(data.begin(), data.end());
  // Bytes 12 34 become 34 12. A configuration is text and keeps its order. If the number of bytes
  // is odd, the last stays in its place.
  for (std::size_t i = 1; binary && i < page.size(); i += 2) std::swap(page[i - 1], page[i]);
  // Pages of 254, 254 and 100 bytes go out as first, middle and last.
  const auto place = steps.uMsgNo == 0 ? kFirst : page.size() < kFullPage ? kLast : kMiddle;
  RecordMessage(commid, relay)
      .recordFrame(place, static_cast<BYTE>(steps.uMsgNo++),
                   RecordName(commid, device, RECORDTIME::Of(steps.m_uReadDateTime), 4) + type,
                   page);
  // Taken again with each page, as a record has many of them.
  relay.own<RecordLease>().take();
  // The size of the page as it came replaces what the relay announced, and the reading of one file
  // judges its end by it after the acknowledgement.
  steps.m_uCurReadDataNum = static_cast<BYTE>(page.size());
  steps.m_uReadStepFlag = kAcknowledge;
}

// Two files. Before each page the relay says how far it is.
void ModbusALSTOM14xWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr int kLength = 3, kPage = 4;
  constexpr WORD kNotReady = 1, kPageReady = 2, kConfigRead = 3, kRecordRead = 4;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  int& step = steps.m_uReadStepFlag;
  if (step == kNext) {
    const WORD status = steps.m_uDataStatus = reply.word(3);
    if (status < kNotReady || status > kRecordRead) return End(relay);
    // A relay that isn't ready is asked again, as the step stays. A ready page has its length read
    // next; the two ends of a file have no page and go straight to the acknowledgement.
    if (status != kNotReady) step = status == kPageReady ? kLength : kAcknowledge;
    if (status == kConfigRead) {
      steps.dataFile = true;
      // The data is a file of its own, so its messages count from 0 and its first page is marked
      // as first again.
      steps.uMsgNo = 0;
    }
  } else if (step == kLength) {
    steps.m_uCurReadDataNum = reply.byte(4);
    step = kPage;
  } else if (step == kPage) {
    // The same mark chooses the ending and the byte order, as the data is binary and the
    // configuration isn't.
    ForwardPage(commid, port, device, steps.dataFile ? ".dat" : ".cfg", steps.dataFile);
  } else if (steps.m_uDataStatus == kRecordRead) {
    End(relay);
  } else {
    step = kNext;
  }
}

// One file, which ends with a page that isn't full.
void ModbusALSTOM143WaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr int kPage = 3;
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  int& step = steps.m_uReadStepFlag;
  if (step == kNext) {
    steps.m_uCurReadDataNum = RelayReply(port).byte(4);
    step = kPage;
  } else if (step == kPage) {
    ForwardPage(commid, port, device, "", true);
  } else if (steps.m_uCurReadDataNum < kFullPage) {
    // The end is judged after the acknowledgement, so the relay gets one for the last page too:
    // 100 bytes end the record, 254 ask for the next page.
    End(relay);
  } else {
    step = kNext;
  }
}

}  // namespace

// The status and the selection are the same for both kinds, which part ways from step 2 on.
void P14xWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  const int step = relay.own<Steps>().m_uReadStepFlag;
  if (step == kStatus)
    Start(commid, port, device);
  else if (step == kSelection)
    Selected(commid, RelayReply(port), relay);
  else if (IsCompressed(relay))
    ModbusALSTOM143WaveProcess(commid, port, device);
  else
    ModbusALSTOM14xWaveProcess(commid, port, device);
}

void P14xRefused(int commid, MODBUSPORTPARAM& port, int device) {
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  // A refusal ends the whole record, whatever the step, and the next one starts from the status.
  if (IsRecordRefused(port)) End(port.devices[device]);
}

void TendP14xRecord(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  ForgetStatesInReserve(commid, relay);
  if (relay.own<RecordLease>().broken(relay, false)) End(relay);
}
