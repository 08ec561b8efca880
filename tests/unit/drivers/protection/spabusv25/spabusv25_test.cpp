/*
 * Plays the relay's side of the line against the SPABUSV25 driver: a test lets time pass, takes
 * what was sent, feeds bytes back, and then looks at points, acknowledgements or the next request.
 * Checked and Reply add the framing, so the tests hold bare messages. Line serves polls and single
 * commands, TwoBreakers simulates a relay that holds a selection, and ReadByAHost adds a
 * protection host on a second port. What sent() has returned is gone from the line, so a call
 * whose result is dropped stands for a message that got lost. The acknowledgement hook in Upward
 * is shared by all tests, so whoever sets it has to clear it.
 */
#include "drivers/protection/spabusv25/spabusv25.h"

#include "../lrworksprotect/link.h"
#include "base/time/xtime.h"
#include "driverkit/messages/protectmsg.h"
#include "point/known.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/commands.h"
#include "support/portbench.h"
#include "support/waitingport.h"

namespace {

// The check value is the XOR of the characters as two hex digits, followed by CR. The continuation
// mark & and its line break stay out of the sum, so folding a text doesn't change it. For ">1RL:"
// the sum 3E^31^52^4C^3A is 2B.
std::string Checked(const std::string& text) {
  BYTE sum = 0;
  for (const char c : text)
    if (c != '&' && c != '\r' && c != '\n') sum ^= c;
  return text + ToHex(&sum, 1) + "\r";
}
std::string Reply(const std::string& text) { return "\n" + Checked(text) + "\n"; }

// Each relay with this template adds three analog points, three digital points and two controls,
// so relay 300 starts at analog and digital point 3. The first two digital points are read as I1
// and I2 of channel 2, the third follows event E7. Behind its channel a control lists the numbers
// that select open, select close, cancel, execute open and execute close. A 0 means that there is
// none, and 1000000 that a selection is accepted without sending anything.
constexpr char kTemplate[] =
    "3,YC,I,1,10,3\n3,YX,I,2,1,2\n,,E,0,7,1\n2,YK,V,2,1,2,0,4,5\n,,V,0,1000000,0,0,0,9\n"
    "3,CMD,模拟量查询,I,1,10,3\n,,开关量查询,I,2,1,1,I,2,2,1\n,,SOE查询,\n"
    "1,SETTING,a,S,1,101,60,0\n";

// The letters choose what is polled: a for analogs, d for digital states, e for events, t for the
// time. Without letters the line stays quiet, so whatever leaves it comes from the test's own
// command. With a retry of 1 an unanswered request leaves twice.
struct Line : PortBench {
  explicit Line(const std::string& letters, const std::string& inf = kTemplate)
      : PortBench({{.protocol = "SPABUSV25",
                    .settings = "1,31," + letters + ",60,10,2,1,,r,300,,r,end",
                    .retry = 1}},
                  {{"inf/r.inf", inf}}) {}
  std::string next(std::chrono::milliseconds time = 60ms) {
    run(time);
    std::string hex = sent();
    const std::vector<BYTE> bytes = FromHex(hex);
    return {bytes.begin(), bytes.end()};
  }
  void hear(const std::string& text) { receive(std::vector<BYTE>(text.begin(), text.end())); }
  // Returns whether the driver turned the order down before SendYkYtCommand came back. A verdict
  // that depends on the relay's answer comes later, when the hook is already cleared, and isn't
  // seen here.
  static bool refuses(BYTE number, BYTE step, BYTE operation) {
    // The hook takes a lambda without captures, so the result has to be static, and it must be
    // reset because it outlives the call.
    static bool refused;
    refused = false;
    Upward.SetYkYtAckData = [](int, const BYTE* ack) { refused |= ack[2] == 0; };
    BYTE message[] = {0, 0, 0, 0, number, 0, 0, 0, step, operation};
    SendYkYtCommand(0, message, sizeof message);
    Upward.SetYkYtAckData = nullptr;
    return refused;
  }
  static void write(DWORD function, DWORD number, const std::vector<float>& values) {
    RTUMSG message{.PortIdx = 1, .MsgType = kProtectToDevice};
    ByteWriter out(message.MsgData, sizeof message.MsgData);
    // The length counts only what follows it: 4+4+1+1+4+4+4 = 22 bytes of head, then 2+4 for each
    // value. One value makes 28.
    out.u32le(1).u32le(0).u32le(static_cast<DWORD>(22 + 6 * values.size()));
    out.u32le(5).u32le(300).u8(0).u8(1).u32le(function).u32le(0).u32le(number);
    for (const float value : values) out.u16le(0).f32le(value);
    message.MsgLen = static_cast<DWORD>(out.size());
    SpaBusV25VeloxCmdProcess(0, &message, FALSE);
  }
};

TEST(SpaBus, AReplyIsFoundBehindAnyNoise) {
  // The fourth noise is a complete reply whose check value should be 70, not 00, so its nines must
  // not reach the points. The last one is a line that never ends, and the driver must still find
  // the start of the real reply behind it.
  for (const std::string& noise :
       {std::string("\n"), std::string(">1R"), std::string("\n<1D:9"),
        std::string("\n<1D:9/9/9:00\r\n"), "\n" + std::string(400, 'x')}) {
    Line line("a");
    EXPECT_EQ(line.next(), Checked(">1R1I10/12:"));
    // Fed byte by byte, so that no reply arrives in one piece. The empty second value leaves point
    // 1 invalid yet keeps its place, and the third one is read across the continuation.
    for (const char c : noise + Reply("<1D:1.5//&\r\n3:")) line.hear({c});
    EXPECT_EQ(line.analog(0), 1.5F) << noise;
    EXPECT_EQ(line.ai(1).AiState, 0);
    EXPECT_EQ(line.analog(2), 3);
  }
}

TEST(SpaBus, OnlyTheAddresseeAnswersAndASilentRelayLosesItsPoints) {
  Line line("a");
  const std::string request = line.next();
  // An answer with another relay's address must neither fill points nor end the wait, so the same
  // request leaves again.
  line.hear(Reply("<300D:7/7/7:"));
  EXPECT_EQ(line.next(1s), request);
  EXPECT_EQ(line.ai(0).AiState + line.ai(3).AiState, 0);
  line.hear(Reply("<1D:1/2/3:"));
  EXPECT_EQ(line.next(), Checked(">300R1I10/12:"));
  // Point 30 tells whether the first relay answers: 1 after its reply, 0 once it is taken for
  // lost.
  EXPECT_EQ(line.digital(30), 1);
  line.run(13s);  // 10 of them behind the first request that it doesn't answer
  EXPECT_EQ(line.digital(30), 0);
  EXPECT_EQ(line.ai(0).AiState, 0);
}

TEST(SpaBus, WhatARelayRefusesOrLeavesOutTurnsInvalid) {
  Line line("ade");
  // Answers every request for the given time, at 20 ticks a second, and returns the validity of
  // relay 1's first and last analog and digital points. The address is what stands between '>' and
  // 'R', so ">300R2I1:" is answered as "<300".
  const auto run = [&](const std::string& analogs, const std::string& states, int seconds) {
    for (int tick = 0; tick < seconds * 20; ++tick) {
      const std::string request = line.next(50ms);
      if (request.empty()) continue;
      const std::string relay = "<" + request.substr(1, request.find('R') - 1);
      line.hear(Reply(relay + (request.find("R1I") != request.npos   ? analogs
                               : request.find("R2I") != request.npos ? states
                                                                     : "D::")));
    }
    return std::string{char('0' + line.ai(0).AiState), char('0' + line.ai(2).AiState),
                       char('0' + line.di(0).DiState), char('0' + line.di(2).DiState)};
  };
  line.hear(Reply("<1D:1.001 E7:"));
  EXPECT_EQ(run("D:1/2/3:", "D:1:", 10), "1111");
  // One missing value or refusal isn't enough: after 5 s all four are still valid. A minute later
  // the left-out third analog and the refused digital state are invalid, while the first analog
  // stays valid because it is still being answered.
  EXPECT_EQ(run("D:1/2:", "N:7:", 5), "1111");
  EXPECT_EQ(run("D:1/2:", "N:7:", 60), "1001");  // events tell the last one
  EXPECT_EQ(run("D:1/2/3:", "D:1:", 10), "1111");
}

// Nobody answers a time, so it finds no relay.
TEST(SpaBus, ASilentRelayIsTriedWithWhatItAnswers) {
  Line line("ta", "2,CMD,模拟量查询,I,1,10,1\n,,时间同步,\n");
  std::string tries;
  // Five minutes of silence. The time must not be used to find out whether a relay is back, as
  // nobody would answer it.
  for (int i = 0; i < 3000; ++i) tries += line.next(100ms);
  EXPECT_EQ(tries.find("WT"), tries.npos);
  EXPECT_NE(tries.find(">300R1I10"), tries.npos);
  // For 65 s the first relay answers again, which must be long enough for the driver to try it and
  // find it.
  for (int i = 0; i < 650; ++i)
    if (line.next(100ms).starts_with(">1R")) line.hear(Reply("<1D:5:"));
  EXPECT_EQ(line.digital(30), 1);
}

// An event has only the second of its minute, and the relay's clock may be a little ahead.
TEST(SpaBus, AnEventIsOfTheLatestMinuteThatItMayBeOf) {
  // The clock stands at 00:00:05 or 00:03:59.8 on 1 March of a leap year. An event 0.3 s ahead is
  // still believed: 0.100 at 3:59.8 becomes 4:00.100. One 2.3 s ahead is taken for the minute
  // before: 7.300 at 0:05 becomes 23:59:07.300 on 29 February, so minute, hour, day and month all
  // have to be carried back.
  const struct {
    int minute, second, milliseconds;  // behind midnight
    const char* event;
    std::vector<int> time;
  } cases[] = {
      {0, 5, 0, "59.001", {2, 29, 23, 59, 59, 1}}, {0, 5, 0, "4.900", {3, 1, 0, 0, 4, 900}},
      {0, 5, 0, "5.300", {3, 1, 0, 0, 5, 300}},    {0, 5, 0, "7.300", {2, 29, 23, 59, 7, 300}},
      {3, 59, 800, "0.100", {3, 1, 0, 4, 0, 100}}, {3, 59, 800, "2.100", {3, 1, 0, 3, 2, 100}}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.event);
    Line line("e");
    DAY_TIME now{.Year = 2024,
                 .Month = 3,
                 .Day = 1,
                 .Min = static_cast<BYTE>(test.minute),
                 .Sec = static_cast<BYTE>(test.second),
                 .mSec = static_cast<WORD>(test.milliseconds)};
    SetLocalTimeEx(&now);
    EXPECT_EQ(line.next(), ">1RL:2B\r");
    line.hear(Reply(std::string("<1D:") + test.event + " E7:"));
    const DAY_TIME time = line.di(2).SoeTime[1];
    EXPECT_EQ(std::vector<int>({time.Month, time.Day, time.Hour, time.Min, time.Sec, time.mSec}),
              test.time);
  }
}

