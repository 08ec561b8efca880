// The binary encoding, for both roles. Structures are written and read member by member:
//
//     out.nodeId(node).u32(attribute).string(range);
//
//     for (std::size_t n = in.count(); n > 0 && in.ok(); --n) values.push_back(in.dataValue());
//     if (!in.ok()) return kBadDecodingError;
//
// A Decoder never passes its end. After the first fault everything reads as empty, so a whole
// structure is read first and judged once.
#pragma once

#include <bit>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "stacks/opcua/types.h"

namespace ua {

class Encoder {
 public:
  Encoder& number(std::uint64_t value, int width);
  Encoder& u8(std::uint8_t value) { return number(value, 1); }
  Encoder& u16(std::uint16_t value) { return number(value, 2); }
  Encoder& u32(std::uint32_t value) { return number(value, 4); }
  Encoder& time(DateTime value) { return number(static_cast<std::uint64_t>(value), 8); }
  Encoder& f64(double value) { return number(std::bit_cast<std::uint64_t>(value), 8); }
  Encoder& count(std::size_t elements) { return number(elements, 4); }
  Encoder& raw(std::string_view bytes);
  Encoder& string(std::string_view text);  // or a byte string
  Encoder& strings(const std::vector<std::string>& texts);
  Encoder& numbers(const std::vector<std::uint32_t>& values);
  Encoder& nodeId(const NodeId& value);  // or an expanded one of this server
  Encoder& name(const QualifiedName& value);
  Encoder& text(const LocalizedText& value);
  Encoder& object(const ExtensionObject& value);
  Encoder& variant(const Variant& value);
  Encoder& dataValue(const DataValue& value);

  std::size_t size() const { return bytes_.size(); }
  const std::string& bytes() const { return bytes_; }
  std::string take() { return std::move(bytes_); }

 private:
  std::string bytes_;
};

class Decoder {
 public:
  static constexpr int kDeepest = 32;  // values inside of values

  explicit Decoder(std::string_view bytes) : bytes_(bytes), in_(bytes.data(), bytes.size()) {}
  bool ok() const { return in_.ok(); }
  void fail() { in_.skip(in_.left() + 1); }
  std::size_t position() const { return in_.pos(); }
  std::string_view rest() const { return bytes_.substr(in_.pos()); }

  std::uint64_t number(int width) { return in_.number(width, false); }
  bool boolean() { return in_.u8() != 0; }
  std::uint8_t u8() { return in_.u8(); }
  std::uint16_t u16() { return in_.u16le(); }
  std::uint32_t u32() { return in_.u32le(); }
  DateTime time() { return static_cast<DateTime>(in_.u64le()); }
  double f64() { return in_.f64le(); }
  // The length of an array: 0 for null, and never more than `most` or than bytes are left.
  std::size_t count(std::size_t most = SIZE_MAX);
  std::string_view raw(std::size_t count);
  std::string_view view() { return raw(count()); }  // a string, where it lies
  std::string string() { return std::string(view()); }
  std::vector<std::string> strings();
  std::vector<std::uint32_t> numbers();
  NodeId nodeId();
  QualifiedName name();
  LocalizedText text();
  ExtensionObject object();
  Variant variant();  // a matrix becomes a plain array
  DataValue dataValue();
  void skip(Type type);  // one value

 private:
  NodeId nodeId(std::uint8_t form);
  void skipExpandedNodeId();
  void skipDiagnostics();

  std::string_view bytes_;
  ByteReader in_;
  int depth_ = 0;
};

}  // namespace ua
