/*
 * Checks what the configbegin, portbegin, rtubegin and protocolbegin lines leave in the shared
 * port records, and which driver hooks run as a result. Most tests load a text through Site and
 * read the global records directly; those with several cases call Start first, so that no row
 * inherits state. Port numbers in the text count from 1, while records, ValidPort and partner
 * fields count from 0. Much of the expected data is fallback: an item out of range turns into a
 * default or gives up the setting it belongs to.
 */
#include <arpa/inet.h>

#include <functional>

#include "port/netport.h"
#include "unit/veloxlib/config/site.h"

using testing::ElementsAre;

namespace {

using Ports = Site;

TEST_F(Ports, FrontEndItemsFollowTheirRules) {
  const FEND_DEF& fend = DsDedurizuvu.FendMsg;
  // Item 0 adds to the four serial lines: 20 gives 24, while 200 and -1 both give 4 + 128 = 132.
  // Numbers may be hexadecimal, 0x1BD0 being 7120. For item 25 two flags are folded into one
  // result, the first as tens: bit 1 sets it to 1, bit 4 to 2, bit 2 sets the other flag, and with
  // 7 bit 1 wins over bit 4, giving 11.
  const struct {
    int item;
    const char* text;
    std::function<int()> value;
    int expected;
  } cases[] = {
      {0, "20", [] { return int{MaxPortNum}; }, 24},
      {0, "200", [] { return int{MaxPortNum}; }, 132},
      {0, "-1", [] { return int{MaxPortNum}; }, 132},
      {1, "0x1BD0", [] { return int{DsDedurizuvu.Host_Socket_Port}; }, 7120},
      {1, "", [] { return int{DsDedurizuvu.Host_Socket_Port}; }, 7119},
      {14, "0", [&] { return int{fend.iPortOffset}; }, 0},
      {14, "-2147483648", [&] { return int{fend.iPortOffset}; }, 0},
      {14, "21", [&] { return int{fend.iPortOffset}; }, 20},
      {17, "", [&] { return int{fend.iSendAiMode}; }, 2},
      {17, "9", [&] { return int{fend.iSendAiMode}; }, 3},
      {18, "2", [&] { return int{fend.iSendPiMode}; }, 2},
      {21, "65025", [] { return int{DsDedurizuvu.PortNumberUdp}; }, 65025},
      {25, "1", [] { return DsDedurizuvu.mqtt_local_enabled * 10 + DsDedurizuvu.rt_logic_enabled; },
       10},
      {25, "2", [] { return DsDedurizuvu.mqtt_local_enabled * 10 + DsDedurizuvu.rt_logic_enabled; },
       1},
      {25, "4", [] { return DsDedurizuvu.mqtt_local_enabled * 10 + DsDedurizuvu.rt_logic_enabled; },
       20},
      {25, "7", [] { return DsDedurizuvu.mqtt_local_enabled * 10 + DsDedurizuvu.rt_logic_enabled; },
       11},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.item) + "=" + c.text);
    Start();
    // That many commas leave the items before it empty, so they take their defaults.
    Load("configbegin," + std::string(static_cast<std::size_t>(c.item), ',') + c.text + ",end\n");
    EXPECT_EQ(c.value(), c.expected);
  }
}

TEST_F(Ports, LongHostAddressesStayInTheirFields) {
  const std::string longText(200, '7');
  Load("configbegin,,,,," + longText + "," + longText + "," + longText + "," + longText + "," +
       longText + ",end\n");
  // 30 characters and a terminator are kept of the 200; a longer copy would run on into the
  // neighbouring address.
  EXPECT_STREQ(DsDedurizuvu.HostLink[0].TcpIpAddr[1], std::string(30, '7').c_str());
  EXPECT_STREQ(DsDedurizuvu.HostLink[1].TcpIpAddr[0], "");
  EXPECT_STREQ(DsDedurizuvu.FendMsg.SetTcpIpAddr[0], std::string(30, '7').c_str());
}

