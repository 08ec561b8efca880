// A relay's messages for every protection host, in their order. A link takes one message a tick
// and drops what its list has no room for, while a relay delivers hundreds of settings or samples
// in a moment: they wait here as long as a connected host's list is full.
//
//     protection::QueuedMessage list(port.toHost, commid, head);
//     list.values(kind, first);
//     list.number(first, 0.5f);
//     list.send();
//     list.done();              // the head alone, with "done"
//
//     port.toHost.flush();      // on every tick
#pragma once

#include <deque>
#include <functional>
#include <string>

#include "driverkit/messages/protectmsg.h"

namespace protection {

class HostQueue {
 public:
  enum Lane { kUrgent, kInTurn };  // an event doesn't wait for a record

  void flush();
  bool empty() const { return lanes_[kUrgent].empty() && lanes_[kInTurn].empty(); }

 private:
  friend class QueuedMessage;
  void post(Lane lane, std::function<void()> send);

  std::deque<std::function<void()>> lanes_[2];
};

// For one link or for all. Whatever it sends waits its turn in the queue, also the parts into
// which a long list or a file splits itself.
class QueuedMessage : public kit::ProtectMessage {
 public:
  QueuedMessage(HostQueue& queue, int commid, int link, DWORD address, DWORD function)
      : ProtectMessage(commid, link, address, function), queue_(queue), from_(commid), to_(link) {}
  QueuedMessage(HostQueue& queue, int commid, const PROTECTCONTENTHEAD& content,
                HostQueue::Lane lane = HostQueue::kInTurn)
      : QueuedMessage(queue, commid, kEveryLink, 0, 0) {
    head = content;
    lane_ = lane;
  }
  void send() override;
  void done();

 private:
  HostQueue& queue_;
  int from_;
  int to_;
  HostQueue::Lane lane_ = HostQueue::kInTurn;
};

}  // namespace protection
