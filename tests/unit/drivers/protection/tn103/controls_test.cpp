/*
 * Orders breaker operations by number, step and operation, and checks the frames that leave for
 * the relays, as hex text, and the results, pairs of a control number and whether it was done.
 * Answers are put in by hand with say() or after(), and silence is played by letting time pass in
 * heard(). The results are static, and the tables build a new Relays for each case, which is
 * expected to start with none.
 */
#include <filesystem>
#include <fstream>

#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "relays.h"

namespace {

using Results = Relays::Results;

// relayAndInf holds two bytes in one text: %.2s takes the first, and + 3 skips it and its space.
// So 28, 01 F9, 05 and 02 give 0A 81 28 01 FE F9 00 01 0B 05 01 09 01 01 02.
std::string Write(const char* cause, const char* relayAndInf, const char* entry,
                  const char* value) {
  return Format("0A 81 %s %.2s FE %s 00 01 0B %s 01 09 01 01 %s", cause, relayAndInf,
                relayAndInf + 3, entry, value);
}

}  // namespace

TEST(Tn103Controls, ReachTheirRelayAndEntryOrAreRefused) {
  // Operation 1 goes to twice the number in the map less one, operation 2 to the entry behind it:
  // the map's 3 gives 05 and 06 for control 1, and its 128 gives FF for control 2. Entry 256 would
  // not fit its byte. A relay has four controls, so 5 is the first of relay 2.
  const struct {
    int number;
    BYTE step, operation;
    std::string frame;  // none: refused
  } cases[] = {
      {1, 1, 1, Write("28", "01 F9", "05", "02")},
      {1, 2, 2, Write("28", "01 FA", "06", "01")},
      {5, 3, 1, Write("28", "02 FB", "05", "02")},
      {5, 7, 1, Write("28", "02 FA", "05", "02")},
      {2, 2, 1, Write("28", "01 FA", "FF", "02")},
      {0, 2, 1, "0A 81 28 01 FE FA 10 01 00 06 01 03 01 01 01"},
      {2, 2, 2, ""},  // entry 256
      {3, 2, 1, ""},  // the map leaves it empty
      {4, 2, 1, ""},
      {1, 8, 1, ""},
      {1, 2, 0, ""},
  };
  for (const auto& c : cases) {
    Relays relays{{.model = "3,YK11MAP,a,3,1,b,128,1,,,\n"}};
    relays.control(c.number, c.step, c.operation);
    EXPECT_EQ(relays.heard(), c.frame) << c.number;
    EXPECT_EQ(Relays::results, (c.frame.empty() ? Results{{c.number, false}} : Results{}));
  }
}

TEST(Tn103Controls, ARelayWithoutControlsGetsNone) {
  Relays relays{{.first = "1,3,2,5,7,9,1,0,0,0,0,0,"}};
  relays.control(1, 2, 1);
  // 1 and 4 are the ends of relay 1's range; 5 already belongs to relay 2, which keeps its
  // controls.
  relays.control(4, 2, 1);
  relays.control(5, 2, 1);
  EXPECT_EQ(relays.heard(), Write("28", "02 FA", "01", "02"));
  EXPECT_EQ(Relays::results, (Results{{1, false}, {4, false}}));
}

TEST(Tn103Controls, TheRelaysAnswerIsReportedOnce) {
  // A selection is done by 2C with its own value, an execution or a cancel by 28. A refusal needs
  // no data to count, nor does the confirmation of a cancel. What comes from relay 01 or with F4
  // doesn't answer control 5, which then ends false by its time.
  const struct {
    BYTE step;
    std::string answer;
    bool done;
  } cases[] = {
      {1, Write("2C", "02 F9", "01", "02"), true},  {1, Write("2C", "02 F9", "01", "01"), false},
      {1, Write("29", "02 F9", "01", "02"), false}, {2, Write("28", "02 FA", "01", "02"), true},
      {2, Write("29", "02 FA", "01", "02"), false}, {2, "0A 81 29 02 FE FA 00 00", false},
      {3, Write("28", "02 FB", "01", "02"), true},  {3, "0A 81 28 02 FE FB 00 00", true},
      {2, Write("28", "01 FA", "01", "02"), false}, {2, "0A 81 01 02 FE F4 00 00", false},
  };
  for (const auto& c : cases) {
    Relays relays;
    relays.control(5, c.step, 1);
    relays.heard(2500ms);  // readings are answered within 1 s
    relays.say(c.answer + " " + c.answer);
    EXPECT_EQ(relays.heard(4s), "");
    EXPECT_EQ(Relays::results, (Results{{5, c.done}})) << c.answer;
  }
}

