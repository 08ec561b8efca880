// Settings from the relay to the protection host and back, for every driver of a relay that takes
// them. The relays are scripted from their protocols, and what counts is what they hold afterwards.
#include <cmath>
#include <deque>
#include <memory>
#include <numeric>
#include <set>

#include "base/text/format.h"
#include "lrworksprotect/link.h"
#include "unit/drivers/modbus/line.h"

namespace {

using Settings = std::map<int, float>;

constexpr int kSecondHost = 2;

// Tests compare the whole settings map with the one they expect, so a value that lands under a
// wrong number fails them just as a missing one does.
struct Relay {
  Settings settings;  // in force
  // Settings count from 1, so 0 refuses none of them. The generic relays look at it while a write
  // is being prepared, not when it is executed.
  int refuses = 0;    // writes of this one
  // Counts items addressed to group 0, one by one, whether or not the frame that carries them is
  // refused.
  int switches = 0;   // of its setting group
  // A serial relay still acknowledges polls while this is set, so its line stays up; the other
  // kinds say nothing at all.
  bool mute = false;  // about settings
  // A generic service whose answer gets lost, and its request, too, unless it is taken.
  struct Loss {
    // Compared with the service byte of each ASDU. The loss is not used up by the first match:
    // repeats by the driver are lost as well, until the test resets it.
    int service = 0;
    bool taken = false;
    bool cuts = false;  // the line, until it is mended
  } loss;
  // Set while a frame is being heard and cleared by the test. Until then Plant::run drops what is
  // sent to the relay.
  bool cut = false;

  Relay() = default;
  Relay(const Relay&) = delete;
  Relay& operator=(const Relay&) = delete;
  virtual ~Relay() = default;
  virtual void hear(PortBench& bench, const std::vector<BYTE>& frame) = 0;
};

// The generic services of IEC 60870-5-103, in whatever frames. All settings are in group 2.
class Generic : public Relay {
 public:
  explicit Generic(bool asksForEcho = false, bool inRuns = false)
      : inRuns_(inRuns), asksForEcho_(asksForEcho) {}

 protected:
  // The ASDUs that answer one.
  std::vector<std::string> answers(const std::vector<BYTE>& asdu) {
    // The header takes eight bytes. Below this size the service byte might be absent, and the
    // subtraction of 8 for the echoed items would wrap around.
    if (asdu.size() < 8) return {};
    if (asdu[5] != loss.service) return answersTo(asdu);
    cut |= loss.cuts;
    // Run for its effect alone: the relay has prepared or executed the write, and only the answer
    // is thrown away.
    if (loss.taken) answersTo(asdu);
    return {};
  }

