#include "drivers/gates/terminal/status.h"

#include <algorithm>

#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/text.h"
#include "drivers/gates/terminal/registry.h"
#include "drivers/gates/texts.h"

namespace gates {
namespace {

// An empty key is one that anybody has. Only from version 2 on is that what gates are handed.
std::optional<std::string> Usable(const Port& port, const std::string& key) {
  if (key.empty() && (port.m_iVersion == 0 || port.m_iVersion == 1)) return std::nullopt;
  return key.substr(0, 63);
}

std::string KeyOfOtherGates(const Port& port) {
  if (const Port* holder = port.m_iVersion == 0 ? ForwarderOf(port) : &port)
    for (const Lane lane : {kEntry, kExit, kPersonEntry, kPersonExit})
      if (!holder->key[lane].empty()) return holder->key[lane];
  return port.defaultKey;
}

// What a gate may sign with. Gates that share a peer may use each other's ports. Elsewhere another
// one may have the same number, so its key counts only as long as this entrance has none.
std::vector<std::string> KeysOf(const Port& port, const std::string& gateNo) {
  if (gateNo.empty()) return {};
  std::vector<std::string> own, others;
  bool remembered = false;
  for (const Port* other : CollectorsLike(port))
    for (const Lane lane : {kEntry, kExit, kPersonEntry, kPersonExit}) {
      if (other->gates.empty() || other->gates.front().number[lane] != gateNo) continue;
      const bool here = other->m_iPeerPortNo == port.m_iPeerPortNo;
      remembered |= here;
      if (const auto key = Usable(port, other->key[lane])) (here ? own : others).push_back(*key);
    }
  if (!own.empty()) return own;
  // A port remembers one gate of each kind, and more may have registered.
  if (!remembered && port.smzzj && RegisteredGate(port, gateNo) != nullptr)
    if (const auto key = Usable(port, KeyOfOtherGates(port))) others.push_back(*key);
  return others;
}

}  // namespace

Verdict TakeDeviceStatus(Port& port, const http::Message& request, std::string& gateNo) {
  const Json body = Json::Parse(JsonText(request));
  const JsonView base = body["BaseInfo"];
  const auto number = base["GateNo"].text();
  const auto status = WholeNumber(base["Status"]);
  const JsonView updated = base["UpdateTime"];
  if (!number || !status || !(updated.text() || updated.isNull()) || !body["Md5Info"])
    return Verdict::kMalformed;

  gateNo = number->substr(0, 63);
  const std::string time(updated.text().value_or("").substr(0, 64));
  const std::string claim = ToUtf8(gateNo + std::to_string(*status) + time);
  const std::string signature(body["Md5Info"].text().value_or(""));
  const auto isSigned = [&](const std::string& key) {
    return CmpString(CpsbMD5String(claim + key).c_str(), signature.c_str());
  };
  if (std::ranges::none_of(KeysOf(port, gateNo), isSigned)) {
    if (port.smzzj) ConsolePrint("GB2UTF_8: szbuf = %s\n", claim.c_str());
    return Verdict::kForged;
  }

  port.m_szGateUpdateTime = time;
  if (const auto text = base["Description"].text()) port.m_szGateDescription = text->substr(0, 64);
  if (Port* peer = ForwarderOf(port))
    for (Port* line : LinesOf(*peer)) {
      line->m_iIOTGateStatus = 0;
      line->m_iGateStatus[gateNo] = *status;
    }
  return Verdict::kBelieved;
}

}  // namespace gates
