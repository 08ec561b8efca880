// Sockets made ready in one call, and bytes moved between them and buffers. An address
// is a 32-bit value with its first octet in the high byte; 0 means any. A failure prints
// one console line, closes what was opened and gives -1 with errno kept.
#pragma once

#include "base/lists/buffer.h"
#include "port/sockets/sock.h"

int set_sock_option(sock_t s, int keepalive, int rcvbuf, int sndbuf, block_t mode);
int set_sock_tcp_nodelay(sock_t s, int value);

sock_t create_tcp_server(std::uint32_t ip, std::uint16_t port, int reuseaddr, int keepalive,
                         int rcvbuf, int sndbuf, block_t mode, int backlog);
sock_t create_tcp_client(std::uint32_t localip, std::uint16_t localport, std::uint32_t ip,
                         std::uint16_t port, int keepalive, int rcvbuf, int sndbuf, block_t mode,
                         const timeval* timeout);
sock_t accept_tcp_connection(sock_t listener, sockaddr* addr, std::size_t* len, int keepalive,
                             int rcvbuf, int sndbuf, block_t mode);
sock_t create_udp_socket(std::uint32_t localip, std::uint16_t localport, int reuseaddr,
                         std::uint32_t peerip, std::uint16_t peerport, int rcvbuf, int sndbuf,
                         block_t mode);
sock_t create_udp_server(std::uint32_t ip, std::uint16_t port, int reuseaddr, int rcvbuf,
                         int sndbuf, block_t mode);
sock_t create_udp_client(int rcvbuf, int sndbuf, block_t mode);

// *count is the most to move on the way in and what was moved on the way out. A socket
// that would block is no failure.
int sock_send_buffer(sock_t s, buffer_t* ring, std::size_t* count);  // 0 or errno
int sock_recv_buffer(sock_t s, buffer_t* ring, std::size_t* count, int* shut);
// Sends from the front of a flat buffer and moves the rest there; 0 or errno.
int sock_send_buf(sock_t s, std::size_t* length, void* data, std::size_t* count);
int sock_recv_buf(sock_t s, void* data, std::size_t* count, int* shut);
