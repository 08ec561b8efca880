// The aqara platform: its report, and what its messages set.
#include <gmock/gmock.h>

#include "cloudbench.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "records/state.h"
#include "support/runninglog.h"

namespace {

// Item 3 becomes the gateway id hub-1, and home is the namespace of the cyclic report. The
// messages below carry the namespace n, which their answers are expected to keep.
const CloudSite kSite{.devices = {"aqara,2,up,,down,1,home"}, .items = {{3, "hub-1"}}};

// Builds both the command and the expected answer, so answers are compared byte for byte, without
// the tabs of the cyclic report.
std::string Message(const std::string& type, const std::string& payload) {
  return R"({"gatewayId":"hub-1","msgType":")" + type + R"(","namespace":"n","payload":[)" +
         payload + "]}";
}

std::string Unit(const std::string& did, const std::string& data) {
  return R"({"did":")" + did + R"(","data":{)" + data + "}}";
}

TEST(Aqara, OneReportHasAllUnits) {
  const auto unit = [](const std::string& did, const std::string& data) {
    return "{\n\t\t\t\"gatewayId\":\t\"hub-1\",\n\t\t\t\"time\":\t1709280001020,\n\t\t\t\"did\":"
           "\t\"" +
           did + "\",\n\t\t\t\"source\":\t\"10,,1709280001020,,,\",\n\t\t\t\"data\":\t{\n" + data +
           "\t\t\t}\n\t\t}";
  };
  const auto point = [](const std::string& name, const std::string& value, bool last = false) {
    return "\t\t\t\t\"" + name + "\":\t\"" + value + (last ? "\"\n" : "\",\n");
  };
  CloudBench bench{kSite};
  EXPECT_THAT(bench.client->subTopic, testing::ElementsAre("down"));
  bench.run(1020ms);
  // Values have one decimal: the bench's 12.345678 reads 12.3, and Energy's 1500.0 is half of the
  // raw 3000. Points without a name stay in the report under an empty key.
  EXPECT_EQ(bench.published(),
            "up {\n\t\"gatewayId\":\t\"hub-1\",\n\t\"msgType\":\t\"report\",\n"
            "\t\"namespace\":\t\"home\",\n\t\"payload\":\t[" +
                unit("101", point("Ua", "230.5") + point("", "10.0") + point("Breaker", "1") +
                                point("", "0") + point("Energy", "1500.0", true)) +
                ", " +
                unit("102", point("水位", "12.3") + point("Flow", "0.0") + point("Running", "0") +
                                point("", "0.0", true)) +
                "]\n}");

  SioParam[CloudBench::kField].Status = 0;
  bench.run(1020ms);
  EXPECT_EQ(bench.published(), "");
}

TEST(Aqara, WhatWasPassedOnIsReportedBack) {
  const struct {
    std::string did, data, reached, reported;
  } cases[] = {
      {"101", R"("Ua":"21.5","Breaker":1)", "set 1 = 21.5 | close 1", R"("Ua":"21.5","Breaker":1)"},
      {"101", R"("Breaker":0.5)", "open 1", R"("Breaker":0.5)"},
      {"102", R"("Running":0.5)", "output 3 = 1", R"("Running":0.5)"},
      {"101", R"("Breaker":"on","Ua":3)", "set 1 = 3", R"("Ua":3)"},
      {"101", R"("Breaker":null,"":1,"Energy":1)", "", ""},
      {"102", R"("Breaker":1,"水位":1)", "", ""},  // another unit's; without a set point
  };
  // One bench serves all cases, so both strings are fetched, and thereby emptied, in each round.
  CloudBench bench{kSite};
  for (const auto& [did, data, reached, reported] : cases) {
    bench.deliver("down", Message("receive", Unit(did, data)));
    EXPECT_EQ(bench.commands(), reached);
    EXPECT_EQ(bench.published(), "up " + Message("report", Unit(did, reported)));
  }
  bench.gateway->close(CloudBench::kField);
  bench.deliver("down", Message("receive", Unit("101", R"("Breaker":1)") + "," +
                                               Unit("102", R"("Running":1)")));
  EXPECT_EQ(bench.commands(), "");
  EXPECT_EQ(bench.published(), "up " + Message("report", Unit("101", "") + "," + Unit("102", "")));
}

// Five rounds of two attributes make ten commands, but two lines in the log.
TEST(Aqara, CommandsDontFillTheLog) {
  CloudBench bench{kSite};
  const auto lines = [](const char* text) { return std::ranges::count(Logged(text), '\n'); };
  const auto send = [&](const std::string& data) {
    bench.deliver("down", Message("receive", Unit("101", data)));
  };
  for (int i = 0; i < 5; ++i) send(R"("Ua":3,"Breaker":1)");
  EXPECT_EQ(lines("pnt_type="), 2);
  AdvanceTestClock(60);
  send(R"("Ua":3,"Ub":1)");
  EXPECT_EQ(lines("pnt_type="), 4);
  EXPECT_EQ(lines("refused"), 1);
}

// The 20 unknown names stand before the known ones, so a search that gave up early would lose Ua
// and Breaker. Unit 102 gets other values, 6 and 0, so that a match across units would show as a
// different command.
TEST(Aqara, AmongManyNamesEachIsFoundInItsUnit) {
  std::string unknown;
  for (int i = 0; i < 20; ++i) unknown += "\"N" + std::to_string(i) + "\":1,";
  const std::string known = R"("Ua":5,"Breaker":1)";
  CloudBench bench{kSite};
  bench.deliver("down", Message("receive", Unit("101", unknown + known) + "," +
                                               Unit("102", R"("Ua":6,"Breaker":0)")));
  EXPECT_EQ(bench.commands(), "set 1 = 5 | close 1");
  EXPECT_EQ(bench.published(),
            "up " + Message("report", Unit("101", known) + "," + Unit("102", "")));
}

// One variant has 1001 payload entries, the other 501 units with two attributes each, 1002
// together. Both begin with a proper command, so empty commands show that the size is judged
// before anything is carried out. The answer still comes, with an empty payload.
TEST(Aqara, OfATooLargeMessageNothingIsDoneOrReported) {
  const std::string unit = Unit("101", R"("Breaker":1,"":1)");
  std::string entries = unit, attributes = unit;
  for (int i = 0; i < 1000; ++i) entries += ",0";
  for (int i = 0; i < 500; ++i) attributes += "," + unit;
  for (const std::string& units : {entries, attributes}) {
    CloudBench bench{kSite};
    bench.deliver("down", Message("receive", units));
    EXPECT_EQ(bench.commands(), "");
    EXPECT_EQ(bench.published(), "up " + Message("report", ""));
  }
}

// Name, kind and unit must all match: Breaker is found as PNT_DI in unit 0, but not as PNT_AI or
// in unit 1. Unit 2 lies beyond the site's two. A miss returns -1 and leaves source as the caller
// set it.
TEST(Aqara, ALookUpOfOneKindStaysInItsUnit) {
  const struct {
    const char* name;
    int kind, unit, number;
  } cases[] = {{"Ua", PNT_AI, 0, 0},       {"Breaker", PNT_DI, 0, 1},  {"Breaker", PNT_AI, 0, -1},
               {"Breaker", PNT_DI, 1, -1}, {"Running", PNT_DI, 1, -1}, {"Ua", PNT_AI, 2, -1}};
  const CloudBench bench{kSite};
  const pubsub::Port& port = *pubsub::PortOf(CloudBench::kCloud);
  for (const auto& [name, kind, unit, number] : cases) {
    int source = -1;
    EXPECT_EQ(pubsub::get_according_point_by_name_rtu_v1(port, name, &source, kind, unit), number)
        << name;
    EXPECT_EQ(source, number < 0 ? -1 : CloudBench::kField) << name;
  }
}

// In the last case two closes stand among an entry that is no object and the unknown unit 103: one
// close goes out, and the message as a whole stays unanswered.
TEST(Aqara, MessagesWithoutAnAnswer) {
  const std::string close = Unit("101", R"("Breaker":1)");
  const struct {
    std::string message;
    bool retained;
    std::string reached;
  } cases[] = {
      {Message("report", close), false, ""},
      {Message("receive", close), true, ""},
      {R"({"gatewayId":"hub-2","payload":[)" + close + "]}", false, ""},
      {Message("receive", "7," + close + "," + Unit("103", "") + "," + close), false, "close 1"},
  };
  CloudBench bench{kSite};
  for (const auto& [message, retained, reached] : cases) {
    bench.deliver("down", message, retained);
    EXPECT_EQ(bench.commands(), reached) << message;
    EXPECT_EQ(bench.published(), "") << message;
  }
}

}  // namespace
