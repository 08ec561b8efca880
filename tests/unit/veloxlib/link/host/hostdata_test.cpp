// What the hosts are told, and what they can ask for.
#include <numeric>

#include "base/time/xtime.h"
#include "link/host/hostdatalog.h"
#include "route/commands.h"
#include "unit/veloxlib/link/host/hostbench.h"

namespace {

// The setters write straight into the point tables and the event queues. Nothing goes to a host
// until run() or a direct call of a send function picks the changes up.
struct HostData : HostBench {
  HostData() {
    fend().SendTxdDataFlag[0] = 1;
    SendRtuChangeDataToHost();  // what an earlier test has left goes nowhere
  }

  // On the wire this time reads C8 01 1E 14 0A 02: 456 ms as 0x01C8 with the low byte first, then
  // 30 s, 20 min, 10 h and day 2. The long form adds 03 18 for March and the year 24.
  static DAY_TIME Time() {
    return {.Year = 2024, .Month = 3, .Day = 2, .Hour = 10, .Min = 20, .Sec = 30, .mSec = 456};
  }
  static void SetAnalog(int port, int point, float value) {
    AI_DEF ai{};
    ai.EuValue = value;
    EXPECT_EQ(SetPntMsg(port, point, &ai, PNT_AI, PNT_EU_VALUE), 1);
  }
  static void SetDigital(int port, int point, BYTE status) {
    DI_DEF di{};
    di.Status = status;
    di.DiState = 1;
    EXPECT_EQ(SetPntMsg(port, point, &di, PNT_DI, PNT_STATUS), 1);
  }
  static void SetCounter(int port, int point, float value) {
    PI_DEF pi{};
    pi.EuValue = value;
    EXPECT_EQ(SetPntMsg(port, point, &pi, PNT_PI, PNT_EU_VALUE), 1);
  }
  static SOE_DEF Event(int point, BYTE status) {
    SOE_DEF event{};
    event.iPntNo = point;
    event.bStatus = status;
    event.SoeTime = Time();
    return event;
  }
  // The steps of one transfer of all points, each with what it sent.
  std::vector<Texts> transfer() {
    std::vector<Texts> steps;
    // The call sets the state to 0 after the last step; the limit of 100 steps ends the loop if
    // that never happens.
    for (BYTE state = 1; state != 0 && steps.size() < 100;) {
      SendPortAllDataToHost(&state);
      steps.push_back(heard(A));
    }
    return steps;
  }
  std::string today() const {
    DAY_TIME t{};
    GetLocalTimeEx(&t);
    char text[9];
    std::snprintf(text, sizeof text, "%04d%02d%02d", t.Year, t.Month, t.Day);
    return text;
  }
};

TEST_F(HostData, ChangesTakeTheFormThatIsConfigured) {
  addPort(3, {.ai = 8, .di = 8, .pi = 8});
  connect();
  // After a two-byte point number, 300 (0x12C) goes out as 2C01 in 16 bits, 2C010000 in 32 bits,
  // or 00009643 as a float (0x43960000). The message type tells the host which form it is: 49, 69
  // and 54 for analog points, 51 and 55 for counters.
  const struct {
    int ai, pi;
    Texts messages;
  } cases[] = {
      {1, 1, {"49 3 02002C01", "50 3 040001", "51 3 06002C010000"}},
      {2, 2, {"55 3 060000009643", "69 3 02002C010000", "50 3 040001"}},
      {3, 1, {"54 3 020000009643", "50 3 040001", "51 3 06002C010000"}},
  };
  for (const auto& c : cases) {
    // Back to zero and flushed, so that each round has real changes to report and none left over
    // from the round before.
    SetAnalog(3, 2, 0);
    SetDigital(3, 4, 0);
    SetCounter(3, 6, 0);
    run(0.5);
    heard(A);
    heard(B);
    fend().iSendAiMode = c.ai;
    fend().iSendPiMode = c.pi;
    SetAnalog(3, 2, 300);
    SetDigital(3, 4, 1);
    SetCounter(3, 6, 300);
    run(0.5);
    EXPECT_EQ(heard(A), c.messages);
    EXPECT_EQ(heard(B), c.messages);
  }
}

TEST_F(HostData, EventsReachHostsAndDailyFiles) {
  addPort(3);
  connect();
  const SOE_DEF on = Event(5, 1), off = Event(6, 0);
  SOA_DEF analog{.iPntNo = 5, .fValue = 1.5F};
  analog.SoaTime = Time();
  SetSoeData(3, &on);
  SetSoeData(3, &off);
  SetSoeData_EX(3, &on);
  SetSoaData_EX(3, &analog);
  SendWuFangDataToHost(3, reinterpret_cast<const BYTE*>("\x03\0\x05\0\x01\0\0\0"));
  run(0.5);
  // Two plain events share one message of 9 bytes each, while the long form (type 81) takes 11
  // with month and year. In type 71 the point has four bytes and 1.5 follows as 0000C03F.
  EXPECT_EQ(heard(A),
            (Texts{"52 3 050001C8011E140A02060000C8011E140A02", "62 3 0300050001000000",
                   "71 3 050000000000C03FC8011E140A020318", "81 3 050001C8011E140A020318"}));
  // File names and lines count from 1, so port 3 and point 5 appear as 004 and 006.
  EXPECT_EQ(read("opt/app/log/port004_soe" + today() + ".txt"),
            "SOE[004 D 006] 2024-03-02 10:20:30.456 [1 合]\n"
            "SOE[004 D 007] 2024-03-02 10:20:30.456 [0 分]\n");
  EXPECT_EQ(read("opt/app/log/port004_soeext" + today() + ".txt"),
            "SOEEXT[004 D 006] 2024-03-02 10:20:30.456 [1 合]\n");
  const std::string sent = read("opt/app/log/send_" + today() + ".txt");
  EXPECT_NE(sent.find(": SendDataToHostSendBuf\n\xEB\x90\xEB\x90\xEB\x90"), sent.npos);
  EXPECT_EQ(std::filesystem::status(root_ / "opt/app/log").permissions(),
            std::filesystem::perms{0755});
}

TEST_F(HostData, DailyFilesKeepWithinTheLogLimit) {
  addPort(3);
  const int before = dbglogfilesize;
  dbglogfilesize = 2000;
  const SOE_DEF event = Event(5, 1);
  for (int i = 0; i < 100; ++i) {
    SetSoeData(3, &event);
    // Writing after each event makes the limit apply to every line rather than to one large batch.
    WriteHostLogs();
  }
  dbglogfilesize = before;
  const std::size_t size = read("opt/app/log/port004_soe" + today() + ".txt").size();
  // A line has 47 bytes, so 100 events would make 4700. The file may pass the limit by the line
  // that crosses it, for example with 43 lines or 2021 bytes.
  EXPECT_GE(size, 2000U);
  EXPECT_LT(size, 2100U);
}

TEST_F(HostData, TheOldestDailyFilesGoWhenAllPassTheLimit) {
  addPort(3);
  AdvanceTestClock(61);
  // Five log files of 1000 bytes exceed 2500, so three have to go. Age comes from the date in the
  // name, whatever the kind of log; the notes file is the oldest but isn't one of the logs, and
  // stays.
  const std::pair<std::string, bool> files[] = {
      {"port001_soeext20191231.txt", false}, {"send_20200101.txt", false},
      {"port004_soe20200102.txt", false},    {"port004_soe20200103.txt", true},
      {"send_" + today() + ".txt", true},    {"notes_20180101.txt", true}};
  const auto folder = root_ / "opt/app/log";
  std::filesystem::create_directories(folder);
  for (const auto& file : files) std::ofstream(folder / file.first) << std::string(1000, 'x');
  const int before = dbglogfilesize.exchange(2500);
  const SOE_DEF event = Event(5, 1);
  SetSoeData(3, &event);
  WriteHostLogs();
  dbglogfilesize = before;
  for (const auto& [name, stays] : files)
    EXPECT_EQ(std::filesystem::exists(folder / name), stays) << name;
}

TEST_F(HostData, UnitWithoutTheRightDropsItsChanges) {
  addPort(3, {.di = 8});
  connect();
  // While the flag is 0 a changed point is taken off the list without being sent, so it doesn't
  // turn up once the flag is back.
  fend().SendTxdDataFlag[0] = 0;
  SetDigital(3, 1, 1);
  run(2);
  EXPECT_EQ(heard(A), Texts{});
  fend().SendTxdDataFlag[0] = 1;
  run(0.5);
  EXPECT_EQ(heard(A), Texts{}) << "the twin may have told a newer state meanwhile";
}

// In reserve they are the twin's to tell, as long as it lives.
TEST_F(HostData, EventsOutliveTheLossOfTheRight) {
  addPort(3, {.di = 8});
  connect();
  // Point 5 was queued while this unit still had the right, so it is kept. Point 6 came up in
  // reserve before the twin's last sending and counts as told. Point 7 came after that sending and
  // nobody has told it, so it goes out together with point 8.
  const SOE_DEF before = Event(5, 1), meanwhile = Event(6, 1), behind = Event(7, 1),
                newer = Event(8, 1);
  SetSoeData(3, &before);
  fend().SendTxdDataFlag[0] = 0;
  run(1);
  SetSoeData(3, &meanwhile);
  run(2);
  TwinSentAt = TimeEx2();
  SetSoeData(3, &behind);
  run(8);
  EXPECT_EQ(heard(A), Texts{});
  fend().SendTxdDataFlag[0] = 1;
  SetSoeData(3, &newer);
  run(0.5);
  EXPECT_EQ(heard(A), Texts{"52 3 050001C8011E140A02070001C8011E140A02080001C8011E140A02"});
}

// Nothing is lost in a flood, also for a host that takes its time; and that one keeps the
// other host waiting for nothing.
TEST_F(HostData, FloodReachesEveryHostWhole) {
  const int small = 4096;
  // Accepted sockets take over the listener's buffer size, so it has to be set before the front
  // end connects.
  setsockopt(listener_[B].fd(), SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
  constexpr int kPoints = 10000, kEvents = 20000;
  addPort(3, {.ai = kPoints, .di = 8});
  connect();
  for (int i = 0; i < kPoints; ++i) SetAnalog(3, i, static_cast<float>(i + 1));
  for (int i = 0; i < kEvents; ++i) {
    const SOE_DEF event = Event(i, 1);
    SetSoeData_EX(3, &event);
    SendWuFangDataToHost(3, reinterpret_cast<const BYTE*>("12345678"));
  }
  run(0.5);

  std::map<int, std::size_t> bytes[2];
  const auto whole = [&](int host) {
    for (const Message& m : messages(host)) bytes[host][m.type] += m.data.size();
    // The bytes are added up per type because the split into messages is free: 6 bytes for an
    // analog value, 11 for a long event, 8 for an interlock entry.
    return bytes[host][69] == kPoints * 6 && bytes[host][81] == kEvents * 11 &&
           bytes[host][62] == kEvents * 8;
  };
  EXPECT_TRUE(until([&] { return whole(A); }));
  // B hasn't read anything yet, and still A has received all of its data.
  EXPECT_TRUE(IsHostDataWaiting(B));
  EXPECT_TRUE(until([&] { return whole(B); }));
  EXPECT_EQ(DsDedurizuvu.HostLink[B].InitOk, 1);
}

TEST_F(HostData, HostThatTakesNothingIsLeftAfterAMinute) {
  const int small = 4096;
  setsockopt(listener_[B].fd(), SOL_SOCKET, SO_RCVBUF, &small, sizeof small);
  addPort(3);
  connect();
  // 200000 events of 11 bytes are more than 2 MB per host, far beyond B's small receive buffer, so
  // a queue is sure to remain.
  for (int i = 0; i < 200000; ++i) {
    const SOE_DEF event = Event(i, 1);
    SetSoeData_EX(3, &event);
  }
  SendRtuChangeDataToHost();
  // A reads its share to the end, so that B alone is left with a queue.
  ASSERT_TRUE(until([&] {
    messages(A);
    return !IsHostDataWaiting(A);
  }));
  int passes = 0;
  // Time is measured in polls here, as the test clock isn't moved. The cap of 7000 keeps the loop
  // finite if B is never dropped.
  while (DsDedurizuvu.HostLink[B].InitOk == 1 && passes < 7000) {
    PollAllPort();
    ++passes;
  }
  EXPECT_GT(passes, 5000);
  EXPECT_LT(passes, 7000);
  EXPECT_EQ(DsDedurizuvu.HostLink[A].InitOk, 1);
}

TEST_F(HostData, TransferSendsRunsOfValidPoints) {
  // Port 2 is silent and port 5 only forwards, so neither is sent. Port 4 appears under its host
  // number, 9.
  addPort(2, {.ai = 3}).Status = 0;
  constexpr int kPoints = 9000;
  addPort(3, {.ai = kPoints, .di = 3, .pi = 1});
  addPort(4, {.di = 2}).SendHostPort = 9;
  AddPort(5, PORT_FORWARDING, {.ai = 1});
  SioParam[5].Status = 1;
  connect();
  // Point 2 has never had a value, which splits the analog points in two runs: one starts at 0
  // with the values 1 and 2, the other at 3 with the value 4.
  for (int point : {0, 1, 3}) SetAnalog(3, point, static_cast<float>(point + 1));
  SetDigital(3, 2, 1);
  SetCounter(3, 0, 7);
  SetDigital(4, 0, 1);
  run(0.5);
  heard(A);

  fend().SendTxdDataFlag[0] = 0;
  BYTE state = 1;
  SendPortAllDataToHost(&state);
  // Without the right to send, even a requested transfer stays silent.
  EXPECT_EQ(heard(A), Texts{});
  fend().SendTxdDataFlag[0] = 1;
  EXPECT_EQ(transfer(), (std::vector<Texts>{{"70 3 00000100000002000000", "70 3 030004000000",
                                             "65 3 020001", "66 3 000007000000", "65 9 000001"}}));
  fend().iSendPiMode = 2;
  EXPECT_THAT(transfer()[0], ::testing::Contains("55 3 00000000E040"));
  fend().iSendPiMode = 1;

  // A step sends no more than the line takes. A port that falls silent half way doesn't cut the
  // next one's points short.
  fend().iSendAiMode = 1;
  for (int point = 0; point < kPoints; ++point) SetAnalog(3, point, 1);
  run(0.5);
  heard(A);
  state = 1;
  SendPortAllDataToHost(&state);
  // Still 1: 9000 points don't fit in one step, so the transfer stops within port 3 and has to be
  // continued.
  EXPECT_EQ(state, 1);
  SioParam[3].Status = 0;
  SetAnalog(2, 0, 5);
  SioParam[2].Status = 0;
  heard(A);
  EXPECT_EQ(transfer(), (std::vector<Texts>{{"65 9 000001"}}));
}

// A host that comes back while a pair works on its second line hears the points it knows.
TEST_F(HostData, TransferNamesAPairByItsMaster) {
  addPort(2);
  addPort(3, {.di = 1});
  for (int port : {2, 3}) {
    // Port 3 is the master and holds the points, while the line in use is 2. Both the data and the
    // status have to carry the number 3.
    SioParam[port].MasterPort = 3;
    SioParam[port].SlavePort = SioParam[port].CurrentPort = 2;
  }
  connect();
  SetDigital(3, 0, 1);
  run(0.5);
  heard(A);
  EXPECT_EQ(transfer(), (std::vector<Texts>{{"65 3 000001"}}));
  heard(A, true);
  SendPortStatusToHost(1);
  EXPECT_EQ(heard(A, true), Texts{"132 0 0301"});
}

TEST_F(HostData, HostThatComesBackGetsAllDataAgain) {
  constexpr std::size_t kPoints = 8000;
  addPort(3, {.ai = kPoints});
  for (int i = 0; i < 8000; ++i) SetAnalog(3, i, static_cast<float>(i + 1));
  connect();
  const auto gets_all = [&](int seconds) {
    std::size_t points = 0;
    for (int second = 0; second < seconds && points < kPoints; ++second) {
      // Both hosts send a message each second, so that neither link falls silent while the data is
      // awaited.
      for (int host : {A, B}) deliver(host, Frame(240, 0, ""));
      run(1);
      for (const Message& m : messages(A))
        if (m.type == 70) points += (m.data.size() - 2) / 4;
      messages(B);
    }
    return points == kPoints;
  };
  const auto comes_back = [&] {
    link_[A].close();
    link_[A] = Peer();
    // The front end has to notice the cut first; otherwise the wait for InitOk to become 1 would
    // be met by the old connection.
    ASSERT_TRUE(until([] { return DsDedurizuvu.HostLink[A].InitOk == 0; }));
    run(2.5);
    ASSERT_TRUE(accept(A));
    messages(A);  // those before
    ASSERT_TRUE(until([] { return DsDedurizuvu.HostLink[A].InitOk == 1; }));
    announce(A);
  };
  fend().SendTxdDataFlag[0] = 0;
  run(4);
  fend().SendTxdDataFlag[0] = 1;
  EXPECT_TRUE(gets_all(8)) << "a start beside a twin";
  run(10);
  comes_back();
  EXPECT_TRUE(gets_all(2)) << "nobody has told it what changed while its link was cut";
  comes_back();
  // The count starts anew with each call. As the next one still finds all 8000 points, the
  // transfer can't have been partly sent during these three seconds.
  EXPECT_FALSE(gets_all(3)) << "a link that comes and goes doesn't load the other host";
  EXPECT_TRUE(gets_all(8));

  // A unit that has been in reserve owes the host a full transfer once it leads again, even though
  // the link never broke.
  fend().SendTxdDataFlag[0] = 0;
  run(1);
  fend().SendTxdDataFlag[0] = 1;
  EXPECT_TRUE(gets_all(12)) << "it knows what the twin has told until now";
}

TEST_F(HostData, PortStatusTellsWhichLinesAreAlive) {
  // 2 and 3 are a pair that works on 3; 4 has no driver; 5 is silent.
  addPort(2, {.di = 1});
  addPort(3);
  addPort(4, {}, 1);
  addPort(5, {.di = 1});
  for (int port : {2, 3}) {
    SioParam[port].MasterPort = 2;
    SioParam[port].SlavePort = SioParam[port].CurrentPort = 3;
  }
  SetDigital(2, 0, 1);
  SetDigital(5, 0, 1);
  connect();
  const auto status = [&] {
    Texts found;
    for (const std::string& text : heard(A, true))
      if (text.starts_with("132")) found.push_back(text);
    return found;
  };
  SendPortStatusToHost(1);
  // The data is a list of port and state pairs: 2 is alive, 5 is alive. Port 3 is covered by its
  // pair, and port 4 is left out.
  EXPECT_EQ(status(), Texts{"132 0 02010501"});

  AdvanceTestClock(119);
  SioParam[3].dLineCommTime = TimeEx2();
  // With 0 the status goes out only if something has changed, with 1 in any case. After 119
  // seconds no line has run out yet.
  SendPortStatusToHost(0);
  EXPECT_EQ(status(), Texts{});
  AdvanceTestClock(1);
  SendPortStatusToHost(0);
  EXPECT_EQ(status(), Texts{"132 0 02010500"});
  DI_DEF di{};
  EXPECT_EQ(GetPntMsg(5, 0, &di, PNT_DI, PNT_STATE), 1);
  // The points of a dead port lose their valid state, while those of the living pair keep it.
  EXPECT_EQ(di.DiState, 0);
  EXPECT_EQ(GetPntMsg(2, 0, &di, PNT_DI, PNT_STATE), 1);
  EXPECT_EQ(di.DiState, 1);

  AdvanceTestClock(120);  // both lines of the pair at once
  SendPortStatusToHost(0);
  EXPECT_EQ(SioParam[2].Status, 0);
  EXPECT_EQ(status(), Texts{"132 0 02000500"});
  SioParam[2].Status = SioParam[3].Status = 1;
  fend().SendTxdDataFlag[0] = 0;
  SendPortStatusToHost(1);
  // Setting Status back to 1 doesn't help, since the last communication is still too old. A forced
  // status also goes out without the right to send data.
  EXPECT_EQ(status(), Texts{"132 0 02000500"});
}

TEST_F(HostData, TimeGoesUpOnlyWhenThisUnitLeads) {
  connect();
  SendSystemTimeToHost();
  EXPECT_EQ(heard(A), Texts{});
  DsDedurizuvu.SystemTimeMode = 2;
  SendSystemTimeToHost();
  DAY_TIME t{};
  GetLocalTimeEx(&t);
  std::string data;
  // The unary plus makes every field an int, so that the list has a single element type. Each
  // value then goes out as two bytes, low byte first.
  for (int word : {+t.Year, +t.Month, +t.WeekDay, +t.Day, +t.Hour, +t.Min, +t.Sec, +t.mSec})
    (data += static_cast<char>(word)) += static_cast<char>(word >> 8);
  EXPECT_EQ(heard(A), Texts{"44 0 " + Hex(data)});
}

TEST_F(HostData, CommandsReachTheDriverOfTheirPort) {
  // The station's numbers start at 2. Ports 4 and 5 are two channels to one device, 5 in
  // use; 6 and 7 too, and they get every command both; 7's driver counts from 0.
  fend().iPortOffset = 1;
  for (int port = 2; port < 8; ++port) addPort(port).SendHostPort = port + 1;
  SioParam[7].ProtocolIdx = 3;
  for (int port = 4; port < 8; ++port) {
    SioParam[port].DoubleChannelFlag = 1;
    SioParam[port].YkDoubleChannelFlag = port > 5;
    // The exclusive or with 1 pairs 4 with 5 and 6 with 7.
    SioParam[port].InterChannel = static_cast<BYTE>(port ^ 1);
    SioParam[port].CurrentChannel = port < 6 ? 5 : 6;
    SioParam[port].SendHostPort = port < 6 ? 5 : 7;
  }
  // Interlock commands for any port go to the driver of port 2, with the host's port number in the
  // data changed to the local one: 4 becomes 3.
  fend().iWuFangPort = 2;
  connect();

  using std::string_literals::operator""s;
  const std::string on = "\0\x07\x01\x01\x01"s, point = "12345678";
  const std::string asked = "\x04\0\x07\0\x01\0\0\0"s;
  // Calls are what the drivers received, answers what host A was told. The control 00 0701 01 01
  // reaches port 3 as port 3 and point 0x0107, each in four bytes, then the step and the
  // operation. Refused controls are answered with a final 0 and refused interlocks with FF, while
  // data of a wrong length gets no answer at all.
  const struct {
    const char* what;
    int type, port;
    std::string data;
    Texts calls, answers;
  } cases[] = {
      {"control", 53, 4, on, {"control 3 03000000070100000101"}, {}},
      {"control of 7 bytes", 53, 4, on + "\0\0"s, {"control 3 03000000070100000101"}, {}},
      {"channel in use", 53, 5, on, {"control 5 05000000070100000101"}, {}},
      {"by the other channel", 53, 6, on, {"control 5 05000000070100000101"}, {}},
      {"both channels",
       53,
       7,
       on,
       {"control 6 06000000070100000101", "control 7 07000000060100000101"},
       {}},
      {"no such port", 53, 99, on, {}, {"53 99 070100"}},
      {"no such step", 53, 4, "\0\x07\0\x0B\x01"s, {}, {"53 4 070000"}},
      {"no such operation", 53, 4, "\0\x07\0\x01\x03"s, {}, {"53 4 070000"}},
      {"odd length", 53, 4, "\0\x07\0\x01\x01\0"s, {}, {}},
      {"empty", 53, 4, "", {}, {"53 4 000000"}},
      {"set points", 133, 4, point + point, {"set point 3 " + Hex(point + point)}, {}},
      {"odd set points", 133, 4, "1234567", {}, {}},
      {"outputs", 135, 7, "12345", {"output 6 3132333435", "output 7 3132333435"}, {}},
      {"interlock", 61, 4, asked, {"interlock 2 0300070001000000"}, {}},
      {"no such action", 61, 4, "\x04\0\x07\0\x06\0\0\0"s, {}, {"62 4 04000700FF000000"}},
      {"interlock of no port", 61, 9, "\x09\0\x07\0\x01\0\0\0"s, {}, {"62 9 09000700FF000000"}},
      {"query", 134, 0, "?", {}, {"134 0 00"}},
      {"of no concern", 80, 4, on, {}, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    calls.clear();
    deliver(A, Frame(c.type, c.port, c.data));
    run(0.5);
    EXPECT_EQ(calls, c.calls);
    EXPECT_EQ(heard(A), c.answers);
  }
  // A control keeps its number when the channel changes over.
  SioParam[6].CurrentChannel = SioParam[7].CurrentChannel = 7;
  calls.clear();
  deliver(A, Frame(53, 7, on));
  // The channel in use is served first, so the order turns round, but port 7 still gets 0x0106 and
  // port 6 still 0x0107.
  EXPECT_EQ(calls, (Texts{"control 7 07000000060100000101", "control 6 06000000070100000101"}));
  // The driver of port 7 reports its own number 0x106, and the host has to hear 0x107 again.
  YKYT_PARAM done{1, 0x106, 1, 1};
  SendYkYtCommand2(7, &done);
  EXPECT_EQ(heard(A), Texts{"53 7 070101"});

  fend().SendTxdDataFlag[0] = 0;
  calls.clear();
  // A unit in reserve neither carries out commands nor answers them, not even to refuse.
  deliver(A, Frame(53, 4, on) + Frame(133, 4, point) + Frame(135, 4, "12345"));
  EXPECT_EQ(calls, Texts{});
  EXPECT_EQ(heard(A), Texts{});
}

// A trip is told once, so a host that is away mustn't miss it. But most events have no month.
TEST_F(HostData, EventsWaitForTheirHost) {
  addPort(3);
  connect();
  const auto tell = [&](int point) {
    const SOE_DEF event = Event(point, 1);
    SetSoeData(3, &event);
    run(0.5);
  };
  const auto leave = [&] {
    link_[A].close();
    // The listener goes too, so that the front end's attempts to reconnect fail while the host is
    // away.
    listener_[A].close();
    run(0.5);
  };
  const auto comeBack = [&] {
    listener_[A] = Peer::At(SOCK_STREAM, kAddress[A], DsDedurizuvu.Host_Socket_Port);
    ASSERT_EQ(listen(listener_[A].fd(), 4), 0);
    run(2.5);
    ASSERT_TRUE(accept(A));
    run(0.5);
    announce(A);
    run(0.5);
  };
  const auto told = [](int point) { return "52 3 " + Hex({char(point), 0}) + "01C8011E140A02"; };
  leave();
  tell(1);
  AdvanceTestClock(6 * 86400);
  tell(2);
  // Point 1 is now 7.5 days old and is no longer told; point 2, at 1.5 days, still is.
  AdvanceTestClock(1.5 * 86400);
  comeBack();
  EXPECT_EQ(heard(A), Texts{told(2)});
  tell(3);
  EXPECT_EQ(heard(A), Texts{told(3)});

  leave();
  // That makes 1001 events, one more than are kept for an absent host. The oldest, point 4, has to
  // give way, and the 1000 of point 5 arrive.
  for (int i = 0; i <= 1000; ++i) tell(i == 0 ? 4 : 5);
  comeBack();
  EXPECT_EQ(heard(A), Texts(1000, told(5)));
}

// It takes no message without one, and its datagram, which says so, may come later.
TEST_F(HostData, AHostThatIsBackGetsItsEventsWithCheckSums) {
  addPort(3);
  connect();
  link_[A].close();
  run(0.5);
  const SOE_DEF event = Event(1, 1);
  SetSoeData(3, &event);
  run(2.5);
  ASSERT_TRUE(accept(A));
  // The check sum on this frame is the front end's first hint that the host expects one as well.
  send(A, Frame(21, 0, Words({0, 1}), true));
  ASSERT_TRUE(until([] { return DsDedurizuvu.HostLink[A].RevHostStatusMsg == 1; }));
  run(0.5);
  // The data bytes add up to 1 + 1 + 200 + 1 + 30 + 20 + 10 + 2 = 265, or 0x0109, which is
  // appended as 09 01.
  EXPECT_EQ(heard(A), Texts{"52 3 010001C8011E140A020901"});
}

}  // namespace
