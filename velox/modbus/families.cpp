#include "modbus/families.h"

#include <vector>

#include "modbus/clock.h"
#include "modbus/relayrequests.h"
#include "modbus/settings.h"

const ModbusReplies ModbusStandardDataProcess;

namespace {

// Their replies only show that they are there.
const ModbusReplies kOnlineOnly{.whole = [](int, MODBUSPORTPARAM&, int) {}};
const ModbusReplies kFm100{.counters = ModbusFm100PiDataProcess};

const ModbusFamily kFamilies[] = {
    {.code = 0, .reply = &kOnlineOnly},  // dpm400
    {.code = 2, .reply = &kOnlineOnly},  // scd2000
    {.code = 3, .reply = &kOnlineOnly},  // wxh7c
    {.code = 4,                          // digipro
     .reply = &kOnlineOnly,
     .length = DigiproLength,
     .request = ModbusLowFirstRequest,
     .first = ModbusLowFirstRequest,
     .bytes = ModbusNoBytes},
    {.code = 6, .reply = &kOnlineOnly},                                    // bjyikong
    {.code = 7, .reply = &kOnlineOnly},                                    // taitandcsys
    {.code = 8, .first = ModbusL90FirstRequest, .bytes = ModbusL90Bytes},  // gel90
    {.code = 9,                                                            // gelps
     .reply = &kOnlineOnly,
     .request = ModbusLPSRequest,
     .first = ModbusLPSRequest,
     .bytes = ModbusNoBytes},
    {.code = 12, .reply = &kOnlineOnly},                 // sel701
    {.code = 20, .clockFrames = ModbusFamily::ONCE},     // top9xxx_h
    {.code = 21, .stepsInOneFrame = true},               // spa200f, spa202f
    {.code = 23, .settings = ParseModbusMapCmdCfg},      // moniping
    {.code = 25, .length = Kzq5000aLength},              // kzq5000a
    {.code = 33, .clock = ModbusStandardSendTimeToRtu},  // standard and its kin
    {.code = 38, .length = NydSsdLength},                // nyd_ssd
    {.code = 39, .bitsPerRegister = 8},                  // kvd_dcs
    {.code = 45, .length = Nd8000Length},                // nd8000
    {.code = 47, .reply = &kFm100},                      // fm100_8
    {.code = 54, .panel = true},                         // siemens_led
    {.code = 72, .first = ModbusPmc518dFirstRequest},    // pmc_518d
    {.code = 74,                                         // sg500ktl
     .request = ModbusGfInverterRequest,
     .setPoint = MakeGfInverterAoCtrlCommand},
    {.code = 75, .setPoint = MakeSmartShineAoCtrlCommand},  // smartshine
    {.code = 79, .setPoint = MakeKNGI900AoCtrlCommand},     // bwinverter
    {.code = 82, .first = ModbusEPM5800MFirstRequest},      // epm5800m
    {.code = 86, .length = KbtPvxLength},                   // kbt-pvx
    {.code = 90, .length = Asr240Length},                   // asr240
    {.code = 91,                                            // pbmgmbs
     .setPoint = MakePBMGMBSAoCtrlCommand,
     .settings = InitFixPBMGMBSConfig},
    {.code = 93, .request = ModbusHYBWD3KRequest, .first = ModbusHYBWD3KRequest},  // hybwd3k
    {.code = 104, .length = Rs301Length},                                          // rs301
    {.code = 105, .length = Sf6Cg8000Length},                                      // sf6_cg8000
    {.code = 111, .setPoint = MakeKNGI900AoCtrlCommand},                           // kngi900
    {.code = 115, .poll = ModbusP44xPoll},                                         // alstomp44x-70j
    {.code = 125, .setPoint = MakeNanriInverterAoCtrlCommand},                     // nanruiinverter
    {.code = 138, .length = Kzx95iLength},                                         // kzx95i
    {.code = 139, .length = Dts9002Length, .poll = ModbusDts9002Poll},             // dts9002
    {.code = 140,                                                                  // apq9100
     .headerLength = true,
     .poll = ModbusApq9100Poll,
     .clockFrames = ModbusFamily::TO_ALL,
     .shortCodes = true},
    {.code = 147, .poll = ModbusZhongYePoll},                     // zhongye
    {.code = 149, .headerLength = true, .eventGroup = GROUP_DI},  // qm7150_io
    {.code = 151,                                                 // siemens_jufang
     .length = SiemensJufangLength,
     .headerLength = true,
     .poll = ModbusSiemensJufangPoll},
};

}  // namespace

const ModbusFamily& FamilyOf(int code) {
  // Families without a row are like the others, but for their number.
  static const std::vector<ModbusFamily> byCode = [] {
    std::vector<ModbusFamily> all;
    for (const DEVTYPE& model : gDevType) {
      while (static_cast<int>(all.size()) <= model.m_iVersion)
        all.push_back({.code = static_cast<int>(all.size())});
    }
    for (const ModbusFamily& row : kFamilies) all[static_cast<std::size_t>(row.code)] = row;
    return all;
  }();
  const bool known = code >= 0 && code < static_cast<int>(byCode.size());
  return byCode[known ? static_cast<std::size_t>(code) : 0];
}
