// Who waits for a control. Each order is kept, with whoever gave it, until he has been told how it
// has ended: once, done or failed.
//
//     const unsigned order = Asks(port, owner, command);  // before the driver hears of it
//     Ended(port, {control, step, operation}, true);      // the driver's word on that order
//
// A driver names the order that it speaks of: control, step and direction, and which of several
// alike, for one may be refused while another is under way. What it needn't mind:
// - A second word on an order is ignored, and so is one on an order that nobody has given.
// - When the time of a control is over (m_iTimeOut of its port, 10 s) without a word, its asker is
//   told "failed".
// - A refused selection selects nothing, and the port is free for the next one at once.
#pragma once

#include "records/commands.h"

struct ControlOrder {
  int control;         // as the port's driver counts
  int step;            // 1 or 4 select, 3 or 6 cancel, others execute
  int operation;       // 1 closes, anything else opens
  unsigned given = 0;  // OrderInHand::Now() when its driver got it; 0: the first one that fits
};

// The command says who asks, as ProvYkYtMsg does: a forwarding port and its number, or the session
// of the tool in place of the port, from 1. `owner` is the port that it was given for: a pair's
// master port. Two channels that get one control share its number, and one answer goes back: that
// it is done, or that neither did it. 0, and it is refused, when too many are under way.
unsigned Asks(int port, int owner, const PROV_YKYT_DEF& command, unsigned twin = 0);
unsigned LastAsked();  // names the order itself, which that number may share with others

// While a driver is called with an order.
class OrderInHand {
 public:
  explicit OrderInHand(unsigned given);
  ~OrderInHand();
  OrderInHand(const OrderInHand&) = delete;
  OrderInHand& operator=(const OrderInHand&) = delete;
  static unsigned Now();

 private:
  unsigned before_;
};

// Tells who asks that his order won't be given.
void RefuseOrder(int port, const PROV_YKYT_DEF& command);
// False when nobody waits for it. Some drivers word every refusal alike: that one isn't exact, and
// goes to whom it fits best.
bool Ended(int port, const ControlOrder& order, bool done, bool exact = true);
// The device has begun and needs so many seconds more, as slow disconnectors do.
void Prolong(int port, const ControlOrder& order, double seconds);
bool IsRefused(unsigned order);
// Asked when it is about to leave. Of two channels the other one may have carried it out, or what
// it chooses for: its own copy mustn't leave any more then, for the breaker may have tripped since.
bool OrderMayLeave(unsigned given);
// The same asker has said the same before.
bool Repeats(unsigned given, unsigned earlier);
// It isn't carried out besides an earlier one that it repeats: he hears how that ends.
void WaitsFor(unsigned given, unsigned earlier);
// Tells those whose time is over. On every tick of the main loop.
void ExpireControls();

// The selection on that port that waits for its execution, or null. It is the last order there, for
// devices forget a selection when another command comes.
const PROV_YKYT_DEF* SelectionOn(int port);

// For the bench: it begins anew, and how many refusals drivers have told, also when nobody waited.
void ForgetControls();
unsigned RefusedControls();
