// A device's thread: it keeps its server connected and writes what is queued, one value a pass.
// The lock is never held while it waits for the network.
#include <algorithm>

#include "base/lock.h"
#include "base/log.h"
#include "base/time/xtime.h"
#include "driverkit/controls/passdown.h"
#include "driverkit/controls/underway.h"
#include "driverkit/line/sender.h"
#include "driverkit/setup/loadfile.h"
#include "drivers/bridges/uaopcclient/port.h"
#include "drivers/bridges/uaopcclient/uaopcclient.h"
#include "port/iopass.h"
#include "records/state.h"

namespace uaopcclient {
namespace {

using namespace std::chrono_literals;

// Runs one thread per device, from uaopcclient_main. It makes and configures a client, then
// KeepConnected connects again and again and calls Pass, which takes one write from the queue,
// sends it and lets the client do its network work. SetConnected publishes the state that the
// slots check before they queue anything, and empties the queue when the connection goes. Queue,
// flag and client pointer are shared under the lock; the network calls run outside it.
constexpr const ua::Policy* UA_SECURITY_POLICY_URI_ARRAY[] = {&ua::kPolicyNone, &ua::kBasic128Rsa15,
                                                              &ua::kBasic256, &ua::kBasic256Sha256,
                                                              &ua::kAes128Sha256RsaOaep};

// The caller must hold the lock. The pointer is only compared, not followed, so a client that is
// already gone does no harm.
bool IsOurs(const ua::Client* client) {
  for (int i = 0; i < GetValidPortNum(); ++i) {
    const int commid = GetValidPort(i);
    // The block's type depends on the driver, so a port counts only if its slot holds this
    // driver's function; PortOf would misread another driver's block.
    if (DriverOf(commid).ReadConfig != UAOpcClientReadConfig || SioParam[commid].ExtInfo == nullptr)
      continue;
    for (const UAOPCCLIENTDEVDEF& device : PortOf(commid)->m_psDevices)
      if (device.client.get() == client) return true;
  }
  return false;
}

void stateCallback(ua::Client* client, UA_SecureChannelState channelState,
                   UA_SessionState sessionState, ua::Status) {
  // The channel's state is the index, so these texts must stay in the order of the enumeration.
  constexpr const char* kChannelTexts[] = {"The client is disconnected", "Waiting for ack",
                                           "Waiting for OPN Response",
                                           "A SecureChannel to the server is open"};
  const auto log = [](const char* text) {
    UA_Log_Stdout(ua::LogLevel::kInfo, "userland", "%s", text);
  };
  DebugPrint("stateCallback begin");
  // The lock lives as long as this if statement, so the log lines below are written without it.
  if (const VeloxLock lock; !IsOurs(client)) return DebugPrint("stateCallback: flag == FALSE");
  log(kChannelTexts[channelState]);
  if (sessionState == UA_SESSIONSTATE_CLOSED) log("Session disconnected");
  if (sessionState == UA_SESSIONSTATE_ACTIVATED) {
    log("A session with the server is activated");
    DebugPrint("stateCallback11");
    DebugPrint("stateCallback12");
  }
  DebugPrint("stateCallback complete");
}

std::string Load(const std::string& name) {
  const VeloxLock lock;
  return name.empty() ? "" : kit::loadFile("uaopcclient/" + name);
}

// A policy that isn't in the table matches no endpoint: it never falls back to no security.
void SetSecurity(int commid, const UAOPCCLIENTDEVDEF& device, ua::ClientConfig& cc) {
  // A negative number becomes a huge one, so -1 fails the size test below and isn't used as an
  // index. With five policies, 4 is the last that is found.
  const auto index = static_cast<std::size_t>(device.securityPolicyUriMode);
  // Modes 0 and 1 and policy 0 keep the client's defaults, and no certificate is loaded.
  if (device.securityMode <= 1 || index == 0) return;
  cc.securityMode = static_cast<ua::SecurityMode>(device.securityMode);
  cc.securityPolicyUri = index < std::size(UA_SECURITY_POLICY_URI_ARRAY)
                             ? UA_SECURITY_POLICY_URI_ARRAY[index]->uri
                             : "";
  // Files that don't fit are only logged; the thread still tries to connect.
  cc.identity = ua::Identity::Read(Load(device.client_cert), Load(device.client_private_key));
  if (!cc.identity)
    VLOG("commid = %d: uaopcclient/%s and uaopcclient/%s are not a certificate and its RSA key\n",
         commid + 1, device.client_cert.c_str(), device.client_private_key.c_str());
  for (const std::string& name : device.trust_server_cert) {
    if (name.empty()) continue;
    cc.trustList.push_back(Load(name));
    if (!ua::Certificate::Read(cc.trustList.back()))
      VLOG("commid = %d: uaopcclient/%s is not a certificate\n", commid + 1, name.c_str());
  }
}

// What waits is given up with the connection. The port is open while any of its servers is there.
void SetConnected(int commid, UAOPCCLIENTDEVDEF& device, bool connected) {
  const VeloxLock lock;
  device.connected = connected;
  // Evaluated after the device's own flag is set, so losing the last connected server closes the
  // port, while losing one of two leaves it open.
  SetPortOpen(commid,
              std::ranges::any_of(PortOf(commid)->m_psDevices, &UAOPCCLIENTDEVDEF::connected));
  SioParam[commid].Status = connected;
  if (connected) {
    if (const int current = SioParam[commid].CurrentPort; IsPort(current))
      SioParam[current].dLineCommTime = TimeEx2();
    return;
  }
  // The exchange empties the queue in one step, and the loop runs over the old content. With an
  // empty queue nothing is logged, so repeated calls with false are harmless.
  for (const UAOPC_YKYTPARAM_INFO& write : std::exchange(device.dblYkYtYsParam, {}))
    LogUnwritten(commid, write, "the connection has ended");
}

std::optional<UAOPC_YKYTPARAM_INFO> TakeWrite(int commid, UAOPCCLIENTDEVDEF& device) {
  const VeloxLock lock;
  // Writes that may no longer go are logged and dropped until one is left that may, so a single
  // call can remove several.
  while (!device.dblYkYtYsParam.empty()) {
    UAOPC_YKYTPARAM_INFO write = std::move(device.dblYkYtYsParam.front());
    device.dblYkYtYsParam.pop_front();
    const bool control = write.ykyttype == UAOPC_YKYTPARAM_INFO::kControl;
    const double life = control ? kit::ControlLife(commid) : kit::kLongestWait;
    // The life is in seconds, the clock in milliseconds: with a life of 5, a write 5200 ms old is
    // dropped.
    if (ua::Milliseconds() - write.since > life * 1000)
      LogUnwritten(commid, write, "it has waited too long");
    else if (!kit::IsInCharge(commid))
      LogUnwritten(commid, write, "this line has no right to send");
    else
      return write;
  }
  return std::nullopt;
}

// False when the connection has ended.
bool Pass(int commid, UAOPCCLIENTDEVDEF& device, ua::Client& client) {
  // The write has left the queue before it is sent, so one that fails is not tried again.
  const auto write = TakeWrite(commid, device);
  if (write) {
    const ua::Status status =
        UA_Client_writeValueAttribute(client, write->nodeId, write->write_val);
    if (ua::IsBad(status)) LogUnwritten(commid, *write, UA_StatusCode_name(status));
    const VeloxLock lock;
    // Compared in the same way as for a cancel in MakeUAOpcClientYkYtCommand, so both name the
    // same direction for a control. A set point has no use for it.
    const bool close = write->write_val.body == ua::Variant::Boolean(true).body;
    if (write->ykyttype == UAOPC_YKYTPARAM_INFO::kControl)
      kit::Ended(commid, kit::Execution(write->ykytpoint, close, write->given), !ua::IsBad(status));
  }
  // After a write it doesn't wait, so five queued values go out in five passes without a pause. A
  // refused write alone doesn't end the connection; this status decides.
  return UA_Client_run_iterate(client, write ? 0 : 1000) == ua::kGood;  // more may be waiting
}

void KeepConnected(int commid, UAOPCCLIENTDEVDEF& device, ua::Client& client,
                   const std::string& remoteUrl, kit::Stop& stop) {
  const bool named = device.securityMode > 0 && !device.username.empty();
  ua::Status before = ua::kGood;
  while (!stop.requested()) {
    // Called on every pass, also while the session is open, so the status always tells how the
    // connection stands now.
    const ua::Status status =
        named ? UA_Client_connectUsername(client, remoteUrl, device.username, device.password)
              : UA_Client_connect(client, remoteUrl);
    SetConnected(commid, device, status == ua::kGood);
    if (status != ua::kGood && !stop.requested()) {
      UA_Client_disconnect(client);
      // The reason is logged when it changes, not on every retry. A good pass in between resets
      // `before`, so the same error is logged again after it.
      if (status != before) VLOG("%s: %s\n", remoteUrl.c_str(), UA_StatusCode_name(status));
      VLOG("Not connected. Retrying to connect in 1 second\n");
      stop.sleep(1s);
    } else if (status == ua::kGood && !Pass(commid, device, client)) {
      SetConnected(commid, device, false);
      stop.sleep(100ms);  // a server that hangs up on every session isn't called in a spin
    }
    before = status;
  }
}

}  // namespace

void LogUnwritten(int commid, const UAOPC_YKYTPARAM_INFO& write, const char* why) {
  VLOG("commid = %d: %s %d failed: %s\n", commid + 1,
       write.ykyttype == UAOPC_YKYTPARAM_INFO::kControl ? "control" : "set point", write.ykytpoint,
       why);
}

int uaopcclient_main(int commid, int idevidx, kit::Stop& stop) {
  UAOPCCLIENTPORTDEF* port = PortOf(commid);
  if (port == nullptr) {
    VLOG("uaopcclient_main: commid = %d, idevidx = %d, pPortParam = NULL\n", commid + 1, idevidx);
    return 1;
  }
  UAOPCCLIENTDEVDEF& device = port->m_psDevices[idevidx];
  VLOG("uaopcclient_main: commid = %d, idevidx = %d, begin\n", commid + 1, idevidx);
  ua::Client& client = *UA_Client_new();
  {
    const VeloxLock lock;
    // The device owns the client from here on; the local reference stays valid until the reset at
    // the end of this function.
    device.client.reset(&client);
  }
  ua::ClientConfig& cc = UA_Client_getConfig(client);
  UA_ClientConfig_setDefault(cc);
  // Has to follow the defaults, which would otherwise overwrite the security settings.
  SetSecurity(commid, device, cc);
  cc.clientDescription.applicationUri = device.uriconfig;
  cc.stateCallback = stateCallback;
  const std::string remoteUrl = "opc.tcp://" + device.uaopcclient_remoteaddress + ":" +
                                std::to_string(device.uaopcclient_remoteport);
  VLOG("uaopcclient_main: commid = %d, idevidx = %d, middle\n", commid + 1, idevidx);

  KeepConnected(commid, device, client, remoteUrl, stop);
  // Must come before the client is freed: from here on Queue refuses, so no slot wakes a client
  // that is gone. Writes still waiting are logged.
  SetConnected(commid, device, false);
  // Done before the lock is taken and while the device still holds the client, so stateCallback
  // can take the lock and still finds it.
  UA_Client_disconnect(client);
  const VeloxLock lock;
  device.client.reset();
  VLOG("uaopcclient thread end\n");
  return 0;
}

}  // namespace uaopcclient
