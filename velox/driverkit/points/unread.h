// Modbus masters aren't told that a value is invalid. Behind a start, and a change-over of front
// ends, each of them asks at once, and would see breakers fall and voltages vanish that are only
// still to be read. It is told to wait:
//
//     kit::Unread unread;
//     const kit::Source source = unread.look(kit::SourceOf(commid, PNT_AI, point));
//     if (unread.found()) ...                                // the answer is kit::Unread::kBusy
#pragma once

#include "driverkit/points/source.h"

namespace kit {

class Unread {
 public:
  static constexpr BYTE kBusy = 6;  // the exception

  Source look(const Source& source);
  bool found() const { return found_; }

 private:
  bool found_ = false;
};

}  // namespace kit
