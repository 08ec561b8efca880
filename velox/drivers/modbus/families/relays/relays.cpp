// Protection relays, one row a family.
#include "drivers/modbus/families/clocks.h"
#include "drivers/modbus/families/families.h"
#include "drivers/modbus/families/meters/metervalues.h"
#include "drivers/modbus/families/meters/ownframes.h"
#include "drivers/modbus/families/relays/feeders.h"
#include "drivers/modbus/families/relays/ge/ge.h"
#include "drivers/modbus/families/relays/micom/micom.h"
#include "drivers/modbus/families/relays/recordrequests.h"
#include "drivers/modbus/families/relays/relayclocks.h"
#include "drivers/modbus/families/relays/relayrequests.h"
#include "drivers/modbus/families/relays/schneider/sepam.h"
#include "drivers/modbus/families/settings.h"

namespace {

// Their replies only show that they are there.
void Nothing(int, MODBUSPORTPARAM&, int) {}
// One object for all the rows that read nothing from replies, digipro and gelps among them, which
// still make their own requests. A reader added here would get the replies of all these relays.
const ModbusReplies kOnlineOnly{.whole = Nothing};
// Events are the only replies read for top9xxx_h. Its row also replaces receiving and framing.
const ModbusReplies ModbusTop9xxx_hDataProcess{.events = ModbussifangSOEDataProcess};

// The readers whose names begin with Own aren't made for one family: skk, sr345, gepr500u and
// epm5800m use those for events and protection, too, so a change in one of them has to suit all
// these relays.
const ModbusReplies ModbusGE469DataProcess{.bits = OwnBits,
                                           .analogs = OwnAnalogs,
                                           .states = OwnStates,
                                           .events = OwnEvents,
                                           .protection = OwnProtection};
// This and the next are copies, not references, so a reader changed in one set doesn't change it
// for the others. The three rows also share ModbusGE469Request, and ge750 differs by its clock.
const ModbusReplies ModbusGE750DataProcess = ModbusGE469DataProcess;
const ModbusReplies ModbusGE369DataProcess = ModbusGE469DataProcess;
// sr345 is asked with the request function of ge469, but only its events and protection are read;
// bits, analogs and states keep their defaults.
const ModbusReplies ModbusGESR345DataProcess{.events = OwnEvents, .protection = OwnProtection};
// A written setting is dealt with under `others` here, while the Sepam and MiCOM sets have a
// reader under `written`. The row of skk can write a setting, so ModbusSettingWritten belongs to
// it as much as the reader of settings does.
const ModbusReplies ModbusSKKDataProcess{.events = OwnEvents,
                                         .protection = OwnProtection,
                                         .settings = ModbusSKKSettingsReply,
                                         .others = ModbusSettingWritten};
const ModbusReplies ModbusGE_PR500UDataProcess{.events = OwnEvents, .protection = OwnProtection};
const ModbusReplies ModbusEPM5800MDataProcess{.events = OwnEvents, .protection = OwnProtection};

// Functions 3 and 4 read registers and 16 writes several of them.
constexpr ModbusReplies ModbusF650DataProcess{.exceptions = F650Refused,
                                              .events = ModbusF650SOEDataProcess,
                                              .protection = F650Events,
                                              .functions = Functions(3, 4, 16)};
// Besides the reads, both single writes are in the set: 5 for a coil and 6 for a register, which
// ModbusL90Bytes uses for a command of four bytes.
constexpr ModbusReplies ModbusL90DataProcess{.exceptions = L90Refused,
                                             .analogs = ModbusL90AiDataProcess,
                                             .events = ModbusL90SOEDataProcess,
                                             .protection = ModbusL90PeDataProcess,
                                             .settings = ModbusL90PfDataProcess,
                                             .records = ModbusL90PWaveProcess,
                                             .others = L90Acknowledged,
                                             .functions = Functions(3, 4, 5, 6, 16)};

// 3 and 4 read registers, 6, 16 and 22 write them, and 5 sets a coil. A normal Modbus reply
// repeats the function of its request, so the set names writes as well as reads.
constexpr DWORD kRegisters = Functions(3, 4, 5, 6, 16, 22);
// One reader stands under both `settings` and `written`, so ModbusMerlinGerinPFProcess has to cope
// with the registers of a read and with the answer to a write.
constexpr ModbusReplies ModbusMerlinGerinDataProcess{.exceptions = SepamRefused,
                                                     .events = ModbusMerlinGerinSOEProcess,
                                                     .protection = ModbusMerlinGerinPEProcess,
                                                     .settings = ModbusMerlinGerinPFProcess,
                                                     .records = ModbusMerlinGerinPWaveProcess,
                                                     .written = ModbusMerlinGerinPFProcess,
                                                     .functions = kRegisters,
                                                     .timed = true};
// 28 isn't in kRegisters, so the functions are named one by one.
constexpr ModbusReplies ModbusHLTFM100_2DataProcess{.events = ModbusHLTFM100_2SOEProcess,
                                                    .functions = Functions(3, 4, 28)};
// Of its values only the states are read. The row adds just a clock, so requests are made in
// ModbusFamily's default way.
constexpr ModbusReplies ModbusSel551DataProcess{.exceptions = ModbusSel551ExceptionProcess,
                                                .states = ModbusSel551DiProcess,
                                                .functions = kRegisters};
// Sets of functions are bits, so another one is added with |. 20 is Modbus's Read File Record,
// which kRegisters lacks.
constexpr ModbusReplies ModbusABBDataProcess{.events = ModbusABBSOEProcess,
                                             .protection = ModbusABBPEProcess,
                                             .functions = kRegisters | Functions(20)};

// Makes the rows of abb, abbref615 and abbref542, which differ by code and clock alone: 14 and 49
// send the time in the same form, 48 in that of the REF615. What is changed here changes all
// three.
constexpr ModbusFamily Abb(int code, ModbusHandler clock) {
  // C++ wants designated initialisers in the order in which the members are declared, so a new one
  // goes to its place in ModbusFamily's order and not simply to the end.
  return {.code = code,
          .reply = &ModbusABBDataProcess,
          .request = ModbusABBRequest,
          .clock = clock,
          .showSettings = ModbusABBprocessWithPFIXToScada};
}

// --- MiCOM ------------------------------------------------------------------------------

constexpr DWORD kMicom = kRegisters | Functions(7);
// kMicom adds function 7, Read Exception Status, to those of kRegisters. ModbusALSTOM14xPFProcess
// stands under `settings` and `written` in all the MiCOM sets, so a change made for one relay
// reaches P63x, P14x and P12x.
constexpr ModbusReplies ModbusALSTOMDataProcess{.exceptions = P63xRefused,
                                                .events = ModbusALSTOMSOEProcess,
                                                .protection = ReadAndForward<ModbusALSTOMPEProcess>,
                                                .settings = ModbusALSTOM14xPFProcess,
                                                .records = ModbusALSTOMWaveProcess,
                                                .written = ModbusALSTOM14xPFProcess,
                                                .functions = kMicom,
                                                .timed = true};

// The reader is a template argument, so the result is a plain handler that a table can hold. Both
// P14x sets use it.
constexpr ModbusHandler kP14xEvent = ReadAndForward<ModbusALSTOM143PEProcess>;
// Takes a ModbusReader and not a ModbusHandler because a reader can carry a text beside its
// handler: the set for alstomp24x gives one, the other passes the bare handler, which converts by
// itself. That is the only difference between the two sets.
constexpr ModbusReplies P14xReplies(ModbusReader protection) {
  // The reader of counters bears the name of 24x but stands in both sets. A reader under `clock`
  // is found in no other set here.
  return {.exceptions = P14xRefused,
          .analogs = ModbusALSTOM143AiDataProcess,
          .states = ModbusALSTOM143DiDataProcess,
          .counters = ModbusALSTOM24xPiDataProcess,
          .events = ModbusALSTOM143SOEProcess,
          .protection = protection,
          .settings = ModbusALSTOM14xPFProcess,
          .records = P14xWaveProcess,
          .clock = ModbusALSTOM143CheckTimeProcess,
          .written = ModbusALSTOM14xPFProcess,
          .functions = kMicom,
          .timed = true};
}
// Three rows point here: alstomp143, alstomp14x-46u and alstomp44x-70j. A reader changed for one
// of them has to suit the other two.
constexpr ModbusReplies ModbusALSTOM143DataProcess = P14xReplies(kP14xEvent);
constexpr ModbusReplies ModbusALSTOM24xDataProcess = P14xReplies({kP14xEvent, "protection events"});

// The row keeps the address of `replies`, so the argument has to be an object that lives as long
// as the table, like the constants above. A temporary would bind to the reference as well, and the
// pointer would outlive it.
constexpr ModbusFamily P14x(int code, const ModbusReplies& replies) {
  // alstomp14x-46u and alstomp44x-70j are written out in the table instead. They share the
  // request, the reply set and the handling of records with this row, but have neither
  // SettingUnanswered nor the functions that show and write settings; one adds control and an
  // access code, the other a poll.
  return {.code = code,
          .reply = &replies,
          .headerLength = true,
          .request = ModbusALSTOM143Request,
          .tend = TendP14xRecord,
          .unanswered = SettingUnanswered,
          .clearsOnce = true,
          .clock = ModbusALSTOM143SendTimeToRtu,
          .settings = InitFixAlstomConfig,
          .showSettings = ModbusALSTOM14xWithPFIXToScada,
          .writeSettings = ModbusAlstomP14xWriteAllFixValue,
          .writeSetting = ModbusAlstomP14xWriteOneFixValue};
}

// The parameters are what differs among the P12x relays: how protection events are read, how
// records are read, and `timed`. `records` may be null, as it is for alstomp52x.
constexpr ModbusReplies P12xReplies(ModbusHandler protection, ModbusHandler records,
                                    bool timed = true) {
  return {.exceptions = P12xRefused,
          .analogs = ModbusALSTOM127AiDataProcess,
          .states = ModbusALSTOM127DiDataProcess,
          .events = ModbusALSTOM127SOEProcess,
          .protection = protection,
          .settings = ModbusALSTOM14xPFProcess,
          .records = records,
          .written = ModbusALSTOM14xPFProcess,
          .functions = kMicom,
          .timed = timed};
}
// A set has a single place for protection, so the reader of events and that of faults are joined
// in one handler. alstomp12x, alstomp92x and alstomp52x share this pair.
constexpr ModbusHandler kP12xEvent =
    ReadEitherAndForward<ModbusALSTOM12xPEProcess, ModbusALSTOM12xPEofFaultProcess>;
// P127 has its own two readers for protection; the one for faults also serves the V15 set.
constexpr ModbusReplies ModbusALSTOM127DataProcess =
    P12xReplies(ReadEitherAndForward<ModbusALSTOM127PEProcess, ModbusALSTOM127PEofFaultProcess>,
                ModbusALSTOM127WaveProcess);
// Only the event reader differs from the set above: faults and records are read as for P127, and
// the row of p127v15 takes the record sender of P127, too.
constexpr ModbusReplies ModbusALSTOM127V15DataProcess =
    P12xReplies(ReadEitherAndForward<ModbusALSTOM127V15PEProcess, ModbusALSTOM127PEofFaultProcess>,
                ModbusALSTOM127WaveProcess);
// The only set of these that passes false for `timed`. The default is true, so a new relay that
// needs false has to say so.
constexpr ModbusReplies ModbusALSTOM12xDataProcess =
    P12xReplies(kP12xEvent, ModbusALSTOM12xWaveProcess, false);
constexpr ModbusReplies ModbusALSTOM92xDataProcess =
    P12xReplies(kP12xEvent, ModbusALSTOM92xWaveProcess);
// ModbusALSTOMp52xWaveProcess would read its records; they are left in the relay.
constexpr ModbusReplies ModbusALSTOMp52xDataProcess = P12xReplies(kP12xEvent, nullptr);

// The reader of records and the function that sends them are given apart, the one within
// `replies`, the other as `sendRecord`. A new relay needs two that fit together.
constexpr ModbusFamily P12x(int code, const ModbusReplies& replies, ModbusHandler sendRecord) {
  // Both setting writers also stand in the row of alstomp63x, so they have to suit P63x as well;
  // the function that shows the settings is a different one there.
  return {.code = code,
          .reply = &replies,
          .request = ModbusALSTOM127Request,
          .record = sendRecord,
          .tend = TendP12xRecord,
          .unanswered = SettingUnanswered,
          .clearsOnce = true,
          .clock = ModbusALSTOM127SendTimeToRtu,
          .settings = InitFixAlstomConfig,
          .showSettings = ModbusALSTOM12yWithPFIXToScada,
          .writeSettings = ModbusAlstomP12yWriteAllFixValue,
          .writeSetting = ModbusAlstomP12yWriteOneFixValue};
}

// Members that a row leaves out keep ModbusFamily's defaults. The codes rise but have gaps, so a
// row's index isn't its code: code 2 stands at index 1 and code 8 at index 6. No code stands
// twice, and a new row must not repeat one.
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
     .reply = &ModbusL90DataProcess,
     .request = ModbusL90Request,
     .first = ModbusL90FirstRequest,
     .bytes = ModbusL90Bytes,
     .tend = TendL90Transfer,
     .unanswered = L90Unanswered,
     .clearsOnce = true,
     .clock = ModbusSetClock<ModbusL90SendTimeToRtu>,
     .settings = InitFixL90LPSConfig,
     .showSettings = ModbusL90processWithPFIXToScada,
     .readRecord = ModbusL90ReadPWaveValue},
    {.code = 9,  // gelps
     .reply = &kOnlineOnly,
     .request = ModbusLPSRequest,
     .first = ModbusLPSRequest,
     .bytes = ModbusNoBytes,
     .settings = InitFixL90LPSConfig},
    {.code = 10,  // sepam20, sepam40, sepam83
     .reply = &ModbusMerlinGerinDataProcess,
     .request = ModbusMerlinGerinRequest,
     .tend = TendSepamRecord,
     .unanswered = SepamSettingsUnanswered,
     .clock = ModbusSetClock<ModbusMerlinGerinSendTimeToRtu>,
     .settings = InitFixNumMerlinGerinConfig,
     .readSettings = ModbusMerlinGerinMakeReadFixCommand,
     .showSettings = ModbusMerlinGerinprocessWithPFIXToScada,
     .writeSettings = ModbusMerlinGerinWriteAllFixValue,
     .readRecord = ModbusMerlinGerinReadPWaveValue},
    {.code = 11,  // sel551
     .reply = &ModbusSel551DataProcess,
     .clock = ModbusSetClock<ModbusSel551SendTimeToRtu>},
    {.code = 12, .reply = &kOnlineOnly},  // sel701
    {.code = 13,                          // hlt_fm100_2
     .reply = &ModbusHLTFM100_2DataProcess,
     .clock = ModbusSetClock<ModbusHLTFM100_2SendTimeToRtu>},
    Abb(14, ModbusSetClock<ModbusABBSendTimeToRtu>),  // abb
    {.code = 15,                                      // alstomp139, alstomp633, alstomp63x
     .reply = &ModbusALSTOMDataProcess,
     .request = ModbusALSTOMRequest,
     .record = ModbusALSTOMWaveDataSendToProtect,
     .tend = TendP63xRecord,
     .unanswered = SettingUnanswered,
     .clearsOnce = true,
     .clock = ModbusSetClock<ModbusALSTOMSendTimeToRtu>,
     .settings = InitFixAlstomConfig,
     .showSettings = ModbusALSTOM63xWithPFIXToScada,
     .writeSettings = ModbusAlstomP12yWriteAllFixValue,
     .writeSetting = ModbusAlstomP12yWriteOneFixValue},
    P14x(16, ModbusALSTOM143DataProcess),  // alstomp143, alstomp14x, alstomp54x
    // alstomp127, alstomp12y, alstomp127cn
    P12x(17, ModbusALSTOM127DataProcess, ModbusALSTOM127WaveDataSendToProtect),
    P12x(18, ModbusALSTOM12xDataProcess, ModbusALSTOM12xWaveDataSendToProtect),  // alstomp12x
    P12x(19, ModbusALSTOM92xDataProcess, ModbusALSTOM92xWaveDataSendToProtect),  // alstomp92x
    {.code = 20,                                                                 // top9xxx_h
     .reply = &ModbusTop9xxx_hDataProcess,
     .receive = ModbusTop9xxx_hRecvData,
     .frame = ModbusTop9xxx_hFrame,
     .clock = ModbusTop9xxx_hSendTimeToRtu,
     .clockFrames = ModbusFamily::ONCE,
     .control = MakeModbusTop9xxx_hYkYtCommand,
     .settings = InitFixNumTop9xxx_hConfig,
     .showSettings = ModbusTop9xxx_hprocessWithPFIXToScada},
    P14x(34, ModbusALSTOM24xDataProcess),  // alstomp24x
    {.code = 35,
     .reply = &ModbusF650DataProcess,
     .request = ModbusF650Request,
     .tend = TendF650},  // gef650, rsi32
    {.code = 42,         // ge469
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
    Abb(48, ModbusSetClock<ModbusABBRef615SendTimeToRtu>),  // abbref615
    Abb(49, ModbusSetClock<ModbusABBSendTimeToRtu>),        // abbref542
    {.code = 66,                                            // skk
     .reply = &ModbusSKKDataProcess,
     .unanswered = ModbusSKKSettingUnanswered,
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
     .reply = &ModbusALSTOM143DataProcess,
     .headerLength = true,
     .request = ModbusALSTOM143Request,
     .tend = TendP14xRecord,
     .clearsOnce = true,
     .clock = ModbusALSTOM14x_46uSendTimeToRtu,
     .control = MakeModbusAlstomp14x_46uYkYtCommand,
     .accessCode = true},
    P12x(95, ModbusALSTOMp52xDataProcess, ModbusALSTOMp52xWaveDataSendToProtect),  // alstomp52x
    {.code = 115,                                                                  // alstomp44x-70j
     .reply = &ModbusALSTOM143DataProcess,
     .headerLength = true,
     .request = ModbusALSTOM143Request,
     .poll = ModbusP44xPoll,
     .tend = TendP14xRecord,
     .clearsOnce = true,
     .clock = ModbusALSTOM143SendTimeToRtu},
    P12x(126, ModbusALSTOM127V15DataProcess, ModbusALSTOM127WaveDataSendToProtect),  // p127v15
};

}  // namespace

// The table is hidden in the unnamed namespace, and this view is the way to it from outside. It
// copies nothing but holds the array's address and length; the compiler counts the rows, so adding
// one needs no number changed. The array lives as long as the program, which keeps the view valid.
const std::span<const ModbusFamily> ModbusRelays = kRelays;
