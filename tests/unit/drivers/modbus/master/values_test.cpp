// Replies become values, states, counters and events.
#include "drivers/modbus/master/values.h"

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"
#include "records/upward.h"
#include "unit/drivers/modbus/line.h"

namespace {

// A case asks for as many registers as its reply holds: "70 11 01 00" is four bytes, so the
// template requests two. The lowest signed number tells the two ways of reading apart, as 80 00 is
// -32768 in a plain register and 0 in a described one.
TEST(ModbusValues, RegistersInEveryFormatAndByteOrder) {
  const struct {
    const char* formats;  // of AIREG; empty: plain registers
    // 0 puts the lowest byte first throughout and 1 the highest; 2 sends the low register first
    // and 3 the high one, with 3 also swapping the bytes in each. 70000 is 0x00011170 and arrives
    // as 70 11 01 00, 00 01 11 70, 11 70 00 01 or 01 00 70 11.
    int order;
    const char* registers;
    float value;
  } cases[] = {
      {"", 0, "34 12", 0x1234},
      {"", 1, "12 34", 0x1234},
      {"", 2, "12 34", 0x1234},
      {"", 3, "34 12", 0x1234},
      {"", 1, "80 00", -32768},
      {"1,1", 1, "FF FE", -2},
      {"1,1", 1, "80 00", 0},  // described registers: no value there
      {"2,1", 0, "70 11 01 00", 70000},
      {"2,1", 1, "00 01 11 70", 70000},
      {"2,1", 2, "11 70 00 01", 70000},
      {"2,1", 3, "01 00 70 11", 70000},
      {"l2,1", 1, "FF FF FF FF", -1},
      {"2,1", 1, "80 00 00 00", 0},
      {"4,1", 1, "00 00 00 02 00 00 00 00", 8589934592.0f},
      {"4,1", 1, "FF FF FF FF FF FF FF FE", -2},
      {"4,1", 1, "80 00 00 00 00 00 00 00", 0},
      {"f2,1", 0, "00 00 20 41", 10},
      {"f2,1", 1, "41 20 00 00", 10},
      {"f2,1", 2, "00 00 41 20", 10},
      {"F2,1", 3, "20 41 00 00", 10},
      {"f4,1", 1, "40 24 00 00 00 00 00 00", 10},
      {"f4,1", 0, "00 00 00 00 00 00 24 40", 10},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.formats) + " order " + std::to_string(test.order) + ": " +
                 test.registers);
    const std::size_t bytes = FromHex(test.registers).size();
    std::string meter = "1,YCCMD,4,256," + std::to_string(bytes / 2) + "\r\n";
    if (*test.formats) meter += std::string("1,AIREG,") + test.formats + "\r\n";
    Master line(meter, {{.order = test.order}});
    // One hex digit is enough for both counts, since no case has more than four registers or eight
    // bytes. The template's address 256 is 01 00 on the wire.
    line.exchange("01 04 01 00 00 0" + std::to_string(bytes / 2),
                  "01 04 0" + std::to_string(bytes) + " " + test.registers);
    EXPECT_FLOAT_EQ(line.analog(0), test.value);
    // A value of 0 alone wouldn't show that the reply was taken, so the state has to say that the
    // point was written.
    EXPECT_EQ(line.ai(0).AiState, 1);
  }
}

// Each device has four analog points: two floats from its first request and two plain registers
// from its second. The list of formats therefore has to carry on across the gap between registers
// 3 and 10. Address 1 owns points 0 to 3 and address 2 points 4 to 7.
TEST(ModbusValues, EachDeviceKeepsToItsOwnPoints) {
  // Two requests, formats that run over both, and a reply longer than the device's share.
  const std::string meter =
      "1,YCCMD,3,0,4,3,10,2\r\n"
      "4,AIREG,f2,2,1,2\r\n"
      "1,YAOXINCMD,3,20,1\r\n"
      "10,YX,1,160,1,,,10\r\n";
  Master line(meter, {{.address = 1}, {.address = 2}});
  for (const char* address : {"01", "02"}) {
    const std::string a = address;
    line.exchange(a + " 03 00 00 00 04", a + " 03 08 41 20 00 00 41 A0 00 00");
  }
  for (const char* address : {"01", "02"}) {
    const std::string a = address;
    // Ten of the sixteen are points; behind the last device there is room for all.
    line.exchange(a + " 03 00 14 00 01", a + " 03 02 FF FF");
  }
  line.exchange("01 03 00 0A 00 02", "01 03 04 00 07 00 08");
  line.exchange("02 03 00 0A 00 02", "02 03 04 00 09 00 0A");
  const float values[] = {10, 20, 7, 8, 10, 20, 9, 10};
  for (int i = 0; i < 8; ++i) EXPECT_FLOAT_EQ(line.analog(i), values[i]) << i;
  // The second device's digital points start at 10, so its sixteen bits end at 25 and must leave
  // 26 unwritten.
  EXPECT_EQ(line.digital(25), 1);
  EXPECT_EQ(line.di(26).DiState, 0);
}

