// Controls as families want them, and the answers that they give themselves.
#include <functional>
#include <map>

#include "drivers/modbus/modbus.h"
#include "records/upward.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

// One character for each acknowledgement, in the order they arrive: + where ack[2] is not zero, -
// where it is. All tests share it, so one that reads it has to start from an empty string.
std::string answers;

// A master with count breakers on one relay of the given model. The units text goes behind
// "count,YKCMD,", so a test writes only what follows that head.
struct Breakers : Master {
  Breakers(const std::string& model, const std::string& units, int count = 1,
           const MasterLine& settings = {.sequence = ""})
      : Master(std::to_string(count) + ",YKCMD," + units,
               {{.model = model, .password = "ABCD-EFGH"}}, settings) {
    // Upward is global, so each new Breakers replaces the callback of the one before. The lambda
    // captures nothing and touches only the global string, so it may outlive the object that set
    // it.
    answers.clear();
    Upward.SetYkYtAckData = [](int, const BYTE* ack) { answers += ack[2] ? "+" : "-"; };
  }
  // Closes breaker 1.
  void control(BYTE step, BYTE operation = 1, int tool = 0, DWORD breaker = 1) {
    // The fields fill the buffer exactly: 4 + 4 + 1 + 1 = 10 bytes, with the breaker at offset 4,
    // the step at 8 and the operation at 9.
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(breaker).u8(step).u8(operation);
    SendYkYtCommand(0, message, sizeof message, tool);
  }
};
// The first three are steps, kOpen is an operation. kOpen and kExecute are both 2, so swapping the
// two arguments of control() still compiles.
constexpr BYTE kSelect = 1, kExecute = 2, kCancel = 3, kOpen = 2;

// A unit gives the function, the number of steps, and then a group for each direction, headed by 0
// for open or 1 for close. In "6,1,0,100,1,0,1,100,2,0" closing writes 2 to address 100, hence 00
// 64 00 02. The models differ in how they pack the same numbers: as one register or two, as coil
// bits, or as a single byte.
TEST(ModbusFamilyControls, StepsLookDifferent) {
  const struct {
    const char* model;
    const char* unit;
    const char* frame;
  } cases[] = {
      {"standard", "6,1,0,100,1,0,1,100,2,0", "01 06 00 64 00 02"},
      {"qm7150_io", "6,1,0,100,1,0,1,100,2,0", "01 06 00 64 00 02"},
      {"ats022", "6,1,0,100,1,0,1,100,2,0", "01 06 00 64 00 02"},
      {"ats022", "16,1,0,100,1,0,1,100,2,0", "01 10 00 64 00 02 04 00 02 00 00"},
      {"octcoil", "15,1,0,100,0,0,1,100,65280,0", "01 0F 00 64 00 01 01 01"},
      {"pbmgmbs", "16,1,0,100,1,0,0,1,100,2,0,0", "01 10 00 64 00 01 02 00 02"},
      {"pcmcis", "16,1,0,100,1,0,1,100,2,0", "01 10 00 64 00 02 04 00 01 00 01"},
      {"siemens_m", "15,1,0,100,1,0,1,100,2,0", "01 0F 00 64 00 02 01 02"},
      {"apq9100", "6,1,0,100,1,0,1,100,2,0", "01 06 00 64 02"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + test.unit);
    Breakers line(test.model, test.unit);
    // With one step there is nothing to send for a selection here, so the master confirms it by
    // itself and the line stays silent until the execution.
    line.control(kSelect);  // moves nothing
    EXPECT_EQ(answers, "+");
    EXPECT_EQ(line.request(), "");
    line.control(kExecute);
    EXPECT_EQ(line.request(), Rtu(test.frame));
  }
}

