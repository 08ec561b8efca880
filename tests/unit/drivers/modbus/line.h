// Modbus devices on the bench: configuration texts, and frames with their check sums.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "drivers/modbus/device.h"
#include "records/state.h"
#include "support/portbench.h"

// A device line; what isn't said takes its default. Order 1 is the high byte first.
struct MeterLine {
  int address = 1;
  std::string model = {};
  int order = 1;
  std::string name = "meter";
  std::string bits = {};
  bool eventsAreStates = false;
  std::string password = {};
  std::string file = "meter";

  std::string text() const {
    return std::to_string(address) + ",," + model + "," + std::to_string(order) + "," + name + "," +
           bits + "," + (eventsAreStates ? "1" : "0") + ",,,,," + password + ",,,,,,,,," + file;
  }
};

// The protocol line of a collecting port. Device states go to port 1 from point 31 on.
struct MasterLine {
  std::string sequence = "adpe";
  bool tcp = false;
  bool echo = false;
  bool broadcast = false;
  std::string rest = "180";

  std::string with(const std::vector<MeterLine>& meters) const {
    std::string text = "1,31," + sequence + ",1," + (echo ? "1" : "0") + "," + rest + ",30," +
                       (broadcast ? "1" : "0") + "," + (tcp ? "1" : "0") + "," +
                       std::to_string(meters.size());
    for (const MeterLine& meter : meters) text += "," + meter.text();
    return text + ",end";
  }
};
inline constexpr int kStatusPoint = 30;

// A frame that is queued then leaves in the next tick, on 2026-03-05 at 06:07:09.250 UTC.
inline constexpr double kClock = 1772690829.25 - 0.03;

// "01 03 02 00 05" with its check sum behind it, as it stands on a serial line.
inline std::string Rtu(const std::string& frame) {
  unsigned crc = 0xFFFF;
  const std::vector<BYTE> bytes = FromHex(frame);
  for (const BYTE byte : bytes) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
  }
  const BYTE check[] = {static_cast<BYTE>(crc), static_cast<BYTE>(crc >> 8)};
  return ToHex(bytes.data(), bytes.size()) + " " + ToHex(check, 2);
}

// What answers a reading of registers, however many it asks for; behind these values come zeros.
inline std::string Readout(const std::string& request, const std::string& values) {
  std::vector<BYTE> answer = FromHex(request);
  const int bytes = 2 * answer.at(5);
  answer[2] = static_cast<BYTE>(bytes);
  answer.resize(3);
  for (const BYTE value : FromHex(values)) answer.push_back(value);
  answer.resize(3 + bytes);
  return ToHex(answer.data(), answer.size());
}

// The same frame on TCP.
inline std::string Tcp(const std::string& frame) {
  const std::vector<BYTE> bytes = FromHex(frame);
  const BYTE head[] = {0, 0, 0, 0, 0, static_cast<BYTE>(bytes.size())};
  return ToHex(head, 6) + " " + ToHex(bytes.data(), bytes.size());
}

// A master whose devices share one template, on a serial line unless the settings say TCP.
struct Master : PortBench {
  explicit Master(const std::string& meter, const std::vector<MeterLine>& meters = {{}},
                  const MasterLine& settings = {}, BenchPort port = {})
      : PortBench({configured(std::move(port), settings, meters)}, {{"inf/meter.inf", meter}}) {}

  // The next request that leaves; empty when none does within a second.
  std::string request() {
    for (int i = 0; i < 100; ++i) {
      run(std::chrono::milliseconds(10));
      if (std::string frame = sent(); !frame.empty()) return frame;
    }
    return {};
  }
  MODBUSPORTPARAM& port() { return *static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo); }
  void exchange(const std::string& request, const std::string& reply) {
    EXPECT_EQ(this->request(), Rtu(request));
    receive(Rtu(reply));
  }

 private:
  static BenchPort configured(BenchPort port, const MasterLine& settings,
                              const std::vector<MeterLine>& meters) {
    port.protocol = "MODBUS";
    port.settings = settings.with(meters);
    return port;
  }
};
