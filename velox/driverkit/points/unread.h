// Modbus masters aren't told that a value is invalid. Behind a change-over of front ends each of
// them asks at once, and would see breakers fall and voltages vanish that are only still to be
// read. It is told to wait:
//
//     kit::Unread unread(commid, port.master.twinHasServed());
//     const kit::Source source = unread.look(kit::SourceOf(commid, PNT_AI, point), PNT_AI);
//     if (unread.found()) ...                                // the answer is kit::Unread::kBusy
#pragma once

#include "driverkit/points/source.h"

namespace kit {

class Unread {
 public:
  static constexpr BYTE kBusy = 6;  // the exception

  Unread(int commid, bool twinHasServed);
  Source look(const Source& source, PNT_KIND kind);
  bool found() const { return unheard_ && since_ < (heard_ ? kBesideOthers : kLongest); }

 private:
  static constexpr double kLongest = 15;      // seconds; a pair may need 11 to find its good line
  static constexpr double kBesideOthers = 5;  // a dead device doesn't hide living ones for longer
  const double since_;
  bool heard_ = false, unheard_ = false;
};

}  // namespace kit
