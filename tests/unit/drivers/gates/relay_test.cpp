// Terminals at port 0, and their platform behind port 1.
#include <unistd.h>

#include <atomic>
#include <mutex>
#include <random>

#include "drivers/gates/gates.h"
#include "drivers/gates/line.h"
#include "drivers/gates/platform/offline.h"
#include "drivers/gates/terminal/registry.h"
#include "gatebench.h"
#include "port/unheard.h"
#include "support/deafpeer.h"

// A sync to flash takes long: here, as long as a test holds the flash. It may fail, too.
static std::mutex flash;
// Good for one failure: the next sync takes it back to false.
static std::atomic<bool> flashFails = false;
// Defined here under the C library's name, it takes the program's own calls. It must not run in
// the test's thread while the test holds the mutex, or that thread would wait for itself.
int fsync(int file) {
  const std::lock_guard free(flash);
  // fdatasync does the real work, since a call of fsync would come back here.
  return flashFails.exchange(false) ? -1 : fdatasync(file);
}

namespace {

using namespace gates;
using testing::HasSubstr;
namespace fs = std::filesystem;

// Each port names the other as its peer: terminals at 0, platform at 1. The periods go to the
// platform's line alone.
GateBench Relay(int version, const char* periods = "0,0,0,0,0") {
  return GateBench({GateLine{2, false, version}, GateLine{1, true, version, periods}});
}

const std::string kPlateLines = "Accept:text/plain\r\nAccept-Encoding:identity\r\n";
const std::string kTurnstileLines =
    "Accept:*/*\r\nAccept-Encoding:identity\r\nAccept-Language:zh-CN\r\n";

// GateType=2 means the exit here: G7 takes the place of O1, and the key from the answer is kept
// under kExit.
TEST(GateRelay, CpsbWritesItsOwnHeads) {
  GateBench bench = Relay(-1);
  bench.get("/gsk?IOTGateNo=X&RegionNo=R2&GateNo=G7&GateType=2");
  EXPECT_EQ(bench.next(1), "GET " + kApi +
                               "/gsk?IOTGateNo=X&RegionNo=R2&GateNo=G7&GateType=2 HTTP/1.1\r\n"
                               "Accept:text/plain\r\nHost:h:80\r\nConnection:keep-alive\r\n"
                               "Accept-Encoding:identity\r\n\r\n");
  // The terminal spoke at port 0, but the platform's port must learn the region and the gate as
  // well.
  for (const int commid : {0, 1}) {
    EXPECT_EQ(bench.port(commid).m_szRegionNo, "R2");
    EXPECT_THAT(bench.port(commid).gates[0].number, testing::ElementsAre("I1", "G7", "", ""));
  }
  bench.reply(kAccepted, 1);
  // The answer comes through byte for byte, even with the bench's odd reason "X".
  EXPECT_EQ(bench.next(), "HTTP/1.1 200 X\r\nContent-Length: 45\r\n\r\n" + kAccepted);
  EXPECT_EQ(bench.port().key[kExit], "K");

  // The V2 is dropped from the target, and the head is written anew for the platform, while the
  // body stays.
  bench.post("/enduV2", "{}");
  EXPECT_EQ(bench.next(1), "POST " + kApi + "/endu HTTP/1.1\r\nHost:h:80\r\n" +
                               "Content-Type:application/json\r\n" + kPlateLines +
                               "Content-Length:2\r\n\r\n{}");
  // A /reg gets no answer in this protocol: the text expected below belongs to /msgsts, which
  // takes even a body that is no JSON.
  bench.get("/reg");
  bench.post("/msgsts", "no JSON");
  EXPECT_EQ(bench.next(),
            "HTTP/1.1 200 OK\r\nContent-Type:application/json\r\n" + kPlateLines +
                "Content-Length:64\r\n\r\n"
                R"({"Code": "00000","Message": "Request Success","Content": "NULL"})");
}

TEST(GateRelay, TurnstilesTeachTheirNumbersAndGetTheGatewaysIntoTheirQuery) {
  GateBench bench = Relay(0);
  bench.port(1).m_szIOTGateNo = "GW 1";
  // G1 has to replace this long number completely, which the first row of the loop below shows.
  bench.port().gates[0].number[kPersonEntry] = std::string(19, '8');
  // What stands before /gsk in the path is dropped. The gateway's own number goes in behind
  // RegionNo, with its space as %20.
  bench.get("/x/gsk?RegionNo=1&GateNo=G1&GateDirection=0&GateType=3");
  EXPECT_EQ(bench.next(1),
            "GET " + kApi +
                "/gsk?RegionNo=1&IOTGateNo=GW%201&GateNo=G1&GateDirection=0&GateType=3 HTTP/1.1\r\n"
                "Host:h:80\r\nConnection:keep-alive\r\n" +
                kTurnstileLines + "\r\n");
  // The line break at the end counts in the platform's Content-Length, but the terminal gets the
  // body without it.
  bench.reply(kAccepted + "\r\n", 1);
  EXPECT_EQ(bench.nextBody(), kAccepted);
  EXPECT_EQ(bench.port().key[kPersonEntry], "K");

  // Only an exit through the gate that was taken for the entry swaps the two.
  for (const auto& [gate, in, out] :
       {std::tuple{"PO", "G1", "PO"}, {"G1", "PO", "G1"}, {"G1", "PO", "G1"}}) {
    // PO is the exit already, so the first row changes nothing. G1 stands as the entry, so the
    // second swaps them to PO and G1. In the third G1 is the exit, and a swap at every exit would
    // turn them back.
    bench.post("/endx", R"({"BaseInfo":{"Direction":"1","GateNo":")" + std::string(gate) + "\"}}");
    EXPECT_THAT(bench.port().gates[0].number, testing::ElementsAre("I1", "O1", in, out));
    EXPECT_EQ(Target(bench.next(1)), "/endx");
    // With a 500 the terminal doesn't get the platform's "{}" but the gateway's own error text.
    bench.reply("{}", 1, 500);
    EXPECT_THAT(bench.nextBody(), HasSubstr("\"数据接口错误"));
  }
}

