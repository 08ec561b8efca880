// A device's points as fields: each has a variable that shows its source, in the data set of time
// series or in that of events. The worker holds no lock when it calls.
#pragma once

#include <vector>

#include "drivers/cloud/mqtt_pubsub_uaopc/links.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/structures.h"

namespace uapubsub {

struct Sample;

// Events or changes of its digital points wait to be told. The caller holds velox_mutex.
bool HasNews(Port& port, const Device& device);
std::string StatesOf(const Port& port, const Device& device);  // of the same

class PointFields {
 public:
  PointFields(Port& port, Device& device, ua::pubsub::Publisher& server,
              ua::pubsub::DataSet& timeSeries, ua::pubsub::DataSet& events)
      : port_(port), device_(device), server_(server), timeSeries_(timeSeries), events_(events) {}

  void add();  // every point whose source can be read
  void remove();
  void valueUpdateCallbackForTimeSeries();
  void valueUpdateCallbackForEvent(std::uint16_t count);

 private:
  struct Point {
    PNT_KIND kind;
    int entry;  // of the port's forwarding table
    ua::NodeId variable;
    ua::pubsub::DataSet* set;
    ua::pubsub::FieldId field;
    std::string seen;        // its source when it was written last, encoded without a time
    std::string told;        // what was written: the same, or an event
    bool invalid;            // the quality that it was written with
    int looks = 0;           // so many have found the source other than its event
    ua::DateTime since = 0;  // of the first one
  };
  struct Run;

  void add(PNT_KIND kind, int entry, std::vector<std::string>& log);
  void update(const char* who, bool events, int& counter);
  void update(Point& point, Run& run);
  bool takeEvent(const Point& point, Sample& sample, Run& run);
  static bool eventHolds(Point& point, const Link& link, const std::string& source,
                         BYTE& changeFlag, const Run& run);

  Port& port_;
  Device& device_;
  ua::pubsub::Publisher& server_;
  ua::pubsub::DataSet& timeSeries_;
  ua::pubsub::DataSet& events_;
  std::vector<Point> points_;
  int TimeSeriesCount = 0;
  int EventCount = 0;
  bool mqttpubsubuaopceventflushflag = true;
};

}  // namespace uapubsub
