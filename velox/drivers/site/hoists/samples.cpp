// A forwarding port stands in for the monitors, with frames of fixed contents.
#include "drivers/site/hoists/port.h"
#include "port/portqueue.h"

namespace hoists {
namespace {

using namespace std::string_view_literals;

constexpr double kEvery = 10;  // seconds between a device's frames

struct Sample {
  BYTE address;  // the CRC is that of this address, whichever the frame leaves with
  BYTE version;
  std::string_view number;
  std::string_view sections[3];
};

// clang-format off
constexpr Sample kSamples[] = {
    {1, 0x14, "10000001", {
        // rated load and height
        "\xD0\x07" "\xDC\x05"sv,
        // load, height, speed; people; time; status
        "\x20\x03" "\x2C\x01" "\x3C\x00" "\x04" "\x14\x05\x0E\x0B\x37\x0C" "\x04"sv,
        // a run's start and end; its load and direction
        "\x14\x05\x0E\x0B\x32\x00" "\x14\x05\x0E\x0B\x37\x0C" "\x20\x03\x01\x00"sv}},
    {2, 0x2F, "20000001", {
        // reach, height, load, moment
        "\x7C\x15" "\x48\x26" "\x90\x01" "\x6C\x08"sv,
        // eight measurements; time; status
        "\x96\x00" "\x26\x00" "\xC2\x01" "\x15\x00" "\x84\x03" "\xB8\x0B" "\xA0\x0F" "\x20\x00"
        "\x14\x05\x0E\x0B\x37\x0C" "\x00"sv,
        // a lift's start and end; its load
        "\x14\x05\x0E\x0B\x32\x00" "\x14\x05\x0E\x0B\x37\x0C" "\x96\x00"sv}},
};
// clang-format on
constexpr auto kOperator = "\xCB\xBE\xBB\xFA\0\0\0\0"sv;  // 司机

int ShengjiangjiAndTajiFindDevSendQuence(Device& device, std::string_view sequence) {
  if (sequence.empty()) return PARAMCMD;
  const char letter = sequence[device.m_iSendQuenceIdx];
  device.m_iSendQuenceIdx = (device.m_iSendQuenceIdx + 1) % sequence.size();
  return letter >= 'a' && letter <= 'd' ? letter - 'a' : PARAMCMD;
}

void ProvShengjiangjiAndTajiSendAi(int commid, const Port& port, Device& device) {
  port.roll.status.show(0, true);
  const int section = ShengjiangjiAndTajiFindDevSendQuence(device, port.m_achSendQuence);
  if (section > OPCYCLCMD || device.type == Type::kOther) return;
  const Sample& sample = kSamples[static_cast<int>(device.type)];
  const kit::Bytes values = kit::BytesOf(sample.sections[section]);
  kit::Frame frame;
  frame.u8(sample.address).u8(3).u8(static_cast<BYTE>(22 + values.size()));
  frame.u8(static_cast<BYTE>(section + 1)).u8(sample.version).fill('0', 4);
  frame.bytes(kit::BytesOf(sample.number)).bytes(kit::BytesOf(kOperator)).bytes(values);
  kit::Frame sent;
  sent.u8(device.bProvDevAddr).bytes(frame.seal().all().subspan(1));
  kit::Queue(commid, kit::kAtOnce, {}, sent.all());
}

}  // namespace

void FindNextProvShengjiangjiAndTajiCommand(int commid, Port& port, double now) {
  if (!kit::IsOpen(commid) || GetFendTxdFlag() <= 0 || !CheckPollCmdBufEmpty(commid)) return;
  for (int i = 0; i < port.count(); ++i) {
    const int index = (port.curSendDevIdx + i) % port.count();
    Device& device = port.devices[index];
    if (!kit::Passed(now, device.dProvDataTime, kEvery)) continue;
    ProvShengjiangjiAndTajiSendAi(commid, port, device);
    device.dProvDataTime = now;
    port.curSendDevIdx = (index + 1) % port.count();
    return;
  }
}

}  // namespace hoists
