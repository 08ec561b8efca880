// The server's two sides: its clients, and the plant behind it.
#pragma once

#include "stacks/mms/association.h"
#include "stacks/mms/model.h"

namespace mms {

struct Peer {
  Association association;
  std::map<std::string, DataSet> dataSets;  // its own, "@name"
  int outstanding = 0;
  std::map<std::uint32_t, OnReply> asked;  // our requests to it, by their invoke ids
  std::uint32_t lastId = 0;

  // `done` is called when it answers, which may be never.
  void ask(Bytes service, OnReply done) {
    constexpr std::size_t kMostAsked = 16;
    if (asked.size() == kMostAsked) asked.erase(asked.begin());
    if (association.send(Numbered(kRequest, ++lastId, service))) asked[lastId] = std::move(done);
  }

  // One that doesn't read what it gets is given no more.
  bool congested() { return association.transport().output().size() > 256 * 1024; }
  DataSet* dataSet(Model& model, const std::string& reference) {
    auto& sets = reference.starts_with('@') ? dataSets : model.dataSets;
    const auto found = sets.find(reference);
    return found != sets.end() ? &found->second : nullptr;
  }
};

// Why a control failed: the standard's additional causes.
enum class Cause {
  kDone = -1,
  kUnknown = 0,
  kNotSupported = 1,
  kBlockedByHierarchy = 2,
  kSelectFailed = 3,
  kBlockedByMode = 8,
  kBlockedByProcess = 9,
  kAlreadyInExecution = 12,
  kBlockedByHealth = 13,
  kOneOfN = 14,
  kTimeLimitOver = 16,
  kNotSelected = 18,
  kAlreadySelected = 19,
  kInconsistent = 26,
  kLockedByOther = 27,
};

enum ControlModel { kStatusOnly, kDirect, kSelected, kDirectEnhanced, kSelectedEnhanced };

template <class Result>
using Done = std::function<void(Result)>;

// Each `done` is called once, at once or later.
class Plant {
 public:
  enum class Step {
    kSelect,
    kExecute,
    kSelectAndExecute,
    kCancel,
    kGiveUp,  // a selection that its client has left behind
  };

  virtual ~Plant() = default;
  // `object` is the data object under CO.
  virtual bool controls(const Node& object) const = 0;
  virtual void command(const Node& object, Step step, bool on, Done<Cause> done) = 0;
  // Settings and their control block. The plant updates the leaves when they have their values.
  virtual void write(const Peer& peer, std::vector<Change> leaves, Done<Access> done) = 0;
  // True when the node's values are fetched from a device first; then `fetched` is called.
  virtual bool fetch(Node&, const std::function<void()>& /*fetched*/) { return false; }

  // Logical devices that another server answers for.
  virtual std::vector<std::string> relayedDevices() const { return {}; }
  // False when the request isn't wholly one other server's.
  virtual bool passOn(const std::shared_ptr<Peer>&, const Element& /*service*/, const OnReply&) {
    return false;
  }
};

}  // namespace mms
