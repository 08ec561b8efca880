// ISO transport over TCP (RFC 1006 with class 0 of ISO 8073), under MMS and S7. It turns the
// stream of a TCP connection into whole messages, and knows nothing of sockets:
//
//     isotcp::Connection link(isotcp::Role::kCalling, {.localTsap = {1, 0}, .remoteTsap = {1, 2}});
//     write(fd, link.output()); link.taken(n);  // the connect request waits there from the start
//     link.receive(bytes);                      // whatever the socket gave
//     while (const auto message = link.next()) Handle(*message);  // also what moves state()
//     if (link.state() == isotcp::State::kOpen) link.send(request);
//
// One Connection serves one TCP connection; kClosed is final, and its owner closes the socket.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class ByteReader;

namespace isotcp {

inline constexpr std::uint16_t kTcpPort = 102;

using Bytes = std::span<const std::uint8_t>;
using Buffer = std::vector<std::uint8_t>;

enum class Role { kCalling, kCalled };
enum class State { kConnecting, kOpen, kClosed };

struct Options {
  Buffer localTsap;   // up to 32 bytes. The called side answers to any, and notes them here.
  Buffer remoteTsap;  // an empty one is left out
  std::size_t tpduSize = 1024;      // the most we offer: a power of two from 128 to 8192
  std::size_t mostMessage = 65536;  // a longer message closes the connection
};

class Connection {
 public:
  Connection(Role role, Options options);

  State state() const { return state_; }
  const char* whyClosed() const { return why_; }
  const Options& options() const { return options_; }  // as agreed, once it is open

  void receive(Bytes bytes);
  // The next whole message, valid until the next call. Bytes that are no packet are stepped
  // over, and cost the message they fall into.
  std::optional<Bytes> next();

  // Cuts the message into TPDUs of the agreed size. False unless the connection is open.
  bool send(Bytes message);
  Bytes output() const { return Bytes(output_).subspan(written_); }
  void taken(std::size_t count);  // of output(), by the socket

 private:
  std::optional<Bytes> nextTpdu();
  bool take(Bytes tpdu);  // true when it ends a message
  void connect(std::uint8_t code, ByteReader header);
  void sendConnect(std::uint8_t code, std::uint16_t peerReference);
  void close(const char* why);

  Role role_;
  Options options_;
  State state_ = State::kConnecting;
  const char* why_ = "";
  Buffer input_, message_, output_;
  std::size_t read_ = 0, written_ = 0;
  bool delivered_ = false;  // message_ was handed out
  bool broken_ = false;     // a piece of message_ may be missing
};

}  // namespace isotcp
