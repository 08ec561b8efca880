// Frames and texts as the peers of this field's drivers write them.
#pragma once

#include <string>
#include <vector>

#include "records/offlinedata.h"
#include "records/state.h"
#include "support/portbench.h"

// The bytes with the CRC of Modbus behind them.
inline std::string Crc(std::string_view hex, bool highFirst = false) {
  std::vector<BYTE> bytes = FromHex(hex);
  unsigned crc = 0xFFFF;
  for (const BYTE byte : bytes) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ ((crc & 1) != 0 ? 0xA001 : 0);
  }
  for (const int shift : {highFirst ? 8 : 0, highFirst ? 0 : 8})
    bytes.push_back(static_cast<BYTE>(crc >> shift));
  return ToHex(bytes.data(), bytes.size());
}

inline std::vector<BYTE> Ascii(std::string_view text) { return {text.begin(), text.end()}; }
inline std::string TextOfHex(std::string_view hex) {
  const std::vector<BYTE> bytes = FromHex(hex);
  return {bytes.begin(), bytes.end()};
}

// The next frame that leaves within that time.
inline std::string Next(PortBench& bench, int commid = 0, std::chrono::milliseconds within = 3s) {
  std::string frame = bench.sent(commid);
  for (; frame.empty() && within > 0ms; within -= 10ms) {
    bench.run(10ms);
    frame = bench.sent(commid);
  }
  return frame;
}

// The oldest packet in the port's ring, behind its kind.
inline std::string TakePacket(int commid) {
  CPSBSMZZJ_MQTT_PACKET_DEF packet{};
  if (DelGetOfflineCpsbSmzzjMqttPacketData(commid, &packet) <= 0) return "";
  std::string text = std::to_string(packet.iDataType) + " " + packet.ptrCpsbSmzzjMqttPacketData;
  std::free(packet.ptrCpsbSmzzjMqttPacketData);
  return text;
}
