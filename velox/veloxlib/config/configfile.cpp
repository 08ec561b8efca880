// Reading config.ini: finds each line's section and hands its items to the section's reader.
#include <algorithm>
#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/log.h"
#include "config/config.h"
#include "config/items.h"
#include "config/pointline.h"
#include "device/archive.h"
#include "device/netcard.h"
#include "point/pointimage.h"
#include "port/netport.h"
#include "port/switchover.h"
#include "records/offlinedata.h"
#include "records/state.h"

namespace {

constexpr char kConfigFile[] = "config.ini";

// The marker words, in the order in which they claim a line that holds two of them.
enum MARKER { PROTOCOL, POINT_NAMES, DEVICES, FRONT_END, PORT, POINTS, NO_MARKER };
constexpr const char* kMarkers[] = {"protocolbegin", "pidnamebegin", "rtubegin",
                                    "configbegin",   "portbegin",    "measurebegin"};

// The text after the first comma behind `text`, or null.
char* AfterComma(char* text) {
  char* comma = nullptr;
  return GetParamItem(text, &comma) ? comma + 1 : nullptr;
}

// The front end's line and a port's have numbers, addresses and short words, so a blank behind a
// comma is no part of an item.
void DropBlanks(char* text) {
  char* to = text;
  for (const char* from = text; *from != 0; ++from)
    if (*from != ' ' || (to != text && to[-1] != ',')) *to++ = *from;
  *to = 0;
}

// Every port record has its place, whatever the counts in the file add up to.
void SetPortCounts(int serial, int net) {
  MaxSerialPortNum = static_cast<WORD>(std::min(serial, kMaxPorts));
  MaxNetPortNum = static_cast<WORD>(std::min<int>(net, kMaxPorts - MaxSerialPortNum));
  MaxPortNum = static_cast<WORD>(MaxSerialPortNum + MaxNetPortNum);
}

// Serial lines may be numbered after the network ports.
int SerialPortsAmongNetworkPorts() {
  return static_cast<int>(
      std::count_if(SioParam + MaxSerialPortNum, SioParam + MaxPortNum,
                    [](const SIO_PARAM_DEF& port) { return port.m_psSerial != nullptr; }));
}

bool Listens(int commid) {
  const SIO_PARAM_DEF& port = SioParam[commid];
  return IsServer(port.NetType) && port.NetPort != 0 && port.m_psVelox != nullptr &&
         DriverOf(commid).Connections == CONNECTIONS_FRAMEWORK;
}

// Whether the first port gets each client that the second one waits for.
bool TakesClientsOf(const SIO_PARAM_DEF& first, const SIO_PARAM_DEF& second) {
  if (first.NetPort != second.NetPort) return false;
  if (first.NetType != NET_TCP_SERVER_SHARED)
    return second.NetType == first.NetType && second.NetCommIpAddr == first.NetCommIpAddr;
  return second.NetType != first.NetType || second.ProtocolIdx != first.ProtocolIdx ||
         second.m_psVelox->PortType != first.m_psVelox->PortType;
}

// Whether both wait for masters at one address.
bool HasMastersOf(const SIO_PARAM_DEF& first, const SIO_PARAM_DEF& second) {
  return !TakesClientsOf(first, second) && first.NetPort == second.NetPort &&
         first.NetType == NET_TCP_SERVER_SHARED && first.NetCommIpAddr == second.NetCommIpAddr &&
         first.m_psVelox->PortType == PORT_FORWARDING;
}

// The first port before this one that shares its TCP port in that way, or -1.
int FindSharer(int commid, bool (*shares)(const SIO_PARAM_DEF&, const SIO_PARAM_DEF&)) {
  for (int first = 0; first < commid && Listens(commid); ++first)
    if (Listens(first) && shares(SioParam[first], SioParam[commid])) return first;
  return -1;
}

void LogPortsThatCantShare() {
  for (int commid = 0; commid < MaxPortNum; ++commid) {
    const unsigned number = SioParam[commid].NetPort;
    if (const int first = FindSharer(commid, TakesClientsOf); first >= 0)
      VLOG("config.ini: commid=%d, %u is no free TCP port: port %d takes who calls there\n",
           commid + 1, number, first + 1);
    const int first = FindSharer(commid, HasMastersOf);
    if (first >= 0 && ServiceOf(first) != ServiceOf(commid))
      VLOG(
          "config.ini: commid=%d, who calls at %u may get the points and breakers of port %d, "
          "which has the same peer but other lines: give it another TCP port\n",
          commid + 1, number, first + 1);
  }
}

int CountVotes(int port, const int* points, int count) {
  return static_cast<int>(std::count_if(points, points + count, [port](int point) {
    DI_DEF di{};
    return GetPntMsg(port, point, &di, PNT_DI, PNT_ALL) && di.DiState != 0 && di.Status != 0;
  }));
}

// What a port shows and switches, and how, as its lines describe it.
struct SERVICE {
  std::string points, protocol;
};

std::string PointCounts(const SIO_PARAM_VELOX_DEF& port) {
  std::string counts;
  for (const int count :
       {port.AiNum, port.DiNum, port.PiNum, port.SamNum, port.YkYtNum, port.FixNum,
        port.FixGroupNum, port.AiExpNum, port.DiExpNum, port.AoCtrlNum, port.InvertNum})
    counts += std::to_string(count) + ',';
  return counts;
}

// Reads the sections line by line; every section belongs to the port line before it.
class ConfigFile {
 public:
  void Read(char* line) {
    ++number_;
    int marker = 0;
    char* at = nullptr;
    while (marker < NO_MARKER && (at = std::strstr(line, kMarkers[marker])) == nullptr) ++marker;
    if (marker == NO_MARKER) return LogUnknown(line);
    char* text = AfterComma(at);
    if (text == nullptr && marker == FRONT_END) return Drop("no items");
    // Without items a section still takes its place in the order.
    if (text == nullptr) text = at + std::strlen(at);

    int item = 0;
    int section = SECTION_NONE;
    switch (marker) {
      case FRONT_END:
        DropBlanks(text);
        section = SECTION_FRONT_END;
        return ReadFendHostConfigFile(text, &item, &section);
      case PORT:
        DropBlanks(text);
        return ReadPort(text);
      case DEVICES:
        if (port_ < 0) return Drop("no port before it");
        section = SECTION_DEVICES;
        return ReadRtuConfig(port_, text, &item, &section);
      default:
        break;
    }
    if (port_ < 0) return Drop("no port before it");
    if (SioParam[port_].ProtocolIdx == 0) return;  // a port without a driver has no use for it
    if (marker == POINTS) services_[port_].points += text;
    if (marker == PROTOCOL) services_[port_].protocol += text;
    if (tablesPending_) return ReadTables(marker == POINTS ? text : nullptr);
    if (marker == POINTS) return Drop("not the first after its port line");
    if (marker == PROTOCOL) return ReadProtocol(at, text);
    ReadNames(text);
  }

