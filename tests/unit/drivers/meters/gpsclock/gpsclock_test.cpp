#include "drivers/meters/gpsclock/gpsclock.h"

#include "../metertest.h"

namespace {

// Messages are written as text, with <hex> for other bytes; they are filled up with zeros.
std::vector<BYTE> Message(std::string_view text, std::size_t length = 0) {
  std::vector<BYTE> bytes;
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '<') {
      bytes.push_back(text[at]);
      continue;
    }
    const std::size_t end = text.find('>', at);
    for (const BYTE byte : FromHex(text.substr(at, end - at))) bytes.push_back(byte);
    at = end;
  }
  bytes.resize(std::max(length, bytes.size()));
  return bytes;
}

// A binary message of the receivers that end theirs with a check and CR LF.
std::vector<BYTE> Binary(std::size_t length, BYTE check) {
  std::vector<BYTE> bytes = Message("@@Hb<03 05 07 E8 07 08 00 3B 9A>", length - 3);
  bytes.insert(bytes.end(), {check, '\r', '\n'});
  return bytes;
}

// Takes the time at once; the gateway's clock says 2024-03-01 16:00:01.
struct Listener : PortBench {
  explicit Listener(int type, const std::string& rest = ",0,1,0,0,0")
      : PortBench({BenchPort{.protocol = "GPSCLOCK",
                             .settings = std::to_string(type) + rest + ",end",
                             .checkTime = 1}}) {
    gCheckTimeOk = 0;
    AdvanceTestClock(1);
  }
  // The time that the clock was set to, or nothing.
  std::string hear(const std::vector<BYTE>& bytes, bool byteByByte = false) {
    const std::string console = ConsoleOf([&] {
      if (!byteByByte) return receive(bytes);
      for (const BYTE byte : bytes) receive(std::vector{byte});
    });
    said = console;
    const std::size_t at = console.rfind("本机已被设置的gps时间:");
    if (at == std::string::npos) return "";
    return LocalTime() + "." + console.substr(console.find("毫秒", at) - 3, 3);
  }
  std::string said;
};

struct Player : PortBench {
  explicit Player(const std::string& settings, double gap = 0.03)
      : PortBench({BenchPort{.protocol = "bypass"}, Port(settings, gap), Port(settings, gap)}) {
    SetLocal(2024, 3, 5, 7, 8, 0);
    AdvanceTestClock(0.226);  // the first tick is at .256
  }
  static BenchPort Port(const std::string& settings, double gap) {
    return {
        .protocol = "GPSCLOCK", .settings = settings + ",end", .forwarding = true, .waitTime = gap};
  }
};

constexpr char kMoment[] = "2024-03-05 07:08:00.500";

// That moment from each clock that the gateway can play.
const struct {
  int type;
  const char* head;
  const char* text;
  std::size_t length;
  const char* heard = kMoment;
} kPlayed[] = {
    {0, "A", "A20240305070800", 15},
    {0, "V", "V20240305070800", 15},
    {0, "A", "A<20 24 03 05 07 08 00>", 8},
    {0, "V", "V<20 24 03 05 07 08 00>", 8},
    {0, "B", "B<00 00>07080020240305", 30},
    {0, "E", "E<00 00>07080020240305", 30},
    {1, "", "UTC07:08:00  24-03-05", 21},
    {2, "", "B<07 08 00 20 24 03 05 0A>", 17},
    {3, "", "<42 07 08 00 24 03 05 0A>", 8},
    {4, "", "BJT 240305 070800", 17},
    {5, "", "ST070800050324", 16},
    {6, "", "$A20240305070800256", 30},
    {7, "", "B<07 08 00 20 24 03 05 0A>", 9},
    {8, ".", "$GPZDA,070800.25 05 03 2024", 34, "2024-03-05 15:08:00.250"},
    {8, "", "$GPZDA,070800<00>05 03 2024", 34, "2024-03-05 15:08:00.000"},
    {8, "0x2C", "$GPZDA,,05 03 2024", 34, ""},
    {9, "B", "B070800240305", 13},
    {9, "0xEB", "<EB 90 EB 90 11 00 07 08 00 E1>", 10, "2024-03-01 07:08:00.500"},
    {10, "S", "ST07080005032024<F2>A", 18},
    {10, "T", "T07080005032024<F2>A", 17},
    {10, "x", "07080005032024<F2>A", 16, ""},
    {11, "", "B<07 08 00 20 24 03 05 0A>", 17},
    {12, "S", "SBT07080020240305", 17},
    {12, "B", "BT07080020240305", 16},
    {12, "e", "07080020240305", 14, ""},
    {13, "", "B<07 08 00 20 24 03 05>", 15},
    {14, "0x00", "<00 FF 81 18 03 05 07 08 00>", 9},
    {14, "0xff", "<FF 81 18 03 05 07 08 00>", 8},
    {14, "A", "<81 18 03 05 07 08 00>", 7, ""},
    {15, "", "<01>24:03:05.07:08:00", 20},
    {16, "", "B<07 08 00 24 03 05>", 16},
    {17, "", "$B202403050708000256<00 00>.<00 00 00>&", 27, "2024-03-05 07:08:00.256"},
    {18, "B", "BJT,240305,070800", 38},
    {18, "S", "SOE,240305,070800<00>0256", 23},
    {18, "EB", "ERR,240305,070800", 17},
    {19, "", "B<07 08 00 24 03 05 0D>", 8},
    {20, "", "$GPRMC,070800<00 00 00 00 00 00 00 00>050324", 27},
    {25, "", "ST07080005032024", 16, ""},  // it is heard with two more bytes
};

