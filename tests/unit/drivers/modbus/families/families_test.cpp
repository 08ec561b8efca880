// Every model that a site may name, on the bench.
#include "drivers/modbus/families/families.h"

#include <functional>
#include <numeric>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/modbus.h"
#include "unit/drivers/modbus/line.h"

namespace {

using Frame = std::vector<BYTE>;

// Two registers of values at 0, one of states at 16 and four of counters at 32, with a name for
// each of the 16 bits. Models that need other numbers bring a template of their own in kOdd.
constexpr char kMeter[] =
    "1,YCCMD,3,0,2\r\n"
    "1,YAOXINCMD,3,16,1\r\n"
    "1,YMCMD,3,32,4\r\n"
    "16,YX,1,160,1,,,16\r\n";

// Rtu works on text, so the bytes go there and back to get their check sum appended. What must not
// be covered by it has to be added afterwards.
Frame Checked(Frame frame) {
  const std::string hex = Rtu(ToHex(frame.data(), frame.size()));
  return FromHex(hex);
}

// A device whose registers are full of ones: in every byte order and width, its first analog
// value is 257 and its first digital state is on.
Frame Answer(const Frame& request, int registers) {
  // Writes are confirmed with the first six bytes of the request: address, function, register, and
  // the value or the count.
  if (request[1] == 6 || request[1] == 16) return Checked({request.begin(), request.begin() + 6});
  Frame reply{request[0], request[1], static_cast<BYTE>(2 * registers)};
  reply.insert(reply.end(), 2 * registers, 1);
  return Checked(reply);
}

// What differs from that: the template, the values that the family brings, and its replies.
struct Odd {
  std::string model;
  // Which kinds of points must arrive: a for analogs, d for digitals, p for counters. A kind that
  // isn't listed is checked too, and must still be 0.
  std::string values = "adp";
  std::string meter = kMeter;
  // Gets the request and the number of registers it asked for. A plain function pointer is enough,
  // as the lambdas in the table capture nothing.
  Frame (*answer)(const Frame& request, int registers) = Answer;
  float value = 257;
};

// The reply for states that are read as bits: a byte count of 1 and one byte, of which the first
// bit is set.
Frame OneByte(const Frame& request, int) { return Checked({request[0], request[1], 1, 1}); }

// All three requests get the same count. With 20 registers the ranges from 0, 16 and 32 overlap,
// which doesn't matter here, since Answer never looks at the register.
std::string Asking(int registers) {
  const std::string n = std::to_string(registers);
  return "1,YCCMD,3,0," + n + "\r\n1,YAOXINCMD,3,16," + n + "\r\n1,YMCMD,3,32," + n +
         "\r\n16,YX,1,160,1,,,16\r\n";
}

// Relays whose templates name the first state by its register and its bit.
std::string Naming(const char* point) {
  // The template differs from kMeter in two ways: the states take two registers, and one single
  // point is named, by the text that is passed in.
  return std::string("1,YCCMD,3,0,2\r\n1,YAOXINCMD,3,16,2\r\n1,YMCMD,3,32,4\r\n1,YX,1,") + point;
}
// 30017 and 16 name the same register, the first one that YAOXINCMD asks for: 30017 is counted
// from 30001. Both strings must stand before kOdd, which copies them while the file's globals are
// being set up in order.
const std::string kP14x = Naming("30017,1"), kP12x = Naming("16,0,1");

// A model that isn't listed here is tested with the defaults of Odd. A new model therefore needs
// an entry only if its template, its replies or its first value differ.
const Odd kOdd[] = {
    {"sel551", "adp", Naming("16,0")},
    {"alstomp143", "adp", kP14x},
    {"alstomp14x", "adp", kP14x},
    {"alstomp54x", "adp", kP14x},
    {"alstomp24x", "adp", kP14x},
    {"alstomp14x-46u", "adp", kP14x},
    {"alstomp44x-70j", "adp", kP14x},
    {"alstomp127", "adp", kP12x},
    {"alstomp12y", "adp", kP12x},
    {"alstomp127cn", "adp", kP12x},
    {"alstomp12x", "adp", kP12x},
    {"alstomp92x", "adp", kP12x},
    {"alstomp52x", "adp", kP12x},
    {"p127v15", "adp", kP12x},
    // Their replies only show that they are there.
    {"dpm400", ""},
    {"scd2000", ""},
    {"wxh7c", ""},
    {"digipro", ""},
    {"bjyikong", ""},
    {"taitandcsys", ""},
    {"gelps", ""},
    {"sel701", ""},
    {"kzq5000a", "d", "1,YAOXINCMD,1,16,8\r\n8,YX,1,160,1,,,8\r\n", OneByte},
    {"pc104g", "ad", "1,YCCMD,3,0,6\r\n8,YX,1,160,1,,,8\r\n"},
    {"nyd_ssd", "ad", kMeter,
     [](const Frame& request, int) {
       // Always three bytes of data, however many registers were asked for, and its first value is
       // 1 instead of 257.
       return Checked({request[0], 3, 3, 0x7F, 1, 1});
     },
     1},
    // Only their values are read.
    {"pa194i_9k1", "a"},
    {"pz194u_2k4", "a"},
    {"sdl61a", "a"},
    {"fmdx", "a", "1,YCCMD,3,0,9\r\n1,YX,1,257,1\r\n"},
    {"jx_wenkong", "adp", kMeter, Answer, -38.9f},
    {"siemens_led", "d"},
    {"kbt-pvx", "adp", kMeter,
     [](const Frame& request, int registers) {
       // The data follows the function at once, without a byte count.
       Frame reply{request[0], request[1]};
       reply.insert(reply.end(), 2 * registers, 1);
       return Checked(reply);
     }},
    {"rs301", "adp", Asking(2)},
    {"sf6_cg8000", "adp", Asking(20), Answer, 2.57f},
    {"kzx95i", "adp", Asking(8)},
    {"qm7150_io", "ad"},
    {"siemens_jufang", "ad"},
    // Frames of their own.
    {"top9xxx_h", "adp", kMeter,
     [](const Frame& request, int registers) {
       // The length covers the four bytes behind it and the data, and two bytes of the request are
       // repeated in front of the data.
       Frame body{131, static_cast<BYTE>(4 + 2 * registers), 1, 0, request[6], request[7]};
       body.insert(body.end(), 2 * registers, 1);
       body = Checked(body);
       // The two leading bytes are put in after the check sum was made, because it doesn't cover
       // them.
       body.insert(body.begin(), {0x25, 0xF8});
       return body;
     }},
    {"znck", "adp", kMeter,
     [](const Frame& request, int registers) {
       Frame reply{'~', static_cast<BYTE>(2 + 2 * registers), request[2], request[3]};
       reply.insert(reply.end(), 2 * registers, 1);
       return Checked(reply);
     }},
};

// Goes through the whole table of models, so a new one is tested without a change here, except for
// the count in the next line. Each model gets the same three kinds of requests and one answer to
// each frame that asks for something.
TEST(ModbusFamilies, EveryModelIsPolledAndDeliversItsValues) {
  EXPECT_EQ(gDevType.size(), 168u);
  for (const DEVTYPE& type : gDevType) {
    const std::string model(type.m_pDevType);
    SCOPED_TRACE(model);
    const auto* const odd = std::ranges::find(kOdd, model, &Odd::model);
    const Odd test = odd != std::end(kOdd) ? *odd : Odd{model};
    Master line(test.meter, {{.model = model}}, {.sequence = "adp"});
    ASSERT_EQ(line.port().devices.size(), 1u);
    for (int i = 0; i < 24; ++i) {
      const Frame request = FromHex(line.request());
      // Less than three bytes can't be a request. Nothing is answered, but the frame uses up one
      // of the 24 turns.
      if (request.size() < 3) continue;  // wakes the line up
      const auto& pending = line.port().pending;
      // The pending request tells how many registers the reply needs. Groups beyond those of the
      // template have no entry to look up and are left at null.
      const kit::Request* asked =
          pending.group < kTemplateGroups
              ? line.port().devices[0].map->groups[pending.group].at(pending.index)
              : nullptr;
      // Parameters that no template lists are one register.
      const bool one = request.size() == 8 && request[4] == 0 && request[5] == 1;
      line.receive(test.answer(request, one || asked == nullptr ? 1 : asked->count));
    }
    const auto delivers = [&](char kind) { return test.values.find(kind) != std::string::npos; };
    EXPECT_EQ(line.digital(kStatusPoint), 1);
    // A kind that the model doesn't deliver must stay untouched, so replies that are read the
    // wrong way are noticed too.
    EXPECT_FLOAT_EQ(line.analog(0), delivers('a') ? test.value : 0);
    EXPECT_EQ(line.digital(0), delivers('d') ? 1 : 0);
    EXPECT_EQ(line.pi(0).PiState, delivers('p') ? 1 : 0);
  }
}

// On a line so long that a round takes more than the time in which a value has to come again.
TEST(ModbusFamilies, WhatWakesTheLineUpIsNobodysRequest) {
  constexpr int kRelays = 40;
  std::vector<MeterLine> relays;
  for (int address = 1; address <= kRelays; ++address)
    relays.push_back({.address = address, .model = "top9xxx_h"});
  Master line("1,YCCMD,3,0,1", relays, {.sequence = "a"}, {.analogs = kRelays});
  const auto answer = std::ranges::find(kOdd, "top9xxx_h", &Odd::model)->answer;
  // Two rounds of 40 relays with two frames each: one that wakes the line up and one that asks.
  for (int frames = 0; frames < 2 * 2 * kRelays; ++frames) {
    const Frame request = FromHex(line.request());
    // The first two frames belong to the first relay. From then on its value has been read and
    // must remain valid.
    if (frames > 1) {
      ASSERT_EQ(line.ai(0).AiState, 1) << frames;
    }
    if (request[0] == 0xFF) continue;
    // The late reply is what makes the round long: 40 * 0.8 s are 32 s for the replies alone.
    line.run(800ms);
    line.receive(answer(request, 1));
  }
}

TEST(ModbusFamilies, EventsOfATop9RelayReachTheirPoints) {
  Master line("1,SOECMD,131,0,4\r\n1,YAOXINCMD,131,8,8", {{.model = "top9xxx_h"}},
              {.sequence = "e"});
  while (line.request().starts_with("FF")) {  // wakes the line up
  }
  // The two leading bytes stand outside Rtu, as its check sum doesn't cover them. The last two
  // bytes before the sum, 01 F4, are the 500 ms expected below.
  line.receive("25 F8 " + Rtu("83 0C 01 00 01 00 03 10 65 E1 8A 40 01 F4"));
  EXPECT_EQ(line.di(2).SoeTime[1].mSec, 500);
}

TEST(ModbusFamilies, SomeHaveLayoutsOfTheirOwn) {
  const struct {
    const char* model;
    const char* meter;
    const char* reply;
    // The point, counted from 0, and its value. For "jx_wenkong" the high byte less 40 gives the
    // degrees and the low byte the tenths: 41 05 is 65 - 40 + 0.5 = 25.5, and 1E 09 is 30 - 40 +
    // 0.9 = -9.1.
    std::vector<std::pair<int, float>> values;
    std::string states;
  } cases[] = {
      {"pc104g",
       "1,YCCMD,3,0,6\r\n8,YX,1,160,1,,,8",
       "01 03 0C 00 01 00 02 00 03 00 04 00 05 81 00",
       {{0, 1}, {4, 5}},
       "10000001"},
      // Marks stand in the second half of the port's 32 values.
      {"ptms_01",
       "1,YCCMD,3,0,2\r\n2,AIREG,1,2",
       "01 03 04 07 20 08 00",
       {{0, 7}, {1, 8}, {16, 1}, {17, 0}},
       ""},
      {"eps", "1,YCCMD,3,0,3", "01 03 06 00 25 01 00 00 07", {{0, 256}, {1, 7}}, "1010010"},
      {"jx_wenkong", "1,YCCMD,3,0,2", "01 03 04 41 05 1E 09", {{0, 25.5f}, {1, -9.1f}}, ""},
      {"siemens_m", "1,SIEMENSCMD,3,0,3", "01 03 06 00 01 00 00 02 00", {}, "1010"},
      {"siemens_m", "1,SIEMENSCMD,3,0,4,1", "01 03 08 00 00 00 00 00 01 00 00", {}, "0100"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + test.meter);
    Master line(test.meter, {{.model = test.model}}, {.sequence = "ad"});
    // The request has to be out before its reply is put on the line.
    line.request();
    line.receive(Rtu(test.reply));
    for (const auto& [point, value] : test.values) EXPECT_FLOAT_EQ(line.analog(point), value);
    std::string states;
    // States are compared from the lowest bit on: 25h of "eps" reads 1010010. For "siemens_m" a
    // register is one state, but with type 1 two registers are, so the third register is the
    // second state.
    for (std::size_t i = 0; i < test.states.size(); ++i)
      states += line.digital(static_cast<int>(i)) ? '1' : '0';
    EXPECT_EQ(states, test.states);
  }
}

// Function 160, value 7, number 5 of type 1, on 2026-03-05 from 06:05:00 to 06:06:00, and from
// 06:07:09 to 06:08:00.
TEST(ModbusFamilies, RecordsOfAnFmdxAreValuesAndEvents) {
  // The 18 registers hold two records of nine: function, value, number and type, then the time of
  // the beginning and that of the end. The events are named from number 4 on, so number 5 is point
  // 1.
  Master line("1,YCCMD,3,0,18\r\n8,YX,1,160,4,,,8", {{.model = "fmdx", .eventsAreStates = true}},
              {.sequence = "a"});
  const std::string records =
      "01 03 24 00 A0 00 07 05 01 1A 03 05 06 05 00 1A 03 05 06 06 00"
      " 00 A0 00 07 05 01 1A 03 05 06 07 09 1A 03 05 06 08 00";
  line.exchange("01 03 00 00 00 12", records);
  EXPECT_EQ(line.analog(1), 7);
  // Index 1 holds the time of coming and index 0 that of going. Both are taken from the later
  // record, the last one in the reply.
  EXPECT_EQ(line.di(1).SoeTime[1].Sec, 9);
  EXPECT_EQ(line.di(1).SoeTime[0].Min, 8);
  // The record has an end, so the state is off again.
  EXPECT_EQ(line.digital(1), 0);
  // Switched on by hand, so that a repeated record that was taken for a new event would show by
  // switching it off.
  kit::WriteState(0, 1, 1);
  line.exchange("01 03 00 00 00 12", records);  // once more: no news
  EXPECT_EQ(line.digital(1), 1);
  const std::string none = Readout("01 03 00 00 00 12", "");
  // Many polls without a record, long enough for a value that isn't renewed to become invalid.
  for (int i = 0; i < 2000; ++i) line.exchange("01 03 00 00 00 12", none);
  EXPECT_TRUE(kit::IsValid(0, PNT_AI, 1)) << "no record is no news either";
}

TEST(ModbusFamilies, ADataLoggerTellsItsRecordsFirst) {
  // Function 48 is 30h in the frames. The two packets of the template are asked for first, in
  // their order, and the ordinary values follow after them.
  Master line("1,YCCMD,3,0,1\r\n1,DATAPACKET,48,1,100,0,4,48,2,100,0,4", {{.model = "dts9002"}},
              {.sequence = "a"});
  const std::string packet = "01 30 00 00 00 00 02 AA BB";
  line.exchange("01 30 01 00 00 00 04", packet);
  line.exchange("01 30 02 00 00 00 04", packet);
  line.exchange("01 03 00 00 00 01", "01 03 02 00 07");
  EXPECT_EQ(line.analog(0), 7);
}

TEST(ModbusFamilies, EachZhongyeHearsAHeartbeatThatChanges) {
  // Two devices, so that a state shared between them would show. The third element of the beats is
  // needed because they are indexed by address, 1 and 2.
  Master line("1,YCCMD,3,0,1", {{.model = "zhongye"}, {.address = 2, .model = "zhongye"}},
              {.sequence = "a"});
  SetIec61850servercommid(0);
  // Brings the beats close together; the loop below waits for three from each device.
  for (MODBUSDEVDEF& device : line.port().devices) device.m_iHeartCommandDurationTime = 1;
  std::string beats[3];
  while (beats[1].size() < 9 || beats[2].size() < 9) {
    const std::string frame = line.request();
    ASSERT_NE(frame, "");
    const Frame request = FromHex(frame);
    // Recognizes a write of one register at 1 whose high byte is 0, right behind the two digits of
    // the address. The text up to there has 2 + 22 = 24 characters, so the low byte and its blank
    // are the next three.
    if (frame.find(" 10 00 01 00 01 02 00 ") == 2) beats[request[0]] += frame.substr(24, 3);
    line.receive(Answer(request, 1));
  }
  // Each device changes between 00 and 80 on its own. With one common state and the devices taking
  // turns, each would hear the same value again and again.
  EXPECT_EQ(beats[1], "00 80 00 ");
  EXPECT_EQ(beats[2], "00 80 00 ");
}

// For "emu10" and "pm130" two bytes form a register with the high byte first, so 05 00 sets points
// 8 and 10. The others take the first byte first and set 0 and 2. A single byte is read alike by
// all four.
TEST(ModbusFamilies, SomeReadBitsAsRegisters) {
  const struct {
    const char* model;
    const char* reply;
    const char* states;
  } cases[] = {
      {"standard", "01 02 02 05 00", "1010000000"}, {"d3_pro", "01 02 02 05 00", "1010000000"},
      {"emu10", "01 02 02 05 00", "0000000010"},    {"pm130", "01 02 02 05 00", "0000000010"},
      {"emu10", "01 02 01 05", "10100000"},         {"pm130", "01 02 01 05", "10100000"}};
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + test.reply);
    const std::string states = test.states;
    const std::string count = std::to_string(states.size() > 8 ? 16 : 8);
    Master line("1,YAOXINCMD,2,16," + count, {{.model = test.model}}, {.sequence = "d"});
    line.request();
    line.receive(Rtu(test.reply));
    std::string read;
    for (std::size_t i = 0; i < states.size(); ++i)
      read += line.digital(static_cast<int>(i)) ? '1' : '0';
    EXPECT_EQ(read, states);
  }
}

