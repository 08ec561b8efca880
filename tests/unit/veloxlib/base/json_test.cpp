/*
 * Checks how JSON is built, written, parsed, looked up and edited. Values are gathered in Json
 * objects and written in compact or formatted form. Parsed text is read through views, which
 * answer with nothing when a member is missing or of another type. Edits go through the owning
 * Json, with a view to say which object inside it is meant.
 */
#include "base/text/json.h"

#include <gtest/gtest.h>

#include <climits>
#include <cmath>

namespace {

TEST(Json, MembersLeaveInTheirOrder) {
  Json values = Json::Array();
  // NAN is written as null, as JSON has no such number, and Raw text goes out unchanged, so 1.50
  // keeps its zero. An empty {} adds nothing at all, here as in add("none", {}) below.
  values.push(1).push(0.5F).push(true).push(nullptr).push(NAN).push(Json::Raw("1.50")).push({});
  const char field[8] = "水\"\n";
  const Json message = Json::Object()
                           .add("z", field)
                           .add("a", std::move(values))
                           .add("none", {})
                           .add("o", Json::Object().add("ms", std::int64_t{1700000000123}));
  EXPECT_EQ(message.compact(),
            R"({"z":"水\"\n","a":[1,0.5,true,null,null,1.50],"o":{"ms":1700000000123}})");
  EXPECT_EQ(message.formatted(),
            "{\n\t\"z\":\t\"水\\\"\\n\",\n\t\"a\":\t[1, 0.5, true, null, null, 1.50],\n"
            "\t\"o\":\t{\n\t\t\"ms\":\t1700000000123\n\t}\n}");
}

TEST(Json, WhatIsMissingOrMistypedGivesNothing) {
  const Json order =
      Json::Parse(R"({"Step":-2.9,"big":1e30,"id":"7","on":false,"list":[{"a":1},3],"no":null})");
  // Lookup by [] ignores letter case and so finds "Step", which exact() doesn't. The fraction is
  // cut off towards zero, so -2.9 gives -2, and 1e30 stops at the type's largest value.
  EXPECT_EQ(order["step"].integer(), -2);
  EXPECT_FALSE(order.exact("step"));
  EXPECT_EQ(order["big"].integer(), INT_MAX);
  EXPECT_EQ(order["big"].integer64(), INT64_MAX);
  EXPECT_EQ(order["id"].text(), "7");
  EXPECT_EQ(order["on"].boolean(), false);
  EXPECT_EQ(order["list"].at(0)["a"].number(), 1);
  EXPECT_EQ(order["list"].items().at(1).integer(), 3);
  EXPECT_EQ(order.members().at(2).key(), "id");
  // A lookup in nothing gives nothing again, so a chain such as ["x"]["y"] needs no test between
  // its steps.
  for (const JsonView nothing : {order["x"], order["x"]["y"], order["list"]["a"], order.at(0),
                                 order["list"].at(2), order["list"].at(-1), order["no"]}) {
    EXPECT_FALSE(nothing.text() || nothing.number() || nothing.integer() || nothing.boolean());
    EXPECT_TRUE(nothing.items().empty() && nothing.members().empty());
  }
  EXPECT_FALSE(order["id"].number() || order["step"].text() || order["step"].boolean());
  EXPECT_TRUE(order.items().empty());
  EXPECT_EQ(order["x"].compact(), "");
}

TEST(Json, ATextEndsAtItsLength) {
  // Every shorter beginning of the text must be refused, not read in part.
  const std::string whole = R"({"a":[1,"b"],"c":2})";
  for (std::size_t size = 0; size < whole.size(); ++size)
    EXPECT_FALSE(Json::Parse({whole.data(), size})) << size;
  // The view covers two of the four digits, and the parser may not read on to 1234.
  EXPECT_EQ(Json::Parse(std::string_view("1234", 2)).integer(), 12);
  // Nesting this deep has to be refused, not followed down until the stack runs out.
  EXPECT_FALSE(Json::Parse(std::string(100000, '[')));
}

TEST(Json, ATemplateIsFilledInPlace) {
  Json form = Json::Parse(R"({"id":{"sn":"","v":1},"n":2})");
  // The copy is taken before the edits and shares nothing with the form, so the last check still
  // sees the old content.
  Json copy = Json::Copy(form["id"]);
  EXPECT_TRUE(form.set(form["id"], "sn", "G1"));
  EXPECT_TRUE(form.set(form, "new", 3));
  // "n" is a number, and a member can be set in an object only.
  EXPECT_FALSE(form.set(form["n"], "x", 4));
  EXPECT_EQ(form.compact(), R"({"id":{"sn":"G1","v":1},"n":2,"new":3})");
  form = std::move(copy);
  EXPECT_EQ(form.compact(), R"({"sn":"","v":1})");
}

}  // namespace
