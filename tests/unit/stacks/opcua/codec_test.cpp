/*
 * Checks the binary encoding by itself, and then the node store and index ranges that rest on its
 * values, with neither sockets nor a server. Values pass through Encoder, are compared with bytes
 * written out here, and come back through Decoder. A Decoder reports bad input only through ok(),
 * so the tests read first and ask afterwards.
 */
#include "stacks/opcua/codec.h"

#include <gtest/gtest.h>

#include "stacks/opcua/nodes.h"

using namespace ua;
using namespace std::string_literals;

// The examples of the standard's chapter on the binary encoding, and their neighbours.
TEST(OpcUaCodec, ValuesAreTheStandardsBytes) {
  // The first byte is the type, with 0x80 added for an array: 0x0C is a string, 0x8C an array of
  // them. Numbers have their lowest byte first, so 1000000000, which is 0x3B9ACA00, becomes 00 CA
  // 9A 3B. Node ids take the shortest form that holds them: 72 needs one byte, while namespace 256
  // no longer fits in one and forces the long form. Text lengths count bytes, so 水 counts as
  // three.
  const std::pair<Variant, std::string> rows[] = {
      {Variant::Integer(Type::kInt32, 1000000000), "\x06\x00\xCA\x9A\x3B"s},
      {Variant::Float(-6.5F), "\x0A\x00\x00\xD0\xC0"s},
      {Variant::String("水Boy"), "\x0C\x06\0\0\0\xE6\xB0\xB4\x42oy"s},
      {Variant::Of(NodeId{72}), "\x11\x00\x48"s},
      {Variant::Of(NodeId{5, 1025}), "\x11\x01\x05\x01\x04"s},
      {Variant::Of(NodeId{256, 1}), "\x11\x02\x00\x01\x01\0\0\0"s},
      {Variant::Of(NodeId{1, "Hot水"}), "\x11\x03\x01\0\x06\0\0\0Hot\xE6\xB0\xB4"s},
      {Variant::Of(LocalizedText{"", "x"}), "\x15\x02\x01\0\0\0x"s},
      {Variant::Strings({"x", ""}), "\x8C\x02\0\0\0\x01\0\0\0x\0\0\0\0"s},
  };
  for (const auto& [value, bytes] : rows) {
    EXPECT_EQ(Encoder().variant(value).bytes(), bytes);
    EXPECT_EQ(Decoder(bytes).variant(), value);
    // Every proper prefix has to fail, the empty one included.
    for (std::size_t cut = 0; cut < bytes.size(); ++cut) {
      Decoder in(std::string_view(bytes).substr(0, cut));
      in.variant();
      EXPECT_FALSE(in.ok()) << cut;
    }
  }
  // The same two bytes, 0xFFFE, are read as signed and then as unsigned.
  EXPECT_EQ(Decoder("\x04\xFE\xFF").variant().number(), -2);
  EXPECT_EQ(Decoder("\x05\xFE\xFF").variant().number(), 65534);
}

TEST(OpcUaCodec, LengthsAndDepthsFromOutsideAreBounded) {
  std::string values, variants;
  // Each pair opens a data value inside a variant, and each five bytes an array of one variant
  // inside another. Without a limit on depth, 100000 levels would exhaust the stack of a recursive
  // decoder.
  for (int i = 0; i < 100000; ++i) {
    values += "\x17\x01";
    variants += "\x98\x01\0\0\0"s;
  }
  // The third row claims 2147483647 strings and brings none, so a count must not be trusted with
  // memory before the bytes are there.
  for (const std::string& bytes :
       {values + '\0', variants + '\0', "\x8C\xFF\xFF\xFF\x7F"s, "\x1A\0"s,
        "\x19" + std::string(100000, 0x40) + '\0', "\x11\x06\0\0"s}) {
    Decoder in(bytes);
    in.variant();
    EXPECT_FALSE(in.ok());
  }
}

TEST(OpcUaNodes, RangesCutArraysAndTexts) {
  const Variant array = Variant::Strings({"a", "bb", "c"});
  const struct {
    Variant whole;
    const char* range;
    Status status;
    Variant part;
  } rows[] = {
      {array, "1", kGood, Variant::Strings({"bb"})},
      {array, "1:4294967295", kGood, Variant::Strings({"bb", "c"})},
      {Variant::String("abcd"), "1:2", kGood, Variant::String("bc")},
      {array, "3", kBadIndexRangeNoData, array},
      {Variant::Float(1), "0", kBadIndexRangeNoData, Variant::Float(1)},
      {array, "2:1", kBadIndexRangeInvalid, array},
      {array, "-1", kBadIndexRangeInvalid, array},
  };
  // The row is copied because CutToRange works in place. An end beyond the last element is cut
  // back, a start beyond it finds no data, and on any failure here the value stays whole.
  for (auto row : rows) {
    EXPECT_EQ(CutToRange(row.whole, row.range), row.status) << row.range;
    EXPECT_EQ(row.whole, row.part) << row.range;
  }
}

TEST(OpcUaNodes, AStoreWorksWithoutAServer) {
  NodeStore nodes;
  const Placement flow{{1, "flow"}, id::kObjectsFolder, id::kOrganizes, {1, "Flow"}, 63};
  const std::size_t before = nodes.find(id::kObjectsFolder)->references.size();
  EXPECT_EQ(nodes.add(NodeClass::kVariable, flow, {.dataType = id::kNumber}), kGood);
  EXPECT_EQ(nodes.add(NodeClass::kVariable, flow, {}), kBadNodeIdExists);
  // One more and not two: the refused duplicate must leave no second reference at the parent.
  EXPECT_EQ(nodes.find(id::kObjectsFolder)->references.size(), before + 1);
  EXPECT_EQ(nodes.write(flow.id, {Variant::Float(3)}), kGood);
  // kNumber admits the float above but no text, and the value read below is still the 3 from
  // before.
  EXPECT_EQ(nodes.write(flow.id, {Variant::String("3")}), kBadTypeMismatch);
  EXPECT_EQ(nodes.read(flow.id).value, Variant::Float(3));
}
