#include "drivers/cloud/outline.h"

#include <algorithm>
#include <string>
#include <vector>

namespace cloud {
namespace {

constexpr std::size_t kMostValues = 20 * kMostEntries;
constexpr std::size_t kLongestOutline = 4096;

// Behind the text that begins with the quotation mark at `start`, or the document's end.
std::size_t EndOfText(std::string_view document, std::size_t start) {
  std::size_t at = start + 1;
  while (at < document.size() && document[at] != '"') at += document[at] == '\\' ? 2 : 1;
  return std::min(at + 1, document.size());
}

bool Opens(char c) { return c == '{' || c == '['; }
bool Closes(char c) { return c == '}' || c == ']'; }

}  // namespace

bool HasTooManyEntries(std::string_view document) {
  std::vector<std::size_t> entries{1};  // of each list and object that is open
  std::size_t values = 0;
  for (std::size_t i = 0; i < document.size(); ++i) {
    const char c = document[i];
    if (c == '"') i = EndOfText(document, i) - 1;
    if (Closes(c) && entries.size() > 1) entries.pop_back();
    if (c == ',' && ++entries.back() > kMostEntries) return true;
    if (Opens(c)) entries.push_back(1);
    if ((c == ',' || Opens(c)) && ++values > kMostValues) return true;
  }
  return false;
}

Json OutlineOf(std::string_view document) {
  std::string outline;
  std::size_t whole = 0;  // of it, up to the last whole member
  int depth = 0;
  for (std::size_t i = 0; i < document.size() && outline.size() < kLongestOutline; ++i) {
    const char c = document[i];
    if (Closes(c)) --depth;
    const std::size_t end = c == '"' ? EndOfText(document, i) : i + 1;
    if (c == ',' && depth == 1) whole = outline.size();
    if (depth <= 1) outline += document.substr(i, end - i);
    if (Opens(c) && ++depth == 1) whole = outline.size();
    if (Closes(c) && depth <= 0) return Json::Parse(outline);
    i = end - 1;
  }
  if (whole == 0) return {};
  const bool isList = outline[outline.find_first_of("{[")] == '[';
  return Json::Parse(outline.substr(0, whole) + (isList ? ']' : '}'));
}

}  // namespace cloud
