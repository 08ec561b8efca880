// Requests, replies on a line that isn't perfect, and devices that come and go.
#include <deque>

#include "driverkit/points/image.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

// Function 3 for register 0, function 2 for eight inputs from 16 (hex 10) on, function 3 for
// registers 32 and 33. With sequence "a" a device is asked the first alone, with "ad" the first
// and the second in turn; no test here expects a frame for the third.
const std::string kMeter =
    "1,YCCMD,3,0,1\r\n"
    "1,YAOXINCMD,2,16,8\r\n"
    "1,YMCMD,3,32,2\r\n";

TEST(ModbusPolling, DevicesTakeTurnsThroughTheirSequence) {
  Master line(kMeter, {{.address = 1}, {.address = 2}}, {.sequence = "ad"});
  // Both devices get their first request before either gets its second. The fifth row is the first
  // again: the round has four requests.
  const char* const turns[][2] = {{"01 03 00 00 00 01", "01 03 02 00 01"},
                                  {"02 03 00 00 00 01", "02 03 02 00 01"},
                                  {"01 02 00 10 00 08", "01 02 01 00"},
                                  {"02 02 00 10 00 08", "02 02 01 00"},
                                  {"01 03 00 00 00 01", "01 03 02 00 01"}};
  for (const auto& [request, reply] : turns) line.exchange(request, reply);
}

TEST(ModbusPolling, ASilentDeviceGoesOfflineWhileOthersArePolledOn) {
  Master line(kMeter, {{.address = 1}, {.address = 2}}, {.sequence = "ad"});
  // Frames are text, two digits and a space for a byte, so frame[1] is the last digit of the
  // address and frame[4] that of the function code. The reply repeats both bytes and adds 00 2A,
  // which is 42, or eight set inputs. Without both, requests to device 1 are counted but not
  // answered.
  const auto live = [&](int seconds, bool both) {
    int asked = 0;
    for (int i = 0; i < 100 * seconds; ++i) {
      line.run(10ms);
      const std::string frame = line.sent();
      if (frame.empty()) continue;
      if (frame[1] == '1') ++asked;
      if (frame[1] == '1' && !both) continue;
      line.receive(Rtu(frame.substr(0, 5) + (frame[4] == '3' ? " 02 00 2A" : " 01 FF")));
    }
    return asked;
  };
  live(1, true);
  EXPECT_EQ(line.digital(kStatusPoint), 1);
  EXPECT_FLOAT_EQ(line.analog(0), 42);

  EXPECT_GT(live(29, false), 10);
  EXPECT_EQ(line.ai(0).AiState, 1);
  live(5, false);
  EXPECT_EQ(line.digital(kStatusPoint), 0);
  EXPECT_EQ(line.ai(0).AiState, 0);
  EXPECT_EQ(line.di(0).DiState, 0);
  EXPECT_FLOAT_EQ(line.analog(0), 42);  // the last value stays to be seen
  EXPECT_EQ(line.digital(kStatusPoint + 1), 1);
  EXPECT_EQ(line.ai(1).AiState, 1);
  EXPECT_EQ(line.toolMessages.back().data, (std::vector<BYTE>{0, 1}));

  // An offline device is asked seldom, fewer than 10 times in 175 seconds, as its time-outs cost
  // the others their turns. One of these rare requests has to fall into the next 31 seconds, or it
  // wouldn't be back in time.
  EXPECT_LT(live(175, false), 10);
  live(31, true);
  EXPECT_EQ(line.digital(kStatusPoint), 1);
  EXPECT_EQ(line.ai(0).AiState, 1);
}

// All tries of the second request take 24 seconds.
TEST(ModbusPolling, ADeviceThatIgnoresOneRequestIsntGone) {
  // Four tries of 6 seconds each make the 24 seconds. Register 256 is 01 00 in the frame, so the
  // prefix compared below leaves its requests unanswered, while register 0 is answered with 42.
  Master line("1,YCCMD,3,0,1,3,256,1", {{}}, {.sequence = "a"}, {.retry = 3, .retryTime = 6});
  line.exchange("01 03 00 00 00 01", "01 03 02 00 2A");
  for (auto done = 0s; done < 60s; done += 1s) {
    const std::string asked = line.request();
    if (asked.starts_with("01 03 00 00")) line.receive(Rtu(Readout(asked, "00 2A")));
    EXPECT_EQ(line.ai(0).AiState, 1) << done.count();
  }
}

