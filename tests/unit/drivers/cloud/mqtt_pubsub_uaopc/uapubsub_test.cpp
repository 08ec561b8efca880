// The driver without a broker. Port 1 is a Modbus port that is never polled, so the workers of
// port 2 only wait, and a test builds a device's server itself.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <utime.h>

#include <filesystem>
#include <fstream>

#include "base/file.h"
#include "base/paths.h"
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/points/events.h"
#include "driverkit/points/image.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/identity.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/transport.h"
#include "drivers/cloud/mqtt_pubsub_uaopc/worker.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "stacks/opcua/codec.h"
#include "support/portbench.h"
#include "support/runninglog.h"

namespace uapubsub {
namespace {

namespace fs = std::filesystem;

// Runs the driver on a bench with a Modbus port as source, forwarding ports with two devices each
// by default, and a channel without a session. Site starts the ports and stops the workers of port
// 2; build makes the first device's server, and run advances the test clock and calls the update
// callbacks that a worker would call. Point tests write values, states or events to the source,
// run, and decode the nodes into quality, value and time. The others check identities, topics,
// file folders and documents that come from the same configuration.
constexpr char kDevices[] = "2,MODBUS,1,F,M,N,1-2-3,0,,2,varnel,1,G,M,N,4,0,1.5,,end";
constexpr char kUnits[] = "end\r\nrtubegin,2,3,2,1,1,3,1,1,1,0,0,0,0,One,,,,Two,,,";
constexpr char kTemplate[] = R"({"ProdIdentity":{"vendorname":""},"ProductComponentsTable":[
  {"ProductCompName":"","ProdCompSerialNumber":"?","ProdCompVersion":"?"},{},{},{}],
  "ProdCompTableLastChange":""})";

// Items by their number from 0.
std::string Line(std::map<int, std::string> items, const std::string& devices = kDevices) {
  std::string line;
  // The map is a copy because operator[] adds an empty item for each number it lacks. The device
  // lines always begin at item 30.
  for (int i = 0; i < 30; ++i) line += items[i] + ",";
  return line + devices;
}

// Gives the source and the forwarding port the same counts, as their points correspond one to one.
// kUnits goes behind the point lines and divides them: 3 of the 4 analogs and 2 of the 3 digitals
// belong to the first device, the rest to the second.
BenchPort Sized(BenchPort port) {
  port.analogs = 4, port.digitals = 3, port.counters = port.sams = 1, port.fixes = 3;
  port.controls = port.setpoints = 0;
  port.points += kUnits;
  return port;
}

// Has no session and refuses what is sent, so a server built on it has its nodes written by the
// callbacks but publishes nothing.
struct NoBroker : ua::pubsub::Channel {
  std::optional<unsigned> session() override { return std::nullopt; }
  ua::Status send(const ua::pubsub::Connection&, const ua::pubsub::BrokerTransport&,
                  std::string_view) override {
    return ua::kBadConnectionClosed;
  }
};

BenchPort Field() {
  return Sized({.protocol = "MODBUS",
                .settings = "0,0,a,1,0,3,30,0,0,0,end",
                .points = "1,MV,,,,,,0,,,,,1,1,INS,,,,,,0,,,,,1,1,BCR,,,2,,,0,,,,,2,"
                          ",,,0.5,,,,,,1,,,,,,,,,,1,,0,1,,,,,,1,,1,1,,,,,,1,,2,1,,,,,,1,"
                          "CDCTYPE,3,SPC,1,DPS,2,"});
}

BenchPort Cloud(const std::string& line = Line({})) {
  return Sized({.protocol = kProtocol,
                .settings = line,
                .forwarding = true,
                .points = "1,1,,4,1,1,0,3,1,1,,1,1,1,,1,1,1,,0,1,,3,"});
}

struct Site {
  explicit Site(const std::string& line = Line({}), PortBench::Files files = {})
      : Site({Field(), Cloud(line)}, std::move(files)) {}
  // port is looked up after the bench has started, which holds because bench is declared before
  // it. With the workers stopped, the test alone drives the devices.
  explicit Site(std::vector<BenchPort> ports, PortBench::Files files = {})
      : bench(std::move(ports), std::move(files)), port(*PortOf(1)) {
    for (Device& device : port.m_psDevices) device.worker.stop();
  }

