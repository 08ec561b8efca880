// The server's records, and what its files call of each other.
#pragma once

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "drivers/bridges/opcxmlda/opcxmldalib/OpcXmlDaOperation.h"
#include "drivers/bridges/opcxmlda/opcxmldalib/engine.h"
#include "records/points.h"

namespace xmlda::server {

// What an item shows.
struct Shown {
  std::string text;
  bool boolean = false;
  bool good = false;

  const char* type() const { return boolean ? kBoolean : kDouble; }
  bool operator==(const Shown&) const = default;
};

struct OPCXMLDASERVERDEVDEF;
using Device = OPCXMLDASERVERDEVDEF;

struct Kind {
  char letter;
  const char* branch;
  PNT_KIND points;
  int Device::*writable;
};

// "AiData.prov0003_002a0008": the third forwarding analog, which is analog 8 of port 2.
struct Item {
  const Kind* kind = nullptr;             // null: a letter that means nothing
  int position = 0, port = 0, point = 0;  // from 0

  static std::optional<Item> Parse(const char* name);
  std::string leaf() const;
  std::optional<Shown> read() const;  // empty: there is no such point
};

// A subscribed item. Its dead band, rate and type aren't kept: nothing depends on them.
struct OPCXMLDASERVER_SUBSCRIPTION_INFO {
  std::optional<std::string> ItemPath, itemName, ClientItemHandle;
  std::optional<Item> item;  // that the name means
  bool reported = false;
  std::optional<Shown> shown;  // when it was reported last
};

// In seconds: for a client that names no ping rate, and the longest that keeps a place.
inline constexpr double kOwnPingRate = 600;

struct Subscription {
  std::string ServerSubHandle;  // empty: the slot is free
  std::vector<OPCXMLDASERVER_SUBSCRIPTION_INFO> items;
  double pingRate = 0, polled = 0;  // seconds
  std::shared_ptr<Line> line;  // of the first answer that hasn't been heard, or else of the last

  // A client that has gone may have named days.
  double due() const { return polled + std::min(pingRate, kOwnPingRate); }
};

struct OPCXMLDASERVERDEVDEF {
  int commid = 0;
  std::string devicemodel;
  std::string opcxmldaserver_remoteaddress;  // the URL that its clients use
  int opcxmldaserver_remoteport = 0;
  int allowaiwriteflag = 0, allowdiwriteflag = 0, allowpiwriteflag = 0, allowfixwriteflag = 0,
      allowsamwriteflag = 0;
  double dLastOnlineTime = 0;
  std::array<Subscription, 10> dblServerSubscribeData;  // under the lock
  // The forwarding points by the port and point that they show. Under the lock, made when needed.
  mutable std::map<const Kind*, std::map<std::pair<int, int>, int>> positions;
};

// Any port's thread may serve any device, and may still do so when the device's port has ended.
struct OPCXMLDASERVERPORTDEF {
  int m_iPortOfDevStatus = 0, m_iPntOfDevStatus = 0;  // from 0; no point shows a state
  std::vector<std::shared_ptr<Device>> m_psDevices;
  std::deque<kit::Worker> workers;
};

// --- server.cpp ---

std::shared_ptr<Device> GetCommidAndIDevIdx(const char* endpoint);  // null: none has that URL
ns1__ReplyBase* ReplyHeader(Engine& engine, const char* handle);    // an empty one is left out
ns1__ReplyBase* ReplyHeader(Engine& engine, const ns1__RequestOptions* options);
std::time_t Now();

// --- items.cpp; the caller holds no lock ---

inline constexpr Kind kKinds[] = {
    {'a', "AiData", PNT_AI, &Device::allowaiwriteflag},
    {'d', "DiData", PNT_DI, &Device::allowdiwriteflag},
    {'p', "PiData", PNT_PI, &Device::allowpiwriteflag},
    {'f', "FixData", PNT_FIX, &Device::allowfixwriteflag},
    {'s', "SamData", PNT_SAM, &Device::allowsamwriteflag},
};

bool IsForwarded(const Device& device, const Item& item);  // of an item that has a kind

inline constexpr char kUnknownItem[] = "ns1:E_UNKNOWNITEMNAME";
inline constexpr char kInvalidItem[] = "ns1:E_INVALIDITEMNAME";

// An item's place in a reply, with its value or with the reason why it has none.
ns1__ItemValue Answer(Engine& engine, const char* name, const char* path, const char* handle);
void ShowValue(Engine& engine, const Shown& shown, ns1__ItemValue& to);

// --- the handlers ---

int Read(soap* context, _ns1__Read& request, _ns1__ReadResponse& response);
int Write(soap* context, _ns1__Write& request, _ns1__WriteResponse& response);
int Subscribe(soap* context, _ns1__Subscribe& request, _ns1__SubscribeResponse& response);
int SubscriptionPolledRefresh(soap* context, _ns1__SubscriptionPolledRefresh& request,
                              _ns1__SubscriptionPolledRefreshResponse& response);
int SubscriptionCancel(soap* context, _ns1__SubscriptionCancel& request,
                       _ns1__SubscriptionCancelResponse& response);
int GetStatus(soap* context, _ns1__GetStatus& request, _ns1__GetStatusResponse& response);
int GetProperties(soap* context, _ns1__GetProperties& request,
                  _ns1__GetPropertiesResponse& response);
int Browse(soap* context, _ns1__Browse& request, _ns1__BrowseResponse& response);

}  // namespace xmlda::server
