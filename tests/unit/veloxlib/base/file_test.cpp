#include "base/file.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

#include "support/filetest.h"

namespace {

class ReplacedFile : public FileTest {
 protected:
  void SetUp() override {
    FileTest::SetUp();
    Write("/key", "old");
    path_ = root_ + "/key";
  }
  int files() const {
    return static_cast<int>(std::distance(std::filesystem::directory_iterator(root_), {}));
  }

  std::string path_;
};

// The disk takes no more than a few bytes, or the folder no file.
TEST_F(ReplacedFile, StaysAsItWasWhenTheNewOneFails) {
  std::signal(SIGXFSZ, SIG_IGN);
  for (const auto& [limit, most, taken] :
       {std::tuple{RLIMIT_FSIZE, 4, 4L}, std::tuple{RLIMIT_NOFILE, 0, -1L}}) {
    rlimit usual{};
    getrlimit(limit, &usual);
    const rlimit low{static_cast<rlim_t>(most), usual.rlim_max};
    setrlimit(limit, &low);
    long written = 0;
    const bool done = ReplaceFile(path_, "new text", Sync::kYes, 0600, &written);
    setrlimit(limit, &usual);
    EXPECT_FALSE(done);
    EXPECT_EQ(written, taken);
    EXPECT_EQ(Read("/key"), "old");
    EXPECT_EQ(files(), 1);
  }
}

// What a power cut has left beside it could be read by everybody.
TEST_F(ReplacedFile, HasTheModeOfTheNewOne) {
  Write("/.key.new", "half");
  EXPECT_TRUE(ReplaceFile(path_, "secret", Sync::kYes, 0600));
  struct stat status {};
  stat(path_.c_str(), &status);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  EXPECT_EQ(Read("/key"), "secret");
  EXPECT_EQ(files(), 1);
}

}  // namespace