  // The first device, as if its broker were there.
  void build() {
    server.emplace(port, port.m_psDevices[0], channel);
    port.connected = true;
    port.m_psDevices[0].channel = UA_PUBSUB_CHANNEL_RDY;
  }
  // One run is one second of the test clock, so a count of runs is also a time in seconds. The
  // clock moves before the callbacks, which therefore stamp the new second.
  void run(int runs = 1) {
    for (int i = 0; i < runs; ++i) {
      AdvanceTestClock(1);
      server->points.valueUpdateCallbackForTimeSeries();
      server->points.valueUpdateCallbackForEvent(2);
    }
  }
  // The prefix is that of the first device, the only one for which build makes a server. The
  // node's value wraps a structure, and its bare bytes are returned.
  std::string body(const char* point) {
    const ua::NodeId id{1, std::string("002_001") + point};
    return ua::Decoder(server->publisher.nodes().read(id).value.body).object().body;
  }
  // Its quality, and its bytes behind the time.
  std::string shown(const char* point) {
    // Byte 0 is the quality and stays. Bytes 1 to 11 go, the last eight of them being the time
    // that time() reads from offset 4. An analog of 1.5 leaves 00 and then 00 00 C0 3F, the float
    // with its low byte first.
    const std::string bytes = body(point).erase(1, 11);
    return ToHex(reinterpret_cast<const BYTE*>(bytes.data()), bytes.size());
  }
  ua::DateTime time(const char* point) { return ua::Decoder(body(point).substr(4)).time(); }

  PortBench bench;
  Port& port;
  NoBroker channel;
  std::optional<DeviceServer> server;
};

// Puts the event into the point's own ring only. Its date lies years before the bench's clock, so
// an event's time can be told from the time of a run.
void Event(int point, BYTE status) {
  SOE_DEF event{.bStatus = status, .bState = 1, .SoeTime = {.Year = 2020, .Month = 1, .Day = 1}};
  SetPntMsg(0, point, &event, PNT_DI, PNT_SOE_RING);
}

TEST(UaPubSubConfig, ItemsAndDeviceLines) {
  Site site(Line({{4, "7"},
                  {10, "a**b*"},
                  {14, "3"},
                  {18, "c.p12"},
                  {21, "../c.pin"},
                  {22, "HIGH"},
                  {26, "6"},
                  {27, "key"},
                  {29, "0123456789abcdefghi"}}),
            {{"mqttopcpubsub/c.p12", "bundle"}, {"mqttopcpubsub/c.pin", "pin"}});
  const mqt_opts& opts = site.port.opts;
  // Each star of item 10 becomes an at sign, so a**b* gives a@@b@. Neither the 7 of item 4 nor the
  // 3 of item 14 comes through as a version or a will_qos.
  EXPECT_EQ(std::tie(opts.MQTTVersion, opts.password, opts.keepalive, opts.will_qos, opts.ciphers),
            std::tuple(5, "a@@b@", 20, 0, "HIGH"));
  EXPECT_EQ(site.port.cipher.encrypt("plain"), "plain");
  // Of nineteen characters the first seventeen are kept.
  EXPECT_EQ(site.port.topicnameprefix, "0123456789abcdefg");
  EXPECT_EQ(ReadFile(FilePath("/opt/c.p12"), 99), "bundle");
  // Item 21 names a file above the folder /opt, and nothing may be written there.
  EXPECT_FALSE(fs::exists(FilePath("/c.pin")));
  const auto facts = [&](int i) {
    const Device& device = site.port.m_psDevices.at(i);
    return std::tuple(device.opts.topic, device.publish_key_cycle, device.publish_meta_cycle,
                      device.points[PNT_AI].start, findProvDeviceNo(site.port, i, 0));
  };
  // The serial number loses its hyphens. The first device leaves its publishing cycle empty and
  // gets 30, and its meta cycle of 2 becomes 120 seconds; the second gives 1.5, and its empty meta
  // cycle becomes 900. Its analogs start at 3, behind the three of the first.
  EXPECT_EQ(facts(0), std::tuple("F_M_N_123", 30, 120, 0, 0));
  EXPECT_EQ(facts(1), std::tuple("G_M_N_4", 1.5, 900, 3, 1));
}

TEST(UaPubSubConfig, APrefixEndsWithAWholeCharacter) {
  std::string prefix, kept;
  // Nine characters of two bytes make 18, one more than the prefix may have. A cut at 17 would
  // halve the ninth, so eight are left, and they come out as UTF-8.
  for (int i = 0; i < 9; ++i) prefix += "\xCB\xAE";  // 水
  for (int i = 0; i < 8; ++i) kept += "水";
  EXPECT_EQ(Site(Line({{29, prefix}})).port.topicnameprefix, kept);
}

TEST(UaPubSubConfig, AnUnknownTypeEndsTheRangesAndTheToolHearsOfEveryDevice) {
  // The line announces three devices, and the first has an empty type. No device gets a source
  // port then, but the message to the tool still has one byte for each of the three.
  Site site(Line({}, "3,,1,F,M,N,1,0,,,modbus,end"));
  for (const int device : {0, 1, 2}) EXPECT_EQ(findProvPortNo(site.port, device), -1);
  site.bench.run(30ms);
  EXPECT_EQ(site.bench.toolMessages.back().command, 0x8314);
  EXPECT_THAT(site.bench.toolMessages.back().data, testing::ElementsAre(0, 0, 0));
}

