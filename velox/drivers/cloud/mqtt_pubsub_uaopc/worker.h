// A device's thread: it waits for its source's first values, builds the device's publisher and
// runs it until it is told to stop.
#pragma once

#include "drivers/cloud/mqtt_pubsub_uaopc/fields.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/files.h"

namespace uapubsub {

// All that one device publishes: three data sets, each with a writer group and a writer.
struct DeviceServer {
  DeviceServer(Port& port, Device& device, ua::pubsub::Channel& channel);

  const std::string topic;  // in UTF-8
  ua::pubsub::Publisher publisher;
  ua::pubsub::DataSet &timeSeries, &events, &files;
  PointFields points;
  FileField file;
  ua::pubsub::Writer* fileWriter;
};

void mqttpubsubuaopc_thread_code(Port& port, Device& device, kit::Stop& stop);

}  // namespace uapubsub