// --- clocks -----------------------------------------------------------------------------

TEST(ModbusFamilies, ClocksAreSetInTheirOwnLayouts) {
  const struct {
    const char* model;
    const char* registers;  // of CHKTIMECMD
    // Empty where nothing may leave, as for a function that the model's clock doesn't take.
    std::string frame;
  } cases[] = {
      // Thursday, 2026-03-05 06:07:09.250
      {"standard", "16,100,4", "01 10 00 64 00 04 08 07 EA 03 05 06 07 00 FA"},
      {"epm5800m", "16,100,6", "01 10 00 64 00 06 0C 07 EA 00 03 00 05 00 06 00 07 00 09"},
      {"epm5800m", "16,100,7", "01 10 00 64 00 07 0E 07 EA 00 03 00 05 00 06 00 07 00 09 00 00"},
      {"ge469", "16,100,2,16,200,2", "01 10 00 64 00 02 04 03 05 07 EA"},
      {"ge750", "16,100,4", "01 10 00 64 00 04 08 06 07 24 22 03 05 07 EA"},
      {"skk", "", "01 10 06 26 03 05 06 07 09"},
      {"3ae", "16,100,3", "01 10 00 64 00 03 06 05 03 26 06 07 09"},
      {"siemens_m", "16,100,4", "01 10 00 64 00 04 08 24 22 06 07 03 05 00 7E"},
      {"asr240", "16,100,4", "01 10 00 64 00 04 08 00 00 00 C0 51 CB C3 C2"},
      {"powersa_m", "16,100,4", "01 10 00 64 00 04 08 00 00 00 C0 51 CB C3 C2"},
      {"bye550", "16,100,6", "01 10 00 64 00 06 0C 07 EA 00 03 00 05 00 06 00 07 00 09"},
      {"dgt801", "", "01 10 00 00 00 06 0C 20 26 00 03 00 05 00 06 00 07 00 09"},
      {"dvp364", "16,100,4", "01 10 00 64 00 04 08 00 1A 03 05 06 07 24 22"},
      {"gr100", "16,100,7", "01 10 00 64 00 07 0E 00 1A 00 03 00 05 00 06 00 07 00 09 00 FA"},
      {"gr100", "6,100,7", ""},
      {"kldx_d10", "4,100,1", "01 04 EA 03 05 06 07 09"},
      {"kldx_d10", "16,100,1", ""},
      {"lcm39", "", "01 10 00 0E 00 03 06 26 03 05 06 07 09"},
      {"lcm9000", "", "01 10 00 09 00 03 06 26 03 05 06 07 09"},
      {"lm500f", "16,100,3", "01 10 00 64 00 03 06 1A 03 05 06 07 09"},
      {"mfc2000", "16,100,5", "01 10 00 64 00 05 0A 07 EA 03 05 06 07 00 09 00 FA"},
      {"nd8000", "16,100,4", "01 10 00 64 00 04 08 00 FA 07 06 05 03 00 1A"},
      {"pmc_518d", "16,100,4", "01 10 00 64 00 04 08 1A 03 05 06 07 09 00 FA"},
      {"pmc_530", "16,100,4", "01 10 00 64 00 07 07 1A 03 05 06 07 09 FA"},
      {"pmk510", "16,100,3", "01 10 00 64 00 03 06 26 03 05 06 07 09"},
      {"psm_e20", "16,100,4", "01 10 00 64 00 04 08 07 EA 03 05 06 07 24 22"},
      {"rcd650", "16,100,7", "01 10 00 64 00 07 0E 07 EA 00 03 00 05 00 06 00 07 00 09 00 FA"},
      {"simeas_p", "16,100,4", "01 10 00 64 00 04 08 24 22 06 07 03 05 00 7E"},
      {"st48_c", "16,100,3", "01 10 00 64 00 03 06 1A 03 05 06 07 09"},
      {"sys32", "", "01 46 02 26 03 05 06 07 09 01"},
      {"tpm310", "16,100,6", "01 10 00 64 00 06 0C 07 EA 00 03 00 05 00 06 00 07 00 09"},
      {"hkdx", "4,100,1", "01 04 1A 03 05 06 07 09"},
      // To all, with the low half of the address 0.
      {"apq9100", "16,100,6", "00 10 00 64 00 06 0C 00 1A 00 03 00 05 00 06 00 07 00 09"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::string(test.model) + " " + test.registers);
    const std::string registers =
        *test.registers ? std::string("1,CHKTIMECMD,") + test.registers : "";
    Master line(registers, {{.model = test.model}}, {}, {.checkTime = 2});
    // Marks the device as present without a poll, so that the clock frame is the first request on
    // the line.
    line.port().devices[0].watch.answered(TimeEx2());
    // The clock is set before the frame is ordered, because the frame carries the time.
    SetTestClock(kClock);
    ModbusSendSystemTime(0);
    EXPECT_EQ(line.request(), test.frame.empty() ? "" : Rtu(test.frame));
  }
}

