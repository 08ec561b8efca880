// Which disturbance record is read when, and how NET103 passes it on.
#include <fstream>
#include <thread>

#include "base/paths.h"
#include "base/text/format.h"
#include "base/text/gbtext.h"
#include "relays.h"

namespace {

using ::testing::EndsWith;
using ::testing::StartsWith;

// Faults at 10:15:02 on 5 March 2024.
std::string List(int relay, std::initializer_list<int> faults) {
  // The count stands in front, so it has to match the entries appended below. An entry is ten
  // bytes: the fault number with its low byte first, 01, and the time, in which D0 07 is 2000 ms,
  // followed by minute 15, hour 10, day 5, month 3 and year 24.
  std::string list = Format("17 %02X 1F %02X 80 00", static_cast<int>(faults.size()), relay);
  for (const int fault : faults)
    list += Format(" %02X %02X 01 D0 07 0F 0A 05 03 18", fault & 255, fault >> 8);
  return list;
}
// Orders below 64 leave as type 24, the others as type 25. Order(5, 65, 6), for example, gives 19
// 81 1F 05 80 00 41 01 06 00 00.
std::string Order(int relay, int order, int fault) {
  return Format("%02X 81 1F %02X 80 00 %02X 01 %02X %02X 00", order < 64 ? 24 : 25, relay, order,
                fault & 255, fault >> 8);
}
// One channel of 51 samples, which makes 510 bytes of binary rows.
std::string Ready(int relay, int fault) {
  // The fault fills one byte with a fixed 00 behind it, so it must stay below 256. 33 00 is the 51
  // samples. The last four bytes are 1.000 s, minute 15 and hour 10: one second before the time in
  // List(), and without a date.
  return Format("1A 81 1F %02X 80 00 00 01 %02X 00 01 00 01 33 00 E8 03 E8 03 0F 0A", relay, fault);
}
std::string End(int relay, int order, int fault) {
  return Format("1F 81 1F %02X 80 00 %02X 01 %02X 00 00", relay, order, fault);
}
constexpr int kSecondHost = 2;
BenchPort TwoHosts() {
  return {.protocol = "LRWORKSPROTECT",
          .settings = "2,1,1,2,1,end",
          .forwarding = true,
          .analogs = 0,
          .digitals = 0,
          .counters = 0};
}
// Announces a record, gives the scale of its one channel as three floats of 1.0, and ends the
// transfer. No samples are sent between, which is why the last row expected further down has a
// value of zero.
void SendRecord(Relays& port, int relay, int fault) {
  port.say(Ready(relay, fault));
  port.say(Format("1B 81 1F %02X 80 00 00 01 %02X 00 01", relay, fault) + Times(3, " 00 00 80 3F"));
  port.say(End(relay, 32, fault));
}

// Files are made beside the loop, in real time.
void RunUntil(Relays& port, const std::function<bool(const Frames&)>& done) {
  // Each round moves the bench on by 30 ms and then sleeps for 1 ms of real time, in which the
  // files can be made; bench time alone would run ahead of them. When the 60 s of real time are
  // over it returns without a failure of its own, so the caller has to check what it waited for.
  const auto end = std::chrono::steady_clock::now() + 60s;
  while (!done(port.asked(30ms)) && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(1ms);
}

// A relay keeps its records, and lists the oldest first.
TEST(Net103Records, OfEachListTheNewOnesAreRead) {
  Relays port(Net103(3));
  std::string read;
  const auto list = [&](std::initializer_list<int> faults) {
    port.say(List(1, faults));
    RunUntil(port, [&, quiet = 0](const Frames& asked) mutable {
      for (const std::string& order : asked)
        for (const int fault : faults)
          if (order == Order(1, 1, fault)) {
            read += std::to_string(fault);
            SendRecord(port, 1, fault);
          }
      return ++quiet > 100;
    });
  };
  list({5});
  list({5, 6});
  list({5, 6, 7, 8});
  list({5, 6, 7, 8});
  EXPECT_EQ(read, "5678");
}

// A relay that has kept fifty of them has a fault while these are read.
TEST(Net103Records, ANewOneDoesNotWaitForAllTheOldOnes) {
  Relays port(Net103(3));
  port.say(List(1, {1, 2, 3, 4, 5, 6, 7, 8}));
  EXPECT_THAT(port.asked(), ElementsAre(Order(1, 1, 1)));
  port.say(List(1, {1, 2, 3, 4, 5, 6, 7, 8, 9}));
  SendRecord(port, 1, 1);
  std::string next;
  RunUntil(port, [&](const Frames& asked) {
    for (const std::string& order : asked)
      if (order.substr(18, 2) == "01") next = order;
    return !next.empty();
  });
  EXPECT_EQ(next, Order(1, 1, 9));
}

TEST(Net103Records, TheOthersWaitTheirTurnAndNobodyForEver) {
  Relays port(Net103(3));
  port.say(List(1, {}));
  port.say(List(1, {7, 8}));
  port.say(List(2, {7}));
  EXPECT_THAT(port.asked(), ElementsAre(Order(1, 1, 7)));
  port.say(Ready(1, 7));
  // Relay 1 has announced fault 7 and now falls silent. Its transfer keeps the line for the next
  // 59 s, and only after that does relay 2 get its turn, with 9 from the newer list ahead of 7.
  port.say(List(2, {9}));
  EXPECT_THAT(port.asked(59s), ElementsAre(Order(1, 2, 7)));  // and then nothing more
  EXPECT_THAT(port.asked(80s), ElementsAre(Order(2, 1, 9), Order(2, 1, 7), Order(1, 1, 8)));
  // Four records with three first orders each make twelve. Four of those have been seen above, so
  // eight remain, and then the records are left alone for the rest of the ten minutes.
  EXPECT_EQ(port.asked(600s).size(), 8U);  // three tries each
}

TEST(Net103Records, WaitForTheHostAndLeaveInNumberedFrames) {
  Relays port(Net103(3), {TwoHosts()});
  port.bench.close(kSecondHost);  // it is switched off
  port.bench.close(kHost);
  port.say(List(2, {7}));
  SendRecord(port, 2, 7);
  EXPECT_THAT(port.asked(2s), ::testing::Contains(Order(2, 64, 7)));
  port.bench.open(kHost);
  Frames told;
  RunUntil(port, [&](const Frames&) {
    for (const std::string& message : port.told()) told.push_back(message);
    return told.size() == 4;
  });
  // The 20 in front is the length in hex: 27 characters of name, 4 of extension and the closing
  // zero make 32. The time 101501 is that of the first sample from Ready(), and not the 10:15:02
  // of the list.
  const auto name = [](std::string text) {
    text = "W0102$00007$20240305_101501" + text + '\0';
    return "20 " + ToHex(reinterpret_cast<const BYTE*>(text.data()), text.size());
  };
  const std::string head = "2 FF FF f15: ";
  // The 510 bytes of rows fill two frames of FF, or 255, bytes. They are numbered 00 and 01, with
  // 80 in the first and 40 in the last. The last row is sample 51, 33 00 00 00, at 50 intervals of
  // 1000, which is 50000 or 50 C3 00 00.
  EXPECT_THAT(told, ElementsAre(head + "11 C0 00 02 " + name(".cfg") + " " + name(".dat"),
                                StartsWith(head + "01 40 00 " + name(".cfg")),
                                StartsWith(head + "01 80 00 " + name(".dat") + " FF 01 00 00 00"),
                                AllOf(StartsWith(head + "01 40 01 " + name(".dat") + " FF"),
                                      EndsWith("33 00 00 00 50 C3 00 00 00 00"))));
}

// Another host hears it whole meanwhile, and once.
TEST(Net103Records, BeginAnewForAHostWhoseLinkHasEnded) {
  for (const bool second : {false, true}) {
    SCOPED_TRACE(second);
    Relays port(Net103(3), {TwoHosts()});
    if (!second) port.bench.close(kSecondHost);
    port.say(List(2, {7}));
    SendRecord(port, 2, 7);
    Frames told;
    const auto tells = [&](std::size_t messages) {
      told.clear();
      RunUntil(port, [&](const Frames&) {
        for (const std::string& message : port.told()) told.push_back(message);
        return told.size() >= messages;
      });
      return told;
    };
    const Frames beginning = tells(3);
    ASSERT_EQ(beginning.size(), 3U);  // the names, the configuration, and the first rows
    // The link ends while the last frame is still to come, and the bench runs for 2 s before it is
    // opened again. The host must then get everything from the names on, and not just the frame
    // that it lacks.
    port.bench.close(kHost);
    port.asked(2s);
    port.bench.open(kHost);
    const Frames whole = tells(4);
    ASSERT_EQ(whole.size(), 4U);
    EXPECT_EQ(Frames(whole.begin(), whole.end() - 1), beginning);
    EXPECT_THAT(whole.back(), StartsWith("2 FF FF f15: 01 40 01 "));
    port.asked(60ms);
    port.bench.close(kHost);
    port.asked(2s);
    port.bench.open(kHost);
    port.asked(2s);
    EXPECT_THAT(port.told(), IsEmpty());
    const std::string other = port.bench.sent(kSecondHost);
    int heard = 0;
    for (std::size_t at = 0; (at = other.find("02 FF FF 00 00 00 0F", at)) != other.npos; ++at)
      ++heard;
    EXPECT_EQ(heard, second ? 4 : 0);
  }
}

// Answers the reads of the channels' names, group 19 hex or 25, like a relay with one channel
// called A. Each pass must be asked within a single round of 30 ms, with no order for a record
// beside it.
void NameChannels(Relays& port) {
  for (const char* kod : {"0A", "09", "01"}) {
    EXPECT_THAT(port.asked(30ms), ElementsAre(EndsWith(std::string("01 19 00 ") + kod)));
    port.say(std::string("0A 81 2A 05 FE F1 00 01 19 01 ") + kod + " 01 01 01 41");
  }
}

TEST(SiRecords, AreReadInTheOrderOfTheirListUntilTheyAreStored) {
  Relays port(Si());
  const std::filesystem::path folder = FilePath(paths::kRecordFolder);
  std::filesystem::create_directories(folder);
  // Fault 4 is there; fault 0 of the day before and fault 6 of another relay are others.
  for (const char* name : {"W0105_00004_20240305_101501", "W0105_00000_20240304_101502",
                           "W0106_00006_20240305_101502"})
    std::ofstream(folder / (std::string(name) + ".cfg")) << "\n";
  port.say(List(5, {4, 0, 6}));
  NameChannels(port);
  // Fault 0 gets no answer. It is the only order for 29 s, and soon after that fault 6 has its
  // turn. Fault 4 is passed over although its file says 101501 and the list 10:15:02, because a
  // record begins before its fault.
  EXPECT_THAT(port.asked(29s), ElementsAre(Order(5, 1, 0)));
  EXPECT_THAT(port.asked(2s), ElementsAre(Order(5, 1, 6)));

  port.say(Ready(5, 6));
  EXPECT_THAT(port.asked(40s), ElementsAre(Order(5, 2, 6)));  // a slow transfer isn't started anew
  port.say(End(5, 34, 6));
  // An end with 34 is confirmed with 65, where 32 would bring 64. Fault 0, which was left
  // unanswered, now comes ahead of another try for 6.
  EXPECT_THAT(port.asked(), ElementsAre(Order(5, 65, 6), Order(5, 1, 0)));

  SendRecord(port, 5, 0);
  RunUntil(port, [](const Frames& asked) { return asked == Frames{Order(5, 1, 6)}; });
  EXPECT_TRUE(exists(folder / "W0105_00000_20240305_101501.dat"));
  std::filesystem::remove_all(folder);
  port.say(List(5, {0, 6}));
  EXPECT_THAT(port.asked(31s), ElementsAre(Order(5, 1, 6)));
  EXPECT_THAT(port.asked(600s), IsEmpty());  // the relay isn't ready, or doesn't have it any more
  port.say(List(5, {0, 6}));
  EXPECT_THAT(port.asked(), ElementsAre(Order(5, 1, 6)));
}

TEST(SiRecords, AreReadAgainWhenTheDiskWasFull) {
  BenchPort config = Si();
  config.settings.replace(config.settings.find(",25,North"), 3, ",0");
  Relays port(config);
  const std::filesystem::path folder = FilePath(paths::kRecordFolder);
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder.parent_path());
  std::ofstream{folder}.close();  // nothing can be stored there
  port.say(List(5, {4}));
  EXPECT_THAT(port.asked(), ElementsAre(Order(5, 1, 4)));
  SendRecord(port, 5, 4);
  // Gives the attempt to store the record 101 rounds before the way is cleared. A record that
  // could not be stored must not count as read, so the next list has to bring a new order for it.
  RunUntil(port, [&, ticks = 0](const Frames&) mutable { return ++ticks > 100; });
  std::filesystem::remove(folder);
  port.say(List(5, {4}));
  EXPECT_THAT(port.asked(), ElementsAre(Order(5, 1, 4)));
}

// A channel of 600 A to 1 A. The station's name has more characters than there is room for.
TEST(SiRecords, SayWhatTheRelayDoes) {
  // Fifteen characters of two bytes each make 30 in GB. The setting gets a sixteenth, and the file
  // must hold the fifteen whole, without half of the last one.
  const std::string station = "一二三四五六七八九十一二三四五";
  for (const char* binary : {"0", "1"}) {
    BenchPort config = Si();
    config.settings.replace(config.settings.find(",25,North"), 3, ",0");
    // The digit to replace is 11 characters behind the N of North. This has to happen before the
    // next line, which takes away the North that is searched for.
    config.settings.replace(config.settings.find("North,1999,0") + 11, 1, binary);
    config.settings.replace(config.settings.find("North"), 5, station + "六");
    Relays port(config);
    port.say(List(5, {4}));
    port.asked();
    port.say(Ready(5, 4));
    port.say("1B 81 1F 05 80 00 00 01 04 00 01 00 00 16 44 00 00 80 3F 00 00 80 3F");
    port.say(End(5, 32, 4));
    const std::filesystem::path file =
        std::filesystem::path(FilePath(paths::kRecordFolder)) / "W0105_00004_20240305_101501.cfg";
    RunUntil(port, [&](const Frames&) { return exists(file); });
    std::ifstream in(file);
    const std::string text(std::istreambuf_iterator<char>(in), {});
    EXPECT_THAT(text, StartsWith(GbText(station) + ",rec,1999"));
    EXPECT_THAT(text, ::testing::HasSubstr(",600.000000,1.000000,s\r\n"));
    EXPECT_THAT(text, ::testing::HasSubstr("10:15:01.000000\r\n05/03/2024,10:15:02.000000\r\n"));
    std::filesystem::remove_all(file.parent_path());
  }
}

// The clouds and the hosts know the relay by its first line.
TEST(SiRecords, HaveTheSameNamesOverTheSecondLine) {
  BenchPort config = Si();
  config.pair = "1,3";
  config.settings.replace(config.settings.find(",25,North"), 3, ",0");
  Relays port(config, {config});
  const std::filesystem::path folder = FilePath(paths::kRecordFolder);
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "W0105_00004_20240305_101501.cfg") << "\n";
  SioParam[0].CurrentPort = SioParam[2].CurrentPort = 2;
  port.bench.receive(port.packet(5, List(5, {4, 6})), 2);
  port.bench.run(300ms);
  EXPECT_THAT(port.bench.sent(2), EndsWith(Order(5, 1, 6)));
  std::filesystem::remove_all(folder);
}

