// ERWEIMA_SHAOMA_CONTROL: QR scanners report over HTTP, and each scan goes to a cloud port.
//
// A scanner calls /qa/mcardsea.php?cardid=...&mjihao=1&cjihao=...&status=1&time=... and expects
// no answer, but the end of the connection. Its own time is demanded but not believed: the packet
// has the gateway's.
#include "base/text/json.h"
#include "base/time/xtime.h"
#include "driverkit/messages/packets.h"
#include "drivers/site/partners/service.h"
#include "port/netport.h"
#include "port/portqueue.h"
#include "records/drivertable.h"
#include "records/offlinedata.h"

const char* const gpStrErweima_Shaoma_ControlConfigInfo[7] = {
    "*******Erweima_Shaoma_Control规约开始*******",
    "装置状态输入厂站端口号=0",
    "装置状态输入厂站起始点号=0",
    "离线重试时间=180",
    "判断装置离线时间=120",
    ("透传对等端口=0接口的共用地址=/api/Erweima_ShaomaControl"
     "*******Erweima_Shaoma_Control规约结束*******"),
    ""};

namespace {

constexpr double kTurnSeconds = 5;  // many scanners share a port, and one may hang

constexpr const char* erweima_shaoma_interfacename[] = {"/qa/mcardsea.php", "/qa/mcardsea.jsp",
                                                        "/qa/mcardsea.aspx", "/qa/mcardsea.asp",
                                                        "/qa/mcardsea.cgi"};

// None when a key is missing. They stand in the query, or in a posted form.
Json ScanOf(const http::Message& request) {
  const http::Message form{.query = request.query + "&" + request.body};
  const auto number = [&](std::string_view key) {
    return kit::Item{form.key(key).value_or("-1"), true}.digits();
  };
  const auto card = form.key("cardid"), scanner = form.key("cjihao");
  if (!card || !scanner || number("mjihao") == -1 || number("status") == -1 || number("time") == -1)
    return {};
  Json pass = Json::Object();
  pass.add("userId", kit::DocumentText(*card, 64)).add("time", site::PreciseTimeText(LocalNow()));
  pass.add("status", number("status"));
  Json scan = Json::Object();
  scan.add("sensor_device_id", 0).add("port_id", 0).add("mjihao", number("mjihao"));
  scan.add("cjihao", kit::DocumentText(*scanner, 33))
      .add("pdata", Json::Array().push(std::move(pass)));
  return Json::Array().push(std::move(scan));
}

void ERWEIMA_SHAOMA_CONTROLPortDataProcess(int commid, const partners::Service& service,
                                           const http::Message& request) {
  if (request.path != service.path || !partners::HasPeer(commid, service)) return;
  const std::string packet = ScanOf(request).compact();
  if (packet.empty()) return DebugPrint("ERWEIMA_SHAOMA_CONTROLPortDataProcess: string is NULL");
  SetOfflineCpsbSmzzjMqttPacketData(commid, service.m_iPeerPortNo, 1, kit::kQrScan, 0, 0, "",
                                    packet.data(), static_cast<int>(packet.size()));
}

}  // namespace

void ERWEIMA_SHAOMA_CONTROLReadProtocolConfig(int commid, char* configbuf, int len) {
  kit::Items items = kit::Items::Protocol(configbuf, len);
  partners::Service* service = partners::NewService(commid, "ERWEIMA_SHAOMA_CONTROL", items);
  if (service == nullptr) return;
  LetCallersTakeTurns(commid, kTurnSeconds);
  service->path = erweima_shaoma_interfacename[std::clamp(items.next().number(), 0, 4)];
  const bool collects = !kit::Forwards(commid);
  const bool bare = items.next().number() != 0 && collects;
  service->line = {commid,
                   {.kind = bare ? http::Kind::kBareRequests : http::Kind::kRequests,
                    .path = service->path,
                    .most = partners::kLongestRequest},
                   [=](const http::Message& request) {
                     if (!collects) return;
                     ERWEIMA_SHAOMA_CONTROLPortDataProcess(commid, *service, request);
                     service->end();
                   }};
}

void ERWEIMA_SHAOMA_CONTROLReadConfig(int commid) { ClearAllCmdFromPollCmdBuf(commid); }
void ERWEIMA_SHAOMA_CONTROLRecvData(int commid, unsigned char* buf, int len) {
  partners::Receive(commid, buf, len);
}
void ERWEIMA_SHAOMA_CONTROLTimer(int commid) { partners::Tick(commid); }
void ERWEIMA_SHAOMA_CONTROLExit(int commid) {
  LetCallersTakeTurns(commid, 0);
  kit::DeleteBlock<partners::Service>(commid);
}

extern constinit const FUNCTION_CALL ERWEIMA_SHAOMA_CONTROLDriver = {
    .Account = "ERWEIMA_SHAOMA_CONTROL Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrErweima_Shaoma_ControlConfigInfo,
    .ReadProtocolConfig = ERWEIMA_SHAOMA_CONTROLReadProtocolConfig,
    .ReadConfig = ERWEIMA_SHAOMA_CONTROLReadConfig,
    .RecvData = ERWEIMA_SHAOMA_CONTROLRecvData,
    .Timer = ERWEIMA_SHAOMA_CONTROLTimer,
    .ProtocolExit = ERWEIMA_SHAOMA_CONTROLExit,
    .Listens = true,
};
