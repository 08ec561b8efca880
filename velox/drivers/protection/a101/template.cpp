// Device templates, which lay a device's points into the port's tables. A keyword in a line's
// second item opens a section; that line is its first entry, and each later line the next.
#include <algorithm>
#include <utility>

#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "driverkit/setup/inventory.h"
#include "drivers/protection/a101/port.h"
#include "drivers/protection/hosttext.h"

namespace a101 {
namespace {

using protection::HostText;

constexpr int kLastPoint = 1 << 20;  // beyond any table, and far from an overflow
constexpr std::size_t kMostGroundEntries = 256;
constexpr int kMostStateChannels = 4096;
constexpr int kNoDevicePoint = -1;  // a device's numbers are bytes: such a control is refused

// The first free points of the port.
struct STARTPNT {
  int iAiStart = 0, iDiStart = 0, iPiStart = 0, iYkStart = 0, ifixstart = 0;
};

void Grow(int& number, int by) { number = std::min(number + by, kLastPoint); }
int PointOf(const kit::Item& item) { return std::clamp(item.number(), 0, kLastPoint); }

struct Reader;
struct Section {
  std::string_view keyword;
  void (*line)(Reader&, kit::Items);
  A101DBORIENTATION Layout::*points = nullptr;
  int STARTPNT::*start = nullptr;
};

struct Reader {
  Layout& layout;
  STARTPNT& start;
  int controls;  // of the port
  const Section* section = nullptr;
  int announced = 0;  // by the section's first line
  std::size_t entry = 0;
  int lastControl = 0;  // the highest number in this template
  bool unread = false;  // the line: its items aren't in their places
};

// First point, count.
void Counted(Reader& in, kit::Items items) {
  A101DBORIENTATION& points = in.layout.*in.section->points;
  int& start = in.start.*in.section->start;
  if (const int first = PointOf(items.next()); in.entry == 0 && first > start)
    points.m_iStartPntNo = start = first - 1;
  const kit::Item count = items.next();
  if (!count) return;
  Grow(points.m_iPntNum, std::max(PointOf(count), 1));
  Grow(start, std::max(PointOf(count), 1));
}

std::string Upper(std::string_view text, std::size_t most) {
  std::string upper{kit::Trimmed(ToUtf8(HostText(text, most)))};
  for (char& c : upper)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  return upper;
}

// Group, name, type, point, count.
void GroundInfo(Reader& in, kit::Items items) {
  std::vector<A101DBINFO>& entries = in.layout.groundInfo;
  if (entries.size() >= kMostGroundEntries) return;
  A101DBINFO info;
  info.m_u8Zuno = static_cast<BYTE>(items.next().number());
  info.m_szName = Upper(items.next().text, 94);
  info.m_szDataType = Upper(items.next().text, 14);
  int& start = info.digital() ? in.start.iDiStart : in.start.iAiStart;
  const int first = PointOf(items.next());
  info.m_iPntNo = std::max(first - 1, start);
  if (first > start && in.entry == 0)
    in.layout.sGroundInfoDBOrientation.m_iStartPntNo = start = first - 1;
  const kit::Item count = items.next();
  if (!count) return;
  const int run = std::max(PointOf(count), 1);
  Grow(in.layout.sGroundInfoDBOrientation.m_iPntNum, run);
  Grow(start, run);
  for (int i = 0; i < run && entries.size() < kMostGroundEntries; ++i, ++info.m_iPntNo)
    entries.push_back(info);
}

// Nothing but a number: an unused item may hold a text such as 1号 or 10kV.
bool IsNumber(const kit::Item& item) {
  const char* digits = item.text.starts_with("0x") ? "0123456789ABCDEFabcdefx" : "0123456789";
  return !item.empty() && item.text.find_first_not_of(digits) == item.text.npos;
}

// Behind a number a text may stand: 7#.
bool HasNumber(const kit::Item& item) { return item.text.find_first_of("0123456789") == 0; }

// Twice: above 0 for closing, an unused item, the device's number. False when the items have moved.
bool ReadDirections(kit::Items items, int number, A101YKUNIT& unit) {
  bool first = false;  // there is a first number
  int closes = 0;      // without a number
  for (const bool second : {false, true}) {
    const kit::Item direction = items.next(), unused = items.next();
    kit::Item point = items.next();
    if (!IsNumber(direction) && IsNumber(unused) && !IsNumber(point)) return false;
    while (second && items.more()) {
      const kit::Item later = items.next();
      if (!IsNumber(later)) continue;
      if (!first) return false;
      point = later;
    }
    if (direction.number() > 0 && !HasNumber(point) && ++closes == 2) return false;
    first = IsNumber(point);
    if (!point.empty())
      (direction.number() > 0 ? unit.m_sYkClose : unit.m_sYkOpen) = {
          number, HasNumber(point) ? point.number() : kNoDevicePoint};
  }
  return true;
}

// The port's number, and the directions; lines after the first have one more unused item between.
void Control(Reader& in, kit::Items items) {
  if (in.entry == 0) in.layout.sYkConfig.clear();
  if (static_cast<int>(in.entry) >= in.controls) return;
  A101YKUNIT& unit = in.layout.sYkConfig.emplace_back();
  items = items.withoutBlanks();
  const kit::Item own = items.next();
  int number = PointOf(own);
  kit::Items directions = items;
  if (in.entry != 0) directions.skip(1);
  in.unread = !ReadDirections(directions, number, unit);
  if (in.unread) {
    // It keeps its number, or those behind it would move up. When that has moved, too, it is the
    // next item of the first line; in the others it follows the last one.
    if (!IsNumber(own)) number = in.entry == 0 ? PointOf(items.next()) : in.lastControl + 1;
    unit = {{number, kNoDevicePoint}, {number, kNoDevicePoint}};
  }
  in.lastControl = std::max(in.lastControl, number);
  in.start.iYkStart = std::max(in.start.iYkStart, number);
}

void AnalogChannel(Reader& in, kit::Items items) {
  if (in.entry == 0) {
    in.layout.AiDisTur.assign(static_cast<BYTE>(in.announced), {});
    ConsolePrint("psDev->AiDisTur.m_u8NOC = %d\n", static_cast<BYTE>(in.announced));
  }
  if (in.entry >= in.layout.AiDisTur.size()) return;
  AICHANNElDISTURBANCE& channel = in.layout.AiDisTur[in.entry];
  channel.ChannelId = HostText(items.next().text, 64);
  channel.ChPh = HostText(items.next().text, 2);
  channel.ccbm = HostText(items.next().text, 64);
  channel.unit = HostText(items.next().text, 32);
  channel.fAFactor = static_cast<float>(items.next().decimal());
  channel.fBOffset = static_cast<float>(items.next().decimal());
  channel.iSkew = items.next().number();
  channel.MinValue = static_cast<std::int16_t>(items.next().number());
  channel.MaxValue = static_cast<std::int16_t>(items.next().number());
  channel.Primary = items.next().number();
  channel.secondary = items.next().number();
  if (const kit::Item side = items.next(); !side.empty()) channel.Ps = side.text[0];
}

void StateChannel(Reader& in, kit::Items items) {
  if (in.entry == 0) {
    in.layout.DiDisTur.assign(std::clamp(in.announced, 0, kMostStateChannels), {});
    ConsolePrint("psDev->DiDisTur.iDiChannelNum = %d\n", in.announced);
  }
  if (in.entry >= in.layout.DiDisTur.size()) return;
  in.layout.DiDisTur[in.entry] = {HostText(items.next().text, 64), HostText(items.next().text, 2),
                                  HostText(items.next().text, 64), items.next().number() != 0};
}

// Those with points stand in the order in which a device that shares a template takes them.
constexpr Section kSections[] = {
    {"YC", Counted, &Layout::sAiDBOrientation, &STARTPNT::iAiStart},
    {"GROUNDFAULT", Counted, &Layout::sGroundFaultNumDBOrientation, &STARTPNT::iAiStart},
    {"GROUNDINFO", GroundInfo, &Layout::sGroundInfoDBOrientation, &STARTPNT::iAiStart},
    {"YX", Counted, &Layout::sDiDBOrientation, &STARTPNT::iDiStart},
    {"YM", Counted, &Layout::sPiDBOrientation, &STARTPNT::iPiStart},
    {"FIX", Counted, &Layout::sFixDBOrientation, &STARTPNT::ifixstart},
    {"YK", Control},
    {"AIWAVE", AnalogChannel},
    {"DIWAVE", StateChannel},
};

int NumberOf(const A101YKUNIT& unit) {
  return std::max(unit.m_sYkClose.m_iYkYtPointNo, unit.m_sYkOpen.m_iYkYtPointNo);
}

void A101GetDevParamFromTemplateFile(const Port& port, Device& device, STARTPNT& start) {
  const std::string path = "inf/" + device.m_szTemplateName + ".inf";
  const double began = TimeEx2();
  const auto lines = protection::ReadLines(path);
  ConsolePrint("port%d(A101) open<%s> is %s.\n", port.commid + 1, path.c_str(),
               lines ? "succeed" : "failed");
  device.missing = !lines;
  if (!lines) return;
  const STARTPNT free = start;
  Reader in{device, start, port.m_psVelox->YkYtNum};
  for (const std::string& line : *lines) {
    kit::Items items(line);
    const int count = items.next().number();
    const Section* named =
        std::ranges::find(kSections, kit::Trimmed(items.next().text), &Section::keyword);
    if (named != std::end(kSections)) {
      in.section = named;
      in.announced = count;
      in.entry = 0;
      if (named->points) (device.*named->points).m_iStartPntNo = start.*named->start;
    }
    if (in.section == nullptr) continue;
    in.section->line(in, items);
    ++in.entry;
    if (std::exchange(in.unread, false))
      VLOG("commid=%d, %s: \"%s\" is not read: it has a comma too many or too few\n",
           port.commid + 1, path.c_str(), ToUtf8(line).c_str());
  }
  const bool pointsFollow = std::ranges::any_of(kSections, [&](const Section& section) {
    return section.points != nullptr && (device.*section.points).m_iPntNum > 0 &&
           (device.*section.points).m_iStartPntNo == free.*section.start;
  });
  device.placed = !pointsFollow && (device.sYkConfig.empty() ||
                                    NumberOf(device.sYkConfig.front()) != free.iYkStart + 1);
  ConsolePrint("port%d(A101) read <%s> time %lf(s).\n", port.commid + 1, path.c_str(),
               TimeEx2() - began);
}

// The device's numbers follow the highest one so far.
void Renumber(std::vector<A101YKUNIT>& units, int& iYkStart) {
  std::vector<int*> numbers;
  for (A101YKUNIT& unit : units)
    for (A101YKPARAM* half : {&unit.m_sYkClose, &unit.m_sYkOpen})
      if (half->m_iYkYtPointNo > 0) numbers.push_back(&half->m_iYkYtPointNo);
  int lowest = INT32_MAX;
  for (const int* number : numbers) lowest = std::min(lowest, *number);
  const int first = iYkStart + 1;
  for (int* number : numbers) {
    *number = *number - lowest + first;
    iYkStart = std::max(iYkStart, *number);
  }
}

bool SharesANumber(const Layout& one, const Layout& other) {
  const auto operates = [&](int number) {
    return std::ranges::any_of(other.sYkConfig, [&](const A101YKUNIT& unit) {
      return number > 0 &&
             (unit.m_sYkClose.m_iYkYtPointNo == number || unit.m_sYkOpen.m_iYkYtPointNo == number);
    });
  };
  return std::ranges::any_of(one.sYkConfig, [&](const A101YKUNIT& unit) {
    return operates(unit.m_sYkClose.m_iYkYtPointNo) || operates(unit.m_sYkOpen.m_iYkYtPointNo);
  });
}

void A101DataParamCpy(Layout& copy, const Layout& source, STARTPNT& start) {
  copy = source;
  copy.placed = false;
  for (const Section& section : kSections) {
    if (section.points == nullptr || (copy.*section.points).m_iPntNum == 0) continue;
    (copy.*section.points).m_iStartPntNo = start.*section.start;
    Grow(start.*section.start, (copy.*section.points).m_iPntNum);
  }
  // A copy gets analog points only for its ground information.
  int point = copy.sGroundInfoDBOrientation.m_iStartPntNo;
  for (A101DBINFO& info : copy.groundInfo) info.m_iPntNo = info.digital() ? -1 : point++;
  Renumber(copy.sYkConfig, start.iYkStart);
}

// How many coefficients a device has is known only when it answers. So that no point moves with
// that, each of several devices gets room for the most.
void PlaceExtraPoints(std::vector<Device>& devices, int firstFree) {
  for (Device& device : devices) {
    device.firstVersionPoint = firstFree;
    firstFree = device.memoryPoint() + 1 +
                static_cast<int>(device.units.size()) * (kMostCoefficients + kConfigBytes);
  }
}

// Analogs don't count: the port's line has more of them than the templates.
std::size_t KnownDevices(const Port& port) {
  std::vector<kit::Inventory> devices;
  for (const Device& device : port.m_psDevice)
    devices.push_back({.file = "inf/" + device.m_szTemplateName + ".inf",
                       .missing = device.missing,
                       .placed = device.placed,
                       .digitals = device.sDiDBOrientation.m_iPntNum,
                       .counters = device.sPiDBOrientation.m_iPntNum,
                       .controls = static_cast<int>(device.sYkConfig.size())});
  return kit::KnownPlaces(port.commid, devices);
}

}  // namespace

void ReadTemplates(Port& port) {
  STARTPNT start;
  int lastControl = 0;
  std::vector<Device*> shared;
  for (Device& device : port.m_psDevice) {
    if (device.m_szTemplateName.empty()) continue;
    int same = device.index - 1;
    while (same >= 0 && port.m_psDevice[same].m_szTemplateName != device.m_szTemplateName) --same;
    if (same >= 0) {
      A101DataParamCpy(device, port.m_psDevice[same], start);
    } else {
      A101GetDevParamFromTemplateFile(port, device, start);
      const std::span before(port.m_psDevice.data(), device.index);
      if (std::ranges::any_of(before, [&](Device& one) {
            return std::ranges::count(shared, &one) == 0 && SharesANumber(device, one);
          })) {
        shared.push_back(&device);
        continue;
      }
    }
    lastControl = start.iYkStart;
  }
  // A number means one feeder, so a template that begins anew with its numbers gets others: behind
  // all, for the other feeders keep theirs.
  for (Device* device : shared) {
    Renumber(device->sYkConfig, lastControl);
    device->placed = false;
  }
  const std::size_t known = KnownDevices(port);
  const bool all = known == port.m_psDevice.size();
  PlaceExtraPoints(port.m_psDevice, all ? start.iAiStart : kLastPoint);
  port.m_psDevice.resize(known);
}

}  // namespace a101
