// A device's two threads. One asks whether the server runs, subscribes what isn't subscribed and
// polls the three subscriptions. The other writes what is queued: a server may hold a refresh for
// longer than a command may wait. Every exchange has a connection of its own, and the lock is never
// held during one.
#include <map>
#include <set>

#include "base/debugtext.h"
#include "base/lock.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/devices/schedule.h"
#include "drivers/bridges/commands.h"
#include "drivers/bridges/opcxmlda/client/port.h"
#include "drivers/bridges/opcxmlda/opcxmldalib/engine.h"
#include "drivers/bridges/otherline.h"
#include "point/pointimage.h"
#include "port/iopass.h"

namespace xmlda::client {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kMostReply = 32 << 20;
// Seconds from a subscription until what it lacks is asked for, and at most.
constexpr double kFirstRest = 5, kLongestRest = 600;

// The items of one kind of points, and their subscription.
struct Group {
  PNT_KIND kind;
  Table& table;
  const char *subscribing, *refreshing;  // how the console tells its failures
  std::string handle;                    // empty: not subscribed
  std::vector<int> asked;                // the entries that have a name
  std::multimap<std::string_view, int> byName;
  std::set<int> had;            // the entries that the server has told a value of
  std::set<int> told;           // since it was last subscribed
  double looked = 0, rest = 0;  // when it was asked last for what it lacks, and until the next time
};

// Good is what isn't said, as the schema has it.
bool IsGood(const ns1__OPCQuality* quality) {
  return quality == nullptr || quality->QualityField == nullptr ||
         *quality->QualityField >= ns1__qualityBits::good;
}

void WritePoint(int commid, PNT_KIND kind, int point, const ns1__ItemValue& item) {
  const bool good = IsGood(item.Quality);
  const auto value = static_cast<float>(item.Value ? std::strtod(item.Value->text, nullptr) : 0);
  const VeloxLock lock;
  if (item.Value == nullptr || (kind != PNT_DI && !std::isfinite(value)))
    return kit::MarkInvalid(commid, kind, point, 1);
  if (kind == PNT_DI) {
    const BYTE status = IsTrue(item.Value->text);
    if (good || kit::StateOf(commid, point) != ShownStatus(commid, point, status))
      kit::WriteState(commid, point, status);
    if (!good) kit::MarkInvalid(commid, kind, point, 1);
  } else if (good) {
    kit::WriteValue(commid, kind, point, value);
  } else {
    kit::WriteBadValue(commid, kind, point, value);
  }
}

bool Runs(const ns1__ReplyBase& result) { return result.ServerState == ns1__serverState::running; }

class Session {
 public:
  Session(int commid, Device& device, kit::Stop& stop)
      : commid_(commid), device_(device), engine_(stop, SOAP_XML_INDENT, kMostReply) {
    for (Group& group : groups_) {
      for (int i = 0; i < std::ssize(group.table); ++i) {
        if (group.table[i].m_szItemName.empty()) continue;
        group.asked.push_back(i);
        group.byName.emplace(group.table[i].m_szItemName, i);
      }
    }
  }

  void opcxmldaclient_main() {
    if (!device_.m_u8Online) getserverstatus();
    for (Group& group : groups_)
      if (goesOn() && !group.asked.empty() && group.handle.empty()) subscribe(group);
    for (Group& group : groups_)
      if (goesOn() && !group.handle.empty()) refresh(group);
    for (Group& group : groups_)
      if (goesOn() && !group.handle.empty()) findMissing(group);
  }

  // A request that hasn't left whole is tried again. One that has may have been carried out.
  void YkYtYsDataProccess() {
    const std::vector<Order> orders = takeOrders();
    if (orders.empty()) return;
    ns1__WriteRequestItemList list;
    for (const Order& order : orders) list.Items.push_back(itemOf(order, list.Items.size() + 1));
    _ns1__Write request;
    request.Options = options(true, false);
    request.ItemList = &list;
    _ns1__WriteResponse reply;
    if (!exchange(soap_send___ns1__Write, soap_recv___ns1__Write, request, reply, "Write")) {
      const VeloxLock lock;
      auto& queue = device_.dblYkYtYsParam;
      if (!sent_) queue.insert(queue.begin(), orders.begin(), orders.end());
      for (const Order& order : sent_ ? orders : std::vector<Order>{})
        LogUnwritten(commid_, order, "the server hasn't confirmed it");
      return;
    }
    tellResults(orders, reply);
    if (isOurs(reply.WriteResult) && !Runs(*reply.WriteResult)) setOnline(false);
  }

