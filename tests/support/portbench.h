// A port on the bench: any driver with its real configuration, no line, and a clock that
// the test moves. A test reads like the conversation on the line:
//
//     PortBench port{"MODBUS", protocolText, {{"inf/meter.inf", meterTemplate}}};
//     port.run(30ms);
//     EXPECT_EQ(port.sent(), "01 03 00 00 00 02 C4 0B");
//     port.receive("01 03 04 43 66 00 00 ...");
//     EXPECT_FLOAT_EQ(port.analog(0), 230.0f);
//
// Several ports make a gateway: the first one collects, another one forwards its points.
//
//     PortBench gateway{{BenchPort{.protocol = "bypass"},
//                        BenchPort{.protocol = "MODBUS", .settings = slaveText,
//                                  .forwarding = true}}};
//     gateway.setAnalog(0, 230.0f);              // port 0
//     gateway.receive("01 04 ...", 1);           // port 1
//
// Without ports it takes a whole site: `files` with a config.ini, whose serial ports come
// before 40.
//
// One bench at a time: the ports are the process's own.
#pragma once

#include <chrono>
#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "records/drivertable.h"
#include "records/ports.h"

using namespace std::chrono_literals;

struct BenchPort {
  std::string protocol;    // its name in the driver table
  std::string settings;    // the items of its protocol line, closed by "end"
  std::string pair = ",";  // its master and its slave, from 1
  bool forwarding = false;
  // Point tables. A forwarding port serves the points of the same number of port 0.
  int analogs = 32;
  int digitals = 32;
  int counters = 8;
  int controls = 8;   // control i switches digital point i
  int setpoints = 8;  // set point i writes analog point i
  int fixes = 0;      // in one group
  int sams = 0;
  std::string points;  // items of the point-table line, when those won't do
  std::string names;   // items of the point-name line
  std::string link;    // of a network port, as "502,192.168.1.20,3,0,0.0.0.0,0"
  int checkTime = 0;   // 2 or 3: the driver sets its devices' clocks
  int retry = 0;
  double retryTime = 1;
  double waitTime = 0.03;
  const FUNCTION_CALL* driver = nullptr;  // stands in for the row of that name
};

// A port that serves the first digitals of port 0, and has no devices.
inline BenchPort Forwarding(std::string protocol, int digitals) {
  return {.protocol = std::move(protocol),
          .settings = "end",
          .forwarding = true,
          .analogs = 0,
          .digitals = digitals,
          .counters = 0,
          .controls = 0,
          .setpoints = 0};
}

class PortBench {
 public:
  using Files = std::map<std::string, std::string>;  // members of the archive

  PortBench(std::string protocol, std::string settings, Files files = {});
  explicit PortBench(std::vector<BenchPort> ports, Files files = {});
  ~PortBench();
  PortBench(const PortBench&) = delete;
  PortBench& operator=(const PortBench&) = delete;

  // The main loop's steps for this long, in turns of 10 ms.
  void run(std::chrono::milliseconds time);
  // The frames that have left since the last call, in hex, separated by " | ".
  std::string sent(int commid = 0);
  // Bytes arrive and reach the driver at once. In hex, or as they are.
  void receive(std::string_view hex, int commid = 0);
  void receive(const std::vector<BYTE>& bytes, int commid = 0);
  void close(int commid = 0);  // the line is gone
  void open(int commid = 0);

  // Points, as GetPntMsg gives them for either kind of port.
  AI_DEF ai(int point, int commid = 0) const;
  DI_DEF di(int point, int commid = 0) const;
  PI_DEF pi(int point, int commid = 0) const;
  float analog(int point, int commid = 0) const { return ai(point, commid).EuValue; }
  int digital(int point, int commid = 0) const { return di(point, commid).Status; }
  float counter(int point, int commid = 0) const { return pi(point, commid).EuValue; }
  // A device's values, on a collecting port; the points become valid.
  void setAnalog(int point, float value, int commid = 0);
  void setDigital(int point, int status, int commid = 0);
  void setCounter(int point, float value, int commid = 0);

  // What reached the configuration tool: device states, results.
  struct ToolMessage {
    int port;
    int command;
    std::vector<BYTE> data;
  };
  std::vector<ToolMessage> toolMessages;

 private:
  void collect();

  std::filesystem::path root_;
  std::vector<FUNCTION_CALL> table_;
  std::map<int, std::vector<std::string>> sent_;
  int turn_ = 0;
};

std::vector<BYTE> FromHex(std::string_view hex);
std::string ToHex(const BYTE* bytes, std::size_t count);

// A configuration archive of these members.
std::string PackArchive(const PortBench::Files& files);