// 0x8005 has bits 0, 2 and 15 on, which reads 1010000000000001 with point 0 on the left. Of the
// ten bits in 05 FE, the second byte gives only its lowest two, 0 and 1; the others lie beyond the
// count and must not reach point 10.
TEST(ModbusValues, DigitalStatesFromRegistersAndBits) {
  const struct {
    const char* meter;
    int order;
    const char* request;
    const char* reply;
    // In the YXBIT case, points 2 to 4 show the three lowest bits of the second register, 0x0005,
    // and points 0 and 1 stay unwritten.
    const char* states;  // of the first points, '-' for one that wasn't written
  } cases[] = {
      {"1,YAOXINCMD,3,0,1", 1, "01 03 00 00 00 01", "01 03 02 80 05", "1010000000000001-"},
      {"1,YAOXINCMD,3,0,1", 0, "01 03 00 00 00 01", "01 03 02 05 80", "1010000000000001-"},
      {"1,YAOXINCMD,2,0,10", 1, "01 02 00 00 00 0A", "01 02 02 05 FE", "1010000001-"},
      {"1,YAOXINCMD,3,0,2\r\n1,YXBIT,3,0,3", 1, "01 03 00 00 00 02", "01 03 04 00 07 00 05",
       "--101-"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.meter);
    Master line(test.meter, {{.order = test.order}});
    line.exchange(test.request, test.reply);
    for (int i = 0; test.states[i] != 0; ++i) {
      // A '0' and a '-' differ only here: both read as value 0, but just the former was written.
      EXPECT_EQ(line.di(i).DiState, test.states[i] == '-' ? 0 : 1) << i;
      EXPECT_EQ(line.digital(i), test.states[i] == '1' ? 1 : 0) << i;
    }
  }
}

// Some models' bits are read as if two bytes of them were a register.
TEST(ModbusValues, BitsInRegistersKeepToTheirRequest) {
  struct Request {
    int count;
    std::string bits;
  };
  const struct {
    const char* model;
    int order;
    // With swapped bytes, bit i goes to place i ^ 8 if the request has such a place, else it
    // stays. For ten bits of 05 02, places 0 and 1 take bits 8 and 9 (0, 1), places 8 and 9 take
    // bits 0 and 1 (1, 0), and places 2 to 7 keep their own bits (100000). Together that is
    // 0110000010.
    std::array<Request, 2> requests;  // the first and the third bit of each are on
    std::string states;
    // With 24 named points there is room behind the last request. The first byte of its ten bits
    // then lands whole on points 16 to 23, and points 10 to 15 stay unwritten.
    std::string named = "";  // points that the template names
  } cases[] = {
      {"emu10",
       0,
       {{{10, "05 02"}, {8, "05"}}},
       "1010000001"
       "10100000-"},
      // The second byte comes first, as far as there is room for the other one.
      {"emu10",
       1,
       {{{10, "05 02"}, {8, "05"}}},
       "0110000010"
       "10100000-"},
      {"emu10",
       1,
       {{{8, "05"}, {10, "05 02"}}},
       "10100000"
       "01------10100000-",
       "\n24,YX,1,1,1,,,24"},
      {"pac3100",
       1,
       {{{8, "05"}, {19, "05 80 05"}}},
       "10100000"
       "0000000110100000"
       "101-"},
      {"kvd_dcs",
       0,
       {{{16, "05 80"}, {4, "05"}}},
       "1010000000000001"
       "1010-"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model + std::string(" ") + test.states);
    const auto& all = test.requests;
    Master line(Format("1,YAOXINCMD,2,0,%d,2,100,%d", all[0].count, all[1].count) + test.named,
                {{.model = test.model, .order = test.order}}, {.sequence = "d"});
    // The first request is answered again after the second, so bits that spill over its end would
    // overwrite the other's points and show.
    for (const int i : {0, 1, 0})
      line.exchange(Format("01 02 00 %02X 00 %02X", 100 * i, all[i].count),
                    Format("01 02 %02zX ", FromHex(all[i].bits).size()) + all[i].bits);
    std::string states;
    for (int i = 0; i < std::ssize(test.states); ++i)
      states += line.di(i).DiState == 0 ? '-' : line.digital(i) == 1 ? '1' : '0';
    EXPECT_EQ(states, test.states);
  }
}

