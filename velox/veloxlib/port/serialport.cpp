// Serial lines: opening them as the site says, reading, writing.
#include "port/serialport.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>
#include <string_view>

#include "base/bytes.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/time/xtime.h"
#include "device/paramstore.h"
#include "port/portqueue.h"
#include "records/state.h"

namespace {

constexpr int kReadAtOnce = 4096;
// The highest work mode that LineType lets through, and the one for which Configure stores 1
// instead of 0 as the configuration word.
constexpr BYTE kRs485Terminated = 3;

struct SPEED {
  DWORD baud;
  speed_t code;
};
// Has to stay in ascending order: SpeedOf searches from the end and takes the first entry that
// isn't too fast.
constexpr SPEED kSpeeds[] = {
    {50, B50},       {75, B75},         {110, B110},       {134, B134},     {150, B150},
    {200, B200},     {300, B300},       {600, B600},       {1200, B1200},   {1800, B1800},
    {2400, B2400},   {4800, B4800},     {9600, B9600},     {19200, B19200}, {38400, B38400},
    {57600, B57600}, {115200, B115200}, {230400, B230400},
};

// The line settings in CommMode.
struct LINE_MODE {
  int data;    // 0 five bits ... 3 eight bits
  int stop;    // 0 one, 1 two, 2 one and a half: as the parameter store has it
  int parity;  // 0 none, 1 odd, 2 even, 3 mark, 4 space
  // One and a half goes to the line as one, because CSTOPB can only tell two from one.
  int stop_bits() const { return stop == 1 ? 2 : 1; }
};

// CommMode holds the data bits in bits 0-1, the stop bits in bits 2-3 and the parity from bit 4
// up. Its stop codes aren't the store's: 2 becomes 1 and 3 becomes 2. So 0x1B gives data 3, stop 1
// and parity 1, which is eight bits, two stop bits, odd. A parity above 4 counts as none.
LINE_MODE ModeOf(BYTE commmode) {
  const int stop = commmode >> 2 & 3;
  const int parity = commmode >> 4;
  return {commmode & 3, stop == 2 ? 1 : stop == 3 ? 2 : 0, parity <= 4 ? parity : 0};
}

// The store is flash: a line that is tried twice a second must not wear it out, so only
// what differs is written.
template <class Value, class Read, class Save>
void Keep(int port, Value value, Read read, Save save) {
  // Starts as a value that surely differs, so when `read` leaves it untouched the setting is saved
  // rather than taken for equal.
  Value stored = static_cast<Value>(~value);
  read(port, &stored);
  if (stored != value) save(port, value);
}

// It is tried twice a second, but told once, and again when it has been there meanwhile.
int OpenNamed(int commid, const char* name, int access) {
  static int told[kMaxPorts];
  const int fds = open(FilePath(name).c_str(), access);
  const int error = fds < 0 ? errno : 0;
  // Another error than the last one is told as well: ENOENT followed by EACCES gives two lines.
  // Success stores 0, which makes the next failure new again.
  if (error != 0 && error != told[commid])
    VLOG("port %d: %s: %s\n", commid + 1, name, std::strerror(error));
  told[commid] = error;
  return fds;
}

int OpenDevice(int commid, int access) {
  // Programs that the process starts must not inherit the line and keep it open.
  access |= O_CLOEXEC;
  if (DriverOf(commid).OnBoardBus) {
    const int fds = open(FilePath(paths::kVarnelDevice).c_str(), access);
    // Failing to open the first name is not logged; only the fallback's failure is, through
    // OpenNamed.
    return fds >= 0 ? fds : OpenNamed(commid, paths::kVarnelFallback, access);
  }
  char name[32];
  std::snprintf(name, sizeof name, paths::kSerialDevice, commid + 1);
  return OpenNamed(commid, name, access);
}

// Rounds down: 20000 gives 19200. The search leaves out the slowest entry and ends on it when
// nothing else fits, so 30 and even 0 give 50, and there is always an entry to return.
const SPEED& SpeedOf(DWORD baud) {
  return *(std::find_if(std::rbegin(kSpeeds), std::rend(kSpeeds) - 1,
                        [=](const SPEED& s) { return s.baud <= baud; })
               .base() -
           1);
}

bool SetSpeed(int fds, DWORD baud) {
  termios settings;
  if (tcgetattr(fds, &settings) != 0) {
    ConsolePrint("tcgetattr(%d) failed, os_errno: %d.\n", fds, errno);
    return false;
  }
  const speed_t speed = SpeedOf(baud).code;
  // Drops what waits in both directions, so that no old output leaves at the new speed.
  tcflush(fds, TCIOFLUSH);
  // These two change only the structure; the line itself gets the speed from tcsetattr.
  if (cfsetispeed(&settings, speed) != 0 || cfsetospeed(&settings, speed) != 0) {
    ConsolePrint("cfsetispeed or cfsetispeed(%d, %d) failed, os_errno: %d.\n", fds,
                 static_cast<int>(speed), errno);
    return false;
  }
  if (tcsetattr(fds, TCSANOW, &settings) != 0) {
    ConsolePrint("tcsetattr(%d, TCSANOW) for baud failed, os_errno: %d.\n", fds, errno);
    return false;
  }
  // Bytes that came between the first flush and the change were received at the old speed.
  tcflush(fds, TCIOFLUSH);
  return true;
}

// It always has 8 bits and no parity, and answers EINVAL to others when it has all the rest
// already.
bool IsPseudoTerminal(int fds) {
  constexpr unsigned kFirst = 136, kLast = 143;  // of the kernel's device numbers
  struct stat device {};
  // The device number means something only for device files, so the file type is checked first.
  return fstat(fds, &device) == 0 && S_ISCHR(device.st_mode) && major(device.st_rdev) >= kFirst &&
         major(device.st_rdev) <= kLast;
}

BYTE LineType(const SIO_PARAM_SERIAL_DEF& serial) {
  return serial.WorkMode <= kRs485Terminated ? serial.WorkMode : 0;
}

// Sets up a line that was just opened, and records its settings in the parameter store.
bool Configure(int commid, int fds) {
  const SIO_PARAM_SERIAL_DEF& serial = *SioParam[commid].m_psSerial;
  const BYTE linetype = LineType(serial);
  Keep<BYTE>(commid, linetype, read_port_linetype, save_port_linetype);
  Keep<int>(commid, linetype == kRs485Terminated, read_dscom_tr_config_word,
            save_dscom_tr_config_word);

  if (!SetSpeed(fds, serial.Baud)) {
    ConsolePrint("commid= %d, failed to set baud to %u!\n", commid + 1, serial.Baud);
    return false;
  }
  // The configured number is stored, not the rounded one: with 20000 the line runs at 19200, but
  // 20000 is kept and compared next time.
  Keep<eeprom_u32_t>(commid, serial.Baud, read_port_baudrate, save_port_baudrate);

  const LINE_MODE mode = ModeOf(serial.CommMode);
  if (mode.stop == 2 && mode.data == 0) {
    ConsolePrint("如果stop=2(停止位为1.5)则数据位一定得为5(即databiet=0)才有效!\n");
    ConsolePrint("commid= %d,commmode=%04x, databit=%d, stop=%d, parity=%d\n", commid + 1,
                 serial.CommMode, mode.data, mode.stop, mode.parity);
  }
  if (set_linecontrol(fds, 5 + mode.data, mode.stop_bits(), mode.parity) != 0) {
    ConsolePrint("commid= %d, failed to set linecontrol!\n", commid + 1);
    return false;
  }
  // Stored with the stop codes of LINE_MODE, so it may differ from CommMode: 0x1B is stored as 3 |
  // 1 << 2 | 1 << 4, which is 0x17.
  Keep<BYTE>(commid, static_cast<BYTE>(mode.data | mode.stop << 2 | mode.parity << 4),
             read_port_linecontrol, save_port_linecontrol);
  return true;
}

// Flag and descriptor are both needed: after LeaveSerialPort the descriptor is still there while
// the port counts as closed. OpenSerialPort sets the descriptor but not the flag.
bool IsOpenLine(int commid) {
  return IsPort(commid) && SioParam[commid].m_psSerial != nullptr &&
         SioParam[commid].OpenFlag == kPortOpen && SioParam[commid].m_psSerial->fds >= 0;
}

// Writes what is left of the head frame. What a slow line doesn't take waits for the next
// pass.
void WriteHead(int commid) {
  WR_DATA* frame = SioParam[commid].WriteData;
  const int left = static_cast<int>(frame->MsgLen) - frame->PLen;
  const ssize_t sent = write(SioParam[commid].m_psSerial->fds, frame->MsgData + frame->PLen,
                             static_cast<std::size_t>(left));
  if (sent > 0) {
    // One flag for the whole process: only the first successful write on whichever port is
    // printed.
    static bool told = false;
    if (!told) {
      told = true;
      ConsolePrint("port%d send data time :%lf\n len %s slen datalen = %d\n", commid + 1,
                   TimeOfDay() * 1000, sent >= left ? ">=" : "<", static_cast<int>(sent));
    }
    frame->PLen += static_cast<int>(sent);
    if (sent >= left) DelNode(commid);
  } else if (sent < 0 && errno != EAGAIN && errno != EINTR && errno != EINPROGRESS) {
    // Any other error, such as EIO, ends the use of the line. The frame stays queued until
    // OpenSerialPort empties the queue.
    CloseSerialPort(commid);
  }
}

}  // namespace

