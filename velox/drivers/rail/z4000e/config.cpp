// The port's items, and its template: which changes become warnings, and which of the panel's
// registers stand for controls.
#include "base/text/gbtext.h"
#include "driverkit/setup/block.h"
#include "drivers/rail/z4000e/port.h"
#include "drivers/rail/z4000e/z4000e.h"

// Sets up a panel's port in two steps. Z4000EReadProtocolConfig makes the Port and takes its items
// by their order, the template's name last. Z4000EReadConfig then reads that template, whose
// sections each fill one table of the Port through a row reader of their own. The second step
// needs the first: without the Port it returns at once.
const char* const gpStrZ4000EConfigInfo[5] = {"*******Z4000E规约开始*******", "显示器地址",
                                              "定时下发成组遥信时间", "定时下发成组遥测时间",
                                              "*******Z4000E规约结束*******"};

namespace {

using namespace z4000e;

constexpr int kMostSteps = 6;

std::string TextOf(kit::Item item) { return GbText(item.text, 62); }
// Points count from 1 in the template and from 0 here: 5 becomes 4. Zero and negative numbers
// become -1, which fits no point; an empty item gives 0, the first point.
int PointOf(kit::Item item) { return item.empty() ? 0 : std::max(item.number(), 0) - 1; }

void Z4000EGetYcWarnInfoData(Z4000EAIWARNUNIT& unit, kit::Items row) {
  unit.ainame = TextOf(row.next());
  unit.aipnt = PointOf(row.next());
  // Only the first character counts. An empty item leaves 0, a condition that never warns.
  if (const kit::Item condition = row.next(); !condition.empty())
    unit.condition = condition.text[0];
  unit.criticalVal1 = static_cast<float>(row.next().decimal());
  unit.criticalVal2 = static_cast<float>(row.next().decimal());
  unit.content = TextOf(row.next());
}

void Z4000EGetYxWarnInfoData(Z4000EDIWARNUNIT& unit, kit::Items row) {
  unit.diname = TextOf(row.next());
  unit.dipnt = PointOf(row.next());
  unit.content = TextOf(row.next());
}

void Z4000EGetProtectWarnInfoData(Z4000EPROTECTUNIT& unit, kit::Items row) {
  // Read as a whole number, because a point's value must equal it exactly to find this text.
  unit.protectVal = static_cast<float>(row.next().number());
  unit.content = TextOf(row.next());
}

// Function, steps, and once or twice an operation with register, code and delay of each step.
void Z4000EParseYkParam(Z4000EYKUNIT& unit, kit::Items row) {
  DebugPrint("Z4000EParseYkParam Start.....");
  row.skip(1);
  const int steps = row.next().digits();
  // The unit stays in the table with neither direction set. Its place is the number of a control,
  // so the rows behind it keep theirs.
  if (steps < 1 || steps > kMostSteps) return;
  // The two operations may come in either order. If the second is missing or unusable, the first
  // still stands.
  for (int i = 0; i < 2; ++i) {
    const int operation = row.next().digits();
    const kit::Item address = row.next();
    const kit::Item code = row.next();
    // A spreadsheet's commas behind the first operation aren't a second one at register 0.
    if ((operation != 0 && operation != 1) || address.empty() || !code) return;
    (operation == 0 ? unit.m_sYkOpen : unit.m_sYkClose) =
        Z4000EYKPARAM{static_cast<WORD>(address.digits()), static_cast<WORD>(code.digits())};
    // Each step has three items, and two of the first step's are read. With 2 steps, 4 of the 6
    // are left to pass over.
    row.skip(3 * steps - 2);
  }
}

template <auto table>
void Open(Port& port, kit::Block& block) {
  (port.*table).open(block);
}

template <auto table, auto read>
void Row(Port& port, kit::Block& block, kit::Items row) {
  // The row takes its place in the table before it is read, and without a place it is passed over.
  if (auto* unit = (port.*table).next(block)) read(*unit, row);
}

template <auto table, auto read>
constexpr kit::Section<Port> SectionOf(std::string_view word) {
  // Table and reader are template arguments, so each section gets plain functions of its own with
  // nothing to capture.
  return {word, kit::Lines::kRuns, Row<table, read>, Open<table>};
}

}  // namespace

void Z4000EReadProtocolConfig(int commid, char* configbuf, int len) {
  Port* port = kit::NewBlock<Port>(commid);
  if (port == nullptr) return;
  kit::Items items = kit::Items::Protocol(configbuf, len);
  port->m_u8DisAddr = static_cast<BYTE>(items.next().number());
  port->yxTimer = items.next().decimal();
  port->ycTimer = items.next().decimal();
  for (WORD* address : {&port->yxStartAddr, &port->ycStartAddr, &port->warnStartAddr,
                        &port->warnConfirmAddr, &port->itemChangeAddr})
    *address = static_cast<WORD>(items.next().number());
  port->m_szTemplateName = items.next().cut(64);
}

void Z4000EReadConfig(int commid) {
  // The words are the template's own, odd spelling included; one changed here no longer fits
  // templates written with it.
  constexpr kit::Section<Port> kSections[] = {
      SectionOf<&Port::m_sYcWarnCfg, Z4000EGetYcWarnInfoData>("AIWARING"),
      SectionOf<&Port::m_sYxWarnCfg, Z4000EGetYxWarnInfoData>("DIWARING"),
      SectionOf<&Port::m_sProtectCfg, Z4000EGetProtectWarnInfoData>("VELOXVALUE"),
      SectionOf<&Port::m_sYkConfig, Z4000EParseYkParam>("YKCMD"),
  };
  Port* port = kit::BlockOf<Port>(commid);
  if (port == nullptr) return;
  rail::ReadPortTemplate(commid, "Z4000E", port->m_szTemplateName, kSections, *port);
  if (port->m_sYkConfig.count() > 0)
    ConsolePrint("port %d YkUnit memory set finished！\n", commid + 1);
}
