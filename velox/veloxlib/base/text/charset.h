// Texts of the configuration archive are GB2312 or UTF-8, and nothing there says which. Inside
// the process and in JSON they are UTF-8.
#pragma once

#include <string>
#include <string_view>

// True for a text that isn't UTF-8, and for one that is only by chance: all it has beyond ASCII
// are two-byte sequences that are GB2312 characters too (水位 is CB AE CE BB). The more of one
// origin is judged at once, the surer the answer.
bool IsGb2312(std::string_view text);
std::string FromGb2312(std::string_view text);
inline std::string ToUtf8(std::string_view text) {
  return IsGb2312(text) ? FromGb2312(text) : std::string(text);
}
