// Settings for the protection host: 32 words that the template explains, and writes of single ones.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "drivers/protection/dvpcan/dvpcan.h"
#include "drivers/protection/dvpcan/port.h"

namespace dvpcan {
namespace {

enum SettingKind : WORD { kWord = 0, kScaled = 1, kWithBits = 2, kLowByte = 3 };
enum RecordKind : BYTE { kNumber = 0, kSwitch = 1 };
enum HostFunction : DWORD { kResetSignals = 1, kWriteAll = 21, kWriteOne = 22, kRead = 28 };

// The word is a thousand times the cosine.
double Angle(int word) {
  for (int degrees = 5; degrees <= 45; ++degrees)
    if (word == static_cast<int>(1000 * std::cos(degrees * std::numbers::pi / 180))) return degrees;
  return word;
}

// 2.0 to 5.9, in words that rise by two, by one from 70 to 88, and by two again.
double Tenths(int word) {
  for (int tenths = 20, step = 38; tenths < 60; ++tenths, step += step >= 70 && step < 88 ? 1 : 2)
    if (word == step) return tenths / 10.0;
  return word;
}

double Scaled(const Device& device, const CAN20ADBINFO& entry, int word) {
  const int special = device.m_szDeviceTpye.find("631") != std::string::npos ? entry.m_u8Id : 0;
  if (special == 12) return word != 0 ? 1e8 / word : 0;
  return (special == 10 ? Angle(word) : special == 14 ? Tenths(word) : word) * entry.m_u8FixCoff;
}

// A device takes 0 for anything but a number, so another value can't be written.
bool CAN20AWriteSinglFixValue(const Port& port, const Device& device, Bytes request) {
  constexpr BYTE kWriteSetting = 0x66;
  DebugPrint("写定值开始");
  ByteReader data(request);
  const DWORD number = data.u32le();
  const BYTE kind = data.u8();
  data.skip(1);
  const float value = data.f32le();
  if (!data.ok() || !std::isfinite(value) || number > 0xFF) return false;
  int word = 0;
  if (kind == kNumber) {
    if (number >= device.m_pFixDbInfo.size() || device.m_pFixDbInfo[number].m_u8FixCoff == 0)
      return false;
    word = kit::WholeOf<int>(value / device.m_pFixDbInfo[number].m_u8FixCoff);
  }
  return word >= 0 && word <= 0xFFFF && (kind == kNumber || value == 0) &&
         Command(port, device, static_cast<WORD>(word), kWriteSetting, static_cast<BYTE>(number),
                 kit::kPoll, 0, {device.index, kWrite});
}

void CAN20AScadaCmdExchange(Port& port, const kit::ProtectCommand& command) {
  const auto address = static_cast<int>(command.head.uAddr);
  const auto device = std::ranges::find(port.m_psDevice, address, &Device::m_iProvAddr);
  if (device == port.m_psDevice.end())
    return ConsolePrint("commid=%d,provAddr=%d,Have not this provAddr\n", port.commid + 1, address);
  port.m_iVeloxCommid = command.link;
  ForgetEndedConnection(port);
  bool taken = kit::IsInCharge(port.commid);
  switch (command.head.uFuncCode) {
    case kResetSignals:
      taken = taken && (!port.echoMode || AskReset(port, *device));
      break;
    case kWriteAll:  // the devices have no frame for it
      break;
    case kWriteOne:
      taken = taken && CAN20AWriteSinglFixValue(port, *device, command.data);
      break;
    case kRead:
      taken = taken && Command(port, *device, 0, 0x55, 0xAA, kit::kPoll, kPause, {device->index});
      break;
    default:
      return;
  }
  MakeInteractionCmd(command.link, port.commid, taken ? PROTECT_TAKEN : PROTECT_DONE, &command.head,
                     FALSE);
}

}  // namespace

void CAN20AFixDataProcess(const Port& port, const Device& device, Bytes words) {
  if (port.m_iVeloxCommid < 0) return;
  kit::ProtectMessage list(port.commid, port.m_iVeloxCommid, device.m_iProvAddr, PROTECT_SETTINGS);
  list.head.cFixNo = 0;
  list.head.cCPUNo = 1;
  list.values(1, 1);
  const auto add = [&](RecordKind kind, double value) {
    list.body().u8(kind).f32le(static_cast<float>(value));
  };
  const Table& bits = device.m_pCtrlDbInfo;
  int firstBit = 1;
  ByteReader data(words);
  for (int id = 0; data.left() >= 2; ++id) {
    const int word = data.u16le();
    const auto entry = std::ranges::find(device.m_pFixDbInfo, id, &CAN20ADBINFO::m_u8Id);
    if (entry == device.m_pFixDbInfo.end()) continue;
    if (entry->m_u8FixType == kWord) add(kSwitch, word);
    if (entry->m_u8FixType == kLowByte) add(kSwitch, word & 0xFF);
    if (entry->m_u8FixType == kScaled) add(kNumber, Scaled(device, *entry, word));
    if (entry->m_u8FixType != kWithBits) continue;
    add(kNumber, word * double{entry->m_u8FixCoff});
    for (int bit = 0; bit < 16; ++bit, ++firstBit)
      if (std::ranges::count(bits, firstBit, &CAN20ADBINFO::m_u8Id) > 0)
        add(kSwitch, word >> bit & 1);
  }
  list.send();
  protection::SendDone(list);
}

}  // namespace dvpcan

void CAN20AVeloxCmdProcess(int commid, RTUMSG* rtumsg, BOOL) {
  auto* port = protection::BlockOf<dvpcan::Port>(commid);
  if (port == nullptr || rtumsg == nullptr) return;
  if (const kit::ProtectCommand command(*rtumsg); command)
    dvpcan::CAN20AScadaCmdExchange(*port, command);
}
