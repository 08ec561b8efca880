// Disturbance records on their way to the protection host, and what breaks them off.
#include "base/text/format.h"
#include "unit/drivers/modbus/families/relays/relaybench.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// The shift binds before the mask, so Word(3 << 8) is "03 00 ". Negative values come out in two's
// complement: Word(-8) is "FF F8 ".
std::string Word(int value) { return Format("%02X %02X ", value >> 8 & 255, value & 255); }
// Year 0x18 is 24, and the last two bytes count milliseconds within the minute: 0x1F49 is 8009, or
// 8.009 s. Time(7) is therefore the 060708009 of the file names.
std::string Time(int minute) { return "00 18 03 05 06 " + Format("%02X", minute) + " 1F 49 "; }
// A list of one name, whose length includes the closing zero: sixteen characters are announced as
// 11.
std::string Named(const std::string& name) {
  return Format("01 %02zX ", name.size() + 1) + HexOf(name) + "00";
}

// --- Sepam ------------------------------------------------------------------------------

struct SepamRecords : testing::Test {
  // Files of 3 and 4 bytes.
  void lists(const std::vector<int>& minutes, int registers = 14) {
    // The head takes 12 bytes, or six registers, and a record's time takes four more. The usual 14
    // registers therefore hold two records, while the count may tell of more than fit.
    std::string data = Zeroes(4) + Word(3) + Dword(4) + Word(static_cast<int>(minutes.size()));
    for (const int minute : minutes) data += Time(minute);
    // A register is six characters, as in "AB CD ", so the padded text is cut to exactly what was
    // asked for.
    data = Tidy(data + Zeroes(250)).substr(0, 6 * static_cast<std::size_t>(registers));
    line.exchange("01 03 22 04 " + Word(registers), Registers(data));
  }
  // A record is chosen by writing its time back to the relay.
  void selected(int minute) { line.echo("01 10 22 00 00 04 08 " + Time(minute)); }
  // The first register has the exchange number in its high byte and the size of the text in its
  // low one: block(3, "cf") sends "03 02 63 66". Acknowledging writes the number back with a size
  // of zero. Pass false for taken where no acknowledgement may follow or where the test answers it
  // itself.
  void block(int exchange, const std::string& text, bool taken = true) {
    line.exchange("01 03 23 00 00 7D",
                  Registers(Word(exchange << 8 | static_cast<int>(text.size())) + HexOf(text)));
    if (taken) line.echo("01 06 23 00 " + Word(exchange << 8));
  }

  Relays line{"sepam40", "1,WAVECMD,3,8708,14,16,8704,4,3,8960,125", "w"};
};

TEST_F(SepamRecords, HaveTheSameNamesOverTheSecondLine) {
  // File names begin with the line counted from 1, so the master port 3 gives 04 in front of relay
  // 01. Both lines of a pair thus name a record alike.
  SioParam[0].MasterPort = 3;
  lists({7});
  lists({7});
  selected(7);
  // These are two of the three bytes of the .cfg file, so its frame is marked 80 and no closing
  // one follows.
  block(255, "cf");
  EXPECT_EQ(line.heard(), Texts{"1 80 255 0401$00240305_060708009.cfg cf"});
}

TEST_F(SepamRecords, ComeOldestFirstAndStartAgainWhenABlockIsMissing) {
  // The relay lists the newer record first, yet minute 7 is selected before minute 8.
  lists({8, 7});
  lists({8, 7});
  selected(7);
  block(3, "cf");
  // Number 4 is missing here. The block isn't acknowledged, and the next request is for the list
  // again.
  block(5, "gd", false);
  // This drops the frames of the broken transfer, so that the expectation below holds those of the
  // second attempt alone.
  line.heard();
  lists({8, 7});
  selected(7);
  // After 255 the exchange number goes on with 0, which must not be taken for a gap.
  block(255, "cf");
  // The "g" completes the three bytes of the .cfg file and "da" begins the .dat file, so one block
  // becomes two frames with the same number.
  block(0, "gda");
  block(1, "ta");
  lists({8, 7});
  selected(8);
  const std::string name = " 0101$00240305_060708009";
  EXPECT_EQ(line.heard(), (Texts{"1 80 255" + name + ".cfg cf", "1 40 0" + name + ".cfg g",
                                 "1 80 0" + name + ".dat da", "1 40 1" + name + ".dat ta"}));
  // The relay has lost that one meanwhile.
  block(0, "", false);
  // The empty block is not acknowledged. The list is read anew, and the older of the records now
  // in it is next.
  lists({10, 9});
  selected(9);
}

