/*
 * Calls the save and read functions of the parameter store and compares the file behind them byte
 * by byte. Each test begins with a file of full size filled with zeros; some refill it with a
 * pattern so that a stray write shows. Numbers are stored with the highest byte first, and access
 * goes through a semaphore that a test can hold itself to force timeouts. Bad numbers, a short
 * file and an absent file have to end in defaults, not in a write.
 */
#include "device/paramstore.h"

#include <cerrno>
#include <chrono>

#include "device/semaphores.h"
#include "device_test.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using testing::ElementsAre;

constexpr char kFile[] = "opt/data/eeprom.bin";

class ParameterStore : public Device {
 protected:
  void SetUp() override {
    Device::SetUp();
    if (!PrivateIpc()) GTEST_SKIP() << "no private semaphores here";
    Write(kFile, std::string(kParameterStoreBytes, '\0'));
  }
  std::string At(std::size_t address, std::size_t len) const {
    return Read(kFile).substr(address, len);
  }
};

// Other programs of the gateway read the same bytes, so each setting's place counts.
TEST_F(ParameterStore, SettingsStandAtTheirPlaces) {
  save_ip_addr(1, 0xC0A8010A);
  save_gateway_optical(1, 0x0A000001);
  save_eeprom_net_mask(4, 0xFFFFFF00);
  save_eeprom_dns(5, 0x08080404);
  save_port_baudrate(2, 9600);
  save_port_linetype(16, 3);
  save_port_handshake(33, 1);
  save_port_chars(32, 1, 2, 3, 4);
  save_timezone(-8);
  save_eeprom_out_gps_tmmessage_timezone(4, 8);
  save_txd_select(0x0102, 2);
  save_velox_run_degree(0x0304);
  save_admin_password(0x01020304);
  // Addresses follow from the number: card 1's IP is at 40 + 4 = 44, port 2's record at 60 + 2 *
  // 10 = 80. Ports 16 to 31 have records of 19 bytes from 464 on, which puts port 16's line type
  // at 469. Values with zero bytes need the s suffix, or the string would end at the first zero.
  const struct {
    std::size_t address;
    std::string bytes;
  } cases[] = {{44, "\xC0\xA8\x01\x0A"},
               {800, "\x0A\x00\x00\x01"s},
               {788, "\xFF\xFF\xFF\x00"s},
               {942, "\x08\x08\x04\x04"},
               {80, "\x00\x00\x25\x80"s},
               {469, "\x03"},
               {429, "\x01"},
               {395, "\x01\x02\x03\x04"},
               {332, "\xFF\xFF\xFF\xF8"},
               {824, "\x00\x00\x00\x08"s},
               {56, "\x01\x02\xFF\xFF"},
               {852, "\x03\x04"},
               {946, "\x01\x02\x03\x04"}};
  for (const auto& c : cases) EXPECT_EQ(At(c.address, c.bytes.size()), c.bytes) << c.address;
  // No save may make the file longer.
  EXPECT_EQ(Read(kFile).size(), std::size_t{kParameterStoreBytes});

  eeprom_u32_t baud = 0;
  read_port_baudrate(2, &baud);
  EXPECT_EQ(baud, 9600U);
  eeprom_i32_t zone = 0;
  read_timezone(&zone);
  EXPECT_EQ(zone, -8);
  WORD threshold = 0;
  WORD mode = 0;
  read_txd_select(&threshold, &mode);
  // The mode saved as 2 is stored, and comes back, as 0xFFFF.
  EXPECT_EQ(mode, 0xFFFF);
}

TEST_F(ParameterStore, TheSerialNumberIsTheIdentifierOrItsDigits) {
  // The 16 bytes are taken as text if they are printable up to a tail of zeros. A control
  // character, or a zero with something behind it, turns all of them into 32 hex digits.
  const struct {
    std::string guid;
    const char* serial;
  } cases[] = {{"AB12" + std::string(12, '\0'), "AB12"},
               {"0123456789ABCDEF", "0123456789ABCDEF"},
               {std::string(16, '\0'), ""},
               {"\x01" + std::string(15, 'A'), "01414141414141414141414141414141"},
               {"A\0B"s + std::string(13, '\0'), "41004200000000000000000000000000"}};
  for (const auto& c : cases) {
    save_equipment_guid(c.guid.data());
    char serial[65];
    // Filled with a visible character, the buffer would show a terminator that wasn't written.
    std::memset(serial, '?', sizeof serial);
    read_equipment_sn(serial, sizeof serial);
    EXPECT_STREQ(serial, c.serial);
  }
  // The identifier has its own way in.
  save_to_eeprom(10, "xx", 2);
  EXPECT_EQ(At(10, 2), "\0\0"s);
}

TEST_F(ParameterStore, OnePortCarriesTheTimeStamp) {
  // The 0xEE pattern reveals exactly which bytes change: the flag of every other port is cleared,
  // and port 16's, at 464 + 17 = 481, becomes 1 although 5 was passed.
  Write(kFile, std::string(kParameterStoreBytes, '\xEE'));
  save_port_timestamp(16, 5);
  std::string expected(kParameterStoreBytes, '\xEE');
  for (std::size_t port = 0; port < 16; ++port) expected[336 + port] = '\0';
  for (std::size_t port = 16; port < 32; ++port) expected[464 + 19 * (port - 16) + 17] = '\0';
  expected[401] = expected[436] = '\0';
  expected[481] = '\1';
  EXPECT_EQ(Read(kFile), expected);
}

