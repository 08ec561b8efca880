// Ports that listen at one broker: the log names those that obey one command together, and no
// others.
#include <gmock/gmock.h>

#include "driverkit/messages/packets.h"
#include "mqtt/pool.h"
#include "support/portbench.h"
#include "support/runninglog.h"

namespace {

// Starts a bench with two forwarding ports, 41 and 42, and compares the logged lines that contain
// a given phrase with the expected text. Site writes the configuration out of two Cloud
// descriptions, Changed edits its text where a case needs something else, and Said runs the bench
// and returns what was logged. The broker played here reports a connection at once and delivers no
// message, so the verdicts rest on the configuration and not on traffic.
struct Broker : MqttStandIn {
  Broker() { SetMqttStandIn(this); }
  ~Broker() override {
    mqtt_destroy();
    SetMqttStandIn(nullptr);
  }
  void created(int, const mqt_opts&) override {}
  bool connected(int) override { return true; }
  int publish(int, const std::string&, std::string_view) override { return 0; }
  void subscribe(int, const std::string&) override {}
  std::optional<MqttMessage> take(int) override { return std::nullopt; }
};

struct Cloud {
  std::string device;  // its first items
  std::string names = "Speed,Ua,Pump";
  std::string gateway = "hub-1";  // item 3
  std::string broker = "10.0.0.9";
};

// Pads items with commas up to count of them, so that what is appended next is item count, counted
// from 0. "a,b" and 4 give "a,b,,,". The items must not hold more commas than count, as the length
// would be negative.
std::string Line(const std::string& items, long count) {
  return items + std::string(count - std::ranges::count(items, ','), ',');
}

// Port 40 has the analogs Speed, which can be set, and Ua, and the digital Pump with its control.
// Ports 41 and 42 forward them.
std::string Site(const Cloud& first, const Cloud& second) {
  std::string site = "configbegin,128" + std::string(24, ',') +
                     "V2.07,,end\r\n"
                     "portbegin,40,502,10.0.0.1,3,0,0.0.0.0,0,bypass,,,,2,1,0,0,1,0,0,0,,3,0.03,0,"
                     "end\r\nmeasurebegin,1,,,,,,,,,,,,2,1,0,1,AOCTRL,1,1,0,end\r\n"
                     "pidnamebegin,Speed,Ua,Pump,end\r\nrtubegin,1,2,1,0,0,0,0,Fan,,,,end\r\n";
  for (int port = 41; const Cloud* cloud : {&first, &second})
    site += "portbegin," + std::to_string(port++) +
            ",0,10.0.0.2,3,0,0.0.0.0,0,MQTTPUBSUB,,,,2,1,0,0,0,0,0,0,,,,1,end\r\n"
            "measurebegin,40,1,,2,40,1,0,1,end\r\npidnamebegin," +
            cloud->names + ",end\r\nrtubegin,1,2,1,0,0,0,0,Fan,,,,end\r\n" +
            Line("protocolbegin,0,0," + cloud->gateway + ",0,2,," + cloud->broker, 32) + "1," +
            Line(cloud->device, 14) + "end\r\n";
  return site;
}

// The search goes on behind the inserted text, so a replacement that contains from is not replaced
// again. An empty from would match forever. Lines of both forwarding ports that hold the text are
// changed by one call.
std::string Changed(std::string site, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = site.find(from, at)) != site.npos; at += to.size())
    site.replace(at, from.size(), to);
  return site;
}

// The broker is declared before the bench, so it is there when the ports start and goes only after
// they have ended. The log is read while both still live.
std::string Said(const std::string& site, const char* what = "both obey") {
  const Broker broker;
  const PortBench gateway{std::vector<BenchPort>{}, {{"config.ini", site}}};
  return Logged(what);
}

