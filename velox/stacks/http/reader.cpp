// The bytes of a message stay in the input until it is whole. One that turns out bad loses only
// its first byte, and the search for a start goes on from there, so a good message that it had
// begun to swallow is still found. But a stream may be all starts: bytes that several bad messages
// have reached go with the last of them, so none is read more than a few times.
#include "stacks/http/reader.h"

#include <algorithm>
#include <cctype>
#include <charconv>

namespace http {
namespace {

constexpr auto kNowhere = std::string_view::npos;
constexpr int kMostSearched = 3;  // bad messages over the same bytes

bool IsBlank(char c) { return c == ' ' || c == '\t' || c == '\r' || c == '\n'; }

bool IsChunked(const Message& message) {
  std::string coding(message.header("Transfer-Encoding").value_or(""));
  std::ranges::transform(coding, coding.begin(), [](char c) { return std::tolower(c); });
  return coding.find("chunked") != kNowhere;
}

}  // namespace

void Reader::Brackets::take(char c) {
  if (!begun) {
    begun = !IsBlank(c);
    if (c == '{' || c == '[') depth = 1;
  } else if (depth == 0) {
    return;
  } else if (quoted) {
    quoted = escaped || c != '"';
    escaped = !escaped && c == '\\';
  } else if (c == '"') {
    quoted = true;
  } else if (c == '{' || c == '[') {
    ++depth;
  } else if (c == '}' || c == ']') {
    closed = --depth == 0;
  }
}

void Reader::receive(std::string_view bytes) {
  input_.erase(0, std::exchange(read_, 0));
  input_ += bytes;
}

void Reader::receive(std::span<const std::uint8_t> bytes) {
  receive(std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()));
}

std::optional<Message> Reader::next() {
  while (now_.phase != Phase::kStart || findStart()) {
    if (now_.length == held().size()) break;
    if (now_.phase == Phase::kUnsized && !now_.brackets.begun) {
      // There was no body, if the next message stands in its place.
      const Match match = startAt(held().substr(now_.length));
      if (match == Match::kPerhaps) break;
      if (match == Match::kYes) return handOn();
    }
    const bool room = now_.length < options_.most;
    if (!room) ++loss_.oversized;
    const Step step = room ? take(held()[now_.length++]) : Step::kBad;
    if (step == Step::kBad) dropBad();
    if (step != Step::kWhole) continue;
    Message message = handOn();
    if (message.status / 100 != 1) return message;
  }
  return std::nullopt;
}

bool Reader::openEnded() const {
  if (now_.phase == Phase::kHead) return options_.kind == Kind::kBareRequests;
  return now_.phase == Phase::kUnsized && !now_.brackets.open();
}

std::optional<Message> Reader::finish() {
  if (!openEnded()) {
    drop(held().size());
    return std::nullopt;
  }
  if (now_.phase == Phase::kHead) now_.message = ReadHead(held());
  return handOn();
}

void Reader::reset() { *this = Reader(options_); }

Reader::Match Reader::startAt(std::string_view text) const {
  const auto begins = [&text](std::string_view word, std::string_view path) {
    const std::string_view rest = text.substr(std::min(word.size(), text.size()));
    if (text.starts_with(word) && rest.starts_with(path)) return Match::kYes;
    const bool cut = word.starts_with(text) || (text.starts_with(word) && path.starts_with(rest));
    return cut ? Match::kPerhaps : Match::kNo;
  };
  if (options_.kind == Kind::kResponses) return begins("HTTP/1.", "");
  if (options_.kind == Kind::kBareRequests) return begins("", options_.path);
  return std::max(begins("GET ", options_.path), begins("POST ", options_.path));
}

bool Reader::findStart() {
  while (!held().empty()) {
    const Match match = startAt(held());
    if (match == Match::kPerhaps) break;
    if (match == Match::kYes) {
      now_.phase = Phase::kHead;
      return true;
    }
    if (!hunting_ && IsBlank(held().front())) {
      pass(1);
    } else {
      drop(1);
    }
  }
  return false;
}

Reader::Step Reader::take(char c) {
  ++steps_;
  switch (now_.phase) {
    case Phase::kSized:
      return takeSized(c);
    case Phase::kUnsized:
      now_.message.body += c;
      now_.brackets.take(c);
      return now_.brackets.closed ? Step::kWhole : Step::kMore;
    case Phase::kChunkData:
      now_.message.body += c;
      now_.line = now_.length;
      if (--now_.wanted == 0) now_.phase = Phase::kChunkSize;
      return Step::kMore;
    default:
      if (c != '\n') return Step::kMore;
      std::string_view line = held().substr(now_.line, now_.length - 1 - now_.line);
      if (line.ends_with('\r')) line.remove_suffix(1);
      return takeLine(line);
  }
}

