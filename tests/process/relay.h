// A relay with three settings, as far as the protection link sees one: ports of the protocol
// DEMO2 read them to the host and write them, and keep their table under /opt.
#pragma once

#include <cstdio>

#include "driverkit/messages/protectmsg.h"
#include "point/settings/settingsfiles.h"
#include "records/drivertable.h"

inline void AskRelay(int commid, RTUMSG* message, BOOL) {
  static float settings[] = {0.5F, 1.5F, 3.0F};
  static int written = 0, changed = 0;
  const kit::ProtectCommand command(*message);
  if (!command) return;
  ByteReader data(command.data);
  kit::ProtectValue value;
  if (command.head.uFuncCode == 22) {
    const DWORD number = data.u32le();
    if (number >= 1 && number <= 3 && kit::ReadValue(data, value))
      settings[number - 1] = value.value;
  } else if (command.head.uFuncCode == 1) {
    MakeInteractionCmd(command.link, commid, PROTECT_TAKEN, &command.head, FALSE);
    kit::ProtectMessage answer(commid, command.link, command.head.uAddr, PROTECT_SETTINGS);
    answer.values(1, 1);
    for (int i = 0; i < 3; ++i) {
      answer.number(static_cast<DWORD>(i + 1), settings[i]);
      char name[16];
      std::snprintf(name, sizeof name, "I%d", i + 1);
      WriteFixDataToCsvFile(commid, 0, "bay 1/relay", i, 3, 0, name, 0, settings[i], "A", 0,
                            &written, &changed);
    }
    answer.send();
    return;  // the data tell the link that the port is free
  }
  MakeInteractionCmd(command.link, commid, PROTECT_DONE, &command.head, FALSE);
  const PORTSTATUS idle;
  SetProtectPortIdleEx(commid, command.link, &idle);
}

inline constexpr FUNCTION_CALL kRelay{
    .ProtocolName = "DEMO2", .Timer = [](int) {}, .VeloxCmdProcess = AskRelay};
