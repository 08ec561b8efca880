// Files of the process in a private folder that goes away with the test.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "base/paths.h"
#include "base/time/xtime.h"

class FileTest : public testing::Test {
 protected:
  void SetUp() override {
    // An array and not a pointer to a literal, because mkdtemp writes the final name over the X's.
    char name[] = "/tmp/veloxtestXXXXXX";
    root_ = mkdtemp(name);
    SetPathRoot(root_);
  }
  void TearDown() override {
    SetPathRoot("");
    SetTestClock(-1);
    std::filesystem::remove_all(root_);
  }

  // Paths are simply appended to the root, so they need a leading slash: "opt" would land beside
  // the folder and outlive the test.
  void Folder(const std::string& path) { std::filesystem::create_directories(root_ + path); }
  void Write(const std::string& path, const std::string& text) {
    Folder(std::filesystem::path(path).parent_path());
    std::ofstream(root_ + path) << text;
  }
  // A missing file reads as empty text; Exists tells the two apart.
  std::string Read(const std::string& path) const {
    std::ostringstream text;
    text << std::ifstream(root_ + path).rdbuf();
    return text.str();
  }
  bool Exists(const std::string& path) const { return std::filesystem::exists(root_ + path); }

  std::string root_;
};
