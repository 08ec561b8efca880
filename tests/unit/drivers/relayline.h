// A Modbus relay at the end of a serial line on the bench. The converter before it may give back
// what is sent over it, as many for RS-485 do.
//
//     RelayLine line{bench, {.givesBack = true, .relay = RelayLine::kRefuses}};
//     line.run(3s);
//     EXPECT_EQ(line.orders, 1);
#pragma once

#include <algorithm>

#include "support/waitingport.h"
#include "unit/drivers/site/line.h"

struct RelayLine {
  enum Relay { kConfirms, kRefuses, kIsGone };
  struct Kind {
    const char* what = "";
    bool givesBack = false;
    Relay relay = kConfirms;
    std::size_t atOnce = 300;  // bytes that arrive in 10 ms
  };

  PortBench& bench;
  Kind kind = {};
  int orders = 0;  // coils that were written
  std::vector<BYTE> coming = {};

  void run(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 10ms) {
      bench.run(10ms);
      if (const std::string sent = bench.sent(); !sent.empty()) {
        orders += FromHex(sent)[1] == 5;
        if (kind.givesBack) come(sent);
        if (kind.relay != kIsGone) come(answer(FromHex(sent)));
      }
      const auto end = coming.begin() + std::min(kind.atOnce, coming.size());
      const std::vector<BYTE> piece(coming.begin(), end);
      coming.erase(coming.begin(), end);
      if (!piece.empty()) bench.receive(piece);
    }
  }

 private:
  void come(const std::string& frame) { std::ranges::copy(FromHex(frame), back_inserter(coming)); }

  // All registers and inputs are 0.
  std::string answer(std::vector<BYTE> request) const {
    const int count = request[4] << 8 | request[5];
    if (request[1] == 5 && kind.relay == kRefuses) {
      constexpr BYTE kDeviceFailure = 4;
      request = {request[0], 0x85, kDeviceFailure};
    } else if (request[1] <= 4) {
      const int bytes = request[1] <= 2 ? (count + 7) / 8 : 2 * count;
      request = {request[0], request[1], static_cast<BYTE>(bytes)};
      request.resize(3 + bytes);
    } else {
      request.resize(6);
    }
    return Crc(ToHex(request.data(), request.size()));
  }
};

// Whoever orders the device's first control hears what the relay has made of it, whatever the line
// is like. The device is polled.
inline void ExpectTrueAnswers(const BenchPort& device, const PortBench::Files& files) {
  for (const RelayLine::Kind& kind : {
           RelayLine::Kind{"a plain line"},
           {"a plain line, refused", false, RelayLine::kRefuses},
           {"given back", true},
           {"given back byte by byte", true, RelayLine::kConfirms, 1},
           {"given back, refused", true, RelayLine::kRefuses},
           {"given back byte by byte, refused", true, RelayLine::kRefuses, 1},
           {"given back, but nobody is there", true, RelayLine::kIsGone},
       }) {
    SCOPED_TRACE(kind.what);
    PortBench bench{{device, WaitingPort()}, files};
    RelayLine line{bench, kind};
    line.run(5s);
    for (const bool close : {true, false}) {
      Order(0, close);
      line.run(20s);
      EXPECT_EQ(Told(), kind.relay == RelayLine::kConfirms ? "0+" : "0-");
    }
    EXPECT_EQ(line.orders, 2);
    if (kind.relay != RelayLine::kConfirms) continue;
    line.kind.givesBack = !kind.givesBack;  // another converter
    line.run(5s);
    Order(0, true);
    line.run(20s);
    EXPECT_EQ(Told(), "0+");
  }
}