 private:
  std::vector<std::string> answersTo(const std::vector<BYTE>& asdu) {
    ByteReader in(asdu);
    // Declarators are evaluated from left to right, so the reads follow the bytes: type at 0,
    // address at 3, service at 5, rii at 6 and the number of data sets in the low six bits of 7.
    const BYTE type = in.u8(), address = (in.skip(2), in.u8());
    const BYTE service = (in.skip(1), in.u8()), rii = in.u8(), sets = in.u8() & 0x3F;
    const auto head = [&](int cause, int count) {
      return Format("0A 81 %02X %02X FE %02X %02X %02X", cause, address, service, rii, count);
    };
    // A request to read group 2, where kind picks which attribute of each entry comes back. Other
    // groups get no answer.
    if (type == 0x15 && service == 0xF1) {
      const BYTE group = in.u8(), kind = (in.skip(1), in.u8());
      return group == 2 ? list(head, kind) : std::vector<std::string>{};
    }
    if (type != 0x0A || service < 0xF9) return {};
    Settings written;
    bool refused = false;
    for (int i = 0; i < sets; ++i) {
      const BYTE group = in.u8(), entry = in.u8(), format = (in.skip(1), in.u8());
      const BYTE size = in.u8();
      const auto data = in.bytes(std::size_t{size} * in.u8());
      // Only group 2 ends up in the table. Items of other groups are read all the same, to keep
      // the reader in step with the next item.
      switches += group == 0;
      if (group != 2) continue;
      written[entry] = number(format, data);
      // One bad item refuses its whole frame, and a setting that the relay doesn't hold counts as
      // bad, such as 3 where the site leaves it out.
      refused |= entry == refuses || !settings.contains(entry);
    }
    const std::string rest = " " + ToHex(asdu.data() + 8, asdu.size() - 8);
    if (service == 0xF9) {
      // insert keeps an entry that is already there, so the first value prepared for a setting
      // stays until prepared_ is emptied. A refused frame adds nothing, but doesn't drop what
      // earlier frames prepared.
      if (!refused) prepared_.insert(written.begin(), written.end());
      // Cause 2C confirms and 29 refuses; the items go back as they came. A relay that wants an
      // echo answers with rii 81 in place of the one it was sent.
      return {Format("0A 81 %02X %02X FE F9 %02X %02X", refused ? 0x29 : 0x2C, address,
                     asksForEcho_ ? 0x81 : +rii, asdu[7]) +
              rest};
    }
    if (service == 0xFA) {  // all that was prepared, and what it says
      // merge takes over just the entries that the execution doesn't name, so its own values win.
      // With 5 prepared and 7 in the execution, both come into force, which is how an abandoned
      // write could slip in with the next one.
      written.merge(prepared_);
      for (const auto& [entry, value] : written) settings[entry] = value;
    }
    // Services above FA get here without executing anything, so for them this discards what was
    // prepared.
    prepared_.clear();
    return {head(0x28, asdu[7]) + rest};
  }

  // Bytes come lowest first. From format 6 on they are the bits of a float: 00 00 9A 42 is
  // 0x429A0000, or 77. Lower formats are plain integers. The shift allows for four bytes at most.
  static float number(BYTE format, std::span<const BYTE> data) {
    std::uint32_t raw = 0;
    for (std::size_t i = 0; i < data.size(); ++i) raw |= std::uint32_t{data[i]} << 8 * i;
    return format >= 6 ? std::bit_cast<float>(raw) : static_cast<float>(raw);
  }

  // The bytes for one setting must agree with what form() announces: four for kind 1, two for kind
  // 5, three for kind 3 and one for the rest. Only kind 1 carries the value, the others are
  // filler.
  static std::string element(BYTE kind, float value) {
    const auto raw = std::bit_cast<std::uint32_t>(value);
    return kind == 1   ? Format(" %02X %02X %02X %02X", raw & 255, raw >> 8 & 255, raw >> 16 & 255,
                                raw >> 24)
           : kind == 5 ? " 01 01"
           : kind == 3 ? " 01 02 03"
                       : " 41";
  }
  // Format, size and number of elements for a set of count settings. The number has to fit two hex
  // digits: the 77 settings from 4 to 80 make 231 elements of kind 3, which is E7.
  static std::string form(BYTE kind, std::size_t count) {
    const char* one = kind == 1 ? "07 04" : kind == 5 ? "03 01" : kind == 3 ? "03 01" : "01 01";
    return one + Format(" %02zX", count * (kind == 5 ? 2 : kind == 3 ? 3 : 1));
  }

  std::vector<std::string> list(const auto& head, BYTE kind) const {
    struct Set {
      int entry;
      std::size_t count;
      std::string data;
    };
    std::vector<Set> sets;
    for (const auto& [entry, value] : settings) {
      // The map is sorted, so when entry - 1 exists it was the one just added, and the run goes
      // on. The lowest entry has no predecessor and opens a set, so back() is valid. In runs, 1,
      // 2, 4 to 80 become two sets: 1 with two values and 4 with 77.
      if (!inRuns_ || !settings.contains(entry - 1)) sets.push_back({entry, 0, ""});
      ++sets.back().count;
      sets.back().data += element(kind, value);
    }
    constexpr std::size_t kMost = 15;
    std::vector<std::string> frames;
    // At most 15 sets go into a frame, and bit 80 of its count says that more follow. 40 sets give
    // the counts 8F, 8F and 0A. An empty table gives no frame at all.
    for (std::size_t i = 0; i < sets.size(); ++i) {
      const std::size_t left = sets.size() - i;
      if (i % kMost == 0)
        frames.push_back(
            head(0x2A, static_cast<int>(std::min(left, kMost)) | (left > kMost ? 0x80 : 0)));
      frames.back() +=
          Format(" 02 %02X %02X ", sets[i].entry, kind) + form(kind, sets[i].count) + sets[i].data;
    }
    return frames;
  }

