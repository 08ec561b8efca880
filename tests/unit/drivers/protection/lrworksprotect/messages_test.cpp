// Messages that relay drivers build, and the order of the numbers in them.
#include <cstring>
#include <random>

#include "link.h"

namespace {

using kit::ProtectMessage;

// Builds protection messages, lets the link send them and checks the bytes that reach the host.
// The fixture's bodies() runs the bench, has Split cut the sent text apart and drops the heads, so
// that expected strings begin with a message's own data. The later tests go to the byte order
// functions directly: one turns known rows to the wire and back, the other feeds in random bytes
// and then passes them through the link from the host's or the relays' side.
std::vector<std::string> Split(const std::string& frames) {
  std::vector<std::string> parts;
  for (std::size_t at = 0, end; at < frames.size(); at = end + 3) {
    end = std::min(frames.find(" | ", at), frames.size());
    parts.push_back(frames.substr(at, end - at));
  }
  return parts;
}

class Messages : public ProtectLink {
 protected:
  // The messages' data behind the content head, one message every tick.
  std::vector<std::string> bodies() {
    // Twenty ticks carry twenty messages at one a tick, so a test that needs more has to wait
    // longer.
    bench.run(30ms * 20);
    std::vector<std::string> parts = Split(toHost());
    // Hex text takes three characters a byte, so heads of 6, 12 and 18 bytes make 108. A part that
    // ends with its heads has no last space and is 107 long: it becomes empty, where substr(108)
    // would throw.
    constexpr std::size_t kHeads = 3 * (6 + 12 + 18);
    for (std::string& part : parts) part = part.size() > kHeads ? part.substr(kHeads) : "";
    return parts;
  }
  ProtectMessage toAll{kRelays, ProtectMessage::kEveryLink, 17, PROTECT_RECORD};
};

TEST_F(Messages, AFullListGoesOnInTheNextMessage) {
  ProtectMessage answer(kRelays, kHost, 17, PROTECT_SETTINGS);
  // The limit is looked at before a setting is added. With six of them the message has 18 + 5 + 6
  // * 15 = 113 bytes, so the seventh opens the next message.
  answer.full = 100;
  answer.values(3, 1);  // a range: three numbers for each setting, never torn apart
  for (DWORD setting = 1; setting <= 12; ++setting)
    for (int i = 0; i < 3; ++i) answer.number(setting, 0);
  answer.send();
  const auto parts = bodies();
  ASSERT_EQ(parts.size(), 2U);
  const std::string range = "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 ";
  std::string six;
  for (int i = 0; i < 6; ++i) six += range;
  // 18 + 5 + 5 * 15 = 98 bytes aren't more than 100, so a sixth one follows.
  EXPECT_EQ(parts[0], Tidy("03 00 00 00 01" + six));
  // The next message repeats how many numbers a setting has and names its own first setting, 7.
  EXPECT_EQ(parts[1], Tidy("03 00 00 00 07" + six));
}

TEST_F(Messages, NoTextIsTooLong) {
  ProtectMessage answer(kRelays, kHost, 17, PROTECT_SETTINGS);
  answer.values(1, 1);
  const std::string text(300, 'x');
  // A text's length has one byte, so 300 characters are cut to 255. With the type and the length
  // that makes 257 bytes a setting, or 51,400 for the 200, which must fit into the twenty messages
  // that bodies() waits for.
  for (DWORD setting = 1; setting <= 200; ++setting) answer.text(setting, text);
  answer.send();
  std::size_t settings = 0;
  for (const std::string& body : bodies()) {
    const std::vector<BYTE> bytes = FromHex(body);
    EXPECT_EQ((bytes.size() - 5) % 257, 0U);
    // Settings aren't numbered one by one, so the first number has to go on exactly where the
    // message before stopped.
    EXPECT_EQ(ByteReader(bytes.data() + 1, 4).u32be(), settings + 1);
    settings += (bytes.size() - 5) / 257;
  }
  EXPECT_EQ(settings, 200U);
}

TEST_F(Messages, BinariesTakeOneByte) {
  ProtectMessage answer(kRelays, kHost, 17, PROTECT_DIGITALS);
  answer.values(1, 3);
  answer.state(3, true);
  answer.state(4, false);
  answer.send();
  // Behind the 01 and the first setting, 3, each state takes its type 01 and one byte: 01 01 for
  // setting 3 and 01 00 for setting 4.
  EXPECT_EQ(bodies(), std::vector<std::string>{"01 00 00 00 03 01 01 01 00"});
}

TEST_F(Messages, RecordsTravelUnderTheirNames) {
  const std::vector<std::string> names{"a.cfg", "b"};
  toAll.recordNames(names);
  toAll.send();
  kit::ProtectTextFile file(toAll, "a.cfg");
  file.line(std::string(200, 'x'));
  // 200 + 54 characters are 254, the FE in the first frame, as nothing is added at a line's end.
  // The "z" would be the 255th and goes into frame 01.
  file.line(std::string(54, 'y'));
  file.line("z");
  file.end();
  const auto parts = bodies();
  ASSERT_EQ(parts.size(), 3U);
  // C0 is 80 for the first frame and 40 for the last in one. 02 counts the names, and each length
  // includes the closing zero: 06 for "a.cfg".
  EXPECT_EQ(parts[0], "11 C0 00 02 06 61 2E 63 66 67 00 02 62 00");
  EXPECT_TRUE(parts[1].starts_with("01 80 00 06 61 2E 63 66 67 00 FE 78 78"));
  EXPECT_EQ(parts[2], "01 40 01 06 61 2E 63 66 67 00 01 7A");
}

// Function, then the data behind the head in the machine's order and on the wire.
TEST_F(Messages, NumbersAreTurnedWhereTheyStand) {
  // In the first row the setting number 01 00 00 00 is turned, and so are the four bytes behind
  // types 81 and 00. Type 83 is a text, so its length 02 tells how far to step over AB CD
  // unchanged.
  const struct {
    DWORD type, function;
    const char *machine, *wire;
  } cases[] = {
      {2, 3, "01 01 00 00 00 81 04 03 02 01 83 02 AB CD 00 01 02 03 04",
       "01 00 00 00 01 81 01 02 03 04 83 02 AB CD 00 04 03 02 01"},
      {2, 33, "0A 01 00 00 00 03 02 AB CD", "0A 00 00 00 01 03 02 AB CD"},
      {2, 33, "04 01 00 00 00 07 01 02", "04 00 00 00 01 07 01 02"},
      {2, 10, "02 01 00 00 00 07 04 03 02 01", "02 00 00 00 01 07 01 02 03 04"},
      {2, 12, "01 01 00 00 00 01 00 01 01", "01 00 00 00 01 01 00 01 01"},
      {2, 19, "E8 07 03 00 05 00 0E 00 07 00 09 00 7B 00 00 00 05 00 02 AB CD",
       "07 E8 00 03 00 05 00 0E 00 07 00 09 00 00 00 7B 00 05 02 AB CD"},
      {2, 20, "02 00 AB CD 01 00 EF", "00 02 AB CD 00 01 EF"},
      {2, 34, "01 05 00 00 04 03 02 01 06 00 03 01 AB", "01 00 05 00 01 02 03 04 00 06 03 01 AB"},
      {2, 37, "01 02 03 04", "01 02 03 04"},
      {1, 21, "01 00 00 00 00 FF 04 03 02 01 03 01 AB", "00 00 00 01 00 FF 01 02 03 04 03 01 AB"},
      {1, 22, "01 00 00 00 01 FF 04 03 02 01", "00 00 00 01 01 FF 01 02 03 04"},
      // A number that isn't all there stays as it is.
      {2, 3, "01 01 00 00 00 00 04 03", "01 00 00 00 01 00 04 03"},
      // Nobody knows what these are.
      {2, 3, "01 01 00 00 00 02 04 03 02 01", nullptr},
      {2, 10, "04 01 00 00 00 07 04 03 02 01", nullptr},
      {2, 12, "03 01 00 00 00 01 00", nullptr},
      {1, 22, "01 00 00 00 05 FF 04 03 02 01", nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.machine);
    const std::vector<BYTE> machine = FromHex(c.machine);
    // The length counts the content head and the data, but not the message head before them.
    PROTECTMSG msg{.MsgType = c.type,
                   .PortNumber = 1,
                   .MsgLen = static_cast<DWORD>(sizeof(PROTECTCONTENTHEAD) + machine.size())};
    const PROTECTCONTENTHEAD head{0x01020304, 17, 1, 2, c.function, 0};
    ByteWriter(msg.MsgData, sizeof msg.MsgData)
        .bytes(&head, sizeof head)
        .bytes(machine.data(), machine.size());
    // The conversion turns the length too, so the expected wire text takes it from this copy.
    const PROTECTMSG before = msg;
    AllHostToNetByteSequence(&msg);
    if (c.wire == nullptr) {
      // A message that can't be turned in full is given up by its length of 0, as half of it would
      // be in the wrong order.
      EXPECT_EQ(+msg.MsgLen, 0U);
      continue;
    }
    const std::string wire = Tidy(Dword(c.type) + Dword(1) + Dword(before.MsgLen) +
                                  Head(0x01020304, 17, "01 02", c.function) + c.wire);
    EXPECT_EQ(ToHex(reinterpret_cast<BYTE*>(&msg), FromHex(wire).size()), wire);
    AllNetToHostByteSequence(&msg);
    // The whole buffer is compared, so a byte changed behind the message's end would show as well.
    EXPECT_EQ(std::memcmp(&msg, &before, sizeof msg), 0);
  }
}

// Whatever the bytes are, nothing is read or written beside them, and the link goes on.
TEST_F(Messages, AnyBytesAreSafe) {
  // The fixed seed gives the same rounds in each run, so a failure can be repeated.
  std::mt19937 random(7);
  const auto upTo = [&random](unsigned most) { return random() % (most + 1); };
  const DWORD functions[] = {3, 10, 12, 19, 20, 21, 22, 33, 34};
  for (int round = 0; round < 20000; ++round) {
    // On the heap with no byte to spare, so that the sanitizer sees a step beyond the end.
    std::vector<BYTE> message(sizeof(PROTECTMSGHEAD) + upTo(60));
    // Three bytes in four are 0 to 3, so that types and counts often make sense and the walk gets
    // deep into a message.
    for (BYTE& byte : message) byte = static_cast<BYTE>(upTo(3) ? upTo(3) : random());
    const auto length = static_cast<DWORD>(message.size() - sizeof(PROTECTMSGHEAD));
    const bool toNet = upTo(1);
    ByteWriter head(message);
    const DWORD function = functions[upTo(std::size(functions) - 1)];
    // Type 3 is neither of the two in the table above, and one length in ten is wrong.
    head.number(1 + upTo(2), 4, !toNet)
        .u32le(0)
        .number(length + (upTo(9) ? 0 : random()), 4, !toNet);
    head.u32le(0).u32le(0).u16le(0).number(function, 4, !toNet);
    toNet ? kit::ProtectToNet(message) : kit::ProtectToHost(message);
    if (!toNet) {
      std::vector<BYTE> frame = FromHex(kSync);
      // What goes to the link here has been turned once already, and the link turns it again.
      frame.insert(frame.end(), message.begin(), message.end());
      bench.receive(frame, kHost);
    } else {
      RTUMSG up;
      up.PortIdx = static_cast<BYTE>(random());
      up.MsgType = static_cast<WORD>(202 + upTo(1));
      up.MsgLen = upTo(9) ? static_cast<DWORD>(message.size()) : random();
      // Noise behind the message keeps a step beyond its end from finding harmless zeros.
      std::memset(up.MsgData, static_cast<int>(random()), sizeof up.MsgData);
      std::memcpy(up.MsgData, message.data(), message.size());
      DriverOf(kHost).VeloxCmdProcess(kHost, &up, TRUE);
    }
    if (round % 3 == 0) bench.run(30ms);
  }
  // What the noise has started gets time to end, and its output is dropped, so that the last
  // question is compared with its own answer alone.
  bench.run(15s);
  toHost();
  EXPECT_EQ(answerTo(Message(1, 0, Head(6, 17, "FF 01", 255))),
            Message(2, 0, Head(0, 17, "FF 01", 4)));
}

}  // namespace
