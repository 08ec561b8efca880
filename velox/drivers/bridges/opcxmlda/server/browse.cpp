// What the server says of itself and of its items: GetStatus, GetProperties and Browse. The tree
// has a branch for each kind of points, and below it the port's forwarding points of that kind.
#include "base/lock.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/source.h"
#include "drivers/bridges/opcxmlda/server/port.h"
#include "point/pointimage_kinds.h"
#include "records/state.h"

namespace xmlda::server {
namespace {

// Answers a client's questions about the server, the properties of items and the tree of points.
// The handlers at the end find the device by the URL that was called, take the thread's Engine
// from the soap context and fill the reply; the texts they put into it live until that engine is
// cleared. GetProperties starts from the names that the client sends, Browse from the device's
// forwarding points, and both reach a point through Item::read. The lock is taken for short steps,
// not for a whole request.
constexpr int kLastSourcePort = 161;
constexpr char kString[] = "xsd:string", kQName[] = "xsd:QName";

// The values are also the indexes of kProperties, so both must keep the same order. kUnknown has
// to stay last: it is the count at which the loops over the properties end.
enum Property { kDataType, kValue, kQuality, kTimestamp, kAccessRights, kScanRate, kUnknown };
constexpr struct {
  const char *name, *description;
} kProperties[] = {
    {"dataType", "Item Canonical DataType"},
    {"value", "Item Value"},
    {"quality", "Item Quality"},
    {"timestamp", "Item Timestamp"},
    {"accessRights", "Item Access Rights"},
    {"scanRate", "Server Scan Rate"},
};

// Names are compared with their prefix and in exact case: "ns1:value" gives kValue, but "value"
// and "ns1:Value" give kUnknown. This relies on the engine, which reads qualified names into our
// own prefixes.
Property PropertyNamed(const std::string& name) {
  for (int known = 0; known < kUnknown; ++known)
    if (name == std::string("ns1:") + kProperties[known].name) return static_cast<Property>(known);
  return kUnknown;
}

// A known name goes out without a prefix, as "dataType", so xmlns carries the namespace it belongs
// to. The description is null for a name that isn't known, and a string_view can't be made from
// null, so it doesn't go through text().
ns1__ItemProperty Described(Engine& engine, std::string_view name, const char* description) {
  ns1__ItemProperty property;
  property.xmlns = engine.text(kNamespace);
  property.Name = engine.text(name);
  property.Description = engine.copy(description);
  return property;
}

ns1__ItemProperty Described(Engine& engine, Property which) {
  return Described(engine, kProperties[which].name, kProperties[which].description);
}

ns1__OPCError Error(Engine& engine, const char* id, const char* text) {
  ns1__OPCError error;
  error.ID = engine.text(id);
  error.Text = engine.text(text);
  return error;
}

std::string LocalTime() {
  const DAY_TIME now = LocalNow();
  return Format("%04d-%02d-%02dT%02d:%02d:%02d.%03dZ", now.Year, now.Month, now.Day, now.Hour,
                now.Min, now.Sec, now.mSec);
}

// False when the value depends on an item whose name can't be read.
bool GiveValue(Engine& engine, const Device& device, const std::optional<Item>& item,
               Property which, ns1__ItemProperty& to) {
  // These two don't depend on the item, so they come before the test for one and are given even
  // when the name couldn't be parsed.
  if (which == kTimestamp) to.Value = engine.value(LocalTime(), "xsd:dateTime");
  if (which == kScanRate) to.Value = engine.value("30", "xsd:float");
  if (which != kDataType && which != kValue && which != kAccessRights) return true;
  if (!item) return false;
  // A null kind means that the name was parsed but its letter is none of ours. That is no error
  // here: it shows as a readable "0.0" of type xsd:anyType. A point of a known kind that can't be
  // read still has a type, xsd:boolean for PNT_DI and xsd:double otherwise, but instead of a value
  // it gets a ResultID.
  const Kind* kind = item->kind;
  if (which == kAccessRights)
    to.Value = engine.value(
        kind && device.*kind->writable && IsForwarded(device, *item) ? "readwriteable" : "readable",
        kString);
  else if (kind == nullptr)
    to.Value = which == kValue ? engine.value("0.0", kDouble) : engine.value("xsd:anyType", kQName);
  else if (const auto shown = item->read(); which == kDataType)
    to.Value =
        engine.value(shown.value_or(Shown{.boolean = kind->points == PNT_DI}).type(), kQName);
  else if (shown)
    to.Value = engine.value(shown->text, shown->type());
  else
    to.ResultID = engine.text(kUnknownItem);
  return true;
}

// False when the whole item is left out.
bool ListProperties(Engine& engine, const Device& device, const _ns1__GetProperties& request,
                    ns1__PropertyReplyList& list) {
  const auto item = Item::Parse(list.ItemName);
  // Without ReturnPropertyValues the item isn't looked at, and the property is listed with name
  // and description alone. With it, a property that needs an item is dropped when the name
  // couldn't be parsed.
  const auto add = [&](Property which) {
    ns1__ItemProperty property = Described(engine, which);
    if (!request.ReturnPropertyValues || GiveValue(engine, device, item, which, property))
      list.Properties.push_back(property);
  };
  // PropertyNames don't count here. If values are wanted, a name that can't be parsed loses its
  // whole list, whereas the loop below keeps what is left: asked for value and timestamp, such a
  // list holds just the timestamp.
  if (request.ReturnAllProperties) {
    for (int which = 0; which < kUnknown; ++which) add(static_cast<Property>(which));
    return item || !request.ReturnPropertyValues;
  }
  for (const std::string& name : request.PropertyNames) {
    if (const Property which = PropertyNamed(name); which != kUnknown) {
      add(which);
    } else {
      // The client's own name is sent back, prefix included, so that it can tell which one has
      // failed.
      list.Properties.push_back(Described(engine, name, nullptr));
      list.Properties.back().ResultID = engine.text("E_INVALIDPID");
    }
  }
  return true;
}

// Browse knows two properties, and has words of its own for them.
void BrowseProperties(Engine& engine, const _ns1__Browse& request, bool boolean, bool writable,
                      ns1__BrowseElement& element) {
  // The request must name at least one property and set one of the two flags. With
  // ReturnAllProperties the names only open this gate, and kAll is listed in their place.
  if (request.PropertyNames.empty() ||
      !(request.ReturnPropertyValues || request.ReturnAllProperties))
    return;
  static const std::vector<std::string> kAll = {"ns1:dataType", "ns1:accessRights"};
  for (const std::string& name : request.ReturnAllProperties ? kAll : request.PropertyNames) {
    const Property which = PropertyNamed(name);
    // Narrower than PropertyNamed: "ns1:value" is found there, yet counts as unknown here and is
    // answered with "unRealized".
    const bool known = which == kDataType || which == kAccessRights;
    ns1__ItemProperty& property = element.Properties.emplace_back(
        known ? Described(engine, which) : Described(engine, name, "Item UnRealized"));
    // GetProperties says "readwriteable" and xsd:double of the same point, so the two can't share
    // their texts.
    const char* rights = writable ? "readWritable" : "readable";
    property.Value = which == kDataType ? engine.value(boolean ? kBoolean : "xsd:float", kQName)
                                        : engine.value(known ? rights : "unRealized", kString);
  }
}

// Null when the filter doesn't want it.
ns1__BrowseElement* AddElement(Engine& engine, const _ns1__Browse& request, const std::string& name,
                               const Kind* below, _ns1__BrowseResponse& response) {
  // The filter is a whole name, compared exactly, not a pattern.
  const std::string_view filter = View(request.ElementNameFilter);
  if (!filter.empty() && filter != name) return nullptr;
  ns1__BrowseElement& element = response.Elements.emplace_back();
  element.Name = engine.text(name);
  // The item name is what a client sends back: "AiData" to browse further,
  // "AiData.prov0003_002a0008" to read. The inner brackets make a std::string first, as two plain
  // character pointers can't be added.
  element.ItemName = engine.text(below != nullptr ? below->branch + ("." + name) : name);
  element.IsItem = below != nullptr;
  element.HasChildren = below == nullptr;
  return &element;
}

// Zero or a negative maximum means no limit.
bool IsFull(const _ns1__Browse& request, const _ns1__BrowseResponse& response) {
  return request.MaxElementsReturned > 0 &&
         std::ssize(response.Elements) >= request.MaxElementsReturned;
}

int ServedCount(const Device& device, const Kind& kind) {
  const VeloxLock lock;
  return kit::ServedCount(device.commid, kind.points);
}

// A point without a source ends the list.
void BrowseBranch(Engine& engine, const Device& device, const Kind& kind,
                  const _ns1__Browse& request, _ns1__BrowseResponse& response) {
  // The count is taken under a lock of its own and each position is locked anew, so a long branch
  // doesn't keep others waiting. Sources may change in between, which is why each one is looked up
  // and checked again.
  const int count = ServedCount(device, kind);
  for (int position = 0; position < count && !IsFull(request, response); ++position) {
    const VeloxLock lock;
    const kit::Source source = kit::SourceOf(device.commid, kind.points, position);
    const Item item{&kind, position, source.port, source.point};
    // Ports count from 0 here, and 161 is the last one accepted. A missing source, a port beyond
    // that and a point that can't be read all end up empty and are treated alike below.
    const auto shown = source.exists && source.port <= kLastSourcePort ? item.read() : std::nullopt;
    if (!shown) {
      const char* id =
          kind.points == PNT_AI ? "q0:E_UNCORRECTPROVCONFIG" : "q3:E_UNCORRECTPROVCONFIG";
      // Elements found before this point stay in the answer; the error is added only if the client
      // wants error texts.
      if (request.ReturnErrorText)
        response.Errors = {Error(engine, id, "The prov config is not corrected to the server.")};
      return;
    }
    // Null when the filter has refused the name. Such a point doesn't count towards the maximum
    // either, because IsFull counts the elements that were added.
    if (ns1__BrowseElement* element = AddElement(engine, request, item.leaf(), &kind, response))
      BrowseProperties(engine, request, shown->boolean, device.*kind.writable != 0, *element);
  }
}

// A short request could ask for more properties than the memory holds.
bool AsksTooMuch(std::size_t items, std::size_t names) {
  constexpr std::size_t kMostProperties = 500'000;
  // 1,000 items with 500 names each are just allowed, 1,001 are refused. Browse passes the number
  // of points in the branch as items.
  return items * names > kMostProperties;
}

}  // namespace

int GetStatus(soap* context, _ns1__GetStatus& request, _ns1__GetStatusResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  Engine& engine = Engine::Of(context);
  response.GetStatusResult = ReplyHeader(engine, request.ClientRequestHandle);
  // The status holds lists of strings that must be destroyed, so it comes from its soap_new_
  // function and not from Engine::make.
  ns1__ServerStatus& status = *(response.Status = soap_new_ns1__ServerStatus(context));
  status.ProductVersion = engine.text("OPC XML-DA V1.0,QM7130C XML DA SERVER");
  status.VendorInfo = engine.text("LRWORKS INC.");
  status.SupportedLocaleIDs = {kLocale, "zh-cn"};
  status.SupportedInterfaceVersions = {"XML_DA_Version_1_0"};
  status.StatusInfo = engine.text("started");
  const VeloxLock lock;
  status.StartTime = static_cast<std::time_t>(device->dLastOnlineTime);
  return SOAP_OK;
}

int GetProperties(soap* context, _ns1__GetProperties& request,
                  _ns1__GetPropertiesResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  if (AsksTooMuch(request.ItemIDs.size(), request.PropertyNames.size())) return kRefused;
  Engine& engine = Engine::Of(context);
  response.GetPropertiesResult = ReplyHeader(engine, request.ClientRequestHandle);
  for (const ns1__ItemIdentifier& id : request.ItemIDs) {
    // One item with a path refuses the whole request, including the lists already made for items
    // before it.
    if (!View(id.ItemPath).empty()) return kRefused;
    ns1__PropertyReplyList list;
    list.ItemName = engine.copy(id.ItemName);
    list.ItemPath = engine.copy(id.ItemPath);
    if (ListProperties(engine, *device, request, list))
      response.PropertyLists.push_back(std::move(list));
  }
  // Items were named but no property was asked for, so the lists above carry no properties and
  // this error stands for all of them.
  if (!request.ItemIDs.empty() && !request.ReturnAllProperties && request.PropertyNames.empty() &&
      request.ReturnErrorText)
    response.Errors = {
        Error(engine, "q2:E_UNKNOWNITEMNAME", "The item name is not known to the server.")};
  response.GetPropertiesResult->ReplyTime = Now();
  return SOAP_OK;
}

int Browse(soap* context, _ns1__Browse& request, _ns1__BrowseResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  Engine& engine = Engine::Of(context);
  response.BrowseResult = ReplyHeader(engine, request.ClientRequestHandle);
  // The lock lasts for this statement only; IsForwarding is asked under it.
  if (const VeloxLock lock; !View(request.ItemPath).empty() || !IsForwarding(device->commid))
    return kRefused;
  const std::string_view name = View(request.ItemName);
  for (const Kind& kind : kKinds) {
    const int count = ServedCount(*device, kind);
    // A kind without points isn't shown at the top, and naming its branch finds nothing and is
    // refused at the end. The maximum also holds for the branches: with 2, the first two that have
    // points are listed.
    if (count == 0 || IsFull(request, response)) continue;
    if (name.empty()) AddElement(engine, request, kind.branch, nullptr, response);
    if (name != kind.branch) continue;
    if (AsksTooMuch(count, request.PropertyNames.size())) return kRefused;
    BrowseBranch(engine, *device, kind, request, response);
    return SOAP_OK;
  }
  response.BrowseResult->ReplyTime = Now();
  // Only an empty name may come through the loop. A leaf such as "AiData.prov0003_002a0008"
  // matches no branch and is refused, too.
  return name.empty() ? SOAP_OK : kRefused;
}

}  // namespace xmlda::server