  // Outlives the frame that filled it: values wait here over any number of frames until an
  // execution or a service above FA.
  Settings prepared_;
  bool inRuns_;       // settings in a row are one data set
  bool asksForEcho_;  // it wants what it has confirmed once more, to execute it
};

// Speaks only when polled: answers are queued as ASDUs and handed out one for each poll.
class Serial : public Generic {
 public:
  void hear(PortBench& bench, const std::vector<BYTE>& frame) override {
    const int address = frame.at(frame[0] == 0x10 ? 2 : 5);
    // A short frame whose function code is 10 or more asks for data. Other short frames, such as a
    // reset of the link, are just acknowledged.
    const bool polled = frame[0] == 0x10 && (frame[1] & 15) >= 10;
    // Six bytes of link head and two at the end, checksum and stop byte, are taken off. The answer
    // isn't sent here: this frame gets E5, and the ASDU waits for the next poll.
    if (frame[0] == 0x68 && address == 1 && !mute)
      for (const std::string& asdu : answers({frame.begin() + 6, frame.end() - 2}))
        said_.push_back(asdu);
    // Covers the second relay too, which thereby seems alive but never has anything to say.
    if (!polled || address != 1 || said_.empty()) return bench.receive("E5");
    const std::vector<BYTE> body = FromHex(Format("08 %02X ", address) + said_.front());
    said_.pop_front();
    // The length stands twice and counts control byte, address and ASDU; the checksum is the sum
    // of the same bytes modulo 256.
    bench.receive(Format("68 %02zX %02zX 68 ", body.size(), body.size()) +
                  ToHex(body.data(), body.size()) +
                  Format(" %02X 16", std::accumulate(body.begin(), body.end(), 0) % 256));
  }

 private:
  std::deque<std::string> said_;
};

class Packets : public Generic {
 public:
  // The kind without heads is also the one that wants its echo.
  explicit Packets(bool headed) : Generic(!headed), head_(headed ? 28 : 0) {}
  void hear(PortBench& bench, const std::vector<BYTE>& frame) override {
    if (mute) return;
    for (const std::string& asdu : answers({frame.begin() + head_, frame.end()})) {
      // The length counts everything after the first 8 of the 28 bytes of head, hence 20 more than
      // the ASDU. An ASDU of 12 bytes gives 32, sent low byte first as 20 00.
      const int length = static_cast<int>(FromHex(asdu).size()) + 20;
      bench.receive((head_ == 0 ? ""
                                : Format("90 EB %02X %02X 00 00 90 EB 00 00 01 00 01 00 03 00"
                                         " 00 00 00 00 00 00 00 00 00 00 00 00 ",
                                         length & 255, length >> 8)) +
                    asdu);
    }
  }

