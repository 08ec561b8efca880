// A gateway between a field and a cloud, both played by the test:
//
//     CloudBench bench{{.devices = {"mora,1,plant,0,7,1"}}};   // the first items of each device
//     bench.run(1020ms);
//     EXPECT_EQ(bench.published(), "plant " R"({"dev":"GW-01",...})");
//     bench.deliver("plant", R"({"name":"Ua","value":5})");
//     EXPECT_EQ(bench.commands(), "set 1 = 5");
//
// Port 0 collects 4 analogs, 3 digitals and 2 counters from the remote units "Feeder" (2, 2, 1) and
// "Pump". Port 1 is the cloud's: it forwards them all, and has the remote units "101" and "102"
// with the same shares. The clock starts at 2024-03-01 08:00:00 local time, which is UTC.
//
//     kind     forwarded as     source's name   value                     command
//     analog   Ua               11 Ua           230.5                     set point 1
//              (no name)        12              10, forwarded with 0.5    set point 2
//              水位             Level           12.345678                 none
//              Flow             Flow            invalid                   none
//     digital  Breaker          21              1                         control 1
//              (no name)        22              0                         control 2
//              Running          Running         invalid                   none
//     counter  Energy           31              1500 (raw 3000)
//              (no name)        32              invalid
#pragma once

#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "drivers/cloud/mqtt_pubsub/port.h"
#include "mqtt/pool.h"
#include "support/portbench.h"

struct CloudSite {
  std::vector<std::string> devices;  // items that a device leaves out are empty
  std::map<int, std::string> items;  // of the port, by their number from 1; the others are empty
  PortBench::Files files;            // of the archive
  PortBench::Files disk;             // by their absolute paths
  std::string serial = "GW-01";      // the gateway's
  std::string units = "2,2,2,1,0,0,0,2,1,1,0,0,0,101,,,,102,,,";  // the cloud port's; may be empty
  std::string names = "Ua,,水位,Flow,Breaker,,Running,Energy,";   // of the forwarded points
  std::string field = "MODBUS";  // the row whose place port 0's driver takes
  BYTE controlBase = 1;          // that driver's
  bool read = true;              // else nobody knows yet that some points are invalid
  int analogs = 0;               // in place of these points so many analogs
  bool pair = false;             // port 2 is the field's second line, with the same units
};

class CloudBench : private MqttStandIn {
 public:
  static constexpr int kField = 0, kCloud = 1;

  explicit CloudBench(const CloudSite& site);
  ~CloudBench() override;

  // The port has a tick every 30 ms.
  void run(std::chrono::milliseconds time) { gateway->run(time); }
  void tick() { run(30ms); }
  // The message arrives, and the port has a tick.
  void deliver(const std::string& topic, const std::string& payload, bool retained = false);

  // What has left since the last call: topic, blank, payload; a line feed between two.
  std::string published();
  // What has reached the field since the last call: "close 1", "open 2", "set 1 = 12.5",
  // "output 3 = 1", numbered as the driver gets them, with " | " between two.
  std::string commands();
  pubsub::Port& port() { return *pubsub::PortOf(kCloud); }
  // The broker owes an answer: something has left at QoS 1.
  bool isAsked() const { return !unconfirmed_.empty(); }

  std::optional<PortBench> gateway;
  bool online = true;                      // offline, the client refuses every publish
  bool refusing = false;                   // it does so although it is connected
  bool confirming = true;                  // else the broker's answers stay away
  std::string ignored = "-";               // it never answers on the topics that begin so
  int places = 100;                        // for the documents of one tick
  bool resting = false;                    // the client has been told to leave the broker
  void loseUnconfirmed();                  // the line has died with them
  void confirm();                          // they come after all
  std::optional<mqt_opts> client;          // as it was created
  std::vector<std::string> subscriptions;  // those made later that still stand

 private:
  void created(int, const mqt_opts& opts) override { client = opts; }
  bool connected(int) override { return online && !resting; }
  int room(int) override { return places - taken_; }
  void rest(int, bool rests) override { resting = rests; }
  int publish(int, const std::string& topic, std::string_view payload) override;
  MqttReceipt receipt() override;
  void subscribe(int, const std::string& topic) override { subscriptions.push_back(topic); }
  void unsubscribe(int, const std::string& topic) override { std::erase(subscriptions, topic); }
  std::optional<MqttMessage> take(int) override;

  FUNCTION_CALL field_{};
  std::deque<MqttMessage> arrived_;
  std::string published_, lastTopic_;
  int taken_ = 0;
  std::vector<std::shared_ptr<std::atomic<MqttDelivery>>> unconfirmed_;
};