TEST(SiRecords, AHostOrdersThoseOfAnyRelay) {
  for (const int relay : {5, 105}) {
    BenchPort config = Si();
    config.settings.replace(config.settings.find(",5,4,1,2,"), 2, Format(",%d", relay));
    Relays port(config);
    // The width in %02d is only the least one: relay 105 makes W01105_ and a name of 28 characters
    // instead of 27. So the length byte is taken from the name itself.
    const std::string name = Format("W01%02d_00012_20240305_101502", relay);
    port.request(relay, 13,
                 Format("01 %02zX ", name.size()) +
                     ToHex(reinterpret_cast<const BYTE*>(name.data()), name.size()));
    EXPECT_THAT(port.asked(), ElementsAre(Format("18 81 1F %02X 00 00 01 01 0C 00 00", relay)));
  }
}

TEST(SiRecords, ARelayWithoutAGroupOfNamesIsNotAskedForThem) {
  BenchPort config = Si();
  config.settings.replace(config.settings.find(",25,North"), 3, ",0");
  Relays port(config);
  port.say(List(5, {4}));
  EXPECT_THAT(port.asked(), ElementsAre(Order(5, 1, 4)));
}

TEST(SiRecords, ComeWithoutNamesFromARelayThatLeavesThatReadUnanswered) {
  Relays port(Si("0,5,0,0,0,0,0,0"));
  port.say(List(5, {4}));
  Frames asked;
  // These 300 rounds are 9 s. All but the read of the names is answered with an empty packet, so
  // the relay is heard all the while and only that read stays open.
  for (int i = 0; i < 300; ++i)
    for (const std::string& asdu : port.asked(30ms, Relays::kNobody)) {
      asked.push_back(asdu);
      if (!asdu.ends_with("01 19 00 0A")) port.bench.receive(port.packet(5, ""));
    }
  EXPECT_THAT(asked, ::testing::Contains(Order(5, 1, 4)).Times(1));
}

TEST(SiRecords, KeepTheUsualNamesWhenTheRelayRefusesToNameItsChannels) {
  for (const char* refusal : {"0A 81 2B 05 FE F1 00 00", "0A 81 2B 05 FE F1 00 01 19 00"}) {
    Relays other(Si());
    other.say(List(5, {4}));
    EXPECT_THAT(other.asked(30ms), ElementsAre(EndsWith("01 19 00 0A")));
    other.say(refusal);
    EXPECT_THAT(other.asked(), ElementsAre(Order(5, 1, 4))) << refusal;
  }
  Relays port(Si());
  port.say(List(5, {4}));
  port.asked(30ms);
  port.say("0A 81 2B 05 FE F1 00 01 19 00");
  port.asked();
  SendRecord(port, 5, 4);
  const std::filesystem::path folder = FilePath(paths::kRecordFolder);
  const std::filesystem::path config = folder / "W0105_00004_20240305_101501.cfg";
  RunUntil(port, [&](const Frames&) { return exists(config); });
  std::ifstream in(config);
  EXPECT_THAT(std::string(std::istreambuf_iterator<char>(in), {}), ::testing::HasSubstr("1,Ia,"));
  std::filesystem::remove_all(folder);
}

}  // namespace