TEST(UaPubSubConfig, WhatAnExpressionComputesHasNoSourcePort) {
  Site site;
  ProvAiTable(*SioParam[1].m_psVelox)[0].PortNo = 1;  // the forwarding port itself
  // The search passes over the entry that names the forwarding port and finds port 0 at another
  // point of the device.
  EXPECT_EQ(findProvPortNo(site.port, 0), 0);
}

TEST(UaPubSubConfig, OfTwoPortsWithOneFirstDeviceTheFirstKeepsTheClientId) {
  for (const bool firstBegins : {true, false}) {
    Site site({Field(), Cloud(), Cloud()});
    Port& second = *PortOf(2);
    for (Device& device : second.m_psDevices) device.worker.stop();
    // Both orders must end alike: the number of the port decides and not who comes first. The
    // second port has index 2 and so adds -com3.
    for (Port* port :
         firstBegins ? std::array{&site.port, &second} : std::array{&second, &site.port})
      SettleIdentity(*port, port->m_psDevices[0], 0, 0);
    EXPECT_EQ(site.port.opts.clientid, "F_M_N_123");
    EXPECT_EQ(second.opts.clientid, "F_M_N_123-com3");
  }
}

TEST(UaPubSubTopics, TheKindOfMessageGivesTheEndWhileThereIsRoom) {
  EXPECT_EQ(TopicOf("", "T", UA_DATASETMESSAGE_KEEPALIVE), "T/o/opcua/v3/u/d/f");
  // The end has 17 characters. A name of 186 gives 1 + 186 + 17 = 204; one of 187 leaves the end
  // out and gives 1 + 187 = 188; one of 300 is cut, so that the whole has 214.
  for (const auto& [name, topic] : {std::pair{186, 204u}, {187, 188u}, {300, 214u}})
    EXPECT_EQ(TopicOf("p", std::string(name, 'x'), UA_DATASETMESSAGE_DATAKEYFRAME).size(), topic);
  // As long as the configuration lets a Chinese name be.
  std::string name;
  while (name.size() < 156) name += "水";
  EXPECT_EQ(TopicOf("p", name, UA_DATASETMESSAGE_DATAKEYFRAME), "p" + name + "/o/opcua/v3/u/d/t");
}

TEST(UaPubSubPoints, EachKindAndClassHasItsStructure) {
  Site site;
  site.build();
  EXPECT_EQ(site.shown("a0001"), "01 00 00 00 00");
  EXPECT_EQ(site.shown("d0002"), "01 01");
  // Gets past the first runs, in which points are written whether they changed or not. What is
  // written from here on has been noticed as a change.
  site.run(30);
  kit::WriteValue(0, PNT_AI, 0, 1.5f);
  kit::WriteRaw(0, PNT_AI, 1, static_cast<DWORD>(-2));
  kit::WriteRaw(0, PNT_AI, 2, 7);
  kit::WriteValue(0, PNT_SAM, 0, 2.0f);
  // Does not fit into 32 bits, so the expected bytes show that the upper half survives: eight
  // bytes of count, low byte first, and then 0.5 as a float. The analog a0003 has the same form
  // with 7 and 2.0.
  kit::WriteCounter(0, 0, 0x100000005);
  FIX_DEF* settings = FixTable(*SioParam[0].m_psVelox);
  settings[0].fixdatavalue.fValue = 1.0f;
  // Both settings hold 2, but the one of class SPC shows 01 and the one of class DPS shows 02.
  settings[1].fixdatavalue.bStatus = settings[2].fixdatavalue.bStatus = 2;
  site.run();
  for (const auto& [point, bytes] :
       std::map<const char*, const char*>{{"a0001", "00 00 00 C0 3F"},
                                          {"a0002", "00 FE FF FF FF"},
                                          {"a0003", "00 07 00 00 00 00 00 00 00 00 00 00 40"},
                                          {"p0001", "01 05 00 00 00 01 00 00 00 00 00 00 3F"},
                                          {"s0001", "00 00 00 00 40"},
                                          {"f0001", "00 00 00 80 3F"},
                                          {"f0002", "00 01"},
                                          {"f0003", "00 02"}})
    EXPECT_EQ(site.shown(point), bytes) << point;
  // The ten are the first device's points: three analogs, two digitals, a counter, a SAM value and
  // three settings.
  EXPECT_EQ(site.server->timeSeries.fields.size(), 5u);
  EXPECT_EQ(site.server->events.fields.size(), 5u);

  // States 1 and 3 count as on, 2 and 0 as off. A single point shows them as 1 and 0, a double one
  // as 2 and 1. On and off alternate here, so each round is a change.
  for (const auto& [state, single, twofold] : {std::tuple{1, "00 01", "00 02"},
                                               {2, "00 00", "00 01"},
                                               {3, "00 01", "00 02"},
                                               {0, "00 00", "00 01"}}) {
    for (const int point : {0, 1}) kit::WriteState(0, point, state);
    site.run();
    EXPECT_EQ(site.shown("d0001"), single) << state;
    EXPECT_EQ(site.shown("d0002"), twofold) << state;
  }
}

