// Takes a head apart. Small devices end lines with a bare line feed, leave out the blank after a
// colon and put blanks into queries, and all of that is read.
#include "stacks/http/message.h"

#include <algorithm>
#include <cctype>
#include <charconv>

namespace http {
namespace {

constexpr auto kNowhere = std::string_view::npos;

// What stands before the separator; the text keeps what follows it.
std::string_view Cut(std::string_view& text, char separator) {
  const std::size_t at = text.find(separator);
  // Without the separator the front is the whole text and nothing is left over, which is what ends
  // the loops that cut until the text is empty.
  const std::string_view front = text.substr(0, at);
  text.remove_prefix(at == kNowhere ? text.size() : at + 1);
  return front;
}

std::string_view Trimmed(std::string_view text) {
  // The carriage return counts as a blank here, so lines cut at the line feed lose it too.
  const std::size_t first = text.find_first_not_of(" \t\r");
  if (first == kNowhere) return {};
  return text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

void ReadFirstLine(std::string_view line, Message& message) {
  if (line.starts_with("HTTP/")) {
    // "HTTP/1.1 200 OK" leaves "200 OK", and the number ends at the blank. Without digits the
    // status stays 0.
    Cut(line, ' ');
    line = Trimmed(line);
    std::from_chars(line.data(), line.data() + line.size(), message.status);
    return;
  }
  if (line.starts_with("GET ") || line.starts_with("POST ")) message.method = Cut(line, ' ');
  // The last " HTTP/" ends the target, so blanks inside it survive: "GET /a?b=c d HTTP/1.1" gives
  // the path "/a" and the query "b=c d".
  std::string_view target = Trimmed(line.substr(0, line.rfind(" HTTP/")));
  message.path = Cut(target, '?');
  message.query = target;
}

}  // namespace

std::string_view Message::firstLine() const {
  return std::string_view(head).substr(0, head.find_first_of("\r\n"));
}

std::optional<std::string_view> Message::header(std::string_view name) const {
  const auto same = [](char a, char b) { return std::tolower(a) == std::tolower(b); };
  for (const auto& [known, value] : headers) {
    if (std::ranges::equal(known, name, same)) return value;
  }
  return std::nullopt;
}

std::optional<std::string_view> Message::key(std::string_view name) const {
  for (std::string_view rest = query; !rest.empty();) {
    std::string_view pair = Cut(rest, '&');
    // Cut leaves the value in the pair. A key without "=" is found as well, with an empty value.
    if (Cut(pair, '=') == name) return pair;
  }
  return std::nullopt;
}

Message ReadHead(std::string_view head) {
  Message message;
  message.head = head;
  ReadFirstLine(Trimmed(Cut(head, '\n')), message);
  while (!head.empty()) {
    std::string_view line = Cut(head, '\n');
    // This also skips the empty line that closes the head.
    if (line.find(':') == kNowhere) continue;
    const std::string_view name = Trimmed(Cut(line, ':'));
    message.headers.emplace_back(name, Trimmed(line));
  }
  return message;
}

std::string Escape(std::string_view text) {
  constexpr std::string_view kDigits = "0123456789ABCDEF";
  std::string escaped;
  for (const char c : text) {
    if ((c < 0x80 && std::isalnum(c)) || std::string_view("-._~").find(c) != kNowhere) {
      escaped += c;
    } else {
      // The high half of the byte comes first: a blank, 0x20, becomes "%20".
      escaped += {'%', kDigits[c >> 4], kDigits[c & 15]};
    }
  }
  return escaped;
}

std::string Unescape(std::string_view text) {
  std::string plain;
  for (std::size_t at = 0; at < text.size(); ++at) {
    unsigned char byte = text[at];
    if (byte == '%' && at + 2 < text.size() && std::isxdigit(text[at + 1]) &&
        std::isxdigit(text[at + 2])) {
      std::from_chars(text.data() + at + 1, text.data() + at + 3, byte, 16);
      // The loop itself steps over the third character. A "+" stays a plus.
      at += 2;
    }
    plain += static_cast<char>(byte);
  }
  return plain;
}

}  // namespace http