TEST_F(SepamRecords, GoOnWhenABlockComesAgain) {
  lists({7});
  lists({7});
  selected(7);
  block(3, "cf", false);
  // The acknowledgement gets no answer, so the relay still offers block 3. It is acknowledged
  // again, but the host must hear "cf" once.
  line.exchange("01 06 23 00 " + Word(3 << 8), "");
  block(3, "cf");
  // One byte ends the .cfg file and the other four are the whole .dat file.
  block(4, "gdata");
  lists({7});
  const std::string name = " 0101$00240305_060708009";
  EXPECT_EQ(line.heard(), (Texts{"1 80 3" + name + ".cfg cf", "1 40 4" + name + ".cfg g",
                                 "1 80 4" + name + ".dat data"}));
}

// A serial server has had no answer in time, and says so in the relay's name.
TEST_F(SepamRecords, GoOnWhenTheSerialServerMissesAnAnswer) {
  lists({7});
  lists({7});
  selected(7);
  block(3, "cf");
  // Exception 0B says that the device behind a gateway has not answered. The block is simply asked
  // for again.
  line.exchange("01 03 23 00 00 7D", "01 83 0B");
  block(4, "gdata", false);
  // Both files are complete by now, seven bytes in all, so a failed acknowledgement is not
  // repeated and the list follows.
  line.exchange("01 06 23 00 " + Word(4 << 8), "01 86 0B");
  lists({7});
  // The frames hold "cf", "g" and "data".
  EXPECT_EQ(line.heard().size(), 3U);
}

TEST_F(SepamRecords, ABusyRelayIsAskedForTheSameBlockAgain) {
  lists({7});
  lists({7});
  selected(7);
  block(3, "cf");
  // Exception 06 means that the relay is busy. The transfer stays where it is and the same read is
  // repeated.
  line.exchange("01 03 23 00 00 7D", "01 83 06");
  block(4, "gda", false);
  line.exchange("01 06 23 00 " + Word(4 << 8), "01 86 06");
  block(4, "gda");  // it hasn't taken the acknowledgement
  block(5, "ta");
  lists({7});
  // These are "cf", "g", "da" and "ta". Block 4 was read twice but passed on once.
  EXPECT_EQ(line.heard().size(), 4U);
  line.exchange("01 03 22 04 00 0E", "01 83 06");
  for (int i = 0; i < 2; ++i) lists({7});  // the host has that one
}

TEST_F(SepamRecords, ARelayThatStaysBusyBeginsAnew) {
  lists({7});
  lists({7});
  selected(7);
  block(3, "cf");
  std::string asked;
  // The request is part of the loop's condition, so the first one that isn't a read of the block
  // is kept in asked. Sixty turns of a second or more are the limit for giving up.
  for (int i = 0; i < 60 && (asked = line.request()) == "01 03 23 00 00 7D"; ++i) {
    line.receive(Rtu("01 83 06"));
    line.run(1s);
  }
  // Registers from 0x2200 on belong to the list and the selection, so the transfer has started
  // over.
  EXPECT_THAT(asked, StartsWith("01 03 22"));
}

TEST_F(SepamRecords, TheListStaysReadableAndWaitsForAHost) {
  // Forty records would need 6 + 40 * 4 = 166 registers, more than one request can fetch.
  const std::vector<int> many(40, 7);
  line.close(kHost);
  lists(many);
  // With more records than two, 122 registers are asked for: the head and 29 times. One more time
  // would make 126, which is beyond the 125 that Modbus allows.
  for (int i = 0; i < 3; ++i) lists(many, 122);
  // A relay that refuses the long read is asked for 14 registers again. No record is selected as
  // long as the host's link is closed.
  line.exchange("01 03 22 04 00 7A", "01 83 03");
  line.open(kHost);
  lists({7});
  selected(7);
}

