#include "drivers/rail/zxesi/texts.h"

#include <cstdio>

#include "base/log.h"
#include "base/random.h"
#include "base/text/format.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/line/frame.h"
#include "driverkit/setup/items.h"

namespace zxesi {

std::string SequenceNumber(const DAY_TIME& now) {
  return Format("sn%d%02d%02d%02d%02d%02d%03d%05u", now.Year, now.Month, now.Day, now.Hour, now.Min,
                now.Sec, now.mSec, Random(100000));
}

void ZXESIDevParam(std::string_view text, ZXESIDEVDEF& device) {
  kit::Items items(text);
  items.skip(1);
  device.deviceName = items.next().cut(254);
  ConsolePrint(" read config :devicename=%s\n", device.deviceName.c_str());
}

std::string build_seqNo_data() {
  Json object = Json::Object();
  Json number = SequenceNumber(LocalNow());
  if (!object || !number) {
    DebugPrint(object ? "2." : "1.");
    return {};
  }
  std::string text = object.add("seqNo", std::move(number)).compact();
  if (text.empty()) std::fputs("Failed to print monitor.\n", stderr);
  return text;
}

}  // namespace zxesi