 private:
  int head_;
};

// Lists its settings in runs, so a single data set can carry many values.
class Framed : public Generic {
 public:
  Framed() : Generic(false, true) {}
  void hear(PortBench& bench, const std::vector<BYTE>& frame) override {
    if (mute) return;
    for (const std::string& asdu : answers({frame.begin() + 8, frame.end()})) {
      // Four of the eight bytes of head are counted. The greeting in Sites() shows it: 38 bytes of
      // ASDUs and 4 make 2A 00.
      const std::size_t length = FromHex(asdu).size() + 4;
      bench.receive(Format("68 68 %02zX %02zX 00 00 00 00 ", length & 255, length >> 8) + asdu);
    }
  }
};

// >1R1S101/140:CS and >1W1S101/140:1/2/...:CS. A refusal takes none of a frame.
class Spa : public Relay {
 public:
  void hear(PortBench& bench, const std::vector<BYTE>& frame) override {
    std::string text(frame.begin(), frame.end());
    // A long message is continued over several lines with an ampersand at the break. These are
    // joined before parsing, or a number might be cut in two.
    for (std::size_t at; (at = text.find("&\r\n")) != text.npos;) text.erase(at, 3);
    int channel = 0, first = 0, last = 0;
    char kind = 0;
    if (mute || std::sscanf(text.c_str(), ">1%c%dS%d/%d:", &kind, &channel, &first, &last) < 3)
      return;
    // A request for one channel has no second number, so last is still 0 and becomes first. That
    // also guarantees at least one value in a reply to a read, whose last slash is then turned
    // into the colon.
    last = std::max(first, last);
    std::string reply = kind == 'R' ? "<1D:" : "<1A:";
    if (kind == 'R') {
      for (int i = first; i <= last; ++i) reply += Format("%g/", double{settings[i - 100]});
      reply.back() = ':';
    } else {
      const char* value = text.c_str() + text.find(':');
      // value stands on the separator before each number, and strtof stops at the next one. The
      // limit on i matters: after the last value comes another colon, and the checksum behind it
      // would be taken for a setting.
      for (int i = first; i <= last && (*value == ':' || *value == '/'); ++i) {
        char* end = nullptr;
        settings[i - 100] = std::strtof(value + 1, &end);
        value = end;
      }
    }
    // The checksum is the XOR of all characters from the angle bracket to the last colon, so it is
    // formed before the line feed goes in front.
    BYTE sum = 0;
    for (const char c : reply) sum ^= static_cast<BYTE>(c);
    reply = "\n" + reply + ToHex(&sum, 1) + "\r\n";
    bench.receive(std::vector<BYTE>(reply.begin(), reply.end()));
  }
};

// On Modbus, a register each from 100 on. Register 102 is no setting.
class Registers : public Relay {
 public:
  void hear(PortBench& bench, const std::vector<BYTE>& frame) override {
    ByteReader in(frame);
    // Read from left to right. The last field is the new value for function 6 and the number of
    // registers for a read.
    const int address = in.u8(), function = in.u8(), first = in.u16be(), value = in.u16be();
    if (address != 1 || mute) return;
    if (function == 6) {
      settings[numberOf(first)] = static_cast<float>(value);
      return bench.receive(Rtu(ToHex(frame.data(), 6)));
    }
    std::string reply = Format("01 %02X %02X", function, 2 * value);
    for (int i = first; i < first + value; ++i) {
      // Register 102 must not go through the map: that would create a setting 0 and spoil every
      // later comparison. The odd value shows up if a driver takes it for a setting.
      const int held = numberOf(i) == 0 ? 0x7777 : static_cast<int>(settings[numberOf(i)]);
      reply += Format(" %02X %02X", held >> 8, held & 255);
    }
    bench.receive(Rtu(reply));
  }

