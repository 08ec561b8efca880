// A device's thread: it sets up its server and runs it until the gateway stops or the twin serves.
#include "base/bytes.h"
#include "base/lock.h"
#include "base/log.h"
#include "driverkit/setup/loadfile.h"
#include "drivers/bridges/uaopcserver/port.h"
#include "drivers/bridges/uaopcserver/uaopcserver.h"
#include "port/iopass.h"
#include "process/exceptions.h"
#include "records/state.h"

namespace uaopcserver {
namespace {

// The port registered for OPC UA, which clients try when they are given none.
constexpr int kStandardPort = 4840;
// The values are those of devicetypeidx, 0 to 3. uaopcserver_main tests the range from kPlain to
// kClearsStatus, so a new variant has to go between these two.
enum Variant { kPlain, kOwnUri, kServerApplication, kClearsStatus };

ua::Status UseCertificate(ua::ServerConfig& config, const UAOPCSERVERDEVDEF& device, int tcpPort) {
  std::string certificate, privateKey;
  {
    // Needed for the loading of the files only; it is released before the keys are parsed and the
    // configuration is set up.
    const VeloxLock lock;
    certificate = kit::loadFile("uaopcserver/" + device.server_cert);
    privateKey = kit::loadFile("uaopcserver/" + device.private_key);
  }
  ConsolePrint("certificate.length = %d\n", static_cast<int>(certificate.size()));
  ConsolePrint("privateKey.length = %d\n", static_cast<int>(privateKey.size()));
  const ua::Status status =
      UA_ServerConfig_setWithCertificate(config, tcpPort, certificate, privateKey);
  if (status != ua::kGood)
    UA_Log_Stdout(ua::LogLevel::kError, "server",
                  "uaopcserver/%s and uaopcserver/%s are not a certificate and its RSA key of 2048 "
                  "to 4096 bits.",
                  device.server_cert.c_str(), device.private_key.c_str());
  return status;
}

// The certificate is used only if logins are asked for and both files are named; otherwise the
// server gets the minimal configuration. Either way the logins are put in afterwards, since the
// setup brings an access control of its own.
ua::Status Configure(ua::ServerConfig& config, const UAOPCSERVERDEVDEF& device, int tcpPort) {
  const bool logins = device.isusesecuritymode > 0;
  const ua::Status status = logins && !device.server_cert.empty() && !device.private_key.empty()
                                ? UseCertificate(config, device, tcpPort)
                                : UA_ServerConfig_setMinimalCustomBuffer(config, tcpPort);
  if (status != ua::kGood || !logins) return status;
  // The setup's own access control is released before its successor takes the place. `false`
  // refuses anonymous clients. The list of policies is filled by the setup, so back() is valid
  // only after it has succeeded.
  config.accessControl.clear();
  return UA_AccessControl_default(
      config, false, config.securityPolicies.back(),
      {{device.username1, device.password1}, {device.username2, device.password2}});
}

// Variant 0 leaves the description as it is and 1 changes the URI alone. 2, 3 and any number
// outside the enum set both the type and the URI.
void Name(ua::ApplicationDescription& application, int variant) {
  if (variant == kOwnUri) {
    application.applicationUri = "urn:lrworks.velox.server";
  } else if (variant != kPlain) {
    application.applicationType = ua::ApplicationDescription::kServer;
    application.applicationUri = "urn:lrworks.server.application";
  }
}

// A fault inside one pass costs a console line.
ua::Status RunGuarded(ua::Server& server, const std::atomic<bool>& running) {
  if (const ua::Status status = UA_Server_run_startup(server); status != ua::kGood) return status;
  UA_Log_Stdout(ua::LogLevel::kInfo, "server",
                "Server started. Waiting for announce of LDS Server.");
  // Each pass is guarded by itself, so a fault in one doesn't end the loop. It goes on until the
  // flag is cleared or a discovery server's URL is there.
  while (running && AnnouncedDiscoveryUrl().empty())
    GuardedCall(uaopcserverexceptionlable, "UaopcserverException001",
                [&] { UA_Server_run_iterate(server, true); });
  // The loop has two ways out; with the flag cleared there is nothing left to register.
  if (running) PrepareRegistration(AnnouncedDiscoveryUrl());
  return ua::kGood;
}

}  // namespace

// The first server of the configuration is where clients expect one, whatever its line says.
int ListenPortOf(int commid, int idevidx) {
  // UAOpcServerExit takes other ports' blocks away under this lock, so those looked at here stay
  // whole.
  const VeloxLock lock;
  bool first = idevidx == 0;
  // Goes through the ports in front of this one. With two ports of two devices each, the first
  // device of the first port gets 4840, and the other three get what their lines say. A port of
  // this driver without devices doesn't count.
  for (int i = 0; i < GetValidPortNum() && GetValidPort(i) != commid; ++i) {
    const int other = GetValidPort(i);
    if (DriverOf(other).ReadConfig == UAOpcServerReadConfig && SioParam[other].ExtInfo != nullptr &&
        !PortOf(other)->m_psDevices.empty())
      first = false;
  }
  if (first) return kStandardPort;
  // A later one must not win that port by being quicker: it gets none, and can't start.
  const int own = PortOf(commid)->m_psDevices[idevidx].uaopcserver_listenport;
  return own != kStandardPort ? own : 0;
}

// True means that the server ran and ended in order, so the thread may call again; false ends the
// thread. Each call makes a new server with a new address space, so nothing is left over from an
// earlier run.
bool uaopcserver_main(int commid, int idevidx) {
  const UAOPCSERVERPORTDEF* port = PortOf(commid);
  if (port == nullptr) return false;
  const UAOPCSERVERDEVDEF& device = port->m_psDevices[idevidx];
  {
    const VeloxLock lock;
    SetPortOpen(commid, true);
  }
  const ua::ServerPtr server(UA_Server_new());
  ua::ServerConfig& config = UA_Server_getConfig(*server);
  const int tcpPort = ListenPortOf(commid, idevidx);
  if (Configure(config, device, tcpPort) != ua::kGood) return false;
  BuildAddressSpace(commid, idevidx, *server);

  const int variant = device.devicetypeidx;
  // Comes after Configure, whose setup fills in the description that is changed here.
  Name(config.applicationDescription, variant);
  // Both ways stay here for as long as the server runs. The four known variants leave the loop to
  // the library, any other number runs it pass by pass under guard.
  const ua::Status status = variant >= kPlain && variant <= kClearsStatus
                                ? UA_Server_run(*server, device.uaopcserverrunning)
                                : RunGuarded(*server, device.uaopcserverrunning);
  if (status == ua::kGood) {
    const VeloxLock lock;
    SetPortOpen(commid, false);
    return true;
  }
  UA_Log_Stdout(ua::LogLevel::kError, "server", "Could not start the server. StatusCode %s",
                UA_StatusCode_name(status));
  // tcpPort is 0 when a later server's line names 4840. The message then shows the number from the
  // line and asks for another one, as freeing the port would not help.
  VLOG("port %d: its OPC UA server can't have TCP port %d: %s\n", commid + 1,
       tcpPort != 0 ? tcpPort : device.uaopcserver_listenport,
       tcpPort != 0 ? "free it, and restart the gateway"
                    : "the gateway's first one takes it, name another in its line");
  const VeloxLock lock;
  if (variant == kClearsStatus) SioParam[commid].Status = 0;
  return false;
}

}  // namespace uaopcserver
