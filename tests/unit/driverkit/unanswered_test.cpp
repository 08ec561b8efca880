/*
 * Decides whose answer a reply is when an earlier request has timed out and may still be answered.
 * Timed-out requests go into earlier; hears() passes a reply on at once, holds it back or drops
 * it, and waits() releases a held one when nothing has followed for long enough. The tests move
 * now by hand and collect in taken the last byte of each reply that is passed on.
 */
#include "driverkit/line/unanswered.h"

#include "port.h"

namespace {

using kit::MODBUSASKED;

// Requests of two registers at 0, 2 and 4, and replies that tell the first one's address.
class Replies : public OnePort {
 protected:
  static MODBUSASKED At(WORD address) { return {3, address, 2}; }
  void TimesOut(WORD address) { earlier.add(At(address), now); }
  // What the reply brings at once.
  std::string Hears(WORD pending, BYTE value, bool onLine = true) {
    SioParam[kPort].m_psVelox->SendCmdFlag = onLine;
    // The reply has a byte count of 4, for two registers, but no address. It fits each request
    // made by At() equally well.
    const BYTE reply[] = {1, 3, 4, 0, 0, 0, value};
    held.hears(kPort, earlier, At(pending), reply, now, [&](kit::Bytes bytes) { Take(bytes); });
    return std::exchange(taken, {});
  }
  std::string After(double seconds) {
    now += seconds;
    waits = held.waits(earlier, now, [&](kit::Bytes bytes) { Take(bytes); });
    return std::exchange(taken, {});
  }
  void Take(kit::Bytes bytes) { taken += std::to_string(bytes.back()); }

  kit::UnansweredRequests<MODBUSASKED> earlier;
  kit::HeldReply held;
  double now = kStart;
  std::string taken;
  bool waits = false;
};

TEST_F(Replies, CountAtOnceWhileNothingIsUnanswered) {
  EXPECT_EQ(Hears(0, 7), "7");
  EXPECT_EQ(Hears(2, 8), "8");
}

TEST_F(Replies, ALateOneGivesWayToTheNext) {
  TimesOut(0);
  EXPECT_EQ(Hears(2, 7), "");
  EXPECT_EQ(After(0.5), "");
  EXPECT_TRUE(waits);
  // The 7 was the late answer to the request at 0. The next reply shows that, so the 7 is dropped
  // and only the 8 counts.
  EXPECT_EQ(Hears(2, 8), "8");
  EXPECT_EQ(After(0.5), "");
  EXPECT_FALSE(waits);
  EXPECT_TRUE(earlier.slow(now));
}

TEST_F(Replies, IgnoredRequestsCostAWaitOnceAMinute) {
  TimesOut(0);
  EXPECT_EQ(Hears(2, 7), "");
  EXPECT_EQ(After(3), "7") << "nothing has followed";
  // These rounds end 50 s after the release, within the minute in which replies count at once
  // although requests are still unanswered.
  for (int i = 0; i < 5; ++i) {
    now += 10;
    TimesOut(0);
    EXPECT_EQ(Hears(2, 8), "8");
  }
  // Now it is 61 s, and a reply is held again.
  now += 11;
  TimesOut(0);
  EXPECT_EQ(Hears(2, 9), "");

  EXPECT_EQ(After(3), "9");
  // The last wait now lies in the future, which mustn't switch off the holding for an hour.
  now -= 3600;  // the clock was fast
  TimesOut(0);
  EXPECT_EQ(Hears(2, 7), "");
}

TEST_F(Replies, ARepeatedRequestIsAnsweredTwice) {
  TimesOut(0);
  EXPECT_EQ(Hears(0, 7), "7") << "whichever it answers, it is the same";
  // Two requests for address 0 have left and only one was answered, so one more answer is owed.
  EXPECT_EQ(Hears(2, 7), "") << "the repeat's";
  EXPECT_EQ(Hears(2, 8), "8");
}

TEST_F(Replies, AGivenUpRequestIsAnsweredUntilTheNextOneLeaves) {
  TimesOut(0);
  EXPECT_EQ(Hears(0, 7, false), "7");
  EXPECT_TRUE(earlier.slow(now));
  EXPECT_EQ(Hears(2, 8), "8") << "nothing is owed any more";
}

TEST_F(Replies, WhatFitsOneOfThemBetterIsItsOwn) {
  earlier.add({3, 0, 9}, now);
  // 18 bytes are nine registers: this fits the earlier request and not the pending one for two. It
  // is dropped at once and the debt is settled, so the next reply counts without a wait.
  const BYTE late[21] = {1, 3, 18};
  SioParam[kPort].m_psVelox->SendCmdFlag = 1;
  held.hears(kPort, earlier, At(2), late, now, [&](kit::Bytes bytes) { Take(bytes); });
  EXPECT_EQ(taken, "");
  EXPECT_EQ(Hears(2, 8), "8");

  earlier.add({5, 16, 0xFF00}, now);  // a coil
  const BYTE echo[] = {1, 5, 0, 17, 0, 0};
  held.hears(kPort, earlier, {5, 17, 0}, echo, now, [&](kit::Bytes bytes) { Take(bytes); });
  EXPECT_EQ(taken, "0") << "a control's echo is never held";
}

}  // namespace
