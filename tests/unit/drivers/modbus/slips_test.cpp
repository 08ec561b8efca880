// What the log says when the digitals and counters of a port don't add up, so that masters read the
// next device's. It must be silent at the sites beside them, which work.
#include <random>

#include "base/text/format.h"
#include "drivers/modbus/families/families.h"
#include "support/runninglog.h"
#include "unit/drivers/modbus/line.h"

namespace {

// Devices 1, 2, ... with these templates, and their items 6 and 11.
std::string Devices(const std::vector<std::string>& files, const char* bits = "",
                    const char* counters = "") {
  // The first two items say whether the port shows who is online and at which digital that begins;
  // "0,0" leaves it out. The cloud's test replaces just these three characters, so they must stay
  // at the front.
  std::string text = Format("0,0,adp,1,0,3,30,0,0,%d", static_cast<int>(files.size()));
  for (int i = 0; i < std::ssize(files); ++i)
    text += Format(",%d,,,1,,%s,,,,,%s,,,,,,,,,,%s", i + 1, bits, counters, files[i].c_str());
  return text + ",end";
}

// The counts are what the line claims to have, whatever its templates add up to, so that a test
// can set one against the other.
BenchPort Line(const std::string& settings, int analogs, int digitals, int counters = 0) {
  return {.protocol = "MODBUS",
          .settings = settings,
          .analogs = analogs,
          .digitals = digitals,
          .counters = counters,
          .controls = 0,
          .setpoints = 0};
}

BenchPort Served(const std::string& settings, int digitals, int counters = 0,
                 const std::string& points = "") {
  BenchPort port = Line(settings, 0, digitals, counters);
  port.forwarding = true;
  port.points = points;
  return port;
}

// A PLC with a pump and a fan, and a meter.
TEST(ModbusSlips, UnitsThatArentTheDevicesTakeTheNextOnesDigitals) {
  // The plc has 5 analogs and 5 coils, the meter 2 analogs and one register of 16 digitals: 7
  // analogs and 5 + 16 = 21 digitals for the line.
  const PortBench::Files files = {{"inf/plc.inf", "1,YCCMD,3,0,5\r\n1,YAOXINCMD,1,0,5"},
                                  {"inf/coils.inf", "1,YAOXINCMD,1,0,5"},
                                  {"inf/meter.inf", "1,YCCMD,3,0,2\r\n1,YAOXINCMD,3,100,1"}};
  // Each unit begins with its analogs, digitals and counters. Pump and fan together have the plc's
  // 4 + 1 analogs and 2 + 3 digitals, so the sums are right and only the split differs.
  const std::string pump = ",4,2,0,0,0,0", fan = ",1,3,0,0,0,0", plc = ",5,5,0,0,0,0";
  // Two silent rows have 3 digitals where the plc has 5, but there the line has just what the
  // units add up to: 3 + 4 = 7 and 3 + 4 + 2 = 9. In the last row the units make 2 + 3 + 5 = 10,
  // but so do the devices with 5 + 5, and it is told.
  const struct {
    std::string units;
    int digitals;
    bool told;
    std::vector<std::string> devices = {"plc", "meter"};
  } cases[] = {
      {"3" + pump + fan + ",2,16,0,0,0,0", 21, true},
      {"2" + pump + fan, 21, true},
      {"2" + plc + ",2,16,0,0,0,0", 21, false},
      {"2" + plc + ",2,16,0,0,0,0", 22, false},  // a spare one
      // What isn't used of the registers is left out.
      {"2,5,3,0,0,0,0,2,4,0,0,0,0", 7, false},
      {"2,5,3,0,0,0,0,1,4,0,0,0,0", 21, false},             // and the last one's analog
      {"3,5,3,0,0,0,0,2,4,0,0,0,0,0,2,0,0,0,0", 9, false},  // others' states stand behind them
      {"3,0,2,0,0,0,0,0,3,0,0,0,0,0,5,0,0,0,0", 10, true, {"coils", "coils"}},
  };
  for (const auto& test : cases) {
    BenchPort line = Line(Devices(test.devices), 7, test.digitals);
    line.points = "1,,,,,,,0,,,,,7,end\r\nrtubegin," + test.units;
    const PortBench bench({line}, files);
    // One text serves all the told rows, since device 1 has 5 digitals and unit 1 has 2 in each of
    // them.
    EXPECT_EQ(Logged("of rtubegin"),
              test.told
                  ? "port 1: device 1 has 5 digitals, unit 1 of rtubegin 2: its units must be "
                    "the devices\n"
                  : "")
        << test.units;
  }
}

// Feeders whose inputs stand in a register.
TEST(ModbusSlips, ALineThatCountsOnlyUsedInputsEndsTooEarly) {
  // A register takes 16 digitals unless item 6 says otherwise. A line that counts 10 used inputs
  // per feeder has 30, yet the third feeder's begin at 2 * 16 + 1 = 33, beyond its end.
  const std::string feeder = "1,YAOXINCMD,3,0,1";
  // A device of 0 stands for silence. With item 6 at 10 the third feeder begins at 21 and fits
  // into 30. A line of 42 still reaches past 33, and one of 50 has two to spare behind 48.
  const struct {
    std::vector<std::string> files;
    const char* bits;
    int digitals, device, first;
  } cases[] = {
      {{"feeder", "feeder", "feeder"}, "", 30, 3, 33},
      {{"feeder", "feeder"}, "", 16, 2, 17},
      {{"feeder", "feeder", "feeder"}, "10", 30, 0, 0},
      {{"feeder", "feeder", "feeder"}, "", 42, 0, 0},  // the last one has fewer
      {{"feeder", "feeder", "feeder"}, "", 50, 0, 0},
      {{"feeder", "feeder"}, "", 0, 0, 0},
      {{"feeder", "meter"}, "", 16, 0, 0},  // whose inputs nobody wants
      {{"coils", "coils"}, "", 4, 0, 0},    // only the first one's are wired
      {{"relay", "relay", "relay"}, "", 30, 3, 33},
      {{"relay", "relay", "relay", "relay"}, "", 48, 0, 0},  // the last one is in reserve
      {{"feeder", "feeder", "feeder"}, "", 4, 0, 0},
  };
  for (const auto& test : cases) {
    // The 12 analogs are those of three relays with 4 each. A fourth relay has neither analogs nor
    // digitals on the line, as its digitals would begin at 49 of 48.
    const PortBench bench({Line(Devices(test.files, test.bits), 12, test.digitals)},
                          {{"inf/feeder.inf", feeder},
                           {"inf/meter.inf", feeder},
                           {"inf/relay.inf", "1,YCCMD,3,0,4\r\n" + feeder},
                           {"inf/coils.inf", "1,YAOXINCMD,1,0,4"}});
    EXPECT_EQ(Logged("those of device"),
              test.device > 0 ? Format("port 1: its line has %d digitals, those of device %d begin "
                                       "at %d\n",
                                       test.digitals, test.device, test.first)
                              : "")
        << test.digitals;
  }
}

// Two feeders with four inputs each, which a master reads as units or as one.
TEST(ModbusSlips, AMastersUnitThatBeginsWithItsNeighboursDigital) {
  const auto coils = [](int count) { return Format("1,YAOXINCMD,1,0,%d", count); };
  const std::string feeder = coils(4), wide = "1,YAOXINCMD,3,0,1";
  // Units follow each other without gaps. After coils(3) unit 2 begins at 4, the last digital of
  // device 1, while device 2 begins at 5. A unit that begins at 3 is amid device 1 too, but is
  // left alone, whether 2 and 4 digitals follow or 6.
  const struct {
    std::string device;
    int digitals;
    std::vector<std::string> units;
    std::string told;
  } cases[] = {
      {feeder, 8, {coils(4), coils(4)}, ""},
      {feeder, 8, {coils(3), coils(4)}, "unit 2 begins at digital 4 of port 1, amid its device 1"},
      {feeder, 8, {wide, wide}, "its line has 8 digitals, those of device 2 begin at 17"},
      {feeder, 8, {coils(4), coils(3)}, ""},
      {feeder, 8, {coils(7)}, ""},
      {feeder, 8, {coils(2), coils(2), coils(4)}, ""},  // the first one is two things
      {feeder, 8, {coils(2), coils(6)}, ""},
      // Ten inputs each in a register: the second one's begin at 17.
      {wide,
       20,
       {coils(10), coils(10)},
       "unit 2 begins at digital 11 of port 1, amid its device 1"},
      {wide, 26, {coils(16), coils(10)}, ""},
  };
  for (const auto& test : cases) {
    PortBench::Files files = {{"inf/feeder.inf", test.device}};
    std::vector<std::string> units;
    for (const std::string& unit : test.units) {
      // The size is taken before the name is added, so the names run from unit0, and equal
      // templates still get a file each.
      units.push_back("unit" + std::to_string(units.size()));
      files["inf/" + units.back() + ".inf"] = unit;
    }
    const PortBench bench({Line(Devices({"feeder", "feeder"}), 0, test.digitals),
                           Served(Devices(units), test.digitals)},
                          files);
    // Both messages are fetched for each row, so one that expects the first also checks that the
    // second is missing, and that port 1 has neither.
    EXPECT_EQ(Logged("amid its") + Logged("those of device"),
              test.told.empty() ? "" : "port 2: " + test.told + "\n")
        << test.digitals << test.units.front() << test.units.size();
  }
}

// A cloud may cut devices into what else it likes, such as the halls of a factory. Behind the
// devices' digitals stand two that show who is online.
TEST(ModbusSlips, ACloudsUnitThatBeginsWithItsNeighboursDigital) {
  // Units of 6 and 10 put the second at 7, amid the 8 coils of device 1, which is allowed. With
  // registers, units of 10 and 10 put it at 11, while device 2 begins at 17, and that is told.
  const struct {
    const char *device, *states;
    int digitals, first, second;
    const char* told;
  } cases[] = {
      {"1,YAOXINCMD,1,0,8", "1,17", 16, 6, 10, ""},
      {"1,YAOXINCMD,3,0,1", "1,21", 20, 10, 10,
       "port 2: unit 2 begins at digital 11 of port 1, amid its device 1\n"},
  };
  for (const auto& test : cases) {
    BenchPort cloud{.protocol = "bypass", .forwarding = true, .analogs = 0};
    cloud.controls = cloud.setpoints = cloud.counters = 0;
    cloud.digitals = test.digitals;
    // The cloud takes the devices' digitals from port 1 in one piece, without the online states
    // behind them; rtubegin then cuts them into units a and b.
    cloud.points = Format("1,1,0,%d,end\r\nrtubegin,2,0,%d,0,0,0,0,0,%d,0,0,0,0,a,,,,b,,,",
                          test.digitals, test.first, test.second);
    const std::string devices = Devices({"feeder", "feeder"}).replace(0, 3, test.states);
    const PortBench bench({Line(devices, 0, test.digitals + 2), cloud},
                          {{"inf/feeder.inf", test.device}});
    EXPECT_EQ(Logged("amid its"), test.told) << test.device;
  }
}

// With item 6 at 10, a line of 20 has the second register's digitals from 11, but masters find
// them from 17. A line of 32 has room for both registers in full, and behind a single register
// nothing can shift.
TEST(ModbusSlips, AMastersRegisterHas16DigitalsWhateverItem6Says) {
  const struct {
    const char* map;
    const char* bits;
    int digitals;
    bool told;
  } cases[] = {{"1,YAOXINCMD,3,0,2", "10", 20, true},
               {"1,YAOXINCMD,3,0,2", "", 20, false},
               {"1,YAOXINCMD,3,0,1", "10", 10, false},
               {"1,YAOXINCMD,3,0,2", "10", 32, false}};
  for (const auto& test : cases) {
    const PortBench bench(
        {Line(Devices({"feeder"}), 0, 32), Served(Devices({"map"}, test.bits), test.digitals)},
        {{"inf/feeder.inf", "1,YAOXINCMD,1,0,32"}, {"inf/map.inf", test.map}});
    EXPECT_EQ(Logged("masters read 16"),
              test.told ? "port 2: masters read 16 digitals in each register, not 10 as item 6 of "
                          "device 1 says\n"
                        : "")
        << test.map << test.digitals;
  }
}

// Meters with two counters each.
TEST(ModbusSlips, CountersThatBeginElsewhere) {
  // Four registers are two counters. Behind a plain device the next counters begin at 5 if
  // registers are counted, while the line has them at 3. The second stretch of gap slips in the
  // same way within one device.
  const std::string plain = "1,YMCMD,3,0,4", typed = plain + "\r\n2,PIREG,2,2";
  const std::string gap = "1,YMCMD,3,0,4,3,100,4";
  const auto told = [](int port, int device, int first, int place) {
    return Format("port %d: counters of device %d begin at %d, the line has them at %d\n", port,
                  device, first, place);
  };
  // The points come in fours: port, first counter, a blank, how many. In the spare row two of port
  // 2's own stand at 3 and 4, so unit 2's are at 5, where the registers put them. The last two
  // rows differ only in the order of the meters: the slip comes from the device ahead, so plain
  // before typed is told and typed before plain isn't.
  const struct {
    std::vector<std::string> meters, units;
    const char* item11;
    std::string points, told;  // of the master
  } cases[] = {
      {{plain, plain, plain}, {plain, plain, plain}, "", "1,1,,6", told(2, 2, 5, 3)},
      {{plain, plain, plain}, {plain, plain, plain}, "1", "1,1,,6", ""},
      {{plain, plain, plain}, {typed, typed, typed}, "", "1,1,,6", ""},
      {{plain, plain, plain}, {gap, plain}, "", "1,1,,6", told(2, 1, 5, 3)},
      {{plain, plain, plain}, {plain}, "", "1,1,,6", ""},
      // Spare ones stand where the registers are counted.
      {{plain, plain, plain}, {plain, plain, plain}, "", "1,1,,2,2,1,,2,1,3,,2", ""},
      {{plain, typed}, {plain}, "", "1,1,,4", told(1, 2, 5, 3)},
      {{typed, plain}, {plain}, "", "1,1,,4", ""},
  };
  for (const auto& test : cases) {
    PortBench::Files files;
    // Kinds keep meters and units apart, as both are numbered from 0. Both calls must come before
    // the bench, which takes the files they fill.
    const auto names = [&](const char* kind, const std::vector<std::string>& templates) {
      std::vector<std::string> all;
      for (const std::string& each : templates) {
        all.push_back(kind + std::to_string(all.size()));
        files["inf/" + all.back() + ".inf"] = each;
      }
      return all;
    };
    const int counters = 2 * static_cast<int>(test.meters.size());
    const std::string meters = Devices(names("meter", test.meters));
    const std::string units = Devices(names("unit", test.units), "", test.item11);
    const PortBench bench({Line(meters, 0, 0, counters), Served(units, 0, counters, test.points)},
                          files);
    EXPECT_EQ(Logged("counters of device"), test.told) << test.points << test.item11;
  }
}

// Ports as somebody may have stored them, most of their counts right.
class AnyPorts {
 public:
  // The number is the seed, so the one a failure prints brings back its site, as long as the draws
  // below keep their order.
  explicit AnyPorts(unsigned number) : random_(number) {}

