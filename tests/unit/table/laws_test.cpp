#include "laws.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

#include "base/text/format.h"
#include "functioncall.h"
#include "plant.h"
#include "point/eventqueue.h"
#include "point/tables.h"
#include "records/state.h"
#include "route/commands.h"
#include "support/waitingport.h"

namespace {

// Its points turned invalid.
std::string Without(std::string shows, const std::string& owners, const std::string& devices) {
  for (std::size_t i = 0; i < shows.size(); ++i)
    if (devices.find(owners[i]) != std::string::npos) shows[i] = '.';
  return shows;
}

// Each gives what is wrong, or nothing.
using Wrong = std::string;

Wrong Differs(const char* when, const std::string& is, const std::string& expected) {
  return is == expected ? "" : std::string(when) + ": " + is + " in place of " + expected;
}

Wrong EachWritesItsOwnPoints(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  return Differs("at the start", plant.shows(), Usual(row));
}

Wrong ASilentDeviceLosesItsPointsAlone(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  plant.dead = {3};
  plant.run(row.offline + 2 * row.starts);
  const std::string silent = plant.shows();
  plant.dead = {};
  plant.run(row.rest + row.starts);
  return Differs("silent", silent, Without(Usual(row), row.shows, "3")) +
         Differs("back", plant.shows(), Usual(row));
}

Wrong AClosedLineKeepsNoValue(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  plant.bench().close();
  plant.run(row.offline + 2);
  const std::string closed = plant.shows();
  plant.bench().open();
  plant.run(row.starts);
  return Differs("closed", closed, Without(Usual(row), row.shows, "123")) +
         Differs("open", plant.shows(), Usual(row));
}

Wrong EitherLineOfAPairIsEnough(const LawRow& row) {
  Plant plant(row, Plant::kPair);
  plant.run(row.starts);
  plant.bench().close(0);
  plant.run(3 * row.offline);
  const std::string second = plant.shows();
  plant.bench().open(0);
  plant.bench().close(1);
  plant.run(3 * row.offline);
  return Differs("second line", second, Usual(row)) +
         Differs("first line", plant.shows(), Usual(row));
}

// The other line takes over after 11 seconds, and the first one takes back. Only devices that may
// be silent for longer are still believed by then.
Wrong AMuteLineOfAPairHidesNoValue(const LawRow& row) {
  if (row.offline < 20) return "";
  Plant plant(row, Plant::kPair);
  plant.run(2 * row.starts);
  Wrong wrong;
  for (int second = 0; second < 60 && wrong.empty(); ++second) {
    plant.mute = second / 20 % 2;
    plant.run(1);
    const std::string when =
        "line " + std::to_string(plant.mute + 1) + " mute, second " + std::to_string(second % 20);
    wrong = Differs(when.c_str(), plant.shows(), Usual(row));
  }
  return wrong;
}

// Even when answers take longer than it waits for them, where they are understood then.
Wrong APairKeepsALineThatAnswers(const LawRow& row) {
  for (const double latency : {0.02, 0.7}) {
    Plant plant(row, Plant::kPair);
    plant.dead = {2};
    plant.latency = latency;
    for (int second = 0; second < 30; ++second) {
      plant.run(1);
      if (SioParam[0].CurrentPort != 0 && plant.shows().find_first_not_of('.') != std::string::npos)
        return Format("latency %g: the other line took over in second %d", latency, second);
    }
  }
  return "";
}

Wrong ADeadPairKeepsNoValue(const LawRow& row) {
  Plant plant(row, Plant::kPair);
  plant.run(row.starts);
  plant.dead = {1, 2, 3};
  plant.run(3 * row.offline + 2 * row.starts);
  return Differs("dead", plant.shows(), Without(Usual(row), row.shows, "123"));
}

// Both channels read them.
Wrong EitherOfTwoChannelsIsEnough(const LawRow& row) {
  Plant plant(row, Plant::kChannel);
  plant.run(2 * row.starts);
  Wrong wrong;
  for (const int line : {0, 1}) {
    plant.bench().close(line);
    for (double time = 0; time < 2 * row.offline && wrong.empty(); time += 0.1) {
      plant.run(0.1);
      const std::string when = Format("channel %d closed for %g s", line + 1, time);
      wrong = Differs(when.c_str(), plant.shows(), Usual(row));
    }
    plant.bench().open(line);
    plant.run(2 * row.starts);
  }
  plant.dead = {3};
  plant.run(row.offline + 2 * row.starts);
  return wrong + Differs("silent", plant.shows(), Without(Usual(row), row.shows, "3"));
}

// The twin tells nothing of what it collects, so a unit that takes over reads all anew. A unit in
// reserve closes the ports that the framework opens.
Wrong AUnitInReserveKeepsNoValue(const LawRow& row) {
  Wrong wrong;
  for (const bool closes : {false, true}) {
    Plant plant(row);
    plant.run(row.starts);
    DsDedurizuvu.FendMsg.iRunMode = 1;
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
    if (closes) plant.bench().close();
    plant.run(3 * row.offline);
    const std::string reserve = plant.shows();
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    plant.bench().open();
    plant.run(2 * row.starts);
    wrong += Differs("in reserve", reserve, Without(Usual(row), row.shows, "123")) +
             Differs(closes ? "opens its line" : "takes over", plant.shows(), Usual(row));
  }
  return wrong;
}

// What it asked while its own cable was out is answered when the twin collects already.
Wrong AUnitThatTakesOverReadsAtOnce(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  plant.holds = true;
  plant.run(8);
  DsDedurizuvu.FendMsg.iRunMode = 1;
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  plant.holds = false;
  plant.run(3 * row.offline);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  plant.run(row.starts);
  return Differs("takes over", plant.shows(), Usual(row));
}

Wrong TheDeadDontStarveTheLiving(const LawRow& row) {
  if (row.addressee == nullptr || row.shows.find('3') == std::string::npos) return "";
  LawRow port = row;
  if (!row.four.empty()) port.settings = row.four;
  Plant plant(port);
  plant.dead = row.four.empty() ? std::set{1, 2} : std::set{2, 3};
  plant.run(row.starts + 2);
  std::ranges::fill(plant.turns, 0);
  plant.run(60);
  std::string wrong;
  for (const int living : row.four.empty() ? std::vector{3} : std::vector{1, 4})
    if (plant.turns[living] < 20)
      wrong += Format("%d asked %d times a minute ", living, plant.turns[living]);
  return wrong;
}

// Where answers are awaited for long, what a living one tells is hardly older than usual.
Wrong AfterADeadOneTheLineIsTheLivings(const LawRow& row) {
  if (row.addressee == nullptr || row.shows.find('3') == std::string::npos) return "";
  constexpr double kWait = 3, kMinute = 60;
  LawRow port = row;
  if (!row.four.empty()) port.settings = row.four;
  const auto asked = [&](const std::set<int>& dead) {
    Plant plant(port, Plant::kWaits, 0, kWait);
    plant.run(row.starts);
    plant.dead = dead;
    plant.run(row.offline + 2 * kMinute);
    std::ranges::fill(plant.turns, 0);
    plant.run(kMinute);
    return plant.turns[3];
  };
  const int usual = asked({}), now = asked({1, 2});
  return 5 * now >= usual ? "" : Format("asked %d times a minute in place of %d", now, usual);
}

// Behind a dead one's tries, too. A frame and its repeat may be lost on a bad line.
Wrong WhoHasJustFallenSilentIsTriedSoon(const LawRow& row) {
  constexpr int kMost = 40;
  if (row.addressee == nullptr || row.digitals || row.shows.find('3') == std::string::npos)
    return "";
  Plant plant(row, Plant::kWaits, 1, 3);
  const auto isShown = [&] { return plant.shows().find('3') != std::string::npos; };
  plant.run(row.starts);
  plant.dead = {1};
  plant.run(row.offline + 60);
  plant.dead = {1, 3};
  for (int i = 0; i < 300 && isShown(); ++i) plant.run(1);
  plant.dead = {1};
  int seconds = 0;
  for (; seconds < kMost && !isShown(); ++seconds) plant.run(1);
  return isShown() ? "" : Format("isn't read for %d s", seconds);
}

// Also when the one that answers has nothing to be asked between two tries.
Wrong WhoIsBackBehindDeadOnesIsTried(const LawRow& row) {
  if (row.four.empty()) return "";
  LawRow port = row;
  port.settings = row.four;
  Wrong wrong;
  for (const auto& [died, back] : {std::pair{1, 3}, {3, 1}}) {
    Plant plant(port, Plant::kWaits, 0, 3);
    plant.dead = {2, back};
    plant.run(row.starts + 30);
    plant.dead.insert(died);
    plant.run(row.offline + 5);
    plant.dead.erase(back);
    plant.turns[back] = 0;
    int seconds = 0;
    for (; seconds < 100 && plant.turns[back] == 0; ++seconds) plant.run(1);
    if (plant.turns[back] == 0) wrong += Format("%d isn't asked ", back);
  }
  return wrong;
}

// All are tried anew when it is back, the living one behind each try in vain.
Wrong TheLivingComeFirstWhenTheLineIsBack(const LawRow& row) {
  if (row.attempt == 0) return "";
  Plant line(row, Plant::kWaits, 2);
  line.dead = {1, 2};
  line.run(row.starts + 10);
  line.bench().close();
  line.run(0.1);
  line.bench().open();
  line.timeTurns();
  line.run(10);
  const double pause = line.longestPause;
  return pause < row.attempt + 1 ? "" : "asked after " + std::to_string(pause) + " s";
}

// Just late, or when the port has long given up waiting, which is half a second.
Wrong AReplyThatComesLateIsNobodyElses(const LawRow& row) {
  std::string wrong;
  for (const double latency : {0.6, 2.5}) {
    Plant plant(row);
    plant.tellsRequests = true;
    plant.run(2 * row.starts);
    const std::string before = plant.shows();
    plant.latency = latency;
    plant.run(0.6);
    plant.latency = 0.02;
    for (int i = 0; i < 1000 && wrong.empty(); ++i) {
      plant.run(0.01);
      wrong = Differs("behind a late reply", plant.shows(), before);
    }
  }
  return wrong;
}

// A valid value that isn't what the port should show, within so many seconds.
Wrong StandsWrong(Plant& plant, const std::string& right, double seconds) {
  for (double now = 0; now < seconds; now += 0.05) {
    plant.run(0.05);
    const std::string shows = plant.shows();
    for (std::size_t i = 0; i < shows.size(); ++i)
      if (shows[i] != '.' && shows[i] != right[i]) return Differs("behind it", shows, right);
  }
  return "";
}

// A cable that is patched, a switch that starts, a radio: TCP brings all of it in the end, each
// request and each answer. A round later every value is in its own place again.
Wrong ASilentLinkMayBringAllAtOnce(const LawRow& row) {
  Plant plant(row, Plant::kWaits, 0, 0.1);
  plant.tellsRequests = true;
  plant.dead = {2, 3};  // so the first one is asked for very much
  plant.latency = plant.pace = 0.05;
  plant.run(row.offline + 3 * row.starts);
  const std::string before = plant.shows();
  plant.holds = true;
  plant.run(30);
  plant.holds = false;
  plant.run(row.starts);
  const Wrong wrong = StandsWrong(plant, before, 10);
  plant.run(row.rest);
  return wrong + Differs("in the end", plant.shows(), before);
}

// A serial server keeps it, and nothing in it tells which request it is for.
Wrong AnAnswerMayComeOnTheNextConnection(const LawRow& row) {
  if (row.forgets) return "";
  Plant plant(row);
  plant.tellsRequests = true;
  plant.run(2 * row.starts);
  const std::string before = plant.shows();
  plant.holds = true;
  plant.run(0.6);
  plant.bench().close();
  plant.run(0.05);
  plant.bench().open();
  plant.run(0.05);
  plant.holds = false;
  return StandsWrong(plant, before, 5);
}

// As many converters for RS-485 do. Whoever takes it for the answer has asked for something else
// when that comes.
Wrong ALineMayGiveBackWhatIsSent(const LawRow& row) {
  if (!row.link.empty()) return "";
  Plant plant(row);
  plant.givesBack = true;
  plant.latency = 0.1;
  const Wrong wrong = StandsWrong(plant, Usual(row), 2 * row.starts);
  return wrong + Differs("in the end", plant.shows(), Usual(row));
}

// What has been valid at some moment of so many seconds.
std::string ReadWithin(int seconds, Plant& plant) {
  std::string read = plant.shows();
  for (int second = 0; second < seconds; ++second) {
    plant.run(1);
    const std::string shows = plant.shows();
    for (std::size_t i = 0; i < read.size(); ++i)
      if (read[i] == '.') read[i] = shows[i];
  }
  return read;
}

// For 0.2 s behind its own answer, or behind any.
Wrong WhoIsDeafBehindAnAnswerIsRead(const LawRow& row) {
  Wrong wrong;
  for (const bool toAll : {false, true}) {
    Plant plant(row);
    plant.deaf = 0.2;
    plant.deafToAll = toAll;
    plant.run(60);
    wrong += Differs(toAll ? "behind any" : "behind its own", ReadWithin(60, plant), Usual(row));
  }
  return wrong;
}

// On a port that repeats nothing, where its neighbours answer at once and it is always asked right
// behind them.
Wrong WhoIsDeafAndWasOffIsSoonBack(const LawRow& row) {
  constexpr int kOff = 60, kSoon = 120;
  Wrong wrong;
  for (const char device : {'1', '3'}) {
    if (row.shows.find(device) == std::string::npos) continue;
    Plant plant(row);
    plant.deaf = 0.1;
    plant.deafToAll = true;
    plant.deafOne = device - '0';
    plant.run(kOff);
    plant.dead = {plant.deafOne};
    plant.run(std::max(kOff, row.offline + row.starts));
    plant.dead = {};
    wrong += Differs("back", ReadWithin(kSoon, plant), Usual(row));
  }
  return wrong;
}

// Each of its requests and reports fails once from the start, and once after all was well. In the
// end nothing tells which.
Wrong WhatIsNoLongerToldIsGone(const LawRow& row) {
  const auto after = [&](double well, const Frame& unanswered, int untold) {
    Plant plant(row);
    plant.run(well);
    plant.unanswered = unanswered;
    plant.untold = untold;
    plant.run(3 * row.offline + 2 * row.starts);
    return plant.shows();
  };
  std::string wrong;
  const auto check = [&](const std::string& what, const Frame& unanswered, int untold) {
    const std::string never = after(0, unanswered, untold);
    wrong += Differs(("without " + what).c_str(), after(row.starts, unanswered, untold), never);
  };
  std::set<Frame> requests;
  {
    Plant plant(row);
    plant.run(row.starts);
    requests = plant.asked;
  }
  for (const Frame& one : requests) check(ToHex(one.data(), one.size()), one, -1);
  for (int kind = 0; kind < std::ssize(row.reports) && row.addressee == nullptr; ++kind)
    check("report " + std::to_string(kind), {}, kind);
  return wrong;
}

// A meter of that model lacks the register. Behind a lost answer its refusal may be for anything.
Wrong ARefusedReadingLeavesTheOthersTheirTurns(const LawRow& row) {
  if (row.refusal == nullptr) return "";
  std::set<Frame> requests;
  {
    Plant plant(row);
    plant.run(row.starts);
    requests = plant.asked;
  }
  Wrong wrong;
  for (const Frame& refused : requests) {
    Plant plant(row);
    plant.refused = refused;
    plant.run(row.starts);
    plant.loses = true;
    plant.run(10);
    plant.asked.clear();
    plant.run(5);
    for (const Frame& one : requests)
      if (one != refused && !plant.asked.contains(one))
        wrong += ToHex(one.data(), one.size()) + " isn't asked for any more ";
  }
  return wrong;
}

// Most settings begin with the first of the points that show which devices are online.
LawRow ShowingDevices(LawRow row) {
  if (row.settings.starts_with("0,0,")) row.settings.replace(0, 4, "1,30,");
  return row;
}

// They do so, too, when a device has been dead since the start.
Wrong ADeadDeviceIsShownAsOffline(const LawRow& plain) {
  const LawRow row = ShowingDevices(plain);
  const auto states = [&row](bool first) {
    Plant plant(row);
    if (first) plant.run(row.starts);
    std::string before, after;
    const auto look = [](std::string& to) {
      const SIO_PARAM_VELOX_DEF& tables = *SioParam[0].m_psVelox;
      for (int i = 0; i < tables.DiNum; ++i)
        to += DiTable(tables)[i].DiState == 0 ? '.'
                                              : static_cast<char>('0' + DiTable(tables)[i].Status);
    };
    look(before);
    plant.dead = {1};
    plant.run(row.offline + 3 * row.starts);
    look(after);
    return std::pair(before, after);
  };
  const auto [online, lost] = states(true);
  const std::string never = states(false).second;
  Wrong wrong;
  for (std::size_t i = 0; i < online.size(); ++i)
    if (online[i] == '1' && lost[i] == '0' && never[i] != '0')
      wrong += Format("point %d is %c ", static_cast<int>(i) + 1, never[i]);
  return wrong;
}

// --- options ----------------------------------------------------------------------------

struct Options {
  bool inverted = false;
  float factor = 1, second = 1;
};

// What masters, hosts and clouds see of the port while one of its devices comes, goes and comes
// back. An inverted contact shows the complement, which is turned back here, and a value is shown
// without its factor: so all looks as it does on a site without these.
std::string SeenWith(const LawRow& plain, const Options& with) {
  const LawRow row = ShowingDevices(plain);
  Plant plant(row);
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[0].m_psVelox;
  for (int i = 0; i < tables.DiNum; ++i) DiTable(tables)[i].bInvertFlag = with.inverted;
  for (int i = 0; i < tables.AiNum; ++i) {
    AiTable(tables)[i].fFactor = with.factor;
    AiTable(tables)[i].fSecondFac = with.second;
  }
  for (int i = 0; i < tables.PiNum; ++i) {
    PiTable(tables)[i].fFactor = with.factor;
    PiTable(tables)[i].fSecondFac = with.second;
  }

  std::string seen;
  const auto look = [&](double seconds) {
    plant.run(seconds);
    const auto value = [&](const char* kind, int i, const auto& point, BYTE valid) {
      if (valid == 0) return;
      seen += Format("%s%d=%g ", kind, i + 1, point.EuValue / with.factor / with.second);
    };
    for (int i = 0; i < tables.DiNum; ++i)
      if (const DI_DEF& point = DiTable(tables)[i]; point.DiState != 0)
        seen += Format("D%d=%d ", i + 1, point.Status ^ (with.inverted ? 1 : 0));
    for (int i = 0; i < tables.AiNum; ++i)
      value("A", i, AiTable(tables)[i], AiTable(tables)[i].AiState);
    for (int i = 0; i < tables.PiNum; ++i)
      value("P", i, PiTable(tables)[i], PiTable(tables)[i].PiState);
    for (SOE_DEF event; ProvHaveSoeData(1) > 0 && ProvAndDelGetSoeData(1, &event) > 0;)
      seen += Format("event %d=%d ", event.iPntNo + 1, event.bStatus ^ (with.inverted ? 1 : 0));
    seen += "| ";
  };
  look(row.starts);
  plant.dead = {1};
  look(row.offline + 2 * row.starts);
  plant.dead = {};
  look(row.rest + row.starts);
  return seen;
}

Wrong AnInvertedContactTellsTheOpposite(const LawRow& row) {
  return Differs("inverted", SeenWith(row, {.inverted = true}), SeenWith(row, {}));
}

// What a device counts has its factor, and what it tells as a value the second one.
Wrong ValuesFollowTheirFactor(const LawRow& row) {
  std::istringstream plain(SeenWith(row, {})), counted(SeenWith(row, {.factor = 4})),
      told(SeenWith(row, {.second = 4}));
  Wrong wrong;
  for (std::string is, first, second; plain >> is;) {
    counted >> first;
    told >> second;
    if (first != is && second != is) wrong += first + " and " + second + " in place of " + is + " ";
  }
  return wrong;
}

// --- controls ---------------------------------------------------------------------------

// Closes or opens what the digital point shows. What comes of it stands in Told().
void Give(int control, bool close = true) {
  const int asker = ValidPort[iValidPortNum - 1];
  if (ControlSourcePoint(0, control, close, 2, {asker, control}) != SendResult::kSent)
    toldToWaitingPort += std::to_string(control) + "-";
}

Wrong EachControlReachesItsOwnDevice(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  std::string told;
  for (std::size_t i = 0; i <= row.controls.size(); ++i) {
    Give(static_cast<int>(i), true);
    plant.run(3);
    const std::string answer = Told();
    told += answer.empty() ? '?' : answer.back();
  }
  return Differs("operated", plant.operated, row.controls) +
         Differs("told", told, std::string(row.controls.size(), '+') + "-");
}

Wrong AnExecutionLeavesOnce(const LawRow& row) {
  Plant plant(row, Plant::kWaits, 2);
  plant.run(row.starts);
  plant.latency = 0.8;
  Give(0, true);
  plant.run(8);
  return Differs("operated", plant.operated, row.controls.substr(0, 1)) +
         Differs("told", Told(), "0+");
}

// The breaker moves first, and most ports repeat nothing.
Wrong AControlMayTakeLongerThanAReading(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  plant.operating = 0.9;
  for (int i = 0; i < 2; ++i) {
    Give(0);
    plant.run(3);
  }
  return Differs("told", Told(), "0+0+");
}

Wrong SilenceIsToldAsFailedOnce(const LawRow& row) {
  Plant plant(row, Plant::kWaits, 1);
  plant.run(row.starts);
  plant.latency = 3;  // its answer comes when the asker has been told
  Give(0, true);
  plant.run(2);
  plant.latency = 0.02;
  plant.run(10);
  return Differs("operated", plant.operated, row.controls.substr(0, 1)) +
         Differs("told", Told(), row.confirms ? "0-" : "0+");
}

// The line gives it back, and then the device confirms it, or has no power.
Wrong AnOrderThatIsGivenBackIsNotDone(const LawRow& row) {
  if (!row.link.empty()) return "";
  Plant plant(row);
  plant.givesBack = true;
  plant.latency = 0.1;
  plant.run(2 * row.starts);
  Give(0);
  plant.run(5);
  plant.dead = {row.controls[0] - '0'};
  Give(0);
  plant.run(10);
  return Differs("told", Told(), row.confirms ? "0+0-" : "0+0+");
}

// It may have tripped since.
Wrong WhatOneChannelHasDoneDoesntLeaveOverTheOther(const LawRow& row) {
  if (!row.confirms) return "";
  Plant plant(row, Plant::kChannel);
  plant.run(2 * row.starts);
  plant.slow = 1;
  Wrong wrong;
  for (int i = 0; i < 20 && wrong.empty(); ++i) {
    plant.run(0.37);
    plant.operated.clear();
    Give(0);
    std::string told;
    for (int tick = 0; tick < 1000 && (told += Told()).empty(); ++tick) plant.run(0.01);
    const std::string before = plant.operated;
    plant.run(3);
    wrong = Differs("told", told + Told(), "0+") + Differs("operated", plant.operated, before);
  }
  return wrong;
}

// However much garbles there: the other line doesn't know of it.
Wrong APairLeavesNoControlBehind(const LawRow& row) {
  Plant plant(row, Plant::kPair);
  plant.run(2 * row.starts);
  Give(0);
  BadAnswers[0] = ~std::uint64_t{0};
  plant.run(5);
  return Differs("told", Told(), "0+") +
         Differs("line", std::to_string(SioParam[0].CurrentPort + 1), "2");
}

// Where two channels get each control, the other one's word is the last.
Wrong AClosedLineRefusesAtOnce(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  SioParam[0].YkDoubleChannelFlag = 1;
  plant.bench().close();
  GiveControl(0, {.m_iProvPortIdx = 1,
                  .m_iYkYtPointIdx = DriverControlNo(0, 0),
                  .m_iYkYtStep = 2,
                  .m_iYkYtOperate = 1});
  return Differs("told", Told(), "0-");
}

Wrong WhatNobodyCanCarryOutIsRefusedAtOnce(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  const int beyond = static_cast<int>(row.controls.size());
  Give(beyond, true);
  plant.run(0.1);
  return Told().ends_with('-') ? "" : "not told";
}

Wrong CyclicControlsLeaveTheOthersTheirTurns(const LawRow& row) {
  Plant plant(row, Plant::kWaits, 1);
  plant.run(row.starts);
  plant.dead = {row.controls[0] - '0'};
  plant.run(row.offline);
  plant.turns[3] = 0;
  for (int i = 0; i < 120; ++i) {
    Give(0, i % 2 == 0);
    plant.run(0.5);
  }
  return plant.turns[3] >= 20 ? "" : "asked " + std::to_string(plant.turns[3]) + " times a minute";
}

// Among the orders of a minute.
Wrong ReadLessThan(int times, const Plant& plant, const LawRow& row) {
  Wrong wrong;
  for (const char device : {'1', '3'}) {
    const auto orders = static_cast<int>(std::ranges::count(plant.operated, device));
    const int readings = plant.turns[device - '0'] - orders;
    if (row.shows.find(device) != std::string::npos && readings < times)
      wrong += Format("%c read %d times a minute ", device, readings);
  }
  return wrong;
}

// A PLC writes its outputs in each cycle, and the line takes fewer.
Wrong OrdersWithoutAnEndLeaveReadingsTheirTurns(const LawRow& row) {
  Plant plant(row);
  plant.run(row.starts);
  plant.latency = 0.2;
  const int controls = static_cast<int>(row.controls.size());
  for (int cycle = 0; cycle < 150; ++cycle) {
    if (cycle == 30) {
      std::ranges::fill(plant.turns, 0);
      plant.operated.clear();
    }
    for (int i = 0; i < 4; ++i) Give((4 * cycle + i) % controls);
    plant.run(0.5);
  }
  return ReadLessThan(15, plant, row);
}

// Also where nobody answers an order.
Wrong OnAGoodDayEachOrderLeavesAtOnce(const LawRow& row) {
  constexpr double kSoon = 0.15;
  if (row.operates == nullptr) return "";
  Plant plant(row);
  plant.run(2 * row.starts);
  std::string soon;
  for (int i = 0; i < 12; ++i) {
    plant.operated.clear();
    Give(i % std::min<int>(3, row.controls.size()));
    plant.run(kSoon);
    soon += plant.operated.empty() ? '-' : '+';
    plant.run(3);
  }
  return Differs("soon", soon, "++++++++++++");
}

// Somebody writes an output now and then.
Wrong OrdersLeaveReadingsTheirTurnsBehindALostAnswer(const LawRow& row) {
  if (row.addressee == nullptr) return "";
  Plant plant(row);
  plant.run(2 * row.starts);
  plant.delays = [loses = true](int) mutable { return std::exchange(loses, false) ? -1.0 : 0.0; };
  plant.run(1);
  std::ranges::fill(plant.turns, 0);
  plant.operated.clear();
  for (int i = 0; i < 40; ++i) {
    Give(i % static_cast<int>(row.controls.size()));
    plant.run(1.5);
  }
  return ReadLessThan(10, plant, row);
}

struct Case {
  const char* name;
  Wrong (*check)(const LawRow&);
  bool controls = false;
};
#define LAW(name) #name, name
constexpr Case kCases[] = {
    {LAW(EachWritesItsOwnPoints)},
    {LAW(ASilentDeviceLosesItsPointsAlone)},
    {LAW(AClosedLineKeepsNoValue)},
    {LAW(EitherLineOfAPairIsEnough)},
    {LAW(AMuteLineOfAPairHidesNoValue)},
    {LAW(APairKeepsALineThatAnswers)},
    {LAW(ADeadPairKeepsNoValue)},
    {LAW(EitherOfTwoChannelsIsEnough)},
    {LAW(AUnitInReserveKeepsNoValue)},
    {LAW(AUnitThatTakesOverReadsAtOnce)},
    {LAW(TheDeadDontStarveTheLiving)},
    {LAW(AfterADeadOneTheLineIsTheLivings)},
    {LAW(WhoHasJustFallenSilentIsTriedSoon)},
    {LAW(WhoIsBackBehindDeadOnesIsTried)},
    {LAW(TheLivingComeFirstWhenTheLineIsBack)},
    {LAW(AReplyThatComesLateIsNobodyElses)},
    {LAW(ASilentLinkMayBringAllAtOnce)},
    {LAW(AnAnswerMayComeOnTheNextConnection)},
    {LAW(ALineMayGiveBackWhatIsSent)},
    {LAW(WhoIsDeafBehindAnAnswerIsRead)},
    {LAW(WhoIsDeafAndWasOffIsSoonBack)},
    {LAW(WhatIsNoLongerToldIsGone)},
    {LAW(ARefusedReadingLeavesTheOthersTheirTurns)},
    {LAW(ADeadDeviceIsShownAsOffline)},
    {LAW(AnInvertedContactTellsTheOpposite)},
    {LAW(ValuesFollowTheirFactor)},
    {LAW(EachControlReachesItsOwnDevice), true},
    {LAW(AnExecutionLeavesOnce), true},
    {LAW(AControlMayTakeLongerThanAReading), true},
    {LAW(SilenceIsToldAsFailedOnce), true},
    {LAW(AnOrderThatIsGivenBackIsNotDone), true},
    {LAW(APairLeavesNoControlBehind), true},
    {LAW(WhatOneChannelHasDoneDoesntLeaveOverTheOther), true},
    {LAW(AClosedLineRefusesAtOnce), true},
    {LAW(CyclicControlsLeaveTheOthersTheirTurns), true},
    {LAW(OrdersWithoutAnEndLeaveReadingsTheirTurns), true},
    {LAW(OnAGoodDayEachOrderLeavesAtOnce), true},
    {LAW(OrdersLeaveReadingsTheirTurnsBehindALostAnswer), true},
    {LAW(WhatNobodyCanCarryOutIsRefusedAtOnce)},
};
#undef LAW

class Laws : public ::testing::TestWithParam<int> {};

}  // namespace

TEST_P(Laws, Hold) {
  const LawRow& row = LawRows()[static_cast<std::size_t>(GetParam())];
  for (const Case& one : kCases) {
    if (one.controls && row.controls.empty()) continue;
    EXPECT_EQ(one.check(row), "") << one.name;
  }
}

INSTANTIATE_TEST_SUITE_P(Drivers, Laws, ::testing::Range(0, static_cast<int>(LawRows().size())),
                         [](const auto& info) {
                           std::string name = LawRows()[info.param].protocol;
                           std::erase_if(name, [](char c) { return !std::isalnum(c); });
                           return name;
                         });
