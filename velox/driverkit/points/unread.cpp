#include "driverkit/points/unread.h"

#include "point/known.h"

namespace kit {

Source Unread::look(const Source& source) {
  found_ = found_ || (source.exists && !source.valid && IsInFirstRound(source.port));
  return source;
}

}  // namespace kit
