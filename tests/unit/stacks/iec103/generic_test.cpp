/*
 * Checks how generic data of IEC 60870-5-103 are read, written and dated. Octets given as hex
 * become an ASDU, a SetWalk takes its data sets one after another, and Values turns each set into
 * values, which are compared as one line of text. Encode goes the other way, from a number to
 * octets, and Dated finds the day of a clock time. Every current time is fixed, so no result hangs
 * on the day of the run.
 */
#include "stacks/iec103/generic.h"

#include <gtest/gtest.h>

#include "octets.h"

using namespace iec103;

namespace {

constexpr DAY_TIME kNoon{.Year = 2024, .Month = 3, .Day = 1, .Hour = 12};

// Nothing is padded, so four minutes past eleven reads 11:4.
std::string Text(const DAY_TIME& t) {
  char text[64];
  std::snprintf(text, sizeof text, "%d-%d-%d %d:%d:%d.%d", t.Year, t.Month, t.Day, t.Hour, t.Min,
                t.Sec, t.mSec);
  return text;
}

// The elements of a reply whose one set has this description and these data.
std::string Decoded(const std::string& gdd, const Dialect& dialect) {
  // The eighth octet announces one set, and 07 01 names its group and entry. gdd goes on with
  // type, size and number, then the data.
  const Octets bytes = Hex("0A 81 2A 01 FE F1 00 01 07 01 01 " + gdd);
  SetWalk walk{Asdu{bytes}, dialect};
  std::ostringstream text;
  for (DataSet set; walk.next(set);)
    for (const Value& value : Values(set, dialect, kNoon)) {
      if (value.number()) text << *value.number();
      // Events lie above kState too, so they print on or off before their time.
      if (value.iDataType >= Value::kState) text << (value.on() ? "on" : "off");
      if (value.iDataType == Value::kEvent) text << " " << Text(value.systime);
      text << value.szValue << ";";
    }
  return text.str();
}

}  // namespace

