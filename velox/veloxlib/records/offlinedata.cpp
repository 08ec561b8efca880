#include "records/offlinedata.h"

#include <cstdlib>
#include <cstring>

#include "base/bytes.h"
#include "base/log.h"

OFFLINEDATA_TOLVY_DBUF offlineTolvyDataBuf;
CPSBSMZZJ_MQTT_PACKET_DBUF offlineCpsbSmzzjMqttPacketDataBuf[kMaxPorts];

namespace {
// By consuming port: the start of the message that is arriving had to go, so what still
// comes of it is let go too.
bool skipRest[kMaxPorts];
std::int64_t heldBytes[kMaxPorts];  // by consuming port, of the packets' texts

template <class Ring, class Entry>
void Append(Ring& ring, Entry* slots, const Entry& entry) {
  slots[ring.iRear] = entry;
  ring.iRear = (ring.iRear + 1) % kOfflineEntries;
  ++ring.iOffNum;
}

template <class Ring, class Entry>
Entry TakeOldest(Ring& ring, const Entry* slots) {
  const Entry entry = slots[ring.iFront];
  ring.iFront = (ring.iFront + 1) % kOfflineEntries;
  --ring.iOffNum;
  return entry;
}

template <class Entry>
Entry* Slots() {
  return static_cast<Entry*>(std::calloc(kOfflineEntries, sizeof(Entry)));
}

// `spare` zero bytes follow the copy.
char* CopyOf(const void* data, int length, std::size_t spare) {
  const auto size = static_cast<std::size_t>(length);
  auto* copy = static_cast<char*>(std::calloc(1, size + spare));
  if (copy != nullptr) std::memcpy(copy, data, size);
  return copy;
}

// The ring of a consuming port, when it has one.
CPSBSMZZJ_MQTT_PACKET_DBUF* RingOf(int commid) {
  if (commid < 0 || commid >= kMaxPorts) return nullptr;
  CPSBSMZZJ_MQTT_PACKET_DBUF& ring = offlineCpsbSmzzjMqttPacketDataBuf[commid];
  return ring.ptrCpsbSmzzjMqttData != nullptr ? &ring : nullptr;
}

CPSBSMZZJ_MQTT_PACKET_DEF TakePacket(int commid) {
  CPSBSMZZJ_MQTT_PACKET_DBUF& ring = offlineCpsbSmzzjMqttPacketDataBuf[commid];
  const CPSBSMZZJ_MQTT_PACKET_DEF packet = TakeOldest(ring, ring.ptrCpsbSmzzjMqttData);
  heldBytes[commid] -= packet.packetdatalen;
  return packet;
}

// False when the ring held no end of the message: it is still arriving.
bool DropOldestMessage(int commid) {
  while (offlineCpsbSmzzjMqttPacketDataBuf[commid].iOffNum > 0) {
    const CPSBSMZZJ_MQTT_PACKET_DEF packet = TakePacket(commid);
    std::free(packet.ptrCpsbSmzzjMqttPacketData);
    if (packet.bLastFlag != 0) return true;
  }
  return false;
}
}  // namespace

void initOfflineTolvyDataInfo() {
  if (offlineTolvyDataBuf.ptrOfflTolvydata != nullptr) return;
  offlineTolvyDataBuf = {0, 0, 0, Slots<OFFLDATA_TOLVY_DEF>()};
  if (offlineTolvyDataBuf.ptrOfflTolvydata == nullptr)
    DebugPrint("offlineTolvyDataBuf.ptrOfflTolvydata malloc failed!");
}

void SetOfflineTolvyData(int commid, DAY_TIME bOfflineTime, const void* databuf, int datalen,
                         BYTE type) {
  if (datalen <= 0 || databuf == nullptr) return;
  const DAY_TIME& t = bOfflineTime;
  const OFFLDATA_TOLVY_DEF entry = {commid,  0,      type,    CopyOf(databuf, datalen, 1),
                                    datalen, t.Year, t.Month, t.Day,
                                    t.Hour,  t.Min,  t.Sec,   t.mSec};
  if (entry.EuValueDataBuf != nullptr) WriteOfflineTolvyDatabuf(&entry);
}

