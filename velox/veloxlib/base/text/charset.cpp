#include "base/text/charset.h"

#include <algorithm>

#include "base/text/gb2312.h"
#include "base/text/text.h"
#include "base/text/utf8.h"

namespace {

// The bytes of the UTF-8 character that the text begins with; 0 when it begins with none.
std::size_t CharacterSize(std::string_view text) {
  const auto lead = static_cast<BYTE>(text.front());
  if (lead < 0x80) return 1;
  const std::size_t size = lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : 4;
  if (lead < 0xC2 || lead > 0xF4 || text.size() < size) return 0;
  const auto follows = [](char c) { return (c & 0xC0) == 0x80; };
  return std::ranges::all_of(text.substr(1, size - 1), follows) ? size : 0;
}

}  // namespace

bool IsUtf8(std::string_view text) {
  std::size_t size = 1;
  for (; size != 0 && !text.empty(); text.remove_prefix(size)) size = CharacterSize(text);
  return size != 0;
}

std::string FromLatin1(std::string_view text) {
  std::string utf8;
  for (const BYTE c : text) {
    if (c >= 0x80) utf8 += static_cast<char>(0xC0 | c >> 6);
    utf8 += static_cast<char>(c < 0x80 ? c : 0x80 | (c & 0x3F));
  }
  return utf8;
}

bool IsGb2312(std::string_view text) {
  bool pairs = false, others = false;
  while (!text.empty()) {
    const std::size_t size = CharacterSize(text);
    if (size == 0) return true;
    if (size == 2 && GbCharacter(static_cast<BYTE>(text[0]), static_cast<BYTE>(text[1])) != 0xFFFD)
      pairs = true;
    else if (size > 1)
      others = true;
    text.remove_prefix(size);
  }
  return pairs && !others;
}

std::string FromGb2312(std::string_view text) {
  std::string utf8(3 * text.size() + 4, 0);  // a stray byte becomes three
  GB2UTF_8(std::string(text).c_str(), utf8.data(), static_cast<int>(utf8.size()));
  utf8.resize(utf8.find('\0'));
  return utf8;
}
