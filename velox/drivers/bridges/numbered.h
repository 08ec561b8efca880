// A template's line may stand for several items with numbered names.
#pragma once

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <string>

namespace bridges {

// The name `steps` behind one that isn't empty: "Tag008" goes on with "Tag009". The tail that
// counts is the last character and the digits before it, six at most.
inline std::string NumberedName(const std::string& name, std::size_t steps) {
  constexpr std::size_t kLongestTail = 6;
  std::size_t tail = 1;
  while (tail < std::min(kLongestTail, name.size()) && std::isdigit(name[name.size() - tail - 1]))
    ++tail;
  const std::size_t prefix = name.size() - tail;
  std::string number = std::to_string(std::strtoul(name.c_str() + prefix, nullptr, 10) + steps);
  number.insert(0, tail - std::min(tail, number.size()), '0');
  return name.substr(0, prefix) + number;
}

}  // namespace bridges
