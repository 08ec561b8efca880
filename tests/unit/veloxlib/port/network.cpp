#include <netinet/tcp.h>
#include <sys/resource.h>

#include "base/time/xtime.h"
#include "ports.h"
#include "records/driverrows.h"

namespace {

struct TcpClientPort : Ports {};
struct SharedListener : Ports {};
struct UdpPort : Ports {};
struct IoPass : Ports {};

TEST_F(IoPass, OpensNothingForADriverThatKeepsItsOwnConnections) {
  static FUNCTION_CALL rows[kDriverRows];
  rows[1].Connections = CONNECTIONS_OWN;
  rows[2].Connections = CONNECTIONS_OWN_ALWAYS_OPEN;
  FunCallPtr = rows;
  const auto number = static_cast<DWORD>(Peer::FreePort());
  const int own = add(NET_TCP_SERVER, number, "127.0.0.1", 1);
  const int always = add(NET_TCP_SERVER, number, "127.0.0.1", 2);
  const int plain = add(NET_TCP_SERVER, static_cast<DWORD>(Peer::FreePort()));
  for (const bool connected : {false, true, false}) {
    SetPortOpen(own, connected);
    SetPortOpen(plain, true);
    OpenAllPort();
    OpenAllPort();
    EXPECT_EQ(SioParam[own].OpenFlag == kPortOpen, connected);
    EXPECT_EQ(SioParam[always].OpenFlag, kPortOpen);
    EXPECT_NE(SioParam[plain].OpenFlag, kPortOpen);
    for (const int port : {own, always}) EXPECT_EQ(int{SioParam[port].LiSock}, -1);
  }
  FunCallPtr = nullptr;
}

TEST_F(TcpClientPort, MovesBytesBothWaysAndConnectsAgain) {
  Peer listener = Peer::Listening();
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()));
  for (const std::string text : {"first", "second"}) {
    Peer peer;
    ASSERT_TRUE(until([&] { return peer.accept(listener); }));
    ASSERT_TRUE(opens(port));
    peer.send(text);
    EXPECT_TRUE(arrives(port, text));
    EXPECT_EQ(SendDataToPort(port, text.data(), static_cast<int>(text.size())),
              static_cast<int>(text.size()));
    EXPECT_TRUE(until([&] { return peer.heard() == text; }));

    // Frames for a lost connection don't reach the next one.
    peer.close();
    AddNode(port, "late", 4);
    ASSERT_TRUE(until([&] { return SioParam[port].OpenFlag != kPortOpen; }));
    EXPECT_EQ(SioParam[port].iWriteDataNo, 0);
    got.clear();
  }
}

// Whoever only listens would never learn that a silent peer has lost its power. But a serial server
// that takes one connection refuses the next one behind a dead cable, so that may last for an hour.
TEST_F(TcpClientPort, AsksASilentPeerForASignOfLifePatiently) {
  static FUNCTION_CALL rows[kDriverRows];
  rows[1].Role = ROLE_PROTECTION_HOST;
  FunCallPtr = rows;
  Peer listener = Peer::Listening();
  const struct {
    BYTE protocol;
    bool pair;
    int firstAsked, leastInVain;  // seconds
    int onItsWay;                 // milliseconds; 0: as long as the system likes
  } cases[] = {{8, false, 30, 3600, 0},
               {8, true, 30, 3600, 0},
               {1, false, 30, 3600, 0},
               {1, true, 5, 9, 14000}};
  for (const auto& c : cases) {
    const int port =
        add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()), "127.0.0.1", c.protocol);
    if (c.pair) SioParam[port].SlavePort = static_cast<BYTE>(port + 1);
    ASSERT_TRUE(opens(port));
    const auto option = [&](int level, int name) {
      int value = -1;
      socklen_t size = sizeof value;
      getsockopt(SioParam[port].CommSock, level, name, &value, &size);
      return value;
    };
    EXPECT_EQ(option(SOL_SOCKET, SO_KEEPALIVE), 1);
    EXPECT_EQ(option(IPPROTO_TCP, TCP_KEEPIDLE), c.firstAsked);
    EXPECT_GE(option(IPPROTO_TCP, TCP_KEEPINTVL) * option(IPPROTO_TCP, TCP_KEEPCNT), c.leastInVain);
    EXPECT_EQ(option(IPPROTO_TCP, TCP_USER_TIMEOUT), c.onItsWay);
  }
  FunCallPtr = nullptr;
}

TEST_F(TcpClientPort, BurstOfAMegabyteArrivesWhole) {
  Peer listener = Peer::Listening();
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()));
  Peer peer;
  ASSERT_TRUE(until([&] { return peer.accept(listener); }));
  const std::string text = Pattern(1 << 20);
  std::size_t sent = 0;
  int passes = 0;
  EXPECT_TRUE(until([&] {
    sent += peer.send(text.substr(sent, 100000));
    // Now and then the driver is late: its ring fills up, and the rest has to wait.
    holdDrivers = ++passes % 4 != 0;
    return got[port].size() >= text.size();
  }));
  EXPECT_TRUE(got[port] == text);
}