 private:
  // 100 and 101 are settings 1 and 2, 102 is none, and from 103 on the number is the register less
  // 100, up to 140 for setting 40.
  static int numberOf(int at) { return at < 102 ? at - 99 : at == 102 ? 0 : at - 100; }
};

// Two relays on port 0; the second one only answers polls. Two hosts on ports 1 and 2.
struct Site {
  const char* what;
  // Makes a new relay for each Plant, so nothing that was prepared, refused or cut carries over to
  // the next case.
  std::function<std::unique_ptr<Relay>()> relay;
  BenchPort port;
  PortBench::Files files;
  int settings;            // the relay has these, from 1 on
  std::set<int> left;      // but not these
  // 0 for none, as settings count from 1.
  int unknown = 0;         // the template leaves this one out
  bool single = true;      // it takes single settings
  bool prepares = true;    // a write of several frames is in force when all are taken
  int address = 1;         // as the hosts call it
  std::string greeting{};  // at the start
};

// The first line bears the number of lines, which is count - 1 as exactly one is left out. For 40
// without 3 the text starts with 39,FIX,2,1 and goes on with ,,2,2 and ,,2,4.
std::string Numbered(int count, const std::string& line, int without) {
  std::string text;
  for (int i = 1; i <= count; ++i)
    if (i != without)
      text += (text.empty() ? std::to_string(count - 1) + ",FIX," : ",,") + line +
              std::to_string(i) + "\n";
  return text;
}

std::vector<Site> Sites() {
  const auto net103 = [](int version) {
    std::string text = Format("%d,1,2,3,4,5,6,2,1,100,0,0,0,0,0,0,1,31,", version);
    for (int a = 1; a <= 2; ++a) {
      // Gives each relay numbers of its own: 1 and 1 for the first, 11 and 5 for the second, so
      // the ranges built on them don't overlap.
      const int ten = a * 10 - 9, four = a * 4 - 3;
      text += Format("%d,%d,2,1,2,%d,1,1,%d,3,1,2,3,%d,2,%d,1,%d,1,%d,%d,dev%d,250,2,", a, ten,
                     ten + 2, ten + 3, four, four + 2, four + 3, ten + 6, ten, a);
      text += "0,0,0,0,0,0,0,0,0,0,0,0,0,0," + Format("7,%d,8,0,10,%d,0,0,0,0,", ten + 5, four) +
              "6,0,1,2,3,4,5,7,8,10,11,12,17,14,North,1999,1,1,rec,1,50,";
    }
    return BenchPort{.protocol = "NET103", .settings = text + "end"};
  };
  // Every site whose relay prepares writes has a gap at 3: either the relay lacks that setting or
  // the template does. A write of the whole table therefore falls into two runs, 1 to 2 and 4 to
  // the end.
  return {
      {.what = "BUBAN103",
       .relay = [] { return std::make_unique<Serial>(); },
       .port = {.protocol = "BUBAN103",
                .settings = "1,5,1,101,0,0,0,0,1,255,10,2,1,,relay,1,1,1,1,1,2,,relay,51,51,5,4,71,"
                            "end",
                .analogs = 100,
                .digitals = 102,
                .fixes = 140,
                .retry = 1,
                .retryTime = 0.2},
       .files = {{"inf/relay.inf", "1,GROUP,2,130\n" + Numbered(40, "2,", 3)}},
       .settings = 40,
       .left = {},
       .unknown = 3},
      {.what = "NET103 with heads",
       .relay = [] { return std::make_unique<Packets>(true); },
       .port = net103(3),
       .files = {},
       .settings = 40,
       .left = {3}},
      {.what = "NET103",
       .relay = [] { return std::make_unique<Packets>(false); },
       .port = net103(2),
       .files = {},
       .settings = 40,
       .left = {3},
       .single = false},
      {.what = "NET103 that switches groups",
       .relay = [] { return std::make_unique<Packets>(false); },
       .port = net103(1),
       .files = {},
       .settings = 40,
       .left = {3},
       .single = false},
      {.what = "SIPROTECT4NET103",
       .relay = [] { return std::make_unique<Packets>(true); },
       .port = {.protocol = "SIPROTECT4NET103",
                .settings = "30,1,2,3,4,5,6,9999,1,0,0,0,0,0,0,0,0,0,1,4,0,0,8,0,0,11,0,0,7,0,0,10,"
                            "0,0,feeder,40,2,0,9,0,9,0,9,0,9,0,9,0,9,0,9,25,s,1999,0,0,r,1,50,36,0,"
                            "0,38,0,0,m,end",
                .fixes = 40},
       .files = {},
       .settings = 40,
       .left = {3}},
      {.what = "TN103",
       .relay = [] { return std::make_unique<Framed>(); },
       .port = {.protocol = "TN103",
                .settings = "1,32,9,0,3,desk,1,0,0,0,0,1,1,1,1,0,0,0,0,0,0,0,0,0,0,2,"
                            "1,3,2,5,7,9,1,0,0,1,1,0,,11,13,12,15,17,19,5,0,0,5,5,0,desk,end",
                .link = "2103,127.0.0.1,3,0,0.0.0.0,0"},
       .files = {{"inf/desk.inf", "1,SETTING,s,2,79\n"}},
       .settings = 80,
       .left = {3},
       .greeting =
           "68 68 2A 00 00 00 00 00 05 81 05 01 FE 04 02 41 41 41 41 41 41 41 41 00 00 00 00 "
           "05 81 05 02 FE 04 02 41 41 41 41 41 41 41 41 00 00 00 00"},
      {.what = "SPA-bus",
       .relay = [] { return std::make_unique<Spa>(); },
       .port = {.protocol = "SPABUSV25",
                .settings = "1,31,a,60,10,2,1,,r,1,300,,r,end",
                .retry = 1},
       .files = {{"inf/r.inf", "1,YC,I,1,10,1\n1,CMD,x,I,1,10,1\n1,SETTING,a,S,1,101,40,0\n"}},
       .settings = 40,
       .left = {},
       .prepares = false},  // it takes a write in one frame
      {.what = "Modbus",
       .relay = [] { return std::make_unique<Registers>(); },
       .port = {.protocol = "MODBUS",
                .settings = MasterLine{.sequence = "", .rest = "5"}.with(
                    {{.model = "alstomp127"}, {.address = 2, .model = "alstomp127"}})},
       .files = {{"inf/meter.inf",
                  "1,PFCMD,3,100,41\n1,SETTING,40\n,,100,1,1,1,0,2\n,,103,1,1,1,0,38"}},
       .settings = 40,
       .left = {},
       .prepares = false},  // each setting has its own frame, and is in force with it
  };
}

class Plant {
 public:
  explicit Plant(const Site& site)
      : relay(site.relay()), bench(Ports(site.port), site.files), site_(site) {
    // Each setting starts with its own number as value, so one that is shifted by a place is
    // noticed.
    for (int i = 1; i <= site.settings; ++i)
      if (!site.left.contains(i)) relay->settings[i] = static_cast<float>(i);
    bench.receive(site.greeting);
    run(3s);
  }

