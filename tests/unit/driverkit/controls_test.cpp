/*
 * Checks the way of a control from its configuration line to the answer for whoever ordered it.
 * ReadControl, ReadSetPoint and ReadSetPointRun turn items into units, and SetPoint::Read decodes
 * an order's bytes. The Controls fixture then lines up the units of two devices on one port, so
 * that a point number leads FindControl to a unit or to a refusal. Answers are caught through the
 * hook in Upward.
 */
#include "driverkit/controls/controls.h"

#include "port.h"
#include "records/upward.h"

namespace {

TEST(ControlLines, AreUsableOrNot) {
  struct Case {
    const char* line;
    bool secondCode;
    bool usable;
  };
  const Case cases[] = {
      {"5,2,0,100,0,500,101,0,0,1,100,1,500,101,1,0", false, true},
      {"3,1,1,5,1,0", false, true},        // one direction
      {"5,1,0,100,0,500,", false, false},  // something is announced and missing
      {"5,1,0,100,0", false, false},
      {"5,2,0,100,0,500", false, false},  // a step is missing
      {"5,1,0,100,0,0,1,100", false, false},
      {"5,1,2,100,0,0", false, false},
      {"5,7,0,100,0,0", false, false},
      {"5,0,0,100,0,0", false, false},
      {"5,1", false, false},
      {"", false, false},
      {"16,1,0,100,1,20,0,1,100,2,20,0", true, true},
      {"16,1,0,100,1,20,0", true, false},  // both directions are needed
      {"16,1,0,100,1,20,0,1,100,2,20", true, false},
      {"16,1,0,100,1,20,0,,", true, false},
      {"5,1,1,100,1,0,,", false, false},    // stored sites number their controls without it
      {"5,1,1,100,1,0,,,,,", false, true},  // as many as a second direction has items
  };
  for (const Case& c : cases) {
    kit::ControlUnit unit;
    EXPECT_EQ(kit::ReadControl(kit::Items(c.line), unit, c.secondCode), c.usable) << c.line;
    // A negative device marks a unit that can't be used, so a failed line must not leave its
    // number behind.
    EXPECT_EQ(unit.device >= 0, c.usable) << c.line;
  }
  kit::ControlUnit unit;
  kit::ReadControl(kit::Items(cases[0].line), unit);
  EXPECT_EQ(unit.steps(true)[1].address, 101);
  EXPECT_EQ(unit.steps(true)[1].code, 1);
  EXPECT_EQ(unit.steps(false)[0].pause, 500);
  // The unit still holds both directions of the first case; reading a line with one direction must
  // clear the other.
  kit::ReadControl(kit::Items("5,1,1,100,1,0,,,,,"), unit);
  EXPECT_TRUE(unit.steps(false).empty());
}

TEST(SetPointLines, KeepWhatAnItemInsideTheLineSays) {
  kit::SetPointUnit unit;
  EXPECT_FALSE(kit::ReadSetPoint(kit::Items("6,200"), unit));
  ASSERT_TRUE(kit::ReadSetPoint(kit::Items("6,200,300"), unit));
  // A third item at the very end isn't taken as the pause. It counts once another item follows it,
  // as in the next line.
  EXPECT_EQ(unit.pause, 0);
  ASSERT_TRUE(kit::ReadSetPoint(kit::Items("6,200,300,0"), unit));
  EXPECT_EQ(unit.pause, 300);
  ASSERT_TRUE(kit::ReadSetPoint(kit::Items("6,200,300,1, 12.5 "), unit));
  EXPECT_TRUE(unit.fixed);
  EXPECT_EQ(unit.value, 12.5);

  std::vector<kit::SetPointUnit> run(2);
  EXPECT_EQ(kit::ReadSetPointRun(kit::Items("16,101,f2"), run), -1);
  EXPECT_EQ(kit::ReadSetPointRun(kit::Items("16,101,f2,0"), run), 0);
  // The run has two places, so 2 is also the most it can take. Addresses count on from 101, and
  // the type is read in either case and stored in lower case.
  EXPECT_EQ(kit::ReadSetPointRun(kit::Items("16,101, F2,0,3"), run), 2);
  EXPECT_EQ(run[1].address, 102);
  EXPECT_EQ(run[1].type, 'f');
}

TEST(SetPoints, AreReadByTheirType) {
  struct Case {
    const char* message;
    int number;
    double value;
  };
  const Case cases[] = {
      {"2C 01 00 00 00 00 48 41 00 00 00 00 01", 300, 12.5},
      {"02 00 00 00 2C 01 00 00 00 00 00 00 02", 2, 300},
      {"02 00 00 00 FE FF FF FF 00 00 00 00 00", 2, -2},
      {"02 00 00 00 00 00 48 41", 2, 12.5},
      {"00 00 00 02 00 00 48 41", 2, 12.5},  // a sender of the other byte order
  };
  for (const Case& c : cases) {
    const std::vector<BYTE> bytes = Unhex(c.message);
    const auto read = kit::SetPoint::Read(bytes.data(), static_cast<int>(bytes.size()));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->number, c.number) << c.message;
    EXPECT_EQ(read->value, c.value) << c.message;
  }
  EXPECT_FALSE(kit::SetPoint::Read(Unhex("01 00 00 00").data(), 4));
}

