#include "driverkit/points/unread.h"

#include "base/time/xtime.h"
#include "point/links.h"
#include "point/pointimage.h"

namespace kit {

Unread::Unread(int commid, bool twinHasServed)
    : since_(twinHasServed ? TimeEx2() - TakenOverAt(commid) : kLongest) {}

Source Unread::look(const Source& source, PNT_KIND kind) {
  if (since_ < kLongest && source.exists)
    (source.valid || IsPntHeard(source.port, source.point, kind) ? heard_ : unheard_) = true;
  return source;
}

}  // namespace kit
