// A relay's settings, between the protection host and the relay's boards. Each board has them in
// one group, which is read in passes: names, precisions, units, ranges and actual values.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "driverkit/messages/protectmsg.h"
#include "drivers/protection/choices.h"
#include "drivers/protection/net103/port.h"

namespace net103 {

// A SIPROTECT4NET103 relay has its switches and its choices as integers.
inline constexpr int kSwitchOn = 22;
inline constexpr int kSwitchOff = 23;
using protection::SETTING_CHOICE;
const SETTING_CHOICE* ChoiceOf(double value);
const SETTING_CHOICE* ChoiceOf(std::string_view hostText);

// The reading of a board begins, or of one setting.
void BeginFixRead(NET103PORTPARAM& port, DEVICEDEF& device, bool single);
void Net103FixDataProcess(const Reply& reply);
void TellChangedSettings(const Reply& reply);  // which the relay tells by itself

// The host's commands. Each ends with its values, or the host hears that it is over without any.
void ReadingLeaves(NET103PORTPARAM& port, const Asdu& request, BYTE number);
bool IsAwaited(const NET103PORTPARAM& port, const DEVICEDEF& device, const Asdu& reply);
void LoseReading(NET103PORTPARAM& port, BYTE number);
void WriteAnswered(const Reply& reply);
void LoseWrite(NET103PORTPARAM& port, DEVICEDEF& device);  // the frame on the line
// Ends all that the relay has confirmed: it executes it, or forgets it.
Octets EndOfWrite(NET103PORTPARAM& port, const DEVICEDEF& device, BYTE inf);
void ForgetSettings(NET103PORTPARAM& port);  // the connection has ended
void GiveUpCommand(NET103PORTPARAM& port, DEVICEDEF& device, int link);
void EndExchange(NET103PORTPARAM& port);  // the relays' port is free for the next command

// A command of the host.
struct Request {
  NET103PORTPARAM& port;
  DEVICEDEF& device;
  const kit::ProtectCommand& command;
  Octets head;  // of all its frames

  int board() const { return command.head.cCPUNo - 1; }
  bool hasBoard() const { return board() >= 0 && board() < kBoards; }
  BYTE group() const { return static_cast<BYTE>(device.sProtectGroup.iFixGroupNo[board()]); }
};
// The ASDUs that write a whole group, or single settings. None when any of it can't be written.
std::vector<Octets> SettingWrites(const Request& request, bool wholeGroup);

// --- settingtables.cpp: SIPROTECT4NET103's files, and the units of its setting points

// `setting` counts from 1.
void Sinet103_WriteFixDataToCsvFile(const Reply& reply, int board, int setting,
                                    const iec103::Value& value);
void SetSettingUnit(const Reply& reply, int board, int setting, const std::string& unit);
void RestartCsvCount();

}  // namespace net103
