// What the protection host is told beside the values of settings: their names, precisions, units
// and ranges, which the template and the setting points know, and groups of analogs and digitals.
#include "base/log.h"
#include "base/text/format.h"
#include "drivers/protection/buban103/master/master.h"
#include "drivers/protection/hosttext.h"
#include "point/pointimage.h"

namespace buban103 {
namespace {

using protection::HostText;

constexpr std::size_t kLongestName = 127;

bool IsSet(const std::string& text) { return !text.empty() && text.front() != '0'; }

void Describe(SettingsMessage& answer, const Port& port, const DEVDEF& device,
              const GROUPDEF& group, int position, BYTE kod) {
  const int index = group.info->settings[position - 1];
  const auto number = static_cast<DWORD>(group.info->numbers[position - 1]);
  const GROUPDATADEF& setting = device.model->settings[index];
  FIX_DEF fix{};
  for (const BYTE attr : {PNT_NAME, PNT_UNIT})
    GetPntMsg(port.commid, device.firstFix + index, &fix, PNT_FIX, attr);
  if (kod == iec103::kRange) {
    for (const float limit : RangeOf(setting)) answer.number(number, limit);
  } else if (kod == iec103::kPrecision) {
    answer.number(number, 2);
    answer.number(number, static_cast<float>(DecimalsOf(setting.m_fPrecision)));
  } else if (kod == iec103::kDimension) {
    answer.text(number, IsSet(setting.m_szUnit) ? setting.m_szUnit : HostText(TextOf(fix.Unit)));
  } else if (kod == iec103::kName) {
    if (position == 1) answer.text(number, HostText(Format("定值组%d", group.number())));
    answer.text(number, IsSet(setting.m_szName) ? setting.m_szName
                                                : HostText(TextOf(fix.name), kLongestName));
  }
}

// True when this was the group's last frame and the host had asked for it, which is then told so.
bool ValuesToScada(Port& port, DEVDEF& device, GROUPDEF& group, const Asdu& asdu, bool digital) {
  const int host = HostOf(port, device);
  if (host < 0) return false;
  SettingsMessage answer(port, device, host);
  answer.head.cFixNo = device.m_u8FixNo;
  answer.head.uFuncCode = digital ? PROTECT_DIGITALS : PROTECT_ANALOGS;
  int& position = group.m_u32CurPntNo;
  answer.values(asdu.firstKod(), position);
  iec103::SetWalk walk{asdu, kDialect};
  for (iec103::DataSet set; walk.next(set);)
    for (int j = set.entry == 0 ? 1 : 0; set.kod == asdu.firstKod() && j < set.number; ++j)
      if (const auto value = GetOneValueOfASDU10(set, j))
        digital ? answer.state(position++, value->iBinaryNum ? value->on() : FloatOf(*value) != 0)
                : answer.number(position++, FloatOf(*value));
  answer.send();
  if (asdu.continues()) return false;
  position = 1;
  if (device.m_u32FuncCode != (digital ? kReadDigitals : kReadAnalogs)) return false;
  MakeInteractionCmd(host, port.commid, PROTECT_DONE, &answer.head, FALSE);
  device.m_u32FuncCode = 0;
  return true;
}

}  // namespace

void Buban103WithPFIXDescriptionToScada(Port& port, const DEVDEF& device, const GROUPDEF& group,
                                        int number, BYTE kod) {
  const int host = HostOf(port, device);
  if (group.size() == 0 || host < 0) return;
  SettingsMessage answer(port, device, host);
  answer.full = sizeof PROTECTMSG::MsgData - (2 + kLongestName);
  const std::vector<int>& numbers = group.info->numbers;
  const int first = number == 0 ? 1 : group.info->positionOf(static_cast<DWORD>(number));
  const int last = number == 0 ? group.size() : first;
  answer.values(kod, std::max(number, 1));
  int next = first;
  for (; next != 0 && next <= last; ++next) {
    if (next > first && numbers[next - 1] != numbers[next - 2] + 1) {  // the list has a gap
      answer.send();
      answer.values(kod, numbers[next - 1]);
    }
    Describe(answer, port, device, group, next, kod);
  }
  VLOG(
      "Buban103WithPFIXDescriptionToScada: pGroupParam->m_iPntNum = %d, "
      "pGroupParam->m_u32CurPntNo = %d, pustartNo:%d\n",
      group.size(), next, first);
  answer.send();
}

void Buban103GDprocessWithPAIToScada(Port& port, DEVDEF& device, GROUPDEF& group,
                                     const Asdu& asdu) {
  if (ValuesToScada(port, device, group, asdu, false)) DebugPrint("MakeInteractionCmd_2");
}

void Buban103GDprocessWithPDIToScada(Port& port, DEVDEF& device, GROUPDEF& group,
                                     const Asdu& asdu) {
  if (ValuesToScada(port, device, group, asdu, true))
    VLOG("Buban103GDprocessWithPDIToScada: hREADDATAEND\n");
}

}  // namespace buban103
