#include "laws.h"
#include "unit/drivers/rail/frames.h"

namespace {

// Door controllers at the stations 1 to 3, with the addresses 10.0.1.1 to 10.0.1.3. Each has eight
// points, and is asked for nothing else.
std::string Controllers() {
  std::string items = "1,32,3";
  for (const char station : {'1', '2', '3'})
    items += std::string(",0,0,0,,0,") + station + ",10.0.1." + station;
  return items + ",end";
}

// Two bits for each point: 2 is on. Its only answer is the same whichever request it is for.
Frame AnswerController(const Frame& request, int) {
  const BYTE station = request[10];
  const BYTE pair = static_cast<BYTE>((station & 1) << 1 | (station & 2) << 2);
  const BYTE states = static_cast<BYTE>(pair | pair << 4);
  return WithCrc32({0xC3, 0x0E, request[2], 0, 10, 0, 1, station, states, states}, true);
}

const bool added = AddLawRows({
    {.protocol = "DOORCON",
     .settings = Controllers(),
     .shows = "111111112222222233333333....",
     .digitals = true,
     .addressee = [](const Frame& request) { return int{request[10]}; },
     .answer = AnswerController,
     .offline = 30,
     .rest = 0},
});

}  // namespace
