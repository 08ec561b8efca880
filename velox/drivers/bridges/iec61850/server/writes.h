// What the server's clients write becomes write operations for the collecting ports:
//
//     SGCB.ActSG            2: use that group
//     SGCB.EditSG           8: read that group, which then fills the port's edited one
//     a setting under SE    only changes the edited group
//     SGCB.CnfEdit          1: send the edited group to the device
//     a setting under SP    8 and 1 for the group in use
//     an analog under SP    4 and 6: a coefficient
//     an analog under CF    4 and 7: a word of the device's configuration
//
// Before these are read or written, a driver that can is asked for what the device has now:
//
//     SGCB.ActSG, settings  3: the group in use
//     an analog under SP    9: the coefficients
//     an analog under CF    10: the configuration
//
// The client is answered when the devices have answered. One write is under way at a time.
#pragma once

#include <deque>

#include "drivers/bridges/iec61850/server/points.h"

namespace iec61850 {

// Fills the port's pending record and passes the operation down. False: its driver takes none.
bool PassWriteOperation(int server, int port, int command, int value, int point,
                        std::string_view device, void* parameter = nullptr);
void ForgetWriteOperation(int port);

class Writes {
 public:
  Writes(int commid, const ServedPoints& points, mms::Server& server);

  void write(const mms::Peer& peer, const std::vector<mms::Change>& leaves,
             mms::Done<mms::Access> done, double now);
  // False when there is nothing to ask for the node. Else read() must follow.
  bool planReads(mms::Node& node, double now);
  void read(mms::Done<mms::Access> done);
  void hear(int command, int value, bool failed);  // only notes it
  void tick(double now);
  void leave(const mms::Peer& peer);

 private:
  // Without a command, only `then` is done.
  struct Operation {
    int port = -1;
    int command = 0, value = 0, point = 0;
    std::string device;
    std::function<void()> then;
    std::function<bool()> holds;  // whether the device's answer is what was wanted
  };

  mms::Access plan(const mms::Peer& peer, mms::Node& leaf, double value);
  mms::Access planGroups(const mms::Peer& peer, mms::Node& leaf, int value);
  mms::Access planSetting(const mms::Peer& peer, const Binding& binding, double value);
  mms::Access planAnalog(const Binding& binding, double value);
  void planRead(const Binding& binding, int command);
  void planForAll(const mms::Node& groups, int command, int group);
  void planShow(mms::Node& leaf, mms::Buffer value);
  bool edits(const mms::Peer& peer, const mms::Node* groups) const;
  bool sharesEditedPort(const mms::Node* groups, int port) const;
  void go();
  void end(mms::Access result);

  int commid_;
  const ServedPoints& points_;
  mms::Server& server_;
  double now_ = 0, since_ = 0;
  std::deque<Operation> planned_;
  mms::Done<mms::Access> done_;
  std::function<void()> undo_;
  std::optional<bool> answer_;
  int told_ = 0;              // the answer's value
  std::vector<int> readers_;  // ports whose drivers answer 3, 9 and 10
  std::map<std::tuple<int, std::string, int>, double> readAt_;  // by port, device and command
  std::map<const mms::Node*, const mms::Peer*> editors_;        // by control blocks
};

}  // namespace iec61850
