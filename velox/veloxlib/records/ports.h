// One port of the front end, serial or network, collecting or forwarding, and
// the blocks that hang off it. The layouts are shared with the libraries that
// the process loads, so order and widths are fixed.
#pragma once

#include "base/types.h"
#include "records/commands.h"
#include "records/events.h"
#include "records/points.h"

inline constexpr BYTE kPortOpen = 3;  // OpenFlag of an open port; any other value is not open

// PortType of a port's protocol block.
enum PORT_TYPE : BYTE { PORT_COLLECTING = 0, PORT_FORWARDING = 1 };

// NetType and ReceiveNetType.
enum NET_TYPE : BYTE {
  NET_NONE = 0,
  NET_UDP = 1,
  NET_TCP_SERVER = 2,  // a client is matched to its port by its address
  NET_TCP_CLIENT = 3,
  NET_MULTICAST = 4,
  NET_SERIAL = 5,
  NET_TCP_SERVER_SHARED = 6,  // clients spread over the ports of one protocol
  NET_UDP_PEER_NEXT = 7,      // the peer listens on NetPort + 1
};

// A ring of bytes. Empty when MsgCnt is 0; an emptied ring starts again at 0.
struct __attribute__((packed)) DATA_BUF {
  std::int32_t BufSize;
  std::int32_t MsgCnt;
  std::int32_t Front;
  std::int32_t Rear;
  BYTE MsgData[kRingBytes];
};
static_assert(sizeof(DATA_BUF) == 16 + kRingBytes);

// A frame waiting to leave; its bytes follow the record.
struct __attribute__((packed)) WR_DATA {
  DWORD MsgLen;
  std::int32_t PLen;  // already written
  WR_DATA* Next;
  BYTE MsgData[1];
};
static_assert(sizeof(WR_DATA) == 17);

struct __attribute__((packed)) RTUMEASUREDEF {
  std::int32_t rtu_ainum;
  std::int32_t rtu_dinum;
  std::int32_t rtu_pinum;
  std::int32_t rtu_samnum;
  std::int32_t rtu_fixnum;
  std::int32_t rtu_fixGroupnum;
  BYTE rtu_status;
  char rtu_name[256];
};
static_assert(sizeof(RTUMEASUREDEF) == 281);

struct __attribute__((packed)) SIO_PARAM_SERIAL_DEF {
  std::int32_t fds;
  DWORD Baud;
  // Bits 0-1 data bits less 5; 2-3 stop bits: 0 or 1 one, 2 two, 3 one and a half; 4-7 parity.
  BYTE CommMode;
  BYTE WorkMode;  // 0 RS-232, 1 RS-422, 2 RS-485, 3 RS-485 with terminating resistor
  BYTE IsMaskSpace;
  BYTE Tinterval;
  std::int32_t Rs485WaitCnt;
  BYTE ChipCheckOk;
  BYTE ChSelect;
  BYTE FreqSelect;
  BYTE WrRegMap[8];
  BYTE HandshakeMode;
  BYTE XonChar1;
  BYTE XonChar2;
  BYTE XoffChar1;
  BYTE XoffChar2;
};
static_assert(sizeof(SIO_PARAM_SERIAL_DEF) == 32);

inline constexpr int kDeviceTexts = 85;  // devices that can report their identity

