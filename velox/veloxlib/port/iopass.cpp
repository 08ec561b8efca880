#include "port/iopass.h"

#include <fcntl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "device/semaphores.h"
#include "port/netport.h"
#include "port/serialport.h"
#include "records/state.h"

void PollSet::clear() {
  for (const pollfd& entry : fds_) slot_[static_cast<std::size_t>(entry.fd)] = 0;
  fds_.clear();
}

void PollSet::add(int fd, bool write) {
  if (fd < 0) return;
  const auto index = static_cast<std::size_t>(fd);
  if (index >= slot_.size()) slot_.resize(index + 1, 0);
  if (slot_[index] == 0) {
    fds_.push_back({fd, 0, 0});
    slot_[index] = count();
  }
  fds_[static_cast<std::size_t>(slot_[index] - 1)].events |=
      static_cast<short>(POLLIN | POLLPRI | (write ? POLLOUT : 0));
}

int PollSet::check() {
  const int ready = poll(fds_.data(), fds_.size(), 0);
  if (ready < 0)
    for (pollfd& entry : fds_) entry.revents = 0;
  return ready;
}

short PollSet::events(int fd) const {
  if (fd < 0 || static_cast<std::size_t>(fd) >= slot_.size()) return 0;
  const int slot = slot_[static_cast<std::size_t>(fd)];
  return slot == 0 ? short{0} : fds_[static_cast<std::size_t>(slot - 1)].revents;
}

// A hang-up and a pending error are found by reading, so that what came before is kept.
bool PollSet::readable(int fd) const { return events(fd) & (POLLIN | POLLHUP | POLLERR); }
bool PollSet::writable(int fd) const { return events(fd) & (POLLOUT | POLLERR); }
bool PollSet::failed(int fd) const { return events(fd) & POLLPRI; }
bool PollSet::invalid(int fd) const { return events(fd) & POLLNVAL; }

namespace {

constexpr double kLongestPause = 1.0;  // seconds that another program may hold our output
constexpr int kTries = 10;             // after these a closed network port rests ...
constexpr int kTriesPeriod = 120;      // ... until this call: 11 tries a minute
constexpr double kRestless = 120;      // seconds without such rests, behind a change-over

double takenOverAt = 0;

std::vector<IoClient> clients;

// What a port had open when the pass looked. A descriptor that came up since then may
// bear the number of one closed in the same pass, and isn't served before the next.
struct PORT_FDS {
  int listener = -1;
  int connection = -1;
  int second_listener = -1;
  int second_connection = -1;
};
PORT_FDS Watched[kMaxPorts];

// The gateway's other programs pause our output by holding the write semaphore. It is
// only tried, never waited for; and one that hangs with it doesn't silence us for good.
class WriteTurn {
 public:
  WriteTurn() {
    if (sem_write < 0) return;
    held_ = semop_try(sem_write);
    if (held_) {
      paused_since_ = 0;
    } else if (errno == EAGAIN) {
      const double now = TimeEx2();
      if (paused_since_ == 0) paused_since_ = now;
      allowed_ = now - paused_since_ > kLongestPause;
    } else if (errno == EIDRM || errno == EINVAL) {
      sem_write = OpenSemaphore(kSemWriteKey, 0660);
    }
  }
  ~WriteTurn() {
    if (held_) semop_v(sem_write);
  }
  WriteTurn(const WriteTurn&) = delete;
  WriteTurn& operator=(const WriteTurn&) = delete;
  bool allowed() const { return allowed_; }

 private:
  static inline double paused_since_ = 0;
  bool held_ = false;
  bool allowed_ = true;
};

// Adds what the port has open. Listeners always: a caller that waited in the backlog would give its
// commands long before they are read.
void AddFdToSet(int commid, PollSet& set) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  PORT_FDS fds;
  switch (port.NetType) {
    case NET_TCP_SERVER:
    case NET_TCP_SERVER_SHARED:
      fds.listener = port.LiSock;
      fds.connection = port.CommSock;
      break;
    case NET_UDP:
    case NET_TCP_CLIENT:
    case NET_MULTICAST:
    case NET_UDP_PEER_NEXT:
      fds.connection = port.CommSock;
      break;
    case NET_SERIAL:
      if (port.m_psSerial != nullptr) fds.connection = port.m_psSerial->fds;
      break;
    default:
      break;
  }
  if (port.ReceiveNetType != NET_NONE && port.NetType != NET_SERIAL) {
    fds.second_connection = port.ReceiveCommSock;
    if (IsServer(port.ReceiveNetType)) fds.second_listener = port.ReceiveLiSock;
  }
  Watched[commid] = fds;
  for (const int fd : {fds.listener, fds.connection, fds.second_listener, fds.second_connection})
    set.add(fd);
}

