// An OPC UA publisher: variables are the fields of data sets, and writers send what they hold
// through a channel. It has no sessions and no socket, and belongs to one thread.
//
//     Publisher publisher({.publisherId = "plant"}, channel);
//     DataSet& set = publisher.addDataSet("values", Content::kTimeSeries);
//     publisher.addField(set, variable, "Flow");
//     publisher.addWriter(publisher.addWriterGroup({1000, 500, {"plant"}}), set, {.id = 1000});
//     do wait = publisher.turn(ua::Milliseconds()); while (Sleep(wait));
//
// A writer begins with a meta frame and a key frame, and does so again on every new connection
// and when its fields change. The meta frame soon comes again, and ever more seldom until that is
// once a cycle: who has started behind the broker can't read values that nobody has described to
// him. Between key frames a writer sends the fields that changed, if any did.
// A file is sent once.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <optional>

#include "stacks/opcua/nodes.h"
#include "stacks/opcua/pubsub/uadp.h"

enum UA_DataSetMessageType {
  UA_DATASETMESSAGE_DATAKEYFRAME,
  UA_DATASETMESSAGE_DATADELTAFRAME,
  UA_DATASETMESSAGE_EVENT,
  UA_DATASETMESSAGE_KEEPALIVE,
  UA_DATASETMESSAGE_EVENT_DATAKEYFRAME,
  UA_DATASETMESSAGE_EVENT_DATADELTAFRAME,
  UA_DATASETMESSAGE_FILE_DATAKEYFRAME,
  UA_DATASETMESSAGE_FILE_DATADELTAFRAME,
  UA_DATASETMESSAGE_TIMESERIES_DATAMETAFRAME,
  UA_DATASETMESSAGE_EVENT_DATAMETAFRAME,
  UA_DATASETMESSAGE_FILE_DATAMETAFRAME,
};

namespace ua::pubsub {

inline constexpr std::size_t kLocalMaxChunkCount = 256;
inline constexpr std::size_t kSendBufferSize = kLocalMaxChunkCount * uadp::kChunkBytes;

struct Connection {
  std::string publisherId;
  // Of the message that a channel is given.
  UA_DataSetMessageType dataSetMessageType = UA_DATASETMESSAGE_DATAKEYFRAME;
  bool chunkFinishFlag = false;  // it is whole, or the last chunk
};

enum class Guarantee { kNotSpecified, kBestEffort, kAtLeastOnce, kAtMostOnce, kExactlyOnce };
struct BrokerTransport {
  std::string queueName;
  Guarantee requestedDeliveryGuarantee = Guarantee::kBestEffort;
};

class Channel {
 public:
  virtual ~Channel() = default;
  // A number that differs from one connection to the next; nothing while there is none.
  virtual std::optional<unsigned> session() = 0;
  // After kBadResourceUnavailable the same message comes again soon. After any other failure its
  // writer starts afresh at its next cycle.
  virtual Status send(const Connection&, const BrokerTransport&, std::string_view message) = 0;
};

enum class Content { kTimeSeries, kEvents, kFiles };
using FieldId = std::uint32_t;

struct DataSet {
  struct Field {
    uadp::FieldMetaData meta;
    const Node* variable;
  };
  std::string name;
  Content content;
  std::map<FieldId, Field> fields;  // in the order in which they were added
  std::uint32_t edits = 0;
};

// Times are milliseconds.
struct Cycle {
  double length = 0;
  std::optional<double> next;  // none: at once
  bool due(double now);        // once a cycle; those that were missed aren't made up for
};

struct WriterConfig {
  std::uint16_t id = 0;
  int keyFrameCount = 10;  // at least one of so many frames is a key frame
  double keyCycle = 0;
  double metaCycle = 0;
};

struct WriterGroupConfig {
  std::uint16_t id = 0;
  double interval = 0;
  BrokerTransport transport;
};

struct Writer {
  struct Message {
    UA_DataSetMessageType type;
    bool last;
    std::string bytes;
  };
  WriterConfig config;
  const WriterGroupConfig* group;
  const DataSet* set;
  Cycle publishing, key, meta;
  std::uint32_t edits = 0;  // of the set, when `version` was given
  std::uint32_t version = 0;
  std::uint16_t sequence = 0;
  int deltas = 0;                 // since the last key frame
  std::vector<std::string> sent;  // each field, as subscribers know it
  std::deque<Message> waiting;
  bool behind = false;  // the channel hasn't taken the last frame
};

class Publisher {
 public:
  static constexpr double kShortestInterval = 30;

  Publisher(Connection connection, Channel& channel)
      : connection_(std::move(connection)), channel_(channel) {}

  NodeStore& nodes() { return nodes_; }
  // Variables of these types can be fields. The description must outlast the publisher.
  void addDataType(const uadp::Structure& type) { types_.push_back(&type); }
  // kBadTypeMismatch for another structure than the variable's: no subscriber could read on.
  Status writeValue(const NodeId& variable, const uadp::Structure& type, std::string body);

  DataSet& addDataSet(std::string name, Content content);
  // Nothing for what is no variable of a known structure.
  std::optional<FieldId> addField(DataSet& set, const NodeId& variable, std::string alias,
                                  decltype(uadp::FieldMetaData::properties) properties = {});
  void removeField(DataSet& set, FieldId field);

  const WriterGroupConfig& addWriterGroup(WriterGroupConfig config);
  Writer& addWriter(const WriterGroupConfig& group, const DataSet& set, WriterConfig config);
  // It forgets what subscribers know, and what it hasn't sent yet.
  static void RefreshParam(Writer& writer);

  // Callbacks run before the writers that are due with them, and only with a connection.
  void addRepeatedCallback(std::function<void()> callback, double interval);
  // What this one writes is sent at once, and it rests until the channel has taken that: no event
  // overwrites another. It gets a count of the writer's frames that begins at 2.
  void addValueUpdateCallbackForEvent(std::function<void(std::uint16_t)> callback, Writer& writer,
                                      double interval);

  // Does what is due; the milliseconds until the next turn.
  double turn(double now);

 private:
  struct Timer {
    Cycle cycle;
    std::function<void(double now)> run;
  };
  void restart();
  void publish(Writer& writer, double now);
  void describe(Writer& writer);
  void report(Writer& writer, bool keyFrame);
  void queue(Writer& writer, UA_DataSetMessageType type, const uadp::Origin& origin,
             std::uint16_t sequence, std::string_view payload) const;
  void flush(Writer& writer);

  Connection connection_;
  Channel& channel_;
  std::optional<unsigned> session_;
  NodeStore nodes_;
  std::vector<const uadp::Structure*> types_;
  std::deque<DataSet> sets_;
  std::deque<WriterGroupConfig> groups_;
  std::deque<Writer> writers_;
  std::vector<Timer> timers_;
  std::uint16_t discoveries_ = 0;
};

}  // namespace ua::pubsub
