// What the drivers of this field have in common: frames as they are shown, and
// the few things that several of them ask of their port.
#pragma once

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/time/daytime.h"
#include "driverkit/devices/watch.h"
#include "driverkit/line/frame.h"
#include "driverkit/line/sender.h"
#include "driverkit/line/values.h"
#include "driverkit/setup/block.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/items.h"

// The help lines of three drivers, which differ in their first and last one only.
#define SITE_DEVICE_HELP(begin, end)                                                              \
  {                                                                                               \
    begin, " 装置状态输入厂站端口号 = 0", " # 缺省值=0, <=0 装置状态不写入数据库, =1 写入数据库", \
        " 装置状态输入厂站起始点号 = 0", " # 缺省值=0, <=0 装置状态不写入数据库, =1 写入数据库",  \
        " 是否屏蔽未配置信息事件 = 0", " # 缺省值=0, <=0 不屏蔽, =1 屏蔽", " ", " 装置数量=n",    \
        " 装置1地址=1,1", end, ""                                                                 \
  }

namespace site {

std::string Hex(kit::Bytes bytes, const char* format = "%02X ");

// False on the front end that stands by, whose port then counts as silent.
bool Listens(int commid);
// The tables that the port's points are in: a pair has them at its master port.
const SIO_PARAM_VELOX_DEF& TablesOf(int commid);

// A device's template. `reader` is named on the console when the archive doesn't hold it.
std::optional<std::vector<std::string>> TemplateLines(int commid, const std::string& name,
                                                      const char* reader);

std::string PreciseTimeText(const DAY_TIME& time);  // 2020-05-14 11:55:12.345

std::array<BYTE, 16> Md5(kit::Bytes bytes);

}  // namespace site
