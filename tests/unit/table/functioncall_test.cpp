#include "functioncall.h"

#include <gtest/gtest.h>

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
