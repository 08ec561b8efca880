// Hostile bytes: every driver of the table, collecting and forwarding, gets frames that
// are mutated, cut, merged and made up. Nothing is expected but that it survives, under
// the sanitizers.
//
// A driver is covered the day its row is filled. It is covered well when tests/hostile/
// has a file with its name, which says how to configure it and what good frames look like:
//
//     collecting 1,meter,1,end          the items of its protocol line; a new case
//     link 2103,127.0.0.1,3,0,0.0.0.0,0 its port is this socket, not a serial line
//     file inf/meter.inf                a member of the archive, up to a line "end file"
//     ...
//     end file
//     frame 01 03 04 43 66 00 00        as its peer sends it
//     forwarding 1,end
//     frame 01 04 00 00 00 02
#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <random>

#include "base/bytes.h"
#include "driverkit/messages/protectmsg.h"
#include "functioncall.h"
#include "records/state.h"
#include "support/portbench.h"

namespace {

constexpr int kSteps = 4000;  // for each case
constexpr auto kLongest = 5s;

struct Case {
  bool forwarding;
  std::string settings;
  PortBench::Files files;
  std::vector<std::vector<BYTE>> frames;
  std::string link;
};

std::vector<Case> CasesOf(const std::string& protocol) {
  std::vector<Case> cases;
  std::ifstream file(std::string(HOSTILE_FOLDER) + "/" + protocol + ".txt");
  std::string line;
  while (std::getline(file, line)) {
    const std::size_t blank = line.find(' ');
    const std::string word = line.substr(0, blank);
    const std::string rest = blank == std::string::npos ? "" : line.substr(blank + 1);
    if (word == "collecting" || word == "forwarding") {
      cases.push_back({word == "forwarding", rest, {}, {}});
    } else if (word == "frame" && !cases.empty()) {
      cases.back().frames.push_back(FromHex(rest));
    } else if (word == "link" && !cases.empty()) {
      cases.back().link = rest;
    } else if (word == "file" && !cases.empty()) {
      std::string& content = cases.back().files[rest];
      while (std::getline(file, line) && line != "end file") content += line + "\r\n";
    }
  }
  if (cases.empty())
    for (bool forwarding : {false, true}) cases.push_back({forwarding, "1,1,1,1,1,1,end", {}, {}});
  return cases;
}

class Attacker {
 public:
  Attacker(std::vector<std::vector<BYTE>> frames, unsigned seed)
      : frames_(std::move(frames)), random_(seed) {}

  int below(int limit) { return std::uniform_int_distribution<int>(0, limit - 1)(random_); }

  void learn(const std::string& sent) {
    if (!sent.empty() && frames_.size() < 200)
      frames_.push_back(FromHex(sent.substr(0, sent.find('|'))));
  }

  std::vector<BYTE> next() {
    std::vector<BYTE> bytes;
    if (frames_.empty() || below(8) == 0) return noise(1 + below(below(8) ? 40 : 3000));
    const int merged = below(6) == 0 ? 2 + below(3) : 1;
    for (int i = 0; i < merged; ++i) {
      std::vector<BYTE> frame =
          frames_[static_cast<std::size_t>(below(static_cast<int>(frames_.size())))];
      for (int change = below(4); change > 0 && !frame.empty(); --change) mutate(frame);
      bytes.insert(bytes.end(), frame.begin(), frame.end());
    }
    return bytes;
  }

  std::vector<BYTE> noise(int count) {
    std::vector<BYTE> bytes(static_cast<std::size_t>(count));
    for (BYTE& b : bytes) b = static_cast<BYTE>(below(256));
    return bytes;
  }

 private:
  void mutate(std::vector<BYTE>& frame) {
    const auto at = frame.begin() + below(static_cast<int>(frame.size()));
    static constexpr BYTE edges[] = {0, 1, 0x7F, 0x80, 0xFE, 0xFF};
    switch (below(6)) {
      case 0:
        *at = static_cast<BYTE>(below(256));
        break;
      case 1:
        *at = edges[below(6)];
        break;
      case 2:
        *at = static_cast<BYTE>(*at ^ (1 << below(8)));
        break;
      case 3:
        frame.erase(at, frame.end());
        break;
      case 4:
        frame.erase(at);
        break;
      case 5:
        frame.insert(at, static_cast<BYTE>(below(256)));
        break;
    }
  }

