// What each of the seven drivers puts on the line, and what it makes of replies.
#include "equipment.h"

namespace {

struct Switching {
  const char* protocol;
  const char* model;
  const char* unit;  // the YKCMD line of each of the device's eight controls
  int point;
  BYTE operation;
  std::string frames;  // none: it is refused
  const char* addresses = "1,1";
};

const Switching kSwitchings[] = {
    {"DOOYA3", "", "3,1,1,1,77,0", 1, kClose, "55 01 01 03 01 B9 00"},
    {"DOOYA3", "", "3,2,1,1,0,0,1,0,0,0,258,0,0,3,0,0", 8, kOpen,
     Crc("55 12 34 03 02") + " | " + Crc("55 12 34 03 03"), "0x12,0x34"},
    {"DOOYA3", "", "3,1,1,5,1,0", 1, kOpen, ""},
    {"DOOYA3", "", "3,1,0,0,0,0", 1, kOpen, Crc("55 01 01 03 00")},
    {"DOOYA3", "", "3,1,1,5,1,0,", 1, kClose, ""},
    {"DOOYA3", "", "3,7,1,5,1,0", 1, kClose, ""},
    {"DOOYA3", "", "3,1,1,5,1,0", 0, kClose, ""},
    {"DOOYA3", "", "3,1,1,5,1,0", 9, kClose, ""},
    {"ADSAUDIO", "", "1,1,1,259,272,0", 1, kClose,
     "5A 5A 5A 00 00 5A 00 00 00 00 04 00 01 03 10 10 06 AA"},
    {"SHIMEILE", "", "49,2,0,258,255,0,9,9,0", 1, kOpen, "23 31 01 02 05 2C FF 21", "0x105,"},
    {"SHIMEILE", "", "49,1,0,258,256,0", 1, 0, "23 31 01 02 05 2C 01 00 21", "5,"},
    {"SHIMEILE", "", "49,1,1,258,256,0", 1, 0, "", "5,"},
    {"MR368", "", "41,1,1,3,258,0", 1, kClose, "AE 20 07 29 03 03 01 02 AC", "7,"},
    {"MR368", "", "5,1,1,3,258,0", 1, kClose, "AE 20 07 05 02 03 02 AC", "7,"},
    {"JINGSHI", "", "", 3, kOpen, "5A AA 04 00 00 03 00 FA"},
    {"JINGSHI", "", "", 254, kClose, "5A AA 04 00 00 FE 00 FF"},
    {"JINGSHI", "", "", 255, kClose, "5A AA 04 00 00 FF 00 FE"},
    {"JINGSHI", "", "", 256, kClose, ""},
    {"JINGSHI", "", "", 0, kClose, ""},
    {"MATRIX", "", "1,2,1,3,12,0,4,4,0", 1, kClose, HexOf("3,Y")},
    {"MATRIX", "", "2,1,1,3,12,0", 1, kClose, HexOf("12,3,Y")},
    {"ZARORED", "plc", "0,1,1,2,49,100", 3, kClose, HexOf(":001000B20001000231\r\n")},
    {"ZARORED", "Sequencer", "6,1,1,4660,1,0", 1, kClose, "5A A5 05 06 00 00 12 34 01 AA",
     "0x105,"},
    {"ZARORED", "host", "", 258, kClose, "A4 F5 30 01 02 CC"},
    {"ZARORED", "host", "", 0x10005, kClose, ""},
    {"ZARORED", "manager", "", 3, kClose, "4C 1C 07 01 02 82 23", "2,"},
    {"ZARORED", "manager", "", 128, kOpen, "4C 1C 07 01 02 7F 23", "2,"},
    {"ZARORED", "manager", "", 9, kClose, "4C 1C 07 02 02 00 23", "2,"},
    {"ZARORED", "manager", "", 9, kOpen, "4C 1C 07 02 02 FF 23", "2,"},
    {"ZARORED", "manager", "", 129, kOpen, ""},
    {"ZARORED", "record", "0,2,1,1,16,0,2,32,500", 2, kClose,
     "AA 00 09 57 00 01 10 E9 | AA 00 09 57 00 01 10 E9 02 20 E9"},
    {"ZARORED", "record", "0,1,1,1,16,0", 3, kClose, "AA 00 09 57 00 01 10 EE"},
    {"ZARORED", "record", "0,1,1,1,16,0", 4, kClose, "AA 00 09 57 00 01 10"},
    {"ZARORED", "camerahanger", "0,1,1,1,2,0", 1, kClose, "86 76 68 01 02 66"},
    {"ZARORED", "camera", "4,1,1,2,5,0", 1, kClose, "81 01 04 3F 02 05 FF"},
    {"ZARORED", "camera", "4,1,1,2,5,1", 1, kClose, "81 01 04 02 05 FF"},
    {"ZARORED", "camera", "8,1,1,3,1,2", 1, kClose, "81 01 06 01 08 08 03 01 FF"},
    {"ZARORED", "camera", "8,1,1,3,1,3", 1, kClose, ""},
    {"ZARORED", "relay", "0,1,1,1,0,0", 1, kClose, "4C 1C 14 07 01 01 00 02 02 02 02 02 02 23"},
    {"ZARORED", "relay", "0,1,1,1,0,0", 3, kClose, "4C 1C 14 07 01 02 02 02 02 02 02 01 00 23"},
    {"ZARORED", "splice", "0,1,1,1,2,0", 1, kClose, HexOf("<DYCJ,1,2>")},
    {"ZARORED", "splice", "0,1,1,4,0,1", 1, kClose, HexOf("<SBMS,4,1,1,4,1,2,4,0,3>")},
    {"ZARORED", "splice", "0,1,1,4,0,2", 1, kClose, HexOf("<SBMS,0,0,1,0,0,2,0,0,3>")},
    {"ZARORED", "video", "0,2,1,3,4,0,5,6,0", 1, kClose,
     "7B 7B 01 02 08 03 04 7D 7D | 7B 7B 01 02 08 03 04 7D 7D 08 05 06 7D 7D"},
    {"ZARORED", "video", "0,1,0,3,4,0", 1, kOpen, "7B 7B 01 02 06 03 04 7D 7D"},
    {"ZARORED", "radio1", "0,1,1,12,345,0", 1, kClose, HexOf("CC 12 345 780\n")},
    {"ZARORED", "radio1", "0,1,1,0,7,1", 1, kClose, HexOf("CS 0 7 \n")},
    {"ZARORED", "radio2", "0,1,1,0,7,1", 1, kClose, ""},
    {"ZARORED", "usr", "0,1,1,0,7,1", 1, kClose, ""},
};

TEST(BuildingFrames, OnlyAnExecutionSends) {
  for (const Switching& row : kSwitchings) {
    SCOPED_TRACE(testing::Message()
                 << row.protocol << " " << row.model << " " << row.unit << " point " << row.point);
    std::string map = "8,YKCMD";
    for (int i = 0; i < 8; ++i) map += std::string(",") + row.unit + "\n,";
    PortBench port{
        row.protocol, Settings("", {Line(row.addresses, "a", row.model)}), {{"inf/a.inf", map}}};
    const bool refused = row.frames.empty();
    EXPECT_EQ(Give(row.point, row.operation, kSelect), refused ? "no" : "yes");
    EXPECT_EQ(Give(row.point, row.operation, kCancel), refused ? "no" : "yes");
    EXPECT_EQ(SentWithin(port, 100ms), "");
    EXPECT_EQ(Give(row.point, row.operation), refused ? "no" : "");
    EXPECT_EQ(SentWithin(port, 5s), row.frames);
  }
}

// Two devices, of which the second one answers.
struct Reading {
  const char* protocol;
  const char* map;
  std::string request;  // to the second device
  std::string reply;
  const char* states;  // the port's first sixteen
  float analog = -1;   // the second one; -1: not valid
  const char* online = "-1";
  const char* model = "";
};

constexpr char kNone[] = "----------------";
constexpr char kByte[] = "1,YAOXINCMD,3,5,1\n8,YX,0";

const Reading kReadings[] = {
    {"DOOYA3", "1,YCCMD,1,258,1", Crc("55 07 09 01 02 01"), Crc("55 07 09 01 01 FF"), kNone, 255},
    {"DOOYA3", "1,YCCMD,1,2,515", Crc("55 07 09 01 02 03"), Crc("55 07 09 01 03 01 02 03"), kNone},
    {"DOOYA3", "1,YCCMD,1,2,1", Crc("55 07 09 01 02 01"), Crc("55 07 09 81 01 02"), kNone},
    {"DOOYA3", "1,YMCMD,1,2,1", Crc("55 07 09 01 02 01"), Crc("55 07 09 01 01 02"), kNone},
    {"DOOYA3", kByte, Crc("55 07 09 03 05 01"), Crc("55 07 09 03 01 A5"), "--------10100101"},
    {"DOOYA3", kByte, Crc("55 07 09 03 05 01"),
     "55 07 55 07 09 03 01 00 00 00 " + Crc("55 07 09 03 01 A5") + " 55", "--------10100101"},
    // Register 1 holds 1.
    {"DOOYA3", "1,YAOXINCMD,3,1,1\n8,YX,0", Crc("55 07 09 03 01 01"), Crc("55 07 09 03 01 01"),
     "--------10000000"},
    {"DOOYA3", kByte, Crc("55 07 09 03 05 01"), "55 07 09 03 01 A5 00 00", kNone, -1, "--"},
    {"DOOYA3", kByte, Crc("55 07 09 03 05 01"), Crc("55 07 08 03 01 A5"), kNone, -1, "--"},
    {"DOOYA3", kByte, Crc("55 07 09 03 05 01"), Crc("55 07 09 0F 01 A5"), kNone, -1, "--"},
    {"MATRIX", kByte, "35 2C 01", Crc("55 07 09 03 01 A5"), "--------10100101"},
    {"MATRIX", "1,YCCMD,1,10,1", "3A 2C 01", Crc("55 07 09 01 01 0C"), kNone, 12},
    {"MATRIX", kByte, "35 2C 01", Crc("55 07 08 03 01 A5"), kNone, -1, "--"},
    {"MR368", kByte, "AE 00 07 2B AC", "00 FF AE BB 07 01 A5 AC", "--------10100101"},
    {"MR368", kByte, "AE 00 07 2B AC", "AE BB AC 01 AC AC", "--------00110101"},
    {"MR368", kByte, "AE 00 07 2B AC", "AE BB 07 02 A5 5A AC", kNone},
    {"MR368", kByte, "AE 00 07 2B AC", "AE 20 07 01 A5 AC", kNone},
    {"ZARORED", kByte, "4C 1C 06 03 07 23", "23 4C 1B 00 00 00 01 00 01 FF 00 00 02 01 23",
     "--------10110001", -1, "-1", "manager"},
    {"ZARORED", kByte, "4C 1C 06 03 07 23", "4C 1C 00 00 00 01 00 01 01 00 00 00 01 23", kNone, -1,
     "-1", "manager"},
    {"ZARORED", kByte, "4C 1C 06 03 07 23", "4C 1B 00 00 00 01 23", kNone, -1, "-1", "manager"},
};

TEST(BuildingFrames, AReplyIsTheAskedDevices) {
  for (const Reading& row : kReadings)
    for (const bool inPieces : {false, true}) {
      SCOPED_TRACE(std::string(row.protocol) + " " + row.reply + (inPieces ? " in pieces" : ""));
      PortBench port{row.protocol,
                     Settings("adp", {Line("7,8", "a", row.model), Line("7,9", "a", row.model)}),
                     {{"inf/a.inf", row.map}}};
      Next(port);
      port.run(2s);
      EXPECT_EQ(Next(port), row.request);
      const auto answer = [&] {
        if (inPieces)
          for (const BYTE byte : FromHex(row.reply)) port.receive(std::vector{byte});
        else
          port.receive(row.reply);
      };
      answer();
      EXPECT_EQ(States(port, kStatus, 2), row.online);
      // One that names nobody may be the first device's, which stayed silent. When nothing more has
      // come, it is asked again.
      if (row.online[1] == '1' && Next(port, 0, 5s) == row.request) answer();
      EXPECT_EQ(States(port, 0, 16), row.states);
      EXPECT_EQ(port.ai(0).AiState, 0);
      EXPECT_EQ(port.ai(1).AiState != 0 ? port.analog(1) : -1, row.analog);
      // An answered request doesn't wait for its time to run out.
      EXPECT_EQ(SentWithin(port, 200ms), row.online[1] == '1' ? row.request : "");
    }
}

TEST(BuildingFrames, ControlOnlyEquipmentIsNeitherAskedNorHeard) {
  for (const char* protocol : {"ADSAUDIO", "SHIMEILE", "JINGSHI"}) {
    PortBench port{protocol, Settings("adp", {Line("7,9")}), {{"inf/a.inf", kByte}}};
    port.receive(Crc("55 07 09 03 01 A5"));
    EXPECT_EQ(SentWithin(port, 12s), "") << protocol;
    EXPECT_EQ(States(port, 0, 32), std::string(32, '-')) << protocol;
  }
}

TEST(BuildingFrames, AUsrDeviceIsHeardWhileAManagerIsAsked) {
  PortBench port{"ZARORED",
                 Settings("d", {Line("3,", "a", "manager"), Line("4,", "a", "usr")}),
                 {{"inf/a.inf", kByte}}};
  EXPECT_EQ(Next(port), "4C 1C 06 03 03 23");
  port.receive(Ascii("AB[L,,b,c,d,100,-5,"));
  port.receive(Ascii("0x10,65535][1,2,3][]"));
  EXPECT_EQ((std::vector{port.analog(0), port.analog(1), port.analog(2), port.analog(3)}),
            (std::vector<float>{100, -5, 16, -1}));
  EXPECT_EQ(States(port, kStatus, 2), "-1");
  port.run(9200ms);  // its turn is behind the manager's, which was silent from the start
  EXPECT_EQ(States(port, kStatus, 2), "00");
  EXPECT_EQ(port.ai(3).AiState, 0);
}

TEST(BuildingFrames, AUsrDeviceThatLeavesOutValuesLosesThem) {
  PortBench port{"ZARORED", Settings("", {Line("4,", "none", "usr")}), {{"inf/none.inf", ""}}};
  const auto says = [&](const char* text, int seconds) {
    for (int i = 0; i < seconds; ++i) {
      if (*text != 0) port.receive(Ascii(text));
      port.run(1s);
    }
    return std::to_string(port.ai(0).AiState) + std::to_string(port.ai(1).AiState) + " " +
           States(port, kStatus, 1);
  };
  EXPECT_EQ(says("[1,2,3,4,100,200]", 5), "11 1");
  EXPECT_EQ(says("[1,2,3,4,100]", 10), "10 1");
  EXPECT_EQ(says("[1,2,3,4,100,200]", 1), "11 1");
  EXPECT_EQ(says("", 6), "00 0");
}

TEST(BuildingFrames, ATextThatLostItsEndDoesNotShiftTheNextOne) {
  PortBench port{"ZARORED", Settings("", {Line("4,", "a", "usr")}), {{"inf/a.inf", kByte}}};
  port.receive(Ascii("[1,2,3,4,10"));
  port.receive(Ascii("[1,2,3,4,100,200]"));
  EXPECT_EQ((std::vector{port.analog(0), port.analog(1)}), (std::vector<float>{100, 200}));
  EXPECT_EQ(port.ai(2).AiState, 0);
}

TEST(BuildingFrames, AnotherDevicesUnusableControlIsNotTheManagers) {
  PortBench port{"ZARORED",
                 Settings("", {Line("2,", "a", "manager"), Line("3,", "b", "camera")}),
                 {{"inf/a.inf", "2,YKCMD"}, {"inf/b.inf", "2,YKCMD,bad\n,,4,1,1,2,5,0"}}};
  EXPECT_EQ(Give(3, kClose, kSelect), "no");
  EXPECT_EQ(Give(3, kClose), "no");
  for (const int point : {2, 4, 5}) EXPECT_EQ(Give(point, kClose), "");
  EXPECT_EQ(SentWithin(port, 6s),
            "4C 1C 07 01 02 81 23 | 81 01 04 3F 02 05 FF | 4C 1C 07 01 02 84 23");
}

TEST(BuildingFrames, AControlIsBuiltForTheKindOfItsOwnDevice) {
  PortBench port{"ZARORED",
                 Settings("", {Line("1,", "none", "usr"), Line("2,", "a", "camera"),
                               Line("3,", "a", "sequencer"), Line("4,", "a", "manager")}),
                 {{"inf/a.inf", "1,YKCMD,4,1,1,2,5,0"}, {"inf/none.inf", "nothing"}}};
  for (const int point : {1, 2, 3}) EXPECT_EQ(Give(point, kClose), "");
  EXPECT_EQ(Give(4, kClose), "no");
  EXPECT_EQ(SentWithin(port, 6s),
            "81 01 04 3F 02 05 FF | 5A A5 03 04 00 00 00 02 05 AA | 4C 1C 07 01 04 82 23");
}

}  // namespace