TEST_F(SepamRecords, AreListedAndReadWhenTheHostAsks) {
  // This name ends behind the hour and no list has been read yet, so the host is refused. The
  // second command asks for the list.
  line.ask(13, Named("0101$00240305_06"));
  line.ask(13, "11");
  lists({8, 7});
  EXPECT_EQ(line.heard(), (Texts{"refused", "taken"}));
  // An empty list doesn't make the earlier names void: minute 8 can still be asked for by name.
  lists({});
  line.ask(13, Named("0101$00240305_060808009"));
  // What the host asks for goes first, although minute 7 is older.
  selected(8);
  block(1, "cfgdata");
  line.run(20s);  // neither command ends as a refusal later
  const std::string name = "0101$00240305_060808009";
  EXPECT_EQ(line.heard(), (Texts{"list " + name + " 0101$00240305_060708009", "taken",
                                 "1 40 1 " + name + ".cfg cfg", "1 80 1 " + name + ".dat data"}));
}

// --- L90 --------------------------------------------------------------------------------

TEST(L90Records, WaitForTheEventFileAndEndWhenTheyFail) {
  // The sequence takes turns between events and records, so this test can show how they wait for
  // one another.
  Relays line("gel90",
              "1,SOECMD,3,1,6\n1,GEEVENT,16,12544,1\n1,PECMD,3,12800,125\n1,GENUM,500\n"
              "1,WAVECMD,3,2,4,16,12544,1,3,12800,125",
              "ew");
  // The seconds of zero in the reply are the 19700101_080000000 of the names, as local time is
  // eight hours ahead here.
  const auto status = [&] {
    line.exchange("01 03 00 02 00 04", Registers("00 11 00 03 " + Dword(0)));
  };
  const auto counts = [&](unsigned total) {
    line.exchange("01 03 00 01 00 06", Registers(Dword(total) + Dword(total)));
  };
  const std::string block = "01 03 32 00 00 7D", name = "0101$19700101_080000000#OSC";
  counts(0);
  status();
  // Number 14 is refused and number 16 taken, both against the same status.
  line.ask(13, Named(name + "14"));
  counts(1);
  line.ask(13, Named(name + "16"));
  EXPECT_EQ(line.heard(), (Texts{"refused", "taken"}));
  // The event file that counts(1) has announced is read before the record is touched.
  line.echo("01 10 31 00 00 04 08 " + HexOf("EVT1.TXT"));
  line.exchange(block, Registers(Zeroes(8)));
  status();
  // The name has nine characters and a zero to fill the fifth register, hence the count 05 and the
  // size 0A.
  line.echo("01 10 31 00 00 05 0A " + HexOf("OSC16.CFG") + "00");
  line.exchange(block, Registers(Dword(0) + "00 02 41 42"));
  // An empty block at position 2, right behind the two bytes "AB", ends the file.
  line.exchange(block, Registers(Dword(2) + "00 00"));
  line.echo("01 10 31 00 00 05 0A " + HexOf("OSC16.DAT") + "00");
  // The failure ends the transfer, and counting events resumes at once.
  line.exchange(block, "01 83 04");
  counts(0);
  // The .cfg file came whole with its empty closing frame. Of the .dat file the host hears
  // nothing.
  EXPECT_THAT(line.heard(),
              testing::ElementsAre(testing::AllOf(StartsWith("1 80 1 "), EndsWith("#OSC16.CFG AB")),
                                   testing::AllOf(StartsWith("1 40 2 "), EndsWith("#OSC16.CFG "))));
}

// The blocks behind a lost one would make a shorter record that looks whole.
TEST(L90Records, EndWhenABlockIsMissing) {
  Relays line("gel90", "1,WAVECMD,3,2,4,16,12544,1,3,12800,125", "w");
  const std::string block = "01 03 32 00 00 7D";
  const auto status = [&] {
    line.exchange("01 03 00 02 00 04", Registers("00 11 00 03 " + Dword(0)));
  };
  status();
  line.ask(13, Named("0101$19700101_080000000#OSC16"));
  line.echo("01 10 31 00 00 05 0A " + HexOf("OSC16.CFG") + "00");
  line.exchange(block, Registers(Dword(0) + "00 02 41 42"));
  // Position 4 doesn't follow the two bytes that have come. The transfer stops, the status is read
  // again, and the host gets no closing frame that would complete the file.
  line.exchange(block, Registers(Dword(4) + "00 00"));
  status();
  EXPECT_THAT(line.heard(), ElementsAre("taken", EndsWith("#OSC16.CFG AB")));
}

