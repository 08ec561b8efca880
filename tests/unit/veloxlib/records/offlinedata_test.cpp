#include "records/offlinedata.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>
#include <vector>

namespace {
constexpr int kProducer = 4, kConsumer = 160;

class OfflineData : public testing::Test {
 protected:
  void SetUp() override {
    initOfflineTolvyDataInfo();
    initCpsbSmzzjMqttPacketDataInfo(kConsumer);
  }
  void TearDown() override { ReleaseOfflineData(); }

  static int Put(const std::string& data, bool last) {
    return SetOfflineCpsbSmzzjMqttPacketData(kProducer, kConsumer, last, 1, 2, 3, "id", data.data(),
                                             static_cast<int>(data.size()));
  }
  // The oldest complete message, its packets joined by '+', taken out.
  static std::string Take() {
    std::vector<CPSBSMZZJ_MQTT_PACKET_DEF> packets(
        static_cast<std::size_t>(ProvHaveOfflineCpsbSmzzjMqttPacketData(kConsumer)));
    const int count =
        GetOfflineCpsbSmzzjMqttPacketArrayDataUntilLastFlag(kConsumer, packets.data());
    std::string text;
    for (int i = 0; i < count; ++i) {
      CPSBSMZZJ_MQTT_PACKET_DEF packet;
      DelGetOfflineCpsbSmzzjMqttPacketData(kConsumer, &packet);
      text += (i != 0 ? "+" : "") + std::string(packet.ptrCpsbSmzzjMqttPacketData);
      std::free(packet.ptrCpsbSmzzjMqttPacketData);
    }
    return text;
  }
};
}  // namespace

TEST_F(OfflineData, MessagesAreTakenOnceTheyAreComplete) {
  EXPECT_EQ(Put("a", false), 1);
  EXPECT_EQ(Put("b", false), 1);
  EXPECT_EQ(Take(), "");
  EXPECT_EQ(Put("c", true), 1);
  EXPECT_EQ(Put("next", true), 1);
  EXPECT_EQ(Take(), "a+b+c");
  EXPECT_EQ(Take(), "next");
  EXPECT_EQ(ProvHaveOfflineCpsbSmzzjMqttPacketData(kConsumer), 0);
}

TEST_F(OfflineData, PacketsKeepWhatTheirProducerSaid) {
  const std::string id(70, 'i');
  EXPECT_EQ(
      SetOfflineCpsbSmzzjMqttPacketData(kProducer, kConsumer, 1, 20, 30, 40, id.c_str(), "data", 4),
      1);
  CPSBSMZZJ_MQTT_PACKET_DEF packet;
  EXPECT_EQ(GetOfflineCpsbSmzzjMqttPacketData(kConsumer, &packet), 1);
  EXPECT_EQ(int{packet.iPortNo}, kProducer);
  EXPECT_EQ(int{packet.iPort_id}, 40);
  EXPECT_EQ(int{packet.packetdatalen}, 5);
  EXPECT_EQ(std::string(packet.szMessageId), id.substr(0, 64));
}

TEST_F(OfflineData, FullRingLosesItsOldestMessageWhole) {
  Put("old", false);
  Put("old", false);
  Put("old", true);
  for (int i = 3; i < kOfflineEntries; ++i) ASSERT_EQ(Put("x", true), 1);
  EXPECT_EQ(Put("new", true), 0);
  EXPECT_EQ(ProvHaveOfflineCpsbSmzzjMqttPacketData(kConsumer), kOfflineEntries - 2);
  EXPECT_EQ(Take(), "x");
  EXPECT_EQ(Put("room again", true), 1);
}

TEST_F(OfflineData, MessageLargerThanTheRingLeavesNoTail) {
  for (int i = 0; i < kOfflineEntries; ++i) ASSERT_EQ(Put("x", false), 1);
  EXPECT_EQ(Put("x", false), 0);
  EXPECT_EQ(Put("tail", true), 0);
  EXPECT_EQ(ProvHaveOfflineCpsbSmzzjMqttPacketData(kConsumer), 0);
  EXPECT_EQ(Put("whole", true), 1);
  EXPECT_EQ(Take(), "whole");
}

TEST_F(OfflineData, RingOfLargePacketsHoldsNoMoreThanOneOfUsualOnes) {
  const std::string large(kMostOfflineBytes / 4, 'x');
  Put("old", false);
  Put("old", true);
  for (int i = 0; i < 3; ++i) ASSERT_EQ(Put(large, true), 1);
  EXPECT_EQ(Put(large, true), 0);
  EXPECT_EQ(ProvHaveOfflineCpsbSmzzjMqttPacketData(kConsumer), 3);
  EXPECT_EQ(Take().size(), large.size());
  EXPECT_EQ(Put(large, true), 1);
}

TEST_F(OfflineData, PortsWithoutARingRefuse) {
  for (int peer : {-1, 3, 161})
    EXPECT_EQ(SetOfflineCpsbSmzzjMqttPacketData(kProducer, peer, 1, 0, 0, 0, "", "x", 1), 0);
  EXPECT_EQ(SetOfflineCpsbSmzzjMqttPacketData(161, kConsumer, 1, 0, 0, 0, "", "x", 1), 0);
  EXPECT_EQ(SetOfflineCpsbSmzzjMqttPacketData(kProducer, kConsumer, 1, 0, 0, 0, "", "x", 0), 0);
}

TEST_F(OfflineData, MeasurementBlocksLoseTheOldest) {
  DAY_TIME time{};
  time.Year = 2024;
  for (int i = 0; i <= kOfflineEntries; ++i) SetOfflineTolvyData(i, time, "\1\2\3", 3, 1);
  OFFLDATA_TOLVY_DEF block;
  EXPECT_EQ(DelGetOfflineTolvyData(&block), kOfflineEntries);
  EXPECT_EQ(int{block.iPortNo}, 1);
  EXPECT_EQ(int{block.Year}, 2024);
  EXPECT_EQ(std::string(block.EuValueDataBuf, 3), "\1\2\3");
  std::free(block.EuValueDataBuf);
}
