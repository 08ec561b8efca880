#include "drivers/gates/terminal/registry.h"

#include <arpa/inet.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>

#include "base/file.h"
#include "base/log.h"
#include "base/paths.h"
#include "base/text/format.h"
#include "driverkit/jobs/worker.h"
#include "driverkit/messages/packets.h"
#include "driverkit/setup/items.h"
#include "drivers/gates/line.h"
#include "drivers/gates/terminal/answers.h"
#include "drivers/gates/terminal/history.h"
#include "drivers/gates/texts.h"
#include "port/netsocket.h"
#include "records/state.h"

namespace gates {
namespace {

constexpr int kUsualServerPort = 39854;      // of lines that are older than that field
constexpr std::size_t kLongestGateNo = 128;  // with it, a line of either file has at most 255 bytes

std::vector<REG_PARAM_CTRL> reg_gate_list;

// What a request says of its gate. What it doesn't say stays as it is.
struct Claim {
  std::string gateNo;
  int type = 0;
  const Port* at = nullptr;  // none: a record tells no entrance
  std::optional<int> direction, port, channel, serverPort;
};

// The cloud that has the gates of a port; -1 when a platform has them, or nobody.
int CloudOf(const Port* port) {
  return port != nullptr && RunsMqtt(port->m_iPeerPortNo) ? port->m_iPeerPortNo : -1;
}

// Whose gate it is: entrances may have the same numbers, and each cloud opens and hears its own.
// One that no cloud commands may be a platform's, too.
bool IsGateAt(const Port* port, const REG_PARAM_CTRL& gate) {
  const int cloud = CloudOf(PortOf(gate.commid));
  return port == nullptr || cloud < 0 || cloud == CloudOf(port) ||
         (CloudOf(port) < 0 && gate.HttpServerIp == 0);
}

bool IsTcpPort(int number) { return number > 0 && number <= 0xFFFF; }

std::string ListPath(const char* kind) { return FilePath(Format(paths::kGateList, kind)); }

// A file of the list. It is written beside the loop, for a sync to flash takes long, and terminals
// register as often as they like. Of the changes that come meanwhile the last one counts.
class ListFile {
 public:
  explicit ListFile(const char* kind) : kind_(kind) {}

  void keep(std::string text) {
    std::error_code ignored;
    const bool there = worker_.running() || std::filesystem::exists(ListPath(kind_), ignored);
    if (text == text_ && there && !failed_) return;
    text_ = std::move(text);
    due_ = true;
    tick();
  }
  void tick() {
    if (due_ && !worker_.running())
      due_ = !worker_.start([write = writing()](kit::Stop&) { write(); });
  }
  // Returns when it is written. A write that has failed has one more try.
  void finish() {
    worker_.stop();
    if (std::exchange(due_, false) || failed_) writing()();
    failed_ = false;
  }
  void forget() { text_.clear(); }
  bool current() const { return !due_ && !worker_.running(); }

 private:
  std::function<void()> writing() {
    return [this, path = ListPath(kind_), text = text_] {
      failed_ = !ReplaceFile(path, text, Sync::kYes);
    };
  }

