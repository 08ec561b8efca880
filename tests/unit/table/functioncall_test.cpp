#include "functioncall.h"

#include <gtest/gtest.h>

#include <set>
#include <string_view>

#include "records/state.h"

// Stored configurations and peers name protocols by these places and texts.
TEST(DriverTable, RowsKeepTheirPlaces) {
  FunCallPtr = FunctionCall;
  const std::pair<const char*, int> rows[] = {
      {"none", 0},
      {"bypass", 1},
      {"DNP3.0", 2},
      {"MODBUS", 8},
      {"IEC61850CLIENT", 18},
      {"MQTTPUBSUB", 23},
      {"UAOPCSERVER", 33},
      {"OPCXMLDASERVER", 47},
      {"ZARORED", 56},
      {"QZMODBUS", 60},
      {"modbus", 8},
      {"Modbus", 8},
      {"no such name", 0},
      {"", 0},
  };
  for (const auto& [name, row] : rows) EXPECT_EQ(GetPortProtocolIdx(name), row) << name;
  EXPECT_EQ(GetPortProtocolIdx(nullptr), 0);
  EXPECT_STREQ(GetPortProtocolName(-3), "none");
  EXPECT_STREQ(FunctionCall[kDriverRows - 1].ProtocolName, "");
}

// A driver whose row has no `extern`, or another name than here, is missing without a word.
TEST(DriverTable, EveryProtocolHasItsDriver) {
  const std::set<std::string_view> bare{"none", "bypass", "BUBANCDT", "BUBAN101", "BUBAN104"};
  for (const FUNCTION_CALL& row : FunctionCall) {
    const std::string_view name = row.ProtocolName;
    if (name.empty()) continue;
    EXPECT_EQ(row.ReadProtocolConfig == nullptr, bare.contains(name)) << name;
  }
}
