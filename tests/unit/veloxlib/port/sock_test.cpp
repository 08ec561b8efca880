/*
 * Exercises the socket helpers against the system's own loopback stack, with nothing faked.
 * Servers bind port 0 and PortOf reads back the port they got, so tests never depend on a fixed
 * number. Connection builds a connected TCP pair with non-blocking ends, which is why a test calls
 * AwaitReadable before it expects bytes to be there. The byte counts passed by pointer go in as a
 * limit and come back as the result, so each call needs them set afresh.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>

#include <cerrno>
#include <string>
#include <vector>

#include "port/sockets/sock_util.h"

namespace {
constexpr std::uint32_t kLoopback = 0x7F000001;

std::uint16_t PortOf(sock_t s) {
  sockaddr_in address{};
  std::size_t length = sizeof address;
  sock_getsockname(s, reinterpret_cast<sockaddr*>(&address), &length);
  return sock_ntohs(address.sin_port);
}

// A failed ASSERT leaves just this helper, and the calling test goes on. The limit is 60 s, and a
// closed peer counts as readable too.
void AwaitReadable(sock_t s) {
  pollfd ready{s, POLLIN, 0};
  ASSERT_EQ(poll(&ready, 1, 60000), 1);
}

// The listener is a member initialiser, so it exists before the constructor body asks for its
// port. The connect completes in the backlog; waiting for the listener then keeps the non-blocking
// accept from coming too early.
struct Connection {
  sock_t listener = create_tcp_server(kLoopback, 0, 1, 1, 32768, 16384, eNonBlock, 4);
  sock_t client = -1, server = -1;
  Connection() {
    const timeval limit{5, 0};
    client =
        create_tcp_client(0, 0, kLoopback, PortOf(listener), 1, 32768, 16384, eNonBlock, &limit);
    AwaitReadable(listener);
    server = accept_tcp_connection(listener, nullptr, nullptr, 1, 32768, 16384, eNonBlock);
  }
  ~Connection() {
    for (sock_t s : {listener, client, server}) sock_close(s);
  }
};
}  // namespace

TEST(Sockets, ErrorsHaveStableCodesAndTexts) {
  EXPECT_EQ(sock_toesock(EINPROGRESS), eEINPROGRESS);
  EXPECT_EQ(sock_toesock(ECONNRESET), eEUNKNOWN);
  EXPECT_EQ(eETIMEDOUT, 58);
  EXPECT_STREQ(sock_errstring_2(eETIMEDOUT), "eETIMEDOUT: Connection timed out.");
  EXPECT_STREQ(sock_errstring_2(60), "Fatal: unkown sock error.");
  EXPECT_STREQ(sock_errstring_2(-1), "Fatal: unkown sock error.");
  EXPECT_EQ(sock_close(-1), 0);
  EXPECT_EQ(sock_shutdown(0, 3), -1);
  EXPECT_EQ(errno, EINVAL);
}

// Comparing with FD_CLOEXEC also proves that each socket was opened, as fcntl gives -1 for a bad
// descriptor.
TEST(Sockets, StayOutOfOtherPrograms) {
  const Connection line;
  for (sock_t s : {line.listener, line.client, line.server})
    EXPECT_EQ(fcntl(s, F_GETFD), FD_CLOEXEC);
}

TEST(Sockets, RingsMoveAllTheirBytes) {
  Connection line;
  ASSERT_NE(line.server, -1);
  buffer_t *from = nullptr, *to = nullptr;
  buffer_alloc(&from, 8, "", 0);
  buffer_alloc(&to, 8, "", 0);
  char skipped[5], out[7];
  // Five bytes in and out move the start of the ring, so the seven that follow lie in two pieces
  // and one send has to cover both.
  buffer_insert(from, "xxxxx", 5);
  buffer_remove(from, skipped, 5);
  buffer_insert(from, "abcdefg", 7);  // goes round the end
  std::size_t count = 100;
  EXPECT_EQ(sock_send_buffer(line.client, from, &count), 0);
  EXPECT_EQ(count, 7u);
  int shut = 0;
  std::size_t received = 0;
  // TCP may deliver the seven bytes in several pieces, and count is overwritten each time.
  while (received < 7) {
    AwaitReadable(line.server);
    count = 100;
    ASSERT_EQ(sock_recv_buffer(line.server, to, &count, &shut), 0);
    received += count;
  }
  EXPECT_EQ(buffer_remove(to, out, 7), 0);
  EXPECT_EQ(std::string(out, 7), "abcdefg");
  count = 5;
  EXPECT_EQ(sock_recv_buffer(line.server, to, &count, &shut), 0);  // nothing there
  EXPECT_EQ(count + static_cast<std::size_t>(shut), 0u);
  // The end of the stream makes the server readable: the call still returns 0, and shut turns 1.
  sock_shutdown(line.client, eSDWrite);
  AwaitReadable(line.server);
  count = 5;
  EXPECT_EQ(sock_recv_buf(line.server, out, &count, &shut), 0);
  EXPECT_EQ(shut, 1);
  buffer_free(from);
  buffer_free(to);
}

// 16 MiB is more than the socket takes at once. If 1000 bytes stay unsent, length is 1000 and the
// final 'z' must have moved to index 999; unmoved data would show 'x' there.
TEST(Sockets, UnsentRestMovesToTheFront) {
  Connection line;
  std::string data(16 << 20, 'x');
  data.back() = 'z';
  std::size_t length = data.size(), count = data.size();
  EXPECT_EQ(sock_send_buf(line.client, &length, data.data(), &count), 0);
  EXPECT_GT(count, 0u);
  EXPECT_EQ(length + count, data.size());
  ASSERT_GT(length, 0u);
  EXPECT_EQ(data[length - 1], 'z');
}

TEST(Sockets, ConnectingGivesUpInTime) {
  // A full backlog answers nobody.
  const sock_t listener = create_tcp_server(kLoopback, 0, 1, 0, 4096, 4096, eBlock, 0);
  const std::uint16_t port = PortOf(listener);
  const timeval limit{0, 50000};
  std::vector<sock_t> clients;
  int reason = 0;
  for (int i = 0; i < 8 && reason == 0; ++i) {
    clients.push_back(create_tcp_client(0, 0, kLoopback, port, 0, 4096, 4096, eBlock, &limit));
    // errno is kept at once, before the closing calls below can change it.
    if (clients.back() == -1) reason = errno;
  }
  EXPECT_EQ(reason, ETIMEDOUT);
  for (sock_t s : clients) sock_close(s);
  sock_close(listener);
  // With the listener gone the system refuses at once, which must not be reported as a timeout.
  EXPECT_EQ(create_tcp_client(0, 0, kLoopback, port, 0, 4096, 4096, eBlock, &limit), -1);
  EXPECT_EQ(errno, ECONNREFUSED);
}

TEST(Sockets, DatagramsNeedAWholePeerToConnect) {
  const sock_t server = create_udp_server(kLoopback, 0, 1, 4096, 4096, eNonBlock);
  sockaddr_in address{};
  std::size_t length = sizeof address;
  // Peer port 0 leaves the socket unconnected, so it has no peer name. The next one gets address
  // and port, and can send without naming a target.
  const sock_t loose = create_udp_socket(0, 0, 0, kLoopback, 0, 4096, 4096, eNonBlock);
  EXPECT_EQ(sock_getpeername(loose, reinterpret_cast<sockaddr*>(&address), &length), -1);
  const sock_t bound = create_udp_socket(0, 0, 0, kLoopback, PortOf(server), 4096, 4096, eNonBlock);
  EXPECT_EQ(sock_send(bound, "hello", 5, 0), 5);
  AwaitReadable(server);
  char text[8];
  EXPECT_EQ(sock_recvfrom(server, text, sizeof text, 0, nullptr, nullptr), 5);
  for (sock_t s : {server, loose, bound}) sock_close(s);
}
