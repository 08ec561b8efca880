// Part of every unit test: one that makes itself no folder leaves the machine's own alone,
// its running log above all.
#include "base/paths.h"

namespace {
[[maybe_unused]] const bool kNowhere = (SetPathRoot("/nowhere"), true);
}