TEST(SpaBus, ABurstOfEventsIsTakenWholeAndHoweverLate) {
  Line line("ea");
  EXPECT_EQ(line.next(), Checked(">1RL:"));
  std::string burst = "<1D:";
  // Every tenth event is the known E7 and ends its line with a continuation, the others are E9,
  // which has no point. That makes 571 characters ahead of the check value. Only the very last
  // event has 2 ms, so finding that proves that the reply was read to its end.
  for (int i = 0; i < 60; ++i) burst += i % 10 == 9 ? "1.001 E7/&\r\n" : "1.001 E9/";
  line.hear(Reply(burst + "1.002 E7:"));
  EXPECT_EQ(line.di(2).SoeTime[1].mSec, 2);
  EXPECT_TRUE(IsWithoutEnd(0, 2));

  EXPECT_EQ(line.next(), Checked(">300RL:"));
  line.next(2500ms);  // and its repeat
  // The request and its repeat have been given up by now. The events must still be shown, but must
  // not be taken for the analogs that are polled as well, so no analog point may turn valid.
  line.hear(Reply("<300D:1.003 E7:"));
  EXPECT_EQ(line.di(5).SoeTime[1].mSec, 3);
  EXPECT_EQ(line.ai(0).AiState + line.ai(3).AiState, 0);
}