// Nor is one that is only written to, however long that was ago.
TEST(ModbusPolling, ADeviceThatIsAskedNothingTakesSetPointsAtAnyTime) {
  // The template holds no reading, so nothing is sent between the orders that could show the
  // device alive. 40 and 400 seconds are longer than the silence after which a device with
  // readings goes offline, yet the order for register 50 (hex 32) has to leave.
  Master line("1,YSCMD,6,50,0");
  for (const auto pause : {1s, 40s, 400s}) {
    line.run(pause);
    AO_PARAM order{0, 2, kTowardsDevice, {5}};
    SendAoCtrlCommand2(0, &order);
    line.exchange("01 06 00 32 00 05", "01 06 00 32 00 05");
  }
}

TEST(ModbusPolling, ALineThatClosedKeepsNoValueForEver) {
  Master line(kMeter, {{}}, {.sequence = "a"});
  line.exchange("01 03 00 00 00 01", "01 03 02 00 2A");
  line.close();
  // Values age by the clock, also while the port is closed and nothing can be asked: valid after
  // 29 seconds, invalid after 31. After reopening, one reply brings back both value and status.
  line.run(29s);
  EXPECT_EQ(line.ai(0).AiState, 1);
  line.run(2s);
  EXPECT_EQ(line.ai(0).AiState, 0);
  EXPECT_EQ(line.digital(kStatusPoint), 0);
  line.open();
  line.exchange("01 03 00 00 00 01", "01 03 02 00 2B");
  EXPECT_EQ(line.ai(0).AiState, 1);
  EXPECT_EQ(line.digital(kStatusPoint), 1);
}

TEST(ModbusPolling, APairKeepsItsLineWhenADeviceIgnoresOneRequest) {
  const BenchPort port{.protocol = "MODBUS",
                       .settings = MasterLine{.sequence = "a"}.with({{}}),
                       .pair = "1,2",
                       .retry = 3,
                       .retryTime = 2};
  // An ignored request takes four tries of 2 seconds. That silence mustn't count against the line,
  // as register 0 is answered in between.
  PortBench pair({port, port}, {{"inf/meter.inf", "1,YCCMD,3,0,1,3,256,1"}});
  for (auto done = 0ms; done < 60s; done += 10ms) {
    pair.run(10ms);
    if (const std::string asked = pair.sent(); asked.starts_with("01 03 00 00"))
      pair.receive(Rtu(Readout(asked, "00 07")));
    ASSERT_EQ(SioParam[0].CurrentPort, 0) << done.count();
  }
}

// Both ports of a pair may be wired to one bus: each hears what the other one is answered.
TEST(ModbusPolling, TheLineInReserveTakesNoReplies) {
  const BenchPort port{
      .protocol = "MODBUS", .settings = MasterLine{.sequence = "a"}.with({{}}), .pair = "1,2"};
  PortBench bus({port, port}, {{"inf/meter.inf", "1,YCCMD,3,0,1,3,256,1"}});
  // Waits up to a second for the request on one port, then gives the reply to both, so the port in
  // reserve hears answers to what it hasn't asked.
  const auto ask = [&](int line, const char* request, const char* reply) {
    std::string sent;
    for (int i = 0; i < 100 && sent.empty(); ++i) {
      bus.run(10ms);
      sent = bus.sent(line);
    }
    EXPECT_EQ(sent, Rtu(request));
    for (const int port : {0, 1}) bus.receive(Rtu(reply), port);
  };
  ask(0, "01 03 00 00 00 01", "01 03 02 00 07");
  ask(0, "01 03 01 00 00 01", "01 03 02 00 08");
  SioParam[0].CurrentPort = SioParam[1].CurrentPort = 1;
  ask(1, "01 03 00 00 00 01", "01 03 02 00 07");
  EXPECT_EQ(bus.analog(0), 7);
  EXPECT_EQ(bus.analog(1), 8);
}

