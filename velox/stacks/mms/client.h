// The calling side of an association: requests with their answers, and what comes unasked.
//
//     client.ask(ReadRequest(variable), [](const Reply& reply) { Use(reply.values()); });
//     client.serve(now);  // after bytes came, and now and then
//
// Every request is answered once, inside serve(). When the association ends, those that are left
// get a reply without a pdu. A device that doesn't answer in time loses its association.
#pragma once

#include <deque>

#include "stacks/mms/association.h"
#include "stacks/mms/model.h"

namespace mms {

class Client {
 public:
  // `heartbeat`: after so many seconds of silence the device is asked who it is; 0: never.
  Client(Terms terms, double timeOut, double heartbeat, double now);

  Association association;
  std::function<void(const Element& pdu)> onUnconfirmed;
  // False: it is rejected. Else its answer is sent through the association.
  std::function<bool(std::uint32_t invokeId, const Element& service)> onRequest;

  // A request that couldn't leave within `patience` seconds doesn't leave at all.
  void ask(Buffer service, OnReply done, std::optional<double> patience = std::nullopt);
  void serve(double now);
  std::size_t waiting() const { return queued_.size() + sent_.size(); }
  bool couldSend() const;  // more than the last `serve` has sent

 private:
  struct Request {
    Buffer service;
    OnReply done;
    double since;
    std::optional<double> patience;
  };
  void take(const Element& pdu);
  void takeRequest(const Element& pdu);
  void sendQueued();

  double timeOut_, heartbeat_;
  double now_, heard_;
  std::uint32_t lastId_ = 0;
  std::deque<Request> queued_;
  std::map<std::uint32_t, Request> sent_;
};

// A report, or one of its segments. It looks into the message.
struct Report {
  struct Item {
    std::size_t place;  // in the data set
    Element value;
    std::uint32_t reasons = 0;  // why it is told, as triggers; 0: the block doesn't say
  };
  std::string id, dataSet;  // the latter may be left out
  std::optional<double> time;
  Bytes entryId;
  bool overflow = false;
  std::size_t members = 0;
  std::vector<Item> items;

  static std::optional<Report> Read(const Element& pdu);
};

// A CommandTermination, or a LastApplError on its own.
struct ControlNews {
  std::string reference;  // of the Oper, SBOw or Cancel
  bool terminated = false;
  std::optional<int> cause;  // it has failed

  static std::optional<ControlNews> Read(const Element& pdu);
};

}  // namespace mms
