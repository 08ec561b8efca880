// XMLSW: a site's values as an XML file, taken to a monitoring platform by FTP.
//
// A forwarding port takes its first ten analogs to the FTP server at the port's address, once a
// cycle. The port's own line carries frames that only show that it lives:
//
//     68 68 16 16  length(4)  data  CRC of the data(2)  55 AA 55 AA
#include <cmath>

#include "base/text/format.h"
#include "base/time/xtime.h"
#include "driverkit/controls/refusal.h"
#include "driverkit/line/checksum.h"
#include "driverkit/points/firstvalues.h"
#include "driverkit/points/source.h"
#include "driverkit/setup/block.h"
#include "drivers/environment/codelist.h"
#include "drivers/environment/reportline.h"
#include "drivers/environment/xmlsw/upload.h"
#include "drivers/environment/xmlsw/xmlwriter.h"
#include "records/drivertable.h"

const char* const gpStrXMLSWConfigInfo[7] = {
    "*******XMLSW规约开始*******",
    " 模板文件名称 = ",
    "离线重试时间=30.0",
    " # 判断装置离线到下一次检索该装置的间隔时间，单位：秒",
    " ",
    "*******XMLSW规约结束*******",
    ""};

namespace {

using kit::Collector;

constexpr std::string_view kStart = "\x68\x68\x16\x16", kEnd = "\x55\xAA\x55\xAA";
constexpr std::size_t kHead = 8, kTail = 6, kLongestFrame = 1024;
constexpr int kRecords = 10;
constexpr std::size_t kLongestText = 63;
constexpr kit::SenderRules kRules{.countTimeouts = true};

int Measure(kit::Bytes held) {
  const std::string_view text = environment::CharactersOf(held);
  if (!kStart.starts_with(text.substr(0, kStart.size()))) return Collector::kNoStart;
  if (held.size() < kHead) return Collector::kMore;
  const DWORD data = ByteReader(held.subspan(kStart.size())).u32le();
  if (data > kLongestFrame - kHead - kTail) return Collector::kNoStart;
  const std::size_t length = kHead + data + kTail;
  if (held.size() < length) return Collector::kMore;
  return text.substr(0, length).ends_with(kEnd) ? static_cast<int>(length) : Collector::kNoStart;
}

bool IsSound(kit::Bytes frame) {
  return kit::ModbusCRC(frame.subspan(kHead, frame.size() - kHead - kTail)) ==
         ByteReader(frame.last(kTail)).u16le();
}

constexpr environment::Framing kFraming{kStart[0], kLongestFrame, 600, Measure, IsSound};

struct XMLSWDEVDEF {
  std::string DevType;      // its template
  std::vector<long> codes;  // of the records, in their order
};

struct XMLSWPORTDEF {
  std::string m_bEmguid, m_bSiteid, m_bUser, m_bPasswd;
  std::string address;
  environment::ReportCycle cycle;
  kit::FirstValues firstValues;
  std::vector<XMLSWDEVDEF> devices;
  environment::ReportLine line{kFraming};
  kit::Job<bool> upload;
};
using Port = XMLSWPORTDEF;

// An entry of the template is a first code, and for how many points the codes count on from it.
int XMLSWGetInfoData(std::string_view entry, std::vector<long>& codes) {
  kit::Items items(entry);
  const long start = items.next().number();
  const int count = std::max(items.next().number(), 0);
  for (int i = 0; i < count && codes.size() < kRecords; ++i) codes.push_back(start + i);
  return count;
}

std::string ProvXMLSWAiDataProcess(int commid, const Port& port, int records) {
  const DAY_TIME t = LocalNow();
  const std::string time =
      Format("%04d-%02d-%02d %02d:%02d:%02d", t.Year, t.Month, t.Day, t.Hour, t.Min, t.Sec);
  const std::vector<long>& codes = port.devices[0].codes;
  xmlsw::XmlWriter xml;
  xml.put_head("xml version='1.0' encoding=\"GB2312\"");
  xml.tag_sitedata("EMSiteData", port.m_bEmguid, port.m_bSiteid);
  xml.tag_start("UploadData");
  for (int i = 0; i < records; ++i) {
    const kit::Source source = kit::SourceOf(commid, PNT_AI, i);
    const bool known = source.valid && std::isfinite(source.value);
    xml.tag_value_num("EMDataRecord", i < std::ssize(codes) ? codes[i] : 0,
                      known ? source.value : 0, known ? 1 : 0, time);
  }
  xml.tag_end("UploadData");
  xml.tag_end("EMSiteData");
  return xml.text();
}

// A failed upload isn't repeated, and a slow one puts off the next.
void FindNextProvXMLSWCommand(int commid, Port& port, double now) {
  port.upload.take();
  const int records = std::min(kit::ServedCount(commid, PNT_AI), kRecords);
  if (records == 0 || port.upload.busy() || !port.cycle.due(now)) return;
  const xmlsw::Upload upload{commid, ProvXMLSWAiDataProcess(commid, port, records), port.address,
                             port.m_bUser + ":" + port.m_bPasswd};
  port.upload.start([upload](kit::Stop& stop) { return Deliver(upload, stop); });
}

}  // namespace

void XMLSWReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  // Now: a port that serves any peer takes on the address of whoever calls, who would get the
  // login.
  const DWORD ip = SioParam[commid].NetCommIpAddr;
  port->address = Format("%u.%u.%u.%u", ip & 0xFF, ip >> 8 & 0xFF, ip >> 16 & 0xFF, ip >> 24);
  kit::Items items = kit::Items::Protocol(configbuf, len);
  items.skip(4);  // status points and offline times: no device is ever heard
  for (std::string* text : {&port->m_bEmguid, &port->m_bSiteid, &port->m_bUser, &port->m_bPasswd})
    *text = items.next().cut(kLongestText);
  port->cycle.seconds = items.next().decimal(60);
  port->devices.resize(environment::DevicesIn(items.next()));
  for (XMLSWDEVDEF& device : port->devices) {
    items.skip(1);  // its address
    device.DevType = items.next().cut(255);
  }
}

void XMLSWReadConfig(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  for (XMLSWDEVDEF& device : port->devices) {
    device.codes.clear();
    const std::size_t size = environment::ReadCodeList(
        commid, device.DevType, [&](auto entry) { return XMLSWGetInfoData(entry, device.codes); });
    device.codes.resize(std::min(device.codes.size(), size));
  }
}

void XMLSWRecvData(int commid, unsigned char* buf, int len) {
  if (Port* port = kit::BlockOf<Port>(commid)) port->line.receive(commid, buf, len);
}

void XMLSWTimer(int commid) {
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  port->line.tick(commid);
  if (port->devices.empty()) return;
  const double now = TimeEx2();
  const bool heard = port->firstValues.there(commid, now, {PNT_AI});
  if (heard && environment::MayReport(commid)) FindNextProvXMLSWCommand(commid, *port, now);
  port->line.send(commid, now, kRules);
}

void XMLSWYkYtProcess(int commid, unsigned char* buf, int len) {
  kit::RefuseAnyControl(commid, buf, len);
}
void XMLSWExit(int commid) { kit::DeleteBlock<Port>(commid); }

extern constinit const FUNCTION_CALL XMLSWDriver = {
    .Account = "XMLSW Protocol",
    .CfgVersion = "@@",
    .ProtocolInfo = gpStrXMLSWConfigInfo,
    .ReadProtocolConfig = XMLSWReadProtocolConfig,
    .ReadConfig = XMLSWReadConfig,
    .RecvData = XMLSWRecvData,
    .Timer = XMLSWTimer,
    .YkYtProcess = XMLSWYkYtProcess,
    .ProtocolExit = XMLSWExit,
    .Listens = true,
};