  void release() { engine_.clear(); }

 private:
  bool goesOn() const { return device_.m_u8Online && !engine_.stop.requested(); }
  char* ownHandle() { return device_.ClientRequestHandle.data(); }
  bool isOurs(const ns1__ReplyBase* result) const {
    return result != nullptr && View(result->ClientRequestHandle) == device_.ClientRequestHandle;
  }

  bool isReadOverOtherLine(PNT_KIND kind) const {
    const OPCXMLDACLIENTPORTDEF* other = PortOf(bridges::OtherLineOf(commid_));
    const auto& devices = PortOf(commid_)->m_psDevices;
    for (std::size_t i = 0; other != nullptr && i < other->m_psDevices.size(); ++i)
      if (i < devices.size() && &devices[i] == &device_)
        return other->m_psDevices[i].m_u8Online && !other->m_psDevices[i].refused.contains(kind);
    return false;
  }

  // Nothing keeps these points fresh, but for those that were `told`.
  void invalidate(const Group& group, const std::set<int>& told = {}) const {
    const VeloxLock lock;
    if (isReadOverOtherLine(group.kind)) return;
    for (const int point : group.asked)
      if (!told.contains(point)) kit::MarkInvalid(commid_, group.kind, point, 1);
  }

  // The port is open while any of its servers is online.
  void setOnline(bool online) {
    const VeloxLock lock;
    if (device_.m_u8Online.exchange(online) == online) return;
    SetPortOpen(commid_,
                std::ranges::any_of(PortOf(commid_)->m_psDevices,
                                    [](const Device& device) { return device.m_u8Online.load(); }));
    if (online) return;
    for (const Group& group : groups_) invalidate(group);
    for (const Order& order : std::exchange(device_.dblYkYtYsParam, {}))
      LogUnwritten(commid_, order, "its server has gone offline");
  }

  void reset() {
    setOnline(false);
    for (Group& group : groups_) group.handle.clear();
  }

  // The reply lasts until release().
  template <class Request, class Reply>
  bool exchange(int (*send)(soap*, const char*, const char*, Request*),
                int (*receive)(soap*, Reply&), Request& request, Reply& reply, const char* name,
                const char* doing = "calling the") {
    const auto done = [&](int error, const char* half, WORD code) {
      const std::string_view traffic = engine_.traffic();
      if (error != SOAP_OK) {
        ConsolePrint("Error while %s soap_%s___ns1__%s.\n", doing, half, name);
        return false;
      }
      const VeloxLock lock;
      WatchDataPutDispBuf(commid_, code, traffic.data(), static_cast<int>(traffic.size()));
      return true;
    };
    engine_.hangUp();
    const char* url = device_.opcxmldaclient_remoteaddress.c_str();
    sent_ = done(send(engine_.context, url, nullptr, &request), "send", kWatchSent);
    return sent_ && done(receive(engine_.context, reply), "recv", kWatchReceived);
  }

  ns1__RequestOptions* options(bool errorText, bool itemPath) {
    auto* options = engine_.make<ns1__RequestOptions>();
    options->LocaleID = engine_.text(kLocale);
    options->ClientRequestHandle = ownHandle();
    options->ReturnErrorText = errorText;
    options->ReturnItemPath = itemPath;
    options->ReturnDiagnosticInfo = options->ReturnItemTime = options->ReturnItemName = true;
    return options;
  }

  template <class Number>
  Number* ifAboveZero(Number number) {
    return number > 0 ? engine_.make(number) : nullptr;
  }

  // A server that stays away is logged once.
  void log(const std::string& state, const char* why = "") {
    if (std::exchange(logged_, state) == state) return;
    const std::string& url = device_.opcxmldaclient_remoteaddress;
    VLOG("commid = %d, %s: %s%.80s\n", commid_ + 1, url.substr(url.rfind('@') + 1).c_str(),
         state.c_str(), why);
  }

  // The server has answered, and refuses the last request alone.
  bool isFault() const { return soap_soap_error_check(engine_.context->error); }

