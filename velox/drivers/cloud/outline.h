// How much of a cloud's message the main loop takes: 1 MB, and 1000 entries. Of a larger one only
// the outline is read, so that whoever has asked can be told.
#pragma once

#include <string_view>

#include "base/text/json.h"

namespace cloud {

inline constexpr std::size_t kMostMessageBytes = 1 << 20, kMostEntries = 1000;

// More than 1000 in one list or object, or more in all than 1000 entries of 20 members have. It
// takes a hundredth of the time that reading the document takes.
bool HasTooManyEntries(std::string_view document);

// The document's outermost members; lists and objects among them are empty. The document may be
// cut anywhere, and has its first members then.
Json OutlineOf(std::string_view document);

}  // namespace cloud
