// The services that the server answers at once: who it is, what it has, and its data sets.
#include <algorithm>

#include "stacks/mms/server.h"

namespace mms {
namespace {

enum ObjectClass { kVariableClass = 0, kListClass = 2, kDomainClass = 9 };
constexpr std::size_t kMostSets = 256, kMostMembers = 2048, kMostName = 64;
// Members of all sets in one place. Several masters may each want all of a large site.
constexpr std::size_t kMostTogether = 64 * 1024;
constexpr std::size_t kMostValues = 1 << 20;  // bytes of one set's
constexpr std::size_t kAroundNames = 32;      // bytes of a response

Reply NoSuchObject() { return Reply::Error(kAccessError, 2); }

void Collect(const Node& node, const std::string& path, std::vector<std::string>& names) {
  if (node.type.kind != kStructure) return;
  for (const auto& child : node.children) {
    const std::string name = path.empty() ? child->name : path + '$' + child->name;
    names.push_back(name);
    Collect(*child, name, names);
  }
}

std::vector<std::string> SetsBeginningWith(const std::map<std::string, DataSet>& sets,
                                           const std::string& front) {
  std::vector<std::string> names;
  for (const auto& [reference, set] : sets)
    if (reference.starts_with(front)) names.push_back(reference.substr(front.size()));
  return names;
}

// As many of the sorted names behind `after` as one message holds.
Reply Page(const std::vector<std::string>& names, const std::string& after, std::size_t mostPdu) {
  Buffer list;
  auto next = std::ranges::upper_bound(names, after);
  for (; next != names.end(); ++next) {
    if (!list.empty() && list.size() + next->size() + kAroundNames > mostPdu) break;
    Append(list, Text(kVisibleTag, *next));
  }
  return Reply::Answer(Wrap(kGetNameList, {Wrap(0xA0, {list}), Flag(0x81, next != names.end())}));
}

}  // namespace

const std::vector<std::string>& Server::variablesOf(const Node& device) {
  std::vector<std::string>& names = variables_[&device];
  if (names.empty()) {
    Collect(device, "", names);
    std::ranges::sort(names);
  }
  return names;
}

Reply Server::nameList(Peer& peer, const Element& request) {
  constexpr Tag kOfDomain = 0x81, kOfAssociation = 0x82;
  const std::int64_t wanted = request.child(0xA0).at(0).integer();
  const Element scope = request.child(0xA1).at(0);
  const std::string after = request.child(0x82).text();
  const std::size_t most = peer.association.terms().mostPdu;
  std::vector<std::string> names;
  if (scope.tag == kOfDomain) {
    const Node* device = model_.device(scope.text());
    if (device == nullptr) return NoSuchObject();
    if (wanted == kVariableClass) return Page(variablesOf(*device), after, most);
    if (wanted == kListClass) names = SetsBeginningWith(model_.dataSets, device->name + '/');
  } else if (scope.tag == kOfAssociation) {
    if (wanted == kListClass) names = SetsBeginningWith(peer.dataSets, "@");
  } else if (wanted == kDomainClass) {
    names = plant_.relayedDevices();
    for (const auto& device : model_.devices) names.push_back(device->name);
    std::ranges::sort(names);
    names.erase(std::unique(names.begin(), names.end()), names.end());
  }
  return Page(names, after, most);
}

Reply Server::listAttributes(Peer& peer, const Element& request) {
  const DataSet* set = peer.dataSet(model_, Name::Read(request.at(0)).reference());
  if (set == nullptr) return NoSuchObject();
  Buffer members;
  for (const Node* member : set->members) Append(members, VariableOf(*member));
  return Reply::Answer(
      Wrap(kGetListAttributes, {Flag(0x80, set->deletable), Wrap(0xA1, {members})}));
}

Reply Server::defineList(Peer& peer, const Element& request) {
  constexpr int kUndefined = 1, kExists = 5, kUnsupported = 1, kNoCapability = 4;
  const Name name = Name::Read(request.at(0));
  const bool own = name.scope == Name::kAssociation;
  if (!own && name.scope != Name::kDomain) return Reply::Error(kAccessError, kUnsupported);
  if (!own && model_.device(name.domain) == nullptr) return NoSuchObject();
  if (peer.dataSet(model_, name.reference())) return Reply::Error(kDefinitionError, kExists);

  auto& sets = own ? peer.dataSets : model_.dataSets;
  const std::vector<Element> variables = request.at(1).children();
  // Each client has room of its own for its own sets; the devices' sets are everybody's.
  std::size_t defined = 0, together = variables.size();
  for (const auto& [reference, set] : sets) {
    if (!set.deletable) continue;
    ++defined;
    together += set.members.size();
  }
  if (defined >= kMostSets || variables.size() > kMostMembers || together > kMostTogether)
    return Reply::Error(kResourceError, kNoCapability);
  if (variables.empty() || name.item.empty() || name.item.size() > kMostName)
    return Reply::Error(kDefinitionError, 0);
  DataSet set{.deletable = true};
  std::size_t bytes = 0;
  for (const Element& variable : variables) {
    Node* node = model_.find(variable);
    if (node == nullptr) return Reply::Error(kDefinitionError, kUndefined);
    set.members.push_back(node);
    bytes += node->encoded().size();
    if (bytes > kMostValues) return Reply::Error(kResourceError, kNoCapability);
  }
  sets[name.reference()] = std::move(set);
  return Reply::Answer(Wrap(0x8B));
}

Reply Server::deleteLists(Peer& peer, const Element& request) {
  enum { kNamed, kOfAssociation, kOfDomain };
  std::vector<std::string> references;
  const std::int64_t scope = request.child(0x80).integer();
  if (scope == kNamed) {
    for (const Element& name : request.child(0xA1).children())
      references.push_back(Name::Read(name).reference());
  } else if (scope == kOfAssociation || scope == kOfDomain) {
    const std::string front = scope == kOfDomain ? request.child(0x82).text() + '/' : "@";
    for (const auto& name :
         SetsBeginningWith(scope == kOfDomain ? model_.dataSets : peer.dataSets, front))
      references.push_back(front + name);
  }
  int matched = 0, deleted = 0;
  for (const std::string& reference : references) {
    const DataSet* set = peer.dataSet(model_, reference);
    if (set == nullptr) continue;
    ++matched;
    if (!set->deletable || reports_.uses(*set)) continue;
    (reference.starts_with('@') ? peer.dataSets : model_.dataSets).erase(reference);
    ++deleted;
  }
  return Reply::Answer(Wrap(kDeleteList, {Number(0x80, matched), Number(0x81, deleted)}));
}

Reply Server::answerAtOnce(Peer& peer, const Element& service) {
  constexpr int kUnknownService = 1;
  switch (service.tag) {
    case kStatus:  // changes are allowed; operational
      return Reply::Answer(Wrap(0xA0, {Number(0x80, 0), Number(0x81, 0)}));
    case kIdentify:
      return Reply::Answer(Wrap(0xA2, {Text(0x80, model_.manufacturer), Text(0x81, model_.type),
                                       Text(0x82, model_.revision)}));
    case kGetNameList:
      return nameList(peer, service);
    case kGetVariableAttributes: {
      const Node* node = model_.find(Name::OfVariable(service));
      if (node == nullptr) return NoSuchObject();
      return Reply::Answer(
          Wrap(kGetVariableAttributes, {Flag(0x80, false), Wrap(0xA2, {node->typeDescription()})}));
    }
    case kGetListAttributes:
      return listAttributes(peer, service);
    case kDefineList:
      return defineList(peer, service);
    case kDeleteList:
      return deleteLists(peer, service);
    default:
      return Reply::Reject(kUnknownService);
  }
}

}  // namespace mms
