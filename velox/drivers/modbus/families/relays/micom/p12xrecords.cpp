// Disturbance records of the P12x line: a list of five slots, then for each record that the hosts
// haven't got, channel by channel, a header and pages of samples. The last channel holds states.
#include "base/log.h"
#include "base/time/xtime.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/micom/rebuilt.h"
#include "drivers/modbus/families/relays/recordrequests.h"

namespace {

using Steps = ALSTOMpx2xWAVECFG;
using Scale = RebuiltRecord::SCALE;

// A Modbus read returns 125 registers at most, so a page takes two reads.
constexpr WORD kChunk = 125, kPage = 250;  // samples of a read, and of a page
// Turns an effective value into its peak.
constexpr double kRoot2 = 1.4142135;

// What a channel's header says of its scale: numbers and their divisors.
double Ratio(double number, WORD divisor) { return number / std::max<WORD>(divisor, 1); }
// Places are byte offsets in the whole reply, whose data starts at 3. A number of 1000 with a
// divisor of 100 gives 14.14.
float Peak(const RelayReply& header, std::size_t at, std::size_t divisorAt) {
  return static_cast<float>(Ratio(header.word(at) * kRoot2, header.word(divisorAt)));
}
double LongRatio(const RelayReply& header, std::size_t at) {
  // The low word comes first, then the high one, then the divisor. Words 86A0 and 0001 hex are
  // 100000, and a divisor of 100 makes that 1000.
  const auto number = static_cast<std::int32_t>(DWORD{header.word(at + 2)} << 16 | header.word(at));
  return Ratio(number, header.word(at + 4));
}

// Channels 0 to 2 share one pair of words and channel 3 has its own. The rest take the long
// number, and so does the states channel, for which a scale is asked too.
Scale ScaleOfP12x(const RelayReply& header, int channel) {
  if (channel < 3) return {Peak(header, 9, 17)};
  return {channel == 3 ? Peak(header, 11, 19) : static_cast<float>(LongRatio(header, 21))};
}
Scale ScaleOfP127(const RelayReply& header, int channel) {
  // Channels 4 to 6 are this model's voltages. Its other channels, the frequency included, have
  // their scales where ScaleOfP12x looks for them.
  if (channel < 4 || channel > 6) return ScaleOfP12x(header, channel);
  return {static_cast<float>(LongRatio(header, 27) + 0.001224)};
}
// These scales are fixed, and the header isn't used.
Scale ScaleOfP92x(const RelayReply&, int channel) { return {channel < 4 ? 11.223917F : 0.01F}; }
// Two scales come from each header, and the channel makes no difference.
Scale ScaleOfP52x(const RelayReply& header, int) {
  return {Peak(header, 9, 13), Peak(header, 11, 15)};
}

// What sets one model apart from another. The steps of reading are the same code for all of them,
// so a new model needs a layout and a scale function.
struct MODEL {
  RECORDLAYOUT layout;
  Scale (*scale)(const RelayReply& header, int channel);
  BYTE triggers = 0x10;  // bits of the status that have the list read
  enum { kQuiet, kEachStep, kEachReply } tells = kQuiet;  // on the console

