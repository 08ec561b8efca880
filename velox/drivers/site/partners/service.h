// A port that serves HTTP requests for one path: what the partner's control and the QR scanners
// have in common.
#pragma once

#include <string>
#include <string_view>

#include "driverkit/line/httpline.h"
#include "drivers/site/siteport.h"

namespace partners {

inline constexpr std::size_t kLongestRequest = 2048;

struct Service {
  const char* name = "";  // the driver's, for the console
  int m_iPeerPortNo = -1;
  std::string path;
  kit::HttpLine line;
  bool ends = false;  // the caller has said all, and holds up the next one

  void end() { line.takeEnded(), ends = true; }
};

// The port's new block, with the items up to the peer port read. Null when there can be none.
Service* NewService(int commid, const char* name, kit::Items& items);
void Receive(int commid, const BYTE* buf, int len);
void Tick(int commid);

// False, after a line on the console, when a request has no peer port to go to.
bool HasPeer(int commid, const Service& service);
// The status is 200 either way: the body tells.
void Answer(int commid, std::string_view content, bool success);
void AnswerUnsupported(int commid);

}  // namespace partners
