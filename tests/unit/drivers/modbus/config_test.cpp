// Device lines, templates, and whose points are where.
#include <fstream>

#include "base/paths.h"
#include "base/text/format.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/master/clock.h"
#include "drivers/modbus/modbus.h"
#include "support/runninglog.h"
#include "unit/drivers/modbus/line.h"

namespace {

// Ten items for the port, the last of them the number of devices, then 21 items for each device
// and the closing word. Blanks are part of the input: the first device leaves its 21st item empty,
// the second one has "own" there. One comma more or less would shift all that follows into other
// fields.
constexpr char kAll[] =
    "0,0,a,1,0,,,0,0,2,"
    "5,,SEPAM40,4,Feeder1_LD1,,1,0,0,1,3,77,,9,1,2,15,5,6,1,,"
    "0x10,-3,,2,Feeder2,8,,,,,2,,8,,,,,,,,own,end";

// Reads the parsed line back through GetModbusPortParamPtr. The number of devices is asserted, not
// just expected, because the references below would be undefined on a shorter list.
TEST(ModbusConfig, DeviceLines) {
  PortBench bench{"MODBUS", kAll};
  MODBUSPORTPARAM* port = nullptr;
  ASSERT_TRUE(GetModbusPortParamPtr(0, &port));
  ASSERT_EQ(port->devices.size(), 2u);
  const MODBUSDEVDEF& one = port->devices[0];
  EXPECT_EQ(one.m_u8DevAddr, 5);
  // The second item of this device is blank, so it takes the device's own address.
  EXPECT_EQ(one.m_iProvAddr, 5);
  EXPECT_EQ(one.family->code, 10);
  EXPECT_EQ(one.m_iHILOProcess, kit::ByteOrder::kLowFirst);
  // "Feeder1_LD1" is split at the underscore: the front is the device's name, and the rest is the
  // logical name by which it is found below.
  EXPECT_EQ(one.m_szDeviceName, "Feeder1");
  EXPECT_EQ(one.m_iRegBitNum, 16);
  EXPECT_TRUE(one.m_bSoeEqualChangeDi);
  EXPECT_EQ(one.bProvPiByteCount, 1);
  EXPECT_EQ(one.sPassWord, 77);
  EXPECT_EQ(one.bComNo, 4);
  // The line gives 15, the field holds seconds: 15 * 60 = 900.
  EXPECT_EQ(one.dStatisticsDurrationTime, 900);
  // No template is named in the last item, so the model's name stands in for it.
  EXPECT_EQ(one.m_szTemplateName, "SEPAM40");
  const MODBUSDEVDEF& two = port->devices[1];
  EXPECT_EQ(two.m_u8DevAddr, 16);
  // The address is written as 0x10 and read as 16. The -3 behind it is not taken over: as with a
  // blank, the device's own address is used.
  EXPECT_EQ(two.m_iProvAddr, 16);
  // A blank model becomes "standard".
  EXPECT_EQ(two.m_szDeviceType, "standard");
  EXPECT_EQ(two.m_iHILOProcess, kit::ByteOrder::kLowWordFirst);
  EXPECT_EQ(two.bProvPiByteCount, 2);
  EXPECT_EQ(two.bComNo, 8);
  EXPECT_EQ(two.m_szTemplateName, "own");
  EXPECT_EQ(FindModbusDevIdxByLDeviceName(0, *port, "LD1"), 0);
  // "Feeder2" has no underscore and so no logical name. The device is found by a name made of a
  // fixed beginning and its address, here 16.
  EXPECT_EQ(FindModbusDevIdxByLDeviceName(0, *port, "PQMonitorPQM16"), 1);
  // The made-up name has to match exactly: with an underscore in it nothing is found, and the
  // answer is -1 rather than some device's index.
  EXPECT_EQ(FindModbusDevIdxByLDeviceName(0, *port, "PQMonitor_PQM16"), -1);
}

// "Feeder1_" has an underscore with nothing behind it. That counts as no logical name, so the
// first device goes by its address, and the second one must still be found under LD2 at index 1.
TEST(ModbusConfig, ADeviceWithoutALogicalNameLeavesTheOthersTheirs) {
  Master line("", {{.address = 1, .name = "Feeder1_"}, {.address = 2, .name = "Feeder2_LD2"}});
  EXPECT_EQ(FindModbusDevIdxByLDeviceName(0, line.port(), "PQMonitorPQM1"), 0);
  EXPECT_EQ(FindModbusDevIdxByLDeviceName(0, line.port(), "LD2"), 1);
}

// Each case is a port without devices, so that what remains blank, too small or missing at the end
// of the line shows in the port's fields alone.
TEST(ModbusConfig, PortItems) {
  const struct {
    const char* items;
    // Blank items give 180 and 30. An offline time of 3 comes out as 30 while 45 is kept, and a
    // rest of 60.5 keeps its fraction. A line that ends after the third item has a rest of 0, not
    // 180.
    double rest, offline;
    // Taken from the ninth item: 1 means true, 0 and 2 mean false, and a line that ends before it
    // gives true.
    bool tcp;
  } cases[] = {
      {"0,0,a,1,0,,,0,1,0,end", 180, 30, true},
      {"0,0,a,1,0,60.5,3,0,2,0,end", 60.5, 30, false},
      {"0,0,a,1,0,60,45,0,0,0,end", 60, 45, false},
      {"0,0,a,1,0,60,45,0,end", 60, 45, true},
      {"0,0,a,end", 0, 30, true},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.items);
    PortBench bench{"MODBUS", test.items};
    MODBUSPORTPARAM* port = nullptr;
    ASSERT_TRUE(GetModbusPortParamPtr(0, &port));
    EXPECT_EQ(port->cycle.roll.rest, test.rest);
    EXPECT_EQ(port->cycle.roll.offline, test.offline);
    EXPECT_EQ(port->bTcpHead, test.tcp);
  }
}