TEST(GateRelay, WhatTheGatewayAnswersItself) {
  GateBench bench = Relay(0);
  const std::string sent = R"("Code": "00000","Message": "下传成功","Content": "NULL"})";
  // Each row has target, body and answer. /uctl answers per element of BaseInfo, with its userId,
  // quote still escaped, if it has one. /else has /reg in its query, which must not count as the
  // path. A status without UpdateTime fails as incomplete, while one with null gets as far as the
  // signature and fails there.
  const std::string cases[][3] = {
      {"/uctl", R"({"BaseInfo":[{"userId":"U\"1"},{}]})",
       R"([{"userId":"U\"1",)" + sent + ",{" + sent + "]"},
      {"/dctl", "{}", ""},
      {"/msgsts", "", R"({"Code": "00000","Message": "上传成功","Content": "消息接收成功"})"},
      {"/else?a=/reg", "{}",
       R"({"Code": "00001","Message": "数据上传失败","Content": "使用了不支持的接口"})"},
      {"/ugs", R"({"Md5Info":"0","BaseInfo":{"GateNo":"I1","Status":7}})",
       R"({"Code": "00001","Message": "上传失败","Content": "设备状态接收失败"})"},
      {"/ugs", R"({"Md5Info":"0","BaseInfo":{"GateNo":"I1","Status":7,"UpdateTime":null}})",
       R"({"Code": "00004","Message": "请求信息被篡改","Content": "设备状态接收失败"})"}};
  for (const auto& [target, body, answer] : cases) {
    bench.post(target, body);
    EXPECT_EQ(bench.nextBody(), answer) << target;
  }
  // Neither status was accepted, so the platform's port may not have kept the 7.
  EXPECT_TRUE(bench.port(1).m_iGateStatus.empty());
  // None of these requests may have been passed on.
  EXPECT_EQ(bench.next(1), "");
}

