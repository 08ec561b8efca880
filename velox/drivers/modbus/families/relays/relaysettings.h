// Settings between a relay's registers and the protection host. A maker has a codec for its
// formats; the walk over the registers, the answer and the writes are the same for all.
#pragma once

#include <span>
#include <string>

#include "drivers/modbus/master/bridge.h"

// A value out of a relay's registers.
struct MODBUSVALUEDEF {
  enum KIND {
    kScaled,  // the host sees it with its setting's factor and offset
    kChoice,
    kNumber,  // it sees it as it is
    kText,
    kDate,
    kTimeOfDay,
    kMoment,
  } iDataType = kScaled;
  double number = 0;
  DAY_TIME tm{};
  std::string szValue;

  void setText(kit::Bytes field);  // up to its first zero
};

// Reads the value at the start of `data`. Gives its bytes; 0: they aren't all there, or nobody
// knows the format, and `value` stays as it is.
using SettingDecoder = std::size_t(kit::Bytes data, const SETTINGFORMAT& setting,
                                   MODBUSVALUEDEF& value);

enum class Encoded {
  kDone,
  kPassedOver,  // not the kind of value that the setting takes
  kRefused,     // it doesn't fit
};
using SettingEncoder = Encoded(ByteWriter& to, const SETTINGFORMAT& setting,
                               const kit::ProtectValue& value);
// For encoders: a number in the relay's units, and a text in a field of that many bytes.
Encoded PutSetting(ByteWriter& to, const SETTINGFORMAT& setting, const kit::ProtectValue& value,
                   std::size_t width, bool hasSign = false);
Encoded PutSettingText(ByteWriter& to, const kit::ProtectValue& value, std::size_t width);

struct SETTINGSANSWER {
  SettingDecoder* decode;
  // Settings lie where the template says, with gaps between them. Else one follows the other.
  bool byRegister = true;
  bool endsWithBlock = false;  // else the next CPU's follow, where the reply reaches them
  std::size_t longestText = 30;
  bool overAfterWrite = true;  // the host hears "over" after a write too, not only after a read
  const char* cannot = "无法处理";
  std::string (*formatName)(int format);
};

// Shows the host the block of settings that the reply holds, which ends its command.
void AnswerSettings(int commid, MODBUSPORTPARAM& port, int device, const SETTINGSANSWER& rules);
void FinishSettings(int commid, MODBUSPORTPARAM& port, SettingsMessage& answer,
                    bool overAfterWrite);

// The settings of a CPU, or those and all behind them.
std::span<const SETTINGFORMAT> SettingsOf(const MODBUSTEMPLATE& map, int block, bool toTheEnd);

// One write for each of the command's values, `most` at most; all are queued or none. The
// command numbers `settings` from 1, and request `block` of PFCMD reads them back.
bool WriteSettings(int commid, MODBUSPORTPARAM& port, int device, kit::Bytes command,
                   std::span<const SETTINGFORMAT> settings, int block, SettingEncoder* encode,
                   std::size_t most);
// The relay has taken one of them.
void SettingTaken(int commid, MODBUSPORTPARAM& port, int device);
// It may have taken the one on the line, but hasn't said so. When that stays so, it is asked what
// it has now, and those behind it don't leave.
void SettingUnanswered(int commid, MODBUSPORTPARAM& port, int device);
// The mark of the frames that write for the pending command, which waits for them from now on.
BYTE BeginSettingsWrite(MODBUSPORTPARAM& port, int device);
