// The built-in types, byte by byte.
#include "stacks/opcua/codec.h"

namespace ua {
namespace {

constexpr std::uint32_t kNoString = 0xFFFFFFFF;
constexpr std::size_t kMostStrings = 1024;  // lists of locales, profiles and addresses
enum { kTwoBytes = 0, kFourBytes = 1, kHasServer = 0x40, kHasNamespaceUri = 0x80 };  // node ids
enum { kHasLocale = 1, kHasText = 2 };
enum { kHasDimensions = 0x40, kIsArray = 0x80 };
enum {
  kHasValue = 1,
  kHasStatus = 2,
  kHasSourceTime = 4,
  kHasServerTime = 8,
  kHasSourcePicoseconds = 16,
  kHasServerPicoseconds = 32,
};

}  // namespace

Encoder& Encoder::number(std::uint64_t value, int width) {
  char bytes[8];
  ByteWriter(bytes, sizeof bytes).u64le(value);
  return raw({bytes, static_cast<std::size_t>(std::min(width, 8))});
}

Encoder& Encoder::raw(std::string_view bytes) {
  bytes_ += bytes;
  return *this;
}

Encoder& Encoder::string(std::string_view text) {
  return text.empty() ? u32(kNoString) : count(text.size()).raw(text);
}

Encoder& Encoder::strings(const std::vector<std::string>& texts) {
  count(texts.size());
  for (const std::string& text : texts) string(text);
  return *this;
}

Encoder& Encoder::numbers(const std::vector<std::uint32_t>& values) {
  count(values.size());
  for (const std::uint32_t value : values) u32(value);
  return *this;
}

Encoder& Encoder::nodeId(const NodeId& value) {
  if (value.kind == NodeId::kGuid) return u8(value.kind).u16(value.space).raw(value.text);
  if (value.kind != NodeId::kNumeric) return u8(value.kind).u16(value.space).string(value.text);
  if (value.space == 0 && value.number <= 0xFF) return u8(kTwoBytes).number(value.number, 1);
  if (value.space <= 0xFF && value.number <= 0xFFFF)
    return u8(kFourBytes).number(value.space, 1).number(value.number, 2);
  return u8(value.kind).u16(value.space).u32(value.number);
}

Encoder& Encoder::name(const QualifiedName& value) { return u16(value.space).string(value.name); }

Encoder& Encoder::text(const LocalizedText& value) {
  u8((value.locale.empty() ? 0 : kHasLocale) | (value.text.empty() ? 0 : kHasText));
  if (!value.locale.empty()) string(value.locale);
  return value.text.empty() ? *this : string(value.text);
}

Encoder& Encoder::object(const ExtensionObject& value) {
  nodeId(value.encoding);
  return value.encoding.null() ? u8(0) : u8(1).count(value.body.size()).raw(value.body);
}

Encoder& Encoder::variant(const Variant& value) {
  u8(static_cast<int>(value.type) | (value.length < 0 ? 0 : kIsArray));
  if (value.length >= 0) count(value.length);
  return raw(value.body);
}

Encoder& Encoder::dataValue(const DataValue& value) {
  const bool hasValue = value.value.type != Type::kNull;
  u8((hasValue ? kHasValue : 0) | (value.status != kGood ? kHasStatus : 0) |
     (value.sourceTime != 0 ? kHasSourceTime : 0) | (value.serverTime != 0 ? kHasServerTime : 0));
  if (hasValue) variant(value.value);
  if (value.status != kGood) u32(value.status);
  if (value.sourceTime != 0) time(value.sourceTime);
  if (value.serverTime != 0) time(value.serverTime);
  return *this;
}

std::size_t Decoder::count(std::size_t most) {
  const auto length = static_cast<std::int32_t>(u32());
  if (length <= 0) return 0;
  if (static_cast<std::size_t>(length) > std::min(most, in_.left())) fail();
  return ok() ? length : 0;
}

std::string_view Decoder::raw(std::size_t count) {
  const std::string_view bytes = rest().substr(0, count);
  in_.skip(count);
  return ok() ? bytes : std::string_view{};
}

std::vector<std::string> Decoder::strings() {
  std::vector<std::string> texts(count(kMostStrings));
  for (std::string& text : texts) text = view();
  return texts;
}

std::vector<std::uint32_t> Decoder::numbers() {
  std::vector<std::uint32_t> values(count(in_.left() / 4));
  for (std::uint32_t& value : values) value = u32();
  return values;
}

NodeId Decoder::nodeId() { return nodeId(u8()); }

NodeId Decoder::nodeId(std::uint8_t form) {
  if (form == kTwoBytes) return u8();
  const std::uint16_t space = form == kFourBytes ? u8() : u16();
  switch (form) {
    case kFourBytes:
      return {space, u16()};
    case NodeId::kNumeric:
      return {space, u32()};
    case NodeId::kGuid:
      return {space, std::string(raw(WidthOf(Type::kGuid))), NodeId::kGuid};
    case NodeId::kString:
    case NodeId::kOpaque:
      return {space, string(), static_cast<NodeId::Kind>(form)};
    default:
      fail();
      return {};
  }
}

QualifiedName Decoder::name() { return {u16(), string()}; }

LocalizedText Decoder::text() {
  const std::uint8_t has = u8();
  return {has & kHasLocale ? string() : "", has & kHasText ? string() : ""};
}

ExtensionObject Decoder::object() {
  ExtensionObject object{nodeId()};
  const std::uint8_t form = u8();  // none, binary, XML
  if (form > 2) fail();
  if (form != 0) object.body = view();
  return object;
}

Variant Decoder::variant() {
  const std::uint8_t form = u8();
  Variant value{static_cast<Type>(form & 0x3F)};
  if (value.type == Type::kNull) return value;
  if (++depth_ > kDeepest || value.type > Type::kDiagnosticInfo) fail();
  if (form & kIsArray) value.length = static_cast<std::int32_t>(count());
  const std::size_t start = position();
  for (int n = value.length < 0 ? 1 : value.length; n > 0 && ok(); --n) skip(value.type);
  // One that lies inside of another is kept as a part of that.
  if (--depth_ == 0) value.body = bytes_.substr(start, position() - start);
  if (form & kHasDimensions) raw(4 * count());
  return ok() ? value : Variant{};
}

DataValue Decoder::dataValue() {
  const std::uint8_t has = u8();
  DataValue value;
  if (has & kHasValue) value.value = variant();
  if (has & kHasStatus) value.status = u32();
  if (has & kHasSourceTime) value.sourceTime = time();
  if (has & kHasSourcePicoseconds) u16();
  if (has & kHasServerTime) value.serverTime = time();
  if (has & kHasServerPicoseconds) u16();
  return value;
}

void Decoder::skipExpandedNodeId() {
  const std::uint8_t form = u8();
  nodeId(form & 0x3F);
  if (form & kHasNamespaceUri) view();
  if (form & kHasServer) u32();
}

void Decoder::skipDiagnostics() {
  enum { kIndexes = 0x0F, kHasInfo = 0x10, kHasInnerStatus = 0x20, kHasInner = 0x40 };
  for (int depth = 0; depth < kDeepest; ++depth) {
    const unsigned has = u8();
    raw(4 * std::popcount(has & kIndexes));
    if (has & kHasInfo) view();
    if (has & kHasInnerStatus) u32();
    if (!(has & kHasInner)) return;
  }
  fail();
}

void Decoder::skip(Type type) {
  switch (type) {
    case Type::kString:
    case Type::kByteString:
    case Type::kXmlElement:
      view();
      break;
    case Type::kNodeId:
      nodeId();
      break;
    case Type::kExpandedNodeId:
      skipExpandedNodeId();
      break;
    case Type::kQualifiedName:
      name();
      break;
    case Type::kLocalizedText:
      text();
      break;
    case Type::kExtensionObject:
      object();
      break;
    case Type::kDataValue:
      dataValue();
      break;
    case Type::kVariant:
      variant();
      break;
    case Type::kDiagnosticInfo:
      skipDiagnostics();
      break;
    default:
      raw(WidthOf(type));
  }
}

}  // namespace ua
