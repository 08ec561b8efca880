// Texts for peers that expect GB2312. Our own are UTF-8, and a template's are either.
#pragma once

#include <string>
#include <string_view>

// At most `most` bytes, and no half character.
std::string GbText(std::string_view text, std::size_t most = std::string_view::npos);
