// The controls that a relay may have selected. Some relays keep them beside settings that were
// prepared, and an execution of these names nothing: it operates them, too. So they are forgotten
// before the next write.
//
//     selected.ordered(control, mark, true);   // its selection leaves
//     selected.ordered(control, mark, false);  // its execution or its cancellation
//     selected.ended(control, mark);           // and the relay has said that it has done that
//     if (selected.any()) ...                  // the relay is told to forget
//
// `mark` tells one order from the next. Only the last one's end counts: behind any other the
// control may have been selected anew.
#pragma once

#include <map>

#include "base/types.h"

namespace protection {

class SelectedControls {
 public:
  void ordered(int control, BYTE mark, bool selects) {
    if (selects || has(control)) last_[control] = mark;
  }
  void ended(int control, BYTE mark) {
    if (has(control) && last_[control] == mark) last_.erase(control);
  }
  bool has(int control) const { return last_.contains(control); }
  bool any() const { return !last_.empty(); }

 private:
  std::map<int, BYTE> last_;  // order of each
};

}  // namespace protection
