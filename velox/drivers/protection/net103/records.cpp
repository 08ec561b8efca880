// Which disturbance record is read when, and the names of its channels.
#include <algorithm>
#include <cstring>

#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/setup/devicecount.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/net103/port.h"
#include "records/state.h"

namespace net103 {
namespace {

using iec103::ListedRecord;

constexpr std::size_t kListed = 8;  // as many as a relay keeps
constexpr std::size_t kMostWaiting = kListed * kMostDevices;
constexpr int kTries = 3;            // then the relay doesn't have the record, or isn't ready
constexpr double kShortestTry = 10;  // seconds
constexpr std::size_t kChannelName = 63, kChannelUnit = 33;

bool ReadsRecords(const DEVICEDEF& device, bool tell) {
  if (device.recorder.uDisTransDataProc == 0 && tell) ConsolePrint("处理录波=%d\n", 0);
  return device.recorder.uDisTransDataProc != 0;
}

// The hosts get the frames of all NET103 ports on one line, so these take one record at a time.
bool AnotherIsUnderWay() {
  for (int commid = 0; commid < GetMaxPort(); ++commid) {
    if (TextOf(SioParam[commid].ProtocolName) != "NET103" || SioParam[commid].ExtInfo == nullptr)
      continue;
    const RECORDSDEF& records = PortOf(commid)->records;
    if (!records.transfer.running() && !records.ready) continue;
    return true;
  }
  return false;
}

bool IsSame(const ListedRecord& a, const ListedRecord& b) {
  return a.fan == b.fan && a.sof == b.sof && std::memcmp(&a.time, &b.time, sizeof a.time) == 0;
}

WAITINGRECORD WaitingOf(const DEVICEDEF& device, const Asdu& list, const ListedRecord& entry) {
  return {device.index, {device.address(), list.fun(), list.inf()}, entry};
}

template <class Entry>
void PutInFront(std::deque<Entry>& list, const Entry& entry, std::size_t most) {
  list.push_front(entry);
  if (list.size() > most) list.pop_back();
}

bool WasTaken(const RECORDSDEF& records, const WAITINGRECORD& record) {
  return std::ranges::any_of(records.gwavelist, [&](const WAITINGRECORD& taken) {
    return taken.device == record.device && IsSame(taken.entry, record.entry);
  });
}

// A relay may keep its records for years, and list the oldest first. The new ones keep their order,
// before those that wait already.
void TakeNew(NET103PORTPARAM& port, const DEVICEDEF& device, const Asdu& list) {
  RECORDSDEF& records = port.records;
  auto entries = iec103::RecordList(list);
  std::reverse(entries.begin(), entries.end());
  for (ListedRecord& entry : entries) {
    if (entry.time.Year > 2080) entry.time.Year = static_cast<WORD>(entry.time.Year - 100);
    const WAITINGRECORD record = WaitingOf(device, list, entry);
    if (WasTaken(records, record)) continue;
    PutInFront(records.gwavelist, record, kMostWaiting);
    PutInFront(records.wavebuf, record, kMostWaiting);
  }
  if (AnotherIsUnderWay()) ConsolePrint("DisTransProing = %d\n", 1);
  SelectNextRecord(port, TimeEx2());
}

void SiNet103Asdu23process(NET103PORTPARAM& port, const DEVICEDEF& device, const Asdu& list) {
  RECORDSDEF& records = port.records;
  const auto entries = iec103::RecordList(list, list.vsq());
  std::optional<StoredRecords> stored;
  for (auto entry = entries.rbegin(); entry != entries.rend(); ++entry) {
    const WAITINGRECORD record = WaitingOf(device, list, *entry);
    if (WasTaken(records, record)) continue;
    if (!stored) stored.emplace(port.commid, device);
    if (stored->has(*entry)) continue;
    PutInFront(records.gwavelist, record, kListed);
    ConsolePrint("Front:iFront=%d,ilistNum=%d\n", 0, static_cast<int>(records.wavebuf.size()));
    PutInFront(records.wavebuf, record, kListed);
  }
}

void SiNet103DelWavefromBuf(RECORDSDEF& records, int device, WORD faultno) {
  for (const WAITINGRECORD& record : records.wavebuf) ConsolePrint("%d", record.entry.fan);
  std::erase_if(records.wavebuf, [&](const WAITINGRECORD& record) {
    return record.device == device && record.entry.fan == faultno;
  });
  ConsolePrint("\n删除一个录波后录波数量：%d\n", static_cast<int>(records.wavebuf.size()));
}

bool IsBusy(const RECORDSDEF& records) { return records.transfer.running() || records.ready; }

// A selection has had its time: the other records go before that one.
void PutLast(std::deque<WAITINGRECORD>& waiting) {
  const auto chosen = std::ranges::find(waiting, true, &WAITINGRECORD::chosen);
  if (chosen == waiting.end()) return;
  chosen->chosen = false;
  std::rotate(chosen, chosen + 1, waiting.end());
}

void StoreChannelText(RECORDERDEF& recorder, const iec103::DataSet& set, const std::string& text) {
  if (recorder.DisturbInfo.size() < set.entry) recorder.DisturbInfo.resize(set.entry);
  DISTURBCHANNAL& channel = recorder.DisturbInfo[set.entry - 1];
  std::string& field = set.kod == iec103::kName ? channel.channelId : channel.unit;
  field = protection::HostText(text, set.kod == iec103::kName ? kChannelName : kChannelUnit);
  ConsolePrint("bPoint=%d,%s\n", set.entry, field.c_str());
}

}  // namespace

iec103::Transfer NewTransfer(bool si) {
  if (si) return iec103::Transfer{};
  return iec103::Transfer{{.wideCount = true,
                           .tagPositions = true,
                           .abortsOthers = true,
                           .repeatsReplace = false,
                           .talks = true}};
}

void ForgetRecord(RECORDSDEF& records, int device, WORD fan) {
  std::erase_if(records.gwavelist, [&](const WAITINGRECORD& taken) {
    return taken.device == device && taken.entry.fan == fan;
  });
}

void SelectRecord(NET103PORTPARAM& port, const DEVICEDEF& device, const ListedRecord& entry) {
  RECORDSDEF& records = port.records;
  if (IsBusy(records)) return;
  const iec103::Recorder recorder{device.address(), records.readWaveFun, records.readWaveInf};
  QueueFor(port, kit::kCommand, device, records.transfer.select(recorder, entry, TimeEx2()));
}

void Net103Asdu23process(NET103PORTPARAM& port, DEVICEDEF& device, const Asdu& list) {
  const bool wanted = ReadsRecords(device, !port.si);
  if (!wanted && !port.si) return;
  port.records.readWaveFun = list.fun();
  port.records.readWaveInf = list.inf();
  if (!wanted || list.cot() != iec103::kDisturbanceData) return;
  port.si ? SiNet103Asdu23process(port, device, list) : TakeNew(port, device, list);
}

void Net103TransferProcess(NET103PORTPARAM& port, DEVICEDEF& device, const Asdu& asdu) {
  if (!ReadsRecords(device, !port.si || asdu.type() == iec103::kChannelReady)) return;
  RECORDSDEF& records = port.records;
  const iec103::Transfer::Step step = records.transfer.take(asdu, TimeEx2());
  if (!step.answer.empty()) QueueFor(port, kit::kCommand, device, step.answer);
  if (step.end == iec103::Transfer::kAbortedByMaster) records.readAleady = false;
  if (step.end != iec103::Transfer::kComplete) return;
  records.ready = MakeRecord(port, device, records.transfer.release());
  records.readAleady = false;
  SiNet103DelWavefromBuf(records, device.index, records.transfer.fan());
}

bool SelectNextRecord(NET103PORTPARAM& port, double now) {
  RECORDSDEF& records = port.records;
  if (records.wavebuf.empty() || (port.si ? IsBusy(records) : AnotherIsUnderWay())) return false;
  const DEVICEDEF& device = port.sDeviceCfg.front();
  if (port.si && !records.readDisurbFlag && device.recorder.namesGroup != 0) {
    QueueNextRead(port, device, device.address(), device.recorder.namesGroup, 0, iec103::kName);
    return false;
  }
  if (records.readAleady) {
    records.readAleady = !kit::Passed(now, records.readwaveStartTime,
                                      std::max(records.readwaveTimeDistance, kShortestTry));
    if (!records.readAleady) PutLast(records.wavebuf);
    return false;
  }
  WAITINGRECORD& next = records.wavebuf.front();
  if (next.tries++ == kTries) {
    ForgetRecord(records, next.device, next.entry.fan);
    records.wavebuf.pop_front();
    return false;
  }
  ConsolePrint("Get a wave:iFront=%d,iistNum=%d,ifaultNo=%d\n", 0,
               static_cast<int>(records.wavebuf.size()), next.entry.fan);
  for (WAITINGRECORD& record : records.wavebuf) record.chosen = &record == &next;
  QueueFor(port, kit::kCommand, port.sDeviceCfg[next.device],
           records.transfer.select(next.recorder, next.entry, now));
  records.readAleady = true;
  records.readwaveStartTime = now;
  return true;
}

// Names, then dimensions, then actual values; the last two both give units.
void Sinet103DistuubDataProcess(const Reply& reply) {
  const Asdu& asdu = reply.asdu;
  if (asdu.inf() == iec103::kReadGroup || asdu.inf() == iec103::kReadEntry) {
    iec103::SetWalk walk = reply.walk();
    iec103::DataSet set;
    while (walk.next(set)) {
      const bool wanted = set.kod == iec103::kName || set.kod == iec103::kDimension ||
                          set.kod == iec103::kActualValue;
      if (!wanted || set.entry == 0) continue;
      for (const iec103::Value& value : reply.values(set))
        if (value.iDataType == iec103::Value::kText)
          StoreChannelText(reply.device.recorder, set, value.szValue);
    }
    reply.cut("保护定值处理", walk, set);
  }
  if (asdu.continues()) return;
  const BYTE kod = asdu.firstKod();
  if (kod == iec103::kActualValue) reply.port.records.readDisurbFlag = true;
  if (kod == iec103::kName || kod == iec103::kDimension)
    QueueNextRead(reply.port, reply.device, asdu.address(), asdu.firstGroup(), 0,
                  kod == iec103::kName ? iec103::kDimension : iec103::kActualValue);
}

}  // namespace net103
