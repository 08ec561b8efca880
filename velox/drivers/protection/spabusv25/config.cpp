// The port's line of config.ini, and the relays' templates.
#include <algorithm>

#include "base/text/charset.h"
#include "base/time/xtime.h"
#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/inventory.h"
#include "drivers/protection/spabusv25/port.h"
#include "drivers/protection/spabusv25/spabusv25.h"

// The size is fixed and the empty lines count: with fewer than 14 strings the last entries would
// be null pointers.
const char* const gpStrSpaBusV25ConfigInfo[14] = {
    "*******SPABUSV25规约开始*******",
    " 模板文件名称 = ",
    "指令发送序列=atdtetdetp",
    " # a -- 遥测帧",
    " # d -- 遥信帧",
    " # e -- Soe 帧",
    " # p -- 电度帧",
    " # t -- 第二时钟对时帧",
    " # 注意：该字符串长度不能大于120字节",
    "离线重试时间=60.0",
    " # 判断装置离线到下一次检索该装置的间隔时间，单位：秒",
    "",
    "*******SPABUSV25规约结束*******",
    "",
};

namespace spabus {
namespace {

constexpr int kMostDevices = 1000;  // as many as there are addresses
constexpr int kMostCommands = 8;
constexpr int kMostSteps = 5;
constexpr int kLargest = 1 << 24;  // of a number or a count: sums of them stay integers
// In the order of their kinds.
constexpr std::string_view kCommandNames[] = {
    "模拟量查询", "开关量查询", "电度量查询", "时间同步", "SOE查询", "保护定值查询", "事件清除"};

// The name is compared as it stands and as converted from GB2312, so a template may be in either
// encoding.
bool Says(const kit::Item& item, std::string_view name) {
  return item.text == name || FromGb2312(item.text) == name;
}
// An empty item gives a zero, which ends the ranges of a command and makes Send() turn down a body
// that contains it.
char Letter(const kit::Item& item) { return item.empty() ? '\0' : item.text[0]; }
// Whatever is negative becomes -1; as the channel of a settings entry that makes the host's
// requests for it fail.
int Number(const kit::Item& item) { return std::clamp(item.number(), -1, kLargest); }

// Kind, channel, first number, count.
int SpabusGetInfoData(DBORIENTATION& points, int entry, kit::Items items) {
  const kit::Item kind = items.next();
  // Braces evaluate from left to right, so the items are taken in the order of the line. Arguments
  // in parentheses wouldn't promise that.
  const DBINFO first{kind.text.size() == 1 ? kind.text[0] : '\0', Number(items.next()),
                     Number(items.next())};
  // The count is cut to the room left in the table: 20 points from entry 95 of 100 become 5. The
  // entry must lie inside the table, or the upper limit would fall below 1.
  const int count = std::clamp(items.next().number(), 1, points.size() - entry);
  // One line stands for a run of points: first number 7 and count 3 give 7, 8 and 9. The returned
  // count tells the reader how many entries are filled.
  for (int i = 0; i < count; ++i)
    points.m_psDataInfo[entry + i] = {first.kind, first.channel, first.number + i};
  return count;
}

int SpabusGetYkInfoData(SPAYKPARAM& control, kit::Items items) {
  control.bDataType = Letter(items.next());
  control.bChannelNo = items.next().number();
  // The items follow the order of the indices that NumberFor() uses. They aren't clamped here;
  // Operate() checks number and channel before it writes.
  for (int& number : control.wDataNo) number = items.next().number();
  return 1;
}

// Its name, then ranges up to the first empty item.
int SpabusGetCmdInfoData(Model& model, int entry, kit::Items items) {
  const kit::Item name = items.next();
  // The table holds at most kMostCommands entries, though the section may announce more. A line
  // with nothing behind its name fills no entry, and 0 leaves the place to the next one.
  if (entry >= kMostCommands || name.empty() || name.last) return 0;
  SPABUSV25CODE& command = model.sCommandConfig[entry];
  for (int kind = 0; kind < std::ssize(kCommandNames); ++kind)
    if (Says(name, kCommandNames[kind])) command.kind = static_cast<Kind>(kind);
  for (Range& range : command.ranges) {
    range.kind = Letter(items.next());
    if (range.kind == 0) break;
    for (int* field : {&range.channel, &range.first, &range.count}) {
      const kit::Item item = items.next();
      if (item.empty()) return 1;
      *field = Number(item);
    }
  }
  return 1;
}

// A channel's line, and then the line of the change steps, which completes the entry.
int SpabusGetGroupInfoData(Model& model, int entry, kit::Items items) {
  if (!Says(items.next(), "定值参数修改")) {
    Range& channel = model.sFixDef[entry];
    if (const kit::Item kind = items.next()) channel.kind = Letter(kind);
    for (int* field : {&channel.channel, &channel.first, &channel.count})
      if (const kit::Item item = items.next()) *field = Number(item);
    // The entry stays open, so that the line of the steps can still follow for the same one.
    return 0;
  }
  model.steps.resize(std::clamp(items.next().number(), 0, kMostSteps));
  // The braces keep the order of the items here, too. V, 0, 150 and 1 become a step that
  // WriteSettings() sends as "WV150:1".
  for (ChangeStep& step : model.steps)
    step = {{Letter(items.next()), Number(items.next()), Number(items.next()), 1},
            Letter(items.next())};
  return 1;
}

// Fills the tables of one relay from the file named after its type. When that can't be read, the
// tables stay as they are and `missing` is set, which SpaBusV25ReadConfig() hands on with the
// inventory.
void SpabusGetDevParamFromTemplateFile(int commid, Device& device) {
  const std::string path = "inf/" + device.cDevType + ".inf";
  const double began = TimeEx2();
  const auto lines = protection::ReadLines(path);
  ConsolePrint("port%d(SpabusV25) devaddr=%d open<%s> is %s.\n", commid + 1, device.iDevAddr,
               path.c_str(), lines ? "succeed" : "failed");
  device.missing = !lines;
  if (!lines) return;
  // The three kinds of points share one line format. The block is captured by reference, so the
  // sections mustn't outlive the device; they are used up before this method returns.
  const auto points = [](std::string_view keyword, DBORIENTATION& block) {
    return protection::CountedSection{
        keyword, [&block](int size) { block.m_psDataInfo.assign(size, {}); },
        [&block](int entry, kit::Items items) { return SpabusGetInfoData(block, entry, items); }};
  };
  const protection::CountedSection sections[] = {
      points("YC", device.sAiDBOrientation),
      points("YX", device.sDiDBOrientation),
      points("YM", device.sPiDBOrientation),
      {"YK", [&](int size) { device.controls.assign(size, {}); },
       [&](int i, kit::Items items) { return SpabusGetYkInfoData(device.controls[i], items); }},
      {"CMD", [&](int size) { device.sCommandConfig.assign(std::min(size, kMostCommands), {}); },
       [&](int i, kit::Items items) { return SpabusGetCmdInfoData(device, i, items); }},
      {"SETTING", [&](int size) { device.sFixDef.assign(size, {}); },
       [&](int i, kit::Items items) { return SpabusGetGroupInfoData(device, i, items); }},
  };
  protection::ReadCounted(*lines, sections);
  ConsolePrint("port%d(SpabusV25) devaddr=%d read <%s> time %d(ms).\n", commid + 1, device.iDevAddr,
               path.c_str(), SaturatedTo<int>((TimeEx2() - began) * 1000));
}

// Numbers run on from relay to relay: behind one that starts at 16 and has 8 points, the next
// starts at 24. The relay before must have its own numbers already, so this goes through the list
// in order.
void Follow(Model& model, const Model& before) {
  for (const auto block :
       {&Model::sAiDBOrientation, &Model::sDiDBOrientation, &Model::sPiDBOrientation})
    (model.*block).m_iStartPntNo = (before.*block).m_iStartPntNo + (before.*block).size();
  model.firstControl = before.firstControl + static_cast<int>(before.controls.size());
}

}  // namespace

// Null when the template has no such command.
SPABUSV25CODE* Device::command(Kind kind) {
  const auto found = std::ranges::find(sCommandConfig, kind, &SPABUSV25CODE::kind);
  return found != sCommandConfig.end() ? &*found : nullptr;
}

}  // namespace spabus

