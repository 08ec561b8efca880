// Gives a stack's fuzz target the frames of a file of tests/hostile, many times and each time
// spoilt in other places. False when the file has none.
#pragma once

#include <cstdint>
#include <fstream>
#include <random>
#include <sstream>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

inline bool FuzzWithSpoilt(const std::string& protocol) {
  std::ifstream file(std::string(HOSTILE_FOLDER) + "/" + protocol + ".txt");
  std::vector<std::uint8_t> good;
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line.starts_with("frame ") ? line.substr(6) : "");
    for (unsigned byte = 0; words >> std::hex >> byte;) good.push_back(byte);
  }
  std::mt19937 random(1);
  for (int round = 0; round < 500 && !good.empty(); ++round) {
    std::vector<std::uint8_t> bytes = good;
    for (int n = round % 12; n > 0; --n) bytes[random() % bytes.size()] = n % 2 ? random() : 0xFF;
    LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
  }
  return !good.empty();
}
