// The slave side: master stations read a forwarding port's points and write to the devices
// behind them.
#include "drivers/modbus/slave/prov.h"

#include <deque>
#include <filesystem>
#include <fstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "point/eventqueue.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"
#include "unit/drivers/relayline.h"

namespace {

// How masters see a device: the items of its line that matter to them.
struct SlaveLine {
  int address = 1;
  std::string model = {};
  int order = 1;
  std::string analogRegisters = {};   // 1: two for each value
  std::string counterRegisters = {};  // 0 one, 1 two, 2 four
  std::string file = "map";

  // The settings are found by their position between the commas, so items without a value keep
  // their place. The last one names the template, "map" being inf/map.inf.
  std::string text() const {
    return std::to_string(address) + ",," + model + "," + std::to_string(order) + ",slave,,,,," +
           analogRegisters + "," + counterRegisters + ",,7,,,,,,,," + file;
  }
};

// Port 0 has two breakers and two set points at address 1; port 1 serves its points to a
// master, on TCP unless the settings say otherwise.
constexpr char kBreakers[] =
    "2,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n"
    ",,5,1,0,17,0,0,1,17,65280,0\r\n"
    "2,YSCMD,6,50,0\r\n,,6,51,0";

// Joins a polling port 0 and a forwarding port 1 to one gateway, so a test can ask on one side and
// watch the other. Items of the port other than protocol, forwarding, link and settings stay as
// the caller gives them.
struct Slave : PortBench {
  explicit Slave(const std::string& map, const std::vector<SlaveLine>& lines = {{}},
                 bool tcp = true, BenchPort port = {})
      : PortBench({BenchPort{.protocol = "MODBUS", .settings = MasterLine{}.with({{}})},
                   forwarding(std::move(port), lines, tcp)},
                  {{"inf/meter.inf", kBreakers}, {"inf/map.inf", map}}),
        tcp_(tcp) {}

  // The answer to a request, both from the address on; empty when there is none. Whatever
  // leaves on the wire beside it fails the test.
  std::string ask(const std::string& frame) {
    // Empties the line first, so that an earlier frame isn't taken for the answer.
    sent(1);
    // The first five characters of a TCP frame are its transaction number. Replacing them with 12
    // 34 shows whether the answer repeats the number of its request.
    receive(tcp_ ? "12 34" + Tcp(frame).substr(5) : Rtu(frame), 1);
    run(40ms);
    const std::string answer = sent(1);
    if (answer.empty()) return answer;
    // A TCP header before the address is six bytes, so 18 characters with their spaces; a check
    // sum at the end is two bytes, so 6 characters.
    const std::string body = tcp_ ? answer.substr(std::min<std::size_t>(18, answer.size()))
                                  : answer.substr(0, answer.size() - 6);
    // Builds the whole frame anew from the body. A wrong length, check sum or transaction number
    // fails here, and so does a second frame behind the first.
    EXPECT_EQ(answer, tcp_ ? "12 34" + Tcp(body).substr(5) : Rtu(body));
    return body;
  }

