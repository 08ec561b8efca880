// From a port's items to its client, its devices and what they subscribe.
#include "drivers/cloud/mqtt_pubsub/config.h"

#include <gmock/gmock.h>

#include "cloudbench.h"
#include "crypt/encrypt_common.h"
#include "drivers/cloud/mqtt_pubsub/flavours/flavours.h"
#include "drivers/cloud/mqtt_pubsub/mqtt_pubsub.h"
#include "records/state.h"
#include "support/runninglog.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Builds a bench from the comma-separated items of a port and its devices, then reads back what
// became of them: client options, device records, subscribed topics and lines of the running log.
// The port is configured while a CloudBench is being constructed, so a test can look at the
// finished state at once. The port that the reading functions call 1 is com2 in client ids and
// port 2 in the log. The JSON test calls the reading functions itself, after destroying the client
// that the bench had made.
TEST(CloudConfig, EachItemReachesTheClientAndNoSecretTheConsole) {
  // Capturing has to begin before the bench exists, since the settings are printed during its
  // construction.
  testing::internal::CaptureStdout();
  CloudBench bench{
      {.devices = {"mora,1"},
       .items = {{4, "1"},      {5, "2"},        {7, "broker"}, {8, "8883"},   {9, "ssl://b"},
                 {10, "user"},  {11, "se*cr*t"}, {12, "45"},    {13, "last"},  {14, "gone"},
                 {15, "2"},     {16, "1"},       {17, "1"},     {19, "a.crt"}, {20, "ca.crt"},
                 {21, "a.key"}, {22, "phrase"},  {23, "HIGH"},  {24, "60"},    {25, "site"},
                 {26, "north"}, {28, "5"},       {29, "2"},     {30, "aeskey"}}}};
  const std::string console = testing::internal::GetCapturedStdout();
  const mqt_opts& o = *bench.client;
  // Not every number arrives as it was written: item 5 holds 2 and becomes MQTTVersion 4.
  EXPECT_THAT((std::vector{o.retained, o.MQTTVersion, o.keepalive, o.will_qos, o.will_retain,
                           o.insecure, o.message_expiry, o.reback}),
              ElementsAre(1, 4, 45, 2, 1, 1, 60, 1));
  // Each asterisk in the password item stands for an at sign, so se*cr*t reaches the client as
  // se@cr@t.
  EXPECT_THAT((std::vector{o.clientid, o.host, o.port, o.connection, o.username, o.password,
                           o.will_topic, o.will_payload, o.cert, o.cafile, o.key, o.keypass,
                           o.ciphers, o.user_property.name, o.user_property.value}),
              ElementsAre("GW-01-com2", "broker", "8883", "ssl://b", "user", "se@cr@t", "last",
                          "gone", "a.crt", "ca.crt", "a.key", "phrase", "HIGH", "site", "north"));
  // Proves that the settings were printed at all; on an empty console the checks for secrets would
  // pass without meaning anything.
  EXPECT_THAT(console, HasSubstr("MQTT_SUBReadProtocolConfig end"));
  // The password is looked for in both spellings, before and after its asterisks are replaced.
  for (const char* secret : {"se*cr", "se@cr", "phrase", "aeskey"})
    EXPECT_THAT(console, Not(HasSubstr(secret)));
}

TEST(CloudConfig, EmptyItemsAndOddNumbers) {
  // MQTT knows the QoS levels 0 to 2, so the 3 in item 15 is no level, and the will ends up with
  // 0.
  CloudBench bench{{.devices = {","}, .items = {{5, "9"}, {15, "3"}}}};
  const mqt_opts& o = *bench.client;
  EXPECT_THAT((std::vector{o.host, o.port, o.username, o.password}),
              ElementsAre(DefaultBrokerHost(), "1883", "", ""));
  EXPECT_THAT((std::vector{o.MQTTVersion, o.keepalive, o.will_qos, o.will_retain, o.reback}),
              ElementsAre(5, 20, 0, 0, 0));
  // There is a device for each remote unit; one without items has no flavour.
  ASSERT_EQ(bench.port().m_psDevices.size(), 2U);
  // The flavour item is there but empty, and that makes the device an rvlp.
  EXPECT_TRUE(pubsub::Is(bench.port().m_psDevices[0], pubsub::kRvlp));
  EXPECT_EQ(bench.port().m_psDevices[1].flavour, nullptr);
}

