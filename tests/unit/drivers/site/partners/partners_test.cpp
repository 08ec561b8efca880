/*
 * Checks two drivers that speak HTTP: BRESK_CONTROL, which takes a partner's commands as JSON, and
 * ERWEIMA_SHAOMA_CONTROL, which takes scans from the query of a request. Commands end up in global
 * records and are answered with a result, while scans become packets in the ring of the forwarding
 * port. The tests send whole, broken and misdirected requests and look at the record, the reply,
 * the packet or the state of the connection. The ring has to be initialised before a scan arrives.
 */
#include <gmock/gmock.h>

#include "port/netport.h"
#include "records/partnercontrol.h"
#include "unit/drivers/site/line.h"

namespace {

using testing::EndsWith;
using testing::HasSubstr;

// Sent byte by byte.
std::string Post(PortBench& port, const std::string& path, const std::string& body) {
  // The length is in bytes, not characters, as the bodies may hold UTF-8. Single bytes make sure
  // that the driver waits for the whole body before it answers.
  for (const BYTE byte : Ascii("POST " + path + " HTTP/1.1\r\nContent-Length: " +
                               std::to_string(body.size()) + "\r\n\r\n" + body))
    port.receive(std::vector{byte});
  return TextOfHex(Next(port));
}

TEST(PartnerControl, ACommandFillsItsRecordWithWhatItCarries) {
  PortBench port{{BenchPort{
      .protocol = "BRESK_CONTROL", .settings = "0,0,,,0, /api ,end", .forwarding = true}}};
  // 25 ranges in all, one more than the loop adds. Numbers may also come as text, as 1.5 does here
  // and 0x10 for the address below.
  std::string ranges = R"({"RegValMin":"1.5","RegValMax":2.5})";
  for (int i = 1; i < 25; ++i) ranges += R"(,{"RegValMin":7,"RegValMax":8})";
  const std::string rest = R"("Type":32,"SubType":8,"DevAddr":"0x10","RegAddr":3,"RegAddrNum":4,)"
                           R"("Command":")" +
                           std::string(40, 'c') + R"(","RegValRange":[)" + ranges + "]}";
  // The path in the settings has blanks around it, which don't count. The 62 in the reply is a
  // number of bytes: each of the eight Chinese characters takes three.
  EXPECT_EQ(Post(port, "/api/modbus", R"({"EventCode":"23","Version":5,)" + rest),
            "HTTP/1.1 200 OK\r\nContent-Type:application/json\r\nAccept:text/plain\r\n"
            "Accept-Encoding:identity\r\nContent-Length:62\r\n\r\n"
            R"({"Code":"0","Message":"下传成功","Content":"下传成功"})");
  const CONTROL_YS_PARAM set = breskYsControlParam;
  // The 40 characters are cut to 31. Likewise 20 ranges are stored, so maximum 19 is 8 and maximum
  // 20 stays 0, although the number still says 25.
  EXPECT_EQ(set.m_szCommand, std::string(31, 'c'));
  EXPECT_EQ(std::vector<int>({set.m_iVersion, set.m_iDevAddr, set.m_iRegValueRangeNum}),
            std::vector({5, 16, 25}));
  EXPECT_EQ(std::vector<float>({set.m_fRegMinVal[0], set.m_fRegMaxVal[19], set.m_fRegMaxVal[20]}),
            std::vector<float>({1.5, 8, 0}));

  // Refused are a command without its version, an unknown event code, a text that isn't JSON and
  // an empty body. Each still gets a reply, so the partner isn't left waiting.
  for (const std::string& body :
       {R"({"EventCode":12,)" + rest, R"({"EventCode":1,"Version":5,)" + rest,
        std::string("{no JSON"), std::string()})
    EXPECT_THAT(Post(port, "/api/modbus", body), EndsWith(R"("Content":"下传失败"})")) << body;
  // This record holds whole numbers, so 2.5 becomes 2. The plus promotes a narrow integer type to
  // int for the comparison.
  EXPECT_EQ(+breskYkYtControlParam.m_iRegMaxVal[0], 2);
  EXPECT_THAT(Post(port, "/api/modbus2", "{}"), HasSubstr("使用了不支持的接口"));
}

