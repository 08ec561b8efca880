#include "laws.h"

namespace {

// --- A101: destination, source, function, length, four bytes, data and a CRC-8 ----------------

// An old unit with two measurands; it is asked for them every second.
std::string Feeder(int address, const std::string& map) {
  return std::to_string(address) + ",FTU,0,0,,1,0,0,0,x!y,,1,0,0,0,0,0,0,0," + map;
}

Frame WithCrc8(Frame frame) {
  unsigned rest = 0;
  for (const BYTE byte : frame) {
    rest ^= byte;
    for (int bit = 0; bit < 8; ++bit) rest = (rest & 0x80) != 0 ? rest << 1 ^ 0x107 : rest << 1;
  }
  frame.push_back(static_cast<BYTE>(~rest));
  return frame;
}

constexpr BYTE kExecute = 0x05;

Frame AnswerFeeder(const Frame& request, int says) {
  constexpr BYTE kInspect = 0x02, kAnalogs = 0x3D, kReadMemory = 0x0D, kReadClock = 0x0F,
                 kReadVersion = 0x80, kVersion = 0xC0;
  BYTE code = static_cast<BYTE>(request[2] + 0x20);
  Frame data;
  switch (request[2]) {
    case kInspect:
      code = kAnalogs;
      data = {0, static_cast<BYTE>(says), 0, static_cast<BYTE>(says)};
      break;
    case kExecute:
      data = {request[8]};
      break;
    case kReadClock:
      data = {0x07, 0xE8, 0, 0, 0, 0, 0, 0};
      break;
    case kReadVersion:
      code = kVersion;
      data = {1, 23};
      break;
    case kReadMemory:
      data = {3, 7};
      break;
    default:
      return {};
  }
  Frame reply{0x80, request[0], code, static_cast<BYTE>(data.size()), 0, 1, 0, 0};
  reply.insert(reply.end(), data.begin(), data.end());
  return WithCrc8(reply);
}

// --- SPA-bus: ">1R1I10:CS", ">1W2V5:1:CS" -----------------------------------------------------

Frame AnswerRelay(const Frame& request, int says) {
  std::string reply = std::string("<") + static_cast<char>(request[1]);
  reply += request[2] == 'W' ? "A:" : "D:" + std::to_string(says) + ":";
  BYTE sum = 0;
  for (const char c : reply) sum ^= c;
  return Text("\n" + reply + ToHex(&sum, 1) + "\r\n");
}

constexpr char kReads[] = "1,CMD,模拟量查询,I,1,10,1,I,2,10,1\r\n";
constexpr char kBreaker[] = "1,YK,V,2,1,2,0,4,5\r\n";

const bool added = AddLawRows({
    {.protocol = "A101",
     // Both templates have a control 2.
     .settings =
         "1,32,10,10,3," + Feeder(1, "a") + "," + Feeder(2, "bare") + "," + Feeder(3, "a") + ",end",
     .files = {{"inf/a.inf", ",YC,1,2\r\n1,YK,1,1,,7,0,,8\r\n,,2,,1,,9,0,,10\r\n"},
               {"inf/bare.inf", "1,YK,2,1,,7,0,,8\r\n"}},
     .shows = "1133",
     .controls = "11233",
     .addressee = [](const Frame& request) { return int{request[0]}; },
     .answer = AnswerFeeder,
     .operates = [](const Frame& request) { return request[2] == kExecute; }},
    {.protocol = "SPABUSV25",
     .settings = "1,32,a,10,10,3,1,,r,2,,bare,3,,r,end",
     .files = {{"inf/r.inf", std::string("2,YC,I,1,10,1\r\n,,I,2,10,1\r\n") + kReads + kBreaker},
               {"inf/bare.inf", std::string(kReads) + kBreaker}},
     .shows = "1133....",
     .controls = "123",
     .addressee = [](const Frame& request) { return request[1] - '0'; },
     .answer = AnswerRelay,
     .operates = [](const Frame& request) { return request[2] == 'W'; }},
});

}  // namespace
