// The long array of a document, one flat object for each point, written straight as text. As a
// tree of Json, 10,000 points take longer than a turn of the loop may. The text is Json's own.
//
//     Rows rows;
//     for (const Point& point : points) rows.push({{"n", point.name}, {"v", point.number()}});
//     Json::Object().add("items", rows.json()).compact();
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "base/text/json.h"

namespace pubsub {

class Rows {
 public:
  struct Member {
    Member(const char* name, double value) : key(name), number(value) {}
    Member(const char* name, std::string_view value) : key(name), text(value) {}
    const char* key;  // needs no escapes
    double number = 0;
    std::optional<std::string_view> text;
  };
  // kIndented: for a member of the top object of a document that is printed formatted.
  enum Layout { kCompact, kIndented };
  explicit Rows(Layout layout = kCompact) : indented_(layout == kIndented) {}

  void push(std::initializer_list<Member> members);
  bool empty() const { return text_ == "[]"; }
  const std::string& text() const { return text_; }
  Json json() const { return Json::Raw(text_); }

 private:
  bool indented_;
  std::string text_ = "[]";
};

}  // namespace pubsub
