// Turnstiles at the ports 0 and 3, their cloud at port 1, and port 2 to post its commands to them.
#include <arpa/inet.h>

#include "driverkit/messages/packets.h"
#include "drivers/gates/gates.h"
#include "gatebench.h"
#include "records/offlinedata.h"
#include "support/deafpeer.h"

namespace {

using testing::HasSubstr;

// The cloud's orders wait for port 2, where the test plays the turnstile's HTTP server. Type 401
// is a control, goes to /dctl and is answered with kind 5; 101 is a face, goes to /pic and is
// answered with kind 3; 301 goes to /uctl and is answered with kind 4. Turnstiles make their gates
// and addresses known at the ports 0 and 3, and the Host line of a request shows which one was
// chosen. Each call of uploaded() empties the queue to the cloud, so it shows what was told since
// the call before.
class Downlink : public testing::Test {
 protected:
  Downlink() { initCpsbSmzzjMqttPacketDataInfo(1); }

  // Orders with last at false form one message with those behind them, up to the first with last
  // at true. The answers carry the same mark.
  static void order(int type, const std::string& entry, bool last = true, int from = 1,
                    int gate = 1) {
    const std::string text = R"({"sensor_device_id":)" + std::to_string(gate) +
                             R"(,"port_id":2,"messageType":)" + std::to_string(type) +
                             R"(,"pdata":[)" + entry + "]}";
    SetOfflineCpsbSmzzjMqttPacketData(from, 2, last, 0, gate, 2, "m", text.data(), text.size());
  }
  // "<kind><. when it ends its message> <text>" of each packet for the cloud.
  static Texts uploaded() {
    Texts all;
    for (CPSBSMZZJ_MQTT_PACKET_DEF p{}; DelGetOfflineCpsbSmzzjMqttPacketData(1, &p) > 0;) {
      all.push_back(std::to_string(p.iDataType) + (p.bLastFlag ? ". " : " ") +
                    p.ptrCpsbSmzzjMqttPacketData);
      // A packet taken from the queue leaves its text to the caller, who has to free it.
      std::free(p.ptrCpsbSmzzjMqttPacketData);
    }
    return all;
  }

  // Gate 5 is called T5 and has the server port 905, so the end of a Host line tells the gate.
  // Without registers, somebody passes that gate instead.
  void speak(int commid, const std::string& gate, bool registers) {
    const std::string record = R"({"BaseInfo":{"GateNo":"T)" + gate + R"(","status":0}})";
    bench.say(registers ? "GET " + kApi +
                              "/reg?RegionNo=R&RegionType=1&GateType=3&GateDirection=0&GateNo=T" +
                              gate + "&GatePort=" + gate + "&GateChannel=2&HttpServerPort=90" +
                              gate + " HTTP/1.1\r\n\r\n"
                        : "POST " + kApi + "/endx HTTP/1.1\r\nContent-Length: " +
                              std::to_string(record.size()) + "\r\n\r\n" + record,
              commid);
  }

  // What the next turnstile is sent.
  std::string connected() {
    // Gives the driver time to leave one address and choose the next before the line opens.
    bench.run(60ms);
    bench.open(2);
    return bench.next(2);
  }

  static int heldBytes() {
    // The ring starts at iFront and wraps at kOfflineEntries, hence the remainder.
    const CPSBSMZZJ_MQTT_PACKET_DBUF& ring = offlineCpsbSmzzjMqttPacketDataBuf[2];
    int bytes = 0;
    for (int i = 0; i < ring.iOffNum; ++i)
      bytes += ring.ptrCpsbSmzzjMqttData[(ring.iFront + i) % kOfflineEntries].packetdatalen;
    return bytes;
  }