// The line's retry is 2, so /endu goes out three times: once and two repeats. /exdu waits behind
// it for its turn.
TEST(GateRelay, ARequestIsRepeatedOnNewConnectionsAndThenGivenUp) {
  GateBench bench = Relay(-1);
  bench.post("/endu", "{}");
  bench.post("/exdu", "{}");
  for (int sends = 0; sends < 3; ++sends) {
    EXPECT_EQ(Target(bench.next(1)), "/endu");
    // After its silence the port itself must have closed the connection, which the ASSERT checks.
    // The repeat then needs the new one.
    EXPECT_EQ(bench.next(1, 3s), "");
    ASSERT_NE(SioParam[1].OpenFlag, kPortOpen);
    bench.open(1);
  }
  EXPECT_EQ(Target(bench.next(1)), "/exdu");
  EXPECT_EQ(+SioParam[1].LostSyncCnt, 5U);

  // The server will close this connection, so the next request waits for another.
  bench.post("/viu", "{}");
  // This answers /exdu. /viu is waiting already, but the connection counts as used up although the
  // bench hasn't closed it yet.
  bench.say("HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n{}", 1);
  EXPECT_EQ(bench.next(1), "");
  bench.open(1);
  EXPECT_EQ(Target(bench.next(1)), "/viu");

  // /viu has no answer yet, so these pile up behind it, and what exceeds kMostWaiting is not kept.
  // The numbers make the bodies differ, as equal requests might be taken for one asked again.
  for (int i = 0; i < 300; ++i) bench.post("/endu", "{" + std::to_string(i) + "}");
  EXPECT_EQ(bench.port(1).line.waiting.size(), kMostWaiting);
}

// It would go out again on the next connection, and the platform has it twice.
TEST(GateRelay, SilenceClosesNoConnectionThatOwesAnAnswer) {
  for (const int version : {-1, 0}) {
    GateBench bench = Relay(version);
    // Half a second short of two minutes. With the 900 ms below the silence of the platform passes
    // that mark while /endu is still unanswered.
    bench.run(119500ms);
    bench.post("/endu", "{}");
    EXPECT_EQ(Target(bench.next(1)), "/endu");
    bench.run(900ms);
    bench.reply(kAccepted, 1);
    EXPECT_THAT(bench.nextBody(), HasSubstr(kAccepted)) << version;
  }
}

// The same request from a new connection must join the one under way: the platform gets {1} and
// {2} once each, though both were posted several times.
TEST(GateRelay, ATerminalThatAsksAgainIsAnsweredOnItsNewConnection) {
  for (const int version : {-1, 0}) {
    GateBench bench = Relay(version);
    bench.post("/endu", "{1}");
    EXPECT_EQ(Target(bench.next(1)), "/endu");
    for (int tries = 0; tries < 3; ++tries) {
      bench.post("/exdu", "{2}");
      // {2} loses its terminal here, but it still goes to the platform after {1}.
      bench.hangUp(0);
      bench.post("/endu", "{1}");
    }
    // This single answer belongs to the first sending of {1}, and must reach the terminal at the
    // connection that it has now.
    bench.reply(kAccepted, 1);
    EXPECT_THAT(bench.nextBody(), HasSubstr(kAccepted)) << version;
    EXPECT_EQ(Target(bench.next(1)), "/exdu");
    bench.reply(kAccepted, 1);
    EXPECT_EQ(bench.next(1), "");
  }
}