// Frames wait for each other, and for neighbours that don't answer.
TEST(ModbusFamilies, ClockFramesTellTheTimeAtWhichTheyLeave) {
  const struct {
    const char* model;
    std::size_t at;  // the second's byte, of the frame in hex
    // 10 for a model that writes decimal digits into the byte: its 12h means 12 seconds, not 18.
    int base;
  } cases[] = {{"bye550", 18, 16}, {"3ae", 12, 10}, {"gepr500u", 12, 16}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Master line("1,CHKTIMECMD,16,100,6",
                {{.address = 1, .model = test.model}, {.address = 2, .model = test.model}}, {},
                {.checkTime = 2, .retryTime = 3});
    // Both devices count as present, so both get a frame, and the second one has to wait for the
    // first.
    for (auto& device : line.port().devices) device.watch.answered(TimeEx2());
    SetTestClock(kClock);
    ModbusSendSystemTime(0);
    const std::string first = line.request();
    line.run(2950ms);
    const std::string second = line.request();
    const auto told = [&](const std::string& frame) {
      // Each byte takes three characters in the text, two digits and a blank.
      return std::stoi(frame.substr(3 * test.at, 2), nullptr, test.base);
    };
    EXPECT_EQ(told(first), 9);
    // 9.25 s and the wait of nearly 3 s make 12, so the time is filled in when the frame leaves
    // and not when it is ordered.
    EXPECT_EQ(told(second), 12);
    if (*test.model != 'g') {
      // Cuts off the check sum, two bytes with their blanks, and makes it anew: a time that is
      // changed late needs a new sum. The "gepr500u" is left out, as it closes its frames with a
      // plain sum.
      EXPECT_EQ(second, Rtu(second.substr(0, second.size() - 6)));
    }
  }
}

