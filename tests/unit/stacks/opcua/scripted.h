// A client that frames its requests by hand, and a server without sockets whose clock it moves.
#pragma once

#include <deque>

#include "stacks/opcua/server/engine.h"

// A server with one variable whose value is the field flow. Its callbacks hold this, so a Plant
// must stay where it was built.
struct Plant {
  Plant() {
    ua::AddServerObject(server);
    const auto read = [this](const ua::NodeId&, ua::DataValue& value) {
      value.value = ua::Variant::Float(flow);
      return ua::kGood;
    };
    const auto write = [this](const ua::NodeId&, const ua::DataValue& value) {
      // A value that isn't a number is stored as 0.
      flow = static_cast<float>(value.value.number().value_or(0));
      return ua::kGood;
    };
    server.nodes.add(ua::NodeClass::kVariable, {kFlow, 85, 35, {1, "Flow"}, 63}, {.accessLevel = 3},
                     nullptr, {read, write});
  }
  void run(double milliseconds) {
    // Time moves before each tick and in whole steps of 50 ms: run(60) ticks twice and ends 100 ms
    // later.
    for (const double end = now + milliseconds; now < end;) ua::Tick(server, now += 50);
  }

  const ua::NodeId kFlow{1, "041_040a0001"};
  float flow = 1;
  double now = 1000;
  ua::Server server;
};

// Puts bytes straight into a connection's input and takes answers from its output. The server owns
// the connection, and this holds only a pointer, which is dead once a tick has removed a closed
// connection. Usually login() comes first, then ask(), or post() and a later next().
struct Scripted {
  struct Answer {
    ua::Status result = 0xFFFFFFFF;  // none has come
    std::string body;
  };

  explicit Scripted(Plant& plant) : plant(plant), connection(ua::Admit(plant.server, plant.now)) {}

  static std::string Frame(const char* kind, const ua::Encoder& content) {
    // The length covers its own 8-byte header too: 20 bytes of content give 28.
    return ua::Encoder().raw(kind).count(content.size() + 8).raw(content.bytes()).take();
  }
  static std::string Hello(std::uint32_t chunk = 8192, std::uint32_t longest = 0) {
    return Frame("HELF",
                 ua::Encoder().u32(0).u32(chunk).u32(chunk).u32(longest).u32(0).string("u"));
  }
  ua::Encoder request(std::uint32_t service) const {
    return ua::Encoder()
        .nodeId(service)
        .nodeId(token)
        .time(0)
        .u32(1)
        .u32(0)
        .string("")
        .u32(0)
        .object({});
  }
  std::string opening(std::string_view policy = "None", std::uint32_t mode = 1) {
    ua::Encoder out;
    out.u32(channel).string("http://opcfoundation.org/UA/SecurityPolicy#" + std::string(policy));
    out.string("").string("").u32(++sequence).u32(1).raw(request(446).bytes());
    // The request is for a first token while channel is 0, and for a renewal once it is set.
    return Frame("OPNF", out.u32(0).u32(channel != 0).u32(mode).string("").u32(600000));
  }
  // Each chunk takes the next sequence number, but the request id stays 2, which holds the chunks
  // of one message together.
  std::string chunk(const char* kind, std::string_view part) {
    return Frame(kind, ua::Encoder().u32(channel).u32(tokenId).u32(++sequence).u32(2).raw(part));
  }

  void send(std::string_view bytes) {
    connection->channel.input += bytes;
    // One call may leave work behind, so it is repeated until nothing waits, the output is
    // congested or the connection has closed.
    do ua::Serve(plant.server, *connection, plant.now);
    while (connection->backlog && !connection->congested() && !connection->closed);
  }
  void post(std::uint32_t service, const ua::Encoder& body) {
    const std::string whole = request(service).raw(body.bytes()).take();
    // With 24 bytes of headers, a chunk has at most 8024 of the 8192 bytes announced. A request of
    // 20000 bytes goes as 8000, 8000 and 4000, and only the last is marked final.
    for (std::size_t at = 0; at < whole.size(); at += 8000)
      send(chunk(at + 8000 < whole.size() ? "MSGC" : "MSGF", whole.substr(at, 8000)));
  }
  // Joins the chunks of the oldest waiting answer and passes over other frames, such as the
  // acknowledgement. An error frame gives its status at once. If the output ends before the final
  // chunk, the answer counts as not come.
  Answer next() {
    std::string& output = connection->channel.output;
    std::string whole;
    for (char last = 'C'; last == 'C';) {
      if (output.empty()) return {};
      const std::string frame = output.substr(0, ua::Decoder(output.substr(4, 4)).u32());
      output.erase(0, frame.size());
      if (frame.starts_with("ERR")) return {ua::Decoder(frame.substr(8)).u32()};
      if (!frame.starts_with("MSG")) continue;
      whole += frame.substr(24);
      last = frame[3];
    }
    // The response header is 28 bytes: type id 4, time 8, handle 4, then the status at 16, and 8
    // more for the rest.
    return {ua::Decoder(whole.substr(16, 4)).u32(), whole.substr(28)};
  }
  // Returns the oldest answer waiting, so earlier ones have to be read first. The tick doesn't
  // move the clock.
  Answer ask(std::uint32_t service, const ua::Encoder& body) {
    post(service, body);
    ua::Tick(plant.server, plant.now);
    return next();
  }

  void open(std::uint32_t longest = 0) {
    send(Hello(8192, longest) + opening());
    // The acknowledgement takes 28 bytes, and the channel id stands behind the 8-byte header of
    // the opening answer.
    channel = ua::Decoder(connection->channel.output.substr(28 + 8)).u32();
    connection->channel.output.clear();
  }
  ua::Status create() {
    ua::Encoder out;
    out.string("urn:a").string("").text({}).u32(1).string("").string("").count(0);
    const Answer made =
        ask(461, out.string("").string("").string("").string("").string("").f64(60000).u32(0));
    ua::Decoder in(made.body);
    in.nodeId();
    // The session's id comes first and is dropped. The second id is the token that request() puts
    // into every later header.
    token = in.nodeId();
    return made.result;
  }
  ua::Status activate(const ua::ExtensionObject& who = {}) {
    return ask(467,
               ua::Encoder().string("").string("").count(0).count(0).object(who).string("").string(
                   ""))
        .result;
  }
  ua::Status login() {
    open();
    const ua::Status made = create();
    return made == ua::kGood ? activate() : made;
  }

  Plant& plant;
  ua::Connection* connection;
  std::uint32_t channel = 0, tokenId = 1, sequence = 0;
  ua::NodeId token;
};