// The second device's model is not known, so the list stops in front of it. The third one is lost
// as well, though its own line is sound, and the first one is still polled.
TEST(ModbusConfig, AnUnknownModelEndsTheList) {
  Master line("1,YCCMD,3,0,1", {{.address = 1}, {.address = 2, .model = "sepam"}, {.address = 3}});
  EXPECT_EQ(line.port().devices.size(), 1u);
  EXPECT_EQ(line.request(), Rtu("01 03 00 00 00 01"));
}

// Codes in the line are two groups of four around a hyphen. With "ABCD-EFG" the second group is
// too short, and then neither half is taken, not even the sound first one.
TEST(ModbusConfig, AccessCodesStandInTheLineOrInTheirFile) {
  const struct {
    const char* item;
    const char* high;
    const char* low;
  } cases[] = {{"ABCD-EFGH", "ABCD", "EFGH"}, {"ABCD-EFG", "", ""}};
  for (const auto& test : cases) {
    Master line("", {{.model = "alstomp14x-46u", .password = test.item}});
    EXPECT_EQ(line.port().devices[0].HilevelCode, test.high);
    EXPECT_EQ(line.port().devices[0].LolevelCode, test.low);
    // The file that comes with the gateway.
    const std::string file = FilePath(paths::kRelayCodes);
    // An output stream creates the file but not its directory, so the directory has to be there
    // first.
    std::filesystem::create_directories(std::filesystem::path(file).parent_path());
    std::ofstream(file) << "HHHH,LLLL\n";
    // The comma in front is the one that follows "protocolbegin" in a configuration file. The
    // model is changed and no code is given, so both codes have to come from the file written
    // above.
    std::string text = "," + MasterLine{}.with({{.model = "alstomp44x-70j"}});
    // Parses into the port that the bench already has; devices[0] below is therefore the new
    // device, not the one from the first line.
    ModbusReadProtocolConfig(0, text.data(), static_cast<int>(text.size()));
    EXPECT_EQ(line.port().devices[0].HilevelCode, "HHHH");
    EXPECT_EQ(line.port().devices[0].LolevelCode, "LLLL");
  }
}

TEST(ModbusConfig, DevicesOfOneTemplateShareItAndStandOneBehindTheOther) {
  // Six registers read as three two-register values make 3 analogs. Two registers of 16 bits and 8
  // single bits make 40 digitals, four registers make 2 counters, and the two control lines take 2
  // numbers, although the second one is unusable.
  const std::string meter =
      "1,YCCMD,3,0,6\r\n"
      "3,AIREG,f2,3\r\n"
      "1,YAOXINCMD,3,10,2,1,0,8\r\n"
      "1,YMCMD,3,20,4\r\n"
      "2,YKCMD,5,1,0,1,0,0\r\n"
      ",,5,9,0,1,0,0\r\n";  // nine steps: a unit that nobody may use
  // The third device has 8 points to a register, so its digitals are 2 * 8 + 8 = 24 instead of 2 *
  // 16 + 8 = 40.
  Master line(meter, {{.address = 1}, {.address = 2}, {.address = 3, .bits = "8"}});
  const auto& devices = line.port().devices;
  // Compares pointers, not contents: both devices must hold the very same map.
  EXPECT_EQ(devices[0].map, devices[1].map);
  EXPECT_NE(devices[0].map, devices[2].map);  // its registers hold half as many points
  EXPECT_EQ(devices[1].ai.at(0), 3);
  EXPECT_EQ(devices[1].di.at(0), 40);
  // The first two devices take 40 digitals each, so this one begins at 80; its own smaller share
  // of 24 doesn't move its beginning.
  EXPECT_EQ(devices[2].di.at(0), 80);
  EXPECT_EQ(devices[2].di.count(), 24);
  EXPECT_EQ(devices[2].pi.at(0), 4);
  // Controls are counted from 1 and devices from 0. Numbers 1 and 2 are the first device's, so 3
  // is the first control of the second device.
  EXPECT_EQ(line.port().controls.at(3)->device, 1);
  // The second device's unusable line still occupies number 4. Were it skipped, the third device's
  // first control would move up to this number.
  EXPECT_EQ(line.port().controls.at(4), nullptr);
}

// The template has three control lines, of which the middle one is empty. Devices 1 and 2 share a
// model and device 3 has another one, so the two ways of numbering a gap can be seen side by side
// on one port.
TEST(ModbusConfig, ControlsKeepTheNumbersThatStationsKnow) {
  const std::string relay = "3,YKCMD,5,1,1,10,1,0\r\n,,\r\n,,5,1,1,30,1,0\r\n";
  Master line(relay, {{.address = 1}, {.address = 2}, {.address = 3, .model = "em"}}, {},
              {.controls = 9});
  // An unusable line is a gap, but comes last in a device that repeats the model.
  const int registers[] = {10, 0, 30, 10, 30, 0, 10, 0, 30};
  for (int i = 0; i < 9; ++i) {
    const kit::ControlUnit* unit = line.port().controls.at(i + 1);
    // A gap has no unit and is shown as register 0. Device 1 has 10, gap, 30 at numbers 1 to 3,
    // but device 2 has 10, 30, gap at numbers 4 to 6, so that control 5 closes register 30.
    EXPECT_EQ(unit != nullptr ? unit->closing[0].address : 0, registers[i]) << i;
  }
  // The different numbering is kept, and the running log names the device that has it.
  EXPECT_EQ(Logged("other numbers"),
            "port 1: device 2 has controls at other numbers than the first one with its template: "
            "there spare ones stand between them\n");
}