  std::vector<std::vector<BYTE>> frames_;
  std::mt19937 random_;
};

// What the protection host asks of a relay: any function, of a device that may be there.
void AskRelay(const FUNCTION_CALL& driver, int commid, Attacker& attacker) {
  RTUMSG message{.PortIdx = static_cast<BYTE>(attacker.below(3)), .MsgType = kProtectToDevice};
  const std::vector<BYTE> noise = attacker.noise(attacker.below(sizeof PROTECTMSG::MsgData));
  ByteWriter out(message.MsgData, sizeof message.MsgData);
  const auto number = [&](int limit) { out.u32le(static_cast<DWORD>(attacker.below(limit))); };
  out.u32le(PROTECT_COMMAND).u32le(static_cast<DWORD>(commid));
  out.u32le(static_cast<DWORD>(sizeof(PROTECTCONTENTHEAD) + noise.size()));
  number(100);                           // its number
  number(3);                             // the device
  out.bytes(attacker.noise(2));          // setting group and processor
  number(attacker.below(8) ? 40 : 300);  // the function
  number(1);
  out.bytes(noise);
  message.MsgLen = static_cast<DWORD>(out.size());
  driver.VeloxCmdProcess(commid, &message, FALSE);
}

// Commands come from hosts and tools, so their messages may hold anything too.
void Command(const FUNCTION_CALL& driver, int commid, Attacker& attacker) {
  std::vector<BYTE> message = attacker.noise(13);
  if (attacker.below(2)) std::fill(message.begin() + 4, message.end(), BYTE{0});
  switch (attacker.below(6)) {
    case 0:
      if (driver.YkYtProcess) driver.YkYtProcess(commid, message.data(), 10);
      break;
    case 1:
      if (driver.AoCtrlProcess) driver.AoCtrlProcess(commid, message.data(), 13);
      break;
    case 2:
      if (driver.DoCtrlProcess) driver.DoCtrlProcess(commid, message.data(), 5);
      break;
    case 3:
      if (driver.VeloxCmdProcess) AskRelay(driver, commid, attacker);
      break;
    case 4:
      if (driver.WriteOperationProcess)
        driver.WriteOperationProcess(commid, attacker.below(12), message[0], message[1] & 1);
      break;
    case 5:
      if (driver.MakeWuFangCommand) driver.MakeWuFangCommand(commid, message.data(), 13);
      break;
  }
}

std::vector<int> FilledRows() {
  std::vector<int> rows;
  for (int row = 1; row < kDriverRows; ++row)
    if (FunctionCall[row].RecvData) rows.push_back(row);
  return rows;
}

class Hostile : public ::testing::TestWithParam<int> {};

}  // namespace

TEST_P(Hostile, BytesAreSurvived) {
  const FUNCTION_CALL& driver = FunctionCall[GetParam()];
  for (const Case& one : CasesOf(driver.ProtocolName)) {
    // Port 0 has the points that a forwarding driver serves.
    std::vector<BenchPort> ports{{.protocol = "bypass"}};
    ports.push_back({.protocol = driver.ProtocolName,
                     .settings = one.settings,
                     .forwarding = one.forwarding,
                     .fixes = 4,
                     .link = one.link});
    PortBench bench{ports, one.files};
    Attacker attacker(one.frames, static_cast<unsigned>(GetParam()));
    const auto end = std::chrono::steady_clock::now() + kLongest;
    for (int step = 0; step < kSteps && std::chrono::steady_clock::now() < end; ++step) {
      bench.receive(attacker.next(), 1);
      if (step % 8 == 0) bench.run(std::chrono::milliseconds(30 * (1 + attacker.below(40))));
      if (step % 16 == 0) Command(driver, 1, attacker);
      if (step % 500 == 499) {
        bench.close(1);
        bench.run(100ms);
        bench.open(1);
      }
      attacker.learn(bench.sent(1));
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Rows, Hostile, ::testing::ValuesIn(FilledRows()), [](const auto& info) {
  std::string name = FunctionCall[info.param].ProtocolName;
  for (char& c : name)
    if (!std::isalnum(static_cast<unsigned char>(c))) c = '_';
  return name;
});
