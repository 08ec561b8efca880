// Remote controls that travel as generic writes of IEC 60870-5-103, each from its order to the
// relay's word on it. An answer names no order, only the entry and the state that were written, and
// it may come late or twice: then it mustn't pass for the answer to the next order.
//
//     port.orders.add(mark, control, asdu);                    // queued
//     port.orders.leaves(mark, now);                           // in SendNext
//     if (const auto answer = port.orders.answered(asdu, word, now))
//       kit::Ended(commid, answer->order.control, answer->done);
//     if (const auto control = port.orders.lost(mark)) kit::Ended(commid, *control, false);
//
// Marks are those of the port's kit::ControlsUnderWay.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "driverkit/controls/underway.h"
#include "stacks/iec103/generic.h"

namespace protection {

// What a data set of an answer says of a control.
struct ControlWord {
  BYTE group = 0;
  BYTE entry = 0;
  BYTE type = 0;               // of its data
  BYTE raw = 0;                // the state as it stands there
  std::optional<bool> closed;  // nothing: neither open nor closed
};

class ControlOrders {
 public:
  struct Order {
    kit::Control control;
    iec103::Octets asdu;  // as it is written, with one data set of one byte
    // One that was told as failed is late: its answer may still come.
    enum State : BYTE { kOver, kWaits, kSent, kLate } state = kOver;
    int relay = 0;     // where an ASDU's address may be several relays'
    double since = 0;  // it has left
  };
  struct Answer {
    Order order;
    BYTE mark = 0;
    bool done = false;
  };

  void add(BYTE mark, const kit::Control& control, iec103::Octets asdu, int relay = 0) {
    orders_[mark] = {control, std::move(asdu), Order::kWaits, relay};
  }
  void leaves(BYTE mark, double now);
  bool sent(BYTE mark) const { return orders_[mark].state == Order::kSent; }

  // The order that a relay's answer ends, once. `word` is null when it has no data sets. Nothing
  // for the answer to an order that has been told, and for what is no answer.
  std::optional<Answer> answered(const iec103::Asdu& answer, const ControlWord* word, double now,
                                 int relay = 0);

  // What has to be told as failed: one that won't leave, or stayed without an answer, and all when
  // the connection has ended.
  std::optional<kit::Control> lost(BYTE mark);
  std::vector<kit::Control> cut();
  // A control is cancelled: what has waited for its turn doesn't leave any more, and has failed.
  void cancel(int number, kit::ControlsUnderWay& underWay);

 private:
  std::array<Order, 256> orders_;
};

// Whether this is a relay's word on a write of that kind, and not an event or what a poll brings.
bool AnswersWrite(const iec103::Asdu& asdu, BYTE inf);

}  // namespace protection
