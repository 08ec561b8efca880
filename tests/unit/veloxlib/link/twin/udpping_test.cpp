// Which of two front ends sends. The test is the twin, and the hosts.
#include "link/twin/udpping.h"

#include "device/netcard.h"
#include "point/known.h"
#include "point/pointimage.h"
#include "unit/veloxlib/link/host/hostbench.h"

namespace {

struct Ping : HostBench {
  static constexpr const char* kTwin = "127.0.0.5";
  static constexpr DWORD kTwinAddress = 0x7F000005;
  enum { kSends = 4, kMakeA = 0x10, kMakeB = 0x20, kFrontEnd = 1, kHost = 2 };

  Ping() {
    UdpPingClose();
    DsDedurizuvu.gUdpPingReadPort = Peer::FreePort(SOCK_DGRAM);
    DsDedurizuvu.gUdpPingWritePort = Peer::FreePort(SOCK_DGRAM);
    HostIpAddr = {.AllIpAddr = {0x7F000001}};
  }
  ~Ping() override {
    UdpPingClose();
    HostIpAddr = {};
  }

  // This unit is A or B, and has listened for a moment.
  void begin(int unit, bool twin = true) {
    own = unit;
    SetText(fend().SetTcpIpAddr[2 * unit], "127.0.0.1");
    if (twin) SetText(fend().SetTcpIpAddr[2 - 2 * unit], kTwin);
    InitHostWSAStartup();
    ASSERT_EQ(fend().FendIdx, unit);
    fend().SendTxdDataFlag[0] = fend().SendTxdDataFlag[1] = 0;
    UdpPingTimer();
    twin_ = Peer::At(SOCK_DGRAM, kTwin, DsDedurizuvu.gUdpPingReadPort);
  }
  void wait(double seconds) {
    for (int i = 0; i < seconds * 2; ++i) {
      AdvanceTestClock(0.5);
      UdpPingTimer();
    }
  }
  static std::string Datagram(int kind, int number, DWORD status) {
    std::string bytes(96, 'x');
    bytes += static_cast<char>(kind);
    bytes += static_cast<char>(number);
    bytes += std::string(9, '\0');
    for (int i = 0; i < 4; ++i) bytes += static_cast<char>(status >> (8 * i));
    return bytes + std::string(8, '\0');
  }
  void hear(const std::string& bytes, DWORD from = kTwinAddress) {
    UdpPingReaddata(from, reinterpret_cast<const BYTE*>(bytes.data()),
                    static_cast<int>(bytes.size()));
  }
  void hearTwin(DWORD status) { hear(Datagram(kFrontEnd, 1 - own, status)); }
  bool sends() { return GetFendTxdFlag() != 0; }
  // The status in the last ping that the twin got.
  int lastStatus() {
    const std::string& all = twin_.heard();
    return all.size() < 119 ? -1 : static_cast<BYTE>(all[all.size() - 12]);
  }