TEST_F(ParameterStore, BitsAndLevelsAreSetAlone) {
  save_dscom_tr_config_word(9, 1);
  save_dscom_tr_config_word(8, 1);
  save_dscom_tr_config_word(8, 0);
  // Bits count from the low end of each byte, so number 9 is bit 1 of the second byte, value 2.
  // Setting and clearing number 8 in the same byte mustn't disturb it.
  EXPECT_EQ(At(854, 5), "\0\2\0\0\0"s);
  save_port_rts_dtr(3, 7, 1);
  // 255 leaves the first level as it is, where 7 was stored as 1; only the second changes to 0.
  save_port_rts_dtr(3, 255, 0);
  EXPECT_EQ(At(306, 2), "\1\0"s);
}

TEST_F(ParameterStore, NumbersOutOfRangeAddressNothing) {
  const std::string before(kParameterStoreBytes, '\x11');
  Write(kFile, before);
  // 33 is the last port, so 34 is the first number past the end. 1 << 30 would overflow an int if
  // it were multiplied by a record size before the range check.
  for (const int number : {-1, 34, 40, 1 << 30}) {
    save_port_baudrate(number, 1);
    save_port_chars(number, 1, 2, 3, 4);
    save_port_rts_dtr(number, 1, 1);
    save_port_timestamp(number, 1);
    save_dscom_tr_config_word(number, 1);
    save_dscom_data_comm_mode(number, 1);
    save_ip_addr(number, 1);
    save_eeprom_out_gps_pulse_type(number, 1);
    EXPECT_EQ(save_eeprom_gateway(number, 1), 1);
    EXPECT_EQ(save_eeprom_dns(number, 1), 1);

    // Readers differ in what they do with a bad number: port settings get defaults, the resistor
    // -1 and the MAC zeros, while the IP address stays as the caller had it.
    eeprom_u32_t baud = 0;
    eeprom_u32_t flags = 0;
    BYTE control = 0;
    BYTE type = 9;
    read_port_parameter(number, &baud, &control, &type, &flags);
    EXPECT_EQ(baud, 19200U);
    EXPECT_EQ(control, 3);
    EXPECT_EQ(type, 0);
    EXPECT_EQ(flags, 0x70000000U);
    BYTE chars[4];
    read_port_chars(number, &chars[0], &chars[1], &chars[2], &chars[3]);
    EXPECT_THAT(chars, ElementsAre(17, 18, 19, 20));
    int resistor = 0;
    read_dscom_tr_config_word(number, &resistor);
    EXPECT_EQ(resistor, -1);
    BYTE mac[6] = {1, 2, 3, 4, 5, 6};
    read_mac_addr(number, mac);
    EXPECT_THAT(mac, testing::Each(0));
    eeprom_u32_t ip = 77;
    read_ip_addr(number, &ip);
    EXPECT_EQ(ip, 77U);
  }
  EXPECT_EQ(Read(kFile), before);
}

TEST_F(ParameterStore, AProgramThatHangsWithTheLockCostsOneWait) {
  // This is the store's own lock, so every save below has to give up waiting for it.
  const int lock = ds_get_semaphore(11111);
  ASSERT_EQ(ds_acquire_semaphore(lock), 0);
  const auto start = std::chrono::steady_clock::now();
  for (int port = 0; port < 5; ++port) save_port_parameter(port, 9600, 3, 0, 0);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 4900ms);  // five waits take 5 s
  EXPECT_EQ(At(60, 4), "\0\0\0\0"s);
  ASSERT_EQ(ds_release_semaphore(lock), 0);
  // Once the lock is free, the next save has to work at once; the earlier timeout mustn't keep
  // blocking it.
  save_port_baudrate(0, 9600);
  EXPECT_EQ(At(60, 4), "\0\0\x25\x80"s);
}

TEST_F(ParameterStore, AMissingOrCutStoreLeavesDefaults) {
  // The count takes bytes 852 and 853, and a file of 853 bytes ends after the first of them.
  Write(kFile, std::string(853, '\x22'));
  WORD starts = 0;
  read_velox_run_degree(&starts);
  EXPECT_EQ(starts, 0);  // only one of its two bytes is there

  std::filesystem::remove(root / kFile);
  read_velox_run_degree(&starts);
  EXPECT_EQ(starts, 0);
  BYTE byte;
  EXPECT_EQ(eeprom_read(0, 1, &byte), -1);
  EXPECT_EQ(errno, EINVAL);
  // Saving doesn't create the file when there is none.
  save_velox_run_degree(1);
  EXPECT_FALSE(std::filesystem::exists(root / kFile));
  char serial[65] = "?";
  read_equipment_sn(serial, sizeof serial);
  EXPECT_STREQ(serial, "");
}

}  // namespace
