// One non-waiting readiness check serves every descriptor of the process, every
// 10 ms. Ports are known to it; the host links, the redundancy ping and the tool's
// UDP socket join as clients and are served after the ports, in the order in which
// they joined.
#pragma once

#include <poll.h>

#include <vector>

class PollSet {
 public:
  void clear();
  // Watches a descriptor; one that is in already gains the further interest.
  void add(int fd, bool write = true);
  int count() const { return static_cast<int>(fds_.size()); }
  // One poll without waiting; the number of descriptors that are ready.
  int check();
  bool readable(int fd) const;
  bool writable(int fd) const;
  bool failed(int fd) const;   // an exceptional condition: the descriptor is to be closed
  bool invalid(int fd) const;  // not an open descriptor

 private:
  short events(int fd) const;
  std::vector<pollfd> fds_;
  std::vector<int> slot_;  // by descriptor: index into fds_ + 1
};

struct IoClient {
  void (*watch)(PollSet& set);  // adds its descriptors
  // Called in a pass that found something ready, be it somebody else's descriptor.
  void (*serve)(const PollSet& set);
};
void JoinIoPass(const IoClient& client);
void LeaveIoPasses();  // forgets every client

void PollAllPort();
void OpenAllPort();
// This unit has taken over. A device may hold the twin's connection for a while, and take no other.
void CallWithoutRests();
// A driver that keeps its own connections says whether it has one, best at every tick of its
// Timer (a worker: under a VeloxLock). Controls and set points for a closed port are refused.
void SetPortOpen(int commid, bool open);
