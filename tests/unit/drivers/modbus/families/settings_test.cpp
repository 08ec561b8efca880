// Settings of relays and of power-quality meters.
#include "drivers/modbus/families/settings.h"

#include <filesystem>
#include <fstream>

#include "base/paths.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/meters/apq9100.h"
#include "drivers/modbus/modbus.h"
#include "point/pointimage.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

// Drives the Modbus driver over a simulated line and checks settings from the template text to the
// frames on the wire. The first test parses template lines and compares the resulting blocks and
// formats as text. The later ones share a bench where port 0 talks to a meter and port 1 collects
// operation results: values go into point records, operations start reads or writes, and the test
// plays the meter's answers. Frames are taken from the line as they are checked, so leftovers must
// be fetched before the next expectation. The last test checks how record files are numbered.
TEST(ModbusSettings, AreListedByFamily) {
  const std::string reads = "1,PFCMD,3,0,40,3,100,30\r\n";
  // In the first case the blocks hold 1 and 4 settings, five together. The line at 100 repeats
  // four times and 200 fills the fifth place with the default format, so 300 is left out. An empty
  // count takes a default instead: 40 in family 16, 30 in families 10 and 20.
  const struct {
    int family;
    std::string lines;
    const char* counts;    // settings/function code of each CPU
    const char* settings;  // register:format/registers*factor+delta
  } cases[] = {
      {16, reads + "2,SETTING,1,4\r\n,,100,3,2,0.1,5,4\r\n,,200\r\n,,300\r\n", "1/0 4/0 ",
       "100:3/2*0.1+5 101:3/2*0.1+5 102:3/2*0.1+5 103:3/2*0.1+5 200:2/1*1+0 "},
      {16, reads + "2,SETTING,,25\r\n", "40/0 25/0 ", ""},
      {16, reads + "1,SETTING,3\r\n,,100,3,2,1,0,10\r\n,,200\r\n", "3/0 ",
       "100:3/2*1+0 101:3/2*1+0 102:3/2*1+0 "},
      {16, "2,SETTING,1,4\r\n,,100,3\r\n", "", ""},  // nothing reads them
      {8, reads + "1,SETTING,3\r\n,,200,f003,1,2\r\n,,300,?\r\n", "3/0 ",
       "200:2/2*1+0 201:2/2*1+0 300:0/1*1+0 "},
      {9, reads + "1,SETTING,1\r\n,,200,XYZ\r\n", "1/0 ", "200:35/1*1+0 "},
      {10, reads + "3,SETTING,12,3\r\n,,,4\r\n,,5,3\r\n", "12/3 30/4 5/3 ", ""},
      {20, reads + "2,SETTING,7,\r\n", "7/0 30/0 ", ""},
      {66, reads + "3,SETTING,100,1,2\r\n,,0,2,3\r\n,,9,9,9\r\n", "", "100:1/2*1+0 100:2/3*1+0 "},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(std::to_string(test.family) + " " + test.lines);
    PortBench bench{"MODBUS", "0,0,a,end", {{"inf/meter.inf", test.lines}}};
    const auto map = ModbusGetDevParamFromTemplateFile(0, "meter", test.family, 16);
    std::ostringstream counts, settings;
    // The braces turn the function code into an int, so it prints as a number even if the field is
    // byte-sized.
    for (const SETTINGBLOCK& block : map->settingBlocks)
      counts << block.count << '/' << int{block.function} << ' ';
    for (const SETTINGFORMAT& s : map->settingFormats)
      settings << s.address << ':' << s.format << '/' << int{s.registers} << '*' << s.factor << '+'
               << s.delta << ' ';
    EXPECT_EQ(counts.str(), test.counts);
    EXPECT_EQ(settings.str(), test.settings);
  }
}

// --- apq9100 ----------------------------------------------------------------------------

