// What every address space starts with: the folders, and the types that are in use.
#include "stacks/opcua/nodes.h"

namespace ua {
namespace {

using namespace id;

// One node to create, with the single link that puts it into the tree. Rows may name parents from
// any table, in any order, since links are made after all nodes exist.
struct Row {
  std::uint32_t id;
  const char* name;
  std::uint32_t parent;  // its supertype, or its folder
  bool abstract = false;
};

// These are the numeric ids that the OPC UA standard assigns in namespace 0. Clients know the
// nodes by them, so they can't be renumbered.
constexpr std::uint32_t kTypes = 86, kObjectTypes = 88, kVariableTypes = 89, kDataTypes = 90,
                        kReferenceTypes = 91, kStructure = 22, kModellingRuleType = 77;

// clang-format off
constexpr Row kFolders[] = {
    {kRootFolder, "Root", 0}, {kObjectsFolder, "Objects", kRootFolder},
    {kTypes, "Types", kRootFolder}, {87, "Views", kRootFolder},
    {kObjectTypes, "ObjectTypes", kTypes}, {kVariableTypes, "VariableTypes", kTypes},
    {kDataTypes, "DataTypes", kTypes}, {kReferenceTypes, "ReferenceTypes", kTypes}};
// Parent 0 matches no row, so the rules hang under no folder and get only their type definition.
constexpr Row kModellingRules[] = {{kMandatory, "Mandatory", 0}, {80, "Optional", 0}};
// The depth of this tree matters to Browse, which can ask for a type with its subtypes.
// HasOrderedComponent, for example, is a HierarchicalReferences by way of HasComponent, Aggregates
// and HasChild.
constexpr Row kReferenceRows[] = {
    {kReferences, "References", kReferenceTypes, true},
    {kNonHierarchicalReferences, "NonHierarchicalReferences", kReferences, true},
    {kHierarchicalReferences, "HierarchicalReferences", kReferences, true},
    {kHasChild, "HasChild", kHierarchicalReferences, true},
    {kOrganizes, "Organizes", kHierarchicalReferences},
    {36, "HasEventSource", kHierarchicalReferences}, {48, "HasNotifier", 36},
    {kHasModellingRule, "HasModellingRule", kNonHierarchicalReferences},
    {38, "HasEncoding", kNonHierarchicalReferences},
    {39, "HasDescription", kNonHierarchicalReferences},
    {kHasTypeDefinition, "HasTypeDefinition", kNonHierarchicalReferences},
    {41, "GeneratesEvent", kNonHierarchicalReferences},
    {kAggregates, "Aggregates", kHasChild, true}, {kHasSubtype, "HasSubtype", kHasChild},
    {kHasProperty, "HasProperty", kAggregates}, {kHasComponent, "HasComponent", kAggregates},
    {49, "HasOrderedComponent", kHasComponent}};
// The top row hangs in a folder and the others descend from it, so a new object type needs a
// parent from this table.
constexpr Row kObjectRows[] = {
    {kBaseObjectType, "BaseObjectType", kObjectTypes}, {kFolderType, "FolderType", kBaseObjectType},
    {kModellingRuleType, "ModellingRuleType", kBaseObjectType},
    {2004, "ServerType", kBaseObjectType}, {2013, "ServerCapabilitiesType", kBaseObjectType},
    {11564, "OperationLimitsType", kFolderType},
    {kBaseEventType, "BaseEventType", kBaseObjectType, true}};
constexpr Row kVariableRows[] = {
    {kBaseVariableType, "BaseVariableType", kVariableTypes, true},
    {kBaseDataVariableType, "BaseDataVariableType", kBaseVariableType},
    {kPropertyType, "PropertyType", kBaseVariableType},
    {2138, "ServerStatusType", kBaseDataVariableType},
    {3051, "BuildInfoType", kBaseDataVariableType}};
// Plain numbers serve as parents too: Duration is a kind of 11, Double, UtcTime of 13, DateTime,
// and LocaleId of 12, String. The abstract rows only group others.
constexpr Row kDataRows[] = {
    {kBaseDataType, "BaseDataType", kDataTypes, true}, {kNumber, "Number", kBaseDataType, true},
    {kInteger, "Integer", kNumber, true}, {kUInteger, "UInteger", kNumber, true},
    {kEnumeration, "Enumeration", kBaseDataType, true},
    {kStructure, "Structure", kBaseDataType, true}, {1, "Boolean", kBaseDataType},
    {2, "SByte", kInteger}, {3, "Byte", kUInteger}, {4, "Int16", kInteger},
    {5, "UInt16", kUInteger}, {6, "Int32", kInteger}, {7, "UInt32", kUInteger},
    {8, "Int64", kInteger}, {9, "UInt64", kUInteger}, {10, "Float", kNumber},
    {11, "Double", kNumber}, {12, "String", kBaseDataType}, {13, "DateTime", kBaseDataType},
    {14, "Guid", kBaseDataType}, {15, "ByteString", kBaseDataType},
    {16, "XmlElement", kBaseDataType}, {17, "NodeId", kBaseDataType},
    {18, "ExpandedNodeId", kBaseDataType}, {19, "StatusCode", kBaseDataType},
    {20, "QualifiedName", kBaseDataType}, {21, "LocalizedText", kBaseDataType},
    {23, "DataValue", kBaseDataType}, {25, "DiagnosticInfo", kBaseDataType},
    {kDuration, "Duration", 11}, {kUtcTime, "UtcTime", 13}, {kLocaleId, "LocaleId", 12},
    {kBuildInfoData, "BuildInfo", kStructure}, {kServerState, "ServerState", kEnumeration},
    {kServerStatusData, "ServerStatusDataType", kStructure}};
// clang-format on

constexpr struct {
  // Shared by all rows of the group, so nodes of different classes need separate tables.
  NodeClass nodeClass;
  std::span<const Row> rows;
  // Set only for the groups of objects. Types have no type definition, and 0 leaves the reference
  // out.
  std::uint32_t typeDefinition = 0;
} kGroups[] = {
    {NodeClass::kObject, kFolders, kFolderType},
    {NodeClass::kObject, kModellingRules, kModellingRuleType},
    {NodeClass::kReferenceType, kReferenceRows},
    {NodeClass::kObjectType, kObjectRows},
    {NodeClass::kVariableType, kVariableRows},
    {NodeClass::kDataType, kDataRows},
};

}  // namespace

// They refer to each other, so all are made before any is linked.
void NodeStore::addStandardNodes() {
  // The 0 before the name is the namespace index of the browse name, that of the standard itself.
  for (const auto& group : kGroups)
    for (const Row& row : group.rows)
      create(group.nodeClass, row.id, {0, row.name}, {.isAbstract = row.abstract});
  for (const auto& group : kGroups) {
    for (const Row& row : group.rows) {
      // The class of the parent picks the kind of link. BaseObjectType lies in the folder
      // ObjectTypes, an object, and is linked by Organizes; FolderType has BaseObjectType, a type,
      // as its parent and is linked by HasSubtype. Rows without a parent are passed over.
      if (const Node* parent = find(row.parent))
        addReference(row.parent, parent->nodeClass == NodeClass::kObject ? kOrganizes : kHasSubtype,
                     row.id);
      // Points from the node to its type, whereas the link above starts at the parent. Root thus
      // refers to FolderType, and Mandatory to ModellingRuleType.
      if (group.typeDefinition != 0) addReference(row.id, kHasTypeDefinition, group.typeDefinition);
    }
  }
}

}  // namespace ua
