#include "laws.h"
#include "unit/drivers/rail/frames.h"

namespace {

// Door controllers at the stations from 1 on, with the addresses from 10.0.1.1 on. Each has eight
// points, and is asked for nothing else.
std::string Controllers(int count) {
  std::string items = "1,32," + std::to_string(count);
  for (int station = 1; station <= count; ++station)
    items += ",0,0,0,,0," + std::to_string(station) + ",10.0.1." + std::to_string(station);
  return items + ",end";
}

// Two bits for each point: 2 is on. Its only answer is the same whichever request it is for.
Frame AnswerController(const Frame& request, int) {
  const BYTE station = request[10];
  const BYTE pair = static_cast<BYTE>((station & 1) << 1 | (station & 2) << 2);
  const BYTE states = static_cast<BYTE>(pair | pair << 4);
  return WithCrc32({0xC3, 0x0E, request[2], 0, 10, 0, 1, station, states, states}, true);
}

// A port serves one vehicle, whichever port its data sets arrive at. Here the others have none.
Frame DataSet(int device) {
  Frame message{0, 0, 0, 1, 1, 0, 'P', 'd', 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0xC8};
  message.resize(36);
  message = WithCrc32(message, false);
  message.resize(40 + 968);
  message[40 + 1] = message[40 + 3] = static_cast<BYTE>(device);
  message[40 + 78] = 4;
  message[40 + 755] = static_cast<BYTE>(device);
  return message;
}

// One service speaks for all its devices. The first point is its own state.
Frame AnswerService(const Frame&, int) {
  return Text(
      "HTTP/1.0 200 OK\r\n\r\n"
      R"({"center_state":1,"device_state":[{"deviceId":1,"state":0},{"deviceId":2,"state":1},)"
      R"({"deviceId":3,"state":0}],"rows":[]})");
}

const bool added = AddLawRows({
    {.protocol = "DOORCON",
     .settings = Controllers(3),
     .four = Controllers(4),
     .shows = "111111112222222233333333....",
     .digitals = true,
     .addressee = [](const Frame& request) { return int{request[10]}; },
     .answer = AnswerController,
     .offline = 30,
     .rest = 0},
    {.protocol = "TRDP",
     .settings = "0,0,1,2,,1,0,end",
     .shows = "11",
     .reports = {DataSet},
     .offline = 30},
    {.protocol = "ZXESI",
     .settings = ",,,,,12,,,,,2,/state,1,2,/alarms,s,end",
     .files = {{"inf/s.inf", "3,DEVICES,1,3\n"}},
     .shows = "1111....",
     .digitals = true,
     .addressee = [](const Frame&) { return 1; },
     .answer = AnswerService,
     .offline = 30},
});

}  // namespace
