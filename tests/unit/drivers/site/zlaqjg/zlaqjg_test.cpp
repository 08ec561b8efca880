/*
 * Plays the platform that a ZLAQJG port reports to over HTTP. Each device first introduces itself
 * and then reports once a period, and the tests answer, refuse, stay silent or hang up and watch
 * which request comes next. Site sets up the port with its devices and three analog points that
 * start without values; post takes one request and answers it, and hangUp breaks the connection.
 * The later tests count reports by device, to show that a difficult platform still hears all of
 * them.
 */
#include <gmock/gmock.h>

#include <map>

#include "driverkit/points/image.h"
#include "point/pointimage.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

const std::string kToken(64, 't');

// The port's one remote unit has all its points.
struct Site : PortBench {
  // The devices text is a count and then nine fields for each: the third is the period in seconds,
  // the fourth the type and the last a name such as that of the inf file. The names are those of
  // the three analog points.
  explicit Site(const std::string& devices, const char* names, Files files = {})
      : PortBench({BenchPort{.protocol = "bypass"},
                   BenchPort{.protocol = "ZLAQJG",
                             .settings = ",,host,/" + std::string(60, 'i') + ",P,J,S,," + kToken +
                                         "," + devices + ",end",
                             .forwarding = true,
                             .analogs = 3,
                             .digitals = 0,
                             .counters = 0,
                             .names = names + std::string(",end\r\nrtubegin,1,3,0,0,0,0,0,Unit,,,"),
                             .retry = 2}},
                  std::move(files)) {
    kit::MarkInvalid(0, PNT_AI, 0, 3);  // read, and without values
  }

  // The next request, from behind the interface's name.
  std::string post(const std::string& reply = "200 OK\r\nContent-Length: 2\r\n\r\n{}") {
    // Waits up to 11 s, a little more than the period of 10 s that most devices here have. The
    // reply goes in even if no request came.
    const std::string request = TextOfHex(Next(*this, 1, 11s));
    receive(Ascii("HTTP/1.1 " + reply), 1);
    // "POST " and the path of 61 characters make 66. An empty request stays empty here, where a
    // plain 66 would throw.
    return request.substr(std::min<std::size_t>(request.size(), 66));
  }
  void hangUp() {
    close(1);
    run(100ms);
    open(1);
  }
};

TEST(SafetyPlatform, ACraneIntroducesItselfUntilItIsTakenAndThenReports) {
  Site site{
      "1,0,0,10,Tower,D,U,N,M,crane",
      "zz_alarm,zz,jd",
      {{"inf/crane.inf", "1,TJRD,a,lj,7\n,,b,fs," + std::string(41, 'x') + "\n,,c\n,,d,bl,2"}}};
  // Neither an error with a body nor a success without one counts as taken. The introduction is
  // then repeated, but not within the next 29 s.
  for (const char* refusal :
       {"503 Busy\r\nContent-Length: 2\r\n\r\n{}", "200 OK\r\nContent-Length: 0\r\n\r\n"}) {
    EXPECT_THAT(site.post(refusal),
                AllOf(StartsWith("/tower/towerInfo?token=" + kToken + " HTTP/1.1\r\nHost: host:"),
                      HasSubstr("Accept-Encoding: identity\r\n")));
    EXPECT_EQ(Next(site, 1, 29s), "");
  }
  site.post("200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\n{}\r\n0\r\n\r\n");
  EXPECT_THAT(site.post(),
              AllOf(StartsWith("/tower/towerParams"), HasSubstr(R"("TC_Multiple":"",)")));
  site.setAnalog(0, 1);
  // This is the value that "zz" reports below. The 1 of zz_alarm would show there if names were
  // compared by their beginning.
  site.setAnalog(1, -12.25);
  EXPECT_EQ(Next(site, 1, 5s), "");  // jd is invalid
  site.setAnalog(2, 90);
  // 5 s + 4 s are still within the period of 10 s that began while jd was invalid.
  EXPECT_EQ(Next(site, 1, 4s), "");  // and its period has begun all the same
  site.hangUp();
  // The file gives lj the constant 7. The text of 41 characters for fs is left out, and bl and zxw
  // report words of their own for what is not configured.
  EXPECT_THAT(site.post(),
              AllOf(StartsWith("/tower/tow_t_data"), HasSubstr(R"("zz":" -12.2500")"),
                    HasSubstr(R"("lj":"7")"), HasSubstr(R"("fs":"")"),
                    HasSubstr(R"("bl":"unconfiged")"), HasSubstr(R"("zxw":"unconfig",)")));
}

// The platform is told a hoist's limits once.
TEST(SafetyPlatform, AnIntroductionWaitsForItsParameters) {
  Site site{"1,0,0,10,lifter,D,U,N,M,crane", "a,b,c"};
  ListenAnew();
  EXPECT_EQ(Next(site, 1, 20s), "");
  // Values in all three points release the introduction that was held back for 20 s.
  for (int i = 0; i < 3; ++i) site.setAnalog(i, 1);
  EXPECT_NE(Next(site, 1), "");
}