  void run(std::chrono::milliseconds time) {
    // Short steps let the relay answer between them, as in a dialogue. The time is rounded up to
    // whole steps: 1 s becomes 34 of them, or 1.02 s.
    for (; time > 0ms; time -= 30ms) {
      bench.run(30ms);
      const std::string sent = bench.sent();
      for (std::size_t at = 0, end; at < sent.size(); at = end + 3) {
        // Without a further separator the frame reaches to the end of the text, and the next start
        // lies beyond it, which ends the loop.
        end = std::min(sent.find(" | ", at), sent.size());
        // Tested for each frame, so when one cuts the line, those after it in the same step are
        // lost as well.
        if (const auto frame = FromHex(sent.substr(at, end - at)); !frame.empty() && !relay->cut)
          relay->hear(bench, frame);
      }
    }
  }

  // The functions of what the host is told until nothing comes any more. Its lists go into `shown`.
  std::vector<int> told(int host = kHost) {
    std::vector<int> functions;
    const std::vector<BYTE> all = FromHex(bench.sent(host));
    for (ByteReader in(all); in.ok() && in.left() != 0;) {
      in.skip(6);
      const DWORD type = in.u32be();
      in.skip(4);
      const auto data = in.bytes(in.u32be());
      if (type != 2 || data.size() < 18) continue;
      functions.push_back(data[13]);
      ByteReader list(data.subspan(18));
      if ((data[13] != 3 && data[13] != 33) || list.u8() != 1) continue;
      // Only the first number is given; the values behind it, five bytes each, belong to
      // consecutive settings. A list that starts at 4 with two values fills 4 and 5.
      for (DWORD number = list.u32be(); list.left() >= 5; ++number) {
        list.skip(1);
        shown[static_cast<int>(number)] = std::bit_cast<float>(list.u32be());
      }
    }
    return functions;
  }

