// SIPROTECT4NET103's settings as people read them: the words for a relay's choices, and for each
// board a table of its values and one of their changes.
#include <algorithm>
#include <numeric>

#include "base/log.h"
#include "base/text/charset.h"
#include "base/text/format.h"
#include "base/text/text.h"
#include "base/text/textparse.h"
#include "drivers/protection/net103/settings.h"
#include "point/pointimage.h"
#include "point/settings/settingsfiles.h"
#include "records/state.h"

namespace net103 {
namespace {

using iec103::Value;
using protection::kChoices;

constexpr std::size_t kDeviceName = 127, kText = 63, kUnit = 31, kPointUnit = 9;

// For the log: values and units that a reading has had so far.
unsigned iCsvValueFixNo, iCsvUnitFixNo;

std::string Cell(std::string_view text) { return kit::comtrade::Field(ToUtf8(text)); }

struct Shown {
  std::string cell;
  std::string logged;
};

Shown Switch(DWORD status, bool closed) {
  return {closed ? "close" : "open", Format("pntmsg.fixdatavalue.bStatus = %u", status)};
}

Shown Text(const std::string& text) { return {text, "stringvalue = " + text}; }

std::optional<Shown> Show(const Value& value, const std::string& unit) {
  if (value.iDataType == Value::kState) return Switch(value.uValue, value.on());
  if (value.iDataType == Value::kText) return Text(Cell(value.szValue.substr(0, kText)));
  if (const SETTING_CHOICE* choice =
          value.iDataType == Value::kSigned ? ChoiceOf(value.iValue) : nullptr)
    return Text(std::string(choice->Txt_String));
  const auto number = value.number();
  if (!number) return std::nullopt;
  if (value.iDataType != Value::kFloat && (*number == kSwitchOn || *number == kSwitchOff))
    return Switch(*number == kSwitchOn, *number == kSwitchOn);
  return Shown{Format("%g", double{*number}) + unit,
               Format("pntmsg.fixdatavalue.fValue = %9.6f", double{*number})};
}

// The board's first setting point. Where there aren't enough for all boards, they have the same.
int FirstPoint(const Reply& reply, int board) {
  const auto& settings = reply.device.sProtectGroup.iFixNum;
  const auto those = [&](int boards) {
    return std::accumulate(settings.begin(), settings.begin() + boards, 0LL);
  };
  return SioParam[reply.port.commid].m_psVelox->FixNum < those(kBoards)
             ? 0
             : static_cast<int>(those(board));
}

}  // namespace

const SETTING_CHOICE* ChoiceOf(double value) {
  const auto* at = std::ranges::find(kChoices, value, &SETTING_CHOICE::Txt_Value);
  return at == std::end(kChoices) ? nullptr : at;
}

const SETTING_CHOICE* ChoiceOf(std::string_view hostText) {
  const std::string text = ToUtf8(hostText);
  const auto* at = std::ranges::find(kChoices, text, &SETTING_CHOICE::Txt_String);
  return at == std::end(kChoices) ? nullptr : at;
}

void RestartCsvCount() { iCsvValueFixNo = iCsvUnitFixNo = 0; }

void Sinet103_WriteFixDataToCsvFile(const Reply& reply, int board, int setting,
                                    const Value& value) {
  const int commid = SioParam[reply.port.commid].MasterPort;
  DEVICEDEF& device = reply.device;
  const SIO_PARAM_VELOX_DEF& tables = *SioParam[commid].m_psVelox;
  const char* deviceName = tables.m_pStrDeviceName[device.index];
  if (deviceName == nullptr || *deviceName == 0) return;

  FIX_DEF point{};
  bool known = true;
  const int first = FirstPoint(reply, board);
  for (const BYTE attribute : {PNT_MULTIPLIER, PNT_UNIT})
    known &= GetPntMsg(commid, first + setting - 1, &point, PNT_FIX, attribute) != 0;
  const std::string unit = std::string(TextOf(point.Multiplier)).append(TextOf(point.Unit));
  const auto shown = Show(value, Cell(unit.substr(0, kUnit)));
  if (!shown) return;

  const int fixnum = std::min<int>(tables.FixNum - first, device.sProtectGroup.iFixNum[board]);
  if (known && setting <= fixnum) {
    const std::string name = SettingFileName(std::string(deviceName).substr(0, kDeviceName));
    const std::string files = Format("port%03d_%s_fixgroup%d", commid + 1, name.c_str(), board + 1);
    RecordSetting({.writer = __func__,
                   .commid = commid,
                   .devidx = device.index,
                   .files = files,
                   .name = kit::comtrade::Field(SettingName(commid, first, first + setting - 1)),
                   .value = shown->cell,
                   .last = setting == fixnum,
                   .trace = files},
                  &device.fixwritedflag, &device.fixchangewritedflag);
  }
  VLOG("Sinet103_WriteFixDataToCsvFile1: iFixNo = %d, iCsvValueFixNo = %u, %s\n", setting,
       ++iCsvValueFixNo, shown->logged.c_str());
}

void SetSettingUnit(const Reply& reply, int board, int setting, const std::string& unit) {
  FIX_DEF point{};
  SetText(point.Unit, unit, kPointUnit);
  SetPntMsg(reply.port.commid, FirstPoint(reply, board) + setting - 1, &point, PNT_FIX, PNT_UNIT);
  VLOG("Sinet103_WriteFixDataToCsvFile1: iFixNo = %d, iCsvUnitFixNo = %u, pntmsg.Unit = %s\n",
       setting, ++iCsvUnitFixNo, point.Unit);
}

}  // namespace net103
