// A protection host asks relays that stand behind a Modbus port.
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "records/commands.h"
#include "unit/drivers/modbus/line.h"
#include "unit/drivers/protection/lrworksprotect/link.h"

namespace {

// Two relays of two CPUs each: a register of switches, and two numbers.
constexpr char kRelay[] =
    "1,YCCMD,3,0,1\r\n"
    "1,PFCMD,3,100,1,3,200,2\r\n"
    "2,SETTING,100,1,1\r\n"
    ",,200,2,2\r\n"
    "1,YKCMD,5,1,0,16,0,0,1,16,65280,0\r\n";

// Plays both ends of a bridge: a protection host on one port, and on the other the Modbus relays
// it asks about. A host command goes in through ask, exchange checks the resulting relay request
// and feeds the answer back, and toHost collects what the host is told. The tests share this path
// through one bench, and frames are gone once fetched, so the order of these calls matters. They
// cover reading, writing with read-back, refusals, silence and late answers. Two tests at the end
// build their own benches, for two hosts and for the addresses in events.
class ModbusBridge : public ::testing::Test {
 protected:
  // Derived fixtures change the model, the template or the retry time; relays 1 and 2 share model
  // and template.
  explicit ModbusBridge(const std::string& model = "skk", const std::string& meter = kRelay,
                        double retryTime = 1)
      : bench({{.protocol = "MODBUS",
                .settings = MasterLine{.sequence = "", .rest = "5"}.with(
                    {{.address = 1, .model = model}, {.address = 2, .model = model}}),
                .retryTime = retryTime},
               {.protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true}},
              {{"inf/meter.inf", meter}}) {}

  // What reaches the host when it asks, signs of life apart.
  std::string ask(unsigned relay, const std::string& groupAndCpu, unsigned function,
                  const std::string& data = "") {
    // The command carries message number 5, which direct replies repeat.
    bench.receive(Message(1, 0, Head(5, relay, groupAndCpu, function) + data), kHost);
    return toHost();
  }
  std::string toHost() {
    // The added separator ends the last frame like the others, so the loop needs no special case,
    // even when nothing was sent. Frames that don't begin with the sync and a 2 are dropped.
    std::string text, all = bench.sent(kHost) + " | ";
    for (std::size_t at = 0, end; (end = all.find(" | ", at)) != all.npos; at = end + 3)
      if (const std::string frame = all.substr(at, end - at); frame.starts_with(kSync + Dword(2)))
        text += (text.empty() ? "" : " | ") + frame;
    return text;
  }
  void exchange(const std::string& request, const std::string& reply) {
    // The first wait lets the request leave, the one at the end lets the result reach the host's
    // port.
    bench.run(100ms);
    EXPECT_EQ(bench.sent(kRelays), Rtu(request));
    if (!reply.empty()) bench.receive(Rtu(reply), kRelays);
    bench.run(60ms);
  }
  static std::string Reply(unsigned function, unsigned relay, const std::string& groupAndCpu,
                           unsigned message = 5) {
    return Message(2, 0, Head(message, relay, groupAndCpu, function));
  }
  // Settings, from the first one on.
  static std::string Settings(unsigned relay, const std::string& groupAndCpu,
                              const std::string& values) {
    // The last 01 of the prefix is the number of the first setting in the list; a report that
    // starts at the second has 02 there.
    return Message(2, 0, Head(kNobody, relay, groupAndCpu, 3) + "01 00 00 00 01 " + values);
  }

