// One client of the point-access service: frames in, answers out, and never a request of its own.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "link/pointaccess/answers.h"
#include "port/sockets/sock.h"

namespace pointaccess {

struct Readiness {
  int events = 0;  // below 0 when the wait failed
  bool readable = false, writable = false, exception = false;
};
Readiness Wait(sock_t socket, bool forWriting, int milliseconds);

class QM7310bSession {
 public:
  QM7310bSession(const std::vector<PortConfig>& ports, sock_t sk) : _ports(ports), _sk(sk) {}
  ~QM7310bSession() { sock_close(_sk); }
  QM7310bSession(const QM7310bSession&) = delete;
  QM7310bSession& operator=(const QM7310bSession&) = delete;

  bool run();  // false when the connection is to be closed; so for the steps below

 private:
  bool receive();
  bool send();
  bool handle_recved_bytes();

  const std::vector<PortConfig>& _ports;
  const sock_t _sk;
  std::string _rbuf, _wbuf;
  std::uint32_t _idle_runs = 0;  // without any event, since bytes came last
};

}  // namespace pointaccess