 private:
  // Static, with the kind of line as an argument: it runs for the base class, before tcp_ has a
  // value.
  static BenchPort forwarding(BenchPort port, const std::vector<SlaveLine>& lines, bool tcp) {
    port.protocol = "MODBUS";
    port.forwarding = true;
    if (tcp) port.link = "502,127.0.0.1,6,0,0.0.0.0,0";
    port.settings =
        "0,0,ad,1,0,180,30,0," + std::string(tcp ? "1" : "0") + "," + std::to_string(lines.size());
    for (const SlaveLine& line : lines) port.settings += "," + line.text();
    port.settings += ",end";
    return port;
  }
  bool tcp_;
};

// A master asks at once, and would take what is still to be read for a trip.
TEST(ModbusSlave, PointsThatNobodyHasReadYetAreNoZeroes) {
  // A read is refused with exception 6 as long as one of its points is unread. That ends 60
  // seconds after the start if nothing answers, or 20 seconds after the first value. From then on,
  // unread points are served as 0.
  Slave slave("1,YCCMD,3,0,2\r\n1,YAOXINCMD,1,0,2");
  const auto begin = [&](bool withTheLine) {
    if (withTheLine) slave.setAnalog(0, 230);
    EXPECT_EQ(slave.ask("01 03 00 00 00 02"), "01 83 06");
    EXPECT_EQ(slave.ask("01 01 00 00 00 02"), "01 81 06");
  };
  // Gives up sending and takes it back, after which the points count as unread again, as they do
  // after a start.
  const auto takeOver = [&] {
    for (const bool sends : {false, true}) {
      DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = sends;
      slave.run(100ms);
    }
  };
  // Nobody answers: the last one may still start.
  begin(false);
  slave.run(59s);
  EXPECT_EQ(slave.ask("01 03 00 00 00 02"), "01 83 06");
  slave.run(1s);
  EXPECT_EQ(slave.ask("01 03 00 00 00 02"), "01 03 04 00 00 00 00");

  // A dead device doesn't hide the others for longer than some rounds of its line take.
  takeOver();
  slave.run(30s);
  begin(true);
  // A read of just the point that has its value is answered at once, while the read of both still
  // has to wait.
  EXPECT_EQ(slave.ask("01 03 00 00 00 01"), "01 03 02 00 E6");
  slave.run(19s);
  EXPECT_EQ(slave.ask("01 03 00 00 00 02"), "01 83 06");
  slave.run(1s);
  EXPECT_EQ(slave.ask("01 03 00 00 00 02"), "01 03 04 00 E6 00 00");
  EXPECT_EQ(slave.ask("01 01 00 00 00 02"), "01 01 01 00");
}

// One request to a port with a template of its own. Both tables use this layout, so an exception
// is simply another expected answer.
struct Read {
  const char* what;
  const char* map;
  SlaveLine line;
  // Registers count from 0 and are mapped by the template's blocks. Coil 25 in blocks 16 to 35 and
  // 36 to 47 is point 9, so eleven coils from there show points 9 to 19, with 9 and 17 on: 01 01.
  const char* request;
  // One register holds no sign and no more than 16 bits: -5 becomes 0, and 70000, which is
  // 0x11170, leaves 11 70. With l2 it takes both registers, 00 01 11 70.
  const char* answer;
};

// Analog points 0 to 5 are -5, 70000, 1, -2.5, 300 and 7; counters 65537, 2 and 3; digital
// points 0, 9 and 17 are on, 1 and 9 are double points.
const Read kReads[] = {
    {"below zero and beyond 16 bits",
     "1,YCCMD,3,0,6",
     {},
     "01 03 00 00 00 02",
     "01 03 04 00 00 11 70"},
    {"a template's own addresses",
     "1,YCCMD,4,100,2,4,102,4",
     {},
     "01 04 00 65 00 03",
     "01 04 06 11 70 00 01 00 00"},
    {"a long one in two registers",
     "1,YCCMD,3,0,6\r\n6,AIREG,l2,2,f2,1",
     {},
     "01 03 00 02 00 02",
     "01 03 04 00 01 11 70"},
    {"a float behind them",
     "1,YCCMD,3,0,6\r\n6,AIREG,l2,2,f2,1",
     {},
     "01 03 00 04 00 02",
     "01 03 04 00 00 80 3F"},
    {"half a float",
     "1,YCCMD,3,0,6\r\n6,AIREG,l2,2,f2,1",
     {},
     "01 03 00 05 00 01",
     "01 03 02 80 3F"},
    {"every value in two registers",
     "1,YCCMD,3,0,12",
     {.analogRegisters = "1"},
     "01 03 00 02 00 04",
     "01 03 08 11 70 00 01 00 01 00 00"},
    {"floats, high byte first",
     "1,YCCMD,3,0,12\r\n6,AIREG,f2,6",
     {.analogRegisters = "1"},
     "01 03 00 04 00 04",
     "01 03 08 3F 80 00 00 C0 20 00 00"},
    {"floats, low byte first",
     "1,YCCMD,3,0,12\r\n6,AIREG,f2,6",
     {.order = 0, .analogRegisters = "1"},
     "01 03 00 04 00 02",
     "01 03 04 00 00 80 3F"},
    {"floats, low word first",
     "1,YCCMD,3,0,12\r\n6,AIREG,f2,6",
     {.order = 2, .analogRegisters = "1"},
     "01 03 00 04 00 02",
     "01 03 04 00 00 3F 80"},
    {"doubles",
     "1,YCCMD,3,0,24\r\n6,AIREG,f4,6",
     {.analogRegisters = "1"},
     "01 03 00 0C 00 04",
     "01 03 08 C0 04 00 00 00 00 00 00"},
    {"coils", "1,YAOXINCMD,1,0,32", {}, "01 01 00 00 00 0A", "01 01 02 01 02"},
    {"coils from the middle",
     "1,YAOXINCMD,2,16,20,2,36,12",
     {},
     "01 02 00 19 00 0B",
     "01 02 02 01 01"},
    {"states in registers", "1,YAOXINCMD,3,0,2", {}, "01 03 00 00 00 02", "01 03 04 02 01 00 02"},
    {"the second of them", "1,YAOXINCMD,3,0,2", {}, "01 03 00 01 00 01", "01 03 02 00 02"},
    {"counters", "1,YMCMD,3,200,6", {}, "01 03 00 C8 00 04", "01 03 08 00 01 00 01 00 00 00 02"},
    {"the second counter, low word first",
     "1,YMCMD,3,200,6",
     {.order = 2, .counterRegisters = "1"},
     "01 03 00 CA 00 02",
     "01 03 04 00 02 00 00"},
    {"a counter, low byte first",
     "1,YMCMD,3,200,6",
     {.order = 0},
     "01 03 00 C8 00 02",
     "01 03 04 01 00 01 00"},
    {"counters in four registers",
     "1,YMCMD,3,0,12\r\n3,PIREG,l4,3",
     {.counterRegisters = "2"},
     "01 03 00 04 00 04",
     "01 03 08 00 00 00 00 00 00 00 02"},
    {"counters as floats",
     "1,YMCMD,3,0,6\r\n3,PIREG,f2,3",
     {.counterRegisters = "1"},
     "01 03 00 02 00 02",
     "01 03 04 40 00 00 00"},
    {"past the last point the answer ends",
     "1,YCCMD,3,0,100",
     {},
     "01 03 00 1F 00 02",
     "01 03 02 00 00"},
};

// Exceptions by their code.
const Read kRefusedReads[] = {
    {"another function code", "1,YCCMD,3,0,6", {}, "01 04 00 00 00 01", "01 84 01"},
    {"analog values as coils",
     "1,YCCMD,1,0,6\r\n1,YMCMD,1,0,6",
     {},
     "01 01 00 00 00 01",
     "01 81 01"},
    {"into a gap", "1,YCCMD,3,0,4,3,10,4", {}, "01 03 00 02 00 04", "01 83 02"},
    {"half a counter", "1,YMCMD,3,200,6", {}, "01 03 00 C8 00 03", "01 83 03"},
    {"more values than the port has", "1,YCCMD,3,0,100", {}, "01 03 00 00 00 21", "01 83 08"},
    {"none of them there", "1,YCCMD,3,0,100", {}, "01 03 00 20 00 01", "01 83 08"},
    {"121 registers", "1,YCCMD,3,0,200", {}, "01 03 00 00 00 79", "01 83 09"},
    {"more states than the port has", "1,YAOXINCMD,1,0,64", {}, "01 01 00 00 00 21", "01 81 0A"},
    {"more counters than the port has", "1,YMCMD,3,0,64", {}, "01 03 00 00 00 12", "01 83 0B"},
    {"an address that nothing has", "1,YCCMD,3,0,4,3,10,4", {}, "01 03 00 05 00 01", "01 83 0C"},
    {"a function that a slave hasn't", "1,YCCMD,3,0,4", {}, "01 14 00", "01 94 01"},
};

TEST(ModbusSlave, PointsAreReadAsRegistersAndCoils) {
  // Every read runs over both kinds of line, each time on a new gateway, so no case sees the
  // points of another.
  for (const bool tcp : {true, false}) {
    for (const auto& reads :
         {std::span<const Read>(kReads), std::span<const Read>(kRefusedReads)}) {
      for (const Read& read : reads) {
        SCOPED_TRACE(std::string(read.what) + (tcp ? ", TCP" : ", serial"));
        Slave slave(read.map, {read.line}, tcp);
        const float analogs[] = {-5, 70000, 1, -2.5, 300, 7};
        // All points are written, the zeroes too. An unread one would turn the answers into
        // exception 6.
        for (int i = 0; i < 32; ++i) {
          slave.setAnalog(i, i < 6 ? analogs[i] : 0);
          slave.setDigital(i, 0);
          slave.setCounter(i, 0);
        }
        for (const int i : {0, 17}) slave.setDigital(i, 1);
        // Of the double points, 2 reads as off and 3 as on. The first ten coils are therefore 01
        // 02: points 0 and 9.
        slave.setDigital(1, 2);
        slave.setDigital(9, 3);
        slave.setCounter(0, 65537);
        slave.setCounter(1, 2);
        slave.setCounter(2, 3);
        EXPECT_EQ(slave.ask(read.request), read.answer);
      }
    }
  }
}

TEST(ModbusSlave, LargeCountersAreWhole) {
  Slave slave("1,YMCMD,3,0,4");
  PI_DEF counter{};
  // Written as integers, past the float that setCounter would take: a float has 24 bits of
  // precision and would turn 123456789 into 123456792. The answer 07 5B CD 15 is the exact number.
  counter.RawValue = 123456789;
  SetPntMsg(0, 0, &counter, PNT_PI, PNT_RAW_VALUE);
  counter.actVal = 123456789;
  SetPntMsg(0, 0, &counter, PNT_PI, PNT_ACT_VALUE);
  EXPECT_EQ(slave.ask("01 03 00 00 00 02"), "01 03 04 07 5B CD 15");
}

// 4997 becomes 49.97 on the way in and has to be 4997 again on the way out, 13 85. The product of
// two floats may fall just short of it, and cutting off the fraction would then give 13 84.
TEST(ModbusSlave, AFactorAndItsReverseLeaveTheValue) {
  Slave slave("1,YCCMD,3,0,1");
  AiTable(*SioParam[0].m_psVelox)[0].fFactor = 0.01f;
  ProvAiTable(*SioParam[1].m_psVelox)[0].fFactor = 100;
  kit::WriteRaw(0, PNT_AI, 0, 4997);
  EXPECT_EQ(slave.ask("01 03 00 00 00 01"), "01 03 02 13 85");
}

// Masters that read whole blocks rely on the points that follow from the first register on.
TEST(ModbusSlave, ARegisterShowsTheSamePointWhicheverReadItIsIn) {
  const struct {
    const char* map;
    const char* analogRegisters;
  } cases[] = {
      {"1,YCCMD,3,0,4,3,4,4", "1"}, {"1,YCCMD,3,0,4,3,4,4", ""}, {"1,YAOXINCMD,3,0,4,3,4,4", ""}};
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.map) + test.analogRegisters);
    // Eight registers of states need 128 digital points; the default would not reach the last
    // ones.
    Slave slave(test.map, {{.analogRegisters = test.analogRegisters}}, true,
                {.analogs = 8, .digitals = 128});
    for (int i = 0; i < 8; ++i) slave.setAnalog(i, static_cast<float>(10 + i));
    for (int i = 0; i < 32; ++i) slave.setDigital(i, i % 3 == 0);
    // Nine characters are address, function and byte count with their spaces. Each register behind
    // them takes six, of which the last is a space.
    const std::string whole = slave.ask("01 03 00 00 00 08").substr(9);
    for (int first = 0; first < 8; ++first) {
      const std::string from = "01 03 00 0" + std::to_string(first) + " 00 01";
      EXPECT_EQ(slave.ask(from).substr(9), whole.substr(static_cast<std::size_t>(6 * first), 5))
          << first;
    }
  }
}

