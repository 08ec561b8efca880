// The protection host and its files expect GB2312. Our own texts are UTF-8, and a template's are
// either.
#pragma once

#include <string>
#include <string_view>

#include "base/text/gbtext.h"

namespace protection {

// At most `most` bytes, and no half character.
inline std::string HostText(std::string_view text, std::size_t most = std::string_view::npos) {
  return GbText(text, most);
}

}  // namespace protection
