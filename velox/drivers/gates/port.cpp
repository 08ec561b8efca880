// How ports find each other, and the state in which one begins a connection.
#include "drivers/gates/port.h"

#include "base/time/xtime.h"
#include "drivers/gates/texts.h"
#include "records/state.h"

namespace gates {
namespace {

bool Runs(int commid, std::string_view protocol) {
  return IsPort(commid) && DriverOf(commid).ProtocolName == protocol;
}

double PeriodOf(const Port& port, int topic) {
  if (topic >= kInPerson) return port.m_dInAndOutPersonTimeDurration;
  const bool entry = topic == kIncome || topic == kIncomeImage;
  return entry ? port.m_dIncomeDataTimeDurration : port.m_dOutcomeDataTimeDurration;
}

void ResetGate(const Port& port, Gate& gate, double now) {
  gate.hasKey = {};
  const double lastEntryImage = gate.sent[kIncomeImage].time;
  for (int topic = 0; topic < kTopics; ++topic) gate.sent[topic] = {now - PeriodOf(port, topic)};
  if (!port.smzzj) gate.sent[kIncomeImage].time = lastEntryImage;
  if (port.forwarding) return;
  for (const Lane lane : {kEntry, kExit})
    gate.vehicle[lane] = {{.imageType = 1}, "", 1, lane == kExit ? 1 : 0};
  if (port.m_iVersion == 0) gate.person = {{.imageType = 3}};
}

}  // namespace

Port* PortOf(int commid) {
  if (!Runs(commid, "CPSB") && !Runs(commid, "CPSBANDSMZZJ")) return nullptr;
  return static_cast<Port*>(SioParam[commid].ExtInfo);
}

Port* ForwarderOf(const Port& port) {
  Port* peer = PortOf(port.m_iPeerPortNo);
  return peer != nullptr && peer->forwarding && peer->smzzj == port.smzzj ? peer : nullptr;
}

std::vector<Port*> LinesOf(Port& port) {
  const SIO_PARAM_DEF& own = SioParam[port.commid];
  const int number = own.MasterPort == port.commid ? own.SlavePort : own.MasterPort;
  Port* other = number != port.commid ? PortOf(number) : nullptr;
  if (other == nullptr || other->smzzj != port.smzzj || other->forwarding != port.forwarding ||
      SioParam[number].MasterPort != own.MasterPort || SioParam[number].SlavePort != own.SlavePort)
    return {&port};
  return {&port, other};
}

std::vector<Port*> CollectorsLike(const Port& port) {
  std::vector<Port*> all;
  for (int i = 0; i < GetValidPortNum(); ++i) {
    Port* other = PortOf(GetValidPort(i));
    if (other != nullptr && !other->forwarding && other->smzzj == port.smzzj) all.push_back(other);
  }
  return all;
}

bool RunsMqtt(int commid) { return Runs(commid, "MQTTPUBSUB"); }

// Each stamp lies one period back, so that its request is due at the next tick.
void InitCommandBuffer(Port& port) {
  const double now = TimeEx2();
  port.line.reader.reset();
  port.secret.fill({now - port.m_dGetSecretKeyTimeDurration});
  port.registration[kEntry].time = now - port.m_dIncomeDataTimeDurration;
  port.registration[kExit].time = now - port.m_dOutcomeDataTimeDurration;
  port.registration[kEntry].received = port.registration[kExit].received = false;
  if (port.smzzj && !port.forwarding && port.m_iVersion == 1) port.key.fill(port.defaultKey);

  port.m_dHeartTime = 0;
  port.HeartFlag = 0;
  port.m_iSendDevIdx = port.m_iIOTGateStatus = 0;
  port.m_iIOTGateStatusChangeFlag = false;
  port.m_szGateDescription.clear();
  port.m_szIOTGateUpdateTime = port.m_szGateUpdateTime = LocalSeconds();
  port.m_u8Online = Online::kOff;
  port.dLastOnlineTime = now;
  for (Gate& gate : port.gates) ResetGate(port, gate, now);
}

}  // namespace gates
