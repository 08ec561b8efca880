#include "drivers/gates/platform/requests.h"

#include "base/text/charset.h"
#include "base/text/format.h"
#include "drivers/gates/line.h"
#include "drivers/gates/texts.h"
#include "records/state.h"

namespace gates {
namespace {

constexpr int kUsualServerPort = 40003;

// A request without a body. All of them begin with the region.
class Query {
 public:
  Query(Port& port, const char* method, const char* suffix)
      : port_(port), line_(method + (" " + port.m_szInterfaceName) + suffix) {
    add("RegionNo", port.m_szRegionNo).add("RegionType", port.m_iRegionType);
  }

  // Only what would end the value or the line is escaped: platforms expect a time's colons.
  Query& add(const char* name, std::string_view value) {
    line_ += std::exchange(separator_, '&') + std::string(name) + "=";
    for (const char c : port_.smzzj ? value.substr(0, 62) : value)
      line_ += c <= ' ' || Contains("&#%\x7F", {&c, 1}) ? http::Escape({&c, 1}) : std::string{c};
    return *this;
  }
  Query& add(const char* name, int value) { return add(name, std::to_string(value)); }

  void queue(int index, Flavour flavour, const char* maker) {
    QueueOwn(port_, GetRequest(line_ + " HTTP/1.1", HostOf(port_, port_), flavour),
             Format("Make%sProv%sCmdDataPacket", port_.name(), maker), index);
  }

 private:
  Port& port_;
  std::string line_;
  char separator_ = '?';
};

// The ports that play gates are numbered in the order of the configuration.
int ChannelOf(const Port& port) {
  int channel = 0;
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const Port* other = PortOf(GetValidPort(i));
    if (other == nullptr || !other->smzzj || !other->forwarding || other->m_iPeerPortNo >= 1)
      continue;
    if (other->commid >= port.commid) break;
    ++channel;
  }
  return channel;
}

int ServerPortOf(const Port& port) {
  for (const Port* other : CollectorsLike(port))
    if (other->m_iPeerPortNo == port.commid)
      return static_cast<int>(SioParam[other->commid].NetPort);
  return kUsualServerPort;
}

}  // namespace

void AskForKey(Port& port, int index, Lane lane) {
  constexpr const char* kMakers[] = {"GetIncomeSecretKey", "GetOutcomeSecretKey",
                                     "GetSmzzjInPersonSecretKey", "GetSmzzjOutPersonSecretKey",
                                     "GetSmzzjInAndOutPersonSecretKey"};
  constexpr int kDirections[] = {0, 1, 0, 1, 2};
  const Gate& gate = port.gates[index];
  const Lane named = std::min(lane, kPersonExit);
  port.secret[lane].received = false;
  Query query(port, "GET", "/gsk");
  query.add("GateNo", gate.number[named]);
  if (port.m_iVersion == 1) query.add("GateDirection", kDirections[lane]);
  query.add("GateType", gate.type[named])
      .queue(index, lane < kPersonEntry ? Flavour::kPlate : Flavour::kTurnstile, kMakers[lane]);
}

void RegisterGate(Port& port, int index, Lane lane) {
  const Gate& gate = port.gates[index];
  Query query(port, "GET", "/reg");
  query.add("GateNo", gate.number[lane]).add("GateType", gate.type[lane]);
  if (port.m_iVersion == 1)
    query.add("GateDirection", lane == kPersonEntry ? 0 : 1)
        .add("GatePort", 0)
        .add("GateChannel", ChannelOf(port))
        .add("HttpServerPort", ServerPortOf(port));
  query.queue(index, Flavour::kPlate, "RegPersonGateNo");
}

void ReportGatewayStatus(Port& port, int index, Lane lane) {
  const int periods = port.m_iIOTGateStatus;
  const int level = (periods >= 3) + (periods >= 30) + (periods >= 60);
  Query query(port, port.smzzj ? "POST" : "GET", "/iotugs");
  query.add("IOTGateNo", port.m_szIOTGateNo);
  int status = level;
  if (port.smzzj) {
    const std::string& number = port.gates[index].number[lane];
    query.add("GateNo", number).add("IOTStatus", level);
    const auto reported = port.m_iGateStatus.find(number);
    status = reported == port.m_iGateStatus.end() ? 0 : reported->second;
  }
  query.add("Status", status).add("UpdateTime", port.m_szIOTGateUpdateTime);
  if (port.smzzj) query.add("Description", "status");
  query.queue(index, port.smzzj ? Flavour::kTurnstile : Flavour::kPlate, "GetIOTGateDeviceStatus");
}

void PostGateStatus(Port& port, int index, Lane lane) {
  const Gate& gate = port.gates[index];
  const std::string& time = lane < kPersonEntry ? gate.vehicle[lane].time : gate.person.time;
  Json base = Json::Object().add("GateNo", gate.number[lane]);
  if (port.smzzj)
    base.add("Status", 1).add("Description", "");
  else
    base.add("Status", "0");
  base.add("UpdateTime", time);
  const std::string signedText =
      ToUtf8(gate.number[lane] + (port.smzzj ? "1" : "0") + time + port.key[lane]);
  const std::string body =
      SignedBody(signedText.substr(0, port.smzzj ? 252 : 124), std::move(base));
  QueueOwn(port,
           PostRequest(port.m_szInterfaceName + "/ugs", HostOf(port, port), Flavour::kPlate, body),
           Format("Make%sProvPostGateDeviceStatusCmdDataPacket", port.name()), index);
}

}  // namespace gates
