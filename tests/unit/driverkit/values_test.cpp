/*
 * Checks how numbers pass between a device's bytes and the point image: integers in four byte
 * orders, signed numbers and floats, scaled raw values, whole numbers out of products, and packed
 * decimals. These tests call the conversions with literal bytes and share nothing. Only the last
 * one uses a port, on which it writes a state and then its event and reads both back from the
 * digitals.
 */
#include "driverkit/line/values.h"

#include <gtest/gtest.h>

#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "port.h"

namespace {

using kit::ByteOrder;

TEST(Values, ByteOrdersReadAndWriteTheSame) {
  struct Case {
    const char* line;
    ByteOrder order;
    std::uint64_t value;
  };
  // Of 0A 0B 0C 0D, kLowWordFirst turns the two words round and leaves their bytes alone (0C0D
  // 0A0B), while kSwappedBytes turns the bytes within each word and leaves the words (0B0A 0D0C).
  // With a single word the first equals kHighFirst and the second kLowFirst.
  const Case cases[] = {
      {"12 34", ByteOrder::kLowFirst, 0x3412},
      {"12 34", ByteOrder::kHighFirst, 0x1234},
      {"12 34", ByteOrder::kLowWordFirst, 0x1234},
      {"12 34", ByteOrder::kSwappedBytes, 0x3412},
      {"0A 0B 0C 0D", ByteOrder::kLowFirst, 0x0D0C0B0A},
      {"0A 0B 0C 0D", ByteOrder::kHighFirst, 0x0A0B0C0D},
      {"0A 0B 0C 0D", ByteOrder::kLowWordFirst, 0x0C0D0A0B},
      {"0A 0B 0C 0D", ByteOrder::kSwappedBytes, 0x0B0A0D0C},
      {"01 02 03 04 05 06 07 08", ByteOrder::kLowWordFirst, 0x0708050603040102},
      {"01 02 03 04 05 06 07 08", ByteOrder::kSwappedBytes, 0x0201040306050807},
      {"", ByteOrder::kHighFirst, 0},
  };
  for (const Case& c : cases) {
    const std::vector<BYTE> line = Unhex(c.line);
    EXPECT_EQ(kit::Unsigned(line, c.order), c.value) << c.line;
    BYTE room[8];
    ByteWriter back(room, sizeof room);
    kit::PutNumber(back, c.value, static_cast<int>(line.size()), c.order);
    // Only the bytes written are compared, so the empty line has to write none.
    EXPECT_EQ(Hex({room, back.size()}), c.line);
  }
}

TEST(Values, SignsAndFloats) {
  EXPECT_EQ(kit::Signed(Unhex("FF FE"), ByteOrder::kHighFirst), -2);
  EXPECT_EQ(kit::Signed(Unhex("80 00 00 00"), ByteOrder::kHighFirst), -2147483648LL);
  EXPECT_EQ(kit::Real(Unhex("41 20 00 00"), ByteOrder::kHighFirst), 10);
  EXPECT_EQ(kit::Real(Unhex("00 00 41 20"), ByteOrder::kLowWordFirst), 10);
  EXPECT_EQ(kit::Real(Unhex("40 24 00 00 00 00 00 00"), ByteOrder::kHighFirst), 10);
  // Two bytes are no float, which gives 0 rather than a number.
  EXPECT_EQ(kit::Real(Unhex("41 20"), ByteOrder::kHighFirst), 0);
}

TEST(Values, ScalingRoundsAndClamps) {
  EXPECT_EQ(kit::RawOf<WORD>(1.3f, 0.1f), 13);
  // -1.26 / 0.1 is -12.6, which rounds to -13, where a plain cast would give -12.
  EXPECT_EQ(kit::RawOf<std::int16_t>(-1.26f, 0.1f), -13);
  // 70000 doesn't fit into a WORD and stays at its upper end instead of wrapping to 4464.
  EXPECT_EQ(kit::RawOf<WORD>(7000.0f, 0.1f), 65535);
  EXPECT_EQ(kit::RawOf<WORD>(-5.0f, 1.0f), 0);
  // A factor of zero must not divide: the value goes out unscaled.
  EXPECT_EQ(kit::RawOf<WORD>(42.4f, 0.0f), 42);
}

// A device that counts in hundredths, whose values are served in hundredths.
TEST(Values, FactorsTakeNothingFromAWholeNumber) {
  // Many hundredths have no exact float, so a product can end just below its whole number, and a
  // plain cast would lose one. The tolerance has to stay small, for 4997.99 below is still 4997.
  for (int raw = -70000; raw <= 70000; ++raw) {
    const float value = static_cast<float>(raw * 0.01f);
    ASSERT_EQ(kit::WholeOf<int>(value * 100), raw);
  }
  EXPECT_EQ(kit::WholeOf<int>(4997.99), 4997);
  EXPECT_EQ(kit::WholeOf<int>(-3.7), -3);
  EXPECT_EQ(kit::WholeOf<std::uint32_t>(-1e-9), 0U);
  EXPECT_EQ(kit::WholeOf<std::uint32_t>(1e20), 0xFFFFFFFF);
}

TEST(Values, PackedDecimals) {
  EXPECT_EQ(kit::FromBcd(Unhex("00 98 70 15")), 987015u);
  // Here the lowest pair of digits comes first.
  EXPECT_EQ(kit::FromBcd(Unhex("15 70 98"), false), 987015u);
  BYTE room[4];
  ByteWriter out(room, sizeof room);
  kit::PutBcd(out, 987015, 4);
  EXPECT_EQ(Hex(room), "00 98 70 15");
}

class Image : public OnePort {};

TEST_F(Image, AnInvertedContactsEventTellsTheSameAsItsState) {
  di[1].bInvertFlag = 1;
  const DAY_TIME time{.Year = 2026, .Month = 5, .Day = 3};
  for (const int point : {0, 1}) {
    kit::WriteState(kPort, point, 1);
    kit::WriteEvent(kPort, point, 1, time, kit::kByItself);
    EXPECT_EQ(di[point].Status, 1 - point);
    // SoeTime has one time for each state. Point 1 is inverted, so its event of 1 has to leave the
    // time at 0, where its Status points.
    EXPECT_EQ(di[point].SoeTime[di[point].Status].Year, 2026) << point;
  }
}

}  // namespace