void ClosePort(int commid, int error, int line) {
  CloseNetPort(commid, 0, 0, error, "iopass", line);
}

// The unit in reserve holds no connection that a device has for one caller only, and its masters
// hear at once that they must ask the twin. Nothing that waits here leaves when it takes over.
void LeaveToTwin(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  if (DriverOf(commid).Connections != CONNECTIONS_FRAMEWORK) return;
  if (port.NetType == NET_SERIAL) {
    if (port.m_psSerial != nullptr && port.m_psSerial->IsMaskSpace != 1) LeaveSerialPort(commid);
    return;
  }
  const bool open = port.CommSock >= 0 || port.LiSock >= 0 || port.ReceiveCommSock >= 0 ||
                    port.ReceiveLiSock >= 0;
  if (open) {
    VLOG("port %d is left to the twin\n", commid + 1);
    CloseOnePort(commid);
  }
  port.iCreateFailCnt = 0;  // no rest when this unit takes over
  port.Status = 0;
  if (port.SlavePort < kMaxPorts) SioParam[port.SlavePort].Status = 0;
}

// A number that is no open descriptor any more is forgotten, not closed: somebody else
// may get it at any moment. Only the port that held it suffers.
void DropInvalid(int commid, const PollSet& set) {
  SIO_PARAM_DEF& port = SioParam[commid];
  const PORT_FDS& fds = Watched[commid];
  if (set.invalid(fds.listener)) ForgetListener(fds.listener);
  if (set.invalid(fds.second_listener)) ForgetListener(fds.second_listener);
  const bool main_bad = set.invalid(fds.connection);
  const bool second_bad = set.invalid(fds.second_connection);
  if (!main_bad && !second_bad) return;
  VLOG("PollAllPort: socket error=%d::%s ,%d\n", EBADF, std::strerror(EBADF), commid + 1);
  if (port.NetType == NET_SERIAL) {
    port.m_psSerial->fds = -1;
    CloseSerialPort(commid);
    return;
  }
  if (main_bad) port.CommSock = -1;
  if (second_bad) port.ReceiveCommSock = -1;
  ClosePort(commid, EBADF, __LINE__);
}