  // Analog channels count from 0 and the states follow them: with the eight of the P127 the states
  // are channel 8.
  int lastChannel() const { return static_cast<int>(layout.analogs.size()); }
};

constexpr ANALOGCHANNEL kP127Channels[] = {{"IA", "A"},    {"IB", "A"},        {"IC", "A"},
                                           {"I0", "A"},    {"UA", "V"},        {"UB", "V"},
                                           {"UC/UE", "V"}, {"frequency", "HZ"}};
constexpr ANALOGCHANNEL kP52xChannels[] = {
    {"Ia", "A"}, {"Ib", "A"}, {"Ic", "A"}, {"IN", "A"}, {"frequency", "HZ"}};
constexpr auto kFiveVoltages = std::span(kVoltageChannels).first(5);

constexpr MODEL kP127{
    .layout = {.analogs = kP127Channels, .scaledChannel = 7, .scale = 4, .configLast = true},
    .scale = ScaleOfP127,
    .triggers = 0x10 | 0x20 | 0x04,
    .tells = MODEL::kEachStep};
constexpr MODEL kP12x{.layout = {.analogs = kFiveVoltages, .digitals = 14, .interval = 625},
                      .scale = ScaleOfP12x};
constexpr MODEL kP92x{.layout = {.analogs = kFiveVoltages,
                                 .digitals = 14,
                                 .interval = 625,
                                 .scaledChannel = 4,
                                 .scale = 8},
                      .scale = ScaleOfP92x,
                      .tells = MODEL::kEachReply};
constexpr MODEL kP52x{.layout = {.analogs = kP52xChannels,
                                 .digitals = 25,
                                 .differential = true,
                                 .interval = 625,
                                 .rates = {"0\r\n", "0, 312\r\n"}},
                      .scale = ScaleOfP52x};

// Goes on with the first slot that is still wanted, or back to the status.
void NextRecord(Steps& steps) {
  const auto slot = std::ranges::find(steps.wanted, true) - steps.wanted.begin();
  const bool found = slot < std::ssize(steps.wanted);
  steps.m_uCurrentRecordNo = static_cast<WORD>(found ? slot : 0);
  steps.m_uChannelNo = 0;
  steps.m_uReadStepFlag = found ? Steps::kHeader : Steps::kStatus;
}

// Each slot: the record's number, its time, what triggered it, and whether it was confirmed.
void ModbusALSTOM127WaveFilelist(int commid, MODBUSPORTPARAM& port, int device) {
  constexpr std::size_t kSlot = 14;
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  // The relay's own count is held to the slots that the arrays have room for.
  const std::size_t count = std::min<std::size_t>(reply.word(3), Steps::kSlots);
  std::vector<std::string> names;
  std::vector<RECORDTIME> delivered;
  // The marks are made anew from each list, so none is left over from a list read before.
  steps.wanted = {};
  // A refusal holds for a limited time. Once it is erased, the record can be wanted again.
  std::erase_if(steps.refused, [now = TimeEx2()](const Steps::REFUSAL& one) {
    return kit::Passed(now, one.since, kRecordPatience);
  });
  // Slots start at byte 5, behind the count, and take 14 bytes each, so the second is at 19. A
  // reply that ends early ends the loop at its last whole slot.
  for (std::size_t slot = 0, at = 5; slot < count && reply.holds(at, kSlot); ++slot, at += kSlot) {
    steps.m_uFaultRecordNo[slot] = reply.word(at);
    const RECORDTIME time = steps.times[slot] = RECORDTIME::At(reply, at + 2);
    // A delivered record is known by its time, since it may stand in another slot in the next
    // list. Those found are kept in a new list, and the times of records that the relay has
    // dropped are forgotten with the old one.
    if (std::ranges::count(steps.delivered, time) != 0) {
      delivered.push_back(time);
    } else if (reply.word(at + 12) == 0 &&
               std::ranges::count(steps.refused, time, &Steps::REFUSAL::record) == 0) {
      steps.wanted[slot] = true;
      names.push_back(RecordName(commid, device, time, 2) + ".cfg");
    }
  }
  steps.delivered = std::move(delivered);
  // This comes before the test for names, as the step must leave the list even when nothing is
  // wanted; it then goes back to the status.
  NextRecord(steps);
  if (names.empty()) return relay.own<RebuiltRecord>().abandon();
  RecordMessage message(commid, relay);
  message.recordNames(names);
  message.send();
}

void ModbusALSTOM127WaveCfgDataFile(int commid, MODBUSPORTPARAM& port, int device,
                                    const MODEL& model) {
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  auto& record = relay.own<RebuiltRecord>();
  steps.m_uReadStepFlag = Steps::kPages;
  steps.m_uCurPageNo = steps.m_uCurPageDataNo = 0;
  // This counts the samples that the channel still has to give, and the number below is the size
  // of the next read. A channel of 300 samples is read as 125, 125 and 50.
  steps.m_uCurReadDataNum = std::min<WORD>(reply.word(3), RebuiltRecord::kMostRows);
  steps.m_uCurPageDataNum = std::min(steps.m_uCurReadDataNum, kChunk);
  if (steps.m_uCurReadDataNum == 0) {  // it mustn't stand in the way of the slots behind it
    steps.wanted[steps.m_uCurrentRecordNo] = false;
    record.abandon();
    return NextRecord(steps);
  }
  record.beginChannel(steps.m_uChannelNo);
  record.scales[steps.m_uChannelNo] = model.scale(reply, steps.m_uChannelNo);
  // The configuration needs the scales of all channels, and the header of the last one completes
  // them.
  if (steps.m_uChannelNo == model.lastChannel())
    record.describe(commid, port, device, model.layout, steps.times[steps.m_uCurrentRecordNo],
                    model.layout.analogs.size());
}

void ModbusALSTOM127WaveDataFile(kit::Bytes page, MODBUSDEVDEF& relay, const MODEL& model) {
  auto& steps = relay.own<Steps>();
  auto& record = relay.own<RebuiltRecord>();
  // The samples are added before the counters move, as the size of the read just answered is still
  // in them.
  record.addSamples(model.layout, page, steps.m_uCurPageDataNum);
  if (steps.m_uCurPageDataNum < steps.m_uCurReadDataNum) {
    steps.m_uCurReadDataNum = static_cast<WORD>(steps.m_uCurReadDataNum - steps.m_uCurPageDataNum);
    steps.m_uCurPageDataNum = std::min(steps.m_uCurReadDataNum, kChunk);
    // The page number moves on after its second read: one read makes 125, which is less than 250,
    // and two make 250. The last read of a channel doesn't come here, and the next header sets
    // both numbers to 0.
    if (++steps.m_uCurPageDataNo * kChunk < kPage) return;
    steps.m_uCurPageDataNo = 0;
    ++steps.m_uCurPageNo;
  } else if (steps.m_uChannelNo < model.lastChannel()) {
    ++steps.m_uChannelNo;
    steps.m_uReadStepFlag = Steps::kHeader;
  } else {
    // The step may already point to the next record here, but WaveProcess ignores replies until
    // the finished one has been sent. It counts as delivered later, in SendOn.
    record.finish();
    steps.wanted[steps.m_uCurrentRecordNo] = false;
    NextRecord(steps);
  }
}

// Each reply moves the reading on by one step: status, list, header, pages. The pages lead to the
// next channel's header, the next record's header or the status. A reply that is ignored leaves
// the step as it was.
void WaveProcess(int commid, MODBUSPORTPARAM& port, int device, const MODEL& model) {
  static constexpr const char* kSteps[] = {"0.Have fault wave send up", "1.NUM_ALSTOM_WAVE",
                                           "2.CFGDATA_ALSTOM_WAVE ", "3.DATA_ALSTOM_WAVE"};
  const RelayReply reply(port);
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  auto& record = relay.own<RebuiltRecord>();
  // The handlers change the step, so the one that this reply answers is kept here.
  const int step = steps.m_uReadStepFlag;
  if (model.tells == MODEL::kEachReply)
    ConsolePrint("commid=%d iDevNo=%d waveProcess.%d\n", commid + 1, device + 1, __LINE__);
  // For this model a reply of less than 6 bytes is no data, and it is dropped before a handler can
  // take counts or samples from it.
  if (model.tells == MODEL::kEachStep && step != Steps::kStatus && reply.length() < 6)
    return ConsolePrint("pPortParam->m_iRecvLen=%d,NOT real wave data.\n",
                        static_cast<int>(reply.length()));
  // The next record waits until this one has left, and then for its turn.
  if (record.finished()) return;
  // The record is started last, once the reply is known to be a status with one of the model's
  // bits set. In the later steps the lease is taken again with each reply, and a reply without it
  // is ignored.
  if (step == Steps::kStatus) {
    if (!IsRecordStatus(port, device) || (reply.byte(2) & model.triggers) == 0 || !record.start())
      return;
  } else if (!record.lease.take()) {
    return;
  }
  // The texts are indexed by the step, so they must stay in the order of its values.
  if (model.tells == MODEL::kEachStep)
    ConsolePrint("Port %d P127(addr=%d) %s\n", commid + 1, relay.m_u8DevAddr, kSteps[step]);
  if (step == Steps::kStatus)
    steps.m_uReadStepFlag = Steps::kList;
  else if (step == Steps::kList)
    ModbusALSTOM127WaveFilelist(commid, port, device);
  else if (step == Steps::kHeader)
    ModbusALSTOM127WaveCfgDataFile(commid, port, device, model);
  else
    ModbusALSTOM127WaveDataFile(ReplyData(port), relay, model);
}

void SendOn(int commid, MODBUSDEVDEF& relay, const MODEL& model) {
  auto& record = relay.own<RebuiltRecord>();
  // Nothing is noted until the last frame has gone. A record whose sending breaks off isn't in the
  // delivered list and can be wanted again.
  if (!record.sendOn(commid, relay, model.layout)) return;
  relay.own<Steps>().delivered.push_back(record.time());
  if (model.tells == MODEL::kEachStep)
    ConsolePrint("端口%d P127 addr=%d,故障录波数据最后一帧传送完毕!\n", commid + 1,
                 relay.m_u8DevAddr);
}

}  // namespace

