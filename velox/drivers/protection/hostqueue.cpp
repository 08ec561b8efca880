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

}  // namespace

void QueuedMessage::send() {
  queue_.post(lane_, [from = from_, to = to_, head = head,
                      data = std::vector<BYTE>(body().data(), body().data() + body().size())] {
    kit::ProtectMessage copy(from, to, 0, 0);
    copy.head = head;
    copy.body().bytes(data);
    copy.send();
  });
}

void QueuedMessage::done() {
  QueuedMessage end(queue_, from_, to_, 0, 0);
  end.head = head;
  end.head.uFuncCode = PROTECT_DONE;
  end.lane_ = lane_;
  end.send();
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