int SocketError(int sock) {
  int error = 0;
  socklen_t size = sizeof error;
  return getsockopt(sock, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

void ServeListener(int commid, int listener, const PollSet& set) {
  if (set.failed(listener)) {
    const int error = SocketError(listener);
    VLOG("PollAllPort: socket error=%d::%s ,%d\n", error, std::strerror(error), commid + 1);
    CloseListener(commid, listener);
  } else if (set.readable(listener)) {
    TcpAccept(commid, listener);
  }
}

void ServeConnection(int commid, const PollSet& set, bool may_write) {
  SIO_PARAM_DEF& port = SioParam[commid];
  const int sock = Watched[commid].connection;
  if (sock < 0 || port.CommSock != sock) return;
  if (set.failed(sock)) {
    ClosePort(commid, 0, __LINE__);
    return;
  }
  const bool tcp = IsServer(port.NetType) || port.NetType == NET_TCP_CLIENT;
  if (set.readable(sock)) {
    if (tcp && !TcpRecv(commid, sock)) return;
    if (port.NetType == NET_UDP || port.NetType == NET_UDP_PEER_NEXT) UdpRecv(commid, sock);
  }
  if (!set.writable(sock)) return;
  if (tcp) {
    // The first call only opens the port. A connect that failed has been found by reading.
    if (may_write || port.OpenFlag != kPortOpen) TcpSend(commid);
  } else if (may_write) {
    UdpSend(commid);
  }
}

void ServeSecond(int commid, const PollSet& set) {
  SIO_PARAM_DEF& port = SioParam[commid];
  const PORT_FDS& fds = Watched[commid];
  if (fds.second_listener >= 0 && port.ReceiveLiSock == fds.second_listener)
    ServeListener(commid, fds.second_listener, set);

  const int sock = fds.second_connection;
  if (sock < 0 || port.ReceiveCommSock != sock) return;
  if (set.failed(sock)) {
    ClosePort(commid, 0, __LINE__);
  } else if (set.readable(sock)) {
    if (port.ReceiveNetType == NET_MULTICAST)
      UdpMultiCastRecv(commid, sock);
    else if (port.ReceiveNetType == NET_UDP || port.ReceiveNetType == NET_UDP_PEER_NEXT)
      UdpRecv(commid, sock);
    else
      TcpRecv(commid, sock);
  }
}

void ServeLine(int commid, const PollSet& set, bool may_write) {
  const int line = Watched[commid].connection;
  if (line < 0 || SioParam[commid].m_psSerial->fds != line) return;
  if (set.failed(line)) {
    CloseSerialPort(commid);
    return;
  }
  if (set.readable(line) && !ReadSerialPort(commid)) return;
  if (!may_write || !set.writable(line) || SioParam[commid].WriteData == nullptr) return;
  if (SioParam[commid].m_psSerial->IsMaskSpace == 1)
    WriteMaskSpaceSerialPort(commid);
  else
    WriteSerialPort(commid);
}

void ServePort(int commid, const PollSet& set, bool may_write) {
  if (SioParam[commid].NetType == NET_SERIAL) {
    ServeLine(commid, set, may_write);
    return;
  }
  ServeConnection(commid, set, may_write);
  ServeSecond(commid, set);
}

// Comes after all connections: one that has just ended leaves its port to the next client.
void ServeNewcomers(int commid, const PollSet& set) {
  const int listener = Watched[commid].listener;
  if (listener >= 0 && SioParam[commid].LiSock == listener) ServeListener(commid, listener, set);
}

// An open port may still lack a socket that only receives: its listener, or the
// multicast group that couldn't be joined before the network was up.
bool LacksReceiver(const SIO_PARAM_DEF& port) {
  return (IsServer(port.NetType) && port.LiSock < 0 && port.NetPort != 0) ||
         (IsServer(port.ReceiveNetType) && port.ReceiveLiSock < 0 && port.ReceiveNetPort != 0) ||
         (port.ReceiveNetType == NET_MULTICAST && port.ReceiveCommSock < 0);
}

void OpenAllSerialPort(int commid) {
  if (!IsSerialPtr(commid) || SioParam[commid].OpenFlag == kPortOpen) return;
  if (OpenSerialPort(commid, O_RDWR | O_NOCTTY | O_NONBLOCK) < 0) return;
  SioParam[commid].OpenFlag = kPortOpen;
  ConsolePrint("端口%d 打开时间 %lf\n", commid + 1, TimeOfDay() * 1000);
}

// Few tries in a row, then a rest: a peer that is away for long costs next to nothing.
void TryNetPort(int commid) {
  int tries = SioParam[commid].iCreateFailCnt;
  if (tries >= kTriesPeriod || TimeEx2() - takenOverAt < kRestless) tries = 0;
  SioParam[commid].iCreateFailCnt = tries + 1;
  if (tries <= kTries) OpenNetPort(commid);
}

}  // namespace

void JoinIoPass(const IoClient& client) { clients.push_back(client); }
void LeaveIoPasses() { clients.clear(); }

void PollAllPort() {
  static PollSet set;
  set.clear();
  const int ports = std::min(iValidPortNum, kMaxPorts);
  for (const IoClient& client : clients) client.watch(set);  // may find that the twin serves
  for (int i = 0; i < ports && IsPassiveUnit(); ++i) LeaveToTwin(ValidPort[i]);
  for (int i = 0; i < ports; ++i) AddFdToSet(ValidPort[i], set);
  if (set.count() < 1 || set.check() < 1) return;

  for (int i = 0; i < ports; ++i) DropInvalid(ValidPort[i], set);
  {
    const WriteTurn turn;
    for (int i = 0; i < ports; ++i) ServePort(ValidPort[i], set, turn.allowed());
    for (int i = 0; i < ports; ++i) ServeNewcomers(ValidPort[i], set);
  }
  for (const IoClient& client : clients) client.serve(set);
}

void CallWithoutRests() { takenOverAt = TimeEx2(); }

void SetPortOpen(int commid, bool open) {
  if (IsPort(commid) && DriverOf(commid).Connections != CONNECTIONS_FRAMEWORK)
    SioParam[commid].OpenFlag = open ? kPortOpen : 0;
}

void OpenAllPort() {
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    SIO_PARAM_DEF& port = SioParam[commid];
    if (const PORT_CONNECTIONS whose = DriverOf(commid).Connections;
        whose != CONNECTIONS_FRAMEWORK) {
      if (whose == CONNECTIONS_OWN_ALWAYS_OPEN) SetPortOpen(commid, true);
    } else if (port.OpenFlag == kPortOpen) {
      if (port.NetType == NET_SERIAL && port.m_psSerial != nullptr && port.m_psSerial->fds >= 0 &&
          is_dev_of_fd_deleted(port.m_psSerial->fds))
        CloseSerialPort(commid);
      if (LacksReceiver(port))
        TryNetPort(commid);
      else
        port.iCreateFailCnt = 0;
    } else if (port.NetType == NET_SERIAL) {
      OpenAllSerialPort(commid);
    } else {
      TryNetPort(commid);
    }
  }
}