TEST(UaPubSubPoints, After29RunsOnlyChangesAreWrittenAndOfADeadSourceOnlyQualities) {
  Site site;
  kit::WriteValue(0, PNT_AI, 0, 1.5f);
  site.build();
  site.run(29);
  // The 29th run still wrote the unchanged value, so this is the time the point keeps during the
  // next five. The test clock moves only when it is advanced, which allows an exact comparison.
  const ua::DateTime last = UA_DateTime_now();
  site.run(5);
  EXPECT_EQ(site.time("a0001"), last);

  site.port.m_psDevices[0].channel = UA_PUBSUB_CHANNEL_CLOSED;
  kit::WriteValue(0, PNT_AI, 0, 2.0f);
  site.run();
  EXPECT_EQ(site.time("a0001"), last);
  // The loss of quality is written although the channel is closed, and the value 2.0, held back
  // until now, goes along with it.
  kit::MarkInvalid(0, PNT_AI, 0, 1);
  site.run();
  EXPECT_EQ(site.shown("a0001"), "01 00 00 00 40");
}

TEST(UaPubSubPoints, EventsLeaveOneARunAndAStaleStateDoesNotUndoThem) {
  Site site;
  kit::WriteState(0, 0, 0);
  site.build();
  site.run(30);
  // The three are queued before the next run, and a run takes one, so that each change gets a
  // message of its own.
  for (const BYTE status : {1, 0, 1}) Event(0, status);
  for (const char* bytes : {"00 01", "00 00", "00 01"}) {
    site.run();
    EXPECT_EQ(site.shown("d0001"), bytes);
    EXPECT_EQ(site.time("d0001"), 132223104000000000);  // 2020-01-01
  }
  // The state in the table is still the 0 from before the events, and must not switch the point
  // back.
  site.run(3);
  EXPECT_EQ(site.shown("d0001"), "00 01");

  Event(0, 0);
  // Newer than the event, so it counts, but only in the run after the one that shows the event.
  kit::WriteState(0, 0, 1);  // later, and without an event
  for (const char* bytes : {"00 00", "00 01"}) {
    site.run();
    EXPECT_EQ(site.shown("d0001"), bytes);
  }
}

// Of a pick-up that is over by the next run, some relays' events tell the beginning only.
TEST(UaPubSubPoints, TheStateEndsATripWhoseEventsDoNot) {
  Site site;
  kit::WriteState(0, 0, 0);
  site.build();
  site.run(30);
  constexpr ua::DateTime kTripped = 132223104000000000;
  DAY_TIME tripped{.Year = 2020, .Month = 1, .Day = 1};
  const auto shows = [&](const char* bytes, ua::DateTime time) {
    EXPECT_EQ(site.shown("d0001"), bytes);
    EXPECT_EQ(site.time("d0001"), time);
  };
  kit::WriteEvent(0, 0, 1, tripped, kit::kByItself);
  // Both states are written before the next run, so the table already says off when the event is
  // taken.
  for (const BYTE state : {1, 0}) kit::WriteState(0, 0, state);
  site.run();
  shows("00 01", kTripped);
  site.run();
  // The end has no event to give it a time, so it bears that of the run that noticed it. Ten
  // further runs must not move it.
  const ua::DateTime read = UA_DateTime_now();
  site.run(10);
  shows("00 00", read);

  // Another's states are read behind its events, which they don't move.
  tripped.Sec = 1;
  kit::WriteEvent(0, 0, 1, tripped, kit::kByItself);
  site.run(8);
  kit::WriteState(0, 0, 1);
  site.run(12);
  // The time counts steps of 100 ns, so the one second added to the event is 10'000'000. The state
  // that was read eight runs later agrees with the event and leaves its time alone.
  shows("00 01", kTripped + 10'000'000);
}

