#include "drivers/gates/texts.h"

#include <algorithm>
#include <random>

#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "crypt/md5c.h"
#include "device/localio.h"
#include "driverkit/setup/items.h"
#include "records/state.h"

namespace gates {
namespace {

constexpr char kContentType[] = "Content-Type:application/json\r\n";
constexpr char kKeepAlive[] = "Connection:keep-alive\r\n";
constexpr char kAcceptText[] = "Accept:text/plain\r\n";
constexpr char kIdentity[] = "Accept-Encoding:identity\r\n";  // nothing here unpacks a body
constexpr char kTurnstileLines[] =
    "Accept:*/*\r\nAccept-Encoding:identity\r\nAccept-Language:zh-CN\r\n";

std::string HostLine(std::string_view host) { return "Host:" + std::string(host) + "\r\n"; }

std::string WithBody(const std::string& head, Flavour flavour, std::string_view body) {
  std::string text = head + kContentType;
  if (flavour == Flavour::kPlate)
    text.append(kAcceptText).append(kIdentity);
  else
    text.append(kTurnstileLines);
  return text.append(Format("Content-Length:%zu\r\n\r\n", body.size())).append(body);
}

std::string SecondsOf(const DAY_TIME& t) {
  return Format("%04d-%02d-%02d %02d:%02d:%02d", t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec);
}

}  // namespace

std::string HostOf(const Port& naming, const Port& calling) {
  return naming.m_szHostAddress + ":" + std::to_string(+SioParam[calling.commid].NetPort);
}

std::string GetRequest(std::string_view requestLine, std::string_view host, Flavour flavour) {
  const std::string lines = flavour == Flavour::kPlate
                                ? kAcceptText + HostLine(host) + kKeepAlive + kIdentity
                                : HostLine(host) + kKeepAlive + kTurnstileLines;
  return std::string(requestLine) + "\r\n" + lines + "\r\n";
}

std::string PostRequest(std::string_view path, std::string_view host, Flavour flavour,
                        std::string_view body) {
  return WithBody("POST " + std::string(path) + " HTTP/1.1\r\n" + HostLine(host), flavour, body);
}

std::string Response(std::string_view body) {
  return WithBody("HTTP/1.1 200 OK\r\n", Flavour::kPlate, body);
}

std::string SignedBody(std::string_view signedText, Json baseInfo) {
  return Json::Object()
      .add("Md5Info", CpsbMD5String(signedText))
      .add("BaseInfo", std::move(baseInfo))
      .compact();
}

std::string CpsbMD5String(std::string_view text) {
  MD5_CTX context;
  unsigned char digest[16];
  MD5Init(&context);
  MD5Update(&context, text.data(), static_cast<unsigned>(text.size()));
  MD5Final(&context, digest);
  std::string digits;
  for (const unsigned char byte : digest) digits += Format("%02X", byte);
  return digits;
}

std::string NewRecordId() {
  static std::random_device random;
  std::string id;
  for (int i = 0; i < 4; ++i) id += Format("%08X", random() >> 1);
  return id;
}

std::string LocalSeconds() {
  const DAY_TIME now = LocalNow();
  return SecondsOf(now);
}

int Decimal(std::string_view text) { return kit::Item{text, true}.digits(); }

std::optional<std::string> QueryText(const http::Message& request, std::string_view key) {
  const auto value = request.key(key);
  if (!value) return std::nullopt;
  return std::string(kit::Trimmed(http::Unescape(*value)));
}

std::optional<int> QueryNumber(const http::Message& request, std::string_view key) {
  const auto value = request.key(key);
  if (!value || Decimal(*value) < 0) return std::nullopt;
  return Decimal(*value);
}

bool IsFitNumber(std::string_view text) {
  return std::ranges::none_of(text, [](char c) { return c == ',' || c < ' '; });
}

std::string_view JsonText(const http::Message& message) {
  const std::string_view body = message.body;
  return body.substr(std::min(body.find('{'), body.size()));
}

std::optional<int> WholeNumber(JsonView member) {
  if (const auto text = member.text()) return Decimal(*text);
  return member.integer();
}

std::optional<PersonRecord> Get_Smzzj_GateNo_cJson_to_struct(const Port& port,
                                                             const http::Message& request) {
  const Json body = Json::Parse(JsonText(request));
  const auto gateNo = body["BaseInfo"]["GateNo"].text();
  const auto value = WholeNumber(body["BaseInfo"][port.m_iVersion == 0 ? "Direction" : "status"]);
  if (!gateNo || !value) return std::nullopt;
  int direction = *value;
  if (port.m_iVersion != 0) direction = *value >= 0 && *value <= 3 ? *value / 2 : 2;
  return PersonRecord{std::string(gateNo->substr(0, 255)), direction};
}

void Note(int commid, const std::string& note, const std::string& text) {
  WriteCpsbSmzzjLogDataToFile(commid, commid, 2, note.c_str(), text.c_str(),
                              static_cast<int>(text.size()));
}

void NoteAndPrint(int commid, const std::string& note, const std::string& text) {
  Note(commid, note, text);
  PrintTimed(text);
}

void PrintTimed(const std::string& text) {
  const DAY_TIME now = LocalNow();
  ConsolePrint("%s.%03d %s\n\n", SecondsOf(now).c_str(), now.mSec, text.c_str());
}

}  // namespace gates
