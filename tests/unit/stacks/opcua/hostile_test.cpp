// The drivers' sockets aren't their ports', so the table's hostile test doesn't reach the stack.
// The same frames, spoilt, go through the fuzz target here.
#include <gtest/gtest.h>

#include "support/spoilt.h"

TEST(OpcUaHostile, SpoiltConversationsAreSurvived) {
  for (const char* name : {"UAOPCSERVER", "UAOPCCLIENT"}) EXPECT_TRUE(FuzzWithSpoilt(name));
}
