#include "drivers/cloud/mqtt_pubsub/rows.h"

#include <algorithm>
#include <utility>

#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace pubsub {
namespace {

void AppendText(std::string& out, std::string_view text) {
  const auto escaped = [](unsigned char c) { return c < ' ' || c == '"' || c == '\\'; };
  if (std::ranges::any_of(text, escaped))
    out += Json(text).compact();
  else
    out.append("\"").append(text).append("\"");
}

}  // namespace

void Rows::push(std::initializer_list<Member> members) {
  const bool first = empty();
  text_.pop_back();
  if (!first) text_ += indented_ ? ", " : ",";
  char before = '{';
  for (const Member& member : members) {
    text_ += std::exchange(before, ',');
    text_.append(indented_ ? "\n\t\t\t\"" : "\"").append(member.key);
    text_ += indented_ ? "\":\t" : "\":";
    if (member.text)
      AppendText(text_, *member.text);
    else
      AppendFigure(text_, member.number);
  }
  text_ += indented_ ? "\n\t\t}]" : "}]";
}

}  // namespace pubsub