// Here a selection is a frame of its own, and its answer waits for the device. The first model
// marks it in the address, 01 64 instead of 00 64, although its unit has one step; the second
// sends step one on selection and step two on execution.
TEST(ModbusFamilyControls, SomeDevicesAreSelectedThemselves) {
  const struct {
    const char* model;
    const char* unit;
    const char* select;
    const char* selected;
    const char* execute;
    const char* executed;
  } cases[] = {
      {"asr240", "5,1,0,100,0,0,1,100,65280,0", "01 05 01 64 FF 00", "01 05 00 01",
       "01 05 00 64 FF 00", "01 05 00 01"},
      {"dvp364", "6,2,0,100,1,0,101,1,0,1,100,2,0,101,2,0", "01 06 00 64 00 02",
       "01 06 00 64 00 02", "01 06 00 65 00 02", "01 06 00 65 00 02"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Breakers line(test.model, test.unit);
    line.control(kSelect);
    EXPECT_EQ(answers, "");  // the device is asked
    line.exchange(test.select, test.selected);
    EXPECT_EQ(answers, "+");
    line.control(kExecute);
    line.exchange(test.execute, test.executed);
    EXPECT_EQ(answers, "++");
    line.control(kSelect);
    // Character 4 of the frame is the second digit of its function, so "01 05 ..." gives the
    // refusal "01 85 04" and "01 06 ..." gives "01 86 04".
    line.exchange(test.select, std::string("01 8") + test.select[4] + " 04");
    EXPECT_EQ(answers, "++-");
    line.control(kSelect);
    line.request();
    // The request has to be taken off the line first; then silence alone must produce the minus. A
    // control waits less than 3.1 s for its answer.
    line.run(3100ms);  // no answer is one, too
    EXPECT_EQ(answers, "++--");
  }
}

// Their replies bring no points, but they repeat a write when it is carried out.
TEST(ModbusFamilyControls, RelaysThatShowNothingConfirmThemToo) {
  for (const char* model : {"dpm400", "scd2000", "wxh7c", "digipro", "bjyikong", "taitandcsys",
                            "gelps", "sel701", "nyd_ssd", "siemens_jufang"}) {
    SCOPED_TRACE(model);
    Breakers line(model, "6,1,0,100,1,0,1,100,2,0");
    line.control(kExecute);
    line.exchange("01 06 00 64 00 02", "01 06 00 64 00 02");
    EXPECT_EQ(answers, "+");
    line.control(kExecute);
    // A refusal carries the function with its top bit set, 06 | 80 = 86, followed by the reason.
    line.exchange("01 06 00 64 00 02", "01 86 04");
    EXPECT_EQ(answers, "+-");
  }
}

// Each model's readings have a length of their own.
TEST(ModbusFamilyControls, EachStepLeavesWhateverAModelsReadingsLookLike) {
  // Ten models, three functions and two framings give 60 fresh masters. Each has a control of two
  // steps, at addresses 100 and 101, so that the second step has to follow the first one's reply.
  for (const std::string model : {"digipro", "kzq5000a", "nyd_ssd", "nd8000", "kbt-pvx", "rs301",
                                  "sf6_cg8000", "kzx95i", "dts9002", "siemens_jufang"})
    for (const int function : {5, 6, 16})
      for (const bool tcp : {false, true}) {
        SCOPED_TRACE(testing::Message() << model << " " << function << " " << tcp);
        const BYTE code = static_cast<BYTE>(function), refusal = code | 0x80;
        Breakers line(model,
                      std::to_string(function) + ",2,0,100,0,0,101,0,0,1,100,65280,0,101,65280,0",
                      1, {.sequence = "", .tcp = tcp});
        const auto exchange = [&](const std::string& coil, bool takes = true) {
          const std::string head = "01 " + ToHex(&code, 1) + " 00 " + coil;
          // Function 16 also carries a count of registers and of bytes before the value, and its
          // reply repeats just address and count. Functions 5 and 6 are answered with the whole
          // write. 65280 is FF 00.
          const std::string write = head + (function == 16 ? " 00 01 02 FF 00" : " FF 00");
          const std::string answer = !takes           ? "01 " + ToHex(&refusal, 1) + " 04"
                                     : function == 16 ? head + " 00 01"
                                                      : write;
          EXPECT_EQ(line.request(), tcp ? Tcp(write) : Rtu(write));
          line.receive(tcp ? Tcp(answer) : Rtu(answer));
        };
        line.control(kExecute);
        exchange("64");
        exchange("65");
        EXPECT_EQ(answers, "+");
        line.control(kExecute);
        // The first step is refused, so the second must not leave. The 100 ms give it time to show
        // up if it did, and the whole control yields one minus.
        exchange("64", false);
        line.run(100ms);
        EXPECT_EQ(line.sent(), "");
        EXPECT_EQ(answers, "+-");
      }
}

TEST(ModbusFamilyControls, TheLateEchoOfOneDoesntUseUpTheNextOnesWait) {
  for (const char* model : {"standard", "rs301", "dts9002"}) {
    SCOPED_TRACE(model);
    Breakers line(model, "5,1,0,100,0,0,1,100,65280,0");
    line.control(kExecute);
    line.request();
    line.run(3500ms);
    EXPECT_EQ(answers, "-");
    // The closing was given up after its wait. Its echo, FF 00, now arrives while the opening
    // waits for 00 00: function and coil are the same, and only the value tells them apart.
    // Exactly one plus may follow, however many echoes come in.
    line.control(kExecute, kOpen);
    line.exchange("01 05 00 64 00 00", "01 05 00 64 FF 00");
    line.receive(Rtu("01 05 00 64 00 00"));
    EXPECT_EQ(answers, "-+");
  }
}

TEST(ModbusFamilyControls, OnlyItsOwnAnswerConfirmsAControl) {
  Breakers line("dvp364", "6,2,0,100,1,0,101,1,0,1,100,2,0,101,2,0");
  for (const BYTE function : {3, 3, 6}) {  // of register 50; none is answered in time
    // Two reads and a write, so that a late reading, a late refusal and a late echo can each turn
    // up during the selection below. The buffer is again filled exactly: 4 + 1 + 2 + 2 + 1 = 10.
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(1).u8(function).u16le(50).u16le(1).u8('m');
    ModbusAoCtrlProcess(0, message, sizeof message);
  }
  line.run(4s);
  // Drops the frames sent so far, so that the next request is the selection.
  line.sent();
  line.control(kSelect);
  line.request();
  line.receive(Rtu("01 03 02 00 00"));
  line.receive(Rtu("01 83 02"));
  // Same function as the selection, but register 0x32 = 50 instead of 0x64 = 100, so it must not
  // confirm it.
  line.receive(Rtu("01 06 00 32 00 01"));
  EXPECT_EQ(answers, "");
  line.receive(Rtu("01 06 00 64 00 02"));
  EXPECT_EQ(answers, "+");
  line.control(kExecute);
  // An order that is still queued when the line closes has to be answered as failed, or its sender
  // would wait for nothing.
  line.close();  // before it has left
  line.run(30ms);
  EXPECT_EQ(answers, "+-");
}

TEST(ModbusFamilyControls, TwoWhoCommandOneBreakerHearTheirOwnAnswers) {
  Breakers line("dvp364", "6,2,0,100,1,0,101,1,0,1,100,2,0,101,2,0");
  line.control(kExecute);
  // Arrives while the closing is under way. Both steps of the closing, value 2, go out before the
  // first step of the opening, value 1; mixed steps would execute the wrong selection. Each order
  // gets one answer, after its last step.
  line.control(kExecute, kOpen, 1);
  line.exchange("01 06 00 64 00 02", "01 06 00 64 00 02");
  line.exchange("01 06 00 65 00 02", "01 06 00 65 00 02");
  EXPECT_EQ(answers, "+");
  line.exchange("01 06 00 64 00 01", "01 06 00 64 00 01");
  line.exchange("01 06 00 65 00 01", "01 86 04");
  EXPECT_EQ(answers, "+-");
}

// The device keeps what was selected last, and its second step names no breaker.
TEST(ModbusFamilyControls, AnExecutionMovesTheBreakerThatItNames) {
  const std::string selectOne = "01 06 00 64 00 02", selectTwo = "01 06 00 64 00 04";
  const std::string execute = "01 06 00 65 00 01";
  // Runs a preparation on a fresh line, then executes the closing of breaker 1. The flag says
  // whether the selecting write must be sent again first. Both breakers share the execute frame,
  // so a stale selection would move the wrong one.
  const auto with = [&](const std::function<void(Breakers&)>& before, bool selects) {
    Breakers line("dvp364",
                  "6,2,1,100,2,0,101,1,0,0,100,1,0,101,1,0\r\n"
                  ",,6,2,1,100,4,0,101,1,0,0,100,3,0,101,1,0",
                  2);
    before(line);
    // Forgets the acknowledgements of the preparation, leaving just that of the execution.
    answers.clear();
    line.control(kExecute);
    if (selects) line.exchange(selectOne, selectOne);
    line.exchange(execute, execute);
    EXPECT_EQ(answers, "+");
  };
  const auto select = [&](Breakers& line, BYTE operation = 1, DWORD breaker = 1) {
    line.control(kSelect, operation, 0, breaker);
    // The device accepts a write by repeating it, so the request serves as its own reply.
    line.receive(line.request());
  };
  with([&](Breakers& line) { select(line); }, false);
  with([](Breakers&) {}, true);
  // The breaker is right but the direction is not: register 100 holds 1 for open, where closing
  // needs 2.
  with([&](Breakers& line) { select(line, kOpen); }, true);
  with(
      [&](Breakers& line) {  // selected and cancelled
        select(line, 1, 2);
        line.control(kCancel, 1, 0, 2);
      },
      true);
  with(
      [&](Breakers& line) {
        select(line);
        // Breaker 2 was not selected, so this order sends its own selection, 4, over the 2 that
        // the device held for breaker 1.
        line.control(kExecute, 1, 1, 2);  // by somebody else
        line.exchange(selectTwo, selectTwo);
        line.exchange(execute, execute);
      },
      true);
  with(
      [&](Breakers& line) {  // refused
        line.control(kSelect);
        line.exchange(selectOne, "01 86 06");
      },
      true);
  with(
      [&](Breakers& line) {  // long ago
        select(line);
        line.run(11s);
      },
      true);
}

TEST(ModbusFamilyControls, AnExecutionMovesItsOwnBreakerAlsoWhereTheRelayIsListedTwice) {
  // Both entries lead to the same device, so breakers 1 and 2 have identical frames. The
  // selections must still be kept apart by breaker: after 1 and then 2 are selected, executing 1
  // has to select anew.
  Master line("1,YKCMD,6,2,1,100,2,0,101,1,0", {{.model = "dvp364"}, {.model = "dvp364"}},
              {.sequence = ""});
  const std::string select = "01 06 00 64 00 02", execute = "01 06 00 65 00 01";
  const auto control = [](BYTE step, DWORD breaker) {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(breaker).u8(step).u8(1);
    SendYkYtCommand(0, message, sizeof message, 0);
  };
  for (const DWORD breaker : {1, 2}) {
    control(kSelect, breaker);
    line.exchange(select, select);
  }
  control(kExecute, 1);
  line.exchange(select, select);
  line.exchange(execute, execute);
}

// Another relay's breaker waits behind it.
TEST(ModbusFamilyControls, ASilentRelaysSelectionIsOverWhenNobodyAwaitsIt) {
  Master line("1,YKCMD,6,2,1,100,2,0,101,1,0",
              {{.model = "dvp364"}, {.address = 2, .model = "dvp364"}}, {.sequence = ""},
              {.retry = 3, .retryTime = 3});
  const auto control = [](BYTE step, DWORD breaker) {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(breaker).u8(step).u8(1);
    SendYkYtCommand(0, message, sizeof message, 0);
  };
  control(kSelect, 1);
  line.run(5s);
  // By now the first relay's selection has gone unanswered past its wait. Breaker 2 was not
  // selected, so its execution starts with the selecting write to address 2, and that must be the
  // last thing sent.
  control(kExecute, 2);
  line.run(8s);
  EXPECT_THAT(line.sent(), testing::EndsWith(Rtu("02 06 00 64 00 02")));
}

TEST(ModbusFamilyControls, ARelayMayWantItsAccessCodeFirst) {
  Breakers line("alstomp14x-46u", "6,2,0,100,1,0,101,1,0,1,100,2,0,101,2,0");
  // Writes four registers from 4E1F. The eight data bytes are "ABCD", the part of the password
  // before the hyphen, padded with spaces.
  const std::string code = "01 10 4E 1F 00 04";
  line.control(kSelect);
  line.exchange(code + " 08 41 42 43 44 20 20 20 20", code);
  EXPECT_EQ(answers, "");
  line.exchange("01 06 00 64 00 02", "01 06 00 64 00 02");
  EXPECT_EQ(answers, "+");
  line.control(kExecute);
  line.exchange(code + " 08 41 42 43 44 20 20 20 20", code);
  line.exchange("01 06 00 65 00 02", "01 06 00 65 00 02");
  EXPECT_EQ(answers, "++");
  line.control(kExecute);
  line.control(kExecute, kOpen, 1);  // by somebody else, before the relay has answered
  // The two orders follow each other whole: 02 closes, then 01 opens for the other client. Each
  // needs the code again, since an earlier one doesn't cover the next order.
  for (const std::string way : {"02", "01"}) {
    line.exchange(code + " 08 41 42 43 44 20 20 20 20", code);
    line.exchange("01 06 00 64 00 " + way, "01 06 00 64 00 " + way);  // nobody has selected it anew
    line.exchange("01 06 00 65 00 " + way, "01 06 00 65 00 " + way);
  }
  EXPECT_EQ(line.request(), "");
  EXPECT_EQ(answers, "++++");
}

TEST(ModbusFamilyControls, BehindAnAccessCodeThatIsRefusedLostOrTakenBackNothingLeaves) {
  const std::string code = "01 10 4E 1F 00 04", close = "01 06 00 64 00 02",
                    release = "01 06 00 64 00 00";
  // Both steps write register 100: closing sets 2 and then resets it to 0. The release therefore
  // leaves even when the close is refused, unlike a second step at another address, and the order
  // still gets one answer.
  Breakers line("alstomp14x-46u", "6,2,0,100,1,0,100,0,0,1,100,2,0,100,0,0");
  const auto order = [&] {
    line.control(kExecute);
    EXPECT_EQ(line.request(), Rtu(code + " 08 41 42 43 44 20 20 20 20"));
  };
  order();
  line.receive(Rtu("01 90 03"));
  EXPECT_EQ(line.request(), "");
  EXPECT_EQ(answers, "-");
  order();
  line.run(2500ms);  // as late as a control may be answered
  line.receive(Rtu(code));
  line.exchange(close, "01 86 04");
  line.exchange(release, release);
  EXPECT_EQ(answers, "--");
  order();
  line.run(3500ms);
  EXPECT_EQ(answers, "---");
  line.receive(Rtu(code));  // too late
  EXPECT_EQ(line.request(), "");
  order();
  line.receive(Rtu(code));
  line.exchange(close, close);
  line.exchange(release, release);
  EXPECT_EQ(answers, "---+");
  order();
  line.control(kCancel);
  // Two answers at once: a minus for the execution that is given up, then a plus for the
  // cancellation itself. The code's reply must then release nothing.
  EXPECT_EQ(answers, "---+-+");
  line.receive(Rtu(code));
  EXPECT_EQ(line.request(), "");
}

// It answers in 50 ms, and takes a write only behind its access code.
TEST(ModbusFamilyControls, BesideAPlcOnTheSameRelayAllOrdersArrive) {
  Breakers line("alstomp14x-46u",
                "6,1,0,100,1,0,1,100,2,0\r\n,,6,1,0,101,1,0,1,101,2,0\r\n1,YCCMD,3,0,1", 2,
                {.sequence = "a"});
  // Static, so that the lambda can reach it without a capture, and cleared because it would
  // otherwise keep its contents if the test is repeated. The key, ack[0], is the breaker.
  static std::map<int, std::string> told;
  told.clear();
  Upward.SetYkYtAckData = [](int, const BYTE* ack) { told[ack[0]] += ack[2] ? "+" : "-"; };
  std::map<std::string, int> taken;
  std::string answer;
  bool access = false;
  int due = 0, readings = 0;
  for (auto now = 0ms; now < 60s; now += 10ms) {
    if (now % 100ms == 0ms) line.control(kExecute, 1, 1, 1);
    if (now % 5s == 2s) line.control(kExecute, 1, 0, 2);
    if (now % 5s == 4s) {
      // Breaker 2 is ordered at 2 s, 7 s and so on, and looked at two seconds later: at 9 s, 9 / 5
      // + 1 = 2 orders must have been confirmed. That makes 12 in the 60 s.
      EXPECT_EQ(told[2], std::string(static_cast<std::size_t>(now / 5s + 1), '+'));
    }
    line.run(10ms);
    if (const std::string frame = line.sent(); !frame.empty()) {
      const std::string function = frame.substr(3, 2);
      const bool writes = function == "06";
      readings += function == "03";
      // Characters 9 and 10 are the low byte of the address, 64 or 65 for the two breakers. A
      // write counts only if the access code came before it.
      taken[frame.substr(9, 2)] += writes && access;
      answer = function == "03"   ? Rtu("01 03 02 00 00")
               : function == "10" ? Rtu("01 10 4E 1F 00 04")
               : access           ? frame
                                  : Rtu("01 86 03");
      // Set after the count and the answer, which need the state from before this frame. The code
      // opens access, readings leave it open, and a write uses it up.
      access = function == "10" || (access && !writes);
      due = 5;
    }
    // The round that saw the frame already counts, so the reply comes 40 to 50 ms after it was
    // sent.
    if (due > 0 && --due == 0) line.receive(answer);
  }
  EXPECT_EQ(taken["65"], 12);
  EXPECT_GT(taken["64"], 300);
  EXPECT_GT(readings, 50);
  EXPECT_EQ(told[1].find('-'), std::string::npos);
}

TEST(ModbusFamilyControls, FramesThatArentModbus) {
  Breakers line("top9xxx_h", "1,1,0,3,1,0,1,3,2,0");
  line.control(kSelect);
  // The two leading bytes stand outside the part that Rtu() frames. Selection and execution differ
  // in the first byte behind them, 84 or 85, and the unit's 3 and 2 appear low byte first. This
  // model is asked to select although its unit has one step.
  EXPECT_EQ(line.request(), "25 F8 " + Rtu("84 0C 01 00 01 00 00 00 03 00 02 00"));
  line.receive("25 F8 " + Rtu("84 06 01 00 01 00"));
  EXPECT_EQ(answers, "+");
  line.control(kExecute);
  EXPECT_EQ(line.request(), "25 F8 " + Rtu("85 0C 01 00 01 00 00 00 03 00 02 00"));
  line.receive("25 F8 " + Rtu("85 06 02 00 01 00"));  // for another master
  EXPECT_EQ(answers, "+");
}

// Its confirmation doesn't repeat the control.
TEST(ModbusFamilyControls, AreConfirmedBehindALostReading) {
  Master line("1,YKCMD,1,1,0,3,1,0,1,3,2,0\n1,YAOXINCMD,131,8,8", {{.model = "top9xxx_h"}},
              {.sequence = "d"});
  answers.clear();
  Upward.SetYkYtAckData = [](int, const BYTE* ack) { answers += ack[2] ? "+" : "-"; };
  line.run(100ms);
  BYTE message[10];
  ByteWriter(message, sizeof message).u32le(0).u32le(1).u8(kExecute).u8(1);
  SendYkYtCommand(0, message, sizeof message, 0);
  // The reading gets no reply, so the order has to wait until it is given up. The confirmation
  // carries neither the 3 nor the 2 of the control and must still be matched to it, not to the
  // lost reading.
  line.run(1100ms);
  EXPECT_THAT(line.sent(),
              testing::EndsWith("25 F8 " + Rtu("85 0C 01 00 01 00 00 00 03 00 02 00")));
  line.receive("25 F8 " + Rtu("85 06 01 00 01 00"));
  EXPECT_EQ(answers, "+");
}

}  // namespace
