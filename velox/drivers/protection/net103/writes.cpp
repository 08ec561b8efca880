// Settings on their way down: the host's values as the data sets of writes with confirmation. A
// value has the type in which the relay has told it. Where that isn't known, or can't hold it, the
// type follows from the kind of port and from the value.
#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "drivers/protection/net103/settings.h"

namespace net103 {
namespace {

constexpr std::size_t kFullFrame = 253;  // no further set begins in a longer one
enum ITEM_TYPE : BYTE { kNumber = 0, kSwitch = 1, kText = 3 };

struct Element {
  BYTE type;
  Octets bytes;
};

std::optional<Element> Number(BYTE type, BYTE size, float value) {
  auto bytes = iec103::Encode(type, size, value);
  if (!bytes) return std::nullopt;
  return Element{type, std::move(*bytes)};
}

std::optional<Element> ElementOf(const Request& request, bool wholeGroup, DWORD entry,
                                 const kit::ProtectValue& item) {
  const NET103PORTPARAM& port = request.port;
  float value = item.value;
  if (item.type == kText) {
    const SETTING_CHOICE* choice = port.si ? ChoiceOf(item.text) : nullptr;
    if (choice == nullptr) return Element{iec103::kAscii, {item.text.begin(), item.text.end()}};
    value = static_cast<float>(choice->Txt_Value);
  }
  const auto& types = request.device.sProtectGroup.types[request.board()];
  const auto told = entry <= types.size() ? types[entry - 1] : NET103PROTECTGROUPDEF::TYPE{};
  const bool point = told.type == iec103::kDoublePoint || told.type == iec103::kSinglePoint;
  const bool real = told.type >= iec103::kUnsignedReal && told.type <= iec103::kLongReal;
  const bool integers = port.headed() && (port.si || !wholeGroup);
  if (item.type == kSwitch) {
    value = static_cast<float>(SaturatedTo<int>(value) & 1);
    if (integers && !point) value = value != 0 ? kSwitchOn : kSwitchOff;
  }
  const bool whole = value == std::trunc(value);
  // A measurand has quality bits, and its value beside them as the version has it.
  if ((real || whole) && told.type != iec103::kMeasurand)
    if (auto element = Number(told.type, told.size, value)) return element;

  if (!port.headed())  // the first two are control words
    return entry <= 2 ? Number(iec103::kUnsignedInteger, 2, std::fabs(value))
                      : Number(iec103::kReal, 4, value);
  if (item.type == kSwitch && !integers) return Number(iec103::kUnsignedInteger, 1, value);
  const bool integer =
      item.type == kSwitch || (port.si ? ChoiceOf(value) != nullptr : integers && whole);
  return Number(integer ? iec103::kInteger : iec103::kShortReal, 4, value);
}

bool MayWrite(const Request& request) {
  const int port = request.port.commid + 1, cpu = request.command.head.cCPUNo;
  if (!request.hasBoard()) {
    ConsolePrint("端口%d 间隔装置%d--CPU%d不存在保护定值!!!\n", port, request.device.index, cpu);
    return false;
  }
  NET103PROTECTGROUPDEF& boards = request.device.sProtectGroup;
  boards.iCurFixPntNo = 1;
  if (!boards.bFixInit[request.board()])
    ConsolePrint("端口%d 装置%d，CPU%d 未先读取定值!!!\n", port, request.device.index + 1, cpu);
  return boards.bFixInit[request.board()];
}

}  // namespace

std::vector<Octets> SettingWrites(const Request& request, bool wholeGroup) {
  NET103PORTPARAM& port = request.port;
  if (!MayWrite(request) || (!wholeGroup && !port.headed())) return {};
  const BYTE rii = port.si || !wholeGroup ? static_cast<BYTE>(port.wDataNo++) : 0;
  const std::size_t room = port.si ? 1024 : 256;
  const Octets empty = iec103::GenericWrite(request.device.address(), iec103::kWritePrepare, rii);

  ByteReader items(request.command.data);
  // Hosts that write a whole board may leave the number of its first setting 0.
  const DWORD first = wholeGroup ? std::max<DWORD>(items.u32le(), 1) : 1;
  std::vector<Octets> asdus;
  const auto most = static_cast<DWORD>(request.device.sProtectGroup.iFixNum[request.board()]);
  for (DWORD number = first; number <= most && items.left() != 0; ++number) {
    const DWORD entry = wholeGroup ? number : items.u32le();
    kit::ProtectValue item;
    if (!kit::ReadValue(items, item) || entry < 1 || entry > 0xFF) return {};
    const auto element = ElementOf(request, wholeGroup, entry, item);
    if (!element) return {};

    const auto fits = [&](const Octets& asdu) {
      const std::size_t used = request.head.size() + asdu.size();
      return used <= kFullFrame && used + iec103::SetWalk::kSetHead + element->bytes.size() <= room;
    };
    if (!fits(empty)) return {};
    if (asdus.empty() || !fits(asdus.back())) asdus.push_back(empty);
    iec103::AddSet(asdus.back(), request.group(), static_cast<BYTE>(entry), element->type,
                   element->bytes);
  }
  return asdus;
}

}  // namespace net103
