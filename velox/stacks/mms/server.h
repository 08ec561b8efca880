// The IEC 61850 server of one model: browsing, reading and writing, data sets, reports and the
// four control models. It sees neither sockets nor points:
//
//     const auto peer = server.accept();
//     peer->association.transport().receive(bytes);
//     server.serve(peer, now);             // answers wait in the transport's output
//     server.update({{stVal, on}}, now);   // the plant has changed
//     server.tick(now);                    // reports leave, selections end
//
// Whatever must reach a device goes to the Plant, which answers when it knows.
#pragma once

#include "stacks/mms/controls.h"
#include "stacks/mms/reports.h"

namespace mms {

class Server {
 public:
  Server(Model& model, Plant& plant, Terms terms);

  std::shared_ptr<Peer> accept();
  void serve(const std::shared_ptr<Peer>& peer, double now);
  void leave(Peer& peer);  // its connection is gone

  // `event`: a device has told that the first one has changed, and not only what stands there.
  void update(const std::vector<Change>& changes, double now, bool event = false);
  void tick(double now);
  // Another server has told them.
  void forgetReports(double after, double until) { reports_.forget(after, until); }

 private:
  struct Job;  // a Read or Write, variable by variable
  using OnResult = std::function<void(Bytes)>;

  void request(const std::shared_ptr<Peer>& peer, const Element& pdu);
  void begin(const std::shared_ptr<Peer>& peer, const Element& service, OnReply answer);
  void work(const std::shared_ptr<Job>& job);
  void access(const Job& job, const OnResult& done);
  void write(const std::shared_ptr<Peer>& peer, Node& node, const Element& value,
             Done<Access> done);

  // directory.cpp
  Reply answerAtOnce(Peer& peer, const Element& service);
  Reply nameList(Peer& peer, const Element& request);
  Reply listAttributes(Peer& peer, const Element& request);
  Reply defineList(Peer& peer, const Element& request);
  Reply deleteLists(Peer& peer, const Element& request);
  const std::vector<std::string>& variablesOf(const Node& device);

  Model& model_;
  Plant& plant_;
  Terms terms_;
  Reports reports_;
  Controls controls_;
  std::map<const Node*, std::vector<std::string>> variables_;  // sorted, once they were asked for
  double now_ = 0;
};

}  // namespace mms