// Masters and clouds find a control by its digital: there "close feeder 1" would close feeder 2's.
TEST(ModbusConfig, AControlAtAnotherDevicesDigital) {
  // One request for that many single bits, so a device has exactly as many digitals as the
  // argument says.
  const auto inputs = [](int count) { return Format("1,YAOXINCMD,2,0,%d\r\n", count); };
  const std::string outputs = "2,YKCMD,5,1,0,0,0,0,1,0,65280,0\r\n,,5,1,0,1,0,0,1,1,65280,0\r\n";
  const std::string feeder = inputs(3) + outputs;
  // The message names the first control concerned with its device, the digital with its owner, and
  // then how many such controls there are.
  const auto told = [](int control, int device, int digital, int other, int such) {
    return Format(
        "port 1: control %d is device %d's, but digital %d, by which masters and clouds find it, "
        "is device %d's (%d such): change it only together with the masters' lines\n",
        control, device, digital, other, such);
  };
  const struct {
    std::vector<std::string> devices;
    // The numbers that the port's own line claims, to be compared with what the templates add up
    // to.
    int digitals, controls;
    // Groups of three: the first digital, a 0, and how many controls stand there in a row. "1,0,6"
    // puts controls 1 to 6 at digitals 1 to 6. Control 3 is then the second feeder's, since the
    // first has two, but digital 3 is the first feeder's third input.
    const char* points;
    std::string told;
  } cases[] = {
      {{feeder, feeder, feeder}, 9, 6, "1,0,2,4,0,2,7,0,2", ""},
      {{feeder, feeder, feeder}, 9, 6, "1,0,6", told(3, 2, 3, 1, 3)},
      {{feeder, feeder, feeder}, 9, 6, "1,0,2,7,0,2,4,0,2", told(5, 3, 4, 2, 3)},
      // Without digitals, and at spare ones: behind all, or in the last one's register.
      {{feeder, feeder}, 6, 4, "1,0,2,,,2", ""},
      {{feeder, feeder}, 10, 4, "7,0,4", ""},
      {{feeder, "1,YAOXINCMD,3,0,1\r\n" + outputs}, 19, 4, "8,0,4", ""},
      // The states of a board of outputs are the inputs of another one.
      {{inputs(4), outputs}, 4, 2, "1,0,2", ""},
      {{inputs(4) + outputs, outputs}, 4, 4, "1,0,4", ""},
      {{inputs(4), feeder}, 7, 2, "1,0,2", ""},
      // But not where that one's own would stand: "close the feeder" would close an output.
      {{outputs, feeder}, 4, 4, "1,0,4", told(1, 1, 1, 2, 1)},
      {{outputs, feeder, feeder}, 6, 6, "1,0,6", told(1, 1, 1, 2, 3)},
  };
  for (const auto& c : cases) {
    std::vector<MeterLine> lines;
    PortBench::Files files;
    for (const std::string& device : c.devices) {
      // Each device gets a template file of its own, even where the contents are equal, so the
      // feeders here don't share one by name.
      const std::string file = "d" + std::to_string(lines.size());
      files["inf/" + file + ".inf"] = device;
      lines.push_back({.address = static_cast<int>(lines.size()) + 1, .file = file});
    }
    const BenchPort port{.protocol = "MODBUS",
                         .settings = MasterLine{}.with(lines),
                         .analogs = 0,
                         .digitals = c.digitals,
                         .counters = 0,
                         .controls = c.controls,
                         .setpoints = 0,
                         .points = c.points};
    {
      // The second port passes the digitals on, and that is what makes their places matter. The
      // braces end this bench before the next one is set up, because the port table behind both is
      // global.
      const PortBench master({port, Forwarding("MODBUS", c.digitals)}, files);
      EXPECT_EQ(Logged("masters and clouds"), c.told) << c.points;
    }
    const PortBench hosts({port}, files);  // they go by the control's number
    EXPECT_EQ(Logged("masters and clouds"), "") << c.points;
  }
}

// The first and third device share a template with four two-register counters, and the second one
// has four registers, which are two counters. The different sizes show where each device's share
// begins.
TEST(ModbusConfig, CountersNeverFallOnAnotherDevices) {
  PortBench bench{"MODBUS",
                  MasterLine{}.with({{.file = "formats"}, {.file = "plain"}, {.file = "formats"}}),
                  {{"inf/formats.inf", "1,YMCMD,3,0,8\r\n4,PIREG,2,4\r\n"},
                   {"inf/plain.inf", "1,YMCMD,3,0,4\r\n"}}};
  MODBUSPORTPARAM* port = nullptr;
  ASSERT_TRUE(GetModbusPortParamPtr(0, &port));
  EXPECT_EQ(port->devices[1].pi.at(0), 4);
  EXPECT_EQ(port->devices[1].pi.count(), 2);
  // Closely packed, this device would begin at 4 + 2 = 6. It begins at 8, which leaves 6 and 7 to
  // nobody.
  EXPECT_EQ(port->devices[2].pi.at(0), 8);
}

