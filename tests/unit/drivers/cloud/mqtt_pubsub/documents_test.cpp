// What each flavour publishes of the bench's points, to the byte.
#include <gmock/gmock.h>

#include <bit>
#include <random>

#include "cloudbench.h"
#include "driverkit/points/image.h"
#include "drivers/cloud/mqtt_pubsub/texts.h"

namespace {

// Runs one bench per flavour with the same points and compares the published text byte for byte,
// then checks how numbers are written. A case names its device lines and the documents expected,
// and the parameterised test feeds it to a CloudBench whose simulated clock starts at 2024-03-01
// 08:00:00. Reading the published text also empties it, so each check sees just what has left
// since the one before. Two further tests cover large counters and the agreement of the number
// formatter with the JSON library.
struct Case {
  const char* name;
  std::vector<std::string> devices;
  std::string published;  // in the first 1020 ms
};

// GoogleTest finds this by its argument type and prints the name in a failure, instead of the
// bytes of the struct.
void PrintTo(const Case& one, std::ostream* out) { *out << one.name; }

// The first unit has five points, the second four, of which the first alone has a value. Flavours
// treat the rest differently: nq_halden marks them with dq 1, sorvan writes null, vandor gives
// state 0 and bianpozhili leaves them out. A point without a name gets one from the flavour, such
// as ai_2a2. The long 12.345678329467773 is a single-precision number widened to double;
// bianpozhili shortens it to 12.3457. For vandor the last three items are base addresses, so its
// two analogs get 100 and 101. Several documents in one case are separated by a line feed.
const Case kCases[] = {
    {"rvlp",
     {"rvlp,1,,0,0x10", "RVLP,2,,0,8"},
     R"(/sys/GW01/up {"cmdId":103,"gatewaySn":"GW01","devId":16,"devNo":"No7",)"
     R"("Time":"2024-03-01 08:00:01","Ua":230.5,"ai_2a2":10,"Breaker":1,"di_2d2":0,"Energy":1500})"
     "\n"
     R"(/sys/GW01/up {"cmdId":103,"gatewaySn":"GW01","devId":8,"devNo":"No7",)"
     R"("Time":"2024-03-01 08:00:01","水位":12.345678329467773,"Flow":0,"Running":0,"pi_2p1":0})"},
    {"qrlm_v2",
     {"qrlm_v2,1,factory/data"},
     R"(factory/data {"fId":101,"time":1709280001,"items":[{"n":"Ua","v":230.5},)"
     R"({"n":"ai_2a2","v":10},{"n":"Breaker","v":1},{"n":"di_2d2","v":0},{"n":"Energy","v":1500}]})"},
    {"nq_halden",
     {"nq_halden,1,,,,,,key,sn", "mora,2,other"},
     R"(/edge/key/sn/rtg {"ver":"v2.2.2","pKey":"key","sn":"sn","ts":1709280001,"devs":[)"
     R"({"dev":"101","d":[{"m":"11 Ua","v":230.5,"dq":0},{"m":"12","v":5,"dq":0},)"
     R"({"m":"21","v":1,"dq":0},{"m":"22","v":0,"dq":0},{"m":"31","v":1500,"dq":0}]},)"
     R"({"dev":"102","d":[{"m":"Level","v":12.345678329467773,"dq":0},{"m":"Flow","v":0,"dq":1},)"
     R"({"m":"Running","v":0,"dq":1},{"m":"32","v":0,"dq":1}]}]})"},
    {"nq_halden_whose_first_device_subscribes",
     {"nq_halden,0,,,,,,key,sn"},
     R"(/edge/key/sn/rtg {"ver":"v2.2.2","pKey":"key","sn":"sn","ts":1709280001,"devs":[]})"},
    {"tpwk",
     {"tpwk,1,,,D1,,,water,maker,123456789", "tpwk,1"},
     R"(data/up/maker/MQwatermaker123456789/dataUpload {"ClientID":"MQwatermaker123456","pver":1,)"
     R"("type":"dataUpload","time":"2024-03-01 08:00:01.020","data":{"DeviceId":"D1","dataNum":4,)"
     R"("gap":{"unit":1,"val":1},"gsscbzdata":[)"
     R"({"DataTag":"11 Ua","value":230.5,"time":"2024-03-01 08:00:00"},)"
     R"({"DataTag":"12","value":5,"time":"2024-03-01 08:00:00"},)"
     R"({"DataTag":"21","value":1,"time":"2024-03-01 08:00:00"},)"
     R"({"DataTag":"22","value":0,"time":"2024-03-01 08:00:00"}]}})"},
    {"tpwk_that_subscribes",
     {"tpwk,0,,,,,,w,m,1"},
     R"(data/up/m/MQwm1/dataUpload {"ClientID":"MQwm1","pver":1,"type":"dataUpload",)"
     R"("time":"2024-03-01 08:00:01.020"})"},
    {"mora",
     {"mora,1,plant,,,,hall", "tpwk,1"},
     R"(plant {"dev":"GW-01","uptime":"1 days,1:1","cpu":"0%","memory":"总:2.00G ,使用:75.00%",)"
     R"("tag":"hall","count":2,"time":"2024-03-01 08:00:01.020",)"
     R"("items":[{"id":"Ua","val":230.5},{"id":"0002号遥测点","val":10}],)"
     R"("status":[{"id":"Breaker","val":"通信正常"},{"id":"2号PLC","val":"网络中断"}]})"},
    {"sorvan",
     {"sorvan,0", "sorvan,1"},
     "/dtu/GW-01/data {\n\t\"time\":\t1709280001020,\n\t\"value\":\t{\n"
     "\t\t\"2\":\t12.345678329467773,\n\t\t\"3\":\tnull,\n\t\t\"2\":\tnull\n\t}\n}"},
    {"bianpozhili",
     {"bianpozhili,1,slope,,5", "bianpozhili,1,slope,,6"},
     R"(slope/GW-01 [{"sensor_device_id":5,"port_id":0,"ainame":"Ua","sdata":230.5},)"
     R"({"sensor_device_id":5,"port_id":1,"ainame":"ai_2a2","sdata":10}])"
     "\n"
     R"(slope/GW-01 [{"sensor_device_id":6,"port_id":0,"ainame":"水位","sdata":12.3457}])"},
    {"dovcommon",
     {"dovcommon,1,dov"},
     R"(dov/GW-01 [{"sensor_device_id":1000,"port_id":0,"ainame":"Ua","sdata":230.5},)"
     R"({"sensor_device_id":1000,"port_id":1,"ainame":"ai_2a2","sdata":10},)"
     R"({"sensor_device_id":1000,"port_id":0,"diname":"Breaker","sdata":1},)"
     R"({"sensor_device_id":1000,"port_id":1,"diname":"di_2a2","sdata":0},)"
     R"({"sensor_device_id":1000,"port_id":0,"piname":"Energy","sdata":1500}])"},
    {"dovcommon_without_points", {"mora,0", "mora,0", "dovcommon,1,dov"}, ""},
    {"smzzj",
     {"smzzj,1,gate"},
     R"(gate/GW-01 [{"messageId":"20240301080001020000100010001","messageType":"R001",)"
     R"("pdata":[{"status":"heart-Ok"}]}])"},
    {"vandor",
     {"vandor,0", "vandor,1,plc,,D2,,,,,,100,200,300"},
     "plc {\n\t\"count\":\t4,\n\t\"time\":\t\"2024-03-01 08:00:01.020\",\n"
     "\t\"device_id\":\t\"D2\",\n\t\"data\":\t[{\n"
     "\t\t\t\"addr\":\t100,\n\t\t\t\"value\":\t12.345678329467773,\n\t\t\t\"state\":\t1\n\t\t}, {\n"
     "\t\t\t\"addr\":\t101,\n\t\t\t\"value\":\t0,\n\t\t\t\"state\":\t0\n\t\t}, {\n"
     "\t\t\t\"addr\":\t200,\n\t\t\t\"value\":\t0,\n\t\t\t\"state\":\t0\n\t\t}, {\n"
     "\t\t\t\"addr\":\t300,\n\t\t\t\"value\":\t0,\n\t\t\t\"state\":\t0\n\t\t}]\n}"},
    {"snap7_jvd",
     {"snap7_jvd,1,plc"},
     R"(plc {"dev":"GW-01","count":5,"time":"2024-03-01 08:00:01.020","data":[)"
     R"({"name":"Ua","value":230.5,"status":1},{"name":"0002号遥测点","value":10,"status":1},)"
     R"({"name":"Breaker","value":1,"status":1},{"name":"0002号遥信点","value":0,"status":1},)"
     R"({"name":"Energy","value":1500,"state":1}]})"},
    {"pelimar", {"pelimar,1,raw"}, ""},
    {"flavours_of_packets", {"shengjiangjiandtaji,1,hoist", "erweima_shaoma,1,scan"}, ""},
    {"behind_an_unknown_flavour", {"rvpl,1,a", "mora,1,b"}, ""},
};

class Documents : public testing::TestWithParam<Case> {};

TEST_P(Documents, AreWhatTheCloudReads) {
  // The files under /proc feed the mora document. An uptime of 90061.5 s is one day and 3661 s,
  // hence "1 days,1:1". Of 2097152 kB, which is 2.00G, 524288 kB are available, so 75.00% is in
  // use; counting by MemFree would give nearly 100%.
  CloudBench bench{
      {.devices = GetParam().devices,
       .items = {{6, "No7"}},
       .disk = {
           {"/proc/uptime", "90061.5 1.0\n"},
           {"/proc/stat", "cpu 10 0 10 80\n"},
           {"/proc/meminfo",
            "MemTotal: 2097152 kB\nMemFree: 1 kB\nMemAvailable: 524288 kB\nBuffers: 0 kB\n"}}}};
  // The tick after these 990 ms brings the clock to 1020 ms, the first one past a full second.
  // Until then nothing may leave.
  bench.run(990ms);
  EXPECT_EQ(bench.published(), "");
  bench.tick();
  EXPECT_EQ(bench.published(), GetParam().published);
  // Nor may anything follow early: the next documents are not due within another 990 ms.
  bench.run(990ms);
  EXPECT_EQ(bench.published(), "");
}

TEST(Counters, AreToldToTheirLastDigit) {
  // An entry with a comma brings its own items; the others are completed to publish on topic a.
  const char* flavours[] = {
      "rvlp",          "qrlm_v2", "nq_halden",        "dovcommon", "vandor",      "snap7_jvd",
      "snap7_birchby", "orvel",   "orvel_compatible", "aqara",     "zvq,1,,,,0.9"};
  for (const std::string flavour : flavours) {
    CloudBench bench{{.devices = {flavour + (flavour.find(',') == flavour.npos ? ",1,a" : "")}}};
    // The counter is stored both as a value and as a counter. Nine digits are more than a float
    // can hold: 123456789 would come out as 123456792, so a document that took the float would
    // fail here.
    kit::WriteValue(CloudBench::kField, PNT_PI, 0, 123456789);
    kit::WriteCounter(CloudBench::kField, 0, 123456789);
    bench.run(1020ms);
    EXPECT_THAT(bench.published(), testing::HasSubstr("123456789")) << flavour;
  }
}

TEST(Figures, ReadAsTheLibrarysOwn) {
  // The hand-picked numbers are the ones where formatting changes its manner: a negative zero, the
  // largest unsigned 32-bit number, very large and very small ones, and the two kinds that JSON
  // has no number for.
  std::vector<double> numbers{0, -0.0, -1, 0.1, 12.3457, 4294967295, 1e15, 1e-5, INFINITY, NAN};
  // The fixed seed gives the same numbers in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // Random bit patterns spread over all exponents of a float, including denormals, infinities and
  // NaNs, which evenly distributed values would hardly touch.
  for (int i = 0; i < 20000; ++i)
    numbers.push_back(std::bit_cast<float>(static_cast<DWORD>(random())));
  for (const double number : numbers)
    ASSERT_EQ(pubsub::Figure(number).compact(), Json(number).compact());
}

// GoogleTest takes only letters, digits and underscores in these names, and no name twice; the
// case names have to keep to that.
INSTANTIATE_TEST_SUITE_P(Flavours, Documents, testing::ValuesIn(kCases),
                         [](const auto& test) { return std::string(test.param.name); });

}  // namespace
