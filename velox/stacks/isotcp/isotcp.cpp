#include "stacks/isotcp/isotcp.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "base/bytes.h"

namespace isotcp {
namespace {

constexpr std::uint8_t kVersion = 3;
constexpr std::size_t kPacketHead = 4, kDataHead = 3;
constexpr std::size_t kLeastTpdu = 128, kMostTpdu = 8192, kMostTsap = 32;
constexpr std::uint16_t kOwnReference = 1;
constexpr std::uint8_t kLastPiece = 0x80;

enum Code : std::uint8_t {
  kError = 0x70,
  kDisconnect = 0x80,
  kConfirm = 0xD0,
  kRequest = 0xE0,
  kData = 0xF0
};
enum Parameter : std::uint8_t { kSize = 0xC0, kCallingTsap = 0xC1, kCalledTsap = 0xC2 };

void AppendPacket(Buffer& to, Bytes head, Bytes data = {}) {
  const std::size_t size = kPacketHead + head.size() + data.size();
  to.insert(to.end(),
            {kVersion, 0, static_cast<std::uint8_t>(size >> 8), static_cast<std::uint8_t>(size)});
  to.insert(to.end(), head.begin(), head.end());
  to.insert(to.end(), data.begin(), data.end());
}

}  // namespace

Connection::Connection(Role role, Options options) : role_(role), options_(std::move(options)) {
  options_.tpduSize = std::bit_floor(std::clamp(options_.tpduSize, kLeastTpdu, kMostTpdu));
  for (Buffer* tsap : {&options_.localTsap, &options_.remoteTsap})
    if (tsap->size() > kMostTsap) tsap->resize(kMostTsap);
  if (role_ == Role::kCalling) sendConnect(kRequest, 0);
}

void Connection::sendConnect(std::uint8_t code, std::uint16_t peerReference) {
  std::uint8_t bytes[96];
  ByteWriter head(bytes, sizeof bytes);
  head.u8(0).u8(code).u16be(peerReference).u16be(kOwnReference).u8(0);
  head.u8(kSize).u8(1).u8(static_cast<std::uint8_t>(std::countr_zero(options_.tpduSize)));
  const auto tsap = [&head](Parameter which, const Buffer& value) {
    if (!value.empty()) head.u8(which).u8(static_cast<std::uint8_t>(value.size())).bytes(value);
  };
  const bool calling = role_ == Role::kCalling;
  tsap(kCallingTsap, calling ? options_.localTsap : options_.remoteTsap);
  tsap(kCalledTsap, calling ? options_.remoteTsap : options_.localTsap);
  bytes[0] = static_cast<std::uint8_t>(head.size() - 1);
  AppendPacket(output_, {bytes, head.size()});
}

// A peer that names no size takes any (RFC 1006), so ours stands.
void Connection::connect(std::uint8_t code, ByteReader header) {
  if (state_ != State::kConnecting || (code == kRequest) != (role_ == Role::kCalled))
    return close("a connect TPDU out of turn");
  header.skip(2);
  const std::uint16_t peerReference = header.u16be();
  header.skip(1);
  while (header.ok() && header.left() > 0) {
    const std::uint8_t parameter = header.u8();
    const Bytes value = header.bytes(header.u8());
    if (parameter == kSize && value.size() == 1)
      options_.tpduSize =
          std::min(options_.tpduSize, std::size_t{1} << std::clamp<int>(value[0], 7, 13));
    if (role_ == Role::kCalling || value.size() > kMostTsap) continue;
    if (parameter == kCallingTsap) options_.remoteTsap.assign(value.begin(), value.end());
    if (parameter == kCalledTsap) options_.localTsap.assign(value.begin(), value.end());
  }
  if (!header.ok()) return close("a connect TPDU that can't be read");
  if (role_ == Role::kCalled) sendConnect(kConfirm, peerReference);
  state_ = State::kOpen;
}

void Connection::close(const char* why) {
  state_ = State::kClosed;
  why_ = why;
}

void Connection::receive(Bytes bytes) {
  if (state_ == State::kClosed) return;
  input_.erase(input_.begin(), input_.begin() + static_cast<std::ptrdiff_t>(read_));
  read_ = 0;
  input_.insert(input_.end(), bytes.begin(), bytes.end());
}

std::optional<Bytes> Connection::nextTpdu() {
  for (; input_.size() - read_ >= kPacketHead + 2; ++read_) {
    ByteReader packet(Bytes(input_).subspan(read_));
    const bool marked = packet.u16be() == kVersion << 8;
    const std::size_t size = packet.u16be();
    const std::size_t header = packet.u8();
    if (marked && header >= 2 && kPacketHead + 1 + header <= size) {
      if (input_.size() - read_ < size) break;
      return Bytes(input_).subspan(std::exchange(read_, read_ + size) + kPacketHead,
                                   size - kPacketHead);
    }
    broken_ |= !message_.empty();
  }
  return std::nullopt;
}

bool Connection::take(Bytes tpdu) {
  const std::size_t header = tpdu[0];
  const std::uint8_t code = tpdu[1] & 0xF0;
  if (code == kRequest || code == kConfirm) connect(code, ByteReader(tpdu.subspan(2, header - 1)));
  if (code == kDisconnect) close("the peer has refused or ended the transport connection");
  if (code == kError) close("the peer reports a transport error");
  if (code != kData || state_ != State::kOpen) return false;

  const Bytes data = tpdu.subspan(1 + header);
  if (message_.size() + data.size() > options_.mostMessage) {
    close("a message is too long");
    return false;
  }
  message_.insert(message_.end(), data.begin(), data.end());
  if ((tpdu[2] & kLastPiece) == 0) return false;
  if (std::exchange(broken_, false)) message_.clear();
  return !message_.empty();
}

std::optional<Bytes> Connection::next() {
  if (std::exchange(delivered_, false)) message_.clear();
  while (state_ != State::kClosed) {
    const auto tpdu = nextTpdu();
    if (!tpdu) break;
    delivered_ = take(*tpdu);
    if (delivered_) return Bytes(message_);
  }
  return std::nullopt;
}

bool Connection::send(Bytes message) {
  if (state_ != State::kOpen) return false;
  do {
    const Bytes piece = message.first(std::min(message.size(), options_.tpduSize - kDataHead));
    message = message.subspan(piece.size());
    const std::uint8_t head[kDataHead] = {2, kData, message.empty() ? kLastPiece : std::uint8_t{0}};
    AppendPacket(output_, head, piece);
  } while (!message.empty());
  return true;
}

void Connection::taken(std::size_t count) {
  written_ = std::min(written_ + count, output_.size());
  if (written_ < output_.size() / 2) return;
  output_.erase(output_.begin(), output_.begin() + static_cast<std::ptrdiff_t>(written_));
  written_ = 0;
}

}  // namespace isotcp
