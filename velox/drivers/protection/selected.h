// The controls that a relay may have selected. Some relays keep them beside settings that were
// prepared, and an execution of these names nothing: it operates them, too. So they are forgotten
// before the next write.
//
//     selected.ordered(control, mark, true);   // its selection leaves
//     selected.ordered(control, mark, false);  // its execution or its cancellation
//     selected.ended(control, mark);           // and the relay has said that it has done that
//     if (selected.any()) ...                  // the relay is told to forget
//     selected.refused(control, mark);         // the selection: no execution follows
//     if (selected.awaits(seconds)) ...        // an execution, for that long behind a selection
//
// `mark` tells one order from the next. Only the last one's end counts: behind any other the
// control may have been selected anew.
#pragma once

#include <algorithm>
#include <map>
#include <optional>

#include "base/time/xtime.h"
#include "base/types.h"
#include "driverkit/line/passed.h"

namespace protection {

class SelectedControls {
 public:
  void ordered(int control, BYTE mark, bool selects) {
    if (selects || has(control))
      last_[control] = {mark, selects ? std::optional(TimeEx2()) : std::nullopt};
  }
  void ended(int control, BYTE mark) {
    if (has(control) && last_[control].mark == mark) last_.erase(control);
  }
  void refused(int control, BYTE mark) {
    if (has(control) && last_[control].mark == mark) last_[control].selected.reset();
  }
  bool has(int control) const { return last_.contains(control); }
  bool any() const { return !last_.empty(); }
  bool awaits(double seconds) const {
    return std::ranges::any_of(last_, [&](const auto& one) {
      const std::optional<double>& selected = one.second.selected;
      return selected && !kit::Passed(TimeEx2(), *selected, seconds);
    });
  }

 private:
  struct Order {
    BYTE mark = 0;
    std::optional<double> selected = {};  // when; none: it is no selection
  };
  std::map<int, Order> last_;  // of each control
};

}  // namespace protection
