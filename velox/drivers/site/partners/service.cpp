#include "drivers/site/partners/service.h"

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/devices/schedule.h"
#include "port/netport.h"

namespace partners {
namespace {

constexpr kit::SenderRules kRules{.countTimeouts = true};

void WatchPeer(int commid, const Service& service) {
  const int peer = service.m_iPeerPortNo;
  if (!IsPort(peer))
    ConsolePrint("FindNext%sCommand: commid = %d, peercommid = %d\n", service.name, commid + 1,
                 peer + 1);
  else if (SioParam[peer].ExtInfo == nullptr)
    ConsolePrint("FindNext%sCommand: peercommid = %d, pPeerPortParam is NULL\n", service.name,
                 peer + 1);
}

}  // namespace

Service* NewService(int commid, const char* name, kit::Items& items) {
  auto* service = kit::NewBlock<Service>(commid);
  if (service == nullptr) return nullptr;
  ConsolePrint("pSioParam[%d].ExtInfo = %p\n", commid + 1, static_cast<void*>(service));
  service->name = name;
  if (items.rest().empty()) ConsolePrint("leave %sReadProtocolConfig2\n", name);
  items.skip(4);  // status points and offline times: clients come and go as they like
  service->m_iPeerPortNo = std::max(items.next().number(), 0) - 1;
  return service;
}

void Receive(int commid, const BYTE* buf, int len) {
  if (auto* service = kit::BlockOf<Service>(commid)) service->line.receive(buf, len);
}

void Tick(int commid) {
  auto* service = kit::BlockOf<Service>(commid);
  if (service == nullptr) return;
  if (!kit::Forwards(commid)) WatchPeer(commid, *service);
  const double now = TimeEx2();
  service->line.tick(now);
  // One that has hung up by itself may have made room for the next one already.
  if (std::exchange(service->ends, false) && !service->line.takeEnded() && !IsSerialPtr(commid))
    CloseNetPort(commid, 0, 0, 0, "partners", __LINE__);
  kit::SendNext(commid, now, kRules, kit::AsQueued);
}

bool HasPeer(int commid, const Service& service) {
  const int peer = service.m_iPeerPortNo;
  if (IsPort(peer) && SioParam[peer].ExtInfo != nullptr) return true;
  ConsolePrint("%sPortDataProcess[%s]: commid = %d, peercommid = %d\n", service.name,
               IsPort(peer) ? "pPeerPortParam is empty" : "UnConfiged PeerCommid", commid + 1,
               peer + 1);
  return false;
}

void Answer(int commid, std::string_view content, bool success) {
  const std::string body =
      Format(R"({"Code":"%d","Message":"%s","Content":"%s"})", success ? 0 : 1,
             success ? "下传成功" : "下传失败",
             content.empty() ? "NULL" : std::string(content.substr(0, 254)).c_str());
  const std::string head =
      "HTTP/1.1 200 OK\r\nContent-Type:application/json\r\nAccept:text/plain\r\n"
      "Accept-Encoding:identity\r\nContent-Length:" +
      std::to_string(body.size()) + "\r\n\r\n";
  kit::Queue(commid, kit::kAtOnce, {}, kit::BytesOf(head + body));
}

void AnswerUnsupported(int commid) { Answer(commid, "使用了不支持的接口", false); }

}  // namespace partners
