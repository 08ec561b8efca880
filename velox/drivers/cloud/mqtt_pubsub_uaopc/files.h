// A device's files on their way to the cloud, one at a time: the oldest one becomes the only field
// of the file data set, and both go when it has been sent. The worker holds no lock when it calls.
#pragma once

#include "drivers/cloud/mqtt_pubsub_uaopc/netfile.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/port.h"
#include "stacks/opcua/pubsub/publisher.h"

namespace uapubsub {

class FileField {
 public:
  FileField(Port& port, Device& device, std::string topic, ua::pubsub::Publisher& server,
            ua::pubsub::DataSet& files)
      : port_(port), device_(device), topic_(std::move(topic)), server_(server), files_(files) {}

  void addDataSetFileField();  // a variable for each type of file
  void valueUpdateCallbackForFile();
  void sent();  // all of the file on offer has left
  // Not all of it, on that connection.
  void failed(unsigned session);

 private:
  std::optional<WaitingFile> oldest(const std::set<int>& sources,
                                    const std::set<std::string>& passedOver);
  void withdraw();
  void offer(const WaitingFile& file);
  void log(const std::string& text) const;

  struct Offer {
    std::string path;
    std::string description;
    ua::NodeId variable;
    ua::pubsub::FieldId field;
  };
  Port& port_;
  Device& device_;
  std::string topic_;
  ua::pubsub::Publisher& server_;
  ua::pubsub::DataSet& files_;
  int provport_ = -1;
  // A file that the cloud refuses comes behind the others, and ever more seldom.
  struct Refusal {
    std::optional<unsigned> session;  // when it failed last
    double until = 0, pause = 10;     // seconds
  };
  std::optional<Offer> offer_;
  std::map<std::string, Refusal> refused_;
  std::set<std::string> passedOver_;  // what can't be sent or deleted mustn't hold up the others
};

}  // namespace uapubsub