  int own = 0;
  Peer twin_;
};

TEST_F(Ping, CarriesWhoWeAreAndWhetherWeSend) {
  Peer host = Peer::At(SOCK_DGRAM, kAddress[A], DsDedurizuvu.gUdpPingWritePort);
  dSendPingTime = 1.5;
  begin(1);
  wait(4);
  EXPECT_TRUE(sends());
  const std::string ping = twin_.heard();
  ASSERT_EQ(ping.size(), 119U);
  EXPECT_STREQ(ping.c_str() + 32, "FENDB");
  EXPECT_EQ(Hex(ping.substr(96)),
            "01"
            "0100"
            "0000007F"
            "0100007F"
            "04000300"
            "000000000000F83F");
  EXPECT_EQ(host.heard(), ping.substr(0, 111));
}

TEST_F(Ping, RightFollowsTheRule) {
  const struct {
    const char* what;
    int own;
    bool sends;
    DWORD twin;
    bool then;
  } cases[] = {
      {"A and a silent twin", 0, false, 0, true},
      {"A and a sending twin", 0, false, kSends, false},
      {"both send: A goes on", 0, true, kSends, true},
      {"both send: B stops", 1, true, kSends, false},
      {"neither sends: B leaves it to A", 1, false, 0, false},
      {"B sends and A doesn't", 1, true, 0, true},
      {"A is told to stop", 0, true, kMakeB, false},
      {"B is told to send", 1, false, kSends | kMakeB, true},
      {"B is told to stop", 1, true, kMakeA, false},
      {"both orders are none", 1, true, kSends | kMakeA | kMakeB, false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    for (auto& text : fend().SetTcpIpAddr) SetText(text, "");
    begin(c.own);
    fend().SendTxdDataFlag[c.own] = c.sends;
    hearTwin(c.twin);
    EXPECT_EQ(sends(), c.then);
  }
}

TEST_F(Ping, StandbyTakesOverAfterTenSecondsOfSilence) {
  begin(1);
  for (int i = 0; i < 10; ++i) {
    wait(3);
    hearTwin(kSends);
  }
  EXPECT_FALSE(sends());
  wait(10);
  EXPECT_FALSE(sends());
  wait(4);
  EXPECT_TRUE(sends());
  hearTwin(kSends);  // the line is back, and A never stopped
  EXPECT_FALSE(sends());
}

// One that begins anew pings before it sends, and has told nothing of what came meanwhile. A gets
// the right from such a twin. B leaves it to A, which ends again before it has said more.
TEST_F(Ping, OnlyATwinThatSendsHasToldTheHosts) {
  addPort(3);
  for (const int unit : {0, 1}) {
    SCOPED_TRACE(unit == 0 ? "A" : "B");
    for (auto& text : fend().SetTcpIpAddr) SetText(text, "");
    begin(unit);
    connect();
    fend().FendIdx = unit;
    SOE_DEF event{.bStatus = 1};
    const auto happens = [&](int point) {
      event.iPntNo = point;
      SetSoeData(3, &event);
      wait(2);
    };
    hearTwin(kSends);
    happens(1);
    hearTwin(kSends);
    happens(2);
    hearTwin(0);
    if (unit == 1) {
      EXPECT_FALSE(sends());
      wait(14);
    }
    ASSERT_TRUE(sends());
    run(0.5);
    Texts events = heard(A);
    std::erase_if(events, [](const std::string& text) { return !text.starts_with("52 "); });
    EXPECT_EQ(events, Texts{"52 3 020001000000000000"});
  }
}

// The twin wasn't silent for so long, and if it is from now on, this unit still takes over.
TEST_F(Ping, AHaltOfThisUnitIsNoSilence) {
  begin(1);
  for (const double halt : {15.0, 100.0}) {
    SCOPED_TRACE(halt);
    hearTwin(kSends);
    AdvanceTestClock(halt);
    wait(9);
    EXPECT_FALSE(sends());
    wait(5);
    EXPECT_TRUE(sends());
  }
}

// What has come in for it meanwhile is as old as the halt.
TEST_F(Ping, SenderThatHasHaltedAsksWhetherTheTwinHasTakenOver) {
  const struct {
    const char* what;
    double before, halt;
    bool twin, sends;
    DWORD says;
    bool then;
  } cases[] = {
      {"a short halt", 4, 6, true, true, 0, true},
      {"the twin has taken over", 4, 12, true, false, 4, false},
      {"the twin hasn't", 4, 12, true, false, 0, true},
      {"it was off before", 14, 12, true, true, 0, true},
      {"there is none", 4, 12, false, true, 0, true},
  };
  for (const auto& c : cases)
    for (const bool withinPass : {false, true}) {
      SCOPED_TRACE(c.what);
      for (auto& text : fend().SetTcpIpAddr) SetText(text, "");
      UdpPingClose();
      begin(0, c.twin);
      wait(c.before);
      ASSERT_TRUE(sends());
      AdvanceTestClock(c.halt);
      withinPass ? UdpPingTimer() : PollAllPort();
      EXPECT_EQ(sends(), c.sends);
      UdpPingTimer();
      if (c.twin) hearTwin(c.says);
      EXPECT_EQ(sends(), c.then);
      wait(4);
      PollAllPort();
      EXPECT_EQ(sends(), c.then);
    }
}

TEST_F(Ping, SenderThatHasHaltedLeavesThePlantToTheTwinThatItHearsFirst) {
  for (const int unit : {0, 1}) {
    SCOPED_TRACE(unit);
    for (auto& text : fend().SetTcpIpAddr) SetText(text, "");
    UdpPingClose();
    begin(unit);
    wait(4);
    ASSERT_TRUE(sends());
    AdvanceTestClock(12);
    hearTwin(kSends);
    EXPECT_FALSE(sends());
    EXPECT_EQ(TwinSends(), unit == 1);  // B has given way; A asks first
  }
}

// Until its cards have an address it goes by the one in its parameter store or else by its name.
// Either may be wrong: the store of a unit that was cloned is its twin's.
TEST_F(Ping, UnitWithLateCardsTakesItsPlaceAndGoesOn) {
  for (const int unit : {0, 1})
    for (const bool cloned : {false, true})
      for (const bool sending : {false, true}) {
        SCOPED_TRACE(testing::Message() << "unit " << unit << (cloned ? " cloned" : " misnamed")
                                        << (sending ? " sends" : " begins"));
        UdpPingClose();
        own = unit;
        SetText(fend().SetTcpIpAddr[2 * unit], "192.0.2.1");
        SetText(fend().SetTcpIpAddr[2 - 2 * unit], kTwin);
        HostIpAddr = {.AllIpAddr = {cloned ? kTwinAddress : 0}};
        InitHostWSAStartup();
        SetText(fend().Name, unit == 0 ? "FENDB" : "FENDA");
        FindCurrentFend();
        fend().SendTxdDataFlag[0] = fend().SendTxdDataFlag[1] = 0;
        wait(sending ? 5 : 3.5);
        EXPECT_EQ(fend().FendIdx, 1 - unit);
        EXPECT_EQ(sends(), sending);

        SetText(fend().SetTcpIpAddr[2 * unit], "127.0.0.1");  // it has one now
        wait(3.5);
        EXPECT_EQ(fend().FendIdx, unit);
        EXPECT_EQ(sends(), sending);
        EXPECT_EQ(fend().FendExistFlag[1 - unit], 0);
        hearTwin(kSends);
        EXPECT_EQ(sends(), sending && unit == 0);
      }
}

// The twin has served meanwhile, and may have given way before its first ping arrives.
TEST_F(Ping, WhoWasCutOffTakesTheDevicesOverFromTheTwin) {
  SIO_PARAM_DEF& device = addPort(0);
  device.NetType = NET_TCP_CLIENT;
  ValidPort[0] = 0;
  iValidPortNum = 1;
  const struct {
    const char* what;
    int own;
    double silent;
    bool known, answers, answersAtLast;
    bool back;
    double off = 0;  // how long the device was silent before the twin
  } cases[] = {
      {"a cut", 0, 20, true, false, false, true},
      {"the first device is quicker than the twin", 0, 20, true, false, true, true},
      {"the twin was restarted", 0, 20, true, true, true, false},
      {"the twin has hung, and held the device", 0, 20, false, false, true, false},
      {"a lost ping and a dead device", 0, 7, true, false, false, false},
      {"A goes on", 1, 20, true, false, false, false},
      {"the twin was restarted, and the device is off", 0, 20, true, false, false, false, 90},
  };
  for (const auto& c : cases)
    for (const DWORD says : {0, +kSends}) {
      if (c.own == 1 && says == 0) continue;
      SCOPED_TRACE(c.what);
      for (auto& text : fend().SetTcpIpAddr) SetText(text, "");
      UdpPingClose();
      begin(c.own);
      fend().SendTxdDataFlag[c.own] = 1;
      hearTwin(0);
      IsBackFromCut();
      ListenAnew();
      const auto answer = [&] {
        device.PortRecvDataTime = TimeEx2();
        NoteWord(0);
      };
      if (c.known) answer();
      for (double left = c.off; left > 0; left -= 3) {
        wait(3);
        hearTwin(0);
      }
      for (double left = c.silent; left > 0; left -= 0.5) {
        if (c.answers || (c.answersAtLast && left < 2)) answer();
        wait(0.5);
      }
      hearTwin(says);
      EXPECT_EQ(IsBackFromCut(), c.back);
      EXPECT_FALSE(IsBackFromCut()) << "twice";
    }
}

// A dead device is no cut of the network where nobody else could have served.
TEST_F(Ping, HostsOfAUnitAloneHearItAtItsUsualPace) {
  Peer host = Peer::At(SOCK_DGRAM, kAddress[A], DsDedurizuvu.gUdpPingWritePort);
  addPort(0).NetType = NET_TCP_CLIENT;
  ValidPort[0] = 0;
  iValidPortNum = 1;
  begin(0, false);
  wait(35);
  EXPECT_LE(host.heard().size(), 11U * 111);
}

TEST_F(Ping, StartingUnitHearsAWorkingTwinFirst) {
  begin(0);
  wait(3.5);  // the twin's longest pause
  EXPECT_FALSE(sends());
  hearTwin(kSends);
  wait(8);
  EXPECT_FALSE(sends());
}

TEST_F(Ping, TwinHearsAtOnceThatTheRightHasMoved) {
  begin(0);
  hearTwin(0);  // it was restarted, too, and leaves the right to A
  EXPECT_TRUE(sends());
  wait(0.5);
  EXPECT_EQ(lastStatus(), kSends);
  hearTwin(kSends);  // it has claimed it at the same moment, and gives way
  PollAllPort();
  EXPECT_TRUE(sends());
}

TEST_F(Ping, UnitAloneSendsAtOnce) {
  begin(0, false);
  EXPECT_TRUE(sends());

  // Also when somebody else has its port.
  UdpPingClose();
  fend().SendTxdDataFlag[0] = 0;
  const Peer other = Peer::At(SOCK_DGRAM, "0.0.0.0");
  const int no = 0;
  setsockopt(other.fd(), SOL_SOCKET, SO_REUSEADDR, &no, sizeof no);
  DsDedurizuvu.gUdpPingReadPort = other.port();
  UdpPingTimer();
  EXPECT_TRUE(sends());
}

TEST_F(Ping, StrangersChangeNothing) {
  begin(1);
  hearTwin(kSends);
  wait(9);
  const double heard = fend().dRevFendPingTime;
  hear(Datagram(kFrontEnd, 0, kMakeB), 0x7F000009);
  hear(Datagram(kFrontEnd, 1, kSends));  // the twin with our number
  hear(Datagram(kFrontEnd, 0x7F, kMakeB));
  hear(Datagram(kFrontEnd, 0, kMakeB).substr(0, 110));
  hear(Datagram(kHost, 0, 0x01000001));
  for (const int kind : {+kFrontEnd, +kHost}) hear(Datagram(kind, 0, kMakeB), 0);  // 0.0.0.0
  EXPECT_FALSE(sends());
  EXPECT_DOUBLE_EQ(fend().dRevFendPingTime, heard);
  EXPECT_EQ(DsDedurizuvu.HostLink[A].RevHostStatusMsg, 0);
}

TEST_F(Ping, HostsSayWhichIsMainAndWhetherFramesCarrySums) {
  begin(0);
  hear(Datagram(kHost, 0, 0x01000001).substr(0, 111), 0x7F000001);
  hear(Datagram(kHost, 1, 2) + Datagram(kHost, 1, 3), 0x7F000002);
  const TCP_LINK_DEF* link = DsDedurizuvu.HostLink;
  EXPECT_EQ(link[A].RevHostStatusMsg, 1);
  EXPECT_EQ(link[A].Status, 0);
  EXPECT_EQ(link[A].VersionFalgByte, 1);
  EXPECT_EQ(link[B].Status, 2);
  EXPECT_EQ(link[B].VersionFalgByte, 0);
}

TEST_F(Ping, FailedSocketIsOpenedAgain) {
  begin(1);
  hearTwin(kSends);
  int closed = 0;
  for (int fd = 3; fd < 100; ++fd) {
    sockaddr_in own_address{};
    socklen_t size = sizeof own_address;
    if (fd != twin_.fd() &&
        getsockname(fd, reinterpret_cast<sockaddr*>(&own_address), &size) == 0 &&
        ntohs(own_address.sin_port) == DsDedurizuvu.gUdpPingReadPort)
      closed += ::close(fd) == 0;
  }
  ASSERT_EQ(closed, 1);
  PollAllPort();
  AdvanceTestClock(20);  // no silence of the twin: nobody listened
  UdpPingTimer();
  EXPECT_FALSE(sends());
  twin_.sendTo(DsDedurizuvu.gUdpPingReadPort, Datagram(kFrontEnd, 0, kMakeB));
  EXPECT_TRUE(until([&] { return sends(); }));
}

// The unit that asks, A or B, sending or not; the test answers as the twin would.
TEST_F(Ping, UnitsChangePlacesWhenAsked) {
  for (const int unit : {0, 1})
    for (const bool sending : {true, false}) {
      SCOPED_TRACE(testing::Message() << "unit " << unit << (sending ? " sends" : " waits"));
      for (auto& text : fend().SetTcpIpAddr) SetText(text, "");
      begin(unit);
      fend().SendTxdDataFlag[unit] = sending;
      fend().SendTxdDataFlag[1 - unit] = !sending;
      bool twinSends = !sending;
      UdpPingSwitch();
      for (int i = 0; i < 4; ++i) {
        wait(3.5);
        const int status = lastStatus();
        if (status & (unit == 0 ? kMakeA : kMakeB)) twinSends = false;
        if (status & (unit == 0 ? kMakeB : kMakeA)) twinSends = true;
        EXPECT_FALSE(sends() && twinSends);
        hearTwin(twinSends ? kSends : 0);
      }
      EXPECT_EQ(sends(), !sending);
      EXPECT_EQ(twinSends, sending);
      EXPECT_EQ(lastStatus() & 0x30, 0);
    }
}

TEST_F(Ping, OrderOfTheTwinEndsOurOwn) {
  begin(0);
  fend().SendTxdDataFlag[1] = 1;
  UdpPingSwitch();
  wait(4);
  ASSERT_EQ(lastStatus(), kMakeA);
  hearTwin(kMakeB);
  hearTwin(kSends);
  wait(4);
  EXPECT_EQ(lastStatus(), 0);
  EXPECT_FALSE(sends());
}

TEST_F(Ping, SwitchToADeadTwinIsCalledOff) {
  begin(0);
  wait(4);
  ASSERT_TRUE(sends());
  UdpPingSwitch();
  wait(15);
  EXPECT_TRUE(sends());
}

TEST_F(Ping, HostsAreToldWhyTheRightMoved) {
  connect();
  heard(A);
  SwitchDebugPrintMessage(0, 1, 0, 0, "no change");
  SwitchDebugPrintMessage(0, 1, 0, 1, "x");
  const std::vector<std::string> told = heard(A);
  ASSERT_EQ(told.size(), 1U);
  // "通讯管理机A中" in GB2312, and the text's end.
  EXPECT_TRUE(told[0].starts_with("171 0 CDA8D1B6B9DCC0EDBBFA41D6D0"));
  EXPECT_TRUE(told[0].ends_with("7800"));
}

}  // namespace
