// Ports with real sockets and lines, and the passes of the main loop that serve them. What
// arrives is taken out of a port's ring after each pass, as a driver would.
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/paths.h"
#include "port/iopass.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/state.h"
#include "support/privatespace.h"

inline const bool kLoopbackIsPrivate = MakeLoopbackPrivate();

class Ports : public testing::Test {
 protected:
  Ports() {
    char name[] = "/tmp/portsXXXXXX";
    root_ = mkdtemp(name);
    std::filesystem::create_directories(root_ / "dev");
    std::filesystem::create_directories(root_ / "opt/app");
    std::filesystem::create_directories(root_ / "opt/data");
    SetPathRoot(root_.string());
    ResetSharedState();
    DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  }
  ~Ports() override {
    LeaveIoPasses();
    for (int i = 0; i < MaxPortNum; ++i) CloseOnePort(i);
    ResetSharedState();
    SetPathRoot("");
    std::filesystem::remove_all(root_);
  }

  // The next port, with a protocol of its own unless told otherwise.
  int add(BYTE kind, DWORD netport = 0, const char* peer = "127.0.0.1", BYTE protocol = 8) {
    const int commid = MaxPortNum++;
    NameCaller(commid, 0);
    SetService(commid, 0);
    SIO_PARAM_DEF& port = SioParam[commid];
    port.ProtocolIdx = protocol;
    port.MasterPort = port.SlavePort = port.CurrentPort = static_cast<BYTE>(commid);
    port.SendHostPort = commid;
    port.NetType = kind;
    port.NetPort = netport;
    port.NetCommIpAddr = kind == NET_NONE ? 0 : inet_addr(peer);
    port.LiSock = port.CommSock = port.ReceiveLiSock = port.ReceiveCommSock = -1;
    blocks_.push_back(std::make_unique<SIO_PARAM_VELOX_DEF>());
    port.m_psVelox = blocks_.back().get();
    port.m_psVelox->RetryTime = 1;
    if (kind == NET_SERIAL) {
      lines_.push_back(std::make_unique<SIO_PARAM_SERIAL_DEF>());
      port.m_psSerial = lines_.back().get();
      port.m_psSerial->fds = -1;
      port.m_psSerial->Baud = 9600;
      port.m_psSerial->CommMode = 7;
    }
    ValidPort[iValidPortNum++] = commid;
    return commid;
  }

  void drop(int commid) {
    CloseOnePort(commid);
    SioParam[commid].ProtocolIdx = 0;
  }

  void pass() {
    PollAllPort();
    for (int i = 0; i < iValidPortNum && !holdDrivers; ++i) {
      SIO_PARAM_DEF& port = SioParam[ValidPort[i]];
      if (port.OpenFlag == kPortOpen && port.RecvBuf.MsgCnt > 0)
        got[ValidPort[i]].append(reinterpret_cast<char*>(port.RecvBuf.MsgData),
                                 static_cast<std::size_t>(port.RecvBuf.MsgCnt));
      port.RecvBuf.MsgCnt = 0;
    }
  }
  // Passes until it is so; the opener runs now and then, as in the main loop.
  [[nodiscard]] bool until(const std::function<bool()>& so, bool opener = true) {
    for (int i = 0; i < 200000; ++i) {
      if (so()) return true;
      if (opener && i % 20 == 0) OpenAllPort();
      pass();
      const timespec pause{0, 200000};
      nanosleep(&pause, nullptr);
    }
    return false;
  }
  [[nodiscard]] bool opens(int commid) {
    return until([=] { return SioParam[commid].OpenFlag == kPortOpen; });
  }
  [[nodiscard]] bool arrives(int commid, const std::string& text) {
    return until([&] { return got[commid].size() >= text.size(); }) && got[commid] == text;
  }

  std::map<int, std::string> got;
  bool holdDrivers = false;  // nobody empties the rings
  std::filesystem::path root_;

 private:
  std::vector<std::unique_ptr<SIO_PARAM_VELOX_DEF>> blocks_;
  std::vector<std::unique_ptr<SIO_PARAM_SERIAL_DEF>> lines_;
};

// The other end of a network port.
class Peer {
 public:
  Peer() = default;
  explicit Peer(int fd) : fd_(fd) {}
  Peer(Peer&& from) noexcept : fd_(std::exchange(from.fd_, -1)) {}
  Peer& operator=(Peer&& from) noexcept {
    std::swap(fd_, from.fd_);
    return *this;
  }
  ~Peer() { close(); }

  // A socket bound to this address; port 0 takes a free one.
  static Peer At(int type, const char* address, int port = 0) {
    Peer peer(socket(AF_INET, type | SOCK_NONBLOCK, 0));
    const int yes = 1;
    setsockopt(peer.fd_, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    const sockaddr_in to = Address(address, port);
    EXPECT_EQ(bind(peer.fd_, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
    return peer;
  }
  static Peer Listening(int port = 0) {
    Peer peer = At(SOCK_STREAM, "127.0.0.1", port);
    EXPECT_EQ(listen(peer.fd_, 4), 0);
    return peer;
  }
  static Peer Connected(int port, const char* from = "127.0.0.1") {
    Peer peer = At(SOCK_STREAM, from);
    const sockaddr_in to = Address("127.0.0.1", port);
    connect(peer.fd_, reinterpret_cast<const sockaddr*>(&to), sizeof to);
    return peer;
  }
  static int FreePort(int type = SOCK_STREAM) { return At(type, "127.0.0.1").port(); }

  bool accept(Peer& from) {
    const int fd = accept4(from.fd_, nullptr, nullptr, SOCK_NONBLOCK);
    if (fd >= 0) *this = Peer(fd);
    return fd >= 0;
  }
  int port() const {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(fd_, reinterpret_cast<sockaddr*>(&own), &size);
    return ntohs(own.sin_port);
  }
  std::size_t send(const std::string& text) {
    return static_cast<std::size_t>(
        std::max<ssize_t>(::send(fd_, text.data(), text.size(), MSG_NOSIGNAL), 0));
  }
  void sendTo(int port, const std::string& text, const char* address = "127.0.0.1") {
    const sockaddr_in to = Address(address, port);
    EXPECT_EQ(
        sendto(fd_, text.data(), text.size(), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to),
        static_cast<ssize_t>(text.size()));
  }
  // Everything that has come so far.
  const std::string& heard() {
    char bytes[65536];
    for (ssize_t n; (n = recv(fd_, bytes, sizeof bytes, 0)) > 0;)
      heard_.append(bytes, static_cast<std::size_t>(n));
    return heard_;
  }
  bool hungUp() {
    char byte;
    return recv(fd_, &byte, 1, MSG_PEEK) == 0;
  }
  int fd() const { return fd_; }
  void close() {
    if (fd_ >= 0) ::close(fd_);
    fd_ = -1;
  }

 private:
  static sockaddr_in Address(const char* address, int port) {
    sockaddr_in to{};
    to.sin_family = AF_INET;
    to.sin_addr.s_addr = inet_addr(address);
    to.sin_port = htons(static_cast<std::uint16_t>(port));
    return to;
  }
  int fd_ = -1;
  std::string heard_;
};

inline std::string Pattern(std::size_t size) {
  std::string text(size, '\0');
  for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i * 7 + i / 251);
  return text;
}
