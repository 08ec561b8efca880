// Walking configuration text. Items are positional and end at a comma; the walk cuts each
// one out in place.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "base/text/text.h"
#include "base/types.h"

class ItemWalk {
 public:
  explicit ItemWalk(char* text) : next_(text) {}

  // The next item, or null at the end. An empty rest is no item.
  char* Next() {
    char* item = next_;
    if (item == nullptr) return nullptr;
    if (GetParamItem(item, &next_)) {
      *next_++ = 0;
      return item;
    }
    return *item != 0 ? item : nullptr;
  }

 private:
  char* next_;
};

inline bool IsEnd(const char* item) {
  const std::string_view text(item);
  return text.substr(0, text.find_last_not_of(' ') + 1) == "end";
}

// A decimal number. What isn't one, or isn't finite as a float, counts as an empty item.
inline double RealOr(const char* item, double whenEmpty) {
  char* rest;
  const double value = std::strtod(item, &rest);
  return rest != item && std::fabs(value) <= FLT_MAX ? value : whenEmpty;  // false for a NaN
}

// Numbers count from 1 in the file. 0, an empty item and nonsense mean the first.
inline int IndexFrom(const char* item) {
  const int number = ATOI(item);
  return number > 0 ? number - 1 : 0;
}

// Repeat counts below 1 count as 1.
inline int CountFrom(const char* item) {
  const int count = ATOI(item);
  return count > 0 ? count : 1;
}
