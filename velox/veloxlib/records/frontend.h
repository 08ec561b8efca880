// The front end's own record: its settings, its links, its run statistics.
#pragma once

#include "base/types.h"
#include "records/ports.h"

struct __attribute__((packed)) CPU_OCCUPY {
  char name[20];
  DWORD user;
  DWORD nice;
  DWORD system;
  DWORD idle;
};
static_assert(sizeof(CPU_OCCUPY) == 36);
using CPU_PACKED = CPU_OCCUPY;

struct __attribute__((packed)) MEM_PACK {
  double total;  // GiB
  double freed;
  double used_rate;  // percent
};
static_assert(sizeof(MEM_PACK) == 24);

// Entries of a session's monitor table: every port, then the three links.
inline constexpr int kWatchPorts = 171;

// One session of the configuration tool.
struct __attribute__((packed)) UDP_SET_DEF {
  BYTE bAllDebugFlag;
  BYTE bSysDebugFlag;
  BYTE bYkytDebugFlag;
  BYTE bProtocolDebugFlag;
  BYTE bSoeDataFlag;
  BYTE bSoaDataFlag;
  BYTE bYkYtFlag;
  BYTE WatchPort[kWatchPorts];
  DWORD CommIp;  // network order, 0 = free
  char clientIp[24];
  double dlocktime;
  BYTE bVersion;  // 1 = frames carry the sync head
  BYTE bSetVersionFlag;
  DATA_BUF RecvBuf;
};
static_assert(sizeof(UDP_SET_DEF) == 16624);

// One host above.
struct __attribute__((packed)) TCP_LINK_DEF {
  BYTE InitFlag;  // a connect is in progress
  BYTE InitOk;    // connected
  std::int64_t InitLinkCnt;
  char ExistFlag;
  char CommFlag;
  BYTE Status;  // 0 main host
  double dStatusTime;
  std::int32_t SocketId;
  BYTE LinkType;
  char CurLinkIdx;
  char TcpIpAddr[2][32];
  BYTE VersionFalgByte;  // bit 0: frames carry a check sum
  std::int32_t RevHostStatusMsg;
  char NetNameplateFalg;
  std::int32_t iNoWriteNum;
};
static_assert(sizeof(TCP_LINK_DEF) == 101);

// This front end and its twin.
struct __attribute__((packed)) FEND_DEF {
  char Name[48];
  std::int32_t FendIdx;  // 0 front end A, 1 front end B
  std::int32_t LinkFlag;
  std::int32_t EnableLink;
  char SetTcpIpAddr[4][32];  // A first, A second, B first, B second
  char TcpIpAddr[2][32];
  DWORD HostIpAddr[2];
  DWORD AllIpAddr[2];
  DWORD BroadCastAddr[2];
  std::int32_t LinkStatus[2];
  std::int32_t LinkCnt[2];
  std::int32_t FendExistFlag[2];
  std::int32_t FendExistCnt[2];
  std::int32_t SendTxdDataFlag[2];
  std::int32_t iPortOffset;
  std::int32_t iRunMode;  // 1: a redundant pair
  std::int32_t iPortMask;
  std::int32_t iSendAiMode;
  std::int32_t iSendPiMode;
  std::int32_t iWuFangPort;
  double dRevFendPingTime;
  double dSendPingTime;
};
static_assert(sizeof(FEND_DEF) == 356);

struct __attribute__((packed)) DEDURIZUVU_DEF {
  BYTE mqtt_local_enabled;  // management link: 0 off, 1 local broker, 2 cloud broker
  BYTE rt_logic_enabled;
  BYTE bTraditionProtocolFlag;
  BYTE bIec61850ClientProtocolFlag;
  BYTE bIec61850ServerProtocolFlag;
  BYTE bMqttUaOpcProtocolFlag;
  std::int32_t SystemTimeMode;
  std::int32_t gUdpPingReadPort;
  std::int32_t gUdpPingWritePort;
  std::int32_t Host_Socket_Port;
  WORD PortNumberUdp;
  std::int32_t SocketUdp;
  std::int32_t SocketCntUdp;
  std::int32_t iNoUdpSendNum;
  DWORD LockCommIpUdp;
  double dUdplocktime;
  std::int32_t SocketTcp;
  float fConfigKernelVersion;
  char m_szWgSn[66];
  char uptimestr[32];
  std::int32_t cpu_use;
  CPU_OCCUPY cpu_stat0;
  MEM_PACK memory;
  double disk_total;  // GiB
  double disk_available;
  double disk_used;
  double disk_use_rate;  // percent
  char route[32];
  UDP_SET_DEF TcpsetParam;
  UDP_SET_DEF UdpParam[7];  // the first six serve clients
  TCP_LINK_DEF HostLink[2];
  FEND_DEF FendMsg;
};
static_assert(sizeof(DEDURIZUVU_DEF) == 133832);