// Data concentrators pass events on at once, and their states later.
TEST(UaPubSubPoints, ABreakerThatHasTrippedIsNotClosedAgainUntilItsStateFollows) {
  constexpr ua::DateTime kTripped = 132223104000000000;
  // Whether it was away when the breaker tripped, and when its states are read again.
  for (const auto& [away, readAgain] : {std::pair(false, 2), {true, 2}, {true, 15}}) {
    SCOPED_TRACE(std::to_string(away) + " " + std::to_string(readAgain));
    Site site;
    kit::WriteState(0, 0, 1);
    site.build();
    site.run(30);
    if (away) {
      kit::MarkInvalid(0, PNT_DI, 0, 1);
      site.run();
    }
    kit::WriteEvent(0, 0, 0, DAY_TIME{.Year = 2020, .Month = 1, .Day = 1}, kit::kByItself);
    for (int second = 0; second < 40; ++second) {
      // Until second 25 the table says closed though the breaker has tripped, as a late source
      // would. The event has to hold against that, and the state that then agrees must not give it
      // a new time.
      if (second >= readAgain) kit::WriteState(0, 0, second < 25);
      site.run();
      EXPECT_EQ(site.shown("d0001"), "00 00") << second;
      EXPECT_EQ(site.time("d0001"), kTripped) << second;
    }
    // The table has said open in the meantime, so this is a real change and not the old state
    // again. It is shown at once, with the time of the run.
    kit::WriteState(0, 0, 1);  // later, and without an event
    site.run();
    EXPECT_EQ(site.shown("d0001"), "00 01");
    EXPECT_EQ(site.time("d0001"), UA_DateTime_now());
  }
}

TEST(UaPubSubPoints, ABreakerThatHasReclosedIsNotOpenAgainWhenItsStatesFollow) {
  Site site;
  kit::WriteState(0, 0, 1);
  site.build();
  site.run(30);
  for (int second = 0; second < 45; ++second) {
    if (second == 5 || second == 8)
      kit::WriteEvent(0, 0, second == 8, DAY_TIME{.Year = 2020, .Month = 1, .Day = 1},
                      kit::kByItself);
    // The states repeat the events ten seconds later: open at 5 and closed at 8 become 15 and 18.
    // Only seconds 5 to 7 may show an open breaker; the late copy must not look like a second
    // trip.
    kit::WriteState(0, 0, second < 15 || second >= 18);
    site.run();
    EXPECT_EQ(site.shown("d0001"), second >= 5 && second < 8 ? "00 00" : "00 01") << second;
  }
}

// As a relay tells it, with or without an entry in the point's own ring.
TEST(UaPubSubPoints, AShortTripArrivesWhole) {
  Site site;
  kit::WriteState(0, 0, 0);
  site.build();
  site.run(30);
  const DAY_TIME first{.Year = 2020, .Month = 1, .Day = 1, .Hour = 8};
  for (const bool ring : {false, true}) {
    for (int i = 0; i < 20; ++i) {
      DAY_TIME time = first;
      time.Min = static_cast<BYTE>(i);
      // The second round lies an hour later, so its events do not carry the times of the first.
      time.Hour += ring;
      kit::WriteEvent(0, 0, i % 2 == 0, time, kit::kByItself, {.ring = ring});
      kit::WriteState(0, 0, i % 2 == 0);
    }
    for (int i = 0; i < 20; ++i) {
      site.run();
      EXPECT_EQ(site.shown("d0001"), i % 2 == 0 ? "00 01" : "00 00") << i;
      // The base is eight o'clock on that day. A minute is 600'000'000 steps of 100 ns, and the
      // round with the ring adds 60 of them. Event i has to leave in run i, though all twenty were
      // written before the first run.
      EXPECT_EQ(site.time("d0001"), 132223392000000000 + (i + 60 * ring) * 600'000'000LL) << i;
    }
    site.run(3);
    EXPECT_EQ(site.time("d0001"), 132223392000000000 + (19 + 60 * ring) * 600'000'000LL);
  }
  kit::WriteEvent(0, 0, 1, DAY_TIME{}, kit::kByItself);  // of a relay that doesn't know the time
  site.run();
  EXPECT_EQ(site.shown("d0001"), "00 01");
  EXPECT_EQ(site.time("d0001"), UA_DateTime_now());
}

TEST(UaPubSubPoints, LocalTimesLeaveAsUtc) {
  const char* const before = std::getenv("TZ");
  // A copy, because setenv may invalidate what getenv returned. A zone that was not set is left as
  // UTC.
  const std::string kept = before != nullptr ? before : "UTC";
  setenv("TZ", "CST-8", 1);
  tzset();
  // In the TZ notation CST-8 is eight hours ahead of UTC, so 8:00 local is midnight. The 5 ms are
  // 50'000 steps of 100 ns.
  EXPECT_EQ(getdatetime({.Year = 2020, .Month = 1, .Day = 1, .Hour = 8, .mSec = 5}),
            132223104000050000);  // 2020-01-01 00:00:00.005
  // A date that does not exist gives 0.
  EXPECT_EQ(getdatetime({.Year = 2020, .Month = 13}), 0);
  setenv("TZ", kept.c_str(), 1);
  tzset();
}

