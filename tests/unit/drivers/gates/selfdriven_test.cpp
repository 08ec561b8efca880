// A forwarding port without a peer. Signatures were worked out with Python's hashlib, from the text
// beside each.
#include "drivers/gates/platform/records.h"
#include "gatebench.h"

namespace {

using namespace gates;
using testing::HasSubstr;

TEST(SelfDrivenGates, EachCpsbGateAsksUntilItHasItsKeys) {
  GateBench bench({GateLine{0, true, -1, "10,0,5,0,0", 2}});
  const auto asks = [&bench](const std::string& reply) {
    const std::string target = Target(bench.next(0, 21s));
    bench.reply(reply, 0);
    return target;
  };
  EXPECT_EQ(asks(R"({"Code":"00001","Content":"no"})"),
            "/gsk?RegionNo=R1&RegionType=2&GateNo=I1&GateType=1");
  EXPECT_EQ(bench.next(0, 9s), "");
  std::string all;
  for (int i = 0; i < 12; ++i) all += asks(kAccepted);
  for (const Gate& gate : bench.port().gates)
    EXPECT_TRUE(gate.hasKey[kEntry] && gate.hasKey[kExit]) << all;
  EXPECT_THAT(all, HasSubstr("/endu"));
  asks(R"({"Code":"00003"})");
  all.clear();
  for (int i = 0; i < 8; ++i) all += asks(kAccepted);
  EXPECT_THAT(all, HasSubstr("/gsk"));
}

TEST(SelfDrivenGates, OnADoubleChannelTheStationsPortLives) {
  GateBench bench({GateLine{0, true, -1, "10,0,5,0,0", 2}, GateLine{0, true, -1, "10,0,5,0,0", 2}});
  DsDedurizuvu.FendMsg.iPortOffset = 16;
  SioParam[0].DoubleChannelFlag = 1;
  SioParam[0].SendHostPort = 16 + 1;
  bench.next(0, 21s);
  bench.reply(kAccepted, 0);
  EXPECT_EQ(SioParam[1].Status, 1);
}

TEST(SelfDrivenGates, TurnstilesRegisterAndFetchFourKeys) {
  GateBench bench({GateLine{0, true, 1, "1,0,0,50,0"}});
  bench.port().m_szRegionNo = "R &\r\n";
  const std::string region = "?RegionNo=R%20%26%0D%0A&RegionType=2&GateNo=";
  const std::string server = "&GatePort=0&GateChannel=0&HttpServerPort=40003";
  for (const std::string& target :
       {"/reg" + region + "PI&GateType=3&GateDirection=0" + server,
        "/reg" + region + "PO&GateType=4&GateDirection=1" + server,
        "/gsk" + region + "I1&GateDirection=0&GateType=1",
        "/gsk" + region + "O1&GateDirection=1&GateType=2",
        "/gsk" + region + "PI&GateDirection=0&GateType=3",
        "/gsk" + region + "PO&GateDirection=1&GateType=4", std::string("/vpids")}) {
    EXPECT_EQ(Target(bench.next(0, 2s)), target);
    bench.replyAndClose(target == "/vpids" ? R"({"Code":"00004"})" : kAccepted, 0);
  }
  EXPECT_THAT(bench.port().key, testing::ElementsAre("K", "K", "K", "K", ""));
  EXPECT_THAT(bench.next(0, 2s), HasSubstr("/reg"));
}

TEST(SelfDrivenGates, RecordsAndPictures) {
  const std::string region = R"("RegionNo":"R1","RegionType":"2")", id = R"("RecordId":"ID",)";
  const std::string exit = R"("VehicleNo":"end",)", lifted = R"("LiftTime":"DAY TIME")";
  const auto typed = [](const std::string& type) {
    return R"("RecordId":"r","ImgType":")" + type + R"(","ImgData":"data:image/jpeg;base64,)";
  };
  const struct {
    int version;
    Topic topic;
    Form form;
    std::string suffix, signature, base;
  } cases[] = {
      {-1,
       kIncome,
       {},
       "/endu",
       "AA97342DD8E0CA1B01328EA2AAD40412",  // 京A12R1a
       region + "," + id + R"("VehicleNo":"京A1","PlateColor":"9","GateNo":"I1","LiftType":"1",)" +
           lifted},
      {0,
       kOutcome,
       {},
       "/exdu",
       "562B0914353E421A5B80CE7AFB548B77",  // end2R1a
       id + exit + R"("PlateColor":"1","GateNo":"O1","LiftType":"2",)" + lifted + "," + region},
      {0, kSuppledData, Form::kByHand, "/artivpids",
       "BD7E392B68A73C39051FDDB2A1ABBDE5",  // end2R12b
       id + R"("Iostate":"2",)" + exit +
           R"("GateNo":"O1","LiftType":"2","LiftDescribe":"手动抬杆","DsDescribe":"补录原因",)" +
           lifted + "," + region},
      {0,
       kOutPerson,
       {},
       "/endx",
       "C364E8C059EC17022BC2FE08330321ED",  // PO2R1d
       id + R"("GateNo":"PO","PersonType":"5","PersonID":"u1","PersonName":"张","Direction":"1",)"
            R"("PassTime":"DAY TIME","RegionType":"2","RegionNo":"R1")"},
      {1,
       kOutPerson,
       {},
       "/endx",
       "C364E8C059EC17022BC2FE08330321ED",  // PO2R1d
       id +
           R"("GateNo":"PO","userId":"u1","time":"DAY TIME","status":"2","RegionType":"2","RegionNo":"R1")"},
      {-1,
       kOutcomeImage,
       {},
       "/viu",
       "DAF962B8AD063B53F2B435F6D32875F3",  // r1out.jpgb
       typed("1") + R"(ROOT","ImgName":"out.jpg","TakeTime":"t")"},
      {0,
       kOutcomeImage,
       {},
       "/viu",
       "DAF962B8AD063B53F2B435F6D32875F3",  // r1out.jpgb
       typed("1") + R"(HEAD","ImgName":"out.jpg","TakeTime":"t")"},
      {0,
       kInPersonImage,
       {},
       "/viu",
       "2663A2812A5826CC94E23DE56085DDDB",  // r3p.jpgc
       typed("3") + R"(","ImgName":"p.jpg","TakeTime":"t")"},
  };
  for (const auto& c : cases) {
    GateBench bench({GateLine{0, true, c.version}});
    bench.write("/vehiclebody.jpg", "ROOT");
    bench.write("/opt/data/vehiclehead.jpg", "HEAD");
    bench.port().key = {"a", "b", "c", "d"};
    SendPassage(bench.port(), 0, c.topic, c.form);
    const std::string request = bench.next();
    EXPECT_EQ(Target(request), c.suffix);
    EXPECT_EQ(request.substr(request.find('{')),
              R"({"Md5Info":")" + c.signature + R"(","BaseInfo":{)" + c.base + "}}");
  }
}

TEST(SelfDrivenGates, ExitPicturesGoRoundAndOneThatIsTooLargeIsSkipped) {
  GateBench bench({GateLine{0, true, 0, "0,0,0,1,0"}});
  bench.write("/opt/data/vehiclebody.jpg", std::string(20000, 'A'));
  std::string types;
  while (types.size() < 3) {
    const std::string request = bench.next(0, 2s);
    ASSERT_NE(request, "");
    if (Target(request) == "/viu") types += request[request.find("ImgType") + 10];
    bench.reply(kAccepted, 0);
  }
  EXPECT_EQ(types, "131");
}

}  // namespace
