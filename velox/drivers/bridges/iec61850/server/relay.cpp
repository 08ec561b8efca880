#include "drivers/bridges/iec61850/server/relay.h"

#include <algorithm>
#include <sstream>

#include "drivers/bridges/iec61850/items.h"
#include "drivers/bridges/iec61850/server/writes.h"

namespace iec61850 {
namespace {

using mms::Element;
using mms::Name;
using mms::Reply;

constexpr int kNoPort = -1;
constexpr std::size_t kMostOwned = 256;

// An answer of FileOpen under our own number: two IEDs may give the same.
Reply Renumbered(const Element& opened, std::int64_t number) {
  return Reply::Answer(mms::Wrap(mms::kFileOpen, {mms::Number(0x80, number), opened.at(1).whole}));
}

}  // namespace

Relay::Relay(int commid) : commid_(commid) {
  for (const int port : PortsOf("IEC61850COMMCLIENT")) {
    std::istringstream names(GetIec61850LDeviceName(port));
    for (std::string name; std::getline(names, name, '#');) devices_.emplace(name, port);
    if (!names.str().empty()) ports_.push_back(port);
  }
}

std::vector<std::string> Relay::devices() const {
  std::vector<std::string> names;
  names.reserve(devices_.size());
  for (const auto& [name, port] : devices_) names.push_back(name);
  return names;
}

void Relay::begin(mms::Peer& peer) {
  if (empty() || !peers_.try_emplace(&peer).second) return;
  const auto size = static_cast<std::int32_t>(peer.association.terms().mostPdu);
  for (const int port : ports_) {
    PassWriteOperation(commid_, port, kInitiate, 0, 0,
                       {reinterpret_cast<const char*>(&size), sizeof size}, &peer);
    ForgetWriteOperation(port);
  }
}

// Both ports of a pair may have served the client, so each is told by its own slot.
void Relay::end(mms::Peer& peer) {
  if (peers_.erase(&peer) == 0) return;
  for (const int port : PortsOf("IEC61850COMMCLIENT")) {
    SioParam[port].m_psVelox->ProvWriteOperationMsg.m_pParamter = &peer;
    DriverOf(port).WriteOperationProcess(port, kRelease, 0, 0);
    ForgetWriteOperation(port);
  }
}

int Relay::portOf(const std::string& domain) const {
  const auto found = devices_.find(domain);
  return found != devices_.end() ? found->second : kNoPort;
}

int Relay::portOf(const Owned& owned, const Name& name) const {
  if (name.scope == Name::kDomain) return portOf(name.domain);
  const auto found = owned.lists.find(name.reference());
  return found != owned.lists.end() ? found->second : kNoPort;
}

int Relay::portOfAll(const Owned& owned, const Element& variablesOrNames) const {
  std::optional<int> port;
  for (const Element& one : variablesOrNames.children()) {
    const int own =
        portOf(owned, one.tag == mms::kSequence ? Name::OfVariable(one) : Name::Read(one));
    if (port.value_or(own) != own) return kNoPort;
    port = own;
  }
  return port.value_or(kNoPort);
}

// The IED whose logical device the file's name tells, else the first.
int Relay::portOfFile(const Element& service) const {
  const std::string request = service.text();
  const std::pair<const std::string, int>* best = nullptr;
  for (const auto& device : devices_)
    if (request.find(device.first) != std::string::npos &&
        (best == nullptr || device.first.size() > best->first.size()))
      best = &device;
  return best != nullptr ? best->second : ports_.front();
}

int Relay::portOf(const Owned& owned, const Element& service) const {
  switch (service.tag) {
    case mms::kGetDomainAttributes:
      return portOf(service.text());
    case mms::kGetNameList:
      return portOf(service.child(0xA1).child(0x81).text());
    case mms::kRead:
    case mms::kWrite:
      return portOfAll(owned, mms::AccessOf(service));
    case mms::kDefineList:
      return service.at(0).tag == Name::kDomain ? portOf(owned, Name::Read(service.at(0)))
                                                : portOfAll(owned, service.at(1));
    case mms::kDeleteList:
      return service.child(0x82) ? portOf(service.child(0x82).text())
                                 : portOfAll(owned, service.child(0xA1));
    case mms::kGetListAttributes:
    case mms::kJournalStatus:
      return portOf(owned, Name::Read(service.at(0)));
    case mms::kGetVariableAttributes:
    case mms::kReadJournal:
    case mms::kInitializeJournal:
      return portOf(owned, Name::OfVariable(service));
    case mms::kFileOpen:
    case mms::kFileDirectory:
    case mms::kFileDelete:
    case mms::kFileRename:
    case mms::kObtainFile:
      return portOfFile(service);
    default:
      return kNoPort;
  }
}

void Relay::hand(int port, mms::Peer& peer, mms::Bytes service, const mms::OnReply& answer) {
  const auto relayed = [answer](const Reply& reply) {
    answer(reply.pdu != 0 ? reply : Reply::Error(mms::kResourceError, 4));
  };
  Indication indication{&peer, service, relayed};
  const mms::Tag tag = mms::Parse(service).tag;
  const int code = std::ranges::find(kRelayedServices, tag, &RelayedService::service)->code;
  taken_ = false;
  PassWriteOperation(commid_, port, code, 0, 0, "", &indication);
  ForgetWriteOperation(port);
  if (!taken_) relayed({});
}

bool Relay::pass(mms::Peer& peer, const Element& service, const mms::OnReply& answer) {
  if (empty()) return false;
  begin(peer);
  Owned& owned = peers_[&peer];
  if (service.tag == mms::kFileRead || service.tag == mms::kFileClose) {
    const auto file = owned.files.find(service.integer());
    if (file == owned.files.end()) {
      answer(Reply::Error(mms::kFileError, 0));
      return true;
    }
    const auto [port, number] = file->second;
    if (service.tag == mms::kFileClose) owned.files.erase(file);
    hand(port, peer, mms::Number(service.tag, number), answer);
    return true;
  }
  const int port = portOf(owned, service);
  if (port == kNoPort) return false;
  const Name list = service.tag == mms::kDefineList ? Name::Read(service.at(0)) : Name{};
  const bool owns = list.scope == Name::kAssociation || list.scope == Name::kVmd;
  // An answer comes only while the client is there, and with it what it owns.
  hand(port, peer, service.whole, [&owned, port, answer, owns, list](const Reply& reply) {
    const Element result = reply.service();
    if (result && owns && owned.lists.size() < kMostOwned) owned.lists[list.reference()] = port;
    if (result.tag != mms::kFileOpen) return answer(reply);
    if (owned.files.size() >= kMostOwned) owned.files.erase(owned.files.begin());
    owned.files[++owned.lastFile] = {port, result.at(0).integer()};
    answer(Renumbered(result, owned.lastFile));
  });
  return true;
}

}  // namespace iec61850