TEST_F(Ports, AnotherVersionEndsTheProcess) {
  // A later version, a missing V, a V without a number and one followed by nan. Each load runs in
  // a child process, so its exit doesn't end the test program.
  for (const char* version : {"V2.08", "2.07", "Vnan", "V"})
    EXPECT_EXIT(Load("configbegin," + std::string(24, ',') + version + ",0,end\n"),
                testing::ExitedWithCode(1), "")
        << version;
  Load(kFrontEnd);
  EXPECT_FLOAT_EQ(DsDedurizuvu.fConfigKernelVersion, 2.07F);
}

TEST_F(Ports, SerialLine) {
  Load(
      std::string(kFrontEnd) +
      "portbegin,1,9600,E,7,2,2,1,1113,0,3,1,20,modbus,,,,0,0,0,0,0,0,0,0,3,0.01,0.02,7,3,0,4,end\n"
      "portbegin,2,1200,o,8,1.5,7,3,,,,,,MODBUS,end\n");
  const SIO_PARAM_SERIAL_DEF& line = *SioParam[0].m_psSerial;
  EXPECT_EQ(line.Baud, 9600U);
  // Three codes packed two bits apart: 2 + 8 + 32 = 42. Parity sits on top, with E as 2 and o as
  // 1, in either letter case.
  EXPECT_EQ(line.CommMode, 2 | 2 << 2 | 2 << 4);
  EXPECT_EQ(line.WorkMode, 2);
  EXPECT_EQ(line.HandshakeMode, 1);
  // The single item 1113 holds both characters in hexadecimal, 11 to resume and 13 to stop.
  EXPECT_EQ(line.XonChar2, 0x11);
  EXPECT_EQ(line.XoffChar1, 0x13);
  EXPECT_EQ(line.ChSelect, 0);
  EXPECT_EQ(line.FreqSelect, 3);
  EXPECT_EQ(line.IsMaskSpace, 1);
  EXPECT_EQ(line.Tinterval, 20);
  EXPECT_EQ(SioParam[0].NetType, NET_SERIAL);
  // The index in the fixture's driver table, found although the line writes modbus in small
  // letters.
  EXPECT_EQ(SioParam[0].ProtocolIdx, 2);
  EXPECT_EQ(Velox(0).Retry, 3U);
  // 0.01 and 0.02 are too short and become 1.0 and 0.03; an unknown port type of 7 becomes
  // forwarding.
  EXPECT_EQ(Velox(0).RetryTime, 1.0);
  EXPECT_EQ(Velox(0).WaitTime, 0.03);
  EXPECT_EQ(Velox(0).PortType, PORT_FORWARDING);
  EXPECT_EQ(Velox(0).CheckTime, 3);
  EXPECT_EQ(Velox(0).ProvYkYtMsg.m_iTimeOut, 10) << "0 seconds would refuse every control";
  EXPECT_EQ(SioParam[0].dchecktime, 180);
  EXPECT_EQ(SioParam[1].dchecktime, 180) << "its line ends before";
  EXPECT_EQ(SioParam[1].m_psSerial->CommMode, 3 | 3 << 2 | 1 << 4);
  // 7 is no work mode and falls back to 0, where the first line's 2 was kept.
  EXPECT_EQ(SioParam[1].m_psSerial->WorkMode, 0);
  EXPECT_THAT(std::vector(ValidPort, ValidPort + iValidPortNum), ElementsAre(0, 1));
}