TEST(CloudConfig, OnlyAnItemThatIsExactlyEndEndsTheText) {
  CloudBench bench{{}};
  // Counted from 0, item 7 is "backend", which merely contains the end word, and item 8 is the end
  // word itself. Reading stops there, so the address in item 9 never becomes the connection.
  std::string text = "protocolbegin,0,0,,0,2,,backend,end,ssl://b";
  MQTT_SUBReadProtocolConfig(1, text.data(), static_cast<int>(text.size()));
  const mqt_opts& o = bench.port().opts;
  // The text ends before item 10, so the user name keeps its default, scada. An item that is
  // present but empty gives an empty name instead, as in the test above.
  EXPECT_THAT((std::vector{o.host, o.connection, o.username, o.clientid}),
              ElementsAre("backend", "", "scada", "GW-01-com2"));
}

TEST(CloudConfig, TheFirstDeviceDecidesWhoThePortIs) {
  // The serial number loses its surrounding blanks in each case. With rvlp or qrlm_v2 first, in
  // either case of letters, it loses its dashes too; aqara takes item 3 in its place, and pelimar
  // puts a group in front. The second device is a mora throughout and changes nothing, but a port
  // of pelimar devices alone would have no client to ask.
  const std::pair<const char*, const char*> cases[] = {
      {"rvlp", "AB12CD-com2"},     {"QRLM_V2", "AB12CD-com2"},
      {"mora", "AB-12-CD-com2"},   {"unknown", "AB-12-CD-com2"},
      {"aqara", "my-own-sn-com2"}, {"pelimar", "GID_server@@@AB-12-CD-com2"}};
  for (const auto& [flavour, id] : cases) {
    CloudBench bench{
        {.devices = {flavour, "mora"}, .items = {{3, "my-own-sn"}}, .serial = " AB-12-CD "}};
    EXPECT_EQ(bench.client->clientid, id) << flavour;
  }
}

TEST(CloudConfig, PelimarSignsOnlyForItsOwnBroker) {
  // The key must be set before the benches are built, because the password is already signed when
  // the client is made.
  SetHmacSha1Key("key");
  // The key file names pelimar.example as its broker. If item 7 is that host, the user name is put
  // together from the file's other two fields and the password is a signature; with another host,
  // items 10 and 11 go through unchanged.
  const std::array<std::string, 3> cases[] = {
      {"pelimar.example", "Signature|KEYID|post-1", "x2etyOErBVu2Cf2HtvvQiMoQOgY="},
      {"other.example", "user", "word"}};
  for (const auto& [host, user, password] : cases) {
    CloudBench bench{
        {.devices = {"pelimar,1,raw", "mora,1"},
         .items = {{7, host}, {10, "user"}, {11, "word"}},
         .disk = {{"/opt/data/pelimar_access.key", "pelimar.example,KEYID,post-1\n"}}}};
    EXPECT_EQ(bench.client->username, user);
    EXPECT_EQ(bench.client->password, password);
    // The prefix of the topic does not depend on the broker: both cases get it.
    EXPECT_EQ(bench.port().m_psDevices[0].opts.topic, "lrworks/raw");
  }
}

TEST(CloudConfig, OnlyAPortOfPelimarDevicesAloneHasNoClient) {
  EXPECT_FALSE(CloudBench({.devices = {"pelimar", "pelimar"}}).client);
  EXPECT_TRUE(CloudBench({.devices = {"mora", "pelimar"}}).client);
}

