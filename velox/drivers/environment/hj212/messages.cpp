// What a sound frame says. Data collectors send their values by themselves and get no answer; a
// platform's messages only show that it is there.
#include <cmath>

#include "base/debugtext.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/environment/hj212/port.h"

namespace hj212 {
namespace {

constexpr int kRealTimeData = 2011;
constexpr int kRequestAnswer = 9011;

// In the order of a device's points, whatever its template says.
constexpr std::string_view kFactors[kCollectedFactors] = {"001-Rtd",    "011-Rtd",    "B00-Rtd",
                                                          "B01-Rtd",    "w00000-Rtd", "w01001-Rtd",
                                                          "w01018-Rtd", "w21003-Rtd", "w0000x-Rtd"};

// Takes the text up to the mark, and the mark, off the front.
std::string_view Take(std::string_view& text, char mark) {
  const std::string_view front = text.substr(0, text.find(mark));
  text.remove_prefix(std::min(front.size() + 1, text.size()));
  return front;
}

struct Message {
  std::string_view mn, password;
  int command = 0;
  std::string_view data;

  explicit Message(std::string_view segment) : data(segment) {
    while (!segment.empty()) {
      if (segment.starts_with("CP=")) {
        data = segment.substr(segment.starts_with("CP=&&") ? 5 : 3);
        return;
      }
      std::string_view field = Take(segment, ';');
      const std::string_view key = Take(field, '=');
      if (key == "MN") mn = field;
      if (key == "PW") password = field;
      if (key == "CN") command = kit::Item{field, true}.number();
    }
  }
};

// The sender's mark stands behind the value. With some of them there is no reading: B the
// instrument can't be reached, D it is faulty, F it is out of operation.
bool IsReading(std::string_view behind, const std::string& key) {
  const std::string flag = "," + key.substr(0, key.find('-')) + "-Flag=";
  const std::size_t at = behind.find(flag);
  return at == behind.npos || behind.substr(at + flag.size()).find_first_of("BDF") != 0;
}

// Up to the first entry that is no value of a known factor.
void StoreGroup(int commid, const HJ212DEVDEF& device, std::string_view group) {
  ConsolePrint("num=%d\n", static_cast<int>(std::ranges::count(group, ',')) + 1);
  const std::string_view all = group;
  while (!group.empty()) {
    std::string_view entry = Take(group, ',');
    if (entry.empty() || entry == "&&") continue;
    ConsolePrint("revbuf=%s\n", std::string(entry).c_str());
    const std::string key(Take(entry, '='));
    ConsolePrint("key=%s, value=%s\n", key.c_str(), std::string(entry).c_str());
    const auto factor = static_cast<int>(std::ranges::find(kFactors, key) - kFactors);
    if (factor == kCollectedFactors) return;
    if (entry.empty() || entry == "&&") continue;
    float value = static_cast<float>(kit::Item{entry, true}.decimal());
    if (!std::isfinite(value)) value = 0;
    ConsolePrint("float=%f\n", static_cast<double>(value));
    const int point = device.points.at(factor);
    if (IsReading(all, key))
      kit::WriteValue(commid, PNT_AI, point, value);
    else
      kit::MarkInvalid(commid, PNT_AI, point, 1);
  }
}

void HJ212AiDataProcess(int commid, const HJ212DEVDEF& device, std::string_view data) {
  UdpSendDebugF(kDebugProtocol, "HJ212 port:%d  HJ212AiDataProcess start ...", commid + 1);
  while (!data.empty())
    if (const std::string_view group = Take(data, ';'); group.find(',') != group.npos)
      StoreGroup(commid, device, group);
}

}  // namespace

void HJ212PortDataProcess(int commid, HJ212PORTDEF& port, std::string_view segment) {
  UdpSendDebugF(kDebugProtocol, "HJ212 port:%d HJ212PortDataProcess start ...", commid + 1);
  const Message message(segment);
  const auto device = std::ranges::find(port.devices, message.mn, &HJ212DEVDEF::m_u8DevAddr);
  if (device == port.devices.end()) return;
  if (!device->m_u8PW.empty() && message.password.substr(0, kLongestPassword) != device->m_u8PW) {
    ConsolePrint("WARN(%04d): commid_%02d HJ212 MN=%s: wrong password.\n", ProcessId(), commid + 1,
                 device->m_u8DevAddr.c_str());
    return;
  }
  port.m_bRecvFlag = true;
  port.m_dRecvTime = TimeEx2();
  const auto i = static_cast<int>(device - port.devices.begin());
  port.roll.answered(port.m_dRecvTime, i, device->watch);
  UdpSendDebugF(kDebugProtocol, "HJ212 packtype=%d  m_bRecvFlag=%d \n", message.command, 1);
  if (message.command == kRealTimeData) {
    const auto storing = kit::BroughtBy(commid, i).told(kRealTimeData);
    HJ212AiDataProcess(commid, *device, message.data);
  } else if (message.command != kRequestAnswer) {
    DebugPrint("Erro Type !!!");
  }
}

}  // namespace hj212
