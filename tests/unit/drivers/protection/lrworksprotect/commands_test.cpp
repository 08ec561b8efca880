// The host's commands on their way to the relays' drivers, and what comes back.
#include "link.h"
#include "route/protection.h"

namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::SizeIs;

const std::string kReadSettings = Message(1, 0, Head(5, 17, "FF 01", 1));
std::string Reply(unsigned function, unsigned message = 5) {
  return Message(2, 0, Head(message, 17, "FF 01", function));
}

class Commands : public ProtectLink {};

TEST_F(Commands, ReachTheRelayAndItsAnswersComeBack) {
  onCommand = [](const kit::ProtectCommand& command) {
    MakeInteractionCmd(command.link, kRelays, PROTECT_TAKEN, &command.head, FALSE);
  };
  EXPECT_EQ(answerTo(kReadSettings), Reply(2));
  // In the machine's order, with the link's port to answer.
  EXPECT_THAT(commands, ElementsAre(FromHex("01 00 00 00  00 00 00 00  12 00 00 00"
                                            "05 00 00 00  11 00 00 00  FF 01  01 00 00 00"
                                            "00 00 00 00")));

  kit::ProtectMessage answer(kRelays, kHost, 17, PROTECT_SETTINGS);
  answer.head.cCPUNo = 1;
  answer.values(1, 7);
  answer.number(7, 1.5F);
  answer.state(8, true);
  answer.text(9, "YES");
  answer.send();
  MakeInteractionCmd(kHost, kRelays, PROTECT_DONE, &answer.head, FALSE);
  EXPECT_EQ(toHost(), Reply(4, 0xFFFFFFFF));  // replies don't wait in the list
  bench.run(30ms);
  EXPECT_EQ(toHost(), Message(2, 0,
                              Head(0xFFFFFFFF, 17, "FF 01", 3) +
                                  "01  00 00 00 07  00 3F C0 00 00  01 3F 80 00 00"
                                  "03 03 59 45 53"));
}

TEST_F(Commands, OneAtATimeForEachPort) {
  const std::string busy = Reply(6, 0), done = Reply(4, 0);
  EXPECT_EQ(answerTo(kReadSettings), "");
  EXPECT_EQ(answerTo(kReadSettings), busy);
  EXPECT_THAT(commands, SizeIs(1));

  bench.run(499 * 30ms);
  toHost();
  EXPECT_EQ(answerTo(kReadSettings), busy);
  bench.run(30ms);
  EXPECT_EQ(answerTo(kReadSettings), "");
  EXPECT_THAT(commands, SizeIs(2));

  // The host gives up.
  EXPECT_EQ(answerTo(Message(1, 0, Head(6, 17, "FF 01", 255))), done);
  EXPECT_EQ(answerTo(kReadSettings), "");
  EXPECT_THAT(commands, SizeIs(3));

  // The driver has finished.
  const PORTSTATUS idle;
  EXPECT_TRUE(SetProtectPortIdleEx(kRelays, kHost, &idle));
  EXPECT_FALSE(SetProtectPortIdleEx(kRelays, kRelays, &idle));
  EXPECT_FALSE(SetProtectPortIdleEx(200, kHost, &idle));
  EXPECT_FALSE(SetProtectPortIdleEx(kRelays, -1, &idle));
  EXPECT_EQ(answerTo(kReadSettings), "");

  // Its data have arrived.
  kit::ProtectMessage(kRelays, kHost, 17, PROTECT_SETTINGS).send();
  bench.run(30ms);
  toHost();
  EXPECT_EQ(answerTo(kReadSettings), "");
  EXPECT_THAT(commands, SizeIs(5));
}

TEST_F(Commands, RelaysHearWhenTheListIsFull) {
  kit::ProtectMessage data(kRelays, kit::ProtectMessage::kEveryLink, 17, PROTECT_RECORD);
  int sent = 0;
  while (!LrworksProtectDataIsFull() && sent < 1000) {
    data.clear();
    data.body().u16le(static_cast<WORD>(sent++));
    data.send();
  }
  EXPECT_EQ(sent, 200);
  for (int i = 0; i < 200; ++i) data.send();  // there is room for 100 more
  bench.run(301 * 30ms);
  const std::string frames = toHost();
  EXPECT_EQ(std::ranges::count(frames, '|'), 299);
  EXPECT_FALSE(LrworksProtectDataIsFull());
}

TEST_F(Commands, AHeldPortIsBusyUntilItsDriverHasFinished) {
  std::vector<DWORD> functions;
  onCommand = [&](const kit::ProtectCommand& command) {
    functions.push_back(command.head.uFuncCode);
    if (command.head.uFuncCode != kGiveUpCommand) HoldProtectPort(kRelays, command.link);
  };
  const auto say = [](DWORD function) { kit::ProtectMessage(kRelays, kHost, 17, function).send(); };
  answerTo(kReadSettings);
  say(PROTECT_SETTINGS);
  bench.run(60ms);
  toHost();
  EXPECT_EQ(answerTo(kReadSettings), Reply(6, 0));
  EXPECT_EQ(answerTo(Message(1, 0, Head(6, 17, "FF 01", 24))), Reply(4, 0));
  EXPECT_THAT(functions, ElementsAre(1, kGiveUpCommand));

  // The next host gets no answer that another one has waited for, but every event.
  answerTo(kReadSettings);
  say(PROTECT_SETTINGS);
  bench.close(kHost);
  bench.run(60ms);
  bench.open(kHost);
  say(PROTECT_SETTINGS);
  say(PROTECT_EVENT);
  say(PROTECT_DONE);
  bench.run(300ms);
  EXPECT_THAT(functions, ElementsAre(1, kGiveUpCommand, 1, kGiveUpCommand));
  EXPECT_EQ(toHost(), Message(2, 0, Head(0xFFFFFFFF, 17, "FF FF", 19)));
}

