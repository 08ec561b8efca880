#include "point/expressions/cal_text.h"

#include <algorithm>
#include <cstdlib>

namespace {
std::string Copy(const char* text, int len, int most) {
  return {text, static_cast<std::size_t>(std::clamp(len, 0, most))};
}
}  // namespace

double c4atod(const char* text, int len) {
  return std::strtod(Copy(text, len, 49).c_str(), nullptr);
}

int c4atoi(const char* text, int len) { return static_cast<int>(c4atol(text, len)); }

long c4atol(const char* text, int len) {
  return std::strtol(Copy(text, len, 511).c_str(), nullptr, 10);
}

std::string ToUpper(std::string_view text) {
  std::string upper(text);
  for (char& c : upper)
    if (c >= 'a' && c <= 'z') c = static_cast<char>(c - 'a' + 'A');
  return upper;
}