// Returns the descriptor, or -1 when the line can't be opened or set up. `access` goes to open()
// as it is, so the caller decides whether reads and writes may block.
int OpenSerialPort(int commid, int access) {
  if (!IsPort(commid)) {
    ConsolePrint("TIP_(%04d): commid=%d > Max%d\n", ProcessId(), commid, MaxPortNum);
    return -1;
  }
  if (!IsSerialPtr(commid)) return -1;
  SIO_PARAM_DEF& port = SioParam[commid];
  SIO_PARAM_SERIAL_DEF& serial = *port.m_psSerial;
  // LeaveSerialPort keeps its descriptor, so an old one may still be open here and would be lost
  // when overwritten.
  if (serial.fds >= 0) {
    ConsolePrint("TIP_(%04d): fds = %d\n", ProcessId(), serial.fds);
    close(serial.fds);
    serial.fds = -1;
  }
  if (dscom_linetype(commid + 1, LineType(serial)) != 0) return -1;

  int fds = OpenDevice(commid, access);
  if (fds >= 0 && !Configure(commid, fds)) {
    close(fds);
    fds = -1;
  }
  // Old input and unsent frames are dropped even when opening has failed, so nothing from before
  // the break reaches the driver or the device later.
  port.RecvBuf.MsgCnt = 0;
  PortWriteDataFree(commid);
  serial.fds = fds;
  return fds;
}

