// Monitored items: each is sampled at its interval, and queues what differs from its last report.
#include <algorithm>
#include <cmath>

#include "stacks/opcua/server/engine.h"

namespace ua {
namespace {

constexpr std::uint32_t kLongestQueue = 1000;
constexpr Status kOverflow = 0x0480;  // in a value's status: others were lost beside it

// What the whole server can still give.
struct Room {
  explicit Room(const Server& server) {
    for (const Session& session : server.sessions) {
      for (const auto& [id, subscription] : session.subscriptions) {
        items -= subscription.items.size();
        places -= subscription.queuePlaces;
      }
    }
  }
  std::size_t items = most::kItems, places = most::kQueuePlaces;
};

struct Wish {
  MonitoredItem::Parameters parameters;
  Status filter = kGood;
  bool filtered = false;
};

Status ReadFilter(const ExtensionObject& filter, MonitoredItem::Parameters& parameters) {
  enum : std::uint32_t { kNoDeadband, kAbsolute, kPercent };
  if (filter.encoding != wire::kDataChangeFilter) return kBadMonitoredItemFilterUnsupported;
  Decoder in(filter.body);
  parameters.trigger = MonitoredItem::Trigger{in.u32()};
  const std::uint32_t kind = in.u32();
  const double deadband = in.f64();
  if (!in.ok() || parameters.trigger > MonitoredItem::kTimestamp)
    return kBadMonitoredItemFilterInvalid;
  if (kind == kNoDeadband) return kGood;
  if (kind == kPercent) return kBadMonitoredItemFilterUnsupported;  // no variable has a range
  parameters.deadband = deadband;
  return kind == kAbsolute && deadband >= 0 ? kGood : kBadDeadbandFilterInvalid;
}

Wish TakeWish(Decoder& in) {
  Wish wish{{in.u32(), in.f64()}};
  const ExtensionObject filter = in.object();
  wish.parameters.queueSize = in.u32();
  wish.parameters.discardOldest = in.boolean();
  wish.filtered = !filter.encoding.null();
  if (wish.filtered) wish.filter = ReadFilter(filter, wish.parameters);
  return wish;
}

Status Judge(const Wish& wish, const ReadTarget& target) {
  const DataValue value = Sample(target);
  if (target.status != kGood || value.status == kBadAttributeIdInvalid ||
      value.status == kBadIndexRangeInvalid)
    return value.status;
  if (wish.filter != kGood) return wish.filter;
  if (wish.filtered && target.attribute != Attribute::kValue) return kBadFilterNotAllowed;
  return wish.parameters.deadband > 0 && !value.value.number() ? kBadFilterNotAllowed : kGood;
}

void Trim(MonitoredItem& item) {
  std::vector<DataValue>& queue = item.queue;
  const MonitoredItem::Parameters& parameters = item.parameters;
  if (queue.size() <= parameters.queueSize) return;
  // The newest one always stays.
  const auto surplus = static_cast<std::ptrdiff_t>(queue.size() - parameters.queueSize);
  const auto first = parameters.discardOldest ? queue.begin() : queue.end() - 1 - surplus;
  const auto beside = queue.erase(first, first + surplus);
  if (parameters.queueSize > 1) beside->status |= kOverflow;
}

void Grant(MonitoredItem& item, const Wish& wish, Subscription& subscription, Room& room) {
  MonitoredItem::Parameters& granted = item.parameters;
  room.places += granted.queueSize - 1;
  subscription.queuePlaces -= granted.queueSize - 1;
  granted = wish.parameters;
  granted.interval =
      granted.interval < 0 ? subscription.interval : RevisedInterval(granted.interval);
  granted.queueSize = std::clamp<std::size_t>(
      granted.queueSize, 1, std::min<std::size_t>(kLongestQueue, room.places + 1));
  room.places -= granted.queueSize - 1;
  subscription.queuePlaces += granted.queueSize - 1;
  item.due = 0;
  Trim(item);
  item.queue.shrink_to_fit();
}

void PutGranted(Encoder& out, const MonitoredItem* item) {
  out.f64(item ? item->parameters.interval : 0).u32(item ? item->parameters.queueSize : 0);
  out.object({});  // the filter's result
}

bool Differs(const MonitoredItem& item, const DataValue& value) {
  if (!item.last || item.last->status != value.status) return true;
  const MonitoredItem::Parameters& parameters = item.parameters;
  if (parameters.trigger == MonitoredItem::kStatus) return false;
  if (item.last->value == value.value)
    return parameters.trigger == MonitoredItem::kTimestamp &&
           item.last->sourceTime != value.sourceTime;
  const auto before = item.last->value.number(), now = value.value.number();
  return parameters.deadband == 0 || !before || !now ||
         !(std::abs(*now - *before) <= parameters.deadband);
}

void List(Subscription& subscription, std::uint32_t id, MonitoredItem& item) {
  if (item.listed || item.mode != MonitoredItem::kReporting || item.queue.empty()) return;
  item.listed = true;
  subscription.reporting.push_back(id);
}

void SampleIfDue(Subscription& subscription, std::uint32_t id, MonitoredItem& item, double now,
                 DateTime time) {
  if (item.mode == MonitoredItem::kDisabled) return;
  if (now >= item.due) {
    item.due = NextMultiple(now, item.parameters.interval);
    if (DataValue value = Sample(item.target); Differs(item, value)) {
      item.last = value;
      Stamp(value, item.target.attribute, item.timestamps, time);
      item.queue.push_back(std::move(value));
      Trim(item);
      List(subscription, id, item);
    }
  }
  subscription.sampleDue = std::min(subscription.sampleDue, item.due);
}

void Unlist(Subscription& subscription) {
  std::erase_if(subscription.reporting, [&](std::uint32_t id) {
    const auto found = subscription.items.find(id);
    if (found == subscription.items.end()) return true;
    MonitoredItem& item = found->second;
    item.listed = item.mode == MonitoredItem::kReporting && !item.queue.empty();
    return !item.listed;
  });
}

MonitoredItem* Find(Subscription& subscription, std::uint32_t id) {
  const auto found = subscription.items.find(id);
  return found != subscription.items.end() ? &found->second : nullptr;
}

}  // namespace

Status CreateMonitoredItems(Call& call) {
  struct Order {
    ReadTarget target;
    MonitoredItem::Mode mode;
    Wish wish;
  };
  Decoder& in = call.in;
  Subscription* subscription = UseSubscription(*call.session, in.u32());
  const Timestamps timestamps{in.u32()};
  std::vector<Order> orders(call.operations());
  for (Order& order : orders)
    order = {TakeReadTarget(in, call.server.nodes), MonitoredItem::Mode{in.u32()}, TakeWish(in)};
  if (call.verdict() != kGood) return call.verdict();
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  if (timestamps > Timestamps::kNeither) return kBadTimestampsToReturnInvalid;

  Room room(call.server);
  while (room.items < orders.size() && FreeSubscriptions(call.server)) room = Room(call.server);
  call.out.count(orders.size());
  for (const Order& order : orders) {
    Status status = Judge(order.wish, order.target);
    if (order.mode > MonitoredItem::kReporting) status = kBadMonitoringModeInvalid;
    if (room.items == 0 || subscription->lastItem == UINT32_MAX) status = kBadTooManyMonitoredItems;
    MonitoredItem* item = nullptr;
    if (status == kGood) {
      --room.items;
      item = &subscription->items[++subscription->lastItem];
      *item = {order.target, order.mode, timestamps};
      Grant(*item, order.wish, *subscription, room);
      SampleIfDue(*subscription, subscription->lastItem, *item, call.now, UA_DateTime_now());
    }
    PutGranted(call.out.u32(status).u32(item ? subscription->lastItem : 0), item);
  }
  call.out.count(0);
  return kGood;
}

Status ModifyMonitoredItems(Call& call) {
  Subscription* subscription = UseSubscription(*call.session, call.in.u32());
  const Timestamps timestamps{call.in.u32()};
  std::vector<std::pair<std::uint32_t, Wish>> orders(call.operations());
  for (auto& order : orders) order = {call.in.u32(), TakeWish(call.in)};
  if (call.verdict() != kGood) return call.verdict();
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  if (timestamps > Timestamps::kNeither) return kBadTimestampsToReturnInvalid;

  Room room(call.server);
  call.out.count(orders.size());
  for (const auto& [id, wish] : orders) {
    MonitoredItem* item = Find(*subscription, id);
    const Status status = item ? Judge(wish, item->target) : kBadMonitoredItemIdInvalid;
    if (item != nullptr && status == kGood) {
      item->timestamps = timestamps;
      Grant(*item, wish, *subscription, room);
    }
    PutGranted(call.out.u32(status), item);
  }
  subscription->sampleDue = 0;
  call.out.count(0);
  return kGood;
}

Status SetMonitoringMode(Call& call) {
  Subscription* subscription = UseSubscription(*call.session, call.in.u32());
  const MonitoredItem::Mode mode{call.in.u32()};
  std::vector<std::uint32_t> each = call.numbers();
  if (call.verdict() != kGood) return call.verdict();
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  if (mode > MonitoredItem::kReporting) return kBadMonitoringModeInvalid;
  for (std::uint32_t& one : each) {
    MonitoredItem* item = Find(*subscription, one);
    if (item != nullptr) {
      item->mode = mode;
      if (mode == MonitoredItem::kDisabled) {  // it starts anew, with the value that it finds then
        item->queue.clear();
        item->last.reset();
        item->due = 0;
      }
      List(*subscription, one, *item);
    }
    one = item != nullptr ? kGood : kBadMonitoredItemIdInvalid;
  }
  Unlist(*subscription);
  subscription->sampleDue = 0;
  return call.results(each);
}

Status DeleteMonitoredItems(Call& call) {
  Subscription* subscription = UseSubscription(*call.session, call.in.u32());
  std::vector<std::uint32_t> each = call.numbers();
  if (call.verdict() != kGood) return call.verdict();
  if (subscription == nullptr) return kBadSubscriptionIdInvalid;
  for (std::uint32_t& one : each) {
    const auto gone = subscription->items.extract(one);
    if (gone) subscription->queuePlaces -= gone.mapped().parameters.queueSize - 1;
    one = gone ? kGood : kBadMonitoredItemIdInvalid;
  }
  Unlist(*subscription);
  return call.results(each);
}

void SampleItems(Subscription& subscription, double now) {
  const DateTime time = UA_DateTime_now();
  subscription.sampleDue = HUGE_VAL;
  for (auto& [id, item] : subscription.items) SampleIfDue(subscription, id, item, now, time);
}

// At least one, and as many more as the client takes.
ExtensionObject TakeNotifications(Subscription& subscription, std::size_t room) {
  Encoder all;
  std::uint32_t count = 0;
  while (!subscription.reporting.empty()) {
    MonitoredItem& item = subscription.items.at(subscription.reporting.front());
    auto next = item.queue.begin();
    for (; next != item.queue.end() && count < subscription.mostNotifications; ++next, ++count) {
      const std::string one = Encoder().u32(item.parameters.clientHandle).dataValue(*next).take();
      if (count > 0 && all.size() + one.size() > room) break;
      all.raw(one);
    }
    item.queue.erase(item.queue.begin(), next);
    if (!item.queue.empty()) break;
    item.listed = false;
    subscription.reporting.pop_front();
  }
  return {wire::kDataChangeNotification, Encoder().count(count).raw(all.bytes()).count(0).take()};
}

}  // namespace ua