// --- serial lines -----------------------------------------------------------------------

TEST(ModbusReceiver, FindsTheReplyInWhatALineBrings) {
  const std::string reply = Rtu("01 03 02 00 2A");
  const std::string bad = "01 03 02 00 2B 00 00 ";
  const struct {
    const char* what;
    std::vector<std::string> pieces;
    bool found;
  } cases[] = {
      {"whole", {reply}, true},
      {"in pieces", {reply.substr(0, 3), reply.substr(3, 6), reply.substr(9)}, true},
      {"behind noise", {"FF 00 13 " + reply}, true},
      {"behind a broken one", {bad + reply}, true},
      {"inside a cut one", {"01 03 02 " + reply}, true},
      {"behind another device's", {Rtu("02 03 02 00 07") + reply}, true},
      {"broken", {bad}, false},
      {"another device's", {Rtu("02 03 02 00 2A")}, false},
      {"of another length", {Rtu("01 03 04 00 2A 00 2A")}, false},
      {"of another function", {Rtu("01 04 02 00 2A")}, false},
      {"refused", {Rtu("01 83 02")}, false},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    Master line(kMeter, {{}}, {.sequence = "a"});
    EXPECT_EQ(line.request(), Rtu("01 03 00 00 00 01"));
    for (const std::string& piece : test.pieces) line.receive(piece);
    EXPECT_FLOAT_EQ(line.analog(0), test.found ? 42 : 0);
  }
}

TEST(ModbusReceiver, ALateReplyAnswersNothingElse) {
  Master line(
      "1,YCCMD,3,0,2\r\n"
      "1,YAOXINCMD,3,16,1\r\n"
      "2,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n",
      {{}}, {.sequence = "ad"}, {.retry = 1});
  // Four bytes of data, twice what the second request asks for. Taken as its answer, the 7 in the
  // first register would switch points on.
  const std::string values = Rtu("01 03 04 00 07 00 08");
  EXPECT_EQ(line.request(), Rtu("01 03 00 00 00 02"));
  line.run(1100ms);
  EXPECT_EQ(line.sent(), Rtu("01 03 00 00 00 02"));  // repeated
  line.receive(values);
  EXPECT_EQ(line.request(), Rtu("01 03 00 10 00 01"));
  line.receive(values);  // the device answers the repetition, too
  EXPECT_EQ(line.di(0).DiState, 0);
  line.receive(Rtu("01 03 02 00 01"));
  EXPECT_EQ(line.digital(0), 1);
  EXPECT_EQ(line.digital(1), 0);
  EXPECT_EQ(line.request(), Rtu("01 03 00 00 00 02"));
}

// Devices that count their registers their own way, before and after a request was lost.
TEST(ModbusReceiver, AReplyOfAnotherLengthIsAnAnswer) {
  Master line("1,YCCMD,3,0,4\r\n1,YAOXINCMD,3,16,2\r\n", {{}}, {.sequence = "ad"});
  const struct {
    const char* reply;
    int state;
  } cases[] = {{"01 03 06 00 01 00 00 00 00", 1}, {"01 03 02 00 00", 0}, {"01 03 02 00 01", 1}};
  for (const bool lost : {false, true}) {
    for (const auto& test : cases) {
      SCOPED_TRACE(test.reply);
      EXPECT_EQ(line.request(), Rtu("01 03 00 00 00 04"));
      if (lost)
        line.run(500ms);
      else
        line.receive(Rtu("01 03 02 00 07"));  // no values, but nobody waits for more
      // After a loss, 500 and 600 ms make up the time-out. After the short reply the next request
      // must leave within 90 ms, which shows that the reply ended the waiting although it gave no
      // values.
      line.run(lost ? 600ms : 90ms);
      EXPECT_EQ(line.sent(), Rtu("01 03 00 10 00 02"));
      line.receive(Rtu(test.reply));
      EXPECT_EQ(line.digital(0), test.state);
    }
  }
}

TEST(ModbusReceiver, CountsBrokenFrames) {
  Master line(kMeter, {{}}, {.sequence = "a"});
  line.request();
  line.receive("01 03 02 00 2A 12 34");
  EXPECT_EQ(SioParam[0].LostSyncCnt, 1u);
  EXPECT_EQ(SioParam[0].ErrMsgNum, 7u);
}

