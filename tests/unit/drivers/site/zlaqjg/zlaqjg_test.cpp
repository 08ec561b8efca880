#include <gmock/gmock.h>

#include "unit/drivers/site/line.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

const std::string kToken(64, 't');

// The port's one remote unit has all its points.
struct Site : PortBench {
  explicit Site(const std::string& devices, const char* names, Files files = {})
      : PortBench(
            {BenchPort{.protocol = "bypass"},
             BenchPort{.protocol = "ZLAQJG",
                       .settings = ",,host,/" + std::string(60, 'i') + ",P,J,S,," + kToken + "," +
                                   devices + ",end",
                       .forwarding = true,
                       .analogs = 3,
                       .digitals = 0,
                       .counters = 0,
                       .names = names + std::string(",end\r\nrtubegin,1,3,0,0,0,0,0,Unit,,,")}},
            std::move(files)) {}

  // The next request, from behind the interface's name.
  std::string post(const std::string& reply = "200 OK\r\nContent-Length: 2\r\n\r\n{}") {
    const std::string request = TextOfHex(Next(*this, 1, 11s));
    receive(Ascii("HTTP/1.1 " + reply), 1);
    return request.substr(std::min<std::size_t>(request.size(), 66));
  }
};

TEST(SafetyPlatform, ACraneIntroducesItselfUntilItIsTakenAndThenReports) {
  Site site{
      "1,0,0,10,Tower,D,U,N,M,crane",
      "zz_alarm,zz,jd",
      {{"inf/crane.inf", "1,TJRD,a,lj,7\n,,b,fs," + std::string(41, 'x') + "\n,,c\n,,d,bl,2"}}};
  for (const char* refusal :
       {"503 Busy\r\nContent-Length: 2\r\n\r\n{}", "200 OK\r\nContent-Length: 0\r\n\r\n"})
    EXPECT_THAT(site.post(refusal),
                AllOf(StartsWith("/tower/towerInfo?token=" + kToken + " HTTP/1.1\r\nHost: host:"),
                      HasSubstr("Accept-Encoding: identity\r\n")));
  site.post("200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\n{}\r\n0\r\n\r\n");
  EXPECT_THAT(site.post(),
              AllOf(StartsWith("/tower/towerParams"), HasSubstr(R"("TC_Multiple":"",)")));
  site.setAnalog(0, 1);
  site.setAnalog(1, -12.25);
  EXPECT_EQ(Next(site, 1, 5s), "");  // jd is invalid
  site.setAnalog(2, 90);
  EXPECT_EQ(Next(site, 1, 4s), "");  // and its period has begun all the same
  site.close(1);
  site.run(100ms);
  site.open(1);
  EXPECT_THAT(site.post(),
              AllOf(StartsWith("/tower/tow_t_data"), HasSubstr(R"("zz":" -12.2500")"),
                    HasSubstr(R"("lj":"7")"), HasSubstr(R"("fs":"")"),
                    HasSubstr(R"("bl":"unconfiged")"), HasSubstr(R"("zxw":"unconfig",)")));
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

}  // namespace
