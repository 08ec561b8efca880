#include "laws.h"
#include "unit/drivers/site/line.h"

namespace {

std::string Byte(int number) {
  const BYTE byte = static_cast<BYTE>(number);
  return ToHex(&byte, 1) + " ";
}

// "1R0" is answered with "1R0,T=1.0C,..." for all of its 14 analogs.
Frame AnswerInstrument(const Frame& request, int says) {
  std::string text{static_cast<char>(request[0]), 'R', '0'};
  for (int i = 0; i < 14; ++i) text += ",T=" + std::to_string(says) + ".0C";
  return Text(text + "\r\n");
}

int ModbusAddressee(const Frame& request) { return request[0]; }

// Two analog boards with four outputs and four inputs, and a relay board between them. An input
// counts 4096 for 20 mA.
Frame AnswerBoard(const Frame& request, int says) {
  if (request[1] == 5) return request;
  const std::string head = ToHex(request.data(), 2) + " ";
  if (request[1] == 0x10) return FromHex(Crc(ToHex(request.data(), 6)));
  const int count = request[5], raw = request[3] == 0x54 ? 205 * says : request[3] == 9 ? 0 : says;
  std::string values;
  for (int i = 0; i < count; ++i) values += Byte(raw >> 8) + Byte(raw);
  return FromHex(Crc(head + Byte(2 * count) + values));
}

Frame RefuseReading(const Frame& request) {
  constexpr int kNoSuchRegister = 2;
  return FromHex(Crc(Byte(request[0]) + Byte(request[1] | 0x80) + Byte(kNoSuchRegister)));
}

// Analog and relay boards in turn.
LawRow ManyBoards(int boards, bool) {
  LawRow row = LawRowOf("VARNEL");
  row.settings = "0,0," + std::to_string(boards);
  row.shows = row.controls = "";
  for (int i = 1; i <= boards; ++i) {
    row.settings += "," + std::to_string(i) + (i % 2 == 1 ? ",3" : ",2");
    (i % 2 == 1 ? row.shows : row.controls) += std::string(8, static_cast<char>('0' + i));
  }
  row.settings += ",end";
  return row;
}

// Modbus devices of two requests with two registers each, the low byte first.
Frame AnswerSlope(const Frame& request, int says) {
  const int count = request[5];
  std::string values;
  for (int i = 0; i < count; ++i) values += Byte(says) + "00 ";
  return FromHex(Crc(ToHex(request.data(), 2) + " " + Byte(2 * count) + values));
}

// Monitors at the addresses 1 and 2, the only ones that there are. They push their parameters, and
// what they measure.
template <int kSection>
Frame HoistTells(int device) {
  if (device == 2) return {};
  const std::string value = Byte(device) + "00 ";
  return FromHex(Crc(Byte(device == 1 ? 1 : 2) + "03 1A " + Byte(kSection) + "14 00 00 00 00 " +
                     "30 30 30 30 30 30 30 31 41 00 00 00 00 00 00 00 " + value + value));
}

const bool added = AddLawRows({
    {.protocol = "ZOZ305",
     .settings = "0,0,10,10,3,1,2,3,end",
     .four = "0,0,10,10,4,1,2,3,4,end",
     .shows = std::string(14, '1') + std::string(14, '2') + std::string(14, '3') + "..",
     .addressee = [](const Frame& request) { return request[0] - '0'; },
     .answer = AnswerInstrument,
     .attempt = 1.5},
    {.protocol = "VARNEL",
     .settings = "0,0,3,1,3,2,2,3,3,end",
     .four = "0,0,4,1,3,2,2,3,3,4,3,end",
     .shows = "1111111133333333....",
     .controls = "22222222",
     .addressee = ModbusAddressee,
     .answer = AnswerBoard,
     .refusal = RefuseReading,
     .asksFor =  // an initialisation brings no points
     [](const Frame& request) { return request[1] == 0x10 ? Frame{} : request; },
     .operates = [](const Frame& request) { return request[1] == 5; },
     .starts = 6,  // with half a minute's requests to answer, too
     .offline = 60,
     .rest = 0,
     .with = ManyBoards,
     .most = 6},
    {.protocol = "BIANPOZHILI",
     .settings = "0,0,10,,,0,0,,1,1,,3,1,1,0,0.2,0,0,5,1,2,2,0,0.2,0,0,5,2,3,3,0,0.2,0,0,5,1,end",
     .four = "0,0,10,,,0,0,,1,1,,4,1,1,0,0.2,0,0,5,1,2,2,0,0.2,0,0,5,2,3,3,0,0.2,0,0,5,1,"
             "4,4,0,0.2,0,0,5,1,end",
     .files = {{"inf/1.inf", "4,YCCMD,3,0,2,3,16,2"}, {"inf/2.inf", "0,YCCMD"}},
     .shows = "11113333....",
     .addressee = ModbusAddressee,
     .answer = AnswerSlope,
     .forgets = true},
    {.protocol = "SHENGJIANGJIANDTAJI",
     .settings = "0,0,,,10,0,2,0,2,1,1,,,,,,one,2,2,,,,,,two,end",
     .files = {{"inf/one.inf", "1,PARAMCMD,1,2\n1,REALDATACMD,5,1"},
               {"inf/two.inf", "1,PARAMCMD,3,2\n1,REALDATACMD,6,1"}},
     .shows = "113313..",
     .reports = {HoistTells<1>, HoistTells<2>}},
});

}  // namespace
