// The drivers' sockets aren't their ports', so the table's hostile test doesn't reach the stack.
// Good conversations, spoilt, go through the fuzz target here.
#include <gtest/gtest.h>

#include "support/spoilt.h"

TEST(MmsHostile, SpoiltConversationsAreSurvived) {
  for (const char* name : {"IEC61850SERVER", "IEC61850CLIENT"}) EXPECT_TRUE(FuzzWithSpoilt(name));
}