TEST(UaPubSubPoints, AnIec61850SourceGivesItsOwnTimesAndItsTopic) {
  Site site;
  SIO_PARAM_VELOX_DEF& source = *SioParam[0].m_psVelox;
  const BYTE modbus = SioParam[0].ProtocolIdx;
  // The port was started as Modbus and is only relabelled, which is enough for the code that asks
  // for the source's protocol.
  SioParam[0].ProtocolIdx = static_cast<BYTE>(GetPortProtocolIdx("IEC61850CLIENT"));
  source.m_pStrDeviceModel[0] = strdup("ABCDEFGH");
  source.m_pStrDeviceName[0] = strdup("IED1");
  source.m_pStrDeviceSerNum[0] = strdup("77");
  Device& device = site.port.m_psDevices[0];
  // The source's texts replace the configured ones, and the model is cut to six characters. The
  // second pass runs with m_pSameDeviceIdx raised by one, which adds C2 to the name.
  for (const char* topic : {"F_ABCDEF_IED1_77", "F_ABCDEF_IED1C2_77"}) {
    SettleIdentity(site.port, device, 0, 0);
    EXPECT_EQ(device.opts.topic, topic);
    ++source.m_pSameDeviceIdx;
  }
  // Settled by the first pass; the later change of the topic does not alter it.
  EXPECT_EQ(site.port.opts.clientid, "F_ABCDEF_IED1_77");
  site.build();
  Event(0, 1);
  site.run();
  EXPECT_EQ(site.time("d0001"), 132223104000000000);  // 2020-01-01
  // Put back before the bench ends, so that the port is shut down as the Modbus port it was
  // started as.
  SioParam[0].ProtocolIdx = modbus;
}

TEST(UaPubSubFiles, TheAssetDocumentIsTheTemplateFilledIn) {
  Site site(Line({}), {{"mqttopcpubsub/AssetInfo.json", kTemplate}});
  // The product name is the part before the first underscore, and the serial number is what stands
  // behind the third, even with an underscore of its own: F and S1_S2. The protocol goes behind
  // the template's four entries as a fifth.
  site.port.m_psDevices[0].opts.topic = "F_M_N_S1_S2";
  SettleIdentity(site.port, site.port.m_psDevices[0], 0, 0);
  ReCreateAssetInfoFile(1, 0, 0, 0);
  const WaitingFile file = GetAndJudgeMqtt_pubsub_uaopcFileName(1, 0, 0).value();
  const Json document = Json::Parse(ReadFile(file.path, 9999).value());
  EXPECT_EQ(document["ProdIdentity"]["VendorName"].text(), "SIEMENS");
  EXPECT_EQ(document["ProductComponentsTable"].compact(),
            R"([{"ProductCompName":"F","ProdCompSerialNumber":"S1_S2","ProdCompVersion":"?"},)"
            R"({},{},{},{"protocol":"MODBUS"}])");
  EXPECT_THAT(file.stem, testing::MatchesRegex("AssetInfo@2024-03-01T..-00-00-000"));
  EXPECT_THAT(document["ProdCompTableLastChange"].compact(), testing::EndsWith(":00:00.000\""));
}

// It need not tell its model, and is configured with one.
TEST(UaPubSubFiles, AnIec61850DeviceWithoutTextsIsNamedByItsTopic) {
  Site site(Line({}), {{"mqttopcpubsub/AssetInfo.json", kTemplate}});
  const BYTE modbus = SioParam[0].ProtocolIdx;
  SioParam[0].ProtocolIdx = static_cast<BYTE>(GetPortProtocolIdx("IEC61850CLIENT"));
  SettleIdentity(site.port, site.port.m_psDevices[0], 0, 0);
  ReCreateAssetInfoFile(1, 0, 0, 0);
  // The other protocol is needed only while the document is made. No texts were set, so name and
  // serial number come from the topic F_M_N_123.
  SioParam[0].ProtocolIdx = modbus;
  const WaitingFile file = GetAndJudgeMqtt_pubsub_uaopcFileName(1, 0, 0).value();
  EXPECT_EQ(
      Json::Parse(ReadFile(file.path, 9999).value())["ProductComponentsTable"].at(0).compact(),
      R"({"ProductCompName":"F","ProdCompSerialNumber":"123","ProdCompVersion":"?"})");
}

// Its files are looked for under the main port, which has the points.
TEST(UaPubSubFiles, TheAssetDocumentOfADeviceThatNamesTheSecondLineOfAPair) {
  BenchPort line = Field();
  // Ports are numbered from 1 here, so the pair is the ports with index 2 and 3. The document is
  // asked for under 3 and has to turn up under 2.
  line.pair = "3,4";
  Site site({Field(), Cloud(), line, line}, {{"mqttopcpubsub/AssetInfo.json", kTemplate}});
  ReCreateAssetInfoFile(1, 0, 3, 0);
  EXPECT_TRUE(GetAndJudgeMqtt_pubsub_uaopcFileName(1, 0, 2));
}

