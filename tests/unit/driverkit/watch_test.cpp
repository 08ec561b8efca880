/*
 * Checks the warning about a digital that shows who is online while a device's input writes it,
 * too. Each case repeats its writes at a given pace on the test clock and then compares what the
 * running log holds. The log, the pair memory and the digital are reset before each case, since
 * the warning is given once and would otherwise be missing from the next one.
 */
#include "driverkit/devices/watch.h"

#include <filesystem>
#include <functional>

#include "driverkit/points/image.h"
#include "driverkit/setup/pairmemory.h"
#include "port.h"
#include "support/runninglog.h"

namespace {

// Digitals 5 and 6 show who is online, or which broker is there.
class ShownDigitals : public OnePort {
 protected:
  static constexpr int kDigital = 5;

  // The log goes into a directory of this test's own, which the destructor removes after it has
  // set the path root back.
  ShownDigitals() {
    SetPathRoot(::mkdtemp(root.data()));
    std::filesystem::create_directories(root + "/opt/app");
    kit::ForgetPair(kPort);
    SioParam[kPort].MasterPort = kPort;
  }
  ~ShownDigitals() override {
    SetPathRoot("");
    std::filesystem::remove_all(root);
  }
  // An input, or somebody's hand.
  static void Write(int state) { kit::WriteState(kPort, kDigital, state, {}); }

  std::string root = "/tmp/veloxtestXXXXXX";
  // The second one starts a digital later, so its show(0) meets the same digital as show(1) of the
  // first.
  const kit::StatusPoints status{kPort, kDigital - 1}, another{kPort, kDigital};
};

TEST_F(ShownDigitals, OneThatADeviceWritesTooIsToldOnce) {
  constexpr char kTold[] =
      "port 1: digital 6 shows who is online (\"1,5\" in protocolbegin), but a device writes it, "
      "too\n";
  const struct {
    const char* what;
    int times;
    double pause;  // seconds
    std::function<void(int time)> happens;
    const char* told;
    bool inverted = false;
  } cases[] = {
      {"an input of a device that is online", 100, 1, [&](int) { Write(0), status.show(1, true); },
       kTold},
      {"one that is read seldom", 100, 900, [&](int) { Write(0), status.show(1, true); }, kTold},
      {"one that is inverted", 100, 1, [&](int) { Write(0), status.show(1, true); }, kTold, true},
      {"nobody's input, inverted", 100, 1, [&](int) { status.show(1, true); }, "", true},
      {"a device that comes and goes", 100, 1, [&](int time) { status.show(1, time % 2 != 0); },
       ""},
      {"of two brokers one is there", 100, 1,
       [&](int) { status.show(1, true), another.show(0, false); }, ""},
      {"set by hand", 10, 5, [&](int) { Write(0), status.show(1, true); }, ""},
      {"set by hand for years", 100, 86400, [&](int) { Write(0), status.show(1, true); }, ""},
  };
  for (const auto& [what, times, pause, happens, told, inverted] : cases) {
    std::filesystem::remove(FilePath(paths::kRunningLog));
    kit::ForgetPair(kPort);
    di[kDigital] = {};
    di[kDigital].bInvertFlag = inverted;
    for (int time = 0; time < times; ++time) {
      happens(time);
      // The clock moves behind each round, so both writes of a round have the same time.
      AdvanceTestClock(pause);
    }
    EXPECT_EQ(Logged("who is online"), told) << what;
  }
}

}  // namespace
