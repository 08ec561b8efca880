// The client against answers that no well-behaved server gives.
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>

#include <cmath>
#include <thread>

#include "scripted.h"
#include "stacks/opcua/client/link.h"
#include "stacks/opcua/ids.h"

using namespace ua;
using namespace std::string_literals;

namespace {

// A client whose channel stands, and the server's end of its socket.
struct Called {
  Called() {
    int ends[2] = {-1, -1};
    ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends);
    server = Socket(ends[0]);
    client.socket = Socket(ends[1]);
    client.channel.input =
        Scripted::Frame("ACKF", Encoder().u32(0).u32(8192).u32(8192).u32(0).u32(0));
    client.channel.next(0);
    client.channel.addToken(1, HUGE_VAL, "", "", 0);
    client.renewDue = HUGE_VAL;
  }
  Status write() {
    return UA_Client_writeValueAttribute(client, {1, "breaker"}, Variant::Boolean(true));
  }
  Socket server;
  Client client;
};

// What a write returns when its answer has these bytes behind the header.
Status WriteAnsweredWith(const std::string& results) {
  Called called;
  Encoder answer;
  answer.u32(0).u32(1).u32(1).u32(1);  // channel, token, sequence number, request
  answer.nodeId(676).time(0).u32(1).u32(kGood).u8(0).count(0).object({});
  std::string frame = Scripted::Frame("MSGF", answer.raw(results));
  called.server.send(frame);
  return called.write();
}

}  // namespace

TEST(OpcUaClient, AWriteIsGoodOnlyWhenItsOneResultSaysSo) {
  const std::pair<std::string, Status> rows[] = {
      {"\1\0\0\0\0\0\0\0\0\0\0\0"s, kGood},
      {"\1\0\0\0\0\0\x3B\x80\0\0\0\0"s, kBadNotWritable},
      {"\1\0\0\0\0\0\x3B"s, kBadUnknownResponse},  // the same, cut short
      {"\0\0\0\0\0\0\0\0"s, kBadUnknownResponse},
  };
  for (const auto& [results, status] : rows)
    EXPECT_STREQ(UA_StatusCode_name(WriteAnsweredWith(results)), UA_StatusCode_name(status));
}

// The gateway often stops while a request waits for its answer. A session that isn't closed then
// takes a place at the server until it times out.
TEST(OpcUaClient, AnInterruptedRequestLeavesTheSessionToBeClosed) {
  Called called;
  called.client.sessionState = UA_SESSIONSTATE_ACTIVATED;
  std::thread stop([&] {
    pollfd request{called.server.fd(), POLLIN};
    ::poll(&request, 1, -1);
    UA_Client_interrupt(called.client);
  });
  EXPECT_STREQ(UA_StatusCode_name(called.write()), "BadShutdown");
  stop.join();
  UA_Client_disconnect(called.client);
  std::string heard;
  called.server.receive(heard);
  EXPECT_NE(heard.find(Encoder().nodeId(wire::kCloseSession).take()), heard.npos);
}
