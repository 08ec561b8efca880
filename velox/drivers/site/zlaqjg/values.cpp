// A member takes its text from the device's forwarding point that has the member's name in its
// own, or else from the device's template:
//
//     1,SJJBI,what it means,License,AB-123
//     ,,what it means,Com_zzs,...
#include <algorithm>
#include <cctype>

#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/template.h"
#include "drivers/site/zlaqjg/port.h"

namespace zlaqjg {
namespace {

constexpr std::size_t kMostRows = 50;
constexpr std::string_view kSections[] = {"SJJBI", "SJJP", "SJJRD", "SJJCR", "SJJTS", "SJJDK",
                                          "TJBI",  "TJP",  "TJRD",  "TJYJ",  "TJGX",  "TJTS",
                                          "TJDK",  "PDXP", "PDXS",  "HJP",   "HJMR"};

bool HasWord(std::string_view name, std::string_view word) {
  const auto joins = [&](std::size_t at) {
    return at < name.size() && name[at] < 0x80 && (std::isalnum(name[at]) != 0 || name[at] == '_');
  };
  for (std::size_t at = name.find(word); at != name.npos; at = name.find(word, at + 1))
    if ((at == 0 || !joins(at - 1)) && !joins(at + word.size())) return true;
  return false;
}

// A whole word comes first, or "zz" would take the point "zz_alarm".
std::optional<kit::Source> PointOf(int commid, PNT_KIND kind, Window window, std::string_view key) {
  std::optional<kit::Source> part;
  const int end = std::min(window.first + window.count, kit::ServedCount(commid, kind));
  for (int point = window.first; point < end; ++point) {
    const kit::Source source = kit::SourceOf(commid, kind, point);
    if (HasWord(source.name, key)) return source;
    if (!part && source.name.find(key) != key.npos) part = source;
  }
  return part;
}

std::string AnalogText(const kit::Source& source) {
  if (source.name.find("时刻") == source.name.npos) return Format("%9.4f", source.value);
  DAY_TIME time{};
  LocalTimeOf(std::bit_cast<DWORD>(source.value), 0, &time);  // see hoists/decode.cpp
  return TimeText(time);
}

std::string TemplateText(const Device& device, const Message& message, const Member& member) {
  const auto section = device.m_sConfigData.find(message.section);
  if (section == device.m_sConfigData.end()) return member.missing;
  for (const auto& [field, value] : section->second) {
    if (field.empty() || value.empty()) break;
    if (field == member.name) return value.size() < message.tooLong ? ToUtf8(value) : "";
  }
  return member.missing;
}

// Nothing when the member withholds its message.
std::optional<std::string> TextOf(int commid, const Port& port, const Device& device,
                                  const Message& message, const Member& member) {
  const std::string* const configured[] = {&port.m_szProjectId,      &port.m_szProjectJdbh,
                                           &port.m_szSubId,          &device.m_szDeviceId,
                                           &device.m_szDeviceUserId, &device.m_szDeviceName,
                                           &device.m_szDeviceModel,  &device.m_szDeviceType};
  if (member.from < kTemplate) return *configured[member.from];
  if (member.from == kTemplate) return TemplateText(device, message, member);
  const bool digital = member.from == kDigital;
  const auto point = PointOf(commid, digital ? PNT_DI : PNT_AI,
                             digital ? device.digitals : device.analogs, member.name);
  if (!point && member.from == kTime) return TimeText(LocalNow());
  if (!point) return TemplateText(device, message, member);
  if (point->valid) return digital ? std::to_string(point->status) : AnalogText(*point);
  if (member.from == kParameter) return member.invalid;
  if (!message.quiet && !member.quiet)
    ConsolePrint("%s: %s is invalid\n", message.builder, member.name);
  return std::nullopt;
}

}  // namespace

void ZlaqjgGetDevParamFromTemplateFile(int commid, Device& device) {
  const auto lines =
      site::TemplateLines(commid, "inf/" + device.m_szTemplateName + ".inf", __func__);
  if (!lines) return kit::LogMissingTemplate();
  int number = 0;
  std::vector<std::pair<std::string, std::string>>* rows = nullptr;
  for (const std::string& text : *lines) {
    const kit::TemplateLine line(text);
    if (!line.count.empty()) number = line.count.number();
    if (number > 0 && std::ranges::count(kSections, line.name.text) > 0) {
      rows = &device.m_sConfigData[std::string(line.name.text)];
      rows->clear();
    }
    if (rows == nullptr || rows->size() == kMostRows) continue;
    kit::Items columns(line.content);
    columns.skip(1);  // what it means
    const std::string_view field = columns.next().text;
    rows->emplace_back(field, columns.next().text);
  }
}

std::optional<std::string> BodyOf(int commid, const Port& port, const Device& device,
                                  const Message& message) {
  Json record = Json::Object();
  bool withheld = false;
  for (const Member& member : message.members) {
    const auto text = TextOf(commid, port, device, message, member);
    if (text) record.add(member.name, *text);
    withheld = withheld || !text;
  }
  if (withheld) return std::nullopt;
  return Json::Object().add("PList", Json::Array().push(std::move(record))).compact();
}

}  // namespace zlaqjg