// Of two blocks that don't adjoin, and of two devices. Counters in one register each count every
// register of those before them.
TEST(ModbusSlave, LaterCountersFollowTheRegistersOrTheCounters) {
  const struct {
    const char* registers;
    const char* map;
    // Counter i holds i, so the answer names the counter that was found. With one register each,
    // the block 0 to 1 counts as two counters and register 8 is counter 2; with two registers each
    // it is counter 1. Blocks 0 to 1 and 2 to 3 adjoin and are read as one: register 2 is the
    // second pair, counter 1, and on the second device 4 + 1.
    std::vector<std::pair<std::string, int>> counters;  // where they are read; from 0
  } cases[] = {
      {"", "1,YMCMD,3,0,2,3,8,2", {{"01 03 00 08", 2}, {"02 03 00 00", 4}, {"02 03 00 08", 6}}},
      {"2", "1,YMCMD,3,0,2,3,8,2", {{"01 03 00 08", 2}, {"02 03 00 00", 4}, {"02 03 00 08", 6}}},
      {"1", "1,YMCMD,3,0,2,3,8,2", {{"01 03 00 08", 1}, {"02 03 00 00", 2}, {"02 03 00 08", 3}}},
      {"", "1,YMCMD,3,0,2,3,2,2", {{"01 03 00 02", 1}, {"02 03 00 02", 5}}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.map) + " " + test.registers);
    Slave slave(test.map, {{.address = 1, .counterRegisters = test.registers},
                           {.address = 2, .counterRegisters = test.registers}});
    for (int i = 0; i < 8; ++i) slave.setCounter(i, static_cast<float>(i));
    for (const auto& [address, counter] : test.counters)
      EXPECT_EQ(slave.ask(address + " 00 02").substr(9), Format("00 00 00 %02X", counter))
          << address;
  }
}

