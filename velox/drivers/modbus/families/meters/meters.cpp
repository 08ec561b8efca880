// Meters, inverters and other devices, one row a family.
#include "drivers/modbus/families/clocks.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/meters/apq9100.h"
#include "drivers/modbus/families/meters/meterrequests.h"
#include "drivers/modbus/families/meters/metervalues.h"
#include "drivers/modbus/families/meters/ownframes.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "drivers/modbus/families/relays/schneider/sepam.h"
#include "drivers/modbus/families/settings.h"

const ModbusReplies ModbusStandardDataProcess{.events = ModbussifangSOEDataProcess,
                                              .protection = ModbusF650PEDataProcess};

namespace {

constexpr ModbusReader Registers = ModbusDiDataStandardProcess;
constexpr ModbusReader AsTheirGroup = NotRead;
constexpr ModbusReader Sifang = ModbussifangSOEDataProcess;
constexpr ModbusReader F650 = ModbusF650PEDataProcess;

const ModbusReplies kFm100{
    .counters = ModbusFm100PiDataProcess, .events = Sifang, .protection = F650};
const ModbusReplies ModbusPBMGMBSDataProcess{.others = ModbusSettingWritten};

const ModbusReplies Modbus3aeDataProcess{.events = OwnEvents, .protection = OwnProtection};
const ModbusReplies Modbus_SimensDataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = {ReadSimensStates, "digital states"}};
const ModbusReplies Modbus_SimensJufangDataProcess{
    .whole = {ReadSimensJufang, "analog values, digital states, spectra"}};
const ModbusReplies ModbusAPQ9100DataProcess{.exceptions = ModbusAPQ9100Refused,
                                             .analogs = {ModbusAiDataStandardProcess, "statistics"},
                                             .events = OwnEvents,
                                             .settings = ModbusAPQ9100Settings,
                                             .others = ModbusAPQ9100Written};
