// A front end between its two hosts, A and B, over real sockets and with a clock that the
// test moves. Ports have point tables and drivers that note what they are told to do.
#pragma once

#include <sys/ioctl.h>

#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <vector>

#include "config/config.h"
#include "link/host/hostdata.h"
#include "link/host/tcphost.h"
#include "unit/veloxlib/point/point_fixture.h"
#include "unit/veloxlib/port/ports.h"

// The constructor opens both listeners and fills the driver table; tests then add ports and call
// connect(), after which both hosts are announced and their queues read empty. From there run()
// moves the test clock, while until() waits in real time with that clock standing still.
class HostBench : public PointFixture {
 protected:
  enum { A = 0, B = 1 };
  static constexpr int kLast = 255;  // port of the message that heard() waits for
  static constexpr const char* kAddress[] = {"127.0.0.1", "127.0.0.2"};

  HostBench() {
    char name[] = "/tmp/hostsXXXXXX";
    root_ = mkdtemp(name);
    std::filesystem::create_directories(root_ / "opt/app");
    SetPathRoot(root_.string());
    LeaveIoPasses();
    FendHostConfigInit();
    MaxPortNum = 8;
    // Slots are plain function pointers, so each one notes its call in the static list. Row 1
    // stays without these functions and serves for ports that have no driver.
    for (int row = 2; row < 5; ++row) {
      rows_[row].YkYtProcess = [](int port, unsigned char* buf, int len) {
        Note("control", port, buf, len);
      };
      rows_[row].AoCtrlProcess = [](int port, unsigned char* buf, int len) {
        Note("set point", port, buf, len);
      };
      rows_[row].DoCtrlProcess = [](int port, unsigned char* buf, int len) {
        Note("output", port, buf, len);
      };
      rows_[row].MakeWuFangCommand = [](int port, unsigned char* buf, int len) {
        Note("interlock", port, buf, len);
      };
    }
    // This row's driver counts points from 0, so the host's point 7 reaches it as 6.
    rows_[3].ControlBase = 0;
    FunCallPtr = rows_.data();
    calls.clear();
    fend().SendTxdDataFlag[0] = 1;

    for (int host : {A, B}) {
      // A takes a free port from the system and B has to listen on the same number, since both
      // hosts share one port setting. That's why A goes first and B needs another loopback
      // address.
      listener_[host] =
          Peer::At(SOCK_STREAM, kAddress[host], host == A ? 0 : DsDedurizuvu.Host_Socket_Port);
      EXPECT_EQ(listen(listener_[host].fd(), 4), 0);
      if (host == A) DsDedurizuvu.Host_Socket_Port = listener_[A].port();
      SetText(DsDedurizuvu.HostLink[host].TcpIpAddr[0], kAddress[host]);
    }
  }
  ~HostBench() override {
    CloseHost();
    LeaveIoPasses();
    // The table belongs to this object, so the global pointer mustn't outlive it.
    FunCallPtr = nullptr;
    SetPathRoot("");
    std::filesystem::remove_all(root_);
  }

  static FEND_DEF& fend() { return DsDedurizuvu.FendMsg; }

  // A port that collects, with driver row 2 to 4.
  SIO_PARAM_DEF& addPort(int port, TABLES tables = {}, int row = 2) {
    AddPort(port, PORT_COLLECTING, tables);
    SioParam[port].ProtocolIdx = static_cast<BYTE>(row);
    SioParam[port].SendHostPort = port;
    SioParam[port].Status = 1;
    // A line that has just communicated counts as alive until the test moves the clock on.
    SioParam[port].dLineCommTime = kNow;
    return SioParam[port];
  }

  void start() {
    InitHostWSAStartup();
    fend().FendIdx = 0;  // whatever this machine is called
  }
  // The main loop, this long.
  void run(double seconds) {
    // Each turn is half a second of test time, so run(2.5) makes five timer calls. Three polls
    // follow each one, so that work arising from one poll can be finished in the next.
    for (int i = 0; i < seconds * 2; ++i) {
      AdvanceTestClock(0.5);
      TcpHostTimer();
      for (int pass = 0; pass < 3; ++pass) PollAllPort();
    }
  }
  [[nodiscard]] static bool until(const std::function<bool()>& so) {
    // 200000 tries with pauses of 0.1 ms give a condition at least 20 seconds before it counts as
    // failed.
    for (int i = 0; i < 200000; ++i) {
      PollAllPort();
      if (so()) return true;
      const timespec pause{0, 100000};
      nanosleep(&pause, nullptr);
    }
    return false;
  }

  [[nodiscard]] bool accept(int host) {
    taken_[host] = link_[host].heard().size();  // over the last connection
    return until([&] { return link_[host].accept(listener_[host]); });
  }
  // The host says which one is the main host: A.
  void announce(int host) {
    // The frame carries a check sum if the low bit of this host's version flags asks for one.
    link_[host].send(Frame(21, 0, Words({0, 1}), DsDedurizuvu.HostLink[host].VersionFalgByte & 1));
    ASSERT_TRUE(until([&] { return DsDedurizuvu.HostLink[host].RevHostStatusMsg == 1; }));
  }
  // The order matters: the front end dials out only once it has started, the link must be up
  // before the host can announce itself, and the last two calls discard the greetings so that a
  // test sees just its own messages.
  void connect() {
    start();
    run(0.5);
    for (int host : {A, B}) ASSERT_TRUE(accept(host));
    ASSERT_TRUE(until([] {
      return DsDedurizuvu.HostLink[A].InitOk == 1 && DsDedurizuvu.HostLink[B].InitOk == 1;
    }));
    announce(B);
    announce(A);
    heard(A);
    heard(B);
  }

