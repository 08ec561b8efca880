// One port line: what the port is connected to, which driver serves it, and how many points
// it has. Without a front-end line before it, a port line has the older layout, which lacks
// the second analog kind and the setting groups.
#include <arpa/inet.h>

#include <algorithm>
#include <iterator>

#include "base/bytes.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "config/items.h"
#include "port/netport.h"
#include "port/serialport.h"
#include "records/state.h"

namespace {

constexpr int kProtocolItem = 11;
constexpr int kLastItem = 39;
constexpr double kClockSeconds = 180;  // between two settings of the devices' clocks
constexpr BYTE kModeEightBits = 7;     // eight data bits, one stop bit, no parity

// What a port line is read into, and what its items tell each other.
struct PORT_LINE {
  int commid;
  int next;             // index of the next item
  bool linked = false;  // the network connection being described exists
  bool alone = false;   // the master port named doesn't exist
  int votes = 0;        // voting points read
  // Why it has no connection: an item, and what is wrong with it.
  const char *unfit = nullptr, *slip = nullptr;

  SIO_PARAM_DEF& port() const { return SioParam[commid]; }
  SIO_PARAM_SERIAL_DEF& serial() const { return *SioParam[commid].m_psSerial; }
  SIO_PARAM_VELOX_DEF& velox() const { return *SioParam[commid].m_psVelox; }
};
using Apply = void (*)(PORT_LINE& line, const char* item);

// --- the mode of a serial line, in bits of CommMode

BYTE WithBits(BYTE mode, int shift, int code) {
  return static_cast<BYTE>((mode & ~(3 << shift)) | code << shift);
}
BYTE WithParity(BYTE mode, const char* item) {
  const int code = *item == 'O' || *item == 'o' ? 1 : *item == 'E' || *item == 'e' ? 2 : 0;
  return WithBits(mode, 4, code);
}
BYTE WithDataBits(BYTE mode, const char* item) {
  return WithBits(mode, 0, *item >= '5' && *item <= '7' ? *item - '5' : 3);
}
BYTE WithStopBits(BYTE mode, const char* item) {
  switch (*item != 0 ? item[std::strlen(item) - 1] : 0) {
    case '1':
      return WithBits(mode, 2, 1);
    case '2':
      return WithBits(mode, 2, 2);
    case '5':  // "1.5"
      return WithBits(mode, 2, 3);
    default:
      return mode;
  }
}

int NumberWithin(const char* item, int low, int high) {  // else 0
  const int value = ATOI(item);
  return value >= low && value <= high ? value : 0;
}

// "1113": Xon 0x11, Xoff 0x13.
void SetFlowCharacters(PORT_LINE& line, const char* item) {
  const std::string_view text(item);
  const auto byte = [&](std::size_t at) {
    char digits[3];
    SetText(digits, text.substr(std::min(at, text.size())));
    return static_cast<BYTE>(std::strtol(digits, nullptr, 16));
  };
  line.serial().XonChar1 = line.serial().XonChar2 = byte(0);
  line.serial().XoffChar1 = line.serial().XoffChar2 = byte(2);
}

// Slips are logged, and read as ever.
void LogSlip(const PORT_LINE& line, const char* item, const char* slip) {
  VLOG("ReadPortParamConfig: commid=%d, \"%s\" %s\n", line.commid + 1, item, slip);
}

void SetSpeed(PORT_LINE& line, const char* item) {
  const auto baud = line.serial().Baud = static_cast<DWORD>(ATOI(item));
  if (baud != 0 && StandardSpeed(baud) != baud) LogSlip(line, item, "is no speed of a serial line");
}

constexpr Apply kSerialItems[kProtocolItem] = {
    SetSpeed,
    [](PORT_LINE& l, const char* t) {
      if (*t != 0 && std::strchr("NnOoEe", *t) == nullptr) LogSlip(l, t, "is no parity: N, O or E");
      l.serial().CommMode = WithParity(l.serial().CommMode, t);
      l.port().NetType = NET_SERIAL;
    },
    [](PORT_LINE& l, const char* t) { l.serial().CommMode = WithDataBits(l.serial().CommMode, t); },
    [](PORT_LINE& l, const char* t) { l.serial().CommMode = WithStopBits(l.serial().CommMode, t); },
    [](PORT_LINE& l, const char* t) {
      l.serial().WorkMode = static_cast<BYTE>(NumberWithin(t, 1, 3));
    },
    [](PORT_LINE& l, const char* t) {
      l.serial().HandshakeMode = static_cast<BYTE>(NumberWithin(t, 1, 2));
    },
    SetFlowCharacters,
    [](PORT_LINE& l, const char* t) {
      if (ATOI(t) == 0) l.serial().ChSelect = 0;
    },
    [](PORT_LINE& l, const char* t) { l.serial().FreqSelect = static_cast<BYTE>(ATOI(t)); },
    [](PORT_LINE& l, const char* t) {
      if (ATOI(t) >= 1) l.serial().IsMaskSpace = 1;
    },
    [](PORT_LINE& l, const char* t) { l.serial().Tinterval = static_cast<BYTE>(ATOI(t)); },
};

// --- network ports

// A network port has no serial line to open.
BYTE ConnectionFrom(const char* item) {
  const int type = NumberWithin(item, NET_UDP, NET_UDP_PEER_NEXT);
  return type == NET_SERIAL ? BYTE{NET_NONE} : static_cast<BYTE>(type);
}

DWORD SocketNumber(const PORT_LINE& line, const char* item) {
  const bool hexadecimal = item[0] == '0' && (item[1] == 'x' || item[1] == 'X');
  char* rest;
  const long number = std::strtol(item, &rest, hexadecimal ? 16 : 10);
  if (number < 0 || number > 65535 || rest[std::strspn(rest, " ")] != 0)
    LogSlip(line, item, "is no socket number");
  return static_cast<DWORD>(ATOI(item));
}

constexpr Apply kNetworkItems[] = {
    [](PORT_LINE& l, const char* t) {
      l.port().NetPort = SocketNumber(l, t);
      l.linked = l.port().NetPort != 0;
    },
    [](PORT_LINE& l, const char* t) {
      if (!l.linked) return;
      l.port().NetCommIpAddr = inet_addr(t);
      if (l.port().NetCommIpAddr != 0) return;
      l.unfit = t, l.slip = "is no peer, the port opens nothing";
      l.port().NetPort = 0;
      l.linked = false;
    },
    [](PORT_LINE& l, const char* t) {
      if (!l.linked) return;
      VLOG("ReadPortParamConfig: commid=%d,netport type %d\n", l.commid + 1, ATOI(t));
      l.port().NetType = ConnectionFrom(t);
      if (l.port().NetType == NET_TCP_SERVER_SHARED) NameCaller(l.commid, l.port().NetCommIpAddr);
      if (l.port().NetType != NET_NONE) return;
      l.unfit = t, l.slip = "is no kind of socket";
      l.port().NetPort = l.port().NetCommIpAddr = 0;
      l.linked = false;
    },
    [](PORT_LINE& l, const char* t) {
      if (!l.linked) return;
      l.port().ReceiveNetPort = SocketNumber(l, t);
      l.linked = l.port().ReceiveNetPort != 0;
    },
    [](PORT_LINE& l, const char* t) {
      if (!l.linked) return;
      // An address that can't be read isn't 0.0.0.0: a server for any client needs none.
      l.port().ReceiveNetCommIpAddr = inet_addr(t);
      if (l.port().ReceiveNetCommIpAddr != 0) return;
      l.port().ReceiveNetPort = 0;
      l.linked = false;
    },
    [](PORT_LINE& l, const char* t) {
      l.next = kProtocolItem;  // a network port has no more items of its own
      if (!l.linked) return;
      VLOG("ReadPortParamConfig: commid=%d,second netport type %d\n", l.commid + 1, ATOI(t));
      l.port().ReceiveNetType = ConnectionFrom(t);
      if (l.port().ReceiveNetType == NET_NONE)
        l.port().ReceiveNetPort = l.port().ReceiveNetCommIpAddr = 0;
    },
};

// --- the driver

SIO_PARAM_VELOX_DEF* NewProtocolBlock() {
  auto* velox = static_cast<SIO_PARAM_VELOX_DEF*>(std::calloc(1, sizeof(SIO_PARAM_VELOX_DEF)));
  if (velox == nullptr) return nullptr;
  for (DATA_BUF& commands : velox->PollCmd) commands.BufSize = kRingBytes;
  velox->RetryTime = 1.0;
  velox->ProvYkYtMsg.m_iTimeOut = velox->ProvWriteOperationMsg.m_iTimeOut = 10;
  return velox;
}

// False when no driver bears the name: the port stays without one, and its line ends here.
bool SetDriver(PORT_LINE& line, const char* item) {
  SIO_PARAM_DEF& port = line.port();
  if (*item != 0) {
    port.ProtocolIdx = static_cast<BYTE>(GetPortProtocolIdx(item));
    SetText(port.ProtocolName, item);
    VLOG("ReadPortParamConfig: ProtocolName=%s\n", port.ProtocolName);
  }
  const bool tolvy = std::string_view(item) == "TOLVY";  // no driver of ours
  if (tolvy) tolvyconfigured = line.commid;
  if (port.ProtocolIdx == 0) {
    if (!tolvy && std::string_view(item) != "none")
      VLOG("ReadPortParamConfig: commid=%d, no driver is named \"%s\"\n", line.commid + 1, item);
    return false;
  }
  if (port.m_psVelox == nullptr) port.m_psVelox = NewProtocolBlock();
  if (port.m_psVelox == nullptr) {
    VLOG("ReadPortParamConfig: commid=%d, no memory\n", line.commid + 1);
    port.ProtocolIdx = 0;
    return false;
  }
  port.RecvBuf.BufSize = kRingBytes;
  port.ByPassFlag = port.ProtocolIdx == 1;
  max_protocol_num = std::max<int>(max_protocol_num, port.ProtocolIdx);

  const FUNCTION_CALL& driver = DriverOf(line.commid);
  if (line.unfit != nullptr && driver.Connections == CONNECTIONS_FRAMEWORK)
    LogSlip(line, line.unfit, line.slip);
  if (driver.Role == ROLE_IEC61850_SERVER) iec61850servercommid = line.commid;
  int* const end = ValidPort + iValidPortNum;
  if (std::find(ValidPort, end, line.commid) != end || iValidPortNum >= kMaxPorts) return true;
  if (driver.PortsByPlace != nullptr) driver.PortsByPlace[iValidPortNum] = line.commid;
  ValidPort[iValidPortNum++] = line.commid;
  return true;
}

// --- what the driver's port has

// The port named by an item that counts from 1, or this port when there is none such.
BYTE PartnerFrom(PORT_LINE& line, const char* item, bool* missing) {
  const std::int64_t partner = std::int64_t{ATOI(item)} - 1;
  *missing = !IsPort(partner);
  if (!*missing) return static_cast<BYTE>(partner);
  if (partner != -1)
    VLOG("ReadPortParamConfig: commid=%d, its partner \"%s\" is no port\n", line.commid + 1, item);
  return static_cast<BYTE>(line.commid);
}

void SetMasterPort(PORT_LINE& line, const char* item) {
  SIO_PARAM_DEF& port = line.port();
  if (*item != 0) port.MasterPort = PartnerFrom(line, item, &line.alone);
  port.CurrentPort = port.CurrentChannel = port.MasterPort;
}

void SetSlavePort(PORT_LINE& line, const char* item) {
  bool missing;
  if (*item != 0 && !line.alone) line.port().SlavePort = PartnerFrom(line, item, &missing);
}

void LeaveDoubleChannel(int commid) {
  SioParam[commid].DoubleChannelFlag = SioParam[commid].YkDoubleChannelFlag = 0;
  SioParam[commid].InterChannel = static_cast<BYTE>(commid);
}

void SetPartnerChannel(PORT_LINE& line, const char* item) {
  const int channel = ATOI(item);  // counts from 0, unlike the partner ports
  line.port().InterChannel = static_cast<BYTE>(channel);
  if (IsPort(channel)) return;
  VLOG("ReadPortParamConfig: commid=%d, its channel \"%s\" is no port\n", line.commid + 1, item);
  LeaveDoubleChannel(line.commid);
}

void SetVotingPoint(PORT_LINE& line, const char* item) {
  line.port().iSelectChannelYxPointNo[line.votes++] = ATOI(item);
  if (line.votes < line.port().SelectChannelYxNum) --line.next;
}

void SetTimeOut(PORT_LINE& line, const char* item) {
  const int seconds = ATOI(item);
  if (seconds <= 0) return;
  line.velox().ProvYkYtMsg.m_iTimeOut = line.velox().ProvWriteOperationMsg.m_iTimeOut = seconds;
}

void SetClockMode(PORT_LINE& line, const char* item) {
  const int mode = NumberWithin(item, 1, 3);
  if (mode != 0) line.velox().CheckTime = static_cast<BYTE>(mode);
  if (mode == 3) SetGiCheckTimeOk(1);
}

WORD Count(const char* item) { return static_cast<WORD>(ATOI(item)); }
// A setting names its group in one byte.
WORD Groups(const char* item) { return std::min<WORD>(Count(item), 255); }
WORD CountFromReal(const char* item) { return SaturatedTo<WORD>(RealOr(item, 0)); }
WORD CountFromDecimal(const char* item) {
  return static_cast<WORD>(std::strtol(item, nullptr, 10));
}
double AtLeast(const char* item, double least, double otherwise) {
  const double value = RealOr(item, 0);
  return value >= least ? value : otherwise;
}

struct PORT_ITEM {
  bool older;  // the older layout has it too
  Apply apply;
};

constexpr PORT_ITEM kDriverItems[] = {
    {true, SetMasterPort},
    {true, SetSlavePort},
    {true,
     [](PORT_LINE& l, const char* t) {
       if (*t == 0) return;
       l.port().SendHostPort =
           static_cast<std::int32_t>(std::int64_t{DsDedurizuvu.FendMsg.iPortOffset} + ATOI(t) - 1);
     }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().AiNum = Count(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().DiNum = Count(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().PiNum = Count(t); }},
    {false, [](PORT_LINE& l, const char* t) { l.velox().SamNum = Count(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().YkYtNum = Count(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().FixNum = Count(t); }},
    {false, [](PORT_LINE& l, const char* t) { l.velox().FixGroupNum = Groups(t); }},
    {true,
     [](PORT_LINE& l, const char* t) {
       l.port().DoubleChannelFlag = static_cast<BYTE>(ATOI(t));
       if (l.port().DoubleChannelFlag == 0) l.next += 4;  // the next four are left out
     }},
    {true, [](PORT_LINE& l,
              const char* t) { l.port().YkDoubleChannelFlag = static_cast<BYTE>(ATOI(t)); }},
    {true, SetPartnerChannel},
    {true,
     [](PORT_LINE& l, const char* t) {
       l.port().SelectChannelYxNum = static_cast<BYTE>(NumberWithin(t, 2, 10));
       if (l.port().SelectChannelYxNum == 0) ++l.next;
     }},
    {true, SetVotingPoint},
    {true,
     [](PORT_LINE& l, const char* t) {
       if (*t != 0) l.velox().Retry = static_cast<std::uint64_t>(ATOI(t));
     }},
    {true,
     [](PORT_LINE& l, const char* t) {
       if (*t == 0) return;
       l.velox().RetryTime = AtLeast(t, 0.02, 1.0);
       if (RealOr(t, 0) < 0.02) LogSlip(l, t, "is no time to wait for an answer");
     }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().WaitTime = AtLeast(t, 0.03, 0.03); }},
    {true,
     [](PORT_LINE& l, const char* t) {
       l.velox().PortType = ATOI(t) != 0 ? PORT_FORWARDING : PORT_COLLECTING;
       if (std::string_view(t).find_first_not_of("01 ") != std::string_view::npos)
         LogSlip(l, t, "stands where 0 or 1 belongs: does the port collect or forward?");
     }},
    {true, SetClockMode},
    {true, SetTimeOut},
    {true, [](PORT_LINE& l, const char* t) { l.port().dchecktime = AtLeast(t, 5, kClockSeconds); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().AiExpNum = CountFromReal(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().DiExpNum = CountFromReal(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().AoCtrlNum = CountFromDecimal(t); }},
    {true, [](PORT_LINE& l, const char* t) { l.velox().InvertNum = CountFromDecimal(t); }},
};

// The n-th item after the driver's name, in the layout of the file's version. Null: not read.
Apply DriverItem(int n) {
  const bool older = IsOlderLayout();
  for (const PORT_ITEM& item : kDriverItems)
    if ((!older || item.older) && n-- == 0) return item.apply;
  return nullptr;
}

// Ends what an earlier line for the same port number has set up, so that the later line
// starts from nothing: tables of the old size and a block of the old driver would
// otherwise be read by the new one.
void TakeDownPort(int commid) {
  SIO_PARAM_DEF& port = SioParam[commid];
  if (port.ExtInfo != nullptr && DriverOf(commid).ProtocolExit)
    DriverOf(commid).ProtocolExit(commid);
  FreePortTables(commid);
  std::free(port.m_psVelox);
  std::free(port.m_psSerial);
  std::memset(&port, 0, sizeof port);
  if (iec61850servercommid == commid) iec61850servercommid = -1;
  if (tolvyconfigured == commid) tolvyconfigured = -1;

  int* const end = ValidPort + iValidPortNum;
  const auto at = std::find(ValidPort, end, commid) - ValidPort;
  if (at == iValidPortNum) return;
  for (int* list : {ValidPort, modbus_apq9100commid, a101_apq9100commid})
    std::copy(list + at + 1, list + iValidPortNum, list + at);
  --iValidPortNum;
  ValidPort[iValidPortNum] = -1;
  modbus_apq9100commid[iValidPortNum] = a101_apq9100commid[iValidPortNum] = 0;
}

}  // namespace

BOOL PortCommonConfigInit(int commid, int fieldflag) {
  if (!IsPort(commid)) return TRUE;
  SIO_PARAM_DEF& port = SioParam[commid];
  if (port.m_psSerial != nullptr || port.m_psVelox != nullptr)
    VLOG("PortCommonConfigInit: commid=%d has a line already, the later one counts\n", commid + 1);
  TakeDownPort(commid);
  NameCaller(commid, 0);
  port.NetType = NET_NONE;
  port.LiSock = port.CommSock = port.ReceiveLiSock = port.ReceiveCommSock = -1;
  if (fieldflag == SECTION_SERIAL_PORT) {
    port.m_psSerial =
        static_cast<SIO_PARAM_SERIAL_DEF*>(std::calloc(1, sizeof(SIO_PARAM_SERIAL_DEF)));
    if (port.m_psSerial != nullptr) {
      port.m_psSerial->fds = -1;
      port.m_psSerial->Baud = 9600;
      port.m_psSerial->CommMode = kModeEightBits;
      port.m_psSerial->ChipCheckOk = port.m_psSerial->ChSelect = 1;
    }
  }
  port.ProtocolIdx = 0;
  port.MasterPort = port.SlavePort = port.CurrentPort = static_cast<BYTE>(commid);
  port.SendHostPort = DsDedurizuvu.FendMsg.iPortOffset + commid;
  port.iCreateFailCnt = 0;
  port.dchecktime = kClockSeconds;
  return TRUE;
}

void ReadPortParamConfig(char* ptrSour, int commid, int* infcnt, int* fieldflag) {
  if (ptrSour == nullptr || *infcnt < 0 || *infcnt > kLastItem || !IsPort(commid)) return;
  const bool serial = *fieldflag == SECTION_SERIAL_PORT;
  if (serial && SioParam[commid].m_psSerial == nullptr) return;

  PORT_LINE line{.commid = commid, .next = *infcnt};
  char* text = nullptr;
  if (!GetParamItem(ptrSour, &text)) return;
  ItemWalk items(text + 1);
  while (line.next <= kLastItem) {
    const char* item = items.Next();
    if (item == nullptr) break;
    const int index = line.next++;
    if (IsEnd(item) || (index == kProtocolItem && !SetDriver(line, item))) {
      *fieldflag = *infcnt = 0;
      return;
    }
    Apply apply = nullptr;
    if (index < kProtocolItem)
      apply = serial                                               ? kSerialItems[index]
              : index < static_cast<int>(std::size(kNetworkItems)) ? kNetworkItems[index]
                                                                   : nullptr;
    else if (index > kProtocolItem && SioParam[commid].m_psVelox != nullptr)
      apply = DriverItem(index - kProtocolItem - 1);
    if (apply != nullptr) apply(line, item);
  }
  *infcnt = line.next;
}

namespace {

// Alone in its pair, a line has none to take over when it fails.
void LogLonePair(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  if (port.MasterPort == port.SlavePort) return;
  const SIO_PARAM_DEF& partner =
      SioParam[port.MasterPort == commid ? port.SlavePort : port.MasterPort];
  const bool member = port.MasterPort == commid || port.SlavePort == commid;
  if (!member || partner.MasterPort != port.MasterPort || partner.SlavePort != port.SlavePort)
    VLOG("ReadCommonConfigInfo: commid=%d, ports %d and %d are no pair: both lines must name it\n",
         commid + 1, port.MasterPort + 1, port.SlavePort + 1);
}

}  // namespace

void SeparateLostPartners() {
  for (int i = 0; i < iValidPortNum; ++i) {
    const int commid = ValidPort[i];
    SIO_PARAM_DEF& port = SioParam[commid];
    if (!IsPort(commid))
      VLOG("ReadCommonConfigInfo: port %d is not served, the front end has %d ports\n", commid + 1,
           MaxPortNum);
    if (!IsPort(port.MasterPort) || !IsPort(port.SlavePort))
      port.MasterPort = port.SlavePort = port.CurrentPort = port.CurrentChannel =
          static_cast<BYTE>(commid);
    LogLonePair(commid);
    if (port.DoubleChannelFlag == 0) continue;
    if (!IsPort(port.InterChannel)) LeaveDoubleChannel(commid);
    // Commands change over with the channel, and back by what the other one names. Left at 0,
    // that would be the devices of the first port.
    SIO_PARAM_DEF& other = SioParam[port.InterChannel];
    if (other.DoubleChannelFlag == 0) other.InterChannel = static_cast<BYTE>(commid);
  }
}

void GetCommMode(char* str, SIO_PARAM_SERIAL_DEF* pCommParam) {
  if (pCommParam == nullptr || StringCutSpace(str) == 0) return;
  ItemWalk items(str);
  const char* item = items.Next();
  pCommParam->Baud = static_cast<DWORD>(ConvBaudRate(ATOI(item)));
  for (const auto with : {WithParity, WithDataBits, WithStopBits})
    if ((item = items.Next()) != nullptr) pCommParam->CommMode = with(pCommParam->CommMode, item);
}
