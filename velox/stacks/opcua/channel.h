// One connection, from its Hello on, for both roles: frames, chunks, sequence numbers, tokens,
// signatures and encryption. It knows no socket:
//
//     channel.input += received;
//     while (const auto message = channel.next(now)) Serve(*message);
//     if (channel.fault() != kGood) ...     // the connection is of no more use
//     channel.send(Channel::kMessage, requestId, body, now);   // into channel.output
//
// The bodies of OpenSecureChannel are the roles' business; they hand the outcome to addToken().
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "stacks/opcua/codec.h"
#include "stacks/opcua/security.h"

namespace ua {

class Channel {
 public:
  enum Role { kServer, kClient };
  enum Kind { kHello, kAcknowledge, kOpen, kMessage, kClose, kError };
  static constexpr std::uint32_t kChunkBytes = 65535;
  static constexpr std::uint32_t kMessageBytes = 4 << 20;
  static constexpr std::uint32_t kMostChunks = 1024;

  struct Message {
    Kind kind;
    std::uint32_t requestId = 0;
    std::string body;        // of a Hello: the address that was called
    Status aborted = kGood;  // its sender has given it up
  };

  // With an identity, a server takes Basic256Sha256 beside None. It must outlive the channel.
  Channel(Role role, const Identity* identity) : role_(role), identity_(identity) {}

  void hello(std::string_view url);  // a server's channel acknowledges by itself
  std::optional<Message> next(double now);
  // False when it is more than the other side takes: nothing is sent.
  bool send(Kind kind, std::uint32_t requestId, std::string_view body, double now);
  std::size_t room() const;  // the longest body that the other side takes
  void fail(Status why);     // a server says why
  Status fault() const { return fault_; }

  // Times are milliseconds.
  void addToken(std::uint32_t tokenId, double lifetime, std::string_view ownNonce,
                std::string_view othersNonce, double now);
  bool open() const { return newest_.has_value(); }
  bool expired(double now) const { return newest_ && now > newest_->end; }

  std::string input, output;
  std::uint32_t id = 0;
  const Policy* policy = &kPolicyNone;  // a server learns it, and `peer`, from the first opening
  SecurityMode mode = SecurityMode::kNone;
  Certificate peer;
  std::size_t takes = kMessageBytes;  // bytes of a message

 private:
  struct Token {
    std::uint32_t id;
    double end;
    Keys own, others;
  };

  Status take(std::string_view frame, std::optional<Message>& whole, double now);
  Status greet(Decoder& in, Message& message);
  Status unsealOpening(std::string_view frame, std::string& plain);
  Status unseal(std::string_view frame, std::string& plain, double now);
  Status assemble(Kind kind, char last, std::string_view plain, std::optional<Message>& whole);
  std::string sealOpening(std::string plain) const;
  std::string seal(Kind kind, char last, std::string plain, const Token& token) const;
  std::size_t chunkRoom() const;

  Role role_;
  const Identity* identity_;
  Status fault_ = kGood;
  bool greeted_ = false;
  std::uint32_t sendChunk_ = 0, sendBytes_ = 0, sendChunks_ = 0;  // the other side's limits
  std::uint32_t sent_ = 0;                                        // sequence numbers
  std::optional<std::uint32_t> received_;
  std::optional<Token> newest_, older_;  // the older one until the other side uses the newest
  Message partial_{};
  std::uint32_t chunks_ = 0;  // in partial_
};

}  // namespace ua
