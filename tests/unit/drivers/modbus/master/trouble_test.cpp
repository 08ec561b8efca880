// Lines on which devices are slow, dead, or refuse what they are asked.
#include <map>

#include "base/time/xtime.h"
#include "drivers/modbus/modbus.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

using Frame = std::vector<BYTE>;
// As a value in refuses: the register is met with silence and not with an exception.
constexpr BYTE kNoAnswer = 0;

// Devices that answer one request after the other. A register holds its own address.
struct Plant : Master {
  using Master::Master;

  // Each step of 10 ms lets the driver run, hands its frame to hear() and delivers the replies
  // that are due. The time goes on from call to call, so a late reply may come in a later call.
  void live(double seconds) {
    for (const double end = now + seconds; now < end; now += 0.01) {
      run(10ms);
      if (const std::string sent = this->sent(); !sent.empty()) hear(FromHex(sent));
      while (!replies.empty() && replies.begin()->first <= now) {
        const Frame reply = replies.begin()->second;
        replies.erase(replies.begin());
        receive(reply);
      }
    }
  }

  double now = 0;
  double latency = 0.1;
  double next = 0;              // of the next answer alone
  std::map<int, int> asked;     // by device
  std::map<int, BYTE> refuses;  // exception, by register
  std::map<int, bool> dead;
  int length = 0;  // of the readings in their manual: they are silent to any other
  Frame last;

 private:
  // The frame is noted and counted before anything can drop it, so asked also holds what a dead
  // device was sent. Refusals are looked up by register, whatever the function code.
  void hear(const Frame& request) {
    last = request;
    ++asked[request[0]];
    if (dead[request[0]]) return;
    const int address = request[2] << 8 | request[3], count = request[4] << 8 | request[5];
    if (length > 0 && count != length) return;
    std::string reply = ToHex(request.data(), 2);
    if (const auto refusal = refuses.find(address); refusal != refuses.end()) {
      if (refusal->second == kNoAnswer) return;
      const BYTE exception[] = {request[0], static_cast<BYTE>(request[1] | 0x80), refusal->second};
      reply = ToHex(exception, 3);
    } else if (request[1] == 5 || request[1] == 16) {
      reply = ToHex(request.data(), 6);
    } else {
      // Starts with the byte count: 2 coils give (2 + 7) / 8 = 1, 2 registers give 4. For
      // registers 2 and 3 the bytes that follow are 0, 2, 0, 3; coils read as 0, also after a
      // confirmed write.
      Frame values{static_cast<BYTE>(request[1] <= 2 ? (count + 7) / 8 : 2 * count)};
      for (int i = 0; i < values[0]; ++i)
        values.push_back(request[1] > 2 && i % 2 == 1 ? static_cast<BYTE>(address + i / 2) : 0);
      reply += " " + ToHex(values.data(), values.size());
    }
    // Answers keep the order of the requests: a slow one pushes back those behind it. The value in
    // next is used up by one answer, then latency counts again.
    ready = std::max(ready, now) + (next > 0 ? std::exchange(next, 0) : latency);
    replies.emplace(ready, FromHex(Rtu(reply)));
  }

  double ready = 0;
  std::multimap<double, Frame> replies;
};

// Controls are numbered through the devices. With kBreakers 1 and 2 belong to device 1, 3 and 4 to
// device 2.
void Close(int control) {
  YKYT_PARAM order{2, control, 1, kTowardsDevice};
  SendYkYtCommand2(0, &order);
}

// On serial lines and RTU over TCP nothing in a reply says what it answers.
TEST(ModbusTrouble, ALateReplyLeavesEachRegisterItsPoint) {
  const struct {
    const char* what;
    const char* link;
    double latency, once;
  } cases[] = {{"once late", "", 0.1, 0.45},
               {"once late, RTU over TCP", "502,192.168.1.20,3,0,0.0.0.0,0", 0.1, 0.45},
               {"once very late", "", 0.1, 0.85},
               {"once later than anybody waits", "", 0.1, 1.2},
               {"once gone for long", "", 0.1, 10},
               {"always a little late", "", 0.35, 0.35},
               {"always late", "", 0.5, 0.5},
               {"always very late", "", 0.8, 0.8}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    Plant plant("1,YCCMD,3,0,2,3,2,2", {{}}, {.sequence = "a"},
                {.link = test.link, .retryTime = 0.3});
    plant.latency = test.latency;
    plant.live(2);
    plant.next = test.once;
    for (int i = 0; i < 1000; ++i) {
      plant.live(0.02);
      for (int point = 0; point < 4; ++point)
        if (plant.ai(point).AiState != 0) {
          // Point and register have the same number, so a reply for registers 2 and 3 that is
          // taken for 0 and 1 shows as a 2 at point 0. Points may be invalid for a while, but
          // after the loop all four must be valid.
          ASSERT_EQ(plant.analog(point), point) << i;
        }
    }
    for (int point = 0; point < 4; ++point) EXPECT_EQ(plant.ai(point).AiState, 1) << point;
  }
}

