// Fault waves, collected frame by frame. New units send all digital samples first, sixteen states
// to a word, and then the analog ones; old units send sample by sample, a word for each channel.
// That takes minutes, so between two frames all devices have their turns.
#include <algorithm>

#include "base/text/format.h"
#include "drivers/protection/a101/port.h"

namespace a101 {
namespace {

constexpr std::size_t kMostSamples = 14336;
constexpr std::size_t kMostAnalogs = 327680;  // values of all channels
constexpr std::size_t kMostStates = 983040;
constexpr double kRate = 12800;  // of new units
constexpr BYTE kFirstFrame = 0xAA, kLastFrame = 0x55;
constexpr BYTE kOldMore = 0x80;  // alone, it marks the first frame

Wave& Begin(Device& device, const Wave& head) {
  Wave& wave = device.wave.emplace(head);
  for (const auto& channel : device.AiDisTur) wave.record.analogs.push_back({channel});
  for (const auto& channel : device.DiDisTur) wave.record.digitals.push_back({channel});
  device.wFaultFrameNo = 0;
  return wave;
}

void ReadTrigger(ByteReader& data, Wave& wave) {
  wave.year = data.u16be();
  wave.seconds = data.u32be();
  wave.milliseconds = data.u16be() % 1000;
}

std::size_t SamplesOf(std::size_t values, std::size_t channels) {
  return channels == 0 ? 0 : values / channels;
}

// Fills in what both generations write alike. Gives the trigger's time as file names have it.
std::string Complete(const Reply& reply, Wave& wave, double millisecondsBefore) {
  kit::comtrade::Record& record = wave.record;
  record.device = std::to_string(reply.port.commid + 1);
  record.year = wave.year;
  record.frequency = reply.device.frequency;
  const DAY_TIME at = record.trigger = TimeOf(wave.year, wave.seconds, wave.milliseconds);
  const double first = wave.milliseconds - millisecondsBefore;
  if (first >= 0) {
    record.first = TimeOf(wave.year, wave.seconds, static_cast<int>(first));
  } else if (wave.seconds > 0) {
    record.first = TimeOf(wave.year, wave.seconds - 1, static_cast<int>(first + 1000));
  } else {
    record.first = {.Year = static_cast<WORD>(wave.year - 1),
                    .Month = 12,
                    .Day = 31,
                    .Hour = 23,
                    .Min = 59,
                    .Sec = 59,
                    .mSec = static_cast<WORD>(first + 1000)};
  }
  return Format("%04d%02d%02d_%02d%02d%02d%03d", at.Year, at.Month, at.Day, at.Hour, at.Min, at.Sec,
                at.mSec);
}

void BeginNew(Device& device, BYTE group, ByteReader& data) {
  Wave head{.wFaultGroupNo = group};
  ReadTrigger(data, head);
  data.skip(8);
  auto& channels = Begin(device, head).record.analogs;
  for (float AICHANNElDISTURBANCE::*field :
       {&AICHANNElDISTURBANCE::VoltageEffectiveValue, &AICHANNElDISTURBANCE::fAFactor})
    for (auto& channel : channels)
      if (const Bytes value = data.bytes(4); data.ok()) channel.info.*field = RealOf(value);
}

void TakeStates(Wave& wave, ByteReader& data) {
  auto& channels = wave.record.digitals;
  const std::size_t all = kMostSamples * channels.size();
  while (wave.states < all && data.ok() && data.left() >= 2) {
    const WORD word = data.u16be();
    for (int bit = 0; bit < 16; ++bit, ++wave.states)
      if (wave.states < kMostStates)
        channels[wave.states % channels.size()].states.push_back((word >> bit & 1) != 0);
  }
}

void TakeAnalogs(Wave& wave, ByteReader& data) {
  auto& channels = wave.record.analogs;
  const std::size_t all = std::min(kMostSamples * channels.size(), kMostAnalogs);
  for (; wave.analogs < all && data.left() >= 2; ++wave.analogs)
    channels[wave.analogs % channels.size()].samples.push_back(
        static_cast<std::int16_t>(data.u16be()));
}

void StoreNew(const Reply& reply, Wave& wave, int frame, int position) {
  kit::comtrade::Record& record = wave.record;
  record.samples = SamplesOf(wave.analogs, record.analogs.size());
  for (const auto& [kind, samples] :
       {std::pair{"Di", SamplesOf(wave.states, record.digitals.size())}, {"Ai", record.samples}})
    ConsolePrint(
        "pDevParam->wFaultFrameNo = %d, wFrameNo = %d, iPos = %d, "
        "pDevParam->i%sSampledFaultDataNum = %zu\n",
        reply.device.wFaultFrameNo, frame, position, kind, samples);
  record.station = reply.device.m_szDeviceType;
  record.rate = kRate;
  record.interval = 1e6 / kRate;
  std::string time = Complete(reply, wave, 100);
  reply.port.storage.numberedWave(SioParam[reply.port.commid].MasterPort, reply.device.index,
                                  reply.device.m_szDeviceType, wave.wFaultGroupNo + 1,
                                  std::move(time), std::move(record));
}

void NewGeneration(const Reply& reply) {
  Device& device = reply.device;
  ByteReader head(reply.frame.subspan(3));
  const std::size_t length = std::min<std::size_t>(head.u16be(), reply.frame.size() - 11);
  const BYTE group = head.u8(), unit = head.u8(), status = head.u8();
  const WORD number = head.u16be();
  ByteReader data(head.bytes(length));
  if (unit != device.units[0].address) {
    ConsolePrint(
        "A101FaultWaveResponseProcess failed: i = %d, bDevNum = %d, pDevParam->bDevUnitAddr = %d, "
        "bDevUnitAddr = %d\n",
        device.index, reply.devices(), device.units[0].address, unit);
    device.wFaultFrameNo = 0;
    return device.wave.reset();
  }
  const bool first = status == kFirstFrame && number == 0;
  if (first) BeginNew(device, group, data);
  if (std::optional<Wave>& wave = device.wave) {
    // A request that was repeated is answered twice.
    if (number != 0 && number <= wave->lastFrame) return;
    wave->lastFrame = number;
    TakeStates(*wave, data);
    if (!first) TakeAnalogs(*wave, data);
    if (status == kLastFrame) StoreNew(reply, *wave, number, static_cast<int>(10 + data.pos()));
  }
  device.waveGoesOn = status != kLastFrame && ++device.wFaultFrameNo != 0;
  if (device.waveGoesOn) return;
  device.wFaultFrameNo = 0;
  device.wave.reset();
}

void TakeOldSamples(Wave& wave, ByteReader& data) {
  auto& analogs = wave.record.analogs;
  auto& digitals = wave.record.digitals;
  const std::size_t channels = analogs.size() + digitals.size();
  while (channels > 0 && data.ok() && data.left() >= 2 &&
         wave.analogs + wave.states < kMostAnalogs) {
    const std::size_t channel = (wave.analogs + wave.states) % channels;
    const WORD word = data.u16be();
    if (channel < analogs.size())
      analogs[channel].samples.push_back(static_cast<std::int16_t>(word));
    else
      digitals[channel - analogs.size()].states.push_back((word & 0xFF) != 0);
    ++(channel < analogs.size() ? wave.analogs : wave.states);
  }
}

// The record spans six cycles, two of them before the trigger.
void StoreOld(const Reply& reply, Wave& wave) {
  const Walk& groups = reply.device.waveGroups;
  const double frequency = reply.device.frequency;
  kit::comtrade::Record& record = wave.record;
  record.samples =
      SamplesOf(wave.analogs + wave.states, record.analogs.size() + record.digitals.size());
  record.station = Format("Station%d", reply.port.commid + 1);
  record.rate = frequency * static_cast<double>(record.samples) / 6;
  record.interval = record.samples > 0 ? 1e6 / record.rate : 0;
  const std::string time = Complete(reply, wave, 2000 / frequency);
  reply.port.storage.namedWave(
      Format("FaultWave$%02d$%02d$%02d$%02d$%02d_%s", wave.wFaultGroupNo + 1, wave.wFaultId,
             wave.wAlarmId, wave.wExternSwitch, wave.wFaultPhase, time.c_str()),
      std::move(record));
  if ((groups.next + groups.items - 1) % groups.items != wave.wFaultGroupNo)
    ConsolePrint("pDevParam->bCurrentFaultWaveGroupNo = %d, pDevParam->wFaultGroupNo = %d\n",
                 groups.next, wave.wFaultGroupNo);
}

// Frames count up in their low seven bits. The last one may also be 0.
void OldGeneration(const Reply& reply) {
  Device& device = reply.device;
  const BYTE number = reply.number();
  ByteReader data(reply.data());
  if (number == kOldMore) {
    Wave head{.wFaultGroupNo = data.u16be()};
    ReadTrigger(data, head);
    for (WORD* field : {&head.wFaultId, &head.wAlarmId, &head.wExternSwitch, &head.wFaultPhase})
      *field = data.u16be();
    device.wavesInOneGo |= device.wave.has_value();
    Begin(device, head);
  } else if (number != 0 && (number & 0x7F) != device.wFaultFrameNo) {
    return ConsolePrint(
        "A101FaultWaveResponseProcess: i = %d, bDevNum = %d, wFrameNo = %d, "
        "pDevParam->wFaultFrameNo = %d\n",
        device.index, reply.devices(), number, device.wFaultFrameNo);
  }
  if (!device.wave) return;
  TakeOldSamples(*device.wave, data);
  if ((number & kOldMore) == 0) {
    StoreOld(reply, *device.wave);
    device.wFaultFrameNo = 0;
    return device.wave.reset();
  }
  ++device.wFaultFrameNo;
  Walk& groups = device.waveGroups;
  groups.next = static_cast<BYTE>((groups.next + groups.items - 1) % groups.items);
  device.waveGoesOn = !device.wavesInOneGo;
  if (device.waveGoesOn) return;
  MakeA101GeneralCommand(reply.port, device, device.units[0].address, kReadWave, kit::kPoll);
  groups.asked = true;
}

}  // namespace

void A101FaultWaveResponseProcess(const Reply& reply) {
  reply.device.waveGroups.asked = false;
  reply.port.turnsSinceWave = 0;
  reply.device.newGeneration ? NewGeneration(reply) : OldGeneration(reply);
}

}  // namespace a101