TEST(ModbusValues, TheEchoOfAWriteHoldsNoStates) {
  // Address 512 is 02 00 in the echo. Taken for a reading, that 02 would announce two bytes of
  // states, and point 0 would count as written.
  Master line("1,WRITELEDCMD,16,512,2", {{}}, {.sequence = "d"});
  line.request();
  line.receive(Rtu("01 10 02 00 00 02"));  // its address reads like a byte count
  EXPECT_EQ(line.di(0).DiState, 0);
}

TEST(ModbusValues, CountersFromTwoRegistersInEveryOrder) {
  const char* const registers[] = {"70 11 01 00", "00 01 11 70", "11 70 00 01", "01 00 70 11"};
  for (int order = 0; order < 4; ++order) {
    SCOPED_TRACE(order);
    // Two registers make one counter, so each device has two: points 0 and 1 for address 1, points
    // 2 and 3 for address 2.
    Master line("1,YMCMD,3,0,2,3,8,2", {{.order = order}, {.address = 2, .order = order}});
    line.exchange("01 03 00 00 00 02", std::string("01 03 04 ") + registers[order]);
    line.exchange("02 03 00 00 00 02", std::string("02 03 04 ") + registers[order]);
    line.exchange("01 03 00 08 00 02", "01 03 04 00 00 00 00");
    EXPECT_EQ(line.pi(0).actVal, 70000);
    EXPECT_FLOAT_EQ(line.counter(0), 70000);
    // A count of 0 that was read is a value like others, so the state must be set.
    EXPECT_EQ(line.pi(1).PiState, 1);
    EXPECT_EQ(line.pi(2).actVal, 70000);  // the second device's first counter
    // The second device's request at register 8 hasn't been answered yet.
    EXPECT_EQ(line.pi(3).PiState, 0);
  }
}

// The eight registers hold a float in two, an integer in two and a long in four. 42 F7 00 00 is
// 123.5: the counter keeps the fraction, while the 64-bit count drops it and becomes 123.
TEST(ModbusValues, CountersWithFormats) {
  Master line(
      "1,YMCMD,3,0,8\r\n"
      "3,PIREG,f2,1,2,1,l4,1\r\n");
  line.exchange("01 03 00 00 00 08", "01 03 10 42 F7 00 00 00 00 00 2A 00 00 00 02 00 00 00 00");
  EXPECT_FLOAT_EQ(line.counter(0), 123.5f);
  EXPECT_EQ(line.pi(0).actVal, 123);
  EXPECT_EQ(line.pi(1).actVal, 42);
  EXPECT_EQ(line.pi(2).actVal, std::int64_t{2} << 32);
  EXPECT_FLOAT_EQ(line.counter(2), 8589934592.0f);
}

// Clouds and IEC 61850 read the 64-bit count.
TEST(ModbusValues, TheCountOfAMeterHasItsTransformersRatio) {
  Master line("1,YMCMD,3,0,2\r\n1,PIREG,f2,1");
  PI_DEF& counter = PiTable(*SioParam[0].m_psVelox)[0];
  // 85536 from the meter times 80 is 6842880, which the counter shows. The 64-bit count is that
  // divided by the factor 0.1, so 68428800. Both fields must be set before the reply arrives.
  counter.fSecondFac = 80;
  counter.fFactor = 0.1f;
  line.exchange("01 03 00 00 00 02", "01 03 04 47 A7 10 00");  // 85536
  EXPECT_FLOAT_EQ(line.counter(0), 6842880);
  EXPECT_EQ(line.pi(0).actVal, 68428800);
}

TEST(ModbusValues, Fm100CountsTo32768) {
  Master line("1,YMCMD,3,0,2", {{.model = "fm100_8"}});
  line.exchange("01 03 00 00 00 02", "01 03 04 00 02 00 05");
  // For this model, the high register counts steps of 32768, not 65536: 2 and 5 make 65541.
  EXPECT_EQ(line.pi(0).actVal, 2 * 32768 + 5);
}

