// Settings of MiCOM relays. A setting's format is the maker's "G" number, which the P14x line
// gives other meanings than the P12x and P63x lines do.
#include <cctype>

#include "base/log.h"
#include "base/text/format.h"
#include "drivers/modbus/families/relays/micom/micom.h"

namespace {

// Numbers are read high byte first, signed and unsigned alike: the bytes 1F 49 give 8009.
constexpr auto kOrder = kit::ByteOrder::kHighFirst;
// Passed as the most settings of one write, it sets no bound; the writers of a single setting pass
// 1 instead.
constexpr std::size_t kAll = SIZE_MAX;

std::size_t BytesOf(const SETTINGFORMAT& setting) { return std::size_t{2} * setting.registers; }

// Like the other readers here it returns the bytes it used, and 0 when there is no width or too
// little data. The value is then left as it was.
std::size_t GetText(kit::Bytes data, std::size_t width, MODBUSVALUEDEF& value) {
  if (width == 0 || data.size() < width) return 0;
  value.setText(data.first(width));
  return width;
}

// The number is kept as a double, which holds each unsigned number of up to 4 bytes exactly.
// Callers therefore keep the width to 4 or less.
std::size_t GetNumber(kit::Bytes data, std::size_t width, MODBUSVALUEDEF& value,
                      MODBUSVALUEDEF::KIND kind = MODBUSVALUEDEF::kScaled) {
  if (width == 0 || data.size() < width) return 0;
  value = {kind, static_cast<double>(kit::Unsigned(data.first(width), kOrder))};
  return width;
}

// --- the P12x line ----------------------------------------------------------------------

constexpr WORD kP12ySigned = 2, kP12yText = 10, kP12yLast = 69;

// A number has two registers at most; what follows in a wider setting isn't part of it.
std::size_t NumberBytes(const SETTINGFORMAT& setting) {
  // One register gives 2 bytes and two give 4, but three give 4 as well, not 6. The reader and the
  // writer of the P12x line both use this width, so they agree on which bytes are the number.
  return std::min<std::size_t>(BytesOf(setting), 4);
}

bool WriteP12y(int commid, MODBUSPORTPARAM& port, int device, kit::Bytes command,
               std::size_t most) {
  const MODBUSDEVDEF& relay = port.devices[device];
  // Groups count from 1 and blocks from 0, so group 2 is block 1. A group of 0 would give -1 and
  // is held at block 0.
  const int block = std::max(relay.named.group - 1, 0);
  if (!WriteSettings(commid, port, device, command, SettingsOf(*relay.map, block, false), block,
                     ModbusAlstomP12ySetValue, most))
    return false;
  ConsolePrint("TIP_(%04d): commid_%02d Write(addr=%d) FixValue.\n", ProcessId(), commid + 1,
               relay.m_u8DevAddr);
  return true;
}

// --- the P14x line ----------------------------------------------------------------------

enum SHAPE { UNKNOWN, WORD_NUMBER, LONG_NUMBER, CHOICE, TEXT, MOMENT };
// The bounds of a row are inclusive, and a row without a shape is a CHOICE. The first row that
// fits decides, so a new row mustn't overlap one with another shape. Bounds are BYTEs and end at
// 255.
constexpr struct {
  BYTE first, last;
  SHAPE shape = CHOICE;
} kP14xFormats[] = {{1, 2, WORD_NUMBER},
                    {14, 14, WORD_NUMBER},
                    {63, 65, WORD_NUMBER},
                    {35, 35, LONG_NUMBER},
                    {3, 3, TEXT},
                    {12, 12, MOMENT},
                    {17, 17},
                    {23, 23},
                    {37, 37},
                    {40, 42},
                    {44, 49},
                    {51, 54},
                    {56, 56},
                    {58, 62},
                    {67, 70},
                    {72, 75},
                    {82, 82},
                    {89, 92},
                    {97, 98},
                    {100, 103},
                    {106, 106},
                    {120, 120},
                    {150, 152}};

// A format in a gap of the table, such as 4, is UNKNOWN. The reader then returns 0 and the writer
// passes the setting over.
SHAPE ShapeOf(const SETTINGFORMAT& setting) {
  for (const auto& row : kP14xFormats)
    if (setting.format >= row.first && setting.format <= row.last) return row.shape;
  return UNKNOWN;
}

// Hosts see a time as a text: "24-03-05 06:07:08.009".
std::size_t GetMoment(kit::Bytes data, MODBUSVALUEDEF& value) {
  constexpr std::size_t kMoment = 8;
  if (data.size() < kMoment) return 0;
  // The first two bytes count the milliseconds of the minute, seconds included: 8009 is shown as
  // 08.009. The bytes after them run from the minute up to the year, the reverse of the text, and
  // the eighth isn't shown.
  const int milliseconds = data[0] << 8 | data[1];
  value.iDataType = MODBUSVALUEDEF::kText;
  // The masks keep the bits of each number and drop the higher ones of its byte, which would
  // otherwise spoil the text.
  value.szValue =
      Format("%02d-%02d-%02d %02d:%02d:%02d.%03d", data[6] & 0x7F, data[5] & 0x1F, data[4] & 0x1F,
             data[3] & 0x1F, data[2] & 0x3F, milliseconds / 1000, milliseconds % 1000);
  return kMoment;
}

// The inverse of GetMoment, with the same eight bytes. A text of another length is passed over
// before anything is written; one with a wrong character is refused after its bytes have gone into
// the writer, so the caller must heed the result.
Encoded PutMoment(ByteWriter& to, std::string_view text) {
  if (text.size() != 21) return Encoded::kPassedOver;
  bool digits = true;
  // The flag is shared by all the calls, so one character that isn't a digit in any field refuses
  // the whole time.
  const auto number = [&](std::size_t at, std::size_t length) {
    int value = 0;
    for (const char c : text.substr(at, length)) {
      digits = digits && std::isdigit(c) != 0;
      value = 10 * value + c - '0';
    }
    return value;
  };
  const int milliseconds = 1000 * number(15, 2) + number(18, 3);
  to.u16be(static_cast<WORD>(milliseconds));
  // These are the places of minute, hour, day, month and year in the text, in the order of the
  // bytes.
  for (const std::size_t at : {12, 9, 6, 3, 0}) to.u8(static_cast<BYTE>(number(at, 2)));
  to.u8(0);
  // The milliseconds must fit one register: 59.999 seconds give 59999 and pass, 99.000 give 99000
  // and are refused.
  return digits && milliseconds <= 0xFFFF ? Encoded::kDone : Encoded::kRefused;
}

// The host counts the settings of all CPUs as one list.
bool WriteP14x(int commid, MODBUSPORTPARAM& port, int device, kit::Bytes command,
               std::size_t most) {
  const MODBUSDEVDEF& relay = port.devices[device];
  // CPUs count from 1, and the writer gets them from 0. The bound is checked first, so a CPU that
  // the map doesn't have fails without a write.
  return relay.named.cpu <= relay.map->cpus &&
         WriteSettings(commid, port, device, command, relay.map->settingFormats,
                       relay.named.cpu - 1, ModbusAlstomP14xSetValue, most);
}

std::string GName(int format) { return "G" + std::to_string(format); }

// The P63x line shares its decoder with the P12x line, so a change to ModbusAlstom12yGetValue
// reaches both.
constexpr SETTINGSANSWER kP63x{
    .decode = ModbusAlstom12yGetValue, .cannot = "无-法处理", .formatName = GName};
constexpr SETTINGSANSWER kP12y{.decode = ModbusAlstom12yGetValue,
                               .endsWithBlock = true,
                               .cannot = "无-法处理",
                               .formatName = GName};
constexpr SETTINGSANSWER kP14x{
    .decode = ModbusAlstom14xGetValue, .overAfterWrite = false, .formatName = GName};

}  // namespace

