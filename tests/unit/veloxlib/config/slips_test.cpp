// Slips that would serve wrong values, or none, without a word.
#include "unit/veloxlib/config/site.h"

namespace {

// A case hands a few lines of config.ini to Told and compares the complaints it gets with the
// expected text, so the tables show what is passed over as well as what is told. Fields are read
// by position: one comma too many or too few shifts those behind it, and the complaint names the
// point where that shows.
class Slips : public Site {
 protected:
  // What the log says of a port that has been read.
  std::string Told(const std::string& lines) {
    // Removed before each load, because a table runs many cases within one test and the complaints
    // of an earlier case would be read again.
    const auto log = root / "opt/app/veloxrunning.log";
    std::filesystem::remove(log);
    Start();
    Load(kFrontEnd + lines);
    std::ifstream file(log);
    std::string told;
    // A line counts if it holds one of these phrases; the rest of the log is passed over. A
    // complaint in new words needs its phrase here, or a case that expects silence would pass
    // although something was told.
    for (std::string line; std::getline(file, line);)
      for (const char* slip :
           {"is described", "more than", "no socket", "no driver", "exist", "stands where",
            "whose source", "is no ", "fewer than", "second time", "not read", "has an expression",
            "are no pair", "is written", "other lines", "rtubegin", "both at", "means the first"})
        if (line.find(slip) != line.npos) {
          // Cuts off what the log puts before the message. find returns npos, the largest value,
          // for a text that isn't there, so min picks the mark that is. "commid=1, the line ends
          // before ..." holds both marks, and the earlier one wins. With neither, substr would
          // throw.
          told += line.substr(std::min(line.find("commid="), line.find("line "))) + "\n";
          // One phrase is enough: a line that holds two must still be told once.
          break;
        }
    return told;
  }
  // The items are six fields: number, peer and kind of a first socket, then the same three of a
  // second one. A number may be hexadecimal, as 0x1F4E, and 65535 is accepted where 65536 is told.
  static std::string Socket(const char* items, const char* driver = "MODBUS", int number = 5) {
    return "portbegin," + std::to_string(number) + "," + items + "," + driver + ",end\n";
  }
};

TEST_F(Slips, AreTold) {
  // The counts begin with analogs, digitals and counters, and the fifth is that of controls. So
  // the meter has 4 analogs, 2 digitals, 1 counter and 1 control, and a list of names must have 7
  // entries; a blank one holds its place.
  const std::string meter = Port(1, "4,2,1,0,1,0,0"), master = Port(2, "3,2,0,0,1,0,0", "0,,,,1");
  // A run of equal points ends in its length: V stands for analogs 1 to 3, A for analog 4. Then
  // 1,0,1 puts one control at digital 1, kWh is the counter, and AOCTRL,1,4 puts one set point at
  // analog 4. Masters in the table can therefore reach a control only at digital 1 and a set point
  // only at analog 4.
  const std::string sound = meter +
                            "measurebegin,1,,,V,0.1,,,,,,,,3,1,,,A,,,,,,,,,1,1,0,1,,,kWh,"
                            ",,,,,,1,AOCTRL,1,4,,end\n";
  // A master's run is port, first point, expression and length: 1,3,,3 asks port 1 for points 3, 4
  // and 5, and the meter has no fifth analog. "(2 such)" counts points with the same slip, which
  // share one message. The units of a cloud are summed: 2 and 2 analogs make 4 where the line has
  // 3.
  const struct {
    std::string lines, told;
  } cases[] = {
      {sound, ""},
      // A comma too many behind the unit, one too few before it, one too few at the end.
      {meter + "measurebegin,1,,,V,,0.1,,,,,,,,3,1,,,A,,,,,,,,,1,1,0,1,,,kWh,,,,,,,1,end\n",
       "commid=1, analog 2: \"1\" stands where a text belongs\n"
       "commid=1, the line ends before analog 4 is described\n"},
      {meter +
           "measurebegin,1,,V,0.1,,,,,,,,3,1,,,A,,,,,,,,,1,1,0,1,,,kWh,,,,,,,1,AOCTRL,1,4,,end\n",
       "commid=1, analog 1: \"0.1\" stands where a text belongs\n"
       "commid=1, the line ends before analog 3 is described\n"},
      {meter + "measurebegin,1,,,V,0.1,,100,,,,,,4,1,0,1,,,kWh,,,,,,,1,AOCTRL,1,4,1,end\n",
       "commid=1, analog 4 is written without its second factor 100\n"},
      {meter + "measurebegin,1,,,V,0.1,,,,,,,,4,1,0,1,,,kWh,,,,,,1,end\n",
       "commid=1, the line ends before counter 1 is described\n"},
      {meter + "measurebegin,1,,,V,0.1,,,,,,,,4,1,0,1,,,kWh,,,,,,,1,end \n", ""},
      {sound + "pidnamebegin,Ua,Ub,Uc,P,Breaker,Pump,Energy,,end\n", ""},
      {sound + "pidnamebegin,Ua,,Ub,Uc,P,Breaker,Pump,Energy,end\n",
       "commid=1, 1 names more than the port has points\n"},
      {sound + "pidnamebegin,Ua,Uc,P,Breaker,Pump,Energy,end\n",
       "commid=1, 1 names fewer than the port has points\n"},
      {sound + "pidnamebegin,end\n", ""},
      {sound + sound,
       "line 4 of config.ini: port 1 stands there a second time, and the first one "
       "is gone\n"},
      {sound + master + "measurebegin,1,1,,3,1,1,,2,1,1,end\n", ""},
      {sound + master + "measurebegin,cn,1,PNTVAL('1A1'),,1,1,,2,1,1,,2,1,1,end\n",
       "commid=2, analog 1 has an expression, but the port's line counts 0 such points\n"},
      {sound + master + "measurebegin,1,3,,3,7,1,,2,1,1,end\n",
       "commid=2, analog 3 takes point 5 of port 1, which doesn't exist (1 such)\n"
       "commid=2, digital 1 takes point 1 of port 7, which doesn't exist (2 such)\n"},
      // Control 1 is at the meter's second digital, which has none.
      {sound + master + "measurebegin,1,1,,3,1,2,,1,1,1,,1,1,1,end\n",
       "commid=2, control 1 is at digital 1, whose source has none (1 such)\n"},
      // Set point 2 is at the meter's first analog, which has none.
      {sound + master + "measurebegin,1,2,,3,1,1,,2,1,1,AOCTRL,1,3,end\n", ""},
      {sound + master + "measurebegin,1,2,,3,1,1,,2,1,1,AOCTRL,2,3,1,end\n",
       "commid=2, set point 2 is at analog 1, whose source has none (1 such)\n"},
      // A cloud's units. On the collecting port the devices may have fewer points.
      {meter + "rtubegin,1,1,1,0,0,0,0,A,,,,end\n" + master +
           "rtubegin,2,1,1,0,0,0,0,2,1,0,0,0,0,A,,,,B,,,,end\n",
       ""},
      {master + "rtubegin,2,2,1,0,0,0,0,2,0,0,0,0,0,A,,,,B,,,,end\n",
       "commid=2, its line has 3 analogs, the units of rtubegin 4\n"
       "commid=2, its line has 2 digitals, the units of rtubegin 1\n"},
      {"protocolbegn,0,0,end\n# a note, with a comma\n",
       "line 2 of config.ini is not read: no section is named \"protocolbegn\"\n"},
      {"portbegin,1,9700,X,8,1,0,0,,1,0,0,0,MODBUS,,,,0,0,0,0,0,0,0,0,,0,3,0.03,0,end\n",
       "commid=1, \"9700\" is no speed of a serial line\n"
       "commid=1, \"X\" is no parity: N, O or E\n"
       "commid=1, \"0\" is no time to wait for an answer\n"
       "commid=1, \"0.03\" stands where 0 or 1 belongs: does the port collect or forward?\n"},
      {Socket("502,10.0.0.5,0,0,0.0.0.0,0"), "commid=5, \"0\" is no kind of socket\n"},
      {Socket("502,0.0.0.0,6,0,0.0.0.0,0"),
       "commid=5, \"0.0.0.0\" is no peer, the port opens nothing\n"},
      {Socket("0x1F4E,10.0.0.5,3,65535,10.0.0.6,3"), ""},
      {Socket("75o2,10.0.0.5,3,65536,10.0.0.6,3"),
       "commid=5, \"75o2\" is no socket number\ncommid=5, \"65536\" is no socket number\n"},
      {Socket("502,10.0.0.5,3,0,0.0.0.0,0", "MODBSU"), "commid=5, no driver is named \"MODBSU\"\n"},
      {Socket("502,10.0.0.5,3,0,0.0.0.0,0", "none"), ""},
  };
  for (const auto& c : cases) EXPECT_EQ(Told(c.lines), c.told) << c.lines;
}

// Each point has room for one control and one set point: orders for the first move the second.
TEST_F(Slips, TwoControlsOrSetPointsAtOnePoint) {
  // Here 1,0,2 puts controls 1 and 2 at digitals 1 and 2. Behind AOCTRL comes the number of set
  // points, then two fields for each, the first being its analog.
  const std::string sound = "measurebegin,1,,,,,,,,,,,,2,1,0,2,AOCTRL,2,1,0,2,0,end\n";
  const std::string devices = Port(1, "2,2,0,0,2,0,0") + sound + Port(2, "2,2,0,0,2,0,0") + sound;
  // Stops behind the run of two analogs, so that a case begins with its controls: 2,0,1 twice puts
  // both at digital 2, while blanks in place of the second digital leave that control without one.
  const std::string meter = Port(3, "2,2,0,0,2,0,0") + "measurebegin,1,,,,,,,,,,,,2,";
  // A master's controls are runs of first digital and length. 1,2,3,2 spreads four of them over
  // digitals 1 to 4; 1,2,1,2 starts again at 1, so that controls 1 and 3 meet there. Its set
  // points take one field each, the analog.
  const std::string master = devices + Port(3, "2,4,0,0,4,0,0", "0,,,,1") + "measurebegin,";
  // Digitals 3 and 4 name port 3 as their source, which on port 3 is the port itself. Port 4 gets
  // the same text, takes those spare points from port 3, and must be quiet too.
  const std::string spare = "1,1,,2,1,1,0,2,3,3,0,2,1,4,AOCTRL,1,1,end\n";
  const std::string only = ": masters and clouds reach only the second\n";
  const struct {
    std::string lines, told;
  } cases[] = {
      {meter + "2,0,1,2,0,1,end\n", "commid=3, controls 1 and 2 are both at digital 2" + only},
      {meter + "2,0,1,,,1,AOCTRL,2,2,0,1,0,end\n", ""},
      {meter + "1,0,2,AOCTRL,3,1,0,0,0,2,0,end\n",
       "commid=3, set points 1 and 2 are both at analog 1" + only},
      {meter + "1,0,2,AOCTRL,3,0,0,9,0,2,0,end\n", ""},  // nothing shows the first two
      {master + "1,1,,2,1,1,0,2,2,1,0,2,1,2,3,2,AOCTRL,2,1,2,end\n", ""},
      {master + "1,1,,2,1,1,0,2,2,1,0,2,1,2,1,2,AOCTRL,2,1,0,end\n",
       "commid=3, controls 1 and 3 are both at digital 1" + only +
           "commid=3, set points 1 and 2 are both at analog 1" + only},
      // 0 is the first point. A spare one has its own port for its source.
      {master + "1,0,,2,1,0,0,2,2,0,0,2,0,4,end\n", ""},
      {master + "1,1,,2,1,1,0,2,0,0,0,2,1,4,end\n",
       "commid=3, digital 3: 0 means the first point, not none\n"},
      {master + "1,0,,1,2,1,,1,1,0,0,1,1,1,0,1,2,1,0,2,1,4,end\n",
       "commid=3, analog 1: 0 means the first point, not none\n"
       "commid=3, digital 1: 0 means the first point, not none\n"},
      {master + spare, ""},
      {master + spare + Port(4, "2,4,0,0,4,0,0", "0,,,,1") + "measurebegin," + spare, ""},
      {master + "1,1,,2,1,1,0,2,2,1,0,2,0,1,2,3,end\n",
       "commid=3, control 1: 0 means the first point, not none\n"},
  };
  for (const auto& c : cases) EXPECT_EQ(Told(c.lines), c.told) << c.lines;
}

// One line serves its devices then, and when it fails they are lost.
TEST_F(Slips, APairThatOnlyOneLineNames) {
  // The pair is the two fields behind the driver; a lone comma leaves both blank.
  const auto line = [](int number, const char* pair) {
    return "portbegin," + std::to_string(number) + ",9600,N,8,1,0,0,,1,0,0,0,MODBUS," + pair +
           ",end\n";
  };
  const auto told = [](int port) {
    return "commid=" + std::to_string(port) +
           ", ports 1 and 2 are no pair: both lines must name it\n";
  };
  EXPECT_EQ(Told(line(1, "1,2") + line(2, "1,2")), "");
  EXPECT_EQ(Told(line(1, "1,2") + line(2, ",")), told(1));
  EXPECT_EQ(Told(line(1, ",") + line(2, "1,2")), told(2));
  // Port 2 has no line here, and port 3 names a pair it doesn't belong to, so both ports are told.
  EXPECT_EQ(Told(line(1, "1,2") + line(3, "1,2")), told(1) + told(3));

  // What follows is the same for both, though the points are the first one's.
  const auto named = [](int number) {
    return "portbegin," + std::to_string(number) +
           ",9600,N,8,1,0,0,,1,0,0,0,MODBUS,1,2,,1,end\n"
           "measurebegin,1,,,V,0.1,,,,,,,,1,end\npidnamebegin,Ua,end\n";
  };
  EXPECT_EQ(Told(named(1) + named(2)), "");
}

TEST_F(Slips, PortsThatShareATcpPort) {
  // The first takes callers with kind 6, the second with kind 2. The order counts: behind "any"
  // nobody is left for "one", but "any" behind "one" still gets the other callers. The same number
  // with kind 3 doesn't clash.
  const char *any = "502,10.0.0.5,6,0,0.0.0.0,0", *one = "502,10.0.0.5,2,0,0.0.0.0,0";
  const std::string clash = "commid=6, 502 is no free TCP port: port 5 takes who calls there\n";
  const struct {
    const char *first, *second, *driver;
    std::string told;
  } cases[] = {
      {any, any, "MODBUS", ""},
      {any, any, "IEC61850SERVER", clash},
      {any, one, "MODBUS", clash},
      {one, any, "IEC61850SERVER", ""},  // it gets all the others
      {one, one, "MODBUS", clash},
      {one, "502,10.0.0.6,2,0,0.0.0.0,0", "MODBUS", ""},
      {any, "502,10.0.0.5,3,0,0.0.0.0,0", "MODBUS", ""},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Told(Socket(c.first) + Socket(c.second, c.driver, 6)), c.told) << c.second;
}

// A master that calls again isn't told from another one there.
TEST_F(Slips, PortsWithOnePeerThatShareATcpPort) {
  // The map goes into the protocol section and is what makes the lines of two ports differ. The
  // type is the field that says whether a port collects or forwards, and masters have 1 there.
  const auto port = [](int number, const std::string& socket, const std::string& map,
                       const std::string& type = "1") {
    return "portbegin," + std::to_string(number) + "," + socket +
           ",0,0.0.0.0,0,MODBUS,,,,0,0,0,0,0,0,0,0,,,," + type +
           ",end\nmeasurebegin,end\nprotocolbegin," + map + ",end\n";
  };
  // Port 5 is named whichever port complains, because the comparison is with the first port of
  // that peer. In the case with four ports, 6 and 8 differ from it and are told, while 7 has the
  // same map as port 5 and is not.
  const auto told = [](int number) {
    return "commid=" + std::to_string(number) +
           ", who calls at 502 may get the points and breakers of port 5, which has the same peer "
           "but other lines: give it another TCP port\n";
  };
  const std::string peer = "502,10.0.0.5,6", first = port(5, peer, "1");
  const struct {
    std::string lines, told;
  } cases[] = {
      {first + port(6, peer, "1"), ""},
      {first + port(6, peer, "2"), told(6)},
      {first + port(6, peer, "2") + port(7, peer, "1") + port(8, peer, "2"), told(6) + told(8)},
      {first + port(6, "503,10.0.0.5,6", "2"), ""},
      {first + port(6, "502,10.0.0.6,6", "2"), ""},
      {first + port(6, "0,10.0.0.5,6", "2"), ""},
      {port(5, peer, "1", "0") + port(6, peer, "2", "0"), ""},
  };
  for (const auto& c : cases) EXPECT_EQ(Told(c.lines), c.told) << c.lines;
}

TEST_F(Slips, BlanksBehindCommasAreNone) {
  // A blank goes behind each comma of the front end too, so its own fields are read under the same
  // condition.
  std::string frontEnd;  // another version would end it
  for (const char c : std::string(kFrontEnd)) frontEnd += c == ',' ? ", " : std::string(1, c);
  Load(frontEnd + "portbegin, 40, 502, 10.0.0.5, 3, 0, 0.0.0.0, 0, MODBUS, , , , 1, end\n" +
       "measurebegin, , , , V, 0.1, , , , , , , , 1, AOCTRL, 1, 1, 0, end\n");
  // Ports count from 1 in the file and from 0 in the table, so port 40 is entry 39.
  EXPECT_EQ(SioParam[39].NetPort, 502u);
  // Ends the test if port 40 got no points, since the checks below read its analog table.
  ASSERT_NE(SioParam[39].m_psVelox, nullptr);
  // Shows that the word AOCTRL is recognized behind a blank: its one set point is at analog 1,
  // entry 0.
  EXPECT_EQ(AiTable(Velox(39))[0].AoCtrlEnable, 1);
  EXPECT_EQ(AiTable(Velox(39))[0].Polar, 1);  // as without the blank
}

}  // namespace