  // Whether it runs.
  bool getserverstatus() {
    _ns1__GetStatus request;
    request.LocaleID = engine_.text(kLocale);
    request.ClientRequestHandle = ownHandle();
    _ns1__GetStatusResponse reply;
    if (!exchange(soap_send___ns1__GetStatus, soap_recv___ns1__GetStatus, request, reply,
                  "GetStatus")) {
      soap_set_fault(engine_.context);
      log("no answer: ", View(*soap_faultstring(engine_.context)).data());
      reset();
      return false;
    }
    const bool runs = reply.GetStatusResult != nullptr && Runs(*reply.GetStatusResult);
    log(runs ? "the server runs" : "the server doesn't run");
    if (runs) setOnline(true);
    return runs;
  }

  // The entries that a reply's item is meant for. Its place among those `asked` tells only when it
  // has no name and the reply has left nothing out.
  static std::vector<int> entriesOf(const Group& group, const std::vector<int>& asked,
                                    const ns1__ItemValue& item, std::size_t place,
                                    std::size_t count) {
    if (View(item.ItemName).empty())
      return count == asked.size() ? std::vector{asked[place]} : std::vector<int>{};
    std::vector<int> entries;
    for (auto [named, end] = group.byName.equal_range(item.ItemName); named != end; ++named)
      entries.push_back(named->second);
    return entries;
  }

  void subscribe(Group& group) {
    ns1__SubscribeRequestItemList list;
    list.RequestedSamplingRate = ifAboveZero(device_.m_iSamplingRate);
    list.Deadband = ifAboveZero(device_.m_fDeadband);
    for (const int entry : group.asked) {
      ns1__SubscribeRequestItem& item = list.Items.emplace_back();
      item.ItemName = group.table[entry].m_szItemName.data();
      item.RequestedSamplingRate = ifAboveZero(group.table[entry].m_iSamplingRate);
      item.Deadband = ifAboveZero(static_cast<float>(group.table[entry].m_fDeadband));
    }
    _ns1__Subscribe request;
    request.Options = options(false, false);
    request.ItemList = &list;
    request.ReturnValuesOnReply = true;
    request.SubscriptionPingRate = device_.SubscriptionPingRate;
    _ns1__SubscribeResponse reply;
    // One that refuses to tell its state, too, is as good as gone.
    if (!exchange(soap_send___ns1__Subscribe, soap_recv___ns1__Subscribe, request, reply,
                  "Subscribe", group.subscribing) &&
        !(isFault() && getserverstatus()))
      return reset();
    const ns1__ReplyBase* result = reply.SubscribeResult;
    if (result && !Runs(*result) && (group.kind != PNT_AI || isOurs(result))) setOnline(false);
    if (reply.Errors.empty()) group.handle = View(reply.ServerSubHandle);
    group.told.clear();
    group.looked = TimeEx2();
    group.rest = kFirstRest;
    {
      const VeloxLock lock;
      group.handle.empty() ? void(device_.refused.insert(group.kind))
                           : void(device_.refused.erase(group.kind));
    }
    if (group.handle.empty()) return invalidate(group);
    if (reply.RItemList == nullptr) return;
    const auto& items = reply.RItemList->Items;
    for (std::size_t place = 0; place < items.size(); ++place) {
      const ns1__ItemValue* item = items[place].ItemValue;
      if (item == nullptr) continue;
      for (const int entry : entriesOf(group, group.asked, *item, place, items.size())) {
        const VeloxLock lock;
        if (device_.m_u8Online) take(group, entry, *item);
        group.table[entry].m_szItemDataType = View(item->ValueTypeQualifier);
      }
    }
  }

  void refresh(Group& group) {
    _ns1__SubscriptionPolledRefresh request;
    request.Options = options(true, true);
    request.ServerSubHandles = {group.handle};
    request.ReturnAllItems = true;
    if (device_.hold_time > 0) {
      const std::int64_t hold = std::int64_t{device_.hold_time} + device_.TimeZone;
      request.HoldTime = engine_.make(static_cast<std::time_t>(TimeOfDay()) + hold);
      request.WaitTime = device_.wait_time;
      engine_.patience += device_.hold_time * 1s + std::max(device_.wait_time, 0) * 1ms;
      // A server that takes the time as it is written holds for the zone too, or as long as it
      // will.
      engine_.patience += std::clamp(device_.TimeZone * 1s, 0s, Engine::kPatience);
    }
    _ns1__SubscriptionPolledRefreshResponse reply;
    const bool answered = exchange(soap_send___ns1__SubscriptionPolledRefresh,
                                   soap_recv___ns1__SubscriptionPolledRefresh, request, reply,
                                   "SubscriptionPolledRefresh", group.refreshing);
    engine_.patience = Engine::kPatience;
    if (!answered && isFault()) {
      invalidate(group, group.told);
      subscribecancel(group);
    } else if (!answered || !isOurs(reply.SubscriptionPolledRefreshResult)) {
      setOnline(false);
      subscribecancel(group);
    } else if (!Runs(*reply.SubscriptionPolledRefreshResult)) {
      setOnline(false);
      for (Group& any : groups_) subscribecancel(any);
    } else {
      takeValues(group, reply);
    }
  }

