// The controls that a relay may have selected. Some relays keep them beside settings that were
// prepared, and an execution of these names nothing: it operates them, too. So they are forgotten
// before the next write.
//
//     selected.ordered(control, selects);      // its selection; or its execution or cancellation,
//     selected.ended(control);                 // and the relay has said that it has done that
//     if (selected.any()) ...                  // the relay is told to forget
//
// A control that was selected anew in between is selected still.
#pragma once

#include <map>

namespace protection {

class SelectedControls {
 public:
  void ordered(int control, bool selects) {
    if (selects || has(control)) ends_[control] = !selects;
  }
  void ended(int control) {
    if (has(control) && ends_[control]) ends_.erase(control);
  }
  bool has(int control) const { return ends_.contains(control); }
  bool any() const { return !ends_.empty(); }

 private:
  std::map<int, bool> ends_;  // the relay has been told to since
};

}  // namespace protection
