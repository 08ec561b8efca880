// The port's line of config.ini, and the devices' templates.
#include <algorithm>

#include "driverkit/setup/devicecount.h"
#include "driverkit/setup/inventory.h"
#include "drivers/protection/dvpcan/dvpcan.h"
#include "drivers/protection/dvpcan/port.h"
#include "port/portqueue.h"

const char* const gpStrCAN20AConfigInfo[4] = {
    " ; ***** DVP can规约参数定义 *****",
    " ",
    "*******DVP can规约结束*******",
    "",
};

namespace dvpcan {
namespace {

constexpr int kMostDevices = 128;

// The line's items up to the first empty one.
void ReadLine(Port& port, kit::Items line) {
  std::vector<kit::Item> items;
  for (kit::Item item = line.next(); !item.empty(); item = line.next()) items.push_back(item);
  if (items.size() < 6) return;
  port.status = {items[0].number() - 1, items[1].number() - 1};
  port.echoMode = true;  // whatever its item says; the two times before it have no effect
  const int devices = std::min(items[5].number(), kMostDevices);
  for (int index = 0; index < devices && 6 + 4 * index + 2 < std::ssize(items); ++index) {
    const auto own = std::span(items).subspan(6 + 4 * index);
    port.m_psDevice.push_back({index, own[0].number(), own[1].number(), own[2].number(),
                               std::string(own.size() > 3 ? own[3].text : "")});
  }
}

// An entry is its name, its identifier, a setting's kind, and its coefficient.
protection::CountedSection Section(std::string_view keyword, Table& table, bool kinds) {
  return {keyword, [&table](int size) { table.assign(size, {}); },
          [&table, kinds](int entry, kit::Items items) {
            items.skip(1);
            table[entry] = {static_cast<BYTE>(items.next().number()),
                            static_cast<WORD>(kinds ? items.next().number() : 0),
                            static_cast<float>(items.next().decimal())};
            return 1;
          }};
}

// False when it can't be read.
bool CAN20AGetDevParamFromTemplateFile(int commid, Device& device) {
  const std::string path = "inf/" + device.m_szDeviceTpye + ".inf";
  const auto lines = protection::ReadLines(path);
  ConsolePrint("port%d(CAN20A) iSNO=%d open<%s> is %s.\n", commid + 1, device.iSNO, path.c_str(),
               lines ? "succeed" : "failed");
  Table states;  // they lie by their bits, whatever the template says
  const protection::CountedSection sections[] = {
      Section("YC", device.m_pAiDbInfo, false), Section("YX", states, false),
      Section("FIX", device.m_pFixDbInfo, true), Section("CTRL", device.m_pCtrlDbInfo, false)};
  if (lines) protection::ReadCounted(*lines, sections);
  return lines.has_value();
}

}  // namespace
}  // namespace dvpcan

void CAN20AReadProtocolConfig(int commid, char* configbuf, int len) {
  if (auto* port = protection::NewBlock<dvpcan::Port>(commid))
    dvpcan::ReadLine(*port, kit::Items::Protocol(configbuf, len));
}

void CAN20AReadConfig(int commid) {
  auto* port = protection::BlockOf<dvpcan::Port>(commid);
  if (port == nullptr) return;
  std::vector<kit::StateShare> shares;
  std::vector<kit::Inventory> units;
  for (int iAiStart = 0; dvpcan::Device & device : port->m_psDevice) {
    const bool read = dvpcan::CAN20AGetDevParamFromTemplateFile(commid, device);
    units.push_back({.file = "inf/" + device.m_szDeviceTpye + ".inf",
                     .missing = !read,
                     .analogs = static_cast<int>(device.m_pAiDbInfo.size())});
    device.m_iAiBeginPntNo = iAiStart;
    iAiStart += static_cast<int>(device.m_pAiDbInfo.size());
    shares.push_back(
        {device.m_iProvAddr, dvpcan::kStatesOfDevice * device.index, dvpcan::kStatesOfDevice});
  }
  const std::size_t known = kit::KnownPlaces(commid, units);
  port->m_psDevice.resize(known);
  shares.resize(known);
  kit::SetStateShares(commid, std::move(shares));
  ClearAllCmdFromPollCmdBuf(commid);
}

void CAN20AExit(int commid) { protection::DeleteBlock<dvpcan::Port>(commid); }
