// A secured chunk is: frame header, channel, security header | sequence number, request, a part
// of the body, padding, signature. All of it is signed; what stands behind the bar is encrypted.
#include "stacks/opcua/channel.h"

#include <algorithm>
#include <utility>

namespace ua {
namespace {

// Turns the byte stream of one OPC UA connection into whole messages, and messages into chunks.
// Incoming bytes run from next() through take(), which leaves the greeting to greet() and other
// frames to unsealOpening() or unseal(), and then to assemble(), which joins the parts. Outgoing
// bodies run from send() through sealOpening() or seal() into the output. Both directions use the
// tokens that addToken() stores, so messages can flow only after an opening has brought one. The
// first fault stays and stops both directions.
constexpr std::string_view kKinds[] = {"HEL", "ACK", "OPN", "MSG", "CLO", "ERR"};
constexpr char kFinal = 'F', kContinued = 'C', kAborted = 'A';
constexpr std::size_t kFrameHeader = 8, kSymmetricHeader = 16, kSequenceHeader = 8;
constexpr std::uint32_t kLeastChunk = 8192;
constexpr std::size_t kLongestUrl = 4096;
constexpr std::size_t kLongKey = 256;  // beyond it, the length of a padding takes two bytes
constexpr std::uint32_t kWrapsAbove = UINT32_MAX - 1024;
constexpr double kGrace = 1.25;  // a token is taken a quarter of its lifetime longer

std::string Header(Channel::Kind kind, char last, std::size_t behind) {
  return Encoder().raw(kKinds[kind]).u8(last).count(kFrameHeader + behind).take();
}

std::string Frame(Channel::Kind kind, char last, const std::string& content) {
  return Header(kind, last, content.size()) + content;
}

// Fills up so that the signature ends a block.
void Pad(std::string& plain, std::size_t block, std::size_t signature, bool twoBytes) {
  // The byte or two that hold the length count as well. With 20 bytes of text, a block of 16 and a
  // signature of 32, 20 + 1 + 32 = 53 leaves 5 over, so count is 11 and twelve bytes of value 11
  // are added: 20 + 12 + 32 = 64.
  const std::size_t count = (block - (plain.size() + 1 + twoBytes + signature) % block) % block;
  plain.append(count + 1, static_cast<char>(count));
  if (twoBytes) plain += static_cast<char>(count >> 8);
}

bool Unpad(std::string& plain, bool twoBytes) {
  if (plain.size() < 2) return false;
  const std::size_t last = plain.back();
  const std::size_t count = twoBytes ? (last << 8 | plain[plain.size() - 2]) + 2 : last + 1;
  if (count > plain.size()) return false;
  plain.erase(plain.size() - count);
  return true;
}

std::string CutSignature(std::string& plain, std::size_t bytes) {
  if (plain.size() < bytes) return {};
  std::string signature = plain.substr(plain.size() - bytes);
  plain.erase(plain.size() - bytes);
  return signature;
}

}  // namespace

void Channel::hello(std::string_view url) {
  Encoder out;
  out.u32(0).u32(kChunkBytes).u32(kChunkBytes).u32(kMessageBytes).u32(kMostChunks).string(url);
  output += Frame(kHello, kFinal, out.bytes());
}

void Channel::fail(Status why) {
  if (fault_ != kGood) return;
  fault_ = why;
  if (role_ == kServer) output += Frame(kError, kFinal, Encoder().u32(why).string("").take());
}

std::optional<Channel::Message> Channel::next(double now) {
  std::optional<Message> whole;
  std::string_view rest = input;
  while (!whole && fault_ == kGood && rest.size() >= kFrameHeader) {
    const std::uint32_t size = Decoder(rest.substr(4)).u32();
    if (std::ranges::count(kKinds, rest.substr(0, 3)) == 0 || size < kFrameHeader) {
      fail(kBadTcpMessageTypeInvalid);
    } else if (size > kChunkBytes) {
      fail(kBadTcpMessageTooLarge);
    } else if (size > rest.size()) {
      break;
    } else {
      if (const Status status = take(rest.substr(0, size), whole, now); status != kGood)
        fail(status);
      rest.remove_prefix(size);
    }
  }
  input.erase(0, input.size() - rest.size());
  // greet() is given the message before its checks are done, so a fault has to hold it back here.
  return fault_ == kGood ? std::move(whole) : std::nullopt;
}

Status Channel::take(std::string_view frame, std::optional<Message>& whole, double now) {
  // The position in kKinds is the Kind, so both lists must keep the same order. next() has already
  // made sure that the name is found.
  const auto kind = static_cast<Kind>(std::ranges::find(kKinds, frame.substr(0, 3)) - kKinds);
  const char last = frame[3];
  Decoder in(frame.substr(kFrameHeader));
  if (kind == kError) {
    const Status why = in.u32();
    return IsBad(why) ? why : kBadCommunicationError;
  }
  const bool chunked = kind == kMessage && (last == kContinued || last == kAborted);
  const bool expected =
      greeted_ ? kind >= kOpen : kind == (role_ == kServer ? kHello : kAcknowledge);
  if (!expected || (last != kFinal && !chunked)) return kBadTcpMessageTypeInvalid;
  if (!greeted_) return greet(in, whole.emplace(Message{kind}));

  const std::uint32_t named = in.u32();
  if (open() ? named != id : kind != kOpen) return kBadTcpSecureChannelUnknown;
  std::string plain;
  const Status status = kind == kOpen ? unsealOpening(frame, plain) : unseal(frame, plain, now);
  return status != kGood ? status : assemble(kind, last, plain, whole);
}

Status Channel::greet(Decoder& in, Message& message) {
  in.u32();  // later versions of the protocol speak ours
  // The other side names what it receives first and what it sends second. For 16384 and 100000,
  // sendChunk_ becomes 16384 and othersChunk 65535; the server's acknowledgement swaps them,
  // because there it speaks of its own receiving and sending.
  sendChunk_ = std::min(in.u32(), kChunkBytes);
  const std::uint32_t othersChunk = std::min(in.u32(), kChunkBytes);
  sendBytes_ = in.u32();
  sendChunks_ = in.u32();
  if (role_ == kServer) message.body = in.view();
  if (!in.ok()) return kBadDecodingError;
  if (message.body.size() > kLongestUrl) return kBadTcpEndpointUrlInvalid;
  if (std::min(sendChunk_, othersChunk) < kLeastChunk) return kBadTcpNotEnoughResources;
  greeted_ = true;
  if (role_ == kClient) return kGood;
  Encoder out;
  out.u32(0).u32(othersChunk).u32(sendChunk_).u32(kMessageBytes).u32(kMostChunks);
  output += Frame(kAcknowledge, kFinal, out.bytes());
  return kGood;
}

Status Channel::unsealOpening(std::string_view frame, std::string& plain) {
  Decoder in(frame);
  in.raw(kFrameHeader + 4);
  const Policy* named = FindPolicy(in.view());
  const std::string_view sender = in.view(), thumbprint = in.view();
  if (!in.ok()) return kBadDecodingError;
  const bool learns = role_ == kServer && !open();
  if (learns && identity_ != nullptr && named == &kBasic256Sha256) policy = named;
  if (named != policy) return kBadSecurityPolicyRejected;
  if (!policy->secure()) {
    plain = in.rest();
    return kGood;
  }
  if (learns) peer = Certificate::Read(sender);
  if (thumbprint != identity_->certificate.thumbprint) return kBadSecurityChecksFailed;
  plain = identity_->key.decrypt(*policy, in.rest());
  const std::string signature = CutSignature(plain, peer.key.bytes());
  // The signature covers the clear header and the padding, so it is verified before Unpad()
  // shortens the text. Our key decides how wide the padding's length is, because the sender
  // encrypted for it.
  const bool good =
      peer.key.verify(*policy, std::string(frame.substr(0, in.position())) + plain, signature) &&
      Unpad(plain, identity_->key.bytes() > kLongKey);
  return good ? kGood : kBadSecurityChecksFailed;
}

Status Channel::unseal(std::string_view frame, std::string& plain, double now) {
  Decoder in(frame);
  in.raw(kSymmetricHeader - 4);
  const std::uint32_t named = in.u32();
  const std::optional<Token>& token = older_ && older_->id == named ? older_ : newest_;
  if (!in.ok() || !token || token->id != named || now > token->end)
    return kBadSecureChannelTokenUnknown;
  const bool encrypted = mode == SecurityMode::kSignAndEncrypt;
  plain = encrypted ? token->others.decrypt(in.rest()) : in.rest();
  if (policy->secure()) {
    const std::string signature = CutSignature(plain, policy->macBytes);
    const std::string right =
        token->others.sign(std::string(frame.substr(0, kSymmetricHeader)) + plain);
    if (signature.empty() || !SameSecret(signature, right) || (encrypted && !Unpad(plain, false)))
      return kBadSecurityChecksFailed;
  }
  // A chunk accepted under the newest token shows that the other side has it, so the older one
  // ends and send() switches over.
  if (&token == &newest_) older_.reset();
  return kGood;
}

Status Channel::assemble(Kind kind, char last, std::string_view plain,
                         std::optional<Message>& whole) {
  Decoder in(plain);
  const std::uint32_t number = in.u32(), requestId = in.u32();
  if (!in.ok()) return kBadDecodingError;
  // The first number may be anything. After 4294966500 comes 4294966501 or, because that lies
  // above kWrapsAbove, a fresh start below 1024. Far from the wrap, a repeated or skipped number
  // is refused.
  if (received_ && number != *received_ + 1 && !(*received_ >= kWrapsAbove && number < 1024))
    return kBadSequenceNumberInvalid;
  received_ = number;
  // Openings and closings are whole in one chunk and leave partial_ alone, so a renewal may arrive
  // between the chunks of a message.
  if (kind != kMessage) {
    whole = Message{kind, requestId, std::string(in.rest())};
    return kGood;
  }
  if (chunks_ > 0 && requestId != partial_.requestId) return kBadTcpMessageTypeInvalid;
  if (++chunks_ > kMostChunks || partial_.body.size() + in.rest().size() > takes)
    return kBadTcpMessageTooLarge;
  partial_.kind = kind;
  partial_.requestId = requestId;
  partial_.body += in.rest();
  if (last == kContinued) return kGood;
  // The top bit makes the status bad whatever was sent: a reason of 0 becomes 0x80000000 and can't
  // pass for kGood. The connection itself goes on.
  if (last == kAborted) partial_.aborted = in.u32() | 0x80000000;
  whole = std::exchange(partial_, {});
  chunks_ = 0;
  return kGood;
}

void Channel::addToken(std::uint32_t tokenId, double lifetime, std::string_view ownNonce,
                       std::string_view othersNonce, double now) {
  older_ = std::move(newest_);
  // unseal() looks at the older token first, so with equal numbers it would go on using the old
  // keys.
  if (older_ && older_->id == tokenId) older_.reset();
  // The nonces change places between the two sets of keys, so that our `own` matches the other
  // side's `others`. A lifetime of 600000 ends 750000 ms from now.
  newest_ = Token{tokenId, now + lifetime * kGrace, Keys(*policy, othersNonce, ownNonce),
                  Keys(*policy, ownNonce, othersNonce)};
}

std::size_t Channel::chunkRoom() const {
  const std::size_t room = sendChunk_ - kSymmetricHeader;
  if (mode != SecurityMode::kSignAndEncrypt) return room - kSequenceHeader - policy->macBytes;
  // Encrypted text fills whole blocks, and one byte goes to the padding's length. With chunks of
  // 65535, blocks of 16 and a MAC of 32, 65519 is cut to 65504, and taking off 8, 32 and 1 leaves
  // 65463.
  return room - room % Keys::kBlock - kSequenceHeader - policy->macBytes - 1;
}

std::size_t Channel::room() const {
  std::size_t most = kMessageBytes;
  if (sendBytes_ != 0) most = std::min<std::size_t>(most, sendBytes_);
  if (sendChunks_ != 0) most = std::min(most, sendChunks_ * chunkRoom());
  return most;
}

std::string Channel::sealOpening(std::string plain) const {
  Encoder clear;
  clear.u32(id).string(policy->uri);
  if (!policy->secure()) return Frame(kOpen, kFinal, clear.string("").string("").raw(plain).take());
  if (!peer.key.suits(*policy)) return {};
  clear.string(identity_->certificate.der).string(peer.thumbprint);
  const std::size_t block = peer.key.plainBytes(*policy), signature = identity_->key.bytes();
  Pad(plain, block, signature, peer.key.bytes() > kLongKey);
  // The signature covers the header, so the final length has to be known before anything is
  // encrypted. Each block grows to the size of the other side's key: 428 bytes in blocks of 214
  // become 512 with a key of 256 bytes.
  const std::size_t encrypted = (plain.size() + signature) / block * peer.key.bytes();
  const std::string head = Header(kOpen, kFinal, clear.size() + encrypted) + clear.bytes();
  plain += identity_->key.sign(*policy, head + plain);
  return head + peer.key.encrypt(*policy, plain);
}

std::string Channel::seal(Kind kind, char last, std::string plain, const Token& token) const {
  const bool encrypted = mode == SecurityMode::kSignAndEncrypt;
  // Padding comes first, because the length in the header counts it and the signature covers both.
  // Encryption comes last.
  if (encrypted) Pad(plain, Keys::kBlock, policy->macBytes, false);
  const std::string clear = Encoder().u32(id).u32(token.id).take();
  const std::string head =
      Header(kind, last, clear.size() + plain.size() + policy->macBytes) + clear;
  if (policy->secure()) plain += token.own.sign(head + plain);
  return head + (encrypted ? token.own.encrypt(plain) : plain);
}

bool Channel::send(Kind kind, std::uint32_t requestId, std::string_view body, double now) {
  if (!greeted_ || fault_ != kGood) return false;
  // Openings and messages draw on one counter, so the parts have to enter the output in the order
  // in which they were numbered.
  const auto numbered = [&](std::string_view part) {
    return Encoder().u32(++sent_).u32(requestId).raw(part).take();
  };
  if (kind == kOpen) {
    output += sealOpening(numbered(body));
    return true;
  }
  // Checked before the first part is numbered, so a body that is too long leaves neither bytes nor
  // a gap in the numbers.
  if (!newest_ || body.size() > room()) return false;
  // A server can't know that its answer with the new token has been read.
  const Token& token = role_ == kServer && older_ && now < older_->end ? *older_ : *newest_;
  // Runs at least once, so that an empty body still goes out as one final chunk.
  do {
    const std::string_view part = body.substr(0, chunkRoom());
    body.remove_prefix(part.size());
    output += seal(kind, body.empty() ? kFinal : kContinued, numbered(part), token);
  } while (!body.empty());
  return true;
}

}  // namespace ua
