// The structures that one role writes and the other reads.
#pragma once

#include <string>
#include <vector>

#include "stacks/opcua/codec.h"
#include "stacks/opcua/security.h"

namespace ua {

// With the kind of message in front of it.
struct RequestHeader {
  std::uint32_t service = 0;
  NodeId session;  // its secret token
  std::uint32_t handle = 0;
  std::uint32_t timeout = 0;  // ms; 0: none
};

struct ResponseHeader {
  std::uint32_t kind = 0;
  std::uint32_t handle = 0;
  Status result = kGood;
};

struct ApplicationDescription {
  enum Kind : std::uint32_t { kServer, kClient };

  std::string applicationUri;
  std::string productUri = "urn:velox";
  LocalizedText applicationName{"en-US", "velox"};
  Kind applicationType = kServer;
  std::vector<std::string> discoveryUrls;
};

struct UserTokenPolicy {
  enum Kind : std::uint32_t { kAnonymous, kUserName };

  std::string policyId;
  Kind kind = kAnonymous;
  std::string securityPolicyUri;  // that protects the password; empty: the endpoint's
};

struct EndpointDescription {
  static constexpr char kBinaryTransport[] =
      "http://opcfoundation.org/UA-Profile/Transport/uatcp-uasc-uabinary";

  std::string endpointUrl;
  ApplicationDescription server;
  std::string serverCertificate;
  SecurityMode securityMode = SecurityMode::kNone;
  std::string securityPolicyUri;
  std::vector<UserTokenPolicy> userIdentityTokens;
  std::string transportProfileUri = kBinaryTransport;
  std::uint8_t securityLevel = 0;
};

void Put(Encoder& out, const RequestHeader& header);
void Put(Encoder& out, const ResponseHeader& header);
void Put(Encoder& out, const ApplicationDescription& application);
void Put(Encoder& out, const std::vector<EndpointDescription>& endpoints);
RequestHeader TakeRequestHeader(Decoder& in);
ResponseHeader TakeResponseHeader(Decoder& in);
ApplicationDescription TakeApplication(Decoder& in);
std::vector<EndpointDescription> TakeEndpoints(Decoder& in);
void SkipSoftwareCertificates(Decoder& in);

// A password for one server and one session's nonce, and back.
std::string SealPassword(const Policy& policy, const RsaKey& server, std::string_view password,
                         std::string_view nonce);
std::optional<std::string> UnsealPassword(const Policy& policy, const RsaKey& own,
                                          std::string_view sealed, std::string_view nonce);

}  // namespace ua