TEST(SharedCommands, TheLogNamesWhoObeysTogether) {
  // Shared with the other tests, and therefore cleared below. ListeningTogetherIsNoFault has the
  // same smzzj pair and expects silence, because it runs without these entries.
  kit::downlinkPorts = {{40, 50}, {41, 51}};
  const std::pair<const char*, const char*> cases[] = {
      {"rvlp,2,,,7", "device 7 on //down (1 such)"},  // the bench has no serial number
      {"smzzj,0,gates", "turnstiles on gates (1 such)"},
      {"zvq,2,,,,,,w,m,1", "any point on Topic/w/m/1/system/WriteData (1 such)"},
      {"orvel,2,ads,,7", "Pump on ads/command/control/7 (2 such)"},
      {"snap7_jvd,2,up,,set", "Speed on set (1 such)"},
      {"aqara,2,up,,set", "Pump of Fan, hub-1, on set (2 such)"},
  };
  for (const auto& [device, what] : cases)
    EXPECT_EQ(Said(Site({device}, {device})),
              "ports 41 and 42 both obey commands for " + std::string(what) + "\n");
  kit::downlinkPorts.clear();
  // Each port of a pair has a client, and obeys.
  const Cloud jvd{"snap7_jvd,2,up,,set"};
  // The replacement fills two empty items behind the protocol, so the count of items stays the
  // same.
  EXPECT_EQ(Said(Changed(Site(jvd, jvd), "MQTTPUBSUB,,", "MQTTPUBSUB,41,42")),
            "ports 41 and 42 both obey commands for Speed on set (1 such)\n");
}

TEST(SharedCommands, TheLogTellsOfEachCloudsPair) {
  for (const char* device : {"snap7_jvd,2,up,,set", "mora,1,up"}) {
    for (const char* second : {"10.0.0.9", "10.0.0.8"}) {
      // Only the pairing decides: the line is expected with two different brokers as well as with
      // one, and without the pairing the same site is silent.
      const std::string site = Site({device}, {.device = device, .broker = second});
      EXPECT_EQ(Said(Changed(site, "MQTTPUBSUB,,", "MQTTPUBSUB,41,42"), "a pair"),
                "ports 41 and 42 are a pair, but a cloud has one port: both publish and obey\n");
      EXPECT_EQ(Said(site, "a pair"), "");
    }
  }
}

TEST(SharedCommands, ListeningTogetherIsNoFault) {
  // Several pairs are a case of the first test with one thing changed: device 8 for 7, Speed 2 for
  // Speed, another broker, or hub-2 for hub-1 where the command carries the gateway's name.
  const Cloud jvd{"snap7_jvd,2,up,,set"}, aqara{"aqara,2,up,,set"}, zvq{"zvq,2,,,,,,w,m,1"};
  const std::pair<Cloud, Cloud> cases[] = {
      {{"rvlp,2,,,7"}, {"rvlp,2,,,8"}},
      {{"rvlp,2,,,7"}, {"rvlp,1,,,7"}},
      {{"smzzj,0,gates"}, {"smzzj,0,gates"}},  // no port carries their commands
      {{"orvel,2,ads,,7"}, {"orvel,2,ads,,8"}},
      {{"dov_auth,2"}, {"dov_auth,2"}},
      {{"vandor,2,set"}, {"vandor,2,set"}},
      {{"mora,2,set"}, {"mora,2,set"}},
      {jvd, {.device = jvd.device, .names = "Speed 2,Ua,Pump 2"}},
      {jvd, {.device = jvd.device, .broker = "10.0.0.8"}},
      {aqara, {.device = aqara.device, .gateway = "hub-2"}},
      // Nobody can name the spare digital.
      {{.device = aqara.device, .names = "Speed,Ua,"},
       {.device = aqara.device, .names = "Flow,Ua,"}},
      {aqara, jvd},
  };
  for (const auto& [first, second] : cases)
    EXPECT_EQ(Said(Site(first, second)), "") << first.device << " " << second.device;
  // Nothing can be moved.
  const std::string readings = Changed(Site(zvq, zvq), "1,0,1,AOCTRL,1,1,0", "");
  EXPECT_EQ(Said(Changed(readings, "2,1,0,0,1,0", "2,1,0,0,0,0")), "");
}

}  // namespace
