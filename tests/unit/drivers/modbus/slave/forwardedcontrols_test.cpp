// A Modbus master station behind one port controls a Modbus device behind another.
#include "base/bytes.h"
#include "drivers/modbus/modbus.h"
#include "records/upward.h"
#include "route/askers.h"
#include "route/commands.h"
#include "unit/drivers/modbus/line.h"

namespace {

using ::testing::ElementsAre;

TEST(ModbusForwardedControls, TheDevicesAnswerToAnExecutionWritesNothingToTheMaster) {
  const std::vector<MeterLine> meters{{}};
  PortBench gateway(
      {{.protocol = "MODBUS", .settings = MasterLine{}.with(meters)},
       {.protocol = "MODBUS", .settings = MasterLine{}.with(meters), .forwarding = true}},
      {{"inf/meter.inf", "1,YKCMD,5,1,0,16,0,0,1,16,65280,0"}});
  PROV_YKYT_DEF& pending = SioParam[0].m_psVelox->ProvYkYtMsg;
  // The control is noted as ordered by the first point of port 1, so the device's answer has
  // somewhere to go back to.
  pending.m_iProvPortIdx = 1;
  pending.m_iProvPntIdx = 0;
  pending.m_iProvYkYtPointIdx = pending.m_iYkYtPointIdx = 1;
  YKYT_PARAM close{2, 1, 1, kTowardsDevice};
  SendYkYtCommand2(0, &close);
  gateway.run(100ms);
  EXPECT_EQ(gateway.sent(0), Rtu("01 05 00 10 FF 00"));
  // Drops what port 1 has sent so far; only what follows the device's answer counts.
  gateway.sent(1);
  gateway.receive(Rtu("01 05 00 10 FF 00"), 0);
  gateway.run(1000ms);
  EXPECT_EQ(gateway.sent(1), "");
}

TEST(ModbusForwardedControls, ARefusedSelectionOpensNothing) {
  const std::vector<MeterLine> meters{{.model = "gef650"}};
  PortBench gateway(
      {{.protocol = "MODBUS", .settings = MasterLine{}.with(meters)},
       {.protocol = "MODBUS", .settings = MasterLine{}.with(meters), .forwarding = true}},
      {{"inf/meter.inf", "1,YKCMD,5,1,0,16,0,0,1,16,65280,0"}});
  // Plays the other side's answer to a selection: the top bit of the last byte is set, the rest is
  // the operation. 1 lets the control go on to the device, 3 and 4 must not.
  const auto agree = [](BYTE operation) {  // or not
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(1).u32le(1).u8(1).u8(0x80 | operation);
    ModbusYkYtProcess(1, message, sizeof message);
  };
  for (const BYTE refusal : {3, 4}) agree(refusal);
  gateway.run(100ms);
  EXPECT_EQ(gateway.sent(0) + gateway.sent(1), "");
  agree(1);
  gateway.run(100ms);
  EXPECT_EQ(gateway.sent(0), Rtu("01 05 00 10 FF 00"));
}

// It waits for its turn while the first one's answer is still awaited. What is told as failed
// doesn't leave.
TEST(ModbusForwardedControls, WhoGivesOneAgainHearsOfThatOne) {
  Master line("1,YKCMD,5,1,0,16,0,0,1,16,65280,0", {{}}, {.sequence = ""}, {.retryTime = 5});
  static std::vector<int> results;
  // The list is static for the hook's sake and would keep the results of an earlier run.
  results.clear();
  Upward.ToolControlResult = [](int, int, BYTE result, int) { results.push_back(result); };
  const std::string close = Rtu("01 05 00 10 FF 00");
  const auto give = [] {
    BYTE message[10];
    ByteWriter(message, sizeof message).u32le(0).u32le(1).u8(2).u8(1);
    SendYkYtCommand(0, message, sizeof message, 1);
  };
  give();
  EXPECT_EQ(line.request(), close);
  // Eleven seconds without an answer let the control expire, which is told once as result 0.
  line.run(11s);
  ExpireControls();
  EXPECT_THAT(results, ElementsAre(0));
  give();
  // Waits up to six seconds for the second order to leave. The frame is taken off the line by
  // sent(), so it isn't compared here.
  for (int tenth = 0; tenth < 60 && line.sent().empty(); ++tenth) line.run(100ms);
  EXPECT_THAT(results, ElementsAre(0));
  // This answer belongs to the second order, so 1 is added to the list and the first order's 0
  // stays as it was.
  line.receive(close);
  line.run(100ms);
  EXPECT_THAT(results, ElementsAre(0, 1));
  Upward = {};
}

// The pair's other line took over, or the twin: there, the breaker may have been opened again.
TEST(ModbusForwardedControls, AreNotRepeatedOnALineThatWasGivenUp) {
  for (const bool twin : {false, true}) {
    Master line("1,YKCMD,5,1,0,16,0,0,1,16,65280,0", {{}}, {.sequence = ""}, {.retry = 3});
    YKYT_PARAM close{2, 1, 1, kTowardsDevice};
    SendYkYtCommand2(0, &close);
    EXPECT_EQ(line.request(), Rtu("01 05 00 10 FF 00"));
    // The line is given up for half a second and then taken back while the order is still
    // unanswered and has retries left. Coming back must not revive it.
    for (const bool ours : {false, true}) {
      if (twin)
        DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = ours;
      else
        SioParam[0].CurrentPort = ours ? 0 : 1;
      line.run(500ms);
    }
    line.run(5s);
    EXPECT_EQ(line.sent(), "");
  }
}

}  // namespace
