// The drivers' sockets aren't their ports', so the table's hostile test doesn't reach the stack.
// The same frames, spoilt, go through the fuzz target here.
#include <gtest/gtest.h>

#include <fstream>
#include <random>
#include <sstream>

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size);

TEST(OpcUaHostile, SpoiltConversationsAreSurvived) {
  std::mt19937 random(1);
  for (const char* name : {"/UAOPCSERVER.txt", "/UAOPCCLIENT.txt"}) {
    std::ifstream file(std::string(HOSTILE_FOLDER) + name);
    std::vector<std::uint8_t> good;
    for (std::string line; std::getline(file, line);) {
      std::istringstream words(line.starts_with("frame ") ? line.substr(6) : "");
      for (unsigned byte = 0; words >> std::hex >> byte;) good.push_back(byte);
    }
    ASSERT_FALSE(good.empty());
    for (int round = 0; round < 500; ++round) {
      std::vector<std::uint8_t> bytes = good;
      for (int n = round % 12; n > 0; --n) bytes[random() % bytes.size()] = n % 2 ? random() : 0xFF;
      LLVMFuzzerTestOneInput(bytes.data(), bytes.size());
    }
  }
}