  // With a timer that does nothing, the cloud's port leaves its packets queued for uploaded().
  // Members are built in the order of their declaration, so this one has to stand before bench,
  // which is given its address.
  const FUNCTION_CALL idle{.Timer = [](int) {}};
  GateBench bench{{GateLine{2, false, 1},
                   BenchPort{.protocol = "MQTTPUBSUB",
                             .forwarding = true,
                             .link = "1883,10.0.0.8,3,0,0.0.0.0,0",
                             .driver = &idle},
                   GateLine{2, true, 1}, GateLine{2, false, 1}}};
  const std::string open = R"({"type":"1"})", refused = R"(5. [{"Code":"00001"}])";
};

TEST_F(Downlink, AControlThatHasWaitedIsRefusedAndFaceDataStays) {
  bench.close(2);
  order(401, open);
  order(101, R"({"userId":"u"})");
  // After 31 s the control has been refused without leaving, while the face is still sent once the
  // line opens.
  bench.run(31s);
  bench.open(2);
  EXPECT_EQ(uploaded(), Texts{refused});
  EXPECT_EQ(Target(bench.next(2)), "/pic");
  bench.reply(R"([{"Code":"00000"}])", 2);
  EXPECT_EQ(uploaded(), Texts{R"(3. [{"Code":"00000"}])"});
  EXPECT_EQ(bench.next(2), "");
}

// It may have opened the gate. Its answer is awaited as long as repeats would take.
TEST_F(Downlink, AControlLeavesOnce) {
  order(401, open);
  EXPECT_EQ(Target(bench.next(2)), "/dctl");
  // Nothing is told after 2.9 s and the refusal is there after 3.1 s, so the wait is about 3 s.
  bench.run(2900ms);
  EXPECT_EQ(uploaded(), Texts{});
  bench.run(200ms);
  bench.open(2);
  EXPECT_EQ(bench.next(2, 5s), "");
  EXPECT_EQ(uploaded(), Texts{refused});

  order(401, open);
  EXPECT_EQ(Target(bench.next(2)), "/dctl");
  // The connection ends without an answer. The control may have been carried out, so it isn't sent
  // again but told as refused.
  bench.hangUp(2);
  EXPECT_EQ(bench.next(2, 5s), "");
  EXPECT_EQ(uploaded(), Texts{refused});
}

TEST_F(Downlink, OnlySuccessIsSuccessAndARefusalEnds) {
  // Each reply carries this body with the code for success, so the failures below come from the
  // HTTP status alone. With 413 a face is sent three times before it fails; a control with 400 has
  // its one attempt.
  const std::string face = R"({"picture":"p"})", done = R"([{"Code":"00000"}])";
  const struct {
    int type, status, sends;
    std::string told;
  } cases[] = {{401, 202, 1, "5. " + done},
               {401, 400, 1, refused},
               {101, 201, 1, "3. " + done},
               {101, 413, 3, R"(3. [{"Code":"00001"}])"}};
  for (const auto& c : cases) {
    order(c.type, c.type == 101 ? face : open);
    for (int i = 0; i < c.sends; ++i) {
      EXPECT_NE(bench.next(2), "") << c.status;
      EXPECT_EQ(uploaded(), Texts{});
      bench.reply(done, 2, c.status);
    }
    EXPECT_EQ(bench.next(2), "") << c.status;
    EXPECT_EQ(uploaded(), Texts{c.told}) << c.status;
  }
}

TEST_F(Downlink, ACommandGoesToTheGateThatItNames) {
  SioParam[0].NetCommIpAddr = inet_addr("10.0.0.1");
  SioParam[3].NetCommIpAddr = inet_addr("10.0.0.3");
  speak(0, "1", true);
  speak(3, "5", true);
  bench.run(60ms);
  bench.open(2);
  order(401, open);
  bench.run(60ms);
  bench.open(2);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.1:901\r\n"));
  // Gate 1 still owes its answer, and a passage at gate 5 must not take the port away from it. The
  // passage can put a packet of its own into the queue, so the last one is checked.
  speak(3, "5", false);  // somebody passes the other gate
  bench.run(60ms);
  bench.reply(R"([{"Code":"00000"}])", 2);
  EXPECT_EQ(uploaded().back(), R"(5. [{"Code":"00000"}])");

  order(401, open, true, 1, 7);  // whose gate nobody has registered
  EXPECT_EQ(bench.next(2), "");
  EXPECT_EQ(uploaded(), Texts{refused});

  // Both registrations have to outlast this, as neither turnstile speaks again before its command
  // is due.
  CPSBSMZZJReadGlobalConfig();  // as after a restart
  order(101, R"({"picture":"p"})", true, 1, 5);
  order(401, open);
  bench.run(60ms);
  EXPECT_EQ(SioParam[2].NetCommIpAddr, inet_addr("10.0.0.3"));
  bench.run(11s);  // it's dead, and the living don't wait for it
  EXPECT_EQ(uploaded(), Texts{R"(3. [{"Code":"00001"}])"});
  bench.open(2);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.1:901\r\n"));
}

// It takes connections, or not, or has lost its power behind its last word. Both are one
// computer's.
TEST_F(Downlink, ATurnstileThatAnswersNothingKeepsNobodyElseShut) {
  const std::string done = R"([{"Code":"00000"}])";
  // Stands for no refusal at all. The loop below tells it apart and doesn't wait an hour.
  constexpr std::chrono::seconds kAwaited = 1h;
  // The cases build on each other, so their order counts. Patience is the time from the order
  // behind until the silent turnstile's own is refused: 10 s as a rule, but 1 s or none when it
  // has just failed. 15 s of quiet don't wipe out that failure, 16 s do. An order behind for the
  // same gate 5 shortens nothing, since giving up would help nobody else.
  const struct {
    bool leaves;  // before others wait
    int type, behind, gate;
    std::chrono::seconds patience, quiet = 0s;
  } cases[] = {{true, 401, 401, 1, 10s},
               {false, 401, 401, 1, 0s, 15s},  // it hears, and would open later
               {false, 401, 401, 1, 10s, 16s},
               {true, 401, 401, 1, 10s},
               {true, 101, 401, 1, 1s},
               {true, 101, 101, 1, kAwaited},
               {true, 101, 401, 1, 10s},
               {true, 101, 401, 5, kAwaited},
               {false, 101, 101, 1, 10s},
               {false, 101, 101, 1, 1s},
               {false, 401, 101, 1, 1s},
               {true, 101, 401, 1, 10s},  // it is back, and has let nobody wait
               {false, 101, 401, 5, kAwaited}};
  SioParam[0].NetCommIpAddr = SioParam[3].NetCommIpAddr = inet_addr("10.0.0.1");
  // With 30 s for an answer, the refusals after 10 s or less come from others who wait and not
  // from this limit.
  SioParam[2].m_psVelox->RetryTime = 30;
  speak(0, "1", true);
  speak(3, "5", true);
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    const auto give = [&](int type, int gate) {
      order(type, type == 101 ? R"({"picture":"p"})" : open, true, 1, gate);
    };
    const auto told = [](int type, const std::string& text) {
      return Texts{(type == 101 ? "3. " : "5. ") + text};
    };
    bench.close(2);
    bench.run(c.quiet);
    give(c.type, 5);
    if (c.leaves) {
      bench.run(5s);  // it is slow to take them
      EXPECT_THAT(connected(), HasSubstr("Host:10.0.0.1:905\r\n"));
    }
    give(c.behind, c.gate);
    // Stops 100 ms before the refusal is due: 10 s becomes 9.9 s, and 0 s becomes no wait instead
    // of a negative one. An unlimited patience is tried for 11.9 s, longer than the longest
    // limited one.
    bench.run(std::max<std::chrono::milliseconds>(std::min(c.patience, 12s) - 100ms, 0ms));
    EXPECT_EQ(uploaded(), Texts{});
    if (c.patience != kAwaited) {
      bench.run(200ms);
      EXPECT_EQ(uploaded(), told(c.type, R"([{"Code":"00001"}])"));
    } else {
      if (!c.leaves) {
        EXPECT_THAT(connected(), HasSubstr("Host:10.0.0.1:905\r\n"));
      }
      bench.reply(done, 2);
      EXPECT_EQ(uploaded(), told(c.type, done));
    }
    // Refused or answered, the first order has freed the port, and the one behind it leaves for
    // its own gate.
    EXPECT_THAT(connected(), HasSubstr("Host:10.0.0.1:90" + std::to_string(c.gate) + "\r\n"));
    bench.reply(done, 2);
    EXPECT_EQ(uploaded(), told(c.behind, done));
  }
}