// Four settings in two blocks; port 1 stands for the station that edits them.
struct Meter : PortBench {
  // Static because the station's callback captures nothing and can't reach a bench; the
  // constructor therefore empties it for the next test.
  static inline std::string results;
  explicit Meter(double retryTime = 1)
      : PortBench(Ports(retryTime),
                  {{"inf/meter.inf", "1,PFCMD,3,0,4,3,4,4\r\n1,YCCMD,3,50,1\r\n"}}) {
    results.clear();
  }
  // Static because the base class needs the ports before this object exists. The function table is
  // static too, so the pointer to it outlives the bench.
  static std::vector<BenchPort> Ports(double retryTime) {
    static const FUNCTION_CALL station{.Timer = [](int) {},
                                       .WriteOperationProcess =
                                           [](int, int operation, int, int result) {
                                             results +=
                                                 std::to_string(operation) + (result ? "+" : "-");
                                           }};
    return {{.protocol = "MODBUS",
             .settings = MasterLine{.sequence = "a", .rest = "1"}.with({{.model = "apq9100"}}),
             .fixes = 4,
             .retryTime = retryTime},
            {.protocol = "DEMO1", .forwarding = true, .driver = &station}};
  }
  // Group 0 holds what the meter is known to have, group 1 the values that a station prepares.
  void set(int setting, float value, BYTE group = 0) {
    FIX_DEF record{};
    record.fixgroupno = group;
    record.fixdatavalue.fValue = value;
    SetPntMsg(0, setting, &record, PNT_FIX, PNT_SECOND_VALUE);
  }
  float setting(int setting) {
    FIX_DEF record{};
    GetPntMsg(0, setting, &record, PNT_FIX, PNT_SECOND_VALUE);
    return record.fixdatavalue.fValue;
  }
  // The meter answers its requests for this long; writes come back.
  std::string live(int milliseconds) {
    std::string writes;
    // Each round is one 10 ms tick. Register 0x32 is the 50 of the template's YCCMD. A write is
    // acknowledged with its first six bytes, which are 17 characters: address, function, start and
    // count, without the data.
    for (int i = 0; i < milliseconds; i += 10) {
      run(10ms);
      const std::string frame = sent();
      if (frame.starts_with("01 03 00 32"))
        receive(Rtu(Readout(frame, "00 07")));
      else if (frame.starts_with("01 10"))
        receive(Rtu(frame.substr(0, 17)));
      if (frame.starts_with("01 10")) writes += (writes.empty() ? "" : " | ") + frame;
    }
    return writes;
  }
  // An empty reply leaves the request unanswered.
  void exchange(const std::string& request, const std::string& reply) {
    run(100ms);
    EXPECT_EQ(sent(), Rtu(request));
    if (!reply.empty()) receive(Rtu(reply));
  }
  void operate(int operation, int value) {
    // The pending record names port 1 as the asker, which is where the result is reported.
    PROV_WRITEOPERATION_DEF& pending = SioParam[0].m_psVelox->ProvWriteOperationMsg;
    pending.m_iCmdFrom = 2;
    pending.m_iProvPortIdx = 1;
    pending.m_iWriteOperateCommand = operation;
    pending.OperationValue = value;
    SetText(pending.m_strLDevicename, "PQMonitorPQM1");
    WRITEOPERATION_PARAM param{operation, 0, value, 2};
    SendWriteOperationCommand(0, &param);
  }
};
// The last write tells the meter to take them over.
const std::string kFirst = "3F 80 00 00 40 00 00 00", kSecond = "40 40 00 00 40 80 00 00";
// The second write covers six registers from 4 on: four for the last two settings, and registers 8
// and 9 for the closing 1.
std::string Written(const std::string& first, const std::string& second) {
  return Rtu("01 10 00 00 00 04 08 " + first) + " | " +
         Rtu("01 10 00 04 00 06 0C " + second + " 00 00 00 01");
}

TEST(ModbusApq9100, OnlyKnownSettingsAreWrittenWhenItComesBack) {
  Meter meter;
  EXPECT_EQ(meter.live(1000), "");
  // Settings 0 to 2 become 1, 2 and 3. One gap is enough to hold back the whole set.
  for (int i = 0; i < 3; ++i) meter.set(i, static_cast<float>(i + 1));
  meter.run(40s);  // silent
  meter.sent();
  EXPECT_EQ(meter.live(1000), "");  // nobody knows the fourth
  meter.set(3, 4);
  meter.run(40s);
  meter.sent();
  EXPECT_EQ(meter.live(1500), Written(kFirst, kSecond));

  // Lets unit 1 send for a second and then unit 0 again, and drops the requests that left
  // meanwhile.
  const auto changeTwins = [&] {
    for (const int sender : {1, 0}) {
      for (const int unit : {0, 1}) DsDedurizuvu.FendMsg.SendTxdDataFlag[unit] = unit == sender;
      meter.run(1s);
    }
    meter.sent();
  };
  changeTwins();
  EXPECT_EQ(meter.live(1500), "") << "somebody may have changed them through the twin";
  meter.operate(8, 0);
  // A fresh reading makes the settings known again. The halves are swapped against the earlier
  // values, so the write after the next silence shows that it uses this reading.
  meter.exchange("01 03 00 00 00 04", "01 03 08 " + kSecond);
  meter.exchange("01 03 00 04 00 04", "01 03 08 " + kFirst);
  meter.run(40s);
  meter.sent();
  EXPECT_EQ(meter.live(1500), Written(kSecond, kFirst));
}

