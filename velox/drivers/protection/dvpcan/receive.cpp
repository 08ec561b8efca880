// From the socket's bytes to values, states and the answers to controls.
#include <algorithm>
#include <utility>

#include "base/debugtext.h"
#include "base/time/xtime.h"
#include "driverkit/line/collector.h"
#include "driverkit/points/image.h"
#include "drivers/protection/dvpcan/dvpcan.h"
#include "drivers/protection/dvpcan/port.h"

namespace dvpcan {
namespace {

enum Type : BYTE { kAck = 0x03, kEvent = 0x08, kLogIn = 0x26, kValues = 0x48, kSettings = 0x68 };

struct Event {
  BYTE kind;
  const char* text;
  int word;  // of the device's four; -1: none
};
constexpr Event kEvents[] = {
    {0x20, "遥信预告", 1}, {0x40, "遥信事故", 1}, {0x60, "遥信变位", 1}, {0x80, "信号复归", -1},
    {0xA0, "预告报警", 3}, {0xC0, "事故报警", 2}, {0xE0, "保护投退", 2},
};

struct Acknowledgement {
  BYTE code;
  const char* text;
  int step, operation;
  int control;  // of the device's two
};
constexpr Acknowledgement kAcknowledgements[] = {
    {kSelectTrip, "遥控预跳", 1, 2, 2},  {kTrip, "遥控跳", 2, 2, 2},
    {kSelectClose, "遥控予合", 1, 1, 2}, {kClose, "遥控合", 2, 1, 2},
    {kResetTaken, "信号复归", 2, 1, 1},
};

WORD WordAt(Bytes bytes, std::size_t at) { return ByteReader(bytes.subspan(at)).u16le(); }

void CAN20ADiDataProcess(const Port& port, const Device& device, int word, WORD states) {
  for (int bit = 0; bit < 16; ++bit)
    kit::WriteState(port.commid, kStatesOfDevice * device.index + 16 * word + bit,
                    states >> bit & 1);
}

void CAN20ARTDataProcess(const Port& port, Device& device, Bytes data) {
  constexpr std::size_t kAnalogs = 23, kStatesAt = 50;
  ConsolePrint("commid=%d,iDevNo=%d,ISNO=%d,ACK=%02X %02X\n", port.commid + 1, device.index,
               device.iSNO, data[58], data[59]);
  if (data[58] != kGood || data[59] != kGood) {
    // Once in a turn: these requests go before all others, controls too.
    if (!device.askedAgain) Poll(port, device, true);
    return;
  }
  const Table& table = device.m_pAiDbInfo;
  for (std::size_t id = 0; id < kAnalogs; ++id) {
    const auto entry = std::ranges::find(table.rbegin(), table.rend(), id, &CAN20ADBINFO::m_u8Id);
    if (entry == table.rend()) continue;
    const double raw = WordAt(data, 2 * id);
    const double value = entry->m_u8FixCoff == 0 && raw != 0 ? 1e8 / raw : raw * entry->m_u8FixCoff;
    kit::WriteValue(port.commid, PNT_AI,
                    device.m_iAiBeginPntNo + static_cast<int>(table.rend() - entry) - 1,
                    static_cast<float>(value));
  }
  for (int word = 0; word < 4; ++word)
    CAN20ADiDataProcess(port, device, word, WordAt(data, kStatesAt + std::size_t{2} * word));
}

void CAN20ASoeDataProcess(const Port& port, const Device& device, Bytes frame) {
  ConsolePrint("CAN20ASoeDataProcess:iDevNo=%d\n", device.index);
  const Event* event = std::ranges::find(kEvents, frame[3], &Event::kind);
  if (event == std::end(kEvents)) return;
  ConsolePrint("CAN20ASoeDataProcess:iDevNo=%d %s\n", device.index, event->text);
  if (event->word >= 0 && frame.size() >= 7)
    CAN20ADiDataProcess(port, device, event->word, WordAt(frame, 5));
}

void CAN20AYkYtAck(Port& port, Device& device, Bytes frame) {
  ConsolePrint("CAN20AYkYtAck:iDevNo=%d\n", device.index);
  const auto* ack = std::ranges::find(kAcknowledgements, frame[3], &Acknowledgement::code);
  if (ack == std::end(kAcknowledgements)) return;
  const bool done = frame[4] == kGood;
  ConsolePrint("iDevNo=%d,%s,%02X %s\n", device.index, ack->text, frame[4],
               done ? "success" : "failed");
  if (device.acknowledgement != ack->code) return;
  device.acknowledgement = 0;
  port.controls.end(device.control, done);
}

// True after the last one.
bool Add(Segments& whole, Bytes frame) {
  constexpr int kSegments = 9;
  constexpr std::size_t kBytes = 7;
  if (frame.size() < 3 + kBytes) return false;
  if (frame[2] == 0) whole.next = 0;
  if (frame[2] != whole.next) return false;
  std::ranges::copy(frame.subspan(3, kBytes), &whole.bytes[kBytes * whole.next]);
  whole.next = (whole.next + 1) % kSegments;
  return whole.next == 0;
}

void CAN20ADataProcess(Port& port, Bytes frame) {
  port.RecvDataTime = TimeEx2();
  const int address = frame[0];
  const BYTE type = frame[1];
  const int station = type == kLogIn ? address >> 1 : (address - (address > 128 ? 128 : 1)) / 2;
  const auto device = std::ranges::find(port.m_psDevice, station, &Device::iSNO);
  if (device == port.m_psDevice.end())
    return ConsolePrint("commid=%d,iSNO=%d, not exist\n", port.commid + 1, station);
  port.status.show(device->index, true);
  if (device->index == port.iSendDevIdx) kit::Answered(port.commid);
  if (type == kAck && frame.size() >= 5)
    CAN20AYkYtAck(port, *device, frame);
  else if (type == kEvent && frame.size() >= 4)
    CAN20ASoeDataProcess(port, *device, frame);
  else if (type == kLogIn)
    ConsolePrint("commid=%d,第%d台装置登录,iSNO=%d\n", port.commid + 1, device->index + 1, station);
  else if (type == kValues && Add(device->values, frame))
    CAN20ARTDataProcess(port, *device, device->values.bytes);
  else if (type == kSettings && Add(device->settings, frame))
    CAN20AFixDataProcess(port, *device, device->settings.bytes);
}

void Hear(Port& port, BYTE byte) {
  if (port.framesLeft == 0) {
    port.framesLeft = byte;
    return WatchDataPutDispBuf(port.commid, kWatchReceived, &byte, 1);
  }
  std::vector<BYTE>& held = port.m_au8RecvBuf;
  held.push_back(byte);
  if (held.size() <= held[0]) return;
  kit::CountGoodFrame(port.commid, held);
  if (held[0] >= 2) CAN20ADataProcess(port, Bytes(held).subspan(1));
  held.clear();
  --port.framesLeft;
}

}  // namespace
}  // namespace dvpcan

void CAN20ARecvData(int commid, unsigned char* buf, int len) {
  auto* port = protection::BlockOf<dvpcan::Port>(commid);
  if (port == nullptr) return;
  dvpcan::ForgetEndedConnection(*port);
  for (int i = 0; i < len; ++i) dvpcan::Hear(*port, buf[i]);
}
