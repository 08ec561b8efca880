// The port's line, and where its platform is. A name is looked up beside the main loop.
#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>
#include <bit>

#include "base/text/charset.h"
#include "driverkit/line/frame.h"
#include "driverkit/setup/block.h"
#include "drivers/environment/energyreport/energyreport.h"
#include "drivers/environment/energyreport/port.h"
#include "drivers/environment/statushelp.h"
#include "port/netport.h"
#include "port/netsocket.h"

// clang-format off
const char* const gpStrEnergyReportConfigInfo[12] = {
  "*******EnergyReport规约开始*******",
  ENVIRONMENT_STATUS_HELP,
  " 是否屏蔽未配置信息事件 = 0", " # 缺省值=0, <=0 不屏蔽, =1 屏蔽", " ",
  " 装置数量=n", " 装置1地址=1,1",
  "*******EnergyReport规约结束*******",
  ""};
// clang-format on

namespace energyreport {
namespace {

constexpr char kUsualIv[] = "9e1c07b4f25d83a6";
constexpr std::size_t kIvBytes = 16;

Server LookUp(const std::string& host) {
  const addrinfo hints{.ai_flags = AI_CANONNAME, .ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (::getaddrinfo(host.c_str(), nullptr, &hints, &found) != 0) return {};
  Server server{found->ai_canonname != nullptr ? found->ai_canonname : host,
                reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr};
  ::freeaddrinfo(found);
  return server;
}

void ReadServer(int commid, Port& port, kit::Item item) {
  if (!item) return;
  const std::size_t colon = item.text.find(':');
  const std::string host(item.text.substr(0, colon));
  SioParam[commid].NetPort =
      colon == item.text.npos ? 80 : kit::Item{item.text.substr(colon + 1), true}.number();
  if (in_addr address{}; ::inet_aton(host.c_str(), &address) != 0)
    UseServer(commid, {host, address.s_addr});
  else if (host.empty() || !port.lookUp.start([host](kit::Stop&) { return LookUp(host); }))
    UseServer(commid, {});
}

// Both are filled up with zeros, or cut. Neither is shown: the IV may be a copy of the key.
void ReadCipher(Port& port, kit::Item key, kit::Item iv) {
  if (const std::size_t length = key.text.size(); length != 0) {
    port.aes_key = key.text;
    port.aes_key.resize(length <= 16 ? 16 : length <= 24 ? 24 : 32);
    ConsolePrint("key:%s bit_len=%zu(key_len=%zu),\n", "***", port.aes_key.size(), length);
  }
  port.aes_iv = iv.empty() ? kUsualIv : iv.text;
  if (!iv.empty())
    ConsolePrint("initialize vector(iv):%s%s\n", "***",
                 iv.text.size() == kIvBytes ? "." : "not equal 16");
  port.aes_iv.resize(kIvBytes);
}

// At most 31 bytes of the item, and no half character.
std::string NameOf(kit::Item item) {
  const bool gb2312 = IsGb2312(item.text);
  std::size_t kept = 0;
  while (kept < item.text.size()) {
    const BYTE lead = item.text[kept];
    const std::size_t width = lead < 0x80 ? 1 : gb2312 ? 2 : std::countl_one(lead);
    if (kept + width > 31) break;
    kept += width;
  }
  return gb2312 ? FromGb2312(item.cut(kept)) : std::string(item.cut(kept));
}

}  // namespace

void UseServer(int commid, const Server& server) {
  SIO_PARAM_DEF& line = SioParam[commid];
  if (server.address) {
    ConsolePrint("Name  : %s\nIP Address : %s\n", server.name.c_str(),
                 Dotted(*server.address).c_str());
    // The address of the port's own line may have been called meanwhile.
    if (*server.address != line.NetCommIpAddr && line.CommSock >= 0)
      CloseNetPort(commid, 0, 0, 0, "energyreport", __LINE__);
    line.NetCommIpAddr = *server.address;
  } else {
    DebugPrint("gethostbyname() return NULL");
  }
  ConsolePrint("%d.IP=%08X  -- Netport=%u\n", commid + 1, +line.NetCommIpAddr, +line.NetPort);
}

void ReadSettings(int commid, Port& port, kit::Items items) {
  items.skip(4);  // status points and offline times: a platform isn't watched
  port.building_id = NameOf(items.next());
  port.building_meter_id = NameOf(items.next());
  port.building_report_type = NameOf(items.next());
  ReadServer(commid, port, items.next());
  port.urlpath = items.next().cut(255);
  const kit::Item key = items.next();
  ReadCipher(port, key, items.next());
  items.skip(1);  // a cycle: reports are half-hourly
  // Each device's id, name and coding follow. Reports number and name its points themselves.
  port.devices.resize(std::clamp(items.next().number(), 0, 0xFFFF));
}

}  // namespace energyreport

void EnergyReportReadConfig(int commid) {
  auto* port = kit::BlockOf<energyreport::Port>(commid);
  if (port == nullptr) return;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  const int units = tables.rtumeasurePtr != nullptr ? +tables.rtu_num : 0;
  for (int k = 0; k < std::min(units, static_cast<int>(port->devices.size())); ++k) {
    const RTUMEASUREDEF& unit = tables.rtumeasurePtr[k];
    port->devices[k] = {unit.rtu_ainum, unit.rtu_dinum, unit.rtu_pinum};
  }
  energyreport::MakeCacheFolders(commid);
}