// Three feeders with two currents and a breaker each; the second one's template has a slip.
TEST(ModbusConfig, AFeederNeverTakesTheNextOnesPlace) {
  // Two registers give a feeder two currents, so three sound feeders begin at analogs 0, 2 and 4.
  const std::string values = "1,YCCMD,3,0,2\r\n", breaker = ",5,1,0,0,0,0,1,0,65280,0\r\n";
  const std::string feeder = values + "1,YKCMD" + breaker;
  // The byte order mark of little-endian UTF-16. Each letter of the template is then followed by a
  // zero byte, which is right for plain ASCII text such as this.
  std::string wide = "\xFF\xFE";
  for (const char letter : feeder) wide += {letter, '\0'};
  const struct {
    const char* slip;
    // An empty text stands for a template file that doesn't exist.
    std::string second;
    // These decide how a slip is dealt with. With 6 analogs and 3 controls the line has room for a
    // feeder that can't be read, so the ones behind it get nothing. With 4 and 2 only the sound
    // feeders fit, and the third one moves up.
    int analogs, controls;  // that the port's line has
    const char* breakers;   // whose they are
    const char* currents;   // where each feeder's begin
  } cases[] = {
      {"none", feeder, 6, 3, "123", "0 2 4 "},
      {"missing", "", 6, 3, "1--", "0 "},
      {"missing, and the line was made so", "", 4, 2, "13-", "0 -1 2 "},
      {"UTF-16", wide, 6, 3, "1--", "0 "},
      {"UTF-8 with its mark", "\xEF\xBB\xBF" + feeder, 6, 3, "123", "0 2 4 "},
      {"blanks", "1, YCCMD, 3, 0, 2\r\n1 ,YKCMD , 5,1 ,0,0,0,0,1,0,65280,0 \r\n", 6, 3, "123",
       "0 2 4 "},
      {"misspelt control", values + "1,YKCDM" + breaker, 6, 3, "1--", "0 2 4 "},
      {"misspelt, and the line was made so", values + "1,YKCDM" + breaker, 6, 2, "13-", "0 2 4 "},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.slip);
    PortBench::Files files = {{"inf/one.inf", feeder}, {"inf/three.inf", feeder}};
    // Without this entry the bench has no such file, which is not the same as having an empty one.
    if (!test.second.empty()) files["inf/two.inf"] = test.second;
    const std::string settings = MasterLine{}.with({{.address = 1, .file = "one"},
                                                    {.address = 2, .file = "two"},
                                                    {.address = 3, .file = "three"}});
    PortBench bench({{.protocol = "MODBUS",
                      .settings = settings,
                      .analogs = test.analogs,
                      .digitals = 3,
                      .counters = 0,
                      .controls = test.controls}},
                    files);
    // Taken straight from the port table. The cast relies on the port having been set up with the
    // MODBUS protocol.
    const auto& port = *static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo);
    std::string breakers, currents;
    for (int i = 1; i <= 3; ++i) {
      const kit::ControlUnit* unit = port.controls.at(i);
      // One character for each control number: the owner counted from 1, or a dash where no
      // control was given out. "13-" means that control 2 is the third feeder's and control 3 is
      // nobody's.
      breakers += unit != nullptr ? static_cast<char>('1' + unit->device) : '-';
    }
    // A device that was dropped adds nothing here, while one that was kept without analogs adds
    // -1. So "0 " and "0 -1 2 " are different outcomes.
    for (const MODBUSDEVDEF& device : port.devices)
      currents += std::to_string(device.ai.at(0)) + " ";
    EXPECT_EQ(breakers, test.breakers);
    EXPECT_EQ(currents, test.currents);
  }
}

// Two drives with a set point each; the first one's template has a slip.
TEST(ModbusConfig, ASetPointNeverGoesToTheNextDevice) {
  const std::string drive = "1,YCCMD,3,0,1\r\n1,YSCMD,6,50,0\r\n";
  const struct {
    const char* first;
    // With room for two set points, the first one belongs to the drive with the slip and must go
    // nowhere, which is -1. With room for one, it can only be the second drive's, at index 1.
    int setPoints, writes;  // that the port's line has; the device that set point 1 is written to
  } cases[] = {{"1,YCCMD,3,0,1\r\n1,YSCDM,6,50,0\r\n", 2, -1},
               {"1,YCCMD,3,0,1\r\n1,YSCDM,6,50,0\r\n", 1, 1},
               {"1,YCCMD,3,0,1\r\n1,YSCMD,6,50,0\r\n", 2, 0}};
  for (const auto& test : cases) {
    const std::string settings =
        MasterLine{}.with({{.address = 1, .file = "one"}, {.address = 2, .file = "two"}});
    const PortBench bench(
        {{.protocol = "MODBUS", .settings = settings, .analogs = 2, .setpoints = test.setPoints}},
        {{"inf/one.inf", test.first}, {"inf/two.inf", drive}});
    const auto& port = *static_cast<MODBUSPORTPARAM*>(SioParam[0].ExtInfo);
    const kit::SetPointUnit* unit = port.setPoints.at(1);
    // A wrong owner would be worse than none: a value meant for the first drive would be written
    // to the second.
    EXPECT_EQ(unit != nullptr ? unit->device : -1, test.writes) << test.first << test.setPoints;
  }
}

