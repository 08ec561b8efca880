// The relays that speak IEC 60870-5-103 over a network link.
#include "base/bytes.h"
#include "base/text/format.h"
#include "laws.h"

namespace {

constexpr BYTE kReset = 20, kRead = 21, kData = 10;
constexpr std::size_t kType = 0, kAddress = 3, kInf = 5, kGroup = 8;  // of an ASDU

// It names itself, has two measurands in group 7 and two protection analogs in group 6, and
// confirms what it is told to do.
Frame AnswerAsdu(const Frame& request, int says) {
  const BYTE address = request[kAddress], value = static_cast<BYTE>(says);
  if (request[kType] == kReset)
    return {5, 0x81, 5, address, 254, 4, 2, 'B', 'A', 'Y', ' ', 'U', 'N', 'I', 'T', 0, 0, 0, 0};
  const BYTE group = request[kType] == kRead ? request[kGroup] : 0;
  if (group == 6 || group == 7)
    return {kData, 0x81, 42, address, 254,   241, 0, 2, group, 1, 1,
            3,     1,    1,  value,   group, 2,   1, 3, 1,     1, value};
  if (request[kType] != kData) return {};
  Frame confirmation = request;
  constexpr BYTE kConfirmed = 44;
  confirmation[2] = kConfirmed;
  return confirmation;
}

// The others name a relay, and bring no points.
Frame ReadsGroup(const Frame& asdu) {
  return asdu[kType] == kRead ? Frame{asdu[kAddress], asdu[kGroup]} : Frame{};
}

bool Executes(const Frame& asdu) { return asdu[kType] == kData && asdu[kInf] == 250; }

Frame Behind(std::size_t head, const Frame& frame) {
  return {frame.begin() + static_cast<std::ptrdiff_t>(std::min(head, frame.size())), frame.end()};
}

// --- TN103: 68 68, a length and four bytes

constexpr std::size_t kFrameHead = 8;

Frame AnswerBay(const Frame& request, int says) {
  const Frame asdu = AnswerAsdu(Behind(kFrameHead, request), says);
  if (asdu.empty()) return {};
  Frame frame(kFrameHead + asdu.size());
  ByteWriter(frame).u16le(0x6868).u16le(static_cast<WORD>(asdu.size() + 4)).u32le(0).bytes(asdu);
  return frame;
}

// Measurands and controls from that point of the port on, protection analogs from the fourth behind
// it; 0: none.
std::string Bay(int first) {
  const std::string number = std::to_string(first);
  return Format(",%d,", first != 0 ? first + 4 : 0) + number + ",0,0,0,0,0,0,0," + number +
         ",0,0,bay";
}

// The first two periods, of both kinds of analogs, are a second.
const std::string kBays = "1,32,1,0,1,bay,1,0,0,0,0,1,0,0,0,0,1,1,0,0,0,0,0,0,0,";

// --- NET103: bare ASDUs

const std::string kPeriods = ",1,0,1,1,0,0,0,0,1,30";
const std::string kNoBoards = ",0,0,0,0,0,0,0,0,0,0,0,0,0,0,0,0";  // eight of 0 settings

std::string Relay(int address, int first) {
  return Format(",%d,0,0,0,0,0,0,%d,%d,0,0,0,0,0,%d,relay%d", address, first, first != 0 ? 2 : 0,
                first, address) +
         kNoBoards + Format(",7,%d,6,0,-1,0,0,0,0,0,", first != 0 ? first + 4 : 0) +
         "6,0,1,2,3,4,5,7,8,10,11,12,17,14,s,1999,1,0,r,1,50";
}

// --- SIPROTECT4NET103: behind a head of 28 bytes

constexpr std::size_t kPacketHead = 28;

// The port has this relay alone. A number in the head makes each request another one, and the relay
// says the same to all.
Frame AnswerFeeder(const Frame& request, int) {
  constexpr BYTE kOnly = 3;
  const Frame asdu = AnswerAsdu(Behind(kPacketHead, request), kOnly);
  Frame packet(kPacketHead + asdu.size());
  ByteWriter(packet)
      .u16le(0xEB90)
      .u32le(static_cast<DWORD>(packet.size() - 8))
      .u16le(0xEB90)
      .u16le(2)
      .u16le(kOnly)
      .u16le(1)
      .u16le(3)
      .fill(0, 12)
      .bytes(asdu);
  return packet;
}

const bool added = AddLawRows({
    {.protocol = "TN103",
     .settings = kBays + "3" + Bay(1) + Bay(0) + Bay(3) + ",end",
     .four = kBays + "4" + Bay(1) + Bay(0) + Bay(3) + Bay(5) + ",end",
     .files = {{"inf/bay.inf", "2,YK11MAP,,1,2\r\n"}},
     .link = "2103,127.0.0.1,3,0,0.0.0.0,0",
     .shows = "11331133",
     .controls = "1133",
     .addressee =
         [](const Frame& request) {
           return request.size() > kFrameHead + kInf ? int{request[kFrameHead + kAddress]} : 0;
         },
     .answer = AnswerBay,
     .asksFor = [](const Frame& request) { return ReadsGroup(Behind(kFrameHead, request)); },
     .operates = [](const Frame& request) { return Executes(Behind(kFrameHead, request)); },
     .offline = 120},
    {.protocol = "NET103",
     .settings = "1,1,2,3,4,5,6,3" + kPeriods + Relay(1, 1) + Relay(2, 0) + Relay(3, 3) + ",end",
     .four = "1,1,2,3,4,5,6,4" + kPeriods + Relay(1, 1) + Relay(2, 0) + Relay(3, 3) + Relay(4, 5) +
             ",end",
     .link = "2103,127.0.0.1,3,0,0.0.0.0,0",
     .shows = "11331133",
     .controls = "1133",
     .addressee = [](const Frame& request) { return request[0] == 0xFF ? 0 : int{request[3]}; },
     .answer = AnswerAsdu,
     .asksFor = ReadsGroup,
     .operates = Executes,
     .offline = 120},
    {.protocol = "SIPROTECT4NET103",
     // Its counters are group 6, and none of them has a point.
     .settings = "30,1,2,3,4,5,6,9999,1,0,1,0,1,0,0,0,0,0,3,4,0,0,8,0,0,11,1,2,1,2,7,1,2,1,2,6,0,"
                 "0,feeder" +
                 kNoBoards + ",25,s,1999,0,0,r,1,50,36,0,0,38,0,0,m,end",
     .link = "2103,127.0.0.1,3,0,0.0.0.0,0",
     .shows = "33....",
     .controls = "33",
     .addressee = [](const Frame& request) { return int{request[14]}; },
     .answer = AnswerFeeder,
     .asksFor = [](const Frame& request) { return ReadsGroup(Behind(kPacketHead, request)); },
     .operates = [](const Frame& request) { return Executes(Behind(kPacketHead, request)); },
     .offline = 120},
});

}  // namespace