void CloseSerialPort(int commid) {
  if (!IsPort(commid) || SioParam[commid].NetType != NET_SERIAL ||
      SioParam[commid].m_psSerial == nullptr)
    return;
  SIO_PARAM_SERIAL_DEF& serial = *SioParam[commid].m_psSerial;
  static constexpr const char* kModes[] = {"RS232", "RS422", "RS485"};
  ConsolePrint("TIP_(%04d): Close Port = %d\n", ProcessId(), commid + 1);
  ConsolePrint("CloseSerialPort::commid=%d,Baud=%u,WorkMode=%s,fds=%d.\n", commid + 1, serial.Baud,
               serial.WorkMode < std::size(kModes) ? kModes[serial.WorkMode] : "Wrong type",
               serial.fds);
  SioParam[commid].RecvBuf.MsgCnt = 0;
  if (serial.fds >= 0) close(serial.fds);
  serial.fds = -1;
  // Poll commands and queued frames are left alone here, unlike in LeaveSerialPort.
  SioParam[commid].OpenFlag = 0;
}

// Doesn't check `commid`, so the caller must. The flag makes repeated calls harmless: after the
// first one the port no longer counts as open.
void LeaveSerialPort(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  if (port.OpenFlag != kPortOpen) return;
  if (!CheckPollCmdBufEmpty(commid)) ClearAllCmdFromPollCmdBuf(commid);
  PortWriteDataFree(commid);
  port.Status = 0;
  port.OpenFlag = 0;  // the descriptor stays until the line is opened anew
  // A SlavePort of kMaxPorts or more stands for no slave and would lie outside the array.
  if (port.SlavePort < kMaxPorts) SioParam[port.SlavePort].Status = 0;
  ConsolePrint("port %d is left to the twin\n", commid + 1);
}

