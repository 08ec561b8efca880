// The basic encoding rules of ASN.1, in which everything above the session layer is written.
//
//     const Element pdu = Parse(bytes);  // absent unless all that is nested in it is sound
//     for (const Element& name : pdu.child(0xA1).children()) Use(name.text());
//     const Buffer answer = Wrap(0xA1, {Number(0x02, 7), Text(0x1A, "LLN0")});
//
// A tag is its identifier octets as a number, just as a trace shows them. An element that isn't
// there has tag 0, no children and the number 0, so a path may be followed first and judged once.
// Elements look at memory that the caller owns.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "stacks/isotcp/isotcp.h"

namespace mms {

using isotcp::Buffer;
using isotcp::Bytes;
using Tag = std::uint32_t;

inline constexpr Tag kIntegerTag = 0x02, kOidTag = 0x06, kVisibleTag = 0x1A, kSequence = 0x30;

struct Element {
  Tag tag = 0;
  Bytes body;
  Bytes whole;  // with tag and length

  explicit operator bool() const { return tag != 0; }
  std::vector<Element> children() const;
  Element at(std::size_t index) const;
  Element child(Tag wanted) const;  // the first with that tag
  std::int64_t integer() const;     // 0 for more than 64 bits
  bool boolean() const { return !body.empty() && body[0] != 0; }
  std::string text() const { return {body.begin(), body.end()}; }
};

// The one element that these bytes are.
Element Parse(Bytes bytes);

void Append(Buffer& to, Bytes more);
Buffer Copy(Bytes bytes);
Buffer Wrap(Tag tag, std::initializer_list<Bytes> parts = {});
Buffer Number(Tag tag, std::int64_t value);
Buffer Flag(Tag tag, bool value);
Buffer Text(Tag tag, std::string_view text);

// The contents of an object identifier, from numbers parted by dots, blanks or commas. Empty when
// the text is none.
Buffer ObjectIdentifier(std::string_view text);
// Hexadecimal digits, padded in front to whole bytes. Anything else in the text is passed over.
Buffer Selector(std::string_view text);

}  // namespace mms