TEST_F(Ports, NetworkConnections) {
  // The items are port, address and type, then the same for a second connection. An unaccepted
  // first type, 8 or 5, or a type 2 without an address clears both connections, even if the second
  // is sound. The port itself stays, with its driver.
  const struct {
    const char* items;
    int type, port;
    const char* address;
    int secondType, secondPort;
  } cases[] = {
      {"2404,192.168.1.10,3,0,0.0.0.0,0", 3, 2404, "192.168.1.10", 0, 0},
      {"2404,192.168.1.10,8,5000,10.0.0.1,1", 0, 0, "0.0.0.0", 0, 0},
      {"2404,192.168.1.10,5,5000,10.0.0.1,1", 0, 0, "0.0.0.0", 0, 0},
      {"2404,192.168.1.10,1,5000,10.0.0.1,7", 1, 2404, "192.168.1.10", 7, 5000},
      {"2404,192.168.1.10,6,5000,,6", 6, 2404, "192.168.1.10", 6, 5000},
      {"2404,0.0.0.0,2,5000,10.0.0.1,1", 0, 0, "0.0.0.0", 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.items);
    Start();
    Load(std::string(kFrontEnd) + "portbegin,5," + c.items + ",MODBUS,end\n");
    const SIO_PARAM_DEF& port = SioParam[4];
    EXPECT_EQ(port.NetType, c.type);
    EXPECT_EQ(port.NetPort, static_cast<DWORD>(c.port));
    EXPECT_EQ(DWORD{port.NetCommIpAddr}, inet_addr(c.address));
    EXPECT_EQ(port.ReceiveNetType, c.secondType);
    EXPECT_EQ(port.ReceiveNetPort, static_cast<DWORD>(c.secondPort));
    EXPECT_EQ(port.ProtocolIdx, 2);
    EXPECT_EQ(port.m_psSerial, nullptr);
  }
}

// Numbers don't tell serial lines from network ports: each line does.
TEST_F(Ports, SerialLineNumberedAfterANetworkPort) {
  Load(std::string(kFrontEnd) + "portbegin,5,502,10.0.0.5,3,0,0.0.0.0,0,MODBUS,end\n" +
       Port(6, "1,0,0,0,0,0,0"));
  EXPECT_EQ(SioParam[4].m_psSerial, nullptr);
  EXPECT_EQ(SioParam[4].NetType, NET_TCP_CLIENT);
  ASSERT_NE(SioParam[5].m_psSerial, nullptr);
  EXPECT_EQ(SioParam[5].NetType, NET_SERIAL);
  // A serial line beyond the four known ones raises the serial count from 4 to 5 and the total
  // from 132 to 133.
  EXPECT_EQ(MaxSerialPortNum, 5);
  EXPECT_EQ(MaxPortNum, 133);
}

TEST_F(Ports, CountsStayWithinThePortRecords) {
  // 33 lines and 128 further ports make 161. Numbers up to 170 and port 161 written three times
  // try to push both counts past the records; a repeated port must not be listed twice.
  Start(33);
  std::string config = kFrontEnd;
  for (int number = 1; number <= 170; ++number) config += Port(number, "0,0,0,0,0,0,0");
  config += Port(161, "0,0,0,0,0,0,0") + Port(161, "0,0,0,0,0,0,0");
  Load(config);
  EXPECT_EQ(MaxPortNum, kMaxPorts);
  EXPECT_EQ(iValidPortNum, kMaxPorts);
}

TEST_F(Ports, APartnerOutsideThePortsLeavesAPortAlone) {
  // The port under test is number 2, index 1, which is also the fallback for a partner. A bad
  // master drops the slave with it: 300,1 gives 1 and 1, not slave 0. A bad slave leaves the
  // master alone: 1,200 gives 0 and 1. A channel of 200 switches the double channel off.
  const struct {
    const char* items;  // master, slave, host port, no points, double channel and on
    int master, slave, doubleChannel, channel;
  } cases[] = {
      {"1,2,,0,0,0,0,0,0,0,0", 0, 1, 0, 0},         {"0,2,,0,0,0,0,0,0,0,0", 1, 1, 0, 0},
      {"300,1,,0,0,0,0,0,0,0,0", 1, 1, 0, 0},       {"258,2,,0,0,0,0,0,0,0,0", 1, 1, 0, 0},
      {"1,200,,0,0,0,0,0,0,0,0", 0, 1, 0, 0},       {",,,0,0,0,0,0,0,0,1,1,3,0,5", 1, 1, 1, 3},
      {",,,0,0,0,0,0,0,0,1,1,200,0,5", 1, 1, 0, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.items);
    Start();
    Load(std::string(kFrontEnd) + "portbegin,2,9600,N,8,1,0,0,,1,0,0,0,MODBUS," + c.items +
         ",end\n");
    EXPECT_EQ(SioParam[1].MasterPort, c.master);
    EXPECT_EQ(SioParam[1].SlavePort, c.slave);
    EXPECT_EQ(SioParam[1].CurrentPort, c.master);
    EXPECT_EQ(SioParam[1].DoubleChannelFlag, c.doubleChannel);
    EXPECT_EQ(SioParam[1].InterChannel, c.channel);
  }
}

