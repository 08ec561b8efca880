// Relays on port 0 and a protection host on port 1.
#pragma once

#include "base/text/format.h"
#include "drivers/modbus/master/requests.h"
#include "point/eventqueue.h"
#include "unit/drivers/modbus/line.h"
#include "unit/drivers/protection/lrworksprotect/link.h"

using Texts = std::vector<std::string>;

// The closing blank lets pieces be strung together without a separator, so HexOf("cf") gives "63
// 66 ".
inline std::string HexOf(std::string_view text) {
  return ToHex(reinterpret_cast<const BYTE*>(text.data()), text.size()) + " ";
}
inline std::string Zeroes(std::size_t count) { return HexOf(std::string(count, '\0')); }
// A reply of device 1 to function 3.
inline std::string Registers(const std::string& data) {
  // The byte count comes from the data itself and not from the request: "00 11" becomes "01 03 02
  // 00 11", however many registers were asked for.
  return Format("01 03 %02zX ", FromHex(data).size()) + data;
}

struct Relays : PortBench {
  // The meter text is stored under the file name of the first relay alone. Further relays share it
  // by having the same file.
  Relays(const std::string& meter, const std::vector<MeterLine>& relays, const MasterLine& line)
      : PortBench({{.protocol = "MODBUS", .settings = line.with(relays), .checkTime = 2},
                   {.protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true}},
                  {{"inf/" + relays[0].file + ".inf", meter}}) {}
  Relays(const std::string& model, const std::string& meter, const std::string& sequence = "")
      : Relays(meter, {{.model = model}}, {.sequence = sequence, .rest = "5"}) {}

  MODBUSPORTPARAM& port() { return *static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo); }

  // The next request without its check sum; empty when none leaves within two seconds.
  std::string request() {
    // 200 turns of 10 ms make the two seconds. The check sum takes the last six characters, two
    // bytes with a blank before each, and is verified by building it again.
    for (int i = 0; i < 200; ++i) {
      run(10ms);
      const std::string frame = sent();
      if (frame.empty()) continue;
      const std::string bare = frame.substr(0, frame.size() - 6);
      EXPECT_EQ(frame, Rtu(bare));
      return bare;
    }
    return {};
  }
  // An empty reply leaves the request unanswered, which is how a test brings about a timeout.
  void exchange(const std::string& asked, const std::string& reply) {
    EXPECT_EQ(request(), Tidy(asked));
    if (!reply.empty()) receive(Rtu(reply));
  }
  // Seventeen characters are six bytes. With function 6 that is the whole request, and with
  // function 16 it ends behind the register count, as the normal replies do.
  void echo(const std::string& write) { exchange(write, Tidy(write).substr(0, 17)); }

  // Those of the last reply: "2=1 2024-03-05 06:07:08.009", point and state first.
  Texts events() {
    Texts all;
    // Fetching an event also removes it, so the loop empties the queue and a second call gives
    // only newer ones.
    for (SOE_DEF e; ProvAndDelGetSoeData(kHost, &e) != 0;) {
      const DAY_TIME t = e.SoeTime;
      all.push_back(Format("%d=%d %d-%02d-%02d %02d:%02d:%02d.%03d", +e.iPntNo, e.bStatus, t.Year,
                           t.Month, t.Day, t.Hour, t.Min, t.Sec, t.mSec));
    }
    return all;
  }

  void ask(unsigned function, const std::string& data = "",
           const std::string& groupAndCpu = "FF FF") {
    receive(Message(1, 0, Head(5, 1, groupAndCpu, function) + data), kHost);
  }
  // What the host has got since the last call: "taken", "refused", "over", or function and data.
  // A frame of a record is "1 80 0 name text": relay, place, number.
  Texts heard() {
    Texts all;
    // The added separator closes the last frame too, so the loop needs no case of its own for it.
    const std::string frames = sent(kHost) + " | ";
    for (std::size_t at = 0, end; (end = frames.find(" | ", at)) != frames.npos; at = end + 3) {
      const std::string frame = frames.substr(at, end - at);
      if (frame.starts_with(kSync + Dword(2))) all.push_back(describe(FromHex(frame)));
    }
    return all;
  }
  Texts heardSoon() {
    run(90ms);
    return heard();
  }

 private:
  static std::string describe(const std::vector<BYTE>& message) {
    const int relay = message[25], function = message[31];
    const kit::Bytes data = kit::Bytes(message).subspan(36);
    if (function == 2) return "taken";
    if (function == 4) return message[21] == 5 ? "refused" : "over";
    if (function != 15) return std::to_string(function) + ": " + ToHex(data.data(), data.size());
    // Behind the three leading bytes stand texts with their length in front. Names count a closing
    // zero, which text(1) drops.
    ByteReader frame(data.subspan(3));
    const auto text = [&](std::size_t zero) {
      const kit::Bytes bytes = frame.bytes(frame.u8());
      return " " + std::string(bytes.begin(), bytes.end() - static_cast<int>(zero));
    };
    if (data[0] == 1) {
      // The name is read in a statement of its own because both texts move the same reader.
      const std::string name = text(1);
      return Format("%d %02X %d", relay, data[1], data[2]) + name + text(0);
    }
    std::string list = "list";
    for (int names = frame.u8(); names > 0; --names) list += text(1);
    return list;
  }
};
