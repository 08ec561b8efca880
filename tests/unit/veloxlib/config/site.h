// A config.ini in an archive of its own, read by the whole configuration phase with a few
// drivers that remember what they are given.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/paths.h"
#include "base/time/xtime.h"
#include "config/config.h"
#include "point/pointimage.h"
#include "point/tables.h"
#include "records/state.h"

inline constexpr char kFrontEnd[] = "configbegin,,,,,,,,,,,,,,,,,,,,,,,,,V2.07,0,end\n";

// SetUp makes a fresh root directory and calls Start; a test then calls Load and inspects the
// global records. Before another independent Load in the same test, call Start again to free the
// tables and forget the recorded calls.
class Site : public testing::Test {
 protected:
  void SetUp() override {
    char name[] = "/tmp/config-XXXXXX";
    ASSERT_NE(mkdtemp(name), nullptr);
    root = name;
    std::filesystem::create_directories(root / "opt/app");
    std::filesystem::create_directories(root / "opt/data");
    SetPathRoot(name);
    Start();
  }
  void TearDown() override {
    Stop();
    SetPathRoot("");
    std::filesystem::remove_all(root);
  }

  // Writes five four-byte numbers, highest byte first, then the file name and the text. For an
  // empty config they are 1, 8, 11, 23 and 11, where 23 is 12 plus the name's length.
  void Load(const std::string& config) {
    std::string archive;
    const auto number = [&archive](std::size_t value) {
      for (int shift : {24, 16, 8, 0}) archive += static_cast<char>(value >> shift);
    };
    // The explicit length keeps the closing zero: ten letters and one more make 11.
    const std::string name("config.ini\0", 11);
    number(1);
    number(8);
    number(name.size() + config.size());
    number(12 + name.size());
    number(name.size());
    // The stream is a temporary, so the file is flushed and closed before the next line reads it.
    std::ofstream(root / "opt/DSFileSystem.dfs", std::ios::binary) << archive << name << config;
    ReadPortConfigInfoInVelox(128);
  }

  // As the process starts: a board with three serial lines, and one more for its bus.
  void Start(int serial = 4) {
    Stop();
    FunCallPtr = kDrivers;
    MaxSerialPortNum = static_cast<WORD>(serial);
    calls.clear();
  }
  void Stop() {
    MaxPortNum = kMaxPorts;
    for (int commid = 0; commid < kMaxPorts; ++commid) {
      // The tables hang on the port's record and go first; the shared state is reset after the
      // loop, which still needs its pointers.
      FreePortTables(commid);
      std::free(SioParam[commid].m_psVelox);
      std::free(SioParam[commid].m_psSerial);
    }
    ResetSharedState();
    FunCallPtr = nullptr;
  }
  // A port with this many analog, digital, counter, SAM and control points.
  static std::string Port(int number, const std::string& counts, const std::string& rest = "0") {
    return "portbegin," + std::to_string(number) + ",9600,N,8,1,0,0,,1,0,0,0,MODBUS,,,," + counts +
           "," + rest + ",end\n";
  }

  static SIO_PARAM_VELOX_DEF& Velox(int commid) { return *SioParam[commid].m_psVelox; }

  std::filesystem::path root;
  // Static because the driver hooks are plain functions with no fixture object to reach.
  static inline std::vector<std::string> calls;

 private:
  static void Tell(const std::string& what, int commid) {
    calls.push_back(what + " " + std::to_string(commid));
  }
  static void ReadProtocol(int commid, char* text, int len) {
    Tell(std::string(text, static_cast<std::size_t>(len)), commid);
    // Overwriting up to the first zero shows that the caller's buffer is writable, and that later
    // sections don't depend on it. Tell has to copy the text before this.
    for (char* p = text; *p != 0; ++p) *p = 0;  // drivers cut their text
    static int block;
    // Marks the port as configured by the driver. The block is static, so Exit just clears the
    // pointer.
    SioParam[commid].ExtInfo = &block;
  }
  static void ReadConfig(int commid) { Tell("config", commid); }
  static void Exit(int commid) {
    Tell("exit", commid);
    SioParam[commid].ExtInfo = nullptr;
  }

  // The position is the protocol index the tests compare with: MODBUS is 2. Hooks not named here
  // are null.
  static constexpr FUNCTION_CALL kDrivers[] = {
      {.ProtocolName = "none"},
      {.ProtocolName = "bypass"},
      {.ProtocolName = "MODBUS",
       .ReadProtocolConfig = ReadProtocol,
       .ReadConfig = ReadConfig,
       .ProtocolExit = Exit,
       .ReadGlobalConfig = [] { calls.push_back("read global"); },
       .ProcessGlobalConfig = [] { calls.push_back("process global"); }},
      {.ProtocolName = "IEC61850SERVER"},
      {.ProtocolName = ""},
  };
};
