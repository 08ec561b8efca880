// The pool, the offline folder and the options, without a broker; mqttclient_test.py has one.
#include "mqtt/pool.h"

#include <gmock/gmock.h>

#include <set>

#include "mqtt/commandline.h"
#include "mqtt/offline.h"
#include "support/filetest.h"

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using namespace std::string_literals;

class Pool : public FileTest, MqttStandIn {
 protected:
  void SetUp() override {
    FileTest::SetUp();
    Folder("/opt");
    // The names of stored messages are made from local time, so the expected ones hold only in a
    // fixed zone.
    setenv("TZ", "UTC", 1);
    tzset();
    // One millisecond before a full minute: the next free name has to carry over, from 080059999
    // to 080100000.
    SetTestClock(1709280059.9995);  // 2024-03-01 08:00:59.999
    SetMqttStandIn(this);
  }
  void TearDown() override {
    // The pool must let go of this object before the fixture is gone.
    SetMqttStandIn(nullptr);
    FileTest::TearDown();
  }
  static void Create(int commid, int reback) {
    mqt_opts opts{{}, {}, reback};
    mqtt_create_client(commid, &opts);
  }
  // A set sorts the names, which for names of equal width is their order in time. A folder that
  // doesn't exist throws, so an empty result means that it is there and empty.
  std::set<std::string> Stored(const std::string& owner) {
    std::set<std::string> names;
    for (const auto& file : fs::directory_iterator(root_ + "/opt/zvq_offlinedata/" + owner))
      names.insert(file.path().filename());
    return names;
  }

  void created(int, const mqt_opts&) override {}
  bool connected(int) override { return online; }
  int publish(int, const std::string& topic, std::string_view payload) override {
    if (online) sent.push_back(topic + " " + std::string(payload));
    return online ? 0 : MqttClient::kDisconnected;
  }
  void subscribe(int, const std::string&) override {}
  std::optional<MqttMessage> take(int) override { return std::nullopt; }

  bool online = false;
  std::vector<std::string> sent;
};

TEST_F(Pool, RefusedMessagesOfOneMillisecondAreAllKept) {
  // Client 2 keeps what was refused and client 3, with reback 0, doesn't. Folders count from one:
  // client 2 owns "03", and "04" must not appear.
  Create(2, 1);
  Create(3, 0);
  for (const int commid : {2, 3})
    for (const std::string& payload : {"a\0b\nc"s, "second"s})
      EXPECT_EQ(put_msg_to_mqtt_publish(commid, "up", payload), MqttClient::kDisconnected);
  EXPECT_THAT(Stored("03"), ElementsAre("20240301080059999", "20240301080100000"));
  EXPECT_EQ(Read("/opt/zvq_offlinedata/03/20240301080059999"), "up\na\0b\nc"s);
  EXPECT_FALSE(Exists("/opt/zvq_offlinedata/04"));

  online = true;
  // One round more than there are messages, to show that none is sent twice.
  for (int i = 0; i < 3; ++i) mqtt_allport();
  EXPECT_THAT(sent, ElementsAre("up a\0b\nc"s, "up second"));
}

TEST_F(Pool, FullOfflineFoldersLoseTheirOldest) {
  for (const char* name : {"01/101", "02/102", "01/103"}) {
    Write("/opt/zvq_offlinedata/"s + name, "");
    fs::resize_file(root_ + "/opt/zvq_offlinedata/" + name, 10'000'000);
  }
  EXPECT_EQ(save_offline_data(0, "new", "up"), 3);
  FinishTrimming();
  // The limit holds for all owners together. Without 101 there are still 20,000,000 bytes and the
  // new message, so 102 has to go too, though it belongs to another owner.
  EXPECT_THAT(Stored("01"), ElementsAre("103", "20240301080059999"));
  EXPECT_THAT(Stored("02"), ElementsAre());
}

// Each takes a block of 4 KiB from the disk, however short it is.
TEST_F(Pool, SmallMessagesCountAsTheDiskHoldsThem) {
  // 5000 files of one byte count as 5000 * 4096 = 20,480,000 bytes, which is over the limit; 4882
  // fit. Counted by their length they would all stay.
  for (int i = 10000; i < 15000; ++i) Write("/opt/zvq_offlinedata/01/" + std::to_string(i), "x");
  save_offline_data(0, "new", "up");
  FinishTrimming();
  EXPECT_LE(Stored("01").size(), 20'000'000U / 4096);
}

TEST_F(Pool, TheOwnerBeyondTheHundredthHasNoClient) {
  online = true;
  for (int commid = 0; commid <= 100; ++commid) Create(commid, 0);
  EXPECT_EQ(get_client_connect_status(99), 1);
  EXPECT_EQ(get_client_connect_status(100), kNoMqttClient);
  EXPECT_EQ(put_msg_to_mqtt_publish(100, "up", "x"), kNoMqttClient);
  // Success, yet nothing is sent: an empty payload is dropped even while the client is online.
  EXPECT_EQ(put_msg_to_mqtt_publish(99, "up", ""), 0);
  EXPECT_THAT(sent, ElementsAre());
}

TEST_F(Pool, AnAddressThatTheLibraryRefusesTakesNoPlace) {
  SetMqttStandIn(nullptr);
  mqt_opts opts{{.connection = "gopher://broker"}};
  mqtt_create_client(0, &opts);
  EXPECT_EQ(get_client_index(0), -1);
}

TEST(CommandLine, WhatIsIncompleteOrUnknownFails) {
  const struct {
    std::vector<const char*> words;
    int result;
  } cases[] = {{{"up", "-q", "2"}, 0}, {{"-t", "up", "-R"}, 0}, {{"-q", "1"}, 1},
               {{"up", "-q", "3"}, 1}, {{"up", "--host"}, 1},   {{"up", "--retained"}, 1}};
  for (auto [words, result] : cases) {
    // getopts() expects the program's name first, as main() gets it. The words are a copy, so the
    // table stays as it is.
    words.insert(words.begin(), "subscriber");
    pubsub_opts opts;
    EXPECT_EQ(getopts(static_cast<int>(words.size()), words.data(), &opts), result) << words.back();
  }
}

}  // namespace
