#include "point/eventqueue.h"

#include "point_fixture.h"

namespace {

class EventQueue : public PointFixture {};

TEST_F(EventQueue, AFullRingLosesItsOldestEvent) {
  auto& ring = *Own<SOE_DATA_BUFF_DEF>(1);
  SOE_DEF event{};
  for (int i = 1; i <= 47; ++i) {  // round the ring twice and more
    event.iPntNo = i;
    EXPECT_EQ(WriteSoeDataToBuff(0, 0, &ring, &event), std::min(i, 20));
  }
  EXPECT_EQ(GetSoeDataFromBuff(&ring, &event), 20);
  for (int i = 28; i <= 47; ++i) {
    EXPECT_EQ(GetAndDelSoeDataFromBuff(&ring, &event), 48 - i);
    EXPECT_EQ(int{event.iPntNo}, i);
  }
  EXPECT_EQ(GetAndDelSoeDataFromBuff(&ring, &event), 0);
  EXPECT_EQ(int{event.iPntNo}, 0) << "an empty ring clears the caller's event";
  EXPECT_EQ(WriteSoeDataToBuff(0, 0, nullptr, &event), 0);
}

TEST_F(EventQueue, AForwardingQueueHolds128) {
  AddPort(1, PORT_FORWARDING, {});
  AddPort(2, PORT_COLLECTING, {});
  SOA_DEF event{};
  for (int i = 1; i <= 130; ++i) {
    event.iPntNo = i;
    EXPECT_EQ(ProvWriteSoaData(1, &event), std::min(i, 128));
  }
  EXPECT_EQ(ProvGetSoaData(1, &event), 128);
  EXPECT_EQ(int{event.iPntNo}, 3);
  EXPECT_EQ(ProvAndDelGetSoaData(1, &event), 128);
  EXPECT_EQ(ProvHaveSoaData(1), 127);
  for (const int port : {-1, 2, 3, 161}) EXPECT_EQ(ProvWriteSoaData(port, &event), 0) << port;
}

// A fault makes twenty relays tell a hundred events each.
TEST_F(EventQueue, ABurstOfDigitalEventsIsKeptWhole) {
  AddPort(1, PORT_FORWARDING, {});
  SOE_DEF event{};
  for (int i = 1; i <= 8200; ++i) {
    event.iPntNo = i;
    EXPECT_EQ(ProvWriteSoeData(1, &event), std::min(i, 8192));
  }
  for (int i = 9; i <= 8200; ++i) {
    ASSERT_NE(ProvAndDelGetSoeData(1, &event), 0);
    ASSERT_EQ(int{event.iPntNo}, i);
  }
  EXPECT_EQ(ProvHaveSoeData(1), 0);
}

// 130 ports have such a queue, and the board has little memory.
TEST_F(EventQueue, AQueueThatIsReadInTimeUsesLittleOfItsMemory) {
  AddPort(1, PORT_FORWARDING, {});
  SOE_DEF event{.iPntNo = 7};
  for (int i = 0; i < 1000; ++i) {
    ProvWriteSoeData(1, &event);
    ProvWriteSoeData(1, &event);
    while (ProvAndDelGetSoeData(1, &event) != 0) EXPECT_EQ(int{event.iPntNo}, 7);
  }
  const SOE_DEF* places = SioParam[1].m_psVelox->ProvSoeBuf.ptrProvSoe;
  EXPECT_EQ(std::count_if(places, places + kProvQueueSoes,
                          [](const SOE_DEF& place) { return place.iPntNo != 0; }),
            2);
}

TEST_F(EventQueue, OnlyMarkedEventsAreOffered) {
  auto& ring = *Own<SOA_DATA_BUFF_DEF>(1);
  SOA_DEF event{};
  WriteSoaDataToBuff(&ring, &event);
  WriteSoaDataToBuff(&ring, &event);
  EXPECT_EQ(HaveSoaDataFromBuff(0, &ring), 0);
  EXPECT_EQ(HaveSoaDataFromBuff(1, &ring), 2);
  EXPECT_EQ(HaveSoaDataFromBuff(0, &ring), 2);
  GetAndDelSoaDataFromBuff(&ring, &event);
  EXPECT_EQ(HaveSoaDataFromBuff(0, &ring), 0) << "the next event has no mark yet";
}

}  // namespace
