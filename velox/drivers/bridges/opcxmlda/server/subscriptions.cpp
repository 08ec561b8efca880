// A device's ten subscriptions. One whose client has gone stays until another one needs its place.
//
// A refresh of all items waits for the change flag of a forwarding point, which the first one to
// answer clears for everybody. A refresh of the changed items can't go by that: it compares with
// what its own subscription was told last. Who hasn't acknowledged that a second later hears all
// items once. So does who comes back later than his ping rate: a proxy acknowledges what its client
// never gets.
#include <algorithm>
#include <set>

#include "base/lock.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/source.h"
#include "drivers/bridges/opcxmlda/server/port.h"
#include "point/pointimage_kinds.h"
#include "point/tables.h"
#include "records/state.h"

namespace xmlda::server {
namespace {

using namespace std::chrono_literals;
using Subscribed = OPCXMLDASERVER_SUBSCRIPTION_INFO;

constexpr auto kStep = 50ms;
constexpr std::size_t kMostItems = 10'000;
constexpr std::size_t kAtOnce = 200;  // items that are looked at under one lock
constexpr auto kLongestHold = 10s, kLongestWait = 100s;
// In seconds. Ten others may each keep a client waiting for two.
constexpr double kLate = 20;
constexpr double kTimersLate = 1;  // a client's timer starts when it has our answer

std::optional<std::string> Kept(const char* text) {
  return text != nullptr ? std::optional<std::string>(text) : std::nullopt;
}
const char* Given(const std::optional<std::string>& text) { return text ? text->c_str() : nullptr; }

// All but the waits and the handlers run under the lock.

Subscription* Find(Device& device, std::string_view handle) {
  auto& slots = device.dblServerSubscribeData;
  const auto slot = std::ranges::find(slots, handle, &Subscription::ServerSubHandle);
  return slot != slots.end() ? &*slot : nullptr;
}

// A free slot, or else that of the client who is most overdue.
Subscription* FindPlace(Device& device) {
  if (Subscription* free = Find(device, "")) return free;
  Subscription& slot =
      *std::ranges::min_element(device.dblServerSubscribeData, {}, &Subscription::due);
  return TimeEx2() > slot.due() + kLate ? &slot : nullptr;
}

std::string NewHandle() {
  static std::time_t last;
  static unsigned again;
  const std::time_t now = Now();
  const std::string handle = Format("S%lld", static_cast<long long>(now));
  if (now <= last) return handle + Format("_%u", ++again);
  last = now;
  return handle;
}

// Whether the item's forwarding point is marked as changed; `clear` takes the mark away.
bool ChangeFlag(const Device& device, const Item& item, bool clear) {
  if (item.kind == nullptr || item.position < 0 ||
      item.position >= kit::ServedCount(device.commid, item.kind->points))
    return false;
  const int master = SioParam[device.commid].MasterPort;
  const auto& tables = *SioParam[IsForwarding(master) ? master : device.commid].m_psVelox;
  const auto flag = [&](auto* table) {
    const bool changed = table[item.position].ChangeFlag != 0;
    if (clear) table[item.position].ChangeFlag = 0;
    return changed;
  };
  const PNT_KIND kind = item.kind->points;
  if (kind == PNT_DI) return flag(ProvDiTable(tables));
  if (kind == PNT_PI) return flag(ProvPiTable(tables));
  return kind != PNT_FIX && flag(kind == PNT_AI ? ProvAiTable(tables) : ProvSamTable(tables));
}

bool HasChanged(const Device& device, const Subscribed& subscribed, bool all) {
  const auto& item = subscribed.item;
  if (!all) return !subscribed.reported || (item && item->read() != subscribed.shown);
  if (!subscribed.reported && subscribed.shown) return true;  // an answer was lost
  return item && item->kind && (item->kind->points == PNT_FIX || ChangeFlag(device, *item, false));
}

class Refresh {
 public:
  Refresh(Engine& engine, Device& device, const _ns1__SubscriptionPolledRefresh& request)
      : engine_(engine), device_(device), request_(request) {
    const double asked = TimeEx2() - engine.waited();
    const VeloxLock lock;
    for (const std::string& handle : request.ServerSubHandles) {
      Subscription* subscription = handle.empty() ? nullptr : Find(device, handle);
      if (subscription == nullptr || !open_.insert(handle).second) continue;
      if (asked > subscription->polled + subscription->pingRate + kTimersLate)
        for (Subscribed& item : subscription->items) item.reported = false;
    }
    ping();
  }

  // False for a handle that nobody has. One that is named twice is answered once.
  bool serve(const std::string& handle, _ns1__SubscriptionPolledRefreshResponse& response) {
    if (!open_.contains(handle)) return false;
    if (!served_.insert(handle).second) return true;
    const std::time_t* hold = request_.HoldTime;
    wait(kLongestHold, [hold] { return hold == nullptr || Now() >= *hold; });
    wait(std::min<std::chrono::seconds>(request_.WaitTime / 1000 * 1s, kLongestWait),
         [&] { return anyChanged(handle); });
    if (engine_.callerHasGone()) return true;  // the changes wait for its next refresh
    const bool found = answer(handle, response);
    const VeloxLock lock;
    ping();
    Subscription* subscription = Find(device_, handle);
    if (subscription != nullptr && (!subscription->line || subscription->line->isHeard()))
      subscription->line = engine_.line();
    return found;
  }