// The terminal's port names line 1. The other one may lead to a server in reserve, which is silent.
TEST(GateRelay, OfAPairTheOtherLineTakesAllPassagesOnceTheirOwnIsCut) {
  for (const int version : {-1, 0}) {
    SCOPED_TRACE(version);
    // Converted first, because pair is a field of BenchPort and not of GateLine. "2,3" counts from
    // 1 and means the ports 1 and 2 of the bench.
    BenchPort line = GateLine{1, true, version};
    line.pair = "2,3";
    GateBench bench({GateLine{2, false, version}, line, line});
    // Waits up to six seconds, since the cut line has to be given up before the other one sends.
    // The terminal gets its answer whichever line brought it.
    const auto passes = [&bench](int commid, const std::string& body) {
      EXPECT_EQ(bench.nextBody(commid, 6s), body);
      bench.reply(kAccepted, commid);
      EXPECT_THAT(bench.nextBody(), HasSubstr(kAccepted));
    };
    bench.post("/endu", "{0}");
    EXPECT_EQ(bench.nextBody(1), "{0}");
    // A close after a complete answer is normal and no cut: {1} below still goes out through port
    // 1.
    bench.replyAndClose(kAccepted, 1);
    EXPECT_THAT(bench.nextBody(), HasSubstr(kAccepted));

    bench.post("/endu", "{1}");
    EXPECT_EQ(bench.nextBody(1), "{1}");
    // Stays in the queue while {1} has no answer. After the cut both must move to port 2, and in
    // this order.
    bench.post("/exdu", "{2}");
    bench.close(1);
    for (const char* body : {"{1}", "{2}"}) passes(2, body);
    bench.post("/endu", "{3}");
    passes(2, "{3}");
    bench.open(1);  // it may be cut again at any time
    bench.post("/endu", "{4}");
    passes(2, "{4}");

    // One that ends each connection doesn't go round for ever.
    bench.post("/endu", "{5}");
    // Counts the sendings over both lines. Each one is hung up on without an answer, so retry 2
    // allows three altogether, not three per line.
    int sends = 0;
    for (int i = 0; i < 20; ++i)
      for (const int commid : {1, 2})
        if (!bench.next(commid, 30ms).empty()) ++sends, bench.hangUp(commid);
    EXPECT_EQ(sends, 3);
  }
}

// The platform may take half a minute for its answer, but a line that it doesn't hear is cut. That
// is no try of a port without repeats.
TEST(GateRelay, OfAPairALineThatCarriesNothingIsLeftSoon) {
  // With retry 0 and 30 seconds for an answer, the six seconds below can't come from the ordinary
  // waiting, and the change of line can't come from a repeat.
  BenchPort line = GateLine{1, true, -1};
  line.pair = "2,3";
  line.retry = 0;
  line.retryTime = 30;
  for (const bool both : {false, true}) {  // a router has forgotten its connections
    SCOPED_TRACE(both);
    GateBench bench({GateLine{2, false, -1}, line, line});
    DeafPeer lost, lostToo;
    // The port goes on with this socket in place of its own. The bench still shows what it sends,
    // so {1} is seen at port 1 though the peer doesn't take it.
    SioParam[1].CommSock = lost.deadLine();
    if (both) SioParam[2].CommSock = lostToo.deadLine();
    lost.accept();
    bench.post("/endu", "{1}");
    EXPECT_EQ(bench.nextBody(1), "{1}");
    ASSERT_EQ(bench.nextBody(2, 6s), "{1}");
    EXPECT_LT(lost.hears().size(), 10000u);  // it doesn't arrive later as well
    bench.open(1);
    // If port 2 is dead as well, {1} must come back to the reopened port 1 before the 30 seconds
    // are over. If it is alive, {1} stays there, and port 1 sends nothing.
    EXPECT_EQ(bench.nextBody(1, 20s), both ? "{1}" : "nothing");
    bench.reply(kAccepted, both ? 1 : 2);
    EXPECT_THAT(bench.nextBody(), HasSubstr(kAccepted));
  }
}

// A caller's socket, of whose bytes a few are still under way.
static int SlowLineTo(const DeafPeer& peer) {
  // Small pieces are sent until the kernel has some that the peer hasn't confirmed. MSG_DONTWAIT
  // keeps a full buffer from blocking the test.
  const int caller = ::socket(AF_INET, SOCK_STREAM, 0);
  const sockaddr_in there{.sin_family = AF_INET,
                          .sin_port = htons(static_cast<std::uint16_t>(peer.port)),
                          .sin_addr = {htonl(INADDR_LOOPBACK)}};
  ::connect(caller, reinterpret_cast<const sockaddr*>(&there), sizeof there);
  const char some[100] = {};
  while (UnheardBytes(caller) == 0) ::send(caller, some, sizeof some, MSG_DONTWAIT);
  return caller;
}

