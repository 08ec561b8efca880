// What lines do to frames, and what peers do wrong. After every fault the next good frame is
// understood.
#include "line.h"
#include "records/state.h"

namespace {

// Feeds damaged input to a master, address 1024, at three levels: raw bytes through receive,
// transport pieces through line.piece and fragments through line.say. The constructor lets the
// first tick reset the link, drops that frame and acknowledges it, so the tests begin with the
// link up. Analog point 0 then shows which input was taken.
struct Master : PortBench {
  Master() : PortBench("DNP3.0", Settings(1024, {PeerItems{}})) {
    static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[0].Polar = 1;
    run(30ms);
    line.heard();
    line.link(0x00);
  }
  std::vector<BYTE> value(int number) {  // a response, as a frame
    return LinkFrame(0x44, 1024, 1,
                     {0xC0, 0xC0, 0x81, 0, 0, 0x1E, 4, 0, 0, 0, static_cast<BYTE>(number), 0});
  }
  Dnp3Line line{*this, 0, 1, 1024, 0x44};
};

using Bytes = std::vector<BYTE>;

Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

}  // namespace

TEST(Dnp3Faults, AnyWrongByteDropsTheFrame) {
  Master master;
  const Bytes good = master.value(1);
  for (std::size_t at = 0; at < good.size(); ++at) {
    Bytes bad = master.value(2);
    // At position 2, for example, the length 0x11 becomes 0x01, less than the 5 header bytes it
    // has to count.
    bad[at] ^= 0x10;
    master.receive(bad);
    EXPECT_NE(master.analog(0), 2) << at;
    master.receive(good);
    master.receive(good);  // the first may have been taken for the rest of the bad one
    EXPECT_EQ(master.analog(0), 1) << at;
  }
}

TEST(Dnp3Faults, GoodFramesAreFoundInAnyStream) {
  Master master;
  // The longest frame: 5 + 250 fills the length byte, and check sums make it 292 bytes. Cut at 200
  // it lacks 92, but the good frame brings only 24, so a receiver that waited for the rest would
  // miss it.
  const Bytes long1 = LinkFrame(0x44, 1024, 1, Bytes(250, 0x55));
  const std::pair<const char*, Bytes> cases[] = {
      {"noise", FromHex("00 FF 64 05 12")},
      {"a start that isn't one", FromHex("05")},
      {"half a start", FromHex("05 64")},
      {"a length that can't be", FromHex("05 64 04 44 00 04")},
      {"a cut frame", Bytes(long1.begin(), long1.begin() + 200)},
      {"a cut header", Bytes(long1.begin(), long1.begin() + 7)},
      {"somebody else's", LinkFrame(0x44, 1024, 2, {0xC0})},
      {"to somebody else", LinkFrame(0x44, 1025, 1, {0xC0})},
      {"user data without any", LinkFrame(0x44, 1024, 1, {})},
  };
  int number = 10;
  for (const auto& [what, bytes] : cases) {
    // The number rises with each frame, so a value left from the case before can't pass.
    master.receive(bytes + master.value(++number));
    EXPECT_EQ(master.analog(0), number) << what;
    for (const BYTE byte : bytes + master.value(++number)) master.receive(Bytes{byte});
    EXPECT_EQ(master.analog(0), number) << what << ", byte by byte";
  }
}

TEST(Dnp3Faults, PiecesOfFragments) {
  // Each begins a fragment with one analog value and ends it in some way.
  const std::string value = "C0 81 00 00 1E 04 00 00 00 ";
  // In the transport byte, 40 marks the first piece, 80 the last, and the low six bits count: 7F
  // is followed by 80, as 63 wraps to 0. The value 0 means that nothing was taken.
  const struct {
    const char* what;
    std::vector<std::string> pieces;
    int value;
  } cases[] = {
      {"in order", {"45 " + value, "86 07 00"}, 7},
      {"over the end of the count", {"7F " + value, "80 07 00"}, 7},
      {"one is lost", {"45 " + value, "87 07 00"}, 0},
      {"one comes twice", {"45 " + value, "06 07", "06 07", "87 00"}, 7},
      {"no beginning", {"80 C0 81 00 00 1E 04 00 00 00 07 00"}, 0},
      {"an end behind the end",
       {"C5 " + value + "07 00", "86 C0 81 00 00 1E 04 00 00 00 08 00"},
       7},
      {"begun anew", {"45 FF FF", "45 " + value, "86 07 00"}, 7},
      {"nothing in it", {"C5", "C6 C0"}, 0},
  };
  for (const auto& row : cases) {
    Master master;
    for (const std::string& piece : row.pieces) master.line.piece(piece);
    EXPECT_EQ(master.analog(0), row.value) << row.what;
  }
}

TEST(Dnp3Faults, AnEndlessFragmentIsForgotten) {
  Master master;
  for (int i = 0; i < 5000; ++i) {
    Bytes piece(250, 0x55);
    // The count is right and the last-piece bit never comes, so 5000 times 249 bytes belong to one
    // fragment.
    piece[0] = static_cast<BYTE>((i == 0 ? 0x40 : 0) | (i & 0x3F));
    master.line.piece(piece);
  }
  master.receive(master.value(3));
  EXPECT_EQ(master.analog(0), 3);
}

// A master confirms what it understood, and never answers like an outstation.
TEST(Dnp3Faults, FragmentsOutOfSequence) {
  Master master;
  const auto hears = [&](const std::string& fragment) {
    master.line.say(fragment);
    master.run(30ms);
    return master.line.heard();
  };
  // The control byte goes in front: 80 first, 40 last, 20 confirm, 10 unsolicited, and four bits
  // that count. A5 is a first one with number 5, confirmed by C5 00.
  const std::string value = " 81 00 00 1E 04 00 00 00 ";
  EXPECT_EQ(hears("A5" + value + "01 00"), "C5 00");
  EXPECT_EQ(hears("26" + value + "02 00"), "C6 00");
  EXPECT_EQ(hears("28" + value + "03 00"), "") << "one is missing";
  EXPECT_EQ(master.analog(0), 2);
  // The refused 8 didn't move the count, so 7 still follows 6.
  EXPECT_EQ(hears("67" + value + "04 00"), "C7 00");
  EXPECT_EQ(hears("FF 82 00 00 1E 04 00 00 00 05 00"), "DF 00") << "unsolicited";
  EXPECT_EQ(hears("30 82 00 00 1E 04 00 00 00 06 00"), "D0 00") << "they count for themselves";
  EXPECT_EQ(master.analog(0), 6);
  // None of these has the 20 bit, so not even a confirmation is due.
  for (const char* request : {"C0 01 3C 02 06", "C0 04 0C 01 28 01 00", "C0 07", "C0 16"})
    EXPECT_EQ(hears(request), "") << request;
}
