// Items and their points: Read and Write. A name says which collecting point it is, so any point
// can be read; only those that the port forwards can be written. Settings are the first group's.
#include <cfloat>
#include <cmath>

#include "base/lock.h"
#include "base/log.h"
#include "base/text/format.h"
#include "base/text/textparse.h"
#include "driverkit/points/image.h"
#include "driverkit/points/source.h"
#include "drivers/bridges/opcxmlda/server/port.h"
#include "point/pointimage.h"

namespace xmlda::server {
namespace {

// Turns item names into points and carries values between points and SOAP records. Item::Parse
// splits a name, Item::read fetches the record of its kind, and a Show overload makes a Shown of
// it, which ShowValue puts into a reply. An order to write passes the checks of WriteItem, then
// WriteBoolean or WriteNumber converts its text and stores it; a failure travels back as a
// ResultID, so the other items are still served. Functions that hold the lock call others that
// take it, so it must let the same thread in again.
constexpr int kLongestId = 255;
constexpr char kBadType[] = "ns1:E_BADTYPE", kRange[] = "ns1:E_RANGE";
constexpr char kReadOnly[] = "ns1:E_READONLY", kFailed[] = "ns1:E_FAIL";

constexpr std::string_view kFractions[] = {"xsd:double", "xsd:float", "xsd:decimal", "xsd:string"};
constexpr std::string_view kWholeNumbers[] = {
    "xsd:byte", "xsd:unsignedByte", "xsd:short", "xsd:unsignedShort",
    "xsd:int",  "xsd:unsignedInt",  "xsd:long",  "xsd:unsignedLong"};

Shown Number(float value, bool good) { return {NumberText(value), false, good}; }
Shown Boolean(bool value, bool good) { return {BooleanText(value), true, good}; }

// A state of 0 makes the quality bad; the value is shown all the same.
Shown Show(const AI_DEF& point) { return Number(point.EuValue, point.AiState != 0); }
Shown Show(const PI_DEF& point) { return Number(point.EuValue, point.PiState != 0); }
Shown Show(const SAM_DEF& point) { return Number(point.EuValue, point.SamState != 0); }
// A double point is off with 2.
Shown Show(const DI_DEF& point) { return Boolean(point.Status % 2 != 0, point.DiState != 0); }
// fixdatatype tells which member of fixdatavalue counts. A setting has no state to look at here,
// so it is shown as good.
Shown Show(const FIX_DEF& point) {
  return IsStatusSetting(point.fixdatatype) ? Boolean(point.fixdatavalue.bStatus != 0, true)
                                            : Number(point.fixdatavalue.fValue, true);
}

// Record must be the type that belongs to item.kind->points, because GetPntMsg fills it through a
// pointer according to that kind. Item::read makes the pairs. A result of 0 means that there is
// nothing to show.
template <class Record>
std::optional<Shown> ReadAs(const Item& item) {
  Record record{};
  const VeloxLock lock;
  if (GetPntMsg(item.port, item.point, &record, item.kind->points, PNT_ALL) == 0)
    return std::nullopt;
  return Show(record);
}

// The functions that write give the ResultID of a failure, or null and what was written.

const char* Unsupported(const ns1__ItemValue& order) {
  ConsolePrint("Write: unsupport datatype: itemname = %s, datatype = %s\n", order.ItemName,
               order.ValueTypeQualifier);
  return kBadType;
}

// A setting keeps its type: its device's words are made by it.
FIX_DEF SettingOf(const Item& item) {
  FIX_DEF setting{};
  GetPntMsg(item.port, item.point, &setting, PNT_FIX, PNT_ALL);
  return setting;
}

// Reads the whole record, changes the one member that its type uses and stores it again, so the
// type stays as it was. The caller holds the lock, or another change could slip in between reading
// and storing. A status takes any value but 0 as on.
bool WriteSetting(const Item& item, float value) {
  FIX_DEF setting = SettingOf(item);
  if (IsStatusSetting(setting.fixdatatype))
    setting.fixdatavalue.bStatus = value != 0;
  else
    setting.fixdatavalue.fValue = value;
  return SetPntMsg(item.port, item.point, &setting, PNT_FIX, PNT_SECOND_VALUE) != 0;
}

// The type that an order names. Of a setting that of the value counts, too.
std::string_view TypeOf(const Item& item, const ns1__ItemValue& order) {
  // With no qualifier and a value of type xsd:int, a setting gives "xsd:int", but an analog point
  // gives an empty text, which both writers accept as any type.
  const bool own = order.ValueTypeQualifier == nullptr && item.kind->points == PNT_FIX;
  return View(own ? order.Value->type : order.ValueTypeQualifier);
}

const char* WriteBoolean(const Item& item, const ns1__ItemValue& order, Shown& written) {
  const std::string_view type = TypeOf(item, order);
  if (!type.empty() && type != kBoolean && type != "xsd:string") return Unsupported(order);
  const bool on = IsTrue(order.Value->text);
  // This is what was ordered, not what is read back from the point. The caller shows it only if
  // nothing has failed.
  written = Boolean(on, true);
  const bool stored =
      item.kind->points == PNT_FIX
          ? WriteSetting(item, on)
          : kit::WriteState(item.port, item.point, ShownStatus(item.port, item.point, on));
  return stored ? nullptr : kFailed;
}

const char* WriteNumber(const Item& item, const ns1__ItemValue& order, Shown& written) {
  const std::string_view type = TypeOf(item, order);
  // xsd:string counts as a fraction, so texts are parsed as such. A type in neither list, such as
  // xsd:boolean, is refused for a number.
  const bool whole = std::ranges::count(kWholeNumbers, type) != 0;
  if (!type.empty() && !whole && std::ranges::count(kFractions, type) == 0)
    return Unsupported(order);
  const PNT_KIND kind = item.kind->points;
  const char* text = order.Value->text;
  char* end = nullptr;
  // For a point, a whole type cuts the text at the first character that isn't a digit: "12.7" as
  // xsd:int writes 12. A setting takes 12.7 whatever numeric type is named.
  const double number = whole && kind != PNT_FIX ? static_cast<double>(std::strtoll(text, &end, 10))
                                                 : std::strtod(text, &end);
  // Nothing could be parsed, as with "abc" or an empty text. Text after a number is ignored: "5
  // bar" gives 5.
  if (end == text) return kBadType;
  // Written as a negation so that NaN, for which every comparison is false, is refused along with
  // infinity and numbers such as 1e39 that a float can't hold.
  if (!(std::abs(number) <= FLT_MAX)) return kRange;
  const auto value = static_cast<float>(number);
  written = Number(value, true);
  const bool stored = kind == PNT_FIX ? WriteSetting(item, value)
                                      : kit::WriteValue(item.port, kind, item.point, value);
  return stored ? nullptr : kFailed;
}

const char* WriteItem(const Device& device, const ns1__ItemValue& order, Shown& written) {
  const auto item = Item::Parse(order.ItemName);
  if (!item) return kInvalidItem;
  // Held until the value is stored, so that the forwarding, the permission and a setting's type
  // can't change between the checks and the write.
  const VeloxLock lock;
  // The kind must be tested first, since IsForwarded and the lines below follow the pointer.
  if (item->kind == nullptr || !IsForwarded(device, *item)) return kUnknownItem;
  if (device.*item->kind->writable == 0) return kReadOnly;
  // Both writers and TypeOf read through Value, so a missing one has to be caught here.
  if (order.Value == nullptr) return kBadType;
  const PNT_KIND kind = item->kind->points;
  // A setting may be of either sort, and only its record tells which; for the other points the
  // kind decides.
  const bool boolean =
      kind == PNT_DI || (kind == PNT_FIX && IsStatusSetting(SettingOf(*item).fixdatatype));
  return boolean ? WriteBoolean(*item, order, written) : WriteNumber(*item, order, written);
}

}  // namespace

std::optional<Item> Item::Parse(const char* name) {
  Item item;
  char letter = 0;
  float factor = 0;
  if (name == nullptr || GetProvPointAndPortPoint(name, kLongestId, &item.position, &letter,
                                                  &item.port, &item.point, &factor) != 0)
    return std::nullopt;
  // Names count from 1 and the fields from 0: "prov0003_002a0008" gives position 2, port 1 and
  // point 7. A number of 0 or less becomes -1, which no point has.
  for (int* number : {&item.position, &item.port, &item.point}) *number = std::max(*number, 0) - 1;
  // Capital letters are taken as well. An unknown letter leaves kind null but still returns an
  // item, so callers must test both.
  for (const Kind& kind : kKinds)
    if (std::tolower(letter) == kind.letter) item.kind = &kind;
  return item;
}

// The reverse of Parse, without the branch: position 2, port 1, point 7 of the kind 'a' give
// "prov0003_002a0008". The kind mustn't be null.
std::string Item::leaf() const {
  return Format("prov%04d_%03d%c%04d", position + 1, port + 1, kind->letter, point + 1);
}

std::optional<Shown> Item::read() const {
  if (kind == nullptr) return std::nullopt;
  switch (kind->points) {
    case PNT_AI:
      return ReadAs<AI_DEF>(*this);
    case PNT_DI:
      return ReadAs<DI_DEF>(*this);
    case PNT_PI:
      return ReadAs<PI_DEF>(*this);
    case PNT_SAM:
      return ReadAs<SAM_DEF>(*this);
    // Stands for PNT_FIX, the last of kKinds. A kind added there needs a case of its own, or its
    // data would be read into a FIX_DEF.
    default:
      return ReadAs<FIX_DEF>(*this);
  }
}

bool IsForwarded(const Device& device, const Item& item) {
  const VeloxLock lock;
  const auto at = [&](int position) {
    const kit::Source source = kit::SourceOf(device.commid, item.kind->points, position);
    return source.exists && source.port == item.port && source.point == item.point;
  };
  // The position in the name is only a hint. If it is right, one lookup is enough; if not, the
  // point may still be forwarded at another place, which the map finds.
  if (at(item.position)) return true;
  auto& positions = device.positions[item.kind];
  if (positions.empty()) {
    for (int i = 0; i < kit::ServedCount(device.commid, item.kind->points); ++i) {
      const kit::Source source = kit::SourceOf(device.commid, item.kind->points, i);
      // If a point is forwarded twice, emplace keeps the first position.
      positions.emplace(std::pair{source.port, source.point}, i);
    }
  }
  const auto found = positions.find({item.port, item.point});
  // The map may be older than the present sources, so what it says is checked before it is
  // believed.
  return found != positions.end() && at(found->second);
}

void ShowValue(Engine& engine, const Shown& shown, ns1__ItemValue& to) {
  to.Value = engine.value(shown.text, shown.type());
  // Points to the same text as the value's type, so the two can't differ.
  to.ValueTypeQualifier = to.Value->type;
  to.Quality = engine.make<ns1__OPCQuality>();
  // Good is the schema's default, which not every client applies.
  to.Quality->QualityField =
      engine.make(shown.good ? ns1__qualityBits::good : ns1__qualityBits::bad);
}

ns1__ItemValue Answer(Engine& engine, const char* name, const char* path, const char* handle) {
  ns1__ItemValue answer;
  answer.ItemName = engine.copy(name);
  answer.ItemPath = engine.copy(path);
  answer.ClientItemHandle = engine.copy(handle);
  const auto item = Item::Parse(name);
  // Three ways out: a value with its time; a ResultID, for a name that can't be parsed or a point
  // that can't be read; or neither, for a name whose letter means nothing.
  if (const auto shown = item ? item->read() : std::nullopt) {
    ShowValue(engine, *shown, answer);
    answer.Timestamp = engine.make(Now());
  } else if (!item || item->kind != nullptr) {
    answer.ResultID = engine.text(item ? kUnknownItem : kInvalidItem);
  }
  return answer;
}

int Read(soap* context, _ns1__Read& request, _ns1__ReadResponse& response) {
  // The device only has to exist. It isn't used further, since reading doesn't depend on what it
  // forwards.
  if (!GetCommidAndIDevIdx(context->endpoint)) return kNoDevice;
  Engine& engine = Engine::Of(context);
  response.ReadResult = ReplyHeader(engine, request.Options);
  if (request.ItemList != nullptr && !request.ItemList->Items.empty()) {
    response.RItemList = soap_new_ns1__ReplyItemList(context);
    for (const ns1__ReadRequestItem& item : request.ItemList->Items)
      response.RItemList->Items.push_back(
          Answer(engine, item.ItemName, item.ItemPath, item.ClientItemHandle));
  }
  response.ReadResult->ReplyTime = Now();
  return SOAP_OK;
}

// Items are answered when the client asks for anything about them, and all when one has failed.
int Write(soap* context, _ns1__Write& request, _ns1__WriteResponse& response) {
  const auto device = GetCommidAndIDevIdx(context->endpoint);
  if (!device) return kNoDevice;
  Engine& engine = Engine::Of(context);
  // It has waited for another one, and its client has given it up.
  if (engine.callerHasGone()) return SOAP_EOF;
  response.WriteResult = ReplyHeader(engine, request.Options);
  if (request.ItemList == nullptr || request.ItemList->Items.empty()) return SOAP_OK;
  const ns1__RequestOptions options = request.Options ? *request.Options : ns1__RequestOptions{};
  bool answered = request.ReturnValuesOnReply || options.ReturnItemName || options.ReturnItemPath ||
                  options.ReturnItemTime;
  response.RItemList = soap_new_ns1__ReplyItemList(context);
  for (const ns1__ItemValue& order : request.ItemList->Items) {
    // Every order gets its entry at once, even if no answer may be needed: when the third one
    // fails, the first two must be there as well.
    ns1__ItemValue& answer = response.RItemList->Items.emplace_back();
    Shown written;
    const char* failure = WriteItem(*device, order, written);
    answered |= failure != nullptr;
    answer.ResultID = engine.copy(failure);
    if (request.ReturnValuesOnReply && !failure) ShowValue(engine, written, answer);
    // A failed item carries its handle and name even if the client asked for neither, so that the
    // failure can be matched to its order.
    if (request.ReturnValuesOnReply || failure)
      answer.ClientItemHandle = engine.copy(order.ClientItemHandle);
    if (options.ReturnItemName || failure) answer.ItemName = engine.copy(order.ItemName);
    if (options.ReturnItemPath) answer.ItemPath = engine.text("");
    if (options.ReturnItemTime) answer.Timestamp = engine.make(Now());
  }
  // Nothing was asked for and nothing has failed, so the prepared entries go and the list is sent
  // empty.
  if (!answered) response.RItemList->Items.clear();
  response.WriteResult->ReplyTime = Now();
  return SOAP_OK;
}

}  // namespace xmlda::server
