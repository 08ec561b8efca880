// Every driver that collects points has a row in the table of the laws, but for these.
#include <gtest/gtest.h>

#include "functioncall.h"
#include "laws.h"

namespace {

const std::map<std::string, std::vector<std::string>> kExceptions{
    {"it has no points of its own",
     {"ADSAUDIO", "BRESK_CONTROL", "CPSB", "CPSBANDSMZZJ", "DEMO1", "DEMO2",
      "ERWEIMA_SHAOMA_CONTROL", "GPSCLOCK", "IEC61850COMMCLIENT", "IEC61850SERVER", "JINGSHI",
      "LRWORKSPROTECT", "OPCXMLDASERVER", "SHIMEILE", "SL651", "UAOPCSERVER", "XMLSW", "Z4000E",
      "ZLAQJG"}},
    {"all its devices have the same points, and the framework watches the port", {"CHARGINGPILE"}},
    {"it has threads, and process tests",
     {"IEC61850CLIENT", "MQTTPUBSUB", "MQTTPUBSUBUAOPC", "OPCXMLDACLIENT", "SNAP7CLIENT",
      "UAOPCCLIENT"}},
};

}  // namespace

TEST(LawsTable, HasARowForEachDriverThatCollects) {
  std::map<std::string, std::string> reasons;
  for (const auto& [reason, protocols] : kExceptions)
    for (const std::string& protocol : protocols) reasons[protocol] = reason;
  for (const FUNCTION_CALL& driver : FunctionCall) {
    const auto excepted = reasons.extract(driver.ProtocolName);
    if (driver.ReadProtocolConfig == nullptr) continue;  // a name without a driver
    const bool present = std::ranges::count(LawRows(), driver.ProtocolName, &LawRow::protocol) > 0;
    if (excepted)
      EXPECT_FALSE(present) << driver.ProtocolName
                            << " has a row now: take it out of those of which "
                            << excepted.mapped();
    else
      EXPECT_TRUE(present) << driver.ProtocolName << " has no row";
  }
  for (const auto& [protocol, reason] : reasons) ADD_FAILURE() << protocol << " is no driver";
}
