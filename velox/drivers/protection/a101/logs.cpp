// Replies that become lines of the daily logs: operations, abnormalities, fault reports and ground
// faults. The last ones fill points, too.
#include <algorithm>

#include "base/text/format.h"
#include "driverkit/points/image.h"
#include "drivers/protection/a101/port.h"
#include "drivers/protection/hosttext.h"

namespace a101 {
namespace {

std::string TextOf(const DAY_TIME& time) {
  return Format("%04d-%02d-%02d %02d:%02d:%02d.%03d", time.Year, time.Month, time.Day, time.Hour,
                time.Min, time.Sec, time.mSec);
}

void LogItem(const Reply& reply, const char* kind, Walk& walk, int firstPoint) {
  const Bytes data = reply.data();
  walk.asked = false;
  const int item = data[0] << 8 | data[1];
  std::string entry =
      Format("%s%d\t %04d-%02d-%02d %02d:%02d:%02d\t %s\t point%d\n", kind, item,
             data[2] << 8 | data[3], data[4], data[5], data[6] % 24, data[7] % 60, data[8] % 60,
             (data[9] & 0x80) != 0 ? "Close" : "Open", data[10] + firstPoint);
  // The device is asked for the same entries all day, over either line of a pair.
  if (std::string& last = walk.told[item]; last != entry) {
    last = entry;
    reply.port.storage.entry(SioParam[reply.port.commid].MasterPort, reply.device.index, kind,
                             std::move(entry));
  }
}

std::string Line(const std::string& name, const std::string& value) {
  return name + "\t=\t" + value + "\n";
}

// "base[first/second]"
struct Options {
  explicit Options(const std::string& name) : base(name.substr(0, name.find('['))) {
    for (std::size_t at = base.size(); at < name.size() && name[at] != ']' && count < 6;) {
      const std::size_t end = std::min(name.find_first_of("/]", at + 1), name.size());
      texts[count++] = name.substr(at + 1, end - at - 1);
      at = end;
    }
  }
  std::string base;
  std::array<std::string, 6> texts;
  int count = 0;
};

// `values` ends with this entry's. A time is four entries: year, seconds in two, milliseconds.
std::string WordLine(const std::string& name, const std::vector<DWORD>& values) {
  const auto has = [&](const char* part) { return name.find(part) != std::string::npos; };
  const int value = static_cast<int>(values.back());
  if (has("开始时间") || has("结束时间")) {
    if (!has("毫秒") || values.size() < 4) return {};
    const auto time = values.end() - 4;
    const auto year = static_cast<WORD>(time[0]);
    const DWORD seconds = time[1] << 16 | time[2];
    return Line(name.substr(0, name.find('-')), seconds == 0
                                                    ? Format("%04d-0-0 0:0:0.%03d", year, value)
                                                    : TextOf(TimeOf(year, seconds, value)));
  }
  if (!has("[")) return Line(name, std::to_string(value));
  const Options options(name);
  const auto& texts = options.texts;
  if (options.base == "信息数据") {
    const int detail = value >> 8;
    if ((value & 0xFF) != 0xAA) return Line(options.base, texts[1]);
    return Line(options.base,
                texts[0] + (detail >= 1 && detail <= 3 ? ": " + texts[detail + 1] : ""));
  }
  if (options.base == "母线故障类型") return Line(options.base, texts[std::min(value, 3)]);
  return value < 6 ? Line(options.base, texts[value]) : options.base + "\t=\n";
}

std::string StateLine(const std::string& name, bool state) {
  const Options options(name);
  if (options.count < 2 || name.find(']') == std::string::npos)
    return Line(name, state ? "CLOSE" : "OPEN");
  return Line(options.base, options.texts[state ? 0 : 1]);
}

}  // namespace

void A101OperationLogResponseProcess(const Reply& reply) {
  LogItem(reply, "OperationLog", reply.device.operationLog, 0);
}

void A101AbnormalLogResponseProcess(const Reply& reply) {
  LogItem(reply, "AbnormalLog", reply.device.abnormalLog, 1);
}

void A101FaultReportResponseProcess(const Reply& reply) {
  constexpr std::size_t kMostValues = 20;
  const Device& device = reply.device;
  ByteReader data(reply.data());
  const WORD number = data.u16be();
  if (number == 0)
    return ConsolePrint(
        "A101FaultReportResponseProcess: i = %d, bDevNum = %d, wFaultReportItemNo = %d\n",
        device.index, reply.devices(), number);
  const WORD year = data.u16be();
  const DWORD seconds = data.u32be();
  std::string text = device.newGeneration ? Format("Unit%d\t ", reply.unitAddress()) : "";
  text += Format("FaultReport%d\t ", number) + TextOf(TimeOf(year, seconds, data.u16be()));
  for (const char* field : {"FaultId", "AlaramId", "ExternSwitching", "FaultPhase"})
    text += Format("\t %s%d", field, data.u16be());
  text += "\n";
  for (std::size_t i = 0; i < kMostValues && data.left() >= 2; ++i)
    text += Format("\t%s=%9.2f%s", device.strAiName[i].c_str(), data.u16be() / 100.0,
                   device.strAiUnit[i].c_str());
  reply.port.storage.log("FaultReport", text + "\n");
}

void A101GroundInfoResponseProcess(const Reply& reply) {
  if (reply.device.wGroundInfoReqGroupIndex == kNoGroup) return;
  const int commid = reply.port.commid;
  ByteReader data(reply.data());
  std::vector<DWORD> values;
  std::string text;
  for (const A101DBINFO& entry : reply.device.groundInfo) {
    const std::string& type = entry.m_szDataType;
    const Bytes bytes = data.bytes(type == "DWORD" || type == "FLOAT" ? 4 : 2);
    if (!data.ok()) break;
    const auto value = static_cast<DWORD>(kit::Unsigned(bytes, kit::ByteOrder::kLowWordFirst));
    values.push_back(value);
    if (type == "FLOAT") {
      kit::WriteValue(commid, PNT_AI, entry.m_iPntNo, RealOf(bytes));
      text += Line(entry.m_szName, Format("%9.4f", double{RealOf(bytes)}));
    } else if (type == "WORD" || type == "DWORD") {
      kit::WriteRaw(commid, PNT_AI, entry.m_iPntNo, value);
      text += type == "WORD" ? WordLine(entry.m_szName, values)
                             : Line(entry.m_szName, std::to_string(static_cast<int>(value)));
    } else {
      kit::WriteState(commid, entry.m_iPntNo, value != 0);
      text += StateLine(entry.m_szName, value != 0);
    }
  }
  reply.port.storage.log("GroundInfo", protection::HostText(text) + "\n\n");
}

void A101GroundFaultStaticsResponseProcess(const Reply& reply) {
  const auto unit = reply.unit();
  if (!unit) return;
  const auto [start, points] = reply.device.sGroundFaultNumDBOrientation;
  const int share = points / static_cast<int>(reply.device.units.size());
  ByteReader data(reply.data());
  for (int i = 0; i < share && data.left() >= 4; ++i)
    kit::WriteRaw(reply.port.commid, PNT_AI, start + share * static_cast<int>(*unit) + i,
                  static_cast<DWORD>(kit::Unsigned(data.bytes(4), kit::ByteOrder::kLowWordFirst)));
  reply.askNextUnit([&](BYTE next) {
    MakeA101GeneralCommand(reply.port, reply.device, next, kReadGroundCounts);
  });
}

}  // namespace a101