 private:
  // The time that a client waits for us isn't its silence. Nor is what it hasn't heard told.
  void ping() {
    for (const std::string& handle : open_) {
      Subscription* subscription = Find(device_, handle);
      if (subscription == nullptr) continue;
      subscription->polled = TimeEx2();
      if (!subscription->line || !subscription->line->isLost()) continue;
      for (Subscribed& item : subscription->items) item.reported = false;
      subscription->line = nullptr;
    }
  }

  // It keeps others out for no longer than a silent caller does.
  bool mayWait() const { return Clock::now() < began_ + engine_.patience || !engine_.othersCall(); }

  template <class Over>
  void wait(std::chrono::seconds longest, Over&& over) {
    const auto end = Clock::now() + longest;
    while (Clock::now() < end && mayWait() && !over() && !engine_.callerHasGone() &&
           engine_.stop.sleep(kStep)) {
      const VeloxLock lock;
      if (IsPassiveUnit()) return engine_.hangUp();  // the client is to ask the twin
      ping();
    }
  }

  // Calls `visit` for each item until that gives false, and lets the others have the lock now and
  // then. False when the subscription has gone.
  template <class Visit>
  bool each(const std::string& handle, Visit&& visit) {
    for (std::size_t next = 0;;) {
      {
        const VeloxLock lock;
        Subscription* subscription = Find(device_, handle);
        if (subscription == nullptr) return false;
        auto& items = subscription->items;
        for (const std::size_t end = std::min(next + kAtOnce, items.size()); next < end; ++next)
          if (!visit(items[next])) return true;
        if (next == items.size()) return true;
      }
      engine_.stop.sleep(1ms);
    }
  }

  bool anyChanged(const std::string& handle) {
    bool changed = false;
    const bool found = each(handle, [&](const Subscribed& item) {
      return !(changed = HasChanged(device_, item, request_.ReturnAllItems));
    });
    return changed || !found;
  }

  bool answer(const std::string& handle, _ns1__SubscriptionPolledRefreshResponse& response) {
    ns1__SubscribePolledRefreshReplyItemList list;
    if (!request_.ReturnAllItems) list.SubscriptionHandle = engine_.text(handle);
    const bool found = each(handle, [&](Subscribed& one) {
      if (!request_.ReturnAllItems && !HasChanged(device_, one, false)) return true;
      list.Items.push_back(
          Answer(engine_, Given(one.itemName), Given(one.ItemPath), Given(one.ClientItemHandle)));
      one.reported = true;
      if (one.item) {
        one.shown = one.item->read();
        ChangeFlag(device_, *one.item, true);
      }
      return true;
    });
    if (found && !list.Items.empty()) response.RItemList.push_back(std::move(list));
    return found;
  }

  Engine& engine_;
  Device& device_;
  const _ns1__SubscriptionPolledRefresh& request_;
  const Clock::time_point began_ = Clock::now();
  std::set<std::string> open_, served_;
};

}  // namespace

int Subscribe(soap* context, _ns1__Subscribe& request, _ns1__SubscribeResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  if (request.ItemList == nullptr || request.ItemList->Items.empty() ||
      request.ItemList->Items.size() > kMostItems)
    return kRefused;
  Engine& engine = Engine::Of(context);
  if (engine.callerHasGone()) return SOAP_EOF;  // nobody would ever ask for it
  response.SubscribeResult = ReplyHeader(engine, request.Options);
  Subscription subscription{.pingRate = request.SubscriptionPingRate > 0
                                            ? request.SubscriptionPingRate / 1000.0
                                            : kOwnPingRate};
  for (const ns1__SubscribeRequestItem& item : request.ItemList->Items)
    subscription.items.push_back({Kept(item.ItemPath), Kept(item.ItemName),
                                  Kept(item.ClientItemHandle), Item::Parse(item.ItemName)});
  const VeloxLock lock;
  Subscription* slot = FindPlace(*device);
  if (slot == nullptr) return kRefused;
  *slot = std::move(subscription);
  slot->ServerSubHandle = NewHandle();
  slot->polled = TimeEx2();
  response.ServerSubHandle = engine.text(slot->ServerSubHandle);
  response.RItemList = soap_new_ns1__SubscribeReplyItemList(context);
  response.SubscribeResult->ReplyTime = Now();
  return SOAP_OK;
}

int SubscriptionPolledRefresh(soap* context, _ns1__SubscriptionPolledRefresh& request,
                              _ns1__SubscriptionPolledRefreshResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  Engine& engine = Engine::Of(context);
  response.SubscriptionPolledRefreshResult = ReplyHeader(engine, request.Options);
  Refresh refresh(engine, *device, request);
  for (const std::string& handle : request.ServerSubHandles)
    if (!refresh.serve(handle, response))
      response.InvalidServerSubHandles.push_back(engine.copy(handle.c_str()));
  response.SubscriptionPolledRefreshResult->ReplyTime = Now();
  return SOAP_OK;
}

int SubscriptionCancel(soap* context, _ns1__SubscriptionCancel& request,
                       _ns1__SubscriptionCancelResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  response.ClientRequestHandle = Engine::Of(context).copy(request.ClientRequestHandle);
  const VeloxLock lock;
  if (Subscription* slot = Find(*device, View(request.ServerSubHandle))) *slot = {};
  return SOAP_OK;
}

}  // namespace xmlda::server