TEST_F(TcpClientPort, SlowPeerGetsEveryFrameWholeAndInOrder) {
  Peer listener = Peer::Listening();
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()));
  Peer peer;
  ASSERT_TRUE(until([&] { return peer.accept(listener); }));
  ASSERT_TRUE(opens(port));
  const std::string text = Pattern(100 * 50000);
  for (std::size_t at = 0; at < text.size(); at += 50000)
    ASSERT_EQ(AddNode(port, text.data() + at, 50000), 50000);
  for (int i = 0; i < 200; ++i) pass();  // the peer doesn't read
  EXPECT_GT(SioParam[port].iWriteDataNo, 0);
  EXPECT_EQ(SioParam[port].OpenFlag, kPortOpen);
  EXPECT_TRUE(until([&] { return peer.heard().size() >= text.size(); }));
  EXPECT_TRUE(peer.heard() == text);
}

class TcpServerPort : public Ports, public testing::WithParamInterface<BYTE> {};

TEST_P(TcpServerPort, ServesOneClientAfterAnother) {
  const int number = Peer::FreePort();
  const int port = add(GetParam(), static_cast<DWORD>(number));
  OpenAllPort();
  for (const std::string text : {"first", "second"}) {
    Peer peer = Peer::Connected(number);
    peer.send(text);  // also before the port has had a chance to open
    EXPECT_TRUE(arrives(port, text));
    AddNode(port, text.data(), static_cast<int>(text.size()));
    EXPECT_TRUE(until([&] { return peer.heard() == text; }));
    peer.close();  // and the next one is there at once
    got.clear();
  }
  EXPECT_TRUE(until([&] { return SioParam[port].OpenFlag != kPortOpen; }));
}

// A command that waits in the backlog would be carried out when the one before hangs up.
TEST_P(TcpServerPort, RefusesAnotherCallerWhileItHasAClient) {
  const int number = Peer::FreePort();
  const int port = add(GetParam(), static_cast<DWORD>(number));
  OpenAllPort();
  Peer master = Peer::Connected(number);
  master.send("hello");
  EXPECT_TRUE(arrives(port, "hello"));
  Peer other = Peer::Connected(number);
  other.send("close");
  char byte;
  EXPECT_TRUE(until([&] { return recv(other.fd(), &byte, 1, 0) == 0 || errno == ECONNRESET; }));
  master.send(" again");
  EXPECT_TRUE(arrives(port, "hello again"));
}

// Each of them sends, and hangs up as soon as it has its answer.
TEST_P(TcpServerPort, ServesAHundredAndFiftyQuickReconnects) {
  const int number = Peer::FreePort();
  const int port = add(GetParam(), static_cast<DWORD>(number));
  OpenAllPort();
  for (int i = 0; i < 150; ++i) {
    Peer peer = Peer::Connected(number);
    const std::string text = std::to_string(i);
    peer.send(text);
    got.clear();
    ASSERT_TRUE(arrives(port, text)) << i;
    AddNode(port, text.data(), static_cast<int>(text.size()));
    ASSERT_TRUE(until([&] { return peer.heard() == text; })) << i;
  }
}

TEST_P(TcpServerPort, WhoSaysNothingMakesRoom) {
  const int number = Peer::FreePort();
  const int port = add(GetParam(), static_cast<DWORD>(number));
  OpenAllPort();
  SetTestClock(1709280000);
  Peer mute = Peer::Connected(number);
  ASSERT_TRUE(opens(port));
  AddNode(port, "for the mute one", 16);
  holdDrivers = true;
  AdvanceTestClock(9);
  Peer early = Peer::Connected(number);
  EXPECT_TRUE(until([&] { return early.hungUp(); }));
  AdvanceTestClock(1);
  Peer master = Peer::Connected(number);
  EXPECT_TRUE(
      until([&] { return SioParam[port].CommSock >= 0 && mute.heard() != "" && mute.hungUp(); }));
  holdDrivers = false;
  master.send("hello");
  EXPECT_TRUE(arrives(port, "hello"));
  EXPECT_EQ(master.heard(), "");
  const auto isRefused = [&] {
    Peer late = Peer::Connected(number);
    return until([&] { return late.hungUp(); });
  };
  AdvanceTestClock(119);  // one that has spoken may be quiet for longer
  EXPECT_TRUE(isRefused());
  master.send(" again");
  EXPECT_TRUE(arrives(port, "hello again"));
  AdvanceTestClock(119);
  EXPECT_TRUE(isRefused());
  AdvanceTestClock(1);
  got.clear();
  Peer next = Peer::Connected(number);  // as which the hung one may have come back
  next.send("next");
  EXPECT_TRUE(arrives(port, "next"));
  EXPECT_TRUE(master.hungUp());
  SetTestClock(-1);
}

TEST_P(TcpServerPort, WhereFramesCountBytesKeepNobodysPlace) {
  const int number = Peer::FreePort();
  const int port = add(GetParam(), static_cast<DWORD>(number));
  JudgeCallersByFrames(port, true);
  OpenAllPort();
  SetTestClock(1709280000);
  Peer stranger = Peer::Connected(number);
  for (const std::string text : {"GET", "GET /"}) {
    stranger.send(text.substr(got[port].size()));
    ASSERT_TRUE(arrives(port, text));
    AdvanceTestClock(5);
  }
  Peer master = Peer::Connected(number);
  got.clear();
  master.send("frame");
  ASSERT_TRUE(arrives(port, "frame"));
  EXPECT_TRUE(stranger.hungUp());
  NoteGoodFrame(port);
  AdvanceTestClock(119);  // it may be quiet, and its line may bring noise
  Peer early = Peer::Connected(number);
  EXPECT_TRUE(until([&] { return early.hungUp(); }));
  AdvanceTestClock(1);
  Peer next = Peer::Connected(number);
  next.send("next");
  EXPECT_TRUE(arrives(port, "framenext"));
  JudgeCallersByFrames(port, false);
  SetTestClock(-1);
}