// FALSE means that the line isn't open or was just left to the twin. TRUE says nothing about data:
// it is also returned when the ring is full, nothing has come or the read has failed.
BOOL ReadSerialPort(int commid) {
  if (!IsOpenLine(commid)) return FALSE;
  if (IsPassiveUnit()) {
    LeaveSerialPort(commid);
    return FALSE;
  }
  SIO_PARAM_DEF& port = SioParam[commid];
  // What the driver hasn't made room for waits in the line's own buffer.
  const int room = std::min(kRingBytes - std::max<int>(+port.RecvBuf.MsgCnt, 0), kReadAtOnce);
  if (room <= 0) return TRUE;
  BYTE bytes[kReadAtOnce];
  const ssize_t got = read(port.m_psSerial->fds, bytes, static_cast<std::size_t>(room));
  // At most `room` bytes were read, so they fit into the ring. Without the port's velox record
  // they are dropped.
  if (got > 0 && IsVeloxPtr(commid)) PutDataToBuf(&port.RecvBuf, bytes, static_cast<int>(got));
  return TRUE;
}

// TRUE means that a write was tried, not that the frame has left; a hard error may even have
// closed the port. FALSE also stands for an empty queue.
BOOL WriteSerialPort(int commid) {
  if (!IsOpenLine(commid)) {
    ConsolePrint("端口%d没有打开或fds<0\n", commid + 1);
    return FALSE;
  }
  if (SioParam[commid].WriteData == nullptr) return FALSE;
  WriteHead(commid);
  return TRUE;
}

BOOL WriteMaskSpaceSerialPort(int commid) {
  if (!IsOpenLine(commid) || SioParam[commid].WriteData == nullptr) return FALSE;
  const SIO_PARAM_SERIAL_DEF& serial = *SioParam[commid].m_psSerial;
  // Set anew before each frame, which drops input that wasn't read: not before its rest.
  if (SioParam[commid].WriteData->PLen == 0) {
    const LINE_MODE mode = ModeOf(serial.CommMode);
    // Parity is always off here, whatever CommMode says. On failure the frame stays at the head
    // with PLen 0, so the next call tries the setting again.
    if (set_linecontrol(serial.fds, 5 + mode.data, mode.stop_bits(), 0) != 0) return FALSE;
  }
  WriteHead(commid);
  return TRUE;
}

