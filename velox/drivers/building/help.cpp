#include "drivers/building/help.h"

#include "drivers/building/members.h"

// NOLINTBEGIN(bugprone-suspicious-missing-comma): lines are put together around the names
// clang-format off
#define ITEMS \
  BUILDING_HELP_ITEMS("", "装置数量,每个装置17项:", \
                      "地址,第二地址,型号,数据正序处理,线路名称,寄存器位数,SOE状态即遥信状态,模板文件名称,9个空项")
#define HELP(NAME) \
  {"*******" NAME "规约开始*******", ITEMS, BUILDING_HELP_NOTES(NAME), "*******" NAME "规约结束*******", ""}

const char* const gpStrDOOYA3ConfigInfo[] = HELP("DOOYA3");
const char* const gpStrADSAudioConfigInfo[] = HELP("ADSAudio");
const char* const gpStrMR368ConfigInfo[] = HELP("MR368");
const char* const gpStrJINGSHIConfigInfo[] = HELP("JINGSHI");
const char* const gpStrMATRIXConfigInfo[] = HELP("MATRIX");
const char* const gpStrORVELConfigInfo[] = HELP("ORVEL");
const char* const gpStrSHIMEILEConfigInfo[] = {
    "*******SHIMEILE规约开始*******", ITEMS, "*******SHIMEILE规约结束*******", ""};
// clang-format on
// NOLINTEND(bugprone-suspicious-missing-comma)