  // Behind the last line. A pair has its main port's points.
  void CompareServices() {
    std::map<std::string, int> first;
    for (const auto& [port, service] : services_) {
      const std::string points = services_[SioParam[port].MasterPort].points;
      SetService(port, first.try_emplace(points + '\n' + service.protocol, port).first->second);
    }
  }

 private:
  void Drop(const char* why) {
    VLOG("ReadCommonConfigInfo: line %d of %s is not read: %s\n", number_, kConfigFile, why);
  }

  // Notes may stand anywhere, but not behind a word and a comma.
  void LogUnknown(const char* line) {
    const std::string word(
        line, std::strspn(line, "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ"));
    if (!word.empty() && line[word.size()] == ',')
      Drop(("no section is named \"" + word + "\"").c_str());
  }

  // Port number, then the port's items. What the line says of the port, and not its number,
  // tells whether it is a serial line: only a network port has an address in second place.
  void ReadPort(char* text) {
    port_ = -1;
    char* items = nullptr;
    GetParamItem(text, &items);
    const std::string number(text, items != nullptr ? items : text + std::strlen(text));
    if (number.empty()) return Drop("no port number");
    const std::int64_t commid = std::int64_t{ATOI(number.c_str())} - 1;
    if (!IsPort(commid)) return Drop("no such port");
    port_ = static_cast<int>(commid);
    if (services_.contains(port_))
      VLOG("line %d of %s: port %d stands there a second time, and the first one is gone\n",
           number_, kConfigFile, port_ + 1);

    int section = HasAddress(items) ? SECTION_NETWORK_PORT : SECTION_SERIAL_PORT;
    PortCommonConfigInit(port_, section);
    if (section == SECTION_SERIAL_PORT && port_ >= MaxSerialPortNum)
      VLOG("deletedserialcount = %d\n", SerialPortsAmongNetworkPorts());
    tablesPending_ = true;
    int item = 0;
    if (items != nullptr) ReadPortParamConfig(items, port_, &item, &section);
    const SIO_PARAM_VELOX_DEF* velox = SioParam[port_].m_psVelox;
    services_[port_] = {velox != nullptr ? PointCounts(*velox) : "", ""};
  }