TEST(SpaBus, KindsOfTheSameNumberHaveTheirOwnPoints) {
  // Point 0 is V10, point 1 is I10 and point 2 is I11, all of channel 1. The values 5 and 6 answer
  // I10/11, so they belong to points 1 and 2, and V10 stays invalid although it shares its number
  // with I10.
  Line line("a", "3,YC,V,1,10,1\n,,I,1,10,1\n,,,1,11,1\n1,CMD,模拟量查询,I,1,10,2,V,1,10,1\n");
  EXPECT_EQ(line.next(), Checked(">1R1I10/11:"));
  line.hear(Reply("<1D:5/6:"));
  EXPECT_EQ(line.ai(0).AiState, 0);
  EXPECT_EQ(line.analog(1), 5);
  EXPECT_EQ(line.analog(2), 6);
}

TEST(SpaBus, TheDateGoesToAll) {
  Line line("");
  DAY_TIME time{.Year = 2024, .Month = 3, .Day = 5, .Hour = 14, .Min = 7, .Sec = 9};
  SetLocalTimeEx(&time);
  // The two calls together must put just one message on the line.
  SpaBusV25SendSystemTime(0);
  SioParam[0].m_psVelox->CheckTime = 3;
  SpaBusV25SendSystemTime(0);
  AdvanceTestClock(0.0934);  // the time is that at which it leaves
  EXPECT_EQ(line.next(300ms), ">900WD:24-03-05 14.07;09.123:34\r");
}

TEST(SpaBus, ControlsWithoutANumberSendNothing) {
  Line line("");
  // Control 2 selects open with 1000000, which is accepted, but has 0 for selecting close and for
  // executing open, which are refused. Cancelling control 1 is accepted although its cancel number
  // is 0. An operation of 0 and a fifth control, where two relays have only four, are refused.
  EXPECT_FALSE(line.refuses(2, 1, 2));  // needs no selection
  EXPECT_TRUE(line.refuses(2, 1, 1));
  EXPECT_TRUE(line.refuses(2, 2, 2));
  EXPECT_FALSE(line.refuses(1, 3, 1));
  EXPECT_TRUE(line.refuses(1, 2, 0));
  EXPECT_TRUE(line.refuses(5, 2, 1));
  EXPECT_EQ(line.next(), "");
}

