// The five laws that hold for every driver that collects points, whatever happens on its line. A
// row runs the real driver with three devices, of which the second one has no points where that
// can be, and says what they answer:
//
//     static const bool added = AddLawRows({
//         {.protocol = "ZOZ305",
//          .settings = "0,0,10,10,3,1,2,3,end",
//          .shows = "111111111111112222...",              // whose value each analog point shows
//          .addressee = [](const Frame& request) {...},   // the device that it asks, or 0
//          .answer = [](const Frame& request, int says) {...}}});
//
// Each device says its own number, so the port's points tell who wrote them: "2233" in place of
// "1133" means that the bare device has written over the first one.
#pragma once

#include <algorithm>
#include <map>
#include <string>
#include <vector>

#include "support/portbench.h"

using Frame = std::vector<BYTE>;
inline constexpr int kMostDevices = 32;

struct LawRow {
  std::string protocol;
  std::string settings;
  std::string four = {};  // the same for four devices; empty: the table has three at most
  PortBench::Files files = {};
  std::string link = {};  // of a network port
  std::string points = {};

  // A character for each analog point, or for the digital ones when `digitals` is set. A device
  // shows its number in analogs, and in digitals the two bits of it in turn: 1 is "1010".
  std::string shows;
  bool digitals = false;
  bool counters = false;  // the points are these
  // The devices of the port's controls from the first one on, "1133". Empty: it has none.
  std::string controls = {};

  int (*addressee)(const Frame& request) = nullptr;
  Frame (*answer)(const Frame& request, int says) = nullptr;  // empty: it says nothing to this
  // What a device says in place of a value that it doesn't have.
  Frame (*refusal)(const Frame& request) = nullptr;
  // What each says by itself, once a second: its values, or where it is asked for these, a
  // greeting.
  std::vector<Frame (*)(int device)> reports = {};
  // What a request asks for, where its frame doesn't show just that. Empty: it brings no points.
  Frame (*asksFor)(const Frame& request) = nullptr;
  bool (*operates)(const Frame& request) = nullptr;
  bool forgets = false;  // what was asked, when its connection ends
  bool confirms = true;  // false: nothing answers a control, and it is done when it has left

  // Seconds until all points are known, until a silent device is offline, and until it is tried
  // again, as the settings have them.
  int starts = 5;
  int offline = 10;
  int rest = 10;

  // Seconds that a try in vain takes with two repeats, for a driver that tries all devices anew
  // when its line is back.
  double attempt = 0;

  // The same line with so many devices, up to `most`. Behind a gateway, which asks one device after
  // the other, they are reached over TCP, and it says which of them is silent.
  LawRow (*with)(int devices, bool gateway) = nullptr;
  int most = 0;
  Frame (*silence)(const Frame& request) = nullptr;
  std::size_t what = 4;  // bytes of a request that say what is read; behind them stands how much
};

inline std::vector<LawRow>& LawRows() {
  static std::vector<LawRow> rows;
  return rows;
}
inline const LawRow& LawRowOf(const std::string& protocol) {
  return *std::ranges::find(LawRows(), protocol, &LawRow::protocol);
}
inline bool AddLawRows(std::vector<LawRow> rows) {
  for (LawRow& row : rows) LawRows().push_back(std::move(row));
  return true;
}

inline Frame Text(std::string_view text) { return {text.begin(), text.end()}; }
