/*
 * Drives ISO transport connections without sockets: bytes go in through receive, messages come out
 * of next, and what is to be sent waits in output until taken. The tests open a link from either
 * side, cut and join messages, put noise between them and end the connection.
 */
#include "stacks/isotcp/isotcp.h"

#include <gtest/gtest.h>

#include <numeric>

namespace isotcp {
namespace {

// Sizes are given as powers of two: C0 1 10 proposes 1024 octets, and the 7 in the confirmation
// below settles on 128.
const Buffer kRequest = {3,    0, 0,  22,   17, 0xE0, 0, 0,    0, 1, 0,
                         0xC0, 1, 10, 0xC1, 2,  1,    0, 0xC2, 2, 1, 2};
const Buffer kConfirm128 = {3, 0, 0, 14, 9, 0xD0, 0, 1, 0x44, 0x31, 0, 0xC0, 1, 7};

Buffer Sent(Connection& link) {
  Buffer bytes(link.output().begin(), link.output().end());
  link.taken(bytes.size());
  return bytes;
}

std::vector<Buffer> Messages(Connection& link, const Buffer& bytes) {
  std::vector<Buffer> messages;
  // Bytes come singly, so every header is met in pieces, and each message is copied out before
  // more arrives.
  for (const std::uint8_t byte : bytes) {
    link.receive({&byte, 1});
    while (const auto message = link.next())
      messages.emplace_back(message->begin(), message->end());
  }
  return messages;
}

TEST(IsoTcp, TheCallerNamesItsTsapsAndCutsMessagesToTheConfirmedSize) {
  Connection link(Role::kCalling, {.localTsap = {1, 0}, .remoteTsap = {1, 2}});
  EXPECT_EQ(Sent(link), kRequest);
  // 128 less three header octets leaves 125 for data. So 126 octets make one full piece, 132 long
  // with its TPKT header, and a second with the last octet, which alone has the end mark 0x80.
  Buffer message(126);
  std::iota(message.begin(), message.end(), 0);
  EXPECT_FALSE(link.send(message));
  Messages(link, kConfirm128);
  ASSERT_TRUE(link.send(message));

  Buffer expected = {3, 0, 0, 132, 2, 0xF0, 0};
  expected.insert(expected.end(), message.begin(), message.end() - 1);
  expected.insert(expected.end(), {3, 0, 0, 8, 2, 0xF0, 0x80, 125});
  EXPECT_EQ(Sent(link), expected);
  EXPECT_EQ(Messages(link, expected), std::vector<Buffer>(1, message));
}

TEST(IsoTcp, TheCalledSideConfirmsWithTheSmallerSize) {
  // 600 is no power of two, so the answer is 9, for 512, which is also below the 1024 proposed.
  Connection link(Role::kCalled, {.tpduSize = 600});
  Messages(link, kRequest);
  EXPECT_EQ(link.state(), State::kOpen);
  EXPECT_EQ(Sent(link), (Buffer{3,    0, 0, 22,   17, 0xD0, 0, 1,    0, 1, 0,
                                0xC0, 1, 9, 0xC1, 2,  1,    0, 0xC2, 2, 1, 2}));
}

TEST(IsoTcp, NoiseCostsOnlyTheMessageItFallsInto) {
  Connection link(Role::kCalled, {});
  Messages(link, kRequest);
  EXPECT_EQ(Messages(link, {9, 3, 3, 0, 0, 8,    2,    0xF0, 0x80, 1,     // behind noise
                            3, 0, 0, 8, 2, 0xF0, 0,    2,    0x55, 0x55,  // a piece, noise,
                            3, 0, 0, 8, 2, 0xF0, 0x80, 3,                 // and the rest
                            3, 0, 0, 7, 2, 0xF0, 0,                       // an empty piece
                            3, 0, 0, 8, 2, 0xF0, 0x80, 4}),
            (std::vector<Buffer>{{1}, {4}}));
}

TEST(IsoTcp, WhatEndsAConnection) {
  // In the last case neither piece exceeds the 4 octets allowed; only their sum of five does.
  const Buffer endings[] = {
      {3, 0, 0, 11, 6, 0x80, 0, 1, 0, 1, 0},  // disconnect request
      {3, 0, 0, 9, 4, 0x70, 0, 1, 0},         // error
      kRequest,
      {3, 0, 0, 10, 2, 0xF0, 0, 1, 2, 3, 3, 0, 0, 9, 2, 0xF0, 0x80, 4, 5},  // too long
  };
  for (const Buffer& ending : endings) {
    Connection link(Role::kCalling, {.mostMessage = 4});
    Messages(link, kConfirm128);
    EXPECT_TRUE(Messages(link, ending).empty());
    EXPECT_EQ(link.state(), State::kClosed);
  }
}

}  // namespace
}  // namespace isotcp
