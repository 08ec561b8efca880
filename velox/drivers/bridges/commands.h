// What the bridges share whose commands wait for a thread: the set points of a message, and when
// a command must not leave any more.
//
//     for (const kit::SetPoint& point : bridges::SetPointsOf(commid, buf, len)) Queue(point);
#pragma once

#include <chrono>
#include <deque>
#include <optional>
#include <vector>

#include "base/lock.h"
#include "driverkit/controls/controls.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/controls/underway.h"
#include "driverkit/line/sender.h"
#include "driverkit/points/image.h"
#include "route/commands.h"

namespace bridges {

// The one of a routed message, or the rows of a host's or the tool's.
inline std::vector<kit::SetPoint> SetPointsOf(int commid, const BYTE* message, int len) {
  constexpr int kRoutedBytes = 13, kRowBytes = 8;
  constexpr BYTE kRegister = 2;
  const int row = len == kRoutedBytes ? len : kRowBytes;
  std::vector<kit::SetPoint> points;
  for (int at = 0; message != nullptr && at + row <= len; at += row) {
    kit::SetPoint point = kit::SetPoint::Read(message + at, row).value_or(kit::SetPoint{});
    // What a Modbus master writes is a register, and signed like its point.
    if (point.type == kRegister && point.value > 32767 && point.number > 0 &&
        kit::IsSigned(commid, FindYcPntFromAoPnt(commid, point.number - 1)))
      point.value -= 65536;
    points.push_back(point);
  }
  return points;
}

inline constexpr std::size_t kMostWaiting = 1024;  // commands of a device

// Why a command that was given at `since` must not leave now; null when it may. A control has the
// time in which it isn't told as failed.
inline const char* ObstacleTo(int commid, std::chrono::steady_clock::time_point since,
                              bool control) {
  const std::chrono::duration<double> waited = std::chrono::steady_clock::now() - since;
  if (waited.count() > (control ? kit::ControlLife(commid) : kit::kLongestWait))
    return "it has waited too long";
  return kit::IsInCharge(commid) ? nullptr : "its line is closed or has no right to send";
}

// A cancelled control that still waits doesn't leave any more, and has failed. `closes` says which
// way an order switches it, or nothing for all others.
template <class Orders, class Closes>
void Withdraw(int commid, int control, Orders& waiting, Closes closes) {
  const VeloxLock lock;
  std::vector<kit::Control> withdrawn;
  std::erase_if(waiting, [&](const auto& order) {
    const std::optional<bool> close = closes(order);
    if (close) withdrawn.push_back(kit::Execution(control, *close, order.given));
    return close.has_value();
  });
  for (const kit::Control& order : withdrawn) kit::Ended(commid, order, false);
}

}  // namespace bridges