TEST_F(Commands, AFinishedCommandLeavesThePortIdleAtOnce) {
  onCommand = [](const kit::ProtectCommand& command) {
    const PORTSTATUS idle;
    SetProtectPortIdleEx(kRelays, command.link, &idle);
  };
  answerTo(kReadSettings);
  EXPECT_EQ(answerTo(kReadSettings), "");
  EXPECT_THAT(commands, SizeIs(2));
}

TEST_F(Commands, WrittenSettingsArriveInTheMachinesOrder) {
  std::vector<std::string> values;
  onCommand = [&](const kit::ProtectCommand& command) {
    ByteReader in(command.data);
    values = {std::to_string(in.u32le())};
    kit::ProtectValue value;
    while (kit::ReadValue(in, value))
      values.push_back(value.type == 3 ? std::string(value.text) : std::to_string(value.value));
  };
  // The high bit of a value's kind means nothing.
  const std::string all = "00 00 00 05  80 00 3F C0 00 00  03 02 41 42  01 00 3F 80 00 00";
  answerTo(Message(1, 0, Head(5, 17, "FF FF", 21) + all));
  EXPECT_THAT(values, ElementsAre("5", "1.500000", "AB", "1.000000"));

  bench.run(15s);
  answerTo(Message(1, 0, Head(5, 17, "FF FF", 22) + "00 00 00 07  00 00 40 20 00 00"));
  EXPECT_THAT(values, ElementsAre("7", "2.500000"));

  // What can't be read is refused whole: half of the settings would be worse than none. But
  // while another command is under way nothing may sound like its end.
  const std::string broken = Message(1, 0, Head(5, 17, "FF FF", 21) + all + " 07 00");
  EXPECT_EQ(answerTo(broken), Message(2, 0, Head(0, 17, "FF FF", 6)));
  bench.run(15s);
  toHost();
  EXPECT_EQ(answerTo(broken), Message(2, 0, Head(0, 17, "FF FF", 4)));
  EXPECT_THAT(commands, SizeIs(2));
}

// Its twin polls the same relays.
TEST_F(Commands, DontPassAUnitThatMayNotSend) {
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  EXPECT_EQ(answerTo(kReadSettings), "");
  EXPECT_THAT(commands, IsEmpty());
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  answerTo(kReadSettings);
  EXPECT_THAT(commands, SizeIs(1));
}

TEST_F(Commands, AreFoundAmongBrokenFrames) {
  const struct {
    const char* what;
    std::string stream;
    unsigned commands;
    std::uint64_t noise;
  } cases[] = {
      {"noise", "01 02 03 EB 90 " + kReadSettings, 1, 5},
      {"two at once, and one empty", kReadSettings + Message(240, 0) + kReadSettings, 1, 0},
      {"sync pairs among the data", Message(1, 0, Head(5, 17, "FF 01", 1) + "EB 90 EB 90 00"), 1,
       0},
      {"data that end like a head",
       Message(1, 0, Head(5, 17, "FF 01", 1) + "EB 90 EB") + kReadSettings, 1, 0},
      {"longer than any message", kSync + Dword(1) + Dword(0) + Dword(2049) + kReadSettings, 1, 18},
      {"a length without end", kSync + Dword(1) + Dword(0) + Dword(0xFFFFFFFF) + kReadSettings, 1,
       18},
      {"broken off", kSync + Dword(1) + Dword(0) + Dword(100) + "01 02" + kReadSettings, 1, 20},
      {"too short for a command", Message(1, 0, "00 00 00 05"), 0, 0},
      {"nobody's port", Message(1, 9, Head(5, 17, "FF 01", 1)), 0, 0},
      {"a type that only goes up", Message(2, 0, Head(5, 17, "FF 01", 1)), 0, 0},
  };
  for (const auto& c : cases) {
    for (const bool whole : {true, false}) {
      SCOPED_TRACE(c.what);
      commands.clear();
      SioParam[kHost].ErrMsgNum = 0;
      const std::vector<BYTE> bytes = FromHex(c.stream);
      for (std::size_t at = 0; !whole && at < bytes.size(); ++at)
        bench.receive(std::vector<BYTE>{bytes[at]}, kHost);
      if (whole) bench.receive(bytes, kHost);
      EXPECT_THAT(commands, SizeIs(c.commands));
      EXPECT_EQ(SioParam[kHost].ErrMsgNum, c.noise);
      const PORTSTATUS idle;
      SetProtectPortIdleEx(kRelays, kHost, &idle);
    }
  }
}

class NoDevices : public ProtectLink {
 protected:
  NoDevices() : ProtectLink("0,end") {}
};

TEST_F(NoDevices, NothingGoesUp) {
  kit::ProtectMessage(kRelays, kit::ProtectMessage::kEveryLink, 17, PROTECT_SETTINGS).send();
  bench.run(60ms);
  EXPECT_EQ(toHost(), "");
}

class CollectingPort : public ProtectLink {
 protected:
  CollectingPort()
      : ProtectLink("1,17,1,end",
                    [](std::vector<BenchPort>& ports) { ports[1].forwarding = false; }) {}
};

TEST_F(CollectingPort, DoesNothing) {
  for (int i = 0; i < 300; ++i)
    kit::ProtectMessage(kRelays, kit::ProtectMessage::kEveryLink, 17, PROTECT_RECORD).send();
  EXPECT_FALSE(LrworksProtectDataIsFull());
  bench.receive(kReadSettings, kHost);
  bench.run(15s);
  EXPECT_THAT(commands, IsEmpty());
  EXPECT_EQ(bench.sent(kHost), "");
}

}  // namespace
