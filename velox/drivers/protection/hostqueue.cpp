#include "drivers/protection/hostqueue.h"

#include "records/state.h"
#include "route/protection.h"

namespace protection {
namespace {

// Room for the longest record. A host that falls further behind loses what comes next.
constexpr std::size_t kMostWaiting = 70000;

// A host that isn't there holds up nobody.
bool AnyListIsFull() {
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int port = GetValidPort(i);
    if (GetProtectLink(port) != nullptr && SioParam[port].OpenFlag == kPortOpen &&
        ProtectListIsFull != nullptr && ProtectListIsFull(port))
      return true;
  }
  return false;
}

// Sends what the message holds now.
std::function<void()> Later(kit::ProtectMessage& message, int commid, int link) {
  const ByteWriter& body = message.body();
  return [commid, link, head = message.head,
          data = std::vector<BYTE>(body.data(), body.data() + body.size())] {
    kit::ProtectMessage copy(commid, link, 0, 0);
    copy.head = head;
    copy.body().bytes(data);
    copy.send();
  };
}

}  // namespace

void QueuedMessage::send() { queue_.post(HostQueue::kInTurn, Later(*this, from_, to_)); }

void HostQueue::send(HostMessage& message, Lane lane) {
  post(lane, Later(message, message.commid, HostMessage::kEveryLink));
}

void HostQueue::done(const HostMessage& message, Lane lane) {
  HostMessage end(message.commid, message.head);
  end.head.uFuncCode = PROTECT_DONE;
  send(end, lane);
}

void HostQueue::recordFrame(int commid, const PROTECTCONTENTHEAD& head,
                            kit::ProtectMessage::Place place, BYTE number, std::string_view name,
                            std::string_view data) {
  post(kInTurn, [=, file = std::string(name), bytes = std::vector<BYTE>(data.begin(), data.end())] {
    HostMessage(commid, head).recordFrame(place, number, file, bytes);
  });
}

void HostQueue::post(Lane lane, std::function<void()> send) {
  if (lanes_[lane].size() < kMostWaiting) lanes_[lane].push_back(std::move(send));
  flush();
}

void HostQueue::flush() {
  for (auto& lane : lanes_)
    for (; !lane.empty() && !AnyListIsFull(); lane.pop_front()) lane.front()();
}

}  // namespace protection