// The second of the three requests for digitals has function 15, which writes, and so it must
// never leave. Each slip adds a further line: a control keyword in small letters, or counters that
// are asked for with function 5, another write.
TEST(ModbusConfig, ReadingNeverWrites) {
  for (const char* slip : {"1,ykcmd,5,1,0,8,0,0,1,8,65280,0", "1,YMCMD,5,1,0"}) {
    Master line("1,YAOXINCMD,1,0,4,15,8,4,1,16,4\r\n" + std::string(slip));
    // The round goes from register 0 to 16 and back to 0. A frame for register 8, or one from the
    // slip, would come up as the next request and break the sequence.
    for (const char* states : {"01 01 00 00 00 04", "01 01 00 10 00 04", "01 01 00 00 00 04"})
      line.exchange(states, "01 01 01 0F");
    EXPECT_EQ(line.digital(7), 0);  // the refused request's
    // The refused request keeps its four points, 4 to 7, so the third request's reply begins at 8
    // and not at 4.
    EXPECT_EQ(line.digital(8), 1);  // those behind it stay where they are
  }
}

// Models whose number of points their template doesn't tell, among others. Each says its address.
TEST(ModbusConfig, MakersOnOneLineKeepToTheirOwnPoints) {
  const std::vector<std::pair<const char*, const char*>> devices = {
      {"", "01 03 04 00 01 00 01"},        {"eps", "02 03 04 00 3F 00 02"},
      {"nyd_ssd", "03 03 03 00 03 03"},    {"eps", "04 03 04 00 3F 00 04"},
      {"ptms_01", "05 03 04 05 20 05 20"}, {"", "06 03 04 00 06 00 06"},
  };
  std::vector<MeterLine> lines;
  for (const auto& [model, reply] : devices)
    lines.push_back({.address = static_cast<int>(lines.size()) + 1,
                     .model = model,
                     .file = *model == 'p' ? "marks" : "meter"});
  // With 12 analogs the six devices fill the line exactly, two each. With 32 there is a free
  // second half, and the first 12 must come out the same.
  for (const int analogs : {12, 32}) {
    SCOPED_TRACE(analogs);
    PortBench line(
        {{.protocol = "MODBUS",
          .settings = MasterLine{.sequence = "a"}.with(lines),
          .analogs = analogs}},
        {{"inf/meter.inf", "1,YCCMD,3,0,2"}, {"inf/marks.inf", "1,YCCMD,3,0,2\r\n2,AIREG,1,2"}});
    for (const auto& [model, reply] : devices) {
      // The replies are given in the order of the list without a look at the requests, so the
      // pause has to be long enough for the next request to leave.
      line.run(90ms);
      line.receive(Rtu(reply));
    }
    std::string values, states;
    for (int i = 0; i < 12; ++i) values += std::to_string(static_cast<int>(line.analog(i)));
    for (int i = 0; i < 24; ++i) states += line.digital(i) != 0 ? '1' : '0';
    // Read in pairs: 11, 20, 33, 40, 55, 66. The two "eps" deliver one value each, and the other
    // half of their share stays 0 instead of being filled by the next device.
    EXPECT_EQ(values, "112033405566");
    EXPECT_EQ(states, "111111111111111111110000");
    // The marks are the second half's, where that is nobody's.
    if (analogs == 32) {
      // The fifth device's analogs begin at 8, and its marks stand 16 further on, in the second
      // half of 32.
      EXPECT_EQ(line.analog(8 + 16), 1);
    }
  }
}

// A relay names the points of its events; its requests may bring more.
TEST(ModbusConfig, NamedPointsAreTheShareOfADeviceWithANeighbour) {
  // The template asks for 16 bits but names four points. With a neighbour behind it, a device's
  // share is the four named ones, so the second device begins at 4.
  Master line("1,YAOXINCMD,2,0,16\r\n4,YX,1,160,1,,,4\r\n", {{.address = 1}, {.address = 2}},
              {.sequence = "d"});
  EXPECT_EQ(line.port().devices[1].di.at(0), 4);
  line.exchange("01 02 00 00 00 10", "01 02 02 FF FF");
  EXPECT_EQ(line.digital(3), 1);
  // The reply has all 16 bits set, yet it stops at the first device's share; otherwise digital 4
  // would show the neighbour's state.
  EXPECT_EQ(line.digital(4), 0);
  line.exchange("02 02 00 00 00 10", "02 02 02 FF FF");
  // Behind the last device there is nobody to disturb, so all its 16 bits arrive: 4 + 15 = 19.
  EXPECT_EQ(line.digital(19), 1);
}

// Other models have none, though their template may have been made from a power-quality meter's.
TEST(ModbusConfig, StatisticsStandBehindTheValuesOfTheirMeter) {
  // Ten values and four blocks of five statistics make 30 analogs for the meter. The same template
  // under "standard" counts 10, as its statistics lines take no room there.
  for (const auto& [model, second] : {std::pair{"apq9100", 30}, {"standard", 10}}) {
    Master line(
        "1,YCCMD,3,0,10\r\n"
        "4,YCSTATICSDATA,MAX,11,5\r\n"
        ",,AVERGE,16,5\r\n"
        ",,MIN,21,5\r\n"
        ",,CP95,26,5\r\n",
        {{.address = 1, .model = model}, {.address = 2, .model = model}});
    EXPECT_EQ(line.port().devices[1].ai.at(0), second) << model;
  }
}

