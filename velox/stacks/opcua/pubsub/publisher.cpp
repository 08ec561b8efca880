// What a writer sends when, and the loop of timers that drives it.
#include "stacks/opcua/pubsub/publisher.h"

#include <algorithm>

#include "stacks/opcua/codec.h"

namespace ua::pubsub {
namespace {

constexpr double kIdle = 100;  // milliseconds between two looks at the connection
constexpr double kBusy = 20;   // until a channel without room is asked again
constexpr double kFirstMetaCycle = 30'000;
constexpr std::size_t kMostDeltaFields = 0xFFFF;

// By Content.
constexpr struct {
  UA_DataSetMessageType key, delta, meta;
} kTypes[] = {
    {UA_DATASETMESSAGE_DATAKEYFRAME, UA_DATASETMESSAGE_DATADELTAFRAME,
     UA_DATASETMESSAGE_TIMESERIES_DATAMETAFRAME},
    {UA_DATASETMESSAGE_EVENT_DATAKEYFRAME, UA_DATASETMESSAGE_EVENT_DATADELTAFRAME,
     UA_DATASETMESSAGE_EVENT_DATAMETAFRAME},
    {UA_DATASETMESSAGE_FILE_DATAKEYFRAME, UA_DATASETMESSAGE_FILE_DATADELTAFRAME,
     UA_DATASETMESSAGE_FILE_DATAMETAFRAME},
};
const auto& TypesOf(const Writer& writer) { return kTypes[static_cast<int>(writer.set->content)]; }

Cycle Every(double interval) { return {std::max(Publisher::kShortestInterval, interval)}; }

// The structure that a variable holds, without its wrapping.
std::string_view RawValue(const Node& variable) {
  Decoder in(variable.attributes.value.body);
  in.nodeId();
  in.u8();
  return in.view();
}

// Seconds since 2000, so that the versions of one run follow those of the run before.
std::uint32_t VersionAfter(std::uint32_t last) {
  constexpr DateTime k2000 = 125911584000000000, kSecond = 10'000'000;
  const DateTime seconds = std::max<DateTime>(0, UA_DateTime_now() - k2000) / kSecond;
  return std::max(last + 1, static_cast<std::uint32_t>(seconds));
}

}  // namespace

bool Cycle::due(double now) {
  if (next && now < *next) return false;
  next = next && *next + length > now ? *next + length : now + length;
  return true;
}

Status Publisher::writeValue(const NodeId& variable, const uadp::Structure& type,
                             std::string body) {
  const Node* node = nodes_.find(variable);
  if (node != nullptr && node->attributes.dataType != type.id) return kBadTypeMismatch;
  return nodes_.write(variable, {Variant::Of(ExtensionObject{type.encoding, std::move(body)})});
}

DataSet& Publisher::addDataSet(std::string name, Content content) {
  return sets_.emplace_back(DataSet{std::move(name), content});
}

std::optional<FieldId> Publisher::addField(DataSet& set, const NodeId& variable, std::string alias,
                                           decltype(uadp::FieldMetaData::properties) properties) {
  const Node* node = nodes_.find(variable);
  if (node == nullptr || !node->attributes.value.is(Type::kExtensionObject)) return std::nullopt;
  const auto type = std::ranges::find(types_, node->attributes.dataType, &uadp::Structure::id);
  if (type == types_.end()) return std::nullopt;
  set.fields[++set.edits] = {{std::move(alias), *type, std::move(properties)}, node};
  return set.edits;
}

void Publisher::removeField(DataSet& set, FieldId field) {
  if (set.fields.erase(field) == 0) return;
  ++set.edits;
  for (Writer& writer : writers_)
    if (writer.set == &set) RefreshParam(writer);
}

const WriterGroupConfig& Publisher::addWriterGroup(WriterGroupConfig config) {
  return groups_.emplace_back(std::move(config));
}

Writer& Publisher::addWriter(const WriterGroupConfig& group, const DataSet& set,
                             WriterConfig config) {
  return writers_.emplace_back(
      Writer{config, &group, &set, Every(group.interval), {config.keyCycle}});
}

void Publisher::RefreshParam(Writer& writer) {
  writer.key.next = std::nullopt;
  writer.meta = {std::min(kFirstMetaCycle, writer.config.metaCycle)};
  writer.waiting.clear();
}

void Publisher::addRepeatedCallback(std::function<void()> callback, double interval) {
  timers_.push_back({Every(interval), [callback = std::move(callback)](double) { callback(); }});
}

void Publisher::addValueUpdateCallbackForEvent(std::function<void(std::uint16_t)> callback,
                                               Writer& writer, double interval) {
  timers_.push_back({Every(interval), [this, &writer, callback = std::move(callback)](double now) {
                       if (!writer.behind) callback(std::max<std::uint16_t>(2, writer.sequence));
                       publish(writer, now);
                     }});
}

void Publisher::restart() {
  for (Timer& timer : timers_) timer.cycle.next.reset();
  for (Writer& writer : writers_) {
    RefreshParam(writer);
    writer.publishing.next.reset();
  }
}

double Publisher::turn(double now) {
  const std::optional<unsigned> session = channel_.session();
  if (std::exchange(session_, session) != session) restart();
  if (!session) return kIdle;

  double next = now + kIdle;
  for (Writer& writer : writers_) flush(writer);
  for (Timer& timer : timers_) {
    if (timer.cycle.due(now)) timer.run(now);
    next = std::min(next, timer.cycle.next.value_or(next));
  }
  for (Writer& writer : writers_) {
    if (writer.publishing.due(now)) publish(writer, now);
    next = std::min(next, writer.publishing.next.value_or(next));
    if (!writer.waiting.empty()) next = std::min(next, now + kBusy);
  }
  return next - now;
}

void Publisher::publish(Writer& writer, double now) {
  if (!writer.waiting.empty() || writer.set->fields.empty()) return;
  if (std::exchange(writer.edits, writer.set->edits) != writer.set->edits) {
    writer.version = VersionAfter(writer.version);
    RefreshParam(writer);
  }
  if (writer.meta.due(now)) {
    describe(writer);
    writer.meta.length = std::min(2 * writer.meta.length, writer.config.metaCycle);
  }
  const bool first = !writer.key.next;
  const bool keyFrame = writer.key.due(now);
  if (first || writer.set->content != Content::kFiles) report(writer, keyFrame);
  flush(writer);
}

void Publisher::describe(Writer& writer) {
  std::vector<const uadp::FieldMetaData*> fields;
  fields.reserve(writer.set->fields.size());
  for (const auto& [id, field] : writer.set->fields) fields.push_back(&field.meta);
  const uadp::DataSetHeader header{.sequence = discoveries_++, .version = writer.version};
  queue(writer, TypesOf(writer).meta, {connection_.publisherId, true}, header.sequence,
        uadp::MetaFrame(header, writer.config.id, writer.set->name, fields));
}

void Publisher::report(Writer& writer, bool keyFrame) {
  std::vector<std::string_view> values;
  values.reserve(writer.set->fields.size());
  for (const auto& [id, field] : writer.set->fields) values.push_back(RawValue(*field.variable));

  std::vector<uadp::Change> changes;
  writer.sent.resize(writer.set->content == Content::kFiles ? 0 : values.size());
  for (std::size_t i = 0; i < writer.sent.size(); ++i) {
    if (writer.sent[i] == values[i]) continue;
    writer.sent[i] = values[i];
    changes.push_back({static_cast<std::uint16_t>(i), values[i]});
  }
  if (!keyFrame && changes.empty()) return;
  keyFrame |= writer.deltas + 1 >= writer.config.keyFrameCount || values.size() > kMostDeltaFields;
  writer.deltas = keyFrame ? 0 : writer.deltas + 1;

  const uadp::DataSetHeader header{writer.sequence++, UA_DateTime_now(), writer.version};
  queue(writer, keyFrame ? TypesOf(writer).key : TypesOf(writer).delta,
        {connection_.publisherId, false, writer.group->id, writer.config.id}, header.sequence,
        keyFrame ? uadp::KeyFrame(header, values) : uadp::DeltaFrame(header, changes));
}

void Publisher::queue(Writer& writer, UA_DataSetMessageType type, const uadp::Origin& origin,
                      std::uint16_t sequence, std::string_view payload) const {
  if (payload.size() > kSendBufferSize)
    return UA_Log_Stdout(LogLevel::kError, "server", "%s: %s is too large, %zu bytes",
                         connection_.publisherId.c_str(), writer.set->name.c_str(), payload.size());
  for (std::string& bytes : uadp::NetworkMessages(origin, sequence, payload))
    writer.waiting.push_back({type, false, std::move(bytes)});
  writer.waiting.back().last = true;
  writer.behind = true;
}

void Publisher::flush(Writer& writer) {
  while (!writer.waiting.empty()) {
    const Writer::Message& message = writer.waiting.front();
    connection_.dataSetMessageType = message.type;
    connection_.chunkFinishFlag = message.last;
    const Status status = channel_.send(connection_, writer.group->transport, message.bytes);
    if (status == kBadResourceUnavailable) return;
    if (status != kGood) return RefreshParam(writer);
    writer.waiting.pop_front();
    writer.behind = !writer.waiting.empty();
  }
}

}  // namespace ua::pubsub