TEST(QrScanners, OnlyAWholeScanOnTheExactPathIsPassedOn) {
  const std::string keys = "?cardid=" + std::string(70, 'q') + "&mjihao=2&cjihao=S&status=1";
  // Some scanners leave out the method. The seventh field of the settings, 0 or 1, tells the
  // driver which kind to expect.
  for (const std::string method : {"GET ", ""}) {
    PortBench gateway{
        {BenchPort{.protocol = "ERWEIMA_SHAOMA_CONTROL",
                   .settings = method.empty() ? "0,0,,,2,3,1,1,end" : "0,0,,,2,3,0,1,end"},
         BenchPort{.protocol = "BRESK_CONTROL", .settings = "0,end", .forwarding = true}}};
    initCpsbSmzzjMqttPacketDataInfo(1);
    // Only the last target is good. The others have a longer path, a key that merely ends in time,
    // and a negative time.
    for (const std::string& target : {"aspx" + keys + "&time=5", "asp" + keys + "&uptime=5",
                                      "asp" + keys + "&time=-1", "asp" + keys + "&time=5"})
      gateway.receive(Ascii("noise" + method + "/qa/mcardsea." + target + " HTTP/1.1\r\n\r\n"));
    // The code is cut from 70 characters to 64. The time in the packet is the bench's own, not the
    // 5 of the request.
    EXPECT_THAT(
        TakePacket(1),
        testing::StartsWith(R"(8 [{"sensor_device_id":0,"port_id":0,"mjihao":2,"cjihao":"S",)"
                            R"("pdata":[{"userId":")" +
                            std::string(64, 'q') + R"(","time":"2024-)"));
    EXPECT_EQ(TakePacket(1), "");
    EXPECT_EQ(Next(gateway, 0, 100ms), "");
  }
}

// A cloud throws away a document that isn't UTF-8.
TEST(QrScanners, ACodeMayHoldGbk) {
  PortBench gateway{
      {BenchPort{.protocol = "ERWEIMA_SHAOMA_CONTROL", .settings = "0,0,,,2,3,0,1,end"},
       BenchPort{.protocol = "BRESK_CONTROL", .settings = "0,end", .forwarding = true}}};
  initCpsbSmzzjMqttPacketDataInfo(1);
  const std::string long1(62, 'q');
  // The first code is GBK and gets converted, and the second is UTF-8 already and stays. The third
  // has 62 + 6 = 68 bytes, and a cut at 64 would leave two of the three bytes of a character, so
  // the whole character goes and 62 remain.
  for (const auto& [sent, told] : {std::pair<std::string, std::string>{"\xD5\xC5\xC8\xFD", "张三"},
                                   {"张三", "张三"},
                                   {long1 + "张三", long1}}) {
    gateway.receive(Ascii("GET /qa/mcardsea.asp?cardid=" + sent +
                          "&mjihao=2&cjihao=S&status=1&time=5 HTTP/1.1\r\n\r\n"));
    EXPECT_THAT(TakePacket(1), HasSubstr(R"("userId":")" + told + '"'));
  }
}

TEST(QrScanners, AConnectionEndsWithItsScan) {
  PortBench port{{BenchPort{.protocol = "ERWEIMA_SHAOMA_CONTROL",
                            .settings = "0,0,,,2,3,0,end",
                            .link = "7082,127.0.0.1,6,0,0.0.0.0,0"}}};
  // The blank line that ends the request is still to come, so the connection has to stay open.
  port.receive(Ascii("GET /qa/mcardsea.asp?cardid=1 HTTP/1.1\r\n"));
  port.run(100ms);
  EXPECT_EQ(SioParam[0].OpenFlag, kPortOpen);
  port.receive(Ascii("\r\n"));
  port.run(100ms);
  EXPECT_NE(SioParam[0].OpenFlag, kPortOpen);

  // Most scanners hang up by themselves, and then the next one must have its turn.
  port.open();
  port.run(100ms);
  port.receive(Ascii("GET /qa/mcardsea.asp?cardid=1 HTTP/1.1\r\n\r\n"));
  // The scanner hangs up before the driver has run again. If the close that belongs to its scan
  // were still carried out afterwards, it would hit the connection opened next.
  CloseNetPort(0, 0, 0, 0, "", 0);
  port.open();
  port.run(100ms);
  EXPECT_EQ(SioParam[0].OpenFlag, kPortOpen);
}

}  // namespace
