// Disturbance records. Of a relay's list those are read that the gateway's folder doesn't hold;
// they are written beside the loop, with a zip copy for each cloud port that forwards the relay.
#include <unistd.h>

#include "base/log.h"
#include "base/text/format.h"
#include "base/time/xtime.h"
#include "drivers/protection/buban103/master/master.h"
#include "drivers/protection/record103.h"

namespace buban103 {
namespace {

namespace comtrade = kit::comtrade;

constexpr comtrade::Shelf kShelf{"Buban103SaveWaveFileLocal", "Buban103_copy_file",
                                 "Judge_buban103_FileName", 6000, 3000};
constexpr std::size_t kMostTried = 256;

// Port, link and common address, fault number, and the time of the fault.
std::string NameOf(const Port& port, const DEVDEF& device, const iec103::ListedRecord& entry) {
  const DAY_TIME& t = entry.time;
  return Format("W%03d_%03d_%03d_%05d_%04d%02d%02d_%02d%02d%02d",
                SioParam[port.commid].MasterPort + 1, device.m_uchLinkAddr, device.m_u8DevAddr,
                entry.fan, +t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec);
}

void Keep(Port& port, DEVDEF& device) {
  comtrade::Record record = protection::RecordOf(device.transfer.release(), false);
  record.station = device.model->station;
  record.device = std::to_string(device.m_iProvAddr);
  record.year = 1999;
  port.records.push_back({device.index, NameOf(port, device, device.record), std::move(record)});
}

void Buban103SaveWaveFileLocal(Port& port) {
  auto clouds = comtrade::CloudFolders(port.commid, port.records.front().device);
  port.writing.start([&ready = port.records.front(), clouds = std::move(clouds)](kit::Stop&) {
    const bool stored =
        comtrade::Store(kShelf, ready.name, ready.record, {.realRatio = true}, clouds);
    if (stored) DebugPrint(kShelf.copier);
    return stored;
  });
}

}  // namespace

void TakeRecordAsdu(Port& port, DEVDEF& device, const Asdu& asdu) {
  if (!device.model->recorder) return;
  if (asdu.type() == iec103::kRecordList) {
    const auto entries = iec103::RecordList(asdu, asdu.vsq() & 0x7F);
    device.listed.assign(entries.begin(), entries.end());
    device.reads = {};
    return;
  }
  const iec103::Transfer::Step step = device.transfer.take(asdu, TimeEx2());
  if (!step.answer.empty()) MakeBuban103LinkCommand(port, device, step.answer, kit::kCommand);
  if (step.end == iec103::Transfer::kComplete) Keep(port, device);
}

// A relay lists its records again after each transfer, so one that fails is left until the next
// interrogation.
bool RequestRecord(Port& port, DEVDEF& device, double now) {
  if (!device.model->recorder || device.transfer.selected() || !port.records.empty()) return false;
  const iec103::Recorder recorder{device.m_u8DevAddr, *device.model->recorder};
  if (std::exchange(device.listDue, false))
    return MakeBuban103LinkCommand(
        port, device, iec103::RecordOrder(recorder, iec103::kRequestList, 1, 0), kit::kCommand);
  while (!device.listed.empty()) {
    device.record = device.listed.front();
    device.listed.pop_front();
    const std::string name = NameOf(port, device, device.record);
    if (device.tried.size() >= kMostTried) device.tried.clear();
    if (!device.tried.insert(name).second ||
        access((comtrade::RecordFolder() + "/" + name + ".cfg").c_str(), F_OK) == 0)
      continue;
    return MakeBuban103LinkCommand(
        port, device, device.transfer.select(recorder, device.record, now), kit::kCommand);
  }
  return false;
}

// The log tells of a record that couldn't be written.
void RecordTick(Port& port, double now) {
  for (DEVDEF& device : port.m_psDev) device.transfer.expired(now);
  if (port.writing.take()) port.records.pop_front();
  if (!port.records.empty() && !port.writing.busy()) Buban103SaveWaveFileLocal(port);
}

}  // namespace buban103