TEST_F(Ports, AChannelThatNamesNoneLeadsBack) {
  Load(std::string(kFrontEnd) + Port(1, "0,0,0,0,0,0,0") +
       "portbegin,2,9600,N,8,1,0,0,,1,0,0,0,MODBUS,,,,0,0,0,0,0,0,0,1,1,2,0,5,end\n" +
       Port(3, "0,0,0,0,0,0,0"));
  // The channel item is an index: port 2 names record 2, which is port 3. That port's own line
  // names no channel, so it receives index 1 in return.
  EXPECT_EQ(SioParam[1].InterChannel, 2);
  EXPECT_EQ(SioParam[2].InterChannel, 1);
}

TEST_F(Ports, VotingPointsOfADoubleChannel) {
  // Behind the double-channel flag come 0, channel 2, a count of 3 and the points 5, 9 and 12.
  // Retry follows the list, so reading 4 there shows that the count moved the later items along.
  Load(std::string(kFrontEnd) +
       "portbegin,1,9600,N,8,1,0,0,,1,0,0,0,MODBUS,,,,0,0,0,0,0,0,0,1,0,2,3,5,9,12,4,end\n");
  EXPECT_EQ(SioParam[0].SelectChannelYxNum, 3);
  EXPECT_EQ(SioParam[0].iSelectChannelYxPointNo[0], 5);
  EXPECT_EQ(SioParam[0].iSelectChannelYxPointNo[2], 12);
  EXPECT_EQ(Velox(0).Retry, 4U);
}

