/*
 * Checks how frames are cut out of a stream that arrives in arbitrary pieces and with rubbish in
 * between. Feed hands the collector two callbacks: the first judges the start of the held bytes
 * and gives the frame's length, the second checks the sum and accepts or rejects. Accepted frames
 * gather in good, while patient and forgets change what the second callback answers or does.
 */
#include "driverkit/line/collector.h"

#include <gtest/gtest.h>

#include <numeric>

#include "port.h"

namespace {

using kit::Collector;

// 68, length, that many bytes, their sum.
class Frames : public ::testing::Test {
 protected:
  void Feed(const std::string& hex, std::size_t piece = 1000) {
    const std::vector<BYTE> bytes = Unhex(hex);
    for (std::size_t at = 0; at < bytes.size(); at += piece)
      collector.feed(
          bytes.data() + at, static_cast<int>(std::min(piece, bytes.size() - at)),
          [](kit::Bytes held) -> int {
            if (held[0] == 0xEE) return Collector::kDropAll;
            if (held[0] != 0x68) return Collector::kNoStart;
            // The length byte counts the content alone; start, length and sum add 3, so 68 02
            // announces 5 bytes.
            return held.size() < 2 ? Collector::kMore : held[1] + 3;
          },
          [&](kit::Bytes frame) {
            if (std::accumulate(frame.begin() + 2, frame.end() - 1, 0) % 256 != frame.back())
              return patient ? Collector::kLonger : Collector::kBad;
            good.push_back(Hex(frame));
            if (forgets) collector.reset();
            return Collector::kGood;
          });
  }
  Collector collector{16};
  std::vector<std::string> good;
  bool patient = false;
  bool forgets = false;
};

const std::string kA = "68 02 01 02 03";
// Content and sum both equal the start byte, so a search that begins inside this frame would find
// false starts.
const std::string kB = "68 01 68 68";

TEST_F(Frames, ComeInAnyPieces) {
  for (std::size_t piece = 1; piece < 12; ++piece) {
    good.clear();
    Feed("00 " + kA + " 11 " + kB + " " + kA, piece);
    EXPECT_EQ(good, (std::vector{kA, kB, kA})) << piece;
  }
}

TEST_F(Frames, TheNextGoodOneIsFoundAfterABadOne) {
  struct Case {
    const char* what;
    std::string before;
  };
  const Case cases[] = {
      {"wrong check", "68 02 01 02 04"},
      {"cut: its length reaches into the next frame", "68 05 01"},
      {"a length beyond all frames", "68 FF"},
      {"only starts", "68 68 68 68 68 68 68 68 68 68 68 68 68 68 68 68 68 68 68 68"},
  };
  for (const Case& c : cases) {
    good.clear();
    collector.reset();
    Feed(c.before + " " + kA + " " + kA);
    ASSERT_FALSE(good.empty()) << c.what;
    // The last frame is what counts; a bad one may cost the good one right behind it.
    EXPECT_EQ(good.back(), kA) << c.what;
  }
}

TEST_F(Frames, AnUntrustedPieceIsDroppedWhole) {
  Feed("EE " + kA);
  EXPECT_TRUE(good.empty());
  Feed(kA);
  EXPECT_EQ(good.size(), 1u);
}

TEST_F(Frames, MayBecomeGoodWithTheNextByte) {
  patient = true;
  // At 4 bytes the sum is 01 against 02, so kLonger asks for another; at 5 bytes 01+02 matches 03.
  Feed("68 01 01 02 03");  // one byte more than announced
  EXPECT_EQ(good, std::vector<std::string>{"68 01 01 02 03"});
}

TEST_F(Frames, ResetWhileAFrameIsUsed) {
  forgets = true;
  // The reset comes from inside feed, with 68 02 01 of the same piece still behind the frame.
  Feed(kA + " 68 02 01");
  Feed(kA);
  EXPECT_EQ(good, (std::vector{kA, kA}));
}

}  // namespace
