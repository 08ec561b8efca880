#include "base/time/xtime.h"
#include "ports.h"

namespace {

TEST(Ring, KeepsBlocksWholeAndWrapsAround) {
  DATA_BUF ring{};
  const std::string text = Pattern(kRingBytes);
  std::string out(kRingBytes, '\0');
  EXPECT_EQ(PutDataToBuf(&ring, text.data(), 16390), 16390);
  EXPECT_EQ(PutDataToBuf(&ring, "abc", 3), 0);
  EXPECT_EQ(PutDataToBuf(&ring, "ab", 2), 2);
  EXPECT_EQ(GetDataFormBuf(&ring, out.data(), 16000, 1), 16000);
  EXPECT_EQ(PutDataToBuf(&ring, text.data(), 16000), 16000);
  EXPECT_EQ(GetDataFormBuf(&ring, out.data(), kRingBytes, 0), kRingBytes);  // only looked at
  EXPECT_EQ(GetDataFormBuf(&ring, out.data(), kRingBytes, 1), kRingBytes);
  EXPECT_TRUE(out == text.substr(16000, 390) + "ab" + text.substr(0, 16000));
  // A driver is handed the ring's memory: what comes next starts at its beginning.
  EXPECT_EQ(PutDataToBuf(&ring, "next", 4), 4);
  EXPECT_EQ(std::memcmp(ring.MsgData, "next", 4), 0);
  EXPECT_EQ(GetDataFormBuf(&ring, out.data(), 10, 1), 4);
}

// A port without a line, and a clock that the test moves.
class Queues : public Ports {
 protected:
  Queues() : port(add(NET_UDP)) {
    SetTestClock(1e9);
    SioParam[port].OpenFlag = kPortOpen;
  }
  ~Queues() override { SetTestClock(-1); }

  void put(int type, const std::string& command, WORD wait = 0) {
    ASSERT_TRUE(
        PutPollCmdToBuf(port, type, wait, command.data(), static_cast<int>(command.size()), 5));
  }
  // The sender's ticks for this long; the frames that left, separated by blanks.
  std::string run(double seconds) {
    std::string out;
    for (double t = 0; t < seconds - 0.001; t += 0.03) {
      SendCmdFormPollCmdBuf(port, port);
      for (; SioParam[port].WriteData != nullptr; DelNode(port)) {
        const WR_DATA* frame = SioParam[port].WriteData;
        out.append(out.empty() ? "" : " ")
            .append(reinterpret_cast<const char*>(frame->MsgData), frame->MsgLen);
      }
      AdvanceTestClock(0.03);
    }
    return out;
  }
  const int port;
};

TEST_F(Queues, UrgentCommandsGoFirstAndAwaitNoAnswer) {
  put(0, "poll");
  put(1, "read");
  put(2, "trip");
  EXPECT_EQ(run(0.9), "trip read");
  SioParam[port].m_psVelox->RevCmdFlag = 1;
  EXPECT_EQ(run(0.09), "poll");
  SioParam[port].m_psVelox->RevCmdFlag = 1;
  EXPECT_EQ(run(0.09), "");
  EXPECT_TRUE(CheckPollCmdBufEmpty(port));
  EXPECT_EQ(SioParam[port].LostSyncCnt, 0U);
}

TEST_F(Queues, UnansweredCommandIsRepeatedAndThenGivenUp) {
  const struct {
    int retry;
    const char* sent;
    unsigned lost;  // every time-out and every repetition
  } rows[] = {{0, "first next", 2}, {2, "first first first next next next", 10}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.retry);
    SioParam[port].m_psVelox->Retry = static_cast<std::uint64_t>(row.retry);
    SioParam[port].LostSyncCnt = 0;
    put(0, "first");
    put(0, "next");
    EXPECT_EQ(run(8), row.sent);
    EXPECT_EQ(SioParam[port].LostSyncCnt, row.lost);
  }
}

TEST_F(Queues, WaitsKeepCommandsApart) {
  put(2, "slow", 500);
  put(2, "next");
  EXPECT_EQ(run(0.48), "slow");
  EXPECT_EQ(run(0.06), "next");
  AdvanceTestClock(1);
  SioParam[port].m_psVelox->WaitTime = 0.3;
  put(2, "one");
  put(2, "two");
  EXPECT_EQ(run(0.27), "one");
  EXPECT_EQ(run(0.09), "two");
}

TEST_F(Queues, CommandsThatCannotBeSentDoNotBlockTheOthers) {
  put(0, "ab");
  put(0, "good");
  EXPECT_EQ(run(0.09), "good");
  ClearAllCmdFromPollCmdBuf(port);

  // Never cut to the caller's room: half a command is another command.
  put(1, "much too long");
  put(1, "fits");
  char buf[6];
  int peer = 0;
  EXPECT_EQ(GetCmdFormPollCmdBuf(port, buf, sizeof buf, &peer), 6);
  EXPECT_EQ(std::string(buf + 2, 4), "fits");
  EXPECT_EQ(peer, 5);

  const std::string longest = Pattern(16382);
  EXPECT_FALSE(PutPollCmdToBuf(port, 2, 0, longest.data(), 16383, 0));
  EXPECT_FALSE(PutPollCmdToBuf(port, 3, 0, "abc", 3, 0));
  EXPECT_FALSE(PutPollCmdToBuf(port, 2, 0, "abc", 0, 0));
  put(2, longest);
  EXPECT_TRUE(run(0.03) == longest);
}

TEST_F(Queues, FramesWaitInBoundedNumberAndOnlyWithTheRightToSend) {
  for (int i = 0; i < 101; ++i) ASSERT_EQ(AddNode(port, "x", 1), 1);
  EXPECT_EQ(AddNode(port, "x", 1), 0);
  PortWriteDataFree(port);
  EXPECT_EQ(SioParam[port].iWriteDataNo, 0);

  StopSend = 1;
  EXPECT_EQ(AddNode(port, "x", 1), 0);
  StopSend = 0;
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  EXPECT_EQ(SendDataToPort(port, "x", 1), 0);
  SioParam[port].iForceSendFlag = 1;
  EXPECT_EQ(SendDataToPort(port, "x", 1), 1);
  SioParam[port].OpenFlag = 0;
  EXPECT_EQ(SendDataToPort(port, "x", 1), 0);
}

TEST_F(Queues, HistoryFileGoesWhenReadToItsEnd) {
  EXPECT_EQ(PutDataToFile(port, "one", 3), 4);
  EXPECT_EQ(PutDataToFile(port, "two", 3), 4);
  char buf[16];
  EXPECT_EQ(GetDataFormFile(port, buf, 4, 0), 4);
  EXPECT_EQ(GetDataFormFile(port, buf, sizeof buf, 4), 4);
  EXPECT_EQ(std::string(buf, 4), "two\n");
  EXPECT_EQ(GetDataFormFile(port, buf, sizeof buf, 0), 0);
}

}  // namespace
