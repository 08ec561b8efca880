// Relays 1 and 2 on port 0, a protection host on port 1, and a master's events on port 2. ASDUs are
// written without their frame. The relays' first points: protection analogs 0 and 10, measurands 2
// and 12, protection binaries 1 and 11, states 4 and 14, faults 6 and 16, alarms 8 and 18, counters
// 0 and 4, controls 1 and 5.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text/format.h"
#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/tn103/tn103.h"
#include "records/state.h"
#include "records/upward.h"
#include "route/commands.h"
#include "support/portbench.h"

struct Site {
  std::string options = "0,0,0,0,1,1,1,1,0";  // from the version to the descriptions
  std::string periods = "0,0,0,0,0,0,0,0,0";
  std::string model = "1,SETTING,s,2,2\n";
  int eventsOf24 = 3;                              // 1 points, 2 texts, 3 both
  std::string first = "1,3,2,5,7,9,1,0,0,1,1,0,";  // of relay 1
  int kind = 3;
  bool named = true;  // the relays have answered their resets
  bool pair = false;  // they have a second line, on port 3
  int address = 1;    // of relay 1; the other one has the next
};

class Relays {
 public:
  using Results = std::vector<std::pair<int, bool>>;  // control, and whether it was done
  static inline Results results;
  static inline std::vector<SOE_DEF> events;

  explicit Relays(const Site& site = {}) : bench(Ports(site), {{"inf/desk.inf", site.model}}) {
    results.clear();
    events.clear();
    Upward.ToolControlResult = [](int, int point, BYTE done, int) {
      results.emplace_back(point, done);
    };
    Upward.SetSoeData = [](int, const SOE_DEF* event) { events.push_back(*event); };
    if (site.named) say(Identity(site.address) + Identity(site.address + 1));
  }
  ~Relays() { Upward = {}; }

  static std::string Identity(int address) {
    return Format("05 81 05 %02X FE 04 02 41 41 41 41 41 41 41 41 00 00 00 00 ", address);
  }
  static std::string Framed(const std::string& asdu) {
    const std::size_t length = FromHex(asdu).size() + 4;
    return Format("68 68 %02zX %02zX 00 00 00 00 ", length & 255, length >> 8) + asdu;
  }
  void say(const std::string& asdu) { bench.receive(Framed(asdu), line_); }
  // A change-over: from now on the relays are heard and spoken to over this line of the pair.
  void changeTo(int line) {
    line_ = SioParam[0].CurrentPort = SioParam[kSecondLine].CurrentPort = line;
  }

  // What the relays have heard after that time.
  std::string heard(std::chrono::milliseconds time = 90ms) {
    bench.run(time);
    return Join(bench.sent(line_), [](const std::string& frame) {
      const std::string asdu = frame.substr(24);
      return frame == Framed(asdu) ? asdu : "unframed " + frame;
    });
  }
  std::string after(const std::string& asdu) {
    say(asdu);
    return heard();
  }

  // The host's messages: address, setting group, CPU, function, and data.
  std::string told() {
    bench.run(600ms);
    return Join(bench.sent(1), [](const std::string& frame) {
      const std::vector<BYTE> b = FromHex(frame);
      if (b[9] != PROTECT_DATA) return std::string{};
      return Format("%d/%d/%d f%d", b[25], b[26], b[27], b[31]) + frame.substr(107);
    });
  }
  // The function code of the first answer; 0 when there is none.
  int ask(DWORD function, const std::string& data = "", BYTE group = 3, BYTE cpu = 1,
          DWORD relay = 1) {
    const std::vector<BYTE> bytes = FromHex(data);
    const PROTECTCONTENTHEAD head{5, relay, group, cpu, function, 0};
    const PROTECTMSGHEAD front{PROTECT_COMMAND, 0, static_cast<DWORD>(sizeof head + bytes.size())};
    RTUMSG message{1, kProtectToDevice, static_cast<DWORD>(sizeof front + front.MsgLen)};
    ByteWriter(message.MsgData, sizeof message.MsgData)
        .bytes(&front, sizeof front)
        .bytes(&head, sizeof head)
        .bytes(bytes);
    bench.sent(1);
    Tn103VeloxCmdProcess(line_, &message, FALSE);
    const std::vector<BYTE> answer = FromHex(bench.sent(1));
    return answer.empty() ? 0 : answer.at(31);
  }
  void control(int number, BYTE step, BYTE operation) {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(number).u8(step).u8(operation);
    SendYkYtCommand(line_, message, sizeof message);
  }

  static constexpr int kSecondLine = 3;
  PortBench bench;

 private:
  static std::vector<BenchPort> Ports(const Site& site) {
    std::vector<BenchPort> ports{
        {.protocol = "TN103",
         .settings = Format("1,32,9,0,%d,desk,%d,", site.eventsOf24, site.address) + site.options +
                     "," + site.periods + ",2," + site.first +
                     ",11,13,12,15,17,19,5,0,0,5,5,0,desk,end",
         .pair = site.pair ? "1,4" : ",",
         .link = Format("2103,127.0.0.1,%d,0,0.0.0.0,0", site.kind)},
        {.protocol = "LRWORKSPROTECT",
         .settings = "2,1,1,2,1,end",
         .forwarding = true,
         .digitals = 0,
         .link = "7000,127.0.0.1,2,0,0.0.0.0,0"},
        {.protocol = "bypass", .forwarding = true}};
    if (site.pair) ports.push_back(BenchPort{ports.front()});
    return ports;
  }
  static std::string Join(const std::string& frames, auto show) {
    std::string text;
    for (std::size_t at = 0; at < frames.size();) {
      const std::size_t end = std::min(frames.find(" | ", at), frames.size());
      const std::string one = show(frames.substr(at, end - at));
      text += (text.empty() || one.empty() ? "" : " | ") + one;
      at = end + 3;
    }
    return text;
  }
  int line_ = 0;
};