TEST_P(TcpServerPort, WhereCallersTakeTurnsTheNextOneWaits) {
  const int number = Peer::FreePort();
  const int port = add(GetParam(), static_cast<DWORD>(number));
  add(NET_NONE, 0, "", 9);  // free, but another driver's
  LetCallersTakeTurns(port, 5);
  OpenAllPort();
  SetTestClock(1709280000);
  Peer first = Peer::Connected(number);
  first.send("one ");
  ASSERT_TRUE(arrives(port, "one "));
  Peer second = Peer::Connected(number);
  second.send("two ");
  first.close();
  EXPECT_TRUE(arrives(port, "one two "));
  Peer third = Peer::Connected(number);
  third.send("three");
  for (const std::string text : {"one two , ", "one two , , "}) {
    AdvanceTestClock(2);
    second.send(", ");  // however much it has to say
    EXPECT_TRUE(arrives(port, text));
  }
  AdvanceTestClock(1);
  EXPECT_TRUE(arrives(port, "one two , , three"));
  EXPECT_TRUE(second.hungUp());
  LetCallersTakeTurns(port, 0);
  SetTestClock(-1);
}

INSTANTIATE_TEST_SUITE_P(Kinds, TcpServerPort,
                         testing::Values(NET_TCP_SERVER, NET_TCP_SERVER_SHARED));

TEST_F(SharedListener, ClientsFindTheirPortsByAddress) {
  const int number = Peer::FreePort();
  const int a = add(NET_TCP_SERVER, static_cast<DWORD>(number), "127.0.0.2");
  const int b = add(NET_TCP_SERVER, static_cast<DWORD>(number), "127.0.0.3");
  OpenAllPort();
  Peer of_b = Peer::Connected(number, "127.0.0.3");
  Peer stranger = Peer::Connected(number, "127.0.0.4");
  Peer of_a = Peer::Connected(number, "127.0.0.2");
  of_a.send("for a");
  of_b.send("for b");
  EXPECT_TRUE(arrives(a, "for a"));
  EXPECT_TRUE(arrives(b, "for b"));
  EXPECT_TRUE(until([&] { return stranger.hungUp(); }));
}

// A master may ask once in five minutes.
TEST_F(SharedListener, WhoHasNeverSpokenMakesRoomBeforeASlowMaster) {
  const int number = Peer::FreePort();
  const int ports[] = {add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)),
                       add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number))};
  OpenAllPort();
  SetTestClock(1709280000);
  Peer slow = Peer::Connected(number);
  slow.send("slow");
  ASSERT_TRUE(arrives(ports[0], "slow"));
  AdvanceTestClock(120);
  Peer mute = Peer::Connected(number);
  ASSERT_TRUE(opens(ports[1]));
  AdvanceTestClock(10);
  Peer next = Peer::Connected(number);
  next.send("next");
  EXPECT_TRUE(arrives(ports[1], "next"));
  slow.send("er");
  EXPECT_TRUE(arrives(ports[0], "slower"));
  SetTestClock(-1);
}

TEST_F(SharedListener, RefusedCallersAreLoggedOnceAMinuteWithTheirCount) {
  const int numbers[] = {Peer::FreePort(), Peer::FreePort()};
  add(NET_TCP_SERVER, static_cast<DWORD>(numbers[0]), "127.0.0.2");  // expects somebody else
  const int taken = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(numbers[1]));
  SetTestClock(TimeEx2() + 60);  // another test may have refused somebody just now
  OpenAllPort();
  Peer first = Peer::Connected(numbers[1]);
  first.send("hello");
  ASSERT_TRUE(arrives(taken, "hello"));
  const auto logOf = [&](int calls) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    for (int i = 0; i < 2 * calls; ++i) {
      Peer caller = Peer::Connected(numbers[i % 2]);
      EXPECT_TRUE(until([&] { return caller.hungUp(); }, false));
    }
    std::string log;
    std::getline(std::ifstream(FilePath(paths::kRunningLog)), log, '\0');
    return log;
  };
  EXPECT_NE(logOf(1).find("Refuse connect, Port = 2, peer address = 127."), std::string::npos);
  AdvanceTestClock(59);
  EXPECT_EQ(logOf(5), "");
  AdvanceTestClock(1);
  const std::string log = logOf(1);
  for (const std::string port : {"1", "2"})
    EXPECT_NE(log.find("Port = " + port + ", callers refused since the last such line: 6\n"),
              std::string::npos)
        << log;
  SetTestClock(-1);
}

TEST_F(SharedListener, FurtherClientsTakeOnlyPortsThatAreFreeForThem) {
  const int number = Peer::FreePort();
  const int owner = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  // Disconnected, but it has a device of its own.
  const int client = add(NET_TCP_CLIENT, static_cast<DWORD>(Peer::FreePort()));
  // For devices that call, where the others are for master stations.
  const int other_side = add(NET_TCP_SERVER_SHARED);
  const int spare = add(NET_NONE);
  const int other_protocol = add(NET_NONE, 0, "0.0.0.0", 9);
  const int behind = add(NET_NONE);
  for (const int port : {owner, spare, other_protocol, behind})
    SioParam[port].m_psVelox->PortType = PORT_FORWARDING;
  SetService(other_protocol, 1);
  OpenAllPort();

  Peer first = Peer::Connected(number);
  first.send("first");
  EXPECT_TRUE(arrives(owner, "first"));
  Peer second = Peer::Connected(number, "127.0.0.2");
  second.send("second");
  EXPECT_TRUE(arrives(spare, "second"));
  EXPECT_EQ(SioParam[spare].NetType, NET_TCP_SERVER_SHARED);
  EXPECT_EQ(SioParam[spare].NetPort, 0U);
  EXPECT_EQ(SioParam[client].NetType, NET_TCP_CLIENT);
  EXPECT_EQ(SioParam[other_side].CommSock, -1);

  // The next free port speaks another protocol: refused, whatever comes behind it.
  Peer third = Peer::Connected(number);
  EXPECT_TRUE(until([&] { return third.hungUp(); }));
  EXPECT_EQ(SioParam[other_protocol].CommSock, -1);
  EXPECT_EQ(SioParam[behind].CommSock, -1);
}