TEST(SpaBus, AnExecutionThatIsCancelledOrLosesItsLineIsOver) {
  PortBench line{
      {{.protocol = "SPABUSV25", .settings = "1,31,a,60,10,2,1,,r,300,,r,end"}, WaitingPort()},
      {{"inf/r.inf", kTemplate}}};
  const auto operated = [&] {
    const std::vector<BYTE> bytes = FromHex(line.sent());
    return std::ranges::count(bytes, 'W');
  };
  // The poll to the silent relay keeps the line occupied, so the execution is still waiting when
  // its cancellation comes. It must then never leave, and the cancellation is told as done.
  line.run(60ms);  // the first relay doesn't answer
  Order(3, true);
  Order(3, true, 3);
  line.run(5s);
  EXPECT_EQ(operated(), 0);
  EXPECT_THAT(Told(), testing::HasSubstr("3+"));

  Order(3, true);
  // Waits up to 3 s for the write to leave, since closing the line any earlier would test a queued
  // order instead of one under way.
  for (int tick = 0; tick < 100 && operated() == 0; ++tick) line.run(30ms);
  line.close();
  line.run(60ms);
  EXPECT_EQ(Told(), "3-");
}

// Two breakers share their number for "carry out", and the relay keeps what was chosen last.
struct TwoBreakers : PortBench {
  explicit TwoBreakers(const std::string& polls = "", const std::string& relays = "1,1,,r",
                       int retry = 0)
      : PortBench({{.protocol = "SPABUSV25",
                    .settings = "1,31,d,60,10," + relays + ",end",
                    .retry = retry}},
                  {{"inf/r.inf", "2,YK,V,0,1,2,3,9,9\n,,V,0,5,6,3,9,9\n" + polls},
                   {"inf/e.inf", "1,YX,E,0,7,1\n1,CMD,SOE查询,,\n"}}) {
    told.clear();
    Upward.SetYkYtAckData = [](int, const BYTE* ack) { told += ack[2] != 0 ? '+' : '-'; };
  }
  ~TwoBreakers() { Upward.SetYkYtAckData = nullptr; }

  // Its breaker and step: s selects, e executes, c cancels. Capitals close.
  static void order(std::string_view text) {
    // The position in this string is the step number, and the blank at 0 makes s 1, e 2 and c 3.
    // So "1E" is breaker 1, step 2, operation 1.
    const std::string_view steps = " sec";
    const auto step = steps.find(static_cast<char>(std::tolower(text[1])));
    BYTE message[] = {0,
                      0,
                      0,
                      0,
                      static_cast<BYTE>(text[0] - '0'),
                      0,
                      0,
                      0,
                      static_cast<BYTE>(step),
                      static_cast<BYTE>(std::isupper(text[1]) != 0 ? 1 : 2)};
    SendYkYtCommand(0, message, sizeof message);
  }
  // The relay answers for so many ticks.
  void serve(int ticks = 20) {
    for (; ticks > 0; --ticks) {
      run(30ms);
      const std::vector<BYTE> bytes = FromHex(sent());
      if (bytes.size() < 5) continue;
      // The fixed positions hold only while addresses and variable numbers have one digit: in
      // ">1WV9:" byte 2 is the kind of request and byte 4 the number.
      if (bytes[2] == 'R') {
        const std::string state = Reply(bytes[3] == 'L' ? "<1D::" : "<1D:0:");
        receive(std::vector<BYTE>(state.begin(), state.end()));
        continue;
      }
      const char number = static_cast<char>(bytes[4]);
      writes += number;
      const bool executes = number == '9';
      const bool refuses = busy || (executes && chosen.empty());
      // What is chosen has to move before it is replaced, as an execution clears it. Any other
      // accepted number, such as the cancelling 3, clears it too, while a refused write leaves it
      // as it was.
      if (!refuses && executes) moved += chosen;
      if (!refuses) chosen = kChoices.contains(number) ? kChoices.at(number) : "";
      const std::string reply = Reply(refuses ? "<1N:1:" : "<1A:");
      receive(std::vector<BYTE>(reply.begin(), reply.end()));
    }
  }

  inline static const std::map<char, std::string> kChoices = {
      {'1', "1-"}, {'2', "1+"}, {'5', "2-"}, {'6', "2+"}};
  inline static std::string told;
  std::string chosen, writes, moved;
  bool busy = false;
};

