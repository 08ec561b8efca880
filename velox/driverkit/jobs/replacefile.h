// Files that are never half written.
#pragma once

#include <string>
#include <string_view>

namespace kit {

enum class Sync { kNo, kYes };
// Under a hidden name first: whoever reads the folder finds all of the file or none.
bool ReplaceFile(const std::string& path, std::string_view text, Sync sync);

}  // namespace kit
