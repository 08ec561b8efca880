// Data that one driver produces and another takes later, past the point image: recorded
// measurements of a data logger, and the packets that the gate drivers hand to the MQTT
// port that publishes them.
//
// The rings keep their own copies. Whoever takes an entry out owns its copy and frees it
// with free(). When a ring is full the oldest entry goes; of the gate packets the whole
// oldest message goes, because the rest of it would be published as if it were complete.
#pragma once

#include "base/time/daytime.h"
#include "base/types.h"

inline constexpr int kOfflineEntries = 10000;
// Of a port's gate packets: as many as those entries hold of what a port can send. Packets from a
// cloud may be longer.
inline constexpr std::int64_t kMostOfflineBytes = std::int64_t{kOfflineEntries} * kRingBytes;

struct __attribute__((packed)) OFFLDATA_TOLVY_DEF {
  std::int32_t iPortNo;
  std::int32_t iPntNo;
  BYTE u8Type;  // 0 analog block, 1 counter block
  char* EuValueDataBuf;
  std::int32_t EuValueDataBufLen;
  WORD Year;
  BYTE Month;
  BYTE Day;
  BYTE Hour;
  BYTE Min;
  BYTE Sec;
  WORD mSec;
};
static_assert(sizeof(OFFLDATA_TOLVY_DEF) == 30);

struct OFFLINEDATA_TOLVY_DBUF {
  std::int32_t iOffNum;
  std::int32_t iFront;
  std::int32_t iRear;
  OFFLDATA_TOLVY_DEF* ptrOfflTolvydata;
};
extern OFFLINEDATA_TOLVY_DBUF offlineTolvyDataBuf;

struct __attribute__((packed)) CPSBSMZZJ_MQTT_PACKET_DEF {
  BYTE bLastFlag;  // 1: the last packet of its message
  std::int32_t iPortNo;
  std::int32_t iDataType;
  std::int32_t iSensor_device_id;
  std::int32_t iPort_id;
  char szMessageId[66];
  std::int32_t packetdatalen;  // with the terminating zero
  char* ptrCpsbSmzzjMqttPacketData;
};
static_assert(sizeof(CPSBSMZZJ_MQTT_PACKET_DEF) == 95);

struct CPSBSMZZJ_MQTT_PACKET_DBUF {
  std::int32_t iOffNum;
  std::int32_t iDataType;
  std::int32_t iFront;
  std::int32_t iRear;
  CPSBSMZZJ_MQTT_PACKET_DEF* ptrCpsbSmzzjMqttData;
};
extern CPSBSMZZJ_MQTT_PACKET_DBUF offlineCpsbSmzzjMqttPacketDataBuf[kMaxPorts];

void initOfflineTolvyDataInfo();
void SetOfflineTolvyData(int commid, DAY_TIME bOfflineTime, const void* databuf, int datalen,
                         BYTE type);
int WriteOfflineTolvyDatabuf(const OFFLDATA_TOLVY_DEF* entry);  // the count after it
int DelGetOfflineTolvyData(OFFLDATA_TOLVY_DEF* out);            // the count before, 0 when empty
int ProvHaveOfflineTolvyData();

void initCpsbSmzzjMqttPacketDataInfo(int commid);
// Into the ring of the consuming port peercommid. 1 when nothing was lost for it.
int SetOfflineCpsbSmzzjMqttPacketData(int commid, int peercommid, BYTE bLastFlag, int datatype,
                                      int sensor_device_id, int port_id, const char* messageId,
                                      const void* databuf, int datalen);
// The count after it, or -1 when something was lost. The packet's data copy passes to the
// ring in any case.
int WriteOfflineCpsbSmzzjMqttPacketDataBuf(int peercommid, const CPSBSMZZJ_MQTT_PACKET_DEF* packet);
int DelGetOfflineCpsbSmzzjMqttPacketData(int commid, CPSBSMZZJ_MQTT_PACKET_DEF* out);
int GetOfflineCpsbSmzzjMqttPacketData(int commid, CPSBSMZZJ_MQTT_PACKET_DEF* out);
// The packets of the oldest message, left in the ring; 0 while it isn't complete. The
// array has room for all that the ring holds.
int GetOfflineCpsbSmzzjMqttPacketArrayDataUntilLastFlag(int commid,
                                                        CPSBSMZZJ_MQTT_PACKET_DEF* array);
int ProvHaveOfflineCpsbSmzzjMqttPacketData(int commid);
// The packet that stands so many places behind the oldest one keeps its place, and an empty text.
void EmptyOfflineCpsbSmzzjMqttPacket(int commid, int place);
CPSBSMZZJ_MQTT_PACKET_DBUF* GetCpsbSmzzjMqttPacketDataPtr(CPSBSMZZJ_MQTT_PACKET_DBUF** pp);

// Everything above with all that it holds; for the orderly stop.
void ReleaseOfflineData();