// A picture takes long there, and longer when it begins anew.
TEST(GateRelay, OfAPairASlowLineIsLeftToItsWork) {
  BenchPort line = GateLine{1, true, -1};
  line.pair = "2,3";
  // More than the 20 seconds of watching below, so that a timeout for the answer can't move the
  // picture.
  line.retryTime = 30;
  GateBench bench({GateLine{2, false, -1}, line, line});
  DeafPeer slow;
  // Unlike the dead line above, this one must not be given up because bytes are outstanding.
  SioParam[1].CommSock = SlowLineTo(slow);
  const std::string picture(12000, 'x');
  bench.post("/endu", picture);
  EXPECT_EQ(bench.nextBody(1), picture);
  // Port 2 must stay silent for the whole time. The answer then comes through port 1, where the
  // picture was sent once.
  EXPECT_EQ(bench.next(2, 20s), "");
  bench.reply(kAccepted, 1);
  EXPECT_THAT(bench.nextBody(), HasSubstr(kAccepted));
}

// While line 1 is cut, the platform hears the other one only.
TEST(GateRelay, BothLinesOfAPairTellWhatTheTerminalsHaveSaid) {
  // Heartbeat every second, and a period for persons, so that PI and PO are among the gates
  // reported.
  BenchPort line = GateLine{1, true, 0, "0,1,0,0,1"};
  line.pair = "2,3";
  GateBench bench({GateLine{2, false, 0}, line, line});
  // Set by hand in place of a /gsk, because the signature of the status below is checked with the
  // key of the person exit, PO.
  bench.port().key[kPersonExit] = "K";
  std::string last;
  for (int period = 0; period < 6; ++period) {
    bench.post("/ugs", R"({"Md5Info":"cb8f8750e3b355eb3b44aacb55e5e41c",)"
                       R"("BaseInfo":{"GateNo":"PO","Status":7,"UpdateTime":"t"}})");
    for (const int commid : {1, 2}) {
      // Overwritten each time, so what is checked in the end is port 2's report of the sixth
      // round. Each port needs its answer, or it would repeat the old report.
      last = Target(bench.next(commid, 1100ms));
      bench.reply(kAccepted, commid);
    }
  }
  EXPECT_THAT(last, HasSubstr("&GateNo=PO&IOTStatus=0&Status=7"));

  bench.get("/gsk?RegionNo=R2&GateNo=G7&GateType=1");
  EXPECT_THAT(bench.next(1), HasSubstr("/gsk"));
  bench.reply(kAccepted, 1);
  // The key was fetched through port 1 alone, but port 2 needs it too if it has to take over.
  for (const int commid : {1, 2}) {
    EXPECT_EQ(bench.port(commid).m_szRegionNo, "R2");
    EXPECT_EQ(bench.port(commid).key[kEntry], "K");
  }
}

TEST(GateRelay, GatesThatAskForKeysAtOnceGetEachItsOwn) {
  // Two ports with terminals share the platform at port 1.
  GateBench bench({GateLine{2, false, 0}, GateLine{1, true, 0}, GateLine{2, false, 0}});
  for (const int commid : {0, 2})
    bench.say("GET " + kApi + "/gsk?RegionNo=R&GateNo=G" + std::to_string(commid) +
                  "&GateType=1 HTTP/1.1\r\n\r\n",
              commid);
  // The answers don't name a gate, so they can be told apart only by their order. The second /gsk
  // must go out after the first is answered, and K0 then belongs to port 0.
  for (const char* key : {"K0", "K2"}) {
    EXPECT_THAT(bench.next(1), HasSubstr("/gsk"));
    bench.reply(R"({"Code":"00000","Content":")" + std::string(key) + "\"}", 1);
  }
  EXPECT_EQ(bench.port(0).key[kEntry], "K0");
  EXPECT_EQ(bench.port(2).key[kEntry], "K2");
}

TEST(GateRelay, OnlySilenceClosesAConnection) {
  GateBench bench({GateLine{.peer = 2, .gates = 2}, GateLine{1, true}});
  // Makes 330 seconds in all, but each request starts the count anew, so the port must still be
  // open after every 110.
  for (int i = 0; i < 3; ++i) {
    bench.run(110s);
    ASSERT_EQ(SioParam[0].OpenFlag, kPortOpen);
    bench.post("/msgsts", "{}");
  }
  // Now nothing is said for longer than two minutes, and the port closes.
  bench.run(121s);
  EXPECT_NE(SioParam[0].OpenFlag, kPortOpen);
}