// The system would deliver it as soon as the network is back.
TEST_F(Downlink, WhatWasToldAsFailedDoesNotArriveLater) {
  speak(0, "1", true);
  speak(3, "5", true);
  const struct {
    int type;
    bool othersWait;
  } cases[] = {{401, false}, {401, true}, {101, true}};
  for (const auto& c : cases) {
    DeafPeer lost;
    // With 3 s the order fails by its own limit, with 30 s because somebody else waits. Neither
    // may let the request arrive afterwards.
    SioParam[2].m_psVelox->RetryTime = c.othersWait ? 30 : 3;
    order(c.type, open, true, 1, 5);
    EXPECT_THAT(connected(), HasSubstr(":905\r\n"));
    SioParam[2].CommSock = lost.deadLine();
    lost.accept();
    if (c.othersWait) order(401, open);
    bench.run(11s);
    EXPECT_EQ(uploaded(), Texts{c.type == 101 ? R"(3. [{"Code":"00001"}])" : refused});
    // The cloud has been told of the failure by now, so what was still on its way to this peer
    // must not reach it.
    EXPECT_LT(lost.hears().size(), 10000u) << c.type << c.othersWait;
    if (!c.othersWait) continue;
    EXPECT_THAT(connected(), HasSubstr(":901\r\n"));
    bench.reply(R"([{"Code":"00000"}])", 2);
    // Empties the queue, so that the next case starts without old answers.
    uploaded();
  }
  order(401, open, true, 1, 5);  // it hasn't heard the last one, so the next one may leave
  order(401, open);
  EXPECT_THAT(connected(), HasSubstr(":905\r\n"));
}