  void give(unsigned function, const std::string& data = "", int host = kHost, int relay = 0) {
    const int address = relay != 0 ? relay : site_.address;
    bench.receive(Message(1, 0, Head(5, address, area, function) + data), host);
  }
  // As a host does: it tries again while the port is busy.
  void ask(unsigned function, const std::string& data = "") {
    for (int tries = 0; tries < 20; ++tries) {
      // Clears away older messages, so that a 6 found below is the answer to this very request.
      told();
      give(function, data);
      run(30ms);
      if (std::ranges::count(told(), 6) == 0) break;
      run(1s);
    }
    // The request has been accepted by now, but its frames still have to go back and forth before
    // the lists are collected.
    run(6s);
    told();
  }

  static std::string item(float value) { return "00 00 " + Dword(std::bit_cast<unsigned>(value)); }
  // The whole table, in as many writes as it has runs.
  std::vector<std::string> writes(const Settings& table) const {
    std::vector<std::string> all;
    for (const auto& [number, value] : table) {
      // Only the start of a run carries its number. The table 1, 2, 4 gives two writes: 1 with two
      // items and 4 with one. The lowest number always starts one, so back() has something to add
      // to.
      if (!table.contains(number - 1)) all.push_back(Dword(static_cast<unsigned>(number)));
      all.back() += item(value);
    }
    return all;
  }

  std::unique_ptr<Relay> relay;
  PortBench bench;
  Settings shown;
  std::string area = "FF 01";  // setting group and CPU

