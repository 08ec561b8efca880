/*
 * Loads small configurations through the Site fixture and checks the point tables built from the
 * measurebegin and pidnamebegin lines. Ports that collect values get tables of their own points;
 * forwarding ports get links or expressions that refer to points of other ports. Items are
 * consumed strictly in order, often as a description followed by the number of points it covers,
 * so one wrong item shifts the rest. The last tests cut and garble the input, where surviving the
 * load matters more than what is read.
 */
#include <random>

#include "unit/veloxlib/config/site.h"

// A garbled count may ask for more memory than there is; the answer is a table less.
extern "C" const char* __asan_default_options() { return "allocator_may_return_null=1"; }

namespace {

using Points = Site;

constexpr char kForwards[] = "0,,0.1,,1";  // no double channel, Retry to WaitTime, PortType

TEST_F(Points, CollectingTables) {
  Load(std::string(kFrontEnd) +
       // 4 analog, 8 digital, 3 counters, 2 SAM, 2 controls, 2 settings in 2 groups
       Port(1, "4,8,3,2,2,2,2") +
       "measurebegin,"
       "1,AC,k,V,0.1,0,1,0.5,,,,,3,0,,,A,1e39,nan,,,5,,,-5,,"  // three analog points and one
       "3,1,2,"                                                // controls of points 3 and 4
       "flow,m,Nm3/day,2,,,,,,3,"
       "cdc,k,Hz,0.5,,1,2,-1,-2,2,"
       "board,2,2,,,s,10,,3,board2,7,9,,,,,,1,"
       "AOCTRL,2,3,1,,6,STATE_INVERT,2,8,1,1,5,CDCTYPE,4,DPS,2,,2,end\n"
       "pidnamebegin,U1,\xB5\xE7,\xB5\xE7\xC1\xF7,A4,D1,end\n");
  // Numbers in the file count from 1 and table indexes from 0. The first description covers ai[0]
  // to ai[2], the second ai[3] alone because its count is empty.
  const AI_DEF* ai = AiTable(Velox(0));
  EXPECT_EQ(ai[2].Polar, 1);
  EXPECT_STREQ(ai[2].CdcType, "AC");
  EXPECT_STREQ(ai[2].Unit, "V");
  EXPECT_FLOAT_EQ(ai[2].fFactor, 0.1F);
  EXPECT_FLOAT_EQ(ai[2].fAiDead, 0.5F);
  // An empty limit becomes a far-off default, here -1000000, so no alarm is raised by a limit
  // nobody wrote.
  EXPECT_FLOAT_EQ(ai[2].fLow_Low_Alarm_Limit, -1000000);
  EXPECT_EQ(ai[3].Polar, 0);
  // 1e39 doesn't fit a float and nan is no number; they fall back to a factor of 1 and a delta of
  // 0.
  EXPECT_FLOAT_EQ(ai[3].fFactor, 1);
  EXPECT_FLOAT_EQ(ai[3].EuValueDelta, 0);
  EXPECT_FLOAT_EQ(ai[3].fAiDead, 0.01F);
  EXPECT_FLOAT_EQ(ai[3].fHigh_Alarm_Limit, 5);
  EXPECT_FLOAT_EQ(ai[3].fLow_Alarm_Limit, -100000);
  EXPECT_FLOAT_EQ(ai[3].fLow_Low_Alarm_Limit, -5);
  EXPECT_EQ(ai[2].AoCtrlNo, 1);  // the second entry repeats the point
  EXPECT_EQ(ai[2].AoType, 6);
  EXPECT_EQ(Velox(0).AoCtrlNum, 1);

  // The items 3,1,2 read as first point 3, the double-point flag, and two controls, which gives
  // di[2] and di[3] the control numbers 0 and 1.
  const DI_DEF* di = DiTable(Velox(0));
  EXPECT_EQ(di[2].CtrlEnable, 1);
  EXPECT_EQ(di[3].ControlNo, 1);
  EXPECT_EQ(di[3].IsDpiDi, 1);
  EXPECT_EQ(di[4].CtrlEnable, 0);
  // The last point of the table doesn't end the list.
  EXPECT_EQ(di[7].bInvertFlag, 1);
  // STATE_INVERT takes a length and then points: 2,8,1 marks di[7] and di[0], and 1,5 marks di[4].
  EXPECT_EQ(di[0].bInvertFlag, 1);
  EXPECT_EQ(di[4].bInvertFlag, 1);  // a second list behind the same marker
  EXPECT_EQ(di[1].bInvertFlag, 0);
  EXPECT_STREQ(di[1].CdcType, "DPS");
  // DPS covers two points; the two behind it have an empty type and become SPS.
  EXPECT_STREQ(di[3].CdcType, "SPS");

  EXPECT_STREQ(PiTable(Velox(0))[2].Unit, "Nm3/day");
  EXPECT_FLOAT_EQ(PiTable(Velox(0))[2].fFactor, 2);
  EXPECT_FLOAT_EQ(SamTable(Velox(0))[1].fLow_Low_Alarm_Limit, -2);
  const FIX_DEF* fix = FixTable(Velox(0));
  // A count of 3 fills fix[0] to fix[2], across the border between the two groups.
  EXPECT_STREQ(fix[2].fixboardname, "board");
  EXPECT_EQ(fix[2].fixdatatype, 2);
  EXPECT_EQ(fix[2].fixgroupno, 1);
  EXPECT_STREQ(fix[3].fixboardname, "board2");
  // 7 and 9 lie outside the accepted values, so type and group both fall back to 0.
  EXPECT_EQ(fix[3].fixdatatype, 0);
  EXPECT_EQ(fix[3].fixgroupno, 0);

  // Names run on through the tables: four for the analog points, then the fifth goes to the first
  // digital one.
  EXPECT_STREQ(ai[0].name, "U1");
  EXPECT_STREQ(ai[1].name, "电");  // GB2312 in the file
  EXPECT_STREQ(ai[2].name, "电流");
  EXPECT_STREQ(di[0].name, "D1");
}

// Controls in any order of their points; the first one moves the last point.
TEST_F(Points, ControlOfTheLastPointComesFirst) {
  // Three items make a control run: 8,0,1 is control 0 on point 8 and 1,0,1 is control 1 on point
  // 1. Had the first run eaten another number of items, the counter's factor of 5 would be
  // misread.
  Load(std::string(kFrontEnd) + Port(1, "0,8,1,0,2,0,0") +
       "measurebegin,8,0,1,1,0,1,,,kWh,5,,,,,,1,end\n");
  EXPECT_EQ(DiTable(Velox(0))[7].ControlNo, 0);
  EXPECT_EQ(DiTable(Velox(0))[0].ControlNo, 1);
  EXPECT_EQ(DiTable(Velox(0))[0].CtrlEnable, 1);
  EXPECT_FLOAT_EQ(PiTable(Velox(0))[0].fFactor, 5);
}

// A count that is too low, a kind that is forgotten, a factor of 0: none may hide a value.
TEST_F(Points, WhatTheLineLeavesUndescribedShowsItsValueAllTheSame) {
  // The analog run has both factors 0 and covers two of three points; counter and SAM points have
  // no description. A factor of 0 left in place would turn the 7 below into 0.
  Load(std::string(kFrontEnd) + Port(1, "3,0,1,1,0,2,2") + "measurebegin,0,,,,0,,0,,,,,,2,end\n");
  // Writes 7 under one attribute and reads it back as the second value, so the factors in between
  // must act as 1. The record comes by value, since both calls work on it.
  const auto shown = [](auto record, PNT_KIND kind, int point, PNT_ATTR attr) {
    record.RawValue = 7;
    record.EuValue = 7;
    SetPntMsg(0, point, &record, kind, attr);
    GetPntMsg(0, point, &record, kind, PNT_SECOND_VALUE);
    return float{record.EuValue};
  };
  for (const PNT_ATTR attr : {PNT_RAW_VALUE, PNT_SECOND_VALUE}) {
    SCOPED_TRACE(attr);
    EXPECT_EQ(shown(AI_DEF{}, PNT_AI, 0, attr), 7);
    EXPECT_EQ(shown(AI_DEF{}, PNT_AI, 2, attr), 7);
    EXPECT_EQ(shown(PI_DEF{}, PNT_PI, 0, attr), 7);
    EXPECT_EQ(shown(SAM_DEF{}, PNT_SAM, 0, attr), 7);
  }
  FIX_DEF setting{};
  setting.RawValue = 7;
  // Group 1 is the second group, which the line above doesn't describe either.
  setting.fixgroupno = 1;
  SetPntMsg(0, 1, &setting, PNT_FIX, PNT_RAW_VALUE);
  for (const PNT_ATTR attr : {PNT_SECOND_VALUE, PNT_RAW_VALUE}) {
    // Zeroed before each read, or the 7 from the round before would pass for a fresh result.
    setting.fixdatavalue.fValue = 0;
    GetPntMsg(0, 1, &setting, PNT_FIX, attr);
    EXPECT_EQ(float{setting.fixdatavalue.fValue}, 7);
  }
}

TEST_F(Points, OlderLayout) {
  // Here the analog run has no type, prefix, unit or limits: polarity, factor, delta, second
  // factor, dead band, count. The counter takes 4,,1, and what stands behind the announced points
  // is ignored.
  Load(
      "portbegin,1,9600,N,8,1,0,0,,1,0,0,0,MODBUS,,,,2,0,1,0,0,0,7,end\n"
      "measurebegin,0,0.1,3,2,0.5,2,4,,1,surplus,9,9,end\n");
  EXPECT_EQ(Velox(0).Retry, 7U);
  const AI_DEF& ai = AiTable(Velox(0))[1];
  EXPECT_EQ(ai.Polar, 0);
  EXPECT_FLOAT_EQ(ai.fFactor, 0.1F);
  EXPECT_FLOAT_EQ(ai.EuValueDelta, 3);
  EXPECT_FLOAT_EQ(ai.fSecondFac, 2);
  EXPECT_FLOAT_EQ(ai.fAiDead, 0.5F);
  EXPECT_FLOAT_EQ(PiTable(Velox(0))[0].fFactor, 4);
}

// The forwarding port stands before the port it takes its values from.
TEST_F(Points, ForwardingTables) {
  // The port record already has to know its kind and counts when measurebegin arrives, for the
  // same items mean links here and descriptions on a collecting port.
  Load(std::string(kFrontEnd) +
       // 5 analog, 6 digital, 1 counter, 1 SAM, 2 controls, 2 settings; 3 and 3 expressions
       Port(1, "5,6,1,1,2,2,2", std::string(kForwards) + ",,,,3,3") +
       "measurebegin,"
       "3,5,0.1,3,cn,2,d1+1,2,d2,,"  // three links, two expressions
       "3,1,1,4,cn,2,d3,"
       "3,2,"
       "3,2,,1,3,1,10,1,"
       "3,1,A,1,2,7,2,"
       "AOCTRL,2,4,5,end\n" +
       Port(2, "0,0,0,0,0,0,0") + "measurebegin,end\n" + Port(3, "9,9,2,1,0,2,2") +
       "measurebegin,end\n");
  // 3,5,0.1,3 links three points to port 3 from point 5 on, which are points 4, 5 and 6 of port
  // index 2. The points behind them carry ainflag and take their text from the expression table,
  // whose PntNo leads back to the point.
  const PROV_AI_PNT* ai = ProvAiTable(Velox(0));
  EXPECT_EQ(ai[2].PortNo, 2);
  EXPECT_EQ(ai[2].PntNo, 6);
  EXPECT_FLOAT_EQ(ai[2].fFactor, 0.1F);
  EXPECT_EQ(ai[3].PortNo, 0);
  EXPECT_EQ(ai[3].ainflag, 1);
  // AOCTRL lists points 4 and 5, and the place in the list becomes the control number: ai[4] gets
  // 1.
  EXPECT_EQ(ai[4].AoCtrlNo, 1);
  EXPECT_STREQ(Velox(0).AiExpPtr[0].ProvAi_Original_Exp, "d1+1");
  EXPECT_EQ(Velox(0).AiExpPtr[1].PntNo, 4);
  EXPECT_EQ(Velox(0).AiExpPtr[1].ProvAi_Orig_Exp_Length, 2);

  const PROV_DI_PNT* di = ProvDiTable(Velox(0));
  EXPECT_EQ(di[3].PntNo, 3);
  EXPECT_EQ(di[3].IsDpiDi, 1);
  EXPECT_EQ(di[5].dinflag, 1);
  EXPECT_EQ(Velox(0).DiExpPtr[0].PntNo, 4);
  EXPECT_STREQ(Velox(0).DiExpPtr[1].ProvDi_Original_Exp, "d3");
  EXPECT_EQ(di[3].ControlNo, 1);
  EXPECT_EQ(di[3].CtrlEnable, 1);
  EXPECT_EQ(ProvPiTable(Velox(0))[0].PntNo, 1);
  EXPECT_FLOAT_EQ(ProvSamTable(Velox(0))[0].fFactor, 10);
  const PROV_FIX_PNT& fix = ProvFixTable(Velox(0))[3];  // the second one of group 1
  EXPECT_STREQ(fix.FixBoardName, "A");
  EXPECT_EQ(fix.FixDataType, 1);
  EXPECT_FLOAT_EQ(fix.fFactor, 7);

  AI_DEF value{};
  value.EuValue = 12;
  // Writing the source point must flag the link that reads it. ai[1] reads point 5 of the same
  // port and stays unflagged.
  ASSERT_EQ(SetPntMsg(2, 6, &value, PNT_AI, PNT_EU_VALUE), 1);
  EXPECT_EQ(ai[2].ChangeFlag, 1);
  EXPECT_EQ(ai[1].ChangeFlag, 0);
}

// What one port's line leaves open must not reach into the next one.
TEST_F(Points, EachLineStartsAfresh) {
  // The first port's line has expressions and no closing word, and its names never come. The
  // second port's AOCTRL entry leaves its point empty, with no earlier entry on that line to
  // repeat.
  Load(std::string(kFrontEnd) + Port(1, "4,0,0,0,0,0,0", std::string(kForwards) + ",,,,4") +
       "measurebegin,cn,3,d1,1,d2\n" + Port(2, "2,2,0,0,0,0,0") +
       "measurebegin,0,,,,5,,,,,,,,2,AOCTRL,1,,3,end\n" + "pidnamebegin,first,second\n");
  EXPECT_FLOAT_EQ(AiTable(Velox(1))[1].fFactor, 5);
  EXPECT_EQ(AiTable(Velox(1))[0].AoCtrlEnable, 0);
  EXPECT_STREQ(AiTable(Velox(1))[0].name, "first");
  EXPECT_STREQ(AiTable(Velox(1))[1].name, "second");
}

TEST_F(Points, APortsNamesAreJudgedTogether) {
  const struct {
    std::string written, first, second;
  } cases[] = {
      {"\xCB\xAE\xCE\xBB,U", "水位", "U"},  // valid UTF-8 by chance
      {"1#\xCB\xAE\xCE\xBB,U", "1#水位", "U"},
      {"\xE4\xB8\xB0\xE5\xA1\xB0,\xB5\xE7", "涓板“", "电"},  // the first alone would pass
      {"电流,T°C", "电流", "T°C"},                           // the second alone wouldn't
      {"电流,\xCB\xAE\xCE\xBB", "电流", "水位"},
      {"cosφ,U", "cosφ", "U"},
      {"电流,🔥", "电流", "🔥"},
      {"电流,U,end,\xB5\xE7", "电流", "U"},
  };
  // In the third row the first name is valid UTF-8, but \xB5\xE7 isn't, so both are read as
  // Chinese double-byte text. In the last row the name behind end has no say, and 电流 stays as
  // written.
  for (const auto& c : cases) {
    Start();
    Load(std::string(kFrontEnd) + Port(1, "2,0,0,0,0,0,0") + "measurebegin\npidnamebegin," +
         c.written + ",end\n");
    EXPECT_EQ(AiTable(Velox(0))[0].name, c.first);
    EXPECT_EQ(AiTable(Velox(0))[1].name, c.second);
  }
}

// A line without items takes its place in the order all the same, and what follows an
// unreadable port line isn't taken for the port before it.
TEST_F(Points, EmptySections) {
  Load(std::string(kFrontEnd) + Port(1, "1,0,0,0,0,0,0") +
       "measurebegin\npidnamebegin,U1,end\nprotocolbegin,3,end\n" +
       "portbegin\npidnamebegin,U2,end\nprotocolbegin,4,end\n");
  // The second protocol text must not show up here, nor U2 as a name below, since the portbegin
  // before them names no port.
  EXPECT_THAT(calls, testing::ElementsAre("protocolbegin,3,end 0", "read global", "config 0",
                                          "process global"));
  ASSERT_NE(AiTable(Velox(0)), nullptr);
  EXPECT_STREQ(AiTable(Velox(0))[0].name, "U1");
}

TEST_F(Points, MissingOrCutArchive) {
  ReadPortConfigInfoInVelox(128);
  EXPECT_EQ(iValidPortNum, 0);
  Load(std::string(kFrontEnd) + Port(1, "1,0,0,0,0,0,0"));
  // The text starts at byte 31, so the cuts fall into the front-end line, the file name, the
  // header and its first number. They go downwards because the same file is cut again and growing
  // it would pad it with zeros.
  for (std::uintmax_t size : {60, 30, 9, 3}) {
    Start();
    std::filesystem::resize_file(root / "opt/DSFileSystem.dfs", size);
    ReadPortConfigInfoInVelox(128);
    EXPECT_EQ(iValidPortNum, 0);
  }
}

TEST_F(Points, GarbledFile) {
  const std::string sound =
      Port(1, "4,8,3,2,2,2,2") + "rtubegin,1,1,2,3,4,5,6,U,x,y,z,end\n" +
      "measurebegin,1,AC,k,V,0.1,0,1,0.5,,,,,4,3,1,2,flow,m,d,2,,,,,,3,cdc,k,Hz,,,,,,,2,"
      "board,2,2,,,s,10,,4,AOCTRL,2,3,1,,6,STATE_INVERT,2,8,1,CDCTYPE,4,DPS,2,,2,end\n"
      "pidnamebegin,U1,\xB5\xE7,A4,D1,end\nprotocolbegin,1,2,end\n" +
      Port(5, "5,6,1,1,2,2,1", std::string(kForwards) + ",,,,3,3") +
      "measurebegin,1,1,0.1,3,cn,2,d1+1,2,d2,,1,1,1,4,cn,2,d3,3,2,1,2,,1,1,1,10,1,1,1,A,1,2,7,2,"
      "AOCTRL,2,4,5,end\nprotocolbegin,1,2,end\n";
  const std::string pieces[] = {",", ",,", "\n", "-1", "65535", "99999999999", "end", "cn", "0"};
  // A fixed seed gives the same 2000 files on each run, so a crash can be repeated.
  std::mt19937 random(7);
  const auto below = [&](std::size_t n) { return random() % n; };
  int most = 0;
  testing::internal::CaptureStdout();  // ten lines for each file
  for (int round = 0; round < 2000; ++round) {
    std::string config = sound;
    // One to six edits. They remove at most 6 * 39 characters, so the text can't become empty and
    // below() doesn't divide by zero.
    for (std::size_t n = 1 + below(6); n > 0; --n) {
      const std::size_t at = below(config.size());
      switch (below(4)) {
        case 0:
          config[at] = static_cast<char>(random());
          break;
        case 1:
          config.erase(at, below(40));
          break;
        case 2:
          config.insert(at, config.substr(below(config.size()), below(200)));
          break;
        default:
          config.replace(at, 1, pieces[below(std::size(pieces))]);
      }
    }
    Start();
    // Every fourth file comes without its front-end line.
    Load((round % 4 != 0 ? kFrontEnd : "") + config);
    most = std::max<int>(most, iValidPortNum);
  }
  testing::internal::GetCapturedStdout();
  // Beyond this bound nothing is expected of the values; the test is that the loads return, best
  // run with a memory checker.
  EXPECT_LE(most, kMaxPorts);
}

}  // namespace
