/*
 * Pushes the same five rows into a compact and an indented pubsub::Rows and into a Json tree, and
 * expects equal text from them before each row, the empty list included.
 */
#include "drivers/cloud/mqtt_pubsub/rows.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(CloudRows, ReadAsTheLibraryPrintsThem) {
  const std::pair<const char*, double> cases[] = {
      {"水位", 12.345678F}, {"", -1}, {"a\"b", 4294967295.0}, {"c\\d", NAN}, {"\t\x01", 1e30}};
  pubsub::Rows compact, indented(pubsub::Rows::kIndented);
  Json tree = Json::Array();
  const auto document = [](Json data) { return Json::Object().add("data", std::move(data)); };
  for (const auto& [name, value] : cases) {
    EXPECT_EQ(compact.text(), tree.compact());
    EXPECT_EQ(document(indented.json()).formatted(), document(Json::Copy(tree)).formatted());
    for (pubsub::Rows* rows : {&compact, &indented}) rows->push({{"n", name}, {"v", value}});
    tree.push(Json::Object().add("n", name).add("v", value));
  }
  // The loop compares before it pushes, so the fifth row shows only here.
  EXPECT_EQ(compact.text(), tree.compact());
}

}  // namespace