TEST(SafetyPlatform, AnUnknownTypeCostsOnlyItsOwnDevice) {
  Site site{"3,0,0,10,pump,X,,,,,0,0,10,pdx,B,,,,,0,0,10,hj,E,,air,,", "a,b,c"};
  EXPECT_THAT(site.post(), StartsWith("/pdx/pdxParams?"));
  EXPECT_THAT(site.post(),
              AllOf(StartsWith("/hj/sync_hj?"),
                    HasSubstr("\r\n\r\n"
                              R"({"PList":[{"PROJECT_ID":"P","Jdbh":"J","DEV_GUID":"E",)"
                              R"("MD_NAME":"air","MD_TYPE":"hj",)")));
  EXPECT_THAT(site.post(),
              AllOf(StartsWith("/hj/sync_hj_data?"), HasSubstr(R"("DEV_OPERATE_TIME":"2024-)")));
  EXPECT_THAT(site.post(), AllOf(StartsWith("/hj/sync_hj_data?"), HasSubstr(R"("HJ_DGUID":"E")")));
}

TEST(SafetyPlatform, AnIdleConnectionThatIsClosedCostsNoReport) {
  Site site{"1,0,0,40,hj,E,,air,,", "a,b,c"};
  site.post();
  site.post();  // the first report
  int reports = 0;
  // 20 turns of 5 s are about 100 s, so with a period of 40 s two more reports are due. One
  // repeated after a hang-up would make it three.
  for (int i = 0; i < 20; ++i) {
    if (!Next(site, 1, 5s).empty()) {
      ++reports;
      site.receive(Ascii("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n{}"), 1);
    }
    site.hangUp();
  }
  EXPECT_EQ(reports, 2);
}

TEST(SafetyPlatform, OneThatHangsUpBehindEachAnswerHearsAllDevices) {
  Site site{"3,0,0,5,hj,A,,,,,0,0,5,hj,B,,,,,0,0,5,hj,C,,,,", "a,b,c"};
  std::map<char, int> heard;
  for (int i = 0; i < 30; ++i) {
    const std::string request = site.post();
    const std::size_t id = request.rfind("GUID\":\"");
    // The text searched for has 7 characters, so the device's letter stands right behind it. The
    // last match is used, as a request may name more than one such field.
    if (id != std::string::npos) ++heard[request[id + 7]];
    site.run(100ms);  // the next one has left by then, and is lost
    site.sent(1);
    site.hangUp();
  }
  // 30 answers are 10 for each device, and two may go to introductions.
  for (const char device : {'A', 'B', 'C'}) EXPECT_GE(heard[device], 8) << device;
}

// All report together, so above its limit it would refuse the same ones in each period.
TEST(SafetyPlatform, OneThatTakesThreeASecondHearsAllDevices) {
  std::string devices = "6";
  for (const char id : {'A', 'B', 'C', 'D', 'E', 'F'})
    devices += ",0,0,10,hj," + std::string{id} + ",,,,";
  Site site{devices, "a,b,c"};
  double room = 3;
  std::map<char, int> heard;
  const auto listen = [&](std::chrono::seconds time, std::string_view refused) {
    heard.clear();
    for (std::chrono::milliseconds passed{}; passed < time; passed += 10ms) {
      // The allowance grows by 3 a second and is never above 3. A device that is refused by name
      // uses none of it, so the others keep their full share.
      room = std::min(3.0, room + 0.03);
      const std::string request = TextOfHex(Next(site, 1, 10ms));
      if (request.empty()) continue;
      const std::size_t at = request.rfind("GUID\":\"");
      const char device = at == request.npos ? '?' : request[at + 7];
      const bool takes = room >= 1 && refused.find(device) == refused.npos;
      site.receive(Ascii(takes ? "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n{}"
                               : "HTTP/1.1 429 Too Many Requests\r\nContent-Length: 2\r\n\r\n{}"),
                   1);
      if (!takes) continue;
      --room;
      ++heard[device];
    }
  };
  listen(90s, "");  // the introductions
  // In 60 s six reports of each device are due and five must be taken. The last round has no
  // refusals again and shows that all devices recover from being refused.
  for (const std::string_view refused : {"", "B", "ABCDEF", ""}) {
    SCOPED_TRACE(refused);
    listen(60s, refused);
    for (const char device : {'A', 'B', 'C', 'D', 'E', 'F'})
      EXPECT_GE(heard[device], refused.find(device) == refused.npos ? 5 : 0) << device;
  }
}

TEST(SafetyPlatform, AReportLeavesOnceAConnection) {
  Site site{"1,0,0,10,hj,E,,air,,", "a,b,c"};
  site.post();
  EXPECT_NE(Next(site, 1), "");
  // The report before is never answered. It isn't sent again on the same connection, however long
  // that lasts.
  EXPECT_EQ(Next(site, 1, 60s), "");
  site.hangUp();
  EXPECT_NE(Next(site, 1), "");  // it may not have arrived
}

}  // namespace