int WriteOfflineTolvyDatabuf(const OFFLDATA_TOLVY_DEF* entry) {
  OFFLINEDATA_TOLVY_DBUF& ring = offlineTolvyDataBuf;
  if (ring.ptrOfflTolvydata == nullptr) {
    std::free(entry->EuValueDataBuf);
    return 0;
  }
  if (ring.iOffNum >= kOfflineEntries) {
    std::free(TakeOldest(ring, ring.ptrOfflTolvydata).EuValueDataBuf);
    ConsolePrint("WARN(%04d): OFFLINE TOLVY buffer data is overflow(max=%d).\n", ProcessId(),
                 kOfflineEntries);
  }
  Append(ring, ring.ptrOfflTolvydata, *entry);
  return ring.iOffNum;
}

int DelGetOfflineTolvyData(OFFLDATA_TOLVY_DEF* out) {
  const int count = ProvHaveOfflineTolvyData();
  if (count > 0) *out = TakeOldest(offlineTolvyDataBuf, offlineTolvyDataBuf.ptrOfflTolvydata);
  return count;
}

int ProvHaveOfflineTolvyData() {
  return offlineTolvyDataBuf.ptrOfflTolvydata != nullptr ? offlineTolvyDataBuf.iOffNum : 0;
}

void initCpsbSmzzjMqttPacketDataInfo(int commid) {
  if (commid < 0 || commid >= kMaxPorts || RingOf(commid) != nullptr) return;
  offlineCpsbSmzzjMqttPacketDataBuf[commid] = {0, 0, 0, 0, Slots<CPSBSMZZJ_MQTT_PACKET_DEF>()};
  if (RingOf(commid) == nullptr)
    ConsolePrint("offlineCpsbSmzzjMqttPacketDataBuf[%d].ptrCpsbSmzzjMqttData malloc failed!\n",
                 commid + 1);
}

int SetOfflineCpsbSmzzjMqttPacketData(int commid, int peercommid, BYTE bLastFlag, int datatype,
                                      int sensor_device_id, int port_id, const char* messageId,
                                      const void* databuf, int datalen) {
  if (datalen <= 0 || databuf == nullptr || commid < 0 || commid >= kMaxPorts) return 0;
  CPSBSMZZJ_MQTT_PACKET_DEF packet{};
  packet.bLastFlag = bLastFlag;
  packet.iPortNo = commid;
  packet.iDataType = datatype;
  packet.iSensor_device_id = sensor_device_id;
  packet.iPort_id = port_id;
  SetText(packet.szMessageId, messageId != nullptr ? messageId : "", 64);
  packet.packetdatalen = datalen + 1;
  packet.ptrCpsbSmzzjMqttPacketData = CopyOf(databuf, datalen, 2);
  if (packet.ptrCpsbSmzzjMqttPacketData == nullptr) return 0;
  return WriteOfflineCpsbSmzzjMqttPacketDataBuf(peercommid, &packet) > 0;
}

int WriteOfflineCpsbSmzzjMqttPacketDataBuf(int peercommid,
                                           const CPSBSMZZJ_MQTT_PACKET_DEF* packet) {
  CPSBSMZZJ_MQTT_PACKET_DBUF* ring = RingOf(peercommid);
  if (ring == nullptr) {
    std::free(packet->ptrCpsbSmzzjMqttPacketData);
    return -1;
  }
  const auto hasRoom = [&] {
    return ring->iOffNum < kOfflineEntries &&
           heldBytes[peercommid] + packet->packetdatalen <= kMostOfflineBytes;
  };
  const bool full = !skipRest[peercommid] && !hasRoom();
  if (full)
    ConsolePrint("WARN(%04d): CPSBSMZZJ PACKET buffer data is overflow(max=%d).\n", ProcessId(),
                 kOfflineEntries);
  while (!skipRest[peercommid] && !hasRoom()) skipRest[peercommid] = !DropOldestMessage(peercommid);
  if (skipRest[peercommid]) {
    std::free(packet->ptrCpsbSmzzjMqttPacketData);
    skipRest[peercommid] = packet->bLastFlag == 0;
    return -1;
  }
  Append(*ring, ring->ptrCpsbSmzzjMqttData, *packet);
  heldBytes[peercommid] += packet->packetdatalen;
  return full ? -1 : ring->iOffNum;
}