// The template has four registers, so address 2 starts at analog point 4. An address that the port
// hasn't gets no answer, not even an exception.
TEST(ModbusSlave, EachAddressIsADeviceWithPointsOfItsOwn) {
  Slave slave("1,YCCMD,3,0,4", {{.address = 1}, {.address = 2}});
  slave.setAnalog(0, 10);
  slave.setAnalog(4, 20);
  EXPECT_EQ(slave.ask("02 03 00 00 00 01"), "02 03 02 00 14");
  EXPECT_EQ(slave.ask("00 03 00 00 00 01"), "00 03 02 00 0A");  // on TCP, the only unit
  EXPECT_EQ(slave.ask("03 03 00 00 00 01"), "");
}

TEST(ModbusSlave, OnTcpRequestsAreCutByTheirLengths) {
  Slave slave("1,YCCMD,3,0,4");
  slave.setAnalog(0, 1);
  slave.setAnalog(1, 2);
  // Transaction 1 reads the first register and transaction 2 the second, so the answers show which
  // of the requests were found. The pieces to be skipped carry 9.
  const std::string first = "00 01 00 00 00 06 01 03 00 00 00 01";
  const std::string second = "00 02 00 00 00 06 01 03 00 01 00 01";
  const std::string one = "00 01 00 00 00 05 01 03 02 00 01",
                    two = "00 02 00 00 00 05 01 03 02 00 02";
  const struct {
    const char* what;
    std::vector<std::string> pieces;
    std::string answers;
  } kCases[] = {
      {"two in one piece", {first + second}, one + " " + two},
      {"one in two pieces", {first.substr(0, 23), first.substr(23)}, one},
      {"one and a half", {first + second.substr(0, 8), second.substr(8)}, one + " " + two},
      {"another unit's between them", {"00 09 00 00 00 06 07 03 00 00 00 01" + second}, two},
      {"an unknown function before it", {"00 09 00 00 00 05 01 2B 0E 01 00" + second}, two},
      {"a write that ends too soon", {"00 09 00 00 00 02 01 10", second}, two},
      {"a length that can't be", {"00 09 00 00 00 FF 01 03 00 00 00 01", second}, two},
      {"another protocol", {"47 45 54 20 2F 20 48 54 54 50 2F 31 2E 31 0D 0A", second}, two},
      {"no registers at all", {"00 09 00 00 00 06 01 03 00 00 00 00", second}, two},
      {"function 7, shorter than any header announces", {"00 09 00 00 00 02 01 07", second}, two},
  };
  for (const auto& one : kCases) {
    SCOPED_TRACE(one.what);
    // The pieces follow each other without a pause, and the port has to cut them by the length in
    // the header alone.
    for (const std::string& piece : one.pieces) slave.receive(piece, 1);
    slave.run(40ms);
    EXPECT_EQ(slave.sent(1), one.answers);
  }
}

TEST(ModbusSlave, OnASerialLineRequestsAreFoundByTheirCheckSums) {
  // One gateway serves all cases, so what a case leaves behind must be gone before the next
  // begins.
  Slave slave("1,YCCMD,3,0,4", {{}}, false);
  slave.setAnalog(0, 1);
  const std::string request = Rtu("01 03 00 00 00 01"), answer = Rtu("01 03 02 00 01");
  const struct {
    const char* what;
    std::vector<std::string> pieces;
    std::string answers;
  } kCases[] = {
      {"two in one piece", {request + request}, answer + " | " + answer},
      {"byte by byte", {"01", "03", request.substr(6)}, answer},
      {"noise before it", {"01 01 10 FF 00" + request}, answer},
      {"a wrong check sum before it", {"01 03 00 00 00 01 00 00" + request}, answer},
      {"a long write that can't be one", {"01 10 00 00 00 01 F6" + request}, answer},
      {"another slave's", {Rtu("02 03 00 00 00 01")}, ""},
      {"no registers at all", {Rtu("01 03 00 00 00 00")}, Rtu("01 03 00")},
      {"none where there are none", {Rtu("01 03 00 09 00 00")}, Rtu("01 83 0C")},
      {"a read from all", {Rtu("00 03 00 00 00 01")}, ""},
  };
  for (const auto& one : kCases) {
    SCOPED_TRACE(one.what);
    for (const std::string& piece : one.pieces) slave.receive(piece, 1);
    slave.run(1100ms);  // a frame that has begun is over after a second
    EXPECT_EQ(slave.sent(1), one.answers);
  }
  // 246 bytes that never come. Masters that don't wait long ask again and again; none of that
  // may be answered later, or switch something.
  slave.receive("01 10 00 00 00 7B F6 00", 1);
  int answered = 0;
  // A turn takes 300 ms, of which ask has 40. The requests come 260, 560, 860 and 1160 ms after
  // the unfinished write: the first three are swallowed with it, and the fourth is answered like
  // the six behind it.
  for (int i = 0; i < 10; ++i) {
    slave.run(260ms);
    answered += !slave.ask("01 03 00 00 00 01").empty();
  }
  EXPECT_EQ(answered, 7);  // three came within the second
}

// --- writes -----------------------------------------------------------------------------

constexpr char kWritable[] =
    "1,YCCMD,3,0,4\r\n"
    "2,YKCMD,5,1,0,100,0,0,1,100,65280,0\r\n"
    ",,5,1,0,101,0,0,1,101,65280,0\r\n"
    "2,YSCMD,6,200,0\r\n,,16,201,0";

