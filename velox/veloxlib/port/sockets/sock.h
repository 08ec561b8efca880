// The system's socket calls, tried again when a signal interrupts them. Results and
// errno are the system's; port/sockets/sock_esock.h turns errno into this layer's codes.
#pragma once

#include <sys/select.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <cstddef>
#include <cstdint>

#include "base/byteorder.h"
#include "port/sockets/sock_esock.h"

using sock_t = int;  // -1 is no socket
enum block_t { eBlock = 0, eNonBlock = 1 };
enum sdflag_t { eSDRead = 0, eSDWrite = 1, eSDReadWrite = 2 };

sock_t sock_socket(int domain, int type, int protocol);
sock_t sock_accept(sock_t s, sockaddr* addr, std::size_t* len);
int sock_bind(sock_t s, const sockaddr* addr, std::size_t len);
int sock_connect(sock_t s, const sockaddr* addr, std::size_t len);
// Gives up after the time-out with ETIMEDOUT; null or zero waits as long as the system does.
int sock_connect_2(sock_t s, const sockaddr* addr, std::size_t len, const timeval* timeout);
int sock_listen(sock_t s, int backlog);
ssize_t sock_recv(sock_t s, void* data, std::size_t len, int flags);
ssize_t sock_recvfrom(sock_t s, void* data, std::size_t len, int flags, sockaddr* from,
                      std::size_t* fromlen);
ssize_t sock_send(sock_t s, const void* data, std::size_t len, int flags);
ssize_t sock_sendto(sock_t s, const void* data, std::size_t len, int flags, const sockaddr* to,
                    std::size_t tolen);
int sock_select(int nfds, fd_set* readable, fd_set* writable, fd_set* except,
                const timeval* timeout);
int sock_close(sock_t s);
int sock_shutdown(sock_t s, int flag);  // one of sdflag_t
int sock_setnonblock(sock_t s, block_t mode);
int sock_setsockopt(sock_t s, int level, int name, const void* value, std::size_t len);
int sock_getsockopt(sock_t s, int level, int name, void* value, std::size_t* len);
int sock_getpeername(sock_t s, sockaddr* addr, std::size_t* len);
int sock_getsockname(sock_t s, sockaddr* addr, std::size_t* len);
struct hostent* sock_gethostbyaddr(const void* addr, std::size_t len, int type);
int sock_gethostname(char* name, std::size_t len);
int sock_getnameinfo(const sockaddr* addr, std::size_t len, char* host, std::size_t hostlen,
                     char* service, std::size_t servicelen, int flags);

// Host to network order and back: 16, 32 and 64 bits, float and double.
inline std::uint16_t sock_htons(std::uint16_t v) { return NetOrder(v); }
inline std::uint16_t sock_ntohs(std::uint16_t v) { return NetOrder(v); }
inline std::uint32_t sock_htoni(std::uint32_t v) { return NetOrder(v); }
inline std::uint32_t sock_ntohi(std::uint32_t v) { return NetOrder(v); }
inline std::uint64_t sock_htonl(std::uint64_t v) { return NetOrder(v); }
inline std::uint64_t sock_ntohl(std::uint64_t v) { return NetOrder(v); }
inline float sock_htonf(float v) { return NetOrder(v); }
inline float sock_ntohf(float v) { return NetOrder(v); }
inline double sock_htond(double v) { return NetOrder(v); }
inline double sock_ntohd(double v) { return NetOrder(v); }
int sock_swap(void* bytes, std::size_t len);  // 2, 4 or 8 bytes in place, else -1
