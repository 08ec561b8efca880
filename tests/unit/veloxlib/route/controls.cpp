#include "point/tables.h"
#include "route/bysource.h"
#include "route/commands.h"
#include "station.h"

namespace {
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// A master station on port 3 controls devices behind port 1.
class Controls : public Station {
 protected:
  static constexpr int kDevice = 1, kStandby = 2, kMaster = 3;
  static constexpr int kProvPoint = 5, kProvControl = 7, kControlNo = 41;
  static constexpr int kClose = 1;

  Controls() {
    SetDriver(kDevice, kCountsFromOne);
    SetDriver(kStandby, kCountsFromOne);
    SetDriver(kMaster, kSlave, PORT_FORWARDING);
  }
  // What a forwarding driver does with a master's command.
  int Command(int step) {
    PROV_YKYT_DEF& asked = Pending(kDevice);
    asked.m_iProvPortIdx = kMaster;
    asked.m_iProvPntIdx = kProvPoint;
    asked.m_iProvYkYtPointIdx = kProvControl;
    asked.m_iYkYtPointIdx = DriverControlNo(kDevice, kControlNo);
    asked.m_iYkYtOperate = kClose;
    YKYT_PARAM down{step, DriverControlNo(kDevice, kControlNo), kClose, kTowardsDevice};
    return SendYkYtCommand2(kDevice, &down);
  }
  static int Answer(int port, int step, int control, int operate) {
    YKYT_PARAM up{step, control, operate, 1};
    return SendYkYtCommand2(port, &up);
  }
};

TEST_F(Controls, CommandReachesTheExecutingDriverByItsOwnNumber) {
  struct Case {
    int driver;
    int number;
  };
  for (const Case& c : {Case{kCountsFromOne, 42}, Case{kCountsFromZero, 41}}) {
    calls.clear();
    SetDriver(kDevice, c.driver);
    EXPECT_EQ(Command(1), 1);
    EXPECT_THAT(calls,
                ElementsAre(Call{"control", kDevice, {1, 0, 0, 0, c.number, 0, 0, 0, 1, 1}}));
  }
}

TEST_F(Controls, AnswerComesBackToWhoAsked) {
  struct Case {
    const char* what;
    int commandStep, answerStep, control, operate, seconds;
    int routedOperate;  // -1: dropped, and nobody hears a thing
  };
  const Case cases[] = {
      {"selection", 1, 1, 42, kClose, 10, kClose | 0x80},
      {"refused selection", 1, 1, 42, 3, 0, 3 | 0x80},
      {"execution", 2, 2, 42, kClose, 0, kClose},
      {"cancel", 3, 3, 42, kClose, 10, kClose},
      {"selection and execution in one", 7, 7, 42, kClose, 0, kClose | 0x80},
      {"the neighbouring breaker", 2, 2, 41, kClose, 0, -1},
      {"another step", 9, 9, 42, kClose, 0, -1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    Command(c.commandStep);
    calls.clear();
    AdvanceTestClock(c.seconds);
    EXPECT_EQ(Answer(kDevice, c.answerStep, c.control, c.operate), c.routedOperate >= 0);
    if (c.routedOperate < 0) {
      EXPECT_THAT(calls, IsEmpty());
      continue;
    }
    const std::vector<int> message{kMaster,        0, 0, 0, kProvControl, 0, 0, 0, c.answerStep,
                                   c.routedOperate};
    EXPECT_THAT(calls, ElementsAre(Call{"control", kMaster, message}));
  }
}

TEST_F(Controls, AClockThatIsSetEndsNone) {
  for (const double step : {-3600, 3600}) {
    Command(1);
    StepTestClock(step);
    EXPECT_TRUE(IsSelecting(kDevice)) << step;
  }
}

TEST_F(Controls, StandbyOfAPairExecutesAndAnswers) {
  SioParam[kDevice].CurrentPort = kStandby;
  Pending(kStandby).m_iProvPortIdx = 6;  // who asked this port last
  Command(1);
  EXPECT_THAT(calls, ElementsAre(Call{"control", kStandby, {2, 0, 0, 0, 42, 0, 0, 0, 1, 1}}));
  EXPECT_EQ(Pending(kDevice).m_iYkYtStep, 1) << "a second selection must find the first";
  calls.clear();
  EXPECT_EQ(Answer(kStandby, 1, 42, kClose), 1);
  ASSERT_EQ(calls.size(), 1U);
  EXPECT_EQ(calls[0].port, kMaster);
}

TEST_F(Controls, DoubledCommandReachesBothChannelsAndIsAnsweredOnce) {
  constexpr int kOther = 4;
  SetDriver(kOther, kCountsFromZero);
  SioParam[kDevice].DoubleChannelFlag = SioParam[kDevice].YkDoubleChannelFlag = 1;
  SioParam[kDevice].CurrentChannel = kDevice;
  SioParam[kDevice].InterChannel = kOther;
  Command(2);
  EXPECT_THAT(calls, ElementsAre(Call{"control", kDevice, {1, 0, 0, 0, 42, 0, 0, 0, 2, 1}},
                                 Call{"control", kOther, {4, 0, 0, 0, 41, 0, 0, 0, 2, 1}}));
  calls.clear();
  EXPECT_EQ(Answer(kDevice, 2, 42, kClose), 1);
  EXPECT_EQ(Answer(kOther, 2, 41, kClose), 0);
  EXPECT_EQ(calls.size(), 1U);
  SioParam[kDevice].OpenFlag = 0;  // only the other one can answer
  Command(1);
  EXPECT_EQ(Answer(kOther, 1, 41, kClose), 1);

  calls.clear();
  AO_PARAM setpoint{8, 3, kTowardsDevice, {1, 2, 3, 4, 5, 6, 7, 8}};
  EXPECT_TRUE(SendAoCtrlCommand2(kDevice, &setpoint));
  const std::vector<int> message{9, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 3};
  EXPECT_THAT(calls,
              ElementsAre(Call{"set point", kDevice, message}, Call{"set point", kOther, message}));
}

// The master's driver executes as soon as the selection is confirmed.
TEST_F(Controls, ExecutionGivenWhileTheSelectionIsStillOnItsWayIsAnsweredAsOne) {
  constexpr int kOther = 4;
  SetDriver(kOther, kCountsFromOne);
  SioParam[kDevice].DoubleChannelFlag = SioParam[kDevice].YkDoubleChannelFlag = 1;
  SioParam[kDevice].CurrentChannel = kDevice;
  SioParam[kDevice].InterChannel = kOther;
  onControl = [this](int port, int step, int operation) {
    if (port == kDevice && step == 1) Answer(kDevice, 1, 42, kClose);
    if (port == kMaster && operation == (kClose | 0x80)) Command(2);
  };
  Command(1);
  calls.clear();
  EXPECT_EQ(Answer(kDevice, 2, 42, kClose), 1);
  EXPECT_THAT(
      calls,
      ElementsAre(Call{"control", kMaster, {kMaster, 0, 0, 0, kProvControl, 0, 0, 0, 2, kClose}}));
}

// Several command the breakers of one port within a second. Each hears what became of its own.
TEST_F(Controls, EachOfSeveralAskersHearsOfItsOwnBreakerOnce) {
  static std::vector<int> told;
  told.clear();
  Upward.ToolControlResult = [](int, int control, BYTE result, int) {
    told.push_back(100 * control + result);
  };
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  unsigned char tool[10] = {1, 0, 0, 0, 50, 0, 0, 0, 2, kClose};
  const auto master = [&](int control, int number) {
    PROV_YKYT_DEF& asked = Pending(kDevice);
    asked.m_iProvPortIdx = kMaster;
    asked.m_iProvPntIdx = kProvPoint;
    asked.m_iProvYkYtPointIdx = number;
    asked.m_iYkYtPointIdx = control;
    YKYT_PARAM down{2, control, kClose, kTowardsDevice};
    SendYkYtCommand2(kDevice, &down);
  };
  const auto heard = [](int number) {
    return Call{"control", kMaster, {kMaster, 0, 0, 0, number, 0, 0, 0, 2, kClose}};
  };
  for (const bool toolLast : {true, false}) {
    SCOPED_TRACE(toolLast);
    if (!toolLast) SendYkYtCommand(kDevice, tool, sizeof tool);
    master(42, 7);
    master(43, 8);
    if (toolLast) SendYkYtCommand(kDevice, tool, sizeof tool);
    calls.clear();
    told.clear();
    for (const int control : {42, 43, 50, 42}) Answer(kDevice, 2, control, kClose);
    EXPECT_THAT(told, ElementsAre(5001));
    EXPECT_THAT(calls, ElementsAre(heard(7), heard(8)));
  }
}

// A cloud's driver writes nothing into the record before it gives a command.
TEST_F(Controls, NobodyHearsOfACommandThatNobodyWaitsFor) {
  constexpr int kOpen = 2;
  Command(1);
  YKYT_PARAM cloud{2, 43, kOpen, kTowardsDevice};
  EXPECT_EQ(SendYkYtCommand2(kDevice, &cloud), 1);
  EXPECT_EQ(Pending(kDevice).m_iYkYtOperate, kOpen) << "drivers compare with it";
  calls.clear();
  EXPECT_EQ(Answer(kDevice, 2, 43, kOpen), 0);
  EXPECT_THAT(calls, IsEmpty());
  EXPECT_EQ(Answer(kDevice, 1, 42, kClose), 1) << "the master still waits for its selection";
}

TEST_F(Controls, ShortSetPoint) {
  AO_PARAM setpoint{8, 3, kTowardsDevice, {1, 2, 3, 4, 5, 6, 7, 8}};
  EXPECT_TRUE(SendAoCtrlCommand4(kDevice, &setpoint));
  EXPECT_THAT(calls, ElementsAre(Call{"set point", kDevice, {9, 0, 0, 0, 1, 2, 3, 4, 5, 109}}));
}

TEST_F(Controls, HostsAndManagementLinkGetTheirResults) {
  static std::vector<std::string> results;
  results.clear();
  Upward.SetYkYtAckData = [](int hostport, const BYTE* ack) {
    results.push_back("host " + std::to_string(hostport) + ": " +
                      std::to_string(ack[0] + 256 * ack[1]) + " " + std::to_string(ack[2]));
  };
  Upward.ToolControlResult = [](int port, int control, BYTE result, int) {
    results.push_back("tool " + std::to_string(port) + ": " + std::to_string(control) + " " +
                      std::to_string(result));
  };
  Upward.mqtt_local_ykytack_publish = [](const BYTE* ack) {
    results.push_back("link " + std::to_string(ack[0]) + ": " +
                      std::to_string(ack[1] + 256 * ack[2]) + " " + std::to_string(ack[3]));
  };
  SioParam[kDevice].SendHostPort = 12;
  unsigned char command[10] = {1, 0, 0, 0, 0x2C, 1, 0, 0, 2, kClose};

  SendYkYtCommand(kDevice, command, sizeof command);
  EXPECT_THAT(calls, IsEmpty()) << "the standby unit controls nothing";
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  SendYkYtCommand(kDevice, command, 9);
  EXPECT_THAT(calls, IsEmpty());
  SendYkYtCommand(kDevice, command, sizeof command);
  EXPECT_EQ(calls.size(), 1U);
  Answer(kDevice, 2, 300, 3);
  SendYkYtCommand(kDevice, command, sizeof command);
  SendYkYtProvResponse(kDevice, 2, 300, 1, 1);
  EXPECT_THAT(results,
              ElementsAre("host 12: 300 0", "tool 1: 300 0", "host 12: 300 1", "tool 1: 300 1"));

  results.clear();
  SendYkYtCommand_web(kDevice, command, sizeof command);
  Answer(kDevice, 2, 300, kClose);
  EXPECT_THAT(results, ElementsAre("link 1: 300 1"));
}

TEST_F(Controls, DriversShortAnswerIsBuiltFromThePendingCommand) {
  struct Case {
    int commandStep, answerStep, control, ack;
    int routedOperate;  // -1: dropped
  };
  const Case cases[] = {
      {1, 1, 42, 1, kClose | 0x80},
      {1, 1, 42, 0, 3 | 0x80},
      {2, 2, 42, 1, kClose},
      {2, 2, 42, 0, 3},
      {2, 2, 43, 1, -1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(::testing::Message() << c.commandStep << " " << c.control << " " << c.ack);
    Command(c.commandStep);
    calls.clear();
    SendYkYtProvResponse(kDevice, c.answerStep, static_cast<WORD>(c.control), 1,
                         static_cast<BYTE>(c.ack));
    ASSERT_EQ(calls.size(), c.routedOperate < 0 ? 0U : 1U);
    if (c.routedOperate >= 0) {
      EXPECT_EQ(calls[0].bytes[9], c.routedOperate);
    }
  }
}

TEST_F(Controls, NumbersFindTheirPoints) {
  DI_DEF di[3]{};
  di[1].ControlNo = 4;  // not enabled
  di[2].ControlNo = 4;
  di[2].CtrlEnable = di[2].IsDpiDi = 1;
  AI_DEF ai[2]{};
  ai[1].AoCtrlEnable = 1;
  ai[1].AoCtrlNo = 6;
  PROV_DI_PNT provdi[2]{};
  provdi[1].CtrlEnable = 1;
  provdi[1].ControlNo = 8;
  PROV_AI_PNT provai[2]{};
  provai[1].AoCtrlEnable = 1;
  provai[1].AoCtrlNo = 9;
  SIO_PARAM_VELOX_DEF& device = *SioParam[kDevice].m_psVelox;
  device.DiPtr = di, device.DiNum = 3, device.AiPtr = ai, device.AiNum = 2;
  SIO_PARAM_VELOX_DEF& master = *SioParam[kMaster].m_psVelox;
  master.DiPtr = provdi, master.DiNum = 2, master.AiPtr = provai, master.AiNum = 2;
  SioParam[kStandby].MasterPort = kDevice;

  EXPECT_EQ(FindDiPntFromYkYtPnt(kStandby, 4), 2);
  EXPECT_EQ(FindDiIsDpiFromYkYtPnt(kDevice, 4), 1);
  EXPECT_EQ(FindDiPntFromYkYtPnt(kDevice, 5), -1);
  EXPECT_EQ(FindYcPntFromAoPnt(kDevice, 6), 1);
  EXPECT_EQ(FindProvPntFromYkYtPnt(kMaster, 8), 1);
  EXPECT_EQ(FindProvPntFromAoPnt(kMaster, 9), 1);
  // Of two channels to one master station the first has the controls, named as hosts name it;
  // set points stay where they are.
  SetDriver(4, kSlave, PORT_FORWARDING);
  SioParam[4].MasterPort = kMaster;
  SioParam[4].DoubleChannelFlag = 1;
  PROV_DI_PNT first[1]{};
  first[0].CtrlEnable = 1;
  first[0].ControlNo = 8;
  SetDriver(5, kSlave, PORT_FORWARDING);
  SioParam[5].m_psVelox->DiPtr = first, SioParam[5].m_psVelox->DiNum = 1;
  DsDedurizuvu.FendMsg.iPortOffset = 2;
  SioParam[4].SendHostPort = 5 + 2;
  EXPECT_EQ(FindProvPntFromYkYtPnt(4, 8), 0);
  EXPECT_EQ(FindProvPntFromAoPnt(4, 9), 1);
  // A port without the table, one of the other type, and no port.
  EXPECT_EQ(FindDiPntFromYkYtPnt(6, 4), -1);
  EXPECT_EQ(FindDiPntFromYkYtPnt(kMaster, 8), -1);
  EXPECT_EQ(FindProvPntFromYkYtPnt(900, 8), -1);
}

TEST_F(Controls, WriteOperationsAreAnsweredWhereTheyCameFrom) {
  constexpr int kServer = 5;
  struct Case {
    const char* what;
    int origin, seconds, answered;  // answered: port, -1 nobody
    bool result;
  };
  const Case cases[] = {
      {"the executing port itself", 1, 0, -1, true},
      {"forwarding port", 2, 10, kMaster, true},
      {"forwarding port, too late", 2, 11, kServer, true},
      {"server", 3, 0, kServer, true},
  };
  SetDriver(kServer, kSlave, PORT_FORWARDING);
  iec61850servercommid = kServer;
  for (const int executing : {kDevice, kStandby}) {
    SioParam[kDevice].CurrentPort = static_cast<BYTE>(executing);
    for (const Case& c : cases) {
      SCOPED_TRACE(c.what);
      PROV_WRITEOPERATION_DEF& asked = PendingWrite(kDevice);
      asked.m_iCmdFrom = c.origin;
      asked.m_iProvPortIdx = kMaster;
      asked.m_iWriteOperateCommand = 1;
      std::strcpy(asked.m_strLDevicename, "LD1");
      WriteOperationFlag = TRUE;
      calls.clear();
      WRITEOPERATION_PARAM down{1, 0, 77, kTowardsDevice};
      EXPECT_TRUE(SendWriteOperationCommand(kDevice, &down));
      EXPECT_THAT(calls, ElementsAre(Call{"write", executing, {1, 77, 0}}));
      EXPECT_STREQ(PendingWrite(executing).m_strLDevicename, "LD1");
      EXPECT_TRUE(WriteOperationFlag);

      calls.clear();
      AdvanceTestClock(c.seconds);
      WRITEOPERATION_PARAM up{1, 1, 77, 1};
      EXPECT_EQ(SendWriteOperationCommand(executing, &up), c.result);
      if (c.answered < 0) {
        EXPECT_THAT(calls, IsEmpty());
      } else {
        EXPECT_THAT(calls, ElementsAre(Call{"write", c.answered, {1, 77, 1}}));
      }
      EXPECT_EQ(PendingWrite(kDevice).m_iWriteOperateCommand, 0);
      EXPECT_EQ(PendingWrite(executing).m_iWriteOperateCommand, 0);
      EXPECT_FALSE(WriteOperationFlag);
    }
  }
}

TEST_F(Controls, TheIec61850ServerMayBeTheFirstPort) {
  SetDriver(0, kSlave, PORT_FORWARDING);
  iec61850servercommid = 0;
  WRITEOPERATION_PARAM up{1, 1, 77, 1};
  EXPECT_TRUE(SendWriteOperationCommand(kDevice, &up));
  EXPECT_THAT(calls, ElementsAre(Call{"write", 0, {1, 77, 1}}));
}

TEST_F(Controls, PortsAndSlotsThatAreMissing) {
  YKYT_PARAM down{1, 1, 1, kTowardsDevice};
  AO_PARAM setpoint{};
  WRITEOPERATION_PARAM write{1, 0, 1, kTowardsDevice};
  for (const int port : {-1, int{kPorts}, 900}) {
    EXPECT_EQ(SendYkYtCommand2(port, &down), 0);
    EXPECT_FALSE(SendAoCtrlCommand2(port, &setpoint));
    EXPECT_FALSE(SendWriteOperationCommand(port, &write));
  }
  SetDriver(kDevice, kNoSlots);
  EXPECT_EQ(SendYkYtCommand2(kDevice, &down), 1);
  EXPECT_FALSE(SendWriteOperationCommand(kDevice, &write));
  SetDriver(kDevice, kCountsFromOne);
  SioParam[kDevice].CurrentPort = 255;
  EXPECT_EQ(SendYkYtCommand2(kDevice, &down), 1);
  // The other channel's port was never set up.
  SioParam[kDevice].CurrentPort = SioParam[kDevice].CurrentChannel = kDevice;
  SioParam[kDevice].YkDoubleChannelFlag = 1;
  SioParam[kDevice].InterChannel = 6;
  SioParam[6] = {};
  SetDriver(0, kCountsFromOne);
  setpoint.m_iAoUpDown = kTowardsDevice;
  EXPECT_TRUE(SendAoCtrlCommand2(kDevice, &setpoint));
  EXPECT_EQ(calls.size(), 1U);
  calls.clear();
  SioParam[kDevice].m_psVelox = nullptr;
  EXPECT_EQ(Answer(kDevice, 1, 1, 1), 0);
  EXPECT_THAT(calls, IsEmpty());
}

TEST_F(Controls, StationServices) {
  for (const int port : {1, 2, 3}) ValidPort[iValidPortNum++] = port;
  EXPECT_TRUE(IsCommClientconnected());
  SetDriver(1, kPassThrough);
  SetDriver(2, kPassThrough);
  EXPECT_EQ(GetCommClientPortNum(), 0) << "no server";
  iec61850servercommid = 3;
  EXPECT_EQ(GetCommClientPortNum(), 2);
  EXPECT_TRUE(IsCommClientconnected());
  SioParam[1].OpenFlag = SioParam[2].OpenFlag = 0;
  EXPECT_FALSE(IsCommClientconnected());

  static std::string versions;
  char hardware[] = "H1", software[] = "S2";
  EXPECT_FALSE(SendBackVersionMessageToIec61850Server(1, hardware, software));
  SetIec61850ServerVersionMessage([](int port, int server, char* hw, char* sw) {
    versions = std::to_string(port) + std::to_string(server) + hw + sw;
    return 1;
  });
  EXPECT_TRUE(SendBackVersionMessageToIec61850Server(1, hardware, software));
  EXPECT_EQ(versions, "13H1S2");
  SetIec61850ServerVersionMessage(nullptr);

  unsigned char request[8] = {9, 9, 1, 2, 3, 4, 5, 6};
  SendWuFangCommand(1, request, sizeof request);
  EXPECT_THAT(calls, ElementsAre(Call{"interlock", 1, {9, 9, 1, 2, 3, 4, 5, 6}}));
  static std::vector<int> reply;
  Upward.SendWuFangDataToHost = [](int, const BYTE* data) { reply.assign(data, data + 8); };
  SioParam[1].SendHostPort = 0x0102;
  ReplyWuFangCommand(1, request);
  EXPECT_THAT(reply, ElementsAre(2, 1, 1, 2, 3, 4, 5, 6));
}
}  // namespace
