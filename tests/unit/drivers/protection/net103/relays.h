// Relays on port 0 and a protection host on port 1.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <set>

#include "../lrworksprotect/link.h"
#include "base/text/format.h"
#include "records/upward.h"
#include "route/commands.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using Frames = std::vector<std::string>;

inline std::string Times(int count, const std::string& text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}

// Relay 1 or 2 has 10 digitals (trips 1 and 2, alarm 1, states 1 to 3, then the protection
// binaries), 10 analogs, 4 counters and 4 controls (two breakers, a tap changer, a strap). Groups
// have the number of their type, and its first board has 250 settings in group 2.
inline std::string RelayItems(int address) {
  const int ten = address * 10 - 9, four = address * 4 - 3;
  return Format("%d,%d,2,1,2,%d,1,1,%d,3,1,2,3,%d,2,%d,1,%d,1,%d,%d,dev%d,250,2,", address, ten,
                ten + 2, ten + 3, four, four + 2, four + 3, ten + 6, ten, address) +
         Times(7, "0,0,") + Format("7,%d,8,0,10,%d,0,0,0,0,", ten + 5, four) +
         "6,0,1,2,3,4,5,7,8,10,11,12,17,14,North,1999,1,1,rec,1,50,";
}

// `periods`: measurands, states, counters, interrogation, link test. Digitals 30 and 31 show who
// is online.
inline BenchPort Net103(int version, const std::string& periods = "0,0,0,0,0") {
  return {.protocol = "NET103",
          .settings = std::to_string(version) + ",1,2,3,4,5,6,2,1,100," + periods + ",0,1,31," +
                      RelayItems(1) + RelayItems(2) + "end"};
}

// Relay 5: trips 1 and 2, states 1 to 3, a strap and a wireless state on digitals 0 to 6; settings
// in group 2 and, behind a board of group 0, in group 3.
inline BenchPort Si(const std::string& periods = "0,0,0,0,0,0,0,0", int settingsPeriod = 9999) {
  return {.protocol = "SIPROTECT4NET103",
          .settings =
              "30,1,2,3,4,5,6," + std::to_string(settingsPeriod) + ",1,0," + periods +
              ",5,4,1,2,1,2,8,3,3,1,2,3,11,1,2,17,23,7,20,3,12,7,30,10,2,1,4,feeder,3,2,3,0,3,3," +
              Times(5, "0,9,") + "25,North,1999,0,1,rec,1,50,36,6,1,1,38,7,1,1,model,end",
          .fixes = 3};
}

class Relays {
 public:
  explicit Relays(const BenchPort& port, const std::vector<BenchPort>& more = {})
      : bench(Ports(port, more)),
        headed_(port.protocol != "NET103" || port.settings.starts_with("3,")) {
    results.clear();
    events.clear();
    Upward.ToolControlResult = [](int, auto control, auto result, int) {
      results.push_back(Format("%d %s", control, result ? "yes" : "no"));
    };
    Upward.SetSoeData_EX = [](int, auto* event) {
      const DAY_TIME time = event->SoeTime;
      events.push_back(Format("%d=%d %02d:%02d:%02d.%03d", +event->iPntNo, event->bStatus,
                              time.Hour, time.Min, time.Sec, +time.mSec));
    };
  }
  ~Relays() { Upward = {}; }

  std::string packet(int from, const std::string& asdu,
                     const std::string& to = "01 00 03 00") const {
    const auto length = static_cast<int>(FromHex(asdu).size()) + 20;
    return Format("90 EB %02X %02X 00 00 90 EB 00 00 %02X %02X ", length & 255, length >> 8,
                  from & 255, from >> 8) +
           to + Times(12, " 00") + " " + asdu + " ";
  }
  // The relay is the one at the ASDU's address.
  void say(const std::string& asdu) {
    bench.receive(headed_ ? packet(FromHex(asdu).at(3), asdu) : asdu, line_);
  }
  // A change-over: from now on the relays are heard and spoken to over this line of the pair.
  void changeTo(int line) {
    line_ = SioParam[0].CurrentPort = SioParam[kSecondLine].CurrentPort = line;
  }