// A write as the master sends it, with the answer to the master and the frame that goes on to the
// device. An empty frame means that nothing may leave.
struct Write {
  const char* what;
  const char* request;
  const char* answer;
  const char* toDevice;  // a frame of port 0
};
// The template puts the breakers at coils 100 and 101 and the set points at registers 200 and 201;
// the device has them at 16, 17, 50 and 51. A refused coil is answered as a write with a code in
// the first byte of the value, a refused register write of function 16 with exception 90.
const Write kWrites[] = {
    {"the first breaker closes", "01 05 00 64 FF 00", "01 05 00 64 FF 00", "01 05 00 10 FF 00"},
    {"the second opens", "01 05 00 65 00 00", "01 05 00 65 00 00", "01 05 00 11 00 00"},
    {"as a register", "01 06 00 65 FF 00", "01 06 00 65 FF 00", "01 05 00 11 FF 00"},
    {"a code that it hasn't", "01 05 00 64 12 34", "01 05 00 64 01 34", ""},
    {"a coil that nobody has", "01 05 00 66 FF 00", "01 05 00 66 81 00", ""},
    {"the first set point", "01 06 00 C8 01 2C", "01 06 00 C8 01 2C", "01 06 00 32 01 2C"},
    {"0 is a value, too", "01 06 00 C8 00 00", "01 06 00 C8 00 00", "01 06 00 32 00 00"},
    {"the second, with the other function", "01 10 00 C9 00 01 02 12 34", "01 10 00 C9 00 01",
     "01 06 00 33 12 34"},
    {"four registers, as some masters write them", "01 10 00 C9 00 04 08 12 34 00 00 00 00 00 00",
     "01 10 00 C9 00 04", "01 06 00 33 12 34"},
    {"four that are counted as one", "01 10 00 C9 00 01 08 12 34 00 00 00 00 00 00",
     "01 10 00 C9 00 01", "01 06 00 33 12 34"},
    {"a float isn't a set point", "01 10 00 C9 00 02 04 41 48 00 00", "01 90 03", ""},
    {"a write without a value", "01 10 00 C9 00 00 00", "01 90 03", ""},
    {"registers that nobody has", "01 10 01 00 00 01 02 00 07", "01 90 02", ""},
};

TEST(ModbusSlave, WritesReachTheDeviceBehindThePoint) {
  for (const Write& write : kWrites) {
    SCOPED_TRACE(write.what);
    Slave slave(kWritable);
    // Lets port 0 send what it has of its own and drops it, so that only the write's frame is
    // compared.
    slave.run(40ms);
    slave.sent(0);
    EXPECT_EQ(slave.ask(write.request), write.answer);
    slave.run(100ms);
    const std::string frames = slave.sent(0);
    EXPECT_EQ(frames, *write.toDevice ? Rtu(write.toDevice) : "");
  }
}

// The answer to a written coil is the same as the order.
TEST(ModbusSlave, WhatTheLineGivesBackIsNoOrder) {
  for (const bool givesBack : {false, true}) {
    SCOPED_TRACE(givesBack);
    Slave slave(kWritable, {{}}, false);
    RelayLine relay{slave};
    std::string answers;
    // Runs a second in steps of 10 ms and, if the line repeats, puts each answer back as if the
    // master had sent it. A repeated answer to a coil looks like the order itself and would raise
    // the count of orders.
    const auto hears = [&](const std::string& request) {
      slave.receive(Rtu(request), 1);
      for (int i = 0; i < 100; ++i) {
        relay.run(10ms);
        const std::string answer = slave.sent(1);
        answers += answer;
        if (givesBack) slave.receive(answer, 1);
      }
    };
    for (int round = 1; round <= 2; ++round) {
      // The reading comes first: its answer lets the port learn whether the line gives back what
      // it sends. Its answers are then cleared, as only those to the orders are compared.
      hears("01 03 00 00 00 01");
      answers.clear();
      // Orders 1 and 2 in the first round, 3 and 4 in the second. The same order given twice on
      // purpose must reach the relay both times.
      for (const int orders : {2 * round - 1, 2 * round}) {
        hears("01 05 00 64 FF 00");
        EXPECT_EQ(relay.orders, orders);
      }
      EXPECT_EQ(answers, Rtu("01 05 00 64 FF 00") + Rtu("01 05 00 64 FF 00"));
    }
    // A line that breaks gives nothing back, and the master tries again.
    slave.receive(Rtu("01 05 00 64 FF 00"), 1);
    relay.run(100ms);
    // The fifth order's answer may still be expected back when the line breaks. If that lasted
    // beyond the reopening, the master's next try would be taken for a copy and the count would
    // stay at 5.
    slave.close(1);
    relay.run(100ms);
    slave.open(1);
    slave.sent(1);
    hears("01 05 00 64 FF 00");
    EXPECT_EQ(relay.orders, 6);
  }
}

// Nothing has told yet what the line is like, so the order goes round. Behind a serial server its
// answer has left again before the copy of the reading's comes.
TEST(ModbusSlave, AReadingEndsWhatTheLineRepeats) {
  Slave slave(kWritable, {{}}, false);
  RelayLine relay{slave};
  // Five empty entries delay every answer by five turns, 50 ms, before it comes back.
  std::deque<std::string> comes(5);
  const auto run = [&](int turns) {
    for (; turns > 0; --turns) {
      relay.run(10ms);
      comes.push_back(slave.sent(1));
      slave.receive(comes.front(), 1);
      comes.pop_front();
    }
  };
  slave.receive(Rtu("01 05 00 64 FF 00"), 1);
  run(100);
  slave.receive(Rtu("01 03 00 00 00 01"), 1);
  run(20);
  // The count is taken 200 ms after the reading. A second later it must be the same, or the order
  // is still going round.
  const int orders = relay.orders;
  run(100);
  EXPECT_EQ(relay.orders, orders);
}

// The device's own unit is written, whatever the factor: stored sites rely on it.
TEST(ModbusSlave, ASetPointWithoutItsFactorIsTold) {
  for (const bool scaled : {false, true}) {
    // The log outlives a gateway, so lines from an earlier one would be found as well.
    std::filesystem::remove(FilePath(paths::kRunningLog));
    Slave slave(kWritable, {{}}, true,
                {.analogs = 4,
                 .digitals = 1,
                 .counters = 0,
                 .controls = 0,
                 .setpoints = 0,
                 .points = std::string("1,1,") + (scaled ? "10" : "") + ",4,1,1,,1,AOCTRL,2,1,2"});
    std::string told;
    // Reads up to a NUL, which a text log doesn't hold, and so takes in the whole file. Without a
    // file the text stays empty.
    std::getline(std::ifstream(FilePath(paths::kRunningLog)), told, '\0');
    EXPECT_EQ(told.find("port 2: analog 2 is written without its factor 10") != told.npos, scaled);
    EXPECT_EQ(told.find("analog 3 is written"), told.npos);
  }
}