TEST(SpaBus, ARelayCarriesOutWhatWasOrderedWhateverWasChosenBefore) {
  // The driver may write 9 without selecting anew only if its own last accepted selection is the
  // same breaker and direction and is still fresh. "1S 1E" writes 2 and 9, but after 11 s, another
  // breaker's selection, the other direction or an execution, the number is selected again first.
  // When that selection is refused, no 9 follows.
  const struct {
    // w: a while passes, b: from here on the relay is busy, f: it is free; &: the next one follows
    // in a moment.
    const char* orders;
    const char* writes;
    const char* moved;
    const char* told;
  } cases[] = {
      {"1S 1E", "29", "1+", "++"},  // by the book
      {"1E 1e", "2919", "1+1-", "++"},
      {"1S 1e", "219", "1-", "++"},
      {"1S w 1E", "229", "1+", "++"},
      {"2S 1E", "629", "1+", "++"},
      {"2S 2C 1e 2E", "631969", "1-2+", "++++"},
      {"1S 2S 1E", "2629", "1+", "+++"},
      {"1S 1E 1E", "2929", "1+1+", "+++"},
      {"2S b 1S f 1E", "6229", "1+", "+-+"},
      {"2S b 1E", "62", "", "+-"},
      {"1S& 2E& 1e", "26919", "2+1-", "+++"},
      {"1E& 1C", "23", "", "-+"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.orders);
    TwoBreakers line;
    std::istringstream orders(test.orders);
    // An order with & has three characters and gets one tick of 30 ms, the others get 20 ticks,
    // enough for a selection and its execution to be answered.
    for (std::string order; orders >> order; line.serve(order.size() > 2 ? 1 : 20)) {
      if (order == "w") line.run(11s);
      if (order.size() == 1) line.busy = order == "b";
      if (order.size() > 1) line.order(order);
    }
    EXPECT_EQ(line.writes, test.writes);
    EXPECT_EQ(line.moved, test.moved);
    EXPECT_EQ(line.told, test.told);
  }
}

// What the other one has sent got lost, and the relay still holds the first one's selection.
TEST(SpaBus, ALateAnswerIsNoProofOfWhatIsChosen) {
  // The late "A" belongs to 1S but arrives while the driver awaits an answer about breaker 2,
  // whose write never reached the relay. Taken as proof, it would lead to a 9 that closes breaker
  // 1, and moved would contain "1+". In the last two cases breaker 4 is breaker 2 of the same
  // relay under its second listing, so what is known of a selection must be kept by address.
  const struct {
    const char *relays, *lost, *next;
  } cases[] = {{"1,1,,r", "2S", "2E"},
               {"1,1,,r", "2E", "2E"},
               {"2,1,,r,1,,r", "4S", "4E"},  // one may be listed twice
               {"2,1,,r,1,,r", "4E", "4E"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.relays + std::string(" ") + test.lost);
    TwoBreakers line("", test.relays);
    line.order("1S");
    line.run(3500ms);
    line.order(test.lost);
    line.run(60ms);
    const std::string late = Reply("<1A:");
    line.receive(std::vector<BYTE>(late.begin(), late.end()));
    line.sent();
    line.chosen = "1+";
    line.serve(200);
    line.order(test.next);
    line.serve();
    EXPECT_EQ(line.moved, "2+");
  }
}

// Nor is that to another write: one that has just started again is told to forget that.
TEST(SpaBus, ALateAnswerToAClearingIsNoProofEither) {
  TwoBreakers line;
  const auto hear = [&](const std::string& text) {
    const std::string reply = Reply(text);
    line.receive(std::vector<BYTE>(reply.begin(), reply.end()));
  };
  line.order("1S");
  line.serve();
  hear("<1D:1.000 0E50:");
  // The clearing that this event causes stays unanswered for these 4 s, so the "A" below is its
  // answer and not that of 2S.
  line.run(4s);
  line.order("2S");
  line.run(60ms);
  hear("<1A:");
  line.sent();
  line.serve(200);
  line.order("2E");
  line.serve();
  EXPECT_EQ(line.moved, "2+");
}

// They come behind its answer to that write, and so does its refusal to tell any. It forgets them
// then, so they are shown where it is listed as one that is asked for them, and nowhere else.
TEST(SpaBus, BehindALostWriteARelayIsAskedForItsEventsFirst) {
  // After a lost write the driver reads the events before it writes again. Either answer, events
  // or a refusal, must let the order go on to move "2-". The event belongs to the listing with
  // template e, whichever place that has, and the other listing's point stays 0.
  const struct {
    const char *relays, *answer;
    int shown;  // at this point
  } cases[] = {{"2,1,,r,1,,e", "<1D:1.001 E7:", 1},
               {"2,1,,e,1,,r", "<1D:1.001 E7:", 0},
               {"2,1,,r,1,,e", "<1N:5:", -1}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    TwoBreakers line("1,YX,E,0,7,1\n", test.relays);
    line.order("1e");
    line.run(3500ms);
    line.sent();
    line.order("2e");
    line.run(60ms);
    const std::string request = Checked(">1RL:"), reply = Reply(test.answer);
    EXPECT_EQ(FromHex(line.sent()), std::vector<BYTE>(request.begin(), request.end()));
    line.receive(std::vector<BYTE>(reply.begin(), reply.end()));
    for (const int point : {0, 1}) EXPECT_EQ(line.digital(point), point == test.shown);
    line.serve();
    EXPECT_EQ(line.moved, "2-");
    EXPECT_EQ(line.told, "-+");
  }
}