  static std::string Identity(int relay) {
    return Format("05 81 05 %02X FE 04", relay) + Times(13, " 20");
  }
  // An interrogation brings a state that has no point, and all else nothing new.
  static std::string Answer(const std::vector<BYTE>& asdu) {
    return Format(asdu.at(2) == 9 ? "0A 81 09 %02X FE F5 00 01 63 01 01 09 01 01 01"
                                  : "0A 81 2A %02X FE F1 00 00",
                  asdu.at(3));
  }
  // The ASDUs that leave in this time. Those for the relay `alive` are answered, but for
  // the reads of the groups that it doesn't have.
  Frames asked(std::chrono::milliseconds time = 300ms, int alive = kAll,
               const std::set<int>& missing = {}) {
    Frames asdus;
    for (; time > 0ms; time -= 30ms) {
      bench.run(30ms);
      const std::vector<BYTE> frame = FromHex(bench.sent(line_));
      if (frame.empty()) continue;
      const std::size_t head = headed_ ? 28 : 0;
      asdus.push_back(ToHex(frame.data() + head, frame.size() - head));
      const int to = frame.at(headed_ ? 14 : 3);
      if (alive != kAll && to != alive) continue;
      if (frame.size() > head + 8 && missing.contains(frame[head + 8])) continue;
      const std::string answer =
          frame.size() > head ? Answer({frame.begin() + head, frame.end()}) : "";
      bench.receive(headed_ ? packet(to, answer) : frame[0] == 0x14 ? Identity(to) : answer, line_);
      if (frame[0] == 7) bench.receive(Format("08 81 0A %02X FF 00 00", to), line_);
    }
    return asdus;
  }

  void control(int number, int step, int operation) {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(number).u8(step).u8(operation);
    SendYkYtCommand(line_, message, sizeof message);
  }

  // The function of the reply; -1: none.
  int request(unsigned relay, unsigned function, const std::string& data = "",
              const std::string& groupAndCpu = "03 01") {
    bench.receive(Message(1, 0, Head(5, relay, groupAndCpu, 255)), kHost);
    return busyOr(relay, function, data, groupAndCpu);
  }
  // The same without giving up the command before.
  int busyOr(unsigned relay, unsigned function, const std::string& data = "",
             const std::string& groupAndCpu = "03 01") {
    bench.sent(kHost);
    bench.receive(Message(1, 0, Head(5, relay, groupAndCpu, function) + data), kHost);
    const std::vector<BYTE> reply = FromHex(bench.sent(kHost));
    return reply.empty() ? -1 : reply.at(31);
  }

  // Data for the host so far, each from the relay's address on and without the reserved field.
  Frames told() {
    Frames messages;
    const std::vector<BYTE> all = FromHex(bench.sent(kHost));
    for (ByteReader in(all); in.ok() && in.left() != 0;) {
      in.skip(6);
      const DWORD type = in.u32be();
      in.skip(4);
      const auto data = in.bytes(in.u32be());
      EXPECT_TRUE(in.ok());
      if (type != 2 || data.size() < 18) continue;
      const int relay = data[6] << 8 | data[7];
      messages.push_back(Format("%d %02X %02X f%d:", relay, data[8], data[9], data[13]) +
                         (data.size() > 18 ? " " : "") + ToHex(data.data() + 18, data.size() - 18));
    }
    return messages;
  }

  static constexpr int kAll = -1, kNobody = -2;
  static constexpr int kSecondLine = 2;  // where the test has one
  static inline Frames results;          // of controls
  static inline Frames events;
  PortBench bench;

 private:
  static std::vector<BenchPort> Ports(const BenchPort& relays, const std::vector<BenchPort>& more) {
    std::vector<BenchPort> ports{relays,
                                 {.protocol = "LRWORKSPROTECT",
                                  .settings = "2,1,1,2,1,end",
                                  .forwarding = true,
                                  .analogs = 0,
                                  .digitals = 0,
                                  .counters = 0}};
    ports.insert(ports.end(), more.begin(), more.end());
    return ports;
  }
  bool headed_;
  int line_ = 0;
};