// Behind a blink of the network all call again, in any order.
TEST_F(SharedListener, EachCallerGetsHisOwnPortAgain) {
  const int number = Peer::FreePort();
  const char* callers[] = {"127.0.0.2", "127.0.0.3", "127.0.0.4", "127.0.0.5"};
  int ports[4];
  for (int& port : ports) port = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  for (const int named : {0, 1}) NameCaller(ports[named], inet_addr(callers[named]));
  OpenAllPort();
  const auto call = [&](int i) {
    Peer peer = Peer::Connected(number, callers[i]);
    peer.send("a");
    got.clear();
    EXPECT_TRUE(until([&] { return !got.empty(); }));
    EXPECT_EQ(got.begin()->first, ports[i]) << callers[i];
    return peer;
  };
  for (const std::vector<int>& order : {std::vector{1, 0, 2, 3}, {3, 1, 2, 0}}) {
    std::vector<Peer> peers;
    for (const int i : order) peers.push_back(call(i));
  }
}

TEST_F(SharedListener, ThePortThatNamesACallerIsHisAlone) {
  const int number = Peer::FreePort();
  const int a = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  const int b = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  NameCaller(a, inet_addr("127.0.0.2"));
  NameCaller(b, inet_addr("127.0.0.3"));
  OpenAllPort();
  Peer hanging = Peer::Connected(number, "127.0.0.3");
  hanging.send("b");
  ASSERT_TRUE(arrives(b, "b"));
  Peer again = Peer::Connected(number, "127.0.0.3");
  EXPECT_TRUE(until([&] { return again.hungUp(); })) << "the idle port has another one's breakers";

  Peer stranger = Peer::Connected(number, "127.0.0.4");
  stranger.send("x");
  ASSERT_TRUE(arrives(a, "x"));
  ASSERT_TRUE(PutPollCmdToBuf(a, 1, 0, "close", 5, a));
  Peer owner = Peer::Connected(number, "127.0.0.2");
  owner.send("a");
  EXPECT_TRUE(arrives(a, "xa"));
  EXPECT_TRUE(stranger.hungUp());
  EXPECT_TRUE(CheckPollCmdBufEmpty(a)) << "the rest of a control might move another breaker";
}

// His cable was out, or he forgets to close: no time tells his old connection from another
// master's.
TEST_F(SharedListener, WhoeverStillHasAPortGetsNoOtherBreakers) {
  const char* me = "127.0.0.2";
  const char* other = "127.0.0.3";
  const struct {
    const char* way;
    const char* named[2];
    const char* last[2];
    int mine = 0;
    bool taken = false;
    BYTE kind = NET_TCP_SERVER_SHARED;
  } cases[] = {
      {"the other port is nobody's", {me, "0.0.0.0"}, {other, other}, 0, false, NET_NONE},
      {"both lines name his computer", {me, me}, {other, other}},
      {"he had both", {"0.0.0.0", "0.0.0.0"}, {me, me}},
      {"the first port is idle", {"0.0.0.0", "0.0.0.0"}, {other, me}, 1},
      {"the next port is idle", {"0.0.0.0", "0.0.0.0"}, {other, other}},
      {"somebody makes room", {"0.0.0.0", "0.0.0.0"}, {other, other}, 0, true},
  };
  SetTestClock(1709280000);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.way);
    got.clear();
    const int number = Peer::FreePort();
    int ports[2];
    for (const int i : {0, 1}) {
      const bool none = i == 1 && c.kind == NET_NONE;
      ports[i] = add(i == 0 ? BYTE{NET_TCP_SERVER_SHARED} : c.kind,
                     static_cast<DWORD>(none ? 0 : number), c.last[i]);
      SioParam[ports[i]].m_psVelox->PortType = PORT_FORWARDING;
      NameCaller(ports[i], inet_addr(c.named[i]));
      SetService(ports[i], i);
    }
    OpenAllPort();
    const int mine = ports[c.mine];
    Peer hanging = Peer::Connected(number, me);
    hanging.send("1");
    ASSERT_TRUE(arrives(mine, "1"));
    Peer mute;
    if (c.taken) {
      mute = Peer::Connected(number, other);
      ASSERT_TRUE(opens(ports[1]));
    }
    for (const int seconds : {1, 1, 8, 50, 59}) {
      AdvanceTestClock(seconds);
      Peer again = Peer::Connected(number, me);
      again.send("open");
      EXPECT_TRUE(until([&] { return again.hungUp() || got[ports[1 - c.mine]] != ""; }));
      EXPECT_EQ(got[ports[1 - c.mine]], "") << "another plant's breaker";
    }
    AdvanceTestClock(1);
    Peer again = Peer::Connected(number, me);
    again.send("2");
    EXPECT_TRUE(arrives(mine, "12"));
    again.close();
    again = Peer::Connected(number, me);
    again.send("3");
    EXPECT_TRUE(arrives(mine, "123"));
    for (const int port : ports) drop(port);
  }
  SetTestClock(-1);
}

