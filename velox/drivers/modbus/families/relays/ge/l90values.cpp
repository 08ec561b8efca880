// The L90's numbered formats, and the values and settings that come in them.
#include <charconv>
#include <utility>

#include "base/time/xtime.h"
#include "driverkit/points/image.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/families/relays/reply.h"
#include "drivers/modbus/families/settings.h"

namespace {

enum SHAPE { NONE, UNSIGNED, SIGNED, REAL, TEXT, MOMENT, DATE, TIME_OF_DAY };
enum WRITTEN { NEVER, AS_READ, LOW_BYTE };

struct L90FORMAT {
  int first = 0, last = 0;  // the numbers in their names
  SHAPE shape = NONE;
  BYTE width = 0;
  WRITTEN written = AS_READ;
};
// The first row that has the number counts.
constexpr L90FORMAT kFormats[] = {
    {1, 1, UNSIGNED, 2},
    {2, 2, SIGNED, 2},
    {3, 3, UNSIGNED, 4},
    {4, 4, SIGNED, 4},
    {5, 5, UNSIGNED, 1, LOW_BYTE},
    {6, 6, SIGNED, 1, LOW_BYTE},
    {12, 12, UNSIGNED, 2, NEVER},
    {13, 13, SIGNED, 2, LOW_BYTE},
    {50, 50, MOMENT, 4, NEVER},
    {51, 51, DATE, 4, NEVER},
    {52, 52, TIME_OF_DAY, 4, NEVER},
    {60, 60, REAL, 4},
    {143, 143, UNSIGNED, 4},
    {200, 200, TEXT, 40},
    {201, 201, TEXT, 8},
    {202, 202, TEXT, 20},
    {203, 203, TEXT, 16},
    {204, 204, TEXT, 80},
    {205, 205, TEXT, 12},
    {206, 206, TEXT, 6},
    {207, 207, TEXT, 4},
    {208, 208, TEXT, 2},
    {100, 512, UNSIGNED, 2},  // enumerations and bit fields
};

L90FORMAT FormatOf(const SETTINGFORMAT& setting) {
  const std::string_view name = ModbusL90FormatName(setting.format);
  int number = 0;
  std::from_chars(name.data() + 1, name.data() + name.size(), number);
  for (const L90FORMAT& format : kFormats)
    if (number >= format.first && number <= format.last) return format;
  return {.written = NEVER};
}

// Floats are kept in hundredths, but for those of the G60.
std::size_t ReadValue(int commid, const MODBUSDEVDEF& relay, int point,
                      const kit::ValueFormat& format, kit::Bytes data) {
  ByteReader value(data);
  if (format.type != 'f') {
    StoreRaw(commid, point, value.u16be(), format.registers);
    return value.pos();
  }
  const float real = value.f32be();
  if (!value.ok()) return 0;
  if (relay.m_szTemplateName.find("g60") != std::string::npos)
    kit::WriteValue(commid, PNT_AI, point, real);
  else if (const auto raw = kit::WholeOf<std::int64_t>(real * 100);
           std::in_range<std::int32_t>(raw))
    StoreRaw(commid, point, static_cast<DWORD>(raw), format.registers);
  else
    kit::WriteNumber(commid, PNT_AI, point, raw);
  return value.pos();
}

constexpr SETTINGSANSWER kAnswer{
    .decode = ModbusL90GetValue,
    .byRegister = false,
    .longestText = 20,
    .overAfterWrite = false,
    .formatName = [](int format) { return std::string(ModbusL90FormatName(format)); }};

}  // namespace

bool L90Moment(DWORD seconds, DAY_TIME& time) {
  constexpr std::time_t kEightHours = 28800;
  return LocalTimeOf(static_cast<std::int32_t>(seconds) + kEightHours, 0, &time) != 0;
}

std::size_t ModbusL90GetValue(kit::Bytes data, const SETTINGFORMAT& setting,
                              MODBUSVALUEDEF& value) {
  constexpr auto kOrder = kit::ByteOrder::kHighFirst;
  const L90FORMAT format = FormatOf(setting);
  if (format.shape == NONE || data.size() < format.width) return 0;
  data = data.first(format.width);
  switch (format.shape) {
    case TEXT:
      value.setText(data);
      break;
    case MOMENT:
      if (!L90Moment(ByteReader(data).u32be(), value.tm)) return 0;
      value.iDataType = MODBUSVALUEDEF::kMoment;
      break;
    case DATE:
      value = {.iDataType = MODBUSVALUEDEF::kDate,
               .tm = RelayTime(data[2] << 8 | data[3], data[0], data[1], 0, 0, 0)};
      break;
    case TIME_OF_DAY:
      value = {.iDataType = MODBUSVALUEDEF::kTimeOfDay,
               .tm = RelayTime(0, 0, 0, data[0], data[1], data[2] << 8 | data[3])};
      break;
    default:
      value.iDataType = MODBUSVALUEDEF::kNumber;
      value.number = format.shape == REAL     ? kit::Real(data, kOrder)
                     : format.shape == SIGNED ? static_cast<double>(kit::Signed(data, kOrder))
                                              : static_cast<double>(kit::Unsigned(data, kOrder));
  }
  return format.width;
}

Encoded ModbusL90SetValue(ByteWriter& to, const SETTINGFORMAT& setting,
                          const kit::ProtectValue& value) {
  const L90FORMAT format = FormatOf(setting);
  if (format.written == NEVER) return Encoded::kPassedOver;
  if (format.shape == TEXT) return PutSettingText(to, value, format.width);
  if (value.type > 1) return Encoded::kPassedOver;
  if (format.shape == REAL) {
    const float real = value.type == 0 ? value.value / setting.factor : value.value;
    if (!std::isfinite(real)) return Encoded::kRefused;
    to.f32be(real);
    return Encoded::kDone;
  }
  if (format.written == LOW_BYTE) return PutSetting(to.u8(0), setting, value, 1);
  return PutSetting(to, setting, value, format.width, format.shape == SIGNED);
}

void ModbusL90AiDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  ReadAnalogs(commid, port, device, kit::ByteOrder::kHighFirst, ReadValue);
}

void ModbusL90PfDataProcess(int commid, MODBUSPORTPARAM& port, int device) {
  if (RelayReply(port).isRead()) ModbusSettingsReply(commid, port, device);
}

void ModbusL90processWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  AnswerSettings(commid, port, device, kAnswer);
}
