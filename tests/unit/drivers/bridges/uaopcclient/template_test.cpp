/*
 * Loads device templates into a port and checks which server and node a control or set point
 * number leads to. Device writes a server's part of the settings line, the port reads the matching
 * inf file, and Found turns a search's result into short text to compare. The last test looks at
 * the list of analog nodes itself.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "base/paths.h"
#include "drivers/bridges/uaopcclient/port.h"
#include "support/portbench.h"

using namespace uaopcclient;

namespace {

// Servers without a host, which nobody can call.
std::string Device(const std::string& model, const std::string& name = "") {
  // The template is named by the name if there is one, else by the model: "x" with "second" reads
  // second.inf.
  return model + ",,0,0,0,,,,,,,,0,0," + name + ",";
}

// A failed search is settled by the device alone, as the node may still hold what an earlier
// search found.
std::string Found(int device, const ua::NodeId& node) {
  if (device < 0) return "none";
  const bool numeric = node.kind == ua::NodeId::kNumeric;
  return std::to_string(device) + ":" + std::to_string(node.space) + ":" +
         (numeric ? "#" + std::to_string(node.number) : node.text);
}

}  // namespace

TEST(UaOpcClient, NumbersLeadToTheirNodes) {
  PortBench bench{
      "UAOPCCLIENT",
      "0,0,3," + Device("endless") + Device("x", "second") + Device("missing") + "end",
      {{"inf/endless.inf",
        "1,early,2,String,NoSection,4\n8,YK\n1,close,2,String,Dev.Q1.Cmd,5\n\n"
        "2,open,2,i,1001,6\n3,small,2,string,Dev.Q1.Cmd,7\n4,short,9,String,Lost\n"
        "4,again,3,,Won,8\n5,both,1,String,First,9\n6,wraps,65538,i,1,10\n7,bare,1,i,,11\n"
        "8,twice,1,String,Later,5\n9,surplus,1,String,Beyond,12\n3,YS,1,s,X,9\n"},
       {"inf/second.inf", "1,YK,4,String,Second,9\n-1,YS,1,String,Y,9\n"}}};
  // The eight places are used up by the row "bare", so "twice" cannot take 5 from "close", nor is
  // 12 found. 9 is in two servers' lists and the later server gets it. Space 65538 is refused, not
  // cut to 16 bits, which would make it 2.
  const std::pair<int, const char*> rows[] = {
      {4, "none"},       {5, "0:2:Dev.Q1.Cmd"}, {6, "0:2:#1001"}, {7, "0:2:#0"}, {8, "0:3:Won"},
      {9, "1:4:Second"}, {10, "none"},          {11, "none"},     {12, "none"},  {0, "none"}};
  ua::NodeId node;
  for (const auto& [number, found] : rows)
    EXPECT_EQ(Found(FindUAOpcClientDevFromYkYtPnt(*PortOf(0), number, node), node), found)
        << number;
  EXPECT_EQ(Found(FindUAOpcClientDevFromYsPnt(*PortOf(0), 9, node), node), "0:1:#0");
  EXPECT_EQ(FindUAOpcClientDevFromYsPnt(*PortOf(0), 0, node), -1);  // an entry that no line filled
}

TEST(UaOpcClient, NothingTellsWhoseControlServersWithOneTemplateList) {
  PortBench bench{"UAOPCCLIENT",
                  "0,0,3," + Device("bay") + Device("bay") + Device("own") + "end",
                  {{"inf/bay.inf", "2,YK\n1,,2,String,Q1,5\n2,,2,String,Q2,6\n1,YS,2,String,L,9"},
                   {"inf/own.inf", "1,YK,2,String,Q3,6\n"}}};
  ua::NodeId node;
  EXPECT_EQ(FindUAOpcClientDevFromYkYtPnt(*PortOf(0), 5, node), -1);
  // 6 is in both "bay" lists as well, but the third server has it too and comes last, so it isn't
  // in doubt.
  EXPECT_EQ(FindUAOpcClientDevFromYkYtPnt(*PortOf(0), 6, node), 2);
  EXPECT_EQ(FindUAOpcClientDevFromYsPnt(*PortOf(0), 9, node), -1);
  std::string log;
  // Reading up to a zero character takes in the whole log, not just its first line.
  std::getline(std::ifstream(FilePath(paths::kRunningLog)), log, '\0');
  EXPECT_THAT(log, testing::HasSubstr("the same controls, which are refused: 5\n"));
  EXPECT_THAT(log, testing::HasSubstr("the same set points, which are refused: 9\n"));
}

TEST(UaOpcClient, ALineStandsForARunOfNodes) {
  PortBench bench{"UAOPCCLIENT",
                  "0,0,1," + Device("a") + "end",
                  {{"inf/a.inf",
                    "12,YC\n1,a,3,s,Tag008,3\n1,a,3,s,A9,2\n1,a,3,s,T12x,2\n1,a,3,s,1999999,2\n"
                    "1,a,3,s,One,1\n1,a,3,s,7,2000000000\n"}}};
  std::string all;
  for (const auto& entry : PortOf(0)->m_psDevices[0].m_pAiNodeId) all += entry.m_szIdentifier + " ";
  // Numbers keep their width, as in Tag009 and Tag010. In 1999999 the last six digits count up and
  // the leading 1 stays, which gives 11000000. The last row asks for 2000000000 nodes but gets the
  // two places left of twelve.
  EXPECT_EQ(all, "Tag008 Tag009 Tag010 A9 A10 T12x T013 1999999 11000000 One 7 8 ");
}