// Of each relay's 16 digitals the site uses four, as the units of rtubegin say.
TEST(ModbusConfig, BothLinesOfAPairHaveTheMainPortsUnits) {
  const std::string units = "\r\nrtubegin,2,0,4,0,0,0,0,0,4,0,0,0,0,one,,,,two,,,,";
  const BenchPort line{.protocol = "MODBUS",
                       .settings = MasterLine{.sequence = "d"}.with({{}, {.address = 2}}),
                       .analogs = 0,
                       .digitals = 8,
                       .counters = 0,
                       .controls = 0,
                       .points = "1,0,8,end"};
  // Goes through which port of the pair is the main one, whether the other port names the units
  // too, and which of the two lines is in use.
  for (const int main : {0, 1})
    for (const bool both : {false, true}) {
      std::vector<BenchPort> lines{line, line};
      for (BenchPort& each : lines) each.pair = main == 0 ? "1,2" : "2,1";
      for (const int port : {0, 1})
        if (port == main || both) lines[port].points += units;
      PortBench bench(lines, {{"inf/meter.inf", "1,YAOXINCMD,3,0,1"}});
      for (const int used : {0, 1}) {
        // Both entries of the pair have to name the same line, since either may be the one that is
        // looked at.
        SioParam[0].CurrentPort = SioParam[1].CurrentPort = static_cast<BYTE>(used);
        for (const char* reply : {"01 03 02 00 01", "02 03 02 00 02"}) {
          std::string request;
          // Waits at most 100 * 10 ms for the request, as a reply counts only for a question that
          // was asked.
          for (int i = 0; i < 100 && request.empty(); ++i) {
            bench.run(10ms);
            request = bench.sent(used);
          }
          bench.receive(Rtu(reply), used);
        }
        std::string shown;
        for (int i = 0; i < 8; ++i) shown += bench.digital(i, main) != 0 ? '1' : '0';
        // The first relay sends 1, which is bit 0, and the second one sends 2, which is bit 1.
        // With four digitals to a unit they are points 0 and 4 + 1 = 5. With 16 to a relay the
        // second would be 17, beyond the line's 8.
        EXPECT_EQ(shown, "10000100") << "main " << main << ", in use " << used << both;
        // The points are cleared so that the next line in use can't pass with what this one has
        // left.
        for (int i = 0; i < 8; ++i) bench.setDigital(i, 0, main);
      }
    }
}

// Each of a double channel may name fewer units than the port that has the points.
TEST(ModbusConfig, TheOtherChannelMayNameFewerUnits) {
  const std::string devices =
      MasterLine{.sequence = "d"}.with({{}, {.address = 2}, {.address = 3}});
  // This test writes the whole configuration itself, because the two ports must differ in their
  // units. That is why the bench gets an empty list of ports.
  std::string site = "configbegin,128" + std::string(24, ',') + "V2.07,0,end\r\n";
  // Port 1 names three units with four digitals each, port 2 just one. Both must put the third
  // device at 2 * 4 = 8.
  for (const int port : {1, 2})
    site += "portbegin," + std::to_string(port) +
            ",9600,N,8,1,0,0,,1,0,0,0,MODBUS,,,1,0,12,0,0,0,0,0,1,1," + std::to_string(2 - port) +
            ",0,,1,0.03,0,end\r\nmeasurebegin,1,0,12,end\r\n" +
            (port == 1 ? "rtubegin,3,0,4,0,0,0,0,0,4,0,0,0,0,0,4,0,0,0,0,a,,,,b,,,,c,,,,end\r\n"
                       : "rtubegin,1,0,4,0,0,0,0,a,,,,end\r\n") +
            "protocolbegin," + devices + "\r\n";
  const PortBench bench(std::vector<BenchPort>{},
                        {{"config.ini", site}, {"inf/meter.inf", "1,YAOXINCMD,3,0,1"}});
  for (const int port : {0, 1})
    EXPECT_EQ(static_cast<MODBUSPORTPARAM*>(SioParam[port].ExtInfo)->devices[2].di.at(0), 8);
}

// Reads one template for a family with 16 points to a register, without any device on the line.
// The result is shared, so it outlives the bench that ends with this function.
std::shared_ptr<const MODBUSTEMPLATE> Read(const std::string& lines, int family = 33) {
  PortBench bench{"MODBUS", "0,0,a,end", {{"inf/meter.inf", lines}}};
  return ModbusGetDevParamFromTemplateFile(0, "meter", family, 16);
}

// What a line with several events counts up depends on the family. For "3,YX,1,160,5,,,3" family
// 10 counts the information number, 5 to 7, and family 8 counts the function, 160 to 162. Where
// the masters' name is blank, all three get the first event's, 160/5.
TEST(ModbusTemplate, PointsOfEvents) {
  const struct {
    int family;
    const char* line;
    const char* points;  // function, information number, then the masters' names for them
  } cases[] = {
      {10, "3,YX,1,160,5,,,3", "160/5 160/5, 160/6 160/5, 160/7 160/5, "},
      {8, "3,YX,1,160,5,,,3", "160/5 160/5, 161/5 160/5, 162/5 160/5, "},
      {42, "2,YX,1,1,2,3,4,9,2", "1/2 3/4, 1/2 4/5, "},
      {84, "2,YX,1,1,2,3,4,9,2", "1/3 2/4, 2/3 2/4, "},
      {60, "1,YX,1,1,2", "1/0 2/0, "},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.family);
    std::string points;
    const auto map = Read(test.line, test.family);
    for (const DBINFO& p : map->points)
      points += std::to_string(p.m_u8Fun) + "/" + std::to_string(p.m_u8Inf) + " " +
                std::to_string(p.m_u8ProvFun) + "/" + std::to_string(p.m_u8ProvInf) + ", ";
    EXPECT_EQ(points, test.points);
  }
}