 private:
  static std::vector<BenchPort> Ports(const BenchPort& relays) {
    const BenchPort host{.protocol = "LRWORKSPROTECT",
                         .settings = "2,1,1,2,1,end",
                         .forwarding = true,
                         .analogs = 0,
                         .digitals = 0,
                         .counters = 0};
    return {relays, host, host};
  }
  // A reference, so the list of sites has to outlive the plant. The loops over Sites() keep it
  // alive.
  const Site& site_;
};

// Works on a copy, and erasing 0 changes nothing, so sites without an unknown setting keep the
// whole table.
Settings Without(Settings table, int number) {
  table.erase(number);
  return table;
}

TEST(RelaySettings, LandWhereTheyWereMeantOrNowhere) {
  for (const Site& site : Sites()) {
    SCOPED_TRACE(site.what);
    Plant plant(site);
    Settings& held = plant.relay->settings;

    const auto readsAll = [&] {
      plant.shown.clear();
      plant.ask(1);
      // A setting that was never shown reads as 0 here, which none of the tests ever writes, so it
      // fails as well.
      for (const auto& [number, value] : Without(held, site.unknown))
        EXPECT_EQ(plant.shown[number], value) << "setting " << number;
    };
    readsAll();

    Settings wanted = held;
    if (site.single) {
      wanted[5] = 77;
      plant.ask(22, Dword(5) + Plant::item(77));
      EXPECT_EQ(held, wanted);
      readsAll();
    }

    // Every value the template knows changes, so a setting that the write skips can't go
    // unnoticed.
    for (auto& [number, value] : wanted)
      if (number != site.unknown) value += 1;
    for (const std::string& run : plant.writes(Without(wanted, site.unknown))) {
      readsAll();  // some want that before each write
      plant.ask(21, run);
    }
    EXPECT_EQ(held, wanted);
    readsAll();

    // A second host in between: it waits, and the write is carried out at once.
    const int last = wanted.rbegin()->first;
    wanted[last] = 5;
    plant.told();
    // give() instead of ask(): no time passes before the second host calls, so this write is still
    // under way then.
    plant.give(21, Dword(static_cast<unsigned>(last)) + Plant::item(5));
    plant.give(1, "", kSecondHost, 2);
    EXPECT_THAT(plant.told(kSecondHost), testing::Contains(6));
    plant.run(3s);
    EXPECT_EQ(held, wanted);
    EXPECT_THAT(plant.told(), testing::Not(testing::IsEmpty()));
    readsAll();

    if (!site.prepares) continue;
    // A refusal in the second frame leaves the first one without effect, too.
    plant.relay->refuses = last;
    Settings others = Without(wanted, site.unknown);
    for (auto& [number, value] : others) value += 2;
    // The last run, from 4 on, is too long for one frame and ends with the refused setting, so
    // earlier frames have already been confirmed when the refusal comes.
    plant.ask(21, plant.writes(others).back());
    EXPECT_EQ(held, wanted);
    EXPECT_EQ(plant.relay->switches, 0);  // no host has named one
  }
}

TEST(RelaySettings, AHostHearsThatItsRelayStaysSilent) {
  for (const Site& site : Sites()) {
    SCOPED_TRACE(site.what);
    Plant plant(site);
    plant.ask(1);
    plant.relay->mute = true;
    for (const auto& [function, data] :
         {std::pair{1, std::string()}, {22, Dword(5) + Plant::item(77)}}) {
      plant.give(function, data);
      plant.run(11s);
      const auto told = plant.told();
      // The last thing the host hears must be 4, the failure. With nothing told, 0 makes the check
      // fail without touching an empty vector.
      EXPECT_EQ(told.empty() ? 0 : told.back(), 4) << function;
      plant.give(1, "", kSecondHost, 2);
      // No 6 for the second host means that the failed request has let go of the port.
      EXPECT_THAT(plant.told(kSecondHost), testing::Not(testing::Contains(6))) << function;
      plant.run(16s);
    }
    plant.relay->mute = false;
    plant.run(20s);
    // Taken only after the relay has been listening again for a while, so a write that is sent
    // late would show in setting 5.
    const Settings before = plant.relay->settings;
    plant.shown.clear();
    plant.ask(1);
    EXPECT_EQ(plant.shown[5], before.at(5));
    EXPECT_EQ(before.at(5), 5) << "it was told as failed";
  }
}

// A relay keeps what it has confirmed until somebody executes it, which may be the next write.
TEST(RelaySettings, WhatWasToldAsFailedDoesntComeWithTheNextWrite) {
  constexpr int kPrepare = 0xF9, kExecute = 0xFA;
  // In turn: the execution never arrives, the same with the line cut, the preparation is taken but
  // its answer lost, and that with the line cut.
  constexpr Relay::Loss kLosses[] = {
      {kExecute}, {kExecute, false, true}, {kPrepare, true}, {kPrepare, true, true}};
  for (const Site& site : Sites()) {
    if (!site.prepares) continue;
    for (const Relay::Loss& loss : kLosses) {
      SCOPED_TRACE(std::string(site.what) + Format(", case %td", &loss - kLosses));
      Plant plant(site);
      plant.ask(1);
      Settings wanted = plant.relay->settings;
      const auto write = [&](int number) {
        plant.ask(site.single ? 22 : 21, Dword(number) + Plant::item(77));
      };
      plant.relay->loss = loss;
      // Some switch to the group first, which is an execution, too.
      if (loss.service == kPrepare) plant.area = "01 01";
      write(5);
      plant.run(15s);
      // Setting 5 must not have changed, though in the last two cases the relay still holds 77 for
      // it as prepared.
      EXPECT_EQ(plant.relay->settings, wanted);
      plant.relay->loss = {};
      plant.relay->cut = false;
      plant.run(30s);
      plant.ask(1);
      write(7);
      wanted[7] = 77;
      // Only 7 may differ. Had the value for 5 been left in the relay, executing this write would
      // have brought it into force too.
      EXPECT_EQ(plant.relay->settings, wanted);
    }
  }
}

}  // namespace
