// A panel's port. Frames are the same both ways:
//
//     1B, the panel's address, length, command, register (low byte first), data, CRC of Modbus
//
// The length counts from the command to the end of the data. The panel answers nothing.
#pragma once

#include <optional>
#include <string>

#include "driverkit/line/finder.h"
#include "drivers/rail/railport.h"

namespace z4000e {

enum Command : BYTE { kSignal = 0x1A, kWrite = 0x1C, kControl = 0x1D, kText = 0x1E };

// The texts of these three are GB2312, as the panel shows them.
struct Z4000EAIWARNUNIT {
  std::string ainame;
  int aipnt = 0;
  char condition = 0;  // one of < > & $ #; any other never warns
  float criticalVal1 = 0;
  float criticalVal2 = 0;
  std::string content;
};

struct Z4000EDIWARNUNIT {
  std::string diname;
  int dipnt = 0;
  std::string content;
};

struct Z4000EPROTECTUNIT {
  float protectVal = 0;
  std::string content;
};

// What the panel sends for one direction of a control: the first step in the template.
struct Z4000EYKPARAM {
  WORD m_wRegister = 0;
  WORD m_wControlCode = 0;
  bool operator==(const Z4000EYKPARAM&) const = default;
};

struct Z4000EYKUNIT {
  std::optional<Z4000EYKPARAM> m_sYkOpen, m_sYkClose;
};

struct Z4000EPORTDEF {
  BYTE m_u8DisAddr = 0;
  double yxTimer = 0;  // seconds between the digitals
  double ycTimer = 0;  // and the analogs
  WORD yxStartAddr = 0;
  WORD ycStartAddr = 0;
  WORD warnStartAddr = 0;
  WORD warnConfirmAddr = 0;
  WORD itemChangeAddr = 0;
  std::string m_szTemplateName;

  kit::Table<Z4000EAIWARNUNIT> m_sYcWarnCfg;
  kit::Table<Z4000EDIWARNUNIT> m_sYxWarnCfg;
  kit::Table<Z4000EPROTECTUNIT> m_sProtectCfg;
  kit::Table<Z4000EYKUNIT> m_sYkConfig;

  bool bInitFlag = false;
  double yxTimerCnt = 0;
  double ycTimerCnt = 0;
  int nextDigital = 0;  // of a burst that is longer than the poll buffer
  int warnIdx = 0;      // the next of the panel's text slots
  kit::FrameFinder finder{260};
  double heard = 0;
};
using Port = Z4000EPORTDEF;

// False when the poll buffer has no room for the frame.
bool QueueFrame(int commid, const Port& port, Command command, int address, kit::Bytes data);
bool QueueByte(int commid, const Port& port, Command command, int address, BYTE value);

// On every tick, whatever the line does: passes over marks that stand for no change of state.
void FollowStates(int commid);
void Z4000EProvWarnDataProcess(int commid, Port& port);
void ProvZ4000EYkYtProcess(int commid, const Port& port, kit::Bytes frame);

}  // namespace z4000e
