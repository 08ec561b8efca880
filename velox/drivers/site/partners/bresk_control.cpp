// BRESK_CONTROL: a partner's system posts commands for registers, which are kept in two records.
//
// Nobody has to log in for a command, and that is bearable only because it goes no further than
// its record: no device hears of it.
#include "base/text/json.h"
#include "drivers/site/partners/service.h"
#include "port/portqueue.h"
#include "records/drivertable.h"
#include "records/partnercontrol.h"

const char* const gpStrBresk_ControlConfigInfo[7] = {
    "*******Bresk_Control规约开始*******",
    "装置状态输入厂站端口号=0",
    "装置状态输入厂站起始点号=0",
    "离线重试时间=180",
    "判断装置离线时间=120",
    "透传对等端口=0接口的共用地址=/api/BreskControl*******Bresk_Control规约结束*******",
    ""};

namespace {

constexpr int kControlCode = 12, kSetPointCode = 23, kType = 32, kSubType = 8;
constexpr int kMostRanges = 20;

// Numbers come as such or as texts. What is missing keeps the value that it had.
class Fields {
 public:
  bool whole = true;

  int integer(JsonView value, int had) {
    if (const auto text = value.text()) return kit::Item{*text, true}.number();
    whole = whole && value.integer();
    return value.integer().value_or(had);
  }
  float real(JsonView value, float had) {
    if (const auto text = value.text()) return static_cast<float>(kit::Item{*text, true}.decimal());
    whole = whole && value.number();
    return static_cast<float>(value.number().value_or(had));
  }

  void range(JsonView from, CONTROL_YKYT_PARAM& to, int i) {
    to.m_iRegMinVal[i] = integer(from["RegValMin"], to.m_iRegMinVal[i]);
    to.m_iRegMaxVal[i] = integer(from["RegValMax"], to.m_iRegMaxVal[i]);
  }
  void range(JsonView from, CONTROL_YS_PARAM& to, int i) {
    to.m_fRegMinVal[i] = real(from["RegValMin"], to.m_fRegMinVal[i]);
    to.m_fRegMaxVal[i] = real(from["RegValMax"], to.m_fRegMaxVal[i]);
  }
};

template <class Record>
bool Fill(JsonView order, Record& record) {
  Fields fields;
  const auto command = order["Command"].text();
  if (command) SetText(record.m_szCommand, *command);
  record.m_iVersion = fields.integer(order["Version"], record.m_iVersion);
  record.m_iDevAddr = fields.integer(order["DevAddr"], record.m_iDevAddr);
  record.m_iRegAddr = fields.integer(order["RegAddr"], record.m_iRegAddr);
  record.m_iRegAddrNum = fields.integer(order["RegAddrNum"], record.m_iRegAddrNum);
  if (!order["RegValRange"].isArray()) return false;
  const std::vector<JsonView> ranges = order["RegValRange"].items();
  const int count = static_cast<int>(ranges.size());
  record.m_iRegValueRangeNum = count;
  for (int i = 0; i < std::min(count, kMostRanges); ++i) fields.range(ranges[i], record, i);
  return command && fields.whole;
}

bool Store(std::string_view body) {
  const Json order = Json::Parse(body.substr(std::min(body.find('{'), body.size())));
  const auto code = [&](std::string_view key) { return Fields().integer(order[key], 0); };
  if (code("Type") != kType || code("SubType") != kSubType) return false;
  if (code("EventCode") == kControlCode) return Fill(order, breskYkYtControlParam);
  return code("EventCode") == kSetPointCode && Fill(order, breskYsControlParam);
}

void ProvBRESK_CONTROLPortDataProcess(int commid, const partners::Service& service,
                                      const http::Message& request) {
  if (request.method != "POST" || request.path != service.path + "/modbus")
    return partners::AnswerUnsupported(commid);
  const bool stored = Store(request.body);
  partners::Answer(commid, stored ? "下传成功" : "下传失败", stored);
}

}  // namespace

void BRESK_CONTROLReadProtocolConfig(int commid, char* configbuf, int len) {
  kit::Items items = kit::Items::Protocol(configbuf, len);
  partners::Service* service = partners::NewService(commid, "BRESK_CONTROL", items);
  if (service == nullptr) return;
  service->path = kit::Trimmed(items.next().cut(63));
  // A forwarding port answers every request, if only to say that it doesn't know the path.
  const bool forwards = kit::Forwards(commid);
  service->line = {commid,
                   {.path = forwards ? "" : service->path, .most = partners::kLongestRequest},
                   [=](const http::Message& request) {
                     if (forwards)
                       ProvBRESK_CONTROLPortDataProcess(commid, *service, request);
                     else
                       partners::HasPeer(commid, *service);
                   }};
}

void BRESK_CONTROLReadConfig(int commid) { ClearAllCmdFromPollCmdBuf(commid); }
void BRESK_CONTROLRecvData(int commid, unsigned char* buf, int len) {
  partners::Receive(commid, buf, len);
}
void BRESK_CONTROLTimer(int commid) { partners::Tick(commid); }
void BRESK_CONTROLExit(int commid) { kit::DeleteBlock<partners::Service>(commid); }

extern constinit const FUNCTION_CALL BRESK_CONTROLDriver = {
    .Account = "BRESK_CONTROL Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrBresk_ControlConfigInfo,
    .ReadProtocolConfig = BRESK_CONTROLReadProtocolConfig,
    .ReadConfig = BRESK_CONTROLReadConfig,
    .RecvData = BRESK_CONTROLRecvData,
    .Timer = BRESK_CONTROLTimer,
    .ProtocolExit = BRESK_CONTROLExit,
    .Listens = true,
};