Reader::Step Reader::takeLine(std::string_view line) {
  const bool first = std::exchange(now_.line, now_.length) == 0;
  if (now_.phase == Phase::kTrailer) {
    if (startAt(line) == Match::kYes) return Step::kBad;
    return line.empty() ? Step::kWhole : Step::kMore;
  }
  if (now_.phase == Phase::kChunkSize) {
    if (line.empty()) return Step::kMore;  // the line end after a chunk's data
    const Step step = expect(line, 16, Phase::kChunkData);
    if (step != Step::kWhole) return step;
    now_.phase = Phase::kTrailer;
    return Step::kMore;
  }
  if (options_.kind == Kind::kBareRequests && first && line.find(" HTTP/") == kNowhere) {
    now_.message = ReadHead(held().substr(0, now_.length));
    return Step::kWhole;
  }
  if (!line.empty()) return Step::kMore;
  dropCutHead();
  return beginBody();
}

// A head that broke off runs into the next one, and the last start in the two is the true one.
void Reader::dropCutHead() {
  if (options_.kind == Kind::kBareRequests) return;  // a header may well name the path
  const std::string_view head = held().substr(0, now_.length);
  bool namesProtocol = false;  // between here and the end of the line
  for (std::size_t at = head.size() - 1; at > 0; --at) {
    ++steps_;
    const std::string_view rest = head.substr(at);
    namesProtocol = rest[0] != '\n' && (namesProtocol || rest.starts_with(" HTTP/1."));
    if (startAt(rest) != Match::kYes) continue;
    // Headers name the protocol ("Via: HTTP/1.1 10.0.0.1") and methods, but not in these forms.
    const std::string_view status = rest.substr(0, 13);
    const bool starts =
        options_.kind == Kind::kResponses
            ? status.size() > 12 && IsBlank(status[12]) && ReadHead(status).status >= 100
            : namesProtocol;
    if (!starts) continue;
    drop(at);
    now_.length = now_.line = head.size() - at;
    return;
  }
}

Reader::Step Reader::beginBody() {
  now_.message = ReadHead(held().substr(0, now_.length));
  const Message& message = now_.message;
  if (message.status / 100 == 1 || message.status == 204 || message.status == 304) {
    return Step::kWhole;
  }
  if (IsChunked(message)) {
    now_.phase = Phase::kChunkSize;
    return Step::kMore;
  }
  if (const auto length = message.header("Content-Length")) {
    return expect(*length, 10, Phase::kSized);
  }
  if (options_.kind != Kind::kResponses && message.method != "POST") return Step::kWhole;
  now_.phase = Phase::kUnsized;
  return Step::kMore;
}

// Reads the length of a body or a chunk. Whole when it is 0.
Reader::Step Reader::expect(std::string_view number, int base, Phase phase) {
  const auto read =
      std::from_chars(number.data(), number.data() + number.size(), now_.wanted, base);
  if (read.ec == std::errc::invalid_argument) return Step::kBad;
  if (read.ec != std::errc() || now_.wanted > options_.most - now_.length) {
    ++loss_.oversized;
    return Step::kBad;
  }
  now_.phase = phase;
  return now_.wanted == 0 ? Step::kWhole : Step::kMore;
}

Reader::Step Reader::takeSized(char c) {
  now_.message.body += c;
  now_.brackets.take(c);
  if (c == '\r' && options_.uncountedReturns) ++now_.returns;
  --(now_.wanted > 0 ? now_.wanted : now_.returns);
  const bool more = now_.wanted > 0 || (now_.returns > 0 && now_.brackets.open());
  return more ? Step::kMore : Step::kWhole;
}

void Reader::dropBad() {
  doubted_ = std::max(doubted_, now_.length);
  drop(++bad_ > kMostSearched ? now_.length : 1);
}

void Reader::drop(std::size_t count) {
  if (now_.length > 0 || now_.phase != Phase::kStart) now_ = {};
  if (count == 0) return;
  if (!std::exchange(hunting_, true)) ++loss_.syncs;
  loss_.bytes += count;
  loss_.shown += held().substr(0, std::min(count, options_.most - loss_.shown.size()));
  pass(count);
}

void Reader::pass(std::size_t count) {
  read_ += count;
  doubted_ -= std::min(count, doubted_);
  if (doubted_ == 0) bad_ = 0;
}

Message Reader::handOn() {
  Message message = std::move(now_.message);
  message.raw = held().substr(0, now_.length);
  pass(now_.length);
  now_ = {};
  hunting_ = false;
  return message;
}

}  // namespace http