TEST_F(Downlink, FacesThatAwaitADeadTurnstileAllNightShutNobodyOutInTheMorning) {
  speak(0, "1", true);
  speak(3, "5", true);
  for (int i = 0; i < 40; ++i) order(101, R"({"picture":"p"})", true, 1, 5);
  bench.close(2);
  bench.run(1h);
  // Faces alone may wait for an hour without being refused.
  EXPECT_EQ(uploaded(), Texts{});
  order(401, open);
  bench.run(60ms);
  // One control for the living gate ends all 40 within 60 ms. If each face had its own patience,
  // the control would wait behind them for minutes.
  EXPECT_EQ(uploaded().size(), 40u);
  EXPECT_THAT(connected(), HasSubstr(":901\r\n"));
}

// It is starting, or still stores the last one.
TEST_F(Downlink, AFaceAwaitsABusyTurnstileWhileNoControlWaits) {
  const std::string face = R"({"picture":"p"})", done = R"([{"Code":"00000"}])";
  const auto isBusy = [this] {
    EXPECT_EQ(Target(bench.next(2)), "/pic");
    bench.reply("", 2, 503);
  };
  order(101, face);
  // 503 is no failure while nobody else waits. The face leaves again after about a second, here
  // eight times, though a 413 ends it after three.
  for (int i = 0; i < 8; ++i) {
    isBusy();
    EXPECT_EQ(bench.next(2, 950ms), "");
  }
  EXPECT_EQ(Target(bench.next(2)), "/pic");
  bench.reply(done, 2);
  EXPECT_EQ(uploaded(), Texts{"3. " + done});

  order(101, face);
  for (int i = 1; i < 20; ++i) order(101, face);
  isBusy();
  order(401, open);
  // The control behind them changes the rule: every face gets one more attempt, the first one too,
  // and is refused at its next 503. That makes 20 requests before the control's turn.
  for (int i = 0; i < 20; ++i) isBusy();  // each leaves once more, and nobody waits for long
  EXPECT_EQ(Target(bench.next(2)), "/dctl");
  bench.reply(done, 2);
  Texts told(20, R"(3. [{"Code":"00001"}])");
  told.push_back("5. " + done);
  EXPECT_EQ(uploaded(), told);

  for (int i = 0; i < 40; ++i) order(101, face);  // it never ends
  // The inner loop answers as long as a request comes within a second. Even with no control
  // waiting, endless 503 has to end in an answer for all 40 faces.
  for (int second = 0; second < 75; ++second)
    while (!bench.next(2, 1s).empty()) bench.reply("", 2, 503);
  EXPECT_EQ(uploaded().size(), 40u);
}

// At the other one somebody always wants to go in.
TEST_F(Downlink, OneLongAnswerIsNoHabit) {
  const std::string done = R"([{"Code":"00000"}])";
  speak(0, "1", true);
  speak(3, "5", true);
  SioParam[2].m_psVelox->RetryTime = 30;
  Texts told;
  for (int face = 0; face < 10; ++face) {
    order(101, R"({"picture":"p"})", true, 1, 5);
    EXPECT_THAT(connected(), HasSubstr(":905\r\n"));
    order(401, open);
    // The first silence of 12 s costs the turnstile its order. Later it answers after 2 s, which
    // would be too late if it were still held to the 1 s of one that has just failed.
    bench.run(face == 0 ? 12s : 2s);
    // The port may have been given up during the long silence, and then there is nothing to reply
    // to.
    if (SioParam[2].OpenFlag == kPortOpen) bench.reply(done, 2);
    told = uploaded();
    EXPECT_THAT(connected(), HasSubstr(":901\r\n"));
    bench.reply(done, 2);
    uploaded();
    bench.run(8s);
  }
  // Holds the tenth round's answer: by then the first failure is forgotten.
  EXPECT_EQ(told, Texts{"3. " + done});
}