TEST(GateRelay, ThePlatformHearsHowLongTheTerminalsHaveBeenSilent) {
  // A heartbeat every two seconds. The exit's period is 0, so O1 has no turn, and the round goes
  // PI, PO, I1 and PI again.
  GateBench bench = Relay(0, "0,2,1,0,1");
  bench.port(1).m_szIOTGateNo = "GW";
  // Takes and answers what the port sends at the start, so that the first heartbeat isn't held up
  // behind it.
  bench.next(1, 100ms);
  bench.reply(kAccepted, 1);
  bench.port().key[kPersonExit] = "K";
  bench.post("/ugs", R"({"Md5Info":"cb8f8750e3b355eb3b44aacb55e5e41c",)"
                     R"("BaseInfo":{"GateNo":"PO","Status":7,"UpdateTime":"t"}})");
  EXPECT_THAT(bench.nextBody(), HasSubstr("设备状态接收成功"));
  // IOTStatus is 0 while the terminals have spoken lately and turns to 1 between the second and
  // the third report. Status is the gate's own: the 7 was told for PO, and the others keep 0.
  for (const char* turn : {"PI&IOTStatus=0&Status=0", "PO&IOTStatus=0&Status=7",
                           "I1&IOTStatus=1&Status=0", "PI&IOTStatus=1&Status=0"}) {
    // Together with the next wait this puts each report between 1.8 and 2.8 seconds after the
    // last, also over a new connection.
    EXPECT_EQ(bench.next(1, 1800ms), "");
    EXPECT_EQ(Target(bench.next(1, 1s)),
              "/iotugs?RegionNo=R1&RegionType=2&IOTGateNo=GW&GateNo=" + std::string(turn) +
                  "&UpdateTime=DAY%20TIME&Description=status");
    bench.replyAndClose(kAccepted, 1);
  }
  // Any request shows that the terminals are alive, so IOTStatus goes back to 0. The round goes on
  // with PO, as PI came last.
  bench.post("/vpids", "{}");
  EXPECT_EQ(Target(bench.next(1)), "/vpids");
  bench.reply(kAccepted, 1);
  EXPECT_THAT(bench.next(1, 3s), HasSubstr("GateNo=PO&IOTStatus=0"));
}

TEST(GateRegistry, TakesOnlyWhatIsSaidAndFit) {
  GateBench bench = Relay(0);
  const std::string list = "/opt/reg_cpsbsmzzj_data", region = "/reg?RegionNo=R&RegionType=4";
  const std::string both = "1,A,7,3,0,0,900\n1,B,7,3,0,1,0\n";
  // Target, outcome and the list afterwards. Port 70000 doesn't fit 16 bits and is listed as 0,
  // not wrapped to 4464. A's third registration tells no numbers and keeps the old ones. A comma
  // or a line break in a number would split the list's lines, and IOTGateNo must not pass for
  // GateNo.
  const std::string steps[][3] = {
      {region + "&GateNo=A&GateType=3&GatePort=7&HttpServerPort=900", "成功", "1,A,7,3,0,0,900\n"},
      {region + "&GateNo=B&GateType=3&GatePort=7&HttpServerPort=70000", "成功", both},
      {region + "&GateNo=A&GateType=3", "成功", both},
      {"/reg?RegionNo=R&GateNo=A&GateType=3", "失败", both},
      {region + "&GateNo=C,1&GateType=3", "失败", both},
      {region + "&GateNo=C%0A1&GateType=3", "失败", both},
      {region + "&IOTGateNo=C&GateType=3", "失败", both}};
  for (const auto& [target, outcome, text] : steps) {
    bench.get(target);
    EXPECT_THAT(bench.nextBody(), HasSubstr("注册" + outcome)) << target;
    EXPECT_EQ(bench.list(list), text) << target;
  }
  EXPECT_EQ(bench.port().m_iRegionType, 4);

  // The same registration changes nothing, so the file must not be touched. This spares the flash.
  bench.write(list, "not written again");
  bench.get(steps[0][0]);
  EXPECT_EQ(bench.list(list), "not written again");

  bench.post("/endu",
             R"({"BaseInfo":{"GateNo":"A","Iostate":"3","RegionNo":"R9","RegionType":"5"}})");
  // The region of the passage goes into both lines, though B hasn't spoken of it, while Iostate 3
  // goes to A alone.
  EXPECT_EQ(bench.list("/opt/reg_cpsb_data"), "A,7,3,0,3,R9,5\nB,7,3,0,1,R9,5\n");

  // The short line is skipped. A17 and the loop's kMostRegistered - 1 gates fill the list, so A
  // finds no room afterwards.
  std::string full = "short,line\n2,A17,1,1,0,1\n";
  for (std::size_t i = 1; i < kMostRegistered; ++i)
    full += "1,N" + std::to_string(i) + ",0,3,0,0,0\n";
  bench.write(list, full);
  CPSBSMZZJReadGlobalConfig();
  // This line ends before its server port, so the gate gets the default.
  EXPECT_EQ(RegisteredGate(bench.port(), "A17")->HttpServerPort, 39854);
  bench.get(steps[0][0]);
  EXPECT_EQ(RegisteredGate(bench.port(), "A"), nullptr);
}

