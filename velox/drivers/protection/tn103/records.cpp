// Disturbance records. The host asks for the list and chooses one. These relays send all channels
// of a sample together, so each sample is at once a row of the data file and a frame for the host.
#include <algorithm>
#include <filesystem>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "drivers/protection/hosttext.h"
#include "drivers/protection/tn103/tn103port.h"

namespace tn103 {
namespace {

namespace comtrade = kit::comtrade;
using protection::QueuedMessage;
using Place = kit::ProtectMessage::Place;

constexpr comtrade::Style kStyle{.lineEnd = "\n",
                                 .wholeRate = true,
                                 .monthFirst = true,
                                 .shortYear = true,
                                 .milliseconds = true,
                                 .rows = comtrade::Style::kPlain};
constexpr BYTE kAllChannels = 255;
constexpr DWORD kMostRows = 0xFFFF;
constexpr int kMostFiles = 6000;
constexpr std::size_t kFrameData = 255;
constexpr std::size_t kFullConfigFrame = 254;  // with its heads and the file's name

int SizeOf(const Asdu& asdu) { return static_cast<int>(asdu.size()); }

// Orders have a twelfth byte here.
bool Order(Port& port, iec103::Recorder to, BYTE too, BYTE tov, WORD fan, BYTE acc = kAllChannels) {
  Octets asdu = iec103::RecordOrder(to, too, tov, fan, acc);
  asdu.push_back(0);
  return Queue(port, kit::kCommand, asdu);
}

bool RequestValues(Port& port, const Asdu& asdu, const TN103DISTURBANCEDEF& record) {
  return Order(port, {asdu.address(), asdu.fun()}, iec103::kRequestRecord, record.bTOV,
               record.wFAN);
}

Device* Recorder(Port& port, const Asdu& asdu, std::size_t shortest) {
  const bool good = asdu.cot() == iec103::kDisturbanceData && asdu.size() >= shortest;
  return good ? port.device(asdu.address()) : nullptr;
}

bool IsChosen(const Device& device, const Asdu& asdu) {
  const TN103DISTURBANCEDEF& record = device.sDisturbanceParam;
  return record.chosen && record.wFAN == asdu.word(8);
}

PROTECTCONTENTHEAD RecordHead(DWORD address) {
  return {kNoProtectCommand, address, 0xFF, 0xFF, PROTECT_RECORD, 0};
}

// Hosts know the relays by the first line of a pair.
int LineOf(const Port& port) { return SioParam[port.commid].MasterPort + 1; }

// "W0101$" + numbers + "$20240305_101502.123"
std::string Name(const Port& port, const Device& device, const std::string& numbers,
                 const DAY_TIME& t) {
  return Format("W%02d%02d$%s$%04d%02d%02d_%02d%02d%02d.%03d", LineOf(port), device.index + 1,
                numbers.c_str(), t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec);
}

std::string FileName(const Port& port, const Device& device, const char* suffix) {
  const TN103DISTURBANCEDEF& record = device.sDisturbanceParam;
  return Name(port, device, Format("%02d", record.wFAN), record.time) + suffix;
}

// A file that can't be opened doesn't stop the record on its way to the host.
void Write(const std::string& name, const char* mode, const std::string& text,
           const char* failure) {
  const std::string folder = FilePath(paths::kHostRecordFolder);
  std::error_code ignored;
  std::filesystem::create_directory(folder, ignored);
  const File file(std::fopen((folder + "/" + name).c_str(), mode));
  if (!file || std::fwrite(text.data(), 1, text.size(), file.get()) != text.size() ||
      std::fflush(file.get()) != 0)
    DebugPrint(failure);
}

// Beside the loop: a full folder takes long to look through.
void MakeRoom(Port& port) {
  port.pruning.start([folder = FilePath(paths::kHostRecordFolder)](kit::Stop&) {
    comtrade::Prune("Tn103MakeCFGFile", folder, kMostFiles);
  });
}

// A text that is too long for one frame goes in several.
void SendText(Port& port, const Device& device, const std::string& name, Place place, BYTE& number,
              std::string_view text) {
  QueuedMessage frame(port.toHost, port.commid, RecordHead(device.address));
  bool first = true;
  do {
    const std::string_view piece = text.substr(0, kFrameData);
    text.remove_prefix(piece.size());
    const bool marked = place == Place::kFirst ? first : text.empty();
    frame.recordFrame(marked ? place : Place::kMiddle, number++, name,
                      {reinterpret_cast<const BYTE*>(piece.data()), piece.size()});
    first = false;
  } while (!text.empty());
}

// Channels that the template doesn't describe have no names.
comtrade::Record Description(const Port& port, const Device& device) {
  const TN103DISTURBANCEDEF& param = device.sDisturbanceParam;
  const Model& model = *device.model;
  comtrade::Record record{.station = protection::HostText(Format("厂站%d", LineOf(port))),
                          .device = std::to_string(LineOf(port)),
                          .rate = param.wINT != 0 ? 1e6 / param.wINT : 800,
                          .samples = param.wNOE,
                          .first = param.first,
                          .trigger = param.time};
  for (std::size_t i = 0; i < param.bRes1; ++i)
    record.analogs.push_back(
        {i < model.analogs.size() ? model.analogs[i] : AICHANNElDISTURBANCE{.fAFactor = 1}});
  for (std::size_t i = 0; i < param.bRes2; ++i)
    record.digitals.push_back(
        {i < model.digitals.size() ? model.digitals[i] : DICHANNElDISTURBANCE{kUnnamedState}});
  return record;
}

// Frames hold whole lines, and the closing lines have the last frame to themselves.
void Tn103MakeCFGFile(Port& port, const Device& device) {
  const comtrade::Record record = Description(port, device);
  const std::string name = FileName(port, device, ".cfg");
  Write(name, "wb", comtrade::Config(record, kStyle), "写CFG文件出错!");

  const std::vector<std::string> lines = comtrade::ConfigLines(record, kStyle);
  const std::size_t closing = lines.size() - comtrade::kClosingLines;
  const std::size_t heads = sizeof(PROTECTCONTENTHEAD) + 3 + name.size() + 2 + 1;
  Place place = Place::kFirst;
  BYTE number = 0;
  std::string text;
  for (std::size_t i = 0; i < lines.size(); ++i) {
    const bool full =
        i >= 2 && i < closing && heads + text.size() + lines[i].size() > kFullConfigFrame;
    if (full || i == closing) {
      SendText(port, device, name, place, number, text);
      place = Place::kMiddle;
      text.clear();
    }
    text += lines[i];
  }
  SendText(port, device, name, Place::kLast, number, text);
}

// A sample has its number, its time, the analogs, and the states in at least one byte.
std::optional<std::string> ReadRow(ByteReader& in, const TN103DISTURBANCEDEF& record) {
  in.skip(4);
  const DWORD time = in.u32le();
  std::vector<int> analogs(record.bRes1);
  for (int& sample : analogs) sample = static_cast<std::int16_t>(in.u16le());
  const kit::Bytes bits = in.bytes(std::max((record.bRes2 + 7) / 8, 1));
  if (!in.ok()) return std::nullopt;
  std::vector<int> states(record.bRes2);
  for (std::size_t k = 0; k < states.size(); ++k) states[k] = bits[k / 8] >> k % 8 & 1;
  return comtrade::TextRow(kStyle, record.rows + 1, time, analogs, states);
}

// The numbers of a listed name stand at fixed places, unless one has outgrown its field.
class NameReader {
 public:
  explicit NameReader(std::string_view name) : name_(name) {}

