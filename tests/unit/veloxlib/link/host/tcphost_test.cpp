// Connections and framing between the front end and its two hosts.
#include <random>

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "device/netcard.h"
#include "link/syncframes.h"
#include "unit/veloxlib/link/host/hostbench.h"

namespace {

struct HostLinks : HostBench {
  TCP_LINK_DEF& link(int host) { return DsDedurizuvu.HostLink[host]; }

  // Control `number`: select and close, as a host sends it and as the driver gets it.
  static std::string Control(int number, bool sum = false) {
    return Frame(53, 3, {0, static_cast<char>(number), 0, 1, 1}, sum);
  }
  static std::string Told(int number) {
    char text[40];
    std::snprintf(text, sizeof text, "control 3 03000000%02X0000000101", number);
    return text;
  }
};

TEST_F(HostLinks, NamesItselfAndReportsOnceTheHostIsKnown) {
  fend().LinkFlag = A;
  start();
  run(0.5);
  ASSERT_TRUE(accept(A));
  run(5);
  std::vector<Message> first;
  EXPECT_TRUE(until([&] {
    for (const Message& m : messages(A)) first.push_back(m);
    return first.size() >= 2;
  }));
  EXPECT_EQ(first.size(), 2U);
  for (const Message& m : first) EXPECT_EQ(m.type, 239);
  announce(A);
  SetYkYtAckData(3, reinterpret_cast<const BYTE*>("\x07\x00\x01"));
  SetYkYtAckData(3, reinterpret_cast<const BYTE*>("\x08\x00\x01"));
  EXPECT_EQ(heard(A, true), (Texts{"239 0 010000", "53 3 070001", "53 3 080001"}));
}

TEST_F(HostLinks, GoodFramesSurviveBadOnes) {
  addPort(3);
  connect();
  const std::string head = Control(1).substr(0, 6);
  struct Case {
    const char* what;
    std::string stream;
    Texts told;
    bool sum = false;
  };
  const std::vector<Case> cases{
      {"half a head before", "\xEB\x90\xEB" + Control(1), {Told(1)}},
      {"cut in the head", head.substr(0, 4) + Control(1), {Told(1)}},
      {"cut in the header", Control(1).substr(0, 8) + Control(2), {Told(2)}},
      {"cut in the data", Control(1).substr(0, 12) + Control(2) + Control(3), {Told(2), Told(3)}},
      {"a long one cut short",
       Frame(133, 3, std::string(8000, 'x')).substr(0, 500) + Control(1) + Control(2),
       {Told(1), Told(2)}},
      {"data that ends like a head", Frame(133, 9, "123456\xEB\x90") + Control(1), {Told(1)}},
      {"too long", head + "\x35\x03\xFD\x3F" + Control(1), {Told(1)}},
      {"unknown type", Frame(99, 3, "12345") + Control(1), {Told(1)}},
      {"right sums", Control(1, true) + Control(2, true), {Told(1), Told(2)}, true},
      {"wrong sum", Control(1) + Control(2, true), {Told(2)}, true},
      {"no room for a sum", Frame(53, 3, "") + Control(2, true), {Told(2)}, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    link(A).VersionFalgByte = c.sum;
    calls.clear();
    send(A, c.stream);
    EXPECT_TRUE(until([&] { return calls.size() >= c.told.size(); }));
    EXPECT_EQ(calls, c.told);
    calls.clear();
    for (char byte : c.stream) {
      send(A, {byte});
      PollAllPort();
    }
    ASSERT_TRUE(until([&] { return calls.size() >= c.told.size(); }));
    EXPECT_EQ(calls.back(), c.told.back());
    heard(A);
  }
}

TEST_F(HostLinks, DamagedMessagesNeverStopTheLink) {
  addPort(3);
  fend().iWuFangPort = 3;
  connect();
  std::mt19937 random(7);
  constexpr int kTypes[] = {21, 27, 44, 53, 61, 80, 130, 131, 133, 134, 135, 240, 244};
  for (int round = 0; round < 2000; ++round) {
    std::string data(random() % 40, '\0');
    for (char& c : data) c = static_cast<char>(random());
    std::string frame = Frame(kTypes[random() % std::size(kTypes)], random() % 5, data);
    for (int i = round % 3; i > 0; --i)
      frame[random() % frame.size()] = static_cast<char>(random());
    send(A, frame.substr(0, random() % 8 == 0 ? random() % frame.size() : frame.npos));
    if (round % 10 == 0) {
      PollAllPort();
      messages(A);
      messages(B);
    }
  }
  // A length that noise has claimed is waited for no longer than this.
  send(A, std::string(16380, '\0') + Frame(21, 0, Words({0, 1})));
  EXPECT_TRUE(until([&] {
    calls.clear();
    send(A, Control(1));
    PollAllPort();
    return !calls.empty() && calls.back() == Told(1);
  }));
}

TEST_F(HostLinks, SumFollowsTheDataWhenTheHostWantsIt) {
  connect();
  link(A).VersionFalgByte = 0x81;
  SetYkYtAckData(3, reinterpret_cast<const BYTE*>("\xFF\x02\x01"));
  EXPECT_EQ(heard(A), Texts{"53 3 FF02010201"});
  EXPECT_EQ(heard(B), Texts{"53 3 FF0201"});
}

TEST_F(HostLinks, SilentHostIsTriedAtItsOtherAddress) {
  Peer second = Peer::At(SOCK_STREAM, "127.0.0.3", DsDedurizuvu.Host_Socket_Port);
  ASSERT_EQ(listen(second.fd(), 4), 0);
  SetText(link(A).TcpIpAddr[1], "127.0.0.3");
  connect();
  run(19);
  send(B, Frame(240, 0, ""));
  PollAllPort();
  run(3);
  for (int host : {A, B}) link_[host].heard();
  EXPECT_TRUE(link_[A].hungUp());
  EXPECT_FALSE(link_[B].hungUp());
  link_[A].close();
  EXPECT_TRUE(until([&] { return link_[A].accept(second); }));
  // And back, when that one goes away too.
  link_[A].close();
  PollAllPort();
  run(2.5);
  EXPECT_TRUE(accept(A));
}

TEST_F(HostLinks, RefusedConnectIsTriedAgain) {
  listener_[A].close();
  start();
  run(5);
  EXPECT_TRUE(accept(B));
  listener_[A] = Peer::At(SOCK_STREAM, kAddress[A], DsDedurizuvu.Host_Socket_Port);
  ASSERT_EQ(listen(listener_[A].fd(), 4), 0);
  run(2.5);
  EXPECT_TRUE(accept(A));
}

TEST_F(HostLinks, MainHostSetsTheClockAndStaysConnected) {
  connect();
  run(0.5);
  DAY_TIME t{};
  StepTestClock(30);
  GetLocalTimeEx(&t);
  StepTestClock(-30);
  const auto time = [&](int month) {
    std::string data;
    for (int word : {+t.Year, month, 0, +t.Day, +t.Hour, +t.Min, +t.Sec, 0})
      (data += static_cast<char>(word)) += static_cast<char>(word >> 8);
    return Frame(44, 0, data);
  };
  const double before = TimeOfDay();
  send(B, time(t.Month));  // not the main host
  send(A, time(13));
  run(1);
  EXPECT_DOUBLE_EQ(TimeOfDay(), before + 1);
  send(A, time(t.Month));
  ASSERT_TRUE(until([&] { return TimeOfDay() != before + 1; }));
  EXPECT_DOUBLE_EQ(TimeOfDay(), before + 30);
  run(1);
  for (int host : {A, B}) EXPECT_EQ(link(host).InitOk, 1);
}

TEST_F(HostLinks, ClockThatIsSetIsNoSilence) {
  connect();
  run(0.5);
  for (const double step : {30.0, -3600.0}) {
    StepTestClock(step);
    run(9);
    for (int host : {A, B}) EXPECT_EQ(link(host).InitOk, 1) << step;
  }
  run(3);
  for (int host : {A, B}) {
    link_[host].heard();
    EXPECT_TRUE(link_[host].hungUp());
  }
}

TEST_F(HostLinks, TwoMainHostsCommandNothing) {
  addPort(3);
  connect();
  send(B, Frame(21, 0, Words({3, 0})));
  ASSERT_TRUE(until([&] { return link(A).Status == 0 && link(B).Status == 0; }));
  send(A, Control(1) + Frame(21, 0, Words({0, 1})) + Control(2));
  ASSERT_TRUE(until([] { return !calls.empty(); }));
  EXPECT_EQ(calls, Texts{Told(2)});
}

TEST_F(HostLinks, WithoutAnAddressNothingConnects) {
  for (int host : {A, B}) SetText(link(host).TcpIpAddr[0], host == A ? "" : "1.2.3.999");
  start();
  run(5);
  EXPECT_EQ(fend().EnableLink, 0);
  EXPECT_EQ(link(A).SocketId, -1);
}

TEST_F(HostLinks, ToolSeesTheFramesOfTheLinkItWatches) {
  static Texts seen;
  seen.clear();
  connect();
  SendNetActiveMsgToHost();
  ToolSink.Message = [](BYTE port, WORD cmd, const void* data, int len, int idx, int) {
    seen.push_back(std::to_string(port) + (cmd == kWatchSent ? " out " : " in ") +
                   std::to_string(idx) + ' ' +
                   Hex({static_cast<const char*>(data), static_cast<std::size_t>(len)}));
  };
  DsDedurizuvu.UdpParam[4].WatchPort[MaxPortNum + B] = 1;
  send(B, Frame(134, 0, "?"));
  PollAllPort();
  EXPECT_TRUE(until([] { return seen.size() >= 2; }));
  EXPECT_EQ(seen, (Texts{"201 in 4 EB90EB90EB908600"
                         "01003F",
                         "201 out 4 EB90EB90EB9086000100"
                         "00"}));
  ToolSink = {};
}

TEST_F(HostLinks, UnitKnowsItselfByAddressOrName) {
  const struct {
    const char* what;
    DWORD own;
    const char* name;
    int unit;
    const char* network;
  } cases[] = {
      {"A, second address", 0x0A000002, "FENDB", 0, "10.0.0.0"},
      {"B, first address", 0xC0A80103, "FENDA", 1, "192.168.1.0"},
      {"by name", 0x0A000009, "FENDA", 0, ""},
      {"by another name", 0x0A000009, "HOSTB", 1, ""},
      {"by the last letter", 0, "STATIONA", 0, ""},
      {"without a name", 0, "", 1, ""},
  };
  const char* set[] = {"192.168.1.2", "10.0.0.2", "192.168.1.3", "10.0.0.3"};
  for (int i = 0; i < 4; ++i) SetText(fend().SetTcpIpAddr[i], set[i]);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    HostIpAddr = {.AllIpAddr = {0x7F000001, c.own}};
    InitFendMsg();
    SetText(fend().Name, c.name);
    FindCurrentFend();
    EXPECT_EQ(fend().FendIdx, c.unit);
    char text[16];
    EXPECT_STREQ(U32ToIPString(text, fend().HostIpAddr[0]), c.network);
  }
  HostIpAddr = {};
}

}  // namespace
