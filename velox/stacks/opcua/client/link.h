// Inside the client: its connection, over which one request at a time is answered.
#pragma once

#include <atomic>

#include "stacks/opcua/channel.h"
#include "stacks/opcua/client.h"
#include "stacks/opcua/socket.h"

namespace ua {

struct Client {
  Client();

  // All of these close the connection when it has failed.
  Status open(const std::string& url, const Policy& policy, SecurityMode mode, Certificate server);
  Status renew();  // the first token, or the next
  // `answer` is what stands behind the header. A refusal by the server is no failure of the
  // connection, unless it says that the session is gone.
  Status ask(std::uint32_t service, const Encoder& request, std::string& answer);
  Status idle(double until);
  Status close(Status why);  // passes it on
  void goodbye();            // to the session and the channel, if they stand
  void enter(UA_SecureChannelState channelNow, UA_SessionState sessionNow, Status why = kGood);

  ClientConfig config;
  Socket socket;
  Channel channel{Channel::kClient, nullptr};
  UA_SecureChannelState channelState = UA_SECURECHANNELSTATE_CLOSED;
  UA_SessionState sessionState = UA_SESSIONSTATE_CLOSED;
  NodeId token;  // the session's
  double renewDue = 0, heard = 0, longestSilence = 0;

  Socket bell;  // an event counter, by which other threads end a wait
  std::atomic<bool> woken = false, interrupted = false;

 private:
  Status call(const std::string& url);
  Status await(const Socket& watched, short events, double until, bool wakes = false);
  Status receive(Channel::Message& message, double until, bool wakes = false);
  Status exchange(Channel::Kind kind, std::uint32_t service, const Encoder& request,
                  std::string& answer);
  bool post(Channel::Kind kind, std::uint32_t service, const Encoder& request);

  std::uint32_t lastRequest_ = 0;
};

}  // namespace ua
