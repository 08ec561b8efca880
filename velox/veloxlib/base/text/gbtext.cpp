#include "base/text/gbtext.h"

#include <algorithm>
#include <cstring>

#include "base/text/charset.h"
#include "base/text/text.h"

std::string GbText(std::string_view text, std::size_t most) {
  const auto wide = [](char c) { return static_cast<BYTE>(c) >= 0x80; };
  std::string converted{text};
  if (std::ranges::any_of(text, wide) && !IsGb2312(text)) {
    converted.push_back('\0');
    u2g(text.data(), static_cast<int>(text.size()), converted.data(),
        static_cast<int>(converted.size()));
    converted.resize(std::strlen(converted.c_str()));
  }
  std::size_t end = 0;
  for (std::size_t next = 0; next <= std::min(most, converted.size());
       next += wide(converted[next]) ? 2 : 1)
    end = next;
  converted.resize(end);
  return converted;
}