TEST(L90Records, BeginAnewForAHostWhoseLinkHasEnded) {
  Relays line("gel90", "1,WAVECMD,3,2,4,16,12544,1,3,12800,125", "w");
  const std::string block = "01 03 32 00 00 7D";
  const auto name = [](const char* type) {
    return "01 10 31 00 00 05 0A " + HexOf(std::string("OSC16.") + type) + "00";
  };
  line.exchange("01 03 00 02 00 04", Registers("00 11 00 03 " + Dword(0)));
  line.ask(13, Named("0101$19700101_080000000#OSC16"));
  line.echo(name("CFG"));
  line.exchange(block, Registers(Dword(0) + "00 02 41 42"));
  line.exchange(block, Registers(Dword(2) + "00 00"));
  line.echo(name("DAT"));
  line.exchange(block, Registers(Dword(0) + "00 02 43 44"));
  // These are the command's confirmation, two frames of the .cfg file and one of the .dat file.
  EXPECT_EQ(line.heardSoon().size(), 4U);
  line.close(kHost);
  // Reading from the relay goes on while the link is closed.
  line.exchange(block, Registers(Dword(2) + "00 02 45 46"));
  line.open(kHost);
  line.exchange(block, Registers(Dword(4) + "00 00"));
  line.run(1s);
  // The new link gets the record from its first frame on, including the three that were already
  // heard on the old one.
  EXPECT_THAT(line.heard(), ElementsAre(EndsWith(".CFG AB"), EndsWith(".CFG "), EndsWith(".DAT CD"),
                                        EndsWith(".DAT EF"), EndsWith(".DAT ")));
}

// Its events wait for the end of the transfer, so that has one.
TEST(L90Records, ABusyRelayIsAskedForTheSameAgainForHalfAMinute) {
  const std::string block = "01 03 32 00 00 7D", busy = "01 83 06";
  Relays line("gel90", "1,WAVECMD,3,2,4,16,12544,1,3,12800,125", "w");
  const auto status = [&] {
    line.exchange("01 03 00 02 00 04", Registers("00 11 00 03 " + Dword(0)));
  };
  const auto name = [](const char* type) {
    return "01 10 31 00 00 05 0A " + HexOf(std::string("OSC16.") + type) + "00";
  };
  status();
  line.ask(13, Named("0101$19700101_080000000#OSC16"));
  // Being busy at the very first request ends the command, and the host is told so. It has to ask
  // again.
  line.exchange(name("CFG"), "01 90 06");
  EXPECT_EQ(line.heard(), (Texts{"taken", "refused"}));
  status();
  line.ask(13, Named("0101$19700101_080000000#OSC16"));
  line.echo(name("CFG"));
  line.exchange(block, Registers(Dword(0) + "00 02 41 42"));
  // The half minute counts from when the relay begins to be busy. These 35 seconds without a
  // request to it must not use up its patience.
  AdvanceTestClock(35);  // many others are on the line
  line.exchange(block, busy);
  line.exchange(block, Registers(Dword(2) + "00 00"));
  // Further on, a busy answer to a file name just repeats the request.
  line.exchange(name("DAT"), "01 90 06");
  line.echo(name("DAT"));
  int asked = 0;
  // A turn takes 900 ms and a little more, so thirty seconds are about 33 turns. The bounds of 20
  // and 40 leave room for the line's own delays.
  for (; line.request() == Tidy(block) && asked < 100; ++asked) {
    line.receive(Rtu(busy));
    line.run(900ms);
  }
  EXPECT_THAT(asked, testing::AllOf(testing::Gt(20), testing::Lt(40)));
  EXPECT_EQ(line.heard().size(), 3U);
}

// --- MiCOM ------------------------------------------------------------------------------

// Relays of the P12x line, whose every sample is its channel's number from 1.
struct P12xLine : Relays {
  P12xLine(const std::string& model, int relays = 1)
      : Relays("1,WAVECMD,7,0,0,3,15616,36,3,14336,15,3,2304,125", Several(model, relays),
               {.sequence = "w", .rest = "5"}) {}
  // The relays share one meter file and differ by address. Their name is expected in GBK in the
  // .cfg file, where it becomes the bytes BD F8 CF DF.
  static std::vector<MeterLine> Several(const std::string& model, int count) {
    std::vector<MeterLine> all;
    for (int i = 1; i <= count; ++i) all.push_back({.address = i, .model = model, .name = "进线"});
    return all;
  }