  void take(Group& group, int entry, const ns1__ItemValue& item) const {
    WritePoint(commid_, group.kind, entry, item);
    // Without a value its device may be off, but the server knows it.
    const bool known = item.Quality != nullptr && View(item.ResultID).empty();
    item.Value != nullptr || known ? void(group.told.insert(entry)) : void(group.told.erase(entry));
    item.Value != nullptr ? void(group.had.insert(entry)) : void(group.had.erase(entry));
  }

  // `left` loses the entries that the items are for.
  void takeItems(Group& group, const std::vector<int>& asked,
                 const std::vector<ns1__ItemValue>& items, std::set<int>& left) const {
    for (std::size_t place = 0; place < items.size(); ++place)
      for (const int entry : entriesOf(group, asked, items[place], place, items.size())) {
        take(group, entry, items[place]);
        left.erase(entry);
      }
  }

  void takeValues(Group& group, const _ns1__SubscriptionPolledRefreshResponse& reply) {
    std::set<int> left = group.had;
    for (const auto& list : reply.RItemList)
      if (list.SubscriptionHandle == nullptr || list.SubscriptionHandle == group.handle)
        takeItems(group, group.asked, list.Items, left);
    if (std::ranges::count(reply.InvalidServerSubHandles, group.handle) != 0)
      group.handle.clear();
    else if (!left.empty())
      readLeft(group, {left.begin(), left.end()});
  }

  // Whether the reply has items.
  bool read(const Group& group, const std::vector<int>& entries, _ns1__ReadResponse& reply) {
    ns1__ReadRequestItemList list;
    for (const int entry : entries)
      list.Items.emplace_back().ItemName = group.table[entry].m_szItemName.data();
    _ns1__Read request;
    request.Options = options(false, false);
    request.ItemList = &list;
    return exchange(soap_send___ns1__Read, soap_recv___ns1__Read, request, reply, "Read") &&
           isOurs(reply.ReadResult) && Runs(*reply.ReadResult) && reply.RItemList != nullptr;
  }

  // What a refresh leaves out is lost, or hasn't changed: some servers tell changes only, though
  // they are asked for all items.
  void readLeft(Group& group, const std::vector<int>& entries) {
    _ns1__ReadResponse reply;
    if (!read(group, entries, reply)) return;
    std::set<int> left(entries.begin(), entries.end());
    takeItems(group, entries, reply.RItemList->Items, left);
    for (const int entry : left) take(group, entry, ns1__ItemValue{});
  }

  // A server that has just started may not know all of its items yet, and these never come into the
  // subscription. The group gets a new one when one of them has a value: a name may be misspelt,
  // and some servers need a while to tell values of a new subscription. Items of a device that is
  // off aren't asked for: reading them may take long, and all others would wait.
  void findMissing(Group& group) {
    const double now = TimeEx2();
    std::vector<int> missing;
    std::ranges::copy_if(group.asked, std::back_inserter(missing), [&group](int entry) {
      return !group.had.contains(entry) && !group.told.contains(entry);
    });
    if (missing.empty() || !kit::Passed(now, group.looked, group.rest)) return;
    const double rest = std::min(2 * group.rest, kLongestRest);
    group.looked = now;
    group.rest = rest;
    _ns1__ReadResponse reply;
    if (!read(group, missing, reply)) return;
    const auto& items = reply.RItemList->Items;
    bool found = false;
    for (std::size_t place = 0; place < items.size(); ++place) {
      if (items[place].Value == nullptr) continue;
      for (const int entry : entriesOf(group, missing, items[place], place, items.size())) {
        take(group, entry, items[place]);
        found = true;
      }
    }
    if (!found) return;
    subscribecancel(group);
    subscribe(group);
    group.rest = rest;  // more of them may come one by one
  }

