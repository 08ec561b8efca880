// An MMS association on one TCP connection: transport, session, presentation and ACSE, Initiate
// and Conclude. Above it there are only MMS messages.
//
//     association.transport().receive(bytes);
//     while (const Element pdu = association.next()) ...
//     association.send(pdu);  // then write transport().output() to the socket
#pragma once

#include "stacks/mms/ber.h"

namespace mms {

struct Address {
  Buffer title;  // an object identifier's contents; empty: neither it nor the qualifier is sent
  int qualifier = 0;
  Buffer presentation{0, 0, 0, 1}, session{0, 1}, transport{0, 1};
  bool operator==(const Address&) const = default;
};

struct Terms {
  Address local, remote;  // the called side answers to whatever it is called
  std::size_t tpduSize = 1024;
  std::size_t mostPdu = 65000;
  int outstanding = 5;  // requests that may wait for their answers
  int nesting = 10;
  bool relays = false;  // files and journals are offered, too
};

class Association {
 public:
  Association(isotcp::Role role, Terms terms);

  isotcp::Connection& transport() { return transport_; }
  bool open() const { return state_ == State::kOpen; }
  bool closed() const { return state_ == State::kClosed; }  // output may still wait to leave
  const char* whyClosed() const { return why_; }
  const Terms& terms() const { return terms_; }  // as agreed, once it is open

  Element next();  // valid until the next call
  bool send(Bytes pdu);
  void conclude();
  void abort(const char* why);

 private:
  enum class State { kTransport, kInitiating, kOpen, kConcluded, kClosed };

  Element take(Bytes spdu);
  Element takeData(Bytes ppdu);
  void call();
  void answerCall(Bytes parameters);
  void takeAnswer(Bytes parameters);
  Buffer acceptContexts(const Element& proposed);
  Buffer initiate(Tag tag) const;
  bool agree(const Element& initiate);
  void close(const char* why);

  isotcp::Role role_;
  Terms terms_;
  isotcp::Connection transport_;
  int calledOutstanding_ = terms_.outstanding;  // the same for the called side's requests
  State state_ = State::kTransport;
  const char* why_ = "";
  std::int64_t acseContext_ = 1, mmsContext_ = 3;
};

}  // namespace mms
