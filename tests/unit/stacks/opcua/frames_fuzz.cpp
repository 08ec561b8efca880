// The fuzz target; tools/fuzz.sh opcua runs it. An input is what a peer sends on one connection.
// Nobody can guess a session's token, so its requests are made once more inside a session.
#include <cstdlib>

#include "scripted.h"

using namespace ua;

namespace {

// Whatever decodes without a fault must encode to bytes that give the same value again. The abort
// turns a difference into a crash that the fuzzer notices. The bytes left over serve as an index
// range.
void AsValues(std::string_view bytes) {
  Decoder in(bytes);
  DataValue value = in.dataValue();
  if (in.ok() && Decoder(Encoder().dataValue(value).bytes()).dataValue().value != value.value)
    std::abort();
  CutToRange(value.value, in.rest());
}

// The bytes play the server here. Once an opening answer is accepted, the channel gets id 1 and a
// token, so that messages behind it can be read as well.
void AsClient(std::string_view bytes) {
  Channel channel(Channel::kClient, nullptr);
  channel.input = bytes;
  while (const auto message = channel.next(0)) {
    Decoder in(message->body);
    TakeResponseHeader(in);
    TakeEndpoints(in);
    if (message->kind == Channel::kOpen) channel.id = 1;
    if (message->kind == Channel::kOpen) channel.addToken(1, 1000, "", "", 0);
  }
}

void InASession(Plant& plant, std::string_view bytes) {
  constexpr std::size_t kHeaders = 24;
  Scripted client(plant);
  client.login();
  for (int left = 50; left > 0 && bytes.size() > kHeaders; --left) {
    // The frame's own length is used, but at least 24 bytes are taken, so a length of 0 can't keep
    // the loop in place. One that reaches too far takes what is left.
    const std::string_view frame =
        bytes.substr(0, std::max<std::size_t>(Decoder(bytes.substr(4)).u32(), kHeaders));
    bytes.remove_prefix(frame.size());
    Decoder in(frame.substr(kHeaders));
    const std::uint32_t service = TakeRequestHeader(in).service;
    if (!in.ok() || service == wire::kCreateSession) continue;
    // Only the service and its parameters are kept; post() puts the live session's token, channel
    // and sequence numbers before them.
    client.post(service, Encoder().raw(in.rest()));
    if (client.connection->channel.fault() != kGood) return;
    // A changed value and 100 ms give subscriptions made by earlier frames something to report.
    plant.flow += 1;
    plant.run(100);
    client.connection->channel.output.clear();
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);
  AsValues(bytes);
  AsClient(bytes);
  Plant plant;
  Scripted(plant).send(bytes);
  // The same plant serves again, but its ids start over, whatever the raw bytes have opened.
  plant.server.sessions.clear();
  plant.server.connections.clear();
  plant.server.lastId = 0;
  InASession(plant, bytes);
  return 0;
}
