// What a server shows: the gateway's object, its types, and an object for each kind of point with
// a variable for each forwarding point. A node that the stack refuses is left out.
//
// The lock is taken point by point: ten thousand of them would hold up the main loop.
#include <cstdio>

#include "base/lock.h"
#include "driverkit/points/source.h"
#include "drivers/bridges/uaopcserver/port.h"
#include "point/eventqueue.h"
#include "records/state.h"

namespace uaopcserver {
namespace {

using namespace ua::id;
using ua::NodeId;
using ua::Variant;

// Builds the tree of nodes a server offers and supplies the values for its events.
// BuildAddressSpace adds the gateway and the types, then goes through this table: each kind with
// points to serve gets an object, and AddVariable hangs a variable under it for each entry that
// can be read. The variables hold no data of their own for later reads, which go through
// callbacks. `writable` points to the device's flag that decides whether a kind also gets a write
// callback. setUpEvent and generateEventMethodCallback serve events and are not part of the build.
constexpr struct Kind {
  PNT_KIND kind;
  const char* object;
  char letter;
  const char* word;
  ua::Type type;
  int UAOPCSERVERDEVDEF::*writable;
} kKinds[] = {
    {PNT_AI, "AiData", 'a', "Telemeter", ua::Type::kFloat, &UAOPCSERVERDEVDEF::allowaiwriteflag},
    {PNT_DI, "DiData", 'd', "RemoteSignaling", ua::Type::kBoolean,
     &UAOPCSERVERDEVDEF::allowdiwriteflag},
    {PNT_PI, "PiData", 'p', "Cumulant", ua::Type::kFloat, &UAOPCSERVERDEVDEF::allowpiwriteflag},
    {PNT_FIX, "FixData", 'f', "DefiniteValue", ua::Type::kFloat,
     &UAOPCSERVERDEVDEF::allowfixwriteflag},
    {PNT_SAM, "SamData", 's', "SampledValue", ua::Type::kFloat,
     &UAOPCSERVERDEVDEF::allowsamwriteflag},
};

ua::LocalizedText English(const char* text) { return {"en-US", text}; }

// The empty first id leaves the choice of a node id to the stack. If the stack refuses the node,
// the id returned is still the null one.
NodeId AddObject(ua::Server& server, const char* name) {
  NodeId made;
  UA_Server_addObjectNode(server, {{}, kObjectsFolder, kOrganizes, {1, name}, kBaseObjectType},
                          {English(name)}, &made);
  return made;
}

// The attributes are taken by value because the display name is put in here; callers give only
// what differs from the defaults.
NodeId AddComponent(ua::Server& server, const NodeId& parent, const char* name,
                    ua::Attributes attributes = {}) {
  NodeId made;
  attributes.displayName = English(name);
  UA_Server_addVariableNode(server, {{}, parent, kHasComponent, {1, name}, kBaseDataVariableType},
                            std::move(attributes), &made);
  return made;
}

// Made from the base object type and not from ZovIvarType, so the type's constructor plays no part
// here and the status is set by hand.
void manuallyDefineZovIvarObject(ua::Server& server) {
  const NodeId gateway = AddObject(server, "ZovIvar");
  AddComponent(server, gateway, "ManufacturerName",
               {.value = Variant::String("Lakeside Relay Works Ltd.")});
  AddComponent(server, gateway, "ModelName", {.value = Variant::String("QM7310C")});
  AddComponent(server, gateway, "Status", {.value = Variant::Boolean(true)});
}

void defineObjectTypes(ua::Server& server) {
  NodeId device;
  UA_Server_addObjectTypeNode(server, {{}, kBaseObjectType, kHasSubtype, {1, "DeviceType"}},
                              {English("DeviceType")}, &device);
  const NodeId maker = AddComponent(server, device, "ManufacturerName");
  // In OPC UA, a child with the mandatory rule is created with each instance of the type.
  // "ModelName" below has no rule, so instances come without it.
  UA_Server_addReference(server, maker, kHasModellingRule, kMandatory);
  AddComponent(server, device, "ModelName");

  // The parent is the type made above, so that one has to come first. The id is fixed and not
  // chosen by the stack, because the constructor is attached to it later.
  UA_Server_addObjectTypeNode(server, {zovivarTypeId, device, kHasSubtype, {1, "ZovIvarType"}},
                              {English("ZovIvarType")});
  const NodeId status =
      AddComponent(server, zovivarTypeId, "Status", {.valueRank = ua::Attributes::kScalar});
  // ZovIvarTypeConstructor writes to this child and finds it only if the instance got its own
  // copy.
  UA_Server_addReference(server, status, kHasModellingRule, kMandatory);
}

void AddVariable(int commid, const UAOPCSERVERDEVDEF& device, ua::Server& server,
                 const NodeId& parentNodeId, const Kind& kind, int entry) {
  kit::Source source;
  std::optional<Variant> value;
  {
    // Covers the lookup and the read, so both see the same state; it is released before the stack
    // is called.
    const VeloxLock lock;
    source = kit::SourceOf(commid, kind.kind, entry);
    // A source port without a driver block yields no value, and the point then gets no variable.
    if (source.exists && SioParam[source.port].ExtInfo != nullptr)
      value = ReadPoint(source.port, source.point, kind.kind);
  }
  if (!value) return;
  char id[48], name[64];
  // Ports and points count from 1 in the id: commid 0, source port 2 and analog point 14 give
  // "001_003a0015", and the name becomes "Port3Telemeter15". The widths are minimums, so point
  // number 12345 is written in full.
  std::snprintf(id, sizeof id, "%03d_%03d%c%04d", commid + 1, source.port + 1, kind.letter,
                source.point + 1);
  std::snprintf(name, sizeof name, "Port%d%s%d", source.port + 1, kind.word, source.point + 1);
  // The value read above only gives the node its start; later reads call readCurrentDataValue.
  // With the flag at 0 the write callback is null.
  UA_Server_addDataSourceVariableNode(
      server, {UA_NODEID_STRING(1, id), parentNodeId, kOrganizes, {1, name}, kBaseDataVariableType},
      {.displayName = English(name),
       .description = English(name),
       .value = *value,
       .dataType = static_cast<std::uint32_t>(kind.type),
       .accessLevel = ua::Attributes::kRead | ua::Attributes::kWrite},
      {readCurrentDataValue, device.*kind.writable != 0 ? writeCurrentDataValue : nullptr});
}

void addNewEventType(ua::Server& server) {
  UA_Server_addObjectTypeNode(server, {{}, kBaseEventType, kHasSubtype, {0, "SoeEventType"}},
                              {English("SoeEventType"), English("The soe event type we created")});
}

void addZovIvarObjectInstance(int commid, int idevidx, ua::Server& server, const Kind& kind) {
  const int count = kit::ServedCount(commid, kind.kind);
  // A kind without points gets no object, and for PNT_DI the event type is left out as well.
  if (count == 0) return;
  const NodeId object = AddObject(server, kind.object);
  for (int entry = 0; entry < count; ++entry)
    AddVariable(commid, PortOf(commid)->m_psDevices[idevidx], server, object, kind, entry);
  if (kind.kind == PNT_DI) addNewEventType(server);
}

ua::Status WriteChild(ua::Server& server, const NodeId& object, const NodeId& reference,
                      const ua::QualifiedName& name, const Variant& value) {
  std::vector<NodeId> found;
  // Follows a single reference from the object to the child with that name. A good status means at
  // least one match, so found[0] is touched only then.
  const ua::Status status = UA_Server_translateBrowsePathToNodeIds(
      server, object, {{.reference = reference, .name = name}}, found);
  return status == ua::kGood ? UA_Server_writeValue(server, found[0], value) : status;
}

ua::Status ZovIvarTypeConstructor(ua::Server& server, const NodeId& object) {
  UA_Log_Stdout(ua::LogLevel::kInfo, "userland", "New netgate created");
  return WriteChild(server, object, kHasComponent, {1, "Status"}, Variant::Boolean(true));
}

void addZovIvarTypeConstructor(ua::Server& server) {
  // The function keeps a reference to the server, so the server must live as long as its type
  // node.
  UA_Server_setNodeTypeLifecycle(server, zovivarTypeId, [&server](const NodeId& object) {
    return ZovIvarTypeConstructor(server, object);
  });
}

}  // namespace

void BuildAddressSpace(int commid, int idevidx, ua::Server& server) {
  manuallyDefineZovIvarObject(server);
  defineObjectTypes(server);
  for (const Kind& kind : kKinds) addZovIvarObjectInstance(commid, idevidx, server, kind);
  // The type must exist before its constructor can be set. It applies to instances made from now
  // on; none of the objects above is of this type.
  addZovIvarTypeConstructor(server);
}

ua::Status setUpEvent(ua::Server& server, const NodeId& event) {
  const std::pair<const char*, Variant> properties[] = {
      {"Time", Variant::Integer(ua::Type::kDateTime, UA_DateTime_now())},
      {"Severity", Variant::Integer(ua::Type::kUInt16, 100)},
      {"Message", Variant::Of(English("An event has been generated."))},
      {"SourceName", Variant::String("Server")},
  };
  // Stops at the first property that can't be written and returns its status; those before it keep
  // their new values.
  for (const auto& [name, value] : properties)
    if (const ua::Status status = WriteChild(server, event, kHasProperty, {0, name}, value);
        status != ua::kGood)
      return status;
  return ua::kGood;
}

ua::Status generateEventMethodCallback(const NodeId& method) {
  constexpr std::uint32_t kFirstMethod = 60000;
  // The method's number carries the port: 60003 is port 3. Anything below 60000 is raised to it
  // and gives port 0; without that, 59999 would wrap around to 4294967295.
  const std::uint32_t port = std::max(method.number, kFirstMethod) - kFirstMethod;
  const VeloxLock lock;
  SOE_DEF oldest{};
  // The record is fetched into a local and not used further. The caller gets a good status even if
  // the number names no port.
  if (IsPort(port)) ProvAndDelGetSoeData(static_cast<int>(port), &oldest);
  return ua::kGood;
}

}  // namespace uaopcserver
