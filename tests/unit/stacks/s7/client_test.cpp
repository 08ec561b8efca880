// The client against a PLC that follows a script.
#include "stacks/s7/client.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <sstream>
#include <thread>

namespace s7 {
namespace {

using namespace std::chrono_literals;

// Sends one answer for each packet that comes, byte by byte, and then hears until the end.
class Plc {
 public:
  explicit Plc(std::vector<std::string> answers) {
    sockaddr_in own{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof own;
    EXPECT_EQ(::bind(listener_, reinterpret_cast<sockaddr*>(&own), size), 0);
    ::listen(listener_, 1);
    ::getsockname(listener_, reinterpret_cast<sockaddr*>(&own), &size);
    client.port = ntohs(own.sin_port);
    client.patience = 60s;
    answers.insert(
        answers.begin(),
        {"03 00 00 0B 06 D0 00 01 00 01 00",
         "03 00 00 1B 02 F0 80 32 03 00 00 00 01 00 08 00 00 00 00 F0 00 00 01 00 01 00 F0"});
    thread_ = std::thread([this, answers] { serve(answers); });
  }
  ~Plc() { ::close(listener_); }

  std::vector<Buffer> requests() {
    Cli_Disconnect(client);
    thread_.join();
    return requests_;
  }

  Client client;

 private:
  void serve(const std::vector<std::string>& answers) {
    const int line = ::accept(listener_, nullptr, nullptr);
    for (std::uint8_t head[4]; ::recv(line, head, sizeof head, MSG_WAITALL) == 4;) {
      Buffer& request = requests_.emplace_back(head[2] * 256 + head[3] - 4);
      ::recv(line, request.data(), request.size(), MSG_WAITALL);
      if (requests_.size() > answers.size()) continue;
      std::istringstream in(answers[requests_.size() - 1]);
      for (unsigned value = 0; in >> std::hex >> value;) {
        const auto byte = static_cast<std::uint8_t>(value);
        ::send(line, &byte, 1, MSG_NOSIGNAL);
      }
    }
    ::close(line);
  }

  const int listener_ = ::socket(AF_INET, SOCK_STREAM, 0);
  std::vector<Buffer> requests_;
  std::thread thread_;
};

TEST(S7Client, OnlyTheAnswerToItsRequestCounts) {
  Plc plc(
      {"03 00 00 1A 02 F0 80 32 03 00 00 00 09 00 02 00 05 00 00 04 01 FF 04 00 08 11 "
       "55 AA 03 00 00 09 02 F0 80 32 03 "
       "03 00 00 1A 02 F0 80 32 03 00 00 00 02 00 02 00 05 00 00 04 01 FF 04 00 08 22",
       "03 00 00 21 02 F0 80 32 07 00 00 00 03 00 0C 00 04 00 01 12 08 12 85 01 00 00 00 D6 02 "
       "0A 00 00 00",
       "03 00 00 21 02 F0 80 32 07 00 00 00 04 00 0C 00 04 00 01 12 08 12 87 02 00 00 00 00 00 "
       "0A 00 00 00"});
  std::uint8_t byte = 0;
  EXPECT_EQ(Cli_ConnectTo(plc.client, "127.0.0.1", 1, 3), kOk);
  EXPECT_EQ(Cli_ReadArea(plc.client, S7AreaDB, 1, 0, 1, S7WLByte, &byte), kOk);
  EXPECT_EQ(byte, 0x22);
  EXPECT_EQ(Cli_ErrorText(Cli_SetSessionPassword(plc.client, "wrong")), "the password is wrong");
  EXPECT_EQ(Cli_SetPlcDateTime(plc.client, {}), kOk);
  const Buffer call = plc.requests().at(0);
  EXPECT_EQ(Buffer(call.end() - 8, call.end()), (Buffer{0xC1, 2, 1, 0, 0xC2, 2, 1, 0x23}));
}

TEST(S7Client, AReadKeepsToTheAgreedLength) {
  std::string whole = "03 00 00 F5 02 F0 80 32 03 00 00 00 02 00 02 00 E0 00 00 04 01 FF 04 06 E0";
  for (int i = 0; i < 220; ++i) whole += " 11";
  Plc plc({whole, "03 00 00 1A 02 F0 80 32 03 00 00 00 03 00 02 00 05 00 00 04 01 FF 04 00 08 22"});
  Buffer data(221);
  EXPECT_EQ(Cli_ConnectTo(plc.client, "127.0.0.1", 0, 2), kOk);
  EXPECT_EQ(Cli_GetPduLength(plc.client), 240);
  EXPECT_EQ(Cli_ReadArea(plc.client, S7AreaDB, 1, 0, 221, S7WLByte, data.data()), kOk);
  EXPECT_EQ(std::pair(+data[219], +data[220]), std::pair(0x11, 0x22));
  const auto requests = plc.requests();
  ASSERT_EQ(requests.size(), 4U);
  EXPECT_EQ(requests[3][25] * 256 + requests[3][26], 220 * 8);  // where it goes on
}

TEST(S7Client, AWriteIsNeverRepeated) {
  Plc plc({""});
  std::uint8_t byte = 1;
  TS7DataItem item{S7AreaDB, S7WLByte, kOk, 1, 0, 1, &byte};
  EXPECT_EQ(Cli_ConnectTo(plc.client, "127.0.0.1", 0, 2), kOk);
  plc.client.patience = 2s;
  EXPECT_EQ(Cli_WriteMultiVars(plc.client, {&item, 1}), kTimedOut);
  EXPECT_FALSE(Cli_GetConnected(plc.client));
  EXPECT_EQ(plc.requests().size(), 3U);
}

}  // namespace
}  // namespace s7
