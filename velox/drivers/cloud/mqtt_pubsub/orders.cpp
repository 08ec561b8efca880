/*
 * Passes a cloud's commands to the routing functions and remembers each result under a key of
 * kind, port, number and value. The four public orders differ in that key and in the call they
 * hand to give(). Results collect in present_, and nextDevice() has to run between two devices to
 * move them to earlier_, the one place where a repetition is looked up. Refusals share a memory
 * that belongs to the port, not to the message.
 */
#include "drivers/cloud/mqtt_pubsub/orders.h"

#include <cmath>

#include "base/log.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "drivers/cloud/mqtt_pubsub/port.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"
#include "route/bysource.h"

namespace pubsub {
namespace {

constexpr std::size_t kMostLines = 10;
constexpr double kQuietSeconds = 60;

}  // namespace

// An entry keeps the time at which its line was logged, as try_emplace leaves an existing one
// alone: a line that comes every second appears again after a minute. An eleventh line is dropped
// and not remembered.
void LogSeldom(std::map<std::string, double>& lately, const std::string& line) {
  const double now = TimeEx2();
  std::erase_if(lately,
                [now](const auto& one) { return kit::Passed(now, one.second, kQuietSeconds); });
  if (lately.size() < kMostLines && lately.try_emplace(line, now).second)
    VLOG("%s\n", line.c_str());
}

bool Orders::control(int port, int point, bool close) {
  return give({kControl, port, point, close},
              [=] { return ControlSourcePoint(port, point, close); });
}

bool Orders::setPoint(int port, int point, float value) {
  return give({kSetPoint, port, point, value}, [=] { return SetSourcePoint(port, point, value); });
}

bool Orders::setByNumber(int port, int number, float value) {
  return give({kSetByNumber, port, number, value},
              [=] { return SetByNumber(port, number, value); });
}

bool Orders::output(int port, int point, bool on) {
  return give({kOutput, port, point, on}, [=] { return SetSourceOutput(port, point, on); });
}

bool Orders::give(const Order& order, const std::function<SendResult()>& pass) {
  constexpr const char* kWhat[] = {"control of digital", "set point of analog", "set point",
                                   "output"};
  const auto [what, port, number, value] = order;
  // NaN has no place in the order of the map's keys, so it must not reach the lookup.
  if (std::isnan(value)) return false;
  // Only earlier devices count: what one device orders twice is passed on twice.
  if (const auto given = earlier_.find(order); given != earlier_.end()) return given->second;
  const SendResult result = late_ ? SendResult::kBadCommand : pass();
  if (result != SendResult::kSent)
    log(Printed("%s %d on port %d is refused: %s", kWhat[what], number + 1, port + 1,
                late_ ? "it has waited too long" : ReasonOf(result)));
  return present_[order] = result == SendResult::kSent;
}

void Orders::refuse(std::string_view what, const std::string& why) {
  log("command for " + Json(what.substr(0, 255)).compact() + " is refused: " + why);
}

void Orders::logStray(std::string_view what, PNT_KIND kind, int port, int point) {
  constexpr std::size_t kMostStrays = 100;
  // The name isn't part of the key, so a second name for the same point adds no line.
  if (port_.strays.size() < kMostStrays && port_.strays.emplace(kind, port, point).second)
    VLOG("port %d: the cloud's command for %s goes to %s %d of port %d, which isn't its device's\n",
         port_.commid + 1, Json(what.substr(0, 255)).compact().c_str(),
         kind == PNT_AI ? "analog" : "digital", point + 1, port + 1);
}

void Orders::log(const std::string& refusal) {
  LogSeldom(port_.refusals, Printed("port %d: the cloud's ", port_.commid + 1) + refusal);
}

}  // namespace pubsub
