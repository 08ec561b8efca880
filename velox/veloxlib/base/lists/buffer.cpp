#include "base/lists/buffer.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

namespace {
int Fail(int reason) {
  errno = reason;
  return -1;
}

// Writes behind t, round the end of the storage where needed.
void Put(buffer_t& ring, const BYTE* data, std::size_t n) {
  const std::size_t start = (ring.t + 1) % ring.qsize;
  const std::size_t first = std::min(n, ring.qsize - start);
  std::memcpy(ring.data + start, data, first);
  std::memcpy(ring.data, data + first, n - first);
  ring.t = (ring.t + n) % ring.qsize;
}
}  // namespace

int buffer_alloc(buffer_t** ring, std::size_t size, const char* /*file*/, int /*line*/) {
  *ring = nullptr;
  if (size == 0) return Fail(EINVAL);
  void* block =
      size <= SIZE_MAX - sizeof(buffer_t) ? std::calloc(1, sizeof(buffer_t) + size) : nullptr;
  if (block == nullptr) return Fail(ENOMEM);
  *ring = static_cast<buffer_t*>(block);
  (*ring)->qsize = size;
  (*ring)->data = static_cast<BYTE*>(block) + sizeof(buffer_t);
  return 0;
}

void buffer_free(buffer_t* ring) { std::free(ring); }

std::size_t buffer_len(const buffer_t* ring) {
  return (ring->t + ring->qsize - ring->h) % ring->qsize;
}

int buffer_insert(buffer_t* ring, const void* data, std::size_t n) {
  if (n == 0) return 0;
  if (n > ring->qsize - 1 - buffer_len(ring)) return Fail(EINVAL);
  Put(*ring, static_cast<const BYTE*>(data), n);
  return 0;
}

int buffer_insert_2(buffer_t* ring, const void* data, std::size_t n, int* overrun) {
  const std::size_t capacity = ring->qsize - 1;
  const bool fits = n <= capacity - buffer_len(ring);
  if (overrun != nullptr) *overrun = !fits;
  if (fits) return buffer_insert(ring, data, n);
  const auto* bytes = static_cast<const BYTE*>(data);
  if (n >= capacity) {
    ring->h = ring->t = 0;
    Put(*ring, bytes + (n - capacity), capacity);
    return 0;
  }
  Put(*ring, bytes, n);
  ring->h = (ring->t + 1) % ring->qsize;
  return 0;
}

int buffer_copy(const buffer_t* ring, void* out, std::size_t n) {
  if (n == 0) return 0;
  if (n > buffer_len(ring)) return Fail(EINVAL);
  const std::size_t start = (ring->h + 1) % ring->qsize;
  const std::size_t first = std::min(n, ring->qsize - start);
  std::memcpy(out, ring->data + start, first);
  std::memcpy(static_cast<BYTE*>(out) + first, ring->data, n - first);
  return 0;
}

int buffer_remove(buffer_t* ring, void* out, std::size_t n) {
  if (buffer_copy(ring, out, n) != 0) return -1;
  ring->h = (ring->h + n) % ring->qsize;
  return 0;
}
