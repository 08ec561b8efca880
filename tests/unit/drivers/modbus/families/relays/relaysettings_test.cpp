// A protection host reads and writes the settings of relays.
#include "drivers/modbus/families/relays/relaysettings.h"

#include "base/text/format.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/families/settings.h"
#include "unit/drivers/modbus/families/relays/relaybench.h"

namespace {

std::string Real(float value) { return Dword(std::bit_cast<unsigned>(value)); }
// A number the host writes has a type byte, a 00 and the float. With type 00 the table's factor
// and offset apply, with type 01 the value goes to the register as it is, cut to a whole number.
// In the relay's own list a number lacks the 00, so expected answers put Real straight behind the
// type.
std::string Number(float value, const std::string& type = "00") {
  return type + " 00 " + Real(value);
}
// The length is one byte, printed as two hex digits, so a text here must stay below 256
// characters. Texts look the same in both directions.
std::string Text(const std::string& text) { return Format("03 %02zX ", text.size()) + HexOf(text); }
// The leading five bytes stay the same whatever group, CPU or first setting was asked for. After a
// write from setting 2, too, the host gets the whole list.
std::string Settings(const std::string& items) { return "3: " + Tidy("01 00 00 00 01 " + items); }

// Register 101 is no setting.
constexpr char kP12y[] =
    "1,PFCMD,3,100,7,3,200,1\n2,SETTING,4,3\n,,100,2,1,0.5,1\n,,102,1,2\n,,104,10,2\n,,106,1,1,0\n,"
    ",200,1,1,0.01\n,,201,2,2\n,,203,1,1,0.01,100";
// Five settings lie in the block at register 100 and one in the block at 200, so the one at 200 is
// the sixth when they are counted through.
constexpr char kP14x[] =
    "1,PFCMD,3,100,9,3,200,1\n2,SETTING,5,1\n,,100,1,1,0.01\n,,101,37,1\n,,102,35,2\n,,104,12,4\n,,"
    "108,3,1\n,,200,2,1";
// The blocks start at 0x1E00 and 0x2000. Each read takes seven registers: one that names the unit
// and three values of two registers, of which two are settings.
constexpr char kSepam[] = "1,PFCMD,3,7680,7,3,8192,7\n1,SETTING,2,9";

TEST(RelaySettings, AreReadInEachMakersFormats) {
  // FF FC is -4, and with factor 0.5 and offset 1 that makes -1. 77 77 is register 101 and must
  // not show up. The next two registers make 65538, and the text ends at its zero byte. The data
  // stops before register 106, so there is no fourth item.
  const std::string p12y = "FF FC 77 77 00 01 00 02 41 42 43 00";
  const std::string p12yItems = "00 " + Real(-1) + "00 " + Real(65538) + Text("ABC");
  const struct {
    const char* model;
    const char* meter;
    std::string data, items;
    const char* groupAndCpu = "FF 01";
  } cases[] = {
      {"alstomp127", kP12y, p12y, p12yItems},
      {"alstomp63x", kP12y, p12y, p12yItems},
      {"alstomp12x", kP12y, "01 2C", "00 " + Real(3), "FF 02"},
      {"alstomp143", kP14x, "01 F4 00 02 00 01 00 00 1F 49 07 06 05 03 18 00 4F 4B",
       "00 " + Real(5) + "01 " + Real(2) + "00 " + Real(65536) + Text("24-03-05 06:07:08.009") +
           Text("OK")},
      // Nobody knows F040, which ends the list.
      {"gel90",
       "1,PFCMD,3,100,24\n1,SETTING,7\n,,1,F002\n,,2,F060\n,,3,F051\n,,4,F205\n,,5,F143\n,,6,"
       "F040\n,,7,F001",
       "FF FE 42 C8 00 00 03 05 07 E8 " + HexOf("twelve bytes") + "00 01 00 00 " + Zeroes(8),
       "80 " + Real(-2) + "80 " + Real(100) + "00 " + Real(0) + Text("twelve bytes") + "80 " +
           Real(65536)},
      {"abb", "1,PFCMD,3,100,1\n1,SETTING,1", "00 07", ""},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    Relays line(test.model, test.meter);
    // The refusal comes first, on the same line, so the second round also shows that a refused
    // read doesn't block the next one.
    for (const bool refuses : {true, false}) {
      line.ask(1, "", test.groupAndCpu);
      EXPECT_THAT(line.request(), testing::StartsWith("01 03 00"));
      line.receive(Rtu(refuses ? "01 83 02" : Registers(test.data)));
      // A refused read ends with the refusal: neither settings nor "over" follow it.
      EXPECT_EQ(line.heardSoon(), (refuses ? Texts{"taken", "refused"}
                                           : Texts{"taken", Settings(test.items), "over"}));
    }
  }
}

// Every item is checked before the first write leaves. In "negative behind a good one" setting 1
// could take its 1, but setting 2 is unsigned and can't take -1, so neither is written.
TEST(RelaySettings, AreWrittenWholeOrRefused) {
  const struct {
    const char* what;
    const char* model;
    unsigned first;
    std::string items;
    Texts writes;
    // The first byte is the group, the second the CPU. With FF in both, the settings of the first
    // block are meant.
    const char* groupAndCpu = "FF FF";
    // 21 writes a run of settings from the first one on, 22 only one, whatever follows it in the
    // request. In "only the first of one" type 01 makes 3.9 a 3; with factor and offset it would
    // have been 5.
    unsigned function = 21;
  } cases[] = {
      {"signed, wide, a short text",
       "alstomp127",
       1,
       Number(-1) + Number(70000) + Text("ABC"),
       {"01 06 00 64 FF FC", "01 10 00 66 00 02 04 00 01 11 70",
        "01 10 00 68 00 02 04 41 42 43 00"}},
      {"cut, in group 2", "alstomp63x", 1, Number(0.289F), {"01 06 00 C8 00 1C"}, "02 FF"},
      {"whole but for a float's last digits",
       "alstomp63x",
       1,
       Number(0.29F),
       {"01 06 00 C8 00 1D"},
       "02 FF"},
      {"the same, and most of it is an offset",
       "alstomp127",
       3,
       Number(100.03F),
       {"01 06 00 CB 00 03"},
       "02 FF"},
      {"only the first of one",
       "alstomp127",
       1,
       Number(3.9F, "01") + Dword(2) + Number(1),
       {"01 06 00 64 00 03"},
       "FF FF",
       22},
      {"signed, but two registers", "alstomp127", 2, Number(5), {}, "02 FF"},
      {"too large", "alstomp127", 1, Number(700), {}, "02 FF"},
      {"negative behind a good one", "alstomp127", 1, Number(1) + Number(-1), {}},
      {"factor 0", "alstomp127", 4, Number(1), {}},
      {"no number", "alstomp127", 1, "00 00 7F C0 00 00", {}},
      {"setting 0", "alstomp127", 0, Number(1), {}},
      {"another group's", "alstomp127", 5, Number(1), {}},
      {"no such group", "alstomp127", 1, Number(1), {}, "03 FF"},
      {"nothing to write", "alstomp127", 1, Text("text"), {}},
      {"a text for a number is passed over",
       "alstomp143",
       1,
       Text("text") + Number(2, "01") + Number(65536) + Text("24-03-05 06:07:08.009"),
       {"01 06 00 65 00 02", "01 10 00 66 00 02 04 00 01 00 00",
        "01 10 00 68 00 04 08 1F 49 07 06 05 03 18 00"}},
      {"counted through all CPUs", "alstomp24x", 6, Number(7), {"01 06 00 C8 00 07"}, "FF 02"},
      {"no time", "alstomp143", 4, Text("24-03-05 06:07:xx.009"), {}},
      {"behind the table", "alstomp143", 6, Number(7) + Number(7), {}},
      {"no such CPU", "alstomp143", 1, Number(1), {}, "FF 03"},
      {"a unit",
       "sepam40",
       1,
       Number(500.9F) + Number(-2),
       {"01 10 21 00 00 05 0A 09 05 00 00 01 F4 FF FF FF FE"},
       "69 FF"},
      {"more than the unit has", "sepam40", 1, Number(1) + Number(2) + Number(3), {}},
      {"not from its start", "sepam40", 2, Number(1), {}},
      {"more than 32 bits", "sepam40", 1, Number(3e9F), {}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    const std::string model = test.model;
    // "sepam40" has a 4 in its name as well, so it must be asked for before the search for that
    // digit picks the P14x table.
    Relays line(model, model == "sepam40" ? kSepam : model.find('4') != model.npos ? kP14x : kP12y);
    line.ask(test.function, Dword(test.first) + test.items, test.groupAndCpu);
    // This is heard before any write gets its echo: "taken" means that the request is sound, not
    // that the relay has stored anything.
    EXPECT_EQ(line.heard(), Texts{test.writes.empty() ? "refused" : "taken"});
    for (const std::string& write : test.writes) line.echo(write);
    // Behind the expected writes there may be a read, but no further write. For the refused cases
    // this shows that nothing was sent.
    EXPECT_THAT(line.request(), testing::AnyOf("", testing::StartsWith("01 03")));
  }
}

// The last number in the table's row is a repeat count: one row describes registers 100 and 101, a
// setting each.
TEST(RelaySettings, AreReadBackAfterTheLastWrite) {
  for (const bool p14x : {false, true}) {
    Relays line(p14x ? "alstomp143" : "alstomp127",
                "1,PFCMD,3,100,2\n1,SETTING,2\n,,100,1,1,1,0,2");
    line.ask(21, Dword(1) + Number(5) + Number(6));
    line.echo("01 06 00 64 00 05");
    line.echo("01 06 00 65 00 06");
    EXPECT_EQ(line.heard(), Texts{"taken"});
    // Setting 2 reads 4 although 6 was written and echoed. The settings are read a second time
    // before the host hears of them, and then it gets the relay's 4, not its own 6.
    for (int i = 0; i < 2; ++i) line.exchange("01 03 00 64 00 02", Registers("00 05 00 04"));
    const std::string now = Settings("00 " + Real(5) + "00 " + Real(4));
    // After a write the P14x sends the settings without an "over", though a plain read ends with
    // one on both.
    EXPECT_EQ(line.heardSoon(), (p14x ? Texts{now} : Texts{now, "over"}));

    // What follows a write that the relay refuses doesn't leave.
    line.ask(21, Dword(1) + Number(7) + Number(8));
    line.exchange("01 06 00 64 00 07", "01 86 03");
    // No read follows either, as nothing was changed. Below, where the first of two writes got
    // through, the settings are read and show 7 beside the old 4.
    EXPECT_EQ(line.request(), "");
    EXPECT_EQ(line.heard(), (Texts{"taken", "refused"}));

    // What is in front of it is in force.
    line.ask(21, Dword(1) + Number(7) + Number(8));
    line.echo("01 06 00 64 00 07");
    line.exchange("01 06 00 65 00 08", "01 86 03");
    EXPECT_EQ(line.heard(), (Texts{"taken", "refused"}));
    line.exchange("01 03 00 64 00 02", Registers("00 07 00 04"));
    const std::string then = Settings("00 " + Real(7) + "00 " + Real(4));
    EXPECT_EQ(line.heardSoon(), (p14x ? Texts{then} : Texts{then, "over"}));
  }
}

// Modbus exception 5 says that the relay has accepted the request but needs time, and 6 that it is
// busy. Neither counts as a refusal, unlike 2 and 3 in the other tests.
TEST(RelaySettings, ARelayThatTakesLongToStoreThemRefusesNone) {
  Relays line("alstomp127", "1,PFCMD,3,100,2\n1,SETTING,2\n,,100,1,1,1,0,2");
  line.ask(21, Dword(1) + Number(5) + Number(6));
  // The next write leaves at once, as after an echo.
  line.exchange("01 06 00 64 00 05", "01 86 05");
  line.echo("01 06 00 65 00 06");
  for (int i = 0; i < 3; ++i) line.exchange("01 03 00 64 00 02", "01 83 06");  // while it does
  line.exchange("01 03 00 64 00 02", Registers("00 05 00 06"));
  line.run(90ms);
  EXPECT_EQ(line.heard(), (Texts{"taken", Settings("00 " + Real(5) + "00 " + Real(6)), "over"}));

  line.ask(22, Dword(1) + Number(7));
  line.exchange("01 06 00 64 00 07", "");
  // The repeated write meets a relay that is busy, perhaps with the first one. It isn't sent a
  // third time; the settings are read until they show the 7.
  line.exchange("01 06 00 64 00 07", "01 86 06");
  line.exchange("01 03 00 64 00 02", "01 83 06");
  line.exchange("01 03 00 64 00 02", Registers("00 07 00 06"));
  EXPECT_EQ(line.heardSoon(),
            (Texts{"taken", Settings("00 " + Real(7) + "00 " + Real(6)), "over"}));
}

// The port repeats nothing. But old settings beside new ones may be worse than either.
TEST(RelaySettings, ALostAnswerKeepsNoneOfThemBack) {
  for (const char* model : {"alstomp127", "alstomp143", "alstomp63x"})
    for (const char* gateway : {"", "01 86 0B"}) {
      SCOPED_TRACE(std::string(model) + gateway);
      Relays line(model, "1,PFCMD,3,100,2\n1,SETTING,2\n,,100,1,1,1,0,2");
      line.ask(21, Dword(1) + Number(5) + Number(6));
      line.exchange("01 06 00 64 00 05", gateway);
      line.echo("01 06 00 64 00 05");
      line.echo("01 06 00 65 00 06");
      line.exchange("01 03 00 64 00 02", Registers("00 05 00 06"));
      // Only the settings are compared, behind "taken", because what comes after them depends on
      // the model.
      EXPECT_EQ(line.heardSoon()[1], Settings("00 " + Real(5) + "00 " + Real(6)));
    }
}

// Whether the relay has taken it, its settings tell. That answer may get lost, too.
TEST(RelaySettings, OneWithoutAnAnswerIsReadBackBeforeTheHostHears) {
  const std::string silence, gateway = "01 86 0B";
  for (const auto& [p14x, answer] : {std::pair{false, silence}, {true, silence}, {true, gateway}})
    for (const int now : {7, 5, 0}) {
      SCOPED_TRACE(answer + std::to_string(now));
      Relays line(p14x ? "alstomp143" : "alstomp127",
                  "1,PFCMD,3,100,3\n1,SETTING,2\n,,100,1,1,1,0,1\n,,102,1,1,1,0,1");
      line.ask(22, Dword(2) + Number(7));
      for (int i = 0; i < 3; ++i) line.exchange("01 06 00 66 00 07", answer);
      // The first read is left without an answer and must be repeated. For 7 and 5 the second one
      // is answered below, for 0 none of the three is.
      for (int i = 0; i < (now == 0 ? 3 : 2); ++i) EXPECT_EQ(line.request(), "01 03 00 64 00 03");
      EXPECT_EQ(line.heard(), Texts{"taken"});
      if (now == 0) {
        // After three lost reads nothing more is sent, and the host hears a refusal without
        // settings.
        EXPECT_EQ(line.request(), "");
        EXPECT_EQ(line.heard(), Texts{"refused"});
        continue;
      }
      line.receive(Rtu(Registers(Format("00 01 00 02 00 %02X", now))));
      Texts told{Settings("00 " + Real(1) + "00 " + Real(static_cast<float>(now)))};
      if (!p14x) told.emplace_back("over");
      // The refusal comes before the settings, so the host knows how to take them when they
      // arrive.
      if (now != 7) told.insert(told.begin(), "refused");
      EXPECT_EQ(line.heardSoon(), told);
    }
}

// Reading back takes one step more here, as the unit has to be selected again before its registers
// can be read.
TEST(RelaySettings, SoIsASepams) {
  for (const std::string answer : {"", "01 90 0B"})
    for (const int now : {7, 5}) {
      SCOPED_TRACE(answer + std::to_string(now));
      Relays line("sepam40", kSepam);
      line.ask(21, Dword(1) + Number(7), "69 FF");
      // Silence brings the write out three times, but a gateway's exception only once, unlike with
      // the relays above.
      for (int i = answer.empty() ? 3 : 1; i > 0; --i)
        line.exchange("01 10 21 00 00 03 06 09 05 00 00 00 07", answer);
      line.echo("01 06 20 80 09 05");
      EXPECT_EQ(line.heard(), Texts{"taken"});
      // Only the first value was written, so only it is compared with the 7. The 8 is reported as
      // found, and the 9 is beyond the two settings in the table.
      line.exchange("01 03 20 00 00 07",
                    Registers("09 05 " + Dword(static_cast<unsigned>(now)) + Dword(8) + Dword(9)));
      // A Sepam's values reach the host as whole numbers of 32 bits, not as floats, though the
      // type byte is 00 as well.
      Texts told{Settings("00 " + Dword(static_cast<unsigned>(now)) + "00 " + Dword(8))};
      if (now != 7) told.insert(told.begin(), "refused");
      EXPECT_EQ(line.heardSoon(), told);
    }
}

// Group 69 leads to the block at 0x2000 and the unit 09 05, group 03 to the one at 0x1E00 and 09
// 03. The unit is written 0x80 behind the block's start, then the block is read.
TEST(RelaySettings, ASepamIsToldFirstWhichAreWanted) {
  Relays line("sepam40", kSepam);
  line.ask(1, "", "69 01");
  line.echo("01 06 20 80 09 05");
  line.exchange("01 03 20 00 00 07", Registers("09 05 " + Dword(500) + Dword(7) + Dword(8)));
  EXPECT_EQ(line.heardSoon(),
            (Texts{"taken", Settings("00 " + Dword(500) + "00 " + Dword(7)), "over"}));
  line.ask(1, "", "03 01");
  // Without the selection the registers could hold another unit's settings, so its refusal ends
  // the request and no read is sent.
  line.exchange("01 06 1E 80 09 03", "01 86 02");
  EXPECT_EQ(line.heardSoon(), (Texts{"taken", "refused"}));
}

TEST(RelaySettings, L90FormatsAreEncoded) {
  const struct {
    const char* name;
    // Type, number and text. The factor 0.5 counts for type 0 only: 5 becomes 10, or 00 0A, and 50
    // becomes the float 100, while -2 with type 1 stays -2.
    kit::ProtectValue value;
    const char* bytes;
  } cases[] = {{"F001", {0, 5}, "00 0A"},
               {"F004", {1, -2}, "FF FF FF FE"},
               {"F013", {1, 7}, "00 07"},
               {"F060", {0, 50}, "42 C8 00 00"},
               {"F207", {3, 0, "AB"}, "41 42 00 00"},
               {"F512", {1, 3}, "00 03"},
               {"F012", {1, 1}, ""},
               {"F600", {1, 1}, ""}};
  for (const auto& test : cases) {
    // The loop below ends only at a match, so each name in the cases must be one that
    // ModbusL90FormatName returns.
    SETTINGFORMAT setting{.factor = 0.5};
    while (ModbusL90FormatName(setting.format) != test.name) ++setting.format;
    BYTE room[8];
    ByteWriter to(room, sizeof room);
    // Empty bytes mark a format that can't be written. It must not report kDone, and the check
    // below wants the buffer left empty as well.
    EXPECT_EQ(ModbusL90SetValue(to, setting, test.value) == Encoded::kDone, *test.bytes != 0)
        << test.name;
    EXPECT_EQ(ToHex(room, to.size()), test.bytes) << test.name;
  }
}

}  // namespace