TEST(ModbusValues, SplitRegistersAreTwoPoints) {
  // The point numbers of YCBYTE count the halves: 2 and 3 are the bytes of the second register.
  Master line(
      "1,YCCMD,3,0,3\r\n"
      "1,YCBYTE,3,0,2\r\n",
      {{.address = 1}, {.address = 2}});
  line.exchange("01 03 00 00 00 03", "01 03 06 01 02 03 04 05 06");
  line.exchange("02 03 00 00 00 03", "02 03 06 01 02 03 04 05 06");
  // Each device takes up five points: four values and one that stays 0. The second device's first
  // register is therefore at point 5.
  const float values[] = {0x102, 3, 4, 0x506, 0, 0x102};
  for (int i = 0; i < 6; ++i) EXPECT_FLOAT_EQ(line.analog(i), values[i]) << i;
}

// Makes times comparable as text, down to the milliseconds; the weekday is left out.
std::string Text(DAY_TIME time) {
  char text[40];
  std::snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d.%03d", time.Year, time.Month,
                time.Day, time.Hour, time.Min, time.Sec, time.mSec);
  return text;
}

class ModbusEvents : public ::testing::Test {
 protected:
  ModbusEvents() {
    // In POSIX notation CST-8 lies eight hours east of UTC. The C library takes up the change with
    // tzset, here and when the fixture goes.
    setenv("TZ", "CST-8", 1);
    tzset();
  }
  ~ModbusEvents() override {
    unsetenv("TZ");
    tzset();
  }
  // Both relays get the same events, but only the second one's also set the state of the point.
  // The tests compare the two.
  const std::vector<MeterLine> relays{{.address = 1}, {.address = 2, .eventsAreStates = true}};
};

TEST_F(ModbusEvents, ByPointNumberInLocalTime) {
  // A record is eight bytes: point number from 1, state, four bytes of seconds since 1970 and two
  // of milliseconds. 01 F4 is 500. One register of states gives each device sixteen points.
  Master line(
      "1,SOECMD,3,512,4\r\n"
      "1,YAOXINCMD,3,0,1\r\n",
      relays, {.sequence = "e"});
  // Point 3 went on at 2024-03-01 07:56:48.500 UTC; point 17 is none of this device's.
  const std::string events = " 03 10 03 01 65 E1 8A 40 01 F4 11 01 65 E1 8A 40 01 F4";
  line.exchange("01 03 02 00 00 04", "01" + events);
  EXPECT_EQ(Text(line.di(2).SoeTime[1]), "2024-03-01 15:56:48.500");
  EXPECT_EQ(line.digital(2), 0);
  // Number 17 of the first device would be point 16, which is the second device's first.
  EXPECT_EQ(line.di(16).DiState, 0);
  line.exchange("02 03 02 00 00 04", "02" + events);
  EXPECT_EQ(Text(line.di(18).SoeTime[1]), "2024-03-01 15:56:48.500");
  EXPECT_EQ(line.digital(18), 1);
}

TEST_F(ModbusEvents, ByCode) {
  Master line(
      "1,PECMD,3,768,7\r\n"
      "1,SOECMD,3,512,1\r\n"
      "3,YX,1,160,1\r\n"
      ",,1,200,1\r\n"
      ",,1,160,2\r\n",
      relays, {.sequence = "e"});
  // Relays announce protection events, and their handlers ask for them.
  for (MODBUSDEVDEF& relay : line.port().devices) relay.followUps.m_iReadF650EventFlag = 1;
  // A record has fourteen bytes. Its code, here 00 C8 for 200, is looked up among the named points
  // and finds index 1, or 4 on the second relay with its three points before it.
  for (const char* address : {"01 03", "02 03"})
    // Code 200 on, 762615976250 ms after the start of 2000; then an empty record.
    line.exchange(std::string(address) + " 03 00 00 07",
                  std::string(address) +
                      " 1C 00 01 00 C8 00 01 00 00 00 B1 8F 74 51 3A"
                      " 00 02 00 A0 00 01 00 00 00 00 00 00 00 00");
  // Counted from 2000, the time is taken as local already: unlike the seconds since 1970, it gets
  // no eight hours added.
  EXPECT_EQ(Text(line.di(1).SoeTime[1]), "2024-03-01 13:46:16.250");
  EXPECT_EQ(line.digital(1), 0);
  EXPECT_EQ(line.digital(4), 1);
  // The empty record names code 160, which is point 0, but without a time it is no event.
  EXPECT_EQ(line.di(0).DiState, 0);
}

