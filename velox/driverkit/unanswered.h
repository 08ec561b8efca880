// Modbus doesn't say which request a reply answers. One that a slow device gives to an earlier
// request would pass for other registers, or for a breaker's confirmation. So requests that went
// unanswered are remembered; while there are none, no reply is questioned.
#pragma once

#include <bitset>
#include <vector>

#include "driverkit/values.h"

namespace kit {

// What a reply may show of its request.
struct MODBUSASKED {
  BYTE function = 0;
  WORD address = 0;  // of its first register
  WORD count = 0;    // of registers or bits, where the frame is a plain request
};

// The unanswered requests of one device. It answers in their order, or not at all.
class UnansweredRequests {
 public:
  void add(const MODBUSASKED& request);
  // The reply, from its address on, looks more like the answer to one of them than to `pending`.
  bool claims(const MODBUSASKED& pending, Bytes reply) const;
  // A reply has come: what it answers or passes over isn't waited for any more.
  void heard(const MODBUSASKED& pending, Bytes reply);
  void clear() { requests_.clear(); }

 private:
  std::vector<MODBUSASKED> requests_;
};

// The number in the TCP header of requests: 0 until one goes unanswered. Some devices answer with
// 0 whatever they are sent, so no number is demanded of a reply, and each is refused only once.
class Transactions {
 public:
  WORD current() const { return current_; }
  void unanswered() {
    overdue_.set(current_);
    overdue_.reset(++current_);
  }
  bool takeOverdue(WORD number) {
    const bool overdue = overdue_[number];
    overdue_.reset(number);
    return overdue;
  }

 private:
  WORD current_ = 0;
  std::bitset<0x10000> overdue_;
};

}  // namespace kit