// Masters on one computer may have either of two ports that differ in their peers alone.
TEST_F(Ports, WhichShowAndSwitchTheSame) {
  const auto port = [](const std::string& number, const std::string& socket,
                       const std::string& pair, const std::string& analogs) {
    return "portbegin," + number + "," + socket + ",6,0,0.0.0.0,0,MODBUS," + pair + ",," + analogs +
           ",0,0,0,0,0,0,0,,,,1,end\n";
  };
  const std::string points = "measurebegin,1,1,,1,end\n", protocol = "protocolbegin,1,end\n";
  // Each row builds port 6 against the same port 5. With the pair 5,6 the two are partners, and an
  // empty measure line on port 6 still counts as the same service; without the pair, missing or
  // differing points make it another.
  const struct {
    const char *what, *socket, *pair, *analogs;
    std::string lines;
    bool same;
  } cases[] = {
      {"another peer", "502,10.0.0.6", ",", "1", points + protocol, true},
      {"no socket", "0,0.0.0.0", ",", "1", points + protocol, true},
      {"a second line", "502,10.0.0.5", "5,6", "1", "measurebegin,end\n" + protocol, true},
      {"more points", "502,10.0.0.5", ",", "2", points + protocol, false},
      {"other points", "502,10.0.0.5", ",", "1", "measurebegin,1,2,,1,end\n" + protocol, false},
      {"no points", "502,10.0.0.5", ",", "1", protocol, false},
      {"another map", "502,10.0.0.5", ",", "1", points + "protocolbegin,2,end\n", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    Start();
    Load(kFrontEnd + port("5", "502,10.0.0.5", c.pair, "1") + points + protocol +
         port("6", c.socket, c.pair, c.analogs) + c.lines);
    EXPECT_EQ(ServiceOf(4) == ServiceOf(5), c.same);
  }
}

// The later line replaces the earlier one whole, with its driver and its tables.
TEST_F(Ports, RepeatedPortLine) {
  Load(std::string(kFrontEnd) + Port(1, "2,0,0,0,0,0,0") + "measurebegin,1,,,,,,,,,,,,2,end\n" +
       "protocolbegin,9,end\n" + Port(2, "0,0,0,0,0,0,0") + Port(1, "5000,0,0,0,0,0,0"));
  // Port 1 moves behind port 2, as its place comes from the later line.
  EXPECT_THAT(std::vector(ValidPort, ValidPort + iValidPortNum), ElementsAre(1, 0));
  EXPECT_EQ(Velox(0).AiNum, 5000);
  // The new line has no measurebegin, so the old table must be gone rather than left with 2
  // entries beside a count of 5000.
  EXPECT_EQ(Velox(0).AiPtr, nullptr);
  // The driver is told to exit before its port is replaced, and no config call follows because the
  // new line brings no protocol text.
  EXPECT_THAT(calls,
              ElementsAre("protocolbegin,9,end 0", "exit 0", "read global", "process global"));
}

TEST_F(Ports, DriversGetTheirSettings) {
  Load(std::string(kFrontEnd) + Port(1, "1,0,0,0,0,0,0") + "\nmeasurebegin,end\n" +
       "protocolbegin,3,inf,end\r\n" + Port(2, "1,0,0,0,0,0,0") + "measurebegin,end\n" +
       "protocolbegin,no closing word,\n" + "portbegin,3,,,,,,,,,,,,unheard of,1,end\n" +
       "measurebegin,1,end\nprotocolbegin,4,end\n");
  // The text arrives up to end, without the carriage return. A text with no closing word isn't
  // passed on, nor is one for a port whose protocol nobody knows, and that port isn't listed as
  // valid.
  EXPECT_THAT(
      calls, ElementsAre("protocolbegin,3,inf,end 0", "read global", "config 0", "process global"));
  EXPECT_EQ(iValidPortNum, 2);
}

// No driver bears the name; it only switches the meters' alarm codes on.
TEST_F(Ports, APortNamedTolvyIsNoted) {
  Load(std::string(kFrontEnd) + Port(1, "1,0,0,0,0,0,0") +
       "portbegin,3,9600,N,8,1,0,0,,1,0,0,0,TOLVY,end\n");
  EXPECT_EQ(GetTolvyConfiguredPortNo(), 2);
  EXPECT_EQ(iValidPortNum, 1);
}

TEST_F(Ports, Devices) {
  Load(std::string(kFrontEnd) + Port(1, "1,0,0,0,0,0,0") +
       "rtubegin,2,1,2,3,4,5,6,7,8,,10,11,12,UnitA,x,y,z,UnitB,x,y,z,end\n" + "measurebegin,end\n" +
       Port(2, "1,0,0,0,0,0,0") + "rtubegin,2000000000,1,end\n");
  // Six counts per device come first, 1 to 6 and then 7,8,,10,11,12, followed by four texts per
  // device. The empty third count reads as 0 and keeps its place, so 10 stays the fourth. An
  // absurd device count yields no devices.
  ASSERT_EQ(Velox(0).rtu_num, 2);
  EXPECT_EQ(Velox(0).rtumeasurePtr[0].rtu_fixGroupnum, 6);
  EXPECT_EQ(Velox(0).rtumeasurePtr[1].rtu_ainum, 7);
  EXPECT_EQ(Velox(0).rtumeasurePtr[1].rtu_pinum, 0);
  EXPECT_EQ(Velox(0).rtumeasurePtr[1].rtu_samnum, 10);
  EXPECT_STREQ(Velox(0).rtumeasurePtr[1].rtu_name, "UnitB");
  EXPECT_EQ(Velox(1).rtu_num, 0);
}

TEST_F(Ports, ModeText) {
  SIO_PARAM_SERIAL_DEF line{};
  // Blanks around the items are allowed. The array is writable because the parser takes a char
  // pointer.
  char text[] = " 9600 , E,7 ,2";
  GetCommMode(text, &line);
  EXPECT_EQ(line.Baud, 9600U);
  EXPECT_EQ(line.CommMode, 2 | 2 << 2 | 2 << 4);
}

}  // namespace