// An installer counts points, and a template registers.
TEST(ModbusSlave, AnalogsOfTwoRegistersAreCountedAsTheyAreServed) {
  // The template has four registers. At one each they are four points, and two analogs are too
  // few; at two each they are two points, and only a single analog is too few. More than needed
  // isn't told.
  const struct {
    int analogs;
    const char* registers;  // of each
    bool told;
  } cases[] = {{4, "", false}, {2, "", true}, {2, "1", false}, {4, "1", false}, {1, "1", true}};
  for (const auto& c : cases) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const Slave slave(
        "1,YCCMD,3,0,4", {{.analogRegisters = c.registers}}, true,
        {.analogs = c.analogs, .digitals = 0, .counters = 0, .controls = 0, .setpoints = 0});
    std::string told;
    std::getline(std::ifstream(FilePath(paths::kRunningLog)), told, '\0');
    EXPECT_EQ(
        told.find("port 2: its line has " + std::to_string(c.analogs) + " analogs") != told.npos,
        c.told)
        << c.analogs << "," << c.registers << ": " << told;
  }
}

// The steps build on each other, so their order matters. The code in the answer tells the cause:
// 81 for a coil that isn't listed, 82 for one without a forwarding point, and 85 when the device's
// side refuses. Set points are refused with exception 3.
TEST(ModbusSlave, ARefusalSaysWhy) {
  Slave slave(kWritable, {{}}, true, {.controls = 1, .setpoints = 1});
  // The port's one control is the first breaker's; a second coil isn't even listed.
  EXPECT_EQ(slave.ask("01 05 00 65 FF 00"), "01 05 00 65 81 00");
  // The device behind the point can't be switched any more.
  DiTable(*SioParam[0].m_psVelox)[0].CtrlEnable = 0;
  EXPECT_EQ(slave.ask("01 05 00 64 FF 00"), "01 05 00 64 85 00");
  DiTable(*SioParam[0].m_psVelox)[0].CtrlEnable = 1;
  // Somebody else has selected a breaker there.
  EXPECT_EQ(ControlSourcePoint(0, 0, true, 1, {1, 99}), SendResult::kSent);
  EXPECT_EQ(slave.ask("01 05 00 64 FF 00"), "01 05 00 64 85 00");
  // The other's selection lapses within these eleven seconds, after which the same order goes
  // through.
  slave.run(11s);
  EXPECT_EQ(slave.ask("01 05 00 64 FF 00"), "01 05 00 64 FF 00");
  // The line to the device is gone.
  slave.close(0);
  // The refusal must not depend on this flag, so it is tried both ways.
  for (const BYTE bothChannels : {1, 0}) {
    SioParam[0].YkDoubleChannelFlag = bothChannels;
    EXPECT_EQ(slave.ask("01 05 00 64 FF 00"), "01 05 00 64 85 00");
  }
  EXPECT_EQ(slave.ask("01 06 00 C8 00 07"), "01 86 03");
  slave.open(0);
  // The device doesn't answer any more.
  auto& meter = static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo)->devices[0];
  meter.watch.gone = true;
  EXPECT_EQ(slave.ask("01 06 00 C8 00 07"), "01 06 00 C8 00 07");  // nobody has asked it anything
  // The template is changed in a copy that replaces the old one. With a request in it the device
  // is one that is polled, and its silence then counts as a reason to refuse.
  auto polled = std::make_shared<MODBUSTEMPLATE>(*meter.map);
  polled->groups[GROUP_AI].requests.push_back({.function = 3, .address = 0, .count = 1});
  meter.map = polled;
  EXPECT_EQ(slave.ask("01 06 00 C8 00 07"), "01 86 03");
  // No forwarding point carries the control.
  ProvDiTable(*SioParam[1].m_psVelox)[0].CtrlEnable = 0;
  EXPECT_EQ(slave.ask("01 05 00 64 FF 00"), "01 05 00 64 82 00");
  // The set point's analog point takes none.
  AiTable(*SioParam[0].m_psVelox)[0].AoCtrlEnable = 0;
  EXPECT_EQ(slave.ask("01 06 00 C8 00 07"), "01 86 03");
}

TEST(ModbusSlave, TwoDevicesWithTheSameCoilsSwitchTheirOwnBreakers) {
  // Each unit's first control takes the next control of the port, so coil 100 of address 2 is the
  // second breaker, at the device's coil 17.
  Slave slave("1,YKCMD,5,1,0,100,0,0,1,100,65280,0", {{.address = 1}, {.address = 2}});
  slave.run(40ms);
  slave.sent(0);
  EXPECT_EQ(slave.ask("02 05 00 64 FF 00"), "02 05 00 64 FF 00");
  slave.run(100ms);
  EXPECT_EQ(slave.sent(0), Rtu("01 05 00 11 FF 00"));
}

// A device that answers a selection is answered for the same control: numbers count from 1 on
// their way back.
TEST(ModbusSlave, ADevicesAnswerComesBackForTheControlThatWasWritten) {
  Slave slave(kWritable);
  slave.ask("01 05 00 65 FF 00");
  // Takes the order that the write has left pending and returns it as the answer to a selection,
  // step 1. The second breaker must come back as coil 101, 00 65.
  PROV_YKYT_DEF selection = SioParam[0].m_psVelox->ProvYkYtMsg;
  selection.m_iYkYtStep = 1;
  EXPECT_TRUE(GiveControl(0, selection));
  slave.run(40ms);
  EXPECT_EQ(slave.sent(1), Tcp("01 05 00 65 80 00"));
}

