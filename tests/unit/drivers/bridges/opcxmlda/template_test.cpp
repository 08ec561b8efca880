/*
 * Loads item templates into a client port and checks which name lands in which place, and when a
 * control is refused because two servers share one list.
 */
#include <gtest/gtest.h>

#include "base/lock.h"
#include "drivers/bridges/opcxmlda/client/port.h"
#include "port/iopass.h"
#include "route/bysource.h"
#include "support/portbench.h"

namespace xmlda::client {
namespace {

TEST(XmlDaTemplate, EveryItemKeepsItsPlace) {
  // The number before YC fixes how many places there are, and a row's last field how many it
  // fills. So 99999999 fills just the two left of four, and a nameless row still takes one.
  const struct {
    const char *inf, *names;
  } cases[] = {
      {"3,YC\n1,Pressure,0,,PT9,1000,1,3", "PT9 PT10 PT11 "},
      {"4,YC,0,,PT0099,0,0,2\n,,0,,TagA,0,0,99999999", "PT0099 PT0100 TagA Tag1 "},
      {"2,YC,0,,,0,0,3\n,,0,,B,0,0,1\n,,0,,C,0,0,1", " B "},
      {"2,YC,0,,A,0,0\n,,0,,B,0,0,1", "B  "},  // a row without its count is filled again
      {",,0,,A,0,0,1\n1,YC,0,,B,0,0,1\n1,YC,0,,C,0,0,1", "C "},
  };
  for (const auto& one : cases) {
    const PortBench bench{
        "OPCXMLDACLIENT", "0,0,1,endless,,0,0,0,0,0,0,0,0,,end", {{"inf/endless.inf", one.inf}}};
    std::string names;
    for (const auto& entry : PortOf(0)->m_psDevices.at(0).m_pAiNodeId)
      names += entry.m_szItemName + " ";
    EXPECT_EQ(names, one.names) << one.inf;
  }
}

TEST(XmlDaTemplate, NothingTellsWhoseControlServersWithOneTemplateList) {
  for (const bool shared : {false, true}) {
    const PortBench bench{
        "OPCXMLDACLIENT",
        "0,0,2,a,,0,0,0,0,0,0,0,0,," + std::string(shared ? "a" : "b") + ",,0,0,0,0,0,0,0,0,,end",
        {{"inf/a.inf", "1,YK,0,,Breaker,1"}, {"inf/b.inf", "1,YK,0,,Breaker,2"}}};
    const VeloxLock lock;  // the servers' threads change nothing meanwhile
    // Port and devices are marked as up by hand, so the shared list is the one thing left that can
    // cause a refusal.
    SetPortOpen(0, true);
    for (Device& device : PortOf(0)->m_psDevices) device.m_u8Online = true;
    EXPECT_EQ(SetSourceOutput(0, 0, true),
              shared ? SendResult::kRefusedByDriver : SendResult::kSent);
  }
}

}  // namespace
}  // namespace xmlda::client