// A number wider than two registers is taken from its first 4 bytes, yet the full width is
// returned: three registers read 4 bytes and return 6. Returning 4 would make a caller that steps
// on by the result start the next setting inside this one.
std::size_t ModbusAlstom12yGetValue(kit::Bytes data, const SETTINGFORMAT& setting,
                                    MODBUSVALUEDEF& value) {
  if (setting.format == 0 || setting.format > kP12yLast) return 0;
  if (setting.format == kP12yText) return GetText(data, BytesOf(setting), value);
  if (setting.format != kP12ySigned)
    return GetNumber(data, NumberBytes(setting), value) != 0 ? BytesOf(setting) : 0;
  if (data.size() < 2) return 0;
  // The register is read in two's complement, so FF FE gives -2. The kind isn't named here and
  // keeps its default.
  value = {.number = static_cast<double>(kit::Signed(data.first(2), kOrder))};
  return 2;
}

Encoded ModbusAlstomP12ySetValue(ByteWriter& to, const SETTINGFORMAT& setting,
                                 const kit::ProtectValue& value) {
  if (setting.format == 0 || setting.format > kP12yLast || setting.registers == 0)
    return Encoded::kPassedOver;
  if (setting.format == kP12yText) return PutSettingText(to, value, BytesOf(setting));
  // A signed number has one register. A table that gives it more is wrong, and its write refused.
  if (setting.format == kP12ySigned) return PutSetting(to, setting, value, 2, true);
  const Encoded result = PutSetting(to, setting, value, NumberBytes(setting));
  // The registers behind the number are filled with zeros, so the setting keeps its full width:
  // three registers are 4 bytes of number and 2 of zeros. With one or two registers nothing is
  // added.
  to.fill(0, BytesOf(setting) - NumberBytes(setting));
  return result;
}