  const char* kind_;
  std::string text_;  // what the file holds, or will
  bool due_ = false;
  std::atomic<bool> failed_ = false;  // the next registration tries again
  kit::Worker worker_;
};

ListFile kept{"cpsbsmzzj"}, shown{"cpsb"};
std::vector<std::function<void()>> untilShown;

void GoOnWhenShown() {
  if (!shown.current()) return;
  for (const auto& then : std::exchange(untilShown, {})) then();
}

void SaveList() {
  std::string text;
  for (const REG_PARAM_CTRL& g : reg_gate_list) {
    text += Format("%d,%s,%d,%d,%d,%d,%d", g.commid + 1, g.GateNo.c_str(), g.GatePort, g.GateType,
                   g.GateChannel, g.GateDirection, g.HttpServerPort);
    text += (g.HttpServerIp != 0 ? "," + Dotted(g.HttpServerIp) : "") + "\n";
  }
  kept.keep(std::move(text));
}

void ShowList(const std::string& regionNo, int regionType) {
  std::string text;
  for (const REG_PARAM_CTRL& g : reg_gate_list)
    text += Format("%s,%d,%d,%d,%d,%s,%d\n", g.GateNo.c_str(), g.GatePort, g.GateType,
                   g.GateChannel, g.GateDirection, regionNo.c_str(), regionType);
  shown.keep(std::move(text));
}

// Two gates of one type on one channel that name no direction: the first is the entry.
int FreeDirection(const Claim& claim) {
  return std::ranges::any_of(reg_gate_list, [&claim](const REG_PARAM_CTRL& g) {
    return IsGateAt(claim.at, g) && g.GatePort == claim.port.value_or(0) &&
           g.GateChannel == claim.channel.value_or(0) && g.GateType == claim.type &&
           g.GateDirection == 0;
  });
}

enum class Merged { kRefused, kKnown, kNew };

auto Find(const Claim& claim) {
  return std::ranges::find_if(reg_gate_list, [&claim](const REG_PARAM_CTRL& g) {
    return g.GateNo == claim.gateNo && g.GateType == claim.type && IsGateAt(claim.at, g);
  });
}

Merged Merge(const Claim& claim) {
  if (claim.gateNo.empty() || claim.gateNo.size() > kLongestGateNo || !IsFitNumber(claim.gateNo))
    return Merged::kRefused;
  auto gate = Find(claim);
  const bool known = gate != reg_gate_list.end();
  if (!known && reg_gate_list.size() >= kMostRegistered) {
    VLOG("gate %s isn't registered: the list is full\n", claim.gateNo.c_str());
    return Merged::kRefused;
  }
  if (!known)
    gate = reg_gate_list.insert(gate, {0, claim.gateNo, claim.type, FreeDirection(claim)});
  if (claim.at != nullptr) gate->commid = claim.at->commid;
  gate->GateDirection = claim.direction.value_or(gate->GateDirection);
  gate->GatePort = claim.port.value_or(gate->GatePort);
  gate->GateChannel = claim.channel.value_or(gate->GateChannel);
  gate->HttpServerPort = claim.serverPort.value_or(gate->HttpServerPort);
  return known ? Merged::kKnown : Merged::kNew;
}

// The port that carries the commands of this port's cloud.
Port* DownlinkOf(const Port& port) {
  const int cloud = port.m_iPeerPortNo;
  const auto found = kit::downlinkPorts.find(cloud);
  if (found == kit::downlinkPorts.end() || !RunsMqtt(cloud) || !IsVeloxPtr(cloud) ||
      SioParam[cloud].m_psVelox->PortType != PORT_FORWARDING)
    return nullptr;
  return PortOf(found->second);
}

Server ServerOf(const REG_PARAM_CTRL& gate) { return {gate.HttpServerIp, gate.HttpServerPort}; }

bool LetsIn(const Port& entrance, DWORD address) {
  const SIO_PARAM_DEF& link = SioParam[entrance.commid];
  return link.NetType == NET_TCP_SERVER && link.NetCommIpAddr == address;
}

bool IsAtItsEntrance(const REG_PARAM_CTRL& gate) {
  const Port* entrance = PortOf(gate.commid);
  return entrance != nullptr &&
         (SioParam[gate.commid].NetType != NET_TCP_SERVER || LetsIn(*entrance, gate.HttpServerIp));
}

// The list keeps a gate that has been exchanged: another one has registered at its address, or at
// its entrance. The latter says nothing when ports have got other numbers, and another entrance of
// its cloud lets it in now.
bool IsReplaced(const REG_PARAM_CTRL& gate) {
  const Port* entrance = PortOf(gate.commid);
  if (gate.heard != 0 || entrance == nullptr || IsAtItsEntrance(gate)) return false;
  const bool hasEntrance = std::ranges::any_of(CollectorsLike(*entrance), [&](const Port* port) {
    return LetsIn(*port, gate.HttpServerIp) && DownlinkOf(*port) == DownlinkOf(*entrance);
  });
  return std::ranges::any_of(reg_gate_list, [&](const REG_PARAM_CTRL& other) {
    return other.HttpServerIp != 0 && IsAtItsEntrance(other) &&
           (other.HttpServerIp == gate.HttpServerIp ||
            (!hasEntrance && other.commid == gate.commid));
  });
}

// Without a downlink port: by any.
bool IsCalledBy(const Port* downlink, const REG_PARAM_CTRL& gate) {
  const Port* port = gate.HttpServerIp != 0 && !IsReplaced(gate) ? PortOf(gate.commid) : nullptr;
  const Port* caller = port != nullptr ? DownlinkOf(*port) : nullptr;
  return caller != nullptr && (downlink == nullptr || caller == downlink);
}

// An entrance of the port's cloud that has no gate whose server is known.
const Port* SilentEntrance(const Port& downlink) {
  for (const Port* port : CollectorsLike(downlink))
    if (DownlinkOf(*port) == &downlink &&
        std::ranges::none_of(reg_gate_list, [port](const REG_PARAM_CTRL& gate) {
          return gate.commid == port->commid && gate.HttpServerIp != 0;
        }))
      return port;
  return nullptr;
}

// Before the first change.
void KeepOwnPort(Port& downlink) {
  int& own = downlink.downlink.ownPort;
  if (own == 0) own = static_cast<int>(SioParam[downlink.commid].NetPort);
}

void Dial(Port& downlink, const Server& server) {
  KeepOwnPort(downlink);
  SIO_PARAM_DEF& link = SioParam[downlink.commid];
  const DWORD number = IsTcpPort(server.port) ? server.port : downlink.downlink.ownPort;
  if (server.address == 0 || (link.NetCommIpAddr == server.address && link.NetPort == number))
    return;
  link.NetCommIpAddr = server.address;
  link.NetPort = number;
  Redial(downlink);
}

// True when the request has all that it must have, and its gate is in the list.
bool Register(Port& port, const http::Message& request) {
  auto regionNo = QueryText(request, "RegionNo");
  if (regionNo && !IsFitNumber(*regionNo)) regionNo.reset();
  const auto regionType = QueryNumber(request, "RegionType");
  const auto type = QueryNumber(request, "GateType");
  if (regionNo) port.m_szRegionNo = regionNo->substr(0, 64);
  port.m_iRegionType = regionType.value_or(port.m_iRegionType);

  Claim claim{.gateNo = QueryText(request, "GateNo").value_or(""),
              .type = type.value_or(0),
              .at = &port,
              .direction = QueryNumber(request, "GateDirection"),
              .port = QueryNumber(request, "GatePort"),
              .channel = QueryNumber(request, "GateChannel")};
  if (const int server = QueryNumber(request, "HttpServerPort").value_or(0); IsTcpPort(server)) {
    claim.serverPort = server;
    ConsolePrint("regCtrl->HttpServerPort = %d\n", server);
  } else {
    DebugPrint("use HttpServerPort of configed");
  }
  if (Merge(claim) == Merged::kRefused) return false;
  DirectDownlink(port, *Find(claim));
  // It has started anew, and may have kept silent before.
  if (Port* downlink = DownlinkOf(port))
    std::erase_if(downlink->downlink.inVain, [&port](const auto& vain) {
      return vain.first.address == SioParam[port.commid].NetCommIpAddr;
    });
  return regionNo && regionType && type;
}

std::optional<REG_PARAM_CTRL> ReadLine(std::string_view line) {
  kit::Items items(line);
  REG_PARAM_CTRL gate;
  gate.commid = std::max(items.next().number(), 0) - 1;
  gate.GateNo = items.next().text;
  for (int* field : {&gate.GatePort, &gate.GateType, &gate.GateChannel})
    *field = items.next().number();
  const kit::Item direction = items.next(), server = items.next();
  if (!direction) return std::nullopt;
  gate.GateDirection = direction.number();
  gate.HttpServerPort = server ? server.number() : kUsualServerPort;
  in_addr address{};
  if (inet_aton(std::string(items.next().text).c_str(), &address) != 0)
    gate.HttpServerIp = address.s_addr;
  return gate;
}

// A line of the list that the cloud driver is shown.
std::optional<REG_PARAM_CTRL> ReadShownLine(std::string_view line) {
  kit::Items items(line);
  REG_PARAM_CTRL gate{.GateNo = std::string(items.next().text)};
  for (int* field : {&gate.GatePort, &gate.GateType, &gate.GateChannel})
    *field = items.next().number();
  const kit::Item direction = items.next();
  gate.GateDirection = direction.number();
  return direction && !gate.GateNo.empty() ? std::optional(gate) : std::nullopt;
}

// Plate gates stand only there. Those that haven't spoken yet since the start stay known, or the
// cloud driver would throw away the passages that wait for them.
void KeepShownGates() {
  std::ifstream file(ListPath("cpsb"));
  for (std::string line; reg_gate_list.size() < kMostRegistered && std::getline(file, line);) {
    const auto gate = ReadShownLine(line);
    if (gate && Find({.gateNo = gate->GateNo, .type = gate->GateType}) == reg_gate_list.end())
      reg_gate_list.push_back(*gate);
  }
}

}  // namespace

void TendGateLists() {
  kept.tick();
  shown.tick();
  GoOnWhenShown();
}

void FinishGateLists() {
  kept.finish();
  shown.finish();
  GoOnWhenShown();
}

void WhenGatesAreShown(std::function<void()> then) {
  untilShown.push_back(std::move(then));
  GoOnWhenShown();
}

void LoadRegisteredGates() {
  FinishGateLists();
  kept.forget();
  shown.forget();
  reg_gate_list.clear();
  std::ifstream file(ListPath("cpsbsmzzj"));
  for (std::string line; reg_gate_list.size() < kMostRegistered && std::getline(file, line);) {
    const auto gate = ReadLine(std::string_view(line).substr(0, 255));
    if (!gate) continue;
    reg_gate_list.push_back(*gate);
    const Port* port = PortOf(gate->commid);
    Port* downlink = port != nullptr ? DownlinkOf(*port) : nullptr;
    if (downlink == nullptr || !IsTcpPort(gate->HttpServerPort)) continue;
    KeepOwnPort(*downlink);
    SioParam[downlink->commid].NetPort = gate->HttpServerPort;
  }
  KeepShownGates();
}

REG_PARAM_CTRL* RegisteredGate(const Port& port, std::string_view gateNo) {
  const auto gate = std::ranges::find_if(reg_gate_list, [&](const REG_PARAM_CTRL& g) {
    return g.GateNo == gateNo && IsGateAt(&port, g);
  });
  return gate == reg_gate_list.end() ? nullptr : &*gate;
}

void CpsbSmzzjGetRegCmdProcess(Port& port, const http::Message& request) {
  if (!IsPort(port.m_iPeerPortNo)) return;
  if (port.gates.empty()) {
    ConsolePrint("GB2UTF_8: szbuf = %s\n", kNoGates);
    return MakeCPSBSMZZJGetRegResponsePacket(port, kNoGates, false);
  }
  const bool good = Register(port, request);
  SaveList();
  MakeCPSBSMZZJGetRegResponsePacket(port, good ? "注册成功" : "注册失败", good);
}

void CpsbSmzzjSubRegProcess(Port& port, const http::Message& request) {
  Register(port, request);
  VLOG("GateNo=%s GateType=%d RegionNo=%s\n",
       std::string(request.key("GateNo").value_or("")).c_str(),
       QueryNumber(request, "GateType").value_or(0), port.m_szRegionNo.c_str());
  ShowList(port.m_szRegionNo, port.m_iRegionType);
}

void RegisterByRecord(Port& port, JsonView baseInfo) {
  const auto number = [](std::string_view text) { return kit::Item{text, true}.number(); };
  const int direction = number(baseInfo["Iostate"].text().value_or(""));
  const Claim claim{.gateNo = std::string(baseInfo["GateNo"].text().value_or("")),
                    .type = direction,
                    .direction = direction};
  const Merged merged = Merge(claim);
  if (merged == Merged::kRefused) return;
  const auto said = baseInfo["RegionNo"].text();
  const std::string regionNo(said && IsFitNumber(*said) ? said->substr(0, 64) : port.m_szRegionNo);
  if (merged == Merged::kNew) {
    port.gates.front().number[direction == 1 ? kEntry : kExit] = claim.gateNo.substr(0, 31);
    port.m_szRegionNo = regionNo.substr(0, 63);
  }
  const auto regionType = baseInfo["RegionType"].text();
  ShowList(regionNo, regionType ? number(*regionType) : port.m_iRegionType);
}

void DirectDownlink(const Port& port, REG_PARAM_CTRL& gate) {
  Port* downlink = DownlinkOf(port);
  if (downlink == nullptr) return;
  static unsigned words = 0;
  gate.heard = ++words;
  const DWORD address = SioParam[port.commid].NetCommIpAddr;
  if (std::exchange(gate.HttpServerIp, address) != address) SaveList();
  downlink->downlink.lastHeard = ServerOf(gate);
  if (!downlink->downlink.command) Dial(*downlink, ServerOf(gate));
  SIO_PARAM_DEF& link = SioParam[downlink->commid];
  if (link.NetCommIpAddr == address) link.iCreateFailCnt = 0;  // no rest: it is there
}

std::string DialGate(Port& downlink) {
  const Command& command = *downlink.downlink.command;
  std::optional<Server> named, unnumbered, silent;
  std::pair<unsigned, bool> best;
  bool isReplaced = false;
  for (const REG_PARAM_CTRL& gate : reg_gate_list) {
    const Port* port = PortOf(gate.commid);
    if (port == nullptr || DownlinkOf(*port) != &downlink) continue;
    const bool isMeant =
        gate.GatePort == command.sensorDeviceId && gate.GateChannel == command.portId;
    if (gate.HttpServerIp == 0) {
      // An older version's list had no addresses. But only one may call at a port of this type.
      const SIO_PARAM_DEF& link = SioParam[gate.commid];
      if (isMeant && link.NetType == NET_TCP_SERVER)
        silent = Server{link.NetCommIpAddr, gate.HttpServerPort};
      continue;
    }
    if (IsReplaced(gate)) {
      isReplaced |= isMeant;
      continue;
    }
    if (gate.GatePort == 0 && gate.GateChannel == 0) unnumbered = ServerOf(gate);
    // An entry and an exit may share both numbers: then the one that spoke last is meant. One that
    // its entrance doesn't let in any more may have been exchanged.
    const std::pair rank{gate.heard, IsAtItsEntrance(gate)};
    if (isMeant && (!named || rank > best)) {
      named = ServerOf(gate);
      best = rank;
    }
  }
  if (!named) named = silent;
  // One that has told no numbers may have any, once no entrance is left that may have them. Else
  // another cloud's count, too: in an older version's list they may stand in place of this one's.
  const Port* unheard = unnumbered ? SilentEntrance(downlink) : nullptr;
  if (!named && ((isReplaced && !unnumbered) ||
                 CallsSeveral(unnumbered && unheard == nullptr ? &downlink : nullptr))) {
    const std::string why = "no gate has registered with its numbers";
    if (unheard == nullptr || CallsSeveral(&downlink)) return why;
    return why + Format(", and port %d has heard none yet", unheard->commid + 1);
  }
  Dial(downlink, named.value_or(unnumbered.value_or(downlink.downlink.lastHeard)));
  return "";
}

bool CallsSeveral(const Port* downlink) {
  const REG_PARAM_CTRL* first = nullptr;
  for (const REG_PARAM_CTRL& gate : reg_gate_list) {
    if (!IsCalledBy(downlink, gate)) continue;
    if (first == nullptr) first = &gate;
    if (ServerOf(gate) != ServerOf(*first)) return true;
  }
  return false;
}

}  // namespace gates