  // A turn is used up even when no request comes or the silent relay is asked. What the host has
  // heard is collected once, at the end of the call.
  void serve(int turns) {
    while (turns-- > 0) {
      const std::vector<BYTE> asked = FromHex(request());
      if (asked.empty() || asked[0] == silent) continue;
      // Only reads with function 3 are refused, and only by relay 1: refused = 0x38 stands for the
      // registers 0x3800 to 0x38FF.
      const bool refuses = refused != 0 && asked[0] == 1 && asked[1] == 3 && asked[2] == refused;
      // The counter moves only while missed is set. With 11, the answers 11, 22 and so on become
      // exception 0B.
      if (missed != 0 && ++answers % missed == 0)
        receive(Rtu(Format("%02X %02X 0B", asked[0], asked[1] | 0x80)));
      else
        receive(Rtu(refuses ? "01 83 02" : ToHex(asked.data(), 2) + " " + answer(asked)));
    }
    std::ranges::copy(heard(), std::back_inserter(got));
  }
  std::string answer(const std::vector<BYTE>& asked) {
    if (asked[1] == 7) return announces ? "10" : "00";
    const int address = asked[2] << 8 | asked[3];
    std::string data;
    // The list must be tested first, since 15616 also lies above the 14336 of the headers. It has
    // a count and seven registers for a record, so 36 registers have room for five.
    if (address == 15616) {
      data = Word(static_cast<int>(minutes.size()));
      for (int number = 0; const int minute : minutes)
        data += Word(++number) + Time(minute) + Zeroes(4);
      // Reading the list takes back the announcement, unless the relay insists on it.
      announces = insists;
    } else if (address >= 14336) {
      // A byte count without data, so a stuck relay does answer but its headers can't be used.
      if (stuck == asked[0]) return "FF";
      // The low byte of a header's address is the channel. It is remembered because the pages that
      // follow don't name it.
      channel = address & 255;
      data = Word(samples) + Zeroes(4) + Word(100) + Word(10) + Zeroes(4) + Word(2) + Word(0) +
             Word(6) + Word(0) + Word(4) + Word(-8) + Word(-1) + Word(2);
    } else {
      pages.push_back(address - 2304);
      for (int i = 0; i < asked[5]; ++i) data += Word(channel + 1);
    }
    // The first six characters, address and function, are cut off since serve() puts those of the
    // request there.
    return Registers(data).substr(6);
  }
  // The text of a file out of its frames; empty unless the last one came.
  std::string file(const std::string& name) const {
    std::string text, whole;
    for (const std::string& frame : got) {
      const std::size_t at = frame.find(name + " ");
      if (at == frame.npos || frame.starts_with("list")) continue;
      // A frame marked 80 begins the file anew, so a transfer that was broken off leaves nothing
      // in the result. Only a frame marked 40 makes the text count.
      if (frame.substr(2, 2) == "80") text.clear();
      text += frame.substr(at + name.size() + 1);
      if (frame.substr(2, 2) == "40") whole = text;
    }
    return whole;
  }

  std::vector<int> minutes{7};
  int samples = 2, channel = 0, silent = 0, stuck = 0;
  int refused = 0;              // the high byte of registers that relay 1 doesn't hand out
  int missed = 0, answers = 0;  // of so many, the serial server in between misses one
  bool announces = true, insists = false;
  std::vector<int> pages;
  Texts got;
};