class Controls : public OnePort {
 protected:
  Controls() {
    velox.ProvYkYtMsg.m_iTimeOut = 10;
    answers.clear();
    // A lambda without captures fits a plain function pointer, which is why answers is static and
    // has to be cleared for each test.
    Upward.ToolControlResult = [](int, int point, BYTE result, int) {
      answers += std::to_string(point) + (result ? "yes " : "no ");
    };
    kit::ControlUnit unit;
    kit::ReadControl(kit::Items("5,1,0,16,0,0,1,16,65280,0"), unit);
    units.reserve(4);
    const std::vector<kit::ControlUnit> model{unit, {}, unit};
    // Points count from 1 here: device 0 gets points 1 to 3, of which 2 is an empty unit, and
    // device 1 gets point 4, the last that the reserve of 4 allows.
    EXPECT_EQ(units.add(0, model), 3);
    EXPECT_EQ(units.add(1, model), 1);  // the port has no more
  }
  // From a host, which waits for the answer.
  static kit::Control Message(int point, BYTE operation) {
    // The order is entered before it is looked up, so that a refusal finds someone to answer.
    Asks(kPort, kPort,
         {.m_iYkYtPointIdx = point,
          .m_iYkYtStep = 1,
          .m_iYkYtOperate = operation,
          .m_iCmdFrom = CMD_FROM_HOST_OR_TOOL});
    const BYTE bytes[10] = {0, 0, 0, 0, static_cast<BYTE>(point), 0, 0, 0, 1, operation};
    return *kit::Control::Read(bytes, sizeof bytes);
  }
  kit::ControlUnits units;
  static inline std::string answers;
};

TEST_F(Controls, OfNobodyAreRefused) {
  for (int point : {0, 2, 5})
    EXPECT_EQ(kit::FindControl(kPort, Message(point, 1), units), nullptr) << point;
  EXPECT_EQ(answers, "0no 2no 5no ");
  const kit::ControlUnit* unit = kit::FindControl(kPort, Message(4, 1), units);
  ASSERT_NE(unit, nullptr);
  // The number given to add counts, not the 5 of the line.
  EXPECT_EQ(unit->device, 1);
  // FindControl answers refusals itself but says nothing about a unit it has found; the yes comes
  // with this call.
  kit::ConfirmSelect(kPort, {.point = 4, .step = 1, .operation = 1});
  EXPECT_EQ(answers, "0no 2no 5no 4yes ");
}

}  // namespace