// The protocol side of a port.
struct __attribute__((packed)) SIO_PARAM_VELOX_DEF {
  DWORD Baud;
  std::int32_t m_iRevStatus;
  std::int32_t m_iNeedRevLength;
  std::uint64_t Retry;
  std::uint64_t RetryCnt;
  double RetryTime;
  double RetryTimeCnt;
  double WaitTime;
  double WaitTimeCnt;
  BYTE ForceWaitFlag;
  double ForceWaitCnt;
  double ForceWaittime;
  BYTE EditableSettingIndex;
  BYTE ActiveSettingIndex;
  BYTE ReSendCmdFlag;
  BYTE SendCmdFlag;
  BYTE RevCmdFlag;
  BYTE LastGetCmdBuf;
  DATA_BUF PollCmd[3];  // 2 is the most urgent
  BYTE PortType;
  BYTE CheckTime;
  WORD AiNum;
  WORD DiNum;
  WORD DiNNum;
  WORD YkYtNum;
  WORD PiNum;
  WORD SamNum;
  WORD FixNum;
  WORD FixGroupNum;
  WORD AiExpNum;
  WORD DiExpNum;
  WORD AoCtrlNum;
  WORD InvertNum;
  // AI_DEF, DI_DEF ... on a collecting port, PROV_AI_PNT, PROV_DI_PNT ... on a
  // forwarding one; point/tables.h gives them their types.
  void* AiPtr;
  void* DiPtr;
  void* DiNPtr;
  void* PiPtr;
  void* SamPtr;
  void* FixPtr;
  PROV_AI_EXP* AiExpPtr;
  PROV_DI_EXP* DiExpPtr;
  std::int32_t rtu_num;
  RTUMEASUREDEF* rtumeasurePtr;
  BYTE SamChange;
  BYTE PiChange;
  BYTE DiChange;
  BYTE AiChange;
  BYTE FixChange;
  BYTE FixState;
  BOOL m_pGetDataFinishedFlag;
  BYTE m_pSameDeviceIdx;
  char* m_pStrDeviceFamily[kDeviceTexts];
  char* m_pStrDeviceModel[kDeviceTexts];
  char* m_pStrDeviceName[kDeviceTexts];
  char* m_pStrDeviceSerNum[kDeviceTexts];
  char* m_pStrDeviceVendor[kDeviceTexts];
  char* m_pStrHardWareVersion[kDeviceTexts];
  char* m_pStrSoftWareVersion[kDeviceTexts];
  PROV_SOE_DEF ProvSoeBuf;
  PROV_SOA_DEF ProvSoaBuf;
  PROV_YKYT_DEF ProvYkYtMsg;
  PROV_WRITEOPERATION_DEF ProvWriteOperationMsg;
};
static_assert(sizeof(SIO_PARAM_VELOX_DEF) == 54417);

struct __attribute__((packed)) SIO_PARAM_DEF {
  BYTE ProtocolIdx;  // row of the driver table, 0 = no driver
  BYTE ByPassFlag;
  BYTE OpenFlag;  // kPortOpen or not open
  char ProtocolName[64];
  BYTE Status;  // 1 = data received recently
  BYTE MasterPort;
  BYTE SlavePort;
  BYTE CurrentPort;
  std::int32_t SendHostPort;
  BYTE InterChannel;
  BYTE CurrentChannel;
  BYTE DoubleChannelFlag;
  BYTE YkDoubleChannelFlag;
  BYTE SelectChannelYxNum;
  std::int32_t iSelectChannelYxPointNo[10];
  std::int32_t iForceSendFlag;  // 1 always send, 2 never, else only with the send right
  double dchecktime;
  double dcheckcnt;
  BYTE NetType;
  DWORD NetPort;
  DWORD NetCommIpAddr;  // network order
  DWORD NetCommMacAddr[6];
  std::int32_t LiSock;
  std::int32_t CommSock;
  std::int32_t iNoWriteNum;
  std::int32_t iNoWriteFlag;
  std::int32_t iCreateFailCnt;
  BYTE ReceiveNetType;
  DWORD ReceiveNetPort;
  DWORD ReceiveNetCommIpAddr;
  BYTE ReceiveNetCommMacAddr[6];
  std::int32_t ReceiveLiSock;
  std::int32_t ReceiveCommSock;
  std::int32_t iReceiveNoWriteNum;
  std::int32_t iReceiveNoWriteFlag;
  DATA_BUF RecvBuf;
  WR_DATA* WriteData;
  std::int32_t iWriteDataNo;
  std::uint64_t MsgNum;
  std::uint64_t LostSyncCnt;
  std::uint64_t ErrMsgNum;
  std::uint64_t RecvCharNum;
  std::uint64_t SendCharNum;
  double dLineCommTime;
  std::uint64_t PortNoDataCnt;
  double PortRecvDataTime;
  SIO_PARAM_SERIAL_DEF* m_psSerial;
  SIO_PARAM_VELOX_DEF* m_psVelox;
  void* ExtInfo;  // the driver's own block; only the driver creates and deletes it
};
static_assert(sizeof(SIO_PARAM_DEF) == 16732);