TEST(GateRegistry, NobodyWaitsForTheFlashAndNothingIsLostInIt) {
  GateBench bench = Relay(0);
  flashFails = true;
  // Held while three gates register: if an answer waited for the sync, the bench would hear
  // "nothing".
  flash.lock();
  for (const char* gate : {"A", "B", "C"}) {
    bench.get("/reg?RegionNo=R&RegionType=4&GateType=3&GateNo=" + std::string(gate));
    EXPECT_THAT(bench.nextBody(), HasSubstr("注册成功"));
  }
  flash.unlock();
  // Finishes the writing that is still due. The mutex must be free by now, or this would wait for
  // ever.
  CPSBSMZZJExit(0);
  // The first sync failed, yet all three gates are there.
  EXPECT_EQ(bench.file("/opt/reg_cpsbsmzzj_data"), "1,A,0,3,0,0,0\n1,B,0,3,0,1,0\n1,C,0,3,0,1,0\n");
}

// The cloud driver throws away the passages of gates that the list doesn't have.
TEST(GateRegistry, APassageWaitsUntilItsGateIsListed) {
  GateBench bench = Relay(0);
  const std::string folder = FilePath("/opt/dov/cpsb");
  // Keeps the list from being finished, so that the passage has something to wait for.
  flash.lock();
  bench.post("/endu", R"({"BaseInfo":{"GateNo":"X","Iostate":"1"}})");
  bench.run(100ms);
  EXPECT_TRUE(fs::is_empty(folder));
  flash.unlock();
  // Reading the list waits for the writer, which must also have put the passage into the folder by
  // then.
  EXPECT_THAT(bench.list("/opt/reg_cpsb_data"), HasSubstr("X,"));
  EXPECT_FALSE(fs::is_empty(folder));
}

TEST(GateRegistry, PlateGatesStayOverARestartThoughTheyHaveNotSpokenYet) {
  GateBench bench = Relay(0);
  for (const char* gate : {"X", "Y"})
    bench.post("/endu", R"({"BaseInfo":{"GateNo":")" + std::string(gate) + R"(","Iostate":"1"}})");
  const std::string both = bench.list("/opt/reg_cpsb_data");
  // Reads the file back as a start does. X is known from there alone, and Y's passage must not
  // write a list without it.
  CPSBSMZZJReadGlobalConfig();
  bench.post("/endu", R"({"BaseInfo":{"GateNo":"Y","Iostate":"1"}})");
  EXPECT_THAT(both, HasSubstr("X,"));
  EXPECT_EQ(bench.list("/opt/reg_cpsb_data"), both);
}

