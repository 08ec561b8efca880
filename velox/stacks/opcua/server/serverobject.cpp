// The object "Server", from which clients learn the namespaces, the state and the limits.
#include "stacks/opcua/server/engine.h"

namespace ua {
namespace {

using namespace id;

constexpr std::uint32_t kServerType = 2004, kCapabilitiesType = 2013, kLimitsType = 11564,
                        kStatusType = 2138, kBuildInfoType = 3051;

constexpr struct {
  std::uint32_t id;
  const char* name;
  std::uint32_t parent;
  Type type;
  std::size_t value;
} kNumbers[] = {
    {2267, "ServiceLevel", kServer, Type::kByte, 255},
    {2994, "Auditing", kServer, Type::kBoolean, 0},
    {2735, "MaxBrowseContinuationPoints", kServerCapabilities, Type::kUInt16, most::kContinuations},
    {2736, "MaxQueryContinuationPoints", kServerCapabilities, Type::kUInt16, 0},
    {2737, "MaxHistoryContinuationPoints", kServerCapabilities, Type::kUInt16, 0},
    {11705, "MaxNodesPerRead", kOperationLimits, Type::kUInt32, most::kOperations},
    {11707, "MaxNodesPerWrite", kOperationLimits, Type::kUInt32, most::kOperations},
    {11710, "MaxNodesPerBrowse", kOperationLimits, Type::kUInt32, most::kBrowsed},
    {11711, "MaxNodesPerRegisterNodes", kOperationLimits, Type::kUInt32, most::kOperations},
    {11712, "MaxNodesPerTranslateBrowsePathsToNodeIds", kOperationLimits, Type::kUInt32,
     most::kBrowsed},
    {11714, "MaxMonitoredItemsPerCall", kOperationLimits, Type::kUInt32, most::kOperations},
};

struct Variable {
  std::uint32_t id;
  const char* name;
  std::uint32_t parent;
  Variant value;
  std::uint32_t dataType = 0;  // 0: that of the value
  std::uint32_t definition = kBaseDataVariableType;
};

void Add(NodeStore& nodes, const Variable& variable, DataSource source = {}) {
  const Variant& value = variable.value;
  nodes.add(NodeClass::kVariable,
            {variable.id,
             variable.parent,
             variable.definition == kPropertyType ? kHasProperty : kHasComponent,
             {0, variable.name},
             variable.definition},
            {.value = value,
             .dataType = variable.dataType ? variable.dataType : static_cast<unsigned>(value.type),
             .valueRank = value.length < 0 ? Attributes::kScalar : Attributes::kArray},
            nullptr, std::move(source));
}

void AddStatus(NodeStore& nodes, const ApplicationDescription& application) {
  const DateTime start = UA_DateTime_now();
  const Variable members[] = {
      {2262, "ProductUri", kBuildInfo, Variant::String(application.productUri)},
      {2263, "ManufacturerName", kBuildInfo, Variant::String("")},
      {2261, "ProductName", kBuildInfo, Variant::String(application.applicationName.text)},
      {2264, "SoftwareVersion", kBuildInfo, Variant::String("")},
      {2265, "BuildNumber", kBuildInfo, Variant::String("")},
      {2266, "BuildDate", kBuildInfo, Variant::Integer(Type::kDateTime, 0), kUtcTime},
  };
  std::string build;
  for (const Variable& member : members) build += member.value.body;
  const auto status = [start, build](const NodeId&, DataValue& value) {
    Encoder out;
    out.time(start).time(UA_DateTime_now()).u32(0).raw(build).u32(0).text({});
    value.value = Variant::Of(ExtensionObject{wire::kServerStatus, out.take()});
    return kGood;
  };
  const auto clock = [](const NodeId&, DataValue& value) {
    value.value = Variant::Integer(Type::kDateTime, UA_DateTime_now());
    return kGood;
  };
  Add(nodes, {kServerStatus, "ServerStatus", kServer, {}, kServerStatusData, kStatusType},
      {status});
  Add(nodes,
      {2257, "StartTime", kServerStatus, Variant::Integer(Type::kDateTime, start), kUtcTime});
  Add(nodes, {2258, "CurrentTime", kServerStatus, {}, kUtcTime}, {clock});
  Add(nodes, {kState, "State", kServerStatus, Variant::Integer(Type::kInt32, 0), kServerState});
  Add(nodes,
      {kBuildInfo, "BuildInfo", kServerStatus,
       Variant::Of(ExtensionObject{wire::kBuildInfo, build}), kBuildInfoData, kBuildInfoType});
  for (const Variable& member : members) Add(nodes, member);
  Add(nodes, {2992, "SecondsTillShutdown", kServerStatus, Variant::Integer(Type::kUInt32, 0)});
  Add(nodes, {2993, "ShutdownReason", kServerStatus, Variant::Of(LocalizedText{})});
}

}  // namespace

void AddServerObject(Server& server) {
  NodeStore& nodes = server.nodes;
  const ApplicationDescription& application = server.config.applicationDescription;
  const Placement objects[] = {
      {kServer, kObjectsFolder, kOrganizes, {0, "Server"}, kServerType},
      {kServerCapabilities, kServer, kHasComponent, {0, "ServerCapabilities"}, kCapabilitiesType},
      {kOperationLimits, kServerCapabilities, kHasComponent, {0, "OperationLimits"}, kLimitsType},
  };
  for (const Placement& object : objects) nodes.add(NodeClass::kObject, object, {});
  const std::string& uri = application.applicationUri;
  Variable properties[] = {
      {kServerArray, "ServerArray", kServer, Variant::Strings({uri})},
      {kNamespaceArray, "NamespaceArray", kServer,
       Variant::Strings({"http://opcfoundation.org/UA/", uri})},
      {2269, "ServerProfileArray", kServerCapabilities, Variant::Strings({})},
      {2271, "LocaleIdArray", kServerCapabilities, Variant::Strings({"en-US"}), kLocaleId},
      {2272, "MinSupportedSampleRate", kServerCapabilities, Variant::Double(kShortestInterval),
       kDuration},
  };
  for (Variable& property : properties) {
    property.definition = kPropertyType;
    Add(nodes, property);
  }
  for (const auto& row : kNumbers)
    Add(nodes,
        {row.id, row.name, row.parent,
         Variant::Integer(row.type, static_cast<std::int64_t>(row.value)), 0, kPropertyType});
  AddStatus(nodes, application);
}

}  // namespace ua
