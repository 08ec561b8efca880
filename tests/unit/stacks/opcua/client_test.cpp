// The client against answers that no well-behaved server gives.
#include <gtest/gtest.h>
#include <sys/socket.h>

#include <cmath>

#include "scripted.h"
#include "stacks/opcua/client/link.h"

using namespace ua;
using namespace std::string_literals;

namespace {

// What a write returns when its answer has these bytes behind the header.
Status WriteAnsweredWith(const std::string& results) {
  int ends[2] = {-1, -1};
  ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends);
  const Socket server(ends[0]);
  Client client;
  client.socket = Socket(ends[1]);
  client.channel.input =
      Scripted::Frame("ACKF", Encoder().u32(0).u32(8192).u32(8192).u32(0).u32(0));
  client.channel.next(0);
  client.channel.addToken(1, HUGE_VAL, "", "", 0);
  client.renewDue = HUGE_VAL;

  Encoder answer;
  answer.u32(0).u32(1).u32(1).u32(1);  // channel, token, sequence number, request
  answer.nodeId(676).time(0).u32(1).u32(kGood).u8(0).count(0).object({});
  std::string frame = Scripted::Frame("MSGF", answer.raw(results));
  server.send(frame);
  return UA_Client_writeValueAttribute(client, {1, "breaker"}, Variant::Boolean(true));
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
