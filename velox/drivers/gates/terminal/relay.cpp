#include "drivers/gates/terminal/relay.h"

#include "drivers/gates/line.h"
#include "drivers/gates/texts.h"

namespace gates {
namespace {

Flavour FlavourOf(const Port& port) { return port.smzzj ? Flavour::kTurnstile : Flavour::kPlate; }

bool Relay(const Port& port, Port& peer, std::string text, int type, const std::string& maker) {
  for (Port* line : LinesOf(peer))
    for (Outgoing& waiting : line->line.waiting) {
      if (waiting.from != port.commid || waiting.text != text) continue;
      waiting.connection = port.line.connection;
      return false;
    }
  Queue(peer,
        {.text = std::move(text),
         .from = port.commid,
         .connection = port.line.connection,
         .type = type},
        maker);
  return true;
}

}  // namespace

void RelayKeyRequest(const Port& port, Port& peer, const http::Message& request, bool turnstile,
                     int type) {
  std::string line(request.firstLine());
  const std::size_t suffix = line.find("/gsk");
  if (!line.ends_with("HTTP/1.1") || suffix == line.npos) return;
  if (port.smzzj) line.replace(0, suffix, "GET " + port.m_szInterfaceName);
  if (turnstile) {
    const std::size_t gateNo = std::min(line.find("?GateNo="), line.find("&GateNo="));
    if (gateNo == line.npos) return;
    line.insert(gateNo + 1, "IOTGateNo=" + http::Escape(peer.m_szIOTGateNo) + "&");
  }
  Relay(port, peer, GetRequest(line, HostOf(port, peer), FlavourOf(port)), type,
        std::string("Make") + port.name() + "ProvOnline" + (turnstile ? "Person" : "") +
            "SecretePacket");
}

bool RelayPost(const Port& port, Port& peer, const http::Message& request, const char* suffix,
               int type) {
  for (Port* line : LinesOf(peer)) {
    if (line->m_iIOTGateStatus > 2) {
      line->m_iIOTGateStatusChangeFlag = true;
      line->m_szIOTGateUpdateTime = LocalSeconds();
    }
    line->m_iIOTGateStatus = 0;
  }
  const bool imageOrPerson = port.smzzj && Contains("/viu /vis /endx", suffix);
  return Relay(
      port, peer,
      PostRequest(port.m_szInterfaceName + suffix, HostOf(port, peer), FlavourOf(port),
                  request.body),
      type, std::string("Make") + (imageOrPerson ? "SMZZJ" : port.name()) + "ProvOnlineDataPacket");
}

}  // namespace gates
