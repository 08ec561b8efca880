// The flash partition of the kernel image. On the board it is a memory-technology device,
// unlocked and erased block by block; a plain file in its place is a partition of the
// file's size, which is what tests and the desk use.
#pragma once

#include <cstddef>
#include <string>

struct FlashGeometry {
  std::size_t size = 0;
  std::size_t eraseSize = 0;
};

class FlashPartition {
 public:
  explicit FlashPartition(const std::string& path);
  ~FlashPartition();
  FlashPartition(const FlashPartition&) = delete;
  FlashPartition& operator=(const FlashPartition&) = delete;

  bool ok() const { return fd_ >= 0 && geometry_.eraseSize != 0; }
  const FlashGeometry& geometry() const { return geometry_; }
  bool eraseAll();
  bool write(const void* data, std::size_t count);  // from the start on, in order

 private:
  int fd_;
  bool plain_ = false;
  FlashGeometry geometry_;
};