// A request for Siemens states has four items, the last of them its type. Of type 1, ten registers
// are five points, so the second request begins at point 5 and adds six: 11 in all. Its own type
// is missing, as the line ends there.
TEST(ModbusTemplate, RequestsWithTypesAndDataPackets) {
  const auto map = Read(
      "1,SIEMENSCMD,3,0,10,1,4,20,6\r\n"
      "1,DATAPACKET,3,1,100,0,4,3,2\r\n");
  const auto& list = map->groups[GROUP_DI];
  ASSERT_EQ(list.requests.size(), 2u);
  EXPECT_EQ(list.requests[0].type, 1);
  EXPECT_EQ(list.requests[1].firstPoint, 5);
  EXPECT_EQ(list.requests[1].function, 4);
  EXPECT_EQ(list.points, 11);
  ASSERT_EQ(map->packets.size(), 2u);
  EXPECT_EQ(map->packets[0].packets, 4);
  // The line ends after two of this packet's items. The packet is still listed, with 0 for what is
  // missing.
  EXPECT_EQ(map->packets[1].count, 0);
}

// One line holds 50 requests, and this is the border: with exactly 50 the log stays silent, with
// 51 it tells of it.
TEST(ModbusTemplate, RequestsThatFindNoRoomAreTold) {
  std::string requests = "1,YCCMD";
  for (int i = 0; i < 50; ++i) requests += ",3,0,1";
  for (const bool more : {false, true}) {
    // The log may still have lines from before, which would let the search below find an old
    // message.
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const Master line(requests + (more ? ",3,0,1\r\n" : "\r\n"));
    std::string log;
    // The zero byte as the end of line makes this read the whole log at once.
    std::getline(std::ifstream(FilePath(paths::kRunningLog)), log, '\0');
    EXPECT_EQ(log.find("more than 50 requests") != log.npos, more);
  }
}

// Two whole numbers and two floats; analog 4 shows the one set point.
TEST(ModbusConfig, AFloatsFactorAndAMissingSetPointAreTold) {
  const std::string values = "1,YCCMD,3,0,6\r\n4,AIREG,1,2,f2,2\r\n";
  const std::string setPoint = "1,YSCMD,16,1,0\r\n";
  const struct {
    // The expected text is empty where nothing may be told. A factor of 0.1 for all four analogs
    // is told for the two floats, 3 and 4; given to the whole numbers alone, with 0.001 as the
    // floats' second factor, it is not.
    std::string map, points, told;
  } cases[] = {
      {values + setPoint, "1,,,,0.1,,,,,,,,2,1,,,,,,0.001,,,,,,2,AOCTRL,1,4,1", ""},
      {values + setPoint, "1,,,,0.1,,,,,,,,4,AOCTRL,1,4,1",
       "port 1: analog 3 is a float: only its second factor multiplies it (2 such)\n"},
      {values, "1,,,,,,,,,,,,4,AOCTRL,1,4,1",
       "port 1: analog 4 has a set point that no template describes (1 such)\n"},
  };
  for (const auto& test : cases) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const Master line(
        test.map, {{}}, {},
        {.analogs = 4, .digitals = 0, .counters = 0, .controls = 0, .points = test.points});
    std::ifstream log(FilePath(paths::kRunningLog));
    std::string told;
    // Keeps only the two kinds of message in question, and each from its port on, so that whatever
    // stands before it in the line doesn't matter.
    for (std::string text; std::getline(log, text);)
      if (text.find("is a float") != text.npos || text.find("no template") != text.npos)
        told += text.substr(text.find("port 1")) + "\n";
    EXPECT_EQ(told, test.told) << test.points;
  }
}

// Digitals 31 and 32 show which of the two devices is online.
TEST(ModbusConfig, AnInputOnTheDigitalOfItsDevicesStateIsTold) {
  // Two devices with 15 inputs end at digital 30, just below the states. With 16 they reach 32 and
  // cover both. If the line has 31 digitals only one of the two is there, and with 30 neither is.
  const auto told = [](int count) {
    return Format(
        "port 1: digital 31 shows whether device 1 is online, but inf/meter.inf has an input "
        "there (%d such): show it behind the inputs\n",
        count);
  };
  const struct {
    std::string map;
    int digitals;
    std::string told;
    // Left at its default, the round also asks for digitals. With "ap" it doesn't, and inputs that
    // are never read can't cover a state.
    std::string sequence = "adpe";
  } cases[] = {
      {"1,YAOXINCMD,2,0,15", 32, ""},
      {"1,YAOXINCMD,2,0,16", 32, told(2)},
      {"1,YAOXINCMD,2,0,16", 31, told(1)},
      {"1,YAOXINCMD,2,0,16", 30, ""},
      {"1,YAOXINCMD,3,0,1", 32, told(2)},
      // Of each register the first four bits are points.
      {"1,YAOXINCMD,3,0,1\n1,YXBIT,1,0,4", 32, ""},
      // Of each byte there are never more than eight.
      {"16,YX,1,160,1,,,16\n1,YAOXINCMD,2,0,8\n1,YXBIT,1,0,16", 32, ""},
      // The second device's events are its digitals 1 to 16, and only the first 8 are read.
      {"1,YAOXINCMD,2,0,8\n16,YX,1,160,1,,,16", 32, ""},
      // Nobody asks for digitals, or only behind a control.
      {"1,YAOXINCMD,2,0,16", 32, "", "ap"},
      {"1,YAOXINCMD,2,0,16\n1,YKCMD,5,1,0,16,0,0,1,16,65280,0", 32, told(2), "ap"},
  };
  for (const auto& test : cases) {
    const Master line(test.map, {{.address = 1}, {.address = 2}}, {.sequence = test.sequence},
                      {.digitals = test.digitals});
    EXPECT_EQ(Logged("is online"), test.told) << test.map;
  }
}