TEST(ModbusSlave, ControlsMayBeWrittenAsRegisters) {
  // Function 16 writes a code here, 1 to open and 2 to close. The device behind still gets its own
  // form, a coil with FF 00.
  const std::string map = "2,YKCMD,16,1,0,100,1,0,1,100,2,0\r\n,,16,1,0,101,1,0,1,101,2,0";
  for (const char* model : {"", "zhongye"}) {
    Slave slave(map, {{.model = model}});
    slave.run(40ms);
    slave.sent(0);
    // The answer names the code, or the number of registers.
    EXPECT_EQ(slave.ask("01 10 00 65 00 01 02 00 02"),
              *model ? "01 10 00 65 00 01" : "01 10 00 65 00 02");
    slave.run(100ms);
    EXPECT_EQ(slave.sent(0), Rtu("01 05 00 11 FF 00"));
    // 3 is neither code. The answer repeats the write with 01 in place of the high byte of the
    // register count.
    EXPECT_EQ(slave.ask("01 10 00 65 00 01 02 00 03"), "01 10 00 65 01 01 02 00 03");
  }
}

// Whatever the port's first control is written with.
TEST(ModbusSlave, EachUnitsControlsHaveTheirOwnFunctionCode) {
  for (const bool registersFirst : {false, true}) {
    const std::string coil = "1,YKCMD,5,1,0,100,0,0,1,100,65280,0";
    const std::string registers = "1,YKCMD,16,1,0,100,1,0,1,100,2,0";
    const SlaveLine first{.address = 1}, second{.address = 2, .file = "second"};
    // Built by hand because each unit needs a template file of its own, and Slave writes just one.
    PortBench port({BenchPort{.protocol = "MODBUS", .settings = MasterLine{}.with({{}})},
                    BenchPort{.protocol = "MODBUS",
                              .settings = "0,0,ad,1,0,180,30,0,0,2," + first.text() + "," +
                                          second.text() + ",end",
                              .forwarding = true,
                              .checkTime = 1}},
                   {{"inf/meter.inf", kBreakers},
                    {"inf/map.inf", registersFirst ? registers : coil},
                    {"inf/second.inf", registersFirst ? coil : registers}});
    const auto ask = [&](const std::string& request) {
      port.receive(Rtu(request), 1);
      port.run(40ms);
      return port.sent(1);
    };
    port.run(40ms);
    port.sent(0);
    // The unit with function 16 comes first or second. Its control is accordingly the first
    // breaker, coil 16, or the second, coil 17.
    EXPECT_EQ(ask(registersFirst ? "01 10 00 64 00 01 02 00 02" : "02 10 00 64 00 01 02 00 02"),
              Rtu(registersFirst ? "01 10 00 64 00 02" : "02 10 00 64 00 02"));
    port.run(100ms);
    EXPECT_EQ(port.sent(0), Rtu(registersFirst ? "01 05 00 10 FF 00" : "01 05 00 11 FF 00"));
    // What is no control is the clock.
    EXPECT_EQ(ask("02 10 00 3C 00 04 08 14 18 03 0F 0A 1E 75 30"), Rtu("02 10 00 3C 00 04"));
  }
}

TEST(ModbusSlave, TheMasterSetsTheClock) {
  const std::string map = "1,YCCMD,3,0,4";
  const std::string clock = " 10 00 3C 00 04 08 14 18 03 0F 0A 1E 75 30";  // 2024-03-15 10:30:30
  // Seconds within the month. Year and month are left out, so only day and time are compared.
  const auto seconds = [] {
    DAY_TIME now{};
    GetLocalTimeEx(&now);
    return ((now.Day * 24 + now.Hour) * 60 + now.Min) * 60 + now.Sec;
  };
  // The bytes 14 18 03 0F 0A 1E stand for 20, 24, 3, 15, 10 and 30; 75 30 is 30000 ms, the second
  // 30.
  constexpr int kSet = ((15 * 24 + 10) * 60 + 30) * 60 + 30;
  for (const bool tcp : {true, false}) {
    Slave slave(map, {{}}, tcp, {.checkTime = 1});
    EXPECT_EQ(slave.ask("01" + clock), "01 10 00 3C 00 04");
    EXPECT_NEAR(seconds(), kSet, 1);
  }
  {
    Slave slave(map, {{}}, false, {.checkTime = 1});
    EXPECT_EQ(slave.ask("00" + clock), "");  // to all: set, not answered
    EXPECT_NEAR(seconds(), kSet, 1);
  }
  {
    Slave slave(map, {{}}, true, {.checkTime = 1});
    EXPECT_EQ(slave.ask("01 10 00 3C 00 04 08 14 18 0D 0F 0A 1E 75 30"), "01 90 03");  // month 13
    EXPECT_GT(std::abs(seconds() - kSet), 3600);
  }
  // A port that takes no time from its master refuses it, or tells its own.
  EXPECT_EQ(Slave(map).ask("01" + clock), "01 90 03");
  Slave slave(map + "\r\n1,CHKTIMECMD,16,60,4");
  // These 23 characters end with year and month. The day and the time behind them depend on when
  // the answer is made.
  EXPECT_EQ(slave.ask("01" + clock).substr(0, 23), "01 10 00 3C 08 14 18 03");
  EXPECT_GT(std::abs(seconds() - kSet), 3600);
}

// The times that are set have no summer time.
TEST(ModbusSlave, TheClockIsSetInSummerToo) {
  // Central European time with summer time from the end of March to the end of October, so the
  // fifteenth of July lies within it.
  setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
  tzset();
  Slave slave("1,YCCMD,3,0,4", {{}}, true, {.checkTime = 1});
  EXPECT_EQ(slave.ask("01 10 00 3C 00 04 08 14 18 07 0F 0A 1E 75 30"), "01 10 00 3C 00 04");
  unsetenv("TZ");
  tzset();
}

TEST(ModbusSlave, AMasterHearsWhetherEventsWait) {
  Slave slave("1,YCCMD,3,0,4", {{}}, false);
  EXPECT_EQ(slave.ask("01 07"), "01 07 00");
  SOE_DEF event{};
  event.iPntNo = 300;
  event.bStatus = 1;
  // In the answer, 01 2C is point 300. Weekday 5 and day 15 share a byte, 5 * 32 + 15 = AF, and 30
  // seconds with 250 ms become 76 2A, 30250.
  event.SoeTime = {2024, 3, 15, 5, 15, 10, 30, 30, 0, 250};
  ProvWriteSoeData(1, &event);
  EXPECT_EQ(slave.ask("01 07"), "01 07 01");

  const std::vector<BYTE> frame = FromHex("01 03 00 00 00 08");
  auto& port = *static_cast<MODBUSPORTPARAM*>(SioParam[1].ExtInfo);
  // Called directly with port 1 and the master's frame, since the waiting event is fetched by this
  // function and not by an ordinary read.
  ProvModbuSoeDataProcess({1, port, 0, frame, 0});
  slave.run(40ms);
  EXPECT_EQ(slave.sent(1), Rtu("01 03 10 00 00 00 01 01 2C 00 00 14 18 03 AF 0A 1E 76 2A"));
}