TEST_F(Downlink, ATurnstileThatHasRestartedOpensAtOnce) {
  speak(0, "1", true);
  for (const bool ordered : {false, true}) {
    if (ordered) order(401, open);
    bench.run(60ms);
    // Registering proves that the turnstile is up, so it ends this rest whether or not an order
    // waits.
    SioParam[2].iCreateFailCnt = 12;  // it has refused calls for a while, so the port rests
    speak(0, "1", true);
    EXPECT_EQ(SioParam[2].iCreateFailCnt, 0) << ordered;
  }

  speak(3, "5", true);
  SioParam[2].m_psVelox->RetryTime = 30;
  EXPECT_THAT(connected(), HasSubstr(":901\r\n"));  // and it keeps silent
  order(401, open, true, 1, 5);
  // Longer than the 10 s that a silent turnstile has while another gate waits, so gate 1 loses its
  // control and gate 5 is next.
  bench.run(11s);
  speak(0, "1", true);
  EXPECT_THAT(connected(), HasSubstr(":905\r\n"));
  bench.reply(R"([{"Code":"00000"}])", 2);
  // Gate 1 has failed but registered since. It is served first again, in the order of the
  // commands, and not put behind as dead.
  order(401, open);
  order(401, open, true, 1, 5);
  EXPECT_THAT(connected(), HasSubstr(":901\r\n"));
}

TEST_F(Downlink, ATurnstileHasItsTimeWhileNobodyElseWaits) {
  const std::string done = R"([{"Code":"00000"}])";
  SioParam[2].m_psVelox->RetryTime = 40;
  speak(0, "1", true);
  order(101, R"({"picture":"p"})");
  EXPECT_EQ(Target(connected()), "/pic");
  order(401, open, true, 1, 2);  // the only one has all gates
  // Twice the patience shown above, but both orders are for the only turnstile known, so nothing
  // is refused before RetryTime, here 40 s.
  bench.run(20s);
  EXPECT_EQ(uploaded(), Texts{});
  bench.reply(done, 2);
  EXPECT_EQ(uploaded(), Texts{"3. " + done});

  EXPECT_EQ(Target(connected()), "/dctl");
  speak(3, "5", true);
  // A control that waits 31 s to leave is refused. This one has left, so RetryTime counts for it,
  // and a second turnstile that registers meanwhile doesn't cut it short as long as nobody orders
  // anything there.
  bench.run(31s);
  EXPECT_EQ(uploaded(), Texts{});
}

// Its passage is what the cloud answers with a command.
TEST_F(Downlink, OfTwoGatesWithTheSameNumbersTheOneThatSpokeLastIsMeant) {
  SioParam[0].NetCommIpAddr = inet_addr("10.0.0.1");
  SioParam[3].NetCommIpAddr = inet_addr("10.0.0.3");
  // Both claim gate port 1 and differ in number and direction. Port 3 registers last, so the
  // command has to go to its address.
  for (const int commid : {0, 3}) {
    const std::string direction = commid == 0 ? "0" : "1";
    bench.say("GET " + kApi + "/reg?RegionNo=R&RegionType=1&GateType=3&GateNo=T" + direction +
                  "&GateDirection=" + direction +
                  "&GatePort=1&GateChannel=2&HttpServerPort=900 HTTP/1.1\r\n\r\n",
              commid);
  }
  bench.run(60ms);
  bench.open(2);
  order(401, open);
  bench.run(60ms);
  bench.open(2);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.3:900\r\n"));
}

