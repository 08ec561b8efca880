// Relays on port 0, a protection host on port 1 and a master station on port 2.
#pragma once

#include <deque>
#include <numeric>

#include "../lrworksprotect/link.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "records/upward.h"
#include "route/commands.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using Frames = std::vector<std::string>;

inline constexpr int kMaster = 2;

inline std::string Framed(int control, int address, const std::string& asdu = "") {
  const std::string body = Format("%02X %02X ", control, address) + asdu;
  const std::vector<BYTE> bytes = FromHex(body);
  return Tidy((asdu.empty() ? "10 " : Format("68 %02zX %02zX 68 ", bytes.size(), bytes.size())) +
              body + Format(" %02X 16", std::accumulate(bytes.begin(), bytes.end(), 0) % 256));
}

inline std::string AsduOf(const std::vector<BYTE>& frame) {
  return frame.size() > 8 ? ToHex(frame.data() + 6, frame.size() - 8) : "";
}

// A section whose line i, from 1, is `line` with i in place of each #.
inline std::string Section(const std::string& name, int count, const std::string& line) {
  std::string text;
  for (int i = 1; i <= count; ++i) {
    text += i == 1 ? std::to_string(count) + "," + name + "," : ",,";
    for (const char c : line) text += c == '#' ? std::to_string(i) : std::string(1, c);
    text += "\n";
  }
  return text;
}

// Two relays of one type at addresses 1 and 2, with 50 points of each kind, 3 controls and 70
// settings each. The master station finds the same points at addresses 5 and 6.
class Line {
 public:
  struct Site {
    std::string model;
    std::string type = "relay";
    std::string served = "";  // the master station's template, when it is another
    int copies = 0;
    bool known = true;       // the master has reset its links since the start
    int interrogations = 0;  // seconds from one to the next; 0: at the start only
  };

  explicit Line(const Site& site)
      : bench({Port(site.type, 1, site.copies, site.interrogations),
               {.protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true},
               Port("served_" + site.type, 5, 0)},
              {{"inf/" + site.type + ".inf", site.model},
               {"inf/served_" + site.type + ".inf",
                site.served.empty() ? site.model : site.served}}) {
    results.clear();
    Upward.ToolControlResult = [](int, auto control, auto result, int) {
      results.push_back(Format("%d %s", control, result ? "yes" : "no"));
    };
    for (const int address : {5, 6}) {
      if (!site.known) continue;
      bench.receive(Framed(0x47, address), kMaster);
      run(60ms);
      poll(address);
    }
  }
  ~Line() { Upward = {}; }

  // Relays acknowledge everything, and answer polls with what they have been given to say.
  void run(std::chrono::milliseconds time) {
    for (; time > 0ms; time -= 30ms) {
      bench.run(30ms);
      const std::vector<BYTE> frame = FromHex(bench.sent());
      if (frame.empty()) continue;
      const int address = frame.at(frame[0] == 0x10 ? 2 : 5);
      if (frame[0] == 0x68) asked_.push_back(AsduOf(frame));
      if (frame[0] == 0x68 && unheard > 0) {
        --unheard;
        continue;
      }
      if (frame[0] == 0x68 && frame[6] == deafTo) continue;
      std::deque<std::string>& queue = toSay_[address];
      if (frame[0] == 0x68 && frame[6] == 7)  // a state that no template names
        queue.push_back(Format("0A 81 09 %02X FE F5 00 01 C8 01 01 09 01 01 01", address));
      const bool polled = frame[0] == 0x10 && (frame[1] & 15) >= 10 && !queue.empty();
      if (polled && lost > 0) {
        --lost;
        continue;
      }
      if (address != silent) bench.receive(polled ? Framed(8, address, queue.front()) : "E5");
      if (polled) queue.pop_front();
    }
  }
  Frames asked() {
    run(600ms);
    return std::exchange(asked_, {});
  }
  // What the gateway asks of the relays after that.
  Frames say(const std::string& asdu) {
    toSay_[FromHex(asdu).at(3)].push_back(asdu);
    return asked();
  }

  void control(int number, int step, int operation) {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(number).u8(step).u8(operation);
    SendYkYtCommand(0, message, sizeof message);
  }

  Frames request(unsigned function, const std::string& data = "", const char* area = "FF 01") {
    bench.receive(Message(1, 0, Head(5, 1, area, 255)), kHost);
    bench.sent(kHost);
    bench.receive(Message(1, 0, Head(5, 1, area, function) + data), kHost);
    return asked();
  }
  // Function and data of what has reached the host.
  Frames told() {
    Frames messages;
    const std::vector<BYTE> all = FromHex(bench.sent(kHost));
    for (ByteReader in(all); in.left() != 0;) {
      in.skip(6);
      const DWORD type = in.u32be();
      in.skip(4);
      const auto data = in.bytes(in.u32be());
      if (type == 2)
        messages.push_back(Format("f%d:", data[13]) + ToHex(data.data() + 18, data.size() - 18));
    }
    return messages;
  }

  // The master station's frame, and the answer's ASDU or its control field.
  std::string exchange(int function, const std::string& asdu, int address) {
    bench.receive(Framed(0x50 | (fcb_[address] ^= 0x20) | function, address, asdu), kMaster);
    run(60ms);
    const std::vector<BYTE> frame = FromHex(bench.sent(kMaster));
    return frame.size() == 5 ? Format("%02X", frame[1]) : AsduOf(frame);
  }
  std::string send(const std::string& asdu) { return exchange(3, asdu, FromHex(asdu).at(3)); }
  std::string poll(int address = 5) { return exchange(10, "", address); }
  std::string pollValues() { return exchange(11, "", 5); }
  std::string ask(const std::string& asdu) {
    send(asdu);
    return poll(FromHex(asdu).at(3));
  }

  static inline Frames results;  // of controls
  int silent = -1;
  int lost = 0;     // answers to polls that don't arrive
  int unheard = 0;  // nor acknowledgements of other frames
  int deafTo = -1;  // the type of ASDU that they don't acknowledge
  PortBench bench;

 private:
  static BenchPort Port(const std::string& type, int address, int copies, int interrogations = 0) {
    return {.protocol = "BUBAN103",
            .settings =
                Format("1,5,1,101,%d,%d,0,0,1,255,10,2,%d,,%s,1,1,1,1,1,%d,,%s,51,51,5,4,71,end",
                       interrogations, copies, address, type.c_str(), address + 1, type.c_str()),
            .forwarding = address != 1,
            .analogs = 100,
            .digitals = 102,
            .fixes = 140,
            .retry = 1,
            .retryTime = 0.2};
  }

  std::map<int, std::deque<std::string>> toSay_;
  std::map<int, int> fcb_;
  Frames asked_;
};

// The gateway knows the time.
struct KnownTime {
  KnownTime() { SetGiCheckTimeOk(1); }
  ~KnownTime() { SetGiCheckTimeOk(0); }
};

// Its relays are linked and have been interrogated.
class StartedLine : public Line {
 public:
  explicit StartedLine(const Site& site) : Line(site) { asked(); }
};
