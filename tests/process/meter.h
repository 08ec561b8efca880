// A meter that the test moves. Ports of the protocol METER ask it "?" ten times a second, on
// the front end that may; what it says, line by line, becomes points:
//
//     ai 10000 230.5     the first 10000 analog points
//     di 3 1             the first 3 digital points; pi likewise
//     event 7 1          an event of digital point 7
//     soa 7 230.5        one of analog point 7
//
// A control is answered at once: done for odd numbers, refused for even ones.
#pragma once

#include <cstdio>
#include <string>

#include "base/time/xtime.h"
#include "point/pointimage.h"
#include "port/portqueue.h"
#include "records/drivertable.h"
#include "records/state.h"
#include "route/commands.h"

inline void HearMeter(int commid, unsigned char* buf, int len) {
  const std::string text(reinterpret_cast<char*>(buf), static_cast<std::size_t>(len));
  for (std::size_t at = 0; at < text.size(); at = text.find('\n', at) + 1) {
    char what[8] = "";
    int count = 0;
    float value = 0;
    if (std::sscanf(text.c_str() + at, "%7s %d %f", what, &count, &value) != 3) return;
    const std::string kind = what;
    if (kind == "event") {
      DI_DEF event{};
      event.Status = static_cast<BYTE>(value);
      GetLocalTimeEx(&event.SoeTime[event.Status]);
      SetPntMsg(commid, count, &event, PNT_DI, PNT_SOE_TIME);
    }
    if (kind == "soa") {
      SOA_DEF event{.fValue = value};
      GetLocalTimeEx(&event.SoaTime);
      SetPntMsg(commid, count, &event, PNT_AI, PNT_SOA_TIME);
    }
    for (int i = 0; i < count && kind != "event"; ++i) {
      AI_DEF ai{.EuValue = value};
      DI_DEF di{.DiState = 1, .Status = static_cast<BYTE>(value)};
      PI_DEF pi{.EuValue = value};
      if (kind == "ai") SetPntMsg(commid, i, &ai, PNT_AI, PNT_EU_VALUE);
      if (kind == "di") SetPntMsg(commid, i, &di, PNT_DI, PNT_STATUS);
      if (kind == "pi") SetPntMsg(commid, i, &pi, PNT_PI, PNT_EU_VALUE);
    }
    if (text.find('\n', at) == text.npos) return;
  }
}

inline void AskMeter(int commid) {
  static double asked[kMaxPorts];
  const double now = TimeEx2();
  if (GetFendTxdFlag() == 0 || (now - asked[commid] < 0.1 && now >= asked[commid])) return;
  asked[commid] = now;
  SendDataToPort(commid, "?", 1);
}

inline void SwitchMeter(int commid, unsigned char* buf, int) {
  const WORD control = static_cast<WORD>(buf[4] | buf[5] << 8);
  SendYkYtProvResponse(commid, buf[8], control, buf[9], control & 1);
}

inline constexpr FUNCTION_CALL kMeter{
    .ProtocolName = "METER", .RecvData = HearMeter, .Timer = AskMeter, .YkYtProcess = SwitchMeter};
