// From the line's bytes to the handler of each reply.
#include <algorithm>
#include <utility>

#include "base/text/text.h"
#include "base/time/xtime.h"
#include "driverkit/points/brought.h"
#include "drivers/protection/a101/a101.h"
#include "drivers/protection/a101/port.h"

namespace a101 {
namespace {

constexpr BYTE kLongWave = 0xBF;  // has a length of two bytes, and a sum for its check

struct Row {
  BYTE code;
  std::size_t least;  // bytes of the frame
  Handler* handle;
  const char* name;
  // What stands behind the name when the frame is too short, and when its device is unknown.
  const char* tooShort = " Failed:";
  const char* unknown = " Failed:";
  bool analogs = false;  // the port must have some
};

// clang-format off
constexpr Row kReplies[] = {
    {0x22, 13, A101SoeResponseProcess, "A101SoeResponseProcess"},
    {0x24, 10, A101YkYtAck, "A101YkYtAck"},
    {0x25, 10, A101YkYtAck, "A101YkYtExec"},
    {0x27, 13, A101TranslateFixResponseProcess, "A101TranslateFixResponseProcess"},
    {0x28, 10, A101ConfirmFixResponseProcess, "A101ConfirmFixResponseProcess"},
    {0x29, 13, A101ReadFixResponseProcess, "A101ReadFixResponseProcess"},
    {0x2A, 10, A101FixSectionResponseProcess, "A101FixSectionResponseProcess"},
    {0x2B, 10, A101FixSectionResponseProcess, "A101FixSectionResponseProcess"},
    {0x2C, 13, A101CoEfficientResponseProcess, "A101WriteCoEfficientResponseProcess"},
    {0x2D, 11, A101MemoryResponseProcess, "A101MemoryResponseProcess", ":", ":"},
    {0x2E, 73, A101FaultReportResponseProcess, "A101FaultReportResponseProcess", ":", ":"},
    {0x2F, 13, A101TimeResponseProcess, "A101TimeResponseProcess", ":", ":"},
    {0x32, 13, A101CoEfficientResponseProcess, "A101ReadCoEfficientResponseProcess", ":"},
    {0x35, 13, A101ConfigResponseProcess, "A101ReadConfigResponseProcess"},
    {0x36, 13, A101ConfigResponseProcess, "A101WriteConfigResponseProcess"},
    {0x3C, 13, A101DiResponseProcess, "A101DiResponseProcess"},
    {0x3D, 13, A101AiResponseProcess, "A101AiResponseProcess", " Failed:", " Failed:", true},
    {0x3E, 13, A101PiResponseProcess, "A101PiResponseProcess"},
    {0x3F, 19, A101FaultWaveResponseProcess, "A101FaultWaveResponseProcess", " failed:", " failed:"},
    {0xBF, 19, A101FaultWaveResponseProcess, "A101FaultWaveResponseProcess", " failed:", " failed:"},
    {0x42, 13, A101ChangeAiResponseProcess, "A101ChangeAiResponseProcess", " Failed:", " Failed:", true},
    {0x90, 13, A101GroundInfoResponseProcess, "A101GroundInfoResponseProcess", " Failed:", " Failed:", true},
    {0x91, 13, A101GroundFaultStaticsResponseProcess, "A101GroundFaultStaticsResponseProcess",
     " Failed:", " Failed: (pPortParam->m_psVelox->AiNum <= 0):", true},
    {0xC0, 11, A101VersionResponseProcess, "A101VersionResponseProcess", ":", ":"},
    {0xC2, 20, A101OperationLogResponseProcess, "A101OperationLogResponseProcess", ":", ":"},
    {0xC3, 20, A101AbnormalLogResponseProcess, "A101AbnormalLogResponseProcess", ":", ":"},
};
// clang-format on

Device* DeviceAt(Port& port, BYTE address) {
  const auto found = std::ranges::find(port.m_psDevice, address, &Device::bDevAddr);
  return found != port.m_psDevice.end() ? &*found : nullptr;
}

// To what was asked before.
bool IsLate(const protection::Errand& asked, const Device& device, Bytes frame) {
  if (asked.kind == kSendSettings || asked.kind == kConfirmSettings)
    return frame[2] == asked.kind + kReplyOffset && IsRepeated(device, frame);
  if (asked.control.point == 0) return false;
  if (frame[2] != asked.kind + kReplyOffset) return true;
  // The answer to a control names it.
  return frame[8] != asked.item &&
         std::ranges::any_of(device.sYkConfig, [&](const A101YKUNIT& unit) {
           return unit.m_sYkClose.m_iYkYtA101PointNo == frame[8] ||
                  unit.m_sYkOpen.m_iYkYtA101PointNo == frame[8];
         });
}

// An inspection is answered with one of these, or with what has changed: some feeders tell them all
// by the clock, and others only what has moved. Over UDP silence means nothing.
kit::BroughtPoints::Storing Brings(const Port& port, const Device& device, Bytes frame) {
  constexpr BYTE kEvents = 0x22, kChangedAnalogs = 0x42;
  constexpr BYTE kStates = 0x3C, kAnalogs = 0x3D, kCounters = 0x3E;
  const BYTE code = frame[2];
  kit::BroughtPoints& book = kit::BroughtBy(port.commid, device.index);
  if (code == kEvents) book.toldChanges(kStates);
  if (code == kChangedAnalogs) book.toldChanges(kAnalogs);
  const bool whole = code == kStates || code == kAnalogs || code == kCounters;
  return whole && SioParam[port.commid].NetType != NET_UDP ? book.told(code, frame.subspan(3))
                                                           : book.changes();
}

bool Admits(const Port& port, const Row& row, Bytes frame, bool known) {
  const int size = static_cast<int>(frame.size());
  const int devices = static_cast<int>(port.m_psDevice.size());
  const bool wave = row.handle == A101FaultWaveResponseProcess;
  if (row.analogs && port.m_psVelox->AiNum == 0)
    ConsolePrint("%s Failed: AiNum = %d\n", row.name, 0);
  else if (frame.size() < row.least)
    ConsolePrint("%s%s m_iRecvLen = %d, m_iDataLen%s = %d\n", row.name, row.tooShort, size,
                 wave ? "1" : "", wave ? frame[3] << 8 | frame[4] : frame[3]);
  else if (!known)
    ConsolePrint("%s%s i = %d, bDevNum = %d\n", row.name, row.unknown, devices, devices);
  else
    return true;
  return false;
}

void A101PortDataProcess(Port& port, Bytes frame) {
  Device* device = DeviceAt(port, frame[1]);
  protection::Errand asked;
  if (device != nullptr) {
    const bool answers = port.asked.device >= 0 &&
                         port.m_psDevice[port.asked.device].bDevAddr == frame[1] &&
                         !IsLate(port.asked, *device, frame);
    const bool awaited = port.m_psVelox->SendCmdFlag != 0 && port.m_psVelox->RevCmdFlag == 0;
    if (answers && awaited && port.asked.kind == kInspect && !AnswersInspections(*device))
      ++device->inspected;
    if (SioParam[port.commid].NetType != NET_UDP || AnswersInspections(*device)) {
      if (device->watch.online())
        port.cycle.answered(TimeEx2(), device->index, device->watch);
      else
        device->watch.hears(TimeEx2());
    }
    port.cycle.roll.status.show(device->index, true);
    if (answers) {
      asked = port.asked;
      kit::Answered(port.commid);
    }
  }
  const Row* row = std::ranges::find(kReplies, frame[2], &Row::code);
  if (row == std::end(kReplies) || !Admits(port, *row, frame, device != nullptr) || !device) return;
  const auto storing = Brings(port, *device, frame);
  row->handle({port, *device, row->name, frame, asked});
}

int LengthOf(Port& port, Bytes held) {
  if (held[0] != kMaster) return kit::Collector::kNoStart;
  if (held.size() < 5) return kit::Collector::kMore;
  const std::size_t length = held[2] == kLongWave ? (held[3] << 8 | held[4]) + 11 : held[3] + 9;
  if (DeviceAt(port, held[1]) != nullptr) return static_cast<int>(length);
  // A stranger's frame, or an 80h in noise: it must not swallow a frame of one of our devices.
  for (std::size_t at = 1; at < length && at + 1 < held.size(); ++at)
    if (held[at] == kMaster && DeviceAt(port, held[at + 1])) return kit::Collector::kNoStart;
  return held.size() < length ? kit::Collector::kMore : static_cast<int>(length);
}

kit::Collector::Verdict Accept(Port& port, Bytes frame) {
  if (port.echo.isOwn(frame)) return kit::Collector::kGood;
  const Bytes checked = frame.first(frame.size() - 1);
  const BYTE check = frame[2] == kLongWave
                         ? CalcAllDataLpc(checked.data(), static_cast<int>(checked.size()))
                         : A101CalBch(checked);
  kit::CountGoodFrame(port.commid, frame);  // the line lives either way
  if (check == frame.back()) {
    A101PortDataProcess(port, frame);
    return kit::Collector::kGood;
  }
  ConsolePrint(
      "RecvData A101CalBch Error: commid = %d, funcode = 0x%x, bchflag = 0x%02x, "
      "a101calbch = 0x%02x\n",
      port.commid + 1, frame[2], frame.back(), check);
  kit::CountBadFrame(port.commid, static_cast<int>(frame.size()));
  return kit::Collector::kBad;
}

}  // namespace

// Requests that name no unit are answered by the first.
std::optional<std::size_t> Reply::unit() const {
  const auto found = std::ranges::find(device.units, unitAddress(), &Unit::address);
  if (found != device.units.end()) return found - device.units.begin();
  if (unitAddress() == 0 || device.units.size() == 1) return 0;
  return std::nullopt;
}

bool Reply::askNextUnit(const std::function<void(BYTE address)>& ask) const {
  auto unit = std::ranges::find(device.units, unitAddress(), &Unit::address);
  if (unit == device.units.end()) {
    ConsolePrint("GetNextDevUnitAddress Failed: bCurrentDevUnitAddr = %d\n", unitAddress());
    return false;
  }
  if (unit->address != device.askedUnit) return false;
  // The same address twice would be asked for ever.
  if (++unit == device.units.end() ||
      std::ranges::find(device.units, unit->address, &Unit::address) != unit)
    return false;
  ask(unit->address);
  return true;
}

}  // namespace a101

void A101RecvData(int commid, unsigned char* buf, int len) {
  auto* port = protection::BlockOf<a101::Port>(commid);
  if (port == nullptr || !protection::Listens(commid)) return;
  port->collector.feed(
      buf, len,
      [&](kit::Bytes held) { return port->echo.length(held, a101::LengthOf(*port, held)); },
      [&](kit::Bytes frame) { return a101::Accept(*port, frame); });
}
