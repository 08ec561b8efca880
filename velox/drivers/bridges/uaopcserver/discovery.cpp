// The way to a local discovery server, once one has announced itself. The stack doesn't listen
// for announcements, so nothing calls serverOnNetworkCallback, and no registration is made.
#include "base/lock.h"
#include "drivers/bridges/uaopcserver/port.h"
#include "process/exceptions.h"

namespace uaopcserver {
namespace {

using ua::LogLevel;

// Set by the first announcement and not cleared afterwards, so an empty string stands for "none
// yet", which is what the loop in RunGuarded tests for.
std::string discovery_url;  // under the lock

const char* NameOf(ua::SecurityMode mode) {
  constexpr const char* kNames[] = {"Invalid", "None", "Sign", "SignAndEncrypt"};
  // A mode above the last known one is shown as "Invalid", so that an odd number from a foreign
  // server can't index past the table.
  return kNames[mode <= ua::SecurityMode::kSignAndEncrypt ? static_cast<int>(mode) : 0];
}

// Asks the server at `url` for its endpoints and picks one. The result is empty both when the
// request fails and when no endpoint has a usable policy; the log tells the two apart.
std::optional<ua::EndpointDescription> getRegisterEndpointFromServer(const std::string& url) {
  const ua::ClientPtr client(UA_Client_new());
  std::vector<ua::EndpointDescription> endpoints;
  if (const ua::Status status = UA_Client_getEndpoints(*client, url, endpoints);
      status != ua::kGood) {
    UA_Log_Stdout(LogLevel::kError, "server", "GetEndpoints failed with %s",
                  UA_StatusCode_name(status));
    return std::nullopt;
  }
  UA_Log_Stdout(LogLevel::kInfo, "server", "Server has %lu endpoints", endpoints.size());
  std::optional<ua::EndpointDescription> best;
  for (const ua::EndpointDescription& one : endpoints) {
    UA_Log_Stdout(LogLevel::kInfo, "server", "\tURL = %s, SecurityMode = %s",
                  one.endpointUrl.c_str(), NameOf(one.securityMode));
    const ua::Policy* policy = ua::FindPolicy(one.securityPolicyUri);
    const bool usable = policy == &ua::kPolicyNone || policy == &ua::kBasic128Rsa15;
    // Only a strictly higher mode replaces the choice, so among equals the first one listed stays.
    // With None, Sign, Sign the second endpoint wins.
    if (usable && (!best || one.securityMode > best->securityMode)) best = one;
  }
  return best;
}

// Gives a client for an endpoint without security and null for any other; the caller logs the
// null.
ua::ClientPtr getRegisterClient(const ua::EndpointDescription& endpoint) {
  if (endpoint.securityMode != ua::SecurityMode::kNone) return nullptr;
  UA_Log_Stdout(LogLevel::kInfo, "server", "Using LDS endpoint with security None");
  return ua::ClientPtr(UA_Client_new());
}

}  // namespace

void serverOnNetworkCallback(const std::string& discoveryUrl, bool isServerAnnounce) {
  // Held over both the test and the assignment, so that of two announcements at once just one is
  // kept.
  const VeloxLock lock;
  if (!discovery_url.empty() || !isServerAnnounce) {
    UA_Log_Stdout(LogLevel::kDebug, "server",
                  "serverOnNetworkCallback called, but discovery URL already initialized or is not "
                  "announcing. Ignoring.");
    return;
  }
  UA_Log_Stdout(LogLevel::kInfo, "server", "Another server announced itself on %s",
                discoveryUrl.c_str());
  discovery_url = discoveryUrl;
}

std::string AnnouncedDiscoveryUrl() {
  // The lock covers the copying of the string, so the caller can go on using its copy after the
  // lock is gone.
  const VeloxLock lock;
  return discovery_url;
}

void PrepareRegistration(const std::string& discoveryUrl) {
  UA_Log_Stdout(LogLevel::kInfo, "server", "LDS-ME server found on %s", discoveryUrl.c_str());
  // Declared outside the guarded call: if that ends before the assignment, the endpoint stays
  // empty and the next test ends the function.
  std::optional<ua::EndpointDescription> endpoint;
  GuardedCall(uaopcserverexceptionlable, "UaopcserverException002",
              [&] { endpoint = getRegisterEndpointFromServer(discoveryUrl); });
  if (!endpoint) {
    UA_Log_Stdout(LogLevel::kError, "server",
                  "Could not find any suitable endpoints on discovery server");
    return;
  }
  ua::ClientPtr client;
  GuardedCall(uaopcserverexceptionlable, "UaopcserverException003",
              [&] { client = getRegisterClient(*endpoint); });
  if (!client)
    UA_Log_Stdout(LogLevel::kFatal, "userland",
                  "Could not create the client for remote registering");
}

}  // namespace uaopcserver
