// A ring of bytes in one block. It holds at most qsize - 1 bytes, at the positions behind
// h up to t; h == t is empty. Results are 0, or -1 with errno.
#pragma once

#include <cstddef>

#include "base/types.h"

struct buffer_t {
  std::size_t h;
  std::size_t t;
  std::size_t qsize;
  BYTE* data;
};

int buffer_alloc(buffer_t** ring, std::size_t size, const char* file, int line);
void buffer_free(buffer_t* ring);
std::size_t buffer_len(const buffer_t* ring);
int buffer_insert(buffer_t* ring, const void* data, std::size_t n);  // all or nothing
// Takes any amount: the oldest bytes give way, and *overrun says so.
int buffer_insert_2(buffer_t* ring, const void* data, std::size_t n, int* overrun);
int buffer_copy(const buffer_t* ring, void* out, std::size_t n);
int buffer_remove(buffer_t* ring, void* out, std::size_t n);
