// Set points that a master writes all the time, faster than the line takes them.
#include "route/bysource.h"
#include "unit/drivers/modbus/line.h"

namespace {

TEST(ModbusCyclicSetPoints, LeaveEveryOtherTurnToTheRequestsAndTheNewestValueToTheDevice) {
  constexpr int kSetPoints = 20;
  for (const bool tcp : {false, true}) {
    SCOPED_TRACE(tcp);
    Master line("20,AOCTL,6,101,1,0,20\r\n1,YCCMD,3,0,1", {{}}, {.sequence = "a", .tcp = tcp},
                {.analogs = 64, .setpoints = kSetPoints, .retry = 1});
    const std::string reply = tcp ? Tcp("01 03 02 00 00") : Rtu("01 03 02 00 00");
    EXPECT_NE(line.request(), "");
    line.receive(reply);
    int reads = 0, writes = 0, oldest = 0;
    bool unanswered = false;
    for (int turn = 0; turn < 3000; ++turn) {
      const int value = turn / 10;
      if (turn % 10 == 0)
        for (int i = 1; i <= kSetPoints; ++i) SetByNumber(0, i, static_cast<float>(value));
      line.run(10ms);
      const std::string sent = line.sent();
      if (sent.empty()) continue;
      const std::vector<BYTE> bytes = FromHex(sent);
      const kit::Bytes frame = kit::Bytes(bytes).subspan(tcp ? 6 : 0);
      ++(frame[1] == 3 ? reads : writes);
      const bool repeated = std::exchange(unanswered, false);
      if (frame[1] == 6 && !repeated) oldest = std::max(oldest, value - (frame[4] << 8 | frame[5]));
      unanswered = writes == 50 && frame[1] == 6;
      if (unanswered) continue;
      line.receive(frame[1] == 3 ? reply : sent);
    }
    EXPECT_GT(writes, 100);
    EXPECT_GT(reads, writes * 3 / 4);
    EXPECT_GT(writes, reads * 3 / 4);
    EXPECT_LE(oldest, 1);  // tenths of a second
  }
}

// A round of this line takes more than the time in which a value has to come again.
TEST(ModbusCyclicSetPoints, AreNoReadingsThatBringNothing) {
  constexpr int kMeters = 40;
  std::vector<MeterLine> meters;
  for (int address = 1; address <= kMeters; ++address) meters.push_back({.address = address});
  Master line("1,AOCTL,6,101,1,0,1\r\n1,YCCMD,3,0,1", meters, {.sequence = "a"},
              {.analogs = kMeters, .setpoints = kMeters});
  for (int frames = 0; frames < 3 * kMeters; ++frames) {
    if (frames % 4 == 3) SetByNumber(0, 1, 7);
    const std::string request = line.request();
    line.run(800ms);
    line.receive(request.substr(3, 2) == "03" ? Rtu(request.substr(0, 5) + " 02 00 00") : request);
    if (frames > 1) {
      ASSERT_EQ(line.ai(1).AiState, 1) << frames;  // the set point is of the second meter
    }
  }
}

}  // namespace
