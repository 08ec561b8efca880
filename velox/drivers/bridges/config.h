// What the OPC bridges read alike: the beginning of a port's line, and the clients' templates,
// whose sections are tables of the server's items.
//
//     const int devices = bridges::ReadPortHead(items, *port);
//     bridges::ReadSections(file.get(), kSections, device, ReadEntry);
//     bridges::LogSharedNumbers(commid, port->m_psDevices);             // behind the last one
#pragma once

#include <algorithm>
#include <map>
#include <string>

#include "base/log.h"
#include "device/archive.h"
#include "driverkit/setup/items.h"

namespace bridges {

// Takes the status point, and gives the number of devices that follow.
template <class Port>
int ReadPortHead(kit::Items& items, Port& port) {
  for (int* number : {&port.m_iPortOfDevStatus, &port.m_iPntOfDevStatus})
    if (const kit::Item item = items.next()) *number = std::max(item.number(), 0) - 1;
  return items.next().number() & 0xFF;
}

// A line is a count, a section's name and an entry. Where it names a section, the device's table
// of that section begins anew with so many entries. read(items, section, table, index) gives the
// number of entries by which a line moves on.
template <class Section, std::size_t kCount, class Device, class Read>
void ReadSections(tsgDSFILE* file, const Section (&sections)[kCount], Device& device, Read&& read) {
  constexpr int kMostEntries = 65535;  // no port has more points of a kind
  const Section* current = nullptr;
  std::size_t index = 0;
  char line[512];
  while (DSfgets(line, sizeof line, file) != nullptr) {
    kit::Items items(line);
    const int count = items.next().number();
    if (const Section* head = std::ranges::find(sections, items.next().text, &Section::name);
        head != std::end(sections)) {
      current = head;
      (device.*head->table).assign(std::clamp(count, 0, kMostEntries), {});
      index = 0;
    }
    if (current != nullptr && index < (device.*current->table).size())
      index += read(items, *current, device.*current->table, index);
  }
}

// Servers with one template list the same controls and set points, and nothing tells whose breaker
// is meant. So these are refused.
template <class Devices>
bool SharesTemplate(const Devices& servers, const typename Devices::value_type& server) {
  return std::ranges::count(servers, server.m_szTemplateName,
                            &Devices::value_type::m_szTemplateName) > 1;
}

template <class Devices>
void LogSharedNumbers(int commid, const Devices& servers) {
  using Server = typename Devices::value_type;
  for (const auto table : {&Server::m_pYkNodeId, &Server::m_pYsNodeId}) {
    std::map<int, bool> refused;  // the last server that lists a number gets it
    for (const Server& server : servers)
      for (const auto& entry : server.*table)
        refused[entry.m_iPointNo] = SharesTemplate(servers, server);
    std::string numbers;
    for (const auto& [number, shared] : refused)
      if (shared && number != 0) numbers += " " + std::to_string(number);
    if (numbers.empty()) continue;
    VLOG("commid=%d, servers that share a template list the same %s, which are refused:%s\n",
         commid + 1, table == &Server::m_pYkNodeId ? "controls" : "set points", numbers.c_str());
  }
}

}  // namespace bridges
