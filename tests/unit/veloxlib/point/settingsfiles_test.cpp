#include "point/settings/settingsfiles.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "base/paths.h"
#include "point_fixture.h"

namespace {

namespace fs = std::filesystem;

constexpr int kRelay = 2;
constexpr int kCloud = 5;

class SettingsFiles : public PointFixture {
 protected:
  SettingsFiles() {
    char name[] = "/tmp/settingsXXXXXX";
    root = mkdtemp(name);
    SetPathRoot(root.string());
    fs::create_directories(root / "opt/app");
    std::ofstream(root / "opt/DSFileSystem.dfs") << "old";
    usleep(20000);  // files carry the system's own time, which moves in steps
  }
  ~SettingsFiles() override {
    SetPathRoot("");
    fs::remove_all(root);
  }

  // Two relays of which the second is forwarded to the cloud, as its second device.
  void AddPorts() {
    SIO_PARAM_VELOX_DEF& relay = AddPort(kRelay, PORT_COLLECTING, {.fix = 4});
    SIO_PARAM_VELOX_DEF& cloud = AddPort(kCloud, PORT_FORWARDING, {.fix = 4});
    for (auto* velox : {&relay, &cloud}) {
      velox->rtu_num = 2;
      velox->rtumeasurePtr = Own<RTUMEASUREDEF>(2);
      velox->rtumeasurePtr[0].rtu_fixnum = velox->rtumeasurePtr[1].rtu_fixnum = 2;
    }
    Link<PROV_FIX_PNT>(kCloud, 3, PNT_FIX, kRelay, 2);
    DriverFor(kCloud).Role = ROLE_FILES_CLOUD;
    ValidPort[0] = kRelay;
    ValidPort[1] = kCloud;
    iValidPortNum = 2;
  }

  void Write(const char* setting, float value, bool last = false, const char* device = "F1/relay") {
    char name[64];
    std::snprintf(name, sizeof name, "%s", setting);
    WriteFixDataToCsvFile(kRelay, 1, device, last ? 1 : 0, 2, 0, name, 0, value, "A", 0, &written,
                          &changed);
  }
  std::string Read(const char* name) {
    std::ostringstream text;
    text << std::ifstream(root / "opt" / name, std::ios::binary).rdbuf();
    return text.str();
  }
  int Archives(std::string_view kind) {
    int count = 0;
    std::error_code none;
    for (const auto& entry :
         fs::directory_iterator(root / "opt/app/NETFILE/provport006_device002/port003", none))
      count += entry.path().filename().string().starts_with(kind);
    return count;
  }