TEST(ModbusReceiver, OneMeterIsRightWhenHalfItsCheckSumIs) {
  PortBench line{
      "MODBUS", MasterLine{.sequence = "a"}.with({{.file = "mh600"}}), {{"inf/mh600.inf", kMeter}}};
  line.run(60ms);
  // Seventeen characters are six bytes: the five of the reply and the first of its check sum. The
  // second one is replaced by 00.
  line.receive(Rtu("01 03 02 00 2A").substr(0, 17) + " 00");
  EXPECT_FLOAT_EQ(line.analog(0), 42);
}

TEST(ModbusReceiver, ALineThatRepeatsWhatIsSent) {
  Master line(kMeter, {{}}, {.sequence = "a", .echo = true});
  const std::string request = line.request();
  // Twelve characters are four of the eight bytes sent. The rest of the echo comes in one piece
  // with the reply, so the receiver has to drop the echo across pieces and still keep what follows
  // it.
  line.receive(request.substr(0, 12));
  line.receive(request.substr(12) + " " + Rtu("01 03 02 00 2A"));
  EXPECT_FLOAT_EQ(line.analog(0), 42);
}

// Replies whose length can't be told from a byte count.
TEST(ModbusReceiver, KnowsTheLengthsOfOddFamilies) {
  // For kbt-pvx the three registers follow the function code at once, so the 00 in the third byte
  // is half a value and no count. For kzx95i 17 bytes follow, though the first of them is 01.
  const struct {
    const char* model;
    const char* meter;
    const char* reply;
  } cases[] = {
      {"nyd_ssd", "1,YCCMD,2,0,1", "01 02"},
      {"kbt-pvx", "1,YCCMD,3,0,3", "01 03 00 01 00 02 00 03"},
      {"rs301", "1,YCCMD,3,0,1", "01 F1 01 02 03 04 05"},
      {"kzx95i", "1,YCCMD,3,0,1", "01 03 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F 10 11"},
      {"dts9002", "1,YCCMD,48,0,1", "01 30 00 00 00 00 02 AA BB"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Master line(test.meter, {{.model = test.model}}, {.sequence = "a"});
    EXPECT_NE(line.request(), "");
    line.receive(Rtu(test.reply));
    EXPECT_EQ(line.digital(kStatusPoint), 1);
  }
}

// --- TCP --------------------------------------------------------------------------------

TEST(ModbusTcp, FramesCarryAHeaderInPlaceOfTheCheckSum) {
  Master line(kMeter, {{}}, {.sequence = "a", .tcp = true});
  // The header is transaction, protocol and length, two bytes each. The length 6 counts what
  // follows it, from the address on; in the reply below it is 5.
  EXPECT_EQ(line.request(), "00 00 00 00 00 06 01 03 00 00 00 01");
  line.receive("12 34 00 00 00 05 01 03 02 00 2A");  // any transaction is taken
  EXPECT_FLOAT_EQ(line.analog(0), 42);
}

TEST(ModbusTcp, FindsTheReplyAmongOthers) {
  const std::string reply = Tcp("01 03 02 00 2A");
  // The first case is cut before the length field and behind the unit, after 4 and 7 bytes. The
  // data 01 03 of unit 7 look like the start of the awaited reply, so searching for the address
  // isn't enough; the length has to lead from frame to frame.
  const struct {
    const char* what;
    std::vector<std::string> pieces;
    bool found;
  } cases[] = {
      {"in pieces", {reply.substr(0, 12), reply.substr(12, 9), reply.substr(21)}, true},
      {"behind another unit's, which holds an address", {Tcp("07 03 02 01 03") + reply}, true},
      {"behind an unknown function", {Tcp("01 2B 0E 01 03") + reply}, true},
      {"of another protocol", {"00 00 00 01 00 05 01 03 02 00 2A"}, false},
      {"in the next packet", {"FF FF FF FF FF", reply}, true},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    Master line(kMeter, {{}}, {.sequence = "a", .tcp = true});
    line.request();
    for (const std::string& piece : test.pieces) line.receive(piece);
    EXPECT_FLOAT_EQ(line.analog(0), test.found ? 42 : 0);
  }
}

// Replies don't say which registers they hold. This device answers in its order, 100 ms after the
// reply before; its tenth request fares worse. Register 0 holds 0, register 256 holds 1.
struct SlowDevice {
  const char* what;
  int tenth;  // in turns of 10 ms; 0: never answered
  int retry;
};

void Converse(const SlowDevice& device) {
  Master line("1,YCCMD,3,0,1,3,256,1", {{}}, {.sequence = "a", .tcp = true},
              {.retry = device.retry});
  std::deque<std::pair<int, std::string>> replies;  // when they come
  int requests = 0, ready = 0;
  for (int now = 0; now < 1500; ++now) {
    line.run(10ms);
    if (const std::string frame = line.sent(); !frame.empty()) {
      const int takes = ++requests == 10 ? device.tenth : 10;
      if (takes == 0) continue;
      // A slow answer holds back those behind it. If the tenth request comes in turn 200 and takes
      // 130, it is answered in turn 330, and a repetition from turn 300 in turn 340.
      ready = std::max(ready, now) + takes;
      // Eighteen characters are the six bytes of the header. Characters 6 and 7 of the rest are
      // the high byte of the register, so a request for 01 00 is answered with 00 01.
      const std::string asked = frame.substr(18);
      replies.emplace_back(ready, Tcp(Readout(asked, "00 " + asked.substr(6, 2))));
    }
    if (replies.empty() || replies.front().first > now) continue;
    line.receive(replies.front().second);
    replies.pop_front();
    ASSERT_EQ(line.analog(0), 0) << requests;
    // This is looked at right after a reply. The first one answers register 0, so the second point
    // has its 1 from the second request on.
    ASSERT_EQ(line.analog(1), requests > 1) << requests;
  }
  // Long pauses after a loss would keep the values right, too, but they don't leave room for 70
  // requests in 15 seconds.
  EXPECT_GT(requests, 70);
}

TEST(ModbusTcp, ALateReplyIsNotTakenForTheNextOne) {
  const SlowDevice devices[] = {
      {"a little late", 130, 0},
      {"late, and asked again", 130, 1},
      {"three time-outs late", 330, 0},
      {"three late, and asked again", 330, 1},
      {"lost", 0, 0},
  };
  for (const SlowDevice& device : devices) {
    SCOPED_TRACE(device.what);
    Converse(device);
  }
}

TEST(ModbusTcp, AsksOnEveryTick) {
  Master line(kMeter, {{}}, {.sequence = "a", .tcp = true});
  int requests = 0;
  for (int i = 0; i < 300; ++i) {
    line.run(10ms);
    if (line.sent().empty()) continue;
    ++requests;
    line.receive(Tcp("01 03 02 00 2A"));
  }
  // 100 requests in 3 seconds are one in 30 ms, the tick of the driver. Replies come at once, so
  // the tick alone sets the pace.
  EXPECT_EQ(requests, 100);
}

TEST(ModbusTcp, ALostDeviceCostsItsConnection) {
  Master line(kMeter, {{}}, {.sequence = "a", .tcp = true},
              {.link = "502,192.168.1.20,3,0,0.0.0.0,0"});
  line.request();
  line.receive(Tcp("01 03 02 00 2A"));
  line.run(31s);
  EXPECT_NE(SioParam[0].OpenFlag, kPortOpen);
}

TEST(ModbusPolling, APortWithoutDevicesOrTemplateAsksNothing) {
  PortBench without{"MODBUS", "0,0,a,1,0,,,0,0,0,end"};
  without.receive(Rtu("01 03 02 00 2A"));
  without.run(1s);
  EXPECT_EQ(without.sent(), "");
}

TEST(ModbusPolling, ADeviceWhoseTemplateIsMissingAsksNothing) {
  // The bench gets no file of this name, so the device is there but has no requests.
  PortBench line{"MODBUS", MasterLine{}.with({{.file = "lost"}})};
  line.run(1s);
  EXPECT_EQ(line.sent(), "");
}

}  // namespace
