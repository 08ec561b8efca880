/*
 * Follows bytes that were handed to a port but not yet heard by the peer when the connection ends.
 * Ordinary data must vanish with its connection, so that no stale command arrives later, while
 * data marked with KeepUntilHeard must leave again on the next one, in order and without gaps. The
 * tests hold the peer back so that data piles up, break the line in different ways, and compare
 * what the next connection hears.
 */
#include "port/unheard.h"

#include "ports.h"
#include "support/deafpeer.h"

namespace {

TEST_F(Ports, WhatThePeerHasNotHeardIsDroppedWithItsConnection) {
  for (const bool closedByItsDriver : {false, true}) {
    DeafPeer peer;
    const int port = add(NET_TCP_CLIENT, peer.port);
    ASSERT_TRUE(opens(port));
    peer.accept();
    EXPECT_FALSE(DropUnheard(port)) << "nothing has left";
    // The long poll goes first, so the control waits behind bytes that the peer isn't reading.
    const std::string poll(8000, 'p'), control = "move";
    SendDataToPort(port, poll.data(), static_cast<int>(poll.size()));
    SendDataToPort(port, control.data(), static_cast<int>(control.size()));
    for (int i = 0; i < 20; ++i) pass();
    ResetWhenClosed(port, closedByItsDriver);
    if (closedByItsDriver)
      CloseNetPort(port, 0, 0, 0, "test", __LINE__);
    else
      EXPECT_TRUE(DropUnheard(port));
    EXPECT_NE(SioParam[port].OpenFlag, kPortOpen);
    EXPECT_EQ(peer.hears().find(control), std::string::npos) << closedByItsDriver;
  }
}

// What leaves between them is for the one who has asked.
TEST_F(Ports, WhatIsToldOnceLeavesAgainBehindALostConnection) {
  // 300 bytes each: "<", four digits and 295 dots. Starting at 1000 keeps the width fixed.
  const auto event = [](int number) {
    return "<" + std::to_string(1000 + number) + std::string(295, '.');
  };
  for (const bool orderly : {false, true}) {
    SCOPED_TRACE(orderly);
    Peer host = Peer::Listening();
    // Set on the listening socket, so that accepted connections inherit the small buffer and fill
    // up soon.
    const int room = 2048;
    setsockopt(host.fd(), SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(host.port()));
    const SIO_PARAM_DEF& queue = SioParam[port];
    const auto connects = [&](Peer& line) {
      return opens(port) && until([&] { return line.accept(host); });
    };
    // The mark comes straight after the send that it belongs to. The short answers below get none
    // and must not be repeated.
    const auto tell = [&](int number) {
      SendDataToPort(port, event(number).data(), 300);
      KeepUntilHeard(port);
    };
    Peer line, lost, next;
    ASSERT_TRUE(connects(line));

    // The host reads nothing, until neither it nor the system takes any more.
    int told = 0;
    for (; queue.iWriteDataNo < 20; pass(), pass()) {
      tell(told++);
      SendDataToPort(port, "answer", 6);
    }
    if (orderly) {
      // An event and its answer make 306 bytes. Once the host has read them all, nothing is owed
      // to the next connection.
      ASSERT_TRUE(until([&] { return line.heard().size() == told * 306U; }));
      line.close();
      ASSERT_TRUE(until([&] { return queue.OpenFlag != kPortOpen; }, false));
    } else {
      ResetWhenClosed(port, true);
      CloseNetPort(port, 0, 0, 0, "test", __LINE__);
      ASSERT_TRUE(connects(lost));  // before anything leaves again
      // Unmarked filler on a connection that dies as well: it must not turn up later, and the kept
      // events must survive this second loss.
      SendDataToPort(port, Pattern(9000).data(), 9000);
      CloseNetPort(port, 0, 0, 0, "test", __LINE__);
    }
    ASSERT_TRUE(connects(next));
    ASSERT_TRUE(until([&] { return queue.iWriteDataNo < 50 && !SendLostAgain(port); }));
    tell(told);
    ASSERT_TRUE(until([&] { return next.heard().ends_with(event(told)); }));

    // Skips "<" and reads up to the first dot, so "<1007" gives event 7.
    const int first = std::stoi(next.heard().substr(1)) - 1000;
    // If the host read five whole pairs, events 0 to 4, the repeat must start at 5 or earlier.
    // After an orderly end just the new event may come.
    EXPECT_LE(first, static_cast<int>(line.heard().size() / 306)) << "one is missing";
    EXPECT_GE(first, orderly ? told : 1) << "one comes twice";
    std::string all;
    for (int number = first; number <= told; ++number) all += event(number);
    EXPECT_EQ(next.heard(), all);
    // Empties the store, so that nothing kept here reaches a later round or test.
    ForgetKept(port);
  }
}

TEST_F(Ports, WhoIsAwayForLongMissesTheOldest) {
  Peer host = Peer::Listening(), line;
  const int port = add(NET_TCP_CLIENT, static_cast<DWORD>(host.port()));
  // One more than the store holds: the 'a' is the oldest and has to give way.
  KeepForNext(port, {'a'});
  for (int i = 0; i < kProvQueueSoes; ++i) KeepForNext(port, {'b'});
  ASSERT_TRUE(opens(port) && until([&] { return line.accept(host); }));
  ASSERT_TRUE(until([&] { return !SendLostAgain(port) && line.heard().size() >= kProvQueueSoes; }));
  EXPECT_EQ(line.heard(), std::string(kProvQueueSoes, 'b'));
  ForgetKept(port);
}

}  // namespace
