// Templates and the link's states. The bench's port is a serial line, which is never connected:
// the test stands in for the reading thread.
#include <gmock/gmock.h>

#include "base/file.h"
#include "base/paths.h"
#include "driverkit/points/addresses.h"
#include "drivers/bridges/snap7client/port.h"
#include "point/pointimage.h"
#include "records/state.h"
#include "support/portbench.h"

namespace snap7client {
namespace {

// Each line gets the same settings, with the sequence of lists to poll inside them. Two lines are
// also joined as a pair.
std::vector<BenchPort> Lines(const std::string& sequence, int count) {
  BenchPort line{.protocol = "SNAP7CLIENT",
                 .settings = "1,32," + sequence + ",,3,,,1,0,1,,,,,,,,,end"};
  if (count > 1) line.pair = "1,2";
  return std::vector(count, line);
}

struct Bench : PortBench {
  Bench(const std::string& sequence, const std::string& inf, int lines = 1)
      : PortBench(Lines(sequence, lines), {{"inf/S7-1200.inf", inf}}) {
    // The reader must stop before a test fills in port.read, or both would write to the same
    // record.
    for (int i = 0; i < lines; ++i) PortOf(i)->reader.stop();
  }

  // The next read, as "a0", with "!" for one that connects first; "" when none is due. Without
  // bytes the connection is lost.
  std::string answer(const char* hex, bool connects = true, int line = 0) {
    // Gives the port time to take the previous answer and to post its next read. What is filled in
    // below reaches the points only at the next run, which is why tests run 30 ms more before they
    // look at them.
    run(30ms);
    Port& port = *PortOf(line);
    if (!port.read) return "";
    Read& read = *port.read;
    read.finished = true;
    read.connected = read.connect && connects;
    read.lost = hex == nullptr;
    read.result = read.lost                              ? s7::kTimedOut
                  : read.entry.wFuncCode == missingBlock ? s7::kItemRefused + 0x0A
                                                         : s7::kOk;
    read.data = FromHex(hex != nullptr ? hex : "");
    // Short answers are filled up with zeros, so "07" for a longer read is 07 followed by zeros.
    read.data.resize(read.entry.wDataNum);
    return "adp"[read.kind] + std::to_string(read.index) + (read.connect ? "!" : "");
  }

