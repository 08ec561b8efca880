// Every protocol that a port can name, and the driver that speaks it. A row's place is
// the protocol's number, so rows are never moved. A row with texts only has no driver yet.
#include "functioncall.h"

#include "link/udpset.h"
#include "lrworksprotect/lrworksprotect.h"

// clang-format off
const FUNCTION_CALL FunctionCall[kDriverRows] = {
    {"none", "none", "@0@0"},
    {.ProtocolName = "bypass", .Account = "bypass", .CfgVersion = "@@", .RecvData = ByPassRecvData},
    {"DNP3.0", "DNP3.0 protocol", "@@"},
    {"BUBANCDT", "ASYN BUBANCDT", "@@"},
    {"BUBAN101", "BUBAN101 protocol", "@@"},
    {"BUBAN103", "BUBAN103 protocol", "@@"},
    {"BUBAN104", "BUBAN104 protocol", "@@"},
    {.ProtocolName = "LRWORKSPROTECT",
     .Account = "LRWORKS INSIDE",
     .CfgVersion = "@@",
     .ProtocolInfo = gpStrLrworksProtectConfigInfo,
     .ReadProtocolConfig = LrworksProtectReadProtocolConfig,
     .RecvData = LrworksProtectRecvData,
     .Timer = LrworksProtectTimer,
     .YkYtProcess = LrworksProtectYkYtProcess,
     .ProtocolExit = LrworksProtectExit,
     .VeloxCmdProcess = LrworksProtectVeloxCmdProcess},
    {"MODBUS", "MODBUS Protocol", "@1@2022-11-12"},
    {"DLT645", "DLT645 Protocol", "@@"},
    {"SPABUSV25", "SPABUSV25 Protocol", "@@"},
    {"GPSCLOCK", "GPSCLOCK Protocol", "@@"},
    {"DLT719", "DLT719 Protocol", "@@"},
    {"NET103", "NET103 Protocol", "@@"},
    {"TN103", "TN103 Protocol", "@@"},
    {"ZLAQJG", "ZLAQJG Protocol", "@@"},
    {"IEC61850SERVER", "IEC61850SERVER Protocol", "@@"},
    {"IEC61850COMMCLIENT", "IEC61850COMMCLIENT Protocol", "@@"},
    {"IEC61850CLIENT", "IEC61850CLIENT Protocol", "@1@2024-03-14"},
    {"SIPROTECT4NET103", "SIPROTECT4NET103 Protocol", "@1@2022-05-12"},
    {"Z4000E", "z4000e Protocol", "@@"},
    {"CJ188", "CJ188 Protocol", "@@"},
    {"A101", "A101 Protocol", "@@"},
    {"MQTTPUBSUB", "MQTT_PUBSUB protocol", "@@"},
    {"MQTTPUBSUBUAOPC", "MQTT_PUBSUB_UAOPC protocol", "@@"},
    {"SNAP7CLIENT", "Snap7 Client Protocol", "@@"},
    {"CPSB", "Cpsb Protocol", "@@"},
    {"CPSBANDSMZZJ", "Cpsb Protocol", "@@"},
    {"TRDP", "TRDP Protocol", "@@"},
    {"VARNEL", "VARNEL Protocol", "@@"},
    {"DOORCON", "DoorCon protocol", "@@"},
    {"ZXESI", "JSON Client Protocol", "@@"},
    {"BIANPOZHILI", "BianpoZhili Protocol", "@@"},
    {"UAOPCSERVER", "Ua Opc Server Protocol", "@@"},
    {"UAOPCCLIENT", "Ua Opc Client Protocol", "@@"},
    {"DEMO1", "Demo1 Protocol", "@@"},
    {"DEMO2", "Demo2 Protocol", "@@"},
    {"BRESK_CONTROL", "BRESK_CONTROL Protocol", "@@"},
    {"SHENGJIANGJIANDTAJI", "BRESK_CONTROL Protocol", "@@"},
    {"ERWEIMA_SHAOMA_CONTROL", "ERWEIMA_SHAOMA_CONTROL Protocol", "@@"},
    {"ZOZ305", "ZOZ305 protocol", "@@"},
    {"CHARGINGPILE", "CHARGINGPILE protocol", "@@"},
    {"WEFPS", "WEFPS Protocol", "@@"},
    {"HJ212", "HJ212-2017 Protocol", "@@"},
    {"OPCXMLDACLIENT", "OpcXmlDa Client Protocol", "@@"},
    {"UPS_EK3", "UPS_EK3 Protocol", "@@"},
    {"DOOYA3", "DOOYA A3 Protocol", "@@"},
    {"OPCXMLDASERVER", "OpcXmlDa Server Protocol", "@@"},
    {"ADSAUDIO", "ADS audio Protocol", "@@"},
    {"MR368", "MR-368 Protocol", "@@"},
    {"JINGSHI", "jingshi Protocol", "@@"},
    {"MATRIX", "Matrix Control Protocol", "@@"},
    {"SHIMEILE", "Shimeile Protocol", "@@"},
    {"TDS100", "TDS 100 Protocol", "@@"},
    {"XMLSW", "XMLSW Protocol", "@@"},
    {"BAMS", "Bams Protocol", "@@"},
    {"ZARORED", "Orvel Voruza Zuza Protocol", "@@"},
    {"SZY206", "SZY206 Protocol", "@@"},
    {"SL651", "SL651 Protocol", "@@"},
    {"QZ645", "Orvel DLT645 Protocol", "@@"},
    {"QZMODBUS", "Orvel Modbus Protocol", "@@"},
    {"", "", nullptr},  // the end
};
// clang-format on

const std::array<BYTE, kDriverRows> ControlBase = [] {
  std::array<BYTE, kDriverRows> base;
  base.fill(1);
  base[2] = 0;  // DNP3.0 counts its points from 0
  return base;
}();
