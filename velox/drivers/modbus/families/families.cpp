#include "drivers/modbus/families/families.h"

#include <string>
#include <vector>

#include "base/log.h"

const ModbusFamily& FamilyOf(int code) {
  // Families without a row are like the others, but for their number.
  static const std::vector<ModbusFamily> byCode = [] {
    std::vector<ModbusFamily> all;
    for (const DEVTYPE& model : gDevType) {
      // Fills the gaps too, so that a code is also the index of its row.
      while (static_cast<int>(all.size()) <= model.m_iVersion)
        all.push_back({.code = static_cast<int>(all.size())});
    }
    // A row's code must not exceed the highest m_iVersion, or it would land outside the table.
    for (const auto rows : {ModbusRelays, ModbusMeters})
      for (const ModbusFamily& row : rows) all[static_cast<std::size_t>(row.code)] = row;
    return all;
  }();
  const bool known = code >= 0 && code < static_cast<int>(byCode.size());
  // An unknown or negative code gets row 0.
  return byCode[known ? static_cast<std::size_t>(code) : 0];
}

void ReportStandIns(const ModbusFamily& family, const char* model) {
  // Sized by the last model, which must therefore have the highest code.
  static std::vector<bool> said(static_cast<std::size_t>(gDevType.back().m_iVersion) + 1);
  std::string what;
  const ModbusReplies& reply = *family.reply;
  for (const ModbusReader* reader :
       {&reply.bits, &reply.analogs, &reply.states, &reply.counters, &reply.events,
        &reply.protection, &reply.others, &reply.whole}) {
    // Bits and states may both stand in for "digital states", which is named once.
    if (reader->standsIn == nullptr || what.find(reader->standsIn) != std::string::npos) continue;
    what += (what.empty() ? "" : ", ") + std::string(reader->standsIn);
  }
  const auto code = static_cast<std::size_t>(family.code);
  if (what.empty() || said[code]) return;
  said[code] = true;
  VLOG("%s: what has a layout of its own is read as most devices send it, if at all: %s\n", model,
       what.c_str());
}