TEST_F(SharedListener, MastersOnOneComputerAreServedAtOnceWithTheSamePoints) {
  SetTestClock(1709280000);
  for (const bool named : {true, false}) {
    SCOPED_TRACE(named);
    const int number = Peer::FreePort();
    const int ports[] = {add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)),
                         add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)), add(NET_NONE),
                         add(NET_NONE)};
    for (const int port : ports) SioParam[port].m_psVelox->PortType = PORT_FORWARDING;
    if (named) NameCaller(ports[0], inet_addr("127.0.0.2"));
    NameCaller(ports[1], inet_addr("127.0.0.3"));
    for (const int other : {1, 2}) SetService(ports[other], 1);
    OpenAllPort();
    Peer first = Peer::Connected(number, "127.0.0.2");
    first.send("1");
    ASSERT_TRUE(arrives(ports[0], "1"));
    std::string polls;
    for (const int seconds : {0, 1, 4, 60}) {  // it calls anew for each poll
      AdvanceTestClock(seconds);
      Peer second = Peer::Connected(number, "127.0.0.2");
      second.send("2");
      EXPECT_TRUE(arrives(ports[3], polls += "2"));
    }
    EXPECT_FALSE(first.hungUp());
    Peer stranger = Peer::Connected(number, "127.0.0.4");
    stranger.send("3");
    EXPECT_TRUE(arrives(ports[1], "3")) << "nobody from there has a port";
    for (const int port : ports) drop(port);
  }
  SetTestClock(-1);
}

// Behind a router all have one address, and each has its own points.
TEST_F(SharedListener, DevicesThatCallInFromOneAddressGetAPortEach) {
  const int number = Peer::FreePort();
  const int ports[] = {add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)),
                       add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)), add(NET_NONE)};
  for (const int i : {0, 1, 2}) SetService(ports[i], i);
  OpenAllPort();
  std::vector<Peer> devices;
  for (const int port : ports) {
    devices.push_back(Peer::Connected(number));
    devices.back().send("a");
    EXPECT_TRUE(arrives(port, "a"));
  }
}

TEST_F(SharedListener, ADeviceWaitsForThePortThatNamesIt) {
  const int number = Peer::FreePort();
  const int port = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  const int spare = add(NET_NONE);
  NameCaller(port, inet_addr("127.0.0.2"));
  OpenAllPort();
  Peer hanging = Peer::Connected(number, "127.0.0.2");
  hanging.send("a");
  ASSERT_TRUE(arrives(port, "a"));
  Peer again = Peer::Connected(number, "127.0.0.2");
  EXPECT_TRUE(until([&] { return again.hungUp(); }));
  EXPECT_EQ(SioParam[spare].CommSock, -1);
}

// The port without a number of its own serves callers of both.
TEST_F(SharedListener, MastersOnOneComputerMayNeedOtherPointsAtAnotherNumber) {
  const int numbers[] = {Peer::FreePort(), Peer::FreePort()};
  const int ports[] = {add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(numbers[0])),
                       add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(numbers[1])), add(NET_NONE)};
  for (const int port : ports) SioParam[port].m_psVelox->PortType = PORT_FORWARDING;
  SetService(ports[1], 1);
  OpenAllPort();
  std::vector<Peer> masters;
  for (const int i : {0, 2, 1}) {
    masters.push_back(Peer::Connected(numbers[i % 2]));
    masters.back().send("a");
    EXPECT_TRUE(arrives(ports[i], "a"));
  }
}

TEST_F(SharedListener, ASecondMasterThatHangsMakesRoomLikeAnyOther) {
  SetTestClock(1709280000);
  const int number = Peer::FreePort();
  const int ports[] = {add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)),
                       add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number)), add(NET_NONE)};
  for (const int port : ports) SioParam[port].m_psVelox->PortType = PORT_FORWARDING;
  NameCaller(ports[0], inet_addr("127.0.0.2"));
  NameCaller(ports[1], inet_addr("127.0.0.3"));
  OpenAllPort();
  Peer first = Peer::Connected(number, "127.0.0.2");
  first.send("1");
  ASSERT_TRUE(arrives(ports[0], "1"));
  Peer hanging = Peer::Connected(number, "127.0.0.2");
  hanging.send("2");
  ASSERT_TRUE(arrives(ports[2], "2"));
  Peer other = Peer::Connected(number, "127.0.0.3");
  other.send("3");
  ASSERT_TRUE(arrives(ports[1], "3"));
  AdvanceTestClock(120);
  first.send("1");
  ASSERT_TRUE(arrives(ports[0], "11"));
  Peer again = Peer::Connected(number, "127.0.0.2");
  again.send("4");
  EXPECT_TRUE(arrives(ports[2], "24"));
  EXPECT_TRUE(until([&] { return hanging.hungUp(); }));
  EXPECT_FALSE(other.hungUp()) << "it hangs, too, but has another one's breakers";
  SetTestClock(-1);
}

