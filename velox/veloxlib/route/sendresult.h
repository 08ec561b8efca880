// What became of a command: it is with the device's driver, or why not.
#pragma once

enum class SendResult {
  kSent,
  kNoSuchPoint,
  kNotControllable,  // no control or set point on the point, or a driver that has none at all
  kBadCommand,       // an unknown step, a value that is no number
  kNoSendRight,
  kLineClosed,
  kSelectedByAnother,
  kRefusedByDriver,
};

const char* ReasonOf(SendResult result);  // in words, for a log or a reply