  BenchPort port(bool forwards) {
    const int devices = pick(1, 4);
    std::string settings, units;
    Points all;
    for (int i = 1; i <= devices; ++i) {
      const std::string file = (forwards ? "unit" : "device") + std::to_string(pick(1, 3));
      const Points own = templated(file);
      const std::string model{pick(1, 4) > 1 ? ""
                                             : gDevType[random_() % gDevType.size()].m_pDevType};
      // One device in five has 10 as item 6, yet own.digitals still counts 16 per register, so
      // such a device doesn't add up even where near changes nothing.
      settings += Format(",%d,,%s,1,,%s,,,,,%s,,,,,,,,,,%s", i, model.c_str(),
                         pick(1, 5) > 1 ? "" : "10", pick(0, 1) ? "" : "1", file.c_str());
      units += Format(",%d,%d,%d,0,0,0", near(own.analogs), near(own.digitals), near(own.counters));
      all = {all.analogs + own.analogs, all.digitals + own.digitals, all.counters + own.counters};
    }
    // The + 1 puts the states behind the last digital and keeps shown above 0, which stands for a
    // port without them.
    const int shown = pick(0, 1) ? near(all.digitals) + 1 : 0;  // who is online
    BenchPort port{.protocol = "MODBUS",
                   .settings = Format("%d,%d,adp,1,0,3,30,0,0,%d", shown > 0, shown, devices) +
                               settings + ",end",
                   .forwarding = forwards,
                   .analogs = near(all.analogs),
                   .digitals = near(all.digitals + (shown > 0 ? devices : 0)),
                   .counters = near(all.counters)};
    // The number of units goes through near as well, so it may be more or fewer than the units
    // listed behind it, even 0.
    if (pick(0, 1)) port.names = ",end\r\nrtubegin," + std::to_string(near(devices)) + units;
    return port;
  }
  const PortBench::Files& files() const { return files_; }