// Nor is that to a selection whose copies have left until nobody awaited it any more, or whose line
// was cut.
TEST(SpaBus, ALateAnswerToWhatWasGivenUpEarlyIsNoProofEither) {
  for (const bool cut : {false, true}) {
    SCOPED_TRACE(cut);
    // With 8 repeats allowed, the selection is still being sent when it is given up, either
    // because its time is over or because the line is cut.
    TwoBreakers line("", "1,1,,r", 8);
    line.order("1S");
    line.run(cut ? 60ms : 15s);
    if (cut) line.close();
    line.run(60ms);
    if (cut) line.open();
    line.order("2E");
    line.run(60ms);
    line.sent();  // it gets lost
    const std::string late = Reply("<1A:");
    line.receive(std::vector<BYTE>(late.begin(), late.end()));
    // The relay holds breaker 1, and 2E's selection was lost. Any 9 that leaves now would close
    // the wrong breaker, so the execution has to fail without moving anything.
    line.chosen = "1+";
    line.serve();
    EXPECT_EQ(line.moved, "");
  }
}

// Others wait behind it.
TEST(SpaBus, ASilentRelaysNextControlTakesNoLongerThanItsFirst) {
  TwoBreakers line("", "1,1,,r", 3);
  // The verdicts add up, so the second pass expects two of them. Both orders get the same 4.2 s,
  // and the second must not wait longer because the first went unanswered.
  for (const char* told : {"-", "--"}) {
    line.order("1e");
    line.run(4200ms);
    EXPECT_EQ(line.told, told);
  }
}

// Another relay's breaker waits behind it.
TEST(SpaBus, ASilentRelaysSelectionIsOverWhenNobodyAwaitsIt) {
  TwoBreakers line("", "2,1,,r,2,,r", 20);
  line.order("1S");
  line.run(5s);
  line.sent();
  // Breaker 3 is the first one of relay 2. The 20 repeats allowed to the silent relay 1 must not
  // keep this order from leaving within 7 s.
  line.order("3e");
  line.run(7s);
  const std::vector<BYTE> bytes = FromHex(line.sent());
  const std::string sent(bytes.begin(), bytes.end());
  EXPECT_THAT(sent, testing::HasSubstr(">2W"));
  EXPECT_EQ(line.told, "-");
}

// What a relay has told since comes behind its answer to that control.
TEST(SpaBus, BehindALostControlASelectionLeavesOnceAgain) {
  TwoBreakers line("1,YX,I,2,1,1\n1,CMD,开关量查询,I,2,1,1\n");
  line.serve();
  line.order("1e");
  line.run(3500ms);
  EXPECT_EQ(line.told, "-");
  line.sent();
  // The polls answered here show that no answer to the lost control can come any more. The next
  // "A" therefore counts as proof again, and the execution sends its 9 straight away: "69", with
  // no second 6.
  line.serve(200);
  line.order("2S");
  line.serve();
  line.order("2E");
  line.serve();
  EXPECT_EQ(line.writes, "69");
  EXPECT_EQ(line.moved, "2+");
}

// An "A" doesn't say what it answers.
TEST(SpaBus, ALateAnswerIsStillItsOwn) {
  PortBench line{{{.protocol = "SPABUSV25", .settings = "1,31,,60,10,1,1,,r,end", .retryTime = 0.5},
                  WaitingPort()},
                 {{"inf/r.inf", "1,YK,V,2,1000000,1000000,0,4,5\n"}}};
  const auto hear = [&](const std::string& text) {
    const std::string reply = Reply(text);
    line.receive(std::vector<BYTE>(reply.begin(), reply.end()));
  };
  Order(0, true);
  // Longer than the retry time of 0.5 s, yet no verdict may be told: the answer that comes now
  // still counts for this order.
  line.run(600ms);
  EXPECT_EQ(Told(), "");
  hear("<1A:");
  EXPECT_EQ(Told(), "0+");
  Order(0, false);
  line.run(60ms);
  hear("<1N:8:");
  EXPECT_EQ(Told(), "0-");

  Order(0, true);
  line.run(1600ms);  // it gets lost
  EXPECT_EQ(Told(), "0-");
  // Each of these must get its own verdict in spite of the lost order before them, and the silence
  // that the driver keeps first has to be over within 360 ms.
  for (const bool close : {false, true, false}) {
    Order(0, close);
    line.run(360ms);  // behind a lost one with a silence first
    hear("<1A:");
    EXPECT_EQ(Told(), "0+");
  }
}

