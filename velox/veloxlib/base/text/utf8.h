// Texts of peers that may have sent another character set than they should.
#pragma once

#include <string>
#include <string_view>

bool IsUtf8(std::string_view text);
std::string FromLatin1(std::string_view text);  // ISO-8859-1