// Returns 0 or an errno value, not -1. The arguments are checked before anything is changed, and
// the new settings reach the line in one tcsetattr.
int set_linecontrol(int fd, int data_bits, int stop_bits, int parity) {
  termios settings;
  if (tcgetattr(fd, &settings) != 0) {
    const int error = errno;
    ConsolePrint("tcgetattr(%d) failed, os_errno: %d.\n", fd, error);
    return error;
  }
  static constexpr tcflag_t kSizes[] = {CS5, CS6, CS7, CS8};
  if (data_bits < 5 || data_bits > 8) {
    ConsolePrint("unsupported data bits: %d.\n", data_bits);
    return EINVAL;
  }
  if (parity < 0 || parity > 4) {
    ConsolePrint("unsupported pariyt: %d.\n", parity);
    return EINVAL;
  }
  // 0 is accepted and means one stop bit, like 1.
  if (stop_bits < 0 || stop_bits > 2) {
    ConsolePrint("unsupported stop_bits: %d.\n", stop_bits);
    return EINVAL;
  }
  // The lines have no carrier signal to wait for.
  settings.c_cflag &= ~static_cast<tcflag_t>(CSIZE | PARENB | PARODD | CSTOPB);
  settings.c_cflag |= kSizes[data_bits - 5] | CLOCAL | CREAD;
  if (stop_bits == 2) settings.c_cflag |= CSTOPB;
  // The bytes are binary and must arrive unchanged: ICRNL would turn 0x0D into 0x0A, and IXON
  // would swallow 0x11 and 0x13 as flow control.
  settings.c_iflag &= ~static_cast<tcflag_t>(BRKINT | ICRNL | INLCR | IGNCR | IUCLC | IXON | IXOFF |
                                             IXANY | INPCK | ISTRIP | PARMRK);
  settings.c_iflag |= IGNBRK | IGNPAR;
  if (parity == 1 || parity == 2) {  // mark and space are beyond the line's hardware
    settings.c_cflag |= PARENB | (parity == 1 ? PARODD : 0);
    // Together with IGNPAR this drops bytes with wrong parity silently; the driver sees only a
    // gap.
    settings.c_iflag |= INPCK;
  }
  // Without ICANON bytes are handed over as they come instead of line by line, and without ISIG a
  // 0x03 is data, not an interrupt.
  settings.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | ECHOE | ECHOK | ECHONL | ECHOCTL |
                                             ECHOPRT | ECHOKE | ISIG | IEXTEN);
  // Otherwise a 0x0A in a frame could leave as 0x0D 0x0A.
  settings.c_oflag &= ~static_cast<tcflag_t>(OPOST);
  // A blocking read waits for the first byte without limit; with O_NONBLOCK it returns at once.
  settings.c_cc[VMIN] = 1;
  settings.c_cc[VTIME] = 2;  // tenths of a second

  // Only input is dropped; output that still waits in the line is kept, unlike in SetSpeed.
  tcflush(fd, TCIFLUSH);
  const int error = tcsetattr(fd, TCSANOW, &settings) != 0 ? errno : 0;
  if (error != 0 && !(error == EINVAL && IsPseudoTerminal(fd))) {
    ConsolePrint("tcsetattr(%d, TCSANOW) for linecontrol failed, os_errno: %d.\n", fd, error);
    return error;
  }
  return 0;
}

// The place for switching a transceiver by software; no line needs it.
int dscom_linetype(int, int) { return 0; }

// Gives the nearest rate of its own list, which has 2000, 3600 and 7200 that kSpeeds lacks.
// Between 9600 and 19200 the middle is 14400: 14000 gives 9600, 15000 gives 19200. A value right
// in the middle goes down, except 172800, which goes up to 230400. Whatever is below 50 gives 50.
int ConvBaudRate(int oldbaud) {
  static constexpr int kRates[] = {50,   75,   110,  150,  300,   600,   1200,  1800,   2000,  2400,
                                   3600, 4800, 7200, 9600, 19200, 38400, 57600, 115200, 230400};
  for (std::size_t i = 0; i + 2 < std::size(kRates); ++i)
    if (oldbaud <= kRates[i] + (kRates[i + 1] - kRates[i]) / 2) return kRates[i];
  return oldbaud < 172800 ? 115200 : 230400;
}

// Rounds down where ConvBaudRate takes the nearest: 7200 gives 4800 here.
DWORD StandardSpeed(DWORD baud) { return SpeedOf(baud).baud; }

// Linux adds " (deleted)" to the link of a descriptor whose file is gone, as when a device node is
// removed while the line is open.
BOOL is_dev_of_fd_deleted(int fd) {
  char link[64];
  std::snprintf(link, sizeof link, paths::kOwnDescriptor, fd);
  char target[1024];
  const ssize_t size = readlink(link, target, sizeof target - 1);
  // The suffix has 10 characters. The check also stops the -1 of a failed readlink before it is
  // converted to a huge length; readlink doesn't terminate the text, so the size bounds it.
  return size >= 10 &&
         std::string_view(target, static_cast<std::size_t>(size)).ends_with(" (deleted)");
}