int DelGetOfflineCpsbSmzzjMqttPacketData(int commid, CPSBSMZZJ_MQTT_PACKET_DEF* out) {
  const int count = ProvHaveOfflineCpsbSmzzjMqttPacketData(commid);
  if (count > 0) *out = TakePacket(commid);
  return count;
}

int GetOfflineCpsbSmzzjMqttPacketData(int commid, CPSBSMZZJ_MQTT_PACKET_DEF* out) {
  const int count = ProvHaveOfflineCpsbSmzzjMqttPacketData(commid);
  if (count > 0) {
    const CPSBSMZZJ_MQTT_PACKET_DBUF& ring = *RingOf(commid);
    *out = ring.ptrCpsbSmzzjMqttData[ring.iFront];
  }
  return count;
}

int GetOfflineCpsbSmzzjMqttPacketArrayDataUntilLastFlag(int commid,
                                                        CPSBSMZZJ_MQTT_PACKET_DEF* array) {
  const int held = ProvHaveOfflineCpsbSmzzjMqttPacketData(commid);
  for (int i = 0; i < held; ++i) {
    const CPSBSMZZJ_MQTT_PACKET_DBUF& ring = *RingOf(commid);
    array[i] = ring.ptrCpsbSmzzjMqttData[(ring.iFront + i) % kOfflineEntries];
    if (array[i].bLastFlag != 0) return i + 1;
  }
  return 0;
}

int ProvHaveOfflineCpsbSmzzjMqttPacketData(int commid) {
  const CPSBSMZZJ_MQTT_PACKET_DBUF* ring = RingOf(commid);
  return ring != nullptr ? ring->iOffNum : 0;
}

void EmptyOfflineCpsbSmzzjMqttPacket(int commid, int place) {
  if (place < 0 || place >= ProvHaveOfflineCpsbSmzzjMqttPacketData(commid)) return;
  const CPSBSMZZJ_MQTT_PACKET_DBUF& ring = *RingOf(commid);
  CPSBSMZZJ_MQTT_PACKET_DEF& packet =
      ring.ptrCpsbSmzzjMqttData[(ring.iFront + place) % kOfflineEntries];
  char* empty = CopyOf("", 0, 2);
  if (empty == nullptr) return;
  std::free(packet.ptrCpsbSmzzjMqttPacketData);
  packet.ptrCpsbSmzzjMqttPacketData = empty;
  heldBytes[commid] -= packet.packetdatalen - 1;
  packet.packetdatalen = 1;
}

CPSBSMZZJ_MQTT_PACKET_DBUF* GetCpsbSmzzjMqttPacketDataPtr(CPSBSMZZJ_MQTT_PACKET_DBUF** pp) {
  if (pp != nullptr) *pp = offlineCpsbSmzzjMqttPacketDataBuf;
  return offlineCpsbSmzzjMqttPacketDataBuf;
}

void ReleaseOfflineData() {
  OFFLDATA_TOLVY_DEF block;
  while (DelGetOfflineTolvyData(&block) > 0) std::free(block.EuValueDataBuf);
  std::free(offlineTolvyDataBuf.ptrOfflTolvydata);
  offlineTolvyDataBuf = {};
  for (int commid = 0; commid < kMaxPorts; ++commid) {
    CPSBSMZZJ_MQTT_PACKET_DBUF& ring = offlineCpsbSmzzjMqttPacketDataBuf[commid];
    while (ring.iOffNum > 0) DropOldestMessage(commid);
    std::free(ring.ptrCpsbSmzzjMqttData);
    ring = {};
    skipRest[commid] = false;
    heldBytes[commid] = 0;
  }
}