TEST(GpsClock, EveryTypeIsWritten) {
  for (const auto& row : kPlayed) {
    Player port(std::to_string(row.type) + "," + std::to_string(row.length) + ",0,0," + row.head);
    EXPECT_EQ(NextFrame(port, 30ms, 1), Hex(Message(row.text, row.length))) << row.type;
  }
}

TEST(GpsClock, EveryTypeIsHeardWholeOrInPiecesBehindItsOwnBeginning) {
  for (const auto& row : kPlayed) {
    const std::vector<BYTE> message = Message(row.text, row.length);
    EXPECT_EQ(Listener(row.type).hear(message), row.heard) << row.text;
    std::vector<BYTE> stutter = message;
    stutter.insert(stutter.begin(), message[0]);
    EXPECT_EQ(Listener(row.type).hear(stutter, true), row.heard) << row.text;
  }
}

TEST(GpsClock, MessagesThatOnlyRealClocksSend) {
  const struct {
    int type;
    std::vector<BYTE> bytes;
    const char* heard;
  } cases[] = {
      {1, Message("UTC07:08:00  69-03-05"), "2069-03-05 07:08:00.500"},
      {1, Message("UTC07:08:00  70-03-05"), "1970-03-05 07:08:00.500"},
      {3, Message("B\n<07 08 00 24 03 05 0A>"), kMoment},
      {4, Message("B-J--T 240305 070800"), kMoment},
      {8, Message("$GPZDA,230000.00,31,12,2023,00,00*65\r\n"), "2024-01-01 07:00:00.000"},
      {8, Message("$GPZDA,160012.71,11,03,2004,-1,00*7D\r\n"), ""},
      {8,
       Message(
           "$GPZDA,,,,,,*48\r\n$GPZDA,201559,04,07,2002,,*41\r\n$GPZDA,201600,04,07,2002,,*4E\r\n"),
       "2002-07-05 04:16:00.000"},
      {9, Message("<EB 90 EB 90 16 00 24 03 05 00>"), ""},
      {9, Message("<EB 90 EB 90 16 00 24 03 05 00 EB 90 EB 90 11 00 07 08 00 00>"), kMoment},
      {9, Message("<EB 90 EB 90 12 00 07 08 00 00>"), ""},
      {21, Message("SA202403050708001F\r\n"), kMoment},
      {21, Message("SA202403050708001E\r\n"), ""},
      {21, Message("SV2024030507080008\r\n"), ""},
      {22, Message("#0000070800202403050D\r\n"), kMoment},
      {22, Message("#0000070800202403050C\r\n"), ""},
      {22, Message("#0001070800202403050C\r\n"), ""},
      {22, Message("#0000070800202403050D\n\n"), ""},
      {23, Binary(54, 0x6D), "2024-03-05 07:08:00.999"},
      {23, Binary(54, 0x6C), ""},
      {24, Binary(154, 0x6D), "2024-03-05 07:08:00.000"},
      {25, Message("ST07080005032024\r\n"), kMoment},
      {26, Message("BJT,20240305,070800", 41), kMoment},
      {26, Message("ERR,20240305,070800"), ""},
      // What no calendar has.
      {1, Message("UTC24:08:00  24-03-05"), ""},
      {1, Message("UTC07:08:00  23-02-29"), ""},
      {1, Message("UTC07:0::00  24-03-05"), ""},
      {8, Message("$GPZDA,230000.00,32,12,2023,00,00*66\r\n"), ""},
      {19, Message("B<07 0B 00 24 03 05 0D>"), ""},
  };
  for (const auto& [type, bytes, heard] : cases) {
    Listener port(type);
    EXPECT_EQ(port.hear(bytes, true), heard) << type << ": " << Hex(bytes);
    EXPECT_EQ(gCheckTimeOk, *heard != 0);
  }
}

