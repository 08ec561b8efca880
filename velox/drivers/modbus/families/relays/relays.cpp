// Protection relays, one row a family.
#include "drivers/modbus/families/clocks.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/meters/metervalues.h"
#include "drivers/modbus/families/meters/ownframes.h"
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "drivers/modbus/families/settings.h"

namespace {

// Their replies only show that they are there.
void Nothing(int, MODBUSPORTPARAM&, int) {}
const ModbusReplies kOnlineOnly{.whole = Nothing};
// Values are read; events, settings and records have layouts of their own that aren't.
const ModbusReplies kValues{};
const ModbusReplies ModbusALSTOM14x_46uDataProcess{.controls =
                                                       ModbusAlstomp14x_46uYkAckDataProcess};
const ModbusReplies ModbusALSTOM24xDataProcess{.counters = ModbusALSTOM24xPiDataProcess};
const ModbusReplies ModbusTop9xxx_hDataProcess{.controls = ModbusControlConfirmed};

const ModbusReplies ModbusF650DataProcess{.protection = ModbusF650PEDataProcess};
const ModbusReplies ModbusGE469DataProcess{.bits = OwnBits,
                                           .analogs = OwnAnalogs,
                                           .states = OwnStates,
                                           .events = OwnEvents,
                                           .protection = OwnProtection};
const ModbusReplies ModbusGE750DataProcess = ModbusGE469DataProcess;
const ModbusReplies ModbusGE369DataProcess = ModbusGE469DataProcess;
const ModbusReplies ModbusGESR345DataProcess{.events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusSKKDataProcess{.events = OwnEvents,
                                         .protection = OwnProtection,
                                         .settings = ModbusSKKSettingsReply,
                                         .others = ModbusSettingWritten};
const ModbusReplies ModbusGE_PR500UDataProcess{.events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusEPM5800MDataProcess{.events = OwnEvents, .protection = OwnProtection};

const ModbusFamily kRelays[] = {
    {.code = 0, .reply = &kOnlineOnly},  // dpm400
    {.code = 2, .reply = &kOnlineOnly},  // scd2000
    {.code = 3, .reply = &kOnlineOnly},  // wxh7c
    {.code = 4,                          // digipro
     .reply = &kOnlineOnly,
     .length = DigiproLength,
     .request = ModbusLowFirstRequest,
     .first = ModbusLowFirstRequest,
     .bytes = ModbusNoBytes},
    {.code = 6, .reply = &kOnlineOnly},  // bjyikong
    {.code = 7, .reply = &kOnlineOnly},  // taitandcsys
    {.code = 8,                          // gel90
     .reply = &kValues,
     .request = ModbusL90Request,
     .first = ModbusL90FirstRequest,
     .bytes = ModbusL90Bytes,
     .settings = InitFixL90LPSConfig},
    {.code = 9,  // gelps
     .reply = &kOnlineOnly,
     .request = ModbusLPSRequest,
     .first = ModbusLPSRequest,
     .bytes = ModbusNoBytes,
     .settings = InitFixL90LPSConfig},
    {.code = 10,  // sepam20, sepam40, sepam83
     .reply = &kValues,
     .request = ModbusMerlinGerinRequest,
     .settings = InitFixNumMerlinGerinConfig},
    {.code = 11, .reply = &kValues},                               // sel551
    {.code = 12, .reply = &kOnlineOnly},                           // sel701
    {.code = 13, .reply = &kValues},                               // hlt_fm100_2
    {.code = 14, .reply = &kValues, .request = ModbusABBRequest},  // abb
    {.code = 15,  // alstomp139, alstomp633, alstomp63x
     .reply = &kValues,
     .request = ModbusALSTOMRequest,
     .settings = InitFixAlstomConfig},
    {.code = 16,  // alstomp143, alstomp14x, alstomp54x
     .reply = &kValues,
     .request = ModbusALSTOM143Request,
     .settings = InitFixAlstomConfig},
    {.code = 17,  // alstomp127, alstomp12y, alstomp127cn
     .reply = &kValues,
     .request = ModbusALSTOM127Request,
     .settings = InitFixAlstomConfig},
    {.code = 18,  // alstomp12x
     .reply = &kValues,
     .request = ModbusALSTOM127Request,
     .settings = InitFixAlstomConfig},
    {.code = 19,  // alstomp92x
     .reply = &kValues,
     .request = ModbusALSTOM127Request,
     .settings = InitFixAlstomConfig},
    {.code = 20,  // top9xxx_h
     .reply = &ModbusTop9xxx_hDataProcess,
     .receive = ModbusTop9xxx_hRecvData,
     .frame = ModbusTop9xxx_hFrame,
     .clock = ModbusTop9xxx_hSendTimeToRtu,
     .clockFrames = ModbusFamily::ONCE,
     .control = MakeModbusTop9xxx_hYkYtCommand,
     .settings = InitFixNumTop9xxx_hConfig,
     .showSettings = ModbusTop9xxx_hprocessWithPFIXToScada},
    {.code = 34,  // alstomp24x
     .reply = &ModbusALSTOM24xDataProcess,
     .request = ModbusALSTOM143Request,
     .settings = InitFixAlstomConfig},
    {.code = 35, .reply = &ModbusF650DataProcess, .request = ModbusF650Request},  // gef650, rsi32
    {.code = 42,                                                                  // ge469
     .reply = &ModbusGE469DataProcess,
     .request = ModbusGE469Request,
     .clock = ModbusGE469SendTimeToRtu},
    {.code = 43,  // ge750
     .reply = &ModbusGE750DataProcess,
     .request = ModbusGE469Request,
     .clock = ModbusSetClock<ModbusGE750SendTimeToRtu>},
    {.code = 44,  // ge369
     .reply = &ModbusGE369DataProcess,
     .request = ModbusGE469Request,
     .clock = ModbusGE469SendTimeToRtu},
    {.code = 48, .reply = &kValues, .request = ModbusABBRequest},  // abbref615
    {.code = 49, .reply = &kValues, .request = ModbusABBRequest},  // abbref542
    {.code = 66,                                                   // skk
     .reply = &ModbusSKKDataProcess,
     .clock = ModbusSetClock<ModbusSKKSendTimeToRtu>,
     .settings = InitFixSKKConfig,
     .showSettings = ModbusSKKprocessWithPFIXToScada,
     .writeSetting = ModbusSKKWriteOneFixValue},
    {.code = 81,  // gepr500u
     .reply = &ModbusGE_PR500UDataProcess,
     .request = ModbusPR500URequest,
     .clock = ModbusGE_PR500USendTimeToRtu},
    {.code = 82,  // epm5800m
     .reply = &ModbusEPM5800MDataProcess,
     .request = ModbusEPM5800MRequest,
     .first = ModbusEPM5800MFirstRequest,
     .clock = ModbusSetClock<ModbusEPM5800MSendTimeToRtu>},
    {.code = 83,  // sr345
     .reply = &ModbusGESR345DataProcess,
     .request = ModbusGE469Request,
     .clock = ModbusGE469SendTimeToRtu},
    {.code = 89,  // alstomp14x-46u
     .reply = &ModbusALSTOM14x_46uDataProcess,
     .request = ModbusALSTOM143Request,
     .control = MakeModbusAlstomp14x_46uYkYtCommand},
    {.code = 95,  // alstomp52x
     .reply = &kValues,
     .request = ModbusALSTOM127Request,
     .settings = InitFixAlstomConfig},
    {.code = 115,  // alstomp44x-70j
     .reply = &kValues,
     .request = ModbusALSTOM143Request,
     .poll = ModbusP44xPoll},
    {.code = 126,  // p127v15
     .reply = &kValues,
     .request = ModbusALSTOM127Request,
     .settings = InitFixAlstomConfig},
};

}  // namespace

const std::span<const ModbusFamily> ModbusRelays = kRelays;