  static constexpr char kValues[] = "port003_F1_relay_SettingsValue.csv";
  static constexpr char kChanges[] = "port003_F1_relay_SettingsChange.csv";
  fs::path root;
  int written = 0;
  int changed = 0;
};

TEST_F(SettingsFiles, ANameCountsAtItsPlaceOnly) {
  Write("XIr", 1);
  Write("Ir", 0.5);
  Write("t", 3);
  EXPECT_EQ(written, 1);
  EXPECT_EQ(changed, 0);
  Write("Ir", 0.6f);
  Write("Ir", 0.6f);
  EXPECT_EQ(changed, 1);
  EXPECT_EQ(Read(kValues), "Setting name,value\r\nXIr,1A\r\nIr,0.6A\r\nt,3A\r\n");
  EXPECT_EQ(Read(kChanges), "Setting name,Old value,New value\r\nIr,0.5A,0.6A\r\n");
}

TEST_F(SettingsFiles, StatesAreWords) {
  char name[8] = "s";
  for (const auto& [kind, status, word] :
       {std::tuple{1, 0, "open"}, {1, 2, "close"}, {2, 1, "open"}, {2, 2, "close"}}) {
    fs::remove(root / "opt" / kValues);
    WriteFixDataToCsvFile(kRelay, 0, "F1/relay", 0, 9, kind, name, status, 0, "", 0, &written,
                          &changed);
    EXPECT_EQ(Read(kValues), std::string("Setting name,value\r\ns,") + word + "\r\n");
  }
}

TEST_F(SettingsFiles, ANewConfigurationStartsNewFiles) {
  Write("a", 1);
  Write("a", 2);
  usleep(20000);
  std::ofstream(root / "opt/DSFileSystem.dfs") << "new";
  usleep(20000);
  Write("b", 1);
  EXPECT_EQ(Read(kValues), "Setting name,value\r\nb,1A\r\n");
  EXPECT_FALSE(fs::exists(root / "opt" / kChanges));
}

// The clock of some boards begins in 1970, and all that they write is older than the archive.
TEST_F(SettingsFiles, ATableThatIsAlwaysOlderKeepsItsLines) {
  Write("a", 1);
  usleep(20000);
  fs::permissions(root / "opt/DSFileSystem.dfs", fs::perms::owner_all);  // a new time, and no more
  usleep(20000);
  Write("b", 1);
  EXPECT_EQ(Read(kValues), "Setting name,value\r\na,1A\r\nb,1A\r\n");
}

TEST_F(SettingsFiles, TheLastSettingSendsWhatIsNew) {
  AddPorts();
  Write("a", 1);
  Write("b", 1, true);
  EXPECT_EQ(Archives("SettingsValue@2023-11-"), 1);
  EXPECT_EQ(Archives("SettingsChange@"), 0);
  EXPECT_EQ(written, 0);

  AdvanceTestClock(60);
  Write("a", 2);
  Write("b", 1, true);
  EXPECT_EQ(Archives("SettingsValue@"), 1);
  EXPECT_EQ(Archives("SettingsChange@"), 1);
  EXPECT_FALSE(fs::exists(root / "opt" / kChanges));
}

TEST_F(SettingsFiles, WhatCannotBePackedIsKeptForTheNextTime) {
  AddPorts();
  std::ofstream(root / "opt/app/NETFILE") << "in the way";
  Write("a", 1);
  Write("a", 2, true);
  EXPECT_TRUE(fs::exists(root / "opt" / kChanges));
  fs::remove(root / "opt/app/NETFILE");
  Write("a", 2, true);
  EXPECT_EQ(Archives("SettingsValue@"), 1);
  EXPECT_EQ(Archives("SettingsChange@"), 1);
  EXPECT_FALSE(fs::exists(root / "opt" / kChanges));
}

TEST_F(SettingsFiles, DevicesAreFoundThroughTheirPoints) {
  AddPorts();
  EXPECT_EQ(findMqttPubSubUaOpcProvPortNo(kCloud, kRelay, 1), 1);
  EXPECT_EQ(findMqttPubSubUaOpcProvPortNo(kCloud, kRelay, 7), 1) << "the last device";
  EXPECT_EQ(findMqttPubSubUaOpcProvPortNo(kCloud, kRelay, 0), -1);
  constexpr int kSecondLine = 6;  // some sites name this one
  AddPort(kSecondLine, PORT_COLLECTING, {});
  SioParam[kSecondLine].MasterPort = kRelay;
  Link<PROV_FIX_PNT>(kCloud, 3, PNT_FIX, kSecondLine, 2);
  EXPECT_EQ(findMqttPubSubUaOpcProvPortNo(kCloud, kRelay, 1), 1);
  SioParam[kCloud].m_psVelox->rtumeasurePtr = nullptr;
  EXPECT_EQ(findMqttPubSubUaOpcProvPortNo(kCloud, kRelay, 1), 0);

  RTUMEASUREDEF* devices = SioParam[kRelay].m_psVelox->rtumeasurePtr;
  devices[0].rtu_dinum = 3;
  devices[1].rtu_dinum = 1;
  SetText(devices[1].rtu_name, "relay 2");
  EXPECT_EQ(get_provport_devicename(kRelay, 3, PNT_DI), nullptr) << "no driver yet";
  SioParam[kRelay].ExtInfo = this;
  EXPECT_STREQ(get_provport_devicename(kRelay, 3, PNT_DI), "relay 2");
  EXPECT_EQ(get_provport_devicename(kRelay, 4, PNT_DI), nullptr);
  EXPECT_EQ(get_provport_devicename(kRelay, 0, PNT_FIX), nullptr);
}

TEST_F(SettingsFiles, AFullFolderLosesItsOldestFile) {
  const fs::path folder = root / "offline";
  fs::create_directories(folder / "below");
  for (const auto& [name, age] : {std::pair{"b", 20}, {"a", 30}, {"below/c", 40}, {"d", 10}}) {
    std::ofstream(folder / name).put('x');
    fs::resize_file(folder / name, 7'000'000);
    fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(age));
  }
  EXPECT_GT(ManageDirectorySize(folder.c_str()), 28'000'000);
  EXPECT_FALSE(fs::exists(folder / "a"));
  EXPECT_GT(ManageDirectorySize(folder.c_str()), 21'000'000);
  EXPECT_FALSE(fs::exists(folder / "b"));
  EXPECT_LT(ManageDirectorySize(folder.c_str()), 20'000'000);
  EXPECT_TRUE(fs::exists(folder / "d"));
  EXPECT_TRUE(fs::exists(folder / "below/c"));
  EXPECT_EQ(ManageDirectorySize((folder / "none").c_str()), -1);
}

}  // namespace
