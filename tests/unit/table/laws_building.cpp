#include "laws.h"
#include "unit/drivers/modbus/line.h"

namespace {

// A device's 17 items.
std::string Device(int address, const std::string& map, const std::string& model = "") {
  return std::to_string(address) + ",1," + model + ",0,name,,0," + map + std::string(9, ',');
}
// Offline after 10 s, and tried again after 10.
std::string Settings(const std::string& letters, const std::string& devices) {
  return "1,32," + letters + ",10,10,0," + devices + ",end";
}
const std::string kDevices = Device(1, "a") + "," + Device(2, "bare") + "," + Device(3, "a");
const std::string kThree = "3," + kDevices, kFour = "4," + kDevices + "," + Device(4, "a");

constexpr char kSwitch[] = "1,YKCMD,3,1,1,1,0,0,0,2,0,0\r\n";

BYTE Bits(int says) { return says == 1 ? 0x55 : says == 2 ? 0xAA : 0xFF; }

// 55 and two addresses, a function, then a register and a count; or a register alone: a control.
// The first register has the number's lower bit, and the second the other one.
Frame AnswerMotor(const Frame& request, int says) {
  if (request.size() == 7) return request;
  const BYTE states = request[4] == 2 || says == 3 ? 0xFF : 0;
  return FromHex(Rtu(ToHex(request.data(), 4) + " 01 " + ToHex(&states, 1)));
}

// "1,\1" reads input 1 and "3,Y" switches output 3. Each matrix has three numbers of its own, since
// nothing else in these texts tells which one is meant.
int Matrix(const Frame& request) { return (request[0] - '1') / 3 + 1; }

// It repeats the register, and counts the bytes in two of its own. The temperatures' section has
// states.
Frame AnswerBattery(const Frame& request, int says) {
  const BYTE value[] = {request[2] == 0x10 ? Bits(says) : static_cast<BYTE>(says), 0, 0, 0};
  return FromHex(Rtu(ToHex(request.data(), 4) + " 00 04 " + ToHex(value, 4)));
}

// L 1C 06 03, the manager and # ask for its channels; L 1C 07 01, the manager, a channel and #
// switch one.
bool SwitchesChannel(const Frame& request) { return request[0] == 'L' && request[2] == 7; }
Frame AnswerManager(const Frame& request, int says) {
  if (request[0] != 'L' || SwitchesChannel(request)) return request;
  Frame reply{'L', 0x1B, 0, 0, 0};
  for (int channel = 0; channel < 8; ++channel)
    reply.push_back(static_cast<BYTE>(says >> channel % 2 & 1));
  reply.push_back('#');
  return reply;
}

const std::string kManagers = Device(1, "a", "manager") + "," + Device(2, "bare", "sequencer") +
                              "," + Device(3, "a", "manager");

const bool added = AddLawRows({
    {.protocol = "DOOYA3",
     .settings = Settings("d", kThree),
     .four = Settings("d", kFour),
     .files = {{"inf/a.inf", std::string("2,YAOXINCMD,1,2,1,1,40,1\r\n") + kSwitch},
               {"inf/bare.inf", kSwitch}},
     .shows = "11333333333....",
     .digitals = true,
     .controls = "123",
     .addressee = [](const Frame& request) { return int{request[1]}; },
     .answer = AnswerMotor,
     .operates = [](const Frame& request) { return request.size() == 7; }},
    {.protocol = "MR368",
     .settings = Settings("d", kThree),
     .four = Settings("d", kFour),
     .files = {{"inf/a.inf", std::string("1,YAOXINCMD,1,2,8\r\n") + kSwitch},
               {"inf/bare.inf", kSwitch}},
     .shows = "1111111133333333....",
     .digitals = true,
     .controls = "123",
     .addressee = [](const Frame& request) { return int{request[2]}; },
     .answer = [](const Frame& request,
                  int says) { return Frame{0xAE, 0xBB, request[2], 1, Bits(says), 0xAC}; },
     .operates = [](const Frame& request) { return request[1] == 0x20; }},
    {.protocol = "MATRIX",
     .settings =
         Settings("a", "3," + Device(1, "a") + "," + Device(2, "bare") + "," + Device(3, "c")),
     .files = {{"inf/a.inf", "2,YCCMD,1,1,1,1,2,1\r\n1,YKCMD,1,1,1,3,0,0,0,3,0,0"},
               {"inf/bare.inf", "1,YKCMD,1,1,1,6,0,0,0,6,0,0"},
               {"inf/c.inf", "2,YCCMD,1,7,1,1,8,1\r\n1,YKCMD,1,1,1,9,0,0,0,9,0,0"}},
     .shows = "1133....",
     .controls = "123",
     .addressee = Matrix,
     .answer =
         [](const Frame& request, int says) {
           const BYTE reply[] = {
               0x55, static_cast<BYTE>(Matrix(request)), 1, 1, 1, static_cast<BYTE>(says)};
           return request[2] == 'Y' ? Frame{} : FromHex(Rtu(ToHex(reply, sizeof reply)));
         },
     .operates = [](const Frame& request) { return request[2] == 'Y'; },
     .confirms = false},
    {.protocol = "BAMS",
     .settings = Settings("ab", "0," + kThree),
     .four = Settings("ab", "0," + kFour),
     .files = {{"inf/a.inf",
                "1,DTDY,3,0,2\r\n2,DTDYREG,WORD,2,AI,2\r\n"
                "1,DTWD,3,0,2\r\n4,DTWDREG,BYTE-BIT,1,DI,1,BYTE,1,AI,3"},
               {"inf/bare.inf", "1,DTDY,3,0,2"}},
     .shows = "1111111133333333....",
     .digitals = true,
     .addressee = [](const Frame& request) { return int{request[0]}; },
     .answer = AnswerBattery},
    {.protocol = "ZARORED",
     .settings = Settings("d", "3," + kManagers),
     .four = Settings("d", "4," + kManagers + "," + Device(4, "a", "manager")),
     .files = {{"inf/a.inf", std::string("1,YAOXINCMD,1,2,8\r\n") + kSwitch},
               {"inf/bare.inf", kSwitch}},
     .shows = "1111111133333333....",
     .digitals = true,
     .controls = "12311111",  // those that no template has are the first manager's channels
     .addressee = [](const Frame& request) { return int{request[request[0] == 'L' ? 4 : 2]}; },
     .answer = AnswerManager,
     .operates =
         [](const Frame& request) { return request[0] != 'L' || SwitchesChannel(request); }},
});

}  // namespace