// A gateway answers for a unit that is gone; what a device refuses itself shows that it lives.
TEST(ModbusTrouble, AGatewaysExceptionIsNoSignOfLife) {
  for (const int exception : {0x0A, 0x0B, 0x02, 0x06}) {
    SCOPED_TRACE(exception);
    Plant plant("1,YCCMD,3,0,2", {{.address = 1}, {.address = 2}}, {.sequence = "a"});
    plant.live(2);
    plant.refuses[0] = static_cast<BYTE>(exception);
    plant.live(35);
    // Codes 0A and 0B are a gateway's, 02 and 06 a device's own. 35 seconds are longer than a
    // silent device stays online, so it is the refusal that keeps the status at 1. The value
    // becomes invalid in either case.
    EXPECT_EQ(plant.digital(kStatusPoint), exception < 0x0A);
    EXPECT_EQ(plant.ai(0).AiState, 0);
  }
}

// An inverter at night, or one that has just started. Behind a gateway it may be dead, and the
// gateway's queue full.
TEST(ModbusTrouble, WhoSpeaksForItselfLivesAlsoWhenItIsBusy) {
  const struct {
    int devices;
    bool tcp;
    bool lives;
    int patience = 0;  // ticks that the gateway waits for a dead one, and is busy meanwhile
    int idle = 0;      // ticks before it is busy for others; until then it says who is dead
  } cases[] = {{2, false, true},
               {1, true, true},
               {2, true, false},
               {1, true, false, 300},
               {1, true, false, 0, 1000}};
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    std::vector<MeterLine> meters{{.address = 1}, {.address = 2}};
    meters.resize(test.devices);
    Master line("1,YCCMD,3,0,1", meters, {.sequence = "a", .tcp = test.tcp, .rest = "5"},
                {.retry = 2});
    for (int i = 0, free = 0; i < 4000; ++i) {
      line.run(10ms);
      const std::string request = line.sent();
      if (request.empty()) continue;
      // The address is the first byte on a serial line and the seventh over TCP, 18 characters in.
      // Until idle is over the answer is 0B, afterwards 06, which a living device might say as
      // well.
      const std::string busy =
          request.substr(test.tcp ? 18 : 0, 2) + (i < test.idle ? " 83 0B" : " 83 06");
      line.run(20ms);
      // With a patience of 300 one request is swallowed, and those of the next 300 rounds are
      // answered as busy.
      if (i >= free && test.patience > 0)
        free = i + test.patience;
      else
        line.receive(test.tcp ? Tcp(busy) : Rtu(busy));
    }
    EXPECT_EQ(line.digital(kStatusPoint), test.lives);
  }
}

TEST(ModbusTrouble, ARequestThatIsRefusedFromNowOnLosesItsPointsAlone) {
  for (const BYTE exception : {BYTE{2}, kNoAnswer}) {
    SCOPED_TRACE(int{exception});
    Plant plant("1,YCCMD,3,0,2,3,2,2,3,4,2", {{}}, {.sequence = "a"});
    plant.live(3);
    plant.refuses[2] = exception;
    // After 25 seconds the old values still stand; 15 more take them over the limit. Points 2 and
    // 3 belong to the refused request, hence 110011.
    plant.live(25);
    EXPECT_EQ(plant.ai(2).AiState, 1);
    plant.live(15);
    std::string valid;
    for (int point = 0; point < 6; ++point) valid += plant.ai(point).AiState != 0 ? '1' : '0';
    EXPECT_EQ(valid, "110011");
    EXPECT_EQ(plant.digital(kStatusPoint), 1);
    plant.refuses.clear();
    plant.live(5);
    EXPECT_EQ(plant.ai(3).AiState, 1);
  }
}