  static bool HasAddress(char* items) {
    char* address = items != nullptr ? AfterComma(items + 1) : nullptr;
    if (address == nullptr) return false;
    char* end = nullptr;
    GetParamItem(address, &end);
    const std::string text = end != nullptr ? std::string(address, end) : std::string(address);
    return CheckTcpIpAddr(text.c_str());
  }

  // The first section behind a port line allocates the port's points, and is read only when
  // it describes them.
  void ReadTables(char* text) {
    tablesPending_ = false;
    int marked[kPointKinds] = {};
    int kind = PortMemoryMalloc(port_, SioParam[port_].m_psVelox->PortType, marked);
    if (text == nullptr) return Drop("the port's point tables come first");
    if (kind < 0) return;
    int section = SECTION_POINTS, point = 0, node = 0, expression = 0;
    ReadPortMeasureConfig(text, port_, &kind, &section, &point, marked, &node, &expression);
  }

  void ReadNames(char* text) {
    const SIO_PARAM_VELOX_DEF& velox = *SioParam[port_].m_psVelox;
    int kind = velox.AiNum > 0 ? 0 : velox.DiNum > 0 ? 1 : 2;
    int section = SECTION_POINT_NAMES, point = 0;
    ReadPortMeasureName(text, port_, &kind, &section, &point, nullptr, nullptr, nullptr);
  }

  // The driver gets the text from its marker on, in a copy that it may cut.
  void ReadProtocol(char* marker, const char* items) {
    if (std::strchr(items, ',') == nullptr) return Drop("no items");
    if (std::strstr(items, "end") == nullptr) return Drop("no \"end\"");
    const auto read = DriverOf(port_).ReadProtocolConfig;
    if (read == nullptr) return;
    std::string copy(marker);
    read(port_, copy.data(), static_cast<int>(copy.size()));
  }

  int number_ = 0;
  int port_ = -1;
  bool tablesPending_ = false;
  std::map<int, SERVICE> services_;
};

}  // namespace

void ReadCommonConfigInfo() {
  VLOG("entry ReadCommonConfigInfo:\n");
  VLOG("MaxSerialPortNum = %d, MaxPortNum = %d\n", MaxSerialPortNum, MaxPortNum);
  const DSFILE_PTR file(DSOpenFile(kConfigFile));
  if (!file) {
    VLOG("open<%s> is failed.\n", kConfigFile);
    return;
  }
  VLOG("open<%s> is succeed.\n", kConfigFile);

  std::vector<char> line(static_cast<std::size_t>(file->m_lContentLen) + 2);
  ConfigFile config;
  while (DSfgets(line.data(), static_cast<int>(line.size()), file.get())) config.Read(line.data());

  ForEachDriverInUse(&FUNCTION_CALL::ReadGlobalConfig);
  SetPortCounts(MaxSerialPortNum + SerialPortsAmongNetworkPorts(), MaxNetPortNum);
  iGet_com_port = MaxSerialPortNum;
  SeparateLostPartners();
  config.CompareServices();
  LogPortsThatCantShare();
  LinkForwardingPoints();
  VLOG("MaxSerialPortNum = %d, MaxPortNum = %d\n", MaxSerialPortNum, MaxPortNum);
  VLOG("leave ReadCommonConfigInfo:\n");
}

void ReadPortConfigInfoInVelox(int netport) {
  VLOG("TIP_(%04d): ReadPortConfigInfoInVelox: Velox init need a few minute, waitting... \n",
       ProcessId());
  SetPortCounts(MaxSerialPortNum, std::clamp(netport, 0, kMostNetPorts));
  VLOG("ReadPortConfigInfoInVelox: MaxPortNum = %d + %d \n", MaxSerialPortNum, MaxNetPortNum);
  std::memset(SioParam, 0, sizeof SioParam);
  NetCardInit();
  FendHostConfigInit();
  DsDedurizuvu.bTraditionProtocolFlag = DsDedurizuvu.bIec61850ClientProtocolFlag =
      DsDedurizuvu.bIec61850ServerProtocolFlag = DsDedurizuvu.bMqttUaOpcProtocolFlag = 1;
  CountSetPoints = CountVotes;
  const KeepArchive once;
  ReadCommonConfigInfo();
  initOfflineTolvyDataInfo();

  for (int commid = 0; commid < MaxPortNum; ++commid) {
    const SIO_PARAM_DEF& port = SioParam[commid];
    const auto read = DriverOf(commid).ReadConfig;
    if (read != nullptr && port.ExtInfo != nullptr) read(commid);
  }
  ForEachDriverInUse(&FUNCTION_CALL::ProcessGlobalConfig);
}
