// The status codes that this stack gives, and those that it should be able to name in a log.
#pragma once

#include <cstdint>

namespace ua {

using Status = std::uint32_t;

// clang-format off
#define UA_BAD_STATUSES(X) \
  X(BadUnexpectedError, 0x8001) X(BadInternalError, 0x8002) \
  X(BadOutOfMemory, 0x8003) X(BadResourceUnavailable, 0x8004) \
  X(BadCommunicationError, 0x8005) X(BadDecodingError, 0x8007) \
  X(BadEncodingLimitsExceeded, 0x8008) X(BadUnknownResponse, 0x8009) \
  X(BadTimeout, 0x800A) X(BadServiceUnsupported, 0x800B) \
  X(BadShutdown, 0x800C) X(BadServerHalted, 0x800E) \
  X(BadNothingToDo, 0x800F) X(BadTooManyOperations, 0x8010) \
  X(BadCertificateInvalid, 0x8012) X(BadSecurityChecksFailed, 0x8013) \
  X(BadCertificateTimeInvalid, 0x8014) X(BadCertificateUriInvalid, 0x8017) \
  X(BadCertificateUseNotAllowed, 0x8018) X(BadCertificateUntrusted, 0x801A) \
  X(BadUserAccessDenied, 0x801F) X(BadIdentityTokenInvalid, 0x8020) \
  X(BadIdentityTokenRejected, 0x8021) X(BadSecureChannelIdInvalid, 0x8022) \
  X(BadNonceInvalid, 0x8024) X(BadSessionIdInvalid, 0x8025) \
  X(BadSessionClosed, 0x8026) X(BadSessionNotActivated, 0x8027) \
  X(BadSubscriptionIdInvalid, 0x8028) X(BadTimestampsToReturnInvalid, 0x802B) \
  X(BadNodeIdInvalid, 0x8033) X(BadNodeIdUnknown, 0x8034) \
  X(BadAttributeIdInvalid, 0x8035) X(BadIndexRangeInvalid, 0x8036) \
  X(BadIndexRangeNoData, 0x8037) X(BadDataEncodingInvalid, 0x8038) \
  X(BadDataEncodingUnsupported, 0x8039) X(BadNotWritable, 0x803B) \
  X(BadOutOfRange, 0x803C) X(BadMonitoringModeInvalid, 0x8041) \
  X(BadMonitoredItemIdInvalid, 0x8042) X(BadMonitoredItemFilterInvalid, 0x8043) \
  X(BadMonitoredItemFilterUnsupported, 0x8044) X(BadFilterNotAllowed, 0x8045) \
  X(BadContinuationPointInvalid, 0x804A) X(BadNoContinuationPoints, 0x804B) \
  X(BadReferenceTypeIdInvalid, 0x804C) X(BadBrowseDirectionInvalid, 0x804D) \
  X(BadRequestTypeInvalid, 0x8053) X(BadSecurityModeRejected, 0x8054) \
  X(BadSecurityPolicyRejected, 0x8055) X(BadTooManySessions, 0x8056) \
  X(BadApplicationSignatureInvalid, 0x8058) X(BadParentNodeIdInvalid, 0x805B) \
  X(BadNodeIdExists, 0x805E) X(BadBrowseNameInvalid, 0x8060) \
  X(BadTypeDefinitionInvalid, 0x8063) X(BadSourceNodeIdInvalid, 0x8064) \
  X(BadTargetNodeIdInvalid, 0x8065) X(BadViewIdUnknown, 0x806B) \
  X(BadQueryTooComplex, 0x806E) X(BadNoMatch, 0x806F) \
  X(BadMaxAgeInvalid, 0x8070) X(BadWriteNotSupported, 0x8073) \
  X(BadTypeMismatch, 0x8074) X(BadTooManySubscriptions, 0x8077) \
  X(BadTooManyPublishRequests, 0x8078) X(BadNoSubscription, 0x8079) \
  X(BadSequenceNumberUnknown, 0x807A) X(BadMessageNotAvailable, 0x807B) \
  X(BadTcpServerTooBusy, 0x807D) X(BadTcpMessageTypeInvalid, 0x807E) \
  X(BadTcpSecureChannelUnknown, 0x807F) X(BadTcpMessageTooLarge, 0x8080) \
  X(BadTcpNotEnoughResources, 0x8081) X(BadTcpEndpointUrlInvalid, 0x8083) \
  X(BadSecureChannelClosed, 0x8086) X(BadSecureChannelTokenUnknown, 0x8087) \
  X(BadSequenceNumberInvalid, 0x8088) X(BadNotConnected, 0x808A) \
  X(BadDeadbandFilterInvalid, 0x808E) X(BadInvalidArgument, 0x80AB) \
  X(BadConnectionRejected, 0x80AC) X(BadConnectionClosed, 0x80AE) \
  X(BadRequestTooLarge, 0x80B8) X(BadResponseTooLarge, 0x80B9) \
  X(BadTooManyMonitoredItems, 0x80DB)
// clang-format on

inline constexpr Status kGood = 0;
inline constexpr Status kUncertainLastUsableValue = 0x40900000;  // of a source that is gone
#define UA_DEFINE_STATUS(name, code) inline constexpr Status k##name = Status{code} << 16;
UA_BAD_STATUSES(UA_DEFINE_STATUS)
#undef UA_DEFINE_STATUS

constexpr bool IsBad(Status status) { return (status & 0x80000000) != 0; }

}  // namespace ua

// "BadTimeout"; the number for one that has no name here. Lasts until the thread's next call.
const char* UA_StatusCode_name(ua::Status status);