// Of two lines one is often a copy of the other.
TEST_F(SharedListener, WhoHasAPortPutsNobodyOut) {
  const int number = Peer::FreePort();
  const int a = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  const int b = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  for (const int port : {a, b}) NameCaller(port, inet_addr("127.0.0.2"));
  OpenAllPort();
  Peer hanging = Peer::Connected(number, "127.0.0.2");
  hanging.send("a");
  ASSERT_TRUE(arrives(a, "a"));
  Peer other = Peer::Connected(number, "127.0.0.3");
  other.send("b");
  ASSERT_TRUE(arrives(b, "b"));
  Peer again = Peer::Connected(number, "127.0.0.2");
  EXPECT_TRUE(until([&] { return again.hungUp(); }));
  EXPECT_FALSE(other.hungUp());
}

// A master in reserve may only connect, and call again and again.
TEST_F(SharedListener, ThereIsNoOrderOfRankAtAnOnlyPort) {
  const int number = Peer::FreePort();
  const int port = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  NameCaller(port, inet_addr("127.0.0.2"));
  OpenAllPort();
  Peer active = Peer::Connected(number, "127.0.0.3");
  active.send("a");
  ASSERT_TRUE(arrives(port, "a"));
  Peer named = Peer::Connected(number, "127.0.0.2");
  EXPECT_TRUE(until([&] { return named.hungUp(); }));
  EXPECT_FALSE(active.hungUp());
}

// His cable was out for long, and a stranger has called in between.
TEST_F(SharedListener, AStrangerMakesRoomAlsoWhereNobodyHasHadTheOtherPortYet) {
  const int number = Peer::FreePort();
  const int port = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  const int spare = add(NET_NONE);
  NameCaller(port, inet_addr("127.0.0.2"));
  SetService(spare, 1);
  OpenAllPort();
  Peer stranger = Peer::Connected(number, "127.0.0.3");
  stranger.send("x");
  ASSERT_TRUE(arrives(port, "x"));
  Peer named = Peer::Connected(number, "127.0.0.2");
  named.send("a");
  EXPECT_TRUE(arrives(port, "xa")) << "the other port has another one's breakers";
  stranger = Peer::Connected(number, "127.0.0.3");
  stranger.send("y");
  EXPECT_TRUE(arrives(spare, "y"));
}

TEST_F(SharedListener, FurtherClientNeverGetsThePointsOfAnotherNumber) {
  const int number = Peer::FreePort();
  const int other_number = Peer::FreePort();
  add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  const int other = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(other_number));
  const int helper = add(NET_TCP_SERVER_SHARED, static_cast<DWORD>(number));
  OpenAllPort();
  Peer first = Peer::Connected(number);
  Peer second = Peer::Connected(number);
  Peer third = Peer::Connected(number);
  second.send("second");
  EXPECT_TRUE(arrives(helper, "second"));
  EXPECT_TRUE(until([&] { return third.hungUp(); }));
  EXPECT_EQ(SioParam[other].CommSock, -1);
}

TEST_F(TcpClientPort, IsNotOpenBeforeItsPeerAnswers) {
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(Peer::FreePort()));
  for (int i = 0; i < 200; ++i) {
    if (i % 20 == 0) OpenAllPort();
    pass();
    ASSERT_NE(SioParam[port].OpenFlag, kPortOpen);
  }
}

TEST_F(TcpClientPort, CallsAgainAtOnceWhenItsPeerHangsUpAfterEachAnswer) {
  Peer listener = Peer::Listening();
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()));
  const auto becomes = [&](bool open) {
    return until([&] { return (SioParam[port].OpenFlag == kPortOpen) == open; }, false);
  };
  const auto calls = [&] {
    OpenAllPort();
    return SioParam[port].CommSock >= 0;
  };
  const auto hangsUp = [&](const std::string& answer) {
    Peer peer;
    ASSERT_TRUE(becomes(true) && until([&] { return peer.accept(listener); }, false));
    peer.send(answer);
    peer.close();
    ASSERT_TRUE(becomes(false));
  };
  for (int call = 1; call <= 15; ++call) {
    ASSERT_TRUE(calls()) << call;
    hangsUp("answer");
  }
  // One that never says anything, such as a terminal server in use by others, is left to rest.
  int tries = 0;
  for (; tries < 15 && calls(); ++tries) hangsUp("");
  EXPECT_EQ(tries, 11);
}

// As behind a router that is still starting. Meanwhile the opener has come more often than it tries
// in a row.
TEST_F(TcpClientPort, CallsAgainAtOnceWhenNobodyHasAnsweredForSeconds) {
  Peer full = Peer::At(SOCK_STREAM, "127.0.0.1");
  ASSERT_EQ(listen(full.fd(), 0), 0);
  const Peer other = Peer::Connected(full.port());  // whoever comes now gets no word
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(full.port()));
  for (int i = 0; i < 15; ++i) OpenAllPort();
  const int call = SioParam[port].CommSock;
  int repeats = 0;
  socklen_t size = sizeof repeats;
  getsockopt(call, IPPROTO_TCP, TCP_SYNCNT, &repeats, &size);
  EXPECT_EQ(repeats, 2) << "behind 1 and 3 seconds, and 4 later it is over";
  const int soon = 1;
  setsockopt(call, IPPROTO_TCP, TCP_USER_TIMEOUT, &soon, sizeof soon);
  ASSERT_TRUE(until([&] { return SioParam[port].CommSock < 0; }, false));
  OpenAllPort();
  EXPECT_GE(SioParam[port].CommSock, 0);
}

