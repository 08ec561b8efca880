/*
 * Checks the queues that carry point events: a bare ring that keeps 20 digital events, and the
 * queue of a forwarding port, which holds 128 analog or 8192 digital ones. Events are numbered
 * through iPntNo and read back in order, so that a lost or doubled one shows as a wrong number.
 * Calls that read or remove return how many events were there before, so 0 means empty. The Prov
 * calls find their queue by port number, which is why a port is added first.
 */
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
  // 47 events in 20 places leave 28 to 47. The first removal returns 48 - 28 = 20, the last 48 -
  // 47 = 1.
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
  // Events 129 and 130 pushed out 1 and 2.
  EXPECT_EQ(int{event.iPntNo}, 3);
  EXPECT_EQ(ProvAndDelGetSoaData(1, &event), 128);
  EXPECT_EQ(ProvHaveSoaData(1), 127);
  // A port without a forwarding queue takes nothing: 2 only collects, and 3 was never added.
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
  // 8200 events in 8192 places: 1 to 8 are lost, and 9 is the oldest left.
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
  // Each round empties the queue, and the next one has to begin in the same two places. A ring
  // that kept moving would have written to 2000 of them by now.
  const SOE_DEF* places = SioParam[1].m_psVelox->ProvSoeBuf.ptrProvSoe;
  EXPECT_EQ(std::count_if(places, places + kProvQueueSoes,
                          [](const SOE_DEF& place) { return place.iPntNo != 0; }),
            2);
}

// In reserve: what the twin has had the time to tell is forgotten, and nothing else.
TEST_F(EventQueue, AUnitThatTakesOverTellsWhatItsTwinHasNot) {
  AddPort(1, PORT_FORWARDING, {});
  const auto sends = [](bool right) { DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = right; };
  int number = 0;
  const auto happens = [&](int count = 1) {
    while (count-- > 0) {
      const SOE_DEF digital{.iPntNo = ++number};
      const SOA_DEF analog{.iPntNo = number};
      ProvWriteSoeData(1, &digital);
      ProvWriteSoaData(1, &analog);
    }
  };
  const auto masterReads = [](int first, int last) {
    for (int i = first; i <= last; ++i) {
      SOE_DEF digital;
      SOA_DEF analog;
      ASSERT_NE(ProvAndDelGetSoeData(1, &digital), 0);
      ASSERT_NE(ProvAndDelGetSoaData(1, &analog), 0);
      ASSERT_EQ(int{digital.iPntNo}, i);
      ASSERT_EQ(int{analog.iPntNo}, i);
    }
  };
  happens();  // while it had the right itself
  sends(false);
  happens();
  AdvanceTestClock(40);
  happens();
  AdvanceTestClock(20);
  // Event 2 is now 60 older than the twin's last sending and counts as told. Event 3 is only 20
  // older, so the twin may not have told it.
  TwinSentAt = TimeEx2();
  happens(300);  // more than the queue of analogs holds
  sends(true);
  happens();
  // Event 1 was queued while this unit had the right, so it is still owed to the master.
  masterReads(1, 1);
  masterReads(3, 100);
  // Event 305 comes while a backlog is still waiting and must line up behind it.
  happens();
  masterReads(101, number);
  EXPECT_EQ(ProvHaveSoeData(1) + ProvHaveSoaData(1), 0);
}

// Of a port that nobody reads the newest are kept, as ever.
TEST_F(EventQueue, WhatWaitsForAMasterThatIsAwayHasAnEnd) {
  AddPort(1, PORT_FORWARDING, {});
  SOA_DEF event{};
  const auto happens = [&] {
    ++event.iPntNo;
    ProvWriteSoaData(1, &event);
  };
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 0;
  for (int i = 0; i < 300; ++i) happens();
  DsDedurizuvu.FendMsg.SendTxdDataFlag[0] = 1;
  AdvanceTestClock(1000);
  happens();
  EXPECT_EQ(ProvAndDelGetSoaData(1, &event), 128);
  // With 1000 gone by, the write of event 301 cuts the backlog down to the newest 128, which are
  // 174 to 301.
  EXPECT_EQ(int{event.iPntNo}, 301 - 127);
}

TEST_F(EventQueue, OnlyMarkedEventsAreOffered) {
  auto& ring = *Own<SOA_DATA_BUFF_DEF>(1);
  SOA_DEF event{};
  WriteSoaDataToBuff(&ring, &event);
  WriteSoaDataToBuff(&ring, &event);
  EXPECT_EQ(HaveSoaDataFromBuff(0, &ring), 0);
  EXPECT_EQ(HaveSoaDataFromBuff(1, &ring), 2);
  EXPECT_EQ(HaveSoaDataFromBuff(0, &ring), 2);
  // The mark belongs to the oldest event, not to the ring, and goes away with it.
  GetAndDelSoaDataFromBuff(&ring, &event);
  EXPECT_EQ(HaveSoaDataFromBuff(0, &ring), 0) << "the next event has no mark yet";
}

}  // namespace
