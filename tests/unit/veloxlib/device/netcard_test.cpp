/*
 * Runs the network card code against files under a test root and veth links in a network namespace
 * of its own. A test stores settings in a zeroed parameter file or sets up links with ip, calls an
 * init, update, write or command function, and compares the global address tables, the file's
 * bytes or a log written by shell scripts. SetUp has to come first, because it supplies both the
 * namespace and the empty store.
 */
#include "device/netcard.h"

#include <sys/resource.h>

#include <cerrno>
#include <cstdlib>
#include <vector>

#include "device/paramstore.h"
#include "device_test.h"
#include "records/state.h"

namespace {

class NetCard : public Device {
 protected:
  void SetUp() override {
    Device::SetUp();
    // A new namespace for each test keeps links away from the machine's own network and from the
    // links of the test before.
    if (!PrivateIpc() || unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "no private network here";
    Write("opt/data/eeprom.bin", std::string(kParameterStoreBytes, '\0'));
  }
  void Program(const std::string& path, const std::string& lines) const {
    Write(path, "#!/bin/sh\n" + lines);
    std::filesystem::permissions(root / path, std::filesystem::perms::owner_all);
  }
};

TEST_F(NetCard, AMissingInterfaceHasItsStoredAddress) {
  save_ip_addr(2, 0xC0A80005);
  save_mac_addr(2, "\1\2\3\4\5\6");
  // With every byte at 0xFF beforehand, the zeros expected below can only have been written by
  // NetCardInit.
  std::memset(&HostIpAddr, 0xFF, sizeof HostIpAddr);
  NetCardInit();
  EXPECT_EQ(HostIpAddr.AllIpAddr[2], 0xC0A80005U);
  EXPECT_EQ(HostIpAddr.AllIpAddr[0], 0U);
  EXPECT_EQ(HostIpAddr.GatewayAddr[3], 0U);
  EXPECT_EQ(std::string(NetCardMacCode[2], 6), "\1\2\3\4\5\6");
}

TEST_F(NetCard, CardsAreCalledEthOrAsTheSystemCallsThem) {
  const auto links = [](const std::string& words) {
    return std::system(("ip link " + words).c_str()) == 0;
  };
  const auto names = [] {
    std::string all;
    for (int net = 0; net < kNetCards; ++net) all += NetCardName(net) + ' ';
    return all;
  };
  if (!links("add enp2s0 type veth peer name wan0")) GTEST_SKIP() << "no cards here";
  // enp1s0 is created after enp2s0 yet comes first, so names are sorted, not taken in order of
  // creation. end0.5 and wan0 don't count as cards, and the slots left over fall back to eth2 and
  // eth3.
  ASSERT_TRUE(links("add end0.5 type veth peer name enp1s0"));
  EXPECT_EQ(names(), "enp1s0 enp2s0 eth2 eth3 ");
  ASSERT_EQ(std::system("ip addr add 10.0.0.2/24 dev enp2s0"), 0);
  ASSERT_TRUE(links("set enp2s0 address 02:00:00:00:00:07"));
  save_ip_addr(0, 0x0A000101);
  NetCardInit();
  EXPECT_EQ(HostIpAddr.AllIpAddr[0], 0x0A000101U);
  EXPECT_EQ(HostIpAddr.AllIpAddr[1], 0x0A000002U);
  EXPECT_EQ(NetCardMacCode[1][5], 7);
  // One interface called eth1 is enough to switch all four names back to the eth form, though no
  // other eth interface exists.
  ASSERT_TRUE(links("set wan0 name eth1"));
  EXPECT_EQ(names(), "eth0 eth1 eth2 eth3 ");
}

TEST_F(NetCard, AnAddressThatComesOrChangesIsTakenOver) {
  const auto run = [](const std::string& words) { return std::system(words.c_str()) == 0; };
  if (!run("ip link add eth0 address 02:00:00:00:00:07 type veth peer name eth1")) GTEST_SKIP();
  save_ip_addr(0, 0x0A000001);
  save_mac_addr(0, "\1\2\3\4\5\6");
  save_ip_addr(2, 0x0A000003);
  NetCardInit();
  // The steps build on each other. Stored values hold until the interface has an address; then its
  // address and MAC (ending in 7) replace them. Deleting the address keeps the last one known, and
  // a different address is taken over.
  const struct {
    const char* what;
    DWORD address;
    char mac;
  } steps[] = {{"true", 0x0A000001, 6},  // none yet
               {"ip addr add 10.0.0.1/24 dev eth0", 0x0A000001, 7},
               {"ip addr del 10.0.0.1/24 dev eth0", 0x0A000001, 7},
               {"ip addr add 10.0.0.9/24 dev eth0", 0x0A000009, 7}};
  for (const auto& step : steps) {
    ASSERT_TRUE(run(step.what));
    NetCardUpdate();
    EXPECT_EQ(HostIpAddr.AllIpAddr[0], step.address) << step.what;
    EXPECT_EQ(NetCardMacCode[0][5], step.mac) << step.what;
    // Card 2 has no interface, so each update has to leave its stored address alone.
    EXPECT_EQ(HostIpAddr.AllIpAddr[2], 0x0A000003U);
  }
}

TEST_F(NetCard, WithoutAFreeDescriptorNothingChanges) {
  if (std::system("ip link add eth0 type veth peer name eth1 &&"
                  "ip addr add 10.0.0.1/24 dev eth0") != 0)
    GTEST_SKIP();
  save_ip_addr(0, 0x0A000009);
  NetCardInit();
  std::vector<int> taken;
  rlimit before;
  getrlimit(RLIMIT_NOFILE, &before);
  // Only the soft limit drops, so that it can be raised again afterwards; 64 keeps the loop that
  // uses up the descriptors short.
  const rlimit few{64, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  for (int fd; (fd = dup(0)) >= 0;) taken.push_back(fd);
  EXPECT_EQ(NetCardName(1), "eth1");
  NetCardUpdate();
  EXPECT_EQ(HostIpAddr.AllIpAddr[0], 0x0A000001U);
  for (const int fd : taken) close(fd);
  setrlimit(RLIMIT_NOFILE, &before);
}

TEST_F(NetCard, WhatIsSetIsSaved) {
  HostIpAddr = {};
  HostIpAddr.AllIpAddr[3] = 0x0A000001;
  save_ip_addr(0, 0x0A0000FE);  // 0 in the table: the stored one stays
  WriteNetCardIpAddr();
  // Addresses start at byte 40, four bytes per card: card 0 at 40, card 3 at 40 + 3 * 4 = 52.
  EXPECT_EQ(Read("opt/data/eeprom.bin").substr(40, 16),
            std::string("\x0A\0\0\xFE\0\0\0\0\0\0\0\0\x0A\0\0\1", 16));
  std::memset(NetCardMacCode, 0, sizeof NetCardMacCode);
  NetCardMacCode[1][5] = 7;
  NetCardMacCode[2][5] = 8;
  WriteNetMacCode();
  // Card 1's last MAC byte lies at 16 + 6 + 5 = 27, the twelfth byte read here. The 8 set for card
  // 2 doesn't appear in these 24 bytes.
  EXPECT_EQ(Read("opt/data/eeprom.bin").substr(16, 24),
            std::string(11, '\0') + '\7' + std::string(12, '\0'));
}

TEST_F(NetCard, TheCarrierFileTellsTheLink) {
  // 9 is no carrier value, so it shows that a failed read leaves the caller's variable untouched.
  int status = 9;
  EXPECT_EQ(read_net_carrier_status("eth0", &status), -1);
  Write("sys/class/net/eth0/carrier", "");
  EXPECT_EQ(read_net_carrier_status("eth0", &status), -1);
  EXPECT_EQ(status, 9);
  Write("sys/class/net/eth0/carrier", "0\n");
  EXPECT_EQ(read_net_carrier_status("eth0", &status), 0);
  EXPECT_EQ(status, 0);
  Write("sys/class/net/eth0/carrier", "1\n");
  EXPECT_EQ(read_net_carrier_status("eth0", &status), 0);
  EXPECT_EQ(status, 1);
}

TEST_F(NetCard, TheGatewayIsReadFromTheRoutes) {
  // The parser has to pass over a subnet route and a default route without a gateway, and then
  // match the interface name: eth1 gets no gateway from eth0's route.
  Program("sbin/ip",
          "echo '10.0.0.0/24 dev eth0 scope link'\n"
          "echo 'default'\n"
          "echo 'default via 10.0.0.1 dev eth0 metric 5'\n");
  char gateway[20] = "";
  EXPECT_EQ(get_net_info("eth1", nullptr, nullptr, nullptr, gateway), 1);
  EXPECT_STREQ(gateway, "");
  EXPECT_EQ(get_net_info("eth0", nullptr, nullptr, nullptr, gateway), 1);
  EXPECT_STREQ(gateway, "10.0.0.1");
  EXPECT_EQ(get_net_info("eth0", gateway, nullptr, nullptr, nullptr), 0);  // no such interface
}

TEST_F(NetCard, StoredSettingsBecomeCommands) {
  // Both scripts append their own name and arguments to one log, so the order of the commands is
  // tested too.
  const std::string log = "echo ${0##*/} $* >> " + (root / "log").string() + "\n";
  Program("sbin/ifconfig", log);
  Program("sbin/route", log);
  save_ip_addr(0, 0xC0A80304);
  save_net_mask(0, 0xFFFF0000);
  save_gateway(0, 0xC0A80001);
  save_ip_addr(1, 0xFFFFFFFF);
  EXPECT_EQ(SetCurNetIpAddr(), 0);
  EXPECT_EQ(Read("log"),
            "ifconfig eth0 192.168.3.4 netmask 255.255.0.0 broadcast 192.168.255.255\n"
            "route add -net 0.0.0.0 netmask 0.0.0.0 gw 192.168.0.1 dev eth0\n"
            "route add -net 224.0.0.0 netmask 224.0.0.0 dev eth1\n");
}

TEST_F(NetCard, ACommandsEndIsTold) {
  // A command that exits counts as success whatever its code, which is passed on in errno; one
  // killed by a signal gives -1 and EINVAL.
  EXPECT_EQ(execute(1, "/bin/sh", "-c", "exit 2", nullptr), 0);
  EXPECT_EQ(errno, 2);
  EXPECT_EQ(execute(1, "/bin/sh", "-c", "kill -9 $$", nullptr), -1);
  EXPECT_EQ(errno, EINVAL);
}

TEST_F(NetCard, TheMobileLinksStateIsItsPorts) {
  ResetSharedState();
  EXPECT_EQ(get_nb_port_status(), 0);
  MaxPortNum = 3;
  iValidPortNum = 2;
  // ValidPort holds port numbers: its second entry leads to port 2, whose status 3 is reported as
  // plain 1.
  ValidPort[0] = 0;
  ValidPort[1] = 2;
  std::strcpy(SioParam[2].ProtocolName, "MQTT_NB");
  SioParam[2].Status = 3;
  EXPECT_EQ(get_nb_port_status(), 1);
}

}  // namespace