// Each next() uses up one item, so the order of these statements is the format of the line: status
// points, sequence, rest, offline time, number of relays, and then three items for each relay.
void SpaBusV25ReadProtocolConfig(int commid, char* configbuf, int len) {
  auto* port = protection::NewBlock<spabus::Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->cycle.roll.status = kit::StatusPoints::Read(items);
  port->achSendQuence.set(items.next().cut(30));
  port->cycle.roll.rest = items.next().decimal(180);
  // A value below 5 leaves the default in place.
  if (const double offline = items.next().decimal(); offline >= 5)
    port->cycle.roll.offline = offline;
  port->psDevices.resize(std::clamp(items.next().number(), 0, spabus::kMostDevices));
  for (int index = 0; spabus::Device & device : port->psDevices) {
    device.index = index++;
    // Relays beyond the end of the line keep their defaults, but they have their index by now,
    // which other code uses to find them in the list.
    if (!items.more()) continue;
    device.iDevAddr = std::max(items.next().number(), 1);
    device.iProvAddr = items.next().number();
    // Without an address of its own towards the host, a relay goes by its address on the line.
    if (device.iProvAddr < 1) device.iProvAddr = device.iDevAddr;
    const kit::Item model = items.next();
    device.cDevType = model && model.empty() ? "REF542plus" : model.cut(30);
  }
}