const ModbusReplies ModbusASR240DataProcess{.events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusBDF100DataProcess{
    .bits = OwnBits, .states = OwnStates, .events = OwnEvents};
const ModbusReplies ModbusBDM100MDataProcess{
    .bits = OwnBits, .states = OwnStates, .events = OwnEvents};
const ModbusReplies ModbusBwInverterDataProcess{.states = OwnStates};
const ModbusReplies ModbusCDM2010DataProcess{
    .analogs = OwnAnalogs, .counters = OwnCounters, .events = Sifang, .protection = F650};
const ModbusReplies ModbusD3ProDataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusD3ProGDataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusDB3D3YDataProcess{
    .analogs = OwnAnalogs, .events = Sifang, .protection = F650};
const ModbusReplies ModbusDGT801DataProcess{.events = OwnEvents};
const ModbusReplies ModbusDMC1500DataProcess{.states = OwnStates};
const ModbusReplies ModbusDmc300DataProcess{.states = OwnStates};
const ModbusReplies ModbusDTS9002DataProcess{
    .analogs = OwnAnalogs, .counters = OwnCounters, .others = {nullptr, "recorded data"}};
const ModbusReplies ModbusDvp364DataProcess{.events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusEMU10DataProcess{.bits = Registers, .states = OwnStates};
const ModbusReplies ModbusENCHANTRESSDataProcess{
    .analogs = OwnAnalogs, .states = OwnStates, .events = Sifang, .protection = F650};
const ModbusReplies ModbusEpsUpsDataProcess{.analogs = ReadEps};
const ModbusReplies ModbusFMDXDataProcess{
    .analogs = ReadFMDX, .states = ReadFMDX, .events = ReadFMDX};
const ModbusReplies ModbusGfInverterDataProcess{.states = OwnStates,
                                                .events = {nullptr, "digital states of SOECMD"}};
const ModbusReplies ModbusGKLFWDataProcess{.analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusGKLX1DataProcess{.analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusHJXLDataProcess{.bits = Registers, .states = OwnStates};
const ModbusReplies ModbusHYBWD3KDataProcess{.analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusJDBSFDataProcess{
    .analogs = OwnAnalogs, .states = OwnStates, .events = Sifang, .protection = F650};
const ModbusReplies ModbusJX_WenKongDataProcess{.analogs = ReadTemperatures, .states = OwnStates};
const ModbusReplies ModbusKBTDataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusKLDX_D10DataProcess{.events = OwnEvents};
const ModbusReplies ModbusKNGI900DataProcess{.states = OwnStates};
const ModbusReplies ModbusKvd_DcsDataProcess{.exceptions = NotRead, .bits = AsTheirGroup};
const ModbusReplies ModbusKZQ5000ADataProcess{.exceptions = NotRead, .bits = ReadKZQ5000A};
const ModbusReplies ModbusKZX95IDataProcess{.analogs = OwnAnalogs};
const ModbusReplies ModbusLcm39DataProcess{.counters = OwnCounters};
const ModbusReplies ModbusLcm9000DataProcess{
    .analogs = OwnAnalogs, .events = Sifang, .protection = F650};
const ModbusReplies ModbusLiciDataProcess{.bits = OwnBits, .states = OwnStates};
const ModbusReplies ModbusLm500fDataProcess{
    .bits = OwnBits, .events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusLXWYDataProcess{.bits = AsTheirGroup, .analogs = OwnAnalogs};
const ModbusReplies ModbusMA01CDataProcess{.bits = Registers, .states = OwnStates};
const ModbusReplies ModbusMCM310DataProcess{
    .counters = OwnCounters, .events = Sifang, .protection = F650};
const ModbusReplies ModbusMFC2000DataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusNanrijidianDataProcess{.states = OwnStates};
const ModbusReplies ModbusND8000DataProcess{
    .analogs = OwnAnalogs, .counters = OwnCounters, .events = OwnEvents};
const ModbusReplies ModbusNyd_ssdDataProcess{.whole = ReadNyd_ssd};
// Whatever else its template asks for isn't read.
const ModbusReplies ModbusPa19iDataProcess{.exceptions = NotRead,
                                           .bits = AsTheirGroup,
                                           .analogs = OwnAnalogs,
                                           .states = NotRead,
                                           .counters = NotRead};
const ModbusReplies ModbusPac3100DataProcess{.bits = AsTheirGroup, .counters = OwnCounters};
const ModbusReplies ModbusPc104gDataProcess{.analogs = ReadPc104g};
const ModbusReplies ModbusPDM820DataProcess{.counters = OwnCounters};
const ModbusReplies ModbusPM130DataProcess{.bits = AsTheirGroup, .counters = OwnCounters};
const ModbusReplies ModbusPM5350DataProcess{.bits = AsTheirGroup, .counters = OwnCounters};
const ModbusReplies ModbusPM800DataProcess{.analogs = OwnAnalogs, .counters = OwnCounters};
const ModbusReplies ModbusPmac720DataProcess{.analogs = OwnAnalogs, .counters = OwnCounters};
const ModbusReplies ModbusPmc518dDataProcess{.events = OwnEvents};
const ModbusReplies ModbusPmc530DataProcess{.states = OwnStates};
const ModbusReplies ModbusPMK510DataProcess{
    .bits = AsTheirGroup, .events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusPMM2000DataProcess{.analogs = OwnAnalogs, .counters = OwnCounters};
const ModbusReplies ModbusPND3101DataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusPOWERSADataProcess{
    .states = OwnStates, .events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusPSD300DataProcess{.bits = AsTheirGroup, .analogs = OwnAnalogs};
const ModbusReplies ModbusPSM10ADataProcess{.states = OwnStates};
// With formats in its template it is known how its registers read.
const ModbusReplies ModbusPtms_01DataProcess{
    .analogs = {ReadPtms_01, "analog values without formats in the template"}};
const ModbusReplies ModbusPz19uDataProcess = ModbusPa19iDataProcess;
const ModbusReplies ModbusPZ72DataProcess{.bits = Registers, .analogs = OwnAnalogs};
const ModbusReplies ModbusRcd650DataProcess{
    .states = OwnStates, .counters = OwnCounters, .events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusRPC3XDataProcess{.bits = OwnBits, .states = OwnStates};
const ModbusReplies ModbusRS301DataProcess{
    .states = OwnStates, .events = Sifang, .protection = F650};
const ModbusReplies ModbusScd1000DataProcess{.states = OwnStates};
const ModbusReplies ModbusScd3032DataProcess{.states = OwnStates};
const ModbusReplies ModbusSdl61aDataProcess = ModbusPa19iDataProcess;
const ModbusReplies ModbusSF6_CG8000DataProcess{.analogs = ReadSF6_CG8000, .states = OwnStates};
const ModbusReplies ModbusSid_2cmDataProcess{
    .exceptions = NotRead, .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusSM6000DataProcess{
    .analogs = OwnAnalogs, .events = Sifang, .protection = F650};
const ModbusReplies ModbusSmartShineDataProcess{.states = OwnStates};
const ModbusReplies ModbusSpaDataProcess{.counters = OwnCounters};
const ModbusReplies ModbusST48_CDataProcess{.states = OwnStates};
const ModbusReplies ModbusST_3DataProcess{.states = OwnStates};
const ModbusReplies ModbusSWPLCDDataProcess{.bits = Registers, .analogs = OwnAnalogs};
const ModbusReplies ModbusSWPLEDDataProcess{.bits = Registers, .analogs = OwnAnalogs};
const ModbusReplies ModbusSYS32DataProcess{.events = OwnEvents};
const ModbusReplies ModbusTaiLXXDataProcess{.bits = Registers, .states = OwnStates};
const ModbusReplies ModbusTBD5200DataProcess{
    .counters = OwnCounters, .events = Sifang, .protection = F650};
const ModbusReplies ModbusTemPDataProcess{.analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusTPM310DataProcess{
    .bits = OwnBits, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusVarnelIODataProcess{.bits = OwnBits,
                                              .analogs = OwnAnalogs,
                                              .states = OwnStates,
                                              .counters = {nullptr, "digital states of YMCMD"},
                                              .events = OwnEvents};
const ModbusReplies ModbusWJ28DataProcess{
    .analogs = OwnAnalogs, .events = Sifang, .protection = F650};
const ModbusReplies ModbusWXD360DataProcess{
    .analogs = OwnAnalogs, .events = Sifang, .protection = F650};
const ModbusReplies ModbusWXJ196BDataProcess{.events = OwnEvents};
const ModbusReplies ModbusXBMDataProcess{.bits = AsTheirGroup, .analogs = OwnAnalogs};
const ModbusReplies ModbusXMT203DataProcess{.bits = AsTheirGroup, .analogs = OwnAnalogs};
const ModbusReplies ModbusXR2000DataProcess{.analogs = OwnAnalogs};
const ModbusReplies ModbusXUJI_WZCK20DataProcess{.bits = OwnBits, .states = OwnStates};
const ModbusReplies ModbusZ2s4DataProcess{.counters = OwnCounters};
const ModbusReplies ModbusZDX40DataProcess{.events = OwnEvents};
const ModbusReplies ModbusZHM10DataProcess{
    .bits = Registers, .analogs = OwnAnalogs, .states = OwnStates};
const ModbusReplies ModbusZHONGYEDataProcess{
    .bits = Registers, .analogs = OwnAnalogs, .events = {ModbusMerlinGerinSOEProcess, "events"}};

const ModbusFamily kMeters[] = {
    {.code = 1, .reply = &ModbusScd1000DataProcess},                        // scd1000
    {.code = 5, .reply = &ModbusScd3032DataProcess},                        // scd3032
    {.code = 21, .reply = &ModbusSpaDataProcess, .stepsInOneFrame = true},  // spa200f, spa202f
    {.code = 22, .reply = &ModbusZ2s4DataProcess},                          // z_2s4
    {.code = 23, .settings = ParseModbusMapCmdCfg},                         // moniping
    {.code = 24, .reply = &ModbusPM800DataProcess},                         // pm800
    {.code = 25,                                                            // kzq5000a
     .reply = &ModbusKZQ5000ADataProcess,
     .length = Kzq5000aLength,
     .request = ModbusKZQ5000ARequest},
    {.code = 26, .reply = &ModbusPc104gDataProcess, .request = ModbusPc104gRequest},  // pc104g
    {.code = 27, .reply = &ModbusWXJ196BDataProcess},                                 // wxj196b
    {.code = 28,
     .reply = &ModbusKLDX_D10DataProcess,
     .clock = ModbusSetClock<ModbusKldxSendTimeToRtu>},                  // kldx_d10, ytm_9800_30
    {.code = 29, .reply = &ModbusPmac720DataProcess},                    // pmac720
    {.code = 30, .reply = &ModbusPa19iDataProcess},                      // pa194i_9k1
    {.code = 31, .reply = &ModbusPz19uDataProcess},                      // pz194u_2k4
    {.code = 32, .clock = ModbusSetClock<ModbusFmGr100SendTimeToRtu>},   // gr100
    {.code = 33, .clock = ModbusSetClock<ModbusStandardSendTimeToRtu>},  // standard and its kin
    {.code = 36,
     .reply = &ModbusLm500fDataProcess,
     .clock = ModbusSetClock<ModbusLm500fSendTimeToRtu>},  // lm500f
    {.code = 37, .reply = &ModbusTemPDataProcess},         // temperature
    {.code = 38,                                           // nyd_ssd
     .reply = &ModbusNyd_ssdDataProcess,
     .length = NydSsdLength,
     .fixedAnalogs = 2,
     .fixedStates = 8},
    {.code = 39, .reply = &ModbusKvd_DcsDataProcess, .bitsPerRegister = 8},       // kvd_dcs
    {.code = 40, .reply = &ModbusPtms_01DataProcess, .prepare = PreparePtms_01},  // ptms_01
    {.code = 41, .reply = &ModbusSid_2cmDataProcess},                             // sid_2cm
    {.code = 45,                                                                  // nd8000
     .reply = &ModbusND8000DataProcess,
     .length = Nd8000Length,
     .clock = ModbusSetClock<ModbusND8000SendTimeToRtu>},
    {.code = 46,
     .reply = &ModbusMFC2000DataProcess,
     .clock = ModbusSetClock<ModbusMFC2000SendTimeToRtu>},  // mfc2000
    {.code = 47, .reply = &kFm100},                         // fm100_8
    {.code = 50,
     .reply = &ModbusPOWERSADataProcess,
     .clock = ModbusSetClock<ModbusPOWERSASendTimeToRtu>},              // powersa_m
    {.code = 51, .reply = &ModbusPDM820DataProcess},                    // pdm820
    {.code = 52, .reply = &ModbusEpsUpsDataProcess, .fixedStates = 6},  // eps
    {.code = 53,
     .reply = &ModbusTPM310DataProcess,
     .clock = ModbusSetClock<ModbusTPM310SendTimeToRtu>},            // tpm310
    {.code = 54, .request = ModbusSimensLedRequest, .panel = true},  // siemens_led
    {.code = 55,
     .reply = &ModbusLcm39DataProcess,
     .clock = ModbusSetClock<ModbusLcm39SendTimeToRtu>},  // lcm39
    {.code = 56, .reply = &ModbusFMDXDataProcess},        // fmdx
    {.code = 57,
     .reply = &ModbusSYS32DataProcess,
     .clock = ModbusSetClock<ModbusSYS32SendTimeToRtu>},  // sys32
    {.code = 59, .request = ModbusSzlyMnpRequest},        // szly_mnp
    {.code = 60, .reply = &ModbusBDF100DataProcess},      // bdf100_c
    {.code = 61, .reply = &ModbusBDM100MDataProcess},     // bdm100_m
    {.code = 62, .reply = &ModbusBDF100DataProcess},      // bdm100_c
    {.code = 63, .reply = &ModbusD3ProDataProcess},       // d3_pro
    {.code = 64, .reply = &ModbusD3ProGDataProcess},      // d3_prog
    {.code = 65,
     .reply = &ModbusLcm9000DataProcess,
     .clock = ModbusSetClock<ModbusLcm9000SendTimeToRtu>},              // lcm9000
    {.code = 67, .clock = ModbusSetClock<ModbusSimeaspSendTimeToRtu>},  // simeas_p
    {.code = 68, .clock = ModbusSetClock<ModbusPsm_e20SendTimeToRtu>},  // psm_e20
    {.code = 69,
     .reply = &ModbusPmc530DataProcess,
     .clock = ModbusSetClock<ModbusPmc530SendTimeToRtu>},                               // pmc_530
    {.code = 70, .reply = &ModbusDmc300DataProcess, .request = ModbusLowFirstRequest},  // dmc300
    {.code = 71,
     .reply = &ModbusRcd650DataProcess,
     .clock = ModbusSetClock<ModbusRcd650SendTimeToRtu>},  // rcd650
    {.code = 72,                                           // pmc_518d
     .reply = &ModbusPmc518dDataProcess,
     .first = ModbusPmc518dFirstRequest,
     .clock = ModbusSetClock<ModbusPmc518dSendTimeToRtu>},
    {.code = 73, .reply = &ModbusLiciDataProcess},  // lici
    {.code = 74,                                    // sg500ktl
     .reply = &ModbusGfInverterDataProcess,
     .request = ModbusGfInverterRequest,
     .setPoint = MakeGfInverterAoCtrlCommand},
    {.code = 75,
     .reply = &ModbusSmartShineDataProcess,
     .setPoint = MakeSmartShineAoCtrlCommand},             // smartshine
    {.code = 76, .reply = &ModbusNanrijidianDataProcess},  // nanrijidian
    {.code = 77, .reply = &ModbusST_3DataProcess},         // st_3
    {.code = 78,
     .reply = &ModbusST48_CDataProcess,
     .clock = ModbusSetClock<ModbusST48_CSendTimeToRtu>},  // st48_c
    {.code = 79,
     .reply = &ModbusBwInverterDataProcess,
     .setPoint = MakeKNGI900AoCtrlCommand},  // bwinverter
    {.code = 80,                             // siemens_m
     .reply = &Modbus_SimensDataProcess,
     .clock = ModbusSetClock<Modbus_SimensSendTimeToRtu>,
     .step = MakeModbusSiemens_mYkYtCommand},
    {.code = 84,  // dvp364
     .reply = &ModbusDvp364DataProcess,
     .clock = ModbusSetClock<ModbusDvp364SendTimeToRtu>,
     .control = MakeModbusDvp364YkYtCommand},
    {.code = 85,  // dgt801
     .reply = &ModbusDGT801DataProcess,
     .request = ModbusDGT801Request,
     .clock = ModbusSetClock<ModbusDGT801SendTimeToRtu>},
    {.code = 86,
     .reply = &ModbusKBTDataProcess,
     .length = KbtPvxLength,
     .countless = true},                               // kbt-pvx
    {.code = 87, .reply = &ModbusPac3100DataProcess},  // pac3100
    {.code = 88, .reply = &ModbusJDBSFDataProcess},    // jdbsf
    {.code = 90,                                       // asr240
     .reply = &ModbusASR240DataProcess,
     .length = Asr240Length,
     .request = ModbusASR240Request,
     .clock = ModbusSetClock<ModbusASR240SendTimeToRtu>,
     .control = MakeModbusASR240YkYtCommand},
    {.code = 91,  // pbmgmbs
     .reply = &ModbusPBMGMBSDataProcess,
     .step = MakeModbusPBMGMBSYkYtCommand,
     .setPoint = MakePBMGMBSAoCtrlCommand,
     .settings = InitFixPBMGMBSConfig,
     .writeSetting = ModbusPBMGMBSWriteOneFixValue},
    {.code = 93,  // hybwd3k
     .reply = &ModbusHYBWD3KDataProcess,
     .request = ModbusHYBWD3KRequest,
     .first = ModbusHYBWD3KRequest},
    {.code = 94, .reply = &ModbusDB3D3YDataProcess},  // db3d3y
    {.code = 96, .reply = &ModbusGKLX1DataProcess},   // gklx1
    {.code = 97, .reply = &ModbusGKLFWDataProcess},   // gklfw
    {.code = 98,
     .reply = &ModbusZDX40DataProcess,
     .clock = ModbusSetClock<ModbusZDX40SendTimeToRtu>},   // hkdx
    {.code = 99, .reply = &ModbusENCHANTRESSDataProcess},  // enchantress
    {.code = 100, .reply = &ModbusWXD360DataProcess},      // wxd360
    {.code = 102, .reply = &ModbusSM6000DataProcess, .request = ModbusSM6000Request},  // sm6000
    {.code = 103, .reply = &ModbusMCM310DataProcess},                                  // mcm310
    {.code = 104,                                                                      // rs301
     .reply = &ModbusRS301DataProcess,
     .length = Rs301Length,
     .request = ModbusRS301Request},
    {.code = 105, .reply = &ModbusSF6_CG8000DataProcess, .length = Sf6Cg8000Length},  // sf6_cg8000
    {.code = 106, .receive = ModbusZNCKRecvData, .frame = ModbusZNCKFrame},           // znck
    {.code = 107, .reply = &ModbusCDM2010DataProcess},                                // cdm2010
    {.code = 108, .reply = &ModbusWJ28DataProcess},                                   // wj28
    {.code = 109, .reply = &ModbusTBD5200DataProcess},                                // tbd5200
    {.code = 110, .reply = &ModbusXR2000DataProcess},                                 // xr2000
    {.code = 111,
     .reply = &ModbusKNGI900DataProcess,
     .setPoint = MakeKNGI900AoCtrlCommand},                             // kngi900
    {.code = 112, .reply = &ModbusPSM10ADataProcess},                   // psm10a
    {.code = 113, .clock = ModbusSetClock<ModbusBYE550SendTimeToRtu>},  // bye550
    {.code = 114, .reply = &ModbusXMT203DataProcess},                   // xmt203
    {.code = 116,
     .reply = &Modbus3aeDataProcess,
     .clock = ModbusSetClock<Modbus3aeSendTimeToRtu>},          // 3ae
    {.code = 117, .reply = &ModbusPM130DataProcess},            // pm130
    {.code = 118, .reply = &ModbusPM5350DataProcess},           // pm5350
    {.code = 119, .reply = &ModbusPMM2000DataProcess},          // pmm2000
    {.code = 120, .reply = &ModbusRPC3XDataProcess},            // rpc3x
    {.code = 121, .reply = &ModbusPZ72DataProcess},             // pz72-e4
    {.code = 122, .reply = &ModbusTaiLXXDataProcess},           // tailongxx
    {.code = 123, .reply = &ModbusSWPLCDDataProcess},           // swp-lcd
    {.code = 124, .reply = &ModbusSWPLEDDataProcess},           // swp-led
    {.code = 125, .setPoint = MakeNanriInverterAoCtrlCommand},  // nanruiinverter
    {.code = 127, .reply = &ModbusZHM10DataProcess},            // zhm10
    {.code = 128, .reply = &ModbusEMU10DataProcess},            // emu10
    {.code = 129, .reply = &ModbusMA01CDataProcess},            // ma01c
    {.code = 130, .reply = &ModbusDMC1500DataProcess},          // dmc1500
    {.code = 131, .reply = &ModbusPND3101DataProcess},          // pnd3101
    {.code = 132, .reply = &ModbusPSD300DataProcess},           // psd300
    {.code = 133, .reply = &ModbusSdl61aDataProcess},           // sdl61a
    {.code = 134, .reply = &ModbusJX_WenKongDataProcess},       // jx_wenkong
    {.code = 135, .request = ModbusWA37Request},                // wa37
    {.code = 136, .reply = &ModbusXUJI_WZCK20DataProcess},      // xuji_wzck20
    {.code = 137,                                               // pmk510
     .reply = &ModbusPMK510DataProcess,
     .request = ModbusPMK510Request,
     .clock = ModbusSetClock<ModbusPMK510SendTimeToRtu>},
    {.code = 138, .reply = &ModbusKZX95IDataProcess, .length = Kzx95iLength},  // kzx95i
    {.code = 139,                                                              // dts9002
     .reply = &ModbusDTS9002DataProcess,
     .length = Dts9002Length,
     .poll = ModbusDts9002Poll},
    {.code = 140,  // apq9100
     .reply = &ModbusAPQ9100DataProcess,
     .headerLength = true,
     .request = ModbusAPQ9100Request,
     .poll = ModbusApq9100Poll,
     .tend = TendApq9100,
     .clock = ModbusSetClock<ModbusApq9100SendTimeToRtu>,
     .clockFrames = ModbusFamily::TO_ALL,
     .step = MakeModbusApq9100Command,
     .prepare = ModbusAPQ9100Prepare},
    {.code = 142, .step = MakeModbusOctCoilYkYtCommand},                           // octcoil
    {.code = 143, .step = MakeModbusPCMCISYkYtCommand},                            // pcmcis
    {.code = 145, .reply = &ModbusXBMDataProcess},                                 // xbm
    {.code = 146, .reply = &ModbusLXWYDataProcess},                                // lxwy
    {.code = 147, .reply = &ModbusZHONGYEDataProcess, .poll = ModbusZhongYePoll},  // zhongye
    {.code = 148, .step = MakeModbusATS022_mYkYtCommand},                          // ats022
    {.code = 149,                                                                  // qm7150_io
     .reply = &ModbusVarnelIODataProcess,
     .headerLength = true,
     .eventGroup = GROUP_DI},
    {.code = 150, .reply = &ModbusHJXLDataProcess},  // hjxl
    {.code = 151,                                    // siemens_jufang
     .reply = &Modbus_SimensJufangDataProcess,
     .length = SiemensJufangLength,
     .headerLength = true,
     .request = ModbusSimensJufangRequest,
     .poll = ModbusSiemensJufangPoll,
     .clock = ModbusSetClock<Modbus_SimensSendTimeToRtu>},
};

}  // namespace

const std::span<const ModbusFamily> ModbusMeters = kMeters;
