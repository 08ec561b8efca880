// Members in the standard's order; those that we have no use for are written empty.
#include "stacks/opcua/messages.h"

namespace ua {
namespace {

constexpr std::size_t kMostEndpoints = 256, kMostTokenPolicies = 64;

}  // namespace

void Put(Encoder& out, const RequestHeader& header) {
  out.nodeId(header.service).nodeId(header.session).time(UA_DateTime_now()).u32(header.handle);
  out.u32(0).string("").u32(header.timeout).object({});
}

RequestHeader TakeRequestHeader(Decoder& in) {
  RequestHeader header{in.nodeId().standard(), in.nodeId()};
  in.time();
  header.handle = in.u32();
  in.u32();   // the diagnostics that are asked for
  in.view();  // the audit entry
  header.timeout = in.u32();
  in.object();
  return header;
}

void Put(Encoder& out, const ResponseHeader& header) {
  out.nodeId(header.kind).time(UA_DateTime_now()).u32(header.handle).u32(header.result);
  out.u8(0).count(0).object({});
}

ResponseHeader TakeResponseHeader(Decoder& in) {
  ResponseHeader header{in.nodeId().standard()};
  in.time();
  header.handle = in.u32();
  header.result = in.u32();
  in.skip(Type::kDiagnosticInfo);
  in.strings();
  in.object();
  return header;
}

void Put(Encoder& out, const ApplicationDescription& application) {
  out.string(application.applicationUri).string(application.productUri);
  out.text(application.applicationName).u32(application.applicationType);
  out.string("").string("").strings(application.discoveryUrls);
}

ApplicationDescription TakeApplication(Decoder& in) {
  ApplicationDescription application{in.string(), in.string(), in.text(),
                                     static_cast<ApplicationDescription::Kind>(in.u32())};
  in.view();  // its gateway
  in.view();  // its discovery profile
  application.discoveryUrls = in.strings();
  return application;
}

void Put(Encoder& out, const std::vector<EndpointDescription>& endpoints) {
  out.count(endpoints.size());
  for (const EndpointDescription& endpoint : endpoints) {
    Put(out.string(endpoint.endpointUrl), endpoint.server);
    out.string(endpoint.serverCertificate).u32(static_cast<std::uint32_t>(endpoint.securityMode));
    out.string(endpoint.securityPolicyUri).count(endpoint.userIdentityTokens.size());
    for (const UserTokenPolicy& token : endpoint.userIdentityTokens)
      out.string(token.policyId)
          .u32(token.kind)
          .string("")
          .string("")
          .string(token.securityPolicyUri);
    out.string(endpoint.transportProfileUri).u8(endpoint.securityLevel);
  }
}

std::vector<EndpointDescription> TakeEndpoints(Decoder& in) {
  std::vector<EndpointDescription> endpoints(in.count(kMostEndpoints));
  for (EndpointDescription& endpoint : endpoints) {
    endpoint = {in.string(), TakeApplication(in), in.string(), SecurityMode{in.u32()}, in.string()};
    endpoint.userIdentityTokens.resize(in.count(kMostTokenPolicies));
    for (UserTokenPolicy& token : endpoint.userIdentityTokens) {
      token = {in.string(), static_cast<UserTokenPolicy::Kind>(in.u32())};
      in.view();  // the kind of an issued token
      in.view();  // its issuer
      token.securityPolicyUri = in.view();
    }
    endpoint.transportProfileUri = in.view();
    endpoint.securityLevel = in.u8();
  }
  return endpoints;
}

void SkipSoftwareCertificates(Decoder& in) {
  for (std::size_t n = 2 * in.count(); n > 0 && in.ok(); --n) in.view();
}

std::string SealPassword(const Policy& policy, const RsaKey& server, std::string_view password,
                         std::string_view nonce) {
  return server.encrypt(
      policy, Encoder().count(password.size() + nonce.size()).raw(password).raw(nonce).bytes());
}

std::optional<std::string> UnsealPassword(const Policy& policy, const RsaKey& own,
                                          std::string_view sealed, std::string_view nonce) {
  const std::string plain = own.decrypt(policy, sealed);
  const std::string_view both = Decoder(plain).view();
  if (nonce.empty() || !both.ends_with(nonce)) return std::nullopt;
  return std::string(both.substr(0, both.size() - nonce.size()));
}

}  // namespace ua
