#include <fcntl.h>
#include <sys/ipc.h>
#include <sys/sem.h>
#include <termios.h>

#include <fstream>

#include "device/paramstore.h"
#include "device/semaphores.h"
#include "port/serialport.h"
#include "ports.h"

namespace {

class SerialPort : public Ports {
 protected:
  // A device on the line of this port; the one before it is unplugged.
  void plugIn(int commid) {
    unplug();
    device_ = posix_openpt(O_RDWR | O_NOCTTY | O_NONBLOCK);
    ASSERT_GE(device_, 0);
    ASSERT_EQ(grantpt(device_), 0);
    ASSERT_EQ(unlockpt(device_), 0);
    char name[32];
    std::snprintf(name, sizeof name, "dev/dscom%02d", commid + 1);
    std::filesystem::remove(root_ / name);
    std::filesystem::create_symlink(ptsname(device_), root_ / name);
    heard_.clear();
  }
  void unplug() {
    if (device_ >= 0) close(device_);
    device_ = -1;
  }
  const std::string& heard() {
    char bytes[512];
    if (const ssize_t n = read(device_, bytes, sizeof bytes); n > 0)
      heard_.append(bytes, static_cast<std::size_t>(n));
    return heard_;
  }
  void send(const std::string& text) {
    ASSERT_EQ(write(device_, text.data(), text.size()), static_cast<ssize_t>(text.size()));
  }
  ~SerialPort() override { unplug(); }

 private:
  int device_ = -1;
  std::string heard_;
};

TEST_F(SerialPort, MovesBytesBothWaysAndComesBackAfterUnplugging) {
  add(NET_UDP, static_cast<DWORD>(Peer::FreePort(SOCK_DGRAM)));
  const int port = add(NET_SERIAL);  // its number says nothing about its kind
  for (const BYTE mask_space : {0, 1}) {
    SCOPED_TRACE(int{mask_space});
    plugIn(port);
    SioParam[port].m_psSerial->IsMaskSpace = mask_space;
    ASSERT_TRUE(opens(port));
    // Bytes that a terminal would take as commands go through unchanged.
    const std::string raw("\x03\x04\r\n\x11\x13\x7f\x00\xff", 9);
    send(raw);
    EXPECT_TRUE(arrives(port, raw));
    // More than the line takes at once.
    const std::string frame = Pattern(20000) + raw;
    AddNode(port, frame.data(), static_cast<int>(frame.size()));
    AddNode(port, "next", 4);
    EXPECT_TRUE(until([&] { return heard().size() >= frame.size() + 4; }));
    EXPECT_TRUE(heard() == frame + "next");

    unplug();
    ASSERT_TRUE(until([&] { return SioParam[port].OpenFlag != kPortOpen; }));
    got.clear();
  }
}

TEST_F(SerialPort, LineSettingsReachTheLineAndTheStore) {
  std::ofstream(root_ / "opt/data/eeprom.bin") << std::string(kParameterStoreBytes, '\0');
  const struct {
    DWORD baud;
    speed_t speed;
    BYTE commmode, workmode;
    int control, resistor;
  } rows[] = {
      // A pseudo-terminal has 8 bits and no parity, whatever it is told.
      {9601, B9600, 0x07, 0, 0x03, 0},      // one stop bit
      {1, B50, 0x0B, 2, 0x07, 0},           // two
      {460800, B230400, 0x0F, 3, 0x0B, 1},  // one and a half
  };
  const int port = add(NET_SERIAL);
  plugIn(port);
  for (const auto& row : rows) {
    SCOPED_TRACE(row.baud);
    SIO_PARAM_SERIAL_DEF& line = *SioParam[port].m_psSerial;
    line.Baud = row.baud;
    line.CommMode = row.commmode;
    line.WorkMode = row.workmode;
    const int fds = OpenSerialPort(port, O_RDWR | O_NOCTTY | O_NONBLOCK);
    ASSERT_GE(fds, 0);
    termios settings;
    ASSERT_EQ(tcgetattr(fds, &settings), 0);
    EXPECT_EQ(cfgetospeed(&settings), row.speed);
    eeprom_u32_t baud = 0;
    BYTE control = 0xFF, type = 0xFF;
    int resistor = -1;
    read_port_baudrate(port, &baud);
    read_port_linecontrol(port, &control);
    read_port_linetype(port, &type);
    read_dscom_tr_config_word(port, &resistor);
    EXPECT_EQ(baud, row.baud);
    EXPECT_EQ(control, row.control);
    EXPECT_EQ(type, row.workmode);
    EXPECT_EQ(resistor, row.resistor);
  }

  // Opening again and again must not wear out the store.
  const auto store = root_ / "opt/data/eeprom.bin";
  const auto long_ago = std::filesystem::last_write_time(store) - std::chrono::hours(1);
  std::filesystem::last_write_time(store, long_ago);
  ASSERT_GE(OpenSerialPort(port, O_RDWR | O_NOCTTY | O_NONBLOCK), 0);
  EXPECT_EQ(std::filesystem::last_write_time(store), long_ago);
}

// A pseudo-terminal keeps its settings, and refuses what it lacks when it has all the rest already.
TEST_F(SerialPort, ALineWithParityOpensAgain) {
  const int port = add(NET_SERIAL);
  for (const BYTE commmode : {0x27, 0x16}) {  // 8 bits, even; 7 bits, odd
    plugIn(port);
    SioParam[port].m_psSerial->CommMode = commmode;
    for (int i = 0; i < 2; ++i)
      EXPECT_GE(OpenSerialPort(port, O_RDWR | O_NOCTTY | O_NONBLOCK), 0) << int{commmode};
  }
  // Its other end refuses the same, and is none: like a device without parity.
  const int device = posix_openpt(O_RDWR | O_NOCTTY);
  EXPECT_EQ(set_linecontrol(device, 8, 1, 0), 0);
  EXPECT_EQ(set_linecontrol(device, 8, 1, 1), 0);
  EXPECT_EQ(set_linecontrol(device, 8, 1, 1), EINVAL);
  close(device);
}

TEST_F(SerialPort, NearestStandardRate) {
  for (const auto& [asked, rate] : {std::pair{0, 50},
                                    {62, 50},
                                    {63, 75},
                                    {8400, 7200},
                                    {8401, 9600},
                                    {172799, 115200},
                                    {172800, 230400}})
    EXPECT_EQ(ConvBaudRate(asked), rate) << asked;
}

TEST_F(SerialPort, OutputPausesWhileAnotherProgramHoldsTheWriteSemaphore) {
  const int port = add(NET_SERIAL);
  plugIn(port);
  ASSERT_TRUE(opens(port));
  sem_write = semget(IPC_PRIVATE, 1, 0600);  // with the value 0: held
  AddNode(port, "frame", 5);
  send("input");
  EXPECT_TRUE(arrives(port, "input"));
  EXPECT_EQ(heard(), "");
  sem_set(sem_write);
  EXPECT_TRUE(until([&] { return heard() == "frame"; }));
  EXPECT_EQ(semctl(sem_write, 0, GETVAL), 1);
  semctl(sem_write, 0, IPC_RMID);
  sem_write = -1;
}

}  // namespace
