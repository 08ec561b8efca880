#include "../drivers/dnp30/line.h"
#include "laws.h"

namespace {

constexpr BYTE kReset = 0xC0, kClasses = 60;
enum { kRead = 1, kSelect = 3, kOperate = 4, kDirectOperate = 5 };

// The transport byte, the application's control byte, the function, and the objects.
Frame UserData(const Frame& frame) {
  Frame data;
  for (std::size_t at = 10; at < frame.size(); at += 18)
    data.insert(data.end(), frame.begin() + at,
                frame.begin() + std::min(at + 16, frame.size() - 2));
  return data;
}

bool Operates(const Frame& request) {
  const Frame data = UserData(request);
  return data.size() > 2 && (data[2] == kOperate || data[2] == kDirectOperate);
}

// What a read names, without its number.
Frame Reads(const Frame& request) {
  const Frame data = UserData(request);
  return data.size() > 2 && data[2] == kRead ? Frame(data.begin() + 3, data.end()) : Frame{};
}

// Four analogs each, of which class 0 has the first two. Its answers bear the number of their
// request, so it says its own number only.
Frame Answer(const Frame& request, int) {
  const BYTE own = request[4];
  const Frame data = UserData(request);
  if (request[3] == kReset) return LinkFrame(0x00, 1024, own, {});
  if (data.size() < 3) return {};
  Frame response{0xC0, data[1], 0x81, 0, 0};
  if (data[2] == kRead && data[3] == kClasses)
    for (const BYTE byte : {30, 4, 0, 0, 1, +own, 0, +own, 0}) response.push_back(byte);
  else if (data[2] == kRead)
    for (const BYTE byte : {30, 2, 0, 2, 3, 1, +own, 0, 1, +own, 0}) response.push_back(byte);
  else if (data[2] >= kSelect && data[2] <= kDirectOperate)
    response.insert(response.end(), data.begin() + 3, data.end());
  return LinkFrame(0x44, 1024, own, response);
}

std::string Outstations(int count) {
  std::vector<PeerItems> peers(count);
  const char* const starts[] = {"1,1,1,1", "0,0,0,0", "5,5,5,3", "9,9,9,9"};
  for (int i = 0; i < count; ++i) {
    peers[i].address = i + 1;
    peers[i].control = "12,1,2,0,2,0,0,0";
    peers[i].starts = starts[i];
    peers[i].polls = "2,60,1,0.5,30,2,0.5";
  }
  return Settings(1024, peers, "0,0", 10);
}

const bool added = AddLawRows({
    {.protocol = "DNP3.0",
     .settings = Outstations(3),
     .four = Outstations(4),
     .shows = "11113333..",
     .controls = "11333333",
     .addressee = [](const Frame& request) { return int{request[4]}; },
     .answer = Answer,
     .asksFor = Reads,
     .operates = Operates},
});

}  // namespace
