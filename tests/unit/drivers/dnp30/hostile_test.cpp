// Fragments that are wrong inside sound frames, on both sides. Random bytes on the line are
// stopped by the check sums, so these are made here.
#include <random>

#include "line.h"
#include "records/state.h"

namespace {

// Damages sound sample fragments and lets Dnp3Line wrap them in correct frames, so that the damage
// gets past the check sums to the code that reads objects. Attack mixes in ticks and control
// orders, and compares nothing itself: the driver only has to survive. The last test expects
// silence instead.
constexpr int kFragments = 20000;

// The third sample begins an answer without ending it (81) and the fourth ends one (41), so what
// is kept between fragments is tried, too.
const char* const kResponses[] = {
    "C0 81 96 00 01 01 00 05 0C 81 00 02 02 28 01 00 03 00 81 88 13 07 F9 8D 01",
    "E1 82 00 00 33 01 07 01 88 13 07 F9 8D 01 02 03 17 01 05 81 DC 05",
    "81 81 00 00 14 08 17 02 01 05 00 02 06 00 15 05 01 00 00 00 00 01 07 00 00 00 00 00 00 00 00 "
    "00",
    "41 81 00 00 1E 01 02 00 00 00 00 01 00 00 00 01 01 00 00 00 01 02 00 00 00",
    "C0 81 00 00 0C 01 28 01 00 02 00 41 01 00 00 00 00 00 00 00 00 00 34 02 07 01 96 00",
};
const char* const kRequests[] = {
    "C0 01 3C 02 06 3C 03 06 3C 04 06 3C 01 06",
    "C1 01 01 02 17 02 03 09 1E 02 00 00 05 14 00 06 15 05 06 32 02 06",
    "C2 03 0C 01 28 01 00 02 00 41 01 00 00 00 00 00 00 00 00 00",
    "C3 05 0C 01 17 01 02 81 01 00 00 00 00 00 00 00 00 00",
    "C4 02 32 01 07 01 88 13 07 F9 8D 01 50 01 00 07 07 00",
    "C0 00",
};

template <std::size_t N>
void Attack(PortBench& bench, Dnp3Line& line, int commid, const char* const (&fragments)[N]) {
  // The fixed seed makes a failure come back at the same step. One more or one less draw changes
  // all that follows.
  std::mt19937 random(7);
  const auto below = [&](std::size_t limit) { return random() % limit; };
  constexpr BYTE kEdges[] = {0, 1, 2, 5, 6, 7, 8, 0x17, 0x28, 0x7F, 0x80, 0xFF};
  for (int i = 0; i < kFragments; ++i) {
    std::vector<BYTE> bytes = FromHex(fragments[below(N)]);
    // Up to three changes; about a quarter of the samples stay whole. A cut at 0 leaves nothing,
    // and below(0) would divide by zero, hence the check for empty.
    for (std::size_t change = below(4); change > 0 && !bytes.empty(); --change) {
      const std::size_t at = below(bytes.size());
      if (below(4) == 0)
        bytes.resize(at);
      else
        bytes[at] = below(2) ? kEdges[below(std::size(kEdges))] : static_cast<BYTE>(random());
    }
    // Cuts the fragment or fills it up with FF. At 4999 bytes, say needs 21 pieces of up to 249.
    if (below(50) == 0) bytes.resize(below(5000), 0xFF);
    if (!bytes.empty()) line.say(bytes);
    if (below(4) == 0) bench.run(30ms);
    if (below(20) == 0) {
      std::vector<BYTE> message(10);
      // Control number, then step and operation, partly beyond what the driver knows.
      message[4] = static_cast<BYTE>(below(12));
      message[8] = static_cast<BYTE>(below(10));
      message[9] = static_cast<BYTE>(below(2) ? random() : below(4));
      DriverOf(commid).YkYtProcess(commid, message.data(), static_cast<int>(message.size()));
    }
    // Takes away the output unread, so it doesn't pile up over the run.
    bench.sent(commid);
  }
}

}  // namespace

TEST(Dnp3Hostile, Responses) {
  PeerItems peer;
  // A poll every 0.1 s keeps the master asking between the responses.
  peer.polls = "1,60,0,0.1";
  PortBench bench("DNP3.0", Settings(1024, {peer}));
  Dnp3Line line(bench, 0, 1, 1024, 0x44);
  line.link(0x00);
  Attack(bench, line, 0, kResponses);
}

TEST(Dnp3Hostile, Requests) {
  PeerItems peer;
  peer.address = 1024;
  PortBench bench(
      {BenchPort{.protocol = "DNP3.0", .settings = Settings(9, {peer})},
       BenchPort{.protocol = "DNP3.0", .settings = Settings(1, {peer}), .forwarding = true}});
  Dnp3Line line(bench, 1, 1024, 1, 0xC4);
  Attack(bench, line, 1, kRequests);
}

// A port whose line names no peers hears nobody and says nothing.
TEST(Dnp3Hostile, APortWithoutPeers) {
  for (const bool forwarding : {false, true}) {
    PortBench bench(
        {BenchPort{.protocol = "bypass"},
         BenchPort{.protocol = "DNP3.0", .settings = "0,0,1,30,0,end", .forwarding = forwarding}});
    Dnp3Line line(bench, 1, 1024, 1, 0xC4);
    line.link(0xC0);
    line.say("C0 01 3C 02 06");
    // Orders, like the link reset, the read request and the time, are occasions to send something.
    for (const BYTE operation : {0x01, 0x81}) {
      BYTE message[] = {1, 0, 0, 0, 2, 0, 0, 0, 1, operation};
      DriverOf(1).YkYtProcess(1, message, sizeof message);
    }
    DriverOf(1).SendSystemTime(1);
    bench.run(1s);
    EXPECT_EQ(line.heard(), "");
  }
}
