// A protection host on port 1 and relays on port 0, whose driver does what the test says.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "driverkit/messages/protectmsg.h"
#include "records/state.h"
#include "support/portbench.h"

inline constexpr int kRelays = 0, kHost = 1;
inline const std::string kSync = "EB 90 EB 90 EB 90 ";

inline std::string Dword(unsigned value) {
  char text[16];
  std::snprintf(text, sizeof text, "%02X %02X %02X %02X ", value >> 24, value >> 16 & 255,
                value >> 8 & 255, value & 255);
  return text;
}

inline std::string Tidy(const std::string& hex) {
  const std::vector<BYTE> bytes = FromHex(hex);
  return ToHex(bytes.data(), bytes.size());
}

// Type, port, length and data as they stand on the wire.
inline std::string Message(unsigned type, unsigned port, const std::string& data = "") {
  const auto size = static_cast<unsigned>(FromHex(data).size());
  return Tidy(kSync + Dword(type) + Dword(port) + Dword(size) + data);
}

// Message number, device, setting group and CPU, function.
inline std::string Head(unsigned message, unsigned device, const std::string& groupAndCpu,
                        unsigned function) {
  return Dword(message) + Dword(device) + groupAndCpu + " " + Dword(function) + Dword(0);
}

class ProtectLink : public ::testing::Test {
 protected:
  static inline std::function<void(const kit::ProtectCommand&)> onCommand;
  static inline std::vector<std::vector<BYTE>> commands;  // what the relays' driver got

  explicit ProtectLink(const std::string& devices = "1,17,1,end",
                       const std::function<void(std::vector<BenchPort>&)>& change = {})
      : bench(Ports(devices, change)) {
    commands.clear();
    onCommand = nullptr;
  }

  static std::vector<BenchPort> Ports(const std::string& devices,
                                      const std::function<void(std::vector<BenchPort>&)>& change) {
    static const FUNCTION_CALL relays{
        .Timer = [](int) {},
        .VeloxCmdProcess =
            [](int, RTUMSG* message, BOOL) {
              commands.emplace_back(message->MsgData, message->MsgData + message->MsgLen);
              const kit::ProtectCommand command(*message);
              if (onCommand && command) onCommand(command);
            }};
    std::vector<BenchPort> ports{
        BenchPort{.protocol = "DEMO1", .driver = &relays},
        BenchPort{.protocol = "LRWORKSPROTECT", .settings = devices, .forwarding = true}};
    if (change) change(ports);
    return ports;
  }

  // What has reached the host since the last call, without the messages that say that the
  // link is up.
  std::string toHost() {
    std::string text, all = bench.sent(kHost) + " | ";
    for (std::size_t at = 0, end; (end = all.find(" | ", at)) != all.npos; at = end + 3) {
      const std::string frame = all.substr(at, end - at);
      if (frame.empty() || frame.starts_with(kSync + Dword(240)) ||
          frame.starts_with(kSync + Dword(3)))
        continue;
      text += (text.empty() ? "" : " | ") + frame;
    }
    return text;
  }
  std::string answerTo(const std::string& frame) {
    bench.receive(frame, kHost);
    return toHost();
  }

  PortBench bench;
};