TEST(UaPubSubFiles, TheFileThatWasOfferedIsTheOneDeleted) {
  Site site;
  site.build();
  const std::string folder = NetfileFolder("", 1, 0, 0);
  const auto put = [&](const char* name, std::time_t time, std::size_t size = 1) {
    const std::string path = folder + "/" + name;
    std::ofstream{path}.close();
    fs::resize_file(path, size);
    const utimbuf times{time, time};
    utime(path.c_str(), &times);
  };
  const auto offered = [&] {
    site.server->file.valueUpdateCallbackForFile();
    const auto& fields = site.server->files.fields;
    return fields.empty() ? "" : fields.begin()->second.meta.name;
  };
  // These have the oldest times and still are not offered: one is too large, one is named as an
  // unfinished part, and one is a link.
  put("huge.zip", 100, 17'000'000);
  put("half.zip.part", 100);
  fs::create_symlink("huge.zip", folder + "/link.zip");
  EXPECT_EQ(offered(), "");
  put("b.zip", 300);
  EXPECT_EQ(offered(), "F_M_N_123@b.zip");
  // Older than b.zip, but a file that has been offered stays until it is sent. Otherwise sent()
  // would delete a file other than the one that left.
  put("c.json", 200);
  EXPECT_EQ(offered(), "F_M_N_123@b.zip");
  site.server->file.sent();
  EXPECT_FALSE(fs::exists(folder + "/b.zip"));
  EXPECT_EQ(offered(), "F_M_N_123@c.json");
  site.server->file.sent();
  EXPECT_EQ(offered(), "");
  // The three that were never offered are still there; only what was sent is deleted.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 3);
}

TEST(UaPubSubFiles, OneThatTheCloudRefusesLeavesSeldomAndBehindTheOthers) {
  Site site;
  site.build();
  const std::string folder = NetfileFolder("", 1, 0, 0);
  std::ofstream{folder + "/bad.zip"}.close();
  int tries = 0;
  unsigned session = 1;
  const auto offered = [&] {
    site.server->file.valueUpdateCallbackForFile();
    const auto& fields = site.server->files.fields;
    return fields.empty() ? "" : fields.begin()->second.meta.name;
  };
  // Makes one attempt at most every ten seconds and reports it as failed. With ends, each failure
  // is followed by a new session number, as if the connection had broken.
  const auto run = [&](int seconds, bool ends) {
    for (tries = 0; seconds > 0; seconds -= 10) {
      AdvanceTestClock(10);
      if (offered().empty()) continue;
      EXPECT_EQ(offered(), "F_M_N_123@bad.zip");
      ++tries;
      site.server->file.failed(session);
      session += ends;
    }
  };
  // A failure that takes the connection along is not held against the file, so each of the 60
  // steps tries it again.
  run(600, true);  // the line is weak
  EXPECT_EQ(tries, 60);
  // Now the session outlives the failures, so the file itself is taken for the cause. Of 360 steps
  // only 4 to 8 may try it, and in the day that follows only 2 to 4 of 8640.
  run(3600, false);
  EXPECT_GE(tries, 4);
  EXPECT_LE(tries, 8);
  run(24 * 3600, false);
  EXPECT_GE(tries, 2);
  EXPECT_LE(tries, 4);

  // After a day the refused file is due again, and a new one still goes first. The refused one is
  // not given up: it is offered next and can be sent.
  AdvanceTestClock(24 * 3600);
  std::ofstream{folder + "/good.zip"}.close();
  EXPECT_EQ(offered(), "F_M_N_123@good.zip");
  site.server->file.sent();
  EXPECT_EQ(offered(), "F_M_N_123@bad.zip");
  site.server->file.sent();
  EXPECT_EQ(offered(), "");
}

TEST(UaPubSubFiles, OfEachPortThatTheDeviceHasPointsOf) {
  Site site({Field(), Cloud(), Field()});
  // Gives the first device an analog from the port with index 2 besides those of port 0, so it has
  // a folder for each of the two sources.
  ProvAiTable(*SioParam[1].m_psVelox)[1].PortNo = 2;
  site.build();
  for (const int source : {0, 2})
    std::ofstream{NetfileFolder("", 1, 0, source) + "/" + std::to_string(source) + ".zip"}.close();
  std::set<std::string> offered;
  for (int i = 0; i < 2; ++i) {
    site.server->file.valueUpdateCallbackForFile();
    for (const auto& [id, field] : site.server->files.fields) offered.insert(field.meta.name);
    site.server->file.sent();
  }
  EXPECT_THAT(offered, testing::ElementsAre("F_M_N_123@0.zip", "F_M_N_123@2.zip"));
}