 private:
  struct Points {
    int analogs = 0, digitals = 0, counters = 0;
  };

  // Both ends can come up. The greatest must not be below the least, or the modulus is 0 or wraps
  // around.
  int pick(int least, int most) { return least + static_cast<int>(random_() % (most - least + 1)); }
  // Two times in three the count stays; otherwise it moves by -2 to 3 but not below 0, so 1 - 2
  // gives 0.
  int near(int count) { return pick(0, 2) ? count : std::max(count + pick(-2, 3), 0); }

  Points templated(const std::string& file) {
    // A name drawn again must give the counts of its first time, since its file is written once.
    // The reference leads into the map, so what is assigned below is what later calls find.
    const auto [known, isNew] = templates_.try_emplace(file);
    Points& points = known->second;
    if (!isNew) return points;
    const bool coils = pick(0, 1);
    const int states = pick(0, coils ? 8 : 2);
    // Two states are 2 digitals as coils but 32 as registers.
    points = {pick(0, 4), coils ? states : 16 * states, pick(0, 2)};
    // This makes the entry even if nothing is added, so a template without points is an empty
    // file.
    std::string& text = files_["inf/" + file + ".inf"];
    if (points.analogs > 0) text += Format("1,YCCMD,3,0,%d\r\n", points.analogs);
    if (states > 0) text += Format("1,YAOXINCMD,%d,0,%d\r\n", coils ? 1 : 3, states);
    if (points.counters > 0) text += Format("1,YMCMD,3,200,%d\r\n", 2 * points.counters);
    if (pick(0, 1)) text += "1,YKCMD,5,1,0,0,0,0,1,0,65280,0\r\n";
    return points;
  }

  std::mt19937 random_;
  std::map<std::string, Points> templates_;
  PortBench::Files files_;
};

// Whatever looks at a site as it starts sees every stored one. The sanitizers judge.
TEST(ModbusSlips, NoLineEndsTheGateway) {
  for (unsigned number = 1; number <= 300; ++number) {
    AnyPorts site(number);
    // Drawing the ports also writes their templates, so both must be drawn before files() goes to
    // the bench.
    const BenchPort collecting = site.port(false), forwarding = site.port(true);
    const PortBench bench({collecting, forwarding}, site.files());
    // SioParam counts from 0, so this is port 2, the forwarding one. What the log says isn't
    // compared, since the counts are random.
    EXPECT_NE(SioParam[1].ExtInfo, nullptr) << number;
  }
}

}  // namespace
