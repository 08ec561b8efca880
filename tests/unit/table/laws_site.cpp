#include "laws.h"

namespace {

// "1R0" is answered with "1R0,T=1.0C,..." for all of its 14 analogs.
Frame AnswerInstrument(const Frame& request, int says) {
  std::string text{static_cast<char>(request[0]), 'R', '0'};
  for (int i = 0; i < 14; ++i) text += ",T=" + std::to_string(says) + ".0C";
  return Text(text + "\r\n");
}

const bool added = AddLawRows({
    {.protocol = "ZOZ305",
     .settings = "0,0,10,10,3,1,2,3,end",
     .shows = std::string(14, '1') + std::string(14, '2') + std::string(14, '3') + "..",
     .addressee = [](const Frame& request) { return request[0] - '0'; },
     .answer = AnswerInstrument},
});

}  // namespace