  void subscribecancel(Group& group) {
    std::string handle = std::exchange(group.handle, {});
    if (handle.empty() || engine_.stop.requested()) return;
    _ns1__SubscriptionCancel request;
    request.ServerSubHandle = handle.data();
    request.ClientRequestHandle = ownHandle();
    _ns1__SubscriptionCancelResponse reply;
    exchange(soap_send___ns1__SubscriptionCancel, soap_recv___ns1__SubscriptionCancel, request,
             reply, "SubscriptionCancel");
  }

  std::vector<Order> takeOrders() {
    std::vector<Order> orders;
    const VeloxLock lock;
    for (Order& order : std::exchange(device_.dblYkYtYsParam, {})) {
      if (const char* obstacle =
              bridges::ObstacleTo(commid_, order.since, order.ykyttype == Order::kSwitch))
        LogUnwritten(commid_, order, obstacle);
      else
        orders.push_back(std::move(order));
    }
    return orders;
  }

  // An item that is subscribed too is qualified as the server has qualified it, or not at all.
  ns1__ItemValue itemOf(const Order& order, std::size_t number) {
    const bool switches = order.ykyttype == Order::kSwitch;
    ns1__ItemValue item;
    item.ItemName = engine_.text(order.itemName);
    item.Value = switches ? engine_.value(BooleanText(order.write_val != 0), kBoolean)
                          : engine_.value(NumberText(order.write_val), kDouble);
    const Table& table = switches ? device_.m_pDiNodeId : device_.m_pAiNodeId;
    const VeloxLock lock;
    const auto known =
        std::ranges::find(table, order.itemName, &OPCXMLDACLIENTNODEID::m_szItemName);
    const std::string type = known != table.end() ? known->m_szItemDataType : item.Value->type;
    if (!type.empty()) item.ValueTypeQualifier = engine_.text(type);
    ConsolePrint("ns1__Write.ItemList->Items[%zu].Value = %s\n", number, item.Value->text);
    ConsolePrint("ns1__Write.ItemList->Items[%zu].ValueTypeQualifier = %s\n", number, type.c_str());
    return item;
  }

  // Codes of failures begin with E_, those of successes with S_.
  void tellResults(const std::vector<Order>& orders, const _ns1__WriteResponse& reply) const {
    std::span<const ns1__ItemValue> items;
    if (reply.RItemList != nullptr) items = reply.RItemList->Items;
    const bool runs = isOurs(reply.WriteResult) && Runs(*reply.WriteResult);
    const VeloxLock lock;
    for (const Order& order : orders) {
      const auto refusal = std::ranges::find_if(items, [&](const ns1__ItemValue& item) {
        return View(item.ItemName) == order.itemName &&
               View(item.ResultID).find(":E_") != std::string_view::npos;
      });
      const bool refused = refusal != items.end();
      if (refused) LogUnwritten(commid_, order, refusal->ResultID);
      if (order.ykyttype == Order::kSwitch)
        kit::Ended(commid_, kit::Execution(order.ykytpoint, order.write_val != 0, order.given),
                   runs && !refused);
    }
  }

  const int commid_;
  Device& device_;
  Engine engine_;
  bool sent_ = false;   // the last request has left whole
  std::string logged_;  // what the log has of the server
  Group groups_[3] = {
      {PNT_AI, device_.m_pAiNodeId, "aidata calling the", "calling the AiData"},
      {PNT_DI, device_.m_pDiNodeId, "didata calling the", "DiData calling the"},
      {PNT_PI, device_.m_pPiNodeId, "pidata calling the", "PiData calling the"},
  };
};

std::chrono::seconds PeriodOf(const Device& device) {
  return (device.SubscriptionPolledRefreshTime > 0 ? device.SubscriptionPolledRefreshTime : 2) * 1s;
}

}  // namespace

void LogUnwritten(int commid, const Order& order, const char* why) {
  VLOG("commid = %d: %s %d failed: %.80s\n", commid + 1,
       order.ykyttype == Order::kSwitch ? "control" : "set point", order.ykytpoint, why);
}

void opcxmldaclient_thread_code(int commid, Device& device, kit::Stop& stop) {
  Session session(commid, device, stop);
  do {
    session.opcxmldaclient_main();
    session.release();
  } while (stop.sleep(PeriodOf(device)));
}

// A command ends the sleep.
void RunWriter(int commid, Device& device, kit::Stop& stop) {
  Session session(commid, device, stop);
  while (stop.sleep(PeriodOf(device))) {
    session.YkYtYsDataProccess();
    session.release();
  }
}

}  // namespace xmlda::client