TEST_F(UdpPort, AnswersItsPeerAndHearsNobodyElse) {
  for (const BYTE kind : {NET_UDP, NET_UDP_PEER_NEXT}) {
    SCOPED_TRACE(int{kind});
    const int number = Peer::FreePort(SOCK_DGRAM);
    const int port = add(kind, static_cast<DWORD>(number), "127.0.0.2");
    Peer peer = Peer::At(SOCK_DGRAM, "127.0.0.2", kind == NET_UDP ? number : number + 1);
    Peer stranger = Peer::At(SOCK_DGRAM, "127.0.0.3");
    ASSERT_TRUE(opens(port));
    stranger.sendTo(number, "noise");
    peer.sendTo(number, "hello");
    EXPECT_TRUE(arrives(port, "hello"));
    AddNode(port, "answer", 6);
    EXPECT_TRUE(until([&] { return peer.heard() == "answer"; }));
  }
}

TEST_F(UdpPort, DevicesThatUseTheSameNumberReachTheirOwnPorts) {
  const int number = Peer::FreePort(SOCK_DGRAM);
  const int a = add(NET_UDP, static_cast<DWORD>(number), "127.0.0.2");
  const int b = add(NET_UDP, static_cast<DWORD>(number), "127.0.0.3");
  ASSERT_TRUE(opens(a) && opens(b));
  Peer::At(SOCK_DGRAM, "127.0.0.2").sendTo(number, "for a");
  Peer::At(SOCK_DGRAM, "127.0.0.3").sendTo(number, "for b");
  EXPECT_TRUE(arrives(a, "for a"));
  EXPECT_TRUE(arrives(b, "for b"));

  // What is sent to everybody reaches every socket of that number, but its port once.
  got.clear();
  Peer loud = Peer::At(SOCK_DGRAM, "127.0.0.2");
  const int yes = 1;
  setsockopt(loud.fd(), SOL_SOCKET, SO_BROADCAST, &yes, sizeof yes);
  loud.sendTo(number, "to all", "127.255.255.255");
  ASSERT_TRUE(until([&] { return got[a].size() >= 6; }));
  loud.sendTo(number, ", then to a");
  EXPECT_TRUE(arrives(a, "to all, then to a"));
}

TEST_F(UdpPort, DatagramThatDoesNotFitYetWaitsInTheSocket) {
  const int number = Peer::FreePort(SOCK_DGRAM);
  const int port = add(NET_UDP, static_cast<DWORD>(number), "127.0.0.2");
  Peer peer = Peer::At(SOCK_DGRAM, "127.0.0.2");
  ASSERT_TRUE(opens(port));
  const std::string text = Pattern(3 * 6000);
  holdDrivers = true;
  for (std::size_t at = 0; at < text.size(); at += 6000) peer.sendTo(number, text.substr(at, 6000));
  for (int i = 0; i < 20; ++i) pass();
  EXPECT_EQ(SioParam[port].RecvBuf.MsgCnt, 12000);
  holdDrivers = false;
  EXPECT_TRUE(arrives(port, text));
}

TEST_F(UdpPort, SecondSocketBringsBytesToTheSamePort) {
  const int udp = Peer::FreePort(SOCK_DGRAM);
  const int only_hears = add(NET_NONE);
  SioParam[only_hears].ReceiveNetType = NET_UDP;
  SioParam[only_hears].ReceiveNetPort = static_cast<DWORD>(udp);
  SioParam[only_hears].ReceiveNetCommIpAddr = inet_addr("127.0.0.2");
  const int tcp = Peer::FreePort();
  const int port = add(NET_UDP, static_cast<DWORD>(Peer::FreePort(SOCK_DGRAM)));
  SioParam[port].ReceiveNetType = NET_TCP_SERVER;
  SioParam[port].ReceiveNetPort = static_cast<DWORD>(tcp);
  SioParam[port].ReceiveNetCommIpAddr = inet_addr("127.0.0.1");
  ASSERT_TRUE(opens(only_hears) && opens(port));

  Peer::At(SOCK_DGRAM, "127.0.0.2").sendTo(udp, "datagram");
  EXPECT_TRUE(arrives(only_hears, "datagram"));
  for (const std::string text : {"first", "second"}) {
    Peer::Connected(tcp).send(text);
    EXPECT_TRUE(arrives(port, text));
    ASSERT_TRUE(until([&] { return SioParam[port].ReceiveCommSock < 0; }));
    got.clear();
  }
}