// Two devices are on the line, but only the first is marked as present. Exactly one frame must
// leave, whether it goes to that device or to all.
TEST(ModbusFamilies, ClocksOfOtherFramings) {
  const struct {
    const char* model;
    bool broadcast;
    std::string frame;
  } cases[] = {
      // Unix seconds and milliseconds, the low byte first.
      {"top9xxx_h", false, "25 F8 " + Rtu("86 0C 01 00 FF FF 00 00 8D 1D A9 69 FA 00")},
      // The sum of all bytes closes the frame: 0x34D.
      {"gepr500u", false, "EB 90 EB 90 01 18 06 1A 03 05 06 07 09 4D 03"},
      {"psm_e20", true, Rtu("FF 10 00 64 00 04 08 07 EA 03 05 06 07 24 22")},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Master line("1,CHKTIMECMD,16,100,4",
                {{.model = test.model}, {.address = 2, .model = test.model}},
                {.broadcast = test.broadcast}, {.checkTime = 2});
    line.port().devices[0].watch.answered(TimeEx2());
    SetTestClock(kClock);
    ModbusSendSystemTime(0);
    EXPECT_EQ(line.request(), test.frame);
    line.sent();
    EXPECT_EQ(line.request(), "");
  }
}

// The date goes to the first pair of registers of the line, 100, and the time to the second, 200.
// The second write comes after the first one has been confirmed.
TEST(ModbusFamilies, TheClockOfTheGe469TakesTwoWrites) {
  Master line("1,CHKTIMECMD,16,100,2,16,200,2", {{.model = "ge469"}}, {}, {.checkTime = 2});
  line.port().devices[0].watch.answered(TimeEx2());
  SetTestClock(kClock);
  ModbusSendSystemTime(0);
  line.exchange("01 10 00 64 00 02 04 03 05 07 EA", "01 10 00 64 00 02");
  line.exchange("01 10 00 C8 00 02 04 06 07 00 09", "01 10 00 C8 00 02");
}

}  // namespace
