/*
 * Reads comma-separated parameters and template files, from single items up to whole sections.
 * Items hands out one item after the other; ReadTemplate finds the section whose keyword a line
 * names and passes it the lines that belong to it, and the section's functions fill a Model.
 * LoadTemplate does the same for a file in the archive and writes to the running log what it
 * couldn't use. TemplateCache lets several devices share one result.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <limits>

#include "driverkit/controls/controls.h"
#include "driverkit/setup/template.h"
#include "support/filetest.h"
#include "support/portbench.h"

namespace {

using kit::Items;

TEST(Items, EmptyTakesTheDefaultAndAbsentDoesNot) {
  const std::string text = "MODBUS,2,,0x1F,12.5";
  // Protocol() skips the first item, the protocol's name, so the first next() gives "2".
  Items items = Items::Protocol(text.data(), static_cast<int>(text.size()));
  EXPECT_EQ(items.next().number(7), 2);
  EXPECT_EQ(items.next().number(7), 7);
  EXPECT_EQ(items.next().number(7), 31);
  const kit::Item last = items.next();
  EXPECT_TRUE(last.last);
  EXPECT_EQ(last.decimal(30), 12.5);
  // Behind the last item next() gives one that tests as false and reads as 0. The default of 30 is
  // for items that are there but empty.
  const kit::Item absent = items.next();
  EXPECT_FALSE(absent);
  EXPECT_EQ(absent.decimal(30), 0);
}

TEST(Items, APlaceThatCountsFromOneNeverOverflows) {
  // number() stops one above the lowest int, at -2147483647, so that callers may subtract 1 from a
  // place that counts from one without overflow.
  EXPECT_EQ(Items("-2147483648").next().number() - 1, std::numeric_limits<int>::min());
}

TEST(Items, OnlyTheWordEndEnds) {
  struct Case {
    const char* text;
    bool freeText;
    std::vector<std::string> items;
  };
  // "endpoint" is an ordinary item, and the 9 behind "end" is never read. In free text an "end"
  // with more behind it is an item too: "end,5,end" gives "end" and "5". A comma at the end leaves
  // one empty item behind it, as in "1,".
  const Case cases[] = {
      {"X,dlt645,endpoint,end,9", false, {"dlt645", "endpoint"}},
      {"X,1,end", false, {"1"}},
      {"X,end,5,end", true, {"end", "5"}},
      {"X,end,", true, {}},
      {"X,1,", false, {"1", ""}},
      {"X", false, {}},
      {"", false, {}},
  };
  for (const Case& c : cases) {
    Items items = Items::Protocol(c.text, static_cast<int>(std::strlen(c.text)));
    // The mode must be set before the first next(), which already has to decide whether "end"
    // ends.
    if (c.freeText) items.freeText();
    std::vector<std::string> read;
    while (kit::Item item = items.next()) read.emplace_back(item.text);
    EXPECT_EQ(read, c.items) << c.text;
  }
}

struct Model {
  kit::RequestList analogs, states;
  std::vector<kit::ValueFormat> formats;
  std::vector<kit::ControlUnit> controls;
  std::vector<int> points;
  int ranges = 0;
};

// The line mode decides how many lines a section gets: kOne its first, kEach one for each index
// below the count, kEvery all up to the end of the block whatever the count says, kRuns as many as
// it takes to fill the count. A header function runs before the lines and sizes the tables they
// write to, so b.index stays within m.controls.
const kit::Section<Model> kSections[] = {
    {"YCCMD", kit::Lines::kOne,
     [](Model& m, kit::Block&, Items line) { m.analogs = kit::ReadRequests(line); }},
    {"YAOXINCMD", kit::Lines::kOne,
     [](Model& m, kit::Block&, Items line) { m.states = kit::ReadRequests(line, 16); }},
    {"AIREG", kit::Lines::kOne,
     [](Model& m, kit::Block&, Items line) { kit::ReadFormats(line, m.analogs, m.formats); },
     [](Model& m, kit::Block& b) { m.formats.assign(b.count, {}); }},
    {"YKCMD", kit::Lines::kEach,
     [](Model& m, kit::Block& b, Items line) { kit::ReadControl(line, m.controls[b.index]); },
     [](Model& m, kit::Block& b) { m.controls.assign(b.count, {}); }},
    {"YCALARM", kit::Lines::kEvery, [](Model& m, kit::Block&, Items) { ++m.ranges; }},
    {"GENUM", kit::Lines::kOne, [](Model&, kit::Block& b, Items) { b.stop = true; }},
    {"YX", kit::Lines::kRuns,
     [](Model& m, kit::Block& b, Items line) {
       const int value = line.next().digits();
       // take() grants no more than what is left of the count, and a missing length means 1. With
       // a count of 5, "7,3" takes three places and "8,9" only the remaining two.
       for (int n = b.take(line.next().digits(1)); n > 0; --n) m.points.push_back(value);
     },
     nullptr, true},
};

TEST(Template, ChineseKeywordsAndEmptySections) {
  constexpr auto kNote = [](std::string& read, kit::Block&, Items line) {
    read += std::string(line.next().text) + " ";
  };
  // A section with part set also matches a keyword that merely contains its name. One with zero
  // set has its header called for a count of 0, but not for -1.
  const kit::Section<std::string> sections[] = {
      {"水位", kit::Lines::kEach, kNote},
      {.name = "电流", .lines = kit::Lines::kEach, .line = kNote, .part = true},
      {.name = "NONE",
       .header = [](std::string& read, kit::Block& b) { read += "none" + std::to_string(b.count); },
       .zero = true},
  };
  // The escaped and the plain spelling must find the same section. Unknown or empty keywords and a
  // count of 0 add nothing, except for NONE.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"1,\xCB\xAE\xCE\xBB,a", "1,水位,b"}, "a b "},
      {{"1,A\xCF\xE0\xB5\xE7\xC1\xF7,a", "1,A相电流,b"}, "a b "},
      {{"1,\xB5\xE7\xD1\xB9,a", "0,水位,b", "1,,c"}, ""},
      {{"1,水位,a", "0,NONE,b", "1,,c", "-1,NONE,d"}, "a none0"},
  };
  for (const auto& [lines, expected] : cases) {
    std::string read;
    kit::ReadTemplate<std::string>(lines, sections, read);
    EXPECT_EQ(read, expected);
  }
}

TEST(Template, SectionsTakeTheirLines) {
  Model m;
  // The types describe 5 floats of two registers and 4 single ones, which just fill the 10 + 4
  // registers asked for. The 14 points counted by register thus become 9, and the second request
  // begins at point 5.
  ASSERT_TRUE(kit::ReadTemplate<Model>(
      {
          "x,YCCMD,9,9,9",  // a first item that is no number closes the block: a comment
          "1,YCCMD,3,0,10,4,100,4",
          ",,3,7,7",  // one line only
          "9,AIREG,f2,5,1,4",
          "1,YAOXINCMD,3,0,2,2,0,16",
          "2,YKCMD,6,1,0,100,1,0,1,100,2,0",
          ",,6,7,0,101,1,0",  // seven steps: unusable
          ",,6,1,0,102,1,0",  // the block is full
          "1,YCALARM,1,1",
          ",,2,2",
          "",
          "5,SOMEYX,7,3",
          ",,8,9",
      },
      kSections, m));

  ASSERT_NE(m.analogs.at(1), nullptr);
  EXPECT_EQ(m.analogs.at(2), nullptr);
  EXPECT_EQ(m.analogs.points, 9);  // five floats and four integers
  EXPECT_EQ(m.analogs.at(1)->firstPoint, 5);
  EXPECT_EQ(m.analogs.holding(5), 1);
  EXPECT_EQ(m.analogs.holding(9), -1);
  EXPECT_EQ(m.formats[4].type, 'f');
  EXPECT_EQ(m.formats[5].registers, 1);

  // A register holds 16 states here: 2 registers give 32, and the 16 bits of the second request
  // make it 48.
  EXPECT_EQ(m.states.points, 48);
  EXPECT_EQ(m.states.pointsOf(0), 32);
  ASSERT_EQ(m.controls.size(), 2u);
  EXPECT_EQ(m.controls[0].steps(true)[0].code, 2);
  // The unusable line keeps its place in the table, with device -1, so that later controls don't
  // move up.
  EXPECT_EQ(m.controls[1].device, -1);
  EXPECT_EQ(m.ranges, 2);  // a blank line is no range
  EXPECT_EQ(m.points, (std::vector<int>{7, 7, 7, 8, 8}));
}

TEST(Template, ASectionMayStopTheReading) {
  Model m;
  EXPECT_FALSE(
      kit::ReadTemplate<Model>({"1,YCCMD,3,0,1", "1,GENUM,1,5", "1,YCCMD,3,0,2"}, kSections, m));
  // Had reading gone on behind GENUM, the last line would have made it 2 points.
  EXPECT_EQ(m.analogs.points, 1);
}

TEST(Template, RequestListsEndInsideARequest) {
  // Requests consist of three items, and 10 registers from 65535 would run past the last address.
  for (const char* text : {"", "3", "3,0", "3,65535,10"})
    EXPECT_TRUE(kit::ReadRequests(Items(text)).empty()) << text;
  EXPECT_EQ(kit::ReadRequests(Items("3,0,10,3,10")).points, 10);
  EXPECT_EQ(kit::ReadRequests(Items("3,0,10,,,,,,,")).requests.size(), 1u);
  // Sixty requests of one register each: the list takes 50 and drops the rest.
  std::string many;
  for (int i = 0; i < 60; ++i) many += "3,1,1,";
  EXPECT_EQ(kit::ReadRequests(Items(many)).points, 50);
}

TEST(Template, FormatsStopAtTheTableAndWithoutRequests) {
  kit::RequestList list = kit::ReadRequests(Items("3,0,10"));
  // Three floats are described but the table holds two, so the list's points shrink to 2 as well
  // and no index reaches beyond the table.
  std::vector<kit::ValueFormat> table(2);
  kit::ReadFormats(Items("f2,3"), list, table);
  EXPECT_EQ(list.points, 2);
  kit::RequestList none;
  kit::ReadFormats(Items("f2,3"), none, table);
  EXPECT_EQ(none.points, 0);
}

class StoredTemplate : public FileTest {};

TEST_F(StoredTemplate, IsReadFromTheArchive) {
  Write(paths::kArchive,
        PackArchive({{"inf/meter.inf", "1,YCCMD,3,0,10\r\n\r\n1,YAOXINCMD,2,0,8\r\n"}}));
  const auto meter = kit::LoadTemplate<Model>(0, "inf/meter.inf", kSections);
  ASSERT_NE(meter, nullptr);
  EXPECT_EQ(meter->analogs.points, 10);
  EXPECT_EQ(meter->states.points, 8);
  EXPECT_EQ(kit::LoadTemplate<Model>(0, "inf/other.inf", kSections), nullptr);
}

// Each would leave points without values, or move the next device's.
TEST_F(StoredTemplate, WhatIsNotReadAsItStandsIsTold) {
  std::string longLine = "1,YCCMD,3,0,1";
  while (longLine.size() < 1100) longLine += ",3,0,1";
  // Asked and described registers are compared: "1,7,f2,1" describes 7 + 2 = 9, which is too many
  // for 8. One register left over is accepted, as with 10 asked and 9 described, but 14 against 12
  // is told.
  const struct {
    std::string lines;
    const char* told;  // null: nothing
  } cases[] = {
      {"1,YCCMD,3,0,10,3,100,4\r\n,,,,,\r\n1,YKCMD,5,1,0,100,0,0\r\n0,YAOXINCMD,2,0,8\r\n",
       nullptr},
      {"1,YCCMD,3,0,10\r\n,,3,100,4\r\n", "\",,3,100,4\" is not read, YCCMD is complete before\n"},
      {"1,YCCMD,3,0,10,4,100\r\n", "\"4,100\" is no whole request: function, address, count\n"},
      {"1,YKCMD,5,1,0,1,0,0\r\n,,5,1,0,2,0,0\r\n", "is not read, YKCMD is complete before\n"},
      {"4,YKCMD,5,1,0,1,0,0\r\n,,5,1,0,2,0,0\r\n,,5,1,0,3,0,0\r\n\r\n1,YCCMD,3,0,1\r\n",
       "YKCMD counts 4 lines, its own among them, but has 3: add what is missing\n"},
      {"3,YKCMD,5,1,0,1,0,0\r\n,,,,\r\n,,,,\r\n9,YKCMD\r\n9,YKCMD,,,\r\n", nullptr},  // spare
      {"9,YKCMD,,,\r\n,,,,\r\n\r\n", nullptr},  // so does a spreadsheet part its sections
      {"9,YX,7,9\r\n", nullptr},                // one line describes them all
      {longLine + "\r\n", "line 1 is too long, what follows its first 1023 characters"},
      {"1,YCCMD,3,0,8\r\n8,AIREG,1,7,f2,1\r\n",
       "8 registers are asked for, but the types describe 9\n"},
      {"1,YCCMD,3,0,10,3,100,4\r\n10,AIREG,1,8,f2,2\r\n",
       "14 registers are asked for, but the types describe 12\n"},
      {"1,YCCMD,3,0,10\r\n8,AIREG,1,7,f2,1\r\n", nullptr},  // the last one is reserved
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.lines);
    // The log is emptied for each case, else a message of an earlier one would be found again.
    Write(paths::kRunningLog, "");
    Write(paths::kArchive, PackArchive({{"inf/meter.inf", c.lines}}));
    // A complaint doesn't keep the template from being loaded.
    ASSERT_NE(kit::LoadTemplate<Model>(0, "inf/meter.inf", kSections), nullptr);
    const std::string log = Read(paths::kRunningLog);
    // Where nothing is to be told, the file's name mustn't appear in the log at all.
    EXPECT_EQ(log.find(c.told ? c.told : "inf/meter.inf") != log.npos, c.told != nullptr) << log;
  }
}

TEST(Template, DevicesShareWhatWasReadOnce) {
  kit::TemplateCache<Model> cache;
  int reads = 0;
  const auto load = [&](const std::string&) {
    ++reads;
    return std::make_shared<const Model>();
  };
  // The pointer is held to the end, so its address can't be used again for the model of "b" and
  // the comparisons mean something.
  const auto first = cache.get("a", load);
  EXPECT_EQ(cache.get("a", load), first);
  EXPECT_NE(cache.get("b", load), first);
  EXPECT_EQ(reads, 2);
}

}  // namespace