TEST(ModbusTrouble, AnIgnoredRequestLeavesTheOtherItsTurnsFromTheStartOn) {
  Master line("1,YCCMD,3,0,2,3,2,2", {{}}, {.sequence = "a", .tcp = true});
  int answered = 0;
  for (int i = 0; i < 3000; ++i) {
    line.run(10ms);
    const std::string request = line.sent();
    // The low byte of the register is the tenth byte: header, unit, function and high byte are
    // nine bytes of three characters each.
    constexpr std::size_t kRegister = 27;
    if (request.empty() || request.substr(kRegister, 2) == "02") continue;
    line.receive(Tcp("01 03 04 00 00 00 00"));
    ++answered;
  }
  EXPECT_GT(answered, 10);
}

constexpr char kBreakers[] =
    "1,YCCMD,3,0,2\r\n1,YAOXINCMD,1,16,2\r\n"
    "2,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n,,5,1,0,17,0,0,1,17,65280,0\r\n";

// Whether the device is dead or just doesn't do what it has confirmed.
TEST(ModbusTrouble, CyclicControlsLeaveTheNeighbourItsTurns) {
  // The living device confirms its coils but goes on reading them as 0, so the orders look undone.
  // Either way device 2 must get its share of the 60 seconds: more than 10 requests beside a dead
  // neighbour, more than 60 beside a living one.
  for (const bool dead : {true, false}) {
    SCOPED_TRACE(dead);
    Plant plant(kBreakers, {{.address = 1}, {.address = 2}}, {.sequence = "ad"}, {.retry = 3});
    plant.live(3);
    plant.dead[1] = dead;
    plant.asked.clear();
    for (int i = 0; i < 60; ++i) {
      Close(1);
      Close(2);
      plant.live(1);
    }
    EXPECT_GT(plant.asked[2], dead ? 10 : 60);
    EXPECT_EQ(plant.ai(2).AiState, 1);
  }
}

TEST(ModbusTrouble, AControlForASilentDeviceLeavesAllTheSame) {
  Plant plant(kBreakers, {{.address = 1}, {.address = 2}}, {.sequence = "ad"});
  plant.dead[1] = true;
  plant.live(60);
  // After a minute of silence the device is asked seldom, but an order doesn't wait for such a
  // turn. It has to be the newest frame 0.3 seconds later.
  Close(1);
  plant.live(0.3);
  EXPECT_EQ(plant.last, FromHex(Rtu("01 05 00 10 FF 00")));
}

// A PLC writes to the living one, and an operator tries the dead one now and then.
TEST(ModbusTrouble, OrdersForADeadDeviceSayNothingAboutTheLine) {
  Plant plant(kBreakers, {{.address = 1}, {.address = 2}}, {.sequence = "ad"});
  plant.dead[1] = true;
  plant.live(60);
  plant.asked.clear();
  for (int cycle = 0; cycle < 400; ++cycle) {
    // One order in 10 seconds for the dead device, two a second for the living one. Over the 200
    // seconds device 2 must still get more than 5 requests a second.
    if (cycle % 20 == 0) Close(1);
    Close(3 + cycle % 2);
    plant.live(0.5);
  }
  EXPECT_GT(plant.asked[2], 1000);
}

TEST(ModbusTrouble, DeadRelaysLeaveTheHealthyOneItsTurnsFromTheStartOn) {
  std::vector<MeterLine> relays;
  for (int address = 1; address <= 10; ++address) relays.push_back({.address = address});
  Plant plant("1,YCCMD,3,0,2", relays, {.sequence = "a"}, {.retry = 3});
  for (int address = 1; address <= 9; ++address) plant.dead[address] = true;
  plant.live(40);
  EXPECT_GE(plant.asked[10], 1);
  plant.asked.clear();
  plant.live(60);
  EXPECT_GT(plant.asked[10], 10);
}

