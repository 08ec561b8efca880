// The fuzz target; tools/fuzz.sh mms runs it. An input is what a peer sends on one connection, to
// the server and to the client, and is one element of BER as well.
#include <cstdlib>

#include "bay.h"

using namespace mms;

namespace {

void AsData(Model& model, const Element& element) {
  if (element && Parse(Wrap(element.tag, {element.body})).tag != element.tag) std::abort();
  NumberOf(element);
  TimeOf(element);
  MaskOf(element);
  model.find(element);
  std::vector<Change> leaves;
  model.find(InBay("CSWI4$ST$Pos"))->split(element, leaves);
  for (const Element& child : element.children()) AsData(model, child);
}

void ToTheClient(Model& model, Bytes bytes) {
  Client client({}, 10, 1, 0);
  client.onUnconfirmed = [&model](const Element& pdu) {
    ControlNews::Read(pdu);
    if (const auto report = Report::Read(pdu))
      for (const Report::Item& item : report->items) {
        if (item.place >= report->members) std::abort();
        AsData(model, item.value);
      }
  };
  for (int i = 0; i < 8; ++i)
    client.ask(Wrap(kIdentify), [&model](const Reply& reply) { AsData(model, reply.service()); });
  for (std::size_t at = 0; at < bytes.size(); at += 64) {
    client.association.transport().receive(
        bytes.subspan(at, std::min<std::size_t>(64, bytes.size() - at)));
    client.serve(0);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const Bytes bytes(data, size);
  Bay bay;
  AsData(*bay.model, Parse(bytes));
  ToTheClient(*bay.model, bytes);
  bay.peer->association.transport().receive(bytes);
  bay.server.serve(bay.peer, bay.now);
  bay.change("CSWI4$ST$Pos$stVal", 2);
  bay.server.tick(bay.now + 60);
  bay.server.leave(*bay.peer);
  bay.server.tick(bay.now + 61);
  return 0;
}