TEST(CloudConfig, Subscriptions) {
  using Texts = std::vector<std::string>;
  // The second item of a device is 0 for listening, 1 for publishing and 2 for both. A topic that
  // an earlier device has brought is not subscribed again by an rvlp with 2. An unknown flavour
  // ends the list, so the c behind "nothing" is not heard. The first device also decides how the
  // serial number is spelt: rvlp in front gives /GW01/down, mora in front /GW-01/down. With 2,
  // snap7_jvd and aqara listen to their fifth item, while vandor listens to its third.
  const std::pair<Texts, Texts> cases[] = {
      {{"rvlp,1", "mora,1,a"}, {}},
      {{"rvlp,0", "rvlp,0", "rvlp,2"}, {"/GW01/down", "/GW01/down"}},
      {Texts(6, "rvlp,0"), Texts(5, "/GW01/down")},  // a later one would lower its QoS
      {{"zvq,2,ignored"}, {"Topic/dunmarsh/zvq/000000000000001/system/#"}},
      {{"ZVQ,2,own"}, {"own/#"}},
      {{"snap7_jvd,2,up,,down", "vandor,0,", "vandor,2,plc"}, {"down", "plc"}},
      {{"mora,0,a", "nothing,0,b", "mora,0,c"}, {"a"}},
      {{"mora,0,a", "mora,0,b", "mora,0,c", "mora,0,d", "mora,0,e", "mora,0,f", "mora,0,g"},
       {"a", "b", "c", "d", "e", "f", "g"}},
      {{"mora,0,a", "dov_auth,2", "rvlp,2", "rvlp,2", "aqara,2,up,,down"},
       {"a", "/GW-01/register/reply", "/GW-01/down", "down"}},
      {{"orvel,0,t,,7", "orvel,0,t,,8"},
       {"t/command/query/7", "t/command/control/7", "t/command/calcu/7", "t/command/query/8",
        "t/command/control/8", "t/command/calcu/8"}},
  };
  for (const auto& [devices, topics] : cases) {
    const CloudBench bench({.devices = devices});
    // The order counts: the client's own topics come first, then those subscribed afterwards,
    // together in the order of the devices. Seven mora devices thus fill the client's five places
    // and leave two for later.
    Texts all = bench.client->subTopic;  // a client takes five, and the others later
    EXPECT_LE(all.size(), mqt_opts::kMaxTopics);
    all.insert(all.end(), bench.subscriptions.begin(), bench.subscriptions.end());
    EXPECT_EQ(all, topics) << devices[0];
  }
  EXPECT_THAT(CloudBench({.devices = {"mora,0,a", "snap7_jvd,0"}, .serial = ""}).client->subTopic,
              ElementsAre());
}

TEST(CloudConfig, TwoThatPublishAsOneRvlpDeviceAreTold) {
  // The fifth item is the device number. Sharing 7 is no clash if one of the two only listens or
  // is of another flavour.
  const std::pair<std::vector<std::string>, const char*> cases[] = {
      {{"rvlp,1,,,7", "rvlp,0,,,7", "rvlp,1,,,8", "mora,1,a,,7"}, ""},
      {{"rvlp,1,,,8", "rvlp,1,,,7", "rvlp,2,,,7"},
       "port 2: devices 2 and 3 both publish as rvlp device 7\n"},
  };
  for (const auto& [devices, told] : cases) {
    // The log outlives a bench, so lines of the case before would be counted again.
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const CloudBench bench({.devices = devices});
    EXPECT_EQ(Logged("both publish"), told);
  }
}

// Whoever is told so takes them away.
TEST(CloudConfig, DevicesThatPublishNothingAreToldAndNoOthers) {
  const std::string whole =
      " speaks for the whole port: the devices behind it publish nothing by themselves\n";
  // Two nq_halden devices go into one document, each with its points, so neither is superfluous. A
  // second tpwk adds nothing to the document of the first, and is told so.
  const std::pair<std::vector<std::string>, std::string> cases[] = {
      {{"nq_halden,1", "nq_halden,1"}, ""},
      {{"aqara,2,up", "aqara,2,up"}, ""},
      {{"tpwk,1", "tpwk,1"},
       "port 2: tpwk" + whole +
           "port 2: device 2 publishes nothing: tpwk must be the first device\n"},
      {{"nq_halden,1", "mora,1,a"}, "port 2: nq_halden" + whole},
      {{"mora,1,a", "nq_halden,1"},
       "port 2: device 2 publishes nothing: nq_halden must be the first device\n"},
  };
  for (const auto& [devices, told] : cases) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    const CloudBench bench({.devices = devices});
    EXPECT_EQ(Logged("nothing"), told) << devices[0] << " " << devices[1];
  }
}