TEST(GateHistory, TheOldestFilesGiveWayAndNoneReplacesAnother) {
  GateBench bench = Relay(0);
  // Makes 1001 files, the newest name first, so that the age has to come from the name and not
  // from the time of writing.
  for (int i = 2000; i >= 1000; --i)
    bench.write("/opt/dov/cpsb/20230101000000" + std::to_string(i), "{}");
  bench.write("/opt/dov/cpsb/.202401010000001000", "{}");  // a cloud has set it aside
  bench.post("/exdu", "{\r\n\"BaseInfo\":{\"a\":{\"b\":1}\r\n,\"GateNo\":\"X\"}\r\n}");
  bench.post("/endu", R"({"BaseInfo":{"GateNo":"Y"}})");
  // The passages are stored in the background too, so the folder is read after this.
  FinishGateLists();
  std::map<std::string, std::string> files;
  for (const auto& entry : fs::directory_iterator(FilePath("/opt/dov/cpsb")))
    files[entry.path().filename()] =
        bench.file("/opt/dov/cpsb/" + entry.path().filename().native());
  // 1001 files, the one with the dot and two new ones would be 1004. The name ending in 1000 and
  // the dotted one are gone, which leaves 1002.
  EXPECT_EQ(files.size(), 1002U);
  EXPECT_EQ(files.begin()->first, "202301010000001001");
  // Just the BaseInfo is stored, with Iostate added: 1 from /endu, 2 from /exdu. The last two
  // names belong to two passages at nearly the same time, which must not share a file.
  EXPECT_EQ(files.rbegin()->second, R"({"GateNo":"Y","Iostate":"1"})");
  EXPECT_EQ(std::next(files.rbegin())->second, R"({"a":{"b":1},"GateNo":"X","Iostate":"2"})");
  EXPECT_THAT(bench.port().gates[0].number, testing::ElementsAre("Y", "X", "PI", "PO"));
}

TEST(GateRelay, AStoredRequestGetsThePlatformsHost) {
  GateBench bench = Relay(-1);
  // The host line is found although it is in small letters, and is replaced where it stands. The
  // other lines and the body stay.
  WriteOfflineCpsbPacketDataBuf(bench.port(),
                                {0, "POST /x HTTP/1.1\r\nhost: a:1\r\nA:b\r\n\r\n{}"});
  EXPECT_EQ(bench.next(1), "POST /x HTTP/1.1\r\nHost:h:80\r\nA:b\r\n\r\n{}");
  // The bench's platform has answered nothing, so this answer is the gateway's own.
  EXPECT_THAT(bench.nextBody(), HasSubstr("00000"));
}

// The table's hostile bytes reach a port that has no platform.
TEST(GateRelay, MangledConversationsCostOnlyThemselves) {
  const char* targets[] = {"/reg", "/gsk",  "/endu", "/exduV2", "/viu",
                           "/vis", "/endx", "/ugs",  "/pic"};
  // A fixed seed, so that a failure comes again with the same texts.
  std::mt19937 random(1);
  const auto mangled = [&random](std::string text) {
    // Up to two bytes are exchanged for one of 13 that matter to JSON, queries or text encoding.
    // The length stays.
    for (int n = random() % 3; n > 0; --n)
      text[random() % text.size()] = "\"{}[]&=,%09-\xE4"[random() % 13];
    return text;
  };
  for (const int version : {-1, 0}) {
    GateBench bench = Relay(version);
    for (int i = 0; i < 500; ++i) {
      bench.post(
          targets[random() % std::size(targets)] +
              mangled("?RegionNo=R&GateNo=PI&GateType=" + std::to_string(random() % 5)),
          mangled(
              R"({"Md5Info":"0","BaseInfo":{"GateNo":"PI","Status":1,"Direction":1,"UpdateTime":""}})"));
      bench.run(30ms);
      // Good and bad statuses take turns, so mangled answers go both ways.
      bench.reply(mangled(kAccepted), 1, i % 2 ? 200 : 500);
    }
    // Gives what is still queued time to run out.
    bench.run(3s);
    // Throws away the old answers, so that the next one read belongs to /msgsts and shows that the
    // port still works.
    bench.sent();
    bench.post("/msgsts", "{}");
    EXPECT_THAT(bench.nextBody(), HasSubstr("00000"));
  }
}

}  // namespace
