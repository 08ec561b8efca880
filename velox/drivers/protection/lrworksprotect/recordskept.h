// Disturbance records on their way to the host. They leave frame by frame, and one whose beginning
// an earlier connection has taken along would end on this one as if it were whole. So its frames
// are kept until the host has them all, and begin anew on his next connection. What comes for it
// meanwhile follows them:
//
//     if (records.take(message, IsOpen(commid))) return;  // next() has it in its turn
//     ...
//     records.beginAnew();                                // a connection has ended
//     if (const std::vector<BYTE>* message = records.next()) Send(*message);  // on every tick
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <vector>

#include "records/commands.h"

class RecordsKept {
 public:
  // Whether it is a part of a record, and not a list of those that a relay has.
  static bool isPart(const RTUMSG& message);
  bool empty() const { return records_.empty(); }

  // False: it leaves like any other message.
  bool take(const RTUMSG& message, bool there);
  void take(RecordsKept& others);  // those of a pair's other line
  void beginAnew();
  const std::vector<BYTE>* next();  // from PortIdx on; null: nothing has to be said again
  // Nothing that was left to the caller waits any more; `given`: bytes, on this connection.
  void haveLeft(std::uint64_t given);
  void forget(std::uint64_t heard);  // bytes that the host has acknowledged

 private:
  struct Record {
    DWORD port, relay;
    std::string name;  // of its files, without their type
    std::string firstFile;
    std::string file;                       // the last one that has begun
    std::vector<std::vector<BYTE>> frames;  // none when it is too long
    std::size_t bytes = 0;
    bool ended = false;
    bool again = false;  // it begins anew, or has to
    std::size_t sent = 0;
    std::uint64_t end = 0;  // where it ends on the connection; 0: not yet
    double moved = 0;       // its relay has said something of it

    bool hasLeft() const { return !again || frames.empty(); }
  };

  void makeRoom();

  std::list<Record> records_;  // the oldest first
};