// Another device or port in the middle of a site gives those behind it other numbers.
TEST(UaPubSubFiles, FollowTheirDevices) {
  Site site;
  const auto file = [](int device, int port) {
    return NetfileFolder("", 1, device, port) + "/a.zip";
  };
  std::ofstream{file(1, 0)}.close();
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_TRUE(fs::exists(file(1, 0)));
  // Each device now has the other's topic, as if their lines had changed places. The topic decides
  // whose files these are, so the file moves to number 0.
  std::swap(site.port.m_psDevices[0].opts.topic, site.port.m_psDevices[1].opts.topic);
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_TRUE(fs::exists(file(0, 0)));
  EXPECT_FALSE(fs::exists(file(1, 0)));
  // The device has no points of a port 7. A file in that folder still belongs to its topic and is
  // brought back to the port that the device does have.
  fs::rename(file(0, 0), file(0, 7));
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_TRUE(fs::exists(file(0, 0)));
  // No device has the old topic any more, so the file is deleted and not handed to whoever has the
  // number now.
  site.port.m_psDevices[0].opts.topic = "another";
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_FALSE(fs::exists(file(0, 0)));
}

// The same devices for two brokers.
TEST(UaPubSubFiles, FollowTheirDevicesOnTheirOwnPorts) {
  Site site({Field(), Cloud(), Cloud()});
  const auto file = [](int port, int device) { return NetfileFolder("", port, device, 0) + "/a"; };
  // Both ports have the same two topics. Each file holds the number of its port, which would show
  // if one had moved across.
  for (const int port : {1, 2}) std::ofstream{file(port, 1)} << port;
  GetAndDeleteUnusedNetfileSubDir();
  for (const int port : {1, 2}) {
    auto& devices = PortOf(port)->m_psDevices;
    std::swap(devices[0].opts.topic, devices[1].opts.topic);
  }
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_EQ(ReadFile(file(1, 0)), "1");
  EXPECT_EQ(ReadFile(file(2, 0)), "2");
  // A line that was cut tells no topic.
  PortOf(2)->m_psDevices.clear();
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_EQ(ReadFile(file(2, 0)), "2");
}

TEST(UaPubSubFiles, OnlyTheFoldersOfConfiguredDevicesStay) {
  Site site;
  const std::string kept = NetfileFolder("", 1, 1, 0), root = NetfileFolder("", -1, -1, -1);
  // There is no device 2, so this folder is to be deleted. A deletion that followed the link would
  // empty the folder that has to stay.
  fs::create_directory_symlink(kept, NetfileFolder("", 1, 2, 0) + "/link");
  // Port 0 forwards nothing, so the folder made for it here has to go as well.
  NetfileFolder("", 0, 0, 0);
  std::ofstream{kept + "/a.zip"}.close();
  std::ofstream{root + "/stray.zip"}.close();
  GetAndDeleteUnusedNetfileSubDir();
  EXPECT_EQ(std::distance(fs::directory_iterator(root), {}), 2);  // one for each device
  EXPECT_TRUE(fs::exists(kept + "/a.zip"));
}

// They are copied to the folder from which the gateway is started.
TEST(UaPubSubFiles, ACertificateReplacesAnotherButNoProgram) {
  Site site(Line({}), {{"mqttopcpubsub/gw.crt", "new"}});
  const std::string folder = FilePath(paths::kOptFolder) + "/";
  fs::create_directories(folder);
  // The target is relative to the folder, so the link leads to the launch.sh beside it.
  fs::create_symlink("launch.sh", folder + "link");
  // The content is written to file, and the copy goes to name. The two differ where one program is
  // reached in another way, through ./ or the link. Its first bytes tell a program, not its name:
  // a script's #! or the ELF mark.
  const struct {
    std::string file, stands, name;
    bool stays;
  } cases[] = {{"launch.sh", "#!/bin/sh\n", "launch.sh", true},
               {"launch.sh", "#!/bin/sh\n", "./launch.sh", true},
               {"launch.sh", "#!/bin/sh\n", "link", true},
               {"velox", "\177ELF\2\1\1", "velox", true},
               {"gw.crt", "old", "gw.crt", false},
               {"gw.pin", "1", "gw.pin", false}};
  for (const auto& [file, stands, name, stays] : cases) {
    std::ofstream{folder + file} << stands;
    GetMqttOpcPubSubFileFromDSFileSystem("mqttopcpubsub/gw.crt", "/opt/" + name);
    EXPECT_EQ(ReadFile(folder + name), stays ? stands : "new") << name;
    // A refusal has to be logged under the name that was asked for, and a replacement must not be.
    EXPECT_EQ(Logged("/opt/" + name + " is a program").empty(), !stays) << name;
  }
}

TEST(UaPubSubDocument, ADevicesValuesAsJson) {
  Site site;
  kit::WriteValue(0, PNT_AI, 3, 1.5f);
  // Device 1 is the second one. Its points are numbered through the whole port, so its only analog
  // is a4 and its only digital d3. The text between the two ends is not compared.
  EXPECT_THAT(build_pubsubuaopc_json_data(site.port, 1),
              testing::AllOf(testing::StartsWith(R"({"cmdId":103,"gatewaySn":)"),
                             testing::EndsWith(R"(,"ai_1a4":1.5,"di_1d3":0})")));
}

}  // namespace
}  // namespace uapubsub
