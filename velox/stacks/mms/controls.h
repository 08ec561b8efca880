// The server's side of the four control models (IEC 61850-7-2, clause 20), for objects that are
// switched on and off.
//
// With normal security, the answer to Oper waits for the plant's. With enhanced security it only
// says that the command is under way, and a CommandTermination tells how it ended. A refusal is
// explained by a LastApplError that goes ahead of it.
#pragma once

#include "stacks/mms/plant.h"

namespace mms {

ControlModel ControlModelOf(const Node& object);
double SelectionSeconds(const Node& object);  // how long a selection holds

class Controls {
 public:
  explicit Controls(Plant& plant) : plant_(plant) {}

  std::function<void(const std::vector<Change>&)> update;  // stSeld, origin and ctlNum

  Buffer select(const std::shared_ptr<Peer>& peer, Node& object, double now);  // a Read of SBO
  void write(const std::shared_ptr<Peer>& peer, Node& service, const Element& value, double now,
             Done<Access> done);
  void tick(double now);

 private:
  struct State {
    std::shared_ptr<Peer> selectedBy;
    double since = 0;
    bool on = false;
    bool busy = false;  // the plant has yet to answer
  };
  // One write of SBOw, Oper or Cancel.
  struct Order {
    std::shared_ptr<Peer> peer;
    Node* service;
    Buffer value;
    Done<Access> done;

    Node& object() const { return *service->parent; }
    Element part(std::string_view name) const;
    bool on() const { return part("ctlVal").boolean(); }
    Buffer lastError(Cause cause) const;
    void answer(Cause cause) const;
  };

  Cause objection(const Order& order) const;
  void selectWithValue(const Order& order, double now);
  void operate(const Order& order);
  void cancel(const Order& order);
  void terminate(const Order& order, Cause cause);
  void setSelected(const Node& object, std::shared_ptr<Peer> peer);
  void giveUp(const Node& object);

  Plant& plant_;
  std::map<const Node*, State> states_;
  std::vector<std::pair<std::shared_ptr<Peer>, Buffer>> terminations_;  // behind the answers
};

}  // namespace mms
