// The rows of the drivers for building and audio-visual equipment. Each reads its protocol text as
// the member that it is; all other handlers are the same.
#pragma once

#include "records/drivertable.h"

extern const char* const gpStrDOOYA3ConfigInfo[];
extern const char* const gpStrADSAudioConfigInfo[];
extern const char* const gpStrSHIMEILEConfigInfo[];
extern const char* const gpStrMR368ConfigInfo[];
extern const char* const gpStrJINGSHIConfigInfo[];
extern const char* const gpStrMATRIXConfigInfo[];
extern const char* const gpStrORVELConfigInfo[];

void BuildingReadConfig(int commid);
void BuildingRecvData(int commid, unsigned char* buf, int len);
void BuildingTimer(int commid);
void BuildingYkYtProcess(int commid, unsigned char* buf, int len);
void BuildingExit(int commid);
void BuildingAoCtrlProcess(int commid, unsigned char* buf, int len);

namespace building {

constexpr FUNCTION_CALL DriverOfMember(const char* account, const char* const* help,
                                       void (*readProtocolConfig)(int, char*, int)) {
  return {.Account = account,
          .CfgVersion = "@@",
          .ProtocolInfo = help,
          .ReadProtocolConfig = readProtocolConfig,
          .ReadConfig = BuildingReadConfig,
          .RecvData = BuildingRecvData,
          .Timer = BuildingTimer,
          .YkYtProcess = BuildingYkYtProcess,
          .ProtocolExit = BuildingExit,
          .AoCtrlProcess = BuildingAoCtrlProcess};
}

}  // namespace building
