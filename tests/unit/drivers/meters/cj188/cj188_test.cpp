#include "../metertest.h"

namespace {

std::string Answer(const std::string& meter, const std::string& data, const char* type = "10",
                   const char* control = "81") {
  return Summed("68" + (type + meter) + "00 00 00 00 00 00" + control + Count(data) + data);
}

// 123456.78 and 100 m³, a time, and the status word 8005h.
constexpr char kReadings[] =
    "1F 90 00  78 56 34 12 2C  00 00 01 00 2C  00 00 16 01 03 24 20  05 80";
constexpr char kTwoMeters[] = "1,41,0,2,3,2,1,0x10,2,0x10,1,0,2,0,3,0,end";

struct Cj188 : testing::Test {
  PortBench port{{BenchPort{.protocol = "CJ188", .settings = kTwoMeters, .digitals = 48}}};
};

TEST(Cj188Requests, GoToEveryMeterAndWaitForTheOneAsked) {
  PortBench port{{BenchPort{
      .protocol = "CJ188", .settings = "0,0,0,2,1,2,12345,0x10,2,0x30,1,60,end", .retry = 1}}};
  const std::string first = "FE FE FE 68 10 45 23 01 00 00 00 00 01 03 1F 90 00 94 16";
  EXPECT_EQ(NextFrame(port, 59970ms), "");
  EXPECT_EQ(NextFrame(port, 30ms), first);
  port.receive(Answer("02", kReadings));
  EXPECT_EQ(NextFrame(port), first);
  EXPECT_EQ(NextFrame(port), "FE FE FE 68 30 02 00 00 00 00 00 00 01 03 1F 90 00 4D 16");
  port.receive(Answer("02", kReadings));
  EXPECT_EQ(NextFrame(port), "");
}

TEST(Cj188Requests, LeaveAtOnceWhenNothingIsKnownAnyMore) {
  PortBench port{"CJ188", "0,0,0,2,1,2,1,0x10,2,0x10,1,3600,end"};
  for (const bool twin : {true, false}) {
    LoseAll(port, twin);
    for (const char* meter : {"01", "02"}) {
      EXPECT_EQ(NextFrame(port, 1s).substr(15, 2), meter);
      port.receive(Answer(meter, kReadings));
    }
    EXPECT_EQ(NextFrame(port, 100s), "");
  }
}

TEST(Cj188Requests, AreNoAnswersWhenTheLineGivesThemBack) {
  PortBench port{{BenchPort{
      .protocol = "CJ188", .settings = "1,1,0,2,1,1,1,0x10,1,3,end", .digitals = 48, .retry = 1}}};
  const std::string request = NextFrame(port);
  port.receive(request);
  EXPECT_EQ(port.digital(0), 0);
  EXPECT_EQ(NextFrame(port, 1100ms), request);
  port.receive(request + Answer("01", kReadings));
  EXPECT_EQ(port.analog(1), 10000);
}

TEST_F(Cj188, ValuesAndStatusBitsHaveTheirMetersPlaces) {
  port.receive("FE FE" + Answer("02", kReadings));
  port.receive(Answer("01", "21 D1 00  77 00 00 00 2C  99 00 00 00 2C"));  // one too many
  port.receive(Answer("01", "1F 90 00  11 00 00 00 2C  00 00"));           // one too few
  std::vector<float> values;
  for (int i = 0; i < 7; ++i) values.push_back(port.ai(i).AiState ? port.analog(i) : -1);
  EXPECT_EQ(values, (std::vector<float>{11, -1, -1, 77, 12345678, 10000, -1}));
  for (int bit = 0; bit < 16; ++bit) EXPECT_EQ(port.digital(16 + bit), 0x8005 >> bit & 1);
  EXPECT_EQ(port.digital(41), 1);
}

TEST_F(Cj188, ASteadyValueDoesntChangeWhateverItsFactor) {
  auto& point = static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[1];
  point.fFactor = 0.01f, point.fAiDead = 0.5f;
  port.receive(Answer("01", kReadings));
  static_cast<AI_DEF*>(SioParam[0].m_psVelox->AiPtr)[0].fAiDead = 0.5f;
  SioParam[0].m_psVelox->AiChange = 0;
  port.receive(Answer("01", kReadings));
  EXPECT_EQ(SioParam[0].m_psVelox->AiChange, 0);
  EXPECT_EQ(port.analog(1), 10000);
}

TEST_F(Cj188, SomeAnswersBringNoValues) {
  for (const std::string& answer :
       {Answer("01", kReadings, "20"), Answer("01", kReadings, "10", "C1"), Answer("03", kReadings),
        Answer("01", "2B D1 00 77 00 00 00 2C"), Answer("01", "1F 90")}) {
    port.receive(answer);
    for (int i = 0; i < 8; ++i) EXPECT_EQ(port.ai(i).AiState, 0) << answer;
  }
  EXPECT_EQ(port.digital(40), 1);
}

TEST_F(Cj188, AFrameNeedsNoWakeUpBytesAfterNoise) {
  int value = 10;
  for (const char* before :
       {"00", "68", "68 10 01 00 00", "68 10 01 00 00 00 00 00 00 81 03 1F 90 00 00 16"}) {
    const std::string data = "20 D1 00" + std::to_string(++value) + "00 00 00 2C";
    for (const BYTE byte : FromHex(before + Answer("01", data))) port.receive(std::vector{byte});
    EXPECT_EQ(port.analog(2), value) << before;
  }
  port.receive(Summed("68 10 01 00 00 00 00 00 00 81 07 20 D1 00 99 00 00 00 2C"));  // L too small
  EXPECT_EQ(port.analog(2), 99);
}

}  // namespace