TEST(Iec103Generic, ElementsAreReadByTypeAndDialect) {
  // 28 F0 is the word 0xF028. Signed it is -4056, an eighth of which is -507; its low 13 bits are
  // 0x1028, 4136; with 0x1000 as the sign, 0x28 gives -40. In a time DC 05 is 1500 ms, and 84 8B
  // without their top bits are 4 minutes and 11 hours.
  const struct {
    const char* gdd;
    const char* values;
    // The structure's 17 octets are a count of two, an event of nine octets and a number of seven,
    // which joins the event's text.
    Dialect dialect;
  } cases[] = {
      {"01 04 01 41 42 00 43", "AB;"},
      {"03 02 83 01 00 FF FF 00 01", "1;65535;256;"},
      {"03 05 01 01 00 00 00 07", "1;"},
      {"04 02 01 FE FF", "-2;"},
      {"04 01 01 FE", "-2;"},
      {"04 01 01 FE", "254;", {.everyWidthSigned = false}},
      {"18 01 01 FE", "254;"},
      {"05 04 01 00 00 20 C1", "10;"},
      {"07 04 01 00 00 20 C1", "-10;"},
      {"07 02 01 00 00", ""},
      {"08 08 01 00 00 00 00 00 00 F8 3F", "1.5;"},
      {"09 01 03 01 02 03", "off;on;off;"},
      {"0A 01 00 03", "on;", {.noneIsOne = true}},
      {"0C 02 01 28 F0", "-507;"},
      {"0C 02 01 28 F0", "4136;", {.measurand = Measurand::kLow13Bits}},
      {"0C 02 01 28 F0", "-40;", {.measurand = Measurand::kSignMagnitude}},
      {"12 06 01 02 DC 05 84 8B 00", "on 2024-3-1 11:4:1.500;"},
      {"13 0A 01 01 23 00 2C 01 DC 05 04 0B 00",
       "off 2024-3-1 11:4:1.500(相对时间=35ms, 故障序号=300);"},
      {"CB 08 01 02 DC 05 04 0B FF 0C 17", "on 2023-12-31 11:4:1.500;"},
      {"CB 08 01 02 DC 05 04 0B FF 0C 17", "", {.ownType = kStructure}},
      {"17 11 01 02 12 06 01 02 DC 05 04 0B 00 07 04 01 02 00 20 41",
       "on 2024-3-1 11:4:1.500(短路位置=10.00Km);",
       {.ownType = kStructure}},
      {"0B 01 01 00", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(Decoded(c.gdd, c.dialect), c.values) << c.gdd;
}

TEST(Iec103Generic, TheWalkStopsAtASetThatIsCut) {
  // The sets end at 15 and 23 octets, and each has six octets before its data. A cut at 14, 21 or
  // 22 thus falls into data. At 15 one set is whole, but C2 promises two, so the second lacks its
  // head.
  const Octets whole =
      Hex("0A 81 2A 01 FE F1 00 C2  08 01 01 09 01 01 02  07 01 01 03 02 01 05 00");
  for (std::size_t size = 8; size <= whole.size(); ++size) {
    SetWalk walk{Asdu{Bytes{whole}.first(size)}, {}};
    int sets = 0;
    for (DataSet set; walk.next(set);) ++sets;
    EXPECT_EQ(sets, size == 23 ? 2 : size >= 15 ? 1 : 0) << size;
    const bool inData = size == 14 || size == 21 || size == 22;
    EXPECT_EQ(walk.cut(), size == 23 ? SetWalk::kWhole
                          : inData   ? SetWalk::kInData
                                     : SetWalk::kInHead);
  }
}

TEST(Iec103Generic, NumbersAreWrittenAsTheyAreOrNotAtAll) {
  // 1.5 is cut to 1, while 256 doesn't fit one octet and gives nothing. As sign and magnitude -564
  // is 0x234 with 0x1000 set, so 34 12; 4096 needs more than the twelve bits below the sign.
  const struct {
    BYTE type, size;
    double value;
    const char* element;
    Measurand measurand = Measurand::kLow13Bits;
  } cases[] = {
      {3, 1, 1.5, "01"},
      {3, 1, 256, ""},
      {3, 4, 0xFFFFFFFE, "FE FF FF FF"},  // a large counter
      {3, 2, -1, ""},
      {4, 2, -5, "FB FF"},
      {4, 1, -129, ""},
      {7, 2, 10, ""},
      {7, 4, 10, "00 00 20 41"},
      {5, 4, -1, ""},
      {9, 1, 0, "01"},
      {9, 1, 1, "02"},
      {9, 1, 2, ""},
      {10, 1, 1, "01"},
      {12, 2, 564, "34 02"},
      {12, 2, 564, "34 02", Measurand::kSignMagnitude},
      {12, 2, -564, "34 12", Measurand::kSignMagnitude},
      {12, 2, 4096, "", Measurand::kSignMagnitude},
      {24, 1, 7, "07"},
      {1, 4, 1, ""},
      {7, 4, NAN, ""},
      {8, 8, 1.5, "00 00 00 00 00 00 F8 3F"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Encode(c.type, c.size, c.value, c.measurand).value_or(Octets{}), Hex(c.element))
        << int{c.type} << " " << c.value;
}

TEST(Iec103Times, ATagGetsItsDayAcrossMidnight) {
  // A tag has no date, so its day is chosen by its distance from now. At noon 13:00 is still
  // today, but 14:00 is too far ahead and becomes yesterday.
  const auto dated = [](BYTE hour, BYTE minute, DAY_TIME now) {
    return Text(Dated({.Hour = hour, .Min = minute}, now));
  };
  const DAY_TIME early{.Year = 2024, .Month = 3, .Day = 1, .Min = 10};
  // Here 0:00 is one minute ahead, so it falls into the next day and year.
  const DAY_TIME late{.Year = 2023, .Month = 12, .Day = 31, .Hour = 23, .Min = 59};
  EXPECT_EQ(dated(23, 59, early), "2024-2-29 23:59:0.0");
  EXPECT_EQ(dated(10, 15, early), "2024-2-29 10:15:0.0");
  EXPECT_EQ(dated(1, 10, early), "2024-3-1 1:10:0.0");  // a fast clock
  EXPECT_EQ(dated(0, 0, late), "2024-1-1 0:0:0.0");
  EXPECT_EQ(dated(6, 0, late), "2023-12-31 6:0:0.0");
  EXPECT_EQ(dated(13, 0, kNoon), "2024-3-1 13:0:0.0");
  EXPECT_EQ(dated(14, 0, kNoon), "2024-2-29 14:0:0.0");
}