TEST_F(Downlink, WhatCannotBeSentBlocksNothing) {
  // One of these five can be sent. The first doesn't come from the cloud's port, so no answer
  // shows there. The face is too long, the control has its type as a number instead of a text, and
  // 999 is an unknown type, answered with an empty list.
  order(401, open, true, 0);
  order(101, R"({"picture":")" + std::string(17000, 'A') + "\"}");
  order(401, R"({"type":1})");
  order(301, R"({"userId":"u","type":"1"})", false);
  order(999, open);
  EXPECT_EQ(Target(bench.next(2, 300ms)), "/uctl");
  // An object without brackets is accepted too. The cloud gets it as a list, with the userId of
  // the order added.
  bench.reply(R"({"Code":"00000"})", 2);
  EXPECT_EQ(bench.next(2), "");
  EXPECT_EQ(uploaded(), (Texts{R"(3. [{"Code":"00001"}])", refused,
                               R"(4 [{"Code":"00000","userId":"u"}])", "0. []"}));
}

// Kept for as long as the turnstile is away, such commands would fill the memory.
TEST_F(Downlink, WhatIsTooLongIsRefusedAtOnceAlsoWhileTheTurnstileIsAway) {
  const std::string photograph(17000, 'A'), face = R"({"userId":"u","picture":"p"})",
                                            long1 = R"({"picture":")" + photograph + "\"}",
                                            none = R"(3. [{"Code":"00001"}])";
  std::string crowd = face;  // a short command of a long request
  for (int i = 1; i < 200; ++i) crowd += "," + face;
  // The first message has three orders. The line closes after the first is answered, so its two
  // faces remain queued.
  order(301, R"({"userId":"u","type":"1"})", false);
  order(101, face, false);
  order(101, face);
  EXPECT_EQ(Target(bench.next(2)), "/uctl");
  bench.reply(R"([{"Code":"00000"}])", 2);
  bench.close(2);
  bench.run(60ms);

  // What has been answered of that message doesn't get lost among the refusals.
  order(101, face, false);
  order(101, long1);
  bench.run(60ms);
  // The empty packet ends the message with the answer that was at hand, so the refusal behind it
  // is a message of its own.
  EXPECT_EQ(uploaded(), (Texts{R"(4 [{"Code":"00000"}])", "0. []", none}));
  order(101, crowd);
  bench.run(60ms);
  const Texts told = uploaded();
  ASSERT_EQ(told.size(), 1u);
  EXPECT_TRUE(told[0].starts_with(R"(3. [{"Code":"00001","userId":"u"},)"));
  // The 200 faces come to more than 5000 characters. The small sum shows that the refused request
  // isn't kept, only the faces that can still be sent.
  EXPECT_LT(heldBytes(), 1000);

  bench.open(2);
  // Two faces are left from the first message and one from the second. The last one's message lost
  // its ending to the refusal, so an empty packet ends it in the expected list below.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(Target(bench.next(2)), "/pic") << i;
    bench.reply(R"([{"Code":"00000"}])", 2);
  }
  EXPECT_EQ(bench.next(2), "");
  const std::string done = R"([{"Code":"00000"}])";
  EXPECT_EQ(uploaded(), (Texts{"3 " + done, "3. " + done, "3 " + done, "0. []"}));
}

TEST_F(Downlink, OnlyARegisteredGateDrawsItToItself) {
  const std::string record = R"({"BaseInfo":{"GateNo":"T","status":0}})";
  order(401, open);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.9:80\r\n"));
  // This turnstile isn't registered yet, so its passage is neither passed on to the cloud nor
  // allowed to move the port while the control awaits its answer.
  bench.post("/endx", record);
  bench.post("/msgsts", "{}");
  EXPECT_EQ(SioParam[2].OpenFlag, kPortOpen);
  EXPECT_EQ(uploaded(), Texts{});

  bench.get("/reg?RegionNo=R&RegionType=1&GateNo=T&GateType=3&GateDirection=0");
  EXPECT_EQ(SioParam[2].OpenFlag, kPortOpen);  // it still owes an answer
  bench.reply(R"({"Code":"00000"})", 2);
  EXPECT_EQ(uploaded(), Texts{R"(5. [{"Code":"00000"}])"});
  CPSBSMZZJReadGlobalConfig();  // as after a restart
  // The registration has outlasted the restart, but the turnstile now speaks from another address.
  // Its passage alone has to lead the next control there.
  SioParam[0].NetCommIpAddr = inet_addr("10.0.0.2");
  bench.post("/endx", record);
  EXPECT_EQ(uploaded(), Texts{"1. " + record});
  bench.open(2);
  order(401, open);
  EXPECT_THAT(bench.next(2), HasSubstr("Host:10.0.0.2:80\r\n"));
}

}  // namespace