// One answer of each gets lost, and one is switched on behind the gateway.
TEST(ModbusTrouble, SensorsThatKnowOneLengthOnlyAreAskedForIt) {
  constexpr int kSensors = 16;
  std::vector<MeterLine> sensors;
  for (int address = 1; address <= kSensors; ++address) sensors.push_back({.address = address});
  Plant plant("1,YCCMD,3,0,2", sensors, {.sequence = "a"}, {.analogs = 2 * kSensors});
  plant.length = 2;
  plant.dead[kSensors] = true;
  plant.live(3);
  plant.dead.clear();
  plant.live(60);
  EXPECT_EQ(plant.ai(2 * kSensors - 1).AiState, 1);
  for (int address = 1; address <= kSensors; ++address) {
    plant.dead[address] = true;
    // Runs until the device has been asked once more, so that a request is really lost before the
    // device is switched on again.
    for (const int before = plant.asked[address]; plant.asked[address] == before;) plant.live(0.1);
    plant.dead.clear();
    plant.live(5);
  }
  plant.live(60);
  plant.asked.clear();
  plant.live(20);
  int asked = 0;
  // More than 100 requests in 20 seconds, at 0.1 seconds for an answer: time lost on lengths that
  // the sensors are silent to would show here.
  for (const auto& [address, times] : plant.asked) asked += times;
  EXPECT_GT(asked, 100);
}

// Each confirms its access code while the other one is asked, and isn't read before.
TEST(ModbusTrouble, SlowRelaysThatWantAnAccessCodeAreRead) {
  const std::string model = "alstomp44x-70j";
  Plant plant("1,YCCMD,3,0,2", {{.model = model}, {.address = 2, .model = model}},
              {.sequence = "a", .rest = "1"});
  // An answer takes longer than the second or so after which a request is given up, so the
  // confirmation of a code comes during the other relay's turn. Plant confirms such a write like
  // any other.
  plant.latency = 1.2;
  plant.live(40);
  for (const int point : {0, 2}) EXPECT_EQ(plant.ai(point).AiState, 1) << point;
}

// A relay that wants its access code, and loses it with its power.
struct CodedRelay : Master {
  CodedRelay()
      : Master("1,YCCMD,3,0,2,3,8,2,3,16,2", {{.model = "alstomp44x-70j", .password = "AAAA BBBB"}},
               {.sequence = "a"}, {.retry = 1}) {}

  void live(int seconds) {
    for (int i = 0; i < 100 * seconds; ++i) {
      run(10ms);
      const std::string request = sent();
      if (request.empty() || off) continue;
      const bool code = request.starts_with("01 10 4E 1F");
      codes += code;
      // The order of the checks matters: busy goes before everything else, and a code met with it
      // doesn't open the relay. Then come the answers to the code, and last the readings, which
      // are refused or ignored until the relay is open.
      const bool isBusy = busyEach > 0 && ++asked % busyEach == 0;
      if (code && takes && !isBusy) open = true;
      if (isBusy)
        receive(Rtu(code ? "01 90 06" : "01 83 06"));
      else if (code)
        receive(Rtu(takes ? "01 10 4E 1F 00 04" : "01 90 04"));
      else if (!open && refuses)
        receive(Rtu("01 83 01"));
      else if (open && (!ignores || request.substr(9, 2) == "00"))
        receive(Rtu(Readout(request, "00 07")));
    }
  }

  int codes = 0, asked = 0;
  int busyEach = 0;  // request of so many
  bool off = false, open = false, takes = true;
  bool refuses = true;   // without the code; else it says nothing
  bool ignores = false;  // all readings but the first
};

TEST(ModbusTrouble, ARelayThatHasLostItsAccessCodeGetsItAgain) {
  for (const bool refuses : {true, false}) {
    CodedRelay relay;
    relay.refuses = refuses;
    relay.live(60);
    EXPECT_EQ(relay.codes, 1);
    relay.off = true;
    relay.live(12);
    relay.off = relay.open = false;
    // The relay is back without its code. Whether it refuses readings or says nothing, it must
    // have been told the code again within 11 seconds.
    relay.live(11);
    EXPECT_EQ(relay.open, true) << refuses;
  }
}

// Some relays count wrong codes, and shut everybody out.
TEST(ModbusTrouble, AnAccessCodeIsToldSeldomWhereItDoesntHelp) {
  for (const bool takes : {true, false}) {
    CodedRelay relay;
    // Open from the start, yet silent to two of its three readings, so the silence has nothing to
    // do with the code. Telling it may happen 6 times at most in 300 seconds, and once where the
    // relay refuses it.
    relay.ignores = relay.open = true;
    relay.takes = takes;
    relay.live(300);
    EXPECT_LE(relay.codes, takes ? 6 : 1);
  }
}