// Numbers and choices take their width from the shape, not from the setting's registers; the
// registers count for a text alone. ModbusAlstomP14xSetValue uses the same widths and must be
// changed together with this.
std::size_t ModbusAlstom14xGetValue(kit::Bytes data, const SETTINGFORMAT& setting,
                                    MODBUSVALUEDEF& value) {
  switch (ShapeOf(setting)) {
    case WORD_NUMBER:
      return GetNumber(data, 2, value);
    case LONG_NUMBER:
      return GetNumber(data, 4, value);
    case CHOICE:
      return GetNumber(data, 2, value, MODBUSVALUEDEF::kChoice);
    case TEXT:
      return GetText(data, BytesOf(setting), value);
    case MOMENT:
      return GetMoment(data, value);
    case UNKNOWN:
      break;
  }
  return 0;
}

Encoded ModbusAlstomP14xSetValue(ByteWriter& to, const SETTINGFORMAT& setting,
                                 const kit::ProtectValue& value) {
  switch (const SHAPE shape = ShapeOf(setting)) {
    case WORD_NUMBER:
    case LONG_NUMBER:
      // Numbers are written for type 0 alone, and another type is passed over. A choice goes on to
      // PutSetting whatever its type.
      if (value.type != 0) break;
      return PutSetting(to, setting, value, shape == LONG_NUMBER ? 4 : 2);
    case CHOICE:
      return PutSetting(to, setting, value, 2);
    case TEXT:
      return PutSettingText(to, value, BytesOf(setting));
    case MOMENT:
      return PutMoment(to, value.text);
    case UNKNOWN:
      break;
  }
  return Encoded::kPassedOver;
}

void ModbusALSTOM14xPFProcess(int commid, MODBUSPORTPARAM& port, int device) {
  // 6 and 16 are the Modbus functions that write registers, and the relay repeats them in its
  // reply. An echo counts while a settings request is pending, and another reply counts while none
  // is; the two mixed cases are ignored.
  const bool echo = port.reply[1] == 6 || port.reply[1] == 16;
  if (port.pending.group == GROUP_SETTINGS) {
    if (echo) SettingTaken(commid, port, device);
  } else if (!echo) {
    ModbusSettingsReply(commid, port, device);
  }
}

void ModbusALSTOM63xWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  AnswerSettings(commid, port, device, kP63x);
}

void ModbusALSTOM14xWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  AnswerSettings(commid, port, device, kP14x);
}

void ModbusALSTOM12yWithPFIXToScada(int commid, MODBUSPORTPARAM& port, int device) {
  AnswerSettings(commid, port, device, kP12y);
}

bool ModbusAlstomP14xWriteAllFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                      const kit::ProtectCommand& command) {
  return WriteP14x(commid, port, device, command.data, kAll);
}

bool ModbusAlstomP14xWriteOneFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                      const kit::ProtectCommand& command) {
  return WriteP14x(commid, port, device, command.data, 1);
}

bool ModbusAlstomP12yWriteAllFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                      const kit::ProtectCommand& command) {
  ConsolePrint("commid=%d iDevNo=%d 12ywriteall fix.%d\n", commid + 1, device + 1, __LINE__);
  return WriteP12y(commid, port, device, command.data, kAll);
}

bool ModbusAlstomP12yWriteOneFixValue(int commid, MODBUSPORTPARAM& port, int device,
                                      const kit::ProtectCommand& command) {
  return WriteP12y(commid, port, device, command.data, 1);
}