// The registers keep their last events until newer ones push them out. Behind an outage they still
// say how the point is.
TEST_F(ModbusEvents, AreNewsOnceHoweverLongTheyAreTold) {
  // Static, because the hooks below are lambdas without captures.
  static int events, states;
  const struct {
    const char* model;
    const char* meter;
    const char* asked;
    // One record for point 2 in the layout of that model: number 3 counted from 1, code 162 as the
    // third named point, or number 2 counted from 0.
    std::string (*record)(int state, int second);
  } layouts[] = {
      {"", "1,SOECMD,3,512,12\r\n1,YAOXINCMD,3,0,1", "01 03 02 00 00 0C",
       [](int state, int second) { return Format(" 03 %02X 65 E1 8A %02X 01 F4", state, second); }},
      {"", "1,PECMD,3,768,21\r\n3,YX,1,160,1\r\n,,1,161,1\r\n,,1,162,1\r\n", "01 03 03 00 00 15",
       [](int state, int second) {
         return Format(" 00 01 00 A2 00 %02X 00 00 00 B1 8F 74 %02X 00", state, second);
       }},
      {"hlt_fm100_2", "1,SOECMD,3,512,15\r\n1,YAOXINCMD,3,0,1", "01 03 02 00 00 0F",
       [](int state, int second) {
         return Format(" 02 %02X 18 03 05 06 07 %02X 00 09", state, second);
       }}};
  for (const auto& layout : layouts) {
    SCOPED_TRACE(layout.meter);
    Master line(layout.meter, {{.model = layout.model, .eventsAreStates = true}},
                {.sequence = "e"});
    events = states = 0;
    Upward.SetSoeData_EX = [](int, auto*) { ++events; };
    // Sends three records with consecutive seconds, on for odd ones and off for even ones. tell(1)
    // brings on, off, on; tell(2) repeats two of them and adds only second 4, off. So the events
    // go from 3 to 4 and the point from on to off.
    const auto tell = [&](int first) {
      std::string all;
      for (int second = first; second < first + 3; ++second)
        all += layout.record(second % 2, second);
      // Only the layout with PECMD has to be announced before it is asked for, and anew for every
      // reading.
      line.port().devices[0].followUps.m_iReadF650EventFlag = layout.meter[2] == 'P';
      line.exchange(layout.asked, Format("01 03 %02zX", FromHex(all).size()) + all);
    };
    for (int time = 0; time < 10; ++time) tell(1);
    EXPECT_EQ(events, 3);
    EXPECT_EQ(line.digital(2), 1);
    for (int time = 0; time < 10; ++time) tell(2);
    EXPECT_EQ(events, 4);
    EXPECT_EQ(line.digital(2), 0);
    // After 40 seconds without a line the point counts as unread. The same records then restore
    // its state and pass on one change, but no event.
    line.close();
    line.run(40s);
    EXPECT_EQ(line.di(2).DiState, 0);
    line.open();
    Upward.WriteChangeData = [](int, int point, auto*, BYTE) { states += point == 2; };
    tell(2);
    EXPECT_EQ(line.di(2).DiState, 1);
    EXPECT_EQ(line.digital(2), 0);
    EXPECT_EQ(events, 4);
    EXPECT_EQ(states, 1) << "but it hasn't moved again";
    // The hooks are global and would go on counting in the next layout and in other tests.
    Upward = {};
  }
}

// 2000 was a leap year: day 60 is the first of March, and the year ends after 366 days. No time
// zone is applied.
TEST(ModbusTime, SecondsSince2000) {
  const struct {
    double seconds;
    const char* time;
  } cases[] = {
      {0, "2000-01-01 00:00:00.000"},
      {86400.0 * 60, "2000-03-01 00:00:00.000"},
      {86400.0 * 366 - 1, "2000-12-31 23:59:59.000"},
      {86400.0 * 366, "2001-01-01 00:00:00.000"},
      {762609600, "2024-03-01 12:00:00.000"},
  };
  for (const auto& test : cases) {
    DAY_TIME time{};
    Seconds2DateTime(test.seconds, &time);
    EXPECT_EQ(Text(time), test.time);
  }
}

}  // namespace