// --- the gateway's own inputs and outputs -----------------------------------------------

struct LocalIo {
  // An input or output is a small file whose first character is its state; the numbers of them are
  // files, too.
  void set(const std::string& name, const std::string& text) const {
    const std::string path = FilePath(("/var/run/" + name).c_str());
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path) << text;
  }
  char get(const std::string& name) const {
    return static_cast<char>(std::ifstream(FilePath(("/var/run/" + name).c_str())).get());
  }
};

TEST(ModbusSlave, ServesTheGatewaysInputsAndOutputs) {
  Slave slave("2,YKCMD,5,1,0,0,0,0,1,0,65280,500\r\n,,5,1,0,1,0,0,1,1,65280,0",
              {{.model = "qm7310clite"}});
  EXPECT_EQ(slave.ask("01 01 00 64 00 01"), "01 81 09");  // there are none
  EXPECT_EQ(slave.ask("01 05 00 00 FF 00"), "01 05 00 00 82 00");
  const LocalIo io;
  // Ten inputs, of which the first and the last are on, so that the answer needs a second byte: 01
  // 02. The single output starts as off.
  io.set("di_number", "10");
  io.set("do_number", "1");
  for (int i = 1; i <= 10; ++i) io.set("di" + std::to_string(i), i == 1 || i == 10 ? "1" : "0");
  io.set("do1", "0");
  EXPECT_EQ(slave.ask("01 01 00 64 00 02"), "01 01 02 01 00");
  EXPECT_EQ(slave.ask("01 01 01 2C 00 0A"), "01 01 02 01 02");
  EXPECT_EQ(slave.ask("01 01 00 96 00 01"), "01 81 09");

  EXPECT_EQ(slave.ask("01 05 00 01 FF 00"), "01 05 00 01 82 00");  // no second output
  EXPECT_EQ(slave.ask("01 05 00 00 FF 00"), "01 05 00 00 FF 00");
  EXPECT_EQ(slave.ask("01 01 00 C8 00 01"), "01 01 01 01");
  slave.close(1);  // the pulse ends without its master
  // The template gives the first output a pulse of 500 ms. The two requests since it began took
  // 80, so it is still on at 480 and off at 580.
  slave.run(400ms);
  EXPECT_EQ(io.get("do1"), '1');
  slave.run(100ms);
  EXPECT_EQ(io.get("do1"), '0');
}

// --- sent unasked -----------------------------------------------------------------------

TEST(ModbusSlave, AMimicBoardIsToldSumsOfPoints) {
  Slave slave("1,YCCMD,16,11,1,16,12,1,16,13,1\r\n1,SETTING,2,1,1",
              {{.address = 5, .model = "moniping"}}, false);
  slave.setAnalog(0, 12);
  slave.setAnalog(1, 0.345F);
  slave.setAnalog(2, -3.25F);
  slave.setAnalog(3, 7);
  slave.run(70ms);
  slave.sent(1);
  slave.run(30ms);
  // Each value is its register number, a byte with the decimals, and two bytes of digits. 12 and
  // 0.345 add up to 12.34, 0B 02 04 D2; -3.25 is -325 with the top bit set beside the decimals, 0C
  // 82 FE BB; 7 needs no decimals.
  EXPECT_EQ(slave.sent(1), Rtu("05 10 00 01 00 07 0E 00 07 0B 02 04 D2 0C 82 FE BB 0D 00 00 07"));
}

TEST(ModbusSlave, AMimicBoardIsToldNoZeroesAfterAChangeOverOfFrontEnds) {
  Slave slave("1,YCCMD,16,11,1\r\n1,SETTING,1,1", {{.address = 5, .model = "moniping"}}, false);
  slave.setAnalog(0, 12);
  // Sending goes to the other unit and back. The old 12 no longer counts then, and the board is
  // told nothing until the point has been read anew.
  for (const int sender : {0, 1, 0}) {
    for (const int unit : {0, 1}) DsDedurizuvu.FendMsg.SendTxdDataFlag[unit] = unit == sender;
    slave.run(100ms);
    slave.sent(1);
  }
  slave.run(1s);
  EXPECT_EQ(slave.sent(1), "");
  slave.setAnalog(0, 12);
  slave.run(100ms);
  EXPECT_NE(slave.sent(1), "");
}

TEST(ModbusSlave, AllPointsAreSentToAKdlian) {
  Slave slave("1,YCCMD,3,0,4", {{}}, false);
  slave.setAnalog(1, 0x1234);
  slave.setDigital(9, 1);
  slave.run(30ms);
  auto& port = *static_cast<MODBUSPORTPARAM*>(SioParam[1].ExtInfo);
  // Successive calls take turns: the first sends the analog values and the next one the digital
  // states.
  const auto pushed = [&] {
    ProvMakeModbusKDLIANCommand(1, port, 1, 0);
    slave.run(600ms);
    return slave.sent(1);
  };
  // F0 is 240 bytes for 120 values, low byte first, so 0x1234 leaves as 34 12. Points that have no
  // value are sent as 0.
  std::string analogs = "01 03 F0 00 00 34 12";
  for (int i = 2; i < 120; ++i) analogs += " 00 00";
  EXPECT_EQ(pushed(), Rtu(analogs));
  // Digital point 9 is bit 1 of the second byte, 02, among fourteen bytes of states.
  EXPECT_EQ(pushed(), Rtu("01 02 0E 00 02 00 00 00 00 00 00 00 00 00 00 00 00"));
}

}  // namespace