  int at(std::size_t place, std::size_t digits) const {
    return kit::Item{name_.substr(std::min(place + shift_, name_.size()), digits), true}.digits();
  }
  // Of a field that a '$' ends, and that may be up to `more` digits longer.
  int ended(std::size_t place, std::size_t digits, std::size_t more) {
    const std::size_t end = name_.find('$', place + shift_ + digits);
    const std::size_t extra =
        end - (place + shift_ + digits) <= more ? end - (place + shift_ + digits) : 0;
    const int number = at(place, digits + extra);
    shift_ += extra;
    return number;
  }

 private:
  std::string_view name_;
  std::size_t shift_ = 0;
};

}  // namespace

bool RequestRecordList(Port& port, const Device& device) {
  return Order(port, {device.address, iec103::kGenericFunction}, iec103::kRequestList, 1, 0);
}

bool SelectRecord(Port& port, Device& device, std::string_view name) {
  if (name.size() < 8) return false;
  NameReader in{name};
  in.ended(1, 4, 2);  // port and device
  TN103DISTURBANCEDEF record{
      .chosen = true, .bTOV = 1, .wFAN = static_cast<WORD>(in.ended(6, 4, 1))};
  in.ended(11, 2, 1);  // the fault's status
  const auto two = [&](std::size_t place) { return static_cast<BYTE>(in.at(place, 2)); };
  record.time = {.Year = static_cast<WORD>(in.at(14, 4)),
                 .Month = two(18),
                 .Day = two(20),
                 .Hour = two(23),
                 .Min = two(25),
                 .Sec = two(27),
                 .mSec = static_cast<WORD>(in.at(30, 3))};
  if (!Order(port, {device.address, iec103::kGenericFunction}, iec103::kSelectFault, record.bTOV,
             record.wFAN))
    return false;
  device.sDisturbanceParam = record;
  return true;
}

int Tn103LRDprocess(Port& port, const Asdu& asdu) {
  constexpr std::size_t kRoom = sizeof PROTECTMSG::MsgData - sizeof(PROTECTCONTENTHEAD) - 4;
  const Device* device = port.device(asdu.address());
  if (device == nullptr) return -1;
  if (asdu.cot() != iec103::kDisturbanceData) return 0;
  const std::size_t count = asdu.vsq() & 0x7F;
  const std::vector<iec103::ListedRecord> entries = iec103::RecordList(asdu, count);

  QueuedMessage list(port.toHost, port.commid, RecordHead(port.iProAddrOffset + device->address));
  std::vector<std::string> names;
  std::size_t bytes = 0;
  const auto send = [&] {
    list.recordNames(names);
    list.send();
    names.clear();
    bytes = 0;
  };
  for (const iec103::ListedRecord& entry : entries) {
    std::string name =
        Name(port, *device, Format("%04d$%02d", entry.fan, entry.sof), entry.time) + "\n";
    if (bytes + name.size() + 2 > kRoom) send();
    bytes += name.size() + 2;
    names.push_back(std::move(name));
  }
  send();
  list.done();
  return entries.size() == count ? static_cast<int>(6 + 10 * count) : 0;
}

// It stands behind the interval, where the relay tells it, and lies shortly before the fault.
DAY_TIME FirstSample(const Asdu& ready, const DAY_TIME& fault) {
  constexpr std::size_t kTimeAt = 17;
  constexpr double kLongestBefore = 60;  // seconds
  ByteReader in{ready.from(kTimeAt)};
  const DAY_TIME first = iec103::Dated(iec103::ReadTimeOfDay(in), fault);
  const double before = iec103::SecondsOf(fault) - iec103::SecondsOf(first);
  return in.ok() && before >= 0 && before <= kLongestBefore ? first : fault;
}

// Nobody has asked for any other record that a relay offers, and each would have files of its own.
int Tn103RTDprocess(Port& port, const Asdu& asdu) {
  Device* device = Recorder(port, asdu, 17);
  if (device != nullptr && IsChosen(*device, asdu)) {
    TN103DISTURBANCEDEF& record = device->sDisturbanceParam;
    record = {.chosen = true,
              .bRes1 = asdu[5],
              .bRes2 = asdu[6],
              .bTOV = asdu[7],
              .wFAN = asdu.word(8),
              .wNOE = asdu.word(13),
              .wINT = asdu.word(15),
              .time = record.time,
              .first = FirstSample(asdu, record.time)};
    Tn103MakeCFGFile(port, *device);
    MakeRoom(port);
    RequestValues(port, asdu, record);
  }
  return SizeOf(asdu);
}

int Tn103TOVprocess(Port& port, const Asdu& asdu) {
  constexpr std::size_t kFirstSample = 12;
  Device* device = Recorder(port, asdu, kFirstSample);
  if (device == nullptr) return SizeOf(asdu);
  TN103DISTURBANCEDEF& record = device->sDisturbanceParam;
  if (record.bRes1 + record.bRes2 == 0 || record.rows >= kMostRows) return SizeOf(asdu);

  const std::string name = FileName(port, *device, ".dat");
  const char* mode = record.rows == 0 ? "wb" : "ab";
  ByteReader in{asdu.from(kFirstSample)};
  std::string rows;
  for (int left = asdu[11]; left > 0; --left) {
    const std::optional<std::string> row = ReadRow(in, record);
    if (!row) break;
    const Place later = record.rows + 1 >= record.wNOE ? Place::kLast : Place::kMiddle;
    SendText(port, *device, name, record.rows == 0 ? Place::kFirst : later, record.frames, *row);
    rows += *row;
    ++record.rows;
  }
  if (!rows.empty()) Write(name, mode, rows, "写DAT文件出错!");
  RequestValues(port, asdu, record);
  return in.ok() ? static_cast<int>(kFirstSample + in.pos()) : SizeOf(asdu);
}

int Tn103EOTprocess(Port& port, const Asdu& asdu) {
  Device* device = Recorder(port, asdu, 11);
  const BYTE too = asdu[6];
  if (device == nullptr || too < iec103::kRecordEnd || too >= iec103::kChannelEnd)
    return SizeOf(asdu);
  const bool whole = too == iec103::kRecordEnd;
  Order(port, {asdu.address(), asdu.fun()}, whole ? iec103::kRecordGood : iec103::kRecordBad,
        asdu[7], asdu.word(8), asdu[10]);
  if (!whole) device->sDisturbanceParam.rows = device->sDisturbanceParam.frames = 0;
  if (whole && IsChosen(*device, asdu)) device->sDisturbanceParam = {};
  return SizeOf(asdu);
}

}  // namespace tn103