TEST(ModbusTrouble, AnAccessCodeThatWasChangedOnSiteIsToldSeldom) {
  for (const bool refuses : {true, false}) {
    SCOPED_TRACE(refuses);
    CodedRelay relay;
    relay.refuses = refuses;
    relay.live(60);
    relay.open = relay.takes = false;
    relay.live(700);
    // One code at the start and two in the 700 seconds after the change. The attempts mustn't end
    // altogether, as the old code works again below.
    EXPECT_EQ(relay.codes, 3);
    relay.takes = true;
    relay.live(300);
    EXPECT_TRUE(relay.open) << "it was set back";
  }
}

TEST(ModbusTrouble, ARelayThatRefusesItsAccessCodeWhileItStartsIsReadAMinuteLater) {
  CodedRelay relay;
  relay.live(60);
  relay.off = true;
  relay.live(3);
  relay.off = relay.open = relay.takes = false;
  relay.live(15);
  relay.takes = true;
  relay.live(60);
  EXPECT_TRUE(relay.open);
}

TEST(ModbusTrouble, ARelayThatIsBusySaysNothingAboutItsAccessCode) {
  {
    CodedRelay relay;
    relay.busyEach = 3;
    relay.live(600);
    EXPECT_EQ(relay.codes, 1);
  }
  CodedRelay relay;
  // Now the code itself is met with busy. That is no verdict on it, so it has to be told again in
  // the 15 seconds that follow.
  relay.busyEach = 1;
  relay.live(5);
  relay.busyEach = 0;
  relay.live(15);
  EXPECT_TRUE(relay.open) << "it was busy when it was told its code";
}

// What it asked while its own cable was out is answered when the twin collects already.
TEST(ModbusTrouble, AUnitThatTakesOverReadsAtOnce) {
  constexpr std::size_t kHead = 3 * 6;
  Master line("2,YCCMD,3,0,2,3,2,2", {{.model = "asr240"}}, {.sequence = "a", .tcp = true},
              {.link = "502,192.168.1.20,3,0,0.0.0.0,0"});
  const auto live = [&](int seconds, const std::string& value) {
    for (int i = 0; i < 100 * seconds; ++i) {
      line.run(10ms);
      for (std::string sent = line.sent(); !sent.empty();) {
        // Several frames may leave in one step, joined by " | ". Behind the last one find() gives
        // npos, which min() turns into the size, and erase() then empties the string.
        const std::size_t end = std::min(sent.find(" | "), sent.size());
        line.receive(Tcp(Readout(sent.substr(kHead, end - kHead), value)));
        sent.erase(0, end + 3);
      }
    }
  };
  live(1, "00 01 00 01");
  // Requests that go out here get no reply, so one may still be open when the flags change. The
  // values 1, 2 and 3 tell from which phase a reading comes, and 3 has to be there within the last
  // second.
  line.run(5s);
  DsDedurizuvu.FendMsg.iRunMode = 1;
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  live(1, "00 02 00 02");
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  live(1, "00 03 00 03");
  for (const int point : {0, 2}) EXPECT_EQ(line.analog(point), 3) << point;
}

// Their frames say the minute, and no seconds.
TEST(ModbusTrouble, ClocksWithoutSecondsAreSetAtTheFullMinute) {
  std::vector<MeterLine> meters;
  for (int address = 1; address <= 12; ++address) meters.push_back({.address = address});
  Plant plant("1,YCCMD,3,0,2\r\n1,CHKTIMECMD,16,100,4", meters, {.sequence = "a"},
              {.checkTime = 2});
  plant.latency = 0.3;
  plant.live(20);
  while (LocalNow().Sec != 0) plant.live(0.01);
  ModbusSendSystemTime(0);
  std::map<int, int> set;
  // Seven minutes. An answer takes 0.3 seconds, so about three meters fit into the second in which
  // the clock shows 0, and twelve need several minutes.
  for (int i = 0; i < 60 * 100 * 7; ++i) {
    plant.last.clear();
    plant.live(0.01);
    if (plant.last.size() < 2 || plant.last[1] != 16) continue;
    EXPECT_EQ(+LocalNow().Sec, 0) << int{plant.last[0]};
    ++set[plant.last[0]];
  }
  EXPECT_EQ(set.size(), 12U);
}

}  // namespace