TEST(Tn103Controls, ALateAnswerIsNotTheNextOrders) {
  const std::string close = Write("28", "01 FA", "01", "02"),
                    open = Write("28", "01 FA", "02", "01");
  const std::string refusedOpen = Write("29", "01 FA", "02", "01");
  const std::string sameEntry = Write("28", "01 FA", "01", "01");
  // The answers come when the first order has run out and the second has left. The late one is
  // passed over and the next decides, so close alone leaves the open false. With one entry for
  // both, only the value, 02 or 01, tells them apart.
  const struct {
    std::string answers;
    bool done;
    bool oneEntry = false;  // to open and to close
  } cases[] = {
      {close + " " + refusedOpen, false},
      {close + " " + open, true},
      {"0A 81 29 01 FE FA 00 00 " + open, true},
      {close, false},
      {close, false, true},
      {close + " " + sameEntry, true, true},
  };
  for (const auto& c : cases) {
    Relays relays{{.options = c.oneEntry ? "0,1,0,0,1,1,1,1,0" : "0,0,0,0,1,1,1,1,0"}};
    relays.control(1, 2, 1);
    relays.heard(3200ms);
    relays.control(1, 2, 2);
    relays.heard();
    relays.say(c.answers);
    relays.heard(4s);
    EXPECT_EQ(Relays::results, (Results{{1, false}, {1, c.done}})) << c.answers;
  }
}

// An execution's answer may tell where the breaker still is. Long behind the answer to the order
// that has moved it there, it isn't that one's once more.
TEST(Tn103Controls, AnAnswerMayShowTheStateBeforeIt) {
  Relays relays{{.options = "0,1,0,0,1,1,1,1,0"}};
  const std::string closed = Write("28", "01 FA", "01", "02");
  for (const BYTE operation : {1, 2}) {
    relays.control(1, 2, operation);
    relays.heard();
    relays.say(closed + " " + closed);
    // After this pause the same frame counts for the second order, though its 02 isn't the ordered
    // 01: the close has had its answer and waits for no late one.
    relays.heard(10s);
  }
  EXPECT_EQ(Relays::results, (Results{{1, true}, {1, true}}));
}

// What a relay says beside it: a late poll's answer, the end of an interrogation, an alarm.
TEST(Tn103Controls, OnlyItsAnswerEndsTheWaitForOne) {
  for (const char* beside : {"0A 81 2A 01 FE F1 00 01 07 01 01 03 01 01 05", "08 81 0A 01 FF 00 00",
                             "0A 81 01 01 FE F4 00 01 05 03 01 09 01 01 02",
                             "0A 81 09 01 FE F1 00 01 0B 01 01 09 01 01 02"}) {
    Relays relays;
    relays.control(1, 2, 1);
    relays.heard();
    relays.say(beside);
    EXPECT_EQ(Relays::results, Results{});
    relays.heard(4s);
    EXPECT_EQ(Relays::results, (Results{{1, false}})) << beside;
  }
}

TEST(Tn103Controls, ACancelledExecutionThatWaitsDoesNotLeave) {
  Relays relays;
  relays.control(5, 1, 1);  // relay 2 is dead
  relays.heard();
  relays.control(1, 2, 1);
  // The silent relay keeps the line, so the execution is still waiting when the cancel comes. It
  // is reported false, and only the FB frame leaves.
  relays.control(1, 3, 1);
  EXPECT_EQ(relays.heard(3200ms), Write("28", "01 FB", "01", "02"));
  relays.say(Write("28", "01 FB", "01", "02"));
  EXPECT_THAT(Relays::results, testing::UnorderedElementsAre(
                                   std::pair(1, false), std::pair(5, false), std::pair(1, true)));
}

