// The service object: a listener, and a session for each client.
#include "link/pointaccess/proc_scadadata.h"

#include <map>
#include <optional>
#include <utility>

#include "base/log.h"
#include "link/pointaccess/session.h"
#include "port/sockets/sock_util.h"

namespace pointaccess {
namespace {

constexpr int kSocketBuffer = 16384;

class ScadataHander {
 public:
  ScadataHander() : portconfigs(init_portconfig()) {}
  ~ScadataHander() { sock_close(sockfd); }
  ScadataHander(const ScadataHander&) = delete;
  ScadataHander& operator=(const ScadataHander&) = delete;

  void set_port(int port) {
    portno = port;
    ConsolePrint("ScadataHander::set_port:%d\n", port);
    init_socket();
  }

  void pollevent() {
    init_socket();
    tcp_accept();
    if (cli_links.empty()) return;
    for (auto link = cli_links.begin(); link != cli_links.end();)
      link = link->second.run() ? std::next(link) : cli_links.erase(link);
    if (cli_links.empty()) DebugPrint("\n\n cli_links empty,maybe sock_close and erase sk...");
  }

 private:
  // select() can't watch a socket beyond its sets.
  static sock_t Watchable(sock_t socket) {
    if (socket < FD_SETSIZE) return socket;
    sock_close(socket);
    return -1;
  }

  void init_socket() {
    if (sockfd >= 0 || !portno) return;
    sockfd = Watchable(create_tcp_server(0, static_cast<std::uint16_t>(*portno), 1, 1,
                                         kSocketBuffer, kSocketBuffer, eNonBlock, 1));
  }

  void tcp_accept() {
    if (sockfd < 0) return;
    const Readiness ready = Wait(sockfd, false, 10);
    if (ready.exception) sock_close(std::exchange(sockfd, -1));
    if (ready.exception || !ready.readable) return;
    sockaddr from{};
    std::size_t size = sizeof from;
    const sock_t client = Watchable(
        accept_tcp_connection(sockfd, &from, &size, 1, kSocketBuffer, kSocketBuffer, eNonBlock));
    if (client >= 0) cli_links.try_emplace(client, portconfigs, client);
  }

  std::optional<int> portno;
  sock_t sockfd = -1;
  const std::vector<PortConfig> portconfigs;
  std::map<sock_t, QM7310bSession> cli_links;
};

}  // namespace
}  // namespace pointaccess

using pointaccess::ScadataHander;

void* getScadataHander() { return new ScadataHander; }

void hander_set_port(void* hander, int port) {
  if (hander != nullptr) static_cast<ScadataHander*>(hander)->set_port(port);
}

void hander_pollevent(void* hander) {
  if (hander != nullptr) static_cast<ScadataHander*>(hander)->pollevent();
}

void destroyScadataHander(void* hander) { delete static_cast<ScadataHander*>(hander); }
