// That good secured traffic is understood, the process tests show with another stack. Here: that
// nothing else is.
#include "stacks/opcua/channel.h"

#include <gtest/gtest.h>

using namespace ua;

namespace {

// Two channels joined by hand: what one writes to output is moved into the other's input, so no
// socket is needed. Only the hello and its acknowledgement are exchanged; policy, mode and token
// are then set directly.
struct Pair {
  explicit Pair(SecurityMode mode) {
    client.hello("u");
    server.input = std::exchange(client.output, {});
    server.next(0);
    client.input = std::exchange(server.output, {});
    client.next(0);
    for (Channel* one : {&client, &server}) {
      one->policy = &kBasic256Sha256;
      one->mode = mode;
    }
    // The secrets are given in opposite order to the two sides: the one that is first here is
    // second at the server.
    client.addToken(1, 1000, "client's", "server's", 0);
    server.addToken(1, 1000, "server's", "client's", 0);
  }
  std::string sealed(const std::string& body) {
    client.send(Channel::kMessage, 7, body, 0);
    return std::exchange(client.output, {});
  }
  bool arrives(const std::string& frame, double now = 0) {
    server.input += frame;
    return server.next(now).has_value();
  }
  Channel client{Channel::kClient, nullptr}, server{Channel::kServer, nullptr};
};

}  // namespace

TEST(OpcUaChannel, NoChangedByteAndNoReplayGetsThrough) {
  for (const SecurityMode mode : {SecurityMode::kSign, SecurityMode::kSignAndEncrypt}) {
    // Every Pair starts from the same state, so a frame sealed by one fits a fresh one, and no
    // trial is touched by the trial before.
    const std::string frame = Pair(mode).sealed("close the breaker");
    for (std::size_t at = 0; at < frame.size(); ++at) {
      std::string changed = frame;
      changed[at] ^= 1;
      // A changed length may only leave the frame incomplete; that counts too, since arrives() is
      // true only for a whole message.
      EXPECT_FALSE(Pair(mode).arrives(changed)) << at;
    }
    Pair pair(mode);
    EXPECT_TRUE(pair.arrives(frame));
    EXPECT_FALSE(pair.arrives(frame));
    EXPECT_EQ(pair.server.fault(), kBadSequenceNumberInvalid);
    // The frame is whole and new to this pair, so only its age speaks against it: the token was
    // given 1000 at time 0, and 1251 is just over a quarter beyond that.
    EXPECT_FALSE(Pair(mode).arrives(frame, 1251));
  }
}

TEST(OpcUaChannel, AnOldTokenServesUntilTheNewOneIsUsed) {
  Pair pair(SecurityMode::kSignAndEncrypt);
  // Only the server knows token 2 so far. It has to take and send under token 1 until the client
  // is heard using the new one.
  pair.server.addToken(2, 1000, "server's 2", "client's 2", 0);
  EXPECT_TRUE(pair.arrives(pair.sealed("under the old one")));
  pair.server.send(Channel::kMessage, 7, "its answer", 0);
  pair.client.input = pair.server.output;
  EXPECT_TRUE(pair.client.next(0));

  // The copy keeps token 1 as its newest. It also repeats a sequence number that the original uses
  // below, yet the fault expected is the token's.
  Channel stale = pair.client;
  pair.client.addToken(2, 1000, "client's 2", "server's 2", 0);
  EXPECT_TRUE(pair.arrives(pair.sealed("under the new one")));
  stale.send(Channel::kMessage, 8, "too late", 0);
  EXPECT_FALSE(pair.arrives(stale.output));
  EXPECT_EQ(pair.server.fault(), kBadSecureChannelTokenUnknown);
}