TEST(MicomRecords, AreRebuiltAsEachModelsHostExpects) {
  // The row ends with a digital word spelled lowest bit first. On the P127 it is channel 9, so 9
  // gives 1, 0, 0, 1 and zeros. On the other two it is channel 6 and gives 0, 1, 1, 0.
  const std::string name = "0101$240305_060708009", bits = "0, 0, 0, 0, 0, 0, 0, 0, 0, 0";
  const struct {
    const char* model;
    std::string row;  // the second
    Texts lines;
  } cases[] = {
      {"alstomp127",
       "0000000002,  1250.000, 1, 2, 3, 4, 5, 6, 7, 32, 1, 0, 0, 1, 0, 0, " + bits,
       {"\xBD\xF8\xCF\xDF, 1\r\n24, 8A, 16D\r\n1, IA, , , A, 70.710678,  0.000000, 0., -32768, "
        "32768\r\n",
        "4, I0, , , A, 14.142135,", "7, UC/UE, , , V, -3.998776,",
        "8, frequency, , , HZ,  1.500000,", "16, Digital Input 7, 0\r\n50\r\n1\r\n1200, 1601\r\n"}},
      {"alstomp12x",
       "0000000002,   625.000, 1, 2, 3, 4, 5, 0, 1, 1, 0, " + bits,
       {"19, 5A, 14D\r\n1, Va, , , V, 70.710678,", "5, frequency, , , HZ,  1.500000,",
        "14, Digital Input 5, 0\r\n50"}},
      {"alstomp92x",
       "0000000002,   625.000, 1, 2, 3, 4, 40, 0, 1, 1, 0, " + bits,
       {"4, V0, , , V, 11.223917,", "HZ,  0.010000,"}},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.model);
    P12xLine line(test.model);
    // Three samples make three .dat frames, numbered 0 to 2. The middle one has exactly one row
    // and can be compared whole.
    line.samples = 3;
    line.serve(40);
    ASSERT_FALSE(line.got.empty());
    EXPECT_EQ(line.got.front(), "list " + name + ".cfg");
    EXPECT_THAT(line.got.back(), StartsWith("1 40 2 " + name + ".dat"));
    EXPECT_THAT(line.got, Contains("1 00 1 " + name + ".dat " + test.row + "\r\n"));
    // The P127 sends its .dat file first, the others their .cfg file.
    EXPECT_THAT(line.got[1], HasSubstr(test.model == std::string("alstomp127") ? ".dat" : ".cfg"));
    for (const std::string& text : test.lines)
      EXPECT_THAT(line.file(name + ".cfg"), HasSubstr(text));
    EXPECT_THAT(line.file(name + ".cfg"), EndsWith("24/03/05, 06:07:08.000009\r\nASCII\r\n"));
  }
}

TEST(MicomRecords, AreReadInPagesOfTwoChunks) {
  P12xLine line("alstomp127");
  line.samples = 600;
  line.serve(9);
  // A page holds 250 samples in chunks of 125, and the next page starts 256 registers on. The 600
  // samples are thus 250 at 0, 250 at 256 and the last 100 at 512, where one chunk is enough.
  EXPECT_EQ(line.pages, (std::vector{0, 125, 256, 381, 512}));
}

TEST(MicomRecords, KeepTheirOwnTimesAndAreSentOnce) {
  for (const char* model : {"alstomp127", "alstomp12x"}) {
    SCOPED_TRACE(model);
    P12xLine line(model);
    line.samples = 1;
    // The relay goes on announcing records, so its list is read again and again. What has been
    // sent must be known by its time.
    line.insists = true;
    line.minutes = {7, 8};
    line.serve(60);
    // The first slot now has a new record. Remembering slots instead of times would miss minute 9
    // or send minute 8 twice.
    line.minutes = {9, 8};  // a slot before the last one that was read
    line.serve(60);
    for (const std::string minute : {"07", "08", "09"}) {
      const std::string name = "0101$240305_06" + minute + "08009";
      EXPECT_THAT(line.file(name + ".cfg"), HasSubstr("06:" + minute + ":08"));
      EXPECT_THAT(line.got, Contains(HasSubstr(name + ".dat")).Times(1));
      EXPECT_THAT(line.got, Contains(StartsWith("1 40 0 " + name + ".dat")));
    }
  }
}

TEST(MicomRecords, LeaveWhileTheLineWaitsForOthers) {
  P12xLine line("alstomp127", 2);
  line.samples = 100;
  line.silent = 2;
  // This stops as soon as two frames have been heard, with most of the 100 rows still to be sent.
  for (int i = 0; i < 200 && line.got.size() < 2; ++i) line.serve(1);
  for (int i = 0; i < 40; ++i) {  // in which nobody answers
    line.run(100ms);
    std::ranges::copy(line.heard(), std::back_inserter(line.got));
  }
  EXPECT_EQ(std::ranges::count(line.file("0101$240305_060708009.dat"), '\n'), 100);
}