// The relay may still answer the selection's first copy, unless that was lost.
TEST(SpaBus, AnExecutionBehindARepeatedSelectionIsToldAsItEnded) {
  // The selection has left twice and was answered once, so the first "A" behind the execution may
  // belong to the selection's other copy. If a second answer comes, that one decides: "A" then "N"
  // is a failure. If none comes, the copy was lost and the single "A" is the execution's own.
  const struct {
    std::vector<const char*> answers;
    const char* told;
  } cases[] = {{{}, "0-"}, {{"<1A:"}, "0+"}, {{"<1A:", "<1A:"}, "0+"}, {{"<1A:", "<1N:8:"}, "0-"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    PortBench line{{{.protocol = "SPABUSV25",
                     .settings = "1,31,,60,10,1,1,,r,end",
                     .retry = 1,
                     .retryTime = 0.5},
                    WaitingPort()},
                   {{"inf/r.inf", kTemplate}}};
    const auto hear = [&](const std::string& text) {
      const std::string reply = Reply(text);
      line.receive(std::vector<BYTE>(reply.begin(), reply.end()));
      line.run(60ms);
    };
    Order(0, true, 1);
    line.run(1600ms);
    hear("<1A:");
    EXPECT_EQ(Told(), "0+");
    Order(0, true);
    line.run(60ms);
    for (const char* answer : test.answers) hear(answer);
    line.run(4s);
    EXPECT_EQ(Told(), test.told);
  }
}

TEST(SpaBus, AnExecutionIsReadBackUntilItsPointMoves) {
  Line line("");
  // Point 3 is the second relay's first digital state. It starts at 0 so that the 1 read below is
  // a move, and that must end the reading back.
  line.setDigital(3, 0);
  line.refuses(4, 2, 1);
  EXPECT_EQ(line.next(), Checked(">300WV9:1:"));
  line.hear(Reply("<300A:"));
  EXPECT_EQ(line.next(400ms), Checked(">300RL:"));
  line.hear(Reply("<300D::"));
  EXPECT_EQ(line.next(), Checked(">300R2I1:"));
  line.hear(Reply("<300D:1:"));
  EXPECT_EQ(line.next(1s), "");
}

TEST(SpaBus, SettingsAreWrittenWholeOrNotAtAll) {
  Line line("");
  // The template has 60 settings from S101 on. Numbers 0 and 61 lie outside them, an empty list
  // has nothing to write, and one NAN spoils the whole list, so none of these four may send
  // anything. Number 3 is S103.
  line.write(22, 0, {1});
  line.write(22, 61, {1});
  line.write(21, 1, {});
  line.write(21, 1, {1, NAN});
  line.write(22, 3, {30});
  EXPECT_EQ(line.next(), Checked(">300W1S103:30:"));
  line.hear(Reply("<300A:"));
  line.write(21, 0, std::vector<float>(61, 12.5F));  // all, so nobody need say where they begin
  std::string text = ">300W1S101/160:";
  // The & takes the place of the slash behind the 37th value: 15 characters of head, 36 times 5
  // and the last 4 make 199, so the & is the 200th character of its line.
  for (int i = 1; i <= 60; ++i) text += i == 37 ? "12.5&\r\n" : i == 60 ? "12.5:" : "12.5/";
  EXPECT_EQ(line.next(300ms), Checked(text));
}

// Refused, silent, or cut off: the host hears that it is over, and may ask again at once.
TEST(SpaBus, AHostHearsThatItGetsNoSettings) {
  PortBench line{{{.protocol = "SPABUSV25", .settings = "1,31,,60,10,1,1,,r,end"},
                  {.protocol = "LRWORKSPROTECT", .settings = "1,1,1,end", .forwarding = true}},
                 {{"inf/r.inf", kTemplate}}};
  const std::string refusal = Reply("<1N:6:");
  // The cut has to come last, because nothing here opens the line again.
  const std::function<void()> ways[] = {
      [&] { line.receive(std::vector<BYTE>(refusal.begin(), refusal.end())); },
      [&] { line.run(1200ms); }, [&] { line.close(); }};
  for (const auto& way : ways) {
    line.sent(kHost);
    line.receive(Message(1, 0, Head(5, 1, "FF 01", 1)), kHost);
    line.run(60ms);
    line.sent(kHost);
    way();
    line.run(60ms);
    EXPECT_THAT(line.sent(kHost), testing::HasSubstr(Tidy(Dword(4) + Dword(0))));
    EXPECT_TRUE(IsProtectPortIdle(0, GetProtectLink(kHost)));
  }
}

// The relay has four, and its template counts 60.
TEST(SpaBus, AShortListOfSettingsIsForTheHostAndShowsNoCurrents) {
  PortBench line{{{.protocol = "SPABUSV25", .settings = "1,31,a,60,10,1,1,,r,end", .retry = 0},
                  {.protocol = "LRWORKSPROTECT", .settings = "1,1,1,end", .forwarding = true}},
                 {{"inf/r.inf", kTemplate}}};
  const std::string currents = Reply("<1D:1/2/3:"), settings = Reply("<1D:91/92/93/94:");
  const std::string readsSettings = Checked(">1R1S101/160:");
  // On time, the four settings answer their own request. Late, that request gets nothing, and the
  // settings arrive in answer to the next one, which may be a poll for currents. Analog 0 must
  // then never show 91.
  for (const bool late : {false, true}) {
    line.receive(Message(1, 0, Head(5, 1, "FF 01", 1)), kHost);
    bool owed = false;
    for (int tick = 0; tick < 100; ++tick) {
      line.run(30ms);
      const std::vector<BYTE> bytes = FromHex(line.sent());
      if (bytes.empty()) continue;
      const bool asked = std::string(bytes.begin(), bytes.end()) == readsSettings;
      owed |= asked;
      if (asked && late) continue;
      const std::string& reply = std::exchange(owed, false) ? settings : currents;
      line.receive(std::vector<BYTE>(reply.begin(), reply.end()));
      EXPECT_LE(line.analog(0), 1);
    }
    // These bytes are 94 as a float with its high byte first, the last of the four settings. The
    // host must get it when the answer was on time, and not when it was late.
    EXPECT_EQ(line.sent(kHost).find("42 BC 00 00") == std::string::npos, late);
  }
}

TEST(SpaBus, AForwardingPortOnlyAcknowledges) {
  PortBench bench{
      {{.protocol = "bypass"},
       {.protocol = "SPABUSV25", .settings = "0,0,a,,,1,1,,r,end", .forwarding = true}}};
  // This is LF, ">1", CR, LF, without a check value. The answer is "<1A:" with 3C^31^41^3A = 76.
  bench.receive("0A 3E 31 0D 0A", 1);
  bench.run(60ms);
  EXPECT_EQ(bench.sent(1), "0A 3C 31 41 3A 37 36 0D 0A");
}

// Two relays, and a protection host that asks for the settings of the second one every 3 s.
struct ReadByAHost : PortBench {
  enum Second { kOff, kIgnoresSettings, kRefusesSettings };

  explicit ReadByAHost(Second second)
      : PortBench(
            {{.protocol = "SPABUSV25", .settings = "1,31,aed,10,10,2,1,,r,2,,r,end", .retry = 1},
             {.protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true}},
            {{"inf/r.inf", kTemplate}}),
        second_(second) {}

  void runTurns(int turns) {
    // A turn is 60 ticks of 50 ms, so the host asks at the start of every 3 s.
    for (int tick = 0; tick < turns * 60; ++tick) {
      if (tick % 60 == 0) receive(Message(1, 0, Head(5, 2, "FF 01", 1)), kHost);
      run(50ms);
      const std::vector<BYTE> frame = FromHex(sent());
      if (frame.empty()) continue;
      // Cuts off the two check digits and the CR, so that requests are counted by their bare text.
      const std::string request(frame.begin(), frame.end() - 3);
      ++requests[request];
      const std::string reply = Reply(answer(request.substr(1)));
      if (reply.find(':') != reply.npos) receive(std::vector<BYTE>(reply.begin(), reply.end()));
    }
  }
  std::map<std::string, int> requests;

 private:
  // An empty result means silence: framed, it has no colon, and runTurns doesn't send it. Relay 1
  // refuses its settings in every variant, so only relay 2 differs.
  std::string answer(const std::string& request) const {
    const std::string relay = "<" + request.substr(0, 1);
    const bool settings = request.find('S') != request.npos;
    if (relay == "<2" && (second_ == kOff || (settings && second_ == kIgnoresSettings))) return "";
    if (settings) return relay + "N:6:";
    if (request.ends_with("RL:")) return relay + "D:12.345 7E1:";
    return relay + (request.find('/') != request.npos ? "D:1/2/3:" : "D:1:");
  }

  Second second_;
};

TEST(SpaBus, ReadingsOfSettingsThatNobodyAnswersHoldUpNobody) {
  for (const auto second :
       {ReadByAHost::kOff, ReadByAHost::kIgnoresSettings, ReadByAHost::kRefusesSettings}) {
    ReadByAHost line(second);
    // The first minute lets the driver learn what relay 2 doesn't answer, and only the second one
    // is counted. Thirty requests in it are one every 2 s, and a relay that is off must still be
    // tried at least once.
    line.runTurns(20);
    line.requests.clear();
    line.runTurns(20);
    EXPECT_GE(line.requests[">1R1I10/12:"], 30) << second;
    EXPECT_GE(line.requests[">1RL:"], 30) << second;
    EXPECT_GE(line.requests[">2RL:"], second == ReadByAHost::kOff ? 1 : 30) << second;
    EXPECT_LE(line.requests[">2R1I10:"], 1) << second;  // no probe before each of its events
  }
}

// Each of its readings brings one value. The relay is asked for two, which can't be mistaken.
TEST(SpaBus, ALateAnswerIsNotTheNextReadings) {
  Line line("d");
  const auto ask = [&](const std::string& request, const std::string& reply) {
    EXPECT_EQ(line.next(), Checked(request));
    line.hear(Reply(reply));
  };
  ask(">1R2I1:", "<1D:0:");
  ask(">300R2I1:", "<300D:0:");
  const std::string late = Checked(">1R2I2:");  // asked twice
  EXPECT_EQ(line.next(2200ms), late + late + Checked(">300R2I2:"));
  line.hear(Reply("<300D:0:"));
  // The late "1" is the state of I2. Two values are asked for here, so a reply with one can't
  // belong to this request and is ignored. Had I1 been asked for alone, the 1 would have gone to
  // point 0, which must stay 0.
  ask(">1R2I1/2:", "<1D:1:");
  line.hear(Reply("<1D:0/1:"));
  ask(">1R2I1:", "<1D:0:");
  EXPECT_EQ(line.digital(0), 0);
}

}  // namespace
