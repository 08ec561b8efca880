// A device of the test's own: files under a temporary root, and semaphores and shared
// memory in a private namespace, so that neither tests that run side by side nor a gateway
// on this machine meet.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "base/paths.h"
#include "support/privatespace.h"

class Device : public testing::Test {
 protected:
  void SetUp() override {
    char name[] = "/tmp/device-XXXXXX";
    ASSERT_NE(mkdtemp(name), nullptr);
    root = name;
    SetPathRoot(name);
    std::filesystem::create_directories(root / "opt/data");
  }
  void TearDown() override {
    SetPathRoot("");
    std::filesystem::remove_all(root);
  }

  static bool PrivateIpc() { return MakePrivate(CLONE_NEWIPC); }

  void Write(const std::string& path, const std::string& bytes) const {
    std::filesystem::create_directories((root / path).parent_path());
    std::ofstream(root / path, std::ios::binary) << bytes;
  }
  std::string Read(const std::string& path) const {
    std::ifstream file(root / path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  std::filesystem::path root;
};