TEST_F(UdpPort, MulticastSendsToItsGroupAndHearsIt) {
  const char* group = "239.77.1.9";
  Peer probe = Peer::At(SOCK_DGRAM, "0.0.0.0");
  ip_mreq membership{};
  membership.imr_multiaddr.s_addr = inet_addr(group);
  if (setsockopt(probe.fd(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership) != 0)
    GTEST_SKIP() << "no route for multicast";
  const int number = Peer::FreePort(SOCK_DGRAM);
  const int port = add(NET_MULTICAST, static_cast<DWORD>(probe.port()), group);
  SioParam[port].ReceiveNetType = NET_MULTICAST;
  SioParam[port].ReceiveNetPort = static_cast<DWORD>(number);
  SioParam[port].ReceiveNetCommIpAddr = inet_addr(group);
  const int neighbour = add(NET_NONE);
  SioParam[neighbour].ReceiveNetType = NET_MULTICAST;
  SioParam[neighbour].ReceiveNetPort = static_cast<DWORD>(number);
  SioParam[neighbour].ReceiveNetCommIpAddr = inet_addr("239.77.1.10");
  ASSERT_TRUE(opens(port) && opens(neighbour));
  AddNode(port, "out", 3);
  EXPECT_TRUE(until([&] { return probe.heard() == "out"; }));
  probe.sendTo(number, "for another group", "239.77.1.10");
  EXPECT_TRUE(arrives(neighbour, "for another group"));
  probe.sendTo(number, "in", group);
  EXPECT_TRUE(arrives(port, "in"));
}

TEST_F(IoPass, BadDescriptorClosesItsOwnPortAlone) {
  Peer listener = Peer::Listening();
  const int bad = add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()));
  const int good = add(NET_TCP_CLIENT, static_cast<DWORD>(listener.port()));
  Peer peer_of_bad;
  Peer peer;
  OpenAllPort();
  ASSERT_TRUE(until([&] { return peer_of_bad.accept(listener); }));
  ASSERT_TRUE(until([&] { return peer.accept(listener); }));
  ASSERT_TRUE(opens(bad) && opens(good));

  close(SioParam[bad].CommSock);  // behind its back
  peer.send("still here");
  pass();
  EXPECT_EQ(SioParam[bad].CommSock, -1);
  EXPECT_NE(SioParam[bad].OpenFlag, kPortOpen);
  EXPECT_TRUE(arrives(good, "still here"));
  EXPECT_TRUE(opens(bad));
}

TEST_F(IoPass, PortThatCannotOpenIsTriedElevenTimesAMinute) {
  Peer squatter = Peer::Listening();
  const int port = add(NET_TCP_SERVER, static_cast<DWORD>(squatter.port()));
  for (int call = 1; call <= 11; ++call) OpenAllPort();
  squatter.close();
  for (int call = 12; call <= 120; ++call) OpenAllPort();
  EXPECT_EQ(SioParam[port].LiSock, -1);
  OpenAllPort();
  EXPECT_GE(SioParam[port].LiSock, 0);
}

// A device that takes one connection may hold the lost unit's for half a minute.
TEST_F(IoPass, ThereIsNoRestBehindAChangeOver) {
  SetTestClock(1e9);
  Peer squatter = Peer::Listening();
  const int port = add(NET_TCP_SERVER, static_cast<DWORD>(squatter.port()));
  const auto opensAfter = [&](int calls) {
    for (int call = 0; call < calls; ++call, AdvanceTestClock(0.5)) OpenAllPort();
    squatter.close();
    OpenAllPort();
    const bool opened = SioParam[port].LiSock >= 0;
    CloseNetListenPort(port);
    return opened;
  };
  CallWithoutRests();
  EXPECT_TRUE(opensAfter(60));
  squatter = Peer::Listening(static_cast<int>(SioParam[port].NetPort));
  EXPECT_FALSE(opensAfter(240)) << "a peer that is away for long costs next to nothing";
  SetTestClock(-1);
}

// A device may have one connection for both units, and a control that a master gave to the one in
// reserve must not leave minutes later.
TEST_F(IoPass, PassiveUnitLeavesItsPortsToTheTwin) {
  Peer device = Peer::Listening();
  const int number = Peer::FreePort();
  const int client = add(NET_TCP_CLIENT, static_cast<DWORD>(device.port()));
  const int server = add(NET_TCP_SERVER, static_cast<DWORD>(number));
  Peer peer;
  ASSERT_TRUE(until([&] { return peer.accept(device); }));
  Peer master = Peer::Connected(number);
  ASSERT_TRUE(opens(client) && opens(server));
  SioParam[client].Status = 1;
  SioParam[server].iCreateFailCnt = 50;  // no master has called for a while
  DsDedurizuvu.FendMsg.iRunMode = 1;
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  AddNode(client, "out", 3);
  master.send("close");
  for (int i = 0; i < 20; ++i) pass();
  EXPECT_TRUE(peer.hungUp());
  EXPECT_EQ(master.heard(), "");
  EXPECT_NE(SioParam[server].OpenFlag, kPortOpen);
  EXPECT_EQ(SioParam[client].Status, 0);
  Peer another = Peer::Connected(number);
  another.send("close");

  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  OpenAllPort();
  EXPECT_GE(SioParam[server].LiSock, 0) << "it takes over at once";
  ASSERT_TRUE(until([&] { return peer.accept(device); }));
  ASSERT_TRUE(opens(client));
  master = Peer::Connected(number);
  master.send("hello");
  EXPECT_TRUE(arrives(server, "hello"));
  EXPECT_EQ(peer.heard(), "");
}

std::string Served;
int Watching = -1;

TEST_F(IoPass, ClientsAreServedInTheirOrderWhenSomethingIsReady) {
  // Their descriptors may lie beyond what select could watch.
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  ASSERT_GT(limit.rlim_cur, 1500U);
  int pipes[2];
  ASSERT_EQ(pipe(pipes), 0);
  Watching = dup2(pipes[0], 1500);
  ASSERT_EQ(Watching, 1500);
  Served.clear();
  JoinIoPass({[](PollSet& set) { set.add(Watching, false); },
              [](const PollSet& set) { Served += set.readable(Watching) ? 'R' : '-'; }});
  JoinIoPass({[](PollSet&) {}, [](const PollSet&) { Served += '2'; }});
  pass();
  EXPECT_EQ(Served, "");
  ASSERT_EQ(write(pipes[1], "x", 1), 1);
  pass();
  EXPECT_EQ(Served, "R2");
  for (const int fd : {pipes[0], pipes[1], Watching}) close(fd);
}

}  // namespace
