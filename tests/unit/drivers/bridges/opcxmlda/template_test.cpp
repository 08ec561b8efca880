#include <gtest/gtest.h>

#include "drivers/bridges/opcxmlda/client/port.h"
#include "support/portbench.h"

namespace xmlda::client {
namespace {

TEST(XmlDaTemplate, EveryItemKeepsItsPlace) {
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

}  // namespace
}  // namespace xmlda::client
