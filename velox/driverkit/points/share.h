// The points, or the controls, of one kind that belong to one device: a run of those of its port.
// A device without any has an empty share, and nothing lands beyond a share.
//
//     device.analogs = kit::Share::From(items.next().number());   // counts from 1; below 1: none
//     device.analogs.endBefore(other.analogs);                    // where no item tells the end
//     kit::WriteRaw(commid, PNT_AI, device.analogs.at(i), raw);   // refused behind its end
//     const int i = device.controls.placeOf(control.point - 1);   // -1: another device's
//
// Nobody can ask where it begins, and so add to that and write over the neighbour's points.
#pragma once

#include <algorithm>
#include <climits>

namespace kit {

class Share {
 public:
  constexpr Share() = default;

  // Points `first` and on, from 0.
  static constexpr Share Of(int first, int count) {
    return first < 0 || count <= 0 ? Share{} : Share{first, std::min(count, INT_MAX - first)};
  }
  // As an item gives it: from 1, without an end. 0 and less mean that the device has none.
  static constexpr Share From(int number) { return Of(number - 1, INT_MAX); }
  // As many, behind another device's.
  constexpr Share next(int count) const { return Of(first_ + count_, count); }

  constexpr int count() const { return count_; }
  constexpr bool empty() const { return count_ == 0; }
  // The port's number of its i-th point, or -1, which no port has.
  constexpr int at(int i) const { return i >= 0 && i < count_ ? first_ + i : -1; }
  constexpr bool has(int point) const { return placeOf(point) >= 0; }
  constexpr int placeOf(int point) const {
    return point >= first_ && point - first_ < count_ ? point - first_ : -1;
  }
  // Some of its own, from the i-th on.
  constexpr Share part(int i, int count) const {
    return i < 0 || i >= count_ ? Share{} : Of(first_ + i, std::min(count, count_ - i));
  }

  void limit(int count) { count_ = std::clamp(count, 0, count_); }
  // Ends it where the other one begins, when that lies behind its own beginning.
  void endBefore(const Share& other) {
    if (!other.empty() && other.first_ > first_) limit(other.first_ - first_);
  }

 private:
  constexpr Share(int first, int count) : first_(first), count_(count) {}

  int first_ = 0;
  int count_ = 0;
};

}  // namespace kit