// The reading and the sending of a model must be given the same MODEL, as the layout that
// describes the record and takes its samples also serves to send it.
void ModbusALSTOM127WaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  WaveProcess(commid, port, device, kP127);
}
void ModbusALSTOM127WaveDataSendToProtect(int commid, MODBUSPORTPARAM& port, int device) {
  SendOn(commid, port.devices[device], kP127);
}

void ModbusALSTOM12xWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  WaveProcess(commid, port, device, kP12x);
}
void ModbusALSTOM12xWaveDataSendToProtect(int commid, MODBUSPORTPARAM& port, int device) {
  SendOn(commid, port.devices[device], kP12x);
}

void ModbusALSTOM92xWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  WaveProcess(commid, port, device, kP92x);
}
void ModbusALSTOM92xWaveDataSendToProtect(int commid, MODBUSPORTPARAM& port, int device) {
  SendOn(commid, port.devices[device], kP92x);
}

void ModbusALSTOMp52xWaveProcess(int commid, MODBUSPORTPARAM& port, int device) {
  WaveProcess(commid, port, device, kP52x);
}
void ModbusALSTOMp52xWaveDataSendToProtect(int commid, MODBUSPORTPARAM& port, int device) {
  SendOn(commid, port.devices[device], kP52x);
}

// The marks in wanted may stay, since the way back from the status leads through the list, which
// makes them anew.
void AbandonP12xRecord(MODBUSDEVDEF& relay) {
  relay.own<Steps>().m_uReadStepFlag = Steps::kStatus;
  relay.own<RebuiltRecord>().abandon();
}

