// Which of a port's devices begins when on a new connection. The MQTT client is played.
#include <gtest/gtest.h>

#include <set>

#include "driverkit/points/image.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/transport.h"
#include "point/tables.h"
#include "support/portbench.h"

namespace {

// Plays the MQTT client by defining its methods over one global broker state, and watches which
// devices get a session and when. The fixture sets up a Modbus port and a forwarding port with
// twelve feeders, stops the port's own workers and makes one MqttChannel for each device. begun
// lets time pass and asks the channels for their sessions; loseBroker takes the broker away and
// counts a loss, after which each device has to begin anew.
struct {
  bool online = true;
  unsigned losses = 0;
} broker;

}  // namespace

// These definitions stand in for the real ones at link time; a program with both would define the
// members twice.
struct MqttClient::State {
  mqt_opts opts;
};
std::unique_ptr<MqttClient> MqttClient::Create(int, const mqt_opts& opts, MqttTuning) {
  return std::unique_ptr<MqttClient>(new MqttClient(std::make_unique<State>(opts)));
}
MqttClient::MqttClient(std::unique_ptr<State> state) : state_(std::move(state)) {}
MqttClient::~MqttClient() = default;
int MqttClient::commid() const { return 1; }
const mqt_opts& MqttClient::options() const { return state_->opts; }
void MqttClient::rest(bool) {}
bool MqttClient::connected() { return broker.online; }
unsigned MqttClient::losses() const { return broker.losses; }
int MqttClient::publish(const std::string&, std::string_view, MqttReceipt*, MqttSeal) { return 0; }
int MqttClient::room() const { return 100; }
void MqttClient::subscribe(const std::string&) {}
void MqttClient::unsubscribe(const std::string&) {}
std::optional<MqttMessage> MqttClient::take() { return std::nullopt; }
const char* MqttClient::ErrorText(int) { return ""; }
std::string MqttAddress(const pubsub_opts& opts) { return opts.host; }

namespace uapubsub {
namespace {

constexpr int kDevices = 12;

// Feeders with a digital each, whose driver has no events of its own.
std::vector<BenchPort> Ports() {
  std::string units = "end\r\nrtubegin," + std::to_string(kDevices), names, lines;
  // Each pass adds one feeder to the three lists, so their entries stay in step with the count
  // written before them.
  for (int i = 1; i <= kDevices; ++i) {
    const std::string number = std::to_string(i);
    units += ",0,1,0,0,0,0";
    names += ",Feeder" + number + ",,,";
    lines += ",modbus,1,F,M,N," + number + ",0,60,15";
  }
  BenchPort field{.protocol = "MODBUS",
                  .settings = "0,0,a,1,0,3,30,0,0,0,end",
                  .analogs = 0,
                  .digitals = kDevices,
                  .counters = 0,
                  .controls = 0,
                  .setpoints = 0};
  BenchPort cloud = field;
  field.points = units + names;
  cloud.protocol = kProtocol;
  // Thirty empty items come first, then the number of devices and their lines.
  cloud.settings = std::string(30, ',') + std::to_string(kDevices) + lines + ",end";
  cloud.forwarding = true;
  cloud.points = "1,1,0," + std::to_string(kDevices) + "," + units + names;
  return {field, cloud};
}

class UaPubSubSession : public testing::Test {
 protected:
  UaPubSubSession() {
    // The workers are all stopped before the first channel is made, so none of them runs beside
    // the channels that the tests drive.
    for (Device& device : port.m_psDevices) device.worker.stop();
    for (Device& device : port.m_psDevices) channels.emplace_back(port, device);
  }
  // How many devices have begun by then.
  auto begun(std::chrono::seconds time) {
    // Sessions are asked for after each step of 50 ms, as a device begins only when its channel is
    // asked; 15 s make 300 steps.
    for (auto i = 0ms; i < time; i += 50ms) {
      bench.run(50ms);
      for (MqttChannel& channel : channels) channel.session();
    }
    return std::ranges::count_if(channels, [](auto& one) { return one.session().has_value(); });
  }
  void loseBroker() {
    broker = {.online = false, .losses = broker.losses + 1};
    EXPECT_EQ(begun(1s), 0);
  }

  // Stands before port and channels, which refer to what it sets up; they are destroyed in the
  // reverse order.
  PortBench bench{Ports()};
  Port& port = *PortOf(1);
  std::deque<MqttChannel> channels;
};

TEST_F(UaPubSubSession, BehindAnOutageAnAlarmOfJustNowIsToldFirst) {
  for (const bool allHaveMoved : {false, true}) {
    EXPECT_EQ(begun(15s), kDevices);
    for (int i = 0; i < kDevices; ++i) ProvDiTable(*port.m_psVelox)[i].ChangeFlag = allHaveMoved;
    loseBroker();
    // Happens during the outage. The state is 1 in the first pass and 0 in the second, so it is a
    // change both times.
    kit::WriteState(0, kDevices - 2, !allHaveMoved);
    broker.online = true;
    EXPECT_LT(begun(2s), 5);
    EXPECT_FALSE(channels.back().session());
    // With the flags of all feeders set, a change during the outage does not stand out, and this
    // device has to wait like the others. The change after the reconnection, below, comes through
    // in both passes.
    EXPECT_NE(channels[kDevices - 2].session().has_value(), allHaveMoved);
    kit::WriteState(0, kDevices - 1, !allHaveMoved);
    EXPECT_LT(begun(1s), 7);
    EXPECT_TRUE(channels.back().session());
  }
}

TEST_F(UaPubSubSession, OnALineThatDropsAgainAndAgainEachDeviceHasItsTurn) {
  std::set<const MqttChannel*> heard;
  for (int connection = 0; connection < 6; ++connection) {
    loseBroker();
    broker.online = true;
    // No connection lasts long enough for all twelve, so the set can fill up only if later
    // connections begin with devices that had no turn before.
    EXPECT_LT(begun(3s), 8);
    for (MqttChannel& channel : channels)
      if (channel.session()) heard.insert(&channel);
  }
  EXPECT_EQ(heard.size(), kDevices);
}

}  // namespace
}  // namespace uapubsub
