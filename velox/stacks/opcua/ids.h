// Numbers that the standard gives to the nodes of namespace 0, to attributes and to messages.
#pragma once

#include <cstdint>

namespace ua {

namespace id {
enum : std::uint32_t {
  // Data types; the built-in ones have the numbers of ua::Type.
  kBaseDataType = 24,
  kNumber = 26,
  kInteger = 27,
  kUInteger = 28,
  kEnumeration = 29,
  kDuration = 290,
  kUtcTime = 294,
  kLocaleId = 295,
  kBuildInfoData = 338,
  kServerState = 852,
  kServerStatusData = 862,
  // Reference types
  kReferences = 31,
  kNonHierarchicalReferences = 32,
  kHierarchicalReferences = 33,
  kHasChild = 34,
  kOrganizes = 35,
  kHasModellingRule = 37,
  kHasTypeDefinition = 40,
  kAggregates = 44,
  kHasSubtype = 45,
  kHasProperty = 46,
  kHasComponent = 47,
  // Object and variable types
  kBaseObjectType = 58,
  kFolderType = 61,
  kBaseVariableType = 62,
  kBaseDataVariableType = 63,
  kPropertyType = 68,
  kBaseEventType = 2041,
  // Objects and variables
  kMandatory = 78,
  kRootFolder = 84,
  kObjectsFolder = 85,
  kServer = 2253,
  kServerArray = 2254,
  kNamespaceArray = 2255,
  kServerStatus = 2256,
  kState = 2259,
  kBuildInfo = 2260,
  kServerCapabilities = 2268,
  kOperationLimits = 11704,
};
}  // namespace id

// What a structure or a request is announced by in the binary encoding.
namespace wire {
enum : std::uint32_t {
  kAnonymousToken = 321,
  kUserNameToken = 324,
  kBuildInfo = 340,
  kServiceFault = 397,
  kFindServers = 422,
  kGetEndpoints = 428,
  kOpenSecureChannel = 446,
  kCloseSecureChannel = 452,
  kCreateSession = 461,
  kActivateSession = 467,
  kCloseSession = 473,
  kBrowse = 527,
  kBrowseNext = 533,
  kTranslateBrowsePaths = 554,
  kRegisterNodes = 560,
  kUnregisterNodes = 566,
  kRead = 631,
  kWrite = 673,
  kDataChangeFilter = 724,
  kCreateMonitoredItems = 751,
  kModifyMonitoredItems = 763,
  kSetMonitoringMode = 769,
  kDeleteMonitoredItems = 781,
  kCreateSubscription = 787,
  kModifySubscription = 793,
  kSetPublishingMode = 799,
  kDataChangeNotification = 811,
  kStatusChangeNotification = 820,
  kPublish = 826,
  kRepublish = 832,
  kDeleteSubscriptions = 847,
  kServerStatus = 864,
};
constexpr std::uint32_t ResponseTo(std::uint32_t request) { return request + 3; }
}  // namespace wire

enum class Attribute : std::uint32_t {
  kNodeId = 1,
  kNodeClass,
  kBrowseName,
  kDisplayName,
  kDescription,
  kWriteMask,
  kUserWriteMask,
  kIsAbstract,
  kSymmetric,
  kInverseName,
  kContainsNoLoops,
  kEventNotifier,
  kValue,
  kDataType,
  kValueRank,
  kArrayDimensions,
  kAccessLevel,
  kUserAccessLevel,
  kMinimumSamplingInterval,
  kHistorizing,
};

}  // namespace ua
