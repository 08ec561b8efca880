// Every protocol that a port can name, and the driver that speaks it. A protocol's place is its
// number, so places are never changed, and a new one goes to the end. One without a driver has its
// texts only.
#include "functioncall.h"

#include <iterator>

#include "link/tool/udpset.h"

// A driver's own row, which stands beside its code. It is null in a program that doesn't link the
// driver.
// NOLINTBEGIN(bugprone-macro-parentheses): a name that is declared has none
#define DRIVER(row)                                       \
  [] {                                                    \
    extern const FUNCTION_CALL row __attribute__((weak)); \
    return &row;                                          \
  }()
// NOLINTEND(bugprone-macro-parentheses)

namespace {

constexpr FUNCTION_CALL kNone = {.Account = "none", .CfgVersion = "@0@0"};
constexpr FUNCTION_CALL kBypass = {
    .Account = "bypass", .CfgVersion = "@@", .RecvData = ByPassRecvData};
constexpr FUNCTION_CALL kBubanCdt = {.Account = "ASYN BUBANCDT", .CfgVersion = "@@"};
constexpr FUNCTION_CALL kBuban101 = {.Account = "BUBAN101 protocol", .CfgVersion = "@@"};
constexpr FUNCTION_CALL kBuban104 = {.Account = "BUBAN104 protocol", .CfgVersion = "@@"};

}  // namespace

// Not in the namespace above, or the rows would be, too.
static const struct {
  const char* name;  // as sites write it
  const FUNCTION_CALL* row;
} kProtocols[] = {
    {"none", &kNone},
    {"bypass", &kBypass},
    {"DNP3.0", DRIVER(Dnp30Driver)},
    {"BUBANCDT", &kBubanCdt},
    {"BUBAN101", &kBuban101},
    {"BUBAN103", DRIVER(Buban103Driver)},
    {"BUBAN104", &kBuban104},
    {"LRWORKSPROTECT", DRIVER(LrworksProtectDriver)},
    {"MODBUS", DRIVER(ModbusDriver)},
    {"DLT645", DRIVER(DLT645Driver)},
    {"SPABUSV25", DRIVER(SpaBusV25Driver)},
    {"GPSCLOCK", DRIVER(ClockDriver)},
    {"DLT719", DRIVER(DLT719Driver)},
    {"NET103", DRIVER(Net103Driver)},
    {"TN103", DRIVER(Tn103Driver)},
    {"ZLAQJG", DRIVER(ZLAQJGDriver)},
    {"IEC61850SERVER", DRIVER(IEC61850ServerDriver)},
    {"IEC61850COMMCLIENT", DRIVER(IEC61850CommClientDriver)},
    {"IEC61850CLIENT", DRIVER(IEC61850ClientDriver)},
    {"SIPROTECT4NET103", DRIVER(SiNet103Driver)},
    {"Z4000E", DRIVER(Z4000EDriver)},
    {"CJ188", DRIVER(CJ188Driver)},
    {"A101", DRIVER(A101Driver)},
    {"MQTTPUBSUB", DRIVER(MQTT_SUBDriver)},
    {"MQTTPUBSUBUAOPC", DRIVER(MQTT_PUBSUBUAOPCDriver)},
    {"SNAP7CLIENT", DRIVER(Snap7_ClientDriver)},
    {"CPSB", DRIVER(CPSBDriver)},
    {"CPSBANDSMZZJ", DRIVER(CPSBSMZZJDriver)},
    {"TRDP", DRIVER(TRDPDriver)},
    {"VARNEL", DRIVER(VarnelDriver)},
    {"DOORCON", DRIVER(DoorConDriver)},
    {"ZXESI", DRIVER(ZXESIDriver)},
    {"BIANPOZHILI", DRIVER(BianpoZhiliDriver)},
    {"UAOPCSERVER", DRIVER(UAOpcServerDriver)},
    {"UAOPCCLIENT", DRIVER(UAOpcClientDriver)},
    {"DEMO1", DRIVER(Demo1Driver)},
    {"DEMO2", DRIVER(Demo2Driver)},
    {"BRESK_CONTROL", DRIVER(BRESK_CONTROLDriver)},
    {"SHENGJIANGJIANDTAJI", DRIVER(ShengjiangjiAndTajiDriver)},
    {"ERWEIMA_SHAOMA_CONTROL", DRIVER(ERWEIMA_SHAOMA_CONTROLDriver)},
    {"ZOZ305", DRIVER(ZOZ305Driver)},
    {"CHARGINGPILE", DRIVER(CHARGINGPILEDriver)},
    {"WEFPS", DRIVER(WEFPSDriver)},
    {"HJ212", DRIVER(HJ212Driver)},
    {"OPCXMLDACLIENT", DRIVER(OpcXmlDaClientDriver)},
    {"UPS_EK3", DRIVER(UPS_EK3Driver)},
    {"DOOYA3", DRIVER(DOOYA3Driver)},
    {"OPCXMLDASERVER", DRIVER(OpcXmlDaServerDriver)},
    {"ADSAUDIO", DRIVER(ADSAudioDriver)},
    {"MR368", DRIVER(MR368Driver)},
    {"JINGSHI", DRIVER(JINGSHIDriver)},
    {"MATRIX", DRIVER(MATRIXDriver)},
    {"SHIMEILE", DRIVER(SHIMEILEDriver)},
    {"TDS100", DRIVER(TDS100Driver)},
    {"XMLSW", DRIVER(XMLSWDriver)},
    {"BAMS", DRIVER(BAMSDriver)},
    {"ZARORED", DRIVER(ORVELDriver)},
    {"SZY206", DRIVER(Szy206Driver)},
    {"SL651", DRIVER(Sl651Driver)},
    {"QZ645", DRIVER(QZ645Driver)},
    {"QZMODBUS", DRIVER(QzModbusDriver)},
};

static_assert(std::size(kProtocols) < kDriverRows);

using Table = FUNCTION_CALL[kDriverRows];

static const Table& MakeTable() {
  static Table table;
  for (FUNCTION_CALL& row : table) row = {.ProtocolName = "", .Account = ""};
  FUNCTION_CALL* next = table;
  for (const auto& [name, row] : kProtocols) {
    if (row != nullptr) *next = *row;
    next++->ProtocolName = name;
  }
  return table;
}

const FUNCTION_CALL (&FunctionCall)[kDriverRows] = MakeTable();
