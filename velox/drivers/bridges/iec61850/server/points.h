// Which forwarding point stands behind which attribute of the server's model, and the way of
// their values there.
#pragma once

#include <set>
#include <unordered_map>

#include "driverkit/points/source.h"
#include "drivers/bridges/iec61850/server/pace.h"
#include "stacks/mms/server.h"

namespace iec61850 {

struct Binding {
  PNT_KIND kind;
  int point;
  mms::Node* leaf;
  mms::Node *quality = nullptr, *time = nullptr;
  mms::Node* groups = nullptr;  // a setting's control block, if the model has one

  std::optional<double> seen;  // in the image; empty: not valid
  bool valid = false;          // as served
  bool known = false;          // it has been valid
  bool onlyRead = false;       // what stands there is the first reading
  std::int64_t seenTime = 0;
  std::int64_t eventTime = 0;     // of the event that has set the value; 0: the image has
  std::optional<double> eventAt;  // an event has set the value, and the image hasn't followed
  std::optional<double> readAt;   // the image was first with a state, and its event is awaited
  std::optional<double> read;     // that state
  bool eventless = false;         // the last one never came
  std::optional<double> told;     // by the last event: this state has them
};

// A setting of a collecting port. Its groups count from 0; the one behind the last is edited.
struct Setting {
  int port, point;

  int editedGroup() const;
  int groupFor(std::int64_t number) const;  // from 1, as the control block counts
  std::optional<double> read(int group) const;
  bool write(int group, double value) const;
};

class ServedPoints {
 public:
  // The log names the points that it can't bind.
  ServedPoints(int commid, mms::Model& model);

  // In each pass: takes the events, and scans when it is time. `news`: a collecting driver says
  // that it has new values. False while they have to wait.
  bool look(mms::Server& server, double now, bool news);
  void scan(mms::Server& server, double now);
  void showVersions(mms::Server& server, int port, const char* hardware, const char* software,
                    double now) const;

  const std::vector<Binding>& bindings() const { return bindings_; }
  const Binding* bindingOf(const mms::Node& leaf) const;
  kit::Source sourceOf(const Binding& binding) const;
  std::optional<int> controlOf(const mms::Node& object) const;  // the digital point

 private:
  const char* bind(PNT_KIND kind, int point, mms::Node* leaf);
  void takeEvents(mms::Server& server, double now);
  void takeRing(mms::Server& server, Binding& binding, const kit::Source& source, double now);
  void takeEvent(mms::Server& server, Binding& binding, double value, DAY_TIME time, double now);
  void show(mms::Server& server, Binding& binding, std::optional<double> value, double at,
            double now, bool event = false);
  bool hasNoEnd(const Binding& binding) const;
  bool awaitsEvent(mms::Server& server, Binding& binding, std::optional<double> value, double now);

  int commid_;
  mms::Model& model_;
  std::vector<Binding> bindings_;
  std::unordered_map<const mms::Node*, std::size_t> byLeaf_;
  std::unordered_multimap<const mms::Node*, std::size_t> byQuality_;
  std::map<std::pair<PNT_KIND, int>, std::size_t> byPoint_;
  std::map<const mms::Node*, int> controls_;
  std::set<std::pair<const Binding*, std::int64_t>> queued_;  // since the last scan, by their times
  Pace pace_;
};

}  // namespace iec61850
