// The server's report control blocks (IEC 61850-7-2, clause 17).
//
// A block gathers the changes of its data set for its buffer time, makes an entry of them, and
// sends its entries to the client that has enabled it. A buffered block makes entries without a
// client, too, and keeps those it has sent, so that one who comes back goes on behind the last
// entry it has seen. A block's attributes are the leaves of its node.
#pragma once

#include <deque>
#include <unordered_map>

#include "stacks/mms/plant.h"

namespace mms {

class ReportBlock {
 public:
  ReportBlock(Model& model, Node& node);

  const DataSet* dataSet() const { return set_; }
  Access write(const std::shared_ptr<Peer>& peer, Node& field, const Element& value, double now);
  void notice(const std::vector<const Node*>& changed, double now, bool event);
  void tick(double now);
  void leave(const Peer& peer, double now);
  void forget(double after, double until);

 private:
  struct Item {
    std::uint32_t reasons = 0;
    Buffer value;
  };
  using Items = std::map<std::size_t, Item>;  // by their places in the data set
  struct Entry {
    std::uint64_t id;
    double time;   // of day
    double since;  // of its first change
    Items items;
    std::size_t bytes;
  };

  Node& field(std::string_view name) const { return *node_.child(name); }
  std::uint32_t mask(std::string_view name) const { return MaskOf(field(name).data()); }
  Access configure(Peer& peer, Node& leaf, const Element& value);
  Access enable(bool on, double now);
  Access resume(Bytes entryId);
  void use(const DataSet* set);
  void purge();
  void flush();
  void enterAll(Trigger reason);
  void enter(Items items);
  void dropOldest();
  Buffer segment(const Entry& entry, Items::const_iterator from, Items::const_iterator to,
                 std::optional<int> number) const;
  void send(const Entry& entry);

  Model& model_;
  Node& node_;
  bool buffered_;
  const DataSet* set_ = nullptr;
  std::unordered_multimap<const Node*, std::size_t> places_;
  std::uint32_t triggers_;
  std::shared_ptr<Peer> owner_;
  bool enabled_ = false, interrogated_ = false;
  Items gathered_;
  double gatheredSince_ = 0, integritySince_ = 0;
  std::deque<Entry> entries_;
  std::size_t bytes_ = 0, next_ = 0;  // of the entries; the first one that wasn't sent
  std::uint64_t lastId_ = 0, lastInterrogation_ = 0;
  bool overflow_ = false;
};

class Reports {
 public:
  explicit Reports(Model& model);

  Access write(const std::shared_ptr<Peer>& peer, Node& field, const Element& value, double now);
  // `event`: a device has told of the change itself.
  void notice(const std::vector<const Node*>& changed, double now, bool event);
  void tick(double now);
  void leave(const Peer& peer, double now);
  void forget(double after, double until);  // changes that the buffered blocks keep
  bool uses(const DataSet& set) const;

 private:
  std::map<const Node*, ReportBlock> blocks_;
};

}  // namespace mms
