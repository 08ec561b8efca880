// The server's side of the pass-through: which port a request belongs to, and handing it over.
#pragma once

#include "drivers/bridges/iec61850/passthrough.h"

namespace iec61850 {

class Relay {
 public:
  explicit Relay(int commid);  // when all ports have read their configurations

  bool empty() const { return ports_.empty(); }
  std::vector<std::string> devices() const;

  void begin(mms::Peer& peer);
  void end(mms::Peer& peer);
  bool pass(mms::Peer& peer, const mms::Element& service, const mms::OnReply& answer);
  void hear(bool failed) { taken_ = !failed; }

 private:
  // What a client has made at the IEDs and names without a logical device.
  struct Owned {
    std::map<std::string, int> lists;
    std::map<std::int64_t, std::pair<int, std::int64_t>> files;  // the port, and its IED's number
    std::int64_t lastFile = 0;
  };

  int portOf(const std::string& domain) const;
  int portOf(const Owned& owned, const mms::Name& name) const;
  int portOfAll(const Owned& owned, const mms::Element& variablesOrNames) const;
  int portOfFile(const mms::Element& service) const;
  int portOf(const Owned& owned, const mms::Element& service) const;
  void hand(int port, mms::Peer& peer, mms::Bytes service, const mms::OnReply& answer);

  int commid_;
  std::vector<int> ports_;
  std::map<std::string, int> devices_;
  std::map<const mms::Peer*, Owned> peers_;
  bool taken_ = false;
};

}  // namespace iec61850
