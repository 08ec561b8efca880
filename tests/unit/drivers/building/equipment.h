// A port of building equipment on the bench, and the controls that a host gives it.
#pragma once

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "records/upward.h"
#include "route/commands.h"
#include "unit/drivers/site/line.h"

inline constexpr BYTE kSelect = 1, kExecute = 2, kCancel = 3;
inline constexpr BYTE kClose = 1, kOpen = 2;

// A device's 17 items. `addresses` are two: "1,2" or "7,".
inline std::string Line(const std::string& addresses, const std::string& map = "a",
                        const std::string& model = "") {
  return addresses + "," + model + ",0,name,,0," + map + std::string(9, ',');
}

// Status points from 25 on; offline after 5 s, and tried again after 10.
inline std::string Settings(const std::string& sequence, const std::vector<std::string>& lines) {
  std::string text = "1,25," + sequence + ",10,5,0," + std::to_string(lines.size());
  for (const std::string& line : lines) text += "," + line;
  return text + ",end";
}
inline constexpr int kStatus = 24;

// What the host is told at once: "yes", "no" or nothing.
inline std::string Give(int point, BYTE operation, BYTE step = kExecute, int session = 0) {
  static std::string told;
  told.clear();
  Upward.ToolControlResult = [](int, int, BYTE result, int) { told += result != 0 ? "yes" : "no"; };
  BYTE message[10];
  ByteWriter(message).u32le(0).u32le(point).u8(step).u8(operation);
  SendYkYtCommand(0, message, sizeof message, session);
  Upward.ToolControlResult = nullptr;
  return told;
}

// A character for each point: its state, or "-" while it isn't valid.
inline std::string States(const PortBench& port, int first, int count) {
  std::string states;
  for (int i = first; i < first + count; ++i)
    states += port.di(i).DiState != 0 ? static_cast<char>('0' + port.digital(i)) : '-';
  return states;
}

inline std::string SentWithin(PortBench& port, std::chrono::milliseconds time) {
  port.run(time);
  return port.sent();
}

inline std::string HexOf(std::string_view text) { return ToHex(Ascii(text).data(), text.size()); }
