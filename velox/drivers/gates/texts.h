// What all messages of the relay are made of: heads, signatures, record ids and times; and how
// values are read out of a terminal's request.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/text/json.h"
#include "drivers/gates/port.h"

namespace gates {

inline constexpr std::string_view kSmzzjPath = "/api/ElectronicCouplet";
inline constexpr char kPictureHead[] = "data:image/jpeg;base64,";

// The header of a request to a plate gate has other lines than that to a turnstile.
enum class Flavour { kPlate, kTurnstile };

// For the line "Host:": the host that one port names, and the number that another one calls.
std::string HostOf(const Port& naming, const Port& calling);
std::string GetRequest(std::string_view requestLine, std::string_view host, Flavour flavour);
std::string PostRequest(std::string_view path, std::string_view host, Flavour flavour,
                        std::string_view body);
// Always status 200: the outcome stands in the body.
std::string Response(std::string_view body);
// {"Md5Info":...,"BaseInfo":...}
std::string SignedBody(std::string_view signedText, Json baseInfo);

std::string CpsbMD5String(std::string_view text);  // 32 upper-case digits
std::string NewRecordId();
std::string LocalSeconds();  // 2024-03-01 08:00:00

inline bool Contains(std::string_view text, std::string_view word) {
  return text.find(word) != std::string_view::npos;
}
// Whether a path has both an interface's name and the suffix of one of its services.
inline bool Names(std::string_view path, std::string_view interface, std::string_view suffix) {
  return Contains(path, interface) && Contains(path, suffix);
}
int Decimal(std::string_view text);  // the number that it begins with, or 0

// A query's value, decoded and trimmed.
std::optional<std::string> QueryText(const http::Message& request, std::string_view key);
std::optional<int> QueryNumber(const http::Message& request, std::string_view key);  // not below 0
// Numbers of gates and regions end up between the commas of a line in a file.
bool IsFitNumber(std::string_view text);

std::string_view JsonText(const http::Message& message);  // the body from its first "{"
std::optional<int> WholeNumber(JsonView member);          // of 12 or "12"

struct PersonRecord {
  std::string gateNo;
  int direction = 0;  // 0 in, 1 out
};
// Nothing unless "BaseInfo" has both. Version 0 says "Direction", the others "status".
std::optional<PersonRecord> Get_Smzzj_GateNo_cJson_to_struct(const Port& port,
                                                             const http::Message& request);

// The packet log's "other operation"; NoteAndPrint also goes to the console, behind the time.
void Note(int commid, const std::string& note, const std::string& text);
void NoteAndPrint(int commid, const std::string& note, const std::string& text);
void PrintTimed(const std::string& text);

}  // namespace gates