TEST(MicomRecords, ARelayThatGetsNowhereLeavesTheLinkToTheOthers) {
  for (const bool falls : {true, false}) {
    P12xLine line("alstomp127", 2);
    line.insists = true;
    // Four turns let relay 1 begin before it falls silent or gets stuck.
    line.serve(4);
    (falls ? line.silent : line.stuck) = 1;
    line.serve(20);
    EXPECT_EQ(line.got, Texts{"list 0101$240305_060708009.cfg"});
    // Relay 2 needs the link that relay 1 has taken, so its file shows that the link was given up.
    for (int i = 0; i < 50 && line.file("0102$240305_060708009.dat").empty(); ++i) line.serve(20);
    EXPECT_NE(line.file("0102$240305_060708009.dat"), "");
    line.silent = line.stuck = 0;
    line.serve(300);
    // Once relay 1 answers again its record comes after all, and it equals the other's since both
    // serve the same samples.
    EXPECT_EQ(line.file("0101$240305_060708009.dat"), line.file("0102$240305_060708009.dat"));
  }
}

TEST(MicomRecords, ARefusedOneHoldsUpNobodyAndIsTriedAgainLater) {
  for (const char* model : {"alstomp127", "alstomp12x"}) {
    SCOPED_TRACE(model);
    P12xLine line(model, 2);
    line.insists = true;
    line.minutes = {7, 8};
    line.refused = 0x38;  // the headers of the first record
    line.serve(200);
    EXPECT_NE(line.file("0101$240305_060808009.dat"), "");
    EXPECT_NE(line.file("0102$240305_060708009.dat"), "");
    EXPECT_NE(line.file("0102$240305_060808009.dat"), "");
    // A single list in 200 turns shows that the refused record isn't tried again right away.
    EXPECT_THAT(line.got, Contains(StartsWith("list 0101")).Times(1));
    line.refused = 0;
    line.run(300s);
    // This throws away the requests that piled up in the five minutes, so that serve() answers a
    // current one.
    line.sent();
    line.serve(200);
    EXPECT_NE(line.file("0101$240305_060708009.dat"), "");
  }
}

TEST(MicomRecords, ArriveThoughTheSerialServerMissesAnswers) {
  for (const char* model : {"alstomp127", "alstomp12x"}) {
    SCOPED_TRACE(model);
    P12xLine line(model);
    line.samples = 300;
    line.missed = 11;
    for (int i = 0; i < 50 && line.file("0101$240305_060708009.dat").empty(); ++i) line.serve(20);
    EXPECT_EQ(std::ranges::count(line.file("0101$240305_060708009.dat"), '\n'), 300);
  }
}

TEST(MicomRecords, WaitForAHostAndComeWholeWhenItIsBack) {
  P12xLine line("alstomp12x");
  line.samples = 50;
  line.close(kHost);
  line.serve(10);
  // Reading the list would have cleared the flag. That it still stands shows that the record was
  // left in the relay while no host could take it.
  EXPECT_TRUE(line.announces);
  line.open(kHost);
  line.serve(30);
  // The link is to be closed in the middle of the file, and frame 5 with the mark 00 is neither
  // its beginning nor its end.
  EXPECT_THAT(line.got, Contains(StartsWith("1 00 5 0101$240305_060708009.dat")));
  line.close(kHost);
  line.serve(60);
  line.open(kHost);
  // Without this, rows from before the interruption could help to fill the file.
  line.got.clear();
  line.serve(70);
  EXPECT_EQ(std::ranges::count(line.file("0101$240305_060708009.dat"), '\n'), 50);
  EXPECT_THAT(line.file("0101$240305_060708009.cfg"), HasSubstr("19, 5A, 14D"));
}

