#include "stacks/mms/association.h"

#include <algorithm>

#include "base/bytes.h"
#include "stacks/mms/pdu.h"

namespace mms {
namespace {

enum Spdu : std::uint8_t {
  kData = 1,
  kFinish = 9,
  kDisconnect = 10,
  kRefuse = 12,
  kConnect = 13,
  kAccept = 14,
  kAbort = 25,
};
constexpr std::uint8_t kCallingSelector = 0x33, kCalledSelector = 0x34, kUserData = 0xC1,
                       kLongUserData = 0xC2;
constexpr std::uint8_t kTokensAndData[] = {kData, 0, kData, 0};
constexpr std::uint8_t kVersion2Duplex[] = {5, 6, 0x13, 1, 0, 0x16, 1, 2, 0x14, 2, 0, 2};
constexpr std::uint8_t kUserAbort[] = {0x11, 1, 3};

constexpr std::uint8_t kAcseSyntax[] = {0x52, 1, 0, 1}, kMmsSyntax[] = {0x28, 0xCA, 0x22, 2, 1},
                       kMmsApplication[] = {0x28, 0xCA, 0x22, 2, 3}, kBer[] = {0x51, 1};

constexpr Tag kAarq = 0x60, kAare = 0x61, kRlrq = 0x62, kRlre = 0x63, kEncodedData = 0x61;
constexpr Tag kInitiateRequest = 0xA8, kInitiateResponse = 0xA9, kConcludeRequest = 0x8B,
              kConcludeResponse = 0x8C, kConcludeError = 0xAD;
constexpr std::size_t kLeastPdu = 128, kHeads = 1024;

// Arrays, structures, named variables, alternate access, named lists.
constexpr std::uint8_t kParameters[] = {5, 0xF1, 0};
// By their bits in ServicesSupported.
constexpr int kOwnServices[] = {0, 1, 2, 4, 5, 6, 11, 12, 13, 79, 83};
constexpr int kRelayedServices[] = {37, 46, 65, 67, 68, 72, 73, 74, 75, 76, 77};
constexpr int kServiceBits = 85;

// The session layer's units and their parameters alike: a code, a length, the contents.
Buffer Unit(std::uint8_t code, std::initializer_list<Bytes> parts) {
  Buffer body;
  for (const Bytes part : parts) Append(body, part);
  Buffer out{code};
  if (body.size() >= 0xFF) {
    out.push_back(0xFF);
    out.push_back(static_cast<std::uint8_t>(body.size() >> 8));
  }
  out.push_back(static_cast<std::uint8_t>(body.size()));
  Append(out, body);
  return out;
}

Bytes Contents(ByteReader& in) {
  const std::size_t length = in.u8();
  return in.bytes(length == 0xFF ? in.u16be() : length);
}

Bytes Parameter(Bytes parameters, std::uint8_t wanted) {
  for (ByteReader in(parameters); in.ok() && in.left() > 0;) {
    const std::uint8_t code = in.u8();
    const Bytes value = Contents(in);
    if (code == wanted || (wanted == kUserData && code == kLongUserData)) return value;
  }
  return {};
}

Buffer SessionSelector(std::uint8_t code, Bytes value) {
  return value.empty() ? Buffer{} : Unit(code, {value});
}

Buffer Optional(Tag tag, Bytes value) { return value.empty() ? Buffer{} : Wrap(tag, {value}); }

Buffer InContext(Tag tag, std::int64_t context, Bytes apdu) {
  return Wrap(tag, {Number(kIntegerTag, context), Wrap(0xA0, {apdu})});
}

Buffer UserData(std::int64_t context, Bytes apdu) {
  return Wrap(kEncodedData, {InContext(kSequence, context, apdu)});
}

// A presentation value or an external one: as a single type, or as octets.
Element ValueIn(const Element& holder) {
  const Element single = holder.child(0xA0);
  return single ? single.at(0) : Parse(holder.child(0x81).body);
}

Buffer ConnectPpdu(std::initializer_list<Bytes> parameters) {
  return Wrap(0x31, {Wrap(0xA0, {Number(0x80, 1)}), Wrap(0xA2, parameters)});
}

Buffer Titles(Tag tag, const Address& address) {
  if (address.title.empty()) return {};
  Buffer out = Wrap(tag, {Wrap(kOidTag, {address.title})});
  Append(out, Wrap(tag + 1, {Number(kIntegerTag, address.qualifier)}));
  return out;
}

Buffer Context(std::int64_t id, Bytes syntax) {
  return Wrap(kSequence, {Number(kIntegerTag, id), Wrap(kOidTag, {syntax}),
                          Wrap(kSequence, {Wrap(kOidTag, {kBer})})});
}

Buffer ApplicationContext() { return Wrap(0xA1, {Wrap(kOidTag, {kMmsApplication})}); }

}  // namespace

Association::Association(isotcp::Role role, Terms terms)
    : role_(role),
      terms_(std::move(terms)),
      transport_(role, {terms_.local.transport, terms_.remote.transport, terms_.tpduSize,
                        terms_.mostPdu + kHeads}) {}

Buffer Association::initiate(Tag tag) const {
  std::vector<bool> services(kServiceBits);
  for (const int service : kOwnServices) services[service] = true;
  for (const int service : kRelayedServices) services[service] = terms_.relays;
  const Buffer bits = Bits(services);
  return Wrap(
      tag,
      {Number(0x80, static_cast<std::int64_t>(terms_.mostPdu)), Number(0x81, terms_.outstanding),
       Number(0x82, calledOutstanding_), Number(0x83, terms_.nesting),
       Wrap(0xA4, {Number(0x80, 1), Wrap(0x81, {kParameters}), Wrap(0x82, {Parse(bits).body})})});
}

bool Association::agree(const Element& initiate) {
  if (const Element size = initiate.child(0x80)) {
    if (size.integer() < static_cast<std::int64_t>(kLeastPdu)) return false;
    terms_.mostPdu = std::min(terms_.mostPdu, static_cast<std::size_t>(size.integer()));
  }
  const auto lower = [&initiate](int& own, Tag tag) {
    if (const Element theirs = initiate.child(tag))
      own = static_cast<int>(std::clamp<std::int64_t>(theirs.integer(), 1, std::max(own, 1)));
  };
  lower(terms_.outstanding, 0x81);
  lower(calledOutstanding_, 0x82);
  lower(terms_.nesting, 0x83);
  return true;
}

void Association::call() {
  const Address &local = terms_.local, &remote = terms_.remote;
  const Buffer aarq =
      Wrap(kAarq, {ApplicationContext(), Titles(0xA2, remote), Titles(0xA6, local),
                   Wrap(0xBE, {InContext(0x28, mmsContext_, initiate(kInitiateRequest))})});
  const Buffer ppdu = ConnectPpdu(
      {Optional(0x81, local.presentation), Optional(0x82, remote.presentation),
       Wrap(0xA4, {Context(acseContext_, kAcseSyntax), Context(mmsContext_, kMmsSyntax)}),
       UserData(acseContext_, aarq)});
  transport_.send(
      Unit(kConnect, {kVersion2Duplex, SessionSelector(kCallingSelector, local.session),
                      SessionSelector(kCalledSelector, remote.session), Unit(kUserData, {ppdu})}));
  state_ = State::kInitiating;
}

// The caller chooses the numbers of the two contexts.
Buffer Association::acceptContexts(const Element& proposed) {
  acseContext_ = mmsContext_ = -1;
  Buffer results;
  for (const Element& context : proposed.children()) {
    const Bytes syntax = context.child(kOidTag).body;
    std::int64_t* own = std::ranges::equal(syntax, kAcseSyntax)  ? &acseContext_
                        : std::ranges::equal(syntax, kMmsSyntax) ? &mmsContext_
                                                                 : nullptr;
    if (own != nullptr) *own = context.child(kIntegerTag).integer();
    Append(results, own != nullptr ? Wrap(kSequence, {Number(0x80, 0), Wrap(0x81, {kBer})})
                                   : Wrap(kSequence, {Number(0x80, 2), Number(0x82, 1)}));
  }
  return Wrap(0xA5, {results});
}

void Association::answerCall(Bytes parameters) {
  constexpr std::size_t kMostContexts = 200, kMostSelector = 16;  // bytes
  const Element normal = Parse(Parameter(parameters, kUserData)).child(0xA2);
  const Buffer results = acceptContexts(normal.child(0xA4));
  const Element aarq = ValueIn(normal.child(kEncodedData).at(0));
  const Element request = ValueIn(aarq.child(0xBE).at(0));
  const Bytes session = Parameter(parameters, kCalledSelector);
  const Bytes presentation = normal.child(0x82).body;
  if (acseContext_ < 0 || mmsContext_ < 0 || results.size() > kMostContexts ||
      std::max(session.size(), presentation.size()) > kMostSelector || aarq.tag != kAarq ||
      request.tag != kInitiateRequest || !agree(request))
    return abort("the call asks for no MMS association");

  const Buffer aare =
      Wrap(kAare, {ApplicationContext(), Wrap(0xA2, {Number(kIntegerTag, 0)}),
                   Wrap(0xA3, {Wrap(0xA1, {Number(kIntegerTag, 0)})}), Titles(0xA4, terms_.local),
                   Wrap(0xBE, {InContext(0x28, mmsContext_, initiate(kInitiateResponse))})});
  const Buffer ppdu =
      ConnectPpdu({Optional(0x83, presentation), results, UserData(acseContext_, aare)});
  transport_.send(Unit(kAccept, {kVersion2Duplex, SessionSelector(kCalledSelector, session),
                                 Unit(kUserData, {ppdu})}));
  state_ = State::kOpen;
}

void Association::takeAnswer(Bytes parameters) {
  const Element normal = Parse(Parameter(parameters, kUserData)).child(0xA2);
  const Element aare = ValueIn(normal.child(kEncodedData).at(0));
  const Element response = ValueIn(aare.child(0xBE).at(0));
  if (aare.tag != kAare || aare.child(0xA2).at(0).integer() != 0 ||
      response.tag != kInitiateResponse || !agree(response))
    return close("the association is refused");
  state_ = State::kOpen;
}

Element Association::takeData(Bytes ppdu) {
  constexpr int kInvalidPdu = 1;
  const Element holder = Parse(ppdu).at(0);
  const Element pdu = ValueIn(holder);
  const bool called = role_ == isotcp::Role::kCalled;
  if (!pdu || holder.child(kIntegerTag).integer() != mmsContext_) {
    send(Wrap(kReject, {Number(0x85, kInvalidPdu)}));
  } else if (pdu.tag == kConcludeRequest) {
    send(Wrap(kConcludeResponse));
    state_ = State::kConcluded;
  } else if (pdu.tag == kConcludeResponse && !called) {
    transport_.send(
        Unit(kFinish, {Unit(kUserData, {UserData(acseContext_, Wrap(kRlrq, {Number(0x80, 0)}))})}));
  } else if (pdu.tag == kConcludeError && !called) {
    abort("the peer won't conclude");
  } else if (open()) {
    return pdu;
  }
  return {};
}

Element Association::take(Bytes spdu) {
  ByteReader in(spdu);
  const std::uint8_t code = in.u8();
  const Bytes parameters = Contents(in);
  const bool called = role_ == isotcp::Role::kCalled;
  if (code == kAbort || code == kRefuse || code == kDisconnect) {
    close(code == kAbort    ? "the peer has aborted"
          : code == kRefuse ? "the association is refused"
                            : "released");
  } else if (state_ == State::kInitiating) {
    if (code != (called ? kConnect : kAccept))
      close("the session doesn't begin with its connect");
    else
      called ? answerCall(parameters) : takeAnswer(parameters);
  } else if (code == kFinish) {
    transport_.send(Unit(
        kDisconnect, {Unit(kUserData, {UserData(acseContext_, Wrap(kRlre, {Number(0x80, 0)}))})}));
    close("released");
  } else if (code == kData && in.u8() == kData) {
    Contents(in);
    return takeData(in.bytes(in.left()));
  }
  return {};
}

Element Association::next() {
  while (!closed()) {
    const auto message = transport_.next();
    if (transport_.state() == isotcp::State::kClosed) close(transport_.whyClosed());
    if (state_ == State::kTransport && transport_.state() == isotcp::State::kOpen) {
      state_ = State::kInitiating;
      if (role_ == isotcp::Role::kCalling) call();
    }
    if (!message) break;
    if (const Element pdu = take(*message)) return pdu;
  }
  return {};
}

bool Association::send(Bytes pdu) {
  if (!open() || pdu.size() > terms_.mostPdu) return false;
  Buffer spdu = Copy(kTokensAndData);
  Append(spdu, UserData(mmsContext_, pdu));
  return transport_.send(spdu);
}

void Association::conclude() {
  if (send(Wrap(kConcludeRequest)))
    state_ = State::kConcluded;
  else
    abort("released");
}

void Association::abort(const char* why) {
  if (closed()) return;
  transport_.send(Unit(kAbort, {kUserAbort}));
  close(why);
}

void Association::close(const char* why) {
  state_ = State::kClosed;
  why_ = why;
}

}  // namespace mms