  // Each word becomes four bytes, lowest first: 1 gives 01 00 00 00.
  static std::string Words(std::initializer_list<int> words) {
    std::string bytes;
    for (int w : words)
      for (int i = 0; i < 4; ++i) bytes += static_cast<char>(w >> (8 * i));
    return bytes;
  }
  // The header has ten bytes: the mark EB 90 three times, type, port and a length with its low
  // byte first. The sum of the data bytes follows in two bytes and counts in the length, so 8
  // bytes of data with a sum are announced as 10.
  static std::string Frame(int type, int port, const std::string& data, bool sum = false) {
    unsigned total = 0;
    // Without the cast a signed char such as 0xFF would subtract 1 from the sum.
    for (char c : data) total += static_cast<BYTE>(c);
    std::string body = data;
    if (sum) (body += static_cast<char>(total)) += static_cast<char>(total >> 8);
    std::string frame = "\xEB\x90\xEB\x90\xEB\x90";
    frame += static_cast<char>(type);
    frame += static_cast<char>(port);
    frame += static_cast<char>(body.size());
    frame += static_cast<char>(body.size() >> 8);
    return frame + body;
  }
  void send(int host, const std::string& bytes) { link_[host].send(bytes); }

  // What a host has heard since the last call, as "type port data", the data in hex; without
  // the link's own chatter (nameplates, signs of life, port status).
  struct Message {
    int type, port;
    std::string data;
  };
  // Takes whole messages only. The position stays in front of one that is still incomplete, so the
  // next call picks it up from its first byte.
  std::vector<Message> messages(int host) {
    std::vector<Message> found;
    const std::string& all = link_[host].heard();
    std::size_t& at = taken_[host];
    while (all.size() >= at + 10) {
      EXPECT_EQ(all.substr(at, 6), "\xEB\x90\xEB\x90\xEB\x90");
      const auto byte = [&](std::size_t i) { return std::size_t{static_cast<BYTE>(all[at + i])}; };
      const std::size_t length = byte(8) | byte(9) << 8;
      if (all.size() < at + 10 + length) break;
      found.push_back(
          {static_cast<int>(byte(6)), static_cast<int>(byte(7)), all.substr(at + 10, length)});
      at += 10 + length;
    }
    return found;
  }
  // Everything that was on its way is there: a last message comes behind it.
  std::vector<std::string> heard(int host, bool chatter = false) {
    static char number = 0;
    // A new number for each call tells this marker from those of earlier calls, which may still
    // arrive and are dropped because of their port.
    const std::string last(3, ++number);
    SetYkYtAckData(kLast, reinterpret_cast<const BYTE*>(last.data()));
    std::vector<std::string> texts;
    bool whole = false;
    EXPECT_TRUE(until([&] {
      for (const Message& m : messages(host)) {
        // Only the beginning is compared, because a check sum may follow the data.
        whole = whole || (m.port == kLast && m.data.starts_with(last));
        if (m.port != kLast && (chatter || (m.type != 239 && m.type != 240 && m.type != 132)))
          texts.push_back(std::to_string(m.type) + ' ' + std::to_string(m.port) + ' ' +
                          Hex(m.data));
      }
      return whole;
    }));
    return texts;
  }
  // The front end has taken these bytes.
  void deliver(int host, const std::string& bytes) {
    send(host, bytes);
    int left = 0;
    // TIOCOUTQ counts the bytes that the other end hasn't acknowledged yet. At zero they are all
    // in the front end's receive buffer, and the polls below make it read them.
    EXPECT_TRUE(until([&] { return ioctl(link_[host].fd(), TIOCOUTQ, &left) == 0 && left == 0; }));
    for (int pass = 0; pass < 3; ++pass) PollAllPort();
  }
  static std::string Hex(const std::string& bytes) {
    std::string text;
    for (char c : bytes) {
      char digits[3];
      std::snprintf(digits, sizeof digits, "%02X", static_cast<BYTE>(c));
      text += digits;
    }
    return text;
  }
  std::string read(const std::string& path) const {
    std::ifstream file(root_ / path);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Static because the driver slots are called without an object; the constructor empties it for
  // each test.
  static inline std::vector<std::string> calls;  // "control 3 hex"

  using Texts = std::vector<std::string>;
  Peer listener_[2], link_[2];
  std::filesystem::path root_;

 private:
  static void Note(const char* slot, int port, const unsigned char* buf, int len) {
    calls.push_back(std::string(slot) + ' ' + std::to_string(port) + ' ' +
                    Hex({reinterpret_cast<const char*>(buf), static_cast<std::size_t>(len)}));
  }
  std::array<FUNCTION_CALL, kDriverRows> rows_{};
  std::size_t taken_[2] = {};
};