// Behind an input that is missing, the next device's alarms have their neighbours' names.
TEST(ModbusConfig, AForgottenInputIsTold) {
  constexpr std::pair<const char*, int> kCases[] = {
      {"1,YAOXINCMD,2,0,15", 0},
      {"1,YAOXINCMD,2,0,14", 28},
      {"14,YX,1,160,1,,,14\n1,YAOXINCMD,2,0,15", 29},  // of the last one nobody knows
      {"1,YCCMD,3,0,2", 0},
  };
  for (const auto& [map, inputs] : kCases) {
    const Master line(map, {{.address = 1}, {.address = 2}}, {}, {.digitals = 32});
    EXPECT_EQ(Logged("before its devices' states"),
              inputs == 0 ? ""
                          : Format("port 1: its line has 30 digitals before its devices' states, "
                                   "its templates have %d inputs\n",
                                   inputs))
        << map;
  }
}

// One template with one line of each kind. Points are counted from 1 in the template and from 0 in
// the fields, so the expected numbers are one lower than the written ones.
TEST(ModbusTemplate, PanelsAndRecords) {
  const std::string lines =
      "4,LEDYC,2,1,0.5,3,255,4\r\n"
      "2,LEDDI,3,10,2\r\n"
      "1,AIWAVE,Ia,A,,A,0.01,,,,,,,\r\n"
      "1,DIWAVE,Trip,,,1\r\n"
      "1,YCSTATICSDATA,CP95,11,5\r\n"
      "2,YCALARM,3,2\r\n"
      ",,7,4\r\n"
      "1,LEDNO,3,200,10,2\r\n";
  const auto map = Read(lines, 54);
  const MODBUSPANELS& panels = map->panels;
  ASSERT_EQ(panels.values.size(), 4u);
  // The line begins at point 255, which is 254 from 0, and the fourth value is 254 + 3 = 257. The
  // number must not be cut to a byte on the way.
  EXPECT_EQ(panels.values[3].pointNo, 257);
  EXPECT_EQ(panels.values[3].portNo, 2);
  EXPECT_FLOAT_EQ(panels.values[3].fFactor, 0.5f);
  EXPECT_EQ(panels.leds[1].pointNo, 10);
  // The unit's prefix is blank in the line and becomes 's'.
  EXPECT_EQ(panels.analogChannels[0].Ps, 's');
  EXPECT_EQ(panels.digitalChannels[0].ChannelState, 1);
  EXPECT_EQ(panels.statistics[0].type, STATISTICSRANGE::CP95);
  EXPECT_EQ(panels.statistics[0].first, 10);
  EXPECT_EQ(panels.alarmAnalogs.first, 6);
  EXPECT_EQ(panels.alarmAnalogs.count, 6);
  ASSERT_EQ(panels.ledPanel.size(), 255u);
  EXPECT_EQ(panels.ledPanel[0].portNo, kOwnPort);
  EXPECT_EQ(panels.ledPanel[0].pointNo, 9);
  // The same line brings no panel under another family, so it is the family that decides, not the
  // keyword.
  EXPECT_TRUE(Read(lines)->panels.ledPanel.empty());
}

TEST(ModbusTemplate, EventNumbersBelongToSomeRelays) {
  const std::string lines = "1,GENUM,-1,5\r\n1,YCCMD,3,0,1\r\n";
  // The -1 in the line is not taken over: the limit becomes 1000, while the 5 beside it stands.
  EXPECT_EQ(Read(lines, 8)->clearEventsAt, 1000);
  EXPECT_EQ(Read(lines, 8)->eventsPerRequest, 5);
  // For this family the line with the event numbers doesn't keep the following one from being
  // read.
  EXPECT_FALSE(Read(lines, 33)->groups[GROUP_AI].empty());
  EXPECT_TRUE(Read(lines, 140)->groups[GROUP_AI].empty());  // its templates end there
}

// Damaged templates: nothing to expect but sound numbers.
TEST(ModbusTemplate, SurvivesNonsense) {
  // Among these are counts near the end of an int: adding 2000000000 to itself would overflow it.
  // The others have negative, huge or missing items, or a keyword alone. A map must come back for
  // each of them.
  for (const char* lines :
       {"2000000000,YX,1,1,1,1,1,2000000000", "-5,YKCMD,5,1", "99999,AIREG,f200,99999",
        "1,YCCMD,3,0,65535,3,0,65535\r\n65535,AIREG,1,99999999\r\n1,YCBYTE,1,1,65535",
        "2000000000,AOCTL,16,1,f2,0,2000000000", "2000000000,LEDYC,,,,,,2000000000", ",,,,", "YX",
        "4,YCSTATICSDATA,-2147483648,-2147483648,2147483647", "1,YCBYTE,2147483647,0,65535"})
    EXPECT_NE(Read(lines), nullptr) << lines;
}

}  // namespace