TEST(ModbusApq9100, StationsReadAndWriteSettings) {
  Meter meter;
  meter.live(500);
  meter.operate(8, 0);
  meter.exchange("01 03 00 00 00 04", "01 03 08 " + kFirst);
  EXPECT_EQ(Meter::results, "");
  // The operation succeeds only with the second block. Setting 2 is the first number in it, hence
  // 3.
  meter.exchange("01 03 00 04 00 04", "01 03 08 " + kSecond);
  EXPECT_EQ(Meter::results, "8+");
  EXPECT_FLOAT_EQ(meter.setting(2), 3);

  // New settings wait in the group behind the meter's own.
  meter.operate(1, 1);
  EXPECT_EQ(Meter::results, "8+1-");  // there are none yet
  for (int i = 0; i < 4; ++i) meter.set(i, 1, 1);
  meter.operate(1, 1);
  const std::string ones = "3F 80 00 00 3F 80 00 00";
  EXPECT_EQ(meter.live(500), Written(ones, ones));
  EXPECT_EQ(Meter::results, "8+1-1+");
  // Once the meter has acknowledged both writes, the new values count as its own in group 0.
  EXPECT_FLOAT_EQ(meter.setting(2), 1);

  meter.operate(2, 1);  // the group that it has
  EXPECT_EQ(meter.live(500), Written(ones, ones));
  meter.operate(2, 2);  // none that it could have
  EXPECT_EQ(Meter::results, "8+1-1+2+2-");
  meter.operate(1, 1);
  // Function 0x10 with its high bit set is a refusal, and one refused block fails the operation.
  meter.exchange("01 10 00 00 00 04 08 " + ones, "01 90 04");
  EXPECT_EQ(Meter::results, "8+1-1+2+2-1-");
}

TEST(ModbusApq9100, AnOperationThatIsOverWritesNothingMore) {
  // The longer retry time keeps the first write open, so the acknowledgement after 12 s still
  // finds its request. It must neither start the second block nor change group 0.
  Meter meter(20);
  meter.live(500);
  for (int i = 0; i < 4; ++i) meter.set(i, 1, 1);
  meter.operate(1, 1);
  meter.exchange("01 10 00 00 00 04 08 3F 80 00 00 3F 80 00 00", "");
  meter.run(12s);  // the station waits no longer
  meter.receive(Rtu("01 10 00 00 00 04"));
  EXPECT_EQ(meter.live(500), "");
  EXPECT_FLOAT_EQ(meter.setting(0), 0);
}

TEST(ModbusApq9100, RecordsAreNumberedOn) {
  PortBench bench{"MODBUS", "0,0,a,end"};
  namespace fs = std::filesystem;
  const fs::path folder = FilePath(paths::kMeterRecordFolder);
  EXPECT_EQ(GetAndJudgeFaultWaveNoFromFaultWaveFileName("PQM1"), 0);
  fs::create_directories(folder);
  const auto keep = [&](const std::string& name, int age) {
    // The temporary stream closes at the end of this statement. Were it still open, its late write
    // would replace the age set next.
    std::ofstream(folder / name) << "x";
    fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(age));
  };
  keep("PQM1_007.cfg", 3);
  keep("PQM1_012.cfg", 1);
  // The newest file of all, but of another device whose name merely begins alike.
  keep("PQM12_099.cfg", 0);
  EXPECT_EQ(GetAndJudgeFaultWaveNoFromFaultWaveFileName("PQM1"), 12);
  // Numbers 1000 to 2999 don't raise the result, but so many files make the call delete the oldest
  // one, 007.
  for (int i = 0; i < 2000; ++i) keep("PQM1_" + std::to_string(i + 1000) + ".dat", 2);
  EXPECT_EQ(GetAndJudgeFaultWaveNoFromFaultWaveFileName("PQM1"), 12);
  EXPECT_FALSE(fs::exists(folder / "PQM1_007.cfg"));
}

}  // namespace
