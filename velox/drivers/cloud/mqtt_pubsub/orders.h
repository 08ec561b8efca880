// The way of all flavours from a cloud's message to the devices in the field:
//
//     const auto point = get_according_point_by_name(port, name, PNT_DI);
//     const auto value = WholeOf(message.json["value"]);
//     const bool done = point && value && message.orders.control(*point, *value == 1);
//
// True means that the device's driver has the command; why not is written to the log, as often as
// somebody reads it, not as often as a cloud tries. A message is offered to every subscribing
// device of its port, yet what it orders happens once: a device that orders what one before it has
// ordered gets that one's result.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <tuple>

#include "driverkit/points/source.h"
#include "route/sendresult.h"

struct MQTT_SUBPORTPARAM;

namespace pubsub {

// What a cloud's messages bring about: a line stands in the log once a minute, and ten at a time.
void LogSeldom(std::map<std::string, double>& lately, const std::string& line);

class Orders {
 public:
  // A message that has waited behind too many others is `late`: nobody expects its orders now.
  Orders(MQTT_SUBPORTPARAM& port, bool late) : port_(port), late_(late) {}

  bool control(int port, int point, bool close);  // a collecting port's digital point
  bool setPoint(int port, int point, float value);
  bool setByNumber(int port, int number, float value);  // that port's set point, from 0
  bool output(int port, int point, bool on);            // a digital point without a control
  bool control(const kit::Source& point, bool close) {
    return control(point.port, point.point, close);
  }
  bool setPoint(const kit::Source& point, float value) {
    return setPoint(point.port, point.point, value);
  }

  // What never becomes an order: `what` is the command's name for its point, or the message's
  // topic.
  void refuse(std::string_view what, const std::string& why);

  // That an order goes to a point which isn't its device's. Once for each: some clouds always do
  // it.
  void logStray(std::string_view what, PNT_KIND kind, int port, int point);

  void nextDevice() { earlier_.merge(present_); }

 private:
  enum What { kControl, kSetPoint, kSetByNumber, kOutput };
  using Order = std::tuple<What, int, int, float>;
  bool give(const Order& order, const std::function<SendResult()>& pass);
  void log(const std::string& refusal);

  MQTT_SUBPORTPARAM& port_;
  bool late_;
  std::map<Order, bool> earlier_, present_;
};

}  // namespace pubsub