// The slots behind it are read all the same.
void P12xRefused(int commid, MODBUSPORTPARAM& port, int device) {
  ModbusMerlinGerinExceptionProcess(commid, port, device);
  if (!IsRecordRefused(port)) return;
  MODBUSDEVDEF& relay = port.devices[device];
  auto& steps = relay.own<Steps>();
  // While the status or the list is asked for, no record is chosen yet, so there is none to mark
  // as refused.
  if (steps.m_uReadStepFlag < Steps::kHeader) return AbandonP12xRecord(relay);
  // The time is noted, not the slot, so that the next list can recognise the record wherever it
  // stands. If slot 1 is refused while 2 and 3 are wanted, the header of slot 2 is next.
  steps.refused.push_back({steps.times[steps.m_uCurrentRecordNo], TimeEx2()});
  steps.wanted[steps.m_uCurrentRecordNo] = false;
  relay.own<RebuiltRecord>().abandon();
  NextRecord(steps);
}

void TendP12xRecord(int commid, MODBUSPORTPARAM& port, int device) {
  MODBUSDEVDEF& relay = port.devices[device];
  ForgetStatesInReserve(commid, relay);
  auto& record = relay.own<RebuiltRecord>();
  // The lease is told whether a reading is under way, which is so in each step but the status.
  if (!record.lease.broken(relay, relay.own<Steps>().m_uReadStepFlag != Steps::kStatus)) return;
  AbandonP12xRecord(relay);
  record.interrupt();
}
