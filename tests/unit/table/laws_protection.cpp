#include <bit>
#include <deque>

#include "laws.h"

namespace {

// --- A101: destination, source, function, length, four bytes, data and a CRC-8 ----------------

// A feeder with two measurands; it is asked for them every second. It tells its versions, so it
// speaks the new protocol, though the line says nothing of it.
std::string Feeder(int address, const std::string& map) {
  return std::to_string(address) + ",FTU,,0,,1,0,0,0,,,1,0,0,0,0,0,0,0," + map;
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

constexpr BYTE kInspect = 0x02, kExecute = 0x05;

// What it holds has a check of its own, and a byte 0 behind that.
Frame Held(Frame words) {
  words = WithCrc8(std::move(words));
  words.push_back(0);
  return words;
}

Frame AnswerFeeder(const Frame& request, int says) {
  constexpr BYTE kAnalogs = 0x3D, kReadSection = 0x0A, kReadMemory = 0x0D, kReadClock = 0x0F,
                 kReadCoefficients = 0x12, kReadConfig = 0x15, kReadGroundInfo = 0x70,
                 kReadVersion = 0x80, kVersion = 0xC0;
  BYTE code = static_cast<BYTE>(request[2] + 0x20);
  Frame data;
  switch (request[2]) {
    case kInspect: {
      code = kAnalogs;
      const auto bits = std::bit_cast<DWORD>(static_cast<float>(says));
      for (int i = 0; i < 2; ++i)
        for (const int shift : {8, 0, 24, 16}) data.push_back(static_cast<BYTE>(bits >> shift));
      break;
    }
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
    case kReadCoefficients:
      data = Held(Frame(2 * 12, 1));
      break;
    case kReadConfig:
      data = Held(Frame(2 * 66, 1));
      break;
    case kReadSection:
      data = {0};
      break;
    case kReadGroundInfo:  // it knows of none
      data = {0, 0, 0, 0};
      break;
    default:
      return {};
  }
  Frame reply{0x80, request[0], code, static_cast<BYTE>(data.size()), 0, 1, 0, 0};
  for (const BYTE byte : data) reply.push_back(byte);
  return WithCrc8(reply);
}

// --- SPA-bus: ">1R1I10:CS", ">1R1I10/12:CS", ">1W2V5:1:CS" ------------------------------------

Frame RelaySays(std::string reply) {
  BYTE sum = 0;
  for (const char c : reply) sum ^= c;
  return Text("\n" + reply + ToHex(&sum, 1) + "\r\n");
}

Frame AnswerRelay(const Frame& request, int says) {
  std::string reply = std::string("<") + static_cast<char>(request[1]);
  const std::string asked(request.begin(), request.end());
  const std::size_t last = asked.find('/');
  const int values = last == asked.npos ? 1 : std::stoi(asked.substr(last + 1)) - 9;  // from 10 on
  reply += request[2] == 'W' ? "A" : "D";
  for (int i = 0; i < values; ++i) reply += (i == 0 ? ":" : "/") + std::to_string(says);
  return RelaySays(reply + ":");
}

Frame RefuseRelay(const Frame& request) {
  return RelaySays(std::string("<") + static_cast<char>(request[1]) + "N:6:");
}

constexpr char kReads[] = "1,CMD,模拟量查询,I,1,10,1,I,2,10,1\r\n";
constexpr char kBreaker[] = "1,YK,V,2,1000000,1000000,0,4,5\r\n";  // needs no selection

// --- serial 103: FT1.2 frames. A request is acknowledged, and a later poll answers it -----------

constexpr BYTE kYes = 0x00, kHasData = 0x20, kSaysData = 0x08, kSaysNothing = 0x09;

Frame LinkFrame(BYTE control, const Frame& request, const Frame& asdu = {}) {
  Frame frame{control, request[request[0] == 0x10 ? 2 : 5]};
  frame.insert(frame.end(), asdu.begin(), asdu.end());
  BYTE sum = 0;
  for (const BYTE byte : frame) sum += byte;
  const auto length = static_cast<BYTE>(frame.size());
  const Frame head = asdu.empty() ? Frame{0x10} : Frame{0x68, length, length, 0x68};
  frame.insert(frame.begin(), head.begin(), head.end());
  frame.insert(frame.end(), {sum, 0x16});
  return frame;
}

constexpr BYTE kInterrogation = 7, kGeneralCommand = 20, kGenericCommand = 21;
constexpr BYTE kClass1 = 10, kClass2 = 11;

// It tells its two measurands at each class 2 poll. What it says to interrogations, reads and
// controls waits for class 1 polls, and so does the new state of its breaker. A frame that comes
// again, with its frame-count bit unchanged, gets the same answer.
Frame AnswerSerialRelay(const Frame& request, int) {
  struct Relay {
    Frame last, reply;
    std::deque<Frame> tells;
    BYTE breaker = 1;  // open
  };
  static std::map<BYTE, Relay> relays;
  const bool fixed = request[0] == 0x10;
  const BYTE address = request[fixed ? 2 : 5], function = request[fixed ? 1 : 4] & 15;
  Relay& relay = relays[address];
  if (fixed && function != kClass1 && function != kClass2) {
    relay = {.breaker = relay.breaker};
    return LinkFrame(kYes, request);
  }
  if (relay.last == request) return relay.reply;
  relay.last = request;
  const auto says = [&](BYTE control, const Frame& asdu = {}) {
    return relay.reply = LinkFrame(control | (relay.tells.empty() ? 0 : kHasData), request, asdu);
  };
  if (!fixed) {
    const Frame asdu(request.begin() + 6, request.end() - 2);
    if (asdu[0] == kInterrogation) {
      relay.tells.push_back({1, 0x81, 9, address, 160, 16, relay.breaker, 0, 0, 0, 0, asdu[6]});
      relay.tells.push_back({8, 0x81, 10, address, 255, 0, asdu[6]});
    } else if (asdu[0] == kGenericCommand) {
      relay.tells.push_back(
          {10, 0x81, 42, address, 254, 241, asdu[6], 1, 7, 1, 1, 3, 1, 1, address});
    } else if (asdu[0] == kGeneralCommand) {
      relay.breaker = asdu[6];
      relay.tells.push_back({1, 0x81, 20, address, 160, 16, relay.breaker, 0, 0, 0, 0, asdu[7]});
      relay.tells.push_back({1, 0x81, 12, address, 160, 16, relay.breaker, 0, 0, 0, 0, 0});
    }
    return says(kYes);
  }
  if (function == kClass2) {
    const auto value = static_cast<BYTE>(address << 3);
    return says(kSaysData, {9, 2, 2, address, 160, 148, value, 0, value, 0});
  }
  if (relay.tells.empty()) return says(kSaysNothing);
  const Frame asdu = relay.tells.front();
  relay.tells.pop_front();
  return says(kSaysData, asdu);
}

// A group. Without an answer to its polls a relay has no link.
Frame ReadsSerialGroup(const Frame& request) {
  const bool reads = request[0] != 0x10 && request[6] == kGenericCommand;
  return reads ? Frame{request[5], request[14]} : Frame{};
}

// A frame that comes again, with its frame-count bit unchanged, operates nothing.
bool OperatesSerialRelay(const Frame& request) {
  static Frame last;
  const bool again = request == last;
  last = request;
  return !again && request[0] == 0x68 && request[6] == 20;
}

const bool added = AddLawRows({
    {.protocol = "A101",
     // Both templates have a control 2, so the second device gets one behind the others.
     .settings =
         "1,32,10,10,3," + Feeder(1, "a") + "," + Feeder(2, "bare") + "," + Feeder(3, "a") + ",end",
     .four = "1,32,10,10,4," + Feeder(1, "a") + "," + Feeder(2, "bare") + "," + Feeder(3, "a") +
             "," + Feeder(4, "a") + ",end",
     .files = {{"inf/a.inf", ",YC,1,2\r\n1,YK,1,1,,7,0,,8\r\n,,2,,1,,9,0,,10\r\n"},
               {"inf/bare.inf", "1,YK,2,1,,7,0,,8\r\n"}},
     .shows = "1133",
     .controls = "11332",
     .addressee = [](const Frame& request) { return int{request[0]}; },
     .answer = AnswerFeeder,
     .asksFor =
         [](const Frame& request) {
           return request[2] == kInspect ? Frame{request[0], kInspect} : Frame{};
         },
     .operates = [](const Frame& request) { return request[2] == kExecute; },
     .starts = 8},
    {.protocol = "BUBAN103",
     .settings = "0,10,1,32,0,0,1,0,1,255,10,3,1,,r,1,1,0,1,0,2,,bare,0,0,0,2,0,3,,r,4,3,0,3,0,end",
     .four = "0,10,1,32,0,0,1,0,1,255,10,4,1,,r,1,1,0,1,0,2,,bare,0,0,0,2,0,3,,r,4,3,0,3,0,"
             "4,,r,7,4,0,4,0,end",
     .files = {{"inf/r.inf",
                "1,YX,1,160,16\r\n3,YC,9,160,148,1\r\n,,9,160,148,2\r\n,,10,,,,7,1,3,1\r\n"
                "1,GROUP,7,128\r\n1,YK,20,160,16\r\n"},
               {"inf/bare.inf", "1,YK,20,160,16\r\n"}},
     .shows = "111333..",
     .controls = "123",
     .addressee = [](const Frame& request) { return int{request[request[0] == 0x10 ? 2 : 5]}; },
     .answer = AnswerSerialRelay,
     .asksFor = ReadsSerialGroup,
     .operates = OperatesSerialRelay},
    {.protocol = "SPABUSV25",
     .settings = "1,32,a,10,10,3,1,,r,2,,bare,3,,r,end",
     .four = "1,32,a,10,10,4,1,,r,2,,bare,3,,r,4,,r,end",
     .files = {{"inf/r.inf", std::string("2,YC,I,1,10,1\r\n,,I,2,10,1\r\n") + kReads + kBreaker},
               {"inf/bare.inf", std::string(kReads) + kBreaker}},
     .shows = "1133....",
     .controls = "123",
     .addressee = [](const Frame& request) { return request[1] - '0'; },
     .answer = AnswerRelay,
     .refusal = RefuseRelay,
     .operates = [](const Frame& request) { return request[2] == 'W'; },
     .forgets = true},
});

}  // namespace