// The gateway's clock, then what the other one says a moment later.
TEST(GpsClock, MidnightMovesNoDateWhicheverClockPassesItFirst) {
  const std::string time = "<EB 90 EB 90 11 00 00 00 00 00>",
                    late = "<EB 90 EB 90 11 00 23 59 59 00>";
  const std::string old = "<EB 90 EB 90 16 00 24 02 29 00>",
                    date = "<EB 90 EB 90 16 00 24 03 01 00>";
  const struct {
    BYTE hour, minute, second;
    std::string says;
    const char* heard;
  } cases[] = {{23, 59, 59, time, "2024-03-01 00:00:00.500"},
               {0, 0, 0, late, "2024-02-28 23:59:59.500"},
               {23, 59, 59, date + time, "2024-03-01 00:00:00.500"},
               {23, 59, 59, old + time, "2024-03-01 00:00:00.500"},
               {23, 59, 59, old + late, "2024-02-29 23:59:59.500"},
               {12, 0, 0, old + time, "2024-02-29 00:00:00.500"}};
  for (const auto& [hour, minute, second, says, heard] : cases) {
    Listener port(9);
    SetLocal(2024, 2, 29, hour, minute, second);
    if (says.size() > time.size()) {
      EXPECT_EQ(port.hear(Message(says.substr(0, old.size()))), "");
      AdvanceTestClock(0.15);
    }
    EXPECT_EQ(port.hear(Message(says.substr(says.size() - time.size()))), heard) << says;
  }
}

TEST(GpsClock, TroubleIsToldOnTheConsole) {
  const struct {
    int type;
    std::vector<BYTE> bytes;
    const char* said;
  } cases[] = {
      {18, Message("SJT", 38), "接收到的卫星钟格式错误\n"},
      {26, Message("BRR", 19), "接收到的卫星钟格式错误\n"},
      {18, Message("ERR,240305,070809"), "的情况，时间为2024年03月05日07时08分09秒\n"},
      {22, Message("#0001070800202403050C\r\n"), "commid=1,卫星钟类型B1100,时钟同步异常\n"},
      {27, Message("B"), "系统不支持配置文件中定义的GPS时钟类型!\n"}};
  for (const auto& [type, bytes, said] : cases) {
    Listener port(type);
    port.hear(bytes);
    EXPECT_NE(port.said.find(said), std::string::npos) << port.said;
  }
}

TEST(GpsClock, AYantaiClockIsAnsweredButBelievedOnlyOnTheMinute) {
  Listener port(2);
  EXPECT_EQ(port.hear(Message("B<07 08 30 20 24 03 05 0A>", 17)), "");
  EXPECT_EQ(NextFrame(port), "42 0A");
  EXPECT_EQ(NextFrame(port), "");
  SetLocal(2024, 12, 31, 23, 59, 59);  // the message's year isn't read
  EXPECT_EQ(port.hear(Message("B<00 00 00 19 99 01 01 0A>", 17)), "2025-01-01 00:00:00.500");
}

TEST(GpsClock, TheHoldOffGuardsTheFirstSettingAndTheThresholdAllOthers) {
  Listener port(4, ",0,1,5");
  AdvanceTestClock(58);
  EXPECT_EQ(port.hear(Message("BJT 240305 070800")), "");
  AdvanceTestClock(2);
  EXPECT_EQ(port.hear(Message("BJT 240305 070800")), kMoment);
  AdvanceTestClock(0.5);
  EXPECT_EQ(port.hear(Message("BJT 240305 070805")), "");
  EXPECT_EQ(port.said,
            "本机时间:2024年03月05日07时08分00秒500毫秒\n"
            "gps时间:2024年03月05日07时08分05秒500毫秒\n"
            "时间差(毫秒)(本机时间(1709593680500)－GPS时间(1709593685500)): -5000\n");
  AdvanceTestClock(0.1);
  EXPECT_EQ(port.hear(Message("BJT 240305 070805")), "2024-03-05 07:08:05.500");
  SioParam[0].m_psVelox->CheckTime = 0;
  EXPECT_EQ(port.hear(Message("BJT 240305 070806")), "");
}

TEST(GpsClock, AMessageIsStampedAsItLeaves) {
  Player port("4", 1);
  for (const char* text : {"BJT 240305 070800", "BJT 240305 070801", "BJT 240305 070802"})
    EXPECT_EQ(NextFrame(port, 2s, 1), Hex(Message(text)));
}

TEST(GpsClock, WithoutAGapAMessageLeavesEverySecondTick) {
  Player port("3");
  port.run(600ms);
  EXPECT_EQ(FromHex(port.sent(1)).size(), 10 * 8u);
}

TEST(GpsClock, EachPortAlternatesTimeAndDateByItself) {
  Player ports("9,12,0,0,0xEB");
  ports.run(240ms);
  for (const int port : {1, 2})
    EXPECT_EQ(ports.sent(port), "EB 90 EB 90 11 00 07 08 00 E1 | EB 90 EB 90 16 00 24 03 05 CB");
}

TEST(GpsClock, SomeItemsChooseNoMessage) {
  for (const char* settings : {"0,12,0,0,A", "9,10,0,0,x", "18,0,0,0,x", "22", "26", "27"}) {
    Player port(settings);
    const std::string said = ConsoleOf([&] { EXPECT_EQ(NextFrame(port, 90ms, 1), ""); });
    EXPECT_EQ(said.find("系统不支持") != std::string::npos, settings[0] == '2') << settings;
  }
}

}  // namespace
