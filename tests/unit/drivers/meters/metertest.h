// What the tests of meters and clocks share: sums, the local time, and the next frame that leaves.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>

#include "base/time/xtime.h"
#include "records/state.h"
#include "support/portbench.h"

// The bench begins at 2024-03-01 16:00:00 in this zone.
inline const bool kZoneIsSet = (::setenv("TZ", "CST-8", 1), ::tzset(), true);

inline std::string Hex(const std::vector<BYTE>& bytes) { return ToHex(bytes.data(), bytes.size()); }

// The bytes, their sum and 16h.
inline std::string Summed(std::string_view hex) {
  std::vector<BYTE> bytes = FromHex(hex);
  bytes.push_back(static_cast<BYTE>(std::accumulate(bytes.begin(), bytes.end(), 0)));
  bytes.push_back(0x16);
  return Hex(bytes);
}

inline std::string Count(std::string_view hex, int more = 0) {
  return Hex({static_cast<BYTE>(FromHex(hex).size() + more)});
}

// Empty when none leaves in that time.
inline std::string NextFrame(PortBench& bench, std::chrono::milliseconds most = 5s, int port = 0) {
  for (auto waited = 0ms; waited < most; waited += 10ms) {
    bench.run(10ms);
    if (std::string sent = bench.sent(port); !sent.empty()) return sent;
  }
  return "";
}

// Behind the twin, and behind an outage, when nothing is known any more.
inline void LoseAll(PortBench& bench, bool twin) {
  if (!twin) bench.close();
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = !twin;
  bench.run(twin ? 5s : 40s);
  if (!twin) bench.open();
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = DsDedurizuvu.FendMsg.SendTxdDataFlag[1] = 1;
}

inline void SetLocal(WORD year, BYTE month, BYTE day, BYTE hour, BYTE minute, BYTE second) {
  DAY_TIME time{
      .Year = year, .Month = month, .Day = day, .Hour = hour, .Min = minute, .Sec = second};
  SetLocalTimeEx(&time);
}

inline std::string LocalTime() {
  DAY_TIME t{};
  GetLocalTimeEx(&t);
  char text[40];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d", t.Year, t.Month, t.Day, t.Hour,
                t.Min, t.Sec);
  return text;
}

template <class Do>
std::string ConsoleOf(Do&& what) {
  testing::internal::CaptureStdout();
  what();
  return testing::internal::GetCapturedStdout();
}
