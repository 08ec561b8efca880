// A disturbance record that has been read becomes a pair of COMTRADE files: NET103 sends them to
// the protection hosts frame by frame, SIPROTECT4NET103 stores them beside the loop.
#include <cmath>
#include <cstdio>
#include <filesystem>

#include "base/text/format.h"
#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/net103/port.h"
#include "drivers/protection/record103.h"
#include "route/protection.h"

namespace net103 {
namespace {

namespace comtrade = kit::comtrade;
using kit::ProtectMessage;

constexpr comtrade::Shelf kShelf{"SiNet103SaveWaveFileLocal", "sinet103_copy_file",
                                 "Judge_sinet103_FileName", 2000, 100};
// A list has the time of the fault, a file's name that of the first sample. Seconds.
constexpr double kSameFault = 60;

// As the relay has named them.
void NameChannels(comtrade::Record& record, const iec103::Disturbance& disturbance,
                  const std::vector<DISTURBCHANNAL>& names) {
  if (names.empty()) return;  // it refuses to
  std::size_t next = 0;
  const auto name = [&] { return next < names.size() ? names[next++] : DISTURBCHANNAL{}; };
  for (std::size_t i = 0; i < record.analogs.size(); ++i) {
    const DISTURBCHANNAL channel = name();
    AICHANNElDISTURBANCE& info = record.analogs[i].info;
    info.ChannelId = channel.channelId;
    info.unit = channel.unit;
    info.ccbm = std::to_string(disturbance.channels[i].acc);
  }
  for (std::size_t k = 0; k < record.digitals.size(); ++k)
    record.digitals[k].info.ChannelId =
        name().channelId + Format("(%03d;%03d)", disturbance.tags[k].fun, disturbance.tags[k].inf);
}

void Net103MakeCFGFile(ProtectMessage& message, READYRECORD& ready) {
  const std::string names[] = {ready.name + ".cfg", ready.name + ".dat"};
  message.recordNames(names);
  message.send();
  kit::ProtectTextFile file(message, names[0]);
  for (const std::string& line : comtrade::ConfigLines(ready.record, {.realRatio = true}))
    file.line(line);
  file.end();
  ready.announced = true;
}

// True after the last frame.
bool Net103MakeDATFile(ProtectMessage& message, READYRECORD& ready) {
  constexpr std::size_t kFrame = 255;
  const std::string& rows = ready.DatFile;
  const std::size_t sent = ready.iWavePntno;
  const bool last = sent + kFrame >= rows.size();
  const auto place = static_cast<ProtectMessage::Place>((sent == 0 ? ProtectMessage::kFirst : 0) |
                                                        (last ? ProtectMessage::kLast : 0));
  message.recordFrame(place, static_cast<BYTE>(sent / kFrame), ready.name + ".dat",
                      {reinterpret_cast<const BYTE*>(rows.data()) + sent, rows.size() - sent});
  ready.iWavePntno += kFrame;
  return last;
}

// A long record's rows take their time, so they are written beside the loop.
bool HasRows(kit::Job<bool>& job, READYRECORD& ready) {
  if (job.take()) ready.written = true;
  if (ready.written || job.busy()) return ready.written;
  job.start([&ready](kit::Stop&) {
    ready.DatFile = comtrade::Data(ready.record, {});
    return true;
  });
  return false;
}

// Any connected host will do. Without one the record waits, unless the site has none.
bool MaySend(const NET103PORTPARAM& port) {
  return port.toHost.empty() && (bLinkLrworksprotect() != 0 || LrworksProtectDataIsFull() == 0);
}

// True when the last frame has left.
bool SendToHosts(NET103PORTPARAM& port, READYRECORD& ready) {
  if (!HasRows(port.records.writing, ready) || !MaySend(port)) return false;
  protection::QueuedMessage message(port.toHost, port.commid, ProtectMessage::kEveryLink,
                                    ready.address, PROTECT_RECORD);
  if (!ready.announced) Net103MakeCFGFile(message, ready);
  return Net103MakeDATFile(message, ready);
}

// True when it is over. The log tells of a failure, and the relay may list the record again.
bool SiNet103SaveWaveFileLocal(int commid, RECORDSDEF& records, const READYRECORD& ready) {
  kit::Job<bool>& job = records.writing;
  if (const auto stored = job.take()) {
    if (!*stored) ForgetRecord(records, ready.device, ready.fan);
    return true;
  }
  if (!job.busy())
    job.start([&ready, clouds = comtrade::CloudFolders(commid, ready.device)](kit::Stop&) {
      return comtrade::Store(kShelf, ready.name, ready.record, {.realRatio = true}, clouds);
    });
  return false;
}

}  // namespace

READYRECORD MakeRecord(const NET103PORTPARAM& port, const DEVICEDEF& device,
                       const iec103::Disturbance& disturbance) {
  const RECORDERDEF& recorder = device.recorder;
  const DAY_TIME& time = disturbance.first;
  const char mark = port.si ? '_' : '$';
  READYRECORD ready{.device = device.index,
                    .fan = disturbance.fan,
                    .address = device.bStartProtectAddr,
                    .name = Format("W%02d%02d%c%05d%c%04d%02d%02d_%02d%02d%02d",
                                   SioParam[port.commid].MasterPort + 1, device.bStartProtectAddr,
                                   mark, disturbance.fan, mark, +time.Year, time.Month, time.Day,
                                   time.Hour, time.Min, time.Sec),
                    .record = protection::RecordOf(disturbance, recorder.FileType == 1)};
  comtrade::Record& record = ready.record;
  record.station = recorder.StationName;
  record.device = recorder.RecDevId;
  record.year = recorder.ComtradeYear;
  record.frequency = recorder.frequency;
  record.rates = recorder.Nrates;
  record.firstNumber = recorder.Nrates;
  if (port.si) NameChannels(record, disturbance, recorder.DisturbInfo);
  return ready;
}

void Net103RecordTimer(NET103PORTPARAM& port, double now) {
  RECORDSDEF& records = port.records;
  records.transfer.expired(now);
  if (!records.ready) return;
  if (port.si ? SiNet103SaveWaveFileLocal(port.commid, records, *records.ready)
              : SendToHosts(port, *records.ready))
    records.ready.reset();
}

StoredRecords::StoredRecords(int commid, const DEVICEDEF& device) {
  const std::string start =
      Format("W%02d%02d_", SioParam[commid].MasterPort + 1, device.bStartProtectAddr);
  std::error_code failure;
  for (std::filesystem::directory_iterator file(comtrade::RecordFolder(), failure), end;
       !failure && file != end; file.increment(failure)) {
    const std::string name = file->path().filename();
    if (!name.starts_with(start) || !name.ends_with(".cfg")) continue;
    if (const auto record = ReadRecordName(std::string_view(name).substr(start.size())))
      records_.push_back(*record);
  }
}

bool StoredRecords::has(const iec103::ListedRecord& entry) const {
  return std::ranges::any_of(records_, [&](const iec103::ListedRecord& record) {
    return record.fan == entry.fan &&
           std::fabs(iec103::SecondsOf(record.time) - iec103::SecondsOf(entry.time)) <= kSameFault;
  });
}

std::optional<iec103::ListedRecord> ReadRecordName(std::string_view text) {
  if (text.size() < sizeof "00012_20240305_101502" - 1) return std::nullopt;
  bool digits = true;
  const auto number = [&](std::size_t at, std::size_t count) {
    int value = 0;
    for (const char c : text.substr(at, count)) {
      digits &= c >= '0' && c <= '9';
      value = value * 10 + (c - '0');
    }
    return value;
  };
  const auto two = [&](std::size_t at) { return static_cast<BYTE>(number(at, 2)); };
  const int fan = number(0, 5);
  const DAY_TIME time{.Year = static_cast<WORD>(number(6, 4)),
                      .Month = two(10),
                      .Day = two(12),
                      .Hour = two(15),
                      .Min = two(17),
                      .Sec = two(19)};
  if (!digits || fan > 0xFFFF) return std::nullopt;
  return iec103::ListedRecord{static_cast<WORD>(fan), 0, time};
}

}  // namespace net103
