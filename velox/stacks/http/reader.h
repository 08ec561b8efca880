// Cuts HTTP/1.x messages out of a byte stream that comes in any pieces. It knows no socket:
//
//     http::Reader reader({.kind = http::Kind::kRequests, .path = "/api/"});
//     reader.receive(bytes);
//     while (const auto request = reader.next()) Handle(request->path, request->body);
//     Count(reader.takeLoss());                       // what was no message
//     if (const auto last = reader.finish()) ...      // the line closed, or has gone quiet
//     reader.reset();                                 // another connection begins
//
// A message ends after its declared length, or with its last chunk; a GET without either ends at
// its empty line. Field terminals often declare nothing: such a body ends where its JSON text
// closes, and if it is no JSON, at finish(). Interim responses (1xx) are passed over.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "stacks/http/message.h"

namespace http {

enum class Kind {
  kRequests,      // GET and POST
  kBareRequests,  // the line begins with the path; without " HTTP/" it is the whole request
  kResponses,
};

struct Options {
  Kind kind = Kind::kRequests;
  std::string path;          // a request's path begins with this; all others are noise
  std::size_t most = 16392;  // a longer message is dropped
  // Some senders leave the carriage returns of a body out of its length. A JSON text that is
  // still open at its declared length may then run on by one byte for each of them.
  bool uncountedReturns = false;
};

struct Loss {
  std::size_t bytes = 0;  // thrown away; line ends and blanks between messages don't count
  std::string shown;      // the first of them, at most Options::most
  int syncs = 0;          // how often a run of such bytes began
  int oversized = 0;      // messages that were too long
};

class Reader {
 public:
  explicit Reader(Options options = {}) : options_(std::move(options)) {}

  void receive(std::string_view bytes);
  void receive(std::span<const std::uint8_t> bytes);
  std::optional<Message> next();  // call it until it gives nothing

  // Whether a message is held that only finish() can end.
  bool openEnded() const;
  // Nothing more will come: gives that message, and drops any other that is incomplete.
  std::optional<Message> finish();
  void reset();
  // The bytes that it has looked at, a second look counted again: what a stream has cost.
  std::size_t steps() const { return steps_; }
  Loss takeLoss() { return std::exchange(loss_, {}); }

 private:
  enum class Phase { kStart, kHead, kSized, kUnsized, kChunkSize, kChunkData, kTrailer };
  enum class Step { kMore, kWhole, kBad };
  enum class Match { kNo, kPerhaps, kYes };

  // Follows the brackets of a JSON text, to tell where it closes.
  struct Brackets {
    void take(char c);
    bool open() const { return depth > 0; }
    bool begun = false, closed = false, quoted = false, escaped = false;
    std::size_t depth = 0;
  };

  // The message being read.
  struct Progress {
    Phase phase = Phase::kStart;
    std::size_t length = 0;   // of what is read of it
    std::size_t line = 0;     // where its present line begins
    std::size_t wanted = 0;   // bytes still to come of the body or the chunk
    std::size_t returns = 0;  // bytes that the body may run over
    Brackets brackets;
    Message message;
  };

  std::string_view held() const { return std::string_view(input_).substr(read_); }
  Match startAt(std::string_view text) const;
  bool findStart();
  Step take(char c);
  Step takeLine(std::string_view line);
  Step takeSized(char c);
  Step beginBody();
  Step expect(std::string_view number, int base, Phase phase);
  void dropCutHead();
  void dropBad();
  void drop(std::size_t count);
  void pass(std::size_t count);
  Message handOn();

  Options options_;
  std::string input_;
  std::size_t read_ = 0;
  std::size_t doubted_ = 0;  // of what is held, the bytes that bad messages have reached
  int bad_ = 0;              // how many did
  std::size_t steps_ = 0;
  Progress now_;
  bool hunting_ = false;
  Loss loss_;
};

}  // namespace http
