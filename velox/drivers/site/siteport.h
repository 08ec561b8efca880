// What the drivers of this field have in common: frames as they are built, queued and shown, and
// the few things that several of them ask of their port.
#pragma once

#include <algorithm>
#include <array>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/daytime.h"
#include "driverkit/block.h"
#include "driverkit/items.h"
#include "driverkit/sender.h"
#include "driverkit/values.h"
#include "driverkit/watch.h"

// The help lines of three drivers, which differ in their first and last one only.
#define SITE_DEVICE_HELP(begin, end)                                                              \
  {                                                                                               \
    begin, " 装置状态输入厂站端口号 = 0", " # 缺省值=0, <=0 装置状态不写入数据库, =1 写入数据库", \
        " 装置状态输入厂站起始点号 = 0", " # 缺省值=0, <=0 装置状态不写入数据库, =1 写入数据库",  \
        " 是否屏蔽未配置信息事件 = 0", " # 缺省值=0, <=0 不屏蔽, =1 屏蔽", " ", " 装置数量=n",    \
        " 装置1地址=1,1", end, ""                                                                 \
  }

namespace site {

using kit::Bytes;

inline constexpr int kMostDevices = 256;  // a queued command names its device in one byte

// A frame being built.
class Frame : public ByteWriter {
 public:
  Frame() : ByteWriter(room_, sizeof room_) {}
  Frame(const Frame&) = delete;
  Frame& operator=(const Frame&) = delete;

  Bytes all() const { return {data(), size()}; }
  // Closes it with the CRC of Modbus.
  Frame& seal(kit::Order order = kit::Order::kLowFirst);

 private:
  BYTE room_[272]{};
};

bool IsSealed(Bytes frame, kit::Order order = kit::Order::kLowFirst);
inline Bytes BytesOf(std::string_view text) {
  return {reinterpret_cast<const BYTE*>(text.data()), text.size()};
}
std::string Hex(Bytes bytes, const char* format = "%02X ");

// Into a poll buffer of the port, behind a tag that never leaves.
bool Queue(int commid, kit::Buffer buffer, std::initializer_list<int> tag, Bytes frame,
           WORD pause = 0);

inline void AsQueued(kit::Command& command, ByteWriter& line) { line.bytes(command.frame); }

inline bool IsOpen(int commid) { return SioParam[commid].OpenFlag == kPortOpen; }
// False on the front end that stands by, whose port then counts as silent.
bool Listens(int commid);
// The tables that the port's points are in: a pair has them at its master port.
const SIO_PARAM_VELOX_DEF& TablesOf(int commid);

// Tells the configuration tool which devices are online. A line whose devices have all gone silent
// is silent itself; on a forwarding port every device has the port's state.
template <class Device>
void ReportStates(int commid, double now, kit::StateReport& report,
                  const std::vector<Device>& devices) {
  const bool forwards = kit::Forwards(commid);
  const auto online = [&](int i) {
    return forwards ? SioParam[commid].Status != 0 : devices[i].watch.online();
  };
  const auto silent = [](const Device& d) { return d.watch.state == kit::DeviceWatch::kSilent; };
  if (report.tick(commid, now, static_cast<int>(devices.size()), online) && !forwards &&
      std::ranges::all_of(devices, silent))
    SioParam[commid].Status = 0;
}

// The item that counts the port's devices; a warning tells when they are too many.
int DeviceCount(int commid, kit::Item item);
// The item that says after how many seconds a device is offline.
double OfflineTime(kit::Item item, double whenEmpty);

// A device's template. `reader` is named on the console when the archive doesn't hold it.
std::optional<std::vector<std::string>> TemplateLines(int commid, const std::string& name,
                                                      const char* reader);

DAY_TIME LocalNow();
std::string TimeText(const DAY_TIME& time);         // 2020-05-14 11:55:12
std::string PreciseTimeText(const DAY_TIME& time);  // and .345

std::array<BYTE, 16> Md5(Bytes bytes);
unsigned Random(unsigned below);  // from the system's source: keys are made of it

}  // namespace site