void SpaBusV25ReadConfig(int commid) {
  auto* port = protection::BlockOf<spabus::Port>(commid);
  if (port == nullptr) return;
  std::vector<kit::StateShare> shares;
  std::vector<kit::Inventory> relays;
  for (spabus::Device& device : port->psDevices) {
    // The search finds at least the device itself, so the dereference holds. Only the first relay
    // of a type reads the file; the others copy its tables.
    const spabus::Device& first =
        *std::ranges::find(port->psDevices, device.cDevType, &spabus::Device::cDevType);
    if (&first == &device)
      spabus::SpabusGetDevParamFromTemplateFile(commid, device);
    else
      static_cast<spabus::Model&>(device) = static_cast<const spabus::Model&>(first);
    // Must come behind the copy, which has brought along the start numbers of the first relay of
    // that type.
    if (device.index > 0) spabus::Follow(device, port->psDevices[device.index - 1]);
    shares.push_back(
        {device.iProvAddr, device.sDiDBOrientation.m_iStartPntNo, device.sDiDBOrientation.size()});
    relays.push_back({.file = "inf/" + device.cDevType + ".inf",
                      .missing = device.missing,
                      .analogs = device.sAiDBOrientation.size(),
                      .digitals = device.sDiDBOrientation.size(),
                      .counters = device.sPiDBOrientation.size(),
                      .controls = static_cast<int>(device.controls.size())});
  }
  // Relays behind the known places are dropped, and the shares with them, so that both lists stay
  // of one length.
  const std::size_t known = kit::KnownPlaces(commid, relays);
  port->psDevices.resize(known);
  shares.resize(known);
  kit::SetStateShares(commid, std::move(shares));
  kit::LogStrayControls(commid, kit::StateSharesOf(commid), [port](int control) {
    // No lower bound is needed, because the relays come in ascending order and the first whose end
    // lies beyond the control is taken. With 8 controls each, 10 fails at the first relay (10 is
    // not below 8) and fits the second (2 is).
    for (const spabus::Device& device : port->psDevices)
      if (control - device.firstControl < std::ssize(device.controls)) return device.index;
    return -1;
  });
}

void SpaBusV25Exit(int commid) { protection::DeleteBlock<spabus::Port>(commid); }
