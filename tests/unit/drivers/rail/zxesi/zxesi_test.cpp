/*
 * Checks a client that asks an HTTP service in turn for states and for the alarms of a time
 * window, and writes the JSON answers to points. The tests play the service: Request fetches what
 * the driver sends, Answer replies, and Window answers other requests until one for alarms comes.
 * That one is left open, so the caller has to answer it before the next can be expected. Much
 * depends on the bench's clock, which the tests step to see that no alarm is lost or told twice.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/time/xtime.h"
#include "drivers/rail/zxesi/texts.h"
#include "point/known.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::MatchesRegex;
using testing::StartsWith;

// Point 0 is the centre's state, 1 and 2 are the devices 1001 and 1002, and 3 to 5 are the alarm
// codes 5 to 7 of device 1001. Alarm 6 is therefore point 4 throughout.
const PortBench::Files kFiles{{"inf/s.inf", "2,DEVICES,1001,2\n3,ALARM,1001,5,3\n"}};
const char* const kPost = ",,,,,12,,,,,,/state,1,,/alarms,s,end";

std::string Request(PortBench& port) { return TextOfHex(Next(port, 0, 21s)); }
void Answer(PortBench& port, const std::string& json, const std::string& status = "200 OK") {
  port.receive(Ascii("HTTP/1.1 " + status + "\r\n\r\n" + json));
}
// '-' for a point that was never written.
std::string States(const PortBench& port, int count = 6) {
  std::string states;
  for (int i = 0; i < count; ++i)
    states += port.di(i).DiState == 0 ? "-" : std::to_string(port.digital(i));
  return states;
}
// The start and the end of the next request for alarms, in seconds of the day. Others are answered.
std::pair<int, int> Window(PortBench& port) {
  std::string request;
  // Each round waits up to 21 s, so a driver that is still pausing gets further chances.
  for (int i = 0; i < 4 && !request.starts_with("POST /alarms"); ++i) {
    if (!request.empty()) Answer(port, "{}");
    request = Request(port);
  }
  const auto seconds = [&request](const std::string& key) {
    int hour = 0, minute = 0, second = 0;
    const std::size_t at = request.find(key);
    if (at == request.npos) return -1;
    // The 11 characters skipped are the date and the blank behind it.
    std::sscanf(request.c_str() + at + key.size() + 11, "%d:%d:%d", &hour, &minute, &second);
    return (hour * 60 + minute) * 60 + second;
  };
  return {seconds("startTime="), seconds("endTime=")};
}

// In the body of a POST the blanks stay, and its length counts them as they are: "seqNo=sn" and 22
// digits make 30, the whole query for alarms 108. In a GET both the path and the query carry %20.
// An empty path for the states becomes "/".
TEST(Zxesi, OnlyAUrlHasItsBlanksEncoded) {
  const std::string type = " HTTP/1.0\r\nContent-Type: application/x-www-form-urlencoded\r\n";
  const std::string number = "seqNo=sn[0-9]{22}";
  const auto query = [&](const std::string& blank) {
    const std::string time = "[0-9-]{10}" + blank + "[0-9:]{8}";
    return number + "&stationId=12&devId=&startTime=" + time + "&endTime=" + time;
  };
  {
    PortBench port{"ZXESI", kPost, kFiles};
    EXPECT_THAT(Request(port),
                MatchesRegex("POST /state" + type + "Content-Length: 30\r\n\r\n" + number));
    Answer(port, "{}");
    EXPECT_THAT(Request(port),
                MatchesRegex("POST /alarms" + type + "Content-Length: 108\r\n\r\n" + query(" ")));
  }
  PortBench port{"ZXESI", ",,,,,12,,GET,,,,,1,,/all alarms,s,end", kFiles};
  EXPECT_THAT(Request(port), MatchesRegex("GET /\\?" + number + type + "\r\n"));
  Answer(port, "{}");
  EXPECT_THAT(Request(port), MatchesRegex("GET /all%20alarms\\?" + query("%20") + type + "\r\n"));
  EXPECT_THAT(zxesi::build_seqNo_data(), MatchesRegex("\\{\"seqNo\":\"sn[0-9]{22}\"\\}"));
}

TEST(Zxesi, IncompleteElementsAndErrorAnswersWriteNothing) {
  PortBench port{"ZXESI", kPost, kFiles};
  Request(port);
  // Had the 503 been read, the centre's point would be 1. The next answer's -1 is no state either,
  // so the point stays unwritten.
  Answer(port, R"({"center_state":1})", "503 Busy");
  Answer(
      port,
      R"({"center_state":-1,"device_state":[{"deviceId":1001,"state":1},{"deviceId":1002},{"state":0},{"deviceId":7,"state":0}]})");
  EXPECT_EQ(States(port), "-1----");
  Request(port);
  // Only the first row names station, device and code; the station may be text or a number. It has
  // no date, yet its event gets a time.
  Answer(
      port,
      R"({"rows":[{"stationId":"12","devId":1001,"alarmCode":6},{"devId":1001,"alarmCode":5},{"stationId":12,"alarmCode":7}]})");
  EXPECT_EQ(States(port), "-1--1-");
  EXPECT_NE(port.di(4).SoeTime[1].Year + 0, 0);
}

TEST(Zxesi, TheWindowMovesOnlyOverAlarmsThatHaveArrived) {
  PortBench port{"ZXESI", kPost, kFiles};
  const int start = Window(port).first;
  port.close();
  port.run(1s);
  port.open();
  // The closed connection took the request along, so the same window is asked for again. An answer
  // without rows, like the error below, doesn't move it either.
  EXPECT_EQ(Window(port).first, start);
  Answer(port, R"({"error":"database"})");
  const auto [again, end] = Window(port);
  EXPECT_EQ(again, start);
  EXPECT_EQ(Next(port, 0, 25s), "");  // a slow service isn't asked for anything else
  Answer(port, R"({"rows":[]})");
  // After a good answer the next window starts ten minutes before the end of the last, but not
  // more than 60 s before the first start. That limit applies here, the ten minutes at the end of
  // the test.
  EXPECT_EQ(Window(port).first, start - 60);
  port.run(15min);
  // The request just read was never answered, and the driver gives up such a connection after
  // about 30 s.
  port.open();
  const int later = Window(port).second;
  EXPECT_GT(later - end, 15 * 60);
  Answer(port, R"({"rows":[]})");
  EXPECT_EQ(Window(port).first, later - 600);
}

// Two computers without a common clock are enough.
TEST(Zxesi, EachAlarmIsToldOnceWhateverTheServicesClockSays) {
  const struct {
    int behind, set;             // seconds: the service's clock, and this unit's on the way
    const char* date = nullptr;  // in place of a date
  } cases[] = {{300, 0}, {-300, 0}, {300, -300}, {0, 0, "null"}, {0, 0, "\"\""}};
  // The service makes an alarm every 150 s by its own clock and returns those inside the window
  // asked for. Windows overlap, so most alarms come several times. Rows without a date are even
  // identical, and still each alarm must be told once.
  for (const auto& c : cases) {
    PortBench port{"ZXESI", kPost, kFiles};
    const auto [start, end] = Window(port);
    // This ties the running time to the seconds of the day in the first window.
    const double began = TimeEx2() - end;
    int told = 0, due = 0;
    for (int now = end, setAt = end + 900; now < end + 1500;) {
      // The clock is stepped once, after 900 s: the new setAt lies beyond the end of the loop.
      if (now >= setAt) StepTestClock(c.set), setAt = end + 9999;
      const auto [from, to] = Window(port);
      now = static_cast<int>(TimeEx2() - began);
      std::string rows;
      due = 0;
      for (int at = start - c.behind; at <= now - c.behind; at += 150) {
        // What counts as due is what the windows have covered so far, from 60 s before the first
        // start.
        due += at >= start - 60 && at <= to;
        if (at < from || at > to) continue;
        rows += std::string(rows.empty() ? "" : ",") +
                R"({"stationId":12,"devId":1001,"alarmCode":6,"lastCreateTime":)" +
                (c.date != nullptr ? c.date : std::to_string(at)) + "}";
      }
      // This has to be a copy, since the answer overwrites the point.
      const DAY_TIME before = port.di(4).SoeTime[1];
      Answer(port, R"({"rows":[)" + rows + "]}");
      const DAY_TIME& after = port.di(4).SoeTime[1];
      told += before.Min != after.Min || before.Sec != after.Sec;
    }
    EXPECT_GT(due, 5);
    EXPECT_EQ(told, due) << c.behind << " " << c.set << " " << &c - cases;
  }
}

TEST(Zxesi, AnAlarmOfTwoWindowsIsOneEvent) {
  PortBench port{"ZXESI", kPost, kFiles};
  const auto alarm = [&port](const char* created) {
    Window(port);
    // With 1.5 s between the answers, an alarm told a second time would show another time.
    port.run(1500ms);
    Answer(port, R"({"rows":[{"stationId":12,"devId":1001,"alarmCode":6,"lastCreateTime":")" +
                     std::string(created) + "\"}]}");
    const DAY_TIME time = port.di(4).SoeTime[1];
    return (time.Hour * 60 + time.Min) * 60 + time.Sec;
  };
  const int first = alarm("08:00:01");
  EXPECT_GT(first, 0);
  EXPECT_EQ(alarm("08:00:01"), first);
  EXPECT_EQ(alarm("08:00:01"), first);
  EXPECT_GT(alarm("08:00:40"), first);
  EXPECT_TRUE(IsWithoutEnd(0, 4)) << "nothing tells that an alarm has gone";
}

TEST(Zxesi, ATwinThatTakesOverAsksForNothingOld) {
  for (const bool closes : {false, true}) {  // a unit in reserve closes its ports, or leaves them
    PortBench port{"ZXESI", kPost, kFiles};
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
    if (closes) port.close();
    port.run(1h);
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
    port.open();
    // After an hour in reserve the window must be short, and the following one must not reach
    // further back.
    const auto [start, end] = Window(port);
    EXPECT_LE(end - start, 90) << closes;
    Answer(port, R"({"rows":[]})");
    EXPECT_EQ(Window(port).first, start) << closes;
  }
}

// A board without a battery starts in 1970: all alarms of history would come as new ones.
TEST(Zxesi, AClockThatIsSetTakesTheWindowAlong) {
  // If the request is still open, its answer arrives under the new clock. The end of that old
  // window must not become the next start, or the window would span five hours or run backwards.
  for (const bool waits : {false, true}) {  // a request, for its answer
    for (const double hours : {5, -5}) {
      PortBench port{"ZXESI", kPost, kFiles};
      Window(port);
      if (!waits) Answer(port, R"({"rows":[]})");
      StepTestClock(hours * 3600);
      port.run(100ms);
      if (waits) Answer(port, R"({"rows":[]})");
      const auto [start, end] = Window(port);
      EXPECT_LE(start, end) << hours << waits;
      EXPECT_LE(end - start, 90) << hours << waits;
    }
  }
}

TEST(Zxesi, NoRequestIsRepeatedAndAClosedConnectionStarvesNone) {
  PortBench port{{{.protocol = "ZXESI",
                   .settings = ",,,,,12,,,,,0,/state,1,,/alarms,s,end",
                   .link = "80,10.0.0.9,3,0,0.0.0.0,0",
                   .retry = 2}},
                 kFiles};
  Request(port);
  // Despite a retry of 2 the request isn't sent again while its answer is awaited.
  EXPECT_EQ(Next(port, 0, 29s), "");
  Answer(port, "{}");
  EXPECT_EQ(Next(port, 0, 400ms), "");
  port.close();
  port.run(60ms);
  port.open();
  // The turn is kept over the closing: the states have been answered, so the alarms are next.
  EXPECT_THAT(Request(port), StartsWith("POST /alarms"));
  port.run(31s);  // what still came would answer another request
  EXPECT_NE(SioParam[0].OpenFlag, kPortOpen);
}

TEST(Zxesi, TemplatesPlaceThePoints) {
  // The position is the point of the first device. In the first row it is 2: device 0 is point 2,
  // and the line "1001,9" numbers on from 1001, so 1001 is point 3 and 1002 point 4. State 2 reads
  // as 0. The last row's count and code together exceed an int, and its device must still get its
  // point.
  const struct {
    const char *position, *lines, *states;
  } cases[] = {
      {"2", "3,DEVICES\n3,,1001,9\n", "1--10-"},  // the word alone is a device 0
      {"0", "2,DEVICES,1002\n,,1001\n2,ALARM,1001,5,2\n", "01-1--"},
      {"1", "2000000000,ALARM,1,2147483647,2000000000\n1,DEVICES,1001\n", "11----"},
  };
  for (const auto& c : cases) {
    PortBench port{
        "ZXESI", std::string(",,,,,12,,,,,,,") + c.position + ",,,s,end", {{"inf/s.inf", c.lines}}};
    Request(port);
    Answer(
        port,
        R"({"center_state":1,"device_state":[{"deviceId":1001,"state":1},{"deviceId":1002,"state":2}]})");
    EXPECT_EQ(States(port), c.states) << c.lines;
  }
  // Without its template file the driver asks for nothing.
  PortBench missing{"ZXESI", kPost};
  EXPECT_EQ(Request(missing), "");
}

}  // namespace
