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

  // Ordinary users need a user namespace for it.
  static bool PrivateIpc() {
    const uid_t uid = geteuid();
    const gid_t gid = getegid();
    if (unshare(CLONE_NEWIPC) == 0) return true;
    if (unshare(CLONE_NEWUSER | CLONE_NEWIPC) != 0) return false;
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << uid << ' ' << uid << " 1";
    std::ofstream("/proc/self/gid_map") << gid << ' ' << gid << " 1";
    return true;
  }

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
