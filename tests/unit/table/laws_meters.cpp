#include <cstdio>
#include <numeric>

#include "laws.h"

namespace {

BYTE Low(int number) { return static_cast<BYTE>(number); }

// Behind the bytes from `from` on: their sum, and 16h.
Frame Summed(Frame frame, std::size_t from = 0) {
  const auto begin = frame.begin() + static_cast<std::ptrdiff_t>(from);
  frame.insert(frame.end(), {Low(std::accumulate(begin, frame.end(), 0)), 0x16});
  return frame;
}

// --- electricity and water ---------------------------------------------------------------

constexpr char kMeter[] = ",m,1997,0,1,1,28,10,t,";  // the voltage of phase A, once a second

// 68, six bytes of address, 68, control, length, data plus 33h. It repeats the identifier.
Frame AnswerElectricity(const Frame& request, int says) {
  const std::size_t identifier = request[8] == 0x01 ? 2 : 4;
  Frame reply(request.begin(), request.begin() + 8);
  reply.push_back(request[8] | 0x80);
  if (request[8] != 0x01 && request[8] != 0x11) {
    reply.push_back(0);  // frozen
    return Summed(reply);
  }
  reply.push_back(Low(static_cast<int>(identifier) + 2));
  reply.insert(reply.end(), request.begin() + 10,
               request.begin() + 10 + static_cast<std::ptrdiff_t>(identifier));
  reply.insert(reply.end(), {Low(0x33 + says / 10 * 16 + says % 10), 0x33});
  return Summed(reply);
}
Frame RefuseElectricity(const Frame& request) {
  constexpr BYTE kNoData = 2;
  Frame reply(request.begin(), request.begin() + 8);
  reply.insert(reply.end(), {Low(request[8] | 0xC0), 1, 0x33 + kNoData});
  return Summed(reply);
}

int ElectricityMeter(const Frame& request) { return request[1] / 16 * 10 + request[1] % 16; }

LawRow ManyMeters(int devices, bool) {
  LawRow row = LawRowOf("DLT645");
  row.settings = "0,0," + std::to_string(devices) + ",";
  row.shows = "";
  for (int i = 1; i <= devices; ++i) {
    row.settings += std::to_string(i) + kMeter;
    row.shows += static_cast<char>('0' + i);
  }
  row.settings += "end";
  return row;
}

// FE FE FE, 68, type, seven bytes of address, control, length, 1F 90, a number, and the readings:
// the present one, that of the month's end, the time, the states.
Frame AnswerWater(const Frame& request, int says) {
  Frame reply(request.begin() + 3, request.begin() + 12);
  reply.insert(reply.end(), {0x81, 22, 0x1F, 0x90, 0, Low(says), 0, 0, 0, 0x2C});
  reply.resize(reply.size() + 14);
  return Summed(reply);
}

// --- energy terminals --------------------------------------------------------------------

bool IsFixed(const Frame& request) { return request[0] == 0x10; }
BYTE Terminal(const Frame& request) { return request[IsFixed(request) ? 2 : 5]; }

Frame Variable(const Frame& content) {
  const BYTE length = Low(static_cast<int>(content.size()));
  Frame frame{0x68, length, length, 0x68};
  frame.insert(frame.end(), content.begin(), content.end());
  return Summed(frame, 4);
}

// A reset is confirmed, a request for totals or tariffs brings two of them, and the next one their
// end.
Frame AnswerTerminal(const Frame& request, int) {
  const BYTE device = Terminal(request);
  if (IsFixed(request) && request[1] == 0x40) return Summed({0x10, 0x00, device, 0}, 1);
  if (IsFixed(request)) return Variable({0x08, device, 0, 120, 1, 10, device, 0, 11});
  const bool tariffs = request[7] == 170;
  Frame content{0x08, device, 0, Low(tariffs ? 160 : 2), 2, 5, device, 0, 11};
  for (const BYTE address : {1, 2}) {
    content.push_back(address);
    for (int value = 0; value < (tariffs ? 5 : 1); ++value)
      content.insert(content.end(), {device, 0, 0, 0});
    content.resize(content.size() + (tariffs ? 6 : 2));
  }
  return Variable(content);
}

// --- water resources, flows, supplies ------------------------------------------------------

// 68, L, 68, control, five bytes of address, function, data. Flows have three decimals.
Frame AnswerStation(const Frame& request, int says) {
  Frame body{0x83};
  body.insert(body.end(), request.begin() + 4, request.begin() + 10);
  body.insert(body.end(), {0, Low(says << 4), 0, 0, 0});
  unsigned rest = 0;  // of a division by 1E5h
  for (std::size_t bit = 0; bit < 8 * body.size() + 8; ++bit) {
    rest = rest << 1 | (bit / 8 < body.size() ? body[bit / 8] >> (7 - bit % 8) & 1 : 0);
    if ((rest & 0x100) != 0) rest ^= 0x1E5;
  }
  const BYTE length = Low(static_cast<int>(body.size()));
  body.insert(body.begin(), {0x68, length, 0x68});
  body.insert(body.end(), {static_cast<BYTE>(rest), 0x16});
  return body;
}

// The four queries bring 19 analogs and the flags, then 8, 7 and 6.
Frame AnswerSupply(const Frame& request, int says) {
  const std::string query(request.begin(), request.end() - 1);
  const int analogs = query.ends_with("3GS")   ? 19
                      : query.ends_with("QBV") ? 8
                      : query.ends_with("3Y")  ? 7
                                               : 6;
  std::string text = "^D099" + std::to_string(says);
  for (int i = 1; i < analogs; ++i) text += "," + std::to_string(says);
  return Text(text + (analogs == 19 ? ",00000000000" : "") + "xx\r");
}

// --- monitors and collectors ---------------------------------------------------------------

// The fire monitor registers, which does no harm when it has.
Frame Register(int) { return {0x98, 0x98, 10, 0, 3, 0, 'A', 'B', 'C'}; }

// A detector's six values come one by one. A poll has its loop, detector and line from byte 54 on.
Frame AnswerDetector(const Frame& request, int says) {
  Frame frames;
  for (BYTE index = 0; index < 6; ++index) {
    Frame frame{0x98, 0x98, 4, 0, 58, 0};
    frame.resize(50);
    frame.insert(frame.end(), request.begin() + 54, request.begin() + 60);
    frame.insert(frame.end(), {0, 0, Low(says), 0, 0, 0, index, 0});
    frames.insert(frames.end(), frame.begin(), frame.end());
  }
  return frames;
}

// It sends three values, whatever its share of the port's points is, in two reports.
Frame ReportOfCollector(int device, std::initializer_list<const char*> factors) {
  std::string text = "QN=20240301080000000;ST=32;CN=2011;PW=123456;MN=A" + std::to_string(device) +
                     ";Flag=4;CP=&&DataTime=20240301080000";
  for (const std::string factor : factors)
    text += ";" + factor + "-Rtd=" + std::to_string(device) + "," + factor + "-Flag=N";
  text += "&&";
  unsigned crc = 0xFFFF;
  for (const char c : text) {
    crc = crc >> 8 ^ static_cast<BYTE>(c);
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ ((crc & 1) != 0 ? 0xA001 : 0);
  }
  char length[8], check[8];
  std::snprintf(length, sizeof length, "##%04zu", text.size());
  std::snprintf(check, sizeof check, "%04X\r\n", crc);
  return Text(length + text + check);
}
Frame ReportAcidity(int device) { return ReportOfCollector(device, {"001"}); }
Frame ReportOthers(int device) { return ReportOfCollector(device, {"011", "B00"}); }

const bool added = AddLawRows({
    {.protocol = "DLT645",
     .settings = std::string("0,0,3,1") + kMeter + "2,m,1997,0,1,0,1,0,t,3" + kMeter + "end",
     .four = std::string("0,0,4,1") + kMeter + "2" + kMeter + "3" + kMeter + "4" + kMeter + "end",
     .shows = "13....",
     .addressee = ElectricityMeter,
     .answer = AnswerElectricity,
     .refusal = RefuseElectricity,
     .offline = 30,
     .rest = 0,
     .with = ManyMeters,
     .most = 32},
    {.protocol = "QZ645",
     .settings = "0,0,3,1,m,2007,2,m,2007,3,m,2007,0,1,1,28,10,end",
     .four = "0,0,4,1,m,2007,2,m,2007,3,m,2007,4,m,2007,0,1,1,28,10,end",
     .shows = "123....",
     .addressee = [](const Frame& request) { return int{request[1]}; },
     .answer = AnswerElectricity,
     .offline = 30,
     .rest = 0},
    {.protocol = "CJ188",
     .settings = "0,0,0,1,1,3,1,0x10,2,0x10,3,0x10,1,1,end",
     .four = "0,0,0,1,1,4,1,0x10,2,0x10,3,0x10,4,0x10,1,1,end",
     .shows = "123....",
     .addressee = [](const Frame& request) { return int{request[5]}; },
     .answer = AnswerWater,
     .offline = 30,
     .rest = 0},
    {.protocol = "DLT719",
     .settings = "0,0,1,0,3,1,1,2,15,0,1,2,15,12,1,2,15,1,0,2,end",
     .four = "0,0,1,0,4,1,1,2,15,0,1,2,15,12,1,2,15,23,1,2,15,1,0,2,end",
     .shows = "111111.1111333333.3333....",
     .counters = true,
     .addressee = [](const Frame& request) { return int{Terminal(request)}; },
     .answer = AnswerTerminal,
     .asksFor =  // without the time
     [](const Frame& request) {
       return IsFixed(request) ? Frame{} : Frame{request[5], request[7]};
     },
     .starts = 30,
     .offline = 30,
     .rest = 0},
    {.protocol = "SZY206",
     .settings = "0,0,3,1,rtu,0,0,0,1,4,1,,2,rtu,0,0,0,0,4,0,,3,rtu,0,0,0,1,4,1,,end",
     .four = "0,0,4,1,rtu,0,0,0,1,4,1,,2,rtu,0,0,0,0,4,0,,3,rtu,0,0,0,1,4,1,,"
             "4,rtu,0,0,0,1,4,1,,end",
     .shows = "1.3....",
     .addressee = [](const Frame& request) { return int{request[4]}; },
     .answer = AnswerStation,
     .offline = 30,
     .rest = 0},
    {.protocol = "TDS100",
     .settings = "0,0,1,10,3,1,2,3,2,DQH,DI+,end",
     .four = "0,0,1,10,4,1,2,3,4,2,DQH,DI+,end",
     .shows = "112233....",
     .addressee = [](const Frame& request) { return request[1] - '0'; },
     .answer = [](const Frame&, int says) { return Text("+" + std::to_string(says) + "m3\r\n"); },
     .forgets = true,
     .offline = 30},
    {.protocol = "UPS_EK3",
     .settings = "0,0,10,,1,end",
     .shows = std::string(40, '1') + "..",
     .addressee = [](const Frame&) { return 1; },
     .answer = AnswerSupply,
     .rest = 0},
    {.protocol = "WEFPS",
     .settings = "0,0,1,10,3,1,1,1,1,0,1,1,1,6,0,0,0,2,1,1,1,0,1,1,1,6,0,0,0,"
                 "3,1,1,1,0,1,1,1,6,0,0,0,end",
     .four = "0,0,1,10,4,1,1,1,1,0,1,1,1,6,0,0,0,2,1,1,1,0,1,1,1,6,0,0,0,"
             "3,1,1,1,0,1,1,1,6,0,0,0,4,1,1,1,0,1,1,1,6,0,0,0,end",
     .shows = "111111222222333333....",
     .addressee = [](const Frame& request) { return request.size() < 60 ? 0 : int{request[54]}; },
     .answer = AnswerDetector,
     .reports = {Register},
     .starts = 8},
    {.protocol = "HJ212",
     .settings = "0,0,10,1,3,A1,32,2011,123456,2,0,d,A2,32,2011,123456,0,0,d,"
                 "A3,32,2011,123456,2,0,d,end",
     .shows = "1133....",
     .reports = {ReportAcidity, ReportOthers}},
});

}  // namespace
