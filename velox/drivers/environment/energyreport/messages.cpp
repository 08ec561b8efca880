// The texts: the report, the SOAP 1.2 request that carries it encrypted, and the platform's result,
// which is JSON inside an element of its reply.
#include <algorithm>
#include <cstdio>

#include "base/text/format.h"
#include "base/text/json.h"
#include "base/text/text.h"
#include "base/time/xtime.h"
#include "crypt/encrypt_common.h"
#include "driverkit/line/frame.h"
#include "driverkit/points/source.h"
#include "drivers/environment/energyreport/port.h"

namespace energyreport {
namespace {

constexpr std::size_t kLongestResult = 999;

// Platforms differ in their word for a good result. One that isn't known keeps the report: it can
// be sent twice, but not be made again.
constexpr std::string_view kGoodResults[] = {"true", "1", "ok", "yes", "success", "成功"};

std::string Replaced(std::string text, std::string_view what, std::string_view with) {
  for (auto at = text.find(what); at != text.npos; at = text.find(what, at + with.size()))
    text.replace(at, what.size(), with);
  return text;
}

// One such character in a point's name would make the whole report unreadable.
std::string Escaped(std::string_view text) {
  return Replaced(Replaced(Replaced(std::string(text), "&", "&amp;"), "<", "&lt;"), "\"", "&quot;");
}

std::string Element(const std::string& name, std::string_view text) {
  return "<" + name + ">" + Escaped(text) + "</" + name + ">";
}

// `next` is the first of the points, and moves behind them.
std::string Records(int commid, PNT_KIND kind, int& next, int count, const std::string& time) {
  std::string records;
  for (int id = 1; id <= count && next < kit::ServedCount(commid, kind); ++id) {
    const kit::Source source = kit::SourceOf(commid, kind, next++);
    const std::string meter = Escaped(source.sourceName);
    records += Format(
        R"(<meter id="%d" name="%s" conn="conn"><function id="%d001" name="%s-%s" coding="01000" )"
        R"(error="192" sample_time="%s">%f</function></meter>)",
        id, meter.c_str(), id, meter.c_str(), Escaped(source.name).c_str(), time.c_str(),
        kind == PNT_DI ? source.status : static_cast<double>(source.value));
  }
  return records;
}

std::string Document(int commid, const Port& port) {
  const DAY_TIME now = LocalNow();
  const std::string time = Format("%d%02d%02d%02d%s", now.Year, now.Month, now.Day, now.Hour,
                                  now.Min < 30 ? "0000" : "3000");
  std::string text = R"(<?xml version="1.0" encoding="utf-8" ?><root><common>)";
  text += Element("building_id", port.building_id) + Element("gateway_id", port.building_meter_id);
  text += Element("type", port.building_report_type) + "</common>";
  text += "<data operation=\"" + Escaped(port.building_report_type) + "\">";
  text += Element("sequence", NextSequence()) + Element("parser", "yes") + Element("time", time);
  int analog = 0, digital = 0, counter = 0;
  for (const EnergyReportDEVDEF& device : port.devices) {
    text += Records(commid, PNT_AI, analog, device.ai_num, time);
    text += Records(commid, PNT_DI, digital, device.di_num, time);
    text += Records(commid, PNT_PI, counter, device.pi_num, time);
  }
  return text + "</data></root>";
}

// Empty when the element is missing.
std::string GetXmlTagValue(const std::string& body, const std::string& tag) {
  const std::size_t start = body.find("<" + tag + ">"), end = body.find("</" + tag + ">");
  if (start == 0 || start == body.npos || end == body.npos || end < start) return "";
  const std::size_t first = start + tag.size() + 2;
  return Replaced(body.substr(first, end - first), "&quot;", "\"").substr(0, kLongestResult);
}

bool IsGood(JsonView result) {
  std::string word = result.text() ? std::string(*result.text()) : result.compact();
  StringToLower(word.data());
  return std::ranges::count(kGoodResults, kit::Trimmed(word)) != 0;
}

std::optional<std::time_t> TimeOf(JsonView member) {
  const auto text = member.text();
  std::tm time{.tm_isdst = -1};
  if (!text || ::strptime(std::string(*text).c_str(), "%Y-%m-%d %H:%M:%S", &time) == nullptr)
    return std::nullopt;
  const int day = time.tm_mday;
  const std::time_t seconds = std::mktime(&time);
  if (time.tm_mday != day) return std::nullopt;  // 30 February
  return seconds;
}

}  // namespace

std::optional<Report> build_report_data(int commid, const Port& port) {
  const auto text = AES_CBC_PKCS7_BASE64_Encrypt(Document(commid, port), port.aes_key, port.aes_iv,
                                                 static_cast<int>(port.aes_key.size()), false);
  if (!text) return std::nullopt;
  return Report{put_energy_offline_data(commid, *text), *text};
}

std::string RequestFor(const Port& port, const std::string& report) {
  const std::string time = Replaced(TimeText(LocalNow()), " ", "T");
  const std::string body =
      R"(<?xml version="1.0" encoding="utf-8"?> <soap12:Envelope)"
      R"( xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance")"
      R"( xmlns:xsd="http://www.w3.org/2001/XMLSchema")"
      R"( xmlns:soap12="http://www.w3.org/2003/05/soap-envelope">   <soap12:Body>)"
      R"(     <transportEnergyData xmlns="http://tempuri.org/">       )" +
      Element("buildingId", port.building_id) + "       " + Element("dateTime", time) + "       " +
      Element("message", report) +
      "     </transportEnergyData>   </soap12:Body> </soap12:Envelope>";
  return Format(
             "POST %s HTTP/1.0\r\nContent-Type: application/soap+xml; charset=utf-8\r\n"
             "Content-Length: %zu\r\n\r\n",
             port.urlpath.empty() ? "/" : port.urlpath.c_str(), body.size()) +
         body;
}

Result ResultOf(const http::Message& reply) {
  const std::string text = GetXmlTagValue(reply.body, "transportEnergyDataResult");
  if (text.empty()) return {};
  const Json result = Json::Parse(text);
  if (!result) {
    std::fprintf(stderr, "Error before: %s\n", Json::Unreadable(text).c_str());
    return {};
  }
  return {reply.succeeded() && IsGood(result.exact("RESULT")), TimeOf(result.exact("SERVER_TIME"))};
}

}  // namespace energyreport
