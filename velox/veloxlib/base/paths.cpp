#include "base/paths.h"

namespace {
std::string& Root() {
  static std::string root;
  return root;
}
}  // namespace

std::string FilePath(std::string_view absolute) { return Root() + std::string(absolute); }

void SetPathRoot(std::string_view root) { Root() = root; }