TEST(CloudConfig, ChineseTextsLeaveAsUtf8) {
  // These are two GBK characters of two bytes each; as UTF-8 they take six bytes.
  const std::string water = "\xCB\xAE\xCE\xBB";  // 水位
  CloudBench bench{{.devices = {"mora,1," + water + ",,,1," + water, "aqara,1," + water},
                    .items = {{3, water},
                              {6, std::string(28, 'x') + water},
                              {10, water},
                              {11, water + "*"},
                              {25, water},
                              {26, water}}}};
  EXPECT_EQ(bench.port().m_psDevices[0].opts.topic, "水位");
  EXPECT_EQ(bench.port().m_psDevices[0].m_szDeviceTag, "水位");
  EXPECT_EQ(bench.port().devNo, std::string(28, 'x'));  // 29 bytes: no half a character
  const mqt_opts& broker = *bench.client;
  EXPECT_THAT((std::vector{broker.username, broker.password, broker.user_property.name,
                           broker.user_property.value}),
              ElementsAre("水位", "水位@", "水位", "水位"));
}

TEST(CloudConfig, Templates) {
  // The last item names the template, inf/meter.inf. Both its sections are read although the
  // device is a mora.
  CloudBench bench{{.devices = {"mora,1,,,,,,,,,,,,meter"},
                    .files = {{"inf/meter.inf",
                               "2,ORVEL,M1,5\r\n,,M2,\r\n"
                               "2,ZVQ,sftp,host/a,u,secret,id_rsa\r\n,,postfile,host/b\r\n"}}}};
  const pubsub::Device& device = bench.port().m_psDevices[0];
  // The rows of this section fill one record: the second replaces M1 by M2, and its empty address
  // leaves the 5 in place.
  EXPECT_EQ(device.orvel_properties.meterid + "/" + device.orvel_properties.addr, "M2/5");
  // Here each row is a record of its own.
  ASSERT_EQ(device.zvq_properties.size(), 2U);
  const ZVQ_PROPERTIES& first = device.zvq_properties[0];
  EXPECT_THAT((std::vector{first.method, first.url, first.username, first.passwd, first.rsa_path}),
              ElementsAre("sftp", "host/a", "", "secret", "id_rsa"));
  // A method keeps six characters, so postfile is cut.
  EXPECT_EQ(device.zvq_properties[1].method, "postfi");
}

TEST(CloudConfig, FromJson) {
  CloudBench bench{{}};
  // The client made from the bench's text has to go first, or its settings would still be in
  // force.
  mqtt_destroy();
  MQTT_SUBReadJsonConfig(1, Json::Parse(R"({"host":"h","password":"a*b","clientid":"No7",
      "MQTTVersion":"1","m_iPeerPortNo":"1","aes_type":"2","aes_key":"seventeen letters"})"));
  MQTT_SUBReadRtuJson(1, 0, Json::Parse(R"({"m_szDeviceType":"rvlp","publisher":"2","devId":"7",
      "publish_cycle":"0.5"})"),
                      {});
  EXPECT_THAT((std::vector{bench.client->host, bench.client->port, bench.client->password,
                           bench.client->clientid}),
              ElementsAre("h", "1883", "a@b", "GW-01-com2"));
  // The text counts ports from 1, the field from 0.
  EXPECT_EQ(bench.port().m_iPeerPortNo, 0);
  // The length is in bytes: 24 is one of the three AES key sizes, and the key given has 17
  // letters.
  EXPECT_EQ(bench.port().cipher.aes_bit_len, 24);
  // A publish_cycle of 0.5 is half a second, so 510 ms are enough for one document.
  bench.run(510ms);
  // The clientid of the JSON ends up as devNo; the client itself is named after the serial number
  // and the port.
  EXPECT_THAT(bench.published(), HasSubstr(R"("gatewaySn":"GW-01","devId":7,"devNo":"No7")"));

  // The client is there by now, and the next device must be heard too.
  MQTT_SUBReadRtuJson(1, 1, Json::Parse(R"({"m_szDeviceType":"vandor","topic":"plc"})"), {});
  EXPECT_THAT(bench.subscriptions, testing::Contains("plc"));
}

}  // namespace