TEST(MicomRecords, AP63xStartsAfreshAfterARefusal) {
  Relays line("1,WAVECMD,7,0,0,3,256,6", {{.model = "alstomp63x", .file = "noncompress"}},
              {.sequence = "w"});
  // The list points to the headers at 0x2000, and a header points to its samples, here at 0x3000.
  // The first sample is FF FE, or -2, and the others are zero.
  const auto upToChannel2 = [&](int samples) {
    line.exchange("01 07", "01 07 10");
    line.exchange("01 03 01 00 00 06", Registers("20 00 00 00 00 02 00 40 " + Zeroes(4)));
    line.exchange("01 03 20 00 00 0E",
                  Registers(Word(samples) + Zeroes(16) + "30 00 30 00 " + Zeroes(6)));
    line.exchange("01 03 30 00 " + Word(samples), Registers("FF FE " + Zeroes(2 * samples - 2)));
  };
  upToChannel2(3);
  for (const char* later : {"04", "05", "06", "0A", "0B"})  // it may be asked again
    line.exchange("01 03 20 01 00 0E", std::string("01 83 ") + later);
  // Exception 02 is final, unlike the five above. The transfer begins again at the status, this
  // time for a record of a single sample.
  line.exchange("01 03 20 01 00 0E", "01 83 02");
  upToChannel2(1);
  line.exchange("01 03 20 01 00 0E", Registers(Word(1) + Zeroes(16) + "40 00 40 00 " + Zeroes(6)));
  line.exchange("01 03 40 00 00 01", Registers("00 05"));
  line.exchange("01 03 20 80 00 09", Registers("00 01 " + Time(7) + Zeroes(8)));
  // The record is acknowledged once the samples of both channels and its time have been read.
  line.echo("01 06 04 00 10 00");
  line.run(200ms);
  const Texts got = line.heard();
  ASSERT_FALSE(got.empty());
  EXPECT_THAT(
      got.front(),
      StartsWith(
          "1 80 0 0101$240305_060708009.cfg meter, 1\r\n17, 1A, 16D\r\n1, Va, , , V,  1.000000,"));
  // There is one row with -2 and 5, so nothing is left of the three samples that were read before
  // the refusal.
  EXPECT_EQ(got.back(), "1 40 0 0101$240305_060708009.dat \n0000000001,     0.000, -2,5,");
}

TEST(MicomRecords, AP63xThatCompressesIsLeftAlone) {
  Relays line("alstomp63x", "1,WAVECMD,7,0,0,3,256,6", "w");
  // The status announces a record, yet no request but the status follows.
  for (int i = 0; i < 3; ++i) line.exchange("01 07", "01 07 10");
  EXPECT_EQ(line.heard(), Texts{});
}

TEST(MicomRecords, ACompressedOneOfAP14xEndsWithItsShortPage) {
  Relays line("alstomp143", "1,WAVECMD,4,0,1,6,399,4,4,801,1,4,802,1,4,0,1,6,399,1", "w");
  const std::string status = "01 04 00 00 00 01", waits = "01 04 02 00 10",
                    select = "01 06 01 8F 00 04";
  line.exchange(status, waits);
  // The reply confirms 5 instead of 4 and so doesn't count. The selection is repeated after the
  // next status.
  line.exchange(select, "01 06 01 8F 00 05");
  line.exchange(status, waits);
  line.echo(select);
  line.exchange("01 04 03 21 00 01", "01 04 02 00 7F");
  // 127 registers are a full page, so another one is asked for. The two registers of the next page
  // end the record.
  line.exchange("01 04 03 22 00 7F", "01 04 FE " + HexOf(std::string(254, 'x')));
  line.echo("01 06 01 8F 00 10");
  line.exchange("01 04 03 21 00 01", "01 04 02 00 02");
  line.exchange("01 04 03 22 00 02", "01 04 04 " + HexOf("abcd"));
  line.echo("01 06 01 8F 00 08");
  line.exchange(status, "");
  // The bytes of a register change places on the way to the host: "abcd" arrives as "badc".
  EXPECT_THAT(line.heard(),
              testing::ElementsAre(StartsWith("1 80 0 0101$20240301_"),
                                   testing::MatchesRegex("1 40 1 0101.20240301_[0-9]{9} badc")));
}

TEST(MicomRecords, AP14xThatRefusesLeavesTheLinkToTheOthers) {
  Relays line("1,WAVECMD,4,0,1,6,399,4,4,801,1,4,802,1,4,0,1,6,399,1",
              {{.model = "alstomp143"}, {.address = 2, .model = "alstomp143"}}, {.sequence = "w"});
  const auto status = [&](const std::string& relay) {
    line.exchange(relay + " 04 00 00 00 01", relay + " 04 02 00 10");
  };
  const std::string select = " 06 01 8F 00 04";
  status("01");
  // While relay 1 may still take its selection, relay 2 is asked for its status but not for its
  // record, though it has one.
  for (const char* later : {"04", "05", "06", "0A", "0B"}) {  // it may be asked again
    status("02");
    line.exchange("01" + select, std::string("01 86 ") + later);
  }
  status("02");
  // Exception 02 gives the link free, and after one more status from both, relay 2 is selected.
  line.exchange("01" + select, "01 86 02");
  status("02");
  status("01");
  line.exchange("02" + select, "02" + select);
}

}  // namespace