TEST(Tn103Controls, ADirectOneExecutesItsOwnSelectionOnly) {
  Relays relays{{.options = "0,1,1,0,1,1,1,1,0"}};
  relays.control(1, 1, 1);
  // With these options step 7 leaves as a selection, and its confirmation brings the execution.
  // The confirmed selection of control 1 executes nothing: the next frame is the F9 of control 2.
  relays.control(2, 7, 1);
  EXPECT_EQ(relays.heard(), Write("28", "01 F9", "01", "02"));
  EXPECT_EQ(relays.after(Write("2C", "01 F9", "01", "02")), Write("28", "01 F9", "02", "02"));
  const std::string singlePoint = "0A 81 2C 01 FE F9 00 01 0B 02 01 0A 01 01 01 ";
  EXPECT_EQ(relays.after(singlePoint + singlePoint), Write("28", "01 FA", "02", "02"));
  EXPECT_EQ(relays.after(Write("28", "01 FA", "02", "02")), "");
  EXPECT_EQ(Relays::results, (Results{{1, true}, {2, true}}));
}

TEST(Tn103Controls, ADirectOneExecutesNothingWhenItsTimeIsOver) {
  Relays relays{{.options = "0,1,1,0,1,1,1,1,0"}};
  for (int i = 0; i < 3; ++i) relays.control(5, 1, 1);  // relay 2 is dead
  relays.control(2, 7, 1);
  EXPECT_THAT(relays.heard(9500ms), testing::EndsWith(Write("28", "01 F9", "02", "02")));
  // These are waiting before the confirmation comes, so the execution can't leave in time. A
  // confirmed selection alone doesn't send it.
  for (int i = 0; i < 3; ++i) relays.control(1, 1, 1);
  relays.say(Write("2C", "01 F9", "02", "02"));
  EXPECT_THAT(relays.heard(15s), testing::Not(testing::HasSubstr("01 FE FA")));
  EXPECT_THAT(Relays::results, testing::Contains(std::pair(2, false)));
}

TEST(Tn103Controls, NoneOutlivesItsConnectionOrItsTime) {
  Relays relays;
  relays.control(1, 2, 1);
  relays.bench.close();
  relays.control(2, 2, 1);
  relays.bench.open();
  EXPECT_EQ(relays.heard(), "");
  EXPECT_EQ(Relays::results, (Results{{1, false}, {2, false}}));

  // Unanswered selections keep the execution behind them waiting until its time is over. They
  // leave with F9, so an FE FA could only be that execution.
  for (int i = 0; i < 35; ++i) relays.control(1, 1, 1 + i % 2);
  relays.control(5, 2, 1);
  EXPECT_THAT(relays.heard(45s), testing::Not(testing::HasSubstr("FE FA")));
  EXPECT_EQ(Relays::results.back(), std::pair(5, false));
}

TEST(Tn103Controls, OldDaysOfTheirLogGoWhenAllPassTheLimit) {
  Relays relays;
  const auto folder = std::filesystem::path(FilePath(paths::kControlLog)).parent_path();
  std::filesystem::create_directories(folder);
  const std::pair<const char*, bool> files[] = {
      {"provykyt20200101.dat", false}, {"provykyt20200102.dat", true}, {"malloclog1.log", true}};
  for (const auto& file : files) std::ofstream(folder / file.first) << std::string(1500, 'x');
  // The limit is shared by the whole process, so it is put back right after the orders, ahead of
  // the checks.
  const int before = dbglogfilesize.exchange(2000);
  for (int order = 0; order < 100; ++order) relays.control(1, 2, 1);
  dbglogfilesize = before;
  for (const auto& [name, stays] : files)
    EXPECT_EQ(std::filesystem::exists(folder / name), stays) << name;
  for (const auto& file : std::filesystem::directory_iterator(folder))
    EXPECT_LT(file.file_size(), 2200U) << file.path();
}