  // Stands in messages that aren't a direct reply to a command, such as reported settings and the
  // end after them.
  static constexpr unsigned kNobody = 0xFFFFFFFF;
  PortBench bench;
};
// A command is first taken and later over. An end with message number 5 tells of a failure, one
// with kNobody follows the reported settings.
constexpr unsigned kTaken = 2, kOver = 4, kBusy = 6;

TEST_F(ModbusBridge, SettingsAreReadAndWritten) {
  EXPECT_EQ(ask(2, "03 02", 1), Reply(kTaken, 2, "03 02"));
  // CPU 2 has its two numbers from register 200 on, which is C8. The answers 01F4 and 7 reach the
  // host as the floats 500 and 7.
  exchange("02 03 00 C8 00 02", "02 03 04 01 F4 00 07");
  EXPECT_EQ(toHost(), Settings(2, "03 02", "00 43 FA 00 00  00 40 E0 00 00") + " | " +
                          Reply(kOver, 2, "03 02", kNobody));

  // A number, and then what the relay has of it.
  EXPECT_EQ(ask(2, "FF 02", 22, "00 00 00 02  00 00 41 20 00 00"), Reply(kTaken, 2, "FF 02"));
  // Setting 2 of CPU 2 is register 201, or C9, and the float 10 goes out as 000A. The write names
  // group FF, yet the report below says 03, the group of the reading before.
  exchange("02 06 00 C9 00 0A", "02 06 00 C9 00 0A");
  exchange("02 03 00 C8 00 02", "02 03 04 01 F4 00 0A");
  EXPECT_EQ(toHost(), Settings(2, "03 02", "00 43 FA 00 00  00 41 20 00 00") + " | " +
                          Reply(kOver, 2, "FF 02", kNobody));

  // Without a CPU it is the first one, whichever was named before.
  ask(2, "FF FF", 1);
  // Register 100 belongs to CPU 1, although CPU 2 was asked last.
  exchange("02 03 00 64 00 01", "02 03 02 80 01");
}

TEST_F(ModbusBridge, ASwitchIsWrittenWithItsNeighbours) {
  EXPECT_EQ(ask(1, "FF 01", 22, "00 00 00 03  01 00 3F 80 00 00"), Reply(kTaken, 1, "FF 01"));
  // One register holds sixteen switches, so it is read before it is written. Setting 3 is bit 2:
  // 8001 becomes 8005, and bits 0 and 15 stay on.
  exchange("01 03 00 64 00 01", "01 03 02 80 01");  // as they are now
  exchange("01 06 00 64 80 05", "01 06 00 64 80 05");
  EXPECT_EQ(toHost(), "");
  exchange("01 03 00 64 00 01", "01 03 02 80 05");
  const std::string on = "01 3F 80 00 00 ", off = "01 00 00 00 00 ";
  std::string switches = on + off + on;
  // Bits 3 to 14 are off; bit 15 is added in the expectation, which makes sixteen.
  for (int i = 3; i < 15; ++i) switches += off;
  EXPECT_EQ(toHost(),
            Settings(1, "00 01", switches + on) + " | " + Reply(kOver, 1, "FF 01", kNobody));
}

TEST_F(ModbusBridge, AWriteThatCantBeReadBackIsNoRefusal) {
  ask(1, "FF 02", 22, "00 00 00 02  00 00 41 20 00 00");
  exchange("01 06 00 C9 00 0A", "01 06 00 C9 00 0A");
  // The relay took the write but refuses the reading. The host then gets just setting 2 with the
  // value that was written, and no failure.
  exchange("01 03 00 C8 00 02", "01 83 02");
  EXPECT_EQ(toHost(),
            Message(2, 0, Head(kNobody, 1, "00 02", 3) + "01 00 00 00 02  00 41 20 00 00") + " | " +
                Reply(kOver, 1, "FF 02", kNobody));
}

TEST_F(ModbusBridge, AWriteWithoutAnAnswerIsReadBackBeforeTheHostHears) {
  // Exception 0B comes from a gateway that got no answer from the device, so it leaves open
  // whether the write arrived, just as silence does.
  const std::string silence, gateway = "01 86 0B";
  for (const auto& [answer, taken] :
       {std::pair{silence, true}, {silence, false}, {gateway, true}, {gateway, false}}) {
    bench.run(300ms);  // behind a lost one the next leaves with a silence first
    ask(1, "FF 02", 22, "00 00 00 02  00 00 41 20 00 00");
    // A silent write is sent three times, while the gateway's answer ends it after one.
    for (int i = answer.empty() ? 3 : 1; i > 0; --i) {
      exchange("01 06 00 C9 00 0A", answer);
      // With the 160 ms inside exchange this makes 1030 ms, just past the retry time of one
      // second.
      if (answer.empty()) bench.run(870ms);
    }
    EXPECT_EQ(toHost(), "");
    // The reading decides: 10 in the second register means that the write arrived, 7 that the old
    // value is still there.
    exchange("01 03 00 C8 00 02", taken ? "01 03 04 01 F4 00 0A" : "01 03 04 01 F4 00 07");
    const std::string now =
        taken ? "00 43 FA 00 00  00 41 20 00 00" : "00 43 FA 00 00  00 40 E0 00 00";
    // Only a write that didn't arrive brings a failure with the command's own number. The actual
    // settings follow in both cases.
    EXPECT_EQ(toHost(), (taken ? "" : Reply(kOver, 1, "FF 02") + " | ") +
                            Settings(1, "00 02", now) + " | " + Reply(kOver, 1, "FF 02", kNobody));
  }
}

TEST_F(ModbusBridge, RefusalsAreRefusals) {
  // The bytes 41 28 00 00 are 10.5, 47 88 B8 00 are 70000 and so above 65535, and 7F C0 00 00 is
  // not a number. CPU 2 has two settings, so the third doesn't exist.
  const struct {
    const char* what;
    const char* cpu;
    unsigned function;
    const char* data;
  } cases[] = {
      {"a CPU that it doesn't have", "FF 03", 1, ""},
      {"no such command", "FF 01", 7, ""},
      {"records", "FF 01", 13, ""},
      {"all settings at once", "FF 01", 21, "00 00 00 01  00 00 41 20 00 00"},
      {"a setting that it doesn't have", "FF 02", 22, "00 00 00 03  00 00 41 20 00 00"},
      {"a setting of no CPU", "FF 03", 22, "00 00 00 01  00 00 41 20 00 00"},
      {"a fraction", "FF 02", 22, "00 00 00 01  00 00 41 28 00 00"},
      {"more than a register holds", "FF 02", 22, "00 00 00 01  00 00 47 88 B8 00"},
      {"no number", "FF 02", 22, "00 00 00 01  00 00 7F C0 00 00"},
      {"a text for a number", "FF 02", 22, "00 00 00 01  03 02 41 42"},
      {"a write that is cut off", "FF 02", 22, "00 00 00 01  00 00"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    EXPECT_EQ(ask(1, test.cpu, test.function, test.data), Reply(kOver, 1, test.cpu));
    // Long enough for a request to leave, so an empty line shows that the refusal came without
    // asking the relay.
    bench.run(100ms);
    EXPECT_EQ(bench.sent(kRelays), "");
  }
  // The relay itself refuses.
  ask(1, "FF 02", 1);
  exchange("01 03 00 C8 00 02", "01 83 02");
  EXPECT_EQ(toHost(), Reply(kOver, 1, "FF 02"));
}

TEST_F(ModbusBridge, ASilentRelayBlocksNobody) {
  ask(1, "FF 01", 1);
  EXPECT_EQ(ask(2, "FF 02", 1), Reply(kBusy, 2, "FF 02", 0));  // a port does one thing at a time
  exchange("01 03 00 64 00 01", "");
  // A reading isn't repeated: a second copy would turn up in the next exchange, which expects
  // relay 2's request alone.
  bench.run(1s);
  EXPECT_EQ(toHost(), Reply(kOver, 1, "FF 01"));
  EXPECT_EQ(ask(2, "FF 02", 1), Reply(kTaken, 2, "FF 02"));
  exchange("02 03 00 C8 00 02", "02 03 04 01 F4 00 07");
  EXPECT_NE(toHost(), "");

  // An address that no relay has keeps the port free.
  EXPECT_EQ(ask(9, "FF 01", 1), "");
  EXPECT_EQ(ask(2, "FF 02", 1), Reply(kTaken, 2, "FF 02"));
  // The line closes under the relay.
  bench.close(kRelays);
  // With the line closed no answer can come, and the command still ends by its own time limit.
  bench.run(16s);
  EXPECT_EQ(toHost(), Reply(kOver, 2, "FF 02"));
}

// The long retry time keeps a Modbus request open after the host's command has run out, which
// takes less than 16 s.
struct ModbusBridgeSlow : ModbusBridge {
  ModbusBridgeSlow() : ModbusBridge("skk", kRelay, 40) {}
};
TEST_F(ModbusBridgeSlow, ACommandThatIsOverHasNoEffectLater) {
  ask(1, "FF 01", 1);
  exchange("01 03 00 64 00 01", "");
  bench.run(16s);
  EXPECT_EQ(toHost(), Reply(kOver, 1, "FF 01"));
  // It waits behind the first one, until nobody waits for it any more.
  EXPECT_EQ(ask(1, "FF 02", 22, "00 00 00 02  00 00 41 20 00 00"), Reply(kTaken, 1, "FF 02"));
  bench.run(16s);
  EXPECT_EQ(toHost(), Reply(kOver, 1, "FF 02"));
  // By now 62 s have passed since the first request, more than its retry time of 40. The write
  // behind it would have left if it were still queued.
  bench.run(30s);
  EXPECT_EQ(bench.sent(kRelays), "");

  ask(1, "FF 01", 1);
  exchange("01 03 00 64 00 01", "");
  bench.run(16s);
  // Fetches the end of the first command, so that the check below sees only what the late answer
  // causes.
  toHost();
  ask(1, "FF 02", 1);
  // It fits the old request for one register of CPU 1. Taken for CPU 2's, it would report wrong
  // settings.
  bench.receive(Rtu("01 03 02 80 01"), kRelays);  // the answer about the other CPU
  EXPECT_EQ(toHost(), "");
  exchange("01 03 00 C8 00 02", "01 03 04 01 F4 00 07");
  EXPECT_EQ(toHost(), Settings(1, "00 02", "00 43 FA 00 00  00 40 E0 00 00") + " | " +
                          Reply(kOver, 1, "FF 02", kNobody));
}

TEST_F(ModbusBridge, TheResetIsTheRelaysFirstControl) {
  // A master waits for the other relay's answer.
  PROV_YKYT_DEF& awaited = SioParam[kRelays].m_psVelox->ProvYkYtMsg;
  awaited.m_iYkYtPointIdx = 2;
  awaited.m_iProvPntIdx = 0;
  EXPECT_EQ(ask(1, "FF 01", 28), Reply(kOver, 1, "FF 01"));
  EXPECT_EQ(awaited.m_iProvPntIdx, 0);
  // The template's first YKCMD gives function 5, register 16 and the value 65280, which is FF00.
  // The host was told that the command is over before this exchange.
  exchange("01 05 00 10 FF 00", "01 05 00 10 FF 00");
}

// This template has settings but no reading command, so nothing can be read back.
struct ModbusBridgePbmgmbs : ModbusBridge {
  ModbusBridgePbmgmbs() : ModbusBridge("pbmgmbs", "2,SETTING,16,300,0\r\n,,16,302,0\r\n") {}
};
TEST_F(ModbusBridgePbmgmbs, ASettingThatCantBeReadIsShownAsItWasTaken) {
  EXPECT_EQ(ask(1, "FF 01", 22, "00 00 00 02  00 00 41 20 00 00"), Reply(kTaken, 1, "FF 01"));
  // Setting 2 lies at register 302, or 012E, and takes the float 10 in two registers unchanged.
  exchange("01 10 01 2E 00 02 04 41 20 00 00", "01 10 01 2E 00 02");
  EXPECT_EQ(toHost(),
            Message(2, 0, Head(kNobody, 1, "00 01", 3) + "01 00 00 00 02  00 41 20 00 00") + " | " +
                Reply(kOver, 1, "FF 01", kNobody));
}

// As a control may. When the answer is lost, the copy's counts.
TEST_F(ModbusBridgePbmgmbs, ASettingMayTakeLongerThanAReading) {
  // Both times are beyond the retry time of one second, and the host must hear nothing until the
  // acknowledgement comes.
  for (const auto time : {2000ms, 3500ms}) {
    ask(1, "FF 01", 22, "00 00 00 02  00 00 41 20 00 00");
    exchange("01 10 01 2E 00 02 04 41 20 00 00", "");
    bench.run(time);
    // Removes what was sent in the meantime; the next round expects a single request on the line.
    bench.sent(kRelays);
    EXPECT_EQ(toHost(), "");
    bench.receive(Rtu("01 10 01 2E 00 02"), kRelays);
    bench.run(60ms);
    EXPECT_EQ(toHost(),
              Message(2, 0, Head(kNobody, 1, "00 01", 3) + "01 00 00 00 02  00 41 20 00 00") +
                  " | " + Reply(kOver, 1, "FF 01", kNobody));
  }
}

// Another host has looked at group 2.
TEST(ModbusBridgeOfTwoHosts, AWriteThatNamesNoGroupLandsInItsOwnHosts) {
  const BenchPort host{
      .protocol = "LRWORKSPROTECT", .settings = "2,1,1,2,1,end", .forwarding = true};
  // The two groups have one setting each, at registers 100 and 200. The hosts are ports 1 and 2.
  PortBench bench(
      {{.protocol = "MODBUS",
        .settings = MasterLine{.sequence = ""}.with({{.address = 1, .model = "alstomp127"}})},
       host,
       host},
      {{"inf/meter.inf", "1,PFCMD,3,100,1,3,200,1\n2,SETTING,1,1\n,,100,1,1\n,,200,1,1"}});
  const auto ask = [&](int from, const std::string& groupAndCpu, unsigned function) {
    const std::string three = function == 1 ? "" : "00 00 00 01  00 00 40 40 00 00";
    bench.receive(Message(1, 0, Head(5, 1, groupAndCpu, function) + three), from);
    bench.run(100ms);
    std::string request = bench.sent();
    // A write of one register is acknowledged with the same frame, so the request serves as its
    // own answer. A reading gets the value 7.
    bench.receive(function == 1 ? Rtu("01 03 02 00 07") : request);
    // Gives the command time to end, so the next one doesn't find the port busy.
    bench.run(20s);
    bench.sent();
    return request;
  };
  EXPECT_NE(ask(1, "02 FF", 1), "");
  // Host 2 has named no group, so its 3 goes to register 100 of the first one. Host 1 looked at
  // group 2, and its write goes to register 200, which is C8.
  EXPECT_EQ(ask(2, "FF FF", 22), Rtu("01 06 00 64 00 03"));
  EXPECT_EQ(ask(1, "FF FF", 22), Rtu("01 06 00 C8 00 03"));
}

// No list of remote units says whose points are whose; each relay has eight.
TEST(ModbusEventsForTheHost, CarryTheAddressOfTheirOwnRelay) {
  // The event belongs to relay 2. If the link lists address 2, in whichever place, the host hears
  // 2. With 17 and 18 nothing matches, and the second place gives 18. A link with address 1 alone
  // gets nothing.
  const struct {
    const char* devices;  // of the link
    int address;          // that the host hears; 0: nothing
  } cases[] = {
      {"2,1,1,2,1,end", 2}, {"2,2,1,1,1,end", 2},    {"1,2,1,end", 2},
      {"1,1,1,end", 0},     {"2,17,1,18,1,end", 18},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.devices);
    PortBench bench(
        {{.protocol = "MODBUS",
          .settings = MasterLine{.sequence = ""}.with({{.address = 1}, {.address = 2}})},
         {.protocol = "LRWORKSPROTECT", .settings = test.devices, .forwarding = true}},
        {{"inf/meter.inf", "1,YAOXINCMD,2,0,8"}});
    // Counted from zero, relay 2 has points 8 to 15, so point 10 is its third and the event ends
    // in 03.
    kit::WriteEvent(kRelays, 10, 1, DAY_TIME{.Year = 2024, .Month = 3, .Day = 5}, kit::kByItself);
    bench.run(90ms);
    const std::string heard = bench.sent(kHost);
    const std::string event = Head(0xFFFFFFFF, test.address, "FF FF", 19) +
                              "07 E8 00 03 00 05 00 00 00 00 00 00 00 00 00 00 00 03";
    // The host's line may carry other messages too, so the event is searched for inside the text.
    // Where none is due, the year 2024, 07 E8, must be absent.
    if (test.address != 0)
      EXPECT_THAT(heard, testing::HasSubstr(event));
    else
      EXPECT_THAT(heard, testing::Not(testing::HasSubstr("07 E8")));
  }
}

}  // namespace