  Port& port = *PortOf(0);
  // The block whose reads are refused while the connection stays up; at -1 there is none.
  int missingBlock = -1;
};

TEST(Snap7Client, ACommaTooFewIsTold) {
  const std::string line = "1,32,a,,3,,,1,0,1,,,,,,,,,end";
  // One comma too few moves the later fields by one place, so the count of devices is read as 0.
  // The correct line goes first and must not bring the message.
  for (const bool slip : {false, true}) {
    const PortBench bench{"SNAP7CLIENT", slip ? "1,32,a,,3,,1,0,1,,,,,,,,,end" : line};
    const std::string log = ReadFile(FilePath(paths::kRunningLog)).value_or("");
    EXPECT_EQ(log.find("port 1: its line counts 0 devices") != log.npos, slip) << log;
  }
}

TEST(Snap7Template, PointsLieWhereTheListsAndTypesSay) {
  // Values fill the blocks in order. In the first case six ints take bytes 0 to 11 of block 10,
  // two reals take 12 to 19, and the third real starts block 11 at its own offset, 20. A unit that
  // lacks its last field, or starts at 65535 with two bytes, gives no places.
  const struct {
    const char *inf, *places;
  } cases[] = {
      {"2,YCCMD,10,0,20,132,11,20,4,132\n9,AIREG,int,6,real,3",
       "10.0 10.2 10.4 10.6 10.8 10.10 10.12 10.16 11.20 "},
      {"1,YCCMD,10,0,4,132,11,0,4,\n9,AIREG, DINT,9", "10.0 "},
      {"1,YCCMD,10,0,2,132,11,4,2\n2,AIREG,word,0,Word,1", "10.0 11.4 "},
      {"1,YCCMD,10,0,3,132\n2,AIREG,int,2", "10.0 "},  // half a value is none
      {"1,YCCMD,10,65535,2,132,11,0,2,132\n2,AIREG,int,2", ""},
      {"1,YCCMD,10,0,2,132", ""},
  };
  for (const auto& one : cases) {
    const Bench bench("", one.inf);
    std::string places;
    for (const auto& [point, place] : kit::AddressesOf(0, kit::AddressSystem::kS7)->analogs)
      places += std::to_string(place.area) + "." + std::to_string(place.address) + " ";
    EXPECT_EQ(places, one.places) << one.inf;
  }
}

TEST(Snap7Template, AUnitThatCannotBeReadKeepsItsPlace) {
  const Bench bench("",
                    "3,YKCMD\n,,500,1,1,10,3,132\n,,5,7,1,10,3,132\n99,YKCMD,6,1,0,1,2,131\n"
                    "2,YSCMD,7,8\n,,7,9,132");
  std::vector<int> blocks;
  for (const auto& unit : bench.port.m_sYkConfig)
    blocks.push_back(unit.device < 0 ? -1 : unit.m_wFuncCode);
  // The first list has three places and its bare first row leaves one empty. The second asks for
  // 99 but gets the five that remain of eight. An empty place has device -1, so the units behind
  // it keep their numbers.
  EXPECT_THAT(blocks, testing::ElementsAre(-1, 500, -1, 6, -1, -1, -1, -1));
  const auto& setPoints = kit::AddressesOf(0, kit::AddressSystem::kS7)->setPoints;
  EXPECT_EQ(setPoints.at(0).device, -1);
  EXPECT_EQ(setPoints.at(1).address, 9);
}

// Either of the two may stand first.
TEST(Snap7Template, OfAPairBothLinesWriteTheMainPortsSetPoints) {
  for (const char* pair : {"1,2", "2,1"}) {
    std::vector<BenchPort> lines = Lines("", 2);
    for (BenchPort& line : lines) line.pair = pair;
    const PortBench bench(lines, {{"inf/S7-1200.inf", "2,YSCMD,7,8,132\n,,7,9,132"}});
    for (const int line : {0, 1}) {
      const auto& setPoints = kit::AddressesOf(line, kit::AddressSystem::kS7)->setPoints;
      EXPECT_EQ(setPoints.at(1).address, 9) << pair << line;
    }
  }
}

TEST(Snap7Polling, TheSequenceChoosesTheListsAndEachWalksItsEntries) {
  Bench bench("aaxdp", "1,YCCMD,1,0,1,132,1,1,1,132,1,2,1,132\n1,YMCMD,1,0,1,132");
  std::string reads;
  for (int i = 0; i < 7; ++i) reads += bench.answer("00") + " ";
  // Both letters "a" walk on through one list of three, so the second round starts at a2. "x" and
  // "d" have no entries here and are passed over. One read alone connects, the first.
  EXPECT_EQ(reads, "a0! a1 p0 a2 a0 p0 a1 ");
}

TEST(Snap7Polling, AMissingBlockCostsItsOwnPointsAlone) {
  Bench bench("ad", "2,YCCMD,1,0,1,132,9,0,1,132\n2,AIREG,byte,2\n1,YAOXINCMD,9,0,1,132");
  bench.answer("07");
  bench.answer("FF");
  bench.answer("08");
  bench.run(30ms);
  EXPECT_EQ(bench.ai(1).AiState, 1);
  bench.missingBlock = 9;
  std::string reads;
  // 2000 answers at 30 ms each make 60 s, longer than the 30 s after which a silent PLC goes
  // offline. The refused reads of block 9 must neither cause that nor make the port connect again,
  // so no read shows "!".
  for (int i = 0; i < 2000; ++i) {
    const std::string read = bench.answer("09");
    if (i < 4) reads += read + " ";
  }
  EXPECT_EQ(reads, "d0 a0 d0 a1 ");
  bench.run(30ms);
  EXPECT_EQ(bench.analog(0), 9);
  EXPECT_EQ(bench.ai(0).AiState, 1);
  EXPECT_EQ(bench.ai(1).AiState, 0);
  EXPECT_EQ(bench.di(0).DiState, 0);
  EXPECT_EQ(bench.digital(31), 1);
}

TEST(Snap7Polling, ASilentPlcGoesOfflineRestsAndIsCalledAtAPace) {
  Bench bench("a", "1,YCCMD,1,0,1,132\n1,AIREG,byte,1");
  bench.answer("07");
  bench.answer(nullptr);
  // Bytes on the serial line are no answer to a read, so the value stays 7.
  bench.receive("09");
  bench.run(29s);
  EXPECT_EQ(bench.analog(0), 7);
  EXPECT_EQ(bench.digital(31), 1);
  bench.run(2s);
  EXPECT_EQ(bench.digital(31), 0);
  EXPECT_EQ(bench.ai(0).AiState, 0);
  // With the 31 s before it this makes 179 s since the loss, and no read is due; 2 s later one is.
  // After a failed call the next is due between 1 s and 3 s.
  bench.run(148s);
  EXPECT_EQ(bench.answer(nullptr), "");
  bench.run(2s);
  EXPECT_EQ(bench.answer(nullptr, false), "a0!");
  bench.run(1s);
  EXPECT_EQ(bench.answer(nullptr), "");
  bench.run(2s);
  EXPECT_EQ(bench.answer("07"), "a0!");
  bench.run(30ms);
  EXPECT_EQ(bench.digital(31), 1);
  EXPECT_EQ(bench.ai(0).AiState, 1);
}

TEST(Snap7Polling, APlcThatIsDeadAtTheStartIsOffline) {
  Bench bench("a", "1,YCCMD,1,0,1,132\n1,AIREG,byte,1");
  bench.answer(nullptr, false);
  bench.run(29s);
  // For the first 30 s the state is unknown, so the point isn't valid yet. After that it is valid
  // with value 0, and it must be set again when the flags are cleared.
  EXPECT_EQ(bench.di(31).DiState, 0);
  bench.run(2s);
  EXPECT_EQ(bench.di(31).DiState, 1);
  EXPECT_EQ(bench.digital(31), 0);
  ClearPntValidFlag(0);  // as when the port has been silent
  bench.run(1s);
  EXPECT_EQ(bench.di(31).DiState, 1);
}

TEST(Snap7Polling, APlcThatTheTwinHasReadIsntOffline) {
  Bench bench("a", "1,YCCMD,1,0,1,132\n1,AIREG,byte,1");
  bench.answer("07");
  bench.run(30ms);
  // The flag is 0 for 45 s, longer than the 30 s of silence that is allowed. That time must not
  // count against the PLC once the flag is 1 again.
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  bench.run(45s);
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  bench.run(10s);
  EXPECT_EQ(bench.digital(31), 1);
}

TEST(Snap7Polling, OfAPairEitherLineKeepsTheValues) {
  Bench bench("a", "1,YCCMD,1,0,1,132\n1,AIREG,byte,1", 2);
  bench.answer("07");
  bench.answer("07", true, 1);
  const auto lose = [&bench](int line, int other) {
    bench.answer(nullptr, true, line);
    bench.run(90ms);
    EXPECT_EQ(+SioParam[0].CurrentPort, other);
    bool valid = true;
    // About 60 s in which the other line alone answers. Validity is gathered over all ticks, so a
    // gap that closes again is noticed too.
    for (int tick = 0; tick < 2000; ++tick) {
      bench.answer("07", true, other);
      valid &= bench.ai(0).AiState == 1 && bench.digital(31) == 1;
    }
    return valid;
  };
  EXPECT_TRUE(lose(0, 1));
  bench.answer(nullptr, true, 1);
  bench.run(60s);
  EXPECT_EQ(bench.ai(0).AiState, 0);
}

}  // namespace
}  // namespace snap7client
